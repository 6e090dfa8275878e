#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

namespace Ks {

/// Asks about unsaved changes before designs are closed, one design after the other.
class DirtyDocHandler : public IDocMgmtHandler {
protected:
    EDocMgmtOpCode onClosingDirtyDocuments(const std::set<Document*>& documents, DocumentName name) override {
        const auto* const open = DocumentMgr::get();
        // Sorts the documents in the order of their tabs, so that the user is asked in that order.
        std::vector<StrongRef<Document>> ordered;
        for (int i = 0; i < open->documents(); ++i) {
            if (documents.contains(open->document(i)))
                ordered.emplace_back(open->document(i));
        }
        for (const auto& kept : ordered) {
            Document* const document = kept.get();
            // The user's answer about another document may have closed this one.
            if (!open->isValid(document) || document->openedForReference())
                continue;
            if (Utility::wouldLoseChanges(document) &&
                Ku::Commands::Utils::DocumentUtils::handleUnsavedDoc(document, name) == keepOpen)
                return keepOpen;
        }
        return done;
    }
};

static DirtyDocHandler dirtyDocHandler;

}  // namespace Ks
