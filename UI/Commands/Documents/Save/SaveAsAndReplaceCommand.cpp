#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <boost/uuid/random_generator.hpp>

namespace Ku::Commands {

namespace {

/// The design that the selected component shows, if it is a saved one.
const Ks::Document* selectedDesign(const CommandContext& context) {
    const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    const auto* const selected =
        selection && selection->size() == 1
            ? Ks::query<Ks::Comp::ComponentInstanceSelection>(selection->selections().front().get())
            : nullptr;
    const auto* const instance = selected ? selected->componentInstance() : nullptr;
    const auto link = instance && instance->asset() == context.asset() ? instance->linkInfo() : nullptr;
    const Ks::Document* const design = link ? link->toDocument() : nullptr;
    return design && design->isOnDisk() && !design->isDirty() ? design : nullptr;
}

/// A design of its own with the file's content, open only for those that are going to show it.
Ks::StrongRef<Ks::Document> copyOf(const Ks::IString& path, const Ks::HString& versionUrn,
                                   Ks::Status& status) {
    const Ks::StrongRef<Ks::Document> copy = Ks::DesignFile::load(path, true, status);
    if (!copy)
        return {};
    copy->identifier(boost::uuids::random_generator()());
    copy->resetLineageId();
    copy->clearPath();
    copy->onDisk(false);
    copy->isNoUI(true);
    copy->openedForReference(true);
    copy->markDirty(false);
    Ks::DocumentMgr::get()->addNew(copy);
    // The copy of an earlier version goes on showing the components of then.
    const Ks::ContextRGNodeForDocumentOpen components(Ks::EarlierVersions::componentsOfThen(versionUrn));
    copy->linkMgr()->resolve(status);
    Ks::EarlierVersions::pinEarlierComponents(*copy);
    return copy;
}

/// So that a replay has nothing to ask.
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
    const Ks::Document* const original = selectedDesign(context);
    if (!original)
        return status.addError(
            localizedString("SaveAsAndReplaceWhat", "Select a linked component without unsaved changes."));
    const Ks::IString path = original->path();
    const Ks::HString versionUrn = Ks::ToHString(original->url());
    const auto selected = SelectionMgr::activeSessionSelectionSet()->selections();
    SaveQuestion question;
    question.title = localizedString("SaveAsAndReplaceNewTitle", "Save As and Replace");
    question.name = question.cloud.name = original->displayName();
    question.replaceAllInstances = QTSaveFileOptions::lastReplaceAllInstances();
    if (!takeRecorded(context, question)) {
        if (SaveFileDialog::saveDialog(question) != SaveFileDialog::confirmed)
            return CommandTranscript::drop();
        record(question);
    }

    const auto copy = copyOf(path, versionUrn, status);
    if (!copy)
        return;
    if (!Utils::createCloudItemInFolder(
            {.document = copy.get(), .name = question.cloud.name, .folder = question.cloud.folder}, status)) {
        copy->close();
        return;
    }
    Ks::EarlierVersions::followNewestComponents(*copy);
    // The user can have selected something else while the versions of the components were fetched.
    if (AssetSession* const session = context.assetSession())
        session->selectionManager()->selectionSet()->set(selected);
    CommandContext replacing(CommandContext::programCode, context.assetSession());
    replacing.addArgument(CommandContext::pathArgumentName(), copy->path());
    replacing.addArgument("ReplaceAllInstances", *question.replaceAllInstances ? L"1" : L"0");
    CommandDefinitionMgr::get()->executeCommand(L"ReplaceComponentCommand", replacing);
}

}  // namespace

/// Gives the selected component a design of its own, which can be changed without changing the original.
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
