/*
 * Answers the messages that the page of the home tab sends about files, folders, recent files and
 * samples. The constructors register the functions for these messages with page.on() or
 * acknowledge(). Some functions return their answer at once, while lists that take longer are
 * requested with a callback and reach the page later as events. Callbacks that use the page are
 * wrapped in page_.guarded(). The handlers share page_.pageState, which holds the open folder, the
 * last upload folder and the scope with the hub.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

using namespace Ks::CloudBrowser;
using HomeTabUtility::objectWith;

namespace {

void logContentTiming(const Ks::HString& workflow) {
    HomeTabUtility::logTiming(workflow, HomeTabUtility::contentPanel);
}

Ks::JSONNode handleIsValidFileVersion(const Ks::JSONNode& arguments) {
    if (!arguments.exists("fileUri"))
        return Ks::JSONNode();
    const Ks::HString uri = arguments["fileUri"].asHString();
    // Versions up to the newest one are valid: with a tip version of 5, the address of version 3
    // or 5 passes and that of version 6 doesn't. An unknown or trashed file gives false, whereas a
    // message without an address gets an empty node.
    const auto file = Browser::get()->getFileById(uri);
    return objectWith("isValidFileVersion", file && !file->record()->trashed &&
                                                Ks::Store::numberOfVersion(uri) <= file->tipVersion());
}

Ks::JSONNode handleGetMileStones(const Ks::JSONNode& arguments) {
    logContentTiming("Get Milestones Workflow - Start");
    const Ks::JSONNode milestones;
    // An id without a milestone gets no entry, so the answer for three ids may have only two keys.
    for (const Ks::JSONRef& id : arguments["ids"].children()) {
        if (const auto milestone = latestMilestone(id.asHString()))
            milestones[id.asHString()] = *milestone;
    }
    logContentTiming("Get Milestones Workflow - End");
    return milestones;
}

void handleOpenItemQuery(const Ks::JSONNode& arguments) {
    CommandContext context(CommandContext::newFile);
    for (const char* name : {"fileUri", "extUrn"})
        context.addArgument(name, arguments[name].asIString());
    // The command only checks whether this argument exists, so false is not passed.
    if (arguments["loadOffline"].asBool())
        context.addArgument("loadOffline", 1);
    CommandMgr::getActiveCommandManager(-1)->executeCommand(L"CyclonOpenAttachmentCommand", context);
}

void handleCacheItems(const Ks::JSONNode& items) {
    auto context = CommandContext::activeContext(CommandContext::programCode);
    CommandMgr::get()->executeCommand(L"CloudStatusCommand", context);
    Aggregator::get()->openTicket(
        "cacheItems", items.stringify(),
        [](const Ks::HString&, const Ks::HString&, bool complete, bool, bool failed) {
            // Tested before complete, so a ticket that ends with both flags is logged as a
            // failure. Calls with neither flag are ignored.
            if (failed)
                Ks::appLog(Ks::LogType::warning, "HomeTab::cacheItems - Caching failed");
            else if (complete)
                Ks::appLog(Ks::LogType::information, "HomeTab::cacheItems - Caching completed successfully");
        });
}

Ks::JSONNode handleMyVeltraData() {
    Ks::IString name;
    Ks::BaseAuth::globalInstance()->getUserName(name);
    const Ks::JSONNode user = objectWith("name", name);
    HomeTabUtility::describeUserIntent(user);
    // The configuration is optional. If the file is missing or isn't valid JSON, the answer has no
    // such key; only the second case is logged.
    if (const Ks::Resource* file = Resources::FirstLaunchConfiguration(); file->exists()) {
        if (const Ks::JSONNode configuration(file->asHString()); configuration.isValid())
            user["configuration"] = configuration;
        else
            Ks::appLog(Ks::LogType::error, "myVeltraUserData::initialize failed");
    }
    return user;
}

}  // namespace

// ---- files and folders

FileFolderEventHandler::FileFolderEventHandler(HomeTabPage& page) : IHomeTabEventHandlersBase(page) {
    page.on("openSearchedFiles", [this](const Ks::JSONNode& arguments) {
        if (arguments.exists("fileUri"))
            page_.searchedFilesBeingOpened.push_back(arguments["fileUri"].asHString());
    });
    page.on("isValidFileVersion", handleIsValidFileVersion);
    page.on("getQueuedFiles", this, &FileFolderEventHandler::handleGetQueuedFiles);
    page.on("getMileStones", handleGetMileStones);
    page.on("openItemQuery", handleOpenItemQuery);
    page.on("getMilestoneStrings", [] { return HomeTabSchemas::getMilestoneLocalizedStrings(); });
    page.on("getPIMProperties", [] { return HomeTabSchemas::getHubPIMProperties(); });
    page.on("cacheItems", handleCacheItems);
    page.on("setLastUploadFolder", [this](const Ks::JSONNode& arguments) {
        // A message without the key leaves the earlier folder in place.
        if (arguments.exists("folderurn"))
            page_.pageState["lastUploadFolderUrn"] = arguments["folderurn"].asHString();
    });
}

/// With this message the page also tells which folder it shows.
Ks::HString FileFolderEventHandler::handleGetQueuedFiles(const Ks::JSONNode& arguments) {
    // An incomplete message changes nothing, so that the urn and the id aren't taken from
    // different folders.
    if (!arguments.exists("folderurn") || !arguments.exists("id"))
        return {};
    const Ks::HString folder = arguments["folderurn"].asHString();
    page_.pageState["currentOpenFolderUrn"] = folder;
    page_.pageState["currentOpenFolderId"] = arguments["id"].asHString();
    // The folder is remembered in either case; only the list is left out for a details page or
    // when offline.
    return arguments["isDetailsPageOrOffline"].asBool() ? Ks::HString() : page_.getQueuedFilesJson(folder);
}

// ---- recent files

RecentsEventHandler::RecentsEventHandler(HomeTabPage& page)
    : IHomeTabEventHandlersBase(page), CDERecentController(page) {
    page.on("getRecentFileData", this, &RecentsEventHandler::handleGetRecentFileData);
    // The list itself comes later, with the event that is named here.
    acknowledge("getRecentSearchFiles", [this] { handleGetRecentFiles("RecentSearchDataLoaded"); });
    page.on("removeItemFromRecent", this, &RecentsEventHandler::handleRemoveItemFromRecent);
    // The connection is checked at each request and not when the handler is created, so the schema
    // follows a change between online and offline.
    page.on("getRecentsTableSchema",
            [this] { return HomeTabSchemas::getRecentsTableSchema(workingOnline()); });
    page.on("getRecentFilterSchema", [] { return HomeTabSchemas::getRecentFilterSchema(); });
}

void RecentsEventHandler::handleGetRecentFiles(const Ks::HString& event) {
    // If the page still shows another hub, it must not get the files of the current one.
    const Ks::HString hubId = Browser::get()->currentHubId();
    // The current id is also the default value, so a page that hasn't stored a hub yet passes the
    // test. On a mismatch the page gets an event without data whose last flag means failed.
    if (page_.pageState["udaScopeObject"]["hubId"].asHString(hubId) != hubId)
        return page_.sendJSEvent(event, "", false, false, true);

    logContentTiming("Recent Data Loading - START");
    // May be called several times for one request, and the page gets each portion. The event name
    // is copied into the lambda, since the callback can run after this method has returned.
    const auto deliver = [this, event](const Ks::HString&, const Ks::HString& data, bool complete,
                                       bool partial, bool failed) {
        logContentTiming("Recent Data Loading - PROGRESSING");
        page_.sendJSEvent(event, data, complete, partial, failed);
        // Only a complete list leads to the subscriptions. A failure without this flag has already
        // reached the page by now.
        if (!complete)
            return;
        for (const auto& project : Browser::get()->getGroupsFromTenant(Browser::get()->currentTenant()))
            subscribeToProjectNotifications(*project);
        Ks::appLog(Ks::LogType::information, "Hometab Workflows :: Selworth :: Recent List received.");
        logContentTiming("Recent Data Loading - END");
    };
    requestRecentFiles("Hometab Workflows", page_.guarded(deliver));
}

Ks::HString RecentsEventHandler::handleRemoveItemFromRecent(const Ks::JSONNode& arguments) {
    logContentTiming("Remove from Recents Workflow - Start");
    // The method returns without waiting for the outcome. The page hears of the removal again only
    // if it fails, and then through the event RecentDataLoaded.
    Aggregator::get()->openTicket(
        "remove_item_from_recent", arguments.stringify(),
        page_.guarded([this](const Ks::HString&, const Ks::HString& data, bool, bool, bool failed) {
            logContentTiming("Remove from Recents Workflow - End");
            if (!failed)
                return;
            // Some of the files may have been removed before the failure, so the page gets the list again.
            Ks::appLog(Ks::LogType::warning, "HomeTab::removeItemFromRecent failed: " + data);
            handleGetRecentFiles("RecentDataLoaded");
        }));
    return PageMessages::textOf(arguments);
}

Ks::JSONNode RecentsEventHandler::handleGetRecentFileData(const Ks::JSONNode& lineage) {
    // For an unknown or trashed file the page gets an empty answer and no event.
    const auto file = Browser::get()->getFileById(PageMessages::textOf(lineage), true);
    if (!file || file->record()->trashed)
        return Ks::JSONNode();
    // A file without a project or hub still gets an answer, with an empty server.
    const auto project = file->group();
    const auto hub = project ? project->tenant() : nullptr;
    const Ks::HString server = hub ? hub->hubUrl() : Ks::HString();

    const Ks::JSONNode data = objectWith("projectId", file->projectId());
    data["url"] = file->webUrl();
    data["mimeType"] = file->mimeType();
    data["fileType"] = fileTypeOf(file->extension());
    data["fileVersionUrn"] = file->tipVersionUrn();
    data["loquoServer"] = server;
    if (const auto folder = file->parent())
        addAccessFields(data, *folder);

    // Repeats values of the answer under the names that this event uses: url is punchOutUrl here,
    // and fileVersionUrn is versionUrn. A change to one of the two usually concerns the other.
    const Ks::JSONNode event = objectWith("lineageUrn", file->lineageUrn());
    event["projectId"] = file->projectId();
    event["punchOutUrl"] = file->webUrl();
    event["mimeType"] = file->mimeType();
    event["versionUrn"] = file->tipVersionUrn();
    event["loquoServer"] = server;
    page_.send("RecentFileDataUpdated", event);

    const Ks::JSONNode answer = objectWith("fileData", data);
    answer["singleFileData"] = true;
    return answer;
}

// ---- samples

SamplesEventHandler::SamplesEventHandler(HomeTabPage& page) : IHomeTabEventHandlersBase(page) {
    page.on("myVeltraData", handleMyVeltraData);
    // One text names both the message and the ticket. The lambdas keep bare pointers to the texts
    // and run after the constructor has ended, so callers must pass string literals or texts that
    // live as long.
    const auto relay = [this](const char* ticket, const char* event) {
        acknowledge(ticket, [this, ticket, event](const Ks::JSONNode& arguments) {
            Aggregator::get()->openTicket(
                ticket, arguments.stringify(),
                page_.guarded([this, event](const Ks::HString&, const Ks::HString& data, bool complete,
                                            bool partial, bool failed) {
                    // Unlike recent files, samples are not delivered in portions: other calls are
                    // dropped, and the page hears only of the end or a failure.
                    if (complete || failed)
                        page_.sendJSEvent(event, data, complete, partial, failed);
                }));
        });
    };
    relay("get_samples_projects_list", "SAMPLES_PROJECTS_FETCHED");
    relay("get_samples_folder_content", "SAMPLES_FOLDER_CONTENT_FETCHED");
}

}  // namespace Ku::Commands
