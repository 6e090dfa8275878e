/*
 * Checks what becomes of designs that were saved in one go when a colleague, a lost role, a crash
 * or a deleted project changes the situation before their uploads arrive. SavedTogether builds
 * Pin, Rig and Top in one project, and SavedElsewhere adds a second project to which refused work
 * can be moved. A typical course holds the uploads back by working offline or by a slow service,
 * saves, lets the colleague act through text commands, releases the uploads and waits for them.
 * Then stored versions, references, open documents, notices and jobs are compared with what is
 * expected. Answers and clicks have to be queued before the command that opens the dialog for
 * them.
 */
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/Presence.h"
#include "Tests/Support/HeldUploads.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>

using namespace Ks;
using namespace std::string_literals;

namespace {

/// The files remain, and everything in memory is lost.
void restart() {
    // The order matters: the session has to end before the new one reads what the first has left
    // behind. Closing documents is up to the caller. Tests that expect none of them to be open
    // afterwards call closeAll before they call this.
    CloudService::CloudFileStore::get()->logOut();
    CloudService::CloudFileStore::get()->authenticate();
}

/// Whether the user was told before an upload, and not again after it, that it takes the place of what others
/// have saved.
bool isToldBeforeUpload() {
    // Both halves are needed. A job whose description has the entry shows that the question
    // belongs to the upload, and the absence of a notice with such an id shows that the same news
    // did not come a second time. The callers ask after their uploads have ended, so finished jobs
    // must still be listed at that time.
    return std::ranges::any_of(JobManager::Manager::get()->jobs(),
                               [](const auto& job) { return job->description().exists("saveAsLatest"); }) &&
           std::ranges::none_of(NotificationStore::get()->getNotifications(),
                                [](const auto& notice) { return notice.id.starts_with(L"saveAsLatest"); });
}

/// "Top" contains "Rig" and "Pin", and "Rig" contains "Pin". The user changes designs while uploads wait, and
/// a colleague does something with one of them before they arrive.
class SavedTogether : public Tests::DesignsInProject {
protected:
    // Adds one body to a component while Top is the edited tab, so the change counts as made in
    // Top. The component has to be a direct one, Rig or Pin, because the loop looks at the
    // instances of Top's root and not at the Pin inside Rig. With saves set to false the change
    // stays unsaved, which the tests about questions and notes need.
    void changeInPlace(Document* changed, bool saves = true) {
        activate(top);
        Status status;
        for (auto* const instance : root(top)->instances()) {
            if (instance->targetComponent()->asset()->document() == changed)
                EIPMgr::get()->startEditInPlace(top, ObjectPath(instance), status);
        }
        EXPECT_TRUE(status.isOk());
        addBody(changed, L"Rod", 2);
        EIPMgr::get()->endEditInPlace(top);
        // The save command works on the active document. Top is activated again so that the save
        // covers Top together with the changed component, and not the component alone.
        activate(top);
        if (saves)
            run("Dashboard.SaveCmd Saved");
    }
    /// The user changes "Pin" offline in one of its tabs, "Top" or "Pin", and saves it there. Before that
    /// arrives, a colleague converts "Pin".
    void changeWhileConverted(Document* tab) {
        // The colleague's conversion has to fall between the save and its arrival, so the work
        // offline brackets both. Afterwards the user's changes are in a separate design named "Pin
        // (2)", while the lineage of Pin belongs to the converted one.
        run("KuCommands.WorkOffline 1");
        // The two ways differ in what else gets saved. A save in Top takes the assemblies along,
        // so they can refer to the separate copy when they arrive. A save in Pin's own tab stores
        // Pin alone, and Rig and Top go on referring to the earlier design until they are updated
        // and saved.
        if (tab == top) {
            changeInPlace(pin);
        } else {
            addBody(pin, L"Rod", 2);
            activate(pin);
            run("Dashboard.SaveCmd Saved");
        }
        run("Store.Colleague convert Pin");
        run("KuCommands.WorkOffline 0");
        waitForUploads();
    }
    /// Saves the design, and returns what the dialog says about other ones.
    HString noteOfSave(Document* saved) {
        // Runs the save command with a scripted dialog. The first script entry reads the label
        // while the dialog is there, and the click that is queued after it accepts the dialog. The
        // text is written through a reference to a local variable, so the command has to be over
        // before this method returns.
        activate(saved);
        HString text;
        Ku::DialogScript::get()->add(L"save", [&] {
            const QWidget* const dialog = Ku::DialogScript::get()->current();
            // Without such a label the text stays empty. That is how a caller recognizes a save
            // that has nothing to say about other designs.
            if (const auto* const note = dialog->findChild<QLabel*>("alsoSaved"))
                text = note->text().toStdString();
            return true;
        });
        run("Test.Dialog save click");
        run("Commands.Start CyclonSaveCommand");
        waitForUploads();
        return text;
    }
    // Counts the bodies of the stored design. Closing the documents and clearing the cache come
    // first, since otherwise the count could come from memory or from a local copy and would prove
    // nothing about the service. As a side effect the fixture's document pointers can't be used
    // afterwards, so tests call this after their checks of open documents.
    int bodies(const HString& lineage) {
        closeAll();
        Tests::clearCache();
        return int(root(open(lineage))->bodies().size());
    }
    // Gives the target items of a version in the order in which the service lists them, without
    // removing duplicates. The tests ask whether an item is among them or how often it occurs, and
    // compare it with lineage ids.
    std::vector<HString> references(const HString& version) const {
        std::vector<HString> items;
        for (const Store::Reference& reference : service.references(version))
            items.push_back(reference.toItemId);
        return items;
    }
    static HString told() {
        // The condition is false on purpose, which turns the wait into a pause. Notices that are
        // still on their way can arrive in it, and this matters above all for checks that a text
        // is absent. A condition that polls this method pays for the pause on each attempt.
        waitFor([] { return false; }, 50);
        HString texts;
        for (const auto& notice : NotificationStore::get()->getNotifications())
            texts += ToHString(notice.message) + "\n";
        return texts;
    }
    /// Whether a dialog or a notice has told the user that his version lacks what others have saved.
    static bool isToldOfOthers() {
        // The same news can take two forms: a notice after the upload, or an entry in the
        // description of the job if the user was asked before it. Either one counts here, whereas
        // isToldBeforeUpload accepts just the second.
        return told().find("are the latest now") != HString::npos ||
               std::ranges::any_of(JobManager::Manager::get()->jobs(),
                                   [](const auto& job) { return job->description().exists("saveAsLatest"); });
    }

    // Members are initialized in the order of their declaration, so Pin exists before Rig uses it,
    // and both exist before Top. The order in the last list matters too: tests take Rig as the
    // first instance of Top and Pin as the last one.
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    Document* const top = design("Top", {rig, pin});
    // The ids are kept apart from the documents because the two can part ways. After a Save As,
    // the document behind the pointer is the copy, while the id still names the original. The ids
    // also stay usable when the documents have been closed.
    const HString pinId = ToHString(pin->lineageId()), rigId = ToHString(rig->lineageId()),
                  topId = ToHString(top->lineageId());
};

/// What the colleague does, and whether the user works offline then. Otherwise the uploads are slow.
class SavedAlong : public SavedTogether, public testing::WithParamInterface<std::tuple<const char*, bool>> {};

// Both saves of Pin take Rig along without any change of its own. What the colleague does to Rig
// meanwhile therefore has to stand, without a separate copy and without a notice about it, while
// the user's work on Pin still arrives completely.
TEST_P(SavedAlong, LeavesTheWorkOfOthersAsItIs) {
    const auto& [deed, isOffline] = GetParam();
    const int pins = service.item(pinId)->tipVersion;
    run(isOffline ? "KuCommands.WorkOffline 1" : "Store.Answers slow 300 upload");
    changeInPlace(pin);
    changeInPlace(pin);
    run("Store.Colleague "s + deed);
    // Taken after her deed and before the uploads go on, so it includes the version that "save
    // Rig" has added. A higher number at the end would mean that the user's unchanged Rig was
    // stored on top of her work.
    const Store::Item hers = service.item(rigId).value();
    run(isOffline ? "KuCommands.WorkOffline 0" : "Store.Answers good");
    waitForUploads();
    EXPECT_EQ(service.item(rigId)->tipVersion, hers.tipVersion);
    EXPECT_EQ(service.item(rigId)->trashed, hers.trashed);
    // Two saves give two new versions, and neither may be merged into the other or dropped. The
    // body count at the end fits this: the first body of Pin plus one Rod for each save makes 3.
    EXPECT_EQ(service.item(pinId)->tipVersion, pins + 2);
    EXPECT_FALSE(std::ranges::count(names(home), "Rig (2)"));
    for (const char* wrong : {"are the latest now", "brought it back", "kept on this computer"})
        EXPECT_THAT(told(), testing::Not(testing::HasSubstr(wrong)));
    // Rig's own upload was not needed, yet the open document must not count as unsaved for that
    // reason. This is checked before the bodies are counted, since that closes the documents.
    EXPECT_FALSE(rig->isDirty());
    EXPECT_EQ(bodies(pinId), 3);
}

// Combines five deeds with both ways of waiting, which gives ten cases. The online cases matter
// because there the uploads may already be under way when the colleague acts.
INSTANTIATE_TEST_SUITE_P(Uploads, SavedAlong,
                         testing::Combine(testing::Values("save Rig", "reserve Rig", "lock Rig", "trash Rig",
                                                          "convert Rig"),
                                          testing::Bool()));

/// What happens to Rig, and what is expected of its newest version.
struct Course {
    /// The user changes only its component Pin ("along") or Rig itself ("own") and saves Top, gives the
    /// unchanged Rig a name ("named"), or saves it after undoing a change ("undone"). A colleague saves Rig
    /// ("colleague"), the uploads arrive ("arrive"), or the program ends and starts again ("restart"), once
    /// just after the uploads have arrived ("crash"). Until then, they wait: "offline", or for a slow
    /// service.
    const char* steps;
    // Says whose version of Rig is the newest at the end. With "colleagues" the user's save was
    // not needed and no notice about others may appear. With "usersWithNotice" his version covers
    // hers, and he has to be told.
    enum Newest { colleagues, usersWithNotice } newest;
    // GoogleTest calls this to print the parameter, so a failing case shows its steps as text
    // instead of the bytes of the struct.
    friend void PrintTo(const Course& course, std::ostream* text) { *text << course.steps; }
};

class OvertakenSave : public SavedTogether, public testing::WithParamInterface<Course> {};

// Interprets the text of a course. The first word chooses how uploads are held back, and the
// remaining words are keys into the table of actions, run in their order. At the end everything
// still waiting is let through, and the newest version, the notices, the bodies and the milestone
// of Rig are compared with the expectation.
TEST_P(OvertakenSave, CountsAsMadeFromWhatItContains) {
    QStringList steps = QString(GetParam().steps).split(' ');
    const bool isOffline = steps.takeFirst() == "offline";
    // Holding and letting arrive are a pair and have to use the same means. A course that begins
    // with "offline" toggles the offline mode, and one that begins with "online" changes how fast
    // the service answers uploads.
    const auto hold = [&] {
        run(isOffline ? "KuCommands.WorkOffline 1" : "Store.Answers slow 60000 upload");
    };
    const auto arrive = [&] {
        run(isOffline ? "KuCommands.WorkOffline 0" : "Store.Answers good");
        waitForUploads();
    };
    const std::map<QString, std::function<void()>> acts{
        {"along", [&] { changeInPlace(pin); }},
        {"own", [&] { changeInPlace(rig); }},
        {"named",
         [&] {
             activate(rig);
             run("Dashboard.SaveCmd Named Rig Released 1");
         }},
        {"undone",
         [&] {
             // Setting a part number and undoing it leaves Rig with an edit history but without a
             // difference. The check that it isn't dirty secures the point of this step: the save
             // that follows must count as one without changes of its own.
             activate(rig);
             run("Document.PartNumber 7");
             run("Commands.Start UndoCommand");
             EXPECT_FALSE(rig->isDirty());
             run("Dashboard.SaveCmd Unchanged");
         }},
        {"colleague", [&] { run("Store.Colleague save Rig"); }},
        {"arrive",
         [&] {
             // Lets the waiting saves through and then holds the uploads again. Without the second
             // call, saves of later steps would arrive at once, and the colleague could not
             // overtake them.
             arrive();
             hold();
         }},
        {"restart", restart},
        {"crash",
         [&] {
             // Imitates a program that ended after the service had stored the saves but before the
             // queue on disk was updated. The queue is copied while the saves wait, they arrive,
             // and the old files are put back while the user is logged out. After the log in the
             // queue again contains saves that are already stored, and these must not pass the
             // colleague's later version.
             const std::filesystem::path copy = Tests::newFolder() / "queue";
             constexpr auto all = std::filesystem::copy_options::recursive;
             std::filesystem::copy(PathInfo::uploadsDirectory(), copy, all);
             arrive();
             hold();
             CloudService::CloudFileStore::get()->logOut();
             std::filesystem::copy(copy, PathInfo::uploadsDirectory(),
                                   all | std::filesystem::copy_options::overwrite_existing);
             CloudService::CloudFileStore::get()->authenticate();
         }},
    };
    // Uploads are held before the first step, since the first save must not arrive before the
    // colleague has had a chance to act.
    hold();
    // The lookup with at throws for an unknown word, so a mistyped course fails instead of
    // skipping a step.
    for (const QString& step : steps)
        acts.at(step)();
    arrive();
    // The user who made the newest version and the presence of the notice are compared with the
    // same value. A version of his that covers hers without a notice fails, and so does a notice
    // when hers has remained the newest.
    const bool isUsers = GetParam().newest == Course::usersWithNotice;
    EXPECT_EQ(service.item(rigId)->modifiedBy == service.currentUserId(), isUsers);
    EXPECT_EQ(isToldOfOthers(), isUsers) << told();
    // Rig starts with one body and gets one for each "own" step. "own along colleague restart"
    // therefore ends with 2, because "along" changes Pin. The bodies are counted just for the
    // user's version, since what a colleague's save contains is not the subject here.
    if (isUsers)
        EXPECT_EQ(bodies(rigId), 1 + steps.count("own"));
    const bool isNamed = steps.contains("named");
    // A milestone needs a version of the user to carry it. "own named colleague" ends with one
    // milestone. In "along named colleague" his unchanged Rig isn't stored, so there is none, and
    // the notice must say that the name was not given.
    EXPECT_EQ(service.milestones(rigId).size(), isNamed && isUsers ? 1u : 0u);
    EXPECT_EQ(told().find("was not given") != HString::npos, isNamed && !isUsers);
}

// The expected results follow one rule: the user's version wins when a change to Rig itself has
// not arrived by the time the colleague's save is in the way. In "own arrive along colleague
// restart" that change was already stored before her save, so hers remains the newest. In "along
// own colleague" it still waits, so his comes on top with a notice.
INSTANTIATE_TEST_SUITE_P(
    Uploads, OvertakenSave,
    testing::Values(Course{"offline along along colleague", Course::colleagues},
                    Course{"offline along arrive along colleague", Course::colleagues},
                    Course{"offline own arrive along colleague restart", Course::colleagues},
                    Course{"offline undone colleague", Course::colleagues},
                    Course{"offline own crash colleague", Course::colleagues},
                    Course{"offline along own colleague", Course::usersWithNotice},
                    Course{"offline along colleague own", Course::usersWithNotice},
                    Course{"offline along own colleague restart", Course::usersWithNotice},
                    Course{"offline along arrive own colleague", Course::usersWithNotice},
                    Course{"offline own along colleague restart", Course::usersWithNotice},
                    Course{"offline along named colleague", Course::colleagues},
                    Course{"offline own named colleague", Course::usersWithNotice},
                    Course{"online along along colleague", Course::colleagues},
                    Course{"online along arrive along colleague", Course::colleagues},
                    Course{"online along named colleague", Course::colleagues},
                    Course{"online named colleague restart", Course::colleagues}));

/// What lets the user's save wait, and what the colleague does meanwhile. If nothing lets it wait, the user
/// saves after the colleague.
class LeftOut : public SavedTogether,
                public testing::WithParamInterface<std::pair<const char*, const char*>> {};

// Top contains nothing new except the new version of Pin, so its save is left out once the
// colleague has done something with Top. The work in Pin must arrive nevertheless, and the user
// has to learn that the history of Top has no entry for his save.
TEST_P(LeftOut, TellsThatTheHistoryOfTheAssemblyLacksTheSave) {
    const HString wait = GetParam().first;
    // With a way to wait, the user saves first and the colleague acts before the arrival. The
    // empty text stands for the opposite order, which is handled after her deed.
    if (!wait.empty()) {
        run(wait);
        changeInPlace(pin);
    }
    run("Store.Colleague "s + GetParam().second + " Top");
    // Counted after her deed. If she saved Top her version is included, and if she locked,
    // reserved or trashed it the number is the one from before. In either case the user's save
    // must add nothing.
    const int versions = service.item(topId)->tipVersion;
    // The save has to start from a Top that already knows about her version. Without this wait it
    // could be made before the news arrives, which would be the case of the other parameters
    // again.
    if (wait.empty()) {
        Tests::waitUntil([&] { return top->isOvertaken(); });
        changeInPlace(pin);
    }
    run(wait.starts_with("KuCommands") ? "KuCommands.WorkOffline 0" : "Store.Answers good");
    waitForUploads();
    EXPECT_THAT(told(), testing::HasSubstr("your save is not in its history"));
    // The description shows that the newest version of Pin is the one from the user's save,
    // although the assembly that he saved it in was left out.
    EXPECT_EQ(service.version(service.item(pinId)->tipVersionId())->description, "Saved");
    EXPECT_EQ(service.item(topId)->tipVersion, versions);
}

INSTANTIATE_TEST_SUITE_P(Uploads, LeftOut,
                         testing::Values(std::pair("", "save"),
                                         std::pair("Store.Answers slow 60000 upload", "save"),
                                         std::pair("KuCommands.WorkOffline 1", "save"),
                                         std::pair("KuCommands.WorkOffline 1", "trash"),
                                         std::pair("KuCommands.WorkOffline 1", "reserve"),
                                         std::pair("KuCommands.WorkOffline 1", "lock"),
                                         std::pair("KuCommands.WorkOffline 1", "convert")));

// A notice about a missing history entry is obsolete as soon as a later save of Top is stored. The
// user first gets the notice, then saves a change of Top itself as the latest, and the text has to
// be gone.
TEST_F(SavedTogether, TheNoticeThatTheHistoryLacksASaveGoesWithTheNextOne) {
    const auto isTold = [] { return told().find("your save is not in its history") != HString::npos; };
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    run("Store.Colleague save Top");
    run("KuCommands.WorkOffline 0");
    // The notice must have been there once. Otherwise its absence at the end would also be true
    // for a program that shows no notice at all.
    Tests::waitUntil(isTold);
    waitForUploads();
    activate(top);
    addBody(top, L"Rod", 2);
    // The colleague has saved Top meanwhile, so the next save asks before it covers her version.
    // The answer is queued for that question.
    run("Test.Answer \"Save As Latest\"");
    run("Dashboard.SaveCmd Saved");
    waitForUploads();
    EXPECT_FALSE(isTold());
}

// Pin is reserved by the colleague and its upload has to wait, while Top is left out because she
// has saved it. The notice about Top appears during that time and must not claim that the
// components are saved.
TEST_F(SavedTogether, AChangedComponentThatWaitsIsNotCalledSavedWhenItsAssemblyIsLeftOut) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    run("Store.Colleague reserve Pin");
    run("Store.Colleague save Top");
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([] { return told().find("your save is not in its history") != HString::npos; });
    // Version 1 is the one from the fixture. It proves that Pin's save is still waiting at the
    // moment when the text of the notice is checked.
    EXPECT_EQ(service.item(pinId)->tipVersion, 1);
    EXPECT_THAT(told(), testing::Not(testing::HasSubstr("are saved")));
    // The reservation is what holds the last upload back. It has to be released before the wait,
    // since the queue can't become empty while it lasts.
    run("Store.Colleague release Pin");
    waitForUploads();
}

