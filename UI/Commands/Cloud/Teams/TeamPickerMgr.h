#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/ApplicationEvents.h"

namespace Ku {

class CommandContext;
class TeamPickerWebController;
enum class TeamWorkflow;

/// Runs the workflows in which the user creates or joins a team or leaves a personal hub, and then switches
/// to the new team.
class TeamPickerMgr : private ApplicationEventSite,
                      private Ks::PulsaroEventSite,
                      private Ks::CloudFileStoreEventSite,
                      private Ks::OnlineStatusEventSite {
public:
    static TeamPickerMgr* get();
    ~TeamPickerMgr() override;

    // ---- during the sign-in; both functions return when the window is closed
    /// Asks a user without a team to create or join one. `url` gets its address, or is empty. Always true.
    bool getNewTeamUrl(Ks::HString& url);
    /// Asks a user whose personal hub will be discontinued which team he will use instead. Returns false if
    /// he needn't choose yet or has chosen none.
    bool getNewTeamUrlForRetirement(Ks::HString& url);

    // ---- after the sign-in; these functions return at once
    /// Each of them returns false if a workflow is already open, and brings its window to the front.
    bool joinTeam();
    bool startOldUserFromInvite(const CommandContext& context);
    bool startPersonalHubRetirement();
    bool start(TeamWorkflow type);

    /// Switches to a team, after asking the user about the designs that must be closed. `hub` is its address
    /// or its id. With `queryProjectTransferJobs`, transfers of projects that the user has started on the
    /// page then appear in the job list.
    static void switchToTeamHub(const Ks::IString& hub, bool queryProjectTransferJobs);

    static constexpr wchar_t retirementNoticeId[] = L"PersonalHubRetirementWarningNotification";

private:
    TeamPickerMgr();
    Ks::HString ask(TeamWorkflow type);
    bool prepareWizard(TeamWorkflow type);
    void onExitWizard() const;
    void applicationClosing(ApplicationEvent& event) override;
    void onLoggedOut(Ks::AuthenticationEvent&) override;
    void sessionReady(Ks::CloudFileStoreEvent&) override { listTransfers(); }
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override { listTransfers(); }
    void listTransfers();

    /// The page that `ask` waits for.
    TeamPickerWebController* asking_ = nullptr;
    /// Whether the user has started transfers of projects during the sign-in. They appear in the job list as
    /// soon as the program is online.
    bool hasTransfers_ = false;
    /// The current workflow. There is only one, because its window is modal.
    std::unique_ptr<TeamPickerWebController> wizard_;
};

}  // namespace Ku
