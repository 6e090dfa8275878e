#include "Platform/Base/Application.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/SavedView.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentsFollower.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Support/Localized.h"

#include <list>

namespace Ku::Commands {

using Comments::Service;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::CloudService::CloudFileStore;
using Ks::CloudService::QueueItem;
using Ks::JobManager::Job;
namespace Utilities = Comments::Utilities;

namespace {

bool exists(const IString& path) {
    std::error_code ignored;
    return std::filesystem::is_regular_file(Ks::toPath(path), ignored);
}

/// Whether a save of the design has to store its changes. If the user has only hidden parts to look inside,
/// other people would miss them.
bool hasChanges(const Ks::Document* design) {
    return design->isDirty() && !Ks::StepOrder::areOfView(*design);
}

/// Whether the design or one of its components has changes that can be saved. If it has only others, comments
/// refer to the version in the project.
bool needsSave(Ks::Document& document) {
    return !document.isReadOnly() &&
           std::ranges::any_of(Ks::Utility::getSavableDocuments(&document), hasChanges);
}

/// Whether a comment needs a new version of the design. It also does if the user sees other components than
/// those with which the design was saved, since the version of the comment shows the latter.
bool needsVersion(Ks::Document& document) {
    return needsSave(document) || (Ks::Utility::isSavedWithComponents(document) &&
                                   Ks::EarlierVersions::showsOtherComponents(document));
}

/// Whether no version of the design has what the user sees, since his last save became a separate copy.
bool isInSeparateCopy(const Ks::Document& document) {
    return !Ks::EarlierVersions::separateCopyOf(document).empty();
}

/// Says that other people see the design without the changes that aren't saved, and why they aren't.
IString withoutChangesText(Ks::Document& document) {
    if (!document.isReadOnly() &&
        Ks::Utility::isDocumentSavable(&document) == Ks::Utility::UnsavableReason::none &&
        std::ranges::any_of(Ks::Utility::getSavableDocuments(&document), &Ks::Document::isDirty))
        return localizedString(
            "CommentWithoutView",
            "Whoever reads your comment sees <b>%1%</b> as it was saved. What you have hidden or "
            "shown since then is only on your screen.",
            Utils::shownName(&document));
    return localizedString("CommentWithoutChanges",
                           "Whoever reads your comment sees <b>%1%</b> without your changes, which can't be "
                           "saved now. %2%",
                           Utils::shownName(&document),
                           document.isReadOnly()
                               ? Ks::Strings::sanitizeName(Ks::DesignStates::get()->of(document).reason())
                               : Utils::leftOutComponents(&document));
}

/// Tells the user which of these designs the save for his comment has given a new version with his changes.
/// He may have changed them only to look at something, and would otherwise not expect others to see that.
/// This is also so if the comment isn't posted because the upload fails, which is repeated later.
void tellWhatWasSaved(const Ks::Document& commented, std::vector<Ks::StrongRef<Ks::Document>> changed) {
    std::erase_if(changed, [](const auto& design) { return hasChanges(design.get()); });
    IString names;
    for (const auto& design : changed)
        names += L"<br><b>" + Utils::shownName(design.get()) + L"</b>";
    if (names.empty())
        return;
    Ks::NotificationStore::get()->createNotification(
        {.type = Ks::NotificationInfo::warning,
         .presentation = Ks::NotificationInfo::stickyToast,
         .id = L"savedForComment" + commented.lineageId(),
         .heading = localizedString("SavedForComment", "Your changes were saved for your comment"),
         .message = localizedString("SavedForCommentDesigns",
                                    "Once they are uploaded, everybody gets them with the latest version "
                                    "of:%1%<br>To go back, open the design, open its former version in "
                                    "File > Show History, and choose Save As Latest.",
                                    names)});
}

Ks::Status saveCloudDocument(Ks::Document& document) {
    std::vector<Ks::StrongRef<Ks::Document>> changed;
    for (Ks::Document* const saved : Ks::Utility::getSavableDocuments(&document)) {
        // A design that only refers to a saved component has no changes of the user, and a new one has no
        // former version.
        if (saved->isOnDisk() && hasChanges(saved) && !Ks::StepOrder::isOnlyReferring(*saved))
            changed.emplace_back(saved);
    }
    CommandContext context(CommandContext::programCode, SessionMgr::assetSession(document.activeAsset()));
    context.addArgument(CommandContext::documentSessionArgumentName(),
                        SessionMgr::documentSession(&document));
    context.addArgument(CyclonNewItemCmdDef::labelArgument(), Ks::CloudService::UploadNews::savedForComment);
    std::list<Ks::SavedView> views;
    for (Ks::Document* const saved : Ks::Utility::getSavableDocuments(&document))
        views.emplace_back(*saved);
    const Ks::Status status = CommandDefinitionMgr::get()->executeCommand(L"CyclonSaveCommand", context);
    tellWhatWasSaved(document, std::move(changed));
    return status;
}

/// Whether the user has cancelled the save, also at one of its questions.
bool wasCancelled(const Ks::Status& save) {
    return (save.isOk() && save.exitCode() != 0) ||
           std::ranges::any_of(std::array{"CANCELLED", "NEWER_VERSION", "DELETED"},
                               [&](const char* code) { return save.matchingError(code); });
}

/// Whether a comment shouldn't wait any longer for the upload of this design. This is so if an attempt has
/// failed, even if it will be repeated, or if the upload is paused or waits for a colleague; no event reports
/// these. It is also so if a colleague has converted the design to a configuration, because the save will
/// then become a separate design.
bool isStuck(const HString& urn) {
    QueueItem upload;
    return CloudFileStore::get()->getQueueItemById(urn, upload) &&
           (upload.attempts > 0 || !CloudFileStore::get()->isLineageUploading(urn) ||
            !Ks::CloudService::converterOf(upload).empty());
}

/// Also says why and what helps, if that is known. `urn` is the design's lineage.
IString notSaved(const HString& urn) {
    const IString text =
        localizedString("CommentDesignNotSaved", "The design could not be saved to its project.");
    const Ks::DesignState state = Ks::DesignStates::get()->of(urn);
    return state.isMissing() || state.isReadOnly() ? text + L" " + state.reason() : text;
}

}  // namespace

void CommentsHandler::handlePost(Call& call) {
    const bool isReply = call.message == "Comments.replyText";
    // After a switch of designs, the page may still show the old one. Its comment must not go to the new
    // design.
    if (!call.has({"comment"}) || call.arguments["lineageUri"].asHString(call.design.urn) != call.design.urn)
        return;
    PendingPost post{
        Comments::RequestData(call.arguments["comment"].asIString(), isReply ? "" : call.design.version),
        call.design.document,
        call.design.urn,
        {},
        Utilities::generateRequestToken()};
    const JSONNode answer;
    if (call.message == "Comments.postImage") {
        if (!call.arguments["localFilePath"].get(post.imagePath))
            return;
        if (!exists(post.imagePath)) {
            answer["local file path error "] = post.imagePath;
            call.answer = answer.stringify();
            return;
        }
    }
    if (!call.text("externalEntityId").empty() && !addLink(call, post))
        return;
    // "Click to view" returns to what the view showed when the picture was taken.
    if (const Ks::JSONRef camera = call.arguments["camera"]) {
        Comments::CameraInfo seen = Comments::CameraInfo::fromJson(camera);
        seen.scale(uiAdapter_.factorToActiveUnit(camera["unit"].asIString()));
        seen.updateRequestData(post.request);
    } else if (const auto camera = uiAdapter_.getActiveCamera()) {
        camera->updateRequestData(post.request);
    }
    // Stores the unit of the coordinates, since the design may have another unit when the comment is viewed.
    post.request.properties()["unit"] = ActiveAssetUtils::findSimpleLengthUnit()->abbreviation();

    if (isReply && !call.has({"parentId"}))
        return call.status.addError(L"handlePost failed");
    beginPost(post);
    const bool savesFirst =
        !isReply && (needsVersion(*post.document.get()) || isInSeparateCopy(*post.document.get()));
    // A save would bring the design back.
    if (const Ks::DesignState state = Ks::DesignStates::get()->of(*post.document.get());
        state.isInTrash() && !savesFirst)
        noticesAfterPosts_[post.requestToken] =
            localizedString("CommentInTrash", "Nobody finds your comment on <b>%1%</b> now. %2%",
                            Utils::shownName(post.document.get()), state.reason());
    if (isReply) {
        reportPostingProxyStatus(post.requestToken, ePosting);
        Service::get()->reply(call.text("parentId"), post.request, post.requestToken, call.status);
    } else {
        post.request.setViewable(Viewables::getActiveViewableID());
        if (savesFirst) {
            Ks::Application::get()->tasks()->add([this, post] { postAfterSave(post); });
        } else {
            if (!Ks::UnsavedWork(post.document.get()).isEmpty())
                noticesAfterPosts_.try_emplace(post.requestToken, withoutChangesText(*post.document.get()));
            else if (Ks::EarlierVersions::showsOtherComponents(*post.document.get()))
                noticesAfterPosts_.try_emplace(
                    post.requestToken,
                    localizedString("CommentOnOtherComponents",
                                    "Whoever reads your comment sees <b>%1%</b> as it was saved, with other "
                                    "versions of its components than you do.",
                                    Utils::shownName(post.document.get())));
            postNow(post);
        }
    }
    answer["requestToken"] = post.requestToken;
    call.answer = answer.stringify();
    // A reply doesn't end the command with which the user chooses an object for another comment.
    if (!isReply)
        CommentCommands::end(CommentCommands::pick);
}

/// Adds a job for the post, so that the user is asked before he quits or signs out too early.
void CommentsHandler::beginPost(const PendingPost& post) {
    const IString design = Ks::DesignStates::get()->shownName(*post.document.get());
    designsOfPosts_[post.requestToken] = {post.document, design};
    const JSONNode description;
    description["name"] = localizedString("CommentOnItsWay", "Comment on %1%", design);
    const auto job = std::make_shared<Job>(Job::comment, post.requestToken, description);
    job->onCancel = [token = post.requestToken] {
        Service::get()->cancel(token);
        return Ks::Status();
    };
    Ks::JobManager::Manager::get()->add(job);
}

/// Shows a notice about a post that has failed, unless the page shows the failure beside the comment's text.
void CommentsHandler::tellIfUnseen(const HString& token, const IString& reason) const {
    const auto post = designsOfPosts_.find(token);
    if (post == designsOfPosts_.end())
        return;
    const auto& [document, name] = post->second;
    if (!document || document.get() != CommentsFollower::shownDocument() ||
        !UIBaseOptionGroup::get()->wantToShowActivityFeed())
        Service::tellFailure(localizedString("CommentNotPosted", "Your comment was not posted"), name,
                             reason);
}

void CommentsHandler::endPost(const HString& token, bool isPosted) {
    designsOfPosts_.erase(token);
    auto* const jobs = Ks::JobManager::Manager::get();
    // The question about unfinished work may list the job.
    if (const auto job = jobs->getJob(Ks::ToIString(token)); job && !isPosted)
        job->update([](const Ks::JSONRef& description) { description["status"] = "failed"; });
    jobs->remove(Ks::ToIString(token));
    if (const auto notice = noticesAfterPosts_.extract(token); notice && isPosted)
        MessageManager::get()->addMessage(
            Message::make(notice.mapped(), L"comment_withoutchanges", MessageBox::warningIcon));
}

/// Links the comment to an object or a point. Such a comment always gets a picture, for people who can't open
/// the design.
bool CommentsHandler::addLink(Call& call, PendingPost& post) {
    const HString id = call.text("externalEntityId");
    const auto object = linkedObject(call.design, call.arguments);
    if (object.isEmpty())
        return false;
    const Ks::JSONRef offset = call.arguments["associatedPointOffset"];
    std::optional<DrGePoint3d> point;
    if (offset.isArray() && offset.size() == 3 &&
        std::ranges::all_of(offset.children(), &Ks::JSONRef::isNumber)) {
        const double factor = uiAdapter_.factorToActiveUnit(call.arguments["unit"].asIString());
        point = {offset[0].asDouble() * factor, offset[1].asDouble() * factor, offset[2].asDouble() * factor};
    }
    post.imagePath = call.arguments["localFilePath"].asIString();
    if (!exists(post.imagePath)) {
        post.imagePath = SceneUtilities::takeScreenshot(JSONNode(), call.status);
        if (!exists(post.imagePath))
            return false;
        CommentCommands::addMarkerTo(Ks::toPath(post.imagePath), object,
                                     point ? std::optional(uiAdapter_.fromActiveUnit(*point)) : std::nullopt);
    }
    if (point)
        post.request.addLinkPoint(id, *point);
    else if (!offset)
        post.request.addLinkEntity(id);
    if (Utilities::getLinkEntitySupportStatus(post.document.get()) == 0)
        post.document->markDirty(true);
    return true;
}

void CommentsHandler::postAfterSave(const PendingPost& post) {
    if (post.document && isInSeparateCopy(*post.document.get()))
        return reportPostingProxyStatus(post.requestToken, eFailed,
                                        Ks::CloudService::whatProjectLacks(post.urn));
    Ks::Status save;
    if (post.document && needsVersion(*post.document.get())) {
        reportPostingProxyStatus(post.requestToken, eSavingDocument);
        if (Ks::Utility::getSavableDocuments(post.document.get()).back() != post.document.get())
            noticesAfterPosts_[post.requestToken] =
                localizedString("CommentOnOlderState",
                                "There are newer changes to <b>%1%</b>. Whoever reads your comment sees the "
                                "state before them, "
                                "without your changes to components.",
                                Utils::shownName(post.document.get()));
        save = saveCloudDocument(*post.document.get());
        if (wasCancelled(save))
            return reportPostingProxyStatus(post.requestToken, eCancelled);
    }
    // If the save has failed, the comment isn't posted: it would refer to changes that the previous version
    // doesn't have.
    if (save.isOk() && post.document && !needsSave(*post.document.get()))
        postNow(post);
    else
        reportPostingProxyStatus(post.requestToken, eFailed, notSaved(post.urn));
}

void CommentsHandler::postNow(const PendingPost& post) {
    HString urn, version;
    Ks::Status status;
    auto file = Utilities::getDocucmentUrn(post.document.get(), urn, version, status);
    // The file may describe an earlier version while the latest one is still being uploaded.
    QueueItem upload;
    if (file && CloudFileStore::get()->getQueueItemById(Ks::toPath(post.document->path()), upload))
        return waitForUpload(post, urn);
    // Reads the file again, since an upload may have ended after the first call and created a new version.
    file = Utilities::getDocucmentUrn(post.document.get(), urn, version, status);
    if (file)
        postAfterUpload(post, *file);
    else
        reportPostingProxyStatus(post.requestToken, eFailed, notSaved(post.urn));
}

void CommentsHandler::postAfterUpload(const PendingPost& post, const Ks::CloudService::CloudFile& file) {
    reportPostingProxyStatus(post.requestToken, ePosting);
    Comments::RequestData request = post.request;
    request.version(Ks::ToHString(file.versionText()));
    // The status isn't read, since an event reports errors.
    Ks::Status status;
    Service::get()->post(file.lineageUrn, post.imagePath, request, post.requestToken, status);
}

void CommentsHandler::waitForUpload(const PendingPost& post, const HString& urn) {
    reportPostingProxyStatus(post.requestToken, eUploadingCloudDocument);
    uploadWaiters_[urn].push_back(post);
    Ks::Application::get()->tasks()->add(Ks::LambdaTask::make([this, urn] {
        if (isStuck(urn))
            failWaitingPosts(urn, notSaved(urn));
        return !uploadWaiters_.contains(urn);
    }));
}

void CommentsHandler::onDocumentUploaded(const Ks::CloudService::CloudFile& file) {
    // This was the upload of an earlier save. The save for the comment is still in the queue.
    if (CloudFileStore::get()->isLineageQueued(file.lineageUrn))
        return;
    if (const auto waiting = uploadWaiters_.extract(file.lineageUrn)) {
        for (const PendingPost& post : waiting.mapped())
            postAfterUpload(post, file);
    }
}

/// `reason` is empty if the user has cancelled the upload. Otherwise the project didn't need the save.
void CommentsHandler::onDocumentUploadCanceled(const HString& urn, const IString& reason) {
    // The save for the comment is a later one, which is still in the queue.
    if (!reason.empty() && CloudFileStore::get()->isLineageQueued(urn))
        return;
    failWaitingPosts(urn,
                     reason.empty() ? localizedString("CommentUploadCancelled", "Upload cancelled") : reason);
}

void CommentsHandler::failWaitingPosts(const HString& urn, const IString& reason) {
    if (const auto waiting = uploadWaiters_.extract(urn)) {
        for (const PendingPost& post : waiting.mapped())
            reportPostingProxyStatus(post.requestToken, eFailed, reason);
    }
}

void CommentsHandler::reportPostingProxyStatus(const HString& token, ProxyStatus status,
                                               const IString& reason) {
    static constexpr struct {
        const char *type, *key, *text;
    } reports[] = {{"SavingDocument", "CommmentsPostStatusSavingDocument", "Saving..."},
                   {"UploadingCloudDocument", "CommmentsPostStatusUploadingDocument", "Uploading..."},
                   {"Posting", "CommmentsPostStatusPosting", "Posting..."},
                   {"Failed", "CommmentsPostStatusFailed", "Failed"},
                   {"Posted", "CommmentsPostStatusPosted", "Posted"},
                   {"Cancelled", "CommmentsPostStatusCancelled", "Cancelled"}};
    if (status == eFailed)
        tellIfUnseen(token, reason);
    if (status == eFailed || status == eCancelled)
        endPost(token, false);
    const JSONNode json;
    json["requestToken"] = token;
    json["statusType"] = reports[status].type;
    json["statusMessage"] = localizedString(reports[status].key, reports[status].text);
    if (!reason.empty())
        json["reason"] = reason;
    if (!token.empty())
        reports_.insert_or_assign(token, json);
    send("postingStatus", json);
}

void CommentsHandler::repeatReports() const {
    for (const auto& [token, report] : reports_)
        send("postingStatus", report);
}

}  // namespace Ku::Commands
