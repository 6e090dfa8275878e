#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandDialog.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace Ku {

namespace {

/// Shows the dialogs of interactive commands in their panel of the window.
class CommandDialogs : public QObject, public CommandEventSite, public KeyEventSite {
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
    CommandDialogs() {
        CommandEventSource::get()->subscribe(this);
        KeyEventSource::get()->subscribe(this);
    }

    /// Returns null if the command has no dialog.
    static InteractiveCommandBase* withDialog(CommandBase* command) {
        auto* const interactive = dynamic_cast<InteractiveCommandBase*>(command);
        return interactive && interactive->hasDialog() ? interactive : nullptr;
    }

    /// Return accepts the dialog while the design has the focus. Fields, lists and buttons use this key
    /// themselves, but the window still gets it afterwards.
    void keyPress(KeyEvent& event) override {
        const bool isReturn = event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
        const QWidget* const focus = QApplication::focusWidget();
        const bool isFree = !focus || focus->isWindow() || focus->inherits("Ku::GraphicsCanvas");
        const bool isShown = dialog_ && dialog_->command()->getCmdUIData()->cmdDialogShown();
        if (isReturn && isFree && isShown && !event.handled)
            event.handled = dialog_->accept();
    }

    /// Another design was activated, which may have its own running command.
    void commandManagerActivated(CommandManagerEvent&) override { showActive(); }
    /// The window has a new panel for the dialogs.
    void commandResetToDefaultLayout(CommandManagerEvent&) override {
        delete dialog_;
        showActive();
    }
    void commandBegin(CommandEvent& event) override {
        auto* const command = withDialog(event.command());
        if (!command || !qobject_cast<QApplication*>(QCoreApplication::instance()))
            return;
        command->getCmdUIData()->hasCmdDialog(true);
        command->getCmdUIData()->onShow([this](bool) { showActive(); });
        command->getCmdUIData()->takeTyped = [this] {
            if (dialog_)
                dialog_->takeTyped();
        };
        showActive();
    }
    void commandEnd(CommandEvent& event) override {
        if (auto* const command = withDialog(event.command())) {
            command->getCmdUIData()->onShow({});
            showActive();
        }
    }

    /// Returns the topmost running command that has a dialog, or null. Commands that only turn the view have
    /// none, so the dialog of the interrupted command stays.
    static InteractiveCommandBase* topmostWithDialog() {
        InteractiveCommandBase* topmost = nullptr;
        for (CommandBase* running : CommandMgr::getActiveCommandManager(-1)->interactiveCommands())
            if (auto* const interactive = withDialog(running))
                topmost = interactive;
        return topmost;
    }

    /// Called after each change: removes the dialog of a command that isn't the topmost one any more, shows
    /// or hides the panel, and makes a missing dialog.
    void showActive() {
        InteractiveCommandBase* const command = topmostWithDialog();
        const bool wanted = command && command->getCmdUIData()->cmdDialogShown();
        if (dialog_ && (!wanted || command != dialog_->command()))
            leaveDialog();
        if (dialog_ && command != dialog_->command()) {
            // Deleted later, since its own button may have ended the command.
            dialog_->hide();
            dialog_->deleteLater();
            dialog_ = nullptr;
        }
        Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
        static const auto* const name = Ks::UniqueString::find("QTCommandDialogContentPanel", true);
        std::vector<Area*> areas;
        Area* const panel = LayoutUtil::findAreas(workspace, name, areas) ? areas.front()->parent() : nullptr;
        if (command) {
            // The commands that show and hide the panel see from these options whether it is open.
            UIBaseOptionGroup::get()->wantToShowCommandPalette(wanted);
            UIBaseOptionGroup::get()->wantToShowQMLCommandPalette(wanted);
            if (panel) {
                panel->setParameter(L"Title", command->commandDefinition()->info()->name());
                panel->update();
            }
        }
        LayoutUtil::setAreaVisibility(workspace, name, wanted);
        if (!command || dialog_)
            return;
        if (panel && host_)
            openInPanel(*panel, command);
        else
            openInWindow(command, wanted);
    }

    void openInPanel(Area& panel, InteractiveCommandBase* command) {
        dialog_ = new CommandDialog(command, host_);
        host_->layout()->addWidget(dialog_);
        LayoutWindow::open(&panel, false);
        // The layout would show the dialog only later, but hidden fields can't get the focus.
        dialog_->show();
        // The dialog gets the focus if it has fields, since the user probably wants to enter numbers. It also
        // takes the focus from a page, which would not pass on Escape and Return.
        if (Shortcuts::isPageFocused() || dialog_->findChild<QLineEdit*>())
            enterDialog();
        // A filter for the application, since canvases are made and destroyed while the dialog is open.
        qApp->installEventFilter(this);
        fitPanel(panel, *command->getCmdUIData());
    }

