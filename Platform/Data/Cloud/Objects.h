#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

/// Hubs, projects, folders and files. There is one object in memory for each of them, and it is updated when
/// something changes. Can be used on any thread.
///
/// A request returns immediately. If nothing is cached and the service is slow, its result is empty. If a
/// completion is given, it gets the service's answer later on the user-interface thread, never during the
/// request. Completions may be empty.
namespace Ks::CloudBrowser {

class Tenant;
class Group;
class Folder;
class File;
class User;

/// An immutable list. Copying is cheap, and iterating needs no lock.
template <class T>
class Collection {
public:
    using Pointer = std::shared_ptr<T>;

    Collection() : entries_(std::make_shared<const std::vector<Pointer>>()) {}
    Collection(std::vector<Pointer> entries)
        : entries_(std::make_shared<const std::vector<Pointer>>(std::move(entries))) {}

    std::size_t count() const { return entries_->size(); }
    bool empty() const { return entries_->empty(); }
    /// Returns the entry at an index, or null if the index is too large.
    Pointer operator[](std::size_t index) const { return index < count() ? (*entries_)[index] : nullptr; }
    Pointer find(std::string_view id) const {
        for (const Pointer& entry : *entries_)
            if (entry->id() == id)
                return entry;
        return nullptr;
    }
    auto begin() const { return entries_->begin(); }
    auto end() const { return entries_->end(); }
    /// Compares identity: equal lists with different storage are not the same.
    friend bool operator==(const Collection&, const Collection&) = default;

private:
    std::shared_ptr<const std::vector<Pointer>> entries_;
};

template <class T>
using Completion = std::function<void(const Status&, std::shared_ptr<T>)>;
using GroupsCompletion = std::function<void(const Status&, const Collection<Group>&)>;
/// The parameters are the status, the files, the folders, and whether the list is complete.
using ContentCompletion =
    std::function<void(const Status&, const Collection<File>&, const Collection<Folder>&, bool)>;

/// The actions that a role may allow. `READ_ACTION` and `VIEW_ACTION` need the same role.
namespace Actions {
inline const HString READ_ACTION = "READ";
inline const HString VIEW_ACTION = "VIEW";
inline const HString WRITE_ACTION = "WRITE";
inline const HString SHARE_ACTION = "SHARE";
inline const HString PROJECT_ADMIN_ACTION = "PROJECT_ADMIN";
}  // namespace Actions

bool allows(Store::Role role, std::string_view action);

/// An object with a record of the service, which is replaced when the service reports a change.
template <class Record>
class Held {
public:
    explicit Held(Record record) { renew(std::move(record)); }
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

    std::shared_ptr<const Record> record() const {
        const std::lock_guard lock(mutex_);
        return record_;
    }
    HString id() const { return record()->id; }
    void renew(Record record) {
        auto latest = std::make_shared<const Record>(std::move(record));
        const std::lock_guard lock(mutex_);
        record_.swap(latest);
    }

private:
    /// A mutex, since std::atomic<std::shared_ptr> of libstdc++ 12 has a data race: it lets the next writer
    /// change the pointer while it is still being read.
    mutable std::mutex mutex_;
    std::shared_ptr<const Record> record_;
};

/// A cached value that is valid until something changes.
template <class T>
class Kept {
public:
    std::optional<T> value() const {
        const std::lock_guard lock(mutex_);
        return value_;
    }
    void forget() {
        const std::lock_guard lock(mutex_);
        ++changes_;
        value_.reset();
    }
    /// Returns the cached value, or loads it. If something changes during the loading, the result isn't
    /// cached.
    template <class Load>
    T valueOr(Load&& load) {
        int before;
        {
            const std::lock_guard lock(mutex_);
            if (value_)
                return *value_;
            before = changes_;
        }
        T loaded = load();
        const std::lock_guard lock(mutex_);
        if (changes_ == before)
            value_ = loaded;
        return loaded;
    }

private:
    mutable std::mutex mutex_;
    std::optional<T> value_;
    int changes_ = 0;
};

class User : public Held<Store::User> {
public:
    using Held::Held;

    IString displayName() const { return ToIString(record()->name()); }
    HString firstName() const { return record()->firstName; }
    HString lastName() const { return record()->lastName; }
    HString email() const { return record()->email; }
    /// Returns up to two letters that are shown for a user without a picture.
    static IString calc_initials(const IString& name);
};

/// A hub, also called team.
class Tenant : public Held<Store::Hub>, public std::enable_shared_from_this<Tenant> {
public:
    enum Type { personal = 1, team = 2 };
    using Held::Held;

    HString name() const { return record()->name; }
    HString hubId() const { return id(); }
    HString tenantId() const { return id(); }
    HString hubUrl() const { return record()->url(); }
    HString region() const { return record()->region; }
    HString status() const { return record()->status; }
    HString product() const { return record()->product; }
    HString edition() const { return record()->edition; }
    HString ownerId() const { return record()->ownerId; }
    HString urn() const { return "urn:varn.local:hub:" + id(); }
    int type() const { return record()->isPersonal() ? personal : team; }
    bool isReadOnly() const { return record()->status == "READ_ONLY"; }
    bool isMigrated() const { return record()->migrated; }
    /// The role of the signed-in user in this hub: "ADMIN", "EDITOR", "VIEWER", "READER" or empty.
    HString role() const;
    bool isAdmin() const;
    bool canCreateProjects() const;

    /// Returns the projects for lists, without archived ones.
    Collection<Group> groups(const GroupsCompletion& completion = {});
    /// Waits until `groups` has all projects, even if the service is slow.
    Status awaitGroups();
    /// Reads the hub's record again, and removes the cached list of projects, so that the next request loads
    /// it.
    Status update();
    /// Returns true when the request was started.
    bool createGroup(const HString& name, const Completion<Group>& completion);

private:
    friend class Memory;
    Kept<Collection<Group>> groups_;
};

/// A project.
class Group : public Held<Store::Project>, public std::enable_shared_from_this<Group> {
public:
    using Held::Held;

