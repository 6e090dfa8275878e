#pragma once

#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Windows/Shell.h"
#include "UI/Commands/FirstLaunch/PageWindowController.h"

namespace Ku {

/// Has each workspace introduce itself, the first time that a new user enters it.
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

/// One showing of the introduction. Making it counts as having shown it.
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
