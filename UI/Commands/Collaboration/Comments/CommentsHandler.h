#pragma once

#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Comments/CommentUtilities.h"
#include "Platform/Data/Comments/CommentsService.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Selection.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Commands/Collaboration/Comments/CommentsUIAdapter.h"
#include "UI/Commands/Render/Capture/SnapshotEvents.h"

#include <list>

namespace Ku::Commands {

class SnapshotViewer;

/// The design that the user comments on. `file` is null if the design isn't in a project. `urn` is the
/// design's lineage, and `version` the number of the open version.
struct CommentedDesign {
    static CommentedDesign active();

    Ks::Document* document = nullptr;
    Comments::Utilities::CloudFilePointer file;
    Ks::HString urn, version;
};

/// Connects the comments page with the service: answers the page's "Comments." messages, and turns events of
/// the service into events for the page and notices for the user. Must be used on the user-interface thread.
class CommentsHandler : private Comments::CommentsEventSite,
                        private Ks::NotificationsEventSite,
                        private SnapshotEventSite {
public:
    static CommentsHandler& instance();
    /// Returns the document that shows this design in a tab, preferably the active one; null if there is
    /// none. `urn` is the design's lineage.
    static Ks::Document* openDesign(const Ks::HString& urn, const Ks::Document* except = nullptr);

    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer);

    bool isOnline() const { return online_; }
    void isOnline(bool online);
    void isObjectPointLinkSupported(bool supported);
    /// Whether a page has been loaded that can show the progress of posts. Stays true when it is closed.
    void isPanelPostProxySupported(bool supported) { panelPostProxySupported_ = supported; }
    /// Sends the state of all posts to a new page, since they were started by the previous page.
    void repeatReports() const;
    CommentsUIAdapter& uiAdapter() { return uiAdapter_; }

    // ---- called by the commands on the canvas, to inform the page
    void startCommentInteractiveCmd(const Ks::HString& context);
    void endCommentInteractiveCmd();
    /// An empty path means that no body is chosen.
    void setAssociationBody(const Ks::ObjectPath& body);
    /// `offset` is in the body's coordinates.
    void setAssociationPoint(const Ks::ObjectPath& body, const DrGePoint3d& offset);
    void onEnterViewComment();
    void onExitViewComment();

    // ---- called by the panel's controller and by `CommentsFollower`
    void onDocumentUploaded(const Ks::CloudService::CloudFile& file);
    void onDocumentUploadCanceled(const Ks::HString& urn, const Ks::IString& reason);
    void onSessionPostActivateForAsset();
    void onSignOut();
    void onApplicationClosing();

private:
    /// A message from the page. If `status` has an error afterwards, the message counts as not handled.
    struct Call {
        const Ks::HString& message;
        const Ks::JSONNode arguments;
        Ks::HString& answer;
        CommentedDesign design{};
        Ks::Status status{};

        Ks::HString text(const char* name) const { return arguments[name].asHString(); }
        bool has(std::initializer_list<const char*> names) const;
    };
    struct PendingPost {
        Comments::RequestData request;
        Ks::PassiveRef<Ks::Document> document;
        /// The design's lineage.
        Ks::HString urn;
        Ks::IString imagePath;
        Ks::HString requestToken;
    };
    enum RefreshStatus { eRequesting, eFinished, eRefreshFailed };
    /// The life of a post. It begins with a job, so that the user is asked before he quits, and `reports_`
    /// has its last state for a new page:
    /// - `eSavingDocument`: `postAfterSave` saves the design, if a save is needed;
    /// - `eUploadingCloudDocument`: it waits in `uploadWaiters_` for `onDocumentUploaded`;
    /// - `ePosting`: the service stores it, unless the user has cancelled the job;
    /// - `ePosted`, `eFailed`, `eCancelled`: `endPost` removes the job, and the page its draft, if it was
    /// posted.
    enum ProxyStatus { eSavingDocument, eUploadingCloudDocument, ePosting, eFailed, ePosted, eCancelled };

