#pragma once

#include "Platform/Base/Text.h"

#include <cstdint>
#include <filesystem>
#include <vector>

/// What the local service keeps. Records are copies: changing one changes nothing in the service.
namespace Ks::Store {

/// Milliseconds since 1970, UTC.
using Time = std::int64_t;
Time now();

/// What a user may do at a place. Each role includes those before it.
enum class Role { none = 0, reader = 1, viewer = 2, editor = 3, administrator = 4 };

struct User {
    HString id;
    HString firstName;
    HString lastName;
    HString email;
    HString name() const { return lastName.empty() ? firstName : firstName + " " + lastName; }
};

struct Hub {
    /// Also the first host label of the hub's address: small letters, digits and hyphens.
    HString id;
    HString name;
    HString edition = "business";  // or "personal"
    HString product = "veltra";
    HString region = "US";
    HString status = "Active";  // or "READ_ONLY"
    HString ownerId;
    bool migrated = true;
    Time created = 0;

    bool isPersonal() const { return edition == "personal"; }
    /// The hub's address, without a slash at its end.
    HString url() const { return "https://" + id + ".varn.local"; }
};

struct Member {
    HString userId;
    Role role = Role::none;
    HString status = "ACTIVE";  // or "INVITED", "PENDING"
};

struct Project {
    HString id;
    HString hubId;
    HString name;
    HString ownerId;
    HString rootFolderId;
    HString kind = "controlled";  // or "legacy", "demo", "library", "sample"; samples can only be read
    bool archived = false;
    Time created = 0;
    Time modified = 0;

    bool isSample() const { return kind == "sample"; }
};

struct Folder {
    HString id;
    HString projectId;
    HString parentId;  // empty for the root folder of a project
    HString name;
    HString createdBy;
    Time created = 0;
    Time modified = 0;
    bool trashed = false;
};

/// A design, drawing or other file with its versions.
struct Item {
    HString id;  // its lineage URN
    HString folderId;
    HString projectId;
    HString name;
    HString extension;  // without a dot
    HString mimeType;
    HString subType;
    int tipVersion = 0;
    /// The newest version's milestone.
    HString milestone;
    std::int64_t size = 0;
    HString createdBy;
    HString modifiedBy;
    Time created = 0;
    Time modified = 0;
    bool trashed = false;

    /// The URN of the newest version.
    HString tipVersionId() const;
};

/// An item that the user has worked with.
struct Recent : Item {
    Time opened = 0;
};

struct Version {
    HString id;  // its version URN
    HString itemId;
    int number = 0;
    HString name;
    std::int64_t size = 0;
    HString createdBy;
    Time created = 0;
    HString description;
    /// A milestone's name; empty for ordinary versions.
    HString milestone;
    HString milestoneDescription;
    /// What else callers keep with a version, as JSON.
    HString properties;
    /// Names its bytes and those of its picture; equal names mean equal bytes.
    HString content;
    HString thumbnail;
};

/// A version uses another item.
struct Reference {
    HString fromVersionId;
    HString toItemId;
    /// The version in use; 0 for the newest.
    int toVersion = 0;
    HString kind = "XREF";  // or "DERIVED", "DRAWING": a drawing refers to its design
    HString name;
};

/// What a new version consists of. It exists once everything of it is on disk, or not at all.
struct NewVersion {
    /// The item that gets the version. One that does not exist is created with it, in `folderId`.
    HString itemId;
    HString folderId;
    /// Renames an existing item when it differs; empty keeps the name.
    HString name;
    HString extension;
    HString mimeType;
    HString subType;
    HString description;
    HString properties;
    std::filesystem::path file;
    /// The program itself wrote `file` and never changes it in place: the store then shares it instead of
    /// copying.
    bool shareFile = false;
    /// A small picture (PNG), if there is one.
    std::filesystem::path thumbnail;
    std::vector<Reference> references;
    /// Names the upload. Sent again after a crash, the same upload answers the version that it has already
    /// made.
    HString requestId;
    /// The names under which `takeFiles` has stored the file and the picture.
    HString storedFile, storedThumbnail;
};

struct Comment {
    HString id;
    HString itemId;
    int version = 0;
    HString parentId;
    HString authorId;
    HString text;
    /// Camera, markup, picture and the like, as JSON.
    HString properties;
    Time created = 0;
    Time modified = 0;
};

struct PublicLink {
    HString id;
    HString versionId;
    bool downloadEnabled = true;
    bool passwordProtected = false;
    Time created = 0;
    Time expires = 0;  // 0: never
};

struct Job {
    HString id;
    HString type;
    HString state = "IN_PROGRESS";  // then "FINISHED" or "FAILED"
    int progress = 0;               // 0 to 100
    HString ownerId;
    HString properties;  // JSON
    Time created = 0;
    Time modified = 0;
};

/// Someone works on an item and asks others not to.
struct Reservation {
    HString itemId;
    HString userId;
    HString note;
    Time created = 0;
};

/// Someone has an item open.
struct Use {
    HString itemId;
    HString userId;
    Time since = 0;
};

struct Invitation {
    HString id;
    HString hubId;
    HString projectId;  // empty: to the hub only
    HString email;
    Role role = Role::editor;
    HString fromUserId;
    HString status = "PENDING";  // then "ACCEPTED" or "DECLINED"
    Time created = 0;
};

HString newId();
/// How the cloud names the kind of a file, by its ending without a dot.
HString mimeTypeOf(std::string_view extension);

/// URNs. Version to lineage and back is pure text.
HString newLineageId();
HString newFolderId();
HString versionId(std::string_view lineageId, int number);
HString lineageOfVersion(std::string_view versionId);
int numberOfVersion(std::string_view versionId);
bool isVersionId(std::string_view text);
bool isLineageId(std::string_view text);
bool isFolderId(std::string_view text);
/// The folder with the members of a configured design. It lies beside the design, and no list shows it.
HString configurationFolderId(std::string_view lineageId);
bool isConfigurationFolder(std::string_view folderId);

}  // namespace Ks::Store
