#pragma once

#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentQueries.h"

namespace Ku::Commands {

/// The designs whose changes the user has agreed to lose before an exit or a switch to another team. A
/// component is among them by itself, since its changes are lost only with the last tab that shows it.
class GivenUpChanges {
public:
    /// Asks about the unsaved changes of documents that aren't in this list yet, and adds those that the user
    /// doesn't save. Returns false when he keeps a document open. Call it again after further questions,
    /// since designs may have changed meanwhile. `name` returns another text for the question. It isn't used
    /// for recovered and read-only designs, nor when components would lose changes too.
    bool ask(std::set<Ks::Document*> documents, const Ks::IDocMgmtHandler::DocumentName& name = {});
    void add(const Ks::Document* document) { documents_.insert(document->sessionWideID()); }
    /// Whether the user has agreed to lose all that closes with this design now.
    bool containsLossOf(Ks::Document* design) const { return areAll(Ks::Utility::lostWith(design)); }

private:
    bool areAll(const std::vector<Ks::Document*>& changed) const;

    std::set<std::uint32_t> documents_;
};

/// Closes documents in the same way as the user does, with a question about unsaved changes.
class DocumentUtilities {
public:
    /// Returns `keepOpen` when the user has cancelled, or else `done`. The design's own `CommandMgr` runs the
    /// command for closing. With `useGlobalManager`, this is only so for the active design; the global
    /// `CommandMgr` closes the others. This program always passes true, but other add-ins may pass false.
    static Ks::IDocMgmtHandler::EDocMgmtOpCode closeDocument(Ks::Document* document, bool useGlobalManager);
    /// Closes the active document first. Returns false as soon as the user keeps a document open, and doesn't
    /// ask about the remaining ones. Those that are `givenUp` close without a question.
    static bool closeDocumentsWithUserActionIfNeeded(const std::set<Ks::Document*>& documents,
                                                     bool useGlobalManager, const GivenUpChanges& givenUp);
};

}  // namespace Ku::Commands
