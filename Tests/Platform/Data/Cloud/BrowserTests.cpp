/*
 * Drives the cloud browser against a local service and checks that its cached folders and files
 * follow what happens there, whether the change is made by the user, by a colleague or during a
 * time offline. The fixture holds the current hub, its first project and the root folder as
 * long-lived objects, so many checks ask whether an object fetched earlier shows the new state. A
 * second group of tests turns ids into transcript paths and back, and asks which of several
 * namesakes a path leads to. Tests that make the service slow or let it fail return it to "good"
 * at their end.
 */
#include "Platform/Data/Cloud/Browser.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"

#include <map>

using namespace Ks;
using namespace Ks::CloudBrowser;

namespace {

// Starts each test in the root folder of the current hub's first project. The service is reached
// through the signed-in base class, the cache through browser and the objects taken from it.
class BrowserTest : public ::testing::Test, protected Tests::SignedIn {
protected:
    void SetUp() override {
        hub = browser.currentTenant();
        // Without a hub the next line would go through a null pointer. A fatal failure in SetUp
        // also keeps the test itself from running.
        ASSERT_TRUE(hub);
        group = hub->groups()[0];
        root = group->rootFolder();
    }

    HString add(const HString& name, const HString& folderId, std::vector<Store::Reference> references = {},
                const HString& extension = "v3d") {
        return addFile({.folderId = folderId,
                        .name = name,
                        .extension = extension,
                        .references = std::move(references)});
    }

    // Keeps the order in which the folder lists its files. Tests compare complete vectors and so
    // check this order, too.
    std::vector<HString> names(const std::shared_ptr<Folder>& folder) {
        std::vector<HString> names;
        for (const auto& file : folder->files())
            names.push_back(file->name());
        return names;
    }

