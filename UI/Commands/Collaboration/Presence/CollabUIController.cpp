#include "UI/Commands/Collaboration/Presence/CollabUIController.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/StructureEvents.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Session/Presence.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Support/UserAvatarGenerator.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Shell.h"
#include "UI/Commands/Collaboration/Presence/CollaborationEvents.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::CollabUIController {

namespace {

std::mutex pendingMutex;
std::set<Ks::HString, std::less<>> pendingUnreserve;

void logAvatars(const Ks::Document* document, bool isActive, const std::vector<Ks::IString>& paths) {
    using Commands::withArguments;
    const Ks::IString count = std::to_wstring(paths.size());
    appLog(Ks::LogType::information,
           isActive ? withArguments(L"Sucessfully generated Avatars for ActiveTab, Sending Avatars to the "
                                    L"UI. Avatars Count: %1%",
                                    {count})
                    : withArguments(L"Sucessfully generated Avatars and sending Avatars to the UI for "
                                    L"InActiveTab Document: %1%, Avatars Count: %2%",
                                    {document->documentName(), count}));
    for (const Ks::IString& path : paths)
        appLog(Ks::LogType::information, withArguments(L"AvatarPath: %1%", {path}));
}

void showAvatars(const DocumentSession& session) {
    ApplicationBar* const bar = ApplicationBar::get(session.workspaceIndex());
    const int tab = bar && Ks::DocumentMgr::get()->isValid(session.document()) ? bar->indexOf(&session) : -1;
    if (tab < 0)
        return;
    const bool isActive = &session == SessionMgr::get(session.workspaceIndex())->activeDocumentSession();
    UserAvatarGenerator generator;
    generator.setGenerator(isActive ? GeneratorType::activeTab : GeneratorType::inactiveTab);
    std::vector<Ks::IString> paths;
    for (const Ks::HString& path : generator.generateAvatars(
             Commands::CollaborationUtil::getCollaborationData(session.document(), true)))
        paths.push_back(Ks::ToIString(path));
    if (Ks::ICollaborationService::isVerboseLoggingEnabled())
        logAvatars(session.document(), isActive, paths);
    bar->setAvatarImages(tab, paths);
}

/// Returns null if the document has no tab or isn't a design.
Ks::Comp::Component* rootComponent(const Ks::Document* document) {
    const Ks::Asset* const first = SessionMgr::documentSession(document) ? document->asset(0) : nullptr;
    if (!first ||
        !Ks::Strings::equalIgnoringCase(Ks::ToIString(first->assetTypeIdentifier()), L"VeltraAssetType"))
        return nullptr;
    const auto* const design = Ks::query<Ks::Comp::ComponentAssetAdapter>(first->adapter());
    return design ? design->rootComponent() : nullptr;
}

bool isEditedInSecondTab(const Ks::Document* document) {
    if (!Ks::Utility::isImplicitReservationEnabled() || !Ks::DocumentMgr::get()->isValid(document) ||
        !document->isDirty() || !document->isOnDisk() || document->url().empty() ||
        !document->isCloudTipVersion())
        return false;
    return std::ranges::any_of(
        Ks::DocumentMgr::get()->documentsByUrl(document->url()),
        [&](const Ks::Document* other) { return other != document && other->isDirty(); });
}

class Controller : CollaborationChangeEventSite,
                   Ks::OnlineStatusEventSite,
                   SessionEventSite,
                   ShellEventSite,
                   Ks::DocumentEventSite,
                   CommandEventSite,
                   Ks::CloudFileStoreEventSite,
                   Ks::XRefStructureChangeEventSite,
                   Ks::DelayedUIUpdateEventSite,
                   ApplicationEventSite {
public:
    Controller() {
        CollaborationChangeEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
        SessionEventSource::get()->subscribe(this);
        ShellEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        CommandEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::XRefStructureChangeEventSource::get()->subscribe(this);
        Ks::DelayedUIUpdateEventSource::get()->subscribe(this);
        ApplicationEventSource::get()->subscribe(this);
    }

private:
    void refreshAvatars() const {
        if (uiUpdatesDelayed)
            return;
        for (const auto& session : SessionMgr::documentSessions())
            showAvatars(*session);
    }
    void inUseByUpdate(Ks::InUseByEvent&) override { refreshAvatars(); }
    void sessionPostActivateForAsset(SessionEvent&) override { refreshAvatars(); }
    void xrefStructureChanged(Ks::AssetEvent&) override { refreshAvatars(); }
    void shellActivated(ShellEvent& event) override {
        if (event.timing() == Ks::Event::after)
            refreshAvatars();
    }
    void delayedUIUpdate(Ks::DelayedUIUpdateEvent& event) override {
        uiUpdatesDelayed = event.delayed;
        refreshAvatars();
    }

    void documentCreated(Ks::DocumentEvent& event) override { documentFullyOpened(event); }
    void documentFullyOpened(Ks::DocumentEvent& event) override {
        if (Ks::Comp::Component* const root = rootComponent(event.document()))
            xrefObservers.try_emplace(event.document()->sessionWideID(), root);
        // The lineages of the referenced designs are known only now.
        refreshAvatars();
    }
    void documentClosing(Ks::DocumentEvent& event) override {
        xrefObservers.erase(event.document()->sessionWideID());
    }

    void onReservationChange(CollaborationUIEvent& event) override {
        refreshAvatars();
        if (event.kind != CollaborationUIEvent::settled)
            return;
        if (Ks::OnlineStatusController::get()->state() == Ks::OnlineState::eOffline) {
            Ks::IString own;
            Ks::BaseAuth::globalInstance()->getUserId(own);
            offlineReservationCount = std::ranges::count(event.reservations, Ks::ToHString(own),
                                                         [](const auto& held) { return held.second; });
        }
        for (const auto& [lineage, user] : event.reservations)
            removePendingUnreserve(lineage);
    }
    void fileUploaded(Ks::CloudFileStoreEvent& event) override {
        const std::lock_guard lock(pendingMutex);
        pendingUnreserve.insert(Ks::ToHString(event.getLineageUri()));
    }
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        refreshAvatars();
        if (event.to() != Ks::OnlineState::eOnline || !Ks::Utility::isImplicitReservationEnabled() ||
            Ks::Test::TestMgr::testContext() || offlineReservationCount == 0)
            return;
        Ks::Analytics::Report report(L"SwitchOfflineWithReservation");
        report.setCount(0, std::exchange(offlineReservationCount, 0), L"count");
        Ks::Analytics::trackEvent(report);
    }
    void applicationClosing(ApplicationEvent&) override { Ks::Presence::leave(); }

