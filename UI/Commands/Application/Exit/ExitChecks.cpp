#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/PythonAutorunScripts.h"
#include "Platform/Base/ReplayAnswers.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Scene/BatchRender/BatchRenderManager.h"
#include "UI/Client/Cloud/TransferDialogs.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"
#include "UI/Commands/Cloud/Session/OptionsUpload.h"
#include "UI/Commands/Documents/Close/DocumentUtilities.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QScopedValueRollback>

namespace Ku::Commands {

using Ks::appLog;
using Ks::LogType;
using Ks::OperationContext;
using Job = Ks::JobManager::Job;
using Jobs = std::vector<std::shared_ptr<Job>>;

namespace {

constexpr const char* abortReason = "User abort on application exit.";
bool checksRunning = false;

struct Text {
    const char* key;
    const char* english;
};

/// Asks the user whether to continue. `goOn` is the text of the button that continues. Returns false for any
/// other button.
bool confirm(const Text& text, const Text& goOn, const std::optional<Text>& stay = {}, const Text& title = {},
             bool staysByDefault = false) {
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    if (title.key)
        box.title(localizedString(title.key, title.english));
    box.text(localizedString(text.key, text.english));
    const int yes = box.addButton(localizedString(goOn.key, goOn.english), !staysByDefault);
    stay ? box.addButton(localizedString(stay->key, stay->english), staysByDefault)
         : box.addButton(MessageBox::cancel);
    return box.show() == yes;
}

GivenUpChanges givenUp;

/// The documents that the exit closes. Each step collects them again, since earlier questions may have closed
/// some.
std::set<Ks::Document*> openDocuments() {
    std::set<Ks::Document*> result;
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (!document->openedForReference() && !document->managedByCommand())
            result.insert(document);
    }
    return result;
}

std::set<Ks::Document*> automatedDrawings() {
    auto drawings = openDocuments();
    std::erase_if(drawings, [](const Ks::Document* document) { return !isAutomatedDrawing(document); });
    return drawings;
}

/// Closes the dialog for problem reports, which asks about an unfinished report.
bool closeReport() {
    for (QWidget* const window : QApplication::topLevelWidgets()) {
        if (window->objectName() == "ReportProblemDialog" && window->isVisible())
            return window->close() && !window->isVisible();
    }
    return true;
}

void abort(const Jobs& jobs) {
    for (const auto& job : jobs)
        job->abort(abortReason);
}

}  // namespace

bool isAskingBeforeExit() {
    return checksRunning;
}

bool isAutomatedDrawing(const Ks::Document* document) {
    return document && document->getCustomFlag("IsAutomatedDrawing") == "true";
}

bool ExitApplicationCmdDef::shouldCancelExitApplication() {
    if (ExitApplicationCmd::s_CmdRunning) {
        appLog(LogType::information,
               "A repeated ExitApplicationCmd was triggered during ExitApplicationCmd running process.");
        return true;
    }
    if (checksRunning) {
        appLog(LogType::information, "Program is in creating ExitApplicationCmd process.");
        return true;
    }
    const QScopedValueRollback running(checksRunning, true);
    Ks::NotificationStore::get()->exitBegins();
    const Ks::AutoSaveDisabler noAutoSave;
    CommandTranscript::hold();
    givenUp = {};
    // Nothing is closed and no rendering is stopped before the last answer, so that a cancelled exit loses no
    // design. Other jobs are cancelled as soon as the user agrees, so that no later question names them
    // again. Documents can change during the other questions, so the user is asked about changes repeatedly.
    // Scripts are asked last, since they end their work when they hear of the exit.
    for (const auto step :
         {&closeReport, &confirmRenders, &confirmJobs, &confirmChanges, &confirmAutomation, &confirmChanges,
          &confirmUploads, &confirmChanges, &confirmScripts, &confirmChanges, &closeDocuments}) {
        if (!step()) {
            cancelApplicationShutdownProcess();
            return true;
        }
    }
    CommandTranscript::release(false);
    return false;
}

bool ExitApplicationCmdDef::cancelApplicationShutdownProcess() {
    ExitApplicationCmd::s_CmdRunning = false;
    if (OperationContext::isOperationActive(OperationContext::eApplicationExit))
        OperationContext::endOperation(OperationContext::eApplicationExit, L"Cancel Application Exit");
    Ks::CloudService::CloudFileStore::get()->startUploadThreads();
    CommandTranscript::release(true);
    appLog(LogType::information, "Cancel shut down process (1)");
    return false;
}

/// Asks about unfinished renderings on this machine, which the exit would end.
bool ExitApplicationCmdDef::confirmRenders() {
    return Ks::BatchRender::BatchRenderManager::get()->unfinishedLocalJobs().empty() ||
           confirm({"BatchRenderInProgress_Message",
                    "The unfinished local renderings will be lost. Do you really want to quit?"},
                   {"BatchRenderInProgress_Quit", "Quit"});
}

