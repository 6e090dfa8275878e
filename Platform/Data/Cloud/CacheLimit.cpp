/*
 * Keeps the local cache of designs small by removing those that were used longest ago. `surplus`
 * only measures and chooses, while `removeUnlessNeeded` looks again just before each removal,
 * since a design may have been opened, or the program gone offline, after the choice. `limitCache`
 * hands the removals to the application's tasks, and `removeCopies` does them itself in steps that
 * the user can cancel. After a sign-in, a subscriber starts `limitCache` on a pool thread.
 */
#include "Platform/Data/Cloud/CacheLimit.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"

#include <set>

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

/// A design with all its cached versions.
struct Cached {
    std::vector<CloudFile> files;
    std::uintmax_t size = 0;
    /// When the design was used last. Downloading, saving and opening change the time of its folder.
    fs::file_time_type used = fs::file_time_type::min();

    // One copy that exists only here keeps the whole design, since removal works by lineage.
    // `files` must not be empty.
    bool canBeDownloaded() const {
        const auto isOnlyHere = [](const CloudFile& file) {
            const LocalService& service = *LocalService::get();
            // If the check of the path fails, `exists` returns false, so the file counts as being
            // only here and the design stays.
            std::error_code error;
            return !file.isReady() || neverArrived(file) || !service.project(file.projectId) ||
                   !fs::exists(service.content(file.versionUrn), error);
        };
        return !CloudFileStore::get()->isLineageQueued(files.front().lineageUrn) &&
               std::ranges::none_of(files, isOnlyHere);
    }
};

/// Returns the lineages of the designs that are kept for offline work, and of everything that they show.
std::set<HString> keptOffline(const std::vector<CloudFile>& files) {
    const LocalService& service = *LocalService::get();
    std::vector<HString> versions;
    for (const CloudFile& file : files) {
        if (file.keepOffline)
            versions.push_back(file.versionUrn);
    }
    // `seen` starts with the versions that are already in the list, so each version is visited
    // once and designs that refer to each other in a circle end the walk.
    std::set<HString> seen(versions.begin(), versions.end()), lineages;
    while (!versions.empty()) {
        const HString version = versions.back();
        versions.pop_back();
        lineages.insert(Store::lineageOfVersion(version));
        for (const Store::Reference& reference : service.references(version)) {
            const auto item = service.item(reference.toItemId);
            // A link can show the recorded version or the newest one, and the two may refer to
            // different designs. For a reference to version 2 of an item whose newest is 5, both 2
            // and 5 are followed. If the item is unknown, the same number comes twice and `seen`
            // drops the second.
            for (const int number : {reference.toVersion, item ? item->tipVersion : reference.toVersion}) {
                const HString shown = Store::versionId(reference.toItemId, number);
                if (seen.insert(shown).second)
                    versions.push_back(shown);
            }
        }
    }
    return lineages;
}

/// Offline, nothing is removed, since the user couldn't download it again. Recovery copies need the files
/// that they continue.
void removeUnlessNeeded(const HString& lineage) {
    CloudFileStore& store = *CloudFileStore::get();
    const auto isRecoverable = [&lineage](const auto& copy) { return copy.second.lineageID == lineage; };
    if (!store.isOffline() && DocumentMgr::get()->documentsByLineage(ToIString(lineage)).empty() &&
        std::ranges::none_of(AutoSaveController::get()->getAutoSavedFiles(), isRecoverable))
        store.removeFromCache(lineage);
}

/// Limits the cache once in each session, since one session adds little to it.
class CacheLimit : CloudFileStoreEventSite {
public:
    CacheLimit() { CloudFileStoreEventSource::get()->subscribe(this); }

private:
    void userAuthenticated(CloudFileStoreEvent&) override {
        ThreadPool::sharedThreadPool()->push([] {
            std::error_code unknown;
            constexpr int share = 10;
            const fs::path folder = CloudFileStore::get()->cacheDirectory();
            // The limit is a tenth of the whole disk, not of its free space: 500 GB give 50 GB. If
            // the capacity can't be read, nothing is removed.
            if (const auto capacity = fs::space(folder, unknown).capacity; !unknown)
                limitCache(capacity / share);
        });
    }
};

[[maybe_unused]] const auto* const cacheLimit = new CacheLimit;

/// Returns the designs to remove, so that the cache has at most this size.
std::vector<HString> surplus(std::uintmax_t bytes) {
    std::vector<CloudFile> files = CloudFileStore::get()->files();
    const std::set<HString> kept = keptOffline(files);
    std::map<HString, Cached> designs;
    std::uintmax_t total = 0;
    std::error_code gone;
    for (CloudFile& file : files) {
        const std::uintmax_t size = fs::file_size(file.localPath, gone);
        // A record without a readable file takes no space, so it counts neither for the total nor
        // for its design.
        if (gone)
            continue;
        Cached& design = designs[file.lineageUrn];
        total += size;
        design.size += size;
        // The newest time among the folders of all versions counts. If a time can't be read, the
        // call returns the smallest time, which `max` ignores.
        design.used = std::max(design.used, fs::last_write_time(file.localPath.parent_path(), gone));
        // Moving comes last, since the lines above still read the file's path and lineage.
        design.files.push_back(std::move(file));
    }
    std::vector<const Cached*> byTime;
    for (const auto& [lineage, design] : designs) {
        if (!kept.contains(lineage))
            byTime.push_back(&design);
    }
    std::ranges::sort(byTime, {}, &Cached::used);
    std::vector<HString> lineages;
    for (const Cached* const design : byTime) {
        // With a limit of 10 GB, a total of 14 GB and oldest designs of 3, 2 and 4 GB, the first
        // two go and leave 9 GB; the third stays.
        if (total <= bytes || Progress::current().isCancelled())
            break;
        // Its size stays in the total, so designs that were used later go in its place, and the
        // cache can remain above the limit.
        if (!design->canBeDownloaded())
            continue;
        total -= design->size;
        lineages.push_back(design->files.front().lineageUrn);
    }
    return lineages;
}

}  // namespace

void limitCache(std::uintmax_t bytes) {
    // Each task has its own copy of the lineage, since it may run after this loop has ended.
    for (const HString& lineage : surplus(bytes))
        Application::get()->tasks()->add([lineage] { removeUnlessNeeded(lineage); }, "Cache limit");
}

void removeCopies() {
    const LongWork::InSteps steps(
        StringTable::getLocalizedString("KsData", "RemovingCopies", "Removing the copies on this computer"));
    std::vector<HString> lineages;
    LongWork::run({}, [&lineages](Progress&) { lineages = surplus(0); });
    for (const HString& lineage : lineages) {
        steps.goOn();
        if (steps.isCancelled())
            return;
        removeUnlessNeeded(lineage);
    }
}

}  // namespace Ks::CloudService
