#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <functional>

namespace Ks {

/// The usage-data service as the program sees it: whose session this is, and the insights that the service
/// sends for it. On the user-interface thread only.
class VDPWrapper {
public:
    /// Gets {"<session id>": [{"id": …, "jsonPayload": {…}}]} and returns 0 when it took them.
    using InsightCallback = std::function<int(const char* records)>;

    static VDPWrapper* get();

    /// Empty while nobody is signed in.
    const HString& sessionId() const { return sessionId_; }
    const IString& zephyroId() const { return userId_; }
    /// Another user begins another session, in which insights are on unless their flag is off.
    void zephyroId(const IString& userId);

    bool isInsightsEnabled() const { return insightsEnabled_; }
    void enableInsight(bool value) { insightsEnabled_ = value; }
    void registerInsightCallback(InsightCallback callback) { callback_ = std::move(callback); }
    /// Returns false when nobody takes insights now.
    bool deliver(const HString& records) const;

    /// Where the service keeps what it knows of a user.
    static std::filesystem::path profileFile(const IString& userId);

private:
    VDPWrapper() = default;
    HString sessionId_;
    IString userId_;
    bool insightsEnabled_ = false;
    InsightCallback callback_;
};

}  // namespace Ks
