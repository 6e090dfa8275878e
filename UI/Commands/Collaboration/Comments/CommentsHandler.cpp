/*
 * Answers the messages that the panel's page sends about comments and pushes events back to that
 * page. A message enters through handle(), which answers questions about the session at once;
 * otherwise it binds the message to the active design in a Call, and dispatch() finds the handler
 * in a table. Handlers report through call.answer and call.status, while results that come later,
 * such as downloaded pictures, reach the page as Javascript events. Pictures of drafts are copied
 * to a private folder, and hashes of shapes and contents tell later whether the design has
 * changed. Between messages the single instance remembers pending refresh tokens, the interactive
 * command's context and a comment to show after the next activation.
 */
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Mesh.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentImages.h"
#include "UI/Commands/Collaboration/Comments/SnapshotViewer.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Comments::Service;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
namespace Utilities = Comments::Utilities;

namespace {

void track(const HString& action) {
    Ks::Analytics::trackEvent(
        Ks::Analytics::Report(Ks::ToIString(action), {}, Ks::ToIString(Utilities::rootAnalyticsName())));
}

// The node is const and still gets a member, since constness covers the handle and not the tree
// behind it. Other functions here fill const nodes in the same way.
JSONNode objectWith(const char* name, const HString& value) {
    const JSONNode json;
    json[name] = value;
    return json;
}

JSONNode versionAnswer() {
    static constexpr const char* targets[] = {"Development", "Staging", "Integration", "Production"};
    const auto version = Ks::SoftwareVersion::versionInfo();
    // Used as an index into `targets`, so the names must stand in the order of the enum's values.
    // A value of 4 or more, or a negative one, which becomes huge as size_t, is answered with
    // "Unknown".
    const auto target = std::size_t(Ks::BaseAuth::globalInstance()->targetType());
    const JSONNode json;
    json["commentVersion"] = ActivityFeedController::get()->commentVersion();
    json["softwareVersion"]["major"] = version.majorNumber;
    json["softwareVersion"]["minor"] = version.minorNumber;
    json["softwareVersion"]["build"] = version.buildNumber;
    json["serverTarget"] = target < std::size(targets) ? targets[target] : "Unknown";
    return json;
}

JSONNode userAnswer() {
    HString id, name;
    const bool isSignedIn = Utilities::currentUser(id, name);
    const JSONNode json = objectWith("userId", id);
    json["userFullName"] = name;
    // Id and name are written in both cases, so `ret` is what tells whether somebody is signed in.
    json["ret"] = isSignedIn;
    return json;
}

/// Contains the pictures of the comments that this user hasn't posted yet. They are still there after the
/// next start.
std::filesystem::path draftPictures() {
    HString id, name;
    const auto folder =
        Ks::FileUtil::makePrivateFolder(Ks::PathInfo::userDataDirectoryLocal() / "commentDrafts");
    // Without a signed-in user, the common parent folder itself is used, so such pictures lie
    // beside the folders of the users.
    return Utilities::currentUser(id, name) ? Ks::FileUtil::makePrivateFolder(folder / id) : folder;
}

// Hashes the raw bytes, so the container must be contiguous and its elements free of padding.
// There is no tolerance: a coordinate that differs in its last bit, or -0.0 instead of 0.0, gives
// another hash.
std::size_t hashOf(const auto& numbers) {
    return std::hash<std::string_view>()(
        {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(numbers[0])});
}

/// Identifies the shape of a body, wherever it stands. Empty for other objects.
HString shapeOf(const Ks::ObjectPath& object) {
    const auto* const body = Ks::query<Ks::Geometry::Body>(object.leaf());
    const auto mesh = body ? body->mesh() : nullptr;
    // The mesh's points are hashed without the place that the path gives the body, so a moved body
    // keeps its identifier. A body without a mesh has none, like an object that is no body.
    return mesh ? std::to_string(hashOf(mesh->points)) : HString();
}

/// Identifies what a design contains: the shapes of all bodies at their places, or the views of a drawing. It
/// doesn't matter what the user has hidden.
HString contentOf(const Ks::Document& design) {
    std::size_t content = 0;
    // Many bodies can have the same mesh.
    std::map<const Ks::Mesh*, std::size_t> shapes;
    for (const Ks::PlacedBody& body : Ks::allBodies(design.activeAsset())) {
        const auto mesh = body.body->mesh();
        if (!mesh)
            continue;
        const auto [shape, isNew] = shapes.try_emplace(mesh.get());
        if (isNew)
            shape->second = hashOf(mesh->points);
        // Multiplying by 31 before each entry makes the order of the matrix entries count, so the
        // same numbers in other cells give another value.
        std::size_t placed = shape->second;
        for (const auto& row : body.place.entry) {
            for (const double entry : row)
                placed = 31 * placed + std::hash<double>()(entry);
        }
        // A sum doesn't depend on the order in which the bodies are listed: 7 and 9 give 16 either
        // way. Two equal bodies at one place still count twice, 7 + 7 = 14, whereas XOR would
        // cancel them to 0. Overflow only wraps around, since the type is unsigned.
        content += placed;
    }
    if (const auto* const root = Ks::Comp::rootComponentOf(design.activeAsset())) {
        for (const auto* const view : root->children<Ks::Geometry::Sketch>()) {
            for (const auto& curve : view->curves())
                content += hashOf(curve);
        }
    }
    // A design without bodies and curves gives "0", so the result is never an empty string.
    return std::to_string(content);
}

/// Copies a picture for a draft, so that the comment contains what its preview shows, even if the user
/// changes or removes the file before he posts the comment. `camera` is the view of the active design that
/// the picture shows. The result is empty if the file is no picture.
JSONNode attachment(const IString& picture, const Comments::CameraInfo* camera = nullptr) {
    const auto file = Ks::toPath(picture);
    // Only the file name of the generated path is used, so the copy lands in the drafts folder.
    // There onApplicationClosing() removes it once no draft mentions it any more.
    const auto copy = draftPictures() /
                      Ks::TemporaryFile::generate(file.stem().string(), file.extension().string()).filename();
    // The preview is made from the copy and not from the original, so both surely show the same
    // picture. If copying fails, it stays empty, and the caller gets an object without
    // "imageData", which is its sign of failure.
    const HString preview =
        Ks::FileUtil::copy(file, copy).isOk() ? imageDataUrl(copy, commentPreviewSize) : "";
    const JSONNode json;
    if (preview.empty())
        return json;
    json["imageData"] = preview;
    json["localFilePath"] = Ks::ToIString(copy);
    // Pictures from files come without a camera and thus get no "content" either, so
    // onRenewDraft() doesn't compare them with the design.
    if (camera) {
        json["camera"] = camera->toJson();
        json["camera"]["unit"] = ActiveAssetUtils::findSimpleLengthUnit()->abbreviation();
        if (const Ks::Document* const design = CommentedDesign::active().document)
            json["content"] = contentOf(*design);
    }
    return json;
}

// Returns an empty string, not an object without a picture, if the file gives no preview. The
// download loop in downloadOssImage() relies on this to go on to the next urn.
HString imageAnswer(const HString& id, const HString& urn, const HString& file) {
    const JSONNode json = objectWith("imageData", imageDataUrl(file, commentPreviewSize));
    json["imageUrn"] = urn;
    json["id"] = id;
    return json["imageData"].asHString().empty() ? HString() : json.stringify();
}

}  // namespace

