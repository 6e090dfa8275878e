#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <chrono>
#include <memory>
#include <optional>

namespace Ks {

/// The embedded service. It stores hubs, projects and designs on this machine, safely against crashes. Each
/// call is synchronous, may come from any thread and never needs the user-interface thread. Calls act for the
/// signed-in user, or for the user of a `LocalServiceActor`. When a call fails, nothing has changed. Errors
/// have codes that callers may compare, such as "NOT_FOUND", "NO_PERMISSION", "NAME_TAKEN", "DISK_FULL",
/// "FILE" for other problems with files, and "CB_RTO" when the service does not answer.
class LocalService {
public:
    /// The data in the user's data folder are opened when they are first needed, unless `open` was called.
    static LocalService* get();

    /// Opens the data below `folder`. Only one program can use them: this waits up to `wait` milliseconds for
    /// another one to end, and then returns "ALREADY_RUNNING". The caller should show the user the warnings
    /// in the status: stored files are missing, or the database doesn't know them.
    Status open(const std::filesystem::path& folder = {}, int wait = 0);
    /// Ends all work and releases the folder.
    void close();
    bool isOpen() const;
    /// Returns an error while the data folder is missing, because it was moved or its disk was removed. Files
    /// written to its path meanwhile would be lost.
    Status checkFolder() const;

    /// With `keep`, `LastKnownData` reads the state of this moment from now on. Otherwise, the kept state is
    /// deleted. Call it on the user-interface thread.
    void keepLastKnown(bool keep);

    /// Makes all calls of `work` on this thread one change. When it returns an error, or the program ends
    /// meanwhile, nothing has changed. Other changes wait for it, so it should be short.
    Status atomically(const std::function<Status()>& work);

    // ---- users
    void signIn(const HString& userId);
    void signOut() { signIn({}); }
    /// The user for whom this thread's calls act.
    HString currentUserId() const;
    /// The user of this machine. He exists from the first start; the sign-in page asks for his name and a
    /// password.
    HString localUserId() const;
    std::optional<Store::User> user(const HString& id) const;
    std::optional<Store::User> userByEmail(const HString& email) const;
    std::vector<Store::User> users() const;
    Status saveUser(const Store::User& user);

    // ---- hubs and members. Members belong to a place, which is a hub or a project.
    std::vector<Store::Hub> hubs() const;
    std::optional<Store::Hub> hub(const HString& id) const;
    Status createHub(const HString& name, const HString& edition, Store::Hub& created);
    /// Creates a hub with these projects. A team also gets a project with the designs that come with the
    /// program. When any part fails, there is no hub.
    Status createFilledHub(const HString& name, const HString& edition, const std::vector<HString>& projects,
                           Store::Hub& created);
    Status saveHub(const Store::Hub& hub);
    std::vector<Store::Member> members(const HString& placeId) const;
    Status setMember(const HString& placeId, const Store::Member& member);
    Status removeMember(const HString& placeId, const HString& userId);

    // ---- projects
    std::vector<Store::Project> projects(const HString& hubId) const;
    std::optional<Store::Project> project(const HString& id) const;
    Status createProject(const HString& hubId, const HString& name, Store::Project& created,
                         const HString& kind = "controlled");
    Status renameProject(const HString& id, const HString& name);
    Status archiveProject(const HString& id, bool archived = true);
    /// Whether the user may archive the project, and restore it.
    bool mayArchive(const HString& projectId) const;
    Status moveProject(const HString& id, const HString& hubId);
    /// Deletes a project permanently. Its files stay stored, so that designs that refer to them can say why
    /// they are missing.
    Status deleteProject(const HString& id);
    /// Projects of the kind "open" that the user doesn't belong to. All members of their team may join them.
    std::vector<Store::Project> joinableProjects(const HString& hubId) const;
    Status joinProject(const HString& id);

