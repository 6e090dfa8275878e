#include "UI/Commands/Dashboard/Scripting/Requests.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Windows/QTTextCommandControl.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"

namespace Ku::Commands::Scripting {

using Ks::HString;
using Ks::Status;

namespace {

/// Shared with the callback, which may be called after the wait has ended.
using Outcome = std::shared_ptr<std::optional<Status>>;

Status await(const Outcome& outcome) {
    return waitUnlessClosing([&] { return outcome->has_value(); })
               ? **outcome
               : Status(Ks::StatusCode::makeError(L"The service has not answered."));
}

void collectFiles(const HString& folderId, bool withFolders, std::set<HString>& ids) {
    const Ks::LocalService& service = *Ks::LocalService::get();
    for (const auto& item : service.items(folderId))
        ids.insert(item.id);
    if (withFolders) {
        for (const auto& folder : service.folders(folderId))
            collectFiles(folder.id, true, ids);
    }
}

}  // namespace

Status awaitTicket(const HString& name, const Ks::JSONNode& arguments, Ks::JSONNode* answer) {
    const auto outcome = std::make_shared<std::optional<Status>>();
    const auto data = std::make_shared<Ks::JSONNode>();
    const auto finish = [outcome, data](const HString&, const HString& json, bool complete, bool,
                                        bool failed) {
        data->reset(json);
        if (failed)
            *outcome = Ks::StatusCode::makeError((*data)["error_reason"].asIString());
        else if (complete)
            *outcome = Status();
    };
    if (!Ks::CloudBrowser::Aggregator::get()->openTicket(name, arguments.stringify(), finish))
        return Ks::StatusCode::makeError(L"Open ticket failed");
    const Status status = await(outcome);
    if (answer)
        *answer = *data;
    return status;
}

Status awaitService(const HString& operation, std::function<Status()> work) {
    const auto outcome = std::make_shared<std::optional<Status>>();
    Ks::CloudBrowser::Browser::get()->laterOnline(operation, std::move(work),
                                                  [outcome](const Status& status) { *outcome = status; });
    return await(outcome);
}

Status emptyFolder(const HString& folderId, bool withFolders) {
    std::set<HString> files;
    collectFiles(folderId, withFolders, files);
    const Status status = awaitService("delete", [folderId, withFolders] {
        Ks::LocalService& service = *Ks::LocalService::get();
        return service.atomically([&] {
            Status each;
            for (const auto& item : service.items(folderId))
                each += service.trashItem(item.id);
            if (withFolders) {
                for (const auto& folder : service.folders(folderId))
                    each += service.trashFolder(folder.id);
            }
            return each;
        });
    });
    if (status.isError())
        return status;
    // Keeps the cached files of open designs, since they are needed when these designs are saved.
    const Ks::DocumentMgr& documents = *Ks::DocumentMgr::get();
    for (int i = 0; i < documents.documents(); ++i)
        files.erase(Ks::ToHString(documents.document(i)->lineageUrl()));
    for (const HString& id : files)
        Ks::CloudService::CloudFileStore::get()->removeFromCache(id);
    return {};
}

bool mayErase() {
    return !Ks::ApplicationOptions::isProductionConfig() || Ks::Test::TestMgr::testing();
}

void reloadPanel() {
    auto* const panel = MainDashboardController::get();
    const bool wasReady = panel->isDashboardReady();
    panel->reload();
    if (wasReady)
        waitUnlessClosing([panel] { return panel->isDashboardReady() || !panel->browser(); }, 20'000);
}

Ks::IString pageUrl() {
    const Ks::IString other = MainDashboardController::getDashboardOfflineUrlOptionValue();
    return other.empty() || Ks::ApplicationOptions::isProductionConfig()
               ? MainDashboardController::mainDashboardOfflineUrl()
               : other;
}

void overridePage(const Ks::IString& page) {
    const QString text = Ks::toQString(page);
    const QUrl url = text.startsWith('/') ? QUrl::fromLocalFile(text) : QUrl(text);
    if (!page.empty() && !Ks::ApplicationOptions::isProductionConfig()) {
        for (const QUrl& place : {url, url.resolved(QUrl("../common/"))})
            FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(place.toString().toStdWString());
    }
    MainDashboardController::get()->mainDashboardOfflineUrl(url.toString(QUrl::FullyEncoded).toStdWString());
}

void announce(const Ks::IString& text, const Result& result) {
    QTTextCommandControl::writeOutput(text + L" " + result.message);
    Ks::TextCommandEvent event(text, result, Ks::Event::plain);
    Ks::TextCommandEventSource::get()->fireTextCommandResultChanged(event);
}

}  // namespace Ku::Commands::Scripting