    Browser& browser = *Browser::get();
    std::shared_ptr<Tenant> hub;
    std::shared_ptr<Group> group;
    std::shared_ptr<Folder> root;
};

TEST_F(BrowserTest, AnswersAtOnceAndCompletesLater) {
    bool completed = false;
    std::shared_ptr<Folder> created;
    root->createFolder("New", [&](const Status& status, std::shared_ptr<Folder> folder) {
        EXPECT_TRUE(isUIThread());
        EXPECT_TRUE(status.isOk());
        created = folder;
        completed = true;
    });
    // The callback must not run within createFolder itself, not even when the service answers at
    // once. Code after the call can rely on this.
    EXPECT_FALSE(completed);
    Tests::waitUntil([&] { return completed; });
    ASSERT_TRUE(created);
    EXPECT_EQ(created->parent(), root);
    // Pointers are compared here: the folder given to the callback has to be the very object that
    // the parent lists, not a second one with the same id.
    EXPECT_EQ(root->folders().find(created->id()), created);

    Status refusal;
    root->createFolder("New", [&](const Status& status, std::shared_ptr<Folder>) { refusal = status; });
    // A successful second creation would leave this wait unfinished, because only an error ends
    // it.
    Tests::waitUntil([&] { return refusal.isError(); });
    EXPECT_TRUE(refusal.matchingError("NAME_TAKEN"));
    // The callback for the result may be empty.
    root->createFolder("Another", {});
    // "New" and "Another" make two. The refused folder has left no entry behind.
    Tests::waitUntil([&] { return root->folders().count() == 2; });
}

TEST_F(BrowserTest, RecordedPathsLeadToTheFileThatWasMeant) {
    // Makes a path from the id and looks it up again. The id is compared as well, because a lookup
    // can succeed and still lead to a namesake.
    const auto isFoundAgain = [](const HString& id) {
        Transcript::Object found;
        const HString path = ToHString(Transcript::Object::toPath(id, Transcript::Object::file));
        return found.toObject(path, found.id, found.type).isOk() && found.id == id;
    };
    // The two files differ in nothing but the extension, so a path that left it out couldn't lead
    // to both.
    const HString design = add("Lamp", root->id()), mesh = add("Lamp", root->id(), {}, "stl");
    EXPECT_TRUE(isFoundAgain(design));
    EXPECT_TRUE(isFoundAgain(mesh));

    const HString another = add("Shade", root->id());
    // A slow service must only delay the lookup, not make it miss the file.
    ASSERT_TRUE(service.answers("slow", 50).isOk());
    EXPECT_TRUE(isFoundAgain(another));
    // The path is made before the service starts to fail, so that only the lookup meets the
    // failure. It has to report the service's error, not that the file doesn't exist.
    const HString last = add("Base", root->id()),
                  path = ToHString(Transcript::Object::toPath(last, Transcript::Object::file));
    ASSERT_TRUE(service.answers("failing").isOk());
    Transcript::Object found;
    EXPECT_TRUE(found.toObject(path, found.id, found.type).matchingError("CB_RTO"));
    ASSERT_TRUE(service.answers("good").isOk());
}

TEST_F(BrowserTest, APathWithoutExtensionLeadsToTheDesignOrToTheOnlyFile) {
    using Transcript::Object;
    const HString place = "CBNP:1:L=" + group->name() + "/";
    // Returns the id, or the text of the error if nothing was found. Thus one helper serves for
    // comparing ids and for looking into messages.
    const auto find = [&](const HString& name, bool deleted = false) {
        Object found;
        const Status status = Object::toObject(place + name, found.id, found.type, deleted);
        return status.isOk() ? found.id : ToHString(status.toString());
    };
    const HString sheet = add("Lamp", root->id(), {}, "pdf");
    EXPECT_EQ(find("Lamp"), sheet);
    // Outside a recording a bare "Lamp" is enough, as the line before shows. A recorded path has
    // the extension nevertheless, because other files may be there at the replay.
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(Tests::newFolder() / "steps.txt").isOk());
    EXPECT_EQ(ToHString(Object::toPath(ToIString(sheet))), place + "Lamp.pdf")
        << "the replay may find a design of this name";
    ASSERT_TRUE(TranscriptMgr::get()->endRecording().isOk());
    const HString mesh = add("Lamp", root->id(), {}, "stl");
    // Two files fit and neither is a design, so the lookup doesn't choose. The error names both,
    // which tells the user what to write instead.
    EXPECT_THAT(find("Lamp"), testing::HasSubstr("\"Lamp.pdf\"\n\"Lamp.stl\""));
    EXPECT_EQ(find("Lamp.stl"), mesh);

    // A design takes precedence for the bare name, so "Lamp" is no longer ambiguous. The second
    // design has "Lamp.pdf" as its name: this text leads to the real PDF file, and the design
    // needs its own extension, "Lamp.pdf.v3d".
    const HString design = add("Lamp", root->id()), scan = add("Lamp.pdf", root->id());
    EXPECT_EQ(find("Lamp"), design);
    EXPECT_EQ(find("Lamp.pdf"), sheet);
    EXPECT_EQ(find("Lamp.pdf.v3d"), scan);
    EXPECT_EQ(ToHString(Object::toPath(scan, Object::file)), place + "Lamp.pdf.v3d");
    // What follows the last dot isn't necessarily an extension. Here ".5" belongs to the name.
    const HString plate = add("Plate 2.5", root->id());
    EXPECT_EQ(find("Plate 2.5"), plate);

    for (const HString& each : {design, mesh})
        ASSERT_TRUE(service.trashItem(each).isOk());
    // With the design and the mesh in the trash, the PDF file is the only one left and is found by
    // the bare name. When deleted items are asked for, the design is found in the trash although
    // the PDF file is present.
    EXPECT_EQ(find("Lamp"), sheet);
    EXPECT_EQ(find("Lamp", true), design);
}