// Replacing a component in one assembly must not throw away its changes while another assembly
// still shows them. Pin is changed inside Rig and replaced there by a copy, then Rig is closed,
// which leaves Top as the one place that can still save the changes to the original.
TEST_F(SavedTogether, DesignsThatStillShowAReplacedComponentKeepItsChanges) {
    pin->close();
    // A strong reference keeps the object alive for the later question whether it is open. Without
    // it, a wrong program could destroy the document, and the check would read a dangling pointer
    // instead of failing.
    const StrongRef<Document> part = pin;
    const ObjectPath replaced(root(rig)->instances().at(0));
    activate(rig);
    Status status;
    EIPMgr::get()->startEditInPlace(rig, replaced, status);
    addBody(pin, L"Rod", 2);
    EIPMgr::get()->endEditInPlace(rig);
    run("Selections.Set " + replaced.toString());
    run("Test.Dialog editName Variant");
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    rig->close();
    // Open and dirty together are what the next step needs: the save of Top can store just what is
    // still loaded and still counts as changed. The result is 2 bodies, the first one and the Rod.
    EXPECT_TRUE(part->isOpen() && part->isDirty()) << "only the other assembly shows these changes by now";
    save(top);
    EXPECT_EQ(bodies(pinId), 2);
}

// The copied assembly refers to a component with unsaved changes. Saving them gives the original a
// new version, so the user is asked, and after Cancel neither command may succeed or send
// anything. One round copies Rig from its own tab, the other replaces Rig inside Top.
TEST_F(SavedTogether, ACopyOfAnAssemblySavesWhatWasChangedInPlaceOnlyIfTheUserAgrees) {
    changeInPlace(pin, false);
    // The first element fixes the type of the pair, with a plain character pointer as its second
    // member. That allows the second element to be written in braces alone.
    for (const auto& [tab, command] :
         {std::pair(rig, "CyclonSaveAsCommand"), {top, "SaveAsAndReplaceCommand"}}) {
        activate(tab);
        run("Selections.Set " + ObjectPath(root(tab)->instances().at(0)).toString());
        run("Test.Answer Cancel");
        run("Test.Dialog editName Variant");
        click({L"SaveButton"});
        EXPECT_NE(attempt("Commands.Start "s + command).code, 0) << command;
        // The command stops at the question, so entries for the dialog after it may remain unused.
        // They are removed, as they would otherwise be taken by the dialog of the next round.
        Ku::DialogScript::get()->clear();
        waitForUploads();
        EXPECT_EQ(service.item(pinId)->tipVersion, 1) << command;
    }
}

// A replacement can be undone, but the changes to the original went into the copy. After the undo
// Top shows Rig again with 1 body, while Variant has 2, so the notice has to say where the changes
// are.
TEST_F(SavedTogether, TheUserIsToldWhichCopyHasTheChangesThatUndoDoesNotBringBack) {
    // Without its own tab, Rig is loaded just as a component of Top. The replacement then leaves
    // no other place that would keep the changed original.
    rig->close();
    changeInPlace(rig, false);
    run("Selections.Set " + ObjectPath(root(top)->instances().at(0)).toString());
    run("Test.Dialog editName Variant");
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    EXPECT_THAT(told(), testing::HasSubstr("Your changes to Rig are in Variant now"));
    run("Commands.Start UndoCommand");
    // The document is taken from the link and not from the fixture's pointer, since the one that
    // is shown after the replacement and the undo need not be the same object.
    const auto* const link = root(top)->instances().at(0)->linkInfo().get();
    ASSERT_TRUE(link->toDocument());
    EXPECT_EQ(link->toDocument()->documentName(), L"Rig");
    EXPECT_EQ(root(link->toDocument())->bodies().size(), 1u);
    EXPECT_EQ(bodies(item("Variant", home).id), 2);
}

// Saving Pin as Variant turns the document of Pin's tab into the copy. Top was the place of the
// change, so it has to keep the original with the Rod in a document of its own, which must also be
// covered by the automatic backup until Top is saved.
TEST_F(SavedTogether, AnAssemblyKeepsWhatWasChangedInItThoughTheComponentIsSavedAsAnotherDesign) {
    // Peg is a component that has not been saved yet, inside a component that is about to be
    // copied. It checks at the end that both the copy and the original can refer to the same new
    // design.
    addBody(LinkedDesigns::createInPlace(*pin, L"Peg", pin->parentFolderUrn()), L"Block", 1);
    changeInPlace(pin, false);
    activate(pin);
    run("Test.Answer Continue");  // about the new component
    run("Test.Dialog editName Variant");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    EXPECT_EQ(pin->documentName(), L"Variant");
    EXPECT_EQ(root(pin)->bodies().size(), 2u);
    // Pin is the last instance of Top, and its link now leads to another document than the pointer
    // of the fixture, which has become Variant.
    const Document* const kept = root(top)->instances().back()->linkInfo()->toDocument();
    // The backup is made in the background, so this waits for a limited time instead of asking
    // once. The result of the wait is the check itself.
    EXPECT_TRUE(waitFor([&] { return !AutoSaveController::get()->getAutoSavedFile(kept).empty(); }, 5000))
        << "a crash would lose the changes";
    save(top);
    EXPECT_EQ(bodies(pinId), 2);
    // Counting the bodies has reopened the stored Pin, and that is the shown document now. Its
    // first instance is Peg, and a link without a document would mean that the stored Pin refers
    // to a design that can't be found.
    const auto peg = root(shown())->instances().at(0)->linkInfo();
    EXPECT_TRUE(peg->toDocument()) << "a new component, which was saved with the copy";
}

// A copy of Top refers to stored versions of its components, so the unsaved change to Pin has to
// be stored first. Both ways of copying are tried with both answers: Cancel must add no version,
// Continue exactly one.
TEST_F(SavedTogether, ComponentsGetNewVersionsFromACopyOnlyAfterAQuestion) {
    const auto newest = [&] { return service.version(service.item(pinId)->tipVersionId()).value(); };
    const std::pair<const char*, std::function<void(bool)>> ways[] = {
        {"Save Here",
         [&](bool) { Ku::Commands::DashboardUtils::SaveCurrentDocumentAs("Copy", "New design.", home); }},
        {"Save to My Computer", [file = (Tests::newFolder() / "Top.v3d").string()](bool choosesFile) {
             if (choosesFile)
                 run("Test.Answer " + file);
             const auto script = Tests::newFolder() / "steps.txt";
             // A failed assertion returns from this function object alone, not from the test. The
             // loop then still makes its own checks.
             ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
             attempt("Commands.Start SaveDocumentAsCommand");
             TranscriptMgr::get()->endRecording();
             const HString recorded = FileUtil::readTextFile(script).value_or("");
             // The recording must contain the path exactly when a file was chosen. A cancelled
             // command leaves no step that a replay would carry out.
             EXPECT_EQ(recorded.find("Top.v3d") != HString::npos, choosesFile);
             EXPECT_THAT(recorded, testing::Not(testing::HasSubstr("Transcripting.Answer")))
                 << "a replay knows the file and isn't asked";
         }}};
    for (const auto& [name, save] : ways) {
        // The change is made once for each way and serves both answers: Cancel must leave it
        // unsaved, so that Continue still has something to store. In the first way Pin goes from
        // version 1 to 1 and then to 2, in the second from 2 to 2 and then to 3.
        changeInPlace(pin, false);
        const int before = newest().number;
        for (const auto& [answer, added] : {std::pair("Cancel", 0), std::pair("Continue", 1)}) {
            run("Test.Answer "s + answer);
            save(added > 0);
            waitForUploads();
            EXPECT_EQ(newest().number, before + added) << name << ", " << answer;
        }
        EXPECT_EQ(newest().description, "User Saved") << name;
    }
    // The description that was entered belongs to the copy. The component's version gets the
    // general text instead, which the check inside the loop has confirmed.
    EXPECT_EQ(service.version(item("Copy", home).tipVersionId())->description, "New design.");
}

// One save stores two designs for different reasons. The text about the conversion may appear just
// at Top, while Pin, which is saved along, keeps the ordinary description.
TEST_F(SavedTogether, AConversionDescribesOnlyTheConvertedDesign) {
    changeInPlace(pin, false);
    run("Configurations.Add Full");
    run("Test.Answer Configured");
    click({L"save"});
    run("Commands.Start CyclonSaveCommand");
    waitForUploads();
    // Top's lineage is read from the document again after the conversion instead of using the id
    // from the fixture, so the description is that of the design which the tab shows now.
    const auto described = [&](const HString& lineage) {
        return service.version(service.item(lineage)->tipVersionId())->description;
    };
    EXPECT_EQ(described(pinId), "User Saved");
    EXPECT_EQ(described(ToHString(top->lineageId())), "Create Configured Design");
}

// Six components with the same name are created and then saved in one go. The numbers have to
// follow the order of creation, whatever order their uploads are prepared in: the first keeps
// "Rib", the sixth becomes "Rib (6)".
TEST_F(SavedTogether, NewComponentsOfOneNameAreNumberedInTheOrderOfTheDesign) {
    std::vector<const Document*> ribs;
    for (int i = 0; i < 6; ++i)
        ribs.push_back(LinkedDesigns::createInPlace(*top, L"Rib", top->parentFolderUrn()));
    save(top);
    std::vector<IString> names;
    for (const Document* const rib : ribs)
        names.push_back(rib->documentName());
    EXPECT_THAT(names,
                testing::ElementsAre(L"Rib", L"Rib (2)", L"Rib (3)", L"Rib (4)", L"Rib (5)", L"Rib (6)"));
}

TEST_F(SavedTogether, TheSaveAsDialogShowsThePartNumberThatTheCopyShares) {
    /// Reads the number when the dialog closes.
    struct Reader : QObject {
        // The filter is installed at the application, so it sees the events of other objects as
        // well. That is needed because the dialog doesn't exist yet, and it is why the handler has
        // to check both the event and the object's name.
        Reader() { qApp->installEventFilter(this); }
        bool eventFilter(QObject* object, QEvent* event) override {
            // The value is read at the last moment at which the dialog still has its fields, after
            // the script has chosen the shared number. Several fields have the same object name,
            // and the last of them holds the part number.
            if (event->type() == QEvent::Hide && object->objectName() == "dlgSaveFileOptions")
                number = object->findChildren<QLineEdit*>("editName").back()->text();
            // Returning false passes the event on, so watching doesn't change how the dialog
            // closes.
            return false;
        }
        QString number;
    } const reader;
    activate(pin);
    run("Document.PartNumber P-2");
    run("Test.Dialog editName Variant");
    run("Test.Dialog partNumberType \"Shared Part Number\"");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    // The field must show the number of the original as soon as sharing is chosen. The next check
    // asks the document itself, which is the copy by now, and so confirms that the number was also
    // kept by the save.
    EXPECT_EQ(reader.number, "P-2");
    EXPECT_EQ(PartNumbers::of(*pin), L"P-2");
}

// After the component was saved as another design, an undo in Top must not reach back to the
// Plate, which was added before. The first round copies Pin in the project, the second writes Rig
// to a file, since the two commands could treat Top's undo steps differently.
TEST_F(SavedTogether, UndoTakesBackNoOlderStepAfterAChangedComponentWasSavedAsAnotherDesign) {
    for (const bool isFile : {false, true}) {
        activate(top);
        addBody(top, L"Plate", 1);
        // Counted after the Plate was added. An undo that wrongly takes that step back would leave
        // one body less than this number.
        const auto plates = root(top)->bodies().size();
        Document* const changed = isFile ? rig : pin;
        changeInPlace(changed, false);
        activate(changed);
        if (isFile) {
            run("Document.SaveAs \"" + (Tests::newFolder() / "Variant.v3d").string() + '"');
        } else {
            run("Test.Dialog editName Variant");
            click({L"SaveButton"});
            run("Commands.Start CyclonSaveAsCommand");
        }
        activate(top);
        run("Commands.Start UndoCommand");
        EXPECT_EQ(root(top)->bodies().size(), plates);
        // Both designs start with one body and get one Rod, so the copy must have 2. It would have
        // 1 if the undo in Top had worked on the document of the other tab.
        EXPECT_EQ(root(changed)->bodies().size(), 2u) << "the copy, which this tab doesn't show";
    }
}

// A recovered Top has to remember which of Pin's changes were made in it. If the Rod was added in
// Top, Pin's original keeps it for Top even after copies were made. If it was added in Pin's own
// tab, the first copy takes it along and the original loses it.
TEST_F(SavedTogether, ARecoveredAssemblyKeepsOnlyWhatWasChangedInItWhenTheComponentIsSavedAsAnotherDesign) {
    for (const bool isInPlace : {true, false}) {
        SCOPED_TRACE(isInPlace ? "changed in the assembly" : "changed in its own tab");
        closeAll();
        Document* const assembly = open(topId);
        Document* const part = open(pinId);
        // Counted anew in each round, because the first one stores a body in Pin. It is 1 in the
        // first round and 2 in the second.
        const auto before = root(part)->bodies().size();
        activate(assembly);
        // Gives Top a change of its own in both rounds, so that there is something to recover even
        // when the Rod belongs to the other tab.
        addBody(assembly, L"Rail", 1);
        Status status;
        if (isInPlace)
            EIPMgr::get()->startEditInPlace(assembly, ObjectPath(root(assembly)->instances().back()), status);
        addBody(part, L"Rod", 2);
        if (isInPlace)
            EIPMgr::get()->endEditInPlace(assembly);
        crash();

        run("AutoSave.RecoveryByName Top");
        Document* const recovered = shown();
        // The second copy is made from what the first one has left in the assembly.
        for (const bool isFirst : {true, false}) {
            const HString copy = "Copy "s + (isInPlace ? "1" : "2") + (isFirst ? "" : " b");
            activate(open(pinId));
            run("Test.Dialog editName \"" + copy + "\"");
            click({L"SaveButton"});
            run("Commands.Start CyclonSaveAsCommand");
            EXPECT_EQ(ToHString(shown()->documentName()), copy);
            // The two flags add one body or none. Changed in Top, both copies have 1 + 1 = 2
            // bodies, since the Rod stays available. Changed in its own tab, the first copy has 2
            // + 1 = 3, and the second is made from the original without the Rod and has 2.
            EXPECT_EQ(root(shown())->bodies().size(), before + (isInPlace || isFirst));
        }
        save(recovered);
        // Saving Top stores the Rod in Pin just if it was added in Top: 2 bodies after the first
        // round, and still 2 after the second.
        EXPECT_EQ(std::size_t(bodies(pinId)), before + isInPlace);
    }
}

// While Rig's upload without changes still waits, the user really changes Rig. This change must
// not slip past the question just because a save of Rig is already in the queue. After Cancel the
// colleague's version stays the newest and the change stays unsaved.
TEST_F(SavedTogether, AsksBeforeItCoversAColleaguesSaveDuringAnUploadWithoutChanges) {
    run("Store.Answers slow 60000 upload");
    changeInPlace(pin);
    run("Store.Colleague save Rig");
    const Store::Item hers = service.item(rigId).value();
    // The new change has to be made with the knowledge that she has saved. Otherwise the refusal
    // below could not be told apart from news that simply came late.
    Tests::waitUntil([&] { return rig->isOvertaken(); });
    changeInPlace(rig, false);
    run("Test.Answer Cancel");
    EXPECT_NE(attempt("Dashboard.SaveCmd Refused").code, 0);
    run("Store.Answers good");
    waitForUploads();
    EXPECT_EQ(service.item(rigId)->tipVersion, hers.tipVersion);
    EXPECT_TRUE(rig->isDirty());
}

// Pin's tab becomes Variant, but Top still holds the changed original, which the colleague has
// overtaken. The knowledge about her save has to pass to that remaining original, so that saving
// Top still asks.
TEST_F(SavedTogether, AsksBeforeItCoversAColleaguesSaveOfAComponentThatWasSavedAsAnotherDesign) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin, false);
    run("Store.Colleague save Pin");
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return pin->isOvertaken(); });
    activate(pin);
    run("Test.Dialog editName Variant");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    activate(top);
    run("Test.Answer Cancel");
    EXPECT_NE(attempt("Dashboard.SaveCmd Refused").code, 0);
}

