/*
 * Carries out requests on comments in the thread pool and reports their results through futures
 * and events. Requests pass through `start`, which checks the user and runs the work while holding
 * `order_`, so that one piece of work reads or changes comments at a time. Changes end in `renew`,
 * which reads the design's comments again, compares them with the former tree, caches the new one
 * and fires the differences. Events from the service, the cloud and the documents lead to
 * `lookForNews`, which queues the same renewal without a request. `staleMutex_` guards only the
 * set of queued designs and may be taken while `order_` is held, but not the other way round.
 */
#include "Platform/Data/Comments/CommentsService.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Comments/CommentUtilities.h"
#include "Platform/Data/Session/Notifications.h"

#include <QtCore/QBuffer>
#include <QtGui/QImageReader>

namespace Ks::CloudBrowser::Comments {

namespace {

LocalService& service() {
    return *LocalService::get();
}

// `code` is what callers test with `matchingError`, for example "NOT_FOUND" or "ANSWERED". The
// localized text is only for the user.
Status failure(const char* key, const char* text, const HString& code) {
    return StatusCode::makeError(StringTable::getLocalizedString("LocalService", key, text), code);
}

Status unknownComment() {
    return failure("CommentNotFound", "This comment no longer exists.", "NOT_FOUND");
}

// Looks up each author and each configuration once per call, however many comments they have. An
// author or configuration that is no longer found gets an empty name. The service has to list
// parents before their replies, as `TreeNode::make` requires.
TreeNode::Pointer read(const HString& documentUrn) {
    std::map<HString, IString> names, configurations;
    std::vector<Comment> comments;
    for (Store::Comment& record : service().comments(documentUrn)) {
        const auto [name, isNew] = names.try_emplace(record.authorId);
        if (isNew) {
            const auto author = service().user(record.authorId);
            name->second = author ? ToIString(author->name()) : IString();
        }
        const auto [configuration, isOther] = configurations.try_emplace(record.itemId);
        // For a comment on the design itself the name stays empty.
        if (isOther && record.itemId != documentUrn) {
            const auto item = service().item(record.itemId);
            configuration->second = item ? ToIString(item->name) : IString();
        }
        comments.emplace_back(std::move(record), name->second, documentUrn, configuration->second);
    }
    return TreeNode::make(documentUrn, std::move(comments));
}

// Visits a comment before its replies and leaves out the given node itself. The work can therefore
// rely on `comment()` not being null, even when the tree is a whole design.
void visit(const TreeNode& tree, const std::function<void(const TreeNode&)>& work) {
    for (const auto& child : tree.children()) {
        work(*child);
        visit(*child, work);
    }
}

// Compares by URN and time of modification. If the former tree has A, B and D, and the latest has
// A, a modified B and a new C, the result is B updated, C added and D removed.
ChangesEvent::Changes differences(const TreeNode::Pointer& former, const TreeNode::Pointer& latest) {
    ChangesEvent::Changes changes;
    // The keys are views of the URNs in `former`, which must stay alive as long as the map.
    std::map<std::string_view, Store::Time> unseen;
    visit(*former, [&](const TreeNode& node) { unseen[node.urn()] = node.comment()->record().modified; });
    visit(*latest, [&](const TreeNode& node) {
        // Taking the entry out leaves in `unseen` just the comments that the latest tree lacks.
        // The last pass depends on that.
        const auto known = unseen.extract(node.urn());
        if (!known || known.mapped() != node.comment()->record().modified)
            changes.emplace_back(TreeNode::Pointer(latest, &node), known ? updated : added);
    });
    visit(*former, [&](const TreeNode& node) {
        if (unseen.contains(node.urn()))
            changes.emplace_back(TreeNode::Pointer(former, &node), removed);
    });
    return changes;
}

/// Whether a comment has replies that aren't among those that the user has seen, or that were changed since.
bool hasOtherReplies(const HString& documentUrn, const HString& commentId, const Service::SeenReplies& seen) {
    // Reads from the service, since the cached tree may be behind. A reply that was seen and has
    // since been deleted doesn't count. If the comment itself is gone the result is false, and the
    // removal has to report that.
    const TreeNode::Pointer latest = read(documentUrn);
    const TreeNode* const thread = latest->hasDecedent(commentId);
    bool hasOthers = false;
    if (thread)
        visit(*thread, [&](const TreeNode& reply) {
            const auto known = seen.find(reply.urn());
            hasOthers |= known == seen.end() || known->second != reply.comment()->record().modified;
        });
    return hasOthers;
}

}  // namespace

void ServiceTaskExecutor::follow() {
    // Only the change to running has an effect. Events were ignored until then, so each cached
    // design may be out of date and is looked at again.
    if (status_.exchange(running) == running)
        return;
    for (const HString& document : CacheManager::get()->documents())
        Service::get()->lookForNews(document);
}

Service::Service() {
    // Events reach the service only from its construction on. The subscriptions hold a plain
    // pointer, which stays valid because `get` never deletes its instance.
    LocalServiceEventSite::listenOnAnyThread();
    LocalServiceEventSource::get()->subscribe(this);
    PulsaroEventSource::get()->subscribe(this);
}

void Service::onLoggedOut(AuthenticationEvent&) {
    for (const HString& document : CacheManager::get()->documents())
        CacheManager::get()->forget(document);
}

Service* Service::get() {
    static auto* instance = new Service;
    return instance;
}

void Service::helper(std::shared_ptr<ServiceHelper> helper) {
    // The pool's threads read the helper in `pictures` while another thread may replace it.
    const std::lock_guard lock(helperMutex_);
    helper_ = std::move(helper);
}

// Returns at once with a future for the answer. An empty URN or a missing user is reported in
// `status` as well as through the future; later errors come through the future and the event only.
// In both cases the future ends up with an answer without a tree.
Service::Future Service::start(const HString& urn, const HString& requestToken, Status& status,
                               std::function<Answer()> work,
                               const std::function<void(const Status&)>& failed) {
    // Shared, because `fail` and the task both need it and `fail` is copied into the task.
    const auto promise = std::make_shared<std::promise<Answer>>();
    // Read on the caller's thread, so the task acts for the user who made the request, even if
    // someone else signs in before it runs.
    const HString userId = service().currentUserId();
    const auto fail = [promise, requestToken, failed](const Status& reason) {
        // The event and `failed` come before the promise is fulfilled, so whoever waits for the
        // future finds the error already reported.
        CommentsEventSource::get()->fireErrorComments({reason, requestToken});
        if (failed)
            failed(reason);
        promise->set_value({nullptr, reason});
    };
    if (urn.empty() || userId.empty()) {
        status += userId.empty() ? failure("CommentSignIn", "Sign in to see and write comments.", "SIGN_IN")
                                 : unknownComment();
        fail(status);
        return promise->get_future();
    }
    ThreadPool::sharedThreadPool()->push([this, userId, requestToken, promise, fail, work = std::move(work)] {
        const LocalServiceActor actor(userId);
        // Asked before `order_` is taken, so a request that waits here doesn't hold up the others.
        Answer answer{nullptr, service().answer("comments")};
        if (answer.second.isOk()) {
            const std::lock_guard lock(order_);
            // Erasing the token uses up the cancellation, and the work isn't begun.
            answer = cancelled_.erase(requestToken) ? Answer(nullptr, LongWork::cancelled()) : work();
        }
        if (answer.second.isError())
            fail(answer.second);
        else
            promise->set_value(answer);
    });
    return promise->get_future();
}

void Service::cancel(const HString& requestToken) {
    // Waits until the work that holds `order_` is done. That work isn't stopped; the token takes
    // effect on a request that hasn't reached its turn yet.
    const std::lock_guard lock(order_);
    cancelled_.insert(requestToken);
}

Service::Answer Service::renew(const HString& documentUrn, const HString& requestToken) {
    // Takes the cached tree before it is replaced. `save` passes its own former tree instead,
    // since the cache may be empty by then.
    return renew(documentUrn, requestToken, CacheManager::get()->getCache(documentUrn));
}

Service::Answer Service::renew(const HString& documentUrn, const HString& requestToken,
                               const TreeNode::Pointer& former) {
    const auto item = service().item(documentUrn);
    // Leaves before anything is read or cached. A design whose item isn't found skips this check.
    if (item && service().role(item->folderId) == Store::Role::none)
        return {nullptr,
                StatusCode::makeError(DesignStates::get()->ask(documentUrn).reason(), "NO_PERMISSION")};
    const TreeNode::Pointer latest = read(documentUrn);
    // Cached before the event is fired, so a listener that asks the cache gets the latest tree.
    CacheManager::get()->keep(latest);
    // Without a former tree there is nothing to compare with, and the first reading doesn't report
    // each comment as added.
    auto changes = former ? differences(former, latest) : ChangesEvent::Changes();
    // A request with a token gets its event even when nothing has changed, so that the caller
    // learns that it is finished. Renewals without a token stay silent then.
    if (!changes.empty() || !requestToken.empty())
        CommentsEventSource::get()->fireChanges({std::move(changes), requestToken});
    return {latest, {}};
}

void Service::lookForNews(const HString& documentUrn) {
    // A design that is already queued isn't queued twice. The lock ends with this statement, so it
    // is free again when the deleter of `mark` needs it.
    if (const std::lock_guard lock(staleMutex_); !stale_.insert(documentUrn).second)
        return;
    const HString userId = service().currentUserId();
    // Removes the design from `stale_` when the task begins, or when the thread pool drops the task.
    std::shared_ptr<void> mark(nullptr, [this, documentUrn](void*) {
        const std::lock_guard lock(staleMutex_);
        stale_.erase(documentUrn);
    });
    // The mark is moved, so the task is its only owner. A task that is dropped unrun destroys it
    // and thereby frees the design for another look.
    ThreadPool::sharedThreadPool()->push([this, userId, documentUrn, mark = std::move(mark)]() mutable {
        const LocalServiceActor actor(userId);
        const std::lock_guard lock(order_);
        // Released after the wait for `order_` but before reading. Events during the wait are
        // covered by this reading, while events from now on queue another one.
        mark.reset();
        // Nobody waits for this look, so it is skipped when the service doesn't answer at once.
        if (service().answersAtOnce("comments"))
            renew(documentUrn, {});
    });
}

void Service::serviceChangedOnAnyThread(LocalServiceEvent& event) {
    // Only a design whose comments are cached has to be kept up to date. This runs on the thread
    // of the event, so the reading is left to `lookForNews`.
    if (event.kind == LocalServiceEvent::comment &&
        executor_.currentStatus() == ServiceTaskExecutor::running &&
        CacheManager::get()->getCache(event.placeId))
        lookForNews(event.placeId);
}

Service::Future Service::query(const HString& urn, const HString& withinUrn, Status& status,
                               const HString& metaData, const Filter& filter) {
    return start(urn, {}, status, [=, this]() -> Answer {
        TreeNode::Pointer found;
        // A design is read again each time. A comment is taken from the cache, after its design
        // has been renewed if `withinUrn` names it. If that renewal fails, the comment is still
        // taken from the tree cached before.
        if (Store::isLineageId(urn)) {
            const Answer answer = renew(urn, {});
            if (answer.second.isError())
                return answer;
            found = answer.first;
        } else {
            if (!withinUrn.empty())
                renew(withinUrn, {});
            found = CacheManager::get()->getCache(urn);
        }
        if (!found)
            return {nullptr, unknownComment()};
        // The filter applies to a design, not to a single comment with its replies.
        if (filter && !found->comment()) {
            std::vector<Comment> wanted;
            visit(*found, [&](const TreeNode& node) {
                if (filter(*node.comment()))
                    wanted.push_back(*node.comment());
            });
            // The visit lists parents before replies, as `make` needs. A reply that passes while
            // its parent doesn't moves to the top level. The filtered tree is returned but not
            // cached.
            found = TreeNode::make(urn, std::move(wanted));
        }
        CommentsEventSource::get()->fireQueryComments({found, metaData});
        return {found, {}};
    });
}

Service::Future Service::queryExternalChanges(const HString& documentUrn, const HString& requestToken,
                                              Status& status) {
    // Unlike `query`, this passes its token on to `renew`, which then fires an event in any case.
    return start(documentUrn, requestToken, status, [=, this] { return renew(documentUrn, requestToken); });
}

// Null until a helper with a factory has been set. Callers must check for that.
std::unique_ptr<IOSSService> Service::pictures() const {
    const std::lock_guard lock(helperMutex_);
    return helper_ ? helper_->ossService({}) : nullptr;
}

// Stores the picture and a thumbnail and writes their keys to `properties`. Some keys may already
// be there when it fails, so the caller has to pass the same properties to `removePicture`.
Status Service::storePicture(const std::filesystem::path& picture, const JSONRef& properties) const {
    const auto storage = pictures();
    QImageReader reader(QString::fromStdString(picture.string()));
    // Goes by the content and not by the file's name, so a PNG called photo.jpg gets a key that
    // ends in ".png".
    reader.setDecideFormatFromContent(true);
    // Applies the orientation stored with a photo, so that the thumbnail is upright.
    reader.setAutoTransform(true);
    const HString extension = "." + reader.format().toStdString();
    const QImage image = reader.read();
    if (!storage || image.isNull())
        return failure("CommentPicture", "The picture can't be read. Choose another one.", "FILE");

    constexpr int thumbnailSize = 256;
    const TemporaryFile small(".png");
    QBuffer reduced;
    // Fits the picture into the square and keeps its proportions: 1024 x 512 becomes 256 x 128.
    // Smaller pictures are enlarged.
    image.scaled(thumbnailSize, thumbnailSize, Qt::KeepAspectRatio, Qt::SmoothTransformation)
        .save(&reduced, "PNG");
    if (const Status status = FileUtil::writeFile(small.path(), reduced.data().toStdString());
        status.isError())
        return status;
    const HString name = Store::newId();
    for (const auto& [member, key, file] : {std::tuple("originalUrn", name + extension, picture),
                                            std::tuple("thumbnailUrn", name + "-small.png", small.path())}) {
        HString answer;
        // Written before the upload, so that a picture whose upload fails halfway is removed too.
        properties["image"][member] = key;
        if (!storage->uploadFile(key, ToIString(file), answer) || !storage->queryObject(key, answer))
            return failure("CommentPictureNotStored",
                           "The picture can't be stored now. Try again in a moment.", "CB_RTO");
        storage->addToCache(key, file.string());
    }
    return {};
}

// Does nothing for a comment without a picture. It also handles the incomplete keys that a failed
// `storePicture` leaves.
void Service::removePicture(const JSONRef& properties) const {
    const auto storage = pictures();
    for (const JSONRef& key : properties["image"].children()) {
        if (storage)
            storage->removeFile(key.asHString());
    }
}

Service::Answer Service::save(const HString& documentUrn, const HString& parentId, const IString& picture,
                              const RequestData& request, const HString& requestToken) {
    // If the design was closed meanwhile, its comments are no longer cached and have to be read again.
    const TreeNode::Pointer known = CacheManager::get()->getCache(documentUrn);
    // Has to be read before the comment is stored. Otherwise `renew` would find no difference and
    // the new comment wouldn't be reported as added.
    const TreeNode::Pointer former = known ? known : read(documentUrn);
    // The keys of the picture are added to this duplicate, and the caller's request stays as it
    // is.
    JSONNode properties = request.properties().duplicate();
    // The picture goes first, because the stored record contains its keys.
    Status status = picture.empty() ? Status() : storePicture(toPath(picture), properties);
    if (status.isOk()) {
        Store::Comment comment;
        comment.itemId = documentUrn;
        comment.parentId = parentId;
        // "12" gives 12. The empty text of a reply gives 0, which `Comment::parentVersion` turns
        // into empty text again.
        comment.version = std::atoi(request.version().c_str());
        comment.text = ToHString(request.text());
        comment.properties = properties.stringify();
        status = service().saveComment(comment);
    }
    // The service's own text is for people who want to store something in the folder.
    if (status.matchingError("NO_PERMISSION"))
        status =
            StatusCode::makeError(StringTable::getLocalizedString("LocalService", "CommentNoAccess",
                                                                  "You can't comment on this design now.") +
                                      L" " + DesignStates::get()->ask(documentUrn).reason(),
                                  "NO_PERMISSION");
    if (status.isOk())
        return renew(documentUrn, requestToken, former);
    // No comment refers to the picture now, so it mustn't stay in the storage.
    removePicture(properties);
    return {nullptr, status};
}

Service::Future Service::post(const HString& documentUrn, const IString& picture, const RequestData& request,
                              const HString& requestToken, Status& status) {
    // The task gets copies of the arguments. Copying the request duplicates its properties, so the
    // caller can go on changing its own.
    return start(documentUrn, requestToken, status,
                 [=, this] { return save(documentUrn, {}, picture, request, requestToken); });
}

Service::Future Service::reply(const HString& parentId, const RequestData& request,
                               const HString& requestToken, Status& status) {
    // Found now, since the design may be closed while the service is slow.
    const TreeNode::Pointer parent = CacheManager::get()->getCache(parentId);
    return start(parentId, requestToken, status, [=, this]() -> Answer {
        // A parent that wasn't cached, or an id that belongs to a design, fails inside the task,
        // so the error takes the usual way through the event and the future. Replies are saved
        // without a picture.
        return parent && parent->comment()
                   ? save(parent->comment()->designUrn(), parentId, {}, request, requestToken)
                   : Answer(nullptr, unknownComment());
    });
}

Service::Future Service::erase(const HString& commentId, const std::optional<SeenReplies>& seen,
                               Status& status) {
    // Found now, since the design may be closed while the service is slow.
    const TreeNode::Pointer node = CacheManager::get()->getCache(commentId);
    const auto remove = [=, this]() -> Answer {
        if (!node || !node->comment())
            return {nullptr, unknownComment()};
        // Refers into the captured node, which keeps its tree alive even if the design is closed.
        const HString& design = node->comment()->designUrn();
        // Nobody can reply between the check and the removal.
        const Status done = service().atomically([&] {
            // Without `seen` the comment is removed whether it has replies or not.
            return seen && hasOtherReplies(design, commentId, *seen)
                       ? failure("CommentAnswered", "It has replies that you haven't seen yet.", "ANSWERED")
                       : service().removeComment(commentId);
        });
        // Only top-level comments have pictures.
        if (done.isOk())
            removePicture(node->comment()->data());
        else if (!done.matchingError("ANSWERED"))
            return {nullptr, done};
        // After "ANSWERED" the renewal also runs, so that the unseen replies are reported as
        // changes; `start` then passes on the error without the tree. After a successful removal a
        // failed renewal isn't an error, as `done` remains the status.
        return {renew(design, {}).first, done};
    };
    // This request has no token, so errors are shown as a notice.
    const auto tell = [node](const Status& reason) {
        // The comment was already deleted, which is what the user wanted.
        if (reason.matchingError("NOT_FOUND"))
            return;
        tellFailure(
            StringTable::getLocalizedString("LocalService", "CommentNotErased",
                                            "The comment was not deleted"),
            node && node->comment() ? DesignStates::get()->ask(node->comment()->designUrn()).name : IString(),
            reason.toString());
    };
    return start(commentId, {}, status, remove, tell);
}

void Service::tellFailure(const IString& title, const IString& design, const IString& reason) {
    // For a design called "Lamp" the message starts with "Lamp: ". If the comment wasn't found in
    // the cache there is no design to name, and the reason stands alone.
    const IString message = design.empty() ? reason : design + L": " + reason;
    OldNotificationCenter::get()->sendNotification(
        title, Strings::sanitizeName(message),
        StringTable::getLocalizedString("KuClient", "NoticeDetails", "Details"), message,
        CommentsEventSite::errorNotificationClientID(),
        OldNotificationType::makeByType(OldNotificationType::failed));
}

void Service::onDocumentSwitched(const Document* document) {
    HString urn, version;
    Status ignored;
    // A design without a ready cloud record has no comments to look for, and the warning about it
    // is dropped. The design needn't be cached yet: this look can cache its comments, and later
    // events then keep them up to date.
    if (Utilities::getDocucmentUrn(document, urn, version, ignored))
        lookForNews(urn);
}

void Service::onCloudFileToBeClosed(const CloudService::CloudFile& file) {
    // Requests that are still waiting aren't harmed: `reply` and `erase` hold their own nodes, and
    // `save` reads the comments again.
    CacheManager::get()->forget(file.lineageUrn);
}

void Service::onCloudFileUploaded(const CloudService::CloudFile& file) {
    if (CacheManager::get()->getCache(file.lineageUrn))
        lookForNews(file.lineageUrn);
}

const IString& CommentsEventSite::changeNotificationClientID() {
    // Static, since callers get a reference that must outlast the call.
    static const IString id = L"CommentChanges";
    return id;
}

const IString& CommentsEventSite::errorNotificationClientID() {
    static const IString id = L"CommentErrors";
    return id;
}

CommentsEventSource* CommentsEventSource::get() {
    // Created on first use, which is also correct when several threads call at once, and never
    // deleted.
    static auto* instance = new CommentsEventSource;
    return instance;
}

}  // namespace Ks::CloudBrowser::Comments
