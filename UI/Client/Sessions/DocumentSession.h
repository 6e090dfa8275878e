#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku {

/// An open document that has a tab in a window.
class DocumentSession : public Session {
    KS_INTERFACE("Ku::DocumentSession", DocumentSession, Session)
public:
    explicit DocumentSession(Ks::Document* document) : document_(document) {}

    /// Null after the document was destroyed, which may be later than its closing.
    Ks::Document* document() const { return document_.get(); }
    bool documentActivated() const { return isActive(); }
    /// Shows the document's active design. Returns false if the document is closed, or if a
    /// `SessionMgr::BlockSwitch` prevents the change.
    bool activateDocument();

private:
    Ks::PassiveRef<Ks::Document> document_;
};

}  // namespace Ku
