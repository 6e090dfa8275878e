#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

// Commands for a component that shows another design or is derived from it. The first ones help if this
// design is missing, not accessible or out of date; the component's context menu shows only those that can
// help in its case. The last one shows the design in the data panel.

namespace Ku::Commands {

namespace {

using Remedy = Ks::DesignState::Remedy;

/// Returns the link to the design that the selected component shows or is derived from. Null unless exactly
/// one component is selected and it has such a design.
std::shared_ptr<Ks::LinkInfo> selectedLink() {
    const auto* const instance = Ks::Comp::selectedComponent(SelectionMgr::activeSessionSelectionSet());
    return instance && instance->asset() ? Ks::LinkUsers::linkOf(*instance) : nullptr;
}

bool isHelpedBy(Remedy remedy) {
    const auto link = selectedLink();
    return link && Ks::DesignStates::get()->of(*link).isHelpedBy(remedy);
}

Ks::HString selectedLineage() {
    const auto link = selectedLink();
    return link ? Ks::ToHString(link->lineageId()) : Ks::HString();
}

void restore(const CommandContext& context, Ks::Status& status) {
    status += MissingXRefDIUtil::restore(context.asset()->document(), {selectedLineage()});
}

void requestAccess(const CommandContext&, Ks::Status&) {
    MissingXRefDIUtil::requestAccess(Ks::CloudBrowser::BlockedReferences::accessRequestTo(selectedLineage()));
}

/// Returns an action that runs a command for the whole design, since all its components are updated together.
/// Like a click on the command's button, it tells the user if nothing could be updated.
auto runs(const wchar_t* id) {
    return [id](const CommandContext&, Ks::Status& status) {
        status += CommandDefinitionMgr::get()->executeCommand(
            id, CommandContext::activeContext(CommandContext::click));
    };
}

void getLatest(const CommandContext& context, Ks::Status& status) {
    if (Ks::EarlierVersions::isPinned(*selectedLink()))
        status.addError(localizedString("ComponentKeepsVersion",
                                        "This component stays at the version that was chosen for it. To "
                                        "change that, use Choose Version."));
    else
        runs(L"XRefsBUComputeCmd")(context, status);
}

Ks::IString selectFirst() {
    return localizedString("SelectComponentFirst", "Select a component first.");
}

struct Offer {
    const char* className;
    const char* id;
    const char* name;
    Remedy remedy;
    CommandDeclaration::Action run;
};

const Offer offers[] = {
    {"RestoreComponentCmdDef", "RestoreComponentCommand", "Restore", Remedy::restore, restore},
    {"RequestComponentAccessCmdDef", "RequestComponentAccessCommand", "Request Access", Remedy::requestAccess,
     requestAccess},
    {"GetLatestComponentCmdDef", "GetLatestComponentCommand", "Get Latest", Remedy::getLatest, getLatest},
    {"FindComponentCmdDef", "FindComponentCommand", "Find References", Remedy::findReferences,
     runs(L"VeltraComputeUnresolvedCommand")},
};

const SimpleCommands commands(
    offers, [](const Offer& offer) { return offer.className; },
    [](const Offer& offer) -> CommandDeclaration {
        const auto fits = [remedy = offer.remedy] { return isHelpedBy(remedy); };
        return {.id = offer.id,
                .name = localizedString(offer.id, offer.name),
                .requiresConnection = true,
                .inContextMenuIf = fits,
                .applies = fits,
                .run = [run = offer.run](const CommandContext& context, Ks::Status& status) {
                    if (context.asset() && selectedLink())
                        run(context, status);
                    else
                        status.addError(selectFirst());
                }};
    });

bool isInProject() {
    const auto link = selectedLink();
    return link && !link->lineageUrn().empty() && !Ks::DesignStates::get()->of(*link).isMissing();
}

const SimpleCommands viewCommand{
    {"ViewComponentInDataPanelCmdDef", [] {
         return CommandDeclaration{
             .id = "ViewComponentInDataPanelCommand",
             .name = localizedString("ViewComponentInDataPanelCommand", "View in Data Panel"),
             .inContextMenuIf = isInProject,
             .applies = isInProject,
             .run = [](const CommandContext&, Ks::Status& status) {
                 if (const Ks::HString lineage = selectedLineage(); !lineage.empty())
                     DataPanel::showInLocation(Ks::ToIString(lineage));
                 else
                     status.addError(selectFirst());
             }};
     }}};

}  // namespace
}  // namespace Ku::Commands