    void onDocumentChange(Ks::DocumentChangeEvent& event) override {
        if (event.postDirtyFlagChanged() && isEditedInSecondTab(event.document()))
            secondTabEditDetected = true;
    }
    void commandEnd(CommandEvent&) override {
        if (!std::exchange(secondTabEditDetected, false))
            return;
        AssetSession* const session = CommandMgr::getActiveCommandManager(-1)->assetSession();
        AlertMessage::enabled(session, true);
        AlertMessage::clearAllAlerts(session);
        AlertMessage::pushAlert(
            session,
            Ks::StatusCode::makeWarning(Commands::localizedString(
                "EditingDesignInSecondTab",
                "You are editing this design in another tab. You can only save changes in one tab at a time. "
                "If you save changes in this tab, you may lose your changes in the other tab")));
    }

    std::int64_t offlineReservationCount = 0;
    /// Whether the running command has changed a design that the user also edits in another tab. He is warned
    /// when the command ends.
    bool secondTabEditDetected = false;
    bool uiUpdatesDelayed = false;
    /// Observers of the designs' references, since a tab also shows who uses the inserted designs. The keys
    /// are the session-wide ids of the documents.
    std::map<std::uint32_t, Ks::XRefStructureChangeObserver> xrefObservers;
};

const Ks::Initializer listen("CollabUIControllerInit", [] { static Controller controller; });

}  // namespace

bool hasPendingUnreserve(std::string_view lineage) {
    const std::lock_guard lock(pendingMutex);
    return pendingUnreserve.contains(lineage);
}

void removePendingUnreserve(std::string_view lineage) {
    const std::lock_guard lock(pendingMutex);
    pendingUnreserve.erase(Ks::HString(lineage));
}

}  // namespace Ku::CollabUIController
