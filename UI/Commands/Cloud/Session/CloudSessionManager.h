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

/// Passes on what the sign-in service tells. While a session starts, only that somebody has signed in.
class PulsaroEventHandler : public Ks::PulsaroEventSite {
public:
    ~PulsaroEventHandler() override;
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override;
    void onAuthenticated(Ks::AuthenticationEvent& event) override;

    bool sessionStarting = false;
};

}  // namespace Cloud

/// Brings the user's session up when the program starts, keeps it alive, and takes it down when the user
/// signs out: who is signed in, with which hub, and what becomes of open designs and uploads. On the
/// user-interface thread only, except where a comment says otherwise.
class CloudSessionManager : public QTimer, public Ks::CloudStatusEventSite {
public:
    /// How the user's hub is. The names are part of the log.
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

    // Starting.
    /// Signs the user in and finds the hub. Answers whether somebody is signed in.
    bool startSession();
    /// Until there is a session, or the user doesn't want one. False only when the program is about to end.
    bool startSessionUntilHubReady();
    /// The same later on, before something is shown that needs a session.
    bool ensureSessionAndActivateUI();
    /// Whether there is a person to answer questions about the session.
    bool showDialogs() const;
    /// Whether the sign-in page may be shown now.
    bool showLoginDialog() const;
    /// Says why nobody can sign in while there is no connection.
    void showNoConnection() const;
    /// Says in the window what goes on while it shows its title picture.
    static void showStage(const Ks::HString& key, const Ks::HString& text);

    // Ending.
    /// Signs out as soon as the current command has ended.
    void addLogoutTask();
    /// Answers whether nobody is signed in any more.
    bool logOut(bool exitApplication) const;

    // Hubs.
    /// How the hub is: asked now, or as it was last seen. From any thread.
    HubStatus hubStatus(bool cachedOnly);
    static Ks::HString getAllHubsJson(int& httpCode);
    /// Makes the hub of a user who has none, and answers the service's document; it is empty when that
    /// failed. May take minutes. From any thread.
    Ks::HString createDefaultSite(int& httpCode, const std::shared_ptr<Ks::NWReqInfo>& request);
    Ks::HString createDefaultSite(const Ks::HString& baseUrl, bool personal, int& httpCode,
                                  const std::shared_ptr<Ks::NWReqInfo>& request);
    static Ks::HString getSiteUrlFromCreateJson(const Ks::HString& document);
    /// Works with another hub from now on, and tells everybody. `reason` travels with the news.
    void setHubAndSendEvent(const std::shared_ptr<Ks::CloudBrowser::Tenant>& hub, const Ks::IString& reason);

protected:
    void connectivityChanged(Ks::ConnectivityChangeEvent& event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    friend class Cloud::PulsaroEventHandler;
    friend class HubStatusTest;
    CloudSessionManager();

    // Sign-in.
    bool __startSession(Ks::IString& errors);
    bool authenticate(bool& retry);
    void setUpSignIn() const;
    bool waitForRunningLogin() const;
    bool reportFailedLogin(bool& retry) const;
    void takeOverUser();
    void forceOffline() const;
    bool whenAuthenticated_postCheck(bool& signedIn, HubStatus status);
    bool settleOnHub();
    void leaveWithoutHub() const;
    void userIdUpdated();
    void updateUserFilterData() const;
    void onAuthenticated() const;
    bool initializeCloudFileStore() const;
    void checkTimeStamp();
    void stampTime();

    // What the sign-in service tells.
    void pulsaroEventHandler(Ks::PulsaroEvent& event);
    void whenSignedIn();
    void whenSigningOut();
    void whenSignedOut();
    void closeAllDocuments() const;
    /// The next user must not meet anything of this one.
    void forgetUser();

    // Messages and what belongs to the user.
    void showErrorMsg(int code) const;

    // Hubs.
    bool checkHubStatus(HubStatus& status, Ks::IString& errors);
    struct HubCheck;
    void askForHubs(HubCheck& check);
    bool classify(HubCheck& check);
    bool repair(HubCheck& check, Ks::IString& errors);
    bool makeHub(HubCheck& check, Ks::IString& errors);
    HubStatus getHubStatusFromJson(const Ks::HString& json, int httpCode);
    bool hubHttpResponseInvalid(const Ks::HString& json, int httpCode);
    static int countFromJson(const Ks::HString& json);
    bool handleHubStatus(HubStatus status, bool& stop, bool personal) const;
    bool PersonalHubRetirement(HubStatus& status);
    bool createOrJoinTeam(bool showPicker, HubStatus& status);
    std::shared_ptr<Ks::CloudBrowser::Tenant> discoverCurrentHub(bool& found) const;

    std::unique_ptr<Cloud::PulsaroEventHandler> eventHandler;
    Ks::IString userId;
    std::int64_t lastTimeStamp = 0;  // seconds since the machine was started
    Ks::HString teamHubUrl;
    const bool showCloudDialogs;
    const bool automatedRun;
    const bool autoRegister;
    const bool buildMachine;
    std::atomic<HubStatus> lastHubStatus{eUnknownHubStatus};
    /// HTTP code and hub document, asked for while the sign-in goes on.
    std::future<std::pair<int, Ks::HString>> hubsJsonFuture;
    /// Those of former sessions.
    std::vector<std::future<std::pair<int, Ks::HString>>> lateHubsJson;
};

}  // namespace Ku