    // ---- folders. Their permissions apply to everything below, unless a folder there has its own.
    std::optional<Store::Folder> folder(const HString& id) const;
    std::vector<Store::Folder> folders(const HString& parentId) const;
    /// The folder gets the id `wanted`, if that is given and no folder has it.
    Status createFolder(const HString& parentId, const HString& name, Store::Folder& created,
                        const HString& wanted = {});
    Status renameFolder(const HString& id, const HString& name);
    Status moveFolder(const HString& id, const HString& parentId);
    /// Moves a folder with everything inside into the trash, or back.
    Status trashFolder(const HString& id, bool trashed = true);
    /// Restores the deleted folders around a file that was deleted by itself, so that it can come back. What
    /// was deleted with these folders stays in the trash, and can be restored separately.
    Status restoreFoldersAround(const HString& itemId);
    /// When a file or folder in the trash was deleted; 0 if that is unknown.
    Store::Time deletionTime(const HString& id) const;
    /// Deleted folders whose parent folder still exists, so that they can be restored to their place.
    std::vector<Store::Folder> trashedFolders(const HString& projectId) const;
    /// What the user may do in a hub, project or folder. `evenArchived` returns the role in an archived
    /// project as if it were restored.
    Store::Role role(const HString& placeId, bool evenArchived = false) const;
    Status setFolderRole(const HString& folderId, const HString& userId, Store::Role role);

    // ---- items
    std::optional<Store::Item> item(const HString& id) const;
    std::vector<Store::Item> items(const HString& folderId) const;
    /// The item with exactly this name and extension.
    std::optional<Store::Item> itemByName(const HString& folderId, const HString& name,
                                          const HString& extension) const;
    std::vector<Store::Item> search(const HString& hubId, const HString& text, int limit = 100) const;
    Status renameItem(const HString& id, const HString& name);
    Status moveItem(const HString& id, const HString& folderId);
    /// Creates the folder for the members of a configured design, or moves it. `folderId` is the folder that
    /// contains the design.
    Status keepConfigurationsIn(const HString& designId, const HString& folderId);
    Status trashItem(const HString& id, bool trashed = true);
    std::vector<Store::Item> trashedItems(const HString& projectId) const;

    // ---- versions
    Status addVersion(const Store::NewVersion& version, Store::Version& created);
    /// Copies and flushes the files of a version before it is added. Within `atomically`, where other changes
    /// wait, `addVersion` then has only to store the records.
    Status takeFiles(Store::NewVersion& version);
    std::optional<Store::Version> version(const HString& versionId) const;
    /// Newest first.
    std::vector<Store::Version> versions(const HString& itemId) const;
    std::vector<Store::Version> milestones(const HString& itemId) const;
    /// The versions that one change has stored at this time in a folder, also of items in the trash.
    std::vector<Store::Version> versionsStoredAt(Store::Time time, const HString& folderId) const;
    /// The file of a version, which may be read or linked but never changed. Empty when there is no such
    /// version.
    std::filesystem::path content(const HString& versionId) const;
    /// Puts a version's file at `target`, as a hard link if possible. Never write into that file.
    Status fetch(const HString& versionId, const std::filesystem::path& target) const;
    std::filesystem::path thumbnail(const HString& versionId) const;
    Status setThumbnail(const HString& versionId, const std::filesystem::path& picture);
    Status describeVersion(const HString& versionId, const HString& description);
    /// An empty name makes the milestone an ordinary version again.
    Status setMilestone(const HString& versionId, const HString& name, const HString& description);
    /// What a version refers to.
    std::vector<Store::Reference> references(const HString& versionId) const;
    /// Which items refer to an item, or to one of its configurations, in their newest versions.
    std::vector<Store::Reference> usedBy(const HString& itemId) const;
    /// What refers to exactly this version. If several versions of an item do, only the last of them counts.
    std::vector<Store::Reference> usedByVersion(const HString& versionId) const;

    // ---- data of the user
    std::vector<Store::Recent> recents(int limit = 1000, bool evenTrashed = false) const;
    Status addRecent(const HString& itemId);
    Status removeRecent(const HString& itemId);

    // ---- collaboration
    std::vector<Store::Comment> comments(const HString& itemId) const;
    /// Adds a comment, or changes the one with this id.
    Status saveComment(Store::Comment& comment);
    Status removeComment(const HString& id);
    std::optional<Store::PublicLink> publicLink(const HString& versionId) const;
    /// An empty password keeps the link's password. Without `passwordProtected`, the link loses it.
    Status savePublicLink(Store::PublicLink& link, const HString& password = {});
    Status removePublicLink(const HString& versionId);
    /// Whether a link is valid now and the password is right, if it needs one. `versionId` is also set if
    /// only the password is wrong.
    bool opensPublicLink(const HString& linkId, const HString& password, HString& versionId) const;
    std::optional<Store::Reservation> reservation(const HString& itemId) const;
    std::vector<Store::Reservation> reservations() const;
    /// While somebody has reserved an item, new versions of other people are refused with "RESERVED".
    Status reserve(const HString& itemId, const HString& note);
    Status release(const HString& itemId);
    /// Who has which item open, in the order of opening.
    std::vector<Store::Use> uses() const;
    Status use(const HString& itemId, bool isOpen);
    /// Nobody can add a version to a locked item. This is refused with "RESERVED" too.
    bool isLocked(const HString& itemId) const;
    std::vector<HString> lockedItems() const;
    Status lock(const HString& itemId, bool locked);
    std::vector<Store::Invitation> invitations() const;
    /// All unanswered invitations to a hub or its projects, whoever was invited.
    std::vector<Store::Invitation> openInvitations(const HString& hubId) const;
    Status invite(Store::Invitation& invitation);
    Status answerInvitation(const HString& id, bool accept);

