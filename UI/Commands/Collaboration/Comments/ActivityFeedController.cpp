#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentImages.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"
#include "UI/Commands/Dashboard/DataPanel.h"

namespace Ku::Commands {

using Comments::Service;
using Ks::HString;
using Ks::JSONNode;
using Ks::CloudService::CloudFileStore;

namespace {

const Ks::Initializer makeController([] { ActivityFeedController::get(); }, "ActivityFeedController");

const Ks::UniqueString* areaName() {
    return Ks::UniqueString::find("ActivityFeed", true);
}

Ks::Option<bool>& wanted() {
    return UIBaseOptionGroup::get()->wantToShowActivityFeed;
}

CommentsHandler& handler() {
    return CommentsHandler::instance();
}

bool hasSession() {
    const auto* const store = CloudFileStore::get();
    return store && !store->isBlocking() && store->isSignedIn();
}

bool isOnline() {
    return Ks::OnlineStatusController::get()->isOnline();
}

Ks::Document* shownDocument() {
    const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    return session ? session->document() : nullptr;
}

/// Also for a design whose first version is still on its way.
std::unique_ptr<Ks::CloudService::CloudFile> cloudFileOf(const Ks::IString& path) {
    return CloudFileStore::get() ? CloudFileStore::get()->fileByPath(Ks::toPath(path)) : nullptr;
}

Ks::IString activityFeedUrl() {
    const HString offline = "activity_feed_offline_rel.html", folder = "ActivityFeedController/src/";
    return isOnline()
               ? DataPanel::pageAddress("comments/activity_feed_rel.html", folder + "activity_feed.html")
               : DataPanel::pageAddress("comments/" + offline, folder + offline);
}

/// Others' comments are followed only while the user is online.
void updateCommentTaskExecutor() {
    handler().isOnline(hasSession() && isOnline());
    Comments::ServiceTaskExecutor& executor = *Service::get()->taskExecutor();
    if (handler().isOnline())
        executor.currentStatus() == executor.paused ? executor.resume() : executor.start();
    else if (executor.currentStatus() == executor.running)
        executor.pause();
}

/// Samples are there for everybody, and nobody would read a comment on them.
void updateAreaVisibility() {
    const Ks::Document* const document = shownDocument();
    if (!document)
        return;
    const bool isSample = document->isReadOnlyOnDisk() && document->isReadOnly(Ks::ROType::sample);
    LayoutUtil::setAreaVisibility(WorkspaceMgr::get()->workspace(SessionMgr::get()->activeAssetSession()),
                                  areaName(), wanted()() && !isSample);
}

}  // namespace

ActivityFeedController::ActivityFeedController() : IJavaScriptHandler(jsObjectIdentifier()) {
    // The handler is made first, so that it is destroyed last.
    handler();
    static const PageCommandList offered{L"CyclonOpenAttachmentCommand", L"CommentInteractiveCmd",
                                         L"ViewCommentCmd"};
    on("run", &offered, &PageCommandList::run);
    on("DashboardReady", [] {});
    on("ActivityFeedRefresh", [this] { sendDocumentInfo("ActivityFeedRefresh"); });

    ApplicationEventSource::get()->subscribe(this);
    Ks::DocumentEventSource::get()->subscribe(this);
    Ks::DRSEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
    CommandEventSource::get()->subscribe(this);
    SnapshotEventSource::get()->subscribe(this);
    Ks::OnlineStatusEventSource::get()->subscribe(this);
    Ks::PulsaroEventSource::get()->subscribe(this);
    Ks::CloudBrowser::AggregatorEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
}

ActivityFeedController::~ActivityFeedController() {
    releaseWebControl();
}

ActivityFeedController* ActivityFeedController::get() {
    static ActivityFeedController controller;
    return &controller;
}

const Ks::UniqueString* ActivityFeedController::jsObjectIdentifier() {
    return Ks::UniqueString::find("ActivityFeedJsObjectIdentifier");
}

std::filesystem::path ActivityFeedController::commentImagesFolder() {
    const auto folder =
        Ks::FileUtil::makePrivateFolder(Ks::PathInfo::userDataDirectoryLocal() / "commentsOssImages/");
    std::error_code ignored;
    return is_directory(folder, ignored) ? folder : std::filesystem::path();
}

// ---- the place in the window

bool ActivityFeedController::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    return name == areaName();
}

WebControl* ActivityFeedController::createWebControl(Area*, QWidget* parent) {
    if (!hasSession())
        return nullptr;
    // Each design's layout has a place for the panel, and the page moves from one to the other as it is.
    if (webControl && webControl->getQWidget())
        return webControl;
    releaseWebControl();
    const WebBrowserSettings settings(jsObjectIdentifier());
    webControl = WebControl::make(this, &settings, parent, true);
    webControl->getQWidget()->setMinimumSize(260, 220);
    getWebBrowser()->subscribe(this);
    load(false);
    return webControl;
}

