#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/SaveTexts.h"
#include "Platform/Data/Service/Records.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Projects/Upload/QTUploadFileOptions.h"
#include "UI/Commands/Projects/Upload/TranslationOptions.h"
#include "UI/Commands/Projects/Upload/UploadChecks.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtWidgets/QApplication>

namespace Ku {

UploadFilesSource* UploadFilesSource::get() {
    static UploadFilesSource instance;
    return &instance;
}

TranslationOptionsEventSource* TranslationOptionsEventSource::get() {
    static TranslationOptionsEventSource instance;
    return &instance;
}

namespace Commands {

namespace {

using Ks::IString;
using Ks::CloudBrowser::Browser;
using Recorded = Ks::CloudBrowser::Transcript::Object;
using Kind = UploadFileKind;

bool isReplaying() {
    return Ks::TranscriptMgr::get()->replaying();
}

/// Converts a recorded path of a folder or an item to its id. Recordings contain paths, since other runs have
/// other ids.
Ks::Status resolve(IString& text) {
    if (!Recorded::isPath(std::wstring_view(text)))
        return {};
    Ks::HString id;
    Recorded::Type type;
    const Ks::Status status = Recorded::toObject(Ks::ToHString(text), id, type);
    text = Ks::ToIString(id);
    return status;
}

IString joinedPaths(const UploadFiles& files) {
    IString paths;
    for (const UploadFile& file : files)
        paths += (paths.empty() ? L"" : L";") + file.filePath;
    return paths;
}

/// Replaces "<", since errors are shown both as plain text and as rich text.
IString withoutTags(IString text) {
    std::ranges::replace(text, L'<', L'‹');
    return text;
}

/// Tells the user why nothing is uploaded.
Ks::Status refusal(const IString& reason) {
    MessageBox::information(reason);
    Ks::Status told = Ks::StatusCode::makeError(reason);
    told.reported(true);
    return told;
}

/// Returns the reason why the user's choice of files was not uploaded. A script that has pressed the dialog's
/// button can't see what the dialog has marked.
Ks::Status whyNotUploaded(const UploadFiles& files, const UploadFileTypes& types) {
    const auto problem = ScriptedAnswers::get()->automated() ? findUploadProblem(files, types) : std::nullopt;
    if (!problem)
        return cancelledByUser();
    IString reason = problem->text.toStdWString();
    for (const IString& file : problem->files)
        reason += L"\n" + file;
    reason += L"\n" + localizedString("UploadedNothing", "No file was uploaded.");
    return Ks::StatusCode::makeError(withoutTags(reason));
}

/// Moves the files for which `is` returns true out of the list.
template <class Is>
UploadFiles take(UploadFiles& files, const Is& is) {
    UploadFiles taken;
    std::ranges::copy_if(files, std::back_inserter(taken), is);
    files.remove_if(is);
    return taken;
}

void reportOfflineUpload(const UploadFiles& files) {
    const auto count = [&](const wchar_t* type) {
        return std::ranges::count(files, type, &UploadFile::fileType);
    };
    Ks::Analytics::Report report(L"UploaderAnalytics");
    report.setOption(0, L"OfflineUpload", L"OfflineUploadWorkflows");
    report.addAttribute(L"v3zCount", count(L"v3z"));
    report.addAttribute(L"v3dCount", count(L"v3d"));
    report.addAttribute(L"otherFileTypeCount", std::ssize(files) - count(L"v3z") - count(L"v3d"));
    Ks::Analytics::trackEvent(report);
}

/// Uploads local files to a project: the files in the command's arguments, or those that the user chooses.
class UploadCmd : public Command {
public:
    UploadCmd(CommandDefinition* definition, const CommandContext& context) : Command(definition, context) {
        repeatable(true);
    }

private:
    IString argument(ArgumentName name) const { return commandContext().argumentAsString(name); }
    bool isSet(ArgumentName name) const { return argument(name) == L"true"; }

