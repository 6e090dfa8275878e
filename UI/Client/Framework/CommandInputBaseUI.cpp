/*
 * Builds a Qt widget for a command input and keeps the two in step. `inputControl()` tries the
 * input kinds in a fixed order, and the matching `field()` overload makes the widget, connects its
 * signals to the input, and may return a closure that shows the input's value.
 * `InputField::follow()` runs that closure, so data goes from widget to input through signals and
 * back through `follow()`. The closures hold plain pointers to input and widget, so both must
 * exist whenever `follow()` is called. The class attaches itself to inputs as a companion, through
 * a creator that is registered during static initialization.
 */
#include "UI/Client/Framework/CommandInputBaseUI.h"

#include "Platform/Base/OS.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/FutureCommandInput.h"
#include "UI/Client/Framework/SelectionCommandInput.h"
#include "UI/Client/Framework/Slider.h"
#include "UI/Client/Framework/StepwiseChanges.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"

#include <QtCore/QSignalBlocker>
#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QMenu>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QRadioButton>
#include <QtWidgets/QSpinBox>
#include <QtWidgets/QTextBrowser>
#include <QtWidgets/QToolButton>

#include <boost/format.hpp>

namespace Ku {

namespace {

// Goes along with value changes that start in a widget, to mark them as made in the dialog.
constexpr int byUser = CommandInputEvent::inDialog;

// What a `field()` overload returns. `widget` is null if the input has nothing to show, and
// `showValue` is empty if the widget has no value to refresh.
struct Field {
    QWidget* widget = nullptr;
    std::function<void()> showValue;
};

QString nameOf(const CommandInputBase* input) {
    return Ks::toQString(input->info()->name());
}

// Tests bits, so a `style` made of several flags matches as soon as one of them is set.
bool hasStyle(const CommandInputBase* input, int style) {
    return input->ui().presentationStyle & style;
}

QIcon arrow(const QString& direction) {
    return QIcon(":/veltra/styles/arrow-" + direction + ".svg");
}

// The layout belongs to a new widget without a parent, which callers reach through
// `parentWidget()` and return as the field.
QBoxLayout* bareLayout(QBoxLayout::Direction direction, int spacing) {
    auto* layout = new QBoxLayout(direction, new QWidget);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(spacing);
    return layout;
}

// ---- numbers

bool isReadable(const QLineEdit* edit, const RealValueCommandInput* input) {
    double value = 0;
    // The unchanged display text counts as readable even if `parse()` wouldn't take it, so that a
    // field nobody has edited is never reported as wrong.
    return edit->text() == Ks::toQString(input->displayText()) ||
           input->parse(edit->text().toStdWString(), value);
}

/// Tells the user that his text isn't used. Delayed, since he may just be cancelling the command. Then the
/// field is gone or hidden.
void refuse(const QString& typed, const QLineEdit* edit, const RealValueCommandInput* input) {
    const Ks::IString text = clientString("NoValue", "\"%1%\" is no value for %2%. The former one stays.");
    // The message is put together now, because `takeTyped()` overwrites the entered text right
    // after this call.
    const auto message = Message::make(
        (boost::wformat(text) % Ks::Strings::sanitizeName(typed.toStdWString()) % input->info()->name())
            .str(),
        L"no_value", MessageBox::warningIcon);
    // With `edit` as the context object, Qt drops the call if the field is destroyed before the
    // timer fires, so the lambda doesn't touch a deleted widget.
    QTimer::singleShot(0, edit, [edit, message] {
        if (edit->isVisible())
            MessageManager::get()->addMessage(message);
    });
}

/// Applies the entered text. A text that is no number is replaced by the present value. A text that the user
/// hasn't changed is ignored, since it may be rounded.
void takeTyped(QLineEdit* edit, RealValueCommandInput* input) {
    double value = 0;
    const QString typed = edit->text().trimmed();
    // An empty text isn't refused with a message. As an example of a rounded one, a value of
    // 2.71828 may be shown as "2.72": leaving the field untouched must not turn the value into
    // 2.72, so equal text skips `change()`.
    if (!typed.isEmpty() && !isReadable(edit, input))
        refuse(typed, edit, input);
    else if (edit->text() != Ks::toQString(input->displayText()) &&
             input->parse(edit->text().toStdWString(), value))
        input->change(value, byUser);
    // `setText()` also clears the modified flag, which lets `showNumber()` update the field again.
    // It doesn't emit `textEdited`, so the input has to be told separately that its text is
    // readable.
    edit->setText(Ks::toQString(input->displayText()));
    input->readable(true);
}

/// Shows the value, unless the user is entering one.
void showNumber(QLineEdit* edit, const RealValueCommandInput* input) {
    // Qt sets this flag when the user edits and clears it in `setText()`. Without the test, a
    // refresh in the middle of typing would overwrite the unfinished number.
    if (!edit->isModified())
        edit->setText(Ks::toQString(input->displayText()));
}

/// A field for a number, with arrows if the input has steps, and a list if it remembers values.
class NumberEdit : public QLineEdit {
public:
    explicit NumberEdit(RealValueCommandInput* input) : input_(input) {
        setPlaceholderText(Ks::toQString(input->placeHolder()));
        connect(this, &QLineEdit::editingFinished, this, [this] { take(); });
        // `textEdited` comes from the user's edits and not from `setText()`, so the input learns
        // about unreadable text while it is typed, before `take()` runs.
        connect(this, &QLineEdit::textEdited, this, [this] { input_->readable(isReadable(this, input_)); });
        if (input->hasMRUCommands())
            addButton("down", clientText("RecentValues", "Recent values"), [this] { offerRecentValues(); });
        if (input->spin()) {
            addButton("up", clientText("Increase", "Increase"), [this] { step(1); });
            addButton("down", clientText("Decrease", "Decrease"), [this] { step(-1); });
        }
    }

private:
    /// The keys for undo and redo apply to the text that is being entered, or else to the steps of the
    /// command.
    bool event(QEvent* event) override {
        // Without a set, the command has ended.
        const CommandInputSet* const set = input_->commandInputSet();
        // The cast gives null for a command that doesn't record steps. Undo and redo then stay
        // with the line edit.
        const bool hasSteps = set && dynamic_cast<const StepwiseChanges*>(set->command());
        const auto* const key =
            hasSteps && event->type() == QEvent::ShortcutOverride ? static_cast<QKeyEvent*>(event) : nullptr;
        if (!key || !((key->matches(QKeySequence::Undo) && !isUndoAvailable()) ||
                      (key->matches(QKeySequence::Redo) && !isRedoAvailable())))
            return QLineEdit::event(event);
        // QLineEdit would accept the ShortcutOverride event and so claim the key for itself.
        // Ignoring it lets the key act as a shortcut, which is wanted when the text has nothing to
        // undo or redo.
        event->ignore();
        return false;
    }
    void keyPressEvent(QKeyEvent* event) override {
        const bool down = event->key() == Qt::Key_Down;
        const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        // The order matters. If the input has both steps and remembered values, the Down key
        // steps, and the list opens from its button. Return with a readable text falls through to
        // QLineEdit, which emits `editingFinished` and so leads to `take()`.
        if (input_->spin() && (down || event->key() == Qt::Key_Up))
            step(down ? -1 : 1);
        else if (isReturn && !isReadable(this, input_))
            putBack();
        else if (input_->hasMRUCommands() && down)
            offerRecentValues();
        else
            QLineEdit::keyPressEvent(event);
    }
    template <class Handler>
    void addButton(const char* direction, const QString& text, Handler handler) {
        QAction* const action = addAction(arrow(direction), TrailingPosition);
        action->setText(text);
        connect(action, &QAction::triggered, this, handler);
    }
    /// Called for Return after an invalid text. Shows the present value again, so that the user notices the
    /// mistake. Otherwise Return would accept the dialog with that value.
    void putBack() {
        takeTyped(this, input_);
        // With the restored value selected, the next key typed replaces it.
        selectAll();
    }
    /// The last values, the newest first. They are kept for further runs of the command.
    QList<double>& recentValues() const {
        // The map is allocated once and never freed, so no destructor runs for it at exit. It is
        // keyed by the input's key, so inputs with the same key share one list.
        static auto& values = *new std::map<Ks::IString, QList<double>>;
        return values[input_->info()->key()];
    }
    void take() {
        // The value is compared before and after, so a refused or unchanged text doesn't enter the
        // list. Steps don't either, since `set()` changes the value without going through here.
        const double before = input_->value();
        takeTyped(this, input_);
        if (!input_->hasMRUCommands() || input_->value() == before)
            return;
        constexpr int remembered = 5;
        QList<double>& recent = recentValues();
        // Removing the value first keeps it from appearing twice. With 5, 3, 8 in the list,
        // entering 8 gives 8, 5, 3. With five other values in it, a new one pushes out the oldest.
        recent.removeAll(input_->value());
        recent.prepend(input_->value());
        recent = recent.mid(0, remembered);
    }
    // Used by the arrows and by the list of recent values. A read-only input keeps its value, but
    // the text is still reset to it, which also discards anything half typed.
    void set(double value) {
        if (!input_->readOnly())
            input_->change(value, byUser);
        setText(Ks::toQString(input_->displayText()));
        input_->readable(true);
    }
    void step(int steps) {
        const Spin& spin = *input_->spin();
        double value = input_->value();
        // Steps start from the number in the field if it can be parsed, so a number that was typed
        // but not yet applied isn't lost.
        input_->parse(text().toStdWString(), value);
        value += steps * spin.step;
        // Wrapping jumps to the opposite limit and drops the excess. With a range of 0 to 100 and
        // a step of 30, going up from 90 gives 120 and so 0, not 20, and going down from 10 gives
        // 100. Without wrapping, the clamp below makes these 100 and 0.
        if (spin.wraps && (value < spin.minimum || value > spin.maximum))
            value = steps > 0 ? spin.minimum : spin.maximum;
        set(std::clamp(value, spin.minimum, spin.maximum));
    }
    void offerRecentValues() {
        auto* menu = new QMenu(this);
        // `popup()` returns at once, so the menu has to outlive this method and delete itself when
        // it closes.
        menu->setAttribute(Qt::WA_DeleteOnClose);
        for (const double value : recentValues())
            menu->addAction(Ks::toQString(input_->displayText(value)), this, [this, value] { set(value); });
        // A disabled entry tells the user why there is nothing to choose. An empty menu would show
        // nothing.
        if (menu->isEmpty())
            menu->addAction(clientText("NoRecentValues", "No recent values"))->setEnabled(false);
        menu->popup(mapToGlobal(rect().bottomLeft()));
    }

