/*
 * Carries out the exit or restart of the program in two stages. onCreateCommand asks the questions
 * and creates no command if the user stays; onExecute then ends scripts and recording and leaves.
 * The options travel as integer arguments of the command context, which the command reads once
 * into constant members. leaveApplication and exitApplication only fill such a context, so their
 * exits take the same path as a click. The flag s_CmdRunning is shared with the exit checks and
 * turns repeated exits away.
 */
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/PythonAutorunScripts.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CacheLimit.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/Application/Updates/UpdateDialogs.h"
#include "UI/Commands/FirstLaunch/Surveys.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

using Ks::appLog;
using Ks::LogType;
using Ks::OperationContext;

namespace {

// An argument that is missing, can't be read as an integer or is 0 counts as not set. Callers can
// therefore pass a condition as 0 or 1 instead of leaving the argument out.
bool isSet(const CommandContext& context, const char* name) {
    int value = 0;
    return context.argument(name, CommandContext::intType, value) && value != 0;
}

class ExitApplicationText : public TranscriptedCommandTextCommand {
public:
    ExitApplicationText()
        : TranscriptedCommandTextCommand("KuCommands", "ExitApplicationCmd", "Exit the application.", {},
                                         ExitApplicationCmdDef::info()->key()) {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters&, CommandContext&) const override {
        Ks::TranscriptMgr::get()->endRecording();
        return {};
    }
} exitText;

KU_ADDIN_MEMBER(ExitApplicationCmdDef);

}  // namespace

bool ExitApplicationCmd::s_CmdRunning = false;

ExitApplicationCmdDef::ExitApplicationCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
    // The flag must not outlast the add-in's commands: tests load them again after an exit.
    ExitApplicationCmd::s_CmdRunning = false;
}

Info* ExitApplicationCmdDef::info() {
    static Info info{L"ExitApplicationCommand", localizedString("ExitApplicationCommand", "Exit Application"),
                     Resources::Exit()};
    return &info;
}

void ExitApplicationCmdDef::onClicked() {
    // With no arguments set, this exit asks all questions, may show the survey and counts as
    // requested.
    CommandContext context = CommandContext::emptyContext();
    if (!isAvailable(context))
        return;
    appLog(LogType::information, "ExitApplicationCmdDef::onClicked: ExitApplicationCmd");
    executeCommand(context);
}

/// Whether a person closes the window of a script.
static bool isDisturbance(const CommandContext& context) {
    return ScriptedAnswers::get()->automated() && context.commandAccessPoint() != CommandContext::programCode;
}

std::unique_ptr<CommandBase> ExitApplicationCmdDef::onCreateCommand(const CommandContext& context) {
    // The script run is marked as failed, but the exit goes on. The command then treats it as an
    // exit that nobody requested.
    if (isDisturbance(context))
        Ks::TextCommandMgr::get()->fail(L"Somebody has closed the program.");
    if (!isSet(context, "SkipExitChecks") && shouldCancelExitApplication()) {
        // Withdraws a restart that an update has asked for. Otherwise a later normal exit would
        // find the request in onExecute and restart the program.
        Ks::LiveUpdateBase::get()->requestRestart(false);
        cacheCommandStatus(cancelledByUser());
        return nullptr;
    }
    // Comes after the questions, so a cancelled exit shows no survey. Forced exits and restarts
    // don't show it either.
    if (!isSet(context, "SkipExitChecks") && !isSet(context, "RestartRequired") &&
        !isSet(context, "NoSurvey"))
        showNPSSurveyIfNeeded();
    return std::make_unique<ExitApplicationCmd>(this, context);
}

ExitApplicationCmd::ExitApplicationCmd(CommandDefinition* definition, const CommandContext& context)
    : Command(definition, context),
      restartRequired_(isSet(context, "RestartRequired")),
      clearUserCache_(isSet(context, "ClearUserCache")),
      removeCopies_(isSet(context, "RemoveCopies")),
      isForced_(isSet(context, "SkipExitChecks")),
      isRequested_(!isSet(context, "IsUnasked") && !isDisturbance(context)) {}

