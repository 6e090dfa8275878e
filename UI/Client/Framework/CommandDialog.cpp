/*
 * Turns the inputs of a running command into rows of widgets and keeps the two in step. Building
 * walks the input set, picks a widget by the type of each input and stores a row with a function
 * that shows the input's current state. Edits go from a widget to its input, and the set's
 * listener brings the change back, so rows are refreshed from the inputs. If the change alters the
 * structure and not just a value, the rows are built again in a later event. The command is held
 * by a passive reference that is tested before use, since a dialog can outlast its command.
 */
#include "UI/Client/Framework/CommandDialog.h"

#include "UI/Client/Framework/InputTable.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QTabBar>
#include <QtWidgets/QToolButton>

namespace Ku {

namespace {

/// Makes a widget with a column for inputs.
QVBoxLayout* newColumn(QMargins margins = {}) {
    // The caller gets the layout and reaches the widget through `parentWidget()`. The widget has
    // no parent until the caller puts it into another layout.
    auto* column = new QVBoxLayout(new QWidget);
    column->setContentsMargins(margins);
    column->setSpacing(8);
    return column;
}

QString nameOf(const CommandInputBase* input) {
    return Ks::toQString(input->info()->name());
}

/// Whether the input needs a label. Check boxes show their names themselves, and so do buttons without
/// another text.
bool hasLabel(const CommandInputBase* input) {
    const CommandInputUI& ui = input->ui();
    // These options win over the type of the input, so even a text field gets no label then.
    if (ui.spanNameValue || ui.presentationStyle & CommandInputUI::fullWidth)
        return false;
    // A button named "Path" with the text "Browse" needs a label, as its name would appear nowhere
    // else. The same goes for a button that shows just an icon.
    if (dynamic_cast<const ButtonCommandInput*>(input))
        return !ui.text.empty() || ui.presentationStyle & CommandInputUI::iconOnly;
    return !dynamic_cast<const BoolValueCommandInput*>(input) &&
           !dynamic_cast<const SeparatorCommandInput*>(input);
}

}  // namespace

// Sets up what stays for the life of the dialog: the scrolled column, which `build` fills, and the
// row of buttons. The buttons are outside the scroll area, so they stay visible however many
// inputs there are.
CommandDialog::CommandDialog(InteractiveCommandBase* command, QWidget* parent)
    : QWidget(parent), command_(command) {
    setObjectName("commandDialog");
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    auto* scroll = new QScrollArea(this);
    scroll->setWidgetResizable(true);
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setFocusPolicy(Qt::NoFocus);
    auto* inside = new QWidget(scroll);
    inside->setObjectName("commandDialogInputs");
    column_ = new QVBoxLayout(inside);
    column_->setContentsMargins(12, 12, 12, 12);
    column_->setSpacing(8);
    scroll->setWidget(inside);
    whole->addWidget(scroll, 1);

    const CommandUIData& looks = *command->getCmdUIData();
    setMinimumSize(looks.minimumSize().width, looks.minimumSize().height);
    // A text of the command's own wins, and the standard word is used if that text is empty.
    const auto text = [](const Ks::IString& own, const char* otherwise) {
        return Ks::toQString(own.empty() ? clientString(otherwise, otherwise) : own);
    };
    auto* buttons = new QWidget(this);
    buttons->setObjectName("commandDialogButtons");
    auto* row = new QHBoxLayout(buttons);
    row->setContentsMargins(12, 8, 12, 12);
    row->addStretch(1);
    cancel_ = new QPushButton(
        text(looks.closeText, looks.okCancelStyle == CommandUIData::closeOnly ? "Close" : "Cancel"));
    // The name is the same when the button reads "Close". The panel searches for the buttons by
    // these names when it chooses where the focus goes.
    cancel_->setObjectName("Cancel");
    connect(cancel_, &QPushButton::clicked, this, [this] {
        if (command_)
            command_->cancelAndEndCommand();
    });
    row->addWidget(cancel_);
    // Without this button `ok_` stays null, which `accept` and `follow` test.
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

    command->commandInputSet()->addListener(this, [this](CommandInputBase* input) { follow(input); });
    build();
}

// The listener goes first, because fields may send their texts while they are deleted, and the
// resulting change must not reach `follow` in a half destroyed dialog. If the fields were left to
// the destructor of QWidget, `rows_` would already have dropped its references to the inputs.
CommandDialog::~CommandDialog() {
    if (command_ && command_->commandInputSet())
        command_->commandInputSet()->removeListener(this);
    // Deletes the fields before their inputs, to which a field sends its text when it loses the focus.
    delete column_->parentWidget();
}

/// Called when the user closes a dialog that has a window of its own, as there is no panel for it.
void CommandDialog::closeEvent(QCloseEvent*) {
    if (command_)
        command_->cancelAndEndCommand();
}

void CommandDialog::keyPressEvent(QKeyEvent* event) {
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Return presses the focused button. Check boxes don't use the key.
    auto* const button = qobject_cast<QAbstractButton*>(QApplication::focusWidget());
    if (event->key() == Qt::Key_Escape && command_)
        command_->cancelAndEndCommand();
    else if (isReturn && button && !button->isCheckable())
        button->click();
    else if (!isReturn || !accept())
        QWidget::keyPressEvent(event);
}

// A disabled OK button ignores the click, but the result is still true, so Return counts as used
// and isn't passed on.
bool CommandDialog::accept() {
    if (!ok_)
        return false;
    // Clicked as the last action, since the command may take long and the dialog may be deleted meanwhile.
    ok_->click();
    return true;
}

void CommandDialog::takeTyped() {
    // Emitting the signal makes a field act as if the user had left it. Fields without edits by
    // the user are skipped. The list stays valid meanwhile, because a change of structure deletes
    // fields in a later event and not during the signal.
    for (QLineEdit* const edit : findChildren<QLineEdit*>()) {
        if (edit->isModified())
            Q_EMIT edit->editingFinished();
    }
}

/// Builds the rows again after the current event, which may be a click on one of them.
void CommandDialog::later() {
    // Several changes within one event lead to a single rebuild.
    if (std::exchange(waiting_, true))
        return;
    // With `this` as the context, Qt drops the call if the dialog is deleted before it runs.
    QMetaObject::invokeMethod(
        this,
        [this] {
            // Reset before building, so that a change of structure during `build` can request
            // another run.
            waiting_ = false;
            build();
        },
        Qt::QueuedConnection);
}

namespace {
/// A value that changes with the structure of the dialog, but not with the values of its inputs.
std::size_t shapeOf(const CommandInputSet& set) {
    std::size_t shape = 17;
    // The result depends on the order of the parts, so two inputs that swap places give another
    // shape. Overflow just wraps around, as the type is unsigned.
    const auto mix = [&shape](std::size_t part) { shape = shape * 1000003 ^ part; };
    for (CommandInputBase* input : set.allInputs()) {
        mix(std::hash<const void*>()(input));
        // Notices an input that moves to another group.
        mix(std::hash<const void*>()(input->group()));
        if (const auto* table = dynamic_cast<TableCommandInput*>(input)) {
            for (const auto& cell : table->cells())
                mix(std::hash<const void*>()(cell.input) + std::size_t(cell.row));
            mix(std::hash<Ks::HString>()(table->ui().columnWidthRatio));
        }
        if (const auto* radio = dynamic_cast<RadioButtonGroupCommandInput*>(input))
            mix(radio->buttons().size());
        // The items count, but not which one is selected, so choosing an item doesn't rebuild the
        // dialog.
        if (const auto* list = dynamic_cast<DropDownValueCommandInput*>(input)) {
            for (const Info* item : list->items())
                mix(std::hash<const void*>()(item));
        }
    }
    return shape;
}
}  // namespace

CommandInputBase* CommandDialog::focusedInput() const {
    const auto row =
        std::ranges::find_if(rows_, [focus = QApplication::focusWidget()](const InputField& row) {
            return row.widget->isAncestorOf(focus);
        });
    // Null if nothing has the focus or if it is on OK or Cancel. In that case `build` leaves the
    // focus alone.
    return row != rows_.end() ? row->input.get() : nullptr;
}

void CommandDialog::build() {
    if (!command_ || !command_->commandInputSet())
        return;
    const CommandInputSet& set = *command_->commandInputSet();
    // Has to be found before `rows_` is emptied, since the search goes through the rows.
    const CommandInputBase* const focused = focusedInput();
    // The old inputs are kept alive until their fields are deleted.
    const auto oldRows = std::exchange(rows_, {});
    // Makes the field finish its text while it is still whole. `rows_` is already empty, so a call
    // of `follow` that results from this touches no old widget.
    if (focused)
        setFocus();
    // Taking an item out of a layout passes it to the caller, and deleting it doesn't delete its
    // widget. The stretch at the end has no widget, and deleting null does nothing.
    while (QLayoutItem* place = column_->takeAt(0)) {
        delete place->widget();
        delete place;
    }
    // Computed after the old fields are gone, because the texts they sent may have changed the
    // structure.
    shape_ = shapeOf(set);
    for (CommandInputBase* input : set.inputs())
        add(input, column_);
    // Inputs that can grow share the remaining room.
    bool anyGrows = false;
    for (int i = 0; i < column_->count(); ++i)
        anyGrows |= column_->stretch(i) > 0;
    // With a growing row the stretch is 0 and that row takes the free height. Otherwise the
    // stretch of 1 takes it and keeps the rows at the top.
    column_->addStretch(anyGrows ? 0 : 1);
    // New widgets come last in the tab order, so the buttons are moved behind them.
    QWidget* last = window()->previousInFocusChain();
    // The chain is a ring that contains `cancel_`, which accepts the focus, so the loop ends there
    // at the latest.
    while (last->focusPolicy() == Qt::NoFocus)
        last = last->previousInFocusChain();
    setTabOrder(last, cancel_);
    setTabOrder(cancel_, ok_);
    // The rows have been made without values so far. This fills them in and sets the state of OK.
    follow(nullptr);
    // Comparing addresses is enough, as `oldRows` still holds the former input and no new one can
    // have its address. If the input is gone, the focus stays on the dialog.
    for (const InputField& row : rows_) {
        if (row.input.get() == focused)
            row.widget->setFocus();
    }
}

// Null updates every row, as `build` needs it. Otherwise the row of the changed input is updated.
void CommandDialog::follow(CommandInputBase* input) {
    if (!command_ || !command_->commandInputSet())
        return;
    // Must come before the loop, because the functions of the rows rely on the structure they were
    // built for. A tab bar, for example, looks up its tabs by index.
    if (input && shape_ != shapeOf(*command_->commandInputSet()))
        return later();
    for (const InputField& row : rows_) {
        // A tab has no row of its own, so the row of its tab bar is updated.
        const bool isItsTab =
            input && row.input.get() == input->group() && dynamic_cast<TabBarCommandInput*>(input->group());
        if (!input || row.input.get() == input || isItsTab)
            row.follow();
    }
    // Asked again after each change, since one input can decide whether the whole set is valid.
    if (ok_)
        ok_->setEnabled(command_->areInputsValidForCommit());
}

void CommandDialog::add(CommandInputBase* input, QVBoxLayout* column) {
    // Tab bars are tested before groups, as they hold items too but need a row of their own kind.
    if (auto* tabs = dynamic_cast<TabBarCommandInput*>(input))
        return addTabs(tabs, column);
    if (auto* group = dynamic_cast<CommandInputGroup*>(input))
        return addGroup(group, column);
    if (auto* table = dynamic_cast<TableCommandInput*>(input)) {
        // The row of the table itself must be the last one returned, because its widget is the one
        // that goes into the column.
        std::ranges::move(makeTableFields(table), std::back_inserter(rows_));
        return column->addWidget(rows_.back().widget);
    }
    if (const InputField field = CommandInputBaseUI::of(input)->inputControl(); field.widget)
        addField(field, column);
}

void CommandDialog::addField(const InputField& field, QVBoxLayout* column) {
    const CommandInputBase* const input = field.input.get();
    auto* whole = new QWidget;
    // Lets `build` give the focus back through the widget of the row.
    whole->setFocusProxy(field.widget);
    auto* row = new QHBoxLayout(whole);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(8);
    if (hasLabel(input)) {
        auto* label = new QLabel(nameOf(input), whole);
        label->setTextFormat(Qt::PlainText);
        label->setFixedWidth(120);
        label->setWordWrap(true);
        const bool isHigh = dynamic_cast<const TextAreaCommandInput*>(input) ||
                            dynamic_cast<const RadioButtonGroupCommandInput*>(input);
        label->setContentsMargins(0, isHigh ? 4 : 0, 0, 0);
        row->addWidget(label, 0, isHigh ? Qt::AlignTop : Qt::AlignVCenter);
    }
    row->addWidget(field.widget, 1);
    // Only a field without a fixed height can use some of the remaining room.
    const bool grows =
        input->ui().resizable && field.widget->sizePolicy().verticalPolicy() != QSizePolicy::Fixed;
    column->addWidget(whole, grows ? 1 : 0);
    // Stores the surrounding widget and not the field, because `focusedInput` looks for an
    // ancestor of the focused widget, and a widget isn't its own ancestor.
    rows_.push_back({field.input, whole, field.showValue});
}

void CommandDialog::addGroup(CommandInputGroup* group, QVBoxLayout* column) {
    QVBoxLayout* const place = newColumn();
    column->addWidget(place->parentWidget());
    auto* title = new QToolButton;
    title->setObjectName("commandGroupTitle");
    // A single ampersand in a button's text marks a shortcut letter. "Trim & Join" is set as "Trim
    // && Join" and appears with one ampersand.
    title->setText(nameOf(group).replace('&', "&&"));
    title->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    title->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    connect(title, &QToolButton::clicked, this, [group] {
        if (group->behaviour & CommandInputGroup::collapsible)
            group->isGroupCollapsed(!group->isGroupCollapsed());
    });
    auto* selected = new QCheckBox;
    selected->setObjectName(Ks::toQString(group->info()->key()));
    selected->setAccessibleName(nameOf(group));
    // This signal comes from clicks and not from `setChecked`, so showing the state of the group
    // doesn't enter it again.
    connect(selected, &QCheckBox::clicked, this, [group](bool on) { group->enter(on ? L"true" : L"false"); });
    auto* head = new QHBoxLayout;
    place->addLayout(head);
    head->addWidget(title);
    head->addWidget(selected);
    selected->setVisible(group->behaviour & CommandInputGroup::selectable);

    QVBoxLayout* const items = newColumn({0, 0, 0, 4});
    place->addWidget(items->parentWidget());
    for (CommandInputBase* item : group->groupItems())
        add(item, items);
    rows_.push_back({group, place->parentWidget(), [group, title, selected, inside = items->parentWidget()] {
                         if (group->behaviour & CommandInputGroup::collapsible)
                             title->setIcon(QIcon(group->isGroupCollapsed()
                                                      ? ":/veltra/styles/arrow-right.svg"
                                                      : ":/veltra/styles/arrow-down.svg"));
                         selected->setChecked(group->isGroupSelected());
                         // A collapsed group hides its items, while one that isn't selected still
                         // shows them, but disabled.
                         inside->setVisible(!group->isGroupCollapsed());
                         inside->setEnabled(group->isGroupSelected());
                     }});
}

void CommandDialog::addTabs(TabBarCommandInput* tabs, QVBoxLayout* column) {
    QVBoxLayout* const place = newColumn();
    column->addWidget(place->parentWidget());
    auto* bar = new QTabBar;
    bar->setObjectName(Ks::toQString(tabs->info()->key()));
    bar->setExpanding(false);
    bar->setElideMode(Qt::ElideRight);
    place->addWidget(bar);
    place->parentWidget()->setFocusProxy(bar);
    // If there are many tabs, they only show their icons.
    const bool iconsSuffice = tabs->groupItems().size() > 4;
    bar->setProperty("commandIcons", iconsSuffice);
    std::vector<QWidget*> pages;
    for (CommandInputBase* tab : tabs->groupItems()) {
        const QIcon icon = Icons::of(tab->info()->icon());
        const int index = bar->addTab(icon, iconsSuffice && !icon.isNull() ? QString() : nameOf(tab));
        bar->setTabToolTip(index, nameOf(tab));
        bar->setAccessibleTabName(index, nameOf(tab));
        QVBoxLayout* const items = newColumn();
        // Each tab gets a page, even if it isn't a group, so that the indices of pages and tabs
        // agree.
        place->addWidget(pages.emplace_back(items->parentWidget()));
        if (const auto* const group = dynamic_cast<CommandInputGroup*>(tab)) {
            for (CommandInputBase* item : group->groupItems())
                add(item, items);
        }
    }
    // Connected after the tabs were added, since adding the first one makes it current and would
    // enter 0 into the input.
    connect(bar, &QTabBar::currentChanged, this, [tabs](int index) { tabs->enter(std::to_wstring(index)); });
    rows_.push_back({tabs, place->parentWidget(), [tabs, bar, pages] {
                         // Both `setCurrentIndex` and hiding the current tab can emit
                         // `currentChanged`, which would enter a value while it is merely being
                         // shown.
                         const QSignalBlocker quiet(bar);
                         bar->setCurrentIndex(tabs->currentTab());
                         for (int i = 0; i < bar->count(); ++i) {
                             const bool visible = tabs->groupItems()[std::size_t(i)]->visible();
                             if (bar->isTabVisible(i) != visible)
                                 bar->setTabVisible(i, visible);
                         }
                         // Uses the index of the bar and not that of the input, as hiding a tab
                         // above may have made another one current.
                         for (int i = 0; i < bar->count(); ++i)
                             pages[std::size_t(i)]->setVisible(i == bar->currentIndex());
                     }});
}

}  // namespace Ku
