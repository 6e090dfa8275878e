#include "UI/Client/Framework/CommandDialog.h"

#include "Platform/Base/StringTable.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/SelectionCommandInput.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QDialogButtonBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QRadioButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QSlider>
#include <QtWidgets/QSpinBox>
#include <QtWidgets/QTabWidget>
#include <QtWidgets/QTextBrowser>
#include <QtWidgets/QToolButton>

namespace Ku {

namespace {

constexpr int byUser = CommandInputEvent::inDialog;

/// A typed value that can't be read is put back, so that the field never shows something else than the input
/// holds.
void connectNumber(QLineEdit* edit, RealValueCommandInput* input) {
    QObject::connect(edit, &QLineEdit::editingFinished, edit, [edit, input] {
        double value = 0;
        if (input->parse(edit->text().toStdWString(), value))
            input->change(value, byUser);
        edit->setText(Ks::toQString(input->displayText()));
    });
}

}  // namespace

CommandDialog::CommandDialog(InteractiveCommandBase* command, QWidget* parent)
    : QWidget(parent), command_(command) {
    setObjectName("commandDialog");
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    auto* scroll = new QScrollArea(this);
    scroll->setWidgetResizable(true);
    scroll->setFrameShape(QFrame::NoFrame);
    auto* inside = new QWidget(scroll);
    inside->setObjectName("commandDialogInputs");
    column_ = new QVBoxLayout(inside);
    column_->setContentsMargins(12, 12, 12, 12);
    column_->setSpacing(8);
    scroll->setWidget(inside);
    whole->addWidget(scroll, 1);

    const CommandUIData& looks = *command->getCmdUIData();
    setMinimumWidth(looks.minimumSize().width);
    const auto text = [](const Ks::IString& own, const char* otherwise) {
        return Ks::toQString(
            own.empty() ? Ks::StringTable::getLocalizedString("KuClient", otherwise, otherwise) : own);
    };
    auto* buttons = new QWidget(this);
    buttons->setObjectName("commandDialogButtons");
    auto* row = new QHBoxLayout(buttons);
    row->setContentsMargins(12, 8, 12, 12);
    row->addStretch(1);
    auto* cancel = new QPushButton(
        text(looks.closeText, looks.okCancelStyle == CommandUIData::closeOnly ? "Close" : "Cancel"));
    cancel->setObjectName("Cancel");
    connect(cancel, &QPushButton::clicked, this, [this] {
        if (command_)
            command_->cancelAndEndCommand();
    });
    row->addWidget(cancel);
    if (looks.okCancelStyle != CommandUIData::closeOnly) {
        ok_ = new QPushButton(text(looks.okText, "OK"));
        ok_->setObjectName("OK");
        ok_->setDefault(true);
        connect(ok_, &QPushButton::clicked, this, [this] {
            if (command_)
                command_->commit();
        });
        row->addWidget(ok_);
    }
    whole->addWidget(buttons);

    command->commandInputSet()->onUpdated([this](CommandInputBase* input) { follow(input); });
    build();
}

CommandDialog::~CommandDialog() {
    if (command_ && command_->commandInputSet())
        command_->commandInputSet()->onUpdated({});
}

void CommandDialog::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape && command_)
        command_->cancelAndEndCommand();
    else if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && ok_ && ok_->isEnabled())
        ok_->click();
    else
        QWidget::keyPressEvent(event);
}

/// Rows were added or removed: build anew, but not inside the click that did it.
void CommandDialog::later() {
    if (std::exchange(waiting_, true))
        return;
    QMetaObject::invokeMethod(
        this,
        [this] {
            waiting_ = false;
            build();
        },
        Qt::QueuedConnection);
}

namespace {
/// What the dialog is made of, without the values.
std::size_t shapeOf(const CommandInputSet& set) {
    std::size_t shape = 17;
    const auto mix = [&shape](std::size_t part) { shape = shape * 1000003 ^ part; };
    for (CommandInputBase* input : set.allInputs()) {
        mix(std::hash<const void*>()(input));
        mix(std::hash<const void*>()(input->group()));
        if (const auto* table = dynamic_cast<TableCommandInput*>(input)) {
            for (const auto& cell : table->cells())
                mix(std::hash<const void*>()(cell.input) + std::size_t(cell.row));
        }
        if (const auto* radio = dynamic_cast<RadioButtonGroupCommandInput*>(input))
            mix(radio->buttons().size());
        if (const auto* list = dynamic_cast<DropDownValueCommandInput*>(input))
            mix(list->items().size());
    }
    return shape;
}
}  // namespace

