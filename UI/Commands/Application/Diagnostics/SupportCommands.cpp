/*
 * Declares the commands with which a user reports problems, collects logs, clears caches and
 * starts helper programs. The table at the end ties each command to functions above it: some
 * decide whether it is visible or applies, one does the work. gatherLogs shows its own error
 * message, while the functions that start programs pass a status back to their caller. Clearing
 * the cache removes nothing here; it asks the user and hands the choice to the exit.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Application/Diagnostics/ReportProblemDialog.h"
#include "UI/Commands/Application/Diagnostics/SupportFile.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Help/Edition.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QPointer>
#include <QtCore/QProcess>

namespace Ku::Commands {

using Ks::toQString;
using Ks::CloudService::CloudFileStore;

namespace {

bool isOnDesktop() {
    return !Ks::Utility::isAppStreamMachine();
}

// Asked by the command table and again by reportProblem, so no dialog opens if the flag is off
// when the command runs.
bool offersProblemReports() {
    return Ks::FlagsManager::get()->isOn("common-report-problem-qrp");
}

/// Shows the dialog for a new report, or the one that the user is already writing.
void reportProblem() {
    // The dialog deletes itself when it is closed, which sets this pointer to null, so the next
    // call creates a new one. Until then the same dialog comes back with its text.
    static QPointer<QTReportProblemDialog> dialog;
    if (!offersProblemReports())
        return;
    if (!dialog)
        dialog = new QTReportProblemDialog;
    dialog->show();
    dialog->raise();
    dialog->activateWindow();
}

void gatherLogs() {
    // The message of the result has two meanings: the path of the collected file if the code is 0,
    // otherwise the error text, which goes to the log.
    const auto result = Ks::TextCommandMgr::get()->executeCommand(L"Diagnostics.GatherTool");
    if (Ks::LongWork::wasCancelled(result.status))
        return;
    if (result.code != 0) {
        Ks::appLog(Ks::LogType::error, L"Diagnostics.GatherTool: " + result.message);
        MessageBox::information(
            localizedString("DiagnosticsGatherToolFailed", "Gathering of diagnostic logs failed"));
        return;
    }
    const auto file = Ks::toPath(result.message);
    showSupportFile(
        localizedString("DiagnosticsGatherToolTitle", "Diagnostic Log Files"),
        localizedString(
            "DiagnosticsGatherTool",
            "Your %1% log files have been collected in %2%.\n\nThese log files help %1% Support "
            "diagnose product issues.",
            Ks::ToIString(Ks::Services::ApplicationEditionService::get()->frontFacingProductName()),
            Ks::ToIString(file.filename())),
        file);
}

void clearUserCache() {
    MessageBox box;
    box.title(localizedString("ClearUserLocalStorage", "Clear user cache data"));
    box.text(
        localizedString("ClearUserCache-Msg",
                        "Are you sure you want to clear all non-design cache data?\n\nYou cannot undo this "
                        "action. Varnholt Veltra will restart to complete the task."));
    box.icon(MessageBox::question);
    const int restart = box.addButton(localizedString("ClearUserCache-Restart", "Restart to clear cache"));
    box.addButton(MessageBox::cancel, true);
    // The copies can only be downloaded again while online, so the choice is offered only then,
    // and only if there are files. It starts unchecked.
    if (Ks::OfflineFileCache::get()->isOnline() && !CloudFileStore::get()->files().empty())
        box.checkBox(localizedString("ClearUserCache-Designs",
                                     "Also remove the copies of designs that can be downloaded again"),
                     false);
    if (box.show() != restart)
        return;
    Ks::appLog(Ks::LogType::information, "ClearUserCacheCmd::onExecute: exitApplication");
    // Nothing is removed before the last question of the exit, since the user may still cancel it.
    using Utility::UI::AfterExit;
    // With the box checked, the caches and the copies go; otherwise the copies stay.
    // exitApplication turns this into the arguments ClearUserCache and RemoveCopies: 1 and 1, or 1
    // and 0.
    Utility::UI::exitApplication(box.isChecked() ? AfterExit::restartWithoutCopies
                                                 : AfterExit::restartWithEmptyCaches);
}

// The started program runs on its own and can outlive this one, so success only means that it was
// started. The error names the file without its folder, for example "PerfFeedbackAgent.exe could
// not be started."
Ks::Status startDetached(const std::filesystem::path& program, const QStringList& arguments) {
    if (QProcess::startDetached(toQString(program.string()), arguments))
        return {};
    return Ks::StatusCode::makeError(
        localizedString("ProgramNotStarted", "%1% could not be started.", Ks::ToIString(program.filename())));
}

void startServiceUtility(const CommandContext&, Ks::Status& status) {
    // This same executable is started again, in another role. If this run has a "data" option, it
    // is passed on as two separate arguments, so the list becomes -serviceUtil, -data and the
    // value.
    QStringList arguments{"-serviceUtil"};
    if (const auto data = Ks::CommandLineMgr::get()->option("data"))
        arguments << "-data" << toQString(*data);
    status += startDetached(Ks::OS::platformGetExecutablePath(), arguments);
}

/// The agent is a separate program that monitors this one. It isn't built from this code, and only some
/// installations have it.
std::filesystem::path perfFeedbackAgent() {
    return Ks::OS::platformGetExecutableDirectory() / "PerfFeedbackAgent.exe";
}

bool hasPerfFeedbackAgent() {
    // This overload of exists reports errors here instead of throwing. If the path can't be
    // checked, the agent counts as not installed.
    std::error_code ignored;
    return std::filesystem::exists(perfFeedbackAgent(), ignored);
}

Ks::Status launchPerfFeedbackAgent() {
    // Checked here too, since the text command below calls this function without the conditions of
    // the command table.
    if (!hasPerfFeedbackAgent())
        return Ks::StatusCode::makeError(
            localizedString("PerfFeedbackAgentMissing", "The performance feedback agent is not installed."));
    const auto* const edition = Smeltar::SmeltarApplicationEditionService::get();
    const QWidget* const window = Utility::UI::topLevelWidget();
    // Chooses both the key and the server argument, so that the two belong to the same
    // environment. Change them together.
    const bool isProduction =
        Ks::BaseAuth::globalInstance()->targetType() == Ks::NimboConfiguration::production;
    const Ks::IString key = Ks::ApplicationOptions::tryGet(isProduction ? L"perfFeedbackProductionKey"
                                                                        : L"perfFeedbackStagingKey");
    // The process id and the window id tell the agent which running program it deals with. Without
    // a main window the window id is 0.
    return startDetached(
        perfFeedbackAgent(),
        {"/ProductName:\"" + toQString(edition->productName()) + '"',
         "/product_line:" + toQString(edition->productLineCode()),
         "/release:" + toQString(Ks::SoftwareVersion::productReleaseId()),
         "/master:" + toQString(edition->masterGUID()), "/build:2702.1.58",
         "/PID:" + QString::number(Ks::OS::platformProcessId()),
         "/HostHwnd:" + QString::number(window ? window->winId() : 0),
         isProduction ? "/CPRServer:Production" : "/CPRServer:Staging", "/ProductKey:" + toQString(key)});
}

const Ks::TextCommandSubjectArea perfFeedback("PerformanceFeedback",
                                              "Commands used for Performance Feedback");
const Ks::TextCommandFunction startPerfFeedback("PerformanceFeedback", "start",
                                                "Start Performance Feedback Recorder", "",
                                                [](const Ks::TextCommandParameters&) {
                                                    const Ks::Status status = launchPerfFeedbackAgent();
                                                    // Code 0 means success, as gatherLogs also expects
                                                    // of the command that it runs. An error status
                                                    // becomes the result itself, so the caller of the
                                                    // text command gets its text.
                                                    return status.isOk()
                                                               ? Ks::TextCommandResult(0, L"Started")
                                                               : Ks::TextCommandResult(status);
                                                });

// Each entry holds a function, so its declaration, with the localized texts, is built only when
// that function is called. The conditions are also stored as functions and not as results, so they
// can be asked again after the state has changed.
const SimpleCommands commands{
    {"ReportProblemCmdDef",
     []() -> CommandDeclaration {
         return {.id = "ReportProblemCmd",
                 .name = localizedString("ReportProblemCmd", "Report a Problem"),
                 .tooltip = {localizedString("ReportProblemCmd_Tooltip",
                                             "Report a problem with screenshots and a description")},
                 .shortcut = "ctrl+shift+f1",
                 .undisturbing = true,
                 .visible = offersProblemReports,
                 .applies = offersProblemReports,
                 .run = reportProblem};
     }},
    {"GatherDiagnosticsCmdDef",
     []() -> CommandDeclaration {
         return {.id = "GatherDiagnosticsDataCommand",
                 .name = localizedString("GatherDiagnosticsDataCommand", "Diagnostic Log Files"),
                 .undisturbing = true,
                 .applies = isOnDesktop,
                 .run = gatherLogs};
     }},
    {"ClearUserCacheCmdDef",
     []() -> CommandDeclaration {
         return {.id = "ClearUserCacheCommand",
                 .name = localizedString("ClearUserCacheCommand", "Clear Cache Data"),
                 .repeatable = true,
                 .run = clearUserCache};
     }},
    {"ServiceUtilityCmdDef",
     []() -> CommandDeclaration {
         return {.id = "ServiceUtilityCommand",
                 .name = localizedString("ServiceUtilityCommand", "Service Utility"),
                 .repeatable = true,
                 .applies = isOnDesktop,
                 .run = startServiceUtility};
     }},
    {"PerfFeedbackRecorderCmdDef", []() -> CommandDeclaration {
         // Visibility depends only on the installed agent. The command can therefore be visible
         // without being applicable, for example while the program is offline.
         return {
             .id = "PerfFeedbackRecorderCmd",
             .name = localizedString("PerformanceFeedbackRecorderCmd", "Report Performance Issue"),
             .tooltip = {localizedString("PerfFeedbackRecorderCmdTooltip", "Report Performance Issue")},
             .undisturbing = true,
             .visible = hasPerfFeedbackAgent,
             .applies = [] { return isOnDesktop() && Ks::OfflineFileCache::get()->isOnline(); },
             .run = [](const CommandContext&, Ks::Status& status) { status += launchPerfFeedbackAgent(); }};
     }}};

}  // namespace
}  // namespace Ku::Commands
