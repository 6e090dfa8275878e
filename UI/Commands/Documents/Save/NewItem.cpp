/*
 * Brings designs to the front and stores them as new cloud items, in both cases by running another
 * command with a prepared context. createPLMNewItem translates a NewItem into the arguments of
 * CyclonNewItemCommand, with addMilestone and option reading the "key:value" texts among its
 * options. The functions keep no state between calls: results come back through the return value,
 * the status or the context.
 */
#include "Platform/Base/Http.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

namespace Ku::Commands::Utils {

using New = CyclonNewItemCmdDef;

// Returns true only if the command that switches to the design has succeeded. Without a document
// or a session for its asset, the result is false and no window is changed.
bool DocumentUtils::activateDocument(Ks::Document* document) {
    // A document that a script has opened in the background needs a tab first.
    if (document && document->isNoUI() && !document->openedForReference() && document->isOnDisk()) {
        Ks::DocumentEvent event(document, Ks::Event::before);
        Ks::DocumentEventSource::get()->fireDocumentOpenedInBackground(event);
    }
    AssetSession* const session = document ? SessionMgr::assetSession(document->activeAsset()) : nullptr;
    if (!session)
        return false;
    // The window of the design is activated before the command runs, since the design may be in
    // another window than the active one.
    const int window = session->workspaceIndex();
    if (window != SessionMgr::activeSessionMgrIndex())
        SessionMgr::activate(window);
    CommandContext context(CommandContext::programCode);
    context.addArgument(CommandContext::assetSessionArgumentName(), session);
    const SessionMgr* const sessions = SessionMgr::get(window, false);
    AssetSession* const active = sessions ? sessions->activeAssetSession() : nullptr;
    // A window without an active asset session has no command manager to offer, so the general one
    // is used.
    CommandMgr* const manager = active ? active->commandManager() : CommandMgr::get();
    return manager->executeCommand(L"CurrentlyOpenDocumentsCommand", context).isOk();
}

// Marks the milestone as checked whatever the name is, while addMilestone below passes on what the
// options say. The caller still has to run the command with this context.
void DocumentUtils::addMilestoneVersionArguments(CommandContext& context, const Ks::IString& milestoneName,
                                                 const Ks::IString& lineageUrn,
                                                 const Ks::IString& versionedLineageUrn) {
    context.addArgument(New::milestoneName(), milestoneName);
    context.addArgument(New::isMilestoneChecked(), L"true");
    context.addArgument(argumentName("extUrn"), lineageUrn);
    context.addArgument(argumentName("createVersionAction"), versionedLineageUrn);
}

/// Returns the text after the key, such as "Release 1" for "milestone:Release 1".
static std::optional<Ks::IString> option(const std::vector<Ks::IString>& options, std::wstring_view key) {
    // The key includes its colon, and the first match wins. An entry with nothing after the colon
    // gives an empty text, which differs from no entry at all.
    for (const Ks::IString& one : options) {
        if (one.starts_with(key))
            return one.substr(key.size());
    }
    return {};
}

// Each entry is looked up only if the one before it exists. With "isMilestoneChecked:true" and
// "milestone:Release 1", two arguments are added. With the name alone, none is added, because the
// first lookup fails.
static void addMilestone(CommandContext& context, const std::vector<Ks::IString>& options) {
    const auto checked = option(options, L"isMilestoneChecked:");
    if (!checked)
        return;
    context.addArgument(New::isMilestoneChecked(), *checked);
    const auto name = option(options, L"milestone:");
    if (!name)
        return;
    context.addArgument(New::milestoneName(), *name);
    if (const auto isDefault = option(options, L"isMilestoneDefaultNameUsed:"))
        context.addArgument(New::isMilestoneDefaultNameUsed(), *isDefault);
}

// The item needs a document and a folder, which are used without a check. The caller's context and
// the request info may be null.
bool DocumentUtils::createPLMNewItem(const NewItem& item, Ks::Status& status) {
    const CommandContext* const caller = item.context;
    const auto* const useDefault = argumentName("UseDefaultCmdMgr");
    const bool usesDefault = caller && caller->hasArgument(useDefault);
    CommandMgr* const manager = usesDefault ? CommandMgr::get() : CommandMgr::getActiveCommandManager(-1);
    if (!manager)
        return false;

    CommandContext context(CommandContext::programCode);
    int number = 0;
    // The new context starts empty, so these three are copied from the caller, each only if it is
    // there as a number.
    for (const auto* name :
         {New::isSaveAs(), argumentName("ConfigSaveState"), CommandContext::waitContentArgumentName()}) {
        if (caller && caller->argument(name, CommandContext::intType, number))
            context.addArgument(name, number);
    }
    if (item.saveAs)
        context.addArgument(New::isSaveAs(), 1);
    context.executionBehavior(CommandTranscript::unrecorded);

    const Ks::DocumentType* const type = item.document->documentType();
    // The folder and the project are both taken from item.folder, so they always belong together.
    const std::pair<const Ks::UniqueString*, Ks::IString> texts[] = {
        {New::labelArgument(), L"item saved on close"},
        {New::itemid(), L"0"},
        {New::documentId(), documentIdText(item.document)},
        {New::documentPtr(), documentPtrText(item.document)},
        {New::notes(), LR"({"note":"this is note"})"},
        {New::itemName(), item.name},
        {New::description(), item.description},
        {New::docType(), Ks::ToIString(type->identifier())},
        {New::assetType(), Ks::ToIString(type->defaultAssetType())},
        {New::parentFolder(), Ks::ToIString(item.folder->id())},
        {New::projectId(), Ks::ToIString(item.folder->projectId())}};
    for (const auto& [name, text] : texts)
        context.addArgument(name, text);
    // Flags that aren't set are left out instead of being passed as 0. UseDefaultCmdMgr, for one,
    // is read above with hasArgument, which asks only whether it is there.
    const std::pair<const Ks::UniqueString*, bool> flags[] = {
        {New::saveExisting(), true}, {useDefault, usesDefault}, {New::closingNewDocument(), item.closing}};
    for (const auto& [name, isSet] : flags) {
        if (isSet)
            context.addArgument(name, 1);
    }
    if (item.info) {
        context.addArgument(New::reqInfoWorkflowId(), Ks::ToIString(item.info->workflowId));
        context.addArgument(New::reqInfoRequestId(), Ks::ToIString(item.info->requestId));
        context.addArgument(New::reqInfoUniqueId(), Ks::ToIString(item.info->uniqueId));
    }
    addMilestone(context, item.options);
    if (const auto standardDesign = option(item.options, L"converts:"))
        context.addArgument(argumentName("converts"), *standardDesign);
    // The text of a pointer means nothing in a later run, so it is kept out of the transcript.
    if (Ks::TranscriptMgr::get()->recording())
        context.argumentTranscriptSupport(New::documentPtr(), false);
    context.runAPIMode(item.apiMode);
    // Replaces whatever the status held before the call.
    status = manager->executeCommand(L"CyclonNewItemCommand", context);
    return status.isOk();
}

// Leaves projectId as it was if the store knows no file with this path, so the caller's initial
// value serves as the answer for an unknown file.
void DocumentUtils::getProjectID(const Ks::IString& path, Ks::IString& projectId) {
    if (const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path)))
        projectId = Ks::ToIString(file->projectId);
}

}  // namespace Ku::Commands::Utils