// The answer "Save As Latest" refers to the versions that the dialog knew. If another one appears
// while it is open, the consent doesn't cover it, and a second question has to come. No second
// answer is queued, so the command fails.
TEST_F(SavedTogether, AsksAgainIfAColleagueSavesAComponentWhileTheDialogIsOpen) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin, false);
    run("Store.Colleague save Pin");
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return pin->isOvertaken(); });
    const int known = service.item(pinId)->tipVersion;
    QTimer colleague;
    // The timer runs inside the event loop of the modal dialog and looks for it until it appears.
    // This is how the colleague can act at a moment when the test itself is blocked in the save
    // command.
    QObject::connect(&colleague, &QTimer::timeout, [&] {
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!dialog)
            return;
        // Stopped before anything else, because the command below may handle events as well, and
        // another timeout would let the colleague save twice.
        colleague.stop();
        run("Store.Colleague save Pin");
        dialog->accept();
    });
    colleague.start(10);
    run("Test.Answer \"Save As Latest\"");
    EXPECT_NE(attempt("Dashboard.SaveCmd").code, 0);
    // A stopped timer proves that the dialog did appear. Without this check the test could pass
    // although no question was asked.
    EXPECT_FALSE(colleague.isActive());
    waitForUploads();
    // The fixture makes version 1 and the colleague's first save version 2, which is the known
    // one. The result has to be 3, her second save, since a fourth would be the user's.
    EXPECT_EQ(service.item(pinId)->tipVersion, known + 1);
    EXPECT_TRUE(pin->isDirty());
}

// The save is refused when it arrives, and its changes return to the open document as unsaved
// ones. She then saves a version in between, and when the user has his role back, his next save
// has to ask like any other that would cover her work.
TEST_F(SavedTogether, AsksBeforeItCoversAColleaguesSaveAfterARefusedUpload) {
    run("Store.Answers slow 60000 upload");
    changeInPlace(pin);
    // The role changes while the upload is still slow. If it were lost earlier, the document would
    // already be read-only and could not be saved at all.
    run("Store.Colleague role Pin reader");
    run("Test.Answer Open");
    run("Store.Answers good");
    Tests::waitUntil([&] { return pin->isDirty(); });
    run("Store.Colleague save Pin");
    const int hers = service.item(pinId)->tipVersion;
    run("Store.Colleague role Pin administrator");
    // Both conditions are needed before the attempt: the document must know of her version, and it
    // must be writable again. Otherwise the save would fail for another reason than the question.
    Tests::waitUntil([&] { return pin->isOvertaken() && !pin->isReadOnly(); });
    run("Test.Answer Cancel");
    EXPECT_NE(attempt("Dashboard.SaveCmd Refused").code, 0);
    EXPECT_EQ(service.item(pinId)->tipVersion, hers);
    EXPECT_TRUE(pin->isDirty());
}

// A refused save stays ready to be sent. As soon as the role returns it arrives without another
// action of the user, first after he could just read the design and then after he had no role at
// all.
TEST_F(SavedTogether, ARefusedSaveArrivesAsSoonAsTheUserHasHisRoleAgain) {
    for (const char* const less : {"reader", "none"}) {
        SCOPED_TRACE(less);
        const int before = service.item(pinId)->tipVersion;
        run("Store.Answers slow 60000 upload");
        changeInPlace(pin);
        run("Store.Colleague role Pin "s + less);
        run("Test.Answer Open");
        run("Store.Answers good");
        Tests::waitUntil([&] { return pin->isDirty(); });
        EXPECT_EQ(service.item(pinId)->tipVersion, before);
        activate(pin);
        // A change that is undone leaves the document equal to the refused save. That save may
        // therefore still be sent as it is, and the document must not count as dirty or overtaken
        // afterwards.
        run("Document.PartNumber P-7");
        run("Commands.Start UndoCommand");
        run("Store.Colleague role Pin administrator");
        Tests::waitUntil([&] { return service.item(pinId)->tipVersion > before; });
        waitForUploads();
        EXPECT_FALSE(pin->isDirty());
        EXPECT_FALSE(pin->isOvertaken());
    }
    // The first body plus the Rod from each round makes 3, so neither of the refused saves was
    // lost or stored twice.
    EXPECT_EQ(bodies(pinId), 3);
}

// Covers the short time in which the service already has a version but the upload has not reported
// its end. News about that version must be recognized as the user's own.
TEST_F(SavedTogether, ASaveWithoutChangesIsNoNewsWhenItArrives) {
    // Stopping the upload threads before the save keeps its entries in the queue, so the test can
    // store one of them by hand at a chosen moment.
    CloudService::CloudFileStore::get()->stopUploadThreads();
    changeInPlace(pin);
    const auto save = CloudService::CloudFileStore::get()->queuedFiles(rigId).at(0);
    // Stores the queued file of Rig under the same request id that the upload thread will use.
    // This makes the version recognizable as the one from the queue, both for the news and for the
    // thread that sends it again later.
    Store::DesignVersion version({.itemId = rigId, .file = save.uploadPath, .requestId = save.id});
    Store::Version created;
    ASSERT_TRUE(version.prepare().isOk());
    ASSERT_TRUE(version.store(home, created).isOk());
    EXPECT_TRUE(Presence::awaitNews().isOk());
    EXPECT_FALSE(rig->isOvertaken()) << "the upload has not ended yet";
    CloudService::CloudFileStore::get()->startUploadThreads();
    waitForUploads();
}

/// What the user does when his save has just arrived, and the open designs haven't heard of it yet.
struct QuickAct {
    const char* name;
    std::function<void()> act;
};

/// Lets all uploads arrive without delivering the events about that. Another thread waits for it, since the
/// open designs also learn of an arrival when this one asks.
void letArriveUnheard() {
    // Joining at once blocks the calling thread, so its event loop can't deliver anything while
    // the queue empties. The upload threads have to be running for that, hence the start before
    // it, which also ends the pause that a test has made. If the queue isn't empty within the
    // limit, the expectation in the other thread fails.
    auto* const store = CloudService::CloudFileStore::get();
    store->startUploadThreads();
    std::jthread([store] {
        EXPECT_TRUE(waitFor([store] { return store->numQueuedFiles() == 0; }, 30'000));
    }).join();
}

// Repeats one situation with different acts of the user: a save of Pin has been stored, but the
// open documents don't know it yet. Whatever looks at the service in this gap finds newer versions
// than the open ones and has to recognize them as his own.
TEST_F(SavedTogether, TheUsersOwnSaveIsNeverTakenForNewerWorkOfOthers) {
    /// The uploads arrive while a design is being opened.
    struct DuringOpening : DocumentEventSite {
        // Both events are handled, since a design that is already open reports something else than
        // one that is loaded. The uploads then arrive in the middle of the opening and not before
        // or after it.
        DuringOpening() { DocumentEventSource::get()->subscribe(this); }
        void documentFullyOpened(DocumentEvent&) override { letArriveUnheard(); }
        void documentAlreadyOpen(DocumentEvent&) override { letArriveUnheard(); }
    };
    const auto openDuring = [](const HString& urn) {
        const DuringOpening arrival;
        open(urn);
    };
    /// They arrive during a save, which then fails.
    struct DuringFailure : DocumentEventSite {
        DuringFailure() { DocumentEventSource::get()->subscribe(this); }
        // The arrival comes before the error is added, so the save fails when the newest versions
        // have already changed. The failed attempt must not leave an open design marked as
        // overtaken.
        void documentPreSave(DocumentEvent& event) override {
            letArriveUnheard();
            event.addStatus(StatusCode::makeError(L"The disk is full."));
        }
    };
    const QuickAct acts[] = {
        {"opens it", [&] { openDuring(topId); }},
        {"opens its component", [&] { openDuring(pinId); }},
        {"inserts its component",
         [&] {
             letArriveUnheard();
             Status status;
             EXPECT_EQ(EarlierVersions::openForReference(service.item(pinId)->tipVersionId(), status), pin);
             EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
         }},
        {"looks for newer work",
         [&] {
             letArriveUnheard();
             EXPECT_TRUE(Presence::awaitNews().isOk());
         }},
        {"works offline",
         [&] {
             letArriveUnheard();
             run("KuCommands.WorkOffline 1");
             open(topId);
             EXPECT_FALSE(top->isOvertaken());
             run("KuCommands.WorkOffline 0");
         }},
        {"can't save it elsewhere",
         [&] {
             Ku::DialogScript::get()->add(L"editName", L"Other Top");
             click({L"SaveButton"});
             {
                 const DuringFailure arrival;
                 EXPECT_NE(attempt("Commands.Start CyclonSaveAsCommand").code, 0);
             }
             open(topId);
         }},
        {"closes and opens it",
         [&] {
             // Has to stay the last entry. It closes the document behind the fixture's pointer,
             // which each further round would need for its change in place.
             top->close();
             openDuring(topId);
         }},
    };
    // Each round pauses the uploads again, since the act before has started them. The open designs
    // are checked twice: directly after the act, when the events are still undelivered, and after
    // the wait, when they have been handled.
    for (const auto& [name, act] : acts) {
        SCOPED_TRACE(name);
        CloudService::CloudFileStore::get()->stopUploadThreads();
        changeInPlace(pin);
        act();
        for (const Document* design : documents->openDocuments())
            EXPECT_FALSE(design->isOvertaken()) << ToHString(design->displayName());
        waitForUploads();
        for (const Document* design : documents->openDocuments())
            EXPECT_FALSE(design->isOvertaken()) << ToHString(design->displayName());
    }
}

// The upload ends while Top is being written to a file. Its late result must not connect the
// document with the project again, so both of its addresses have to be empty at the end.
TEST_F(SavedTogether, ADesignThatIsSavedToAFileLeavesItsProjectEvenIfItsLastSaveArrivesMeanwhile) {
    struct DuringSaving : AssetEventSite {
        DuringSaving() { AssetEventSource::get()->subscribe(this); }
        void assetSaving(AssetEvent&) override { letArriveUnheard(); }
    };
    CloudService::CloudFileStore::get()->stopUploadThreads();
    changeInPlace(pin);
    {
        const DuringSaving arrival;
        run("Document.SaveAs " + (Tests::newFolder() / "Top.v3d").string());
    }
    waitForUploads();
    // The two addresses are joined, so one comparison covers both, and a failure shows the one
    // that was left.
    EXPECT_EQ(ToHString(top->url() + top->lineageUrl()), "");
}

// The counterpart of the tests about the user's own saves. His version 2 and the colleague's
// version 3 become known at the same time, and recognizing his must not hide hers.
TEST_F(SavedTogether, AColleaguesSaveIsStillNewsWhenTheUserHearsOfHisOwnEarlierOne) {
    CloudService::CloudFileStore::get()->stopUploadThreads();
    changeInPlace(pin);
    letArriveUnheard();
    run("Store.Colleague save Pin");
    EXPECT_TRUE(Presence::awaitNews().isOk());
    // Checked before and after the wait, because the event about his own arrival comes in between
    // and must not reset the state.
    EXPECT_TRUE(pin->isOvertaken());
    waitForUploads();
    EXPECT_TRUE(pin->isOvertaken());
}

// The user's save of Rig had no changes and was dropped, since the colleague had saved Rig. Top's
// version from that save still needs a Rig to refer to. It has to be version 1, which has the same
// content as the dropped one, and not her version.
TEST_F(SavedTogether, AnEarlierAssemblyShowsTheComponentWhoseSaveWasNotNeeded) {
    run("Store.Answers slow 60000 upload");
    changeInPlace(pin);
    run("Store.Colleague save Rig");
    run("Store.Answers good");
    waitForUploads();
    // Remembered before Top is saved again, which makes this version an earlier one. The tests
    // need an earlier version because the newest one may show newer components.
    const HString then = service.item(topId)->tipVersionId();
    addBody(top, L"Rib", 2);
    save(top);
    const Document* const earlier = open(then);
    const Document* const shown = root(earlier)->instances().at(0)->linkInfo()->toDocument();
    EXPECT_EQ(ToHString(shown->url()), Store::versionId(rigId, 1));
    EXPECT_THAT(EarlierVersions::versionsNotShown(*earlier), testing::IsEmpty());
}

/// How a design is needed whose last save still waits, but has no changes of its own.
class NeededSavedAlong : public SavedTogether, public testing::WithParamInterface<const char*> {};

// The user's waiting save of Rig has no changes, so a newer version from the colleague is the
// better source. Opening Rig, inserting it or opening Top must each show hers, although a local
// save of Rig is still in the queue.
TEST_P(NeededSavedAlong, ShowsWhatAColleagueHasSaved) {
    run("Store.Answers slow 1000 upload");
    changeInPlace(pin);
    // Rig must not be loaded any more. An open document would be used again, and the choice
    // between the waiting save and the newest version would not be made.
    closeAll();
    run("Store.Colleague save Rig");
    const HString way = GetParam();
    if (way == "inserted") {
        newDesign(L"Kit");
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + rigId);
    }
    // The holder is the document through which Rig is reached: the new Kit, Rig itself or Top. Rig
    // is the first instance in both assemblies, so one expression finds it in either.
    const Document* const holder = way == "inserted" ? shown() : open(way == "opened" ? rigId : topId);
    const Document* const needed =
        way == "opened" ? holder : root(holder)->instances().at(0)->linkInfo()->toDocument();
    EXPECT_EQ(EarlierVersions::openVersion(*needed)->versionUrn, service.item(rigId)->tipVersionId());
    EXPECT_FALSE(needed->isOvertaken());
    waitForUploads();
}

INSTANTIATE_TEST_SUITE_P(Uploads, NeededSavedAlong,
                         testing::Values("opened", "inserted", "opened with its assembly"));

// Rig is changed by the first save and merely taken along by the second. The second one may be
// dropped because of the colleague, but the Box of the first must still arrive, so the decision
// can't rest on the last save alone. One body from the start and one from the change make 2.
TEST_F(SavedTogether, AChangedComponentIsStoredAlthoughItsLastSaveHadNoChangesOfItsOwn) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(rig);
    changeInPlace(pin);
    run("Store.Colleague save Rig");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_EQ(bodies(rigId), 2);
}

/// A colleague does something with a design after its upload has checked what others have done.
class DuringUpload : public SavedTogether {
protected:
    // The constructor leaves a slow upload of Pin in the queue, with Rig and Top saved along, and
    // a colleague who has Rig open. The tests then choose the deed that act carries out.
    DuringUpload() {
        run("Store.Colleague open Rig");
        run("Store.Answers slow 60000 upload");
        changeInPlace(pin);
    }
    void act(const std::function<Status()>& deed) {
        // As after work offline, nothing is reserved.
        EXPECT_TRUE(service.release(pinId).isOk());
        const LocalServiceActor colleague("robin");
        // The deed becomes visible as one change of the service. The uploads are allowed to go on
        // inside it, so they make their check first and then meet a situation that has changed
        // when they want to store something.
        const Status done = service.atomically([&] {
            run("Store.Answers good");
            // The upload finds nothing new yet, and then waits for the end of this change. Should it start
            // later, it only meets a simpler case.
            waitFor([] { return false; }, 200);
            return deed();
        });
        EXPECT_TRUE(done.isOk()) << done.toString();
        waitForUploads();
    }
};

// Version 2 is the one that the conversion has made, and the upload must not add another to it.
// The user's Rod has to be in the separate copy instead, which therefore has 2 bodies.
TEST_F(DuringUpload, AConvertedDesignStaysAsItIs) {
    act([&] { return CloudService::convertToConfiguredDesign(service.item(pinId).value()); });
    EXPECT_EQ(service.item(pinId)->tipVersion, 2);
    EXPECT_EQ(bodies(item("Pin (2)", home).id), 2);
}

// Pin's own job is cancelled, which leaves the save of Rig that has no changes. Such a save is no
// reason to bring a deleted design back, unlike the save of a design that the user has changed.
TEST_F(DuringUpload, ADeletedDesignThatWasOnlySavedAlongStaysInTheTrash) {
    run("Store.Job cancel Pin.v3d");
    act([&] { return service.trashItem(rigId); });
    EXPECT_TRUE(service.item(rigId)->trashed);
}

// Pin has real changes, so its save takes it out of the trash, even though the deletion came after
// the upload had looked. Since this reverses what the colleague did, a notice has to say so.
TEST_F(DuringUpload, TheUserIsToldThatHisSaveBringsBackWhatWasDeleted) {
    act([&] { return service.trashItem(pinId); });
    EXPECT_FALSE(service.item(pinId)->trashed);
    EXPECT_THAT(told(), testing::HasSubstr("brought it back"));
}

// Follows the unsaved mark of Top. A new version of Rig sets it, because saving Top would now
// refer to something newer. A copy of Rig doesn't, because Top goes on showing the original, and
// after Top itself was copied nothing is left to save.
TEST_F(SavedTogether, AnAssemblyCanBeSavedWithTheNewVersionOfAComponentButNotWithItsCopy) {
    changeInPlace(rig);
    EXPECT_FALSE(top->isDirty());
    addBody(rig, L"Rib", 2);
    save(rig);
    // Top was not touched itself. The mark comes from the version of Rig that it could refer to,
    // and saving Top removes it.
    EXPECT_TRUE(top->isDirty());
    save(top);
    activate(rig);
    Ku::DialogScript::get()->add(L"editName", L"Other Rig");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    EXPECT_EQ(rig->displayName(), L"Other Rig");
    EXPECT_FALSE(top->isDirty());

    changeInPlace(pin, false);
    Ku::ScriptedAnswers::get()->add(L"Continue");
    Ku::DialogScript::get()->add(L"editName", L"Other Top");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    EXPECT_EQ(top->displayName(), L"Other Top");
    EXPECT_FALSE(top->isDirty());
}

// The stored assemblies have to refer to the user's copy of Pin after the colleague's conversion.
// This is checked once with the files of this computer and once after they were removed, as
// another computer would open them.
TEST_F(SavedTogether, AnAssemblyShowsTheSeparateCopyOfAComponentThatAColleagueHasConverted) {
    changeWhileConverted(top);
    const auto shown = [](const HString& design) {
        std::vector<std::size_t> bodies;
        for (const auto* instance : root(open(design))->instances()) {
            // Assemblies among the components are skipped, so Top yields Pin's count and leaves
            // Rig out. A component that can't be found counts as 0, which makes the comparison
            // with 2 fail instead of reading through a null pointer.
            const auto* const component = instance->linkInfo()->toDocument();
            if (component && !root(component)->instances().empty())
                continue;
            bodies.push_back(component ? root(component)->bodies().size() : 0);
        }
        return bodies;
    };
    for (const bool isOtherComputer : {false, true}) {
        closeAll();
        if (isOtherComputer)
            Tests::clearCache();
        EXPECT_THAT(shown(topId), testing::ElementsAre(2)) << isOtherComputer;
        EXPECT_THAT(shown(rigId), testing::ElementsAre(2)) << isOtherComputer;
    }
}

/// How the user saves Pin and Top while he is offline and a colleague converts Pin: he changes Pin in its own
/// tab ("own") or in Top ("together"), or changes only Top ("top").
class ConvertedComponent : public SavedTogether, public testing::WithParamInterface<const char*> {};

