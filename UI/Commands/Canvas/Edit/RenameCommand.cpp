/*
 * Gives the selected objects a new name that comes as an argument, for example from the text
 * command or its Python call. A click takes another path: it starts renaming in the browser,
 * without this argument. `RenameCommand` filters the selection, hands a single named view to the
 * command for views, and makes one request for the other objects. The definition, the text command
 * and the displayed shortcut share the key and name from `RenameCommandDef::info`.
 */
#include "UI/Commands/Canvas/Edit/RenameCommand.h"

#include "Platform/Base/Python.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Scene/NamedViews.h"
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Canvas/Views/NamedViewsUtils.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

KU_ADDIN_MEMBER(RenameCommandDef);

namespace {

class RenameCommand : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status& status) override {
        // Without a valid asset this stays empty, which ends in the error below.
        std::vector<Ks::ObjectPath> paths;
        if (hasValidAsset())
            paths = assetSession()->selectionManager()->selectionSet()->paths();
        std::erase_if(
            paths, [](const Ks::ObjectPath& path) { return ActiveAssetUtils::isObjectPathReadonly(path); });
        // Names of views have their own rules, and their folder can't be renamed.
        if (paths.size() == 1 && Ks::query<Ks::NameView::NamedView>(paths[0].leaf()))
            return renameView(paths[0].leaf()->name(), status);
        // Comes after the test for a single view, as a view below this folder would be dropped
        // here. With two such views and a component selected, only the component gets the new
        // name.
        std::erase_if(paths, [](const Ks::ObjectPath& path) {
            return Ks::query<Ks::NameView::NamedViews>(path.entities().front().get());
        });
        if (paths.empty())
            return status.addError(
                localizedString("RenameNothing", "Nothing is selected that can be renamed."));
        // The request takes one name for each path, so with three objects and the argument "Pin"
        // this holds "Pin" three times.
        std::vector<Ks::IString> names(
            paths.size(), commandContext().argumentAsString(RenameCommandDef::newNameArgument()));
        auto* request = Ks::RenameRequest::make(asset(), std::move(paths), std::move(names));
        request->execute(status, commandDefinition()->id());
        request->destroy();
    }

private:
    void renameView(const Ks::IString& name, Ks::Status& status) {
        // A copy, so that the added arguments don't get into this command's own context.
        CommandContext context = commandContext();
        context.addArgument("NamedViewName", name);
        context.addArgument("NewNamedViewName",
                            context.argumentAsString(RenameCommandDef::newNameArgument()));
        status += CommandDefinitionMgr::get()->executeCommand(L"UpdateNamedViewNameCommand", context);
    }
};

class RenameText : public KuCommandsTextCommand {
public:
    RenameText()
        : KuCommandsTextCommand("RenameCommand", "<NewName> Rename the selected node.",
                                RenameCommandDef::info()) {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        if (parameters.parameters() == 1)
            context.addArgument(RenameCommandDef::newNameArgument(), parameters[0]);
        return {};
    }
};
const RenameText renameText;
// Has to follow `renameText`, which it refers to, since objects at this level are initialized in
// the order of their definitions.
const Ks::PythonTextCommandInfo renameCall(renameText, {.arguments = "s", .keywords = {"name"}});

}  // namespace

Info* RenameCommandDef::info() {
    // Made at the first call, so `renameText` can already use it during static initialization,
    // whatever the order between files.
    static Info info{L"RenameCommand", localizedString("RenameCommand", "Rename")};
    return &info;
}

const Ks::UniqueString* RenameCommandDef::newNameArgument() {
    static const auto* name = Ks::UniqueString::find("NewName", true);
    return name;
}

void RenameCommandDef::onClicked() {
    BrowserManager::renameSelected();
}

bool RenameCommandDef::onAddToContextMenu(const CommandContext*) const {
    const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    const auto paths = selection ? selection->paths() : std::vector<Ks::ObjectPath>();
    if (paths.size() != 1 || ActiveAssetUtils::isObjectPathReadonly(paths.front()) ||
        !Ks::RenameRequest::named(paths.front().leaf()))
        return false;
    // An object under the folder of views is refused unless `isOwnViewSelected` accepts the
    // selection.
    return NamedViewsUtils::isOwnViewSelected() ||
           !Ks::query<Ks::NameView::NamedViews>(paths.front().entities().front().get());
}

/// Menus show F2, although the component browser handles this key. As a shortcut of the command, F2 would
/// rename without asking for the name.
InputControl* RenameCommandDef::onInputControl() {
    // Both objects are static because the control is made with a pointer to `withKey`, and the
    // caller in turn gets a pointer to the control.
    static Info withKey{info()->key(), info()->name(), Ks::HString("F2")};
    static InputControl control(&withKey);
    return &control;
}

std::unique_ptr<CommandBase> RenameCommandDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<RenameCommand>(this, context);
}

}  // namespace Ku::Commands
