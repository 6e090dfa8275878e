/*
 * Guides a user through the team pages and turns the addresses they lead to into a result. start
 * builds the page's address, or keeps that of an invitation, and opens the window. From then on
 * urlChanged may reload an address with a theme, or else records it and hands own addresses to the
 * handler for new or old users. These read actions, events and sign-in pages from the address,
 * store the team and close the window. loadFinished decides by the last recorded address whether
 * the page or an error page is shown.
 */
#include "UI/Commands/Cloud/Teams/Picker/TeamPickerWebController.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/TeamSite.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Commands/Cloud/Teams/TeamHubService.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QUrlQuery>

namespace Ku {

using Commands::Resources;
using Ks::HString;
using Ks::toQString;
using Ks::CloudBrowser::Browser;

namespace {

const char* getWorkflowTypeString(TeamWorkflow type) {
    // Indexed by the value of TeamWorkflow, so the order must follow the enum. The names go to the
    // page as `workflow` and also serve as the analytics name.
    static constexpr const char* names[] = {"new_user_to_team",
                                            "old_user_to_team",
                                            "transfer_project",
                                            "join_team",
                                            "old_user_to_team_from_invite",
                                            "personal_hub_retirement"};
    return names[int(type)];
}

QString themeName() {
    return toQString(Ks::ThemeUtility::getThemeName(Ks::BootstrapOptionGroup::get()->theme()));
}

HString addressOf(const Ks::Resource* page) {
    return QUrl::fromLocalFile(QString::fromStdString(page->localPath().string())).toEncoded().toStdString();
}

/// Decodes a value of the query. Pages encode blanks as "+".
QString valueOf(const QUrlQuery& query, const char* name) {
    // Blanks are restored before decoding, so that an encoded plus survives: "My+Team%2B1" becomes
    // "My%20Team%2B1" and then "My Team+1".
    return QUrl::fromPercentEncoding(
        query.queryItemValue(name, QUrl::FullyEncoded).replace('+', "%20").toUtf8());
}

HString hubIdOf(const QUrl& url) {
    // Cuts off the length of the domain without comparing the text, so the host must end with it.
    // Callers check isOwn first.
    return url.host().chopped(qsizetype(std::strlen(Ks::TeamSite::domain))).toStdString();
}

bool isAllowedUrl(const HString& address) {
    // An empty address is allowed because loadFinished can come before any address has been
    // recorded.
    return address.empty() || Ks::TeamSite::isOwn(address);
}

bool isSignInPage(const QUrl& url) {
    static const QRegularExpression path("^/Authentication/(LogOn|Landing)$",
                                         QRegularExpression::CaseInsensitiveOption);
    return url.hasQuery() && path.match(url.path()).hasMatch();
}

}  // namespace

TeamPickerWebController::TeamPickerWebController(TeamWorkflow workflowType, const char* javaScriptObjectId)
    : IJavaScriptHandler(Ks::UniqueString::find(javaScriptObjectId)),
      OnboardingWebController(Ks::ToIString(HString(getWorkflowTypeString(workflowType))),
                              Ks::UniqueString::find(javaScriptObjectId)),
      workflowType(workflowType) {
    errorPageUrl_ = addressOf(Resources::TeamPickerErrorPage());
    loadingPageUrl_ = addressOf(Resources::TeamPickerLoadingPage());
    // A new user has no team to return to, so closing the page means signing out.
    if (workflowType == TeamWorkflow::newUserToTeam)
        exitText_ = Commands::localizedString("LoquoLogoutCommand", "Sign Out");
    on("getLocalizeStringsForErrorPage", this, &TeamPickerWebController::getLocalizeStringsForErrorPage);
    on("retryForErrorPage", [this] {
        report(L"CallFromLocalErrorPage", {{L"EventId", L"retryForErrorPage"}});
        // Retry counts as a new load: the time starts again and may be reported once more.
        mainPageTimer_.restart();
        mainPageLoadTimeSent_ = false;
        loadMainPage();
    });
    on("ExitForErrorPage", [this] {
        report(L"CallFromLocalErrorPage", {{L"EventId", L"ExitForErrorPage"}});
        closeAndNotifyHubReady();
    });
}

// ---- the start

bool TeamPickerWebController::bypassHubInviteEmail(const HString& hubId, const HString& hubUrl) {
    // Must be called before start, which keeps pageUrl_ if an invited hub is set. An address
    // outside the team site or of another hub returns false and changes nothing.
    if (!Ks::TeamSite::isOwn(hubUrl) || hubIdOf(QUrl(toQString(hubUrl))) != hubId)
        return false;
    invitedHubId_ = hubId;
    pageUrl_ = "https://" + hubId + Ks::TeamSite::domain;
    loadingPageUrl_ = addressOf(Resources::TeamPickerJoinInviteLoadingPage());
    return true;
}

void TeamPickerWebController::start(bool useDefaultSize) {
    report(L"LoadWebWizard");
    if (invitedHubId_.empty()) {
        pageUrl_ = buildPageUrl(useDefaultSize);
        log("setMainPageUrl: " + pageUrl_);
    }
    // Here the page is opened through the system instead of a window, so the controller has no
    // page to observe and closes at once.
    if (Ks::Utility::isAppStreamMachine()) {
        Ks::OS::platformShellOpen(Ks::ToIString(pageUrl_));
        return close();
    }
    load({useDefaultSize ? 840 : 640, 630});
    showViewer();
}

HString TeamPickerWebController::buildPageUrl(bool useDefaultSize) const {
    QUrlQuery query{{"workflow", getWorkflowTypeString(workflowType)},
                    {"source", "desktop"},
                    {"newTeamSwitcher", "true"},
                    {"appVersion", toQString(Ks::SoftwareVersion::currentSoftwareVersion())}};
    if (!useDefaultSize)
        query.addQueryItem("border", "false");
    if (const auto locale = Ks::BootstrapOptionGroup::get()->userLanguageToServiceLocale("VeltraTeam");
        !locale.empty())
        query.addQueryItem("locale", toQString(locale));
    query.addQueryItem("theme", themeName());
    QUrl url(workflowType == TeamWorkflow::personalHubRetirement ? Ks::TeamSite::personalHubRetirementUrl
                                                                 : Ks::TeamSite::teamPickerUrl);
    url.setQuery(query);
    return url.toEncoded().toStdString();
}

Ks::JSONNode TeamPickerWebController::getLocalizeStringsForErrorPage() const {
    const Ks::JSONNode json =
        textTable({{"Retry", "Retry"},
                   {"TeamPicker_ErrorTitle", "Unable to load data"},
                   {"TeamPicker_ErrorMessage", "We can't seem to connect to the server. Please try again."}});
    // Added separately, because this text takes the support address as an argument, while
    // textTable takes plain pairs.
    json["table"]["TeamPicker_ForumHelp"] = Commands::localizedString(
        "TeamPicker_ForumHelp", "If the problem persists, <a href = \"%1%\">contact customer support</a>.",
        Ks::ApplicationOptions::tryGet(L"supportUrl"));
    return json;
}

// ---- loading

void TeamPickerWebController::didReceiveResponse(int code) {
    // Only logs. Any 2xx code passes, such as 204 / 100 = 2, and so does the redirect 302. Whether
    // an error page is shown is left to loadFinished.
    if (code / 100 != 2 && code != 302)
        log("Failed in didReceiveResponse, status code: " + std::to_string(code) +
            " current Url: " + bare(lastUrl_));
}

void TeamPickerWebController::loadStarted() {
    log("loadStarted: " + bare(lastUrl_));
}

void TeamPickerWebController::loadFinished(bool ok) {
    const HString page = bare(lastUrl_);
    log("loadFinished: " + page);
    if (isClosed())
        return;
    // The exchange comes last, so another page doesn't use up the flag, and the main page's time
    // is reported once per attempt.
    if (ok && page == bare(pageUrl_) && !std::exchange(mainPageLoadTimeSent_, true))
        reportDuration(L"MainPageLoadingTime", mainPageTimer_);
    // A page that has loaded well is still replaced if its address lies outside the team site.
    if (ok && !isAllowedUrl(lastUrl_))
        loadLocalErrorPage(L"NotAllowedUrl", "Failed in loadFinished, not allowed url: " + page);
    else if (!ok)
        loadLocalErrorPage(L"FailedToLoadUrl", "Failed in loadFinished: " + page);
    else
        showBrowser();
}

bool TeamPickerWebController::linkClicked(const Ks::IString& link) {
    const HString address = Ks::TeamSite::publicAddress(Ks::ToHString(link));
    const QUrl url(toQString(address));
    report(L"ClickUrl", {{L"ClickUrl", Ks::ToIString(bare(address))}});
    if (Ks::TeamSite::isOwn(address)) {
        // An own link without an event opens outside the window, except one to /teampicker, for
        // which false is returned and nothing is opened. A link with an event is treated like a
        // navigation.
        if (!QUrlQuery(url).hasQueryItem("vt.event_id"))
            return !url.path().contains("/teampicker") && Ks::OS::platformShellOpen(Ks::ToIString(address));
        urlChanged(link);
    } else if (url.scheme() == "https" || url.scheme() == "http") {
        Ks::OS::platformShellOpen(link);
    }
    return true;
}

/// If the address of a hub's page names no theme, loads the page again with the user's theme.
bool TeamPickerWebController::tryReinjectThemeAfterRedirect(const QUrl& url) {
    const QString host = url.host(), path = url.path();
    QUrlQuery query(url);
    const bool isSigningIn = host.contains("signin") || host.contains("idp.auth") ||
                             path.contains("/oauth") || path.contains("/Authentication/") ||
                             path.contains("/logout");
    // An address that already has a theme ends here, so the reload below can't repeat itself
    // endlessly. Sign-in and sign-out pages keep their address as it is.
    if (isSigningIn || !path.contains("/g/") || !query.queryItemValue("theme").isEmpty() || !webBrowser())
        return false;
    // An empty theme, as in "?theme=", also gets this far and would otherwise remain beside the
    // new one.
    query.removeAllQueryItems("theme");
    query.addQueryItem("theme", themeName());
    QUrl themed(url);
    themed.setQuery(query);
    log("tryReinjectThemeAfterRedirect: Injecting theme='" + themeName().toStdString() +
        "', urlBefore=" + bare(url.toEncoded().toStdString()));
    loadSigned(themed.toEncoded().toStdString());
    return true;
}

// ---- events of the page

void TeamPickerWebController::urlChanged(const Ks::IString& changed) {
    const HString address = Ks::TeamSite::publicAddress(Ks::ToHString(changed));
    log("urlChanged: " + bare(address));
    const QUrl url(toQString(address));
    const bool isOwn = Ks::TeamSite::isOwn(address);
    // An address that is reloaded with a theme is neither recorded nor handled here; that is left
    // to the themed one.
    if (isClosed() || (isOwn && tryReinjectThemeAfterRedirect(url)))
        return;
    // Foreign addresses are recorded too, so that loadFinished can reject them.
    lastUrl_ = address;
    if (isOwn)
        workflowType == TeamWorkflow::newUserToTeam ? handleNewUserUrl(url) : handleOldUserUrl(url);
}

void TeamPickerWebController::handleNewUserUrl(const QUrl& url) {
    const QUrlQuery query(url);
    const QString action = valueOf(query, "vt.action").toLower();
    if (action == "createteam" || action == "jointeam") {
        report(valueOf(query, "vt.action").toStdWString());
        const HString team =
            Ks::JSONNode(valueOf(query, "vt.action.data").toStdString())["targeturl"].asHString();
        // The window closes whether or not the target is accepted; a foreign one just isn't
        // stored.
        if (Ks::TeamSite::isOwn(team))
            newTeamUrl_ = team;
        close();
    } else if (action == "signout") {
        close();
    } else if (isSignInPage(url)) {
        // Reaching the sign-in page is treated as a sign-out.
        report(L"SignOut");
        close();
    }
}

void TeamPickerWebController::handleOldUserUrl(const QUrl& url) {
    const HString hubId = hubIdOf(url);
    const bool followedInvitation = hubId == invitedHubId_ && url.path() == "/g/";
    // A joined hub counts only if the browser already knows it as a tenant; otherwise this address
    // doesn't end the workflow.
    const bool joined = workflowType == TeamWorkflow::joinTeam && url.path() == "/g/all_projects" &&
                        Browser::get()->getTenantByHubId(hubId);
    if (followedInvitation || joined)
        endWithTeam(hubId);
    else if (!handleEventId(QUrlQuery(url)) && isSignInPage(url))
        closeAndNotifyHubReady();
}

bool TeamPickerWebController::handleEventId(const QUrlQuery& query) {
    static const QStringList withoutTeam{"remind_me", "close", "close_with_error"};
    static const QStringList withTeam{"create_team", "join_team", "project_transfer",
                                      "personal_hub_retirement"};
    // Returning false for a query without an event lets the caller check for the sign-in page.
    if (!query.hasQueryItem("vt.event_id"))
        return false;
    const QString event = valueOf(query, "vt.event_id");
    std::map<Ks::IString, Ks::IString> variables{{L"EventId", event.toStdWString()}};
    // Only parameters that begin with "vt." are reported, so others such as a theme are left out.
    for (const auto& [name, value] : query.queryItems(QUrl::FullyDecoded)) {
        if (name.startsWith("vt."))
            variables.emplace(name.toStdWString(), value.toStdWString());
    }
    report(L"EventFromWebPage", variables);
    if (withoutTeam.contains(event)) {
        closeAndNotifyHubReady();
    } else if (withTeam.contains(event)) {
        // Set before endWithTeam, whose callback may read it. Anything but exactly "true" counts
        // as no transfer.
        hasProjectTransfer_ = query.queryItemValue("vt.has_project_transfer") == "true";
        endWithTeam(valueOf(query, "vt.team_id").toStdString());
    }
    // An unknown event is reported but doesn't close the window, so it yields false.
    return isClosed();
}

void TeamPickerWebController::endWithTeam(const HString& hubId) {
    // The id is stored and the window closed before onExitWizard runs, so the callback finds the
    // final state. With an empty id or no callback, the recommended hubs aren't requested either.
    newTeamId_ = hubId;
    closeAndNotifyHubReady();
    if (hubId.empty() || !onExitWizard)
        return;
    onExitWizard();
    TeamHubService::get()->getRecommendedHubsAsync(
        HString("TeamPickerWebControllerUrlChanged::") +
        (workflowType == TeamWorkflow::joinTeam ? "JoinTeam" : "OldUserToTeamFromInvite"));
}

void TeamPickerWebController::closeAndNotifyHubReady() {
    close();
    // During the sign-in, when the page fills the main window, the session manager fires `hubReady`. A user
    // with a personal hub that isn't read-only had a ready hub before, so no event is needed.
    if (const auto personal = Browser::get()->getPersonalHub();
        fillParent || (personal && !personal->isReadOnly()))
        return;
    // Reached only by a dialog whose user has no personal hub or a read-only one. The retirement
    // notice is removed before listeners hear that a hub is ready.
    Ks::NotificationStore::get()->deleteNotification(TeamPickerMgr::retirementNoticeId);
    Ks::CloudFileStoreEvent event(Browser::get()->currentRegionId());
    Ks::CloudFileStoreEventSource::get()->fireHubReady(event);
}

}  // namespace Ku
