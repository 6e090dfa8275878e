/*
 * Saves a small design through the cloud file store, then damages, removes or replaces files
 * behind its back and checks that the saved work still opens, is offered as a recovery copy or is
 * named in a message. The fixture ties one document to one lineage, and the tests tell its states
 * apart by the note they saved. Most backup tests go the same way: save, wait for the uploads,
 * copy the service's folder, save more, put the older folder back and begin a new session.
 * Versions that the service then lacks have to turn up among the recovery copies. Tests that
 * damage files first let SharedFiles finish, so that damage to one file doesn't reach another
 * through a hard link.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/Damage.h"
#include "Tests/Support/SignedIn.h"

#include <fstream>

namespace {

namespace fs = std::filesystem;
using Ks::HString;
using Ks::CloudService::CloudFileStore;

/// A design with copies in several places: stored versions, the cache, the upload queue and recovery copies.
/// Each state has another note, which tells the copies apart.
class Copies : public testing::Test, protected Tests::SignedIn, private Ks::CloudFileStoreEventSite {
protected:
    // Creates the item in the store before the document, because the document needs the item's
    // path and lineage to be saved as a cloud file. This makes no version yet: the first save
    // becomes version 1, and the version numbers in the tests count on that.
    Copies() {
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        auto* const type = Ks::AssetSDK::assetType(Ks::veltraAssetType);
        cached = store->createItem(type->defaultDocType(), L"Bracket", ownFolder(), "", Ks::JSONNode(), {},
                                   status);
        lineage = store->fileByPath(cached)->lineageUrn;
        document = Ks::DocumentMgr::get()->create(type, status, L"Bracket");
        document->path(Ks::ToIString(cached));
        document->lineageId(Ks::ToIString(lineage));
        document->isCloud(true);
    }
    ~Copies() override {
        // The store outlives the test, so upload threads that a test has stopped must run again
        // for the next one. Recovery copies are deleted for the same reason, since
        // recoveryCopies() lists whatever is there and many tests expect an exact number.
        store->startUploadThreads();
        closeAll();
        for (const auto& copy : recoveryCopies())
            Ks::AutoSaveController::get()->deleteARecoveryFile(copy.autoSavedFile);
    }
    static void closeAll() {
        // Closing a document takes it out of the manager, so index 0 is the next one until none is
        // left. Afterwards `document` must not be used until open() has set it again.
        while (Ks::DocumentMgr::get()->documents() > 0)
            Ks::DocumentMgr::get()->document(0)->close();
    }

    // Returns when the document is saved, while its upload may still be waiting in the queue.
    // Tests that need the version in the service call waitForUploads() or backUp() next.
    void save(const HString& note) {
        change(note);
        ASSERT_TRUE(document->save(status)) << Ks::ToHString(status.toString());
    }
    // Changes the document in memory only, which is how tests make unsaved work. save() builds on
    // this, so that it has something new to write.
    void change(const HString& note) {
        document->setCustomFlag("note", note);
        document->markDirty(false);
    }
    // The queue can only run empty while uploads are possible. A test that has stopped the upload
    // threads must start them or begin a new session with putBack() before it waits here.
    void waitForUploads() {
        Tests::waitUntil([&] { return store->numQueuedFiles() == 0; });
    }
    /// Opens the design and returns its note; empty if it can't be opened.
    HString open() {
        // Closes the documents first, so that the note comes from the file that the store delivers
        // and not from a document that is still in memory.
        closeAll();
        auto downloaded = CloudFileStore::contentReady;
        const fs::path file = store->downloadLatest(lineage, downloaded);
        // Forgets the result of earlier steps, so that the status belongs to this opening alone.
        status = {};
        document = Ks::DocumentMgr::get()->open(Ks::ToIString(file), status);
        if (!document)
            return {};
        document->isCloud(true);
        return document->getCustomFlag("note");
    }
    static std::vector<Ks::AutoSavedFileInfo> recoveryCopies() {
        return Ks::AutoSaveController::get()->getAllRecoverFiles();
    }
    /// The notice about lost versions.
    static HString notice() {
        // Returns the first notice with this heading, or an empty string. Tests can therefore wait
        // for a notice to appear and also check that there is none.
        for (const Ks::NotificationInfo& each : Ks::NotificationStore::get()->getNotifications()) {
            if (each.heading == L"Older projects")
                return Ks::ToHString(each.message);
        }
        return {};
    }
    // Opens the copy with a status of its own and closes it again, so that neither the fixture's
    // `document` nor its `status` changes. A copy that can't be opened gives an empty note.
    static HString noteOf(const Ks::AutoSavedFileInfo& copy) {
        Ks::Status status;
        Ks::Document* const opened = Ks::DocumentMgr::get()->open(copy.autoSavedFile, status);
        const HString note = opened ? opened->getCustomFlag("note") : "";
        if (opened)
            opened->close();
        return note;
    }
    /// Changes the file in place. Hard links to it change too.
    static void overwrite(const fs::path& file, const HString& content) {
        // The stream truncates an existing file instead of putting a new one in its place, and
        // creates the file if there is none. The temporary stream is closed at the end of the
        // statement, so the content is on its way to the disk before the next step.
        std::ofstream(file, std::ios::binary) << content;
    }

    static fs::path serviceFolder() { return Ks::PathInfo::userDataDirectory() / "service"; }
    // Waits for the uploads so that the backup has every save made so far, and closes the service
    // so that its files don't change while they are copied. The service is open again on return,
    // and the documents stay open.
    fs::path backUp() {
        waitForUploads();
        service.close();
        const fs::path backup = Tests::newFolder() / "service";
        fs::copy(serviceFolder(), backup, fs::copy_options::recursive);
        EXPECT_TRUE(service.open().isOk());
        return backup;
    }
    // Unlike putBack() alone, this lets the queue run empty first. Saves made after the backup are
    // then no longer waiting, and the new session has to find them in the cache.
    void restore(const fs::path& backup) {
        waitForUploads();
        putBack(backup);
    }
    /// Replaces the data of the service by the backup, even if files still wait for their upload, and begins
    /// a new session. `meanwhile` is what other computers do before that.
    void putBack(const fs::path& backup, const std::function<void()>& meanwhile = {}) {
        // The order matters: documents and service let go of their files before the folder is
        // replaced, and `meanwhile` needs the service open with the restored data. authenticate()
        // comes last because it begins the session that compares the cache with the service.
        // Recovery copies can be read right after it, whereas tests wait for the notice.
        closeAll();
        service.close();
        fs::remove_all(serviceFolder());
        fs::copy(backup, serviceFolder(), fs::copy_options::recursive);
        EXPECT_TRUE(service.open().isOk());
        if (meanwhile)
            meanwhile();
        store->authenticate();
    }

    // Appends, so messages add up over a test until the test clears `told`.
    void errorMessage(Ks::CloudFileStoreErrorEvent& event) override { told += Ks::ToHString(event.message); }

    CloudFileStore* const store = CloudFileStore::get();
    Ks::Status status;
    // `lineage` identifies the design in the service across its versions and stays the same when a
    // backup is put back. `told` collects the store's error messages.
    HString lineage, told;
    // The design's working file in the cache. Later saves go to the same path, so it holds the
    // newest save while older ones survive elsewhere or not at all.
    fs::path cached;
    // Belongs to the document manager. open() replaces it, and it is null if the design couldn't
    // be opened.
    Ks::Document* document;
};

TEST_F(Copies, ThatAreOverwrittenLeaveTheStoredVersionAlone) {
    save("stored");
    waitForUploads();
    const fs::path stored = service.content(service.versions(lineage).front().id);
    const auto written = fs::last_write_time(stored);
    // After this, the cached file and the stored content must be two separate files. The write
    // time shows that separating them left the stored one untouched.
    Ks::SharedFiles::get()->finish();
    EXPECT_FALSE(fs::equivalent(cached, stored));
    EXPECT_EQ(fs::last_write_time(stored), written) << "an archive that reads the file would fail";
    overwrite(cached, "zeros");
    EXPECT_TRUE(service.check().isOk());
    // The cached file holds only "zeros" now, so the note can come back only if the store doesn't
    // rely on that file and fetches the stored version.
    EXPECT_EQ(open(), "stored");
}

TEST_F(Copies, OnTheirWayAreMendedOrReportedWhenTheyWereDamaged) {
    // Damages only the cached file, only the queued one, then both. The case with both must be
    // last: it is the one that fills `told`, which isn't cleared between the rounds, and the
    // others expect it to be empty.
    const struct { bool cache, queue; } cases[] = {{true, false}, {false, true}, {true, true}};
    save("before");
    waitForUploads();
    for (const auto& damaged : cases) {
        store->stopUploadThreads();
        save("waiting");
        Ks::SharedFiles::get()->finish();
        // The queue was empty before this save, so the first entry is the one just made.
        const fs::path waiting = store->getAllQueuedFiles().at(0).uploadPath;
        if (damaged.cache)
            overwrite(cached, "damaged");
        if (damaged.queue)
            overwrite(waiting, "damaged");
        closeAll();
        store->startUploadThreads();
        waitForUploads();
        // With one undamaged copy the upload can be mended from it. With both damaged nothing is
        // left to mend from, so the message must name the design and end with the path of a file
        // that keeps the damaged content.
        if (damaged.cache && damaged.queue) {
            Tests::waitUntil([&] { return !told.empty(); });
            EXPECT_THAT(told, testing::StartsWith("Bracket: "));
            EXPECT_EQ(Ks::FileUtil::readTextFile(told.substr(told.find('/'))), "damaged");
        }
        // In the last round the new save is lost, but the version of the round before has the same
        // note and is the newest good one.
        EXPECT_EQ(open(), "waiting") << "the newest undamaged version must open";
        EXPECT_EQ(told.empty(), !damaged.cache || !damaged.queue);
    }
    EXPECT_TRUE(service.check().isOk());
    // A reported loss must not block the design: a later save still uploads and opens.
    save("after");
    waitForUploads();
    EXPECT_EQ(open(), "after");
}

TEST_F(Copies, OnTheirWayAreSafeFromOtherProgramsAlsoAfterACrash) {
    auto* const offline = Ks::OfflineFileCache::get();
    // Keeps the save in the queue while the files are tampered with, without stopping the upload
    // threads.
    offline->offlineStatus(Ks::OfflineFileCache::offline);
    save("waiting");
    closeAll();
    Ks::SharedFiles::get()->finish();
    // A program that is killed right after the save leaves the two files linked.
    const fs::path waiting = store->getAllQueuedFiles().at(0).uploadPath;
    // Makes both names refer to one file again, so that at this point a write to the cached file
    // would also change what waits for its upload.
    fs::remove(waiting);
    fs::create_hard_link(cached, waiting);
    // The new session has to separate the linked files. Only then does the damage that follows
    // stay in the cache and leave the queued file to be uploaded.
    store->authenticate();
    Ks::SharedFiles::get()->finish();
    overwrite(cached, "damaged");
    offline->offlineStatus(Ks::OfflineFileCache::online);
    waitForUploads();
    EXPECT_EQ(open(), "waiting");
}

TEST_F(Copies, OnTheirWayWaitWhileTheDataFolderIsAway) {
    store->stopUploadThreads();
    save("waiting");
    const fs::path data = Ks::PathInfo::userDataDirectory().parent_path();
    // A sibling of the data folder, so that renaming stays within one parent folder and moves
    // everything at once.
    const fs::path elsewhere = fs::path(data) += " elsewhere";
    fs::rename(data, elsewhere);
    store->startUploadThreads();
    // Ends when an upload was tried and failed, or when the queue is empty, which would mean that
    // the save was dropped. Testing for empty first also guards the access to the first entry.
    Tests::waitUntil([&] {
        const auto queue = store->getAllQueuedFiles();
        return queue.empty() || queue[0].attempts > 0;
    });
    // Something may have created the data folder anew while it was away, and a folder can't be
    // renamed onto one that has content.
    fs::remove_all(data);
    fs::rename(elsewhere, data);
    store->startUploadThreads();
    waitForUploads();
    EXPECT_EQ(open(), "waiting");
    // The failed attempt must neither lose the save nor leave a second version of it.
    EXPECT_EQ(service.versions(lineage).size(), 1u);
    EXPECT_EQ(told, "");
}

TEST_F(Copies, ThatAreDamagedStayInTheQueueWhileThereIsNoOtherPlace) {
    store->stopUploadThreads();
    save("waiting");
    Ks::SharedFiles::get()->finish();
    const fs::path waiting = store->getAllQueuedFiles().at(0).uploadPath,
                   rescued = Ks::PathInfo::userDataDirectory() / "Rescued";
    overwrite(cached, "damaged");
    overwrite(waiting, "damaged");
    // A plain file now has the name of the folder for rescued files, so nothing can be put there.
    // The queued file is then the last place for the damaged content and must stay as it is.
    fs::remove_all(rescued);
    overwrite(rescued, "no folder");
    closeAll();
    store->startUploadThreads();
    Tests::waitUntil([&] { return !told.empty() || store->getAllQueuedFiles().at(0).attempts > 0; });
    EXPECT_EQ(Ks::FileUtil::readTextFile(waiting), "damaged");
    // With the name free again, the next attempt can move the content away, empty the queue and
    // tell the user where the file is.
    fs::remove(rescued);
    store->startUploadThreads();
    waitForUploads();
    Tests::waitUntil([&] { return !told.empty(); });
    EXPECT_EQ(Ks::FileUtil::readTextFile(told.substr(told.find('/'))), "damaged");
}

TEST_F(Copies, NewerThanARestoredBackupAreOfferedForRecovery) {
    save("one");
    const fs::path backup = backUp();
    save("two");
    save("three");
    // Serves twice: it makes sure that versions 2 and 3 have arrived, and it keeps them for the
    // second half of the test.
    const fs::path newest = backUp();
    restore(backup);
    EXPECT_EQ(open(), "one");
    EXPECT_FALSE(document->isDirty());
    Tests::waitUntil([] { return !notice().empty(); });
    // The backup ends at version 1. Version 3 is the working file in the cache and can be offered,
    // whereas "two" was overwritten there and can only be reported as missing.
    EXPECT_THAT(notice(), testing::HasSubstr("Bracket v3"));
    EXPECT_THAT(notice(), testing::HasSubstr("Earlier versions are missing"))
        << "the cache has only the newest one";
    const auto copies = recoveryCopies();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(copies[0].oriSourceFile, Ks::ToIString(cached));
    EXPECT_EQ(copies[0].versionUrn, Ks::Store::versionId(lineage, 1))
        << "the recovery copy must be based on a version that the project still has";
    EXPECT_EQ(noteOf(copies[0]), "three");
    // Putting the newer data back undoes the loss, so the copy and the notice must both go.
    restore(newest);
    EXPECT_EQ(open(), "three");
    EXPECT_TRUE(recoveryCopies().empty())
        << "the project has this version again, so no recovery copy is needed";
    EXPECT_EQ(notice(), "");
}

TEST_F(Copies, AreOfferedOnlyIfTheUserGoesOnWithOtherWork) {
    save("one");
    save("two");
    const fs::path backup = backUp();
    // Version 3 has the same note as version 2, the last one in the backup, so restoring loses no
    // work.
    save("two");
    restore(backup);
    EXPECT_TRUE(recoveryCopies().empty()) << "the last save has changed nothing";
    EXPECT_EQ(notice(), "");
    open();
    // This save equals version 1 of the backup but differs from its newest, version 2. It must be
    // offered, so a comparison with just any stored version would be wrong here.
    save("one");
    restore(backup);
    ASSERT_EQ(recoveryCopies().size(), 1u) << "the user had returned to his first state";
    EXPECT_EQ(noteOf(recoveryCopies()[0]), "one");
}

TEST_F(Copies, OfOneVersionAreOfferedOnce) {
    save("one");
    const fs::path backup = backUp();
    save("two");
    waitForUploads();
    // Puts version 2 beside the working file as well. Together with the recovery copy made below,
    // the same content then lies in three places, and only one copy may be offered.
    Ks::Status status;
    EXPECT_FALSE(
        Ks::EarlierVersions::apartFromWorkingCopy(cached, status, Ks::Store::versionId(lineage, 2)).empty());
    // Keeps a recovery copy of a version that is still in the cache, as if the program had been killed before
    // it removed the version from the cache.
    ASSERT_TRUE(
        Ks::keepForRecovery(cached, {.oriSourceFile = Ks::ToIString(cached), .lineageID = lineage}).isOk());
    restore(backup);
    EXPECT_EQ(recoveryCopies().size(), 1u);
    Tests::waitUntil([] { return !notice().empty(); });
    // The colon before the name and the full stop after it show that the list has this single
    // entry.
    EXPECT_THAT(notice(), testing::HasSubstr(": Bracket v2."));
}

TEST_F(Copies, OfEarlierVersionsGoWhenTheirProjectHasThemAgain) {
    save("one");
    const fs::path backup = backUp();
    save("two");
    save("three");
    const fs::path newest = backUp();
    auto downloaded = CloudFileStore::contentReady;
    // Brings version 2 into the cache beside the working file, which holds version 3. Both lost
    // versions can therefore be offered, and nothing is missing.
    EXPECT_FALSE(store->downloadVersion(Ks::Store::versionId(lineage, 2), downloaded).empty());
    restore(backup);
    EXPECT_EQ(recoveryCopies().size(), 2u);
    Tests::waitUntil([] { return !notice().empty(); });
    EXPECT_THAT(notice(), testing::Not(testing::HasSubstr("missing")));
    restore(newest);
    EXPECT_TRUE(recoveryCopies().empty());
}

TEST_F(Copies, KnowVersionsByTheirContentAndNotByTheirNumber) {
    save("one");
    const fs::path backup = backUp();
    // Three histories branch off from version 1, and each has a version 2 of its own: "two",
    // "another two" and "a third two". Only their content tells them apart.
    save("two");
    restore(backup);
    open();
    save("another two");
    waitForUploads();
    const fs::path other = backUp();
    restore(backup);
    open();
    save("a third two");
    // As a crash leaves it.
    ASSERT_TRUE(Ks::keepForRecovery(cached, {.oriSourceFile = Ks::ToIString(cached),
                                             .lineageID = lineage,
                                             .versionUrn = Ks::Store::versionId(lineage, 2)})
                    .isOk());
    // The copy claims to be version 2, and the project has a version 2, but with the content
    // "another two". A copy that is offered must therefore be based on version 1, the last one
    // that both histories share.
    restore(other);
    EXPECT_EQ(open(), "another two");
    for (const auto& copy : recoveryCopies())
        EXPECT_EQ(copy.versionUrn, Ks::Store::versionId(lineage, 1))
            << "saving it would replace another two, although that is older";
}

TEST_F(Copies, OfDesignsThatABackupLacksAreOfferedForRecovery) {
    // Taken before the first save, so the service in it doesn't know the design at all.
    const fs::path backup = backUp();
    save("new");
    restore(backup);
    const auto copies = recoveryCopies();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(copies[0].fileName, L"Bracket");
    EXPECT_EQ(noteOf(copies[0]), "new");
    EXPECT_FALSE(store->isCloudFile(cached));
}

TEST_F(Copies, OfADesignThatWasRecoveredElsewhereAreNotBasedOnWhatWasSavedThere) {
    const fs::path backup = backUp();
    save("one");
    save("two");
    waitForUploads();
    putBack(backup, [&] {
        // Adds a file with the same lineage to the restored service, as if the design had been
        // recovered and saved on another computer. The project then has a version 1 that has
        // nothing to do with the copies here.
        addFile({.itemId = lineage,
                 .folderId = ownProject().rootFolderId,
                 .name = "Bracket",
                 .extension = "v3d"});
    });
    const auto copies = recoveryCopies();
    ASSERT_EQ(copies.size(), 1u);
    // Number 0 stands before the first version, so the copy isn't taken for a successor of the
    // version 1 that was saved elsewhere.
    EXPECT_EQ(copies[0].versionUrn, Ks::LinkUtility::lineageURItoVersionURI(lineage, 0))
        << "saving it would replace that version without a question";
    // As for an earlier version, which becomes a design of its own.
    ASSERT_TRUE(Ks::keepForRecovery(Ks::toPath(copies[0].autoSavedFile),
                                    {.versionUrn = Ks::Store::versionId(lineage, 1), .isLostVersion = true})
                    .isOk());
    EXPECT_FALSE(Ks::CloudService::canRecoverNewest(lineage)) << "the project has newer work than the copies";
}

/// A backup that lacks the last version of a design, of which a later save waits for its upload.
struct LostBase {
    // Becomes part of the test's name, so it must be unique and may have only letters, digits and
    // underscores.
    const char* name;
    bool hasDesign;            // the backup has an earlier version
    bool isOvertaken;          // the user has saved the design on another computer since then
    bool isChanged;            // or else the waiting save was only made along with a changed component
    bool isRecovered = false;  // the waiting save stores a lost design again
};
class CopiesWaitingForTheirUpload : public Copies, public testing::WithParamInterface<LostBase> {};

TEST_P(CopiesWaitingForTheirUpload, GoOnAfterABackupWasRestoredAndTellWhatTheyReplace) {
    const auto& [name, hasDesign, isOvertaken, isChanged, isRecovered] = GetParam();
    // Builds the history in steps: "one" is in the backup, "two" arrives after it, and the last
    // save waits in the queue. Without "two", the waiting save directly follows the backup.
    if (hasDesign)
        save("one");
    const fs::path backup = backUp();
    if (!isRecovered)
        save("two");
    waitForUploads();
    // Stopped so that the next save is still waiting when the service is replaced. The new session
    // in putBack() lets the uploads go on.
    store->stopUploadThreads();
    if (isChanged)
        save("three");
    else
        ASSERT_TRUE(document->save(status));
    putBack(backup, [&] {
        if (isOvertaken)
            addFile({.itemId = lineage,
                     .folderId = ownProject().rootFolderId,
                     .name = "Bracket",
                     .extension = "v3d"});
    });
    waitForUploads();
    EXPECT_EQ(open(), isChanged ? "three" : "two");
    // One for the waiting save, one if the backup has the design and one if another computer has
    // saved it. If both apply, the last version is 1 + 1 + 1 = 3.
    EXPECT_EQ(service.item(lineage)->tipVersion, 1 + hasDesign + isOvertaken);
    const auto copies = recoveryCopies();
    // "two" is lost only if it was uploaded and the waiting save differs from it. A save made
    // along with a component still has the note "two", so it brings that state back itself.
    ASSERT_EQ(copies.size(), std::size_t(isChanged && !isRecovered));
    for (const auto& copy : copies) {
        EXPECT_EQ(noteOf(copy), "two") << "the version between the backup and the waiting save";
        EXPECT_NE(copy.lineageID, lineage) << "it is older than what the project gets";
    }
    // The notice's id contains the lineage, and exactly one is expected, so a repeated notice
    // fails too.
    const auto isTold = [&] {
        return std::ranges::count(Ks::NotificationStore::get()->getNotifications(),
                                  L"saveAsLatest" + Ks::ToIString(lineage), &Ks::NotificationInfo::id) == 1;
    };
    // Waits only where a notice must come. In the other cases the check below looks once.
    if (isOvertaken)
        Tests::waitUntil(isTold);
    EXPECT_EQ(isTold(), isOvertaken);
}

INSTANTIATE_TEST_SUITE_P(
    Backups, CopiesWaitingForTheirUpload,
    testing::Values(LostBase{"Older", true, false, true}, LostBase{"OlderAndOvertaken", true, true, true},
                    LostBase{"OlderAndOvertakenSavedAlong", true, true, false},
                    LostBase{"WithoutTheDesign", false, false, true},
                    LostBase{"WithoutTheDesignAndOvertaken", false, true, true},
                    LostBase{"WithoutTheDesignAndOvertakenSavedAlong", false, true, false},
                    LostBase{"WithoutTheDesignRecoveredTwice", false, true, true, true}),
    [](const auto& info) { return info.param.name; });

TEST_F(Copies, OfAVersionThatArrivedWhileTheNextSaveWaitedAreOfferedAfterABackup) {
    save("one");
    const fs::path backup = backUp();
    // Slow answers keep the upload of "two" under way, so that "three" is queued before it has
    // arrived.
    Tests::run(L"Store.Answers slow 2000 upload");
    save("two");
    save("three");
    // Waits until the first of them has arrived, and lets the other one stay in the queue.
    store->stopUploadThreads(std::chrono::seconds(30));
    Tests::run(L"Store.Answers good");
    // Makes sure that the test has the state it needs: "two" is in the service and "three" isn't.
    ASSERT_EQ(service.item(lineage)->tipVersion, 2);
    putBack(backup);
    waitForUploads();
    EXPECT_EQ(open(), "three");
    ASSERT_EQ(recoveryCopies().size(), 1u);
    // The working file already holds "three", so "two" must come from a copy that was kept apart
    // when the next save was made.
    EXPECT_EQ(noteOf(recoveryCopies()[0]), "two");
    EXPECT_FALSE(fs::exists(cached.parent_path() / "last.v")) << "nothing is waiting any more";
}

TEST_F(Copies, OfTheLastVersionAreOfferedBesideWhatAnInterruptedSaveHasWritten) {
    const fs::path backup = backUp(), written = Tests::newFolder() / "Bracket.v3d";
    save("interrupted");
    waitForUploads();
    // Sets the first state aside now, because the next save overwrites the cached file.
    fs::copy(cached, written);
    save("saved");
    waitForUploads();
    // A save that is interrupted before its upload is queued leaves the cache like this.
    Ks::CloudService::keepLastVersion(cached, cached);
    // fs::copy() fails if the target exists, so the file is removed first. This also leaves any
    // hard link to the old file unchanged.
    fs::remove(cached);
    fs::copy(written, cached);
    putBack(backup);
    std::set<HString> notes;
    for (const auto& copy : recoveryCopies())
        notes.insert(noteOf(copy));
    // The service has neither version any more. Both the file kept as the last version and the
    // differing working file must be offered, in whatever order.
    EXPECT_EQ(notes, (std::set<HString>{"interrupted", "saved"}));
    EXPECT_FALSE(fs::exists(cached));
}

TEST_F(Copies, OfAnEarlierProgramVersionAreNotTakenForLostOnes) {
    // Removes the entry for the content from the cache's record and begins a new session. The
    // program then can't use the record to tell whether the cached file is a lost version.
    const auto forgetContent = [&] {
        const fs::path record = cached.parent_path() / "item.json";
        const Ks::JSONNode json = Ks::readJSONFile(record);
        json.remove("content");
        ASSERT_TRUE(Ks::FileUtil::writeFile(record, json.stringify()).isOk());
        closeAll();
        store->authenticate();
    };
    save("stored");
    waitForUploads();
    forgetContent();
    EXPECT_EQ(open(), "stored");

    store->stopUploadThreads();
    // The upload is cancelled while the threads are stopped, so this save exists only in the
    // cache. It must still open from there and must not be moved to the recovery copies.
    save("cancelled");
    Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles().at(0).id));
    store->startUploadThreads();
    forgetContent();
    EXPECT_EQ(open(), "cancelled");
    EXPECT_TRUE(recoveryCopies().empty());
    EXPECT_EQ(told, "");
}

TEST_F(Copies, OfSamplesAreNotTakenForLostOnes) {
    // From here on the fixture works with a sample instead of its own design, and open() brings
    // the sample into the cache.
    lineage = "urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e06";
    open();
    // In the data of another computer, the same sample has a file of its own.
    const fs::path record = fs::path(store->fileById(lineage)->localPath).parent_path() / "item.json";
    const Ks::JSONNode json = Ks::readJSONFile(record);
    // The record now disagrees with the sample in the service, which for an ordinary design would
    // look like a lost version.
    json["content"] = "another";
    ASSERT_TRUE(Ks::FileUtil::writeFile(record, json.stringify()).isOk());
    closeAll();
    store->authenticate();
    EXPECT_TRUE(recoveryCopies().empty());
}

/// Puts the folder of the service, its database or its contents back in all ways, and compares what is on the
/// disk before and after the next start. The user has to be told of all files that he wouldn't find
/// otherwise.
TEST_F(Copies, AreAllKeptWhateverIsPutBackAndHow) {
    // Merges: files that only the target has stay there. This is what makes copying over differ
    // from replacing.
    const auto copyTo = [](const fs::path& from, const fs::path& to) {
        fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    };
    // Copies the folder while the service is open, so the copy may contain a write-ahead log that
    // closing would have cleared away.
    const auto crash = [&] {
        waitForUploads();
        Ks::SharedFiles::get()->finish();
        const fs::path state = Tests::newFolder() / "service";
        copyTo(serviceFolder(), state);
        return state;
    };
    // The four states follow each other: `older` ends at version 1, `crashedOlder` at 2, `newest`
    // at 3 and `crashedNewest` at 4. The counts in the table below come from this.
    save("one");
    const fs::path older = backUp();
    save("two");
    const fs::path crashedOlder = crash();
    backUp();  // ends the session, as a crash does
    save("three");
    const fs::path newest = backUp();
    save("four");
    const fs::path crashedNewest = crash(), another = Tests::newFolder() / "service";
    // While this folder exists, the service that is created in `another` gets a user of its own
    // and doesn't take over the present account.
    const fs::path somebody = Ks::PathInfo::uploadsDirectory() / "somebody";
    fs::create_directories(somebody);
    ASSERT_TRUE(service.open(another).isOk());
    fs::remove(somebody);
    service.close();

    // Collects hashes of contents instead of paths, so a file that was moved or renamed still
    // counts as kept. The working file in the cache counts only on request, because a new session
    // may replace it.
    const auto onDisk = [&](bool withCache) {
        std::set<HString> found;
        const auto add = [&](const fs::path& file) {
            HString hash;
            if (Ks::Store::hashFile(file, hash).isOk())
                found.insert(hash);
        };
        for (const char* folder : {"contents", "put aside"}) {
            // With an error code, a missing folder gives an empty range instead of an exception.
            // "put aside" needn't exist.
            std::error_code missing;
            for (const auto& file : fs::recursive_directory_iterator(serviceFolder() / folder, missing)) {
                if (file.is_regular_file() && file.path().stem().string().size() >= 64)
                    add(file);
            }
        }
        for (const auto& copy : recoveryCopies())
            add(Ks::toPath(copy.autoSavedFile));
        if (withCache && fs::exists(cached))
            add(cached);
        return found;
    };
    const auto filesAside = [] {
        std::error_code missing;
        return std::ranges::count_if(
            fs::directory_iterator(serviceFolder() / "put aside", missing), [](const auto& file) {
                const HString name = file.path().filename();
                if (name.ends_with(".v3d"))
                    EXPECT_THAT(name, testing::ContainsRegex("^[A-Z].* 20[0-9][0-9]-"))
                        << "the user must find his designs";
                // A database's log is not counted as a file of its own.
                return !name.ends_with(".db-wal");
            });
    };
    /// A folder, and how many versions of the design its list has.
    struct State {
        // Only refers to the paths above, which live until the end of the test.
        const fs::path& folder;
        std::size_t versions;
    };
    // Each backup is put over a state with a different history: an older one over a newer one, the
    // reverse, and one of another computer. 3 backups, 3 choices of what and 4 of how make 36
    // rounds.
    const struct {
        const char* name;
        State backup, closed, crashed;
    } backups[] = {{"older", {older, 1}, {newest, 3}, {crashedNewest, 4}},
                   {"newer", {newest, 3}, {older, 1}, {crashedOlder, 2}},
                   {"of another computer", {another, 0}, {newest, 3}, {crashedNewest, 4}}};
    auto* const auth = Ks::BaseAuth::globalInstance();
    for (const auto& [name, backup, closed, crashed] : backups) {
        for (const char* what : {"", "service.db", "contents"}) {
            for (const char* how :
                 {"replaced", "copied over", "copied over after a crash", "copied over while in use"}) {
                SCOPED_TRACE(HString(name) + ", " + what + ", " + how);
                // Every round sets up its present state anew, so that nothing the round before put
                // aside or repaired can hide a loss.
                closeAll();
                auth->logOut();
                service.close();
                fs::remove_all(serviceFolder());
                const State& present = how == HString("copied over after a crash") ? crashed : closed;
                copyTo(present.folder, serviceFolder());
                if (how == HString("replaced"))
                    fs::remove_all(serviceFolder() / what);
                // The service is running and has just written to its database when the files are
                // copied over it, and it closes only afterwards.
                if (how == HString("copied over while in use")) {
                    ASSERT_TRUE(service.open().isOk());
                    const Ks::LocalServiceActor user(service.localUserId());
                    ASSERT_TRUE(
                        service.renameProject(service.projects("my-team").at(0).id, "Renamed").isOk());
                }
                copyTo(backup.folder / what, serviceFolder() / what);
                service.close();
                // Taken before the service starts, which is when it may move or drop files. The
                // cached file counts here because it may be the only copy of its version.
                const auto before = onDisk(true);

                const Ks::Status told = service.open();
                ASSERT_TRUE(told.isOk()) << Ks::ToHString(told.toString());
                // The list of versions is in the database. If only the contents are put back, the
                // present list stays; otherwise the backup's list counts.
                const State& listed = what == HString("contents") ? present : backup;
                EXPECT_EQ(service.versions(lineage).size(), listed.versions);
                EXPECT_THAT(Ks::ToHString(service.check().toString()),
                            testing::Not(testing::HasSubstr("database")));
                const auto moved = filesAside();
                // The message must mention moved files exactly when there are some.
                EXPECT_EQ(Ks::ToHString(told.toString()).find(" were moved to ") != HString::npos, moved > 0)
                    << Ks::ToHString(told.toString());
                // Signing in begins the session that turns lost files of the cache into recovery
                // copies, so the comparison has to come after it.
                auth->login(false);
                EXPECT_TRUE(std::ranges::includes(onDisk(false), before)) << "the cache's copy doesn't last";
                EXPECT_TRUE(service.open().codes().empty()) << "the next start must not repeat the message";
                EXPECT_EQ(filesAside(), moved);
                EXPECT_TRUE(std::ranges::includes(onDisk(false), before));
            }
        }
    }
    // Leaves the service with its usual user and a consistent state, signed in, for the tests that
    // follow.
    closeAll();
    auth->logOut();
    putBack(newest);
    auth->login(false);
}

TEST_F(Copies, OfUnsavedWorkStayWithTheirPersonWhenTheProjectsOfAnotherComputerComeHere) {
    // Kept to give the user the former address back at the end, because the test changes the
    // stored user.
    const Ks::Store::User usual = *service.user(service.localUserId());
    const auto become = [&](const HString& email) {
        Ks::Store::User user = *service.user(service.localUserId());
        user.email = email;
        ASSERT_TRUE(service.saveUser(user).isOk());
        Ks::OptionMgr::get()->userFolderId(user.id);
    };
    const auto signInAs = [&](const HString& email) {
        // The address is changed before signing in again, so that the new session already begins
        // with it.
        become(email);
        Ks::BaseAuth::globalInstance()->logOut();
        Ks::BaseAuth::globalInstance()->login(false);
    };
    signInAs("ann@example.com");
    save("one");
    const fs::path own = backUp(), another = Tests::newFolder() / "service",
                   somebody = Ks::PathInfo::uploadsDirectory() / "somebody";
    // A save that could not be written leaves this beside the same version.
    Ks::CloudService::keepLastVersion(cached, cached);
    change("unsaved");
    auto* const controller = Ks::AutoSaveController::get();
    // Writes the unsaved state as if the program had crashed. While remoteTermination(true) holds,
    // closing the document leaves that copy in place; afterwards it is switched off again, so that
    // later documents close as usual.
    ASSERT_TRUE(controller->forceCrashRecoveryBackup(document));
    controller->remoteTermination(true);
    closeAll();
    controller->remoteTermination(false);

    auto* const auth = Ks::BaseAuth::globalInstance();
    auth->logOut();
    service.close();
    // Without this folder, the new projects would get the account of the former ones.
    fs::create_directories(somebody);
    ASSERT_TRUE(service.open(another).isOk());
    fs::remove(somebody);
    service.close();
    // Both persons see the same foreign projects. First comes somebody else, who may only learn
    // that ann's work exists, then ann herself, who must get it back.
    for (const HString email : {"bob@example.com", "ann@example.com"}) {
        Ks::NotificationStore::get()->clearNotifications();
        putBack(another, [&] { become(email); });
        signInAs(email);
        // One of the two rounds expects no such notice, and waiting for a notice can't show that.
        // The test therefore waits until no task is left that could still make one.
        Tests::waitUntil([] { return Ks::Application::get()->tasks()->empty(); });
        const auto notices = Ks::NotificationStore::get()->getNotifications();
        EXPECT_EQ(std::ranges::count_if(notices,
                                        [](const auto& notice) {
                                            return notice.message.find(L"work of ann@example.com") !=
                                                   Ks::IString::npos;
                                        }),
                  email == "bob@example.com")
            << "he may have used both addresses";
        const auto copies = recoveryCopies();
        EXPECT_EQ(std::ranges::any_of(copies, [](const auto& copy) { return noteOf(copy) == "unsaved"; }),
                  email == "ann@example.com")
            << email;
        EXPECT_EQ(copies.empty(), email == "bob@example.com") << "what she has saved isn't his either";
        // "one" lies in the cache twice, as the working file and as the kept last version, but may
        // be offered at most once.
        EXPECT_LE(std::ranges::count(copies, "one", noteOf), 1);
        closeAll();
        auth->logOut();
    }
    // The cache can be emptied while a save waits.
    const fs::path uploads = Ks::PathInfo::uploadsDirectory() / usual.id,
                   files = Ks::PathInfo::cloudCacheDirectory() / usual.id,
                   aside = Tests::newFolder() / "cloud";
    // Takes the cache away and leaves only a folder for a waiting save. The notice must then point
    // to the uploads folder, even without anything in the cache.
    fs::rename(files, aside);
    fs::create_directories(uploads / "save");
    putBack(another, [&] { become("bob@example.com"); });
    signInAs("bob@example.com");
    Tests::waitUntil([&] {
        return std::ranges::any_of(Ks::NotificationStore::get()->getNotifications(), [&](const auto& notice) {
            return notice.message.find(Ks::ToIString(uploads)) != Ks::IString::npos;
        });
    });
    auth->logOut();
    fs::remove(uploads / "save");
    fs::remove_all(files);
    fs::rename(aside, files);
    putBack(own);
    auth->login(false);
    Ks::OptionMgr::get()->userFolderId({});
    // Her own projects have "one" again, so only the unsaved state is left to offer.
    EXPECT_EQ(recoveryCopies().size(), 1u);
    EXPECT_TRUE(service.saveUser(usual).isOk());
}

TEST_F(Copies, RandomDamageEndsInTheDesignOrAMessageThatNamesIt) {
    auto* const backups = Ks::AutoSaveController::get();
    save("first");
    waitForUploads();
    for (int seed = 0; seed < Tests::damageRounds(20); ++seed) {
        SCOPED_TRACE(seed);
        // Each round judges only its own messages.
        told.clear();
        const HString note = "save " + std::to_string(seed);
        open();
        store->stopUploadThreads();
        save(note);
        change("not saved");
        ASSERT_TRUE(backups->forceCrashRecoveryBackup(document));
        // The path has to be asked for while the document is still open.
        const auto copy = backups->getAutoSavedFile(document);
        backups->remoteTermination(true);
        closeAll();
        backups->remoteTermination(false);
        Ks::SharedFiles::get()->finish();

        const fs::path files[] = {cached, store->getAllQueuedFiles().at(0).uploadPath, Ks::toPath(copy)};
        // Gives 1 to 7, used as a bit for each file, so at least one is damaged. Seed 0 gives 1,
        // the cached file alone; seed 2 gives 3, the cached and the queued file; seed 6 gives 7,
        // all three. Seven rounds go through every combination.
        const int chosen = 1 + seed % 7;
        for (int i = 0; i < 3; ++i) {
            if (chosen & (1 << i))
                overwrite(files[i], Tests::damaged(*Ks::FileUtil::readTextFile(files[i]), seed));
        }
        store->startUploadThreads();
        waitForUploads();
        // Either the new save opens, or the user is told which design it was. An older version
        // without a message would be a silent loss.
        if (open() != note) {
            Tests::waitUntil([&] { return !told.empty(); });
            EXPECT_THAT(told, testing::HasSubstr("Bracket"));
        }
        const auto left = recoveryCopies();
        ASSERT_EQ(left.size(), 1u);
        EXPECT_EQ(left[0].fileName, L"Bracket")
            << "the list must have the design's name, even if the copy can't be read";
        EXPECT_THAT(noteOf(left[0]), testing::AnyOf("not saved", ""));
        // The next round again expects exactly one copy.
        ASSERT_TRUE(backups->deleteARecoveryFile(copy));
    }
    EXPECT_TRUE(service.check().isOk());
}

TEST_F(Copies, RandomBackupsLoseNoSave) {
    // A fixed seed gives the same sequence in every run, so a failing round can be repeated.
    std::mt19937 random(1);
    std::vector<std::pair<HString, fs::path>> made;
    std::set<HString> saved;
    for (int round = 0; round < std::min(Tests::damageRounds(4), 100); ++round) {
        SCOPED_TRACE(round);
        // Makes one to three saves, counted down: round 2 with three saves has the notes "2.3",
        // "2.2" and "2.1". The round number keeps the notes unique.
        for (unsigned saves = 1 + random() % 3; saves > 0; --saves) {
            const HString note = std::to_string(round) + "." + std::to_string(saves);
            save(note);
            // The very first save gets a backup in any case, so `made` has an entry to choose from
            // below.
            if (made.empty() || random() % 3 == 0)
                made.emplace_back(note, backUp());
        }
        const HString last = document->getCustomFlag("note");
        const auto& [note, backup] = made[random() % made.size()];
        restore(backup);
        EXPECT_EQ(open(), note);
        const auto copies = recoveryCopies();
        // If the chosen backup ends with the last save, nothing is lost. Otherwise only the newest
        // save is still in the cache, so exactly one copy is offered, however many saves the
        // backup lacks.
        EXPECT_EQ(copies.size(), note == last ? 0u : 1u);
        for (const auto& copy : copies) {
            EXPECT_EQ(noteOf(copy), last);
            // Deleted so that the next round counts only its own copies.
            Ks::AutoSaveController::get()->deleteARecoveryFile(copy.autoSavedFile);
        }
    }
}

}  // namespace
