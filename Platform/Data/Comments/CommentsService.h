#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Comments/CommentRequest.h"
#include "Platform/Data/Comments/Comments.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"

#include <atomic>
#include <future>

namespace Ks {

class Document;
namespace CloudService {
struct CloudFile;
}

namespace CloudBrowser::Comments {

/// While this is running, new comments on open designs are read. After a pause, the missed ones are read too.
class ServiceTaskExecutor {
public:
    enum Status { idle = 0, running = 1, paused = 2, stopped = 3 };

    void start() { follow(); }
    void resume() { follow(); }
    void pause() { status_ = paused; }
    void stop() { status_ = stopped; }
    Status currentStatus() const { return status_; }

private:
    void follow();
    std::atomic<Status> status_{idle};
};

/// The comments of designs. Requests run in the background. Their result, or error, comes through the
/// returned future and as an event. The cached comments are updated before the event.
class Service : private LocalServiceEventSite, private PulsaroEventSite {
public:
    using Answer = std::pair<TreeNode::Pointer, Status>;
    using Future = std::future<Answer>;
    using Filter = std::function<bool(const Comment&)>;
    /// The ids of the replies that the user has seen, and when each of them had been changed last.
    using SeenReplies = std::map<HString, Store::Time>;

    static Service* get();

    void helper(std::shared_ptr<ServiceHelper> helper);
    void uiAdapter(UIAdapter* adapter) { uiAdapter_ = adapter; }
    UIAdapter* uiAdapter() const { return uiAdapter_; }
    ServiceTaskExecutor* taskExecutor() { return &executor_; }

    /// Reads the comments of a design, or a known comment with its replies. For a comment, `withinUrn` is its
    /// design, whose comments are then read again first. The event has the same `metaData`, so that the
    /// caller can recognise the answer to his request. For a design, the answer has only the comments that
    /// `filter` accepts.
    Future query(const HString& urn, const HString& withinUrn, Status& status, const HString& metaData = {},
                 const Filter& filter = {});
    /// Reads new comments. The caller also gets an answer if there are none.
    Future queryExternalChanges(const HString& documentUrn, const HString& requestToken, Status& status);
    Future post(const HString& documentUrn, const RequestData& request, const HString& requestToken,
                Status& status) {
        return post(documentUrn, {}, request, requestToken, status);
    }
    Future post(const HString& documentUrn, const IString& picture, const RequestData& request,
                const HString& requestToken, Status& status);
    Future reply(const HString& parentId, const RequestData& request, const HString& requestToken,
                 Status& status);
    /// Makes a request for posting fail if it hasn't been sent to the service yet.
    void cancel(const HString& requestToken);
    /// Deletes a comment with all its replies. With `seen`, nothing is deleted if there are other replies, or
    /// if one was changed since; the error is then "ANSWERED".
    Future erase(const HString& commentId, const std::optional<SeenReplies>& seen, Status& status);
    /// Shows a notice about a request that has failed, for a user who may be looking at another design.
    /// `design` is the name of the design, or empty if it isn't known.
    static void tellFailure(const IString& title, const IString& design, const IString& reason);

    // ---- which designs are in use
    void onDocumentSwitched(const Document* document);
    void onCloudFileToBeClosed(const CloudService::CloudFile& file);
    void onCloudFileUploaded(const CloudService::CloudFile& file);

private:
    friend class ServiceTaskExecutor;
    Service();
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override;
    void onLoggedOut(AuthenticationEvent& event) override;
    Future start(const HString& urn, const HString& requestToken, Status& status,
                 std::function<Answer()> work, const std::function<void(const Status&)>& failed = {});
    void lookForNews(const HString& documentUrn);
    Answer renew(const HString& documentUrn, const HString& requestToken);
    /// Reads the comments of a design again, and announces what has changed since `former`.
    Answer renew(const HString& documentUrn, const HString& requestToken, const TreeNode::Pointer& former);
    Answer save(const HString& documentUrn, const HString& parentId, const IString& picture,
                const RequestData& request, const HString& requestToken);
    std::unique_ptr<IOSSService> pictures() const;
    Status storePicture(const std::filesystem::path& picture, const JSONRef& properties) const;
    void removePicture(const JSONRef& properties) const;

