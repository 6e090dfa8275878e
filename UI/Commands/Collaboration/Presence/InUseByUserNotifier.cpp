#include "Platform/Base/Flags.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Warns the user while others have the same design open.
class InUseByUserNotifier : public Ks::DocumentEventSite, public Ks::InUseByEventSite {
public:
    InUseByUserNotifier() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::InUseByEventSource::get()->subscribe(this);
    }

private:
    void documentPostActivate(Ks::DocumentEvent& event) override {
        isShared(event.document()) ? notify() : withdraw();
    }
    void documentPromotedForReadWrite(Ks::DocumentEvent& event) override {
        if (isShared(event.document()))
            notify();
    }
    void inUseByUpdate(Ks::InUseByEvent& event) override {
        const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
        const Ks::Document* const document = session ? session->document() : nullptr;
        const Ks::Asset* const inPlace = Ks::EIPMgr::get()->editingAsset(document);
        if (becameShared(event, document) || (inPlace && becameShared(event, inPlace->document())))
            notify();
        else if (!isShared(document) && !(inPlace && isShared(inPlace->document())))
            withdraw();
    }

    static bool isShared(const Ks::Document* document) {
        const Ks::HString lineage = document ? Ks::ToHString(document->lineageUrl()) : "";
        return Ks::CollaborationDataStore::get()->getInUseByData(lineage).size() > 1 && !isReserved(lineage);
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
