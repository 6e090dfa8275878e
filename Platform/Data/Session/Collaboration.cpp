/*
 * Tracks who has which design open or reserved, and turns the difference between two readings into
 * events. refresh reads uses and reservations from the local service into heard_; publish adds the
 * simulated people, swaps the result into the store and compares it with the former content. Only
 * the store has a lock; heard_ and mocks_ have none and depend on staying on one thread.
 * addCollaborator and removeCollaboratorAndUnreserveAsNeeded write to the service alone, so the
 * store shows their effect only after a refresh.
 */
#include "Platform/Data/Session/Collaboration.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

InUseByEventSource* InUseByEventSource::get() {
    static auto* instance = new InUseByEventSource;
    return instance;
}

ReservationEventSource* ReservationEventSource::get() {
    static auto* instance = new ReservationEventSource;
    return instance;
}

CollaborationDataStore* CollaborationDataStore::get() {
    static auto* instance = new CollaborationDataStore;
    return instance;
}

bool CollaborationDataStore::hasLineage(std::string_view lineage) const {
    std::lock_guard lock(mutex_);
    const auto use = uses_.find(lineage);
    // Finding an entry isn't enough: it can be empty, for instance after the last simulated person
    // has closed the design.
    return use != uses_.end() && (!use->second.users.empty() || use->second.reservation);
}

std::vector<CollaborationState> CollaborationDataStore::getInUseByData(std::string_view lineage) const {
    // Checked before the lock is taken, so the mutex isn't held while other services are asked.
    if (!ICollaborationService::isConnected())
        return {};
    std::lock_guard lock(mutex_);
    const auto use = uses_.find(lineage);
    return use != uses_.end() ? use->second.users : std::vector<CollaborationState>();
}

// Unlike getInUseByData, this also answers without a connection, from what was stored last. When
// the result is false, `user` keeps its old value.
bool CollaborationDataStore::getReservedUser(std::string_view lineage, CollaborationState& user) const {
    std::lock_guard lock(mutex_);
    const auto use = uses_.find(lineage);
    if (use == uses_.end() || !use->second.reservation)
        return false;
    user = *use->second.reservation;
    return true;
}

HString CollaborationDataStore::currentFolderId() const {
    std::lock_guard lock(mutex_);
    return currentFolderId_;
}

// publish picks the designs for refresh(true) by this folder, so a new id has to be set before
// that call.
void CollaborationDataStore::currentFolderId(const HString& id) {
    std::lock_guard lock(mutex_);
    currentFolderId_ = id;
}

ICollaborationService* ICollaborationService::get() {
    static auto* instance = new ICollaborationService;
    return instance;
}

namespace {

LocalService& service() {
    return *LocalService::get();
}

// The status of a call to the service ends here: a failure is logged even without verbose logging,
// but isn't passed on to the callers.
void log(const HString& step, const HString& lineage, const Status& status) {
    if (status.isError())
        appLog(LogType::warning, step + " " + lineage + ": " + ToHString(status.toString()));
    else if (ICollaborationService::isVerboseLoggingEnabled())
        appLog(LogType::information, step + " " + lineage);
}

// Asks the service rather than the store, which may lag behind and can contain simulated people.
bool userHasOpen(const HString& lineage) {
    return std::ranges::any_of(service().uses(), [&, own = service().currentUserId()](const Store::Use& use) {
        return use.itemId == lineage && use.userId == own;
    });
}

// A design that the service doesn't know gets the folder id of a default item instead of an error.
HString folderOf(const HString& lineage) {
    return service().item(lineage).value_or(Store::Item()).folderId;
}

// Takes the list by value, so the caller's list keeps this user.
std::vector<CollaborationState> others(std::vector<CollaborationState> users) {
    std::erase_if(users, [](const auto& user) { return user.userId == service().currentUserId(); });
    return users;
}

/// Updates lists, whose rows show who has reserved a design and who has it open.
void tellLists(const HString& lineage) {
    JSONNode news;
    news["id"] = lineage;
    news["parentId"] = folderOf(lineage);
    news["status"] = "changed";
    CloudBrowser::Aggregator::get()->sendJSEvent("file_update", news.stringify());
}

Status notMocked() {
    return StatusCode::makeError(L"Switch the mock service on first: Collaboration.mockService true");
}

}  // namespace

std::shared_ptr<CloudBrowser::User> ICollaborationService::getUser(const HString& userId) const {
    if (const auto known = service().user(userId))
        return std::make_shared<CloudBrowser::User>(*known);
    return isMocked() ? std::make_shared<CloudBrowser::User>(Store::User{userId, userId}) : nullptr;
}

bool ICollaborationService::canBeReserved(const Document* document) const {
    return document && !document->lineageUrl().empty() && !document->isReadOnly();
}

bool ICollaborationService::isVerboseLoggingEnabled() {
    return FlagsManager::get()->isOn("collaboration-verbose-logging", false);
}

bool ICollaborationService::isConnected() {
    // On the cloud browser's thread, the current user is the one who has started the work. So it can still
    // release his designs after he has signed out.
    return service().isOpen() && !service().currentUserId().empty() && OfflineFileCache::get()->isOnline();
}

