#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku {

/// An open document that the user sees as a tab of a window.
class DocumentSession : public Session {
    KS_INTERFACE("Ku::DocumentSession", DocumentSession, Session)
public:
    explicit DocumentSession(Ks::Document* document) : document_(document) {}

    /// Null once the document is closed and gone.
    Ks::Document* document() const { return document_.get(); }
    bool documentActivated() const { return isActive(); }
    /// Shows the document's active design. False when that was refused.
    bool activateDocument();

private:
    Ks::PassiveRef<Ks::Document> document_;
};

}  // namespace Ku
