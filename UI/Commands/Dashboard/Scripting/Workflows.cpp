// Text commands that run a whole workflow and report whether it succeeded.

#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Dashboard/Scripting/Requests.h"
#include "UI/Commands/Dashboard/Scripting/TestReports.h"
#include "UI/Commands/Support/CommandRun.h"

#include <QtCore/QDateTime>
#include <QtCore/QScopeGuard>

#include <random>

namespace Ku::Commands::Scripting {

namespace {

using namespace Ks::CloudBrowser;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::JSONRef;
using Ks::Status;
using Ks::waitUnlessClosing;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Design = Ks::StrongRef<Ks::Document>;

// ---- workflows of the cloud browser

Result workflow(const Parameters& parameters) {
    // With no parameters the message is "No workflow", and with just the name it is "No workflow
    // arguments".
    if (parameters.parameters() < 2)
        return {1, parameters.parameters() ? L"No workflow arguments" : L"No workflow"};
    constexpr std::string_view prefix = "B64:ARGS=";
    const HString text = Ks::ToHString(parameters[1]);
    // Only arguments with the prefix are decoded, and the prefix itself is cut off first:
    // "B64:ARGS=e30=" gives "{}". Without the prefix, the given text is not used at all, and an
    // empty text is parsed in its place.
    const JSONNode arguments(text.starts_with(prefix)
                                 ? QByteArray::fromBase64(text.c_str() + prefix.size()).toStdString()
                                 : HString());
    if (!arguments.isValid())
        return {1, L"Invalid workflows arguments"};
    const HString name = Ks::ToHString(parameters[0]);
    const auto& store = *Ks::CloudService::CloudFileStore::get();
    // The newest version may still be on its way, and the path would name the one before.
    const bool isForVersion = name == "create_milestone" || name == "describe_version";
    if (isForVersion)
        waitUnlessClosing([&] { return !store.isUploading(); });
    // Must come before the checks below, which read "id" as the id of a version or a design, and
    // before the ticket is opened with the same arguments.
    Status status = Transcript::Object::toObjects(arguments, name == "restore_items");
    if (isForVersion && status.isOk()) {
        const HString version = arguments["id"].asHString(), lineage = Ks::Store::lineageOf(version);
        // If the last save has not reached the project, the newest known version is not the one
        // that the caller means. With 4 as the newest version, a request for version 4 then gets
        // the reason as an error, while one for version 3 goes on, since it names an older
        // version.
        const auto last = Ks::CloudService::lastSaveOf(Ks::CloudService::savedWith(lineage));
        if (!last.isInProject() &&
            Ks::Store::numberOfVersion(version) >= Ks::EarlierVersions::newestVersion(lineage))
            status.addError(last.reason());
    }
    // The project doesn't know a new design before it has arrived.
    if (name == "rename_item")
        waitUnlessClosing([&, id = arguments["id"].asHString()] {
            // Ends as soon as the design is no longer uploading or the local service knows it, so
            // a design that is already there causes no wait. The result of the wait is ignored:
            // the ticket is opened in either case.
            return !store.isLineageUploading(id) || Ks::LocalService::get()->item(id);
        });
    // An error from the conversion or from the check of the last save keeps the ticket from being
    // opened.
    if (status.isOk())
        status = awaitTicket(name, arguments);
    // An error without a text would tell the user nothing, so it is replaced by a fixed message.
    // Other statuses are passed on as they are.
    return status.isError() && status.toString().empty() ? Result(1, L"Worklow failed") : Result(status);
}

/// Copies or moves without dialogs: {"sourceData": [{"id", "versionUrn", "includes"}], "folderId"}.
/// "includes" lists what is copied with the items, such as "DRAWINGS" and "XREFS".
template <bool moves>
Status transfer(const JSONRef& arguments, const JSONRef&) {
    // The folder is looked up in the cache only. One that isn't there fails in the same way as an
    // empty list of sources.
    const auto folder = Browser::get()->getCachedFolderById(arguments["folderId"].asHString());
    if (!folder || arguments["sourceData"].size() == 0)
        return Ks::StatusCode::makeError(moves ? L"Failed to move" : L"Failed to copy");
    // The copies should have what the lines before have saved.
    if (!moves)
        waitUnlessClosing([] { return !Ks::CloudService::CloudFileStore::get()->isUploading(); });
    return Browser::get()->doCopyMove(moves, arguments["sourceData"].stringify(),
                                      folder->mergedProjectJson().toIString());
}

// Registers both transfers with the same aggregator through which `awaitTicket` opens tickets, so
// the workflow names "copy" and "move" lead to `transfer`.
const Ks::Initializer offerTransfers([] {
    Aggregator::get()->registerTicket("copy", transfer<false>, true);
    Aggregator::get()->registerTicket("move", transfer<true>, true);
});

/// Records how copies end while this object exists.
struct CopyWatch : Ks::AddInFileEventSite {
    CopyWatch() { Ks::AddInFileEventSource::get()->subscribe(this); }
    // The flags are set but never reset, so after several copies a single failure still shows,
    // even if later ones succeed.
    void postCopy(Ks::AddInFileEvent& event) override { (event.getEventError() ? failed : finished) = true; }
    bool finished = false, failed = false;
};

// Runs the copy command as a user would, but with the answers to its dialogs given beforehand as
// arguments of the context. The result comes from the events that `CopyWatch` has recorded, not
// from the command itself.
Result copyUI(const Parameters& parameters) {
    if (parameters.parameters() != 1)
        return {1, L"Copy UI Test : Command require 1 argument."};
    Transcript::Object found;
    if (!found.isPath(parameters[0]))
        return {1, L"Copy UI Test : Path is empty"};
    // Fills in `found.id` and `found.type` from the path. The type decides below whether the id is
    // used as the version to copy.
    found.toObject(Ks::ToHString(parameters[0]), found.id, found.type);
    const auto file = found.id.empty() ? nullptr : Browser::get()->getFileById(found.id);
    if (!file)
        return {1, L"Copy UI Test : Unable to fetch URI from path"};

    // Both nodes are filled in below although they are const: const keeps the variables from being
    // replaced, not their content from being changed.
    const JSONNode design, datasets("[]");
    design["id"] = file->id();
    // A path to a version selects just that version, and any other path the newest one. So the
    // copy counts as historic only if the path names a version other than the newest.
    design["versionUrn"] = found.type == Transcript::Object::version ? found.id : file->tipVersionUrn();
    datasets.push_back(design);
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("datasets", datasets.toIString());
    const bool isHistoric = design["versionUrn"].asHString() != file->tipVersionUrn();
    context.addArgument("historicCopy", isHistoric ? L"true" : L"false");
    for (const char* choice : {"includeExternalComponents", "includeDrawings"})
        context.addArgument(choice, parameters.hasFlag(choice) ? L"true" : L"false");
    // If several of these flags are given, the first in this array wins, whatever their order in
    // the command. "cancelButton" is not in the array because it is the default: with none of the
    // three flags, the dialog is cancelled.
    constexpr std::array buttons{"includeDrawingsButton", "skipDrawingsButton", "okButton"};
    const auto button =
        std::ranges::find_if(buttons, [&](const char* name) { return parameters.hasFlag(name); });
    const bool cancels = button == buttons.end();
    context.addArgument("drawingDialogKeyClick", Ks::ToIString(cancels ? "cancelButton" : *button));

    // The command returns after the copy has ended.
    const CopyWatch copy;
    // `copy` must exist before this call, or it would miss the events.
    CommandMgr::get()->executeCommand(L"CopyDocumentsCommand", context);
    // After a cancelled dialog no copy is expected, so its absence is a success. Otherwise a
    // command that ends without any finished copy has failed, even if no error was reported.
    const bool isMissing = !cancels && !copy.finished;
    return copy.failed || isMissing ? Result(1, L"Failed to copy") : Result(0, L"Done");
}

// ---- checks of the whole application

const Result notEnabled{0,
                        L"Work flow test are not enabled. Use Dashboard.WorkflowTestsOn command to enable"};
const Result wrongCount{0, L"Wrong number of repeatations. Enter greater than 0"};
const Result success{0, L"Test Successful"};

// Code 1 marks a failed test. The callers go by the code and stop at the first result that isn't
// 0.
Result failure(const IString& what) {
    return {1, L"Test Failed: " + what};
}

// `otherwise` replaces a parameter that was left out, not one that is given with an unsuitable
// value. The callers check the range themselves.
int numberAt(const Parameters& parameters, int index, int otherwise) {
    return index < parameters.parameters() ? parameters.parameterAsInt(index) : otherwise;
}

/// Announces a text and returns `outcome`.
bool publishTestNotice(const IString& text, bool outcome = true) {
    announceProgress(text);
    return outcome;
}

/// Returns null if no design was created, and never a design that the user has opened or activated meanwhile.
Design newTestDocument() {
    // The step returns no design, so the new one is found by comparing the open designs before and
    // after it.
    const auto before = Ks::DocumentMgr::get()->openDocuments();
    Ks::TranscriptMgr::runStep(L"KuCommands.NewDocumentCmd VeltraAssetType");
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        // A design that the user has opened meanwhile is on disk, and one that he has already
        // edited is dirty, so neither is taken for the test design.
        if (std::ranges::count(before, document) == 0 && !document->isOnDisk() && !document->isDirty())
            return Design(document);
    }
    return {};
}

void closeTestDocument(const Design& design) {
    // The user may have closed the design during the test, and the list in `checkAutoSaveFile`
    // ends with a null entry if a design could not be created. So this check comes before any use
    // of the design.
    if (!Ks::DocumentMgr::get()->isValid(design.get()))
        return;
    design->clearChange();
    // Closes by id, since another design may be the active one by now.
    Ks::TextCommandMgr::get()->executeCommandWithoutOutput(L"Document.Close " +
                                                           std::to_wstring(design->sessionWideID()));
}

/// Changes three of the designs and waits until they are backed up automatically.
Result checkBackups(const std::vector<Design>& designs) {
    std::vector<Design> picked;
    // Picks without repetition, and takes all of them if there are fewer than three. The generator
    // is seeded anew each time, so repetitions usually test different designs.
    std::ranges::sample(designs, std::back_inserter(picked), 3, std::mt19937(std::random_device()()));
    for (const Design& design : picked)
        design->markDirty(true);
    if (!waitUnlessClosing(
            [&] {
                return std::ranges::none_of(picked, [](const Design& each) { return each->needsAutoSave(); });
            },
            30'000))
        return failure(L"File Not AutoSaved");
    for (const Design& design : picked) {
        // The backup is only read, since opening it would recover the design.
        Status status;
        // The wait only shows that no backup is due any more. Reading the files shows that the
        // backups really exist and can be loaded.
        if (!Ks::DesignFile::read(Ks::AutoSaveController::get()->getAutoSavedFile(design.get()), status))
            return failure(L"Failed to open autosaved file");
    }
    return success;
}

Result checkAutoSaveFile(const Parameters& parameters) {
    if (!Ks::GeneralOptionGroup::get()->workflowTestsOn())
        return notEnabled;
    const int repetitions = numberAt(parameters, 0, 1);
    if (repetitions < 1)
        return wrongCount;
    Ks::AutoSaveController::get()->start(true);
    // Runs on every way out from here on, including the early returns, so that automatic saving
    // doesn't keep the setting of the test.
    const auto restore = qScopeGuard([] { Ks::AutoSaveController::get()->start(); });

    std::vector<Design> designs;
    // Guards run in reverse order of declaration. The designs are therefore closed while the list
    // still exists, and automatic saving is started again after that.
    const auto close = qScopeGuard([&] { std::ranges::for_each(designs, closeTestDocument); });
    for (int i = 0; i < 10; ++i) {
        designs.push_back(newTestDocument());
        // The list then ends with a null entry, which `closeTestDocument` has to cope with.
        if (!designs.back())
            return failure(L"Failed to create a design");
    }
    for (int i = 0; i < repetitions; ++i) {
        if (const Result result = checkBackups(designs); result.code != 0)
            return result;
    }
    return success;
}

/// A text command that takes the program offline and online again, with the messages about its success or
/// failure.
struct OfflineMode {
    // `left` and `notLeft` are the messages for going offline, `back` and `notBack` those for
    // going online again.
    const wchar_t *command, *left, *notLeft, *back, *notBack;

    // The command alone takes the program offline, and " false" after it ends that:
    // `goOnline(true)` on the first mode runs "Dashboard.DisConnectNetwork false". Success is
    // judged by the state that the browser reports, not by the result of the command.
    bool goOnline(bool online) const {
        Ks::TextCommandMgr::get()->executeCommand(command + IString(online ? L" false" : L""));
        const bool isThere = waitUnlessClosing([=] { return Browser::get()->isOnline() == online; });
        return publishTestNotice(online ? (isThere ? back : notBack) : (isThere ? left : notLeft), isThere);
    }
};

// The index in this array is the first parameter of `checkUploadOfflineFile`.
constexpr OfflineMode offlineModes[] = {
    {L"Dashboard.DisConnectNetwork", L"Disconnected Network Adapter", L"Failed to disconnect Network Adapter",
     L"Connected Network Adapter", L"Failed to connect Network Adapter"},
    {L"Dashboard.SimulateOfflineMode", L"Entered manual offline mode", L"Failed to enter manual offline mode",
     L"Came out of manual offline mode", L"Failed to come out of manual offline mode"}};

/// 0 until the first version is uploaded.
int cloudVersion(const Design& design) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(design->path()));
    return file ? file->versionNumber : 0;
}

// Waits until the version number differs from `before` and then requires it to be exactly one
// higher. If `before` is 4, then 5 succeeds, while 6 is reported as an incorrect difference. If
// `before` is 0, the first version must be 1.
bool waitForNewVersion(const Design& design, int before) {
    if (!waitUnlessClosing([&] { return cloudVersion(design) != before; }, 90'000))
        return false;
    const bool isNext = cloudVersion(design) == before + 1;
    if (before == 0)
        return publishTestNotice(isNext ? L"First Version Created Successfully" : L"Wrong first Version",
                                 isNext);
    return publishTestNotice(isNext ? L"New Version Created Successfully" : L"Incorrect Version Difference",
                             isNext);
}

// Goes offline, saves the design, goes online again and expects the upload to create exactly one
// new version. `mode` is null if the command was given an unknown number.
Result checkUpload(const Design& design, const OfflineMode* mode) {
    // A mode that failed to go offline may have taken effect in part or too late, so it is ended
    // before the failure is returned.
    if (!mode || !mode->goOnline(false)) {
        if (mode)
            mode->goOnline(true);
        return failure(L"Failed to go Offine");
    }
    // Read before the save, so that the version which the upload creates can be told from the ones
    // before it.
    const int before = cloudVersion(design);
    design->markDirty(true);
    // The design is only saved while it is the active one, since the user may have switched to another tab.
    const IString name =
        QDateTime::currentDateTime().toString("'Offline upload 'yyyyMMdd-hhmmss-zzz").toStdWString();
    // The name is only passed while the cloud has no version of the design, which is the first
    // save. It contains the time down to milliseconds, so that repeated tests get different names.
    const bool saved = activeDocument() == design.get() &&
                       Ks::TranscriptMgr::runStep(L"Dashboard.SaveCmd \"Saved offline\" " +
                                                  Ks::Strings::quote(before ? L"" : name))
                               .code == 0;
    // Comes before `saved` is looked at, so that a failed save doesn't leave the program offline.
    if (!mode->goOnline(true))
        return failure(L"Failed to go Online");
    // `cloudVersion` finds the file by this path, so without one the wait below could not succeed.
    if (design->path().empty())
        return failure(L"Failed to get filepath");
    // If the save has failed, no new version can be expected, and the long wait is skipped.
    return saved && waitForNewVersion(design, before) ? success : failure(L"Failed to upload file");
}

Result checkUploadOfflineFile(const Parameters& parameters) {
    if (!Ks::GeneralOptionGroup::get()->workflowTestsOn())
        return notEnabled;
    // The test switches between offline and online itself and compares versions in the cloud, so
    // it has to begin online. Otherwise it is not run, and the code is 0 rather than that of a
    // failure.
    if (!Browser::get()->isOnline() ||
        Ks::OS::NetworkMonitor::get()->getStatus() == Ks::OS::NetworkMonitor::disconnected)
        return {0, L"No internet connection Or in offline mode"};
    const int mode = numberAt(parameters, 0, 0), repetitions = numberAt(parameters, 1, 1);
    if (repetitions < 1)
        return wrongCount;
    // All iterations use the same design, so the first one checks the first version, and each
    // later one checks the step from the version before.
    const Design design = newTestDocument();
    if (!design)
        return failure(L"Failed to create a design");
    for (int i = 0; i < repetitions; ++i) {
        publishTestNotice(L"Iteration " + std::to_wstring(i));
        // Numbers other than 0 and 1 give null, which `checkUpload` turns into a failure without
        // touching the connection.
        const Result result = checkUpload(design, mode == 0 || mode == 1 ? &offlineModes[mode] : nullptr);
        if (result.code != 0)
            return result;
    }
    closeTestDocument(design);
    return success;
}

// Ties each text command to its function above. The functions check their parameters themselves,
// so a change to the arguments described here needs a matching change there.
const Ks::TextCommandFunction commands[] = {
    {"CloudBrowser", "Workflow", "Execute cloud browser workflow", "<workflow> <arguments>", workflow},
    {"Test", "CopyUI", "Trigger Copy UI for specified path",
     "<path> [/includeExternalComponents] [/includeDrawings] "
     "[/includeDrawingsButton|/skipDrawingsButton|/okButton|/cancelButton]",
     copyUI},
    {"Dashboard", "checkAutoSaveFile", "<option1> Repeatations", "", checkAutoSaveFile},
    {"Dashboard", "checkUploadOfflineFile", "<option1>OfflineMode, <option2> Repeatations", "",
     checkUploadOfflineFile},
};

}  // namespace
}  // namespace Ku::Commands::Scripting