// A design that isn't in a project is no error here: the status is dropped, and the null `file`
// tells it. handle() checks `file` for its handlers; other callers have to check what they use, as
// attachment() does with `document`.
CommentedDesign CommentedDesign::active() {
    CommentedDesign design;
    Ks::Status notInProject;
    // Uses the design in the active tab. If there is no tab, a script may be working on a design that isn't
    // shown.
    if (const DocumentSession* const shown = SessionMgr::get()->activeDocumentSession()) {
        design.document = shown->document();
        design.file = Utilities::getDocucmentUrn(design.document, design.urn, design.version, notInProject);
    } else {
        design.file =
            Utilities::getActiveDocucmentUrn(design.document, design.urn, design.version, notInProject);
    }
    return design;
}

CommentsHandler::CommentsHandler()
    : serviceHelper_(std::make_shared<Comments::ServiceHelper>(ossServiceFactory)) {
    // The service gets a shared helper, but only the plain address of uiAdapter_, so this object
    // must withdraw that before it dies.
    Service::get()->helper(serviceHelper_);
    Service::get()->uiAdapter(&uiAdapter_);
    Comments::CommentsEventSource::get()->subscribe(this);
    Ks::NotificationsEventSource::get()->subscribe(this);
    SnapshotEventSource::get()->subscribe(this);
}

