/*
 * Exercises the native side of the dashboard: a test sends a page message, runs a text command,
 * drops data or signs out, then reads the effect from the service, the notices, the message boxes
 * or the open documents. All tests but the first two run in the PanelSession fixture, which
 * provides a project, a design called bracket and a sample. Much of the work finishes later than
 * the call that starts it, so a test acts first and then waits with waitUntil for the expected
 * state. Where something must not happen there is no state to wait for; such tests let a fixed
 * time pass, through waitFor with a condition that never holds, and check afterwards.
 */
#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/DefaultMaterial.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/PushNotifications.h"
#include "Tests/UI/Commands/Dashboard/PanelSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Commands/Dashboard/DashboardController.h"
#include "UI/Commands/Dashboard/DashboardDrag.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Dashboard/FileBrowserCommand.h"

#include <QtCore/QBuffer>
#include <QtCore/QMimeData>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>

using namespace Ks;
using namespace Ku;
using namespace Ku::Commands;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Tests::run;
using Tests::waitUntil;
using Dashboard = Tests::PanelSession;

TEST(DashboardTexts, TheTableHasEachTextOnceInBothWordings) {
    // Asks for the strings again on each call, so that a check after a settings change sees the
    // new wording and not an earlier copy.
    const auto table = [] { return JSONNode(DashboardUtils::getDashboardLocalizeStrings())["table"]; };
    EXPECT_EQ(table().size(), 578u);
    EXPECT_EQ(table()["Document Details"].asHString(), "Details");
    EXPECT_EQ(table()["Folder %1% already exists."].asHString(), "Folder %1% already exists.");
    EXPECT_THAT(table()["Activity Feed Offline"].asHString(),
                testing::StartsWith("Veltra is in offline mode"));

    // The keys stay in the old wording and just the values change: "Create Milestone" now yields
    // "Create Version", with "你好-" in front from the debug mode. An unchanged size of 578 shows
    // that neither switch adds or drops a text.
    Utility::isVersionRebrandingEnabled.set(true);
    run(L"Dashboard.DebugLocalization 1");
    EXPECT_EQ(table().size(), 578u);
    EXPECT_EQ(table()["Create Milestone"].asHString(), "你好-Create Version");
    run(L"Dashboard.DebugLocalization 0");
    // Takes back the rebranding override; otherwise it would still hold in the tests that run
    // after this one.
    Settings::get()->removeOverrides();
}

TEST(DashboardProjects, TheFolderIsTheFirstThatIsNamed) {
    // Each pair is a JSON text and the folder expected from it. The order of precedence is "fd",
    // then "fd" of "rootFolder", then "folderId". In the second case "fd" is the number 1 and not
    // a text, so it is passed over and "b" wins over "c". Text that isn't JSON must leave the
    // folder as it was.
    for (const auto& [json, wanted] :
         std::map<IString, HString>{{LR"({"fd": "a", "rootFolder": {"fd": "b"}})", "a"},
                                    {LR"({"fd": 1, "rootFolder": {"fd": "b"}, "folderId": "c"})", "b"},
                                    {LR"({"folderId": "c"})", "c"},
                                    {L"broken", "before"}}) {
        // A start value that no valid case yields tells an untouched result from one that was
        // emptied.
        HString folder = "before";
        IString project;
        DashboardUtils::getFolderIdFromProject(json, folder, project);
        EXPECT_EQ(folder, wanted);
    }
}