// Sends nothing if the service already lists this user for the design, so repeated calls for one
// document do no harm to the first entry and its time.
void ICollaborationService::addCollaborator(const Document* document, const HString& reason) {
    const HString lineage = document ? ToHString(document->lineageUrl()) : HString();
    if (!lineage.empty() && isConnected() && !userHasOpen(lineage))
        log(reason + ": opening", lineage, service().use(lineage, true));
}

void ICollaborationService::removeCollaboratorAndUnreserveAsNeeded(const HString& lineage,
                                                                   const HString& reason) {
    if (lineage.empty() || !isConnected())
        return;
    // Releasing and closing are separate steps, each taken only if the service knows of something
    // to end. Somebody else's reservation is left alone, and a failed release doesn't keep the
    // design from being closed.
    if (const auto held = service().reservation(lineage); held && held->userId == service().currentUserId())
        log(reason + ": releasing", lineage, service().release(lineage));
    if (userHasOpen(lineage))
        log(reason + ": closing", lineage, service().use(lineage, false));
}

// An empty id stands for the current user, which lets the mock functions leave the person out. For
// a person that getUser can't find, the id is kept and the name stays empty.
CollaborationState ICollaborationService::person(const HString& userId, Store::Time since) const {
    const HString id = userId.empty() ? service().currentUserId() : userId;
    const auto user = getUser(id);
    return {.userId = id, .userName = user ? user->displayName() : IString(), .time = since};
}

void ICollaborationService::refresh(bool currentFolder) {
    // When neither holds, for instance online without a current user, heard_ keeps its former
    // content. publish still runs then, so simulated people and the current folder are handled all
    // the same.
    if (isConnected() || OfflineFileCache::get()->isOffline()) {
        // Nothing uses this object by name; it counts by its lifetime, so the readings below have
        // to stay inside its block.
        const LastKnownData whileOffline;
        heard_.clear();
        for (const Store::Use& use : service().uses())
            heard_[use.itemId].users.push_back(person(use.userId, use.since));
        // The index adds an entry for a design that is reserved but that nobody has open.
        for (const Store::Reservation& held : service().reservations())
            heard_[held.itemId].reservation = person(held.userId, held.created);
        // Designs in places that the user can't see are left out.
        std::erase_if(
            heard_, [](const auto& use) { return service().role(folderOf(use.first)) == Store::Role::none; });
    }
    publish(currentFolder);
}

void ICollaborationService::forget() {
    // Has to come before isMocked(false), which publishes what is left. With both sources empty,
    // the store is emptied too, and listeners hear that the former uses and reservations have
    // ended.
    heard_.clear();
    isMocked(false);
}

// Changes its own copy, so heard_ remains what the service said. Simulated users are appended, but
// a real reservation wins: if the service reports A as user and holder, and B is simulated as
// both, the result has the users A and B and the reservation of A.
ICollaborationService::Uses ICollaborationService::withMocks(Uses uses) const {
    for (const auto& [lineage, mock] : mocks_.value_or(Uses())) {
        auto& use = uses[lineage];
        std::ranges::copy(mock.users, std::back_inserter(use.users));
        if (!use.reservation)
            use.reservation = mock.reservation;
    }
    return uses;
}

void ICollaborationService::publish(bool currentFolder) {
    auto* const store = CollaborationDataStore::get();
    // Lists of recent files and of search results have no folder, and can show any design.
    const auto isListed = [folder = store->currentFolderId()](const HString& lineage) {
        return folder.empty() || folderOf(lineage) == folder;
    };
    // Both maps start as the new state. The swap leaves one of them in the store and the former
    // content in `before`, so the comparison below needs no lock.
    Uses now = withMocks(heard_), before = now;
    {
        // The store is updated before any event is fired, so listeners that ask it find the new
        // state. The lock has to be gone by then, since the store's getters take the same mutex.
        const std::lock_guard lock(store->mutex_);
        store->uses_.swap(before);
    }
    // Designs that are missing from the new state get an empty entry, or the loop below would pass
    // over their end. With A and B before and only B now, A is compared as having no users and no
    // reservation.
    for (const auto& [lineage, use] : before)
        now.try_emplace(lineage);

    InUseByEvent used;
    ReservationEvent reserved, released;
    for (const auto& [lineage, use] : now) {
        // For a design that is new, the index adds an empty former state.
        const auto& former = before[lineage];
        // The comparison covers names, times and the order of the people, not just their ids.
        if (use.users != former.users || (currentFolder && isListed(lineage)))
            used.changes[lineage] = {use.users, former.users};
        // Lists needn't hear of this user's own opening and closing. If the users go from B to B
        // and this user, the event about users is prepared, but both filtered lists hold just B
        // and no row is updated.
        if (use.reservation != former.reservation || others(use.users) != others(former.users))
            tellLists(lineage);
        if (use.reservation == former.reservation)
            continue;
        // A reservation that passes straight from one user to another is reported as reserved,
        // with the new id, and not also as released.
        if (use.reservation)
            reserved.reservations[lineage] = use.reservation->userId;
        else
            released.reservations[lineage] = {};
    }
    // Changes are gathered over all designs, so one call of publish fires each kind of event at
    // most once, and never an empty one.
    if (!used.changes.empty())
        InUseByEventSource::get()->fireInUseByUpdate(used);
    if (!reserved.reservations.empty())
        ReservationEventSource::get()->fireReserved(reserved);
    if (!released.reservations.empty())
        ReservationEventSource::get()->fireUnreserved(released);
}

