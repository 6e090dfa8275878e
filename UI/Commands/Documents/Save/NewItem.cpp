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

bool DocumentUtils::activateDocument(Ks::Document* document) {
    // A document that a script has opened in the background needs a tab first.
    if (document && document->isNoUI() && !document->openedForReference() && document->isOnDisk()) {
        Ks::DocumentEvent event(document, Ks::Event::before);
        Ks::DocumentEventSource::get()->fireDocumentOpenedInBackground(event);
    }
    AssetSession* const session = document ? SessionMgr::assetSession(document->activeAsset()) : nullptr;
    if (!session)
        return false;
    const int window = session->workspaceIndex();
    if (window != SessionMgr::activeSessionMgrIndex())
        SessionMgr::activate(window);
    CommandContext context(CommandContext::programCode);
    context.addArgument(CommandContext::assetSessionArgumentName(), session);
    const SessionMgr* const sessions = SessionMgr::get(window, false);
    AssetSession* const active = sessions ? sessions->activeAssetSession() : nullptr;
    CommandMgr* const manager = active ? active->commandManager() : CommandMgr::get();
    return manager->executeCommand(L"CurrentlyOpenDocumentsCommand", context).isOk();
}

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
    for (const Ks::IString& one : options) {
        if (one.starts_with(key))
            return one.substr(key.size());
    }
    return {};
}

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

bool DocumentUtils::createPLMNewItem(const Ks::IString& documentId, const Ks::IString& documentPointer,
                                     const Ks::IString& itemName, const Ks::IString& description,
                                     const Ks::IString& documentType, const Ks::IString& assetType,
                                     const Ks::IString& parentFolder, const Ks::IString& projectId,
                                     bool closingNewDocument, const std::vector<Ks::IString>& saveOptions,
                                     Ks::Status& status, const RequestInfo& info, bool forceSaveAs,
                                     bool apiMode, const CommandContext* caller) {
    const auto* const useDefault = argumentName("UseDefaultCmdMgr");
    const bool usesDefault = caller && caller->hasArgument(useDefault);
    CommandMgr* const manager = usesDefault ? CommandMgr::get() : CommandMgr::getActiveCommandManager(-1);
    if (!manager)
        return false;

    CommandContext context(CommandContext::programCode);
    int number = 0;
    for (const auto* name :
         {New::isSaveAs(), argumentName("ConfigSaveState"), CommandContext::waitContentArgumentName()}) {
        if (caller && caller->argument(name, CommandContext::intType, number))
            context.addArgument(name, number);
    }
    if (forceSaveAs)
        context.addArgument(New::isSaveAs(), 1);
    context.executionBehavior(CommandTranscript::unrecorded);

    const std::pair<const Ks::UniqueString*, Ks::IString> texts[] = {
        {New::labelArgument(), L"item saved on close"},
        {New::itemid(), L"0"},
        {New::documentId(), documentId},
        {New::documentPtr(), documentPointer},
        {New::notes(), LR"({"note":"this is note"})"},
        {New::itemName(), itemName},
        {New::description(), description},
        {New::docType(), documentType},
        {New::assetType(), assetType},
        {New::parentFolder(), parentFolder},
        {New::projectId(), projectId}};
    for (const auto& [name, text] : texts)
        context.addArgument(name, text);
    const std::pair<const Ks::UniqueString*, bool> flags[] = {
        {New::saveExisting(), true},
        {useDefault, usesDefault},
        {New::closingNewDocument(), closingNewDocument}};
    for (const auto& [name, isSet] : flags) {
        if (isSet)
            context.addArgument(name, 1);
    }
    if (info) {
        context.addArgument(New::reqInfoWorkflowId(), Ks::ToIString(info->workflowId));
        context.addArgument(New::reqInfoRequestId(), Ks::ToIString(info->requestId));
        context.addArgument(New::reqInfoUniqueId(), Ks::ToIString(info->uniqueId));
    }
    addMilestone(context, saveOptions);
    if (const auto standardDesign = option(saveOptions, L"converts:"))
        context.addArgument(argumentName("converts"), *standardDesign);
    if (Ks::TranscriptMgr::get()->recording())
        context.argumentTranscriptSupport(New::documentPtr(), false);
    context.runAPIMode(apiMode);
    status = manager->executeCommand(L"CyclonNewItemCommand", context);
    return status.isOk();
}

void DocumentUtils::getProjectID(const Ks::IString& path, Ks::IString& projectId) {
    if (const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path)))
        projectId = Ks::ToIString(file->projectId);
}

}  // namespace Ku::Commands::Utils
