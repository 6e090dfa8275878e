#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Updates/LiveUpdateEvents.h"

#include <filesystem>
#include <thread>

namespace Ks {

struct FileDownload;

/// Shows the work of the update service to the user.
class IUpdateNotifier {
public:
    /// Called on the thread of the update service.
    virtual void notifyProgress(double fraction) = 0;
    /// Called on the user-interface thread when the download has ended or failed.
    virtual void notifyDone() = 0;
    /// Returns the login for the proxy, as `{"username":"…","password":"…"}`. With `prompt`, the user is
    /// asked for it first. Called on the thread of the update service, which waits for his answer.
    virtual IString notifyCredentials(const IString& reason, bool prompt) = 0;

protected:
    ~IUpdateNotifier() = default;
};

/// The update service: finds updates and downloads them. It never installs or runs what it has downloaded.
///
/// The setting "updateSource" names a folder or an address that holds `update.json`:
///     {"version": "2.1.0", "package": "veltra-2.1.0.tar.gz", "sha256": "…",
///      "minimumVersion": "1.4", "minimumSystem": "5.10", "withdrawn": "1.5.0"}
/// The package is in the same place. The last line is optional. Program versions older than "minimumVersion"
/// and the "withdrawn" one can't be used any more, nor can systems with a kernel older than "minimumSystem".
/// Must be used on the user-interface thread; it fetches files on a thread of its own.
class LiveUpdateBase : private LiveUpdateEventSite {
public:
    static LiveUpdateBase* get();

    /// Sets the notifier, which is used until `stop`, and forgets what was found before.
    void start(IUpdateNotifier* notifier);
    /// Ends the running work and waits for it. If the notifier is waiting for the user's login, the caller
    /// has to end that wait first.
    void stop();

    /// Looks for an update, unless a check or a download is running. With `userAsked`, the user is also told
    /// when there is none.
    void updateIfAvailable(bool userAsked = false);
    /// Downloads the update that was found.
    void download();
    /// Called when the program goes offline. Makes the running check or download fail.
    void abort() { aborted_ = true; }
    /// Called after the question whether to download a major update. Downloads it if `update` is true.
    void draconianDialogComplete(bool update);
    /// Finds out whether a failure was due to a server that can't be reached, and tells the user.
    void checkServerBlock();

    /// Whether the next exit starts the program again.
    void requestRestart(bool value) { restartRequested_ = value; }
    bool restartRequested() const { return restartRequested_; }

    bool isWorking() const { return worker_.joinable(); }
    enum class Stage { none, available, downloading, downloaded, failed };
    Stage stage() const { return stage_; }
    /// Whether the last check has found a new major version and asked the user to update or quit.
    bool majorUpdate() const { return major_; }
    IString version() const { return release_["version"].asIString(); }
    double progress() const { return progress_; }
    /// Whether only an administrator may change this installation.
    static bool queryGlobal();
    /// The folder for downloaded packages.
    static std::filesystem::path packageFolder();

    /// The client ids of the notices about updates. A click on the first notice restarts the program, a click
    /// on the second opens the log.
    static constexpr const wchar_t* restartNotice = L"35337C58-027C-4D91-8D36-3F0E6D18E702";
    static constexpr const wchar_t* failureNotice = L"CF88B8E1-E56F-440E-869A-D722475BFA2F";

    /// From now on, downloads fail without a user name, as behind a proxy that needs one.
    void playProxy() { playsProxy_ = true; }

private:
    LiveUpdateBase();

    void run(std::function<Status()> work, std::function<void(const Status&)> done);
    void fetchDescription(std::function<void(const Status&, const JSONNode&)> done);
    Status fetch(FileDownload download) const;
    Status fetchPackage(const HString& url, const std::filesystem::path& file, const HString& sha256) const;
    void decide(const JSONNode& release, bool userAsked);
    void offerMinor(bool isNews, bool userAsked);
    void finishDownload(const Status& status);
    std::filesystem::path packageFile() const;

    void minorUpdateRequested(LiveUpdateEvent&) override { stage_ = Stage::available; }
    void updateNoAction(LiveUpdateEvent&) override { stage_ = Stage::none; }
    void updateProgress(LiveUpdateEvent& event) override;
    void updateDownloadCompleted(LiveUpdateEvent&) override { stage_ = Stage::downloaded; }
    void updateDownloadError(LiveUpdateEvent&) override { stage_ = Stage::failed; }
    void snoozeCheckExpiration(LiveUpdateEvent&) override;

    IUpdateNotifier* notifier_ = nullptr;
    std::thread worker_;
    std::atomic<bool> stopping_{false}, aborted_{false};
    /// A number for each run, by which a late result of stopped work is recognised.
    int runs_ = 0;
    JSONNode release_;
    Stage stage_ = Stage::none;
    double progress_ = 0;
    bool major_ = false;
    /// Whether the user is being told about the result of the last check, or asked what to do.
    bool deciding_ = false;
    bool userAsked_ = false;
    bool restartRequested_ = false;
    std::atomic<bool> playsProxy_{false};
};

/// Lets the user postpone an update. This applies to one version on this machine.
class LiveUpdateMgr {
public:
    enum SnoozeStatus { undecided = 0, snoozed = 2, nextSession = 3 };

    static bool snoozeFeatureEnabled();
    /// The minutes between checks whether the delay is over.
    static int snoozeCheckInterval();
    static int getPredefinedDurationDays();
    /// Whether there is an update that the user has neither accepted nor postponed. Asks him nothing.
    static bool promptUpdate();
    static void startSnooze();
    static void writeSnoozeStatus(SnoozeStatus status, double days = 0);
    static SnoozeStatus snoozeStatus();
    /// The remaining days of the delay; 0 or less when it is over.
    static double daysLeft();
};

/// Knows which hubs contain designs that are too new for this program.
class HubCompatibilityMgr {
public:
    static HubCompatibilityMgr* get();

    void dataVersion(const HString& hubId, const HString& version) { versions_[hubId] = version; }
    bool isCompatible(const HString& hubId) const;
    /// If the hub needs a newer program, asks the user whether to update, and returns true: the hub must not
    /// be opened. With `atStart`, the program exits after either answer.
    bool triggerUpdateBuildIfNeed(const HString& hubId, bool atStart) const;

private:
    std::map<HString, HString> versions_;
};

}  // namespace Ks
