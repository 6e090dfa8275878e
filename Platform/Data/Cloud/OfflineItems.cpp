#include "Platform/Base/Application.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"

namespace Ks::CloudBrowser {

namespace {

using CloudService::CloudFileStore;

/// Downloads the newest version of a file, unless the cache has it, and keeps it there. With a configured
/// design it keeps the configurations, since assemblies refer to these.
Status keepHere(const Store::Item& item) {
    Browser::get()->setFileStatus(item.id, File::caching);
    Status status = CloudFileStore::get()->makeAvailableOffline(item.id);
    if (item.subType == CloudFileUtility::ConfiguredDesignSubType) {
        for (const auto& [row, configuration] : Store::configurationsOf(item.id))
            status += CloudFileStore::get()->makeAvailableOffline(configuration.id);
    }
    Browser::get()->setFileStatus(item.id, File::complete);
    if (status.isError())
        return StatusCode::makeError(ToIString(item.name) + L": " + status.toString());
    announceFile(item.id, item.folderId);
    Application::get()->tasks()->add(
        [id = item.id] { Aggregator::get()->getUIHelperInterface()->refreshCachedItem(id); }, "Cached item");
    return status;
}

/// Keeps files, folders and projects on this computer for offline work. It runs on its own thread, so that
/// lists can be loaded meanwhile.
class CacheItems : public Workflow {
public:
    using Workflow::Workflow;

    bool onExecute(bool& asynchronous) override {
        asynchronous = true;
        ThreadPool::sharedThreadPool()->push([self = shared_from_this(), this] { run(); });
        return true;
    }

private:
    void run() {
        const LocalServiceActor actor(userId_);
        Status status = requireOnline();
        if (status.isOk())
            status = cacheAll();
        if (status.isOk()) {
            tellDone();
            return done(JSONNode());
        }
        CloudFileStore::fireErrorMessage(
            Strings::sanitizeName(status.toString()), false,
            StringTable::getLocalizedString("KsData", "CachingFailed", "Not available offline"));
        error(status);
    }

    void tellDone() const {
        const auto text = [](const char* key, const char* otherwise) {
            return StringTable::getLocalizedString("KsData", key, otherwise);
        };
        NotificationStore::get()->createNotification(
            {.type = NotificationInfo::success,
             .presentation = NotificationInfo::unstickyToast,
             .id = L"CachingDone",
             .heading = text("CachingDone", "Available offline"),
             .message = items_.size() == 1
                            ? Strings::sanitizeName(ToIString(items_[0].name))
                            : text("CachedFiles", "Files: ") + std::to_wstring(items_.size())});
    }

    Status cacheAll() {
        Status status;
        for (const JSONRef& each : itemsIn(args()))
            status += collect(idIn(each));
        // The other files are fetched even if one can't be.
        std::vector<IString> failures;
        for (const Store::Item& item : items_) {
            // If another user has signed in, his cache must not get the files.
            if (CloudFileStore::get()->cacheDirectory() != cache_)
                break;
            if (const Status kept = keepHere(item); kept.isError())
                failures.push_back(kept.toString());
        }
        constexpr std::size_t most = 5;
        for (std::size_t i = 0; i < std::min(failures.size(), most); ++i)
            status.addError(failures[i]);
        if (failures.size() > most)
            status.addError(StringTable::getLocalizedString("KsData", "NotCachedFiles", "Further files: ") +
                            std::to_wstring(failures.size() - most));
        return status;
    }

    Status collect(const HString& id) {
        if (const auto item = service_.item(Store::lineageOf(id))) {
            items_.push_back(*item);
            return {};
        }
        const auto project = service_.project(id);
        const HString folder = project ? project->rootFolderId : id;
        if (!service_.folder(folder))
            return StatusCode::makeError(
                StringTable::getLocalizedString("LocalService", "NotFound", "This no longer exists."));
        if (const Status status = checkFolder(folder); status.isError())
            return status;
        std::ranges::copy(service_.items(folder), std::back_inserter(items_));
        // Closed folders inside this one are left out.
        for (const Store::Folder& inner : service_.folders(folder))
            collect(inner.id);
        return {};
    }

    LocalService& service_ = *LocalService::get();
    const HString userId_ = service_.currentUserId();
    const std::filesystem::path cache_ = CloudFileStore::get()->cacheDirectory();
    std::vector<Store::Item> items_;
};

/// Fetches newer versions of the files that are kept for offline work. A design that is open stays as it is
/// until the program goes online the next time.
class KeptFiles : LocalServiceEventSite, OnlineStatusEventSite {
public:
    KeptFiles() {
        LocalServiceEventSource::get()->subscribe(this);
        OnlineStatusEventSource::get()->subscribe(this);
    }

private:
    void serviceChanged(LocalServiceEvent& event) override {
        if (event.kind != LocalServiceEvent::version || event.action != LocalServiceEvent::added)
            return;
        const auto item = LocalService::get()->item(event.placeId);
        // What the user saves is here already, except for the configurations, which the service makes.
        if (item && (event.userId != LocalService::get()->currentUserId() ||
                     Store::isConfigurationFolder(item->folderId)))
            renew({*item});
    }
    void onlineStatusChanged(OnlineStatusChangeEvent& event) override {
        if (event.to() != OnlineState::eOnline)
            return;
        std::vector<Store::Item> kept;
        for (const auto& file : CloudFileStore::get()->files()) {
            const auto item = file.keepOffline ? LocalService::get()->item(file.lineageUrn) : std::nullopt;
            if (!item)
                continue;
            kept.push_back(*item);
            if (item->subType == CloudFileUtility::ConfiguredDesignSubType)
                std::ranges::copy(LocalService::get()->items(Store::configurationFolderId(item->id)),
                                  std::back_inserter(kept));
        }
        renew(kept);
    }

    /// Whether a newer version has to be fetched. The configurations of a kept design are kept, too, also
    /// those that are new in its table.
    static bool isOutdated(const Store::Item& item) {
        const auto* const cache = CloudFileStore::get();
        const auto file = cache->fileById(item.id);
        const auto design = cache->fileById(Store::designOfConfigurations(item.folderId));
        const bool isKept = file && file->keepOffline, isNew = !isKept && design && design->keepOffline;
        return (isNew || (isKept && item.tipVersion > file->versionNumber)) && !item.trashed &&
               DocumentMgr::get()->documentsByLineage(ToIString(item.id)).empty();
    }

    static void renew(const std::vector<Store::Item>& items) {
        std::vector<Store::Item> outdated;
        std::ranges::copy_if(items, std::back_inserter(outdated), isOutdated);
        if (outdated.empty() || !Browser::get()->isOnline())
            return;
        ThreadPool::sharedThreadPool()->push([outdated, user = LocalService::get()->currentUserId()] {
            const LocalServiceActor actor(user);
            const auto cache = CloudFileStore::get()->cacheDirectory();
            for (const Store::Item& item : outdated) {
                if (CloudFileStore::get()->cacheDirectory() == cache)
                    keepHere(item);
            }
        });
    }
};

[[maybe_unused]] const auto* const keptFiles = new KeptFiles;

}  // namespace

void registerOfflineItems(Aggregator& aggregator) {
    const auto make = [](const HString& name, const Workflow::Arguments& args) {
        return std::make_shared<CacheItems>(name, args);
    };
    aggregator.registerWorkflow("cacheItems", {make, Workflow::translateArgs});
}

}  // namespace Ks::CloudBrowser
