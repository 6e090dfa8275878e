#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Comments::CacheManager;
using Comments::CommentsEventSite;
using Comments::TreeNode;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::OldNotificationCenter;
using Ks::Strings::sanitizeName;

namespace {

/// Replaces the e-mail addresses of mentioned people by their names, in a comment and its replies.
void updateCommentForActivityUI(const Ks::CloudService::CloudFile& file, const Ks::JSONRef& comment) {
    if (HString body = comment["body"].asHString(); Comments::Utilities::updateAtMention(body))
        comment["body"] = body;
    for (const Ks::JSONRef& reply : comment["comment"].children())
        updateCommentForActivityUI(file, reply);
}

/// Shortens a text and escapes it for rich text.
IString cut(const IString& text, std::size_t limit) {
    const IString ellipsis = localizedString("CommmentsNotificationEllipses", "...");
    return sanitizeName(text.size() <= limit ? text : text.substr(0, limit - ellipsis.size()) + ellipsis);
}

/// Returns the design's name. If another open design has the same name, adds what tells them apart.
IString nameInNotice(const Ks::Document& design) {
    const IString name = Ks::EarlierVersions::designName(design);
    std::vector<const Ks::Document*> alike{&design};
    for (const auto& session : SessionMgr::documentSessions()) {
        const Ks::Document* const other = session->document();
        if (other->lineageId() != design.lineageId() && Ks::EarlierVersions::designName(*other) == name)
            alike.push_back(other);
    }
    const IString distinct = Ks::distinctNames(alike, std::vector(alike.size(), name)).front();
    return cut(name, 16) + sanitizeName(distinct.substr(name.size()));
}

IString noticeTitle(const Comments::Comment& comment, Comments::ChangeType type, const Ks::Document& design) {
    const IString did = type == Comments::removed
                            ? localizedString("CommmentsNotificationDeletedOn", "deleted a comment on")
                        : comment.record().parentId.empty()
                            ? localizedString("CommmentsNotificationCommentedOn", "commented on")
                            : localizedString("CommmentsNotificationRepliedOn", "replied on");
    const IString configuration =
        comment.configuration().empty() ? IString() : L" (" + cut(comment.configuration(), 16) + L")";
    // A reply has no version of its own, so its notice names none.
    const HString version = comment.parentVersion().empty() ? "" : " v" + comment.parentVersion();
    return sanitizeName(comment.actorName()) + L" " + did + L" " + nameInNotice(design) + configuration +
           Ks::ToIString(version);
}

JSONNode dataOf(const Ks::Notification& notice) {
    return JSONNode(Ks::ToHString(notice.contextInfo().userData()));
}

/// Removes the notices about the design with this lineage, or all notices if `design` is missing. With
/// `comment`, removes only those about the comment with this id.
void removeNotices(const std::optional<HString>& design, const HString& comment = {}) {
    std::vector<Ks::Notification*> notices;
    OldNotificationCenter::get()->notificationsByClientID(CommentsEventSite::changeNotificationClientID(),
                                                          notices);
    for (const Ks::Notification* notice : notices) {
        const JSONNode data = dataOf(*notice);
        if ((!design || data["documentUrn"].asHString() == design) &&
            (comment.empty() || data["urn"].asHString() == comment))
            OldNotificationCenter::get()->remove(notice);
    }
}

/// Shows a notice about another user's change to the comments of an open design. It replaces the notice about
/// an earlier change to the same comment.
void notify(const Comments::Comment& comment, Comments::ChangeType type) {
    removeNotices(comment.designUrn(), comment.urn());
    const Ks::Document* const design = CommentsHandler::openDesign(comment.designUrn());
    // A reply without a parent was deleted together with its comment.
    const TreeNode::Pointer parent = CacheManager::get()->getCache(comment.parentUrn());
    // The notice about the comments of a configuration that is open tells the user already.
    const HString& commented = comment.record().itemId;
    const bool isTold = commented != comment.designUrn() && CommentsHandler::openDesign(commented);
    if (!design || !parent || isTold)
        return;
    IString message = cut(comment.body(), 140);
    if (parent->comment())
        message = localizedString("CommmentsNotificationRe", "Re") + L": " +
                  cut(parent->comment()->body(), 20) + L"<br>" + message;
    else if (comment.hasAttachment())
        message += L"<br>(" +
                   localizedString("CommmentsNotificationScreenshotAttached", "Screenshot attached") + L".)";
    const JSONNode data;
    data["urn"] = comment.urn();
    data["parentUrn"] = comment.parentUrn();
    data["documentUrn"] = comment.designUrn();
    data["changeType"] = int(type);
    // The notice shows its link only if it has a message.
    OldNotificationCenter::get()->sendNotification(
        noticeTitle(comment, type, *design), message.empty() ? L" " : message,
        localizedString("ShowActivityFeedCommand", "Show Comments"), data.toIString(),
        CommentsEventSite::changeNotificationClientID(),
        Ks::OldNotificationType::makeByType(Ks::OldNotificationType::finished),
        Ks::NotificationInfo::stickyToast);
}

/// Deletes the stored draft of a comment that was posted. The page does this, too, but if the user has quit,
/// the program ends before that, and would show the text again as a comment that still has to be posted.
void deleteDraft(const Comments::Comment& comment) {
    auto& option = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {});
    const JSONNode drafts(Ks::ToHString(option()));
    // The page keeps the draft for an earlier version under the id of that version.
    for (const HString& id :
         {Ks::Store::versionId(comment.record().itemId, comment.record().version), comment.parentUrn()}) {
        for (std::size_t i = 0; i < drafts.size(); ++i) {
            if (drafts[i][0].asHString() == id &&
                Ks::Strings::trimmed(drafts[i][1].asIString()) == comment.body()) {
                drafts.remove(i);
                return option(drafts.toIString());
            }
        }
    }
}

}  // namespace