    HString name() const { return record()->name; }
    HString urn() const { return "urn:varn.local:project:" + id(); }
    HString ownerId() const { return record()->ownerId; }
    HString hubId() const { return record()->hubId; }
    HString type() const { return record()->kind; }
    bool isSample() const { return record()->isSample(); }
    /// Whether this is a project for trying out the program. Unlike a sample, it can be changed, but dialogs
    /// recommend another project for designs.
    bool isDemo() const { return record()->kind == "demo"; }
    bool isArchived() const { return record()->archived; }
    bool isLegacy() const { return record()->kind == "legacy"; }
    /// Whether the project isn't offered for saving. This applies to samples, libraries and archived
    /// projects.
    bool isExcluded() const { return record()->archived || isSample() || record()->kind == "library"; }

    std::shared_ptr<Tenant> tenant() const;
    std::shared_ptr<Folder> rootFolder() const;
    HString role() const;
    bool hasAccess() const { return permission(Actions::READ_ACTION); }
    bool permission(std::string_view action) const;
    std::vector<Store::Member> members() const;

    /// Ends the user's membership.
    void leave(const std::function<void(const Status&)>& completion);
    /// Moves the project to another hub. This is a job whose state `Browser::getJobStatus` returns.
    void move(const std::shared_ptr<Tenant>& hub,
              const std::function<void(const Status&, const HString& jobId)>& completion);
};

class Folder : public Held<Store::Folder>, public std::enable_shared_from_this<Folder> {
public:
    using Held::Held;

    HString urn() const { return id(); }
    /// The root folder has the same name as its project.
    HString name() const;
    HString displayName() const { return name(); }
    Store::Time lastModified() const { return record()->modified; }
    bool isRoot() const { return record()->parentId.empty(); }
    /// Whether the folder is shown in lists of samples and libraries.
    enum Kind { hidden = 0, listed = 1 };
    int kind() const { return record()->trashed ? hidden : listed; }
    std::shared_ptr<Folder> parent(Status* status = nullptr) const;
    std::shared_ptr<Group> group() const;
    HString projectId() const { return record()->projectId; }
    /// Only used to check whether the folder is in the trash: then it is empty. Otherwise it is an address
    /// that no server answers.
    HString contentLink() const;
    bool permission(std::string_view action) const;

    Collection<File> files();
    Collection<Folder> folders();
    /// New designs that were saved into this folder. They are in `files` only after their upload.
    Collection<File> waitingFiles() const;
    /// Waits in the background for the content, even if the service is slow. `files` and `folders` return
    /// nothing then, unless the content is cached.
    void content(const ContentCompletion& completion);
    /// Waits until `files` and `folders` are complete, even if the service is slow.
    Status awaitContent();
    bool createFolder(const HString& name, const Completion<Folder>& completion);
    /// Describes the project, with this folder as its root: {"id", "name", "loquoServer", "rootFolder":
    /// {"fd", "parentVd", "name", "contentLink"}}. "loquoServer" is the address of the hub, "fd" the id of
    /// the folder, and "parentVd" the id of the folder that contains it.
    JSONNode mergedProjectJson() const;

private:
    friend class Memory;
    using Content = std::pair<Collection<File>, Collection<Folder>>;
    Content load();
    Content contentNow();
    Kept<Content> content_;
};

/// The root folders of sample and library projects.
using WIPFolderColl = Collection<Folder>;

class FileVersion : public Held<Store::Version> {
public:
    using Held::Held;

    HString urn() const { return id(); }
    HString name() const { return record()->name; }
    int number() const { return record()->number; }
    Store::Time creationTime() const { return record()->created; }
    HString createdBy() const { return record()->createdBy; }
    HString description() const { return record()->description; }
    HString milestone() const { return record()->milestone; }
    /// "part", "sheetMetal" or "assembly"; empty for other designs.
    HString designKind() const { return JSONNode(record()->properties)["designKind"].asHString(); }
};

class File : public Held<Store::Item>, public std::enable_shared_from_this<File> {
public:
    enum FileStatus {
        complete = 1,
        temporary = 2,
        saving = 3,
        deleting = 4,
        opening = 5,
        caching = 6,
        savedOffline = 7
    };
    using Held::Held;

    HString name() const { return record()->name; }
    HString lineageUrn() const { return id(); }
    HString tipVersionUrn() const { return record()->tipVersionId(); }
    int tipVersion() const { return record()->tipVersion; }
    HString extension() const { return record()->extension; }
    HString mimeType() const { return record()->mimeType; }
    HString subType() const { return record()->subType; }
    std::int64_t size() const { return record()->size; }
    Store::Time lastModified() const;
    HString lastModifiedBy() const;
    HString projectId() const { return record()->projectId; }
    HString parentFolderUrn() const { return record()->folderId; }
    std::shared_ptr<Folder> parent() const;
    std::shared_ptr<Group> group() const;
    bool isSample() const;
    bool isReadOnly() const { return !permission(Actions::WRITE_ACTION); }
    bool permission(std::string_view action) const;
    /// The address of the file's web page in the hub.
    HString webUrl() const;

    int status() const { return status_; }
    /// Newest first.
    Collection<FileVersion> versions() const;
    std::shared_ptr<FileVersion> latestVersion() const;
    std::vector<Store::Reference> relationships(const HString& versionUrn = {}) const;
    std::vector<Store::Reference> usedBy() const;

private:
    friend class Browser;
    std::atomic<int> status_{complete};
};

}  // namespace Ks::CloudBrowser
