/*
 * Runs the panel's text commands as a script would and compares the code and message they return
 * with exact texts. What a command really did is then read from the local service, not from its
 * answer. The tests share the session of PanelSession and slow down, refuse or release the
 * service's answers to reach waiting, cancelling and retrying. Within a test the steps build on
 * each other, so tables of cases must keep their order. The last test needs no session and checks
 * only how coverage reports are written.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Xml.h"
#include "Tests/UI/Commands/Dashboard/PanelSession.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Dashboard/Scripting/Requests.h"
#include "UI/Commands/Dashboard/Scripting/TestReports.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>

using namespace Ks;
using CloudBrowser::Browser;
using testing::ElementsAre;
using testing::HasSubstr;
using Tests::run;

namespace {

class PanelScripting : public Tests::PanelSession {
protected:
    /// Runs the line and returns its code and its message.
    static HString outcome(const HString& line) {
        // Code and message are joined by one space, also when the message is empty: a silent
        // success reads "0 " with the space at the end, a failure for example "1 No test has
        // run.".
        const auto result = TextCommandMgr::get()->executeCommand(ToIString(line));
        return std::to_string(result.code) + " " + ToHString(result.message);
    }
    // The text may hold several commands separated by line breaks; the last break is added here.
    // Each call writes into a new folder, so scripts do not overwrite one another.
    static HString replay(const HString& line) {
        const auto script = Tests::newFolder() / "script.txt";
        FileUtil::writeFile(script, line + "\n");
        return outcome("Transcripting.Replay " + script.string());
    }
    HString folder(const HString& name) {
        Store::Folder made;
        EXPECT_TRUE(service.createFolder(project.rootFolderId, name, made).isOk());
        return made.id;
    }
    // Taken by value because the file is filled in here. With an itemId the call adds a version to
    // that design, with a folderId, a name and an extension it makes a new one. The content is the
    // sample's each time, so versions differ by their number and not by their geometry.
    void save(Store::NewVersion version) {
        Store::Version made;
        version.file = service.content(sample.tipVersionId());
        ASSERT_TRUE(service.addVersion(version, made).isOk());
    }
    /// The names in a folder: first its folders, then its files.
    std::vector<HString> names(const HString& folderId) const {
        // Folders come before files whatever their names are, and ElementsAre compares in this
        // order.
        std::vector<HString> found;
        for (const auto& each : service.folders(folderId))
            found.push_back(each.name);
        for (const auto& each : service.items(folderId))
            found.push_back(each.name);
        return found;
    }
};

}  // namespace

TEST_F(PanelScripting, DeletesOnlyTheVersionsThatAreNamedAndConfirmed) {
    // SetUp has stored version 1, so the design now has versions 1 to 6.
    for (int version = 2; version <= 6; ++version)
        save({.itemId = bracket});
    // The rig refers to version 3, which keeps that version in use when its deletion is tried
    // without /force.
    save({.folderId = project.rootFolderId,
          .name = "Rig",
          .extension = "v3d",
          .references = {{{}, bracket, 3, "XREF", "Bracket"}}});
    // The cases run on the same design, and "left" lists the remaining versions, newest first. The
    // first six must change nothing. "2-3 5,6" asks for 2, 3, 5 and 6: 2 and 5 go, 3 is used by
    // the rig and 6 is the newest, so "6431" remains. With /force two questions are asked, and a
    // No to the second one still cancels; two times Yes removes version 3 and leaves "641".
    const struct {
        const char* words;
        std::vector<IString> answers;
        const char *outcome, *left;
    } cases[] = {{"3x", {}, "1 Invalid version range format: 3x", "654321"},
                 {"2-4,5", {}, "1 Invalid version range format: 2-4,5", "654321"},
                 {"1-999999999", {}, "1 Invalid version range format: 1-999999999", "654321"},
                 {"5-3", {}, "1 No valid versions specified", "654321"},
                 {"1", {}, "0 Operation cancelled by user", "654321"},
                 {"1 /force", {L"Yes", L"No"}, "0 Operation cancelled by user", "654321"},
                 {"2-3 5,6",
                  {L"Yes"},
                  "1 Success: 2\nFailed: 2\nFailed versions: 3, 6\nThis version is in use.",
                  "6431"},
                 {"3 /force", {L"Yes", L"Yes"}, "0 Success: 1\nFailed: 0", "641"}};
    for (const auto& each : cases) {
        // The answers have to be queued beforehand, because the boxes appear while the command
        // runs and the test cannot act until it returns.
        for (const IString& answer : each.answers)
            Ku::ScriptedAnswers::get()->add(answer);
        EXPECT_EQ(outcome("Dashboard.DeleteFileVersions " + bracket + " " + each.words), each.outcome);
        HString left;
        for (const auto& version : service.versions(bracket))
            left += std::to_string(version.number);
        EXPECT_EQ(left, each.left) << each.words;
    }
    // The design's own <i> must arrive escaped, while the bold marks belong to the box. The two
    // words "2-3" and "5,6" are shown joined by a comma and a space.
    expectBox(L"<b>Bracket &lt;i&gt;</b><br>Versions: <b>2-3, 5,6</b>");
    EXPECT_TRUE(service.check().isOk());
}

TEST_F(PanelScripting, AReplayCanBeCancelledWhileASavedDesignIsUploaded) {
    run(L"Store.Answers slow 120000 upload");
    QTimer user;
    // The replay blocks the test, so the click has to come from a timer that fires while the
    // progress dialog is open. Checking for an upload in progress keeps it from pressing buttons
    // in a modal dialog that appears at another time.
    user.callOnTimeout([] {
        const QWidget* const progress = QApplication::activeModalWidget();
        if (progress && CloudService::CloudFileStore::get()->isUploading())
            progress->findChild<QAbstractButton*>("cancel")->click();
    });
    user.start(50);
    const auto notes = Tests::newFolder() / "notes.txt";
    FileUtil::writeFile(notes, "notes");
    // In the first script another line follows the save, in the second the save is the last line,
    // and the third uploads a plain text file instead of a design. Cancelling has to end the
    // replay in each of them.
    for (const HString& lines :
         {HString("Document.Create VeltraAssetType\nDashboard.SaveCmd first Holder\nStore.Tree"),
          HString("Document.Create VeltraAssetType\nDashboard.SaveCmd first Arm"),
          "KuCommands.CyclonSaveNonVeltraFileCmd \"" + notes.string() + "\" txt"}) {
        QElapsedTimer clock;
        clock.start();
        EXPECT_THAT(replay(lines), HasSubstr("Canceled by the user")) << lines;
        // The limit is 60 seconds, half the number given for the slow upload, so that a replay
        // that simply waited for the upload does not pass as cancelled.
        EXPECT_LT(clock.elapsed(), 60'000) << lines;
    }
    run(L"Store.Answers good");
}

TEST_F(PanelScripting, ErasesOnlyTheFolderAndTheProjectsThatAreNamed) {
    // The folder and the design in it show how deep a deletion goes: the command for the current
    // folder must leave both alone.
    const HString inner = folder("Inner");
    save({.folderId = inner, .name = "Pin", .extension = "v3d"});
    run(L"Dashboard.ActivateProject \"Gearbox <b>\"");
    // Both commands refuse to work until test mode is switched on below.
    for (const char* line :
         {"Dashboard.eraseCurrentFolder", "Dashboard.InitOnlineAutomations \"Gearbox <b>\""})
        EXPECT_EQ(outcome(line), "1 This command is not supported in Production builds");
    run(L"Test.Mode testing on");
    // No answer has been prepared here, and the command takes that as a refusal.
    EXPECT_EQ(outcome("Dashboard.eraseCurrentFolder"),
              "1 You chose not to delete the contents of the active folder");
    // Even a confirmed deletion that the service refuses must report the error and leave both
    // entries in place.
    run(L"Store.Answers failing 0 delete");
    run(L"Test.Answer OK");
    EXPECT_EQ(outcome("Dashboard.eraseCurrentFolder"), "1 Error deleting files and sub-folders");
    EXPECT_THAT(names(project.rootFolderId), ElementsAre("Inner", "Bracket <i>"));
    service.answers("good");
    // The answer given before was used up by the failed attempt, so it is given again.
    run(L"Test.Answer OK");
    run(L"Dashboard.eraseCurrentFolder");
    EXPECT_THAT(names(project.rootFolderId), ElementsAre("Inner"));
    EXPECT_THAT(names(inner), ElementsAre("Pin"));

    // The service refuses to delete anything at first, so the command has to try again.
    run(L"Store.Answers failing 0 delete");
    // The timer fires after 2.5 seconds, while the command below is still running, and lets its
    // later attempts succeed.
    QTimer::singleShot(2500, [this] { service.answers("good"); });
    run(L"Dashboard.InitOnlineAutomations /Default \"Gearbox <b>\" Automations_2");
    // Unlike the command for the current folder, this one also removes the inner folder with its
    // design.
    EXPECT_THAT(names(project.rootFolderId), ElementsAre());
    std::map<HString, Store::Project> projects;
    // The map keeps the ids by name, so that a project can still be looked up by its id after the
    // later command has removed it.
    for (const auto& each : service.projects(project.hubId))
        projects[each.name] = each;
    // The line does not name Automations_1, yet it must exist and be the current project.
    EXPECT_EQ(Browser::get()->getLastUsedProjectId(), projects.at("Automations_1").id);
    EXPECT_TRUE(projects.contains("Automations_2"));
    // Workshop was not named either and has to keep its content.
    EXPECT_THAT(names(projects.at("Workshop").rootFolderId), ElementsAre("Fixtures", "Tools"));
    // Only the code is compared, so the wording of the message may change.
    EXPECT_EQ(outcome("Dashboard.InitOnlineAutomations").front(), '4');
    run(L"Dashboard.InitOnlineAutomations Automations_2 /removeonly");
    // Removing a project archives it: the service still finds it by its id.
    EXPECT_TRUE(service.project(projects.at("Automations_2").id)->archived);
    // TearDown does not reset test mode, so the test does it itself.
    run(L"Test.Mode testing off");
}

TEST_F(PanelScripting, AChosenProjectStaysTheOneForNewDesignsWhenAnotherAppears) {
    const HString chosen =
        Browser::get()->getLastUsedProjectId();  // the first one, as long as none is chosen
    // Activating the project that is already the default turns it into an explicit choice.
    run(L"Dashboard.ActivateProject \"" + ToIString(service.project(chosen)->name) + L"\"");
    // The name comes first in the alphabet, so the new project could take the first place in a
    // sorted list and with it the default, if the choice were not kept.
    run(L"Store.OpenProject Aaa");
    EXPECT_EQ(Browser::get()->getLastUsedProjectId(), chosen);
}

TEST_F(PanelScripting, GoesToTheAutomationHubAndItsSamples) {
    // Kept to prove at the end that the session has returned to the hub it started in.
    const HString first = run(L"CloudBrowser.GetActiveHubType");
    // Asks for the samples in the way the page does, by a ticket, and waits for the answer. Only
    // the name of the first project is needed to tell the two sets apart.
    const auto samples = [] {
        JSONNode answer;
        Ku::Commands::Scripting::awaitTicket("get_samples_projects_list", JSONNode(), &answer);
        return answer["projects"][0]["name"].asHString();
    };
    // Both commands depend on a hub that does not exist until Store.AutomationHub creates it
    // below.
    for (const char* line : {"CloudBrowser.SwitchToAutomationTeamHub", "Dashboard.UseOnlineSample /on"})
        EXPECT_EQ(outcome(line), "1 No Automation Team Hub found.");
    run(L"Store.AutomationHub");
    run(L"Dashboard.UseOnlineSample /on");
    EXPECT_EQ(samples(), "Automation Samples");
    run(L"Dashboard.UseOnlineSample /off");
    EXPECT_EQ(samples(), "Samples");

    run(L"CloudBrowser.SwitchToAutomationTeamHub");
    EXPECT_EQ(run(L"CloudBrowser.GetActiveHubType"), "Team Veltra Automation");
    // The list of hubs must contain the same name whether the switch is on or off.
    for (const wchar_t* const gateway : {L"on", L"off"}) {
        run(std::wstring(L"Test.Switch isVeltraTeamGatewayAPIsEnabled ") + gateway);
        EXPECT_THAT(run(L"Dashboard.GetUsersHubs"), HasSubstr("Veltra Automation\n"));
    }
    // Projects are looked up in the active hub, and Workshop is not in this one.
    EXPECT_EQ(outcome("Dashboard.ActivateProject Workshop"), "1 No such project Workshop.");
    // Although the answer speaks of something retired, the switch itself must take place, as the
    // next line checks.
    EXPECT_THAT(run(L"CloudBrowser.SwitchToNonAutomationHub Default"), HasSubstr("has been retired"));
    EXPECT_EQ(run(L"CloudBrowser.GetActiveHubType"), first);
}

TEST_F(PanelScripting, WaitsForTheProjectsBeforeOneIsActivated) {
    // With the list of projects delayed, the activation is requested while the new project may
    // still be loading. It has to wait and then choose Gearbox, neither failing nor taking the
    // other project.
    run(L"Store.Answers slow 300 projects");
    run(L"Store.OpenProject Other");
    run(L"Dashboard.ActivateProject \"Gearbox <b>\"");
    EXPECT_EQ(Browser::get()->getLastUsedProjectId(), project.id);
}

TEST_F(PanelScripting, WorkflowsReachWhatTheLineBeforeHasSaved) {
    run(L"Dashboard.ActivateProject \"Gearbox <b>\"");
    run(L"Document.Create VeltraAssetType");
    // Each row holds the arguments of the save, the workflow and its JSON. The first save also
    // names the design Arm; the first workflow renames it, so the later rows must use Lever. In
    // the ids, L stands before an item and V before a version.
    const HString cases[][3] = {
        {"First Arm", "rename_item", R"({"id": "CBNP:1:L=Gearbox <b>/Arm", "name": "Lever"})"},
        {"Second", "create_milestone", R"({"id": "CBNP:1:V=Gearbox <b>/Lever", "name": "Done"})"},
        {"Third", "describe_version", R"({"id": "CBNP:1:V=Gearbox <b>/Lever", "description": "Last"})"}};
    for (const auto& [description, name, arguments] : cases) {
        // The upload is held back, and the task that releases it is queued just before the
        // workflow starts. The workflow therefore has to wait for the saved version while letting
        // queued tasks run; otherwise it would find no item or the version before.
        run(L"Store.Answers slow 60000 upload");
        run(ToIString("Dashboard.SaveCmd " + description));
        Application::get()->tasks()->add([] { run(L"Store.Answers good"); }, "Uploads go on");
        EXPECT_EQ(
            outcome("CloudBrowser.Workflow " + name + " B64:ARGS=" + Browser::toBase64(arguments, false)),
            "0 ");
    }
    run(L"Store.Answers slow 60000 upload");
    // A changed part number gives the fourth save something new to store. Its upload is then
    // cancelled, so this version never reaches the service.
    run(L"Document.PartNumber P-7");
    run(L"Dashboard.SaveCmd Cancelled");
    run(L"Store.Job cancel Lever.v3d");
    EXPECT_THAT(
        outcome("CloudBrowser.Workflow describe_version B64:ARGS=" + Browser::toBase64(cases[2][2], false)),
        testing::StartsWith("1 "))
        << "it would describe the version before";
    // The id names version 1 explicitly, so the cancelled upload does not matter and the workflow
    // succeeds.
    EXPECT_EQ(outcome("CloudBrowser.Workflow describe_version B64:ARGS=" +
                      Browser::toBase64(R"({"id": "CBNP:1:V=Gearbox <b>/Lever?1", "description": "Oldest"})",
                                        false)),
              "0 ");
    run(L"Store.Answers good");
    const auto lever = service.itemByName(project.rootFolderId, "Lever", "v3d");
    ASSERT_TRUE(lever);
    HString versions;
    for (const auto& version : service.versions(lever->id))
        versions += version.description + " " + version.milestone + "|";
    // Newest first, each as description, space, milestone and a bar. Version 3 was saved as Third
    // and described as Last, version 2 kept Second and got the milestone Done, and version 1
    // changed from First to Oldest. The cancelled save adds no fourth entry.
    EXPECT_EQ(versions, "Last |Second Done|Oldest |");
}

TEST_F(PanelScripting, ReplaysWorkflowsAndTheChoicesInCopyDialogs) {
    // The drawing refers to the design, so a copy of the design can take it along or leave it out.
    save({.folderId = project.rootFolderId,
          .name = "Sheet",
          .extension = "v2d",
          .references = {{{}, bracket, 1, "DRAWING", "Bracket"}}});
    const auto workflow = [](const HString& name, const HString& json) {
        return outcome("CloudBrowser.Workflow " + name + " B64:ARGS=" + Browser::toBase64(json, false));
    };
    const HString create = R"({"parentId": "CBNP:1:F=Gearbox <b>", "name": "Copies"})";
    EXPECT_EQ(workflow("create_folder", create), "0 ");
    // The same request a second time must fail, since the folder now exists.
    EXPECT_THAT(workflow("create_folder", create), testing::StartsWith("1 There is already"));
    EXPECT_EQ(workflow("dance", "{}"), "1 Open ticket failed");
    EXPECT_EQ(workflow("copy", R"({"sourceData": [{"id": "CBNP:1:L=Gearbox <b>/Bracket <i>"}],
                                   "folderId": "CBNP:1:F=Gearbox <b>/Copies"})"),
              "0 ");
    const HString copies = service.folders(project.rootFolderId).at(0).id;
    EXPECT_THAT(names(copies), ElementsAre("Bracket <i>"));

    const HString copy = "Test.CopyUI \"CBNP:1:V=Gearbox <b>/Bracket <i>?1\" ";
    // Both counts search the whole hub by name, so copies are found in whichever folder they land.
    const auto count = [&] { return service.search(project.hubId, "Bracket <i>").size(); };
    const auto drawings = [&] { return service.search(project.hubId, "Sheet").size(); };
    // The numbers are totals after each case, starting from two designs, the original and the copy
    // made above, and one drawing. Cancelling leaves them as they were and still passes. /okButton
    // with /includeDrawings adds one of each, giving 3 and 2; /skipDrawingsButton adds only a
    // design, giving 4 and 2; /includeDrawingsButton ends at 5 and 3. The option selects the
    // dialog, and the button names differ between the two.
    const struct {
        bool hasCopyDialog;
        const char* flags;
        std::size_t designs, drawings;
    } cases[] = {{true, "/includeDrawings /cancelButton", 2, 1},
                 {true, "/includeDrawings /okButton", 3, 2},
                 {false, "/cancelButton", 3, 2},
                 {false, "/skipDrawingsButton", 4, 2},
                 {false, "/includeDrawingsButton", 5, 3}};
    run(L"Dashboard.ActivateProject \"Gearbox <b>\"");
    for (const auto& each : cases) {
        Utility::CopyWithExternalComponentsEnabled.set(each.hasCopyDialog);
        EXPECT_EQ(replay(copy + each.flags), "0 Pass! ") << each.flags;
        EXPECT_EQ(count(), each.designs) << each.flags;
        EXPECT_EQ(drawings(), each.drawings) << each.flags;
    }
    // The line break at the end makes this a separate command, so the replay first sets the target
    // and then copies.
    const HString folder = "Transcripting.CopyTo \"CBNP:1:F=Gearbox <b>/Copies\"\n";
    EXPECT_EQ(replay(folder + copy + "/skipDrawingsButton"), "0 Pass! ");
    // One design was there from the copy workflow, and this replay adds the second.
    EXPECT_EQ(service.items(copies).size(), 2u);
    Utility::CopyWithExternalComponentsEnabled.set(true);
    EXPECT_EQ(replay(folder + copy + "/okButton"), "0 Pass! ");
    EXPECT_EQ(service.items(copies).size(), 3u);
    run(L"Store.Answers failing 0 copy");
    EXPECT_THAT(replay(copy + "/okButton"), HasSubstr("Failed to copy"));
}

TEST_F(PanelScripting, ChecksBackupsAndUploadsAfterOfflineWork) {
    Document* const own = newDesign(L"Own");
    // The unsaved change is what the later check relies on: the commands must not save or discard
    // the user's own work.
    change(own);
    // The check refuses to run until the workflow tests are switched on.
    EXPECT_THAT(run(L"Dashboard.checkAutoSaveFile"), HasSubstr("not enabled"));
    run(L"Dashboard.WorkflowTestsOn");
    EXPECT_EQ(run(L"Dashboard.checkAutoSaveFile"), "Test Successful");

    run(L"Dashboard.ActivateProject \"Gearbox <b>\"");
    EXPECT_EQ(run(L"Dashboard.checkUploadOfflineFile 1 2"), "Test Successful");
    EXPECT_EQ(service.search(project.hubId, "Offline upload").at(0).tipVersion, 2);
    EXPECT_EQ(run(L"Dashboard.checkUploadOfflineFile 0"), "Test Successful");
    // The documents that the checks opened must be closed again, leaving only the user's own one.
    EXPECT_EQ(documents->documents(), 1);
    EXPECT_TRUE(own->isDirty());
    EXPECT_EQ(outcome("Dashboard.checkUploadOfflineFile 2 1"), "1 Test Failed: Failed to go Offine");
}

TEST_F(PanelScripting, SwitchesOptionsAndOpensCachedFilesByName) {
    // Opening the design once puts it into the offline cache, where the last step finds it by
    // name.
    open(bracket)->close();
    // The order matters: the two toggles cancel each other, and a cached file can be opened only
    // after SimulateOfflineMode. Only the beginning of each answer is compared, so "0 " accepts
    // any message of a success.
    const std::pair<const char*, const char*> steps[] = {
        {"DataPanel.CollaborationAvatars /on /off", "1 It cant be both On and Off!"},
        {"DataPanel.CollaborationAvatars /off /refresh", "0 Collaboration Avatars in DataPanel are Hidden"},
        {"DataPanel.CollaborationAvatars /off", "0 "},
        {"DataPanel.CollaborationAvatars /on",
         "0 Please refresh the data panel to see the Collaboration Avatars."},
        {"Dashboard.ToggleOfflineWorkflows", "0 Offline workflows are now disabled"},
        {"Dashboard.ToggleOfflineWorkflows", "0 Offline workflows are now enabled"},
        {"Dashboard.PageLoadTiming", "1 Can't find JavaScriptObject"},
        {"Dashboard.DebugLocalization", "1 Insert 0 or 1"},
        {"Dashboard.OpenOfflineFile Bracket", "1 Switch to offline mode first"},
        {"Dashboard.SimulateOfflineMode", "0 "},
        {"Dashboard.OpenOfflineFile Lever.v3d", "1 Specified file does not exist in the offline cache"},
        {"Dashboard.OpenOfflineFile \"Bracket <i>.v3d\"", "0 "}};
    for (const auto& [line, expected] : steps)
        EXPECT_THAT(outcome(line), testing::StartsWith(expected)) << line;
    // The command can return before the design is shown, hence the wait.
    Tests::waitUntil([&] { return shown() && shown()->lineageUrl() == ToIString(bracket); });
    // Outside developers' installations, the panel loads only its own page.
    EXPECT_THAT(outcome("DataPanel.url https://example.org/"), testing::EndsWith("/data_view_rel.html"));
}

TEST_F(PanelScripting, RunsThePanelsOwnSuitesAndWritesTheirReports) {
    newDesign(L"Housing");
    const auto folder = Tests::newFolder();
    const HString start = "Dashboard.RunUnitTests " + (folder / "results.xml").string();
    // The first command only starts the suites; the second one waits for them and returns the
    // result.
    const auto runSuites = [&](const HString& words) {
        EXPECT_THAT(outcome(start + " " + words), HasSubstr("asynchronously"));
        return outcome("Dashboard.WaitForUnitTests");
    };
    // A missing report reads as an empty text, so the comparison fails with a clear message.
    const auto file = [&](const char* name) { return FileUtil::readTextFile(folder / name).value_or(""); };
    EXPECT_EQ(runSuites("none 0 10:30:00 " + ToHString(panel.mainDashboardOfflineUrl())), "0 7 passed");
    EXPECT_THAT(file("results.xml"), HasSubstr("Then the items should be"));
    EXPECT_THAT(file("coverage1.xml"), HasSubstr(R"(filename="data-panel/actions.js")"));
    EXPECT_THAT(file("coverage2.xml"), HasSubstr("<line "));
    EXPECT_FALSE(Ku::UIBaseOptionGroup::get()->wantToShowDataPanel());
    // The first run used the offline page, so the next one starts only when the browser is online
    // again.
    Tests::waitUntil([] { return Browser::get()->isOnline(); });
    EXPECT_EQ(runSuites("InviteFromOtherAccount"), "0 1 passed");
    // Counts the projects whose archived flag is false. A project that the suite left behind
    // without archiving it would raise the number.
    EXPECT_EQ(std::ranges::count(service.projects(project.hubId), false, &Store::Project::archived), 4);

    run(L"Store.Disk full");
    EXPECT_THAT(runSuites("DataView 0 10:30:00 narrowsTheListBySearching"), HasSubstr("The disk is full"));
    // The disk is restored before the report is read, so that the full disk affects the run alone.
    run(L"Store.Disk good");
    EXPECT_THAT(file("results.xml"), testing::AllOf(HasSubstr(R"(tests="1")"), HasSubstr("JavaScript Fail")));
    // Suite names are case-sensitive: DataView was found above, dataview matches nothing, and a
    // run without tests counts as a failure.
    EXPECT_EQ(runSuites("dataview"), "1 No test has run.");
}

TEST(TestReports, GroupCoverageByPackageAndFile) {
    const auto file = Tests::newFolder() / "coverage.xml";
    // The part after # is the line number. "Xdata\view.js#17" loses its first character and gets a
    // forward slash, so it joins "/data/view.js#4" although another file stands between them. The
    // entry without a line and the bare number 7 must be skipped without spoiling the rest.
    Status status =
        Ku::writeCoverage(R"([{"id": "Xdata\\view.js#17", "hit": 3}, {"id": "/ui/view.js#1", "hit": 1},
                                          {"id": "broken"}, 7, {"id": "/data/view.js#4", "hit": 0}])",
                          file);
    XMLDocument report;
    ASSERT_TRUE(report.load(file, status));
    HString found;
    for (const XMLNode& package : report.root().child("packages").getChildren()) {
        for (const XMLNode& each : package.child("classes").getChildren()) {
            found += each["filename"].value();
            for (const XMLNode& line : each.child("lines").getChildren())
                found += " " + line["number"].value() + ":" + line["hits"].value();
            found += ";";
        }
    }
    // Each file is written once with its lines as number:hits. A line with 0 hits is kept, because
    // it shows code that was never reached.
    EXPECT_EQ(found, "data/view.js 17:3 4:0;ui/view.js 1:1;");
}
