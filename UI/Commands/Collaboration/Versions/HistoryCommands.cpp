// Commands that show the versions of the open design and of the designs that are inserted in it.

#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/XRefDocFacade.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/SelectCommand.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Collaboration/Versions/CyclonChooseVersionInput.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Collaboration/Versions/ShowHistoryController.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands {

namespace {

using Ks::Comp::ComponentInstance;
using Ks::Comp::XRefDocFacade;

Ks::ImageSetResource* versionsIcon() {
    return ClientCommands::Resources::picture(L"Versions");
}

// Null is a normal result here. `hasVersions` and `selectedReference` test for it, and
// `showHistory` takes it as a request for the open design itself.
ComponentInstance* onlySelectedInstance() {
    return Ks::Comp::selectedComponent(SelectionMgr::activeSessionSelectionSet());
}

/// Whether exactly one component is selected, and the user may see the versions of its design.
bool hasVersions() {
    const ComponentInstance* const instance = onlySelectedInstance();
    return instance && !Ks::DesignStates::get()->of(*instance).isMissing();
}

// Skips an error that has already been reported, so that the user doesn't get the same failure
// twice. The panel's `use` callback and the dialog's `onExecuteRequest` both end here.
void showFailure(const Ks::Status& status) {
    if (status.isError() && !status.reported())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
}

// ---- the panel

/// A replay can't use the panel, so the choice is recorded as the same steps in the dialog of Choose Version.
void recordChoice(const Ks::IString& component, int version) {
    // The current selection is read before the first line is written, because the last line has to
    // put it back in a replay. Choosing version 7 of a component gives five lines: select the
    // component, start the command, set `ChosenVersion` to 7, commit, restore the selection.
    const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    const Ks::IString selected = selection ? CommandTranscript::textOf(selection->selections()) : L"";
    // The order matters in a replay. The component has to be selected before the command starts,
    // because `onExecute` lists the versions of the selected component. The old selection may come
    // back only after the commit, because `selectionSetChanged` would otherwise load another list.
    // The command and input names must match `ChooseVersionCmd` and `chooserInfo_`.
    for (const Ks::IString& line :
         {L"Selections.Set " + Ks::Strings::quote(component), Ks::IString(L"Commands.Start ChooseVersionCmd"),
          L"Commands.SetInput ChosenVersion " + std::to_wstring(version),
          Ks::IString(L"Commands.Start CommitCommand"), L"Selections.Set " + Ks::Strings::quote(selected)})
        CommandTranscript::write(line);
}

// Builds the request in three steps: it starts with the open design, narrows it to the component
// if there is one, and adds a `use` callback if that component is a reference to another document.
// With a null `instance` the last two steps fall away.
void showHistory(const CommandContext& context, ComponentInstance* instance, Ks::Status& status) {
    if (!context.asset())
        return status.addError(
            localizedString("HistoryOfWhat", "Open the design whose history you want to see."));
    Ks::Document* const design = context.asset()->document();
    ShowHistoryController::Request request{.session = context.assetSession(), .selectedDocument = design};
    const Ks::Comp::Component* const component = instance ? instance->targetComponent() : nullptr;
    // The root instance stands for the open design itself, so it keeps the values set above, just
    // as an instance without a target component does.
    if (component && !instance->isRootComponentInstance()) {
        // `front()` needs a selection that isn't empty. This holds because an instance is passed
        // in only by the component command, which takes it from the same selection set.
        request.component = SelectionMgr::activeSessionSelectionSet()->paths().front();
        request.selectedDocument = component->asset()->document();
        request.isInternalComponent = !instance->isXDocumentRef();
        // If the open design A contains B, and B contains C, the instance of C belongs to the
        // asset of B. It differs from the context's asset, so the flag is true for C and false for
        // B.
        request.isGrandXrefDocument = instance->asset() != context.asset();
        // This asks about the open design, not about the component's own document, which is in
        // `selectedDocument` by now.
        request.isParentDocumentReadOnly = design->isReadOnly();
    }
    // The conditional covers the whole `&&` expression, so `instance` is used only when
    // `component` is set. If no facade results, the request goes out without `use`, and the panel
    // shows the history without an offer from here to switch the version.
    if (const auto facade = component && instance->isXDocumentRef() ? XRefDocFacade::of(instance) : nullptr) {
        request.appType = ShowHistoryController::appTypeChooseCommit;
        // The callback runs later, when the selection may be different. It therefore holds the
        // facade itself and a path that is already text, and keeps no pointer to the instance.
        request.use = [facade, path = CommandTranscript::textOf({Ks::LogicalSelection::make(
                                   Ks::ObjectPath(instance))})](const Ks::HString& versionUrn) {
            const int version = Ks::Store::numberOfVersion(versionUrn);
            Ks::Status outcome;
            facade->changeToVersion(version, outcome);
            // Only a change that succeeded is recorded, so a replay doesn't repeat a choice that
            // had no effect.
            if (outcome.isOk())
                recordChoice(path, version);
            showFailure(outcome);
        };
    }
    ShowHistoryController::get()->showHistory(std::move(request));
}

// Both commands lead to `showHistory`. The first passes no instance and so shows the open design,
// the second passes the selected component.
const SimpleCommands historyCommands{
    {"ShowHistoryCmdDef",
     []() -> CommandDeclaration {
         return {.id = "ShowHistoryCmd",
                 .name = localizedString("HistoryCommand", "Show History"),
                 .icon = versionsIcon(),
                 .requiresConnection = true,
                 .undisturbing = true,
                 .applies = [](const CommandContext& context) { return context.asset() != nullptr; },
                 .run = [](const CommandContext& context,
                           Ks::Status& status) { showHistory(context, nullptr, status); }};
     }},
    {"ShowComponentHistoryCmdDef", []() -> CommandDeclaration {
         // `hasVersions` comes first in `applies` because it proves that an instance is selected,
         // which the call after it dereferences.
         return {.id = "ShowComponentHistoryCmd",
                 .name = localizedString("HistoryCommand", "Show History"),
                 .icon = versionsIcon(),
                 .requiresConnection = true,
                 .undisturbing = true,
                 .inContextMenu = true,
                 .applies = [] { return hasVersions() && onlySelectedInstance()->targetComponent(); },
                 .run = [](const CommandContext& context,
                           Ks::Status& status) { showHistory(context, onlySelectedInstance(), status); }};
     }}};

// ---- the version of an inserted or derived design

std::shared_ptr<XRefDocFacade> selectedReference(const CommandContext& context) {
    // Accepts only a component that sits directly in the open design. If A is open and contains B,
    // which contains C, then B is accepted, while C yields null because its instance belongs to
    // the asset of B.
    const ComponentInstance* const instance = onlySelectedInstance();
    return instance && instance->asset() == context.asset() ? XRefDocFacade::of(instance) : nullptr;
}

/// Lists the versions of the selected component. The user can select another one while the dialog is open.
class ChooseVersionCmd : public InteractiveCommand,
                         public ClickSelection,
                         private Ks::SelectionSetEventSite,
                         private Ks::LocalServiceEventSite,
                         private Ks::OnlineStatusEventSite,
                         private MilestoneDataUIEventSite {
public:
    // The inputs are created before the subscriptions, because the event handlers use `chooser_`
    // without testing it for null.
    ChooseVersionCmd(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommand(definition, context), ClickSelection(this) {
        createCommandInputs();
        Ks::SelectionSetEventSource::get()->subscribe(this);
        Ks::LocalServiceEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
        MilestoneDataUIEventSource::get()->subscribe(this);
    }

private:
    CommandInputSet* onCreateCommandInputs() override {
        CommandInputSet* const inputs = CommandInputSet::make(this);
        // The inputs receive the addresses of `filterInfo_` and `chooserInfo_`, which are members
        // so that they last as long as the command.
        milestonesOnly_ = BoolValueCommandInput::make(inputs, 0, &filterInfo_);
        milestonesOnly_->visible(Ks::CloudBrowser::MilestoneCloudUtil::enabled());
        chooser_ = CyclonChooseVersionInput::make(inputs, 1, &chooserInfo_);
        return inputs;
    }

    // The facade may be null here, when nothing suitable is selected yet. The list is then filled
    // by `selectionSetChanged` once the user selects a component.
    void onExecute(Ks::Status&) override { list(selectedReference(commandContext())); }
    void onActivate() override {
        InteractiveCommand::onActivate();
        startSelecting();
    }
    // Mirrors `onActivate`: selecting stops before the base class deactivates, as it started after
    // the base class was active.
    void onDeactivate() override {
        stopSelecting();
        InteractiveCommand::onDeactivate();
    }

    // Sets the reference first, so that the update after it works on the new design and not on the
    // one listed before.
    void list(std::shared_ptr<XRefDocFacade> facade) {
        chooser_->setXrefDocFacade(std::move(facade));
        chooser_->updateVersionsData(milestonesOnly_->value());
    }

    void onCommandInputEventSink(CommandInputEvent& event) override {
        if (event.commandInput() == milestonesOnly_)
            chooser_->updateVersionsData(milestonesOnly_->value());
    }

    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        // The event is also fired for objects that are only highlighted under the mouse pointer.
        if (!isEnded() && event.selectionSet == SelectionMgr::activeSessionSelectionSet())
            list(selectedReference(commandContext()));
    }

    // The handlers below pass on the lineage that their event names. The list is refreshed only if
    // it shows that design: while A is listed, a change of B does nothing. Once the command has
    // ended, or while no reference is set, events are ignored.
    void followDesign(const Ks::HString& lineage) {
        const auto facade = isEnded() ? nullptr : chooser_->xrefDocFacade();
        if (facade && facade->getLineageUri() == lineage)
            chooser_->refresh();
    }
    void onRelatedMilestoneChanged(MilestoneEvent& event) override { followDesign(event.lineageUri()); }
    void serviceChanged(Ks::LocalServiceEvent& event) override {
        if (event.kind == Ks::LocalServiceEvent::item)
            followDesign(event.id);
    }
    // Passes the listed design's own lineage to `followDesign`, so the comparison there succeeds
    // and the list is refreshed.
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        const auto facade = isEnded() ? nullptr : chooser_->xrefDocFacade();
        // Updates the list when the program goes online. Offline, the old list stays.
        if (facade && event.to() == Ks::OnlineState::eOnline)
            followDesign(facade->getLineageUri());
    }

