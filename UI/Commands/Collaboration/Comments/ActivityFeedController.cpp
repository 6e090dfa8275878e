/*
 * Hosts the comments page in a panel of the design window and passes messages between the page and
 * the program. One controller keeps one web control, which moves between the places that the
 * layouts offer and is loaded again only on demand. Messages from the page go to the comments
 * handler, the data panel or the functions registered in the constructor, depending on their name.
 * Events of the program go the other way, as JavaScript events on the UI thread. Closing the
 * application stops the follower and then releases the page.
 */
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"
#include "UI/Commands/Dashboard/DataPanel.h"

namespace Ku::Commands {

using Ks::HString;
using Ks::JSONNode;

namespace {

// Constructs the controller without waiting for a first user, because its constructor makes the
// event subscriptions.
const Ks::Initializer makeController([] { ActivityFeedController::get(); }, "ActivityFeedController");

const Ks::UniqueString* areaName() {
    return Ks::UniqueString::find("ActivityFeed", true);
}

// The option is returned by reference, so wanted()() reads it and wanted()(true) sets it.
Ks::Option<bool>& wanted() {
    return UIBaseOptionGroup::get()->wantToShowActivityFeed;
}

CommentsHandler& handler() {
    return CommentsHandler::instance();
}

// Picks the page by the connection at the time of the call, so a change between online and offline
// shows only after another load.
Ks::IString activityFeedUrl() {
    const HString offline = "activity_feed_offline_rel.html", folder = "ActivityFeedController/src/";
    return Ks::OnlineStatusController::get()->isOnline()
               ? DataPanel::pageAddress("comments/activity_feed_rel.html", folder + "activity_feed.html")
               : DataPanel::pageAddress("comments/" + offline, folder + offline);
}

}  // namespace

ActivityFeedController::ActivityFeedController() : IJavaScriptHandler(jsObjectIdentifier()) {
    // Creates the handler before this constructor ends, so that the handler is destroyed after this object.
    handler();
    // Static, because the registration below receives the list's address and uses it after the
    // constructor has ended.
    static const PageCommandList offered{L"CyclonOpenAttachmentCommand", L"CommentInteractiveCmd",
                                         L"ViewCommentCmd"};
    on("run", &offered, &PageCommandList::run);
    on("DashboardReady", [] {});
    on("ActivityFeedRefresh", [this] { follower_.sendDocumentInfo("ActivityFeedRefresh"); });

    ApplicationEventSource::get()->subscribe(this);
    CommandEventSource::get()->subscribe(this);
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
    // With an error code, is_directory() reports a failure as false instead of throwing. Callers
    // get an empty path if the folder couldn't be made, and have to test for it.
    std::error_code ignored;
    return is_directory(folder, ignored) ? folder : std::filesystem::path();
}

// ---- the place in the window

bool ActivityFeedController::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    // Compares addresses and not text, so both names must come from the same table of unique
    // strings.
    return name == areaName();
}

WebControl* ActivityFeedController::createWebControl(Area*, QWidget* parent) {
    if (!CommentsFollower::hasSession())
        return nullptr;
    // Each design's layout has a place for the panel. The loaded page is moved from one place to the next.
    if (webControl && webControl->getQWidget())
        return webControl;
    // Clears what is left of an earlier control and resets loaded_. Otherwise load(false) below
    // would take the new, empty control for a loaded one.
    releaseWebControl();
    const WebBrowserSettings settings(jsObjectIdentifier());
    webControl = WebControl::make(this, &settings, parent, true);
    webControl->getQWidget()->setMinimumSize(260, 220);
    // Subscribes before loading, so that loadFinished() can't be missed.
    getWebBrowser()->subscribe(this);
    load(false);
    return webControl;
}

// Only hides the control and detaches it from its area, so the page stays loaded for the next
// place. A control that isn't the current one is left alone. The real destruction is in
// releaseWebControl().
void ActivityFeedController::destroyWebControl(WebControl* control) {
    if (!control || control != webControl)
        return;
    control->visible(false);
    control->arrangementArea(nullptr);
}

void ActivityFeedController::releaseWebControl() {
    loaded_ = false;
    // Unsubscribes while the browser still exists, since destroying the control takes the browser
    // with it.
    if (getWebBrowser())
        getWebBrowser()->unsubscribe(this);
    if (webControl)
        webControl->destroy();
}

/// Samples get no panel, since nobody would read comments on them.
void ActivityFeedController::updateVisibility() {
    const Ks::Document* const document = CommentsFollower::shownDocument();
    if (!document)
        return;
    // Both conditions must hold: a design that is merely write-protected on disk keeps its panel.
    const bool isSample = document->isReadOnlyOnDisk() && document->isReadOnly(Ks::ROType::sample);
    LayoutUtil::setAreaVisibility(WorkspaceMgr::get()->workspace(SessionMgr::get()->activeAssetSession()),
                                  areaName(), wanted()() && !isSample);
}

