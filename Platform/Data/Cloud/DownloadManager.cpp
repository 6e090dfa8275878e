#include "Platform/Data/Cloud/DownloadManager.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

using CloudBrowser::Browser;
using CloudService::CloudFileStore;

namespace {

/// The URNs that the user has requested, as a JSON list. It is deleted after the last download, or when the
/// user cancels the downloads. Each user has a separate list.
Option<HString>& requests() {
    static auto* group = new OptionGroup("Downloads");
    return group->option<HString>("Requests", "[]");
}

void collect(const HString& urn, std::vector<Store::Item>& items) {
    const LocalService& service = *LocalService::get();
    if (const auto item = service.item(urn))
        return items.push_back(*item);
    if (const auto project = service.project(urn))
        return collect(project->rootFolderId, items);
    if (service.role(urn) == Store::Role::none)
        return;
    std::ranges::copy(service.items(urn), std::back_inserter(items));
    for (const Store::Folder& folder : service.folders(urn))
        collect(folder.id, items);
}

void findMissing(DownloadPreprocessorCompleteEvent& wanted) {
    std::set<HString> kept;
    for (const auto& file : CloudFileStore::get()->files()) {
        if (file.keepOffline)
            kept.insert(file.versionUrn);
    }
    std::vector<Store::Item> items;
    collect(wanted.urn, items);
    for (const Store::Item& item : items) {
        const HString version = item.tipVersionId();
        auto& list = LocalService::get()->references(version).empty() ? wanted.independent : wanted.ordered;
        if (!kept.contains(version))
            list.push_back({item.id, version, item.size});
    }
}

/// Leaves some space on the disk, so that the user can still save.
bool hasRoomFor(const Download& download) {
    constexpr std::uintmax_t reserve = 200 << 20;
    std::error_code unknown;
    return std::filesystem::space(CloudFileStore::get()->cacheDirectory(), unknown).available >
           std::uintmax_t(download.size) + reserve;
}

const Initializer registerTickets([] {
    const auto add = [](const char* name, std::function<void(DownloadManager&, const JSONRef&)> work) {
        const auto ticket = [work](const JSONRef& arguments, const JSONRef&) {
            work(*DownloadManager::get(), arguments);
            return Status();
        };
        CloudBrowser::Aggregator::get()->registerTicket(name, ticket, true);
    };
    add("start_download",
        [](auto& downloads, auto& arguments) { downloads.cache(arguments["id"].asHString()); });
    add("pause_downloads", [](auto& downloads, auto&) { downloads.pause(); });
    add("resume_downloads", [](auto& downloads, auto&) { downloads.sendResumeEvent(); });
    add("cancel_downloads", [](auto& downloads, auto&) { downloads.cancel(); });
});

}  // namespace

DownloadEventSource* DownloadEventSource::get() {
    static auto* instance = new DownloadEventSource;
    return instance;
}

DownloadManager* DownloadManager::get() {
    static auto* instance = new DownloadManager;
    return instance;
}

DownloadManager::DownloadManager() {
    OnlineStatusEventSource::get()->subscribe(this);
    PulsaroEventSource::get()->subscribe(this);
}

void DownloadManager::cache(const HString& urn) {
    const JSONNode all(requests()());
    all.push_back(urn);
    requests()(all.stringify());
    // After a pause, the queue may lack files of the earlier requests, so all requests are started again.
    if (paused_)
        sendResumeEvent();
    else
        prepare(urn);
}

void DownloadManager::prepare(const HString& urn) {
    const auto wanted = std::make_shared<DownloadPreprocessorCompleteEvent>();
    wanted->urn = urn;
    ++preparing_;
    hasWork_ = true;
    const auto enqueue = [this, wanted, round = round_](const Status& status) {
        if (round != round_)
            return;
        --preparing_;
        // The request stays stored, so that it can be tried again.
        if (status.isError())
            return halt(DownloadEvent::paused);
        for (const auto* list : {&wanted->independent, &wanted->ordered})
            queue_.insert(queue_.end(), list->begin(), list->end());
        DownloadEventSource::get()->firePreprocessorComplete(*wanted);
        downloadNext();
    };
    Browser::get()->laterOnline(
        "downloads", [wanted] { return findMissing(*wanted), Status(); }, enqueue);
}

void DownloadManager::downloadNext() {
    if (running_ || paused_)
        return;
    if (queue_.empty()) {
        if (preparing_ == 0 && std::exchange(hasWork_, false)) {
            requests().reset();
            // This event names no downloads, so the page empties its list of waiting files. The list can
            // still have files that were cached already or no longer exist, since these have no events of
            // their own.
            DownloadEventSource::get()->fireDownloadEvent(DownloadEvent(DownloadEvent::resumed));
        }
        return;
    }
    const Download download = queue_.front();
    if (!hasRoomFor(download))
        return halt(DownloadEvent::lowDisk);
    running_ = true;
    const auto finish = [this, download, round = round_](bool arrived) {
        running_ = false;
        // A download that has failed because the connection was lost stays in the queue and is tried again
        // when it is back.
        if (round == round_ && (arrived || Browser::get()->isOnline())) {
            queue_.pop_front();
            if (!arrived)
                DownloadEventSource::get()->fireDownloadEvent(
                    DownloadEvent(DownloadEvent::failed, {download}));
        }
        downloadNext();
    };
    ThreadPool::sharedThreadPool()->push([download, finish] {
        const bool arrived = CloudFileStore::get()->makeAvailableOffline(download.lineageUrn).isOk();
        Application::get()->tasks()->add([finish, arrived] { finish(arrived); }, "Downloaded");
    });
}

void DownloadManager::halt(DownloadEvent::State why) {
    paused_ = true;
    DownloadEventSource::get()->fireDownloadEvent(DownloadEvent(why));
}

void DownloadManager::pause() {
    if (!queue_.empty() || preparing_ > 0)
        halt(DownloadEvent::paused);
}

void DownloadManager::forget() {
    ++round_;
    preparing_ = 0;
    queue_.clear();
    hasWork_ = false;
    paused_ = false;
}

void DownloadManager::cancel() {
    forget();
    requests().reset();
    DownloadEventSource::get()->fireDownloadEvent(DownloadEvent(DownloadEvent::canceled));
}

void DownloadManager::sendResumeEvent() {
    if (requests().isDefault() || !Browser::get()->isOnline())
        return;
    DownloadEventSource::get()->fireDownloadEvent(
        DownloadEvent(DownloadEvent::resumed, {queue_.begin(), queue_.end()}));
    // Files may have been added, changed or deleted meanwhile, so the requests are processed from the
    // beginning.
    forget();
    for (const JSONRef& urn : JSONNode(requests()()).children())
        prepare(urn.asHString());
}

void DownloadManager::onlineStatusChanged(OnlineStatusChangeEvent& event) {
    if (event.to() != OnlineState::eOnline)
        pause();
    else if (event.from() != OnlineState::eUnknown)
        sendResumeEvent();
}

}  // namespace Ks