void CommandDialog::build() {
    if (!command_ || !command_->commandInputSet())
        return;
    const CommandInputSet& set = *command_->commandInputSet();
    rows_.clear();
    while (QLayoutItem* place = column_->takeAt(0)) {
        delete place->widget();
        delete place;
    }
    shape_ = shapeOf(set);
    for (CommandInputBase* input : set.inputs())
        add(input, column_);
    column_->addStretch(1);
    follow(nullptr);
}

void CommandDialog::follow(CommandInputBase* input) {
    if (!command_ || !command_->commandInputSet())
        return;
    if (input && shape_ != shapeOf(*command_->commandInputSet()))
        return later();
    for (const Row& row : rows_) {
        if (input && row.input != input)
            continue;
        row.whole->setVisible(row.input->visible());
        row.whole->setEnabled(row.input->enabled());
        if (row.follow)
            row.follow();
    }
    if (ok_)
        ok_->setEnabled(command_->areInputsValidForCommit());
}

void CommandDialog::add(CommandInputBase* input, QVBoxLayout* column) {
    if (auto* tabs = dynamic_cast<TabBarCommandInput*>(input))
        return addTabs(tabs, column);
    if (auto* group = dynamic_cast<CommandInputGroup*>(input))
        return addGroup(group, column);
    if (auto* table = dynamic_cast<TableCommandInput*>(input))
        return addTable(table, column);
    std::function<void()> update;
    QWidget* const widget = field(input, update);
    if (!widget)
        return;
    const bool labelled =
        !input->ui().spanNameValue && !(input->ui().presentationStyle & CommandInputUI::fullWidth) &&
        !dynamic_cast<BoolValueCommandInput*>(input) && !dynamic_cast<ButtonCommandInput*>(input) &&
        !dynamic_cast<SeparatorCommandInput*>(input);
    auto* whole = new QWidget;
    auto* row = new QHBoxLayout(whole);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(8);
    if (labelled) {
        auto* label = new QLabel(Ks::toQString(input->info()->name()), whole);
        label->setFixedWidth(112);
        label->setWordWrap(true);
        label->setBuddy(widget);
        const bool isHigh =
            dynamic_cast<TextAreaCommandInput*>(input) || dynamic_cast<RadioButtonGroupCommandInput*>(input);
        label->setContentsMargins(0, isHigh ? 4 : 0, 0, 0);
        row->addWidget(label, 0, isHigh ? Qt::AlignTop : Qt::AlignVCenter);
    }
    row->addWidget(widget, 1);
    column->addWidget(whole, input->ui().resizable ? 1 : 0);
    rows_.push_back({input, whole, std::move(update)});
}

void CommandDialog::addGroup(CommandInputGroup* group, QVBoxLayout* column) {
    auto* whole = new QWidget;
    auto* place = new QVBoxLayout(whole);
    place->setContentsMargins(0, 0, 0, 0);
    place->setSpacing(8);
    auto* title = new QToolButton(whole);
    title->setObjectName("commandGroupTitle");
    title->setText(Ks::toQString(group->info()->name()));
    title->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    title->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    connect(title, &QToolButton::clicked, this,
            [group] { group->isGroupCollapsed(!group->isGroupCollapsed()); });
    auto* inside = new QWidget(whole);
    auto* items = new QVBoxLayout(inside);
    items->setContentsMargins(0, 0, 0, 4);
    items->setSpacing(8);
    place->addWidget(title);
    place->addWidget(inside);
    column->addWidget(whole);
    rows_.push_back({group, whole, [group, title, inside] {
                         title->setIcon(QIcon(group->isGroupCollapsed() ? ":/veltra/styles/arrow-right.svg"
                                                                        : ":/veltra/styles/arrow-down.svg"));
                         inside->setVisible(!group->isGroupCollapsed());
                     }});
    for (CommandInputBase* item : group->groupItems())
        add(item, items);
}

void CommandDialog::addTabs(TabBarCommandInput* tabs, QVBoxLayout* column) {
    auto* whole = new QTabWidget;
    column->addWidget(whole, 1);
    for (CommandInputBase* item : tabs->groupItems()) {
        auto* tab = dynamic_cast<CommandInputGroup*>(item);
        auto* page = new QWidget;
        auto* items = new QVBoxLayout(page);
        items->setContentsMargins(8, 8, 8, 8);
        const QIcon icon = Icons::of(item->info()->icon());
        const int index =
            whole->addTab(page, icon, icon.isNull() ? Ks::toQString(item->info()->name()) : QString());
        whole->setTabToolTip(index, Ks::toQString(item->info()->name()));
        for (CommandInputBase* below : tab ? tab->groupItems() : std::vector<CommandInputBase*>())
            add(below, items);
        items->addStretch(1);
    }
    connect(whole, &QTabWidget::currentChanged, this, [tabs](int index) {
        if (tabs->currentTab() == index)
            return;
        tabs->currentTab(index);
        tabs->fireChanged(byUser);
    });
    rows_.push_back({tabs, whole, [tabs, whole] { whole->setCurrentIndex(tabs->currentTab()); }});
}

