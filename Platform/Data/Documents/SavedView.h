#pragma once

#include "Platform/Base/Ref.h"

namespace Ks {

class Document;

/// While it exists, a design looks as it did when it was saved: it shows what the user has only hidden since
/// then, and has the same active configuration. So a save that the user hasn't asked for removes nothing for
/// other people.
class SavedView {
public:
    explicit SavedView(Document& document);
    ~SavedView();
    SavedView(const SavedView&) = delete;
    SavedView& operator=(const SavedView&) = delete;

private:
    const StrongRef<Document> document_;
    /// The step that has restored the view, or 0.
    int step_ = 0;
    /// The last step whose view is saved.
    int since_ = 0;
};

}  // namespace Ks
