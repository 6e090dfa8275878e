#pragma once

#include "UI/Commands/Cloud/Teams/Picker/OnboardingWebController.h"

class QUrl;
class QUrlQuery;

namespace Ku {

enum class TeamWorkflow {
    newUserToTeam = 0,
    oldUserToTeam = 1,
    transferProject = 2,
    joinTeam = 3,
    oldUserToTeamFromInvite = 4,
    personalHubRetirement = 5
};

/// Drives the team picker, a page of the team site. The page tells what the user did by the addresses that it
/// goes to; only those of the team site are obeyed. The messages are those of the local error page.
class TeamPickerWebController : public IJavaScriptHandler, public OnboardingWebController {
public:
    TeamPickerWebController(TeamWorkflow workflowType, const char* javaScriptObjectId);

    /// Has the invitation flow go straight to this hub. False when the address is not that of the hub.
    bool bypassHubInviteEmail(const Ks::HString& hubId, const Ks::HString& hubUrl);
    /// Loads the page and shows it.
    void start(bool useDefaultSize = true);

    /// What a new user has chosen.
    const Ks::HString& newTeamUrl() const { return newTeamUrl_; }
    /// What anybody else has chosen.
    const Ks::HString& newTeamId() const { return newTeamId_; }
    bool hasProjectTransfer() const { return hasProjectTransfer_; }

    void urlChanged(const Ks::IString& address) override;
    bool linkClicked(const Ks::IString& address) override;

    const TeamWorkflow workflowType;
    /// Called when the flow has ended with `newTeamId`, inside a callback of the browser.
    std::function<void()> onExitWizard;

private:
    void didReceiveResponse(int code) override;
    void loadStarted() override;
    void loadFinished(bool ok) override;

    Ks::HString buildPageUrl(bool useDefaultSize) const;
    Ks::JSONNode getLocalizeStringsForErrorPage() const;
    bool tryReinjectThemeAfterRedirect(const QUrl& url);
    void handleNewUserUrl(const QUrl& url);
    void handleOldUserUrl(const QUrl& url);
    bool handleEventId(const QUrlQuery& query);
    void endWithTeam(const Ks::HString& hubId);
    void closeAndNotifyHubReady();

    Ks::HString newTeamUrl_, newTeamId_, invitedHubId_, lastUrl_;
    bool hasProjectTransfer_ = false;
    bool mainPageLoadTimeSent_ = false;
    Ks::Utility::timer mainPageTimer_;
};

}  // namespace Ku
