#include "Platform/Data/Cloud/Aggregator.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DetailTickets.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::CloudBrowser {

namespace {

HString reasonOf(const HString& text) {
    JSONNode data;
    data["error_reason"] = text;
    return data.stringify();
}

/// Tells pages and panels about changes in the service, made by this program or by others.
class ChangeReporter : private LocalServiceEventSite, private CloudFileStoreEventSite {
public:
    ChangeReporter() {
        LocalServiceEventSource::get()->subscribe(this);
        CloudFileStoreEventSource::get()->subscribe(this);
    }

private:
    // Lists also show files that wait for their upload.
    void documentQueued(CloudFileStoreEvent& event) override {
        announceFile(ToHString(event.getLineageUri()), ToHString(event.getFolderId()));
    }
    void fileUploaded(CloudFileStoreEvent& event) override { documentQueued(event); }
    void uploadCanceled(CloudFileStoreEvent& event) override { documentQueued(event); }
    /// A design that waits for its upload is already listed when its thumbnail and the information that it is
    /// a configured design arrive, so the lists are updated.
    void fileUploadProgress(CloudFileStoreEvent& event) override {
        const JSONNode news(ToHString(event.JSONParams()));
        const HString progress = news["itemProgress"].asHString();
        if (progress != Browser::kThumbnail && progress != Browser::kIsConfigured)
            return;
        const HString entity = news["itemJson"]["entityId"].asHString();
        const auto& store = *CloudService::CloudFileStore::get();
        const auto file =
            Store::isLineageId(entity) ? store.fileById(entity) : store.fileByPath(toPath(ToIString(entity)));
        if (file && store.isLineageQueued(file->lineageUrn))
            announceFile(file->lineageUrn, file->parentFolderUrn);
    }

    void serviceChanged(LocalServiceEvent& event) override {
        Browser& browser = *Browser::get();
        Aggregator& aggregator = *Aggregator::get();
        const bool added = event.action == LocalServiceEvent::added;
        JSONNode data;
        data["id"] = event.id;
        data["parentId"] = event.placeId;
        data["status"] = added ? "added" : event.action == LocalServiceEvent::removed ? "removed" : "changed";
        const auto tell = [&](const HString& name) { aggregator.sendJSEvent(name, data.stringify()); };

        switch (event.kind) {
            case LocalServiceEvent::project: {
                std::shared_ptr<Group> group;
                browser.getGroupById(event.id, group);
                if (added)
                    aggregator.sendEvent(AggregatorGroupEvent("project_created", group));
                return tell(added ? "project_created" : "project_updated");
            }
            case LocalServiceEvent::folder:
                if (added)
                    aggregator.sendEvent(
                        AggregatorFolderEvent("folder_created", browser.getCachedFolderById(event.id)));
                return tell(added ? "folder_created" : "folder_update");
            case LocalServiceEvent::item:
                aggregator.sendEvent(AggregatorFileEvent("tempfile_update", browser.getFileById(event.id)));
                return tell("file_update");
            case LocalServiceEvent::version:
                data["id"] = Store::lineageOfVersion(event.id);
                data["versionUrn"] = event.id;
                if (added)
                    return tell("get_versions_for_files");
                if (!LocalService::get()->version(event.id).value_or(Store::Version()).milestone.empty())
                    tell("new_milestone_created");
                return;
            case LocalServiceEvent::lock:
                return announceFile(event.id, event.placeId);
            case LocalServiceEvent::recent:
                return tell("refreshRecentData");
            case LocalServiceEvent::hub:
            case LocalServiceEvent::member:
                return tell("tenant_allowed_actions_updated");
            case LocalServiceEvent::invitation: {
                BrowserNotificationEvent news;
                return BrowserEventSource::get()->fireInvitationsUpdated(news);
            }
            case LocalServiceEvent::user: {
                BrowserNotificationEvent news;
                return BrowserEventSource::get()->fireUsersUpdated(news);
            }
            default:
                return;
        }
    }
};

}  // namespace

/// Runs the work and keeps it alive until it has answered. Returns false if the work isn't possible.
bool Workflow::start(Callback callback) {
    self_ = shared_from_this();
    callback_ = std::move(callback);
    bool asynchronous = false;
    if (onExecute(asynchronous))
        return true;
    self_.reset();
    return false;
}