TEST_F(Dashboard, AnswersAboutHubUserAndScripts) {
    const auto hub = service.hub(project.hubId);
    EXPECT_EQ(JSONNode(say("currentUserHubInfo"))["hubName"].asHString(), hub->name);
    // The hub request now gets an answer that can't be used. The panel must still get valid JSON,
    // an empty object, since the page parses whatever it receives.
    run(L"Store.Answers nonsense 0 hubs");
    EXPECT_EQ(say("currentUserHubInfo"), "{}");

    // Two commands separated by a semicolon; the flag of the second one shows that the script
    // didn't end after the first.
    say("playTextScript", "Service.Flag first yes;Service.Flag played yes;");
    EXPECT_EQ(FlagsManager::get()->text("played"), "yes");
    // The address and the subject come from the page and must not add mail headers. The "?" in the
    // address becomes %3F, so "cc=x" stays part of the address, and the line break in the subject
    // is dropped, so "Bcc: y" remains plain subject text.
    say("sendEmail", R"({"To": "a@b.c?cc=x", "Subject": "Maß &\r\nBcc: y"})");
    EXPECT_THAT(opened, ElementsAre("mailto:a@b.c%3Fcc%3Dx?subject=Ma%C3%9F%20%26Bcc%3A%20y"));

    ASSERT_TRUE(service.saveUser({service.localUserId(), "Kim", "Lund", "kim@varn.local"}).isOk());
    const ToolbarItem* const item = ToolbarManager::get()->QATRight()->item(L"UserDisplayNameCommand");
    // The button shows the initials, K and L for Kim Lund, and the full name as its tooltip. The
    // saved user reaches the toolbar later, hence the wait.
    waitUntil([&] { return item->text() == L"KL"; });
    EXPECT_EQ(item->toolTip(), L"Kim Lund");

    // Fetches the picture anew each time, because it depends on the theme. Going back to the first
    // theme must give exactly the first picture again.
    const auto picture = [] { return ToolbarManager::get()->QATRight()->avatarImage(); };
    const IString light = picture();
    auto& theme = BootstrapOptionGroup::get()->theme;
    theme(L"loomis-dark-gray");
    EXPECT_NE(picture(), light);
    theme.reset();
    EXPECT_EQ(picture(), light);
}

TEST_F(Dashboard, ASaveThatCannotBeDoneSaysWhy) {
    EXPECT_FALSE(DashboardUtils::SaveCurrentDocument("Lid", project.rootFolderId));
    expectBox(L"Open the design");
    newDesign(L"Lid");
    // "gone" is not the ID of a folder in the service, so the save must fail although a design is
    // open now.
    EXPECT_FALSE(DashboardUtils::SaveCurrentDocumentAs("Lid", "", "gone"));
    expectBox(L"no longer exists");

    const auto samples = service.items(sample.folderId);
    // Looks for a sample whose tip version refers to other designs. The assertion below must come
    // before the iterator is used, since without such a sample it would be the end of the list.
    const auto assembly = std::ranges::find_if(
        samples, [&](const auto& item) { return !service.references(item.tipVersionId()).empty(); });
    ASSERT_NE(assembly, samples.end());
    open(assembly->id);
    EXPECT_FALSE(DashboardUtils::SaveCurrentDocumentAs("Lid", "", project.rootFolderId));
    EXPECT_FALSE(notices(L"cyclonsave_nosavectx").empty())
        << "a notice must say that this sample can only be copied";
}

TEST_F(Dashboard, ANewItemOfAnOvertakenDesignIsSavedWithoutAQuestion) {
    Document* const design = open(bracket);
    // The colleague's save makes a newer version in the service, so the open design is no longer
    // at the tip. Saving it under a new name can't overwrite that version, so no box may ask about
    // it, and afterwards the design is the tip of its own new item.
    run(L"Store.Colleague save \"Bracket <i>\"");
    waitUntil([&] { return !design->isCloudTipVersion(); });
    EXPECT_TRUE(DashboardUtils::SaveCurrentDocumentAs("Lever", "", project.rootFolderId));
    EXPECT_TRUE(design->isCloudTipVersion());
    EXPECT_EQ(boxes, L"");
}

