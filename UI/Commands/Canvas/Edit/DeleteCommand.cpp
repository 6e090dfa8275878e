#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Canvas/Views/NamedViewsUtils.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::ObjectPath;
using Ks::DataModel::IDeletable;

constexpr auto deleteId = L"DeleteCommand";

Ks::IString deleteName() {
    return localizedString("DeleteCommand", "Delete");
}

/// Whether the object belongs to an inserted design, in which it has to be changed.
bool isExternal(const ObjectPath& path) {
    return path.leaf()->asset()->document() != path.entities().front()->asset()->document();
}

const IDeletable* deletable(const ObjectPath& path) {
    const auto* object = Ks::query<IDeletable>(path.leaf());
    return object && !isExternal(path) && object->canDelete(path) ? object : nullptr;
}

SelectionMgr* selection(const AssetSession* session) {
    return session ? session->selectionManager() : nullptr;
}

void execute(Ks::Request* request, Ks::Status& status) {
    if (!request)
        return;
    request->execute(status, deleteId);
    request->destroy();
}

/// Deletes objects that can only be deleted together with others. The first one makes a request for itself
/// and for as many others as possible. This is repeated for the remaining objects.
void deleteTogether(std::vector<ObjectPath> paths, Ks::Status& status) {
    while (!paths.empty()) {
        auto* first = Ks::query<IDeletable>(paths.front().leaf());
        if (!first) {
            paths.erase(paths.begin());
            continue;
        }
        std::vector<ObjectPath> covered;
        Ks::Status pass;
        execute(first->provideMultiDeleteRequest(paths, covered), pass);
        status += pass;
        if (pass.isError())
            return;
        const auto left = std::erase_if(paths, [&](const ObjectPath& path) {
            return std::find(covered.begin(), covered.end(), path) != covered.end();
        });
        if (left == 0)
            return status.addError(
                localizedString("DeleteCommandGenericError", "Delete command failed:  objects not deleted"));
    }
}

bool canDelete(const CommandContext& context) {
    SelectionMgr* const selected = selection(context.assetSession());
    return selected && (std::ranges::any_of(selected->selectionSet()->paths(), deletable) ||
                        NamedViewsUtils::isOwnViewSelected());
}

/// Asks each selected object for the request that deletes it.
void deleteSelected(const CommandContext& context, Ks::Status& status) {
    if (!canDelete(context))
        return status.addError(localizedString("DeleteNothing", "Nothing is selected that can be deleted."));
    if (NamedViewsUtils::isOwnViewSelected()) {
        status += CommandDefinitionMgr::get()->executeCommand(L"RemoveNamedViewCommand", context);
        return;
    }
    context.assetSession()->commandManager()->finishSteps();
    SelectionMgr* const selected = selection(context.assetSession());
    std::vector<ObjectPath> alone, together;
    for (const ObjectPath& path : selected->selectionSet()->paths())
        if (const IDeletable* object = deletable(path))
            (object->requiresMultiDelete(path) ? together : alone).push_back(path);
    selected->selectionSet()->clear();
    selected->highlightSet()->clear();

    // All requests are combined into one step for undo.
    Ks::TransactionScope change(context.asset()->transactionMgr(), deleteName(), deleteId);
    for (const ObjectPath& path : alone)
        if (auto* object = Ks::query<IDeletable>(path.leaf()))  // it may have been deleted with another one
            execute(object->provideDeleteRequest(path), status);
    deleteTogether(std::move(together), status);
    change.commit();
}

}  // namespace

struct DeleteCmdDef : SimpleCommand {
    DeleteCmdDef()
        : SimpleCommand({.id = "DeleteCommand",
                         .name = deleteName(),
                         .shortcut = "Delete",
                         .readonly = false,
                         .repeatable = true,
                         .undisturbing = true,
                         // The context menu of a named view has its own "Delete".
                         .inContextMenuIf = [] { return !NamedViewsUtils::getSelectedNamedView(); },
                         .whileEditingInPlace = false,
                         .applies = canDelete,
                         .run = deleteSelected}) {}
};
KU_ADDIN_MEMBER(DeleteCmdDef);

}  // namespace Ku::Commands
