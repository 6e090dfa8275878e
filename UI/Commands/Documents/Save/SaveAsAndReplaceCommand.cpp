#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <boost/uuid/random_generator.hpp>

namespace Ku::Commands {

namespace {

std::shared_ptr<Ks::LinkInfo> selectedLink(const CommandContext& context) {
    const auto* const instance = Ks::Comp::selectedComponent(SelectionMgr::activeSessionSelectionSet());
    return instance && instance->asset() == context.asset() ? instance->linkInfo() : nullptr;
}

/// Returns the design that the selected component shows. Null if it was never saved.
Ks::Document* selectedDesign(const CommandContext& context) {
    const auto link = selectedLink(context);
    Ks::Document* const design = link ? link->toDocument() : nullptr;
    return design && design->isOnDisk() ? design : nullptr;
}

/// Opens a copy of the design, which is in the file `path`, as a new design without a tab, to be shown as a
/// component.
Ks::StrongRef<Ks::Document> copyOf(const Ks::Document& original, const Ks::IString& path,
                                   const Ks::HString& versionUrn, const Ks::Store::Composition& shown,
                                   Ks::Status& status) {
    const auto then = Ks::EarlierVersions::componentsOfThen(versionUrn, shown, status);
    if (Ks::LongWork::wasCancelled(status))
        return {};
    const Ks::StrongRef<Ks::Document> copy = Ks::DesignFile::load(path, true, status);
    if (!copy)
        return {};
    copy->identifier(boost::uuids::random_generator()());
    copy->resetLineageId();
    copy->path(original.path());
    copy->clearPath();
    copy->onDisk(false);
    copy->isNoUI(true);
    copy->openedForReference(true);
    copy->markDirty(false);
    Ks::DocumentMgr::get()->addNew(copy);
    const Ks::ContextRGNodeForDocumentOpen components(then);
    copy->linkMgr()->resolve(status);
    return copy;
}

/// Records the user's answer, so that a replay needs no dialog.
void record(const SaveQuestion& answer) {
    CommandTranscript::addArgument(CyclonNewItemCmdDef::itemName(), answer.cloud.name);
    CommandTranscript::addArgument(CyclonNewItemCmdDef::parentFolder(),
                                   Ks::ToIString(answer.cloud.folder->id()));
    CommandTranscript::addArgument("ReplaceAllInstances", *answer.replaceAllInstances ? L"1" : L"0");
}

bool takeRecorded(const CommandContext& context, SaveQuestion& question) {
    const Ks::IString name = context.argumentAsString(CyclonNewItemCmdDef::itemName());
    const auto folder = Ks::CloudBrowser::Browser::get()->getCachedFolderById(
        Ks::ToHString(context.argumentAsString(CyclonNewItemCmdDef::parentFolder())));
    if (name.empty() || !folder)
        return false;
    question.cloud.name = name;
    question.cloud.folder = folder;
    question.replaceAllInstances = context.argumentAsString("ReplaceAllInstances") == L"1";
    return true;
}

void saveAsAndReplace(const CommandContext& context, Ks::Status& status) {
    const Ks::StrongRef<Ks::Document> original = selectedDesign(context);
    if (!original)
        return status.addError(localizedString("SaveAsAndReplaceWhat", "Select a linked component."));
    const auto then = Ks::EarlierVersions::shownThrough(*selectedLink(context), {}).below;
    // Somebody who has lost access to the component can still keep his unsaved changes to it. For those to a
    // component inside it, he does the same there afterwards, as the notice about them says.
    const auto cached = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(original->path()));
    if (cached && !original->isDirty() && Utils::unsavableComponents(original.get()).empty()) {
        if (const Ks::DesignState state = Ks::CloudBrowser::whyClosed(*cached, true); state.isMissing())
            return status.addError(state.reason());
    }
    if (!CyclonSaveCmd::canSaveAs(original.get(), status, true))
        return CommandTranscript::drop();
    if (!CyclonSaveCmd::maySaveComponents(original.get())) {
        status += cancelledByUser();
        return CommandTranscript::drop();
    }
    const Ks::HString versionUrn = Ks::ToHString(original->url());
    const auto shown = Ks::EarlierVersions::compositionIn(*original);
    const auto selected = SelectionMgr::activeSessionSelectionSet()->selections();
    SaveQuestion question;
    question.title = localizedString("SaveAsAndReplaceNewTitle", "Save As and Replace");
    question.name = question.cloud.name = Ks::DesignStates::get()->shownName(*original);
    question.replaceAllInstances = QTSaveFileOptions::lastReplaceAllInstances();
    if (!takeRecorded(context, question)) {
        if (SaveFileDialog::saveDialog(question) != SaveFileDialog::confirmed) {
            status += cancelledByUser();
            return CommandTranscript::drop();
        }
        record(question);
    }
    if (!Utils::mayBeIn(original.get(), question.cloud.folder, status))
        return CommandTranscript::drop();