TEST_F(Dashboard, WhatThePanelSavesIsSavedAgainByARecording) {
    const auto file = Tests::newFolder() / "steps.txt";
    auto* const transcripts = TranscriptMgr::get();
    newDesign(L"Untitled");
    ASSERT_TRUE(transcripts->startRecording(file).isOk());
    EXPECT_TRUE(DashboardUtils::SaveCurrentDocument("Lid", project.rootFolderId));
    EXPECT_TRUE(DashboardUtils::SaveCurrentDocumentAs("Lid 2", "", project.rootFolderId));
    ASSERT_TRUE(transcripts->endRecording().isOk());
    shown()->close();
    // Looks the item up again on each call, so the same function serves for waiting after the
    // recording and for the check after the replay.
    const auto saved = [&](const char* name) {
        return service.itemByName(project.rootFolderId, name, "v3d");
    };
    // Both names must be free before the replay, or its saves would meet the items of the
    // recording. Each item is awaited first, because its ID is read from the result of the lookup.
    for (const char* name : {"Lid", "Lid 2"}) {
        waitUntil([&] { return saved(name).has_value(); });
        EXPECT_TRUE(service.trashItem(saved(name)->id).isOk());
    }

    newDesign(L"Untitled");
    Status status;
    transcripts->replay(file, status);
    // On a failure the transcript itself is printed, as the status alone doesn't show which steps
    // were recorded.
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString()) << *FileUtil::readTextFile(file);
    EXPECT_TRUE(saved("Lid") && saved("Lid 2"));
    // The second save was a Save As, so the design left open carries the second name.
    EXPECT_EQ(shown()->documentName(), L"Lid 2");
}

TEST_F(Dashboard, ANoticeOfThePageShowsItsTextOnAClick) {
    say("displayNotification", R"({"title": "<b>T", "description": "<img src=x>"})");
    // Markup from the page must appear as text: "<b>T" turns into "&lt;b&gt;T". The description
    // isn't part of the notice and comes up, escaped in the same way, when the notice is
    // activated.
    EXPECT_THAT(notices(L"wideCopy:"), ElementsAre(L"&lt;b&gt;T"));
    NotificationStore::get()->activate(NotificationStore::get()->getNotifications().back().id);
    expectBox(L"&lt;img src=x&gt;");
}

