/*
 * Implements the hubs, projects, folders and files of the data browser on top of the records of
 * LocalService. Lists of projects and folder contents are cached in their owner: a plain call
 * returns what can be had at once, a call with a completion loads them through `Browser::later`,
 * and the await functions block until that is done, so that a plain call afterwards finds them.
 * Changes go through `laterOnline`; the task and its completion share an object that carries the
 * result from one to the other. Permissions come from the user's role in a place, which is asked
 * for at each check.
 */
#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Cloud/Memory.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/ProjectTransfers.h"

#include <optional>

namespace Ks::CloudBrowser {

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// Returns the cached data. If there are none, loads them, or returns nothing if the service would be slow.
/// Callers that can wait use the completion of `Tenant::groups` or `Folder::content`, or `awaitGroups` or
/// `awaitContent`. Offline the data are always loaded, since saving and inserting need them, and a completion
/// may only get an error.
template <class T, class Load>
T answerNow(Kept<T>& kept, std::string_view operation, Load&& load) {
    const bool atOnce = !Browser::get()->isOnline() || service().answersAtOnce(operation);
    // On the slow path an empty result can mean that there is nothing or that nothing has been
    // loaded yet. Callers that must know the difference have to wait first.
    return atOnce ? kept.valueOr(load) : kept.value().value_or(T());
}

/// Calls `ask` with a completion, and waits for it if the service is slow.
Status await(std::string_view operation, const auto& ask) {
    // Nothing is requested here, because `answerNow` uses the same condition and then loads the
    // data itself.
    if (!Browser::get()->isOnline() || service().answersAtOnce(operation))
        return {};
    // Shared with the completion, since the wait can end without an answer. A late completion then
    // still writes to a living object, and the caller gets a default status.
    const auto answer = std::make_shared<std::optional<Status>>();
    ask([answer](const Status& status, const auto&...) { *answer = status; });
    waitUnlessClosing([&] { return answer->has_value(); });
    return answer->value_or(Status());
}

/// Returns the user's role in a place. Offline, it is the one that he had when the connection was lost.
Store::Role roleIn(const HString& placeId) {
    // Has to be a named object that lives until the role has been read. A temporary would be gone
    // before the next statement.
    const LastKnownData whileOffline;
    return service().role(placeId);
}

// Calls `read` only after success, because the id that it uses is filled in by the task that has
// just run. After an error the result is null.
template <class T, class Read>
std::shared_ptr<T> loadIf(const Status& status, Read&& read) {
    return status.isOk() ? Memory::get().load<T>(read) : nullptr;
}

HString fileUrlPart(const HString& id) {
    return Browser::toBase64(id, true);
}

}  // namespace

// Relies on the roles being declared in ascending order of rights, so that a higher one includes
// the lower ones: for `WRITE_ACTION` the table gives editor, which an administrator passes and a
// reader doesn't. An action that isn't in the table is refused to everyone, even to
// administrators, so a new one needs an entry here.
bool allows(Store::Role role, std::string_view action) {
    static const std::map<std::string_view, Store::Role> needed = {
        {Actions::READ_ACTION, Store::Role::reader},
        {Actions::VIEW_ACTION, Store::Role::reader},
        {Actions::WRITE_ACTION, Store::Role::editor},
        {Actions::SHARE_ACTION, Store::Role::editor},
        {Actions::PROJECT_ADMIN_ACTION, Store::Role::administrator}};
    const auto found = needed.find(action);
    return found != needed.end() && role >= found->second;
}

// Takes the first character of the first and of the last word: "left middle right" gives "LR",
// "left" gives "L", and a name that is empty or blank gives an empty text.
IString User::calc_initials(const IString& name) {
    const auto words = QString::fromStdWString(name).split(' ', Qt::SkipEmptyParts);
    QString initials;
    if (!words.isEmpty())
        initials += words.front().at(0);
    if (words.size() > 1)
        initials += words.back().at(0);
    return initials.toUpper().toStdWString();
}

// ---- hubs

HString Tenant::role() const {
    return Store::roleName(roleIn(id()));
}

bool Tenant::isAdmin() const {
    return roleIn(id()) == Store::Role::administrator;
}

bool Tenant::canCreateProjects() const {
    return !isReadOnly() && roleIn(id()) >= Store::Role::editor;
}

Collection<Group> Tenant::groups(const GroupsCompletion& completion) {
    // Captures the id and not `this`, as it is copied into a task that runs later. Archived
    // projects are removed before the objects are made, so the cached list never contains them.
    const auto load = [hub = id()] {
        return Memory::get().load<Group>([&] {
            auto projects = service().projects(hub);
            std::erase_if(projects, [](const Store::Project& project) { return project.archived; });
            return projects;
        });
    };
    // Keeps the hub alive until the task has filled its cache, even if the caller has let go of
    // it.
    const auto self = shared_from_this();
    if (completion) {
        auto found = std::make_shared<Collection<Group>>();
        Browser::get()->later(
            "projects",
            [self, load, found] {
                *found = self->groups_.valueOr(load);
                return Status();
            },
            [completion, found](const Status& status) { completion(status, *found); });
    }
    // This is reached with a completion too. Such a caller gets what is known now as the return
    // value, and the loaded list later.
    return answerNow(groups_, "projects", load);
}

