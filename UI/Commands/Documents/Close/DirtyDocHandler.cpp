#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

namespace Ks {

/// Changes of a component that has a tab of its own are asked about when that is closed.
static bool wouldLoseChanges(Document* document) {
    const auto components = Utility::getTopologicallySortedChildren(document);
    return document->isDirty() || std::ranges::any_of(components, [](const Document* component) {
               return component->isDirty() && component->openedForReference();
           });
}

/// Asks about unsaved changes before designs are closed, one design after the other.
class DirtyDocHandler : public IDocMgmtHandler {
protected:
    EDocMgmtOpCode onClosingDirtyDocuments(const std::set<Document*>& documents, DocumentName name) override {
        const auto* const open = DocumentMgr::get();
        // In the order of the tabs, which is the one that people see.
        std::vector<StrongRef<Document>> ordered;
        for (int i = 0; i < open->documents(); ++i) {
            if (documents.contains(open->document(i)))
                ordered.emplace_back(open->document(i));
        }
        for (const auto& kept : ordered) {
            Document* const document = kept.get();
            // The question before may have closed it.
            if (!open->isValid(document) || document->openedForReference())
                continue;
            if (wouldLoseChanges(document) &&
                Ku::Commands::Utils::DocumentUtils::handleUnsavedDoc(document, name) == keepOpen)
                return keepOpen;
        }
        return done;
    }
};

static DirtyDocHandler dirtyDocHandler;

}  // namespace Ks
