#include "Platform/Base/Application.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"

namespace Ks::CloudBrowser {

namespace {

using CloudService::CloudFileStore;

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
        for (const Store::Item& item : items_) {
            // If another user has signed in, his cache must not get the files.
            if (status.isError() || CloudFileStore::get()->cacheDirectory() != cache_)
                break;
            status += cache(item);
        }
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
        std::ranges::copy_if(service_.items(folder), std::back_inserter(items_), [](const Store::Item& item) {
            return CloudFileUtility::isNativeFile(item.mimeType) || CloudService::canConvert(item.extension);
        });
        for (const Store::Folder& inner : service_.folders(folder))
            collect(inner.id);
        return {};
    }

    static Status cache(const Store::Item& item) {
        Browser::get()->setFileStatus(item.id, File::caching);
        const Status status = CloudFileStore::get()->makeAvailableOffline(item.id);
        Browser::get()->setFileStatus(item.id, File::complete);
        if (status.isError())
            return StatusCode::makeError(ToIString(item.name) + L": " + status.toString());
        announceFile(item.id, item.folderId);
        Application::get()->tasks()->add(
            [id = item.id] { Aggregator::get()->getUIHelperInterface()->refreshCachedItem(id); },
            "Cached item");
        return {};
    }

    LocalService& service_ = *LocalService::get();
    const HString userId_ = service_.currentUserId();
    const std::filesystem::path cache_ = CloudFileStore::get()->cacheDirectory();
    std::vector<Store::Item> items_;
};

}  // namespace

void registerOfflineItems(Aggregator& aggregator) {
    const auto make = [](const HString& name, const Workflow::Arguments& args) {
        return std::make_shared<CacheItems>(name, args);
    };
    aggregator.registerWorkflow("cacheItems", {make, Workflow::translateArgs});
}

}  // namespace Ks::CloudBrowser
