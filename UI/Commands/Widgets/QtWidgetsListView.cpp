/*
 * Lays out a scrollable list that has widgets only for rows in or next to the view, and draws its
 * labels and cells. `reloadData` asks the datasource for the heights and adds them up in `tops_`.
 * From these, `layoutVisibleRows` finds the rows that need a cell, parks the other cells and asks
 * the datasource for the missing ones; it runs again after scrolling and resizing. Clicks and
 * arrow keys end in `choose`, which tells the datasource. When rows or heights change,
 * `reloadData` has to be called, since nothing else refreshes `tops_`.
 */
#include "UI/Commands/Widgets/QtWidgetsListView.h"

#include "UI/Client/Styles/Theme.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtGui/QTextLayout>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

// ---- labels

QLabelLoading::QLabelLoading(QWidget* parent) : QLabelAutoElided(parent) {
    setAlignment(Qt::AlignCenter);
    setTextFormat(Qt::PlainText);
    animation_.setStartValue(0);
    animation_.setEndValue(360);
    animation_.setDuration(1000);
    animation_.setLoopCount(-1);
    connect(&animation_, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& angle) { setAngle(angle.toInt()); });
}

void QLabelLoading::setLoading(bool loading) {
    // The picture replaces the label's text, which is why `text_` keeps a copy.
    if (loading)
        return setAngle(0), animation_.start();
    // Stopped first, since a further tick would put the spinner back in place of the text.
    animation_.stop();
    clear();
    QLabelAutoElided::setFullText(text_);
}

void QLabelLoading::setFullText(const QString& text) {
    text_ = text;
    setLoading(false);
}

void QLabelLoading::setAngle(int degrees) {
    setPixmap(Theme::get()
                  ->picture("progress", 20)
                  .transformed(QTransform().rotate(degrees), Qt::SmoothTransformation));
}

QLabelMultilineAutoElided::QLabelMultilineAutoElided(QWidget* parent) : QFrame(parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
}

void QLabelMultilineAutoElided::setText(const QString& text) {
    text_ = text;
    update();
}

void QLabelMultilineAutoElided::paintEvent(QPaintEvent* event) {
    QFrame::paintEvent(event);
    QPainter painter(this);
    const QFontMetrics metrics = painter.fontMetrics();
    QTextLayout layout(text_, painter.font());
    layout.beginLayout();
    bool elided = false;
    int y = 0;
    for (QTextLine line = layout.createLine(); line.isValid();
         line = layout.createLine(), y += metrics.lineSpacing()) {
        // The layout needs the width to know where this line ends and the next one starts.
        line.setLineWidth(width());
        // True if another line fits below. With a height of 50 and a spacing of 16, the lines at 0
        // and 16 are drawn unchanged (50 >= 32, 50 >= 48), and the one at 32 is the last (50 <
        // 64).
        if (height() >= y + 2 * metrics.lineSpacing()) {
            line.draw(&painter, QPoint(0, y));
            continue;
        }
        // Takes all the remaining text, not just this line's share, so that there is something to
        // cut off.
        painter.drawText(0, y + metrics.ascent(),
                         metrics.elidedText(text_.mid(line.textStart()), Qt::ElideRight, width()));
        elided = layout.createLine().isValid();
        break;
    }
    layout.endLayout();
    // `elided_` starts as true, so the first paint of a text that fits emits false.
    if (std::exchange(elided_, elided) != elided)
        Q_EMIT elisionChanged(elided);
}

// ---- the list

void QtWidgetsListViewCell::setSelected(bool selected) {
    selected_ = selected;
    update();
}

void QtWidgetsListViewCell::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::get()->color(selected_ ? "selected" : "surface"));
    painter.fillRect(0, height() - 1, width(), 1, Theme::get()->color("line"));
}

QtWidgetsListView::QtWidgetsListView()
    : scrollArea_(new QScrollArea), content_(new QWidget), loadingLabel_(new QLabelLoading) {
    setFocusPolicy(Qt::StrongFocus);
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(scrollArea_);
    // Leaves the focus to the list, whose `keyPressEvent` handles the arrow keys.
    scrollArea_->setFocusPolicy(Qt::NoFocus);
    // The scroll area doesn't resize its widget by default, so `layoutVisibleRows` has to.
    scrollArea_->setWidget(content_);
    (new QVBoxLayout(scrollArea_))->addWidget(loadingLabel_, 0, Qt::AlignVCenter);
    loadingLabel_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    loadingLabel_->setWordWrap(true);
    loadingLabel_->hide();
    content_->installEventFilter(this);
    scrollArea_->viewport()->installEventFilter(this);
    connect(scrollArea_->verticalScrollBar(), &QScrollBar::valueChanged, this,
            &QtWidgetsListView::layoutVisibleRows);
}

void QtWidgetsListView::datasource(QtWidgetsListViewDatasource* source) {
    // Not owned, and used until it is replaced. Parked cells stay, so a new source with the same
    // identifiers gets cells of the former one.
    datasource_ = source;
    reloadData();
}

