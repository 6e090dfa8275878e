#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

using Ks::ObjectPath;
using Ks::DataModel::IDeletable;

/// What belongs to an inserted design is changed where that design is open.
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

/// Deletes what is selected. It does not know what that is: the objects themselves say how they are deleted.
class DeleteCmd : public Command {
public:
    using Command::Command;

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    void onExecute(Ks::Status& status) override {
        SelectionMgr* const selected = selection(assetSession());
        if (!selected || selected->selectionSet()->isEmpty())
            return;
        std::vector<ObjectPath> alone, together;
        for (const ObjectPath& path : selected->selectionSet()->paths())
            if (const IDeletable* object = deletable(path))
                (object->requiresMultiDelete(path) ? together : alone).push_back(path);
        selected->selectionSet()->clear();
        selected->highlightSet()->clear();

        // The requests are steps of one change, which the user takes back at once.
        Ks::TransactionScope change(asset()->transactionMgr(), commandDefinition()->info()->name(),
                                    commandDefinition()->id());
        for (const ObjectPath& path : alone)
            if (auto* object = Ks::query<IDeletable>(path.leaf()))  // it may have gone with another one
                execute(object->provideDeleteRequest(path), status);
        deleteTogether(std::move(together), status);
        change.commit();
    }

private:
    void execute(Ks::Request* request, Ks::Status& status) {
        if (!request)
            return;
        request->execute(status, commandDefinition()->id());
        request->destroy();
    }

    /// Each pass takes as many of the objects as one of them can delete with itself.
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
                return status.addError(localizedString("DeleteCommandGenericError",
                                                       "Delete command failed:  objects not deleted"));
        }
    }
};

class DeleteCmdDef : public CommandDefinition {
public:
    DeleteCmdDef() : CommandDefinition(info(), true) { joinCommandGroup(CommandGroup::BaseGroup); }
    static Info* info() {
        static Info info{L"DeleteCommand", localizedString("DeleteCommand", "Delete"), Ks::HString("Delete")};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        SelectionMgr* const selected = selection(context ? context->assetSession() : nullptr);
        const auto paths = selected ? selected->selectionSet()->paths() : std::vector<ObjectPath>();
        return std::any_of(paths.begin(), paths.end(),
                           [](const ObjectPath& path) { return deletable(path); });
    }
    bool onIsEIPSupported() const override { return false; }
    bool onAddToContextMenu(const CommandContext*) const override { return true; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<DeleteCmd>(this, context);
    }
};

}  // namespace

KU_ADDIN_MEMBER(DeleteCmdDef);

}  // namespace Ku::Commands
