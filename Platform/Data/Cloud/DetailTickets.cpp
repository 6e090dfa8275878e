#include "Platform/Data/Cloud/DetailTickets.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Cloud/VersionPictures.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QFile>

namespace Ks::CloudBrowser {

namespace {

LocalService& service() {
    return *LocalService::get();
}

Status refusal(const char* key, const char* english, const char* code) {
    return StatusCode::makeError(StringTable::getLocalizedString("LocalService", key, english), code);
}

// ---- files

/// Returns nothing for a file that is in the trash or that the user may not see.
std::optional<Store::Item> visibleItem(const HString& id) {
    auto item = service().item(id);
    const bool isVisible =
        item && !MissingXRefUtil::isInTrash(*item) && service().role(item->folderId) != Store::Role::none;
    return isVisible ? item : std::nullopt;
}

/// Returns an error with the reason why the user can't see a file.
Status whyHidden(const HString& id) {
    const DesignState state = DesignStates::get()->ask(id);
    return state.isMissing() ? StatusCode::makeError(state.reason(), "NO_PERMISSION")
                             : refusal("ItemNotFound", "This file no longer exists.", "NOT_FOUND");
}

std::filesystem::path pictureOf(const HString& id) {
    const auto& store = *CloudService::CloudFileStore::get();
    const auto item = visibleItem(Store::lineageOf(id));
    if (!Store::isVersionId(id)) {
        // The service doesn't know designs that wait for their first upload.
        return item || !service().item(id) ? store.thumbnail(id) : std::filesystem::path();
    }
    if (!item)
        return {};
    std::filesystem::path picture = service().thumbnail(id);
    if (picture.empty())
        picture = store.thumbnail(id);
    // Draws a missing thumbnail. Configured designs and their configurations get theirs only when they are
    // saved.
    if (picture.empty() && CloudFileUtility::isNativeFile(item->mimeType) && item->subType.empty())
        CloudService::drawMissing(id);
    return picture;
}

/// Answers with the thumbnails for {"ids": […]}, which are versions, or designs that wait for their upload.
/// Designs without a thumbnail are left out.
Status thumbnails(const JSONRef& args, const JSONRef& answer) {
    for (const JSONRef& id : args["ids"].children()) {
        QFile picture(pictureOf(id.asHString()));
        if (!picture.fileName().isEmpty() && picture.open(QFile::ReadOnly))
            answer[id.asHString()] = "data:image/png;base64," + picture.readAll().toBase64().toStdString();
    }
    return {};
}

/// Answers with the "file", the designs that it "uses", those that it is "usedIn", its "drawings" and its
/// "configurations". One of these has the history from before the design was converted.
Status itemDetails(const JSONRef& args, const JSONRef& answer) {
    const auto item = visibleItem(idIn(args));
    const auto tip = item ? service().version(item->tipVersionId()) : std::nullopt;
    if (!tip)
        return whyHidden(idIn(args));
    Rows rows;
    const auto describe = [&rows](const JSONRef& row, const Store::Item& file) {
        rows.file(row, file);
        row["name"] = DesignStates::get()->ask(file.id).name;
    };
    describe(answer["file"], *item);
    answer["file"]["description"] = tip->description;
    const JSONNode properties(tip->properties);
    for (const char* name : {"partNumber", "designKind"})
        answer["file"][name] = properties[name].asHString();

    std::map<HString, std::set<HString>> related{
        {"uses", {}}, {"usedIn", {}}, {"drawings", {}}, {"configurations", {}}};
    for (const Store::Reference& reference : service().references(tip->id))
        related["uses"].insert(reference.toItemId);
    for (const Store::Reference& reference : service().usedBy(item->id))
        related[reference.kind == "DRAWING" ? "drawings" : "usedIn"].insert(
            Store::lineageOfVersion(reference.fromVersionId));
    for (const auto& [row, configuration] : Store::configurationsOf(item->id))
        related["configurations"].insert(configuration.id);
    for (const auto& [name, ids] : related) {
        std::vector<Store::Item> files;
        for (const HString& id : ids) {
            if (const auto file = visibleItem(id))
                files.push_back(*file);
        }
        std::ranges::sort(files, {}, &Store::Item::name);
        list(answer[name], files, describe);
    }
    return {};
}

/// Answers with the "name" of a file and its "versions", the newest first. A configured design that was a
/// standard design before also has "formerVersions", which belong to one of its configurations now.
Status itemHistory(const JSONRef& args, const JSONRef& answer) {
    const auto item = visibleItem(idIn(args));
    if (!item)
        return whyHidden(idIn(args));
    std::map<HString, HString> people;
    const DesignState state = DesignStates::get()->ask(item->id);
    answer["name"] = state.name;
    answer["whyNoMilestone"] = whyNoMilestone(item->subType, state);
    const auto describe = [&](const JSONRef& row, const Store::Version& version) {
        const auto [person, isNew] = people.try_emplace(version.createdBy);
        if (isNew)
            person->second = service().user(version.createdBy).value_or(Store::User()).name();
        row["versionUrn"] = version.id;
        row["number"] = version.number;
        row["description"] = version.description;
        row["milestone"] = version.milestone;
        row["createdBy"] = person->second;
        row["created"] = version.created;
        if (version.milestone.empty())
            return;
        row["milestoneDescription"] = version.milestoneDescription;
        row["category"] = milestoneCategory(version);
    };
    list(answer["versions"], service().versions(item->id), describe);
    std::map<HString, HString> configurations;
    std::vector<Store::Version> former;
    for (const auto& [key, configuration] : Store::configurationsOf(item->id)) {
        if (configuration.created >= item->created)
            continue;
        configurations[configuration.id] = configuration.name;
        std::ranges::copy_if(service().versions(configuration.id), std::back_inserter(former),
                             [&](const Store::Version& version) { return version.created < item->created; });
    }
    list(answer["formerVersions"], former, [&](const JSONRef& row, const Store::Version& version) {
        describe(row, version);
        row["lineageUrn"] = version.itemId;
        row["configuration"] = configurations[version.itemId];
    });
    return {};
}

Status describeVersion(const JSONRef& args, const JSONRef&) {
    return service().describeVersion(idIn(args), args["description"].asHString());
}

Status createMilestone(const JSONRef& args, const JSONRef&) {
    return MilestoneService::createMilestone(args["name"].asHString(), args["description"].asHString(),
                                             idIn(args));
}

// ---- places

/// Answers with the "project" of a folder and the "folders" from below the root to this one. The answer is
/// empty when the folder doesn't exist any more or the user can't see it in this hub.
Status folderPath(const JSONRef& args, const JSONRef& answer) {
    auto folder = service().folder(idIn(args));
    const auto project = folder ? service().project(folder->projectId) : std::nullopt;
    if (!project || project->archived || service().role(folder->id) == Store::Role::none)
        return {};
    // Folders of other hubs are left out, except those of sample projects.
    if (project->hubId != Browser::get()->currentHubId() &&
        std::ranges::count(samples(), project->id, &Store::Project::id) == 0)
        return {};
    std::vector<Store::Folder> way;
    for (; folder && !folder->parentId.empty(); folder = service().folder(folder->parentId))
        way.insert(way.begin(), *folder);
    Rows rows;
    rows.project(answer["project"], *project);
    list(answer["folders"], way, [&](const JSONRef& row, const auto& each) { rows.folder(row, each); });
    return {};
}

Status renameHub(const JSONRef& args, const JSONRef&) {
    Store::Hub hub = service().hub(idIn(args)).value_or(Store::Hub());
    hub.name = QString::fromStdString(args["name"].asHString()).simplified().toStdString();
    return hub.name.empty() ? refusal("NoName", "Enter a name.", "INVALID_NAME") : service().saveHub(hub);
}

Status joinableProjects(const JSONRef&, const JSONRef& answer) {
    list(answer["projects"], service().joinableProjects(Browser::get()->currentHubId()),
         [](const JSONRef& row, const Store::Project& project) {
             row["id"] = project.id;
             row["name"] = project.name;
         });
    return {};
}

// ---- people

/// Answers with all members of the team, each with the role in this hub or project. A role that "isFixed"
/// can't be changed. For a person who "isInvited", it is the role after accepting the invitation.
Status members(const JSONRef& args, const JSONRef& answer) {
    const HString placeId = idIn(args), me = service().currentUserId();
    const Store::Role myRole = service().role(placeId);
    if (myRole == Store::Role::none)
        return refusal("NotFound", "This no longer exists.", "NOT_FOUND");
    const auto project = service().project(placeId);
    const HString hubId = project ? project->hubId : placeId;
    answer["canChange"] = myRole == Store::Role::administrator;
    list(answer["members"], service().members(hubId), [&](const JSONRef& row, const Store::Member& member) {
        const Store::User user = service().user(member.userId).value_or(Store::User());
        const LocalServiceActor actor(member.userId);
        row["id"] = member.userId;
        row["name"] = user.name();
        row["email"] = user.email;
        row["role"] = Store::roleName(service().role(placeId));
        row["isFixed"] = member.userId == me || (project && member.role == Store::Role::administrator);
    });
    for (const Store::Invitation& invitation : service().openInvitations(hubId)) {
        if (!invitation.projectId.empty() && invitation.projectId != placeId)
            continue;
        const bool comesHere =
            !project || !invitation.projectId.empty() || invitation.role == Store::Role::administrator;
        const JSONNode row;
        row["id"] = invitation.id;
        row["name"] = row["email"] = invitation.email;
        row["role"] = Store::roleName(comesHere ? invitation.role : Store::Role::none);
        row["isFixed"] = row["isInvited"] = true;
        answer["members"].push_back(row);
    }
    return {};
}

/// The arguments are {"id", "userId", "role"}. An empty role removes the member.
Status setMember(const JSONRef& args, const JSONRef&) {
    using enum Store::Role;
    const HString placeId = idIn(args), userId = args["userId"].asHString();
    for (const Store::Role role : {none, reader, viewer, editor, administrator}) {
        if (args["role"].isString() && args["role"].asHString() == Store::roleName(role))
            return role == none ? service().removeMember(placeId, userId)
                                : service().setMember(placeId, {userId, role});
    }
    return refusal("NoSuchRole", "There is no such role.", "INVALID_REQUEST");
}

}  // namespace

void registerDetailTickets(Aggregator& aggregator) {
    const auto join = [](const JSONRef& args, const JSONRef&) { return service().joinProject(idIn(args)); };
    const std::pair<const char*, Aggregator::Ticket> tickets[] = {
        {"get_thumbnails", thumbnails},
        {"get_item_details", itemDetails},
        {"get_item_history", itemHistory},
        {"get_folder_path", folderPath},
        {"get_members", members},
        {"get_joinable_projects", joinableProjects},
        {"create_milestone", createMilestone},
        {"get_current_history", onlineOnly(itemHistory)},
        {"describe_version", onlineOnly(describeVersion)},
        {"rename_hub", onlineOnly(renameHub)},
        {"set_member", onlineOnly(setMember)},
        {"join_project", onlineOnly(join)}};
    for (const auto& [name, ticket] : tickets)
        aggregator.registerTicket(name, ticket);
}

}  // namespace Ks::CloudBrowser
