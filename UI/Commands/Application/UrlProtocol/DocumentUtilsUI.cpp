#include "UI/Commands/Application/UrlProtocol/DocumentUtilsUI.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/TeamSite.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/NotificationMsgBoard.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QTimer>

namespace Ku::Commands::Utils {

namespace {

using Ks::appLog;
using Ks::IString;
using Ks::LogType;
using Ks::CloudBrowser::Browser;
using Ks::Strings::sanitizeName;
using namespace std::chrono_literals;

struct Link {
    explicit Link(const IString& url, IString query);
    IString operator[](const IString& key) const {
        const auto found = arguments.find(key);
        return found != arguments.end() ? found->second : IString();
    }

    /// The link without secrets, for logs and messages.
    IString shown;
    IString text, command, hubUrl, lineageUrn;
    /// The id of the version that was shared.
    Ks::HString sharedUrn;
    LinkArguments arguments;
    bool hasHost = false;
};

/// Removes the user's mail address, and the signature and password that the address of a download may
/// contain.
IString withoutSecrets(const IString& url) {
    static const QRegularExpression email("userEmail=[^&]*"),
        signature(R"((file=(?:https?|ftp)[^&]*?)(?:\?|%3[Ff])[^&]*)"),
        account(R"((file=(?:https?|ftp)(?:://|%3[Aa]%2[Ff]%2[Ff]))[^&]*(?:@|%40))");
    return Ks::toQString(url)
        .replace(email, "userEmail=***")
        .replace(signature, "\\1")
        .replace(account, "\\1")
        .simplified()
        .toStdWString();
}

Link::Link(const IString& url, IString query) : shown(withoutSecrets(url)), text(url) {
    constexpr std::wstring_view host = L"host/?";
    if ((hasHost = query.starts_with(host)))
        query.erase(0, host.size());
    if (query.ends_with(L'/'))
        query.pop_back();
    for (const QString& field : Ks::toQString(query).split('&')) {
        const IString key = field.section('=', 0, 0).toStdWString();
        const Ks::HString raw = field.section('=', 1, 1).toStdString();
        const IString value = QString::fromStdString(Ks::Uri::UriDecode(raw)).toStdWString();
        if (key == L"command")
            command = value;
        else
            arguments[key] = value;
        if (key == L"hub" || key == L"hubUrl")
            hubUrl = value;
        else if (key == L"lineageUrn" || (key == L"file" && Ks::LinkUtility::isLineageURIOrVersionURI(value)))
            lineageUrn = value;
        else if (key == L"urn")
            sharedUrn = Ks::Uri::base64_decode(raw);
    }
}

bool isLeaving() {
    return Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit) ||
           Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing);
}

/// Whether the user is moving the view at the moment.
bool isDragging() {
    const AssetSession* const design = SessionMgr::get()->activeAssetSession();
    return design && design->currentInteraction() != 0;
}

void comeToFront() {
    if (auto* const window = qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()))) {
        window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
        window->raise();
        window->activateWindow();
    }
}

/// Calls `work` with true as soon as `isReady` returns true, or with false after the time limit. Always
/// returns before `work` is called.
void when(std::function<bool()> isReady, std::chrono::seconds limit, std::function<void(bool isReady)> work) {
    // The timers are deleted with the add-in, since they call its code.
    static QObject owner;
    auto* const timer = new QTimer(&owner);
    timer->callOnTimeout([=, deadline = QDeadlineTimer(limit)] {
        const bool ready = isReady();
        timer->setInterval(200ms);
        if (!ready && !deadline.hasExpired())
            return;
        timer->stop();
        // Run as a task, so that it doesn't start during long work.
        Ks::Application::get()->tasks()->add([work, ready] { work(ready); }, "Ku::EditFileFromUrlTask");
        timer->deleteLater();
    });
    timer->start(0);
}

Ks::Status runCommand(const wchar_t* id, const LinkArguments& arguments = {}) {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    for (const auto& [name, value] : arguments)
        context.addArgument(Ks::UniqueString::find(Ks::ToHString(name), true), value);
    return CommandMgr::get()->executeCommand(id, context);
}

