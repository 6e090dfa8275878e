#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <deque>

namespace Ks {

struct Download {
    HString lineageUrn;
    HString tipVersionUrn;
    std::int64_t size = 0;
};

class DownloadEvent : public Event {
public:
    enum State { resumed, failed, canceled, paused, lowDisk };
    explicit DownloadEvent(State state, std::vector<Download> downloads = {})
        : state(state), downloads(std::move(downloads)) {}
    State state;
    /// For `failed` the failed download. For `resumed` the remaining ones, as far as they are known yet; none
    /// when all have ended.
    std::vector<Download> downloads;
};

/// It is now known which files have to be downloaded for a file, folder or project.
class DownloadPreprocessorCompleteEvent : public Event {
public:
    HString urn;
    /// The designs without references, and those with references, which are downloaded after them.
    std::vector<Download> independent, ordered;
};

class DownloadEventSite : public EventSite {
public:
    virtual void downloadEvent(DownloadEvent&) {}
    virtual void downloadPreprocessorComplete(DownloadPreprocessorCompleteEvent&) {}
};

class DownloadEventSource : public EventSource<DownloadEventSite> {
public:
    static DownloadEventSource* get();
    void fireDownloadEvent(DownloadEvent event) { fire(&DownloadEventSite::downloadEvent, event); }
    void firePreprocessorComplete(DownloadPreprocessorCompleteEvent& event) {
        fire(&DownloadEventSite::downloadPreprocessorComplete, event);
    }
};

/// Downloads files into the cache for offline work, one by one in the background. Unfinished requests are
/// continued in the next session. Must be used on the user-interface thread.
class DownloadManager : private OnlineStatusEventSite, private PulsaroEventSite {
public:
    static DownloadManager* get();

    /// `urn` is a file, or a folder or project with all its files.
    void cache(const HString& urn);
    /// Pauses after the running download.
    void pause();
    void cancel();
    /// Continues paused and unfinished requests.
    void sendResumeEvent();

private:
    DownloadManager();
    void prepare(const HString& urn);
    void downloadNext();
    void halt(DownloadEvent::State why);
    void forget();
    void onlineStatusChanged(OnlineStatusChangeEvent& event) override;
    void onLoggedOut(AuthenticationEvent&) override { forget(); }

    std::deque<Download> queue_;
    /// Incremented to make the results of running work invalid.
    int round_ = 0;
    int preparing_ = 0;
    /// Whether the stored requests are being processed. After a sign-out they only remain stored.
    bool hasWork_ = false;
    bool running_ = false;
    bool paused_ = false;
};

}  // namespace Ks