    /// For layouts without a panel for dialogs.
    void openInWindow(InteractiveCommandBase* command, bool wanted) {
        dialog_ = new CommandDialog(command, Utility::UI::topLevelWidget());
        dialog_->setWindowFlags(Qt::Dialog);
        dialog_->setWindowTitle(Ks::toQString(command->commandDefinition()->info()->name()));
        dialog_->resize(command->getCmdUIData()->size().width, command->getCmdUIData()->size().height);
        dialog_->setVisible(wanted);
        if (wanted)
            enterDialog();
    }

    /// If the dialog has the focus, moves it to the design.
    void leaveDialog() {
        QWidget* const focus = QApplication::focusWidget();
        GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas();
        if (canvas && (focus == dialog_ || dialog_->isAncestorOf(focus)))
            canvas->setFocus();
    }

    /// Stores the height that the user gives to the panel, and handles the Tab key. A release event of the
    /// layout's window means that the user has moved the divider between two panels.
    bool eventFilter(QObject* watched, QEvent* event) override {
        // The type is checked first. A panel that is being destroyed still causes other events, during which
        // `dock_` must not be used.
        const bool released = event->type() == QEvent::MouseButtonRelease;
        if ((!released && event->type() != QEvent::KeyPress) || !dialog_ || !dock_)
            return false;
        if (released && watched == dock_->parentWidget())
            heights_[dialog_->command()->commandDefinition()->id()] = dock_->height();
        // The Tab key moves the focus from the design into the dialog.
        if (!released && qobject_cast<GraphicsCanvas*>(watched)) {
            const auto* const key = static_cast<QKeyEvent*>(event);
            return key->key() == Qt::Key_Tab && !key->modifiers() && enterDialog();
        }
        return false;
    }

    /// Moves the focus to the first field or, if there is none, to a button. Returns false when neither can
    /// get it.
    bool enterDialog() {
        const auto canEnter = [this](const QWidget* widget) {
            return dialog_->isAncestorOf(widget) && widget->isVisible() && widget->isEnabled() &&
                   widget->focusPolicy() & Qt::TabFocus;
        };
        QWidget* field = dialog_->nextInFocusChain();
        while (field != dialog_ && !canEnter(field))
            field = field->nextInFocusChain();
        if (field == dialog_)
            return false;
        // Without fields, the main button gets the focus.
        if (auto* const main = dialog_->findChild<QPushButton*>("OK");
            main && field->objectName() == "Cancel" && canEnter(main))
            field = main;
        // The panel may float in its own window, which must be active to get keys.
        field->activateWindow();
        field->setFocus(Qt::TabFocusReason);
        return true;
    }

    /// Makes the panel as high as the fields of the dialog, so that the panels below get the rest. The user
    /// may change that.
    void fitPanel(const Area& panel, const CommandUIData& looks) {
        auto* const dock = qobject_cast<PanelWindow*>(panel.widget());
        if (!dock)
            return;
        fitWidth(dock, looks);
        dock_ = dock;
        // A small dialog gets some room for fields that appear later.
        constexpr int usual = 280;
        const int least = looks.category() ? looks.size().height : usual;
        // Delayed until the panel is visible and the former dialog no longer influences its size.
        QTimer::singleShot(0, dock, [this, dock, least] {
            auto* const window = qobject_cast<LayoutWindow*>(dock->parentWidget());
            if (!window || !dialog_)
                return;
            const int own = std::max(least, dock->titleBarWidget()->height() + dialog_->sizeHint().height());
            const auto given = heights_.find(dialog_->command()->commandDefinition()->id());
            window->panelHeight(dock, given != heights_.end() ? given->second : own);
        });
    }

    /// All dialogs of a category have the same width: at first the one that the command asks for in `looks`,
    /// later the width that the user has given to the panel.
    void fitWidth(PanelWindow* dock, const CommandUIData& looks) {
        const bool hadDialog = dock == dock_;
        // A new panel, for example after a reset of the layout, still needs the width of the category.
        if (!hadDialog)
            category_ = nullptr;
        if (looks.category() == category_)
            return;
        const Ks::UniqueString* const former = std::exchange(category_, looks.category());
        auto* const window = qobject_cast<LayoutWindow*>(dock->parentWidget());
        if (!window)
            return;
        if (hadDialog)
            widths_[former] = window->ownSize(dock->area()).width();
        window->panelWidth(dock, widths_.try_emplace(category_, looks.size().width).first->second);
    }

    const Ks::UniqueString* category_ = nullptr;
    std::map<const Ks::UniqueString*, int> widths_;
    /// The heights that the user has chosen, by the ids of the commands.
    std::map<Ks::IString, int> heights_;
    QPointer<PanelWindow> dock_;
    QPointer<QWidget> host_;
    QPointer<CommandDialog> dialog_;
};

const AreaContents commandDialog{"CommandDialog",
                                 [](Area*, QWidget* parent) { return CommandDialogs::get()->host(parent); }};
const auto* const dialogs = CommandDialogs::get();

}  // namespace
}  // namespace Ku