bool confirm(const IString& text) {
    MessageBox box;
    box.text(text);
    const int ok = box.addButton(MessageBox::ok, true);
    box.addButton(MessageBox::cancel);
    return box.show() == ok;
}

/// Returns a name from a link for a message. It is cut to one short line, since whoever has made the link
/// could otherwise write an advice of his own.
IString shownName(const IString& given) {
    constexpr int longest = 100;
    return sanitizeName(Ks::toQString(given).simplified().left(longest).toStdWString());
}

/// If the design can't be opened, tells the user why, and what helps. Returns whether that is so.
bool refuseMissing(const Link& link) {
    if (!Ks::DesignStates::get()->ask(Ks::ToHString(link.lineageUrn)).isMissing())
        return false;
    runCommand(L"CyclonOpenAttachmentCommand",
               {{L"fileUri", link.lineageUrn}, {L"documentName", link[L"documentName"]}});
    return true;
}

/// The data panel is only available beside a design, so one is created or activated first.
void showInDataPanel(const Link& link) {
    if (const auto sessions = SessionMgr::documentSessions(); sessions.empty())
        NewDocumentCmd::executeCreateNewDocumentTask({.inMainQueue = false, .defaultWithoutPrompt = true});
    else if (HomeTabSelectionUtility::isHomeTabShown())
        CommandTranscript::activate(*sessions.front());
    const Ks::JSONNode item;
    item["lineageUrn"] = link.lineageUrn;
    for (const char* key : {"time", "historyChangeId"}) {
        if (link.arguments.contains(Ks::ToIString(key)))
            item[key] = link[Ks::ToIString(key)];
    }
    when([] { return SessionMgr::get()->activeAssetSession() && !HomeTabSelectionUtility::isHomeTabShown(); },
         60s,
         [json = item.stringify()](bool isReady) {
             if (isReady)
                 DataPanel::openAndSend("OpenRelatedItem", json);
             else
                 appLog(
                     LogType::warning,
                     "DocumentUtilsUI: OpenRelatedItem idle task timed out waiting for dashboard to load.");
         });
}

void offerOtherHub(const Link& link, const IString& name) {
    // Anybody can make a link. So only addresses of the service can be clicked, and are called hubs.
    if (link.lineageUrn.empty() || !Ks::TeamSite::isOwn(Ks::ToHString(link.hubUrl))) {
        const IString text =
            localizedString("AppUserHubInvalidFileLink1",
                            "Cannot open <b>%1%</b> because the url <a href=\"%2%\">%2%</a> is invalid.",
                            name, sanitizeName(link.shown));
        static const QRegularExpression anchor("</?a\\b[^>]*>");
        MessageBox::error(Ks::toQString(text).remove(anchor).toStdWString(),
                          localizedString("InvalidUrlErr", "Invalid url"));
        return appLog(LogType::warning, L"[sendOpenEventToDashboard] lineageUrn: " +
                                            withoutSecrets(link.lineageUrn + L", hubUrl: " + link.hubUrl));
    }
    const auto hubs = Browser::get()->getTenants();
    for (const auto& hub : hubs) {
        if (!Ks::Strings::equalIgnoringCase(Ks::ToIString(hub->hubUrl()), link.hubUrl))
            continue;
        if (refuseMissing(link))
            return;
        if (confirm(localizedString(
                "AppUserHubInconsistMsg",
                "To continue opening %1%, you must activate %2% hub and close all currently open "
                "documents.\n\nWould you like to continue?",
                name, sanitizeName(Ks::ToIString(hub->name())))))
            runCommand(L"UserHubsCommand",
                       {{L"hub", Ks::ToIString(hub->hubUrl())}, {L"fileUrl2Open", link.text}});
        return;
    }
    MessageBox::error(
        localizedString(
            "AppUserHubInvalidFileLink2",
            "Cannot open <b>%1%</b> because you do not have access to the hub where it is saved.<br/><br/>"
            "Contact the hub administrator to request access to <a href=\"%2%\">%2%</a>",
            name, sanitizeName(link.hubUrl)),
        localizedString("HubAccessErr", "Hub access"));
    appLog(LogType::warning,
           "[sendOpenEventToDashboard] Number of hubs with this user: " + std::to_string(hubs.count()));
}

