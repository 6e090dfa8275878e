/*
 * Tests the local service through its own calls and through text commands: versions, trash, roles,
 * reservations, invitations, and trouble with the disk, the clock or the database. The fixture
 * opens the one shared service on a new folder, signs in the local user and creates a project. A
 * test acts as somebody else while a LocalServiceActor exists, and as the local user again after
 * its scope. Tests of damage change service.db or the contents folder behind the service's back,
 * open the folder again, and compare what is told and what can still be read.
 */
#include "Platform/Data/Service/LocalService.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/Database.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/Trash.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/Damage.h"
#include "Tests/Support/FullDisk.h"
#include "Tests/Support/TestSupport.h"

#include <sqlite3.h>

#include <fstream>
#include <future>

using namespace Ks;

namespace {

// Returns a text for a file that can't be read, so that a comparison fails with a readable message
// instead of reading an empty optional.
std::string read(const std::filesystem::path& file) {
    return FileUtil::readTextFile(file).value_or("(no file)");
}

// The service is one object for the whole program and there is no TearDown, so it may still be
// open on the former test's folder when SetUp opens the next one. A test that changes a state
// outside its folder, such as the simulated answers or the disk, has to set it back itself.
class LocalServiceTest : public ::testing::Test {
protected:
    void SetUp() override {
        folder = Tests::newFolder();
        ASSERT_TRUE(service.open(folder).isOk());
        service.signIn(service.localUserId());
        // A new folder already has a team after it was opened; at() needs it to be there.
        hub = service.hubs().at(0);
        ASSERT_TRUE(service.createProject(hub.id, "Project", project).isOk());
    }

    // The file name is the same each time, so each file gets a folder of its own.
    std::filesystem::path fileWith(const std::string& content) {
        const auto file = Tests::newFolder() / "file";
        std::ofstream(file) << content;
        return file;
    }

    // Without an item id this creates a new item, otherwise the next version of that item. A
    // failure is reported with EXPECT, because ASSERT can't be used in a function that returns a
    // value; the caller then gets whatever `created` holds. The contents are plain text although
    // the extension is v3d.
    Store::Version add(const HString& name, const std::string& content, HString itemId = {},
                       HString requestId = {}) {
        Store::NewVersion version;
        version.itemId = std::move(itemId);
        version.folderId = project.rootFolderId;
        version.name = name;
        version.extension = "v3d";
        version.file = fileWith(content);
        version.requestId = std::move(requestId);
        Store::Version created;
        const Status status = service.addVersion(version, created);
        EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
        return created;
    }

    LocalService& service = *LocalService::get();
    std::filesystem::path folder;
    Store::Hub hub;
    Store::Project project;
};

// If case is ignored and digits are compared one by one, "project 10" comes before "Project 2",
// because 1 is less than 2. The list has to compare the numbers 10 and 2 as a whole.
TEST_F(LocalServiceTest, ListsProjectsAsPeopleCount) {
    Store::Project ignored;
    for (const char* name : {"project 10", "Project 2"})
        ASSERT_TRUE(service.createProject(hub.id, name, ignored).isOk());
    std::vector<HString> names;
    for (const auto& each : service.projects(hub.id))
        names.push_back(each.name);
    const auto tenth = std::ranges::find(names, "project 10");
    // Without this check, a missing "project 10" would give the end of the list, and the
    // comparison below would succeed for nothing.
    ASSERT_NE(tenth, names.end());
    EXPECT_LT(std::ranges::find(names, "Project 2"), tenth);
}

TEST_F(LocalServiceTest, KeepsVersionsOverARestart) {
    const auto first = add("Bracket", "one");
    const auto second = add("Bracket", "two", first.itemId);
    EXPECT_EQ(second.number, 2);
    // The item can be found from the id of a version alone, and both versions lead to the same
    // item.
    EXPECT_EQ(Store::lineageOfVersion(second.id), first.itemId);
    ASSERT_TRUE(service.setMilestone(first.id, "M1", "for the customer").isOk());

    service.close();
    // A closed service answers with an empty list, so the items below really come from the opened
    // folder.
    EXPECT_TRUE(service.items(project.rootFolderId).empty());
    ASSERT_TRUE(service.open(folder).isOk());
    ASSERT_EQ(service.items(project.rootFolderId).size(), 1u);
    const auto versions = service.versions(first.itemId);
    ASSERT_EQ(versions.size(), 2u);
    // The newest version comes first: index 0 is "two", and index 1 is "one" with the milestone.
    EXPECT_EQ(read(service.content(versions[0].id)), "two");
    EXPECT_EQ(read(service.content(versions[1].id)), "one");
    EXPECT_EQ(versions[1].milestone, "M1");
}

TEST_F(LocalServiceTest, NobodyCreatesAMilestoneOfALockedItemOrOfOneThatAnotherUserHasReserved) {
    const auto first = add("Bracket", "one");
    const auto second = add("Bracket", "two", first.itemId);
    ASSERT_TRUE(service.setMilestone(first.id, "M1", "").isOk());
    // Each state is paired with the command that ends it, so that the second round starts with a
    // free item.
    for (const auto& [trouble, end] : {std::pair(L"lock", L"unlock"), {L"reserve", L"release"}}) {
        Tests::run(IString(L"Store.Colleague ") + trouble + L" Bracket");
        // A new milestone is refused, but the text of an existing one can still be corrected. The
        // two lines together keep the check from becoming too strict or too weak.
        EXPECT_TRUE(service.setMilestone(second.id, "M2", "").matchingError("RESERVED"));
        EXPECT_TRUE(service.setMilestone(first.id, "M1 corrected", "").isOk());
        Tests::run(IString(L"Store.Colleague ") + end + L" Bracket");
    }
    EXPECT_TRUE(service.setMilestone(second.id, "M2", "").isOk());
}

TEST_F(LocalServiceTest, NamesAreDataNotPaths) {
    // Separators, dot names, quotes, a percent sign and a character outside the basic plane are
    // all plain text here. A name of 255 bytes already fills the usual limit of a file name on
    // Linux, so it would leave no room for a suffix.
    const std::vector<HString> names = {
        "../x", "a/b", ".", "..", HString(255, 'n'), "\U0001F9F2 magnet", "\"quoted\" 'n'", "%s", "a\\b"};
    // Each content equals its name, so two names that end up in the same place would be noticed.
    for (const HString& name : names)
        EXPECT_EQ(read(service.content(add(name, name).id)), name);
    std::vector<HString> listed;
    for (const auto& item : service.items(project.rootFolderId))
        listed.push_back(item.name);
    EXPECT_THAT(listed, ::testing::UnorderedElementsAreArray(names));
    EXPECT_THAT(service.tree(), ::testing::HasSubstr("../x"));

    Store::Folder created;
    // A name of blanks and tabs counts as no name.
    EXPECT_TRUE(service.createFolder(project.rootFolderId, " \t ", created).matchingError("INVALID_NAME"));
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "../up", created).isOk());
    // A second folder with the same name is refused, whereas a second design gets a number, as the
    // test of repeated uploads shows.
    EXPECT_TRUE(service.createFolder(project.rootFolderId, "../up", created).matchingError("NAME_TAKEN"));
}

TEST_F(LocalServiceTest, AnUploadSentAgainMakesNoSecondVersion) {
    // The request id marks an upload. If the answer was lost and the client sends it again, the
    // service has to return the version it has already made.
    const auto first = add("Bracket", "one", {}, "upload 1");
    EXPECT_EQ(add("Bracket", "one", first.itemId, "upload 1").id, first.id);
    // The count shows that the repeated upload was recognized and didn't just return an old id
    // beside a new version.
    EXPECT_EQ(service.versions(first.itemId).size(), 1u);
    // Another design with the same name gets a number.
    const auto other = add("Bracket", "other");
    EXPECT_EQ(other.name, "Bracket (2)");
}

TEST_F(LocalServiceTest, AChangeOnlyListsFilesThatWereTakenBefore) {
    Store::NewVersion version{.folderId = project.rootFolderId, .name = "Bracket", .extension = "v3d"};
    version.file = fileWith("content");
    ASSERT_TRUE(service.takeFiles(version).isOk());
    // The source is gone before the change runs, so addVersion succeeds only if takeFiles has
    // already brought the content into the service.
    std::filesystem::remove(version.file);
    Store::Version created;
    ASSERT_TRUE(service.atomically([&] { return service.addVersion(version, created); }).isOk());
    EXPECT_EQ(read(service.content(created.id)), "content");
}

