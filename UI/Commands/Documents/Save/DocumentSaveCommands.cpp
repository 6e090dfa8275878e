#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Support/CommandRun.h"

namespace fs = std::filesystem;

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

/// The document that a text command works on, and whether a path is given. The parameters are `[path]
/// [sessionWideId]`. A single parameter is an id if there is a document with it, or else a path.
struct Target {
    explicit Target(const Parameters& parameters) {
        const int count = parameters.parameters();
        if (count > 0)
            document = Ks::Utility::getDocumentFromSessionWideId(parameters, std::min(count, 2) - 1, error);
        hasPath = count > 1 ? !parameters[0].empty() : count == 1 && !document;
        if (count < 2 && !document)
            document = Ks::Utility::getDefaultDocument(error);
    }

    Ks::Document* document = nullptr;
    bool hasPath = false;
    Ks::IString error;
};

/// Returns the file that the first parameter names, with the design's extension unless it has one. If a
/// user has typed the text command, a name without a folder means a new file in the folder that was used
/// last.
fs::path fileToWrite(const Parameters& parameters, const Ks::Document* document) {
    auto& last = UIBaseOptionGroup::get()->lastDirectory;
    const fs::path name = designFile(Ks::toPath(parameters[0]), *document);
    const fs::path inLast = Ks::toPath(last()) / name;
    const bool isBare = !name.empty() && !name.has_parent_path();
    if (isBare && parameters.viaUI() && !last().empty() && Ks::FileUtil::checkFolder(inLast).isOk()) {
        // The user doesn't see this folder, so he can't mean to replace a file there.
        std::error_code ignored;
        if (const auto* const open = Ks::DocumentMgr::get()->document(Ks::ToIString(inLast));
            open != document && fs::exists(inLast, ignored))
            throw std::invalid_argument("This file exists. To replace it, enter its whole path: " +
                                        inLast.string());
        return inLast;
    }
    const fs::path file = Parameters({{Ks::ToIString(name), true}}).parameterAsTarget(0);
    if (!isBare)
        last(Ks::ToIString(file.parent_path()));
    return file;
}