/// Shows a design in the data panel. If it belongs to another account or hub, first asks the user whether to
/// switch.
bool sendOpenEventToDashboard(const Link& link) {
    appLog(LogType::information, "sendOpenEventToDashboard");
    if (isDragging())
        return false;
    const IString name = shownName(link[L"documentName"]), wantedUser = link[L"userEmail"];
    IString user;
    Ks::BaseAuth::globalInstance()->getEmail(user);
    // Anything else would be a text by whoever has made the link.
    static const QRegularExpression address(R"(^[^\s<>()]+@[^\s<>()]+$)");
    if (address.match(Ks::toQString(wantedUser)).hasMatch() &&
        !Ks::Strings::equalIgnoringCase(wantedUser, user)) {
        if (!confirm(localizedString(
                "AppSignInInconsistMsg",
                "To continue opening %1%, you must sign out of your current account and sign in as "
                "%2% \n\nWould you like to save your work and sign out?",
                name, shownName(wantedUser))))
            return true;
        runCommand(L"LoquoLogoutCommand");
        return false;
    }
    const auto hub = Browser::get()->currentTenant();
    if (hub && !link.hubUrl.empty() && !link.lineageUrn.empty() &&
        Ks::toQString(hub->hubUrl()).contains(Ks::toQString(link.hubUrl), Qt::CaseInsensitive)) {
        // The data panel would need a new design beside it, only to tell that this one is missing.
        if (!refuseMissing(link))
            showInDataPanel(link);
    } else {
        offerOtherHub(link, name);
    }
    return true;
}

/// Whether the user can open the shared design itself instead of a copy. He needs access to its project, and
/// the shared version must not refer to other designs.
bool isOriginalFile(const Ks::HString& versionUrn) {
    return Ks::Store::isVersionId(versionUrn) && Browser::get()->isOnline() &&
           Browser::get()->getFileById(Ks::Store::lineageOfVersion(versionUrn)) &&
           Ks::LocalService::get()->references(versionUrn).empty();
}

bool openOriginalFile(const Ks::HString& versionUrn) {
    if (runCommand(L"CyclonOpenAttachmentCommand",
                   {{L"fileUri", Ks::ToIString(Ks::Store::lineageOfVersion(versionUrn))}})
            .isError())
        return false;
    NotificationMsgBoard::get()->displayNotification(
        {}, localizedString("OpeningOriginalFileTitle", "Original File"), {},
        localizedString("OpeningOriginalFileMsg",
                        "This is the original file and not a copy of a shared file"));
    return true;
}

void track(const Link& link) {
    Ks::Analytics::Report report(L"DocumentUtils::openFromNimbo", {}, L"ProtocolHandler", L"ProtocolDetails");
    report.addAttribute(L"Url", link[L"userEmail"].empty() ? link.shown : L"Url empty due to email content");
    report.addAttribute(L"HostIncluded", link.hasHost ? L"1" : L"0");
    AnalyticsMgr::get()->track(report);
}

}  // namespace