TEST_F(Dashboard, ADropInsertsTheDesignOrSaysWhyNot) {
    // Simulates a drop and returns whether it was accepted. The source is the object the drag
    // began at; null stands for a drag from another program. Acceptance doesn't mean that the
    // design is inserted already, which is why the callers wait for the link or the instance.
    const auto drop = [&](const HString& payload, const QObject* source) {
        QMimeData data;
        data.setData(DashboardDragDropEventSite::mimeType, QByteArray::fromStdString(payload));
        DragDropEvent event(source, &data);
        DashboardDragDropEventSite::get()->drop(event);
        return event.permitted;
    };
    const HString payload = R"({"extUrn": ")" + bracket + "\"}";
    open(sample.id);
    EXPECT_TRUE(drop(payload, qApp))
        << "the drop must be accepted: the command reports later why it can't insert the design";
    expectBox(L"is a sample");

    Document* const design = newDesign(L"Housing");
    EXPECT_FALSE(drop(payload, nullptr)) << "data from another program must be refused";
    // A payload without "extUrn" names no design, so it is refused even though it comes from this
    // program.
    EXPECT_FALSE(drop("{}", qApp));
    EXPECT_TRUE(drop(payload, qApp));
    waitUntil([&] { return design->linkMgr()->numLinks() == 1; });

    const auto instances = [&] {
        return query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter())
            ->rootComponent()
            ->instances();
    };
    // Holds the first instance itself, so that its position can be read after a second instance
    // has joined the list.
    const StrongRef<Comp::ComponentInstance> first(instances().front());
    SessionMgr::get()->activeAssetSession()->selectionManager()->selectionSet()->set(
        {LogicalSelection::make(ObjectPath(first.get()))});
    run(L"Commands.Start MoveCommand");
    // The movement stays open, uncommitted, while the next design is dropped. Lengths are held in
    // centimetres, so the 50 mm entered here read as 5 further down.
    run(L"Commands.SetInput MoveY \"50 mm\"");
    EXPECT_TRUE(drop(payload, qApp));
    waitUntil([&] { return instances().size() == 2; });
    EXPECT_DOUBLE_EQ(first->transform().origin().y, 5) << "the drop must not undo the running movement";

    // One drop can carry several payloads, one on each line.
    EXPECT_TRUE(drop(payload + "\n" + payload, qApp));
    // Runs the waiting tasks one by one and stops at the first that changes the count. Finding 4
    // instances then means that a single task inserted both designs; with separate tasks the loop
    // would stop at 3.
    while (instances().size() == 2 && Application::get()->tasks()->executeOne()) {
    }
    EXPECT_EQ(instances().size(), 4u) << "Undo could take back the first of them before the second one comes";

    // A design that was saved offline exists only on this computer.
    goOnline(false);
    const Document* const lid = newDesign(L"Lid");
    ASSERT_TRUE(DashboardUtils::SaveCurrentDocument("Lid", project.rootFolderId));
    // The payload is built from the lineage ID that the design has on this computer, and the drop
    // must find the design without the service.
    const auto saved = DashboardDragDropEventSite::payloadOf(ToHString(lid->lineageId()));
    Document* const box = newDesign(L"Box");
    EXPECT_TRUE(drop(saved.stringify(), qApp));
    waitUntil([&] { return box->linkMgr()->numLinks() == 1; });

    QBuffer png;
    // A picture of 300 by 150 is scaled to 100 by 50, which keeps the ratio of 2 to 1.
    QImage(300, 150, QImage::Format_RGB32).save(&png, "PNG");
    EXPECT_EQ(DashboardDragDropEventSite::picture(png.data().toBase64()).size(), QSize(100, 50));
}

TEST_F(Dashboard, InvitationsAndUpgradesAreAnnouncedOnce) {
    run(L"Store.Colleague invite");
    waitUntil([] { return !notices(L"HUB-INVITATION-").empty(); });
    EXPECT_THAT(notices(L"HUB-INVITATION-"),
                ElementsAre(L"You’ve been invited to Berg Design hub by robin.berg@varn.local."));
    run(L"Service.Upgrade scheduled");
    run(L"Service.Upgrade completed");
    EXPECT_THAT(notices(L"MULTIPROJECT-"),
                ElementsAre(L"Upgrades to project types", L"All projects upgraded."));
    // After the upgrade is complete the hub needs no further watching, so no subscription to it
    // may remain.
    EXPECT_FALSE(PushNotificationManager::get()->isSubscribed(Push::hubSubject + project.hubId));

    // With the list empty, a repeated announcement would be visible at once. Going offline and
    // online and reporting the upgrade again are the occasions at which one could be repeated.
    NotificationStore::get()->clearNotifications();
    goOnline(false);
    goOnline(true);
    run(L"Service.Upgrade completed");
    waitFor([] { return false; }, 300);
    EXPECT_THAT(notices(L"HUB-INVITATION-"), testing::IsEmpty());
    EXPECT_THAT(notices(L"MULTIPROJECT-"), testing::IsEmpty());
}

