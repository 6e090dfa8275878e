/*
 * Runs the update service for as long as the program is open. The service is started with the
 * command object as its notifier, and checks are then triggered by a ten-minute timer, a sign-in,
 * an event or the command itself. The service reports back through events and notifier calls,
 * which turn into dialogs, notices, a progress window or a restart. Work that has to wait for the
 * user goes into a task queue, where a task is repeated until it returns true. One stop source
 * ends all of this: after it is set, queued tasks finish without doing anything and a wait for the
 * proxy login returns.
 */
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Application/Updates/UpdateDialogs.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <condition_variable>

namespace Ku::Commands {

using Ks::appLog;
using Ks::IString;
using Ks::LiveUpdateEvent;
using Ks::LiveUpdateMgr;
using Ks::LogType;
using namespace std::chrono_literals;

namespace {

Ks::LiveUpdateBase& service() {
    return *Ks::LiveUpdateBase::get();
}

// Passes no argument, unlike the menu entry in UpdateCommands.cpp, which passes true. It is a
// plain function so that the command, the timer and the event handlers can share it.
void checkForUpdates() {
    service().updateIfAvailable();
}

// The restart is requested from the service and not through the exit call, which is told to do
// nothing afterwards. The request therefore has to be made before the exit begins.
void restartAfter(const Ks::HString& handler, bool isRequested) {
    service().requestRestart(true);
    appLog(LogType::information, "CheckUpdatesCmdDef::" + handler + ": exitApplication");
    Utility::UI::exitApplication(Utility::UI::AfterExit::nothing, isRequested);
}

/// Sends a notice, unless there is already one with this `clientId` or the application is offline. Returns
/// whether it was sent. `kind` is one of `Ks::OldNotificationType::Kind`.
bool notifyOnce(const IString& clientId, const IString& title, const IString& message, int kind) {
    auto* const center = Ks::OldNotificationCenter::get();
    std::vector<Ks::Notification*> earlier;
    center->notificationsByClientID(clientId, earlier);
    // A notice that is still in the center blocks a second one with the same id, so repeated
    // checks with the same result don't pile up entries.
    if (Ks::OfflineFileCache::get()->isOffline() || !earlier.empty())
        return false;
    center->sendNotification(title, {}, Ks::Strings::sanitizeName(message), {}, clientId,
                             Ks::OldNotificationType::makeByType(kind));
    return true;
}

/// Returns false while the user works in another program or a dialog is open. The task is then repeated.
bool showUpdateInJobStatus() {
    // Qt reports no active window while another program has the focus. Both conditions are tested
    // again each time the task is repeated, so the dialog appears once the user is back and free.
    if (!QApplication::activeWindow() || QApplication::activeModalWidget())
        return false;
    appLog(LogType::information, "Live-update|Executing ShowUpdateInJobStatusTask ...");
    CommandMgr::get()->executeCommand(L"ShowJobManagerDlgCmd",
                                      CommandContext::activeContext(CommandContext::programCode));
    appLog(LogType::information, "Live-update|Executing ShowUpdateInJobStatusTask done");
    return true;
}

// The login dialog changes the two strings in place. After a cancel they still hold the old
// values, so writing them back then changes nothing.
void promptForProxyLogin(const IString& reason) {
    auto& options = *Ks::NetworkOptionGroup::get();
    IString user = options.proxyUser(), password = options.proxyPassword();
    QTProxyLoginDialog::ProxyLogin(reason, user, password);
    options.proxyUser(user);
    options.proxyPassword(password);
}

}  // namespace

/// Determines when the update service checks for updates, and shows the results. The service's thread and all
/// timers stop with this object.
class CheckUpdatesCmdDef : public SimpleCommand,
                           private Ks::IUpdateNotifier,
                           private Ks::LiveUpdateEventSite,
                           private Ks::NotificationsEventSite,
                           private Ks::NimboEventSite,
                           private ApplicationEventSite {
public:
    CheckUpdatesCmdDef()
        : SimpleCommand({.id = "CheckUpdatesCommand",
                         .name = localizedString("CheckUpdatesCommand", "Check for Updates"),
                         .icon = Resources::CheckUpdates(),
                         .textCommand = {"CheckUpdatesCmd", "CheckUpdates."},
                         .undisturbing = true,
                         .applies = [] { return false; },
                         .run = checkForUpdates}) {
        // The service gets this object as its notifier and can call notifyProgress, notifyDone and
        // notifyCredentials from here on, until stop() ends it.
        service().start(this);
        Ks::NotificationsEventSource::get()->subscribe(this);
        Ks::LiveUpdateEventSource::get()->subscribe(this);
        Ks::NimboEventSource::get()->subscribe(this);
        ApplicationEventSource::get()->subscribe(this);
        QObject::connect(&checkTimer_, &QTimer::timeout, checkForUpdates);
        QObject::connect(&snoozeTimer_, &QTimer::timeout, [] {
            Ks::LiveUpdateEventSource::get()->fire(&LiveUpdateEventSite::snoozeCheckExpiration);
        });
        // Starting a running QTimer restarts it, so several showUpdate events within the delay
        // lead to one task. The timers are members, so the captured pointer can't outlive this
        // object.
        showTimer_.setSingleShot(true);
        QObject::connect(&showTimer_, &QTimer::timeout,
                         [this] { queue("ShowUpdateInJobStatusTask", showUpdateInJobStatus); });
    }
    ~CheckUpdatesCmdDef() override { stop(); }

private:
    /// Can be called from any thread. The task is dropped if this object stops before it runs.
    void queue(const char* name, std::function<bool()> task) {
        // A stopped task returns true, which counts as finished. With false it would be repeated
        // forever. The token is copied into the task, so it can be tested even after this object
        // is gone.
        Ks::Application::get()->tasks()->add(Ks::LambdaTask::make(
            [stopped = life_.get_token(), task] { return stopped.stop_requested() || task(); }, name));
    }

    /// Asks a question that can end the program. If the user is answering a dialog, waits for its end.
    void askWhenFree(const char* name, const std::function<void()>& ask) {
        // The comma expression runs the question only if no dialog is open, and then yields true
        // so that it isn't asked again. With an open dialog the result is false, and the same
        // attempt goes into the queue.
        const auto attempt = [ask] { return !DialogScript::get()->current() && (ask(), true); };
        if (!attempt())
            queue(name, attempt);
    }

    // Runs when the application closes and again in the destructor, so each step must bear
    // repetition. The second delete does nothing, since the QPointer has become null.
    void stop() {
        for (QTimer* timer : {&checkTimer_, &snoozeTimer_, &showTimer_})
            timer->stop();
        // Must come before the service is stopped. The service's thread may be waiting in
        // notifyCredentials for a login, and this request is what wakes it without an answer.
        life_.request_stop();
        service().stop();
        delete progress_;
    }

    // ---- when to check

    void applicationReady(ApplicationEvent&) override {
        // With the snooze feature there is neither a first check nor a ten-minute timer. Checks
        // then come from a sign-in, triggerUpdate or the commands.
        if (LiveUpdateMgr::snoozeFeatureEnabled())
            return;
        checkForUpdates();
        checkTimer_.start(10min);
    }
    void applicationClosing(ApplicationEvent&) override { stop(); }
    void onLoggedInEvent(Ks::LoggedInEvent& event) override {
        // Queued, so that the check doesn't run inside the login event. A logout sends the same
        // event and is ignored.
        if (event.loggedIn())
            queue("CheckForUpdates", [] { return checkForUpdates(), true; });
    }
    void triggerUpdate(LiveUpdateEvent&) override { checkForUpdates(); }

    void startCheckSnoozeExpirationTimer(LiveUpdateEvent&) override {
        if (!LiveUpdateMgr::snoozeFeatureEnabled())
            return;
        // The timer repeats until it is stopped. Each timeout fires snoozeCheckExpiration, and
        // whoever handles that event decides whether the snooze is over.
        snoozeTimer_.start(std::chrono::minutes(LiveUpdateMgr::snoozeCheckInterval()));
        appLog(LogType::information, "Live-update|Start timer for snooze expiration check.");
    }
    void stopCheckSnoozeExpirationTimer(LiveUpdateEvent&) override {
        if (!LiveUpdateMgr::snoozeFeatureEnabled())
            return;
        snoozeTimer_.stop();
        appLog(LogType::information, "Live-update|Stop timer for snooze expiration check.");
    }

    // ---- results of a check

    void blockedByDraconian(Ks::LiveUpdateDraconianBlockEvent& event) override {
        // The event is captured by value, because the question may be asked long after this
        // handler has returned.
        askWhenFree("BlockedVersion", [event] { UpdateDialogs::showBlocked(event); });
    }
    void majorUpdateRequested(LiveUpdateEvent&) override {
        askWhenFree("MajorUpdate", UpdateDialogs::askAboutMajorUpdate);
    }
    void updateByHubCompatibility(Ks::LiveUpdateHubCompatibilityEvent& event) override {
        // Asked at once, without waiting for another dialog to end as the two questions above do.
        UpdateDialogs::askAboutHub(event);
    }
    // An info of "1" shows the job status without delay, and anything else after 15 seconds.
    void showUpdate(LiveUpdateEvent& event) override { showTimer_.start(event.info == L"1" ? 0s : 15s); }

    void updateNotifyAdmin(LiveUpdateEvent& event) override {
        notifyOnce(L"8605AFC7-61B1-439C-96F2-66DF78D7A94A",
                   localizedString("NotifyAdminTitleStr", "Update Available"),
                   localizedString("NotifyAdminString",
                                   "Please notify your administrator that a new update is available") +
                       event.info,
                   Ks::OldNotificationType::finished);
    }
    void updateUninstallError(LiveUpdateEvent& event) override {
        // The server is asked about a block only if the notice was really sent. While an earlier
        // notice is still there, or offline, a further error causes no request.
        if (notifyOnce(L"AED22CC1-C50C-4FE3-90DE-6A31620D1396",
                       localizedString("UninstallErrorTitleStr", "Uninstall Error"),
                       localizedString("DownloadErrorStr",
                                       "An error occurred while uninstalling the application.\n\n") +
                           event.info,
                       Ks::OldNotificationType::failed))
            service().checkServerBlock();
    }
    void onActivateNotification(Ks::ActivateNotificationEvent& event) override {
        // The notification may have been removed by the time the event arrives, so its existence
        // is tested before its client id is read.
        if (!Ks::OldNotificationCenter::get()->exists(event.notification()))
            return;
        const IString& clientId = event.notification()->contextInfo().clientID();
        if (clientId == Ks::LiveUpdateBase::restartNotice)
            restartAfter("onActivateNotification", true);
        else if (clientId == Ks::LiveUpdateBase::failureNotice)
            openFile(Ks::AppLogMgr::get()->file());
    }

    // ---- the download

    /// Fires an event, which is delivered on the user-interface thread.
    void notifyProgress(double fraction) override {
        Ks::LiveUpdateEventSource::get()->fire(&LiveUpdateEventSite::updateProgress,
                                               LiveUpdateEvent({}, fraction));
    }
    void updateProgress(LiveUpdateEvent&) override {
        // Minor updates are downloaded without a window. For a major one, the window is created at
        // the first progress event and reused for the later ones.
        if (!service().majorUpdate())
            return;
        if (!progress_)
            progress_ = new UpdateProgressDialog;
        progress_->displayProgress(service().progress());
    }
    // Harmless if no window was opened, since deleting a null pointer does nothing. The QPointer
    // is null again afterwards, so the next download gets a new window.
    void notifyDone() override { delete progress_; }
    void updateDownloadCompleted(LiveUpdateEvent&) override {
        notifyDone();
        if (service().majorUpdate())
            askWhenFree("RestartAfterUpdate", [] { restartAfter("updateDownloadCompleted", false); });
    }
    void updateDownloadError(LiveUpdateEvent&) override {
        notifyDone();
        // While offline, the lost connection explains the error and the server couldn't be reached
        // anyway.
        if (!Ks::OfflineFileCache::get()->isOffline())
            service().checkServerBlock();
    }

    // ---- the proxy

    IString notifyCredentials(const IString& reason, bool prompt) override {
        if (prompt) {
            // The caller blocks here until the user has answered, so it must not be the thread
            // that runs the queued tasks. The task would otherwise never get its turn.
            std::unique_lock lock(credentialLock_);
            credentialsUpdated_ = false;
            queue("UpdateQueryProxyCredentials", [this, reason] {
                promptForProxyLogin(reason);
                // Locked only after the dialog has closed. The flag is set under the lock, so the
                // waiting thread can't miss the change between testing it and falling asleep.
                const std::lock_guard answered(credentialLock_);
                credentialsUpdated_ = true;
                credentialsChanged_.notify_all();
                return true;
            });
            // Releases the lock while waiting. It ends with an answer or with stop(), and in both
            // cases the stored login is returned below, whether or not the user has changed it.
            credentialsChanged_.wait(lock, life_.get_token(), [this] { return credentialsUpdated_; });
        }
        const Ks::JSONNode login;
        login["username"] = Ks::NetworkOptionGroup::get()->proxyUser();
        login["password"] = Ks::NetworkOptionGroup::get()->proxyPassword();
        return login.toIString();
    }

    // Can't be reset: after the first stop, this object runs no more queued tasks.
    std::stop_source life_;
    QTimer checkTimer_, snoozeTimer_, showTimer_;
    QPointer<UpdateProgressDialog> progress_;
    std::mutex credentialLock_;
    // The plain std::condition_variable has no wait that takes a stop token.
    std::condition_variable_any credentialsChanged_;
    bool credentialsUpdated_ = false;
};
KU_ADDIN_MEMBER(CheckUpdatesCmdDef);

}  // namespace Ku::Commands
