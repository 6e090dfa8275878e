#include "UI/Commands/Dashboard/DashboardUtils.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/VeltraTeamManager.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Documents/Save/ReadOnlyKinds.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands {

using Ks::appLog;
using Ks::HString;
using Ks::IString;
using Ks::LogType;

// ---- hubs and projects

namespace {

/// Returns the address that lists the user's hubs: at the gateway in front of the service, or at the service
/// itself. Empty when no service is configured.
HString hubsAddress(bool gateway) {
    const HString service = gateway ? Ks::VeltraTeamManager::gatewayAddress()
                                    : Ks::ToHString(Ks::CloudOptionGroup::get()->homePageURL());
    return service.empty() ? service : service + (gateway ? "login/v2/hubs" : "/api/hubs");
}

/// Logs only the response's code, since its headers contain the session.
void logMissingHubs(const Ks::HTTPResponse& response) {
    appLog(LogType::warning, "No User hub information found, response to huburl request: " +
                                 std::to_string(response.getCode()));
}

}  // namespace

std::vector<DashboardUtils::Hub> DashboardUtils::getUsersHubs() {
    const bool gateway = Ks::Utility::isVeltraTeamGatewayAPIsEnabled();
    const HString address = hubsAddress(gateway);
    if (!Ks::BaseAuth::isGlobalInstanceAuthenticated() || address.empty())
        return {};
    Ks::HTTPRequest request;
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setHeader("Accept", "application/json");
    request.setHeader("Content-Type", "application/json");
    request.setURL(std::string_view(address));
    request.setTimeout(60'000);
    const Ks::HTTPResponse response = Ks::HTTPClient().Execute(request);
    const Ks::JSONRef body = Ks::JSONNode(response.getData())["success"]["body"];
    if (!response.isSuccessful() || !body.isObject())
        return {};
    if (!body["objects"].isArray())
        logMissingHubs(response);

    std::vector<Hub> hubs;
    for (const Ks::JSONRef& hub : body["objects"].children()) {
        const Ks::JSONRef link = hub["links"]["link"];
        const HString url = (gateway ? link[0] : link)["href"].asHString();
        if (!url.empty() && hub["name"].isString())
            hubs.push_back({url, hub["name"].asHString(), hub["edition"].asHString(), hub["role"].asHString(),
                            hub["hubId"].asHString()});
        else if (hub.exists("links"))
            logMissingHubs(response);
    }
    return hubs;
}

void DashboardUtils::getFolderIdFromProject(const IString& json, HString& folderId, IString& projectId) {
    const Ks::JSONNode project(Ks::ToHString(json));
    project["id"].get(projectId);
    for (const Ks::JSONRef& folder : {project["fd"], project["rootFolder"]["fd"], project["folderId"]}) {
        if (folder.get(folderId))
            return;
    }
}

// ---- scripts and mail

void DashboardUtils::playTextScript(const HString& script) {
    HString lines;
    for (const char c : script + ';')
        lines += c == ';' ? "\r\n" : HString(1, c);
    // Other users of this machine have no access to temporary files, so they can't replace the commands.
    const Ks::TemporaryFile file("txt");
    if (Ks::FileUtil::writeFile(file.path(), lines).isError())
        return;
    auto* const transcripts = Ks::TranscriptMgr::get();
    if (transcripts->recording())
        transcripts->endRecording();
    Ks::Status status;
    transcripts->replay(file.path(), status);
}

void DashboardUtils::sendEmailViaDefaultApp(const IString& recipient, const IString& subject) {
    // A line break would start another mail header.
    const auto oneLine = [](const IString& text) {
        return Ks::toQString(text).remove('\r').remove('\n').toUtf8();
    };
    const QByteArray to = oneLine(recipient), about = oneLine(subject);
    const QByteArray link = "mailto:" + to.toPercentEncoding("@") + "?subject=" + about.toPercentEncoding();
    if (Ks::OS::platformShellOpen(Ks::ToIString(link.toStdString())))
        return;
    const auto file = Ks::OS::platformGetTemporaryDirectory() /
                      ("email_{" + Ks::UuidGenerator::generateRandomUuid() + "}.eml");
    const QByteArray message = "Content-Type: text;\nX-Unsent:1;\nTo:" + to + ";\nSubject:" + about + "\n";
    if (Ks::FileUtil::writeFile(file, message.toStdString()).isOk())
        Ks::OS::openFile(file);
}

// ---- texts

namespace {

struct PageText {
    const char* key;
    const char* english;
    const char* name = nullptr;
    const char* rebranded = "";
};

constexpr PageText pageTexts[] = {
#include "UI/Commands/Dashboard/DashboardTexts.inc"
};

bool debugLocalization = false;

}  // namespace

HString DashboardUtils::getDashboardLocalizeStrings() {
    const IString prefix = debugLocalization ? L"你好-" : L"";
    const IString product = Ks::ToIString(Ks::Services::ApplicationEditionService::get()->productName());
    Ks::JSONNode json;
    const Ks::JSONRef table = json["table"];
    for (const PageText& row : pageTexts) {
        IString text = worded(row.key, row.english, row.rebranded);
        // The pages fill in the placeholders of all other texts.
        if (row.key == std::string_view("ActivityFeedOffline"))
            text = withArguments(text, {product});
        table[row.name ? row.name : row.english] = prefix + text;
    }
    json["lang"] = Ks::BootstrapOptionGroup::get()->userLanguage();
    return json.stringify();
}

void DashboardUtils::setDebugLocalization(bool on) {
    debugLocalization = on;
}

static const Ks::TextCommandFunction debugLocalizationCommand(
    "Dashboard", "DebugLocalization", "Show or hide debugging prefix on localized dashboard strings", "<0|1>",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        if (parameters[0] != L"0" && parameters[0] != L"1")
            return {1, L"Insert 0 or 1"};
        const bool on = parameters[0] == L"1";
        DashboardUtils::setDebugLocalization(on);
        return {0, on ? L"DebugLocalization on" : L"DebugLocalization off"};
    });