    bool onValidateInputs(CommandInputStatus&) const override { return chooser_->hasSelectedValidVersion(); }

    // The error is shown here and also stays in `status` for the caller.
    void onExecuteRequest(bool, Ks::Status& status) override {
        chooser_->confirmSelectedVersion(status);
        showFailure(status);
    }

    Info filterInfo_{L"MilestonesOnly", worded("History_onlyMilestones", "Milestones only", "Versions only")};
    Info chooserInfo_{L"ChosenVersion", localizedString("VeltraVersionsList", "Versions")};
    BoolValueCommandInput* milestonesOnly_ = nullptr;
    CyclonChooseVersionInput* chooser_ = nullptr;
};

class ChooseVersionCmdDef : public CommandDefinition {
public:
    ChooseVersionCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::ModifyGroup);
        requiresConnection(true);
    }
    static Info* info() {
        // The base class needs this object before the definition itself is constructed. As a
        // static inside the function it is ready at the first call, whatever the order in which
        // global objects are initialized.
        static Info info{L"ChooseVersionCmd", localizedString("ChooseVersionCmd", "Choose Version"),
                         versionsIcon()};
        return &info;
    }

private:
    // Asks for no selection, since the user can select a component while the dialog is open. The
    // context menu is stricter, and wants a selected direct reference whose versions the user may
    // see.
    bool onIsApplicable(const CommandContext* context) const override {
        return context && context->isModelingAsset() && context->asset()->document()->linkMgr()->hasLinks();
    }
    bool onIsEIPSupported() const override { return false; }
    bool onAddToContextMenu(const CommandContext* context) const override {
        return hasVersions() && selectedReference(*context);
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return context.asset() ? std::make_unique<ChooseVersionCmd>(this, context) : nullptr;
    }
};
KU_ADDIN_MEMBER(ChooseVersionCmdDef);

}  // namespace
}  // namespace Ku::Commands
