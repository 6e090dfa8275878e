/*
 * Decides whether closing may go on when designs have unsaved changes. `onClosingDirtyDocuments`
 * goes through the set and hands such designs to `handleUnsavedDoc`, which asks the user and runs
 * the save command if he agrees. An answer of `keepOpen` ends the round at once, so the remaining
 * designs aren't asked about. In the other cases the result is `done`, even if changes are
 * discarded.
 */
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentUtility.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Localized.h"

#include <boost/format.hpp>

namespace Ks {

namespace {

using Ku::Commands::localizedString;

// TODO(document utilities): DocumentUtils::handleUnsavedDoc knows where new designs are saved.
IDocMgmtHandler::EDocMgmtOpCode handleUnsavedDoc(Document* document, const IDocMgmtHandler::DocumentName& name) {
    const IString shown = name ? name(document) : document->displayName();
    const auto question = localizedString("SaveBeforeClosing", "Do you want to save the changes to \"%1%\"?");
    Ku::MessageBox box;
    box.title(localizedString("UnsavedChanges", "Unsaved Changes"));
    box.text((boost::wformat(question) % Strings::sanitizeName(shown)).str());
    box.icon(Ku::MessageBox::question);
    const int save = box.addButton(localizedString("Save", "Save"), true);
    const int discard = box.addButton(localizedString("DontSave", "Don't Save"));
    box.addButton(Ku::MessageBox::cancel);
    const int answer = box.show();
    if (answer == discard)
        return IDocMgmtHandler::dontSave;
    // Cancel, like every result other than the two buttons above, keeps the design open.
    if (answer != save)
        return IDocMgmtHandler::keepOpen;
    const Ku::CommandContext context(Ku::CommandContext::programCode, Ku::SessionMgr::assetSession(document->activeAsset()));
    Ku::CommandDefinitionMgr::get()->executeCommand(L"SaveDocumentCommand", context);
    // The dirty flag tells whether the save worked. If it is still set after the command, closing
    // would lose the changes, so the design stays open.
    return document->isDirty() ? IDocMgmtHandler::keepOpen : IDocMgmtHandler::done;
}

}  // namespace

/// Asks about unsaved changes before designs are closed, one design after the other.
class DirtyDocHandler : public IDocMgmtHandler {
protected:
    EDocMgmtOpCode onClosingDirtyDocuments(const std::set<Document*>& documents, DocumentName name) override {
        for (Document* document : documents) {
            // The question before may have closed it.
            if (!DocumentMgr::get()->isValid(document) || document->openedForReference())
                continue;
            // A design without changes of its own is also asked about if `hasDirtyXRefs` reports
            // some for it.
            const bool isUnsaved = document->isDirty(false) || Utility::hasDirtyXRefs(document);
            if (isUnsaved && handleUnsavedDoc(document, name) == keepOpen)
                return keepOpen;
        }
        return done;
    }
};

static DirtyDocHandler dirtyDocHandler;

}  // namespace Ks
