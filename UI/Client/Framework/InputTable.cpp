#include "UI/Client/Framework/InputTable.h"

#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QToolButton>

namespace Ku {

namespace {

/// The margin above and below each row, in which the colour of the current row is visible.
constexpr int rowMargin = 2;

bool isPlain(const TableCommandInput* table) {
    return table->ui().presentationStyle == CommandInputUI::plain;
}

/// The cells of a table. A click or a key in a cell makes its row the current one.
class CellGrid : public QWidget {
public:
    CellGrid(TableCommandInput* table, std::vector<InputField>& fields)
        : table_(table), grid_(new QGridLayout(this)) {
        setObjectName("commandTableCells");
        const CommandInputUI& ui = table->ui();
        const int side = isPlain(table) ? 0 : 4;
        grid_->setContentsMargins(side, rowMargin, side, rowMargin);
        grid_->setHorizontalSpacing(ui.horizontalSpacing);
        grid_->setVerticalSpacing(ui.verticalSpacing + 2 * rowMargin);
        grid_->setRowStretch(table->lastRow() + 1, 1);
        const QStringList ratio = QString::fromStdString(ui.columnWidthRatio).split(':', Qt::SkipEmptyParts);
        for (int column = 0; column < ratio.size(); ++column)
            grid_->setColumnStretch(column, ratio[column].toInt());
        for (const TableCommandInput::Cell& cell : table->cells()) {
            if (ratio.value(cell.column) == "0")
                continue;
            if (InputField field = CommandInputBaseUI::of(cell.input)->inputControl(); field.widget)
                add(cell, fields.emplace_back(std::move(field)).widget);
        }
    }

    int heightOf(int rows) const {
        int height = 0;
        for (int row = 0; row < rows; ++row) {
            int highest = Theme::get()->size("control-height");
            for (const auto& [widget, itsRow] : rows_) {
                if (itsRow == row && widget->parent() == this)
                    highest = std::max(highest, QWidgetItem(widget).sizeHint().height());
            }
            height += highest + grid_->verticalSpacing();
        }
        return height;
    }
    QRect rectOf(int row) const {
        const QRect cell = grid_->cellRect(row, 0);
        return cell.isValid() ? QRect(0, cell.top() - rowMargin, width(), cell.height() + 2 * rowMargin)
                              : cell;
    }

private:
    void add(const TableCommandInput::Cell& cell, QWidget* widget) {
        // The widths depend on the ratio of the columns, not on the contents of the cells.
        widget->setSizePolicy(QSizePolicy::Ignored, widget->sizePolicy().verticalPolicy());
        widget->setMinimumWidth(std::max(widget->minimumWidth(), 64));
        grid_->addWidget(widget, cell.row, cell.column, cell.rowSpan, cell.columnSpan);
        if (isPlain(table_))
            return;
        for (QWidget* part : widget->findChildren<QWidget*>() + QWidgetList{widget}) {
            rows_[part] = cell.row;
            part->installEventFilter(this);
        }
    }
    static bool isTyping(const QEvent* event) {
        static const std::set<int> passing{Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Shift, Qt::Key_Escape};
        return event->type() == QEvent::KeyPress &&
               !passing.contains(static_cast<const QKeyEvent*>(event)->key());
    }
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::MouseButtonPress && !isTyping(event))
            return false;
        const int row = rows_.at(static_cast<QWidget*>(watched));
        if (event->type() == QEvent::MouseButtonPress || row != table_->currentRow())
            table_->clickRow(row);
        return false;
    }
    void paintEvent(QPaintEvent*) override {
        if (isPlain(table_) || !table_->commandInputSet())
            return;
        QPainter painter(this);
        if (const int row = table_->currentRow(); row >= 0 && row < grid_->rowCount()) {
            painter.fillRect(rectOf(row), Theme::get()->color("selected"));
            painter.fillRect(QRect(rectOf(row).topLeft(), QSize(2, rectOf(row).height())),
                             Theme::get()->color("accent"));
        }
        for (int row = 0; table_->ui().hasGrid && row < grid_->rowCount() - 1; ++row)
            painter.fillRect(0, rectOf(row).bottom(), width(), 1, Theme::get()->color("line"));
    }

    TableCommandInput* const table_;
    QGridLayout* const grid_;
    std::map<QWidget*, int> rows_;
};

InputField toolbarField(ButtonCommandInput* input) {
    const Info& info = *input->info();
    auto* button = new QToolButton;
    button->setObjectName(Ks::toQString(info.key()));
    button->setIcon(Icons::of(info.icon()));
    button->setText(Ks::toQString(info.name()));
    button->setToolTip(Ks::toQString(info.tooltip().base.empty() ? info.name() : info.tooltip().base));
    button->setFocusPolicy(Qt::TabFocus);
    QObject::connect(button, &QToolButton::clicked, button, [input] { input->press(); });
    return {input, button};
}

}  // namespace

std::vector<InputField> makeTableFields(TableCommandInput* table) {
    std::vector<InputField> fields;
    auto* cells = new CellGrid(table, fields);
    if (isPlain(table)) {
        fields.push_back({table, cells});
        return fields;
    }
    auto* whole = new QWidget;
    whole->setObjectName(Ks::toQString(table->info()->key()));
    auto* column = new QVBoxLayout(whole);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(4);
    auto* scroll = new QScrollArea;
    scroll->setObjectName("commandTable");
    scroll->setAccessibleName(Ks::toQString(table->info()->name()));
    scroll->setFocusPolicy(Qt::NoFocus);
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(cells);
    column->addWidget(scroll);

    auto* bar = new QHBoxLayout;
    column->addLayout(bar);
    for (ButtonCommandInput* button : table->toolbar())
        bar->addWidget(fields.emplace_back(toolbarField(button)).widget);
    bar->addStretch(1);

    fields.push_back({table, whole, [table, scroll, cells] {
                          const CommandInputUI& ui = table->ui();
                          const int rows = std::max(ui.minimumVisibleRows, table->lastRow() + 1);
                          scroll->setFixedHeight(cells->heightOf(std::min(rows, ui.maximumVisibleRows)) + 6);
                          cells->update();
                          // Delayed until the rows have their positions.
                          QTimer::singleShot(0, cells, [scroll, cells, row = table->currentRow()] {
                              if (const QRect place = row < 0 ? QRect() : cells->rectOf(row); place.isValid())
                                  scroll->ensureVisible(0, place.center().y(), 0, place.height() / 2);
                          });
                      }});
    return fields;
}

}  // namespace Ku