    const Ks::TemporaryFile current(Ks::ToHString(original->documentType()->extension()));
    const Ks::IString path = Ks::ToIString(current.path());
    const auto copy = original->saveCopyAs(path, status) ? copyOf(*original, path, versionUrn, shown, status)
                                                         : Ks::StrongRef<Ks::Document>();
    if (!copy)
        return;
    // Missing components of an earlier version also stay as they were then.
    for (const auto& link : Ks::MissingXRefUtil::missingLinks(*copy))
        Ks::EarlierVersions::pinAsSaved(*link, Ks::EarlierVersions::shownThrough(*link, then));
    // The original may stay in use, so it keeps its number for itself.
    copy->newRootPartNumber(Ks::PartNumbers::next());
    const Utils::DocumentIdentity former(original.get());
    if (!Utils::createCloudItemInFolder({.document = copy.get(),
                                         .name = question.cloud.name,
                                         .folder = question.cloud.folder,
                                         .saveAs = true,
                                         .former = &former},
                                        status)) {
        copy->close();
        return;
    }
    Ks::EarlierVersions::followNewestComponents(*copy);
    // Restores the selection, since the user may have changed it while components were downloaded.
    if (AssetSession* const session = context.assetSession())
        session->selectionManager()->selectionSet()->set(selected);
    CommandContext replacing(CommandContext::programCode, context.assetSession());
    replacing.addArgument(CommandContext::pathArgumentName(), copy->path());
    replacing.addArgument("ReplaceAllInstances", *question.replaceAllInstances ? L"1" : L"0");
    const Ks::Status replaced =
        CommandDefinitionMgr::get()->executeCommand(L"ReplaceComponentCommand", replacing);
    status += replaced;
    if (replaced.isError())
        return;
    if (!original->isDirty() || !original->openedForReference())
        return;
    // The designs that still show the original keep its unsaved changes, and save them.
    Ks::Document* const holder = Ks::Utility::topLevelOf(original.get(), false);
    if (holder != original.get())
        return original->contextDocumentForRWOpen(holder);
    // Otherwise these changes belong to the copy only. Undo doesn't bring them back, so the user is told
    // where they are.
    const Utils::DocumentIdentity before(original.get());
    const bool hasOwnChanges = Utils::areOwnChanges({original.get()});
    if (original->close()) {
        if (hasOwnChanges)
            Utils::notify(
                L"changesInCopy",
                localizedString("ChangesInReplacement",
                                "Your changes to %1% are in %2% now. If you undo this step, %1% comes "
                                "back as it was last saved.",
                                Utils::shownName(original.get()), Utils::shownName(copy.get())));
        Ks::CloudService::CloudFileStore::get()->giveUpRefusedSaves(Ks::toPath(original->path()));
        before.reopenForHolders();
    }
}

}  // namespace

/// Replaces the selected component by a copy of its design, which can be changed without changing the
/// original.
struct SaveAsAndReplaceCmdDef : SimpleCommand {
    SaveAsAndReplaceCmdDef()
        : SimpleCommand(
              {.id = "SaveAsAndReplaceCommand",
               .name = localizedString("SaveAsAndReplaceNewTitle", "Save As and Replace"),
               .icon = Resources::Save(),
               .readonly = false,
               .inContextMenu = true,
               .whileEditingInPlace = false,
               .applies = [](const CommandContext& context) { return selectedDesign(context) != nullptr; },
               .run = saveAsAndReplace}) {}
};
KU_ADDIN_MEMBER(SaveAsAndReplaceCmdDef);

}  // namespace Ku::Commands