TEST_F(LocalServiceTest, ARequestWaitsNoLongerForASlowAnswerAfterTheServiceWasFastMeanwhile) {
    using namespace std::chrono_literals;
    // The request starts while an answer takes 20 seconds. It runs in a second thread, so that
    // this one can change the speed meanwhile.
    service.answers("slow", 20'000, "upload");
    const auto request = std::async(std::launch::async, [&] { return service.answer("upload"); });
    // A timeout after 200 ms shows that the request is really waiting before the speed is changed.
    EXPECT_EQ(request.wait_for(200ms), std::future_status::timeout);
    service.answers("good");
    // The service is slow again at once, so the waiting request may not notice the fast moment by
    // looking at the present state. It must still end, and 5 seconds are far less than the 20 it
    // began with.
    service.answers("slow", 10, "upload");
    EXPECT_EQ(request.wait_for(5s), std::future_status::ready);
    // Later tests use the same service object, so the slow answers have to end here.
    service.answers("good");
}

TEST_F(LocalServiceTest, SharedFilesAreLinkedAndOthersCopied) {
    for (const bool share : {true, false}) {
        const auto file = fileWith(share ? "shared" : "copied");
        Store::NewVersion version;
        version.folderId = project.rootFolderId;
        version.name = share ? "shared" : "copied";
        version.file = file;
        version.shareFile = share;
        Store::Version created;
        ASSERT_TRUE(service.addVersion(version, created).isOk());
        // equivalent() is true if both paths lead to the same file, as with hard links. It has to
        // be true for "shared" and false for "copied".
        EXPECT_EQ(std::filesystem::equivalent(file, service.content(created.id)), share);
        // The folder "cache" doesn't exist yet, so fetch has to create it.
        const auto fetched = Tests::newFolder() / "cache" / "design.v3d";
        ASSERT_TRUE(service.fetch(created.id, fetched).isOk());
        // A fetched file is the stored file itself in both rounds, no matter how the content came
        // in.
        EXPECT_TRUE(std::filesystem::equivalent(fetched, service.content(created.id)));
    }
}

TEST_F(LocalServiceTest, TheLastUsedComesFirstAfterTheClockWasSetBack) {
    const auto former = add("former", "1"), last = add("last", "2");
    ASSERT_TRUE(service.addRecent(former.itemId).isOk());
    // 31,536,000,000 ms are 365 days. Moving the first use a year ahead has the same effect as
    // setting the clock back by a year after it.
    Store::Database(folder / "service.db", false).script("UPDATE recents SET used = used + 31536000000");
    ASSERT_TRUE(service.addRecent(last.itemId).isOk());
    ASSERT_EQ(service.recents().size(), 2u);
    // The time of the second use is smaller by the clock, but it has to be listed first because it
    // happened later.
    EXPECT_EQ(service.recents()[0].id, last.itemId);
}

TEST_F(LocalServiceTest, TrashTakesAndReturnsWhatWasInside) {
    Store::Folder outer, inner;
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "outer", outer).isOk());
    ASSERT_TRUE(service.createFolder(outer.id, "inner", inner).isOk());
    const auto kept = add("kept", "1"), thrown = add("thrown", "2");
    for (const auto* version : {&kept, &thrown})
        ASSERT_TRUE(service.moveItem(version->itemId, inner.id).isOk());
    // This item goes into the trash alone, before its folder does. The rest of the test depends on
    // that difference from `kept`.
    ASSERT_TRUE(service.trashItem(thrown.itemId).isOk());
    ASSERT_TRUE(service.addRecent(kept.itemId).isOk());

    ASSERT_TRUE(service.trashFolder(outer.id).isOk());
    EXPECT_TRUE(service.folders(project.rootFolderId).empty());
    // An item inside a deleted folder counts as deleted, too: it leaves the recent items and can't
    // be renamed.
    EXPECT_TRUE(service.item(kept.itemId)->trashed);
    EXPECT_TRUE(service.recents().empty());
    EXPECT_TRUE(service.renameItem(kept.itemId, "x").matchingError("NO_PERMISSION"));

    EXPECT_TRUE(service.trashedItems(project.id).empty())
        << "its folder is in the trash, so the item can't be restored alone";
    // The inner folder isn't listed beside the outer one, since it was not deleted on its own.
    EXPECT_EQ(service.trashedFolders(project.id).size(), 1u);

    Store::Folder successor;
    // Takes the free name while the first "outer" is in the trash.
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "outer", successor).isOk());
    ASSERT_TRUE(service.trashFolder(outer.id, false).isOk());
    EXPECT_NE(service.folder(outer.id)->name, "outer")
        << "another folder has the name now, so the restored one needs a new name";
    // `thrown` was deleted before the folder, so it stays in the trash when the folder returns.
    // Now that its folder is back, it is listed, while `kept` is in its folder again.
    EXPECT_EQ(service.trashedItems(project.id).size(), 1u);
    ASSERT_EQ(service.items(inner.id).size(), 1u);
    EXPECT_EQ(service.items(inner.id)[0].id, kept.itemId);
    // A folder can't be moved into one that it contains, or both would be cut off from the
    // project.
    EXPECT_TRUE(service.moveFolder(outer.id, inner.id).isError());

    // Items in the trash move with their folder to another project, and are restored there.
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    ASSERT_TRUE(service.setMember(hub.id, {robin.id, Store::Role::editor}).isOk());
    Store::Project other;
    {
        const LocalServiceActor actor(robin.id);
        ASSERT_TRUE(service.createProject(hub.id, "Other", other).isOk());
    }
    // Robin has created this project and is its owner, but may only read in it. The refusal below
    // needs both.
    ASSERT_TRUE(service.setMember(other.id, {robin.id, Store::Role::reader}).isOk());
    // The inner folder is in the trash when the outer one is moved, so the trash of the old
    // project has to be empty afterwards and that of the new one has to show it.
    ASSERT_TRUE(service.trashFolder(inner.id).isOk());
    ASSERT_TRUE(service.moveFolder(outer.id, other.rootFolderId).isOk());
    EXPECT_TRUE(service.trashedFolders(project.id).empty());
    ASSERT_EQ(service.trashedFolders(other.id).size(), 1u);
    ASSERT_TRUE(service.trashFolder(inner.id, false).isOk());
    // The item's project has changed as well, although the item itself was never moved to it.
    EXPECT_EQ(service.item(kept.itemId)->projectId, other.id);

    // An item is restored together with the folders and the project that contain it.
    ASSERT_TRUE(service.trashFolder(inner.id).isOk());
    ASSERT_TRUE(service.trashFolder(outer.id).isOk());
    // The item `thrown` is now below two deleted folders and an archived project, and was deleted
    // on its own, too. Restoring it has to undo each of these.
    ASSERT_TRUE(service.archiveProject(other.id).isOk());
    {
        const LocalServiceActor actor(robin.id);
        // The refusal has to come before anything is changed, as the next check of the project
        // shows.
        EXPECT_TRUE(Store::restore(thrown.itemId).matchingError("NO_PERMISSION"));
    }
    EXPECT_TRUE(service.project(other.id)->archived) << "its owner may restore it, but not the folder";
    // What others have deleted with the folder stays in the trash, unless the file was deleted with it, too.
    const auto former = service.folder(other.rootFolderId)->modified;
    EXPECT_TRUE(Store::restore(thrown.itemId).isOk());
    EXPECT_FALSE(service.project(other.id)->archived);
    // Only `thrown` is back in the folder. `kept` had been deleted with the folder, so it stays in
    // the trash and gets a deletion time of its own.
    ASSERT_EQ(service.items(inner.id).size(), 1u);
    EXPECT_EQ(service.items(inner.id)[0].id, thrown.itemId);
    ASSERT_EQ(service.trashedItems(other.id).size(), 1u);
    EXPECT_GT(service.deletionTime(kept.itemId), 0);
    // The change is visible up to the root folder and the project, which has the same time as the
    // inner folder.
    EXPECT_GT(service.folder(other.rootFolderId)->modified, former);
    EXPECT_EQ(service.project(other.id)->modified, service.folder(inner.id)->modified);
    EXPECT_TRUE(Store::restore(kept.itemId).isOk());
    // Both files are now deleted with the folder and none on its own, so restoring one of them
    // brings back both, which gives 2 items.
    ASSERT_TRUE(service.trashFolder(outer.id).isOk());
    EXPECT_TRUE(Store::restore(kept.itemId).isOk());
    EXPECT_EQ(service.items(inner.id).size(), 2u);
    EXPECT_TRUE(Store::restore("nothing").isError());
}