    RealValueCommandInput* const input_;
};

Field field(RealValueCommandInput* input) {
    auto* edit = new NumberEdit(input);
    return {edit, [edit, input] {
                edit->setReadOnly(input->readOnly());
                showNumber(edit, input);
            }};
}

Field field(EditableDropDownRealValueCommandInput* input) {
    auto* box = new QComboBox;
    box->setEditable(true);
    // Typed text must not become a list entry, and without a completer Qt doesn't extend a typed
    // "1" to an entry such as "10".
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setCompleter(nullptr);
    // The exact number is stored with each entry, because its text may be rounded. Choosing an
    // entry uses this number and doesn't parse the text.
    for (const double item : input->initialItems())
        box->addItem(Ks::toQString(input->displayText(item)), item);
    QLineEdit* const edit = box->lineEdit();
    QObject::connect(edit, &QLineEdit::editingFinished, box, [edit, input] { takeTyped(edit, input); });
    QObject::connect(edit, &QLineEdit::textEdited, box,
                     [edit, input] { input->readable(isReadable(edit, input)); });
    QObject::connect(box, &QComboBox::activated, box, [box, edit, input](int index) {
        input->change(box->itemData(index).toDouble(), byUser);
        edit->setText(Ks::toQString(input->displayText()));
        input->readable(true);
    });
    return {box, [edit, input] { showNumber(edit, input); }};
}

Field field(LinearCountCommandInput* input) {
    auto* spin = new QSpinBox;
    // Set before the signal is connected. A new range can move the spin box from its initial 0,
    // for example to a minimum of 1, and that would be reported as a change by the user.
    spin->setRange(input->minimum, input->maximum);
    QObject::connect(spin, &QSpinBox::valueChanged, spin,
                     [input](int value) { input->change(value, byUser); });
    return {spin, [spin, input] {
                // QSpinBox emits `valueChanged` for `setValue()` too. Without the blocker, showing
                // the input's value would come back as a change made by the user.
                const QSignalBlocker quiet(spin);
                spin->setValue(input->value());
            }};
}

Field field(RangeCommandIntInput* input) {
    auto* slider = new Slider;
    // There is a single handle, so its index is ignored. The slider reports a double, which the
    // cast cuts to an int.
    QObject::connect(slider, &Slider::moved, slider,
                     [input](int, double value) { input->change(int(value), byUser); });
    return {slider, [slider, input] {
                slider->show({.minimum = double(input->minimum),
                              .maximum = double(input->maximum),
                              .handles = {double(input->value())},
                              .valueList = input->valueList,
                              .wholeNumbers = true,
                              .unit = input->unit},
                             input->ui().slider);
            }};
}

Field field(RangeCommandFloatInput* input) {
    auto* slider = new Slider;
    // The input takes the new value on every move, but `fireChanged()` runs either on each move or
    // once on release, depending on `notifyOnHandleMoved`. In the second case the input already
    // holds the new value during the drag, before the event is fired.
    QObject::connect(slider, &Slider::moved, slider, [input](int handle, double value) {
        input->value(handle, value);
        if (input->notifyOnHandleMoved)
            input->fireChanged(byUser);
    });
    QObject::connect(slider, &Slider::released, slider, [input] {
        if (!input->notifyOnHandleMoved)
            input->fireChanged(byUser);
    });
    return {slider, [slider, input] { slider->show(input->range(), input->ui().slider); }};
}

// ---- texts

bool isNote(const CommandInputBase* input) {
    // Read-only text with this style is shown as a label instead of an edit field.
    return input->readOnly() && hasStyle(input, CommandInputUI::iconOnly);
}

Field note(CommandInput<Ks::IString>* input, Qt::TextFormat format) {
    auto* label = new QLabel;
    label->setProperty("commandNote", true);
    label->setTextFormat(format);
    label->setWordWrap(true);
    return {label, [label, input] { label->setText(Ks::toQString(input->value())); }};
}

Field field(StringCommandInput* input) {
    // A password never becomes a label, which would show it in clear. Plain format makes the label
    // show any markup in the value literally.
    if (isNote(input) && !input->isPassword())
        return note(input, Qt::PlainText);
    auto* edit = new QLineEdit;
    edit->setPlaceholderText(Ks::toQString(input->placeHolder()));
    edit->setEchoMode(input->isPassword() ? QLineEdit::Password : QLineEdit::Normal);
    // Without a positive limit, Qt's own default stays in force.
    if (input->ui().maxLength > 0)
        edit->setMaxLength(input->ui().maxLength);
    QObject::connect(edit, &QLineEdit::textEdited, edit,
                     [input](const QString& typed) { input->change(typed.toStdWString(), byUser); });
    return {edit, [edit, input] {
                edit->setReadOnly(input->readOnly());
                // Typing changes the input at once, so on a refresh the text is usually the same
                // already. Setting it again would move the user's cursor. When the text does
                // differ, the cursor goes to the start so that the beginning of a long text is
                // visible.
                if (edit->text() == Ks::toQString(input->value()))
                    return;
                edit->setText(Ks::toQString(input->value()));
                edit->setCursorPosition(0);
            }};
}

Field field(TextAreaCommandInput* input) {
    if (isNote(input))
        return note(input, input->isTextPlain() ? Qt::PlainText : Qt::RichText);
    auto* edit = new QTextBrowser;
    // Keeps the browser from loading a clicked link in place of the text. `anchorClicked` is still
    // emitted, and its handler passes the link to the system.
    edit->setOpenLinks(false);
    edit->setTabChangesFocus(true);
    // A row count of 0 still gives one line. With a line spacing of 16, three rows make 3 * 16 +
    // 24 = 72 pixels.
    edit->setFixedHeight(edit->fontMetrics().lineSpacing() * std::max(1, input->ui().numRows) + 24);
    QObject::connect(edit, &QTextBrowser::anchorClicked, edit,
                     [](const QUrl& url) { Ks::OS::platformShellOpen(url.toString().toStdWString()); });
    QObject::connect(edit, &QTextBrowser::textChanged, edit, [edit, input] {
        if (!input->readOnly())
            input->change(edit->toPlainText().toStdWString(), byUser);
    });
    return {edit, [edit, input] {
                const QSignalBlocker quiet(edit);
                edit->setTextInteractionFlags(input->readOnly() ? Qt::TextBrowserInteraction
                                                                : Qt::TextEditorInteraction);
                const QString value = Ks::toQString(input->value());
                if (edit->toPlainText() == value)
                    return;
                // Editable text is set as plain text even if the input allows markup, because
                // edits are read back with `toPlainText()`, which would lose the formatting.
                if (input->readOnly() && !input->isTextPlain())
                    edit->setHtml(value);
                else
                    edit->setPlainText(value);
            }};
}

Field field(FutureCommandInput* input) {
    auto* button = new QPushButton(Icons::of(input->info()->icon()), {});
    auto* remove = new QToolButton;
    remove->setIcon(Icons::named("close"));
    remove->setToolTip(clientText("RemoveValue", "Remove"));
    remove->setAccessibleName(remove->toolTip());
    QBoxLayout* const row = bareLayout(QBoxLayout::LeftToRight, 4);
    row->addWidget(button, 1);
    row->addWidget(remove);
    // The row itself is the field's widget, so focus given to it has to be handed on to the main
    // button.
    row->parentWidget()->setFocusProxy(button);
    QObject::connect(button, &QPushButton::clicked, button, [input] {
        // The input is kept alive, since the user may close the dialog while the handler shows a question.
        Ks::StrongRef(input)->onValueChanged();
    });
    QObject::connect(remove, &QToolButton::clicked, remove, [input] { input->onExtraButtonClicked(); });
    return {row->parentWidget(), [button, remove, input] {
                button->setText(Ks::toQString(input->text()));
                remove->setVisible(input->showsRemoveButton());
            }};
}

// ---- choices

Field field(BoolValueCommandInput* input) {
    auto* button = hasStyle(input, CommandInputUI::radioLook)
                       ? static_cast<QAbstractButton*>(new QRadioButton)
                       : new QCheckBox;
    // The command decides which of several buttons exclude each other.
    button->setAutoExclusive(false);
    // `clicked` isn't emitted by `setChecked()`, so a refresh doesn't count as a user's change.
    // After the change the button shows what the input now holds, which may differ from what the
    // click has set.
    QObject::connect(button, &QAbstractButton::clicked, button, [button, input](bool on) {
        input->change(on, byUser);
        button->setChecked(input->value());
    });
    return {button, [button, input] {
                // Qt takes a single "&" in a button text as the mark of a shortcut key, so "A & B"
                // has to become "A && B" to be shown as it is.
                button->setText(nameOf(input).replace('&', "&&"));
                button->setChecked(input->value());
            }};
}

Field field(DropDownValueCommandInput* input) {
    auto* box = new QComboBox;
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    // The entries are made once, here. A refresh merely moves the selection.
    for (const Info* item : input->items())
        box->addItem(hasStyle(input, CommandInputUI::textOnly) ? QIcon() : Icons::of(item->icon()),
                     Ks::toQString(item->name()));
    QObject::connect(box, &QComboBox::activated, box, [input](int index) {
        // The input's list is read anew and may have become shorter than the box, so the index is
        // checked. The cast turns a negative index into a huge one, which fails the same test.
        if (std::size_t(index) < input->items().size())
            input->choose(input->items()[std::size_t(index)], byUser);
    });
    return {box, [box, input] {
                const auto& items = input->items();
                // If the selected item isn't in the list, the result is one past the end, such as
                // 3 for three items. The combo box has no such row and shows no selection.
                box->setCurrentIndex(int(std::ranges::find(items, input->selectedItem()) - items.begin()));
            }};
}

Field field(RadioButtonGroupCommandInput* input) {
    const bool isSwitch = dynamic_cast<SwitchButtonCommandInput*>(input);
    QBoxLayout* const place =
        isSwitch ? bareLayout(QBoxLayout::LeftToRight, 0) : bareLayout(QBoxLayout::TopToBottom, 6);
    std::vector<QAbstractButton*> buttons;
    for (const Ks::IString& text : input->buttons()) {
        auto* button = isSwitch ? static_cast<QAbstractButton*>(new QPushButton) : new QRadioButton;
        button->setText(Ks::toQString(text));
        button->setProperty("commandSwitch", isSwitch);
        button->setCheckable(true);
        // Qt applies this to buttons with the same parent. Every group has its own parent widget
        // from `bareLayout()`, so groups in one dialog don't affect each other.
        button->setAutoExclusive(true);
        // A switch toggles two buttons, the one going off and the one going on. Reporting just the
        // latter gives one change with the new index.
        QObject::connect(button, &QAbstractButton::toggled, button, [input, index = buttons.size()](bool on) {
            if (on)
                input->change(int(index), byUser);
        });
        place->addWidget(button);
        buttons.push_back(button);
    }
    return {place->parentWidget(), [buttons, input] {
                for (std::size_t i = 0; i < buttons.size(); ++i) {
                    const bool isChecked = int(i) == input->radioButtonChecked();
                    buttons[i]->setChecked(isChecked);
                    // The Tab key goes to the checked button, and the arrow keys choose another one.
                    buttons[i]->setFocusPolicy(isChecked ? Qt::StrongFocus : Qt::ClickFocus);
                }
            }};
}

/// A list whose entries can be moved by dragging, or with Ctrl and an arrow key.
class ReorderList : public QListWidget {
public:
    explicit ReorderList(SelectionReorderCommandInput* input) : input_(input) {
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        // Names often differ only at the end.
        setTextElideMode(Qt::ElideMiddle);
    }
    void showItems() {
        // Rows are reused instead of cleared, so that the current row survives a refresh during a
        // drag. Surplus rows go from the end: with five rows for three entries, rows 4 and 3 are
        // deleted, which also takes them out of the list.
        while (count() > int(input_->items().size()))
            delete item(count() - 1);
        for (int row = 0; const Info* entry : input_->items()) {
            if (row == count())
                addItem(QString());
            item(row++)->setText(Ks::toQString(entry->name()));
        }
        // Makes the list as high as its rows, so that it needs no vertical scrolling. An empty
        // list counts as one row, and since `sizeHintForRow()` gives -1 then, the minimum of 24
        // applies. Three rows with a hint of 20 take 3 * 24 = 72 pixels plus frame and margin.
        setFixedHeight(std::max(1, count()) * std::max(sizeHintForRow(0), 24) + 2 * frameWidth() + 4);
    }

private:
    void moveCurrent(int to) {
        // `indexAt()` gives row -1 when the mouse is beside the entries, and Ctrl+Up in the first
        // row also leads to -1. Such moves are ignored.
        if (to < 0 || to >= count())
            return;
        input_->move(currentRow(), to);
        // The current row follows the moved entry, so the next mouse move or key press carries the
        // same entry further.
        setCurrentRow(to);
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        // The base class isn't called, so dragging moves the entry without also changing the
        // selection in Qt's way.
        if (event->buttons() & Qt::LeftButton)
            moveCurrent(indexAt(event->pos()).row());
    }
    void keyPressEvent(QKeyEvent* event) override {
        const bool down = event->key() == Qt::Key_Down;
        if (event->modifiers() & Qt::ControlModifier && (down || event->key() == Qt::Key_Up))
            moveCurrent(currentRow() + (down ? 1 : -1));
        else
            QListWidget::keyPressEvent(event);
    }

