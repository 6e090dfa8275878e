#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Dialogs/FileDialog.h"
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

JSONNode objectWith(const char* name, const HString& value) {
    const JSONNode json;
    json[name] = value;
    return json;
}

JSONNode versionAnswer() {
    static constexpr const char* targets[] = {"Development", "Staging", "Integration", "Production"};
    const auto version = Ks::SoftwareVersion::versionInfo();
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
    json["ret"] = isSignedIn;
    return json;
}

/// Describes a file that the user wants to attach. Empty when the file is no picture.
HString attachment(const IString& path) {
    const JSONNode json = objectWith("imageData", imageDataUrl(Ks::toPath(path), commentPreviewSize));
    json["localFilePath"] = path;
    return json["imageData"].asHString().empty() ? HString() : json.stringify();
}

/// Copies a picture of the user, so that the comment contains what its preview shows, even if he changes or
/// removes the file before he posts the comment.
IString copyOf(const IString& picture, Ks::Status& status) {
    const auto file = Ks::toPath(picture);
    const auto copy = Ks::TemporaryFile::generate(file.stem().string(), file.extension().string());
    status += Ks::FileUtil::copy(file, copy);
    return Ks::ToIString(copy);
}

HString imageAnswer(const HString& id, const HString& urn, const HString& file) {
    const JSONNode json = objectWith("imageData", imageDataUrl(file, commentPreviewSize));
    json["imageUrn"] = urn;
    json["id"] = id;
    return json["imageData"].asHString().empty() ? HString() : json.stringify();
}

}  // namespace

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
    Service::get()->helper(serviceHelper_);
    Service::get()->uiAdapter(&uiAdapter_);
    Comments::CommentsEventSource::get()->subscribe(this);
    Ks::NotificationsEventSource::get()->subscribe(this);
    SnapshotEventSource::get()->subscribe(this);
}

CommentsHandler::~CommentsHandler() {
    Service::get()->helper(nullptr);
    Service::get()->uiAdapter(nullptr);
}

CommentsHandler& CommentsHandler::instance() {
    static CommentsHandler handler;
    return handler;
}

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
    if (!online && snapshotViewer_)
        snapshotViewer_->setVisible(false);
}

void CommentsHandler::isObjectPointLinkSupported(bool supported) {
    if (std::exchange(objectPointLinkSupported_, supported) != supported)
        ActivityFeedController::get()->load(true);
}

void CommentsHandler::onApplicationClosing() {
    isOnline(false);
    Ks::ThreadPool::stopSharedThreadPool();
    Comments::CommentsEventSource::get()->suppressEvents(true);
    Ks::NotificationsEventSource::get()->unsubscribe(this);
}

// ---- messages

bool CommentsHandler::Call::has(std::initializer_list<const char*> names) const {
    return std::ranges::all_of(names, [this](const char* name) { return arguments[name].isString(); });
}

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

bool CommentsHandler::handle(const HString& message, const HString& arguments, HString& answer) {
    if (const auto json = answerAboutSession(message))
        return answer = json->stringify(), true;
    Call call{message, JSONNode(arguments), answer, CommentedDesign::active()};
    if (!call.design.file) {
        if (message != "Comments.getComments")
            return false;
        return refreshDocumentComments(call.design), true;
    }
    try {
        dispatch(call);
    } catch (const std::exception& error) {
        call.status.addError(L"Exeption in " + Ks::ToIString(error.what()));
    }
    if (call.status.isError())
        Ks::appLog(Ks::LogType::error, L"status in CommentsHandler::handle " + call.status.toString());
    return call.status.isOk();
}

/// Adds a small picture, which the page shows as a preview. The comment will contain the original file.
void CommentsHandler::snapshotTaken(SnapshotEvent& event) {
    const JSONNode picture(event.payload);
    const IString path = picture["localFilePath"].asIString();
    camerasOfPictures_[path] = uiAdapter_.getActiveCamera();
    picture["imageData"] = imageDataUrl(Ks::toPath(path), commentPreviewSize);
    send(SnapshotEvent::pageEvent, picture);
}

void CommentsHandler::dispatch(Call& call) {
    struct Row {
        void (CommentsHandler::*handle)(Call&);
        /// The name of the action in usage reports. Null for messages that aren't reported here.
        const char* action = "Other";
    };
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
        {"Comments.downloadOssImage", {&CommentsHandler::downloadOssImage}},
        {"Comments.ViewScreenshot", {&CommentsHandler::onViewScreenshot, "ViewScreenshot"}}};
    const auto row = rows.find(call.message);
    if (row == rows.end())
        return track("Other");
    (this->*row->second.handle)(call);
    if (row->second.action)
        track(row->second.action);
}

void CommentsHandler::onGetComments(Call& call) {
    // The comments of open designs are already cached, so usually no request to the service is needed.
    if (online_ && Comments::CacheManager::get()->getCache(call.design.urn))
        refreshDocumentComments(call.design);
    else
        Service::get()->query(call.design.urn, {}, call.status, id());
}

