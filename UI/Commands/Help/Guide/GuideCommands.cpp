#include "Platform/Base/Analytics.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/Area.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"
#include "UI/Commands/Help/Guide/MockInsights.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QElapsedTimer>

namespace Ku::Commands {

namespace {

using Ks::IString;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

VeltraGuideController& guide() {
    return *VeltraGuideController::get();
}

UIBaseOptionGroup& options() {
    return *UIBaseOptionGroup::get();
}

bool isEnabled() {
    return InsightsManager::get()->featureEnabled();
}

bool showsDesign(const CommandContext& context) {
    return WorkspaceMgr::get()->shell(context.assetSession()) && !HomeTabSelectionUtility::isHomeTabShown();
}

/// Closes the data panel in a narrow window, where there isn't enough room for two panels.
void makeRoom() {
    constexpr int wideEnough = 1500;
    const QWidget* const window = Utility::UI::topLevelWidget();
    if (window && window->width() < wideEnough && options().wantToShowDataPanel())
        CommandDefinitionMgr::get()->executeCommand(L"DashboardModeCloseCommand",
                                                    CommandContext::activeContext(CommandContext::page));
}

QElapsedTimer guideOpenTimer;

void openGuide() {
    guide().hideFirstCloseNotification();
    if (!VeltraGuideController::isDesignWorkspace()) {
        MessageBox::information(
            localizedString("VeltraGuideComingSoonMessage",
                            "Currently, the Guide is only available in certain workspaces. Thanks for your "
                            "patience as we put all the pieces in place."),
            localizedString("VeltraGuideComingSoonTitle", "Coming soon"));
        return;
    }
    Area* const panel = VeltraGuideController::palette();
    if (!panel)
        return;
    guideOpenTimer.start();
    guide().setVeltraGuideVisibility(true);
    options().showGuidePanel(true);
    LayoutWindow::open(panel);
    guide().visible(true);
    makeRoom();
    guide().resetInsights();
}

void closeGuide() {
    if (!VeltraGuideController::palette())
        return;
    guide().close();
    Ks::Analytics::Report report(L"PanelDismiss", {}, L"VeltraGuide");
    report.addAttribute(L"duration", guideOpenTimer.isValid() ? guideOpenTimer.elapsed() / 1000 : 0);
    Ks::Analytics::trackEvent(report);
}

}  // namespace

struct VeltraGuideOpenCmdDef : SimpleCommand {
    VeltraGuideOpenCmdDef()
        : SimpleCommand(
              {.id = "GuideOpenCommand",
               .name = localizedString("GuideOpenCommand", "Open Guide"),
               .icon = Resources::GuidePanel(),
               .undisturbing = true,
               .visible = isEnabled,
               .applies = [](const CommandContext& context) { return isEnabled() && showsDesign(context); },
               .run = openGuide}) {}
};
KU_ADDIN_MEMBER(VeltraGuideOpenCmdDef);

struct VeltraGuideCloseCmdDef : SimpleCommand {
    VeltraGuideCloseCmdDef()
        : SimpleCommand({.id = "GuideCloseCommand",
                         .name = localizedString("GuideCloseCommand", "Close Guide"),
                         .textCommand = {"VeltraGuideCloseCmdDef", "Close VeltraGuide panel"},
                         .undisturbing = true,
                         .visible = [] { return options().showGuidePanel(); },
                         .applies =
                             [](const CommandContext& context) {
                                 return isEnabled() && showsDesign(context) && options().showGuidePanel();
                             },
                         .run = closeGuide}) {}
};
KU_ADDIN_MEMBER(VeltraGuideCloseCmdDef);

namespace {

/// The program doesn't define this command, but an installed module can. Without one, the text command fails
/// like an unknown one.
const KuCommandsTextCommand switchGuide{"VeltraGuideSwitchCmdDef", "Dashboard mode switch.",
                                        L"VeltraGuideSwitchCommand"};

const Ks::TextCommandSubjectArea guideArea("VeltraGuide", "Commands for managing VeltraGuide");

const Ks::SecretAfter profileKey(L"VeltraGuide.UserProfile");

class GuideTextCommand : public Ks::TextCommandFunction {
public:
    enum Needs { nothing, flag, flagAndTest };

