#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <functional>

namespace Ks {

/// Access to the service for usage data: the session of the signed-in user, and the insights that the service
/// sends. Must be used on the user-interface thread.
class VDPWrapper {
public:
    /// Called with {"<session id>": [{"id": …, "jsonPayload": {"title": …, "text": …, …}}]}. Returns 0 if it
    /// has accepted the insights.
    using InsightCallback = std::function<int(const char* records)>;

    static VDPWrapper* get();

    /// Empty if nobody is signed in.
    const HString& sessionId() const { return sessionId_; }
    const IString& zephyroId() const { return userId_; }
    /// Sets the signed-in user. For another user, a new session begins, in which insights are on unless the
    /// flag "common-veltra-insights" is off.
    void zephyroId(const IString& userId);

    bool isInsightsEnabled() const { return insightsEnabled_; }
    void enableInsight(bool value) { insightsEnabled_ = value; }
    void registerInsightCallback(InsightCallback callback) { callback_ = std::move(callback); }
    /// Passes insights to the callback. Returns false if insights are off or no callback accepts them.
    bool deliver(const HString& records) const;

    /// The file in which the guide stores how often a user has run each command, and which tips he has seen.
    static std::filesystem::path profileFile(const IString& userId);

private:
    VDPWrapper() = default;
    HString sessionId_;
    IString userId_;
    bool insightsEnabled_ = false;
    InsightCallback callback_;
};

}  // namespace Ks
