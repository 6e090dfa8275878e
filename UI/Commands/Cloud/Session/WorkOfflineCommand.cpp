#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtWidgets/QApplication>

namespace Ku::Commands {

using Ks::OnlineState;
using Ks::OnlineStatusController;

namespace {

constexpr int patienceForSwitch = 60000;
constexpr int patienceForUploads = 600000;

bool isUploading() {
    return Ks::CloudService::CloudFileStore::get()->isUploading();
}

bool confirm() {
    MessageBox box;
    box.title(localizedString("WorkOffline-FileUploadsInProgress", "File uploads in progress..."));
    box.text(localizedString("WorkOffline-UploadingCloudFile",
                             "You have some file uploads in progress.\n\nAre you sure you want to switch to "
                             "offline mode?"));
    box.icon(MessageBox::warningIcon);
    const int yes = box.addButton(MessageBox::yes);
    box.addButton(MessageBox::no, true);
    return box.show() == yes;
}

void switchState(const CommandContext& context, Ks::Status& status) {
    auto* controller = OnlineStatusController::get();
    const bool isOnline = controller->onlineState() == OnlineState::eOnline;
    bool offline = isOnline;
    if (int wanted = 0;
        context.argument(Ks::UniqueString::find("goOffline"), CommandContext::intType, wanted))
        offline = wanted == 1;
    if (!offline) {
        controller->goOnlineAsync(Ks::OnlineStateChangeReason::eManual, {});
    } else if (!isOnline || !isUploading() || Ks::Test::TestMgr::testing() || confirm()) {
        controller->goOffline(Ks::OnlineStateChangeReason::eManual);
    } else {
        status.addError(
            localizedString("WorkOffline-StaysOnline", "You stay online until the uploads have ended."),
            "CANCELLED");
        // The user has decided this himself.
        status.reported(true);
    }
}

/// Switches between online and offline work. The command itself is in no menu or toolbar. The menu of
/// `CloudStatusCmdDef` runs it, and so do other parts of the program.
struct WorkOfflineCmdDef : SimpleCommand {
    WorkOfflineCmdDef()
        : SimpleCommand({.id = "WorkOfflineCommand",
                         .name = localizedString("WorkOfflineCommand", "Work Offline"),
                         .icon = Resources::DeselectedListItem(),
                         .undisturbing = true,
                         .visible = [] { return false; },
                         .run = switchState}) {}
};
KU_ADDIN_MEMBER(WorkOfflineCmdDef);

/// The text command, for scripts. Unlike the command, it waits until the program is online or offline and,
/// after going online, until the uploads have ended.
class WorkOfflineText : public TranscriptedCommandTextCommand {
public:
    WorkOfflineText()
        : TranscriptedCommandTextCommand(
              "KuCommands", "WorkOffline",
              "Switch manual online/offline mode. Use 0 for online, 1 for offline.", "<0|1>",
              L"WorkOfflineCommand") {}

    Ks::TextCommandResult execute(const Ks::TextCommandParameters& parameters) const override {
        if (parameters.parameters() == 0)
            return {1, L"Desired state not provided, use 0 for online, 1 for offline"};
        const int wanted = parameters.parameterAsInt(0);
        if (wanted != 0 && wanted != 1)
            return {1, L"Invalid parameter, use 0 for online, 1 for offline"};
        const Ks::TextCommandResult result = TranscriptedCommandTextCommand::execute(parameters);
        return result.code == 0 ? waitForSwitch(wanted == 1) : result;
    }

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        context.addArgument("goOffline", parameters.parameterAsInt(0));
        return {};
    }

private:
    static Ks::TextCommandResult fail(const wchar_t* message) {
        Ks::appLog(Ks::LogType::error, std::wstring_view(message));
        return {1, message};
    }

    /// Stops waiting when the program exits, because the program doesn't go online any more then.
    static bool waitFor(const std::function<bool()>& done, int patience) {
        return Ks::waitFor([&] { return done() || Ks::Application::get()->isExiting(); }, patience);
    }

    static Ks::TextCommandResult waitForSwitch(bool offline) {
        const auto wanted = offline ? OnlineState::eOffline : OnlineState::eOnline;
        if (!waitFor([&] { return OnlineStatusController::get()->onlineState() == wanted; },
                     patienceForSwitch))
            return fail(L"Online/offline state switch timeout, check AppLog for OnlineStatus");
        // The choice also holds after the next start if the program is killed now.
        Ks::OptionMgr::get()->save();
        for (QWidget* widget : QApplication::topLevelWidgets()) {
            if (widget->isVisible() && widget->objectName() == "actionMenu")
                widget->close();
        }
        const auto isDone = [] { return !Ks::CloudService::CloudFileStore::get()->canUploadsArrive(); };
        if (!offline && (!waitFor(isDone, patienceForUploads) || isUploading()))
            return fail(L"File upload timeout after going online");
        return {};
    }
} workOfflineText;

}  // namespace
}  // namespace Ku::Commands
