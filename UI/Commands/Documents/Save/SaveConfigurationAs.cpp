/*
 * Copies the active configuration of a configured design into a project folder, where it becomes a
 * standard design. One test finds the design both for showing the command and for running it. The
 * run looks up the key of the active row among the configurations that the project has for the
 * design's lineage, and refuses if that isn't possible. Then it asks for a place and copies the
 * tip version of the entry it found. So the copy comes from the project and not from the state in
 * the window.
 */
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CopyMove.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

/// Returns the active design if it is a configured one in a project, or else null.
Ks::Document* configuredDesign(const CommandContext& context) {
    // Null without an active asset. The table is then not asked for, and the function returns
    // null.
    Ks::Document* const design = context.asset() ? context.asset()->document() : nullptr;
    const auto* const table = design ? Ks::ConfigurationTable::of(design) : nullptr;
    // A table without an active row names no configuration, and a design outside a project has no
    // stored one to copy. Both give null, which also makes the command not applicable.
    return table && table->activeRow() && design->isCloud() && design->isConfiguredDesign() ? design
                                                                                            : nullptr;
}

void saveConfigurationAs(const CommandContext& context, Ks::Status& status) {
    // The strong reference holds the design while the dialog and the copying run.
    const Ks::StrongRef<Ks::Document> design = configuredDesign(context);
    if (!design) {
        status.addError(
            localizedString("ConfiguredDesignNeeded", "Open a configured design from a project first."));
        return;
    }
    const Ks::HString row =
        Ks::ConfigurationTable::keyOf(Ks::ConfigurationTable::of(design.get())->activeRow());
    // A design with unsaved changes gets no version here, because the version last saved lacks
    // those changes. Only for an unchanged one is the saved version looked up, and a failure of
    // that ends the run.
    const Ks::HString version =
        design->isDirty() ? Ks::HString() : Ks::LinkedDesigns::savedVersion(*design, &status);
    if (status.isError())
        return;
    const auto members = Ks::Store::configurationsOf(Ks::Store::lineageOfVersion(version));
    const auto member = members.find(row);
    // Comes before the test of `member`, so that the user of an earlier version is told to open
    // the latest one, even if the row wasn't found either.
    if (!design->isTipVersion()) {
        status.addError(localizedString(
            "ConfigurationNeedsLatest",
            "The project only has the configurations of the latest state of this design. Open that one, or "
            "save yours as the latest first."));
        return;
    }
    if (member == members.end()) {
        status.addError(
            localizedString("ConfigurationNeedsSave",
                            "The configuration is not in the project as you see it. Save the design first."));
        return;
    }
    // Comes before the dialog, which offers to include the drawings. If this fails, the user isn't
    // asked for a place at all.
    Ks::CloudBrowser::awaitDrawings(version, status);
    if (status.isError())
        return;
    CloudPlace place;
    place.title = localizedString("SaveConfigurationAsCommand", "Save Configuration As");
    place.configurationId = Ks::ToIString(member->second.name);
    place.name = Ks::DesignStates::get()->ask(member->second.id).shownName(place.configurationId);
    place.relatedLocation = design->parentFolderUrn();
    place.document = design.get();
    place.offerDrawings = true;
    // A confirmed dialog without a folder counts as cancelled too, since the copying below needs
    // the folder's id.
    if (SaveFileDialog::getFileNameAndProject(place) != SaveFileDialog::confirmed || !place.folder) {
        status += cancelledByUser();
        return;
    }
    Ks::LongWork::run(place.title, [&](Ks::Progress&) {
        status += Ks::CloudBrowser::copyConfiguration(member->second.tipVersionId(), place.folder->id(),
                                                      Ks::ToHString(place.name), place.includeDrawings);
    });
    // Tells the user about the new design, since the window still shows the configured one.
    if (status.isOk())
        MessageManager::get()->addMessage(
            Message::make(localizedString("ConfigurationSavedAs",
                                          "The configuration was saved as a design of its own in <b>%1%</b>.",
                                          Ks::Strings::sanitizeName(Ks::ToIString(place.folder->name()))),
                          L"save_configuration_as", MessageBox::informationIcon));
}

/// Saves the active configuration as a standard design.
struct SaveConfigurationAsCmdDef : SimpleCommand {
    SaveConfigurationAsCmdDef()
        : SimpleCommand({.id = "SaveConfigurationAsCommand",
                         .name = localizedString("SaveConfigurationAsCommand", "Save Configuration As"),
                         .requiresConnection = true,
                         .inContextMenuIf =
                             [] {
                                 // Offers the command when nothing is selected or when the
                                 // selected component is the root. Any other selection hides it.
                                 const auto* const selection = SelectionMgr::activeSessionSelectionSet();
                                 const auto* const component = Ks::Comp::selectedComponent(selection);
                                 return !selection || selection->isEmpty() ||
                                        (component && component->isRootComponentInstance());
                             },
                         .visible = configuredDesign,
                         .applies = configuredDesign,
                         .run = saveConfigurationAs}) {}
};
KU_ADDIN_MEMBER(SaveConfigurationAsCmdDef);

}  // namespace
}  // namespace Ku::Commands
