#pragma once

#include "UI/Client/Framework/Command.h"
#include "UI/Commands/Application/Exit/Exit.h"

class QWidget;

namespace Ks {
class UploadJob;
}  // namespace Ks

namespace Ku::Commands {

/// Leaves the program: the one way out, whoever asks. First it looks at everything that would be lost, and
/// asks.
class ExitApplicationCmdDef : public CommandDefinition {
public:
    ExitApplicationCmdDef();
    static Info* info();

    /// Asks about running work, unsaved designs and uploads, and closes the designs. True: the user stays.
    static bool shouldCancelExitApplication();
    /// The user stays: everything goes on as before. Always answers false.
    static bool cancelApplicationShutdownProcess();

    void onClicked() override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    static bool confirmRenders();
    static bool confirmJobs();
    static bool closeChangedDocuments();
    static bool closeAutomatedDrawings();
    static bool confirmUploads();
    static bool closeOtherDocuments();

    static bool confirmShutdownWithUserDialogForCloudFiles();
    static bool confirmShutdownWithUserDialogForOptionsUpload();
    static bool pauseRunningJobs(QWidget* parent, const std::vector<std::shared_ptr<Ks::UploadJob>>& jobs);
    static bool showQTShutdownMenu(QWidget* parent);
};

class ExitApplicationCmd : public Command {
public:
    ExitApplicationCmd(CommandDefinition* definition, const CommandContext& context);

    /// Set while the program is on its way out.
    static bool s_CmdRunning;

protected:
    void onExecute(Ks::Status& status) override;

private:
    void restartApplication() const;

    const bool restartRequired_;
    const bool clearUserCache_;
    /// Nobody is asked: scripts hear of it, but can't keep the program open.
    const bool isForced_;
};

}  // namespace Ku::Commands