TEST_F(Dashboard, WhatHappenedOfflineIsCaughtUpWith) {
    Document* const design = open(bracket);
    EXPECT_TRUE(PushNotificationManager::get()->isSubscribed(bracket));
    // Materials that earlier tests have offered are downloaded first.
    waitUntil([] { return run(L"Service.Materials").ends_with(" 0 waiting"); });
    // Skips the four characters of "on: "; the conversion then stops at the first character after
    // the number. From "on: 3 downloaded, 0 waiting" it takes 3. Counting from this value keeps
    // the test independent of the materials of earlier tests.
    const int before = std::stoi(run(L"Service.Materials").substr(4));
    goOnline(false);
    EXPECT_EQ(run(L"Service.Materials 2 /default"),
              "off: " + std::to_string(before) + " downloaded, 2 waiting");
    run(L"Store.Colleague invite");
    run(L"Store.Colleague rename \"Bracket <i>\" Lever");
    // Gives the two changes time to arrive by mistake; while offline, the design must keep its old
    // name.
    waitFor([] { return false; }, 200);
    EXPECT_EQ(design->documentName(), L"Bracket <i>");

    goOnline(true);
    say("isDesignsForFolderUpdated", project.rootFolderId);
    waitUntil([&] { return design->documentName() == L"Lever" && !notices(L"HUB-INVITATION-").empty(); });
    // An invitation found on the way back online is announced without the name of the sender,
    // unlike the one that arrives while online.
    EXPECT_THAT(notices(L"HUB-INVITATION-"), ElementsAre(L"You’ve been invited to Berg Design hub."));
    waitUntil([&] {
        return run(L"Service.Materials") == "on: " + std::to_string(before + 2) + " downloaded, 0 waiting";
    });
    EXPECT_FALSE(DefaultMaterialOptionGroup::get()->isDownloadingDefaultMaterial());
    // The subscription to a design lasts as long as the design is open.
    design->close();
    EXPECT_FALSE(PushNotificationManager::get()->isSubscribed(bracket));
}

TEST_F(Dashboard, ASignOutOpensNoRefusedDesign) {
    Document* const design = open(bracket);
    const IString path = design->path();
    design->close();
    // Without automatic answers the dialog really opens and waits for the user. Its own event loop
    // is then what lets the timer below fire.
    ScriptedAnswers::get()->automated(false);
    bool signedOut = false;
    QTimer::singleShot(500, [&] {
        EXPECT_TRUE(QApplication::activeModalWidget());
        signedOut = CloudSessionManager::get()->logOut(false);
    });
    // Returns when the dialog is gone, which here is the work of the sign-out. So the flag can be
    // checked directly afterwards.
    CloudBrowser::Aggregator::get()->getUIHelperInterface()->showUploadPermissionDeniedDialog(
        {L"Bracket", L"Gearbox", ToIString(project.id), path});
    ScriptedAnswers::get()->automated(true);
    EXPECT_TRUE(signedOut);
    // If the closed dialog counted as a wish to open the design, the path passed to it would be
    // opened in this time.
    waitFor([] { return false; }, 500);
    EXPECT_EQ(documents->documents(), 0);
}

TEST_F(Dashboard, DownloadsGoOnInTheNextSessionWithThePanelClosed) {
    DownloadManager::get()->cache(project.id);
    // Pausing right after the request leaves it in the list without a download, so the sign-out
    // meets work that hasn't begun.
    DownloadManager::get()->pause();
    waitFor([] { return false; }, 200);
    EXPECT_FALSE(isCached(bracket));
    ASSERT_TRUE(CloudSessionManager::get()->logOut(false));
    ASSERT_TRUE(CloudSessionManager::get()->startSessionUntilHubReady());
    waitUntil([&] { return isCached(bracket); });
    // No browser exists, so the download went on without any help from the page.
    EXPECT_FALSE(panel.browser());
}

TEST_F(Dashboard, DownloadsOutlastASignOutInTheirMiddle) {
    const HString washer = add("Washer", "v3d", service.content(sample.tipVersionId()));
    // Records that the preparation of the downloads has ended, the point from which a sign-out
    // falls in their middle.
    struct Listener : DownloadEventSite {
        void downloadPreprocessorComplete(DownloadPreprocessorCompleteEvent&) override { hasBegun = true; }
        bool hasBegun = false;
    } listener;
    DownloadEventSource::get()->subscribe(&listener);
    // Delays the downloads so that they can't be complete before the sign-out below. Normal
    // answers return while nobody is signed in, and both designs must then arrive in the next
    // session.
    run(L"Store.Answers slow 500 download");
    DownloadManager::get()->cache(project.id);
    waitUntil([&] { return listener.hasBegun; });
    ASSERT_TRUE(CloudSessionManager::get()->logOut(false));
    run(L"Store.Answers good");
    waitFor([] { return false; }, 1000);
    ASSERT_TRUE(CloudSessionManager::get()->startSessionUntilHubReady());
    waitUntil([&] { return isCached(bracket) && isCached(washer); });
}

