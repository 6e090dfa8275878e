#include "Platform/Data/Cloud/Tickets.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::CloudBrowser {

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// Writes what pages show of projects, folders and files. Names of people and places are looked up once a
/// list.
class Rows {
public:
    void project(const JSONRef& row, const Store::Project& project) {
        row["id"] = project.id;
        row["type"] = "Project";
        row["name"] = project.name;
        row["kind"] = project.kind;
        row["hubId"] = project.hubId;
        row["rootFolderUrn"] = project.rootFolderId;
        row["ownerId"] = project.ownerId;
        row["ownerFullName"] = person(project.ownerId);
        row["lastModifiedTime"] = project.modified;
        row["permission"] = permission(project.id);
        row["isArchived"] = project.archived;
    }

    void folder(const JSONRef& row, const Store::Folder& folder) {
        row["id"] = folder.id;
        row["type"] = "Folder";
        row["isFolder"] = true;
        row["name"] = folder.name;
        row["parentId"] = folder.parentId;
        row["projectId"] = folder.projectId;
        row["createdBy"] = person(folder.createdBy);
        row["lastModifiedTime"] = folder.modified;
        row["permission"] = permission(folder.id);
    }

    void file(const JSONRef& row, const Store::Item& item) {
        row["id"] = item.id;
        row["versionUrn"] = item.tipVersionId();
        row["type"] = "File";
        row["isFolder"] = false;
        row["name"] = item.name;
        row["extension"] = item.extension;
        row["mimeType"] = item.mimeType;
        row["subType"] = item.subType;
        row["parentId"] = item.folderId;
        row["projectId"] = item.projectId;
        row["location"] = location(item.folderId);
        row["version"] = item.tipVersion;
        row["milestoneStatus"] = item.milestone.empty() ? "" : "MILESTONE";
        row["size"] = item.size;
        row["createdBy"] = person(item.createdBy);
        row["ownerFullName"] = person(item.createdBy);
        row["lastModifiedBy"] = person(item.modifiedBy);
        row["lastModifiedTime"] = item.modified;
        row["lastModifiedDate"] = item.modified;
        row["permission"] = permission(item.folderId);
    }

private:
    template <class Make>
    static const HString& known(std::map<HString, HString>& texts, const HString& id, Make&& make) {
        const auto [found, isNew] = texts.try_emplace(id);
        if (isNew)
            found->second = make();
        return found->second;
    }
    const HString& person(const HString& id) {
        return known(people_, id, [&] {
            const auto user = service().user(id);
            return user ? user->name() : HString();
        });
    }
    const HString& permission(const HString& placeId) {
        return known(permissions_, placeId, [&] { return Store::roleName(service().role(placeId)); });
    }
    const HString& location(const HString& folderId) {
        return known(locations_, folderId, [&] {
            const auto folder = service().folder(folderId);
            if (!folder)
                return HString();
            return folder->parentId.empty() ? folder->name
                                            : location(folder->parentId) + " > " + folder->name;
        });
    }

    std::map<HString, HString> people_, permissions_, locations_;
};

template <class Records, class Write>
void list(const JSONRef& place, const Records& records, Write&& write) {
    place.makeEmptyArray();
    for (const auto& record : records) {
        place.push_back(nullptr);
        write(place[place.size() - 1], record);
    }
}

/// The id that a request names, under one of the names that pages use.
HString idIn(const JSONRef& args) {
    for (const char* key :
         {"id", "projectId", "projectID", "folderId", "folderUrn", "lineageUrn", "fileId"}) {
        if (args[key].isString())
            return args[key].asHString();
    }
    return args.isString() ? args.asHString() : HString();
}

/// The objects in {"items": […]}, in a list, or the request itself.
std::vector<JSONRef> itemsIn(const JSONRef& args) {
    if (args.isArray())
        return args.children();
    return args["items"].isArray() ? args["items"].children() : std::vector<JSONRef>{args};
}

std::vector<Store::Project> projects(bool samples) {
    auto projects = service().projects(Browser::get()->currentHubId());
    std::erase_if(projects, [&](const Store::Project& project) {
        return project.archived || project.isSample() != samples;
    });
    return projects;
}

