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
    /// Those that go on (none once all are done), or the one that failed.
    std::vector<Download> downloads;
};

/// It is known what has to be downloaded for a file, folder or project.
class DownloadPreprocessorCompleteEvent : public Event {
public:
    HString urn;
    /// Designs that use others follow those that don't.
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

/// Brings files into the cache for work without a connection, one after the other and in the background. What
/// is left at the end of a session goes on in the next one. On the user-interface thread only.
class DownloadManager : private OnlineStatusEventSite, private PulsaroEventSite {
public:
    static DownloadManager* get();

    /// A file, or everything in a folder or project.
    void cache(const HString& urn);
    /// After the file that is on its way.
    void pause();
    void cancel();
    /// Goes on with what was paused or left over.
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
    /// Rises when work that is under way no longer counts.
    int round_ = 0;
    int preparing_ = 0;
    /// Whether the queue stands for the stored requests. After a sign-out it is empty while they remain.
    bool hasWork_ = false;
    bool running_ = false;
    bool paused_ = false;
};

}  // namespace Ks
