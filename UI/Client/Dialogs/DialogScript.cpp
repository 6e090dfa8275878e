#include "UI/Client/Dialogs/DialogScript.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtCore/QEventLoop>
#include <QtCore/QScopeGuard>
#include <QtCore/QScopedValueRollback>
#include <QtCore/QTimer>
#include <QtGui/QMouseEvent>
#include <QtGui/QWindow>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QAbstractItemView>
#include <QtWidgets/QApplication>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QSpinBox>

namespace Ku {

namespace {

constexpr int patience = 10000;  // milliseconds, for a widget to become usable

void press(QWidget& widget, const QPoint& at, bool twice) {
    const auto send = [&](QEvent::Type type, Qt::MouseButtons buttons) {
        QMouseEvent event(type, at, widget.mapToGlobal(at), Qt::LeftButton, buttons, Qt::NoModifier);
        QApplication::sendEvent(&widget, &event);
    };
    const QPointer<QWidget> alive(&widget);
    send(QEvent::MouseButtonPress, Qt::LeftButton);
    if (alive)
        send(QEvent::MouseButtonRelease, Qt::NoButton);
    if (alive && twice)
        send(QEvent::MouseButtonDblClick, Qt::LeftButton);
    if (alive && twice)
        send(QEvent::MouseButtonRelease, Qt::NoButton);
}

/// Selects the first entry with this text, as a person would. Returns false when there is none.
bool select(QAbstractItemView& view, const QString& text, bool twice) {
    const auto* model = view.model();
    for (int column = 0; model && column < model->columnCount(view.rootIndex()); ++column) {
        const auto found = model->match(model->index(0, column, view.rootIndex()), Qt::DisplayRole, text, 1,
                                        Qt::MatchExactly | Qt::MatchRecursive);
        if (found.isEmpty())
            continue;
        view.scrollTo(found.first());
        press(*view.viewport(), view.visualRect(found.first()).center(), twice);
        return true;
    }
    return false;
}

/// The reason why a step was not possible. If a list has no such entry, the message names the existing ones.
QString mistakeIn(const QDialog& dialog, const QString& name) {
    const auto* const widget = dialog.findChild<const QWidget*>(name);
    const auto* const box = qobject_cast<const QComboBox*>(widget);
    const auto* const view = box ? box->view() : qobject_cast<const QAbstractItemView*>(widget);
    QStringList entries;
    constexpr int most = 20;
    for (int row = 0; view && widget->isEnabled() && row < std::min(most, view->model()->rowCount()); ++row)
        entries << view->model()->index(row, 0).data().toString();
    return entries.empty() ? ". It has no usable " + name
                           : ". The entries of " + name + " are " + entries.join(" | ");
}

/// Makes the script's line that has opened the dialog fail. The message names the widgets that can be used,
/// and says what the dialog tells if it has a description.
void refuse(const QDialog& dialog, const QString& mistake) {
    QStringList names;
    for (const auto* widget : dialog.findChildren<QWidget*>()) {
        const bool isNamed = !widget->objectName().isEmpty() && !widget->objectName().startsWith("qt_");
        if (isNamed && widget->isVisible() && widget->isEnabled() && widget->focusPolicy() != Qt::NoFocus)
            names << widget->objectName();
    }
    const QString title = dialog.windowTitle().isEmpty() ? dialog.objectName() : dialog.windowTitle();
    const QString text = dialog.accessibleDescription();
    ScriptedAnswers::refuse((text.isEmpty() ? title : title + ": " + text).toHtmlEscaped().toStdWString(),
                            (QStringLiteral("Test.Dialog ") + names.join(" | ") + mistake).toStdWString());
}

}  // namespace

DialogScript* DialogScript::get() {
    static auto* instance = new DialogScript;
    return instance;
}

bool DialogScript::perform(QWidget& window, const Step& step) {
    if (step.act)
        return step.act();
    auto* widget = window.objectName() == step.widget ? &window : window.findChild<QWidget*>(step.widget);
    if (!widget || !widget->isVisible() || !widget->isEnabled())
        return false;
    if (auto* view = qobject_cast<QAbstractItemView*>(widget))
        return select(*view, step.value, step.twice);
    if (auto* box = qobject_cast<QComboBox*>(widget)) {
        const int index = box->findText(step.value);
        if (index < 0 && !box->isEditable())
            return false;
        index < 0 ? box->setEditText(step.value) : box->setCurrentIndex(index);
        if (index >= 0)
            Q_EMIT box->activated(index);
    } else if (auto* button = qobject_cast<QAbstractButton*>(widget)) {
        button->click();
    } else if (auto* edit = qobject_cast<QLineEdit*>(widget)) {
        edit->setText(step.value);
        Q_EMIT edit->textEdited(step.value);
    } else if (auto* number = qobject_cast<QSpinBox*>(widget)) {
        number->setValue(step.value.toInt());
    } else if (auto* text = qobject_cast<QPlainTextEdit*>(widget)) {
        text->setPlainText(step.value);
    } else if (step.value == "close") {
        widget->close();
    } else {
        press(*widget, widget->rect().center(), step.twice);
    }
    return true;
}

void DialogScript::add(const Ks::IString& objectName, const Ks::IString& value, bool twice) {
    const Step step{Ks::toQString(objectName), Ks::toQString(value), twice};
    if (steps_.empty()) {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            // The progress window of the script itself is ignored.
            if (qobject_cast<QDialog*>(window) && window->isVisible() &&
                window->objectName() != "LongWorkProgress" && perform(*window, step))
                return;
        }
    }
    steps_.push_back(step);
}