// Checks a pair of statements for each assembly: either its newest version refers to the separate
// copy, or the notice names it as one that doesn't show the changes. Both at once or neither of
// them is wrong, whatever the order of the saves was.
TEST_P(ConvertedComponent, ShowsTheUsersLastWorkInEachAssemblyThatNoNoticeNames) {
    const auto saveIn = [&](Document* design) {
        addBody(design, L"Rib", 3);
        activate(design);
        run("Dashboard.SaveCmd Saved");
    };
    const QStringList steps = QString(GetParam()).split(' ');
    run("KuCommands.WorkOffline 1");
    for (const QString& step : steps)
        step == "together" ? changeInPlace(pin) : saveIn(step == "own" ? pin : top);
    run("Store.Colleague convert Pin");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    const HString copy = item("Pin (2)", home).id, notices = told();
    const auto start = notices.find("These assemblies don't show them: ");
    // Cuts the list of names out of the notice, from the introductory words to the next full stop.
    // Without such a notice the text is empty and no assembly counts as named.
    const HString named =
        start == HString::npos ? "" : notices.substr(start, notices.find('.', start) - start);
    for (const auto& [name, assembly] : {std::pair("Rig", rigId), std::pair("Top", topId)}) {
        const bool showsCopy =
            std::ranges::count(references(service.item(assembly)->tipVersionId()), copy) > 0;
        // The two values have to differ. After "own" alone, neither assembly was saved with the
        // copy, so both have to be named. After "together" both were saved, so neither may be.
        EXPECT_NE(showsCopy, named.find(name) != HString::npos) << name << ", " << notices;
    }
    // Starts with one body and adds one for each step that changed Pin. "own top own" gives 3, and
    // "top own" gives 2, since "top" changes just the assembly.
    EXPECT_EQ(bodies(copy), 1 + steps.count("own") + steps.count("together"));
}

INSTANTIATE_TEST_SUITE_P(Saves, ConvertedComponent,
                         testing::Values("own", "together", "own together", "together own", "top own",
                                         "own top", "own top own"));

// Drawings and derived designs don't follow the separate copy by themselves, so the notice has to
// list them. Cast is saved for the first time while the user is offline, which checks that designs
// still waiting for their upload are found as well. The expected names are in alphabetical order.
TEST_F(SavedTogether, ANoticeNamesTheDrawingsAndDerivedDesignsThatLackTheUsersChangesToAConvertedDesign) {
    const auto derive = [this](const wchar_t* name) {
        Document* const derived = newDesign(name);
        run("Document.Derive Pin");
        return derived;
    };
    drawingOf(pin, "Sheet");
    save(derive(L"Mould"), "Mould");
    // Not saved yet, in contrast to the one before. It gets its first save later, when Pin has
    // already been changed and the uploads wait.
    Document* const stillNew = derive(L"Cast");
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    activate(stillNew);
    run("Dashboard.SaveCmd First Cast");
    run("Store.Colleague convert Pin");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_THAT(told(), testing::HasSubstr("derived designs don't show them: Cast, Mould, Sheet. Make new"));
}

// The new reference to the copy is a real reason to store both assemblies, even where the
// colleague was active. Rig gets a version on top of hers, with the question before the upload,
// and Top waits until she releases it.
TEST_F(SavedTogether, AnAssemblyShowsTheSeparateCopyEvenIfOthersHaveSavedOrReservedIt) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    for (const char* const deed : {"convert Pin", "save Rig", "reserve Top"})
        run(HString("Store.Colleague ") + deed);
    closeAll();
    run("KuCommands.WorkOffline 0");
    // Version 1 comes from the fixture, 2 from her save, and 3 is the user's with the new
    // reference. Top is still reserved at this time, so it must not hold Rig back.
    Tests::waitUntil([&] { return service.item(rigId)->tipVersion == 3; });
    run("Store.Colleague release Top");
    waitForUploads();
    for (const HString& assembly : {rigId, topId})
        EXPECT_THAT(references(service.item(assembly)->tipVersionId()),
                    testing::Contains(item("Pin (2)", home).id));
    EXPECT_TRUE(isToldBeforeUpload());
}

// Rig can't be uploaded because it is reserved, yet Pin has already become a separate copy.
// Opening Rig has to combine the waiting save with the copy, and the same must hold after Rig has
// arrived and was saved again, even offline.
TEST_F(SavedTogether, AnAssemblyThatWaitsShowsTheSeparateCopyOfAComponentToo) {
    run("KuCommands.WorkOffline 1");
    addBody(rig, L"Rod", 2);
    activate(rig);
    // Two saves are needed to see that both end in one copy. They become its versions 1 and 2, and
    // with the body from the start the component has 3 bodies.
    for (int save = 0; save < 2; ++save) {
        Status status;
        EIPMgr::get()->startEditInPlace(rig, ObjectPath(root(rig)->instances().front()), status);
        addBody(pin, L"Rod", 2);
        EIPMgr::get()->endEditInPlace(rig);
        run("Dashboard.SaveCmd Saved");
    }
    run("Store.Colleague convert Pin");
    run("Store.Colleague reserve Rig");
    closeAll();
    run("KuCommands.WorkOffline 0");
    // The name is looked for first, since the item can be asked for its version just when it
    // exists.
    Tests::waitUntil([&] {
        return std::ranges::count(names(home), "Pin (2)") > 0 && item("Pin (2)", home).tipVersion == 2;
    });
    EXPECT_FALSE(isToldOfOthers()) << "the second save contains the first one";
    open(pinId);  // An assembly uses components that are open, but not this one.
    // Opens Rig, checks its component and closes everything again, so each call begins with a
    // fresh load. Rig must not be dirty: the change of the link comes from the program, and the
    // user is not to be asked about it.
    const auto expectCopy = [&] {
        Document* const assembly = open(rigId);
        EXPECT_FALSE(assembly->isDirty());
        const Document* const component = root(assembly)->instances().front()->linkInfo()->toDocument();
        ASSERT_TRUE(component);
        EXPECT_EQ(component->displayName(), L"Pin (2)");
        EXPECT_EQ(root(component)->bodies().size(), 3U);
        closeAll();
    };
    expectCopy();
    Document* const assembly = open(rigId);
    run("Store.Colleague release Rig");
    waitForUploads();
    // The open document must take over the address of its own upload when that arrives. If it kept
    // the old one, the next save would find a newer version and ask about it.
    Tests::waitUntil([&] { return ToHString(assembly->url()) == service.item(rigId)->tipVersionId(); });
    EXPECT_FALSE(assembly->isOvertaken());
    addBody(assembly, L"Rib", 2);
    save(assembly);
    closeAll();
    run("KuCommands.WorkOffline 1");
    expectCopy();
}

// An instance that is fixed to a chosen version has to stay there. Replacing it by the copy would
// show newer work than the user has chosen, although other links to the same component do change
// to the copy.
TEST_F(SavedTogether, AChosenVersionOfAComponentStaysWhenItsNewestVersionBecomesASeparateCopy) {
    addBody(pin, L"Rod", 2);
    save(pin);
    activate(top);
    // Selects the direct Pin of Top, which is then fixed to version 1. Pin has 2 versions by now,
    // so the choice differs from the newest one.
    run("Selections.Set " + std::to_string(root(top)->instances().back()->id()));
    run("Commands.Start ChooseVersionCmd");
    run("Commands.SetInput ChosenVersion 1");
    run("Commands.Start CommitCommand");
    save(top);
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rib", 2);
    activate(pin);
    run("Dashboard.SaveCmd Saved");
    addBody(top, L"Rib", 2);
    activate(top);
    run("Dashboard.SaveCmd Saved");
    run("Store.Colleague convert Pin");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    closeAll();
    Tests::clearCache();
    const auto links = open(topId)->linkMgr()->allLinkInfos();
    const auto chosen =
        std::ranges::find_if(links, [](const auto& link) { return EarlierVersions::isPinned(*link.second); });
    ASSERT_NE(chosen, links.end());
    // Version 1 has 1 body, version 2 has 2, and the copy has 3. The count alone therefore shows
    // which of them the link has opened.
    EXPECT_EQ(root(chosen->second->toDocument())->bodies().size(), 1U);
}

// The open Top still links the converted Rig, while its stored version refers to the user's copy
// "Rig (2)". This difference comes from his own upload, so it must not look like work of others,
// and the next save from the open document must not lose the reference to the copy.
TEST_F(SavedTogether, LaterSavesOfAnAssemblyKeepTheSeparateCopyOfAConvertedComponent) {
    const auto expectCopy = [&] {
        const auto copy = item("Rig (2)", home);
        EXPECT_THAT(references(service.item(topId)->tipVersionId()), testing::Contains(copy.id));
    };
    run("KuCommands.WorkOffline 1");
    changeInPlace(rig);
    changeInPlace(pin);
    run("Store.Colleague convert Rig");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    expectCopy();
    // The newest version refers to the copy, which the open assembly doesn't. But nobody else has saved it.
    Tests::waitUntil([&] { return EarlierVersions::isOutdated(*top); });
    activate(top);
    EXPECT_THAT(told(), testing::Not(testing::HasSubstr("newer changes to <b>Top")));
    EXPECT_EQ(DesignStates::get()->of(*top).reason(), L"") << "its tab and the browser say this";
    addBody(top, L"Rod", 2);
    // Colleagues see that the user goes on with it.
    Tests::waitUntil([&] { return service.reservation(topId).has_value(); });
    run("Dashboard.SaveCmd Saved");
    waitForUploads();
    expectCopy();
    // This is asked about although the assembly lacks links, too.
    Tests::waitUntil([&] { return EarlierVersions::isOutdated(*top); });
    run("Store.Colleague save Top");
    Tests::waitUntil([&] { return top->isOvertaken(); });
    EXPECT_TRUE(DesignStates::get()->of(*top).has(DesignState::newerVersion));
}

// Top can be dirty just because a component has a newer version. Closing may pass over that, but
// not over changes to Top itself. Each attempt without a queued answer fails if a question
// appears, so the code of the command shows whether the user was asked.
TEST_F(SavedTogether, ClosingAnAssemblyAsksOnlyAboutChangesThatTheUserHasMadeInIt) {
    const auto savePin = [&] {
        activate(pin);
        addBody(pin, L"Rib", 3);
        run("Dashboard.SaveCmd Saved");
        EXPECT_TRUE(top->isDirty()) << "it can be saved with the new component";
        activate(top);
    };
    // Saves Top together with Pin and then makes two newer versions of Pin in its tab. Afterwards
    // Top is dirty for no other reason than its component.
    const auto savePinInItsTab = [&] {
        changeInPlace(pin);
        savePin();
        savePin();  // marks the assembly again
    };
    savePinInItsTab();
    addBody(top, L"Rail", 1);
    EXPECT_NE(attempt("Commands.Start CloseDocumentCommand").code, 0);
    // Runs the move command up to the given end. Commit changes Top, and Cancel must leave it as
    // it was, even though the command was at work in between.
    const auto move = [&](const char* end) {
        run("Selections.Set " + ObjectPath(root(top)->instances().front()).toString());
        run("Commands.Start MoveCommand");
        run("Commands.SetInput MoveY 77");
        run("Commands.Start "s + end);
    };
    savePinInItsTab();
    move("CommitCommand");
    run("Dashboard.SaveCmd Moved");
    // Undoing a movement that was already saved makes the open Top differ from the stored one.
    // That is a change of the user, so closing has to ask. The redo below returns to the saved
    // state, and the cancelled movement adds nothing, so the last attempt succeeds.
    run("Commands.Start UndoCommand");
    savePin();
    EXPECT_NE(attempt("Commands.Start CloseDocumentCommand").code, 0) << "the movement is saved";
    run("Commands.Start RedoCommand");
    move("CancelCommand");
    EXPECT_EQ(attempt("Commands.Start CloseDocumentCommand").code, 0);
}

// The backup of Top was written when it still linked Pin, and Pin has been split by the time of
// the recovery. The recovered Top has to be saved with the copy and without the converted
// original.
TEST_F(SavedTogether, ARecoveredAssemblyShowsTheSeparateCopyThatItsComponentHasBecomeSinceTheCrash) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    run("Store.Colleague convert Pin");
    addBody(top, L"Rail", 1);
    crash();
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    // The recovered assembly was made from the user's last save, so there is nothing newer to ask about.
    run("AutoSave.RecoveryByName Top");
    run("Dashboard.SaveCmd Recovered");
    waitForUploads();
    const auto components = references(service.item(topId)->tipVersionId());
    EXPECT_THAT(components, testing::Contains(item("Pin (2)", home).id));
    EXPECT_THAT(components, testing::Not(testing::Contains(pinId)));
    // Version 1 is from the fixture, 2 is the save that waited during the crash, and 3 is the
    // recovered one. Another number would mean that a save was lost or repeated.
    EXPECT_EQ(service.item(topId)->tipVersion, 3);
}

// Top is open with the original Pin when its stored version already refers to the copy. Update
// References must go to the copy and not to the colleague's converted design, and it must keep the
// changes in sight as long as the copy can't be opened.
TEST_F(SavedTogether, UpdateReferencesKeepsTheUsersChangesToAComponentThatAColleagueHasConverted) {
    changeWhileConverted(top);
    Tests::waitUntil([&] { return EarlierVersions::isOutdated(*top); });
    // A comment belongs to this version.
    EXPECT_EQ(EarlierVersions::openVersion(*top)->versionUrn, service.item(topId)->tipVersionId());
    activate(top);
    const HString copy = item("Pin (2)", home).id;
    // The notice names what the update will show, and not the colleague's design.
    EXPECT_THAT(told(), testing::AllOf(testing::HasSubstr("newer changes to <b>Pin (2)"),
                                       testing::Not(testing::HasSubstr("Configuration 1"))));
    // The changes stay in sight while their copy can't be shown.
    run("Store.Colleague trash \"Pin (2)\"");
    EXPECT_NE(attempt("Commands.Start XRefsBUComputeCmd").code, 0);
    // After the failed command the link must still lead to the old lineage with 2 bodies. An
    // update that had removed the old component before it had the new one would fail here.
    const auto shown = top->linkMgr()->allLinkInfos();
    EXPECT_TRUE(std::ranges::any_of(shown, [&](const auto& link) {
        return ToHString(link.second->lineageId()) == pinId &&
               root(link.second->toDocument())->bodies().size() == 2;
    }));
    // With false the item is taken out of the trash again, so the same command can be tried with a
    // copy that can be opened.
    ASSERT_TRUE(service.trashItem(copy, false).isOk());
    run("Commands.Start XRefsBUComputeCmd");
    // Counts the links to the copy. Exactly one is expected, because a second link to the same
    // design would give Top two components where there was one.
    int links = 0;
    for (const auto& [name, link] : top->linkMgr()->allLinkInfos())
        links += ToHString(link->toDocument()->lineageId()) == copy;
    EXPECT_EQ(links, 1);
    EXPECT_FALSE(EarlierVersions::isOutdated(*top));
    // The colleague's design can still be inserted beside the copy.
    Document* const hers = open(pinId);
    EXPECT_EQ(top->linkMgr()->addLink(hers)->toDocument(), hers);
}

// The report lists what is out of date in an open document and what an update would show. For Pin
// that has to be the copy "Pin (2)" on the way through Rig, and the name of a configuration in the
// colleague's design must not appear in it.
TEST_F(SavedTogether, AReportNamesNoConfigurationInPlaceOfWhichAnUpdateShowsTheSeparateCopy) {
    Document* const drawing = drawingOf(rig, "Sheet");
    changeWhileConverted(top);
    run("Store.Colleague save Rig");
    pin->close();
    for (const auto& [open, way] :
         {std::pair(drawing, "[Sheet >> Rig]"), std::pair(top, "[Top >> Rig >> Pin (2)]")}) {
        activate(open);
        EXPECT_THAT(
            run("Document.DumpOODReferences"),
            testing::AllOf(testing::HasSubstr(way), testing::Not(testing::HasSubstr("Configuration"))));
    }
}

// Pin was saved in its own tab, so Rig still refers to the design that was converted. A drawing or
// a derived design made now would lack the user's changes, so both commands have to refuse and
// name the copy until Rig has been updated and saved.
TEST_F(SavedTogether, ADrawingShowsTheUsersChangesToAConvertedComponentOnceItsAssemblyIsSavedWithThem) {
    changeWhileConverted(pin);
    pin->close();
    for (const char* const line : {"KuCommands.NewDrawingFromDesignCmd", "Document.Derive /new"}) {
        activate(rig);
        EXPECT_THAT(ToHString(attempt(line).message),
                    testing::HasSubstr("\"Pin (2)\" now. Choose Update References, then save"));
    }
    activate(rig);
    run("Commands.Start XRefsBUComputeCmd");
    save(rig);
    // The front view is 4 wide.
    EXPECT_EQ(frontShape(drawingOf(rig, "Sheet")), 0.5);
}

// The changed component is two levels below Kit, and the assembly between them was not saved with
// the copy. The update can't show the changes in Kit, so its message has to name the design that
// has them.
TEST_F(SavedTogether, UpdateReferencesSaysWhereTheChangesToAConvertedComponentAre) {
    Document* const kit = design("Kit", {rig});
    changeWhileConverted(pin);
    for (Document* const other : {top, rig, pin})
        other->close();
    activate(kit);
    // Removes what the upload has already reported. The text that is found afterwards must come
    // from the update itself.
    NotificationStore::get()->clearNotifications();
    run("Commands.Start XRefsBUComputeCmd");
    // Rig was not saved with the changes.
    EXPECT_THAT(told(), testing::HasSubstr("<br>Pin (2)"));
}

// The user has decided to pass the colleague's version, but his save has not arrived. The newest
// stored version is therefore still hers, and an update that took it would put it in place of his
// changes.
TEST_F(SavedTogether, UpdateReferencesKeepsAComponentWhoseSaveAsTheLatestStillWaits) {
    run("Store.Colleague save Pin");
    Tests::waitUntil([&] { return pin->isOvertaken(); });
    run("KuCommands.WorkOffline 1");
    run("Test.Answer \"Save As Latest\"");
    changeInPlace(pin);
    run("Commands.Start XRefsBUComputeCmd");
    // The comparison comes first, so the bodies are counted just for the link that still leads to
    // Pin. The document may have been replaced, and then the pointer must not be used.
    for (const auto& [name, link] : top->linkMgr()->allLinkInfos())
        EXPECT_TRUE(link->toDocument() != pin || root(pin)->bodies().size() == 2);
    EXPECT_TRUE(documents->isValid(pin));
    // The next save passes the same versions without another question.
    changeInPlace(pin);
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_FALSE(isToldOfOthers());
    EXPECT_EQ(bodies(pinId), 3);
}