// ---- saving

namespace {

using Utils::DocumentUtils;
using Save = std::function<bool(Ks::Document*, const DocumentUtils::FolderPointer&, Ks::Status&)>;

/// Records a command that saves the same item, since a replay can't use the data panel.
void record(Ks::Document& saved, bool hasAsked) {
    using Args = CyclonNewItemCmdDef;
    std::vector<std::pair<const Ks::UniqueString*, CommandContext::Argument>> arguments{
        {Args::saveExisting(), std::int64_t(1)},
        {Args::isSaveAs(), std::int64_t(1)},
        {Args::itemName(), saved.documentName()},
        {Args::parentFolder(), saved.parentFolderUrn()}};
    if (hasAsked)
        arguments.emplace_back(Utils::argumentName("ConfigSaveState"),
                               Utils::answerAboutConfigurations(&saved, true));
    IString line = L"Commands.Start CyclonNewItemCommand";
    for (const auto& [name, value] : arguments)
        line +=
            L" " + Ks::ToIString(name->name()) + L" " + Ks::Strings::quote(CommandTranscript::typed(value));
    CommandTranscript::write(line);
}

bool saveCurrent(const HString& folderId, const Save& save) {
    DocumentUtils::FolderPointer folder;
    Ks::Status status = Ks::CloudBrowser::Browser::get()->getFolderById(folderId, folder);
    const DocumentSession* const session = SessionMgr::get()->currentDocumentSession();
    // The reference keeps the document alive even if its tab is closed while a question is open.
    const Ks::StrongRef<Ks::Document> document = session ? session->document() : nullptr;
    if (status.isOk() && !document)
        status.addError(localizedString("DataPanel_NothingToSave", "Open the design that you want to save."));
    const bool asks = document && Utils::asksAboutConfigurations(document.get());
    if (status.isOk() && save(document.get(), folder, status) && status.isOk()) {
        record(*document, asks);
        DataPanel::updateItemsInsideCurrentFolder(folder->mergedProjectJson().toIString());
        return true;
    }
    if (status.isError() && !status.reported())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
    return false;
}

}  // namespace

bool DashboardUtils::SaveCurrentDocument(const HString& name, const HString& folderId) {
    return saveCurrent(folderId, [&](Ks::Document* document, const auto&, Ks::Status& status) {
        // A new design is saved to the chosen folder without asking for a place again.
        const DocumentUtils::SaveOptions options{.description = DocumentUtils::defaultDescription,
                                                 .fileName = Ks::ToIString(name),
                                                 .parentFolder = folderId,
                                                 .dialogs = document->isOnDisk()};
        return DocumentUtils::saveDocument(document, status, options) == Ks::IDocMgmtHandler::done;
    });
}

bool DashboardUtils::CanSaveCurrentDocumentAs() {
    const DocumentSession* const session = SessionMgr::get()->currentDocumentSession();
    Ks::Status told;
    return session && CyclonSaveCmd::canSaveAs(session->document(), told);
}

bool DashboardUtils::SaveCurrentDocumentAs(const HString& name, const HString& description,
                                           const HString& folderId) {
    return saveCurrent(folderId, [&](Ks::Document* document, const auto& folder, Ks::Status& status) {
        if (!CyclonSaveCmd::canSaveAs(document, status) || !CyclonSaveCmd::maySaveComponents(document))
            return false;
        const ReadOnlyKinds readOnly(document);
        readOnly.set(false);
        const bool saved = DocumentUtils::saveDocumentAs({.document = document,
                                                          .name = Ks::ToIString(name),
                                                          .folder = folder,
                                                          .description = Ks::ToIString(description)},
                                                         status);
        if (!saved)
            readOnly.set(true);
        return saved;
    });
}

}  // namespace Ku::Commands