TEST_F(BrowserTest, APathDecodesOnlyWhatRecordingsEscape) {
    std::map<HString, HString> ids;
    for (const char* const name : {"Bolt M8", "Bolt%20M8", "100%", "100%25"})
        ids[name] = add(name, root->id());
    // Only "%25" is decoded, and only once. "Bolt%20M8" stays as it is and doesn't lead to "Bolt
    // M8"; "Bolt%2520M8" becomes "Bolt%20M8" and leads to the same file. "100%25" means "100%",
    // even though a file is literally called "100%25"; that one is written "100%2525".
    for (const auto& [written, name] : {std::pair("Bolt%20M8", "Bolt%20M8"),
                                        {"Bolt%2520M8", "Bolt%20M8"},
                                        {"100%25", "100%"},
                                        {"100%2525", "100%25"}}) {
        Transcript::Object found;
        (void)found.toObject("CBNP:1:L=" + group->name() + "/" + written, found.id, found.type);
        EXPECT_EQ(found.id, ids[name]) << written;
    }
}

TEST_F(BrowserTest, RecordedPathsLeadToWhatWasDeleted) {
    using Transcript::Object;
    // The status is dropped on purpose. The tests need only the id, which tells a wrong file from
    // the right one.
    const auto find = [](const HString& path, bool deleted) {
        Object found;
        (void)found.toObject(path, found.id, found.type, deleted);
        return found.id;
    };
    // In the end two designs called "Lamp" are in the trash and a third is in the folder. They are
    // trashed one after the other, since the path has to lead to the second and not to this first
    // one.
    const HString former = add("Lamp", root->id());
    ASSERT_TRUE(service.trashItem(former).isOk());
    const HString design = add("Lamp", root->id()), mesh = add("Lamp", root->id(), {}, "stl");
    ASSERT_TRUE(service.trashItem(design).isOk());
    ASSERT_TRUE(service.trashItem(mesh).isOk());
    const HString present = add("Lamp", root->id());
    Store::Folder folder;
    ASSERT_TRUE(service.createFolder(root->id(), "Bolts", folder).isOk());
    ASSERT_TRUE(service.trashFolder(folder.id).isOk());
    for (const auto& [id, type] :
         {std::pair(design, Object::file), {mesh, Object::file}, {folder.id, Object::folder}}) {
        // The paths are made when the items are already in the trash. With deleted set they must
        // lead there; without it they must not, even if a namesake in the folder is found instead.
        const HString path = ToHString(Object::toPath(id, type));
        EXPECT_EQ(find(path, true), id) << path;
        EXPECT_NE(find(path, false), id) << path;
    }
    EXPECT_EQ(find(ToHString(Object::toPath(present, Object::file)), false), present);

    // The path of the project is made before archiving and has to work afterwards.
    const HString path = ToHString(Object::toPath(group->id(), Object::project));
    ASSERT_TRUE(service.archiveProject(group->id()).isOk());
    EXPECT_EQ(find(path, true), group->id());
}