    SelectionReorderCommandInput* const input_;
};

Field field(SelectionReorderCommandInput* input) {
    auto* list = new ReorderList(input);
    list->setToolTip(clientText("ReorderHint", "Drag an entry to move it, or press Ctrl+Up or Ctrl+Down."));
    return {list, [list] { list->showItems(); }};
}

// ---- the rest

Field field(ButtonCommandInput* input) {
    const QString own = Ks::toQString(input->ui().text);
    const bool showsIcon = own.isEmpty() || hasStyle(input, CommandInputUI::iconAndText);
    auto* button = new QPushButton(showsIcon ? Icons::of(input->info()->icon()) : QIcon(), {});
    // The style for a bare icon is honoured only if there is an icon. Otherwise the button would
    // be blank, so it gets its own text or the input's name.
    if (!hasStyle(input, CommandInputUI::iconOnly) || button->icon().isNull())
        button->setText(own.isEmpty() ? nameOf(input) : own);
    QObject::connect(button, &QPushButton::clicked, button, [input] { input->press(); });
    return {button};
}

Field field(SelectionCommandInput* input) {
    auto* button = new QPushButton;
    QObject::connect(button, &QPushButton::clicked, button, [input] { input->clear(); });
    // The number of selected objects decides the look. With two it shows "2 selected" and the
    // close icon, with none the invitation to select.
    return {button, [button, input] {
                const std::size_t count = input->selections().size();
                button->setIcon(Icons::named(count ? "close" : "Select"));
                button->setText(count ? clientText("SelectedCount", "%1 selected").arg(count)
                                      : clientText("SelectObjects", "Select"));
            }};
}

/// Contains the widget of a widget input, and fires the events about it.
class WidgetHost : public QWidget {
public:
    WidgetHost(WidgetCommandInput* input, QWidget* widget) : input_(input), widget_(widget) {
        widget->setParent(this);
        widget->adjustSize();
        setFocusProxy(widget);
        // A resizable widget may become as narrow as the dialog requires but keeps its height. Any
        // other one reserves its full size.
        setMinimumSize(input->ui().resizable ? QSize(0, widget->height()) : widget->size());
    }

private:
    template <class Event, class Value>
    void tell(Value Event::*member, Value value) {
        // The event's constructor takes just input and widget, so the value is written through the
        // member pointer. `Value` is deduced from both arguments, so the type passed has to match
        // the member's type exactly. Nothing is fired once the input has left its set.
        Event event(input_, widget_);
        event.*member = value;
        if (input_->commandInputSet())
            CommandInputEventSource::get()->fireCommandInputEvent(event);
    }
    void resizeEvent(QResizeEvent*) override {
        if (!input_->ui().resizable)
            return;
        // The order matters: the widget gets its width, then sites are told, and then its height
        // is read again, in case a site has changed it in response. With a host 200 high and a
        // widget 150 high, the last event reports 50 remaining.
        widget_->resize(width(), widget_->height());
        tell(&WidgetCommandInputAdjustWidgetSizeEvent::maxWidth, width());
        setMinimumHeight(widget_->height());
        tell(&WidgetCommandInputAdjustWidgetHeightEvent::remainingHeight, height() - widget_->height());
    }
    bool event(QEvent* event) override {
        // The scale is reported when the widget is shown and again when it moves to another
        // screen, where the ratio may differ. The event still goes on to QWidget.
        if (event->type() == QEvent::Show || event->type() == QEvent::ScreenChangeInternal)
            tell(&WidgetCommandInputBackingScaleFactorEvent::backingScaleFactor, devicePixelRatioF());
        return QWidget::event(event);
    }

