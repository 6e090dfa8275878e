#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Data/Cloud/Browser.h"

namespace Ks {

class Document;

/// One person's use of a design.
struct CollaborationState {
    HString userId{};
    IString userName{};
    /// When this person opened or reserved the design, in milliseconds since 1970.
    std::int64_t time = 0;

    friend bool operator==(const CollaborationState&, const CollaborationState&) = default;
};

/// How a person uses a design.
enum class CollaboratorState { inUse = 1, reserved = 2 };

/// Who uses which design, by lineage, as the service has reported it last. It doesn't change while the
/// service can't be reached. Can be used on any thread.
class CollaborationDataStore {
public:
    static CollaborationDataStore* get();

    /// Whether anybody has opened or reserved the design.
    bool hasLineage(std::string_view lineage) const;
    /// The people who have the design open, including this user. Empty without a connection, since the last
    /// answer may be outdated.
    std::vector<CollaborationState> getInUseByData(std::string_view lineage) const;
    /// Returns false when nobody has reserved the design.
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

/// Tells the service which designs the user has open and is changing, and updates the store. Must be used on
/// the user-interface thread, except for the static functions. Presence.cpp calls it when designs are opened,
/// changed, saved and closed.
class ICollaborationService {
public:
    static ICollaborationService* get();

    /// Null for an unknown person. While people are simulated, an unknown id gives a person of that name.
    std::shared_ptr<CloudBrowser::User> getUser(const HString& userId) const;
    bool canBeReserved(const Document* document) const;
    static bool isVerboseLoggingEnabled();

    /// Whether the user is signed in and works online.
    static bool isConnected();
    // Offline, the next two functions do nothing. When the program goes online, Presence.cpp tells the
    // service about all open designs. `reason` is only written to the log.
    static void addCollaborator(const Document* document, const HString& reason);
    static void removeCollaboratorAndUnreserveAsNeeded(const HString& lineage, const HString& reason);

    /// Reads who uses which design, and fires events for changes. With `currentFolder` it also fires events
    /// for all designs in use in the store's current folder, for a list that was just opened.
    void refresh(bool currentFolder = false);
    /// Fires the event about the reservations that the user keeps while he works offline.
    void reportKeptReservations() const;
    /// Empties the store, for the next user.
    void forget();

    // Simulated people, for trying out collaboration. They exist only in this run, and the service doesn't
    // know them.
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

/// Designs whose users have changed, by their lineages. After `refresh(true)`, also the others in the current
/// folder that are in use.
class InUseByEvent : public Event {
public:
    /// The present users and the former ones.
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
    /// For the lineage of a design, the id of the user who has reserved it; empty when the reservation has
    /// ended.
    std::map<HString, HString> reservations;
};

class ReservationEventSite : public EventSite {
public:
    virtual void onReserved(ReservationEvent&) {}
    virtual void onUnreserved(ReservationEvent&) {}
    /// Called when the user goes offline, with the reservations that he keeps meanwhile.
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
