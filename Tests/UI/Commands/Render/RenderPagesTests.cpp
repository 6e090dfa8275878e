/*
 * Drives the render settings, gallery and viewer pages in their embedded browsers and checks what
 * arrives in the render list, on disk and in the test service. A test finds a page by the end of
 * its URL, waits until it has loaded and then works on its elements through a PageDriver. Where
 * the settings page doesn't matter, request hands a job directly to the page's message handler.
 * Pictures get different sizes, so that a width or height read from a page tells which rendering
 * is displayed.
 */
#include "Platform/Base/Http.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Scene/BatchRender/RenderService.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/Support/RenderJobs.h"
#include "Tests/UI/Commands/Dashboard/PanelSession.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"

using namespace Ks;
using namespace Ku;
using namespace Tests;

namespace {

// The helpers look a browser up on each call and keep no pointer, because pages open and close
// during a test. A null result from browserOf therefore means that the page is closed, and the
// tests wait for that.
class RenderPages : public PanelSession {
protected:
    // Compares only the end of the URL, so the location of the pages doesn't matter. A query or
    // fragment after the file name would prevent a match. With several matches, the first browser
    // wins.
    static WebBrowser* browserOf(const IString& page) {
        const auto found = std::ranges::find_if(WebBrowser::all(), [&](const WebBrowser* browser) {
            return browser->currentUrl().ends_with(page);
        });
        return found != WebBrowser::all().end() ? *found : nullptr;
    }
    // Existence alone isn't enough, since scripts need the loaded document. The first condition
    // also protects the second one from a null pointer while the browser doesn't exist yet.
    static WebBrowser* opened(const IString& page) {
        waitUntil([&] { return browserOf(page) && browserOf(page)->loaded(); });
        return browserOf(page);
    }
    // Setting a value by script fires no event, so the input event is sent by hand to let the
    // page's listeners notice the change. It bubbles to reach listeners on parent elements too.
    // Name and value are pasted between single quotes without escaping, so they must not contain
    // quotes or backslashes.
    static void fill(const PageDriver& page, const std::string& name, const std::string& value) {
        page.expect("((e) => (e.value = '" + value +
                    "', e.dispatchEvent(new Event('input', {bubbles: true}))))(find('[name=" + name + "]'))");
    }
    /// Sends a message of the settings page and returns the answer.
    static HString request(const HString& member, const HString& payload) {
        JavaScriptObject page(UniqueString::find("NimboRenderCommandJsObjectIdentifier", true));
        HString answer;
        // The payload goes in as raw JSON: getDesignContext with false becomes
        // {"getDesignContext":false}, and a string would have to bring its own quotes. The
        // expectation only covers that the message was handled. A refusal, such as "Legacy", comes
        // back in the answer.
        EXPECT_TRUE(IJavaScriptHandler::dispatch(&page, "RaasRequest", "{\"" + member + "\":" + payload + "}",
                                                 answer));
        return answer;
    }
};

// Follows one design through three renderings: 8 x 8 sent directly, 48 x 32 rendered locally from
// the settings page, and 48 x 32 from the cloud. The later steps depend on this order, because the
// gallery lists the newest first and the viewer moves on to the next picture after a deletion.
TEST_F(RenderPages, ADesignIsRenderedHereAndInTheCloudLookedAtSavedAndDeleted) {
    Document* const design = open(bracket);
    SessionMgr::get()->activeAssetSession()->activateEnvironment(
        EnvironmentDefinitionMgr::get()->find(L"VeltraRenderEnvironment"));
    opened(L"Gallery.html");
    const JSONNode oldest = renderJob(8, 8);
    oldest["Scenes"][0]["SceneInfo"]["SourceDesignInfo"]["DesignId"] = bracket;
    EXPECT_EQ(request("doLocalRender", oldest.stringify()), "ok");

    // Must come before the command starts, so that the page opens with the local renderer
    // selected.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    run(L"Commands.Start NimboRenderCommand");
    {
        const PageDriver settings(opened(L"RenderSettings.html"));
        settings.expect("find('[name=renderer]:checked').value", "local");
        // The renderer changes with the connection, but the user's other settings remain.
        fill(settings, "height", "77");
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
        settings.expect("find('[name=renderer]:checked').value", "cloud");
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
        // The expected text joins both fields: "local" after going offline again, and "77", the
        // height typed before the connection changed twice.
        settings.expect("find('[name=renderer]:checked').value + find('[name=height]').value", "local77");
        fill(settings, "quality", "standard");
        fill(settings, "width", "");
        settings.click("button", "Close");
        waitUntil([] { return !browserOf(L"RenderSettings.html"); });
    }
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    run(L"Commands.Start NimboRenderCommand");
    {
        const PageDriver settings(opened(L"RenderSettings.html"));
        // Closing without rendering kept the quality. The renderer wasn't kept, since it followed
        // from the missing connection, and the page is now opened online.
        settings.expect("find('[name=renderer]:checked').value + find('[name=quality]').value",
                        "cloudstandard");
        settings.expect("find('[name=width]').checkValidity()", "true");
        fill(settings, "width", "99999");
        settings.click("button", "Render");
        // 99999 is above the limit of 8192, so the page must stay open with an error. The next
        // lines correct the value on the same page.
        settings.see(".error", "from 1 to 8192");
        fill(settings, "width", "48");
        fill(settings, "height", "32");
        // Being online preselects the cloud, so the local renderer has to be chosen explicitly.
        settings.click("label", "This computer");
        settings.click("button", "Render");
        waitUntil([] { return !browserOf(L"RenderSettings.html"); });
    }
    const PageDriver gallery(opened(L"Gallery.html"));
    // Newest first: 48 from the settings page, then 8 from the direct job. A picture that hasn't
    // loaded has a natural width of 0, so this also shows that both files can be displayed.
    gallery.expect("all('.tile img').map((e) => e.naturalWidth).join()", "48,8");

    // Gives the design changes that its first stored version lacks. The cloud rendering must then
    // refer to version 2, which is checked below through StoredVersion.
    change(design);
    run(L"Commands.Start NimboRenderCommand");
    {
        const PageDriver settings(opened(L"RenderSettings.html"));
        // This time the local renderer was the user's own choice, so it's proposed again although
        // the connection is online.
        settings.expect("find('[name=width]').value + find('[name=renderer]:checked').value", "48local");
        settings.click("label", "Cloud renderer");
        fill(settings, "format", "TIFF");
        // A refused rendering must leave the page open with its settings, because the second click
        // on Render sends the same form again once the service answers normally.
        service.answers("503", 0, "render");
        settings.click("button", "Render");
        settings.see(".error", "unavailable at the moment");
        service.answers("good");
        settings.click("button", "Render");
        waitUntil([] { return !browserOf(L"RenderSettings.html"); });
    }
    gallery.expect("all('.tile img').length", "3");
    // Index 0 is the newest entry, the cloud rendering. Version 2 proves that the changed design
    // was stored before it was rendered.
    EXPECT_EQ(JSONNode(BatchRender::BatchRenderManager::get()->list(bracket))[0]["StoredVersion"].asHString(),
              Store::versionId(bracket, 2));

    run(L"Store.RenderingAddIn");
    gallery.click(".tile");
    const PageDriver viewer(opened(L"Viewer.html"));
    viewer.expect("find('img').naturalHeight", "32");
    // The design's name contains markup characters. The heading must show them as text instead of
    // turning them into an element.
    viewer.see("h2", "Bracket <i>");
    viewer.click("button", "Share");
    // The base class has a member called opened as well, which the function of this class hides,
    // so it needs the qualified name.
    waitUntil([&] { return !PanelSession::opened.empty(); });
    const auto folder = newFolder();
    FileDialogUI::get()->lastDirectory(ToIString(folder));
    // The answers are queued before the click on Save, so that they are ready when the file dialog
    // appears.
    DialogScript::get()->add(L"editName", L"cloud");
    DialogScript::get()->add(L"SaveButton", L"click");
    viewer.click("button", "Save");
    // QImage reports a width of 0 for a file that is missing or can't be read yet, so the wait
    // ends only with a readable picture.
    waitUntil([&] { return QImage(toQString((folder / "cloud.tif").string())).width() == 48; });

    viewer.click("button", "Delete");
    viewer.click("dialog button", "Delete");
    // Both remaining candidates for confusion are 48 x 32, so only the caption tells that the
    // viewer went from the deleted cloud picture to the local one.
    viewer.see(".caption", "This computer");
    gallery.expect("all('.tile').length", "2");
    ScriptedAnswers::get()->add(ToIString(folder / "here.png"));
    viewer.click("button", "Save");
    waitUntil([&] { return QImage(toQString((folder / "here.png").string())).width() == 48; });

    run(L"Commands.Start NimboRenderCommand");
    const PageDriver settings(opened(L"RenderSettings.html"));
    settings.see("button", "Render");
    // Switching to an unsaved design while the settings are open must replace the form by a
    // request to save the design.
    newDesign(L"Another");
    settings.see(".caption", "Save the design to a project");
    settings.click("button", "Close");
    waitUntil([] { return !browserOf(L"Gallery.html"); });
    viewer.click("button", "Delete");
    viewer.click("dialog button", "Delete");
    // The 48 x 32 picture is gone now, which leaves the first one with its height of 8. The viewer
    // still works after the gallery has closed.
    viewer.expect("find('img').naturalHeight", "8");
    viewer.press(Qt::Key_Escape);
    waitUntil([] { return !browserOf(L"Viewer.html"); });
}

TEST_F(RenderPages, TheNextPersonDoesNotFindTheRenderingThatWasLookedAt) {
    open(bracket);
    SessionMgr::get()->activeAssetSession()->activateEnvironment(
        EnvironmentDefinitionMgr::get()->find(L"VeltraRenderEnvironment"));
    const JSONNode job = renderJob(8, 8);
    job["Scenes"][0]["SceneInfo"]["SourceDesignInfo"]["DesignId"] = bracket;
    EXPECT_EQ(request("doLocalRender", job.stringify()), "ok");
    PageDriver(opened(L"Gallery.html")).click(".tile");
    EXPECT_TRUE(opened(L"Viewer.html"));
    CloudSessionManager::get()->logOut(false);
    // There is no wait here on purpose: the viewer must already be closed when logOut returns.
    EXPECT_FALSE(browserOf(L"Viewer.html"));
}

// Checks that the gallery leaves out pictures made by another user, and that a pending question
// about deletion doesn't pass over to another picture.
TEST_F(RenderPages, OnlyOnesOwnRenderingsAreShownAndOnlyTheOneInSightIsDeleted) {
    newDesign(L"Unsaved");
    SessionMgr::get()->activeAssetSession()->activateEnvironment(
        EnvironmentDefinitionMgr::get()->find(L"VeltraRenderEnvironment"));
    const PageDriver gallery(opened(L"Gallery.html"));
    gallery.see(".place", "No renderings");
    const auto render = [](int width) {
        const JSONNode job = renderJob(width, 8);
        job["Scenes"][0]["SceneInfo"]["SourceDesignInfo"]["DesignId"] = "";
        EXPECT_EQ(request("doLocalRender", job.stringify()), "ok");
    };
    {
        // The other user's role lasts as long as this object, so the block ends it before the next
        // two renderings are made.
        const LocalServiceActor former("former");
        render(8);
    }
    render(16);
    render(32);
    gallery.expect("all('.tile img').map((e) => e.naturalWidth).join()", "32,16");

    gallery.click(".tile");
    const PageDriver viewer(opened(L"Viewer.html"));
    viewer.expect("find('img').naturalWidth", "32");
    viewer.click("button", "Delete");
    viewer.see("dialog", "deleted for good");
    gallery.click(".tile:last-child");
    // The question was asked about the picture of width 32. After the change to the one of width
    // 16 no dialog may remain, or its button would delete a picture the user wasn't asked about.
    viewer.expect("find('img').naturalWidth + ' ' + all('dialog').length", "16 0");
}

// The changed design has to be uploaded before the cloud can render it. The test replaces the
// design during that upload and expects one notice instead of a rendering.
TEST_F(RenderPages, LeavingTheDesignDuringItsUploadIsNoStartOfACloudRendering) {
    change(open(bracket));
    run(L"Commands.Start NimboRenderCommand");
    const PageDriver settings(opened(L"RenderSettings.html"));
    settings.click("label", "Cloud renderer");
    // The settings must stay open while the user chooses the view for the picture.
    run(L"Commands.Start PanCommand");
    run(L"Commands.Start FitCommand");
    run(L"KuCommands.RestoreCameraCmd HOME");
    run(L"KuCommands.ViewCameraCmd ViewCameraOrthoCommand");
    service.answers("slow", 60000, "upload");
    QTimer leave;
    // Polls every 50 milliseconds, because the switch has to happen while the upload is running.
    // The timer stops first, so it can't fire again if creating the design processes events.
    QObject::connect(&leave, &QTimer::timeout, [&] {
        if (store.isDocumentUploading(toPath(shown()->path()))) {
            leave.stop();
            newDesign(L"Another");
        }
    });
    // Runs before the click, so that the polling is already active when the upload begins.
    leave.start(50);
    settings.click("button", "Render");
    waitUntil([] { return !browserOf(L"RenderSettings.html"); });
    EXPECT_EQ(std::ranges::count(notices(L""), L"Cloud rendering not started"), 1);
}

// Separates the open version from the latest one, then lets a job for the open version run after
// its user has signed out and the project has been renamed.
TEST_F(RenderPages, TheServiceRendersTheOpenVersionForWhoWantedIt) {
    open(bracket);
    const auto other = service.itemByName(sample.folderId, "Lamp Arm", "v3d").value_or(Store::Item());
    Store::Version newer;
    ASSERT_TRUE(
        service.addVersion({.itemId = bracket, .file = service.content(other.tipVersionId())}, newer).isOk());
    CloudService::CloudFileStore::eDownloadContentStatus outcome;
    // Puts version 2 into the local store while version 1 stays open. The design context below
    // must still name version 1.
    store.downloadLatest(bracket, outcome);
    EXPECT_EQ(store.fileByPath(toPath(shown()->path()))->versionNumber, 2);
    EXPECT_EQ(JSONNode(request("getDesignContext", "false"))["urn"].asHString(),
              Store::versionId(bracket, 1));

    Status status;
    // Read before signing out, because the id is needed for the actor and for signing in again at
    // the end.
    const HString user = service.currentUserId();
    service.signOut();
    const LocalServiceActor maker(user);
    ASSERT_TRUE(service.renameProject(project.id, "Renamed").isOk());
    const HString job = BatchRender::BatchRenderManager::get()->dispatchStored(
        Store::versionId(bracket, 1), renderJob(8, 8).stringify(), status);
    waitUntil([&] { return renderStatus(job) == "Complete"; });
    service.signIn(user);
}

// Records a cancelled and a completed capture, then replays the transcript. The replay gets no
// queued dialog answers, so the transcript itself must contain the choices.
TEST_F(RenderPages, ACaptureIntoAProjectArrivesAndIsReplayedWithoutQuestions) {
    open(bracket);
    UIBaseOptionGroup::get()->checkSaveDialogLocal_CaptureImage(false);
    const auto script = newFolder() / "capture.txt";
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    // The first button accepts the image options, the second one cancels the save dialog that
    // follows.
    DialogScript::get()->add(L"okButton", L"click");
    DialogScript::get()->add(L"CancelButton", L"click");
    EXPECT_NE(TextCommandMgr::get()->executeCommand(L"Commands.Start SaveAsImageCommand").code, 0)
        << "the dialog was cancelled, so the command must fail";
    DialogScript::get()->add(L"comboBoxSize", L"256 x 256 (1:1)");
    DialogScript::get()->add(L"okButton", L"click");
    DialogScript::get()->add(L"editName", L"Picture");
    DialogScript::get()->add(L"comboType", L"JPG files (*.jpg)");
    DialogScript::get()->add(L"SaveButton", L"click");
    run(L"Commands.Start SaveAsImageCommand");
    ASSERT_TRUE(TranscriptMgr::get()->endRecording().isOk());

    // Yields a default item until the picture has arrived, so the waits can poll it without a
    // separate test for existence.
    const auto stored = [&] {
        return service.itemByName(project.rootFolderId, "Picture", "jpg").value_or(Store::Item());
    };
    waitUntil([&] { return stored().tipVersion == 1; });
    EXPECT_EQ(QImage(toQString(service.content(stored().tipVersionId()).string()), "JPG").width(), 256);
    // Two captures were started, but the cancelled one must not be in the transcript.
    EXPECT_EQ(toQString(FileUtil::readTextFile(script).value_or("")).count("SaveAsImageCommand"), 1);
    run(L"Transcripting.Replay " + Strings::quote(ToIString(script)));
    // The replay adds a second version to the same item instead of creating another picture.
    waitUntil([&] { return stored().tipVersion == 2; });

    // All pictures are proposed under the name of their design, and none replaces another one.
    for (const char* const expected : {"Bracket _i_", "Bracket _i_ (2)"}) {
        // No name is entered, so the proposed one is used: "Bracket <i>" becomes "Bracket _i_",
        // and the second capture gets " (2)" because that name is taken.
        for (const wchar_t* const button : {L"okButton", L"SaveButton"})
            DialogScript::get()->add(button, L"click");
        run(L"Commands.Start SaveAsImageCommand");
        waitUntil([&] { return service.itemByName(project.rootFolderId, expected, "png").has_value(); });
    }
}

// Tries the settings command, the design context and the upload with an unsaved design, then local
// rendering with a material that a setting can forbid.
TEST_F(RenderPages, UnsavedDesignsAndImportedMaterialsAreRefused) {
    newDesign(L"Fresh");
    run(L"Commands.Start NimboRenderCommand");
    expectBox(L"You need to save your design");
    EXPECT_EQ(request("getDesignContext", "true"), "{}");
    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"Render.uploadSPD").message,
              L"Need to save the document first");

    shown()
        ->activeAsset()
        ->create<Geometry::Body>(Comp::rootComponentOf(shown()->activeAsset()), L"Lid")
        ->mesh(Shapes::cylinder(1, 1));
    run(L"Graphics.Appearance Lid <Oak>");
    // Local rendering works although the design is still unsaved. The same job is refused below
    // once legacy materials are switched off.
    EXPECT_EQ(request("doLocalRender", renderJob(8, 8).stringify()), "ok");
    EXPECT_EQ(run(L"Render.LegacyMaterials /off"), "Allow legacy materials: off");
    EXPECT_EQ(request("doLocalRender", renderJob(8, 8).stringify()), "Legacy");
    // The box must contain the material's name in escaped form, so that <Oak> is displayed as
    // text.
    expectBox(L"&lt;Oak&gt;");
}

