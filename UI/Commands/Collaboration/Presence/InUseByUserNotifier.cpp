#include "Platform/Base/Flags.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Warns the user while others have the same design open.
class InUseByUserNotifier : Ks::DocumentEventSite, Ks::InUseByEventSite, Ks::ReservationEventSite {
public:
    InUseByUserNotifier() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::InUseByEventSource::get()->subscribe(this);
        Ks::ReservationEventSource::get()->subscribe(this);
    }

private:
    void documentPostActivate(Ks::DocumentEvent&) override { follow(true); }
    void documentPromotedForReadWrite(Ks::DocumentEvent&) override { follow(true); }
    void onReserved(Ks::ReservationEvent&) override { follow(false); }
    void onKeptOffline(Ks::ReservationEvent&) override { follow(false); }
    void inUseByUpdate(Ks::InUseByEvent& event) override {
        // Only the second user of a design is reported, not further ones.
        follow(std::ranges::any_of(shownDesigns(), [&event](const Ks::HString& lineage) {
            const auto change = event.changes.find(lineage);
            return change != event.changes.end() && change->second.before.size() == 1 && isShared(lineage);
        }));
    }

    /// The lineages of the active design and, during Edit in Place, of the component that is edited.
    static std::vector<Ks::HString> shownDesigns() {
        const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
        if (!session)
            return {};
        std::vector designs{Ks::ToHString(session->document()->lineageUrl())};
        if (const Ks::Asset* const inPlace = Ks::EIPMgr::get()->editingAsset(session->document()))
            designs.push_back(Ks::ToHString(inPlace->document()->lineageUrl()));
        return designs;
    }

    static bool isShared(const Ks::HString& lineage) {
        return Ks::CollaborationDataStore::get()->getInUseByData(lineage).size() > 1 && !isReserved(lineage);
    }

    /// Removes the notice when it is no longer true. With `isNews`, shows it if it is true.
    static void follow(bool isNews) {
        if (std::ranges::none_of(shownDesigns(), isShared))
            withdraw();
        else if (isNews)
            notify();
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
        withdraw();
        Ks::OldNotificationCenter::get()->sendNotification(
            localizedString("DesignCollaboration", "Design Collaboration"), {}, message, {}, noticeId,
            Ks::OldNotificationType::makeByType(4));
    }

    static void withdraw() {
        auto* const center = Ks::OldNotificationCenter::get();
        std::vector<Ks::Notification*> former;
        center->notificationsByClientID(noticeId, former);
        for (const Ks::Notification* notice : former)
            center->remove(notice);
    }

    static constexpr const wchar_t* noticeId = L"InUseByUserNotifier";
};

static InUseByUserNotifier inUseByUserNotifier;

}  // namespace Ku::Commands
