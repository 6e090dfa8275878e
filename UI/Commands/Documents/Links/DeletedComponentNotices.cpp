/*
 * Keeps at most one warning in step with each assembly: a save creates or withdraws it, and
 * closing the document withdraws it. The ID derived from the document connects these steps, so no
 * list of warned documents is kept here. The static object at the end of the file subscribes to
 * the document events when it is constructed.
 */
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

/// After an assembly was saved, warns the user if components of it were deleted for good. Only this computer
/// still has copies of them, so other users see the assembly without them.
class DeletedComponentNotices : public Ks::DocumentEventSite {
public:
    DeletedComponentNotices() { Ks::DocumentEventSource::get()->subscribe(this); }

private:
    // A document with the session-wide ID 7 gets "deletedComponents7". Creating, finding and
    // withdrawing a notice must all use this function, or they would miss each other.
    static Ks::IString idOf(const Ks::Document* document) {
        return L"deletedComponents" + std::to_wstring(document->sessionWideID());
    }
    static void withdraw(const Ks::Document* document) {
        Ks::NotificationStore::get()->deleteNotification(idOf(document));
    }
    void documentClosing(Ks::DocumentEvent& event) override { withdraw(event.document()); }
    void documentSaved(Ks::DocumentEvent& event) override {
        Ks::Document* const saved = event.document();
        if (!saved->isCloud() || saved->openedForReference())
            return;
        warnOf(saved);
        // The user may have replaced the components of a design that other open ones contain.
        const auto shown = Ks::NotificationStore::get()->getNotifications();
        // Checks only open documents whose warning is showing. Saving a design can therefore
        // update or withdraw the warning of another document, but never raise a first one there.
        for (const auto& session : SessionMgr::documentSessions()) {
            Ks::Document* const open = session->document();
            if (open && open != saved && std::ranges::count(shown, idOf(open), &Ks::NotificationInfo::id) > 0)
                warnOf(open);
        }
    }

    static void warnOf(Ks::Document* assembly) {
        // Each name opens its own bold tag and closes that of the name before it. The last one
        // stays open, and the message text closes it right after the second placeholder, so both
        // places must change together.
        Ks::IString names;
        for (const Ks::Document* component : Ks::Utility::getTopologicallySortedChildren(assembly, false)) {
            if (Ks::DesignStates::get()->of(*component).isDeleted())
                names += (names.empty() ? L"<b>" : L"</b>, <b>") +
                         Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(*component));
        }
        // Without deleted components, a warning from an earlier save no longer applies.
        if (names.empty())
            return withdraw(assembly);
        Ks::NotificationInfo notice;
        notice.id = idOf(assembly);
        notice.type = Ks::NotificationInfo::warning;
        notice.presentation = Ks::NotificationInfo::stickyToast;
        notice.message = localizedString(
            "DeletedComponentsSaved",
            "<b>%1%</b> shows designs that were deleted, and that only this computer still has: "
            "%2%</b>.<br>To keep them, choose <b>Save As and Replace</b> in their menus, in the browser of "
            "the design that contains them.",
            Ks::Strings::sanitizeName(Ks::distinctName(*assembly)), names);
        Ks::NotificationStore::get()->createNotification(notice);
    }
};
DeletedComponentNotices notices;

}  // namespace
}  // namespace Ku::Commands
