#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Data/Cloud/Browser.h"

#include <future>

namespace Ks {

class Document;

/// One person's use of a design.
struct CollaborationState {
    HString userId{};
    /// Keeps the design for himself: others can't save it meanwhile.
    bool reserves = false;
    IString userName{};
    /// Seconds since 1970; the largest is the most recent.
    std::int64_t time = 0;
};

/// Who uses which design, by lineage. From any thread.
class CollaborationDataStore {
public:
    static CollaborationDataStore* get();

    /// Whether anything is known of the design.
    bool hasLineage(std::string_view lineage) const;
    std::vector<CollaborationState> getInUseByData(std::string_view lineage) const;
    /// False when nobody has reserved the design.
    bool getReservedUser(std::string_view lineage, CollaborationState& user) const;
    /// The folder that the data panel shows: news of its designs come first.
    HString currentFolderId() const;
    void currentFolderId(const HString& id);

private:
    friend class ICollaborationService;
    struct Use {
        std::vector<CollaborationState> users;
        std::optional<CollaborationState> reservation;
    };
    mutable std::mutex mutex_;
    std::map<HString, Use, std::less<>> uses_;
    HString currentFolderId_;
};

/// Tells the others what the user has open, and keeps the store up to date. There are no others on this
/// computer but those that text commands bring in.
class ICollaborationService {
public:
    using Completion = std::function<void(bool)>;
    static ICollaborationService* get();

    std::shared_ptr<CloudBrowser::User> getUser(const HString& userId) const;
    bool canBeReserved(const Document* document) const;
    /// `reason` is for the log.
    static std::future<bool> addCollaborator(const Document* document, const HString& reason,
                                             Completion done = {});
    static std::future<bool> removeCollaboratorAndUnreserveAsNeeded(const HString& lineage,
                                                                    const HString& reason,
                                                                    Completion done = {});
    static bool isVerboseLoggingEnabled() { return false; }

    // News of a person; without an id it is the signed-in one.
    void use(const HString& lineage, const HString& userId, bool uses);
    void reserve(const HString& lineage, const HString& userId, bool reserves);

private:
    CollaborationState person(const HString& userId) const;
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
};

class ReservationEventSource : public EventSource<ReservationEventSite> {
public:
    static ReservationEventSource* get();
    void fireReserved(ReservationEvent& event) { fire(&ReservationEventSite::onReserved, event); }
    void fireUnreserved(ReservationEvent& event) { fire(&ReservationEventSite::onUnreserved, event); }
};

}  // namespace Ks
