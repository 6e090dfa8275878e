/*
 * Drives crash recovery through the program's own commands and checks which state of a design
 * comes back. A test builds designs, changes them, lets crash() back up and close everything, and
 * then recovers through a text command, the recovery dialog or the opening of the original. Part
 * numbers such as "L-2" mark the states, so a comparison of numbers tells which one is shown, and
 * the length of the recovery list tells which copies are left. Answers and clicks for message
 * boxes and dialogs are queued before the command that asks, so the order of these calls matters.
 * The parameterised fixtures derive from Recovery and run one scenario with several starting
 * points.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/Recovery/QTFileRecovery.h"

#include <QtCore/QTimer>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>
#include <QtWidgets/QTableWidget>

using namespace Ks;
using CloudBrowser::Browser;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// The helpers work on the design that is shown at the moment, and several of them change which one
// that is. Since crash() closes the designs, ids, urls and paths that are needed later are read
// from a design before it is passed to crash().
class Recovery : public Tests::DesignsInProject {
protected:
    /// Backs up the design and closes everything, but keeps the recovery copies, as after a crash. Then opens
    /// the cache again, as the next sign-in does.
    void crash(Document* changed) {
        activate(changed);
        run("Commands.Start AutoSaveFilesCommand");
        // Closing a design otherwise gives up its changes and deletes its copies, as
        // GivingUpADesignLeavesNoCopyOfWhatWasMadeInPlace checks. The flag is therefore on only
        // around closeAll(), so that later closings in the same test delete copies again.
        autoSave->remoteTermination(true);
        closeAll();
        autoSave->remoteTermination(false);
        CloudService::CloudFileStore::get()->authenticate();
    }
    // Queues the answers and the click on the button first, as the command that shows the dialog
    // also runs through it. The result is whatever is shown afterwards: null if nothing was
    // opened, for example after Cancel, and the recovered design otherwise.
    Document* openFromDialog(std::initializer_list<const wchar_t*> answers = {}) {
        for (const wchar_t* answer : answers)
            Ku::ScriptedAnswers::get()->add(answer);
        click({L"OpenButton"});
        run("AutoSave.ShowCrashRecoveryDialog");
        // The condition is never true, so this lasts for its whole limit. Tasks that the recovery
        // has queued get time to run before the result is read.
        waitFor([] { return false; }, 50);
        return shown();
    }
    /// The names in the dialog's list.
    static std::vector<HString> rows() {
        // The dialog is built but not shown, which is enough to fill its list. Building it has an
        // effect of its own: the notice that announces the copies goes away, which
        // IsAnnouncedUntilTheUserHasSeenTheList relies on.
        const Ku::QTFileRecovery dialog(nullptr);
        const auto* const table = dialog.findChild<QTableWidget*>("List");
        std::vector<HString> names;
        for (int row = 0; row < table->rowCount(); ++row)
            names.push_back(table->item(row, 0)->text().toStdString());
        return names;
    }
    // The command takes no design as an argument, hence the activation before it. Afterwards this
    // design is the shown one. The number goes into the command line without quotes, so it must
    // not contain a space.
    static void edit(Document* design, const char* number) {
        activate(design);
        run(HString("Document.PartNumber ") + number);
    }

    // Follows the link of the first instance only, so the assembly needs at least one. The result
    // can be null when the component isn't loaded. Two open assemblies with the same component can
    // lead to the same document, so a change made through one may show in the other.
    static Document* componentOf(const Document* assembly) {
        return root(assembly)->instances().at(0)->linkInfo()->toDocument();
    }
    /// Simulates a crash while a component is changed inside an assembly. Returns another assembly with the
    /// same component.
    HString crashInsideAssembly(const HString& suffix = {}) {
        const HString pin = ToHString(design("Pin" + suffix)->lineageId());
        // The argument shown() is evaluated before design() makes its new design, so it is still
        // the pin from the line above. The same pattern builds assemblies from the inside out in
        // many of the tests below.
        const HString holder = ToHString(design("Holder" + suffix, {shown()})->lineageId());
        const HString other = ToHString(design("Other" + suffix, {open(pin)})->lineageId());
        closeAll();
        // The holder's recovery copy will equal this version. It must stay, as it leads to the changed pin.
        save(open(holder));
        Document* const changed = componentOf(shown());
        // edit() would activate the component. Setting the number directly leaves the assembly as
        // the shown design, which is then the one passed to crash(). The component is marked as
        // changed by hand here, since no command does it.
        PartNumbers::set(*changed, L"P-2");
        changed->markDirty(true);
        crash(shown());
        return other;
    }

    /// Saves the shown design while uploads are slow. Returns the job of its upload.
    static IString saveOnlyHere() {
        // Takes the last entry of the upload queue, so the upload must still be there when this is
        // read. Callers make the service slow or go offline first. The id of the queued file also
        // serves as the id of its job, which lets callers cancel it.
        run("Dashboard.SaveCmd Saved");
        return ToIString(CloudService::CloudFileStore::get()->getAllQueuedFiles().back().id);
    }

    AutoSaveController* const autoSave = AutoSaveController::get();
    // Where the recovery copies are written. Tests check that this folder is empty when no copy
    // may be left, or put a plain file in its place to make backups fail.
    const fs::path folder = AutoSaveOptionsGroup::get()->crashRecoveryLocation();
};

}  // namespace

// The holder has a stored component, Pin, and a new one, Cap, that exists only in this session.
// Recovering the holder has to restore both, although the list offers a single entry, and the next
// save has to store Cap as an item of its own.
TEST_F(Recovery, BringsBackTheItemItsReferencesAndWhatWasMadeInPlace) {
    const HString id = ToHString(design("Holder", {design("Pin")})->lineageId());
    const HString whole = ToHString(design("Whole", {shown()})->lineageId());
    closeAll();
    open(whole);  // which shows the new component too
    Document* const holder = open(id);
    run("Document.NewComponentInPlace Cap");
    edit(holder, "H-2");
    crash(holder);
    EXPECT_TRUE(autoSave->needToShowDocumentRecoveryDialog());
    // Cap was never saved either, but it comes with the holder and must not be listed separately.
    ASSERT_EQ(autoSave->getAllRecoverFiles().size(), 1u);

    Document* const back = openFromDialog();
    ASSERT_TRUE(back && back->isDirty() && back->isCloud());
    EXPECT_EQ(PartNumbers::of(*back), L"H-2");
    ASSERT_EQ(root(back)->instances().size(), 2u);
    for (const auto* instance : root(back)->instances())
        EXPECT_TRUE(instance->targetComponent());
    EXPECT_TRUE(back->isRecoveredFile());
    EXPECT_EQ(save(back), id);
    EXPECT_FALSE(back->isRecoveredFile())
        << "after the save, the design must not count as recovered any more";
    // design() has stored version 1, so one save after the recovery makes two. A higher number
    // would mean that the recovery itself had stored something.
    EXPECT_EQ(service.versions(id).size(), 2u);
    EXPECT_THAT(names(home), testing::ElementsAre("Cap", "Holder", "Pin", "Whole"));
    EXPECT_TRUE(fs::is_empty(folder));
}

// The item is renamed on the service after the crash, so the recovery copy still carries "Pin".
// Both the document and its root component must take the name that the item has at the time of the
// recovery.
TEST_F(Recovery, GivesTheDesignAndItsRootComponentTheNameOfTheirFile) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    edit(pin, "P-2");
    crash(pin);
    ASSERT_TRUE(service.renameItem(id, "Bolt").isOk());
    const Document* const back = openFromDialog();
    ASSERT_TRUE(back);
    EXPECT_EQ(back->displayName(), L"Bolt");
    EXPECT_EQ(root(back)->name(), L"Bolt");
}

// Hiding something makes a design dirty but is no reason to keep colleagues from editing it. The
// recovered design may therefore be reserved only when a real change follows, and the reservation
// must go when that change is undone.
TEST_F(Recovery, ADesignInWhichSomethingWasHiddenIsReservedOnlyAtItsFirstEdit) {
    const HString id = ToHString(design("Pin")->lineageId());
    // Runs as a transaction of its own, which gives the undo() further down exactly one step to
    // take back.
    const auto set = [](const char* property, const Property& value) {
        TransactionScope step(shown()->transactionMgr(), L"Step");
        root(shown())->set(property, value);
        step.commit();
    };
    set("visible", false);
    crash(shown());
    Document* const back = openFromDialog();
    ASSERT_TRUE(back && back->isDirty());
    EXPECT_FALSE(root(back)->get<bool>("visible", true));
    EXPECT_FALSE(service.reservation(id));
    set("name", HString("Bolt"));
    EXPECT_TRUE(service.reservation(id));
    // Takes back the new name only. The reservation ends with it, but the design stays dirty,
    // since the hidden root component from before the crash is still unsaved.
    back->transactionMgr()->undo();
    EXPECT_FALSE(service.reservation(id));
    EXPECT_TRUE(back->isDirty());
    save(back);
    closeAll();
    EXPECT_FALSE(root(open(id))->get<bool>("visible", true));

    set("visible", true);
    const HString saved = ToHString(shown()->url());
    crash(shown());
    // The save above made version 2, and `saved` is its url. The copy is now told that version 1
    // takes the place of that version. Against version 1 it differs by more than the visibility,
    // so the reservation is due at once and not at the first edit.
    autoSave->replaceVersion(saved, Store::versionId(id, 1));
    ASSERT_TRUE(openFromDialog());
    EXPECT_TRUE(service.reservation(id)) << "the copy has more than the view, since its version is lost";
}

TEST_F(Recovery, GivingUpADesignLeavesNoCopyOfWhatWasMadeInPlace) {
    Document* const holder = design("Holder");
    run("Document.NewComponentInPlace Cap");
    activate(holder);
    run("Commands.Start AutoSaveFilesCommand");
    ASSERT_FALSE(fs::is_empty(folder));
    // Closed without the flag that crash() sets, so this counts as giving up the changes. One call
    // must also close the component that was made in place, and delete what the backup wrote for
    // it.
    holder->close();
    EXPECT_TRUE(fs::is_empty(folder));
    EXPECT_EQ(documents->documents(), 0);
}

// Three states of one design exist here: the stored one, P-2 as a save that never reached the
// project, and P-3 in the recovery copy. Declining P-3 must lead back to P-2 and not to the stored
// state.
TEST_F(Recovery, DecliningACopyLeavesTheLastSaveThatWasNeverUploaded) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    auto* const store = CloudService::CloudFileStore::get();
    edit(pin, "P-2");
    // With the upload threads stopped, the save is certain to be in the queue when its job is
    // cancelled. P-2 is then only in the cache of this computer. The threads start again after the
    // cancellation, when there is nothing left for them to send.
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    const IString job = ToIString(store->getAllQueuedFiles().at(0).id);
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(job));
    store->startUploadThreads();
    JobManager::Manager::get()->remove(job);
    edit(pin, "P-3");
    // At the exit, the user doesn't want to save the pin. The question about the other design gets no answer,
    // which cancels the exit.
    newDesign(L"Other")->markDirty(true);
    run("Test.Answer \"Don't Save\"");
    // The exit fails, so the "Don't Save" that was given for the pin must have no effect. The
    // crash that follows still has to back up P-3.
    EXPECT_NE(attempt("KuCommands.ExitApplicationCmd").code, 0);
    crash(pin);

    const Document* const back = openFromDialog();
    ASSERT_TRUE(back && back->isRecoveredFile());
    EXPECT_EQ(PartNumbers::of(*back), L"P-3");
    run("Test.Answer \"Don't Save\"");
    run("KuClientCommands.CloseDocumentCmd");
    const Document* const saved = open(id);
    ASSERT_TRUE(saved);
    EXPECT_EQ(PartNumbers::of(*saved), L"P-2") << "the user has only declined the copy";
    // P-2 is saved on this computer, but the project doesn't have it, so the design must still
    // count as changed.
    EXPECT_TRUE(saved->isDirty());
}

// The copy belongs to version 1, whose file is no longer in the cache, while the project already
// has version 2. The recovery must fetch version 1 again and keep the design based on it, rather
// than put the changes on top of the colleague's version.
TEST_F(Recovery, FetchesAnOriginalThatHasLeftTheCacheAndWarnsOfANewerVersion) {
    Document* const lever = design("Lever");
    const IString path = lever->path(), version = lever->url();
    edit(lever, "L-2");
    crash(lever);
    fs::remove(toPath(path));
    run("Store.Colleague save Lever");
    Document* const back = openFromDialog({L"OK"});
    ASSERT_TRUE(back && back->isCloud());
    EXPECT_EQ(back->url(), version);
    EXPECT_EQ(PartNumbers::of(*back), L"L-2");
    // take() hands out an answer that is still queued. If it finds none, the OK from above was
    // used, which proves that the message appeared. Other tests use the same check.
    IString left;
    EXPECT_FALSE(Ku::ScriptedAnswers::get()->take(left)) << "the warning was not shown";
}

// Differs from the test above in that the whole cache entry is removed and not just the file. A
// save of the recovered design must then get a place in the cache again, which the last line
// checks by opening it while the project still has the colleague's version.
TEST_F(Recovery, TakesThePlaceOfADesignThatHasLeftTheCacheAndHasANewerVersion) {
    const HString id = ToHString(design("Lever")->lineageId());
    edit(shown(), "L-2");
    crash(shown());
    ASSERT_TRUE(CloudService::CloudFileStore::get()->removeFromCache(id).isOk());
    run("Store.Colleague save Lever");
    const Document* const back = openFromDialog({L"OK"});
    ASSERT_TRUE(back);
    EXPECT_EQ(back->url(), ToIString(Store::versionId(id, 1)));
    // Keeps the upload in the queue long enough to cancel it. The entry is read with at(0), which
    // needs the upload to be waiting still.
    run("Store.Answers slow 60000 upload");
    click({L"save"});
    run("Commands.Start CyclonSaveAsLatestCommand");
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(
        ToIString(CloudService::CloudFileStore::get()->getAllQueuedFiles().at(0).id)));
    run("Store.Answers good");
    closeAll();
    EXPECT_EQ(PartNumbers::of(*open(id)), L"L-2") << "the cancelled save is only on this computer";
}

// A second recovery starts while the first one waits for a download. Both want the same design,
// and it must be open once at the end.
TEST_F(Recovery, OpensOnceForAnImpatientUser) {
    Document* const lever = design("Lever");
    const IString id = lever->lineageId();
    const fs::path file = toPath(lever->path());
    edit(lever, "L-2");
    crash(lever);
    // Without the cached file the first recovery has to download the original. That wait is what
    // gives the task below the chance to run in the middle of it.
    fs::remove(file);
    run("Store.Answers slow 60000 download");
    // Runs while the first recovery is waiting. It first ends the delay, as the nested recovery
    // would otherwise wait as well, and then starts the same command again.
    Application::get()->tasks()->add(
        [] {
            run("Store.Answers good");
            run("AutoSave.Recovery");
        },
        "A second click");
    run("AutoSave.Recovery");
    EXPECT_EQ(documents->documentsByLineage(id).size(), 1u);
}

// The colleague's version makes a download necessary, and the download is answered with 503, the
// HTTP status for an unavailable service. The user must still be offered the copy and get L-2,
// although the version he asked for can't be fetched.
TEST_F(Recovery, IsOfferedAtOpeningThoughTheDownloadFails) {
    Document* const lever = design("Lever");
    const HString id = ToHString(lever->lineageId());
    edit(lever, "L-2");
    crash(lever);
    run("Store.Colleague save Lever");
    run("Store.Answers 503 0 download");
    run("Test.Answer Yes");
    run("Test.Answer OK");
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
    Tests::waitUntil([] { return shown() != nullptr; });
    ASSERT_TRUE(shown());
    EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
}

/// Remembers the text of the last message box.
struct LastMessage : Ku::MessageBoxEventSite {
    LastMessage() { Ku::MessageBoxEventSource::get()->subscribe(this); }
    // Each box overwrites the text of the one before, so a test has to read it before the next one
    // appears. A test that checks two messages clears the text in between, or an old one could
    // satisfy the second check.
    void messageBoxShown(Ku::MessageBoxEvent& event) override { text = ToHString(event.box->text()); }
    HString text;
};

// A cancelled upload leaves a save that exists on this computer only. When the colleague's version
// arrives in its place, the save must turn into a recovery copy, and the question about it must
// not blame a crash.
TEST_F(Recovery, BringsBackASaveWhoseUploadWasCancelledBeforeAColleagueChangedTheDesign) {
    const LastMessage message;
    // `change` is both the colleague's command and a part of the design's name, so the first round
    // works on "To save". After a conversion the list shows the name of a configuration, and the
    // advice differs, since the two kinds of change need different ways of saving.
    const struct {
        HString change, name, advice;
    } cases[] = {{"save", "To save", "Use \" Save As Latest \""},
                 {"convert", "To convert (Configuration 1)", "Use Save As if"}};
    for (const auto& [change, shownName, advice] : cases) {
        SCOPED_TRACE(change);
        const HString name = "To " + change, id = ToHString(design(name)->lineageId());
        edit(shown(), "L-2");
        run("Store.Answers slow 60000 upload");
        run("Dashboard.SaveCmd Saved");
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(
            ToIString(CloudService::CloudFileStore::get()->getAllQueuedFiles().at(0).id)));
        run("Store.Answers good");
        closeAll();
        run("Store.Colleague " + change + " \"" + name + "\"");
        // Opening fetches the colleague's version, which takes the place of the cancelled save.
        // The list must have a copy of L-2 after this, and it has exactly one.
        const Document* const theirs = open(id);
        ASSERT_TRUE(theirs);
        EXPECT_NE(PartNumbers::of(*theirs), L"L-2");
        closeAll();
        ASSERT_EQ(autoSave->getAllRecoverFiles().size(), 1u);
        EXPECT_EQ(ToHString(autoSave->getAllRecoverFiles()[0].fileName), shownName);

        const auto openWith = [&id](std::initializer_list<const wchar_t*> answers) {
            for (const wchar_t* answer : answers)
                Ku::ScriptedAnswers::get()->add(answer);
            run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
            Tests::waitUntil([] { return shown() != nullptr; });
        };
        // Closing the question decides nothing, so the copy must survive it. The second opening
        // asks again, and only then is it answered with Yes.
        openWith({L"Close"});
        EXPECT_THAT(message.text, HasSubstr("didn't reach its project")) << "the program hasn't crashed";
        closeAll();
        openWith({L"Yes", L"OK"});
        // A design may already be shown while the recovery is still at work. The recovered one is
        // based on a version that the colleague has replaced, so the wait ends when the shown
        // design is not the newest version.
        Tests::waitUntil([] { return shown() && !shown()->isCloudTipVersion(); });
        EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
        EXPECT_TRUE(shown()->isDirty());
        EXPECT_THAT(message.text, HasSubstr(advice));
        closeAll();
    }
}

// The text that warns about a cancelled save depends on whether a recovery copy will exist. The
// test goes through three situations in order: no newer version, a newer version that makes a
// copy, and a copy that was deleted. The promise may appear only in the second.
TEST_F(Recovery, IsPromisedForACancelledSaveOnlyWhileItIsPossible) {
    const LastMessage message;
    Document* const lever = design("Lever");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    edit(lever, "L-2");
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(saveOnlyHere()));
    // Cancel keeps the design open with L-2, so one design serves for all three questions.
    // attempt() is used because the cancelled command needn't succeed.
    const auto expect = [&](const char* command, const char* text) {
        Ku::ScriptedAnswers::get()->add(L"Cancel");
        attempt(command);
        EXPECT_THAT(message.text, HasSubstr(text)) << command;
        EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
    };
    const char* const lost = "They include everything";
    expect("KuClientCommands.CloseDocumentCmd", lost);
    run("Store.Colleague save Lever");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    expect("Commands.Start CyclonRefreshDocumentCommand", "choose Recover Documents");
    ASSERT_EQ(autoSave->getAllRecoverFiles().size(), 1u);
    // Removes what the message before has promised. From here on, closing would lose the save for
    // good, so the first text has to come back.
    autoSave->deleteARecoveryFile(autoSave->getAllRecoverFiles()[0].autoSavedFile);
    expect("KuClientCommands.CloseDocumentCmd", lost);
}

TEST_F(Recovery, NeedsNoCopyOfACancelledSaveAfterItsDesignWasSavedAgain) {
    Document* const lever = design("Lever");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    edit(lever, "L-2");
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(saveOnlyHere()));
    run("Store.Colleague save Lever");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    // Inserting the design fetches the colleague's version.
    newDesign(L"Rack");
    // The colleague's version comes into the cache as a component of the rack, while L-2 is still
    // open in its own tab. The cancelled save loses its place in the cache, hence the one copy in
    // the list.
    run(R"(Commands.Start VeltraImportCommand path "item::CBNP:1:L=My First Project/Lever")");
    ASSERT_EQ(autoSave->getAllRecoverFiles().size(), 1u);
    bool areShown = false;
    Application::get()->tasks()->add([&] { areShown = true; });  // after the task that shows notices
    Tests::waitUntil([&] { return areShown; });
    EXPECT_FALSE(std::ranges::count(NotificationStore::get()->getNotifications(),
                                    autoSave->getAllRecoverFiles()[0].autoSavedFile, &NotificationInfo::id))
        << "the changes are still in their tab";
    activate(lever);
    // The design is still based on version 1 and the project has a newer one, so saving asks. The
    // new version contains L-2, which makes the copy superfluous, and it must leave the list
    // together with the save.
    Ku::ScriptedAnswers::get()->add(L"Save As Latest");
    run("Dashboard.SaveCmd Again");
    EXPECT_TRUE(autoSave->getAllRecoverFiles().empty());
    waitForUploads();
}

TEST_F(Recovery, KnowsThatItLacksTheVersionThatOpeningHasFetched) {
    Document* const lever = design("Lever");
    const HString id = ToHString(lever->lineageId());
    edit(lever, "L-2");
    crash(lever);
    run("Store.Colleague save Lever");
    for (const wchar_t* answer : {L"Yes", L"OK"})
        Ku::ScriptedAnswers::get()->add(answer);
    // The command is executed here as program code would do it, with a context, and not through a
    // text command as in the other tests. The question and the warning must appear on this path
    // too, and the recovered design must know that it isn't the newest version.
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument("fileUri", ToIString(id));
    Ku::CommandMgr::get()->executeCommand(L"CyclonOpenAttachmentCommand", context);
    Tests::waitUntil([&] { return shown() && !shown()->isCloudTipVersion(); });
    EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
    IString left;
    EXPECT_FALSE(Ku::ScriptedAnswers::get()->take(left)) << "the warning was not shown";
}

// Version 2 contains the user's own save from before the copy, so it is nothing to warn about.
// Version 3 is saved after the second copy and does need the warning. The number of answers that
// recover() uses up makes the difference: Yes alone, and then Yes with OK.
TEST_F(Recovery, WarnsOfTheUsersOwnVersionOnlyIfItWasSavedAfterTheCopy) {
    const HString id = ToHString(design("Lever")->lineageId());
    const auto recover = [&](std::initializer_list<const wchar_t*> answers) {
        for (const wchar_t* answer : answers)
            Ku::ScriptedAnswers::get()->add(answer);
        run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
        Tests::waitUntil([] { return shown() != nullptr; });
        EXPECT_EQ(PartNumbers::of(*shown()), L"L-3");
        IString left;
        EXPECT_FALSE(Ku::ScriptedAnswers::get()->take(left));
        return shown();
    };
    edit(shown(), "L-2");
    // Version 2 is still on its way when the program crashes with L-3. It arrives only after the
    // crash, so the copy was written without knowing that its base would become version 2.
    run("Store.Answers slow 60000 upload");
    run("Dashboard.SaveCmd Saved");
    edit(shown(), "L-3");
    crash(shown());
    run("Store.Answers good");
    waitForUploads();
    Document* const back = recover({L"Yes"});
    EXPECT_EQ(ToHString(back->url()), Store::versionId(id, 2))
        << "the recovered design must know that its second version has arrived";
    crash(back);

    // Puts a clear distance between the time of the copy and that of version 3, which is saved
    // next.
    waitFor([] { return false; }, 1000);
    edit(open(id), "L-4");
    save(shown());
    closeAll();
    EXPECT_EQ(ToHString(recover({L"Yes", L"OK"})->url()), Store::versionId(id, 2));
}

// Combines seven kinds of later work with three ways of recovering and saving, which makes 21
// rounds. In each of them the recovered work must first fail to replace the later work, because
// nobody was asked, and must then replace it once the answers are given.
TEST_F(Recovery, ReplacesLaterWorkOnlyWithTheUsersConsent) {
    const fs::path file = Tests::newFolder() / "Lever.v3d", friends = Tests::newFolder() / "Friend.v3d";
    newDesign(L"Friend");
    run("Document.PartNumber F-1");
    run("Document.Save " + friends.string());
    closeAll();

    struct Target {
        const char* laterWork;
        bool isFile;
    };
    // `isFile` separates designs in files of this computer from those in a project. They differ in
    // how the later state is measured, how the design is opened, and which answer allows the
    // replacement.
    constexpr Target targets[] = {
        {"of a colleague", false},      {"of the user", false},    {"that waits for its upload", false},
        {"of an uploaded file", false}, {"in a component", false}, {"of this program in a file", true},
        {"of a friend in a file", true}};
    // `road` indexes this array and the next one together. The first recovery is thus always
    // followed by the first way of saving, and so on, so the two arrays must keep the same length
    // and order.
    const char* const recoveries[] = {"AutoSave.Recovery", "AutoSave.ShowCrashRecoveryDialog", "opening"};
    const char* const saves[] = {"Dashboard.SaveCmd Saved", "KuClientCommands.CloseDocumentCmd",
                                 "Document.Save"};
    // The option stays on for all rounds and is switched off at the end. Even when a design may be
    // saved automatically on closing, closing must not overwrite later work without a question.
    auto& automatic = AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    automatic(true);
    for (const auto& [laterWork, isFile] : targets) {
        for (std::size_t road = 0; road < std::size(recoveries); ++road) {
            SCOPED_TRACE(HString(laterWork) + ", " + recoveries[road] + ", " + saves[road]);
            const HString work = laterWork;
            const bool waits = work == "that waits for its upload";
            // The work that is interrupted by a crash
            HString opened, replaced;
            // `replaced` is the item whose state is watched, and `opened` is what the user opens.
            // They are equal except when a component is changed: there the assembly is opened and
            // the component inside it is the one that could be overwritten.
            if (isFile) {
                newDesign(L"Lever");
                run("Document.Save " + file.string());
                edit(shown(), "L-2");
            } else {
                opened = replaced = ToHString(design("Lever " + std::to_string(road) + work)->lineageId());
                if (work == "in a component") {
                    opened = ToHString(design("Holder " + std::to_string(road), {shown()})->lineageId());
                    closeAll();
                    open(opened);
                    PartNumbers::set(*componentOf(shown()), L"L-2");
                    componentOf(shown())->markDirty(true);
                }
                // In the component case this is the assembly, which gets the same number as its
                // component. One check for L-2 on the shown design therefore fits all targets.
                edit(shown(), "L-2");
            }
            crash(shown());
            autoSave->recoveryDialogShown();
            // The later work
            if (work == "of a friend in a file") {
                fs::copy_file(friends, file, fs::copy_options::overwrite_existing);
            } else if (isFile) {
                run("Document.Open " + file.string());
                edit(shown(), "L-3");
                run("Document.Save");
            } else if (work == "of the user") {
                // Lets some time pass, so that the user's next save is later than the recovery
                // copy.
                waitFor([] { return false; }, 20);
                edit(open(opened), "L-3");
                save(shown());
            } else if (waits) {
                run("Store.Answers slow 60000 upload");
                edit(open(opened), "L-3");
                run("Dashboard.SaveCmd Saved");
            } else if (work == "of an uploaded file") {
                // Imports the friend's file as the next version of the existing item and not as a
                // new item. The upload has arrived when the item has two versions.
                run("Commands.Start UploadCommand reImport string::true dmsId string::" + replaced +
                    " extUrn string::" + replaced + " path string::" + friends.string());
                Tests::waitUntil([&] { return service.versions(replaced).size() == 2; });
            } else {
                run("Store.Colleague save \"" + service.item(replaced)->name + "\"");
            }
            closeAll();
            // For a file or a waiting save no version id can show the change, so the content on
            // this computer is compared. In the other cases it is the id of the newest version.
            // The lambda is called three times: before the recovery, after the refused save, and
            // after the agreed one.
            const auto stateOf = [&] {
                const auto cached = CloudService::CloudFileStore::get()->fileById(replaced);
                return isFile || waits ? DesignFile::contentOf(ToIString(isFile ? file : cached->localPath))
                                       : service.item(replaced)->tipVersionId();
            };
            const HString later = stateOf();

            // The recovery
            if (recoveries[road] == HString("opening")) {
                Ku::ScriptedAnswers::get()->add(L"Yes");
                attempt(isFile ? "KuCommands.OpenDocCmd " + file.string()
                               : "Commands.Start CyclonOpenAttachmentCommand fileUri string::" + opened);
                Tests::waitUntil([] { return shown() != nullptr; });
            } else {
                click({L"OpenButton"});
                attempt(recoveries[road]);
            }
            ASSERT_TRUE(shown());
            ASSERT_EQ(PartNumbers::of(*shown()), L"L-2");
            // An answer that is left over could agree to the replacement in the next step, where
            // the save has to fail for lack of an answer.
            Ku::ScriptedAnswers::get()->clear();
            // For files of this computer, `Dashboard.SaveCmd` makes a new design in a project.
            const HString save = isFile && road == 0 ? "Document.SaveAs " + file.string() : saves[road];
            EXPECT_NE(attempt(save).code, 0);
            run("Store.Answers good");
            waitForUploads();
            EXPECT_EQ(stateOf(), later);
            ASSERT_TRUE(shown()) << "the recovered work must stay open";

            const bool closes = save == saves[1];
            // Closing first asks whether to save at all, so it needs one more answer, and this has
            // to come before those about the replacement.
            if (closes)
                Ku::ScriptedAnswers::get()->add(L"Save");
            for (const wchar_t* answer : {isFile ? L"Replace" : L"Save As Latest", L"OK"})
                Ku::ScriptedAnswers::get()->add(answer);
            if (shown()->isReadOnlyOnDisk() || (closes && !isFile))
                click({L"save"});
            // A design that is read-only on disk can't be saved the usual way, so the command for
            // saving as the newest version takes over. The click was queued for the dialog that
            // this command or the closing shows, and any unused one is cleared below.
            attempt(shown()->isReadOnlyOnDisk() ? "Commands.Start CyclonSaveAsLatestCommand" : save);
            Ku::DialogScript::get()->clear();
            waitForUploads();
            EXPECT_NE(stateOf(), later) << "the user has agreed";
            Ku::ScriptedAnswers::get()->clear();
            closeAll();
        }
    }
    automatic(false);
}

TEST_F(Recovery, NamesAVersionThoughTheClockWasSetBack) {
    const HString id = ToHString(design("Lever")->lineageId());
    run("Store.Colleague save Lever");
    closeAll();
    edit(open(id), "L-3");
    crash(shown());
    const auto copies = autoSave->getAllRecoverFiles();
    ASSERT_EQ(copies.size(), 1u);
    // Puts the file one hour back, before both versions were stored. The time of the copy then
    // can't tell which version it comes from, and the recovered design must still name version 1.
    fs::last_write_time(toPath(copies[0].autoSavedFile),
                        fs::file_time_type::clock::now() - std::chrono::hours(1));
    for (const wchar_t* answer : {L"Yes", L"OK"})
        Ku::ScriptedAnswers::get()->add(answer);
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
    Tests::waitUntil([] { return shown() != nullptr; });
    EXPECT_EQ(ToHString(shown()->url()), Store::versionId(id, 1));
}

/// Where work is that refers to versions which a backup lacks.
enum class Work { inRecoveryCopy, inRecoveryCopyBeforeOtherWork, inFile, inWaitingSave };
// Tests derived from this fixture get one place of work as their parameter. reopen() closes the
// design in the way that belongs to this place, makes the result look old, and shows it again.
class AfterBackup : public Recovery, public testing::WithParamInterface<Work> {
protected:
    /// All stored versions become newer than the work, as if other saves had got their numbers since.
    static void makeOld(const fs::path& work) {
        fs::last_write_time(work, fs::file_time_type::clock::now() - std::chrono::hours(1));
    }
    void reopen(Document* design) {
        const HString id = ToHString(design->lineageId());
        const fs::path cached = toPath(design->path()), file = Tests::newFolder() / "Holder.v3d";
        switch (GetParam()) {
            // Both cases share these steps. What distinguishes them happens in the test before
            // reopen(), where a version is deleted in one case.
            case Work::inRecoveryCopyBeforeOtherWork:
            case Work::inRecoveryCopy:
                crash(design);
                makeOld(toPath(autoSave->getAllRecoverFiles().at(0).autoSavedFile));
                run("Test.Answer Yes");
                run("Test.Answer OK");
                run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
                break;
            case Work::inFile:
                run("Document.SaveAs " + file.string());
                closeAll();
                makeOld(file);
                run("Document.Open " + file.string());
                break;
            case Work::inWaitingSave:
                // Offline, the save can't leave this computer. Its file is made old after the
                // closing, and signing in again makes the store start from this state before the
                // upload is let through.
                run("KuCommands.WorkOffline 1");
                run("Dashboard.SaveCmd Waits");
                closeAll();
                makeOld(cached);
                CloudService::CloudFileStore::get()->logOut();
                CloudService::CloudFileStore::get()->authenticate();
                run("KuCommands.WorkOffline 0");
                waitForUploads();
                open(id);
        }
        ASSERT_TRUE(shown());
        // The comparison relies on the order of the enumerators: the two that come from a recovery
        // copy must stay first, and those that come from a file or a waiting save must follow.
        EXPECT_EQ(shown()->isRecoveredFile(), GetParam() <= Work::inRecoveryCopyBeforeOtherWork);
    }
};

// The holder refers to Rod by a derivation and to Pin by a chosen earlier version. Once the work
// is older than the versions with these numbers, the numbers can't be trusted to mean the same
// content. The user must then be told about Pin, and Rod must count as out of date.
TEST_P(AfterBackup, WorkIsKnownToReferToLostVersions) {
    Document *const rod = design("Rod"), *const pin = design("Pin");
    // The pin is in the list twice, so it ends with version 3 and the rod with version 2. The
    // version 2 of the pin that is chosen below is therefore not the newest one.
    for (Document* const changed : {rod, pin, pin}) {
        addBody(changed, L"Box", 1);
        save(changed);
    }
    Document* const holder = design("Holder", {pin});
    const auto link = root(holder)->instances().at(0)->linkInfo();
    ASSERT_TRUE(
        EarlierVersions::show(*holder, *link, Store::versionId(ToHString(pin->lineageId()), 2)).isOk());
    run("Document.Derive Rod");
    // In this case the chosen version is really taken from the project, and not just made to look
    // newer than the work.
    if (GetParam() == Work::inRecoveryCopyBeforeOtherWork)
        run("Dashboard.DeleteFileVersions " + ToHString(pin->lineageId()) + " 2 /force");
    reopen(holder);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("Rod"));
    // The notice comes from a later task. Its end is compared too: "Pin" has to be the last name
    // in the list of lost components.
    Tests::waitUntil([] {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.message.find(L"components of <b>Holder</b> are lost") != IString::npos &&
                   notice.message.ends_with(L"<br>Pin");
        });
    });
    // Updates the references. The rod must be current after this, so the state found above can be
    // mended by the usual command and isn't permanent.
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_THAT(run("Document.DumpOODReferences"), testing::Not(HasSubstr("Rod")));
}

INSTANTIATE_TEST_SUITE_P(Designs, AfterBackup,
                         testing::Values(Work::inRecoveryCopy, Work::inRecoveryCopyBeforeOtherWork,
                                         Work::inFile, Work::inWaitingSave));

/// The designs that are recovered one after the other. The program can crash before one is saved, and another
/// computer can recover one, so that this one still has its copy.
struct Recovered {
    HString name;
    // The default makes an entry with just a name mean that the design is saved after its
    // recovery, as for {{"Pin"}, {"Rig"}, {"Holder"}}.
    enum { saved, crashed, savedElsewhere } then = saved;
};
class ChosenVersions : public Recovery, public testing::WithParamInterface<std::vector<Recovered>> {};

// The holder shows version 1 of both components although they have newer versions, and the project
// then loses all three designs. Whatever the order of the recoveries, the holder must end up with
// the chosen versions and without duplicates in the project.
TEST_P(ChosenVersions, AreShownThoughABackupLacksThem) {
    // Taken before any of the designs exists. putBack() therefore removes them completely and not
    // just their later versions.
    const fs::path backup = backUp();
    Document *const pin = design("Pin"), *const rig = design("Rig", {pin});
    for (Document* const changed : {pin, rig}) {
        addBody(changed, L"Rod", 2);
        save(changed);
    }
    Document* const holder = design("Holder", {pin, rig});
    for (const auto* const instance : root(holder)->instances()) {
        const auto link = instance->linkInfo();
        EXPECT_TRUE(
            EarlierVersions::show(*holder, *link, Store::versionId(ToHString(link->lineageId()), 1)).isOk());
    }
    const HString id = save(holder);
    putBack(backup);
    for (const auto& [name, then] : GetParam()) {
        // Keeps the copies as they were before this recovery. They are needed again if the save is
        // meant to have happened on another computer.
        const fs::path copies = Tests::newFolder() / "copies";
        fs::copy(folder, copies);
        run("AutoSave.RecoveryByName \"" + name + "\"");
        if (then == Recovered::crashed) {
            // The change makes sure that there is something to back up. The copy that results
            // belongs to the holder as well, and the next entry in the list recovers it by the
            // same name.
            edit(shown(), "H-2");
            crash(shown());
            continue;
        }
        save(shown(), name);
        if (then == Recovered::savedElsewhere) {
            // After the save, the old copies are put back into the folder. This computer now
            // offers a design that the project has already got again, and recovering with it must
            // not create a second item.
            closeAll();
            fs::copy(copies, folder, fs::copy_options::overwrite_existing);
        }
    }
    closeAll();
    EXPECT_THAT(names(home), testing::Not(testing::Contains(HasSubstr("(2)"))));
    const auto parts = root(open(id))->instances();
    ASSERT_EQ(parts.size(), 2u);
    const Document *const shownPin = parts[0]->linkInfo()->toDocument(),
                          *const shownRig = parts[1]->linkInfo()->toDocument();
    ASSERT_TRUE(shownPin && shownRig);
    // A design starts with one body, and version 2 of each component got another. One body thus
    // proves version 1, where two would mean that the newest version was shown instead of the
    // chosen one.
    EXPECT_EQ(root(shownPin)->bodies().size(), 1u);
    EXPECT_EQ(root(shownRig)->bodies().size(), 1u);
    // The rig must contain the same document that the holder shows directly. Two separate
    // documents would mean that the pin was recovered twice.
    EXPECT_EQ(componentOf(shownRig), shownPin);
}

INSTANTIATE_TEST_SUITE_P(
    Orders, ChosenVersions,
    testing::Values(std::vector<Recovered>{{"Holder"}}, std::vector<Recovered>{{"Pin"}, {"Rig"}, {"Holder"}},
                    std::vector<Recovered>{{"Rig v1"}, {"Holder"}},
                    std::vector<Recovered>{{"Holder", Recovered::crashed}, {"Holder"}},
                    std::vector<Recovered>{{"Rig v1", Recovered::savedElsewhere}, {"Holder"}}));

TEST_F(Recovery, OfAConfigurationIsLeftToItsDesignExceptForEarlierVersions) {
    const HString design = Store::newLineageId(), row = Store::newLineageId();
    // The bool tells whether the copy comes back together with its design and so needs no entry of
    // its own. The last case names a version of a lineage other than `row`, so it is not taken for
    // the configuration and must be offered separately.
    const std::pair<HString, bool> cases[] = {{"", true},
                                              {LinkUtility::lineageURItoVersionURI(row, 0), true},
                                              {Store::versionId(row, 1), true},
                                              {Store::versionId(Store::newLineageId(), 1), false}};
    for (const auto& [version, comesWithDesign] : cases) {
        AutoSavedFileInfo copy;
        copy.isLostVersion = true;
        copy.lineageID = row;
        copy.docFolderUrn = Store::configurationFolderId(design);
        copy.versionUrn = version;
        EXPECT_EQ(copy.isLostConfigurationOf(design), comesWithDesign) << version;
    }
}

// Derived was made from version 2 of the pin, which the project loses with the backup, as it loses
// Derived itself. Its source now differs from the pin in the project, but nobody can say which is
// newer, so the message may only speak of another state.
TEST_F(Recovery, OfADerivedDesignCallsNothingNewerThatMayBeOlder) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    const fs::path backup = backUp();
    addBody(pin, L"Rod", 2);
    save(pin);
    design("Derived");
    run("Document.Derive Pin");
    save(shown());
    closeAll();
    CloudService::CloudFileStore::get()->removeFromCache(id);  // so that this computer has no copy of it
    putBack(backup);
    run("AutoSave.RecoveryByName Derived");
    save(shown(), "Derived");
    const auto isTold = [](const wchar_t* text) {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [&](const auto& notice) {
            return notice.message.find(text) != IString::npos;
        });
    };
    Tests::waitUntil([&] { return isTold(L"shows another state of <b>Pin</b> than the project has"); });
    // Checked after the wait on purpose. Before the first notice has arrived, the absence of the
    // other one would prove nothing.
    EXPECT_FALSE(isTold(L"newer changes"));
    const auto link = shown()->linkMgr()->linkTo(ToIString(id));
    EXPECT_THAT(ToHString(DesignStates::get()->of(*link).reason()), HasSubstr("another state"));
}

// `first` is the holder when its pin had its original number. Both get the number 2 later, but the
// work that is lost in the crash was made on the earlier version. Recovery must bring back that
// version with its pin and not the newest pin.
TEST_F(Recovery, OfAnEarlierVersionShowsItsComponentsAsTheyWereThen) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    const HString first = ToHString(holder->url());
    const IString number = PartNumbers::of(*pin);
    for (Document* changed : {pin, holder}) {
        edit(changed, "2");
        save(changed);
    }
    const HString bolt = ToHString(design("Bolt")->lineageId());
    closeAll();
    edit(open(first), "H-1");
    // Adds a component that the earlier version never had. The recovered design thus has two: the
    // pin, which must be as it was then, and the bolt from the copy.
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + bolt);
    crash(shown());
    run("Test.Answer Yes");
    run("Test.Answer OK");
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + first);
    ASSERT_TRUE(shown() && shown()->isRecoveredFile());
    ASSERT_EQ(root(shown())->instances().size(), 2u);
    const auto* const component = root(shown())->instances().front()->targetComponent();
    EXPECT_EQ(PartNumbers::of(*component->asset()->document()), number);
}

// The same pin appears twice in the holder: directly, and deep inside version 1 of the rig. A
// change to the direct one must come back there, while the chosen version must keep the pin that
// it had when it was stored.
TEST_F(Recovery, OfAChangedComponentLeavesAChosenVersionThatContainsItAsItWas) {
    Document *const pin = design("Pin"), *const rig = design("Rig", {design("Frame", {pin})});
    addBody(rig, L"Rod", 2);
    save(rig);
    Document* const holder = design("Holder", {pin, rig});
    const auto link = root(holder)->instances().at(1)->linkInfo();
    ASSERT_TRUE(
        EarlierVersions::show(*holder, *link, Store::versionId(ToHString(rig->lineageId()), 1)).isOk());
    const HString id = save(holder);
    closeAll();
    // componentOf() gives the direct pin, which grows from one body to two. The copy is made from
    // this state.
    addBody(componentOf(open(id)), L"Rod", 2);
    crash(shown());
    run("AutoSave.Recovery");
    const auto parts = root(shown())->instances();
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_EQ(parts[0]->targetComponent()->bodies().size(), 2u);
    // The way is rig, frame, pin. The pin at its end must still have one body, although the one
    // beside the rig now has two.
    const auto* const frame = parts[1]->targetComponent()->instances().at(0)->targetComponent();
    EXPECT_EQ(frame->instances().at(0)->targetComponent()->bodies().size(), 1u);
}

// Each crash leaves a copy based on the same stored design, as open(id) starts from the original.
// The third piece of work is backed up and saved, and this save may remove its own backup but
// neither of the two older copies. Deleting one of them by hand must leave the other.
TEST_F(Recovery, ACopyOutlastsLaterWorkOnItsDesign) {
    const HString id = ToHString(design("Lever")->lineageId());
    for (const char* number : {"L-2", "L-3"}) {
        edit(open(id), number);
        crash(shown());
    }
    edit(open(id), "L-4");
    run("Commands.Start AutoSaveFilesCommand");
    save(shown());
    const auto copies = autoSave->getAllRecoverFiles();
    ASSERT_EQ(copies.size(), 2u);
    EXPECT_TRUE(autoSave->deleteARecoveryFile(copies[0].autoSavedFile));
    EXPECT_TRUE(fs::exists(toPath(copies[1].autoSavedFile)));
}

// P-2 is in a recovery copy, and P-3 is a later save that the project refused because it was
// archived. When the user stores the copy under another name in another project, this must not
// count as having dealt with P-3.
TEST_F(Recovery, SavingACopyElsewhereKeepsALaterSaveThatWasRefused) {
    const HString id = ToHString(design("Pin")->lineageId()), project = ownProject().id;
    edit(shown(), "P-2");
    crash(shown());
    auto* const store = CloudService::CloudFileStore::get();
    // The threads stand still until the project is archived. The upload of P-3 then starts against
    // a project that refuses it, and the design becomes dirty again.
    store->stopUploadThreads();
    edit(open(id), "P-3");
    run("Dashboard.SaveCmd Saved");
    Store::Project gears;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Gears", gears).isOk());
    ASSERT_TRUE(service.archiveProject(project).isOk());
    run("Test.Answer Open");
    store->startUploadThreads();
    Tests::waitUntil([&] { return shown()->isDirty(); });
    waitFor([] { return false; }, 50);
    closeAll();

    ASSERT_TRUE(openFromDialog({L"OK"})->isRecoveredFile());
    run("Dashboard.ActivateProject Gears");
    // The name and the click are used up by one attempt, so they are queued again for each call.
    // The first call is meant to fail and the second to succeed with the same input.
    const auto saveAs = [] {
        run("Test.Dialog editName Older");
        click({L"SaveButton"});
        return attempt("Commands.Start CyclonSaveAsCommand").code;
    };
    withoutQueue([&] { EXPECT_NE(saveAs(), 0); });
    // The design must still know that it comes from a copy. Otherwise the second attempt would be
    // treated as the save of an ordinary design.
    EXPECT_TRUE(shown()->isRecoveredFile()) << "after a failure, everything is as before";
    EXPECT_EQ(saveAs(), 0);
    EXPECT_EQ(shown()->documentName(), L"Older");
    closeAll();
    const Document* const later = open(id);
    ASSERT_TRUE(later);
    EXPECT_EQ(PartNumbers::of(*later), L"P-3");
}

// Here the copy was made after the refused save and contains it: P-3 was edited on top of P-2. One
// design in the new project is enough, and a second one for P-2 would be a duplicate.
TEST_F(Recovery, SavingACopyElsewhereEndsTheRefusedSaveThatItContains) {
    Document* const pin = design("Pin");
    const HString project = ownProject().id;
    run("Store.Answers slow 60000 upload");
    edit(pin, "P-2");
    run("Dashboard.SaveCmd Saved");
    edit(pin, "P-3");
    crash(pin);
    ASSERT_TRUE(openFromDialog()->isRecoveredFile());
    Store::Project gears;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Gears", gears).isOk());
    ASSERT_TRUE(service.archiveProject(project).isOk());
    run("Dashboard.ActivateProject Gears");
    // No command for saving is started here. The answer, the name and the click wait for the
    // question that appears when the project refuses the held-up upload, which happens as soon as
    // the service answers again.
    run("Test.Answer \"Save As\"");
    run("Test.Dialog editName Newer");
    click({L"SaveButton"});
    run("Store.Answers good");
    Tests::waitUntil([] { return shown()->documentName() == L"Newer"; });
    // A superfluous second upload would have arrived by then, so the exact list of names below
    // would reveal it.
    waitForUploads();
    EXPECT_EQ(names(gears.rootFolderId), std::vector<HString>{"Newer"});
}

// P-3 is a save that stays on this computer, and P-4 is work on an older copy that doesn't contain
// it. Saving P-4 takes the place of P-3 in the cache, so P-3 must move into a recovery copy. This
// must hold whether its upload was cancelled before that, after that, or belongs to a component.
TEST_F(Recovery, SavingACopyKeepsALaterSaveThatNeverArrives) {
    auto* const jobs = JobManager::Manager::get();
    for (const HString kind : {"cancelled before", "cancelled later", "of a component"}) {
        SCOPED_TRACE(kind);
        HString id;
        if (kind == "of a component") {
            crashInsideAssembly();
            id = item("Pin", home).id;
        } else {
            id = ToHString(design(kind)->lineageId());
            edit(shown(), "P-2");
            crash(shown());
        }
        // Holds back both saves of the round, so that P-3 never reaches the project. The end of
        // the loop lets the uploads go again before the next design is made.
        run("Store.Answers slow 60000 upload");
        edit(open(id), "P-3");
        const IString later = saveOnlyHere();
        if (kind != "cancelled later")
            EXPECT_TRUE(jobs->cancelJob(later));
        closeAll();

        // The next backup is newer than the save, but doesn't contain it either.
        edit(openFromDialog(), "P-4");
        crash(shown());
        openFromDialog();
        // In this case the upload of P-3 is still waiting when P-4 is saved, and this situation
        // raises a question that the other two don't.
        if (kind == "cancelled later")
            run("Test.Answer \"Save As Latest\"");
        saveOnlyHere();
        // The job may be gone or still be there, but it must not be listed as cancelled, since its
        // file now has other content.
        EXPECT_FALSE(jobs->getJob(later) && jobs->getJob(later)->isCancelled())
            << "it would offer a save that is no longer there";
        if (kind == "cancelled later")
            EXPECT_TRUE(jobs->cancelJob(later));
        closeAll();
        const auto copies = autoSave->getAllRecoverFiles();
        // The one copy must be P-3, as the last check shows. P-4 was saved and needs none.
        ASSERT_EQ(copies.size(), 1u);
        EXPECT_EQ(copies[0].lineageID, id);
        EXPECT_EQ(PartNumbers::of(*openFromDialog()), L"P-3");
        closeAll();
        run("Store.Answers good");
        waitForUploads();
    }
}

// The counterpart of the test above. P-3 is made on top of P-2, and P-4 on top of the recovered
// P-3, so the last save contains the first. No copy may be made of P-2, whether its upload was
// cancelled early or is still waiting.
TEST_F(Recovery, SavingACopyThatContainsTheLastSaveNeedsNoOther) {
    auto* const jobs = JobManager::Manager::get();
    const HString id = ToHString(design("Pin")->lineageId());
    run("Store.Answers slow 60000 upload");
    for (const bool waits : {false, true}) {
        SCOPED_TRACE(waits);
        edit(open(id), "P-2");
        const IString earlier = saveOnlyHere();
        if (!waits)
            EXPECT_TRUE(jobs->cancelJob(earlier));
        // Each round crashes and recovers, and the next change is made to the recovered design.
        // The knowledge that P-2 is included must therefore survive two recoveries in a row.
        for (const char* number : {"P-3", "P-4"}) {
            edit(shown(), number);
            crash(shown());
            openFromDialog();
        }
        saveOnlyHere();
        // The earlier job is cancelled only after the new save. This must not bring P-2 back as a
        // copy.
        if (waits)
            EXPECT_TRUE(jobs->cancelJob(earlier));
        closeAll();
        EXPECT_TRUE(autoSave->getAllRecoverFiles().empty());
    }
    run("Store.Answers good");
}

// The other assembly already shows the pin when the copy with P-2 is recovered. The open component
// must take over P-2, unless it has unsaved changes of its own: then P-3 stays and the copy waits
// in the list. The state is part of the names, so each round has its own designs.
TEST_F(Recovery, AComponentThatIsOpenAlreadyGetsItsChangesBack) {
    for (const HString state : {"shown by another", "shown by a recovered one", "in a tab", "changed"}) {
        SCOPED_TRACE(state);
        const HString other = crashInsideAssembly(" " + state);
        const Document* const meanwhile = open(other);
        if (state == "shown by a recovered one") {
            edit(shown(), "O-2");
            crash(shown());
        } else if (state == "in a tab") {
            open(ToHString(componentOf(meanwhile)->lineageId()));
            // A component with a tab of its own makes the program ask whether to replace it. In
            // the other states the recovery has to do without a question.
            run("Test.Answer Recover");
        } else if (state == "changed") {
            PartNumbers::set(*componentOf(meanwhile), L"P-3");
            componentOf(meanwhile)->markDirty(true);
        }
        run("AutoSave.Recovery");
        const bool isKept = state == "changed";
        EXPECT_EQ(autoSave->getAllRecoverFiles().size(), isKept ? 1u : 0u);
        int assemblies = 0;
        for (const Document* design : documents->openDocuments()) {
            // Components that are open just because an assembly shows them are left out. The
            // holder and the other assembly remain, and both must show the same state of the pin.
            if (design->openedForReference())
                continue;
            ++assemblies;
            ASSERT_TRUE(componentOf(design) && componentOf(design)->isOpen());
            EXPECT_EQ(PartNumbers::of(*componentOf(design)), isKept ? L"P-3" : L"P-2");
        }
        EXPECT_EQ(assemblies, 2);
        closeAll();
        // A copy that was kept would turn up again in the recovery of the next round.
        for (const auto& left : autoSave->getAllRecoverFiles())
            autoSave->deleteARecoveryFile(left.autoSavedFile);
    }
}

/// What another design shows as its component when a copy of that component is recovered.
class RecoveryOfAShownComponent : public Recovery, public testing::WithParamInterface<const char*> {};

// Compares what an assembly shows of the pin with what its recovery may replace. P-2 is the save,
// P-3 the recovery copy, and P-4 unsaved work in the assembly. P-3 may replace P-2 in every stage
// of its upload, but never P-4.
TEST_P(RecoveryOfAShownComponent, ReplacesEverySaveButNoUnsavedWork) {
    const HString shownState = GetParam();
    const bool isUnsaved = shownState == "changed" || shownState == "recovered";
    for (const bool copyContainsSave : {true, false}) {
        SCOPED_TRACE(copyContainsSave ? "copy made from the save" : "copy older than the save");
        const HString suffix = copyContainsSave ? " A" : " B";
        const HString pin = ToHString(design("Pin" + suffix)->lineageId());
        const HString holder = ToHString(design("Holder" + suffix, {shown()})->lineageId());
        // A second design in the list that has nothing to do with the pin. It must be recovered
        // even when the pin has to wait.
        edit(design("Lever" + suffix), "L-2");
        crash(shown());
        // Called before or after the save of P-2, depending on the round. Called later, the copy
        // starts from P-2; called earlier, it starts from the state before.
        const auto backUp = [&] {
            edit(open(pin), "P-3");
            crash(shown());
        };
        if (!copyContainsSave)
            backUp();
        const bool isCancelled = shownState.starts_with("cancelled");
        const bool isHeldUp = shownState == "waiting" || isCancelled;
        if (isHeldUp)
            run("Store.Answers slow 60000 upload");
        edit(open(pin), "P-2");
        // saveOnlyHere() runs for the waiting save as well as for the cancelled one, as it stands
        // in the initialiser of the condition. Only the second part of the condition decides
        // whether the job is cancelled.
        if (!isHeldUp)
            save(shown());
        else if (const IString job = saveOnlyHere(); isCancelled)
            EXPECT_TRUE(JobManager::Manager::get()->cancelJob(job));
        closeAll();
        if (copyContainsSave)
            backUp();

        open(holder);
        if (isUnsaved) {
            PartNumbers::set(*componentOf(shown()), L"P-4");
            componentOf(shown())->markDirty(true);
        }
        // P-4 goes through a crash and comes back as a recovered design. It isn't saved by that,
        // so it deserves the same protection as a fresh change.
        if (shownState == "recovered") {
            crash(shown());
            run("AutoSave.Recovery 1");
        }
        const Document* const assembly = shown();
        if (shownState == "cancelled, with a tab") {
            open(pin);
            run("Test.Answer Recover");
        }
        const auto recovery = attempt("AutoSave.Recovery");
        EXPECT_EQ(recovery.code != 0, isUnsaved) << ToHString(recovery.message);
        EXPECT_THAT(ToHString(recovery.message), HasSubstr(isUnsaved ? "Save or close Holder" : "success"));
        EXPECT_EQ(PartNumbers::of(*componentOf(assembly)), isUnsaved ? L"P-4" : L"P-3");
        EXPECT_EQ(autoSave->getAllRecoverFiles().size(), isUnsaved ? 1u : 0u);
        EXPECT_EQ(PartNumbers::of(*shown()), L"L-2") << "one that must wait doesn't stop the others";
        closeAll();
        for (const auto& left : autoSave->getAllRecoverFiles())
            autoSave->deleteARecoveryFile(left.autoSavedFile);
        // Recovering P-3 and closing without a save must leave the save untouched. P-3 was shown
        // by the assembly in between, but it never became the saved state.
        EXPECT_EQ(PartNumbers::of(*open(pin)), L"P-2") << "what was saved stays until the next save";
        closeAll();
        run("Store.Answers good");
        waitForUploads();
    }
}

INSTANTIATE_TEST_SUITE_P(States, RecoveryOfAShownComponent,
                         testing::Values("stored", "waiting", "cancelled", "cancelled, with a tab", "changed",
                                         "recovered"));

// Top contains a rig, which contains the pin. Copies of lost versions exist for the lever, the pin
// and the top. Recovering the top has to replace an open pin, though it lies two levels down, and
// has to leave an open lever alone.
TEST_F(Recovery, OfALostVersionReplacesOnlyWhatItShows) {
    for (const bool isShown : {false, true}) {
        SCOPED_TRACE(isShown ? "a component at a lower level is open" : "another design is open");
        const HString suffix = isShown ? " A" : " B";
        const HString lever = ToHString(design("Lever" + suffix)->lineageId()),
                      pin = ToHString(design("Pin" + suffix)->lineageId());
        design("Rig" + suffix, {shown()});
        const HString top = ToHString(design("Top" + suffix, {shown()})->lineageId());
        closeAll();
        // Builds the copies of lost versions directly from the cached files instead of restoring a
        // backup. The three get the same folder name, which differs from that of the other round.
        for (const HString& lost : {lever, pin, top}) {
            const auto cached = CloudService::CloudFileStore::get()->fileById(lost);
            AutoSavedFileInfo copy = CloudService::recoveryOf(*cached);
            copy.contextFolderName = L"lost" + ToIString(suffix);
            copy.isLostVersion = true;
            ASSERT_TRUE(keepForRecovery(cached->localPath, copy).isOk());
        }
        // The reference is held because the document is asked further down whether it is still
        // open, and by then the recovery may have closed it.
        const StrongRef<Document> meanwhile(open(isShown ? pin : lever));
        if (isShown)
            run("Test.Answer Recover");
        run("AutoSave.RecoveryByName \"Top" + suffix + "\"");
        // The pin is replaced by its recovered version, so the old document must be closed. The
        // next line checks that the new one didn't merely join it.
        EXPECT_EQ(meanwhile->isOpen(), !isShown);
        EXPECT_EQ(documents->documentsByLineage(ToIString(pin)).size(), 1u);
        closeAll();
        for (const auto& left : autoSave->getAllRecoverFiles())
            autoSave->deleteARecoveryFile(left.autoSavedFile);
    }
}

// A drawing shows the rig and through it the pin. Unlike an assembly, it must not take the copy of
// the pin along, so this copy stays in the list after the drawing was saved and is still offered
// when the pin is opened.
TEST_F(Recovery, OfALostDrawingLeavesWhatItShowsToItsOwnRecovery) {
    const HString pin = ToHString(design("Pin")->lineageId());
    design("Rig", {shown()});
    run("KuCommands.NewDrawingFromDesignCmd");
    run("Dashboard.SaveCmd First Sheet");
    waitForUploads();
    const HString sheet = ToHString(shown()->lineageId());
    closeAll();
    for (const HString& lost : {pin, sheet}) {
        const auto cached = CloudService::CloudFileStore::get()->fileById(lost);
        AutoSavedFileInfo copy = CloudService::recoveryOf(*cached);
        copy.contextFolderName = L"lost";
        copy.isLostVersion = true;
        ASSERT_TRUE(keepForRecovery(cached->localPath, copy).isOk());
    }
    run("AutoSave.RecoveryByName Sheet");
    ASSERT_TRUE(shown()->isRecoveredFile());
    save(shown());
    closeAll();
    const auto left = autoSave->getAllRecoverFiles();
    ASSERT_EQ(left.size(), 1u);
    EXPECT_EQ(left[0].lineageID, pin);
    // The pin is thus already open without its lost version when the user opens it himself. The
    // offer must come all the same.
    open(sheet);  // also opens the pin, but without a tab
    run("Test.Answer Yes");
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + pin);
    EXPECT_TRUE(shown()->isRecoveredFile());
}

/// Where the user changes a component whose last save a backup lacks, and which of its states a recovered
/// assembly shows. The others stay in the list.
struct ChangesOfLost {
    // Tells where P-3 is made. `shown` is the number that the component must have in the recovered
    // assembly, and `left` counts the copies that stay in the list.
    enum { insideAssembly, alone, aloneBeforeTheLoss } where;
    const wchar_t* shown;
    std::size_t left;
};
class RecoveryOfALostComponent : public Recovery, public testing::WithParamInterface<ChangesOfLost> {};

// P-2 is the state that the project loses. P-3 belongs to the assembly if it was made inside it,
// or on its own while P-2 was still stored. P-4 is made alone after the loss, and no expected
// value contains it, so the assembly must not pick it up.
TEST_P(RecoveryOfALostComponent, BringsBackWhatTheAssemblyHadShown) {
    const auto [where, expected, left] = GetParam();
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    const HString holder = ToHString(design("Holder", {pin})->lineageId());
    const fs::path backup = backUp();
    // The list is built before the first edit() activates anything, so shown() is the holder here.
    // Both get the number P-2 and a second version.
    for (Document* const changed : {pin, shown()}) {
        edit(changed, "P-2");
        save(changed);
    }
    closeAll();
    const auto changeAlone = [&](const char* number) {
        edit(open(id), number);
        crash(shown());
    };
    // This happens before putBack(), so the copy is based on a version that the project still has
    // at this time. With {aloneBeforeTheLoss, P-3, 0} the assembly takes it along and nothing is
    // left.
    if (where == ChangesOfLost::aloneBeforeTheLoss)
        changeAlone("P-3");
    putBack(backup);
    if (where == ChangesOfLost::insideAssembly) {
        Document* const component = componentOf(open(holder));
        PartNumbers::set(*component, L"P-3");
        component->markDirty(true);
        crash(shown());
    }
    if (where != ChangesOfLost::aloneBeforeTheLoss)
        changeAlone("P-4");
    run("AutoSave.RecoveryByName Holder");
    EXPECT_EQ(PartNumbers::of(*componentOf(shown())), expected);
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), left);
}

INSTANTIATE_TEST_SUITE_P(Changes, RecoveryOfALostComponent,
                         testing::Values(ChangesOfLost{ChangesOfLost::insideAssembly, L"P-3", 3},
                                         ChangesOfLost{ChangesOfLost::alone, L"P-2", 1},
                                         ChangesOfLost{ChangesOfLost::aloneBeforeTheLoss, L"P-3", 0}));

/// What the user does with an assembly whose last version and that of its component are only in recovery
/// copies, and which rows the list has then.
struct UseOfLost {
    // Also picks the steps of the test, which compares it with the strings in the list of values.
    // A new value therefore needs its branch there too.
    const char* what;
    std::vector<HString> rows;
};
class RecoveryOfALostVersion : public Recovery, public testing::WithParamInterface<UseOfLost> {};

// The last versions of holder and pin are lost, and the user recovers both at once. A lost version
// may leave the list only when a project has exactly this state again. Saving it changed doesn't
// count, so after "change and save" the list must still offer "Holder v2".
TEST_P(RecoveryOfALostVersion, LeavesItInTheListUntilAProjectHasItAgain) {
    const auto [use, expected] = GetParam();
    const HString what = use;
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    const HString id = ToHString(holder->lineageId());
    const fs::path backup = backUp();
    for (Document* const changed : {pin, holder}) {
        edit(changed, "P-2");
        save(changed);
    }
    putBack(backup);
    run("AutoSave.RecoveryByName Holder");
    // Recovered designs are left out of the list as long as they are open. Closing or another
    // crash can bring their rows back.
    EXPECT_TRUE(rows().empty()) << "both are open";
    if (what != "save")
        edit(shown(), "P-3");
    if (what == "change both and save") {
        PartNumbers::set(*componentOf(shown()), L"P-3");
        componentOf(shown())->markDirty(true);
    }
    if (what.starts_with("crash")) {
        crash(shown());
        // The list must tell the new changes from the lost version: "Holder" is the work with P-3,
        // and "Holder v2" is the version that the project lacks.
        EXPECT_THAT(rows(), testing::IsSupersetOf({"Holder.v3d", "Holder v2.v3d"}));
        LastMessage message;
        run("Test.Answer Yes");
        run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
        EXPECT_THAT(message.text, HasSubstr("closed unexpectedly"));
        EXPECT_EQ(PartNumbers::of(*shown()), L"P-3");
    }
    // The changes are given up, but the lost version isn't, and the message has to say so. Both
    // rows then come back, since neither design was saved.
    if (what == "change and close") {
        LastMessage message;
        run("Test.Answer \"Don't Save\"");
        run("Commands.Start CloseDocumentTabCommand");
        EXPECT_THAT(message.text, HasSubstr("is kept"));
    } else {
        save(shown());
    }
    closeAll();
    EXPECT_THAT(rows(), testing::UnorderedElementsAreArray(expected));
    // Nothing is left to recover after this use, so the steps below don't apply.
    if (what == "save")
        return;
    run("AutoSave.RecoveryByName \"Holder v2\"");
    EXPECT_EQ(PartNumbers::of(*shown()), L"P-2");
    // A design that isn't on disk yet needs a name for its first save, while the others are saved
    // as they are.
    save(shown(), shown()->isOnDisk() ? "" : "Former");
    closeAll();
    EXPECT_THAT(rows(), testing::Not(testing::Contains("Holder v2.v3d")));
}

INSTANTIATE_TEST_SUITE_P(Uses, RecoveryOfALostVersion,
                         testing::Values(UseOfLost{"save", {}},
                                         UseOfLost{"change and save", {"Holder v2.v3d"}},
                                         UseOfLost{"change both and save", {"Holder v2.v3d", "Pin v2.v3d"}},
                                         UseOfLost{"crash and save", {"Holder v2.v3d"}},
                                         UseOfLost{"change and close", {"Holder v2.v3d", "Pin v2.v3d"}}));

// Two rows belong to the kit after the crash: the lost version K-2, and the work K-3 that was made
// from it together with P-3 in its pin. The lost version must come back with the pin as it was,
// and looking at it must not use up the changes.
TEST_F(Recovery, OfALostVersionLeavesTheChangesToItsComponentsToTheWorkThatWasMadeFromIt) {
    Document* const pin = design("Pin");
    const IString former = PartNumbers::of(*pin);
    Document* const kit = design("Kit", {pin});
    const fs::path backup = backUp();
    edit(kit, "K-2");
    save(kit);
    putBack(backup);
    run("AutoSave.RecoveryByName Kit");
    PartNumbers::set(*componentOf(shown()), L"P-3");
    componentOf(shown())->markDirty(true);
    edit(shown(), "K-3");
    crash(shown());
    run("AutoSave.RecoveryByName \"Kit v2\"");
    EXPECT_EQ(PartNumbers::of(*shown()), L"K-2");
    EXPECT_EQ(PartNumbers::of(*componentOf(shown())), former);
    // Gives up the lost version that was just opened. The copy of the later work has to survive
    // this, as the next recovery shows.
    run("Test.Answer \"Don't Save\"");
    run("Commands.Start CloseDocumentTabCommand");
    run("AutoSave.RecoveryByName Kit");
    EXPECT_EQ(PartNumbers::of(*shown()), L"K-3");
    EXPECT_EQ(PartNumbers::of(*componentOf(shown())), L"P-3");
}

// Lever, Holder and Top are made after the backup, so all three are lost, while the pin remains.
// The holder is recovered first, its pin is changed, and the program crashes. When the top is
// recovered instead of the holder, P-2 must still be found two levels down.
TEST_F(Recovery, ChangesInsideALostDesignComeBackWithItWhereverItIsShown) {
    Document* const pin = design("Pin");
    const fs::path backup = backUp();
    design("Lever");
    design("Top", {design("Holder", {pin})});
    putBack(backup);
    run("AutoSave.RecoveryByName Holder");
    PartNumbers::set(*componentOf(shown()), L"P-2");
    componentOf(shown())->markDirty(true);
    crash(shown());
    const auto copies = autoSave->getAllRecoverFiles();
    // The lever belongs to none of the assemblies, so its copy would stay in the list. With it
    // deleted, an empty list at the end means that the copies of the holder and of its pin were
    // used up.
    const auto lever = std::ranges::find(copies, L"Lever", &AutoSavedFileInfo::fileName);
    ASSERT_NE(lever, copies.end());
    EXPECT_TRUE(autoSave->deleteARecoveryFile(lever->autoSavedFile));
    run("AutoSave.RecoveryByName Top");
    EXPECT_EQ(PartNumbers::of(*componentOf(componentOf(shown()))), L"P-2");
    EXPECT_TRUE(autoSave->getAllRecoverFiles().empty());
}

// The pin is changed in its own tab, but the assembly is the active design at the backup. P-2 must
// be kept although the pin isn't the design that crash() activates.
TEST_F(Recovery, ABackupOfAnAssemblyIncludesAComponentThatHasATabToo) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString holder = ToHString(design("Holder", {shown()})->lineageId());
    closeAll();
    PartNumbers::set(*open(pin), L"P-2");
    shown()->markDirty(true);
    crash(open(holder));
    run("AutoSave.Recovery");
    EXPECT_EQ(PartNumbers::of(*open(pin)), L"P-2");
}

// If both designs were open at the crash, the assembly showed P-2 and must show it again. If the
// pin had crashed earlier, the assembly was opened with the stored pin, so P-2 stays a separate
// entry in the list.
TEST_F(Recovery, OfAnAssemblyShowsWhatWasChangedInTabsAtTheSameTime) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString holder = ToHString(design("Holder", {shown()})->lineageId());
    for (const bool together : {true, false}) {
        SCOPED_TRACE(together ? "both were open" : "one after the other");
        closeAll();
        edit(open(pin), "P-2");
        // This crash gives the pin a copy of its own from an earlier session. The holder is then
        // opened anew and doesn't know of P-2.
        if (!together)
            crash(shown());
        edit(open(holder), "H-2");
        crash(shown());
        run("AutoSave.RecoveryByName Holder");
        EXPECT_EQ(PartNumbers::of(*componentOf(shown())) == L"P-2", together);
        EXPECT_EQ(autoSave->getAllRecoverFiles().size(), together ? 0u : 1u);
        // Recovers what was itself recovered. Each of the two designs must come back once and must
        // still count as unsaved.
        crash(shown());
        run("AutoSave.Recovery");
        for (const HString& design : {pin, holder}) {
            const auto open = documents->documentsByLineage(ToIString(design));
            ASSERT_EQ(open.size(), 1u);
            EXPECT_TRUE(open[0]->isDirty());
        }
    }
}

// Top, Holder and Pin are nested, and the pin is changed from within the holder while the top is
// open too. The recovered top must show P-2, but the holder in between wasn't changed and must not
// look as if it were.
TEST_F(Recovery, OfAnAssemblyAlsoShowsWhatWasChangedInsideItsOpenComponents) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    const HString top = ToHString(design("Top", {shown()})->lineageId());
    closeAll();
    edit(open(top), "T-2");
    Document* const pin = componentOf(open(holder));
    // Both open assemblies contain the pin. This names the holder as the one in whose context it
    // is changed, so the change belongs to the holder and not to the top.
    pin->contextDocumentForRWOpen(shown());
    PartNumbers::set(*pin, L"P-2");
    pin->markDirty(true);
    run("Commands.Start AutoSaveFilesCommand");
    crash(open(top));
    run("AutoSave.RecoveryByName Top");
    const Document* const component = componentOf(shown());
    EXPECT_FALSE(component->isDirty() || component->replacesOtherWork());
    EXPECT_EQ(PartNumbers::of(*componentOf(component)), L"P-2");
    EXPECT_TRUE(autoSave->getAllRecoverFiles().empty());
}

// The pin had a tab before the crash. The recovered holder opens it as a component too, and that
// alone would leave it without one. Both must be open as designs of their own afterwards.
TEST_F(Recovery, GivesAComponentItsTabBack) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString holder = ToHString(design("Holder", {shown()})->lineageId());
    closeAll();
    edit(open(pin), "P-2");
    edit(open(holder), "H-2");
    crash(shown());
    run("AutoSave.Recovery");
    ASSERT_EQ(documents->openDocuments().size(), 2u);
    for (const Document* each : documents->openDocuments())
        EXPECT_FALSE(each->openedForReference()) << ToHString(each->displayName());
}

/// How the user answers when he is about to edit a component in place that has a recovery copy.
class RecoveryInPlace : public Recovery, public testing::WithParamInterface<const char*> {};

// Yes brings P-2 into the component that is edited, and No gives the copy up, so both empty the
// list. Without an answer nothing is decided: the editing starts with the stored pin, and the copy
// is kept.
TEST_P(RecoveryInPlace, IsOfferedBeforeTheEditing) {
    const HString answer = GetParam(), pin = ToHString(design("Pin")->lineageId());
    const HString id = ToHString(design("Holder", {shown()})->lineageId());
    closeAll();
    edit(open(pin), "P-2");
    crash(shown());
    Document* const holder = open(id);
    if (!answer.empty())
        run("Test.Answer " + answer);
    Status status;
    EIPMgr::get()->startEditInPlace(holder, ObjectPath(root(holder)->instances().at(0)), status);
    EXPECT_TRUE(status.isOk());
    TextCommandMgr::get()->takeFailure();  // the question without an answer
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), answer.empty() ? 1u : 0u);
    const Asset* const edited = EIPMgr::get()->editingAsset(holder);
    ASSERT_TRUE(edited);
    EXPECT_EQ(PartNumbers::of(*edited->document()) == L"P-2", answer == "Yes");
    // Even with the recovered changes the pin is edited inside the holder, so it must not get a
    // tab.
    EXPECT_TRUE(edited->document()->openedForReference());
    EIPMgr::get()->endEditInPlace(holder);
    // After Yes the recovered pin counts as a change of the holder, which is why saving the holder
    // below also stores P-2.
    EXPECT_EQ(UnsavedWork(holder).changed.size(), answer == "Yes" ? 1u : 0u);
    save(holder);
    EXPECT_EQ(partNumber(service.item(pin)->tipVersionId()) == "P-2", answer == "Yes");
}

INSTANTIATE_TEST_SUITE_P(Answers, RecoveryInPlace, testing::Values("Yes", "No", ""));

// The holder got version 2 just because its pin was changed inside the top and all were saved
// together. This version has no changes of its own that the copy with H-2 could overwrite, so
// saving must not ask, although the version is newer than the copy.
TEST_F(Recovery, OfAnAssemblyThatWasOnlySavedAlongSinceAsksNothing) {
    design("Holder", {design("Pin")});
    const HString holder = ToHString(shown()->lineageId()),
                  top = ToHString(design("Top", {shown()})->lineageId());
    closeAll();
    edit(open(holder), "H-2");
    crash(shown());
    Document* const pin = componentOf(componentOf(open(top)));
    PartNumbers::set(*pin, L"P-2");
    pin->markDirty(true);
    save(shown());
    EXPECT_EQ(service.versions(holder).size(), 2u);
    closeAll();
    run("AutoSave.Recovery");
    EXPECT_EQ(PartNumbers::of(*componentOf(shown())), L"P-2");
    run("Dashboard.SaveCmd Saved");  // fails if there is a question
    waitForUploads();
    EXPECT_EQ(partNumber(service.item(holder)->tipVersionId()), "H-2");
}

// The holder is changed itself, and its pin is changed from within the rig, which contains the
// holder. The list therefore has work at two levels. Even if the holder comes back first, the rig
// must still bring P-2 into it.
TEST_F(Recovery, AnAssemblyBringsBackItsChangesInsideAComponentThatWasRecoveredBefore) {
    design("Pin");
    const HString holder = ToHString(design("Holder", {shown()})->lineageId());
    const HString rig = ToHString(design("Rig", {shown()})->lineageId());
    closeAll();
    edit(open(holder), "H-2");
    Document* const pin = componentOf(shown());
    pin->contextDocumentForRWOpen(open(rig));
    PartNumbers::set(*pin, L"P-2");
    pin->markDirty(true);
    run("Commands.Start AutoSaveFilesCommand");
    crash(open(holder));
    run("AutoSave.Recovery");
    EXPECT_EQ(PartNumbers::of(*componentOf(open(holder))), L"P-2");
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), 0u);
}

// The pin has two entries: P-2 from the assembly and a lost version. Opening the pin asks about
// one of them at a time, and the changes come first. No gives them up, and the next opening asks
// about the lost version.
TEST_F(Recovery, OfADesignThatWasChangedInsideAnAssemblyComesBeforeItsLostVersion) {
    crashInsideAssembly();
    const HString pin = item("Pin", home).id;
    const auto cached = CloudService::CloudFileStore::get()->fileById(pin);
    AutoSavedFileInfo copy = CloudService::recoveryOf(*cached);
    copy.isLostVersion = true;
    ASSERT_TRUE(keepForRecovery(cached->localPath, copy).isOk());
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), 2u) << "the list has both";
    const auto answer = [&](const HString& button) {
        run("Test.Answer " + button);
        run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + pin);
        return PartNumbers::of(*shown());
    };
    EXPECT_NE(answer("No"), L"P-2");
    closeAll();
    // Not P-2, since that copy is gone after the No. The design counts as recovered all the same,
    // which shows that the lost version was opened.
    EXPECT_NE(answer("Yes"), L"P-2");
    EXPECT_TRUE(shown()->isRecoveredFile()) << "the lost version is offered when the changes are given up";
}

/// How the user answers the question about a component that was changed inside an assembly.
class RecoveryOfAComponentAlone : public Recovery, public testing::WithParamInterface<const char*> {};

// The user opens the pin before its assembly and decides there about P-2. He then saves P-3 or
// P-4. The assembly must show this newer number when it comes back and must not bring P-2 in
// again.
TEST_P(RecoveryOfAComponentAlone, IsOfferedWhenItIsOpenedBeforeItsAssembly) {
    const HString answer = GetParam();
    for (const bool isAssemblyChanged : {false, true}) {
        SCOPED_TRACE(isAssemblyChanged ? "the assembly was changed, too" : "only the component was changed");
        const HString suffix = isAssemblyChanged ? " A" : " B";
        crashInsideAssembly(suffix);
        const HString pin = item("Pin" + suffix, home).id, holder = item("Holder" + suffix, home).id;
        // Gives the assembly a change of its own, H-2, in addition to that in the pin. Its copy
        // must then outlive the save of the pin, while a copy that led to the pin alone must go
        // with it.
        if (isAssemblyChanged) {
            run("AutoSave.Recovery");
            edit(shown(), "H-2");
            crash(shown());
        }
        run("Test.Answer " + answer);
        run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + pin);
        EXPECT_EQ(PartNumbers::of(*shown()) == L"P-2", answer == "Yes");
        edit(shown(), answer == "Yes" ? "P-3" : "P-4");
        save(shown());
        closeAll();
        EXPECT_EQ(autoSave->getAllRecoverFiles().size(), isAssemblyChanged ? 1u : 0u);
        run("AutoSave.Recovery");
        // Without a change of its own the assembly has no copy any more, so the recovery opens
        // nothing and the stored assembly is opened instead.
        const Document* const assembly = isAssemblyChanged ? shown() : open(holder);
        EXPECT_EQ(PartNumbers::of(*assembly) == L"H-2", isAssemblyChanged);
        EXPECT_EQ(PartNumbers::of(*componentOf(assembly)), answer == "Yes" ? L"P-3" : L"P-4");
        run("Dashboard.SaveCmd Saved");  // fails if there is a question
        closeAll();
        EXPECT_TRUE(fs::is_empty(folder));
    }
}

INSTANTIATE_TEST_SUITE_P(Answers, RecoveryOfAComponentAlone, testing::Values("Yes", "No"));

// The holder itself is unchanged, and its copy just leads to the changed pin. A colleague has
// saved a new holder meanwhile. Saving must store the pin as version 2 and leave the colleague's
// holder as the newest one.
TEST_F(Recovery, OfAComponentLeavesTheNewerVersionOfItsAssemblyInPlace) {
    crashInsideAssembly();
    run("Store.Colleague save Holder");
    run("AutoSave.Recovery");
    const HString holder = ToHString(shown()->lineageId()),
                  pin = ToHString(componentOf(shown())->lineageId());
    const HString ofColleague = service.item(holder)->tipVersionId();
    run("Dashboard.SaveCmd Saved");  // fails if there is a question
    waitForUploads();
    EXPECT_EQ(service.item(holder)->tipVersionId(), ofColleague);
    EXPECT_EQ(service.versions(pin).size(), 2u);
    // A later task deletes the copy of the assembly, which is still open.
    Tests::waitUntil([&] { return fs::is_empty(folder); });
}

// The conversion takes place on the service after the crash, so the copy still refers to the pin
// as it was before. Its changes must be found for the converted component as well.
TEST_F(Recovery, OfAnAssemblyHasTheChangesOfAComponentThatWasConvertedSince) {
    crashInsideAssembly();
    run("Store.Colleague release Pin");
    run("Store.Colleague convert Pin");
    run("AutoSave.Recovery");
    EXPECT_EQ(PartNumbers::of(*componentOf(shown())), L"P-2");
}

/// Whether the user works offline after the crash.
class RecoveredComponent : public Recovery, public testing::WithParamInterface<const char*> {};

// The pin is outdated inside the holder when it is changed, as the colleague saved it after the
// insertion. The parameter decides whether the crash and the opening after it happen offline. The
// save must end with P-2 as the newest version in both cases.
TEST_P(RecoveredComponent, CanBeSavedThoughAColleagueHasANewerVersion) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString holder = ToHString(design("Holder")->lineageId());
    closeAll();
    open(holder);
    run("Commands.Start VeltraImportCommand path string::" + pin);
    run("Store.Colleague save Pin");
    PartNumbers::set(*componentOf(shown()), L"P-2");
    componentOf(shown())->markDirty(true);
    run(HString("KuCommands.WorkOffline ") + GetParam());
    crash(shown());
    open(pin);  // Offline, this is an earlier version.
    closeAll();
    run("AutoSave.Recovery");
    open(holder);  // which the user can choose in the list though it is open
    run("Test.Answer \"Save As Latest\"");
    run("Dashboard.SaveCmd Saved");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_EQ(partNumber(service.item(pin)->tipVersionId()), "P-2");
}

INSTANTIATE_TEST_SUITE_P(Offline, RecoveredComponent, testing::Values("0", "1"));

// H-2 was saved offline and its upload was cancelled, and P-2 was made after that in the
// component. Saving the recovered work must not store the pin alone: the project has never got
// H-2, so this has to be sent along.
TEST_F(Recovery, OfAComponentAlsoSavesWhatNeverArrivedOfItsAssembly) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    run("KuCommands.WorkOffline 1");
    edit(open(holder), "H-2");
    run("Dashboard.SaveCmd Waiting");
    PartNumbers::set(*componentOf(shown()), L"P-2");
    componentOf(shown())->markDirty(true);
    crash(shown());
    run("Store.Colleague save Holder");
    run("Store.Job cancel Holder.v3d");
    run("KuCommands.WorkOffline 0");
    run("AutoSave.Recovery");
    run("Test.Answer \"Save As Latest\"");
    run("Dashboard.SaveCmd Saved");
    waitForUploads();
    closeAll();
    // Without the cache, the holder can come only from the project. H-2 in the next line thus
    // proves that it has arrived there.
    Tests::clearCache();
    EXPECT_EQ(PartNumbers::of(*open(holder)), L"H-2");
}

// The first backup contains the new body, and the undo makes the pin clean again. The backup
// inside crash() must then drop what the first one has written, or the user would be offered
// changes that he has taken back.
TEST_F(Recovery, IsNotOfferedForAnAssemblyWhoseComponentIsUnchangedAgain) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    Document* const pin = componentOf(open(holder));
    pin->activeAsset()->create("Body", nullptr, L"Rod");
    run("Commands.Start AutoSaveFilesCommand");
    pin->transactionMgr()->undo();
    EXPECT_FALSE(pin->isDirty());
    crash(shown());
    EXPECT_TRUE(autoSave->getAllRecoverFiles().empty());
}

// Both assemblies show the same recovered pin. Closing the recovered one without a save gives P-2
// up, but the other assembly still needs the component. It must therefore stay open and return to
// its saved state.
TEST_F(Recovery, ChangesInAComponentAreGivenUpWithTheRecoveredDesign) {
    const HString other = crashInsideAssembly();
    run("AutoSave.Recovery");
    Document* const back = shown();
    const Document* const meanwhile = open(other);
    ASSERT_EQ(PartNumbers::of(*componentOf(meanwhile)), L"P-2");
    back->close();
    ASSERT_TRUE(componentOf(meanwhile) && componentOf(meanwhile)->isOpen());
    EXPECT_NE(PartNumbers::of(*componentOf(meanwhile)), L"P-2");
    EXPECT_TRUE(fs::is_empty(folder));
}

// The recovered lever replaces one that is open in a tab and also shown by an assembly. There may
// be a single document afterwards, and the link of the assembly must lead to it.
TEST_F(Recovery, TakesThePlaceOfAnOpenDesignAlsoWhereOthersShowIt) {
    const HString lever = ToHString(design("Lever")->lineageId());
    const HString holder = ToHString(design("Holder", {shown()})->lineageId());
    for (const bool changed : {false, true}) {
        SCOPED_TRACE(changed ? "with changes that are given up" : "as it was saved");
        closeAll();
        edit(open(lever), "L-2");
        crash(shown());
        const Document* const assembly = open(holder);
        open(lever);
        if (changed)
            edit(shown(), "L-3");
        // The second answer is needed only if the open lever has changes. In the first round it
        // remains queued, so the queue is cleared after the recovery.
        for (const wchar_t* answer : {L"Recover", L"Don't Save"})
            Ku::ScriptedAnswers::get()->add(answer);
        run("AutoSave.Recovery");
        Ku::ScriptedAnswers::get()->clear();
        ASSERT_EQ(documents->documentsByLineage(ToIString(lever)), std::vector{shown()});
        EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
        EXPECT_EQ(root(assembly)->instances().at(0)->linkInfo()->toDocument(), shown());
    }
}

// The copy with L-3 is based on version 2, which is open, and the user opens version 1. He agrees
// to the recovery, so the result must replace version 2 and nothing may be open beside it.
TEST_F(Recovery, OfTheNewestVersionReplacesItWhenAnEarlierOneIsOpened) {
    Document* const lever = design("Lever");
    const HString first = ToHString(lever->url()), id = ToHString(lever->lineageId());
    edit(lever, "L-2");
    save(lever);
    edit(lever, "L-3");
    crash(lever);
    open(id);
    ASSERT_EQ(documents->documents(), 1);
    for (const wchar_t* answer : {L"Yes", L"Recover"})
        Ku::ScriptedAnswers::get()->add(answer);
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + first);
    Tests::waitUntil([&] { return shown() && PartNumbers::of(*shown()) == L"L-3"; });
    EXPECT_EQ(documents->documentsByLineage(ToIString(id)), std::vector{shown()});
}

// Here No means that the user wants to see version 1. The copy belongs to version 2, so this isn't
// a decision against it. That differs from opening the original itself, where No deletes the copy.
TEST_F(Recovery, IsKeptWhenTheUserWantsToSeeAnEarlierVersion) {
    const HString first = ToHString(design("Lever")->url());
    edit(shown(), "L-2");
    save(shown());
    edit(shown(), "L-3");
    crash(shown());
    run("Test.Answer No");
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + first);
    Tests::waitUntil([&] { return shown() != nullptr; });
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), 1u);
}

// The list shows the assembly, but a No to its recovery would also delete the changes in its pin.
// Both questions must name the pin: the one before the deletion and the one at the opening.
TEST_F(Recovery, QuestionsNameTheComponentsWhoseChangesWouldBeDeletedToo) {
    LastMessage message;
    crashInsideAssembly();
    Ku::ScriptedAnswers::get()->add(L"No");
    click({L"DeleteButton"});
    run("AutoSave.ShowCrashRecoveryDialog");
    EXPECT_THAT(message.text, HasSubstr("Pin"));
    // Without this, the text of the first question would satisfy the second check.
    message.text.clear();
    Ku::ScriptedAnswers::get()->add(L"Close");
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + item("Holder", home).id);
    EXPECT_THAT(message.text, HasSubstr("Pin"));
}

// The pin gets P-2 and a new nut inside the holder, and neither is stored in the project. With an
// empty cache the pin can be fetched again, but without these changes. The recovery must put both
// back onto it.
TEST_F(Recovery, BringsBackTheChangesOfAComponentThatHasLeftTheCache) {
    const auto insert = [](Document* part, Document* into) {
        query<Comp::ComponentAssetAdapter>(into->activeAsset()->adapter())->insert(part, root(into), {});
        // Inserts the part directly and closes its own tab, so that it stays open only as a
        // component. The pointer that was passed in must not be used after this, which is why the
        // tests go through componentOf().
        part->close();
    };
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    Document* const holder = newDesign(L"Holder");
    insert(pin, holder);
    PartNumbers::set(*componentOf(holder), L"P-2");
    insert(design("Nut"), componentOf(holder));
    componentOf(holder)->markDirty(true);
    crash(holder);
    Tests::clearCache();
    run("AutoSave.Recovery");
    ASSERT_TRUE(shown());
    EXPECT_TRUE(componentOf(componentOf(shown()))) << "The nut, which the stored pin lacks, is missing.";
    run("Dashboard.SaveCmd Saved Holder");
    waitForUploads();
    EXPECT_EQ(partNumber(service.item(id)->tipVersionId()), "P-2");
}

// An exported file comes from a design in the project but lies at another path. An assembly must
// keep showing the original even while the exported file is open, and a copy of one must not be
// offered for the other.
TEST_F(Recovery, KeepsDesignsApartFromTheirExportedCopies) {
    Document* const lever = design("Lever");
    const HString id = ToHString(lever->lineageId());
    const IString original = lever->path();
    const HString exported = (Tests::newFolder() / "Lever.v3d").string();
    run("KuCommands.SaveDocumentCopyAsCmd " + exported);
    edit(design("Holder", {lever}), "H-2");
    crash(shown());
    run("KuCommands.OpenDocCmd " + exported);
    run("AutoSave.Recovery");
    EXPECT_EQ(PartNumbers::of(*shown()), L"H-2");
    EXPECT_EQ(root(shown())->instances().at(0)->linkInfo()->toDocument()->path(), original);
    closeAll();

    run("KuCommands.OpenDocCmd " + exported);
    edit(shown(), "L-2");
    crash(shown());
    autoSave->recoveryDialogShown();
    Ku::ScriptedAnswers::get()->add(L"No");
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
    Tests::waitUntil([] { return shown() != nullptr; });
    EXPECT_EQ(shown()->path(), original);
    closeAll();
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), 1u)
        << "the recovery copy belongs to the exported file, so it must be kept";
}

// Escape closes the question without a decision, so the copy stays. No is a decision and deletes
// it. The first half needs a real key press in a real box, and the second works with a queued
// answer.
TEST_F(Recovery, OpeningTheOriginalDeletesTheCopyAfterNoButNotAfterEscape) {
    Document* const lever = design("Lever");
    const HString id = ToHString(lever->lineageId());
    edit(lever, "L-2");
    crash(lever);
    // Prevents the dialog with recovery copies, which the data panel would show after loading.
    autoSave->recoveryDialogShown();
    const auto openAndClose = [&] {
        run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + id);
        Tests::waitUntil([&] { return shown() != nullptr; });
        closeAll();
    };

    QTimer user;
    QString question;
    // Called by the timer while the message box is open and the opening waits for it. Other modal
    // windows are passed over by their name. The labels are read before the key is pressed,
    // because the box is gone after that.
    QObject::connect(&user, &QTimer::timeout, [&question] {
        QWidget* const box = QApplication::activeModalWidget();
        if (!box || box->objectName() != "messageBox")
            return;
        for (const QLabel* const label : box->findChildren<QLabel*>())
            question += label->text();
        QTest::keyClick(box, Qt::Key_Escape);
    });
    user.start(10);
    // While answers are automated, no box would stay open for the timer to find. Automation is
    // switched back on as soon as the opening has finished.
    Ku::ScriptedAnswers::get()->automated(false);
    openAndClose();
    EXPECT_TRUE(question.contains("close this question. Nothing is deleted then")) << question.toStdString();
    Ku::ScriptedAnswers::get()->automated(true);
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), 1u);

    Ku::ScriptedAnswers::get()->add(L"No");
    openAndClose();
    EXPECT_TRUE(autoSave->getAllRecoverFiles().empty());
}

// The copy belongs to a design in the first hub while the second one is active. The hub may change
// only if the user agrees and all designs can be closed. Cancel at either point must leave the
// current hub as it is.
TEST_F(Recovery, InAnotherHubSwitchesOnlyOnRequest) {
    Document* const lever = design("Lever");
    const HString first = Browser::get()->currentHubId();
    edit(lever, "L-2");
    crash(lever);
    Store::Hub other;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    Browser::get()->getLatestTenants();
    run("Commands.Start UserHubsCommand hub string::" + other.id);
    Tests::waitUntil([&] { return Browser::get()->currentHubId() == other.id; });

    EXPECT_FALSE(openFromDialog({L"Cancel"}));
    EXPECT_EQ(Browser::get()->currentHubId(), other.id);
    EXPECT_FALSE(autoSave->needToShowDocumentRecoveryDialog())
        << "the user has already seen the dialog, so it must not be offered again";
    // Leaves an unsaved design open. The answer Switch agrees to the change of hubs, and Cancel
    // then refuses to close the pin, which must stop the switch.
    edit(newDesign(L"Pin"), "P-1");
    openFromDialog({L"Switch", L"Cancel"});
    EXPECT_EQ(Browser::get()->currentHubId(), other.id)
        << "the user has not closed Pin, so the hub must not change";
    closeAll();
    openFromDialog({L"Switch"});
    Tests::waitUntil([&] { return shown() != nullptr; });
    EXPECT_EQ(Browser::get()->currentHubId(), first);
    EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
}

// Both designs are open and both have a copy, so there could be two questions. Cancel at the first
// must end the whole recovery.
TEST_F(Recovery, EndsWhenTheUserKeepsAnOpenDesign) {
    const HString ids[] = {ToHString(design("Lever")->lineageId()), ToHString(design("Pin")->lineageId())};
    for (const HString& id : ids) {
        edit(open(id), "2");
        crash(shown());
    }
    for (const HString& id : ids)
        open(id);
    for (const wchar_t* answer : {L"Cancel", L"Recover"})
        Ku::ScriptedAnswers::get()->add(answer);
    EXPECT_NE(attempt("AutoSave.Recovery").code, 0);
    IString left;
    // The opposite of the usual check: here an answer has to be left, because the second question
    // must never come.
    EXPECT_TRUE(Ku::ScriptedAnswers::get()->take(left))
        << "after Cancel, the user must not be asked about the next copy";
    EXPECT_EQ(autoSave->getAllRecoverFiles().size(), 2u);
}

// Two crashes leave two copies of one design. Each call recovers the newest that is left, first
// L-3 and then L-2, and closing gives up the one that is open. The earlier copy must not be opened
// or deleted along with the later one.
TEST_F(Recovery, OpensADesignOnceAndKeepsItsEarlierCopies) {
    const HString id = ToHString(design("Lever")->lineageId());
    for (const char* number : {"L-2", "L-3"}) {
        edit(open(id), number);
        crash(shown());
    }
    for (const wchar_t* number : {L"L-3", L"L-2"}) {
        Tests::clearCache();
        run("AutoSave.Recovery");
        ASSERT_EQ(documents->documents(), 1);
        EXPECT_EQ(PartNumbers::of(*shown()), number);
        EXPECT_EQ(shown()->lineageId(), ToIString(id));
        closeAll();
    }
}

// Version 1 and the newest version are edited at the same time and are both open at the crash.
// They share a lineage, but each has its own changes, so the recovery must open two documents and
// not let one replace the other.
TEST_F(Recovery, BringsBackAnEarlierVersionBesideTheNewestOne) {
    Document* const lever = design("Lever");
    const HString first = ToHString(lever->url()), id = ToHString(lever->lineageId());
    edit(lever, "L-2");
    save(lever);
    closeAll();
    edit(open(first), "L-1b");
    run("Commands.Start AutoSaveFilesCommand");
    edit(open(id), "L-3");
    ASSERT_EQ(documents->documents(), 2);
    crash(shown());
    run("AutoSave.Recovery");
    std::set<IString> numbers;
    for (int i = 0; i < documents->documents(); ++i)
        numbers.insert(PartNumbers::of(*documents->document(i)));
    EXPECT_EQ(numbers, (std::set<IString>{L"L-1b", L"L-3"}));
}

// The file is opened by a relative path, and later through a symbolic link to its folder. The copy
// must be found although the two paths have nothing in common as text.
TEST_F(Recovery, FindsTheCopyOfAFileWhateverPathLeadsThere) {
    const fs::path real = Tests::newFolder(), link = Tests::newFolder() / "link", here = fs::current_path();
    fs::create_directory_symlink(real, link);
    newDesign(L"Lever");
    run("Document.Save " + (real / "Lever.v3d").string());
    closeAll();
    fs::current_path(real);
    run("KuCommands.OpenDocCmd Lever.v3d");
    // Goes back before the backup, so a copy that had noted the bare file name couldn't be
    // resolved from here.
    fs::current_path(here);
    edit(shown(), "L-2");
    crash(shown());
    autoSave->recoveryDialogShown();
    Ku::ScriptedAnswers::get()->add(L"Yes");
    run("KuCommands.OpenDocCmd " + (link / "Lever.v3d").string());
    EXPECT_EQ(PartNumbers::of(*shown()), L"L-2");
}

// A start without the home tab opens a new design by itself. This must wait for the recovery list:
// if the user recovers something, no empty design may be added, and otherwise exactly one is made.
TEST_F(Recovery, ComesBeforeTheDesignOfAStartWithoutHomeTab) {
    run("Test.OverrideLaunchParameters HomeAvailable off");
    for (const bool recovers : {true, false}) {
        edit(newDesign(L"Lever"), "L-2");
        crash(shown());
        // The data panel may be offering them as well, after loading.
        Tests::waitUntil([] { return !Ku::QTFileRecovery::isOffering(); });
        // While this dialog is open, the list of recovery copies waits.
        QDialog other;
        other.setModal(true);
        other.show();
        Ku::ScriptedAnswers::get()->automated(false);
        // The offer can't appear while the other dialog is open. The start that follows must
        // therefore make no design yet, which the wait with a count of zero checks.
        Ku::QTFileRecovery::offer();
        Ku::ScriptedAnswers::get()->automated(true);
        run("Test.LaunchZeroDocFlow");
        waitFor([] { return false; }, 100);
        EXPECT_EQ(documents->documents(), 0);
        // Plays the part of a user who has recovered a design. When the other dialog goes, the
        // waiting start finds a document and must not make another.
        if (recovers)
            newDesign(L"Recovered");
        other.hide();
        Tests::waitUntil([] { return !Ku::Commands::NewDocumentCmd::isCreateNewDocTaskInQueue(); });
        ASSERT_EQ(documents->documents(), 1);
        EXPECT_EQ(documents->document(0)->displayName() == L"Recovered", recovers);
    }
    run("Test.OverrideLaunchParameters HomeAvailable reset");
}

// The notice stays on the screen until the user has seen the list. Filling the list removes it.
// Once the dialog counts as shown, a new notice is allowed, but one that goes away by itself.
TEST_F(Recovery, IsAnnouncedUntilTheUserHasSeenTheList) {
    edit(design("Pin"), "P-2");
    crash(shown());
    run("AutoSave.NotifyAutoSavedFiles");
    const auto announced = [] {
        auto notices = NotificationStore::get()->getNotifications();
        std::erase_if(notices, [](const auto& notice) { return notice.heading != L"File Recovery"; });
        return notices;
    };
    ASSERT_EQ(announced().size(), 1u);
    EXPECT_EQ(announced()[0].presentation, NotificationInfo::stickyToast);
    EXPECT_EQ(rows(), std::vector<HString>{"Pin.v3d"});
    EXPECT_TRUE(announced().empty());
    autoSave->recoveryDialogShown();
    run("AutoSave.NotifyAutoSavedFiles");
    ASSERT_EQ(announced().size(), 1u);
    EXPECT_EQ(announced()[0].presentation, NotificationInfo::unstickyToast);
}

// Two files are called Lever, so each gets its folder in brackets. Plate is unique and keeps the
// bare name, although it lies in a folder of its own as well.
TEST_F(Recovery, TellsFilesOfTheSameNameApart) {
    std::vector<HString> expected{"Plate.v3d"};
    for (const char* name : {"Lever", "Lever", "Plate"}) {
        const HString folder = Tests::newFolder().string();
        newDesign(ToIString(HString(name)));
        run("Document.Save " + folder + '/' + name + ".v3d");
        edit(shown(), "N-2");
        crash(shown());
        if (name == HString("Lever"))
            expected.push_back("Lever.v3d (" + folder + ')');
    }
    EXPECT_THAT(rows(), testing::UnorderedElementsAreArray(expected));
}

// Longer is a byte-for-byte copy of the file of the pin, so nothing inside the two files tells
// them apart, and only the path does. P-2 must go to the pin alone, even while neither file can be
// found.
TEST_F(Recovery, KeepsAPartApartFromACopyOfItsFile) {
    const fs::path folder = Tests::newFolder();
    const HString pin = (folder / "Pin.v3d").string(), longer = (folder / "Longer.v3d").string();
    run("Document.Create VeltraAssetType");
    run("Document.Save " + pin);
    fs::copy_file(pin, longer);
    run("Document.Create VeltraAssetType");
    for (const HString& part : {pin, longer})
        run("Commands.Start VeltraImportCommand path string::" + part);
    const HString rig = (folder / "Rig.v3d").string();
    run("Document.Save " + rig);
    closeAll();
    run("Document.Open " + rig);
    Document* const changed = componentOf(shown());
    PartNumbers::set(*changed, L"P-2");
    changed->markDirty(true);
    crash(shown());
    const auto parts = [] {
        std::vector<std::pair<IString, IString>> found;
        for (const auto* const instance : root(shown())->instances()) {
            const Document* const part = instance->linkInfo()->toDocument();
            found.emplace_back(part ? part->path() : L"missing", part ? PartNumbers::of(*part) : L"");
        }
        return found;
    };
    using Parts = decltype(parts());
    const fs::path away = Tests::newFolder() / "Away";
    // Both files and the assembly are unreachable from here on, as if the folder were on a drive
    // that isn't connected.
    fs::rename(folder, away);
    // The second round recovers a backup of the first recovery. The pin has no path then, just its
    // changed content, and Longer is missing. This state must not decay when it is backed up
    // again.
    for (int times = 0; times < 2; ++times) {
        run("AutoSave.Recovery");
        EXPECT_EQ(parts(), (Parts{{L"", L"P-2"}, {L"missing", L""}}));
        EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved Rig").message), HasSubstr("not found"))
            << "the project would get the assembly without it";
        // Marks both as changed, so that the next crash() has something to back up.
        shown()->markChange();
        componentOf(shown())->markChange();
        crash(shown());
    }
    // With the files back at their old place, the recovery must connect both parts with them
    // again. The pin keeps P-2, and Longer shows its own number.
    fs::rename(away, folder);
    run("AutoSave.Recovery");
    const Parts all = parts();
    ASSERT_EQ(all.size(), 2u);
    EXPECT_EQ(all[0], std::pair(ToIString(pin), IString(L"P-2")));
    EXPECT_EQ(all[1].first, ToIString(longer));
    EXPECT_NE(all[1].second, L"P-2");
}

// Distinguishes two losses. The project has stored the rig without the pin, so further versions
// without it lose nothing. The nut was inserted later and never reached the project, so saving has
// to be refused while it is missing.
TEST_F(Recovery, ADesignThatWasStoredWithoutAFileOfThisComputerCanBeCopiedWithoutIt) {
    const fs::path folder = Tests::newFolder(), pin = folder / "Pin.v3d", nut = folder / "Nut.v3d";
    for (const fs::path& part : {pin, nut}) {
        newDesign(L"Part");
        run("Document.Save " + part.string());
    }
    newDesign(L"Rig");
    run("Commands.Start VeltraImportCommand path string::" + pin.string());
    run("Document.Save " + (folder / "Rig.v3d").string());
    closeAll();
    click({L"uploadButton"});
    attempt("Commands.Start UploadCommand append string::true path string::" + (folder / "Rig.v3d").string());
    waitForUploads();
    fs::remove(pin);
    const HString id = item("Rig", home).id;

    edit(open(id), "R-2");
    crash(shown());
    // As a reader the user can't save the rig, but must be able to store his recovered work as a
    // new design. The role of an editor is restored afterwards for the steps on the original.
    run("Store.Colleague role Rig reader");
    run("AutoSave.Recovery");
    EXPECT_NE(attempt("Document.Save").code, 0);
    run("Document.SaveAs Copy");
    waitForUploads();
    EXPECT_EQ(item("Copy", ToHString(shown()->parentFolderUrn())).id, ToHString(shown()->lineageId()));
    closeAll();
    run("Store.Colleague role Rig editor");

    const auto selectFirst = [] {
        run("Selections.Set " + ObjectPath(root(shown())->instances().at(0)).toString());
    };
    design("Top", {open(id)});
    selectFirst();
    run("Commands.Start SaveAsAndReplaceCommand CyclonItemName string::Mine CyclonParentFolder string::" +
        home);
    EXPECT_EQ(componentOf(shown())->documentName(), L"Mine");
    closeAll();

    // Deletes the missing pin, saves, brings it back and saves again. Both saves must succeed, as
    // the stored rig had the pin missing before.
    open(id);
    selectFirst();
    run("Commands.Start DeleteCommand");
    save(shown());
    run("Commands.Start UndoCommand");
    save(shown());

    run("Commands.Start VeltraImportCommand path string::" + nut.string());
    crash(shown());
    fs::remove(nut);
    run("AutoSave.Recovery");
    for (const char* line : {"Document.Save", "Document.SaveAs Other"})
        EXPECT_THAT(ToHString(attempt(line).message), HasSubstr("in the browser: Nut"))
            << "the project would get the assembly without it";
    run("Selections.Set " + ObjectPath(root(shown())->instances().back()).toString());
    run("Commands.Start DeleteCommand");
    // Without the nut the rig can be saved. The undo brings back a component whose file is gone,
    // so the next save must be refused again, and the replacement by a copy further down as well.
    save(shown());
    run("Commands.Start UndoCommand");
    EXPECT_THAT(ToHString(attempt("Document.Save").message), HasSubstr("in the browser: Nut"));
    newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand path string::" + id);
    selectFirst();
    EXPECT_THAT(ToHString(attempt("Commands.Start SaveAsAndReplaceCommand CyclonItemName string::Third "
                                  "CyclonParentFolder string::" +
                                  home)
                              .message),
                HasSubstr("in the browser: Nut"));
}

// The recovered frame contains the door, and the door has been saved with the frame inside it
// since. Saving the frame would close a circle, so it must be refused and its item must stay at
// version 1. A copy is a new item that the door doesn't contain, so it can be saved.
TEST_F(Recovery, KeepsTwoDesignsFromContainingEachOther) {
    const HString door = ToHString(design("Door")->lineageId()),
                  frame = ToHString(design("Frame")->lineageId());
    const auto insert = [](const HString& component) {
        run("Commands.Start VeltraImportCommand path string::" + component);
    };
    closeAll();
    open(frame);
    insert(door);
    crash(shown());
    open(door);
    insert(frame);
    save(shown());
    closeAll();

    run("AutoSave.Recovery");
    EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved").message),
                HasSubstr("each would contain the other"));
    EXPECT_EQ(service.item(frame)->tipVersion, 1);
    run("Document.SaveAs Copy");
    waitForUploads();
    EXPECT_EQ(service.references(item("Copy", home).tipVersionId()).at(0).toItemId, door);
}

// The door began as a copy of the file of the house, so inside they look like the same design. The
// house then contains the door directly and once more inside the frame. The recovery must lead
// both to the file of the door and must not take the house for its own component.
TEST_F(Recovery, KeepsAnAssemblyApartFromACopyOfItsFileThatItContains) {
    const fs::path folder = Tests::newFolder();
    const HString house = (folder / "House.v3d").string(), door = (folder / "Door.v3d").string();
    const HString frame = (folder / "Frame.v3d").string();
    run("Document.Create VeltraAssetType");
    run("Document.Save " + house);
    fs::copy_file(house, door);
    run("Document.Create VeltraAssetType");
    run("Commands.Start VeltraImportCommand path string::" + door);
    run("Document.Save " + frame);
    closeAll();
    run("Document.Open " + house);
    for (const HString& part : {door, frame})
        run("Commands.Start VeltraImportCommand path string::" + part);
    crash(shown());
    run("AutoSave.Recovery");
    ASSERT_EQ(root(shown())->instances().size(), 2u);
    const Document* const shownFrame = root(shown())->instances()[1]->linkInfo()->toDocument();
    EXPECT_EQ(componentOf(shown())->path(), ToIString(door));
    EXPECT_EQ(componentOf(shownFrame)->path(), ToIString(door));
}

// Arm and Longer have the same origin, but only Longer contains the pin. The change is made to the
// pin inside Longer, so the recovery must not look for it in the arm, which has no component.
TEST_F(Recovery, BringsBackTheChangesInsideACopyOfAnotherPart) {
    const fs::path folder = Tests::newFolder();
    const HString arm = (folder / "Arm.v3d").string(), longer = (folder / "Longer.v3d").string();
    const HString pin = (folder / "Pin.v3d").string();
    run("Document.Create VeltraAssetType");
    run("Document.Save " + pin);
    run("Document.Create VeltraAssetType");
    run("Document.Save " + arm);
    fs::copy_file(arm, longer);
    closeAll();
    run("Document.Open " + longer);
    run("Commands.Start VeltraImportCommand path string::" + pin);
    run("Document.Save");
    closeAll();
    run("Document.Create VeltraAssetType");
    for (const HString& part : {arm, longer})
        run("Commands.Start VeltraImportCommand path string::" + part);
    run("Document.Save " + (folder / "Rig.v3d").string());
    // Looks the pin up anew at each call, by way of the second instance of the rig. The document
    // from before the crash is closed by the time of the last check.
    const auto shownPin = [] {
        return componentOf(root(shown())->instances().at(1)->linkInfo()->toDocument());
    };
    PartNumbers::set(*shownPin(), L"P-2");
    shownPin()->markDirty(true);
    crash(shown());
    run("AutoSave.Recovery");
    EXPECT_EQ(PartNumbers::of(*shownPin()), L"P-2");
}

TEST_F(Recovery, BringsBackTheChangesOfAPartWhoseFileHasGone) {
    const fs::path folder = Tests::newFolder();
    const HString pin = (folder / "Pin.v3d").string(), rig = (folder / "Rig.v3d").string();
    run("Document.Create VeltraAssetType");
    run("Document.Save " + pin);
    run("Document.Create VeltraAssetType");
    run("Commands.Start VeltraImportCommand path string::" + pin);
    run("Document.Save " + rig);
    closeAll();
    // The part is open by another path than the assembly names.
    const fs::path link = Tests::newFolder() / "link";
    fs::create_directory_symlink(folder, link);
    run("Document.Open " + (link / "Pin.v3d").string());
    run("Document.Open " + rig);
    Document* const changed = componentOf(shown());
    // A precondition of the test: the assembly names the real path, but its component is the
    // document that was opened through the link.
    ASSERT_EQ(changed->path(), ToIString(link / "Pin.v3d"));
    PartNumbers::set(*changed, L"P-2");
    changed->markDirty(true);
    shown()->markDirty(true);
    crash(shown());
    // Neither path leads to a file any more, so the part can be restored only from what the backup
    // has kept.
    fs::remove(pin);
    fs::remove(link);
    run("AutoSave.Recovery");
    const Document* const part = componentOf(documents->bestDocument(L"Rig"));
    ASSERT_TRUE(part);
    EXPECT_EQ(PartNumbers::of(*part), L"P-2");
}

// The copy is overwritten with text that is no design. A recovery that fails must say so and keep
// the copy, and only the user's Yes may delete it.
TEST_F(Recovery, KeepsACopyThatCannotBeOpenedUntilItIsDeleted) {
    Document* const loose = newDesign(L"Loose");
    edit(loose, "1");
    crash(loose);
    const fs::path copy = toPath(autoSave->getAllRecoverFiles().at(0).autoSavedFile);
    FileUtil::writeFile(copy, "damaged");
    EXPECT_FALSE(openFromDialog({L"OK"}));
    EXPECT_EQ(ToHString(attempt("AutoSave.Recovery").message), "Loose was not recovered.");
    // The check at the start of each round covers two moments: after the failed recoveries, and
    // after the No to the deletion. After the Yes the folder is empty.
    for (const wchar_t* answer : {L"No", L"Yes"}) {
        EXPECT_TRUE(fs::exists(copy));
        Ku::ScriptedAnswers::get()->add(answer);
        click({L"DeleteButton"});
        run("AutoSave.ShowCrashRecoveryDialog");
    }
    EXPECT_TRUE(fs::is_empty(folder));
}

TEST_F(Recovery, ABackupThatFailedIsReportedAndTriedAgainAfterTheNextCommand) {
    // Gives the heading of the notice about backups, or an empty text if there is none. All the
    // checks below read it.
    const auto notice = [] {
        const auto notices = NotificationStore::get()->getNotifications();
        const auto found = std::ranges::find(notices, L"autoSaveTrouble", &NotificationInfo::id);
        return found == notices.end() ? IString() : found->heading;
    };
    Document* const loose = newDesign(L"Loose");
    edit(loose, "1");
    fs::remove_all(folder);
    // A plain file takes the place of the folder, so no copy can be written until it is removed.
    // The tests below use the same means.
    FileUtil::writeFile(folder, "in the way");
    EXPECT_FALSE(autoSave->forceCrashRecoveryBackup(loose));
    EXPECT_EQ(notice(), L"Your changes can't be backed up");
    // The notice is taken away to see whether the next failure brings it back. An automatic
    // attempt must stay silent, while one that the user has asked for must report again.
    NotificationStore::get()->deleteNotification(L"autoSaveTrouble");
    EXPECT_FALSE(autoSave->forceCrashRecoveryBackup(loose));
    EXPECT_EQ(notice(), L"") << "the same failure must not be reported twice";
    Ku::CommandMgr::get()->executeCommand(L"AutoSaveFilesCommand",
                                          Ku::CommandContext::activeContext(Ku::CommandContext::shortcut));
    EXPECT_EQ(notice(), L"Your changes can't be backed up")
        << "the user has requested this backup, so the failure must be reported again";
    EXPECT_NE(attempt("Commands.Start AutoSaveFilesCommand").code, 0) << "a script must learn of the failure";
    EXPECT_FALSE(autoSave->forceCrashRecoveryBackup(loose));
    fs::remove(folder);
    // Any command will do here, as its end is the occasion for another attempt. With the obstacle
    // gone, this attempt succeeds, and the user must learn that his changes are backed up again.
    run("Commands.Start FitCommand");
    Tests::waitUntil([&] { return !loose->needsAutoSave(); });
    EXPECT_EQ(notice(), L"Your changes are backed up again");

    edit(loose, "2");
    fs::remove_all(folder);
    FileUtil::writeFile(folder, "in the way");
    EXPECT_FALSE(autoSave->forceCrashRecoveryBackup(loose));
    EXPECT_EQ(notice(), L"Your changes can't be backed up");
    closeAll();
    EXPECT_EQ(notice(), L"") << "there are no changes any more, so nothing must be reported";
    fs::remove(folder);
}

// A command that is still open shows changes the user hasn't confirmed. The failed backup may not
// be made up for during this time, even though the folder is free again, but has to follow soon
// after the command has ended.
TEST_F(Recovery, ABackupThatFailedIsNotTriedAgainWhileTheUserChangesTheDesign) {
    Document* const rack = design("Rack", {design("Pin")});
    edit(rack, "1");
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {LogicalSelection::make(ObjectPath(root(rack)->instances().at(0)))});
    fs::remove_all(folder);
    FileUtil::writeFile(folder, "in the way");
    EXPECT_FALSE(autoSave->forceCrashRecoveryBackup(rack));
    run("Commands.Start MoveCommand");
    fs::remove(folder);  // not before, since the backup may be tried again until the command starts
    // Moves the pin while the command stays open. The wait after this gives a premature attempt
    // enough time to show itself.
    run("Commands.SetInput MoveX \"50 mm\"");
    waitFor([] { return false; }, 300);
    EXPECT_TRUE(autoSave->autoSaveFailingDocuments().contains(rack))
        << "the copy would contain a place that the user may still cancel";
    run("Commands.Start CancelCommand");
    Tests::waitUntil([&] { return !rack->needsAutoSave(); });
}

// A sign-out closes all designs, here while a dialog of the named command is still waiting for the
// user. The work in question must be in the recovery list after the next sign-in, whichever of the
// three commands had asked.
TEST_F(Recovery, ASignOutKeepsTheWorkThatADialogAsksAbout) {
    for (const char* command : {"CyclonSaveCommand", "CyclonSaveAsCommand", "CloseAllDocumentsCommand"}) {
        edit(design(command), "1");
        Ku::ScriptedAnswers::get()->automated(false);
        QTimer signOut;
        // Waits until the dialog is really open and then signs out from inside it. The timer stops
        // first, so the sign-out can't be started a second time while it is running.
        signOut.callOnTimeout([&] {
            if (!QApplication::activeModalWidget())
                return;
            signOut.stop();
            BaseAuth::globalInstance()->logOut();
        });
        signOut.start(10);
        attempt(HString("Commands.Start ") + command);
        Ku::ScriptedAnswers::get()->automated(true);
        EXPECT_EQ(documents->documents(), 0);
        BaseAuth::globalInstance()->login(false);
        const auto copies = autoSave->getAllRecoverFiles();
        ASSERT_EQ(copies.size(), 1u) << command;
        EXPECT_TRUE(autoSave->deleteARecoveryFile(copies[0].autoSavedFile));
    }
}

// The sign-out would normally rely on the backup, but none can be written here. It must ask
// instead, and the answer Save must bring the work into the project as version 2.
TEST_F(Recovery, ASignOutAsksAboutWorkThatHasNoBackup) {
    const HString id = ToHString(design("Lever")->lineageId());
    edit(shown(), "L-2");
    fs::remove_all(folder);
    FileUtil::writeFile(folder, "in the way");
    for (const wchar_t* answer : {L"OK", L"Save"})
        Ku::ScriptedAnswers::get()->add(answer);
    click({L"save"});
    BaseAuth::globalInstance()->logOut();
    fs::remove(folder);
    EXPECT_EQ(documents->documents(), 0);
    BaseAuth::globalInstance()->login(false);
    waitForUploads();
    EXPECT_EQ(service.versions(id).size(), 2u);
}

// The sign-out closes the lever and then waits for its slow upload. A design that is begun during
// this wait must not be lost: it has to be closed as well and appear in the list after the next
// sign-in.
TEST_F(Recovery, ASignOutKeepsWhatIsBegunWhileItWaitsForUploads) {
    edit(design("Lever"), "L-2");
    run("Store.Answers slow 60000 upload");
    run("Dashboard.SaveCmd Saved");
    QTimer waiting;
    waiting.callOnTimeout([&] {
        // No open document means that the sign-out has reached its waiting phase. The new design
        // is made before the service is allowed to answer, so it falls into exactly this gap.
        if (documents->documents() > 0)
            return;
        waiting.stop();
        newDesign(L"Late")->markChange();
        run("Store.Answers good");
    });
    waiting.start(10);
    BaseAuth::globalInstance()->logOut();
    EXPECT_EQ(documents->documents(), 0);
    BaseAuth::globalInstance()->login(false);
    const auto copies = autoSave->getAllRecoverFiles();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(copies[0].fileName, L"Late");
}

// A flat pattern is an additional asset of a document, so a design without one has a single asset.
// The damage is a hidden asset too many in the sheet, and the repair must bring the number back
// from two to one.
TEST_F(Recovery, ADamagedFlatPatternIsFoundAndRepaired) {
    Document* const sound = design("Sound");
    run("AssetMgt.AddFlatPattern");
    run("AssetMgt.AddFlatPattern /remove");
    EXPECT_EQ(sound->assets(), 1);
    run("AssetMgt.AddFlatPattern");
    save(sound);
    Document* const sheet = design("Sheet");
    run("AssetMgt.UseForTesting");
    // The sound design is active when the damaged pattern is added, but the sheet is the document
    // that grows to two assets. The sheet was marked for this by the command before.
    activate(sound);
    run("AssetMgt.AddFlatPattern /damaged");
    EXPECT_EQ(sheet->assets(), 2);
    EXPECT_THAT(run("Asset.List"), HasSubstr("[Hidden], Parent: " + ToHString(sheet->asset(0)->name())));
    const HString id = save(sheet);
    closeAll();

    const HString found = run("Options.FindFPDataCorruption");
    // The sound design has a proper flat pattern and is stored in the same place, so the exact
    // number of lines also guards against reporting it.
    EXPECT_EQ(std::ranges::count(found, '\n'), 2) << found;
    EXPECT_THAT(run("Options.FindFPDataCorruption /repair"), HasSubstr("Repaired on disk"));
    EXPECT_EQ(run("Options.FindFPDataCorruption"), "No corrupt data found!");
    const Document* const repaired = open(id);
    ASSERT_TRUE(repaired);
    EXPECT_EQ(repaired->assets(), 1);
    // The repair has changed the file on this computer only. The design must therefore offer to be
    // saved, although the user has edited nothing.
    EXPECT_TRUE(isOffered(L"CyclonSaveCommand")) << "a new version must be saved for others";
}
