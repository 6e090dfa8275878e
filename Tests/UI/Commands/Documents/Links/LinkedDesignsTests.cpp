/*
 * Exercises designs that refer to other designs, as inserted components, derived parts, drawings
 * or configurations, while they are saved, updated, moved, deleted, restored and undone. The tests
 * build small designs with the helpers of the fixture, mostly drive the program with text
 * commands, and then compare open documents, notices and the versions that the service has stored.
 * Answers to questions and clicks in dialogs are queued before the command that needs them, so
 * their order belongs to the test. Uploads, notices and pictures arrive later than the command
 * that causes them, which is why many checks first wait. The stored versions are numbered from 1,
 * and many expected values follow from which of them a design shows.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/NewerWork.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"

#include <QtCore/QTimer>
#include <QtWidgets/QApplication>

using namespace Ks;
using Ku::Commands::Utils::DocumentUtils;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Adds the steps that many of these tests share to the fixture with the project. The helpers
// notice, saveAs, insert and editInside are static, so that lambdas without a capture and local
// structs can call them; conditions for waitUntil such as the one for conversionWarning rely on
// this.
class LinkedDesignsTest : public Tests::DesignsInProject {
protected:
    // Returns a copy of the first notice whose id begins with the given text, or nothing. The copy
    // stays readable when the notice later goes away. Since a test that dereferences an empty
    // result would have undefined behaviour, callers either assert it first or use value_or with
    // an empty notice.
    static std::optional<NotificationInfo> notice(std::wstring_view idStart) {
        Application::get()->runPending();  // notices follow changes a moment later
        for (const NotificationInfo& each : NotificationStore::get()->getNotifications()) {
            if (each.id.starts_with(idStart))
                return each;
        }
        return {};
    }
    // Runs Save As on the active design, so callers make the design that they mean the active one
    // first. The name and the button are queued before the command starts, since the dialog is
    // answered while the command runs. Drawings are copied later than the design itself; tests
    // that need them wait for DocumentSaveAsMgr as well.
    static void saveAs(const wchar_t* name) {
        Ku::DialogScript::get()->add(L"editName", name);
        click({L"SaveButton"});
        run("Commands.Start CyclonSaveAsCommand");
        waitForUploads();
    }
    // Inserts through the adapter and not through a command, so it depends neither on the active
    // design nor on a project. The component comes first and the assembly second. Nothing is saved
    // here; a caller that needs the reference in the project has to save the assembly.
    static void insert(Document* component, const Document* into) {
        query<Comp::ComponentAssetAdapter>(into->activeAsset()->adapter())->insert(component, root(into), {});
    }
    /// Changes a component in place and returns its design. The numbers are the positions of the instances
    /// that lead to it, the outermost first.
    static Document* editInside(Document* design, const std::vector<int>& way) {
        ObjectPath path;
        const Comp::Component* inside = root(design);
        // The path and the component advance together: the path gets one more instance, and the
        // next number counts inside the component that this instance shows. With {0, 0} in a
        // Holder with a Hinge with a Pin, the path is the Hinge and then the Pin, and the Pin's
        // design is returned.
        for (const int number : way) {
            Comp::ComponentInstance* const instance = inside->instances().at(std::size_t(number));
            // An empty path has no last instance to go on from, so the outermost instance starts a
            // new path and the deeper ones become children of it.
            path = path.entities().empty() ? ObjectPath(instance) : path.child(instance);
            inside = instance->targetComponent();
        }
        Status status;
        EIPMgr::get()->startEditInPlace(design, path, status);
        // An ASSERT can't be used here, since it returns without a value and this function has to
        // return a design. After a failure the function therefore goes on.
        EXPECT_TRUE(status.isOk());
        // The changed design is the one that owns the innermost component, not the one whose
        // window shows it. Its owner is looked up through the asset, and it keeps its unsaved body
        // after the session has ended.
        Document* const edited = inside->asset()->document();
        addBody(edited, L"Rod", 2);
        EIPMgr::get()->endEditInPlace(design);
        return edited;
    }
    // Gives the design a table with the rows Full and Empty, where Empty hides the body Block, so
    // the design must already have a body of that name. Nothing is saved. If the design was stored
    // as a standard design before, its next save asks whether to convert it, and the caller has to
    // queue OK first; a design that was never saved isn't converted.
    void configure(Document* design) {
        activate(design);
        run("Configurations.Add Full");
        run("Configurations.Add Empty");
        run("Configurations.Show Empty Block off");
    }
};

// The assembly is written to a file of this computer while its component lives in the project. The
// file therefore can't be opened where the project isn't reachable, and the save has to say so and
// name the component.
TEST_F(LinkedDesignsTest, AFileOfThisComputerGetsItsComponentsFromTheirProject) {
    const auto file = Tests::newFolder() / "Holder.v3d";
    design("Holder", {design("Pin")});
    run("Document.Save " + file.string());
    const auto notices = NotificationStore::get()->getNotifications();
    const auto notice = std::ranges::find(notices, L"savedWithoutComponents", &NotificationInfo::id);
    ASSERT_NE(notice, notices.end()) << "elsewhere, the file can't be opened";
    EXPECT_THAT(ToHString(notice->message), testing::HasSubstr("Pin"));
    closeAll();
    // With the designs closed and the cache cleared, no copy of the pin is at hand, so the opened
    // file can show its component only if it is fetched from the project again.
    Tests::clearCache();
    run("KuCommands.OpenDocCmd " + file.string());
    ASSERT_TRUE(shown());
    EXPECT_TRUE(root(shown())->instances().at(0)->targetComponent());
}

// The pin has three versions here: 1 with one body, 2 with two, and 3, which repeats 1. The number
// of bodies therefore tells which version a file shows: two for the one that this computer has
// saved last, one for the newest in the project.
TEST_F(LinkedDesignsTest, AFileOfThisComputerShowsTheNewestVersionsOfItsComponents) {
    const auto file = Tests::newFolder() / "Holder.v3d", above = Tests::newFolder() / "Above.v3d";
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    design("Holder", {pin});
    run("Document.Save " + file.string());
    newDesign(L"Above");
    // Makes a file that contains the other file, so that the pin lies two levels deep in Above and
    // one level deep in Holder.
    run("Commands.Start VeltraImportCommand path string::" + file.string());
    run("Document.Save " + above.string());
    addBody(pin, L"Rod", 2);
    save(pin);
    closeAll();
    // Stores the content of version 1 again as version 3, directly at the service and past the
    // program. The program has saved version 2 itself, so it has that one at hand but must ask to
    // learn of version 3.
    Store::NewVersion older;
    older.itemId = id;
    older.file = service.content(Store::versionId(id, 1));
    Store::Version stored;
    ASSERT_TRUE(service.addVersion(older, stored).isOk());

    // Follows the first instance down to a component without instances. This works for both files,
    // whether the pin is one or two levels below the root.
    const auto bodiesOfPart = [] {
        const Comp::Component* part = root(shown());
        while (!part->instances().empty())
            part = part->instances().at(0)->targetComponent();
        return part->bodies().size();
    };
    // The order of the cases matters. The first one has to run before the program has been online
    // again and could have fetched version 3, and the last one runs without a command of its own
    // because the case before it has left the program online.
    const struct {
        const char *name, *before;
        std::filesystem::path opened;
        std::size_t bodies;
    } cases[] = {{"offline", "KuCommands.WorkOffline 1", file, 2},
                 {"online again, inside another file", "KuCommands.WorkOffline 0", above, 1},
                 {"by itself", "", file, 1}};
    for (const auto& [name, before, opened, bodies] : cases) {
        SCOPED_TRACE(name);
        if (*before)
            run(before);
        Ku::ScriptedAnswers::get()->add(L"Open");
        run("KuCommands.OpenDocCmd " + opened.string());
        EXPECT_EQ(bodiesOfPart(), bodies);
        closeAll();
    }

    // Another open design still shows the version before.
    ASSERT_TRUE(open(item("Holder", home).id));
    // Version 4 repeats version 2 and so has two bodies. The design from the project, which is
    // still open, shows version 3 with one body; opening the file must bring the pin to two bodies
    // in spite of that. The change arrives later, hence the wait.
    older.file = service.content(Store::versionId(id, 2));
    ASSERT_TRUE(service.addVersion(older, stored).isOk());
    run("KuCommands.OpenDocCmd " + file.string());
    Tests::waitUntil([&] { return bodiesOfPart() == 2; });
    EXPECT_EQ(bodiesOfPart(), 2u);
}

// A file looks for its component in the project first and takes a copy from its own folder only if
// the project can't be reached. The three passes are online, offline and online again; the last
// one shows that the copy isn't kept once the project is back.
TEST_F(LinkedDesignsTest, AFileSaysThatItShowsCopiesOfComponentsThatCantBeHad) {
    const auto folder = Tests::newFolder();
    const HString file = (folder / "Holder.v3d").string(), copy = (folder / "Pin.v3d").string();
    Document* const pin = design("Pin");
    design("Holder", {pin});
    run("Document.Save " + file);
    Status status;
    // The copy lies in the folder of the assembly under the name of the component, which is where
    // the program finds it while it is offline.
    ASSERT_TRUE(pin->saveCopyAs(ToIString(copy), status));
    for (const bool isReachable : {true, false, true}) {
        SCOPED_TRACE(isReachable);
        closeAll();
        // Without an empty cache, the offline pass would find the version from the project on this
        // computer and would never need the copy.
        Tests::clearCache();
        run(isReachable ? "KuCommands.WorkOffline 0" : "KuCommands.WorkOffline 1");
        run("KuCommands.OpenDocCmd " + file);
        const Document* const shownPin =
            root(shown())->instances().at(0)->targetComponent()->asset()->document();
        // Both sides are compared as truth values: the shown pin has the path of the copy exactly
        // when the project is out of reach. The notice below has to agree with it.
        EXPECT_EQ(ToHString(shownPin->path()) == copy, !isReachable);
        const auto told = notice(L"copiesOfComponents");
        ASSERT_EQ(!told, isReachable);
        if (told)
            EXPECT_THAT(ToHString(told->message), HasSubstr(copy));
        // The copy is still the same design, so it must not be reported as another design that has
        // taken the component's place.
        EXPECT_FALSE(notice(L"otherDesigns"));
    }
}

// The rig refers to parts/Pin.v3d, and a copy of the pin lies beside the rig. The test moves the
// whole folder first, which keeps the component in its place relative to the rig, and then renames
// the folder parts, which leaves only the copy to be found.
TEST_F(LinkedDesignsTest, AFileSaysThatItShowsACopyBesideItWhileTheFolderOfItsComponentIsMissing) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder();
    fs::create_directories(folder / "rig/parts");
    const fs::path rig = folder / "rig/Rig.v3d", pin = folder / "rig/parts/Pin.v3d";
    newDesign(L"Pin");
    run("Document.Save " + pin.string());
    // The copy has to exist before the component's folder goes away. As long as parts/Pin.v3d can
    // be found, the copy must not be used.
    fs::copy_file(pin, folder / "rig/Pin.v3d");
    newDesign(L"Rig");
    run("Document.Save " + rig.string());
    run("Commands.Start VeltraImportCommand path string::" + pin.string());
    run("Document.Save");
    closeAll();
    fs::rename(folder / "rig", folder / "moved");
    run("Document.Open " + (folder / "moved/Rig.v3d").string());
    EXPECT_FALSE(notice(L"foundComponents")) << "the component has moved with the assembly";
    closeAll();
    // Now neither the former place nor the place relative to the moved assembly has the pin, so
    // the file beside the rig is shown. Since this is a guess by name, the notice has to give the
    // path that was taken.
    fs::rename(folder / "moved/parts", folder / "moved/away");
    run("Document.Open " + (folder / "moved/Rig.v3d").string());
    const auto told = notice(L"foundComponents");
    ASSERT_TRUE(told);
    EXPECT_THAT(ToHString(told->message), HasSubstr((folder / "moved/Pin.v3d").string()));

    run("Document.SaveAs " + (folder / "moved/Frame.v3d").string());
    // The notice must name the assembly by its present name after Save As. The value_or makes a
    // missing notice a failed comparison of an empty message rather than a read from an empty
    // optional.
    EXPECT_THAT(ToHString(notice(L"foundComponents").value_or(NotificationInfo()).message),
                HasSubstr("<b>Frame</b>"));
    // Save As and Replace works on the selected instance. It gives the rig a component of its own,
    // so the notice about the found file has lost its reason and must go.
    run("Selections.Set " + ObjectPath(root(shown())->instances().at(0)).toString());
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    run("Document.Save");
    EXPECT_FALSE(notice(L"foundComponents")) << "it shows another component now";
}

// Two separately made designs are saved as pin.v3d and other.v3d, and then the second file is put
// in the place of the first. The path still leads to a file, so only the identity of the design
// inside shows that it isn't the component that was inserted.
TEST_F(LinkedDesignsTest, AFileSaysThatAnotherDesignHasTakenThePlaceOfItsComponent) {
    const auto folder = Tests::newFolder();
    const auto file = [&](const char* name) { return (folder / name).string(); };
    for (const char* const name : {"pin.v3d", "other.v3d"}) {
        newDesign(L"Part");
        run("Document.Save " + file(name));
    }
    newDesign(L"Rig");
    run("Commands.Start VeltraImportCommand path string::" + file("pin.v3d"));
    run("Document.Save " + file("rig.v3d"));
    newDesign(L"Hall");
    run("Commands.Start VeltraImportCommand path string::" + file("rig.v3d"));
    run("Document.Save " + file("hall.v3d"));
    closeAll();
    run("Document.Open " + file("rig.v3d"));
    EXPECT_FALSE(notice(L"otherDesigns"));
    closeAll();
    // The rename replaces the existing pin.v3d, so from here on the name leads to the other
    // design.
    std::filesystem::rename(file("other.v3d"), file("pin.v3d"));
    // The hall comes first because saving it leaves the rig's file as it was, so the notice stays
    // and the rig still has something to report in the second pass. Saving the rig accepts the
    // design that is there now, and its notice goes.
    for (const char* const assembly : {"hall.v3d", "rig.v3d"}) {
        run("Document.Open " + file(assembly));
        const auto told = notice(L"otherDesigns");
        ASSERT_TRUE(told) << assembly;
        EXPECT_THAT(ToHString(told->message), HasSubstr(file("pin.v3d")));
        // Changes the open assembly, so that the save that follows has something to write.
        run("Document.PartNumber R1");
        run("Document.Save");
        // The comparison with an HString compares the text; two character pointers would be
        // compared by address. It expects the notice to remain for hall.v3d and to be gone for
        // rig.v3d.
        EXPECT_EQ(bool(notice(L"otherDesigns")), assembly == HString("hall.v3d"))
            << "a save of the hall doesn't change the rig in it";
        closeAll();
        EXPECT_FALSE(notice(L"otherDesigns"));
    }
}

// Machine contains Frame, and Frame contains Part. The file of the part is replaced on disk while
// the machine is open, so the update has to reach through the frame and read the part's file
// again.
TEST_F(LinkedDesignsTest, UpdateReferencesReadsFilesAgainThatAnotherProgramHasChanged) {
    const auto folder = Tests::newFolder();
    const auto file = [&](const char* name) { return (folder / name).string(); };
    newDesign(L"Part");
    run("Document.Save " + file("part.v3d"));
    newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand path string::" + file("part.v3d"));
    run("Document.Save " + file("frame.v3d"));
    newDesign(L"Machine");
    run("Commands.Start VeltraImportCommand path string::" + file("frame.v3d"));
    run("Document.Save " + file("machine.v3d"));
    closeAll();
    // The larger file starts as a copy of the part, so it holds the same design, and gets one more
    // body. Putting it in the part's place later looks like a save by another program and not like
    // a different design.
    std::filesystem::copy_file(file("part.v3d"), file("larger.v3d"));
    run("Document.Open " + file("larger.v3d"));
    addBody(shown(), L"Rod", 2);
    run("Document.Save");
    closeAll();

    run("Document.Open " + file("machine.v3d"));
    Document* const machine = shown();
    // Looks the part up from the machine at each call. An update can put another component in its
    // place, so a pointer that was kept from before could be stale.
    const auto part = [&] {
        return root(machine)->instances().at(0)->targetComponent()->instances().at(0)->targetComponent();
    };
    const auto bodies = part()->bodies().size();
    std::filesystem::copy_file(file("larger.v3d"), file("part.v3d"),
                               std::filesystem::copy_options::overwrite_existing);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("part"));
    // Stands for a change by the user that isn't saved yet. Reading the file again would replace
    // it, so the update must end with an error and leave the number of bodies as it was.
    part()->asset()->document()->markChange();
    EXPECT_EQ(attempt("Commands.Start XRefsBUComputeCmd").code, 1) << "the user's changes would be lost";
    EXPECT_EQ(part()->bodies().size(), bodies);
    // Takes the mark back, so that the same update is now allowed and shows the one additional
    // body of the larger file.
    part()->asset()->document()->clearChange();
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(part()->bodies().size(), bodies + 1);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("up-to-date"));
}

// The user has changed a component whose file was replaced by somebody else in the meantime.
// Saving would lose one of the two, so the question has to name a way that keeps both, and the
// second half of the test follows that advice.
TEST_F(LinkedDesignsTest, TheQuestionAboutTheNewerFileOfAComponentNamesAWayThatKeepsBoth) {
    const auto folder = Tests::newFolder();
    const auto file = [&](const char* name) { return (folder / name).string(); };
    for (const char* const name : {"part.v3d", "other.v3d"}) {
        newDesign(L"Part");
        run("Document.Save " + file(name));
    }
    newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand path string::" + file("part.v3d"));
    run("Document.Save " + file("frame.v3d"));
    closeAll();

    run("Document.Open " + file("frame.v3d"));
    Document* const frame = shown();
    const auto part = [&] { return root(frame)->instances().at(0)->targetComponent(); };
    addBody(part()->asset()->document(), L"Rod", 2);
    // This number includes the unsaved rod. It is compared at the end with the component of the
    // copy, to show that the user's work has arrived there.
    const auto bodies = part()->bodies().size();
    std::filesystem::rename(file("other.v3d"), file("part.v3d"));
    // Remembers what the other design's file contains, so that the end of the test can tell
    // whether a save has written over it.
    const HString others = DesignFile::contentOf(ToIString(file("part.v3d")));
    const HString saveCopy = "KuCommands.SaveDocumentAsCmd " + file("copy.v3d");
    // Listens to the message boxes and keeps the text of the last one, since the test has to read
    // a question that no one answers.
    struct Question : Ku::MessageBoxEventSite {
        Question() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { text = ToHString(event.box->text()); }
        HString text;
    } question;
    // No answer is queued, so the question stops the save with an error. Its text has been
    // recorded by then.
    EXPECT_NE(attempt(saveCopy).code, 0);
    EXPECT_THAT(question.text, HasSubstr("use Save As and Replace"));

    // Follows the advice: the selected component is saved under a name of its own and takes the
    // place of the old one in the frame. After that, the same save goes through without a
    // question.
    run("Selections.Set " + ObjectPath(root(frame)->instances().at(0)).toString());
    run("Test.Dialog editName Mine");
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    run(saveCopy);
    closeAll();
    EXPECT_EQ(DesignFile::contentOf(ToIString(file("part.v3d"))), others);
    run("Document.Open " + file("copy.v3d"));
    EXPECT_EQ(root(shown())->instances().at(0)->targetComponent()->bodies().size(), bodies);
}

// While uploads are stopped, Press is saved on this computer but unknown to the service. Inserting
// Rig, which is stored in the project with its pin, must work all the same.
TEST_F(LinkedDesignsTest, AnAssemblyCanBeInsertedIntoADesignWhoseFirstUploadWaits) {
    const HString rig = ToHString(design("Rig", {design("Pin")})->lineageId());
    auto* const store = CloudService::CloudFileStore::get();
    // The upload threads are stopped before the save and started after the insertion, so the
    // insertion is sure to happen while the first upload waits. In the command below, the second
    // word is the name under which the design is saved.
    store->stopUploadThreads();
    newDesign(L"Press");
    run("Dashboard.SaveCmd Saved Press");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + rig);
    store->startUploadThreads();
    EXPECT_EQ(root(shown())->instances().size(), 1u);
}

// The service knows only what was uploaded, so while uploads wait, the check for a design inside
// itself has to use what was saved here. Each case changes the rig, tries to insert it into the
// pin, and says which refusal is expected; an empty one means that the insertion must work.
TEST_F(LinkedDesignsTest, ADesignThatWouldContainItselfIsFoundWhileUploadsWait) {
    const struct {
        const char *name, *change;
        bool isSaved;
        const char* refusal;
    } cases[] = {{"Removed", "Commands.Start DeleteCommand", true, ""},
                 {"Unsaved", "Commands.Start DeleteCommand", false, "when it was last saved"},
                 {"Derived", "Document.Derive Pin", true, "can't be inserted into it"}};
    Document* const pin = design("Pin");
    auto* const store = CloudService::CloudFileStore::get();
    for (const auto& [name, change, isSaved, refusal] : cases) {
        SCOPED_TRACE(name);
        const bool isDerived = HString(name) == "Derived";
        Document* const rig = isDerived ? design(name) : design(name, {pin});
        activate(rig);
        // The command Delete needs a selection, and the first instance is the pin inside the rig.
        // The derived case begins without a component and has nothing to select.
        if (!isDerived)
            Ku::SelectionMgr::activeSessionSelectionSet()->set(
                {LogicalSelection::make(ObjectPath(root(rig)->instances().at(0)))});
        store->stopUploadThreads();
        run(change);
        if (isSaved)
            run("Dashboard.SaveCmd Saved");
        activate(pin);
        const auto result = attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" +
                                    ToHString(rig->lineageId()));
        EXPECT_THAT(ToHString(result.message), HasSubstr(refusal));
        // An empty refusal is found in every message, so the check of the text alone would prove
        // nothing for the first case. The code has to be 0 exactly when no refusal is expected.
        EXPECT_EQ(result.code == 0, !*refusal);
        // The threads are started again in every pass, since the next pass first uploads a design
        // of its own.
        store->startUploadThreads();
        waitForUploads();
    }
}

// The service answers uploads slowly, so the rod's first upload is still running when it is looked
// up by name. The name has to be found among the designs on their way, too. The height of 1 is
// that of the rod's only body.
TEST_F(LinkedDesignsTest, ADesignIsDerivedByNameWhileItsFirstUploadIsRunning) {
    run("Store.Answers slow 300 upload");
    addBody(newDesign(L"Rod"), L"Block", 1);
    run("Dashboard.SaveCmd Saved Rod");
    newDesign(L"Holder");
    run("Document.Derive Rod");
    EXPECT_EQ(root(shown())->bounds().size().z, 1);
}

// Two designs are called Plate: the far one, 1 high, in another folder, and the near one, 3 high.
// A bare name is then ambiguous, and the error has to offer the path that tells them apart. An
// open design takes precedence if just one of them is open.
TEST_F(LinkedDesignsTest, ADesignIsDerivedByItsPathIfAnotherOneHasItsName) {
    using CloudBrowser::Transcript::Object;
    Document* const far = design("Plate");
    const HString farId = ToHString(far->lineageId());
    // The first plate is moved away before the second one is saved, so that both can have the same
    // name in their own folders.
    ASSERT_TRUE(service.moveItem(farId, ownFolder()).isOk());
    Document* const near = newDesign(L"Plate");
    addBody(near, L"Block", 3);
    save(near, "Plate");
    // The path is quoted, as the user could paste it into the command. The same text is first
    // looked for in the error and then used as an argument.
    const HString path = ToHString(Strings::quote(Object::toPath(farId, Object::file)));

    Document* const holder = newDesign(L"Holder");
    EXPECT_THAT(ToHString(attempt("Document.Derive Plate").message), HasSubstr(path));
    // Leaves the near plate as the only open one, so its name is clear again and its height of 3
    // is expected. Once that one is closed too, the name is as ambiguous as before.
    far->close();
    activate(holder);
    run("Document.Derive Plate");
    EXPECT_EQ(root(holder)->bounds().size().z, 3) << "the open design is meant first";
    near->close();
    Document* const other = newDesign(L"Other");
    EXPECT_THAT(ToHString(attempt("Document.Derive Plate").message), HasSubstr(path));
    run("Document.Derive " + path);
    EXPECT_EQ(root(other)->bounds().size().z, 1);
}

// Version 1 of the rod is 1 high, and version 2 has a rib that is 3 high. The tab of the earlier
// version has a display name of its own, which must lead to version 1, while the plain name leads
// to the newest.
TEST_F(LinkedDesignsTest, TheNameOfATabWithAnEarlierVersionDerivesThatVersion) {
    Document* const rod = design("Rod");
    addBody(rod, L"Rib", 3);
    const HString id = save(rod);
    closeAll();
    Document* const earlier = open(Store::versionId(id, 1));
    const HString tab = ToHString(earlier->displayName());
    for (const auto& [name, height] : {std::pair(tab, 1), std::pair(HString("Rod"), 3)}) {
        Document* const holder = newDesign(L"Holder");
        // The quotes keep a tab name with spaces together as one argument.
        run("Document.Derive \"" + name + '"');
        EXPECT_EQ(root(holder)->bounds().size().z, height) << name;
    }

    // An unsaved body in the earlier version is in no stored version, so neither the tab's name
    // nor /new may derive from it.
    addBody(earlier, L"Unsaved", 2);
    for (const HString& line : {"Document.Derive \"" + tab + '"', HString("Document.Derive /new")}) {
        EXPECT_THAT(ToHString(attempt(line).message), testing::HasSubstr("unsaved changes")) << line;
        // The option /new derives from the active design, so the earlier version has to be in
        // front before the second line runs.
        activate(earlier);
    }
}

// Inserts the outer design into its own component through the adapter, which makes a circle.
// Walking the components must end, and it must give each of the two designs' bodies once.
TEST_F(LinkedDesignsTest, ACircleOfReferencesIsExportedOnce) {
    Document* const inner = design("Inner");
    Document* const outer = design("Outer", {inner});
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(inner->activeAsset()->adapter());
    auto* const way = adapter->insert(outer, root(inner), {});
    EXPECT_EQ(visibleBodies(outer->activeAsset()).size(), 2u);
    // Opens the circle again, so that closing the designs after the test doesn't have to deal with
    // it.
    inner->activeAsset()->remove(way);
}

TEST_F(LinkedDesignsTest, DesignsThatMultiplyEachOtherAreNeitherSavedNorOpened) {
    // In each design, the innermost component appears 1,024 times, which is allowed. With one of the designs
    // in the other, it would be a million times.
    const auto multiply = [](Document* made) {
        const auto* const adapter = query<Comp::ComponentAssetAdapter>(made->activeAsset()->adapter());
        Comp::Component* holder = root(made);
        // Every level holds two instances of the next one, so after ten levels the innermost
        // component appears 2 to the power of 10, or 1,024, times. With one such design in the
        // innermost component of another, it is 1,024 times 1,024, or 1,048,576.
        for (int level = 0; level < 10; ++level) {
            Comp::Component* const inner = adapter->newComponent(L"Level");
            // The instances are hidden, and the limit is expected to count them all the same.
            for (int i = 0; i < 2; ++i)
                adapter->insert(inner, holder, {})->isVisible(false);
            holder = inner;
        }
        return holder;
    };
    Document* const inner = newDesign(L"Inner");
    save(inner, "Inner");
    Document* const outer = newDesign(L"Outer");
    // The inner design goes into the innermost component of the outer one. At this moment the
    // inner one is still empty, so the outer one can be saved without reaching the limit.
    query<Comp::ComponentAssetAdapter>(outer->activeAsset()->adapter())->insert(inner, multiply(outer), {});
    for (const auto& [name, link] : outer->linkMgr()->allLinkInfos())
        link->versionUrn({});  // follows the newest version
    save(outer, "Outer");
    // The inner design multiplies only after the outer one was saved. Each of the two saves is
    // allowed by itself; the stored outer design becomes too large because its link follows the
    // newest version of the inner one.
    multiply(inner);
    save(inner, "Inner");
    EXPECT_TRUE(StoredDesign().load(ToHString(inner->lineageId())).isOk());
    EXPECT_TRUE(StoredDesign().load(ToHString(outer->lineageId())).matchingError("LIMIT"));

    // The mark is cleared first, so that the check at the end shows the effect of the refused save
    // and not a mark from before.
    outer->markDirty(false);
    Status status;
    EXPECT_FALSE(outer->save(status));
    EXPECT_TRUE(status.matchingError("LIMIT"));
    EXPECT_TRUE(outer->isDirty());
}

// The text ends after one triangle and lacks the lines endfacet and endsolid that close an ASCII
// STL file. The conversion must still give a design, with a warning that the file was incomplete.
TEST_F(LinkedDesignsTest, AConversionOfHalfAFileSaysSo) {
    Store::NewVersion half;
    half.folderId = home;
    half.name = "Half";
    half.extension = "stl";
    half.file = Tests::newFolder() / "Half.stl";
    FileUtil::writeFile(half.file, "solid\nvertex 0 0 0\nvertex 9 0 0\nvertex 0 9 0\nendloop\n");
    Store::Version stored;
    // The file is put straight into the service, so the conversion has a stored foreign file to
    // work on, as if somebody else had uploaded it.
    ASSERT_TRUE(service.addVersion(half, stored).isOk());
    CloudService::convertToVeltra({stored.itemId, home, L"Half"});
    Tests::waitUntil([] { return notice(L"conversionWarning").has_value(); });
    EXPECT_TRUE(notice(L"conversionWarning"));
    // The conversion also stores its result, so the test waits for that upload before it ends.
    waitForUploads();
}

// The shape of the front view is its height divided by its width. The block is 4 wide, so a height
// of 1 gives 0.25 and the tower of 8 gives 2, which tells which version the drawing shows.
TEST_F(LinkedDesignsTest, ADrawingShowsOneVersionUntilItIsUpdated) {
    Document* const block = design("Block");
    Document* const drawing = drawingOf(block, "Sheet");
    const HString id = ToHString(block->lineageId());
    EXPECT_NEAR(frontShape(drawing), 0.25, 0.01);

    addBody(block, L"Tower", 8);
    activate(block);
    EXPECT_NE(attempt("KuCommands.NewDrawingFromDesignCmd").code, 0)
        << "no drawing can be made while the design has unsaved changes";
    // The design is renamed after the drawing was made, and the notice has to use the present name
    // and not the one that the drawing has stored.
    ASSERT_TRUE(service.renameItem(id, "Brick").isOk());
    save(block);
    EXPECT_EQ(DocumentUtils::getDrawingCounts(block).outOfDateDrawingCount, 1);
    // A newer version by itself must not change the drawing. It is counted as out of date and
    // keeps the old views until the user asks for the update.
    EXPECT_NEAR(frontShape(drawing), 0.25, 0.01);
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    EXPECT_THAT(ToHString(notice(L"outOfDate")->message), HasSubstr("Brick"));
    // Follows the link in the notice, which updates the drawing. The update is over once the
    // notice has gone.
    notice(L"outOfDate")->linkAction();
    Tests::waitUntil([&] { return !notice(L"outOfDate"); });
    EXPECT_NEAR(frontShape(drawing), 2, 0.01);
    EXPECT_FALSE(notice(L"missingReferences"));

    // The update is one step of the drawing's history. Undoing it brings back the old views, and
    // with them the outdated link and the notice; redoing it takes both away again.
    ASSERT_TRUE(drawing->transactionMgr()->undo());
    EXPECT_EQ(LinkedDesigns::outOfDateLinks(*drawing).size(), 1u);
    EXPECT_TRUE(notice(L"outOfDate"));
    ASSERT_TRUE(drawing->transactionMgr()->redo());
    EXPECT_FALSE(notice(L"outOfDate"));
    save(drawing);
    EXPECT_EQ(DocumentUtils::getDrawingCounts(block).validDrawingCount, 1);
    // The drawing was saved twice, first with version 1 of the block and then with version 2. Each
    // version of the block must therefore be used by the drawing's version with the same number.
    for (const int version : {1, 2})
        EXPECT_EQ(
            Store::numberOfVersion(service.usedByVersion(Store::versionId(id, version)).at(0).fromVersionId),
            version);

    // A drawing can also be made of an earlier version. It has to show the low block with 1 / 4,
    // although the newest one has the tower.
    run("Commands.Start NewDrawingFromDesignCommand versionUrn string::" + Store::versionId(id, 1));
    EXPECT_NEAR(frontShape(shown()), 0.25, 0.01);
}

// The window shows the holder with the changed block, while the service still has the old one. A
// new drawing must match the window, so it is refused while the block is unsaved and allowed once
// it is saved here, even if the upload is still running.
TEST_F(LinkedDesignsTest, ANewDrawingShowsTheComponentsAsTheWindowDoes) {
    Document* const block = design("Block");
    Document* const holder = design("Holder", {block});
    addBody(block, L"Tower", 8);
    activate(holder);
    EXPECT_NE(attempt("KuCommands.NewDrawingFromDesignCmd").code, 0)
        << "no drawing can be made while a component has unsaved changes";
    activate(block);
    // The slow upload keeps the block's second version on its way while the drawing is made. A
    // drawing from the stored versions would show 1 / 4 and not 8 / 4.
    run("Store.Answers slow 2000 upload");
    run("Dashboard.SaveCmd Saved");
    activate(holder);
    run("KuCommands.NewDrawingFromDesignCmd");
    EXPECT_NEAR(frontShape(shown()), 2, 0.01);
}

// The holder contains a configuration of the kit, and the drawing shows the holder. A change of
// the kit has to travel through the configuration made from it to both of them, and an update must
// not settle for the old configuration because the new one isn't there yet.
TEST_F(LinkedDesignsTest, AnUpdateShowsANewConfigurationAlsoIfTheServiceIsSlow) {
    Document* const kit = design("Kit");
    activate(kit);
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    run("Configurations.Show Empty Block off");
    Ku::ScriptedAnswers::get()->add(L"OK");  // converts it
    save(kit);
    Document* const holder = newDesign(L"Holder");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(kit->lineageId()));
    save(holder, "Holder");
    Document* const drawing = drawingOf(holder, "Plan");
    addBody(kit, L"Tower", 8);
    activate(kit);
    // Slows the service down before the kit is saved, so that the drawing and the holder are
    // updated while the new configurations can still be on their way.
    run("Store.Answers slow 1500");
    run("Dashboard.SaveCmd Saved");
    activate(drawing);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_NEAR(frontShape(drawing), 2, 0.01);
    activate(holder);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(root(holder)->bounds().size().z, 8);
}

// A source and what derives from it are both changed, and an update has to bring the two together.
// Names, visibility, appearance, position and deletions that the user has chosen are kept; shapes,
// new bodies and what the user hasn't touched follow the source.
TEST_F(LinkedDesignsTest, AnUpdateKeepsWhatTheUserHasMadeOfViewsAndBodies) {
    Document* const pin = newDesign(L"Pin");
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(pin->activeAsset()->adapter());
    for (const wchar_t* const name : {L"Block", L"Rod", L"Ring", L"Bolt", L"Nut"})
        addBody(pin, name, 1);
    auto* const placed = adapter->newComponent(L"Arm");
    pin->activeAsset()->create<Geometry::Body>(placed, L"Lever")->mesh(Shapes::box({0, 0, 0}, {1, 1, 1}));
    auto* const arm = adapter->insert(placed, root(pin), DrGeMatrix3d::translation({9, 0, 0}));
    save(pin, "Pin");
    Document* const drawing = drawingOf(pin, "Plan");
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Pin");
    save(holder, "Holder");

    // Lists the names of the objects in their order and marks the hidden ones, so that one
    // comparison covers names, order, visibility and deletions.
    const auto objects = [](const Comp::Component* in) {
        HString found;
        for (const auto* object : in->children<DesignObject>())
            found += ToHString(object->name()) + (object->isVisible() ? " " : " (hidden) ");
        return found;
    };
    const auto views = root(drawing)->children<Geometry::Sketch>();  // the first one is the sheet's frame
    // The user renames one view, hides one and deletes one. The pointers to the views are kept and
    // read again after the update, which must change the same objects and not replace them.
    views.at(1)->name(L"Elevation");
    views.at(2)->isVisible(false);
    drawing->activeAsset()->remove(views.at(3));
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    // The list is taken before a body is removed, so its positions stay as they are: 0 is Block, 1
    // is Rod, 2 is Ring, 3 is Bolt and 4 is Nut. The positions in derived->bodies() shift after
    // the removal.
    const auto bodies = derived->bodies();
    bodies.at(0)->name(L"Base");
    bodies.at(1)->isVisible(false);
    bodies.at(1)->appearance(L"Brass");
    holder->activeAsset()->remove(bodies.at(2));
    Comp::ComponentInstance* const lever = derived->instances().at(0);
    activate(holder);
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    // The table of the holder refers to a derived body by name. The source renames this body
    // later, and the column has to follow it.
    run("Configurations.Show Empty Bolt off");

    // The source changes, loses a body, and gets one.
    activate(pin);
    // Makes the remaining bodies 4 wide and 8 high and removes the nut. The bolt then becomes the
    // screw, the arm moves to 20, and the cap is added.
    for (Geometry::Body* const body : root(pin)->bodies()) {
        if (body->name() == L"Nut")
            pin->activeAsset()->remove(body);
        else
            body->mesh(Shapes::box({0, 0, 0}, {4, 2, 8}));
    }
    root(pin)->bodies().at(3)->name(L"Screw");
    arm->transform(DrGeMatrix3d::translation({20, 0, 0}));
    addBody(pin, L"Cap", 8);
    save(pin);
    for (Document* const design : {drawing, holder}) {
        activate(design);
        run("Commands.Start XRefsBUComputeCmd");
    }
    // The frame and the elevation are there, the hidden view is still hidden, and the deleted one
    // hasn't come back with the update.
    EXPECT_EQ(objects(root(drawing)), ToHString(views.at(0)->name()) + " Elevation Top (hidden) ");
    // The height is 8. The width goes from 0 to the arm at 20 with its length of 1, so it is 21.
    EXPECT_NEAR(views.at(1)->bounds().size().y / views.at(1)->bounds().size().x, 8. / 21, 0.01);
    // Base keeps the user's name and Rod stays hidden. Ring stays deleted, Bolt has followed its
    // new name Screw, Nut has gone with the source, and Cap comes last as a new body.
    EXPECT_EQ(objects(derived), "Base Rod (hidden) Screw Arm:1 Cap ");
    EXPECT_EQ(bodies.at(0)->bounds().size().z, 8);
    EXPECT_EQ(bodies.at(1)->appearance(), L"Brass");
    // The user hadn't moved the arm in the holder, so it follows the source from 9 to 20.
    EXPECT_EQ(lever->transform().origin().x, 20);
    EXPECT_THAT(run("Configurations.List"), HasSubstr("Empty\tScrew off"));

    // Now the user moves the arm himself. The source is saved with another part number only, so
    // there is no new position that could compete with the user's.
    lever->transform(DrGeMatrix3d::translation({0, 0, 5}));
    activate(pin);
    run("Document.PartNumber P2");
    save(pin);
    activate(holder);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(lever->transform().origin().z, 5) << "the source still has it where it was";
    // Hides and shows the screw in the source, which is body 3 there but body 2 in the holder,
    // where the ring is missing. The derived body is emptied rather than removed, so its column in
    // the table survives.
    for (const bool isVisible : {false, true}) {
        root(pin)->bodies().at(3)->isVisible(isVisible);
        save(pin);
        activate(holder);
        run("Commands.Start XRefsBUComputeCmd");
        EXPECT_EQ(derived->bodies().at(2)->bounds().isEmpty(), !isVisible);
        EXPECT_THAT(run("Configurations.List"), HasSubstr("Empty\tScrew off"));
    }
    EXPECT_EQ(objects(derived), "Base Rod (hidden) Screw Arm:1 Cap ");
    // With everything hidden in the source, the views have nothing to draw. They must become empty
    // and fill again, and not be removed, or the user's name and the hidden state would be lost
    // with them.
    for (const bool isVisible : {false, true}) {
        for (auto* const object : root(pin)->children<DesignObject>())
            object->isVisible(isVisible);
        save(pin);
        activate(drawing);
        run("Commands.Start XRefsBUComputeCmd");
        EXPECT_EQ(views.at(1)->bounds().isEmpty(), !isVisible);
    }
    EXPECT_EQ(objects(root(drawing)), ToHString(views.at(0)->name()) + " Elevation Top (hidden) ");
}

// The source loses its parts for a time and gets them back by undo. Meanwhile the holder is saved,
// so what the user has chosen for these parts has to survive in the stored design although nothing
// of them can be seen.
TEST_F(LinkedDesignsTest, ADerivedDesignRemembersPartsThatItsSourceLacksForAWhile) {
    Document* const pin = newDesign(L"Pin");
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(pin->activeAsset()->adapter());
    for (const wchar_t* const name : {L"Block", L"Rod", L"Ring"})
        addBody(pin, name, 1);
    auto* const arm = adapter->newComponent(L"Arm");
    pin->activeAsset()->create<Geometry::Body>(arm, L"Lever")->mesh(Shapes::box({0, 0, 0}, {1, 1, 1}));
    adapter->insert(arm, root(pin), DrGeMatrix3d::translation({9, 0, 0}));
    save(pin, "Pin");
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Pin");
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    // Leaves the holder without the ring, with Block renamed to Base and with the arm moved to a
    // height of 5. The row Less also switches off the rod and the arm.
    holder->activeAsset()->remove(derived->bodies().at(2));
    derived->bodies().at(0)->name(L"Base");
    derived->instances().at(0)->transform(DrGeMatrix3d::translation({0, 0, 5}));
    run("Configurations.Add Full");
    run("Configurations.Add Less");
    run("Configurations.Show Less Rod off");
    run("Configurations.Show Less Arm:1 off");
    save(holder, "Holder");

    // Saves the source, updates the holder and returns the names that the derived component has
    // then. Both steps are needed, since the update reads the saved source.
    const auto update = [&] {
        save(pin);
        activate(holder);
        run("Commands.Start XRefsBUComputeCmd");
        HString found;
        for (const auto* object : derived->children<DesignObject>())
            found += ToHString(object->name()) + " ";
        return found;
    };
    // The scope makes one step of all the removals, so that a single undo of the pin brings back
    // all parts at once.
    TransactionScope step(pin->transactionMgr(), L"Delete");
    for (auto* const object : root(pin)->children<DesignObject>())
        pin->activeAsset()->remove(object);
    step.commit();
    // The path to the rod is taken before the update, while the body is still there: with the ring
    // deleted, position 1 is the rod. The path is then used to check that a part which has gone
    // can't be selected any more.
    const ObjectPath rod = ObjectPath(root(holder)->instances().at(0)).child(derived->bodies().at(1));
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(rod)});
    EXPECT_EQ(update(), "");
    EXPECT_TRUE(Ku::SelectionMgr::activeSessionSelectionSet()->selections().empty())
        << "Delete would make the design forget the body";
    EXPECT_NE(attempt("Selections.Set " + rod.toString()).code, 0);
    EXPECT_TRUE(visibleBodies(holder->activeAsset()).empty());
    // Columns for parts that are absent now are neither listed nor open to changes, but they must
    // not be forgotten either, as the last checks show.
    EXPECT_THAT(run("Configurations.List"), Not(HasSubstr("Rod")));
    EXPECT_NE(attempt("Configurations.Show Less Rod on").code, 0);
    // The row is activated and saved while its parts are absent. When they return, they have to
    // obey this row.
    run("Configurations.Activate Less");
    save(holder);

    pin->transactionMgr()->undo();
    EXPECT_EQ(update(), "Base Rod Arm:1 ") << "the user has deleted the ring";
    EXPECT_THAT(run("Configurations.List"), HasSubstr("Less (active)\tRod off\tArm:1 off"));
    // Rod and Arm are off in the active row and the ring is deleted, so just Base can be seen.
    EXPECT_EQ(visibleBodies(holder->activeAsset()).size(), 1u);
    EXPECT_EQ(derived->instances().at(0)->transform().origin().z, 5);
}

// Files of other programs have no lasting ids for their bodies, so an update recognizes them by
// name. The new version puts Cap in front, which moves all others by one place; going by position
// would take Cap for the deleted Base.
TEST_F(LinkedDesignsTest, BodiesFromAnotherProgramAreKnownByTheirNames) {
    // The solids share the same three points, so that their shapes are alike and only the names
    // tell them apart. Without an id, a new file is made; with the id that was returned, the file
    // gets another version.
    const auto upload = [&](const HString& id, const std::vector<HString>& solids) {
        HString content = "v 0 0 0\nv 10 0 0\nv 0 0 10\n";
        for (const HString& solid : solids)
            content += "o " + solid + "\nf 1 2 3\n";
        return addFile({.itemId = id, .folderId = home, .name = "Cast", .extension = "obj"}, content);
    };
    const HString cast = upload({}, {"Base", "Lid", "Nut"});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Cast");
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    holder->activeAsset()->remove(derived->bodies().at(0));
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    run("Configurations.Show Empty Lid off");
    upload(cast, {"Cap", "Base", "Lid", "Nut"});
    // Answers the question that an update asks before it reads a file of another program again.
    click({L"updateanyway_btn"});
    run("Commands.Start XRefsBUComputeCmd");
    const auto names = [&] {
        HString all;
        for (const Geometry::Body* const body : derived->bodies())
            all += ToHString(body->name()) + " ";
        return all;
    };
    EXPECT_EQ(names(), "Lid Nut Cap ") << "the user has deleted the first one";
    run("Document.Derive Cast");
    // Deriving the same source again asks for the whole source, so the deleted body comes back,
    // after the others. Nothing may appear twice.
    EXPECT_EQ(names(), "Lid Nut Cap Base ") << "he has asked for all";
    EXPECT_THAT(run("Configurations.List"), HasSubstr("Empty\tLid off"));
}

// Here all bodies have the same name, so their places have to tell them apart. What is expected
// follows from matching equal places first and only then pairing what remains.
TEST_F(LinkedDesignsTest, BodiesFromAnotherProgramWithTheSameNameAreKnownByTheirPlaces) {
    const auto upload = [&](const HString& id, const std::vector<int>& places) {
        HString content;
        for (const int x : places) {
            const HString at = std::to_string(10 * x);
            // The face uses negative numbers, which count back from the last point in an OBJ file,
            // so each screw gets its own three points. The points lie at 10 times the place, and
            // the checks read the place itself, so the import divides lengths by ten.
            content += "o Screw\nv " + at + " 0 0\nv " + at + " 9 0\nv " + at + " 0 9\nf -3 -2 -1\n";
        }
        return addFile({.itemId = id, .folderId = home, .name = "Cast", .extension = "obj"}, content);
    };
    const HString cast = upload({}, {1, 2, 3, 4});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Cast");
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    // Gives each body's name together with its place, so that a name which wandered to another
    // screw shows up in the comparison.
    const auto shown = [&] {
        HString all;
        for (const Geometry::Body* const body : derived->bodies())
            all += ToHString(body->name()) + " " + std::to_string(int(body->bounds().minPt().x)) + " ";
        return all;
    };
    const auto update = [&](const std::vector<int>& places) {
        upload(cast, places);
        click({L"updateanyway_btn"});
        run("Commands.Start XRefsBUComputeCmd");
        return shown();
    };
    // Deletes the screw at 2 and renames the one at 4. After the removal the list is 1, 3, 4, so
    // position 2 is the screw at 4.
    holder->activeAsset()->remove(derived->bodies().at(1));
    derived->bodies().at(2)->name(L"Last");
    EXPECT_EQ(shown(), "Screw 1 Screw 3 Last 4 ");
    EXPECT_EQ(update({1, 2, 3, 4}), "Screw 1 Screw 3 Last 4 ");
    // The places 4, 3 and 2 are known, and 2 belongs to the deleted screw. What remains is the new
    // place 5 and the first screw, which was at 1, so that one has moved. The reversed order in
    // the file must not matter.
    EXPECT_EQ(update({5, 4, 3, 2}), "Screw 5 Screw 3 Last 4 ") << "the first one was moved";
    // Place 2 is the deleted screw, 4 is Last, and 5 is the first one. The screw that was at 3 has
    // no match, and place 6 is free, so it has moved there.
    EXPECT_EQ(update({2, 4, 5, 6}), "Screw 5 Screw 6 Last 4 ") << "another one was moved";
    EXPECT_EQ(update({4, 5, 6}), "Screw 5 Screw 6 Last 4 ");
    // Place 7 matches no screw, and the deleted one was last seen at 2. It must be shown as a new
    // screw; pairing it with the deleted one would hide it.
    EXPECT_EQ(update({4, 5, 6, 7}), "Screw 5 Screw 6 Last 4 Screw 7 ") << "this isn't the deleted one";
    EXPECT_EQ(update({2, 4, 5, 6, 7}), "Screw 5 Screw 6 Last 4 Screw 7 ") << "this is the deleted one";
}

// The rig has a body of its own and one from each of its two components, all with the same name.
// The holder deletes the one from the pin, and a nut that takes the pin's place in the rig must
// not inherit that deletion.
TEST_F(LinkedDesignsTest, ANewPartIsNotTakenForADeletedOneWithTheSameName) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin, design("Rod")});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rig");
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    const auto bodies = [&] { return visibleBodies(holder->activeAsset()).size(); };
    EXPECT_EQ(bodies(), 3u);
    // Deletes the pin's body in the holder, which leaves two. After the rig has exchanged the pin
    // for the nut, its three bodies are its own, the rod's and the nut's, and all three must be
    // seen.
    holder->activeAsset()->remove(derived->bodies().at(1));
    rig->activeAsset()->remove(root(rig)->instances().at(0));
    insert(design("Nut"), rig);
    save(rig);
    activate(holder);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(bodies(), 3u) << "all are called Block";
    // With the pin back, the rig has four bodies. The holder still remembers that it has deleted
    // the pin's, so three are shown.
    insert(pin, rig);
    save(rig);
    activate(holder);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(bodies(), 3u) << "this is the deleted one";
}

// The holder has deleted the body that the rig gets from its first component. The test changes
// that component in several ways, and each number tells whether its body is taken for the deleted
// one: 1 if it is, 2 if it is new, since the rig's own body is always there.
TEST_F(LinkedDesignsTest, APartThatReplacesADeletedOneIsShownInDerivedDesigns) {
    Document* const pin = design("Pin");
    Document* const nut = newDesign(L"Nut");
    addBody(nut, L"Block", 5);
    const HString nutId = save(nut, "Nut");
    Document* const rig = design("Rig", {pin});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rig");
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    const auto update = [&] {
        save(rig);
        activate(holder);
        run("Commands.Start XRefsBUComputeCmd");
        return derived->bodies().size();
    };
    // Selects the first instance in the rig and runs a command on it. An argument that saves the
    // pin is evaluated before this function starts, so the rig is active again when the command
    // runs.
    const auto changePart = [&](const HString& command) {
        activate(rig);
        run("Selections.Set " + ObjectPath(root(rig)->instances().at(0)).toString());
        run("Commands.Start " + command);
    };
    holder->activeAsset()->remove(derived->bodies().at(1));

    // A new file of another program has another component.
    root(pin)->persistentIdentifier("translated");
    root(pin)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, 8}));
    save(pin);
    EXPECT_EQ(update(), 1u) << "this is the deleted one";
    // The nut comes from another design, so a body with the same name isn't the deleted one.
    changePart("ReplaceComponentCommand path string::" + nutId);
    EXPECT_EQ(update(), 2u) << "this one has only the same name";
    root(pin)->persistentIdentifier("translated again");
    root(pin)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, 9}));
    changePart("ReplaceComponentCommand path string::" + save(pin));
    EXPECT_EQ(update(), 1u) << "this is a new version of the deleted one";
    // The pin now calls its body Rod, so the deleted Block no longer exists in it, and the body
    // counts as a new one.
    root(pin)->persistentIdentifier("translated without it");
    root(pin)->bodies().at(0)->name(L"Rod");
    save(pin);
    EXPECT_EQ(update(), 2u);
    changePart("ReplaceComponentCommand path string::" + nutId);
    EXPECT_EQ(update(), 2u);
    // The pin has Rod and a new Block now, which makes three bodies with the rig's own. The
    // earlier Block had already disappeared from the source, so its deletion must not catch the
    // new one.
    root(pin)->persistentIdentifier("translated with a new one");
    addBody(pin, L"Block", 7);
    changePart("ReplaceComponentCommand path string::" + save(pin));
    EXPECT_EQ(update(), 3u) << "the deleted one had gone before";
    changePart("ReplaceComponentCommand path string::" + nutId);
    EXPECT_EQ(update(), 2u);

    // Deletes the nut's body this time and then replaces the nut with a copy of itself. The copy
    // is another design in the project, but the user has deleted just this part, so it stays away.
    holder->activeAsset()->remove(derived->bodies().at(1));
    run("Test.Dialog editName Cap");
    click({L"SaveButton"});
    changePart("SaveAsAndReplaceCommand");
    EXPECT_EQ(update(), 1u) << "this is a copy of the deleted one";
}

// The same pin is inserted twice at different places, so the place decides which instance is the
// former one. The one at 10 is new and gets the free number 1. The one at 5 is where the removed
// instance was, but its number is taken now, so it returns as number 2.
TEST_F(LinkedDesignsTest, ADerivedPartThatReturnsGetsAnotherNumberThanANewOne) {
    Document* const pin = design("Pin");
    Document* const rig = newDesign(L"Rig");
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(rig->activeAsset()->adapter());
    const auto insertAt = [&](double x) {
        return adapter->insert(pin, root(rig), DrGeMatrix3d::translation({x, 0, 0}));
    };
    Comp::ComponentInstance* const first = insertAt(5);
    save(rig, "Rig");
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rig");
    const Comp::Component* const derived = root(holder)->instances().at(0)->targetComponent();
    // Returns the names in the order of the instances, after the rig was saved and the holder
    // updated from it.
    const auto update = [&] {
        save(rig);
        activate(holder);
        run("Commands.Start XRefsBUComputeCmd");
        HString found;
        for (const auto* instance : derived->instances())
            found += ToHString(instance->name()) + " ";
        return found;
    };
    rig->activeAsset()->remove(first);
    EXPECT_EQ(update(), "");
    insertAt(10);
    EXPECT_EQ(update(), "Pin:1 ");
    insertAt(5);
    EXPECT_EQ(update(), "Pin:1 Pin:2 ");
}

// The block isn't open when a colleague saves it, so the news has to come through the drawing's
// reference. Waiting is needed because the program learns of it some time after the save.
TEST_F(LinkedDesignsTest, AnOpenDrawingHearsOfAColleaguesVersion) {
    Document* const block = design("Block");
    const Document* const drawing = drawingOf(block, "Sheet");
    const HString id = ToHString(block->lineageId());
    block->close();
    EXPECT_FALSE(notice(L"outOfDate"));
    run("Store.Colleague save Block");
    Tests::waitUntil([&] { return notice(L"outOfDate").has_value(); });
    EXPECT_TRUE(notice(L"outOfDate"));
    // The colleague hasn't changed the part number, so the new version has to carry the same one
    // as the first.
    EXPECT_EQ(partNumber(Store::versionId(id, 2)), partNumber(Store::versionId(id, 1)));

    run("Commands.Start XRefsBUComputeCmd");
    // The service is slow now, so the report about the colleague's second save hasn't arrived when
    // the update starts. The update must ask for the newest version itself and not rely on what
    // was reported.
    run("Store.Answers slow 200");
    run("Store.Colleague save Block");
    run("Commands.Start XRefsBUComputeCmd");
    run("Store.Answers good");
    EXPECT_TRUE(LinkedDesigns::outOfDateLinks(*drawing).empty()) << "a slow service reports it only later";
}

// The drawing refers to the press, which contains the drive, which contains the shaft. A newer
// drive has to make the drawing out of date although the press wasn't saved again.
TEST_F(LinkedDesignsTest, ADrawingIsOutOfDateWhenAComponentInsideAComponentIsNewer) {
    // Checks the notice and the links together, since either one could lag behind the other.
    const auto isUpToDate = [](const Document* drawing) {
        return !notice(L"outOfDate") && LinkedDesigns::outOfDateLinks(*drawing, true).empty();
    };
    Document* const shaft = design("Shaft");
    addBody(shaft, L"Rod", 8);
    save(shaft);
    Document* const drive = design("Drive", {shaft});
    Document* const press = design("Press", {drive});
    const HString id = ToHString(drawingOf(press, "Press Drawing")->lineageId());
    closeAll();
    Document* drawing = open(id);
    // The rod in the shaft is 8 high and the parts are 4 wide, so the view has 8 / 4 = 2. Once the
    // shaft has been taken out of the drive, the remaining blocks give 1 / 4.
    EXPECT_NEAR(frontShape(drawing), 2, 0.01);
    EXPECT_TRUE(isUpToDate(drawing));

    Document* const changed = open(item("Drive", home).id);
    // Changes the component in the middle, so that the notice has to name the drive rather than
    // the press that the drawing refers to.
    changed->activeAsset()->remove(root(changed)->instances().at(0));
    save(changed);
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    EXPECT_THAT(ToHString(notice(L"outOfDate")->message), HasSubstr("<b>Drive</b>"));
    activate(drawing);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_NEAR(frontShape(drawing), 0.25, 0.01);
    EXPECT_TRUE(isUpToDate(drawing));
    ASSERT_TRUE(drawing->transactionMgr()->undo());
    EXPECT_FALSE(isUpToDate(drawing));
    ASSERT_TRUE(drawing->transactionMgr()->redo());

    // After the update the drive no longer contains the shaft, so a newer shaft doesn't concern
    // the drawing. The pending work is run first, so that a wrong notice would have had its chance
    // to appear.
    run("Store.Colleague save Shaft");
    Application::get()->runPending();
    EXPECT_TRUE(isUpToDate(drawing)) << "the shaft is no longer a part of the drive";
    run("Store.Colleague save Drive");
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    notice(L"outOfDate")->linkAction();
    Tests::waitUntil([&] { return isUpToDate(drawing); });
    EXPECT_TRUE(isUpToDate(drawing));
}

// The lid is derived from the cover and sits in the machine. An update of the machine can't change
// the lid's own design, so it has to name the lid as the design that must be opened and updated.
TEST_F(LinkedDesignsTest, ADerivedComponentInsideAnAssemblyIsUpdatedInItsOwnTab) {
    Document* const cover = design("Cover");
    Document* const lid = newDesign(L"Lid");
    ASSERT_TRUE(LinkedDesigns::derive(*lid, ToHString(cover->lineageId())).isOk());
    save(lid, "Lid");
    Document* const machine = design("Machine", {lid});
    run("Store.Colleague save Cover");
    const auto update = [&](Document* design) {
        activate(design);
        // The command is started as by a click and not as by a script. In this case what it has to
        // say comes as a notice, and a leftover notice from an earlier update would be returned
        // here as well.
        Ku::CommandDefinitionMgr::get()->executeCommand(
            L"XRefsBUComputeCmd", Ku::CommandContext::activeContext(Ku::CommandContext::click));
        return ToHString(notice(L"references_uptodate").value_or(NotificationInfo()).message);
    };
    EXPECT_THAT(update(machine), HasSubstr("<b>Lid</b>"));
    EXPECT_EQ(update(lid), "") << "the notice that nothing is newer is no longer true";
    save(lid);
    // The first update after the save brings the new lid into the machine. The second one then
    // finds nothing to do and must say so.
    update(machine);
    EXPECT_THAT(update(machine), HasSubstr("up to date already"));

    // Chooses version 1 of the lid for the machine. After that, a newer cover must not lead to a
    // request to update the lid, and the update itself must still run without an error.
    const auto link = machine->linkMgr()->linkInfo(lid->lineageId());
    ASSERT_TRUE(
        EarlierVersions::show(*machine, *link, Store::versionId(ToHString(lid->lineageId()), 1)).isOk());
    run("Store.Colleague save Cover");
    activate(machine);
    EXPECT_TRUE(NewerWork::forNotice(*machine).empty()) << "the user has chosen this version";
    run("Commands.Start XRefsBUComputeCmd");
}

// A request to update a component makes sense only if the user could save the component and the
// assembly would then show something new. The test takes away one of these conditions after the
// other and gives it back.
TEST_F(LinkedDesignsTest, NobodyIsAskedToUpdateAComponentInVain) {
    design("Cover");
    Document* const lid = newDesign(L"Lid");
    run("Document.Derive Cover");
    save(lid, "Lid");
    const HString machine = save(design("Machine", {lid}));
    run("Store.Colleague save Cover");
    closeAll();
    // The earlier version of the machine is fixed, so an update of the lid would change nothing
    // there.
    EXPECT_TRUE(NewerWork::forNotice(*open(Store::versionId(machine, 1))).empty())
        << "an earlier version would still show the same";
    run("Commands.Start XRefsBUComputeCmd");
    closeAll();
    const Document* const opened = open(machine);
    const auto isAsked = [&] { return !NewerWork::forNotice(*opened).empty(); };
    // Each pair is what a colleague does and what takes it back. The trash comes last and has no
    // counterpart, since no pass follows that would need the request again.
    const std::pair<const char*, const char*> changes[] = {
        {"lock Lid", "unlock Lid"}, {"role Lid reader", "role Lid editor"}, {"trash Lid", nullptr}};
    for (const auto& [change, end] : changes) {
        SCOPED_TRACE(change);
        // Holds at the start of each pass, so it also proves that the request has returned after
        // the change before was taken back.
        EXPECT_TRUE(isAsked());
        run(HString("Store.Colleague ") + change);
        Tests::waitUntil([&] { return !isAsked(); });
        if (end) {
            run(HString("Store.Colleague ") + end);
            Tests::waitUntil(isAsked);
        }
    }
}

// Sets up two chains to the cover: a drawing of a press with the lid, and a frame with the
// configuration Full of a rack that derives from the lid. Then the source of each chain is
// removed, and an update in between could no longer reach what the user sees.
TEST_F(LinkedDesignsTest, NobodyIsAskedToUpdateWhatADeletedConfigurationOrAMissingSourceShows) {
    design("Cover");
    Document* const lid = newDesign(L"Lid");
    run("Document.Derive Cover");
    save(lid, "Lid");
    Document* const drawing = drawingOf(design("Press", {lid}), "Drawing");
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    run("Document.Derive Lid");
    configure(rack);
    // Configurations are stored in a folder that belongs to the configured design, so the id of
    // Full has to be looked up there.
    const HString full = item("Full", Store::configurationFolderId(save(rack, "Rack"))).id;
    Document* const frame = newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + full);
    save(frame, "Frame");
    run("Store.Colleague save Cover");
    // Counts just the entries that ask for an update of a design in between. Other kinds of
    // entries, such as those for a missing source, may well be there.
    const auto isAsked = [](const Document* open) {
        return std::ranges::count(NewerWork::all(*open), NewerWork::updateBetween, &NewerWork::remedy) > 0;
    };
    EXPECT_TRUE(isAsked(drawing) && isAsked(frame));
    const auto* const table = ConfigurationTable::of(rack);
    // Removing the row and saving deletes the stored configuration that the frame shows. Trashing
    // the press does the same for the source of the drawing.
    table->asset()->remove(table->row(L"Full"));
    save(rack);
    run("Store.Colleague trash Press");
    EXPECT_FALSE(isAsked(drawing) || isAsked(frame)) << "they would still show the same";
}

// Lid and Box both derive from the cover. The machine shows the lid twice, directly and inside a
// frame whose version the user has chosen. The chosen version needs no update, but that must not
// hide that the direct lid does.
TEST_F(LinkedDesignsTest, AllDesignsBetweenAreNamedAlsoIfAChosenVersionShowsTheSame) {
    design("Cover");
    std::vector<Document*> derived;
    for (const HString name : {"Lid", "Box"}) {
        derived.push_back(newDesign(ToIString(name)));
        run("Document.Derive Cover");
        save(derived.back(), name);
    }
    Document* const frame = newDesign(L"Frame");
    run("Document.Derive Lid");
    const HString frameId = save(frame, "Frame");
    // Gives the frame a second version, so that choosing version 1 is a real choice of an earlier
    // one.
    addBody(frame, L"Rod", 2);
    save(frame);
    Document* const machine = newDesign(L"Machine");
    insert(frame, machine);
    insert(derived[1], machine);
    run("Document.Derive Lid");
    save(machine, "Machine");
    auto* const links = machine->linkMgr();
    const IString shownFrame = ToIString(frameId);
    ASSERT_TRUE(
        EarlierVersions::show(*machine, *links->linkTo(shownFrame), Store::versionId(frameId, 1)).isOk());
    links->updateLinkName(links->linkTo(shownFrame), L"first");
    const HString machineId = save(machine);
    closeAll();
    run("Store.Colleague save Cover");
    open(machineId);
    // One cover has made two designs outdated, and the user has to update both. The notice lists
    // them together, and the message of the update below has a reason for each.
    EXPECT_THAT(ToHString(notice(L"outOfDate").value_or(NotificationInfo()).message),
                HasSubstr("<b>Box, Lid</b>"));
    const HString update = ToHString(attempt("Commands.Start XRefsBUComputeCmd").message);
    EXPECT_THAT(update, AllOf(HasSubstr("Box: "), HasSubstr("Lid: ")));
}

// The frame shows the configuration Full, but what can be updated and saved is the rack from which
// it is made. Exactly one entry is expected, with the name of the rack.
TEST_F(LinkedDesignsTest, AConfigurationIsUpdatedInItsConfiguredDesign) {
    design("Cover");
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    run("Document.Derive Cover");
    configure(rack);
    const HString full = item("Full", Store::configurationFolderId(save(rack, "Rack"))).id;
    Document* const frame = newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + full);
    save(frame, "Frame");
    run("Store.Colleague save Cover");
    const auto newer = NewerWork::forNotice(*frame);
    ASSERT_EQ(newer.size(), 1u);
    EXPECT_EQ(newer[0].name, L"Rack") << "nobody can save the configuration itself";
}

// The commands that apply to an inserted component must work for a derived one, too. The one that
// gets the latest version is offered only once a newer version exists, so the test waits for the
// offer after the colleague's save.
TEST_F(LinkedDesignsTest, ADerivedComponentOffersWhatAnInsertedOneDoes) {
    design("Block");
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Block");
    save(holder, "Holder");
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {LogicalSelection::make(ObjectPath(root(holder)->instances().at(0)))});
    EXPECT_TRUE(isOffered(L"ViewComponentInDataPanelCommand"));
    EXPECT_FALSE(isOffered(L"GetLatestComponentCommand"));
    run("Store.Colleague save Block");
    Tests::waitUntil([] { return isOffered(L"GetLatestComponentCommand"); });
    // The design is made read-only, so the update can't be done. A script gets an error, while the
    // command on the component explains the reason in a notice.
    run("Commands.Start EnableReadOnlyCmd");
    EXPECT_NE(attempt("Commands.Start XRefsBUComputeCmd").code, 0) << "a script must not go on";
    run("Commands.Start GetLatestComponentCommand");
    EXPECT_THAT(ToHString(notice(L"references_uptodate").value_or(NotificationInfo()).message),
                HasSubstr("while it is read-only. You have made it read-only for yourself. Make Savable"));
    run("Commands.Start DisableReadOnlyCmd");
    run("Commands.Start GetLatestComponentCommand");
    EXPECT_TRUE(LinkedDesigns::outOfDateLinks(*holder).empty());
    // Getting the latest version changes the holder itself, so the holder has to be saved
    // afterwards.
    EXPECT_TRUE(holder->isDirty());
}

// The casting is derived from a press with a drive with a shaft. Newer parts make it outdated as
// long as the press follows them. Once the press is saved with a chosen version of the drive,
// newer drives and shafts no longer reach the casting.
TEST_F(LinkedDesignsTest, AComponentWhoseVersionWasChosenMakesNoDerivedDesignOutdated) {
    Document* const drive = design("Drive", {design("Shaft")});
    Document* const press = design("Press", {drive});
    Document* const casting = newDesign(L"Casting");
    ASSERT_TRUE(LinkedDesigns::derive(*casting, ToHString(press->lineageId())).isOk());
    // Runs the pending work first, since the state of an instance follows a change only a moment
    // later. Without this the check could still read the state from before.
    const auto isOutdated = [&] {
        Application::get()->runPending();
        return DesignStates::get()->of(*root(casting)->instances().at(0)).has(DesignState::newerVersion);
    };
    EXPECT_FALSE(isOutdated());
    run("Store.Colleague save Shaft");
    EXPECT_TRUE(isOutdated());
    run("Store.Colleague save Drive");
    const auto link = press->linkMgr()->linkInfo(drive->lineageId());
    ASSERT_TRUE(
        EarlierVersions::show(*press, *link, Store::versionId(ToHString(drive->lineageId()), 1)).isOk());
    save(press);
    // Brings the casting to the press that was just saved. From here on, a newer version mark
    // could only come from the parts below the chosen drive.
    ASSERT_TRUE(LinkedDesigns::update(*casting).isOk());
    EXPECT_FALSE(isOutdated());
    for (const char* const each : {"Drive", "Shaft"})
        run(HString("Store.Colleague save ") + each);
    EXPECT_FALSE(isOutdated());
}

// The second body lies completely inside the first one, so no line of it may appear. The curves of
// the three views must be the same as those drawn of the outer body alone.
TEST_F(LinkedDesignsTest, DrawingsLeaveOutWhatIsHidden) {
    Document* const box = newDesign(L"Box");
    addBody(box, L"Outside", 3);
    const auto alone = LinkedGeometry::drawViews(*box);
    box->activeAsset()
        ->create<Geometry::Body>(root(box), L"Inside")
        ->mesh(Shapes::box({1, 0.5, 1}, {3, 1.5, 2}));
    const auto views = LinkedGeometry::drawViews(*box);
    // Stops the test if there aren't three views, since the loop reads both lists with the same
    // index.
    ASSERT_EQ(views.size(), 3u);
    for (std::size_t i = 0; i < views.size(); ++i)
        EXPECT_EQ(views[i].curves, alone[i].curves);
}

// A drawing that is made automatically is a job of its own, and the flag IsAutomatedDrawing marks
// the drawing while the job runs. The test ends the job in different ways: by closing, by
// cancelling, by waiting, and by a save that can't wait.
TEST_F(LinkedDesignsTest, AnAutomatedDrawingIsAJobThatEndsWithItsDrawing) {
    Document* const block = design("Block");
    // Looks the job up at each call and takes the last one, since every run of the command adds
    // another job of this type.
    const auto job = [] {
        return JobManager::Manager::get()->jobsOfType(JobManager::Job::drawingAutomation).back();
    };
    run("KuCommands.AutomatedDrawingCmd");
    EXPECT_EQ(shown()->getCustomFlag("IsAutomatedDrawing"), "true");
    // Asks to close the drawing without a question, so no answer needs to be queued. Closing an
    // unfinished drawing must cancel its job, or the job would go on without a drawing.
    shown()->setCustomFlag("IsForceClose", "true");
    EXPECT_EQ(DocumentUtils::queryClosingDirtyDocument(shown(), nullptr), DocumentUtils::OpCode::done);
    shown()->close();
    EXPECT_TRUE(job()->isCancelled());

    activate(block);
    run("KuCommands.AutomatedDrawingCmd");
    ASSERT_NE(shown(), block);
    // The job carries the name of its drawing. Cancelling it closes the unfinished drawing, so the
    // design it was made from has to come to the front again.
    run("Store.Job cancel \"" + ToHString(shown()->displayName()) + "\"");
    EXPECT_EQ(shown(), block) << "a window without a design would look empty";

    activate(block);
    run("KuCommands.AutomatedDrawingCmd");
    Tests::waitUntil([&] { return job()->complete(); });
    // The finished drawing has four objects, the frame of the sheet and three views. The flag is
    // empty then.
    EXPECT_EQ(root(shown())->children().size(), 4u);
    EXPECT_EQ(shown()->getCustomFlag("IsAutomatedDrawing"), "");

    activate(block);
    run("KuCommands.AutomatedDrawingCmd");
    // A recovery copy must not hold half a drawing, so writing it first completes the views.
    run("Commands.Start AutoSaveFilesCommand");
    EXPECT_EQ(root(shown())->children().size(), 4u) << "a recovery copy has all views";

    activate(block);
    run("KuCommands.AutomatedDrawingCmd");
    // The same holds for a save by the user: it completes the job, and the stored drawing has the
    // frame and the three views.
    run("Dashboard.SaveCmd Early Sheet");
    EXPECT_TRUE(job()->complete());
    run("Store.Tree");  // waits for the upload
    closeAll();
    EXPECT_EQ(root(open(item("Sheet", home).id))->children().size(), 4u) << "a save has all views";
}

// The job starts with the old version, and the drawing is updated before the job has ended. When
// the job then finishes, it must not put the views of the old version over the new ones, so the
// shape has to be 8 / 4 and not 1 / 4.
TEST_F(LinkedDesignsTest, AnAutomatedDrawingThatIsUpdatedMeanwhileKeepsTheNewViews) {
    Document* const block = design("Block");
    const HString part = ToHString(block->lineageId()),
                  whole = ToHString(design("Holder", {block})->lineageId());
    addBody(block, L"Tower", 8);
    save(block);
    closeAll();
    // For the block, version 1 is itself outdated. For the holder, version 1 is the newest, and
    // the outdated part is the block inside it. Both ways have to lead to the new views.
    for (const HString& source : {part, whole}) {
        open(Store::versionId(source, 1));
        run("KuCommands.AutomatedDrawingCmd");
        Document* const drawing = shown();
        run("Commands.Start XRefsBUComputeCmd");
        // Makes sure that the update really happened while the job was still running. Without this
        // the test could pass without reaching the case that it is about.
        EXPECT_EQ(drawing->getCustomFlag("IsAutomatedDrawing"), "true");
        Tests::waitUntil([&] { return drawing->getCustomFlag("IsAutomatedDrawing").empty(); });
        EXPECT_NEAR(frontShape(drawing), 2, 0.01) << source;
    }
}

// The user agrees to lose an unfinished drawing, but while the question is shown, the drawing
// becomes complete. The agreement no longer fits then, so the program has to ask again, and
// without an answer it must stay open.
TEST_F(LinkedDesignsTest, ADrawingThatIsFinishedWhileTheUserQuitsIsNotLost) {
    struct Finish : Ku::MessageBoxEventSite {
        explicit Finish(Document* drawing) : drawing(drawing) {
            Ku::MessageBoxEventSource::get()->subscribe(this);
        }
        // Clears the flag as soon as any question appears, which is what the job does when it
        // completes the drawing.
        void messageBoxShown(Ku::MessageBoxEvent&) override {
            drawing->setCustomFlag("IsAutomatedDrawing", {});
        }
        Document* const drawing;
    };
    design("Block");
    run("KuCommands.AutomatedDrawingCmd");
    Document* const drawing = shown();
    drawing->markChange();
    const Finish finish(drawing);
    // One answer is queued for the question about the unfinished drawing. The second question,
    // about the changes in the now finished drawing, finds none.
    Ku::ScriptedAnswers::get()->add(L"Quit Anyway");
    EXPECT_TRUE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication())
        << "a question without an answer must keep the program open";
    EXPECT_EQ(shown(), drawing);

    // The drawing is unfinished again. `finish` completes it while the user is asked about another design.
    const auto giveUpAnother = [&](const char* name) {
        design(name)->markChange();
        drawing->setCustomFlag("IsAutomatedDrawing", "true");
        Ku::ScriptedAnswers::get()->add(L"Don't Save");
    };
    giveUpAnother("Plate");
    EXPECT_TRUE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_EQ(shown(), drawing);

    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    // Switching to another team closes the open designs as well, so the same rule is checked on
    // that way out.
    drawing->isCloud(true);
    giveUpAnother("Cover");
    Ku::ScriptedAnswers::get()->add(L"Don't Save");  // for the plate, which is still open
    run("Commands.Start UserHubsCommand hub string::" + team.id);
    EXPECT_TRUE(documents->isValid(drawing));
}

// A single answer is queued. If the exit asked about the same drawing twice, the second question
// would have no answer and the exit would be cancelled.
TEST_F(LinkedDesignsTest, TheExitAsksOnceAboutAnUnfinishedDrawing) {
    design("Block");
    run("KuCommands.AutomatedDrawingCmd");
    // A strong reference keeps the object alive after the exit has closed the drawing, so that its
    // state can still be read.
    const StrongRef<Document> drawing = shown();
    Ku::ScriptedAnswers::get()->add(L"Quit Anyway");
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_FALSE(drawing->isOpen());
}

// The block changes while the user is asked about something else. What he has answered doesn't
// cover this change, so the switch must ask about the block before it closes anything.
TEST_F(LinkedDesignsTest, ADesignThatChangesBeforeTheTeamIsSwitchedIsNotLost) {
    struct ChangeDesign : Ku::MessageBoxEventSite {
        explicit ChangeDesign(Document* design) : design(design) {
            Ku::MessageBoxEventSource::get()->subscribe(this);
        }
        // Marks the design as changed whenever a message box appears, and so in the middle of the
        // question about the sheet.
        void messageBoxShown(Ku::MessageBoxEvent&) override { design->markChange(); }
        Document* const design;
    };
    Document* const block = design("Block");
    const ChangeDesign meanwhile(block);
    // The flag alone makes the sheet look like an unfinished drawing, which is enough to bring up
    // the question before the switch.
    design("Sheet")->setCustomFlag("IsAutomatedDrawing", "true");
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    const HString change = "Commands.Start UserHubsCommand hub string::" + team.id;
    Ku::ScriptedAnswers::get()->add(L"Switch Anyway");
    run(change);
    EXPECT_TRUE(documents->isValid(block)) << "a question without an answer must keep the design open";
    // Now the block is changed from the start, so the question about saving it comes first and the
    // one about the unfinished drawing second. The queued answers follow that order.
    Ku::ScriptedAnswers::get()->add(L"Don't Save");
    Ku::ScriptedAnswers::get()->add(L"Switch Anyway");
    run(change);
    EXPECT_EQ(documents->documents(), 0);
}

// The user first declines to save the pin. Then the rack, which contains the pin, changes during a
// later question and is saved on closing, which saves the pin with it. The earlier refusal must
// leave no mark on the pin that would close it without a question next time.
TEST_F(LinkedDesignsTest, AComponentThatIsSavedAfterAllIsNotClosedUnaskedLater) {
    struct ChangeAssembly : Ku::MessageBoxEventSite {
        explicit ChangeAssembly(Document* assembly) : assembly(assembly) {
            Ku::MessageBoxEventSource::get()->subscribe(this);
        }
        void messageBoxShown(Ku::MessageBoxEvent& event) override {
            // Reacts just to the question about the unfinished drawing. At the earlier question
            // about the pin, nothing may change yet.
            if (event.box->text().find(L"drawing automation") == IString::npos)
                return;
            assembly->markChange();
            // From now on changed designs are saved on closing without a question, so the rack is
            // saved with its component.
            AutoSaveOptionsGroup::get()->performAutoSaveOnClose(true);
        }
        Document* const assembly;
    };
    Document* const pin = design("Pin");
    const HString lineage = ToHString(pin->lineageId());
    const ChangeAssembly meanwhile(design("Rack", {pin}));
    design("Sheet")->setCustomFlag("IsAutomatedDrawing", "true");
    addBody(pin, L"Head", 2);
    Ku::ScriptedAnswers::get()->add(L"Don't Save");
    Ku::ScriptedAnswers::get()->add(L"Quit Anyway");
    click({L"goOnButton", L"goOnButton"});  // quits during the upload
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    // Removes clicks that weren't needed, and the option is set back below, so that neither
    // affects what follows.
    Ku::DialogScript::get()->clear();
    AutoSaveOptionsGroup::get()->performAutoSaveOnClose(false);
    const Document* const again = open(lineage);
    ASSERT_TRUE(again);
    // The pin has its block and the head. The mark IsForceClose must be empty, or a later close of
    // the pin would skip its question.
    EXPECT_EQ(root(again)->bodies().size(), 2u) << "the assembly was saved with its component";
    EXPECT_EQ(again->getCustomFlag("IsForceClose"), "");
}

// Resembles the test before, but the rack changes even later: the questions have been answered,
// and the exit is already closing the sheet. Saving the rack then saves the pin, whose changes the
// user had declined.
TEST_F(LinkedDesignsTest, AComponentThatIsSavedDuringTheExitIsNotClosedUnaskedLater) {
    struct ChangeAssembly : DocumentEventSite {
        ChangeAssembly(Document* closed, Document* assembly) : closed(closed), assembly(assembly) {
            DocumentEventSource::get()->subscribe(this);
        }
        // Changes the rack at the moment when the sheet closes and at no other closing.
        void documentClosing(DocumentEvent& event) override {
            if (event.document() == closed)
                assembly->markChange();
        }
        const Document* const closed;
        Document* const assembly;
    };
    Document* const pin = design("Pin");
    const HString lineage = ToHString(pin->lineageId());
    Document* const rack = design("Rack", {pin});
    Document* const sheet = design("Sheet");
    const ChangeAssembly meanwhile(sheet, rack);
    addBody(pin, L"Head", 2);
    sheet->markChange();
    // Two designs are given up first, the pin and the sheet. The third answer is for the rack,
    // which is changed only after the sheet has begun to close.
    for (const wchar_t* const answer : {L"Don't Save", L"Don't Save", L"Save"})
        Ku::ScriptedAnswers::get()->add(answer);
    click({L"save"});
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    const Document* const again = open(lineage);
    ASSERT_TRUE(again);
    EXPECT_EQ(root(again)->bodies().size(), 2u) << "the assembly was saved with its component";
    EXPECT_EQ(again->getCustomFlag("IsForceClose"), "");
}

// A template holds only the frame of the sheet, while the drawing that it is made from stays open,
// changed and never saved. The first attempt is cancelled in the dialog and must end with an
// error.
TEST_F(LinkedDesignsTest, ATemplateIsTheSheetAloneAndLeavesTheDrawingAsItIs) {
    design("Block");
    run("KuCommands.NewDrawingFromDesignCmd");
    Document* const drawing = shown();
    click({L"CancelButton"});
    EXPECT_NE(attempt("Document.SaveDrawingTemplate A3").code, 0);
    click({L"SaveButton"});
    run("Document.SaveDrawingTemplate A3");
    EXPECT_EQ(shown()->documentName(), L"A3");
    // Saves the template that is shown now once more without giving a name, with the text as its
    // description. This has to become version 2 of the same item and not a second template.
    run("Document.SaveDrawingTemplate \"\" Again");
    waitForUploads();
    EXPECT_TRUE(drawing->isDirty() && !drawing->isOnDisk());
    const Store::Item saved = item("A3", home);
    EXPECT_EQ(saved.extension, "v2t");
    EXPECT_EQ(service.version(Store::versionId(saved.id, 2)).value().description, "Again");
    // Only the frame remains, while a complete drawing has the frame and its views.
    EXPECT_EQ(root(documents->currentDocument())->children().size(), 1u);
}

// The work is cancelled before the design is read, so its components are never fetched. The result
// has to say that it was cancelled; calling the design incomplete would blame its components,
// although none is missing.
TEST_F(LinkedDesignsTest, ADesignWhoseComponentsAreReadWhenTheUserCancelsLacksNone) {
    Document* const rack = newDesign(L"Rack");
    query<Comp::ComponentAssetAdapter>(rack->activeAsset()->adapter())->insert(design("Pin"), root(rack), {});
    const HString lineage = save(rack, "Rack");
    Status status;
    LongWork::run(L"Cancelled", [&](Progress& progress) {
        progress.cancel();
        status = StoredDesign().load(lineage);
    });
    EXPECT_TRUE(status.matchingError("CANCELLED") && status.reported()) << ToHString(status.toString());
    EXPECT_FALSE(status.matchingError("INCOMPLETE"));
}

// A drawing can't be updated because something that it shows is in the trash. The message offers a
// button for the step that helps: opening the rack that contains the missing pin, or restoring the
// rack if that is itself in the trash.
TEST_F(LinkedDesignsTest, AnUpdateOfADrawingOffersWhatBringsItsMissingSourcesBack) {
    Document* const rack = design("Rack", {design("Pin")});
    const HString lineage = ToHString(rack->lineageId());
    Document* const drawing = drawingOf(rack, "Rack sheet");
    addBody(rack, L"Rod", 2);
    save(rack);
    rack->close();
    run("Store.Colleague trash Pin");
    // The click on the remedy is queued before the update, which shows the buttons. The result of
    // the update isn't checked, since these calls are about what the button does.
    const auto update = [&](const wchar_t* remedy) {
        activate(drawing);
        click({remedy});
        attempt("Commands.Start XRefsBUComputeCmd");
    };
    update(L"openDesignBtn");
    ASSERT_NE(shown(), drawing);
    EXPECT_EQ(ToHString(shown()->lineageId()), lineage);

    shown()->close();
    run("Store.Colleague trash Rack");
    activate(drawing);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("It is in the trash."));
    update(L"restoreBtn");
    // The restoring takes a moment, so the test waits until the service no longer lists the rack
    // in the trash.
    Tests::waitUntil([&] { return !service.item(lineage)->trashed; });
    EXPECT_FALSE(service.item(lineage)->trashed);
}

// The pin has a newer version but lies in the trash, so nobody can bring that version into the
// designs that contain it. They have to report the reason once, and whatever else can be updated
// must be updated.
TEST_F(LinkedDesignsTest, AChangedPartInTheTrashIsReportedAndHoldsUpNoUpdate) {
    Document* const pin = design("Pin");
    Document* const block = design("Block");
    Document* const rack = design("Rack", {pin});
    Document* const drawing = drawingOf(rack, "Rack sheet");
    Document* const room = design("Room", {rack});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rack");
    run("Document.Derive Block");
    save(holder, "Holder");
    run("Store.Colleague save Pin");
    run("Store.Colleague trash Pin");
    addBody(block, L"Tower", 8);
    save(block);

    activate(drawing);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("Pin]\t\tIt is in the trash."));
    EXPECT_TRUE(NewerWork::forNotice(*drawing).empty() && LinkedDesigns::outOfDateLinks(*drawing).empty())
        << "nobody can update the drawing now";
    // The file has a single command, which is then replayed. This gives the update a third way to
    // run, beside the direct command and the click.
    const auto steps = Tests::newFolder() / "steps.txt";
    FileUtil::writeFile(steps, "Commands.Start XRefsBUComputeCmd");
    for (Document* const older : {drawing, room, rack, holder}) {
        SCOPED_TRACE(ToHString(older->displayName()));
        activate(older);
        const HString message = ToHString(attempt("Commands.Start XRefsBUComputeCmd").message);
        EXPECT_THAT(message, testing::StartsWith("Pin: It is in the trash."));
        // The message begins with the pin at position 0. Searching from position 1 finds a second
        // mention, which would mean that the same reason was reported along two ways.
        EXPECT_EQ(message.find("Pin", 1), HString::npos) << message;
        if (older == rack)
            continue;  // the user sees the error itself
        // A replay goes on after such an update and leaves a notice, while the direct command
        // above has ended with an error.
        run("Transcripting.Replay \"" + steps.string() + '"');
        EXPECT_TRUE(notice(L"references_uptodate"));
        Ku::CommandDefinitionMgr::get()->executeCommand(
            L"XRefsBUComputeCmd", Ku::CommandContext::activeContext(Ku::CommandContext::click));
        EXPECT_THAT(ToHString(notice(L"references_uptodate").value_or(NotificationInfo()).message),
                    HasSubstr("<b>Pin</b>: It is in the trash."));
    }
    // The holder derives from the rack and from the block. The tower of 8 must have arrived from
    // the block although the rack couldn't be updated.
    EXPECT_EQ(root(holder)->bounds().size().z, 8);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("Rack >> Pin]\t\tIt is in the trash."));
}

// The holder derives from three designs that have all changed, and also contains a cover that
// derives from the block. Two of the sources can't be read, directly or because of their parts,
// while the block can, so the update has to do that part and list a reason for the others.
TEST_F(LinkedDesignsTest, ADerivedDesignIsUpdatedExceptFromSourcesThatCannotBeRead) {
    Document* const rack = design("Rack", {design("Frame", {design("Pin"), design("Bolt")})});
    const std::vector<Document*> sources{design("Lid"), rack, design("Block")};
    Document* const cover = newDesign(L"Cover");
    run("Document.Derive Block");
    save(cover, "Cover");
    Document* const holder = newDesign(L"Holder");
    for (const char* const name : {"Lid", "Rack", "Block"})
        run(HString("Document.Derive ") + name);
    insert(cover, holder);
    save(holder, "Holder");
    for (Document* const source : sources) {
        addBody(source, L"Tower", 8);
        save(source);
    }
    // After the last change, the rack is called Pin like one of its own parts. The expected text
    // Pin: Pin: thus names the renamed rack first and the missing part second.
    for (const char* const change : {"trash Lid", "trash Pin", "trash Bolt", "rename Rack Pin"})
        run(HString("Store.Colleague ") + change);
    activate(holder);
    // The added line break lets the first line be found in the same way as the others, so that the
    // texts below match only at the start of a line.
    const HString message = "\n" + ToHString(attempt("Commands.Start XRefsBUComputeCmd").message);
    EXPECT_THAT(message,
                AllOf(HasSubstr("\nLid: It is in the trash."), HasSubstr("\nPin: Pin: It is in the trash."),
                      HasSubstr("\nPin: Bolt: It is in the trash."),
                      HasSubstr("\nCover: It contains parts of others that have newer changes.")));
    Ku::CommandDefinitionMgr::get()->executeCommand(
        L"XRefsBUComputeCmd", Ku::CommandContext::activeContext(Ku::CommandContext::click));
    EXPECT_THAT(ToHString(notice(L"references_uptodate").value_or(NotificationInfo()).message),
                HasSubstr("<b>Cover</b>"));
    // The instances are in the order in which they were derived: 0 is the lid and 1 the rack,
    // which keep their old height below 8, and 2 is the block, which has got its tower.
    const auto height = [&](int i) { return root(holder)->instances().at(i)->bounds().size().z; };
    EXPECT_LT(height(0), 8);
    EXPECT_LT(height(1), 8);
    EXPECT_EQ(height(2), 8);
}

// The frame is uploaded alone, while its pin is only a file of this computer. Deriving from the
// frame would need the pin, so the refusal has to name the pin and the reason, and not just the
// frame.
TEST_F(LinkedDesignsTest, TheReasonAgainstADerivedDesignNamesTheComponentThatIsInNoProject) {
    const auto folder = Tests::newFolder();
    const HString pin = (folder / "pin.v3d").string(), frame = (folder / "frame.v3d").string();
    newDesign(L"Pin");
    run("Document.Save " + pin);
    newDesign(L"Frame");
    run("Commands.Start VeltraImportCommand path string::" + pin);
    run("Document.Save " + frame);
    closeAll();
    click({L"uploadButton"});
    attempt("Commands.Start UploadCommand append string::true path string::" + frame);
    waitForUploads();
    newDesign(L"Other");
    EXPECT_THAT(ToHString(attempt("Document.Derive frame").message), HasSubstr("Pin: It is in no project"));
}

// The rack and its pin would both have something to report. As the rack can't be had at all, the
// newer pin inside it is of no use to the user and must not be mentioned.
TEST_F(LinkedDesignsTest, AReportNamesAMissingSourceAndNotItsChangedParts) {
    Document* const drawing = drawingOf(design("Rack", {design("Pin")}), "Sheet");
    run("Store.Colleague save Pin");
    run("Store.Colleague trash Rack");
    activate(drawing);
    EXPECT_THAT(run("Document.DumpOODReferences"),
                AllOf(HasSubstr("Rack]\t\tIt is in the trash."), Not(HasSubstr("Pin"))));
}

// The newer pin lies in a rack that lies in the room. The room could be updated, but the rack in
// the trash stands between it and the pin, so the line is about the pin and gives the rack as the
// reason.
TEST_F(LinkedDesignsTest, AReportSaysThatAChangedPartIsHeldUpByAnAssemblyInTheTrash) {
    Document* const drawing = drawingOf(design("Room", {design("Rack", {design("Pin")})}), "Sheet");
    run("Store.Colleague save Pin");
    run("Store.Colleague trash Rack");
    activate(drawing);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("Room >> Pin]\t\tRack: It is in the trash."));
}

// The pin lies directly in the room here, and the rack in the trash is another component beside
// it, shown in a chosen version. It still holds up the pin, so the line has to name it.
TEST_F(LinkedDesignsTest, AReportSaysThatAChangedPartIsHeldUpByAChosenVersionOfADesignInTheTrash) {
    Document* const rack = design("Rack");
    Document* const room = design("Room", {rack, design("Pin")});
    // Gives the rack a second version, so that version 1, which is chosen for the room below, is
    // an earlier one.
    save(rack);
    const auto link = room->linkMgr()->linkTo(rack->lineageId());
    ASSERT_TRUE(
        EarlierVersions::show(*room, *link, Store::versionId(ToHString(rack->lineageId()), 1)).isOk());
    save(room);
    Document* const drawing = drawingOf(room, "Sheet");
    run("Store.Colleague save Pin");
    run("Store.Colleague trash Rack");
    activate(drawing);
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("Room >> Pin]\t\tRack: It is in the trash."));
}

// The configuration Full first gets a newer version and then disappears with its row. Both would
// make the drawing outdated, but only the deletion is of use, so the report has to have a single
// line.
TEST_F(LinkedDesignsTest, AReportNamesADeletedPartOnceAlsoIfItHasANewerVersion) {
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    configure(rack);
    const HString full = item("Full", Store::configurationFolderId(save(rack, "Rack"))).id;
    Document* const room = newDesign(L"Room");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + full);
    save(room, "Room");
    Document* const drawing = drawingOf(room, "Sheet");
    addBody(rack, L"Rod", 2);
    save(rack);
    // The stored configuration belongs to its row. Removing the row and saving the rack deletes
    // it, while the room and the drawing still refer to it.
    const auto* const table = ConfigurationTable::of(rack);
    table->asset()->remove(table->row(L"Full"));
    save(rack);
    activate(drawing);
    const HString report = run("Document.DumpOODReferences");
    EXPECT_THAT(report, HasSubstr("Sheet >> Room >> Rack (Full)]\t\tThis configuration was deleted"));
    EXPECT_EQ(std::ranges::count(report, '\n'), 1) << report;
}

// The same configuration is used in three ways: inserted, derived and drawn. After its deletion
// each of the three designs has to say so when it is opened, and an update has to fail with that
// reason.
TEST_F(LinkedDesignsTest, WhatShowsADeletedConfigurationSaysSo) {
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    configure(rack);
    const HString full = item("Full", Store::configurationFolderId(save(rack, "Rack"))).id;
    std::vector<HString> users;
    for (const HString& line :
         {"Commands.Start VeltraImportCommand DashboardImportFile string::" + full, "Document.Derive " + full,
          "Commands.Start NewDrawingFromDesignCommand versionUrn string::" + Store::versionId(full, 1)}) {
        newDesign(L"User");
        run(line);
        // The command can leave another document in front than the one made before it, as for the
        // drawing. What is shown then is saved, and the size of the list gives the three users
        // different names.
        users.push_back(save(shown(), "User " + std::to_string(users.size())));
    }
    const auto* const table = ConfigurationTable::of(rack);
    table->asset()->remove(table->row(L"Full"));
    save(rack);
    closeAll();
    for (const HString& user : users) {
        Document* const opened = open(user);
        SCOPED_TRACE(ToHString(opened->displayName()));
        EXPECT_THAT(ToHString(notice(L"outOfDate").value_or(NotificationInfo()).message),
                    HasSubstr("<b>Rack (Full)</b>, which was deleted"));
        const auto result = attempt("Commands.Start XRefsBUComputeCmd");
        EXPECT_NE(result.code, 0) << "a script must not go on";
        EXPECT_THAT(ToHString(result.message), HasSubstr("Rack (Full): This configuration was deleted"));
        // This save gives the user's design a second version, so version 1, which is opened next,
        // is an earlier one that can't be changed. It must neither show the notice nor fail at the
        // update.
        save(opened);
        closeAll();
        open(Store::versionId(user, 1));
        EXPECT_FALSE(notice(L"outOfDate")) << "nobody can change an earlier version";
        run("Commands.Start XRefsBUComputeCmd");
        closeAll();
    }
}

// The drawing shows a frame with a configuration that was deleted. As long as the newest frame has
// it, the user has to replace it. Once the frame was saved without it, a plain update of the
// drawing removes it, and the report must stop.
TEST_F(LinkedDesignsTest, ADeletedConfigurationThatAnUpdateRemovesIsNotReported) {
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    configure(rack);
    const HString full = item("Full", Store::configurationFolderId(save(rack, "Rack"))).id;
    Document* const frame = design("Frame");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + full);
    save(frame);
    const Document* const drawing = drawingOf(frame, "Drawing");
    const auto* const table = ConfigurationTable::of(rack);
    table->asset()->remove(table->row(L"Full"));
    save(rack);
    const auto isReported = [&] {
        return std::ranges::count(NewerWork::all(*drawing), NewerWork::replace, &NewerWork::remedy) > 0;
    };
    EXPECT_TRUE(isReported());
    frame->activeAsset()->remove(root(frame)->instances().at(0));
    save(frame);
    EXPECT_FALSE(isReported());
}

// Undo after an update leads the drawing back to the earlier version of the configuration, and
// redo to the newer one. In both directions the link has to find its target, so nothing may be
// reported as missing.
TEST_F(LinkedDesignsTest, ADrawingOfAConfigurationLacksNothingAfterUndo) {
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    configure(rack);
    save(rack, "Rack");
    Document* const drawing = drawingOf(rack, "Sheet");
    addBody(rack, L"Rod", 2);
    save(rack);
    activate(drawing);
    run("Commands.Start XRefsBUComputeCmd");
    for (const char* const step : {"Undo", "Redo"}) {
        SCOPED_TRACE(step);
        run("Commands.Start " + HString(step) + "Command");
        EXPECT_FALSE(notice(L"missingReferences"));
        EXPECT_TRUE(MissingXRefUtil::missingLinks(*drawing).empty());
    }
}

// A configuration is stored in a folder of its own that the user doesn't see. A copy that went
// there would be lost to him, so Save As has to propose the folder of the configured design.
TEST_F(LinkedDesignsTest, ACopyOfAConfigurationIsProposedBesideItsDesign) {
    Document* const rack = newDesign(L"Rack");
    addBody(rack, L"Block", 1);
    insert(design("Pin"), rack);
    configure(rack);
    save(rack, "Rack");
    run("Configurations.Open Full");
    click({L"SaveButton"});
    // Started as from the menu, so that the dialog opens with its own proposal. The queued click
    // accepts the name Rack (Full) and the folder as they are.
    Ku::CommandDefinitionMgr::get()->executeCommand(
        L"CyclonSaveAsCommand", Ku::CommandContext::activeContext(Ku::CommandContext::menu));
    waitForUploads();
    EXPECT_EQ(item("Rack (Full)", home).folderId, home);
}

// The drawing is active when the insertion runs. It can show designs but not contain them, so the
// command has to be refused and must leave no instance behind.
TEST_F(LinkedDesignsTest, ADrawingTakesNoComponents) {
    Document* const rack = design("Rack");
    const Document* const drawing = drawingOf(rack, "Rack sheet");
    const auto result = attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" +
                                ToHString(rack->lineageId()));
    EXPECT_THAT(ToHString(result.message), HasSubstr("other designs"));
    EXPECT_TRUE(root(drawing)->instances().empty());
}

// Two reasons against an insertion are checked on the same rack: a design in the trash and a file
// that holds no design. The pin goes in once it has been restored, so the rack ends with one
// instance, which the damaged file must not add to.
TEST_F(LinkedDesignsTest, ADesignThatWasDeletedOrDamagedIsNotInserted) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const Document* const rack = design("Rack");
    run("Store.Colleague trash Pin");
    const auto insert = [&] {
        return attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" + pin);
    };
    EXPECT_THAT(ToHString(insert().message), HasSubstr("in the trash"));
    EXPECT_TRUE(root(rack)->instances().empty());
    ASSERT_TRUE(service.trashItem(pin, false).isOk());
    EXPECT_EQ(insert().code, 0);

    const auto damaged = Tests::newFolder() / "Damaged.v3d";
    ASSERT_TRUE(FileUtil::writeFile(damaged, "no design").isOk());
    EXPECT_NE(attempt("Commands.Start VeltraImportCommand path string::" + damaged.string()).code, 0);
    EXPECT_EQ(root(rack)->instances().size(), 1u);
}

// Follows a design from its conversion through later saves to a copy. The rule that is checked
// throughout: the configured design gets a new id, and its first row takes over the former one, so
// that whatever referred to the design before now refers to the configuration Full.
TEST_F(LinkedDesignsTest, AConvertedDesignBecomesItsFirstConfiguration) {
    Document* const rack = design("Rack");
    const HString former = ToHString(rack->lineageId());
    const HString room = ToHString(design("Room", {rack})->lineageId());
    drawingOf(rack, "Rack sheet");
    configure(rack);
    run("Configurations.Rules on");

    // No answer is queued, so the question about the conversion isn't confirmed.
    attempt("Dashboard.SaveCmd Saved");
    EXPECT_TRUE(rack->isDirty() && !rack->isConfiguredDesign())
        << "the conversion was not confirmed, so the design must stay unchanged";
    // Writes a comment to version 1 under the former id. One is written before the conversion and
    // one after it, and both have to be listed with the configured design.
    const auto comment = [&](const char* text) {
        Store::Comment written{.itemId = former, .version = 1, .text = text};
        EXPECT_TRUE(service.saveComment(written).isOk());
    };
    comment("Before");
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString id = save(rack), members = Store::configurationFolderId(id);
    EXPECT_EQ(item("Rack", home).id, id);
    EXPECT_EQ(item("Full", members).id, former);
    EXPECT_EQ(Store::configuredDesignOf(members), id);
    comment("From a tab that was still open");
    EXPECT_EQ(service.comments(id).size(), 2u);
    // The room and the drawing referred to the design before. Their references must survive, now
    // as references to its first configuration.
    EXPECT_EQ(service.usedBy(former).size(), 2u);
    EXPECT_EQ(std::ranges::count(service.recents(), former, &Store::Item::id), 0)
        << "recent files must list the configured design, not its configuration";
    // The pictures of configurations are made after the save, so the test waits until there is
    // one.
    Tests::waitUntil([&] { return !service.thumbnail(item("Full", members).tipVersionId()).empty(); });
    EXPECT_FALSE(service.thumbnail(item("Full", members).tipVersionId()).empty());
    EXPECT_TRUE(service.search(ownProject().hubId, "Empty").empty());
    EXPECT_EQ(DocumentUtils::getConfigDesignDrawingCounts(rack, true).drawingCount, 1);

    // A row is added, undone and redone, with a save after each step, so its configuration is
    // created, deleted and restored. The list of the stored names has to follow the table each
    // time.
    run("Configurations.Add Third");
    save(rack);
    EXPECT_THAT(names(members), ElementsAre("Empty", "Full", "Third"));
    EXPECT_EQ(item("Full", members).id, former);
    const HString third = item("Third", members).id;
    ASSERT_TRUE(rack->transactionMgr()->undo());
    save(rack);
    EXPECT_THAT(names(members), ElementsAre("Empty", "Full"));
    EXPECT_THAT(ToHString(DesignStates::get()->ask(third).reason()), HasSubstr("deleted from its design"));
    ASSERT_TRUE(rack->transactionMgr()->redo());
    save(rack);
    EXPECT_THAT(ToHString(DesignStates::get()->ask(third).reason()), HasSubstr("changes with its design"));
    EXPECT_EQ(item("Third", members).id, third)
        << "the configuration must return with the same id, since other designs can refer to it";
    // A configuration can be opened but is changed only through its design, so it is read-only.
    // The notice has to give this reason rather than speak of permissions.
    run("Configurations.Open Empty");
    EXPECT_TRUE(shown()->isConfigMember() && shown()->isReadOnly() && !shown()->isConfiguredDesign());
    EXPECT_TRUE(Ku::Commands::Utils::tellWhyUnsavable(shown()));
    EXPECT_THAT(ToHString(notice(L"docutils_unsavable").value().message), HasSubstr("is a configuration"))
        << "a permission wouldn't help";
    EXPECT_EQ(service.recents(1).at(0).id, id);
    const JSONNode row;
    CloudBrowser::Rows().file(row, item("Empty", members));
    EXPECT_EQ(row["parentId"].asHString(), home) << "the folder with the configurations must be hidden";
    EXPECT_FALSE(root(shown())->bodies().at(0)->isVisible());

    // Makes another drawing, this time of the configuration itself, so that the Save As below has
    // a current drawing to take along.
    drawingOf(open(former), "Rack plan");
    activate(rack);
    // The button in the dialog switches off the rules, which the table of the original has on. The
    // copy's table must then have none.
    click({L"IncludeConfigRulesButton"});
    run("Test.Switch selworthSaveasIncludeOutdatedDrawingEnabled off");
    saveAs(L"Shelf");
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(rack->path()); });
    EXPECT_FALSE(ConfigurationTable::of(rack)->hasRules());
    const Store::Item full = item("Full", Store::configurationFolderId(item("Shelf", home).id));
    EXPECT_NE(full.id, former);
    // The copied drawing has to show the configuration Full of the copy and not that of the
    // original, to which the drawing it came from refers.
    EXPECT_EQ(service.references(item("Shelf plan", home).tipVersionId()).at(0).toItemId, full.id);

    // The room was never saved again. It still shows its component through the former id, which
    // leads to a configuration now.
    closeAll();
    const auto* const shownInRoom = root(open(room))->instances().at(0)->targetComponent();
    ASSERT_TRUE(shownInRoom);
    EXPECT_TRUE(shownInRoom->asset()->document()->isConfigMember());
}

// A table exists before the design is converted, and assemblies show the row that was active when
// the design was saved. After the conversion they must show the configuration of that row, not the
// one that is active at the conversion. The cases differ in how the rack gets saved and in who
// converts it.
TEST_F(LinkedDesignsTest, AssembliesKeepTheRowThatTheyShowWhenTheirComponentIsConverted) {
    const HString convert = "Dashboard.SaveCmd Converted";
    const struct {
        const char* name;
        std::vector<HString> saves;
        HString conversion;
    } cases[] = {{"Saved", {"Dashboard.SaveCmd Saved"}, convert},
                 {"Offline",
                  {"KuCommands.WorkOffline 1", "Dashboard.SaveCmd Saved", "KuCommands.WorkOffline 0"},
                  convert},
                 {"Closed", {"KuClientCommands.CloseDocumentCmd"}, convert},
                 {"Colleague", {"Dashboard.SaveCmd Saved"}, "Store.Colleague convert RackColleague"}};
    for (const auto& [name, saves, conversion] : cases) {
        SCOPED_TRACE(name);
        Document* const rack = design(HString("Rack") + name);
        Document* const holder = design(HString("Holder") + name, {rack});
        const HString other = ToHString(design(HString("Other") + name, {rack})->lineageId()),
                      id = ToHString(holder->lineageId());
        // Empty is active when the rack is saved together with the holder, which has a change of
        // its own. The rack isn't dirty afterwards but remains a standard design until the
        // conversion.
        configure(rack);
        run("Configurations.Activate Empty");
        activate(holder);
        addBody(holder, L"Board", 2);
        // Needed for the case in which the holder is closed: it is then saved without a question.
        // The option is set back right after the lines have run.
        AutoSaveOptionsGroup::get()->performAutoSaveOnClose(true);
        for (const HString& line : saves)
            run(line);
        AutoSaveOptionsGroup::get()->performAutoSaveOnClose(false);
        waitForUploads();
        EXPECT_FALSE(rack->isDirty());

        // Activates the other row before the conversion. If the assemblies took the active row,
        // they would show the block, and the test could tell.
        activate(rack);
        run("Configurations.Activate Full");
        // Only the own save asks for a confirmation. The colleague's conversion runs without a
        // question, and an unused answer would be left for a later one.
        if (conversion == convert)
            Ku::ScriptedAnswers::get()->add(L"OK");
        run(conversion);
        waitForUploads();
        closeAll();
        const auto showsBlock = [](const HString& assembly) {
            const auto* const part = root(open(assembly))->instances().at(0)->targetComponent();
            return part->bodies().at(0)->isVisible();
        };
        // Both assemblies show the rack as it was saved last, with the block hidden. Version 1 of
        // the holder was saved before there was a table, so it has to go on showing the block.
        EXPECT_FALSE(showsBlock(id));
        EXPECT_FALSE(showsBlock(other));
        EXPECT_TRUE(showsBlock(Store::versionId(id, 1)));
        closeAll();
    }
}

// Version 1 of the design has two rows. Version 2 adds Large, and then Small is added to version 1
// again and saved as the latest. Both are the third row of the same table, but they are different
// configurations and need different ids.
TEST_F(LinkedDesignsTest, ConfigurationsAddedToTheSameVersionAreNotTakenForEachOther) {
    Document* const rack = design("Rack");
    configure(rack);
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString id = save(rack), members = Store::configurationFolderId(id);
    closeAll();
    Document* const second = open(id);
    run("Configurations.Add Large");
    save(second);
    const HString large = item("Large", members).id;
    closeAll();
    Document* const earlier = open(Store::versionId(id, 1));
    ASSERT_TRUE(earlier);
    run("Configurations.Open Empty");
    EXPECT_EQ(ToHString(shown()->url()), Store::versionId(item("Empty", members).id, 1))
        << "an earlier version opens its configurations as they were then";
    activate(earlier);
    run("Configurations.Add Small");
    // Confirms that the earlier version replaces the newest. The rows are then those of version 1
    // with Small, and Large is gone.
    click({L"save"});
    run("Commands.Start CyclonSaveAsLatestCommand");
    waitForUploads();
    EXPECT_THAT(names(members), ElementsAre("Empty", "Full", "Small"));
    EXPECT_NE(item("Small", members).id, large)
        << "a new configuration must not get the id of a deleted one, to which other designs can refer";
}

// A design that is kept for offline work has to bring its configurations with it, also when new
// versions and new rows come later. The holder is built offline, so it can show only what was
// stored on this computer.
TEST_F(LinkedDesignsTest, ADesignThatIsKeptForOfflineWorkIsInsertedWithItsNewestConfigurations) {
    Document* const kit = newDesign(L"Kit");
    addBody(kit, L"Block", 1);
    configure(kit);
    const HString id = save(kit, "Kit");
    bool isKept = false;
    // Asks for the design to be kept as the data panel would do it. The callback comes later, so
    // the test waits for it before the design is changed.
    CloudBrowser::Aggregator::get()->openTicket("cacheItems", R"({"id": ")" + id + "\"}",
                                                [&](const auto&...) { isKept = true; });
    Tests::waitUntil([&] { return isKept; });
    root(kit)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, 8}));
    run("Configurations.Add New");
    save(kit);
    // Waits until each configuration, including the new one, is on this computer in its newest
    // version. Going offline earlier would leave the insertion with older files or none.
    Tests::waitUntil([&] {
        return std::ranges::all_of(Store::configurationsOf(id), [](const auto& row) {
            const auto file = CloudService::CloudFileStore::get()->fileById(row.second.id);
            return file && file->keepOffline && file->versionNumber == row.second.tipVersion;
        });
    });
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    const Document* const holder = newDesign(L"Holder");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + id);
    EXPECT_EQ(root(holder)->bounds().size().z, 8);
    EXPECT_FALSE(notice(L"outOfDate"));
    // Offline, the rack's save is only stored here, and the configurations follow at the upload.
    // The holder must still learn that its component is behind.
    activate(kit);
    root(kit)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, 9}));
    run("Dashboard.SaveCmd Offline");
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    EXPECT_TRUE(notice(L"outOfDate")) << "configurations are made when their design is uploaded";
    activate(kit);
    EXPECT_THAT(ToHString(attempt("Configurations.Open New").message), HasSubstr("Go online"));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
}

// The uploads fail with 503 at first, so the own conversion waits while a colleague converts the
// same design. Her design then owns the former item as its configuration. The own conversion,
// which arrives later, must make configurations of its own and leave hers where it is.
TEST_F(LinkedDesignsTest, AConversionTakesNoConfigurationOutOfAColleaguesDesign) {
    Document* const rack = design("Rack");
    const HString former = ToHString(rack->lineageId());
    configure(rack);
    run("Store.Answers 503 0 upload");
    Ku::ScriptedAnswers::get()->add(L"OK");
    run("Dashboard.SaveCmd Saved");
    run("Store.Colleague convert Rack");
    const HString hers = Store::configurationFolderId(item("Rack", home).id);
    ASSERT_EQ(service.item(former)->folderId, hers);
    run("Store.Answers good");
    waitForUploads();
    EXPECT_EQ(service.item(former)->folderId, hers);
    EXPECT_EQ(Store::configurationsOf(ToHString(rack->lineageId())).size(), 2u);
}

// The table has a column for the block but none for the lid, and Full is active at the start.
// Hiding the block changes the active row; hiding the lid, which has no column, applies to both
// rows. Each case starts from Full with the block, Empty without it, and the lid in both.
TEST_F(LinkedDesignsTest, WhatTheUserHidesIsHiddenInTheActiveConfiguration) {
    Document* const rack = design("Rack");
    addBody(rack, L"Lid", 2);
    configure(rack);
    Ku::ScriptedAnswers::get()->add(L"OK");  // converts it
    save(rack);
    const auto bodies = root(rack)->bodies();
    const HString block = " " + ObjectPath(bodies[0]).toString(),
                  lid = " " + ObjectPath(bodies[1]).toString();
    const HString hide = "Transcripting.Show false", show = "Transcripting.Show true";
    const HString undo = "Commands.Start UndoCommand", redo = "Commands.Start RedoCommand";
    const HString full = "Configurations.Activate Full", empty = "Configurations.Activate Empty";
    const struct {
        const char* what;
        std::vector<HString> lines;
        const char* shown;
    } cases[] = {
        {"hidden", {hide + block}, "Empty: Lid; Full: Lid; "},
        {"another row is activated", {hide + block, empty, full}, "Empty: Lid; Full: Lid; "},
        {"shown in a row without it", {empty, show + block}, "Empty: Block Lid; Full: Block Lid; "},
        {"undone", {hide + block, empty, undo, undo}, "Empty: Lid; Full: Block Lid; "},
        {"redone", {hide + block, empty, undo, undo, redo, redo}, "Empty: Lid; Full: Lid; "},
        {"not in the table", {hide + lid}, "Empty: ; Full: Block; "},
    };
    for (const auto& [what, lines, shown] : cases) {
        SCOPED_TRACE(what);
        for (const HString& line : lines) {
            run(line);
            // What the user does here changes only the view, so the design is either not dirty or
            // has just steps of that kind. A real change would reserve the design for him.
            EXPECT_TRUE(!rack->isDirty() || StepOrder::areOfView(*rack)) << "looking reserves no design";
        }
        save(rack);
        // The map sorts by the names of the rows, so Empty always comes before Full in the text
        // that is compared.
        std::map<HString, HString> stored;
        for (const auto& [key, row] : Store::configurationsOf(ToHString(rack->lineageId()))) {
            Status status;
            // Reads the stored file of each configuration rather than the open design, so the
            // result shows what others would get.
            const auto design = DesignFile::read(ToIString(service.content(row.tipVersionId())), status);
            ASSERT_TRUE(design);
            for (const auto* const body : root(design.get())->bodies())
                stored[row.name] += body->isVisible() ? " " + ToHString(body->name()) : "";
        }
        HString text;
        for (const auto& [row, names] : stored)
            text += row + ":" + (names.empty() ? " " : names) + "; ";
        EXPECT_EQ(text, shown);
        // Sets the table, the active row and the lid back to the starting point, since the next
        // case uses the same design.
        run("Configurations.Show Full Block on");
        run("Configurations.Show Empty Block off");
        run(full);
        run(show + lid);
        save(rack);
    }
}

// Saves a single row as an independent design, together with the drawings of that row. The result
// must be neither a configuration nor a configured design, and it can be changed.
TEST_F(LinkedDesignsTest, OneConfigurationIsSavedAsAStandardDesignWithItsDrawings) {
    Document* const rack = design("Rack");
    configure(rack);
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString members = Store::configurationFolderId(save(rack));
    drawingOf(open(item("Full", members).id), "Full plan");
    activate(rack);
    // Activating another row leaves something unsaved, which is enough for the command to refuse.
    // Activating Full again and saving makes it possible.
    run("Configurations.Activate Empty");
    EXPECT_NE(attempt("Commands.Start SaveConfigurationAsCommand").code, 0)
        << "the configuration can't be saved while the design has unsaved changes";
    run("Configurations.Activate Full");
    save(rack);

    run("Test.Switch selworthSaveasIncludeOutdatedDrawingEnabled on");
    Document* const plan = open(item("Full plan", home).id);
    // Brings the drawing to the newest configuration. The update may find nothing to change, so
    // the drawing is saved only if it is dirty.
    ASSERT_TRUE(LinkedDesigns::update(*plan).isOk());
    if (plan->isDirty())
        save(plan);
    activate(rack);
    Ku::DialogScript::get()->add(L"editName", L"Single");
    click({L"SaveButton"});
    run("Commands.Start SaveConfigurationAsCommand");
    EXPECT_TRUE(notice(L"save_configuration_as"));
    const Store::Item single = item("Single", home);
    // The copy of the drawing has to refer to the new design, not to the configuration from which
    // the design was made.
    EXPECT_EQ(service.references(item("Single plan", home).tipVersionId()).at(0).toItemId, single.id);
    const Document* const opened = open(single.id);
    EXPECT_FALSE(opened->isConfigMember() || opened->isConfiguredDesign() || opened->isReadOnly());
    EXPECT_TRUE(root(opened)->bodies().at(0)->isVisible());

    activate(rack);
    // Builds the context menu and looks whether the command has added itself. It belongs there for
    // the design as a whole and not while one body is selected.
    const auto isInMenu = [] {
        std::vector<Ku::CommandDefinition*> menu;
        const auto context = Ku::CommandContext::activeContext(Ku::CommandContext::contextMenu);
        command(L"SaveConfigurationAsCommand")->addToContextMenu(context, menu);
        return !menu.empty();
    };
    EXPECT_TRUE(isInMenu());
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {LogicalSelection::make(ObjectPath(root(rack)->bodies().at(0)))});
    EXPECT_FALSE(isInMenu()) << "it saves more than the selected body";
}

// Records a Save As, removes what it has made, and repeats the recording in the reopened design.
// The copied drawing has to appear again, so the recording must hold enough to bring the drawings
// along.
TEST_F(LinkedDesignsTest, ARecordedSaveAsIsRepeatedWithItsDrawings) {
    Document* const block = design("Block");
    const HString lineage = ToHString(block->lineageId());
    drawingOf(block, "Block plan");
    activate(block);
    // The drawing is copied after the design, so each of the two runs has to wait for it. The
    // count of 1 also excludes a second drawing with the same name.
    const auto waitForDrawing = [&] {
        Tests::waitUntil([&] { return std::ranges::count(names(home), "Shelf plan") == 1; });
    };
    const auto steps = Tests::newFolder() / "steps.txt";
    // The recording asks for the file to write to, and this is the answer.
    Ku::ScriptedAnswers::get()->add(ToIString(steps));
    run("Commands.Start StartTranscriptingCommand");
    saveAs(L"Shelf");
    run("Commands.Start StopTranscriptingCommand");
    waitForDrawing();
    // Puts the results of the first run into the trash, so that a Shelf plan that is found later
    // can come only from the replay.
    for (const char* const made : {"Shelf", "Shelf plan"})
        ASSERT_TRUE(service.trashItem(item(made, home).id).isOk());
    closeAll();
    open(lineage);
    run("Transcripting.Replay \"" + steps.string() + '"');
    waitForDrawing();
}

// The drawing of the rack was made when the pin was 1 high. The pin now has a tower of 8, but the
// drawing was never updated. The copy has to be made with the present pin, so its shape is 8 / 4
// and none of its links is outdated.
TEST_F(LinkedDesignsTest, ADrawingThatSaveAsCopiesShowsThePresentComponents) {
    Document* const pin = design("Pin");
    Document* const rack = design("Rack", {pin});
    drawingOf(rack, "Rack plan");
    addBody(pin, L"Tower", 8);
    save(pin);
    activate(rack);
    saveAs(L"Shelf");
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(rack->path()); });
    const Document* const plan = open(item("Shelf plan", home).id);
    EXPECT_NEAR(frontShape(plan), 2, 0.01);
    EXPECT_TRUE(LinkedDesigns::outOfDateLinks(*plan, true).empty());
}

// A part and a configured kit each have a drawing of version 1 and one of version 2. The test
// copies version 1 and then the newest design while its third save is still uploading, and checks
// which drawings come along and what they show.
TEST_F(LinkedDesignsTest, SaveAsBringsTheDrawingsOfWhatItCopies) {
    const auto copyAs = [&](const HString& name) {
        saveAs(ToIString(name).c_str());
        const IString path = shown()->path();
        run("Store.Answers good");
        Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(path); });
        closeAll();
    };
    for (const bool isConfigured : {false, true}) {
        const HString kind = isConfigured ? "Kit" : "Part";
        SCOPED_TRACE(kind);
        Document* const original = design(kind);
        if (isConfigured) {
            configure(original);
            Ku::ScriptedAnswers::get()->add(L"OK");
        }
        const HString id = save(original), first = service.item(id)->tipVersionId();
        const HString drawn = isConfigured ? item("Full", Store::configurationFolderId(id)).id : id;
        // The first sheet is drawn without a change and shows a height of 1. For the second, a
        // tower of 8 is added and saved before it is drawn.
        for (const auto& [sheet, height] : {std::pair(" 1", 0), {" 2", 8}}) {
            closeAll();
            Document* const changed = open(id);
            if (height) {
                addBody(changed, L"Tower", height);
                save(changed);
                closeAll();
            }
            drawingOf(open(drawn), kind + sheet);
        }
        closeAll();

        // Version 1 had only the first sheet, so its copy gets just that one, which still shows
        // the height of 1.
        activate(open(first));
        copyAs("Early " + kind);
        // The last save of the original is still on its way, and makes the copied version an earlier one.
        Document* const newest = open(id);
        addBody(newest, L"Mast", 12);
        activate(newest);
        // The mast of 12 is saved with a slow upload. The copy is made meanwhile, so both sheets
        // have to come along and show 12.
        run("Store.Answers slow 5000 upload");
        run("Dashboard.SaveCmd Saved");
        copyAs("Late " + kind);

        // The parts are 4 wide, so 4 times the shape of the front view gives the height, which is
        // rounded to a whole number. The spaces around the kind select the sheets of the copies,
        // such as Early Part 1, and leave out those of the original.
        std::map<HString, long> heights;
        for (const Store::Item& sheet : service.items(home)) {
            if (sheet.name.find(" " + kind + " ") != HString::npos)
                heights[sheet.name] = std::lround(4 * frontShape(open(sheet.id)));
        }
        EXPECT_THAT(heights,
                    ElementsAre(std::pair("Early " + kind + " 1", 1), std::pair("Late " + kind + " 1", 12),
                                std::pair("Late " + kind + " 2", 12)));
    }
}

// The drawing has been saved on this computer but hasn't reached the project when Save As begins.
// A search at the service alone would miss it, and the copy would be made without its drawing.
TEST_F(LinkedDesignsTest, SaveAsBringsADrawingWhoseFirstSaveIsOnItsWay) {
    Document* const block = design("Block");
    activate(block);
    run("KuCommands.NewDrawingFromDesignCmd");
    run("Store.Answers slow 500 upload");
    run("Dashboard.SaveCmd Saved \"Block plan\"");
    activate(block);
    saveAs(L"Shelf");
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(shown()->path()); });
    EXPECT_THAT(names(home), testing::Contains("Shelf plan"));
}

// Several saves are on their way when Save As begins: the second drawing's first one and the third
// version of the block. The third version arrives in the middle of the copying and must not make
// the drawings of the earlier versions drop out.
TEST_F(LinkedDesignsTest, SaveAsBringsDrawingsWhileSavesArrive) {
    Document* const block = design("Block");
    drawingOf(block, "Block 1");
    addBody(block, L"Tower", 8);
    save(block);
    activate(block);
    run("KuCommands.NewDrawingFromDesignCmd");
    run("Store.Answers slow 500 upload");
    run("Dashboard.SaveCmd Saved \"Block 2\"");
    addBody(block, L"Mast", 12);
    activate(block);
    run("Dashboard.SaveCmd Saved");
    // Holds the copying up at a chosen moment by waiting inside an event. The work is a function,
    // so that the path can be filled in after the struct is made.
    struct Arrival : DocumentEventSite {
        std::function<void()> await;
        void documentSaveAs(DocumentSaveAsEvent& event) override {
            if (event.type == 1)
                await();
        }
    } arrival;
    // The path is captured now, since Save As makes the open document the copy and its path would
    // then be another one.
    arrival.await = [file = Ks::toPath(block->path())] {
        Tests::waitUntil(
            [&] { return CloudService::CloudFileStore::get()->fileByPath(file)->versionNumber == 3; });
    };
    DocumentEventSource::get()->subscribe(&arrival);
    saveAs(L"Shelf");
    // The listener is a local object, and the wait inside it has done its work once the copy is
    // made, so it is taken off before the test goes on.
    DocumentEventSource::get()->unsubscribe(&arrival);
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(shown()->path()); });
    EXPECT_THAT(names(home), testing::IsSupersetOf({"Shelf 1", "Shelf 2"}));
}

// The dialog of Save As has counted two drawings, one for each version of the block. A colleague
// then saves a third version. The copy must still get both, although neither of them belongs to
// the newest version any more.
TEST_F(LinkedDesignsTest, SaveAsBringsAllDrawingsThatItsDialogHasCounted) {
    Document* const block = design("Block");
    drawingOf(block, "Block 1");
    addBody(block, L"Tower", 8);
    save(block);
    drawingOf(block, "Block 2");
    activate(block);
    struct Colleague : DocumentEventSite {
        void documentSaveAs(DocumentSaveAsEvent& event) override {
            if (event.type == 1)
                run("Store.Colleague save Block");
        }
    } colleague;
    DocumentEventSource::get()->subscribe(&colleague);
    saveAs(L"Shelf");
    DocumentEventSource::get()->unsubscribe(&colleague);
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(shown()->path()); });
    EXPECT_THAT(names(home), testing::IsSupersetOf({"Shelf 1", "Shelf 2"}));
}

// Save As in the window brings the drawings along, while saving a copy through the data panel
// doesn't. The choice made in the first must not carry over to the second, so there is no drawing
// named Panel 1.
TEST_F(LinkedDesignsTest, TheDataPanelCopiesNoDrawingsAfterASaveAsWithDrawings) {
    Document* const block = design("Block");
    drawingOf(block, "Block 1");
    activate(block);
    saveAs(L"Shelf");
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(shown()->path()); });
    activate(open(item("Block", home).id));
    EXPECT_TRUE(Ku::Commands::DashboardUtils::SaveCurrentDocumentAs("Panel", "", home));
    waitForUploads();
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(shown()->path()); });
    EXPECT_THAT(names(home), testing::UnorderedElementsAre("Block", "Block 1", "Shelf", "Shelf 1", "Panel"));
}

// The drawing was made of a standard design, which gets its table only afterwards and isn't saved.
// The copy is the first to be stored with configurations, and the copied drawing has to show the
// one from its first row.
TEST_F(LinkedDesignsTest, ADrawingThatSaveAsCopiesShowsOneOfTheNewConfigurations) {
    Document* const rack = design("Rack");
    drawingOf(rack, "Rack plan");
    configure(rack);
    saveAs(L"Shelf");
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(rack->path()); });
    EXPECT_EQ(service.references(item("Shelf plan", home).tipVersionId()).at(0).toItemId,
              item("Full", Store::configurationFolderId(item("Shelf", home).id)).id);
}

// An empty, unsaved design is normally replaced by the next design that is opened. Here it has
// just got a derived component, so it must stay open when the option /open also opens the source.
TEST_F(LinkedDesignsTest, TheEmptyDesignThatDerivesStaysOpenBesideItsSource) {
    design("Block");
    closeAll();
    // A passive reference doesn't keep the design alive, so it becomes empty if the design goes
    // away. The check below can then fail without touching a deleted object.
    const PassiveRef<Document> empty = newDesign(L"Untitled");
    run("Document.Derive Block /open");
    Tests::waitUntil([&] { return shown()->displayName().starts_with(L"Block"); });
    ASSERT_TRUE(empty && empty->isOpen());
    EXPECT_TRUE(root(empty.get())->instances().at(0)->isDerived());
}

// The option /new makes a design and derives the active one into it. If that can't be done, no
// empty design may remain open, which is why the shown design and the number of open designs are
// compared.
TEST_F(LinkedDesignsTest, ADesignGoesIntoANewOneWhichIsShown) {
    Document* const block = newDesign(L"Block");
    EXPECT_NE(attempt("Document.Derive /new").code, 0)
        << "the design was never saved in a project, so no design can be derived from it";
    EXPECT_EQ(shown(), block);
    save(block, "Block");
    const int designs = documents->documents();
    run("KuCommands.WorkOffline 1");
    EXPECT_NE(attempt("Document.Derive /new").code, 0);
    EXPECT_EQ(shown(), block) << "the next save would store an empty design";
    EXPECT_EQ(documents->documents(), designs);
    run("KuCommands.WorkOffline 0");
    run("Document.Derive /new");
    Document* const derived = shown();
    ASSERT_NE(derived, block);
    ASSERT_EQ(root(derived)->instances().size(), 1u);
    EXPECT_TRUE(root(derived)->instances().at(0)->isDerived());

    addBody(block, L"Tower", 8);
    const HString id = save(block);
    closeAll();
    // The block was saved first without a body and then with the tower. Deriving from version 1
    // must therefore give a component without bodies.
    activate(open(Store::versionId(id, 1)));
    run("Document.Derive /new");
    EXPECT_TRUE(root(shown())->instances().at(0)->targetComponent()->bodies().empty())
        << "the user has derived the earlier version that he sees";
}

// A table with one row and no column changes nothing in the design, so the save asks whether it is
// wanted. With Configured, the table and one configuration are stored; with Standard, the table is
// dropped and nothing is made of it.
TEST_F(LinkedDesignsTest, ATableWithoutColumnsIsKeptOnlyOnRequest) {
    for (const bool configured : {false, true}) {
        Document* const plain = design(configured ? "Kept" : "Dropped");
        run("Configurations.Add Only");
        Ku::ScriptedAnswers::get()->add(configured ? L"Configured" : L"Standard");
        const HString id = save(plain);
        EXPECT_EQ(ConfigurationTable::of(plain) != nullptr, configured);
        EXPECT_EQ(names(Store::configurationFolderId(id)).size(), configured ? 1u : 0u);
        if (configured)
            continue;
        // Dropping the table is a step that can be undone. The undo has to bring it back with its
        // row, not in a state from halfway through its creation.
        ASSERT_TRUE(plain->transactionMgr()->undo());
        ASSERT_TRUE(ConfigurationTable::of(plain));
        EXPECT_EQ(ConfigurationTable::of(plain)->rows().size(), 1u)
            << "creating the table must be one step of the history";
        std::ignore = IConfigMemberUtil::get()->takeSaveState(plain, IConfigMemberUtil::configured);
        EXPECT_FALSE(plain->transactionMgr()->canRedo()) << "Redo would delete the table";
    }
}

// A later part number must not change what version 1 has stored. On Save As, the user chooses
// whether the copy shares the number B-2 or gets a new one.
TEST_F(LinkedDesignsTest, EachVersionKeepsItsPartNumber) {
    Document* const block = design("Block");
    const HString id = ToHString(block->lineageId()), first = partNumber(Store::versionId(id, 1));
    EXPECT_FALSE(first.empty());
    run("Document.PartNumber B-2");
    save(block);
    EXPECT_EQ(partNumber(Store::versionId(id, 1)), first);
    EXPECT_EQ(partNumber(Store::versionId(id, 2)), "B-2");

    // The choice is queued before the dialog opens. Shared lets the copy keep B-2, New gives it a
    // number that differs from it.
    Ku::DialogScript::get()->add(L"partNumberType", L"Shared Part Number");
    saveAs(L"Twin");
    EXPECT_EQ(partNumber(item("Twin", home).tipVersionId()), "B-2");
    Ku::DialogScript::get()->add(L"partNumberType", L"New Part Number");
    saveAs(L"Other");
    const HString fresh = partNumber(item("Other", home).tipVersionId());
    EXPECT_NE(fresh, "B-2");
    EXPECT_EQ(ToHString(DocumentUtils::getSharedPartNumber(block, true).value()), fresh)
        << "the stored part number must be the one in the file";
}

// The holder derives from a design of its own kind and from a foreign file. Neither follows by
// itself. The update asks a question because of the foreign file, and if the user declines,
// nothing at all is changed.
TEST_F(LinkedDesignsTest, DerivedComponentsFollowOnRequestAndForeignOnesAfterAQuestion) {
    // Makes a single triangle whose top can be set, so the second version with 50 is larger than
    // the first with 10. Without an id a new file is made, otherwise another version of it.
    const auto upload = [&](const HString& id, const char* top) {
        return addFile({.itemId = id, .folderId = home, .name = "Cast", .extension = "obj"},
                       HString("v 0 0 0\nv 10 0 0\nv 0 0 ") + top + "\nf 1 2 3\n");
    };
    const HString cast = upload({}, "10");
    Document* const block = design("Block");
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Block");
    run("Document.Derive Cast");
    RenameRequest::rename(root(holder)->instances().at(1)->targetComponent(), L"Housing");
    const HString id = save(holder, "Holder");
    // A design can't derive from itself. Inserting the source that it already derives from is
    // refused as well, and the derived component must stay as it was.
    EXPECT_NE(attempt("Document.Derive Holder").code, 0);
    const auto inserted = attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" +
                                  ToHString(block->lineageId()));
    EXPECT_THAT(ToHString(inserted.message), HasSubstr("is derived from this one"));
    ASSERT_EQ(root(holder)->instances().size(), 2u);
    ASSERT_TRUE(root(holder)->instances().at(0)->isDerived());
    // Measures the shown design, so it can be used after reopening, too. For the foreign triangle
    // the size as a whole is compared, since only the fact that it grows matters.
    const auto heights = [&] {
        return std::pair(root(shown())->instances().at(0)->bounds().size().z,
                         root(shown())->instances().at(1)->bounds().diameter());
    };
    const auto before = heights();

    addBody(block, L"Tower", 8);
    save(block);
    upload(cast, "50");
    run("Store.Colleague rename Block Pillar");
    run("Store.Colleague rename Cast Shell");
    closeAll();
    ASSERT_TRUE(open(id));
    EXPECT_TRUE(notice(L"outOfDate"));
    // The new name of the block is shown before any update. The other component keeps Housing,
    // since the user has named it himself.
    EXPECT_EQ(LinkUsers::shownName(*root(shown())->instances().at(0)), L"Pillar:1");
    EXPECT_EQ(LinkUsers::shownName(*root(shown())->instances().at(1)), L"Housing:1");
    // Declines the question about the foreign file. Both components must then stay as they were,
    // including the one that needed no question.
    click({L"gotit_btn"});
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(heights(), before);
    click({L"updateanyway_btn"});
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(heights().first, 8);
    EXPECT_GT(heights().second, before.second);
    EXPECT_EQ(root(shown())->instances().at(0)->name(), L"Pillar:1");
    EXPECT_EQ(root(shown())->instances().at(1)->name(), L"Housing:1") << "the user has chosen this name";
    EXPECT_FALSE(notice(L"outOfDate"));
    ASSERT_TRUE(shown()->transactionMgr()->undo());
    EXPECT_TRUE(notice(L"outOfDate"));
}

// Deletes a component that still has unsaved changes. Until the assembly is saved, the changes
// have to be asked about; the save then stores them and drops the reference, and undo must be able
// to bring both back.
TEST_F(LinkedDesignsTest, ADeletedComponentIsNoReferenceOnceItsChangesAreSaved) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    Document* const holder = design("Holder", {pin});
    pin->close();
    // The pin has no tab any more but is still open because the holder contains it. It can
    // therefore have a change that is saved only through the holder.
    addBody(pin, L"Rod", 2);
    holder->activeAsset()->remove(root(holder)->instances().at(0));
    EXPECT_FALSE(UnsavedWork(holder).isEmpty())
        << "the component has unsaved changes, so closing must ask about them";
    const auto archive = Tests::newFolder() / "Holder.v3z";
    Status status = ExportedDistributedDesignFile(archive).write(*holder, {});
    ASSERT_TRUE(status.isOk());
    // The deleted component must not be packed into an archive, since the holder no longer refers
    // to it.
    EXPECT_FALSE(ZipPackage::open(archive, status)->getRoot()->getPart("Pin.v3d"));
    save(holder);
    EXPECT_FALSE(pin->isDirty());
    EXPECT_TRUE(service.usedBy(id).empty());
    EXPECT_TRUE(LinkMgr::readLinksFromDisk(holder->path()).empty());

    ASSERT_TRUE(holder->transactionMgr()->undo());
    EXPECT_EQ(root(holder)->instances().at(0)->targetComponent(), root(pin));
    save(holder);
    EXPECT_EQ(service.usedBy(id).size(), 1u);

    // Repeats it one level deeper: the frame loses the holder, and with it the changed pin and a
    // washer that was just made in the pin. One save of the frame has to store them all.
    Document* const frame = design("Frame", {holder});
    holder->close();
    addBody(pin, L"Cap", 3);
    const StrongRef<Document> washer = LinkedDesigns::createInPlace(*pin, L"Washer", pin->parentFolderUrn());
    frame->activeAsset()->remove(root(frame)->instances().at(0));
    save(frame);
    EXPECT_FALSE(pin->isDirty())
        << "the save must include the changes inside the deleted component, or they would be lost";
    EXPECT_TRUE(washer->isOnDisk()) << "the pin contains it";
    EXPECT_TRUE(LinkMgr::readLinksFromDisk(frame->path()).empty());
}

// An archive holds the derived design together with its source and the parts of the source. Saving
// just the opened design to the project would leave its source behind, so this is refused with the
// advice to upload the archive.
TEST_F(LinkedDesignsTest, ADerivedDesignFromAnArchiveIsNotSavedWithoutItsSource) {
    design("Rack", {design("Pin")});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rack");
    save(holder, "Holder");
    const auto folder = Tests::newFolder();
    const HString archive = (folder / "Holder.v3z").string(), changed = (folder / "Changed.v3z").string();
    run("KuCommands.ExportCmd " + archive);
    closeAll();
    run("Document.Open " + archive);
    EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved Copy").message), HasSubstr("upload the archive"));
    waitForUploads();
    // The three designs are those from the beginning, so the refused save has added nothing to the
    // project.
    EXPECT_THAT(names(home), testing::UnorderedElementsAre("Holder", "Pin", "Rack"));

    run("KuCommands.ExportCmd " + changed);
    Store::Folder uploaded;
    ASSERT_TRUE(service.createFolder(home, "Uploaded", uploaded).isOk());
    run("Commands.Start UploadCommand path string::" + changed + " folder string::" + uploaded.id);
    waitForUploads();
    EXPECT_THAT(names(uploaded.id), testing::UnorderedElementsAre("Holder", "Pin", "Rack"));
    closeAll();
    open(item("Holder", uploaded.id).id);
    // The uploaded designs have to refer to each other and not to those in the first folder. The
    // tower is added to the uploaded pin and must reach the uploaded holder, which derives from
    // the rack that contains it.
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("up-to-date"));
    Document* const pin = open(item("Pin", uploaded.id).id);
    addBody(pin, L"Tower", 8);
    save(pin);
    Document* const derived = open(item("Holder", uploaded.id).id);
    activate(derived);
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_EQ(root(derived)->bounds().size().z, 8);
}

// The rig contains the rack directly and also a holder that derives from the rack. When the rack
// is changed in the opened archive and exported, the new archive has to contain the changed rack,
// while the holder still shows the old one.
TEST_F(LinkedDesignsTest, AnArchiveFromAnOpenedOneHasTheChangedComponentAndTheSourceOfADerivedDesign) {
    Document* const rack = design("Rack", {design("Pin")});
    Document* const holder = newDesign(L"Holder");
    run("Document.Derive Rack");
    save(holder, "Holder");
    design("Rig", {rack, holder});
    const auto folder = Tests::newFolder(), archive = folder / "Rig.v3z", exported = folder / "Exported.v3z";
    run("KuCommands.ExportCmd " + archive.string());
    closeAll();
    run("Document.Open " + archive.string());
    addBody(root(shown())->instances().at(0)->targetComponent()->asset()->document(), L"Rod", 2);
    run("KuCommands.ExportCmd " + exported.string());
    Store::Folder uploaded;
    ASSERT_TRUE(service.createFolder(home, "Uploaded", uploaded).isOk());
    run("Commands.Start UploadCommand path string::" + exported.string() + " folder string::" + uploaded.id);
    waitForUploads();
    closeAll();
    // The rack had one body and got the rod, so two must have arrived. The holder isn't up to
    // date, because its source has changed since it was derived.
    EXPECT_EQ(root(open(item("Rack", uploaded.id).id))->bodies().size(), 2u);
    open(item("Holder", uploaded.id).id);
    EXPECT_THAT(run("Document.DumpOODReferences"), Not(HasSubstr("up-to-date")));
    closeAll();

    Status status;
    // Removes the pin from the package, so that the archive lacks something that its designs refer
    // to. Exporting it again can't supply the pin, and unpacking the result has to name it.
    const auto package = ZipPackage::open(exported, status);
    package->getRoot()->removePart("Pin.v3d");
    ASSERT_TRUE(package->save(status));
    run("Document.Open " + exported.string());
    addBody(shown(), L"Lid", 3);
    run("KuCommands.ExportCmd " + archive.string());
    EXPECT_THAT(ToHString(ArchiveImport().unpack(archive).toString()), HasSubstr("refer to: Pin"));
}

// The holder reaches the pin in two ways: through the hinge, where it has an unsaved rod, and
// through a stored configuration of the gate, which shows the saved version. Both are needed in
// the archive, so the second one gets a name with a number.
TEST_F(LinkedDesignsTest, AnArchiveHasAChangedComponentBesideTheStoredOneInAConfiguration) {
    Document* const pin = design("Pin");
    Document* const hinge = design("Hinge", {pin});
    Document* const gate = newDesign(L"Gate");
    insert(hinge, gate);
    run("Configurations.Add Full");
    run("Configurations.Show Full Hinge:1 on");
    const HString configured = save(gate, "Gate");
    Document* const holder = design("Holder");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + configured);
    insert(hinge, holder);
    pin->close();
    addBody(pin, L"Rod", 2);
    const auto archive = Tests::newFolder() / "Holder.v3z";
    Status status = ExportedDistributedDesignFile(archive).write(*holder, {});
    ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
    EXPECT_TRUE(ZipPackage::open(archive, status)->getRoot()->getPart("Pin (2).v3d"));
}

// The assembly in which a component was edited becomes dirty when that component is saved. Once
// the component has been deleted from it, a later change and save of the component must leave it
// alone.
TEST_F(LinkedDesignsTest, ASaveChangesOnlyAssembliesThatStillContainTheDesign) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    Status status;
    EIPMgr::get()->startEditInPlace(holder, ObjectPath(root(holder)->instances().at(0)), status);
    addBody(pin, L"Rod", 2);
    EIPMgr::get()->endEditInPlace(holder);
    save(pin);
    EXPECT_TRUE(holder->isDirty());
    holder->activeAsset()->remove(root(holder)->instances().at(0));
    save(holder);
    addBody(pin, L"Cap", 3);
    EXPECT_TRUE(UnsavedWork(holder).changed.empty());
    save(pin);
    EXPECT_FALSE(holder->isDirty());
}

// The holder is saved as a file elsewhere while its pin has unsaved changes. The plain copy is
// refused. The real Save As first stores the pin in the project, where it gets its second version.
TEST_F(LinkedDesignsTest, ChangedComponentsAreSavedWhenTheirAssemblyIsSavedToAnotherFile) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    Document* const holder = design("Holder", {pin});
    pin->close();
    addBody(pin, L"Rod", 2);
    const HString file = '"' + (Tests::newFolder() / "Holder.v3d").string() + '"';
    EXPECT_NE(attempt("Document.CopyToDesktop " + file).code, 0) << "the copy would lack the rod";
    run("KuCommands.SaveDocumentAsCmd " + file);
    waitForUploads();
    EXPECT_EQ(service.versions(id).size(), 2u);
    EXPECT_TRUE(UnsavedWork(holder).isEmpty());

    // The colleague's lock keeps the pin from being saved again, so the shaft stays unsaved. The
    // save has to end with an error for the script, even though the assembly itself could be
    // written.
    run("Store.Colleague lock Pin");
    addBody(pin, L"Shaft", 3);
    EXPECT_NE(attempt("Document.Save").code, 0) << "a script must learn that the shaft isn't saved";
}

// The pin is locked, so the rod can't be stored. The holder no longer contains the pin, so its own
// save must succeed and drop the reference, while the unsaved rod is still remembered.
TEST_F(LinkedDesignsTest, ADeletedComponentIsNoReferenceEvenIfItsChangesCannotBeSaved) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    Document* const holder = design("Holder", {pin});
    pin->close();
    run("Store.Colleague lock Pin");
    addBody(pin, L"Rod", 2);
    holder->activeAsset()->remove(root(holder)->instances().at(0));
    Status status;
    EXPECT_TRUE(holder->save(status));
    waitForUploads();
    EXPECT_FALSE(UnsavedWork(holder).changed.empty()) << "closing must ask about the rod";
    EXPECT_TRUE(service.usedBy(id).empty()) << "others would be told that a component is missing";
    EXPECT_TRUE(LinkMgr::readLinksFromDisk(holder->path()).empty());
}

// The deleted pin was saved along with the holder, but its upload is cancelled while it waits. The
// holder itself has no change, and yet it has to offer Save, as this is the way by which the pin
// can be stored again.
TEST_F(LinkedDesignsTest, ADeletedComponentIsSavedAgainAfterItsUploadWasCancelled) {
    auto* const store = CloudService::CloudFileStore::get();
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    Document* const holder = design("Holder", {pin});
    pin->close();
    addBody(pin, L"Rod", 2);
    holder->activeAsset()->remove(root(holder)->instances().at(0));
    store->stopUploadThreads();
    Status status;
    EXPECT_TRUE(holder->save(status));
    // Finds the pin's upload in the queue by the design's id and cancels just that job. The
    // threads are stopped meanwhile, so the upload can't have begun.
    for (const auto& item : store->getAllQueuedFiles()) {
        if (item.lineageUrn == id)
            EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(item.id)));
    }
    store->startUploadThreads();
    EXPECT_TRUE(holder->isSmudge()) << "Save must be available";
    save(holder);
    waitForUploads();
    EXPECT_EQ(service.versions(id).size(), 2u);
}

// The pin is a file outside any project, and a design in the project can't be saved with it. After
// the pin has been deleted, the save goes through, and the pin's changes are no longer held.
TEST_F(LinkedDesignsTest, ADeletedComponentThatIsInNoProjectNoLongerPreventsSaving) {
    Document* const pin = newDesign(L"Pin");
    Status status;
    ASSERT_TRUE(pin->saveAs(ToIString(Tests::newFolder() / "Pin.v3d"), status));
    Document* const holder = design("Holder");
    insert(pin, holder);
    pin->close();
    addBody(pin, L"Rod", 2);
    EXPECT_FALSE(holder->save(status));
    holder->activeAsset()->remove(root(holder)->instances().at(0));
    save(holder);
    EXPECT_TRUE(UnsavedWork(holder).changed.empty() && !pin->isDirty());
}

// The component is in the trash and its local file is gone, so the assembly opens without it. The
// design must name it by its present name, refuse an export that would lack it, and show it again
// after it was restored.
TEST_F(LinkedDesignsTest, AComponentInTheTrashIsMissingUntilItIsRestored) {
    const HString part = ToHString(design("Part")->lineageId());
    const HString whole = ToHString(design("Whole", {open(part)})->lineageId());
    closeAll();
    // The component is renamed after the assembly was saved. The notice and the reports have to
    // say Bolt, although the assembly has stored the name Part.
    ASSERT_TRUE(service.renameItem(part, "Bolt").isOk());
    ASSERT_TRUE(service.trashItem(part).isOk());
    // Deletes the cached file, as on a computer that has never opened the component.
    std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(part)->localPath);
    Document* const document = open(whole);
    ASSERT_TRUE(document);
    ASSERT_TRUE(notice(L"missingReferences"));
    EXPECT_THAT(ToHString(notice(L"missingReferences")->message),
                HasSubstr("<b>Bolt</b>: It is in the trash"));
    EXPECT_FALSE(root(document)->instances().at(0)->targetComponent());
    // A user who opens the design in the window is asked whether to restore the component.
    Ku::ScriptedAnswers::get()->add(L"Open Without Them");
    Ku::MissingXRefDIUtil::showMissingXRefDialogs(document);
    // The answer was to open without it, so the component must still be in the trash.
    EXPECT_TRUE(service.item(part)->trashed);

    addBody(document, L"Plate", 2);
    const auto file = Tests::newFolder() / "whole.stl";
    const auto exported = TextCommandMgr::get()->executeCommand(
        L"Commands.Start ExportCommand path string::" + ToIString(file));
    EXPECT_THAT(ToHString(exported.message), HasSubstr("these components can't be shown now: Bolt"));
    EXPECT_FALSE(exists(file));
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr("Whole >> Bolt]\t\tIt is in the trash."));
    // A hidden component wouldn't be in the exported file anyway, so its absence must not prevent
    // the export. It is shown again for the checks that follow.
    root(document)->instances().at(0)->isVisible(false);
    run("Commands.Start ExportCommand path string::" + file.string());
    root(document)->instances().at(0)->isVisible(true);

    ASSERT_TRUE(service.trashItem(part, false).isOk());
    // Another design is in front when the notice is used, so the reload has to reach the design to
    // which the notice belongs and not the active one.
    newDesign(L"Other");
    NotificationStore::get()->activate(notice(L"missingReferences")->id);
    Tests::waitUntil([&] { return !notice(L"missingReferences"); });
    EXPECT_TRUE(root(document)->instances().at(0)->targetComponent());
}

// Pin, nut and pin are missing, so none of the three instances has a component that could be
// compared. Replacing all that are alike must go by the links: the first and the third become
// caps, and the nut stays.
TEST_F(LinkedDesignsTest, ReplacingAllAlikeLeavesOtherMissingComponentsAlone) {
    Document* const pin = design("Pin");
    const HString id = ToHString(design("Holder", {pin, design("Nut"), pin})->lineageId());
    const HString cap = ToHString(design("Cap")->lineageId());
    closeAll();
    for (const char* name : {"Pin", "Nut"}) {
        const HString gone = item(name, home).id;
        ASSERT_TRUE(service.trashItem(gone).isOk());
        std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(gone)->localPath);
    }
    const Document* const holder = open(id);
    const auto instances = root(holder)->instances();
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(ObjectPath(instances.at(0)))});
    run("Commands.Start ReplaceComponentCommand path string::" + cap + " ReplaceAllInstances string::1");
    EXPECT_TRUE(instances.at(0)->targetComponent() && instances.at(2)->targetComponent());
    // The replaced instances are numbered as Cap:1 and Cap:2. The nut keeps its name and becomes
    // Cap:3 when it is replaced by itself afterwards.
    EXPECT_EQ(instances.at(0)->name() + instances.at(1)->name() + instances.at(2)->name(),
              L"Cap:1Nut:1Cap:2");
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(ObjectPath(instances.at(1)))});
    run("Commands.Start ReplaceComponentCommand path string::" + cap + " ReplaceAllInstances string::0");
    EXPECT_EQ(instances.at(1)->name(), L"Cap:3");
}

// A link has a name of its own beside the design to which it leads. Here the name is the pin's id,
// but the link leads to the bolt. A later search for the pin must go by where links lead, or it
// would find the bolt's.
TEST_F(LinkedDesignsTest, ALinkThatWasLedToAnotherDesignIsNotTakenForItsFormerOne) {
    Document* const pin = design("Pin");
    Document* const bolt = design("Bolt");
    addBody(bolt, L"Rod", 2);
    save(bolt);
    Document* rig = design("Rig", {bolt, bolt});
    // As after Save As of the component.
    rig->linkMgr()->updateLinkName(rig->linkMgr()->linkTo(bolt->lineageId()), pin->lineageId());
    addBody(rig, L"Rib", 2);
    const HString id = save(rig), pinId = ToHString(pin->lineageId()), boltId = ToHString(bolt->lineageId());
    // Lists which design each instance refers to, by the link and not by the shown component, so
    // that it also works while the component is missing. Instances without a link are left out.
    const auto shown = [&rig] {
        std::vector<HString> designs;
        for (const auto* const instance : root(rig)->instances()) {
            if (const auto link = instance->linkInfo())
                designs.push_back(ToHString(link->lineageId()));
        }
        return designs;
    };
    const HString select = "Selections.Set " + std::to_string(root(rig)->instances().front()->id());
    // Chooses version 1 for the first instance and then replaces it with the pin. Only this one
    // may change, and the second one must still lead to the bolt.
    for (const HString& line :
         {select, HString("Commands.Start ChooseVersionCmd"), HString("Commands.SetInput ChosenVersion 1"),
          HString("Commands.Start CommitCommand"), select,
          "Commands.Start ReplaceComponentCommand path string::" + pinId})
        run(line);
    EXPECT_THAT(shown(), testing::ElementsAre(pinId, boltId));
    closeAll();

    ASSERT_TRUE(service.trashItem(boltId).isOk());
    std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(boltId)->localPath);
    // Derives or inserts the real pin while the bolt is missing. The rig wasn't saved after the
    // replacement, so both stored instances lead to the bolt; both must go on doing so, and the
    // pin needs a link of its own.
    for (const HString& way : {HString("Document.Derive Pin"),
                               "Commands.Start VeltraImportCommand DashboardImportFile string::" + pinId}) {
        Ku::ScriptedAnswers::get()->add(L"Open Without Them");
        rig = open(id);
        run(way);
        EXPECT_TRUE(rig->linkMgr()->linkTo(ToIString(pinId)));
        EXPECT_FALSE(root(rig)->instances().front()->targetComponent());
        EXPECT_EQ(std::ranges::count(shown(), boltId), 2);
        closeAll();
    }
}

// Deleting a row puts its configuration into the trash. The room still refers to it and has to
// show it, both in the window and when the stored design is read for a drawing.
TEST_F(LinkedDesignsTest, AConfigurationThatLeftItsTableIsShownEverywhere) {
    Document* const rack = design("Rack");
    const HString room = ToHString(design("Room", {rack})->lineageId());
    configure(rack);
    Ku::ScriptedAnswers::get()->add(L"OK");
    const HString members = Store::configurationFolderId(save(rack));
    const HString full = item("Full", members).id;
    auto* const table = ConfigurationTable::of(rack);
    table->asset()->remove(table->row(L"Full"));
    save(rack);
    ASSERT_TRUE(service.item(full)->trashed);
    closeAll();
    ASSERT_TRUE(root(open(room))->instances().at(0)->targetComponent());
    StoredDesign stored;
    const Status status = stored.load(room);
    EXPECT_TRUE(status.isOk()) << "no drawing can be made of the design:" << ToHString(status.toString());
}

// The component isn't deleted, but the colleague has moved it into a folder to which the user has
// no access. With the local file gone, it is missing, and the reason has to speak of the folder.
TEST_F(LinkedDesignsTest, AComponentInAFolderThatIsClosedToTheUserIsMissing) {
    const HString part = ToHString(design("Part")->lineageId());
    const HString whole = ToHString(design("Whole", {open(part)})->lineageId());
    closeAll();
    run("Store.Colleague move Part Closed");
    run("Store.Colleague folderRole Part none");
    std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(part)->localPath);
    const Document* const document = open(whole);
    ASSERT_TRUE(document);
    ASSERT_TRUE(notice(L"missingReferences"));
    EXPECT_THAT(ToHString(notice(L"missingReferences")->message), HasSubstr("folder"));
    EXPECT_FALSE(root(document)->instances().at(0)->targetComponent());
}

// Twenty components are missing. The notice has a first line with the number, eight components,
// and a last line with the remaining twelve.
TEST_F(LinkedDesignsTest, TheNoticeAboutManyMissingComponentsStaysShort) {
    Document* const holder = design("Whole");
    for (int i = 0; i < 20; ++i)
        query<Comp::ComponentAssetAdapter>(holder->activeAsset()->adapter())
            ->insert(design("Part " + std::to_string(i)), root(holder), {});
    const HString whole = save(holder);
    closeAll();
    for (int i = 0; i < 20; ++i) {
        const HString part = item("Part " + std::to_string(i), home).id;
        ASSERT_TRUE(service.trashItem(part).isOk());
        std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(part)->localPath);
    }
    ASSERT_TRUE(open(whole));
    const QString message = toQString(notice(L"missingReferences").value().message);
    EXPECT_TRUE(message.startsWith("20 of the designs") && message.endsWith("and 12 more"))
        << message.toStdString();
    // One line for the number, eight for the components and one for the rest are ten lines, with
    // nine breaks between them.
    EXPECT_EQ(message.count("<br>"), 9);
}

// Follows a component that is made inside an assembly: it is stored only when the assembly is
// saved, needs a folder that still exists by then, and is edited in place later. Undo and redo
// must find it although its id changes at the first save.
TEST_F(LinkedDesignsTest, ComponentsMadeInPlaceGetAFolderAndAreSavedAlong) {
    Document* const holder = design("Holder");
    Store::Folder gone;
    ASSERT_TRUE(service.createFolder(home, "Gone", gone).isOk());
    // The new component is meant for a folder that is put into the trash before the save. The save
    // therefore has to ask for another folder; cancelling leaves the assembly changed, and
    // accepting stores the component in the home folder.
    run("Document.NewComponentInPlace Peg " + gone.id);
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {LogicalSelection::make(ObjectPath(root(holder)->instances().at(0)))});
    run("KuCommands.RenameCommand Pin");
    ASSERT_TRUE(service.trashFolder(gone.id).isOk());
    // A recovered component also has a tab.
    root(holder)->instances().at(0)->targetComponent()->asset()->document()->openedForReference(false);
    click({L"cancelButton"});
    attempt("Dashboard.SaveCmd Saved");
    EXPECT_TRUE(holder->isDirty());
    click({L"okButton"});
    const HString id = save(holder), pin = item("Pin", home).id;
    EXPECT_EQ(service.usedBy(pin).size(), 1u);
    // The two steps are the creation and the renaming. Both are undone and redone after the save,
    // so the restored link still comes from the time before the component had its final id.
    ASSERT_TRUE(holder->transactionMgr()->undo(2) && holder->transactionMgr()->redo(2));
    const Comp::Component* const made = root(holder)->instances().at(0)->targetComponent();
    ASSERT_TRUE(made) << "the link doesn't find the component, which has got another lineage at the save";
    addBody(made->asset()->document(), L"Rod", 2);
    // Undo takes the component out of the assembly again, but the rod added to it is still
    // unsaved.
    ASSERT_TRUE(holder->transactionMgr()->undo(2));
    EXPECT_FALSE(UnsavedWork(holder).isEmpty())
        << "the component has unsaved changes, so closing must ask about them";

    closeAll();
    Document* const other = newDesign(L"Other");
    run("Document.NewComponentInPlace Nut");
    ASSERT_TRUE(other->transactionMgr()->undo());
    other->close();
    EXPECT_TRUE(documents->dirtyDocuments().empty())
        << "the new component can't be restored any more, so it must not remain open";

    // A change that was made in place is also saved in the project.
    closeAll();
    Document* const again = open(id);
    Comp::ComponentInstance* const instance = root(again)->instances().at(0);
    ASSERT_TRUE(instance->targetComponent());
    Status status;
    // While the component is edited in place, commands work on it and not on the assembly. The nut
    // goes into it, and the part number P-7 becomes its own.
    EIPMgr::get()->startEditInPlace(again, ObjectPath(instance), status);
    Document* const edited = instance->targetComponent()->asset()->document();
    addBody(edited, L"Shaft", 3);
    run("Document.NewComponentInPlace Nut");
    EXPECT_EQ(instance->targetComponent()->instances().size(), 1u);
    EXPECT_EQ(root(again)->instances().size(), 1u);
    run("Document.PartNumber P-7");
    EXPECT_EQ(PartNumbers::of(*edited), L"P-7");
    EXPECT_NE(PartNumbers::of(*again), L"P-7");
    // Sends the event for a change of tabs by hand, so that the notice about editing in place can
    // be checked for each tab without a window.
    const auto showTab = [](Document* document) {
        DocumentEvent shown(document, Event::after);
        DocumentEventSource::get()->fireDocumentPostActivate(shown);
    };
    showTab(edited);
    EXPECT_FALSE(notice(L"editInPlace")) << "the notice about editing in place belongs to another design";
    showTab(again);
    // The name in the notice has to follow when the component is renamed by somebody else during
    // the session.
    run("Store.Colleague rename Pin Bolt");
    Tests::waitUntil([&] { return notice(L"editInPlace")->message.find(L"<b>Bolt</b>") != IString::npos; });
    EXPECT_EQ(notice(L"editInPlace")->linkUrl, L"executeCommand/EndEditInPlaceCmd");
    EIPMgr::get()->endEditInPlace(again);
    EXPECT_FALSE(notice(L"editInPlace") || EIPMgr::get()->isEditInPlaceSessionActive(again));
    save(again);
    EXPECT_EQ(service.item(pin)->tipVersion, 2);
}

// The peg has never been saved when it is removed, and it is stored only with the save of the
// holder after its removal. Undo then has to lead to the same open design, and the next save has
// to store the reference to the peg.
TEST_F(LinkedDesignsTest, UndoBringsBackANewComponentThatWasSavedAfterItsRemoval) {
    Document* const holder = design("Holder");
    // The strong reference keeps the peg alive for the comparison, even while no design contains
    // it.
    const StrongRef<Document> peg = LinkedDesigns::createInPlace(*holder, L"Peg", holder->parentFolderUrn());
    addBody(peg.get(), L"Rod", 2);
    holder->activeAsset()->remove(root(holder)->instances().at(0));
    save(holder);
    ASSERT_TRUE(holder->transactionMgr()->undo());
    EXPECT_EQ(root(holder)->instances().at(0)->targetComponent(), root(peg.get()));
    save(holder);
    EXPECT_EQ(service.usedBy(item("Peg", home).id).size(), 1u);
}

// The new peg is stored when a copy of its assembly is saved as Variant. The original still refers
// to the peg as it was before it had a place in the project, so saving and reopening the original
// shows whether its link was led to the stored peg.
TEST_F(LinkedDesignsTest, ANewComponentThatIsSavedWithACopyIsAlsoFoundByTheOriginal) {
    Document* const inner = design("Inner");
    Document* const outer = design("Outer", {inner});
    const StrongRef<Document> peg = LinkedDesigns::createInPlace(*inner, L"Peg", inner->parentFolderUrn());
    addBody(peg.get(), L"Rod", 2);
    activate(outer);
    run("Selections.Set " + ObjectPath(root(outer)->instances().at(0)).toString());
    run("Test.Answer Continue");  // about the new component
    run("Test.Dialog editName Variant");
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    const HString id = save(inner);
    closeAll();
    EXPECT_TRUE(root(open(id))->instances().at(0)->linkInfo()->toDocument());
}

// Names in a folder must differ, so new components get the next free number: with a Pin in the
// folder, the two new ones become Pin (2) and Pin (3). None of them may be taken for the existing
// one.
TEST_F(LinkedDesignsTest, NewComponentsWithTheNameOfAnotherDesignGetNumbers) {
    design("Pin");
    Document* const holder = design("Holder");
    run("Document.NewComponentInPlace Pin");
    run("Document.NewComponentInPlace Pin");
    save(holder);
    for (const char* name : {"Pin (2)", "Pin (3)"})
        EXPECT_EQ(service.usedBy(item(name, home).id).size(), 1u) << name;
    EXPECT_TRUE(service.usedBy(item("Pin", home).id).empty());

    // Here the assembly and its new component both want the name Rack at the same save. The
    // component gives way, and the table of configurations has to know it by its new name, number
    // and all.
    newDesign(L"Untitled");
    run("Document.NewComponentInPlace Rack");
    run("Dashboard.SaveCmd Saved Rack");
    waitForUploads();
    EXPECT_EQ(service.usedBy(item("Rack (2)", home).id).size(), 1u) << "the assembly must keep its name";
    run("Configurations.Add Small");
    run("Configurations.Show Small \"Rack (2):1\" off");
    EXPECT_THAT(run("Configurations.List"), HasSubstr("\tRack (2):1 off"));
}

// New components of a design that is saved as a file are written beside that file. The folder is
// then renamed while the design is open, so the stored paths lead nowhere, and the design has to
// find and save its components at the new place.
TEST_F(LinkedDesignsTest, NewComponentsOfAFileLieBesideItAndAreFoundWhenTheirFolderWasRenamed) {
    const auto folder = Tests::newFolder() / "Parts", renamed = folder.parent_path() / "Renamed";
    std::filesystem::create_directory(folder);
    // Closes the designs and opens the file again, so the result is what the disk has. The set is
    // sorted, which makes the comparison independent of the order of the instances.
    const auto shown = [&](const std::filesystem::path& file) {
        closeAll();
        run("Document.Open \"" + file.string() + '"');
        std::set<IString> names;
        for (const auto* instance : root(documents->document(ToIString(file)))->instances())
            names.insert(instance->targetComponent()->asset()->document()->displayName());
        return names;
    };
    Document* const design = newDesign(L"Untitled");
    run("Document.NewComponentInPlace pin");
    Status status;
    EIPMgr::get()->startEditInPlace(design, ObjectPath(root(design)->instances().at(0)), status);
    run("Document.NewComponentInPlace Core");
    EIPMgr::get()->endEditInPlace(design);
    run("Document.Save \"" + (folder / "Pin.v3d").string() + '"');
    EXPECT_TRUE(std::filesystem::exists(folder / "Core.v3d"));
    run("Document.NewComponentInPlace pin");
    run("Document.Save");
    EXPECT_THAT(shown(folder / "Pin.v3d"), testing::ElementsAre(L"pin (2)", L"pin (3)"))
        << "on a disk that ignores case, pin.v3d would be the assembly itself";

    std::filesystem::rename(folder, renamed);
    // A component that is made after the folder was renamed has to be written to the new folder,
    // together with those that were there before.
    run("Document.NewComponentInPlace Cap");
    run("Document.SaveAs \"" + (renamed / "Pin.v3d").string() + '"');
    EXPECT_THAT(shown(renamed / "Pin.v3d"), testing::ElementsAre(L"Cap", L"pin (2)", L"pin (3)"));

    run("Document.NewComponentInPlace Lid");
    run("Test.Answer Save");
    run("Document.Close");
    EXPECT_TRUE(std::filesystem::exists(renamed / "Lid.v3d"));

    // A changed component has lost its place, too.
    const auto firstPart = [&](const std::filesystem::path& file) {
        return root(documents->document(ToIString(file)))->instances().at(0)->targetComponent();
    };
    // The four are Cap, Lid and the two pins with numbers. The first one then gets a rib, and the
    // folder is renamed once more, so a changed component has to be written at a place that it
    // doesn't know yet.
    EXPECT_EQ(shown(renamed / "Pin.v3d").size(), 4u);
    addBody(firstPart(renamed / "Pin.v3d")->asset()->document(), L"Rib", 2);
    std::filesystem::rename(renamed, folder);
    run("Document.SaveAs \"" + (folder / "Pin.v3d").string() + '"');
    EXPECT_EQ(shown(folder / "Pin.v3d").size(), 4u);
    EXPECT_EQ(firstPart(folder / "Pin.v3d")->bodies().size(), 1u);
}

// The rig was opened only for reference and has no tab, but it has a change that would be lost. It
// stays open when other designs close, and so must the pin that it contains, whichever way the pin
// is closed.
TEST_F(LinkedDesignsTest, AChangedAssemblyWithoutATabKeepsItsComponents) {
    Document* const part = design("Pin");
    design("Holder", {part});
    const HString id = ToHString(design("Rig", {part})->lineageId());
    closeAll();
    newDesign(L"Stays");
    Status status;
    Document* const rig = EarlierVersions::openForReference(service.item(id)->tipVersionId(), status);
    ASSERT_TRUE(rig && rig->openedForReference());
    // The change is what keeps the rig open. Closing another design afterwards gives the program
    // the occasion to close what it no longer needs.
    rig->markChange();
    newDesign(L"Other")->close();
    ASSERT_TRUE(rig->isOpen());
    // Follows the rig's link at each call, so that the pin is found even if it was closed and
    // opened again in between.
    const auto pin = [rig] { return root(rig)->instances().front()->linkInfo()->toDocument(); };
    ASSERT_TRUE(pin() && pin()->isOpen());
    // Gives the pin a tab of its own before it is closed, since closing a tab is another way than
    // dropping a reference.
    pin()->openedForReference(false);
    pin()->close();
    EXPECT_TRUE(pin() && pin()->isOpen()) << "after it was closed in a tab of its own";
    Document* const holder = open(item("Holder", home).id);
    ASSERT_TRUE(holder);
    // Makes the holder the design in which the pin is being changed. When the holder closes, the
    // pin must not go with it, since the rig still needs it.
    pin()->contextDocumentForRWOpen(holder);
    pin()->markChange();
    holder->close();
    EXPECT_TRUE(pin() && pin()->isOpen()) << "after it was changed inside another assembly";
}

// The drawing is a file of this computer, and its design is in the project. The design is removed
// from the cache, so opening the drawing has to fetch it; a shape above 0 shows that the view was
// drawn.
TEST_F(LinkedDesignsTest, ADrawingThatIsAFileOpensWhereItsDesignWasNeverOpened) {
    const HString id = ToHString(design("Pin")->lineageId());
    const auto file = Tests::newFolder() / "Sheet.v2d";
    run("KuCommands.NewDrawingFromDesignCmd");
    run("Document.Save " + file.string());
    closeAll();
    CloudService::CloudFileStore::get()->removeFromCache(id);
    run("KuCommands.OpenDocCmd " + file.string());
    EXPECT_GT(frontShape(shown()), 0);
}

// A deleted file can be written again from the open design, but a whole disk that is gone may come
// back with its files. So the save restores the pin in its existing folder and writes nothing at
// the place of the disk, whether that place is gone or an empty folder.
TEST_F(LinkedDesignsTest, ASaveKeepsAComponentWhoseFileWasDeletedButNotOneWhoseDiskWasRemoved) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder(), disk = folder / "Disk";
    fs::create_directory(disk);
    const std::array parts{folder / "Pin.v3d", disk / "Cap.v3d"};
    for (const auto& part : parts) {
        newDesign(L"Part");
        // The one on the disk shows the other one, too, and can't be saved together with it.
        if (part != parts[0])
            run("Commands.Start VeltraImportCommand path string::" + parts[0].string());
        run("Document.Save " + part.string());
    }
    newDesign(L"Rig");
    for (const auto& part : parts)
        run("Commands.Start VeltraImportCommand path string::" + part.string());
    run("Document.Save " + (folder / "Rig.v3d").string());
    closeAll();
    run("Document.Open " + (folder / "Rig.v3d").string());
    fs::rename(disk, folder / "Removed");
    for (const bool isMountPointLeft : {false, true}) {
        SCOPED_TRACE(isMountPointLeft);
        if (isMountPointLeft)
            fs::create_directory(disk);
        fs::remove(parts[0]);
        // The number is R0 in the first pass and R1 in the second, so the rig has a new change to
        // save each time.
        run("Document.PartNumber R" + std::to_string(isMountPointLeft));
        run("Document.Save");
        EXPECT_TRUE(fs::exists(parts[0]));
        EXPECT_TRUE(!fs::exists(disk) || fs::is_empty(disk)) << "the disk would hide what is saved there";
    }
}

// The assembly is saved to a new place while the disk with its components is gone. The components
// are still open, so the save has to write them beside the new file. The cases differ in how deep
// the pin lies, whether an empty folder is left, and whether the design was ever saved.
TEST_F(LinkedDesignsTest, ANewFileGetsTheComponentsWhoseDiskWasRemoved) {
    namespace fs = std::filesystem;
    const auto place = Tests::newFolder(), disk = place / "Disk";
    const struct {
        const char *name, *opened;  // nothing for a new design
        bool isEmptyFolderLeft;
    } cases[] = {{"Copy", "Pins.v3d", false},
                 {"Beside the place of the disk", "Pins.v3d", true},
                 {"Nested", "Outer.v3d", false},
                 {"First save", "", false}};
    for (const auto& [name, opened, isEmptyFolderLeft] : cases) {
        SCOPED_TRACE(name);
        fs::create_directory(disk);
        const auto target = place / name / "New.v3d";
        fs::create_directory(target.parent_path());
        // Another design has the name that the component would get there.
        newDesign(L"Pin");
        run("Document.Save \"" + (target.parent_path() / "Pin.v3d").string() + '"');
        addBody(newDesign(L"Pin"), L"Block", 1);
        run("Document.Save \"" + (disk / "Pin.v3d").string() + '"');
        // Each round puts the design from the round before into a new one: Pins contains Pin, and
        // Outer contains Pins. The case Nested opens Outer, so both designs below it have to be
        // written.
        for (const auto& [assembly, part] : {std::pair("Pins.v3d", "Pin.v3d"), {"Outer.v3d", "Pins.v3d"}}) {
            newDesign(L"Untitled");
            run("Commands.Start VeltraImportCommand path string::" + (disk / part).string());
            run("Document.Save \"" + (disk / assembly).string() + '"');
        }
        closeAll();
        if (*opened) {
            run("Document.Open \"" + (disk / opened).string() + '"');
        } else {
            newDesign(L"Untitled");
            run("Commands.Start VeltraImportCommand path string::" + (disk / "Pins.v3d").string());
        }
        fs::rename(disk, place / "Removed");
        if (isEmptyFolderLeft)
            fs::create_directory(disk);
        // A design that came from the disk needs Save As to get to the new place. The new one has
        // no file yet, so a plain save with a path is its first save.
        run((*opened ? "Document.SaveAs \"" : "Document.Save \"") + target.string() + '"');
        EXPECT_TRUE(!fs::exists(disk) || fs::is_empty(disk)) << "the disk would hide what is saved there";
        closeAll();

        run("Document.Open \"" + target.string() + '"');
        const Comp::Component* part = root(shown());
        // Goes down to the innermost component, one level for most cases and two for the nested
        // one. The pin has one body there, while the other design named Pin, which was already in
        // the folder, has none.
        while (!part->instances().empty())
            part = part->instances().at(0)->targetComponent();
        EXPECT_EQ(part->bodies().size(), 1u);
        closeAll();
        // Removes both folders, so that the next case can make the disk anew at the same path.
        fs::remove_all(disk);
        fs::remove_all(place / "Removed");
    }
}

// Two assemblies in different folders show the same pin, whose folder is then deleted. Saving one
// of them elsewhere writes the pin to a new place, and the other one, still open, has to follow it
// there.
TEST_F(LinkedDesignsTest, AllAssembliesFollowAPartThatWasSavedElsewhereAfterItsFolderHadGone) {
    namespace fs = std::filesystem;
    const auto place = Tests::newFolder(), gone = place / "Gone", other = place / "B/Other.v3d";
    for (const char* folder : {"Gone", "A", "B"})
        fs::create_directory(place / folder);
    addBody(newDesign(L"Pin"), L"Block", 1);
    run("Document.Save \"" + (gone / "Pin.v3d").string() + '"');
    closeAll();
    for (const fs::path& assembly : {other, place / "A/Rig.v3d"}) {
        newDesign(L"Untitled");
        run("Commands.Start VeltraImportCommand path string::" + (gone / "Pin.v3d").string());
        run("Document.Save \"" + assembly.string() + '"');
    }
    fs::remove_all(gone);
    run("Document.SaveAs \"" + (place / "A/Copy.v3d").string() + '"');
    Document* const open = documents->document(other);
    EXPECT_TRUE(open->isDirty()) << "its file still leads to the folder that has gone";
    // The other assembly is saved and opened again, so that its file is what is tested and not the
    // pin that was still open.
    activate(open);
    run("Document.Save");
    closeAll();
    run("Document.Open \"" + other.string() + '"');
    EXPECT_EQ(root(shown())->instances().at(0)->targetComponent()->bodies().size(), 1u);
}

// Three components lay beside the assembly; now the assembly and the folder with the components
// have both moved. The user shows the program where one of them is, and the other two have to be
// found in the same folder.
TEST_F(LinkedDesignsTest, ComponentsThatWereMovedTogetherAreFoundWithOneOfThem) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder(), assembly = folder / "Rig/Rig.v3d";
    for (const char* name : {"Parts", "Rig"})
        fs::create_directory(folder / name);
    newDesign(L"Untitled");
    for (const char* name : {"Cap", "Lid", "Pin"})
        run(std::string("Document.NewComponentInPlace ") + name);
    run("Document.Save \"" + (folder / "Parts/Rig.v3d").string() + '"');
    closeAll();
    fs::rename(folder / "Parts/Rig.v3d", assembly);
    fs::rename(folder / "Parts", folder / "Moved");

    const auto open = [&](std::initializer_list<IString> answers) {
        closeAll();
        for (const IString& answer : answers)
            Ku::ScriptedAnswers::get()->add(answer);
        run("Document.Open \"" + assembly.string() + '"');
        std::set<IString> names;
        for (const auto* instance : root(documents->document(ToIString(assembly)))->instances()) {
            if (instance->targetComponent())
                names.insert(instance->targetComponent()->asset()->document()->displayName());
        }
        return names;
    };
    // The program asks for the component whose link comes first.
    const auto asked = std::ranges::min(LinkMgr::readLinksFromDisk(ToIString(assembly)), {},
                                        [](const auto& link) { return link->name(); });
    EXPECT_THAT(open({L"OK", ToIString(folder / "Moved" / toPath(asked->toPath()).filename()), L"Open"}),
                ElementsAre(L"Cap", L"Lid", L"Pin"));

    // Afterwards, the user is only asked about references that he has neither saved nor agreed to.
    auto& known = Ku::UIInternalOptionGroup::get()->option<IString>("FilesElsewhere", L"{}");
    // Forgets what the user has agreed to about files elsewhere. What he has saved himself must
    // still open without a question, since the assembly's own file now has the new places.
    known(L"{}");
    run("Document.Save");
    EXPECT_EQ(open({}).size(), 3u);
    known(L"{}");
    // After the agreement was forgotten, one answer is given for the question that may come. The
    // next opening gets none, so it shows that the answer was remembered.
    EXPECT_EQ(open({L"Open"}).size(), 3u);
    EXPECT_EQ(open({}).size(), 3u);
    const fs::path withThree = folder / "Rig.v3d";
    // Keeps the file with three components aside. The open design then loses one and is saved, so
    // the last agreed state has two. Putting the older file back brings a reference that was not
    // agreed to, and without an answer the opening must fail.
    fs::copy(assembly, withThree);
    Document* const design = documents->document(ToIString(assembly));
    design->linkMgr()->removeWithComponents({asked->name()});
    design->markDirty(true);
    run("Document.Save");
    EXPECT_EQ(open({}).size(), 2u);
    closeAll();
    fs::rename(withThree, assembly);
    EXPECT_NE(attempt("Document.Open \"" + assembly.string() + '"').code, 0);
}

// The pin has an unsaved rod that was made inside the holder. Meanwhile the hinge, which contains
// the pin, gets a version without it. Neither an update nor opening the hinge itself may drop the
// pin with its changes.
TEST_F(LinkedDesignsTest, AChangedPartIsKeptThoughAColleagueTakesItOutOfItsComponent) {
    Document* const pin = design("Pin");
    Document* const hinge = design("Hinge");
    const HString id = ToHString(hinge->lineageId());
    insert(pin, hinge);
    save(hinge);
    const HString whole = ToHString(design("Holder", {hinge})->lineageId());
    closeAll();
    Document* const holder = open(whole);
    Document* const part = editInside(holder, {0, 0});

    // Stores version 1 of the hinge, which was saved before the pin was inserted, as its newest
    // version, as if a colleague had taken the pin out.
    Store::NewVersion without;
    without.itemId = id;
    without.file = service.content(Store::versionId(id, 1));
    Store::Version stored;
    ASSERT_TRUE(service.addVersion(without, stored).isOk());
    EXPECT_NE(attempt("Commands.Start XRefsBUComputeCmd").code, 0)
        << "the update would remove a component with unsaved changes, so it must be refused";
    ASSERT_TRUE(open(id));
    EXPECT_TRUE(part->isDirty() && !UnsavedWork(holder).isEmpty())
        << "the component still has unsaved changes, so closing must ask about them";
}

// The pin is changed either inside the hinge's own tab or inside the holder. When the hinge is
// closed, the changes made in it go with it, while those made in the holder belong to the holder
// and must stay.
TEST_F(LinkedDesignsTest, ADesignTakesTheChangesThatWereMadeInsideItAlongWhenItIsClosed) {
    const HString whole = ToHString(design("Holder", {design("Hinge", {design("Pin")})})->lineageId());
    const HString hinge = item("Hinge", home).id;
    for (const bool isInside : {true, false}) {
        closeAll();
        Document* const holder = open(whole);
        Document* const inner = open(hinge);
        editInside(isInside ? inner : holder, isInside ? std::vector{0} : std::vector{0, 0});
        inner->close();
        // With the change made in the hinge, nothing unsaved is left and the pin has its one body
        // again. With the change made in the holder, it remains unsaved and the pin has two.
        EXPECT_EQ(UnsavedWork(holder).isEmpty(), isInside);
        const Comp::Component* const pin =
            root(holder)->instances().at(0)->targetComponent()->instances().at(0)->targetComponent();
        ASSERT_TRUE(pin);
        EXPECT_EQ(pin->bodies().size(), isInside ? 1u : 2u);
    }
}

// The pin has an unsaved cap while the update runs, but nothing newer exists that could replace
// it. The update must then just say so; it may neither refuse nor mark the assembly as changed.
TEST_F(LinkedDesignsTest, AnUpdateWithoutNewsDuringEditInPlaceLeavesTheAssemblyUnchanged) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    addBody(pin, L"Rod", 2);
    save(holder);
    Status status;
    EIPMgr::get()->startEditInPlace(holder, ObjectPath(root(holder)->instances().at(0)), status);
    addBody(pin, L"Cap", 3);
    Ku::CommandDefinitionMgr::get()->executeCommand(
        L"XRefsBUComputeCmd", Ku::CommandContext::activeContext(Ku::CommandContext::click));
    EXPECT_THAT(ToHString(notice(L"references_uptodate").value_or(NotificationInfo()).message),
                HasSubstr("up to date already"));
    EXPECT_FALSE(holder->isDirty());
    EIPMgr::get()->endEditInPlace(holder);
}

// The pin is open in a tab of its own and is edited in place in the holder at the same time.
// Closing the tab must neither end the session nor drop the changes, since the holder still shows
// the pin.
TEST_F(LinkedDesignsTest, EditInPlaceGoesOnInAComponentWhoseTabIsClosed) {
    const HString whole = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    Document* const holder = open(whole);
    Document* const pin = open(item("Pin", home).id);
    Status status;
    EIPMgr::get()->startEditInPlace(holder, ObjectPath(root(holder)->instances().at(0)), status);
    addBody(pin, L"Rod", 2);
    pin->close();
    ASSERT_TRUE(EIPMgr::get()->isEditInPlaceSessionActive(holder));
    // Takes the design from the running session rather than the pointer from before, because
    // closing the tab may have put another object in its place.
    addBody(EIPMgr::get()->editingAsset(holder)->document(), L"Cap", 3);
    EIPMgr::get()->endEditInPlace(holder);
    EXPECT_TRUE(EIPMgr::hasUnsavedCtxChanges(holder))
        << "the component has unsaved changes, so Save As must ask about them";
}

// Undo removes the component that is being edited, so the session has to end, and redo doesn't
// start it again. A session that the user has begun on another component since then must not be
// touched by that.
TEST_F(LinkedDesignsTest, EditInPlaceEndsWhenItsComponentIsRemoved) {
    Document* const pin = design("Pin");
    Document* const bolt = design("Bolt");
    Document* const holder = design("Holder");
    activate(holder);
    insert(bolt, holder);
    insert(pin, holder);
    pin->close();
    // Both paths are taken while both instances exist. The second one leads to the pin, which is
    // the one that undo removes, since it was inserted last.
    const ObjectPath other(root(holder)->instances().at(0)), path(root(holder)->instances().at(1));
    Status status;
    for (int i = 0; i < 2; ++i)
        EIPMgr::get()->startEditInPlace(holder, path, status);
    EXPECT_EQ(holder->refdRWDocChains().size(), 1u);
    ASSERT_TRUE(notice(L"editInPlace"));
    ASSERT_TRUE(holder->transactionMgr()->undo());
    EXPECT_FALSE(notice(L"editInPlace") || EIPMgr::get()->isEditInPlaceSessionActive(holder));
    ASSERT_TRUE(holder->transactionMgr()->redo());
    EXPECT_FALSE(notice(L"editInPlace") || EIPMgr::get()->isEditInPlaceSessionActive(holder));

    ASSERT_TRUE(holder->transactionMgr()->undo());
    EIPMgr::get()->startEditInPlace(holder, other, status);
    ASSERT_TRUE(holder->transactionMgr()->redo());
    EXPECT_EQ(EIPMgr::get()->editingAsset(holder), bolt->activeAsset())
        << "the user has begun to edit this one since";
    EIPMgr::get()->endEditInPlace(holder);
}

// The lever is deleted from the holder, and the pin is then changed inside the holder and also
// inserted into the lever. Saving the lever stores the pin's change as well, after which the
// holder has nothing left to save and must not look changed.
TEST_F(LinkedDesignsTest, SavingARemovedComponentDoesNotChangeItsFormerAssembly) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin, design("Lever")});
    // Changes the lever in place first, so that it is linked to the holder as the design in which
    // it was changed. The deletion and the save have to end this relation.
    Document* const lever = editInside(holder, {1});
    activate(holder);
    const ObjectPath removed(root(holder)->instances().at(1));
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(removed)});
    run("Commands.Start DeleteCommand");
    save(holder);
    editInside(holder, {0});
    insert(pin, lever);
    save(lever);
    EXPECT_FALSE(pin->isDirty());
    EXPECT_FALSE(holder->isDirty()) << "closing it would ask about changes that are all saved";
}

// A rendering at the service can use only what is stored there. The request of the page for the
// design must therefore save the component that was changed in place before it is answered.
TEST_F(LinkedDesignsTest, WhatWasChangedInPlaceIsSavedForACloudRendering) {
    const HString whole = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    Document* const holder = open(whole);
    const Document* const pin = editInside(holder, {0});
    Ku::JavaScriptObject page(UniqueString::find("NimboRenderCommandJsObjectIdentifier", true));
    HString answer;
    Ku::IJavaScriptHandler::dispatch(&page, "RaasRequest", R"({"getDesignContext": true})", answer);
    EXPECT_FALSE(pin->isDirty());
}

// The pin is saved here, but its upload is slow. The answer to the page has to wait until version
// 2 of the pin has arrived, or the rendering would show the pin without the rod.
TEST_F(LinkedDesignsTest, ACloudRenderingWaitsForTheComponentsThatWereSaved) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    activate(holder);
    run("Commands.Start NimboRenderCommand");
    addBody(pin, L"Rod", 2);
    run("Store.Answers slow 1000 upload");
    Status status;
    EXPECT_TRUE(pin->save(status));
    Ku::JavaScriptObject page(UniqueString::find("NimboRenderCommandJsObjectIdentifier", true));
    HString answer;
    Ku::IJavaScriptHandler::dispatch(&page, "RaasRequest", R"({"getDesignContext": true})", answer);
    EXPECT_NE(JSONNode(answer)["urn"].asHString(), "");
    EXPECT_EQ(service.item(ToHString(pin->lineageId()))->tipVersion, 2);
    // Lets the page close the command, so that it is no longer active when the test ends.
    Ku::IJavaScriptHandler::dispatch(&page, "RaasRequest", R"({"doClose": true})", answer);
}

// The hinge remains open after its tab is closed because the door contains it. Since the same
// object is then reused for the next tab, a session that was left in it would come back with it.
TEST_F(LinkedDesignsTest, EditInPlaceEndsWithTheTabOfItsDesign) {
    Document* const hinge = design("Hinge", {design("Pin")});
    const HString part = ToHString(hinge->lineageId()),
                  whole = ToHString(design("Door", {hinge})->lineageId());
    closeAll();
    open(whole);
    Document* const inner = open(part);
    Status status;
    EIPMgr::get()->startEditInPlace(inner, ObjectPath(root(inner)->instances().at(0)), status);
    ASSERT_TRUE(EIPMgr::get()->isEditInPlaceSessionActive(inner));
    inner->close();
    EXPECT_EQ(open(part), inner) << "the component must remain open, since another design shows it";
    EXPECT_FALSE(EIPMgr::get()->isEditInPlaceSessionActive(inner));
}

// Somebody has put the pin into the trash while the user has unsaved changes in it. Saving may
// bring it back only if he agrees; if he cancels, the save fails and the pin stays in the trash.
TEST_F(LinkedDesignsTest, ADeletedComponentComesBackOnlyWhenItsUserWantsIt) {
    const HString whole = ToHString(design("Holder", {design("Pin")})->lineageId());
    const HString pin = item("Pin", home).id;
    closeAll();
    Document* const holder = open(whole);
    editInside(holder, {0});
    ASSERT_TRUE(service.trashItem(pin).isOk());
    Ku::ScriptedAnswers::get()->add(L"Cancel");
    EXPECT_NE(attempt("Dashboard.SaveCmd Saved").code, 0);
    waitForUploads();
    EXPECT_TRUE(service.item(pin)->trashed);
    Ku::ScriptedAnswers::get()->add(L"Bring Back and Save");
    save(holder);
    EXPECT_FALSE(service.item(pin)->trashed);
}

// Signs out while the question is open. The question has to close by itself, the save has to end
// with an error, and no design may remain open.
TEST_F(LinkedDesignsTest, ASignOutEndsTheQuestionAboutADeletedComponent) {
    const HString whole = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    editInside(open(whole), {0});
    ASSERT_TRUE(service.trashItem(item("Pin", home).id).isOk());
    // Without scripted answers the real dialog appears and waits, which the test needs in order to
    // sign out during the question. The scripted answers are switched on again afterwards.
    Ku::ScriptedAnswers::get()->automated(false);
    bool isOut = false;
    QTimer watch;
    watch.callOnTimeout([&] {
        // The exchange is reached only when a modal window is open, and it gives false just once.
        // So the sign-out happens a single time, although the timer goes on, and isOut also
        // records that the question did appear.
        if (QApplication::activeModalWidget() && !std::exchange(isOut, true))
            BaseAuth::globalInstance()->logOut();
    });
    watch.start(10);
    EXPECT_NE(attempt("Dashboard.SaveCmd Saved").code, 0);
    Ku::ScriptedAnswers::get()->automated(true);
    EXPECT_TRUE(isOut);
    EXPECT_EQ(documents->documents(), 0);
}

// A changed pin affects all designs that show it, so saving the door has to save the pin, the
// hinge and the door in this order. The test lets the middle one fail, and then checks that a
// second save completes the rest.
TEST_F(LinkedDesignsTest, WhatShowsAChangedComponentIsSavedAlong) {
    Document* const pin = design("Pin");
    Document* const hinge = design("Hinge", {pin});
    addBody(pin, L"Tip", 1);
    save(pin);
    StoredDesign stored;
    ASSERT_TRUE(stored.load(ToHString(hinge->lineageId())).isOk());
    // These are the block of the hinge and the block and tip of the pin. The hinge itself was
    // saved before the tip existed, so the stored design must be read with the newest pin.
    EXPECT_EQ(visibleBodies(stored.document().activeAsset()).size(), 3u)
        << "the stored design must have the same bodies as the window";

    Document* const door = design("Door", {hinge});
    const auto picture = [&] {
        return FileUtil::readTextFile(service.thumbnail(item("Pin", home).tipVersionId()))
            .value_or(HString());
    };
    Tests::waitUntil([&] { return !picture().empty(); });
    const HString former = picture();
    const ObjectPath way = ObjectPath(root(door)->instances().at(0)).child(root(hinge)->instances().at(0));
    Status status;
    EIPMgr::get()->startEditInPlace(door, way, status);
    ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
    addBody(pin, L"Head", 9);
    EIPMgr::get()->endEditInPlace(door);
    // A save of the door begins with the pin, and then the hinge, which shows the pin. The hinge can't be
    // saved, since a folder is in the place of its file.
    const auto file = toPath(hinge->path()), aside = std::filesystem::path(file) += ".aside";
    // Moves the hinge's file aside and puts a folder with something in it under the same name, so
    // that the file can't be written. It is put back after the failed save.
    std::filesystem::rename(file, aside);
    std::filesystem::create_directories(file / "in the way");
    activate(door);
    EXPECT_NE(attempt("Dashboard.SaveCmd Saved").code, 0);
    EXPECT_FALSE(pin->isDirty());
    std::filesystem::remove_all(file);
    std::filesystem::rename(aside, file);
    EXPECT_TRUE(hinge->isDirty() && door->isDirty())
        << "the save has failed, so both designs must remain changed";
    const HString id = save(door);
    EXPECT_TRUE(UnsavedWork(door).isEmpty()) << "everything is saved, so closing must not ask";
    stored = {};
    ASSERT_TRUE(stored.load(id).isOk());
    // The door and the hinge have one body each, and the pin has three: block, tip and head.
    EXPECT_EQ(visibleBodies(stored.document().activeAsset()).size(), 5u);
    Tests::waitUntil([&] { return picture() != former; });
    EXPECT_NE(picture(), former) << "the picture in the project must show the changed component";
}

// The pin changes while the holder is closed, so the holder's picture in the project shows the old
// pin. Opening the holder is enough to renew it; the holder itself isn't saved.
TEST_F(LinkedDesignsTest, ThePictureOfAnAssemblyFollowsWhatWasSavedWhileItWasClosed) {
    const HString whole = ToHString(design("Holder", {design("Pin")})->lineageId());
    const auto picture = [&] {
        return FileUtil::readTextFile(service.thumbnail(item("Holder", home).tipVersionId()))
            .value_or(HString());
    };
    Tests::waitUntil([&] { return !picture().empty(); });
    closeAll();
    const HString former = picture();
    Document* const pin = open(item("Pin", home).id);
    addBody(pin, L"Tip", 9);
    save(pin);
    closeAll();
    open(whole);
    Tests::waitUntil([&] { return picture() != former; });
    EXPECT_NE(picture(), former);
}

// As long as a version is the newest, its picture follows its components. When a later version
// overtakes it, it gets back the picture from its own save, which is stored in its file as a
// preview.
TEST_F(LinkedDesignsTest, AnOvertakenVersionGetsBackThePictureOfItsSave) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    const HString id = ToHString(holder->lineageId()), first = Store::versionId(id, 1);
    const auto picture = [&](const HString& version) {
        return FileUtil::readTextFile(service.thumbnail(version)).value_or(HString());
    };
    // The preview in the stored file is the picture at the time of the save. It is the value that
    // the picture of version 1 must have at first and must get back at the end.
    const HString saved = DesignFile::readPreview(ToIString(service.content(first)));
    Tests::waitUntil([&] { return picture(first) == saved; });
    addBody(pin, L"Tip", 9);
    save(pin);
    Tests::waitUntil([&] { return picture(first) != saved; });
    const HString renewed = picture(first);
    ASSERT_TRUE(renewed != saved);
    // The copy was never saved without the tip, so its picture stays when it is overtaken.
    Store::NewVersion copy{.folderId = home, .name = "Copy", .extension = "v3d"};
    copy.file = service.content(first);
    copy.thumbnail = service.thumbnail(first);
    Store::Version copied;
    ASSERT_TRUE(service.addVersion(copy, copied).isOk());
    run("Store.Colleague save Copy");
    ASSERT_EQ(item("Copy", home).tipVersion, 2);
    // The plate changes the holder itself, and the save makes version 2. From then on version 1 is
    // history and has to look as it was saved, without the tip.
    addBody(holder, L"Plate", 9);
    save(holder);
    Tests::waitUntil([&] { return picture(first) == saved; });
    EXPECT_TRUE(picture(first) == saved);
    EXPECT_TRUE(picture(copied.id) == renewed);
}

// The holder is saved while its pin is missing, so the picture lacks it. Once the pin has been
// restored, opening the holder has to draw the picture again, although neither design has a new
// version.
TEST_F(LinkedDesignsTest, APictureWithoutMissingComponentsIsDrawnAnewOnceTheyAreThere) {
    const HString part = ToHString(design("Pin")->lineageId());
    const HString whole = ToHString(design("Holder", {open(part)})->lineageId());
    const auto picture = [&] {
        return FileUtil::readTextFile(service.thumbnail(item("Holder", home).tipVersionId()))
            .value_or(HString());
    };
    closeAll();
    ASSERT_TRUE(service.trashItem(part).isOk());
    std::filesystem::remove(CloudService::CloudFileStore::get()->fileById(part)->localPath);
    Document* const holder = open(whole);
    ASSERT_FALSE(root(holder)->instances().at(0)->targetComponent());
    addBody(holder, L"Plate", 9);
    save(holder);
    Tests::waitUntil([&] { return !picture().empty(); });
    const HString former = picture();
    closeAll();
    ASSERT_TRUE(service.trashItem(part, false).isOk());
    open(whole);
    Tests::waitUntil([&] { return picture() != former; });
    EXPECT_NE(picture(), former);
}

// The pin's file is moved to a path that doesn't belong to the project, so its upload can't be
// queued. The holder has been saved by then, but Save must remain available in it, as that is how
// the pin can be stored later.
TEST_F(LinkedDesignsTest, AComponentThatCouldNotBeQueuedCanBeSavedAgainFromItsAssembly) {
    Document* const pin = design("Pin");
    Document* const holder = design("Holder", {pin});
    pin->close();
    editInside(holder, {0});
    const IString path = pin->path();
    pin->path(ToIString(Tests::newFolder() / "elsewhere.v3d"));
    EXPECT_NE(attempt("Dashboard.SaveCmd Saved").code, 0);
    EXPECT_TRUE(pin->isDirty() && !holder->isDirty());
    pin->path(path);
    EXPECT_TRUE(isOffered(L"CyclonSaveCommand"));
    save(holder);
    EXPECT_TRUE(UnsavedWork(holder).changed.empty());
    EXPECT_EQ(item("Pin", home).tipVersion, 2);
}

// Closing the assembly saves the changed component inside it. Its picture in the project has to be
// renewed as after any other save, although the component never had a tab.
TEST_F(LinkedDesignsTest, ClosingWithSaveRenewsThePicturesOfChangedComponentsToo) {
    const HString whole = ToHString(design("Holder", {design("Pin")})->lineageId());
    const auto picture = [&] { return service.thumbnail(item("Pin", home).tipVersionId()); };
    Tests::waitUntil([&] { return !picture().empty(); });
    const auto former = picture();
    closeAll();
    Document* const holder = open(whole);
    editInside(holder, {0});
    Ku::ScriptedAnswers::get()->add(L"Save");
    click({L"save"});
    DocumentUtils::handleUnsavedDoc(holder);
    waitForUploads();
    EXPECT_EQ(item("Pin", home).tipVersion, 2);
    Tests::waitUntil([&] { return picture() != former; });
    EXPECT_NE(picture(), former);
}

// The uploads fail at first, so two saves of the same design wait one behind the other. Each must
// keep its own picture: a shared one would show the tip of 20 for version 2, too, which was saved
// with a tip of 5.
TEST_F(LinkedDesignsTest, EachSaveThatWaitsForItsUploadHasItsOwnPicture) {
    Document* const pin = design("Pin");
    run("Store.Answers 503 0 upload");
    for (const double height : {5., 20.}) {
        addBody(pin, L"Tip", height);
        run("Dashboard.SaveCmd Saved");
    }
    run("Store.Answers good");
    waitForUploads();
    for (const int number : {2, 3}) {
        // The pictures of versions 2 and 3 are compared with the previews in their own files,
        // which were written at the respective save.
        const HString saved = Store::versionId(ToHString(pin->lineageId()), number);
        EXPECT_EQ(FileUtil::readTextFile(service.thumbnail(saved)),
                  DesignFile::readPreview(ToIString(service.content(saved))))
            << number;
    }
}

// After Save As, the open document is the copy. The holder's undo then restores a link to the pin,
// and it must find the pin itself and not the document that used to be the pin.
TEST_F(LinkedDesignsTest, ACopyNeverTakesThePlaceOfAComponent) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    const IString path = pin->path();
    const Document* const holder = design("Holder", {pin});
    run("Document.RemoveLinks");
    activate(pin);
    saveAs(L"Copy");
    ASSERT_TRUE(holder->transactionMgr()->undo());
    ASSERT_TRUE(root(holder)->instances().at(0)->targetComponent());
    EXPECT_EQ(root(holder)->instances().at(0)->linkInfo()->toDocument()->displayName(), L"Pin");
    for (const bool isUploaded : {true, false}) {
        Document* const original = open(id);
        // Without an id the design can be recognized only by its path, as before its first upload.
        // The link must hold on to the pin's path in this case as well.
        if (!isUploaded)
            original->lineageUrl({});
        activate(original);
        saveAs(isUploaded ? L"Twin" : L"Other");
        const auto link = root(holder)->instances().at(0)->linkInfo();
        ASSERT_TRUE(link->toDocument());
        EXPECT_EQ(link->toDocument()->displayName(), L"Pin");
        EXPECT_EQ(link->toPath(), path);
    }
}

// The command lets a test pretend that a component is missing for a chosen reason. Its effect must
// survive closing and opening, and end when it is cleared.
TEST_F(LinkedDesignsTest, AMockedReferenceIsMissingWithItsReasonUntilCleared) {
    Document* const holder = design("Holder", {design("Pin")});
    const HString id = ToHString(holder->lineageId());
    const auto start = [] {
        run("Debug.MissingXRefMock");
        return Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
    };
    // Closes and opens the holder, because a component that is already loaded would stay visible
    // and the pretended reason would have no effect.
    const auto showsPin = [&] {
        closeAll();
        return root(open(id))->instances().at(0)->targetComponent() != nullptr;
    };
    auto* const command = start();
    EXPECT_FALSE(command->commit()) << "nothing is selected, so OK must be refused";
    Comp::ComponentInstance* const pin = root(holder)->instances().at(0);
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(ObjectPath(pin))});
    command->commandInputSet()->find(L"infoInpMXReason")->valueFromText(L"infoSoftDel");
    ASSERT_TRUE(command->commit());
    EXPECT_FALSE(showsPin());
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message),
                HasSubstr("<b>Pin</b>: It is in the trash."));

    // Clearing works at once, without OK, so the command can be cancelled afterwards and the
    // component must still be back.
    start()->commandInputSet()->find(L"infoMXClear")->valueFromText({});
    run("Commands.Start CancelCommand");
    EXPECT_TRUE(showsPin());
}

// The holder has one derived block and two instances of the pin, and so two links. A link belongs
// to all instances that need it and must go with the last one. Undo has to bring back each link
// once, and the saved design must have no reference left.
TEST_F(LinkedDesignsTest, ADesignIsNoLongerUsedOnceItsComponentsAreDeleted) {
    const HString block = ToHString(design("Block")->lineageId());
    Document* const pin = design("Pin");
    Document* const holder = newDesign(L"Holder");
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(holder->activeAsset()->adapter());
    run("Document.Derive Block");
    for (int i = 0; i < 2; ++i)
        adapter->insert(pin, root(holder), {});
    const HString id = save(holder, "Holder");
    const auto deleteFirst = [&] {
        const ObjectPath path(root(holder)->instances().at(0));
        Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(path)});
        run("Commands.Start DeleteCommand");
    };
    // Counts the events for added and deleted references, which must come once for each link and
    // not once for each instance.
    struct : AssetEventSite {
        void assetRefAdded(AssetEvent&) override { ++added; }
        void assetRefDeleted(AssetEvent&) override { ++deleted; }
        int added = 0, deleted = 0;
    } references;
    AssetEventSource::get()->subscribe(&references);
    // The first deletion takes the block with its link, and the second takes one of the two pins.
    // So one reference has been deleted, and the pin's link is still there.
    deleteFirst();
    deleteFirst();
    EXPECT_EQ(holder->linkMgr()->numLinks(), 1) << "the other instance still needs its link";
    EXPECT_EQ(references.deleted, 1);
    deleteFirst();
    EXPECT_FALSE(holder->linkMgr()->hasLinks());
    EXPECT_EQ(references.deleted, 2);
    ASSERT_TRUE(holder->transactionMgr()->undo(3));
    EXPECT_EQ(references.added, 2);
    EXPECT_EQ(holder->linkMgr()->numLinks(), 2);
    EXPECT_EQ(root(holder)->instances().at(1)->targetComponent(), root(pin));
    ASSERT_TRUE(holder->transactionMgr()->redo(3));
    save(holder);
    // Version 2 of the holder was saved without components, so it must list no references. A newer
    // block therefore no longer concerns the holder, and no notice may appear.
    EXPECT_TRUE(service.references(Store::versionId(id, 2)).empty());
    run("Store.Colleague save Block");
    EXPECT_EQ(service.item(block)->tipVersion, 2);
    EXPECT_FALSE(notice(L"outOfDate"));
}

// The pin is in the holder directly and also in the hinge, which the user has deleted. The deleted
// hinge is kept for undo and still holds the old pin, but that must not stop the update of the pin
// that is shown.
TEST_F(LinkedDesignsTest, AComponentIsUpdatedThoughADeletedOneShowsItToo) {
    Document* const pin = design("Pin");
    const HString id = ToHString(design("Holder", {design("Hinge", {pin}), pin})->lineageId());
    closeAll();
    Document* const holder = open(id);
    const ObjectPath hinge(root(holder)->instances().at(0));
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(hinge)});
    run("Commands.Start DeleteCommand");
    run("Store.Colleague save Pin");
    run("Commands.Start XRefsBUComputeCmd");
    const Comp::Component* const shown = root(holder)->instances().at(0)->targetComponent();
    ASSERT_TRUE(shown);
    EXPECT_EQ(ToHString(shown->asset()->document()->url()), item("Pin", home).tipVersionId());
}

// The box got the lid, and this was undone. Then the lid got the box. Redoing the first step now
// would put the lid into a box that it contains, so redo has to check for circles as an insertion
// does.
TEST_F(LinkedDesignsTest, RedoNeverPutsADesignIntoItself) {
    Document* const lid = design("Lid");
    Document* const box = design("Box");
    const auto insertInto = [&](Document* into, const Document* component) {
        activate(into);
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" +
            ToHString(component->lineageId()));
    };
    insertInto(box, lid);
    run("Commands.Start UndoCommand");
    insertInto(lid, box);
    activate(box);
    EXPECT_NE(attempt("Commands.Start RedoCommand").code, 0);
    EXPECT_TRUE(root(box)->instances().empty());
    EXPECT_FALSE(Utility::containsItself(lid));
    // Once the box has been taken out of the lid, there is no circle any more. The refused redo
    // must not have been lost, since it has to work now.
    activate(lid);
    run("Commands.Start UndoCommand");
    activate(box);
    run("Commands.Start RedoCommand");
    EXPECT_EQ(root(box)->instances().size(), 1u);
}

// The download would take a long time, but the work that waits for it is already cancelled. It has
// to return without a file at once, even though the outcome starts with the value for success.
TEST_F(LinkedDesignsTest, ADownloadEndsWithTheWorkThatWaitsForIt) {
    const HString pin = ToHString(design("Pin")->lineageId());
    run("Store.Colleague save Pin");
    ASSERT_TRUE(service.answers("slow", 3000, "download").isOk());
    LongWork::run(L"Insertion", [&](Progress& progress) {
        progress.cancel();
        auto outcome = CloudService::CloudFileStore::contentReady;
        EXPECT_TRUE(CloudService::CloudFileStore::get()->downloadLatest(pin, outcome).empty());
    });
}

// Removing links also removes the instances that need them, as one step of the history. Undo has
// to restore both and open the component again, since it may have been closed in between.
TEST_F(LinkedDesignsTest, UndoBringsRemovedLinksBack) {
    const HString id = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    Document* const holder = open(id);
    const auto target = [&] { return root(holder)->instances().at(0)->targetComponent(); };
    run("Document.RemoveLinks");
    EXPECT_TRUE(root(holder)->instances().empty()) << "the instance must be removed together with its link";
    // Nothing uses the component now, so it is closed as soon as any other design is closed.
    newDesign(L"Other")->close();
    ASSERT_TRUE(holder->transactionMgr()->undo());
    EXPECT_TRUE(target());
    // Undo leads back to the state that was opened, so nothing is left to save. Redo removes the
    // link again and makes the design changed once more.
    EXPECT_FALSE(holder->isDirty());
    ASSERT_TRUE(holder->transactionMgr()->redo());
    EXPECT_FALSE(holder->linkMgr()->hasLinks());
    EXPECT_TRUE(holder->isDirty());
}

}  // namespace