    GuideTextCommand(const char* name, const char* help, Needs needs, Body body, const char* format = "")
        : TextCommandFunction("VeltraGuide", name, help, format,
                              [needs, body](const Parameters& parameters) -> Result {
                                  if (needs == flagAndTest && !Ks::Test::TestMgr::testing())
                                      return {1, L"Available only in KTests"};
                                  if (needs != nothing && !Ks::FlagsManager::get()->isOn(guideFeatureFlag))
                                      return {1, L"Feature flag disabled"};
                                  return body(parameters);
                              }) {}
};

bool isSwitchedOn(const Parameters& parameters) {
    return parameters[0] == L"1";
}

Result info(const Parameters& parameters) {
    const auto* const insights = InsightsManager::get();
    const QDialog* const survey = FeedbackSurvey::get()->surveyContainer();
    const bool hasNotice = std::ranges::count(Ks::NotificationStore::get()->getNotifications(),
                                              L"NewInsights", &Ks::NotificationInfo::id);
    const auto heading = [](const char* title) {
        return "\n" + Ks::HString(title) + "\n--------------------\n";
    };
    std::ostringstream report;
    report << std::boolalpha << Ks::HString(59, '=') << '\n'
           << "Feature Flag enabled: " << Ks::FlagsManager::get()->isOn(guideFeatureFlag) << '\n'
           << "Feature Enabled: " << insights->featureEnabled() << '\n'
           << "First Launch: " << insights->firstLaunch() << '\n'
           << "Guide Disabled: " << insights->guideDisabled() << '\n'
           << heading("Vocabulary") << "Events Count: " << LocalRulesEngine::get()->getEvents().size() << '\n'
           << "Vocab Count: " << LocalRulesEngine::get()->getVocabularyCount() << '\n'
           << heading("VeltraGuideController") << "Guide Panel Visible: " << guide().visible() << '\n'
           << "First Close Notification Visible: " << guide().firstCloseNotificationVisible() << '\n'
           << "New Insights Notification Visible: " << hasNotice << '\n'
           << "Feedback Survey Visible: " << (survey && survey->isVisible()) << '\n'
           << heading("UIBaseOptionGroup") << "Show Guide Panel: " << options().showGuidePanel() << '\n'
           << "Guide Panel Visible: " << options().guidePanelVisible() << '\n'
           << "First Close Notification: " << options().showGuideFirstCloseNotification() << '\n'
           << "First Close Notification Insights Count: " << options().guideNotificationCount() << '\n'
           << heading("FirstLaunch") << "Login Count: " << Ks::GeneralOptionGroup::get()->getLoginCount()
           << '\n';
    if (parameters.hasFlag("log"))
        Ks::appLog(Ks::LogType::information, report.str());
    return {0, Ks::ToIString(report.str())};
}

Result loadUrl(const Parameters& parameters) {
    IString address = GuideLoader::configuredGuideUrl() + guide().loader().onlineUrlParams();
    if (parameters.parameters() == 1) {
        const std::map<IString, IString> pages{
            {L"online", address},
            {L"local", Ks::ApplicationOptions::tryGet(L"guideDevelopmentUrl")},
            {L"offline", GuideLoader::offlinePageUrl()},
            {L"error", GuideLoader::errorPageUrl()},
            {L"loading", GuideLoader::loadingPageUrl()},
            {L"blank", L"about:blank"}};
        address = pages.contains(parameters[0]) ? pages.at(parameters[0]) : parameters[0];
    }
    guide().loader().load(address);
    return {0, L"loading " + address};
}

Result mockInsight(const Parameters& parameters) {
    const int code = guide().tips().insightCallbackFuntion(mockInsights(parameters.hasFlag("many")).c_str());
    return code == 0 ? Result(0, L"OK") : Result(1, L"Callback failed with code " + std::to_wstring(code));
}

Result resetUI(const Parameters&) {
    options().showGuideFirstCloseNotification(true);
    options().guideNotificationCount(0);
    options().showGuidePanel(false);
    options().guidePanelVisible(false);
    guide().tips().allowNotice();
    return {0, L"Guide UI reset done"};
}

using Entries = std::vector<std::pair<const char*, IString>>;

/// Changes entries of a JSON file. A file that is missing or contains no JSON object isn't changed.
bool setInFile(const std::filesystem::path& file, const Entries& entries) {
    const Ks::JSONNode configuration(Ks::FileUtil::readTextFile(file).value_or(""));
    if (!configuration.isObject())
        return false;
    for (const auto& [key, value] : entries)
        configuration[key] = value;
    return Ks::FileUtil::writeFile(file, configuration.stringify(true)).isOk();
}

/// Returns the address of a service. The option contains a host name with a placeholder for the environment.
IString serviceAddress(const wchar_t* hostOption, bool production, const wchar_t* path) {
    return L"https://" +
           withArguments(Ks::ApplicationOptions::tryGet(hostOption), {production ? L"" : L"-stg"}) + path;
}

bool setDefaultEnvInFile(const std::filesystem::path& file, bool production) {
    return setInFile(file, {{"DefaultEnv", production ? L"prd" : L"stg"}});
}

bool setConfigServiceUrlsInFile(const std::filesystem::path& file, bool production) {
    return setInFile(
        file, {{"configSvcURL", serviceAddress(L"configServiceHost", production, L"/config/v1")},
               {"aseURL", serviceAddress(L"analyticsEventHost", production, L"/vdp/v1/analytics/batch")},
               {"userPrefProfileURL",
                serviceAddress(L"profileWebHost", production, L"/settings/desktop-products")}});
}

bool setInsightServiceUrlsInFile(const std::filesystem::path& file, bool production) {
    const IString profile = Ks::Utility::isUserProfileV2APIsEnabled()
                                ? serviceAddress(L"developerApiHost", production, L"/unifieduserprofile")
                                : serviceAddress(L"profileApiHost", production, L"/userprofile");
    return setInFile(file, {{"insightSvcURL", serviceAddress(L"insightApiHost", production, L"/graphql")},
                            {"profileServiceURL", profile},
                            {"putInsightURL", serviceAddress(L"insightReportingHost", production,
                                                             L"/insights/v1/insights?details=true")}});
}

Result setEnvironment(const Parameters& parameters) {
    const std::filesystem::path program = Ks::OS::platformGetExecutableDirectory();
    const std::filesystem::path user = Ks::PathInfo::userDataDirectory() / "Varnholt" / "VDPSDK";
    const std::pair<std::filesystem::path, decltype(&setDefaultEnvInFile)> targets[] = {
        {program / "vdpdesktopsdk.env", setDefaultEnvInFile},
        {program / "VdpSDKGlobal.config", setConfigServiceUrlsInFile},
        {user / "vdpdesktopsdk.env", setDefaultEnvInFile},
        {user / "VdpSDKGlobal.config", setConfigServiceUrlsInFile},
        {Ks::PathInfo::userDataDirectoryLocal() / "Varnholt" / "VdpIPMClient" / "IPMGlobal.config",
         setInsightServiceUrlsInFile}};
    const bool production = isSwitchedOn(parameters);
    IString errors;
    bool anyWritten = false;
    for (const auto& [file, write] : targets) {
        if (write(file, production))
            anyWritten = true;
        else
            errors += L"\nError setting: " + Ks::ToIString(file);
    }
    const IString name = production ? L"prod" : L"stg";
    if (!anyWritten)
        return {1, L"Error setting configuration to " + name + L": " + errors};
    return {0, L"VDP SDK and IPM set to " + name +
                   (errors.empty() ? L"" : L". Following paths are missing: " + errors)};
}

Ks::HTTPResponse askProfileService(const Ks::HString& action, bool staging, const Ks::HString& key) {
    const Ks::HString site = Ks::ToHString(
        Ks::ApplicationOptions::tryGet(staging ? L"stagingProfileDataSite" : L"profileDataSite"));
    Ks::JSONNode body;
    body["dataSource"] = "staging-events";
    body["database"] = staging ? "staging-events" : "production-events";
    body["collection"] = "user_profile";
    body["filter"]["user_id"] = Ks::VDPWrapper::get()->zephyroId();
    Ks::HTTPRequest request;
    request.setURL((site.empty() ? Ks::ServiceServer::get()->address() : site) + "/endpoint/data/v1/action/" +
                   action);
    request.setMethod(Ks::HTTPRequest::Method::post);
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setHeader("Content-Type", "application/json");
    request.setHeader("Access-Control-Request-Headers", "*");
    request.setHeader("Accept", "application/json");
    request.setHeader("api-key", key);
    request.setData(body.stringify());
    request.setTimeout(10'000);
    return Ks::HTTPClient().Execute(request);
}

Result userProfile(const Parameters& parameters) {
    const bool reads = parameters.hasFlag("get");
    if (!reads && !parameters.hasFlag("clear"))
        return {1, L"Unknown action\n usage one of [/get/clear]"};
    const bool staging = !parameters.hasFlag("prd") &&
                         (parameters.hasFlag("stg") || !Ks::ApplicationOptions::isProductionConfig());
    const Ks::HString key =
        Ks::ToHString(parameters.parameters() == 1
                          ? parameters[0]
                          : Ks::OS::platformGetEnvironmentVariable(staging ? "INSIGHTS_UUP_API_KEY_STG"
                                                                           : "INSIGHTS_UUP_API_KEY_PRD"));
    if (key.empty())
        return {1, L"No API Key provided for UUP"};
    Ks::AppLogMgr::get()->hide(key);
    InsightsManager::get()->saveCache();
    const Ks::HTTPResponse response = askProfileService(reads ? "find" : "deleteMany", staging, key);
    if (!response.isOk())
        return {1,
                withArguments(L"Request failed with code %1% (curlCode %2%)",
                              {std::to_wstring(response.getCode()), std::to_wstring(response.getError())})};
    if (!reads)
        InsightsManager::get()->loadCache();
    return {0, L"Success\n data:\n" + Ks::ToIString(response.getData())};
}

Result waitForGuide(const Parameters& parameters) {
    if (!SessionMgr::get()->activeDocumentSession())
        return {0, L"No Active document"};
    const int seconds =
        parameters.parameters() > 0 ? std::min(parameters.parameterAsInt(0), INT_MAX / 1000) : 60;
    if (seconds > 0 && Ks::waitFor([] { return guide().isReady(); }, seconds * 1000))
        return {0, L"Veltra Guide is ready!"};
    return {1, L"Veltra Guide is not ready!"};
}

Result clickOn(const Parameters& parameters) {
    if (parameters.parameters() != 2)
        return {1, L"Wrong number of parameters"};
    Ks::JSONNode click;
    click["insightId"] = parameters[0];
    click["elementId"] = parameters[1];
    guide().saveJsEvent("clickOn", click.stringify());
    return {0, L"OK"};
}

Result closeSurvey(const Parameters&) {
    QDialog* const dialog = FeedbackSurvey::get()->surveyContainer();
    if (!dialog)
        return {1, L"FeedbackSurvey's dialog doesn't exist"};
    dialog->close();
    return {0, L"OK"};
}

using enum GuideTextCommand::Needs;

const GuideTextCommand textCommands[] = {
    {"DevMode", "Open Veltra Guide in dev mode", flag,
     [](const Parameters& parameters) {
         guide().loader().setDevMode(isSwitchedOn(parameters));
         return Result(0,
                       isSwitchedOn(parameters) ? L"VeltraGuide Dev mode on" : L"VeltraGuide Dev mode off");
     },
     "VeltraGuide.DevMode [0|1]"},
    {"ExpireAllInsights", "Expire all insights", nothing,
     [](const Parameters&) {
         guide().saveJsEvent("expireAllInsights", "{}");
         return Result(0, L"Insights expired");
     }},
    {"GuideDisabled", "Set the GuideDisabled flag (1 = enable | 0 = disable)", flag,
     [](const Parameters& parameters) {
         InsightsManager::get()->guideDisabled(isSwitchedOn(parameters));
         return Result(
             0, isSwitchedOn(parameters) ? L"GuideDisabled set to true" : L"GuideDisabled set to false");
     },
     "VeltraGuide.GuideDisabled [0|1]"},
    {"Info", "[/log] Dump info to applog", nothing, info},
    {"LoadUrl", "Load url in VG panel", flag, loadUrl,
     "VeltraGuide.LoadUrl [online|local|offline|error|loading|blank|address]"},
    {"MockInsight", "trigger mocked insight (use flag /many for multiple insights)", nothing, mockInsight},
    {"ResetUI", "Reset Guide UI to default state", flag, resetUI},
    {"SetVDPIPMEnv", "Points VDP SDK and IPM to stg or prod env", flag, setEnvironment,
     "VeltraGuide.SetVDPIPMEnv [0|1]"},
    {"ShowDevTools", "Open Development tool on Debug build", nothing,
     [](const Parameters&) {
         guide().showDevTools();
         return Result(0, L"VeltraGuide  ShowDevTools");
     }},
    {"ShowFirstCloseNotification", "Show notification", nothing,
     [](const Parameters&) {
         guide().showFirstCloseNotification();
         return Result(0, L"OK");
     }},
    {"Update", "Update Veltra Guide", nothing,
     [](const Parameters&) {
         guide().tips().updateInsights(R"(["TEST"])", Ks::JSONNode(), false);
         return Result(0, L"Insights updated");
     }},
    {"UserProfile",
     "[key] [/get/clear/stg/prd] Get or clear Unified User Profile (UUP). /stg/prd - force request", nothing,
     userProfile},
    {"WaitVeltraGuide", "<delay in seconds> Wait for Veltra Guide ready.", nothing, waitForGuide, "%d"},
    {"clickOn", "Simulate click on element with given ID in Veltra Guide", flagAndTest, clickOn,
     "VeltraGuide.clickOn [insight] [element]"},
    {"closeSurvey", "Close FeedbackSurvey", flagAndTest, closeSurvey},
};

}  // namespace
}  // namespace Ku::Commands
