#include "Platform/Data/Cloud/DesignStates.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LocalCacheMonitor.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <boost/format.hpp>

#include <unordered_map>

namespace Ks {

namespace {

using Remedy = DesignState::Remedy;
using CloudService::CloudFileStore;

struct About {
    /// The `LinkMgmtType` of this condition; 0 when the design isn't missing.
    int missing;
    Remedy remedy;
    const char* icon;
    const char* key;
    const char* text;
};

constexpr const char *missingIcon = "Missing", *lockIcon = "Lock";

/// Indexed by condition. %1% is the user who has reserved the design.
constexpr About table[] = {
    {LinkMgmtType::unknown, Remedy::none, missingIcon, "MissingUnknown",
     "It can't be loaded now. Try again later."},
    {LinkMgmtType::deleted, Remedy::none, missingIcon, "MissingDeleted",
     "It is no longer in its project. Save it elsewhere if you still see it, or choose another design."},
    {LinkMgmtType::deletedProject, Remedy::none, missingIcon, "MissingDeletedProject",
     "Its project was deleted. Save it elsewhere if you still see it, or choose another design."},
    {LinkMgmtType::deleted, Remedy::none, missingIcon, "MissingDeletedFolder",
     "Its folder no longer exists. Save it elsewhere if you still see it, or choose another design."},
    {LinkMgmtType::archivedProject, Remedy::restore, missingIcon, "MissingArchived",
     "Its project is archived."},
    {LinkMgmtType::inactiveFolder, Remedy::restore, missingIcon, "MissingFolderInTrash",
     "Its folder is in the trash."},
    {LinkMgmtType::softDeleted, Remedy::restore, missingIcon, "MissingInTrash", "It is in the trash."},
    {LinkMgmtType::projectPermission, Remedy::requestAccess, missingIcon, "MissingProjectAccess",
     "You are not a member of its project. Request access to the project."},
    {LinkMgmtType::folderPermission, Remedy::requestAccess, missingIcon, "MissingFolderAccess",
     "You have no access to its folder. Ask an administrator of the project for it."},
    {LinkMgmtType::contentNotAvailable, Remedy::none, missingIcon, "MissingNotHere",
     "It is not on this computer. Go online, then try again."},
    {0, Remedy::findReferences, missingIcon, "NotLoaded",
     "It was not found when the design was opened. Look for it again."},
    {0, Remedy::none, lockIcon, "StateSample", "It is a sample. Save a copy to keep changes."},
    {0, Remedy::none, lockIcon, "StateDeletedConfiguration",
     "This configuration was deleted from its design. Save a copy to keep it."},
    {0, Remedy::none, lockIcon, "StateConfiguration", "It is a configuration, and changes with its design."},
    {0, Remedy::none, lockIcon, "StateBeingConverted",
     "You have converted it to a configured design, which waits for its upload. Open that one to change it."},
    {0, Remedy::none, lockIcon, "StateReadOnlyTeam",
     "Its team can only be read. Save a copy elsewhere to keep changes."},
    {0, Remedy::requestAccess, lockIcon, "StateOnlyReadable",
     "You can only read it. Ask an administrator of its project for the right to save it."},
    {0, Remedy::none, lockIcon, "StateLocked",
     "It is locked. Until it is unlocked, save it with Save As to keep changes."},
    {0, Remedy::none, lockIcon, "StateReserved",
     "%1% is editing it. Until it is released, save it with Save As to keep changes."},
    {0, Remedy::none, lockIcon, "StateMarkedReadOnly",
     "You have made it read-only for yourself. Make Savable, in its own tab, ends that."},
    {0, Remedy::getLatest, "Newer", "StateNewerVersion", "There are newer changes to it."},
    {0, Remedy::none, "", "StateWaiting", "It waits for its upload."},
    {0, Remedy::none, "", "StateOnlyCached", "You are working offline, and see the copy on this computer."},
    {0, Remedy::none, "", "", ""},
};
static_assert(std::size(table) == DesignState::fine + 1);

const LocalService& service() {
    return *LocalService::get();
}

using PlaceStates = std::function<DesignState(const HString& projectId, const HString& folderId)>;

/// Returns the state according to the service. `ofPlace` returns the conditions of the design's folder.
DesignState lookUp(const HString& lineage, const PlaceStates& ofPlace) {
    const auto item = service().item(lineage);
    if (!item)
        return DesignState(ICollaborationService::isConnected() ? DesignState::deleted
                                                                : DesignState::unknown);
    DesignState state = ofPlace(item->projectId, item->folderId);
    state.latestVersion = item->tipVersion;
    state.configuredDesignUrn = Store::designOfConfigurations(item->folderId);
    if (!state.has(DesignState::deletedProject) && !state.has(DesignState::noProjectAccess) &&
        !state.has(DesignState::noFolderAccess)) {
        if (state.has(DesignState::configuration)) {
            const auto configured = service().item(state.configuredDesignUrn);
            state.configuredDesign = configured ? ToIString(configured->name) : IString();
        }
        state.name = state.shownName(ToIString(item->name));
    }
    state.set(DesignState::inTrash,
              !state.has(DesignState::noProjectAccess) && MissingXRefUtil::isInTrash(*item));
    state.set(DesignState::deletedConfiguration,
              state.has(DesignState::configuration) && item->trashed && !state.has(DesignState::inTrash));
    state.set(DesignState::locked, service().isLocked(lineage));
    return state;
}

struct Place {
    HString projectId, folderId;
    /// The name of the design.
    IString name;
};

/// Returns the place of a design with a save whose upload is waiting or was cancelled. The service may not
/// know this design yet.
std::optional<Place> placeOfNew(const HString& lineage) {
    const auto* const store = CloudFileStore::get();
    if (CloudService::QueueItem save; store->getQueueItemById(lineage, save))
        return Place{save.projectId, save.parentFolderUrn, save.name};
    const auto files = store->files(lineage);
    const auto file = std::ranges::find_if_not(files, &CloudService::CloudFile::isReady);
    return file == files.end() ? std::nullopt
                               : std::optional(Place{file->projectId, file->parentFolderUrn, file->name});
}

/// Adds the conditions that are known without asking the service.
DesignState withLocalFacts(DesignState state, const HString& lineage) {
    if (const auto mocked = MissingXRefUtil::MissingXRefMockHelper::find(lineage))
        return DesignState(*mocked);
    state.set(DesignState::reserved, DesignStates::isReservedByOther(lineage, state.holder));
    const auto* const store = CloudFileStore::get();
    if (store->isBeingConverted(lineage)) {
        state.set(DesignState::beingConverted);
        state.set(DesignState::onlyReadable);
    }
    // The upload of a configured design brings new versions of its configurations.
    state.set(DesignState::newerVersion,
              !state.configuredDesignUrn.empty() && store->isLineageQueued(state.configuredDesignUrn));
    if (store->isLineageQueued(lineage)) {
        state.set(DesignState::waitingForUpload);
        // The service doesn't know the design yet, because it waits for its upload.
        state.set(DesignState::unknown, false);
        state.set(DesignState::deleted, false);
    } else if (store->isOffline()) {
        // Somebody may have deleted the cached file.
        const auto cached = store->fileById(lineage);
        std::error_code ignored;
        state.set(cached && std::filesystem::exists(cached->localPath, ignored) ? DesignState::onlyCached
                                                                                : DesignState::notHere);
    }
    return state;
}

}  // namespace

DesignState::DesignState(const MissingXRefUtil::MissingLinkData& missing) : mayRestore(missing.mayRestore) {
    const auto* const found = std::ranges::find(table, int(missing.getReason()), &About::missing);
    set(found == std::end(table) ? unknown : Condition(found - table));
}

DesignState::Condition DesignState::main() const {
    int condition = 0;
    while (condition < fine && !conditions_[std::size_t(condition)])
        ++condition;
    return Condition(condition);
}

IString DesignState::shownName(const IString& own) const {
    return configuredDesign.empty() ? own : configuredDesign + L" (" + own + L")";
}

std::optional<MissingXRefUtil::MissingLinkData> DesignState::whyMissing() const {
    if (!isMissing())
        return {};
    return MissingXRefUtil::MissingLinkData{LinkMgmtType::EMissingLinkReason(table[main()].missing),
                                            mayRestore};
}

IString DesignState::reason() const {
    const auto text = [](const char* key, const char* english) {
        return StringTable::getLocalizedString("KsData", key, english);
    };
    if (main() == newerVersion && isOfLostVersion)
        return text("StateOtherVersion", "Its project has another state than the one that is shown.");
    const About &about = table[main()], &newer = table[newerVersion];
    // A copy of what is already on its way would be needless.
    const IString fact =
        main() == reserved && has(waitingForUpload)
            ? text("StateReservedWaiting",
                   "%1% is editing it. What you have saved will be uploaded as soon as it is released. To "
                   "keep later changes until then, use Save As.")
            : text(about.key, about.text);
    if (about.remedy == Remedy::restore)
        return fact + L" " +
               (mayRestore ? text("RestoreIt", "Restore it to go on using the design.")
                           : text("AskToRestore", "Ask an administrator of its project to restore it."));
    const IString whole = main() == reserved ? (boost::wformat(fact) % holder).str() : fact;
    return isReadOnly() && has(newerVersion) ? whole + L" " + text(newer.key, newer.text) : whole;
}

bool DesignState::isHelpedBy(Remedy remedy) const {
    return (remedy == table[main()].remedy && (mayRestore || remedy != Remedy::restore)) ||
           (remedy == Remedy::getLatest && isReadOnly() && has(newerVersion));
}

HString DesignState::icon() const {
    return table[main()].icon;
}

struct DesignStates::Data : LocalServiceEventSite,
                            ReservationEventSite,
                            DRSEventSite,
                            OnlineStatusEventSite,
                            CloudFileStoreEventSite,
                            CloudBrowser::LocalCacheMonitorEventSite {
    struct Known {
        DesignState state;
        bool isFresh = false;
        /// Whether at least the number of the newest version is up to date.
        bool isVersionFresh = false;
        /// Whether the service was asked. Offline, the state comes from its last known data.
        bool isFromService = false;
    };

    Data() {
        LocalServiceEventSite::listenOnAnyThread();
        LocalServiceEventSource::get()->subscribe(this);
        ReservationEventSource::get()->subscribe(this);
        DRSEventSource::get()->subscribe(this);
        OnlineStatusEventSource::get()->subscribe(this);
        CloudFileStoreEventSource::get()->subscribe(this);
        CloudBrowser::LocalCacheMonitorEventSource::get()->subscribe(this);
    }

    /// Returns the cached state, and whether the service has to be asked for a newer one.
    std::pair<DesignState, bool> find(const HString& lineage) {
        const std::lock_guard lock(mutex);
        const auto found = known.find(lineage);
        if (found == known.end())
            return {{}, true};
        const auto& [state, isFresh, isVersionFresh, isFromService] = found->second;
        if (ICollaborationService::isConnected())
            return {state, !isFresh || !isFromService};
        // Offline, an outdated state is renewed only on the user-interface thread, which reads the service's
        // data as they were when the connection was lost. Other threads would read later changes.
        return {state, !isFresh && isUIThread()};
    }

    /// Whether this is certainly the newest version, and no save waits for its upload. Unlike the other
    /// facts, this doesn't change with the design's place.
    bool isNewest(const HString& lineage, int version) {
        HString configuredDesign;
        {
            const std::lock_guard lock(mutex);
            const auto found = known.find(lineage);
            if (found == known.end() || !found->second.isVersionFresh ||
                (!found->second.isFromService && ICollaborationService::isConnected()) ||
                found->second.state.latestVersion > version)
                return false;
            configuredDesign = found->second.state.configuredDesignUrn;
        }
        const auto* const store = CloudFileStore::get();
        return !store->isLineageQueued(lineage) &&
               (configuredDesign.empty() || !store->isLineageQueued(configuredDesign));
    }

    /// Asks the service only once about a folder, since a large assembly can have thousands of components in
    /// it.
    DesignState stateOfPlace(const HString& projectId, const HString& folderId) {
        const int before = changes;
        {
            const std::lock_guard lock(mutex);
            if (const auto found = places.find(folderId); found != places.end())
                return found->second;
        }
        const DesignState state = DesignStates::ofPlace(projectId, folderId);
        const std::lock_guard lock(mutex);
        if (before == changes)
            places[folderId] = state;
        return state;
    }

    DesignState renew(const HString& lineage) {
        // The caller may be acting for another user. The design is looked up for the signed-in user, since
        // the cache has his states.
        const LocalServiceActor user{HString()};
        const LastKnownData whileOffline;
        const bool isConnected = ICollaborationService::isConnected();
        const int before = changes, session = sessions;
        const auto ofPlace = [&](const HString& projectId, const HString& folderId) {
            return isConnected ? stateOfPlace(projectId, folderId)
                               : DesignStates::ofPlace(projectId, folderId);
        };
        // If the service is slow, this state is still used after the upload of a new design, which must not
        // seem to be deleted then.
        const auto newPlace = placeOfNew(lineage);
        DesignState state = lookUp(lineage, ofPlace);
        if (newPlace && (state.has(DesignState::unknown) || state.has(DesignState::deleted))) {
            state =
                newPlace->folderId.empty() ? DesignState() : ofPlace(newPlace->projectId, newPlace->folderId);
            state.name = newPlace->name;
        }
        const std::lock_guard lock(mutex);
        // The user has signed out meanwhile, and the next one may not have the right to see this design.
        if (session != sessions)
            return state;
        if (const DesignState& last = known[lineage].state; state.name.empty()) {
            state.name = last.name;
            state.configuredDesign = last.configuredDesign;
            state.project = last.project;
            state.folder = last.folder;
        }
        // If the design has changed meanwhile, the next call looks it up again.
        const bool isFresh = before == changes && (isConnected || isUIThread());
        known[lineage] = {state, isFresh, isFresh, isConnected};
        return state;
    }

    void renewLater(const HString& lineage) {
        {
            const std::lock_guard lock(mutex);
            // The first design has started a look-up, which includes those that are added while it waits.
            if (!wanted.insert(lineage).second || wanted.size() > 1)
                return;
        }
        CloudBrowser::Browser::get()->later(
            "collaboration",
            [this] {
                std::set<HString> lineages;
                {
                    const std::lock_guard lock(mutex);
                    lineages = wanted;
                }
                for (const HString& each : lineages)
                    renew(each);
                return Status();
            },
            [this](const Status& status) {
                std::set<HString> asked;
                {
                    const std::lock_guard lock(mutex);
                    asked.swap(wanted);
                }
                if (status.isOk())
                    tell(asked);
            });
    }

    /// Fires one event a moment later, for all changes that are reported until then. Must be called on the
    /// user-interface thread.
    void tell(const std::set<HString>& lineages) {
        concernsAll |= lineages.empty();
        changed.insert(lineages.begin(), lineages.end());
        if (std::exchange(isTelling, true))
            return;
        Application::get()->tasks()->add(
            [this] {
                isTelling = false;
                auto news = std::exchange(changed, {});
                DesignStateEvent event(std::exchange(concernsAll, false) ? std::set<HString>()
                                                                         : std::move(news));
                DesignStateEventSource::get()->fireDesignStatesChanged(event);
            },
            "Design states");
    }

    /// Returns the design that an event of the service concerns, an empty text when it can concern many, and
    /// nothing when it concerns none.
    static std::optional<HString> concerned(const LocalServiceEvent& event) {
        switch (event.kind) {
            case LocalServiceEvent::item:
            case LocalServiceEvent::lock:
                return event.id;
            case LocalServiceEvent::version:
                return event.placeId;
            case LocalServiceEvent::member:
                // The roles of other people don't change what this user may do.
                return event.id == service().currentUserId() ? std::optional<HString>("") : std::nullopt;
            case LocalServiceEvent::hub:
            case LocalServiceEvent::project:
            case LocalServiceEvent::folder:
                return HString();
            default:
                return {};
        }
    }
    /// Marks the cached state as outdated, or all states if `lineage` is empty.
    void outdate(const HString& lineage) {
        const std::lock_guard lock(mutex);
        ++changes;
        if (const auto one = known.find(lineage); one != known.end())
            one->second.isFresh = one->second.isVersionFresh = false;
        if (!lineage.empty())
            return;
        places.clear();
        for (auto& [id, each] : known)
            each.isFresh = false;
    }
    /// Called before other listeners hear of the change and ask for the states.
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override {
        if (const auto lineage = concerned(event))
            outdate(*lineage);
    }
    void serviceChanged(LocalServiceEvent& event) override {
        const auto lineage = concerned(event);
        if (lineage && ICollaborationService::isConnected())
            tell(lineage->empty() ? std::set<HString>() : std::set{*lineage});
    }
    void tellOf(const ReservationEvent& event) {
        std::set<HString> lineages;
        for (const auto& [lineage, user] : event.reservations)
            lineages.insert(lineage);
        tell(lineages);
    }
    void onReserved(ReservationEvent& event) override { tellOf(event); }
    void onUnreserved(ReservationEvent& event) override { tellOf(event); }
    void readOnlyStateChanged(DRSEvent& event) override { tellOf(event); }
    void newerVersionSaved(DRSEvent& event) override { tellOf(event); }
    void tellOf(const DRSEvent& event) { tell({ToHString(event.document()->lineageId())}); }
    void onlineStatusChanged(OnlineStatusChangeEvent&) override { tell({}); }
    void documentQueued(CloudFileStoreEvent& event) override {
        outdate(ToHString(event.lineageUri));
        tell({ToHString(event.lineageUri)});
    }
    void fileUploaded(CloudFileStoreEvent& event) override { tell({ToHString(event.lineageUri)}); }
    void uploadCanceled(CloudFileStoreEvent& event) override {
        outdate(ToHString(event.lineageUri));
        tell({ToHString(event.lineageUri)});
    }
    void cacheFileRemoved(CloudBrowser::LocalCacheMonitorEvent& event) override { tell({event.lineageUrn}); }
    /// Removes the cached states, since the next user may not have the right to see these designs.
    void forget() {
        const std::lock_guard lock(mutex);
        ++changes;
        ++sessions;
        known.clear();
        places.clear();
    }
    void onSignOut(CloudFileStoreEvent&) override { forget(); }
    void userAuthenticated(CloudFileStoreEvent&) override { forget(); }

    std::mutex mutex;
    std::unordered_map<HString, Known> known;
    /// The conditions that apply to all designs in a folder, by the folder's id.
    std::unordered_map<HString, DesignState> places;
    std::set<HString> wanted;
    std::atomic<int> changes{0}, sessions{0};
    // The following members are used only on the user-interface thread.
    std::set<HString> changed;
    bool concernsAll = false, isTelling = false;
};

DesignStates::DesignStates() : data_(new Data) {}

DesignStates* DesignStates::get() {
    static auto* const instance = new DesignStates;
    return instance;
}

DesignState DesignStates::of(const HString& lineageUrn) {
    auto [state, isOld] = data_->find(lineageUrn);
    if (isOld && !service().answersAtOnce("collaboration") && ICollaborationService::isConnected())
        data_->renewLater(lineageUrn);
    else if (isOld)
        state = data_->renew(lineageUrn);
    return withLocalFacts(state, lineageUrn);
}

DesignState DesignStates::ask(const HString& lineageUrn) {
    if (LocalServiceActor::isActing())
        return inService(lineageUrn);
    const auto [state, isOld] = data_->find(lineageUrn);
    return withLocalFacts(isOld ? data_->renew(lineageUrn) : state, lineageUrn);
}

DesignState DesignStates::inService(const HString& lineageUrn) {
    return lookUp(lineageUrn, ofPlace);
}

DesignState DesignStates::ofPlace(const HString& projectId, const HString& folderId) {
    const LastKnownData whileOffline;
    DesignState state;
    const auto project = service().project(projectId);
    const auto folder = service().folder(folderId);
    const Store::Role role = service().role(folderId);
    const bool isClosed = project && service().role(project->id) == Store::Role::none;
    const bool isFolderGone = folder && folder->trashed;
    // Configurations are in a hidden folder beside their configured design.
    const auto shown =
        Store::isConfigurationFolder(folderId) && folder ? service().folder(folder->parentId) : folder;
    state.project = project ? ToIString(project->name) : IString();
    state.folder = shown ? ToIString(shown->name) : IString();
    state.set(DesignState::deletedProject, !project && !projectId.empty());
    // Such as a new folder that an older backup of the projects doesn't have.
    state.set(DesignState::deletedFolder, project && !isClosed && !folder && !folderId.empty());
    state.set(DesignState::archivedProject, project && project->archived);
    state.set(DesignState::noProjectAccess, isClosed);
    // Not set for a user without access to the project, since he can't restore its folders.
    state.set(DesignState::inTrashedFolder, !isClosed && isFolderGone);
    state.set(DesignState::noFolderAccess,
              project && !isClosed && !isFolderGone && role == Store::Role::none);
    state.set(DesignState::sample, project && project->isSample());
    state.set(DesignState::configuration, Store::isConfigurationFolder(folderId));
    const auto team = project ? service().hub(project->hubId) : std::nullopt;
    state.set(DesignState::readOnlyTeam, team && team->status == "READ_ONLY");
    state.set(DesignState::onlyReadable, role < Store::Role::editor);
    if (state.has(DesignState::archivedProject))
        state.mayRestore = service().mayArchive(projectId);
    else if (isFolderGone)
        state.mayRestore = service().role(Store::restoredWith(*folder).parentId) >= Store::Role::editor;
    else
        // A configuration is restored together with its configured design, which is in the parent folder.
        state.mayRestore = (folder && state.has(DesignState::configuration) ? service().role(folder->parentId)
                                                                            : role) >= Store::Role::editor;
    return state;
}

DesignState DesignStates::of(const Document& open) {
    DesignState state = open.isCloud() ? of(ToHString(open.lineageId())) : DesignState();
    state.set(DesignState::markedReadOnly, open.isReadOnly(ROType::markedReadOnly));
    state.set(DesignState::newerVersion,
              state.has(DesignState::newerVersion) ||
                  (!CloudService::hasNewestWork(open) && !EarlierVersions::isForComparison(open)));
    return state;
}

IString DesignStates::shownName(const Document& open) {
    return EarlierVersions::isEarlierVersion(open) ? of(open).shownName(open.displayName())
                                                   : EarlierVersions::designName(open);
}

IString DesignStates::shownName(const LinkInfo& link) {
    if (const Document* const shown = link.toDocument())
        return EarlierVersions::designName(*shown);
    const IString name = of(link).name;
    return name.empty() ? link.attributeValue(LinkUtility::DocDisplayNameAttribute) : name;
}

DesignState DesignStates::of(const LinkInfo& link) {
    if (const Document* const component = link.keepsGeometry() ? nullptr : link.toDocument()) {
        DesignState state = of(*component);
        // The component isn't outdated if it is meant to be an earlier version: the user has chosen that
        // version, or has opened an earlier version of the assembly, which shows its components as they were
        // then.
        if (state.has(DesignState::newerVersion) &&
            (EarlierVersions::isPinned(link) ||
             EarlierVersions::isBesideWorkingCopy(toPath(component->path()))))
            state.set(DesignState::newerVersion, false);
        return state;
    }
    DesignState state = of(ToHString(link.lineageId()));
    // A design without a lineage URN is a local file, which the service can't know.
    if (link.lineageUrn().empty() && state.main() <= DesignState::deleted)
        state = {};
    const int used = Store::numberOfVersion(ToHString(link.versionUrn()));
    state.isOfLostVersion = std::ranges::any_of(link.keptVersions(), &Store::isLineageId);
    if (link.keepsGeometry())
        state.set(DesignState::newerVersion,
                  used && (state.latestVersion > used || !overtakenVersions(link).empty()));
    else
        state.set(DesignState::notLoaded);
    return state;
}

std::vector<HString> DesignStates::overtakenVersions(const LinkInfo& link, bool evenMissing) {
    std::vector<HString> overtaken;
    const std::vector<HString> onlySource{ToHString(link.versionUrn())};
    for (const HString& kept : link.keptVersions().empty() ? onlySource : link.keptVersions()) {
        const HString lineage = Store::lineageOf(kept);
        const int used = Store::numberOfVersion(kept);
        // Most components have no newer version, so this has to be quick for them.
        if (data_->isNewest(lineage, used))
            continue;
        // The geometry comes from a lost version. Until that is recovered, the project has only older ones.
        if (!used && CloudService::canRecoverNewest(lineage))
            continue;
        const DesignState state = of(lineage);
        const bool isNewer = state.latestVersion > used || state.has(DesignState::waitingForUpload) ||
                             state.has(DesignState::newerVersion);
        if (isNewer && (evenMissing || !state.isMissing()))
            overtaken.push_back(kept);
    }
    return overtaken;
}

DesignState DesignStates::of(const Comp::ComponentInstance& instance) {
    if (instance.isRootComponentInstance())
        return of(*instance.asset()->document());
    const auto link = LinkUsers::linkOf(instance);
    return link ? of(*link) : DesignState();
}

std::vector<HString> DesignStates::lineagesOf(const Comp::ComponentInstance& instance) {
    if (instance.isRootComponentInstance())
        return {ToHString(instance.asset()->document()->lineageId())};
    const auto link = LinkUsers::linkOf(instance);
    if (!link)
        return {};
    const Document* const component = link->toDocument();
    std::vector<HString> lineages{ToHString(component ? component->lineageId() : link->lineageId())};
    for (const HString& kept : link->keptVersions())
        lineages.push_back(Store::lineageOf(kept));
    return lineages;
}

bool DesignStates::isReservedByOther(const HString& lineageUrn, IString& holder) {
    CollaborationState user;
    if (!CollaborationDataStore::get()->getReservedUser(lineageUrn, user) ||
        user.userId == service().currentUserId())
        return false;
    holder = user.userName;
    return true;
}

Status DesignStates::restore(const HString& lineageUrn) {
    const auto place = service().item(lineageUrn) ? std::nullopt : placeOfNew(lineageUrn);
    return Store::restore(place && !place->folderId.empty() ? place->folderId : lineageUrn);
}

/// Created at the start, so that it receives all events.
[[maybe_unused]] static const auto* const states = DesignStates::get();

DesignStateEventSource* DesignStateEventSource::get() {
    static auto* const instance = new DesignStateEventSource;
    return instance;
}

}  // namespace Ks