void CommandDialog::addTable(TableCommandInput* table, QVBoxLayout* column) {
    auto* whole = new QWidget;
    auto* place = new QVBoxLayout(whole);
    place->setContentsMargins(0, 0, 0, 0);
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(table->ui().horizontalSpacing);
    grid->setVerticalSpacing(std::max(2, table->ui().verticalSpacing));
    const auto ratio = QString::fromStdString(table->ui().columnWidthRatio).split(':', Qt::SkipEmptyParts);
    for (int i = 0; i < ratio.size(); ++i)
        grid->setColumnStretch(i, ratio[i].toInt());
    for (const TableCommandInput::Cell& cell : table->cells()) {
        std::function<void()> update;
        QWidget* const widget = field(cell.input, update);
        if (!widget)
            continue;
        grid->addWidget(widget, cell.row, cell.column, cell.rowSpan, cell.columnSpan);
        rows_.push_back({cell.input, widget, std::move(update)});
        // The row that the user works in is the current one.
        widget->setProperty("tableRow", cell.row);
        for (QWidget* part : widget->findChildren<QWidget*>())
            part->setProperty("tableRow", cell.row);
    }
    connect(qApp, &QApplication::focusChanged, whole, [whole, table](QWidget*, QWidget* now) {
        if (now && whole->isAncestorOf(now) && now->property("tableRow").isValid())
            table->currentRow(now->property("tableRow").toInt());
    });
    place->addLayout(grid);
    if (!table->toolbar().empty()) {
        auto* bar = new QHBoxLayout;
        for (ButtonCommandInput* button : table->toolbar()) {
            auto* widget = new QToolButton(whole);
            widget->setIcon(Icons::of(button->info()->icon()));
            widget->setText(Ks::toQString(button->info()->name()));
            widget->setToolTip(Ks::toQString(button->info()->name()));
            widget->setObjectName(Ks::toQString(button->info()->key()));
            // The table's current row must survive the click.
            widget->setFocusPolicy(Qt::NoFocus);
            connect(widget, &QToolButton::clicked, this,
                    [button] { button->press(CommandInputEvent::toolbarOfTable); });
            bar->addWidget(widget);
            rows_.push_back({button, widget, {}});
        }
        bar->addStretch(1);
        place->addLayout(bar);
    }
    column->addWidget(whole);
    rows_.push_back({table, whole, {}});
}

