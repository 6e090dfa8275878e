#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/NetworkMonitor.h"

#include <QtCore/QTimer>

#include <future>

namespace Ks {
struct NWReqInfo;
namespace CloudBrowser {
class Tenant;
}
}  // namespace Ks

namespace Ku {

namespace Cloud {

/// Forwards the events of the sign-in service to the `CloudSessionManager`. While a session is starting, only
/// sign-ins are forwarded.
class PulsaroEventHandler : public Ks::PulsaroEventSite {
public:
    ~PulsaroEventHandler() override;
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override;
    void onAuthenticated(Ks::AuthenticationEvent& event) override;

    bool sessionStarting = false;
};

}  // namespace Cloud

/// Manages the user's session: signs him in when the program starts, selects his hub, and closes designs and
/// handles uploads when he signs out. Must be used on the user-interface thread unless stated otherwise.
class CloudSessionManager : public QTimer, public Ks::CloudStatusEventSite {
public:
    /// The state of the user's hub, or the reason why it is unknown. The names appear in the log.
    /// `eProgressProblem` means that a request took too long or was cancelled. `eSkipCheckAndUseChache` means
    /// that cached data are used, since the service has refused the request or hasn't sent a list of hubs.
    enum HubStatus {
        eReady = 0,
        eConfigurationPending = 1,
        eConfigurationInProgress = 2,
        eConfigurationFailed = 3,
        eUnexpectedJson = 4,
        eProgressProblem = 5,
        eEmptyStringResponse = 6,
        eNoProjectsAtAll = 7,
        eNoUsableProjects = 8,
        eServersDown = 9,
        eTryToLoginAgain = 10,
        eSkipCheckAndUseChache = 11,
        eTryToLoginAgainAfterRateLimitError = 12,
        eUnknownHubStatus = 13
    };
    static Ks::HString toString(HubStatus status);

    static CloudSessionManager* get();
    ~CloudSessionManager() override;

    // ---- starting
    /// Signs the user in and finds his hub. Returns whether this succeeded. If he is already signed in, his
    /// session starts anew.
    bool startSession();
    /// Tries to start a session until this succeeds or the user closes the sign-in page; an automated run
    /// tries only once. Returns false only if the program is about to end or another start is still running.
    bool startSessionUntilHubReady();
    /// Signs the user in if nobody is signed in. Then shows what the user has chosen for the start: the home
    /// tab or a new design. Returns false if it has shown neither, for example because the user has closed
    /// the sign-in page.
    bool ensureSessionAndActivateUI();
    /// Whether there is a user who can answer questions about the session.
    bool showDialogs() const;
    /// Whether the user can be asked to sign in now. He isn't asked without a network, in automated runs, or
    /// after he has closed the sign-in page. Also true if a script has given a name and a password.
    bool showLoginDialog() const;
    /// Tells the user that he can't sign in because there is no connection.
    void showNoConnection() const;
    /// Shows in the window what the program is doing, until the caller's `WorkspaceWallpaperEnabler` ends.
    static void showStage(const Ks::HString& key, const Ks::HString& text);

    // ---- ending
    /// Signs out as soon as the current command has ended.
    void addLogoutTask();
    /// Signs the user out. With `exitApplication`, the program then ends. Always returns true.
    bool logOut(bool exitApplication) const;

    // ---- hubs
    /// Returns the state of the hub: the current one from the service or, with `cachedOnly` or without a
    /// network, the last known one. Can be called on any thread.
    HubStatus hubStatus(bool cachedOnly);
    static Ks::HString getAllHubsJson(int& httpCode);
    /// Creates a hub for a user who has none. Returns the service's answer as JSON, or an empty text after a
    /// failure. This may take minutes. Can be called on any thread.
    Ks::HString createDefaultSite(int& httpCode, const std::shared_ptr<Ks::NWReqInfo>& request);
    Ks::HString createDefaultSite(const Ks::HString& baseUrl, bool personal, int& httpCode,
                                  const std::shared_ptr<Ks::NWReqInfo>& request);
    static Ks::HString getSiteUrlFromCreateJson(const Ks::HString& document);
    /// Makes this hub the current one. If another one was current before, fires an event. `reason` is the id
    /// of the project for which the user switches, or empty. It only appears in the log and in the event.
    void setHubAndSendEvent(const std::shared_ptr<Ks::CloudBrowser::Tenant>& hub, const Ks::IString& reason);

protected:
    void connectivityChanged(Ks::ConnectivityChangeEvent& event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    friend class Cloud::PulsaroEventHandler;
    friend class HubStatusTest;
    CloudSessionManager();

    // ---- sign-in
    bool __startSession();  // NOLINT(bugprone-reserved-identifier)
    bool authenticate(bool& retry);
    void setUpSignIn() const;
    bool waitForRunningLogin() const;
    bool reportFailedLogin() const;
    void takeOverUser();
    void forceOffline() const;
    bool whenAuthenticated_postCheck(HubStatus status);
    bool settleOnHub();
    void leaveWithoutHub() const;
    void userIdUpdated();
    void updateUserFilterData() const;
    void onAuthenticated() const;
    bool initializeCloudFileStore() const;
    void checkTimeStamp();
    void stampTime();

    // ---- events of the sign-in service
    void pulsaroEventHandler(Ks::PulsaroEvent& event);
    void whenSignedIn();
    void whenSigningOut();
    void whenSignedOut();
    void closeAllDocuments() const;
    /// Removes the user's data from the session, so that the next user doesn't see them.
    void forgetUser();

    // ---- messages
    void showErrorMsg(int code) const;

    // ---- hubs
    /// The service's answer to the request for the list of the user's hubs.
    struct HubsAnswer {
        int httpCode = 200;
        Ks::HString json;
    };
    /// Finds out whether the user has a usable hub, and helps him to get one. Like the functions that it
    /// calls, returns nothing if the session can't continue: the user was signed out, or the program is
    /// ending.
    std::optional<HubStatus> checkHubStatus();
    bool awaitHubs(HubsAnswer& answer);
    std::optional<HubStatus> evaluate(const HubsAnswer& answer);
    std::optional<HubStatus> repair(HubStatus status, HubsAnswer answer);
    std::optional<HubStatus> handleHubStatus(HubStatus status, bool personal = true) const;
    bool PersonalHubRetirement();
    std::optional<HubStatus> createOrJoinTeam(HubStatus status,
                                              const std::shared_ptr<Ks::NWReqInfo>& request);
    HubStatus getHubStatusFromJson(const Ks::HString& json, int httpCode);
    bool hubHttpResponseInvalid(const Ks::HString& json, int httpCode);
    static int countFromJson(const Ks::HString& json);
    std::shared_ptr<Ks::CloudBrowser::Tenant> discoverCurrentHub() const;

    std::unique_ptr<Cloud::PulsaroEventHandler> eventHandler;
    Ks::IString userId;
    /// The time of the sign-in or the last `checkTimeStamp`, in seconds since the machine was started.
    std::int64_t lastTimeStamp = 0;
    Ks::HString teamHubUrl;
    const bool showCloudDialogs;
    const bool automatedRun;
    const bool autoRegister;
    const bool buildMachine;
    std::atomic<HubStatus> lastHubStatus{eUnknownHubStatus};
    /// The list of hubs, which is requested during the sign-in.
    std::future<HubsAnswer> hubsJsonFuture;
    /// Requests of previous sessions, which may still be running.
    std::vector<std::future<HubsAnswer>> lateHubsJson;
};

}  // namespace Ku