    void onExecute(Ks::Status& status) override;
    Ks::Status readDestination();
    Ks::Status readPaths();
    QTUploadFileOptions::Setup dialogSetup() const;
    Ks::Status gather();
    void upload();
    void dispatch();
    UploadFiles uploadAssembly(UploadFiles group);
    CommandContext importContext(const IString& path, const UploadFile& file) const;
    void UploadCommandHelper(const UploadFile& file, const IString& paths = {});
    void VeltraArchiveHelper(const UploadFile& file);
    void runImport(const wchar_t* command, const CommandContext& context, const UploadFile& file);
    void tellFailures();
    void prepareRecording(const UploadFiles& files);

    bool reImport_ = false, isNewDesign_ = false;
    IString dmsId_, projectJson_, projectId_;
    Ks::HString folderId_;
    FileDialog::Filenames paths_;
    UploadFiles files_;
    const Ks::NWReqInfo request_{"upload"};
    /// The names of the files that could not be imported, with the reasons. If one import fails, the others
    /// still continue.
    std::vector<std::pair<IString, Ks::Status>> failed_;
    /// What the user is told about them, and about files that were left out.
    Ks::Status failures_;
};

void UploadCmd::onExecute(Ks::Status& status) {
    static bool running = false;
    if (std::exchange(running, true))
        return;
    const auto ended = qScopeGuard([] { running = false; });
    if (!Ks::Utility::appStreamHasLocalStorageAccess()) {
        Ks::OS::platformShellOpen(DataPanel::getCurrentFolderSignedURL());
        return;
    }
    status += readDestination();
    if (status.isOk())
        status += readPaths();
    if (status.isOk())
        status += gather();
    if (status.isOk() && !files_.empty())
        upload();
    else if (status.isOk())
        cancelAndEndCommand();
    status += failures_;
    commandDefinition()->cacheCommandStatus(status);
}

Ks::Status UploadCmd::readDestination() {
    reImport_ = isSet("reImport");
    isNewDesign_ = isSet("append") && isSet("NewDesignFromLocalWithCloud");
    // The arguments contain the destination as the JSON of its project, or only as a folder.
    IString folder = argument("parentVd").empty() ? argument("folder") : argument("parentVd");
    if (const Ks::Status resolved = resolve(folder); resolved.isError())
        return resolved;
    if (Recorded::isUri(folder))
        folderId_ = Ks::ToHString(folder);
    else
        DashboardUtils::getFolderIdFromProject(folder, folderId_, projectId_);
    if (reImport_) {
        dmsId_ = argument("dmsId");
        if (resolve(dmsId_).isError() || dmsId_.empty())
            return Ks::StatusCode::makeError(L"Existing item not found :" + argument("dmsId"));
        if (const auto item = Browser::get()->getFileById(Ks::ToHString(dmsId_)))
            folderId_ = item->parentFolderUrn();
    }
    if (!argument("files").empty() && !isSet("append") && folderId_.empty())
        return Ks::StatusCode::makeError(L"invalid folder");
    return {};
}

Ks::Status UploadCmd::readPaths() {
    for (const Ks::JSONRef& each : Ks::JSONNode(Ks::ToHString(argument("files"))).children())
        paths_.push_back(each.asIString());
    std::error_code error;
    const IString path = argument(CommandContext::pathArgumentName());
    // Several paths are separated by semicolons, which the name of a single file may contain too.
    if (paths_.empty() && exists(Ks::toPath(path), error))
        paths_.push_back(path);
    else if (paths_.empty())
        for (const QString& each : Ks::toQString(path).split(';', Qt::SkipEmptyParts))
            paths_.push_back(each.toStdWString());
    for (IString& each : paths_) {
        std::filesystem::path file = Ks::toPath(each);
        if (isReplaying() && Ks::Test::TestMgr::get()->toAbsolutePath(file))
            each = Ks::ToIString(file);
        // Reading a pipe or a device may never end.
        if (!exists(file, error) || is_other(file, error))
            return Ks::StatusCode::makeError(L"invalid file " + each);
    }
    return {};
}

QTUploadFileOptions::Setup UploadCmd::dialogSetup() const {
    IString mimeType = argument("mimeType"), fileName = argument("rootFileName");
    // If the caller hasn't given the type and the name, they are taken from the item.
    if (const auto item =
            reImport_ && mimeType.empty() ? Browser::get()->getFileById(Ks::ToHString(dmsId_)) : nullptr) {
        mimeType =
            Ks::CloudFileUtility::isNativeFile(item->mimeType()) ? Ks::ToIString(item->mimeType()) : L"*";
        fileName = Ks::ToIString(item->name() + "." + item->extension());
    }
    const IString type = reImport_ && mimeType == L"*" ? UploadFileTypes::typeIn(fileName) : IString();
    const QWidgetList widgets = QApplication::allWidgets();
    const auto parent = std::ranges::find(widgets, commandContext().voidPointerArgument("parentWidget"));
    return {.types = UploadFileTypes(reImport_, mimeType, type),
            .dmsId = dmsId_,
            .start = {.folderId = folderId_,
                      .folderHierarchy = Ks::ToHString(argument("folderHierarchy")),
                      .projectGroupId = Ks::ToHString(argument("projectGroupId"))},
            .publicShare = isSet("publicShare"),
            .filesAvailableToUpload = isSet("filesAvailableToUpload"),
            .parent = parent == widgets.end() ? nullptr : *parent};
}

Ks::Status UploadCmd::gather() {
    const QTUploadFileOptions::Setup setup = dialogSetup();
    const auto dialog = QTUploadFileOptions::create(setup);
    if (!dialog->isLocationResolved())
        return refusal(Ks::DocumentUtils::infoSynchronizingWithCloud());
    // With "append", the dialog shows the given files, and the user can add others.
    const bool asks = paths_.empty() || (isSet("append") && !isNewDesign_);
    if (asks) {
        dialog->dragDrop(paths_);
        dialog->doModal();
        if (dialog->isCancelled())
            return whyNotUploaded(dialog->getUploadFiles(), setup.types);
        files_ = dialog->getUploadFiles();
    } else {
        paths_.resize(isNewDesign_ ? 1 : paths_.size());
        const Ks::JSONNode subfolders(Ks::ToHString(argument("subfolders")));
        for (const IString& path : paths_) {
            files_.push_back(setup.types.classifyFile(path));
            files_.back().subfolders = subfolders[files_.size() - 1].asIString();
        }
    }
    projectJson_ = Ks::ToIString(dialog->getMergedProjectJson());
    DashboardUtils::getFolderIdFromProject(projectJson_, folderId_, projectId_);
    return projectJson_.empty() ? Utils::whyNoProject() : Ks::Status();
}

void UploadCmd::upload() {
    if (!Browser::get()->isOnline())
        reportOfflineUpload(files_);
    prepareRecording(files_);
    UploadFilesEvent event(reImport_, files_);
    Ks::BaseAuth::globalInstance()->getUserId(event.userContext);
    event.projectJson = projectJson_;
    event.commandContext = &commandContext();
    UploadFilesSource::get()->firePreUploadFiles(event);
    files_.remove_if([&](const UploadFile& file) { return event.uploadedFiles().contains(file.filePath); });
    if (event.cancleUpload() || files_.empty())
        return;
    dispatch();
    // Job Status would cover the message about the failures.
    if (failures_.isError())
        return;
    CommandContext context(CommandContext::programCode);
    context.addArgument("tab", L"UploadsTab");
    context.postponeToDeferQueue(true);
    CommandMgr::getActiveCommandManager(-1)->executeCommand(L"ShowJobManagerDlgCmd", context);
}

void UploadCmd::dispatch() {
    // Job Status opens after the last file. If it were already open, the progress window could appear while
    // the user closes it with Escape, and that key would cancel the upload of the other files.
    const Ks::JobManager::DontShowDialog noJobList(true);
    // Shows one progress for all files, but not in a replay. A replay waits until each file is uploaded.
    // Events tell it when that is the case, and long work would delay them.
    std::optional<Ks::LongWork::InSteps> series;
    std::optional<Ks::CloudService::ImportsTogether> together;
    if (!isReplaying()) {
        series.emplace(localizedString("UploadFileOptionsTitle", "Upload"));
        together.emplace();
    }
    const auto isKind = [](Kind kind) {
        return [kind](const UploadFile& file) { return file.kind == kind; };
    };
    // The files that are uploaded one by one.
    UploadFiles single = take(files_, isKind(Kind::native)), plain = take(files_, isKind(Kind::other));
    const bool isTogether = !isNewDesign_ && std::ranges::any_of(files_, isKind(Kind::assembly));
    // Only one file can become the next version of an item.
    if (reImport_ && single.size() + plain.size() + (isTogether ? 1 : files_.size()) > 1)
        return failures_.addError(localizedString("MultipleFilesOnReimport", "Please select a single file."));
    single.splice(single.end(), plain);
    // The rest are designs of other programs. If there are assemblies among them, one is uploaded together
    // with the files that it needs.
    single.splice(single.end(), isTogether ? uploadAssembly(files_) : std::move(files_));
    // If the program ends before all files are copied, none of them is uploaded, and the next start says so.
    const auto isEnded = [&series] {
        return (series && series->isCancelled()) ||
               Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing);
    };
    for (const UploadFile& file : single) {
        if (isEnded())
            break;
        const bool isArchive = file.fileType == L"v3z";
        if (file.kind == Kind::native &&
            (isArchive || (Ks::Utility::Pim::isResilientSaveEnabled() && !isNewDesign_)))
            VeltraArchiveHelper(file);
        else
            UploadCommandHelper(file);
        // Delivers the events after each file. The events of a thousand files at once would freeze the
        // window.
        Ks::DelayedEventMgr::get()->fireEvents();
        if (series)
            series->goOn();
    }
    if (isEnded()) {
        failures_ = Ks::LongWork::cancelled();
        return;
    }
    if (together) {
        for (const auto& [file, status] : together->queue())
            failed_.emplace_back(Ks::ToIString(file.filename()), status);
    }
    tellFailures();
}

/// Adds the failed imports to Job Status. The message names only as many as a person would read. A script
/// can't see the list, so its message names all of them.
void UploadCmd::tellFailures() {
    const std::size_t mostTold = ScriptedAnswers::get()->automated() ? failed_.size() : 10;
    if (failed_.size() > mostTold)
        failures_.addError(localizedString(
            "UploadManyFailed",
            "%1% files could not be uploaded. Job Status lists all of them. These are the first ones:",
            failed_.size()));
    for (std::size_t i = 0; i < failed_.size(); ++i) {
        const auto& [name, status] = failed_[i];
        if (i < mostTold)
            failures_.addError(withoutTags(name + L": " + status.toString()));
        // Once the queue has taken a file, its upload has a job of its own.
        if (status.matchingError("UPLOAD"))
            continue;
        const Ks::JSONNode job;
        job["name"] = name;
        job["status"] = "failed";
        job["workerLog"] = status.toString();
        Ks::JobManager::Manager::get()->add(
            std::make_shared<Ks::JobManager::Job>(Ks::JobManager::Job::upload, Ks::Store::newId(), job));
    }
}

/// Uploads the top-level assembly with the files that it needs. Returns the others.
UploadFiles UploadCmd::uploadAssembly(UploadFiles group) {
    auto top = std::ranges::find_if(group, &UploadFile::isTopLevel);
    if (top == group.end())
        top = std::next(group.begin(), obviousTopLevel(group).value_or(int(group.size())));
    if (top == group.end()) {
        IString names;
        for (const UploadFile& file : group)
            names += (names.empty() ? L"" : L", ") + file.fileName;
        failures_.addError(
            localizedString("QTUploadFileOptionsIdentify", "Identify one top-level assembly file") + L": " +
            withoutTags(names));
        return {};
    }
    group.splice(group.begin(), group, top);
    // An assembly uses the newest states of its parts. The former ones are uploaded beside it, but not with a
    // new version, which consists of one assembly and its parts.
    UploadFiles others = take(group, [former = formerStates(group)](const UploadFile& file) {
        return former.contains(file.filePath);
    });
    if (reImport_)
        others.clear();
    // All files of a new version belong to it, since each other one would become a further version.
    std::set<IString> parts;
    if (!reImport_ && !Ks::LongWork::run(localizedString("UploadFileOptionsTitle", "Upload"),
                                         [&](Ks::Progress&) { parts = filesOfAssembly(group); }))
        return {};
    UploadFiles unneeded =
        take(group, [&](const UploadFile& file) { return !reImport_ && !parts.contains(file.filePath); });
    others.splice(others.end(), unneeded);
    for (const UploadFile& file : group) {
        if (file.filePath.find(L';') != IString::npos) {
            failures_.addError(localizedString(
                "UploadAssemblySemicolon", "The files of an assembly can't have \";\" in their paths: %1%",
                withoutTags(file.filePath)));
            return others;
        }
    }
    UploadCommandHelper(group.front(), joinedPaths(group));
    return others;
}

CommandContext UploadCmd::importContext(const IString& path, const UploadFile& file) const {
    CommandContext context(CommandContext::programCode);
    // The imports show no messages, since all failures are reported together at the end.
    context.runAPIMode(true);
    context.addArgument("fileUri", path);
    context.addArgument("versionNotes", localizedString("importNote", "Imported from %1%", file.fileName));
    context.addArgument("parentFolder", Ks::ToIString(folderId_));
    context.addArgument("subfolders", file.subfolders);
    context.addArgument("projectId", projectId_);
    context.addArgument("CyclonReqInfoWorkflowId", Ks::ToIString(request_.workflowId));
    return context;
}

/// `paths` are the paths of an assembly's files, beginning with `file`. Empty for a single file.
void UploadCmd::UploadCommandHelper(const UploadFile& file, const IString& paths) {
    using namespace Ks::CloudService;
    CommandContext context = importContext(paths.empty() ? file.filePath : paths, file);
    context.addArgument("type", Ks::ToIString(paths.empty() ? ImportType::part : ImportType::assembly));
    context.addArgument("CyclonAssetType", file.assetType);
    if (reImport_)
        context.addArgument("CyclonItemId", dmsId_);
    if (isNewDesign_)
        context.addArgument("NewDesignFromLocalWithCloud", L"true");

    TranslationOptions options;
    const Ks::FlagsManager& flags = *Ks::FlagsManager::get();
    if ((file.fileType == L"stl" || file.fileType == L"obj") && flags.isOn("veltra-upload-stl-source-unit"))
        options.addOption(TranslationOptions::source, "unit", "mm");
    TranslationOptionsEvent event(&context, &options);
    TranslationOptionsEventSource::get()->fireBeforeImport(event);
    if (flags.isOn("design-capture-design-history"))
        options.addOption(TranslationOptions::target, "DesignHistory", "Parametric");
    options.addOption(TranslationOptions::target, "wantWireframeSketch", "enabled");
    context.addArgument("moreOptions", Ks::ToIString(options.getOptionsAsJsonString()));
    runImport(L"CyclonFileImportCommand", context, file);
}

void UploadCmd::VeltraArchiveHelper(const UploadFile& file) {
    CommandContext context = importContext(file.filePath, file);
    context.addArgument("reImport", argument("reImport"));
    context.addArgument("extUrn", dmsId_);
    context.addArgument("fileDisplayName", file.displayName);
    context.addArgument("pimManifestVersion", file.pimVersion);
    runImport(L"V3ZFileImportCommand", context, file);
}

void UploadCmd::runImport(const wchar_t* command, const CommandContext& context, const UploadFile& file) {
    const Ks::Status status = CommandMgr::getActiveCommandManager(-1)->executeCommand(command, context);
    if (status.isOk())
        Ks::appLog(Ks::LogType::information,
                   withArguments(L"Uploaded file %1%, Uri: %2%. Reimport: %3%",
                                 {file.displayName, file.filePath, std::to_wstring(reImport_)}));
    else if (!Ks::LongWork::wasCancelled(status))
        failed_.emplace_back(file.fileName, status);
}

/// Records the files and the folder, so that a replay uploads them without showing the dialog.
void UploadCmd::prepareRecording(const UploadFiles& files) {
    if (!Ks::TranscriptMgr::get()->recording())
        return;
    CommandContext& context = commandContext();
    // The recording has the paths in one text, joined by semicolons. If a path contains a semicolon itself,
    // the recording has them as a list.
    const bool asList = std::ranges::any_of(
        files, [](const UploadFile& file) { return file.filePath.find(L';') != IString::npos; });
    const Ks::JSONNode paths("[]"), subfolders("[]");
    for (const UploadFile& file : files) {
        paths.push_back(file.filePath);
        subfolders.push_back(file.subfolders);
    }
    context.addArgument("files", paths.toIString());
    // The files of a folder that the user has added keep their places in it.
    if (!std::ranges::all_of(files, &IString::empty, &UploadFile::subfolders))
        context.addArgument("subfolders", subfolders.toIString());
    context.addArgument(CommandContext::pathArgumentName(), joinedPaths(files));
    context.addArgument("parentVd", Recorded::toPath(folderId_, Recorded::folder, true));
    if (reImport_)
        context.addArgument("dmsId", Recorded::toPath(Ks::ToHString(dmsId_), Recorded::file, true));
    for (const char* name : {"project", "projectId", "folder", "folderHierarchy", "extUrn"})
        context.argumentTranscriptSupport(name, false);
    context.argumentTranscriptSupport("files", asList);
    context.argumentTranscriptSupport(CommandContext::pathArgumentName(), !asList);
    context.argumentTranscriptSupport("append", isNewDesign_);
}

/// Whether the design is open for editing. Then its next save would undo the upload.
bool isOpenForEditing(const IString& lineage) {
    return std::ranges::any_of(Ks::DocumentMgr::get()->documentsByLineage(lineage),
                               [](const Ks::Document* document) { return !document->openedForReference(); });
}

}  // namespace

class UploadCmdDef : public CommandDefinition {
public:
    UploadCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"UploadCommand", localizedString("UploadCommand", "Upload...")};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        IString reason;
        if (Browser::get()->areProjectsAvailable().isError())
            reason = Ks::DocumentUtils::infoSynchronizingWithCloud();
        else if (!isOpenForEditing(context.argumentAsString("extUrn")) &&
                 !isOpenForEditing(context.argumentAsString("dmsId")))
            return std::make_unique<UploadCmd>(this, context);
        else
            reason = worded("DoNotAllowNewVerOfOpened",
                            "Design is being currently changed. Please close the design before "
                            "uploading new version.",
                            "Design is being currently changed. Please close the design before "
                            "uploading new change.");
        cacheCommandStatus(refusal(reason));
        return nullptr;
    }
};
KU_ADDIN_MEMBER(UploadCmdDef);

static const KuCommandsTextCommand uploadText{"UploadCmd", "Upload file to cloud.", UploadCmdDef::info()};

}  // namespace Commands
}  // namespace Ku