void Workflow::answer(const HString& result, bool complete, bool failed) {
    // Work may end on any thread, but pages must be called on the user-interface thread.
    DelayedEventMgr::get()->add(std::make_shared<Event>(),
                                [callback = callback_, result, complete, failed, self = self_] {
                                    if (callback)
                                        callback(result, complete, failed);
                                });
    if (complete || failed)
        self_.reset();
}

void Workflow::error(const HString& reason) {
    answer(reasonOf(reason), false, true);
}

Aggregator* Aggregator::get() {
    static auto* instance = new Aggregator;
    return instance;
}

Aggregator::Aggregator() {
    registerStoreTickets(*this);
    registerDetailTickets(*this);
    static const auto* reporter = new ChangeReporter;
    (void)reporter;
}

void Aggregator::setUIHelperInterface(std::unique_ptr<AggregatorUIHelperInterface> helper) {
    helper_ = helper ? std::move(helper) : std::make_unique<AggregatorUIHelperInterface>();
}

void Aggregator::registerTicket(const HString& name, Ticket ticket, bool onUIThread) {
    const std::lock_guard lock(mutex_);
    tickets_[name] = {std::move(ticket), onUIThread};
}

void Aggregator::registerWorkflow(const HString& name, std::pair<Factory, Translator> workflow) {
    const std::lock_guard lock(mutex_);
    workflows_[name] = std::move(workflow);
}

bool Aggregator::openTicket(const HString& name, const HString& json, const Callback& callback) {
    return openTicket(name, std::make_shared<JSONNode>(json.empty() ? "{}" : json), callback);
}

bool Aggregator::openTicket(const HString& name, const std::shared_ptr<JSONNode>& args,
                            const Callback& callback) {
    std::optional<Registered> ticket;
    Factory factory;
    {
        const std::lock_guard lock(mutex_);
        if (const auto found = tickets_.find(name); found != tickets_.end())
            ticket = found->second;
        else if (const auto workflow = workflows_.find(name); workflow != workflows_.end())
            factory = workflow->second.first;
    }

    if (factory) {
        const auto workflow = factory(name, args);
        return workflow &&
               workflow->start([this, name, callback](const HString& result, bool complete, bool failed) {
                   if (callback)
                       callback(name, result, complete, false, failed);
                   else
                       sendJSEvent(name, result, complete, false, failed);
               });
    }
    if (!ticket)
        return false;
    // The request names the present hub, since the user may switch to another one before it is answered.
    if (!ticket->onUIThread && args->isObject())
        (*args)["hubId"] = Browser::get()->currentHubId();

    // The answer is converted to text on the cloud browser's thread, since a long one would block the
    // user interface.
    const auto answer = std::make_shared<HString>();
    const auto run = [ticket = ticket->run, args, answer]() -> Status {
        if (!args->isValid())
            return StatusCode::makeError(L"The request can't be read.", "INVALID_REQUEST");
        const JSONNode data;
        const Status status = ticket(*args, data);
        if (status.isOk())
            *answer = data.stringify();
        return status;
    };
    const auto done = [name, callback, answer](const Status& status) {
        if (!callback)
            return;
        if (status.isError())
            callback(name, reasonOf(ToHString(status.toString())), false, false, true);
        else
            callback(name, std::move(*answer), true, false, false);
    };
    // Offline, all tickets run on the user-interface thread, since `LastKnownData` works only there. Online,
    // it has no effect.
    if (ticket->onUIThread || !Browser::get()->isOnline())
        Application::get()->tasks()->add(
            [run, done] {
                const LastKnownData known;
                done(run());
            },
            "Ticket " + name);
    else
        Browser::get()->later(name, run, done);
    return true;
}

void Aggregator::sendJSEvent(const HString& name, const HString& json, bool complete, bool partial,
                             bool failed) {
    AggregatorEvent event("AGG_EVENT",
                          AggregatorEventPackage(name, json, complete, partial, failed).serialize());
    AggregatorEventSource::get()->fireAggregatorEvent(event);
}

}  // namespace Ks::CloudBrowser