// Withdraws what the constructor handed over. The members are destroyed after this body, and the
// service would otherwise keep the address of a dead uiAdapter_.
CommentsHandler::~CommentsHandler() {
    Service::get()->helper(nullptr);
    Service::get()->uiAdapter(nullptr);
}

CommentsHandler& CommentsHandler::instance() {
    // Created by the first call, which is also when the subscriptions begin. The destructor runs
    // only at program exit, long after onApplicationClosing() has done the work that still needs
    // the user's folder and options.
    static CommentsHandler handler;
    return handler;
}

// Several versions of one design can be open at once. Documents without a session are skipped, the
// first one with a session is taken, and a later one replaces it only if its session is activated.
// Of A without a session, B with one and C with an activated one, the result is C; without C it is
// B. Null means that none is left besides `except`.
Ks::Document* CommentsHandler::openDesign(const HString& urn, const Ks::Document* except) {
    Ks::Document* found = nullptr;
    for (Ks::Document* document : Ks::DocumentMgr::get()->documentsByLineage(Ks::ToIString(urn))) {
        const DocumentSession* const session = SessionMgr::documentSession(document);
        if (session && document != except && (!found || session->documentActivated()))
            found = document;
    }
    return found;
}

void CommentsHandler::send(const HString& event, const Ks::JSONRef& payload) {
    ActivityFeedController::get()->sendJavascriptEvent(event, payload.stringify());
}

void CommentsHandler::isOnline(bool online) {
    online_ = online;
    // The viewer is only hidden, so onViewScreenshot() can use the same one again.
    if (!online && snapshotViewer_)
        snapshotViewer_->setVisible(false);
}

void CommentsHandler::isObjectPointLinkSupported(bool supported) {
    // The new value is stored before the page loads, so the page gets it when it asks. Setting the
    // same value again doesn't reload anything.
    if (std::exchange(objectPointLinkSupported_, supported) != supported)
        ActivityFeedController::get()->load(true);
}

// The order matters. The pool stops first, because its download tasks send events to the page. The
// delayed events must fire before the comment events are suppressed and before the stored drafts
// are read; otherwise pictures of comments that are already posted would still count as used.
void CommentsHandler::onApplicationClosing() {
    isOnline(false);
    Ks::ThreadPool::stopSharedThreadPool();
    // Deletes the drafts of comments that were posted until now.
    Ks::DelayedEventMgr::get()->fireEvents();
    Comments::CommentsEventSource::get()->suppressEvents(true);
    Ks::NotificationsEventSource::get()->unsubscribe(this);
    const IString drafts = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {})();
    // A picture stays if its bare file name occurs anywhere in the stored drafts, so it doesn't
    // matter how the text writes the folder's path. Files that can't be removed are left for the
    // next closing. Folders of other users can't get lost here, even if the parent folder is
    // listed, since remove() refuses a folder that has content.
    for (const auto& picture : Ks::folderEntries(draftPictures())) {
        std::error_code ignored;
        if (drafts.find(Ks::ToIString(picture.filename())) == IString::npos)
            std::filesystem::remove(picture, ignored);
    }
}

// ---- messages

bool CommentsHandler::Call::has(std::initializer_list<const char*> names) const {
    // An empty string passes, a missing argument or a number doesn't. Handlers for which an empty
    // text is useless must test for that themselves.
    return std::ranges::all_of(names, [this](const char* name) { return arguments[name].isString(); });
}

// These messages need no design, so they are answered even when no tab is open. An empty optional
// means that the message is another one and handle() has to go on.
std::optional<JSONNode> CommentsHandler::answerAboutSession(const HString& message) const {
    if (message == "Comments.getVersion")
        return versionAnswer();
    if (message == "Comments.getUser")
        return userAnswer();
    if (message != "Comments.isObjectPointLinkSupported")
        return {};
    const JSONNode json;
    json["isObjectPointLinkSupported"] = objectPointLinkSupported_;
    return json;
}