QWidget* CommandDialog::field(CommandInputBase* base, std::function<void()>& update) {
    const QString name = Ks::toQString(base->info()->name());
    QWidget* widget = nullptr;
    if (auto* editable = dynamic_cast<EditableDropDownRealValueCommandInput*>(base)) {
        auto* box = new QComboBox;
        box->setEditable(true);
        for (double item : editable->initialItems()) {
            const double shown = editable->unit() ? editable->unit()->toThisUnit(item) : item;
            box->addItem(QString::number(shown) +
                         (editable->unit() ? ' ' + Ks::toQString(editable->unit()->abbreviation()) : ""));
        }
        connectNumber(box->lineEdit(), editable);
        connect(box, &QComboBox::activated, box, [box, editable](int index) {
            editable->change(editable->initialItems()[std::size_t(index)], byUser);
            box->setEditText(Ks::toQString(editable->displayText()));
        });
        update = [box, editable] { box->setEditText(Ks::toQString(editable->displayText())); };
        widget = box;
    } else if (auto* number = dynamic_cast<RealValueCommandInput*>(base)) {
        auto* edit = new QLineEdit;
        edit->setPlaceholderText(Ks::toQString(number->placeHolder()));
        connectNumber(edit, number);
        update = [edit, number] {
            edit->setReadOnly(number->readOnly());
            if (!edit->hasFocus() || !edit->isModified())
                edit->setText(Ks::toQString(number->displayText()));
        };
        widget = edit;
    } else if (auto* text = dynamic_cast<StringCommandInput*>(base)) {
        auto* edit = new QLineEdit;
        edit->setPlaceholderText(Ks::toQString(text->placeHolder()));
        edit->setEchoMode(text->isPassword() ? QLineEdit::Password : QLineEdit::Normal);
        if (text->ui().maxLength > 0)
            edit->setMaxLength(text->ui().maxLength);
        connect(edit, &QLineEdit::textEdited, edit,
                [text](const QString& typed) { text->change(typed.toStdWString(), byUser); });
        update = [edit, text] {
            edit->setReadOnly(text->readOnly());
            if (edit->text() != Ks::toQString(text->value()))
                edit->setText(Ks::toQString(text->value()));
        };
        widget = edit;
    } else if (auto* area = dynamic_cast<TextAreaCommandInput*>(base)) {
        auto* edit = new QTextBrowser;
        edit->setOpenLinks(false);
        edit->setFixedHeight(edit->fontMetrics().lineSpacing() * std::max(1, area->ui().numRows) + 12);
        connect(edit, &QTextBrowser::textChanged, edit, [edit, area] {
            if (!area->readOnly())
                area->change(edit->toPlainText().toStdWString(), byUser);
        });
        update = [edit, area] {
            edit->setReadOnly(area->readOnly());
            const QString value = Ks::toQString(area->value());
            if (edit->toPlainText() == value)
                return;
            if (area->readOnly() && !area->isTextPlain())
                edit->setHtml(value);
            else
                edit->setPlainText(value);
        };
        widget = edit;
    } else if (auto* flag = dynamic_cast<BoolValueCommandInput*>(base)) {
        QAbstractButton* button = flag->ui().presentationStyle & CommandInputUI::radioLook
                                      ? static_cast<QAbstractButton*>(new QRadioButton(name))
                                      : new QCheckBox(name);
        // Which of several belong together is the command's affair.
        button->setAutoExclusive(false);
        connect(button, &QAbstractButton::clicked, button, [button, flag](bool on) {
            flag->change(on, byUser);
            button->setChecked(flag->value());
        });
        update = [button, flag] {
            button->setText(Ks::toQString(flag->info()->name()));
            button->setChecked(flag->value());
        };
        widget = button;
    } else if (auto* range = dynamic_cast<RangeCommandIntInput*>(base)) {
        auto* slider = new QSlider(Qt::Horizontal);
        connect(slider, &QSlider::valueChanged, slider, [range](int value) { range->change(value, byUser); });
        update = [slider, range] {
            const QSignalBlocker quiet(slider);
            slider->setRange(range->minimum, range->maximum);
            slider->setValue(range->value());
        };
        widget = slider;
    } else if (auto* count = dynamic_cast<LinearCountCommandInput*>(base)) {
        auto* spin = new QSpinBox;
        spin->setRange(count->minimum, count->maximum);
        connect(spin, &QSpinBox::valueChanged, spin, [count](int value) { count->change(value, byUser); });
        update = [spin, count] {
            const QSignalBlocker quiet(spin);
            spin->setValue(count->value());
        };
        widget = spin;
    } else if (auto* list = dynamic_cast<DropDownValueCommandInput*>(base)) {
        auto* box = new QComboBox;
        for (Info* item : list->items())
            box->addItem(Icons::of(item->icon()), Ks::toQString(item->name()));
        connect(box, &QComboBox::activated, box,
                [list](int index) { list->choose(list->items()[std::size_t(index)], byUser); });
        update = [box, list] {
            const auto& items = list->items();
            box->setCurrentIndex(
                int(std::find(items.begin(), items.end(), list->selectedItem()) - items.begin()));
        };
        widget = box;
    } else if (auto* press = dynamic_cast<ButtonCommandInput*>(base)) {
        auto* button = new QPushButton(Icons::of(press->info()->icon()),
                                       press->ui().text.empty() ? name : Ks::toQString(press->ui().text));
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, button, [press] { press->press(); });
        widget = button;
    } else if (auto* radio = dynamic_cast<RadioButtonGroupCommandInput*>(base)) {
        auto* group = new QWidget;
        auto* column = new QVBoxLayout(group);
        column->setContentsMargins(0, 0, 0, 0);
        std::vector<QRadioButton*> buttons;
        for (const Ks::IString& text : radio->buttons()) {
            auto* button = new QRadioButton(Ks::toQString(text));
            const int index = int(buttons.size());
            connect(button, &QRadioButton::clicked, button, [radio, index] { radio->change(index, byUser); });
            column->addWidget(button);
            buttons.push_back(button);
        }
        update = [buttons, radio] {
            if (const auto index = std::size_t(radio->radioButtonChecked()); index < buttons.size())
                buttons[index]->setChecked(true);
        };
        widget = group;
    } else if (auto* selection = dynamic_cast<SelectionCommandInput*>(base)) {
        auto* button = new QPushButton;
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, button, [selection] { selection->clear(); });
        update = [button, selection] {
            const std::size_t count = selection->selections().size();
            button->setIcon(Icons::named(count ? "close" : "Select"));
            button->setText(count ? clientText("SelectedCount", "%1 selected").arg(count)
                                  : clientText("SelectObjects", "Select"));
        };
        widget = button;
    } else if (auto* own = dynamic_cast<WidgetCommandInput*>(base)) {
        widget = own->makeWidget();
    } else if (dynamic_cast<SeparatorCommandInput*>(base)) {
        auto* line = new QFrame;
        line->setObjectName("toolbarSeparator");
        line->setFixedHeight(1);
        return line;
    }
    if (widget) {
        widget->setObjectName(Ks::toQString(base->info()->key()));
        widget->setAccessibleName(name);
        widget->setToolTip(Ks::toQString(base->info()->tooltip().base));
    }
    return widget;
}

