#include "Platform/Data/Documents/Request.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

using Ks::CommonData::IDerivedEntity;
using Ks::DataModel::IPasteSource;

bool isDerived(Ks::Entity* object) {
    const auto* derived = Ks::query<IDerivedEntity>(object);
    return derived && derived->isDerived();
}

/// The selection, unless it must not be changed.
const Ks::SelectionSet* changeableSelection() {
    const Ks::SelectionSet* selection = SelectionMgr::activeSessionSelectionSet();
    return selection && !ActiveAssetUtils::isSelectionSetReadonly(*selection) ? selection : nullptr;
}

/// Puts the selected objects on the clipboard. They stay where they are until they are pasted elsewhere.
class CutCmd : public Command {
public:
    using Command::Command;

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    void onExecute(Ks::Status& status) override {
        const Ks::SelectionSet* selection = changeableSelection();
        if (!selection)
            return;
        Clipboard& clipboard = *SessionMgr::globalClipboard();
        clipboard.clear();
        bool anyDerived = false;
        for (const auto& path : selection->paths()) {
            Ks::Entity* const object = path.leaf();
            const auto* source = Ks::query<IPasteSource>(object);
            if (!source)
                continue;
            if (isDerived(object))
                anyDerived = true;
            else if (source->canCut(path) || source->canReorder())
                clipboard.add(path, true);
        }
        if (anyDerived)
            status.addWarning(
                localizedString("DeriveEntitiesCutIsNotSupported",
                                "Cut/Restructure operation is not supported on Derived entities."));
    }
};

class CutCmdDef : public CommandDefinition {
public:
    CutCmdDef() : CommandDefinition(info(), true) { joinCommandGroup(CommandGroup::BaseGroup); }
    static Info* info() {
        static Info info{L"CutCommand", localizedString("CutCommand", "Cut"), Ks::HString("Ctrl+X")};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        // While the home tab is shown, no design is active.
        return context && context->assetSession() && ActiveAssetUtils::assetSession();
    }
    bool onIsEIPSupported() const override { return false; }
    bool onAddToContextMenu(const CommandContext*) const override {
        const Ks::SelectionSet* selection = changeableSelection();
        const auto paths = selection ? selection->paths() : std::vector<Ks::ObjectPath>();
        return std::any_of(paths.begin(), paths.end(), [](const Ks::ObjectPath& path) {
            const auto* source = Ks::query<IPasteSource>(path.leaf());
            return source && source->canCut(path) && !isDerived(path.leaf());
        });
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<CutCmd>(this, context);
    }
};

const KuCommandsTextCommand cutText{"CutCmd", "Cut the selected component.", CutCmdDef::info()};

}  // namespace

KU_ADDIN_MEMBER(CutCmdDef);

}  // namespace Ku::Commands