    CommentsHandler();
    ~CommentsHandler() override;
    static void send(const Ks::HString& event, const Ks::JSONRef& payload);

    // ---- messages
    std::optional<Ks::JSONNode> answerAboutSession(const Ks::HString& message) const;
    void dispatch(Call& call);
    void onGetComments(Call& call);
    void onRefresh(Call& call);
    void onDeleteComment(Call& call);
    void onGetWorkspaceAndVersion(Call& call);
    void onViewCommentAfterOpenVersion(Call& call);
    void onCancelCommand(Call& call);

    // ---- pictures
    void onTakeScreenshot(Call& call);
    void onChooseImage(Call& call);
    void onSaveAsImage(Call& call);
    static Ks::ObjectPath linkedObject(const CommentedDesign& design, const Ks::JSONRef& link);
    void onRenewDraft(Call& call);
    void downloadOssImage(Call& call);
    void onViewScreenshot(Call& call);
    void snapshotTaken(SnapshotEvent& event) override;

    // ---- posting
    void handlePost(Call& call);
    void beginPost(const PendingPost& post);
    void tellIfUnseen(const Ks::HString& token, const Ks::IString& reason) const;
    void endPost(const Ks::HString& token, bool isPosted);
    bool addLink(Call& call, PendingPost& post);
    void postAfterSave(const PendingPost& post);
    void postNow(const PendingPost& post);
    void postAfterUpload(const PendingPost& post, const Ks::CloudService::CloudFile& file);
    void waitForUpload(const PendingPost& post, const Ks::HString& urn);
    void failWaitingPosts(const Ks::HString& urn, const Ks::IString& reason);
    void reportPostingProxyStatus(const Ks::HString& token, ProxyStatus status,
                                  const Ks::IString& reason = {});

    // ---- events of the service
    void onQueryCommentsEvent(Comments::QueryCommentsEvent& event) override;
    void onChangesEvent(Comments::ChangesEvent& event) override;
    void onErrorCommentsEvent(Comments::ErrorCommentsEvent& event) override;
    void onUpdateCameraEvent(Comments::UpdateCameraEvent& event) override;
    void onActivateNotification(Ks::ActivateNotificationEvent& event) override;
    /// Returns whether the token belongs to a refresh.
    bool endRefresh(const Ks::HString& token, RefreshStatus status, const Ks::IString& reason = {});
    static Ks::JSONNode refreshStatus(const Ks::HString& token, RefreshStatus status);
    static void refreshDocumentComments(const CommentedDesign& design);
    static void showAllChanges(const CommentedDesign& design);
    static void showOwnChange(const CommentedDesign& design, const Comments::TreeNode& node,
                              Comments::ChangeType type, const Ks::HString& token);

    const std::shared_ptr<Comments::ServiceHelper> serviceHelper_;
    CommentsUIAdapter uiAdapter_;
    std::unique_ptr<SnapshotViewer> snapshotViewer_;
    /// Posts that wait for an upload. The keys are the lineages of the designs.
    std::map<Ks::HString, std::list<PendingPost>> uploadWaiters_;
    /// The designs of the posts that haven't ended, with their names. The keys are the request tokens.
    std::map<Ks::HString, std::pair<Ks::PassiveRef<Ks::Document>, Ks::IString>> designsOfPosts_;
    /// What the user is told as soon as a comment was posted. The keys are the request tokens.
    std::map<Ks::HString, Ks::IString> noticesAfterPosts_;
    /// The last report about each post of this session. The keys are the request tokens.
    std::map<Ks::HString, Ks::JSONNode> reports_;
    std::set<Ks::HString> pendingRefreshTokens_;
    /// Arguments for the command that views a comment. It is run when the comment's version has been opened.
    std::optional<Ks::JSONNode> viewAfterActivation_;
    Ks::HString interactiveCommandContext_;
    bool online_ = false;
    bool objectPointLinkSupported_ = true;
    bool panelPostProxySupported_ = false;
};

}  // namespace Ku::Commands