void leaveApplication() {
    // If all changed designs have a recovery copy, the user isn't asked about them. These copies are then
    // kept after the exit.
    auto* const backups = Ks::AutoSaveController::get();
    const bool isComplete = backups->backUpAll();
    backups->remoteTermination(isComplete);
    CommandContext context(CommandContext::programCode);
    // If all copies were made, this is 1 and onCreateCommand skips the questions. If one is
    // missing, it is 0: the usual checks run, and the user can still stay.
    context.addArgument("SkipExitChecks", int(isComplete));
    context.addArgument("NoSurvey", 1);
    context.addArgument("IsUnasked", 1);
    CommandMgr::get()->executeCommand(ExitApplicationCmdDef::info()->key(), context);
}

void ExitApplicationCmd::onExecute(Ks::Status&) {
    // Not recorded, since a replay would exit without questions, and the user's changes would be lost.
    CommandTranscript::drop();
    // shouldCancelExitApplication already turns repeated exits away, but an exit with
    // "SkipExitChecks" never calls it, so it is stopped here.
    if (s_CmdRunning) {
        appLog(LogType::information, "Ignoring exit command");
        Ks::LiveUpdateBase::get()->requestRestart(false);
        return;
    }
    appLog(LogType::information, "Executing exit command");
    const Ks::AutoSaveDisabler noAutoSave;
    if (!OperationContext::isOperationActive(OperationContext::eApplicationExit))
        OperationContext::startOperation(OperationContext::eApplicationExit, L"ExitApplicationCommand");
    if (isForced_) {
        appLog(LogType::information, "Signal shutdown to script manager");
        // Usually the scripts are told about the exit together with the questions, and can stop it. This exit
        // asks no questions, so the scripts are told here, and can't stop it.
        Ks::Status ignored;
        Ks::PythonAutorunScripts::get()->fireClosingDown(ignored);
        Ks::NotificationStore::get()->exitBegins();
    } else {
        UpdateDialogs::promptOnExit();
    }
    Ks::PythonManager::get()->end();
    appLog(LogType::information, "Exit now");
    // Set only after the prompts above. From here on, further exits are refused by the checks and
    // by the test at the start of this method.
    s_CmdRunning = true;
    if (const Ks::Status recording = Ks::TranscriptMgr::get()->endRecording(); recording.isError())
        appLog(LogType::error, recording.toString());
    // A forced exit ignores the restart that an update has requested. It restarts only if its own
    // argument "RestartRequired" says so.
    if (restartRequired_ || (!isForced_ && Ks::LiveUpdateBase::get()->restartRequested()))
        restartApplication();
    else
        Ks::Application::get()->exit(isRequested_);
    appLog(LogType::information, "Exit command end");
}

void ExitApplicationCmd::restartApplication() const {
    appLog(LogType::information, "ExitApplicationCmd::restartApplication");
    Ks::OS::platformSetEnvironmentVariable("RESTART_VELTRA", L"1");
    // The copies are removed only here, after all questions, so a cancelled exit keeps them.
    if (removeCopies_)
        Ks::CloudService::removeCopies();
    // `restart` alone would count as requested.
    Ks::Application::get()->exit(isRequested_);
    // The caches aren't cleared here. The new run gets the option and has to do it.
    Ks::Application::get()->restart(clearUserCache_ ? std::vector<std::string>{"-ClearUserCache"}
                                                    : std::vector<std::string>{});
}

}  // namespace Ku::Commands

void Ku::Utility::UI::exitApplication(AfterExit then, bool isRequested) {
    CommandContext context(CommandContext::programCode);
    // For restartWithEmptyCaches the next three arguments are 1, 1 and 0, for restart 1, 0 and 0,
    // and for nothing all 0. "SkipExitChecks" isn't set, so the user is asked.
    context.addArgument("RestartRequired", int(then != AfterExit::nothing));
    context.addArgument("ClearUserCache", int(then == AfterExit::restartWithEmptyCaches ||
                                              then == AfterExit::restartWithoutCopies));
    context.addArgument("RemoveCopies", int(then == AfterExit::restartWithoutCopies));
    context.addArgument("IsUnasked", int(!isRequested));
    // The program itself starts the exit, so there is no survey.
    context.addArgument("NoSurvey", 1);
    // Callers such as clearUserCache still have their message box on the stack. Postponing lets
    // them return before the exit begins.
    context.postponeToDeferQueue(true);
    CommandMgr::get()->executeCommand(Commands::ExitApplicationCmdDef::info()->key(), context);
}
