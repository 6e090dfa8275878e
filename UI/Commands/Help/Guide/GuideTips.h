#pragma once

#include "UI/Commands/Help/Guide/Insights.h"

namespace Ku::Commands {

class VeltraGuideController;

/// Passes new tips to the guide's page. While the panel is closed, counts them, and tells the user when there
/// are several.
class GuideTips : InsightsEventSite {
public:
    explicit GuideTips(VeltraGuideController& guide);
    ~GuideTips() override;

    /// Receives tips for the user from the service. Returns 0 if the text contains tips, 1 if it contains
    /// only ids of tips, and -1 if it contains nothing for this session.
    int insightCallbackFuntion(const char* text);
    /// Sends `payload` to the page: the new tips if `areNew`, otherwise only ids. The number of `ids` counts
    /// for the notice about new tips.
    void updateInsights(const Ks::HString& payload, const Ks::JSONRef& ids, bool areNew);
    /// Lets the notice about new tips appear again, which is shown only once in a session.
    void allowNotice() { m_newInsightNotificationShown = false; }

private:
    void showInsight(InsightEvent& event) override;
    void userLoggedOut(Ks::Event&) override { allowNotice(); }
    /// Counts new tips while the panel is closed, and shows the notice when there are enough.
    void showNewInsightsNotification(int count);

    VeltraGuideController& guide_;
    bool m_newInsightNotificationShown = false;
};

}  // namespace Ku::Commands
