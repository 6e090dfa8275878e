#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

#include <optional>
#include <set>

namespace Ks::CloudBrowser {

class File;

/// Writes what pages show of projects, folders and files. People, places and kinds are looked up once a list.
/// To keep long lists short, a file's flags are only written when they are true.
class Rows {
public:
    Rows();

    void project(const JSONRef& row, const Store::Project& project);
    void folder(const JSONRef& row, const Store::Folder& folder);
    void file(const JSONRef& row, const Store::Item& item);

private:
    struct Kind {
        HString fileType;
        std::vector<const char*> flags;
    };
    const Kind& kind(const Store::Item& item);
    const HString& person(const HString& id);
    const HString& permission(const HString& placeId);
    const HString& location(const HString& folderId);
    const HString& projectKind(const HString& projectId);

    std::map<HString, HString> people_, permissions_, locations_, projectKinds_;
    std::map<HString, Kind> kinds_;
    std::set<HString> locked_;
};

/// The files that these uploads bring, the newest first, each as the item that it will be. One that is not in
/// its project yet has no version.
std::vector<Store::Recent> arrivingItems(const std::vector<CloudService::QueueItem>& uploads);
/// The uploads that are going to add a file to the folder. A refused design only stays in the queue.
std::vector<CloudService::QueueItem> uploadsOfNewFiles(const HString& folderId);

/// Makes `place` a list with a row for each record.
template <class Records, class Write>
void list(const JSONRef& place, const Records& records, Write&& write) {
    place.makeEmptyArray();
    for (const auto& record : records) {
        place.push_back(nullptr);
        write(place[place.size() - 1], record);
    }
}

/// How the user belongs to a project, in the words of pages.
struct Membership {
    explicit Membership(const Store::Project& project);

    /// "CONTROLLED", "CLOSED", "SECRET" or "OPEN".
    HString projectType;
    /// "SUCCESSFUL" for a member, else "NONE".
    HString status;
    /// Why he has access: "MEMBERS", "ALL_USERS" of the hub, or as one of its "CORP_ADMINS".
    HString permissionType;
};

/// A new design that still waits for its upload; null for all others.
std::shared_ptr<File> waitingFile(const HString& lineageUrn);
/// An extension as menus name it: "V3D", "STEP", "CATPart".
HString fileTypeOf(const HString& extension);
/// The newest milestone of a file: {"name", "category", "description", "property", "versionUrn"}.
std::optional<JSONNode> latestMilestone(const HString& lineageUrn);

}  // namespace Ks::CloudBrowser
