#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Session/PushNotifications.h"
#include "UI/Client/Framework/CommandMgr.h"

namespace Ku::Commands {

using namespace Ks::CloudBrowser;
using Ks::HString;

/// Subscribes to the service's messages about changes by other users: to the open designs, to their projects
/// and those of their references, and to the projects that the user has visited. If the service says that the
/// user was removed from the team, switches to another one.
class ProjectNotificationController : Ks::DocumentEventSite,
                                      Ks::CloudFileStoreEventSite,
                                      Ks::OnlineStatusEventSite,
                                      AggregatorEventSite {
public:
    ProjectNotificationController() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
        AggregatorEventSource::get()->subscribe(this);
    }

private:
    /// The open documents include referenced designs. Of these, only configurations get a channel of their
    /// own; the others only have that of their project.
    std::set<HString> wantedChannels() const {
        std::set<HString> channels = visited_;
        for (const Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
            const auto file =
                Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::ToHString(document->path()));
            if (!file)
                continue;
            if (!document->openedForReference() ||
                (document->isConfigMember() && Ks::Utility::isConfigurationsLineageMilestoneEnabled()))
                channels.insert(file->lineageUrn);
            if (!document->nonVeltraCADFile())
                channels.insert(file->projectId);
        }
        return channels;
    }

    void update() {
        auto* const push = Ks::PushNotificationManager::get();
        const std::set<HString> wanted = wantedChannels();
        std::erase_if(channels_, [&](const HString& channel) {
            if (!wanted.contains(channel))
                push->destroySubscriber(channel);
            return !wanted.contains(channel);
        });
        for (const HString& channel : wanted) {
            if (Browser::get()->isOnline() && channels_.insert(channel).second)
                push->createWIPSubscriber(channel);
        }
    }

    void documentFullyOpened(Ks::DocumentEvent&) override { update(); }
    void documentSaved(Ks::DocumentEvent&) override { updateLater(); }
    void documentLineageIdChanged(Ks::DocumentEvent&) override { updateLater(); }
    void documentClosed(Ks::DocumentEvent& event) override {
        if (event.document()->openedForReference())
            updateLater();
        else
            update();
    }
    /// Updates once for all the designs that are saved or closed together, which may be thousands.
    void updateLater() {
        if (std::exchange(isUpdateQueued_, true))
            return;
        Ks::Application::get()->tasks()->add(
            [this] {
                isUpdateQueued_ = false;
                update();
            },
            "Subscriptions of saved and closed designs");
    }

    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        if (event.to() != Ks::OnlineState::eOnline)
            return Ks::PushNotificationManager::get()->stopThreads();
        Ks::PushNotificationManager::get()->startThreads();
        update();
    }

    void onEvent(AggregatorBaseEvent& event) override {
        if (event.id() == "inactive_user")
            return switchToAnyHub();
        const auto* const project = dynamic_cast<AggregatorGroupEvent*>(&event);
        const auto* const file = dynamic_cast<AggregatorFileEvent*>(&event);
        if (event.id() == "last_user_project_set" && project->group())
            visited_.insert(project->group()->id());
        else if (event.id() == "last_user_project_reset" && project->group())
            visited_.erase(project->group()->id());
        else if (event.id() == "file_open" && file->file())
            visited_.insert(file->file()->projectId());
        else
            return;
        update();
    }

    static void switchToAnyHub() {
        auto context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(Ks::UniqueString::find("hub"), L"any");
        context.postponeToDeferQueue(true);
        CommandMgr::get()->executeCommand(L"UserHubsCommand", context);
    }

    void hubSwitched(Ks::CloudFileStoreEvent&) override {
        visited_ = {Browser::get()->getLastUsedProjectId()};
        visited_.erase(HString());
        update();
    }
    void onSignOut(Ks::CloudFileStoreEvent&) override {
        visited_.clear();
        update();
    }

    /// Ids of the designs and projects that are subscribed to.
    std::set<HString> channels_;
    /// Projects that the user has visited. They stay subscribed without an open design.
    std::set<HString> visited_;
    bool isUpdateQueued_ = false;
};

static ProjectNotificationController projectNotificationController;

}  // namespace Ku::Commands
