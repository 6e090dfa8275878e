#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Localized.h"

#include <boost/format.hpp>

using Ku::CommandContext;
using Ku::SessionMgr;
using Ku::Commands::localizedString;

namespace OpenDocumentUtil {

namespace {

bool isSet(const CommandContext* context, const char* argument) {
    int value = 0;
    return context && context->argument(Ks::UniqueString::find(argument), CommandContext::intType, value) &&
           value == 1;
}

bool has(const CommandContext* context, const char* argument) {
    return context && context->hasArgument(Ks::UniqueString::find(argument));
}

std::unique_ptr<Ks::CloudService::CloudFile> cloudFile(const Ks::Document& document) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    return store && store->isSignedIn() ? store->fileByPath(Ks::toPath(document.path())) : nullptr;
}

/// Whether the design needs what the link leads to, and doesn't have it.
bool isMissing(const Ks::LinkInfo& link) {
    return link.status() != Ks::LinkInfo::resolved &&
           (link.linkType() == Ks::LinkInfo::reference || link.linkType() == Ks::LinkInfo::optional);
}

std::vector<std::shared_ptr<Ks::LinkInfo>> missingLinks(Ks::Document* document) {
    std::vector<std::shared_ptr<Ks::LinkInfo>> missing;
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        if (isMissing(*link))
            missing.push_back(link);
    }
    return missing;
}

void refuse(const Ks::Document& document, const Ks::LinkInfo& link, Ks::Status& status) {
    const auto text =
        localizedString("ErrorLoadingLinkInfo",
                        "A required linked document was not found. Source document: %1%, Linked "
                        "document: %2%");
    const auto target = Ks::Strings::sanitizeName(Ks::ToIString(Ks::toPath(link.toPath()).filename()));
    status.addError(
        (boost::wformat(text) % Ks::Strings::sanitizeName(document.displayName()) % target).str());
}

/// Lets the user say where the missing designs of a local file are. False when a required one can't be had.
bool replaceMissing(Ks::Document* document, Ks::Status& status) {
    for (const auto& link : missingLinks(document)) {
        Ku::MessageBox::information(
            localizedString("LinkedFileNoLongerAvailable",
                            "Referenced Model is no longer accessible, please select a new Model"));
        Ks::IString replacement;
        const auto filter = localizedString("VeltraArchiveDesc", "Varnholt Veltra Archive Files (*.v3d)");
        if (Ku::FileDialog::getFilenameForOpen(filter, replacement)) {
            document->linkMgr()->updateLink(link->name(), replacement, link->linkType());
        } else if (link->linkType() == Ks::LinkInfo::reference) {
            refuse(*document, *link, status);
            return false;
        }
    }
    document->linkMgr()->resolve(status);
    return status.isOk();
}

/// A new design stands on its own: it can't refer to files that only its original knew.
bool dropLinks(Ks::Document* document, const CommandContext* context, Ks::Status& status) {
    const Ks::LinkInfos links = document->linkMgr()->allLinkInfos();
    const bool needed = std::any_of(links.begin(), links.end(), [](const auto& entry) {
        return entry.second->linkType() == Ks::LinkInfo::reference ||
               entry.second->linkType() == Ks::LinkInfo::optional;
    });
    if (needed && !isSet(context, "ForceRemoveExternalLink")) {
        status.addError(localizedString("AssemblyLoadingNotSupported",
                                        "New design cannot be created from a local file containing external "
                                        "references"));
        return false;
    }
    for (const auto& [name, link] : links)
        document->linkMgr()->removeLink(name);
    return true;
}

bool checkReferences(const OpenDocumentParams& params, Ks::Status& status) {
    Ks::Document* const document = params.document;
    if (isNewFromLocal(params.commandContext))
        return dropLinks(document, params.commandContext, status);
    const auto file = cloudFile(*document);
    if (!file)
        return params.isCloud || replaceMissing(document, status);
    // Drawings are nothing without their designs; others are shown with gaps.
    const auto missing = missingLinks(document);
    if (file->assetType != Ks::drawingAssetType || missing.empty() ||
        !Ks::OfflineFileCache::get()->isOnline())
        return true;
    refuse(*document, *missing.front(), status);
    return false;
}

