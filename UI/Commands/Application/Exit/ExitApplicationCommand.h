#pragma once

#include "UI/Client/Framework/Command.h"
#include "UI/Commands/Application/Exit/Exit.h"

class QWidget;

namespace Ks {
class UploadJob;
}  // namespace Ks

namespace Ku::Commands {

/// Exits the program. Every exit runs this command, except after a failed or cancelled sign-in. First asks
/// the user about everything that would be lost, unless the argument "SkipExitChecks" is set. "IsUnasked"
/// says that neither the user nor a script has asked for the exit.
class ExitApplicationCmdDef : public CommandDefinition {
public:
    ExitApplicationCmdDef();
    static Info* info();

    /// Asks about running work, unsaved designs and uploads, and closes the designs. Returns true if the user
    /// stays, or if the program is already exiting or asking.
    static bool shouldCancelExitApplication();
    /// Takes back the preparations for the exit, since the user stays. Always returns false.
    static bool cancelApplicationShutdownProcess();

    void onClicked() override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    static bool confirmRenders();
    static bool confirmJobs();
    static bool confirmChanges();
    static bool confirmAutomation();
    static bool confirmUploads();
    static bool confirmScripts();
    static bool closeDocuments();

    static bool confirmShutdownWithUserDialogForCloudFiles();
    static bool confirmShutdownWithUserDialogForOptionsUpload();
    static void pauseRunningJobs(QWidget* parent, const std::vector<std::shared_ptr<Ks::UploadJob>>& jobs);
    static bool showQTShutdownMenu(QWidget* parent);
};

class ExitApplicationCmd : public Command {
public:
    ExitApplicationCmd(CommandDefinition* definition, const CommandContext& context);

    /// Set when nothing can prevent the exit any more. Further exit commands are ignored then.
    static bool s_CmdRunning;

protected:
    void onExecute(Ks::Status& status) override;

private:
    void restartApplication() const;

    const bool restartRequired_;
    const bool clearUserCache_;
    const bool removeCopies_;
    /// The user isn't asked. Scripts are told about the exit, but can't prevent it.
    const bool isForced_;
    const bool isRequested_;
};

}  // namespace Ku::Commands
