#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"

#include <QtCore/QTimer>

#include <map>

namespace Ku {

inline constexpr char guideFeatureFlag[] = "common-veltra-insights";

/// `matched` means that the tip fits the user's work, `submitted` that the user has closed it, and `disabled`
/// that the user no longer needs it.
enum class InsightStatus {
    none = 0,
    like = 1,
    unlike = 2,
    matched = 3,
    shown = 4,
    disabled = 5,
    submitted = 6
};

/// The state of a tip. The object refers to the record in the user's profile, which `saveCacheAsync` saves.
class Insight {
public:
    Insight(Ks::HString id, const Ks::JSONRef& record) : id_(std::move(id)), record_(record) {}

    const Ks::HString& getId() const { return id_; }
    /// Stores the service's id for this tip and this user. The same tip has another id for each user.
    void setUserInsightId(const Ks::HString& id) const { record_["userInsightId"] = id; }
    void recordStatus(InsightStatus status, const Ks::HString& comment = {}) const;
    bool hasStatus(InsightStatus status) const { return getTimeStamp(status) != 0; }
    /// Returns the time of the status in milliseconds since 1970; 0 when the tip doesn't have this status.
    std::int64_t getTimeStamp(InsightStatus status) const;
    /// Hides the tip for a week. The page offers this only for built-in tips.
    void snooze() const;
    bool isSnoozed() const;

private:
    Ks::HString id_;
    Ks::JSONRef record_;
};

class InsightEvent : public Ks::Event {
public:
    InsightEvent(Ks::HString id, bool expire) : id(std::move(id)), expire(expire) {}
    Ks::HString id;
    /// Whether to remove the tip instead of showing it, since it is no longer useful.
    bool expire;
};

class InsightsEventSite : public Ks::EventSite {
public:
    virtual void showInsight(InsightEvent&) {}
    virtual void userLoggedOut(Ks::Event&) {}
};

class InsightsEventSource : public Ks::EventSource<InsightsEventSite> {
public:
    static InsightsEventSource* get();
    void fireShowInsight(InsightEvent& event) { fire(&InsightsEventSite::showInsight, event); }
    void fireUserLoggedOut(Ks::Event& event) { fire(&InsightsEventSite::userLoggedOut, event); }
};

/// The tips of Resources/Guide/insights.json, and the profile of the signed-in user. The profile contains the
/// number of runs of each command and the state of each tip.
class InsightsManager : Ks::PulsaroEventSite, ApplicationEventSite {
public:
    static InsightsManager* get();

    bool featureEnabled() const;
    bool guideDisabled() const { return profile_["guideDisabled"].asBool(); }
    void guideDisabled(bool value);
    /// Whether this session counts as the user's first one. All sessions do until the user has been in the
    /// Design workspace.
    bool firstLaunch() const;
    void analyticsFFStateEvent(bool isFirstLaunch) const;

    /// Returns the tips in the form that the page needs: {"id", "title", "text", "url", "tour", "sample"}.
    /// Those of the service come last. They have a "userInsightId" too, and may lack some of the other
    /// members. `samples` marks the built-in tips as samples, so that the page shows all of them.
    Ks::JSONNode getInsights(bool samples);
    /// Adds a tip from the service, which sends it in the form that the page needs. It is `matched` at once,
    /// since the service has chosen it for this user.
    void addInsight(const Ks::JSONRef& tip);
    /// Removes a tip that the service has sent.
    void removeInsight(const Ks::HString& id);
    /// Returns nothing if neither a built-in tip nor one from the service has this id.
    std::optional<Insight> getInsightById(const Ks::HString& id);
    /// Returns the record of a tip from the service. If there is none, makes one.
    Insight getOrCreateCustomInsight(const Ks::HString& id, const Ks::HString& userInsightId);
    /// Returns the tips with this status, without disabled ones. The tip that has had the status for the
    /// longest time is the first.
    std::vector<Insight> getInsightsByStatus(InsightStatus status) const;

    /// Saves the profile after a few seconds, so that several commands cause only one write.
    void saveCacheAsync();
    /// If `saveCacheAsync` is waiting, saves the profile now.
    void saveCache();
    /// Loads the profile of the signed-in user. Unsaved changes are lost.
    void loadCache();

private:
    friend class LocalRulesEngine;
    InsightsManager();
    const Ks::JSONNode& tips();
    void onAuthenticated(Ks::AuthenticationEvent&) override;
    void onLoggedOut(Ks::AuthenticationEvent&) override;
    void applicationClosing(ApplicationEvent&) override { saveCache(); }

    std::optional<Ks::JSONNode> tips_;
    Ks::JSONNode profile_;
    /// Empty when no user is signed in.
    std::filesystem::path file_;
    QTimer saving_;
};

/// Counts the commands that the user runs, and selects matching tips. A tip matches when the commands in its
/// "after" have run "times" times in total, and none of those in its "unless" has ever run.
class LocalRulesEngine : CommandEventSite {
public:
    static LocalRulesEngine* get();

    /// Returns the number of runs of each command.
    std::map<Ks::HString, int> getEvents() const;
    /// Returns the number of runs of all commands together.
    int getVocabularyCount() const;
    /// Deletes the counts.
    void clear();
    /// Fires events for tips that have begun to match, and for those that are no longer useful.
    void evaluate();

private:
    LocalRulesEngine();
    void commandBegin(CommandEvent& event) override;
    static Ks::JSONRef counts();
};

}  // namespace Ku