void activateContextAsset(const CommandContext* context, Ks::Document* document) {
    if (!context)
        return;
    const Ks::IString name = context->argumentAsString(CommandContext::activateAssetNameArgumentName());
    const Ks::HString type =
        Ks::ToHString(context->argumentAsString(CommandContext::activateAssetTypeArgumentName()));
    const Ks::HString subType =
        Ks::ToHString(context->argumentAsString(CommandContext::activateAssetSubTypeArgumentName()));
    Ks::Asset* asset = nullptr;
    if (!name.empty())
        asset = document->asset(name);
    else if (const auto found = document->findAssets(type, subType); !type.empty() && !found.empty())
        asset = found.front();
    if (asset)
        document->activeAsset(asset);
    else if (!name.empty() || !type.empty())
        KS_BUG("The document has no asset " + Ks::ToHString(name) + type);
}

/// Earlier versions say which one they are. The newest doesn't: with the next save it would be wrong.
Ks::IString nameOf(const Ks::CloudService::CloudFile& file) {
    const auto item = Ks::CloudBrowser::Browser::get()->getCachedFileById(file.lineageUrn);
    return item && file.versionNumber < item->tipVersion() ? file.displayName() : file.name;
}

void applyNames(const OpenDocumentParams& params) {
    Ks::Document* const document = params.document;
    const auto file = cloudFile(*document);
    if (!params.displayName.empty())
        document->setDocumentNameSilently(file ? nameOf(*file) : params.displayName);
    document->isCloud(params.isCloud);
    if (params.isCloud && file && document->url().empty())
        document->url(Ks::ToIString(file->versionUrn));

    auto* const adapter = document->activeAsset()
                              ? Ks::query<Ks::Comp::ComponentAssetAdapter>(document->activeAsset()->adapter())
                              : nullptr;
    Ks::Comp::Component* const root = adapter ? adapter->rootComponent() : nullptr;
    if (root && root->userName() == L"(Unsaved)")
        root->userName(params.displayName);
}

/// What was open in the background, or only for another design, is the user's own from now on, with a tab.
void promote(Ks::Document* document) {
    document->isNoUI(false);
    document->isNoGraphics(false);
    document->openedForReference(false);
    Ks::DocumentEvent event(document, Ks::Event::after);
    Ks::DocumentEventSource::get()->fireDocumentPromotedForReadWrite(event);
}

bool show(const OpenDocumentParams& params, Ks::Status& status) {
    if (!params.activate)
        return true;
    promote(params.document);
    if (has(params.commandContext, "openButNotActivateDocument"))
        return true;
    Ku::DocumentSession* const session = SessionMgr::documentSession(params.document);
    if (session && session->activateDocument())
        return true;
    const auto text = localizedString("OpenedButNotShown", "%1% is open, but it can't be shown now.");
    status.addError((boost::wformat(text) % Ks::Strings::sanitizeName(params.document->displayName())).str());
    return false;
}

/// Without a connection nobody else will make the picture that lists show.
void makeThumbnail(const Ks::IString& path) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const auto picture = Ks::toPath(path).replace_extension("png");
    if (store && store->isCloudFile(Ks::toPath(path)) && Ks::OfflineFileCache::get()->isOffline() &&
        !exists(picture))
        Ks::TextCommandMgr::get()->executeCommandWithoutOutput(L"Document.SaveThumbnail " +
                                                               Ks::Strings::quote(Ks::ToIString(picture)));
}

void warnOfGaps(Ks::Document* document) {
    const std::size_t missing = missingLinks(document).size();
    if (missing == 0)
        return;
    const auto text =
        localizedString("MissingReferences", "%1% of the designs that %2% shows could not be found.");
    Ks::NotificationInfo notice;
    notice.type = Ks::NotificationInfo::warning;
    notice.id = L"missingReferences" + document->lineageId();
    notice.message =
        (boost::wformat(text) % missing % Ks::Strings::sanitizeName(document->displayName())).str();
    for (const auto& link : missingLinks(document)) {
        const auto reason = link->lineageUrn().empty()
                                ? std::nullopt
                                : Ks::MissingXRefUtil::whyMissing(Ks::ToHString(link->lineageUrn()));
        if (reason)
            notice.message +=
                L"<br><b>" +
                Ks::Strings::sanitizeName(link->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute)) +
                L"</b>: " + Ks::MissingXRefUtil::missingReasonAndActionUIString(*reason);
    }
    Ks::NotificationStore::get()->createNotification(notice);
}

void announce(const OpenDocumentParams& params) {
    Ks::DocumentEvent event(params.document, Ks::Event::after, params.requestInfo);
    event.relationshipGraph(params.relationshipGraph);
    if (params.alreadyOpen)
        Ks::DocumentEventSource::get()->fireDocumentAlreadyOpen(event);
    else
        Ks::DocumentEventSource::get()->fireDocumentFullyOpened(event);
}