// A place stays empty if createWebControl() returned null, for example without a session. This
// announces the factory again, but only while there is no control and the user wants the panel.
void ActivityFeedController::fillEmptyPlace() {
    if (webControl || !wanted()())
        return;
    WebControlFactoryEvent event(this);
    WebControlFactoryEventSource::get()->fireAdded(event);
}

void ActivityFeedController::takeKeyboard() {
    if (SingleTabBrowser* const page = getWebBrowser())
        page->setFocus();
}

void ActivityFeedController::expandIfCollapsed() {
    // Set first, because updateVisibility() reads the option. The area is looked up only after it
    // has been made visible.
    wanted()(true);
    updateVisibility();
    std::vector<Area*> areas;
    if (LayoutUtil::findAreas(WorkspaceMgr::get()->activeWorkspace(), areaName(), areas))
        LayoutWindow::open(areas.front()->parent());
}

void ActivityFeedController::commandResetToDefaultLayout(CommandManagerEvent&) {
    wanted()(true);
    updateVisibility();
}

// ---- the page

void ActivityFeedController::load(bool force) {
    CommentsFollower::updateOnline();
    // The order of the tests matters: loaded_ becomes true only if there is a session and a
    // browser. So load(false) without a session leaves it false, and a later call still loads.
    // Once it is true, load(false) returns here, and only load(true) loads the page again.
    if (!CommentsFollower::hasSession() || !getWebBrowser() || (std::exchange(loaded_, true) && !force))
        return;
    // A running command belongs to the old page, and the new page wouldn't know about it.
    CommentCommands::end();
    getWebBrowser()->load(activityFeedUrl());
}

void ActivityFeedController::loadFinished(bool succeeded) {
    const QString address = Ks::toQString(getWebBrowser()->currentUrl());
    // Goes on only for the online page. The offline address contains
    // "activity_feed_offline_rel.html", which matches neither name, so that page gets no reports
    // and no document.
    if (!succeeded || !(address.contains("activity_feed_rel.html") || address.contains("activity_feed.html")))
        return;
    handler().isPanelPostProxySupported(true);
    // A fresh page knows nothing of what was sent to its predecessor, so the reports are repeated
    // and then the current document is announced.
    handler().repeatReports();
    follower_.documentSwitched();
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
    // The prefix decides first, so a name that begins with "Comments." never reaches the functions
    // registered with on(). Those are tried last, by the base class.
    if (message.starts_with("Comments."))
        return handler().handle(message, arguments, answer);
    // The page shows texts of other people, so it may run scripts only during tests.
    if (asDataPanel.contains(message) || (message == "playTextScript" && Ks::Test::TestMgr::testing()))
        return DataPanel::answer(message, arguments, answer);
    return IJavaScriptHandler::handle(message, arguments, answer, page);
}

JavaScriptObject* ActivityFeedController::jsObject() const {
    return getWebBrowser() ? getWebBrowser()->jsObject() : nullptr;
}

// May be called from any thread. Elsewhere than on the UI thread, it queues a task that calls it
// again, with copies of both strings because the references may be gone by then. The page is
// looked up only on the UI thread, and without one the event is dropped.
void ActivityFeedController::sendJavascriptEvent(const HString& name, const HString& payload) {
    if (!Ks::isUIThread())
        Ks::Application::get()->tasks()->add([=, this] { sendJavascriptEvent(name, payload); });
    else if (JavaScriptObject* const page = jsObject())
        page->sendJavascriptEvent(name, payload);
}

void ActivityFeedController::onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) {
    sendJavascriptEvent(event.commandId(), event.jsonArgs());
}

void ActivityFeedController::optionValueChanged(Ks::OptionEvent& event) {
    followTheme(event, jsObject());
    // Ends the commands for comments, since they are only of use with the panel. This also removes their pin
    // from the design.
    if (event.option() == &wanted() && event.timing() != Ks::Event::before && !wanted()())
        CommentCommands::end();
}

void followTheme(const Ks::OptionEvent& event, JavaScriptObject* page) {
    auto* const options = Ks::BootstrapOptionGroup::get();
    // Before the change, theme() would still give the old theme, so only later timings are passed
    // on. A null page is allowed and means that there is nobody to tell.
    if (!page || event.timing() == Ks::Event::before || !options->isThemeOption(event.option()))
        return;
    const JSONNode json;
    json["ThemeName"] = Ks::ThemeUtility::getThemeName(options->theme());
    page->sendJavascriptEvent("UpdateUiTheme", json.stringify());
}

void ActivityFeedController::applicationClosing(ApplicationEvent& event) {
    // Stops the follower at every timing of the event, and before the handler and the page are
    // shut down, so that it doesn't send to a page that is going away.
    follower_.stop();
    if (event.timing() != Ks::Event::before)
        return;
    handler().onApplicationClosing();
    releaseWebControl();
    Ks::OptionEventSource::get()->unsubscribe(this);
}

}  // namespace Ku::Commands