    WidgetCommandInput* const input_;
    QWidget* const widget_;
};

Field field(WidgetCommandInput* input) {
    QWidget* const widget = input->makeWidget();
    // If the input makes no widget, the field stays empty and `inputControl()` returns an empty
    // InputField.
    return {widget ? new WidgetHost(input, widget) : nullptr};
}

Field field(SeparatorCommandInput*) {
    auto* line = new QFrame;
    // Set here so that `inputControl()` keeps this name and doesn't replace it with the input's
    // key.
    line->setObjectName("toolbarSeparator");
    line->setFixedHeight(1);
    return {line};
}

/// Makes the field for the first of these kinds that matches the input.
template <class Kind, class... Others>
Field firstField(CommandInputBase* input) {
    // The cast also succeeds for derived classes, so a derived kind must be listed before its
    // base. If no kind matches, the recursion ends with a Field without a widget.
    if (auto* const typed = dynamic_cast<Kind*>(input))
        return field(typed);
    if constexpr (sizeof...(Others) > 0)
        return firstField<Others...>(input);
    return {};
}

CommandInputBaseUI* companionOf(const CommandInputBase* input) {
    for (const auto& companion : input->companions) {
        if (auto* const ui = dynamic_cast<CommandInputBaseUI*>(companion.get()))
            return ui;
    }
    return nullptr;
}

[[maybe_unused]] const int registered = CommandInputBaseUI::registerCompanionCreator();

}  // namespace

// Must not be called on the empty InputField that `inputControl()` returns for an input without a
// widget, since both pointers are used unchecked.
void InputField::follow() const {
    // Making a widget without a parent visible would open a window.
    if (!input->visible() || widget->parentWidget())
        widget->setVisible(input->visible());
    widget->setEnabled(input->enabled());
    // Push buttons for actions, hosted widgets and separators have no closure, so for them just
    // visibility and the enabled state are updated.
    if (showValue)
        showValue();
}

int CommandInputBaseUI::registerCompanionCreator() {
    CompanionFactory<CommandInputBase>::get()
        ->add([](CommandInputBase* input) {
            // An input that already has this companion gets no second one, so `of()` can run the
            // creators again for the same input.
            return Ks::StrongRef<ScCompanionBase>(companionOf(input) ? nullptr
                                                                     : new CommandInputBaseUI(input));
        })
        .dismiss();
    return 1;
}

CommandInputBaseUI* CommandInputBaseUI::of(CommandInputBase* input) {
    CompanionFactory<CommandInputBase>::get()->make(input);
    return companionOf(input);
}

// Makes a new widget on every call. It has no parent yet, so the caller has to place it in a
// dialog, which then owns it.
InputField CommandInputBaseUI::inputControl() const {
    CommandInputBase* const input = notifier();
    // EditableDropDownRealValueCommandInput is also a RealValueCommandInput, so it has to come
    // first, or it would get a plain number field without its list. A new kind needs a `field()`
    // overload and a place in this list.
    const auto [widget, showValue] =
        firstField<EditableDropDownRealValueCommandInput, RealValueCommandInput, RangeCommandIntInput,
                   LinearCountCommandInput, RangeCommandFloatInput, StringCommandInput, TextAreaCommandInput,
                   FutureCommandInput, BoolValueCommandInput, DropDownValueCommandInput,
                   RadioButtonGroupCommandInput, SelectionReorderCommandInput, ButtonCommandInput,
                   SelectionCommandInput, WidgetCommandInput, SeparatorCommandInput>(input);
    if (!widget)
        return {};
    if (widget->objectName().isEmpty())
        widget->setObjectName(Ks::toQString(input->info()->key()));
    widget->setAccessibleName(nameOf(input));
    // Replaces a hint that `field()` may have set, such as the one about reordering. Trimming
    // removes the line break if there is no description.
    if (const ToolTipInfo& tip = input->info()->tooltip(); !tip.base.empty())
        widget->setToolTip(Ks::toQString(tip.base + L'\n' + tip.description).trimmed());
    // The width is given as a sample text, measured in the widget's own font. A sample 60 pixels
    // wide leads to a minimum of 86.
    if (const QString widest = Ks::toQString(input->ui().widthString); !widest.isEmpty())
        widget->setMinimumWidth(widget->fontMetrics().horizontalAdvance(widest) + 26);
    return {input, widget, showValue};
}

}  // namespace Ku