TEST_F(LocalServiceTest, AdministratorsOfAProjectArchiveAndRestoreItAndOnlyItsMembersSeeItMeanwhile) {
    // The three people have the same role in the team and differ only in the project, so the
    // project's role must decide.
    for (const auto& [name, role] : {std::pair("manager", Store::Role::administrator),
                                     {"helper", Store::Role::editor},
                                     {"stranger", Store::Role::none}}) {
        ASSERT_TRUE(service.saveUser({name, name, {}, HString(name) + "@varn.local"}).isOk());
        ASSERT_TRUE(service.setMember(hub.id, {name, Store::Role::editor}).isOk());
        ASSERT_TRUE(service.setMember(project.id, {name, role}).isOk());
    }
    // The actor exists until the work has returned, so calls outside this function are made by the
    // local user.
    const auto as = [](const char* name, const auto& work) {
        const LocalServiceActor actor{HString(name)};
        return work();
    };
    const auto listed = [&] { return Store::archivedProjects(hub.id).size(); };
    EXPECT_TRUE(as("manager", [&] { return service.archiveProject(project.id); }).isOk());
    // Members see the archived project even if they can't restore it. The stranger is in the team
    // but has the role none in the project, and sees nothing.
    EXPECT_EQ(as("helper", listed), 1u);
    EXPECT_EQ(as("stranger", listed), 0u);
    EXPECT_TRUE(as("helper", [&] { return Store::restore(project.id); }).matchingError("NO_PERMISSION"));
    EXPECT_TRUE(as("manager", [&] { return Store::restore(project.id); }).isOk());
    EXPECT_FALSE(service.project(project.id)->archived);
}

TEST_F(LocalServiceTest, AReadOnlyTeamKeepsItsDesignsAsTheyAreButCanGiveItsProjectsAway) {
    const HString item = add("Bracket", "one").itemId;
    Store::Hub team;
    Store::Folder ignored;
    // The second team is created to show the way out of a read-only team; it stays writable.
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    hub.status = "READ_ONLY";
    ASSERT_TRUE(service.saveHub(hub).isOk());
    // The four calls have all been made before the loop looks at the first status. Each must be
    // refused with the reason, not just with a missing permission.
    for (const Status& status :
         {service.createFolder(project.rootFolderId, "Folder", ignored), service.trashItem(item),
          service.renameProject(project.id, "Other"), service.reserve(item, "")})
        EXPECT_THAT(ToHString(status.toString()), testing::HasSubstr("This team can only be read"));
    EXPECT_TRUE(service.moveProject(project.id, team.id).isOk());
    // The same call failed above. It succeeds now because the project belongs to a team that can
    // be changed.
    EXPECT_TRUE(service.trashItem(item).isOk());
    // The way back is closed, because the first team still can't be changed.
    EXPECT_TRUE(service.moveProject(project.id, hub.id).matchingError("NO_PERMISSION"));
}

TEST_F(LocalServiceTest, OthersDoWhatTheirRoleAllows) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    const auto version = add("Bracket", "one");
    // The same act is tried with each new role of Robin; the actor ends with the call.
    const auto rename = [&] {
        const LocalServiceActor actor(robin.id);
        return service.renameItem(version.itemId, "Robin's");
    };
    EXPECT_TRUE(rename().matchingError("NO_PERMISSION"));

    Store::Invitation invitation;
    invitation.hubId = hub.id;
    invitation.projectId = project.id;
    // The address has a capital letter and the user's has none. The invitation must reach the user
    // all the same.
    invitation.email = "Robin@varn.local";
    invitation.role = Store::Role::viewer;
    ASSERT_TRUE(service.invite(invitation).isOk());
    ASSERT_TRUE(service.invite(invitation).isOk());  // replaces the first invitation
    // The local user has sent the invitation, but may not accept it for somebody else.
    EXPECT_TRUE(service.answerInvitation(invitation.id, true).matchingError("NO_PERMISSION"));
    {
        const LocalServiceActor actor(robin.id);
        ASSERT_EQ(service.invitations().size(), 1u);
        ASSERT_TRUE(service.answerInvitation(invitation.id, true).isOk());
        EXPECT_EQ(service.projects(hub.id).size(),
                  2u);  // this project and the samples, which everybody can see
    }
    EXPECT_TRUE(service.invite(invitation).matchingError("ALREADY_MEMBER"));
    // As a viewer Robin is refused as before. The role in the root folder then goes beyond the
    // role in the project, so the same call succeeds.
    EXPECT_TRUE(rename().matchingError("NO_PERMISSION"));
    ASSERT_TRUE(service.setFolderRole(project.rootFolderId, robin.id, Store::Role::editor).isOk());
    EXPECT_TRUE(rename().isOk());
    EXPECT_EQ(service.item(version.itemId)->modifiedBy, service.localUserId())
        << "lists show this name beside the version, which Robin hasn't saved";

    Store::Project commons;
    ASSERT_TRUE(service.createProject(hub.id, "Commons", commons, "open").isOk());
    // The role none is an explicit entry here, and joining has to overcome it.
    ASSERT_TRUE(service.setMember(commons.id, {robin.id, Store::Role::none}).isOk());
    // This actor lasts until the end of the test, so the join and the role below are Robin's.
    const LocalServiceActor actor(robin.id);
    ASSERT_TRUE(service.joinProject(commons.id).isOk());
    EXPECT_NE(service.role(commons.id), Store::Role::none)
        << "a removed member can join an open project again";
}

TEST_F(LocalServiceTest, AFolderIsMovedAndDeletedOnlyByWhoMayChangeAllInsideIt) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    for (const HString& place : {hub.id, project.id})
        ASSERT_TRUE(service.setMember(place, {robin.id, Store::Role::editor}).isOk());
    // Robin's role is changed in the innermost folder only. A check of just the moved folder, or
    // of its direct children, would miss it two levels below.
    Store::Folder outer, middle, inner;
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Outer", outer).isOk());
    ASSERT_TRUE(service.createFolder(outer.id, "Middle", middle).isOk());
    ASSERT_TRUE(service.createFolder(middle.id, "Inner", inner).isOk());
    Store::Project own;
    {
        // Robin creates the target project, so a refused move can't be due to the target.
        const LocalServiceActor actor(robin.id);
        ASSERT_TRUE(service.createProject(hub.id, "Robin's", own).isOk());
    }
    // `prepare` runs as the local user and `act` as Robin, so that only the act itself can be
    // refused for his role. The cases with a deleted inner folder make sure that a restriction
    // counts in the trash, too.
    const struct {
        const char* name;
        std::function<Status()> prepare, act;
    } acts[] = {
        {"move", [] { return Status(); }, [&] { return service.moveFolder(outer.id, own.rootFolderId); }},
        {"move with a deleted folder", [&] { return service.trashFolder(inner.id); },
         [&] { return service.moveFolder(outer.id, own.rootFolderId); }},
        {"delete", [] { return Status(); }, [&] { return service.trashFolder(inner.id); }},
        {"delete around it", [] { return Status(); }, [&] { return service.trashFolder(outer.id); }},
        {"restore", [&] { return service.trashFolder(inner.id); }, [&] { return Store::restore(inner.id); }},
        {"restore around it", [&] { return service.trashFolder(outer.id); },
         [&] { return Store::restore(outer.id); }}};
    // Three roles and six acts give 18 rounds, of which the 6 as editor succeed.
    for (const auto role : {Store::Role::none, Store::Role::viewer, Store::Role::editor}) {
        ASSERT_TRUE(service.setFolderRole(inner.id, robin.id, role).isOk());
        for (const auto& [name, prepare, act] : acts) {
            SCOPED_TRACE(name + (" as " + Store::roleName(role)));
            ASSERT_TRUE(prepare().isOk());
            Status status;
            {
                const LocalServiceActor actor(robin.id);
                status = act();
            }
            EXPECT_EQ(status.isOk(), role == Store::Role::editor);
            EXPECT_EQ(status.matchingError("NO_PERMISSION"), role != Store::Role::editor);
            // The message may not mention a folder that Robin perhaps can't see.
            EXPECT_THAT(ToHString(status.toString()), testing::Not(testing::HasSubstr("Inner")));
            // Undoes what the act or its preparation did, whichever it was. Restoring a folder
            // that isn't deleted and moving one to where it already is must therefore be no
            // errors.
            for (const HString& id : {outer.id, inner.id})
                ASSERT_TRUE(service.trashFolder(id, false).isOk());
            ASSERT_TRUE(service.moveFolder(outer.id, project.rootFolderId).isOk());
        }
    }
}

