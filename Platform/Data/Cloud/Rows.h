#pragma once

#include "Platform/Base/JsonText.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

#include <optional>
#include <set>

namespace Ks::CloudBrowser {

class File;

/// Writes the data of projects, folders and files for pages. Names of people, places and kinds are looked up
/// only once for each list. A file's flags are written only when they are true, to keep long lists short.
class Rows {
public:
    Rows();

    void project(const JSONRef& row, const Store::Project& project);
    void folder(const JSONRef& row, const Store::Folder& folder);
    void file(const JSONRef& row, const Store::Item& item) { writeFile(row, item); }
    void file(const JSONObjectText& row, const Store::Item& item) { writeFile(row, item); }

private:
    struct Kind {
        HString fileType;
        std::vector<const char*> flags;
    };
    template <class Row>
    void writeFile(const Row& row, const Store::Item& item);
    const Kind& kind(const Store::Item& item);
    const HString& person(const HString& id);
    const HString& permission(const HString& placeId);
    const HString& location(const HString& folderId);
    const HString& projectKind(const HString& projectId);

    std::map<HString, HString> people_, permissions_, locations_, projectKinds_;
    std::map<HString, Kind> kinds_;
    std::set<HString> locked_;
};

/// When a file was last changed, and the id of the user who did it. Includes saves that still wait for their
/// upload.
struct LastChange {
    explicit LastChange(const Store::Item& item);

    Store::Time time;
    HString userId;
};

/// Returns the files that these uploads will create or change, with the last upload first. A file that isn't
/// in its project yet has no version.
std::vector<Store::Recent> arrivingItems(const std::vector<CloudService::QueueItem>& uploads);
/// Returns the uploads whose files will arrive in the folder. With `newFolders`, this includes folders that
/// they will create in it.
std::vector<CloudService::QueueItem> uploadsInto(const HString& folderId, bool newFolders = false);
/// Returns those that will add a file. A refused design is not included, although it stays in the queue.
std::vector<CloudService::QueueItem> uploadsOfNewFiles(const HString& folderId, bool newFolders = false);

/// Makes `place` a list with one row for each record.
template <class Records, class Write>
void list(const JSONRef& place, const Records& records, Write&& write) {
    place.makeEmptyArray();
    for (const auto& record : records) {
        place.push_back(nullptr);
        write(place[place.size() - 1], record);
    }
}

/// Does the same for a long list. It is written as text, so the rows can't be read or changed.
template <class Records, class Write>
void listAsText(const JSONRef& place, const Records& records, Write&& write) {
    HString text = "[";
    for (const auto& record : records) {
        if (text.size() > 1)
            text += ',';
        write(JSONObjectText(text), record);
    }
    text += ']';
    place = PrintedJSON(std::move(text));
}

/// The user's membership in a project, with the values that pages use.
struct Membership {
    explicit Membership(const Store::Project& project);

    /// "CLOSED" for a project of the kind "legacy", "CONTROLLED" and "SECRET" for the kinds with these names,
    /// "OPEN" for all others. `Store::Project` explains the kinds.
    HString projectType;
    /// "SUCCESSFUL" for a member, else "NONE".
    HString status;
    /// Why the user can see the project: "ALL_USERS" for a sample project, which everybody in the hub can
    /// see, "MEMBERS" for its members, and "CORP_ADMINS" for administrators of the hub who aren't members.
    HString permissionType;
};

/// Returns a new design that waits for its first upload; null for other designs.
std::shared_ptr<File> waitingFile(const HString& lineageUrn);
/// Returns the name of a file type for menus: "V3D", "STEP", "CATPart".
HString fileTypeOf(const HString& extension);
/// Returns the newest milestone of a file: {"name", "category", "description", "property", "versionUrn"}. The
/// category is that of `milestoneCategory`. "property" has all properties of the version, as JSON text.
std::optional<JSONNode> latestMilestone(const HString& lineageUrn);

}  // namespace Ks::CloudBrowser
