/*
 * Puts the selected objects on the global clipboard, by Ctrl+X, a text command or the context
 * menu. `changeableSelection` supplies the selection to both `cut` and `isInContextMenu`, so a
 * readonly selection counts as none in either. `cut` then sorts each path into cuttable, derived
 * or ignored, and turns the outcome into clipboard entries, a warning or an error.
 */
#include "Platform/Data/Documents/Request.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::CommonData::IDerivedEntity;
using Ks::DataModel::IPasteSource;

bool isDerived(Ks::Entity* object) {
    const auto* derived = Ks::query<IDerivedEntity>(object);
    return derived && derived->isDerived();
}

/// The selection; null if it can't be changed.
const Ks::SelectionSet* changeableSelection() {
    const Ks::SelectionSet* selection = SelectionMgr::activeSessionSelectionSet();
    return selection && !ActiveAssetUtils::isSelectionSetReadonly(*selection) ? selection : nullptr;
}

/// Puts the selected objects on the clipboard. They stay in their place until they are pasted.
void cut(const CommandContext& context, Ks::Status& status) {
    const Ks::SelectionSet* selection = changeableSelection();
    Clipboard& clipboard = *SessionMgr::globalClipboard();
    // Without a changeable selection the clipboard keeps what it holds.
    if (selection)
        clipboard.clear();
    bool anyCut = false, anyDerived = false;
    // With no selection the loop runs over an empty vector, so the code below treats it just like
    // a selection with nothing to cut.
    for (const auto& path : selection ? selection->paths() : std::vector<Ks::ObjectPath>()) {
        Ks::Entity* const object = path.leaf();
        const auto* source = Ks::query<IPasteSource>(object);
        if (!source)
            continue;
        // Tested before `canCut`, so a derived object isn't added even if its source would allow
        // it. With one cuttable and one derived object, the first is cut and the warning still
        // appears.
        if (isDerived(object)) {
            anyDerived = true;
        } else if (source->canCut(path) || source->canReorder()) {
            clipboard.add(path, true);
            anyCut = true;
        }
    }
    if (anyDerived)
        status.addWarning(localizedString("DeriveEntitiesCutIsNotSupported",
                                          "Cut/Restructure operation is not supported on Derived entities."));
    // A derived object already has its warning, so it doesn't also lead to the error below.
    if (anyCut || anyDerived)
        return;
    CommandTranscript::drop();
    // A user sees that nothing was cut, but a script has to be told.
    if (context.commandAccessPoint() == CommandContext::programCode)
        status.addError(localizedString("CutNothing", "Nothing is selected that can be cut."));
}

// Narrower than `cut`: an object that passes `canReorder` but not `canCut` can be cut with the
// shortcut, yet doesn't bring up the menu entry.
bool isInContextMenu() {
    const Ks::SelectionSet* selection = changeableSelection();
    const auto paths = selection ? selection->paths() : std::vector<Ks::ObjectPath>();
    return std::ranges::any_of(paths, [](const Ks::ObjectPath& path) {
        const auto* source = Ks::query<IPasteSource>(path.leaf());
        return source && source->canCut(path) && !isDerived(path.leaf());
    });
}

/// On the home tab there is no active design.
bool isInDesign(const CommandContext& context) {
    return context.assetSession() && ActiveAssetUtils::assetSession();
}

}  // namespace

// `applies` doesn't look at the selection, so `cut` has to cope with finding nothing.
struct CutCmdDef : SimpleCommand {
    CutCmdDef()
        : SimpleCommand({.id = "CutCommand",
                         .name = localizedString("CutCommand", "Cut"),
                         .shortcut = "Ctrl+X",
                         .textCommand = {"CutCmd", "Cut the selected component."},
                         .readonly = false,
                         .repeatable = true,
                         .undisturbing = true,
                         .inContextMenuIf = isInContextMenu,
                         .whileEditingInPlace = false,
                         .applies = isInDesign,
                         .run = cut}) {}
};
KU_ADDIN_MEMBER(CutCmdDef);

}  // namespace Ku::Commands