TEST_F(LocalServiceTest, ALockEndsWhenItsUserCanNoLongerEdit) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    const HString item = add("Bracket", "one").itemId;
    // The three rounds end Robin's rights in different ways: in the same session, after a restart
    // with an older table, and by moving the project to a team without him. The last round leaves
    // the project in the other team, so no round should follow it.
    for (const char* how : {"dismissed", "dismissed after an update of the program", "left behind"}) {
        SCOPED_TRACE(how);
        for (const HString& place : {hub.id, project.id})
            ASSERT_TRUE(service.setMember(place, {robin.id, Store::Role::editor}).isOk());
        {
            const LocalServiceActor actor(robin.id);
            ASSERT_TRUE(service.lock(item, true).isOk());
        }
        // The comparison is made with an HString, so that it compares the texts and not the
        // pointers.
        if (how != HString("dismissed")) {
            service.close();
            // Earlier program versions had no such column.
            if (how != HString("left behind"))
                Store::Database(folder / "service.db", false).script("ALTER TABLE locks DROP COLUMN user");
            ASSERT_TRUE(service.open(folder).isOk());
        }
        // The role in the team is lowered, but Robin is still an editor in the project, so the
        // lock has to stay.
        ASSERT_TRUE(service.setMember(hub.id, {robin.id, Store::Role::reader}).isOk());
        EXPECT_TRUE(service.isLocked(item)) << "she can still edit in the project";
        Store::Hub other;
        if (how == HString("left behind")) {
            ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
            ASSERT_TRUE(service.moveProject(project.id, other.id).isOk());
        } else {
            // Removing a person from the team ends the role in its projects as well, and with it
            // the lock.
            ASSERT_TRUE(service.removeMember(hub.id, robin.id).isOk());
        }
        EXPECT_FALSE(service.isLocked(item));
        // Deleting shows that the lock is gone in effect and not only in the answer of isLocked.
        // The item is restored for the next round.
        EXPECT_TRUE(service.trashItem(item).isOk());
        ASSERT_TRUE(service.trashItem(item, false).isOk());
    }
}

TEST_F(LocalServiceTest, ADismissedPersonComesBackOnlyWithANewInvitation) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    Store::Project former;
    Store::Folder folder;
    ASSERT_TRUE(service.createProject(hub.id, "Former", former).isOk());
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Own role", folder).isOk());
    const auto item = add("Bracket", "one").itemId;
    // An empty project id invites to the team as a whole. The returned id is filled in by
    // invite().
    const auto invite = [&](const HString& projectId, Store::Role role) {
        Store::Invitation invitation;
        invitation.hubId = hub.id;
        invitation.projectId = projectId;
        invitation.email = robin.email;
        invitation.role = role;
        EXPECT_TRUE(service.invite(invitation).isOk());
        return invitation.id;
    };
    const auto asRobin = [&](const auto& work) {
        const LocalServiceActor actor(robin.id);
        return work();
    };
    const auto accept = [&](const HString& id) {
        return asRobin([&] { return service.answerInvitation(id, true); });
    };
    const auto roleIn = [&](const HString& place) { return asRobin([&] { return service.role(place); }); };

    const HString first = invite("", Store::Role::editor);
    // These two invitations stay open on purpose. They are tried after the dismissal, when they
    // must no longer let Robin in.
    const HString unanswered[] = {invite(project.id, Store::Role::editor),
                                  invite(former.id, Store::Role::editor)};
    ASSERT_TRUE(accept(first).isOk());
    for (const HString& place : {former.id, project.id})
        ASSERT_TRUE(service.setMember(place, {robin.id, Store::Role::editor}).isOk());
    // A role in a folder is kept apart from that in the project, so it has to be removed
    // separately when the membership ends.
    ASSERT_TRUE(service.setFolderRole(folder.id, robin.id, Store::Role::editor).isOk());

    // If a user can't save a file any more, his reservation ends, so that it doesn't block others.
    ASSERT_TRUE(asRobin([&] { return service.reserve(item, ""); }).isOk());
    // This change is in a project that doesn't contain the reserved file. Ending the reservation
    // here would be too much.
    ASSERT_TRUE(service.setMember(former.id, {robin.id, Store::Role::viewer}).isOk());
    EXPECT_TRUE(service.reservation(item)) << "the user can still save the file, which is in another project";
    ASSERT_TRUE(service.setMember(project.id, {robin.id, Store::Role::viewer}).isOk());
    EXPECT_FALSE(service.reservation(item));
    ASSERT_TRUE(service.removeMember(project.id, robin.id).isOk());
    // If the folder's own role outlived the membership, it would still be editor here.
    EXPECT_EQ(roleIn(folder.id), Store::Role::none);

    // A team without an administrator could never get one again.
    const HString me = service.localUserId();
    // The local user is the only administrator, so he can neither be given a lower role nor be
    // removed, not even by himself.
    EXPECT_TRUE(service.setMember(hub.id, {me, Store::Role::editor}).matchingError("NO_PERMISSION"));
    EXPECT_TRUE(service.removeMember(hub.id, me).matchingError("NO_PERMISSION"));

    ASSERT_TRUE(service.removeMember(hub.id, robin.id).isOk());
    // An accepted invitation can't be used a second time, and the dismissal has ended the
    // unanswered ones.
    EXPECT_TRUE(accept(first).isError());
    for (const HString& id : unanswered)
        EXPECT_TRUE(accept(id).isError());
    EXPECT_EQ(roleIn(hub.id), Store::Role::none);
    // Only a new invitation opens the way back, and only to what it names. The former role of
    // editor doesn't return with it: Robin is now a viewer.
    ASSERT_TRUE(accept(invite(project.id, Store::Role::viewer)).isOk());
    EXPECT_EQ(roleIn(project.id), Store::Role::viewer);
    EXPECT_EQ(roleIn(former.id), Store::Role::none) << "the user was invited to one project only";

    // An explicit none in the project must give way to a later invitation that was accepted.
    ASSERT_TRUE(service.setMember(project.id, {robin.id, Store::Role::none}).isOk());
    ASSERT_TRUE(accept(invite(project.id, Store::Role::editor)).isOk());
    EXPECT_EQ(roleIn(project.id), Store::Role::editor);
}

TEST_F(LocalServiceTest, AReservationEndsWhereItsHolderMayNotEdit) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    for (const HString& place : {hub.id, project.id})
        ASSERT_TRUE(service.setMember(place, {robin.id, Store::Role::editor}).isOk());
    Store::Folder open, closed, parts;
    Store::Hub team;
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Open", open).isOk());
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Closed", closed).isOk());
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Parts", parts).isOk());
    ASSERT_TRUE(service.createHub("Other", "business", team).isOk());
    // Robin may edit in the project but only view in this folder, so a move into it takes the
    // right to save the file away.
    ASSERT_TRUE(service.setFolderRole(closed.id, robin.id, Store::Role::viewer).isOk());
    const HString item = add("Bracket", "one").itemId;
    // The argument is a finished call, so the move has happened before the reservation is looked
    // up.
    const auto isHeldAfter = [&](const Status& moved) {
        EXPECT_TRUE(moved.isOk());
        return service.reservation(item).has_value();
    };
    const auto reserve = [&] {
        const LocalServiceActor actor(robin.id);
        ASSERT_TRUE(service.reserve(item, "").isOk());
    };
    reserve();
    EXPECT_TRUE(isHeldAfter(service.moveItem(item, open.id)));
    EXPECT_FALSE(isHeldAfter(service.moveItem(item, closed.id)));
    // The local user takes the item out of the closed folder. The reservation doesn't come back
    // with that, so Robin reserves it again.
    ASSERT_TRUE(service.moveItem(item, parts.id).isOk());
    reserve();
    // Here the folder around the item moves, not the item. The reservation depends on the new
    // place all the same.
    EXPECT_TRUE(isHeldAfter(service.moveFolder(parts.id, open.id)));
    EXPECT_FALSE(isHeldAfter(service.moveFolder(parts.id, closed.id)));
    ASSERT_TRUE(service.moveFolder(parts.id, open.id).isOk());
    reserve();
    // Robin is no member of the other team, so the reservation ends with the move of the whole
    // project.
    EXPECT_FALSE(isHeldAfter(service.moveProject(project.id, team.id)));
}

TEST_F(LocalServiceTest, WhoeverDeletesAFileOrItsFolderEndsHisReservation) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    for (const HString& place : {hub.id, project.id})
        ASSERT_TRUE(service.setMember(place, {robin.id, Store::Role::editor}).isOk());
    Store::Folder outer, inner;
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Outer", outer).isOk());
    ASSERT_TRUE(service.createFolder(outer.id, "Inner", inner).isOk());
    const HString item = add("Bracket", "one").itemId;
    ASSERT_TRUE(service.moveItem(item, inner.id).isOk());
    for (const HString& deleted : {item, inner.id, outer.id}) {
        // One function deletes and restores either the item or a folder around it, directly or one
        // level further out.
        const auto trash = [&](bool trashed) {
            return deleted == item ? service.trashItem(item, trashed) : service.trashFolder(deleted, trashed);
        };
        for (const HString& user : {service.localUserId(), robin.id}) {
            // The temporary actor lives until the end of the whole expression, so what follows the
            // comma is done in that user's name.
            ASSERT_TRUE((LocalServiceActor(robin.id), service.reserve(item, "")).isOk());
            ASSERT_TRUE((LocalServiceActor(user), trash(true)).isOk());
            ASSERT_TRUE(trash(false).isOk());
            // If the local user deletes, Robin's reservation is there again after the restoring.
            // If Robin deletes, it is gone. The next round reserves the item again in both cases.
            EXPECT_EQ(service.reservation(item).has_value(), user != robin.id) << deleted;
        }
    }
}