// Returns false if the message was refused or failed. A handler that gives up quietly because of
// missing arguments leaves the status untouched, so the result is true and `answer` stays as it
// was.
bool CommentsHandler::handle(const HString& message, const HString& arguments, HString& answer) {
    if (const auto json = answerAboutSession(message))
        return answer = json->stringify(), true;
    Call call{message, JSONNode(arguments), answer, CommentedDesign::active()};
    // Behind this check, handlers may use design.file without testing it, as
    // onGetWorkspaceAndVersion() does. Without a file there is nothing to query by urn, so only
    // getComments is still served.
    if (!call.design.file) {
        if (message != "Comments.getComments")
            return false;
        return refreshDocumentComments(call.design), true;
    }
    // An exception in a handler becomes an error status, so it is logged and returned like other
    // failures instead of reaching the caller.
    try {
        dispatch(call);
    } catch (const std::exception& error) {
        call.status.addError(L"Exeption in " + Ks::ToIString(error.what()));
    }
    if (call.status.isError())
        Ks::appLog(Ks::LogType::error, L"status in CommentsHandler::handle " + call.status.toString());
    return call.status.isOk();
}

// This picture doesn't answer a message, so it goes out as an event. If it can't be read, the page
// still gets the event, with an empty object.
void CommentsHandler::snapshotTaken(SnapshotEvent& event) {
    send(SnapshotEvent::pageEvent, attachment(JSONNode(event.payload)["localFilePath"].asIString(),
                                              uiAdapter_.getActiveCamera().get()));
}

void CommentsHandler::dispatch(Call& call) {
    struct Row {
        void (CommentsHandler::*handle)(Call&);
        /// The name of the action in usage reports. Null for messages that aren't reported here.
        const char* action = "Other";
    };
    // A row without an action is counted as "Other", just like an unknown message; only an
    // explicit nullptr keeps a message out of the reports. The keys are views of string literals,
    // so they stay valid as long as this static table.
    static const std::map<std::string_view, Row> rows{
        {"Comments.getComments", {&CommentsHandler::onGetComments}},
        {"Comments.refresh", {&CommentsHandler::onRefresh, "Refresh"}},
        {"Comments.postText", {&CommentsHandler::handlePost, "PostText"}},
        {"Comments.postImage", {&CommentsHandler::handlePost, "PostImage"}},
        {"Comments.replyText", {&CommentsHandler::handlePost, "ReplyText"}},
        {"Comments.deleteComment", {&CommentsHandler::onDeleteComment, "DeleteComment"}},
        {"Comments.deleteReply", {&CommentsHandler::onDeleteComment, "DeleteReply"}},
        {"Comments.getWorkspaceAndVersion", {&CommentsHandler::onGetWorkspaceAndVersion}},
        {"Comments.ViewCommentAfterOpenVersion",
         {&CommentsHandler::onViewCommentAfterOpenVersion, "OpenVersion"}},
        {"Comments.cancelActiveViewCommentCmd", {&CommentsHandler::onCancelCommand}},
        {"Comments.cancelCommentInteractiveCmd", {&CommentsHandler::onCancelCommand}},
        {"Comments.takeScreenshot", {&CommentsHandler::onTakeScreenshot, nullptr}},
        {"Comments.SaveAsImageCommand", {&CommentsHandler::onSaveAsImage, nullptr}},
        {"Comments.chooseImage", {&CommentsHandler::onChooseImage, nullptr}},
        {"Comments.renewDraft", {&CommentsHandler::onRenewDraft, nullptr}},
        {"Comments.downloadOssImage", {&CommentsHandler::downloadOssImage}},
        {"Comments.ViewScreenshot", {&CommentsHandler::onViewScreenshot, "ViewScreenshot"}}};
    const auto row = rows.find(call.message);
    // An unknown message is only counted. The status stays good, so handle() returns true with an
    // unchanged answer.
    if (row == rows.end())
        return track("Other");
    (this->*row->second.handle)(call);
    // Comes after the handler, so an action that ended with an exception isn't reported, but one
    // that only set an error status is.
    if (row->second.action)
        track(row->second.action);
}

// Both conditions are needed: a cached design is still queried while offline, and so is one that
// isn't cached while online.
void CommentsHandler::onGetComments(Call& call) {
    // The comments of open designs are already cached, so usually no request to the service is needed.
    if (online_ && Comments::CacheManager::get()->getCache(call.design.urn))
        refreshDocumentComments(call.design);
    else
        Service::get()->query(call.design.urn, {}, call.status, id());
}

