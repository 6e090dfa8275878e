/*
 * Checks what becomes of a user's newest work on a design while its upload has arrived, waits, was
 * cancelled or was refused, or while the work isn't saved at all. The fixture brings a design into
 * such a state by stopping and starting the store's upload threads, cancelling jobs or changing
 * the user's role. The tests then run a command and expect it either to use the newest work,
 * mostly told by its two bodies, or to answer with a fitting reason. Store, service and dialogs
 * are shared between rounds, so the loops over states end each round with cleanUp. Upload threads
 * have to be stopped before the save that shall stay in the queue.
 */
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Scene/BatchRender/RenderService.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Collaboration/Versions/ShowHistoryController.h"
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"

using namespace Ks;
using namespace Ku;
using CloudService::CloudFileStore;
using CloudService::LastSave;
using testing::ContainsRegex;

namespace {

// The values are indexes into stateNames and reasons, so the order of all three has to agree:
// refused is 4, and reasons[4] begins with "project has refused". A test also puts the number into
// design names.
enum State { arrived, waits, cancelled, newerCancelled, refused, unsaved };
// The loops go through this list, so a new state is only tested once it is added here too.
constexpr State states[] = {arrived, waits, cancelled, newerCancelled, refused, unsaved};
// Each reason is a regular expression with alternatives, because the commands word the same
// obstacle differently. The "^$" of arrived matches only an empty outcome, which stands for a
// command that used the last work.
constexpr const char *stateNames[] = {"arrived",         "waits",   "cancelled",
                                      "newer cancelled", "refused", "unsaved"},
                     *reasons[] = {"^$",
                                   "on its way|waits for its upload|uploading|being uploaded|last changes",
                                   "only on this computer|last changes|Save your changes",
                                   "only on this computer|being uploaded|last changes|Save your changes",
                                   "project has refused|last changes|Save your changes",
                                   "unsaved changes|last changes|Save your changes|Save the design"};

/// Designs whose first version has one body. The user's last work has a second
/// one.
class LastWork : public Tests::DesignsInProject, private CloudFileStoreEventSite {
protected:
    // From here on, error events of the store reach errorMessage, which collects their texts in
    // told_. The base is private, so this conversion of the pointer is possible only inside the
    // class.
    LastWork() { CloudFileStoreEventSource::get()->subscribe(this); }

    /// Makes a design and closes it, unless it is `unsaved`. Returns its lineage.
    HString make(State state) {
        // The counter keeps the names apart, as in "waits 1" and "waits 2". The colleague commands
        // below find a design by its name, so two designs with one name would be ambiguous.
        const HString name = HString(stateNames[state]) + " " + std::to_string(++made_);
        Document* const made = design(name);
        const HString lineage = ToHString(made->lineageId());
        // This has to come before the save, or the upload could end before it is cancelled or
        // before the role is taken away. An arrived save needs the threads, and unsaved work
        // doesn't get as far as the queue.
        if (state != arrived && state != unsaved)
            store->stopUploadThreads();
        // Puts a save with one body into the queue ahead of the last one. Only the later save is
        // cancelled below, so an older state is still on its way while the newest is only on this
        // computer.
        if (state == newerCancelled) {
            run("Document.PartNumber P-2");
            run("Dashboard.SaveCmd Between");
        }
        addBody(made, L"Second", 2);
        // Leaves before the save and before closeAll, so the design stays open with its second
        // body as an unsaved change.
        if (state == unsaved)
            return lineage;
        run("Dashboard.SaveCmd Second");
        // The back of the queue is the save just made; the one called "Between" stays in front of
        // it.
        if (state == newerCancelled)
            EXPECT_TRUE(
                JobManager::Manager::get()->cancelJob(ToIString(store->queuedFiles(lineage).back().id)));
        if (state == cancelled)
            cancelUploads();
        // The role is lowered while the threads stand still, so that the upload meets a project in
        // which the user may only read. The threads then run just until the save is marked as
        // failed.
        if (state == refused) {
            ScriptedAnswers::get()->add(L"Open");
            run("Store.Colleague role \"" + name + "\" reader");
            store->startUploadThreads();
            Tests::waitUntil([&] {
                return store->queuedFiles(lineage).back().state == CloudService::QueueItem::State::failed;
            });
            // Otherwise the save would arrive as soon as the user has his role again.
            store->stopUploadThreads();
            run("Store.Colleague role \"" + name + "\" editor");
        }
        // Only this state waits for the queue to empty. In the other states that get here the
        // threads are stopped or the save has been taken out of the queue on purpose.
        if (state == arrived)
            waitForUploads();
        closeAll();
        return lineage;
    }
    // Cancels what is queued for any design, not just for the last one made. Callers stop the
    // threads first, since a job that is just ending can't be cancelled and the expectation would
    // fail.
    void cancelUploads() const {
        for (const auto& save : store->getAllQueuedFiles())
            EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
    }
    /// Removes everything that a design has left behind.
    void cleanUp() {
        // The order matters: scripted answers go first and designs are closed, then refused saves
        // are given up, the rest is cancelled, and only then do the threads start again. Started
        // earlier, they could upload work that the round wanted to keep back.
        DialogScript::get()->clear();
        closeAll();
        for (const auto& save : store->getAllQueuedFiles()) {
            if (CloudService::lastSaveOf(save.lineageUrn).place == LastSave::refused)
                store->giveUpRefusedSaves(save.localPath);
        }
        // The queue is read anew, because giving up refused saves may have changed it. The result
        // of cancelling is ignored here, unlike in cancelUploads.
        for (const auto& save : store->getAllQueuedFiles())
            JobManager::Manager::get()->cancelJob(ToIString(save.id));  // fails if the upload is just ending
        // The next round makes its design with the first version in the project, which needs
        // running threads.
        store->startUploadThreads();
        waitForUploads();
        // Comes last, so that messages caused by the steps above don't count as the outcome of the
        // next command.
        told_.clear();
    }