// The waiting save is built on version 1, although the service has version 2 by now. It is meant
// to be the newest, so its name must not carry the number that marks an earlier version.
TEST_F(SavedTogether, ASaveAsTheLatestThatWaitsIsOpenedWithoutTheNumberOfAnEarlierVersion) {
    run("Store.Colleague save Pin");
    Tests::waitUntil([&] { return pin->isOvertaken(); });
    run("KuCommands.WorkOffline 1");
    run("Test.Answer \"Save As Latest\"");
    changeInPlace(pin);
    closeAll();
    EXPECT_EQ(open(pinId)->displayName(), L"Pin");
}

// The decision to pass her version belongs to the save that was made with it. When that job is
// cancelled, the decision goes with it, and the document has to count as overtaken again.
TEST_F(SavedTogether, ACancelledSaveAsTheLatestPassesNoVersionsOfOthersLater) {
    run("Store.Colleague save Pin");
    Tests::waitUntil([&] { return pin->isOvertaken(); });
    run("KuCommands.WorkOffline 1");
    run("Test.Answer \"Save As Latest\"");
    changeInPlace(pin);
    // Secures the state in between. Without it, a document that had simply stayed overtaken would
    // pass the last check as well.
    ASSERT_FALSE(pin->isOvertaken());
    run("Store.Job cancel Pin.v3d");
    EXPECT_TRUE(pin->isOvertaken());
}

// Update References opens the copies one after the other, and the user can go on working
// meanwhile. If he changes a component whose replacement is already loaded, Top has to go on
// showing that component, since the copy lacks the new body.
TEST_F(SavedTogether, UpdateReferencesKeepsWhatTheUserChangesWhileItDownloadsOtherComponents) {
    /// Changes the component whose copy was opened first, while the next copy is opened.
    struct Change : DocumentEventSite {
        explicit Change(std::map<HString, Document*> originals) : originals(std::move(originals)) {
            DocumentEventSource::get()->subscribe(this);
        }
        // Reacts to the two copies by their names. The first that is opened sets the original to
        // change, and the second triggers the change. If "Pin (2)" comes first, Pin gets the body
        // while "Rig (2)" is being opened. The exchange makes sure that this happens once.
        void documentHalfOpened(DocumentEvent& event) override {
            const auto copied = originals.find(ToHString(event.document()->displayName()));
            if (copied == originals.end())
                return;
            if (!first)
                first = copied->second;
            else if (!std::exchange(isChanged, true))
                addBody(first, L"Meanwhile", 3);
        }
        const std::map<HString, Document*> originals;
        Document* first = nullptr;
        bool isChanged = false;
    };
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    changeInPlace(rig);
    run("Store.Colleague convert Pin");
    run("Store.Colleague convert Rig");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    Tests::waitUntil([&] { return EarlierVersions::isOutdated(*top); });
    for (Document* const component : {pin, rig})
        component->close();
    activate(top);
    EXPECT_THAT(run("Document.DumpOODReferences"),
                testing::AllOf(testing::HasSubstr("[Top >> Pin (2)]"), testing::HasSubstr("[Top >> Rig (2)]"),
                               testing::Not(testing::HasSubstr("[Top >> Pin (Configuration 1)]"))));
    Change change({{"Pin (2)", pin}, {"Rig (2)", rig}});
    attempt("Commands.Start XRefsBUComputeCmd");
    // The test depends on the change having been made during the update. It ends here if the
    // copies were not opened in two steps, since the check of the links would then say nothing.
    ASSERT_TRUE(change.isChanged);
    const auto links = top->linkMgr()->allLinkInfos();
    EXPECT_TRUE(std::ranges::any_of(
        links, [&](const auto& link) { return link.second->toDocument() == change.first; }));
}

// The separate copy can meet the same fate as the original. The first save has created "Pin (2)"
// when the colleague converts that too, so the second save must go to a further copy, which has
// both changes: 1 + 2 = 3 bodies.
TEST_F(SavedTogether, ASeparateCopyThatIsConvertedTooStaysAsItIs) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    changeInPlace(pin);
    run("Store.Colleague convert Pin");
    {
        // Lives until the end of the block, which is left when the first copy has appeared. The
        // second save has to be still waiting at that time, so that she can convert the copy
        // before it.
        const Tests::AfterFirstUpload hold;
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
        Tests::waitUntil([&] { return std::ranges::count(names(home), "Pin (2)") > 0; });
    }
    run("Store.Colleague convert \"Pin (2)\"");
    run("Store.Answers good");
    waitForUploads();
    EXPECT_EQ(bodies(item("Pin (3)", home).id), 3);
}

// The id of a copy follows from the original and the user, so two computers of one user arrive at
// the same design. Files with these ids are stored in advance, as if the other computer had been
// faster. The user's saves then continue that design, and he has to be told that they lack what
// was in it.
TEST_F(SavedTogether, ASeparateCopyLacksNothingOfAnotherComputerUnlessTheUserIsTold) {
    const HString user = service.currentUserId(), pinCopy = Store::derivedLineageId(pinId, user),
                  rigCopy = Store::derivedLineageId(rigId, user);
    const auto isTold = [](const HString& lineage) {
        return std::ranges::count(NotificationStore::get()->getNotifications(),
                                  L"saveAsLatest" + ToIString(lineage), &NotificationInfo::id) == 1;
    };
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    changeInPlace(pin);
    run("Store.Colleague convert Pin");
    run("Store.Colleague convert Rig");
    for (const HString& copy : {pinCopy, rigCopy})
        addFile({.itemId = copy, .folderId = home, .name = "From the other computer", .extension = "v3d"});
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    // Version 1 comes from the other computer, and the two waiting saves add versions 2 and 3.
    EXPECT_EQ(service.item(pinCopy)->tipVersion, 3);
    Tests::waitUntil([&] { return isTold(pinCopy); });
    // Rig was only saved along with Pin.
    EXPECT_EQ(service.item(rigCopy)->tipVersion, 1);
    EXPECT_FALSE(isTold(rigCopy));
    EXPECT_THAT(references(service.item(topId)->tipVersionId()), testing::Contains(rigCopy));
}

// While Pin is in the trash, another design takes its name. The returning Pin therefore gets the
// name "Pin (2)", and the heading of the notice has to use it. The exact count also excludes that
// the notice comes twice.
TEST_F(SavedTogether, TheUserIsToldIfHisSaveBringsBackWhatAColleagueHasDeletedMeanwhile) {
    run("Store.Answers slow 60000 upload");
    changeInPlace(pin);
    run("Store.Colleague trash Pin");
    addFile({.folderId = home, .name = "Pin", .extension = "v3d"});
    run("Store.Answers good");
    waitForUploads();
    EXPECT_FALSE(service.item(pinId)->trashed);
    Tests::waitUntil([] { return told().find("brought it back") != HString::npos; });
    EXPECT_EQ(std::ranges::count(NotificationStore::get()->getNotifications(), L"Pin (2)",
                                 &NotificationInfo::heading),
              1)
        << "the notice must not name the other design, which has taken the name";
}

// Two new designs are saved offline, and the name of one is taken before they arrive. The notice
// has to give the new name of that one and must not mention the other, which got the name it asked
// for.
TEST_F(SavedTogether, TheUserIsToldTheOtherNameOfANewDesignIfAColleagueHasUsedItsOwnMeanwhile) {
    run("KuCommands.WorkOffline 1");
    for (const char* name : {"Hub", "Nut"}) {
        run("Document.Create VeltraAssetType");
        run("Dashboard.SaveCmd Saved "s + name);
    }
    addFile({.folderId = home, .name = "Hub", .extension = "v3d"});
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_THAT(told(), testing::HasSubstr("Hub (2)"));
    EXPECT_THAT(told(), testing::Not(testing::HasSubstr("Nut")));
}

// A reservation normally makes the upload wait until it is released. Here nobody would release it,
// because the design is in the trash, so the save has to go on and bring the design back.
TEST_F(SavedTogether, ASaveDoesNotWaitForAColleagueWhoHasDeletedTheDesignThatSheHadReserved) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    run("Store.Colleague reserve Pin");
    run("Store.Colleague trash Pin");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_FALSE(service.item(pinId)->trashed);
    EXPECT_THAT(told(), testing::HasSubstr("brought it back"));
}

// The new assembly exists in memory alone and contains a component of the first team. When the
// user switches and declines to save it, it has to be closed, since it can't be saved in the new
// team without leaving its component behind.
TEST_F(SavedTogether, AnUnsavedAssemblyIsNotTakenToAnotherTeamThanItsComponents) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(
        CloudBrowser::Browser::get()->getTenantByHubId(ownProject().hubId));
    Document* const assembly = newDesign(L"Assembly");
    query<Comp::ComponentAssetAdapter>(assembly->activeAsset()->adapter())->insert(pin, root(assembly), {});
    run("Test.Answer \"Don't Save\"");
    run("Commands.Start UserHubsCommand hub string::" + team.id);
    Tests::waitUntil([&] { return CloudBrowser::Browser::get()->currentHubId() == team.id; });
    EXPECT_FALSE(documents->isValid(assembly));
}

// The text of the question depends on where the project is. In the first round Top's project
// belongs to the team that is being left, and the design must be saved there. The project is moved
// at the end of that round, so in the second the same switch goes to the team that has it, and the
// ordinary question appears.
TEST_F(SavedTogether, TheQuestionBeforeASwitchNamesTheTeamOnlyWhileItHasTheDesign) {
    struct LastMessage : Ku::MessageBoxEventSite {
        LastMessage() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { text = ToHString(event.box->text()); }
        HString text;
    } const message;
    const Store::Project project = ownProject();
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    addBody(top, L"Rod", 2);
    for (const char* const question : {"must be saved in this team", "unsaved changes to <b>Top</b>"}) {
        Ku::ScriptedAnswers::get()->add(L"Cancel");
        attempt("Commands.Start UserHubsCommand hub string::" + team.id);
        EXPECT_THAT(message.text, testing::HasSubstr(question));
        EXPECT_TRUE(service.moveProject(project.id, team.id).isOk());
    }
}

/// A project with "Top", which contains "Rig" and "Pin", and "Rig" contains "Pin". The user changes Pin
/// offline, and can't save in the project any more when he is online again.
class SavedElsewhere : public Tests::DesignsInProject {
protected:
    // Runs after the members below have been initialized, so the project of the user is already
    // known. From here on new designs are created in Gears, which belongs to the same hub. Tests
    // that want an assembly in the other project activate that first.
    SavedElsewhere() {
        EXPECT_TRUE(service.createProject(other.hubId, "Gears", gears).isOk());
        CloudBrowser::Browser::get()->setLastUsedProjectId(gears.id);
        // He keeps this right when he is no administrator any more.
        const Store::Member editor{service.currentUserId(), Store::Role::editor};
        EXPECT_TRUE(service.setMember(other.id, editor).isOk());
    }
    const Store::Project other = ownProject();
    Store::Project gears;
    // Queues the name and the button and then starts the command for the given design. The result
    // isn't checked, since some callers let the dialog be cancelled and judge by the documents
    // afterwards.
    static void saveAs(Document* design, const wchar_t* name, const wchar_t* button = L"SaveButton") {
        activate(design);
        Ku::DialogScript::get()->add(L"editName", name);
        click({button});
        attempt("Commands.Start CyclonSaveAsCommand");
    }
    /// Saves it in another project. A script may not leave out changes of components. A user is told, and
    /// may.
    void copyTo(Document* design, const wchar_t* name) const {
        Ku::Commands::Utils::DocumentUtils::FolderPointer folder;
        Status status = CloudBrowser::Browser::get()->getFolderById(home, folder);
        // The switch has to be turned back whatever happens, or later commands would behave as for
        // a user and wait for dialogs. That is why the check in between is an expectation, which
        // goes on after a failure, and not an assertion.
        Ku::ScriptedAnswers::get()->automated(false);
        EXPECT_TRUE(Ku::Commands::Utils::DocumentUtils::saveDocumentAs(
            {.document = design, .name = name, .folder = folder}, status))
            << status.toString();
        Ku::ScriptedAnswers::get()->automated(true);
    }
    /// Accepts the dialog that follows each question.
    struct SaveDialogs : Ku::MessageBoxEventSite {
        SaveDialogs() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent&) override { click({L"SaveButton"}); }
    };
    /// Saves both offline, while a colleague does something. The project then refuses the component, which is
    /// saved beside its assembly.
    void changeAndMove(Document* component, Document* assembly, const HString& meanwhile = {}) {
        // The order creates the refusal: the save is made while the role still allows it, and the
        // role is lost before the upload. The component has to be named Pin, because the command
        // takes that name. The wait for 2 names expects that the assembly was the one file in home
        // before. The passed documents are closed on return, so callers have to open them again.
        run("KuCommands.WorkOffline 1");
        addBody(component, L"Rod", 2);
        activate(assembly);
        run("Dashboard.SaveCmd Changed");
        closeAll();
        if (!meanwhile.empty())
            run("Store.Colleague " + meanwhile);
        run("Store.Colleague role Pin reader");
        Ku::ScriptedAnswers::get()->add(L"Save As");
        const SaveDialogs dialogs;
        run("KuCommands.WorkOffline 0");
        Tests::waitUntil([&] { return names(home).size() == 2; });
        waitForUploads();
        closeAll();
    }
};

// Top has two successive copies of its component to choose from. Cancelling the dialog must not
// change the link in either round. After the confirmation Top has to follow the second copy, Pin
// B, which has the changes of both rounds and not just the first.
TEST_F(SavedElsewhere, AnAssemblyFollowsTheLastCopyOfItsComponentWhenTheUserHasConfirmed) {
    Document* const pin = design("Pin");
    Document* const top = design("Top", {pin});
    const auto shown = [&] { return root(top)->instances().front()->linkInfo()->lineageId(); };
    const IString original = shown();
    IString copy;
    for (const wchar_t* const name : {L"Pin A", L"Pin B"}) {
        run("Store.Colleague role Pin editor");
        run("KuCommands.WorkOffline 1");
        Document* const changed = open(ToHString(original));
        addBody(changed, L"Rod", 2);
        addBody(top, L"Box", 2);
        activate(top);
        run("Dashboard.SaveCmd Changed");
        run("Store.Colleague role Pin reader");
        run("Dashboard.ActivateProject \"" + other.name + "\"");
        run("KuCommands.WorkOffline 0");
        // The save of the assembly has to be known as refused before it is copied. Otherwise its
        // upload could still be under way, and the copy would be made under different conditions.
        Tests::waitUntil([&] { return CloudService::isRefused(toPath(top->path())); });
        saveAs(changed, name, L"SaveButton");
        copy = changed->lineageId();
        changed->close();
        saveAs(top, L"Other Top", L"CancelButton");
        EXPECT_EQ(shown(), original);
    }
    saveAs(top, L"Other Top", L"SaveButton");
    EXPECT_EQ(top->displayName(), L"Other Top");
    EXPECT_EQ(shown(), copy);
}

/// Whether the assembly stays open meanwhile.
class Awaiting : public SavedElsewhere, public testing::WithParamInterface<bool> {};

// Other Top was saved while the fate of Pin was still open. When Pin is refused and saved in home,
// the assembly has to refer to that copy. An open assembly gets the new link as an unsaved change,
// while a closed one is uploaded with it and isn't dirty.
TEST_P(Awaiting, AnAssemblyFollowsAComponentWhoseSaveItAwaited) {
    Document* const pin = design("Pin");
    Document* const top = design("Top", {pin});
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(top);
    run("Dashboard.SaveCmd Changed");
    saveAs(top, L"Other Top");
    if (!GetParam())
        closeAll();
    run("Store.Colleague role Pin reader");
    for (const wchar_t* const answer : {L"Save As", L"Open"})
        Ku::ScriptedAnswers::get()->add(answer);
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return names(home).size() == 2 && shown() && shown()->displayName() == L"Top"; });
    if (!GetParam())
        closeAll();
    Document* const copy = open(item("Other Top", home).id);
    const Document* const component = root(copy)->instances().front()->linkInfo()->toDocument();
    EXPECT_EQ(ToHString(component->lineageId()), item("Pin", home).id);
    // Otherwise it has arrived with the new link.
    EXPECT_EQ(copy->isDirty(), GetParam());
    const HString original = item("Pin", gears.rootFolderId).id;
    activate(copy);
    // Following the copy applies to the component that was awaited, not to the design in general.
    // If the user inserts the original on purpose, the new instance has to show the original.
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + original);
    EXPECT_EQ(ToHString(root(copy)->instances().back()->linkInfo()->lineageId()), original);
}