Result save(const Parameters& parameters, bool saveAs) {
    const Target target(parameters);
    Ks::Document* const document = target.document;
    if (!document)
        return {1, target.error};
    DocumentSession* const session = SessionMgr::documentSession(document);
    if (!session)
        return {1, saveAs ? L"There is no active document to save"
                          : L"No document session associated with the document"};

    // For Save As of a design in a project, a path without a folder is the name of the new design in the
    // project.
    const bool isName = saveAs && document->isCloud() && !Ks::toPath(parameters[0]).has_parent_path();
    const bool toProject = document->isCloud() && (isName || !target.hasPath);
    const Ks::IString path = !target.hasPath ? Ks::IString()
                             : isName        ? parameters[0]
                                             : Ks::ToIString(fileToWrite(parameters, document));
    const Ks::Document* const open = toProject ? document : Ks::DocumentMgr::get()->document(path);
    if (open && open != document)
        return {1, L"A document has the same path, you need to modify the path."};
    // A design that already has a file or a place in a project keeps it. The given path then gets a new
    // design.
    const bool isElsewhere = (document->isCloud() || document->isOnDisk()) && isForOtherFile(path, *document);

    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    if (!path.empty() || !saveAs)
        context.addArgument(CommandContext::pathArgumentName(), path);
    context.addArgument(CommandContext::documentSessionArgumentName(), session);
    if (saveAs)
        context.addArgument("isSaveAs", 1);
    if (toProject)
        context.addArgument("CyclonSaveLabel", L"Save for internal tests");
    // With a name, no dialog is needed.
    context.runBatchMode(toProject && !path.empty());
    const CommandRun run(toProject               ? L"CyclonSaveCommand"
                         : saveAs || isElsewhere ? L"SaveDocumentAsCommand"
                                                 : L"SaveDocumentCommand",
                         context);
    if (!toProject || !parameters.hasFlag("waitForUpload") || run.status().isError())
        return run.result();
    Ks::Status arrival;
    if (!CloudBrowserUtilities::waitForSave(document->path(), 30'000, arrival))
        KS_BUG("The upload takes longer than expected");
    return arrival.isError() ? Result(arrival) : run.result();
}

Result copyToDesktop(const Parameters& parameters) {
    const Ks::Document* document = activeDocument();
    if (!document)
        return {1, L"There is no active document to copy"};
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(CommandContext::documentSessionArgumentName(), SessionMgr::documentSession(document));
    const auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(L"CopyToDesktopCommand");
    if (!definition || !definition->isAvailable(context))
        return {1, L"Copy to Desktop command is not available"};
    if (parameters.parameters())
        context.addArgument(CommandContext::pathArgumentName(),
                            Ks::ToIString(fileToWrite(parameters, document)));
    return CommandRun(L"CopyToDesktopCommand", context).result();
}

/// Writes the preview that was saved with the design. Draws a new one if there is none, if the design has
/// changed, or if it shows components, since these can be newer.
Ks::Status saveAssetThumbnail(const Ks::Asset* asset, const Ks::IString& picture) {
    const Ks::Document& design = *asset->document();
    const fs::path file = Ks::toPath(picture);
    // The program itself draws the pictures in the cache. If they lack components, they are drawn anew later.
    const bool isCached =
        Ks::FileUtil::isBelow(file, Ks::CloudService::CloudFileStore::get()->cacheDirectory());
    if (const Ks::Status whole = isCached ? Ks::Status() : Ks::MissingXRefUtil::checkPicture(design);
        whole.isError())
        return whole;
    const auto links = design.linkMgr()->allLinkInfos();
    const bool showsComponents =
        std::ranges::any_of(links, [](const auto& link) { return link.second->toDocument() != nullptr; });
    Ks::HString png =
        design.isDirty() || showsComponents ? Ks::HString() : Ks::DesignFile::readPreview(design.path());
    if (png.empty()) {
        const Ks::TemporaryFile drawn(".png");
        if (!asset->adapter()->saveThumbnail(Ks::ToIString(drawn.path()), false))
            return Ks::StatusCode::makeError(L"It can't be drawn: " + picture);
        png = Ks::FileUtil::readTextFile(drawn.path()).value_or("");
    }
    if (!isCached)
        return Ks::FileUtil::writeFile(file, png);
    // If a power cut damages a picture in the cache, it is made anew. So nobody waits until the disk has it.
    const Ks::TemporaryFile unflushed(".png");
    const Ks::Status status = Ks::FileUtil::writeFile(unflushed.path(), png);
    return status.isOk() ? Ks::CloudService::shareFile(unflushed.path(), file) : status;
}

Result saveThumbnail(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"Parameter error, no saving path"};
    if (parameters.parameters() > 2)
        return {1, L"Parameters error, there are more than two parameters"};
    const Ks::IString picture = Ks::ToIString(parameters.parameterAsTarget(0)),
                      file = Ks::ToIString(Ks::FileUtil::fullPath(parameters[1]));
    if (const Ks::IString ending = Ks::ToIString(Ks::toPath(picture).extension());
        !ending.empty() && !Ks::Strings::equalIgnoringCase(ending, L".png"))
        return {1, L"Thumbnails are PNG files. KuCommands.SaveAsImageCmd writes others."};
    std::error_code ignored;
    Ks::StrongRef<Ks::Document> document;
    bool openedHere = false;
    if (file.empty()) {
        Ks::IString reason;
        document = Ks::Utility::getDefaultDocument(reason);
        if (!document)
            return {1, L"There is no active document to generate thumbnail"};
    } else if (!fs::exists(Ks::toPath(file), ignored)) {
        return {1, L"The document file does not exist error"};
    } else {
        document = Ks::DocumentMgr::get()->document(file);
        openedHere = !document;
        Ks::Status status;
        if (openedHere)
            document = Ks::openFile(file, true, false, status);
        if (!document)
            return {1, L"Failed in opening the document. " + status.toString()};
    }
    const Ks::Asset* asset = document->findAsset(Ks::veltraAssetType);
    if (!asset)
        asset = document->activeAsset();
    const Ks::Status saved =
        asset ? saveAssetThumbnail(asset, picture) : Ks::StatusCode::makeError(L"The design is empty.");
    if (openedHere)
        document->close();
    return saved.isOk() ? Result(0, L"Save thumbnail to specific file successfully")
                        : Result(1, L"Failed to save thumbnail to specific file. " + saved.toString());
}

Result uploadThumbnail(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"Parameter error, no input path"};
    const fs::path file = Ks::toPath(parameters[0]);
    Utils::DocumentUtils::sendThumbnailToSidePanel(Ks::ToIString(file),
                                                   Ks::ToIString(fs::path(file).replace_extension("png")));
    return {};
}

const Text saveText{"Document", "Save",
                    "[path] [sessionWideId] Saves a document matching sessionWideId or the latest one",
                    "[/waitForUpload]", [](const Parameters& parameters) { return save(parameters, false); }};
const Ks::PythonTextCommandInfo saveCall{saveText,
                                         {.arguments = "|si",
                                          .keywords = {"path", "sessionWideId"},
                                          .result = 's',
                                          .module = "kvn_server",
                                          .function = "save_document"}};
const Text saveAsText{"Document", "SaveAs", "[<filename>] Saves the active document as a new document",
                      "Document.SaveAs [filename] [sessionWideId] [/waitForUpload]",
                      [](const Parameters& parameters) { return save(parameters, true); }};
const Text copyText{"Document", "CopyToDesktop", "[<filename>] Copy the active document to desktop", "",
                    copyToDesktop};
const Text thumbnailText{
    "Document", "SaveThumbnail",
    "<saveFilePath> [<docFilePath>] Save active document's thumbnail to a specific path or open a "
    "specific document and save its thumbnail to a specific path.",
    "", saveThumbnail};
const Text uploadText{"Document", "upLoadThumbnailToCloud", "<filePath> Upload thumbnail of input file.", "",
                      uploadThumbnail};

}  // namespace
}  // namespace Ku::Commands
