#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/ApplicationEvents.h"

namespace Ku {

class CommandContext;
class TeamPickerWebController;
enum class TeamWorkflow;

/// Runs the flows in which the user creates or joins a team, or leaves a personal hub, and switches to the
/// team that comes of it.
class TeamPickerMgr : private ApplicationEventSite, private Ks::PulsaroEventSite {
public:
    static TeamPickerMgr* get();
    ~TeamPickerMgr() override;

    // During the sign-in. Both return when the window has closed.
    /// Asks a user who has no team. The address stays empty when he doesn't want one.
    bool getNewTeamUrl(Ks::HString& url);
    /// Asks a user whose personal hub ends. False: there is nothing to ask about, or no team was chosen.
    bool getNewTeamUrlForRetirement(Ks::HString& url);

    // Later on. They return at once; false when a flow is open already, which comes to the front.
    bool joinTeam();
    bool startOldUserFromInvite(const CommandContext& context);
    bool startPersonalHubRetirement();
    bool start(TeamWorkflow type);

    /// `hub` is an address or an id. Asks about the designs that have to be closed.
    static void switchToTeamHub(const Ks::IString& hub, bool queryProjectTransferJobs);

    static constexpr wchar_t retirementNoticeId[] = L"PersonalHubRetirementWarningNotification";

private:
    TeamPickerMgr();
    Ks::HString ask(TeamWorkflow type);
    bool prepareWizard(TeamWorkflow type);
    void onExitWizard() const;
    void applicationClosing(ApplicationEvent& event) override;
    void onLoggedOut(Ks::AuthenticationEvent&) override;

    /// The page that `ask` waits for.
    TeamPickerWebController* asking_ = nullptr;
    /// The window is modal, so there is one flow at a time.
    std::unique_ptr<TeamPickerWebController> wizard_;
};

}  // namespace Ku
