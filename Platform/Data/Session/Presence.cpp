#include "Platform/Data/Session/Presence.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <QtCore/QTimer>

#include <optional>

// Connects the open designs with the service. The service hears which designs the user has open and is
// changing, and the designs get their read-only state. Both are computed from the whole state after every
// event, so closing, Save As, offline work and a crash need no extra code.

namespace Ks {

namespace {

using CloudService::CloudFileStore;

constexpr const char* operation = "collaboration";
constexpr int retryMilliseconds = 5000;

LocalService& service() {
    return *LocalService::get();
}

/// Whether the user has only hidden or shown something. Colleagues can go on with the design meanwhile.
bool isOnlyViewed(const Document& document) {
    return document.isDirty() && StepOrder::areOfView(document);
}

/// An open design that belongs to a project. A new one has no `lineageUrl` until its first upload has
/// arrived.
struct OpenDesign {
    StrongRef<Document> document;
    HString lineage;

    bool isUsed() const {
        return document->isDirty() || (!document->openedForReference() && !document->isNoUI());
    }
    bool needsReservation() const {
        return Utility::isImplicitReservationEnabled() && document->isDirty() && !isOnlyViewed(*document) &&
               CloudService::hasNewestWork(*document) &&
               ICollaborationService::get()->canBeReserved(document.get());
    }
};

std::vector<OpenDesign> openDesigns() {
    std::vector<OpenDesign> designs;
    for (Document* const document : DocumentMgr::get()->openDocuments()) {
        const bool mayBeCached = document->isCloud() || document->openedForReference();
        const auto file = mayBeCached ? CloudFileStore::get()->fileByPath(toPath(document->path())) : nullptr;
        if (!file)
            continue;
        designs.push_back({document, file->lineageUrn});
        if (!file->isReady())
            continue;
        // Designs that were opened as references have only a path at first.
        document->isCloud(true);
        if (document->lineageUrl().empty())
            document->lineageUrl(ToIString(file->lineageUrn));
        if (document->url().empty())
            document->url(ToIString(file->versionUrn));
    }
    return designs;
}

/// The designs that the service lists as opened or reserved by this user.
std::set<HString> claimedDesigns() {
    const HString own = service().currentUserId();
    std::set<HString> lineages;
    for (const Store::Use& use : service().uses()) {
        if (use.userId == own)
            lineages.insert(use.itemId);
    }
    for (const Store::Reservation& held : service().reservations()) {
        if (held.userId == own)
            lineages.insert(held.itemId);
    }
    return lineages;
}

/// `edited` are designs to reserve, in addition to the open ones with changes. Returns false if one couldn't
/// be reserved because of the disk.
bool tellService(const std::vector<OpenDesign>& designs, std::set<HString> edited) {
    std::set<HString> used;
    for (const OpenDesign& design : designs) {
        if (!design.isUsed())
            continue;
        used.insert(design.lineage);
        ICollaborationService::addCollaborator(design.document.get(), "openDocument");
        if (design.needsReservation())
            edited.insert(design.lineage);
    }
    for (const HString& lineage : claimedDesigns()) {
        const auto held = service().reservation(lineage);
        // A design stays reserved until its save is uploaded, so that nobody else can save in between.
        const bool keeps = held && held->userId == service().currentUserId();
        const bool needed =
            keeps && (edited.contains(lineage) || CloudFileStore::get()->isLineageQueued(lineage));
        if (!used.contains(lineage) && !needed)
            ICollaborationService::removeCollaboratorAndUnreserveAsNeeded(lineage, "documentClose");
        else if (keeps && !needed)
            service().release(lineage);
    }
    bool isDiskSound = true;
    for (const HString& lineage : edited) {
        if (service().reservation(lineage))
            continue;
        const Status status = service().reserve(lineage, {});
        if (status.isError())
            appLog(LogType::warning, L"The design could not be reserved: " + status.toString());
        isDiskSound &= !status.matchingError("DISK_FULL") && !status.matchingError("FILE");
    }
    return isDiskSound;
}

/// Whether the design has a later version that the open document doesn't show.
bool isOvertaken(const OpenDesign& design) {
    // The queue is asked before the versions are read, since an upload can end in between.
    const auto waiting = CloudFileStore::get()->queuedFiles(design.lineage);
    const HString open = ToHString(design.document->url());
    const Store::Item item = service().item(design.lineage).value_or(Store::Item());
    // A save that waits for its upload will be the latest version, unless it was refused, or was only saved
    // along with changed components. The upload leaves out such a save if others have saved meanwhile.
    const auto becomesLatest = [](const CloudService::QueueItem& save) {
        return save.state != CloudService::QueueItem::State::failed && CloudService::hasChanges(save);
    };
    return Store::isVersionId(open) && Store::numberOfVersion(open) < item.tipVersion &&
           std::ranges::none_of(waiting, becomesLatest) &&
           !CloudService::isArriving(item.tipVersionId(), waiting) &&
           !CloudService::showsVersion(*design.document, item.tipVersionId());
}

/// Tells the read-only banner and the save commands that the user's right to save an open design has changed.
/// `wasKnown` is false for a design that was just opened.
void tellAboutRights(const HString& lineage, bool mayWrite, bool wasKnown) {
    auto* const events = CloudBrowser::BrowserEventSource::get();
    CloudBrowser::BrowserFileEvent file(lineage);
    events->fireFileAllowedActionsUpdated(file);
    CloudBrowser::BrowserNotificationEvent news;
    if (mayWrite)
        events->fireActiveDocumentsActivation(news);
    else if (wasKnown)
        events->fireActiveDocumentsDeactivation(news);
    else
        events->fireActiveDocumentsInactive(news);
}

void followItem(const OpenDesign& design, bool wasKnown) {
    const LastKnownData whileOffline;
    const auto item = service().item(design.lineage);
    Document* const document = design.document.get();
    if (!item && !document->lineageUrl().empty())
        return;
    if (item) {
        // Others may have moved the design.
        document->parentFolderUrn(ToIString(item->folderId));
        document->projectId(ToIString(item->projectId));
        // No event reports a renaming while offline.
        const auto cached = CloudFileStore::get()->fileByPath(toPath(document->path()));
        if (cached && cached->name != ToIString(item->name))
            CloudBrowser::Aggregator::get()->getUIHelperInterface()->refreshRenamedItem(item->id, item->name);
    }
    const DesignState state = DesignStates::get()->ask(design.lineage);
    const bool mayWrite = !state.has(DesignState::onlyReadable);
    const bool rightsChanged = mayWrite == document->isReadOnly(ROType::noWritePermission);
    // An earlier version of an assembly shows copies of its components, even of the newest versions. Nobody
    // edits these copies.
    const bool isCopy = EarlierVersions::isBesideWorkingCopy(toPath(document->path()));
    if (rightsChanged && mayWrite && document->isCloudTipVersion() && !isCopy)
        OS::platformRemoveReadOnly(toPath(document->path()));
    document->readOnly(ROType::sample, state.has(DesignState::sample));
    document->readOnly(ROType::noWritePermission, !mayWrite);
    document->readOnly(ROType::locked, state.has(DesignState::locked));
    // The components of an assembly have no banner and no Save command of their own.
    if (rightsChanged && !document->openedForReference())
        tellAboutRights(design.lineage, mayWrite, wasKnown);
    if (!document->isCloudTipVersion() || !isOvertaken(design))
        return;
    document->isCloudTipVersion(false);
    // An earlier version that was opened as such needs no notice.
    if (wasKnown && !isCopy) {
        DRSEvent event(document, ROType::none);
        DRSEventSource::get()->fireNewerVersion(event);
    }
}

void followReservation(const OpenDesign& design) {
    IString holder;
    design.document->readOnly(ROType::reserved, DesignStates::isReservedByOther(design.lineage, holder));
}

class PresenceKeeper : public DocumentEventSite,
                       public AssetEventSite,
                       public DRSEventSite,
                       public LocalServiceEventSite,
                       public ReservationEventSite,
                       public CloudFileStoreEventSite,
                       public OnlineStatusEventSite,
                       public PulsaroEventSite {
public:
    PresenceKeeper() {
        DocumentEventSource::get()->subscribe(this);
        AssetEventSource::get()->subscribe(this);
        DRSEventSource::get()->subscribe(this);
        LocalServiceEventSource::get()->subscribe(this);
        ReservationEventSource::get()->subscribe(this);
        CloudFileStoreEventSource::get()->subscribe(this);
        OnlineStatusEventSource::get()->subscribe(this);
        PulsaroEventSource::get()->subscribe(this);
    }

    void leave() {
        left_ = true;
        const std::set<HString> claimed =
            ICollaborationService::isConnected() ? claimedDesigns() : std::set<HString>();
        if (claimed.empty())
            return;
        const auto giveBack = [claimed] {
            for (const HString& lineage : claimed)
                ICollaborationService::removeCollaboratorAndUnreserveAsNeeded(lineage, "leave");
            return Status();
        };
        // Signing out must not wait for a slow service. A worker thread then releases the designs, even
        // after the user has signed out.
        if (service().answersAtOnce(operation))
            giveBack();
        else
            CloudBrowser::Browser::get()->later(operation, giveBack, [](const Status&) {});
    }

    void refreshPermissions() { update(); }

    Status awaitNews() {
        update();
        if (!ICollaborationService::isConnected() || service().answersAtOnce(operation))
            return {};
        const auto answer = std::make_shared<std::optional<Status>>();
        CloudBrowser::Browser::get()->later(
            operation, [] { return Status(); }, [answer](const Status& status) { *answer = status; });
        const IString title =
            StringTable::getLocalizedString("KsData", "LookingForNews", "Looking for newer changes");
        if (!LongWork::wait(title, [answer] { return answer->has_value(); }))
            return LongWork::cancelled();
        if ((*answer)->isOk() && !left_)
            exchange(ICollaborationService::isConnected());
        return **answer;
    }

private:
    void documentFullyOpened(DocumentEvent&) override { update(); }
    void documentAlreadyOpen(DocumentEvent&) override { update(); }
    void documentSaved(DocumentEvent& event) override {
        updateLater();
        const Document& saved = *event.document();
        // Only a change to the latest version reserves the design before it is saved.
        if (!saved.isCloud() || (saved.isCloudTipVersion() && !viewed_.contains(saved.sessionWideID())))
            return;
        // The design may close before the later update.
        const HString lineage = ToHString(saved.lineageId());
        savedUnreserved_.insert(lineage);
        update(lineage);
    }
    void documentClosed(DocumentEvent& event) override {
        const Document& closed = *event.document();
        known_.erase(closed.sessionWideID());
        if (!closed.isCloud())
            return;
        // Hundreds of unchanged components may close together with their assembly. One later update is enough
        // for all. A changed design that stays open as a component also stays reserved.
        if ((!closed.openedForReference() || closed.isDirty()) && !Utility::keepsChanges(*event.document()))
            update();
        // Other open designs may show the closed one. Its stored state is opened for them after this event.
        updateLater();
    }
    void onDocumentChange(DocumentChangeEvent& event) override {
        if (!event.postDirtyFlagChanged() || !event.document()->isCloud())
            return;
        // A saved design counts as unchanged shortly before its upload is queued. An update at this moment
        // would release its reservation too early.
        event.document()->isDirty() ? update(ToHString(event.document()->lineageId())) : updateLater();
    }
    /// The event above doesn't report the first edit after something was hidden, nor that it was undone.
    void entitiesChanged(EntitiesChangedEvent& event) override {
        const Document& document = *event.asset()->document();
        if (document.isCloud() && viewed_.contains(document.sessionWideID()) != isOnlyViewed(document))
            update(ToHString(document.lineageId()));
    }
    void readOnlyStateChanged(DRSEvent& event) override {
        if (event.kind() == ROType::markedReadOnly)
            updateLater();
    }
    void onReserved(ReservationEvent&) override { update(); }
    void onUnreserved(ReservationEvent&) override { update(); }
    void fileUploaded(CloudFileStoreEvent&) override { updateLater(); }
    void uploadCanceled(CloudFileStoreEvent&) override { updateLater(); }
    void userAuthenticated(CloudFileStoreEvent&) override { updateLater(); }

    void serviceChanged(LocalServiceEvent& event) override {
        using News = LocalServiceEvent;
        const bool isOwnRole = event.kind == News::member && event.id == service().currentUserId();
        // The roles of other people don't change what this user may do, but who counts as having designs
        // open.
        if (event.kind == News::reservation || event.kind == News::use || event.kind == News::lock ||
            (event.kind == News::member && !isOwnRole))
            return update(event.id);
        const bool concernsPlace = isOwnRole || event.kind == News::project || event.kind == News::folder;
        // With a large assembly open, an update takes a while. So it isn't made for each of the other files
        // that are moved or deleted.
        const bool concernsOpenDesign = event.kind == News::item && event.action != News::added &&
                                        !DocumentMgr::get()->documentsByLineage(ToIString(event.id)).empty();
        if (known_.empty())
            return;
        if (concernsPlace)
            update();
        else if (concernsOpenDesign)
            update(event.id);
    }
    void onlineStatusChanged(OnlineStatusChangeEvent& event) override {
        if (event.to() == OnlineState::eOffline)
            ICollaborationService::get()->reportKeptReservations();
        update();
        if (event.to() != OnlineState::eOnline)
            return;
        CloudBrowser::BrowserNotificationEvent news({}, CloudBrowser::Browser::get()->currentRegionId());
        CloudBrowser::BrowserEventSource::get()->fireActiveDocumentsRefreshed(news);
    }
    void onPulsaroNotificationEvent(PulsaroEvent& event) override {
        if (event.messageType() == PulsaroEvent::signedIn)
            left_ = false;
        else if (event.messageType() == PulsaroEvent::signingOut)
            leave();
        else if (event.messageType() == PulsaroEvent::signedOut)
            ICollaborationService::get()->forget();
    }

    void updateLater() {
        if (!std::exchange(waiting_, true))
            Application::get()->tasks()->add([this] { waiting_ = false, update(); }, "Presence");
    }

    /// Updates the open designs after an event. `lineage` is the design that has changed, here or in the
    /// service, or empty if it can be any of them.
    void update(const HString& lineage = {}) {
        if (left_ || !service().isOpen())
            return;
        news_.insert(lineage);
        const bool connected = ICollaborationService::isConnected();
        const bool atOnce = connected && service().answersAtOnce(operation);
        exchange(atOnce);
        if (connected && !atOnce)
            askAndWait();
    }

    /// Waits for the service on a worker thread, so that the window isn't blocked. Then updates the designs.
    void askAndWait() {
        if (std::exchange(asking_, true))
            return;
        CloudBrowser::Browser::get()->later(
            operation, [] { return Status(); },
            [this](const Status& answer) {
                if (answer.isError())
                    return QTimer::singleShot(retryMilliseconds, [this] { asking_ = false, update(); });
                asking_ = false;
                if (!left_)
                    exchange(ICollaborationService::isConnected());
            });
    }

    /// Updates the state of the open designs. If the service `answers`, asks it first who uses them, and then
    /// tells it which ones this user has open. When this changes the service's data, events start another
    /// round.
    void exchange(bool answers) {
        again_ = true;
        if (std::exchange(running_, true))
            return;
        while (std::exchange(again_, false)) {
            const std::vector<OpenDesign> designs = openDesigns();
            const std::set<HString> news = answers ? std::exchange(news_, {}) : std::set<HString>();
            if (answers || CloudFileStore::get()->isOffline())
                ICollaborationService::get()->refresh();
            std::vector<Document*> opened;
            viewed_.clear();
            for (const OpenDesign& design : designs) {
                if (isOnlyViewed(*design.document))
                    viewed_.insert(design.document->sessionWideID());
                if (!known_.contains(design.document->sessionWideID()))
                    opened.push_back(design.document.get());
            }
            DesignReadOnlyStateMgr::get()->apply(opened);
            for (const OpenDesign& design : designs) {
                const bool wasKnown = !known_.insert(design.document->sessionWideID()).second;
                // When a colleague saves one component of a large assembly, the service isn't asked about the
                // others.
                if (!wasKnown || news.contains({}) || news.contains(design.lineage))
                    followItem(design, wasKnown);
                followReservation(design);
            }
            if (!answers)
                continue;
            std::erase_if(savedUnreserved_, [](const HString& lineage) {
                return !CloudFileStore::get()->isLineageQueued(lineage);
            });
            if (!tellService(designs, savedUnreserved_) && !std::exchange(retrying_, true))
                QTimer::singleShot(retryMilliseconds, [this] { retrying_ = false, update(); });
        }
        running_ = false;
    }

    /// The designs that have changed since the service was last asked about them. An empty lineage stands for
    /// all.
    std::set<HString> news_;
    /// The open designs that were updated at least once, by `sessionWideID`. Others were just opened.
    std::set<std::uint32_t> known_;
    /// The open designs for which `isOnlyViewed` was true, by `sessionWideID`.
    std::set<std::uint32_t> viewed_;
    /// The designs that were saved before anybody had reserved them, until their uploads have arrived.
    std::set<HString> savedUnreserved_;
    bool left_ = false, waiting_ = false, asking_ = false, retrying_ = false, running_ = false,
         again_ = false;
};

PresenceKeeper* const keeper = new PresenceKeeper;

}  // namespace

void Presence::leave() {
    keeper->leave();
}

void Presence::refreshPermissions() {
    keeper->refreshPermissions();
}

Status Presence::awaitNews() {
    return keeper->awaitNews();
}

}  // namespace Ks
