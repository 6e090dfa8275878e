// Answers the messages that the data panel's page sends to the application.

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/Collaboration.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Dashboard/DashboardEvents.h"
#include "UI/Commands/Dashboard/DashboardLog.h"
#include "UI/Commands/Dashboard/DashboardTasks.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Projects/ProjectWorkflows.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"

#include <QtCore/QLocale>
#include <QtGui/QScreen>

namespace Ku::Commands {

using Dashboard::logTime;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::JSONRef;
using Ks::CloudBrowser::Browser;
using Ks::CloudService::CloudFileStore;
using Arguments = const JSONNode&;

// ---- the session and the application

namespace {

// The message "run" is bound to the address of this list, so it is a static object that stays
// valid until the program ends. "getCommands" sends the page the same list, so a command added
// here becomes known to both messages at once.
const PageCommandList& offeredCommands() {
    static const PageCommandList list{L"CyclonOpenAttachmentCommand",
                                      L"VeltraImportCommand",
                                      L"ContinueDragFromDashboardCommand",
                                      L"CyclonFileBrowserCommand",
                                      L"UploadCommand",
                                      L"UserHubsCommand",
                                      L"TeamSwitcherCommand",
                                      L"TransferToTeamHubCommand",
                                      L"HistoryCommand",
                                      L"SimpleSharingPublicLinkCommand",
                                      L"DashboardCreateMilestoneCommand",
                                      L"CreateVersionCommand"};
    return list;
}

// Comes from the stored options and not from Browser, so it names the last hub used, whatever
// Browser's current tenant is.
HString currentHubUrl() {
    return Ks::ToHString(UserMachineSpecificOptionGroup::get()->lastUserHubUrl());
}

// Finds the hub by comparing its address with the stored one. The result stays without members if
// no hub of the user has that address, so the page has to expect missing keys.
JSONNode currentUserHubInfo() {
    JSONNode json;
    for (const auto& hub : DashboardUtils::getUsersHubs()) {
        if (hub.url != currentHubUrl())
            continue;
        json["hubUrl"] = hub.url;
        json["hubName"] = hub.name;
        json["isDefault"] = false;
        json["edition"] = hub.edition;
        json["currentUserRole"] = hub.role;
    }
    return json;
}

// Unlike currentUserHubInfo(), this asks Browser for the tenant in use. Without a current tenant,
// the page gets a result without members.
JSONNode getCurrentHubInfo() {
    JSONNode json;
    if (const auto hub = Browser::get()->currentTenant()) {
        json["title"] = hub->name();
        json["business"] = hub->type() == Ks::CloudBrowser::Tenant::team;
        json["isAdmin"] = hub->isAdmin();
        json["brightWaterHub"] = Ks::Utility::isBrightwaterOptInEnabledHub();
        // The flag is a text, and nothing but "1" counts as on. A hub without the flag therefore
        // reports false.
        json["manageExtension"] = Ks::HubFlagsManager::get()->value(hub->id(), "manageExtension") == "1";
    }
    return json;
}

JSONNode userHubs() {
    // Parsed from "[]" so that a user without hubs gives the page an empty array, which it can
    // loop over like a full one.
    JSONNode list("[]");
    for (const auto& hub : Browser::get()->getTenantsAsync()) {
        JSONNode entry;
        entry["name"] = hub->name();
        entry["url"] = hub->hubUrl();
        list.push_back(entry);
    }
    return list;
}

// Gives the page the pattern and not a formatted time. A system with the short formats "dd.MM.yy"
// and "HH:mm" gives "dd.MM.yy HH:mm", in the format letters of Qt.
HString dateTimeFormat() {
    const QLocale locale = QLocale::system();
    return (locale.dateFormat(QLocale::ShortFormat) + ' ' + locale.timeFormat(QLocale::ShortFormat))
        .toStdString();
}

// The tabs are an object whose keys are the indexes as text. With two tabs and the second one
// selected, the result is {"currentIndex": 1, "tabs": {"0": "…", "1": "…"}}. Before the bar
// exists, the index is -1 and the object is empty.
JSONNode tabTexts() {
    const ApplicationBar* const bar = ApplicationBar::get();
    JSONNode json;
    json["currentIndex"] = bar ? bar->currentIndex() : -1;
    json["tabs"].makeEmptyObject();
    for (int i = 0; bar && i < bar->tabs(); ++i)
        json["tabs"][std::to_string(i)] = bar->tabText(i);
    return json;
}

// The page chooses the log: with "logPerf" the text goes to the performance log, otherwise to the
// general one. Arguments that aren't an object have no message to read, so a fixed text is logged
// instead.
void logPageEvent(Arguments arguments) {
    if (!arguments.isObject())
        Dashboard::log("unable to parse log event");
    else if (arguments["logPerf"].asBool())
        Ks::AppLog::appPerfLog(L"\tPERF: Dashboard: " + arguments["message"].asIString());
    else
        Dashboard::log(arguments["message"].asHString());
}

}  // namespace

// Binds each message name to its handler. The names are shared with the page's scripts, so a
// changed name has to change there too. Handlers without a parameter ignore what the page sends
// along, and a returned value is the answer to the page.
void MainDashboardController::addSessionMessages() {
    on("DashboardReady", this, &MainDashboardController::dashboardReady);
    on("getDashboardLocalizeStrings", &DashboardUtils::getDashboardLocalizeStrings);
    on("getDateTimeFormat", &dateTimeFormat);
    on("isAssemblyExperienceModeEnabled",
       [] { return Ks::AssemblyUtility::assemblyExperienceModeEnabled(); });
    on("waitCursor", [this](Arguments arguments) { showWaitCursor(arguments["show"].asBool(), {}); });
    on("sendEmail", [](Arguments arguments) {
        DashboardUtils::sendEmailViaDefaultApp(arguments["To"].asIString(), arguments["Subject"].asIString());
    });
    // The bar can be missing, for example early in the start. The page then gets an empty text.
    on("currentTabText",
       [] { return Ks::ToHString(ApplicationBar::get() ? ApplicationBar::get()->tabText() : L""); });
    on("getTabTexts", &tabTexts);
    on("getCommands", [] { return offeredCommands().toJson(); });
    on("run", &offeredCommands(), &PageCommandList::run);

    on("currentUserHub", &currentHubUrl);
    on("currentUserHubInfo", &currentUserHubInfo);
    on("getCurrentHubInfo", &getCurrentHubInfo);
    on("getUserHubs", &userHubs);
    on("getUserRoleInCurrentHub",
       [] { return Ks::ToHString(UserMachineSpecificOptionGroup::get()->lastUserHubUserRole()); });

    on("logDashboardEvent", &logPageEvent);
    on("dataViewIsready", [] { logTime("data view is ready to work"); });
    on("firstRenderFromCacheDone", [] { logTime("data view - first render from cache was done"); });
    on("renderFromCacheWasDisabled", [] { logTime("data view - rendering from cache was disabled"); });

    // For the tests of the page.
    on("helloWorld", [] { return HString("'hello': 'hello from Korvane'"); });
    on("setSidePanelTestAreRunning",
       [this](Arguments arguments) { testsRunning_ = arguments["value"].asBool(); });
    on("playTextScript", [](Arguments script) { DashboardUtils::playTextScript(script.asHString()); });
    on("executeTextCommandWithoutOutput", [](Arguments line) {
        return Ks::ToHString(
            Ks::TextCommandMgr::get()->executeCommandWithoutOutput(line.asIString()).message);
    });
}

// ---- designs and folders

namespace {

/// The lineage of an open design, also while its first upload is still waiting.
IString lineageOf(const Ks::Document& document) {
    return document.isCloud() ? document.lineageId() : document.lineageUrl();
}

/// What the page can't get from the service: which files are open or cached, whether any are uploaded now or
/// later, and which design is the current one.
JSONNode localState() {
    // The three lists are made empty first, so the page finds each key even if no file belongs in
    // it. The members about the current design are also present without a session, with -1, empty
    // texts and false.
    JSONNode json;
    json["online"] = Browser::get()->isOnline();
    json["hasUploads"] = CloudFileStore::get()->hasUploads();
    for (const char* list : {"open", "cached", "kept"})
        json[list].makeEmptyArray();
    for (const Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        // Documents that were opened for reference are left out, so the page doesn't mark them as
        // open.
        if (!document->openedForReference())
            json["open"].push_back(lineageOf(*document));
    }
    for (const auto& file : CloudFileStore::get()->files()) {
        json["cached"].push_back(file.lineageUrn);
        if (file.keepOffline)
            json["kept"].push_back(file.versionUrn);
    }
    const DocumentSession* const session = SessionMgr::get()->currentDocumentSession();
    json["current"] = session ? int(session->document()->sessionWideID()) : -1;
    json["currentName"] = session ? Ks::EarlierVersions::designName(*session->document()) : IString();
    // True for a design that has no file on the disk yet. Without a session it is false, so the
    // page must look at "current" to tell "no design" from "a saved design".
    json["currentIsNew"] = session && !session->document()->isOnDisk();
    json["currentLineage"] = session ? lineageOf(*session->document()) : IString();
    json["takesDesigns"] = MainDashboardController::takesDesigns();
    return json;
}

/// The path of the current folder, from the project's root folder down: [{"id", "name"}, …].
JSONNode currentPath() {
    // The ids arrive in order from the root down, and the loop keeps that order. A path without
    // ids gives an empty array.
    std::vector<HString> ids;
    Browser::get()->getcurrentPath(ids);
    JSONNode list("[]");
    for (const HString& id : ids) {
        JSONNode step;
        step["id"] = id;
        step["name"] = Browser::get()->getCachedFolderById(id)->name();
        list.push_back(step);
    }
    return list;
}

// Takes the ids in the same order in which currentPath() returns them, but as plain texts without
// names: {"path": ["root", "sub"]}.
void setCurrentPath(Arguments arguments) {
    std::vector<HString> path;
    for (const JSONRef& id : arguments["path"].children())
        path.push_back(id.asHString());
    Browser::get()->setCurrentFolderPath(path);
    // Read after the path is set, so that the project stored below belongs to the folder the page
    // has just entered. The stored project stays unchanged if there is no such folder or if its
    // group is excluded.
    const auto folder = DataPanel::currentFolder().folder;
    if (folder && !folder->group()->isExcluded())
        Browser::get()->setLastUsedProjectId(folder->projectId());
}

// Starts the conversion and returns at once. The end is reported to the function passed along,
// which hides the spinner and shows a warning if the conversion has failed.
void convertToVeltra(Arguments arguments) {
    // Captures nothing, so the completion function can keep a copy of it and use it after this
    // handler has returned.
    const auto track = [](const wchar_t* step) {
        Ks::Analytics::trackEvent(Ks::Analytics::Report(L"DashboardCreateDrawingCmd", step));
    };
    // Copied out of the arguments, because the completion needs it later to find the file whose
    // spinner it has to hide.
    const IString lineage = arguments["lineageURN"].asIString();
    track(L"start");
    const bool isNew = Ks::CloudService::convertToVeltra(
        {Ks::Store::lineageOf(arguments["versionUrn"].asHString()), arguments["parentFolderURN"].asHString(),
         arguments["fileName"].asIString()},
        [track, lineage](const Ks::Status& status) {
            track(status.isOk() ? L"done" : L"error");
            DataPanel::showSpinnerOnFileOrFolder(false, lineage);
            // A conversion that the user has cancelled is tracked as "error" like other failures,
            // but the user needs no warning about it.
            if (status.isError() && !Ks::LongWork::wasCancelled(status))
                showPageWarning(
                    localizedString("MDCreateVeltraDesignFailedExclamation", "Create Veltra Design failed!"),
                    status.toString());
        });
    // If the home tab has already started this conversion, the function above isn't called, and nothing would
    // hide the spinner.
    if (isNew)
        DataPanel::showSpinnerOnFileOrFolder(true, lineage);
}

// The whole notice is packed into the notification's id, behind a prefix. When the user clicks the
// notification, onNotificationMsgBoardAction() knows by the prefix that it came from the page and
// reads the title and description back from the rest. The controller therefore needs no list of
// the notices shown.
void displayNotification(Arguments notice) {
    const auto text = [&](const char* name) { return Ks::Strings::sanitizeName(notice[name].asIString()); };
    NotificationMsgBoard::get()->displayNotification(notice["image"].asIString(), text("title"),
                                                     text("subTitle"), text("description"),
                                                     IString(pageNoticePrefix) + notice.toIString());
}

void refreshInUseBy(Arguments arguments) {
    // The folder has to be set before the refresh, which would otherwise work with the folder that
    // was set the last time.
    Ks::CollaborationDataStore::get()->currentFolderId(DataPanel::getCurrentFolderUrn());
    Ks::ICollaborationService::get()->refresh(arguments["refreshInUseCache"].asBool());
}

void warnOnFailure(const Ks::Status& status) {
    if (status.isError())
        showPageWarning(localizedString("MDOperationFailed", "Operation failed"), status.toString());
}

/// Leaves or archives a project and then deletes its copies on this computer. Files that still wait for their
/// upload stay in the cache.
void giveUp(void (*work)(const HString&, const ProjectWorkflows::Completion&), const HString& projectId) {
    // The id is captured by value, because the completion can run after the message and its
    // arguments are gone.
    work(projectId, [projectId](const Ks::Status& status) {
        warnOnFailure(status);
        for (const auto& file : CloudFileStore::get()->files()) {
            // Nothing is deleted after a failure, since the user is then still in the project. The
            // test for an empty id matters because it would equal the id of each file that has no
            // project, and those copies would be lost.
            if (status.isOk() && !projectId.empty() && file.projectId == projectId)
                CloudFileStore::get()->removeFromCache(file.lineageUrn);
        }
    });
}

// Lets the handler return to the page before a dialog opens. The page therefore gets no result
// from the message itself. The answer to a question or confirmation follows as an event of its
// own, which the task sends.
template <class Task>
void queue(Arguments arguments) {
    Ks::Application::get()->urgentTasks()->add(new Task(arguments));
}

}  // namespace

// Binds the messages about files, folders and projects. Handlers that may open a dialog for the
// page's own texts go through queue(), while the others do their work or start it directly.
void MainDashboardController::addDocumentMessages() {
    on("getLocalState", &localState);
    on("getCurrentFolderPath", &currentPath);
    on("setCurrentFolderPath", &setCurrentPath);
    on("showInLocation",
       [](Arguments file) { DataPanel::showInLocation(file["id"].asIString(), file["name"].asIString()); });
    // The argument is the folder's id itself and not an object. The page loads the list, so other
    // parts of the program learn of it by this event.
    on("isDesignsForFolderUpdated", [](Arguments folder) {
        DashboardEvent event(folder.asIString());
        DashboardEventSource::get()->fireDesignDataUpdated(event);
    });
    on("refreshInUseBy", &refreshInUseBy);

    on("isUploading", [] { return CloudFileStore::get()->isUploading(); });
    on("isDocumentUploading",
       [](Arguments id) { return int(CloudFileStore::get()->isDocumentUploading(id.asHString())); });
    on("expandProgress", [](Arguments arguments) {
        static const std::map<HString, QTJobManagerDlg::eTab> tabs{
            {"sim", QTJobManagerDlg::kSimulationTab},
            {"generativedesign", QTJobManagerDlg::kGenerativeDesignTab},
            {"drawingautomation", QTJobManagerDlg::kDrawingAutomationTab}};
        const auto tab = tabs.find(arguments["key"].asHString());
        // A key that isn't in the table opens the tab of the uploads: "sim" leads to the
        // simulations, "upload" or a missing key to the uploads.
        if (QTJobManagerDlg* const jobs = QTJobManagerDlg::get())
            jobs->showNonModal(tab == tabs.end() ? QTJobManagerDlg::kUploadsTab : tab->second);
    });
    on("convertToVeltra", &convertToVeltra);
    on("saveCurrentDocument", [](Arguments arguments) {
        DashboardUtils::SaveCurrentDocument(arguments["name"].asHString(), arguments["folderId"].asHString());
    });
    on("canSaveCurrentDocumentAs", [] { return int(DashboardUtils::CanSaveCurrentDocumentAs()); });
    on("saveCurrentDocumentAs", [](Arguments arguments) {
        DashboardUtils::SaveCurrentDocumentAs(arguments["name"].asHString(),
                                              arguments["description"].asHString("New design."),
                                              arguments["folderId"].asHString());
    });

    // The first and third task answer with the events "deleteDesign" and "confirmationAnswer". A
    // warning has no answer.
    on("showQuestion", &queue<CreateQuestionTask>);
    on("showWarning", &queue<CreateWarningTask>);
    on("showProjectConfirmationDialog", &queue<ProjectConfirmationTask>);
    // Sent after the user has agreed, since giveUp() asks no question before it starts the work.
    on("leaveProject",
       [](Arguments project) { giveUp(ProjectWorkflows::leave, project["projectId"].asHString()); });
    on("archiveProject",
       [](Arguments project) { giveUp(ProjectWorkflows::archive, project["projectId"].asHString()); });
    on("displayNotification", &displayNotification);
}

// ---- hints about teams

namespace {

/// Null when one of the two numbers is missing.
std::optional<QPoint> pair(const JSONRef& object, const char* first = "x", const char* second = "y") {
    if (!object.exists(first) || !object.exists(second))
        return {};
    return QPoint(object[first].asInt(), object[second].asInt());
}

}  // namespace

void MainDashboardController::addHintMessages() {
    on("displayCustomToolTip", this, &MainDashboardController::displayCustomToolTip);
    // Deleting a null pointer does nothing, so the page may send this without a visible tip.
    // displayCustomToolTip() makes a new tip when it finds the member null, so the member has to
    // become null on deletion.
    on("hideCustomToolTip", [this] { delete toolTip_; });
    on("displayTeamHubPromoCoachMark", this, &MainDashboardController::displayTeamHubPromoCoachMark);
    on("displayTeamHubPromo", &TeamIntroductionDlgTask::queueOnce);
}

// The page gives the point in its own coordinates, and a message without a complete point is
// ignored. One tip is reused as long as it exists and is just moved.
void MainDashboardController::displayCustomToolTip(Arguments arguments) {
    const auto point = pair(arguments["target_data"]);
    if (!point || !browser())
        return;
    if (!toolTip_)
        toolTip_ = new QTCustomToolTip(new QTTHOToolTipContent(Theme::get()->color("raised"), 347));
    const QWidget* const page = browser()->getQWidget();
    // With the screen's usable area starting at y = 25, a tip 90 high and an anchor at y = 100,
    // the tip would start at 10, which is less than 25. It is then placed at 100 + 28 = 128 and is
    // attached by its top side.
    const QPoint anchor = page->mapToGlobal(*point);
    // Shown below the button if there is no room above it.
    const bool fitsAbove = anchor.y() - toolTip_->height() >= page->screen()->availableGeometry().top();
    const QPoint buttonHeight(0, 28);
    toolTip_->showAt(fitsAbove ? anchor : anchor + buttonHeight,
                     fitsAbove ? QTCustomToolTip::bottom : QTCustomToolTip::top, 0.5086F, 0);
}

// Returns null if a part of the geometry or the browser is missing. The result true means that the
// message was understood, whether or not the hint is shown.
std::optional<bool> MainDashboardController::displayTeamHubPromoCoachMark(Arguments arguments) {
    const JSONRef target = arguments["target_rectangle"];
    const auto targetSize = pair(target, "w", "h"), position = pair(arguments["position"]),
               size = pair(arguments["size"], "w", "h"), arrow = pair(arguments["arrow"]);
    if (!pair(target, "l", "t") || !targetSize || !position || !size || !arrow || !browser())
        return {};
    // A reference to the stored option, which is true until it is first set. Calling it without an
    // argument reads it, and calling it with one writes it.
    auto& isDue = UIInternalOptionGroup::get()->option<bool>("PeopleDisplayCoachMarkOpt", true);
    QWidget* const page = browser()->getQWidget();
    // The page is also loaded while the home tab covers it. Then there is nothing to point at.
    if (!isDue() || !page->isVisible())
        return true;
    // Cleared only once the page is visible, so a call made while it is covered leaves the hint
    // for a later one. It is cleared before the hint is shown, so a repeated message can't queue a
    // second one.
    isDue(false);
    coachMarks_ = new QTCoachMarkContainer(page->window());
    // The container outlives this method and is deleted after it has finished. deleteLater() waits
    // for the event loop, so the container isn't destroyed while it is still emitting its signal.
    QObject::connect(coachMarks_, &QDialog::finished, coachMarks_, &QObject::deleteLater);
    coachMarks_->addCoachMark(
        {.target = QRect(page->mapToGlobal(*position), QSize(targetSize->x(), targetSize->y())),
         .title = localizedQString("TeamHubOnboardingCoachMarkTitle", "Ready for Team!"),
         .content =
             localizedQString("TeamHubOnboardingCoachMarkMessage",
                              "A Team hub associates people, projects, and data. A project is a unique "
                              "location where a team keeps all related information in one shared place."),
         .size = QSize(size->x(), size->y()),
         .offset = *arrow,
         .direction = CoachMarkStep::left,
         .corner = CoachMarkStep::rightEdge});
    // Not shown here, because a dialog may be open. The task waits until that is closed.
    Ks::Application::get()->tasks()->add(new CoachMarkTask(coachMarks_));
    return true;
}

}  // namespace Ku::Commands
