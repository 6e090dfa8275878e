#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <list>

namespace Ku::Commands {

namespace {

using ClientCommands::text;
using Ks::CloudService::CloudFileStore;
using Ks::Comp::ComponentAssetAdapter;

bool isRunning(const CommandContext&) {
    return CommandMgr::getActiveCommandManager(-1)->activeCommand();
}

void cancel(const CommandContext&, Ks::Status&) {
    if (CommandBase* const command = CommandMgr::getActiveCommandManager(-1)->activeCommand())
        command->endCommand(CommandBase::cancelled);
}

/// What the OK button of the running command's dialog does.
void commit(const CommandContext&, Ks::Status&) {
    if (auto* const command = InteractiveCommandBaseUtil::activeInteractiveCommand())
        command->commit();
}

/// A design of a project is brought here first.
Ks::IString localPath(const Ks::IString& pathOrUrn, Ks::Status& status) {
    if (!Ks::LinkUtility::isLineageURIOrVersionURI(pathOrUrn))
        return pathOrUrn;
    CloudFileStore* const store = CloudFileStore::get();
    const Ks::HString urn = Ks::ToHString(pathOrUrn);
    auto downloaded = CloudFileStore::cloudError;
    std::filesystem::path path;
    try {
        if (store) {
            path = Ks::LinkUtility::isVersionURI(urn) ? store->downloadVersion(urn, downloaded)
                                                      : store->downloadLatest(urn, downloaded);
        }
    } catch (const std::runtime_error&) {
        path.clear();
    }
    if (path.empty())
        status.addError(text("InsertDownload", "The design can't be downloaded now. Check the connection and try again."));
    return path.wstring();
}

/// Places another design in the active one, as a component that follows its versions.
void insertDesign(const CommandContext& context, Ks::Status& status) {
    Ks::Asset* const asset = context.asset();
    const auto* const design = asset ? Ks::query<ComponentAssetAdapter>(asset->adapter()) : nullptr;
    Ks::Comp::Component* const root = design ? design->rootComponent() : nullptr;
    if (!root)
        return status.addError(text("InsertInto", "Open the design into which the other one is to be inserted."));
    const Ks::IString named = context.argumentAsString(Ks::UniqueString::find("DashboardImportFile", true));
    const Ks::IString path =
        localPath(named.empty() ? context.argumentAsString(CommandContext::pathArgumentName()) : named, status);
    if (path.empty())
        return;
    Ks::Document* const other = Ks::DocumentMgr::get()->open(path, true, true, status);
    if (!other)
        return;
    if (other == asset->document())
        return status.addError(text("InsertItself", "A design can't be inserted into itself."));

    Ks::TransactionScope step(asset->transactionMgr(), text("InsertDesign", "Insert Design"), L"VeltraImportCommand");
    const auto link = asset->document()->linkMgr()->addLink(other);
    auto* const instance = asset->create<Ks::Comp::ComponentInstance>(root, other->displayName());
    instance->xAssetLinkName(link->name());
    step.commit();
}

bool isModifiable(const CommandContext& context) {
    return context.isModelingAsset() && !context.asset()->document()->isReadOnly();
}

bool isMarkedReadOnly(const CommandContext& context) {
    return context.asset() && context.asset()->document()->isReadOnly(Ks::ROType::markedReadOnly);
}

void makeSavable(const CommandContext& context, Ks::Status&) {
    if (context.asset())
        context.asset()->document()->readOnly(Ks::ROType::markedReadOnly, false);
}

/// A command that comes with the window, as a row.
struct Row {
    const char* id;
    const char* name;
    const wchar_t* picture;
    FunctionCommandDefinition::Condition condition;
    FunctionCommandDefinition::Action action;
    bool changesDesign = false;
};

const Ks::Initializer makeCommands([] {
    static const Row rows[] = {
        {"CancelCommand", "Cancel", L"Cancel", isRunning, cancel},
        {"CommitCommand", "OK", L"Commit", isRunning, commit},
        {"VeltraImportCommand", "Insert into Current Design", L"Design", isModifiable, insertDesign, true},
        {"DisableReadOnlyCmd", "Make Savable", L"Unlock", isMarkedReadOnly, makeSavable},
    };
    static auto& infos = *new std::list<Info>;
    static auto& definitions = *new std::vector<std::unique_ptr<FunctionCommandDefinition>>;
    for (const Row& row : rows) {
        Info& info = infos.emplace_back(Ks::ToIString(row.id), text(row.id, row.name),
                                        ClientCommands::Resources::picture(row.picture));
        definitions.push_back(std::make_unique<FunctionCommandDefinition>(&info, row.condition, row.action));
        definitions.back()->readonly(!row.changesDesign);
    }
});

}  // namespace
}  // namespace Ku::Commands
