/*
 * Checks how earlier, unsent and newer versions of a design behave in tabs, in assemblies, in the
 * version chooser and in the history panel. Most tests run on the Versions fixture, which gives
 * the local service a design with five versions, so that the number of bodies tells which version
 * a document shows. A test first sets up the service, such as a colleague's save, a slow answer or
 * a lost role, then starts a command and compares the open documents with what the service stores.
 * Answers to dialogs are queued before the command that asks for them, and a task queued
 * beforehand plays the user who acts while a command waits for a slow download. Tests that pause
 * the uploads have to start them again before they can expect a version at the service. Ids are
 * kept across closeAll(), and documents are opened again by them.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/CopySummary.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Service/VersionDeletion.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/FullDisk.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Support/ClicksCancel.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Commands/Collaboration/Versions/CyclonChooseVersionInput.h"
#include "UI/Commands/Collaboration/Versions/HistoryWebController.h"
#include "UI/Commands/Collaboration/Versions/QTCreateMilestoneDialog.h"
#include "UI/Commands/Collaboration/Versions/ShowHistoryController.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMenu>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QTreeView>

using namespace Ks;
using namespace Ku;
using namespace Ku::Commands;
using Tests::ClicksCancel;
using Tests::waitUntil;
using namespace std::string_literals;

namespace {

/// The design "Bracket" has five versions. Each version has as many bodies as its number.
class Versions : public Tests::DesignsInProject {
protected:
    // The members `bracket` and `lineage` are initialized before this body runs, so version 1
    // exists already. The loop runs for 2, 3, 4 and 5 and saves once each time, which makes
    // version 5 the newest. The tests count from there: the next save that arrives becomes version
    // 6.
    Versions() {
        for (int number = 2; number <= 5; ++number)
            addVersion(bracket);
    }
    // A derived destructor runs before that of its base, so the service stops while the base
    // fixture and its documents still exist.
    ~Versions() override { ServiceServer::get()->stop(); }

    // Adds one body and saves, so a design with n bodies gets a version with n + 1. The numbers in
    // the tests depend on exactly one body being added per call.
    static void addVersion(Document* document) {
        addBody(document, L"Rib", 2);
        save(document);
    }
    /// Cuts the connection to the service, or restores it, and waits until the program has followed.
    static void online(bool isOnline) {
        // The command changes the connection itself, and the program notices it later, hence the
        // wait. Tests that set the status of OfflineFileCache directly skip this: they change what
        // the program assumes, not the cable.
        run(isOnline ? "Service.Cable in" : "Service.Cable out");
        waitUntil([isOnline] { return OfflineFileCache::get()->isOnline() == isOnline; });
    }
    /// Saves a new body, cancels the upload and closes all designs. Returns the id of the upload's job.
    IString saveOnlyHere() {
        auto* const store = CloudService::CloudFileStore::get();
        activate(bracket);
        addBody(bracket, L"Only here", 2);
        // The uploads have to stand still before the save. Otherwise it could reach the service
        // before it is cancelled, and it would become version 6 instead of staying on this
        // computer.
        store->stopUploadThreads();
        run("Dashboard.SaveCmd Saved");
        // Entry 0 is the new save only if the queue was empty before, so call this without other
        // saves waiting.
        const IString job = ToIString(store->getAllQueuedFiles().at(0).id);
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(job));
        // Nothing is left in the queue now, so starting the uploads sends nothing. Later saves of
        // the test need them running.
        store->startUploadThreads();
        closeAll();
        return job;
    }
    /// Pauses the uploads, saves two new bodies one after the other, and cancels the second upload. Returns
    /// the ids of both jobs.
    std::pair<IString, IString> saveTwiceAndCancelTheSecond() {
        auto* const store = CloudService::CloudFileStore::get();
        activate(bracket);
        // The uploads are still paused on return, and the first save still waits in the queue. The
        // caller has to start them when that save shall arrive.
        store->stopUploadThreads();
        for (const HString words : {"First", "Second"}) {
            addBody(bracket, L"Only here", 2);
            run("Dashboard.SaveCmd " + words);
        }
        // The queue keeps the order of the saves, so entry 0 belongs to "First" and entry 1 to
        // "Second". The second save contains the body of the first too: from 5 bodies, they have 6
        // and 7.
        const auto saves = store->getAllQueuedFiles();
        const std::pair jobs(ToIString(saves.at(0).id), ToIString(saves.at(1).id));
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(jobs.second));
        return jobs;
    }
    /// Starts the uploads, which the project refuses, and pauses them again.
    static void uploadWithoutRights() {
        auto* const store = CloudService::CloudFileStore::get();
        // The answer and the reader role are both in place before the uploads start, so the first
        // attempt already meets the refusal and any question finds its answer.
        ScriptedAnswers::get()->add(L"Open");
        run("Store.Colleague role Bracket reader");
        store->startUploadThreads();
        // Only the first entry of the queue is examined. An empty queue doesn't count as a
        // refusal, so a save that arrived by mistake can't end this wait.
        waitUntil([&] {
            const auto saves = store->getAllQueuedFiles();
            return !saves.empty() && saves[0].state == CloudService::QueueItem::State::failed;
        });
        // Otherwise the saves would arrive as soon as the user has his role again.
        store->stopUploadThreads();
        run("Store.Colleague role Bracket editor");
    }
    // Only puts the id together and doesn't ask whether such a version exists. An id from here
    // names one fixed version, while `lineage` alone names the design, which opens at its newest
    // state.
    HString urn(int number) const { return Store::versionId(lineage, number); }
    // Reads the name from the service and not from the open design. The service has to know the
    // version, or value() has nothing to return.
    HString milestone(int number) const { return service.version(urn(number)).value().milestone; }
    // Counts what has arrived at the service. A save that waits, was refused or was cancelled
    // doesn't raise it, so a test waits for the uploads before it relies on this number.
    int tip() const { return service.item(lineage).value().tipVersion; }
    // Counts only the bodies of the root component itself, not those of inserted components. The
    // result -1 stands for a document that isn't there, which keeps a component that couldn't be
    // loaded apart from one without bodies.
    static int bodies(const Document* document) {
        return document ? int(root(document)->bodies().size()) : -1;
    }
    /// Opens the only recovery copy.
    const Document* recovered() const {
        // With no copy this returns null, and bodies() turns that into -1, so the caller's
        // comparison fails instead of crashing. With several copies the expectation fails, but the
        // first one is still opened.
        const auto copies = AutoSaveController::get()->getAllRecoverFiles();
        EXPECT_EQ(copies.size(), 1u);
        Status status;
        return copies.empty() ? nullptr : documents->open(copies[0].autoSavedFile, status);
    }

    // Runs the command object with the context of a menu and hands back its Status. Tests use it
    // where they need the error's identifier, while `run` and `attempt` go through the text form
    // of a command.
    static Status start(const wchar_t* id) {
        return command(id)->executeCommand(CommandContext::activeContext(CommandContext::menu));
    }
    static void saveAsLatest() {
        // The click is queued before the command starts, since the dialog appears while the
        // command is running. The wait at the end makes tip() count the new version.
        click({L"save"});
        EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
        waitForUploads();
    }
    static void answerWithName(const wchar_t* name) {
        // The names are the object names of the dialog's text field and button. Call this before
        // the command that opens the dialog. If the command is refused earlier, the answers stay
        // queued and have to be cleared.
        DialogScript::get()->add(L"editName", name);
        click({L"SaveButton"});
    }
    HString createMilestone(int number) const {
        // `extUrn` names the design and `fileUri` the version that gets the name. Tests append
        // further arguments, such as `milestoneName`, to do without the dialog.
        return "Dashboard.CreateMilestoneCmd /o extUrn string::" + lineage +
               " fileUri string::" + urn(number);
    }

    static Comp::ComponentInstance* inserted(const Document* assembly) {
        // Takes the first instance, so the order in which a test inserts its components matters.
        // An assembly without components has none to return.
        return root(assembly)->instances().at(0);
    }
    static int insertedBodies(const Document* assembly) {
        // Gives -1 while the component isn't loaded, because bodies() accepts null.
        return bodies(inserted(assembly)->linkInfo()->toDocument());
    }
    static HString shownVersion(const Document* assembly) {
        // Returns the id of the version that the component shows, to be compared with urn().
        // Unlike insertedBodies(), it needs a component that is loaded.
        return ToHString(inserted(assembly)->linkInfo()->toDocument()->url());
    }
    static void selectInserted() {
        // Works on the design that is active now. Tests with several open designs therefore
        // activate the right one first.
        SelectionMgr::activeSessionSelectionSet()->set(
            {LogicalSelection::make(ObjectPath(inserted(shown())))});
    }
    /// Starts Choose Version for the first component of the design.
    static CyclonChooseVersionInput* startChooser() {
        // The command takes its component from the selection, so the selection comes first. The
        // returned input belongs to the running command, so it can be used only until that command
        // ends. The cast gives null if the input has another class.
        selectInserted();
        start(L"ChooseVersionCmd");
        const auto* const running = InteractiveCommandBaseUtil::activeInteractiveCommand();
        return dynamic_cast<CyclonChooseVersionInput*>(running->commandInputSet()->find(L"ChosenVersion"));
    }
    static bool browserNames(const QString& text) {
        // Looks at all widgets, since the tree has no direct access from here. The search starts
        // at the first row and descends into the children, so a nested component is found too.
        // Without a tree the answer is false, which also satisfies a wait for a text to disappear.
        return std::ranges::any_of(QApplication::allWidgets(), [&](QWidget* widget) {
            const auto* const tree = qobject_cast<QTreeView*>(widget);
            return tree && tree->objectName() == "componentBrowser" &&
                   !tree->model()
                        ->match(tree->model()->index(0, 0), Qt::DisplayRole, text, 1,
                                Qt::MatchContains | Qt::MatchRecursive)
                        .isEmpty();
        });
    }
    static bool isTold(const HString& text) {
        // Searches all notices that are stored at the moment, not just the newest one. A text that
        // an earlier step has caused would therefore count as well.
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [&](const auto& notice) {
            return notice.message.find(ToIString(text)) != IString::npos;
        });
    }
    static bool commit() { return InteractiveCommandBaseUtil::activeInteractiveCommand()->commit(); }
    static void choose(int number) {
        // The version has to be in the chooser's list, and the command has to accept it. Both are
        // checked here, so a later comparison of bodies fails only if the wrong version is shown.
        EXPECT_TRUE(startChooser()->valueFromText(std::to_wstring(number)));
        EXPECT_TRUE(commit());
    }

    /// Sends a message of the page to the panel and returns its answer; "-" if the panel doesn't handle the
    /// message.
    static HString say(const HString& message, const HString& arguments = "{}") {
        HString answer;
        return ShowHistoryController::get()->handle(message, arguments, answer, nullptr) ? answer : "-";
    }

    /// The button below the panel's page.
    static QPushButton* commitButton() {
        // The button isn't part of the web page but a Qt widget beside it, so it is found through
        // the page's parent. It is looked up on each call and no pointer is kept.
        const QWidget* const page = ShowHistoryController::get()->webBrowser()->getQWidget();
        return page->parentWidget()->findChild<QPushButton*>("historyCommit");
    }

    /// Opens an assembly with the components "Bracket" and "Pin" while "Pin" isn't available.
    Document* openWithoutPin(const HString& assembly) {
        // Designs are closed before the cache is cleared. "Pin" then has no local copy, and the
        // service reports it as still being processed, so the assembly opens without it.
        closeAll();
        Tests::clearCache();
        run("Store.Processing Pin");
        return open(assembly);
    }
    /// Starts a command that updates the active design, and closes the design's tab during the download.
    void closeDuring(const HString& command) {
        // After an opening, the program updates the components by itself. This has to end before there is a
        // newer version.
        bool isSettled = false, isClosed = false;
        // This marker is queued behind the tasks that the opening has left, so it gets its turn
        // after them.
        Application::get()->tasks()->add([&] { isSettled = true; }, "After the opening");
        waitUntil([&] { return isSettled; });
        // So each command has something to download: the missing "Pin", or a newer version of "Bracket".
        run("Store.Processing Pin /done");
        run("Store.Colleague save Bracket");
        // The command would find nothing newer if it started before the open design has heard of
        // the colleague's save.
        waitUntil([] { return !inserted(shown())->linkInfo()->toDocument()->isCloudTipVersion(); });
        // The time is so long that the download can't finish by itself during the test. It ends
        // when the task below lets the service answer normally.
        ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
        Application::get()->tasks()->add(
            [&] {
                // The design is closed first and the service answers afterwards. In the other
                // order, the download could be complete before the tab is gone.
                run("Commands.Start CloseDocumentCommand");
                EXPECT_TRUE(service.answers("good").isOk());
                isClosed = true;
            },
            "A click");
        // The task above runs only when the command processes events during its wait. If the
        // command doesn't wait, `isClosed` is still false here and the test stops with the message
        // below.
        attempt("Commands.Start " + command);
        ASSERT_TRUE(isClosed) << command << " must wait for a download";
    }

    // Declared before `lineage`, which reads it during initialization. The pointer isn't const
    // because tests that close the design store the reopened document here, while the id stays the
    // same.
    Document* bracket = design("Bracket");
    const HString lineage = ToHString(bracket->lineageId());
};

// Follows one document, `first`, through its change from version 1 to the latest. It stays the
// same object all the time: read-only at first, then version 6, and version 7 after a normal save.
TEST_F(Versions, AnEarlierVersionBecomesTheLatestAndAllKeepTheirContent) {
    Document* const assembly = design("Frame", {bracket});
    EXPECT_FALSE(isOffered(L"CyclonSaveAsLatestCommand"));
    Document* const first = open(urn(1));
    ASSERT_EQ(bodies(first), 1);
    EXPECT_EQ(first->displayName(), L"Bracket v1");
    EXPECT_TRUE(isOffered(L"CyclonSaveAsLatestCommand"));
    first->markDirty(false);
    // The save has to be refused by its error and also explained by a notice. The change is
    // cleared afterwards, so that it doesn't influence the next command.
    EXPECT_TRUE(attempt("Dashboard.SaveCmd Changed").status.matchingError("READ_ONLY"));
    EXPECT_TRUE(isTold("is not the latest state"));
    first->clearChange();

    // Unsaved changes of the latest version must not be lost.
    addBody(bracket, L"Unsaved", 3);
    // The refusal comes before anything is replaced, so `first` must still be an earlier version
    // afterwards.
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").matchingError("LATEST_CHANGED"));
    EXPECT_TRUE(EarlierVersions::isEarlierVersion(*first));
    bracket->clearChange();

    saveAsLatest();
    EXPECT_EQ(tip(), 6);
    // The restored design has taken the place of the old latest one: there is one tab for the
    // bracket and not two. The frame follows it and now shows the single body of version 1.
    EXPECT_EQ(tabs(), (std::vector<IString>{L"Frame", L"Bracket"}));
    EXPECT_EQ(insertedBodies(assembly), 1);
    EXPECT_FALSE(first->isReadOnly());
    EXPECT_FALSE(isOffered(L"CyclonSaveAsLatestCommand"));

    // The design can be saved normally now, and the version that it came from is unchanged.
    addVersion(first);
    // `first` has moved on to version 7, so opening version 1 has to give another document.
    EXPECT_NE(open(urn(1)), first);
    closeAll();
    // Versions 1, 2 and 5 have kept their own numbers of bodies. Version 6 is made from version 1
    // and has one body, and version 7 adds one to it, which gives two.
    for (const auto& [number, count] : {std::pair{1, 1}, {2, 2}, {5, 5}, {6, 1}, {7, 2}})
        EXPECT_EQ(bodies(open(urn(number))), count) << number;
}

// The save command isn't offered for an earlier version, so its shortcut can't start it. The test
// sends the shortcut as an unavailable one and expects a notice that names the command to use
// instead.
TEST_F(Versions, AnEarlierOneSaysHowItCanBeSaved) {
    addBody(open(urn(1)), L"Rib", 2);
    ASSERT_FALSE(isOffered(L"CyclonSaveCommand"));
    ShortcutEvent save("Ctrl+S");
    ShortcutEventSource::get()->fireUnavailable(save);
    // The notice is created by pending work, so that has to run before the notices are read.
    Application::get()->runPending();
    const auto notices = NotificationStore::get()->getNotifications();
    const auto told = std::ranges::find(notices, L"docutils_unsavable", &NotificationInfo::id);
    ASSERT_NE(told, notices.end());
    EXPECT_THAT(ToHString(told->message), testing::HasSubstr("Save As Latest"));
}

// Renames the design once from the tab of version 1 and once from the latest. Both tabs have to
// follow each time, the earlier one with its " v1", and neither may count as changed by it.
TEST_F(Versions, NoneIsChangedWhenTheirDesignIsRenamed) {
    Document* const first = open(urn(1));
    for (Document* const active : {first, bracket}) {
        activate(active);
        const IString name = active == first ? L"Holder" : L"Clamp";
        run("Document.Rename " + ToHString(name));
        EXPECT_EQ(first->displayName(), name + L" v1");
        EXPECT_EQ(bracket->displayName(), name);
        EXPECT_TRUE(documents->dirtyDocuments().empty());
    }
}

// The bracket itself has no changes here, but its component "Pin" has. Showing another version of
// the bracket, or making version 1 the latest, would remove the only way to the pin's changes, so
// both have to be refused.
TEST_F(Versions, AnotherOneNeverTakesThePlaceOfUnsavedWorkInAComponent) {
    Document* const pin = design("Pin");
    query<Comp::ComponentAssetAdapter>(bracket->activeAsset()->adapter())->insert(pin, root(bracket), {});
    save(bracket);
    Document* const assembly = design("Frame", {bracket});
    // Closes only the tab. The bracket still shows the pin, so the document stays loaded and can
    // be changed through this pointer.
    pin->close();
    addBody(pin, L"Unsaved", 3);
    const auto link = root(assembly)->instances().at(0)->linkInfo();
    EXPECT_THAT(ToHString(EarlierVersions::show(*assembly, *link, urn(1)).toString()),
                testing::HasSubstr("Bracket: Its component Pin has unsaved changes"));
    open(urn(1));
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").matchingError("LATEST_CHANGED"));
    EXPECT_EQ(documents->dirtyDocuments(), std::vector{pin});
}

// Without cached files, version 1 is all that this computer knows of the design. The new version 6
// must still be found as the newest one, and the user's own save must not be announced as somebody
// else's.
TEST_F(Versions, AnEarlierVersionBecomesTheLatestWhereTheLatestWasNeverOpened) {
    closeAll();
    Tests::clearCache();
    open(urn(1));
    saveAsLatest();
    ASSERT_EQ(tip(), 6);
    closeAll();
    EXPECT_EQ(bodies(open(lineage)), 1);
    EXPECT_EQ(shown()->url(), ToIString(urn(6)));
    EXPECT_FALSE(shown()->isReadOnly());
    for (const NotificationInfo& notice : NotificationStore::get()->getNotifications())
        EXPECT_THAT(ToHString(notice.message), testing::Not(testing::HasSubstr("saved elsewhere")));
}

// Opening version 1 doesn't endanger the cancelled save, so there is no recovery copy yet. The
// copy appears when version 1 replaces that save. The tip is 6 and not 7, since the cancelled save
// never got a number.
TEST_F(Versions, ASaveThatNeverLeftThisComputerIsKeptWhenAnEarlierVersionReplacesIt) {
    saveOnlyHere();
    ASSERT_EQ(bodies(open(urn(1))), 1);
    EXPECT_TRUE(AutoSaveController::get()->getAllRecoverFiles().empty());
    saveAsLatest();
    EXPECT_EQ(tip(), 6);
    EXPECT_EQ(AutoSaveController::get()->getAllRecoverFiles().size(), 1u);
}

// The cancelled save has 6 bodies and the service knows 5. The design has to open with 6 until the
// user answers "Don't Save", and then the file, its mark as changed and its job all have to
// disappear together.
TEST_F(Versions, ASaveWhoseUploadWasCancelledIsKeptUntilTheUserGivesItUp) {
    const auto before = bodies(bracket);
    const IString job = saveOnlyHere();
    // Forgets which saves weren't sent, as a restart does.
    CloudService::unsentSaves().clear();
    EXPECT_EQ(bodies(open(lineage)), before + 1);
    EXPECT_TRUE(shown()->isDirty())
        << "only this computer has the changes, so the design must count as unsaved";

    // The recorded step closes the design without an answer to the question about changes. The
    // replay has to fail instead of choosing for the user.
    const auto steps = Tests::newFolder() / "steps.txt";
    FileUtil::writeFile(steps, HString("KuClientCommands.CloseDocumentCmd\n"));
    EXPECT_NE(attempt("Transcripting.Replay \"" + steps.string() + '"').code, 0)
        << "the replay hasn't made these changes, so it must not discard them";
    EXPECT_EQ(bodies(shown()), before + 1);
    EXPECT_TRUE(JobManager::Manager::get()->getJob(job));

    run("Test.Answer \"Don't Save\"");
    run("KuClientCommands.CloseDocumentCmd");
    EXPECT_FALSE(JobManager::Manager::get()->getJob(job)) << "its row would offer a save that is gone";
    EXPECT_EQ(bodies(open(lineage)), before);
    EXPECT_FALSE(shown()->isDirty());
}

// The save that waits has 6 bodies and the cancelled one 7. The design opens with 7 and counts as
// changed, although a save of it is still on its way.
TEST_F(Versions, ACancelledSaveIsKeptWhileAnEarlierOneStillWaits) {
    auto* const store = CloudService::CloudFileStore::get();
    const auto before = bodies(bracket);
    const IString job = saveTwiceAndCancelTheSecond().second;
    closeAll();
    EXPECT_EQ(bodies(open(lineage)), before + 2);
    EXPECT_TRUE(shown()->isDirty()) << "the save that waits doesn't contain the last changes";

    closeAll();
    open(urn(1));
    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    EXPECT_EQ(AutoSaveController::get()->getAllRecoverFiles().size(), 1u);
    EXPECT_FALSE(JobManager::Manager::get()->getJob(job)) << "the recovery copy has taken its place";
    store->startUploadThreads();
    waitForUploads();
    // The waiting first save arrives as version 6, and the restored version 1 follows as version
    // 7.
    EXPECT_EQ(tip(), 7);
}

// Two saves are refused one after the other: one with 6 bodies, and version 1 that was to replace
// it. Saving the replacement elsewhere leaves the first one without a place at the service, so a
// recovery copy has to keep its 6 bodies.
TEST_F(Versions, ARefusedSaveIsKeptWhenAnEarlierVersionThatReplacesItIsSavedElsewhere) {
    auto* const store = CloudService::CloudFileStore::get();
    const auto before = bodies(bracket);
    activate(bracket);
    addBody(bracket, L"Refused", 2);
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    uploadWithoutRights();
    closeAll();

    open(urn(1));
    store->stopUploadThreads();
    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    uploadWithoutRights();
    run("Document.SaveAs Elsewhere");
    CloudService::CloudFileStore::get()->startUploadThreads();
    waitForUploads();
    EXPECT_EQ(bodies(recovered()), before + 1);
}

// The first save is refused, the second was cancelled. When the role returns, the first arrives as
// version 6, but it lacks the second body. The bracket therefore has to stay unsaved after that
// upload.
TEST_F(Versions, ACancelledSaveStaysUnsavedWhenTheRefusedOneBeforeItArrives) {
    saveTwiceAndCancelTheSecond();
    run("Store.Colleague role Bracket reader");
    run("Test.Answer Open");
    CloudService::CloudFileStore::get()->startUploadThreads();
    // The role may be given back only after the refusal has been noticed, or the first save would
    // arrive without ever having been refused.
    waitUntil([&] { return CloudService::isRefused(toPath(bracket->path())); });
    run("Store.Colleague role Bracket editor");
    waitUntil([&] { return tip() == 6; });
    waitForUploads();
    EXPECT_TRUE(bracket->isDirty());
    EXPECT_TRUE(CloudService::isOnlyHere(toPath(bracket->path())));
}

// While the replaced save still waits in the queue, it needs no copy, because it will become a
// version of its own. That changes when the project refuses both saves and the replacement goes
// elsewhere: now the copy with 6 bodies is needed.
TEST_F(Versions, AWaitingSaveIsKeptWhenAnEarlierVersionReplacesItAndTheProjectRefusesBoth) {
    const auto before = bodies(bracket);
    activate(bracket);
    addBody(bracket, L"Waits", 2);
    CloudService::CloudFileStore::get()->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    closeAll();
    open(urn(1));
    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    EXPECT_TRUE(AutoSaveController::get()->getAllRecoverFiles().empty()) << "it will arrive";
    uploadWithoutRights();
    run("Document.SaveAs Elsewhere");
    CloudService::CloudFileStore::get()->startUploadThreads();
    waitForUploads();
    EXPECT_EQ(bodies(recovered()), before + 1);
}

// In the first round the replacement can't be written, in the second it is queued, cancelled and
// discarded. Either way the waiting save is the design's state again, so cancelling it must create
// no recovery copy, and its job must remain to lead the user to it.
TEST_F(Versions, AWaitingSaveNeedsNoRecoveryCopyIfItsReplacementFailsOrIsDiscarded) {
    auto* const store = CloudService::CloudFileStore::get();
    auto* const jobs = JobManager::Manager::get();
    store->stopUploadThreads();
    for (const bool fails : {true, false}) {
        activate(open(lineage));
        addBody(shown(), L"Waits", 2);
        run("Dashboard.SaveCmd Saved");
        const IString waits = ToIString(store->getAllQueuedFiles().at(0).id);
        closeAll();
        open(urn(1));
        click({L"save"});
        if (fails) {
            // The picture still fits on the disk, but not the design.
            const Tests::FullDisk disk(std::filesystem::file_size(toPath(shown()->path())) * 9 / 10);
            EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isError());
        } else {
            EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
            // Entry 0 is still the waiting save, and the replacement was queued behind it as entry
            // 1.
            EXPECT_TRUE(jobs->cancelJob(ToIString(store->getAllQueuedFiles().at(1).id)));
            run("Test.Answer \"Don't Save\"");
        }
        run("KuClientCommands.CloseDocumentCmd");
        EXPECT_TRUE(jobs->cancelJob(waits));
        EXPECT_TRUE(AutoSaveController::get()->getAllRecoverFiles().empty()) << fails;
        EXPECT_TRUE(jobs->getJob(waits)) << "it still offers to open the design";
    }
    store->startUploadThreads();
}

// Once version 1 has replaced the waiting save, cancelling that save needs a recovery copy of it.
// With no space for the copy the cancellation has to be refused with the reason, and the save
// stays in the queue.
TEST_F(Versions, AReplacedSaveThatCantBeCancelledOnAFullDiskSaysSo) {
    auto* const store = CloudService::CloudFileStore::get();
    store->stopUploadThreads();
    activate(bracket);
    addBody(bracket, L"Waits", 2);
    run("Dashboard.SaveCmd Saved");
    const IString waits = ToIString(store->getAllQueuedFiles().at(0).id);
    closeAll();
    open(urn(1));
    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    Status refusal;
    {
        // The full disk ends with these braces, so that the uploads at the end have space again.
        const Tests::FullDisk disk(0);
        EXPECT_FALSE(JobManager::Manager::get()->cancelJob(waits, &refusal));
    }
    EXPECT_THAT(ToHString(refusal.toString()), testing::HasSubstr("The disk is full"));
    store->startUploadThreads();
    waitForUploads();
}

// Both saves are made offline, while a colleague converts the design. Online again, the first save
// becomes a separate design, but the cancelled one, with 7 bodies, fits nowhere and has to go to a
// recovery copy.
TEST_F(Versions, ACancelledSaveIsKeptWhenAColleagueHasConvertedTheDesignAndOnlyAnEarlierOneGotACopy) {
    const auto before = bodies(bracket);
    online(false);
    saveTwiceAndCancelTheSecond();
    closeAll();
    // The program is offline and can't hear of the conversion yet. That is why the design still
    // opens from the local file below.
    run("Store.Colleague convert Bracket");
    EXPECT_EQ(bodies(open(lineage)), before + 2) << "offline, the design opens with the cancelled save";
    EXPECT_TRUE(shown()->isDirty());
    closeAll();
    online(true);
    CloudService::CloudFileStore::get()->startUploadThreads();
    waitForUploads();
    EXPECT_THAT(names(home), testing::Contains("Bracket (2)")) << "the separate copy with the first save";
    EXPECT_EQ(bodies(open(lineage)), before);
    EXPECT_EQ(bodies(recovered()), before + 2);
}

// Has two recovery copies one after the other. Replacing the cancelled second save creates the
// first copy, which the user deletes. Cancelling the first save later, after the conversion, must
// create another copy with that save's 6 bodies.
TEST_F(Versions, ASaveIsKeptIfItIsCancelledAfterALaterOneWasReplacedAndDiscarded) {
    const auto before = bodies(bracket);
    // Opening version 1 while the service can be reached puts it into the cache, so it can be
    // opened offline below.
    open(urn(1));
    online(false);
    const IString first = saveTwiceAndCancelTheSecond().first;
    closeAll();
    open(urn(1));
    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    auto* const recovery = AutoSaveController::get();
    ASSERT_EQ(recovery->getAllRecoverFiles().size(), 1u);
    const IString copy = recovery->getAllRecoverFiles()[0].autoSavedFile;
    // Unlike the fixture's function of the same name, this looks for the identifier of a notice,
    // which is the path of the copy. Pending work runs first, since notices come and go with it.
    const auto isTold = [&copy] {
        Application::get()->runPending();
        return std::ranges::count(NotificationStore::get()->getNotifications(), copy, &NotificationInfo::id) >
               0;
    };
    EXPECT_TRUE(isTold());
    EXPECT_TRUE(recovery->deleteARecoveryFile(copy));
    EXPECT_FALSE(isTold()) << "the notice would lead to a copy that no longer exists";
    closeAll();
    run("Store.Colleague convert Bracket");
    online(true);
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(first));
    EXPECT_EQ(recovery->getAllRecoverFiles().at(0).fileName, L"Bracket (Configuration 1)");
    EXPECT_EQ(bodies(recovered()), before + 1);
    CloudService::CloudFileStore::get()->startUploadThreads();
    waitForUploads();
}

// The third save contains the changes of the cancelled second one, so the row of the second has
// nothing more to offer and has to disappear when the third is queued.
TEST_F(Versions, ACancelledSaveIsNoLongerListedWhenALaterOneWaits) {
    const IString cancelled = saveTwiceAndCancelTheSecond().second;
    EXPECT_TRUE(JobManager::Manager::get()->getJob(cancelled));
    addBody(bracket, L"Third", 2);
    run("Dashboard.SaveCmd Third");
    EXPECT_FALSE(JobManager::Manager::get()->getJob(cancelled))
        << "if an earlier version replaces the later save, the design has neither";
    CloudService::CloudFileStore::get()->startUploadThreads();
    waitForUploads();
}

// The attempt to save under another name fails because nothing can be queued. The design must keep
// its identity then, so the normal save brings its changes to version 6 and no copy is needed.
TEST_F(Versions, ACancelledSaveNeedsNoRecoveryCopyWhenItIsSavedAgainAfterAFailedSaveAs) {
    saveOnlyHere();
    open(lineage);
    withoutQueue([] { EXPECT_NE(attempt("Document.SaveAs Elsewhere").code, 0); });
    ASSERT_EQ(shown()->lineageId(), ToIString(lineage));
    save(shown());
    EXPECT_EQ(tip(), 6);
    EXPECT_TRUE(AutoSaveController::get()->getAllRecoverFiles().empty());
}

// The service gets version 6 with the content of version 1, and then version 5 is deleted. The
// file of version 5 on this computer is now unknown to the service, much like a save that never
// arrived, but it must not be kept as one.
TEST_F(Versions, ADeletedOneIsNotTakenForASaveThatNeverArrived) {
    closeAll();
    Store::Version newer;
    ASSERT_TRUE(service.addVersion({.itemId = lineage, .file = service.content(urn(1))}, newer).isOk());
    ASSERT_TRUE(Store::deleteVersion(urn(5), false).isOk());
    EXPECT_EQ(bodies(open(lineage)), 1);
    EXPECT_TRUE(AutoSaveController::get()->getAllRecoverFiles().empty());
}

// The rack loads the bracket as a component before the bracket gets its own tab. The mark as
// unsaved has to come with that first loading.
TEST_F(Versions, AComponentWhoseUploadWasCancelledStillHasToBeSaved) {
    const HString rack = ToHString(design("Rack", {bracket})->lineageId());
    saveOnlyHere();
    open(rack);
    EXPECT_TRUE(open(lineage)->isDirty()) << "it was already open as a component";
}

// Goes through the same situation twice. The first cancelled save has 6 bodies and arrives with
// the assembly as version 6. The second has 7 and is given up when the assembly closes, so 6 are
// shown again.
TEST_F(Versions, ACancelledSaveOfAComponentIsSavedOrGivenUpWithItsAssembly) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    const auto openWithCancelledSave = [&] {
        // saveOnlyHere() works on `bracket`, and it closes all designs at its end. The pointer
        // therefore has to be renewed before each call.
        bracket = open(lineage);
        JobManager::Manager::get()->remove(saveOnlyHere());
        open(frame);
    };
    openWithCancelledSave();
    EXPECT_EQ(insertedBodies(shown()), 6);
    EXPECT_TRUE(isOffered(L"CyclonSaveCommand"));
    save(shown());
    EXPECT_EQ(tip(), 6);

    openWithCancelledSave();
    EXPECT_EQ(insertedBodies(shown()), 7);
    run("Test.Answer \"Don't Save\"");
    run("KuClientCommands.CloseDocumentCmd");
    EXPECT_EQ(insertedBodies(open(frame)), 6);
    EXPECT_TRUE(UnsavedWork(shown()).changed.empty());
}

// While the component's save is queued, the assembly has nothing to save. Cancelling the upload
// must make the command available again without the assembly being reopened.
TEST_F(Versions, AnOpenAssemblyCanSaveAComponentAgainWhoseUploadIsCancelled) {
    auto* const store = CloudService::CloudFileStore::get();
    Document* const frame = design("Frame", {bracket});
    activate(bracket);
    addBody(bracket, L"Only here", 2);
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    // Closes the tab of the bracket. The document remains loaded as a component of the frame.
    run("KuClientCommands.CloseDocumentCmd");
    activate(frame);
    ASSERT_FALSE(isOffered(L"CyclonSaveCommand"));
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(store->getAllQueuedFiles().at(0).id)));
    store->startUploadThreads();
    EXPECT_TRUE(isOffered(L"CyclonSaveCommand"));
    save(frame);
    EXPECT_EQ(tip(), 6);
    EXPECT_FALSE(isOffered(L"CyclonSaveCommand"));
}

// "Cap" is created inside the frame, and the service has never received it. After reopening, it
// must not count as missing, since its file is here, and saving the frame has to bring it to the
// service.
TEST_F(Versions, ANewComponentWhoseUploadWasCancelledArrivesWithTheNextSaveOfItsAssembly) {
    auto* const store = CloudService::CloudFileStore::get();
    Document* const assembly = design("Frame");
    const HString frame = ToHString(assembly->lineageId());
    run("Document.NewComponentInPlace Cap");
    activate(assembly);
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    // The queue can hold the frame and its new component, so all of its entries are cancelled
    // rather than just the first.
    for (const auto& save : store->getAllQueuedFiles())
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
    store->startUploadThreads();
    closeAll();

    open(frame);
    const HString cap = ToHString(inserted(shown())->linkInfo()->lineageId());
    EXPECT_FALSE(DesignStates::get()->ask(cap).isMissing()) << "it can be saved in its place";
    save(shown());
    EXPECT_TRUE(service.item(cap));
}

// Simulates two moments of a kill. In the first the file is written but not queued, so the design
// has to open as unsaved. In the second a mark is left although the save has arrived, so the
// design opens unchanged and the mark is removed.
TEST_F(Versions, ASaveStillHasToBeSavedAfterAKillBeforeItWasQueued) {
    activate(bracket);
    const auto before = bodies(bracket);
    addBody(bracket, L"Only here", 2);
    withoutQueue([this] {
        Status status;
        bracket->save(status);
    });
    // Set before the designs are closed, so that they end as in a termination from outside. It is
    // reset at once, because the designs opened afterwards belong to a normal session.
    AutoSaveController::get()->remoteTermination(true);
    closeAll();
    AutoSaveController::get()->remoteTermination(false);
    CloudService::unsentSaves().clear();

    EXPECT_EQ(bodies(open(lineage)), before + 1);
    EXPECT_TRUE(shown()->isDirty())
        << "only this computer has the changes, so the design must count as unsaved";

    save(shown());
    // The path is read from the open design, so this has to happen before closeAll().
    const auto mark = CloudService::unsentMark(toPath(shown()->path()));
    closeAll();
    // Leaves the mark of an unsent save, as when the program is killed right after queueing the save.
    std::ofstream{mark};
    EXPECT_FALSE(open(lineage)->isDirty());
    EXPECT_FALSE(std::filesystem::exists(mark)) << "the save has arrived";
}

// Version 5 is in the cache and opens read-only under its own name. Opening version 6 after it
// must give a second document and not the cached one.
TEST_F(Versions, TheLatestOpensBesideTheVersionThatWasCachedBeforeIt) {
    closeAll();
    run("Store.Colleague save Bracket");
    const Document* const fifth = open(urn(5));
    EXPECT_EQ(open(urn(6))->url(), ToIString(urn(6)));
    EXPECT_EQ(tabs(), (std::vector<IString>{L"Bracket v5", L"Bracket"}));
    EXPECT_TRUE(fifth->isReadOnly());
}

// Version 1 is opened and closed first to bring it into the cache. Offline it then opens from
// there, with the changed latest version still open beside it and still writable.
TEST_F(Versions, AnEarlierVersionLeavesTheUnsavedLatestAloneOffline) {
    open(urn(1))->close();
    addBody(bracket, L"Unsaved", 3);
    online(false);
    EXPECT_EQ(bodies(open(urn(1))), 1);
    EXPECT_FALSE(open(urn(2))) << "this version was never downloaded, so it can't open offline";
    EXPECT_FALSE(bracket->isReadOnlyOnDisk());
    online(true);
}

// The argument changes only the name. The document is still version 1 with its one body.
TEST_F(Versions, TheNameLeavesOutTheVersionOnRequest) {
    run("Dashboard.OpenAttachmentCmd /o hideVersionInfo string::true fileUri string::" + urn(1));
    EXPECT_EQ(tabs().back(), L"Bracket");
    EXPECT_EQ(bodies(shown()), 1);
}

// Follows one component through a choice, its undo, saves by others and a replacement. A chosen
// earlier version is a fixed reference that is stored with the assembly. Choosing the newest one
// releases it, and the component follows new versions again.
TEST_F(Versions, AChosenVersionStaysAndTheNewestOneIsFollowed) {
    Document* assembly = design("Frame", {bracket});
    const HString frame = ToHString(assembly->lineageId());
    startChooser();
    EXPECT_FALSE(commit()) << "the current version must not be accepted as a new choice";
    choose(2);
    EXPECT_EQ(insertedBodies(assembly), 2);
    EXPECT_EQ(bodies(bracket), 5);
    waitUntil([] { return browserNames("(v2)"); });
    run("Store.Colleague rename Bracket Lever");
    waitUntil([] { return browserNames("Lever:1 (v2)"); });
    run("Store.Colleague rename Lever Bracket");
    assembly->transactionMgr()->undo();
    EXPECT_EQ(insertedBodies(assembly), 5);
    waitUntil([] { return !browserNames("(v2)"); });
    assembly->transactionMgr()->redo();
    save(assembly);
    // The reference that the service has stored must name version 2, not the version 5 that was
    // the newest at that time.
    EXPECT_EQ(service.references(service.item(frame)->tipVersionId()).at(0).toVersion, 2);

    // The chosen version stays the same when there is a later version, and when another design uses the
    // newest version.
    addVersion(bracket);
    const HString other = ToHString(design("Stand", {bracket})->lineageId());
    closeAll();
    Tests::clearCache();
    assembly = open(frame);
    EXPECT_EQ(insertedBodies(assembly), 2);
    EXPECT_TRUE(inserted(assembly)->linkInfo()->toDocument()->isReadOnly());
    // The other assembly follows the design, which has version 6 by now. Both versions are open at
    // the same time.
    EXPECT_EQ(insertedBodies(open(other)), 6);

    activate(assembly);
    selectInserted();
    run("Commands.Start ReplaceComponentCommand path string::" + lineage);
    EXPECT_EQ(shownVersion(assembly), urn(6)) << "the user has replaced the earlier version by the design";
    EXPECT_FALSE(EarlierVersions::isPinned(*inserted(assembly)->linkInfo()));
    run("Commands.Start UndoCommand");
    EXPECT_EQ(shownVersion(assembly), urn(2));

    run("Store.Colleague save Bracket");
    // Version 7 is the newest here, so choosing it doesn't fix the component.
    choose(7);
    EXPECT_EQ(inserted(assembly)->linkInfo()->toDocument()->url(), ToIString(urn(7)));
    EXPECT_FALSE(EarlierVersions::isPinned(*inserted(assembly)->linkInfo()));

    run("Store.Colleague save Bracket");
    // The component already shows version 7, but version 8 exists now. Choosing the same number
    // again therefore has a meaning: it keeps the component at 7, even after the assembly is
    // opened again.
    choose(7);
    save(assembly);
    closeAll();
    EXPECT_EQ(shownVersion(open(frame)), urn(7)) << "the user has chosen to keep what the assembly showed";
}

// An inserted component follows its design, so an id may be used only if it names the newest
// version. Version 4 is refused, version 5 is accepted and leads to the open bracket itself,
// without a fixed version.
TEST_F(Versions, OnlyTheNewestVersionCanBeInsertedByItsId) {
    Document* const assembly = design("Frame", {design("Pin")});
    // Changing the lineage gives an id that the service doesn't know.
    const HString missing = Store::versionId(lineage + "0", 1);
    for (const HString command : {"ReplaceComponentCommand", "VeltraImportCommand"}) {
        SCOPED_TRACE(command);
        const auto insert = [&](const HString& version) {
            selectInserted();
            return ToHString(attempt("Commands.Start " + command + " path string::" + version).message);
        };
        const auto before = root(assembly)->instances().size();
        EXPECT_THAT(insert(urn(4)), testing::HasSubstr("use Choose Version"));
        EXPECT_THAT(insert(missing), testing::HasSubstr("can't be downloaded"));
        EXPECT_EQ(root(assembly)->instances().size(), before);
        EXPECT_EQ(insert(urn(5)), "");
        const auto link = root(assembly)->instances().back()->linkInfo();
        EXPECT_EQ(link->toDocument(), bracket);
        EXPECT_FALSE(EarlierVersions::isPinned(*link));
    }
    activate(bracket);
    addBody(bracket, L"On its way", 2);
    CloudService::CloudFileStore::get()->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    newDesign(L"Stand");
    // A later save is queued, so version 5 isn't the newest state any more, although the service
    // doesn't have the later one yet.
    EXPECT_NE(attempt("Commands.Start VeltraImportCommand path string::" + urn(5)).code, 0);
    CloudService::CloudFileStore::get()->startUploadThreads();
}

// Builds frames 1, 2 and 3 with brackets of 5, 6 and 7 bodies, and then a bracket with 8. Opening,
// loading as a stored design and exporting have to show the same bracket for a frame.
TEST_F(Versions, EachVersionOfAnAssemblyShowsTheSameComponentsEverywhere) {
    Document* const assembly = design("Frame", {bracket});
    const HString frame = ToHString(assembly->lineageId()), first = ToHString(assembly->url());
    addBody(bracket, L"Rib", 2);
    addVersion(assembly);  // saves the bracket too
    addVersion(bracket);
    EXPECT_EQ(insertedBodies(open(first)), 5)
        << "the earlier version must show its own components, even while the latest version is open";
    EXPECT_EQ(insertedBodies(assembly), 7);
    addVersion(assembly);
    addVersion(bracket);

    closeAll();
    Tests::clearCache();
    // The expected values: the frame itself shows the newest bracket with 8 bodies. Frame version
    // 2 was saved together with the bracket of 6, and version 1 was saved when the bracket had 5.
    for (const auto& [number, count] : {std::pair{3, 8}, {2, 6}, {1, 5}}) {
        SCOPED_TRACE(number);
        // The design itself shows the newest bracket, its newest version the one with which it was saved.
        const HString version = number == 3 ? frame : Store::versionId(frame, number);
        EXPECT_EQ(insertedBodies(open(version)), count);
        StoredDesign stored;
        // Loads the version without opening it in the window, a way of its own to find the
        // components.
        ASSERT_TRUE(stored.load(version).isOk());
        EXPECT_EQ(insertedBodies(&stored.document()), count);
        const ExportedDistributedDesignFile archive(Tests::newFolder() / "frame.v3z");
        Status status;
        ASSERT_TRUE(archive.writeStored(version).isOk());
        EXPECT_EQ(insertedBodies(documents->open(archive.getRootAssemblyPath(status), status)), count);
    }

    closeAll();
    online(false);
    EXPECT_EQ(insertedBodies(open(first)), 5);
    online(true);

    // An earlier version also shows its own components when the assembly is a component itself.
    const Document* const rig = design("Rig", {open(frame)});
    // The rig now shows version 1 of the frame, one level further down. Its bracket has to be the
    // one with 5 bodies and not the newest.
    choose(1);
    EXPECT_EQ(insertedBodies(inserted(rig)->linkInfo()->toDocument()), 5);

    // A copy of the earlier version keeps that version's components, and so does the earlier version itself
    // when it becomes the latest.
    closeAll();
    open(first);
    Ku::DialogScript::get()->add(L"editName", L"Old");
    click({L"SaveButton"});
    start(L"CyclonSaveAsCommand");
    waitForUploads();
    closeAll();
    EXPECT_EQ(insertedBodies(open(item("Old", home).id)), 5);
    open(first);
    saveAsLatest();
    closeAll();
    EXPECT_EQ(insertedBodies(open(frame)), 5);
}

// The rig reaches the same hinge in two ways: through version 1 of the frame and directly. Through
// the frame, the bracket has to have its 5 bodies from then, and directly the 6 of today, both
// within one loaded design.
TEST_F(Versions, AStoredDesignShowsOneComponentAsItWasAndAsItIs) {
    Document* const hinge = design("Hinge", {bracket});
    Document* const frame = design("Frame", {hinge});
    addVersion(bracket);
    addVersion(frame);
    Document* const rig = design("Rig", {frame, hinge});
    choose(1);
    save(rig);
    StoredDesign stored;
    ASSERT_TRUE(stored.load(ToHString(rig->lineageId())).isOk());
    const Document* const frameThen = inserted(&stored.document())->linkInfo()->toDocument();
    EXPECT_EQ(insertedBodies(inserted(frameThen)->linkInfo()->toDocument()), 5);
    EXPECT_EQ(insertedBodies(root(&stored.document())->instances().at(1)->linkInfo()->toDocument()), 6);
}

// A new version isn't taken into an open assembly by itself. The command fetches it, asks the
// service anew instead of relying on what was reported, and leaves chosen versions alone.
TEST_F(Versions, UpdateReferencesFetchesWhatOthersHaveSaved) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    Document* const assembly = open(frame);
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
    // Runs the waiting tasks, to show that none of them updates the component before the user asks
    // for it.
    Application::get()->tasks()->executeAll();
    EXPECT_EQ(shownVersion(assembly), urn(5)) << "saved only after the assembly was opened";
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(shownVersion(assembly), urn(6));
    EXPECT_FALSE(assembly->isDirty()) << "whoever only looks at it must not reserve it";
    EXPECT_FALSE(assembly->transactionMgr()->canUndo()) << "Undo would change nothing that the user can see";

    run("Store.Answers slow 200");
    run("Store.Colleague save Bracket");
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(shownVersion(assembly), urn(7)) << "a slow service reports the new version only later";
    run("Store.Answers 503");
    EXPECT_THAT(ToHString(attempt("Commands.Start XRefsBUComputeCmd").message),
                testing::HasSubstr("does not answer"));
    run("Store.Answers good");

    // From here on the component is fixed at version 2. Both update commands have to leave it
    // there and say why.
    choose(2);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(insertedBodies(assembly), 2);
    EXPECT_THAT(run("Document.DumpOODReferences"),
                testing::HasSubstr("Bracket]\t\tIt stays at the version that was chosen"));
    selectInserted();
    EXPECT_THAT(ToHString(attempt("Commands.Start GetLatestComponentCommand").message),
                testing::HasSubstr("stays at the version that was chosen"));
}

// Each case changes the component in another way and then checks Undo and Redo. An update either
// offers no Undo, or Undo takes back exactly one step, which is the change of the version or the
// body that was added before it.
TEST_F(Versions, UndoTakesBackAChangeOfAComponentsVersionOrNothingAtAll) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    const HString stand = ToHString(design("Stand", {bracket})->lineageId());
    Document* assembly = nullptr;
    const auto start = [](const HString& command) {
        // Returns a function instead of running the command, since the table is built before an
        // assembly is open. It hides the fixture's function of the same name.
        return [command] {
            selectInserted();
            run("Commands.Start " + command);
        };
    };
    // These are markers, not ids. The newest number grows with each case, so `expected` translates
    // them only when it compares.
    const HString newest = "newest", former = "the one before", none = "no step";
    const struct {
        HString name;
        std::function<void()> act;
        /// Which version the assembly shows then, and after Undo.
        HString shown, undone;
    } cases[]{
        {"Update References", start("XRefsBUComputeCmd"), newest, none},
        {"Get Latest", start("GetLatestComponentCommand"), newest, none},
        {"Choose Version, the newest", [&] { choose(tip()); }, newest, none},
        {"Choose Version, an earlier one", [] { choose(2); }, urn(2), former},
        {"Replace Component", start("ReplaceComponentCommand path string::" + pin), Store::versionId(pin, 1),
         former},
        {"another assembly updates it",
         [&] {
             open(stand);
             waitUntil([&] { return shownVersion(assembly) == urn(tip()); });
             activate(assembly);
         },
         newest, newest},
    };
    for (const auto& [name, act, shown, undone] : cases) {
        SCOPED_TRACE(name);
        const auto expected = [&](const HString& version) {
            // Each case has one colleague's save after the opening, so the version before is tip()
            // - 1. If the newest is 7, then "the one before" means 6. Other values are ids already
            // and stay as they are.
            return version == newest ? urn(tip()) : version == former ? urn(tip() - 1) : version;
        };
        closeAll();
        assembly = open(frame);
        const int before = bodies(assembly);
        addBody(assembly, L"Earlier step", 2);
        run("Store.Colleague save Bracket");
        waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
        act();
        EXPECT_EQ(shownVersion(assembly), expected(shown));
        EXPECT_EQ(isOffered(L"UndoCommand"), undone != none);
        // A choice of version 2 is a step of its own: Undo restores the version, and the added
        // body stays, which gives `before` + 1. When another assembly caused the update, Undo
        // finds the body as its last step, which gives `before`.
        const bool isOwnStep = shown != undone && undone != none;
        if (undone != none) {
            run("Commands.Start UndoCommand");
            EXPECT_EQ(shownVersion(assembly), expected(undone));
            EXPECT_EQ(bodies(assembly), before + isOwnStep);
            run("Commands.Start RedoCommand");
        }
        EXPECT_EQ(shownVersion(assembly), expected(shown));
        EXPECT_EQ(bodies(assembly), before + 1);
        save(assembly);
        closeAll();
        assembly = open(frame);
        EXPECT_EQ(shownVersion(assembly), expected(shown));
        // The assembly has been saved with the result of this case. The component is brought back
        // to the newest bracket, because the next case expects to start there.
        if (shown == urn(2))
            choose(tip());
        else if (shown != newest)
            start("ReplaceComponentCommand path string::" + lineage)();
        if (assembly->isDirty())
            save(assembly);
    }
}

// The user changes version 5 while a colleague saves version 6. Closing the tab drops the changes,
// but the assembly must show version 5 again and still know that it is outdated, not jump to
// version 6.
TEST_F(Versions, AComponentStaysOutdatedWhenItsTabIsClosedWithoutSaving) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    const Document* const assembly = open(frame);
    Document* const component = open(lineage);
    run("Store.Colleague reserve Bracket");
    addBody(component, L"Unsaved", 3);
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !component->isCloudTipVersion(); });
    component->close();
    waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
    EXPECT_EQ(shownVersion(assembly), urn(5));
}

/// The ways in which the user's changes leave a component that other designs show.
class LeftComponent : public Versions, public testing::WithParamInterface<const char*> {};
// The empty value stands for closing the tab. The others are commands that save the design
// elsewhere, and the one that ends with a space gets a file path appended by the test.
INSTANTIATE_TEST_SUITE_P(, LeftComponent,
                         testing::Values("", "Commands.Start CyclonSaveAsCommand",
                                         "KuCommands.SaveDocumentAsCmd "));

// Three numbers of bodies tell the states apart: 6 is version 5 with the user's change, 5 is
// version 5 without it, and 2 is the colleague's version 6. After the changes have left, the
// assembly has to show 5, and 2 only after an update.
TEST_P(LeftComponent, StaysAsItWasInItsAssemblyAfterADownload) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    const HString stand = ToHString(design("Stand", {bracket})->lineageId());
    closeAll();
    Document* const assembly = open(frame);
    Document* const component = open(lineage);
    run("Store.Colleague reserve Bracket");
    addBody(component, L"Unsaved", 3);
    {
        // Acts as the colleague until the end of the block. His version is stored with the content
        // of version 2, so that it can't be confused with version 5.
        const LocalServiceActor colleague("robin");
        Store::DesignVersion version({.itemId = lineage, .file = service.content(urn(2))});
        Store::Version created;
        ASSERT_TRUE(version.prepare().isOk());
        ASSERT_TRUE(version.store(home, created).isOk());
    }
    waitUntil([&] { return !component->isCloudTipVersion(); });
    // The other assembly wants the newest bracket, which starts the download. The file arrives in
    // the cache, but the open bracket has changes and must not be exchanged.
    open(stand);
    Application::get()->tasks()->executeAll();
    EXPECT_EQ(CloudService::CloudFileStore::get()->fileById(lineage)->versionUrn, urn(6));
    EXPECT_EQ(insertedBodies(assembly), 6) << "the version is downloaded, but the user's changes stay";
    const HString saveAs = GetParam();
    if (saveAs.empty()) {
        component->close();
    } else {
        activate(component);
        DialogScript::get()->add(L"editName", L"Copy");
        click({L"SaveButton"});
        run(saveAs.ends_with(' ') ? saveAs + (Tests::newFolder() / "Copy.v3d").string() : saveAs);
    }
    EXPECT_EQ(insertedBodies(assembly), 5);
    EXPECT_EQ(shownVersion(assembly), urn(5));
    waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
    activate(assembly);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(insertedBodies(assembly), 2);
}

// The bracket sits two levels down, in a frame inside the rig. Each round saves a newer bracket
// and updates the rig, once after another step, once during a running command and once through
// another open design.
TEST_F(Versions, UpdateReferencesReachesTheComponentsOfComponents) {
    Document* const frame = design("Frame", {bracket});
    const HString stand = ToHString(design("Stand", {bracket})->lineageId());
    const HString rig = ToHString(design("Rig", {frame})->lineageId());
    closeAll();
    const Document* const assembly = open(rig);
    const auto saveAsColleague = [&] {
        run("Store.Colleague save Bracket");
        const Document* const shownFrame = inserted(assembly)->linkInfo()->toDocument();
        // The wait looks at the inner bracket, since that is the document that becomes outdated.
        // The update would otherwise find nothing to do.
        waitUntil([&] { return !inserted(shownFrame)->linkInfo()->toDocument()->isCloudTipVersion(); });
        return shownFrame;
    };
    const Document* const inner = saveAsColleague();
    run("KuCommands.AddNamedViewCmd");
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(shownVersion(inner), urn(6));
    EXPECT_FALSE(isOffered(L"UndoCommand")) << "it would take back the view and not the update";
    selectInserted();
    run("Commands.Start MoveCommand");
    run("Commands.SetInput MoveX 30");
    saveAsColleague();
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(shownVersion(inner), urn(7));
    // The move was started before the update and is still running. Cancelling it must put the
    // frame back to 0, so the update may neither end nor confirm it.
    run("Commands.Start CancelCommand");
    EXPECT_EQ(inserted(assembly)->transform().origin().x, 0) << "a running command can still be cancelled";
    saveAsColleague();
    const Document* const other = open(stand);
    waitUntil([&] { return shownVersion(other) == urn(8); });
    EXPECT_EQ(shownVersion(other), urn(8))
        << "an open design with an older version must not prevent the update";
    EXPECT_EQ(shownVersion(inner), urn(8));
}

// All four parts have a newer version, and each download takes at least 1500 ms. One after the
// other they would need 6000 ms, so staying below that shows that they overlap.
TEST_F(Versions, UpdateReferencesDownloadsAllComponentsTogether) {
    const HString rack = ToHString(
        design("Rack", {design("Left"), design("Right"), design("Top"), design("Bottom")})->lineageId());
    closeAll();
    Document* const assembly = open(rack);
    const auto outdated = [&] {
        return std::ranges::count_if(Utility::getTopologicallySortedChildren(assembly),
                                     [](const Document* part) { return !part->isCloudTipVersion(); });
    };
    for (const char* part : {"Left", "Right", "Top", "Bottom"})
        run("Store.Colleague save "s + part);
    waitUntil([&] { return outdated() == 4; });
    constexpr int eachDownload = 1500;
    ASSERT_TRUE(service.answers("slow", eachDownload, "download").isOk());
    QElapsedTimer clock;
    clock.start();
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_LT(clock.elapsed(), 4 * eachDownload);
    EXPECT_EQ(outdated(), 0);
}

// Three frames get a newer version whose component can't be found without asking `User`. The first
// frame is updated, the cancellation comes with the second, and the third must not be touched. One
// of three is then up to date. The second round repeats this one level further down.
TEST_F(Versions, UpdateReferencesEndsWhenTheUserCancels) {
    struct User : LinkResolverBase {
        bool onGetFullPath(const std::shared_ptr<LinkInfo>&, IString&) override {
            // The second request plays the user who cancels: the progress of a nested piece of
            // work is cancelled while the update is running. Returning false means that this
            // object knows no path.
            if (++updates == 2)
                LongWork::run(L"Reading", [](Progress& progress) { progress.cancel(); });
            return false;
        }
        int updates = 0;
    };
    for (const HString holder : {"Rack", "Rig"}) {
        SCOPED_TRACE(holder);
        std::vector<HString> frames;
        for (const char* side : {" Left", " Middle", " Right"})
            frames.push_back(ToHString(design(holder + side)->lineageId()));
        const auto frame = [&](std::size_t number) {
            return documents->documentsByLineage(ToIString(frames[number])).at(0);
        };
        const auto upToDate = [&] {
            // Adds up three truth values, so the result is the number of frames that are up to
            // date, from 0 to 3.
            return frame(0)->isCloudTipVersion() + frame(1)->isCloudTipVersion() +
                   frame(2)->isCloudTipVersion();
        };
        Document* assembly = design(holder, {frame(0), frame(1), frame(2)});
        if (holder == "Rig")
            assembly = design("Rig with Rig", {assembly});
        // These become the newest versions of the frames. Opening one asks `User` for the file of its pin.
        std::vector<HString> newest;
        for (const HString& each : frames)
            newest.push_back(ToHString(design("New " + each, {design("Pin " + each)})->url()));
        const HString opened = ToHString(assembly->lineageId());
        closeAll();
        open(opened);
        // After an opening, the program updates the components by itself. This has to end before there are
        // newer versions.
        bool isSettled = false;
        Application::get()->tasks()->add([&] { isSettled = true; }, "After the opening");
        waitUntil([&] { return isSettled; });
        for (std::size_t i = 0; i < frames.size(); ++i) {
            run("Store.Colleague save \"" + service.item(frames[i])->name + '"');
            // The colleague's version 2 gets the content of another design, one that has a pin
            // inside. Opening it therefore asks `User`, which the frame's own content wouldn't do.
            std::filesystem::copy_file(service.content(newest[i]),
                                       service.content(Store::versionId(frames[i], 2)),
                                       std::filesystem::copy_options::overwrite_existing);
        }
        waitUntil([&] { return upToDate() == 0; });
        User user;
        LinkResolverMgr::get()->setHighestPriorityLinkResolver(&user);
        EXPECT_TRUE(LongWork::wasCancelled(start(L"XRefsBUComputeCmd")));
        EXPECT_EQ(user.updates, 2) << "nothing may be opened after the cancellation";
        EXPECT_EQ(upToDate(), 1) << "what was updated before stays";
    }
}

// All ten parts get a newer version. The text "and 2 more" means that the notice names eight of
// them and only counts the rest.
TEST_F(Versions, TheNoticeOfManyNewerComponentsNamesOnlyTheFirst) {
    const auto part = [this](int number) { return design("Part " + std::to_string(number)); };
    design("Rack",
           {part(0), part(1), part(2), part(3), part(4), part(5), part(6), part(7), part(8), part(9)});
    for (int number = 0; number < 10; ++number)
        run("Store.Colleague save \"Part " + std::to_string(number) + '"');
    const auto isShort = [] {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.message.find(L", and 2 more</b>") != IString::npos;
        });
    };
    waitUntil(isShort);
    EXPECT_TRUE(isShort());
}

// The change comes while the newest version is being downloaded, after the update has decided to
// replace the component. The program has to look again after the download and leave the changed
// document open.
TEST_F(Versions, AComponentThatIsChangedWhileItsNewestVersionComesStaysOpen) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    const Document* const assembly = open(frame);
    Document* const component = inserted(assembly)->linkInfo()->toDocument();
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !component->isCloudTipVersion(); });
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    Application::get()->tasks()->add(
        [&] {
            EXPECT_FALSE(assembly->transactionMgr()->currentTransaction())
                << "the update must not leave an open transaction, or the user's next changes would be part "
                   "of it";
            addBody(component, L"Unsaved", 3);
            EXPECT_TRUE(service.answers("good").isOk());
        },
        "A change");
    attempt("Commands.Start XRefsBUComputeCmd");
    EXPECT_TRUE(component->isOpen() && component->isDirty());
}

// Version 6 existed when version 2 was opened, so the user could know of it. Version 7 came later
// and has to lead to a question. Without an answer nothing is saved, and with it the result is
// version 8.
TEST_F(Versions, SaveAsLatestAsksAboutAVersionThatWasSavedSinceTheEarlierOneWasOpened) {
    closeAll();
    run("Store.Colleague save Bracket");
    open(urn(2));
    click({L"save"});
    run("Store.Colleague save Bracket");
    EXPECT_FALSE(start(L"CyclonSaveAsLatestCommand").isOk());
    EXPECT_EQ(tip(), 7);
    ScriptedAnswers::get()->add(L"Save As Latest");
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    waitForUploads();
    EXPECT_EQ(tip(), 8);
    for (const auto& notice : NotificationStore::get()->getNotifications())
        EXPECT_THAT(ToHString(notice.message), testing::Not(testing::HasSubstr("are the latest now")));
}

// In the first round the colleague saves before version 2 gets its tab, which needs no question.
// In the second he saves once more afterwards. What counts is the time of the tab, not the time
// when the version was chosen in the assembly.
TEST_F(Versions, SaveAsLatestOfAChosenVersionAsksOnlyAboutWhatWasSavedSinceItGotItsTab) {
    for (const bool isSavedSince : {false, true}) {
        design(isSavedSince ? "Stand" : "Frame", {bracket});
        choose(2);
        run("Store.Colleague save Bracket");
        const Document* const chosen = open(urn(2));
        if (isSavedSince) {
            run("Store.Colleague save Bracket");
            ASSERT_EQ(open(urn(2)), chosen) << "showing the tab again must not hide the question";
        }
        click({L"save"});
        EXPECT_EQ(start(L"CyclonSaveAsLatestCommand").matchingError("NEWER_VERSION"), isSavedSince);
        waitForUploads();
        closeAll();
        // closeAll() has ended the old document, and the next round inserts `bracket` again.
        bracket = open(lineage);
    }
}

// The component gets into an open assembly in five ways, without a tab of its own. A colleague's
// save after that has to lead to the question, even though the tab in which the user saves is
// opened later.
TEST_F(Versions, SaveAsLatestOfAComponentAsksAboutAVersionThatCameWhileItsAssemblyWasOpen) {
    const HString pinHolder = ToHString(design("Pin holder", {design("Pin")})->lineageId()),
                  holder = ToHString(design("Holder", {bracket})->lineageId()),
                  file = (Tests::newFolder() / "Holder.v3d").string();
    run("Document.Save " + file);
    const HString openIt = "Commands.Start CyclonOpenAttachmentCommand fileUri string::";
    // After each function the bracket has to be the first component of the active design. The loop
    // relies on this when it looks up `part`.
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"opened", [&] { run(openIt + holder); }},
        {"opened as a file", [&] { run("KuCommands.OpenDocCmd " + file); }},
        {"inserted",
         [&] {
             newDesign(L"Frame");
             run("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
         }},
        {"replaced",
         [&] {
             run(openIt + pinHolder);
             selectInserted();
             run("Commands.Start ReplaceComponentCommand path string::" + lineage);
         }},
        {"closed with changes", [&] {
             run(openIt + holder);
             Document* const assembly = shown();
             addBody(open(lineage), L"Lug", 3);
             shown()->close();
             activate(assembly);
         }}};
    for (const auto& [way, comes] : ways) {
        SCOPED_TRACE(way);
        closeAll();
        comes();
        Document* const part = inserted(shown())->linkInfo()->toDocument();
        ASSERT_EQ(ToHString(part->lineageId()), lineage);
        run("Store.Colleague save Bracket");
        waitUntil([part] { return !part->isCloudTipVersion(); });
        // The change keeps the document in use. Without it, opening the design below could
        // exchange the outdated component for the newest version.
        addBody(part, L"Lug", 3);
        run(openIt + holder);
        ASSERT_EQ(open(lineage), part);
        click({L"save"});
        EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").matchingError("NEWER_VERSION"));
        ScriptedAnswers::get()->add(L"Save As Latest");
        EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
        waitForUploads();
    }
}

// Uploads a file as a new version of the open design, which becomes version 6 at the service while
// the open bracket is still at 5. A save then must not cover it silently, and after the user's
// consent it becomes version 7.
TEST_F(Versions, AnUploadedVersionIsNotUndoneByTheOpenDesign) {
    const TemporaryFile file("v3d");
    std::filesystem::copy_file(service.content(urn(1)), file.path());
    const auto request = std::make_shared<JSONNode>(R"({"type": "part"})");
    (*request)["CyclonItemId"] = lineage;
    Status status;
    ASSERT_TRUE(CloudService::CloudFileStore::get()->importDocument(file.path(), request, status));
    waitForUploads();
    ASSERT_EQ(tip(), 6);
    waitUntil([&] { return !bracket->isCloudTipVersion(); });
    addBody(bracket, L"Rib", 2);
    EXPECT_NE(attempt("Dashboard.SaveCmd Saved").code, 0)
        << "a save must not replace the colleague's version without a question";
    // Only "Cancel" may be used up by the command. If "OK" is still there afterwards, no second
    // message was shown.
    for (const wchar_t* answer : {L"Cancel", L"OK"})
        ScriptedAnswers::get()->add(answer);
    EXPECT_TRUE(start(L"CyclonRefreshDocumentCommand").isError());
    IString rest;
    EXPECT_TRUE(ScriptedAnswers::get()->take(rest) && rest == L"OK")
        << "after a cancelled close there must be no message";
    ScriptedAnswers::get()->add(L"Save As Latest");
    save(bracket);
    waitUntil([&] { return bracket->isCloudTipVersion(); });
    EXPECT_EQ(tip(), 7);
}

// The queue holds the user's save and behind it an uploaded file with the content of version 1.
// The file doesn't contain the user's body, so cancelling the save has to mark the design as
// changed, although a later version is on its way.
TEST_F(Versions, AnUploadedVersionDoesNotContainASaveThatIsCancelledBeforeIt) {
    auto* const store = CloudService::CloudFileStore::get();
    activate(bracket);
    addBody(bracket, L"Only here", 2);
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    const auto request = std::make_shared<JSONNode>(R"({"type": "part"})");
    (*request)["CyclonItemId"] = lineage;
    Status status;
    ASSERT_TRUE(store->importDocument(service.content(urn(1)), request, status));
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(store->getAllQueuedFiles().at(0).id)));
    EXPECT_TRUE(bracket->isDirty()) << "only this computer has the changes";
    store->startUploadThreads();
    waitForUploads();
}

// The design is closed while each of three commands waits for a download. Not a single document
// may be open afterwards, which shows that the command neither reopens the design nor leaves its
// components behind.
TEST_F(Versions, ADesignThatIsClosedDuringADownloadStaysClosed) {
    const HString frame = ToHString(design("Frame", {bracket, design("Pin")})->lineageId());
    for (const char* command :
         {"CyclonRefreshDocumentCommand", "VeltraComputeUnresolvedCommand", "XRefsBUComputeCmd"}) {
        openWithoutPin(frame);
        closeDuring(command);
        EXPECT_EQ(documents->documents(), 0) << command;
    }
}

// Uses 40 parts with a newer version each. When the frame is closed, the downloads that have begun
// may finish, but the rest must not be started. So some parts have to be here, but not all.
TEST_F(Versions, TheComponentsOfAClosedDesignAreNoLongerDownloaded) {
    constexpr int moreThanAtOnce = 40;
    Document* const frame = design("Frame");
    std::vector<Store::Version> parts(moreThanAtOnce);
    // Used twice for each part. The first call creates the design and writes its ids into `part`,
    // and the second finds the id there and adds a version. The number in the name is the position
    // of the part in the vector.
    const auto store = [&](Store::Version& part) {
        EXPECT_TRUE(service
                        .addVersion({.itemId = part.itemId,
                                     .folderId = home,
                                     .name = "Part " + std::to_string(&part - parts.data()),
                                     .extension = "v3d",
                                     .file = service.content(urn(1))},
                                    part)
                        .isOk());
    };
    for (Store::Version& part : parts) {
        store(part);
        Status status;
        query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())
            ->insert(EarlierVersions::openForReference(part.id, status), root(frame), {});
    }
    std::ranges::for_each(parts, store);
    const Document* const last = Utility::getTopologicallySortedChildren(frame).back();
    waitUntil([&] { return !last->isCloudTipVersion(); });
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    Application::get()->tasks()->add(
        [&] {
            frame->close();
            EXPECT_TRUE(service.answers("good").isOk());
        },
        "A click");
    activate(frame);
    run("Commands.Start XRefsBUComputeCmd");
    // Compares the cached version with the newest one, whose number the second call of `store` has
    // left in `part`.
    const auto isHere = [](const Store::Version& part) {
        return CloudService::CloudFileStore::get()->fileById(part.itemId)->versionNumber == part.number;
    };
    EXPECT_TRUE(std::ranges::any_of(parts, isHere));
    EXPECT_FALSE(std::ranges::all_of(parts, isHere));
}

// The frame has a tab and is also a component of the open rig. Closing the tab during the download
// ends only the session: the rig has to keep the same document, without a change.
TEST_F(Versions, ATabThatIsClosedDuringADownloadLeavesTheDesignToItsAssembly) {
    const HString frame = ToHString(design("Frame", {bracket, design("Pin")})->lineageId());
    const HString rig = ToHString(design("Rig", {shown()})->lineageId());
    for (const char* command :
         {"CyclonRefreshDocumentCommand", "VeltraComputeUnresolvedCommand", "XRefsBUComputeCmd"}) {
        const Document* const assembly = openWithoutPin(rig);
        const Document* const tab = open(frame);
        closeDuring(command);
        EXPECT_EQ(inserted(assembly)->linkInfo()->toDocument(), tab) << command;
        EXPECT_FALSE(SessionMgr::documentSession(tab)) << command;
        EXPECT_FALSE(tab->isDirty()) << command;
    }
}

/// Clicks in the window while this design is opened and a component is downloaded for which the user has
/// chosen a version.
class ClickDuringOpening : DocumentEventSite {
public:
    // Listens from construction to destruction, so an object of this class has to exist before the
    // design is opened. It reacts to the first opening of the design with this lineage, in
    // whatever version.
    ClickDuringOpening(const HString& lineage, std::function<void()> click)
        : lineage_(ToIString(lineage)), click_(std::move(click)) {
        DocumentEventSource::get()->subscribe(this);
    }
    // The click is taken out when it is used. If it is still here, the event never came, and the
    // test would have passed without checking anything.
    ~ClickDuringOpening() { EXPECT_FALSE(click_) << "the design was not opened"; }

private:
    void documentHalfOpened(DocumentEvent& event) override {
        if (event.document()->lineageId() != lineage_ || !click_)
            return;
        // Without its cached copy, the component has to be downloaded. The service answers only at the click.
        for (const auto& [name, link] : event.document()->linkMgr()->allLinkInfos()) {
            // Only components at a chosen version lose their file. They are the ones whose
            // download has to happen during the opening, so the test needs such a component in the
            // design.
            if (EarlierVersions::isPinned(*link))
                std::filesystem::remove(
                    CloudService::CloudFileStore::get()->fileById(ToHString(link->versionUrn()))->localPath);
        }
        EXPECT_TRUE(LocalService::get()->answers("slow", 60000, "download").isOk());
        Application::get()->tasks()->add(
            [click = std::exchange(click_, {})] {
                // The service may answer again before the click is carried out, because the click
                // itself can open designs that need it.
                EXPECT_TRUE(LocalService::get()->answers("good").isOk());
                click();
            },
            "A click");
    }
    const IString lineage_;
    std::function<void()> click_;
};

// The frame has no tab yet while it is being opened, so the close command hits the pin, which is
// still the active design. The pin has to disappear and the frame still has to open completely.
TEST_F(Versions, ATabCanBeClosedWhileAnotherDesignIsOpened) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    choose(2);
    save(shown());
    closeAll();
    // Keeps the path and not the document, which no longer exists when the path is looked up.
    const IString left = open(pin)->path();
    const ClickDuringOpening user(frame, [] { run("Commands.Start CloseDocumentCommand"); });
    const Document* const opened = open(frame);
    EXPECT_FALSE(documents->document(left));
    EXPECT_EQ(shown(), opened);
    EXPECT_EQ(insertedBodies(opened), 2);
}

// The rig loads the frame as a component, and during this the user opens the frame himself. Both
// have to end with one document that has a tab and no longer counts as opened for reference only.
TEST_F(Versions, AComponentThatIsOpenedWhileItsAssemblyOpensAsksAboutItsChanges) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    choose(2);
    save(shown());
    const HString rig = ToHString(design("Rig", {shown()})->lineageId());
    closeAll();
    const ClickDuringOpening user(frame, [&] { open(frame); });
    const Document* const component = inserted(open(rig))->linkInfo()->toDocument();
    EXPECT_TRUE(SessionMgr::documentSession(component));
    EXPECT_FALSE(component->openedForReference());
}

// Version 1 of the rig contains the frame, and its latest version doesn't. Making version 1 the
// latest has to fetch the frame's component, and meanwhile the open latest rig is changed. The
// command has to check for changes again after the download and leave everything as it was.
TEST_F(Versions, ChangesToTheLatestSurviveWhileAnEarlierVersionFetchesItsComponents) {
    Document* const frame = design("Frame", {bracket});
    choose(2);
    const HString lineageOfFrame = save(frame);
    Document* const rig = design("Rig", {frame});
    const HString first = ToHString(rig->url());
    selectInserted();
    run("Commands.Start DeleteCommand");
    const HString lineageOfRig = save(rig);
    closeAll();
    Document* const latest = open(lineageOfRig);
    const Document* const earlier = open(first);
    const Document* const shownThen = inserted(earlier)->linkInfo()->toDocument();
    click({L"save"});
    const ClickDuringOpening user(lineageOfFrame, [&] { addBody(latest, L"Unsaved", 3); });
    ASSERT_TRUE(start(L"CyclonSaveAsLatestCommand").matchingError("LATEST_CHANGED"));
    EXPECT_TRUE(latest->isOpen() && latest->isDirty());
    EXPECT_TRUE(EarlierVersions::isEarlierVersion(*earlier));
    EXPECT_EQ(inserted(earlier)->linkInfo()->toDocument(), shownThen);
}

// The frame was saved with version 5 of the bracket. Inserting it into another design has to bring
// version 6, as opening it would.
TEST_F(Versions, AnInsertedAssemblyShowsTheNewestComponents) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    const HString rig = ToHString(design("Rig")->lineageId());
    closeAll();
    run("Store.Colleague save Bracket");
    Tests::clearCache();
    const Document* const into = open(rig);
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + frame);
    EXPECT_EQ(shownVersion(inserted(into)->linkInfo()->toDocument()), urn(6));
}

// The rig shows version 1 of the frame with the bracket of that time, version 5. The newest
// bracket is opened and closed meanwhile. Neither may influence the other: the chosen frame keeps
// 5, read-only, and the stand gets 6.
TEST_F(Versions, TheComponentsOfAChosenVersionStayOutOfOtherDesigns) {
    Document* const frame = design("Frame", {bracket});
    const HString stand = ToHString(design("Stand", {bracket})->lineageId());
    addVersion(bracket);
    addVersion(frame);
    const HString rig = ToHString(design("Rig", {frame})->lineageId());
    closeAll();
    const Document* const assembly = open(rig);
    choose(1);
    open(lineage)->close();
    const Document* const chosen = inserted(assembly)->linkInfo()->toDocument();
    ASSERT_EQ(shownVersion(chosen), urn(5));
    EXPECT_TRUE(inserted(chosen)->linkInfo()->toDocument()->isReadOnly());
    EXPECT_EQ(shownVersion(open(stand)), urn(6));
}

// Both versions of the frame were saved with bracket version 5. The earlier one keeps it, while
// the latest follows to version 6. The order matters: the earlier version is open first, so it
// could be changed by the later opening.
TEST_F(Versions, AnOpenEarlierVersionKeepsItsComponentsWhenTheLatestOpensBesideIt) {
    Document* const frame = design("Frame", {bracket});
    const HString first = ToHString(frame->url());
    addVersion(frame);
    const HString latest = ToHString(frame->lineageId());
    closeAll();
    run("Store.Colleague save Bracket");
    const Document* const earlier = open(first);
    ASSERT_EQ(shownVersion(earlier), urn(5));
    const Document* const newest = open(latest);
    waitUntil([&] { return shownVersion(newest) == urn(6); });
    EXPECT_EQ(shownVersion(newest), urn(6));
    EXPECT_EQ(shownVersion(earlier), urn(5));
}

// The earlier version has to load its own copy of the bracket, since the open one has changes. The
// open one has 6 bodies after the change and 7 after the save, which the latest frame shows, while
// the earlier version stays at 5.
TEST_F(Versions, AnOpenEarlierVersionKeepsAComponentThatIsChangedLater) {
    Document* const frame = design("Frame", {bracket});
    const HString first = ToHString(frame->url());
    addVersion(frame);
    addBody(bracket, L"Unsaved", 3);
    Document* const earlier = open(first);
    EXPECT_EQ(insertedBodies(earlier), 5)
        << "unsaved changes from before the opening must not be visible in the earlier version";
    EXPECT_TRUE(inserted(earlier)->linkInfo()->toDocument()->isReadOnly());
    addVersion(bracket);
    EXPECT_EQ(insertedBodies(earlier), 5) << "later changes must not be visible in the earlier version";
    EXPECT_EQ(insertedBodies(frame), 7);
}

// A copy of version 1 and the restored version 1 are both normal designs afterwards. Their
// brackets, fixed as long as the frame was an earlier version, have to follow the new bracket with
// 6 bodies.
TEST_F(Versions, WhatBecomesOfAnEarlierVersionFollowsItsNewestComponents) {
    Document* const frame = design("Frame", {bracket});
    const HString first = ToHString(frame->url());
    addVersion(frame);
    closeAll();
    Document* const copy = open(first);
    answerWithName(L"Old Frame");
    start(L"CyclonSaveAsCommand");
    waitForUploads();
    // `copy` has become the new design through the save, so version 1 is opened here as another
    // document.
    Document* const restored = open(first);
    saveAsLatest();
    addVersion(open(lineage));
    EXPECT_EQ(insertedBodies(copy), 6);
    EXPECT_EQ(insertedBodies(restored), 6);
}

// Version 1 of the frame shows the bracket with 5 bodies, and the newest bracket isn't in the
// cache. Downloads fail from here on, and saving as latest still has to succeed, because the
// result shows the bracket that is already open.
TEST_F(Versions, TheLatestNeedsNoComponentsThatItDoesNotShow) {
    Document* const frame = design("Frame", {bracket});
    const HString first = ToHString(frame->url());
    addVersion(bracket);
    addVersion(frame);
    closeAll();
    Tests::clearCache();
    const Document* const restored = open(first);
    ASSERT_EQ(insertedBodies(restored), 5);
    ASSERT_TRUE(service.answers("absent", 0, "download").isOk());
    saveAsLatest();
    EXPECT_FALSE(EarlierVersions::isEarlierVersion(*restored));
    EXPECT_EQ(insertedBodies(restored), 5);
}

// The pin is two levels below the frame. The user changed its version 1, while the colleague saved
// version 2. Making the frame's version 2 the latest would save the user's pin over the
// colleague's, so it has to be refused with the pin's name.
TEST_F(Versions, TheLatestNeverPassesOverWhatAColleagueSavedInsideAComponent) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    Document* const frame = design("Frame", {holder});
    // The colleague's first frame shows his pin.
    for (const char* const saved : {"Pin", "Frame", "Frame"})
        run(HString("Store.Colleague save ") + saved);
    waitUntil([&] { return !pin->isCloudTipVersion(); });
    addBody(pin, L"Unsaved", 3);
    const Document* const earlier = open(Store::versionId(ToHString(frame->lineageId()), 2));
    click({L"save"});
    EXPECT_THAT(ToHString(start(L"CyclonSaveAsLatestCommand").toString()),
                testing::HasSubstr("Pin: An older"));
    EXPECT_TRUE(EarlierVersions::isEarlierVersion(*earlier));
    const auto pinTip = [&] { return service.item(ToHString(pin->lineageId())).value().tipVersion; };
    EXPECT_EQ(pinTip(), 2);

    // Saving the frame asks about the frame and about the pin, since the colleague has saved both meanwhile.
    run("Store.Colleague save Frame");
    waitUntil([&] { return !frame->isCloudTipVersion(); });
    activate(frame);
    for (int designs = 0; designs < 2; ++designs)
        ScriptedAnswers::get()->add(L"Save As Latest");
    run("Dashboard.SaveCmd Saved");
    waitForUploads();
    EXPECT_EQ(pinTip(), 3);
    EXPECT_FALSE(frame->isDirty());
}

// While an earlier frame with an older pin is being opened, the user inserts another design with
// the same pin. That one has to show the pin's newest version. The first 2 below counts the bodies
// of the bracket, the second those of the pin.
TEST_F(Versions, ADesignThatIsInsertedWhileAnEarlierVersionOpensShowsTheNewestComponents) {
    Document* const pin = design("Pin");
    const HString stand = ToHString(design("Stand", {pin})->lineageId());
    Document* const frame = design("Frame", {bracket, pin});
    choose(2);
    save(frame);
    const HString latest = ToHString(frame->lineageId()), earlier = ToHString(frame->url());
    addVersion(pin);
    addVersion(frame);
    const HString rig = ToHString(design("Rig")->lineageId());
    closeAll();
    const Document* const into = open(rig);
    const ClickDuringOpening user(
        latest, [&] { run("Commands.Start VeltraImportCommand DashboardImportFile string::" + stand); });
    ASSERT_EQ(insertedBodies(open(earlier)), 2);
    EXPECT_EQ(insertedBodies(inserted(into)->linkInfo()->toDocument()), 2);
}

// Another open assembly still holds version 5 of the bracket. It has no changes, so it must not
// keep the new design from getting version 6.
TEST_F(Versions, AnInsertedDesignIsTheNewestThoughAnotherAssemblyShowsAnOlderVersion) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    const Document* const assembly = open(frame);
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
    run("KuCommands.NewDocumentCmd");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
    EXPECT_EQ(shownVersion(shown()), urn(6));
}

// The update has to open the new version before it gives up the old one. A damaged file then
// leaves version 1 of the frame with its bracket in place, both for the update and for opening the
// design directly.
TEST_F(Versions, AnAssemblyKeepsTheOlderComponentWhenItsNewestVersionCannotBeRead) {
    Document* const frame = design("Frame", {bracket});
    const HString lineageOfFrame = ToHString(frame->lineageId());
    const HString rig = ToHString(design("Rig", {frame})->lineageId());
    closeAll();
    const Document* const assembly = open(rig);
    run("Store.Colleague save Frame");
    waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
    const auto stored = service.content(Store::versionId(lineageOfFrame, 2));
    const TemporaryFile intact("v3d");
    // The intact file is only moved aside, so that it can be put back later to show that the same
    // update works then.
    std::filesystem::rename(stored, intact.path());
    FileUtil::writeFile(stored, "damaged");

    const auto expectOlder = [&](const char* after) {
        const Document* const component = inserted(assembly)->linkInfo()->toDocument();
        ASSERT_TRUE(component && component->isOpen()) << after;
        EXPECT_EQ(ToHString(component->url()), Store::versionId(lineageOfFrame, 1)) << after;
        EXPECT_EQ(insertedBodies(component), 5) << after << ": it must still have its own components";
    };
    EXPECT_NE(attempt("Commands.Start XRefsBUComputeCmd").code, 0);
    expectOlder("Update References");
    attempt("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + lineageOfFrame);
    EXPECT_TRUE(isTold("The file is damaged"));
    expectOlder("Open");

    std::filesystem::rename(intact.path(), stored);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(shownVersion(assembly), Store::versionId(lineageOfFrame, 2));
    closeAll();
    // A document that a failed attempt had left behind would be counted here.
    EXPECT_EQ(documents->documents(), 0);
}

// Two tabs follow the bracket, so its place isn't the last one. A tab that was closed and added
// anew would end up behind them.
TEST_F(Versions, TheNewestVersionTakesThePlaceOfTheOlderOneAmongTheTabs) {
    design("Frame");
    design("Rig");
    const auto place = [](const Document* document) {
        return ApplicationBar::get()->indexOf(SessionMgr::documentSession(document));
    };
    const int before = place(bracket);
    activate(bracket);
    run("Store.Colleague save Bracket");
    run("Commands.Start CyclonRefreshDocumentCommand");
    EXPECT_EQ(ToHString(shown()->url()), urn(6));
    EXPECT_EQ(place(shown()), before);
    EXPECT_EQ(ApplicationBar::get()->currentIndex(), before);
}

// Opening an outdated design exchanges it for the newest version, by its design id or by the id of
// that version. This has to stop as soon as the user would lose something, and a step that can
// still be redone counts as well.
TEST_F(Versions, OpeningAnOutdatedDesignShowsTheNewestVersionUnlessItHasChanges) {
    int newest = 5;
    for (const bool byVersion : {false, true}) {
        run("Store.Colleague save Bracket");
        ++newest;
        open(byVersion ? urn(newest) : lineage);
        ASSERT_EQ(ToHString(shown()->url()), urn(newest));
        EXPECT_FALSE(shown()->isReadOnlyOnDisk());
    }
    run("Document.PartNumber Mine");
    run("Commands.Start UndoCommand");
    run("Store.Colleague save Bracket");
    open(lineage);
    // Redo works only if opening the design has left the document alone. A newly loaded one would
    // have no steps to repeat.
    run("Commands.Start RedoCommand");
    ASSERT_EQ(run("Document.PartNumber"), "Mine");
    run("Commands.Start UndoCommand");
    open(urn(++newest));
    ASSERT_EQ(ToHString(shown()->url()), urn(newest));

    Document* const changed = shown();
    // The change is made offline, so that the design is certainly changed before it hears of the
    // colleague's save.
    online(false);
    addBody(changed, L"Tower", 8);
    run("Store.Colleague save Bracket");
    online(true);
    open(lineage);
    EXPECT_EQ(shown(), changed);
}

// The bracket has changes on version 5, and version 6 is opened beside it as a read-only document.
// The banner and both commands have to explain this case differently from an ordinary earlier
// version, which is checked at the end with version 5.
TEST_F(Versions, TheLatestOneCanBeComparedWithChangesToAnOlderOne) {
    activate(bracket);
    online(false);
    addBody(bracket, L"Tower", 8);
    run("Store.Colleague save Bracket");
    online(true);
    const Document* const latest = open(urn(6));
    ASSERT_NE(latest, bracket);
    EXPECT_FALSE(DesignStates::get()->of(*latest).has(DesignState::newerVersion));
    const auto reason = [] { return ToolbarManager::get()->toolbarById("ReadOnlyBanner")->item(1)->text(); };
    EXPECT_EQ(reason(), L"Latest state, opened to compare");
    for (const wchar_t* command : {L"CyclonSaveAsLatestCommand", L"CyclonRefreshDocumentCommand"})
        EXPECT_THAT(ToHString(start(command).toString()), testing::HasSubstr("older state of this design"));

    // Once the user has decided against his changes, the same command leads to the latest state for editing.
    bracket->clearChange();
    bracket->close();
    run("Commands.Start CyclonRefreshDocumentCommand");
    EXPECT_EQ(ToHString(shown()->url()), urn(6));
    EXPECT_FALSE(shown()->isReadOnlyOnDisk());

    open(urn(5));
    EXPECT_EQ(reason(), L"This is not the latest state");
}

// Only the program's status is set to offline here. The command has to refuse before it closes the
// design. The status is restored before the checks, so that a failure doesn't leave the program
// offline.
TEST_F(Versions, AnOutdatedDesignIsNotOpenedAgainOffline) {
    activate(bracket);
    run("Store.Colleague save Bracket");
    waitUntil([this] { return !bracket->isCloudTipVersion(); });
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    const auto result = attempt("Commands.Start CyclonRefreshDocumentCommand");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    EXPECT_THAT(ToHString(result.message), testing::HasSubstr("Go online"));
    EXPECT_EQ(shown(), bracket);
}

// The file is damaged at the service before the command downloads it. The command notices this
// only when it reads the file, and the old document has to be there still.
TEST_F(Versions, ADesignStaysOpenWhenItsNewestVersionCannotBeRead) {
    activate(bracket);
    run("Store.Colleague save Bracket");
    FileUtil::writeFile(service.content(urn(6)), "damaged");
    const auto result = attempt("Commands.Start CyclonRefreshDocumentCommand");
    EXPECT_THAT(ToHString(result.message), testing::HasSubstr("The file is damaged"));
    EXPECT_EQ(shown(), bracket);
    EXPECT_EQ(bodies(bracket), 5);
}

// The newest frame asks for its bracket while it opens, and this object cancels at the first
// request. The frame has to come back at version 1, complete with the bracket and its 5 bodies.
TEST_F(Versions, ADesignReturnsWhenTheUserCancelsOpeningItsNewestVersion) {
    struct User : LinkResolverBase {
        bool onGetFullPath(const std::shared_ptr<LinkInfo>&, IString&) override {
            // `exchange` returns the old value, so only the first request cancels. Requests that
            // come while version 1 returns find true and pass.
            if (!std::exchange(hasCancelled, true))
                LongWork::run(L"Reading", [](Progress& progress) { progress.cancel(); });
            return false;
        }
        bool hasCancelled = false;
    } user;
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    open(frame);
    run("Store.Colleague save Frame");
    LinkResolverMgr::get()->setHighestPriorityLinkResolver(&user);
    EXPECT_TRUE(LongWork::wasCancelled(start(L"CyclonRefreshDocumentCommand")));
    ASSERT_TRUE(user.hasCancelled && shown());
    EXPECT_EQ(ToHString(shown()->url()), Store::versionId(frame, 1));
    EXPECT_EQ(insertedBodies(shown()), 5);
}

// Version 6 of the bracket is damaged and isn't cached, so the frame opens without the component,
// which gives -1. The chooser has to work for such a component too, since choosing version 5 is
// the way out.
TEST_F(Versions, AComponentWhoseNewestVersionCannotBeReadCanShowTheVersionBeforeIt) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    addVersion(open(lineage));
    closeAll();
    CloudService::CloudFileStore::get()->removeFromCache(lineage);
    FileUtil::writeFile(service.content(urn(6)), "damaged");
    const Document* const assembly = open(frame);
    ASSERT_EQ(insertedBodies(assembly), -1);
    choose(5);
    EXPECT_EQ(insertedBodies(assembly), 5);
}

// The changed bracket at version 5 can't be exchanged, and a second document for the same design
// isn't opened for the new one. The insertion therefore uses the outdated document and has to say
// so.
TEST_F(Versions, TheUserHearsWhyAnInsertedDesignIsAnOlderVersion) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    Document* const component = inserted(open(frame))->linkInfo()->toDocument();
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !component->isCloudTipVersion(); });
    addBody(component, L"Unsaved", 3);
    run("KuCommands.NewDocumentCmd");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
    EXPECT_EQ(inserted(shown())->linkInfo()->toDocument(), component);
    EXPECT_TRUE(isTold("without the newest changes. An older state of this design is open"));
}

// The bracket is being edited inside the frame, so it is the target of the insertion as well as
// its source. The refusal has to come before the outdated bracket is replaced by version 6.
TEST_F(Versions, AnOlderVersionThatIsEditedInPlaceStaysWhenItIsInsertedIntoItself) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    const Document* const assembly = open(frame);
    const Document* const edited = inserted(assembly)->linkInfo()->toDocument();
    selectInserted();
    run("Commands.Start EditInPlaceCmd");
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !edited->isCloudTipVersion(); });
    const auto result = attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
    EXPECT_THAT(ToHString(result.message), testing::HasSubstr("into itself"));
    EXPECT_EQ(inserted(assembly)->linkInfo()->toDocument(), edited);
}

// The frame is opened offline without the bracket's file, so its first component is empty.
// Inserting the bracket once more loads it, and the first component, which insertedBodies() reads,
// has to show it too.
TEST_F(Versions, ADesignThatWasMissingIsShownOnceItIsInserted) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    ASSERT_TRUE(CloudService::CloudFileStore::get()->removeFromCache(lineage).isOk());
    online(false);
    const Document* const assembly = open(frame);
    online(true);
    ASSERT_EQ(insertedBodies(assembly), -1);
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
    EXPECT_EQ(insertedBodies(assembly), 5);
}

// The two tasks start further Undo commands while the first one is still working. They have to
// wait for each other. The three steps are the deletion, the choice of version 2 and the
// insertion, so no component is left at the end.
TEST_F(Versions, UndoIsFinishedBeforeTheNextOneBegins) {
    const Document* const other = design("Pin");
    Document* const assembly = design("Frame", {bracket});
    choose(2);
    run("Commands.Start DeleteCommand");
    activate(const_cast<Document*>(other));
    run("Commands.Start CloseDocumentCommand");
    activate(assembly);
    for (int i = 0; i < 2; ++i)
        Application::get()->tasks()->add([] { run("Commands.Start UndoCommand"); }, "A key");
    run("Commands.Start UndoCommand");
    const Transaction* const steps = assembly->transactionMgr()->sessionTransaction();
    waitUntil([&] { return steps->undoneChanges().size() == 3; });
    EXPECT_TRUE(root(assembly)->instances().empty());
}

// Two steps shall be undone, and the second needs a download, during which a body is added. The
// deletion has been undone by then, but undoing the choice would now pass over the new body, so
// the command has to stop. The frame has its first body and the new one.
TEST_F(Versions, UndoOfSeveralStepsLeavesAloneWhatIsDoneMeanwhile) {
    Document* const other = design("Pin");
    Document* const assembly = design("Frame", {bracket});
    choose(2);
    run("Commands.Start DeleteCommand");
    activate(other);
    run("Commands.Start CloseDocumentCommand");
    activate(assembly);
    std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(urn(2))->localPath);
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    Application::get()->tasks()->add(
        [&] {
            addBody(assembly, L"Meanwhile", 3);
            EXPECT_TRUE(service.answers("good").isOk());
        },
        "A change");
    run("Commands.Start UndoDropDownCommand TransactionIndex int::1");
    EXPECT_EQ(insertedBodies(assembly), 2) << "only the later one of two steps must be undone";
    EXPECT_EQ(bodies(assembly), 2);
}

// A component is one document in all assemblies, so Undo in one of them could drop changes that
// were made in another. Undo has to refuse while the bracket is changed, work after the save, and
// Redo has to refuse in the same way.
TEST_F(Versions, UndoAndRedoNeverReplaceAComponentThatWasChangedInAnotherAssembly) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    Document* const assembly = open(frame);
    choose(2);
    choose(5);
    const auto changeElsewhere = [&] {
        addBody(inserted(assembly)->linkInfo()->toDocument(), L"Unsaved", 3);
    };
    changeElsewhere();
    EXPECT_THAT(ToHString(attempt("Commands.Start UndoCommand").message),
                testing::HasSubstr("would replace Bracket, which has unsaved changes"));
    EXPECT_EQ(insertedBodies(assembly), 6);
    save(assembly);
    EXPECT_EQ(tip(), 6) << "the component's changes must be saved with its assembly";
    // Takes back the choice of version 5, so version 2 is shown. The next Undo takes back the
    // choice of version 2 and leads to the bracket that follows its design.
    run("Commands.Start UndoCommand");
    EXPECT_EQ(insertedBodies(assembly), 2);

    run("Commands.Start UndoCommand");
    changeElsewhere();
    EXPECT_NE(attempt("Commands.Start RedoCommand").code, 0);
    EXPECT_FALSE(UnsavedWork(assembly).changed.empty())
        << "closing the assembly must ask about these changes";
}

// Version 2 of the frame was saved together with bracket version 6, and version 3 of the frame
// shows bracket 8. Version 6 is therefore still needed by the frame's history and can't be
// deleted, while version 7 can.
TEST_F(Versions, AVersionSavedWithItsAssemblyIsInUseAsLongAsTheAssemblysHistoryShowsIt) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    Document* const assembly = open(frame);
    selectInserted();
    run("Commands.Start EditInPlaceCmd");
    addBody(inserted(assembly)->linkInfo()->toDocument(), L"Together", 3);
    run("Commands.Start EndEditInPlaceCmd");
    save(assembly);
    ASSERT_EQ(tip(), 6);
    for (int number = 7; number <= 8; ++number)
        addVersion(open(lineage));
    addVersion(assembly);
    EXPECT_TRUE(Store::deleteVersion(urn(6), false).matchingError("IN_USE"));
    EXPECT_TRUE(Store::deleteVersion(urn(7), false).isOk()) << "no version of the assembly shows this one";
    EXPECT_EQ(insertedBodies(open(Store::versionId(frame, 2))), 6);
}

// The frame is fixed at version 2, which is deleted although it is in use. The second argument
// decides that: with false, the test above gets the error "IN_USE". What uses the frame afterwards
// has to name the missing version or leave it out.
TEST_F(Versions, ADeletedOneThatWasChosenIsNamedByDrawingsAndLeftOutOfCopies) {
    Document* const frame = design("Frame", {bracket});
    choose(2);
    save(frame);
    ASSERT_TRUE(Store::deleteVersion(urn(2), true).isOk());
    EXPECT_THAT(ToHString(StoredDesign().load(ToHString(frame->lineageId())).toString()),
                testing::HasSubstr("Bracket v2: This version was deleted"));
    CloudBrowser::CopySummary summary(Store::versionId(ToHString(frame->lineageId()), 2));
    summary.generateDesignCopySummaryData();
    EXPECT_FALSE(summary.hasValidChildComponents());
}

// The colleague's save is version 6 and the user's is version 7. The frame has to count 7 as its
// component as soon as the upload is done, even if the open bracket hasn't been told.
TEST_F(Versions, AnAssemblyContainsTheSaveThatHasJustReplacedAColleaguesVersion) {
    Document* const frame = design("Frame", {bracket});
    run("Store.Colleague save Bracket");
    waitUntil([&] { return !bracket->isCloudTipVersion(); });
    activate(frame);
    addBody(bracket, L"Mine", 2);
    ScriptedAnswers::get()->add(L"Save As Latest");
    auto* const store = CloudService::CloudFileStore::get();
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Mine");
    store->startUploadThreads();
    // Without `waitUntil`, no event of the upload reaches the open design.
    while (store->numQueuedFiles() > 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_EQ(EarlierVersions::shownNow(*frame).at(lineage), urn(7));
}

// Undo would replace version 5 by version 2 and waits for its download. Meanwhile both the
// component and the assembly are changed, so Undo can neither go on nor return to the state
// before. The changed component then has to get a tab of its own.
TEST_F(Versions, AChangedComponentStaysInReachWhenUndoCannotBeTakenBack) {
    Document* const other = design("Pin");
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    bracket->close();
    Document* const assembly = open(frame);
    choose(2);
    choose(5);
    activate(other);
    run("Commands.Start CloseDocumentCommand");
    activate(assembly);
    Document* const component = inserted(assembly)->linkInfo()->toDocument();
    addBody(component, L"Unsaved", 3);
    std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(urn(2))->localPath);
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    Application::get()->tasks()->add(
        [&] {
            addBody(assembly, L"Meanwhile", 3);
            EXPECT_TRUE(service.answers("good").isOk());
        },
        "A change");
    EXPECT_NE(attempt("Commands.Start UndoCommand").code, 0);
    EXPECT_TRUE(component->isOpen() && component->isDirty());
    EXPECT_TRUE(SessionMgr::documentSession(component))
        << "a changed design needs a tab, or its changes would be lost without a question";
}

// The component has no changes when the download of version 2 begins, and gets one before it ends.
// The check at the beginning isn't enough, so the call has to fail and leave the same document in
// place.
TEST_F(Versions, AComponentThatIsChangedInPlaceDuringADownloadStays) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    Tests::clearCache();
    const Document* const assembly = open(frame);
    Document* const component = inserted(assembly)->linkInfo()->toDocument();
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    Application::get()->tasks()->add(
        [&] {
            addBody(component, L"Unsaved", 3);
            EXPECT_TRUE(service.answers("good").isOk());
        },
        "A change");
    EXPECT_TRUE(EarlierVersions::show(*shown(), *inserted(assembly)->linkInfo(), urn(2)).isError());
    EXPECT_EQ(inserted(assembly)->linkInfo()->toDocument(), component);
}

// The assembly is closed while its component waits for version 2. With either answer of the
// service there is nothing left to show, so the call ends without an error and without open
// documents.
TEST_F(Versions, NothingRemainsOfAChoiceInADesignThatIsClosedMeanwhile) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    for (const char* answer : {"good", "503"}) {
        closeAll();
        Tests::clearCache();
        Document* const assembly = open(frame);
        ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
        Application::get()->tasks()->add(
            [&] {
                assembly->close();
                EXPECT_TRUE(service.answers(answer, 0, "download").isOk());
            },
            "A click");
        EXPECT_TRUE(EarlierVersions::show(*assembly, *inserted(assembly)->linkInfo(), urn(2)).isOk());
        EXPECT_TRUE(service.answers("good").isOk());
        EXPECT_EQ(documents->documents(), 0) << answer;
    }
}

// Moves the component from 5 to 2 and back by two calls, and then back again by two Undo steps.
// Whenever version 2 appears, editing in place has to end, and on version 2 it can't begin.
TEST_F(Versions, AChosenVersionEndsEditInPlace) {
    Document* const assembly = design("Frame", {bracket});
    selectInserted();
    run("Commands.Start EditInPlaceCmd");
    ASSERT_TRUE(EIPMgr::get()->isEditInPlaceSessionActive(assembly));
    EXPECT_TRUE(EarlierVersions::show(*assembly, *inserted(assembly)->linkInfo(), urn(2)).isOk());
    EXPECT_FALSE(EIPMgr::get()->isEditInPlaceSessionActive(assembly))
        << "an earlier version can't be changed, so editing in place must end";
    EXPECT_THAT(ToHString(attempt("Commands.Start EditInPlaceCmd").message),
                testing::HasSubstr("There are newer changes to it"));
    EXPECT_TRUE(EarlierVersions::show(*assembly, *inserted(assembly)->linkInfo(), urn(5)).isOk());
    run("Commands.Start EditInPlaceCmd");
    ASSERT_TRUE(EIPMgr::get()->isEditInPlaceSessionActive(assembly));
    run("Commands.Start UndoCommand");
    EXPECT_FALSE(EIPMgr::get()->isEditInPlaceSessionActive(assembly)) << "the earlier version is back";
    run("Commands.Start UndoCommand");
    EXPECT_EQ(insertedBodies(assembly), 5);

    startChooser();
    // Starting another command ends the chooser, so no interactive command may be left running.
    run("Commands.Start EditInPlaceCmd");
    EXPECT_FALSE(InteractiveCommandBaseUtil::activeInteractiveCommand());
}

// The service is slow, so the insertion has to wait, and `user` cancels in that time. No instance
// may be left, and the design must not count as changed.
TEST_F(Versions, AnInsertionWhoseDownloadIsCancelledInsertsNothing) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString frame = ToHString(design("Frame")->lineageId());
    closeAll();
    Tests::clearCache();
    const Document* const into = open(frame);
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    const ClicksCancel user;
    attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" + pin);
    EXPECT_TRUE(service.answers("good").isOk());
    EXPECT_TRUE(root(into)->instances().empty());
    EXPECT_FALSE(into->isDirty());
}

// The content of version 2 becomes version 6, and one more save makes version 7. The assembly has
// chosen version 2 and not this document, so it stays at 2 bodies while the document moves on.
TEST_F(Versions, AChosenVersionStaysWhenItIsSavedAsLatest) {
    Document* const assembly = design("Frame", {bracket});
    choose(2);
    Document* const second = open(urn(2));
    saveAsLatest();
    addVersion(second);
    EXPECT_EQ(tip(), 7);
    EXPECT_EQ(insertedBodies(assembly), 2);
}

// Copies the rig together with its components. In the copy the direct bracket still follows its
// design with 5 bodies, and the bracket inside the frame still has the chosen version 2.
TEST_F(Versions, AChosenVersionIsShownInACopyToo) {
    Document* const frame = design("Frame", {bracket});
    choose(2);
    save(frame);
    const HString rig = ToHString(design("Rig", {bracket, frame})->lineageId());
    auto* const browser = CloudBrowser::Browser::get();
    const IString place = browser->getCachedFolderById(home)->mergedProjectJson().toIString();
    ASSERT_TRUE(
        browser->doCopyMove(false, R"([{"id": ")" + rig + R"(", "includes": ["XREFS"]}])", place).isOk());
    const Document* const copy = open(item("Rig (2)", home).id);
    EXPECT_EQ(insertedBodies(copy), 5);
    EXPECT_EQ(insertedBodies(root(copy)->instances().at(1)->linkInfo()->toDocument()), 2);
}

// The rig contains the bracket directly, fixed at version 2, and once more inside the stand, where
// it follows its design. Both refer to the same design, so the choice must not spread. The user's
// save, a colleague's save and a copy have to keep them apart.
TEST_F(Versions, AChosenVersionDoesNotHoldForTheComponentsOfComponents) {
    Document* const stand = design("Stand", {bracket});
    const HString rig = ToHString(design("Rig", {bracket, stand})->lineageId());
    choose(2);
    save(shown());
    auto* const browser = CloudBrowser::Browser::get();
    const IString place = browser->getCachedFolderById(home)->mergedProjectJson().toIString();
    ASSERT_TRUE(browser->doCopyMove(false, R"([{"id": ")" + rig + R"("}])", place).isOk());
    run("Store.Colleague save Rig");
    for (const HString& version :
         {Store::versionId(rig, 2), Store::versionId(rig, 3), item("Rig (2)", home).tipVersionId()}) {
        closeAll();
        const Document* const saved = open(version);
        EXPECT_EQ(insertedBodies(saved), 2) << version;
        EXPECT_EQ(insertedBodies(root(saved)->instances().at(1)->linkInfo()->toDocument()), 5) << version;
    }
}

// The rig shows version 1 of the frame, with the bracket of 5 bodies. The copy that replaces it
// must not pick up the newest bracket with 6.
TEST_F(Versions, SaveAsAndReplaceKeepsWhatAnEarlierVersionShows) {
    Document* const frame = design("Frame", {bracket});
    addVersion(bracket);
    addVersion(frame);
    Document* const rig = design("Rig", {frame});
    choose(1);
    const auto shownBodies = [&] { return insertedBodies(inserted(rig)->linkInfo()->toDocument()); };
    ASSERT_EQ(shownBodies(), 5);
    selectInserted();
    // The selection is emptied while the command is running. It has to remember the component from
    // its start, or it would have nothing to replace.
    Application::get()->tasks()->add([] { SelectionMgr::activeSessionSelectionSet()->clear(); }, "A click");
    answerWithName(L"Old Frame");
    run("Commands.Start SaveAsAndReplaceCommand");
    waitForUploads();
    EXPECT_EQ(inserted(rig)->linkInfo()->toDocument()->displayName(), L"Old Frame");
    EXPECT_EQ(shownBodies(), 5);
}

// The copy is prepared by fixing or exchanging components, and a cancellation must take that back.
// The earlier version has to show the same bracket as before, without a fixed version left in its
// link.
TEST_F(Versions, ACancelledCopyOfAnEarlierVersionLeavesItsComponentsFree) {
    Document* const frame = design("Frame", {bracket});
    const HString first = ToHString(frame->url());
    addVersion(bracket);
    addVersion(frame);
    Document* const earlier = open(first);
    ASSERT_EQ(insertedBodies(earlier), 5);
    answerWithName(L"Old Frame");
    {
        const LongWork::Series all(L"Cancelled");
        // The whole series is cancelled before the command starts, so its own work inside the
        // series is already cancelled.
        LongWork::run(L"Cancelling", [](Progress& progress) { progress.cancel(); });
        start(L"CyclonSaveAsCommand");
    }
    ASSERT_EQ(ToHString(earlier->url()), first);
    EXPECT_EQ(insertedBodies(earlier), 5);
    EXPECT_FALSE(EarlierVersions::isPinned(*inserted(earlier)->linkInfo()));
}

// Version 5 is chosen while the open bracket is also at version 5, but a version 6 exists. The
// assembly must get a document of its own, or the unsaved body would appear in a version that
// can't change.
TEST_F(Versions, AChosenVersionNeverSharesTheWorkingCopy) {
    Document* const assembly = design("Frame", {bracket});
    choose(2);
    run("Store.Colleague save Bracket");
    // The bracket that is open in the window is still at version 5.
    choose(5);
    addBody(bracket, L"Unsaved", 3);
    EXPECT_EQ(insertedBodies(assembly), 5);

    const HString frame = save(assembly);
    closeAll();
    Document* const reopened = open(frame);
    EXPECT_EQ(open(lineage)->url(), ToIString(urn(6)));
    EXPECT_EQ(inserted(reopened)->linkInfo()->toDocument()->url(), ToIString(urn(5)));
    activate(reopened);
    run("Document.Activate Bracket");
    EXPECT_EQ(shown()->url(), ToIString(urn(6)));
    // The frame contains version 5 of the bracket, and a later version of the bracket is open.
    EXPECT_THAT(
        ToHString(attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" + frame).message),
        testing::HasSubstr("This design contains Bracket"));
}

// Choosing the newest version normally releases the component. Here it is fixed at version 5
// directly, while 5 is still the newest, as when later versions are missing. New work on the
// bracket must not reach the frame, whose component stays at 5 bodies.
TEST_F(Versions, AChosenVersionStaysWhenABackupLacksTheLaterOnesAndTheDesignGetsOtherWork) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    EarlierVersions::pin(*inserted(shown())->linkInfo(), urn(5), {});
    save(shown());
    closeAll();
    Document* const assembly = open(frame);
    bracket = open(lineage);
    addBody(bracket, L"Other work", 2);
    EXPECT_EQ(insertedBodies(assembly), 5);
    save(assembly);
    save(bracket);
    closeAll();
    EXPECT_EQ(insertedBodies(open(frame)), 5);

    EarlierVersions::pin(*inserted(shown())->linkInfo(), urn(6));
    choose(6);
    EXPECT_FALSE(EarlierVersions::isPinned(*inserted(shown())->linkInfo()));
}

// The bracket's save has 6 bodies and waits, so version 5 is the latest at the service but not the
// state in the window. It has to be possible to choose it like an earlier version, through the
// chooser as well as through the panel.
TEST_F(Versions, AComponentWhoseSaveWaitsForItsUploadCanShowTheVersionBefore) {
    Document* const assembly = design("Frame", {bracket});
    auto* const store = CloudService::CloudFileStore::get();
    store->stopUploadThreads();
    activate(bracket);
    addBody(bracket, L"Lug", 2);
    run("Dashboard.SaveCmd Saved");
    activate(assembly);
    choose(5);
    EXPECT_EQ(insertedBodies(assembly), 5);
    EXPECT_EQ(bodies(bracket), 6);
    startChooser();
    EXPECT_FALSE(commit()) << "the frame shows this version now";
    assembly->transactionMgr()->undo();
    EXPECT_EQ(insertedBodies(assembly), 6);
    selectInserted();
    start(L"ShowComponentHistoryCmd");
    Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
    page.expect("texts('.item .badge')", "Latest");
    say("choose_commit", "{\"fileUrn\": \"" + urn(5) + "\"}");
    EXPECT_EQ(insertedBodies(assembly), 5);

    store->startUploadThreads();
    const HString frame = save(assembly);
    closeAll();
    EXPECT_EQ(insertedBodies(open(frame)), 5);
}

// Version 6 of the bracket contains the frame, version 7 doesn't, and the frame contains the
// bracket. Making version 6 the latest would put the bracket inside itself, so it has to be
// refused. Version 2 has no frame in it and can be used.
TEST_F(Versions, AnEarlierVersionDoesNotBecomeTheLatestInsideItsOwnComponent) {
    const HString frame = ToHString(design("Frame")->lineageId());
    const auto insert = [](const HString& into, const HString& component) {
        Document* const document = open(into);
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + component);
        save(document);
    };
    insert(lineage, frame);
    bracket->transactionMgr()->undo();
    save(bracket);
    ASSERT_EQ(tip(), 7);
    insert(frame, lineage);
    closeAll();

    open(urn(6));
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").matchingError("LATEST_CIRCLE"));
    EXPECT_EQ(tip(), 7);
    // Earlier versions that don't contain the frame can still become the latest.
    open(urn(2));
    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
}

// The casting takes its bodies from the bracket. After choosing version 3 it has to have 3 of
// them, and the link counts as out of date, because version 5 is newer.
TEST_F(Versions, ADerivedDesignIsTakenFromTheChosenVersion) {
    Document* const casting = design("Casting");
    ASSERT_TRUE(LinkedDesigns::derive(*casting, lineage).isOk());
    choose(3);
    EXPECT_EQ(inserted(casting)->targetComponent()->bodies().size(), 3u);
    EXPECT_EQ(LinkedDesigns::outOfDateLinks(*casting).size(), 1u);
}

// There are 24 versions, and two of them have names. A named version takes two rows, so the list
// has 26: row 0 is "A", row 1 "Change 24" and row 2 version 23. "<b>Early" for version 3 comes in
// row 22.
TEST_F(Versions, TheChooserListsPagesWithMilestonesAndPictures) {
    for (int number = 6; number <= 23; ++number)
        run("Store.Colleague save Bracket");
    run("Store.Colleague revision Bracket A");
    ASSERT_TRUE(service.setMilestone(urn(3), "<b>Early", {}).isOk());
    design("Frame", {bracket});
    CyclonChooseVersionInput* const chooser = startChooser();
    Comp::XRefDocFacade::Page first, last, flagged;
    // Asks for 10 versions from position 0, which are 24 to 15. With the additional row for "A"
    // that makes 11 records. From position 20 there are the versions 4 to 1 and the row for
    // "<b>Early", which makes 5.
    chooser->xrefDocFacade()->getxRefDocVersionsData(false, 10, 0, first);
    chooser->xrefDocFacade()->getxRefDocVersionsData(false, 10, 20, last);
    chooser->xrefDocFacade()->getxRefDocVersionsData(true, 10, 0, flagged);
    ASSERT_EQ(first.records.size(), 11u);
    EXPECT_EQ(first.records[0].milestoneKind, VersionRecord::revision);
    EXPECT_EQ(first.records[1].authorName, L"Robin Berg");
    EXPECT_TRUE(first.hasNext);
    EXPECT_EQ(last.records.size(), 5u);
    EXPECT_FALSE(last.hasNext);
    EXPECT_EQ(flagged.records.size(), 2u);

    QtWidgetsListView* list = nullptr;
    for (QWidget* widget : QApplication::allWidgets())
        list = list ? list : dynamic_cast<QtWidgetsListView*>(widget);
    ASSERT_TRUE(list);
    // The widgets of a row are created only when they are needed, so the row may still be missing
    // here.
    waitUntil([&] { return list->cellOf(1) && !list->cellOf(1)->findChildren<QLabel*>().isEmpty(); });
    EXPECT_EQ(list->cellOf(0)->accessibleName(), "A");
    EXPECT_EQ(list->cellOf(1)->accessibleName(), "Change 24");
    waitUntil([&] {
        return std::ranges::any_of(list->cellOf(1)->findChildren<QLabel*>(), [](const QLabel* label) {
            return label->pixmap(Qt::ReturnByValue).width() > 16;
        });
    });
    QTest::mouseClick(list->cellOf(2), Qt::LeftButton);
    EXPECT_EQ(chooser->valueText(), L"23");
    EXPECT_TRUE(list->cellOf(2)->isSelected());

    EXPECT_FALSE(chooser->valueFromText(L"99"));
    EXPECT_TRUE(chooser->valueFromText(L"3"));
    QScrollBar* const bar = list->findChild<QScrollArea*>()->verticalScrollBar();
    bar->setValue(bar->maximum());
    EXPECT_EQ(list->cellOf(22)->accessibleName(), "<b>Early");
    EXPECT_TRUE(list->cellOf(22)->isSelected());
    EXPECT_LT(list->findChildren<QLabel*>("versionTitle").size(), 16)
        << "the list must reuse the widgets of rows that aren't visible";

    run("Store.Colleague save Bracket");
    // The new version is added at the top and moves the other rows down by one, so "<b>Early" goes
    // from row 22 to row 23.
    waitUntil([&] { return list->cellOf(23) && list->cellOf(23)->accessibleName() == "<b>Early"; });
    EXPECT_TRUE(list->cellOf(23) && list->cellOf(23)->isSelected())
        << "the selected version must stay selected and visible when a new one is added";
    bar->setValue(0);
    EXPECT_EQ(list->cellOf(0)->accessibleName(), "Change 25");

    run("Store.Answers failing 0 versions");
    chooser->refresh();
    EXPECT_TRUE(chooser->valueFromText(L"3")) << "a list that can't be brought up to date stays";
    run("Store.Answers good");
}

// The chooser follows clicks on the canvas while it is running. A click beside the design has to
// clear its component too, and a click on the bracket in the middle has to set it again.
TEST_F(Versions, TheChooserTakesTheComponentThatIsClickedOnTheCanvas) {
    Document* const frame = newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
    CyclonChooseVersionInput* const chooser = startChooser();
    const GraphicsCanvas& canvas = *SceneUtilities::getActiveGraphicsCanvas();
    const auto click = [&](int x, int y) {
        for (const HString action : {"down ", "up "})
            run("Canvas.Mouse " + action + std::to_string(x) + ' ' + std::to_string(y) + " 1");
    };
    click(2, canvas.height() - 2);
    EXPECT_FALSE(chooser->xrefDocFacade()) << "OK would change a component that isn't highlighted";
    click(canvas.width() / 2, canvas.height() / 2);
    ASSERT_TRUE(chooser->xrefDocFacade());
    EXPECT_TRUE(chooser->valueFromText(L"3"));
    EXPECT_TRUE(commit());
    EXPECT_EQ(insertedBodies(frame), 3);
}

// Highlighting happens when the pointer passes over a component and must not cost the user his
// choice. Selecting the pin inside the hinge does change the component, so version 3 of the
// bracket may no longer be accepted.
TEST_F(Versions, TheChooserNeverKeepsAComponentThatIsNoLongerSelected) {
    Document* const pin = design("Pin");
    Document* const hinge = design("Hinge", {pin});
    Document* const frame = design("Frame", {bracket, hinge});
    CyclonChooseVersionInput* const chooser = startChooser();
    ASSERT_TRUE(chooser->valueFromText(L"3"));
    SessionMgr::get()->activeAssetSession()->selectionManager()->highlightSet()->set(
        {LogicalSelection::make(ObjectPath(root(frame)->instances().at(1)))});
    EXPECT_TRUE(chooser->hasSelectedValidVersion())
        << "highlighting another component must not change the selection";
    // The path goes from the frame to the hinge and on to the pin in it, which is a component of a
    // component.
    SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(
        ObjectPath(root(frame)->instances().at(1)).child(root(hinge)->instances().at(0)))});
    EXPECT_FALSE(chooser->hasSelectedValidVersion())
        << "another component is selected, so the chosen version doesn't apply";
}

// Names are given and changed by two commands that differ in what they need: creating requires a
// version without a name, and changing one with a name. A refusal has to show as code 1, so that a
// script notices it.
TEST_F(Versions, MilestonesAreCreatedAndRenamedAndRefusalsAreErrors) {
    answerWithName(L"Release 1");
    run(createMilestone(2));
    EXPECT_EQ(milestone(2), "Release 1");
    click({L"CancelButton"});
    EXPECT_THAT(ToHString(attempt(createMilestone(3)).message), testing::HasSubstr("Canceled by the user"));
    EXPECT_EQ(milestone(3), "");
    EXPECT_EQ(attempt("Dashboard.CreateMilestoneCmd").code, 1);

    const HString named = " isAccepted int::1 milestoneName string::Other";
    const auto rename = [&](int number) {
        return attempt("Dashboard.UpdateMilestoneCmd /o fileUri string::" + urn(number) + named).code;
    };
    EXPECT_EQ(attempt(createMilestone(2) + named).code, 1)
        << "the version already has a name, which must not be replaced";
    EXPECT_EQ(rename(3), 1) << "this version has no name that could be changed";
    // Each pair has a command that causes trouble and one that ends it. The comparison after the
    // loop covers both versions at once: version 2 still has its name, and version 3 still has
    // none.
    for (const auto& [trouble, mend] :
         {std::pair{"Store.Answers 503 0 PIMGQLXS", "Store.Answers good"},
          {"Store.Colleague role Bracket reader", "Store.Colleague role Bracket editor"}}) {
        run(trouble);
        EXPECT_EQ(attempt(createMilestone(3) + named).code, 1) << trouble;
        EXPECT_EQ(rename(2), 1) << trouble;
        run(mend);
    }
    EXPECT_EQ(milestone(2) + milestone(3), "Release 1");
    EXPECT_EQ(rename(2), 0);
    EXPECT_EQ(milestone(2), "Other");

    click({L"SaveButton"});
    run(createMilestone(3));
    EXPECT_EQ(milestone(3), "Version 2") << "the second name, as Create Version would propose";
}

// The command names the saved state if there are no changes, and otherwise saves first and names
// the result. The steps follow the numbers: 5 is named, 6 is saved with a name, and 7 is named
// from a page.
TEST_F(Versions, CreateVersionNamesTheSavedStateOrSavesTheChanges) {
    const auto told = [](const HString& text) { waitUntil([&] { return isTold(text); }); };
    click({L"SaveButton"});
    start(L"CreateVersionCommand");
    told("Bracket: Version 1");
    EXPECT_EQ(milestone(5), "Version 1");
    // No dialog that asks for a name, since nothing could be done with it.
    EXPECT_THAT(ToHString(start(L"CreateVersionCommand").toString()),
                testing::HasSubstr("is a version already"));

    addBody(bracket, L"Lug", 3);
    answerWithName(L"With lug");
    start(L"CreateVersionCommand");
    told("Bracket: With lug");
    waitForUploads();
    EXPECT_EQ(milestone(6), "With lug");

    // The command applies to the design in its arguments, not to the active one.
    addVersion(bracket);
    Document* const other = design("Other");
    addBody(other, L"Lug", 3);
    auto context = CommandContext::activeContext(CommandContext::page);
    context.argumentsFromJSON(
        JSONNode(R"({"name": "Bracket", "extUrn": ")" + lineage + R"(", "fileUri": ")" + urn(7) + "\"}"));
    answerWithName(L"From a page");
    command(L"CreateVersionCommand")->executeCommand(context);
    told("Bracket: From a page");
    EXPECT_TRUE(other->isDirty());

    // The user saves again before the service has answered.
    addVersion(bracket);
    // The answer is held back, so that version 9 is saved while the name for version 8 is still on
    // its way. The name has to arrive at 8.
    run("Store.Answers slow 60000 PIMGQLXS");
    VersionPluginsService::createVersionAsync(lineage, "Seen");
    addVersion(bracket);
    run("Store.Answers good");
    told("Bracket: Seen");
    EXPECT_EQ(milestone(8), "Seen");

    // A colleague saves a version while the user enters the name. The name must not be given to that version.
    // Each click waits until its button exists, so "hasSaved" delays the click on Save until then.
    Application::get()->tasks()->add(LambdaTask::make([] {
        QWidget* const question = QApplication::activeModalWidget();
        if (!question)
            return false;
        run("Store.Colleague save Bracket");
        auto* const done = new QPushButton(question);
        done->setObjectName("hasSaved");
        done->show();
        return true;
    }));
    click({L"hasSaved", L"SaveButton"});
    EXPECT_TRUE(start(L"CreateVersionCommand").isError());
    // The colleague's save during the dialog is version 10, after the user's version 9. It must
    // not have received the name.
    EXPECT_EQ(milestone(10), "");

    open(urn(1));
    EXPECT_THAT(ToHString(start(L"CreateVersionCommand").toString()), testing::HasSubstr("out of date"))
        << "the name would go to the newest version, which isn't shown";
    activate(bracket);

    run("Store.Answers 503 0 PIMGQLXS");
    EXPECT_TRUE(start(L"CreateVersionCommand").isError());
    run("Store.Answers good");

    // A script must not take these for success.
    const auto why = [] { return ToHString(start(L"CreateVersionCommand").toString()); };
    run("Commands.Start CyclonRefreshDocumentCommand");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_THAT(why(), testing::HasSubstr("Offline"));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    run("Store.Colleague trash Bracket");
    EXPECT_THAT(why(), testing::HasSubstr("in the trash"));
}

// A page can start the command without the menu, so the command itself has to check for a lock and
// a reservation. The expected reason is the beginning of its error.
TEST_F(Versions, CreateVersionRefusesInPagesWhatTheBrowsersMenuRefuses) {
    const auto fromPage = [this] {
        auto context = CommandContext::activeContext(CommandContext::page);
        context.argumentsFromJSON(
            JSONNode(R"({"name": "Bracket", "extUrn": ")" + lineage + R"(", "fileUri": ")" + urn(5) + "\"}"));
        answerWithName(L"From a page");
        return ToHString(command(L"CreateVersionCommand")->executeCommand(context).toString());
    };
    design("Frame", {bracket});
    bracket->close();
    const struct {
        const char *trouble, *end, *reason;
    } cases[] = {{"lock", "unlock", "It is locked."}, {"reserve", "release", "Robin Berg is editing it."}};
    for (const auto& [trouble, end, reason] : cases) {
        run("Store.Colleague " + HString(trouble) + " Bracket");
        selectInserted();
        EXPECT_FALSE(isOffered(L"CreateVersionCommandFromCtxMenu")) << trouble;
        EXPECT_THAT(fromPage(), testing::StartsWith(reason)) << trouble;
        // The command was refused before its dialog opened, so the name and the click are still
        // queued. They would answer a later dialog.
        DialogScript::get()->clear();
        run("Store.Colleague " + HString(end) + " Bracket");
    }
    EXPECT_EQ(fromPage(), "");
    waitUntil([&] { return milestone(5) == "From a page"; });
    EXPECT_EQ(milestone(5), "From a page");
}

// The component was changed offline while a colleague reserved it, so its changes can't be saved
// with the assembly. A script gets this as an error, and a user at the screen gets a notice and
// the version.
TEST_F(Versions, CreateVersionTellsThatChangesOfAReservedComponentAreLeftOut) {
    const HString frame = ToHString(design("Frame", {bracket})->lineageId());
    closeAll();
    const Document* const assembly = open(frame);
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    selectInserted();
    run("Commands.Start EditInPlaceCmd");
    addBody(inserted(assembly)->linkInfo()->toDocument(), L"Unsaved", 3);
    run("Commands.Start EndEditInPlaceCmd");
    run("Store.Colleague reserve Bracket");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    ASSERT_TRUE(assembly->isSmudge());
    const HString line =
        "Commands.Start CreateVersionCommand isAccepted int::1 milestoneName string::Release";
    EXPECT_THAT(ToHString(attempt(line).message), testing::HasSubstr("Bracket"))
        << "nobody reads the notice of a script";
    // From here on the program behaves as with a user at the screen, so the same command may go
    // through and explain itself in a notice.
    ScriptedAnswers::get()->automated(false);
    run(line);
    EXPECT_TRUE(isTold("without your changes"));
    waitUntil([&] { return service.version(Store::versionId(frame, 1))->milestone == "Release"; });
    EXPECT_EQ(service.item(frame)->tipVersion, 1) << "a second version would be equal to the first";
}

// A name can be given only to a version that the save itself creates. Empty names and saves that
// involve a configured design have to fail before anything is saved, which is why the designs are
// still changed or not on the disk afterwards.
TEST_F(Versions, ASaveWithANameThatTheVersionCannotHaveFails) {
    const auto why = [](const HString& line) { return ToHString(attempt(line).message); };
    const HString createVersion = "Commands.Start CreateVersionCommand isAccepted int::1";
    EXPECT_THAT(why(createVersion), testing::HasSubstr("Enter a name"));
    addBody(bracket, L"Lug", 3);
    EXPECT_THAT(why("Dashboard.SaveCmd Text Bracket \" \" 1"), testing::HasSubstr("Enter a name"));
    const auto withoutName = testing::HasSubstr("Save it without the name");
    run("Configurations.Add Long");
    ScriptedAnswers::get()->add(L"Configured");
    EXPECT_THAT(why(createVersion + " milestoneName string::Released"), withoutName);
    EXPECT_TRUE(bracket->isDirty() && !bracket->isConfiguredDesign());
    addBody(newDesign(L"Rod"), L"Block", 1);
    run("Configurations.Add Long");
    run("Configurations.Show Long Block on");
    EXPECT_THAT(why("Dashboard.SaveCmd Text Rod Released 1"), withoutName);
    EXPECT_FALSE(shown()->isOnDisk());
    closeAll();
    run("Store.Colleague convert Bracket");
    Document* const configured = open(item("Bracket", home).id);
    addBody(configured, L"Lug", 3);
    EXPECT_THAT(why("Dashboard.SaveCmd Text Bracket Released 1"), withoutName);
    EXPECT_TRUE(configured->isDirty());
    run("Dashboard.SaveCmd Text Bracket");
    EXPECT_FALSE(configured->isDirty());
}

// The exported file is a copy of the same design, and both documents are open and have the same
// change. The command has to save the active original as version 6 and leave the copy changed.
TEST_F(Versions, CreateVersionSavesTheDesignAndNotItsExportedCopy) {
    const HString exported = (Tests::newFolder() / "Bracket.v3d").string();
    run("KuCommands.SaveDocumentCopyAsCmd " + exported);
    closeAll();
    run("KuCommands.OpenDocCmd " + exported);
    Document* const copy = shown();
    addBody(copy, L"Lug", 3);
    Document* const original = open(lineage);
    addBody(original, L"Lug", 3);
    answerWithName(L"With lug");
    EXPECT_TRUE(start(L"CreateVersionCommand").isOk());
    waitForUploads();
    EXPECT_EQ(tip(), 6);
    EXPECT_EQ(milestone(tip()), "With lug");
    EXPECT_FALSE(original->isDirty());
    EXPECT_TRUE(copy->isDirty());
}

// Fills the real context menu and reads one entry. The result is "none" if the entry is missing,
// "enabled", or the reason, which is the tooltip's text after its first line.
TEST_F(Versions, TheBrowsersMenuSaysWhyThereCanBeNoVersion) {
    design("Frame", {bracket});
    const auto entry = [](bool inBrowser) -> QString {
        auto context = CommandContext::activeContext(CommandContext::contextMenu);
        if (inBrowser)
            context.addArgument(BrowserManager::DISABLE_FINDINBROWSER_FLAG, 1);
        QMenu menu;
        Menus::fillContextMenu(&menu, context);
        const auto* const action = menu.findChild<QAction*>("CreateVersionCommandFromCtxMenu");
        return !action ? "none" : action->isEnabled() ? "enabled" : action->toolTip().section('\n', 1);
    };
    selectInserted();
    EXPECT_EQ(entry(true), "enabled");
    EXPECT_EQ(entry(false), "none");
    choose(2);
    selectInserted();
    EXPECT_EQ(entry(true), "This design is out of date and can't be versioned.");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_EQ(entry(true), "Unavailable in Offline mode.");
    Ks::Utility::isBrightwaterOptInEnabledHub.set(false);
    EXPECT_EQ(entry(true), "none");
    EXPECT_FALSE(isOffered(L"CreateVersionCommand"));
}

// Goes through the panel's states with one page: following saves, renaming, filtering, being
// offline, losing access and designs without a history. At the end it opens version 2. The page
// changes later than the program, so each check waits for its text.
TEST_F(Versions, ThePanelFollowsSavesAndOpensAnEarlierVersion) {
    start(L"ShowHistoryCmd");
    auto* const panel = ShowHistoryController::get();
    Tests::PageDriver page(panel->webBrowser());
    page.expect("texts('.item .name')", "V5|V4|V3|V2|V1");
    page.see(".item img");
    page.expect("find('.item', 'In use').dataset.index", "0");

    addBody(bracket, L"Lug", 3);
    page.see("header", "unsaved changes");
    save(bracket);
    // After the save the panel has to mark the new version as the one in use and also move the
    // selection to it.
    page.expect("find('.item', 'In use').querySelector('.name').textContent", "V6");
    page.expect("texts('[aria-selected=true] .name')", "V6");
    start(L"EnableReadOnlyCmd");
    page.expect("find('#create').disabled", "true");
    start(L"DisableReadOnlyCmd");
    page.expect("find('#create').disabled", "false");
    page.click(".item", "V1", "contextmenu");
    page.see(".menu");
    run("Store.Answers slow 500");  // so that the panel knows of the save before the design does
    run("Store.Colleague save Bracket \"<i>Hers\"");
    page.see(".item", "<i>Hers");
    page.expect("all('.menu').length", "0");  // it would stand at another version now
    page.expect("find('#create').disabled", "true");
    run("Store.Answers good");
    run("Store.Colleague milestone Bracket Final");
    page.click(".item", "V7 Final", "contextmenu");
    page.click(".menu button", "Rename Version");
    page.value("find('dialog input').value = 'Really final'");
    page.click("dialog .main");
    page.see(".item", "V7 Really final");
    page.click("#filter");
    page.expect("texts('.item .name')", "V7 Really final");
    page.click("#filter");

    page.click(".item", "V2");
    waitUntil([] { return commitButton()->isEnabled(); });
    // The filter hides versions without a name, so the selected V2 disappears from the list. The
    // button must not open an entry that the user can't see.
    page.click("#filter");
    waitUntil([] { return !commitButton()->isEnabled(); });  // the entry is no longer shown
    page.click("#filter");
    page.click(".item", "V2");
    waitUntil([] { return commitButton()->isEnabled(); });
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    page.see(".state", "working offline");
    EXPECT_FALSE(commitButton()->isEnabled()) << "no version is shown, so there is nothing to open";
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    page.see(".item", "V7");
    {
        // Collects the log from before the role is lost, so that the line can't be missed.
        const Tests::LoggedLines log;
        run("Store.Colleague role Bracket none");
        page.see(".state", "not a member of its project");
        waitUntil([&] { return log.lines().find("The history can't be shown") != HString::npos; });
    }
    run("Store.Colleague role Bracket editor");

    // The panel is hidden for a design without a history, and visible again for the bracket.
    Document* const unsaved = newDesign(L"Sketchy");
    EXPECT_FALSE(panel->isWebControlVisible());
    activate(bracket);
    EXPECT_TRUE(panel->isWebControlVisible());
    activate(unsaved);
    start(L"ShowHistoryCmd");
    page.see(".state", "not in a project yet");
    addBody(unsaved, L"Block", 1);
    CloudService::CloudFileStore::get()->stopUploadThreads();
    run("Dashboard.SaveCmd Saved Sketchy");
    page.see(".state", "waits for its upload");
    CloudService::CloudFileStore::get()->startUploadThreads();
    page.expect("texts('.item .name')", "V1");

    activate(bracket);
    start(L"ShowHistoryCmd");
    page.see(".item", "In use");
    page.click(".item", "V2");
    waitUntil([] { return commitButton()->isEnabled(); });
    // Opens version 2 as another design. The panel was shown for the bracket, so it is hidden for
    // this one.
    commitButton()->click();
    EXPECT_EQ(bodies(shown()), 2);
    EXPECT_TRUE(shown()->isReadOnly());
    EXPECT_FALSE(panel->isWebControlVisible());
}

// Enter alone confirms the dialog, and Shift with Enter begins a new line. The long line in the
// middle has to survive the correction, and so do the line breaks around it.
TEST_F(Versions, ADescriptionKeepsItsLinesWhenItIsCorrected) {
    const HString lines = "wall 3 mm\n" + HString(3000, 'x') + "\nedge broken";
    ASSERT_TRUE(service.describeVersion(urn(5), lines).isOk());
    start(L"ShowHistoryCmd");
    const Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
    page.click(".item", "V5", "contextmenu");
    page.click(".menu button", "Edit Description");
    page.see("dialog textarea");
    // Goes to the end first, since typing right after the dialog opens replaces the text, as the
    // next part of the test relies on.
    page.press(Qt::Key_End, Qt::ControlModifier);
    page.press(Qt::Key_Return, Qt::ShiftModifier);
    page.type("again");
    page.press(Qt::Key_Return);
    page.expect("all('dialog').length", "0");
    EXPECT_EQ(service.version(urn(5))->description, lines + "\nagain");

    // A milestone shows its own description.
    ASSERT_TRUE(service.setMilestone(urn(4), "Final", "For the fair").isOk());
    page.click(".item", "For the fair", "contextmenu");
    page.click(".menu button", "Edit Description");
    page.expect("find('dialog textarea').value", "For the fair");
    page.type("For the shop");
    page.press(Qt::Key_Return);
    page.see(".item", "For the shop");
    EXPECT_EQ(service.version(urn(4))->milestoneDescription, "For the shop");

    ASSERT_TRUE(service.setMilestone(urn(4), "Final", lines).isOk());
    page.expect("find('.item', 'V4 Final').textContent.includes('edge broken')");
    page.click(".item", "V4 Final", "contextmenu");
    page.click(".menu button", "Rename Version");
    // This dialog has a field for the name and one for the description, so the second has to be
    // clicked before typing.
    page.click("dialog textarea");
    page.press(Qt::Key_End, Qt::ControlModifier);
    page.type(" again");
    page.click("dialog .main");
    page.expect("all('dialog').length", "0");
    EXPECT_EQ(service.version(urn(4))->milestoneDescription, lines + " again");
}

// The conversion creates a new design with a history of its own, which begins at V1. The five
// versions from before follow it in the list, marked with the configuration's name, which the test
// shortens to an asterisk.
TEST_F(Versions, ThePanelOfAConfiguredDesignGoesBackToBeforeItsConversion) {
    closeAll();
    run("Store.Colleague convert Bracket");
    activate(open(item("Bracket", home).id));
    start(L"ShowHistoryCmd");
    const Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
    page.expect("texts('.item .name').replaceAll(' · Configuration 1', '*')", "V1|V5*|V4*|V3*|V2*|V1*");
    page.click(".item", "V2");
    waitUntil([] { return commitButton()->isEnabled(); });
    commitButton()->click();
    EXPECT_EQ(bodies(shown()), 2);
    EXPECT_EQ(tabs().back(), L"Bracket (Configuration 1 v2)");
}

// The frame itself has no changes, but a new version of it would lack those of its bracket. The
// button is therefore disabled until the save of the frame has saved the bracket too.
TEST_F(Versions, ThePanelOffersNoVersionWhileAComponentHasUnsavedChanges) {
    Document* const frame = design("Frame", {bracket});
    bracket->close();
    start(L"ShowHistoryCmd");
    Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
    page.expect("find('#create').disabled", "false");
    addBody(bracket, L"Lug", 3);
    page.expect("find('#create').disabled", "true");
    save(frame);
    page.expect("find('#create').disabled", "false");
}

// The user's save waits, so version 5 is the latest at the service and none of the listed versions
// is in use. It opens as a separate document, and saving that as latest puts it behind the waiting
// save.
TEST_F(Versions, ThePanelOpensTheLatestVersionBesideASaveThatWaitsForItsUpload) {
    auto* const store = CloudService::CloudFileStore::get();
    store->stopUploadThreads();
    addBody(bracket, L"Lug", 3);
    run("Dashboard.SaveCmd Saved");
    start(L"ShowHistoryCmd");
    Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
    page.expect("texts('.item .badge')", "Latest");
    page.see("header", "waits for its upload");
    page.click(".item", "V5");
    waitUntil([] { return commitButton()->isEnabled(); });
    commitButton()->click();
    EXPECT_EQ(bodies(shown()), 5);
    EXPECT_EQ(tabs().back(), L"Bracket v5");

    click({L"save"});
    EXPECT_TRUE(start(L"CyclonSaveAsLatestCommand").isOk());
    start(L"ShowHistoryCmd");
    store->startUploadThreads();
    // The waiting save arrives as version 6 with 6 bodies, and the restored version 5 follows as
    // version 7 with 5.
    page.expect("find('.item', 'In use').querySelector('.name').textContent", "V7");
    page.expect("texts('header .caption')", "");
    EXPECT_EQ(bodies(open(urn(6))), 6);
    EXPECT_EQ(bodies(open(lineage)), 5);
}

// The user saves offline, and the colleague's save becomes version 6 meanwhile. Opening V6 from
// the panel gives the colleague's state with 5 bodies, but the file of the user's own save must
// stay, as the offline opening with 6 shows.
TEST_F(Versions, ThePanelOpensWhatAColleagueSavedBesideASaveThatWaitsForItsUpload) {
    auto* const cache = OfflineFileCache::get();
    CloudService::CloudFileStore::get()->stopUploadThreads();
    cache->offlineStatus(OfflineFileCache::offline);
    addBody(bracket, L"Lug", 3);
    run("Dashboard.SaveCmd Saved");
    run("Store.Colleague save Bracket");
    cache->offlineStatus(OfflineFileCache::online);
    start(L"ShowHistoryCmd");
    Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
    page.expect("texts('.item .badge')", "Latest");
    page.click(".item", "V6");
    waitUntil([] { return commitButton()->isEnabled(); });
    commitButton()->click();
    EXPECT_EQ(tabs().back(), L"Bracket v6");
    EXPECT_EQ(bodies(shown()), 5);

    closeAll();
    cache->offlineStatus(OfflineFileCache::offline);
    EXPECT_EQ(bodies(open(lineage)), 6) << "the user's own save must not seem to be lost";
    cache->offlineStatus(OfflineFileCache::online);
}

// The panel belongs to a design and not to a document. When the newest version takes the place of
// the shown one, in the window or in the background, the panel has to go along and mark the new
// version.
TEST_F(Versions, ThePanelStaysWhenTheLatestVersionTakesThePlaceOfTheDesign) {
    auto* const panel = ShowHistoryController::get();
    open(urn(2));
    start(L"ShowHistoryCmd");
    run("Commands.Start CyclonRefreshDocumentCommand");
    EXPECT_EQ(shown(), bracket) << "it was open already";
    EXPECT_TRUE(panel->isWebControlVisible());
    closeAll();
    open(lineage);
    EXPECT_FALSE(panel->isWebControlVisible());

    start(L"ShowHistoryCmd");
    run("Store.Colleague save Bracket");
    run("Commands.Start CyclonRefreshDocumentCommand");
    ASSERT_TRUE(panel->isWebControlVisible());
    // Creates a new driver for each check, so it works on the page that the panel shows at that
    // moment.
    const auto expectInUse = [&](const HString& version) {
        Tests::PageDriver(panel->webBrowser())
            .expect("find('.item', 'In use').querySelector('.name').textContent", version);
    };
    expectInUse("V6");

    // Update References opens it in the background.
    Document* const assembly = design("Frame", {shown()});
    const auto update = [&] {
        run("Store.Colleague save Bracket");
        waitUntil([&] { return !inserted(assembly)->linkInfo()->toDocument()->isCloudTipVersion(); });
        run("Commands.Start XRefsBUComputeCmd");
        EXPECT_EQ(shown(), assembly);
    };
    update();
    EXPECT_FALSE(panel->isWebControlVisible());
    activate(inserted(assembly)->linkInfo()->toDocument());
    ASSERT_TRUE(panel->isWebControlVisible());
    expectInUse("V7");

    activate(assembly);
    selectInserted();
    start(L"ShowComponentHistoryCmd");
    expectInUse("V7");
    update();
    expectInUse("V8");
}

// The panel is shown for the frame first and then for the bracket inside it. Deleting the frame
// removes both, so the panel has to close in either case. Undo brings the frame back for the next
// round, so that the second path is valid.
TEST_F(Versions, ThePanelClosesWhenItsComponentIsDeleted) {
    Document* const frame = design("Frame", {bracket});
    Document* const machine = design("Machine", {frame});
    const ObjectPath outer(inserted(machine));
    for (const ObjectPath& path : {outer, outer.child(inserted(frame))}) {
        SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(path)});
        start(L"ShowComponentHistoryCmd");
        EXPECT_TRUE(ShowHistoryController::get()->isWebControlVisible());
        selectInserted();
        start(L"DeleteCommand");
        EXPECT_FALSE(ShowHistoryController::get()->isWebControlVisible()) << path.toString();
        machine->transactionMgr()->undo();
    }
}

// Sends the page's messages directly. The panel of a component handles `choose_commit` and the
// panel of a design `openHistoryCommit`, and each leaves the other's message unhandled, which
// say() reports as "-".
TEST_F(Versions, ThePanelOfAComponentChoosesItsVersion) {
    Document* const assembly = design("Frame", {bracket});
    selectInserted();
    start(L"ShowComponentHistoryCmd");
    const auto entry = [&](const char* key, int number) {
        return "{\"" + HString(key) + "\": \"" + urn(number) + "\"}";
    };
    EXPECT_EQ(say("openHistoryCommit", entry("fileUri", 2)), "-");
    EXPECT_EQ(say("setSelectedCommit", entry("fileUrn", 2)), R"({"status":true})");
    EXPECT_EQ(say("choose_commit"), R"({"status":false})");
    say("choose_commit", entry("fileUrn", 5));
    EXPECT_FALSE(assembly->isDirty())
        << "an invalid request and the current version must not change the assembly";
    // Nothing is selected during the recording, so the recorded steps have to name the component
    // themselves. The replay then has to find it and must leave the selection empty.
    SelectionMgr::activeSessionSelectionSet()->set({});
    const auto steps = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(steps).isOk());
    say("choose_commit", entry("fileUrn", 3));
    TranscriptMgr::get()->endRecording();
    EXPECT_EQ(insertedBodies(assembly), 3);
    assembly->transactionMgr()->undo();
    ASSERT_EQ(insertedBodies(assembly), 5);
    Status status;
    EXPECT_TRUE(TranscriptMgr::get()->replay(steps, status).isOk()) << ToHString(status.toString());
    EXPECT_EQ(insertedBodies(assembly), 3);
    EXPECT_TRUE(SelectionMgr::activeSessionSelectionSet()->paths().empty());

    start(L"ShowHistoryCmd");
    EXPECT_EQ(say("choose_commit", entry("fileUrn", 3)), "-");
    EXPECT_EQ(JSONNode(say("openHistoryCommit"))["message"].asHString(), "File is not specified");
    EXPECT_EQ(JSONNode(say("openHistoryCommit", "no JSON"))["message"].asHString(),
              "Input json argument format error");

    FlagsManager::get()->set("data-enable-datepicker-history-panel", true);
    for (const bool hasOwnButton : {true, false}) {
        Ks::Utility::isBrightwaterOptInEnabledHub.set(hasOwnButton);
        start(L"ShowHistoryCmd");
        EXPECT_EQ(commitButton()->isVisible(), !hasOwnButton);
    }
}

// The dialog has two forms. The first groups versions that were saved close together and has no
// footer. The second lists a named version twice, with its name and without, and opens versions by
// the button in the footer.
TEST_F(Versions, TheDialogShowsBothFormsOfThePageAndOpensVersions) {
    closeAll();
    ASSERT_TRUE(service.setMilestone(urn(4), "Fourth", {}).isOk());
    const auto browser = [] { return CDEHistoryMgr::get()->getCDEWebController()->webBrowser(); };
    EXPECT_EQ(attempt("Commands.Start HistoryCommand datasets string::[]").code, 1);

    FlagsManager::get()->set("data-history-records-grouping-interval", "60");
    run("KuCommands.HistoryCmd " + urn(5));
    {
        Tests::PageDriver page(browser());
        // The versions 3, 2 and 1 are within the interval and form one group, shown as V3 with
        // "and 2 more". V4 has a name and stands alone.
        page.expect("texts('.item .name')", "V5|V4 Fourth|V3");
        page.expect("document.querySelector('footer').hidden", "true");
        page.click(".item", "and 2 more", "contextmenu");
        page.click(".menu button", "Show All");
        page.click(".item", "V1", "dblclick");
        waitUntil([] { return shown() != nullptr; });
        EXPECT_EQ(bodies(shown()), 1);
        EXPECT_FALSE(CDEHistoryMgr::get()->getCDEWebController()->isDialogVisible());
    }

    Ks::Utility::isBrightwaterOptInEnabledHub.set(false);
    Ks::Utility::isVersionRebrandingEnabled.set(false);
    run("KuCommands.HistoryCmd " + urn(4));
    Tests::PageDriver page(browser());
    page.expect("texts('.item .name')", "V5|V4 Fourth|V4|V3|V2|V1");
    page.expect("texts('[aria-selected=true] .name')", "V4 Fourth");
    // The list is rebuilt when the colleague's version arrives. The focus has to stay on the
    // button, or a user of the keyboard would lose his place.
    page.value("find('footer .main').focus()");
    run("Store.Colleague save Bracket");
    page.expect("texts('.item .name')", "V6|V5|V4 Fourth|V4|V3|V2|V1");
    page.expect("document.activeElement.matches('footer .main')", "true");
    click({L"SaveButton"});
    page.click("#create", "Create Milestone");
    page.click(".item", "V6 Milestone V6");
    page.click("footer .main");
    waitUntil([] { return bodies(shown()) == 5; });
    EXPECT_FALSE(shown()->isReadOnly());
}

class VersionWidgets : public Tests::OpenWindow {};

// Runs tests that are part of the program and have no checks of their own here. A result that
// doesn't begin with "passed" counts as a failure.
TEST_F(VersionWidgets, TheBuiltInTestsOfThePagePass) {
    for (const char* test : {"CDE_history_load_page", "CDE_history_test_interface"})
        EXPECT_TRUE(
            Tests::run(L"Test.Run \"CDE | Acceptance." + ToIString(test) + L"\"").starts_with("passed"));
}

// Covers both wordings in one table. With the old one, the proposed name contains the number of
// the version, or no number for 0. With the new one it is the next number, 6 for 5, and the length
// is limited to 1000 characters.
TEST_F(VersionWidgets, TheDialogHasTwoWordingsAndNeverAnswersAnEmptyName) {
    for (const auto& [rebranded, number, title, name] :
         {std::tuple{false, 5, "Create Milestone", L"Milestone V5"},
          {false, 0, "Create Milestone", L"Milestone"},
          {true, 5, "Create Version", L"Version 6"}}) {
        Ks::Utility::isVersionRebrandingEnabled.set(rebranded);
        QTCreateMilestoneDialog dialog(number, L"<i>", L"V7");
        EXPECT_EQ(dialog.windowTitle(), title);
        auto* const edit = dialog.findChild<QLineEdit*>("editName");
        edit->setText(QString(1200, 'x'));
        EXPECT_EQ(edit->text().size(), rebranded ? 1000 : 1200);
        if (rebranded)
            EXPECT_FALSE(dialog.findChild<QLabel*>("warningMessage")->isHidden());
        // The name of the design is shown in a label that can format text, so its angle brackets
        // have to be escaped. Otherwise "<i>" would disappear and change the style.
        EXPECT_TRUE(dialog.findChild<QLabel*>("fileNameLabel")
                        ->text()
                        .contains(rebranded ? "&lt;i&gt; (V7)" : "&lt;i&gt; (Version"));
        // A name of spaces counts as empty, so the dialog has to answer with the proposed name.
        edit->setText(" ");
        dialog.findChild<QPushButton*>("SaveButton")->click();
        EXPECT_EQ(dialog.nameText(), name);
    }
}

// The moment to compare with is fixed at nine in the morning, so the result doesn't depend on the
// day of the test. Two hours before is the same day and gives the time alone.
TEST(VersionDates, AreShortWhileTheyAreNear) {
    const QDateTime now({2026, 3, 4}, {9, 0});
    EXPECT_EQ(relativeDateText(now.addSecs(-7200), now),
              QLocale().toString(QTime(7, 0), QLocale::ShortFormat));
    // Twelve hours before is nine in the evening of the previous day. The calendar day decides and
    // not the distance of less than 24 hours, so the day is shown instead of the time.
    EXPECT_EQ(relativeDateText(now.addSecs(-12 * 3600), now), "Mar 3");
    // 400 days before lies in the previous year, so the year has to be shown as well.
    EXPECT_EQ(relativeDateText(now.addDays(-400), now), "1/28/2025");
}

}  // namespace
