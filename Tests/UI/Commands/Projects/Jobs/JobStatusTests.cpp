/*
 * Checks how jobs such as uploads, cloud saves, conversions and transfers appear in the job
 * manager dialog, and what its actions do. The first tests turn job descriptions straight into
 * rows; the others drive the real dialog through a shared fixture. There a test adds a job or runs
 * a scripted store command, pumps events until the tables show the expected text, and then presses
 * an action. The dialog, the job manager and the file store are process-wide objects, so the
 * fixture logs in and out around each test and puts the store's answers back to good. Most results
 * arrive asynchronously, which is why expectations usually follow a wait.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Projects/Upload/Uploads.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Cloud/TransferDialogs.h"
#include "UI/Client/Dialogs/MessageBoxDetails.h"
#include "UI/Commands/Cloud/Session/OptionsUpload.h"
#include "UI/Commands/Documents/New/QTDocumentTypeSelectorDialog.h"
#include "UI/Commands/Projects/Jobs/JobTree.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace {

using Ks::JobManager::Job;
using Ks::JobManager::Manager;
using Ku::JobRow;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Tests::waitUntil;
using Dialog = Ku::QTJobManagerDlg;

// Table-driven: the row depends on the job's type, its JSON and whether the user is online, so the
// same JSON occurs with different results. A finished import that made a new design offers to open
// it online, but counts as paused offline. A finished project transfer stays complete even
// offline.
TEST(JobRows, TellWhatHasBecomeOfAJob) {
    struct Case {
        const char* json;
        Job::Type type;
        bool online;
        JobRow::State state;
        const wchar_t* status;
        JobRow::Action action;
    };
    using State = JobRow::State;
    using Action = JobRow::Action;
    // Compare the pairs that differ in one input. A stuck upload is delayed, while a stuck cloud
    // save still counts as running with an empty status. A cancelled export is cancelled, but a
    // cancelled cloud save has failed and offers to open the design. A reservedState of 1 means
    // pending, whereas 4 leaves the row running.
    const Case cases[] = {
        {R"({"status":"uploading","progress":45,"canCancel":true})", Job::upload, true, State::running, L"",
         Action::cancel},
        {R"({"status":"uploading","cancelling":true,"canCancel":true})", Job::upload, true, State::cancelled,
         L"Canceling", Action::none},
        {R"({"status":"waiting","canCancel":true,"attachment":{}})", Job::cloudSave, false, State::paused,
         L"Paused", Action::cancel},
        {R"({"status":"waiting","stuck":true})", Job::upload, true, State::delayed, L"Delayed", Action::none},
        {R"({"status":"complete"})", Job::cloudSave, true, State::complete, L"Complete", Action::none},
        {R"({"status":"complete","newDesignFromLocalWithCloud":1})", Job::fileImport, true, State::complete,
         L"Complete", Action::open},
        {R"({"status":"complete","newDesignFromLocalWithCloud":1})", Job::fileImport, false, State::paused,
         L"Paused", Action::none},
        {R"({"status":"complete","fileExport":true,"location":"/no/such/file"})", Job::fileExport, true,
         State::complete, L"Complete", Action::none},
        {R"({"status":"cancelled"})", Job::fileExport, true, State::cancelled, L"Cancelled", Action::none},
        {R"({"status":"cancelled"})", Job::cloudSave, true, State::failed, L"Failed", Action::openDesign},
        {R"({"status":"failed","workerLog":"UPLOAD_FAIL_REFERENCES"})", Job::upload, true, State::failed,
         L"Upload aborted", Action::none},
        {R"({"status":"failed","workerLog":"EXCEPTION_SAME_DOCUMENT Arm"})", Job::upload, true, State::failed,
         L"File already exists", Action::none},
        {R"({"status":"waiting","stuck":true})", Job::cloudSave, true, State::running, L"", Action::none},
        {R"({"status":"waiting","reservedState":1,"canCancel":true})", Job::cloudSave, true, State::paused,
         L"Save As Latest (Pending)", Action::cancel},
        {R"({"status":"waiting","reservedState":4})", Job::cloudSave, true, State::running, L"",
         Action::none},
        {R"({"status":"cancelled","workerLog":"WIP_ACCESS_DENIED"})", Job::upload, true, State::cancelled,
         L"Upload Cancelled", Action::none},
        {R"({"status":"error","workerLog":"Can't read pdfReport.stl"})", Job::upload, true, State::failed,
         L"Failed", Action::explain},
        {R"({"status":"complete"})", Job::ProjectTransfer, false, State::complete, L"Complete", Action::none},
        {"{}", Job::upload, true, State::none, L"", Action::none},
    };
    for (const Case& each : cases) {
        // The job is built directly and not added to the manager, so no dialog or login is
        // involved.
        const JobRow row = JobRow::of(Job(each.type, "id", Ks::JSONNode(each.json)), each.online);
        EXPECT_EQ(row.state, each.state) << each.json;
        EXPECT_EQ(row.status, each.status) << each.json;
        EXPECT_EQ(row.action, each.action) << each.json;
    }
}

// The name stays raw in the row, since it is compared as plain text, while the details are rich
// text and must be escaped. A cloud save also loses its extension, so <b>Arm</b>.zip becomes
// <b>Arm</b>; a project transfer keeps the full name because a project has no file extension.
TEST(JobRows, NeverTakeNamesForMarkup) {
    const Ks::JSONNode json(R"({"name":"<b>Arm</b>.zip","status":"cancelled"})");
    const JobRow row = JobRow::of(Job(Job::cloudSave, "id", json), true);
    EXPECT_EQ(row.name, L"<b>Arm</b>");
    EXPECT_EQ(JobRow::of(Job(Job::ProjectTransfer, "id", json), true).name, L"<b>Arm</b>.zip");
    EXPECT_THAT(Ks::ToHString(row.details), HasSubstr("&lt;b&gt;Arm&lt;/b&gt; failed"));
}

// Fixture for tests that need the dialog. It listens to message boxes and replaces the system's
// opener, so a test can read what the user would have been told or shown.
class JobStatus : public Tests::Uploads, Ku::MessageBoxEventSite {
protected:
    // The subscription and the opener come before the login, so that whatever the login triggers
    // is already recorded.
    JobStatus() {
        Ku::MessageBoxEventSource::get()->subscribe(this);
        // The comma expression records the address and then reports success; nothing is really
        // opened.
        Ks::OS::opener([this](const Ks::HString& address) { return opened.push_back(address), true; });
        Manager::get()->logIn(Ks::ToIString(service.currentUserId()));
    }
    // The store gets its good answers back before the logout, because a test may end while uploads
    // are still being refused or delayed. The opener captures this object, so it must be cleared
    // before the object goes away.
    ~JobStatus() override {
        run("Store.Answers good");
        Ks::OS::opener({});
        Manager::get()->logOut();
    }

    // The manager and the caller share the job, so a test can go on changing the returned one and
    // see the dialog follow. The JSON must be valid text for one object.
    static std::shared_ptr<Job> addJob(const char* id, const char* json, Job::Type type = Job::upload) {
        auto job = std::make_shared<Job>(type, id, Ks::JSONNode(json));
        Manager::get()->add(job);
        return job;
    }
    // Sets the state of the file cache first and then announces it through the icon event, so that
    // listeners which ask the cache find the new state.
    void online(bool is) {
        Ks::OfflineFileCache::get()->offlineStatus(is ? Ks::OfflineFileCache::online
                                                      : Ks::OfflineFileCache::offline);
        Ku::StatusIconChangeEvent event(is ? Ku::StatusIconChangeEvent::online
                                           : Ku::StatusIconChangeEvent::offlineManual);
        Ku::OnlineStatusUIEventSource::get()->fireIconStatusChanged(event);
    }
    /// Simulates a restart: the files remain, and everything in memory is lost.
    void restart() {
        // The store logs out before the manager and authenticates before the manager logs in
        // again. Jobs that show up afterwards must therefore have come from what was kept on disk.
        auto* const store = Ks::CloudService::CloudFileStore::get();
        store->logOut();
        Manager::get()->logOut();
        store->authenticate();
        Manager::get()->logIn(Ks::ToIString(service.currentUserId()));
    }
    // The design is activated first because the save command takes no design as an argument. Each
    // call adds one body, which lets a test count bodies later to see which saves have survived.
    void saveChange(Ks::Document* design, const wchar_t* body) {
        activate(design);
        addBody(design, body, 2);
        design->markDirty(true);
        run("Dashboard.SaveCmd Changed");
    }

    void showJobs() { dialog.showNonModal(Dialog::kUploadsTab); }
    // Finds the table by its object name; the callers use the result without a check, so the name
    // must exist in the dialog.
    QTreeWidget* table(const char* name = "uploadsTable") const {
        return dialog.findChild<QTreeWidget*>(name);
    }
    // Gives each row as its name, a colon, a space and the status. A running job has an empty
    // status, so it reads "New: " with the trailing space. The third column, which holds the
    // action, is left out.
    std::vector<std::string> rows(const char* name = "uploadsTable") const {
        std::vector<std::string> rows;
        for (int i = 0; i < table(name)->topLevelItemCount(); ++i) {
            const QTreeWidgetItem* const item = table(name)->topLevelItem(i);
            rows.push_back((item->text(0) + ": " + item->text(1)).toStdString());
        }
        return rows;
    }
    // True for exactly one match, so a job that is listed twice by mistake counts as missing.
    bool hasRow(const std::string& row, const char* name = "uploadsTable") const {
        return std::ranges::count(rows(name), row) == 1;
    }
    /// Clicks the first action with this text.
    static void press(const wchar_t* action, const wchar_t* table = L"uploadsTable") {
        Ku::DialogScript::get()->add(table, action);
    }
    /// Closes the next notices with these buttons and returns their texts.
    static std::string notices(QStringList buttons) {
        // A modal notice runs its own event loop, so a timer looks for it instead of code that
        // follows the call. Each tick handles at most one notice and takes one button name from
        // the list; the wait ends when the list is empty. The named button must exist in the
        // notice.
        std::string texts;
        QTimer watch;
        watch.callOnTimeout([&] {
            const QWidget* const shown = QApplication::activeModalWidget();
            if (!shown || buttons.isEmpty())
                return;
            // Each label ends with a line break, so a test can look for "\nArm\n" and match a
            // whole label instead of a part of one.
            for (const QLabel* label : shown->findChildren<QLabel*>())
                texts += label->text().toStdString() + "\n";
            shown->findChild<QPushButton*>(buttons.takeFirst())->click();
        });
        watch.start(10);
        waitUntil([&] { return buttons.isEmpty(); });
        return texts;
    }

    Dialog& dialog = *Dialog::get();
    // Addresses passed to the opener, oldest first; tests that count them clear the list or rely
    // on an earlier clearing.
    std::vector<Ks::HString> opened;
    // The text of the latest message box, and the label of the latest default button. Both keep
    // their values until another box replaces them, so a test that waits for a new message must
    // clear the old one.
    std::string message, defaultButton;

private:
    void messageBoxShown(Ku::MessageBoxEvent& event) override {
        message = Ks::ToHString(event.box->text());
        // Only the show event carries the details of the buttons; for other events just the text
        // is taken.
        const auto* const before = dynamic_cast<const Ku::MessageBoxShowEvent*>(&event);
        if (!before)
            return;
        for (const auto& button : before->getDetails().buttons) {
            if (button.isDefault)
                defaultButton = Ks::ToHString(button.label);
        }
    }
};

// The dialog opens for a new job unless the job has suppressUI or a DontShowDialog object is
// alive. Rows are sorted by createdTime with the newest first, not by the order in which jobs were
// added.
TEST_F(JobStatus, OpensForNewJobsAndFollowsThem) {
    addJob("old", R"({"name":"Old","status":"complete","createdTime":"2026-01-01","suppressUI":true})");
    design("Saved online");
    {
        // Works until the end of this block, so the job added after it opens the dialog again.
        const Ks::JobManager::DontShowDialog quiet(true);
        addJob("first", R"({"name":"First","status":"complete","createdTime":"2026-01-03"})");
    }
    EXPECT_FALSE(dialog.isVisible());

    addJob("draft", R"({"name":"New","status":"uploading","createdTime":"2026-01-02"})");
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_THAT(rows(), ElementsAre("First: Complete", "New: ", "Old: Complete"));
    dialog.closeUI();
    // The tempId names the earlier job, which this one replaces; the later expectations find one
    // row called New, not two.
    const auto job = addJob("new", R"({"name":"New","status":"uploading","canCancel":true,"tempId":"draft",
                                       "createdTime":"2026-01-02"})");
    EXPECT_FALSE(dialog.isVisible()) << "the job has only changed its id, so the dialog must not open again";

    showJobs();
    // A cancel handler that returns an error leaves the job running and shows the error's text;
    // the second handler succeeds, and then the row becomes cancelled.
    job->onCancel = [] { return Ks::StatusCode::makeError(L"It is too late."); };
    press(L"Cancel");
    EXPECT_THAT(message, HasSubstr("too late"));
    job->onCancel = [] { return Ks::Status(); };
    // Row 0 is still First, so row 1 is New. The Return key must do the same as a click on the
    // row's action.
    table()->setCurrentItem(table()->topLevelItem(1));
    QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, {});
    QApplication::sendEvent(table(), &enter);
    Manager::get()->remove(L"first");
    EXPECT_THAT(rows(), ElementsAre("New: Cancelled", "Old: Complete"));
    Manager::get()->logOut();
    EXPECT_FALSE(dialog.isVisible());
}

// While a question is on screen the dialog holds back, whether the question is modal or not, and
// it opens once the question is gone.
TEST_F(JobStatus, OpensOnlyAfterTheUserHasAnsweredAQuestion) {
    Ku::QTDocumentTypeSelectorDialog question("What do you want to design?", {}, nullptr);
    for (const bool isModal : {false, true}) {
        question.setModal(isModal);
        question.show();
        const auto id = "import " + std::to_string(isModal);
        addJob(id.c_str(), R"({"name":"Import","status":"uploading"})");
        // The condition can't become true, so this simply processes events for 50 ms and gives a
        // dialog that opens too early the time to show up.
        Ks::waitFor([] { return false; }, 50);
        EXPECT_FALSE(dialog.isVisible());
        question.hide();
        waitUntil([&] { return dialog.isVisible(); });
        EXPECT_TRUE(dialog.isVisible());
        dialog.closeUI();
    }
    // Some dialogs, such as the choice of a team, aren't modal but disable their window.
    QDialog choice;
    // The script call below blocks until the window closes, so the checks are queued to run inside
    // it and end it themselves.
    QTimer::singleShot(0, &choice, [&] {
        addJob("upload", R"({"name":"Upload","status":"uploading"})");
        Ks::waitFor([] { return false; }, 50);
        EXPECT_FALSE(dialog.isVisible());
        choice.close();
    });
    Ku::ScriptedAnswers::get()->automated(false);
    Ku::DialogScript::get()->runOverWindow(choice);
    Ku::ScriptedAnswers::get()->automated(true);
    waitUntil([&] { return dialog.isVisible(); });
    EXPECT_TRUE(dialog.isVisible());
    dialog.closeUI();

    // Offline, the imported design can't be opened, so its finished job is shown as paused. That is news too.
    addJob("import", R"({"name":"Import","status":"complete","newDesignFromLocalWithCloud":1})",
           Job::fileImport);
    // The dialog has opened for the added job and is closed here, so that its later appearance can
    // only come from going offline.
    dialog.closeUI();
    question.show();
    online(false);
    EXPECT_FALSE(dialog.isVisible());
    question.hide();
    waitUntil([&] { return dialog.isVisible(); });
    EXPECT_TRUE(dialog.isVisible());
    online(true);
}

// Follows uploads through a refusing service, a cancellation, a restart while offline, a second
// cancellation and a recovery, and then checks that each one ends in its own state.
TEST_F(JobStatus, TwentyUploadsEndInTheirTrueStatesDespiteTroubleAndARestart) {
    std::vector<Path> early, late;
    std::vector<std::string> expected;
    for (int i = 0; i < 20; ++i) {
        // With i from 0 to 19, files 0, 5, 10 and 15 are damaged, and 11 and 17 get cancelled.
        // Neither of these is a multiple of 5, so the two groups don't overlap and 20 - 4 - 2 = 14
        // files must arrive.
        const bool isDamaged = i % 5 == 0, isUnwanted = i == 11 || i == 17;
        const std::string name = "File" + std::to_string(i) + (isDamaged ? ".stl" : ".txt");
        (i < 8 ? early : late).push_back(file(name));
        expected.push_back(name + (isDamaged ? ": Failed" : isUnwanted ? ": Cancelled" : ": Complete"));
    }
    upload(early);
    // The first eight files have been uploaded by now; the refusals concern the other twelve.
    run("Store.Answers 503 0 upload");
    EXPECT_TRUE(start(late).isOk());
    run("Store.Job cancel File11.txt");
    waitUntil([&] { return hasRow("File12.txt: Delayed"); });
    online(false);
    restart();
    EXPECT_FALSE(dialog.isVisible());
    showJobs();
    // Going offline is repeated because the restart has authenticated the store anew.
    online(false);
    EXPECT_TRUE(hasRow("File12.txt: Paused"));
    // Cancelled while offline and after a restart, so the cancellation applies to a job that was
    // read back and must still hold once the uploads resume.
    run("Store.Job cancel File17.txt");
    run("Store.Answers good");
    online(true);
    waitForUploads();
    EXPECT_THAT(rows(), testing::UnorderedElementsAreArray(expected));
    EXPECT_EQ(names(inbox.id).size(), 14u);

    // After the second restart the rows come from the stored records alone, and finished, failed
    // and cancelled jobs must look the same as before.
    restart();
    showJobs();
    EXPECT_THAT(rows(), testing::UnorderedElementsAreArray(expected));
    press(L"Details");
    EXPECT_THAT(message, HasSubstr("translation of this import"));
}

TEST_F(JobStatus, EachActionWorksOrExplainsItself) {
    upload({file("Findings.pdf")});
    // Plays a store command that creates a job, presses the expected action and returns the opened
    // address, or else the message. Both are cleared first, so the answer can't be left over from
    // an earlier call.
    const auto playAndPress = [&](const std::string& line, const wchar_t* action) {
        opened.clear();
        message.clear();
        run("Store.Job " + line);
        // The new job must be at the top and already offer its action; otherwise the press could
        // hit an older row with the same text.
        waitUntil([&] { return table()->topLevelItem(0)->text(2).toStdWString() == action; });
        press(action);
        waitUntil([&] { return !opened.empty() || !message.empty(); });
        return opened.empty() ? message : opened.front();
    };
    EXPECT_EQ(playAndPress("download A https://example.org/a.step", L"Download File"),
              "https://example.org/a.step");
    restart();
    showJobs();
    press(L"Download File");
    // The list was last cleared by the call above, so it holds one link from before the restart
    // and one from after it.
    EXPECT_EQ(opened.size(), 2u) << "the link must also work after a restart";
    EXPECT_THAT(playAndPress("download B mailto:a@example.org", L"Download File"),
                HasSubstr("can't be opened"));
    EXPECT_THAT(playAndPress("report C Findings", L"Translation report"), HasSubstr("/g/projects/"));
    EXPECT_THAT(playAndPress("report D Unwritten", L"Translation report"), HasSubstr("isn't ready yet"));
    EXPECT_EQ(playAndPress("references E \"<b> is missing\"", L"Details"), "&lt;b&gt; is missing");

    const Ks::JSONNode exported(R"({"name":"Arm.stl","status":"complete","fileExport":true})");
    // Set through the node, so that stringify takes care of quoting the path, which may contain
    // backslashes.
    exported["location"] = file("Arm.stl").string();
    addJob("export", exported.stringify().c_str(), Job::fileExport);
    press(L"Show in File Explorer");
    // The reference job above was answered by a message and left the list empty, so this is the
    // one entry.
    EXPECT_THAT(opened, ElementsAre(HasSubstr(local.string())));
    std::filesystem::remove(local / "Arm.stl");
    press(L"Show in File Explorer");
    EXPECT_THAT(message, HasSubstr("cannot be found"));
}

// The lineage in this job doesn't exist, so opening the design must fail. The dialog then stays
// open and the action remains, also after a restart, because the design doesn't count as opened.
TEST_F(JobStatus, ANewDesignPausesOfflineAndCountsAsOpenedOnlyWhenItIs) {
    const auto job = addJob("new", R"({"name":"Arm","status":"complete","newDesignFromLocalWithCloud":1,
        "fileUri":"urn:varn.local:lineage:gone","versionedFileAndLineage":"gone"})",
                            Job::fileImport);
    online(false);
    EXPECT_THAT(rows(), ElementsAre("Arm: Paused"));
    dialog.closeUI();
    // The job turns from paused back to complete, which is a change worth opening the closed
    // dialog for.
    online(true);
    ASSERT_TRUE(dialog.isVisible());
    press(L"Open");
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_EQ(table()->topLevelItem(0)->text(2), "Open");
    restart();
    showJobs();
    EXPECT_EQ(table()->topLevelItem(0)->text(2), "Open");
}

// A text file can't be converted and its row ends as failed, whereas a mesh becomes a design with
// a new extension.
TEST_F(JobStatus, ListsAConversionOnce) {
    upload({file("Notes.txt")});
    Ks::CloudService::convertToVeltra({item("Notes", inbox.id).id, home, L"Notes"});
    EXPECT_TRUE(hasRow("Notes: "));
    waitUntil([&] { return hasRow("Notes: Failed"); });

    Ks::Store::Version stored;
    // A minimal mesh with three corners and one triangle.
    const Path mesh = file("Wedge.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    ASSERT_TRUE(
        service.addVersion({.folderId = home, .name = "Wedge", .extension = "obj", .file = mesh}, stored)
            .isOk());
    // The second request comes while the first conversion is still running, so it returns false
    // and adds no row.
    for (const bool isFirst : {true, false})
        EXPECT_EQ(Ks::CloudService::convertToVeltra({stored.itemId, home, L"Wedge"}), isFirst);
    waitUntil([&] { return hasRow("Wedge.v3d: Complete"); });
    // One row for the upload of the text file and one for each of the two conversions; the mesh
    // went straight to the service and has no upload row.
    EXPECT_EQ(rows().size(), 3u);
}

// Leaving cancels a running conversion, and a new one of the same item may start before the old
// one has ended. Both then have their own rows.
TEST_F(JobStatus, GivesUpAConversionWhenItsUserLeaves) {
    Ks::Store::Version stored;
    const Path mesh = file("Wedge.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    ASSERT_TRUE(
        service.addVersion({.folderId = home, .name = "Wedge", .extension = "obj", .file = mesh}, stored)
            .isOk());
    // Holds the download for long enough that the conversion is surely unfinished when the user
    // leaves.
    run("Store.Answers slow 60000 download");
    // Stays empty until the callback has run. The callback refers to this variable, so the test
    // must wait for it before it returns.
    std::optional<Ks::Status> outcome;
    Ks::CloudService::convertToVeltra({stored.itemId, home, L"Wedge"},
                                      [&](const Ks::Status& status) { outcome = status; });
    showJobs();
    Ku::QTShutdownMenu question(nullptr);
    ASSERT_TRUE(question.hasEntries());
    question.accept();
    EXPECT_TRUE(Ks::CloudService::convertToVeltra({stored.itemId, home, L"Wedge"}))
        << "a conversion can be started again while the cancelled one is still ending";
    run("Store.Answers good");
    waitUntil([&] { return outcome.has_value(); });
    EXPECT_TRUE(Ks::LongWork::wasCancelled(*outcome)) << Ks::ToHString(outcome->toString());
    EXPECT_TRUE(hasRow("Wedge: Cancelled"));
    waitUntil([&] { return hasRow("Wedge.v3d: Complete"); });
}

// With the switch off, a transfer job doesn't open the dialog. With it on, the job goes to its own
// table and stays out of the one for uploads.
TEST_F(JobStatus, TransfersHaveTheirOwnTabWhileTheFeatureIsOn) {
    Ks::Store::Hub team;
    Ks::Store::Project project;
    ASSERT_TRUE(service.createHub("<Team>", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Moved v2", project).isOk());
    const Ks::JSONNode json(
        R"({"name":"Moved v2","projectName":"Moved","targetHubName":"<Team>","status":"failed"})");
    json["targetHubId"] = team.id;
    json["targetProjectId"] = project.id;
    run("Service.Flag vt-retire-personal-hubs false");
    Ks::Switch("isProjectTransferEnabled").set(false);
    const auto job = addJob("transfer", json.stringify().c_str(), Job::ProjectTransfer);
    EXPECT_FALSE(dialog.isVisible());

    Ks::Switch("isProjectTransferEnabled").set(true);
    // Changes nothing in the job, but announces it again, so that the dialog looks at the switch
    // anew.
    job->update([](const Ks::JSONRef&) {});
    ASSERT_TRUE(table("veltraDmTable")->isVisible());
    EXPECT_THAT(rows(), IsEmpty());
    press(L"Details", L"veltraDmTable");
    // The row shows the job's name, while this text uses projectName and escapes the name of the
    // hub.
    EXPECT_THAT(message, HasSubstr("project <b>Moved</b> to <b>&lt;Team&gt;</b>"));
    job->update([](const Ks::JSONRef& json) { json["status"] = "complete"; });
    EXPECT_THAT(rows("veltraDmTable"), ElementsAre("Moved v2: Complete"));
    press(L"Open Project", L"veltraDmTable");
    EXPECT_FALSE(dialog.isVisible());
    waitUntil([&] { return Ks::CloudBrowser::Browser::get()->getLastUsedProjectId() == project.id; });
    EXPECT_EQ(Ks::CloudBrowser::Browser::get()->currentHubId(), team.id);
}

TEST_F(JobStatus, AModuleWaitsForItsJobOrBringsItsOwnTab) {
    showJobs();
    bool wasHeld = false;
    // The command below blocks while its job runs, so this idle task is what tries to close the
    // dialog in the meantime. It notes whether the dialog was still visible and modal.
    Ks::Application::get()->idleTasks()->add([&] {
        dialog.close();
        wasHeld = dialog.isVisible() && dialog.isModal();
    });
    run("Store.Job modal Solve");
    EXPECT_TRUE(wasHeld) << "other work must continue, and the dialog must stay open";
    EXPECT_THAT(rows(), ElementsAre("Solve: Complete"));
    EXPECT_FALSE(dialog.isModal());
    // The job is complete, so this must return at once; if the dialog still waited for it, the
    // test would hang here.
    dialog.waitForModal();

    run("Store.Job simulation Stress");
    EXPECT_TRUE(table("moduleTable")->isVisible());
    waitUntil([&] { return hasRow("Stress: Complete", "moduleTable"); });
    // The simulation is listed in the table for modules, so the one for uploads still has just the
    // row of Solve.
    EXPECT_EQ(rows().size(), 1u);
    restart();
    dialog.showNonModal(Dialog::kSimulationTab);
    EXPECT_TRUE(table()->isVisible())
        << "the simulation tab has no jobs any more, so the other one must be shown";
}

// The bar is animated by script events. More than three show that it moves; after closing, a
// single late event is tolerated, but not a second one within 300 ms.
TEST_F(JobStatus, OnlyABarThatIsSeenMoves) {
    struct Frames : Ks::JavaScriptEventSite {
        void onSendJavaScriptEvent(Ks::JavaScriptEvent&) override { ++count; }
        int count = 0;
    } frames;
    addJob("busy", R"({"name":"Busy","status":"running","showIndeterminateProgressBar":true})");
    Ks::JavaScriptEventSource::get()->subscribe(&frames);
    waitUntil([&] { return frames.count > 3; });
    dialog.closeUI();
    frames.count = 0;
    EXPECT_FALSE(Ks::waitFor([&] { return frames.count > 1; }, 300));
}

TEST_F(JobStatus, OnlyAChangeThatIsSeenIsPainted) {
    // Counts the paint events of the table and returns false, so that they are still handled as
    // usual.
    struct Paints : QObject {
        bool eventFilter(QObject*, QEvent* event) override {
            count += event->type() == QEvent::Paint;
            return false;
        }
        int count = 0;
    } paints;
    std::vector<std::shared_ptr<Job>> jobs;
    // Enough rows that the first and the last one aren't in view together, which the test depends
    // on.
    for (int i = 0; i < 50; ++i)
        jobs.push_back(addJob(std::to_string(i).c_str(), R"({"name":"Arm","status":"complete"})"));
    showJobs();
    // An item view paints on its viewport, so a filter on the table itself would miss these
    // events.
    table()->viewport()->installEventFilter(&paints);
    // Lets earlier painting finish for 100 ms before it resets the count, so that what follows
    // comes from the changed job. The status is changed even if its row is out of view.
    const auto isPainted = [&](const auto& job) {
        Ks::waitFor([] { return false; }, 100);
        paints.count = 0;
        job->setCustomPostCompleteStatus("opened");
        return Ks::waitFor([&] { return paints.count > 0; }, 300);
    };
    // The newest job is the first one in the list.
    EXPECT_TRUE(isPainted(jobs.back()));
    EXPECT_FALSE(isPainted(jobs.front()));
    table()->scrollToBottom();
    EXPECT_TRUE(isPainted(jobs.front()));
    EXPECT_FALSE(isPainted(jobs.back()));
}

// A full disk stalls the saves. Saving the same design again brings up a message, and with the
// scripted answer both saves of it fail while the other design keeps waiting.
TEST_F(JobStatus, StalledSavesCanBeCancelledAndSavedAgain) {
    Ks::Document *const arm = design("Arm"), *const leg = design("Leg");
    const Ks::HString lineage = Ks::ToHString(arm->lineageId());
    showJobs();
    run("Store.Disk full");
    // Leg is saved before Arm, so its row stays below those of Arm.
    saveChange(leg, L"Foot");
    saveChange(arm, L"Elbow");
    waitUntil([] { return job("Arm.v3d")["stuck"].asBool(); });
    run("Test.Answer Continue");
    saveChange(arm, L"Hand");
    waitUntil([&] { return !message.empty(); });
    EXPECT_THAT(message, testing::StartsWith("Arm.v3d failed to upload"));
    EXPECT_EQ(defaultButton, "Cancel") << "a key that the user is just typing must not cancel his uploads";
    EXPECT_THAT(rows(), ElementsAre("Arm.v3d: Failed", "Arm.v3d: Failed", "Leg.v3d: "));
    EXPECT_TRUE(arm->isDirty());

    // Closed so that the action has to load the design again, and the bodies counted below can't
    // come from the document in memory.
    arm->close();
    run("Store.Disk good");
    press(L"Open design");
    EXPECT_FALSE(dialog.isVisible());
    ASSERT_EQ(Ks::ToHString(shown()->lineageId()), lineage);
    // One body from the start and one each from Elbow and Hand.
    EXPECT_EQ(root(shown())->bodies().size(), 3u)
        << "the design must open with the changes that were never uploaded";
    saveChange(shown(), L"Finger");
    online(true);
    // Leg's row has to be the only one left, so the failed saves of Arm must have gone after the
    // design was saved anew.
    waitUntil([&] { return hasRow("Leg.v3d: Complete") && rows().size() == 1; });
}

// Saves of one design are uploaded in order, so what holds up the first one shows on the later
// ones too: a reservation, a refusing service or a lost right to write.
TEST_F(JobStatus, ShowsThatLaterSavesWaitWithTheFirstOne) {
    Ks::Document* const arm = design("Arm");
    showJobs();
    online(false);
    saveChange(arm, L"Elbow");
    saveChange(arm, L"Hand");
    run("Store.Colleague reserve Arm");
    online(true);
    const std::string pending = "Arm.v3d: Save As Latest (Pending)";
    waitUntil([&] { return rows() == std::vector{pending, pending}; });
    EXPECT_THAT(rows(), ElementsAre(pending, pending));
    // Slows the uploads down so that the running state, with its empty status, lasts long enough
    // to be seen.
    run("Store.Answers slow 500 upload");
    run("Store.Colleague release Arm");
    waitUntil([&] { return rows() == std::vector<std::string>{"Arm.v3d: ", "Arm.v3d: "}; });
    EXPECT_THAT(rows(), ElementsAre("Arm.v3d: ", "Arm.v3d: "));
    waitForUploads();

    online(false);
    saveChange(arm, L"Thumb");
    saveChange(arm, L"Palm");
    auto* const store = Ks::CloudService::CloudFileStore::get();
    // Looks at the newest save, which is stuck merely because the one before it can't get through.
    const auto isLastStuck = [] {
        return Manager::get()->jobsOfType(Job::cloudSave).back()->description()["stuck"].asBool();
    };
    run("Store.Answers 503 0 upload");
    online(true);
    waitUntil([&] {
        store->startUploadThreads();  // doesn't wait for the next attempt
        return isLastStuck();
    });
    // The store can be uploading although nothing can arrive for now; scripts look at the second
    // fact and so don't wait through repeated attempts.
    waitUntil([&] { return !store->canUploadsArrive(); });
    EXPECT_TRUE(store->isUploading()) << "more attempts follow, though scripts don't wait for them";
    run("Store.Answers good");
    store->startUploadThreads();
    waitForUploads();
    EXPECT_FALSE(isLastStuck()) << "the service has accepted the save before it";

    online(false);
    saveChange(arm, L"Finger");
    saveChange(arm, L"Nail");
    run("Store.Colleague reserve Arm");
    online(true);
    const auto tellsOfReservation = [] {
        return std::ranges::any_of(Ks::NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.message.find(L"has reserved") != Ks::IString::npos;
        });
    };
    waitUntil(tellsOfReservation);
    EXPECT_TRUE(tellsOfReservation());
    // The right to write is taken away while the saves still wait, so releasing the design makes
    // the service refuse them instead of accepting them.
    run("Store.Colleague role Arm reader");
    Ku::ScriptedAnswers::get()->add(L"Open");
    run("Store.Colleague release Arm");
    waitUntil([&] { return std::ranges::count(rows(), "Arm.v3d: Upload aborted") == 2; });
    EXPECT_EQ(std::ranges::count(rows(), "Arm.v3d: Upload aborted"), 2);
    waitUntil([&] { return !tellsOfReservation(); });
    EXPECT_FALSE(tellsOfReservation()) << "the design is no longer reserved, but refuses the saves";
    run("Store.Colleague role Arm editor");
}

// Signing out is held up while a slow upload of preferences could still succeed, but not when the
// cable is out and waiting would be pointless.
TEST_F(JobStatus, PreferencesOnTheirWayHoldTheUserBackOnlyWhenTheyCanArrive) {
    Ku::OptionFileUtility::setUserId(L"ada");
    Ks::OptionGroup group("JobsTest");
    Ks::Option<Ks::IString> colour{"Colour", L"grey", &group};
    // Changes the option from its default, so that there is something to upload.
    colour(L"green");
    run("Store.Answers slow 60000 preferences");
    // The text is a JSON array with one number, which is taken out of it, so "[1]" sets the switch
    // to 1. Old script entries are cleared before the click on the stay button is queued; the
    // result is false if the user stays.
    const auto signsOut = [](const char* seconds) {
        Ks::Settings::get()->override("switches", "preferencesUploadDialog", Ks::JSONNode(seconds)[0]);
        Ku::DialogScript::get()->clear();
        click({L"stayButton"});
        return Ku::Commands::showOptionsUploadSignoutDialog();
    };
    EXPECT_FALSE(signsOut("[0]"));
    EXPECT_TRUE(signsOut("[1]"))
        << "signing out must wait for the upload of the preferences, without a question";
    run("Service.Cable out");
    EXPECT_TRUE(signsOut("[0]"));
    run("Service.Cable in");
    run("Store.Answers good");
    Ku::OptionFileUtility::forceUploadFiles();
    waitUntil([] { return !Ku::UploadOptionsThread::get()->isRunning(); });
    EXPECT_TRUE(signsOut("[-1]"));
    // The user id is shared state and would otherwise leak into later tests.
    Ku::OptionFileUtility::setUserId({});
}

// Five designs are changed offline and meet different events elsewhere. Arm and Leg were saved by
// a colleague, Hip was converted and renamed, Fin was saved by the same user, and Toe was left
// alone and must not be mentioned.
TEST_F(JobStatus, TellsWhatHappenedElsewhereDuringOfflineWork) {
    const std::vector designs{design("<Arm>"), design("Leg"), design("Hip"), design("Toe"), design("Fin")};
    const Ks::HString hip = Ks::ToHString(designs[2]->lineageId());
    online(false);
    for (Ks::Document* each : designs)
        saveChange(each, L"Mine");
    // The later saves follow the first ones, so they need no notice. Toe has no other changes.
    for (Ks::Document* each : {designs[2], designs[3], designs[4]})
        saveChange(each, L"More of mine");
    for (const char* deed : {"save <Arm>", "save Leg", "convert Hip", "rename Hip \"Left Hip\""})
        run(Ks::HString("Store.Colleague ") + deed);
    // An item id instead of a folder makes this a new version of Fin. It is sent as the user
    // himself, hence the words about another computer.
    Ks::Store::Version fromOtherComputer;
    ASSERT_TRUE(service
                    .addVersion({.itemId = Ks::ToHString(designs[4]->lineageId()),
                                 .file = file("Fin.v3d", "saved on another computer")},
                                fromOtherComputer)
                    .isOk());
    // The user moves the configured design on another computer. The notice must still name the colleague who
    // has converted it.
    Ks::Store::Folder hips;
    ASSERT_TRUE(service.createFolder(home, "Hips", hips).isOk());
    ASSERT_TRUE(service.moveItem(item("Left Hip", home).id, hips.id).isOk());
    // Read after the conversion and the move, so that any later difference would come from the
    // waiting saves.
    const int converted = service.item(hip)->tipVersion;
    online(true);

    // Two notices are expected, one after the other; the button of the second one opens the
    // dialog.
    const std::string told = notices({"OKButton", "jobStatusButton"});
    EXPECT_THAT(told, HasSubstr("\n&lt;Arm&gt;<br>Leg<br>Fin (by you, on another computer)\n"));
    EXPECT_THAT(told, HasSubstr("\n<b>Left Hip</b> converted by <b>Robin Berg</b>\n"));
    waitUntil([&] { return dialog.isVisible(); });
    waitForUploads();
    EXPECT_EQ(service.item(hip)->tipVersion, converted) << "the save must not change the configuration";
    // The converted design now lies in the other folder, so this name in the home folder belongs
    // to the copy made for the user's saves. Its two versions are the two saves, and its three
    // bodies are the first one plus one from each save.
    const Ks::Store::Item copy = item("Left Hip", home);
    EXPECT_EQ(copy.tipVersion, 2);
    EXPECT_NE(partNumber(copy.tipVersionId()), partNumber(service.item(hip)->tipVersionId()));
    EXPECT_EQ(root(open(copy.id))->bodies().size(), 3u);
    for (const auto& notice : Ks::NotificationStore::get()->getNotifications())
        EXPECT_THAT(Ks::ToHString(notice.message), testing::Not(HasSubstr("are the latest now")))
            << "the user has already got a notice about this";
}

TEST_F(JobStatus, TellsOnceWhatHappenedElsewhereIfTheUserHadLeftBefore) {
    const std::vector designs{design("Arm"), design("Hip")};
    online(false);
    for (Ks::Document* each : designs)
        saveChange(each, L"Mine");
    run("Store.Colleague save Arm");
    run("Store.Colleague convert Hip");
    {
        // Going online happens under the context of leaving the application, so the saves arrive
        // but the notices must wait for the next start. The block ends this context before the
        // restart.
        const Ks::OperationContextSetter leaving(Ks::OperationContext::eApplicationExit, L"Test");
        online(true);
        waitForUploads();
    }
    // The user comes back years later.
    const Path history =
        Ks::PathInfo::userDataDirectoryLocal() / "jobs" / (service.currentUserId() + ".jsonl");
    const QString records = QString::fromStdString(Ks::FileUtil::readTextFile(history).value());
    // Replaces the leading digits of each end time, so a time starting with 2026- starts with
    // 2001- afterwards. The notices must appear however old the records are.
    Ks::FileUtil::writeFile(history,
                            QString(records)
                                .replace(QRegularExpression(R"("endTime":"\d+)"), R"("endTime":"2001)")
                                .toStdString());
    restart();
    const std::string told = notices({"OKButton", "OKButton"});
    EXPECT_THAT(told, HasSubstr("\nArm\n"));
    EXPECT_THAT(told, HasSubstr("<b>Hip</b> converted by"));
    // Lets the last notice disappear, so that the check after the next restart can't mistake it
    // for a new one.
    Ks::waitFor([] { return !QApplication::activeModalWidget(); }, 500);
    restart();
    EXPECT_FALSE(Ks::waitFor([] { return QApplication::activeModalWidget(); }, 500));
}

// A colleague's save would normally bring a notice about waiting saves, but these can't be
// uploaded once the project is deleted. No such notice may appear, and the design becomes dirty
// again.
TEST_F(JobStatus, DoesNotPromiseTheUploadOfSavesWhoseProjectIsGone) {
    Ks::Document* const leg = design("Leg");
    online(false);
    saveChange(leg, L"Mine");
    saveChange(leg, L"More of mine");
    run("Store.Colleague save Leg");
    run("Store.DeleteProject \"" + ownProject().name + '"');
    Ku::ScriptedAnswers::get()->add(L"Open");
    std::string told;
    QTimer watch;
    // Closes any modal window and keeps its name, so a wrong notice fails the test instead of
    // blocking it.
    watch.callOnTimeout([&] {
        if (QWidget* const shown = QApplication::activeModalWidget()) {
            told = shown->objectName().toStdString();
            shown->close();
        }
    });
    watch.start(10);
    online(true);
    waitUntil([&] { return leg->isDirty(); });
    // The notice could still come after the design has become dirty, so half a second more is
    // allowed for it.
    Ks::waitFor([&] { return !told.empty(); }, 500);
    EXPECT_EQ(told, "");
}

TEST_F(JobStatus, NamesAWaitingSaveAsAColleagueHasRenamedItsDesign) {
    Ks::Document* const leg = design("Leg");
    online(false);
    saveChange(leg, L"Mine");
    // The order matters: the design is reserved under the name that it has just received.
    for (const char* deed : {"save Leg", "rename Leg \"Left Leg\"", "reserve \"Left Leg\""})
        run(Ks::HString("Store.Colleague ") + deed);
    online(true);
    EXPECT_THAT(notices({"jobStatusButton"}), HasSubstr("\nLeft Leg\n"));
    const auto headings = [] {
        std::vector<Ks::IString> found;
        for (const auto& notice : Ks::NotificationStore::get()->getNotifications())
            found.push_back(notice.heading);
        return found;
    };
    waitUntil([&] { return std::ranges::count(headings(), L"Left Leg") > 0; });
    EXPECT_THAT(headings(), testing::Contains(L"Left Leg"));
    // The text after the name is left open, since the state of the save isn't what this test is
    // about.
    EXPECT_THAT(rows(), ElementsAre(testing::StartsWith("Left Leg.v3d: ")));
    waitUntil([&] { return leg->documentName() == L"Left Leg"; });
    run("Store.Colleague release \"Left Leg\"");
    waitForUploads();
}

// A design is saved offline under a name that another file takes before the upload. The upload
// then gets a free name, and the row must show that name instead of the one the user typed.
TEST_F(JobStatus, NamesANewDesignAsItsProjectDoes) {
    activate(design("Leg"));
    online(false);
    // The name and the click are prepared before the command, because its dialog waits for them.
    run("Test.Dialog editName Arm");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    Ks::Store::Version stored;
    ASSERT_TRUE(
        service
            .addVersion({.folderId = home, .name = "Arm", .extension = "v3d", .file = file("Arm.v3d")},
                        stored)
            .isOk());
    online(true);
    waitForUploads();
    showJobs();
    EXPECT_THAT(rows(), testing::Contains("Arm (2).v3d: Complete"));
}

}  // namespace