bool DocumentUtilsUI::openFromNimbo(const IString& url) {
    // A hub without projects is no reason to refuse, since the link may lead to another hub.
    if (url.empty() || !Ks::BaseAuth::isGlobalInstanceAuthenticated() || !Browser::get()->currentTenant())
        return false;
    if (isLeaving())
        return true;
    comeToFront();
    if (url.starts_with(L"urn:")) {
        // The command downloads a design that isn't in the cache, and tells the user if that fails.
        if (Ks::LinkUtility::isLineageURIOrVersionURI(url))
            runCommand(L"CyclonOpenAttachmentCommand", {{L"fileUri", url}});
        return true;
    }
    appLog(LogType::information, L"[openFromNimbo] url received: " + withoutSecrets(url));
    const std::size_t scheme = url.find(L"://");
    if (scheme == url.npos)
        return false;
    Link link(url, url.substr(scheme + 3));
    track(link);
    const IString& command = link.command;
    if (command.empty() || (command == L"open" && !link.lineageUrn.empty()))
        return sendOpenEventToDashboard(link);
    if (url.starts_with(L"veltra://"))
        link.arguments[L"veltra_protocol"] = L"yes";
    if ((command == L"open" || command == L"openAssembly") && isOriginalFile(link.sharedUrn))
        return openOriginalFile(link.sharedUrn);
    if (command == L"open" || command == L"openInternalComponent")
        return handleOpenCommand(link.arguments);
    if (command == L"insert")
        return handleInsertCommand(link.arguments);
    if (command == L"openAssembly" || command == L"openInternalComponentAssembly")
        return handleOpenAssemblyCommand(link.arguments);
    appLog(LogType::warning, L"unsupported command " + link.shown);
    return true;
}

namespace {

bool isSigningOut() {
    return Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut);
}

bool canEditFile() {
    const bool isStarting =
        Ks::BaseAuth::globalInstance()->isLoggingIn() ||
        (Ks::BaseAuth::isGlobalInstanceAuthenticated() && !Browser::get()->currentTenant());
    return !isStarting && !isDragging() && !DialogScript::get()->current() && !OpenDocumentUtil::isOpening();
}

void editFileFromUrl(const IString& url) {
    if (url.starts_with(L'/')) {
        comeToFront();
        runCommand(L"OpenDocumentCommand",
                   {{Ks::ToIString(CommandContext::pathArgumentName()->name()), url}});
    } else if (!Ks::BaseAuth::isGlobalInstanceAuthenticated()) {
        MessageBox::warning(localizedString("LinkNeedsSignIn", "Sign in, then use the link again."));
    } else if (!Browser::get()->currentTenant()) {
        MessageBox::warning(
            localizedString("LinkNeedsTeam", "The link can't be opened, because you are in no team."));
    } else if (!DocumentUtilsUI::openFromNimbo(url) && isSigningOut()) {
        // The user is switching to another account. After the new sign-in, the link is opened again.
        when([] { return !isSigningOut() && Ks::BaseAuth::isGlobalInstanceAuthenticated() && canEditFile(); },
             10min,
             [url](bool isReady) {
                 if (isReady && !isLeaving())
                     editFileFromUrl(url);
             });
    }
}

/// Opens links and files from the program's command line, and links for which the user has switched to
/// another team.
struct EditFileFromUrlCmdDef : SimpleCommand {
    EditFileFromUrlCmdDef()
        : SimpleCommand({.id = "EditFileFromUrlCommand",
                         .name = localizedString("EditFileFromUrlCommand", "Open Link"),
                         .scriptable = false,
                         .undisturbing = true,
                         .applies = [] { return !isLeaving() && !isAskingBeforeExit(); },
                         .run =
                             [](const CommandContext& context) {
                                 queueEditFileFromUrlTask(context.argumentAsString("url"));
                             }}) {}
};
KU_ADDIN_MEMBER(EditFileFromUrlCmdDef);

const Ks::TextCommandFunction openLink{
    "Document", "OpenLink", "Handles a link as if it came from another program.", "Document.OpenLink <link>",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        return DocumentUtilsUI::openFromNimbo(parameters[0])
                   ? Ks::TextCommandResult()
                   : Ks::TextCommandResult(1, L"The link was refused.");
    }};

}  // namespace
}  // namespace Ku::Commands::Utils

void Ku::queueEditFileFromUrlTask(const Ks::IString& url) {
    using namespace Commands::Utils;
    if (url.empty())
        return;
    when(canEditFile, 2min, [url](bool) {
        // Waits again if an earlier link has opened a question or is still opening its design, or if the user
        // has begun to move the view.
        if (DialogScript::get()->current() || OpenDocumentUtil::isOpening() || isDragging())
            queueEditFileFromUrlTask(url);
        else if (!isLeaving())
            editFileFromUrl(url);
    });
}