// Reads heard_ and not the store, so simulated reservations are left out. The event is fired even
// if the user holds nothing, with an empty map.
void ICollaborationService::reportKeptReservations() const {
    ReservationEvent event;
    for (const auto& [lineage, use] : heard_) {
        if (use.reservation && use.reservation->userId == service().currentUserId())
            event.reservations[lineage] = use.reservation->userId;
    }
    ReservationEventSource::get()->fireKeptOffline(event);
}

// Switching on again keeps the people who are already simulated. Switching off removes them before
// publishing, so their uses and reservations are reported as ended.
void ICollaborationService::isMocked(bool value) {
    if (!value)
        mocks_.reset();
    else if (!mocks_)
        mocks_.emplace();
    publish();
}

Status ICollaborationService::mockUse(const HString& lineage, const HString& userId, bool uses) {
    if (!mocks_)
        return notMocked();
    const CollaborationState who = person(userId, Store::now());
    auto& users = (*mocks_)[lineage].users;
    // A former entry of the same person goes first, so opening a design twice leaves one entry
    // with the newer time.
    std::erase_if(users, [&](const CollaborationState& other) { return other.userId == who.userId; });
    if (uses)
        users.push_back(who);
    publish();
    return {};
}

Status ICollaborationService::mockReservation(const HString& lineage, const HString& userId, bool reserves) {
    if (!mocks_)
        return notMocked();
    const CollaborationState who = person(userId, Store::now());
    // A release without a user means the one who has reserved the design.
    const bool anybody = !reserves && userId.empty();
    // The holder is looked up in the store, so a reservation from the service counts as well. If B
    // holds the design, C can neither reserve nor release it, while B can do both, and a release
    // without a user id passes.
    if (CollaborationState holder; !anybody &&
                                   CollaborationDataStore::get()->getReservedUser(lineage, holder) &&
                                   holder.userId != who.userId)
        return StatusCode::makeError(holder.userName + L" has reserved this design.");
    // Only the simulated reservation changes here. One from the service stays in heard_ and still
    // takes precedence in withMocks.
    auto& reservation = (*mocks_)[lineage].reservation;
    if (reserves)
        reservation = who;
    else
        reservation.reset();
    publish();
    return {};
}

namespace {

/// A text command that plays another user, who opens, closes, reserves or releases a design.
class MockCommand : public TextCommand {
public:
    using News = Status (ICollaborationService::*)(const HString& lineage, const HString& userId, bool value);
    MockCommand(const char* name, const char* help, News news, bool value)
        : TextCommand("Collaboration", name, HString("[user id] <lineage> ") + help, "%s%s"),
          news_(news),
          value_(value) {}

    TextCommandResult execute(const TextCommandParameters& parameters) const override {
        // The lineage comes last, so the user id before it can be left out. With two parameters
        // `last` is 1 and parameter 0 is the id; with one it is 0 and the id is passed as empty.
        // With none it is -1, which is refused before anything is indexed.
        const int last = parameters.parameters() - 1;
        if (last < 0 || !Store::isLineageId(ToHString(parameters[last])))
            return {1, L"Name the design by its lineage."};
        return TextCommandResult((ICollaborationService::get()->*news_)(
            ToHString(parameters[last]), last > 0 ? ToHString(parameters[0]) : "", value_));
    }

private:
    // Together with value_, this lets one class serve four commands: the pointer selects use or
    // reservation, the value selects beginning or end.
    const News news_;
    const bool value_;
};

const MockCommand commands[] = {
    {"addCollaboratorMock", "Let somebody open a design.", &ICollaborationService::mockUse, true},
    {"removeCollaboratorMock", "Let somebody close a design.", &ICollaborationService::mockUse, false},
    {"reserveLineageMock", "Let somebody reserve a design.", &ICollaborationService::mockReservation, true},
    {"unreserveLineageMock", "Let somebody release a design.", &ICollaborationService::mockReservation,
     false},
};
const TextCommandFunction mockService{
    "Collaboration", "mockService",
    "[true|false] Whether made-up people can be brought in; false sends them away.", "%s",
    [](const TextCommandParameters& parameters) {
        auto* const people = ICollaborationService::get();
        // An empty parameter changes nothing and just gets the present state as its answer.
        if (parameters[0] == L"true" || parameters[0] == L"false")
            people->isMocked(parameters[0] == L"true");
        else if (!parameters[0].empty())
            return TextCommandResult(1, L"true or false");
        return TextCommandResult(0, people->isMocked() ? L"true" : L"false");
    }};

}  // namespace
}  // namespace Ks
