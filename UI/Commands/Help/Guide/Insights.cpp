/*
 * Keeps the state of each tip and the number of runs of each command in a JSON profile per user,
 * and decides from them which tips fit the user's work. A command raises its count in
 * `commandBegin`, then `evaluate` compares the counts with the rules of the built-in tips and
 * fires an event for each tip that starts or stops being useful. Tips from the service skip these
 * rules and enter through `addInsight`. All classes here work on the same profile in memory, and a
 * change reaches the disk only after `saveCacheAsync` has started the timer.
 */
#include "UI/Commands/Help/Guide/Insights.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Utility.h"
#include "Platform/Base/VDPWrapper.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

using namespace std::chrono_literals;

namespace Ku {

namespace {

// The number of the status is the index, so the order must follow `InsightStatus`: `matched` is 3
// and gives "matched". The names are also the keys in saved profiles, so after a renaming the
// stored times would no longer be found.
const char* nameOf(InsightStatus status) {
    static constexpr const char* names[] = {"none",  "like",     "unlike",   "matched",
                                            "shown", "disabled", "submitted"};
    return names[int(status)];
}

std::int64_t now() {
    return QDateTime::currentMSecsSinceEpoch();
}

}  // namespace

void Insight::recordStatus(InsightStatus status, const Ks::HString& comment) const {
    // A user who changes his rating has only the new one.
    if (status == InsightStatus::like || status == InsightStatus::unlike)
        record_.remove(nameOf(status == InsightStatus::like ? InsightStatus::unlike : InsightStatus::like));
    // Other statuses stay, so a tip can be matched, shown and liked at once. Recording the same
    // status again replaces its time.
    record_[nameOf(status)] = now();
    if (!comment.empty())
        record_["comment"] = comment;
}

std::int64_t Insight::getTimeStamp(InsightStatus status) const {
    return record_[nameOf(status)].asInt64();
}

// Without `matched`, `evaluate` treats the tip as new and can match it again when the 604,800,000
// ms of the week are over. Like `recordStatus`, this changes only the profile in memory.
void Insight::snooze() const {
    record_.remove(nameOf(InsightStatus::matched));
    record_["snoozedUntil"] = now() + std::chrono::milliseconds(std::chrono::weeks(1)).count();
}

bool Insight::isSnoozed() const {
    return record_["snoozedUntil"].asInt64() > now();
}

InsightsEventSource* InsightsEventSource::get() {
    static InsightsEventSource instance;
    return &instance;
}

InsightsManager* InsightsManager::get() {
    static InsightsManager instance;
    return &instance;
}

InsightsManager::InsightsManager() {
    // The timer repeats, so `saveCache` has to stop it. While it runs, there are unsaved changes.
    saving_.callOnTimeout([this] { saveCache(); });
    saving_.setInterval(3s);
    Ks::PulsaroEventSource::get()->subscribe(this);
    ApplicationEventSource::get()->subscribe(this);
    loadCache();
}

bool InsightsManager::featureEnabled() const {
    const auto* flags = Ks::FlagsManager::get();
    return flags->isOn(guideFeatureFlag) && flags->isOn("common-veltra-guide") && !guideDisabled();
}

void InsightsManager::guideDisabled(bool value) {
    profile_["guideDisabled"] = value;
    saveCacheAsync();
}

bool InsightsManager::firstLaunch() const {
    return UIApplication::firstLaunch();
}

void InsightsManager::analyticsFFStateEvent(bool isFirstLaunch) const {
    Ks::Analytics::Report report(L"GuideFeatureFlagState");
    report.addAttribute(L"enabled", Ks::FlagsManager::get()->isOn(guideFeatureFlag) ? L"true" : L"false");
    report.addAttribute(L"firstLaunch", isFirstLaunch ? L"true" : L"false");
    AnalyticsMgr::get()->track(report);
}

const Ks::JSONNode& InsightsManager::tips() {
    if (!tips_)
        tips_ = Ks::readJSONFile(Commands::Resources::folder() / "Guide" / "insights.json");
    return *tips_;
}

Ks::JSONNode InsightsManager::getInsights(bool samples) {
    Ks::JSONNode list("[]");
    for (const Ks::JSONRef& tip : tips().children()) {
        Ks::JSONNode card;
        card["id"] = tip.name();
        for (const char* part : {"title", "text"})
            card[part] =
                Commands::localizedString("Insight_" + tip.name() + '_' + part, tip[part].asHString());
        card["url"] = Ks::Utility::getLocalizedHelpQueryWebSite(tip["topic"].asIString());
        card["tour"] = tip["tour"].asBool();
        card["sample"] = samples;
        list.push_back(card);
    }
    for (const Ks::JSONRef& record : profile_["insights"].children()) {
        // Only `addInsight` stores a "tip", so this skips the records that merely hold the state
        // of a built-in tip, which is already in the list.
        if (record.exists("tip"))
            list.push_back(record["tip"]);
    }
    return list;
}

void InsightsManager::addInsight(const Ks::JSONRef& tip) {
    const Ks::HString id = tip["id"].asHString();
    if (id.empty())
        return;
    // A tip that is sent again replaces the former one, but its rating and other states stay. Its
    // `matched` time starts anew, which moves it to the end of the matched tips in
    // `getInsightsByStatus`.
    const Ks::JSONRef record = profile_["insights"][id];
    record["tip"] = tip;
    Insight(id, record).recordStatus(InsightStatus::matched);
    saveCacheAsync();
}

void InsightsManager::removeInsight(const Ks::HString& id) {
    profile_["insights"].remove(id);
    saveCacheAsync();
    InsightEvent gone(id, true);
    InsightsEventSource::get()->fireShowInsight(gone);
}

std::optional<Insight> InsightsManager::getInsightById(const Ks::HString& id) {
    if (!tips().exists(id) && !profile_["insights"].exists(id))
        return std::nullopt;
    return Insight(id, profile_["insights"][id]);
}

Insight InsightsManager::getOrCreateCustomInsight(const Ks::HString& id, const Ks::HString& userInsightId) {
    const Insight insight(id, profile_["insights"][id]);
    insight.setUserInsightId(userInsightId);
    return insight;
}

std::vector<Insight> InsightsManager::getInsightsByStatus(InsightStatus status) const {
    // Sorts by time. Two tips may have got the status in the same millisecond, and a plain map
    // would lose one of them.
    std::multimap<std::int64_t, Ks::HString> byTime;
    for (const Ks::JSONRef& record : profile_["insights"].children()) {
        const Insight insight(record.name(), record);
        if (insight.hasStatus(status) && !insight.hasStatus(InsightStatus::disabled))
            byTime.emplace(insight.getTimeStamp(status), record.name());
    }
    std::vector<Insight> found;
    for (const auto& [time, id] : byTime)
        found.emplace_back(id, profile_["insights"][id]);
    return found;
}

void InsightsManager::saveCacheAsync() {
    // A running timer isn't started again, since steady work would then put off the write again
    // and again. Changes after 0, 1 and 2 seconds are written together at 3 seconds.
    if (!saving_.isActive())
        saving_.start();
}

void InsightsManager::saveCache() {
    if (!saving_.isActive())
        return;
    saving_.stop();
    if (file_.empty())
        return;
    if (const Ks::Status status = Ks::FileUtil::writeFile(file_, profile_.stringify()); status.isError())
        Ks::appLog(Ks::LogType::warning, status.toString());
}

void InsightsManager::loadCache() {
    AnalyticsMgr::get()->updateUserId();
    const Ks::IString& user = Ks::VDPWrapper::get()->zephyroId();
    file_ = user.empty() ? std::filesystem::path() : Ks::VDPWrapper::profileFile(user);
    const Ks::JSONNode stored = file_.empty() ? Ks::JSONNode() : Ks::readJSONFile(file_);
    // Anything but an object, such as an array, is replaced with an empty profile, since the rest
    // of the code looks up members by name.
    profile_ = stored.isObject() ? stored : Ks::JSONNode();
}

void InsightsManager::onAuthenticated(Ks::AuthenticationEvent&) {
    // Has to come first: `file_` and `profile_` still belong to the former user here, and
    // `loadCache` replaces both.
    saveCache();
    loadCache();
}

void InsightsManager::onLoggedOut(Ks::AuthenticationEvent& event) {
    saveCache();
    loadCache();
    InsightsEventSource::get()->fireUserLoggedOut(event);
}

LocalRulesEngine* LocalRulesEngine::get() {
    static LocalRulesEngine instance;
    return &instance;
}

LocalRulesEngine::LocalRulesEngine() {
    CommandEventSource::get()->subscribe(this);
}

Ks::JSONRef LocalRulesEngine::counts() {
    return InsightsManager::get()->profile_["commands"];
}

std::map<Ks::HString, int> LocalRulesEngine::getEvents() const {
    std::map<Ks::HString, int> events;
    for (const Ks::JSONRef& count : counts().children())
        events[count.name()] = count.asInt();
    return events;
}

int LocalRulesEngine::getVocabularyCount() const {
    int runs = 0;
    for (const auto& [command, count] : getEvents())
        runs += count;
    return runs;
}

// Tips that have matched stay so, since their records are separate from the counts.
void LocalRulesEngine::clear() {
    counts().makeEmptyObject();
    InsightsManager::get()->saveCacheAsync();
}

void LocalRulesEngine::commandBegin(CommandEvent& event) {
    // Commands are counted only if the user has agreed to that.
    if (!Ks::ProductUsageDataGroup::get()->dapEnabled() || !InsightsManager::get()->featureEnabled())
        return;
    const Ks::JSONRef count = counts()[Ks::ToHString(event.commandDefinition()->id())];
    count = count.asInt() + 1;
    InsightsManager::get()->saveCacheAsync();
    evaluate();
}

void LocalRulesEngine::evaluate() {
    auto* const manager = InsightsManager::get();
    const auto runs = [counted = counts()](const Ks::JSONRef& commands) {
        int sum = 0;
        for (const Ks::JSONRef& command : commands.children())
            sum += counted[command.asHString()].asInt();
        return sum;
    };
    for (const Ks::JSONRef& tip : manager->tips().children()) {
        const Insight insight(tip.name(), manager->profile_["insights"][tip.name()]);
        if (insight.hasStatus(InsightStatus::disabled) || insight.hasStatus(InsightStatus::submitted))
            continue;
        const bool isKnown = runs(tip["unless"]) > 0;
        // A matched tip changes only when a command of its "unless" has run; any other needs
        // enough runs. With "times" 3, commands in "after" that ran 2 and 1 times give 3 and
        // match. Without this distinction, each further command would fire the event again.
        const bool changes =
            insight.hasStatus(InsightStatus::matched)
                ? isKnown
                : !isKnown && !insight.isSnoozed() && runs(tip["after"]) >= tip["times"].asInt();
        if (!changes)
            continue;
        // `isKnown` is true here only for a tip that was matched, so a tip that isn't matched
        // doesn't get marked as disabled.
        insight.recordStatus(isKnown ? InsightStatus::disabled : InsightStatus::matched);
        manager->saveCacheAsync();
        InsightEvent event(tip.name(), isKnown);
        InsightsEventSource::get()->fireShowInsight(event);
    }
}

}  // namespace Ku