void ActivityFeedController::destroyWebControl(WebControl* control) {
    if (!control || control != webControl)
        return;
    control->visible(false);
    control->arrangementArea(nullptr);
}

void ActivityFeedController::releaseWebControl() {
    loaded_ = false;
    if (getWebBrowser())
        getWebBrowser()->unsubscribe(this);
    if (webControl)
        webControl->destroy();
}

void ActivityFeedController::expandIfCollapsed() {
    wanted()(true);
    updateAreaVisibility();
    std::vector<Area*> areas;
    if (LayoutUtil::findAreas(WorkspaceMgr::get()->activeWorkspace(), areaName(), areas))
        LayoutWindow::open(areas.front()->parent());
}

void ActivityFeedController::commandResetToDefaultLayout(CommandManagerEvent&) {
    wanted()(true);
    updateAreaVisibility();
}

// ---- the page

void ActivityFeedController::load(bool force) {
    updateCommentTaskExecutor();
    if (!hasSession() || !getWebBrowser() || (std::exchange(loaded_, true) && !force))
        return;
    // The new page would know nothing of them.
    CommentCommands::end();
    getWebBrowser()->load(activityFeedUrl());
}

void ActivityFeedController::loadFinished(bool succeeded) {
    const QString address = Ks::toQString(getWebBrowser()->currentUrl());
    if (!succeeded || !(address.contains("activity_feed_rel.html") || address.contains("activity_feed.html")))
        return;
    handler().isPanelPostProxySupported(true);
    handler().repeatReports();
    documentSwitched();
}

bool ActivityFeedController::linkClicked(const Ks::IString& url) {
    Ks::OS::platformShellOpen(url);
    return true;
}

bool ActivityFeedController::handle(const HString& message, const HString& arguments, HString& answer,
                                    JavaScriptObject* page) {
    static const std::set<std::string_view> asDataPanel{
        "helloWorld",     "storeTestResults", "waitCursor", "getDashboardLocalizeStrings",
        "currentUserHub", "currentTabText",   "getTabTexts"};
    if (message.starts_with("Comments."))
        return handler().handle(message, arguments, answer);
    // The page shows what other people wrote, so it runs scripts only for tests.
    if (asDataPanel.contains(message) || (message == "playTextScript" && Ks::Test::TestMgr::testing()))
        return DataPanel::answer(message, arguments, answer);
    return IJavaScriptHandler::handle(message, arguments, answer, page);
}

JavaScriptObject* ActivityFeedController::jsObject() const {
    return getWebBrowser() ? getWebBrowser()->jsObject() : nullptr;
}

void ActivityFeedController::sendJavascriptEvent(const HString& name, const HString& payload) {
    if (!Ks::isUIThread())
        Ks::Application::get()->tasks()->add([=, this] { sendJavascriptEvent(name, payload); });
    else if (JavaScriptObject* const page = jsObject())
        page->sendJavascriptEvent(name, payload);
}

void ActivityFeedController::sendDocumentInfo(const HString& event) {
    // While the home tab is shown, the page stays with the design that the user comes back to.
    const Ks::Document* const document = currentDocument_.get();
    if (!jsObject() || !document || !document->activeAsset())
        return;
    const auto file = cloudFileOf(document->path());
    const JSONNode json;
    json["whileSaving"] = file && file->isUploading();
    json["documentInfo"]["documentUri"] = file ? file->versionUrn : "";
    json["documentInfo"]["lineageUri"] = file ? file->lineageUrn : "";
    json["documentInfo"]["docTypeName"] = document->documentType()->identifier();
    sendJavascriptEvent(event, json.stringify());
}

/// The page needs a small one: the file is what it posts.
void ActivityFeedController::snapshotTaken(SnapshotEvent& event) {
    const JSONNode picture(event.payload);
    picture["imageData"] = imageDataUrl(Ks::toPath(picture["localFilePath"].asIString()), commentPreviewSize);
    sendJavascriptEvent(SnapshotEvent::pageEvent, picture.stringify());
}

void ActivityFeedController::onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) {
    sendJavascriptEvent(event.commandId(), event.jsonArgs());
}

void ActivityFeedController::optionValueChanged(Ks::OptionEvent& event) {
    followTheme(event, jsObject());
    // The pin of a comment would stay on the design without a way to take it off.
    if (event.option() == &wanted() && event.timing() != Ks::Event::before && !wanted()())
        CommentCommands::end();
}

void followTheme(const Ks::OptionEvent& event, JavaScriptObject* page) {
    auto* const options = Ks::BootstrapOptionGroup::get();
    if (!page || event.timing() == Ks::Event::before || !options->isThemeOption(event.option()))
        return;
    const JSONNode json;
    json["ThemeName"] = Ks::ThemeUtility::getThemeName(options->theme());
    page->sendJavascriptEvent("UpdateUiTheme", json.stringify());
}

