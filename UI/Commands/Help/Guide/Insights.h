#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"

#include <QtCore/QTimer>

#include <map>

namespace Ku {

inline constexpr char guideFeatureFlag[] = "common-veltra-insights";

/// `matched`: it fits what the user does. `submitted`: the user has closed it. `disabled`: the user has
/// found out what it tells.
enum class InsightStatus {
    none = 0,
    like = 1,
    unlike = 2,
    matched = 3,
    shown = 4,
    disabled = 5,
    submitted = 6
};

/// What became of one tip. A view of its record in the user's profile.
class Insight {
public:
    Insight(Ks::HString id, const Ks::JSONRef& record) : id_(std::move(id)), record_(record) {}

    const Ks::HString& getId() const { return id_; }
    /// The service's name for the delivery of this tip to this user.
    void setUserInsightId(const Ks::HString& id) const { record_["userInsightId"] = id; }
    void recordStatus(InsightStatus status, const Ks::HString& comment = {}) const;
    bool hasStatus(InsightStatus status) const { return getTimeStamp(status) != 0; }
    /// Milliseconds since 1970; 0 without this status.
    std::int64_t getTimeStamp(InsightStatus status) const;
    /// Takes it off the list for a week.
    void snooze() const;
    bool isSnoozed() const;

private:
    Ks::HString id_;
    Ks::JSONRef record_;
};

class InsightEvent : public Ks::Event {
public:
    InsightEvent(Ks::HString id, Ks::HString title, bool expire)
        : id(std::move(id)), title(std::move(title)), expire(expire) {}
    Ks::HString id, title;
    /// The tip is no longer of use.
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

/// The tips of Resources/Guide/insights.json, and the signed-in user's profile: which commands they have
/// used, and what became of each tip.
class InsightsManager : Ks::PulsaroEventSite, ApplicationEventSite {
public:
    static InsightsManager* get();

    bool featureEnabled() const;
    bool guideDisabled() const { return profile_["guideDisabled"].asBool(); }
    void guideDisabled(bool value);
    /// Whether this is the user's first session.
    bool firstLaunch() const;
    void analyticsFFStateEvent(bool isFirstLaunch) const;

    /// The tips as the page draws them, those from the service last. With `samples`, our own are marked to be
    /// shown.
    Ks::JSONNode getInsights(bool samples);
    /// A tip that the service has sent fits the user until they close it.
    void addInsight(const Ks::JSONRef& tip);
    /// Takes such a tip back.
    void removeInsight(const Ks::HString& id);
    /// Nothing for an id that is neither a tip's nor a custom insight's.
    std::optional<Insight> getInsightById(const Ks::HString& id);
    /// The record of a tip that the service has sent.
    Insight getOrCreateCustomInsight(const Ks::HString& id, const Ks::HString& userInsightId);
    /// Oldest first, without those that are disabled.
    std::vector<Insight> getInsightsByStatus(InsightStatus status) const;

    /// Writes the profile in a few seconds, so that a run of commands costs one write.
    void saveCacheAsync();
    /// Writes it now, if it has changed.
    void saveCache();
    /// Takes the profile of whoever is signed in.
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
    /// Empty while nobody is signed in.
    std::filesystem::path file_;
    QTimer saving_;
};

/// Counts the commands that the user runs, and picks the tips that fit. A tip fits when the commands under
/// its "after" have run "times" times together, and none under its "unless" ever has.
class LocalRulesEngine : CommandEventSite {
public:
    static LocalRulesEngine* get();

    /// How often each command has run.
    std::map<Ks::HString, int> getEvents() const;
    /// How many runs there have been in all.
    int getVocabularyCount() const;
    /// Forgets the counts.
    void clear();
    /// Announces the tips that fit now and didn't before, and those that are of no use any more.
    void evaluate();

private:
    LocalRulesEngine();
    void commandBegin(CommandEvent& event) override;
    static Ks::JSONRef counts();
};

}  // namespace Ku