void CommentsHandler::onRefresh(Call& call) {
    const HString token = Utilities::generateRequestToken();
    pendingRefreshTokens_.insert(token);
    Service::get()->queryExternalChanges(call.design.urn, token, call.status);
    call.answer = refreshStatus(token, eRequesting).stringify();
}

void CommentsHandler::onDeleteComment(Call& call) {
    if (call.has({"id", "lineageUri"}))
        Service::get()->erase(call.text("id"), call.status);
}

// ---- viewing a comment

void CommentsHandler::onGetWorkspaceAndVersion(Call& call) {
    // The page has got the comment from the cache, so no request to the service is needed.
    const auto node = Comments::CacheManager::get()->getCache(call.text("id"));
    if (!node || !node->comment())
        return call.status.addError(L"The comment is not known.");
    const Comments::Comment& comment = *node->comment();
    const int version = comment.record().version, shown = call.design.file->versionNumber;
    const auto file = Ks::CloudBrowser::Browser::get()->getCachedFileById(call.design.urn);
    const JSONNode json;
    json["bDocDirty"] = call.design.document->isDirty();
    json["bDrawingDoc"] = call.design.document->documentType()->identifier() == "VeltraDrawingDocType";
    json["workspace"] = Viewables::otherWorkspace(comment.data()["layoutName"].asHString());
    json["versionComparison"] = (version > shown) - (version < shown);
    json["commentFileVersion"] = comment.parentVersion();
    json["isVersionDeleted"] =
        !Ks::LocalService::get()->version(Ks::Store::versionId(call.design.urn, version));
    json["bLatestVersion"] = file && file->tipVersion() == version;
    call.answer = json.stringify();
}

void CommentsHandler::onViewCommentAfterOpenVersion(Call& call) {
    if (call.has({"id", "action"}))
        viewAfterActivation_ = call.arguments;
}

void CommentsHandler::onSessionPostActivateForAsset() {
    if (!viewAfterActivation_)
        return;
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
    interactiveCommandContext_ = context;
    send("startCommentInteractiveCmd", objectWith("cmdContext", context));
}

void CommentsHandler::endCommentInteractiveCmd(bool isLeft) {
    if (interactiveCommandContext_.empty())
        return;
    const JSONNode json = objectWith("cmdContext", std::exchange(interactiveCommandContext_, {}));
    json["isLeft"] = isLeft;
    send("endCommentInteractiveCmd", json);
}

void CommentsHandler::setAssociationBody(const Ks::ObjectPath& body) {
    send("setAssociatedBody", body.isEmpty() ? JSONNode() : objectWith("externalEntityId", body.toString()));
}

void CommentsHandler::setAssociationPoint(const Ks::ObjectPath& body, const DrGePoint3d& offset) {
    const JSONNode json;
    if (!body.isEmpty()) {
        json["externalEntityId"] = body.toString();
        for (const double length : {offset.x, offset.y, offset.z})
            json["associatedPointOffset"].push_back(uiAdapter_.toActiveUnit(length));
    }
    send("setAssociatedPoint", json);
}

// ---- pictures

IString CommentsHandler::takeScreenShot(Ks::Status& status) {
    const IString path = SceneUtilities::takeScreenshot(JSONNode(), status);
    if (!path.empty())
        CommentCommands::addMarkerTo(Ks::toPath(path));
    return path;
}

void CommentsHandler::onTakeScreenshot(Call& call) {
    const IString path = takeScreenShot(call.status);
    if (path.empty() || (call.answer = attachment(path)).empty())
        return call.status.addError(L"There is no screenshot.");
    camerasOfPictures_[path] = uiAdapter_.getActiveCamera();
}

void CommentsHandler::onChooseImage(Call& call) {
    IString path;
    if (!FileDialog::getFilenameForOpen(localizedString("CommentImages", "Images") + L" (*.png *.jpg *.jpeg)",
                                        path, {}, localizedString("CommentAttachImage", "Attach an image")))
        call.answer = "{}";
    else if ((call.answer = attachment(copyOf(path, call.status))).empty())
        call.status.addError(L"The file is no image.");
}

void CommentsHandler::onSaveAsImage(Call& call) {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.argumentsFromJSON(call.arguments);
    call.status += CommandDefinitionMgr::get()->executeCommand(L"SaveAsImageCommand", context);
}

void CommentsHandler::downloadOssImage(Call& call) {
    const HString id = call.text("id"), original = call.text("originalUrn"),
                  small = call.text("thumbnailUrn");
    if (id.empty() || original.empty() || !call.has({"thumbnailUrn"}))
        return;
    for (const HString& urn : {original, small}) {
        if (HString file; serviceHelper_->ossService({})->cachedFile(urn, file)) {
            call.answer = imageAnswer(id, urn, file);
            return;
        }
    }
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
    if (!snapshotViewer_)
        snapshotViewer_ = std::make_unique<SnapshotViewer>(serviceHelper_);
    snapshotViewer_->setSnapshotInfo(call.arguments);
    snapshotViewer_->setVisible(true);
    snapshotViewer_->loadPage();
}

}  // namespace Ku::Commands