// ---- designs

void ActivityFeedController::documentSwitched() {
    const Ks::Document* const document = currentDocument_.get();
    const JSONNode json;
    json["lineage"] = document ? document->lineageUrl() : Ks::IString();
    json["documentUri"] = document ? document->url() : Ks::IString();
    sendJavascriptEvent("preDocumentSwitch", json.stringify());
    using Operation = Ks::OperationContext;
    if (!document || Operation::isOperationActive(Operation::eApplicationClosing) ||
        Operation::isOperationActive(Operation::eUserLoggingOut))
        return;
    updateCommentTaskExecutor();
    if (handler().isOnline())
        Service::get()->onDocumentSwitched(document);
    sendDocumentInfo("DocumentSwitched");
}

void ActivityFeedController::sessionPostActivateForAsset(SessionEvent& event) {
    if (!event.assetSession())
        return;
    Ks::Document* const document = event.assetSession()->documentSession()->document();
    const bool isOther = document && document != currentDocument_.get();
    if (isOther) {
        CommentCommands::end();
        currentDocument_ = document;
    }
    // Also for the same design, which may have turned out to be a sample while the home tab was shown.
    updateAreaVisibility();
    if (isOther)
        documentSwitched();
    handler().onSessionPostActivateForAsset();
}

/// Only the service knows that a design is a sample, and says so when the design is already shown.
void ActivityFeedController::readOnlyStateChanged(Ks::DRSEvent& event) {
    if (event.document() == shownDocument())
        updateAreaVisibility();
}

void ActivityFeedController::documentPreSave(Ks::DocumentEvent& event) {
    if (event.document() == shownDocument())
        sendJavascriptEvent("SavingDocument", "{}");
}

void ActivityFeedController::documentSaved(Ks::DocumentEvent& event) {
    if (event.document() != shownDocument())
        return;
    updateAreaVisibility();
    // After Save As the tab shows another design.
    sendDocumentInfo("ActivityFeedRefresh");
}

void ActivityFeedController::documentPreClose(Ks::DocumentEvent& event) {
    const auto file = cloudFileOf(event.document()->path());
    // Another version of the design may stay open.
    if (file && !CommentsHandler::openDesign(file->lineageUrn, event.document()))
        Service::get()->onCloudFileToBeClosed(*file);
    if (event.document() != currentDocument_.get())
        return;
    currentDocument_ = nullptr;
    documentSwitched();
}

void ActivityFeedController::fileUploaded(Ks::CloudFileStoreEvent& event) {
    const auto file = cloudFileOf(event.getFilePath());
    if (!file || !file->isReady())
        return;
    updateCommentTaskExecutor();
    Service::get()->onCloudFileUploaded(*file);
    handler().onDocumentUploaded(*file);
    // A new design is followed from here on.
    if (const Ks::Document* const design = CommentsHandler::openDesign(file->lineageUrn))
        Service::get()->onDocumentSwitched(design);
    if (currentDocument_ && currentDocument_->path() == event.getFilePath())
        sendDocumentInfo("ActivityFeedRefresh");
}

void ActivityFeedController::uploadCanceled(Ks::CloudFileStoreEvent& event) {
    handler().onDocumentUploadCanceled(Ks::ToHString(event.getLineageUri()));
    sendDocumentInfo("ActivityFeedRefresh");
}

// ---- the session

void ActivityFeedController::hubSwitched(Ks::CloudFileStoreEvent&) {
    load(true);
}

void ActivityFeedController::onPulsaroNotificationEvent(Ks::PulsaroEvent& event) {
    load(event.messageType() == Ks::PulsaroEvent::signedIn);
}

void ActivityFeedController::onlineStatusChanged(Ks::OnlineStatusChangeEvent&) {
    load(true);
    // The panel stood empty while there was no session.
    if (!webControl && wanted()()) {
        WebControlFactoryEvent event(this);
        WebControlFactoryEventSource::get()->fireAdded(event);
    }
    if (!handler().isOnline())
        return;
    for (const auto& session : SessionMgr::documentSessions())
        Service::get()->onDocumentSwitched(session->document());
}

void ActivityFeedController::onSignOut(Ks::CloudFileStoreEvent&) {
    handler().onSignOut();
    Service::get()->taskExecutor()->stop();
    releaseWebControl();
}

void ActivityFeedController::applicationClosing(ApplicationEvent& event) {
    Service::get()->taskExecutor()->stop();
    if (event.timing() != Ks::Event::before)
        return;
    handler().onApplicationClosing();
    releaseWebControl();
    Ks::DocumentEventSource::get()->unsubscribe(this);
    Ks::OnlineStatusEventSource::get()->unsubscribe(this);
    Ks::PulsaroEventSource::get()->unsubscribe(this);
    Ks::OptionEventSource::get()->unsubscribe(this);
}

}  // namespace Ku::Commands