TEST_F(LocalServiceTest, ContentsKeepTheirNamesForEver) {
    // Each word differs from the others, so that a hash which takes them in another order is wrong.
    HString content;
    for (std::uint64_t i = 0, word = 0; i < 3'625'000; ++i) {
        // The multiplication wraps around at 64 bits, which is well defined for unsigned numbers.
        // Each word follows from the former one, so the content is the same in each run.
        word = word * 6364136223846793005 + 1442695040888963407;
        content.append(reinterpret_cast<const char*>(&word), sizeof word);
    }
    const auto file = Tests::newFolder() / "Scan.bin";
    // 3,625,000 words of 8 bytes are 29,000,000 bytes. With "end" the length is 29,000,003, so the
    // last piece isn't a full word.
    ASSERT_TRUE(FileUtil::writeFile(file, content + "end").isOk());
    Store::ContentStore contents(Tests::newFolder());
    for (const bool share : {false, true}) {
        HString name;
        ASSERT_TRUE(contents.add(file, share, name).isOk());
        // Contents are stored under this name. If the value changes, contents that were stored
        // before can't be found by their name any more, so don't adapt it to a new way of hashing.
        EXPECT_EQ(name, "77b8979e9563f08143f55f2c8fee2c24db68652182a0efd9b0f53b259aed1863");
        EXPECT_EQ(FileUtil::readTextFile(contents.path(name)), content + "end");
    }
}

TEST(ContentNames, AreTheSameWhenTheyAreComputedDuringTheWriting) {
    const auto file = Tests::newFolder() / "Large.zip";
    const auto package = ZipPackage::create(file);
    // The parts have 9, 0, 5 and 13 MiB, 27 together, so the writing comes in pieces of very
    // different sizes, and one of them is empty.
    for (const int megabytes : {9, 0, 5, 13})
        package->getRoot()->addPart(std::to_string(megabytes), HString(megabytes << 20, char(megabytes)),
                                    false);
    Status status;
    // The package hands what it writes to the hasher during the save. The file must not be changed
    // between this line and the comparison.
    ASSERT_TRUE(package->save(status, Store::hashAhead()));
    HString name, hash;
    EXPECT_TRUE(Store::nameOf(file, name).isOk());
    EXPECT_TRUE(Store::hashFile(file, hash).isOk());
    // The name has to equal the hash of the finished file, or the same content would get two
    // names.
    EXPECT_EQ(name, hash);
}

TEST_F(LocalServiceTest, EachTeamHasSamplesOfItsOwn) {
    std::set<HString> lineages;
    for (const char* name : {"North", "South"}) {
        Store::Hub team;
        ASSERT_TRUE(Store::createHub(JSONNode(R"({"name": ")" + HString(name) + R"("})"), team).isOk());
        const auto projects = service.projects(team.id);
        // A new team has two projects; the samples are the second one.
        ASSERT_EQ(projects.size(), 2u);
        ASSERT_TRUE(projects[1].isSample());
        const auto samples = service.items(projects[1].rootFolderId);
        ASSERT_FALSE(samples.empty());
        for (const Store::Item& sample : samples) {
            // insert() reports false for an id that the other team already has, so the samples
            // have to be copies with ids of their own.
            EXPECT_TRUE(lineages.insert(sample.id).second);
            // A copied assembly has to refer to the parts in its own team's samples. A reference
            // to the copy of another team would fail here.
            for (const Store::Reference& reference : service.references(sample.tipVersionId()))
                EXPECT_EQ(service.item(reference.toItemId)->projectId, projects[1].id);
        }
    }
}

TEST_F(LocalServiceTest, ATeamThatCannotBeFilledIsNotMade) {
    Store::Hub team;
    const auto contents = folder / "contents", away = folder / "away";
    // Without this folder the samples have no place for their files, so the team fails after its
    // creation has begun.
    std::filesystem::rename(contents, away);
    EXPECT_TRUE(Store::createHub(JSONNode(R"({"name": "North"})"), team).isError());
    // Still 1 team: the failed one has been taken back whole, and its name can be used again
    // below.
    EXPECT_EQ(service.hubs().size(), 1u);
    std::filesystem::rename(away, contents);
    EXPECT_TRUE(Store::createHub(JSONNode(R"({"name": "North"})"), team).isOk());
    EXPECT_EQ(service.hubs().size(), 2u);
}