bool ExitApplicationCmdDef::confirmJobs() {
    Jobs translating, unopened, others;
    for (const auto& job : Ks::JobManager::Manager::get()->jobs()) {
        Ks::JSONNode description;
        job->toJSON(description);
        const bool isTranslation = description["newDesignFromLocalWithCloud"].asInt() == 1;
        if (isTranslation && !job->complete())
            translating.push_back(job);
        // Translations with an end time have ended in an earlier run, which has already asked about them.
        else if (isTranslation && job->status() == "complete" && !description.exists("endTime") &&
                 description["customPostCompleteStatus"].asHString() != "opened")
            unopened.push_back(job);
        else if (job->type() == Job::keepsArchiveName && !job->complete() && !job->runsElsewhere())
            others.push_back(job);
    }
    const Text quitNow{"TranslationsInProgress_Quit", "Quit now"};
    if (!unopened.empty()) {
        const Text showMe{"UnopenedTranslations_ShowMe", "Show me"};
        if (!confirm({"UnopenedTranslations_Message",
                      "One or more files are ready to open.  Do you still want to quit ?"},
                     {"UnopenedTranslations_Quit", "Quit now"}, showMe)) {
            if (auto* list = QTJobManagerDlg::get())
                list->showNonModal(QTJobManagerDlg::kUploadsTab);
            return false;
        }
        // The finished designs are stored in their project, so only the unfinished translations are
        // cancelled.
        abort(translating);
        return true;
    }
    if (translating.empty() && others.empty())
        return true;
    if (!confirm({"TranslationsInProgress_Message",
                  "One or more files are still being translated. If Veltra is closed, the translation jobs "
                  "will be cancelled. Do you still want to quit?"},
                 quitNow))
        return false;
    abort(translating);
    abort(others);
    return true;
}

bool ExitApplicationCmdDef::confirmChanges() {
    auto documents = openDocuments();
    std::erase_if(documents, isAutomatedDrawing);
    return givenUp.ask(documents);
}

bool ExitApplicationCmdDef::confirmAutomation() {
    if (automatedDrawings().empty())
        return true;
    if (!confirm(
            {"AppClose_AutomationIncompleteText",
             "If you quit Veltra now, drawing automation will be cancelled.\nDo you really want to quit?"},
            {"AppClose_QuitAnyway", "Quit Anyway"}, Text{"ButtonCancel", "Cancel"},
            {"AutomationIncomplete", "Drawing automation in progress"}, true)) {
        appLog(LogType::information, "DrawingAutomationShutdownDialog closed");
        return false;
    }
    // The user gives up the drawings that are still being created. If one was finished during the question,
    // `automatedDrawings` no longer contains it, and `confirmChanges` asks about its changes.
    for (Ks::Document* drawing : automatedDrawings()) {
        givenUp.add(drawing);
        drawing->markChange();
    }
    return true;
}

bool ExitApplicationCmdDef::confirmUploads() {
    const auto* controller = Ks::OnlineStatusController::get();
    return !controller->isOnline() ||
           (confirmShutdownWithUserDialogForOptionsUpload() &&
            (!controller->isOnline() || confirmShutdownWithUserDialogForCloudFiles()));
}

bool ExitApplicationCmdDef::confirmScripts() {
    appLog(LogType::information, "Signal shutdown to script manager");
    Ks::Status status;
    const bool mayClose = Ks::PythonAutorunScripts::get()->fireClosingDown(status);
    const Ks::IString text = Ks::Strings::sanitizeName(status.toString());
    if (mayClose) {
        if (status.isError())
            MessageBox::error(text);
        return true;
    }
    // Otherwise a script with a mistake would keep the program open for ever.
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.text(text);
    const int quit = box.addButton(localizedString("AppClose_QuitAnyway", "Quit Anyway"));
    box.addButton(MessageBox::cancel, true);
    if (box.show() == quit)
        return true;
    appLog(LogType::information, "Script manager shut down canceled");
    return false;
}

bool ExitApplicationCmdDef::closeDocuments() {
    if (!DocumentUtilities::closeDocumentsWithUserActionIfNeeded(openDocuments(), true, givenUp))
        return false;
    auto& renderer = *Ks::BatchRender::BatchRenderManager::get();
    for (const Ks::HString& id : renderer.unfinishedLocalJobs())
        renderer.stop(id);
    return true;
}

bool ExitApplicationCmdDef::confirmShutdownWithUserDialogForOptionsUpload() {
    return Ks::leaveDuringUploads.answered().value_or(false) || Ks::VASUtil::isVASContext() ||
           showOptionsUploadShutdownDialog();
}

bool ExitApplicationCmdDef::confirmShutdownWithUserDialogForCloudFiles() {
    if (const auto answer = Ks::leaveDuringUploads.answered())
        return *answer;
    if (auto* list = QTJobManagerDlg::get())
        list->closeUI();
    const Ks::JobManager::DontShowDialog noJobList(true);
    QWidget* parent = Utility::UI::topLevelWidget();
    auto* store = Ks::CloudService::CloudFileStore::get();
    if (store->numQueuedFiles() == 0)
        return showQTShutdownMenu(parent);
    UploadShutdownDialog dialog(parent);
    if (!dialog.ask()) {
        appLog(LogType::information, "UploadShutdownDialog closed");
        return false;
    }
    if (store->numQueuedFiles() == 0)
        return showQTShutdownMenu(parent);
    appLog(LogType::information, "Pause jobs in UploadShutdownDialog");
    store->stopNonUploadingThreads();
    pauseRunningJobs(parent, store->getRunningUploadJobs());
    return showQTShutdownMenu(parent);
}

void ExitApplicationCmdDef::pauseRunningJobs(QWidget* parent,
                                             const std::vector<std::shared_ptr<Ks::UploadJob>>& jobs) {
    // The question before has told when uploads go on that only wait for the service.
    if (std::ranges::none_of(jobs, [](const auto& job) { return job->status() == "uploading"; }))
        return;
    std::vector<Ks::IString> names;
    for (const auto& job : jobs)
        names.push_back(job->displayName());
    UploadJobListDialog(names, parent).tell();
    appLog(LogType::information, "UploadJobList dialog closed");
}

bool ExitApplicationCmdDef::showQTShutdownMenu(QWidget* parent) {
    QTShutdownMenu menu(parent);
    if (!menu.hasEntries())
        return true;
    appLog(LogType::information, "Shut down dialog (1)");
    return menu.ask();
}

}  // namespace Ku::Commands