Status Tenant::awaitGroups() {
    return groups_.value() ? Status() : await("projects", [this](const auto& done) { groups(done); });
}

Status Tenant::update() {
    // Done before the hub is looked up, so the next call of `groups` doesn't get the old list,
    // even when the hub is gone.
    groups_.forget();
    if (const auto hub = service().hub(id())) {
        renew(*hub);
        return {};
    }
    return StatusCode::makeError(L"This team no longer exists, or you are not a member of it.", "NOT_FOUND");
}

bool Tenant::createGroup(const HString& name, const Completion<Group>& completion) {
    // The task stores the new project here, and the completion uses its id to read the project
    // back from the service. The return value is true in any case and says nothing about success;
    // an error reaches only the completion.
    auto created = std::make_shared<Store::Project>();
    Browser::get()->laterOnline(
        "createProject", [hub = id(), name, created] { return service().createProject(hub, name, *created); },
        [completion, created](const Status& status) {
            if (completion)
                completion(status, loadIf<Group>(status, [&] { return service().project(created->id); }));
        });
    return true;
}

// ---- projects

std::shared_ptr<Tenant> Group::tenant() const {
    return Browser::get()->getTenantByHubId(hubId());
}

std::shared_ptr<Folder> Group::rootFolder() const {
    std::shared_ptr<Folder> folder;
    Browser::get()->getFolderById(record()->rootFolderId, folder);
    return folder;
}

HString Group::role() const {
    return Store::roleName(roleIn(id()));
}

bool Group::permission(std::string_view action) const {
    return allows(roleIn(id()), action);
}

std::vector<Store::Member> Group::members() const {
    return service().members(id());
}

void Group::leave(const std::function<void(const Status&)>& completion) {
    Browser::get()->laterOnline(
        "leaveProject", [id = id()] { return service().removeMember(id, service().currentUserId()); },
        [completion](const Status& status) {
            if (completion)
                completion(status);
        });
}

// Without a hub, an empty id is passed on. The completion gets the id of the job along with the
// status of starting it, so success doesn't mean that the transfer has finished.
void Group::move(const std::shared_ptr<Tenant>& hub,
                 const std::function<void(const Status&, const HString&)>& completion) {
    auto job = std::make_shared<Store::Job>();
    Browser::get()->laterOnline(
        "moveProject",
        [id = id(), hub = hub ? hub->id() : HString(), job] { return Store::startTransfer(id, hub, *job); },
        [completion, job](const Status& status) {
            if (completion)
                completion(status, job->id);
        });
}

// ---- folders

HString Folder::name() const {
    return Store::isConfigurationFolder(id()) ? "Configurations" : record()->name;
}

// For a root folder this returns null and leaves `status` untouched. Otherwise the result is added
// to `status` instead of replacing it, so that a caller can collect several calls in one object.
std::shared_ptr<Folder> Folder::parent(Status* status) const {
    std::shared_ptr<Folder> folder;
    if (isRoot())
        return folder;
    const Status found = Browser::get()->getFolderById(record()->parentId, folder);
    if (status)
        *status += found;
    return folder;
}

std::shared_ptr<Group> Folder::group() const {
    std::shared_ptr<Group> group;
    Browser::get()->getGroupById(projectId(), group);
    return group;
}

HString Folder::contentLink() const {
    const auto folder = record();
    // A folder in the trash has no link, so callers must expect an empty text.
    return folder->trashed ? HString() : "/folders/api/folders/" + fileUrlPart(folder->id) + "/nodes";
}

bool Folder::permission(std::string_view action) const {
    return allows(roleIn(id()), action);
}

// Files and folders are loaded and cached as one pair. Asking for either therefore loads both, and
// they are equally recent.
Folder::Content Folder::load() {
    const HString folder = id();
    return {Memory::get().load<File>([&] { return service().items(folder); }),
            Memory::get().load<Folder>([&] { return service().folders(folder); })};
}

Folder::Content Folder::contentNow() {
    // The cached content remains after the user has lost his access, so the permission is checked here.
    if (!permission(Actions::READ_ACTION))
        return {};
    return answerNow(content_, "content", [this] { return load(); });
}

Collection<File> Folder::files() {
    return contentNow().first;
}

Collection<Folder> Folder::folders() {
    return contentNow().second;
}