// The assembly is a file on this computer and has no upload of its own that could carry the new
// link. The link therefore has to be resolved when the file is opened, whether or not it stayed
// open meanwhile. Home contains just Pin at the end, since Top isn't in a project.
TEST_P(Awaiting, AFileOfThisComputerFollowsAComponentWhoseSaveItAwaited) {
    const HString file = (Tests::newFolder() / "Top.v3d").string();
    Document* const pin = design("Pin");
    Document* const top = design("Top", {pin});
    run("Document.Save " + file);
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(top);
    run("Document.Save");
    if (!GetParam())
        closeAll();
    run("Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return names(home).size() == 1; });
    waitForUploads();
    if (!GetParam())
        closeAll();
    run("Document.Open " + file);
    const Document* const component = root(shown())->instances().front()->linkInfo()->toDocument();
    EXPECT_EQ(ToHString(component->lineageId()), item("Pin", home).id);
    EXPECT_EQ(root(component)->bodies().size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(Designs, Awaiting, testing::Bool());

// Rig and Top are stored with a reference to a save of Pin that is refused later, so the stored
// versions are out of step with what the user has. The first part checks that nothing new is made
// from the stored Rig, and the second that each way of opening Rig shows the copy of Pin with its
// 2 bodies.
TEST_F(SavedElsewhere, AnAssemblyFollowsADesignWhoseSaveItsComponentAwaited) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    Document* const top = design("Top", {rig});
    activate(rig);
    run("KuCommands.NewDrawingFromDesignCmd");
    save(shown(), "Plan");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(top);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    // The assemblies arrive while a colleague holds the component back, which is refused later.
    run("Store.Colleague reserve Pin");
    run("KuCommands.WorkOffline 0");
    // One entry is left when the assemblies and the drawing's project have nothing more to send:
    // the save of Pin that the reservation holds. The role is taken away before the release, so
    // this last upload meets the refusal.
    Tests::waitUntil([&] { return CloudService::CloudFileStore::get()->numQueuedFiles() == 1; });
    run("Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("Store.Colleague release Pin");
    // Rig, Top and Plan are already in home, and the copy of Pin is the fourth.
    Tests::waitUntil([&] { return names(home).size() == 4; });
    waitForUploads();
    closeAll();
    // What is made of the stored assembly lacks the changes until that is saved again.
    for (const HString role : {"reader", "editor"}) {
        SCOPED_TRACE(role);
        run("Store.Colleague role Rig " + role);
        newDesign(L"New");
        EXPECT_THAT(ToHString(attempt("Document.Derive Rig").message),
                    testing::HasSubstr("were saved elsewhere"));
        open(item("Rig", home).id);
        // The reason depends on the role. Whoever can save Rig is told to do that first, as it
        // stores the new link. A reader can't, so he is told where the changes are.
        EXPECT_THAT(
            ToHString(attempt("KuCommands.NewDrawingFromDesignCmd").message),
            testing::HasSubstr(role == "reader" ? "were saved elsewhere" : "Save your changes first"));
        closeAll();
    }
    // The drawing has opened the assembly, which has them as unsaved changes.
    activate(open(item("Plan", home).id));
    EXPECT_THAT(ToHString(attempt("Commands.Start XRefsBUComputeCmd").message),
                testing::HasSubstr("Rig: There are unsaved changes"));
    closeAll();
    const auto rigIn = [](const Document* top) {
        return root(top)->instances().front()->linkInfo()->toDocument();
    };
    // Each entry opens Rig in another way and returns the document to check. They run in
    // combination with both roles and with the drawing open or closed, and everything is closed
    // after each one, so that no way profits from what the one before has loaded.
    const std::map<std::string, std::function<Document*()>> ways{
        {"opened", [&] { return open(item("Rig", home).id); }},
        {"opened in an assembly", [&] { return rigIn(open(item("Top", home).id)); }},
        {"inserted",
         [&] {
             Document* const design = newDesign(L"New");
             run("Commands.Start VeltraImportCommand DashboardImportFile string::" + item("Rig", home).id);
             return rigIn(design);
         }},
        {"open when a tab is closed without saving",
         [&] {
             Document* const top = open(item("Top", home).id);
             // The answer is queued just when a question will come. For a reader Rig isn't dirty,
             // and an unused answer would be taken by a later dialog.
             if (open(item("Rig", home).id)->isDirty())
                 Ku::ScriptedAnswers::get()->add(L"Don't Save");
             run("Document.Close");
             return rigIn(top);
         }},
        {"recovered", [&] {
             addBody(open(item("Top", home).id), L"Rail", 1);
             crash();
             run("AutoSave.RecoveryByName Top");
             return rigIn(documents->documentsByLineage(ToIString(item("Top", home).id)).front());
         }}};
    for (const HString role : {"editor", "reader"}) {
        run("Store.Colleague role Rig " + role);
        for (const bool isDrawingOpen : {false, true}) {
            for (const auto& [way, show] : ways) {
                SCOPED_TRACE(role + ", " + way + (isDrawingOpen ? ", beside its drawing" : ""));
                if (isDrawingOpen)
                    open(item("Plan", home).id);
                const Document* const shownRig = show();
                const Document* const shownPin =
                    root(shownRig)->instances().front()->linkInfo()->toDocument();
                EXPECT_EQ(ToHString(shownPin->lineageId()), item("Pin", home).id);
                EXPECT_EQ(root(shownPin)->bodies().size(), 2u);
                // The corrected link counts as an unsaved change for an editor, who can store it
                // by a save. For a reader it is shown without the mark.
                EXPECT_EQ(shownRig->isDirty(), role == "editor")
                    << "closing it mustn't ask about what can't be saved";
                closeAll();
            }
        }
    }
}

// The backup of Rig was written when Pin still waited for its upload. Pin is moved to home between
// the crash and the recovery, so the link has to be redirected while the backup is opened.
TEST_F(SavedElsewhere, ARecoveredAssemblyFollowsAComponentThatWasSavedElsewhereSinceTheCrash) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    addBody(rig, L"Rail", 1);
    crash();
    run("Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return names(home).size() == 2; });
    waitForUploads();
    closeAll();
    run("AutoSave.RecoveryByName Rig");
    const Document* const recovered = documents->documentsByLineage(ToIString(item("Rig", home).id)).front();
    const Document* const part = root(recovered)->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(part);
    EXPECT_EQ(ToHString(part->lineageId()), item("Pin", home).id);
}

/// Whether the component is recovered and saved before its assembly, and whether the backup has an older
/// version of the assembly.
class LostElsewhere : public SavedElsewhere, public testing::WithParamInterface<std::tuple<bool, bool>> {};

// Restores an older state of the service, in which the moved Pin is missing and Rig is either at
// its first version or missing too. Both are then recovered from this computer, in either order,
// and the recovered Rig has to refer to the recovered Pin with its 2 bodies.
TEST_P(LostElsewhere, AnAssemblyFollowsAComponentThatIsRecoveredToo) {
    const auto [isFirst, hasAssembly] = GetParam();
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    std::filesystem::path backup = backUp();
    Document* const rig = design("Rig", {pin});
    // The second backup replaces the first one and differs just in that it contains Rig. It has to
    // be taken before the change, so that the saves made afterwards are lost in both cases.
    if (hasAssembly)
        backup = backUp();
    changeAndMove(pin, rig);
    putBack(backup);
    if (isFirst) {
        run("AutoSave.RecoveryByName Pin");
        save(shown(), "Pin");
    }
    run("AutoSave.RecoveryByName Rig");
    save(shown(), "Rig");
    closeAll();
    const Document* const part =
        root(open(item("Rig", home).id))->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(part);
    EXPECT_EQ(ToHString(part->lineageId()), item("Pin", home).id);
    EXPECT_EQ(root(part)->bodies().size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(Orders, LostElsewhere, testing::Combine(testing::Bool(), testing::Bool()));

// The drawing and the last save of Rig are made after the backup, so both are lost when it is put
// back. The recovered drawing opens Rig as its reference, and this open document must not prevent
// the recovery of Rig itself.
TEST_F(SavedElsewhere, AnAssemblyCanBeRecoveredWhileItsDrawingIsOpen) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    changeAndMove(pin, rig);
    const std::filesystem::path backup = backUp();
    save(open(rigId));
    drawingOf(shown(), "Sheet");
    putBack(backup);
    run("AutoSave.RecoveryByName Sheet");
    run("AutoSave.RecoveryByName Rig");
    EXPECT_EQ(ToHString(shown()->lineageId()), rigId);
    EXPECT_TRUE(shown()->isRecoveredFile());
}

// Version 2 of Rig was saved with the Pin that was refused, so opening it later has to show the
// first version of the copy, including the Bolt inside it as it was then. Later versions of Bolt,
// Rig and the copy must not change that picture.
TEST_F(SavedElsewhere, AnEarlierVersionShowsTheChangesWithWhichItWasSaved) {
    Document* const bolt = design("Bolt");
    const HString boltId = ToHString(bolt->lineageId());
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    activate(pin);
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + boltId);
    changeAndMove(pin, rig);
    run("Store.Colleague role Bolt editor");
    addBody(open(boltId), L"Rib", 3);
    save(shown());
    save(open(rigId));
    closeAll();
    const HString copy = item("Pin", home).id;
    // The first round opens the earlier version when the copy has one version, and the second when
    // it has two. In both the part must have 2 bodies, its first and the Rod, and not the Rib that
    // was added later.
    for (const bool isChangedLater : {false, true}) {
        if (isChangedLater) {
            addBody(open(copy), L"Rib", 3);
            save(shown());
            closeAll();
        }
        const Document* const earlier = open(Store::versionId(rigId, 2));
        const Document* const part = root(earlier)->instances().front()->linkInfo()->toDocument();
        ASSERT_TRUE(part);
        EXPECT_EQ(ToHString(part->lineageId()), copy);
        EXPECT_EQ(root(part)->bodies().size(), 2u);
        const Document* const inner = root(part)->instances().front()->linkInfo()->toDocument();
        ASSERT_TRUE(inner);
        EXPECT_EQ(ToHString(inner->url()), Store::versionId(boltId, 1));
        EXPECT_TRUE(EarlierVersions::versionsNotShown(*earlier).empty());
        EXPECT_FALSE(earlier->isDirty());
        closeAll();
    }
}

// Rig was merely saved along, and the colleague has saved it since. The new link to the moved Pin
// is a change that her version lacks, so it has to be stored on top, with the question before the
// upload.
TEST_F(SavedElsewhere, AnAssemblyShowsTheRefusedChangesToItsComponentEvenIfOthersHaveSavedIt) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    changeAndMove(pin, rig, "save Rig");
    EXPECT_TRUE(isToldBeforeUpload());
    const Document* const part =
        root(open(item("Rig", home).id))->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(part);
    EXPECT_EQ(ToHString(part->lineageId()), item("Pin", home).id);
}

// Pin is refused twice, which gives two copies in home. Version 2 of Rig belongs to the first one,
// which is renamed to Moved so that the two can be told apart. The second copy must neither
// replace it there nor make it seem out of date.
TEST_F(SavedElsewhere, AnEarlierVersionLacksNothingIfTheComponentWasSavedElsewhereAgain) {
    Document* const pin = design("Pin");
    const HString pinId = ToHString(pin->lineageId());
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    changeAndMove(pin, rig);
    save(open(rigId));
    EXPECT_TRUE(service.renameItem(item("Pin", home).id, "Moved").isOk());
    run("Store.Colleague role Pin editor");
    run("KuCommands.WorkOffline 1");
    addBody(open(pinId), L"Rib", 3);
    activate(shown());
    run("Dashboard.SaveCmd Again");
    closeAll();
    run("Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    // Rig, Moved and the new Pin.
    Tests::waitUntil([&] { return names(home).size() == 3; });
    waitForUploads();
    closeAll();
    const Document* const earlier = open(Store::versionId(rigId, 2));
    EXPECT_EQ(root(earlier)->instances().front()->linkInfo()->lineageId(), ToIString(item("Moved", home).id));
    EXPECT_THAT(EarlierVersions::versionsNotShown(*earlier), testing::IsEmpty());
}

/// What else happens while the user has to save a component in another team.
enum class Meanwhile {
    nothing,
    projectIsDeleted,
    assemblyStaysOpen,
    assemblyIsRefused,
    assemblyIsReadOnlyForAWhile,
    assemblyIsClosedWithChangedComponent,
    componentChangesTeamLater
};
class SavedInOtherTeam : public SavedElsewhere, public testing::WithParamInterface<Meanwhile> {};

// A link across teams is kept out of the stored assembly as long as the original of Pin still
// exists in the assembly's own team. The assembly then stays with the original, and a notice names
// the copy in the other team. If the original's project is gone, or the copy is in the same team,
// the assembly follows the copy.
TEST_P(SavedInOtherTeam, AnAssemblyFollowsItsComponentOnlyIfThatIsLeftNowhereElse) {
    const bool isDeleted = GetParam() == Meanwhile::projectIsDeleted,
               changesTeam = GetParam() == Meanwhile::componentChangesTeamLater,
               staysOpen = GetParam() == Meanwhile::assemblyStaysOpen || changesTeam,
               isRefused = GetParam() == Meanwhile::assemblyIsRefused,
               isClosed = GetParam() == Meanwhile::assemblyIsClosedWithChangedComponent;
    Store::Hub team;
    Store::Project own, third;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Own", own).isOk());
    ASSERT_TRUE(service.createProject(other.hubId, "Third", third).isOk());
    ASSERT_TRUE(service.setMember(third.id, {service.currentUserId(), Store::Role::administrator}).isOk());
    auto* const browser = CloudBrowser::Browser::get();
    const auto goTo = [&](const Store::Project& project) {
        browser->switchHub(browser->getTenantByHubId(project.hubId));
        browser->setLastUsedProjectId(project.id);
    };
    // The destination of the refused Pin. In the case that changes teams later it begins in the
    // same team as the assembly, so the link is allowed at first.
    const Store::Project& place = changesTeam ? third : own;
    Document* const pin = design("Pin");
    const HString pinId = ToHString(pin->lineageId());
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* rig = design("Rig", {pin});
    HString rigId = ToHString(rig->lineageId());
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    run("Dashboard.SaveCmd Changed");
    if (!staysOpen)
        closeAll();
    run(isDeleted ? "Store.DeleteProject Gears" : "Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    if (isRefused) {
        run("Store.Colleague role Rig reader");
        Ku::ScriptedAnswers::get()->add(L"Open");
    }
    goTo(place);
    std::optional<SaveDialogs> dialogs(std::in_place);
    run("KuCommands.WorkOffline 0");
    // The copy of Pin has to exist, and the assembly must have reached its own end: either it was
    // opened because it was refused, or its second version is stored.
    Tests::waitUntil([&] {
        return names(place.rootFolderId).size() == 1 &&
               (isRefused ? shown() && shown()->displayName() == L"Rig"
                          : service.item(rigId)->tipVersion == 2);
    });
    // From here on the dialogs are scripted by the steps themselves. A further automatic click for
    // each question would remain in the queue and accept something unintended.
    dialogs.reset();
    // A refused Rig can't keep its place, so the user copies it into the third project of the
    // first team. The checks below then apply to this copy, which is why the id is replaced.
    if (isRefused) {
        closeAll();
        goTo(third);
        saveAs(open(rigId), L"Rig");
        rigId = ToHString(shown()->lineageId());
    }
    waitForUploads();
    const auto isTold = [] {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.heading == L"Rig" && notice.message.ends_with(L"in another team: Pin (Team).");
        });
    };
    if (isDeleted || changesTeam)
        EXPECT_FALSE(isTold());
    else
        Tests::waitUntil(isTold);
    if (staysOpen) {
        goTo(other);
        addBody(rig, L"Box", 2);
        save(rig);
    }
    // The project with the copy moves to the other team after Rig has followed it. Saving Rig
    // again must keep the link to the copy and not return to the original.
    if (changesTeam) {
        ASSERT_TRUE(service.moveProject(third.id, team.id).isOk());
        addBody(rig, L"Lid", 2);
        save(rig);
    }
    // While Rig is read-only it can show the copy from the other team, since nothing is stored.
    // When the user may save again, the stored version has to refer to the original, and the
    // notice is due again. It is cleared first so that the old one doesn't count.
    if (GetParam() == Meanwhile::assemblyIsReadOnlyForAWhile || isClosed) {
        NotificationStore::get()->clearNotifications();
        run("Store.Colleague role Rig reader");
        rig = open(rigId);
        EXPECT_NE(ToHString(root(rig)->instances().front()->linkInfo()->lineageId()), pinId)
            << "it can only be saved in the other team";
        run("Store.Colleague role Rig editor");
        if (isClosed) {
            addBody(root(rig)->instances().front()->linkInfo()->toDocument(), L"Box", 2);
            activate(rig);
            Tests::waitUntil([&] { return !rig->isReadOnly(); });
            Ku::DialogScript::get()->clear();
            click({L"save"});
            Ku::ScriptedAnswers::get()->add(L"Save");
            run("KuClientCommands.CloseDocumentCmd");
            waitForUploads();
        } else {
            Status status;
            // Saves in the middle of an edit of the component from the other team. The edit has to
            // go on with the same asset, so the link can't be exchanged yet, and Rig stays dirty.
            // The next save after the edit can complete it.
            EIPMgr::get()->startEditInPlace(rig, ObjectPath(root(rig)->instances().front()), status);
            const Asset* const edited = EIPMgr::get()->editingAsset(rig);
            ASSERT_TRUE(edited) << status.toString();
            addBody(rig, L"Box", 2);
            save(rig);
            EXPECT_EQ(EIPMgr::get()->editingAsset(rig), edited);
            EXPECT_TRUE(rig->isDirty()) << "it still refers to the other team";
            EIPMgr::get()->endEditInPlace(rig);
            addBody(rig, L"Lid", 2);
            save(rig);
        }
        Tests::waitUntil(isTold);
    }
    const HString expected = isDeleted || changesTeam ? item("Pin", place.rootFolderId).id : pinId;
    EXPECT_EQ(service.references(service.item(rigId)->tipVersionId()).front().toItemId, expected);
    rig = open(rigId);
    EXPECT_EQ(ToHString(root(rig)->instances().front()->linkInfo()->lineageId()), expected);
    EXPECT_FALSE(rig->isDirty()) << "the next save must refer to the same design";
}

INSTANTIATE_TEST_SUITE_P(Uploads, SavedInOtherTeam,
                         testing::Values(Meanwhile::nothing, Meanwhile::projectIsDeleted,
                                         Meanwhile::assemblyStaysOpen, Meanwhile::assemblyIsRefused,
                                         Meanwhile::assemblyIsReadOnlyForAWhile,
                                         Meanwhile::assemblyIsClosedWithChangedComponent,
                                         Meanwhile::componentChangesTeamLater));

// The same rule for a copy that the user has made by hand. As long as Rig is read-only it shows
// the copy with his changes, and when he can save again it returns to the original in its own
// team.
TEST_F(SavedElsewhere, AnAssemblyThatWasReadOnlyLeavesAComponentThatItFollowedIntoAnotherTeam) {
    Store::Hub team;
    Store::Project own;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Own", own).isOk());
    Document* const pin = design("Pin");
    const HString pinId = ToHString(pin->lineageId());
    Document* const rig = design("Rig", {pin});
    for (const char* name : {"Pin", "Rig"})
        run(HString("Store.Colleague role ") + name + " reader");
    Tests::waitUntil([&] { return pin->isReadOnly() && rig->isReadOnly(); });
    addBody(pin, L"Rod", 2);
    auto* const browser = CloudBrowser::Browser::get();
    browser->switchHub(browser->getTenantByHubId(team.id));
    browser->setLastUsedProjectId(own.id);
    saveAs(pin, L"Pin");
    waitForUploads();
    const auto& link = root(rig)->instances().front()->linkInfo();
    EXPECT_EQ(ToHString(link->lineageId()), item("Pin", own.rootFolderId).id);
    run("Store.Colleague role Rig editor");
    addBody(rig, L"Box", 2);
    save(rig);
    // Saves once more and looks at the version from that save. The reference has to be the
    // original there too, so the decision of the first save lasts.
    EXPECT_EQ(service.references(service.item(save(rig))->tipVersionId()).front().toItemId, pinId);
}

/// Whether a colleague has saved the assembly meanwhile.
class ArrivingLater : public SavedElsewhere, public testing::WithParamInterface<bool> {};

// The user has put off the decision about Rig, while Pin was already saved in home. When the role
// returns and the program starts again, the waiting save of Rig is sent, and it has to refer to
// the copy of Pin by then.
TEST_P(ArrivingLater, AnAssemblyRefersToAComponentThatWasSavedElsewhere) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run("Store.Colleague role Pin reader");
    for (const wchar_t* const answer : {L"Save As", L"Open"})
        Ku::ScriptedAnswers::get()->add(answer);
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return names(home).size() == 1 && shown() && shown()->displayName() == L"Rig"; });
    closeAll();
    if (GetParam())
        run("Store.Colleague save Rig");
    run("Store.Colleague role Pin editor");
    restart();
    // The save of Rig becomes version 2, or version 3 if the colleague has added hers in between.
    Tests::waitUntil([&] { return service.item(rigId)->tipVersion == (GetParam() ? 3 : 2); });
    waitForUploads();
    closeAll();
    Tests::clearCache();
    const Document* const part = root(open(rigId))->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(part);
    EXPECT_EQ(ToHString(part->lineageId()), item("Pin", home).id);
    EXPECT_EQ(root(part)->bodies().size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(Uploads, ArrivingLater, testing::Bool());

/// The design that has unsaved changes when the user is asked about the assembly.
class OpenMeanwhile : public SavedElsewhere, public testing::WithParamInterface<const char*> {};

// Rig is open when its component is moved, and it may have unsaved changes itself or in another
// component. Exchanging the link to Pin must not reload the rest, so an additional body in Rig or
// in Bolt still has to be there.
TEST_P(OpenMeanwhile, AnAssemblyKeepsTheChangesToAComponentThatWasSavedElsewhere) {
    const HString changed = GetParam();
    Document* const pin = design("Pin");
    Document* const bolt = design("Bolt");
    Document* const rig = design("Rig", {pin, bolt});
    bolt->close();
    // Looks the document up again on each call, because the one behind an instance is exchanged
    // during the test, and a stored pointer would lead to the old one.
    const auto part = [&](int index) { return root(rig)->instances()[index]->linkInfo()->toDocument(); };
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    if (changed == "Rig")
        addBody(rig, L"Box", 2);
    else if (changed == "Bolt")
        addBody(part(1), L"Box", 2);
    run("Store.Colleague role Pin reader");
    for (const wchar_t* const answer : {L"Save As", L"Open"})
        Ku::ScriptedAnswers::get()->add(answer);
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    // The next save of the assembly refers to what it shows.
    Tests::waitUntil([&] {
        return names(home).size() == 1 && part(0) &&
               ToHString(part(0)->lineageId()) == item("Pin", home).id && root(part(0))->bodies().size() == 2;
    });
    EXPECT_EQ(root(rig)->bodies().size(), changed == "Rig" ? 2 : 1);
    EXPECT_EQ(root(part(1))->bodies().size(), changed == "Bolt" ? 2 : 1);
}

INSTANTIATE_TEST_SUITE_P(Changed, OpenMeanwhile, testing::Values("nothing", "Rig", "Bolt"));

// Between the copy of Pin and the question about Rig the user changes Pin again inside the open
// assembly. The exchange of the link has to keep this later body, which the copy in home doesn't
// have.
TEST_F(SavedElsewhere, AnOpenAssemblyKeepsTheLaterChangesToAComponentThatWasSavedElsewhere) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    run("Store.Colleague role Pin reader");
    for (const wchar_t* const answer : {L"Save As", L"Open"})
        Ku::ScriptedAnswers::get()->add(answer);
    const auto shown = [&] { return root(rig)->instances().front()->linkInfo()->toDocument(); };
    /// Changes the component inside the assembly when the user is asked about the assembly.
    struct Questions : SaveDialogs {
        explicit Questions(std::function<void()> change) : change(std::move(change)) {}
        // The base class still queues the click for the dialog that follows. The change is made at
        // the first question whose text names Rig, and the flag prevents a second one if the
        // question comes again.
        void messageBoxShown(Ku::MessageBoxEvent& event) override {
            SaveDialogs::messageBoxShown(event);
            if (event.box->text().find(L"Rig") != IString::npos && !std::exchange(isAsked, true))
                change();
        }
        const std::function<void()> change;
        bool isAsked = false;
    } const questions([&] { addBody(shown(), L"Later", 3); });
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return questions.isAsked; });
    ASSERT_TRUE(shown());
    EXPECT_EQ(root(shown())->bodies().back()->name(), L"Later");
}

