#include "Platform/Base/Analytics.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/QTProductTutorial.h"
#include "UI/Client/Windows/Shell.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/FirstLaunch/OrientExperience.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Palette = QTProductTutorial;

bool isOnline() {
    return Ks::OfflineFileCache::get()->offlineStatus() == Ks::OfflineFileCache::online;
}

void report(const wchar_t* action, const Ks::IString& label) {
    Ks::Analytics::trackEvent(Ks::Analytics::Report(action, {}, L"GettingStarted", label));
}

bool canOffer() {
    return isOnline() && ApplicationBar::get(-1) && !HomeTabSelectionUtility::isHomeTabShown() &&
           !Palette::IsLearningPaletteCommandUnavailable();
}

bool isListed() {
    return ApplicationBar::get(-1) && (isOnline() || Palette::IsLearningPaletteCommandUnavailable());
}

void showToUser() {
    Palette::ShowLearningPanel();
    std::vector<Area*> areas;
    if (LayoutUtil::findAreas(WorkspaceMgr::get()->activeWorkspace(), Ks::UniqueString::find("QuickSetup"),
                              areas))
        LayoutWindow::open(areas.front()->parent());
}

/// Shows the palette Quick Setup. Also restores it in each workspace as the user has left it there.
class LearningPaletteCmdDef : public SimpleCommand,
                              private EnvironmentEventSite,
                              private ShellEventSite,
                              private Ks::OptionEventSite {
public:
    LearningPaletteCmdDef()
        : SimpleCommand({.id = "LearningPaletteCommand",
                         .name = localizedString("LearningPaletteCommand", "Quick Setup"),
                         .visible = isListed,
                         .applies = canOffer,
                         .run = showFromMenu}) {
        EnvironmentEventSource::get()->subscribe(this);
        ShellEventSource::get()->subscribe(this);
        Ks::OptionEventSource::get()->subscribe(this);
    }

private:
    static void showFromMenu() {
        report(L"Show", Ks::IString(L"Getting Started Menu ") +
                            (Palette::LearningPanelVisible() ? L"(Already Visible)" : L""));
        showToUser();
    }

    static void show(bool visible) { visible ? Palette::ShowLearningPanel() : Palette::HideLearningPanel(); }

    /// Shows or hides the palette as the user has left it in the active workspace. While a dialog is open,
    /// returns false, so that this is tried again later: a new user should first finish the introduction of
    /// the workspace.
    static bool restore() {
        if (DialogScript::get()->question())
            return false;
        const EnvironmentDefinition* const environment = EnvironmentDefinitionMgr::activeEnvironment();
        if (!environment || Palette::IsLearningPaletteCommandUnavailable())
            return true;
        auto* const options = UIBaseOptionGroup::get();
        Ks::JSONNode state;
        const bool isKnown = options->getEnvironmentVisited(environment->id(), state);
        // The palette isn't shown in addition to the guide, which may have opened by itself.
        const bool welcomes = UIApplication::firstLaunch() && isOnline() && !options->showGuidePanel() &&
                              !FirstLaunchUtils::isSkipped() &&
                              environment->id() == L"VeltraSolidEnvironment";
        show(isKnown ? state["firstDisplay"].asHString() == "1"
                     : welcomes || options->gettingStartedPaletteVisible());
        remember();
        return true;
    }

    static bool isIntroductionDue() {
        return UIApplication::firstLaunch() && HomeTabSelectionUtility::isHomeTabEnabled() &&
               OrientExperienceLaunchMgr::shouldLaunchOrientExperience("design");
    }

    /// Stores whether the palette is visible in this workspace; for a new user only after he has seen the
    /// introduction to the Design workspace. If he closes the palette before that, the workspace gets an
    /// entry without "firstDisplay": the palette stays hidden, but the next start still counts as his first.
    static void remember(bool refused = false) {
        auto* const options = UIBaseOptionGroup::get();
        const EnvironmentDefinition* const environment = EnvironmentDefinitionMgr::activeEnvironment();
        if (!environment)
            return;
        if (!isIntroductionDue())
            options->addEnvironmentKey(environment->id(), "firstDisplay",
                                       options->gettingStartedPaletteVisible() ? "1" : "0");
        else if (refused)
            options->environmentVisited(environment->id());
    }

    static void restoreSoon() {
        if (FirstLaunchUtils::isAttended())
            Ks::Application::get()->idleTasks()->add(Ks::LambdaTask::make(restore, "QuickSetup"));
    }

    void environmentActivated(EnvironmentEvent&) override { restoreSoon(); }
    void shellActivated(ShellEvent&) override { restoreSoon(); }

    /// The close button of the palette also changes this option, as the commands do.
    void optionValueChanged(Ks::OptionEvent& event) override {
        auto& wanted = UIBaseOptionGroup::get()->gettingStartedPaletteVisible;
        if (event.option() != &wanted || event.timing() == Ks::Event::before)
            return;
        remember(!wanted());
        show(wanted());
    }
};

struct ShowLearningPaletteCmdDef : SimpleCommand {
    ShowLearningPaletteCmdDef()
        : SimpleCommand({.id = "ShowLearningPaletteCommand",
                         .name = localizedString("ShowLearningPaletteCommand", "Show Quick Setup"),
                         .icon = Resources::DeselectedListItem(),
                         .visible = [] { return !Palette::LearningPanelVisible(); },
                         .applies = [] { return canOffer() && !Palette::LearningPanelVisible(); },
                         .run =
                             [] {
                                 showToUser();
                                 report(L"Show", L"View Menu");
                             }}) {}
};

struct HideLearningPaletteCmdDef : SimpleCommand {
    HideLearningPaletteCmdDef()
        : SimpleCommand({.id = "HideLearningPaletteCommand",
                         .name = localizedString("HideLearningPaletteCommand", "Hide Quick Setup"),
                         .icon = Resources::DeselectedListItem(),
                         .visible = [] { return Palette::LearningPanelVisible(); },
                         .applies = [] { return isOnline() && Palette::LearningPanelVisible(); },
                         .run =
                             [] {
                                 Palette::HideLearningPanel();
                                 report(L"Close", L"View Menu");
                             }}) {}
};

KU_ADDIN_MEMBER(LearningPaletteCmdDef);
KU_ADDIN_MEMBER(ShowLearningPaletteCmdDef);
KU_ADDIN_MEMBER(HideLearningPaletteCmdDef);

}  // namespace
}  // namespace Ku::Commands