// Lists new files that are still being uploaded to this folder, except imports. The objects are
// made anew by each call and don't go through `Memory`, so those of two calls can't be matched by
// their pointers.
Collection<File> Folder::waitingFiles() const {
    auto uploads = uploadsOfNewFiles(id());
    std::erase_if(uploads, CloudService::isImport);
    std::vector<std::shared_ptr<File>> files;
    for (const Store::Recent& item : arrivingItems(uploads))
        files.push_back(std::make_shared<File>(item));
    return files;
}

// The permission is checked when the task runs. Lacking it is no error: the task still succeeds,
// and both collections are empty. Without a completion, the call just fills the cache.
void Folder::content(const ContentCompletion& completion) {
    auto found = std::make_shared<Content>();
    Browser::get()->later(
        "content",
        [self = shared_from_this(), found] {
            if (self->permission(Actions::READ_ACTION))
                *found = self->content_.valueOr([&] { return self->load(); });
            return Status();
        },
        [completion, found](const Status& status) {
            if (completion)
                completion(status, found->first, found->second, status.isOk());
        });
}

// Unlike `awaitGroups`, this asks even if the content is cached, and so passes through the
// permission check in `content` again.
Status Folder::awaitContent() {
    return await("content", [this](const auto& done) { content(done); });
}

bool Folder::createFolder(const HString& name, const Completion<Folder>& completion) {
    auto created = std::make_shared<Store::Folder>();
    Browser::get()->laterOnline(
        "createFolder",
        [parent = id(), name, created] { return service().createFolder(parent, name, *created); },
        [completion, created](const Status& status) {
            if (completion)
                completion(status, loadIf<Folder>(status, [&] { return service().folder(created->id); }));
        });
    return true;
}

// Describes this folder under "rootFolder", whether or not it is the root of the project. If the
// project or its hub isn't found, the fields concerned are empty texts and not left out.
JSONNode Folder::mergedProjectJson() const {
    JSONNode json;
    const auto project = group();
    const auto hub = project ? project->tenant() : nullptr;
    json["id"] = projectId();
    json["name"] = project ? project->name() : HString();
    json["loquoServer"] = hub ? hub->hubUrl() : HString();
    // Refers to the node inside `json`, so the assignments below fill that one.
    const JSONRef folder = json["rootFolder"];
    folder["fd"] = id();
    folder["parentVd"] = record()->parentId;
    folder["name"] = name();
    folder["contentLink"] = contentLink();
    return json;
}

// ---- files

Store::Time File::lastModified() const {
    // The time and the user are both taken from `LastChange`, so that they belong to the same
    // change.
    return LastChange(*record()).time;
}

HString File::lastModifiedBy() const {
    return LastChange(*record()).userId;
}

std::shared_ptr<Folder> File::parent() const {
    std::shared_ptr<Folder> folder;
    Browser::get()->getFolderById(parentFolderUrn(), folder);
    return folder;
}

std::shared_ptr<Group> File::group() const {
    std::shared_ptr<Group> group;
    Browser::get()->getGroupById(projectId(), group);
    return group;
}

bool File::isSample() const {
    const auto project = group();
    return project && project->isSample();
}

bool File::permission(std::string_view action) const {
    // A file has no role of its own; the one in its folder decides.
    return allows(roleIn(parentFolderUrn()), action);
}

// Empty if the project or its hub isn't found. The ids of the folder and the file are encoded in
// Base64, while that of the project is inserted as it is.
HString File::webUrl() const {
    const auto project = group();
    const auto hub = project ? project->tenant() : nullptr;
    return hub ? hub->hubUrl() + "/g/projects/" + projectId() + "/data/" + fileUrlPart(parentFolderUrn()) +
                     "/" + fileUrlPart(id())
               : HString();
}

Collection<FileVersion> File::versions() const {
    std::vector<std::shared_ptr<FileVersion>> versions;
    // Moves the records out of the returned list, which therefore has to be a copy of its own.
    // Nothing is cached here, so each call asks the service again.
    for (Store::Version& version : service().versions(id()))
        versions.push_back(std::make_shared<FileVersion>(std::move(version)));
    return versions;
}

// Null if the service doesn't have the newest version.
std::shared_ptr<FileVersion> File::latestVersion() const {
    const auto version = service().version(tipVersionUrn());
    return version ? std::make_shared<FileVersion>(*version) : nullptr;
}

// An empty `versionUrn` stands for the newest version.
std::vector<Store::Reference> File::relationships(const HString& versionUrn) const {
    return service().references(versionUrn.empty() ? tipVersionUrn() : versionUrn);
}

// Asks with the id of the file and not with that of a version, unlike `relationships`.
std::vector<Store::Reference> File::usedBy() const {
    return service().usedBy(id());
}

}  // namespace Ks::CloudBrowser
