/*
 * Plays a second user against the local service, so that one person can see what happens when
 * others work on the same files. A command passes its words to `act`, which sets up the colleague,
 * her hub and her memberships, looks up the file, and then hands over to one small helper per
 * action. Service calls run on behalf of the `LocalServiceActor` that is in scope, so where a
 * helper is called matters as much as what it calls. Errors travel back as `Status` values, and
 * `+=` gathers those of several steps.
 */
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalServiceData.h"

// A colleague who works in the same projects, for trying out collaboration. The first text command that needs
// her creates her account.

namespace Ks {

using namespace Store;

namespace {

// The notes that `introduce` keeps in the settings don't contain this id. With another value here,
// the new user would count as already introduced in the places of the former one.
const HString colleagueId = "robin";

LocalService& service() {
    return *LocalService::get();
}

// This runs before every action of `act`, not just once. The constant id makes each call concern
// the same user.
Status saveColleague() {
    return service().saveUser({colleagueId, "Robin", "Berg", "robin.berg@varn.local"});
}

/// The colleague answers all invitations to her address.
Status answerInvitations(bool accept) {
    Status status = saveColleague();
    // The account must have been saved before she acts. From here on, the service is asked for
    // invitations on her behalf, not on the local user's.
    const LocalServiceActor colleague(colleagueId);
    // The invitations are held in a vector of their own, so answering one can't disturb the loop.
    const std::vector<Invitation> invitations = service().invitations();
    if (invitations.empty())
        status.addError(L"Nobody has invited robin.berg@varn.local");
    // A failed answer doesn't end the loop. Its error is added, and the remaining invitations
    // still get their answers.
    for (const Invitation& invitation : invitations)
        status += service().answerInvitation(invitation.id, accept);
    return status;
}

/// Makes the colleague an editor of a hub or project when she first needs it. After that, her role is what
/// the team's administrators have decided, also if they have removed her.
Status introduce(const HString& placeId) {
    return makeChange([&](Store::Change& change) {
        // The note marks the place as dealt with. For a place with the id "h1" it is "colleague in
        // h1".
        const HString note = "colleague in " + placeId;
        if (change.db.value<int>("SELECT 1 FROM settings WHERE name = ?", note))
            return;
        // The note is written before the membership is looked up, so that a place where she is
        // already a member gets one, too. Her role there stays as it is, and if she is removed
        // later, the next command doesn't add her again.
        change.db.run("INSERT INTO settings VALUES(?, '')", note);
        if (change.db.value<int>("SELECT 1 FROM members WHERE place = ? AND user = ?", placeId, colleagueId))
            return;
        // A plain return after a refusal would end the change like a success. The note would then
        // stand although she is no member, and later calls would stop at it.
        if (const Status added = service().setMember(placeId, {colleagueId, Role::editor}); added.isError())
            throw Refusal(added);
    });
}

/// Creates the colleague with a team of her own, and introduces her to the local user's teams.
Status meetColleague(Hub& ownHub) {
    // `ownHub` has to come in empty, because an empty id means below that she owns no hub yet.
    Status status = saveColleague();
    // Memberships are given by the local user, who has the needed role in the hubs that pass the
    // check below.
    const LocalServiceActor localUser(service().localUserId());
    for (const Hub& hub : service().hubs()) {
        // Only an administrator can set roles. If the colleague has taken that role from the local user, she
        // has it herself.
        if (hub.ownerId == colleagueId || service().role(hub.id) != Role::administrator)
            continue;
        status += introduce(hub.id);
        for (const Project& project : service().projects(hub.id)) {
            // No note is written for a project that is skipped. If it is no longer archived when a
            // later command runs, she is introduced then.
            if (!project.isSample() && !project.archived)
                status += introduce(project.id);
        }
    }
    // This actor begins while `localUser` still exists and takes over for the rest of the
    // function, so that the hub and project below are created by her.
    const LocalServiceActor colleague(colleagueId);
    for (const Hub& hub : service().hubs()) {
        if (hub.ownerId == colleagueId)
            ownHub = hub;
    }
    Project project;
    // `createHub` fills `ownHub`, and the next step needs its id. After an earlier error nothing
    // is created.
    if (ownHub.id.empty() && status.isOk())
        status += service().createHub("Berg Design", "business", ownHub);
    // The projects are counted on each call, so she gets a new one if her hub has none left.
    if (status.isOk() && service().projects(ownHub.id).empty())
        status += service().createProject(ownHub.id, "Shared Parts", project);
    return status;
}

// Searches on behalf of the given user, so the same name can lead to different results for the
// local user and the colleague. If several items match, the first one in the order of hubs and
// search results is taken.
std::optional<Item> itemNamed(const HString& name, const HString& userId) {
    const LocalServiceActor user(userId);
    for (const Hub& hub : service().hubs()) {
        for (const Item& item : service().search(hub.id, name)) {
            // A search result counts only if its whole name is equal. An id is accepted in place
            // of a name.
            if (item.name == name || item.id == name)
                return item;
        }
    }
    return {};
}

/// Invites the local user to the colleague's project with this name, as a guest. Without a name, invites him
/// to her whole team.
Status invite(const Hub& hub, const HString& projectName) {
    // The caller must already act as the colleague, since this function sets no actor itself.
    Invitation invitation;
    invitation.hubId = hub.id;
    for (const Project& project : service().projects(hub.id)) {
        if (project.name == projectName)
            invitation.projectId = project.id;
    }
    // Without this check, a mistyped project name would leave `projectId` empty, and the
    // invitation would be for the whole team.
    if (!projectName.empty() && invitation.projectId.empty())
        return StatusCode::makeError(L"She has no project \"" + ToIString(projectName) + L"\"", "NOT_FOUND");
    invitation.email = service().user(service().localUserId())->email;
    return service().invite(invitation);
}

/// Makes the colleague an administrator of the team, who then changes the local user's role in the file's
/// project or only in its folder. In the team, the local user becomes an editor unless the new role is
/// administrator.
Status changeRole(const Item& item, const HString& name, bool onlyInFolder) {
    static const std::map<HString, Role> roles{{"none", Role::none},
                                               {"reader", Role::reader},
                                               {"editor", Role::editor},
                                               {"administrator", Role::administrator}};
    const auto role = roles.find(name);
    const auto project = service().project(item.projectId);
    if (role == roles.end() || !project)
        return StatusCode::makeError(L"none, reader, editor or administrator");
    // With "reader", for example, the inner call first makes the local user an editor of the
    // project and the team. Then the colleague gives him the reader role in the item's folder
    // alone.
    if (onlyInFolder) {
        // The local user must be no administrator, since that role includes everything in all folders.
        const Status status = changeRole(item, "editor", false);
        const LocalServiceActor colleague(colleagueId);
        return status.isError()
                   ? status
                   : service().setFolderRole(item.folderId, service().localUserId(), role->second);
    }
    const HString localUser = service().localUserId();
    Status status;
    {
        // The promotion must come from the local user, while he still is an administrator. The
        // block ends his turn before she changes his roles. If he has lost that role already, this
        // step is left out.
        const LocalServiceActor user(localUser);
        if (service().role(project->hubId) == Role::administrator)
            status += service().setMember(project->hubId, {colleagueId, Role::administrator});
    }
    const LocalServiceActor colleague(colleagueId);
    status += service().setMember(project->id, {localUser, role->second});
    // "reader" gives reader in the project and editor in the team, "none" gives none and editor,
    // and "administrator" gives administrator in both.
    const bool runsAll = role->second == Role::administrator;
    return status += service().setMember(project->hubId, {localUser, runsAll ? role->second : Role::editor});
}

/// Moves the file's project into the colleague's team.
Status transfer(const Item& item, const Hub& hub) {
    Status status;
    {
        // She needs the role in the project before she moves it. The block ends the local user's
        // turn, so that `moveProject` runs on behalf of the caller's actor, who is the colleague
        // in `act`.
        const LocalServiceActor user(service().localUserId());
        status = service().setMember(item.projectId, {colleagueId, Role::administrator});
    }
    return status.isError() ? status : service().moveProject(item.projectId, hub.id);
}

/// Moves an item into the project's folder with this name, which is created if needed.
Status move(const Item& item, const HString& folderName) {
    const HString root = service().project(item.projectId).value_or(Project()).rootFolderId;
    // An existing folder is used again, so repeated moves to the same name don't each create
    // another one.
    for (const Folder& folder : service().folders(root)) {
        if (folder.name == folderName)
            return service().moveItem(item.id, folder.id);
    }
    Folder created;
    // `createFolder` fills `created`, whose id is needed for the move, so a failure has to be
    // returned first.
    const Status status = service().createFolder(root, folderName, created);
    return status.isError() ? status : service().moveItem(item.id, created.id);
}

/// Saves a version with the content of the latest one.
Status save(const Item& item, NewVersion version) {
    // Callers set just what shall differ, such as the description, the type or the properties. The
    // rest is taken from the latest version.
    const HString latest = item.tipVersionId();
    version.itemId = item.id;
    version.subType = item.subType;
    // Properties from the caller win. `revise` depends on this, since it passes changed ones.
    if (version.properties.empty())
        version.properties = service().version(latest).value_or(Version()).properties;
    version.file = service().content(latest);
    version.shareFile = true;
    version.thumbnail = service().thumbnail(latest);
    // A component that is shown by its lineage is shown in its newest version, so the reference is
    // set to the version that is the newest now. If the reference named version 5 and the
    // component is at 7, the new version records 7. A reference with version 0 keeps it.
    for (auto& [reference, shown] : EarlierVersions::shownBy(latest, {})) {
        if (reference.toVersion && isLineageId(shown.urn))
            reference.toVersion = service().item(shown.urn).value_or(Item()).tipVersion;
        version.references.push_back(reference);
    }
    EarlierVersions::showNewest(version);
    // With a configured design, its configurations get new versions, too.
    DesignVersion design(std::move(version));
    Version created;
    // `prepare` has to come before `store`, because it makes the members for the rows of a
    // configured design. Without them, `store` would add a version of the design alone. For other
    // files it returns at once. `version` was moved from and must not be used any more.
    const Status status = design.prepare();
    return status.isError() ? status : design.store(item.folderId, created);
}

/// A revision is a milestone on a new version.
Status revise(const Item& item, const HString& name) {
    const HString properties = service().version(item.tipVersionId()).value_or(Version()).properties;
    // Properties may be empty, which is no valid JSON, so an empty object takes their place.
    const JSONNode marked(properties.empty() ? "{}" : properties);
    // The number is that of the version which `save` is about to make. If the latest is 4, the
    // properties say 5, and the milestone is set on version 5. `item` was read before saving, so
    // its `tipVersion` is still 4 afterwards.
    marked["revision"] = item.tipVersion + 1;
    const Status status = save(item, {.description = name, .properties = marked.stringify()});
    return status.isError() ? status
                            : service().setMilestone(versionId(item.id, item.tipVersion + 1), name, {});
}

Status close(const Item& item) {
    const auto held = service().reservation(item.id);
    // Only a reservation of her own is released. One that belongs to the local user stays. An
    // error here doesn't keep the file from being closed.
    Status status = held && held->userId == colleagueId ? service().release(item.id) : Status();
    return status += service().use(item.id, false);
}

std::optional<Comment> lastComment(const Item& item, const std::function<bool(const Comment&)>& fits) {
    const auto all = service().comments(item.id);
    // The search runs from the end, which relies on the service listing comments from oldest to
    // newest. The result is a copy, since `all` ends with this function.
    const auto found = std::find_if(all.rbegin(), all.rend(), fits);
    return found == all.rend() ? std::nullopt : std::optional(*found);
}

Status noComment() {
    return StatusCode::makeError(L"There is no such comment", "NOT_FOUND");
}

/// A reply answers the newest comment that is no reply itself.
Status comment(const Item& item, const HString& text, bool isReply) {
    // A reply has version 0 and is tied to its parent by id. Any other comment belongs to the
    // latest version of the item.
    Comment comment{.itemId = item.id, .version = isReply ? 0 : item.tipVersion, .text = text};
    if (isReply) {
        const auto parent = lastComment(item, [](const Comment& each) { return each.parentId.empty(); });
        if (!parent)
            return noComment();
        comment.parentId = parent->id;
    }
    return service().saveComment(comment);
}

// Whose comment this is depends on the actor at the time of the call: the colleague for
// "uncomment", but the current user for the EditComment command.
std::optional<Comment> lastOwnComment(const Item& item) {
    return lastComment(item, [](const Comment& each) { return each.authorId == service().currentUserId(); });
}

/// Creates a project in the local user's team, with the colleague as the owner and the local user as
/// another administrator.
Status share(const HString& name, const HString& kind) {
    static const std::set<HString> kinds{"controlled", "legacy", "secret", "demo", "library"};
    // An empty kind passes and becomes "controlled" below. "open" is refused here, as it has a
    // command of its own.
    if (!kind.empty() && !kinds.contains(kind))
        return StatusCode::makeError(L"controlled, legacy, secret, demo or library");
    Project project;
    // The project goes to the hub that the browser shows, not to the colleague's own. She creates
    // it as the caller's actor, and the local user can be added only once `project.id` is known.
    const Status status = service().createProject(CloudBrowser::Browser::get()->currentHubId(), name, project,
                                                  kind.empty() ? "controlled" : kind);
    return status.isOk() ? service().setMember(project.id, {service().localUserId(), Role::administrator})
                         : status;
}

Status act(const HString& what, const HString& itemName, const HString& text) {
    // Invitations are answered before `meetColleague` runs, so answering doesn't make her a member
    // of the local user's teams by another way.
    if (what == "accept" || what == "decline")
        return answerInvitations(what == "accept");
    Hub hub;
    const Status met = meetColleague(hub);
    if (met.isError())
        return met;
    // The local user's files come first, then those that only she can find. For "invite" and
    // "share" the name is that of a project, so finding nothing is no error yet.
    auto item = itemNamed(itemName, service().localUserId());
    if (!item)
        item = itemNamed(itemName, colleagueId);
    // From here on, the colleague acts. Helpers that need the local user's rights set him as the
    // actor for a short block.
    const LocalServiceActor colleague(colleagueId);
    if (what == "invite")
        return invite(hub, itemName);
    if (what == "admit")
        return service().setMember(hub.id, {service().localUserId(), Role::editor});
    if (what == "share")
        return share(itemName, text);
    if (what == "dismiss")
        return service().removeMember(hub.id, service().localUserId());
    if (!item)
        return StatusCode::makeError(L"There is no file \"" + ToIString(itemName) + L"\"", "NOT_FOUND");
    // Closing comes before the check for access, so that she can still close a file after losing
    // her role.
    if (what == "close")
        return close(*item);
    // The role is asked for the folder, not the project, so a role given by "folderRole" counts
    // here.
    if (service().role(item->folderId) == Role::none)
        return StatusCode::makeError(L"The colleague has no access to this file. Invite her to its project.",
                                     "NO_PERMISSION");
    if (what == "role" || what == "folderRole")
        return changeRole(*item, text, what == "folderRole");
    if (what == "open")
        return service().use(item->id, true);
    if (what == "save")
        return save(*item, {.description = text});
    if (what == "type")
        return save(*item, {.mimeType = text});
    if (what == "milestone")
        return service().setMilestone(item->tipVersionId(), text, {});
    if (what == "revision")
        return revise(*item, text);
    if (what == "lock" || what == "unlock")
        return service().lock(item->id, what == "lock");
    if (what == "reserve")
        return service().reserve(item->id, text);
    if (what == "release")
        return service().release(item->id);
    if (what == "rename")
        return service().renameItem(item->id, text);
    if (what == "move")
        return move(*item, text);
    if (what == "transfer")
        return transfer(*item, hub);
    if (what == "convert")
        return CloudService::convertToConfiguredDesign(*item);
    if (what == "trash")
        return service().trashItem(item->id);
    if (what == "trashFolder")
        return service().trashFolder(item->folderId);
    if (what == "comment" || what == "reply")
        return comment(*item, text, what == "reply");
    if (what == "uncomment") {
        const auto hers = lastOwnComment(*item);
        return hers ? service().removeComment(hers->id) : noComment();
    }
    // An unknown action gets here only if the file exists and she has access to it. Otherwise one
    // of the errors above is returned first.
    return StatusCode::makeError(
        L"invite, admit, share, dismiss, accept, decline, open, close, reserve, save, type, release, lock, "
        L"unlock, milestone, revision, convert, rename, move, transfer, trash, trashFolder, role, "
        L"folderRole, comment, reply or uncomment");
}

const TextCommandFunction colleagueCommand(
    "Store", "Colleague",
    "A colleague invites you into her team, or only to one of its projects, admits you to the team at once, "
    "or dismisses you; shares a new "
    "project with you, which may be a legacy, secret, demo or library one; answers your invitation; opens, "
    "closes, reserves, saves, releases, locks, unlocks, renames, moves, trashes (alone or with its folder) "
    "or comments on a file of yours; replies to its newest comment or deletes her own last one; makes it a "
    "milestone, a revision or a configured design, or a file of another system, like "
    "application/vnd.varnholt.step; transfers its project to her team; or changes your role in its project "
    "or folder: none, reader, editor or administrator.",
    "Store.Colleague invite [project] | admit|dismiss|accept|decline | share <project> [kind] | "
    "open|close|reserve|save|type|release|lock|unlock|milestone|revision|convert|rename|move|transfer|trash|"
    "trashFolder|role|folderRole|comment|reply|uncomment <file> [text]",
    [](const TextCommandParameters& parameters) {
        // The second parameter is a file or project name, depending on the action. The third is,
        // for instance, a description, a new name, a role, or the kind of project for "share".
        return TextCommandResult(
            act(ToHString(parameters[0]), ToHString(parameters[1]), ToHString(parameters[2])));
    });

const TextCommandFunction editCommentCommand(
    "Store", "EditComment", "Changes your last comment on a file, as you would on another computer.",
    "Store.EditComment <file> <text>", [](const TextCommandParameters& parameters) {
        // No actor is set here, so both the search and the choice of the comment go by the current
        // user.
        const auto item = itemNamed(ToHString(parameters[0]), service().currentUserId());
        auto own = item ? lastOwnComment(*item) : std::nullopt;
        if (!own)
            return TextCommandResult(noComment());
        // The changed comment keeps its id and its other fields when it is saved again.
        own->text = ToHString(parameters[1]);
        return TextCommandResult(service().saveComment(*own));
    });

const TextCommandFunction openProjectCommand(
    "Store", "OpenProject", "The colleague makes a project in your team that everybody may join.",
    "Store.OpenProject <name>", [](const TextCommandParameters& parameters) {
        Hub ownHub;
        // This comes before she acts, since she needs an account and a role in the local user's
        // team. `ownHub` isn't used further, as the project goes to the hub shown in the browser.
        Status status = meetColleague(ownHub);
        const HString hubId = CloudBrowser::Browser::get()->currentHubId();
        const LocalServiceActor colleague(colleagueId);
        Project project;
        return TextCommandResult(status +=
                                 service().createProject(hubId, ToHString(parameters[0]), project, "open"));
    });

const TextCommandFunction deleteProjectCommand(
    "Store", "DeleteProject", "An administrator of your team deletes a project for good, or archives it.",
    "Store.DeleteProject <name> [/archive]", [](const TextCommandParameters& parameters) {
        const HString hubId = CloudBrowser::Browser::get()->currentHubId();
        const std::vector<Member> members = service().members(hubId);
        // The first administrator in the list of members does the work, who may be the local user
        // or the colleague.
        const auto administrator = std::ranges::find(members, Role::administrator, &Member::role);
        const LocalServiceActor actor(administrator == members.end() ? HString() : administrator->userId);
        for (const Project& project : service().projects(hubId)) {
            // Sample projects are passed over even if the name fits. The first other project with
            // this name is taken, and the loop ends there.
            if (project.name == ToHString(parameters[0]) && !project.isSample())
                return TextCommandResult(parameters.hasFlag("archive") ? service().archiveProject(project.id)
                                                                       : service().deleteProject(project.id));
        }
        return TextCommandResult(
            StatusCode::makeError(L"There is no project \"" + parameters[0] + L"\"", "NOT_FOUND"));
    });

}  // namespace
}  // namespace Ks