void CommentsHandler::onRefresh(Call& call) {
    const HString token = Utilities::generateRequestToken();
    // The token is noted before the request starts, so even a result that comes at once finds it
    // here. The page gets the same token in the answer and can match later news to its request.
    pendingRefreshTokens_.insert(token);
    Service::get()->queryExternalChanges(call.design.urn, token, call.status);
    call.answer = refreshStatus(token, eRequesting).stringify();
}

void CommentsHandler::onDeleteComment(Call& call) {
    if (!call.has({"id", "lineageUri"}))
        return;
    // Stays without a value if the page sent no replies, which differs from a map that is merely
    // empty. Each member's name is a key and its number the time, so {"a": 5} becomes the pair
    // "a", 5.
    std::optional<Service::SeenReplies> seen;
    if (const Ks::JSONRef replies = call.arguments["seenReplies"]) {
        seen.emplace();
        for (const Ks::JSONRef& time : replies.children())
            seen->emplace(time.name(), time.asInt64());
    }
    Service::get()->erase(call.text("id"), seen, call.status);
}

// ---- viewing a comment

void CommentsHandler::onGetWorkspaceAndVersion(Call& call) {
    // The page has got the comment from the cache, so no request to the service is needed.
    const auto node = Comments::CacheManager::get()->getCache(call.text("id"));
    if (!node || !node->comment())
        return call.status.addError(L"The comment is not known.");
    const Comments::Comment& comment = *node->comment();
    const HString& lineage = comment.record().itemId;
    const HString commented = Ks::Store::versionId(lineage, comment.record().version);
    // The design was saved together with the commented version of its configuration. That has no such save if
    // it is older than the design, which was converted then.
    const int version = Ks::Store::numberOfVersion(
        lineage == call.design.urn ? commented : Ks::Store::configuredVersionOf(commented));
    // Gives the sign of the difference: version 3 with 5 shown gives 0 - 1 = -1, 5 with 5 gives 0,
    // and 7 with 5 gives 1. `version` is counted in the design's numbers, also for a comment on a
    // configuration, since only those can be compared with the shown one.
    const int shown = call.design.file->versionNumber, comparison = (version > shown) - (version < shown);
    // Only the cache is asked. If the file isn't there, `file` is null and "bLatestVersion"
    // becomes false.
    const auto file = Ks::CloudBrowser::Browser::get()->getCachedFileById(call.design.urn);
    const JSONNode json;
    json["bDocDirty"] = call.design.document->isDirty();
    json["bDrawingDoc"] = call.design.document->documentType()->identifier() == "VeltraDrawingDocType";
    json["workspace"] = Viewables::otherWorkspace(comment.data()["layoutName"].asHString());
    // The design may show another configuration than the commented one, or other components than those with
    // which the commented version was saved, so the page offers that version. Components that the user has
    // inserted since don't count.
    const bool showsOthers =
        lineage != call.design.urn || (Ks::EarlierVersions::showsOtherComponents(*call.design.document) &&
                                       Ks::EarlierVersions::hasNewerComponents(commented));
    // Equal numbers count as an older version if something else is shown: 5 with 5 gives -1
    // instead of 0 for a comment on another configuration. A result of 1 or -1 stays as it is.
    json["versionComparison"] = comparison == 0 && showsOthers ? -1 : comparison;
    // This is the number stored with the comment itself, not `version`, which can be the number of
    // the design's save.
    json["commentFileVersion"] = comment.parentVersion();
    json["documentUri"] = commented;
    json["lineageUri"] = lineage;
    json["isVersionDeleted"] = !Ks::LocalService::get()->version(commented);
    // Opening a version that has later work shows it as it was saved, and read-only.
    json["bLatestVersion"] =
        file && file->tipVersion() == version && !Ks::EarlierVersions::hasLaterWork(commented);
    call.answer = json.stringify();
}

// Only remembers the arguments; the next call of onSessionPostActivateForAsset() uses them. A
// further message before that replaces them.
void CommentsHandler::onViewCommentAfterOpenVersion(Call& call) {
    if (call.has({"id", "action"}))
        viewAfterActivation_ = call.arguments;
}

