/*
 * Opens a file through a translator, or in the ordinary way if no translator recognizes it.
 * translatorOpen lets the translator build the document, sets its cloud properties, puts it into
 * an active session and then fires the opened events. Listeners therefore find a document that
 * already has its cloud flag, URL and session. A null result means that no document was opened.
 */
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Open/OpenDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

namespace OpenDocumentUtil {

Ks::Document* translatorOpen(Ks::Translator* translator, const Ks::IString& path, Ks::Status& status,
                             bool isCloud, Ku::CommandContext* context, Ku::CommandDefinition* definition,
                             bool markDirty) {
    if (!translator || path.empty())
        return nullptr;
    const Ks::ClockPerfLog clock("Translating " + Ks::toPath(path).filename().string());
    Ks::TranscriptMgr::get()->autoRecordScriptPreOpenFile(path);
    // Drops results of an earlier run first, so that they can't be taken for this one if the
    // method returns early.
    if (definition)
        definition->clearCachedInfo();
    const auto options = translator->createOpenOptions();
    if (!options)
        return nullptr;
    options->fileName(path);
    Ks::TranslatorContext translation;
    translation.identifier(translator->identifier());
    translation.open(true);
    if (!Ku::SessionMgr::primarySessionMgrActive())
        Ku::SessionMgr::activate(0);

    const std::filesystem::path source = isCloud ? std::filesystem::path() : Ks::toPath(path);
    // Must be read before the translator runs, since noteOnlyLookedAt gets it at the end as the
    // state before opening. For a cloud file the source path is empty.
    const auto before = Ks::FileUtil::stateOf(source);
    Ks::Document* const document = translator->open(*options, translation, status);
    const bool forScript = definition && context && context->runAPIMode();
    // Comes before the null check, so that a script also gets the status of a failed open.
    if (forScript) {
        definition->cacheCommandStatus(status);
        definition->cacheCommandResult(document);
    }
    if (!document)
        return nullptr;

    if (status.isWarning()) {
        Ks::NotificationStore::get()->createNotification(
            {.type = Ks::NotificationInfo::warning,
             .presentation = Ks::NotificationInfo::stickyToast,
             .message = Ks::Strings::sanitizeName(status.toString())});
    }
    document->isCloud(isCloud);
    if (markDirty)
        document->markDirty(true);
    // Stays null for a local file, and for a cloud path that the store doesn't know. The document
    // then gets no URL and the second event isn't fired.
    const auto file =
        isCloud ? Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path)) : nullptr;
    if (file)
        document->url(Ks::ToIString(file->versionUrn));
    Ku::SessionMgr::open(document);
    Ku::SessionMgr::documentSession(document)->activateDocument();
    Ks::DocumentEvent event(document, Ks::Event::after);
    Ks::DocumentEventSource::get()->fireDocumentFullyOpened(event);
    if (file) {
        Ks::NonVeltraCADDocumentEvent foreign(file->parentFolderUrn, file->lineageUrn);
        Ks::DocumentEventSource::get()->fireNonVeltraCADDocumentOpened(foreign);
    }
    if (!markDirty)
        Ku::Commands::Utils::noteOnlyLookedAt(*document, source, before);
    return document;
}

}  // namespace OpenDocumentUtil

Ks::Document* Ku::Commands::OpenDocumentCmd::OpenSingleFile(OpenDocumentUtil::OpenDocumentParams& params,
                                                            Ks::Status& status) {
    // Recognition goes by the file path. Context, definition and the dirty flag keep their
    // declared defaults here.
    if (Ks::Translator* const translator = Ks::TranslatorFileRecognizer().translator(params.filePath))
        return OpenDocumentUtil::translatorOpen(translator, params.filePath, status, params.isCloud);
    return OpenDocumentUtil::openDocument(params, status);
}
