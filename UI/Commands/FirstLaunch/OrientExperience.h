#pragma once

#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Windows/Shell.h"
#include "UI/Commands/FirstLaunch/PageWindowController.h"

namespace Ku {

/// Shows the introduction of a workspace when a new user enters it for the first time.
class OrientExperienceLaunchMgr : private ShellEventSite, private EnvironmentEventSite {
public:
    static OrientExperienceLaunchMgr* get();
    static bool shouldLaunchOrientExperience(const Ks::HString& experienceId);

private:
    OrientExperienceLaunchMgr();
    static void launchOrientExperience(const EnvironmentDefinition* environment);
    void shellActivated(ShellEvent&) override;
    void environmentActivated(EnvironmentEvent& event) override;
};

/// Shows one introduction. The constructor already marks it as shown.
class OrientExperienceWebController : public PageWindowController {
public:
    explicit OrientExperienceWebController(Ks::HString experienceId);
    /// Returns when the window is closed.
    void show();

private:
    void onGetInputData(const Ks::JSONNode& json) override;
    QTCDEWebViewer* createWebViewer() override;

    const Ks::HString experienceId_;
};

}  // namespace Ku
