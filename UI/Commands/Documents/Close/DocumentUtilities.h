#pragma once

#include "Platform/Data/Documents/DocMgmtHandler.h"

namespace Ku::Commands {

/// Closes documents as the user does by hand: with a question about unsaved changes.
class DocumentUtilities {
public:
    /// `keepOpen` when the user wants to go on with the document, else `done`.
    static Ks::IDocMgmtHandler::EDocMgmtOpCode closeDocument(Ks::Document* document, bool useGlobalManager);
    /// The one in front of the user first. False as soon as one stays open; the others are then not asked
    /// about.
    static bool closeDocumentsWithUserActionIfNeeded(const std::set<Ks::Document*>& documents,
                                                     bool useGlobalManager);
};

}  // namespace Ku::Commands
