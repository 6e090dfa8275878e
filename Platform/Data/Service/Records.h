#pragma once

#include "Platform/Base/Text.h"

#include <cstdint>
#include <filesystem>
#include <vector>

/// The records of the local service. They are copies: changing one changes nothing in the service.
namespace Ks::Store {

/// Milliseconds since 1970, UTC.
using Time = std::int64_t;
Time now();

/// The rights of a user at a place. Each role includes the ones before it. The service allows a viewer no
/// more than a reader, but menus of the home tab offer a viewer more, such as the details of a file.
enum class Role { none = 0, reader = 1, viewer = 2, editor = 3, administrator = 4 };

struct User {
    HString id;
    HString firstName;
    HString lastName;
    HString email;
    HString name() const { return lastName.empty() ? firstName : firstName + " " + lastName; }
};

struct Hub {
    /// Also the first part of the hub's host name: small letters, digits and hyphens.
    HString id;
    HString name;
    HString edition = "business";  // or "personal"
    HString product = "veltra";
    HString region = "US";
    HString status = "Active";  // or "READ_ONLY", "Setup", "Inactive", "Failed"
    HString ownerId;
    /// A hub is migrated when its data and projects are ready for the home tab.
    bool migrated = true;
    Time created = 0;

    bool isPersonal() const { return edition == "personal"; }
    /// The hub's address, without a slash at its end.
    HString url() const { return "https://" + id + ".varn.local"; }
};

struct Member {
    HString userId;
    Role role = Role::none;
    HString status = "ACTIVE";  // with any other status, the member has no rights
};

struct Project {
    HString id;
    HString hubId;
    HString name;
    HString ownerId;
    HString rootFolderId;
    /// The usual kind is "controlled": administrators choose the members. Everybody in the team can join an
    /// "open" project. A "sample" can only be read. A "library" isn't offered for saving. A "demo" is for
    /// trying out the program. "legacy" and "secret" projects differ from "controlled" ones only in what
    /// pages and dialogs show.
    HString kind = "controlled";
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
    /// The name of the newest version if that is a milestone; empty otherwise.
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
    /// Further data as JSON: what `PartNumbers::versionProperties` returns, and keys that callers add, such
    /// as "row" for a configuration.
    HString properties;
    /// The names of its content and of its picture in the store. Equal names mean equal bytes.
    HString content;
    HString thumbnail;
};

/// A reference from a version to another item.
struct Reference {
    HString fromVersionId;
    HString toItemId;
    /// The version in use; 0 for the newest.
    int toVersion = 0;
    HString kind = "XREF";  // or "DERIVED", "DRAWING": a drawing refers to its design
    HString name;
};

/// The data for a new version. It is stored completely or not at all.
struct NewVersion {
    /// The item that gets the version. If it doesn't exist, it is created in `folderId`.
    HString itemId;
    HString folderId;
    /// Renames an existing item if it differs; an empty name changes nothing.
    HString name;
    HString extension;
    HString mimeType;
    HString subType;
    HString description;
    HString properties;
    std::filesystem::path file;
    /// Set if the program has written `file` and `thumbnail` itself and never changes them in place. The
    /// store then begins with hard links to them, and copies them later in the background.
    bool shareFile = false;
    /// A small picture (PNG), if there is one.
    std::filesystem::path thumbnail;
    std::vector<Reference> references;
    /// The id of the upload. When the same upload is sent again after a crash, the version that it has
    /// already created is returned.
    HString requestId;
    /// The names in the store, once `takeFiles` has stored the file and the picture.
    HString storedFile, storedThumbnail;
};

struct Comment {
    HString id;
    HString itemId;
    int version = 0;
    HString parentId;
    HString authorId;
    HString text;
    /// Camera, links to bodies, picture and the like, as JSON. `CommentsService.cpp` makes it from a
    /// `RequestData`.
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
    HString properties;  // JSON; its keys depend on the type
    Time created = 0;
    Time modified = 0;
};

/// Somebody works on an item, so that others can't save it.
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
/// The MIME type of a file, by its extension without a dot.
HString mimeTypeOf(std::string_view extension);

/// Functions for URNs. They convert only the text, and don't check whether the object exists.
HString newLineageId();
/// Returns the id of an item that is made from another one. For the same purpose, it is always the same.
HString derivedLineageId(const HString& lineageId, const HString& purpose);
HString newFolderId();
/// Returns the id of a folder inside another one. For the same purpose, it is always the same.
HString derivedFolderId(const HString& parentId, const HString& purpose);
HString versionId(std::string_view lineageId, int number);
HString lineageOfVersion(std::string_view versionId);
/// The lineage of a design that is given by its lineage or by one of its versions.
HString lineageOf(std::string_view urn);
int numberOfVersion(std::string_view versionId);
bool isVersionId(std::string_view text);
bool isLineageId(std::string_view text);
bool isFolderId(std::string_view text);
/// The folder with the members of a configured design. It is beside the design, and no list shows it.
HString configurationFolderId(std::string_view lineageId);
bool isConfigurationFolder(std::string_view folderId);
/// The id of the configured design whose members are in a folder; empty for any other folder. Converts only
/// the text, and doesn't check whether the design exists.
HString designOfConfigurations(std::string_view folderId);

}  // namespace Ks::Store