/// How the user decides about the refused changes to a component.
enum class Decision { saveAs, openAndSaveAs, restartAndSaveAs, openAndDiscard };
class Accepted : public SavedElsewhere, public testing::WithParamInterface<Decision> {};

// Rig and Top wait as long as it is undecided what becomes of the refused changes to Pin. Each
// decision has to let them go: after a copy they refer to it and show 2 bodies, and after
// discarding they refer to the original with 1.
TEST_P(Accepted, AssembliesArriveWhenTheUserHasDecidedAboutTheirComponent) {
    const Decision decision = GetParam();
    Document* const pin = design("Pin");
    const HString pinId = ToHString(pin->lineageId());
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    design("Top", {rig});
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run("Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(decision == Decision::saveAs ? L"Save As" : L"Open");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    // If the user has just opened the refused Pin, the test waits until the save of Rig is marked
    // as held back. Without this it would not be shown that the assemblies really waited for the
    // decision.
    if (decision != Decision::saveAs) {
        Tests::waitUntil([&] { return shown() && shown()->displayName() == L"Pin"; });
        Tests::waitUntil([&] {
            const auto waiting = CloudService::CloudFileStore::get()->queuedFiles(rigId);
            return !waiting.empty() && waiting.front().state == CloudService::QueueItem::State::heldBack;
        });
    }
    // The decision is made after a new start, so the answer has to be queued before it, when the
    // question about the refused save comes up again.
    if (decision == Decision::restartAndSaveAs) {
        closeAll();
        Ku::ScriptedAnswers::get()->add(L"Save As");
        restart();
    } else if (decision == Decision::openAndSaveAs) {
        saveAs(shown(), L"Pin");
    } else if (decision == Decision::openAndDiscard) {
        CloudService::CloudFileStore::get()->giveUpRefusedSaves(toPath(shown()->path()));
    }
    // Top is the outermost assembly. When its second version is stored, the uploads of the designs
    // below it have been settled as well.
    Tests::waitUntil([&] { return service.item(item("Top", home).id)->tipVersion == 2; });
    waitForUploads();
    closeAll();
    Tests::clearCache();
    const bool isKept = decision != Decision::openAndDiscard;
    const Document* const top = open(item("Top", home).id);
    const Document* const inner = root(top)->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(inner);
    const Document* const part = root(inner)->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(part);
    EXPECT_EQ(ToHString(part->lineageId()), isKept ? item("Pin", home).id : pinId);
    EXPECT_EQ(root(part)->bodies().size(), isKept ? 2u : 1u);
    EXPECT_FALSE(top->isDirty() || inner->isDirty());
}

INSTANTIATE_TEST_SUITE_P(Uploads, Accepted,
                         testing::Values(Decision::saveAs, Decision::openAndSaveAs,
                                         Decision::restartAndSaveAs, Decision::openAndDiscard));

// An assembly waits for a refused component if both were saved together. Here Pin was saved alone,
// and Rig is saved afterwards, when the refusal is known, so its upload must not be held back by
// it.
TEST_F(SavedElsewhere, AnAssemblyThatTheUserSavesAfterTheRefusalDoesNotWait) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    const HString rig = ToHString(design("Rig", {pin})->lineageId());
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(pin);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run("Store.Colleague role Pin reader");
    Ku::ScriptedAnswers::get()->add(L"Open");
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return shown() && shown()->displayName() == L"Pin"; });
    addBody(open(rig), L"Rail", 1);
    // A script may not leave out changes of components. A user is told, and may.
    Ku::ScriptedAnswers::get()->automated(false);
    run("Dashboard.SaveCmd Changed");
    Ku::ScriptedAnswers::get()->automated(true);
    Tests::waitUntil([&] { return service.item(rig)->tipVersion == 2; });
}

// Rig refers to the first version of the moved Pin. A later change to that copy waits because of a
// reservation, and Rig must not wait with it, since what it refers to is already stored.
TEST_F(SavedElsewhere, AnAssemblyDoesNotWaitForLaterChangesToItsComponent) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run("Store.Colleague role Pin reader");
    run("Store.Colleague reserve Rig");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return names(home).size() == 2; });
    const HString copy = item("Pin", home).id;
    EXPECT_TRUE(EarlierVersions::isShownHere(Store::versionId(copy, 1)));
    EXPECT_TRUE(service.renameItem(copy, "Moved").isOk());
    run("KuCommands.WorkOffline 1");
    addBody(open(copy), L"Rib", 3);
    run("Dashboard.SaveCmd Later");
    run("Store.Colleague reserve Moved");
    run("KuCommands.WorkOffline 0");
    run("Store.Colleague release Rig");
    Tests::waitUntil([&] { return service.item(rigId)->tipVersion == 2; });
    ASSERT_EQ(service.references(Store::versionId(rigId, 2)).size(), 1u);
    EXPECT_EQ(service.references(Store::versionId(rigId, 2)).front().toItemId, copy);
}

// The copy of the refused Pin goes to a second project, which is deleted before the upload
// arrives, so it has to be moved again. Rig has to follow both moves to the last place and not to
// the one that never had the design.
TEST_F(SavedElsewhere, AnAssemblyFollowsAComponentThatWasRefusedInTwoPlaces) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    Store::Project third;
    EXPECT_TRUE(service.createProject(other.hubId, "Third", third).isOk());
    const Store::Member editor{service.currentUserId(), Store::Role::editor};
    EXPECT_TRUE(service.setMember(third.id, editor).isOk());
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    PartNumbers::set(*pin, L"P-2");
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run("Store.Colleague role Pin reader");
    run("Store.Colleague reserve Rig");
    Ku::ScriptedAnswers::get()->add(L"Open");
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return shown() && shown()->displayName() == L"Pin"; });
    run("Dashboard.ActivateProject Third");
    run("KuCommands.WorkOffline 1");
    saveAs(shown(), L"Pin");
    closeAll();
    run("Store.DeleteProject Third");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return names(home).size() == 2; });
    run("Store.Colleague release Rig");
    Tests::waitUntil([&] { return service.item(rigId)->tipVersion == 2; });
    ASSERT_EQ(service.references(Store::versionId(rigId, 2)).size(), 1u);
    const HString moved = item("Pin", home).id;
    EXPECT_EQ(service.references(Store::versionId(rigId, 2)).front().toItemId, moved);
    // The number was entered by the user and not assigned by the program, so it has to go with the
    // design through both moves.
    EXPECT_TRUE(PartNumbers::isStored(L"P-2", moved)) << "the user has entered it";
}

// Rig was saved just because of its component, and the copy that it should refer to is cancelled.
// Nothing is left that Rig would have to store, so the colleague's version 2 stays the newest one.
TEST_F(SavedElsewhere, AnAssemblyLeavesTheWorkOfOthersAsItIsIfTheCopyOfItsComponentWasCancelled) {
    Document* const pin = design("Pin");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    Document* const rig = design("Rig", {pin});
    const HString rigId = ToHString(rig->lineageId());
    run("KuCommands.WorkOffline 1");
    addBody(pin, L"Rod", 2);
    activate(rig);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run("Store.Colleague role Pin reader");
    run("Store.Colleague reserve Rig");
    Ku::ScriptedAnswers::get()->add(L"Open");
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return shown() && shown()->displayName() == L"Pin"; });
    run("KuCommands.WorkOffline 1");
    saveAs(shown(), L"Pin");
    const IString copy = shown()->lineageId();
    closeAll();
    for (const auto& save : CloudService::CloudFileStore::get()->queuedFiles(ToHString(copy)))
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
    run("Store.Colleague save Rig");
    run("Store.Colleague release Rig");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_NE(service.item(rigId)->modifiedBy, service.currentUserId());
    EXPECT_EQ(service.item(rigId)->tipVersion, 2);
}

// Two saves of both designs wait when their project is deleted, and both designs are moved with
// their whole queue. The history must stay in step: version 1 of the moved Rig shows the first
// save of Pin, and version 2 the second.
TEST_F(SavedElsewhere, EachSaveOfAnAssemblyShowsThatOfItsComponentThere) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    const IString formerNumber = PartNumbers::of(*rig);
    run("KuCommands.WorkOffline 1");
    for (const wchar_t* const entered : {L"P-1", L"P-2"}) {
        addBody(pin, L"Rod", 2);
        PartNumbers::set(*pin, entered);
        addBody(rig, L"Rail", 1);
        activate(rig);
        run("Dashboard.SaveCmd Changed");
    }
    closeAll();
    run("Store.DeleteProject Gears");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    for (int design = 0; design < 2; ++design)
        Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return std::ranges::count(names(home), "Rig") > 0; });
    waitForUploads();
    closeAll();
    Tests::clearCache();
    const HString moved = item("Rig", home).id;
    ASSERT_EQ(service.item(moved)->tipVersion, 2);
    std::set<IString> numbers;
    for (const int number : {1, 2}) {
        const Document* const assembly = open(Store::versionId(moved, number));
        const Document* const part = root(assembly)->instances().front()->linkInfo()->toDocument();
        ASSERT_TRUE(part);
        // Version 1 has 1 + 1 = 2 bodies and the number P-1, version 2 has 3 bodies and P-2.
        EXPECT_EQ(root(part)->bodies().size(), number + 1u);
        EXPECT_EQ(PartNumbers::of(*part), L"P-" + std::to_wstring(number));
        numbers.insert(PartNumbers::of(*assembly));
        closeAll();
    }
    // The set collects the part number of Rig from both versions. One entry means that the copy
    // got one number for its whole history, and it must differ from the number of the original.
    EXPECT_EQ(numbers.size(), 1u) << "a copy has a number of its own";
    EXPECT_FALSE(numbers.contains(formerNumber));
}

// The first save has changed just Rig, so the first version of its copy has to show Pin without
// the later Rod. The number of bodies equals the number of the version: 1 and then 2.
TEST_F(SavedElsewhere, AnEarlierSaveOfAnAssemblyKeepsAComponentThatTheUserChangedLater) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    run("KuCommands.WorkOffline 1");
    for (Document* const changed : {rig, pin}) {
        addBody(changed, L"Rod", 2);
        activate(rig);
        run("Dashboard.SaveCmd Changed");
    }
    closeAll();
    run("Store.Colleague role Pin reader");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    for (int design = 0; design < 2; ++design)
        Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return std::ranges::count(names(home), "Rig") > 0; });
    waitForUploads();
    closeAll();
    const HString moved = item("Rig", home).id;
    for (const int number : {1, 2}) {
        const Document* const assembly = open(Store::versionId(moved, number));
        const Document* const part = root(assembly)->instances().front()->linkInfo()->toDocument();
        ASSERT_TRUE(part);
        EXPECT_EQ(root(part)->bodies().size(), std::size_t(number));
        closeAll();
    }
}

// The order of the values is used by a comparison: those from assemblyFirstAndClosed on are the
// ones in which Top is closed meanwhile. A new value has to be placed accordingly.
enum class Order { componentFirst, assemblyFirst, assemblyFirstAndClosed, assemblyTwiceAndClosed };
/// What happens to a component while the user changes it, and in which order he saves it and its assembly.
class KeptByHand : public SavedElsewhere,
                   public testing::WithParamInterface<std::tuple<const char*, Order>> {};

// The user moves both designs by hand after Pin can't be saved in its place any more. If Top is
// copied first, it is stored without the changes to Pin and has to remember that, even after it
// was closed or saved again. The copy of Pin then completes it, which the dirty mark shows.
TEST_P(KeptByHand, AnAssemblyKeepsTheChangesThatItsComponentCouldOnlySaveElsewhere) {
    const auto& [deed, order] = GetParam();
    const bool isAssemblyFirst = order != Order::componentFirst;
    Document* const pin = design("Pin");
    Document* top = design("Top", {pin});
    run(deed);
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    addBody(pin, L"Rod", 2);
    if (isAssemblyFirst)
        copyTo(top, L"Other Top");
    if (order == Order::assemblyTwiceAndClosed) {
        addBody(top, L"Rail", 1);
        Ku::ScriptedAnswers::get()->automated(false);
        save(top);
        Ku::ScriptedAnswers::get()->automated(true);
    }
    if (order >= Order::assemblyFirstAndClosed) {
        waitForUploads();
        top->close();
    }
    // By now Top may have been closed and is stored without the changes. It is opened again after
    // this step, and the link to the copy has to be found at that time.
    copyTo(pin, L"Other Pin");
    if (order >= Order::assemblyFirstAndClosed)
        top = open(item("Other Top", home).id);
    EXPECT_EQ(top->isDirty(), isAssemblyFirst) << "closing an assembly that he only looks at asks nothing";
    if (isAssemblyFirst)
        save(top);
    else
        copyTo(top, L"Other Top");
    waitForUploads();
    closeAll();
    Tests::clearCache();
    const auto* const instance = root(open(item("Other Top", home).id))->instances().front();
    ASSERT_TRUE(instance->linkInfo()->toDocument());
    // While the assembly can be saved in its place, it keeps to its project's component.
    const bool isCopied = !isAssemblyFirst && deed == "Store.Colleague lock Pin"s;
    EXPECT_EQ(root(instance->linkInfo()->toDocument())->bodies().size(), isCopied ? 1u : 2u);
}

INSTANTIATE_TEST_SUITE_P(
    Designs, KeptByHand,
    testing::Combine(testing::Values("Store.Colleague role Pin reader", "Store.Colleague transfer Pin",
                                     "Store.DeleteProject Gears", "Store.DeleteProject Gears /archive",
                                     "Store.Colleague lock Pin"),
                     testing::Values(Order::componentFirst, Order::assemblyFirst,
                                     Order::assemblyFirstAndClosed, Order::assemblyTwiceAndClosed)));