    // Gives -1 for a missing document, so that a design that couldn't be opened or read differs
    // from one without bodies.
    static int bodies(const Document* document) {
        return document ? int(root(document)->bodies().size()) : -1;
    }
    /// Empty if the stored version has the last work.
    HString check(const HString& versionUrn) const {
        // Reads the content that the service holds for the version, not an open document or the
        // local copy. A file that can't be read counts -1 bodies and so is reported as an older
        // state as well.
        Status status;
        const StrongRef<Document> stored = DesignFile::read(ToIString(service.content(versionUrn)), status);
        return bodies(stored.get()) == 2 ? "" : "an older state of " + versionUrn;
    }
    /// The arguments with which commands give a name to the newest work on a design.
    static HString naming(const HString& lineage) {
        // Begins with a space so that it can be put right behind a command: "Commands.Start
        // CreateVersionCommand" plus this gives the command, a space and the arguments. The
        // lineage is passed twice, as extUrn and as fileUri.
        return " extUrn string::" + lineage + " fileUri string::" + lineage +
               " name string::Bracket isAccepted int::1 milestoneName string::R1";
    }
    /// The result of a command that gives a name to a version.
    HString checkNamed(const HString& lineage, const HString& line) {
        // Returns an empty string if the named version has the last work, and the command's
        // message if no version got a name. A command that succeeds may set the name later, so
        // that case waits with a limit of 2000, while a failed one is looked at at once. The first
        // milestone is the one checked, so the design must not have had one before.
        const auto result = attempt(line);
        waitFor([&] { return !service.milestones(lineage).empty(); }, result.code == 0 ? 2000 : 0);
        const auto named = service.milestones(lineage);
        return named.empty() ? ToHString(result.message) : check(named.at(0).id);
    }