TEST_F(RenderPages, AnUploadedSceneIsWhatTheServiceRenders) {
    const Document* const design = open(bracket);
    Document* const empty = newDesign(L"Empty");
    SessionMgr::documentSession(design)->activateDocument();
    service.answers("503", 0, "render");
    EXPECT_EQ(TextCommandMgr::get()->executeCommand(L"Render.uploadSPD").message,
              L"Problem creating gallery");
    service.answers("good");
    // Makes the empty design current without showing its tab, as scripts can do. The upload must still
    // contain the design that is shown.
    DocumentMgr::get()->currentDocument(empty);
    EXPECT_EQ(run(L"Render.uploadSPD"),
              "Gallery created, SPD uploaded, and Translation status updated successfully");
    const auto file = BatchRender::BatchRenderManager::folder() / "Service" / "1.spd";
    BatchRender::SceneFile scene;
    EXPECT_TRUE(BatchRender::RenderService::loadScene(Store::versionId(bracket, 1), scene).isOk());
    // The current document was the empty design, so solids in the scene prove that the shown
    // design was uploaded.
    EXPECT_FALSE(scene.solids.empty());
    // Cuts the file down to 10 bytes. Loading must then report an error instead of returning part
    // of a scene.
    std::filesystem::resize_file(file, 10);
    EXPECT_TRUE(BatchRender::RenderService::loadScene(Store::versionId(bracket, 1), scene).isError());

    Status status;
    const HString local = dispatchRender(renderJob(8, 8), status);
    // The job has to be complete first, so that the refusal below can't come from an unfinished
    // picture.
    waitUntil([&] { return renderStatus(local) == "Complete"; });
    HTTPRequest image;
    image.setURL(BatchRender::RenderService::address() + "/render/image/" + local);
    image.setAuthType(HTTPRequest::AuthType::user);
    EXPECT_EQ(HTTPClient().Execute(image).getCode(), 400)
        << "the picture was rendered locally, so the service must refuse the request";

    HTTPRequest stranger;
    stranger.setURL(BatchRender::RenderService::address() + "/storage/0123");
    stranger.setMethod(HTTPRequest::Method::put);
    // Unlike the request before, this one sets no authentication type, so the service must answer
    // 401.
    EXPECT_EQ(HTTPClient().Execute(stranger).getCode(), 401);
}

}  // namespace
