#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Windows/QTTextCommandControl.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Testing/Mocks/InstanceSelection.h"

#include <deque>

namespace Ku::Commands {

namespace {

using namespace Ks::LinkMgmtType;
namespace Mocks = Ks::MissingXRefUtil::MissingXRefMockHelper;

struct Reason {
    const wchar_t* id;
    const wchar_t* name;
    EMissingLinkReason reason;
};

constexpr Reason reasons[] = {
    {L"infoArchived", L"Archived Project", archivedProject},
    {L"infoProjAccess", L"Project Permission", projectPermission},
    {L"infoSoftDel", L"Soft Delete", softDeleted},
    {L"infoHardDel", L"Hard Delete", deleted},
    {L"infoCntUnavail", L"Content Not Available", contentNotAvailable},
    {L"infoInsuff", L"Insufficient Data (indirect project permission)", insufficientData},
    {L"infoAccRequested", L"Access Requested", accessRequested},
    {L"infoFolderAccess", L"Folder Permission", folderPermission},
    {L"infoUnknown", L"Unknown", unknown},
    {L"infoConfigCntUnavail", L"Config Content Not Available", configurationNotAvailable},
};

/// Makes the selected references appear as missing whenever a design that contains them is opened.
class MissingXRefMockDebugCmd : public InteractiveCommand {
public:
    MissingXRefMockDebugCmd(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommand(definition, context) {
        getCmdUIData()->setCmdDialogCategory(Ks::UniqueString::find("MXMockCmdDialogCategory", true),
                                             {425, 400}, {425, 200});
        createCommandInputs();
    }

private:
    CommandInputSet* onCreateCommandInputs() override {
        auto* const set = CommandInputSet::make(this);
        selection_ = makeInstanceSelectionInput(set, 1, &selectionInfo_);
        std::vector<Info*> items;
        for (const Reason& reason : reasons)
            items.push_back(&reasonInfos_.emplace_back(reason.id, reason.name));
        reason_ = DropDownValueCommandInput::make(set, 2, &reasonInfo_);
        reason_->items(items);
        reason_->selectedItem(items[1], false);
        SeparatorCommandInput::make(set, 255, Info::emptyInfo());
        clear_ = ButtonCommandInput::make(set, 3, &clearInfo_);
        clear_->ui().presentationStyle = CommandInputUI::fullWidth;
        return set;
    }

    void onCommandInputEventSink(CommandInputEvent& event) override {
        if (event.commandInput() != clear_ || !event.isValueChange())
            return;
        Mocks::clear();
        QTTextCommandControl::writeOutput(L"Missing XRef Overrides Cleared");
    }

    void onExecuteRequest(bool preview, Ks::Status&) override {
        if (preview)
            return;
        const Reason& chosen = *std::ranges::find_if(
            reasons, [this](const Reason& each) { return reason_->valueText() == each.id; });
        QTTextCommandControl::writeOutput(L"\nMissing XRef Mock reason (" + Ks::IString(chosen.name) +
                                          L") added for:");
        for (const auto& selection : collectComponentInstanceSelections(*selection_)) {
            const auto* const instance = selection->componentInstance();
            if (const auto link = instance ? instance->linkInfo() : nullptr) {
                QTTextCommandControl::writeOutput(
                    link->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute));
                Mocks::registerMissingXRefMock(Ks::ToHString(link->lineageId()), {chosen.reason});
            }
        }
        QTTextCommandControl::writeOutput(
            L"\nIt will take effect during next document open until explicitly cleared.\n");
    }

    Info selectionInfo_{L"infoInpMXCompSel", L"Comp Selections"};
    Info reasonInfo_{L"infoInpMXReason", L"Mock Missing Reason"};
    Info clearInfo_{L"infoMXClear", L"Clear Missing XRef Mocks"};
    std::deque<Info> reasonInfos_;
    SelectionCommandInput* selection_ = nullptr;
    DropDownValueCommandInput* reason_ = nullptr;
    ButtonCommandInput* clear_ = nullptr;
};

class MissingXRefMockDebugCmdDef : public CommandDefinition {
public:
    MissingXRefMockDebugCmdDef() : CommandDefinition(info()) { joinCommandGroup(CommandGroup::DebugGroup); }
    static Info* info() {
        static Info info{L"MissingXRefMockDebugCmd", L"Missing XRef Mock Debug",
                         ClientCommands::Resources::picture(L"Link")};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<MissingXRefMockDebugCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(MissingXRefMockDebugCmdDef);

const Ks::TextCommandFunction startMock(
    "Debug", "MissingXRefMock", "Invoke Missing XRef Mock UI Command", "",
    [](const Ks::TextCommandParameters&) -> Ks::TextCommandResult {
        CommandMgr* const manager = CommandMgr::getActiveCommandManager(-1);
        if (manager && manager
                           ->executeCommand(MissingXRefMockDebugCmdDef::info()->key(),
                                            CommandContext::activeContext(CommandContext::programCode))
                           .isOk())
            return {0, L"Success"};
        return {1, L"Error"};
    });

}  // namespace
}  // namespace Ku::Commands
