/*
 * Tests the comments panel from end to end: a page in a browser view, the commands that pick
 * points and objects on the canvas, and a local service that stores designs and comments. A test
 * mostly writes into the page through a page driver or sends the panel a message directly, then
 * compares the page, the notices and what the service has stored. The service can be told to be
 * slow, to refuse requests or to act as a colleague, which is how outages and conflicts are
 * staged. Since posts, saves and uploads run in the background, the tests wait for a visible
 * effect before the next step. The fixture holds the open design and its lineage id, and resets
 * the service and stops the threads after each test.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Composition.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Service/VersionDeletion.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/MouseScript.h"
#include "UI/Client/Cloud/TransferDialogs.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentImages.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"

#include <QtWidgets/QListWidget>

using namespace Ks;
using namespace Ku;
using namespace Ku::Commands;
using Tests::PageDriver;
using Tests::waitUntil;

namespace {

/// The design "Bracket" is open, a block of 4 by 2 by 1 centimetres.
class CommentsPanel : public Tests::DesignsInProject {
protected:
    // The order matters. Some tests end while the service still refuses uploads or holds them
    // back, so it is first told to answer normally. Then the thread pool is stopped, and only
    // after that the server, so that a job which is still running has a server to talk to.
    ~CommentsPanel() override {
        EXPECT_TRUE(service.answers("good").isOk());
        ThreadPool::stopSharedThreadPool();
        ServiceServer::get()->stop();
    }

    /// Sends a message of the page to the panel and returns its answer; "-" if the panel refuses the message.
    HString say(const HString& message, const HString& arguments = "{}") {
        // An accepted message may leave the answer empty, so an empty string and "-" mean
        // different things. The table in MessagesThatLackSomethingPostNothing depends on this
        // difference.
        HString answer;
        return panel.handle(message, arguments, answer, nullptr) ? answer : "-";
    }
    std::unique_ptr<PageDriver> showPanel() {
        // The command runs before the browser is asked for, since the panel may have no page until
        // it has been shown once. The driver is bound to that browser, and tests go on using it
        // after they have hidden and shown the panel again.
        run("KuCommands.ShowActivityFeedCommand");
        return std::make_unique<PageDriver>(panel.getWebBrowser());
    }
    static void write(const PageDriver& page, const HString& form, const HString& text) {
        // Assigning a value by script fires no input event, so the event is sent by hand;
        // otherwise the page would not learn of the text. The comma expression ends with the
        // result of dispatchEvent, which is true here, so the expectation is met as soon as the
        // text area exists.
        page.expect("((e) => (e.value = " + PageDriver::literal(text) +
                    ", e.dispatchEvent(new Event('input'))))(find('" + form + " textarea'))");
    }
    // The form is a selector: ".writing" is the form for a new comment, and "article" reaches the
    // reply form inside a comment.
    static void post(const PageDriver& page, const HString& text, const HString& form = ".writing") {
        write(page, form, text);
        page.click(form + " .main");
    }
    static GraphicsCanvas& canvas() { return *SceneUtilities::getActiveGraphicsCanvas(); }
    static Scene::Camera& camera() { return *canvas().view()->camera(); }
    // The camera stands 50 above its target and looks straight down, so the middle of the canvas
    // shows the model point x, y. Together with clickCentre this picks the topmost face there:
    // lookDownOn(3, 1) with a body 2 high gives the point 3, 1, 2 in centimetres.
    static void lookDownOn(double x, double y) {
        camera().parameters(
            {.position = {x, y, 50}, .target = {x, y, 0}, .extentsWidth = 9, .extentsHeight = 9});
    }
    static void clickCentre() {
        canvas().picture();
        // Button down and button up at the same pixel make a click without a drag.
        for (const auto action : {MouseScript::down, MouseScript::up})
            MouseScript::play(canvas(), action, canvas().rect().center(), Qt::LeftButton, 0);
    }
    static bool isRunning(std::wstring_view id) {
        // There may be no active command, so the pointer is tested before its definition is read.
        const CommandBase* const command = CommandMgr::getActiveCommandManager(-1)->activeCommand();
        return command && command->commandDefinition()->id() == id;
    }
    // Keeps only the notices about the colleague, whose name begins their headings. The program's
    // own notices about saves and uploads therefore don't disturb the tests that count notices.
    static std::vector<NotificationInfo> notices() {
        auto all = NotificationStore::get()->getNotifications();
        std::erase_if(all, [](const auto& notice) { return !notice.heading.starts_with(L"Robin"); });
        return all;
    }
    // Unlike notices(), this looks through the notices of the program as well, and it searches the
    // message, not the heading.
    static bool hasNotice(const wchar_t* text) {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [text](const auto& notice) {
            return notice.message.find(text) != IString::npos;
        });
    }
    /// What the notice says that lists the designs which a save for a comment has changed for others. Empty
    /// if there is none.
    static IString changedForOthers() {
        for (const NotificationInfo& notice : NotificationStore::get()->getNotifications()) {
            // Only the beginning of the id is compared, so the notice is found whatever follows
            // it. The first match is returned.
            if (notice.id.starts_with(L"savedForComment"))
                return notice.message;
        }
        return {};
    }
    // Waits for exactly this number of the colleague's notices and returns the last one. If there
    // is none even then, an empty notice is returned, so that the caller's comparison fails
    // instead of back() being called on an empty vector.
    static NotificationInfo awaitNotice(std::size_t count) {
        waitUntil([&] { return notices().size() == count; });
        return notices().empty() ? NotificationInfo() : notices().back();
    }
    /// Lets the user choose a point on the design for his comment. The command goes on.
    static void markPoint(const PageDriver& page) {
        // The view is set before the command starts, so that the click at the centre hits the
        // block at 1, 1. The prompt must be there before the click, as a click that comes earlier
        // would not belong to the command.
        lookDownOn(1, 1);
        page.click("[name=point]");
        page.see(".link", "Click a point");
        clickCentre();
        page.see(".link", "attached to a point");
    }
    /// Stores a version of "Bracket" that was changed on another computer.
    void saveElsewhere(const std::function<void(Document&)>& change) const {
        Status status;
        const TemporaryFile next("v3d");
        const auto design =
            DesignFile::read(ToIString(service.content(item("Bracket", home).tipVersionId())), status);
        change(*design);
        ASSERT_TRUE(DesignFile::write(*design, ToIString(next.path()), status));
        // The item id in the request makes the import a further version of the same design instead
        // of a new design.
        const auto request = std::make_shared<JSONNode>(R"({"type": "part"})");
        (*request)["CyclonItemId"] = lineage;
        ASSERT_TRUE(CloudService::CloudFileStore::get()->importDocument(next.path(), request, status));
        // Without this wait the caller could look for the new version before the service has it.
        waitForUploads();
    }
    // A test that expects a notice before the panel has been opened calls this first, so that the
    // design's comments are already being followed when the colleague writes.
    void waitUntilFollowed() const {
        waitUntil([&] { return Comments::CacheManager::get()->getCache(lineage) != nullptr; });
    }

    ActivityFeedController& panel = *ActivityFeedController::get();
    // Not const, because a test that closes and reopens the design must replace the pointer. It
    // has to be declared before the lineage id, which is initialised from it.
    Document* bracket = design("Bracket");
    // Stays the same through all versions of the design, so it remains usable after the document
    // has been closed.
    const HString lineage = ToHString(bracket->lineageId());
};

// Follows a comment through its whole life: the point is picked on unsaved work, the post saves
// the design first, and the stored comment later leads back to its view, its version and its
// picture.
TEST_F(CommentsPanel, APointOnAnUnsavedDesignLeadsThroughTheSaveAndBackToItsView) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    addBody(bracket, L"Rib", 2);
    lookDownOn(3, 1);
    // Remembers where the Post button is, in a property of the page's window. The same position is
    // expected after the point was attached, so the layout must not jump while the link's text
    // changes.
    page->expect("(top.before = find('.writing .main').getBoundingClientRect().top) > 0");
    page->click("[name=point]");
    page->see(".link", "Click a point");
    clickCentre();
    page->see(".link", "attached to a point");
    page->expect("find('.writing .main').getBoundingClientRect().top === top.before");
    // The undo takes away the body that the point lies on, so the page asks for a point again. The
    // redo brings the body back but not the point, and the user has to click once more.
    ASSERT_TRUE(bracket->transactionMgr()->undo());
    page->see(".link", "Click a point");
    bracket->transactionMgr()->redo();
    clickCentre();
    page->see(".link", "attached to a point");
    // The tags in the text must appear as typed and not turn into bold print.
    post(*page, "<b>Too</b> thin");
    page->expect("texts('article .body')", "<b>Too</b> thin");
    page->see("article .picture img");
    // Adds a string and a number in the page, which joins them: an empty text and no links give
    // "0". Many expectations below check two or three things at once in this way.
    page->expect("find('textarea').value + all('.link').length", "0");
    EXPECT_FALSE(isRunning(L"CommentInteractiveCmd"));
    EXPECT_FALSE(bracket->isDirty());
    const Store::Comment stored = service.comments(lineage).at(0);
    // Version 1 is the design as the fixture stored it. The unsaved body made the post save
    // version 2, and the comment must refer to that one.
    EXPECT_EQ(stored.version, 2);
    EXPECT_EQ(service.version(Store::versionId(lineage, 2))->description, "Save for comments");
    const JSONNode point(JSONNode(stored.properties)["links"][0]["point"]);
    // The point is stored in the design's unit, millimetres here: x at 3 cm becomes 30, and the
    // top of the body at 2 cm becomes 20. The tolerance in x is wider because x depends on the
    // pixel that was clicked, while the height is that of a flat face.
    EXPECT_NEAR(point[0].asDouble(), 30, 0.5);
    EXPECT_NEAR(point[2].asDouble(), 20, 0.01);

    // Deletes the local copies of the comment's picture, and changes the design's unit.
    closeAll();
    run("Comments.ClearOssCache");
    // The old document is gone after closeAll, so the member must get the new pointer before it is
    // used again.
    activate(bracket = open(lineage));
    CommonData::CommonDataAssetSettings::of(bracket->activeAsset())->activeUnitSystem(L"in");
    // This save makes version 3, which is why the comment on version 2 is then marked as older.
    save(bracket);
    // Turns the view away, so that the next expectations can only hold if the click on the comment
    // has restored the camera. They compare with the values of lookDownOn(3, 1): position 3, 1, 50
    // and height 9.
    camera().orbit(40, 20);
    page->click("article .body");
    page->see("article[aria-current] .hint", "older");
    EXPECT_LT(camera().position().distanceTo({3, 1, 50}), 1e-9);
    EXPECT_NEAR(camera().extentsHeight(), 9, 1e-9);
    EXPECT_TRUE(isRunning(L"ViewCommentCmd"));

    page->click(".hint button");
    // The commented version opens as a document of its own beside the latest one. Both conditions
    // are needed, as the comment's view starts only in the document that has been opened.
    waitUntil([&] { return shown() != bracket && isRunning(L"ViewCommentCmd"); });
    EXPECT_EQ(shown()->displayName(), L"Bracket v2");
    EXPECT_LT(camera().target().distanceTo({3, 1, 0}), 1e-9);
    page->see("article[aria-current]");
    // A click on the canvas ends the view of the comment, and the page must then no longer mark it
    // as the current one.
    clickCentre();
    page->expect("all('[aria-current]').length", "0");

    page->click("article .picture");
    // The picture opens in a further browser, the last in the list. Its address is awaited because
    // the last browser may still be the panel or a viewer that has not loaded its page.
    waitUntil(
        [] { return WebBrowser::all().back()->currentUrl().find(L"snapshot_viewer") != IString::npos; });
    const PageDriver viewer(WebBrowser::all().back());
    viewer.expect("find('.full img')?.naturalWidth > 100");
    viewer.see("footer", "v2");
    // The answer to the save dialog has to be queued before the click that opens the dialog.
    DialogScript::get()->add(L"SaveButton", L"click");
    viewer.click(".main");
    waitUntil([&] { return service.itemByName(home, "Bracket v2", "png").has_value(); });
}

// Picking an object needs a click on the canvas, which normally takes the keyboard away from the
// page. The focus must return to the text by itself, and while the user types there, keys must not
// trigger commands on the selected body.
TEST_F(CommentsPanel, WhoeverPicksAnObjectGoesOnWriting) {
    canvas().window()->show();
    // A widget can have the keyboard focus only in an active window, so the check of hasFocus
    // below depends on this.
    QApplication::setActiveWindow(canvas().window());
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    write(*page, ".writing", "Too thinn");
    lookDownOn(3, 1);
    page->click("[name=object]");
    page->see(".link", "Click an object");
    // Gives the canvas the focus as a user's click would. The assertion makes sure that the test
    // starts from that state and doesn't pass because the page had kept the focus all along.
    canvas().setFocus();
    ASSERT_TRUE(canvas().hasFocus());
    clickCentre();
    page->see(".link", "attached to an object");
    waitUntil(Shortcuts::isTypingInPage);
    // Removes the surplus last letter of "Too thinn". The result proves that the key reached the
    // text area and that the cursor stood at the end of the text.
    page->press(Qt::Key_Backspace);
    page->expect("find('.writing textarea').value", "Too thin");

    // The view can take the keyboard again, for example with the Orbit command.
    SelectionSet& selected = *SelectionMgr::activeSessionSelectionSet();
    // The path is copied now, because it is needed after Escape has ended the command and possibly
    // emptied the selection.
    const auto body = selected.paths();
    ASSERT_EQ(body.size(), 1U);
    // While the user is writing, Del must belong to the text and not delete the body that was just
    // picked. Once the command has ended and the body is selected again, the shortcut must be
    // back.
    EXPECT_EQ(Shortcuts::commandFor("Del"), nullptr);
    page->press(Qt::Key_Escape);
    waitUntil([] { return !isRunning(L"CommentInteractiveCmd"); });
    selected.set({LogicalSelection::make(body.front())});
    EXPECT_NE(Shortcuts::commandFor("Del"), nullptr);
}

// Takes one text through a refused post, a refused upload, an outage and a moment without an
// active design, and posts it at last. The rest of the test replies to the comment, edits and
// deletes it.
TEST_F(CommentsPanel, APostThatFailsKeepsItsText) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    // From here the service refuses requests for comments with the status 503, which is "Service
    // Unavailable" in HTTP, until it is told otherwise.
    run("Store.Answers 503 0 comments");
    page->click("textarea");
    page->type("Keep me");
    page->press(Qt::Key_Return, Qt::ControlModifier);
    page->see(".status", "Post failed");
    page->expect("find('textarea').value", "Keep me");

    // If the save fails, the comment must not be added to the previous version.
    run("Store.Answers 503 0 upload");
    // The unsaved body makes the post save the design first, so this time the upload fails and not
    // the comment itself.
    addBody(bracket, L"Rib", 2);
    page->click(".writing .main");
    page->see(".status", "could not be saved");
    EXPECT_TRUE(service.comments(lineage).empty());
    EXPECT_THAT(changedForOthers(), testing::HasSubstr(L"Once they are uploaded"));

    page->click("[name=picture]");
    page->click("button", "Add Screenshot");
    page->see(".preview");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    page->see(".state", "offline mode");
    run("Store.Answers good");
    // No design is active, as while the home tab is shown.
    SessionMgr::get()->deactivate();
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    page->expect("find('textarea')?.value", "Keep me");
    SessionMgr::get()->postActivate();
    page->click(".writing .main");
    // The comment's text followed by the number of pictures: "Keep me" and 1. So the picture that
    // was added before the outage has arrived, too.
    page->expect("texts('article .body') + all('article .picture').length", "Keep me1");

    page->click("article .text", "Reply");
    post(*page, "Done", "article");
    // The reply's text followed by the number of open reply forms: the form must close once the
    // reply is posted.
    page->expect("texts('.reply .body') + all('article form').length", "Done0");
    run("Store.EditComment Bracket \"Done now\"");
    page->expect("texts('.reply .body')", "Done now");
    page->click(".reply [name=delete]");
    page->click("dialog .main");
    page->expect("texts('.body')", "Keep me");
    page->click("article .body");
    page->see("article[aria-current]");
    // Without the panel the user couldn't remove the comment's pin from the canvas, so closing the panel
    // removes it.
    auto& isPanelWanted = UIBaseOptionGroup::get()->wantToShowActivityFeed;
    // The option is what closes and opens the panel here. The comment's view must end with the
    // panel and must not come back by itself.
    isPanelWanted(false);
    waitUntil([] { return !isRunning(L"ViewCommentCmd"); });
    isPanelWanted(true);
    page->click("[name=delete]");
    page->click("dialog .main");
    page->see(".state", "No comments yet");
    // Deleting the comment must also leave no view of it behind.
    waitUntil([] { return !isRunning(L"ViewCommentCmd"); });
    EXPECT_TRUE(service.comments(lineage).empty());
}

// A failed post is reported in the page as long as the user still looks at it. If he has left in
// one of three ways, a notice has to tell him instead.
TEST_F(CommentsPanel, WhoeverHasGoneOnIsToldThatHisCommentWasNotPosted) {
    Document* const other = design("Other");
    activate(bracket);
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    const std::function<void()> stay = [] {}, goOn = [&] { activate(other); },
                                closePanel = [] { run("KuCommands.HideActivityFeedCommand"); },
                                closeDesign = [&] { bracket->close(); };
    // The name of a case is also the text of its comment. Closing the design must remain the last
    // case, because the passes before it activate the same document again.
    const std::tuple<const char*, std::function<void()>, bool> cases[] = {
        {"Stays", stay, false},
        {"Goes on", goOn, true},
        {"Closes the panel", closePanel, true},
        {"Closes the design", closeDesign, true}};
    for (const auto& [name, leave, isTold] : cases) {
        SCOPED_TRACE(name);
        run("KuCommands.ShowActivityFeedCommand");
        activate(bracket);
        page->see(".writing");
        // The long delay keeps the post pending while the user leaves. Only then is the service
        // told to refuse it, so that the failure surely comes after he has gone.
        run("Store.Answers slow 60000 comments");
        post(*page, name);
        page->see(".status", "Posting");
        leave();
        run("Store.Answers 503 0 comments");
        // The question at the exit lists posts that are under way. Once it has no entries, the
        // post has ended and its notice can be looked for.
        waitUntil([] { return !QTShutdownMenu(nullptr).hasEntries(); });
        EXPECT_EQ(hasNotice(L"Bracket: "), isTold);
        // Removes what this pass has left, so that hasNotice finds only messages of the next one.
        for (const NotificationInfo& notice : NotificationStore::get()->getNotifications())
            NotificationStore::get()->deleteNotification(notice.id);
    }
}

// The page loads its state anew when the connection comes back. It has to find the post that is
// still under way and must neither offer it again nor show it twice.
TEST_F(CommentsPanel, APostIsFollowedWhileTheConnectionComesAndGoes) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    const auto turn = [&](int status) { OfflineFileCache::get()->offlineStatus(status); };
    const auto beginPost = [&](const HString& text) {
        run("Store.Answers slow 60000 comments");
        post(*page, text);
        // Waits until the page has noted the pending post in its session storage. An outage before
        // that moment would test something else.
        page->expect("JSON.stringify(sessionStorage).includes('token')");
    };
    beginPost("Once");
    turn(OfflineFileCache::offline);
    page->see(".state", "offline mode");
    turn(OfflineFileCache::online);
    page->see(".status", "Posting");
    // The text is still there and the button is disabled, which gives "Once" and "true". So the
    // user can't send the same comment a second time.
    page->expect("find('.writing textarea').value + find('.writing .main').disabled", "Oncetrue");
    run("Store.Answers good");
    page->see("article .body", "Once");
    page->expect("find('.writing textarea').value + all('article').length", "1");

    // This time the post ends while the page is offline and can't be told. When it returns, it
    // must recognise its comment in the list and empty the text area; two comments in all show
    // that nothing was sent twice.
    beginPost("Twice");
    turn(OfflineFileCache::offline);
    page->see(".state", "offline mode");
    run("Store.Answers good");
    waitUntil([] { return !QTShutdownMenu(nullptr).hasEntries(); });
    turn(OfflineFileCache::online);
    page->see("article .body", "Twice");
    page->expect("find('.writing textarea').value + all('article').length", "2");
}

// A draft has to survive a restart, even with many other drafts in the store and a picture that
// doesn't fit into the page's storage.
TEST_F(CommentsPanel, AnUnsentCommentIsThereAfterTheNextStart) {
    // The user has begun to write about many other designs before.
    const JSONNode others("[]");
    // Kept drafts are a list of pairs, each with the id of a design and the text.
    for (int i = 0; i < 200; ++i)
        others.push_back(JSONNode("[\"design " + std::to_string(i) + "\", \"Too thin\"]"));
    auto& kept = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {});
    // Has to be set before the panel is opened for the first time, so that the page finds these
    // drafts when it starts.
    kept(others.toIString());
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    // This picture is too large for the page's storage. The text must be kept in any case.
    panel.sendJavascriptEvent("captureThumbnail",
                              R"({"imageData": "data:,)" + HString(6'000'000, 'x') + "\"}");
    page->see(".preview");
    page->click("textarea");
    page->type("To be continued");
    // Clears the session storage, as a restart of the program does. The user has just typed the last letter.
    page->expect("(sessionStorage.clear(), globalThis.isOld = true)");
    panel.load(true);
    // The mark was set on the old page, and the new one doesn't have it. As long as the old page
    // still answers, the expression gives an empty string, so its own copy of the text can't be
    // mistaken for the restored one.
    page->expect("globalThis.isOld ? '' : find('textarea')?.value", "To be continued");
    page->click(".writing button", "Cancel");
    // Cancel must remove the user's own draft and leave the 200 others exactly as they were.
    waitUntil([&] { return kept() == others.toIString(); });
}

// Runs once with an outage and once with a restart. In both cases the draft must come back with
// the point, the picture and the camera of the moment when they were chosen.
TEST_F(CommentsPanel, APointAndAPictureStayWithTheirCommentOverAnOutageAndARestart) {
    for (const bool isRestart : {false, true}) {
        const auto page = showPanel();
        page->see(".writing");
        lookDownOn(3, 1);
        page->click("[name=point]");
        page->see(".link", "Click a point");
        clickCentre();
        page->see(".link", "attached to a point");
        page->click("[name=picture]");
        page->click("button", "Add Screenshot");
        page->see(".preview");
        write(*page, ".writing", "Too thin");
        // Looks elsewhere after the picture was taken. If the post used the current camera, its
        // eye would be at 9 and not at 3.
        lookDownOn(9, 9);
        const auto& kept = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {});
        // The restart can restore only what has reached the option, so the test waits for it
        // before the session storage is cleared.
        waitUntil([&] { return kept().find(L"Too thin") != IString::npos; });
        if (isRestart) {
            page->expect("(sessionStorage.clear(), globalThis.isOld = true)");
            panel.load(true);
            page->expect("globalThis.isOld ? '' : find('textarea')?.value", "Too thin");
        } else {
            OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
            page->see(".state", "offline mode");
            OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
        }
        page->see(".link", "attached to a point");
        page->expect("find('.preview img')?.naturalWidth > 100");
        // The design has got another unit since the user selected the point.
        const IString unit = isRestart ? L"in" : L"cm";
        // The point was picked in another unit than the one the design has when the comment is
        // posted in the second pass, so the post has to convert it: 3 cm are 3 / 2.54, about 1.18
        // inches. The first pass keeps 3.
        CommonData::CommonDataAssetSettings::of(bracket->activeAsset())->activeUnitSystem(unit);
        // The second pass starts with the comment of the first one, so only a growing number shows
        // that the new post has arrived.
        const std::size_t before = service.comments(lineage).size();
        page->click(".writing .main");
        waitUntil([&] { return service.comments(lineage).size() > before; });
        const JSONNode posted(service.comments(lineage).back().properties);
        const double expected = isRestart ? 3 / 2.54 : 3;
        EXPECT_EQ(posted["unit"].asIString(), unit);
        EXPECT_NEAR(posted["links"][0]["point"][0].asDouble(), expected, 0.05);
        EXPECT_NEAR(posted["camera"]["eye"][0].asDouble(), expected, 1e-6) << "what the picture shows";
        // An arrived comment leaves no draft, so the next pass starts with an empty form.
        waitUntil([&] { return kept() == L"[]"; });
    }
}

// The colleague's version has another body under the number of the user's lost one. The link must
// be taken off instead of pointing to the wrong body, while the text stays.
TEST_F(CommentsPanel, AnObjectThatAnotherVersionLacksIsTakenOffTheComment) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    addBody(bracket, L"Rib", 2);
    lookDownOn(1, 1);
    page->click("[name=object]");
    page->see(".link", "Click an object");
    clickCentre();
    page->see(".link", "attached to an object");
    write(*page, ".writing", "Too thin");
    // The colleague's new body gets the same number as the user's unsaved one.
    Utility::isImplicitReservationEnabled.set(false);
    run("Store.Colleague save Bracket");
    // Refresh makes sense only once the program has learned that a newer version exists.
    waitUntil([&] { return !bracket->isCloudTipVersion(); });
    // The refresh asks about the unsaved body, so the answer is queued before it. Not saving is
    // what makes the user's body disappear.
    ScriptedAnswers::get()->add(L"Don't Save");
    run("Document.Refresh");
    // The setting is not part of the test's design, so it is put back as soon as the conflict has
    // been staged.
    Utility::isImplicitReservationEnabled.set(true);
    page->see(".notice", "missing in this version");
    page->expect("find('.writing textarea').value + all('.link').length", "Too thin0");
}

// The link and the picture age differently. A version with one more body makes the picture old but
// leaves the point; a new shape of the body that carries the point takes the point away, too.
TEST_F(CommentsPanel, APointStaysWithItsCommentUntilTheShapeChanges) {
    const auto page = showPanel();
    page->see(".writing");
    write(*page, ".writing", "Too thin");
    markPoint(*page);
    page->click("[name=picture]");
    page->click("button", "Add Screenshot");
    page->see(".preview");

    // Neither what the user hides nor his save makes the picture old.
    root(bracket)->bodies().at(0)->isVisible(false);
    save(bracket);
    closeAll();
    // First makes sure that the page has noticed the closing. Otherwise the next expectations
    // could be met by the form that was there before.
    page->expect("all('.writing textarea').length", "0");
    activate(bracket = open(lineage));
    page->see(".preview");
    page->see(".link", "attached to a point");
    // A preview without words is up to date; an outdated one says that it shows an earlier
    // version.
    page->expect("texts('.preview')", "");

    // Brings a version from elsewhere into the open tab. The refresh shows it as another document,
    // so the member has to be replaced by the one that is shown now.
    const auto openNext = [&](const std::function<void(Document&)>& change) {
        saveElsewhere(change);
        waitUntil([&] { return !bracket->isCloudTipVersion(); });
        run("Document.Refresh");
        bracket = shown();
    };
    openNext([](Document& design) { addBody(&design, L"Rib", 2); });
    page->see(".preview", "earlier version");
    page->see(".link", "attached to a point");
    // Replaces the block, which is the first body and the one that the point lies on, by a
    // cylinder.
    openNext([](Document& design) { root(&design)->bodies().at(0)->mesh(Shapes::cylinder(2, 1)); });
    page->see(".notice", "has changed or is missing in this version");
    page->expect("find('.writing textarea').value + all('.link').length", "Too thin0");

    // A new picture shows changes that the user then discards.
    addBody(bracket, L"Lug", 3);
    page->click("[name=picture]");
    page->click("button", "Add Screenshot");
    page->expect("texts('.preview')", "");
    // The new body was never saved, so closing drops it. The picture shows something that the
    // reopened design doesn't have, and the preview has to say so again.
    closeAll();
    activate(open(lineage));
    page->see(".preview", "earlier version");
}

// The picked body belongs to another design, which the frame either inserts as a component or
// derives. Updating the reference changes the shape without a new version of the frame, and the
// point has to go all the same.
TEST_F(CommentsPanel, UpdateReferencesTakesAPointOffThatHasAnotherShapeNow) {
    const auto page = showPanel();
    for (const bool isDerived : {false, true}) {
        SCOPED_TRACE(isDerived ? "derived design" : "assembly");
        Document* const frame = newDesign(L"Frame");
        if (isDerived)
            run("Document.Derive Bracket");
        else
            query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())
                ->insert(bracket, root(frame), DrGeMatrix3d::rotation(0.3, DrGeVector3d::kZAxis));
        // placeholder
        save(frame, isDerived ? "Derived" : "Assembly");
        page->see(".state", "No comments yet");
        markPoint(*page);
        page->click("[name=picture]");
        page->click("button", "Add Screenshot");
        page->see(".preview");
        save(frame);
        page->expect("texts('.preview') + all('.link').length", "1");
        saveElsewhere([&](Document& design) {
            root(&design)->bodies().at(0)->mesh(Shapes::cylinder(2, isDerived ? 2 : 1));
        });
        // Shows that the point is still marked just before the update, so the same check after it
        // means something.
        EXPECT_TRUE(isRunning(CommentCommands::pick));
        run("Commands.Start XRefsBUComputeCmd");
        page->see(".notice", "has changed or is missing in this version");
        page->see(".preview", "earlier version");
        page->expect("all('.link').length", "0");
        EXPECT_FALSE(isRunning(CommentCommands::pick)) << "It still marks the point.";
    }
}

// A comment refers to its object by an id, and a body that is added later can get the same path.
// The comment must then mark nothing rather than this other body.
TEST_F(CommentsPanel, ACommentMarksNoObjectThatWasAddedAfterItsOwnWasLost) {
    addBody(bracket, L"Rib", 2);
    const ObjectPath rib(root(bracket)->bodies().back());
    save(bracket);
    say("Comments.postText",
        R"({"comment": "Too thin", "externalEntityId": ")" + Comments::Utilities::externalIdOf(rib) + "\"}");
    waitUntil([&] { return service.comments(lineage).size() == 1; });
    // Views the first comment and returns what is selected by it. The view command needs the
    // comment in the cache, so the cache is awaited first.
    const auto marked = [&] {
        waitUntil([&] {
            return Comments::CacheManager::get()->getCache(service.comments(lineage)[0].id) != nullptr;
        });
        run("Commands.Start ViewCommentCmd id string::" + service.comments(lineage)[0].id);
        waitUntil([] { return isRunning(L"ViewCommentCmd"); });
        return SelectionMgr::activeSessionSelectionSet()->paths();
    };
    // The counter-check: as long as the body exists, the comment does mark it. Without this, the
    // empty selection at the end would prove nothing.
    EXPECT_EQ(marked(), std::vector{rib});

    // Version 1 has no such body yet. Saving it as the latest takes the commented body out of the
    // design.
    Document* const earlier = open(Store::versionId(lineage, 1));
    activate(earlier);
    click({L"save"});
    run("Commands.Start CyclonSaveAsLatestCommand");
    addBody(earlier, L"Lug", 3);
    // Makes sure that the situation is the intended one: the new body really has the path of the
    // lost one.
    ASSERT_EQ(ObjectPath(root(earlier)->bodies().back()).toString(), rib.toString());
    EXPECT_TRUE(marked().empty());
}

// If the program ended while a post was under way, the draft would be the only copy of the text.
// It must therefore be in the option by the time the post is pending, and not after a delay.
TEST_F(CommentsPanel, ACommentIsStoredBeforeItIsSentAndNotLater) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    const auto& kept = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {});
    run("Store.Answers slow 60000 comments");
    post(*page, "Too thin");
    waitUntil([] { return QTShutdownMenu(nullptr).hasEntries(); });
    bool isNextTask = false;
    // A task that is queued now runs after what is already waiting in the queue. Once it has run,
    // the draft has had its one chance to be stored, and a later timer would be too late.
    Application::get()->tasks()->add([&] { isNextTask = true; });
    waitUntil([&] { return isNextTask; });
    EXPECT_NE(kept().find(L"Too thin"), IString::npos);
    run("Store.Answers good");
    page->see("article .body", "Too thin");
    waitUntil([&] { return kept() == L"[]"; });
}

// Converting a design gives it another id, under which its draft must be found again. This is
// tested for a colleague's conversion and for the user's own; each configuration then keeps a
// draft of its own.
TEST_F(CommentsPanel, AnUnsentCommentStaysWithADesignThatIsConverted) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    write(*page, ".writing", "Too thin");
    closeAll();
    run("Store.Colleague convert Bracket");
    // Looks the design up by its name, because the converted one no longer has the old lineage id.
    activate(open(item("Bracket", home).id));
    page->expect("find('.writing textarea')?.value", "Too thin");

    // The user converts another one himself.
    Document* const plate = design("Plate");
    page->expect("find('.writing textarea')?.value", "");
    write(*page, ".writing", "Too thick");
    run("Configurations.Add Full");
    run("Configurations.Add Half");
    run("Configurations.Show Full Block off");
    ScriptedAnswers::get()->add(L"OK");
    // The first save with configurations converts the design after the question has been answered
    // with OK. The assertion below confirms that this has happened, so that the draft is really
    // tested across a conversion.
    save(plate);
    ASSERT_TRUE(plate->isConfiguredDesign());
    page->expect("find('.writing textarea')?.value", "Too thick");

    // A comment on another configuration stays there.
    run("Configurations.Open Half");
    // An empty string, not a missing form: the other configuration has a form of its own in which
    // nothing has been written.
    page->expect("find('.writing textarea')?.value", "");
    write(*page, ".writing", "Too short");
    run("Document.Close");
    activate(plate);
    page->expect("find('.writing textarea')?.value", "Too thick");
    run("Configurations.Open Half");
    page->expect("find('.writing textarea')?.value", "Too short");
}

// A copy that is saved while the original exists gets nothing of the draft. Only when the original
// is in the trash and the user saves his work elsewhere does the draft move along with it.
TEST_F(CommentsPanel, AnUnsentCommentGoesAlongWhenItsDesignWasDeletedAndIsSavedElsewhere) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    write(*page, ".writing", "Too thin");
    run("Document.SaveAs Copy");
    page->expect("find('.writing textarea')?.value", "");
    Document* const copy = shown();
    Document* const original = open(lineage);
    page->expect("find('.writing textarea')?.value", "Too thin");
    // The copy was made before the deletion, so it must stay without the draft even now.
    run("Store.Colleague trash Bracket");
    activate(copy);
    page->expect("find('.writing textarea')?.value", "");
    activate(original);
    page->expect("find('.writing textarea')?.value", "Too thin");

    // Holds the new design back on this computer. Until it has been uploaded the panel only asks
    // the user to save, and the draft must outlast this time as well.
    CloudService::CloudFileStore::get()->stopUploadThreads();
    run("Document.SaveAs Plate");
    addBody(original, L"Rib", 2);
    run("Dashboard.SaveCmd Again");
    page->see(".state", "Save this document");
    CloudService::CloudFileStore::get()->startUploadThreads();
    page->expect("find('.writing textarea')?.value", "Too thin");
}

// After a conversion the old comments belong to the former design, which is now one configuration
// of the new one. They must appear in both, name the right version, and be edited, answered and
// deleted from either side without appearing twice.
TEST_F(CommentsPanel, ACommentStaysWithItsVersionWhenTheDesignIsConverted) {
    addBody(bracket, L"Rib", 2);
    save(bracket);
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    run("Store.Colleague comment Bracket Indeed");
    run("Store.Colleague comment Bracket Really");
    closeAll();
    run("Store.Colleague convert Bracket");
    const HString converted = item("Bracket", home).id;
    Document* const all = open(converted);
    activate(all);
    const auto page = showPanel();
    // The texts are joined by "|", the newest first.
    page->expect("texts('article .body')", "Really|Indeed|Too thin");
    page->see("article time", "v2 · Configuration 1");
    page->click("article .view");
    page->see("article[aria-current] .hint", "older");
    page->click(".hint button");
    waitUntil([&] { return shown() != all && isRunning(L"ViewCommentCmd"); });
    // The button leads to version 2 of the former design, under its old lineage, and not to a
    // version of the converted one.
    EXPECT_EQ(ToHString(shown()->url()), Store::versionId(lineage, 2));
    // Within the configuration itself its name would say nothing new, so it is left out of the
    // label.
    page->expect("texts('article time').includes('Configuration')", "false");

    // The comment can also be viewed in the configured design while both are open.
    activate(all);
    page->see("article time", "Configuration 1");
    page->click("article .view");
    page->see("article[aria-current]");

    // The configured design may show another configuration than the one that was commented.
    run("Configurations.Open \"Configuration 1\"");
    Document* const configuration = shown();
    page->expect("texts('article time').includes('Configuration')", "false");
    post(*page, "Now");
    page->see("article .body", "Now");
    activate(all);
    // This comment was written on the configuration's own tab. Seen from the whole design it needs
    // the name of the configuration again.
    page->see("article time", "v3 · Configuration 1");
    page->click("article .view");
    page->click(".hint button", "latest");
    // The latest version of that configuration is already open, so its tab has to be shown rather
    // than another one opened.
    waitUntil([&] { return shown() == configuration; });
    activate(all);
    page->see("article time", "Configuration 1");
    page->click("article [name=delete]");
    page->click("dialog .main");
    page->expect("texts('article .body')", "Really|Indeed|Too thin");

    run("Store.EditComment Bracket \"Far too thin\"");
    page->expect("texts('article .body')", "Really|Indeed|Far too thin");
    const Store::Comment edited = service.comments(converted).at(0);
    // The comment was edited through the converted design but must still belong to version 2 of
    // the former one.
    EXPECT_EQ(Store::versionId(edited.itemId, edited.version), Store::versionId(lineage, 2));
    page->click("article .text", "Reply");
    post(*page, "Why?", "article");
    page->expect("texts('.reply .body')", "Why?");
    // Three comments from before the conversion and the new reply.
    EXPECT_EQ(service.comments(lineage).size(), 4u) << "the configuration has the reply, too";
    run("Store.Colleague uncomment Bracket");
    awaitNotice(1);
    // Nothing signals that a second notice is not going to come, so the test gives it a short time
    // to appear and then counts.
    waitFor([] { return notices().size() > 1; }, 300);
    EXPECT_EQ(notices().size(), 1u) << "although both designs have the comment";
    closeAll();
    activate(open(converted));
    page->see("article time", "Configuration 1");
    run("Store.Colleague uncomment Bracket");
    EXPECT_EQ(awaitNotice(2).heading, L"Robin Berg deleted a comment on Bracket (Configuration 1) v2");
}

// Leaving the program must be questioned from the moment of posting until the comment has arrived,
// through the save and the upload before it. A post that has failed is no longer pending, and the
// question must not go on asking about it.
TEST_F(CommentsPanel, WhoeverLeavesIsAskedAboutCommentsThatHaveNotArrived) {
    // Builds the question without showing it and only asks whether it would have something to
    // list.
    const auto isAsked = [] { return QTShutdownMenu(nullptr).hasEntries(); };
    auto& drafts = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {});
    // The draft for this design ends with a line break that the posted text lacks. It must be
    // recognised as the same comment and deleted, while the drafts of the two other designs stay.
    drafts(ToIString(R"([["other","Too thin"],[")" + lineage + R"(","Too thin\n"],["2","Too thick"]])"));
    run("Store.Answers slow 60000 upload");
    addBody(bracket, L"Rib", 2);
    say("Comments.postText", R"({"comment": "Too thin"})");
    EXPECT_TRUE(isAsked());
    waitUntil([&] { return !bracket->isDirty(); });
    // The design is saved on this computer by now, but its upload is still held back, and the
    // comment waits for it.
    EXPECT_TRUE(isAsked());
    run("Store.Answers good");
    waitUntil([&] { return !isAsked(); });
    EXPECT_EQ(service.comments(lineage).size(), 1);
    // If he leaves now, the page has no time to delete the draft.
    EXPECT_EQ(drafts(), LR"([["other","Too thin"],["2","Too thick"]])");

    run("Store.Answers 503 0 comments");
    say("Comments.postText", R"({"comment": "Much too thin"})");
    waitUntil([&] { return !isAsked(); });

    // The question follows what happens while it is shown.
    for (const bool arrives : {true, false}) {
        run("Store.Answers slow 60000 comments");
        say("Comments.postText", R"({"comment": "Thin"})");
        // This question stays open while the service answers. If the comment arrives, the dialog
        // accepts itself, as nothing is left to ask about; if it fails, the entry stays and says
        // so.
        QTShutdownMenu question(nullptr);
        const auto* const list = question.findChild<QListWidget*>();
        EXPECT_EQ(list->item(0)->text(), "Comment on Bracket");
        run(arrives ? "Store.Answers good" : "Store.Answers 503 0 comments");
        waitUntil([&] {
            return arrives ? question.result() == QDialog::Accepted
                           : list->item(0)->text() == "Comment on Bracket (failed)";
        });
    }
}

// What the user sees in an assembly includes unsaved changes of its components. The comment has to
// save these first, and here they are refused by a lock, or saved without the assembly.
TEST_F(CommentsPanel, ACommentOnAnAssemblyBringsItsChangedComponentAlong) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    // Closes only the component's own tab. The assembly still uses the document, so it can be
    // changed below.
    bracket->close();
    addBody(bracket, L"Rib", 2);
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([&] { return !service.comments(frame).empty(); });
    EXPECT_FALSE(bracket->isDirty());
    EXPECT_EQ(service.item(lineage).value().tipVersion, 2);
    // The list stands between the colon and the words that follow it, so this also proves that the
    // component is its only entry.
    EXPECT_THAT(changedForOthers(), testing::HasSubstr(L":<br><b>Bracket</b><br>To go back"))
        << "the user hasn't changed the assembly itself";

    // A component that can't be saved leaves nothing to save, so the comment needs no new version.
    run("Store.Colleague lock Bracket");
    waitUntil([&] { return bracket->isReadOnly(); });
    addBody(bracket, L"Lug", 3);
    const int version = service.item(frame).value().tipVersion;
    say("Comments.postText", R"({"comment": "Still too thin"})");
    waitUntil([&] { return hasNotice(L"<b>Bracket</b>: It is locked"); });
    // The second comment goes to the version that was there before, since no new one could be
    // made.
    EXPECT_EQ(service.comments(frame).at(1).version, version);
    EXPECT_EQ(service.item(frame).value().tipVersion, version);

    // The component is saved without the assembly, which would replace the colleague's work.
    run("Store.Colleague unlock Bracket");
    run("Store.Colleague save Frame");
    waitUntil([&] { return !bracket->isReadOnly() && !shown()->isCloudTipVersion(); });
    say("Comments.postText", R"({"comment": "Too thin for me"})");
    waitUntil([&] { return hasNotice(L"the state before them"); });
    EXPECT_FALSE(hasNotice(L"your save is not in its history")) << "the user has saved nothing himself";
    EXPECT_FALSE(bracket->isDirty());
}

// The assembly was stored with version 1 of the component but shows version 2. A comment has to
// store the assembly again, so that readers see the component as the author did.
TEST_F(CommentsPanel, ACommentOnAnAssemblyKeepsTheNewerComponentThatTheUserSees) {
    Document* const frame = design("Frame", {bracket});
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(frame);
    const HString assembly = ToHString(frame->lineageId());
    say("Comments.postText", R"({"comment": "Too thick"})");
    waitUntil([&] { return !service.comments(assembly).empty(); });
    ASSERT_EQ(service.comments(assembly).size(), 1);
    const HString seen = Store::versionId(assembly, service.comments(assembly).front().version);
    // Asks the commented version of the assembly which version of the component it contains: 2,
    // not 1.
    EXPECT_EQ(Store::Composition::savedIn(seen).shown(lineage), Store::versionId(lineage, 2));
    // The user had already saved the component himself, so there is no change to report that he
    // doesn't know of.
    EXPECT_EQ(changedForOthers(), L"");

    run("Document.NewComponentInPlace Nut");
    say("Comments.postText", R"({"comment": "Too loose"})");
    waitUntil([&] { return service.comments(assembly).size() == 2; });
    EXPECT_THAT(changedForOthers(), testing::HasSubstr(L":<br><b>Frame</b><br>To go back"))
        << "the new component has no former version";
}

// The newer component makes the post save the assembly. While that upload is held back a colleague
// saves another version, so the post has to fail with the reason and keep its text.
TEST_F(CommentsPanel, APostSaysThatAColleagueHasChangedTheAssemblyMeanwhile) {
    Document* const frame = design("Frame", {bracket});
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(frame);
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    run("Store.Answers slow 60000 upload");
    post(*page, "Too thin");
    page->see(".status", "Uploading");
    run("Store.Colleague save Frame");
    run("Store.Answers good");
    page->see(".status", "Post failed: This design was changed elsewhere.");
    page->expect("find('textarea').value", "Too thin");
    EXPECT_FALSE(hasNotice(L"your save is not in its history")) << "the user has saved nothing himself";
}

// Two saves are waiting from a time without connection, and the first contains nothing but the
// newer component. Whatever becomes of that one, the comment has to reach the version that the
// second save makes.
TEST_F(CommentsPanel, ACommentArrivesWithItsSaveAlthoughAnEarlierOneIsNotNeeded) {
    Document* const frame = design("Frame", {bracket});
    const HString assembly = ToHString(frame->lineageId());
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(frame);
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    run("Dashboard.SaveCmd \"Newer bracket\"");
    addBody(frame, L"Lug", 3);
    run("Dashboard.SaveCmd Lug");
    run("Store.Colleague save Frame");
    run("Store.Answers slow 60000 upload");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    post(*page, "Too thin");
    page->see(".status", "Uploading");
    run("Store.Answers good");
    page->see("article .body", "Too thin");
    ASSERT_FALSE(service.comments(assembly).empty());
    // The comment must be on the newest version, the one with the user's body, and not on the
    // colleague's.
    EXPECT_EQ(service.comments(assembly).front().version, service.item(assembly).value().tipVersion);
}

// A comment on an assembly refers to the state with the components of that time. When a component
// changes later, the comment counts as older although the assembly has no new version.
TEST_F(CommentsPanel, ACommentLeadsToTheComponentsThatItsAuthorSaw) {
    Document* const frame = design("Frame", {bracket});
    const HString commented = ToHString(frame->url());
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    post(*page, "Too thin");
    page->see("article .body", "Too thin");
    page->click("article .view");
    page->see("article[aria-current]");
    page->expect("texts('.hint button')", "");
    // A second click on the same button ends the view, so that the passes below begin without one.
    page->click("article .view");

    addBody(bracket, L"Rib", 2);
    save(bracket);
    // Runs once with an unchanged assembly and once with an unsaved body in it. In both cases the
    // commented state must open beside it, as a document of its own.
    for (const bool hasChanges : {false, true}) {
        activate(frame);
        if (hasChanges)
            addBody(frame, L"Lug", 3);
        page->see("article .view");
        page->click("article .view");
        page->click(".hint button", "older");
        waitUntil([&] { return shown() != frame && isRunning(L"ViewCommentCmd"); });
        Document* const then = shown();
        ASSERT_NE(then, frame);
        EXPECT_EQ(ToHString(then->url()), commented);
        const Document* const component = root(then)->instances().at(0)->linkInfo()->toDocument();
        // The opened state must show version 1 of the component, although version 2 exists.
        EXPECT_EQ(ToHString(component->url()), Store::versionId(lineage, 1));
        page->see("article[aria-current]");
        page->expect("texts('.hint button')", "");
        // Otherwise the second pass could find the commented state still open instead of opening
        // it.
        then->close();
    }
}

// Inserting a component is an unsaved change and not a newer version of something that the comment
// showed. The comment must therefore not offer to open an older state.
TEST_F(CommentsPanel, ACommentDoesNotSeemOlderOnceTheUserInsertsAComponent) {
    Document* const frame = design("Frame", {bracket});
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    post(*page, "Too thin");
    page->see("article .body", "Too thin");
    Document* const pin = design("Pin");
    activate(frame);
    query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())->insert(pin, root(frame), {});
    page->see("article .view");
    page->click("article .view");
    page->see("article[aria-current]");
    page->expect("texts('.hint button')", "");
}

// The update replaces the component's document while the point on it is marked. As the shape at
// the point stays the same, the mark has to pass over to the new version.
TEST_F(CommentsPanel, APointOnAComponentStaysMarkedWhenTheComponentIsUpdated) {
    Document* const frame = design("Frame", {bracket});
    bracket->close();
    activate(frame);
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    lookDownOn(3, 1);
    page->click("[name=point]");
    page->see(".link", "Click a point");
    clickCentre();
    page->see(".link", "attached to a point");
    run("Store.Colleague save Bracket");
    // Fetches the document anew at each call, because the update puts another one in its place.
    const auto component = [&] { return root(frame)->instances().at(0)->linkInfo()->toDocument(); };
    waitUntil([&] { return !component()->isCloudTipVersion(); });
    run("Commands.Start XRefsBUComputeCmd");
    ASSERT_TRUE(component()->isCloudTipVersion());
    ASSERT_TRUE(isRunning(L"CommentInteractiveCmd"));

    const TemporaryFile picture("png");
    // The marker is drawn into a blank picture of the canvas's size. A picture that is no longer
    // plain white shows that the command still knows where the point is.
    QImage white(canvas().size(), QImage::Format_RGB32);
    white.fill(Qt::white);
    ASSERT_TRUE(white.save(toQString(picture.path().string())));
    CommentCommands::addMarkerTo(picture.path());
    // Both pictures are compared in the same pixel format, since a file that is read back may have
    // another one and would then differ even without a marker.
    EXPECT_NE(QImage(toQString(picture.path().string())).convertToFormat(white.format()), white);
    page->see(".link", "attached to a point");
}

// The save that waits for the upload can no longer become a version of this design once a
// colleague has converted it. The post has to give up with a message instead of waiting for it.
TEST_F(CommentsPanel, APostDoesNotWaitForASaveThatWentIntoACopy) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    page->see(".state", "offline mode");
    addBody(bracket, L"Rib", 2);
    run("Dashboard.SaveCmd Saved");
    run("Store.Colleague convert Bracket");
    run("Store.Answers slow 60000 upload");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    page->see(".state", "No comments yet");
    post(*page, "Keep me");
    page->see(".status", "could not be saved");
    page->expect("find('textarea').value", "Keep me");
}

// The latest version can't be uploaded, but the user is looking at version 1, which is on the
// service. His comment belongs there and must arrive at once.
TEST_F(CommentsPanel, ACommentOnAnEarlierVersionDoesNotWaitForTheLatest) {
    addBody(bracket, L"Rib", 2);
    save(bracket);
    run("Store.Answers 503 0 upload");
    addBody(bracket, L"Lug", 3);
    run("Dashboard.SaveCmd Saved");
    activate(open(Store::versionId(lineage, 1)));
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    ASSERT_FALSE(service.comments(lineage).empty());
    EXPECT_EQ(service.comments(lineage).at(0).version, 1);
}

// A reserved design can't be saved by the user. The comment goes to the stored version 1, and a
// notice explains why it is shown without his changes.
TEST_F(CommentsPanel, ACommentWithoutTheUsersChangesSaysSo) {
    run("Store.Colleague reserve Bracket");
    waitUntil([&] { return bracket->isReadOnly(); });
    addBody(bracket, L"Rib", 2);
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    EXPECT_EQ(service.comments(lineage).at(0).version, 1);
    waitUntil([] { return hasNotice(L"Robin Berg is editing it"); });
}

// The comment is still stored, so no error would tell the user that readers won't come across it.
// A notice has to do so.
TEST_F(CommentsPanel, ACommentOnADesignInTheTrashSaysSo) {
    run("Store.Colleague trash Bracket");
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    waitUntil([] { return hasNotice(L"Nobody finds your comment"); });
}

// The colleague's version stands in the way of a save that would only record the newer component.
// The comment goes to version 1 of the assembly, and the notice says that this version has other
// components.
TEST_F(CommentsPanel, ACommentOnAnAssemblyThatCantBeSavedWithItsNewerComponentsSaysSo) {
    Document* const frame = design("Frame", {bracket});
    run("Store.Colleague save Frame");
    waitUntil([&] { return !frame->isCloudTipVersion(); });
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(frame);
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([] { return hasNotice(L"other versions of its components"); });
    EXPECT_EQ(service.comments(ToHString(frame->lineageId())).at(0).version, 1);
}

// Here the newest assembly on the service has a later component than the one the user still has
// open, so the comment has to preserve the older one he sees.
TEST_F(CommentsPanel, ACommentGoesToTheOlderComponentsThatItsAuthorSees) {
    addBody(bracket, L"Rib", 2);
    save(bracket);
    Document* const former = design("Frame", {bracket});
    const HString id = ToHString(former->lineageId());
    {
        // Lets the requests in this block count as the colleague's, until the object goes out of
        // scope.
        const LocalServiceActor colleague("robin");
        run("Store.Colleague save Frame");
        // Stores the component's version 3, with the file of version 1. The colleague's next save
        // of the assembly is made after it.
        Store::DesignVersion version(
            {.itemId = lineage, .file = service.content(Store::versionId(lineage, 1))});
        Store::Version created;
        ASSERT_TRUE(version.prepare().isOk());
        ASSERT_TRUE(version.store(home, created).isOk());
    }
    run("Store.Colleague save Frame");
    waitUntil([&] { return !former->isCloudTipVersion(); });
    activate(former);
    run("Document.Refresh");
    Document* const frame = shown();

    run("Store.Colleague reserve Frame");
    waitUntil([&] { return frame->isReadOnly(); });
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([] { return hasNotice(L"other versions of its components than you do"); });
    // The assembly is reserved, so no save is possible and the comment goes to version 3. The
    // notice tells the user that its components differ from his.
    EXPECT_EQ(service.comments(id).at(0).version, 3);

    run("Store.Colleague release Frame");
    waitUntil([&] { return !frame->isReadOnly(); });
    say("Comments.postText", R"({"comment": "Too thin"})");
    waitUntil([&] { return service.comments(id).size() == 2; });
    EXPECT_EQ(std::ranges::count(service.comments(id), 4, &Store::Comment::version), 1);
    // After the release the comment makes version 4 of the assembly, which refers to version 2 of
    // the component: the one on the user's screen and not the latest.
    EXPECT_EQ(service.references(Store::versionId(id, 4)).at(0).toVersion, 2);
}

// Version 1 of the assembly refers to a version of the component that has been deleted. What is
// shown in its place is all that readers can see, too, so neither the hint nor the notice about
// other components may appear.
TEST_F(CommentsPanel, ACommentOnAnEarlierVersionIsNotOlderIfAComponentOfItWasDeleted) {
    Document* const frame = design("Frame", {bracket});
    for (Document* const each : {bracket, frame}) {
        addBody(each, L"Rib", 2);
        save(each);
    }
    const HString earlier = Store::versionId(ToHString(frame->lineageId()), 1);
    closeAll();
    ASSERT_TRUE(Store::deleteVersion(Store::versionId(lineage, 1), true).isOk());
    activate(open(earlier));
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    post(*page, "Too thin");
    page->see("article .view");
    page->click("article .view");
    page->see("article[aria-current]");
    page->expect("texts('.hint button')", "");
    EXPECT_FALSE(hasNotice(L"Whoever reads your comment"));
}

// Hiding a body changes the design only for the user's own eyes. A comment alone must not store
// that; if other changes need a save, the stored file still shows the body, and the user's screen,
// his unsaved state and his redo step stay as they are.
TEST_F(CommentsPanel, WhatWasOnlyHiddenIsNotSavedByAComment) {
    run("Transcripting.Show false " + ObjectPath(root(bracket)->bodies().front()).toString());
    say("Comments.postText", R"({"comment": "Look inside"})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    EXPECT_EQ(service.comments(lineage).at(0).version, 1);
    EXPECT_TRUE(bracket->isDirty());
    waitUntil([] { return hasNotice(L"only on your screen"); });
    // The first comment went to version 1. The later ones make versions 2 and 3, so the number of
    // comments equals the version that is expected.
    for (const int version : {2, 3}) {
        run("KuCommands.AddNamedViewCmd");
        run("KuCommands.AddNamedViewCmd");
        // Of the two new views one is undone. This leaves a change that must be saved and a step
        // that must still be offered for redo afterwards.
        run("Commands.Start UndoCommand");
        say("Comments.postText", R"({"comment": "Seen from here"})");
        waitUntil([&] { return service.comments(lineage).size() == std::size_t(version); });
        EXPECT_EQ(std::ranges::count(service.comments(lineage), version, &Store::Comment::version), 1)
            << "the new view must be saved";
        EXPECT_FALSE(root(bracket)->bodies().front()->isVisible());
        EXPECT_TRUE(bracket->isDirty());
        EXPECT_EQ(bracket->transactionMgr()->sessionTransaction()->undoneChanges().size(), 1);
        EXPECT_TRUE(isOffered(L"RedoCommand"));
    }
    closeAll();
    // The reopened file shows the body, so the hiding was never stored.
    EXPECT_TRUE(root(open(lineage))->bodies().front()->isVisible());
}

// The comment saves the new view but leaves out the hidden body. From then on the design counts as
// saved exactly when its steps match what was stored: the view present, the body visible.
TEST_F(CommentsPanel, NothingIsUnsavedOnceWhatWasHiddenBeforeACommentIsShownAgain) {
    run("KuCommands.AddNamedViewCmd");
    run("Transcripting.Show false " + ObjectPath(root(bracket)->bodies().front()).toString());
    say("Comments.postText", R"({"comment": "Look inside"})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    EXPECT_EQ(service.item(lineage)->tipVersion, 2);
    // After the comment the design is changed, as the body is hidden. Undo shows it again:
    // unchanged. Redo hides it: changed. Undo: unchanged. A further undo removes the view, which
    // is in the stored file: changed. Each pass first checks that the state before the command was
    // the opposite.
    for (const auto& [command, isChanged] : {std::pair("UndoCommand", false),
                                             {"RedoCommand", true},
                                             {"UndoCommand", false},
                                             {"UndoCommand", true}}) {
        EXPECT_NE(bracket->isDirty(), isChanged);
        run(HString("Commands.Start ") + command);
        EXPECT_EQ(bracket->isDirty(), isChanged);
    }
    // The new step drops the undone one, which was saved.
    run("Transcripting.Show false " + ObjectPath(root(bracket)->bodies().front()).toString());
    say("Comments.postText", R"({"comment": "Without the view"})");
    waitUntil([&] { return service.comments(lineage).size() == 2; });
    EXPECT_EQ(service.item(lineage)->tipVersion, 3);
    run("Commands.Start UndoCommand");
    // Undoing the hiding leaves the design without the view and with the body visible, just as
    // version 3 was stored.
    EXPECT_FALSE(bracket->isDirty());
}

// Bodies can be invisible because the configuration says so or because the user has hidden them
// for the moment. A save for a comment stores the first and leaves out the second, and it stores
// the configuration Full as the one that opens.
TEST_F(CommentsPanel, ASaveForACommentShowsTheSavedConfigurationWhole) {
    Document* const kit = newDesign(L"Kit");
    addBody(kit, L"Lid", 1);
    addBody(kit, L"Bolt", 2);
    run("Configurations.Add Full");
    run("Configurations.Add Open");
    run("Configurations.Show Open Lid off");
    run("Dashboard.SaveCmd Saved Kit");
    waitForUploads();
    const HString id = ToHString(kit->lineageId());
    run("Configurations.Activate Open");
    run("Configurations.Show Open Bolt off");
    say("Comments.postText", R"({"comment": "Look inside"})");
    waitUntil([&] { return service.item(id)->tipVersion == 2; });
    // Counts the visible bodies. Within this test the name covers the fixture's shown(), which
    // returns the current document.
    const auto shown = [](const Document* design) {
        return std::ranges::count_if(root(design)->bodies(),
                                     [](const auto* body) { return body->isVisible(); });
    };
    // In Open both bodies are off by now, the lid from the beginning and the bolt since the last
    // line. The save must not change what the user sees.
    EXPECT_EQ(shown(kit), 0);
    closeAll();
    Document* const again = open(id);
    EXPECT_EQ(shown(again), 2);

    run("Transcripting.Show false " + ObjectPath(root(again)->bodies().front()).toString());
    run("Configurations.Show Full Bolt off");
    say("Comments.postText", R"({"comment": "Without the bolt"})");
    waitUntil([&] { return service.item(id)->tipVersion == 3; });
    // On the screen the lid is still hidden and the bolt is off in the table. The reopened file
    // has the lid on again, so one body is visible: the save kept the change of the table and
    // dropped the hiding.
    EXPECT_THAT(run("Configurations.List"), testing::HasSubstr("Full (active)\tLid off\tBolt off"));
    closeAll();
    EXPECT_EQ(shown(open(id)), 1);
    EXPECT_THAT(run("Configurations.List"), testing::HasSubstr("Full (active)\tLid on\tBolt off"));

    // The user hides something in one configuration, and then edits it while he looks at another one.
    const HString lid = ObjectPath(root(DocumentMgr::get()->currentDocument())->bodies().front()).toString();
    run("Transcripting.Show false " + lid);
    run("Configurations.Activate Open");
    run("Configurations.Show Full Bolt on");
    say("Comments.postText", R"({"comment": "With the bolt"})");
    waitUntil([&] { return service.item(id)->tipVersion == 4; });
    // The hidden lid still belongs to Full on this screen although Open is active now. The stored
    // file must have the lid on there, as the check after reopening shows.
    EXPECT_THAT(run("Configurations.List"), testing::HasSubstr("Full\tLid off\tBolt on\nOpen (active)"));
    closeAll();
    EXPECT_EQ(shown(open(id)), 2);
    EXPECT_THAT(run("Configurations.List"), testing::HasSubstr("Full (active)\tLid on\tBolt on"));
}

// Mixes hiding with edits of the configuration table in various orders. Each case lists the
// commands, and what the table must say when the design is opened again after the comment.
TEST_F(CommentsPanel, ASaveForACommentContainsWhatTheUserHasEditedAfterHidingIt) {
    Document* kit = newDesign(L"Kit");
    for (const wchar_t* const name : {L"Lid", L"Bolt", L"Nut"})
        addBody(kit, name, 1);
    const auto bodies = root(kit)->bodies();
    const HString lid = " " + ObjectPath(bodies[0]).toString(), nut = " " + ObjectPath(bodies[2]).toString();
    const HString hide = "Transcripting.Show false", show = "Transcripting.Show true";
    run("Configurations.Add Full");
    run("Configurations.Show Full Lid on");
    run("Configurations.Show Full Bolt on");
    run("Configurations.Add Open");
    // The nut is hidden before the first save and is not in the table, which is why the first two
    // results don't mention it.
    run(hide + nut);
    run("Dashboard.SaveCmd Saved Kit");
    waitForUploads();
    const HString id = ToHString(kit->lineageId());
    // The cases build on each other: each starts with the design as the one before has stored it.
    // That is why the nut stays in the table from the third case on. In the last case the user's
    // own save stores the hidden lid, so it is off in Full although the comment's save would have
    // left the hiding out.
    const struct {
        const char* what;
        std::vector<HString> lines;
        const char* stored;
    } cases[] = {
        {"hidden, shown, and taken out of the configuration",
         {hide + lid, show + lid, "Configurations.Show Full Lid off"},
         "Full (active)\tLid off\tBolt on\nOpen\tLid on\tBolt on"},
        {"edited while another configuration is active",
         {show + lid, "Configurations.Activate Open", "Configurations.Show Full Lid off",
          "Configurations.Show Full Lid on", hide + lid},
         "Full (active)\tLid on\tBolt on\nOpen\tLid on\tBolt on"},
        {"shown, and listed by the table since then",
         {show + nut, "Configurations.Show Full Nut on"},
         "Full (active)\tLid on\tBolt on\tNut on\nOpen\tLid on\tBolt on\tNut on"},
        {"hidden before a change without a step",
         {hide + lid, "AssetMgt.MarkDirty"},
         "Full (active)\tLid on\tBolt on\tNut on\nOpen\tLid on\tBolt on\tNut on"},
        {"saved before a change without a step",
         {hide + lid, "Dashboard.SaveCmd Hidden", "AssetMgt.MarkDirty"},
         "Full (active)\tLid off\tBolt on\tNut on\nOpen\tLid on\tBolt on\tNut on"},
    };
    for (const auto& [what, lines, stored] : cases) {
        SCOPED_TRACE(what);
        // One more than before the pass, as the comments of the earlier cases remain on the
        // design.
        const std::size_t comments = service.comments(id).size() + 1;
        for (const HString& line : lines)
            run(line);
        say("Comments.postText", R"({"comment": "Look inside"})");
        waitUntil([&] { return service.comments(id).size() == comments; });
        closeAll();
        kit = open(id);
        ASSERT_TRUE(kit);
        EXPECT_THAT(run("Configurations.List"), testing::HasSubstr(stored));
    }
}

// Drafts belong to a version as long as both versions exist side by side. When the earlier one is
// saved as the latest, two drafts meet in one design and have to be joined.
TEST_F(CommentsPanel, ADraftStaysWithItsVersionAndItsPointWhileTheUserLooksElsewhere) {
    addBody(bracket, L"Rib", 2);
    save(bracket);
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    write(*page, ".writing", "Here");
    lookDownOn(3, 1);
    page->click("[name=point]");
    page->see(".link", "Click a point");
    clickCentre();
    page->see(".link", "attached to a point");
    Document* const earlier = open(Store::versionId(lineage, 1));
    activate(earlier);
    // No text and no link: the draft of version 2 must not show through on version 1.
    page->expect("find('.writing textarea')?.value + all('.link').length", "0");
    activate(bracket);
    page->expect("find('.writing textarea')?.value", "Here");
    page->see(".link", "attached to a point");

    activate(earlier);
    page->expect("find('.writing textarea')?.value", "");
    write(*page, ".writing", "Back to this");
    lookDownOn(1, 1);
    page->click("[name=object]");
    page->see(".link", "Click an object");
    clickCentre();
    page->see(".link", "attached to an object");
    click({L"save"});
    run("Commands.Start CyclonSaveAsLatestCommand");
    EXPECT_TRUE(earlier->isCloudTipVersion());
    // Both texts are kept, with an empty line between them. There can be only one link, and it is
    // the one from the version that the user was working on.
    page->expect("find('.writing textarea')?.value", "Here\n\nBack to this");
    page->see(".link", "attached to an object");
    page->see(".notice", "are one now");
}

// Words that were begun as a reply lose their place when the comment is deleted. They must turn up
// in the form for a new comment, and vanish only if the user cancels them.
TEST_F(CommentsPanel, TheUserDecidesWhatBecomesOfUnsentWords) {
    run("Store.Colleague comment Bracket Thick");
    const auto page = showPanel();
    page->see("article .body", "Thick");
    page->click("article .text");
    write(*page, "article", "Not at all");
    run("Store.Colleague uncomment Bracket");
    waitUntil([&] { return service.comments(lineage).empty(); });
    page->click(".heading button");
    page->expect("find('.writing textarea').value", "Not at all");
    page->click(".writing button", "Cancel");

    // The list is loaded again while another comment is being posted.
    run("Store.Colleague comment Bracket Thin");
    page->click(".heading button");
    page->see("article .body", "Thin");
    page->click("article .text");
    write(*page, "article", "Not at all");
    run("Store.Colleague uncomment Bracket");
    // The delay lets the post begin while the list is still being loaded, so that both answers
    // reach the page close together.
    ASSERT_TRUE(service.answers("slow", 1500, "comments").isOk());
    page->click(".heading button");
    post(*page, "Gone soon");
    page->see("article .body", "Gone soon");
    page->expect("find('.writing textarea').value", "Not at all");
    page->click(".writing button", "Cancel");
    ASSERT_TRUE(service.answers("good").isOk());

    // The design is closed while the service is slow.
    ASSERT_TRUE(service.answers("slow", 500, "comments").isOk());
    say("Comments.deleteComment",
        R"({"lineageUri": ")" + lineage + R"(", "id": ")" + service.comments(lineage)[0].id + "\"}");
    // The deletion is still on its way when the design closes. It must be carried out all the
    // same.
    closeAll();
    waitUntil([&] { return service.comments(lineage).empty(); });

    // A post that was cancelled at the exit must not arrive any more.
    activate(bracket = open(lineage));
    say("Comments.postText", R"({"comment": "Never mind"})");
    // The service is still slow here, which leaves time to cancel the job before the comment has
    // been stored.
    for (const auto& job : JobManager::Manager::get()->jobs()) {
        if (job->type() == JobManager::Job::comment)
            JobManager::Manager::get()->cancelJob(job->persistentId());
    }
    // The condition is never met, so this waits the full time. It is longer than the service's
    // delay of 500, and a comment that was sent in spite of the cancelling would have arrived by
    // then.
    waitFor([] { return false; }, 1500);
    EXPECT_TRUE(service.comments(lineage).empty());
}

// Deleting a comment takes its replies along. If one has arrived or changed since the page was
// last loaded, the deletion is refused, the page shows the new state, and the user has to decide
// again.
TEST_F(CommentsPanel, ACommentIsDeletedOnlyWithTheRepliesThatItsAuthorHasSeen) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    post(*page, "Is 5 mm enough?");
    page->see("article .body", "Is 5 mm enough?");
    const auto remove = [&](const HString& question) {
        page->click("article [name=delete]");
        page->see("dialog", question);
        page->click("dialog .main");
    };
    run("Store.Colleague reply Bracket Yes");
    awaitNotice(1);
    // The page doesn't show the reply yet, so its question mentions none. The deletion is refused
    // because the service has one more than the author has seen.
    remove("Delete this comment?");
    page->expect("texts('.reply .body')", "Yes");
    EXPECT_TRUE(hasNotice(L"replies that you haven't seen"));
    EXPECT_TRUE(notices().empty()) << "the reply is shown now";

    Store::Comment reply = service.comments(lineage).at(1);
    reply.text = "No, it broke";
    // The temporary actor lives until the end of the whole expression, so the service takes the
    // change as one by the reply's author. Without it the edit would count as the user's.
    ASSERT_TRUE((LocalServiceActor(reply.authorId), service.saveComment(reply)).isOk());
    remove("with all its replies?");
    page->expect("texts('.reply .body')", "No, it broke");
    EXPECT_EQ(service.comments(lineage).size(), 2u);

    // Nothing has changed since the last question, so this time the comment and its reply are
    // deleted.
    remove("with all its replies?");
    page->see(".state", "No comments yet");
    EXPECT_TRUE(service.comments(lineage).empty());
}

// A half-written reply must neither follow the user to another design nor be lost when its comment
// disappears or its list has not yet arrived.
TEST_F(CommentsPanel, AReplyIsNotLostWhileTheUserLooksElsewhere) {
    Document* const other = design("Other");
    activate(bracket);
    const auto page = showPanel();
    const auto beginReply = [&] {
        run("Store.Colleague comment Bracket Thick");
        page->click(".heading button");
        page->click("article .text");
        write(*page, "article", "Not at all");
        const auto& kept = UIMainDashboardOptionGroup::get()->option<IString>("PageCommentDrafts", {});
        waitUntil([&] { return kept().find(L"Not at all") != IString::npos; });
        activate(other);
        page->see(".state", "No comments yet");
        // The other design must not report the lost comment, as the reply doesn't belong to it.
        page->expect("all('.notice').length", "0");
    };
    // Its comment is deleted meanwhile.
    for (const bool isRestart : {false, true}) {
        beginReply();
        run("Store.Colleague uncomment Bracket");
        if (isRestart) {
            page->expect("(sessionStorage.clear(), globalThis.isOld = true)");
            panel.load(true);
            // An empty form and no comments give "0": after the restart the other design is shown,
            // and the reply must not appear there.
            page->expect("globalThis.isOld ? '' : find('textarea')?.value + all('article').length", "0");
        }
        activate(bracket);
        page->expect("find('.writing textarea')?.value", "Not at all");
        page->see(".notice", "The comment was deleted");
        page->click(".writing button", "Cancel");
    }

    // The other design's comments have arrived, but not yet those of this one.
    beginReply();
    bracket->close();
    run("Store.Answers slow 60000 comments");
    const HString token = JSONNode(say("Comments.refresh"))["requestToken"].asHString();
    activate(open(lineage));
    page->see(".writing");
    // Announces the end of the request that was made for the other design. The page must not take
    // this for the answer about the bracket, in which the comment would seem to be missing, and
    // turn the reply into a new comment.
    Comments::CommentsEventSource::get()->fireChanges({{}, token});
    run("Store.Answers good");
    // The reply is back under its comment, and the form for a new comment is empty.
    page->expect("find('article textarea')?.value + find('.writing textarea').value", "Not at all");
}

// Without a role in the project the user can neither save nor post. The message must name the one
// thing that helps, and no further notice may speak of a comment that doesn't exist.
TEST_F(CommentsPanel, APostThatIsRefusedSaysOnlyWhyAndWhatHelps) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    run("Store.Colleague role Bracket none");
    waitUntil([&] { return bracket->isReadOnly(); });
    addBody(bracket, L"Rib", 2);
    post(*page, "Keep me");
    page->see(".status", "Request access to the project");
    EXPECT_FALSE(hasNotice(L"Whoever reads your comment"));
    page->click("[title=Refresh]");
    page->see(".notice", "can't be loaded now. You are not a member");
}

// The design was saved without a connection and locked before it could be uploaded. The post waits
// for that upload, so it has to give the lock as the reason.
TEST_F(CommentsPanel, APostNamesTheLockForWhichItsSaveWaits) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    page->see(".state", "offline mode");
    addBody(bracket, L"Rib", 2);
    run("Dashboard.SaveCmd Saved");
    run("Store.Colleague lock Bracket");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    page->see(".state", "No comments yet");
    post(*page, "Keep me");
    page->see(".status", "It is locked");
}

// The colleague's newer version makes the save ask the user. If he cancels, that was his decision
// and no error: the text stays, the button works again and no status is shown.
TEST_F(CommentsPanel, WhoeverCancelsTheSaveOfAPostReadsOfNoFailure) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !bracket->isCloudTipVersion(); });
    addBody(bracket, L"Rib", 2);
    ScriptedAnswers::get()->add(L"Cancel");
    post(*page, "Keep me");
    // The text, the state of the button and an empty status joined together: "Keep me" and
    // "false".
    page->expect("find('textarea').value + find('.writing .main').disabled + texts('.status')",
                 "Keep mefalse");
    EXPECT_TRUE(service.comments(lineage).empty());
}

// Here nothing but a newer component needs a save. The assembly is in the trash, so the save asks
// first, and a refusal must stop the comment as well.
TEST_F(CommentsPanel, ACancelledSaveOfNewerComponentsPostsNothing) {
    const auto page = showPanel();
    Document* const frame = design("Frame", {bracket});
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(frame);
    page->see(".state", "No comments yet");
    run("Store.Colleague trash Frame");
    ScriptedAnswers::get()->add(L"Cancel");
    post(*page, "Keep me");
    page->expect("find('textarea').value + find('.writing .main').disabled + texts('.status')",
                 "Keep mefalse");
    EXPECT_TRUE(service.comments(ToHString(frame->lineageId())).empty());
}

// The comment must not go to the stored version if the assembly can't even be written on this
// computer, because readers would see other components than its author.
TEST_F(CommentsPanel, AFailedSaveOfNewerComponentsPostsNothing) {
    const auto page = showPanel();
    Document* const frame = design("Frame", {bracket});
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(frame);
    page->see(".state", "No comments yet");
    // An upload still under way might need the folder that is removed next.
    waitForUploads();
    const auto folder = toPath(frame->path()).parent_path();
    std::filesystem::remove_all(folder);
    // Puts a file where the folder was, so that the save can't write there or create the folder
    // again.
    ASSERT_TRUE(FileUtil::writeFile(folder, "in the way").isOk());
    post(*page, "Keep me");
    page->see(".status", "could not be saved");
    EXPECT_TRUE(service.comments(ToHString(frame->lineageId())).empty());
}

// The user's offline changes end up in a copy, since the design was converted meanwhile. The
// message names the copy, so that he can find his work and comment on it there.
TEST_F(CommentsPanel, ACommentOnChangesThatBecameASeparateCopyDoesNotGoToTheConvertedDesign) {
    run("KuCommands.WorkOffline 1");
    addBody(bracket, L"Rib", 2);
    run("Dashboard.SaveCmd Saved");
    run("Store.Colleague convert Bracket");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    post(*page, "Keep me");
    page->see(".status", "Bracket (2)");
    EXPECT_TRUE(service.comments(lineage).empty());
}

// Viewing a comment may change the selection to show its object. With a point the user's selection
// is left alone, and when the view ends, an object that he has selected himself since then must
// stay selected.
TEST_F(CommentsPanel, ThePinLeavesWhatTheUserHasSelected) {
    Document* const assembly = design("Frame", {bracket});
    const ObjectPath component(Comp::rootComponentOf(assembly->activeAsset())->instances().at(0));
    // The path of a body within an assembly is that of the component followed by the body's path
    // in its own design.
    const ObjectPath body = component.child(Comp::rootComponentOf(bracket->activeAsset())->bodies().at(0));
    const HString frame = ToHString(assembly->lineageId());
    const auto view = [&](std::size_t number, const HString& point) {
        say("Comments.postText",
            R"({"comment": "Too thin", "externalEntityId": ")" + body.toString() + '"' + point + '}');
        waitUntil([&] {
            const auto posted = service.comments(frame);
            // The number is compared first, so back() is not called on an empty list.
            return posted.size() == number && Comments::CacheManager::get()->getCache(posted.back().id);
        });
        run("Commands.Start ViewCommentCmd id string::" + service.comments(frame).back().id);
        waitUntil([] { return isRunning(L"ViewCommentCmd"); });
    };
    SelectionSet& selected = *SelectionMgr::activeSessionSelectionSet();
    selected.set({LogicalSelection::make(component)});
    view(1, R"(, "associatedPointOffset": [1, 1, 1])");
    EXPECT_EQ(selected.paths(), std::vector{component});
    view(2, "");
    ASSERT_EQ(selected.paths(), std::vector{body});
    selected.set({LogicalSelection::make(component)});
    // Another command ends the comment's view. What the user selected after the view began must
    // remain.
    run("Commands.Start ChooseVersionCmd");
    EXPECT_EQ(selected.paths(), std::vector{component});
    EXPECT_FALSE(isRunning(L"ViewCommentCmd"));
}

// Follows the colleague's comments through notices, the panel and refreshes, also while another
// design is shown and while one of them is being viewed.
TEST_F(CommentsPanel, TheColleaguesWordsComeAsNoticesAndStayWithTheirDesign) {
    waitUntilFollowed();
    Document* const other = design("Other");
    // The panel has no page at this point, so the notice below comes without the user ever having
    // opened it.
    EXPECT_FALSE(panel.jsObject());
    run("Store.Colleague comment Bracket \"<img src=x> needs a fillet here\"");
    const NotificationInfo first = awaitNotice(1);
    EXPECT_EQ(first.heading, L"Robin Berg commented on Bracket v1");
    // The notice shows formatted text, so the angle brackets of the comment have to be escaped;
    // the tag must not be taken for a picture.
    EXPECT_EQ(first.message, L"&lt;img src=x&gt; needs a fillet here");

    // Activating the notice leads to the design, opens the panel and thereby counts as reading.
    NotificationStore::get()->activate(first.id);
    EXPECT_EQ(shown(), bracket);
    EXPECT_TRUE(notices().empty());
    ASSERT_TRUE(panel.getWebBrowser());
    const PageDriver page(panel.getWebBrowser());
    // The text appears as written, and the number 0 says two things: no picture was made from the
    // tag, and the user is not offered to delete a comment that is not his.
    page.expect("texts('.body') + all('img, [name=delete]').length", "<img src=x> needs a fillet here0");

    run("Store.Colleague reply Bracket Soon");
    const NotificationInfo second = awaitNotice(1);
    EXPECT_EQ(second.heading, L"Robin Berg replied on Bracket");
    EXPECT_EQ(second.message, L"Re: &lt;img src=x&gt; needs...<br>Soon");
    // The reply is shown even if its notice was closed without being read.
    NotificationStore::get()->deleteNotification(second.id);
    page.click("article .text", "Reply");
    // Clicks by script because that doesn't move the keyboard focus, which is what the next check
    // is about.
    page.expect("(find('.heading button').click(), true)", "true");
    page.expect("texts('.reply .body')", "Soon");
    // A reply that is being written keeps the keyboard focus. Cancel returns it to the comment.
    page.expect("document.activeElement.matches('article textarea')", "true");
    page.click("article button", "Cancel");
    page.expect("document.activeElement.textContent", "Reply");

    run("Store.Colleague uncomment Bracket");
    EXPECT_EQ(awaitNotice(1).heading, L"Robin Berg deleted a comment on Bracket");
    page.click(".heading button");
    page.expect("all('.reply').length", "0");
    EXPECT_TRUE(notices().empty());

    // The answer for one design arrives while the other design is shown.
    write(page, ".writing", "For the bracket");
    run("Store.Answers slow 300 comments");
    say("Comments.getComments");
    activate(other);
    page.see(".state", "No comments yet");
    page.expect("find('textarea').value + all('article').length", "0");
    activate(bracket);
    // The late answer must be filed under its own design: one comment here and none on the other
    // one, and the draft untouched.
    page.expect("find('textarea')?.value + all('article').length", "For the bracket1");

    // The user is looking at a comment that its author deletes. The next refresh ends that view.
    run("Store.Answers good");
    Store::Comment hers = service.comments(lineage).at(0);
    hers.properties = R"({"camera": {}})";
    ASSERT_TRUE((LocalServiceActor(hers.authorId), service.saveComment(hers)).isOk());
    awaitNotice(1);
    // Makes the other design current without showing its tab, as scripts can do.
    DocumentMgr::get()->currentDocument(other);
    page.click(".heading button");
    page.click("article .view");
    page.see("article[aria-current]");
    run("Store.Colleague uncomment Bracket");
    awaitNotice(1);
    // The view goes on until the page learns of the deletion, which the refresh brings about.
    page.click(".heading button");
    waitUntil([] { return !isRunning(L"ViewCommentCmd"); });
    newDesign(L"Unsaved");
    page.see(".state", "Save this document");
    page.expect("all('article, textarea').length", "0");
}

// A request for the list doesn't prove that somebody has read it. While the panel is hidden the
// notice must stay.
TEST_F(CommentsPanel, ShowsWhatWasWrittenWhileItWasClosed) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    write(*page, ".writing", "Half a sentence");
    run("KuCommands.HideActivityFeedCommand");
    run("Store.Colleague comment Bracket Soon");
    awaitNotice(1);
    say("Comments.getComments");
    EXPECT_EQ(notices().size(), 1u) << "although the user doesn't see the panel";
    run("KuCommands.ShowActivityFeedCommand");
    page->expect("texts('.body') + find('.writing textarea')?.value", "SoonHalf a sentence");
    EXPECT_TRUE(notices().empty());
}

// Notices go away when the page shows the comments they speak of, whichever action has loaded the
// list.
TEST_F(CommentsPanel, ANoticeStaysUntilThePanelShowsItsComment) {
    const auto page = showPanel();
    page->see(".state", "No comments yet");
    run("Store.Colleague comment Bracket First");
    EXPECT_EQ(awaitNotice(1).presentation, NotificationInfo::stickyToast);
    // The answer to the user's own post brings the whole list, including the colleague's comment,
    // so its notice is settled.
    post(*page, "Second");
    page->expect("texts('.body')", "Second|First");
    EXPECT_TRUE(notices().empty());

    // A reply shows the other comments, too, and leaves what else the user has begun to write.
    write(*page, ".writing", "Half a sentence");
    run("Store.Colleague comment Bracket Third");
    awaitNotice(1);
    // The page doesn't show the third comment yet, so the reply goes to the second one. In the
    // list that comes back, the reply stands right after it.
    page->click("article .text", "Reply");
    post(*page, "Why?", "article");
    page->expect("texts('.body') + find('.writing textarea').value",
                 "Third|Second|Why?|FirstHalf a sentence");
    EXPECT_TRUE(notices().empty());

    // The page asks for the list when the user returns to the tab.
    run("Store.Colleague comment Bracket Fourth");
    awaitNotice(1);
    run("Store.Colleague uncomment Bracket");
    waitUntil([] { return notices().back().heading == L"Robin Berg deleted a comment on Bracket v1"; });
    // The notice of the deletion replaces the one of the comment, which would lead to nothing.
    EXPECT_EQ(notices().size(), 1u) << "although nobody can read the deleted comment";
    say("Comments.getComments");
    EXPECT_TRUE(notices().empty());
}

// The heading must name the version that was commented on, here 2, and not the opened version 1.
// If two designs have the same name, more has to be added to tell them apart.
TEST_F(CommentsPanel, ANoticeNamesTheDesignWhicheverVersionIsOpen) {
    addBody(bracket, L"Rib", 2);
    save(bracket);
    activate(open(Store::versionId(lineage, 1)));
    waitUntilFollowed();
    run("Store.Colleague comment Bracket Soon");
    EXPECT_EQ(awaitNotice(1).heading, L"Robin Berg commented on Bracket v2");

    const HString twin = ToHString(design("Twin")->lineageId());
    Store::Folder spares;
    ASSERT_TRUE(service.createFolder(home, "Spares", spares).isOk());
    ASSERT_TRUE(service.moveItem(twin, spares.id).isOk());
    ASSERT_TRUE(service.renameItem(twin, "Bracket").isOk());
    // The tab shows the second design, so its new name tells when the program has learned of the
    // move and the renaming.
    waitUntil([] { return shown()->documentName() == L"Bracket"; });
    run("Store.Colleague comment Bracket Soon");
    EXPECT_THAT(awaitNotice(2).heading, testing::StartsWith(L"Robin Berg commented on Bracket \u2013 "));
}

// The file is drawn again with twice the size after the user has chosen it. The stored picture
// must still be 8 pixels wide, as it was in the preview.
TEST_F(CommentsPanel, APictureIsPostedAsItsPreviewHasShownIt) {
    const auto picture = (Tests::newFolder() / "Sketch.png").string();
    const auto draw = [&](int size) { QImage(size, size, QImage::Format_RGB32).save(picture.c_str()); };
    draw(8);
    // Answers the file dialog, so it is queued before the message that opens it.
    ScriptedAnswers::get()->add(ToIString(picture));
    const JSONNode chosen(say("Comments.chooseImage")), comment;
    draw(16);
    comment["comment"] = "x";
    comment["localFilePath"] = chosen["localFilePath"];
    say("Comments.postImage", comment.stringify());
    waitUntil([&] { return !service.comments(lineage).empty(); });
    const JSONNode kept(service.comments(lineage)[0].properties);
    HString file;
    ASSERT_TRUE(ossServiceFactory({})->downloadFile(kept["image"]["originalUrn"].asHString(), file));
    EXPECT_EQ(QImage(file.c_str()).width(), 8);
}

// Sends incomplete or wrong messages straight to the panel. Only the one with a sound text may be
// stored, and then without the parts that are not usable.
TEST_F(CommentsPanel, MessagesThatLackSomethingPostNothing) {
    const auto text = Tests::newFolder() / "secret.png";
    ASSERT_TRUE(FileUtil::writeFile(text, "no picture").isOk());
    // Message, arguments and answer. "-" stands for a refused message, and an empty answer for one
    // that was accepted although nothing comes of it.
    const std::tuple<HString, HString, HString> cases[] = {
        {"Comments", "{}", "-"},
        {"Comments.unknown", "{}", ""},
        {"playTextScript", "Application.Exit", "-"},
        {"Comments.postText", "{}", ""},
        {"Comments.postText", R"({"comment": "x", "lineageUri": "urn:other"})", ""},
        {"Comments.postImage", R"({"comment": "x", "localFilePath": "/none"})",
         R"({"local file path error ":"/none"})"},
        {"Comments.postText", R"({"comment": "x", "externalEntityId": "1", "shape": "another"})", ""},
        {"Comments.replyText", R"({"comment": "x"})", "-"},
        {"Comments.getWorkspaceAndVersion", R"({"id": "none"})", "-"}};
    for (const auto& [message, arguments, answer] : cases)
        EXPECT_EQ(say(message, arguments), answer) << message << arguments;
    say("Comments.postImage", R"({"comment": "x", "localFilePath": ")" + text.string() + "\"}");
    say("Comments.postText",
        R"({"comment": "sound", "externalEntityId": "1", "associatedPointOffset": [1, 2]})");
    waitUntil([&] { return !service.comments(lineage).empty(); });
    // Lets the background jobs finish before counting, so that a comment which was wrongly posted
    // by one of the other messages would be seen.
    ThreadPool::stopSharedThreadPool();
    ASSERT_EQ(service.comments(lineage).size(), 1u);
    const JSONNode kept(service.comments(lineage)[0].properties);
    // A point needs three numbers and this one had two, so the comment is stored without a link.
    EXPECT_FALSE(kept.exists("links"));

    const auto pictures = ossServiceFactory({});
    HString file;
    run("Comments.ClearOssCache");
    for (const char* key : {"", "urn:x/", "..", "missing.png"})
        EXPECT_FALSE(pictures->downloadFile(key, file)) << key;
    // Downloads that failed must leave nothing behind in the local store, not even an empty file.
    EXPECT_TRUE(std::filesystem::is_empty(run("Comments.OssCacheLocation")));
    ASSERT_TRUE(pictures->downloadFile(kept["image"]["originalUrn"].asHString(), file));
    EXPECT_THAT(imageDataUrl(file), testing::StartsWith("data:image/png;base64,iVBOR"));
    say("Comments.deleteComment", R"({"lineageUri": "", "id": ")" + service.comments(lineage)[0].id + "\"}");
    waitUntil([&] { return service.comments(lineage).empty(); });
    ThreadPool::stopSharedThreadPool();
    // Deleting the comment has removed its picture as well, and the copy that was downloaded above
    // must not be handed out in its place.
    EXPECT_FALSE(pictures->downloadFile(kept["image"]["originalUrn"].asHString(), file));

    closeAll();
    EXPECT_EQ(say("Comments.refresh"), "-");
    EXPECT_EQ(JSONNode(say("Comments.getVersion"))["commentVersion"].asInt(), 2);
}

// Checks the adapter between comments and program without the page: the camera must survive being
// read and set again, and the calls must cope with having no design.
TEST_F(CommentsPanel, TheViewAndTheIdsComeBackAsTheyWere) {
    CommentsUIAdapter adapter;
    lookDownOn(1, 1);
    camera().toggleProjection(Scene::EProjection::perspective);
    const Scene::CameraParameters before = camera().parameters();
    Comments::CameraInfo info = *adapter.getActiveCamera();
    // Moves the view away, so that the comparison below can't pass without the camera having been
    // set.
    lookDownOn(7, 7);
    adapter.setActiveCamera(info);
    EXPECT_EQ(camera().projection(), before.projection);
    EXPECT_NEAR(camera().extentsWidth(), before.extentsWidth, 1e-9);
    EXPECT_LT(camera().position().distanceTo(before.position), 1e-9);

    // This view is much wider than the canvas. All of it must be visible.
    info.projection = Comments::CameraProjectionType::orthographic;
    info.extentsHeight = 100;
    info.aspectRatio = 50;
    adapter.setActiveCamera(info);
    const auto wide = adapter.getActiveCamera();
    // 100 high with a ratio of 50 is 5000 wide. The canvas has another shape, so the height may
    // grow, but the width has to be kept in full.
    EXPECT_NEAR(wide->extentsHeight * wide->aspectRatio, 5000, 1e-6);
    // With the eye at the target there is no direction to look in. Such a camera must be ignored,
    // and the view stays as it was.
    info.eye = info.target;
    adapter.setActiveCamera(info);
    EXPECT_EQ(adapter.getActiveCamera()->eye, wide->eye);

    const ObjectPath block(root(bracket)->bodies().at(0));
    SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(block)});
    EXPECT_EQ(run("Comments.testExternalId"), block.toString() + "\n\n");
    EXPECT_EQ(run("Comments.testQvwViewable"), "retrieve Viewable ID succeeded");
    EXPECT_EQ(run("Comments.SwitchVersion"), "switch from version 2 to version 1");
    closeAll();
    // Without an open design there is no camera, and the adapter has to return nothing instead of
    // failing.
    EXPECT_FALSE(adapter.getActiveCamera());
    for (const char* line : {"Comments.screenShot", "Comments.testExternalId", "Comments.testQvwViewable"})
        EXPECT_EQ(attempt(line).code, 1) << line;
    EXPECT_EQ(run("Comments.SwitchVersion"), "switch from version 1 to version 2");
}

}  // namespace