TEST_F(BrowserTest, WhatARecordingHasMadeIsFoundOnlyAmongWhatItsReplayHasMade) {
    using Transcript::Object;
    // Begins a recording in a new file and with it a new run. Items made, moved or restored from
    // then on belong to this run; those of earlier runs count as having been there before.
    const auto startRun = [] {
        ASSERT_TRUE(TranscriptMgr::get()->startRecording(Tests::newFolder() / "steps.txt").isOk());
    };
    // Makes a folder with a file "Lamp" in it and returns both ids. As it returns a value it can't
    // use ASSERT_TRUE, which needs a void function.
    const auto make = [&](const HString& name) {
        Store::Folder folder;
        EXPECT_TRUE(service.createFolder(root->id(), name, folder).isOk());
        return std::pair(folder.id, add("Lamp", folder.id));
    };
    // By default the lookup is for something that is going to be changed, which is the strict
    // case. With isChanged off, an item from before the run may be used as well.
    const auto find = [](const IString& path, bool deleted = false, bool isChanged = true) {
        Object found;
        (void)found.toObject(ToHString(path), found.id, found.type, deleted, isChanged);
        return found.id;
    };
    const auto before = make("Parts");
    startRun();
    const auto [folder, file] = make("Parts (2)");
    // The third argument asks for paths as a recording writes them. The first two items were made
    // in this run; the folder "Parts" was there before it and serves as the counterexample.
    const IString itsPath = Object::toPath(folder, Object::folder, true),
                  fileInIt = Object::toPath(file, Object::file, true),
                  otherPath = Object::toPath(before.first, Object::folder, true);
    // This second run plays the replay. It has made nothing so far, so the paths of made items
    // find nothing, while the path of "Parts" works as before.
    startRun();
    EXPECT_EQ(find(itsPath), "");
    EXPECT_EQ(find(fileInIt), "");
    EXPECT_EQ(find(L"CBNP:1:L=" + ToIString(group->name()) + L"/Parts/Lamp.v3d?made1"), "")
        << "this file of the user must not be changed";
    EXPECT_EQ(find(otherPath), before.first);
    // The new file is in the folder of the former run and is called "Lamp (2)", not "Lamp". The
    // path finds it all the same, because it is what this run has made there. The folder itself
    // remains out of reach for changes.
    const HString added = add("Lamp (2)", folder);
    EXPECT_EQ(find(fileInIt), added) << "an upload may use the folder that is there";
    EXPECT_EQ(find(itsPath), "");
    EXPECT_EQ(find(itsPath, false, false), folder) << "the next upload may, too";
    // Now the replay has a folder of its own. Although it is called "Parts (3)" and the path was
    // made for "Parts (2)", the path leads to it, and the path of the file leads into it rather
    // than to the file added before.
    const auto again = make("Parts (3)");
    EXPECT_EQ(find(itsPath), again.first);
    EXPECT_EQ(find(fileInIt), again.second);
    EXPECT_EQ(find(otherPath), before.first);
    ASSERT_TRUE(service.trashFolder(folder).isOk());
    ASSERT_TRUE(service.trashFolder(again.first).isOk());
    // Both folders are in the trash, and again the one made in this run is found, not the one that
    // was recorded.
    EXPECT_EQ(find(itsPath, true), again.first);

    // What was moved or restored may have another name, too.
    Store::Folder outer;
    ASSERT_TRUE(service.createFolder(root->id(), "Outer", outer).isOk());
    const HString lamp = add("Lamp", root->id()), moved = add("Lamp", outer.id);
    // Moving and restoring in a run count like making: the paths of both items are tied to this
    // run. In the next one they find nothing until something comparable happens there.
    startRun();
    ASSERT_TRUE(service.moveItem(moved, root->id()).isOk());
    ASSERT_TRUE(service.trashFolder(folder, false).isOk());
    const IString movedPath = Object::toPath(moved, Object::file, true),
                  restoredPath = Object::toPath(folder, Object::folder, true);
    EXPECT_EQ(find(movedPath), moved);
    EXPECT_EQ(find(restoredPath), folder);
    startRun();
    EXPECT_EQ(find(movedPath), "");
    EXPECT_EQ(find(restoredPath), "");
    // The file is moved away and back, which leaves it where it was but counts as a move into the
    // root folder during this run. That makes it the target of the path.
    ASSERT_TRUE(service.moveItem(lamp, outer.id).isOk());
    ASSERT_TRUE(service.moveItem(lamp, root->id()).isOk());
    EXPECT_EQ(find(movedPath), lamp);
    // A file that is really new comes before one that was only moved.
    const HString newest = add("Lamp", root->id());
    EXPECT_EQ(find(movedPath), newest) << "earlier recordings count only new files";
    ASSERT_TRUE(TranscriptMgr::get()->endRecording().isOk());
}

TEST_F(BrowserTest, ARecordedVersionHasItsNumberOnlyIfNewerOnesFollowed) {
    using Transcript::Object;
    const HString id = add("Lamp", root->id()), first = browser.getFileById(id)->tipVersionUrn();
    const auto found = [](const IString& path) {
        Object object;
        EXPECT_TRUE(object.toObject(ToHString(path), object.id, object.type).isOk());
        return object.id;
    };
    // While the version is the newest, its path has no number and means whatever is the newest at
    // the time of the lookup. That is the first version now and the second after addVersion. A
    // path made for the first version after that has to name it and keeps leading to it.
    const IString newest = Object::toPath(first, Object::version, true);
    EXPECT_EQ(found(newest), first);
    Store::Version second;
    ASSERT_TRUE(service.addVersion({.itemId = id, .file = service.content(first)}, second).isOk());
    EXPECT_EQ(found(newest), second.id);
    EXPECT_EQ(found(Object::toPath(first, Object::version, true)), first);
}