    CloudFileStore* const store = CloudFileStore::get();
    // Texts of the error events since the last cleanUp, one behind the other.
    HString told_;

private:
    // Appends instead of replacing, so that a test can still find one message after another has
    // followed.
    void errorMessage(CloudFileStoreErrorEvent& event) override { told_ += ToHString(event.message); }
    int made_ = 0;
};

// Runs six actions in six states, 36 rounds, each with a design of its own. An action returns an
// empty string if the last work was used, otherwise the text that the user would get.
TEST_F(LastWork, EachActionUsesItOrSaysWhyNot) {
    using Act = std::function<HString(const HString& lineage)>;
    // The copies get a folder of their own, because a copy is looked up by the name it shares with
    // its original.
    Store::Folder copies;
    ASSERT_TRUE(service.createFolder(home, "Copies", copies).isOk());
    const std::pair<const char*, Act> acts[] = {
        {"Create Version on the home tab",
         [&](const HString& lineage) {
             namespace History = Commands::HistoryControllerUtility;
             // An empty state means that the home tab offers a version, so the version it would
             // name has to contain the last work. Any other state is turned into the text shown
             // for it.
             const HString state = History::getCurrentVersionState(lineage);
             return state.empty() ? check(CloudService::lastSaveOf(lineage).versionUrn)
                                  : ToHString(History::whyNoVersion(state, lineage));
         }},
        {"Create Version in the data panel",
         [&](const HString& lineage) {
             return checkNamed(lineage, "Commands.Start CreateVersionCommand" + naming(lineage));
         }},
        {"Create Milestone in the data panel",
         [&](const HString& lineage) {
             return checkNamed(lineage, "Dashboard.CreateMilestoneCmd /o" + naming(lineage));
         }},
        {"Copy",
         [&](const HString& lineage) {
             const IString place = CloudBrowser::Browser::get()
                                       ->getCachedFolderById(copies.id)
                                       ->mergedProjectJson()
                                       .toIString();
             EXPECT_TRUE(CloudBrowser::Browser::get()
                             ->doCopyMove(false, R"([{"id": ")" + lineage + "\"}]", place)
                             .isOk());
             // The copy is found by the original's name in the target folder. If it lacks the last
             // work, an error event should follow, so the wait is spent only then. A message
             // outweighs the content: an arrived design that is copied correctly but with an error
             // still fails.
             const HString copy = item(service.item(lineage)->name, copies.id).tipVersionId();
             // The message comes from the thread that copies.
             if (!check(copy).empty())
                 waitFor([&] { return !told_.empty(); }, 1000);
             return told_.empty() ? check(copy) : told_;
         }},
        {"Share File Link",
         [&](const HString& lineage) {
             // If nothing is said to be lacking, whoever follows the link gets the tip version, so
             // that one has to have the last work.
             const HString lacking = ToHString(CloudService::whatProjectLacks(lineage));
             return lacking.empty() ? check(service.item(lineage)->tipVersionId()) : lacking;
         }},
        {"Automated Drawing", [&](const HString& lineage) {
             // The command works on the design that is shown. It may deal with the pending work
             // first, which is why the tip version is read only after it has ended.
             open(lineage);
             const auto drawn = attempt("KuCommands.AutomatedDrawingCmd");
             return drawn.code ? ToHString(drawn.message) : check(service.item(lineage)->tipVersionId());
         }}};
    for (const State state : states) {
        for (const auto& [name, act] : acts) {
            SCOPED_TRACE(HString(stateNames[state]) + ": " + name);
            const HString outcome = act(make(state));
            // An empty outcome is fine in every state, as a command may bring the last work to the
            // project by itself. Any text has to match the state's reason, so "an older state of
            // ..." from check fails: none of the patterns contains it. For arrived, the outcome is
            // always compared and has to be empty.
            if (!outcome.empty() || state == arrived)
                EXPECT_THAT(outcome, ContainsRegex(reasons[state]));
            cleanUp();
        }
    }
}

TEST_F(LastWork, GetsItsNameWhenItHasArrived) {
    for (const HString command : {"Commands.Start CreateVersionCommand", "Dashboard.CreateMilestoneCmd /o"}) {
        const HString lineage = make(waits);
        // Set before the threads start, so that the save is still on its way when the command asks
        // for a name. The command has to wait and then name the version with two bodies, not the
        // first one.
        ASSERT_TRUE(service.answers("slow", 300, "upload").isOk());
        store->startUploadThreads();
        EXPECT_EQ(checkNamed(lineage, command + naming(lineage)), "") << command;
        // Otherwise the design of the next round would be uploaded slowly as well.
        ASSERT_TRUE(service.answers("good").isOk());
    }
}

TEST_F(LastWork, OnAComponentIsNeededForAVersionOfItsAssembly) {
    namespace History = Commands::HistoryControllerUtility;
    for (const State state : {waits, cancelled}) {
        SCOPED_TRACE(stateNames[state]);
        // The number of the state keeps the names of the two rounds apart: Pin1 and Rack1 for
        // waits, Pin2 and Rack2 for cancelled.
        const HString number = std::to_string(state);
        Document* const pin = design("Pin" + number);
        const HString rack = ToHString(design("Rack" + number, {pin})->lineageId());
        Document* const old = design("Old Rack" + number, {pin});
        // Ties Old Rack to version 1 of the pin, while Rack follows the newest one. Old Rack is
        // the counterexample: it needs nothing from the pin's last save, so its project lacks
        // nothing.
        for (const auto& [name, link] : old->linkMgr()->allLinkInfos()) {
            if (link->lineageId() == pin->lineageId())
                EarlierVersions::pin(*link, Store::versionId(ToHString(pin->lineageId()), 1));
        }
        const HString withChosenVersion = save(old);
        addBody(pin, L"Second", 2);
        // The save command is meant for the pin, but the racks were made after it, so it has to be
        // activated first.
        activate(pin);
        // Stopped only now, when both racks have been saved. Just the second save of the pin stays
        // behind.
        store->stopUploadThreads();
        run("Dashboard.SaveCmd Second");
        if (state == cancelled)
            cancelUploads();
        closeAll();
        const HString onHomeTab =
            ToHString(History::whyNoVersion(History::getCurrentVersionState(rack), rack));
        const HString inDataPanel = checkNamed(rack, "Commands.Start CreateVersionCommand" + naming(rack));
        // The message has to begin with the component's name, not the assembly's. The brackets
        // hold the alternatives together; without them "^Pin.*" would belong to the first one
        // only.
        for (const HString& reason : {onHomeTab, inDataPanel})
            EXPECT_THAT(reason, ContainsRegex("^Pin.*(" + HString(reasons[state]) + ")"));
        EXPECT_EQ(CloudService::whatProjectLacks(withChosenVersion), L"");
        cleanUp();
    }
}

