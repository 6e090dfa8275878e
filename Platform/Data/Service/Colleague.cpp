#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Service/LocalService.h"

// Somebody else who works in the same projects. She is there from the first time a text command needs her.

namespace Ks {

using namespace Store;

namespace {

const HString colleagueId = "robin";

LocalService& service() {
    return *LocalService::get();
}

/// The colleague with a team of her own; in the local user's team she may edit.
Status meetColleague(Hub& ownHub) {
    Status status = service().saveUser({colleagueId, "Robin", "Berg", "robin.berg@varn.local"});
    const LocalServiceActor localUser(service().localUserId());
    for (const Hub& hub : service().hubs()) {
        if (hub.ownerId != colleagueId)
            status += service().setMember(hub.id, {colleagueId, Role::editor});
        for (const Project& project : service().projects(hub.id)) {
            if (!project.isSample() && hub.ownerId != colleagueId)
                status += service().setMember(project.id, {colleagueId, Role::editor});
        }
    }
    const LocalServiceActor colleague(colleagueId);
    for (const Hub& hub : service().hubs()) {
        if (hub.ownerId == colleagueId)
            ownHub = hub;
    }
    Project project;
    if (ownHub.id.empty() && status.isOk())
        status += service().createHub("Berg Design", "business", ownHub);
    if (status.isOk() && service().projects(ownHub.id).empty())
        status += service().createProject(ownHub.id, "Shared Parts", project);
    return status;
}

std::optional<Item> itemNamed(const HString& name) {
    const LocalServiceActor localUser(service().localUserId());
    for (const Hub& hub : service().hubs()) {
        for (const Item& item : service().search(hub.id, name)) {
            if (item.name == name || item.id == name)
                return item;
        }
    }
    return {};
}

Status invite(const Hub& hub) {
    Invitation invitation;
    invitation.hubId = hub.id;
    invitation.email = service().user(service().localUserId())->email;
    return service().invite(invitation);
}

Status act(const HString& what, const HString& itemName, const HString& text) {
    Hub hub;
    const Status met = meetColleague(hub);
    if (met.isError())
        return met;
    const auto item = itemNamed(itemName);
    const LocalServiceActor colleague(colleagueId);
    if (what == "invite")
        return invite(hub);
    if (!item)
        return StatusCode::makeError(L"There is no file \"" + ToIString(itemName) + L"\"", "NOT_FOUND");
    if (what == "reserve")
        return service().reserve(item->id, text);
    if (what == "release")
        return service().release(item->id);
    if (what == "rename")
        return service().renameItem(item->id, text);
    if (what == "comment") {
        Comment comment;
        comment.itemId = item->id;
        comment.version = item->tipVersion;
        comment.text = text;
        return service().saveComment(comment);
    }
    return StatusCode::makeError(L"invite, reserve, release, rename or comment");
}

const TextCommandFunction colleagueCommand(
    "Store", "Colleague",
    "A colleague invites you into her team, or reserves, releases, renames or comments on a file of yours.",
    "Store.Colleague invite | reserve|release|rename|comment <file> [text]",
    [](const TextCommandParameters& parameters) {
        return TextCommandResult(
            act(ToHString(parameters[0]), ToHString(parameters[1]), ToHString(parameters[2])));
    });

}  // namespace
}  // namespace Ks
