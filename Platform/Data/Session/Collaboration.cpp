#include "Platform/Data/Session/Collaboration.h"

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Session/BaseAuth.h"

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
    return use != uses_.end() && (!use->second.users.empty() || use->second.reservation);
}

std::vector<CollaborationState> CollaborationDataStore::getInUseByData(std::string_view lineage) const {
    std::lock_guard lock(mutex_);
    const auto use = uses_.find(lineage);
    return use != uses_.end() ? use->second.users : std::vector<CollaborationState>();
}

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

void CollaborationDataStore::currentFolderId(const HString& id) {
    std::lock_guard lock(mutex_);
    currentFolderId_ = id;
}

ICollaborationService* ICollaborationService::get() {
    static auto* instance = new ICollaborationService;
    return instance;
}

std::shared_ptr<CloudBrowser::User> ICollaborationService::getUser(const HString& userId) const {
    return CloudBrowser::Browser::_get()->getUserAsync({}, {}, userId);
}

bool ICollaborationService::canBeReserved(const Document* document) const {
    return document && !document->lineageUrl().empty() && !document->isReadOnly();
}

CollaborationState ICollaborationService::person(const HString& userId) const {
    IString own;
    BaseAuth::globalInstance()->getUserId(own);
    CollaborationState person;
    person.userId = userId.empty() ? ToHString(own) : userId;
    const auto user = getUser(person.userId);
    person.userName = user ? user->displayName() : ToIString(person.userId);
    person.time = std::time(nullptr);
    return person;
}

void ICollaborationService::use(const HString& lineage, const HString& userId, bool uses) {
    const CollaborationState who = person(userId);
    auto* const store = CollaborationDataStore::get();
    InUseByEvent event;
    {
        std::lock_guard lock(store->mutex_);
        auto& users = store->uses_[lineage].users;
        auto& change = event.changes[lineage];
        change.before = users;
        std::erase_if(users, [&](const CollaborationState& other) { return other.userId == who.userId; });
        if (uses)
            users.push_back(who);
        change.now = users;
    }
    InUseByEventSource::get()->fireInUseByUpdate(event);
}

void ICollaborationService::reserve(const HString& lineage, const HString& userId, bool reserves) {
    CollaborationState who = person(userId);
    who.reserves = true;
    auto* const store = CollaborationDataStore::get();
    {
        std::lock_guard lock(store->mutex_);
        auto& reservation = store->uses_[lineage].reservation;
        // Nobody takes a design from another one, or gives it free for him.
        if (reservation && reservation->userId != who.userId)
            return;
        reservation = reserves ? std::optional(who) : std::nullopt;
    }
    ReservationEvent event;
    event.reservations[lineage] = reserves ? who.userId : HString();
    if (reserves)
        ReservationEventSource::get()->fireReserved(event);
    else
        ReservationEventSource::get()->fireUnreserved(event);
}

namespace {

/// The news is here at once, as there is nobody to ask.
std::future<bool> done(const ICollaborationService::Completion& completion) {
    if (completion)
        completion(true);
    std::promise<bool> promise;
    promise.set_value(true);
    return promise.get_future();
}

}  // namespace

std::future<bool> ICollaborationService::addCollaborator(const Document* document, const HString&,
                                                         Completion completion) {
    if (document && !document->lineageUrl().empty())
        get()->use(ToHString(document->lineageUrl()), {}, true);
    return done(completion);
}

std::future<bool> ICollaborationService::removeCollaboratorAndUnreserveAsNeeded(const HString& lineage,
                                                                                const HString&,
                                                                                Completion completion) {
    if (!lineage.empty()) {
        get()->use(lineage, {}, false);
        get()->reserve(lineage, {}, false);
    }
    return done(completion);
}

namespace {

/// `[user id] <lineage>`: other people, for trying out what they do.
class MockCommand : public TextCommand {
public:
    using News = void (ICollaborationService::*)(const HString&, const HString&, bool);
    MockCommand(const char* name, const char* help, News news, bool value)
        : TextCommand("Collaboration", name, help, "%s%s"), news_(news), value_(value) {}

    TextCommandResult execute(const TextCommandParameters& parameters) const override {
        const int last = parameters.parameters() - 1;
        if (last < 0)
            return {1, L"Name the design by its lineage."};
        (ICollaborationService::get()->*news_)(ToHString(parameters[last]),
                                               last > 0 ? ToHString(parameters[0]) : "", value_);
        return {};
    }

private:
    const News news_;
    const bool value_;
};

const MockCommand commands[] = {
    {"addCollaboratorMock", "Let somebody open a design.", &ICollaborationService::use, true},
    {"removeCollaboratorMock", "Let somebody close a design.", &ICollaborationService::use, false},
    {"reserveLineageMock", "Let somebody reserve a design.", &ICollaborationService::reserve, true},
    {"unreserveLineageMock", "Let somebody give a design free.", &ICollaborationService::reserve, false},
};
const TextCommandFunction mockService{
    "Collaboration", "mockService", "Whether other people can be brought in.", "%s",
    [](const TextCommandParameters&) { return TextCommandResult(0, L"true"); }};

}  // namespace
}  // namespace Ks
