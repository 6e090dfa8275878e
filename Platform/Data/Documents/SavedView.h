#pragma once

#include "Platform/Data/Documents/Entity.h"

namespace Ks {

class Document;

/// Whether an object is visible, what a configuration hides, or which one is active.
struct ViewValue {
    StrongRef<Entity> object;
    HString key;
    Property value;
};
using ViewState = std::vector<ViewValue>;

/// While it exists, a design looks as it did when it was saved: it shows what the user has only hidden since
/// then, and has the same active configuration. So a save that the user hasn't asked for removes nothing for
/// other people.
class SavedView {
public:
    explicit SavedView(Document& document);
    ~SavedView();
    SavedView(const SavedView&) = delete;
    SavedView& operator=(const SavedView&) = delete;

    /// Has to be called whenever the document has no unsaved changes any more. The next change may have no
    /// step that would find this out.
    static void noteSaved(const Document& document);

private:
    const StrongRef<Document> document_;
    /// What the user had hidden or activated, the newest first.
    ViewState users_;
    /// The last step whose view is saved.
    int since_ = 0;
};

}  // namespace Ks