// With the thread sanitizer, this test also finds a name that isn't safe to read.
TEST_F(BrowserTest, ANameIsReadWhileAColleagueChangesIt) {
    const auto file = browser.getFileById(add("Lamp", root->id()));
    // Atomic, because it is set in the colleague's thread while this thread reads it in the loop.
    std::atomic<bool> done{false};
    std::thread colleague([&] {
        for (int change = 1; change <= 20; ++change)
            EXPECT_TRUE(service.renameItem(file->id(), "Lamp " + std::to_string(change)).isOk());
        done = true;
    });
    while (!done)
        EXPECT_TRUE(file->name().starts_with("Lamp"));
    colleague.join();
    // After the join no change is under way, so the last of the 20 names must be visible at once.
    EXPECT_EQ(file->name(), "Lamp 20");
}

TEST_F(BrowserTest, FollowsChangesOfOthers) {
    const auto file = browser.getFileById(add("one", root->id()));
    // The file fetched by its id and the one in the folder's list are the same object. Therefore
    // the rename below shows in both places.
    ASSERT_EQ(root->files()[0], file);
    // The change is made in another thread. Joining it is enough: the new name must be there
    // without waiting for the UI thread.
    std::thread([&] { EXPECT_TRUE(service.renameItem(file->id(), "renamed").isOk()); }).join();
    EXPECT_EQ(file->name(), "renamed");
    EXPECT_EQ(names(root), std::vector<HString>{"renamed"});
    ASSERT_TRUE(service.trashItem(file->id()).isOk());
    EXPECT_TRUE(root->files().empty());

    // A folder in the trash moves to another project together with the folder that contains it, and is
    // restored there.
    Store::Folder outer, inner;
    Store::Project other;
    ASSERT_TRUE(service.createFolder(root->id(), "outer", outer).isOk());
    ASSERT_TRUE(service.createFolder(outer.id, "inner", inner).isOk());
    ASSERT_TRUE(service.createProject(hub->id(), "Other", other).isOk());
    // Both objects are fetched before the folder is trashed and moved. They are not fetched again,
    // so the checks below show that existing objects follow.
    const auto deep = browser.getFileById(add("deep", inner.id));
    const auto held = browser.getCachedFolderById(inner.id);
    ASSERT_TRUE(service.trashFolder(inner.id).isOk());
    EXPECT_TRUE(held->files().empty());
    ASSERT_TRUE(service.moveFolder(outer.id, other.rootFolderId).isOk());
    // Only the containing folder was moved. The trashed one must come back in the new project, and
    // the file two levels down has to name that project as well.
    ASSERT_TRUE(service.trashFolder(inner.id, false).isOk());
    EXPECT_EQ(deep->projectId(), other.id);
    EXPECT_EQ(names(held), std::vector<HString>{"deep"});
}

TEST_F(BrowserTest, ShowsTheLastKnownStateAfterAStartOfflineAndThePresentOneOnline) {
    auto* const mode = OfflineFileCache::get();
    // The last known state is kept in this file. The test moves it away and back to imitate a
    // start with an older state than the service has.
    const auto kept = PathInfo::userDataDirectory() / "service/last known.db";
    const auto aside = Tests::newFolder() / "kept";
    const auto seen = [&] { return std::pair(names(root).size(), hub->groups().count()); };
    const auto [files, projects] = seen();
    mode->offlineStatus(OfflineFileCache::offline);
    // The file isn't necessarily there when the call returns, so the test waits for it. It is then
    // put aside before anything is added and thus holds the old numbers of files and projects.
    Tests::waitUntil([&] { return std::filesystem::exists(kept); });
    std::filesystem::rename(kept, aside);
    mode->offlineStatus(OfflineFileCache::undecided);
    add("Made by others", root->id());
    Store::Project created;
    ASSERT_TRUE(service.createProject(hub->id(), "Made by others", created).isOk());
    // At a start, the program loads files before it knows that it is offline.
    EXPECT_EQ(names(root).size(), files + 1);
    // With the older file back in place, going offline has to show its numbers, although the added
    // file was already loaded a moment ago. Online, both numbers are higher by one.
    std::filesystem::rename(aside, kept);
    mode->offlineStatus(OfflineFileCache::offline);
    EXPECT_EQ(seen(), std::pair(files, projects));
    mode->offlineStatus(OfflineFileCache::online);
    EXPECT_EQ(seen(), std::pair(files + 1, projects + 1));
}

