/*
 * Tests copies and moves of files and folders: which files arrive, where their links lead, what
 * the user is told, and what is left after a failure or a cancel. Some tests build designs with
 * bodies and count these in the copies, others add bare files with references to the store, which
 * is enough to check the choice of files. Requests go straight to the browser through transfer(),
 * or through copyCommand() with its dialogs, whose clicks and answers have to be queued before it
 * runs. Where nothing may change, service.tree() is compared before and after.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CopyMove.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/ClicksCancel.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Commands/Documents/Copy/QTCopyDocumentDialog.h"
#include "UI/Commands/Documents/Copy/QTDrawingListDialog.h"

#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

using namespace Ks;
using CloudBrowser::Browser;
using testing::ElementsAre;
using testing::HasSubstr;
using Names = std::vector<HString>;

namespace {

class Copies : public Tests::DesignsInProject {
protected:
    HString folder(const HString& name, const HString& parent = {}) {
        Store::Folder made;
        EXPECT_TRUE(service.createFolder(parent.empty() ? home : parent, name, made).isOk());
        return made.id;
    }
    // Adds a file straight to the store, without a design being open. With the id of an existing
    // file, this makes the next version of that file.
    HString add(const HString& name, const char* extension, std::vector<Store::Reference> references = {},
                const HString& folderId = {}, const HString& id = {}) {
        return addFile({.itemId = id,
                        .folderId = folderId.empty() ? home : folderId,
                        .name = name,
                        .extension = extension,
                        .references = std::move(references)});
    }
    // Makes a list with one file. The text in more follows the id inside the object, so it has to
    // start with a comma.
    static HString request(const HString& id, const HString& more = {}) {
        return R"([{"id": ")" + id + "\"" + more + "}]";
    }
    // The request takes a description of the target folder and not its id, so the browser must be
    // able to look the folder up.
    static Status transfer(bool move, const HString& items, const HString& folderId) {
        return Browser::get()->doCopyMove(
            move, items, Browser::get()->getCachedFolderById(folderId)->mergedProjectJson().toIString());
    }
    /// Copies all files of the project's main folder, and returns the folder with the copies.
    HString copyOfAll(const HString& name) {
        // The new folder lies in the main folder itself, but the request lists files and no
        // folders, so the copy doesn't contain itself. The main folder must have at least one
        // file, since the first one brings the opening bracket of the list.
        const HString target = folder(name);
        HString items;
        for (const Store::Item& each : service.items(home))
            items += (items.empty() ? R"([{"id": ")" : R"(, {"id": ")") + each.id + "\"}";
        EXPECT_TRUE(transfer(false, items + "]", target).isOk());
        return target;
    }
    static void copyCommand(const HString& items) {
        // The command gets the files in the same form as transfer(), but finds out target and
        // options through its dialogs.
        Ku::CommandContext context(Ku::CommandContext::programCode);
        context.addArgument("datasets", ToIString(items));
        context.addArgument("source", IString(L"AppHome"));
        Ku::CommandDefinitionMgr::get()->executeCommand(L"CopyDocumentsCommand", context);
    }
    /// The texts of the error notices.
    static HString notices() {
        std::vector<Notification*> found;
        OldNotificationCenter::get()->notificationsByClientID(
            CloudService::CloudFileStore::notificationErrorClientID(), found);
        // The texts follow each other without a separator, so tests look for parts of them or for
        // the end of the last one.
        IString texts;
        for (const Notification* notice : found)
            texts += notice->subTitle();
        return ToHString(texts);
    }

    /// Opens the copy dialog with these boxes checked, and waits for its summary.
    struct Summary {
        // Version 0 stands for the newest version of the file. The boxes are clicked before the
        // wait, because the summary depends on them.
        Summary(const HString& id, bool components, bool drawings, const HString& more = {}, int version = 0)
            : dialog(
                  JSONNode(request(id, more)),
                  version ? Store::versionId(id, version) : Browser::get()->getFileById(id)->tipVersionUrn(),
                  Browser::get()->getFileById(id)) {
            if (components)
                dialog.clickCopyChildComponentCheckbox();
            if (drawings)
                dialog.clickCopyDrawingsCheckbox();
            // The button is enabled once the summary is complete. Numbers and tooltips that are
            // read earlier could be unfinished.
            Tests::waitUntil([&] { return button("okButton")->isEnabled(); });
        }
        QAbstractButton* button(const char* name) const { return dialog.findChild<QAbstractButton*>(name); }
        HString totals() const {
            QStringList texts;
            // A heading ends with its number in brackets. Of "Some text (3)", the part after the
            // first bracket is "3)", and without its last character "3". A result of "3 2 1" means
            // three files to copy, two to reuse and one that can't be copied.
            for (const char* section : {"copySummaryButton", "reuseSummaryButton", "cannotCopyButton"})
                texts << button(section)->text().section('(', 1).chopped(1);
            return texts.join(' ').toStdString();
        }
        HString tooltips() const {
            HString all;
            for (const QLabel* label : dialog.findChildren<QLabel*>())
                all += label->toolTip().toStdString();
            return all;
        }
        Ku::QTCopyDocumentDialog dialog;
    };
};

TEST_F(Copies, AreWhatTheSummarySaidAndOpenAsDesignsOfTheirOwn) {
    Document* const pin = design("Pin");
    Document* const arm = design("Arm", {pin});
    Document* const crane = design("Crane", {arm, pin});
    drawingOf(crane, "Plan");
    closeAll();
    const Store::Item original = item("Crane", home);
    // Kept for the end of the test, to see that no copy has changed the original.
    const HString originalContent = service.version(original.tipVersionId())->content;

    struct Case {
        bool components, drawings;
        Names arrive;
    };
    int number = 0;
    // The names are in the order in which names() gives them. Their number is also what the
    // summary has to announce, so with components but no drawings it is "3 0 0".
    for (const Case& one :
         {Case{false, false, {"Crane"}}, Case{true, false, {"Arm", "Crane", "Pin"}},
          Case{false, true, {"Crane", "Plan"}}, Case{true, true, {"Arm", "Crane", "Pin", "Plan"}}}) {
        SCOPED_TRACE(++number);
        const HString name = "Case " + std::to_string(number), target = folder(name);
        EXPECT_EQ(Summary(original.id, one.components, one.drawings).totals(),
                  std::to_string(one.arrive.size()) + " 0 0");
        if (one.components)
            click({L"includeExternalComponents"});
        if (one.drawings)
            click({L"includeDrawings"});
        // The target is chosen in a dialog of its own, which this button opens and SaveButton
        // closes. After that, okButton starts the copy.
        click({L"destinationButton"});
        Ku::DialogScript::get()->add(L"folderTable", ToIString(name));
        click({L"SaveButton", L"okButton"});
        copyCommand(request(original.id));
        ASSERT_EQ(names(target), one.arrive);

        // The copy opens beside its original and must not be confused with it.
        const Document* const source = open(original.id);
        const Store::Item copy = item("Crane", target);
        const Document* const opened = open(copy.id);
        ASSERT_TRUE(opened && opened != source);
        EXPECT_NE(opened->identifier(), source->identifier());
        // Copies get new part numbers unless the request includes PART_NUMBERS.
        EXPECT_NE(partNumber(copy.tipVersionId()), partNumber(original.tipVersionId()));
        for (const auto* instance : root(opened)->instances()) {
            ASSERT_TRUE(instance->targetComponent());
            const Document* const component = instance->targetComponent()->asset()->document();
            // Components that weren't copied are still shown from the main folder.
            EXPECT_EQ(service.item(ToHString(component->lineageId()))->folderId,
                      one.components ? target : home);
        }
        // The link of the copied drawing has to reach the very document that is open already,
        // which it does if both stand for the same copy.
        if (one.drawings)
            EXPECT_EQ(open(item("Plan", target).id)->linkMgr()->allLinkInfos().begin()->second->toDocument(),
                      opened);
        closeAll();
    }
    // In the same folder, the copies get other names than the originals.
    ASSERT_TRUE(transfer(false, request(original.id, R"(, "includes": ["XREFS"])"), home).isOk());
    EXPECT_EQ(root(open(item("Crane (2)", home).id))->instances().at(0)->name(), L"Arm (2):1");
    closeAll();
    EXPECT_EQ(service.item(original.id)->tipVersion, 1);
    EXPECT_EQ(service.version(original.tipVersionId())->content, originalContent);
    // The original plan is the one file that uses the original crane. The copied plans would add
    // to this number if they still led there.
    EXPECT_EQ(service.usedBy(original.id).size(), 1u);
    EXPECT_TRUE(service.check().isOk());
}

TEST_F(Copies, KeepPartNumbersOnRequestAndBringTheirConfigurations) {
    Document* const rack = design("Rack");
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    // The block is hidden in one configuration, so the two differ in what they show.
    run("Configurations.Show Empty Block off");
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString id = save(rack), target = folder("Target");
    ASSERT_TRUE(transfer(false, request(id, R"(, "includes": ["PART_NUMBERS"])"), target).isOk());
    const Store::Item copy = item("Rack", target);
    EXPECT_EQ(partNumber(copy.tipVersionId()), partNumber(service.item(id)->tipVersionId()));
    // The request names the design alone, yet both configurations have to arrive in the folder
    // that belongs to the copy.
    EXPECT_THAT(names(Store::configurationFolderId(copy.id)), ElementsAre("Empty", "Full"));

    Store::Project other;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Other", other).isOk());
    ASSERT_TRUE(transfer(true, request(id), other.rootFolderId).isOk());
    EXPECT_EQ(item("Full", Store::configurationFolderId(id)).projectId, other.id);
    // The design is open during the move, so the open document has to learn its new folder as
    // well.
    EXPECT_EQ(ToHString(rack->parentFolderUrn()), other.rootFolderId);
    EXPECT_TRUE(service.folders(other.rootFolderId).empty())
        << "the folder with the configurations must be hidden";
}

TEST_F(Copies, SayWhatIsReusedOutOfDateAndOutOfReach) {
    Store::Project library, other;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Standard Parts", library, "library").isOk());
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Other", other).isOk());
    // The id is made in advance, because the part refers to the top design before that exists.
    const HString top = Store::newLineageId();
    // The part refers back to the top design. In the copy, it must refer to the copied top design.
    const HString part = add("Part", "v3d", {{{}, top, 1}});
    // The same id again gives the part a second version. The top design is added after this but
    // refers to version 1, which is why its own first version has a component that isn't the
    // latest.
    add("Part", "v3d", {{{}, top, 1}}, {}, part);
    add("Top", "v3d",
        {{{}, part, 1},
         {{}, add("Screw", "v3d", {}, library.rootFolderId), 1},
         {{}, add("Motor", "v3d", {}, other.rootFolderId), 1}},
        {}, top);
    // This sheet shows version 1 of the top design and is out of date as soon as the next line
    // adds version 2. The angle brackets in its name have to be escaped in the tooltips.
    add("Old <sheet>", "v2d", {{{}, top, 1, "DRAWING"}});
    add("Top", "v3d", service.references(Store::versionId(top, 1)), {}, top);
    add("New sheet", "v2d", {{{}, top, 2, "DRAWING"}});
    const HString closed = folder("Closed");
    // Two more sheets show the newest version but are out of reach, one because its folder is in
    // the trash and the other because it is there itself.
    add("Secret sheet", "v2d", {{{}, top, 2, "DRAWING"}}, closed);
    ASSERT_TRUE(service.trashFolder(closed).isOk());
    ASSERT_TRUE(service.trashItem(add("Gone sheet", "v2d", {{{}, top, 2, "DRAWING"}})).isOk());

    const Summary summary(top, true, true);
    // Top, Part and New sheet are copied, while the screw from the library and the motor from the
    // other project are reused. The third number is left open here.
    EXPECT_THAT(summary.totals(), testing::StartsWith("3 2 "));
    EXPECT_THAT(summary.tooltips(), testing::Not(HasSubstr("not latest")))
        << "the newest version shows the newest part";
    EXPECT_THAT(Summary(top, true, false, {}, 1).tooltips(), HasSubstr("1 external component is not latest"));
    EXPECT_THAT(summary.tooltips(), HasSubstr("Old &lt;sheet&gt;"));
    const HString target = folder("Target");
    ASSERT_TRUE(transfer(false, request(top, R"(, "includes": ["DRAWINGS", "XREFS"])"), target).isOk());
    EXPECT_THAT(names(target), ElementsAre("New sheet", "Part", "Top"));
    EXPECT_EQ(service.references(item("Part", target).tipVersionId()).at(0).toItemId, item("Top", target).id);

    const HString historic = folder("Historic");
    // A request for version 1 takes the sheet that shows this version and leaves the newer one, so
    // the choice is the reverse of the one above.
    ASSERT_TRUE(transfer(false,
                         request(top, R"(, "includes": ["DRAWINGS"], "versionUrn": ")" +
                                          Store::versionId(top, 1) + "\""),
                         historic)
                    .isOk());
    EXPECT_THAT(names(historic), ElementsAre("Old <sheet>", "Top"));

    // With the part in the trash the components can't be copied as a whole. Their box is disabled,
    // and the top design alone is left to copy.
    ASSERT_TRUE(service.trashItem(part).isOk());
    const Summary unresolved(top, true, false);
    EXPECT_EQ(unresolved.totals(), "1 0 1");
    EXPECT_FALSE(unresolved.button("includeExternalComponents")->isEnabled());
    EXPECT_THAT(unresolved.tooltips(), HasSubstr("contains 1 unresolved components"));

    // A script doesn't see the dialog.
    run("Test.CopyUI " +
        ToHString(Strings::quote(CloudBrowser::Transcript::Object::toPath(
            Store::versionId(top, 2), CloudBrowser::Transcript::Object::version))) +
        " /includeExternalComponents /includeDrawings /okButton");
    // The notices can come after the command has returned. They take the place of the tooltips,
    // but the text that is shown while the summary is computed must not be among them.
    Tests::waitUntil([] { return !notices().empty(); });
    EXPECT_THAT(notices(), AllOf(HasSubstr("contains 1 unresolved components"),
                                 HasSubstr("Old &lt;sheet&gt;"), HasSubstr("inaccessible document"),
                                 testing::Not(HasSubstr("New sheet")), testing::Not(HasSubstr("Computing"))));
}

TEST_F(Copies, StopAtTheLimits) {
    std::vector<Store::Reference> parts;
    HString top;
    // All files are added in a single step of the store. 200 parts and 20 drawings are as many as
    // the limits allow, and with the top design itself this makes 221.
    ASSERT_TRUE(service
                    .atomically([&] {
                        for (int i = 0; i < 200; ++i)
                            parts.push_back({{}, add("Part " + std::to_string(i), "v3d"), 1});
                        top = add("Top", "v3d", parts);
                        for (int i = 0; i < 20; ++i)
                            add("Sheet " + std::to_string(i), "v2d", {{{}, top, 0, "DRAWING"}});
                        return Status();
                    })
                    .isOk());
    EXPECT_EQ(Summary(top, true, true).totals(), "221 0 0");

    // One more part and one more drawing exceed both limits. Neither group is copied then, not
    // even in part, so the summary is down to the design itself.
    parts.push_back({{}, add("One more", "v3d"), 1});
    add("Top", "v3d", parts, {}, top);
    add("One more", "v2d", {{{}, top, 0, "DRAWING"}});
    const Summary beyond(top, true, true);
    EXPECT_EQ(beyond.totals(), "1 0 0");
    EXPECT_THAT(beyond.tooltips(), HasSubstr("exceeds the maximum of 200"));
    EXPECT_THAT(beyond.tooltips(), HasSubstr("20 or fewer related drawings"));
    beyond.button("okButton")->click();
    // The 221 files from before, the additional part and drawing, and one copy make 224. Adding
    // the top design again gave it a version and no new file.
    EXPECT_EQ(service.items(home).size(), 224u) << "only the design itself must be copied";
}

TEST_F(Copies, AndMovesThatFailLeaveNothingHalfMade) {
    const HString source = folder("Source"), target = folder("Target");
    const HString first = add("First", "v3d", {}, source);
    const auto projects = service.projects(ownProject().hubId);
    // The result is used as it is, so the hub must have a project with samples.
    const HString samples = std::ranges::find_if(projects, &Store::Project::isSample)->rootFolderId;
    const HString sample = service.items(samples).at(0).id;
    const HString before = service.tree();
    // The first entry is a folder that could be copied or moved by itself. It stands before the
    // one that fails, so a request carried out entry by entry would leave traces in the tree.
    const auto both = [&](const HString& second) {
        return R"([{"id": ")" + source + R"("}, {"id": ")" + second + R"("}])";
    };

    // A sample can be copied elsewhere but not moved away, and nothing can be put into the project
    // with the samples. An id that nobody has gives another error than a missing permission.
    EXPECT_TRUE(transfer(true, both(sample), target).matchingError("NO_PERMISSION"));
    EXPECT_TRUE(transfer(false, both(Store::newLineageId()), target).matchingError("NOT_FOUND"));
    EXPECT_TRUE(transfer(false, both(sample), samples).matchingError("NO_PERMISSION"));
    run("Store.Disk full");
    EXPECT_THAT(ToHString(transfer(false, both(sample), target).toString()),
                HasSubstr("Nothing was copied."));
    run("Store.Disk good");
    run("Store.Answers failing 0 copy");
    // The third failure in a row makes the detector report an outage. The check stands before each
    // attempt, so it covers the state after none, one and two failures.
    for (int i = 0; i < 3; ++i) {
        EXPECT_FALSE(CopyJobsOutageDetector::get()->isCopyWorkerDown());
        EXPECT_TRUE(transfer(false, request(first, R"(, "includes": ["XREFS"])"), target).isError());
    }
    EXPECT_TRUE(CopyJobsOutageDetector::get()->isCopyWorkerDown());
    EXPECT_EQ(service.tree(), before);

    run("Store.Answers good");
    // A single copy that succeeds ends the outage.
    EXPECT_TRUE(transfer(false, request(first, R"(, "includes": ["XREFS"])"), target).isOk());
    EXPECT_FALSE(CopyJobsOutageDetector::get()->isCopyWorkerDown());
}

TEST_F(Copies, AndMovesThatAreCancelledDoNotWaitForTheServiceOrCountAgainstIt) {
    // Writes down how each request ended. Cancelled requests are announced through other calls
    // than finished ones, so the list also shows that no request did both.
    struct Ends : AddInFileEventSite {
        void postCopy(AddInFileEvent&) override { seen.push_back("copied"); }
        void postMove(AddInFileEvent&) override { seen.push_back("moved"); }
        void copyCanceled(AddInFileEvent&) override { seen.push_back("no copy"); }
        void moveCanceled(AddInFileEvent&) override { seen.push_back("no move"); }
        Names seen;
    } ends;
    AddInFileEventSource::get()->subscribe(&ends);
    const HString items = request(add("Top", "v3d"), R"(, "includes": ["XREFS"])"), target = folder("Target");
    const HString before = service.tree();
    // Has to exist before the first request, as nothing else in this test cancels them.
    const Tests::ClicksCancel user;
    const auto start = std::chrono::steady_clock::now();
    // The three cancelled copies are as many as the failures that report an outage in the test
    // above, so the detector would show it if they were counted.
    for (const auto& [answers, moves] :
         {std::pair("slow 30000 copy", false), std::pair("absent 0 copy", false),
          std::pair("absent 0 copy", false), std::pair("slow 30000 move", true)}) {
        run(HString("Store.Answers ") + answers);
        EXPECT_TRUE(LongWork::wasCancelled(transfer(moves, items, target))) << answers;
    }
    // Two of the answers would take 30 seconds each, so a total below 20 seconds proves that the
    // requests waited for neither.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    EXPECT_THAT(ends.seen, ElementsAre("no copy", "no copy", "no copy", "no move"));
    EXPECT_FALSE(CopyJobsOutageDetector::get()->isCopyWorkerDown());
    EXPECT_EQ(service.tree(), before);
}

TEST_F(Copies, GoWithoutRelatedDataWhileAServiceIsAway) {
    const HString top = add("Top", "v3d", {{{}, add("Part", "v3d"), 1}});
    for (const auto& [away, back] :
         {std::pair("Service.Dependent wip-dm degraded", "Service.Dependent wip-dm good"),
          std::pair("Service.Breaker VeltraDM open", "Service.Breaker VeltraDM closed")}) {
        run(away);
        // Starts as true, so that the check fails if the lambda below has not run.
        bool offered = true;
        // The command doesn't return while its dialog is open. The look at the box is therefore
        // queued before it, and runs in the event loop of the dialog.
        QTimer::singleShot(0, [&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            offered = dialog->findChild<QCheckBox*>("includeExternalComponents")->isEnabled();
            dialog->findChild<QPushButton*>("cancelButton")->click();
        });
        copyCommand(request(top));
        EXPECT_FALSE(offered) << away;
        // Restored before the next round, so that each service is away by itself.
        run(back);
    }
}

TEST_F(Copies, OfSamplesTakeTheirComponentsAfterAQuestion) {
    // The assembly is found through its drawing, whose first reference leads to it.
    const HString lamp = service.search(ownProject().hubId, "Desk Lamp Drawing").at(0).tipVersionId();
    const HString assembly = service.references(lamp).at(0).toItemId;
    copyCommand(request(assembly));
    EXPECT_TRUE(names(home).empty())
        << "a message box that was closed without a button must not count as consent";
    Ku::ScriptedAnswers::get()->add(L"Continue");
    Ku::DialogScript::get()->add(L"projectTree", ToIString(ownProject().name));
    click({L"SaveButton"});
    // The request names the assembly alone and includes nothing, yet its three components come
    // along once the question was answered with Continue.
    copyCommand(request(assembly));
    EXPECT_THAT(names(home), ElementsAre("Desk Lamp", "Lamp Arm", "Lamp Base", "Lamp Shade"));
}

TEST_F(Copies, OfASampleDrawingTakeTheDesignsThatTheQuestionNamed) {
    Ku::ScriptedAnswers::get()->add(L"Continue");
    Ku::DialogScript::get()->add(L"projectTree", ToIString(ownProject().name));
    click({L"SaveButton"});
    copyCommand(request(service.search(ownProject().hubId, "Desk Lamp Drawing").at(0).id));
    ASSERT_THAT(names(home),
                ElementsAre("Desk Lamp", "Desk Lamp Drawing", "Lamp Arm", "Lamp Base", "Lamp Shade"));
    // The copied drawing has to show the copied lamp and not the sample.
    EXPECT_EQ(service.references(item("Desk Lamp Drawing", home).tipVersionId()).at(0).toItemId,
              item("Desk Lamp", home).id);
}

TEST_F(Copies, AndMovesThatAreCancelledLeaveNothing) {
    const HString top = add("Top", "v3d", {{{}, add("Part", "v3d"), 1}}), target = folder("Target");
    const HString before = service.tree();
    QTimer user;
    // Looks every 5 milliseconds whether a progress dialog is open, and cancels it. Without a
    // dialog nothing happens until the next time, so the timer can run through both requests.
    user.callOnTimeout([] {
        if (const QWidget* const progress = QApplication::activeModalWidget())
            progress->findChild<QAbstractButton*>("cancel")->click();
    });
    user.start(5);
    for (const bool moves : {false, true}) {
        // The answer takes 3 seconds, which leaves time for the click while the service is still
        // at work.
        run(HString("Store.Answers slow 3000 ") + (moves ? "move" : "copy"));
        EXPECT_TRUE(
            transfer(moves, request(top, R"(, "includes": ["XREFS"])"), target).matchingError("CANCELLED"));
    }
    EXPECT_EQ(service.tree(), before);
}

TEST_F(Copies, AFolderThatMovesToAnotherProjectTakesAllBelowIt) {
    const HString outer = folder("Outer"), inner = folder("Inner", outer);
    // File and parent are fetched before the move on purpose: these objects exist already when the
    // folder moves, and have to report the new project afterwards.
    const auto file = Browser::get()->getFileById(add("Part", "v3d", {}, inner));
    const auto parent = file->parent();
    Store::Project other;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Other", other).isOk());
    ASSERT_TRUE(transfer(true, request(outer), other.rootFolderId).isOk());
    EXPECT_EQ(file->projectId(), other.id);
    EXPECT_EQ(parent->projectId(), other.id);
}

TEST_F(Copies, FromThePickerRedrawDrawingsThatAreOutOfDate) {
    Utility::selworthCopyDrawingsEnabled.set(true);
    Document* const block = design("Block");
    // Drawn before the tower is added, so this sheet is out of date after the next save. The
    // second drawing is made after that save and serves for comparison.
    drawingOf(block, "Sheet");
    addBody(block, L"Tower", 8);
    const HString id = save(block), target = folder("Target");
    drawingOf(block, "Current");
    Ku::DialogScript::get()->add(L"folderTable", L"Target");
    click({L"IncludeDrawingsButton", L"SaveButton"});
    CloudBrowser::Aggregator::get()->openTicket("copy_items", "{\"items\":" + request(id) + "}", {});
    // Opening the ticket doesn't tell when the copy is finished, so the test waits until the block
    // and both drawings have arrived.
    Tests::waitUntil([&] { return service.items(target).size() == 3; });
    const auto picture = [&](const HString& name) {
        const HString version = item(name, target).tipVersionId();
        // The picture is made on request and may take a while, so its file is waited for before it
        // is read.
        CloudBrowser::Aggregator::get()->openTicket("get_thumbnails", "{\"ids\":[\"" + version + "\"]}", {});
        Tests::waitUntil([&] { return !service.thumbnail(version).empty(); });
        return FileUtil::readTextFile(service.thumbnail(version));
    };
    EXPECT_TRUE(picture("Sheet") == picture("Current")) << "both show the tower";
    // The tower is 8 high and drawn at a quarter of its size, which gives 2. A sheet that was
    // copied without being drawn again would show 0.25, the height of the block alone.
    EXPECT_NEAR(frontShape(open(item("Sheet", target).id)), 2, 0.01);
}

TEST_F(Copies, OfDrawingsFollowTheCopiedComponents) {
    Document* const crane = design("Crane", {design("Arm", {design("Pin")})});
    drawingOf(crane, "Plan");
    const HString id = ToHString(crane->lineageId()), target = folder("Target");
    closeAll();
    click({L"includeExternalComponents", L"includeDrawings", L"destinationButton"});
    Ku::DialogScript::get()->add(L"folderTable", L"Target");
    click({L"SaveButton", L"okButton"});
    copyCommand(request(id));
    const Document* const plan = open(item("Plan", target).id);
    // Asks anew with each call, so the same open drawing is checked after each of the saves below.
    const auto outdated = [&] { return LinkedDesigns::outOfDateLinks(*plan, true).size(); };
    EXPECT_EQ(outdated(), 0u);
    // The copied pin gets another name, because the colleague's command goes by names and the
    // original is called Pin too. A save of the original must leave the copied drawing up to date,
    // and a save of the copy must not.
    ASSERT_TRUE(service.renameItem(item("Pin", target).id, "Bolt").isOk());
    run("Store.Colleague save Pin");
    EXPECT_EQ(outdated(), 0u);
    run("Store.Colleague save Bolt");
    EXPECT_EQ(outdated(), 1u);
}

TEST_F(Copies, OfDrawingsAndDerivedComponentsNoticeNewerComponents) {
    Document* const pin = design("Pin");
    Document* const crane = design("Crane", {pin});
    drawingOf(crane, "Plan");
    Document* const casting = newDesign(L"Casting");
    ASSERT_TRUE(LinkedDesigns::derive(*casting, ToHString(crane->lineageId())).isOk());
    save(casting, "Casting");
    // The pin changes after the drawing and the derived design were made, so both originals are
    // outdated at the time of the copy.
    addBody(pin, L"Tower", 8);
    save(pin);
    const HString whole = copyOfAll("Whole");
    const auto outdated = [&](const HString& name, const HString& folderId) {
        return LinkedDesigns::outOfDateLinks(*open(item(name, folderId).id)).size();
    };
    // The view shows the tower, 8 / 4 = 2, so the drawing was made again for the copy.
    EXPECT_NEAR(frontShape(open(item("Plan", whole).id)), 2, 0.01);
    EXPECT_EQ(outdated("Plan", whole), 0u);
    EXPECT_EQ(outdated("Casting", whole), 1u) << "a copied design has the same geometry as its original";
    ASSERT_TRUE(service.renameItem(item("Pin", whole).id, "Bolt").isOk());
    run("Store.Colleague save Bolt");
    EXPECT_EQ(outdated("Plan", whole), 1u);

    // The mast makes the original plan outdated once more, so its copy would have to be drawn
    // again. That needs the pin, which is in the trash by then. The plan still arrives, but has to
    // stay marked as outdated.
    addBody(crane, L"Mast", 9);
    save(crane);
    ASSERT_TRUE(service.trashItem(ToHString(pin->lineageId())).isOk());
    const HString incomplete = copyOfAll("Incomplete");
    EXPECT_EQ(names(incomplete), (Names{"Casting", "Crane", "Plan"}));
    EXPECT_EQ(outdated("Plan", incomplete), 1u) << "without the pin, the crane can't be drawn";
}

TEST_F(Copies, KnowWhichDerivedBodiesTheUserHasDeleted) {
    design("Rig", {design("Pin")});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rig");
    // Two bodies were derived, one from the rig and one from the pin. One of them is deleted here,
    // and the copies have to remember that when they are updated.
    holder->activeAsset()->remove(root(holder)->instances().at(0)->targetComponent()->bodies().at(1));
    save(holder, "Holder");
    const HString archive = (Tests::newFolder() / "Holder.v3z").string();
    run("KuCommands.ExportCmd " + archive);
    closeAll();
    // The holder reaches two folders in different ways, as a copy and through an archive, and has
    // to behave the same in both.
    const HString copied = copyOfAll("Copied"), uploaded = folder("Uploaded");
    run("Commands.Start UploadCommand path string::" + archive + " folder string::" + uploaded);
    waitForUploads();
    for (const HString& place : {copied, uploaded}) {
        SCOPED_TRACE(place == copied ? "copied" : "uploaded");
        // A new file of another program has another component.
        Document* const pin = open(item("Pin", place).id);
        // The component gets another identifier and its body another shape, so neither is what the
        // holder knew when the body was deleted.
        root(pin)->persistentIdentifier("translated");
        root(pin)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, 8}));
        save(pin);
        Document* const derived = open(item("Holder", place).id);
        EXPECT_FALSE(LinkedDesigns::outOfDateLinks(*derived).empty());
        // The command updates the active design, so the holder is opened after the pin.
        run("Commands.Start XRefsBUComputeCmd");
        EXPECT_TRUE(LinkedDesigns::outOfDateLinks(*derived).empty());
        // If the deletion had been lost on the way, the update would bring the second body back
        // and this would be 2.
        EXPECT_EQ(root(derived)->instances().at(0)->targetComponent()->bodies().size(), 1u);
        closeAll();
    }
}

TEST_F(Copies, ReferToNoOriginalThatWasCopiedWithThem) {
    Document* const pin = design("Pin");
    Document* const kit = design("Kit", {pin});
    run("Configurations.Add With");
    run("Configurations.Add Without");
    run("Configurations.Show Without Block off");
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString kitId = save(kit);
    const auto deriveFrom = [&](const HString& source, const HString& name) {
        Document* const derived = newDesign(ToIString(name));
        activate(derived);
        run("Document.Derive " + source);
        save(derived, name);
    };
    deriveFrom(kitId, "Casting");
    // Derived before the pin gets its tower, so this design is outdated when it is copied. Its
    // copy has to say so too, which the last line of the test checks.
    deriveFrom(ToHString(pin->lineageId()), "Outdated");
    drawingOf(kit, "Plan");
    Document* const holder = newDesign(L"Holder");
    activate(holder);
    // The kit is inserted by its own id, which leads to the configuration that is active at this
    // time. Another one is activated later, and the holder must not follow.
    run("Commands.Start VeltraImportCommand path string::" + kitId);
    const HString holderId = save(holder, "Holder");
    addBody(pin, L"Tower", 8);
    save(pin);
    activate(kit);
    run("Configurations.Activate Without");
    save(kit);
    EXPECT_EQ(root(open(holderId))->instances().at(0)->targetComponent()->asset()->document()->lineageId(),
              ToIString(item("With", Store::configurationFolderId(kitId)).id))
        << "an assembly keeps the configuration that was inserted";
    closeAll();

    const HString whole = copyOfAll("Whole"), related = folder("Related");
    ASSERT_TRUE(transfer(false, request(holderId, R"(, "includes": ["XREFS"])"), related).isOk());
    // The holder refers to one configuration, but the whole kit arrives, together with the pin in
    // it.
    EXPECT_EQ(names(related), (Names{"Holder", "Kit", "Pin"}));
    for (const HString& target : {whole, related}) {
        // The configurations of the copied kit lie in a folder of their own and have references
        // too. They are therefore searched like the other copies, and their folder counts as a
        // good place for a link.
        const HString members = Store::configurationFolderId(item("Kit", target).id);
        std::vector<Store::Item> copies = service.items(target);
        std::ranges::copy(service.items(members), std::back_inserter(copies));
        for (const Store::Item& copy : copies) {
            for (const Store::Reference& reference : service.references(copy.tipVersionId())) {
                const HString place = service.item(reference.toItemId)->folderId;
                EXPECT_TRUE(place == target || place == members) << copy.name << " > " << reference.name;
            }
        }
    }
    EXPECT_EQ(LinkedDesigns::outOfDateLinks(*open(item("Outdated", whole).id)).size(), 1u);
}

TEST_F(Copies, ShowAllComponentsAfterALinkWasLedToAnotherDesign) {
    Document* const pin = design("Pin");
    Document* const bolt = design("Bolt");
    Document* const rig = design("Rig", {pin, bolt});
    LinkMgr& links = *rig->linkMgr();
    // As after Save As of the first component, and another insertion of the original.
    links.updateLinkName(links.linkInfo(pin->lineageId()), pin->lineageId() + L"+");
    // The link to the pin has to give up its name first, because the link to the bolt takes it
    // over here.
    links.updateLinkName(links.linkInfo(bolt->lineageId()), pin->lineageId());
    addBody(rig, L"Rib", 2);
    const HString id = save(rig);
    closeAll();
    const HString target = folder("Copy");
    ASSERT_TRUE(transfer(false, request(id, R"(, "includes": ["XREFS"])"), target).isOk());
    // The order of the references doesn't matter, so they are collected in a set. It has to hold
    // the two copies and nothing else, so a component that was lost shows up just like a link to
    // an original.
    std::set<HString> shown;
    for (const Store::Reference& reference : service.references(item("Rig", target).tipVersionId()))
        shown.insert(reference.toItemId);
    EXPECT_EQ(shown, (std::set{item("Pin", target).id, item("Bolt", target).id}));
}

TEST_F(Copies, FollowCopiedComponentsThoughAnEarlierVersionWasChosen) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    addBody(pin, L"Tower", 8);
    save(pin);
    const auto link = root(rig)->instances().front()->linkInfo();
    // The pin has two versions by now, with one and with two bodies, and the rig is set back to
    // the first.
    ASSERT_TRUE(EarlierVersions::show(*rig, *link, Store::versionId(ToHString(pin->lineageId()), 1)).isOk());
    const HString id = save(rig), target = folder("Copy");
    closeAll();
    ASSERT_TRUE(transfer(false, request(id, R"(, "includes": ["XREFS"])"), target).isOk());
    const auto bodiesOfComponent = [&] {
        const Document* const copy = open(item("Rig", target).id);
        return root(root(copy)->instances().front()->linkInfo()->toDocument())->bodies().size();
    };
    EXPECT_EQ(bodiesOfComponent(), 1u);
    closeAll();
    Document* const copiedPin = open(item("Pin", target).id);
    addBody(copiedPin, L"Mast", 9);
    save(copiedPin);
    closeAll();
    // The copied pin started with the one body of the chosen version, and the mast makes two. A
    // count of 1 would mean that the copied rig is still tied to an earlier version.
    EXPECT_EQ(bodiesOfComponent(), 2u);
}

TEST_F(Copies, ShowAComponentInAllItsVersionsAndNoOriginal) {
    Document* const bolt = design("Bolt");
    Document* const pin = design("Pin", {bolt});
    Document* const arm = design("Arm", {pin});
    // The bolt is saved before the pin, so version 2 of the pin comes with the newer bolt, while
    // version 1 keeps the older one.
    for (Document* const changed : {bolt, pin}) {
        addBody(changed, L"Tower", 8);
        save(changed);
    }
    Document* const rig = design("Rig", {arm, pin});
    // Instance 0 is the arm, which goes on showing the newest pin. The pin that was inserted
    // directly is set back to version 1, so the rig shows two versions of one design.
    const auto link = root(rig)->instances().at(1)->linkInfo();
    ASSERT_TRUE(EarlierVersions::show(*rig, *link, Store::versionId(ToHString(pin->lineageId()), 1)).isOk());
    const HString id = save(rig), target = folder("Related");
    // Writes how many bodies each component has, at all levels.
    std::set<HString> places;
    // The function calls itself for the components, which a plain lambda can't do by its own name.
    // On the way it collects the folders of the designs it meets.
    const std::function<HString(const Document*)> shown = [&](const Document* design) {
        places.insert(service.item(ToHString(design->lineageId()))->folderId);
        HString all = std::to_string(root(design)->bodies().size());
        for (const auto* instance : root(design)->instances())
            all += "(" + shown(instance->linkInfo()->toDocument()) + ")";
        return all;
    };
    const HString expected = shown(rig);
    // The rig has one body. The arm has one and contains the newest pin and bolt with two each.
    // The pin that was set back has one, and so has the bolt in it.
    EXPECT_EQ(expected, "1(1(2(2)))(1(1))");
    closeAll();
    // The pin is shown in two versions but is one file, so four are copied: rig, arm, pin and
    // bolt.
    EXPECT_EQ(Summary(id, true, false).totals(), "4 0 0");
    ASSERT_TRUE(transfer(false, request(id, R"(, "includes": ["XREFS"])"), target).isOk());
    // The list is built before the first round, so both copies exist when the checks begin.
    for (const HString& copies : {target, copyOfAll("Whole")}) {
        closeAll();
        places.clear();
        EXPECT_EQ(shown(open(item("Rig", copies).id)), expected);
        EXPECT_EQ(places, std::set{copies});
        // Both versions that the rig shows have to arrive as versions of the same file, not as two
        // files.
        EXPECT_EQ(item("Pin", copies).tipVersion, 2);
        // The copy of the chosen version also shows the components of that time by itself.
        closeAll();
        EXPECT_EQ(shown(open(Store::versionId(item("Pin", copies).id, 1))), "1(1)");
        closeAll();
        EXPECT_EQ(shown(open(Store::versionId(item("Rig", copies).id, 1))), expected)
            << "the history must have the same components";
    }
    EXPECT_TRUE(service.check().isOk());
}

TEST_F(Copies, FollowNewerComponentsByThemselvesThoughAnEarlierAssemblyShowsOlderOnes) {
    Document* const bolt = design("Bolt");
    Document* const frame = design("Frame", {design("Axle", {bolt})});
    for (Document* const changed : {bolt, frame}) {
        addBody(changed, L"Tower", 8);
        save(changed);
    }
    Document* const cart = design("Cart", {frame, bolt});
    const auto link = cart->linkMgr()->linkTo(frame->lineageId());
    ASSERT_TRUE(
        EarlierVersions::show(*cart, *link, Store::versionId(ToHString(frame->lineageId()), 1)).isOk());
    const HString id = save(cart), target = folder("Copy");
    closeAll();
    ASSERT_TRUE(transfer(false, request(id, R"(, "includes": ["XREFS"])"), target).isOk());
    // The cart has one body, the earlier frame three together with its axle and bolt, and the
    // newer bolt two, which makes 6. The frame by itself is that earlier one with three. The axle
    // by itself has one body and shows the newer bolt with two, so it comes to 3 as well.
    for (const auto& [name, bodies] : {std::pair("Cart", 6u), {"Frame", 3u}, {"Axle", 3u}}) {
        EXPECT_EQ(visibleBodies(open(item(name, target).id)->activeAsset()).size(), bodies) << name;
        closeAll();
    }
}

TEST_F(Copies, KeepTheComponentsOfEarlierVersionsWhenTheseAreChangedLater) {
    Document* const frame = design("Frame", {design("Axle", {design("Bolt")})});
    addBody(frame, L"Tower", 8);
    save(frame);
    // The truck shows the newest frame and the cart is set back to the first, so the copy needs
    // both versions of the frame.
    Document* const cart = design("Cart", {design("Truck", {frame}), frame});
    const HString first = Store::versionId(ToHString(frame->lineageId()), 1);
    ASSERT_TRUE(EarlierVersions::show(*cart, *cart->linkMgr()->linkTo(frame->lineageId()), first).isOk());
    const HString id = save(cart), target = folder("Copy");
    closeAll();
    ASSERT_TRUE(transfer(false, request(id, R"(, "includes": ["XREFS"])"), target).isOk());
    Document* const bolt = open(item("Bolt", target).id);
    addBody(bolt, L"Nut", 2);
    save(bolt);
    closeAll();
    const Document* const copy = open(Store::versionId(item("Frame", target).id, 1));
    // Frame, axle and bolt had one body each at the time of this version. With the nut from the
    // newer bolt it would be 4.
    EXPECT_EQ(visibleBodies(copy->activeAsset()).size(), 3u);
}

TEST_F(Copies, ShowAConfigurationInAllItsVersionsAlsoWhenTheyAreCopiedAgain) {
    Document* const kit = design("Kit");
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    run("Configurations.Show Empty Block off");
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString kitId = save(kit);
    const HString full = item("Full", Store::configurationFolderId(kitId)).id;
    const auto holderOf = [&](const HString& name) {
        Document* const holder = newDesign(ToIString(name));
        activate(holder);
        run("Commands.Start VeltraImportCommand path string::" + full);
        return holder;
    };
    Document* const former = holderOf("Former");
    save(former, "Former");
    addBody(kit, L"Tower", 8);
    save(kit);
    const auto link = root(former)->instances().front()->linkInfo();
    // Version 2 is the first save with configurations and has one body, while the tower came with
    // version 3. This holder stays at the former, and the one made next shows the latter.
    ASSERT_TRUE(EarlierVersions::show(*former, *link, Store::versionId(full, 2)).isOk());
    save(former);
    save(holderOf("Present"), "Present");
    closeAll();
    const auto bodies = [&](const HString& holder, const HString& place) {
        closeAll();
        const Document* const shown = open(item(holder, place).id);
        return root(root(shown)->instances().front()->linkInfo()->toDocument())->bodies().size();
    };
    HString source = home;
    for (const char* name : {"Copy", "Copy of the copy"}) {
        const HString target = folder(name);
        const HString ids = request(item("Former", source).id), more = request(item("Present", source).id),
                      kits = request(item("Kit", source).id);
        // Joins three lists with one file each into a single list: the first loses its closing
        // bracket, the second both and the third its opening one.
        HString all =
            ids.substr(0, ids.size() - 1) + ", " + more.substr(1, more.size() - 2) + ", " + kits.substr(1);
        ASSERT_TRUE(transfer(false, all, target).isOk());
        EXPECT_EQ(bodies("Former", target), 1u) << name;
        EXPECT_EQ(bodies("Present", target), 2u) << name;
        const HString copied = item("Kit", target).id;
        // The holders show two versions, so the copied kit has two, numbered from 1 again. Each of
        // them has both configurations, and these have to carry the same number as the version of
        // the kit they belong to.
        for (int number : {1, 2}) {
            const auto members = Store::configurationsIn(Store::versionId(copied, number));
            EXPECT_EQ(members.size(), 2u);
            for (const auto& [row, member] : members)
                EXPECT_EQ(member.number, number) << name;
        }
        closeAll();
        // The next round starts from copies, whose version numbers already differ from those of
        // the first designs.
        source = target;
    }
}

TEST_F(Copies, OfAFolderNameTheDesignsOutsideThatTheyStillUse) {
    const HString source = folder("Source"), target = folder("Target");
    Document* const pin = design("Pin");
    Document* const bolt = design("Bolt");
    Document* const rig = design("Rig", {pin, bolt});
    // The pin stays behind in the main folder, so the rig uses one design inside the source folder
    // and one outside it.
    for (const Document* const moved : {bolt, rig})
        ASSERT_TRUE(transfer(true, request(ToHString(moved->lineageId())), source).isOk());
    closeAll();
    ASSERT_TRUE(transfer(false, request(source), target).isOk());
    std::vector<NotificationInfo> told;
    Tests::waitUntil([&] {
        told = NotificationStore::get()->getNotifications();
        // Other notifications can arrive as well. They are dropped first, and the wait ends when
        // one about the copy is left.
        return std::erase_if(told, [](const auto& each) { return each.heading != L"Copied"; }), !told.empty();
    });
    ASSERT_FALSE(told.empty());
    // The pin has to be the one name in the list. The bolt was copied along with the rig and must
    // not be mentioned.
    EXPECT_THAT(ToHString(told[0].message), testing::EndsWith("not copied with them: Pin"));
    EXPECT_EQ(told[0].type, NotificationInfo::primary) << "it is no error";
}

TEST_F(Copies, OfAFolderLeaveOutTheClosedOnesInsideAndNameThem) {
    const HString source = folder("Source"), target = folder("Target"), closed = folder("Wages", source);
    add("Plan", "txt", {}, source);
    add("List", "txt", {}, closed);
    // The command names a file, and the folder around it is closed from then on.
    run("Store.Colleague folderRole List none");
    // A closed folder that is asked for by itself is an error. Inside another folder it is left
    // out, and the rest is copied nevertheless.
    EXPECT_TRUE(transfer(false, request(closed), target).isError());
    ASSERT_TRUE(transfer(false, request(source), target).isOk());
    const auto copied = service.folders(target);
    ASSERT_EQ(copied.size(), 1u);
    EXPECT_EQ(service.items(copied[0].id).size(), 1u);
    EXPECT_TRUE(service.folders(copied[0].id).empty());
    // The copy itself reports success, so the notice is the one sign that something is missing. It
    // can come later and is waited for.
    Tests::waitUntil([] { return HString(notices()).ends_with("no access to them: Wages"); });
}

TEST_F(Copies, OfAnEarlierVersionHaveDrawingsThatAreUpToDate) {
    Document* const pin = design("Pin");
    Document* const crane = design("Crane", {pin});
    drawingOf(crane, "Plan");
    // Both designs get a tower after the plan was drawn, so their newest state would be 8 / 4 = 2
    // high in the view. Version 1 has just the blocks, with 0.25, and this is what the copied plan
    // has to show.
    for (Document* const changed : {pin, crane}) {
        addBody(changed, L"Tower", 8);
        save(changed);
    }
    const HString id = ToHString(crane->lineageId());
    for (const char* const includes : {R"("DRAWINGS")", R"("DRAWINGS", "XREFS")"}) {
        const HString target = folder(std::to_string(service.folders(home).size()));
        // The text ends inside the quotes around the version, so the closing one is added after
        // the id below.
        const HString more = HString(R"(, "includes": [)") + includes + R"(], "versionUrn": ")";
        ASSERT_TRUE(transfer(false, request(id, more + Store::versionId(id, 1) + '"'), target).isOk());
        const Document* const plan = open(item("Plan", target).id);
        EXPECT_NEAR(frontShape(plan), 0.25, 0.01);
        // Without XREFS the copied crane still contains the original pin, which has a newer
        // version by now. Even then the plan must not count as outdated.
        EXPECT_TRUE(LinkedDesigns::outOfDateLinks(*plan).empty()) << includes;
    }
}

TEST_F(Copies, HaveTheLastSaveOrSayThatItIsMissing) {
    Document* const block = design("Block");
    const HString id = ToHString(block->lineageId()), target = folder("Target");
    const auto saveSlowly = [&](int milliseconds) {
        // The delay has to be set before the save, which returns while the upload is still under
        // way.
        ASSERT_TRUE(service.answers("slow", milliseconds, "upload").isOk());
        addBody(block, L"Tower", 8);
        run("Dashboard.SaveCmd Saved");
    };
    const auto bodiesOf = [&](const HString& copy) {
        return root(open(item(copy, target).id))->bodies().size();
    };
    saveSlowly(500);
    click({L"destinationButton"});
    Ku::DialogScript::get()->add(L"folderTable", L"Target");
    click({L"SaveButton", L"okButton"});
    copyCommand(request(id));
    // Block and tower are two bodies, so the copy has waited for the half second that the upload
    // took. Without the wait it would have one.
    EXPECT_EQ(bodiesOf("Block"), 2u);

    activate(block);
    // Without these threads the next save can't reach the service, however long the copy waits for
    // it.
    CloudService::CloudFileStore::get()->stopUploadThreads();
    saveSlowly(0);
    EXPECT_EQ(notices(), "");
    // The copy succeeds with what the service has, and the notice names the design whose last save
    // is missing from it.
    EXPECT_TRUE(transfer(false, request(id), target).isOk());
    Tests::waitUntil([&] { return !notices().empty(); });
    EXPECT_THAT(notices(), testing::EndsWith(": Block"));
    // The save from above is still waiting for these threads, so they are started again before the
    // test ends.
    CloudService::CloudFileStore::get()->startUploadThreads();
}

TEST_F(Copies, OfAnEarlierVersionDontWaitForTheNewest) {
    Document* const block = design("Block");
    const HString target = folder("Target");
    using CloudBrowser::Transcript::Object;
    // Taken while the first version is still the newest one.
    const IString first = Object::toPath(ToHString(block->url()), Object::version);
    addBody(block, L"Tower", 8);
    save(block);
    ASSERT_TRUE(service.answers("slow", 500, "upload").isOk());
    addBody(block, L"Mast", 9);
    run("Dashboard.SaveCmd Saved");
    // Sets the target folder for the copy that the next command makes.
    run("Transcripting.CopyTo " + ToHString(Strings::quote(Object::toPath(target, Object::folder))));
    run("Test.CopyUI " + ToHString(Strings::quote(first)) + " /okButton");
    // One body means version 1, as the tower and the mast came with later saves.
    EXPECT_EQ(root(open(item("Block", target).id))->bodies().size(), 1u);
    // The mast may still be on its way, and its upload has to finish before the test ends.
    waitForUploads();
}

TEST_F(Copies, BringADrawingWhoseFirstSaveIsOnItsWay) {
    Document* const block = design("Block");
    const HString target = folder("Target");
    using CloudBrowser::Transcript::Object;
    // Turns an id into an argument for the commands: a path that also says what kind of object it
    // is, in quotes.
    const auto quoted = [](const HString& id, auto type) {
        return ToHString(Strings::quote(Object::toPath(id, type)));
    };
    activate(block);
    run("KuCommands.NewDrawingFromDesignCmd");
    ASSERT_TRUE(service.answers("slow", 500, "upload").isOk());
    // This is the first save of the drawing, so the service may not know it yet when the copy
    // looks for drawings of the block.
    run("Dashboard.SaveCmd Saved Plan");
    run("Transcripting.CopyTo " + quoted(target, Object::folder));
    run("Test.CopyUI " + quoted(ToHString(block->url()), Object::version) + " /includeDrawings /okButton");
    EXPECT_THAT(names(target), ElementsAre("Block", "Plan"));
}

TEST_F(Copies, AskAboutDrawingsBeforeThePickerWithoutTheCopyDialog) {
    // With this switched off, the command asks about the drawings in a simple dialog with three
    // buttons instead of opening the copy dialog.
    Utility::CopyWithExternalComponentsEnabled.set(false);
    const HString top = add("Top", "v3d");
    add("Sheet", "v2d", {{{}, top, 1, "DRAWING"}});
    const auto script = Tests::newFolder() / "copies.txt";
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    // The number says how many files arrive: none, the design alone, or the design with its sheet.
    const std::pair<const wchar_t*, std::size_t> cases[] = {
        {L"cancelButton", 0}, {L"skipDrawingsButton", 1}, {L"includeDrawingsButton", 2}};
    for (const auto& [button, arrive] : cases) {
        // The copies land beside the originals and stay there for the next case, so the test
        // compares with the number from before.
        const std::size_t before = names(home).size();
        click({button});
        // The picker doesn't open after Cancel, so no click is queued for it in that case.
        if (arrive)
            click({L"SaveButton"});
        copyCommand(request(top));
        EXPECT_EQ(names(home).size() - before, arrive) << ToHString(button);
    }
    TranscriptMgr::get()->endRecording();
    // A cancelled copy has no target, so its line stands alone. For the other two the target is
    // written first, because the command that follows makes use of it when the script is run.
    EXPECT_THAT(*FileUtil::readTextFile(script),
                testing::MatchesRegex("Test.CopyUI [^\n]* /cancelButton\n"
                                      "Transcripting.CopyTo [^\n]*\nTest.CopyUI [^\n]* /skipDrawingsButton\n"
                                      "Transcripting.CopyTo [^\n]*\nTest.CopyUI [^\n]* "
                                      "/includeDrawingsButton\n"));
    // The second version of the design leaves the sheet behind at version 1.
    add("Top", "v3d", {}, {}, top);
    CloudBrowser::CopySummary summary(Store::versionId(top, 2));
    summary.generateDrawingCopySummaryData();
    EXPECT_FALSE(Ku::QTDrawingListDialog(summary, false, L"Top").findChild<QWidget*>("includeDrawingsButton"))
        << "the only drawing is out of date, so it can't be included";
}

}  // namespace