void DialogScript::add(const Ks::IString& name, std::function<bool()> act) {
    steps_.push_back({.widget = Ks::toQString(name), .act = std::move(act)});
}

std::vector<Ks::IString> DialogScript::waiting() const {
    std::vector<Ks::IString> widgets;
    for (const Step& step : steps_)
        widgets.push_back(step.widget.toStdWString());
    return widgets;
}

int DialogScript::runOverWindow(QDialog& dialog) {
    if (ScriptedAnswers::get()->automated())
        return run(dialog);
    // Above another dialog, this one is modal, since the other one would block it, and its window can't be
    // used anyway. Otherwise it disables the window, whose shortcuts must not work while the dialog is open.
    QWidget* const below = current();
    QWidget* const window = below ? nullptr : dialog.parentWidget();
    // A disabled window takes the focus from its widget, which gets it back at the end.
    const QPointer<QWidget> focused = window ? window->focusWidget() : nullptr;
    if (window)
        window->setEnabled(false);
    const auto enable = qScopeGuard([window = QPointer(window), focused] {
        if (window)
            window->setEnabled(true);
        if (focused && focused->isVisible() && !window->focusWidget())
            focused->setFocus();
    });
    const QScopedValueRollback covers(overWindow_, QPointer(&dialog));
    dialog.setEnabled(true);
    dialog.setModal(below);
    if (below) {
        dialog.winId();  // makes the window handle
        dialog.windowHandle()->setTransientParent(below->window()->windowHandle());
    }
    dialog.show();
    dialog.activateWindow();
    // The page in the dialog may delete it.
    const QPointer<QDialog> alive(&dialog);
    const auto closed = [&] { return !alive || !alive->isVisible(); };
    // The user may take hours, so the program rests in an event loop.
    QEventLoop loop;
    QTimer timer;
    QObject::connect(&dialog, &QDialog::finished, &loop, &QEventLoop::quit);
    QObject::connect(&timer, &QTimer::timeout, &loop, [&] {
        if (closed() || Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing))
            loop.quit();
    });
    timer.start(100);
    // If one of the waiting events or tasks has opened the dialog, the others are handled while it is open.
    Ks::Application::get()->wake();
    if (!closed())
        loop.exec();
    return alive ? alive->result() : int(QDialog::Rejected);
}

QWidget* DialogScript::current() const {
    QWidget* const modal = QApplication::activeModalWidget();
    return modal || !overWindow_ || !overWindow_->isVisible() ? modal : overWindow_;
}

QWidget* DialogScript::question() const {
    QWidget* const dialog = current();
    return dialog && dialog->objectName() == "LongWorkProgress" ? nullptr : dialog;
}

int DialogScript::run(QDialog& dialog) {
    if (!ScriptedAnswers::get()->automated())
        return dialog.exec();

    const QPointer<QDialog> alive(&dialog);
    const auto closed = [&] { return !alive || !alive->isVisible(); };
    QString mistake;
    dialog.setModal(true);
    dialog.show();
    while (!closed() && !steps_.empty()) {
        const Step step = steps_.front();
        const std::size_t count = steps_.size();
        bool done = false;
        // While this step waits for its widget, another dialog can open and use it.
        const auto isUsed = [&] { return done || steps_.size() < count; };
        Ks::waitFor(
            [&] {
                if (closed() || isUsed())
                    return true;
                // Removed first, since the click may open another dialog, which continues with the next
                // steps.
                steps_.pop_front();
                done = perform(*alive, step);
                if (!done)
                    steps_.push_front(step);
                return done;
            },
            patience);
        if (!isUsed() && !closed()) {
            // The remaining steps were not meant for this state of the dialog.
            steps_.clear();
            mistake = mistakeIn(*alive, step.widget);
            break;
        }
    }
    // The last click may start work that closes the dialog later.
    if (!closed() && !Ks::waitFor(closed, 2000)) {
        refuse(dialog, mistake);
        dialog.reject();
    }
    return alive ? dialog.result() : int(QDialog::Rejected);
}

namespace {
const Ks::TextCommandFunction dialogStep{
    "Test", "Dialog",
    "Click, fill or choose in the widget of this name in the open or "
    "next dialog; with /double, open an entry.",
    "Test.Dialog <widget> <click or value> [/double]", [](const Ks::TextCommandParameters& parameters) {
        DialogScript* const script = DialogScript::get();
        script->add(parameters[0], parameters[1], parameters.hasFlag("double"));
        if (ScriptedAnswers::get()->automated() || script->waiting().empty())
            return Ks::TextCommandResult();
        script->clear();
        return Ks::TextCommandResult(1,
                                     L"No open dialog has this widget. The next dialog waits for you, since "
                                     L"only a run with \"veltra execute\" answers beforehand.");
    }};
}

}  // namespace Ku