TEST_F(BrowserTest, AFolderThatIsClosedToTheUserShowsNothing) {
    const HString id = add("Part", root->id());
    Tests::run(L"Store.Colleague move Part Closed");
    // The folder is taken from the file after the move, so it is the closed one and no longer the
    // root folder.
    const auto folder = browser.getFileById(id)->parent();
    ASSERT_EQ(folder->files().count(), 1u);
    Tests::run(L"Store.Colleague folderRole Part none");
    EXPECT_TRUE(folder->files().empty());
    // Empty until the callback has run, which tells a missing answer from an answer with no files.
    std::optional<std::size_t> count;
    folder->content([&](const Status&, const Collection<File>& files, const Collection<Folder>&, bool) {
        count = files.count();
    });
    Tests::waitUntil([&] { return count.has_value(); });
    EXPECT_EQ(count, 0u);
}

TEST_F(BrowserTest, ABadServiceIsReportedAndNothingHangs) {
    add("one", root->id());
    struct Case {
        const char* how;
        const char* error;
    };
    // An empty error stands for the case that must succeed: the slow service answers late, but
    // properly, and its one file is counted. The two bad answers give their error and no files.
    for (const auto& [how, error] :
         {Case{"failing", "CB_RTO"}, Case{"nonsense", "CB_NONSENSE"}, Case{"slow", ""}}) {
        ASSERT_TRUE(service.answers(how, 100).isOk());
        std::optional<Status> answer;
        std::size_t count = 0;
        const auto folder = root;
        // Nothing has been loaded yet, so the list is empty in each round. The failures before
        // must not have been remembered as a loaded folder, or the slow round would not get its
        // file.
        EXPECT_TRUE(folder->files().empty());
        folder->content(
            [&](const Status& status, const Collection<File>& files, const Collection<Folder>&, bool) {
                answer = status;
                count = files.count();
            });
        Tests::waitUntil([&] { return answer.has_value(); });
        EXPECT_EQ(answer->matchingError(error), *error != 0) << how;
        EXPECT_EQ(count, *error ? 0u : 1u) << how;
    }
    EXPECT_EQ(root->files().count(), 1u)
        << "the files were loaded before, so they are available without the service";
    ASSERT_TRUE(hub->update().isOk());
    EXPECT_TRUE(browser.areProjectsAvailable().isOk())
        << "as long as the list of projects isn't known, it must not count as empty";
    ASSERT_TRUE(service.answers("good").isOk());
}

TEST_F(BrowserTest, WhatWasAskedForBeforeASignOutIsDoneInFull) {
    // The slow mode applies to the action "write" and holds it back, so it is still pending when
    // the thread is joined.
    ASSERT_TRUE(service.answers("slow", 60000, "write").isOk());
    const auto file = Tests::newFolder() / "written";
    browser.later(
        "write", [&] { return FileUtil::writeFile(file, "all of it"); }, [](const Status&) {});
    // Returns when the pending work is done. The file is read right after it, so an action that
    // was dropped or cut off would be noticed.
    browser.joinThread();
    EXPECT_EQ(FileUtil::readTextFile(file), "all of it");
    ASSERT_TRUE(service.answers("good").isOk());
}

