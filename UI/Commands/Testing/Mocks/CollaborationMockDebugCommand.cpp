#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Dialogs/NotificationMsgBoard.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Windows/QTTextCommandControl.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Testing/Mocks/InstanceSelection.h"

namespace Ku::Commands {

namespace {

// Kept between the runs of the command: its option Add suggests a new user, and Remove suggests the user that
// was added last.
std::uint16_t userCounter = 1;
Ks::IString lastUserId;

Ks::IString defaultUserId() {
    return L"u" + std::to_wstring(userCounter);
}

/// Simulates that another user opens or reserves the selected designs, or that he no longer does so.
class CollaborationMockDebugCmd : public InteractiveCommand {
public:
    CollaborationMockDebugCmd(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommand(definition, context) {
        createCommandInputs();
    }

private:
    CommandInputSet* onCreateCommandInputs() override {
        constexpr std::uint8_t separator = 255;
        auto* const set = CommandInputSet::make(this);
        const auto box = [set](std::uint8_t id, Info& info, bool value, int style = 0) {
            auto* const input = BoolValueCommandInput::make(set, id, &info);
            input->value(value, false);
            input->ui().presentationStyle = style;
            return input;
        };
        selection_ = makeInstanceSelectionInput(set, 1, &selectionInfo_);
        userId_ = StringCommandInput::make(set, 2, &userIdInfo_);
        SeparatorCommandInput::make(set, separator, Info::emptyInfo());
        add_ = box(3, addInfo_, true, CommandInputUI::radioLook);
        remove_ = box(4, removeInfo_, false, CommandInputUI::radioLook);
        SeparatorCommandInput::make(set, separator, Info::emptyInfo());
        reservation_ = box(5, reservationInfo_, true);
        inUseBy_ = box(6, inUseByInfo_, true);
        userId_->value(defaultUserId(), false);
        updateInputStates();
        return set;
    }

    /// Shows a check box. If its state is implied by the other one, it is checked and disabled.
    static void showState(BoolValueCommandInput* input, bool implicit, const Ks::IString& name) {
        if (implicit)
            input->value(true, false);
        input->enabled(!implicit);
        input->info()->name(name);
        input->updateInfo(input->info());
    }

    void updateInputStates() {
        const bool implicitUse = add_->value() && reservation_->value();
        showState(inUseBy_, implicitUse,
                  implicitUse ? localizedString("CollabInUseByImplicitMock", "In Use By (Implicit)")
                              : localizedString("CollabInUseByMock", "In Use By"));
        const bool implicitReservation = remove_->value() && inUseBy_->value();
        showState(reservation_, implicitReservation,
                  implicitReservation
                      ? localizedString("CollabReservationImplicitMock", "Reservation (Implicit)")
                      : localizedString("CollabReservationMock", "Reservation"));
        userId_->enabled(!(remove_->value() && reservation_->value() && !implicitReservation));
    }

    void onCommandInputEventSink(CommandInputEvent& event) override {
        const CommandInputBase* const changed = event.commandInput();
        if (changed == add_)
            remove_->value(!add_->value(), false);
        else if (changed == remove_)
            add_->value(!remove_->value(), false);
        // Suggests an id until the user enters one. Recordings don't contain suggestions, so a replay has to
        // make the same ones.
        if (changed == userId_)
            userIdEdited_ = true;
        else if (!userIdEdited_ && !lastUserId.empty())
            userId_->value(remove_->value() ? lastUserId : defaultUserId(), false);
        updateInputStates();
    }

    bool onValidateInputs(CommandInputStatus&) const override {
        const bool lacksUser = userId_->enabled() && userId_->value().empty() && !remove_->value();
        return !lacksUser && (reservation_->value() || inUseBy_->value());
    }

    /// Returns the text commands to run for each design. The lineage of the design still has to be added.
    std::vector<Ks::IString> lines() const {
        const bool namesUser = userId_->enabled() && !userId_->value().empty();
        const Ks::IString user = namesUser ? Ks::Strings::quote(userId_->value()) + L" " : L"";
        std::vector<Ks::IString> lines;
        if (add_->value()) {
            lines.push_back(L"Collaboration.addCollaboratorMock " + user);
            if (reservation_->value())
                lines.push_back(L"Collaboration.reserveLineageMock " + user);
        } else {
            lines.push_back(L"Collaboration.unreserveLineageMock " + user);
            if (inUseBy_->value())
                lines.push_back(L"Collaboration.removeCollaboratorMock " + user);
        }
        return lines;
    }

    void mockSelectedDesigns() const {
        bool first = true;
        for (const auto& selection : collectComponentInstanceSelections(*selection_)) {
            const auto* const instance = selection->componentInstance();
            if (!instance || !instance->targetComponent())
                continue;
            const Ks::Document* const design = instance->targetComponent()->asset()->document();
            if (!std::exchange(first, false))
                QTTextCommandControl::writeOutput({});
            QTTextCommandControl::writeOutput(design->displayName() + L":");
            for (const Ks::IString& start : lines()) {
                const Ks::IString line = start + design->lineageUrl();
                const auto result = Ks::TextCommandMgr::get()->executeCommand(line);
                QTTextCommandControl::writeOutput(result.message.empty() ? line
                                                                         : line + L": " + result.message);
            }
        }
        QTTextCommandControl::writeOutput(Ks::IString(52, L'='));
    }

    void onExecuteRequest(bool preview, Ks::Status&) override {
        if (preview)
            return;
        auto* const commands = Ks::TextCommandMgr::get();
        const bool switched =
            commands->executeCommandWithoutOutput(L"Collaboration.mockService").message == L"false" &&
            commands->executeCommandWithoutOutput(L"Collaboration.mockService true").code == 0;
        if (add_->value()) {
            lastUserId = userId_->value();
            if (lastUserId == defaultUserId())
                ++userCounter;
        }
        mockSelectedDesigns();
        if (switched)
            NotificationMsgBoard::get()->displayNotification(
                L"warning", {}, {}, L"Switched to <b>Mock</b> Collaboration Service.");
    }

    Info selectionInfo_{L"infoInpCollabCompSel", localizedString("CollabCompSel", "Comp Selections")};
    Info userIdInfo_{L"infoInpCollabUserId", localizedString("CollabUserId", "Mock User Id")};
    Info addInfo_{L"infoAddCollabMock", localizedString("CollabAddMock", "Add")};
    Info removeInfo_{L"infoRemoveCollabMock", localizedString("CollabRemoveMock", "Remove")};
    Info reservationInfo_{L"infoReservationMock", L""};
    Info inUseByInfo_{L"infoInUseByMock", L""};

    SelectionCommandInput* selection_ = nullptr;
    StringCommandInput* userId_ = nullptr;
    BoolValueCommandInput *add_ = nullptr, *remove_ = nullptr, *reservation_ = nullptr, *inUseBy_ = nullptr;
    bool userIdEdited_ = false;
};

class CollaborationMockDebugCmdDef : public CommandDefinition {
public:
    CollaborationMockDebugCmdDef() : CommandDefinition(info()) { joinCommandGroup(CommandGroup::DebugGroup); }

private:
    static Info* info() {
        static Info info{L"CollaborationMockDebugCmd", L"Collaboration Mock Debug", Resources::InUseBy()};
        return &info;
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<CollaborationMockDebugCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(CollaborationMockDebugCmdDef);

}  // namespace
}  // namespace Ku::Commands