    ServiceTaskExecutor executor_;
    std::atomic<UIAdapter*> uiAdapter_{nullptr};
    mutable std::mutex helperMutex_;
    std::shared_ptr<ServiceHelper> helper_;
    /// Locked during each request, so that each change is announced once.
    std::mutex order_;
    /// The tokens of requests that must not be sent any more.
    std::set<HString> cancelled_;
    /// The designs whose comments will be read again soon. Several changes need only one request.
    std::set<HString> stale_;
    std::mutex staleMutex_;
};

class QueryCommentsEvent : public Event {
public:
    QueryCommentsEvent(TreeNode::Pointer commentsNode, HString metaData)
        : commentsNode(std::move(commentsNode)), metaData(std::move(metaData)) {}
    TreeNode::Pointer commentsNode;
    HString metaData;
};

class ChangesEvent : public Event {
public:
    using Changes = std::vector<std::pair<TreeNode::Pointer, ChangeType>>;
    ChangesEvent(Changes changes, HString requestToken)
        : changes(std::move(changes)), requestToken(std::move(requestToken)) {}
    /// Removed comments are nodes of the former tree.
    Changes changes;
    /// The token of the `post`, `reply` or `queryExternalChanges` that has made or found the changes. Other
    /// changes have none.
    HString requestToken;
};

class ErrorCommentsEvent : public Event {
public:
    ErrorCommentsEvent(Status status, HString requestToken)
        : status(std::move(status)), requestToken(std::move(requestToken)) {}
    Status status;
    HString requestToken;
};

/// Asks the view to show the design with the camera of a comment.
class UpdateCameraEvent : public Event {
public:
    explicit UpdateCameraEvent(const CameraInfo& camera) : camera(camera) {}
    CameraInfo camera;
};

class CommentsEventSite : public EventSite {
public:
    /// This site sends its id as the `metaData` of its queries, to recognise the answers.
    virtual HString id() const { return id_; }
    /// The `clientId` of notices about other people's changes, and of notices about comments that couldn't be
    /// posted or deleted. When the user clicks a notice, `onActivateNotification` recognises it by this id.
    static const IString& changeNotificationClientID();
    static const IString& errorNotificationClientID();

    virtual void onQueryCommentsEvent(QueryCommentsEvent&) {}
    virtual void onChangesEvent(ChangesEvent&) {}
    virtual void onErrorCommentsEvent(ErrorCommentsEvent&) {}
    virtual void onUpdateCameraEvent(UpdateCameraEvent&) {}

private:
    const HString id_ = Store::newId();
};

class CommentsEventSource : public EventSource<CommentsEventSite> {
public:
    static CommentsEventSource* get();
    /// Set at the end of the program, so that no more events are fired.
    void suppressEvents(bool suppress) { suppressed_ = suppress; }

    void fireQueryComments(QueryCommentsEvent event) {
        tell(&CommentsEventSite::onQueryCommentsEvent, event);
    }
    void fireChanges(ChangesEvent event) { tell(&CommentsEventSite::onChangesEvent, event); }
    void fireErrorComments(ErrorCommentsEvent event) {
        tell(&CommentsEventSite::onErrorCommentsEvent, event);
    }
    void fireUpdateCamera(UpdateCameraEvent event) { tell(&CommentsEventSite::onUpdateCameraEvent, event); }

private:
    template <class E>
    void tell(void (CommentsEventSite::*handler)(E&), E& event) {
        if (!suppressed_)
            fire(handler, event);
    }
    std::atomic<bool> suppressed_{false};
};

}  // namespace CloudBrowser::Comments
}  // namespace Ks