TEST_F(BrowserTest, CopiesKeepTheReferencesAmongThem) {
    // A chain of references: the drawing shows the assembly, and the assembly contains the part.
    // Each of them has to exist before the next one can refer to it.
    const HString part = add("part", root->id());
    const HString assembly = add("assembly", root->id(), {{{}, part, 1, "XREF", "part"}});
    const HString drawing = add("drawing", root->id(), {{{}, assembly, 1, "DRAWING", "assembly"}});
    Store::Folder target;
    ASSERT_TRUE(service.createFolder(root->id(), "target", target).isOk());
    const auto folder = browser.getCachedFolderById(target.id);
    const IString destination = folder->mergedProjectJson().toIString();

    // Only the assembly is named. The drawing comes along because it refers to the assembly, and
    // the part because the assembly refers to it.
    const HString items = R"([{"id": ")" + assembly + R"(", "includes": ["DRAWINGS", "XREFS"]}])";
    ASSERT_TRUE(browser.doCopyMove(false, items, destination).isOk());
    EXPECT_EQ(names(folder), (std::vector<HString>{"assembly", "drawing", "part"}));
    // The files are listed as assembly, drawing, part. So the copied drawing, number 1, must point
    // to the copied assembly, number 0, and that one to the copied part, number 2, not to the
    // originals.
    EXPECT_EQ(folder->files()[1]->relationships()[0].toItemId, folder->files()[0]->id());
    EXPECT_EQ(folder->files()[0]->relationships()[0].toItemId, folder->files()[2]->id());
    // The original assembly is used by the original drawing alone. Two uses would mean that the
    // copied drawing still refers to it.
    EXPECT_EQ(browser.getFileById(assembly)->usedBy().size(), 1u);

    ASSERT_TRUE(browser.doCopyMove(true, R"([{"id": ")" + drawing + R"("}])", destination).isOk());
    EXPECT_EQ(names(root), (std::vector<HString>{"assembly", "part"}));
    // The target already has a drawing, so the moved one gets a number. The list is now assembly,
    // drawing, drawing (2), part.
    EXPECT_EQ(names(folder).at(2), "drawing (2)");
    // The user has cut this file, and a colleague deletes it before the user pastes it.
    ASSERT_TRUE(service.trashItem(part).isOk());
    EXPECT_TRUE(browser.doCopyMove(true, R"([{"id": ")" + part + R"("}])", destination).isError());
    // The failed move must leave the file's place alone, so that restoring it brings it back to
    // the root folder.
    EXPECT_EQ(service.item(part)->folderId, root->id());
    // A folder is copied into itself. The copy must not contain itself.
    ASSERT_TRUE(browser.doCopyMove(false, R"([{"id": ")" + target.id + R"("}])", destination).isOk());
    EXPECT_EQ(folder->folders().count(), 1u);
    EXPECT_TRUE(folder->folders()[0]->folders().empty());
}

TEST_F(BrowserTest, TellsTheNewNamesOfWhatIsCopiedOrMovedToItsNamesakes) {
    const auto folder = [&](const HString& name, const HString& parent) {
        Store::Folder made;
        EXPECT_TRUE(service.createFolder(parent, name, made).isOk());
        return made.id;
    };
    const HString target = folder("target", root->id());
    // The angle brackets have to appear escaped in the message. Both items get a namesake in the
    // target folder, one a file and one a folder.
    const HString part = add("part <1>", root->id()), parts = folder("parts", root->id());
    add("part <1>", target);
    add("other", parts);
    folder("parts", target);
    const IString destination = browser.getCachedFolderById(target)->mergedProjectJson().toIString();
    const HString free = R"([{"id": ")" + add("free", root->id()) + R"("}])";
    const HString taken = R"([{"id": ")" + part + R"("}, {"id": ")" + parts + R"("}])";
    // The cases build on each other. The first copies, and the names get "(2)". The second moves
    // the same items to where these copies now are, so the next number is "(3)". The third has no
    // namesake and must not cause a message.
    const struct {
        bool moves;
        HString items;
        IString told;
    } cases[] = {{false, taken, L": part &lt;1&gt; (2), parts (2)"},
                 {true, taken, L": part &lt;1&gt; (3), parts (3)"},
                 {true, free, L""}};
    for (const auto& each : cases) {
        // Cleared in each round, so that the number of messages below belongs to this case alone.
        NotificationStore::get()->clearNotifications();
        ASSERT_TRUE(browser.doCopyMove(each.moves, each.items, destination).isOk());
        // Pending work in the UI thread is run first, so that a message posted there is present
        // when the list is read.
        Application::get()->runPending();
        const auto notices = NotificationStore::get()->getNotifications();
        ASSERT_EQ(notices.size(), each.told.empty() ? 0u : 1u);
        if (!notices.empty())
            EXPECT_TRUE(notices[0].message.ends_with(each.told)) << ToHString(notices[0].message);
    }
}