    std::vector<Store::Job> jobs() const;
    std::optional<Store::Job> job(const HString& id) const;
    Status saveJob(Store::Job& job);

    /// The content of all hubs except what is in the trash, for scripts and tests: {"hubs": [{"projects":
    /// [{"folders", "items"}]}]}.
    HString tree() const;
    /// Reads everything that is stored and reports what is damaged or missing.
    Status check() const;

    /// Waits or fails like a remote service, when text commands have switched that on. Functions that
    /// simulate a request over the network call it first, on a worker thread. A delay counts from the time
    /// `asked`.
    Status answer(std::string_view operation,
                  std::chrono::steady_clock::time_point asked = std::chrono::steady_clock::now()) const;
    bool answersAtOnce(std::string_view operation) const;
    /// The HTTP code of an answer now. If the service gives no answer, it is 28, the code of libcurl for a
    /// timeout.
    int answerCode(std::string_view operation) const;
    /// `how` is "good", "slow" (by so many milliseconds), "failing", "nonsense" (an answer that can't be
    /// read), "absent" (no answer), or the HTTP code of a refusal. The operation is the name with which
    /// callers ask for an `answer`, such as "upload"; an empty one means all.
    Status answers(const HString& how, int milliseconds = 2000, const HString& operation = {});
    /// `state` is "good", "full" or "read-only". Changes then behave as on such a disk.
    Status disk(const HString& state);

private:
    LocalService();
    ~LocalService();
    struct Data;
    std::unique_ptr<Data> data_;
};

/// While this object exists, calls from this thread act for another user.
class LocalServiceActor {
public:
    explicit LocalServiceActor(const HString& userId);
    ~LocalServiceActor();
    LocalServiceActor(const LocalServiceActor&) = delete;
    LocalServiceActor& operator=(const LocalServiceActor&) = delete;
    /// Whether this thread acts for a certain user, whoever is signed in.
    static bool isActing();

private:
    HString former_;
};

/// While this object exists and the program works offline, this thread reads the data as they were when it
/// went offline, without later changes of others. With `isWanted` false it reads the present data, even
/// inside another such object. Has no effect on other threads than the user-interface thread.
class LastKnownData {
public:
    explicit LastKnownData(bool isWanted = true);
    ~LastKnownData();
    LastKnownData(const LastKnownData&) = delete;
    LastKnownData& operator=(const LastKnownData&) = delete;

private:
    const bool former_;
};

/// Data of the service were changed, by this user or by another one.
class LocalServiceEvent : public Event {
public:
    enum Kind {
        user,
        hub,
        member,
        project,
        folder,
        item,
        version,
        recent,
        comment,
        publicLink,
        reservation,
        use,
        lock,
        invitation,
        job
    };
    enum Action { added, changed, removed };

    LocalServiceEvent(Kind kind, Action action, HString id, HString placeId, HString userId,
                      bool onAnyThread = false)
        : Event(after, onAnyThread),
          kind(kind),
          action(action),
          id(std::move(id)),
          placeId(std::move(placeId)),
          userId(std::move(userId)) {}

    Kind kind;
    Action action;
    HString id;
    /// Where it is, or was if it is removed: the hub of a project, the folder of a folder or item, the item
    /// of a version or comment.
    HString placeId;
    /// The user who has made the change.
    HString userId;
};

class LocalServiceEventSite : public EventSite {
public:
    /// Called on the user-interface thread.
    virtual void serviceChanged(LocalServiceEvent&) {}
    /// Called immediately, on the thread that makes the change. Without `listenOnAnyThread`, only for changes
    /// on the user-interface thread.
    virtual void serviceChangedOnAnyThread(LocalServiceEvent&) {}
};

class LocalServiceEventSource : public EventSource<LocalServiceEventSite> {
public:
    static LocalServiceEventSource* get();
    void fireChanged(const LocalServiceEvent& event);
};

}  // namespace Ks