TEST_F(Dashboard, ADownloadThatCouldNotBeginIsNotLostToTheNextOne) {
    const HString washer = add("Washer", "v3d", service.content(sample.tipVersionId()));
    run(L"Store.Answers 503 0 downloads");
    DownloadManager::get()->cache(bracket);
    waitFor([] { return false; }, 500);
    EXPECT_FALSE(isCached(bracket));
    run(L"Store.Answers good");
    // Asks for the washer alone. The bracket must come along because its earlier request, which
    // met a 503 answer, is still kept.
    DownloadManager::get()->cache(washer);
    waitUntil([&] { return isCached(bracket) && isCached(washer); });
}

TEST_F(Dashboard, AnUpdateKeepsTheProgramOfflineAndSaysSo) {
    run(L"Service.Release 99.0.0");
    expectBox(L"is releasing an update");
    run(L"Commands.Start WorkOfflineCommand");
    expectBox(L"released an update while you were offline");
    // This task goes online only if the program is neither online nor offline yet.
    DataPanel::startSwitchToOnlineIfAvailable();
    // Waits for the queued task to have run; before that, being offline would prove nothing.
    waitUntil([] { return !DataPanel::isSwitchToOnlineQueued(); });
    EXPECT_FALSE(OnlineStatusController::get()->isOnline());
}

TEST_F(Dashboard, ACommandThatHasNothingToWorkOnSaysSo) {
    for (const wchar_t* const id : {L"CopyDocumentsCommand", L"MoveDocumentsCommand", L"FindInBrowser",
                                    L"ViewComponentInDataPanelCommand", L"CyclonFileBrowserCommand",
                                    L"CyclonLaunchStandaloneBrowser", L"CyclonOpenDetailsCommand"}) {
        // Called directly for the result: the failure is expected, and both its code and its
        // message are checked. Failing without a message would leave the user without a reason.
        const auto result = TextCommandMgr::get()->executeCommand(IString(L"Commands.Start ") + id);
        EXPECT_EQ(result.code, 1) << ToHString(id);
        EXPECT_FALSE(result.message.empty()) << ToHString(id);
    }
}

TEST_F(Dashboard, TheDetailsPageShowsOnlyWhatTheUserMaySee) {
    Document* const design = open(bracket);
    run(L"Commands.Start CyclonOpenDetailsCommand");
    ASSERT_EQ(opened.size(), 1u);
    // Requests the page that the command opened, without the query part of its address but as the
    // signed-in user. So the answer depends on the role this user has at that moment.
    const auto fetch = [&] {
        HTTPRequest request;
        request.setURL(opened[0].substr(0, opened[0].find('?')));
        request.setAuthType(HTTPRequest::AuthType::user);
        return HTTPClient().Execute(request);
    };
    EXPECT_THAT(fetch().getData(), AllOf(HasSubstr("<h1>Bracket &lt;i&gt;</h1>"), Not(HasSubstr("<b>"))));

    change(design);
    EXPECT_THAT(
        ToHString(TextCommandMgr::get()->executeCommand(L"Commands.Start CyclonOpenDetailsCommand").message),
        HasSubstr("Please save this file"));
    EXPECT_EQ(opened.size(), 1u) << "the details can't be shown while the design has unsaved changes";
    run(L"Store.Colleague role \"Bracket <i>\" none");
    // A user without a role gets the same answer as for a page that doesn't exist.
    EXPECT_EQ(fetch().getCode(), 404);

    // A local file must not be opened through this command. The web address after it is accepted,
    // with its space encoded as %20.
    EXPECT_EQ(TextCommandMgr::get()->executeCommand(L"Dashboard.Chrome file:///etc/passwd").code, 1);
    run(L"Dashboard.Chrome \"https://example.org/a b\"");
    EXPECT_EQ(opened.back(), "https://example.org/a%20b");
}

