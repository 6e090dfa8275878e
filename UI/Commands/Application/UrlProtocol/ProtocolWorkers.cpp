#include "Platform/Base/Download.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Application/UrlProtocol/DocumentUtilsUI.h"
#include "UI/Commands/Documents/Open/OpenDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QSaveFile>

namespace fs = std::filesystem;

/// Runs the commands of links. Anybody can write a link, so the user is asked before anything is downloaded,
/// uploaded or changed.
namespace Ku::Commands::Utils {

namespace {

using Ks::appLog;
using Ks::IString;
using Ks::LogType;
using Ks::CloudBrowser::Browser;
using Ks::Strings::sanitizeName;

/// Returns an argument of the link. If it is missing, logs that and returns null.
std::optional<IString> required(const LinkArguments& arguments, const IString& key, const IString& command) {
    if (const auto found = arguments.find(key); found != arguments.end())
        return found->second;
    appLog(LogType::error, L"missing " + key + L" argument in " + command + L" command");
    return {};
}

/// Returns the value of "PartName" in properties such as {"PartName": "Nut"} or PartName=Nut;Material=Steel.
IString partNameOf(const LinkArguments& arguments) {
    const auto properties = arguments.find(L"properties");
    if (properties == arguments.end()) {
        appLog(LogType::information, "properties does not exist");
        return {};
    }
    if (const Ks::JSONNode json(Ks::ToHString(properties->second)); json.isObject())
        return json["PartName"].asIString();
    for (const QString& entry : Ks::toQString(properties->second).split(';')) {
        if (entry.startsWith("PartName="))
            return entry.section('=', 1).toStdWString();
    }
    return {};
}

bool agrees(const IString& title, const IString& text, const IString& button) {
    MessageBox box;
    box.title(title);
    box.text(text);
    box.icon(MessageBox::warningIcon);
    const int yes = box.addButton(button);
    box.addButton(MessageBox::cancel, true);
    return box.show() == yes;
}

void tellFailure(const Ks::Status& status) {
    if (status.isError() && !status.reported() && !Ks::LongWork::wasCancelled(status))
        MessageBox::error(sanitizeName(status.toString()));
}

/// Downloads a file. Runs on a worker thread. The file only exists after it is complete.
bool fetch(const QUrl& url, const fs::path& target, Ks::Progress& progress) {
    constexpr qint64 largest = qint64(4) << 30;
    constexpr int patience = 300;
    QSaveFile file(Ks::toQString(target.string()));
    const Ks::FileDownload download{.url = url.toEncoded().toStdString(),
                                    .patience = patience,
                                    .receive =
                                        [&](std::string_view piece) {
                                            return file.write(piece.data(), qint64(piece.size())) >= 0 &&
                                                   file.pos() <= largest;
                                        },
                                    .progress = [&](double done) { progress.report(done); },
                                    .isCancelled = [&] { return progress.isCancelled(); }};
    return file.open(QIODevice::WriteOnly) && download.run().isOk() && file.commit();
}

/// Creates a folder for one download. It isn't deleted at the exit, since an upload may still need the file.
/// Deletes folders that are older than four weeks.
fs::path newDownloadFolder() {
    const fs::path all = Ks::PathInfo::userDataDirectoryLocal() / "Downloads", own = all / Ks::Store::newId();
    std::error_code ignored;
    for (const fs::path& entry : Ks::folderEntries(all)) {
        if (fs::last_write_time(entry, ignored) < fs::file_time_type::clock::now() - std::chrono::weeks(4))
            fs::remove_all(entry, ignored);
    }
    fs::create_directories(own, ignored);
    return own;
}

IString download(const IString& address, const char* usualExtension) {
    const QUrl url(Ks::toQString(address));
    if (!agrees(localizedString("LinkDownloadTitle", "Download a file?"),
                localizedString(
                    "LinkDownload",
                    "A link asks Veltra to download <b>%1%</b> from <b>%2%</b>. Go on only if you trust it.",
                    sanitizeName(url.fileName().toStdWString()), sanitizeName(url.host().toStdWString())),
                localizedString("LinkDownloadButton", "Download")))
        return {};
    static const QRegularExpression unfit(R"(^\.+|[^\w .\-])",
                                          QRegularExpression::UseUnicodePropertiesOption);
    const QString name = url.fileName().right(100).replace(unfit, "_");
    fs::path file = newDownloadFolder() / (name.isEmpty() ? "download" : name.toStdString());
    if (!file.has_extension())
        file += usualExtension;
    bool arrived = false;
    const bool finished =
        Ks::LongWork::run(localizedString("LinkDownloading", "Downloading"),
                          [&](Ks::Progress& progress) { arrived = fetch(url, file, progress); });
    if (arrived && finished)
        return Ks::ToIString(file);
    const IString shown = url.toDisplayString(QUrl::RemoveQuery | QUrl::RemoveUserInfo).toStdWString();
    appLog(LogType::error, L"failed to download file '" + shown + L"'");
    if (finished)
        MessageBox::error(
            localizedString("LinkDownloadFailed", "%1% could not be downloaded.", sanitizeName(shown)));
    return {};
}

/// Refuses devices and pipes, since reading them might never end.
bool isOrdinaryFile(const IString& file) {
    std::error_code ignored;
    if (file.find(L'\0') == file.npos && fs::is_regular_file(Ks::toPath(file), ignored))
        return true;
    MessageBox::error(localizedString("OpenDocumentError", "The file path is not existed!") + L"<br>" +
                      sanitizeName(file));
    return false;
}

/// Returns the path of the file that a link names, and downloads the file if necessary. Empty if there is no
/// file; the user knows the reason.
IString localFile(const IString& file, const char* usualExtension) {
    for (const wchar_t* scheme : {L"http://", L"https://", L"ftp://"}) {
        if (file.starts_with(scheme))
            return download(file, usualExtension);
    }
    return isOrdinaryFile(file) ? file : IString();
}

/// Returns the project's id. In the link it is either plain, or "a." and the Base64 of "<hub>#<project>".
std::optional<IString> projectOf(const LinkArguments& arguments) {
    const auto project = required(arguments, L"project", L"insert");
    if (!project || !project->starts_with(L"a."))
        return project;
    const QString id =
        QString::fromStdString(Ks::Uri::base64_decode(Ks::ToHString(project->substr(2)))).section('#', 1);
    if (!id.isEmpty())
        return id.toStdWString();
    appLog(LogType::error, "unexpected project argument in insert command");
    return {};
}

/// Whether the program itself uses this argument to control commands. Links must not set such arguments.
bool isReserved(const Ks::UniqueString* name) {
    using Context = CommandContext;
    const Ks::UniqueString* const own[] = {Context::pathArgumentName(),
                                           Context::lineageArgumentName(),
                                           Context::assetSessionArgumentName(),
                                           Context::documentSessionArgumentName(),
                                           Context::documentSessionArgumentClosing(),
                                           Context::waitContentArgumentName(),
                                           Context::assetTypeArgumentName(),
                                           Context::activateAssetNameArgumentName(),
                                           Context::activateAssetTypeArgumentName(),
                                           Context::activateAssetSubTypeArgumentName(),
                                           Context::trackAnalyticsOnlyName()};
    return std::ranges::count(own, name) > 0 || name->name() == "DashboardImportFile" ||
           name->name() == "projectId" || name->name().starts_with("Cyclon");
}

/// The id of the folder that the data panel shows; empty while the panel lists the projects.
IString currentBrowserFolder() {
    std::vector<Ks::HString> path;
    if (!Browser::get()->getcurrentPath(path) || path.empty())
        return {};
    std::erase(path.back(), '"');
    return Ks::ToIString(path.back());
}

}  // namespace

bool handleOpenCommand(const LinkArguments& arguments) {
    const auto named = required(arguments, L"file", L"open");
    const IString file = named ? localFile(*named, ".v3d") : IString();
    if (file.empty())
        return true;
    if (Ks::ExportedDistributedDesignFile(Ks::toPath(file)).isValid()) {
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(CommandContext::pathArgumentName(), file);
        CommandMgr::get()->executeCommand(L"OpenDocumentCommand", context);
        return true;
    }
    // If the file is open already, its design is shown.
    const bool isNew = !Ks::DocumentMgr::get()->document(file);
    OpenDocumentUtil::OpenDocumentParams params{
        .filePath = file, .displayName = partNameOf(arguments), .asTemplate = isNew};
    Ks::Status status;
    Ks::Document* const document = OpenDocumentCmd::OpenSingleFile(params, status);
    // A new design is marked as changed, so that the user is asked to save it.
    if (document && isNew)
        document->markDirty(true);
    tellFailure(status);
    return true;
}

bool handleInsertCommand(const LinkArguments& arguments) {
    const auto file = required(arguments, L"file", L"insert");
    if (!file)
        return true;
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    if (Ks::LinkUtility::isLineageURIOrVersionURI(*file)) {
        const auto project = projectOf(arguments);
        if (!project)
            return true;
        context.addArgument("DashboardImportFile", *file);
        context.addArgument("projectId", *project);
    } else if (isOrdinaryFile(*file)) {
        context.addArgument(CommandContext::pathArgumentName(), *file);
    } else {
        return true;
    }
    context.runAPIMode(true);
    for (const auto& [key, value] : arguments) {
        if (const auto* name = Ks::UniqueString::find(Ks::ToHString(key), true); name && !isReserved(name))
            context.addArgument(name, value);
    }
    if (!context.asset()) {
        MessageBox::warning(localizedString(
            "LinkNeedsDesign", "Open the design into which the link is to insert, then use the link again."));
        return true;
    }
    const auto inserted = Browser::get()->getFileById(Ks::ToHString(*file));
    if (!agrees(localizedString("LinkInsertTitle", "Insert a design?"),
                localizedString("LinkInsert", "A link asks Veltra to insert <b>%1%</b> into <b>%2%</b>.",
                                sanitizeName(inserted ? Ks::ToIString(inserted->name()) : *file),
                                Utils::shownName(context.asset()->document())),
                localizedString("LinkInsertButton", "Insert")))
        return true;
    tellFailure(CommandMgr::get()->executeCommand(L"VeltraImportCommand", context));
    return true;
}

bool handleOpenAssemblyCommand(const LinkArguments& arguments) {
    const auto named = required(arguments, L"file", L"open");
    if (!named || named->empty())
        return !named;
    const IString file = localFile(*named, ".v3z");
    if (file.empty())
        return true;
    // Checks and shows the name of the real file, since the path may be a symbolic link.
    std::error_code ignored;
    const fs::path real = fs::canonical(Ks::toPath(file), ignored);
    const IString name = sanitizeName(Ks::ToIString(real));
    if (const QString type = Ks::toQString(real.extension().string()).toLower();
        type != ".v3z" && type != ".v3d") {
        MessageBox::error(localizedString("LinkUploadRefused",
                                          "A link can upload designs and archives only, not %1%.", name));
        return false;
    }
    const auto hub = Browser::get()->currentTenant();
    if (!agrees(localizedString("LinkUploadTitle", "Upload a file?"),
                localizedString(
                    "LinkUpload",
                    "A link asks Veltra to upload <b>%1%</b> to <b>%2%</b>. You choose the folder next.",
                    name, sanitizeName(Ks::ToIString(hub ? hub->name() : ""))),
                localizedString("Continue", "Continue")))
        return true;

    const Ks::JSONNode files("[]");
    files.push_back(real.string());
    const Ks::NWReqInfo request("upload");
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("folder", currentBrowserFolder());
    context.addArgument("files", files.toIString());
    context.addArgument("append", L"true");
    context.addArgument("publicShare", L"true");
    context.addArgument("projectId", Ks::ToIString(Browser::get()->getLastUsedProjectId()));
    context.addArgument("CyclonReqInfoWorkflowId", Ks::ToIString(request.workflowId));
    context.addArgument("CyclonReqInfoRequestId", Ks::ToIString(request.requestId));
    context.addArgument("CyclonReqInfoUniqueId", Ks::ToIString(request.uniqueId));
    return CommandMgr::get()->executeCommand(L"UploadCommand", context).isOk();
}

}  // namespace Ku::Commands::Utils
