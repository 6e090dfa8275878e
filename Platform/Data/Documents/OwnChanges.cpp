/*
 * Remembers which open documents have unsaved changes that didn't come from a replay. A listener
 * to document events adds the session-wide identifier of a document when it is dirty outside a
 * replay and removes it when it is clean; hasOwnChanges only looks it up.
 */
#include "Platform/Data/Documents/OwnChanges.h"

#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DocumentEvents.h"

#include <set>

namespace Ks {

namespace {

class OwnChanges : DocumentEventSite {
public:
    OwnChanges() { DocumentEventSource::get()->subscribe(this); }
    bool contains(const Document& document) const { return ids_.contains(document.sessionWideID()); }

private:
    void documentDirtyFlagChanging(DocumentChangeEvent& event) override { follow(event.document()); }
    /// A recovered design is changed from the beginning.
    void documentFullyOpened(DocumentEvent& event) override { follow(event.document()); }
    // A change during a replay adds nothing, but it doesn't remove an identifier from before the
    // replay either.
    void follow(const Document* document) {
        if (!document->isDirty())
            ids_.erase(document->sessionWideID());
        else if (!TranscriptMgr::get()->replaying())
            ids_.insert(document->sessionWideID());
    }

    std::set<std::uint32_t> ids_;
};
// Never deleted, so the subscribed listener exists until the program ends.
const auto& ownChanges = *new OwnChanges;

}  // namespace

bool hasOwnChanges(const Document& document) {
    return ownChanges.contains(document);
}

}  // namespace Ks