void CommentsHandler::onSessionPostActivateForAsset() {
    if (!viewAfterActivation_)
        return;
    // Taking the arguments out at once makes one message start the command only once, however
    // often sessions are activated. The task owns its copy, and it asks for the context only when
    // it runs, so the command works on what is active then.
    Ks::Application::get()->tasks()->add([arguments = *std::exchange(viewAfterActivation_, {})] {
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.argumentsFromJSON(arguments);
        CommandDefinitionMgr::get()->executeCommand(CommentCommands::view, context);
    });
}

void CommentsHandler::onCancelCommand(Call& call) {
    CommentCommands::end(call.message == "Comments.cancelActiveViewCommentCmd" ? CommentCommands::view
                                                                               : CommentCommands::pick);
}

void CommentsHandler::onEnterViewComment() {
    send("enterViewComment", JSONNode());
    track(Utilities::rootAnalyticsName() + ".viewComment");
}

void CommentsHandler::onExitViewComment() {
    send("exitViewComment", JSONNode());
}

void CommentsHandler::onUpdateCameraEvent(Comments::UpdateCameraEvent& event) {
    uiAdapter_.setActiveCamera(event.camera);
}

// ---- choosing what a comment is about

void CommentsHandler::startCommentInteractiveCmd(const HString& context) {
    // A context that isn't empty is also the mark that a command is running, so the end is
    // announced to the page only for a start with such a context.
    interactiveCommandContext_ = context;
    send("startCommentInteractiveCmd", objectWith("cmdContext", context));
}

void CommentsHandler::endCommentInteractiveCmd() {
    // Clears the context while sending it, so a second call sends nothing.
    if (!interactiveCommandContext_.empty())
        send("endCommentInteractiveCmd",
             objectWith("cmdContext", std::exchange(interactiveCommandContext_, {})));
}

// An empty path still sends the event, with an empty object, so the page hears that no body is
// chosen.
void CommentsHandler::setAssociationBody(const Ks::ObjectPath& body) {
    send("setAssociatedBody",
         body.isEmpty() ? JSONNode() : objectWith("externalEntityId", Utilities::externalIdOf(body)));
}

void CommentsHandler::setAssociationPoint(const Ks::ObjectPath& body, const DrGePoint3d& offset) {
    const JSONNode json;
    if (!body.isEmpty()) {
        json["externalEntityId"] = Utilities::externalIdOf(body);
        // The lengths are converted to the active unit, and its abbreviation goes along, so the
        // numbers keep their meaning if the user changes the unit later. The shape is stored for
        // linkedObject(), which drops the point once the body has another form.
        for (const double length : {offset.x, offset.y, offset.z})
            json["associatedPointOffset"].push_back(uiAdapter_.toActiveUnit(length));
        json["unit"] = ActiveAssetUtils::findSimpleLengthUnit()->abbreviation();
        json["shape"] = shapeOf(body);
    }
    send("setAssociatedPoint", json);
}

// ---- pictures

void CommentsHandler::onTakeScreenshot(Call& call) {
    const IString path = SceneUtilities::takeScreenshot(JSONNode(), call.status);
    // The marker must be drawn into the file before attachment() copies it, or neither the copy
    // nor the preview would show it.
    if (!path.empty())
        CommentCommands::addMarkerTo(Ks::toPath(path));
    const JSONNode picture = attachment(path, uiAdapter_.getActiveCamera().get());
    if (!picture.exists("imageData"))
        return call.status.addError(L"There is no screenshot.");
    call.answer = picture.stringify();
}

void CommentsHandler::onChooseImage(Call& call) {
    IString path;
    if (!FileDialog::getFilenameForOpen(localizedString("CommentImages", "Images") + L" (*.png *.jpg *.jpeg)",
                                        path, {}, localizedString("CommentAttachImage", "Attach an image"))) {
        // Canceling the dialog is no error, so the page gets an empty object and a good status,
        // unlike for a file that is no image.
        call.answer = "{}";
        return;
    }
    const JSONNode picture = attachment(path);
    if (!picture.exists("imageData"))
        return call.status.addError(L"The file is no image.");
    call.answer = picture.stringify();
}