TEST_F(LastWork, OnAComponentIsAFileUntilThatIsInTheProject) {
    Document* const pin = design("Pin");
    const HString lineage = ToHString(pin->lineageId()), rack = ToHString(design("Rack", {pin})->lineageId());
    closeAll();
    // Keeps the imported file in the queue, so that the steps below can tell its arrival from the
    // end of its upload.
    store->stopUploadThreads();
    const auto file = Tests::newFolder() / "Pin.obj";
    // The file holds one triangle: three points and a face that joins them.
    ASSERT_TRUE(FileUtil::writeFile(file, HString("v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n")).isOk());
    // The lineage in the request makes the import a new version of the existing pin instead of a
    // new design.
    const auto request = std::make_shared<JSONNode>();
    (*request)["type"] = CloudService::ImportType::part;
    (*request)["CyclonItemId"] = lineage;
    Status status;
    ASSERT_TRUE(store->importDocument(file, request, status));
    EXPECT_THAT(ToHString(CloudService::missingSave(rack)),
                ContainsRegex("^Pin: .*" + HString(reasons[waits])));
    // This is stored, but its upload hasn't left the queue yet.
    Store::Version arrived;
    // Puts a version into the project by hand under the id of the queued save, so that it counts
    // as that save's arrival although the queue still lists it. The content is just version 1
    // again, as only the arrival matters here.
    ASSERT_TRUE(service
                    .addVersion({.itemId = lineage,
                                 .extension = "v3d",
                                 .file = service.content(Store::versionId(lineage, 1)),
                                 .requestId = store->queuedFiles(lineage).back().id},
                                arrived)
                    .isOk());
    EXPECT_EQ(CloudService::missingSave(rack), L"");
    cleanUp();
}

TEST_F(LastWork, OnAComponentIsMissedWhileItIsBeingConverted) {
    Document* const pin = design("Pin");
    const HString rack = ToHString(design("Rack", {pin})->lineageId());
    addBody(pin, L"Second", 2);
    activate(pin);
    run("Configurations.Add Full");
    run("Configurations.Show Full Second on");
    store->stopUploadThreads();
    // The answer is laid ready before the save, which asks a question because the design now has a
    // configuration.
    ScriptedAnswers::get()->add(L"OK");
    run("Dashboard.SaveCmd Second");
    closeAll();
    EXPECT_THAT(ToHString(CloudService::whatProjectLacks(rack)),
                ContainsRegex("^Pin.*(" + HString(reasons[waits]) + ")"));
    auto* const browser = CloudBrowser::Browser::get();
    const IString place = browser->getCachedFolderById(home)->mergedProjectJson().toIString();
    // Asks for the rack together with its components. The call itself succeeds; that the pin is
    // behind is told later by an error event, which the wait below looks for.
    const HString whole = R"([{"id": ")" + rack + R"(", "includes": ["XREFS"]}])";
    EXPECT_TRUE(browser->doCopyMove(false, whole, place).isOk());
    Tests::waitUntil([&] { return told_.find("Pin") != HString::npos; });

    // The upload is slow enough that Derive begins while the pin is still on its way. Derive has
    // to wait for it: with the former pin there would be two bodies, one of each design, instead
    // of three.
    ASSERT_TRUE(service.answers("slow", 300, "upload").isOk());
    store->startUploadThreads();
    Document* const derived = newDesign(L"New");
    run("Document.Derive Rack");
    EXPECT_EQ(visibleBodies(derived->activeAsset()).size(), 3u) << "one of the rack, two of the pin";
}

