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

/// Controls the team picker, a page of the team site. The page reports the user's actions by opening certain
/// addresses, which are accepted only if they belong to the team site. The JavaScript messages come from the
/// local error page.
class TeamPickerWebController : public IJavaScriptHandler, public OnboardingWebController {
public:
    TeamPickerWebController(TeamWorkflow workflowType, const char* javaScriptObjectId);

    /// Makes `start` load the page of the hub that has invited the user, so that he needn't open the link in
    /// the invitation's e-mail. Returns false if the address doesn't belong to the hub.
    bool bypassHubInviteEmail(const Ks::HString& hubId, const Ks::HString& hubUrl);
    /// Loads the page and shows the window. Without `useDefaultSize`, the window is narrower, and the
    /// page has no border.
    void start(bool useDefaultSize = true);

    /// The team that the user has chosen. The workflow `newUserToTeam` sets only its address, all others set
    /// only its id.
    const Ks::HString& newTeamUrl() const { return newTeamUrl_; }
    const Ks::HString& newTeamId() const { return newTeamId_; }
    bool hasProjectTransfer() const { return hasProjectTransfer_; }

    void urlChanged(const Ks::IString& address) override;
    bool linkClicked(const Ks::IString& address) override;

    const TeamWorkflow workflowType;
    /// Called when the workflow has ended and `newTeamId` is set. Must not destroy this controller, since a
    /// callback of the browser is still running.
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
