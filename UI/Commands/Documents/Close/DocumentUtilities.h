#pragma once

#include "Platform/Data/Documents/DocMgmtHandler.h"

namespace Ku::Commands {

/// Closes documents in the same way as the user does, with a question about unsaved changes.
class DocumentUtilities {
public:
    /// Returns `keepOpen` when the user has cancelled, or else `done`.
    static Ks::IDocMgmtHandler::EDocMgmtOpCode closeDocument(Ks::Document* document, bool useGlobalManager);
    /// Closes the active document first. Returns false as soon as the user keeps a document open, and doesn't
    /// ask about the remaining ones.
    static bool closeDocumentsWithUserActionIfNeeded(const std::set<Ks::Document*>& documents,
                                                     bool useGlobalManager);
};

}  // namespace Ku::Commands