TEST_F(LastWork, IsMissedWhereverItsProjectHasLostIt) {
    Document* const pin = design("Pin");
    const HString lineage = ToHString(pin->lineageId()), rack = ToHString(design("Rack", {pin})->lineageId());
    Document* const old = design("Old Rack", {pin});
    // Old Rack uses exactly version 1 of the pin, which the project still has. It shows at the end
    // that only designs that follow the newest pin are held up.
    for (const auto& [name, link] : old->linkMgr()->allLinkInfos())
        EarlierVersions::pin(*link, Store::versionId(lineage, 1));
    save(old);
    closeAll();
    // As the sign-in leaves it after an older backup was put back.
    const auto cached = store->fileById(lineage);
    // Takes the recovery data of the cached pin and marks it as a version that the project has
    // lost.
    AutoSavedFileInfo copy = CloudService::recoveryOf(*cached);
    copy.isLostVersion = true;
    ASSERT_TRUE(keepForRecovery(cached->localPath, copy).isOk());
    const HString insert = "Commands.Start VeltraImportCommand DashboardImportFile string::";
    struct Act {
        HString opened, line;
    };
    // An empty first value stands for a new design into which the pin or the rack is to be
    // brought; otherwise the rack is opened, because the command works on the shown design.
    for (const auto& [opened, line] :
         {Act{"", "Document.Derive Pin"}, Act{"", "Document.Derive Rack"}, Act{"", insert + lineage},
          Act{"", insert + rack}, Act{rack, "KuCommands.NewDrawingFromDesignCmd"},
          Act{rack, "Commands.Start XRefsBUComputeCmd"},
          Act{"", "Commands.Start CreateVersionCommand" + naming(rack)}}) {
        SCOPED_TRACE(line);
        opened.empty() ? newDesign(L"New") : open(opened);
        const auto result = attempt(line);
        // Some commands tell the reason in their message and others in their status, so both are
        // searched together.
        EXPECT_THAT(ToHString(result.message + result.status.toString()),
                    testing::HasSubstr("Its project has lost the last save"));
        closeAll();
    }
    EXPECT_THAT(ToHString(CloudService::whatProjectLacks(rack)), testing::HasSubstr("Pin: Its project"));
    newDesign(L"New");
    run("Document.Derive \"Old Rack\"");

    run("AutoSave.RecoveryByName Pin");
    for (const HString& design : {lineage, rack}) {
        // After the recovery the work is an unsaved change in an open design. whatProjectLacks
        // still reports that, whereas missingSave looks for lost or unsent saves and has nothing
        // more to say.
        EXPECT_THAT(ToHString(CloudService::whatProjectLacks(design)),
                    testing::HasSubstr("There are unsaved changes"));
        EXPECT_TRUE(CloudService::missingSave(design).empty()) << "it is recovered already";
    }
}

TEST_F(LastWork, OnAComponentThatIsChangedInItsOwnTabIsMissedInItsClosedAssembly) {
    const HString pin = ToHString(design("Pin")->lineageId());
    // The pin is made in the statement before, so shown() is still the pin here.
    const HString rack = ToHString(design("Rack", {shown()})->lineageId());
    closeAll();
    // Only the pin is opened again. The rack stays closed, so its dependence on the changed pin
    // has to be found without an open assembly.
    addBody(open(pin), L"Second", 2);
    const HString missed = "Pin: There are unsaved changes";
    EXPECT_THAT(checkNamed(rack, "Commands.Start CreateVersionCommand" + naming(rack)),
                testing::HasSubstr(missed));
    EXPECT_THAT(ToHString(CloudService::whatProjectLacks(rack)), testing::HasSubstr(missed));
    newDesign(L"New");
    EXPECT_THAT(ToHString(attempt("Document.Derive Rack").message), testing::HasSubstr(missed));
}

TEST_F(LastWork, IsInASeparateCopyWhileTheDesignThatAColleagueHasConvertedIsStillOpen) {
    Document* const pin = design("Pin");
    const HString lineage = ToHString(pin->lineageId());
    // Saved while offline, the work is still queued when the colleague converts the design. Once
    // online, it can't become the next version of what is now another kind of design, so it goes
    // into a separate copy, "Pin (2)".
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Second", 2);
    run("Dashboard.SaveCmd Second");
    run("Store.Colleague convert Pin");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    Tests::waitUntil([&] { return EarlierVersions::isOutdated(*pin); });
    EXPECT_THAT(checkNamed(lineage, "Commands.Start CreateVersionCommand" + naming(lineage)),
                testing::HasSubstr("An earlier state of the design is open"));
    // Each command is given the outdated tab again, as the one before may have left another design
    // active.
    for (const char* const line : {"KuCommands.NewDrawingFromDesignCmd", "Document.Derive /new"}) {
        activate(pin);
        EXPECT_THAT(ToHString(attempt(line).message),
                    testing::HasSubstr("what you had saved is in \"Pin (2)\""));
    }
    closeAll();
    EXPECT_EQ(CloudService::whatProjectLacks(lineage), L"");
    // Two bodies in what is derived from the copy show that the saved work has survived in it.
    open(item("Pin (2)", home).id);
    run("Document.Derive /new");
    EXPECT_EQ(visibleBodies(shown()->activeAsset()).size(), 2u);
}

