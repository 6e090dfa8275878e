#include "UI/Commands/Canvas/Edit/RenameCommand.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Scene/NamedViews.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QAbstractItemView>
#include <QtWidgets/QApplication>

namespace Ku::Commands {

KU_ADDIN_MEMBER(RenameCommandDef);

namespace {

class RenameCommand : public Command {
public:
    RenameCommand(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }

protected:
    void onExecute(Ks::Status&) override {
        if (!hasValidAsset())
            return;
        auto paths = assetSession()->selectionManager()->selectionSet()->paths();
        std::erase_if(
            paths, [](const Ks::ObjectPath& path) { return ActiveAssetUtils::isObjectPathReadonly(path); });
        // Named views have rules of their own for their names, and their folder keeps its name.
        if (paths.size() == 1 && Ks::query<Ks::NameView::NamedView>(paths[0].leaf()))
            return renameView(paths[0].leaf()->name());
        std::erase_if(paths, [](const Ks::ObjectPath& path) {
            return Ks::query<Ks::NameView::NamedViews>(path.entities().front().get());
        });
        if (paths.empty())
            return;
        std::vector<Ks::IString> names(
            paths.size(), commandContext().argumentAsString(RenameCommandDef::newNameArgument()));
        Ks::Status status;
        auto* request = Ks::RenameRequest::make(asset(), std::move(paths), std::move(names));
        request->execute(status, commandDefinition()->id());
        request->destroy();
        if (status.isError())
            appLog(Ks::LogType::error, L"Rename: " + status.toString());
    }

private:
    void renameView(const Ks::IString& name) {
        CommandContext context = commandContext();
        context.addArgument("NamedViewName", name);
        context.addArgument("NewNamedViewName",
                            context.argumentAsString(RenameCommandDef::newNameArgument()));
        CommandDefinitionMgr::get()->executeCommand(L"UpdateNamedViewNameCommand", context);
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

}  // namespace

Info* RenameCommandDef::info() {
    static Info info{L"RenameCommand", localizedString("RenameCommand", "Rename")};
    return &info;
}

const Ks::UniqueString* RenameCommandDef::newNameArgument() {
    static const auto* name = Ks::UniqueString::find("NewName", true);
    return name;
}

void RenameCommandDef::onClicked() {
    for (QWidget* widget : QApplication::allWidgets()) {
        auto* const tree = qobject_cast<QAbstractItemView*>(widget);
        if (!tree || tree->objectName() != "componentBrowser" || !tree->isVisible())
            continue;
        const QModelIndexList selected = tree->selectionModel()->selectedIndexes();
        if (!selected.isEmpty() && selected.front().flags().testFlag(Qt::ItemIsEditable))
            return tree->edit(selected.front());
    }
    MessageManager::get()->addMessage(Message::make(
        localizedString("SelectToRename",
                        "Select something that belongs to this design in the browser, then rename it."),
        L"rename_nothingselected", 2));
}

std::unique_ptr<CommandBase> RenameCommandDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<RenameCommand>(this, context);
}

}  // namespace Ku::Commands