// The changed design is inside a component of Top. Rig becomes dirty when Pin is copied, but Top
// doesn't, as it links Rig and not Pin. After both were copied and Top was saved again, the way
// from Top through Rig has to lead to the 2 bodies.
TEST_F(SavedElsewhere, AnAssemblyKeepsChangesInsideItsComponents) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    Document* const top = design("Top", {rig});
    run("Store.Colleague role Pin reader");
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    addBody(pin, L"Rod", 2);
    copyTo(pin, L"Other Pin");
    EXPECT_TRUE(rig->isDirty());
    EXPECT_FALSE(top->isDirty());
    copyTo(top, L"Other Top");
    copyTo(rig, L"Other Rig");
    save(top);
    waitForUploads();
    closeAll();
    Tests::clearCache();
    const auto partOf = [](const Document* holder) {
        return root(holder)->instances().front()->linkInfo()->toDocument();
    };
    EXPECT_EQ(root(partOf(partOf(open(item("Other Top", home).id))))->bodies().size(), 2u);
}

// Top's copy was first stored without the changes to Pin, which were then given up, and a further
// save of Top lacked nothing. That clears the earlier state, so a later copy of Pin with other
// changes is no reason to exchange the link.
TEST_F(SavedElsewhere, AnAssemblyKeepsItsComponentWhenItsLastSaveLackedNoChanges) {
    Document* const pin = design("Pin");
    const IString original = pin->lineageId();
    Document* const top = design("Top", {pin});
    run("Store.Colleague lock Pin");
    addBody(pin, L"Rod", 2);
    copyTo(top, L"Other Top");
    pin->close();  // without its changes
    addBody(top, L"Rail", 1);
    save(top);
    Document* const again = open(ToHString(original));
    addBody(again, L"Rib", 2);
    copyTo(again, L"Other Pin");
    EXPECT_FALSE(top->isDirty());
    EXPECT_EQ(root(top)->instances().front()->linkInfo()->lineageId(), original);
}

/// Why the saves are refused, whether the program is started again before, and whether the user has saved the
/// component together with its assemblies or after them.
class SavedInTurn : public SavedElsewhere,
                    public testing::WithParamInterface<std::tuple<const char*, bool, bool>> {};

// Several designs of one save are refused and moved together, and their copies have to refer to
// each other and not to the originals. Users outside this group, Cart and a derived design, follow
// the copies just if the project was deleted, since otherwise the originals are still there.
TEST_P(SavedInTurn, DesignsOfOneSaveReferToEachOther) {
    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    Document* const top = design("Top", {rig, pin});
    const HString pinId = ToHString(pin->lineageId());
    EXPECT_EQ(service.item(pinId)->projectId, gears.id);
    CloudBrowser::Browser::get()->setLastUsedProjectId(other.id);
    const HString cart = ToHString(design("Cart", {top})->lineageId());
    const HString derived = ToHString(design("Derived")->lineageId());
    run("Document.Derive Top");
    save(shown());
    run("KuCommands.WorkOffline 1");
    const auto& [deed, isRestarted, isComponentLast] = GetParam();
    // Here Top is saved first, with a new component and a change in Rig, and Pin is saved alone
    // after that. The copies of the assemblies still have to find the copy of Pin, although it
    // belongs to a later save.
    if (isComponentLast) {
        CloudBrowser::Browser::get()->setLastUsedProjectId(gears.id);
        Document* const nut = newDesign(L"Nut");
        run("Dashboard.SaveCmd New Nut");
        query<Comp::ComponentAssetAdapter>(top->activeAsset()->adapter())->insert(nut, root(top), {});
        addBody(rig, L"Rail", 1);
        activate(top);
        run("Dashboard.SaveCmd Changed");
    }
    addBody(pin, L"Rod", 2);
    activate(isComponentLast ? pin : top);
    run("Dashboard.SaveCmd Changed");
    closeAll();
    run(deed);
    if (isRestarted)
        restart();
    run("Dashboard.ActivateProject \"" + other.name + "\"");
    // One answer for each design that is refused: Pin, Rig and Top, and in addition Nut if it was
    // created above.
    for (int i = 0; i < (isComponentLast ? 4 : 3); ++i)
        Ku::ScriptedAnswers::get()->add(L"Save As");
    const SaveDialogs dialogs;
    run("KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return std::ranges::count(names(home), "Top") > 0; });
    waitForUploads();
    closeAll();
    const bool isDeleted = !service.project(gears.id);
    for (const HString& user : {cart, derived}) {
        const auto link = open(user)->linkMgr()->allLinkInfos().begin()->second;
        EXPECT_EQ(service.item(ToHString(link->lineageId()))->folderId == home, isDeleted) << user;
    }
    for (const auto& job : JobManager::Manager::get()->jobsOfType(JobManager::Job::cloudSave))
        EXPECT_EQ(job->status(), "complete") << "the list still offers what was saved elsewhere";
    // The first round may use the files of this computer. The second has just what the service
    // stores, so a link that was corrected merely in local files would fail there.
    for (const bool isOtherComputer : {false, true}) {
        closeAll();
        if (isOtherComputer)
            Tests::clearCache();
        for (const char* const name : {"Top", "Rig"}) {
            for (const auto* const instance : root(open(item(name, home).id))->instances()) {
                const Document* const component = instance->linkInfo()->toDocument();
                ASSERT_TRUE(component) << name;
                EXPECT_EQ(service.item(ToHString(component->lineageId()))->folderId, home)
                    << name << " " << isOtherComputer << " " << ToHString(component->displayName());
            }
        }
        EXPECT_EQ(root(open(item("Pin", home).id))->bodies().size(), 2u);
    }
}

INSTANTIATE_TEST_SUITE_P(Uploads, SavedInTurn,
                         testing::Combine(testing::Values("Store.DeleteProject Gears",
                                                          "Store.Colleague role Pin reader"),
                                          testing::Bool(), testing::Bool()));

// Both ways to lose a place are tried, a deleted project and a dismissal from the team. The
// assembly can't be saved with a component that is out of reach, so the save has to fail with the
// advice to export an archive, and the export has to work then.
TEST_F(SavedTogether, WhoeverLosesAProjectOrTeamCanKeepHisAssemblyInAnArchive) {
    run("Store.PersonalHub 1");
    run("Store.Colleague invite");
    ASSERT_TRUE(service.answerInvitation(service.invitations().at(0).id, true).isOk());
    auto* const browser = CloudBrowser::Browser::get();
    for (const auto& [hub, loss, save] :
         {std::tuple("personal", "Store.DeleteProject Shop", "Document.SaveAs Copy"),
          {"berg-design", "Store.Colleague dismiss", "Commands.Start CyclonSaveAsCommand"}}) {
        SCOPED_TRACE(hub);
        closeAll();
        browser->switchHub(browser->getTenantByHubId(hub));
        Store::Project shop, other;
        ASSERT_TRUE(service.createProject(hub, "Shop", shop).isOk());
        ASSERT_TRUE(service.createProject(hub, "Other", other).isOk());
        browser->setLastUsedProjectId(shop.id);
        Document* const wheel = design("Wheel");
        Document* const cart = design("Cart", {wheel});
        run(loss);
        browser->setLastUsedProjectId(other.id);
        addBody(cart, L"Box", 2);
        EXPECT_THAT(ToHString(attempt(save).message), testing::HasSubstr("choose Export Archive"));
        const auto archive = Tests::newFolder() / "Cart.v3z";
        run("Commands.Start CopyToDesktopCommand path string::" + archive.string());
        EXPECT_TRUE(std::filesystem::exists(archive));
    }
}

// A milestone name is given to Top and to the components that are ticked in the list, here Rig.
// Pin is saved as well but must have no name. A replay of the recorded steps has to make the same
// choice, which is why the check runs a second time with one more version.
TEST_F(SavedTogether, GivesItsNameToTheChosenVersionsAlsoInAReplay) {
    const auto changeAll = [&] {
        for (Document* const each : {pin, rig, top})
            addBody(each, L"Rod", 2);
        activate(top);
    };
    const auto expectNames = [&](int saves) {
        waitForUploads();
        for (const auto& [id, name] : std::map<HString, HString>{{pinId, ""}, {rigId, "R1"}, {topId, "R1"}}) {
            const Store::Item item = service.item(id).value();
            EXPECT_EQ(item.tipVersion, 1 + saves) << item.name;
            EXPECT_EQ(service.version(item.tipVersionId())->milestone, name) << item.name;
        }
    };
    const auto script = Tests::newFolder() / "steps.txt";
    // A replay saves only the components that it has changed itself.
    const TextCommandFunction change("SavedTogetherTest", "Change", "Changes all designs", "",
                                     [&](const auto&) {
                                         changeAll();
                                         return TextCommandResult();
                                     });
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    // The call that follows changes the designs directly and isn't a command, so the step is
    // written into the recording by hand. The replay then makes the same change itself.
    TranscriptMgr::get()->write(L"SavedTogetherTest.Change");
    changeAll();
    run("Test.Dialog milestone click");
    run("Test.Dialog milestoneName R1");
    Ku::DialogScript::get()->add(L"milestoneDocuments", [] {
        const auto* const list =
            Ku::DialogScript::get()->current()->findChild<QListWidget*>("milestoneDocuments");
        for (QListWidgetItem* const entry : list->findItems("Rig", Qt::MatchExactly))
            entry->setCheckState(Qt::Checked);
        return true;
    });
    run("Test.Dialog save click");
    run("Commands.Start CyclonSaveCommand");
    TranscriptMgr::get()->endRecording();
    expectNames(1);

    Status status;
    TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    // Two saves after version 1 of the fixture give version 3, again with the name at Rig and Top.
    expectNames(2);
}

// The note has to mention changes to Pin that the user would not expect from a save of Top: those
// from another tab, and those in a component that he has removed from Top. The version rises by
// one in each round, to 2, 3 and 4. The last entry removes the instances of Top, so it has to stay
// at the end.
TEST_F(SavedTogether, TellsWhatElseIsSaved) {
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"in another tab", [&] { addBody(pin, L"Rod", 2); }},
        {"in place, and in another tab",
         [&] {
             changeInPlace(pin, false);
             activate(pin);
             addBody(pin, L"Rod", 2);
         }},
        {"in place, and removed",
         [&] {
             pin->close();
             changeInPlace(pin, false);
             for (auto* const instance : root(top)->instances())
                 top->activeAsset()->remove(instance);
         }},
    };
    int version = 1;
    for (const auto& [where, change] : changes) {
        SCOPED_TRACE(where);
        change();
        EXPECT_EQ(noteOfSave(top), "This also saves your changes in: Pin");
        EXPECT_EQ(service.item(pinId)->tipVersion, ++version);
    }
}

// After the tab of Pin became a copy, Top still holds the changed original. Changes made in Top
// are stored without a remark, so Pin gets version 2 with an empty note. If some were made in the
// tab, the note has to name Pin, and it gets version 3.
TEST_F(SavedTogether, TellsThatChangesOfATabAreStillInTheOriginalAfterSaveAs) {
    for (const auto& [copy, inTab] : {std::pair("Bolt", false), {"Screw", true}}) {
        Document* const part = open(pinId);
        changeInPlace(part, false);
        activate(part);
        if (inTab)
            addBody(part, L"Rod", 2);
        run("Document.SaveAs "s + copy);
        EXPECT_EQ(noteOfSave(top), inTab ? "This also saves your changes in: Pin" : "");
        EXPECT_EQ(service.item(pinId)->tipVersion, inTab ? 3 : 2);
    }
}

// The change was made in Top, but Frame is the assembly that is saved. From its point of view the
// change comes from elsewhere, so the note has to name Pin.
TEST_F(SavedTogether, TellsAfterSaveAsThatTheOriginalWasChangedInsideAnotherAssembly) {
    Document* const frame = design("Frame", {pin});
    Document* const part = open(pinId);
    changeInPlace(part, false);
    activate(part);
    run("Document.SaveAs Bolt");
    addBody(frame, L"Rod", 2);
    EXPECT_EQ(noteOfSave(frame), "This also saves your changes in: Pin");
    EXPECT_EQ(service.item(pinId)->tipVersion, 2);
}

// Top can't be saved, but its changed component can. The dialog then has another title and says
// that it saves Pin instead of saying that it also does, and the version numbers confirm that Top
// stays at 1 and Pin goes to 2.
TEST_F(SavedTogether, OffersToSaveOnlyTheComponentsOfALockedAssembly) {
    run("Store.Colleague lock Top");
    changeInPlace(pin, false);
    HString title, note;
    Ku::DialogScript::get()->add(L"alsoSaved", [&] {
        const QWidget* const dialog = Ku::DialogScript::get()->current();
        title = dialog->windowTitle().toStdString();
        note = dialog->findChild<QLabel*>("alsoSaved")->text().toStdString();
        return true;
    });
    run("Test.Dialog save click");
    run("Commands.Start CyclonSaveCommand");
    waitForUploads();
    EXPECT_EQ(title, "Save components of \"Top\"");
    EXPECT_EQ(note, "This saves your changes in: Pin");
    EXPECT_EQ(service.item(topId)->tipVersion, 1);
    EXPECT_EQ(service.item(pinId)->tipVersion, 2);
}

/// What the user and replays have changed before a replay saves "Top", and what becomes of "Pin".
struct Shares {
    /// "user" or "replay" for each of the steps in which Pin was changed. The last replay changes it before
    /// it saves Top, and may undo that, the others are replays of their own.
    const char* steps;
    // Whether Pin is open in a tab of its own, or loaded just as a component of Top.
    bool hasTab;
    // Whether the save of Top in the last replay stores Pin too. If not, Pin stays dirty until the
    // user saves.
    bool isStored;
    friend void PrintTo(const Shares& shares, std::ostream* text) {
        *text << shares.steps << (shares.hasTab ? " in its tab" : " in Top");
    }
};

class SavedByReplay : public SavedTogether, public testing::WithParamInterface<Shares> {
protected:
    // Writes the lines to a script in a new folder and runs it as a replay of its own. Consecutive
    // calls are therefore separate replays, which is the difference between the steps "replay" and
    // "last".
    static Status replay(const HString& lines) {
        const auto script = Tests::newFolder() / "steps.txt";
        FileUtil::writeFile(script, lines);
        Status status;
        TranscriptMgr::get()->replay(script, status);
        return status;
    }
};

// A replay must not store changes that the user has made by himself in a component. The steps are
// carried out in order, where "last" and "undone" add lines to the replay that also saves Top. An
// undone change counts as none, so the user's work in Pin then stays unsaved.
TEST_P(SavedByReplay, ContainsOnlyComponentsThatTheReplayHasChanged) {
    const auto& [steps, hasTab, isStored] = GetParam();
    if (!hasTab)
        closeAll();
    Document* const shown = hasTab ? top : open(topId);
    Document* const part = DocumentMgr::get()->documentsByLineage(ToIString(pinId)).front();
    // Secures the precondition of the case: without a tab of its own, Pin has to be loaded as a
    // reference.
    ASSERT_NE(part->openedForReference(), hasTab);
    const TextCommandFunction change("SavedByReplay", "Change", "Changes Pin", "", [&](const auto&) {
        addBody(part, L"Rod", 2);
        return TextCommandResult();
    });
    HString last;
    for (const QString& step : QString(steps).split(' ')) {
        if (step == "user")
            addBody(part, L"Rod", 2);
        else if (step == "replay")
            EXPECT_TRUE(replay("SavedByReplay.Change").isOk());
        else if (step == "last")
            last = "SavedByReplay.Change\n";
        else
            last =
                "Document.Activate Pin\nDocument.PartNumber P-7\nCommands.Start UndoCommand\n"
                "Document.Activate Top\n";
    }
    activate(shown);
    const Status status = replay(last +
                                 "Document.PartNumber T-1\n"
                                 "Commands.Start CyclonSaveCommand CyclonSaveLabel string::Replayed\n");
    waitForUploads();
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    EXPECT_EQ(service.item(topId)->tipVersion, 2);
    EXPECT_EQ(service.item(pinId)->tipVersion, isStored ? 2 : 1);
    EXPECT_EQ(part->isDirty(), !isStored);
    // The user's next save stores all that was left.
    activate(shown);
    run("Dashboard.SaveCmd Saved");
    waitForUploads();
    // The number is 2 in both cases. Either the user's save stores Pin for the first time now, or
    // the replay has done so already and no change was left to store.
    EXPECT_EQ(service.item(pinId)->tipVersion, 2);
}

// The user changes Rig in place, and then a replay saves Pin and after that Top. The replay has
// changed Pin and not Rig, so Rig must neither get a new version nor lose its unsaved mark,
// although it contains the new Pin.
TEST_F(SavedTogether, TheSaveOfAComponentByAReplayLeavesTheUsersChangesToItsAssembly) {
    const auto changeNumber = [](const HString& part, const char* number) {
        return "Selections.Set " + part + "\nCommands.Start EditInPlaceCmd\nDocument.PartNumber " + number +
               "\nCommands.Start EndEditInPlaceCmd\n";
    };
    const auto path = [](const Entity* instance) { return std::to_string(instance->id()); };
    // The two ids form the path to the Pin inside Rig as seen from Top. The first replay edits
    // that one, so the save goes through Rig as well, and its version is read after that.
    const HString inTop = path(root(top)->instances().at(0)), inRig = path(root(rig)->instances().at(0));
    const auto replay = [](const HString& lines) {
        const auto script = Tests::newFolder() / "steps.txt";
        FileUtil::writeFile(script, lines);
        Status status;
        TranscriptMgr::get()->replay(script, status);
        EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    };
    activate(top);
    replay(changeNumber(inTop + "/" + inRig, "P-1") + "Dashboard.SaveCmd a\n");
    waitForUploads();
    const int version = service.item(rigId)->tipVersion;
    run("Selections.Set " + inTop);
    run("Commands.Start EditInPlaceCmd");
    run("Document.PartNumber Mine");
    run("Commands.Start EndEditInPlaceCmd");
    replay(
        "Document.Activate Pin\nDocument.PartNumber P-2\nDashboard.SaveCmd b\nDocument.Activate Top\n"
        "Dashboard.SaveCmd c\n");
    waitForUploads();
    EXPECT_TRUE(rig->isDirty());
    EXPECT_EQ(service.item(rigId)->tipVersion, version);
}

// The expectations follow from the last change that remained. If it came from a replay, Pin is
// stored with Top, even when the user had changed it before. If it came from the user, or the
// replay has undone its own, Pin is left for his next save.
INSTANTIATE_TEST_SUITE_P(Replays, SavedByReplay,
                         testing::Values(Shares{"last", true, true}, Shares{"replay", true, true},
                                         Shares{"user", true, false}, Shares{"user", false, false},
                                         Shares{"user last", true, true}, Shares{"user last", false, true},
                                         Shares{"user undone", true, false},
                                         Shares{"replay user", true, false},
                                         Shares{"replay user last", true, true}));

}  // namespace