TEST_F(LastWork, OnAConfigurationCanGetANameWhileItsTabShowsTheVersionBefore) {
    Document* const pin = design("Pin");
    addBody(pin, L"Second", 2);
    activate(pin);
    run("Configurations.Add Full");
    run("Configurations.Show Full Second on");
    ScriptedAnswers::get()->add(L"OK");
    run("Dashboard.SaveCmd Converted");
    waitForUploads();
    run("Configurations.Open Full");
    const Document* const tab = shown();
    // Taken from the tab, because the name is meant for the configuration and not for the pin that
    // it belongs to.
    const HString lineage = ToHString(tab->lineageId());
    activate(pin);
    addBody(pin, L"Third", 3);
    run("Dashboard.SaveCmd Third");
    waitForUploads();
    Tests::waitUntil([&] { return EarlierVersions::isOutdated(*tab); });
    // The rest has a point only if the tab really is behind the project. The name must then go to
    // the tip version, not to the one that the tab shows.
    ASSERT_TRUE(EarlierVersions::isOutdated(*tab));
    run("Commands.Start CreateVersionCommand" + naming(lineage));
    Tests::waitUntil([&] { return !service.milestones(lineage).empty(); });
    ASSERT_EQ(service.milestones(lineage).size(), 1u);
    EXPECT_EQ(service.milestones(lineage).at(0).id, service.item(lineage)->tipVersionId());
}

TEST_F(LastWork, NeedsNoCopyWhileItWaitsForAColleague) {
    Document* const pin = design("Pin");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Second", 2);
    run("Dashboard.SaveCmd Second");
    run("Store.Colleague reserve Pin");
    run("KuCommands.WorkOffline 0");
    const auto reason = [&] { return ToHString(DesignStates::get()->of(*pin).reason()); };
    const HString told = "Robin Berg is editing it. What you have saved will be uploaded";
    // The state is asked for anew on each try, since the reservation becomes known only some time
    // after going online.
    Tests::waitUntil([&] { return reason().starts_with(told); });
    EXPECT_THAT(reason(), testing::StartsWith(told));
    // The queued save can go on only now, so the wait for the uploads has to come after the
    // release.
    run("Store.Colleague release Pin");
    waitForUploads();
}

TEST_F(LastWork, CanGetANameWhileSomethingIsOnlyHidden) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString rack = ToHString(design("Rack", {shown()})->lineageId());
    const HString frame = ToHString(design("Frame", {shown()})->lineageId());
    // Hides an object in a transaction, as a command would. The design has to be changed by it, or
    // the expectations below would hold without proving anything.
    const auto hide = [](Document* design, Entity* object) {
        TransactionScope step(design->transactionMgr(), L"Hide");
        object->set("visible", false);
        step.commit();
        EXPECT_TRUE(design->isDirty());
    };
    closeAll();
    hide(open(pin), root(shown())->bodies().at(0));
    EXPECT_NE(CloudService::whatProjectLacks(rack), L"") << "others would see what is hidden";
    // With false as second argument, changes that only hide something are left out. Creating a
    // version asks in this milder way, so the next command succeeds although the pin has an
    // unsaved change.
    EXPECT_EQ(CloudService::whatProjectLacks(rack, false), L"");
    run("Commands.Start CreateVersionCommand" + naming(rack));
    Tests::waitUntil([&] { return service.milestones(rack).size() == 1; });

    closeAll();
    // The frame holds the rack and the rack holds the pin. What gets hidden is the pin inside the
    // rack's own document, which is open only by way of the frame.
    const Comp::ComponentInstance* const inFrame = root(open(frame))->instances().at(0);
    hide(inFrame->linkInfo()->toDocument(), inFrame->targetComponent()->instances().at(0));
    EXPECT_EQ(Commands::HistoryControllerUtility::getCurrentVersionState(rack), "");
}

TEST_F(LastWork, OpeningMeansTheNewestWorkOrExactlyOneVersion) {
    for (const State state : states) {
        SCOPED_TRACE(stateNames[state]);
        const HString lineage = make(state);
        EXPECT_EQ(bodies(open(lineage)), 2);
        // Work that has arrived or waits for its upload is saved, so its tab is unchanged. In the
        // other four states the work opens as a change that the user still has to save.
        EXPECT_EQ(shown()->isDirty(), state != arrived && state != waits);
        EXPECT_FALSE(shown()->isReadOnlyOnDisk());
        // Asks for version 1 while the newest work is open, and once more below with everything
        // closed. Neither way may give the newest work instead.
        const Document* const first = open(Store::versionId(lineage, 1));
        EXPECT_EQ(bodies(first), 1);
        EXPECT_TRUE(first && EarlierVersions::isEarlierVersion(*first));
        closeAll();
        EXPECT_EQ(bodies(open(Store::versionId(lineage, 1))), 1);
        cleanUp();
    }
}