Status recentItems(const JSONRef&, const JSONRef& answer) {
    Rows rows;
    list(answer["files"], service().recents(), [&](const JSONRef& row, const Store::Recent& recent) {
        rows.file(row, recent);
        row["lastOpenedDate"] = recent.opened;
    });
    return {};
}

Status folderContent(const JSONRef& args, const JSONRef& answer) {
    HString id = idIn(args);
    if (const auto project = service().project(id))
        id = project->rootFolderId;
    const auto folder = service().folder(id);
    if (!folder || service().role(id) == Store::Role::none)
        return StatusCode::makeError(
            StringTable::getLocalizedString("LocalService", "FolderNotFound",
                                            "This folder no longer exists. Choose another "
                                            "one."),
            "NOT_FOUND");
    Rows rows;
    rows.folder(answer["folder"], *folder);
    list(answer["folders"], service().folders(id),
         [&](const JSONRef& row, const auto& each) { rows.folder(row, each); });
    list(answer["files"], service().items(id),
         [&](const JSONRef& row, const auto& each) { rows.file(row, each); });
    return {};
}

Status projectList(const JSONRef&, const JSONRef& answer) {
    Rows rows;
    list(answer["projects"], projects(false),
         [&](const JSONRef& row, const auto& each) { rows.project(row, each); });
    return {};
}

Status sampleProjects(const JSONRef&, const JSONRef& answer) {
    Rows rows;
    list(answer["projects"], projects(true), [&](const JSONRef& row, const auto& each) {
        rows.project(row, each);
        row["description"] = StringTable::getLocalizedString("LocalService", "SamplesDescription",
                                                             "Designs to look at, and to copy for a start.");
    });
    return {};
}

Status searchItems(const JSONRef& args, const JSONRef& answer) {
    Rows rows;
    list(answer["files"], service().search(Browser::get()->currentHubId(), args["text"].asHString()),
         [&](const JSONRef& row, const auto& each) { rows.file(row, each); });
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
        service().createProject(Browser::get()->currentHubId(), args["name"].asHString(), project);
    answer["id"] = project.id;
    answer["name"] = project.name;
    return status;
}

Status createHub(const JSONRef& args, const JSONRef& answer) {
    Store::Hub hub;
    const Status status = service().createHub(args["name"].asHString("My First Team"), "business", hub);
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
    return Store::isLineageId(id) ? service().renameItem(id, name) : service().renameProject(id, name);
}

/// Asks, then moves to the trash.
Status deleteItems(const JSONRef& args, const JSONRef& answer) {
    AggregatorUIHelperInterface::Files files;
    AggregatorUIHelperInterface::Folders folders;
    JSONNode named("[]");
    bool inUse = false;
    for (const JSONRef& item : itemsIn(args)) {
        const HString id = idIn(item);
        if (const auto folder = Store::isFolderId(id) ? Browser::get()->getCachedFolderById(id) : nullptr)
            folders.push_back(folder);
        if (const auto file = Store::isLineageId(id) ? Browser::get()->getFileById(id) : nullptr) {
            inUse = inUse || !file->usedBy().empty();
            files.push_back(file);
        }
        named.push_back(item);
    }
    auto& questions = *Aggregator::get()->getUIHelperInterface();
    // While the service takes its time nobody can tell what uses a design.
    const int references = inUse ? 1 : service().answersAtOnce("references") ? 0 : -1;
    const bool agreed = Utility::DeleteWithReference::enabled()
                            ? questions.confirmMoveToTrash(references, files, folders)
                            : questions.confirmDelete(named.stringify(), false);
    if (!agreed) {
        answer["canceled"] = true;
        return {};
    }
    Status status;
    for (const auto& folder : folders)
        status += service().trashFolder(folder->id());
    for (const auto& file : files)
        status += service().trashItem(file->id());
    return status;
}

}  // namespace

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
        {"create_project", createProject},
        {"create_teamhub", createHub},
        {"create_folder", createFolder},
        {"rename_item", rename},
        {"deactivate_project",
         [](const JSONRef& args, const JSONRef&) { return service().archiveProject(idIn(args)); }},
    };
    for (const auto& [name, ticket] : tickets)
        aggregator.registerTicket(name, ticket);
    aggregator.registerTicket("delete_items", deleteItems, true);
}

}  // namespace Ks::CloudBrowser
