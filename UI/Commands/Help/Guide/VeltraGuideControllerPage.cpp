#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Uri.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/Area.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/Support/Localized.h"

#include <iomanip>

namespace Ku::Commands {

namespace {

using Ks::HString;
using Ks::JSONNode;

template <class Value>
JSONNode objectWith(const char* name, const Value& value) {
    JSONNode object;
    object[name] = value;
    return object;
}

const char* asText(bool value) {
    return value ? "true" : "false";
}

std::filesystem::path guideStateFilePath() {
    return Ks::PathInfo::userDataDirectoryLocal() / "VeltraGuideState.json";
}

/// Stores the state of the page: in quotes, and with "&" before each quote and each "&". The page gets the
/// text in this form and removes these characters itself.
void storeGuideState(const HString& state) {
    const Ks::Status status = Ks::FileUtil::writeFile(
        guideStateFilePath(), (std::ostringstream() << std::quoted(state, '"', '&')).str());
    if (status.isError())
        Ks::appLog(Ks::LogType::warning, status.toString());
}

JSONNode offlinePageStrings() {
    static constexpr std::pair<const char*, const char*> texts[] = {
        {"GuideOfflineTitle", "Looks like you're offline."},
        {"GuideOfflineText1", "Additional content will appear when you reconnect."},
        {"GuideOfflineText2",
         "Check your Internet connection or try switching Veltra back to \"Working Online\"."},
        {"GuideErrorStateTitle", "Something went wrong on our end."},
        {"GuideErrorStateText1",
         "We're having trouble showing you insights right now. We're working hard to fix it. Please check "
         "back in a little while."}};
    JSONNode strings;
    for (const auto& [key, text] : texts)
        strings["table"][key] = localizedString(key, text);
    strings["lang"] = Ks::BootstrapOptionGroup::get()->userLanguage();
    return strings;
}

std::optional<Insight> insightOf(const JSONNode& arguments) {
    return InsightsManager::get()->getInsightById(arguments["insightId"].asHString());
}

HString insightStatus(const JSONNode& arguments) {
    const std::optional<Insight> insight = insightOf(arguments);
    if (!insight)
        return {};
    JSONNode answer = objectWith("insightId", insight->getId());
    answer["useful"] = insight->hasStatus(InsightStatus::like);
    for (const auto& [name, status] : {std::pair{"matched", InsightStatus::matched},
                                       {"shown", InsightStatus::shown},
                                       {"disabled", InsightStatus::disabled}}) {
        if (insight->hasStatus(status))
            answer[name] = true;
    }
    return answer.stringify();
}

/// Reports an event of the page: {"componentName": …, "stringAttributes": {…}, "numberAttributes": {…}}
void report(const JSONNode& event) {
    Ks::Analytics::Report report(event["componentName"].asIString());
    if (report.name.empty())
        return;
    const auto members = [&event](const char* group) {
        return event[group].isObject() ? event[group].children() : std::vector<Ks::JSONRef>();
    };
    for (const Ks::JSONRef& text : members("stringAttributes"))
        report.addAttribute(Ks::ToIString(text.name()), Ks::ToIString(PageMessages::textOf(text)));
    for (const Ks::JSONRef& number : members("numberAttributes"))
        report.addAttribute(Ks::ToIString(number.name()),
                            std::int64_t(std::clamp<double>(number.asDouble(), INT_MIN, INT_MAX)));
    AnalyticsMgr::get()->track(report);
}

}  // namespace

bool VeltraGuideController::handle(const HString& message, const HString& arguments, HString& answer,
                                   JavaScriptObject* page) {
    // Ignores this message from the page of the survey, whose script object has the same name.
    if (message == "initialized") {
        if (getWebBrowser() && page == getWebBrowser()->jsObject())
            pageInitialized();
        return false;
    }
    return m_walkthroughClient.handle(message) ||
           IJavaScriptHandler::handle(message, arguments, answer, page);
}

void VeltraGuideController::addMessages() {
    auto* const insights = InsightsManager::get();
    const auto visibility = [this] {
        const auto [guideVisible, appActive] = isGuideVisibleForUser();
        JSONNode answer = objectWith("guideVisible", guideVisible);
        answer["appActive"] = appActive;
        return answer;
    };
    on("getInsightsJson", [insights](const JSONNode& arguments) {
        return insights->getInsights(arguments["samples"].asBool());
    });
    on("insightSnooze", [insights](const JSONNode& arguments) {
        if (const auto insight = insightOf(arguments)) {
            insight->snooze();
            insights->saveCacheAsync();
        }
    });
    on("insightReceived", [](const JSONNode& arguments) {
        if (const auto insight = insightOf(arguments))
            insight->setUserInsightId(arguments["userInsightId"].asHString());
    });
    on("updateInsightStatus", this, &VeltraGuideController::updateInsightStatus);
    on("insightStatus", insightStatus);
    on("insightFeedbackSurvey", this, &VeltraGuideController::showFeedbackSurvey);
    on("insightFeedbackSurveyData", [this](const JSONNode& arguments) {
        const auto data = m_surveyDataById.extract(arguments["insightId"].asHString());
        return data ? data.mapped() : HString();
    });
    on("foldGuide", [] {
        if (Area* const panel = palette())
            panel->collapsed(true);
    });
    on("insightFeedbackClose", [] { FeedbackSurvey::get()->closeSurvey(); });
    // Marks the folded panel while there are new tips.
    on("newInsight", [this] { showIconifiedNotification(true); });
    on("resetNewInsight", [this] { showIconifiedNotification(false); });
    on("loadData",
       [] { return objectWith("data", Ks::FileUtil::readTextFile(guideStateFilePath()).value_or("")); });
    on("storeData", [](const JSONNode& arguments) {
        if (arguments.exists("data"))
            storeGuideState(arguments["data"].asHString());
    });
    on("analyticsEvent", report);
    on("openUrl", [](const JSONNode& arguments) { Ks::OS::platformShellOpen(arguments["url"].asIString()); });
    on("isGuideVisibleForUser", visibility);
    on("insightsResults", [visibility] {
        JSONNode answer = visibility();
        answer["vocabularyCount"] = LocalRulesEngine::get()->getVocabularyCount();
        answer["workspace"] = SessionMgr::get()->activeWorkspaceName();
        return answer;
    });
    on("getInsightsVersion", [] { return objectWith("version", "2.0.0"); });
    on("getLocalizedStringsForGuideOfflinePage", offlinePageStrings);
    on("reloadGuide", [this] { m_loader.retry(); });
}

void VeltraGuideController::pageInitialized() {
    LocalRulesEngine::get()->evaluate();
    // Waiting events about tips are dropped, since the page receives the complete list below. Some of their
    // tips may also have been closed since.
    std::erase_if(m_pendingJsEvents, [](const auto& event) { return event.first == "insight"; });
    m_loader.pageInitialized();
    JSONNode current;
    current["insightIds"].makeEmptyArray();
    for (const Insight& insight : InsightsManager::get()->getInsightsByStatus(InsightStatus::matched)) {
        if (!insight.hasStatus(InsightStatus::submitted))
            current["insightIds"].push_back(insight.getId());
    }
    current["expire"] = false;
    saveJsEvent("insight", current.stringify());
    Ks::IString firstName;
    Ks::BaseAuth::globalInstance()->getFirstName(firstName);
    saveJsEvent("user", objectWith("firstName", firstName).stringify());
}

void VeltraGuideController::updateInsightStatus(const JSONNode& arguments) {
    const HString id = arguments["insightId"].asHString(), delivery = arguments["userInsightId"].asHString();
    const std::optional<Insight> known = insightOf(arguments);
    if (id.empty() || (!known && delivery.empty()))
        return;
    const Insight insight = known ? *known : InsightsManager::get()->getOrCreateCustomInsight(id, delivery);
    if (arguments["matched"].asBool())
        insight.recordStatus(InsightStatus::matched);
    if (bool useful = false; arguments["useful"].get(useful))
        insight.recordStatus(useful ? InsightStatus::like : InsightStatus::unlike,
                             arguments["comment"].asHString());
    if (arguments["shown"].asBool())
        insight.recordStatus(InsightStatus::shown);
    if (arguments["submitted"].asBool()) {
        showIconifiedNotification(true);
        insight.recordStatus(InsightStatus::submitted);
    }
    InsightsManager::get()->saveCacheAsync();
}

void VeltraGuideController::showFeedbackSurvey(const JSONNode& arguments) {
    const HString id = arguments["insightId"].asHString();
    const HString data = arguments.exists("surveyData") ? textOf(arguments["surveyData"]) : HString();
    if (id.empty() || data.empty())
        return;
    m_surveyDataById[id] = data;
    auto* const survey = FeedbackSurvey::get();
    survey->setSize(arguments["size"]["width"].asInt(), arguments["size"]["height"].asInt());
    survey->showSurvey(
        localizedString("VeltraGuide", "Guide"),
        m_loader.guideUrl() + L"&feedbackMode=true&insightId=" + Ks::ToIString(Ks::Uri::urlencode(id)));
    survey->showDialog();
}

void VeltraGuideController::saveJsEvent(const HString& name, const HString& payload) {
    m_pendingJsEvents.emplace_back(name, payload);
    processJsEvents();
}

void VeltraGuideController::resetInsights() {
    if (isReady())
        saveJsEvent("resetInsights", "{}");
}

void VeltraGuideController::processJsEvents() {
    JavaScriptObject* const page =
        m_loader.canReceiveEvents() && getWebBrowser() ? getWebBrowser()->jsObject() : nullptr;
    if (!page)
        return;
    for (const auto& [name, payload] : std::exchange(m_pendingJsEvents, {}))
        page->sendJavascriptEvent(name, payload);
}

void VeltraGuideController::optionValueChanged(Ks::OptionEvent& event) {
    auto* const options = Ks::BootstrapOptionGroup::get();
    if (!options->isThemeOption(event.option()) || event.timing() == Ks::Event::before)
        return;
    if (JavaScriptObject* page = getWebBrowser() ? getWebBrowser()->jsObject() : nullptr)
        page->sendJavascriptEvent(
            "UpdateUiTheme",
            objectWith("ThemeName", Ks::ThemeUtility::getThemeName(options->theme())).stringify());
    if (firstCloseNotificationVisible())
        QTimer::singleShot(0, this, &VeltraGuideController::showFirstCloseNotification);
}

void VeltraGuideController::onPulsaroNotificationEvent(Ks::PulsaroEvent& event) {
    // The token is sent immediately or not at all. If it waited in the queue, another page could receive it.
    const bool showsGuide = m_loader.canReceiveEvents() &&
                            getWebBrowser()->currentUrl().starts_with(GuideLoader::configuredGuideUrl());
    if (HString token; event.messageType() == Ks::PulsaroEvent::newToken && showsGuide &&
                       Ks::BaseAuth::globalInstance()->getAccessToken(token))
        saveJsEvent("refreshBearerToken", token);
}

// ---- reports

std::pair<bool, bool> VeltraGuideController::isGuideVisibleForUser() const {
    const QWidget* const window = Utility::UI::topLevelWidget();
    if (!window)
        return {false, false};
    return {visible() && !palette()->collapsed() && window->isVisible() && !window->isMinimized(),
            window->isActiveWindow()};
}

void VeltraGuideController::analyticsEvent(const HString& name,
                                           const std::map<HString, HString>& attributes) const {
    const JSONNode event = objectWith("componentName", name);
    event["numberAttributes"]["vocab_count"] = LocalRulesEngine::get()->getVocabularyCount();
    const Ks::JSONRef texts = event["stringAttributes"].makeEmptyObject();
    texts["workspace"] = currentWorkspace();
    if (InsightsManager::get()->firstLaunch()) {
        texts["firstLaunch"] = "true";
        texts["featureEnabled"] = asText(InsightsManager::get()->featureEnabled());
        texts["guideVisibleForUser"] = asText(isGuideVisibleForUser().first);
        texts["guideVisible"] = asText(visible());
    }
    for (const auto& [attribute, value] : attributes)
        texts[attribute] = value;
    report(event);
}

}  // namespace Ku::Commands