TEST_F(LastWork, IsRecoveredOnceNoListHasTheDesignAnyMore) {
    // Three ways in which a design drops out of the user's lists. An ASSERT in these functions
    // leaves only the function itself, not the test.
    const std::pair<const char*, std::function<void(const Store::Item&)>> events[] = {
        {"trashed", [&](const Store::Item& each) { ASSERT_TRUE(service.trashItem(each.id).isOk()); }},
        {"converted", [&](const Store::Item& each) { run("Store.Colleague convert \"" + each.name + '"'); }},
        {"closed", [&](const Store::Item& each) { run("Store.Colleague role \"" + each.name + "\" none"); }}};
    for (const auto& [name, happen] : events) {
        SCOPED_TRACE(name);
        const HString lineage = make(cancelled);
        store->startUploadThreads();
        happen(service.item(lineage).value());
        // Counted after the event and right before the call, so that only a copy made by
        // recoverUnlisted makes the difference of one.
        const auto copies = AutoSaveController::get()->getAllRecoverFiles().size();
        CloudService::recoverUnlisted(*store->fileById(lineage));
        EXPECT_EQ(AutoSaveController::get()->getAllRecoverFiles().size(), copies + 1);
        cleanUp();
    }
}

TEST_F(LastWork, ProtectsWhatOnlyItUses) {
    // Deletes items as the data panel does, or as a script does if byScript is set, and returns
    // the answer as text. The ids are pasted between quotes, so a caller passes two of them as
    // pin, a quote, a comma, a quote and bolt. The answer is shared with the callback, which may
    // be called after openTicket has returned.
    const auto remove = [](const HString& ids, bool byScript = false) {
        const auto answer = std::make_shared<HString>();
        CloudBrowser::Aggregator::get()->openTicket(
            "delete_items",
            "{\"" + HString(byScript ? "confirmed" : "unlessInUse") + R"(": true, "items": [")" + ids +
                "\"]}",
            [answer](auto&, const HString& data, auto...) { *answer = data; });
        // The script has begun to wait for the uploads then.
        if (byScript)
            Application::get()->tasks()->add([] { run("Store.Answers good"); }, "Uploads go on");
        Tests::waitUntil([&] { return !answer->empty(); });
        return *answer;
    };
    // Holds for the whole process, so it is switched on again at the end of the test.
    Utility::DeleteWithReference::enabled.set(false);
    Store::Folder parts;
    ASSERT_TRUE(service.createFolder(home, "Parts", parts).isOk());
    const HString pin = ToHString(design("Pin")->lineageId());
    ASSERT_TRUE(service.moveItem(pin, parts.id).isOk());
    // Keeps the rack and its use of the pin on this computer. The project can't know of this
    // reference yet, but deleting the pin still has to report it.
    store->stopUploadThreads();
    Document* const rack = newDesign(L"Rack");
    query<Comp::ComponentAssetAdapter>(rack->activeAsset()->adapter())->insert(open(pin), root(rack), {});
    activate(rack);
    run("Dashboard.SaveCmd Saved Rack");
    closeAll();
    EXPECT_THAT(remove(pin), testing::HasSubstr(R"("referenced":1)"));

    store->startUploadThreads();
    waitForUploads();
    open(pin);
    addBody(shown(), L"Second", 2);
    // Long enough that the uploads of pin and bolt are still running at both deletions. Deleting
    // the folder is turned down for that reason, while a script waits until the task in remove
    // makes the service quick again.
    run("Store.Answers slow 60000 upload");
    run("Dashboard.SaveCmd Saved");
    newDesign(L"Bolt");
    run("Dashboard.SaveCmd Saved Bolt");
    const HString bolt = ToHString(shown()->lineageId());
    closeAll();
    EXPECT_THAT(remove(parts.id), testing::HasSubstr("still being uploaded"));
    EXPECT_EQ(remove(pin + R"(", ")" + bolt, true), "{}");
    waitForUploads();
    for (const HString& id : {pin, bolt})
        EXPECT_TRUE(service.item(id)->trashed) << "the upload must not bring back what a script has deleted";
    Utility::DeleteWithReference::enabled.set(true);
}

TEST_F(LastWork, ANewComponentWhoseUploadWasCancelledIsNotDeleted) {
    Document* const rack = design("Rack");
    run("Document.NewComponentInPlace Pin");
    // Stopped before the new component is saved for the first time, so the project has no version
    // of it at all. Its absence there must not be taken for a deletion.
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    const HString pin = ToHString(Utility::getTopologicallySortedChildren(rack).at(0)->lineageId());
    cancelUploads();
    store->startUploadThreads();
    // The first round asks while the tabs are open and the second after closeAll, as the answer
    // may come from the open document or from the stored data.
    for (const bool isOpen : {true, false}) {
        EXPECT_EQ(ToHString(DesignStates::get()->ask(pin).reason()), "");
        EXPECT_EQ(ToHString(DesignStates::get()->of(pin).reason()), "");
        EXPECT_EQ(CloudService::lastSaveOf(pin).place, LastSave::notSent);
        if (isOpen)
            closeAll();
    }
}

TEST_F(LastWork, AnUploadedSceneOfAnAssemblyIsNotRenderedOnceAComponentHasChanged) {
    Document* const pin = design("Pin");
    const HString rack = ToHString(design("Rack", {pin})->lineageId());
    run("Render.uploadSPD");
    // Counts the solids in the scene of version 1 of the rack, whichever version is the newest by
    // then. While version 1 is the newest, it is expected with the pin's newest body, so the scene
    // uploaded before is out of date after the pin's save.
    const auto solids = [&] {
        BatchRender::SceneFile scene;
        EXPECT_TRUE(BatchRender::RenderService::loadScene(Store::versionId(rack, 1), scene).isOk());
        return scene.solids.size();
    };
    const auto before = solids();
    addBody(pin, L"Second", 2);
    save(pin);
    EXPECT_EQ(solids(), before + 1);
    pin->close();
    open(rack);
    run("Store.Colleague save Pin");
    EXPECT_THAT(ToHString(attempt("Render.uploadSPD").message), testing::HasSubstr("Update References"));
    run("Commands.Start XRefsBUComputeCmd");
    run("Render.uploadSPD");
    closeAll();
    // Opened by its version, the rack shows the pin it was saved with. The render page and the
    // upload command have to give the same reason for refusing it.
    open(Store::versionId(rack, 1));
    const JSONNode page;
    Commands::NimboRenderUtility::fillContext(page);
    const HString told = page["reservationRestrictions"]["cloudRenderingReservationMessage"].asHString();
    EXPECT_THAT(told, testing::HasSubstr("not the latest state")) << "the tab has the former pin";
    EXPECT_EQ(ToHString(attempt("Render.uploadSPD").message), told);
    EXPECT_EQ(solids(), before + 1);
    closeAll();
    // With a second version of the rack, version 1 becomes an earlier one and is tied to the
    // former pin, so the count falls back to the first value.
    Document* const changed = open(rack);
    addBody(changed, L"Second", 2);
    save(changed);
    EXPECT_EQ(solids(), before) << "the earlier version has the former pin";
}

TEST_F(LastWork, TheHistoryShowsNoEntryAsInUseUntilItHasArrived) {
    // The switch chooses between two forms of the page, and both have to behave alike. It outlasts
    // the test and is therefore set back afterwards.
    for (const bool isNewerForm : {true, false}) {
        Utility::isBrightwaterOptInEnabledHub.set(isNewerForm);
        Document* const made = design(isNewerForm ? "Newer" : "Older");
        run("Commands.Start ShowHistoryCmd");
        const Tests::PageDriver page(ShowHistoryController::get()->webBrowser());
        page.see(".item", "In use");
        store->stopUploadThreads();
        addBody(made, L"Second", 2);
        run("Dashboard.SaveCmd Second");
        page.see("header", "waits for its upload");
        // While the save waits, the listed versions are all older than what is open, so none may
        // be marked. Once it has arrived, the mark is on V2.
        page.expect("Boolean(find('.item', 'In use'))", "false");
        store->startUploadThreads();
        page.expect("find('.item', 'In use').querySelector('.name').textContent", "V2");
    }
    Utility::isBrightwaterOptInEnabledHub.set(true);
}

TEST_F(LastWork, AConversionWaitsForTheNewestVersionOfTheFile) {
    // Each call takes a new folder, so two files with different content can both be called
    // Wedge.obj.
    const auto write = [](const char* name, const char* content) {
        const auto file = Tests::newFolder() / name;
        EXPECT_TRUE(FileUtil::writeFile(file, HString(content)).isOk());
        return file;
    };
    Store::Version first;
    ASSERT_TRUE(service
                    .addVersion({.folderId = home,
                                 .name = "Wedge",
                                 .extension = "obj",
                                 .file = write("Wedge.obj", "nothing")},
                                first)
                    .isOk());
    // Set before the import, so that the newer file is still being uploaded when the conversion is
    // asked for. The stored first version holds only the word "nothing", from which no body can be
    // made, so success shows that the conversion waited for the triangle.
    run("Store.Answers slow 2000 upload");
    const auto request = std::make_shared<JSONNode>();
    (*request)["CyclonItemId"] = first.itemId;
    Status status;
    ASSERT_TRUE(
        store->importDocument(write("Wedge.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"), request, status));
    std::optional<Status> outcome;
    CloudService::convertToVeltra({first.itemId, home, L"Wedge"},
                                  [&](const Status& result) { outcome = result; });
    Tests::waitUntil([&] { return outcome.has_value(); });
    EXPECT_TRUE(outcome && outcome->isOk()) << ToHString(outcome->toString());
    run("Store.Answers good");
    waitForUploads();
}

}  // namespace