TEST_F(BrowserTest, RemembersThePlaceWhileItExists) {
    Store::Folder inner;
    ASSERT_TRUE(service.createFolder(root->id(), "inner", inner).isOk());
    // The root's id is given in quotes and comes back without them.
    browser.setCurrentFolderPath({"\"" + root->id() + "\"", inner.id});
    std::vector<HString> path;
    ASSERT_TRUE(browser.getcurrentPath(path));
    EXPECT_EQ(path, (std::vector<HString>{root->id(), inner.id}));
    // The optional condition can reject the remembered path. The result is then false, although
    // the folders exist.
    EXPECT_FALSE(browser.getcurrentPath(path, [](const auto&) { return false; }));

    // Somebody moves the folder, first within the project and then to another one.
    Store::Folder between;
    Store::Project elsewhere;
    ASSERT_TRUE(service.createFolder(root->id(), "between", between).isOk());
    ASSERT_TRUE(service.moveFolder(inner.id, between.id).isOk());
    ASSERT_TRUE(browser.getcurrentPath(path));
    // Only the ends were remembered by the caller, yet the new folder between them appears: the
    // path follows the folder's present parents.
    EXPECT_EQ(path, (std::vector<HString>{root->id(), between.id, inner.id}));
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Elsewhere", elsewhere).isOk());
    ASSERT_TRUE(service.moveFolder(inner.id, elsewhere.rootFolderId).isOk());
    ASSERT_TRUE(browser.getcurrentPath(path));
    // A folder that has gone to another project is left out, and the path ends at the last place
    // that is still valid. The same happens below for a folder in the trash and for one that is
    // closed to the user.
    EXPECT_EQ(path, std::vector<HString>{root->id()});
    ASSERT_TRUE(service.moveFolder(inner.id, root->id()).isOk());
    ASSERT_TRUE(service.trashFolder(inner.id).isOk());
    ASSERT_TRUE(browser.getcurrentPath(path));
    EXPECT_EQ(path, std::vector<HString>{root->id()});
    const HString part = add("Part", root->id());
    Tests::run(L"Store.Colleague move Part Closed");
    browser.setCurrentFolderPath({root->id(), service.item(part)->folderId});
    Tests::run(L"Store.Colleague folderRole Part none");
    ASSERT_TRUE(browser.getcurrentPath(path));
    EXPECT_EQ(path, std::vector<HString>{root->id()});

    Store::Hub other;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    ASSERT_TRUE(browser.switchHub(browser.getTenantByHubUrl(other.url()), {}).isOk());
    // A hub in which no folder has been visited has no path. Setting an empty one here must not
    // touch that of the first hub.
    EXPECT_FALSE(browser.getcurrentPath(path));
    browser.setCurrentFolderPath({});
    ASSERT_TRUE(browser.switchHub(hub, {}).isOk());
    EXPECT_TRUE(browser.getcurrentPath(path)) << "each hub has its own current path";
    ASSERT_TRUE(service.archiveProject(root->projectId()).isOk());
    // Once the project is archived, not even its root folder is left to return to, so there is no
    // path at all.
    EXPECT_FALSE(browser.getcurrentPath(path));
}

}  // namespace