/// Returns the object to which a draft is linked. Empty if the open version of the design doesn't have it, or
/// if the draft has a point on it and its shape is another one now.
Ks::ObjectPath CommentsHandler::linkedObject(const CommentedDesign& design, const Ks::JSONRef& link) {
    const auto object =
        Utilities::objectWithId(design.document->activeAsset(), link["externalEntityId"].asHString());
    // Links made by setAssociationBody() have no "shape", so they survive any change of the body's
    // form. Only a link to a point depends on it, since its offset may lie beside the new surface.
    const bool hasOtherShape =
        object.leaf() && link.exists("shape") && link["shape"].asHString() != shapeOf(object);
    return hasOtherShape ? Ks::ObjectPath() : object;
}

/// Returns what is left of the object and the picture of a draft that was written earlier: the design may
/// have changed since, and the picture's preview isn't stored.
void CommentsHandler::onRenewDraft(Call& call) {
    // A draft about another design can't be checked against the active one, so it gets no answer.
    if (call.text("lineageUri") != call.design.urn)
        return;
    const JSONNode draft;
    const Ks::JSONRef link = call.arguments["link"], picture = call.arguments["picture"];
    if (linkedObject(call.design, link).leaf())
        draft["link"] = link;
    else if (link)
        CommentCommands::end(CommentCommands::pick);  // It still marks the object or point.
    const HString file = picture["localFilePath"].asHString();
    // An empty name is used as the empty preview directly, so no attempt is made to read a file
    // without a name. A picture that was deleted meanwhile gives no preview either and is left out
    // of the answer.
    if (const HString preview = file.empty() ? file : imageDataUrl(file, commentPreviewSize);
        !preview.empty()) {
        draft["picture"] = picture;
        draft["picture"]["imageData"] = preview;
        // Tells the page that the design has changed since the picture was taken. contentOf()
        // walks through all bodies, so it runs only for pictures that have something to compare.
        if (picture.exists("content"))
            draft["picture"]["isOld"] = picture["content"].asHString() != contentOf(*call.design.document);
    }
    call.answer = draft.stringify();
}

void CommentsHandler::onSaveAsImage(Call& call) {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.argumentsFromJSON(call.arguments);
    // Added to the message's status, so a failed command also makes handle() return false.
    call.status += CommandDefinitionMgr::get()->executeCommand(L"SaveAsImageCommand", context);
}

void CommentsHandler::downloadOssImage(Call& call) {
    const HString id = call.text("id"), original = call.text("originalUrn"),
                  small = call.text("thumbnailUrn");
    // The thumbnail's urn may be empty but must be present, while id and original are required to
    // have text.
    if (id.empty() || original.empty() || !call.has({"thumbnailUrn"}))
        return;
    // What is cached costs no download, so the original is preferred here and the picture is in
    // the answer at once.
    for (const HString& urn : {original, small}) {
        if (HString file; serviceHelper_->ossService({})->cachedFile(urn, file)) {
            call.answer = imageAnswer(id, urn, file);
            return;
        }
    }
    // Here the thumbnail comes first, since it is quicker to get, and the original is the
    // fallback. The result goes out as an event because handle() may have returned by then; for
    // the same reason the task must not touch `call`. It holds copies of the strings and its own
    // reference to the helper.
    Ks::ThreadPool::sharedThreadPool()->push([=, helper = serviceHelper_] {
        for (const HString& urn : {small, original}) {
            HString file;
            if (urn.empty() || !helper->ossService({})->downloadFile(urn, file))
                continue;
            if (const HString image = imageAnswer(id, urn, file); !image.empty())
                return ActivityFeedController::get()->sendJavascriptEvent("ossImageDownloaded", image);
        }
    });
}

void CommentsHandler::onViewScreenshot(Call& call) {
    if (!call.has({"id", "originalUrn", "thumbnailUrn", "author", "versionStr", "creationTime"}))
        return;
    // Created at the first use and kept for later ones. The information is set before the page
    // loads, so the page doesn't start with that of the previous picture.
    if (!snapshotViewer_)
        snapshotViewer_ = std::make_unique<SnapshotViewer>(serviceHelper_);
    snapshotViewer_->setSnapshotInfo(call.arguments);
    snapshotViewer_->setVisible(true);
    snapshotViewer_->loadPage();
}

}  // namespace Ku::Commands