void QtWidgetsListView::reloadData() {
    for (const auto& [row, cell] : std::exchange(visibleRows_, {}))
        park(cell);
    selectedRow_ = -1;
    // Heights of 30, 40 and 30 give {0, 30, 70, 100}. Without a source only the 0 remains, and
    // `rows()` is 0.
    tops_ = {0};
    for (int row = 0; datasource_ && row < datasource_->numberOfRows(); ++row)
        tops_.push_back(tops_.back() + datasource_->heightForRow(row));
    layoutVisibleRows();
}

void QtWidgetsListView::park(QtWidgetsListViewCell* cell) {
    cell->hide();
    reusableCells_[cell->reuseIdentifier()].push_back(cell);
}

QtWidgetsListViewCell* QtWidgetsListView::dequeueReusableCell(const QString& identifier) {
    auto& parked = reusableCells_[identifier];
    if (parked.empty())
        return nullptr;
    // Still has the contents of its former row, which the datasource must replace.
    QtWidgetsListViewCell* const cell = parked.front();
    parked.pop_front();
    return cell;
}

QtWidgetsListViewCell* QtWidgetsListView::cellOf(int row) const {
    const auto found = visibleRows_.find(row);
    return found == visibleRows_.end() ? nullptr : found->second;
}

int QtWidgetsListView::rowAt(int y) const {
    // Finds the first top below y and goes back one row. With {0, 30, 70, 100}, a y of 30 gives 1,
    // -1 gives -1 and 100 gives 3.
    return int(std::ranges::upper_bound(tops_, y) - tops_.begin()) - 1;
}

void QtWidgetsListView::layoutVisibleRows() {
    const QRect view = scrollArea_->viewport()->contentsRect();
    const int top = scrollArea_->verticalScrollBar()->value();
    // Rows that are only partly visible count too.
    const int first = std::max(0, rowAt(top - 1)), last = std::min(rows() - 1, rowAt(top + view.height()));
    // Cells of rows that are no longer visible can be reused.
    std::erase_if(visibleRows_, [&](const auto& entry) {
        // Parked before the loop below, so that it can reuse these cells for rows that came into
        // view.
        const bool hasLeft = entry.first < first || entry.first > last;
        if (hasLeft)
            park(entry.second);
        return hasLeft;
    });
    int width = view.width();
    for (int row = first; row <= last; ++row) {
        QtWidgetsListViewCell* cell = cellOf(row);
        if (!cell) {
            cell = visibleRows_[row] = datasource_->cellForRow(row, *this);
            cell->setParent(content_);
            // A reused cell may still be marked as selected.
            cell->setSelected(row == selectedRow_);
        }
        const int y = tops_[std::size_t(row)];
        cell->setGeometry(0, y, std::max(view.width(), cell->minimumWidth()),
                          tops_[std::size_t(row) + 1] - y);
        cell->show();
        width = std::max(width, cell->width());
    }
    // This may move the scroll bar, which calls this method again.
    content_->resize(width, tops_.back());
}

void QtWidgetsListView::selectRow(int row) {
    // A row without a cell can't be asked whether it is selectable, so it is accepted.
    if (row < 0 || row >= rows() || (cellOf(row) && !cellOf(row)->isSelectable()))
        return;
    selectedRow_ = row;
    for (const auto& [index, cell] : visibleRows_)
        cell->setSelected(index == row);
}

void QtWidgetsListView::choose(int row) {
    selectRow(row);
    datasource_->didSelectRow(row);
}

bool QtWidgetsListView::eventFilter(QObject* watched, QEvent* event) {
    if (watched != content_ && event->type() == QEvent::Resize)
        layoutVisibleRows();
    if (watched != content_ || event->type() != QEvent::MouseButtonRelease)
        return false;
    const int row = rowAt(static_cast<QMouseEvent*>(event)->pos().y());
    // There is no cell at -1 or `rows()`, so clicks outside the rows are left alone.
    if (!cellOf(row))
        return false;
    choose(row);
    return true;
}

void QtWidgetsListView::keyPressEvent(QKeyEvent* event) {
    const int step = event->key() == Qt::Key_Down ? 1 : event->key() == Qt::Key_Up ? -1 : 0;
    const int row = selectedRow_ + step;
    if (!step || row < 0 || row >= rows())
        return QFrame::keyPressEvent(event);
    const int top = tops_[std::size_t(row)], half = (tops_[std::size_t(row) + 1] - top) / 2;
    // The row's middle with half its height as margin covers the row: 30 to 70 gives 50 and 20.
    // Scrolling comes first, so that the row has a cell when `choose` needs it.
    scrollArea_->ensureVisible(0, top + half, 0, half);
    choose(row);
}

void QtWidgetsListView::showLoading() {
    loadingLabel_->setLoading(true);
    loadingLabel_->show();
    loadingLabel_->raise();
}

void QtWidgetsListView::hideLoading() {
    loadingLabel_->setLoading(false);
    loadingLabel_->hide();
}

void QtWidgetsListView::showMessage(const QString& text) {
    loadingLabel_->show();
    loadingLabel_->setFullText(text);
    // The tag makes the tooltip rich text, which Qt wraps; escaping keeps markup in the message
    // literal.
    loadingLabel_->setToolTip("<qt>" + text.toHtmlEscaped());
}

}  // namespace Ku
