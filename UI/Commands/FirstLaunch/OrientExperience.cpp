#include "UI/Commands/FirstLaunch/OrientExperience.h"

#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/Help/Walkthrough.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using Commands::HomeTabSelectionUtility;

namespace {

struct Introduction {
    std::wstring_view environment;
    std::string_view experience;
    /// The entry for this introduction in `triggeredWorkspaceList`, which lists those already shown.
    const wchar_t* bit;
};

constexpr Introduction introductions[] = {{L"VeltraSolidEnvironment", "design", L"8"},
                                          {L"CAMEnvironment", "cam", L"16"},
                                          {L"PCBDesignEnvironement", "electronicsDesign", L"2"},
                                          {L"VoltariEmptyLbrEnvironment", "electronicsLibrary", L"4"}};

template <class Key>
const Introduction* findIntroduction(Key Introduction::*member, std::type_identity_t<Key> value) {
    const auto found = std::ranges::find(introductions, value, member);
    return found != std::end(introductions) ? found : nullptr;
}

CDEComponentDef* definition() {
    static CDEComponentDef orient(L"orient");
    return &orient;
}

const Ks::Initializer makeManager("OrientExperienceLaunchMgr initializer", [] {
    definition();
    OrientExperienceLaunchMgr::get();
});

}  // namespace

OrientExperienceLaunchMgr* OrientExperienceLaunchMgr::get() {
    static OrientExperienceLaunchMgr manager;
    return &manager;
}

OrientExperienceLaunchMgr::OrientExperienceLaunchMgr() {
    ShellEventSource::get()->subscribe(this);
    EnvironmentEventSource::get()->subscribe(this);
}

void OrientExperienceLaunchMgr::shellActivated(ShellEvent&) {
    launchOrientExperience(EnvironmentDefinitionMgr::activeEnvironment());
}

void OrientExperienceLaunchMgr::environmentActivated(EnvironmentEvent& event) {
    launchOrientExperience(event.environmentState()->environmentDefinition());
}

void OrientExperienceLaunchMgr::launchOrientExperience(const EnvironmentDefinition* environment) {
    const Introduction* const introduction =
        environment ? findIntroduction(&Introduction::environment, environment->id()) : nullptr;
    if (!introduction || !UIApplication::firstLaunch() || !FirstLaunchUtils::isAttended() ||
        Ks::OnlineStatusController::get()->onlineState() == Ks::OnlineState::eOffline ||
        !HomeTabSelectionUtility::isHomeTabEnabled() || DialogScript::get()->question() ||
        FirstLaunchUtils::needToShowDocumentRecoveryDialog())
        return;
    Ks::Application::get()->tasks()->add([id = Ks::HString(introduction->experience)] {
        if (shouldLaunchOrientExperience(id))
            OrientExperienceWebController(id).show();
    });
}

bool OrientExperienceLaunchMgr::shouldLaunchOrientExperience(const Ks::HString& experienceId) {
    const Introduction* const introduction = findIntroduction(&Introduction::experience, experienceId);
    if (experienceId == "design" && WalkthroughMgr::isFeatureEnabled(false))
        return false;
    return introduction && !FirstLaunchUtils::isSkipped() && !HomeTabSelectionUtility::isHomeTabShown() &&
           !DialogScript::get()->question() &&
           !Ks::GeneralOptionGroup::get()->triggeredWorkspacesContain(introduction->bit);
}

OrientExperienceWebController::OrientExperienceWebController(Ks::HString experienceId)
    : PageWindowController(definition(),
                           Ks::UniqueString::find("OrientExperienceWebControllerIdentifier", true)),
      experienceId_(std::move(experienceId)) {
    on("setOrientDialogTitle", [this](const Ks::JSONNode& title) {
        if (viewer_)
            viewer_->updateTitle(Ks::ToIString(textOf(title)));
    });
    if (const Introduction* const introduction = findIntroduction(&Introduction::experience, experienceId_)) {
        Ks::GeneralOptionGroup::get()->addTriggeredWorkspace(introduction->bit);
        Ks::OptionMgr::get()->save();
    }
}

void OrientExperienceWebController::show() {
    if (showDialog(false))
        showModal();
}

QTCDEWebViewer* OrientExperienceWebController::createWebViewer() {
    auto* const viewer = QTCDEWebViewer::createViewer(this, L" ");
    viewer->removeHeaderCloseButton();
    viewer->setEscIsEnabled(false);
    return build(viewer, {966, 647});
}

void OrientExperienceWebController::onGetInputData(const Ks::JSONNode& json) {
    const QSize size = webBrowser() ? webBrowser()->getQWidget()->size() : QSize();
    json["btnTitle"] = Commands::localizedString("OrientStartButtonTitle", "Get Started");
    json["workspaceId"] = experienceId_;
    json["width"] = size.width();
    json["height"] = size.height();
    json["mousePresets"] = describeMousePresets();
    json["mouseNavigationMode"] = int(UIBaseOptionGroup::get()->mouseNavigationMode());
}

}  // namespace Ku
