/*
 * Two commands start and end the editing of a component within the shown design. Both ask
 * isEditing about the context's design, so the two are not enabled together for the same state.
 * Their handlers leave the work to EIPMgr, which holds the editing state, and then invalidate the
 * command definitions, since the answer of isEditing may have changed.
 */
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

namespace {

using ClientCommands::text;
using Ks::EIPMgr;

// Gives an empty path unless exactly one object is selected: with no session, no selection or two
// selected objects, the size isn't 1.
Ks::ObjectPath selectedPath(const CommandContext& context) {
    const AssetSession* const session = context.assetSession();
    const auto paths =
        session ? session->selectionManager()->selectionSet()->paths() : std::vector<Ks::ObjectPath>();
    return paths.size() == 1 ? paths.front() : Ks::ObjectPath();
}

// False without an asset, which disables the end command but leaves the start command to
// canEditInPlace alone.
bool isEditing(const CommandContext& context) {
    return context.asset() && EIPMgr::get()->isEditInPlaceSessionActive(context.asset()->document());
}

/// A command in the context menus of the canvas and the browser. There are two: one starts editing in place,
/// the other ends it.
class EditInPlaceCmdDef : public FunctionCommandDefinition {
public:
    using FunctionCommandDefinition::FunctionCommandDefinition;

protected:
    bool onAddToContextMenu(const CommandContext*) const override { return true; }
};

class EditInPlaceCommands : private SessionEventSite {
public:
    EditInPlaceCommands() {
        SessionEventSource::get()->subscribe(this);
        start_.readonly(false);  // so it ends running commands that change the surrounding design
    }

private:
    /// While the design isn't shown, the notice that one of its components is being edited is hidden.
    void sessionDeactivateForAsset(SessionEvent& event) override {
        EIPMgr::hideNotice(event.assetSession()->asset()->document());
    }

    // Both infos are declared before the definitions that get their addresses, since members are
    // built in this order and destroyed in reverse.
    Info startInfo_{L"EditInPlaceCmd", text("EditInPlace", "Edit in Place"),
                    ClientCommands::Resources::picture(L"Design")};
    Info endInfo_{L"EndEditInPlaceCmd", text("EndEditInPlace", "Finish Edit in Place"),
                  ClientCommands::Resources::picture(L"Commit")};
    EditInPlaceCmdDef start_{&startInfo_,
                             [](const CommandContext& context) {
                                 return !isEditing(context) && EIPMgr::canEditInPlace(selectedPath(context));
                             },
                             [](const CommandContext& context, Ks::Status& status) {
                                 // The enabling test doesn't rule out a missing asset, and the
                                 // call below dereferences it.
                                 if (!context.asset())
                                     return status.addError(text("NoDesignIsOpen", "No design is open."));
                                 EIPMgr::get()->startEditInPlace(context.asset()->document(),
                                                                 selectedPath(context), status);
                                 CommandDefinitionMgr::get()->invalidate();
                             }};
    EditInPlaceCmdDef end_{&endInfo_, isEditing, [](const CommandContext& context, Ks::Status&) {
                               // With no asset there is nothing to end, and no error is reported.
                               if (context.asset())
                                   EIPMgr::get()->endEditInPlace(context.asset()->document());
                               CommandDefinitionMgr::get()->invalidate();
                           }};
};

KU_CLIENT_COMMAND(EditInPlaceCommands);

}  // namespace
}  // namespace Ku::Commands