Ks::Document* fail(const OpenDocumentParams& params, Ks::Status& status) {
    if (params.commandContext)
        params.commandContext->addArgument("isDocumentEmpty", 1);
    const bool quiet =
        Ks::Test::TestMgr::testing() || (params.commandContext && params.commandContext->runAPIMode());
    if (quiet) {
        if (params.commandDefinition)
            params.commandDefinition->cacheCommandStatus(status);
        return nullptr;
    }
    if (Ks::LongWork::wasCancelled(status))
        return nullptr;
    Ks::NotificationInfo notice;
    notice.type = status.isError() ? Ks::NotificationInfo::error : Ks::NotificationInfo::warning;
    notice.id = L"opendoc_outofdateapp";
    notice.message = status.toString();
    Ks::NotificationStore::get()->createNotification(notice);
    status.reported(true);
    return nullptr;
}

}  // namespace

/// The open design of a file, also when the user comes to it by a link: two of them would overwrite each
/// other's work.
static Ks::Document* findOpen(const Ks::IString& path) {
    namespace fs = std::filesystem;
    auto* const documents = Ks::DocumentMgr::get();
    if (Ks::Document* const document = documents->document(path))
        return document;
    std::error_code error;
    const fs::path file = fs::canonical(Ks::toPath(path), error);
    for (int i = 0; !error && i < documents->documents(); ++i) {
        Ks::Document* const document = documents->document(i);
        std::error_code unsaved;
        if (document->isOnDisk() && fs::canonical(Ks::toPath(document->path()), unsaved) == file)
            return document;
    }
    return nullptr;
}

bool isNewFromLocal(const CommandContext* context) {
    return isSet(context, "NewFromLocal");
}

Ks::Document* openDocument(const Ks::IString& path, const Ks::IString& displayName, Ks::Status& status,
                           bool isCloud, CommandContext* context, Ku::CommandDefinition* definition) {
    OpenDocumentParams params(path, displayName, isCloud);
    params.commandContext = context;
    params.commandDefinition = definition;
    return openDocument(params, status);
}

Ks::Document* openDocument(OpenDocumentParams& params, Ks::Status& status) {
    auto* const documents = Ks::DocumentMgr::get();
    if (params.commandDefinition)
        params.commandDefinition->clearCachedInfo();
    params.document = findOpen(params.filePath);
    params.alreadyOpen = params.document != nullptr;
    if (params.alreadyOpen)
        return completeOpen(params, status);

    if (params.activate && !SessionMgr::primarySessionMgrActive())
        SessionMgr::activate(0);
    if (Ks::Document* const recovered =
            params.skipRecoveryCheck ? nullptr : openRecoveryDocumentIfPresent(params, status))
        return recovered;
    if (Ks::LongWork::wasCancelled(status))
        return fail(params, status);
    const Ks::ClockPerfLog clock("Opening " + Ks::toPath(params.filePath).filename().string());
    Ks::TranscriptMgr::get()->autoRecordScriptPreOpenFile(params.filePath);
    {
        const SessionMgr::BlockSwitch block;
        if (params.isCloud && !params.asTemplate && !isNewFromLocal(params.commandContext))
            params.document = openLocalVersionIfQueued(params, status);
        if (!params.document && !Ks::LongWork::wasCancelled(status))
            params.document = params.asTemplate
                                  ? documents->create(params.filePath, status)
                                  : documents->open(params.filePath, !params.activate, !params.activate,
                                                    status, params.relationshipGraph);
    }
    return completeOpen(params, status);
}

Ks::Document* completeOpen(OpenDocumentParams& params, Ks::Status& status) {
    if (!params.document)
        return fail(params, status);
    activateContextAsset(params.commandContext, params.document);
    if (!params.alreadyOpen) {
        // A recovered design is shown as it is: closing it again would give up the work that it holds.
        if (!params.openedFromRecovery && !checkReferences(params, status)) {
            std::exchange(params.document, nullptr)->close();
            return fail(params, status);
        }
        applyNames(params);
    }
    if (!show(params, status))
        return nullptr;
    if (!params.declinedRecoveryFile.empty())
        Ks::AutoSaveController::get()->deleteARecoveryFile(params.declinedRecoveryFile);
    if (params.alreadyOpen)
        Ks::ICollaborationService::addCollaborator(params.document, "openDocument");
    announce(params);
    makeThumbnail(params.filePath);
    if (params.commandDefinition && params.commandContext && params.commandContext->runAPIMode())
        params.commandDefinition->cacheCommandResult(params.document);
    if (!params.alreadyOpen && !has(params.commandContext, "IsPullDerive"))
        warnOfGaps(params.document);
    return params.document;
}

}  // namespace OpenDocumentUtil