void CommentsHandler::refreshDocumentComments(const CommentedDesign& design) {
    if (!ActivityFeedController::get()->jsObject())
        return;
    const auto tree = design.file ? CacheManager::get()->getCache(design.urn) : nullptr;
    // The page gets the comments as soon as they are known. From an empty list it would conclude that they
    // were deleted.
    if (design.file && !tree)
        return;
    const JSONNode comments = tree ? TreeNode::sort(tree, Comments::DateCompare())->toJson() : JSONNode("[]");
    for (const Ks::JSONRef& comment : comments.children())
        updateCommentForActivityUI(*design.file, comment);
    send("setComments", comments);
    // While the panel is hidden, the notices are all that the user sees.
    if (ActivityFeedController::get()->getWebBrowser()->visible())
        removeNotices(design.urn);
}

void CommentsHandler::onQueryCommentsEvent(Comments::QueryCommentsEvent& event) {
    if (!event.metaData.empty() && event.metaData != id())
        return;
    if (const auto design = CommentedDesign::active(); design.file && design.urn == event.commentsNode->urn())
        refreshDocumentComments(design);
}

void CommentsHandler::showOwnChange(const CommentedDesign& design, const TreeNode& node,
                                    Comments::ChangeType type, const HString& token) {
    if (type == Comments::removed) {
        const JSONNode json;
        json["id"] = node.urn();
        return send("deleteComment", json);
    }
    const JSONNode comment = node.toJson();
    updateCommentForActivityUI(*design.file, comment);
    if (type == Comments::added)
        comment["requestToken"] = token;
    send(type == Comments::added ? "notifyNewComment" : "updateComment", comment);
}

/// The user's own changes are shown at once. Changes of other people only create a notice, so that the list
/// doesn't move while the user reads it. They are shown when he refreshes the list or posts a comment.
void CommentsHandler::onChangesEvent(Comments::ChangesEvent& event) {
    const bool isRefresh = endRefresh(event.requestToken, eFinished);
    endPost(event.requestToken, true);
    const auto design = CommentedDesign::active();
    const HString user = Ks::LocalService::get()->currentUserId();
    bool showsAll = isRefresh;
    for (const auto& [node, type] : event.changes) {
        const bool isShown = design.file && node->comment()->designUrn() == design.urn;
        if (isShown && isRefresh)
            continue;
        if (node->comment()->record().authorId != user) {
            notify(*node->comment(), type);
            continue;
        }
        if (isShown)
            showOwnChange(design, *node, type, event.requestToken);
        if (type == Comments::added && !event.requestToken.empty()) {
            deleteDraft(*node->comment());
            reportPostingProxyStatus(event.requestToken, ePosted);
            showsAll |= isShown;
        }
    }
    if (showsAll)
        showAllChanges(design);
}

/// Shows the whole list, which includes changes whose notices the user has closed.
void CommentsHandler::showAllChanges(const CommentedDesign& design) {
    if (design.file)
        refreshDocumentComments(design);
}

void CommentsHandler::onErrorCommentsEvent(Comments::ErrorCommentsEvent& event) {
    endRefresh(event.requestToken, eRefreshFailed, event.status.toString());
    // The user needs the new replies to decide again whether to delete his comment.
    if (event.status.matchingError("ANSWERED"))
        showAllChanges(CommentedDesign::active());
    if (panelPostProxySupported_)
        reportPostingProxyStatus(event.requestToken, eFailed, event.status.toString());
    else
        endPost(event.requestToken, false);
}

bool CommentsHandler::endRefresh(const HString& token, RefreshStatus status, const IString& reason) {
    if (pendingRefreshTokens_.erase(token) == 0)
        return false;
    if (pendingRefreshTokens_.empty()) {
        const JSONNode json = refreshStatus(token, status);
        json["reason"] = reason;
        send("refreshStatus", json);
    }
    return true;
}

JSONNode CommentsHandler::refreshStatus(const HString& token, RefreshStatus status) {
    static constexpr const char* words[] = {"Requesting", "Finished", "Failed"};
    const JSONNode json;
    json["requestToken"] = token;
    json["statusType"] = words[status];
    json["statusMessage"] = words[status];
    return json;
}

void CommentsHandler::onActivateNotification(Ks::ActivateNotificationEvent& event) {
    if (!OldNotificationCenter::get()->exists(event.notification()))
        return;
    const Ks::NotificationContextInfo& context = event.notification()->contextInfo();
    if (context.clientID() == errorNotificationClientID())
        MessageBox::error(sanitizeName(context.userData()));
    if (context.clientID() != changeNotificationClientID())
        return;
    const HString urn = dataOf(*event.notification())["documentUrn"].asHString();
    removeNotices(urn);
    const Ks::Document* const document = openDesign(urn);
    if (!document) {
        // The user has closed the design since then.
        auto opening = CommandContext::activeContext(CommandContext::click);
        opening.addArgument("fileUri", Ks::ToIString(urn));
        if (CommandDefinitionMgr::get()->executeCommand(L"CyclonOpenAttachmentCommand", opening).isOk())
            ActivityFeedController::get()->expandIfCollapsed();
        return;
    }
    if (!CommandTranscript::activate(*SessionMgr::documentSession(document)))
        return;
    ActivityFeedController::get()->expandIfCollapsed();
    refreshDocumentComments(CommentedDesign::active());
}

void CommentsHandler::onSignOut() {
    isOnline(false);
    uploadWaiters_.clear();
    designsOfPosts_.clear();
    noticesAfterPosts_.clear();
    reports_.clear();
    removeNotices({});
}

}  // namespace Ku::Commands