TEST_F(LocalServiceTest, AMovedProjectTakesAFreeName) {
    Store::Hub team;
    Store::Project other;
    ASSERT_TRUE(service.createHub("Other", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Project", other).isOk());
    ASSERT_TRUE(service.moveProject(project.id, team.id).isOk());
    EXPECT_EQ(service.project(project.id)->name, "Project (2)");
    // The name is kept twice, for the project and for its root folder, and both have to get the
    // number.
    EXPECT_EQ(service.folder(project.rootFolderId)->name, "Project (2)");
}

TEST_F(LocalServiceTest, WhoMovesAProjectToAnotherTeamKeepsItAndSoDoItsInvitations) {
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"},
        kim{"kim", "Kim", "", "kim@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    ASSERT_TRUE(service.saveUser(kim).isOk());
    ASSERT_TRUE(service.setMember(hub.id, {robin.id, Store::Role::editor}).isOk());
    Store::Hub team;
    Store::Project hers;
    Store::Invitation invitation;
    {
        const LocalServiceActor actor(robin.id);
        ASSERT_TRUE(service.createProject(hub.id, "Hers", hers).isOk());
        ASSERT_TRUE(service.createHub("Other", "business", team).isOk());
        // Gives the local user a role in the new team that is lower than the one he has in the
        // project's present team.
        ASSERT_TRUE(service.setMember(team.id, {service.localUserId(), Store::Role::editor}).isOk());
        invitation.hubId = hub.id;
        invitation.projectId = hers.id;
        invitation.email = kim.email;
        invitation.role = Store::Role::viewer;
        ASSERT_TRUE(service.invite(invitation).isOk());
    }
    ASSERT_TRUE(service.moveProject(hers.id, team.id).isOk());
    // The mover is only an editor in the new team. Without a role of his own in the project he
    // would lose it by his own move.
    EXPECT_EQ(service.role(hers.id), Store::Role::administrator);

    const LocalServiceActor actor(kim.id);
    // The invitation was made for the former team. It has to follow the project, and must not give
    // Kim any role in that former team.
    ASSERT_TRUE(service.answerInvitation(invitation.id, true).isOk());
    EXPECT_EQ(service.role(hers.id), Store::Role::viewer);
    EXPECT_EQ(service.role(hub.id), Store::Role::none);
}

TEST_F(LocalServiceTest, AColleagueComesWithTextCommands) {
    const auto item = add("Bracket", "one").itemId;
    Tests::run(L"Store.Colleague invite");
    ASSERT_EQ(service.invitations().size(), 1u);
    ASSERT_TRUE(service.answerInvitation(service.invitations()[0].id, true).isOk());
    EXPECT_EQ(service.hubs().size(), 2u);
    Tests::run(L"Store.Colleague dismiss");
    EXPECT_EQ(service.hubs().size(), 1u);
    // Lets the local user in again without an invitation to answer.
    Tests::run(L"Store.Colleague admit");
    EXPECT_EQ(service.hubs().size(), 2u);
    Tests::run(L"Store.Colleague dismiss");
    Tests::run(L"Store.Colleague invite \"Shared Parts\"");
    ASSERT_TRUE(service.answerInvitation(service.invitations()[0].id, true).isOk());
    // The colleague's team comes second, after the local user's own.
    const HString berg = service.hubs()[1].id;
    EXPECT_EQ(service.role(berg), Store::Role::reader)
        << "a user who was invited to one project is a guest in the team";
    const HString shared = service.projects(berg).at(0).id;
    EXPECT_EQ(service.role(shared), Store::Role::editor);
    Tests::run(L"Store.Colleague dismiss");
    EXPECT_EQ(service.role(shared), Store::Role::none);
    Tests::run(L"Store.Colleague reserve Bracket \"for the fair\"");
    EXPECT_TRUE(service.reserve(item, "").matchingError("RESERVED"));
    Tests::run(L"Store.Colleague comment Bracket \"thinner?\"");
    EXPECT_EQ(service.comments(item).at(0).text, "thinner?");
    Tests::run(L"Store.Colleague type Bracket application/vnd.varnholt.step");
    EXPECT_EQ(service.item(item)->mimeType, "application/vnd.varnholt.step");
    // The command changes the type only; the extension stays as it was saved.
    EXPECT_EQ(service.item(item)->extension, "v3d");
}

TEST_F(LocalServiceTest, TheColleagueHasTheRoleThatTheTeamHasGivenHer) {
    add("Bracket", "one");
    // Code 0 means that the command has succeeded.
    const auto code = [](const wchar_t* line) { return TextCommandMgr::get()->executeCommand(line).code; };
    const auto save = [&] { return code(L"Store.Colleague save Bracket thinner"); };
    EXPECT_EQ(save(), 0);
    const HString robin = "robin";
    ASSERT_TRUE(service.setMember(project.id, {robin, Store::Role::reader}).isOk());
    // A reader can't save, but opening still works, so the refusal concerns the change and not the
    // access.
    EXPECT_NE(save(), 0);
    EXPECT_EQ(code(L"Store.Colleague open Bracket"), 0);
    // Takes away the membership in the project first and that in the team second. Each round gives
    // back both roles before, so that exactly one removal is tested.
    for (const HString& place : {project.id, hub.id}) {
        for (const HString& each : {project.id, hub.id})
            ASSERT_TRUE(service.setMember(each, {robin, Store::Role::editor}).isOk());
        EXPECT_EQ(save(), 0);
        ASSERT_TRUE(service.removeMember(place, robin).isOk());
        EXPECT_THAT(ToHString(TextCommandMgr::get()->executeCommand(L"Store.Colleague open Bracket").message),
                    testing::HasSubstr("has no access"));
    }
}

TEST_F(LocalServiceTest, PublicLinksCheckTheirPassword) {
    Store::PublicLink link;
    link.versionId = add("Bracket", "one").id;
    link.passwordProtected = true;
    // A link that asks for a password can't be saved as long as it has none.
    EXPECT_TRUE(service.savePublicLink(link).matchingError("NO_PASSWORD"));
    ASSERT_TRUE(service.savePublicLink(link, "secret").isOk());
    // Saving without a password keeps the former one, as the check with "secret" shows.
    ASSERT_TRUE(service.savePublicLink(link).isOk());
    HString version;
    // Passwords differ by upper and lower case.
    EXPECT_FALSE(service.opensPublicLink(link.id, "Secret", version));
    EXPECT_TRUE(service.opensPublicLink(link.id, "secret", version));
    EXPECT_EQ(version, link.versionId);
    // One millisecond in the past is enough: the right password no longer helps.
    link.expires = Store::now() - 1;
    ASSERT_TRUE(service.savePublicLink(link).isOk());
    EXPECT_FALSE(service.opensPublicLink(link.id, "secret", version));
}

TEST_F(LocalServiceTest, ChangesFailWholeOnATroubledDisk) {
    const auto kept = add("kept", "kept");
    // The two troubles must be told apart, since the user can make room on a full disk but not on
    // one that is read-only.
    for (const auto& [state, code] : {std::pair(L"full", "DISK_FULL"), std::pair(L"read-only", "FILE")}) {
        Tests::run(std::wstring(L"Store.Disk ") + state);
        EXPECT_TRUE(service.renameItem(kept.itemId, "other").matchingError(code));
        EXPECT_EQ(service.item(kept.itemId)->name, "kept");
    }
    // The simulated disk isn't part of the test's folder and would trouble later tests if it
    // stayed as it is.
    Tests::run(L"Store.Disk good");
    EXPECT_TRUE(service.renameItem(kept.itemId, "other").isOk());
}

TEST_F(LocalServiceTest, AFolderThatIsAwayIsAnErrorAndNoEmptyList) {
    const auto elsewhere = Tests::newFolder() / "service";
    // The folder is renamed while the service is open, as when a drive is taken away. An empty
    // tree would look as if the data were lost.
    std::filesystem::rename(folder, elsewhere);
    EXPECT_NE(TextCommandMgr::get()->executeCommand(L"Store.Tree").code, 0);
    std::filesystem::rename(elsewhere, folder);
    EXPECT_EQ(TextCommandMgr::get()->executeCommand(L"Store.Tree").code, 0);
}

TEST_F(LocalServiceTest, AFullDiskLosesNothing) {
    const auto kept = add("kept", "kept");
    const auto large = fileWith(std::string(3'000'000, 'x'));
    // The content of 3,000,000 bytes doesn't fit into the 1,000,000 that are left. The object is
    // optional so that its effect can be ended before the checks.
    std::optional<Tests::FullDisk> disk(1'000'000);
    Store::NewVersion version;
    version.itemId = kept.itemId;
    version.file = large;
    Store::Version created;
    const Status status = service.addVersion(version, created);
    disk.reset();

    EXPECT_TRUE(status.matchingError("DISK_FULL")) << ToHString(status.toString());
    EXPECT_EQ(service.versions(kept.itemId).size(), 1u);
    // The same request is repeated with room on the disk. It becomes number 2, so the failed
    // attempt has used up no number.
    ASSERT_TRUE(service.addVersion(version, created).isOk());
    EXPECT_EQ(created.number, 2);
}

/// Replaces, deletes or empties the database while it is closed. The backup `older` has only the first of two
/// versions.
TEST_F(LocalServiceTest, NoDatabaseCostsAContentThatABackupKnows) {
    namespace fs = std::filesystem;
    // The service is closed before each copy below, so that the one file holds the whole database.
    const fs::path database = folder / "service.db", backups = Tests::newFolder();
    const auto replaceBy = [&](const char* backup) {
        fs::copy_file(backups / backup, database, fs::copy_options::overwrite_existing);
    };
    const Store::Version first = add("Hinge", "first");
    service.close();
    fs::copy_file(database, backups / "older");
    ASSERT_TRUE(service.open(folder).isOk());
    const Store::Version second = add("Hinge", "second", first.itemId);
    service.close();
    fs::copy_file(database, backups / "newest");
    // Opening the folder of the backups creates a service.db there. It belongs to another store
    // and serves as somebody else's database below.
    ASSERT_TRUE(service.open(backups).isOk());
    service.close();

    const std::pair<const char*, std::function<void()>> mishaps[] = {
        {"older", [&] { replaceBy("older"); }},
        {"missing", [&] { fs::remove(database); }},
        {"empty", [&] { fs::resize_file(database, 0); }},
        {"somebody else's", [&] { replaceBy("service.db"); }},
    };
    for (const auto& [name, happen] : mishaps) {
        SCOPED_TRACE(name);
        happen();
        // The database no longer knows at least one version, and the first opening has to say so.
        // The second opening finds the same folder and stays silent.
        const Status told = service.open(folder);
        EXPECT_TRUE(told.isWarning());
        EXPECT_THAT(ToHString(told.toString()), testing::HasSubstr("backup of service.db"));
        EXPECT_TRUE(service.open(folder).codes().empty()) << "the user must not get the same warning twice";
        service.close();
        // Puts the full database back. The contents must still be readable, so the openings in
        // between may not have deleted files that their database didn't know.
        replaceBy("newest");
        const Status restored = service.open(folder);
        ASSERT_TRUE(restored.isOk());
        EXPECT_THAT(ToHString(restored.toString()), testing::Not(testing::HasSubstr("backup of service.db")));
        EXPECT_EQ(read(service.content(first.id)), "first");
        EXPECT_EQ(read(service.content(second.id)), "second");
        service.close();
    }
}

TEST_F(LocalServiceTest, MissingContentsAreToldOnceAndCanBePutBack) {
    const Store::Version version = add("Hinge", "design");
    service.close();
    const auto contents = folder / "contents", elsewhere = folder / "elsewhere";
    std::filesystem::rename(contents, elsewhere);
    EXPECT_THAT(ToHString(service.open(folder).toString()),
                testing::HasSubstr("from a backup into " + folder.string()));
    // The contents are still away, but the user has been told.
    EXPECT_TRUE(service.open(folder).codes().empty());
    service.close();
    // The service may have made a new folder for contents meanwhile, and a rename onto a folder
    // that isn't empty would fail.
    std::filesystem::remove_all(contents);
    std::filesystem::rename(elsewhere, contents);
    EXPECT_TRUE(service.open(folder).codes().empty());
    EXPECT_EQ(read(service.content(version.id)), "design");
}

TEST_F(LocalServiceTest, WhatIsPutAsideCanBeOpenedAsWhatItIs) {
    Store::ContentStore contents(Tests::newFolder() / "contents");
    // The first two have a document type and are saved as designs; .zip has none and is written as
    // a plain package in the other branch.
    for (const HString extension : {".v3d", ".v2d", ".zip"}) {
        SCOPED_TRACE(extension);
        // The file has no extension, so the kind can only be found from the content.
        const auto file = Tests::newFolder() / "file";
        Status status;
        if (const DocumentType* const type = DocumentMgr::get()->documentType(extension)) {
            const auto design =
                DesignFile::makeNew(type, AssetTypeMgr::get()->assetType(type->defaultAssetType()));
            status =
                DesignFile::save(*DesignFile::pack(*design, ToIString(file)), status) ? Status() : status;
        } else {
            const auto package = ZipPackage::create(file);
            package->getRoot()->addPart("manifest.json", "{}");
            package->save(status);
        }
        ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
        HString name;
        ASSERT_TRUE(contents.add(file, false, name).isOk());
        contents.putAside(contents.path(name));
        const std::filesystem::directory_iterator aside(contents.asideFolder());
        // The store is new and one content was put aside, so the first entry is that content.
        EXPECT_EQ(aside->path().extension(), extension);
        EXPECT_TRUE(contents.gather({name}));
    }
}

TEST_F(LocalServiceTest, ItsOwnDatabaseHasLeftoversDeletedWithoutAWord) {
    const Store::Version version = add("Hinge", "design");
    ASSERT_TRUE(service.setThumbnail(version.id, fileWith("old picture")).isOk());
    // Keeps the path of the first picture, because the service returns the new one after the
    // replacement.
    const auto replaced = service.thumbnail(version.id);
    ASSERT_TRUE(service.setThumbnail(version.id, fileWith("new picture")).isOk());
    EXPECT_TRUE(service.open(folder).codes().empty());
    EXPECT_FALSE(exists(replaced));
    // The old picture is a leftover that this database itself has replaced. It is deleted, and not
    // kept like a content that the database doesn't know.
    EXPECT_FALSE(exists(folder / "put aside"));
}

/// A power cut can take back the last seal beside the stored files, but not the database's.
TEST_F(LocalServiceTest, APowerCutAfterASaveNeedsNoWarning) {
    // Finds the seal file among the contents; the path is empty if there is none.
    const auto seal = [this] {
        for (const auto& file : std::filesystem::directory_iterator(folder / "contents"))
            if (file.path().extension() == ".seal")
                return file.path();
        return std::filesystem::path();
    };
    const Store::Version version = add("Hinge", "design");
    for (const char* picture : {"first", "second", "third"}) {
        SCOPED_TRACE(picture);
        ASSERT_TRUE(
            service.setThumbnail(version.id, fileWith("replaced by the " + std::string(picture))).isOk());
        // Remembers the name of the seal between two changes.
        const auto former = seal();
        ASSERT_TRUE(service.setThumbnail(version.id, fileWith(picture)).isOk());
        service.close();
        // Gives the newest seal its former name, which is the state after a power cut that has
        // undone the last change of the seal. The database already has the later one, and opening
        // must accept the difference.
        std::filesystem::rename(seal(), former);
        EXPECT_TRUE(service.open(folder).codes().empty());
        EXPECT_FALSE(exists(folder / "put aside"));
    }
}

/// While this object exists, only `room` bytes can be written to newly opened databases. Their logs don't
/// count.
class SmallDisk {
public:
    // Registers a copy of the default file layer of SQLite as the new default. The functions are
    // called through plain C pointers and can't capture anything, so what they need is static.
    SmallDisk() {
        // SQLite keeps the pointer to this object after the registration, so it has to outlive the
        // SmallDisk.
        static sqlite3_vfs small = *disk;
        small.zName = "small";
        small.xOpen = [](sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* opened) {
            const int code = disk->xOpen(disk, name, file, flags, opened);
            // pMethods is null if the file couldn't be opened. The flag leaves out the logs.
            if (file->pMethods && flags & SQLITE_OPEN_MAIN_DB) {
                static const sqlite3_io_methods full = *file->pMethods;
                static sqlite3_io_methods limited = full;
                limited.xWrite = [](sqlite3_file* written, const void* bytes, int size, sqlite3_int64 at) {
                    // A refused write is subtracted as well, so the room stays below zero until it
                    // is set again. With 5,000 bytes, a page of 4,096 leaves 904; the next one
                    // gives -3,192 and SQLITE_FULL.
                    return (room -= size) < 0 ? SQLITE_FULL : full.xWrite(written, bytes, size, at);
                };
                file->pMethods = &limited;
            }
            return code;
        };
        sqlite3_vfs_register(&small, 1);
    }
    // Makes the original layer the default again for databases that are opened later. Those opened
    // before keep the limit, so close them first.
    ~SmallDisk() { sqlite3_vfs_register(disk, 1); }

    // Is found at the start of the program, before a SmallDisk can become the default; otherwise
    // the copy would call itself.
    static inline sqlite3_vfs* const disk = sqlite3_vfs_find(nullptr);
    static inline std::int64_t room = 0;
};

TEST_F(LocalServiceTest, AFirstStartOnAFullDiskIsRepeatedWhenThereIsRoom) {
    const SmallDisk disk;
    constexpr std::int64_t plenty = 1 << 30;
    disk.room = plenty;
    // The first opening has room enough and serves to measure how much is written.
    ASSERT_TRUE(service.open(Tests::newFolder()).isOk());
    service.close();
    const std::int64_t needed = plenty - disk.room;
    for (int part = 1; part < 10; ++part) {
        SCOPED_TRACE(part);
        const auto fresh = Tests::newFolder();
        // Gives from 10 to 90 percent of what is needed. If 400,000 bytes are needed, part 3 gets
        // 120,000, so the disk becomes full at different steps of the start.
        disk.room = needed * part / 10;
        const Status full = service.open(fresh);
        // Opening may also succeed with less room, because the measured amount includes whatever
        // close() writes.
        EXPECT_TRUE(full.isOk() || full.matchingError("DISK_FULL")) << ToHString(full.toString());
        service.close();
        disk.room = plenty;
        // The same folder is opened again, so a half-finished first start must not stand in the
        // way of the second.
        const Status later = service.open(fresh);
        ASSERT_TRUE(later.isOk()) << ToHString(later.toString());
        EXPECT_FALSE(service.localUserId().empty());
        service.close();
    }
}

TEST_F(LocalServiceTest, NothingIsKeptOfAChangeThatTheDatabaseHasEnded) {
    const auto bracket = add("Bracket", "one");
    // RAISE(ROLLBACK) ends the whole transaction and not only the statement, so the service loses
    // its transaction in the middle of the change.
    Store::Database(folder / "service.db", false)
        .script("CREATE TRIGGER trouble BEFORE INSERT ON recents BEGIN SELECT RAISE(ROLLBACK, 'disk'); END");
    const Status status = service.atomically([&] {
        EXPECT_TRUE(service.renameItem(bracket.itemId, "Before").isOk());
        EXPECT_TRUE(service.addRecent(bracket.itemId).isError());
        // Without a transaction, this change would be kept on its own while the one before is
        // lost. It has to be refused.
        EXPECT_TRUE(service.renameItem(bracket.itemId, "After").isError());
        // The work reports success, yet the result of atomically() has to be an error, because
        // nothing of it was stored.
        return Status();
    });
    EXPECT_TRUE(status.isError());
    EXPECT_EQ(service.item(bracket.itemId)->name, "Bracket");
    // The service must not stay in the failed change: the next one works as usual.
    EXPECT_TRUE(service.renameItem(bracket.itemId, "Later").isOk());
}

TEST_F(LocalServiceTest, KeepsTheLastKnownStateOverARestartUntilTheProgramIsOnline) {
    const auto bracket = add("Bracket", "one");
    // The data of the last known state is used only while this object exists. The same call
    // without it would give the present name.
    const auto knownName = [&] {
        const LastKnownData whileOffline;
        return service.item(bracket.itemId).value().name;
    };
    // From here on the present state is remembered, so the following renaming is a change that the
    // user hasn't seen yet.
    service.keepLastKnown(true);
    ASSERT_TRUE(service.renameItem(bracket.itemId, "Changed by others").isOk());
    service.close();
    ASSERT_TRUE(service.open(folder).isOk());
    // The state was remembered before the restart. Asking for it again must not replace it by the
    // present one.
    service.keepLastKnown(true);
    EXPECT_EQ(knownName(), "Bracket");
    // Ends the remembering, so the new name becomes visible. The next call then starts from this
    // state and no longer from "Bracket".
    service.keepLastKnown(false);
    EXPECT_EQ(knownName(), "Changed by others");
    service.keepLastKnown(true);
    EXPECT_EQ(knownName(), "Changed by others");
}

TEST_F(LocalServiceTest, VersionsStayInTheirOrderWhenTheClockIsSetBackBetweenTwoSessions) {
    const auto bracket = add("Bracket", "one");
    service.close();
    // An hour in milliseconds. The stored times lie that far in the future afterwards, as if the
    // clock had been set back between the sessions.
    constexpr int hour = 3'600'000;
    Store::Database(folder / "service.db", false)
        .script(("UPDATE versions SET created = created + " + std::to_string(hour) +
                 "; UPDATE projects SET modified = modified + " + std::to_string(hour))
                    .c_str());
    ASSERT_TRUE(service.open(folder).isOk());
    const auto before = service.version(bracket.id)->created;
    // By the clock the new version would be about an hour older than the first, so its time has to
    // be derived from the stored ones, too.
    EXPECT_GT(add("Bracket", "two", bracket.itemId).created, before);
}

TEST_F(LocalServiceTest, AChangeThatRunsWhileTheServiceClosesIsCompleted) {
    const auto first = add("Hinge", "first");
    service.close();
    const auto database = folder / "service.db", backup = Tests::newFolder() / "service.db";
    // This copy knows only the first version and is used at the end of the test.
    std::filesystem::copy_file(database, backup);
    ASSERT_TRUE(service.open(folder).isOk());

    Store::Version second;
    std::promise<void> began;
    // The future has to be kept in a variable: its destructor waits for the thread, so a temporary
    // would block here before close() is called.
    [[maybe_unused]] const auto change = std::async(std::launch::async, [&] {
        return service.atomically([&] {
            began.set_value();
            // Waits inside the change until closing has begun. The version is therefore added
            // while the service is already closing, and it must still be saved.
            while (service.isOpen())
                std::this_thread::yield();
            second = add("Hinge", "%PDF-1.4 second", first.itemId);
            return Status();
        });
    });
    began.get_future().wait();
    auto closing = std::async(std::launch::async, [&] { service.close(); });
    // A deadlock would hang the whole run, so the wait has a limit. Returning isn't enough then,
    // because the destructors of the futures would wait for the same threads; hence the abort.
    if (closing.wait_for(std::chrono::minutes(1)) != std::future_status::ready) {
        ADD_FAILURE() << "closing the service and the running change wait for each other";
        std::abort();
    }
    ASSERT_TRUE(service.open(folder).isOk());
    const auto content = service.content(second.id);
    EXPECT_EQ(read(content), "%PDF-1.4 second");
    service.close();

    // The backup doesn't know the second version, but the content of that version must still be kept, and
    // open with a click.
    std::filesystem::copy_file(backup, database, std::filesystem::copy_options::overwrite_existing);
    EXPECT_TRUE(service.open(folder).isWarning());
    // The extension comes from the beginning of the content, "%PDF-", since the store's own file
    // name is kept in front of it.
    EXPECT_EQ(read(folder / "put aside" / (content.filename().string() + ".pdf")), "%PDF-1.4 second");
}

TEST_F(LocalServiceTest, ADesignStaysInUseWhileNewVersionsOfItsAssemblyArrive) {
    const HString part = add("Pin", "pin").itemId;
    Store::NewVersion assembly{.folderId = project.rootFolderId,
                               .name = "Holder",
                               .extension = "v3d",
                               .file = fileWith("holder"),
                               .references = {{{}, part, 1, "XREF", "Pin"}}};
    const auto save = [&] {
        Store::Version created;
        EXPECT_TRUE(service.addVersion(assembly, created).isOk());
        // The first save creates the assembly. The later ones have its id and add versions to it,
        // so the part is used by one item throughout.
        assembly.itemId = created.itemId;
    };
    save();
    std::atomic<bool> ends = false;
    // Counts the looks at which the part is not used by exactly one assembly. If the old reference
    // were removed visibly before the new one is there, a look in between would find none.
    auto watching = std::async(std::launch::async, [&] {
        int missing = 0;
        while (!ends)
            missing += service.usedBy(part).size() != 1;
        return missing;
    });
    // Many saves give the other thread many chances to look in between.
    for (int i = 0; i < 300; ++i)
        save();
    ends = true;
    EXPECT_EQ(watching.get(), 0);
}

TEST_F(LocalServiceTest, ADatabaseThatIsDeletedInUseLosesNothing) {
    const auto first = add("Hinge", "first");
    const auto database = folder / "service.db";
    // In the first round a version is added after the file was deleted, in the second the folder
    // is just opened again. Both rounds end with the 2 versions, and without a message.
    for (const bool isOpen : {true, false}) {
        std::filesystem::remove(database);
        if (isOpen)
            add("Hinge", "second", first.itemId);
        EXPECT_EQ(service.versions(first.itemId).size(), 2u);
        EXPECT_TRUE(service.open(folder).codes().empty());
        EXPECT_EQ(service.versions(first.itemId).size(), 2u);
    }
}

TEST_F(LocalServiceTest, NoChangeGoesToADatabaseThatWasEmptiedOrReplaced) {
    namespace fs = std::filesystem;
    const auto first = add("Hinge", "first");
    const auto database = folder / "service.db", backup = Tests::newFolder() / "service.db";
    service.close();
    fs::copy_file(database, backup);
    // One mishap keeps the file and empties it; the other puts another file with the old data in
    // its place, which a check of the content alone wouldn't notice.
    const std::pair<const char*, std::function<void()>> mishaps[] = {
        {"emptied", [&] { fs::resize_file(database, 0); }},
        {"replaced", [&] { fs::rename(fs::path(backup) += "2", database); }},
    };
    for (const auto& [name, happen] : mishaps) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(service.open(folder).isOk());
        // Makes a new copy for each round, because the rename uses it up.
        fs::copy_file(backup, fs::path(backup) += "2", fs::copy_options::overwrite_existing);
        // A notice from an earlier round would end the wait below at once.
        NotificationStore::get()->deleteNotification(L"DatabaseDamaged");
        happen();
        const Status status = service.renameItem(first.itemId, "Other");
        // The change is refused before it reaches the wrong file, and the message tells what to
        // do.
        EXPECT_TRUE(status.matchingError("DATABASE_DAMAGED"));
        EXPECT_THAT(ToHString(status.toString()), testing::HasSubstr("put a backup of service.db into"));
        // The notice may arrive later than the status, so it is waited for.
        Tests::waitUntil([] {
            return std::ranges::any_of(NotificationStore::get()->getNotifications(),
                                       [](const auto& notice) { return notice.id == L"DatabaseDamaged"; });
        });
        service.close();
        fs::copy_file(backup, database, fs::copy_options::overwrite_existing);
        ASSERT_TRUE(service.open(folder).isOk());
        EXPECT_EQ(service.item(first.itemId)->name, "Hinge");
        EXPECT_EQ(read(service.content(first.id)), "first");
        service.close();
    }
}

TEST_F(LocalServiceTest, RandomDamageToItsFilesLosesNoContent) {
    namespace fs = std::filesystem;
    const Store::Version first = add("Hinge", "first");
    // Opens the folder again between the two versions. The first is then in service.db, while the
    // second stays in the log.
    ASSERT_TRUE(service.open(folder).isOk());
    const Store::Version second = add("Hinge", "second", first.itemId);
    // Copies the files without closing the database, as after a kill. The second version is only in the log.
    std::vector<std::pair<fs::path, std::string>> files;
    for (const char* name : {"service.db", "service.db-wal"})
        files.emplace_back(folder / name, read(folder / name));
    const auto restore = [&] {
        service.close();
        // The -shm file is the index of the log and doesn't match files that were put back. SQLite
        // builds it anew.
        fs::remove(folder / "service.db-shm");
        for (const auto& [file, content] : files)
            std::ofstream(file) << content;
    };
    for (int seed = 0; seed < 2 * Tests::damageRounds(15); ++seed) {
        SCOPED_TRACE(seed);
        restore();
        // Even seeds damage the database and odd ones the log, so each gets half of the rounds.
        const auto& [file, content] = files[seed % 2];
        std::ofstream(file) << Tests::damaged(content, seed);
        const Status status = service.open(folder);
        // Damage may cost the second version in the list, but not silently. If the folder opens,
        // can be read and passes the check without that version, the opening must have warned.
        if (status.isOk() && !service.tree().empty() && service.check().isOk() && !service.version(second.id))
            EXPECT_TRUE(status.isWarning()) << "a version was lost without a warning";
        restore();
        ASSERT_TRUE(service.open(folder).isOk());
        // With the undamaged files back, both contents must still be there, so no opening of a
        // damaged database may delete contents that it doesn't know.
        ASSERT_EQ(read(service.content(first.id)), "first");
        ASSERT_EQ(read(service.content(second.id)), "second");
    }
}

}  // namespace
