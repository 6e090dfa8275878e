#include "Platform/Data/Cloud/Tickets.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"

#include <QtCore/QCollator>

#include <set>

namespace Ks::CloudBrowser {

namespace {

LocalService& service() {
    return *LocalService::get();
}

std::vector<Store::Project> projects(bool samples) {
    auto projects = service().projects(Browser::get()->currentHubId());
    std::erase_if(projects, [&](const Store::Project& project) {
        return project.archived || project.isSample() != samples;
    });
    return projects;
}

/// Puts files that wait for their upload before the stored ones. A file in both lists is listed only once,
/// and a design that is being converted only as the configured design.
template <class Item>
std::vector<Store::Recent> withWaiting(std::vector<Store::Recent> waiting, std::vector<Item> stored) {
    std::set<HString> ids;
    for (const Store::Recent& item : waiting)
        ids.insert(item.id);
    waiting.reserve(waiting.size() + stored.size());
    for (Item& item : stored) {
        if (!ids.contains(item.id))
            waiting.emplace_back(std::move(item));
    }
    std::erase_if(waiting, [](const Store::Recent& item) {
        return CloudService::CloudFileStore::get()->isBeingConverted(item.id);
    });
    return waiting;
}

/// Returns the files that the user has opened. Offline this list is complete, but the data of each file are
/// the last known ones: what others have deleted since is still listed.
std::vector<Store::Recent> recents() {
    const bool isOnline = Browser::get()->isOnline();
    auto opened = [&] {
        const LastKnownData everything(false);
        return service().recents(std::numeric_limits<int>::max(), !isOnline);
    }();
    if (isOnline)
        return opened;
    std::erase_if(opened, [](Store::Recent& recent) {
        if (const auto known = service().item(recent.id))
            static_cast<Store::Item&>(recent) = *known;
        return recent.trashed;
    });
    return opened;
}

Status recentItems(const JSONRef&, const JSONRef& answer) {
    std::set<HString> inThisHub;
    for (const Store::Project& project : service().projects(Browser::get()->currentHubId())) {
        if (!project.archived)
            inThisHub.insert(project.id);
    }
    auto uploads = CloudService::CloudFileStore::get()->queuedSaves();
    std::erase_if(uploads, [](const auto& upload) { return !upload.arguments["recent"].asBool(); });
    auto files = withWaiting(arrivingItems(uploads), recents());
    std::erase_if(files, [&](const Store::Item& item) { return !inThisHub.contains(item.projectId); });
    // The list is shortened only now, since the newest files may have belonged to other teams.
    constexpr std::size_t most = 1000;
    files.resize(std::min(files.size(), most));
    Rows rows;
    listAsText(answer["files"], files, [&](const auto& row, const Store::Recent& recent) {
        rows.file(row, recent);
        row["lastOpenedDate"] = recent.opened;
    });
    return {};
}

/// Keeps only the first `count` files by name. Returns whether any were removed. Names are sorted as in the
/// pages: "Part 2" before "Part 10".
bool keepFirstByName(std::vector<Store::Recent>& files, int count) {
    if (count <= 0 || std::ssize(files) <= count)
        return false;
    QCollator order{QLocale(toQString(BootstrapOptionGroup::get()->userLanguage()))};
    order.setNumericMode(true);
    order.setCaseSensitivity(Qt::CaseInsensitive);
    std::vector<std::pair<QString, Store::Recent*>> names;
    for (Store::Recent& file : files)
        names.emplace_back(QString::fromStdString(file.name), &file);
    std::ranges::nth_element(names, names.begin() + count, [&](const auto& a, const auto& b) {
        return order.compare(a.first, b.first) < 0;
    });
    std::vector<Store::Recent> first;
    for (int i = 0; i < count; ++i)
        first.push_back(std::move(*names[std::size_t(i)].second));
    files = std::move(first);
    return true;
}

/// Answers with the content of a folder. "first" limits the number of files, so that a page can show them
/// while it waits for the complete list.
Status folderContent(const JSONRef& args, const JSONRef& answer) {
    HString id = idIn(args);
    if (const auto project = service().project(id))
        id = project->rootFolderId;
    if (const Status status = checkFolder(id); status.isError())
        return status;
    Rows rows;
    rows.folder(answer["folder"], service().folder(id).value_or(Store::Folder()));
    list(answer["folders"], service().folders(id),
         [&](const JSONRef& row, const auto& each) { rows.folder(row, each); });
    auto files = withWaiting(arrivingItems(uploadsOfNewFiles(id)), service().items(id));
    if (keepFirstByName(files, args["first"].asInt()))
        answer["isPartial"] = true;
    listAsText(answer["files"], files, [&](const auto& row, const auto& each) { rows.file(row, each); });
    return {};
}

/// Answers with the projects. With "archived", the list includes archived projects.
Status projectList(const JSONRef& args, const JSONRef& answer) {
    auto found = projects(false);
    if (args["archived"].asBool())
        std::ranges::move(Store::archivedProjects(Browser::get()->currentHubId()), std::back_inserter(found));
    Rows rows;
    list(answer["projects"], found, [&](const JSONRef& row, const auto& each) { rows.project(row, each); });
    return {};
}

}  // namespace

std::vector<Store::Project> samples() {
    const auto read = [](const Option<IString>& option) {
        IString value = option();
        ApplicationOptions::tryGet(ToIString(option.id()), value);
        return ToHString(value);
    };
    const HString folder = read(CloudOptionGroup::get()->liveDataUrnKey);
    if (folder.empty())
        return projects(true);
    auto found = service().projects(read(CloudOptionGroup::get()->liveDataHubKey));
    std::erase_if(found, [&](const Store::Project& project) { return project.rootFolderId != folder; });
    return found;
}

namespace {

Status sampleProjects(const JSONRef&, const JSONRef& answer) {
    Rows rows;
    list(answer["projects"], samples(), [&](const JSONRef& row, const auto& each) {
        rows.project(row, each);
        row["description"] = StringTable::getLocalizedString("LocalService", "SamplesDescription",
                                                             "Designs to look at, and to copy for a start.");
    });
    return {};
}

Status searchItems(const JSONRef& args, const JSONRef& answer) {
    Rows rows;
    listAsText(answer["files"], service().search(Browser::get()->currentHubId(), args["text"].asHString()),
               [&](const auto& row, const auto& each) { rows.file(row, each); });
    return {};
}

Status lastUsedProject(const JSONRef& args, const JSONRef& answer) {
    if (args["op"].asHString() == "store")
        Browser::get()->setLastUsedProjectId(args["lastUsedProject"].asHString());
    answer["lastUsedProject"] = Browser::get()->getLastUsedProjectId();
    return {};
}

Status createProject(const JSONRef& args, const JSONRef& answer) {
    Store::Project project;
    const Status status =
        service().createProject(args["hubId"].asHString(), args["name"].asHString(), project);
    answer["id"] = project.id;
    answer["name"] = project.name;
    if (status.isError()) {
        const JSONNode failure;
        failure["name"] = args["name"].asHString();
        failure["error_reason"] = status.toString();
        Aggregator::get()->sendJSEvent("project_creation_error", failure.stringify());
    }
    return status;
}

/// Sets up a team for the user. He needs only one, so the answer is his own team if he has one already.
Status createHub(const JSONRef& args, const JSONRef& answer) {
    const auto hubs = service().hubs();
    const auto own = std::ranges::find_if(hubs, [](const Store::Hub& hub) {
        return !hub.isPersonal() && hub.status == "Active" && hub.ownerId == service().currentUserId();
    });
    Store::Hub hub = own == hubs.end() ? Store::Hub() : *own;
    const Status status = own == hubs.end() ? Store::createHub(args, hub) : Status();
    answer["id"] = hub.id;
    answer["url"] = hub.url();
    return status;
}

Status createFolder(const JSONRef& args, const JSONRef& answer) {
    Store::Folder folder;
    const Status status =
        service().createFolder(args["parentId"].asHString(), args["name"].asHString(), folder);
    answer["id"] = folder.id;
    return status;
}

Status rename(const JSONRef& args, const JSONRef&) {
    const HString id = idIn(args), name = args["name"].asHString();
    if (Store::isFolderId(id))
        return service().renameFolder(id, name);
    if (!Store::isLineageId(id))
        return service().renameProject(id, name);
    const Status status = service().renameItem(id, name);
    if (status.isOk()) {
        const JSONNode response;
        response["data"]["id"] = id;
        response["data"]["status"] = "renamed";
        AggregatorEvent event("AGG_RESPONSE", response.stringify());
        AggregatorEventSource::get()->fireAggregatorEvent(event);
    }
    return status;
}

/// The arguments are {"hubId", "emails": […], "role"}. The answer lists the addresses that were "invited"
/// into the hub, and those that "failed", with a "message".
Status inviteMembers(const JSONRef& args, const JSONRef& answer) {
    Store::Invitation invitation;
    invitation.hubId = args["hubId"].asHString();
    for (const auto role : {Store::Role::reader, Store::Role::viewer, Store::Role::administrator}) {
        if (args["role"].asHString() == Store::roleName(role))
            invitation.role = role;
    }
    answer["invited"].makeEmptyArray();
    answer["failed"].makeEmptyArray();
    for (const JSONRef& email : args["emails"].children()) {
        invitation.email = toQString(email.asHString()).trimmed().toStdString();
        const Status status = service().invite(invitation);
        if (status.isOk()) {
            answer["invited"].push_back(invitation.email);
            continue;
        }
        const JSONNode refusal;
        refusal["email"] = invitation.email;
        refusal["message"] = status.toString();
        answer["failed"].push_back(refusal);
    }
    if (args["emails"].size() > 0)
        return {};
    return StatusCode::makeError(
        StringTable::getLocalizedString("LocalService", "NoEmail", "Enter a complete e-mail address."));
}

/// Whether the folder is one of these, or in one of them.
bool isInside(const HString& folderId, const std::vector<HString>& ids) {
    for (auto folder = service().folder(folderId); folder; folder = service().folder(folder->parentId)) {
        if (std::ranges::count(ids, folder->id) > 0)
            return true;
    }
    return false;
}

/// Counts the open designs among these files and folders: "here" in this program, and "elsewhere" by other
/// users, once for each of them. Empty when none is open.
JSONNode usesOf(const std::vector<HString>& ids) {
    const auto isAmong = [&](const HString& id) {
        const auto item = service().item(id);
        // A configuration is deleted together with its configured design.
        return item && (std::ranges::count(ids, id) > 0 ||
                        std::ranges::count(ids, Store::designOfConfigurations(item->folderId)) > 0 ||
                        isInside(item->folderId, ids));
    };
    const auto here = std::ranges::count_if(Utility::shownDocuments(), [&](const Document* document) {
        return isAmong(ToHString(document->lineageUrl()));
    });

    // Users who have reserved a design are added, since they usually have it open.
    std::set<std::pair<HString, HString>> elsewhere;
    const auto add = [&](const auto& use) {
        if (use.userId != service().currentUserId() && isAmong(use.itemId))
            elsewhere.emplace(use.itemId, use.userId);
    };
    std::ranges::for_each(service().uses(), add);
    std::ranges::for_each(service().reservations(), add);

    const JSONNode open;
    if (here > 0 || !elsewhere.empty()) {
        open["here"] = int(here);
        open["elsewhere"] = int(elsewhere.size());
    }
    return open;
}

/// Returns the items for the question whether to delete them: [{"name", "isFolder"}, …].
HString describe(const AggregatorUIHelperInterface::Files& files,
                 const AggregatorUIHelperInterface::Folders& folders) {
    const JSONNode items("[]");
    const auto add = [&](const auto& item, bool isFolder) {
        const JSONNode row;
        row["name"] = item->name();
        row["isFolder"] = isFolder;
        items.push_back(row);
    };
    for (const auto& file : files)
        add(file, false);
    for (const auto& folder : folders)
        add(folder, true);
    return items.stringify();
}

/// The items that a request wants to delete.
struct ItemsToDelete {
    AggregatorUIHelperInterface::Files files;
    AggregatorUIHelperInterface::Folders folders;
    std::vector<HString> ids;
    /// The number of files that other designs refer to.
    int referenced = 0;
    std::optional<FileOperation> deletion;
};

/// Finds the items of a request, and how many of them other designs refer to, even if these designs are only
/// on this computer yet. This can take long, so the user can cancel it; then it returns false.
bool lookUp(const JSONRef& args, ItemsToDelete& items) {
    const IString title =
        StringTable::getLocalizedString("KsData", "CheckingReferences", "Checking the referenced designs");
    const bool goesOn = LongWork::run(title, [&](const Progress& progress) {
        for (const JSONRef& item : itemsIn(args)) {
            if (progress.isCancelled())
                return;
            const HString id = idIn(item);
            if (const auto folder = Store::isFolderId(id) ? Browser::get()->getCachedFolderById(id) : nullptr)
                items.folders.push_back(folder);
            if (const auto file = Store::isLineageId(id) ? Browser::get()->getFileById(id) : nullptr) {
                items.referenced += !file->usedBy().empty();
                items.files.push_back(file);
            }
            items.ids.push_back(id);
        }
        items.deletion.emplace(FileOperation::remove, items.ids);
    });
    // The project doesn't know what is used only by designs whose last save hasn't arrived there.
    if (goesOn && items.referenced == 0)
        items.referenced = int(std::ranges::count_if(
            items.files, [](const auto& file) { return CloudService::isUsed(file->lineageUrn()); }));
    return goesOn;
}

/// Whether an upload is on its way that would bring back one of these items after it was deleted.
bool isArriving(const std::vector<HString>& ids) {
    const auto& store = *CloudService::CloudFileStore::get();
    return std::ranges::any_of(store.getAllQueuedFiles(), [&](const CloudService::QueueItem& save) {
        return store.isLineageUploading(save.lineageUrn) &&
               (std::ranges::count(ids, save.lineageUrn) > 0 || isInside(CloudService::folderOf(save), ids));
    });
}

/// Returns an error if an item can't be deleted now.
Status checkDeletion(const ItemsToDelete& items) {
    // One of the ids is unknown, for example because a design waits for its first upload.
    if (items.files.size() + items.folders.size() < items.ids.size())
        return StatusCode::makeError(
            StringTable::getLocalizedString("LocalService", "NotDeleted",
                                            "Nothing was deleted: an item has not been uploaded yet, or no "
                                            "longer exists."),
            "NOT_FOUND");
    if (isArriving(items.ids))
        return StatusCode::makeError(StringTable::getLocalizedString(
            "LocalService", "NotDeletedUploading",
            "Nothing was deleted: an item is still being uploaded. Try again when it is done."));
    return {};
}

bool askToDelete(const ItemsToDelete& items) {
    auto& questions = *Aggregator::get()->getUIHelperInterface();
    // If the service answers slowly, it isn't known whether the items are referenced.
    const int references = items.referenced > 0 ? 1 : service().answersAtOnce("references") ? 0 : -1;
    return Utility::DeleteWithReference::enabled()
               ? questions.confirmMoveToTrash(references, items.files, items.folders)
               : questions.confirmDelete(describe(items.files, items.folders), false);
}

/// Deletes either all items or none, since an error message doesn't tell which ones were deleted.
Status moveToTrash(const std::vector<HString>& ids) {
    Status status;
    const IString title = StringTable::getLocalizedString("LocalService", "Deleting", "Deleting");
    LongWork::run(title, [&](const Progress& progress) {
        status = service().atomically([&] {
            Status trashed;
            for (const HString& id : ids) {
                if (progress.isCancelled())
                    return LongWork::cancelled();
                trashed += Store::isFolderId(id) ? service().trashFolder(id) : service().trashItem(id);
            }
            return trashed;
        });
    });
    return status;
}

/// Moves items to the trash. Asks the user first, unless the request is "confirmed". With "unlessInUse",
/// nothing is deleted if an item is in use, and the answer tells who or what is "using" the items.
Status deleteItems(const JSONRef& args, const JSONRef& answer) {
    const bool isConfirmed = args["confirmed"].asBool();
    // A user can try again, but not a script. The project doesn't know a new design before it has arrived.
    if (isConfirmed) {
        std::vector<HString> ids;
        std::ranges::transform(itemsIn(args), std::back_inserter(ids), idIn);
        waitUnlessClosing([&] { return !isArriving(ids); });
    }
    ItemsToDelete items;
    if (!lookUp(args, items)) {
        answer["canceled"] = true;
        return {};
    }
    if (Status status = checkDeletion(items); status.isError())
        return status;
    if (args["unlessInUse"].asBool()) {
        const JSONNode uses = usesOf(items.ids);
        if (items.referenced > 0 && !Utility::DeleteWithReference::enabled())
            uses["referenced"] = items.referenced;
        if (uses.objectSize() > 0) {
            answer["using"] = uses;
            // A recorded request is "confirmed". Its replay gets an error, since nobody reads the answer.
            return isConfirmed ? StatusCode::makeError(StringTable::getLocalizedString(
                                                           "LocalService", "NotDeletedInUse",
                                                           "Nothing was deleted: an item is in use."),
                                                       "IN_USE")
                               : Status();
        }
    }
    const auto cancel = [&] {
        items.deletion->cancel();
        answer["canceled"] = true;
        return Status();
    };
    if (!isConfirmed && !askToDelete(items))
        return cancel();
    items.deletion->begin();
    const Status status = moveToTrash(items.ids);
    if (LongWork::wasCancelled(status))
        return cancel();
    items.deletion->end(status);
    return status;
}

AggregatorUIHelperInterface& application() {
    return *Aggregator::get()->getUIHelperInterface();
}

/// Answers with the "value" of a page's option "name", which is stored with the user's preferences. If the
/// request has a "value", it is stored first.
Status pageOption(const JSONRef& args, const JSONRef& answer) {
    const HString name = "Page" + args["name"].asHString();
    if (args["value"].isString())
        application().setOptionValue(name, args["value"].asIString());
    if (IString value; application().getOptionValue(name, value))
        answer["value"] = value;
    return {};
}

Status commandState(const JSONRef& args, const JSONRef& answer) {
    if (HString state; application().getCommandState(args["id"].asHString(), state))
        answer["state"] = JSONNode(state);
    return {};
}

}  // namespace

HString idIn(const JSONRef& args) {
    for (const char* key :
         {"id", "projectId", "projectID", "folderId", "folderUrn", "lineageUrn", "fileId"}) {
        if (args[key].isString())
            return args[key].asHString();
    }
    return args.isString() ? args.asHString() : HString();
}

std::vector<JSONRef> itemsIn(const JSONRef& args) {
    if (args.isArray())
        return args.children();
    return args["items"].isArray() ? args["items"].children() : std::vector<JSONRef>{args};
}

Status checkFolder(const HString& id) {
    if (!service().folder(id))
        return StatusCode::makeError(
            StringTable::getLocalizedString("LocalService", "FolderNotFound",
                                            "This folder no longer exists. Choose another one."),
            "NOT_FOUND");
    if (service().role(id) == Store::Role::none)
        return StatusCode::makeError(
            StringTable::getLocalizedString("LocalService", "FolderClosed",
                                            "You have no access to this folder. Ask an administrator of its "
                                            "project for it."),
            "NO_PERMISSION");
    return {};
}

Status requireOnline() {
    if (Browser::get()->isOnline())
        return {};
    return StatusCode::makeError(
        StringTable::getLocalizedString("LocalService", "Offline",
                                        "You are working offline. Go online, then try again."),
        Network::EC::eOfflineState);
}

Aggregator::Ticket onlineOnly(Aggregator::Ticket ticket) {
    return [ticket = std::move(ticket)](const JSONRef& args, const JSONRef& answer) {
        const Status status = requireOnline();
        return status.isOk() ? ticket(args, answer) : status;
    };
}

void announceFile(const HString& id, const HString& folderUrn) {
    const JSONNode data;
    data["id"] = id;
    data["parentId"] = folderUrn;
    data["status"] = "changed";
    Aggregator::get()->sendJSEvent("file_update", data.stringify());
}

void registerStoreTickets(Aggregator& aggregator) {
    const auto each = [](Status (LocalService::*change)(const HString&)) {
        return [change](const JSONRef& args, const JSONRef&) {
            Status status;
            for (const JSONRef& item : itemsIn(args))
                status += (service().*change)(idIn(item));
            return status;
        };
    };
    const std::map<HString, Aggregator::Ticket> tickets = {
        {"get_recent_items", recentItems},
        {"remove_item_from_recent", each(&LocalService::removeRecent)},
        {"get_projects_list", projectList},
        {"get_folder_content", folderContent},
        {"get_samples_projects_list", sampleProjects},
        {"get_samples_folder_content", folderContent},
        {"search_items", searchItems},
        {"last_used_project", lastUsedProject},
        {"create_project", onlineOnly(createProject)},
        {"create_teamhub", onlineOnly(createHub)},
        {"create_folder", onlineOnly(createFolder)},
        {"rename_item", onlineOnly(rename)},
        {"invite_members", onlineOnly(inviteMembers)},
        {"restore_items", onlineOnly([](const JSONRef& args, const JSONRef&) {
             return service().atomically([&] {
                 Status restored;
                 for (const JSONRef& item : itemsIn(args))
                     restored += Store::restore(idIn(item));
                 return restored;
             });
         })},
        {"deactivate_project", onlineOnly([](const JSONRef& args, const JSONRef&) {
             return service().archiveProject(idIn(args));
         })},
    };
    for (const auto& [name, ticket] : tickets)
        aggregator.registerTicket(name, ticket);
    aggregator.registerTicket("delete_items", onlineOnly(deleteItems), true);
    aggregator.registerTicket("page_option", pageOption, true);
    aggregator.registerTicket("get_command_state", commandState, true);
    aggregator.registerTicket(
        "switch_to_online",
        [](const JSONRef&, const JSONRef&) { return application().switchToOnline(), Status(); }, true);
    registerOfflineItems(aggregator);
}

}  // namespace Ks::CloudBrowser
