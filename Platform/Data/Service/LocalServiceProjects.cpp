/*
 * Manages teams, their projects and folders, and decides who may do what in them. Rights come from
 * roleAt, which combines the roles in the hub, the project and the folders with states such as
 * archived or trashed. Change::allow builds on it and turns a missing right into a Refusal with a
 * fitting text. Changing methods check rights and names first, then write, and end reservations
 * after that, since those are judged by the roles and places now stored. Folders form a tree below
 * each project's root folder, and deleting one marks it and its contents so that restoring can
 * tell what belonged to it.
 */
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <boost/format.hpp>

namespace Ks {

using namespace Store;

namespace {

IString text(const HString& key, const HString& otherwise) {
    return StringTable::getLocalizedString("LocalService", key, otherwise);
}

/// A host name for a hub, such as "my-first-team", that no other hub has.
HString hubIdFor(Database& db, const HString& name) {
    // Accents are split from their letters and dropped with all other characters outside ASCII,
    // and spaces become single hyphens. "Équipe  2 !" gives "equipe-2-" and, without the hyphen at
    // the end, "equipe-2". Hyphens in the name itself are dropped: "A-B" gives "ab".
    HString label;
    for (const QChar c : QString::fromStdString(name).normalized(QString::NormalizationForm_D).toLower()) {
        if (c.unicode() < 128 && c.isLetterOrNumber())
            label += char(c.unicode());
        else if (c.isSpace() && !label.empty() && label.back() != '-')
            label += '-';
    }
    label = label.substr(0, 40);
    // Comes after the cut to 40 characters, since the cut can also leave a hyphen at the end.
    while (label.ends_with('-'))
        label.pop_back();
    // A name without any ASCII letter or digit, for example in Greek, leaves nothing to build an
    // id from.
    if (label.empty())
        label = "team";
    HString id = label;
    // The number is added to the cut label, so an id can be a little longer than 40 characters. If
    // "team" and "team-2" are in use, the result is "team-3".
    for (int number = 2; db.value<int>("SELECT 1 FROM hubs WHERE id = ?", id); ++number)
        id = label + "-" + std::to_string(number);
    return id;
}

// Fills in a record but doesn't save it, so the caller can still change the id or check the name.
// An empty parent makes it the root folder of a project.
Store::Folder newFolder(const Change& change, const HString& projectId, const HString& parentId,
                        const HString& name) {
    return {newFolderId(), projectId, parentId, name, change.userId, change.time, change.time, false};
}

/// A query for a folder and all folders below it for which `condition` is true.
HString subtree(const HString& condition = "") {
    // The condition applies to the folders below, not to the first one, which is in the result
    // whatever its state. The search doesn't go on below a folder that fails the condition. The
    // first value bound to the query must be the id of the first folder.
    return "WITH RECURSIVE tree(id) AS (VALUES(?) UNION SELECT folders.id FROM folders JOIN tree ON parent = "
           "tree.id " +
           condition + ") SELECT id FROM tree";
}

}  // namespace

// Marks the folder, all folders around it and its project as modified. The recursion goes up
// through the parents and stops at the root folder, whose empty parent matches no folder.
void Change::touch(const HString& folderId) {
    db.run(
        "WITH RECURSIVE around(id) AS (VALUES(?) UNION SELECT parent FROM folders JOIN around USING(id)) "
        "UPDATE folders SET modified = ? WHERE id IN around",
        folderId, time);
    db.run("UPDATE projects SET modified = ? WHERE id = (SELECT project FROM folders WHERE id = ?)", time,
           folderId);
}

Time Change::nextTime(Database& db) {
    // If the clock was set back by more than a day, it was wrong before, and its times don't go on.
    constexpr Time day = 86'400'000;
    const Time present = now();
    // Each new version also changes its project.
    const auto last = db.value<Time>("SELECT max(modified) FROM projects WHERE modified < ?", present + day);
    // Makes times grow from change to change even if the clock stands still or went back a little.
    // With the clock at 5000 and a project modified at 5400, the result is 5401. With no project
    // or only older ones, it is the present time.
    return std::max(present, last.value_or(0) + 1);
}

// Chooses the text for a row that wasn't found, by the name of its table. A table without an entry
// gets the general text, so a new one works without a change here.
IString Change::missing(std::string_view table) {
    static const std::map<std::string_view, std::pair<const char*, const char*>> texts = {
        {"hubs", {"HubNotFound", "This team no longer exists, or you are not a member of it."}},
        {"projects", {"ProjectNotFound", "This project no longer exists. Choose another one."}},
        {"folders", {"FolderNotFound", "This folder no longer exists. Choose another one."}},
        {"items", {"ItemNotFound", "This file no longer exists."}},
        {"versions", {"VersionNotFound", "This version no longer exists."}}};
    const auto found = texts.find(table);
    return found == texts.end() ? text("NotFound", "This no longer exists.")
                                : text(found->second.first, found->second.second);
}

static bool isReadOnly(Database& db, const HString& hubId) {
    return db.value<int>("SELECT 1 FROM hubs WHERE id = ? AND status = 'READ_ONLY'", hubId).has_value();
}

// Needed in addition to allow() where the place is a hub, because roleAt returns the plain
// membership for a hub and looks at its read-only status just for projects and folders.
static void refuseReadOnly(Database& db, const HString& hubId) {
    if (isReadOnly(db, hubId))
        throw Refusal("NO_PERMISSION",
                      text("ReadOnlyHub", "This team can only be read. Choose another team."));
}

// Finds the role that counts at a hub, project or folder. A folder leads up to its project, and
// the project to its hub. The comparisons in here and in the callers rely on the order of the Role
// values, with none below reader, reader below editor and editor below administrator. With
// evenArchived, neither an archived project nor a read-only hub lowers the role.
Role Store::roleAt(Database& db, const HString& userId, const HString& placeId, bool evenArchived) {
    const auto member = [&](const HString& place) {
        return db
            .value<Role>("SELECT role FROM members WHERE place = ? AND user = ? AND status = 'ACTIVE'", place,
                         userId)
            .value_or(Role::none);
    };
    HString projectId = placeId;
    std::optional<Role> ofFolder;
    for (HString id = placeId; isFolderId(id);) {
        const auto folder = db.one<Store::Folder>("WHERE id = ?", id);
        // A trashed folder anywhere on the way up takes away access to what is below it, even for
        // administrators. This is why trashFolder asks for the role at the parent.
        if (!folder || folder->trashed)
            return Role::none;
        // The walk goes from the inside out, so the role set on the nearest folder wins and those
        // further out are ignored.
        if (!ofFolder)
            ofFolder =
                db.value<Role>("SELECT role FROM folderRoles WHERE folder = ? AND user = ?", id, userId);
        projectId = folder->projectId;
        id = folder->parentId;
    }
    const auto project = db.one<Project>("WHERE id = ?", projectId);
    // Without a project, the place is taken as a hub. An unknown id has no members and so ends
    // with the role none.
    if (!project)
        return member(placeId);

    const Role ofHub = member(project->hubId);
    // Samples can be read by the members of their hub but not changed, whatever role they have
    // there.
    if (project->isSample())
        return std::min(ofHub, Role::reader);
    const bool isClosed = !evenArchived && (project->archived || isReadOnly(db, project->hubId));
    // The highest role possible here. In a closed project an administrator counts as a reader,
    // while someone with the role none still has none.
    const Role most = isClosed ? Role::reader : Role::administrator;
    // A person without a role in the team has none in its projects.
    if (ofHub == Role::none || ofHub == Role::administrator)
        return std::min(ofHub, most);
    // Administrators of the hub have returned already, so roles in the project and its folders
    // can't restrict them.
    const Role ofProject = member(projectId);
    // A folder's role replaces that of the project, up or down: an editor of the project with the
    // role reader on the folder can just read there. It has no effect on the project's
    // administrators.
    return std::min(ofProject == Role::administrator ? ofProject : ofFolder.value_or(ofProject), most);
}

// The check that the changing methods make first. The rest runs after a refusal is certain and
// looks for the most helpful reason: the state of the folder, project or hub comes before the
// general text, since asking an administrator for more rights wouldn't help there.
void Change::allow(const HString& placeId, Role role) {
    if (roleAt(db, userId, placeId) >= role)
        return;
    const auto folder = db.one<Store::Folder>("WHERE id = ?", placeId);
    const auto project = db.one<Project>("WHERE id = ?", folder ? folder->projectId : placeId);
    if (folder && folder->trashed)
        throw Refusal("NO_PERMISSION",
                      text("FolderTrashed", "This folder was deleted. Restore it, or choose another one."));
    if (project && project->archived)
        throw Refusal("NO_PERMISSION", text("ProjectArchived",
                                            "This project is archived and can only be read. "
                                            "Restore it, or choose another one."));
    if (project)
        refuseReadOnly(db, project->hubId);
    // A folder can still be stored when its project is gone. Then the project is what the message
    // calls missing, otherwise the folder itself.
    if (!project && isFolderId(placeId))
        throw Refusal("NO_PERMISSION", missing(folder ? "projects" : "folders"));
    throw Refusal("NO_PERMISSION",
                  text("NoPermission",
                       "You don't have permission to change this. Ask the project's administrator "
                       "for it, or choose another place."));
}

// Complements allow(), which checks a single place. Before a whole tree is moved or deleted, this
// finds folders inside where the user has a lower role. Folders without a role of their own need
// no check, since they take it from the folders around them, which the caller has checked.
void Change::allowAll(const std::vector<HString>& folderIds, const HString& projectId) {
    // Folder roles don't apply to administrators, so for them the list needn't be searched.
    if (roleAt(db, userId, projectId) == Role::administrator)
        return;
    for (const HString& id : folderIds) {
        if (db.value<int>("SELECT 1 FROM folderRoles WHERE folder = ? AND user = ? AND role < ?", id, userId,
                          Role::editor))
            throw Refusal("NO_PERMISSION",
                          text("NoPermissionInside",
                               "You don't have permission to change everything in this folder. Ask the "
                               "project's administrator for it."));
    }
}

// Returns the name in the form in which it is stored, so callers must go on with the result and
// not with their own text. A name of nothing but spaces is refused.
HString Store::checkedName(const HString& name) {
    const HString usual = usualName(name);
    if (usual.empty())
        throw Refusal("INVALID_NAME", text("NoName", "Enter a name."));
    return usual;
}

// Trims the name and composes its accents. An "é" typed as one character and one made of a letter
// and an accent then become the same text, which the comparisons of names in queries depend on.
HString Store::usualName(const HString& name) {
    return QString::fromStdString(name).trimmed().normalized(QString::NormalizationForm_C).toStdString();
}

// Each number is added to the original name, not to the last attempt: if "Plan" and "Plan (2)" are
// taken, the result is "Plan (3)". The loop ends when `taken` returns false, so it must do so for
// some number.
HString Store::freeName(const HString& name, const std::function<bool(const HString&)>& taken) {
    HString free = name;
    for (int number = 2; taken(free); ++number)
        free = name + " (" + std::to_string(number) + ")";
    return free;
}

std::optional<User> LocalService::user(const HString& id) const {
    return data_->read([&](Database& db) { return db.one<User>("WHERE id = ?", id); });
}

std::optional<User> LocalService::userByEmail(const HString& email) const {
    return data_->read([&](Database& db) { return db.one<User>("WHERE email = ? COLLATE NOCASE", email); });
}

std::vector<User> LocalService::users() const {
    return data_->read([](Database& db) { return db.all<User>("ORDER BY firstName, lastName"); });
}

Status LocalService::saveUser(const User& user) {
    return data_->change([&](Change& change) {
        change.db.save(user);
        change.announce(LocalServiceEvent::user, LocalServiceEvent::changed, user.id, {});
    });
}

std::vector<Hub> LocalService::hubs() const {
    return data_->read([&](Database& db) {
        return db.all<Hub>(
            "WHERE id IN (SELECT place FROM members WHERE user = ? AND status = 'ACTIVE') ORDER BY created",
            data_->actor());
    });
}

std::optional<Hub> LocalService::hub(const HString& id) const {
    return data_->read([&](Database& db) { return db.one<Hub>("WHERE id = ?", id); });
}

Status LocalService::createHub(const HString& name, const HString& edition, Hub& created) {
    return data_->change([&](Change& change) {
        Hub hub;
        hub.name = checkedName(name);
        hub.id = hubIdFor(change.db, hub.name);
        hub.edition = edition;
        hub.ownerId = change.userId;
        hub.created = change.time;
        change.db.save(hub);
        // The creator needs this row, since roleAt reads roles from the members and doesn't look
        // at the owner of a hub.
        change.db.run("INSERT INTO members VALUES(?, ?, ?, 'ACTIVE')", hub.id, change.userId,
                      Role::administrator);
        change.announce(LocalServiceEvent::hub, LocalServiceEvent::added, hub.id, {});
        created = hub;
    });
}

Status LocalService::saveHub(const Hub& hub) {
    return data_->change([&](Change& change) {
        change.need<Hub>(hub.id);
        change.allow(hub.id, Role::administrator);
        change.db.save(hub);
        change.announce(LocalServiceEvent::hub, LocalServiceEvent::changed, hub.id, {});
    });
}

std::vector<Member> LocalService::members(const HString& placeId) const {
    return data_->read(
        [&](Database& db) { return db.all<Member>("WHERE place = ? ORDER BY role DESC", placeId); });
}

/// Refuses to take the last administrator away from a team. A project doesn't need one of its own.
static void needOtherAdministrator(Change& change, const HString& placeId, const HString& userId) {
    // The user in question is left out of the search, so the check has to run before the row is
    // changed or deleted. A project passes without an administrator of its own because those of
    // its hub have full rights in it.
    const auto others =
        change.db.value<int>("SELECT 1 FROM members WHERE place = ? AND role = ? AND user <> ?", placeId,
                             Role::administrator, userId);
    if (!others && !change.db.value<int>("SELECT 1 FROM projects WHERE id = ?", placeId))
        throw Refusal("NO_PERMISSION", text("LastAdministrator",
                                            "A team needs an administrator. Give someone else "
                                            "this role first."));
}

Status LocalService::setMember(const HString& placeId, const Member& member) {
    return data_->change([&](Change& change) {
        change.allow(placeId, Role::administrator);
        // Giving somebody the role of administrator can't leave the team without one, so the check
        // is for other roles.
        if (member.role != Role::administrator)
            needOtherAdministrator(change, placeId, member.userId);
        change.need<User>(member.userId);
        change.db.run("INSERT OR REPLACE INTO members VALUES(?, ?, ?, ?)", placeId, member.userId,
                      member.role, member.status);
        // Must follow the new row, because it judges by the stored role. Someone who is no longer
        // an editor loses reservations here, while one who still is keeps them.
        change.endReservations(placeId, member.userId);
        change.announce(LocalServiceEvent::member, LocalServiceEvent::changed, member.userId, placeId);
    });
}

Status LocalService::removeMember(const HString& placeId, const HString& userId) {
    return data_->change([&](Change& change) {
        // Users can leave a place without being administrators, but the rule about the last
        // administrator holds for them too.
        if (userId != change.userId)
            change.allow(placeId, Role::administrator);
        needOtherAdministrator(change, placeId, userId);
        // Removes the roles in all projects too. Otherwise a later invitation to one project would restore
        // them.
        change.db.run(
            "DELETE FROM members WHERE user = ? AND "
            "(place = ? OR place IN (SELECT id FROM projects WHERE hub = ?))",
            userId, placeId, placeId);
        // One query serves both kinds of place, since the id is compared with the project and with
        // the hub. A folder role left behind would count again as soon as the user rejoined the
        // hub.
        change.db.run(
            "DELETE FROM folderRoles WHERE user = ? AND folder IN (SELECT folders.id FROM folders "
            "JOIN projects ON projects.id = project WHERE ? IN (project, hub))",
            userId, placeId);
        // Without this, the removed person could come back by accepting an older invitation that
        // is still open.
        change.db.run(
            "DELETE FROM invitations WHERE ? IN (project, hub) AND status = 'PENDING' AND "
            "email = (SELECT email FROM users WHERE id = ?) COLLATE NOCASE",
            placeId, userId);
        change.endReservations(placeId, userId);
        change.announce(LocalServiceEvent::member, LocalServiceEvent::removed, userId, placeId);
    });
}

std::vector<Project> LocalService::projects(const HString& hubId) const {
    return data_->read([&](Database& db) {
        auto projects = db.all<Project>("WHERE hub = ? ORDER BY name COLLATE NAMES", hubId);
        // Hides projects without access. The role is calculated for each one, because it can come
        // from the hub or the project and can't be read from a single row. Archived projects stay
        // in the list.
        std::erase_if(projects, [&](const Project& project) {
            return roleAt(db, data_->actor(), project.id) == Role::none;
        });
        return projects;
    });
}

std::vector<Project> LocalService::joinableProjects(const HString& hubId) const {
    return data_->read([&](Database& db) {
        // Someone without a role in the hub sees no projects to join, not even open ones, because
        // joining would give no access.
        if (roleAt(db, data_->actor(), hubId) == Role::none)
            return std::vector<Project>();
        return db.all<Project>(
            "WHERE hub = ? AND kind = 'open' AND archived = 0 AND id NOT IN "
            "(SELECT place FROM members WHERE user = ? AND role <> ? AND status = 'ACTIVE') "
            "ORDER BY name COLLATE NAMES",
            hubId, data_->actor(), Role::none);
    });
}

Status LocalService::joinProject(const HString& id) {
    return data_->change([&](Change& change) {
        const Project project = change.need<Project>(id);
        change.allow(project.hubId, Role::reader);
        // Checks the conditions of joinableProjects again, since the project may have been closed
        // or archived after the list was shown.
        if (project.kind != "open" || project.archived)
            throw Refusal("NO_PERMISSION",
                          text("ProjectNotOpen", "Only its administrators can add you to this project."));
        // A new member gets the role that he has in the team, but at most that of an editor. An existing
        // member keeps his role.
        change.db.run(
            "INSERT INTO members VALUES(?, ?, ?, 'ACTIVE') ON CONFLICT DO UPDATE SET role = excluded.role, "
            "status = excluded.status WHERE role = ?",
            id, change.userId, std::min(roleAt(change.db, change.userId, project.hubId), Role::editor),
            Role::none);
        change.announce(LocalServiceEvent::member, LocalServiceEvent::changed, change.userId, id);
    });
}

std::optional<Project> LocalService::project(const HString& id) const {
    return data_->read([&](Database& db) { return db.one<Project>("WHERE id = ?", id); });
}

// The project's own id is left out, so saving it under its present name is fine. Archived projects
// count as well, which means that restoring one can't lead to two equal names in a hub.
static void refuseTakenName(Change& change, const Project& project) {
    if (change.db.value<int>("SELECT 1 FROM projects WHERE hub = ? AND name = ? AND id <> ?", project.hubId,
                             project.name, project.id))
        throw Refusal("NAME_TAKEN", text("ProjectNameTaken",
                                         "There is already a project with this name. Choose another name."));
}

Status LocalService::createProject(const HString& hubId, const HString& name, Project& created,
                                   const HString& kind) {
    return data_->change([&](Change& change) {
        change.need<Hub>(hubId);
        change.allow(hubId, Role::editor);
        // An editor's role in a hub doesn't show whether the hub is read-only, so this has to be
        // asked separately.
        refuseReadOnly(change.db, hubId);
        Project project;
        project.id = newId();
        project.hubId = hubId;
        project.name = checkedName(name);
        project.ownerId = change.userId;
        project.kind = kind;
        project.created = project.modified = change.time;
        refuseTakenName(change, project);
        // Project and root folder refer to each other, so both ids must exist before either is
        // saved. The root folder has the project's name and no parent, which is how other methods
        // recognize it.
        const Store::Folder root = newFolder(change, project.id, {}, project.name);
        project.rootFolderId = root.id;
        change.db.save(root);
        change.db.save(project);
        change.db.run("INSERT INTO members VALUES(?, ?, ?, 'ACTIVE')", project.id, change.userId,
                      Role::administrator);
        change.announce(LocalServiceEvent::project, LocalServiceEvent::added, project.id, hubId);
        created = project;
    });
}

Status LocalService::renameProject(const HString& id, const HString& name) {
    return data_->change([&](Change& change) {
        Project project = change.need<Project>(id);
        // Also refuses an archived project, because its administrators count as readers until it
        // is restored.
        change.allow(id, Role::administrator);
        project.name = checkedName(name);
        project.modified = change.time;
        refuseTakenName(change, project);
        change.db.save(project);
        // The root folder carries the project's name, so both have to change together.
        change.db.run("UPDATE folders SET name = ? WHERE id = ?", project.name, project.rootFolderId);
        change.announce(LocalServiceEvent::project, LocalServiceEvent::changed, id, project.hubId);
    });
}

/// Whether a user may archive the project and restore it, as its owner or as an administrator.
static bool isArchivist(Database& db, const HString& userId, const Project& project) {
    const Role role = roleAt(db, userId, project.id, true);
    // The role is taken as if the project weren't archived. Otherwise an administrator would count
    // as a reader and couldn't restore it. An owner without any role in the project has lost this
    // right.
    return role == Role::administrator || (role != Role::none && userId == project.ownerId);
}

Status LocalService::archiveProject(const HString& id, bool archived) {
    return data_->change([&](Change& change) {
        const Project project = change.need<Project>(id);
        // Uses its own check instead of allow(), which would refuse an archived project and so
        // make restoring impossible.
        if (!isArchivist(change.db, change.userId, project))
            throw Refusal("NO_PERMISSION",
                          text("NoArchivist",
                               "Only the owner and the administrators of the project can archive or restore "
                               "it."));
        change.db.run("UPDATE projects SET archived = ?, modified = ? WHERE id = ?", archived, change.time,
                      id);
        change.announce(LocalServiceEvent::project, LocalServiceEvent::changed, id, project.hubId);
    });
}

Status LocalService::moveProject(const HString& id, const HString& hubId) {
    return data_->change([&](Change& change) {
        Project project = change.need<Project>(id);
        change.need<Hub>(hubId);
        // An archived project stays archived in its new team.
        const auto isAdministrator = [&] {
            // Reads the stored hub of the project, so the answer can differ before and after the
            // project is saved below. It is asked at both points.
            return roleAt(change.db, change.userId, id, true) == Role::administrator;
        };
        // The role for allow() is at most the one just found, so this call refuses in any case. It
        // is there to choose the text.
        if (!isAdministrator())
            change.allow(id, Role::administrator);
        // The user must be at least an editor in the new hub, as for creating a project there. The
        // status of that hub is asked separately, since the role doesn't contain it.
        change.allow(hubId, Role::editor);
        refuseReadOnly(change.db, hubId);
        const HString formerHub = std::exchange(project.hubId, hubId);
        // A name that is taken in the new hub doesn't stop the move. The project gets a number
        // instead, such as "Plan (2)".
        project.name = freeName(project.name, [&](const HString& name) {
            return change.db
                .value<int>("SELECT 1 FROM projects WHERE hub = ? AND name = ? AND id <> ?", hubId, name, id)
                .has_value();
        });
        project.modified = change.time;
        change.db.save(project);
        change.db.run("UPDATE folders SET name = ? WHERE id = ?", project.name, project.rootFolderId);
        // A user who had access only as an administrator of the former hub becomes one of the project.
        if (!isAdministrator())
            change.db.run("INSERT OR REPLACE INTO members VALUES(?, ?, ?, 'ACTIVE')", id, change.userId,
                          Role::administrator);
        // Open invitations move along, since accepting one makes the person a member of the hub
        // stored in it. With the former hub, the project would stay closed to that person.
        change.db.run("UPDATE invitations SET hub = ? WHERE project = ? AND status = 'PENDING'", hubId, id);
        // Runs after the project and the memberships are saved, so holders are judged by their
        // roles in the new hub. Those without a role there lose their reservations and locks.
        change.endReservations(
            change.db.all<Item>("WHERE project = ? AND id IN (SELECT item FROM reservations UNION SELECT "
                                "item FROM locks)",
                                id));
        // Two events, so that the lists of both hubs can follow: the project leaves one and
        // appears in the other.
        change.announce(LocalServiceEvent::project, LocalServiceEvent::removed, id, formerHub);
        change.announce(LocalServiceEvent::project, LocalServiceEvent::added, id, hubId);
    });
}

Status LocalService::deleteProject(const HString& id) {
    return data_->change([&](Change& change) {
        const Project project = change.need<Project>(id);
        // Asks for an administrator of the hub, so being one of the project isn't enough. As the
        // role is checked at the hub, an archived project can be deleted without restoring it
        // first.
        change.allow(project.hubId, Role::administrator);
        change.db.run("DELETE FROM projects WHERE id = ?", id);
        change.db.run("DELETE FROM members WHERE place = ?", id);
        change.db.run("DELETE FROM invitations WHERE project = ?", id);
        change.announce(LocalServiceEvent::project, LocalServiceEvent::removed, id, project.hubId);
    });
}

std::optional<Store::Folder> LocalService::folder(const HString& id) const {
    return data_->read([&](Database& db) { return db.one<Store::Folder>("WHERE id = ?", id); });
}

std::vector<Store::Folder> LocalService::folders(const HString& parentId) const {
    return data_->read([&](Database& db) {
        auto found =
            db.all<Store::Folder>("WHERE parent = ? AND trashed = 0 ORDER BY name COLLATE NAMES", parentId);
        // Configuration folders are kept out of the list of folders because users reach them
        // through their configured design.
        std::erase_if(found, [](const Store::Folder& folder) { return isConfigurationFolder(folder.id); });
        return found;
    });
}

/// Whether the parent has a folder with this name, apart from the one with the id `except`.
static bool hasOtherFolder(Change& change, const HString& parentId, const HString& name,
                           const HString& except) {
    // Folders in the trash don't reserve their names. A restored folder can therefore meet another
    // with its name, which freeFolderName resolves.
    return change.db
        .value<int>("SELECT 1 FROM folders WHERE parent = ? AND name = ? AND trashed = 0 AND id <> ?",
                    parentId, name, except)
        .has_value();
}

static void refuseTakenName(Change& change, const Store::Folder& folder) {
    if (hasOtherFolder(change, folder.parentId, folder.name, folder.id))
        throw Refusal("NAME_TAKEN", text("FolderNameTaken",
                                         "There is already a folder with this name. Choose another name."));
}

Status LocalService::createFolder(const HString& parentId, const HString& name, Store::Folder& created,
                                  const HString& wanted) {
    return data_->change([&](Change& change) {
        const auto parent = change.need<Store::Folder>(parentId);
        change.allow(parentId, Role::editor);
        auto folder = newFolder(change, parent.projectId, parentId, checkedName(name));
        // A wanted id is used if no folder has it, not even one in the trash. Otherwise the new id
        // stays, so the caller must read the id from `created`.
        if (!wanted.empty() && !change.db.one<Store::Folder>("WHERE id = ?", wanted))
            folder.id = wanted;
        refuseTakenName(change, folder);
        change.db.save(folder);
        change.touch(parentId);
        change.announce(LocalServiceEvent::folder, LocalServiceEvent::added, folder.id, parentId);
        created = folder;
    });
}

Status LocalService::renameFolder(const HString& id, const HString& name) {
    return data_->change([&](Change& change) {
        auto folder = change.need<Store::Folder>(id);
        change.allow(id, Role::editor);
        // An empty parent marks the root folder. Renaming it here would let its name differ from
        // that of the project.
        if (folder.parentId.empty())
            throw Refusal("NO_PERMISSION",
                          text("RootFolder", "This is a project's own folder. Rename the project."));
        folder.name = checkedName(name);
        folder.modified = change.time;
        refuseTakenName(change, folder);
        change.db.save(folder);
        change.announce(LocalServiceEvent::folder, LocalServiceEvent::changed, id, folder.parentId);
    });
}

// For moving and restoring, where a taken name shouldn't stop the user. Creating and renaming use
// refuseTakenName instead, as the user has just typed the name there.
static HString freeFolderName(Change& change, const Store::Folder& folder, const HString& parentId) {
    return freeName(folder.name,
                    [&](const HString& name) { return hasOtherFolder(change, parentId, name, folder.id); });
}

Status LocalService::moveFolder(const HString& id, const HString& parentId) {
    return data_->change([&](Change& change) {
        auto folder = change.need<Store::Folder>(id);
        const auto parent = change.need<Store::Folder>(parentId);
        change.allow(id, Role::editor);
        change.allow(parentId, Role::editor);
        // The folder itself and everything below, trashed folders included, so that these change
        // to the new project too.
        const auto inside = change.db.values<HString>(subtree(), id);
        // Moving a folder below itself would cut it off from the root and make a ring of parents,
        // in which the loop of roleAt wouldn't end. A root folder can't be moved at all.
        if (folder.parentId.empty() || std::ranges::find(inside, parentId) != inside.end())
            throw Refusal("INVALID_NAME", text("MoveIntoItself",
                                               "A folder can't be moved into itself. Choose another "
                                               "place."));
        // These checks cover the whole tree and come before the first write. The project is still
        // the former one, where the folder roles of the user have to allow the move.
        change.allowAll(inside, folder.projectId);
        change.refuseLockedIn(inside);
        const HString former = std::exchange(folder.parentId, parentId);
        folder.name = freeFolderName(change, folder, parentId);
        folder.modified = change.time;
        // Saves the new parent but still the former project. The loop below sets the new one,
        // since `inside` contains this folder too.
        change.db.save(folder);
        for (const HString& moved : inside) {
            change.db.run("UPDATE folders SET project = ? WHERE id = ?", parent.projectId, moved);
            change.db.run("UPDATE items SET project = ? WHERE folder = ?", parent.projectId, moved);
            // Judged after the folder has its new parent, so that the roles at the new place
            // decide. Editors there keep their reservations.
            change.endReservations(
                change.db.all<Item>("WHERE folder = ? AND id IN (SELECT item FROM reservations)", moved));
        }
        // Both places have changed, so both get a new time, up to their projects.
        change.touch(former);
        change.touch(parentId);
        change.announce(LocalServiceEvent::folder, LocalServiceEvent::removed, id, former);
        change.announce(LocalServiceEvent::folder, LocalServiceEvent::added, id, parentId);
    });
}

Status LocalService::trashFolder(const HString& id, bool trashed) {
    return data_->change([&](Change& change) {
        auto folder = change.need<Store::Folder>(id);
        // Asks for the role at the parent because a trashed folder gives none, which would make
        // restoring impossible. It also means that a folder inside a deleted one can't be restored
        // before the outer one.
        change.allow(folder.parentId.empty() ? folder.projectId : folder.parentId, Role::editor);
        // Root folders are left alone without an error, and so are folders that are in the wanted
        // state already.
        if (folder.parentId.empty() || folder.trashed == trashed)
            return;
        if (!trashed) {
            // Another folder may have taken the name while this one was in the trash.
            folder.name = freeFolderName(change, folder, folder.parentId);
            change.db.save(folder);
        }
        // 1 marks a deleted folder or item, 2 one that was deleted with its folder and will be restored with
        // it.
        const int from = trashed ? 0 : 2;
        // An example: a file deleted on its own has mark 1. When its folder is deleted, the other
        // files go from 0 to 2 and it keeps its 1. Restoring the folder sets the others from 2 to
        // 0, and the file stays in the trash.
        const int to = trashed ? 2 : 0;
        // The state is compared for the folders below, so one that was deleted earlier on its own
        // is skipped with its contents. The folder itself is included in either direction.
        const auto inside = change.db.values<HString>(subtree("WHERE trashed = ?"), id, from);
        change.allowAll(inside, folder.projectId);
        change.refuseLockedIn(inside);
        for (const HString& each : inside) {
            change.db.run("UPDATE folders SET trashed = ? WHERE id = ?", to, each);
            change.db.run("UPDATE items SET trashed = ? WHERE folder = ? AND trashed = ?", to, each, from);
            if (trashed)
                change.endOwnReservations(each);
        }
        if (trashed) {
            // The loop has given this folder mark 2 like the rest. It has to be 1, since it is the
            // one that the trash shows.
            change.db.run("UPDATE folders SET trashed = 1 WHERE id = ?", id);
            change.noteDeletion(id);
        }
        change.touch(folder.parentId);
        change.announce(LocalServiceEvent::folder,
                        trashed ? LocalServiceEvent::removed : LocalServiceEvent::added, id, folder.parentId);
    });
}

// Prepares the restoring of a single file whose folders are in the trash. The folders come back,
// but their other contents stay deleted, now each on its own. The file keeps its mark, so
// restoring it is a separate step.
Status LocalService::restoreFoldersAround(const HString& itemId) {
    return data_->change([&](Change& change) {
        // With mark 2 the file returns together with its folder, and with 0 or without a row there
        // is nothing to prepare.
        if (change.db.value<int>("SELECT trashed FROM items WHERE id = ?", itemId) != 1)
            return;
        const auto item = change.need<Item>(itemId);
        std::vector<Store::Folder> around;
        // Walks up to the first folder that isn't in the trash and puts each one at the front, so
        // the outermost comes first. The root folder isn't deleted by trashFolder and so ends the
        // walk at the latest.
        for (auto folder = change.need<Store::Folder>(item.folderId); folder.trashed;
             folder = change.need<Store::Folder>(folder.parentId))
            around.insert(around.begin(), folder);
        for (Store::Folder& folder : around) {
            // Works because of the order from outside in: the parent has been restored in the step
            // before, while a trashed one would give no role.
            change.allow(folder.parentId, Role::editor);
            change.db.run(
                "INSERT OR REPLACE INTO deletions SELECT inside.id, time FROM deletions JOIN "
                "(SELECT id FROM items WHERE folder = ? AND trashed = 2 "
                "UNION SELECT id FROM folders WHERE parent = ? AND trashed = 2) AS inside "
                "WHERE deletions.id = ?",
                folder.id, folder.id, around.front().id);
            // Must follow the insertion above, which finds the contents by mark 2 and gives them
            // the deletion time of the outermost folder. With mark 1 they appear in the trash by
            // themselves. A folder that is next in `around` also gets this mark, until its own
            // turn.
            change.db.run("UPDATE items SET trashed = 1 WHERE folder = ? AND trashed = 2", folder.id);
            for (const HString& inner : change.db.values<HString>(
                     "SELECT id FROM folders WHERE parent = ? AND trashed = 2", folder.id)) {
                // Configurations are in the trash with their configured design, whose mark is enough.
                const bool isHidden = isConfigurationFolder(inner);
                change.db.run("UPDATE folders SET trashed = ? WHERE id = ?", !isHidden, inner);
                if (isHidden)
                    change.db.run("UPDATE items SET trashed = 0 WHERE folder = ? AND trashed = 2", inner);
            }
            folder.name = freeFolderName(change, folder, folder.parentId);
            folder.trashed = false;
            change.db.save(folder);
            change.announce(LocalServiceEvent::folder, LocalServiceEvent::added, folder.id, folder.parentId);
        }
    });
}

Time LocalService::deletionTime(const HString& id) const {
    return data_->read([&](Database& db) {
        // 0 means that no deletion was noted for this id.
        return db.value<Time>("SELECT time FROM deletions WHERE id = ?", id).value_or(0);
    });
}

std::vector<Store::Folder> LocalService::trashedFolders(const HString& projectId) const {
    return data_->read([&](Database& db) {
        // Lists folders that were deleted on their own and whose parent is still there, so that
        // they can be restored directly. Those inside another deleted folder appear once that one
        // is back. Folders without a noted time come last, the latest change first.
        return db.all<Store::Folder>(
            "WHERE project = ? AND trashed = 1 AND parent IN (SELECT id FROM folders WHERE trashed = 0) "
            "ORDER BY (SELECT time FROM deletions WHERE deletions.id = folders.id) DESC, modified DESC",
            projectId);
    });
}

bool LocalService::mayArchive(const HString& projectId) const {
    return data_->read([&](Database& db) {
        const auto project = db.one<Project>("WHERE id = ?", projectId);
        // Applies the same rule as archiveProject, so what is offered to the user agrees with what
        // is accepted.
        return project && isArchivist(db, data_->actor(), *project);
    });
}

Role LocalService::role(const HString& placeId, bool evenArchived) const {
    const Role role =
        data_->read([&](Database& db) { return roleAt(db, data_->actor(), placeId, evenArchived); });
    // Configurations are changed only by saving their configured design, so users may only view them.
    return isConfigurationFolder(placeId) ? std::min(role, Role::viewer) : role;
}

Status LocalService::setFolderRole(const HString& folderId, const HString& userId, Role role) {
    return data_->change([&](Change& change) {
        const auto folder = change.need<Store::Folder>(folderId);
        // The role is asked at the project, so a role on the folder itself doesn't allow changing
        // the roles there.
        change.allow(folder.projectId, Role::administrator);
        change.db.run("INSERT OR REPLACE INTO folderRoles VALUES(?, ?, ?)", folderId, userId, role);
        // Covers the whole project, because a folder's role also counts for the folders below it
        // that have none of their own. The new role must be stored by then.
        change.endReservations(folder.projectId, userId);
        change.announce(LocalServiceEvent::folder, LocalServiceEvent::changed, folderId, folder.parentId);
    });
}

}  // namespace Ks