namespace {

/// Shows the dialogs of interactive commands in the window's panel for them.
class CommandDialogs : public CommandEventSite {
public:
    static CommandDialogs* get() {
        static auto* instance = new CommandDialogs;
        return instance;
    }

    QWidget* host(QWidget* parent) {
        auto* widget = new QWidget(parent);
        auto* place = new QVBoxLayout(widget);
        place->setContentsMargins(0, 0, 0, 0);
        host_ = widget;
        return widget;
    }

private:
    CommandDialogs() { CommandEventSource::get()->subscribe(this); }

    static bool hasDialog(CommandBase* command, InteractiveCommandBase*& interactive) {
        interactive = dynamic_cast<InteractiveCommandBase*>(command);
        return interactive && interactive->usesCommandDialog() && interactive->commandInputSet();
    }

    void commandBegin(CommandEvent& event) override {
        InteractiveCommandBase* command = nullptr;
        if (!hasDialog(event.command(), command) ||
            !qobject_cast<QApplication*>(QCoreApplication::instance()))
            return;
        command->getCmdUIData()->hasCmdDialog(true);
        command->getCmdUIData()->onShow([this](bool) { showActive(); });
        showActive();
    }
    void commandEnd(CommandEvent& event) override {
        InteractiveCommandBase* command = nullptr;
        if (hasDialog(event.command(), command)) {
            command->getCmdUIData()->onShow({});
            showActive();
        }
    }

    /// The topmost command with a dialog has it shown; one that only turns the view leaves it there.
    void showActive() {
        InteractiveCommandBase* command = nullptr;
        for (CommandBase* running : CommandMgr::getActiveCommandManager(-1)->interactiveCommands()) {
            if (InteractiveCommandBase* interactive = nullptr; hasDialog(running, interactive))
                command = interactive;
        }
        if (dialog_ && command != dialog_->command()) {
            // Its own button may have ended the command.
            dialog_->hide();
            dialog_->deleteLater();
            dialog_ = nullptr;
        }
        const bool wanted = command && command->getCmdUIData()->cmdDialogShown();
        Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
        static const auto* const name = Ks::UniqueString::find("QTCommandDialogContentPanel", true);
        std::vector<Area*> areas;
        if (command && LayoutUtil::findAreas(workspace, name, areas))
            areas.front()->parent()->setParameter(L"Title", command->commandDefinition()->info()->name());
        LayoutUtil::setAreaVisibility(workspace, name, wanted);
        if (!command || dialog_)
            return;
        dialog_ = new CommandDialog(command, areas.empty() ? nullptr : host_.data());
        if (host_ && !areas.empty())
            return host_->layout()->addWidget(dialog_);
        // A window without a place for it.
        dialog_->setWindowFlag(Qt::Tool);
        dialog_->setWindowTitle(Ks::toQString(command->commandDefinition()->info()->name()));
        dialog_->resize(command->getCmdUIData()->size().width, command->getCmdUIData()->size().height);
        dialog_->setVisible(wanted);
    }

    QPointer<QWidget> host_;
    QPointer<CommandDialog> dialog_;
};

const AreaContents commandDialog{"CommandDialog",
                                 [](Area*, QWidget* parent) { return CommandDialogs::get()->host(parent); }};
const auto* const dialogs = CommandDialogs::get();

}  // namespace
}  // namespace Ku
