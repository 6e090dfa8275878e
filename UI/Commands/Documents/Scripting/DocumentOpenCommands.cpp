/*
 * Carries out the text commands that open, create and activate documents, and registers them with
 * Python calls for some of them. Opening takes one of three ways: an id from a project goes to the
 * attachment command, a file with the NoUI or NoGraphics flag is loaded directly, and a plain file
 * goes through the ordinary open command. Handlers check their parameters first and report a
 * failure as code 1 with a message. Scripts can also label a document with a key and return to it
 * later. These labels and the mark that the example document is done live as long as the add-in
 * and are reset when its state object is constructed.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Scene/Environments.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/CommandRun.h"

namespace fs = std::filesystem;

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

// The overload with an error code doesn't throw. A path that can't be examined, for example for
// lack of rights, counts as not there.
bool isThere(const fs::path& path) {
    std::error_code ignored;
    return fs::exists(path, ignored);
}

// Starts from an empty context, so nothing of the current selection or session gets into the
// command. Callers may add further arguments, as `newDesignFromLocal` does.
CommandContext withPath(const fs::path& path) {
    CommandContext context = CommandContext::emptyContext();
    context.addArgument(CommandContext::pathArgumentName(), Ks::ToIString(path));
    return context;
}

/// Returns the file that the first parameter names. If a user has typed the text command, this may also be a
/// file in the folder that was used last.
fs::path findFile(const Parameters& parameters) {
    const fs::path file = Ks::FileUtil::fullPath(parameters[0]);
    // If the parameter is an absolute path, the `/` operator drops the folder on its left, so both
    // candidates then name the same file.
    const fs::path inLast = Ks::toPath(UIBaseOptionGroup::get()->lastDirectory()) / Ks::toPath(parameters[0]);
    // The folder used last is only a fallback: if "wheel.dat" exists in both places, the full path
    // wins. If it exists in neither, the full path is returned too, and the caller reports that
    // one as not found.
    return parameters.viaUI() && !isThere(file) && isThere(inLast) ? inLast : file;
}

// Takes only the id. The flags of the text command have no influence on this way of opening.
Result openFromProject(const Ks::HString& urn) {
    CommandContext context = CommandContext::emptyContext();
    context.addArgument("fileUri", Ks::ToIString(urn));
    return CommandRun(L"CyclonOpenAttachmentCommand", context)
        .documentResult(L"Failed in opening the document.");
}

/// Opens a design for scripts that only read it. With `noGraphics`, it is loaded without preparing its first
/// picture. With `noUI`, it gets no tab, and the design that the user sees stays the same.
Result openQuietly(const fs::path& file, bool noUI, bool noGraphics) {
    Ks::Status status;
    Ks::Document* const document = Ks::openFile(Ks::ToIString(file), noUI, noGraphics, status);
    // A document without a tab gets its active asset initialized here. This may also set `status`,
    // so the check for errors has to follow it.
    if (document && noUI)
        document->activeAsset()->fullyInitializeIfNeeded(status);
    // An error in `status` takes precedence, since it says more than the general message. That one
    // is for a missing document without any error.
    if (status.isError() || !document)
        return Result(status.isError()
                          ? status
                          : Ks::Status(Ks::StatusCode::makeError(L"Failed in opening the document.")));
    // The document may be loaded but have no session, for example because it was opened without a
    // tab before. It is then turned into an ordinary document: both marks are cleared before the
    // event, so that listeners already see them cleared.
    if (!noUI && !SessionMgr::documentSession(document)) {
        document->isNoUI(false);
        document->openedForReference(false);
        Ks::DocumentEvent event(document, Ks::Event::after);
        Ks::DocumentEventSource::get()->fireDocumentFullyOpened(event);
    }
    // Looked up again, because a session may exist only since the event above. With `noUI` it
    // stays null, so that no other tab comes to the front.
    DocumentSession* const session = noUI ? nullptr : SessionMgr::documentSession(document);
    if (session && !session->activateDocument())
        return {1, L"The document can't be shown now."};
    // Happens with `noUI` too: the document becomes the current one although no tab is activated.
    // If activation fails, the return above leaves the current document as it was.
    Ks::DocumentMgr::get()->currentDocument(document);
    Result result = documentResult(document);
    // This can't be an error any more, but whatever else the status holds reaches the caller with
    // the document.
    result.status = status;
    return result;
}

Result openDocument(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"No filename specific as parameter"};
    // Has to come before the search for a file, since such an id isn't a path and would be
    // reported as not found.
    if (Ks::LinkUtility::isLineageURIOrVersionURI(parameters[0]))
        return openFromProject(Ks::ToHString(parameters[0]));
    const fs::path file = findFile(parameters);
    if (!isThere(file)) {
        appLog(Ks::LogType::error, L"rootPath: " + Ks::ToIString(file) + L" path: " + parameters[0] +
                                       L" lastDir: " + UIBaseOptionGroup::get()->lastDirectory());
        return {1, L"Filename not found: " + Ks::ToIString(file)};
    }
    // Remembered before the file is opened, so the folder changes even if opening fails.
    // `findFile` uses it for the next typed command.
    if (!parameters.hasFlag("NoChangeMRU"))
        UIBaseOptionGroup::get()->lastDirectory(Ks::ToIString(file.parent_path()));

    const bool noUI = parameters.hasFlag("NoUI"), noGraphics = parameters.hasFlag("NoGraphics");
    // A local file that the store knows by an id is opened by that id instead of by its path. This
    // test precedes the one for the flags, so they don't apply to such a file. An entry with an
    // empty id is treated like an ordinary file.
    if (const auto cached = Ks::CloudService::CloudFileStore::get()->fileByPath(file);
        cached && !cached->id.empty())
        return openFromProject(cached->id);
    if (noUI || noGraphics)
        return openQuietly(file, noUI, noGraphics);
    // Only this last way needs an idle command manager. The others have already returned.
    if (!CommandMgr::get()->idle())
        return {1, L"Not safe to open document by typed command while UI command is in progress."};
    return CommandRun(L"OpenDocumentCommand", withPath(file))
        .documentResult(L"Failed in opening the document.");
}

CommandContext withAssetType(const Ks::AssetType* type) {
    CommandContext context = CommandContext::emptyContext();
    context.addArgument(CommandContext::assetTypeArgumentName(), Ks::ToIString(type->identifier()));
    return context;
}

Result createDocument(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"No asset type specified as parameter"};
    const Ks::AssetType* type = Ks::AssetSDK::bestAssetType(parameters[0]);
    if (!type)
        return {
            1,
            L"Invalid asset type identifier specified as parameter; see AssetMgt.AssetTypes for more info"};
    CommandContext context = withAssetType(type);
    return CommandRun(L"NewDocumentCommand", context).documentResult(L"Failed in open the document.");
}

// Unlike `openDocument`, this neither searches the folder used last nor changes it.
Result newDesignFromLocal(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"Parameter error, no input path"};
    const fs::path file = Ks::FileUtil::fullPath(parameters[0]);
    if (!isThere(file))
        return {1, L"Filename not found"};
    CommandContext context = withPath(file);
    // Only the last extension is removed: "bracket.v2.step" gives the name "bracket.v2".
    context.addArgument("DisplayName", Ks::ToIString(file.stem()));
    const CommandRun run(L"NewFromLocalCommand", context);
    // Success gives an empty result, not the new document. `documentResult` serves only to explain
    // the failure.
    return run.document() ? Result() : run.documentResult(L"Failed to create the design.");
}

Result atLeastOne(const Parameters&) {
    // Code 0 is also the answer if nothing had to be created, so scripts can call this repeatedly.
    if (Ks::DocumentMgr::get()->documents())
        return {0, L"At least one document already exists."};
    const Ks::Status status = CommandMgr::get()->executeCommand(
        L"NewDocumentCommand", CommandContext::activeContext(CommandContext::programCode));
    return status.isOk() ? Result(0, L"Document created.") : Result(1, L"Failed to create document.");
}

Result activateDocument(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"No path or filename specific as parameter"};
    // `bestDocument` returns a single document, so a name that fits several is refused first, with
    // the reason as the message.
    if (const Ks::IString several = Ks::DocumentNames::whyAmbiguous(parameters[0]); !several.empty())
        return {1, several};
    Ks::Document* const document = Ks::DocumentMgr::get()->bestDocument(parameters[0]);
    if (!document)
        return {1, L"No document matches the specified path or filename"};
    // A document can be open without a session, and then there is no tab to activate.
    DocumentSession* const session = SessionMgr::documentSession(document);
    if (!session)
        return {1, L"There is no UI associated with the document"};
    if (!session->activateDocument())
        return {1, L"The document can't be shown now."};
    return {};
}

/// The names that scripts have given to documents, with the session-wide ids of these documents.
std::map<Ks::IString, std::uint32_t>& documentKeys() {
    // Created at the first call, so `DocumentScriptState` can clear the map regardless of the
    // order in which static objects are set up. Ids are kept instead of pointers, so an entry
    // can't dangle when its document is closed.
    static std::map<Ks::IString, std::uint32_t> keys;
    return keys;
}

Result associateWithKey(const Parameters& parameters) {
    if (parameters.parameters() != 1)
        return {1, L"Error, please provide one parameter as key"};
    Ks::IString ignored;
    const Ks::Document* const document = Ks::Utility::getDefaultDocument(ignored);
    if (!document)
        return {1, L"Error, No active document found"};
    // `second` is true only for a new key. If "a" stands for id 4 and is given again for id 7, it
    // is false and "a" now leads to 7.
    const bool isNew = documentKeys().insert_or_assign(parameters[0], document->sessionWideID()).second;
    return {0,
            isNew
                ? L"Success, current active document associated with provided key"
                : L"Success, provided key exists and the associated document is replaced with current active "
                  L"document"};
}

Result activateByKey(const Parameters& parameters) {
    if (parameters.parameters() != 1)
        return {1, L"Error, please provide one parameter as key"};
    const auto key = documentKeys().find(parameters[0]);
    if (key == documentKeys().end())
        return {1, L"Error, no document matches provided key"};
    // Closing a document doesn't remove its key here, so the id may lead nowhere. The key stays in
    // the map and can be associated again.
    Ks::Document* const document = Ks::DocumentMgr::get()->documentBySessionWideId(key->second);
    if (!document)
        return {
            1,
            L"Error, no document matches that sessionWideId associated with provided key. It may be closed."};
    if (!Utils::DocumentUtils::activateDocument(document))
        return {1, L"Error, failed to actiavte document associated with provided key"};
    return {0, L"Success, document associated with provided key activated"};
}

bool isExampleDone = false;

/// The state of these commands must not outlast the add-in: tests load it again.
struct DocumentScriptState {
    // The reset happens when a new object is constructed, not when the old one goes. Any further
    // state of these commands has to be reset here as well.
    DocumentScriptState() {
        documentKeys().clear();
        isExampleDone = false;
    }
};
KU_ADDIN_MEMBER(DocumentScriptState);

/// Loads everything that a first document needs, so that tests find the same number of objects before and
/// after each run.
Result exampleDocument(const Parameters&) {
    if (isExampleDone)
        return {};
    const auto* const types = Ks::AssetTypeMgr::get();
    const Ks::AssetType* type = nullptr;
    // Stops at the first type that isn't built in. With two built-in types before it, `type` stays
    // null for 0 and 1 and is set at 2.
    for (int i = 0; !type && i < types->assetTypes(); ++i)
        type = types->assetType(i)->isBuiltIn() ? nullptr : types->assetType(i);
    if (!type)
        return {1, L"Invalid asset type error"};
    const CommandRun run(L"NewDocumentCommand", withAssetType(type));
    DocumentSession* const session = run.document() ? SessionMgr::documentSession(run.document()) : nullptr;
    if (!session)
        return {1, L"Get document session via document error."};
    using Ks::Scene::IEnvironment;
    // If the active environment can't be loaded, Studio becomes the active one.
    if (!IEnvironment::LoadEnvironment(IEnvironment::ActiveEnvironmentID()))
        IEnvironment::ActiveEnvironmentID(L"Studio");
    CommandContext context = CommandContext::emptyContext();
    // Names the session explicitly, so that the example is closed and not whichever document is
    // active.
    context.addArgument(CommandContext::documentSessionArgumentName(), session);
    const Result closed = CommandRun(L"CloseDocumentCommand", context).result();
    // Set only after a successful close. After a failure, the next call creates and closes an
    // example again.
    isExampleDone = closed.code == 0;
    return closed;
}

const Text open{
    "Document", "Open",
    "<filename> [/NoUI /NoGraphics /NoChangeMRU] Opens a document and activates a view on its active asset",
    "", openDocument};
// Has to follow `open`, since objects in one file are initialized in the order of their
// definitions. The path is required, and what follows the bar in `arguments` is optional. The flag
// names must match those that `openDocument` asks for.
const Ks::PythonTextCommandInfo openCall{open,
                                         {.arguments = "s|O",
                                          .keywords = {"path", "flags"},
                                          .flags = {"NoUI", "NoGraphics"},
                                          .result = 'd',
                                          .module = "kvn_server",
                                          .function = "open_document"}};
const Text atLeast{"Document", "AtLeastOne", "Ensure at least one document.", "", atLeastOne};
const Text create{
    "Document", "Create",
    "<AssetTypeId> Creates a document with an active asset of the passed type and activates a view on "
    "that asset",
    "", createDocument};
const Ks::PythonTextCommandInfo createCall{create,
                                           {.arguments = "s",
                                            .keywords = {"type"},
                                            .result = 'd',
                                            .module = "kvn_server",
                                            .function = "new_document"}};
const Text activate{"Document", "Activate", "<path> Activates the document with the passed path or filename",
                    "", activateDocument};
const Text example{
    "Document", "ExampleDoc",
    "<AssetTypeId> Creates a example document to initialize graphics global environment before running "
    "unit test, \tand then make sure each unit test has steady object counts before and after each "
    "regression test",
    "", exampleDocument};
const Text associate{"Document", "AssociateCurDocWithKey",
                     "Associate current document's session wide id with provided key", "<key>",
                     associateWithKey};
const Text activateKey{"Document", "ActivateDocByKey", "Activate the document associated with provided key",
                       "<key>", activateByKey};
const Text fromLocal{"Document", "newDesignFromLocal", "<filepath> Create a new design from a local file", "",
                     newDesignFromLocal};

}  // namespace
}  // namespace Ku::Commands
