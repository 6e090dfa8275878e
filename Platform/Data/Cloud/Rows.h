#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

#include <functional>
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

    /// The files that wait for their upload, the newest first, each as the item that it will be. One that is
    /// not in its project yet has no version.
    std::vector<Store::Recent> waiting(
        const std::function<bool(const CloudService::QueueItem&)>& wanted) const;
    /// Whether an upload is going to add a file to this folder. A refused design only stays in the queue.
    bool isNewIn(const HString& folderId, const CloudService::QueueItem& upload) const;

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
    std::vector<CloudService::QueueItem> queue_;
    /// The newest cached version of each item.
    std::map<HString, int> cached_;
    std::set<HString> queued_, refused_, locked_;
};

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
