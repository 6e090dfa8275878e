/*
 * Shows a small debug window above the others and keeps it in step with a saved option. The
 * commands to show and hide it, and the text command that runs one of them by id, lead to the
 * single DebugDialog, which owns the window and stores its position. DebugDialog also follows the
 * shells: it removes the window when one is deactivated and opens a new one after the next
 * activation, while the option is on. Closing the window by hand runs the hide command, which
 * switches the option off.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/Shell.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

#include <QtGui/QGuiApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QGroupBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku::Commands {

namespace {

// Reads the recording state when it is created and after each click, but not in between. Since
// each show() builds a new window, the button is correct again then.
class QTTranscriptingWidget : public QGroupBox {
public:
    QTTranscriptingWidget() : QGroupBox("Transcripting") {
        auto* stop = new QPushButton(Icons::of(Resources::StopTranscripting()), "Stop");
        stop->setEnabled(Ks::TranscriptMgr::get()->recording());
        (new QHBoxLayout(this))->addWidget(stop, 0, Qt::AlignLeft);
        connect(stop, &QPushButton::clicked, this, [stop] {
            executeCommandById(L"StopTranscriptingCommand");
            stop->setEnabled(Ks::TranscriptMgr::get()->recording());
        });
    }
};

class QTDebuggingWidget : public QGroupBox {
public:
    QTDebuggingWidget() : QGroupBox("Auto Script") {
        auto* automatic = new QCheckBox("Enable Auto Script");
        automatic->setToolTip(
            "Whether auto record script when Veltra running and send script to QRP when crash.");
        automatic->setChecked(Ks::GeneralOptionGroup::get()->autoRecordScript());
        (new QHBoxLayout(this))->addWidget(automatic);
        // The choice is saved immediately, so it doesn't depend on an orderly exit.
        connect(automatic, &QCheckBox::clicked, this, [](bool checked) {
            Ks::GeneralOptionGroup::get()->autoRecordScript(checked);
            Ks::TextCommandMgr::get()->executeCommand(L"Options.Save");
        });
    }
};

class QTDebugDialog : public QWidget {
public:
    // With CustomizeWindowHint, Qt leaves out its default decorations, so the window has just the
    // title and the close button named here.
    QTDebugDialog()
        : QWidget(nullptr, Qt::WindowTitleHint | Qt::WindowStaysOnTopHint | Qt::CustomizeWindowHint |
                               Qt::WindowCloseButtonHint) {
        setObjectName("QTDebugDialog");
        setWindowTitle("Debug Dialog");
        // Qt then doesn't count this window among those that keep the application running. Closing
        // it doesn't quit the application, and leaving it open doesn't prevent quitting.
        setAttribute(Qt::WA_QuitOnClose, false);
        // The dialog is shown again with each shell. It must not take the focus from the user's work.
        setAttribute(Qt::WA_ShowWithoutActivating);
        auto* notice = new QLabel(
            "The debug dialog is obsolete. <strong>Please use <a href=\"#ktest\">KTest</a> "
            "instead</strong>.");
        notice->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
        // A QLabel reports links instead of opening them unless told otherwise. The target
        // "#ktest" is only a marker that is handled here.
        connect(notice, &QLabel::linkActivated, this, [this](const QString& link) {
            if (link == "#ktest")
                showTestTool();
        });
        auto* column = new QVBoxLayout(this);
        column->addWidget(notice);
        column->addWidget(new QTTranscriptingWidget);
        column->addWidget(new QTDebuggingWidget);
        adjustSize();
    }

private:
    // Runs the tool through its text command, or opens the download page if that command isn't
    // registered. The dialog closes only after a result code of 0, and this close() also switches
    // the saved option off through closeEvent().
    void showTestTool() {
        const Ks::TextCommand* const tool = Ks::TextCommand::find("KTest.Show");
        if (!tool)
            Ks::OS::platformShellOpen(Ks::ApplicationOptions::tryGet(L"ktestDownloadUrl"));
        else if (tool->execute(Ks::TextCommandParameters()).code == 0)
            close();
    }
    // Leads to DebugDialog::hide(), which hides the window rather than closing it, so this event
    // doesn't trigger itself again.
    void closeEvent(QCloseEvent*) override { executeCommandById(L"HideDebugDialogCommand"); }
};

/// Owns the window of the dialog. If the user has switched the dialog on, it is closed with each shell and
/// opened with the next one, even after a restart.
class DebugDialog : private ShellEventSite, private ApplicationEventSite {
public:
    static DebugDialog* get() {
        static DebugDialog instance;
        return &instance;
    }
    static bool savedShowState() { return UIBaseOptionGroup::get()->showDebugDialog(); }
    static void saveShowState(bool shown) { UIBaseOptionGroup::get()->showDebugDialog(shown); }

    // Builds a new window each time, so that its widgets show the current state.
    void show() {
        clear();
        widget_ = new QTDebugDialog;
        // setGeometry() leaves out the window frame, just as geometry() does in hide(). If one of
        // them included the frame, the window would drift by its size each time.
        widget_->setGeometry({savedPos(), widget_->size()});
        widget_->show();
    }
    void hide() {
        // The position has to be read before clear() gives up the window. Without a window, the
        // stored position stays as it is.
        if (widget_)
            savePos(widget_->geometry().topLeft());
        clear();
    }

private:
    DebugDialog() {
        ShellEventSource::get()->subscribe(this);
        ApplicationEventSource::get()->subscribe(this);
    }
    static QPoint savedPos() {
        // The position is stored as "x,y". "120,80" gives the point (120, 80) if it lies on a
        // screen. A text with more or fewer than two parts, or a point on a monitor that is no
        // longer connected, gives (400, 300).
        const QStringList numbers = Ks::toQString(UIBaseOptionGroup::get()->debugDialogPos()).split(',');
        const QPoint saved(numbers.value(0).toInt(), numbers.value(1).toInt());
        return numbers.size() == 2 && QGuiApplication::screenAt(saved) ? saved : QPoint(400, 300);
    }
    static void savePos(QPoint place) {
        UIBaseOptionGroup::get()->debugDialogPos(std::to_wstring(place.x()) + L',' +
                                                 std::to_wstring(place.y()));
    }
    void clear() {
        // This may be called from the window's own close event, so the window can't be deleted immediately.
        if (QWidget* const widget = std::exchange(widget_, nullptr)) {
            // The window disappears now and is deleted once control is back in the event loop.
            // `widget_` is already null, so a nested call finds nothing to do.
            widget->hide();
            widget->deleteLater();
        }
    }

    void shellActivated(ShellEvent& event) override {
        // Waits until the activation is complete. `closing_` keeps a late activation from opening
        // the window again during shutdown.
        if (event.timing() == Ks::Event::after && savedShowState() && !closing_)
            show();
    }
    void shellDeactivated(ShellEvent&) override {
        // Removes the window but leaves the option on, which is why the next activation shows it
        // again.
        if (savedShowState())
            hide();
    }
    void applicationClosing(ApplicationEvent&) override {
        closing_ = true;
        hide();
    }

    QWidget* widget_ = nullptr;
    bool closing_ = false;
};

// Declares the show command or its counterpart. Each applies only if the saved state differs from
// the one it sets, so while the dialog is switched on, only the hide command applies.
CommandDeclaration dialogCommand(const char* id, const char* name, bool shows) {
    return {.id = id,
            .name = localizedString(id, name),
            .icon = Resources::FullScreen(),
            .groups = {CommandGroup::DebugGroup},
            .undisturbing = true,
            .applies = [shows] { return DebugDialog::savedShowState() != shows; },
            .run =
                [shows] {
                    shows ? DebugDialog::get()->show() : DebugDialog::get()->hide();
                    DebugDialog::saveShowState(shows);
                }};
}

// Only "/off" is examined. With "/on" or without a flag, the dialog is shown.
const Ks::TextCommandFunction showText{
    "Debug", "ShowDebugDialog", "[/on][/off] Show/hide debug dialog", "",
    [](const Ks::TextCommandParameters& parameters) {
        executeCommandById(parameters.hasFlag("off") ? L"HideDebugDialogCommand" : L"ShowDebugDialogCommand");
        return Ks::TextCommandResult();
    }};

}  // namespace

struct ShowDebugDialogCmdDef : DebugCommand {
    ShowDebugDialogCmdDef()
        : DebugCommand(dialogCommand("ShowDebugDialogCommand", "Show Debug Dialog", true)) {
        // Creates the DebugDialog together with the add-in member. Its subscriptions have to exist
        // before a shell is activated, or a dialog that was left switched on wouldn't return after
        // a restart.
        DebugDialog::get();
    }
};
KU_ADDIN_MEMBER(ShowDebugDialogCmdDef);

struct HideDebugDialogCmdDef : DebugCommand {
    HideDebugDialogCmdDef()
        : DebugCommand(dialogCommand("HideDebugDialogCommand", "Hide Debug Dialog", false)) {}
};
KU_ADDIN_MEMBER(HideDebugDialogCmdDef);

/// Closes the window until the next shell is activated.
struct DestroyDebugDialogCmdDef : DebugCommand {
    // Calls hide() without saving a new state, so the option stays on and shellActivated() can
    // open the window again.
    DestroyDebugDialogCmdDef()
        : DebugCommand({.id = "DestroyDebugDialogCommand",
                        .name = localizedString("DestroyDebugDialogCommand", "Destroy Debug Dialog"),
                        .groups = {CommandGroup::DebugGroup},
                        .undisturbing = true,
                        .run = [] { DebugDialog::get()->hide(); }}) {}

    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        auto command = DebugCommand::onCreateCommand(context);
        command->reportable(false);
        return command;
    }
};
KU_ADDIN_MEMBER(DestroyDebugDialogCmdDef);

}  // namespace Ku::Commands
