#include "Platform/Base/Flags.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Warns the user when others have the same design open.
class InUseByUserNotifier : public Ks::DocumentEventSite, public Ks::InUseByEventSite {
public:
    InUseByUserNotifier() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::InUseByEventSource::get()->subscribe(this);
    }

private:
    void documentPostActivate(Ks::DocumentEvent& event) override {
        const Ks::HString lineage = Ks::ToHString(event.document()->lineageUrl());
        if (Ks::CollaborationDataStore::get()->getInUseByData(lineage).size() > 1 && !isReserved(lineage))
            notify();
    }
    void documentPromotedForReadWrite(Ks::DocumentEvent& event) override { documentPostActivate(event); }
    void inUseByUpdate(Ks::InUseByEvent& event) override {
        const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
        const Ks::Document* const document = session ? session->document() : nullptr;
        const Ks::Asset* const inPlace = Ks::EIPMgr::get()->editingAsset(document);
        if (becameShared(event, document) || (inPlace && becameShared(event, inPlace->document())))
            notify();
    }

    /// Whether a second user has opened the design. Further users aren't reported.
    static bool becameShared(const Ks::InUseByEvent& event, const Ks::Document* document) {
        const auto change = event.changes.find(document ? Ks::ToHString(document->lineageUrl()) : "");
        return change != event.changes.end() && change->second.now.size() >= 2 &&
               change->second.before.size() == 1 && !isReserved(change->first);
    }

    /// The notice says that the first user who edits the design will reserve it. So it isn't shown if the
    /// design is already reserved.
    static bool isReserved(const Ks::HString& lineage) {
        Ks::CollaborationState holder;
        return Ks::CollaborationDataStore::get()->getReservedUser(lineage, holder);
    }

    static void notify() {
        const Ks::IString message =
            Ks::Utility::isImplicitReservationEnabled()
                ? localizedString(
                      "DesignAlreadyInUseByIR",
                      "Multiple project members have this design open. The first project member to edit "
                      "the design will reserve it to prevent design conflicts.")
                : localizedString("DesignAlreadyInUseBy",
                                  "This design is open by more than one team member. Continuing "
                                  "may result in a design conflict.");
        auto* const center = Ks::OldNotificationCenter::get();
        const Ks::IString id = L"InUseByUserNotifier";
        // Removes the previous notice, so that there is only one.
        std::vector<Ks::Notification*> former;
        center->notificationsByClientID(id, former);
        for (const Ks::Notification* notice : former)
            center->remove(notice);
        center->sendNotification(localizedString("DesignCollaboration", "Design Collaboration"), {}, message,
                                 {}, id, Ks::OldNotificationType::makeByType(4));
    }
};

static InUseByUserNotifier inUseByUserNotifier;

}  // namespace Ku::Commands