TEST_F(Dashboard, ChosenFilesAreDescribedForThePage) {
    const auto folder = Tests::newFolder();
    // Two files share the stem "Gear", so choosing the assembly can bring in the project file
    // beside it. "Part.PRT.3" has a version number after its ending, and the suffix reported must
    // keep both, "PRT.3".
    for (const char* name : {"Gear.ZAM", "Gear.zpj", "Part.PRT.3"})
        FileUtil::writeFile(folder / name, "12345");
    const auto choose = [&](const wchar_t* operation, const char* name) {
        ScriptedAnswers::get()->add(ToIString((folder / name).string()));
        return chooseLocalFiles(operation, L"*");
    };
    const JSONNode part = choose(L"single", "Part.PRT.3");
    EXPECT_EQ(Base64::fromBase64(part["korvane"]["suffix"].asHString()), "PRT.3");
    EXPECT_EQ(part["size"].asInt(), 5);
    // The chosen file comes first in the list and the project file that belongs to it second.
    EXPECT_EQ(Base64::fromBase64(choose(L"assembly", "Gear.ZAM")[1]["name"].asHString()), "Gear.zpj");
    // The names of the operations are case-sensitive: "Single" is unknown and yields an empty
    // answer.
    EXPECT_EQ(choose(L"Single", "Gear.ZAM").size(), 0u);
}

TEST_F(Dashboard, ANewNameUndoesNothingThatAnUploadWritesMeanwhile) {
    const auto path = toPath(open(bracket)->path());
    constexpr int versions = 300;
    // Raises the version number on a second thread while the main thread renames the same file. A
    // rename that wrote back a whole record read earlier would undo some of these steps.
    std::thread upload([&] {
        for (int i = 0; i < versions; ++i)
            store.change(path, [](auto& file) { ++file.versionNumber; });
    });
    for (int i = 0; i < 50; ++i)
        run(L"Commands.Start CyclonRefreshRenamedItemCommand extUrn string::" + ToIString(bracket) +
            L" name string::Lever");
    upload.join();
    // The file starts at version 1, so 300 steps must end at 301; one lost step would give 300.
    // The thread is joined before this, so nothing is written any more.
    EXPECT_EQ(store.fileByPath(path)->versionNumber, versions + 1);
    EXPECT_EQ(store.fileByPath(path)->name, L"Lever");
}

TEST_F(Dashboard, APageKeepsItsOneTabUntilItsBrowserGoes) {
    struct Gallery : DashboardController {
        // Sets the browser before launching, since the tab is created in it. Returns the ID of the
        // tab, or 0 without a browser.
        std::uint64_t show(MultiTabBrowser* in) {
            const WebBrowserSettings settings(UniqueString::find("Gallery"));
            browser(in);
            return launchTab(&settings, MainDashboardController::mainDashboardOfflineUrl(), L"Gallery");
        }
    } gallery;
    EXPECT_EQ(gallery.show(nullptr), 0u);
    auto browser = std::make_unique<MultiTabBrowser>();
    const auto tab = gallery.show(browser.get());
    EXPECT_EQ(gallery.show(browser.get()), tab);
    EXPECT_EQ(std::ranges::count(tabs(), L"Gallery"), 1);
    // The controller outlives its browser here. It must notice that and report nothing as loaded,
    // active or scriptable.
    browser.reset();
    EXPECT_FALSE(gallery.isLoaded() || gallery.isActive() || gallery.jsObject());
}
