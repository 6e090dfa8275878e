/*
 * Finds a release at the configured source, decides what it means for this program, downloads and
 * verifies its package, and leaves the installing to the user. Transfers go through `run`: the
 * work happens on a worker thread, and its result returns as a task that joins the thread and
 * continues, a check with `decide` and a download with `finishDownload`. These two fire events,
 * and handlers of the same object set `stage_` from them. `start` must come first, since the
 * transfers need its notifier, and they run one at a time. The user's choice to postpone lives in
 * a file that is read again for each decision.
 */
#include "Platform/Data/Updates/LiveUpdate.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Download.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Data/Session/Notifications.h"

#include <QtCore/QCryptographicHash>
#include <QtCore/QScopedValueRollback>
#include <QtCore/QSysInfo>

#include <fstream>

namespace fs = std::filesystem;

namespace Ks {

namespace {

using Site = LiveUpdateEventSite;
constexpr double secondsPerDay = 86400;

LiveUpdateEventSource& events() {
    return *LiveUpdateEventSource::get();
}

// The argument is put in after the lookup, so a translation can place %1% wherever its sentence
// needs it.
IString text(const char* key, const char* english, const IString& argument = {}) {
    return toQString(StringTable::getLocalizedString("KsLiveUpdate", key, english))
        .replace("%1%", toQString(argument))
        .toStdWString();
}

/// The address of a file at the update source. Empty when the installation has no source.
HString atSource(const HString& name) {
    const QString source = toQString(ApplicationOptions::tryGet(L"updateSource"));
    if (source.isEmpty())
        return {};
    const QUrl folder = source.startsWith('/') ? QUrl::fromLocalFile(source) : QUrl(source);
    return folder.toEncoded(QUrl::StripTrailingSlash).toStdString() + "/" + name;
}

// Equal versions are not newer. Callers rely on this: a "minimumVersion" equal to the current
// version does not block the program.
bool isNewer(const HString& version, const HString& than = SoftwareVersion::currentSoftwareVersion()) {
    return SoftwareVersion::versionInfo(version) > SoftwareVersion::versionInfo(than);
}

/// Checks the description of a release. It comes from outside, and its texts are used as a file name and in
/// messages.
bool isSound(const JSONNode& release) {
    const auto matches = [&release](const char* key, const char* pattern) {
        return QRegularExpression(QRegularExpression::anchoredPattern(pattern))
            .match(toQString(release[key].asHString()))
            .hasMatch();
    };
    return matches("version", R"(\d{1,4}(\.\d{1,6}){0,2})") && matches("package", R"(\w[\w.+-]{0,99})") &&
           matches("sha256", "[0-9a-fA-F]{64}");
}

void tell(const IString& message, int type = NotificationInfo::primary) {
    NotificationStore::get()->createNotification({.type = type,
                                                  .presentation = NotificationInfo::unstickyToast,
                                                  .id = L"LiveUpdateCheck",
                                                  .heading = text("CheckTitle", "Check for Updates"),
                                                  .message = Strings::sanitizeName(message)});
}

/// Shows a notice with a link in place of earlier ones with the same client id.
void offer(const IString& clientId, const IString& title, const IString& message, const IString& link,
           int kind) {
    auto* const center = OldNotificationCenter::get();
    std::vector<Notification*> earlier;
    // The matches are collected first, so that removing them does not disturb the search.
    center->notificationsByClientID(clientId, earlier);
    for (const Notification* notice : earlier)
        center->remove(notice);
    center->sendNotification(title, Strings::sanitizeName(message), link, {}, clientId,
                             OldNotificationType::makeByType(kind));
}

void offerRestart(const IString& version) {
    offer(LiveUpdateBase::restartNotice, text("DownloadedTitle", "Version %1% has been downloaded", version),
          text("DownloadedText", "Veltra does not install it. Install it from %1%, then restart.",
               ToIString(LiveUpdateBase::packageFolder())),
          text("Restart", "Restart Veltra"), OldNotificationType::finished);
}

fs::path snoozeFile() {
    return PathInfo::userDataDirectoryLocal() / "update-delay.json";
}

/// Returns {"version", "status", "until"}: whether the user postpones this update, as a `SnoozeStatus`, and
/// until when, in seconds since 1970. Empty when his last choice was about another version.
JSONNode snoozeState() {
    const JSONNode state = readJSONFile(snoozeFile());
    return state["version"].asIString() == LiveUpdateBase::get()->version() ? state : JSONNode();
}

}  // namespace

LiveUpdateEventSource* LiveUpdateEventSource::get() {
    static auto* instance = new LiveUpdateEventSource;
    return instance;
}

// The first call also subscribes the service to the events; until then nothing sets `stage_`. The
// object is never destroyed, so no destructor can meet a thread that is still running.
LiveUpdateBase* LiveUpdateBase::get() {
    static auto* instance = new LiveUpdateBase;
    return instance;
}

/// The stage of the update is set by event handlers, so that simulated events have the same effect.
LiveUpdateBase::LiveUpdateBase() {
    events().subscribe(this);
}

bool LiveUpdateBase::queryGlobal() {
    IString global;
    // A missing option and "0" both mean that the user may update this installation himself.
    return ApplicationOptions::tryGet(L"GlobalInstall", global) && global != L"0";
}

fs::path LiveUpdateBase::packageFolder() {
    return PathInfo::userDataDirectoryLocal() / "updates";
}

// Each version has a folder of its own, for example updates/2.1.0/veltra-2.1.0.tar.gz, so
// `finishDownload` can remove earlier versions as whole folders. `release_` must have passed
// `isSound`, because its texts become parts of the path.
fs::path LiveUpdateBase::packageFile() const {
    return packageFolder() / release_["version"].asHString() / release_["package"].asHString();
}

// ---- the thread of the update service

void LiveUpdateBase::run(std::function<Status()> work, std::function<void(const Status&)> done) {
    // No worker may be left at this point: assigning to a joinable `std::thread` terminates the
    // program, hence the tests of `isWorking` in the callers. Clearing the flags here keeps an
    // earlier `abort` from cancelling the new work.
    stopping_ = aborted_ = false;
    worker_ = std::thread([this, work, done, number = ++runs_] {
        const ThreadName name("LiveUpdate");
        // `work` is called in the capture list, thus still on the worker thread, and the task is
        // queued with the finished result. Only the body of the task runs on the user-interface
        // thread.
        Application::get()->tasks()->add(
            [this, done, number, status = work()] {
                // `stop` can join the worker while this task is still queued. `stopping_` reveals
                // that until the next `run` clears it; after that the number does. If run 4 was
                // stopped and run 5 is active, the task of run 4 finds 4 != 5 and leaves the new
                // worker alone.
                if (stopping_ || number != runs_)
                    return;
                // Joining makes `isWorking` false before `done` is called, so `done` can start the
                // next transfer, as `offerMinor` does with `download`.
                worker_.join();
                // Reports of progress must arrive before the result.
                DelayedEventMgr::get()->fireEvents();
                done(status);
            },
            "LiveUpdate");
    });
}

// Clearing `release_` makes the next version found count as news in `decide`. `offerMinor` takes
// that as the start of a new session when the user has chosen `nextSession`.
void LiveUpdateBase::start(IUpdateNotifier* notifier) {
    notifier_ = notifier;
    release_.reset();
    stage_ = Stage::none;
    progress_ = 0;
    major_ = userAsked_ = false;
}

void LiveUpdateBase::stop() {
    // The order matters: the flag lets the worker end its transfer through `isCancelled`, the join
    // waits for that, and only then may the notifier go, because the worker calls it without
    // testing for null.
    stopping_ = true;
    if (isWorking())
        worker_.join();
    notifier_ = nullptr;
    playsProxy_ = false;
}

/// Downloads a file. If the proxy refuses the stored login, the user is asked for another one, until he
/// cancels or leaves it unchanged.
Status LiveUpdateBase::fetch(FileDownload download) const {
    download.isCancelled = [this] { return stopping_ || aborted_; };
    Status status;
    IString tried;
    for (bool prompt = false;; prompt = true) {
        // The first round takes the stored login without asking; every later round follows a
        // refusal and prompts.
        const IString answer = notifier_->notifyCredentials(
            text("ProxyAsks", "The proxy server wants a name and a password for the check for updates."),
            prompt);
        // `exchange` returns the previous answer. If the stored login is refused and the user
        // confirms the same one, both are equal, and the loop ends with the refusal of the last
        // attempt instead of repeating it.
        if (std::exchange(tried, answer) == answer)
            return status;
        const JSONNode login(ToHString(answer));
        download.proxyUser = login["username"].asHString();
        download.proxyPassword = login["password"].asHString();
        // The simulated refusal carries the same code as a real one and so leads to the same
        // prompt. Once a user name is given, the download really runs.
        status = playsProxy_ && download.proxyUser.empty()
                     ? StatusCode::makeError(L"The proxy refuses the request.", FileDownload::proxyAsks)
                     : download.run();
        if (!status.matchingError(FileDownload::proxyAsks))
            return status;
    }
}

// Both threads share the text through `content`. It needs no lock, since the user-interface thread
// reads it only after `run` has joined the worker. The address is worked out before the thread
// starts.
void LiveUpdateBase::fetchDescription(std::function<void(const Status&, const JSONNode&)> done) {
    constexpr std::size_t longest = 65536;
    const auto content = std::make_shared<HString>();
    run(
        [this, content, url = atSource("update.json")] {
            const auto receive = [&](std::string_view bytes) {
                // Limits how much a source can make the program hold and parse: the data is
                // accepted up to 65535 bytes in total and refused from 65536.
                return content->append(bytes).size() < longest;
            };
            return fetch({.url = url, .receive = receive});
        },
        [content, done](const Status& status) { done(status, JSONNode(*content)); });
}

/// The file is created only when it is complete and its checksum is right.
Status LiveUpdateBase::fetchPackage(const HString& url, const fs::path& file, const HString& sha256) const {
    FileUtil::makePrivateFolder(file.parent_path());
    return FileUtil::writeFile(file, [&](const fs::path& beside) -> Status {
        std::ofstream stream(beside, std::ios::binary);
        QCryptographicHash hash(QCryptographicHash::Sha256);
        const auto receive = [&](std::string_view bytes) {
            // Hashing the bytes as they pass saves reading the finished file again.
            hash.addData(QByteArrayView(bytes.data(), qsizetype(bytes.size())));
            return bool(stream.write(bytes.data(), std::streamsize(bytes.size())));
        };
        const auto report = [this, told = -1](double fraction) mutable {
            // `told` starts at -1, so a first report of 0 gets through. After that only a new
            // whole percent does: 0.501 and 0.509 both give 50, and the second is dropped.
            if (std::exchange(told, int(fraction * 100)) != told)
                notifier_->notifyProgress(fraction);
        };
        const Status status = fetch({.url = url, .receive = receive, .progress = report});
        // Tested before the status of the download. A failed write makes `receive` refuse the
        // data, which would otherwise look like a failed transfer; the stream keeps its error
        // state, so the failure still shows here.
        if (!stream.flush())
            return FileUtil::failure(file, errno);
        if (status.isOk() && hash.result() != QByteArray::fromHex(sha256.c_str()))
            return StatusCode::makeError(text("Damaged", "The package is damaged."));
        return status;
    });
}

// ---- checking

void LiveUpdateBase::updateIfAvailable(bool userAsked) {
    // `deciding_` is set while `decide` fires its events. A check begun by one of their handlers
    // could replace `release_` in the middle of that decision.
    if (!notifier_ || deciding_)
        return;
    if (atSource({}).empty()) {
        if (userAsked)
            tell(text("NoSource", "This installation names no place to look for updates."));
        return;
    }
    // A user who asks during a download is shown that download. If a check is running instead, his
    // question is kept in `userAsked_`, and that check answers him when it ends.
    if (userAsked && stage_ == Stage::downloading)
        events().fire(&Site::showUpdate, LiveUpdateEvent(L"1"));
    else
        userAsked_ |= userAsked;
    if (isWorking())
        return;
    fetchDescription([this](Status status, const JSONNode& release) {
        const bool asked = std::exchange(userAsked_, false);
        if (status.isOk() && !isSound(release))
            status.addError(text("BadDescription", "The description of the update can't be read."));
        if (status.isOk())
            return decide(release, asked);
        appLog(LogType::warning, L"Live-update|The check failed. " + status.toString());
        if (asked)
            tell(text("CheckFailed", "The check failed. %1%", status.toString()), NotificationInfo::error);
    });
}

// Takes the first outcome that applies: blocked, up to date, administrator needed, already
// downloaded, minor, major. The blocks are tested before `release_` is stored, so a blocked check
// keeps the earlier release and stage.
void LiveUpdateBase::decide(const JSONNode& release, bool userAsked) {
    using Block = LiveUpdateDraconianBlockEvent;
    const QScopedValueRollback deciding(deciding_, true);
    if (isNewer(release["minimumSystem"].asHString(), QSysInfo::kernelVersion().toStdString()))
        return events().fire(&Site::blockedByDraconian, Block(Block::systemTooOld));
    if (isNewer(release["minimumVersion"].asHString()))
        return events().fire(&Site::blockedByDraconian, Block(Block::versionTooOld));
    // Compared as text, so the description must spell the version exactly as
    // `currentSoftwareVersion` does.
    if (release["withdrawn"].asHString() == SoftwareVersion::currentSoftwareVersion())
        return events().fire(&Site::blockedByDraconian, Block(Block::withdrawn));

    const HString number = release["version"].asHString();
    // Has to be worked out before the next line replaces the earlier release.
    const bool isNews = number != release_["version"].asHString();
    release_ = release;
    major_ = false;
    if (!isNewer(number)) {
        if (userAsked)
            tell(text("UpToDate", "Version %1% is the latest.", ToIString(SoftwareVersion::versionString())),
                 NotificationInfo::success);
        return events().fire(&Site::updateNoAction);
    }
    if (queryGlobal())
        return events().fire(&Site::updateNotifyAdmin, LiveUpdateEvent(L": " + version()));
    // The package was downloaded earlier, but the user hasn't installed it yet. He gets only a notice, since
    // the question about a major update would make him update or quit at each start.
    if (std::error_code ignored; fs::exists(packageFile(), ignored)) {
        if (isNews || userAsked)
            offerRestart(version());
        return events().fire(&Site::updateDownloadCompleted, LiveUpdateEvent(version()));
    }
    // From 2.9.0, the release 2.10.0 is minor and 3.0.0 is major. A minor one may be downloaded
    // without a question, while a major one waits for `draconianDialogComplete`.
    if (SoftwareVersion::versionInfo(number).majorNumber == SoftwareVersion::versionInfo().majorNumber)
        return offerMinor(isNews, userAsked);
    major_ = true;
    Settings::get()->override("options", "availableVersion", release["version"]);
    events().fire(&Site::majorUpdateRequested, LiveUpdateEvent(version()));
}

void LiveUpdateBase::offerMinor(bool isNews, bool userAsked) {
    using Mgr = LiveUpdateMgr;
    const auto choice = Mgr::snoozeStatus();
    // The download starts unasked if postponing is switched off, if the user chose the next
    // session and this is the first sighting since `start`, or if his delay has run out. The
    // choice belongs to `version()`, so `release_` must already hold the new release.
    const bool isDue = !Mgr::snoozeFeatureEnabled() || (choice == Mgr::nextSession && isNews) ||
                       (choice == Mgr::snoozed && Mgr::daysLeft() <= 0);
    // Must precede `download`: this event sets the stage to `available`, and the download then
    // moves it on to `downloading`.
    events().fire(&Site::minorUpdateRequested, LiveUpdateEvent(version()));
    if (isDue)
        download();
    else if (choice == Mgr::snoozed)
        events().fire(&Site::startCheckSnoozeExpirationTimer);
    // A background check speaks up only about news. If the same undecided version is found twice,
    // the second check stays silent, and so does a check that finds a version still postponed.
    if (userAsked || (isNews && (isDue || choice == Mgr::undecided)))
        events().fire(&Site::showUpdate, LiveUpdateEvent(userAsked ? L"1" : L""));
}

// While a transfer is running, nothing happens and the timer goes on, so a later tick tries again.
// Once the delay is over, the new check reaches `offerMinor`, which finds the update due.
void LiveUpdateBase::snoozeCheckExpiration(LiveUpdateEvent&) {
    if (isWorking() || LiveUpdateMgr::daysLeft() > 0)
        return;
    events().fire(&Site::stopCheckSnoozeExpirationTimer);
    events().fire(&Site::triggerUpdate);
}

// ---- downloading

void LiveUpdateBase::draconianDialogComplete(bool update) {
    if (update)
        download();
    else
        appLog(LogType::information, "Live-update|The major update was declined.");
}

void LiveUpdateBase::download() {
    if (!notifier_ || isWorking())
        return;
    // Without a usable release there is nothing to download yet, so this becomes a check on behalf
    // of the user.
    if (!isSound(release_))
        return updateIfAvailable(true);
    // The default event has a progress of 0 and sets the stage to `downloading` before the thread
    // starts. The thread gets copies of the address, path and checksum and never reads `release_`.
    events().fire(&Site::updateProgress);
    run([this, url = atSource(release_["package"].asHString()), file = packageFile(),
         sha256 = release_["sha256"].asHString()] { return fetchPackage(url, file, sha256); },
        [this](const Status& status) { finishDownload(status); });
}

// A report handled after the result would set a finished download back to `downloading`, which is
// why `run` delivers waiting events before it calls `done`.
void LiveUpdateBase::updateProgress(LiveUpdateEvent& event) {
    stage_ = Stage::downloading;
    progress_ = std::clamp(event.progress, 0.0, 1.0);
}

void LiveUpdateBase::finishDownload(const Status& status) {
    notifier_->notifyDone();
    if (status.isError()) {
        appLog(LogType::error, L"Live-update|The download failed. " + status.toString());
        return events().fire(&Site::updateDownloadError, LiveUpdateEvent(status.toString()));
    }
    appLog(LogType::information, "Live-update|Downloaded, not installed: " + packageFile().string());
    // Only the folder of the new version stays: after 2.2.0 has arrived, updates/2.1.0 goes. A
    // folder that can't be removed is reported, but the download still counts as completed.
    for (const fs::path& earlier : folderEntries(packageFolder())) {
        std::error_code error;
        if (earlier != packageFile().parent_path() && (fs::remove_all(earlier, error), error))
            events().fire(&Site::updateUninstallError, LiveUpdateEvent(ToIString(error.message())));
    }
    offerRestart(version());
    events().fire(&Site::updateDownloadCompleted, LiveUpdateEvent(version()));
}

void LiveUpdateBase::checkServerBlock() {
    if (!notifier_ || isWorking() || atSource({}).empty())
        return;
    const bool failed = stage_ == Stage::failed;
    // Fetches the description again merely to see whether the source answers; its content is
    // ignored. An answer without an earlier failure needs no notice, an answer after one means
    // that the download itself failed, and no answer means that the server is out of reach.
    fetchDescription([failed](const Status& status, const JSONNode&) {
        if (status.isOk() && !failed)
            return;
        offer(failureNotice, text("FailedTitle", "The update has failed"),
              status.isOk() ? text("FailedText", "The update could not be downloaded. Try again later.")
                            : text("Blocked",
                                   "The update server can't be reached. A firewall or a proxy may "
                                   "be blocking it."),
              text("ShowLog", "Show the Log"), OldNotificationType::failed);
    });
}

// ---- postponing

bool LiveUpdateMgr::snoozeFeatureEnabled() {
    return FlagsManager::get()->isOn("live-update-snooze");
}

int LiveUpdateMgr::snoozeCheckInterval() {
    const int minutes = toQString(ApplicationOptions::tryGet(L"SNOOZE_CHECK_INTERVAL")).toInt();
    // A missing or unreadable number becomes 0 and gives 3 minutes; 2000 is cut to 1440, one day.
    return minutes > 0 ? std::min(minutes, 24 * 60) : 3;
}

int LiveUpdateMgr::getPredefinedDurationDays() {
    return FlagsManager::get()->number("live-update-snooze-days", 14);
}

bool LiveUpdateMgr::promptUpdate() {
    return LiveUpdateBase::get()->stage() == LiveUpdateBase::Stage::available && snoozeStatus() == undecided;
}

void LiveUpdateMgr::startSnooze() {
    // The choice is written before the timer starts, since each tick reads the end of the delay
    // from the file.
    writeSnoozeStatus(snoozed, getPredefinedDurationDays());
    events().fire(&Site::startCheckSnoozeExpirationTimer);
}

void LiveUpdateMgr::writeSnoozeStatus(SnoozeStatus status, double days) {
    const JSONNode state;
    state["version"] = LiveUpdateBase::get()->version();
    state["status"] = int(status);
    // Stored as a point in time, so the delay also runs while the program is closed. 14 days add
    // 1209600 seconds; the default of 0 days gives a delay that is over at once.
    state["until"] = double(QDateTime::currentSecsSinceEpoch()) + days * secondsPerDay;
    if (const Status written = FileUtil::writeFile(snoozeFile(), state.stringify()); written.isError())
        appLog(LogType::error, L"Live-update|The choice could not be kept. " + written.toString());
    events().fire(&Site::updateDelayed);
}

LiveUpdateMgr::SnoozeStatus LiveUpdateMgr::snoozeStatus() {
    const int status = snoozeState()["status"].asInt();
    // Any other number, such as 1, counts as undecided.
    return status == snoozed || status == nextSession ? SnoozeStatus(status) : undecided;
}

double LiveUpdateMgr::daysLeft() {
    return (snoozeState()["until"].asDouble() - double(QDateTime::currentSecsSinceEpoch())) / secondsPerDay;
}

// ---- hubs

HubCompatibilityMgr* HubCompatibilityMgr::get() {
    static auto* instance = new HubCompatibilityMgr;
    return instance;
}

bool HubCompatibilityMgr::isCompatible(const HString& hubId) const {
    const auto found = versions_.find(hubId);
    // A hub whose data version is unknown counts as compatible, and so does one that needs exactly
    // the current version.
    return found == versions_.end() || !isNewer(found->second);
}

bool HubCompatibilityMgr::triggerUpdateBuildIfNeed(const HString& hubId, bool atStart) const {
    if (isCompatible(hubId))
        return false;
    using Needed = LiveUpdateHubCompatibilityEvent;
    // `at` finds its entry, because `isCompatible` returns false only for a hub that is in the
    // map.
    events().fire(&Site::updateByHubCompatibility,
                  Needed(atStart ? Needed::start : Needed::hubSwitch, versions_.at(hubId)));
    return true;
}

}  // namespace Ks
