#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Data/Cloud/Browser.h"

namespace Ks {

class Document;

/// One person's use of a design.
struct CollaborationState {
    HString userId{};
    /// Holds the reservation: others can't save the design meanwhile.
    bool reserves = false;
    IString userName{};
    /// Milliseconds since 1970; the largest is the most recent.
    std::int64_t time = 0;

    friend bool operator==(const CollaborationState&, const CollaborationState&) = default;
};

/// How a person stands to a design.
enum class CollaboratorState { inUse = 1, reserved = 2 };

/// Who uses which design, by lineage: what the service said last. It stays as it is while the service can't
/// be reached. From any thread.
class CollaborationDataStore {
public:
    static CollaborationDataStore* get();

    /// Whether anything is known of the design.
    bool hasLineage(std::string_view lineage) const;
    /// Nobody knows while there is no connection.
    std::vector<CollaborationState> getInUseByData(std::string_view lineage) const;
    /// False when nobody has reserved the design.
    bool getReservedUser(std::string_view lineage, CollaborationState& user) const;
    /// The folder that the data panel shows.
    HString currentFolderId() const;
    void currentFolderId(const HString& id);

private:
    friend class ICollaborationService;
    struct Use {
        std::vector<CollaborationState> users;
        std::optional<CollaborationState> reservation;
    };
    using Uses = std::map<HString, Use, std::less<>>;

    mutable std::mutex mutex_;
    Uses uses_;
    HString currentFolderId_;
};

/// Tells the service what the user has open and works on, and keeps the store up to date. On the
/// user-interface thread. Presence.cpp calls it whenever designs are opened, changed, saved and closed.
class ICollaborationService {
public:
    static ICollaborationService* get();

    /// Null for somebody whom nobody knows.
    std::shared_ptr<CloudBrowser::User> getUser(const HString& userId) const;
    bool canBeReserved(const Document* document) const;
    static bool isVerboseLoggingEnabled();

    /// Whether somebody is signed in and works online.
    static bool isConnected();
    // Without a connection these do nothing: what they leave undone is made up for on going online.
    static void addCollaborator(const Document* document, const HString& reason);
    static void removeCollaboratorAndUnreserveAsNeeded(const HString& lineage, const HString& reason);

    /// Reads who uses what and fires events for what has changed; with `currentFolder` also for all that is
    /// in use in the store's current folder, for a list that knows nothing yet.
    void refresh(bool currentFolder = false);
    /// Fires the event about the reservations that the user takes along into offline work.
    void reportKeptReservations() const;
    /// Empties the store, for the next user.
    void forget();

    // Made-up people, for trying out what others do. They exist in this run only, and the service never sees
    // them.
    bool isMocked() const { return mocks_.has_value(); }
    void isMocked(bool value);
    Status mockUse(const HString& lineage, const HString& userId, bool uses);
    Status mockReservation(const HString& lineage, const HString& userId, bool reserves);

private:
    using Uses = CollaborationDataStore::Uses;
    CollaborationState person(const HString& userId, Store::Time since) const;
    Uses withMocks(Uses uses) const;
    void publish(bool currentFolder = false);

    Uses heard_;
    std::optional<Uses> mocks_;
};

/// Designs that are used by others than before.
class InUseByEvent : public Event {
public:
    /// Who uses it now, and who did before.
    struct Change {
        std::vector<CollaborationState> now, before;
    };
    std::map<HString, Change> changes;
};

class InUseByEventSite : public EventSite {
public:
    virtual void inUseByUpdate(InUseByEvent&) {}
};

class InUseByEventSource : public EventSource<InUseByEventSite> {
public:
    static InUseByEventSource* get();
    void fireInUseByUpdate(InUseByEvent& event) { fire(&InUseByEventSite::inUseByUpdate, event); }
};

class ReservationEvent : public Event {
public:
    /// The user who has reserved a design, by its lineage; empty when nobody has any more.
    std::map<HString, HString> reservations;
};

class ReservationEventSite : public EventSite {
public:
    virtual void onReserved(ReservationEvent&) {}
    virtual void onUnreserved(ReservationEvent&) {}
    /// The user has gone offline with these.
    virtual void onKeptOffline(ReservationEvent&) {}
};

class ReservationEventSource : public EventSource<ReservationEventSite> {
public:
    static ReservationEventSource* get();
    void fireReserved(ReservationEvent& event) { fire(&ReservationEventSite::onReserved, event); }
    void fireUnreserved(ReservationEvent& event) { fire(&ReservationEventSite::onUnreserved, event); }
    void fireKeptOffline(ReservationEvent& event) { fire(&ReservationEventSite::onKeptOffline, event); }
};

}  // namespace Ks
