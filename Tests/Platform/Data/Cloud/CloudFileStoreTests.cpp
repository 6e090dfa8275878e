/*
 * Tests the store of cloud files from end to end against a local service that runs inside the test
 * program. The usual path is that a design is created as a local record, its file is written and
 * queued, upload threads send the queued copy, and the test then compares the versions that the
 * service holds. Most tests stop the threads, go offline or slow the service down to hold that
 * path at a chosen point, and then disturb it by a cancellation, a new session, a colleague's
 * change or a blocked folder. The fixture gathers the store's events, so tests wait for an event
 * or a state before they check results. The tests of FileCache use that class directly on a new
 * folder, without the fixture.
 */
#include "Platform/Data/Cloud/CloudFileStore.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CacheLimit.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/LocalCacheMonitor.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/Database.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/Damage.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"

#include <sys/stat.h>
#include <fstream>
#include <future>

namespace {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::CloudService::CloudFileStore;

/// A signed-in user with a folder in a project.
class CloudFiles : public testing::Test, protected Tests::SignedIn, protected Ks::CloudFileStoreEventSite {
protected:
    // The subscription makes the overrides below receive the store's events, so their results are
    // at hand in the member variables during a test.
    CloudFiles() {
        folder = ownFolder();
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
    }

    // Makes the record of a design but no content for it. The service learns of the design when a
    // first save is uploaded. A failure is reported without ending the test, so a caller gets
    // whatever path the store returned.
    std::filesystem::path create(const IString& name) {
        Ks::Status status;
        const auto path = store->createItem("VeltraDocType", name, folder, "", JSONNode(), {}, status);
        EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
        return path;
    }
    // Writes the working file first and queues it second, as the queue takes the content that the
    // file has at that moment. A failed assertion leaves just this helper, and the test goes on.
    void save(const std::filesystem::path& path, const HString& content) {
        ASSERT_TRUE(Ks::FileUtil::writeFile(path, content).isOk());
        const auto status = store->queueUpload(path);
        ASSERT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    }
    // Waits for an empty queue, which is more than idle threads: a save that was refused or is
    // locked out stays queued while isUploading() is already false. Tests with such saves must
    // wait for isUploading() instead, or this wait would not be met.
    void waitForUploads() {
        Tests::waitUntil([&] { return store->numQueuedFiles() == 0; });
    }
    /// The contents of all versions of a design, the oldest first.
    std::vector<HString> stored(const HString& lineage) {
        // The service lists the newest version first, so inserting at the front turns the order
        // round: versions 3, 2, 1 become the contents of 1, 2, 3.
        std::vector<HString> contents;
        for (const auto& version : service.versions(lineage))
            contents.insert(contents.begin(), *Ks::FileUtil::readTextFile(service.content(version.id)));
        return contents;
    }
    // Asks for the state of the upload within the event itself. Asked later, the answer would say
    // nothing about the order of the event and the end of the upload.
    void fileUploaded(Ks::CloudFileStoreEvent& event) override {
        EXPECT_TRUE(Ks::isUIThread());
        stillUploading = store->isLineageUploading(Ks::ToHString(event.getLineageUri()));
        uploaded.push_back(Ks::ToHString(event.versionUri));
    }

    // The name is read from the JSON text in the event, so a test sees what a listener to the
    // announcement would see.
    void fileUploadProgress(Ks::CloudFileStoreEvent& event) override {
        const JSONNode news(Ks::ToHString(event.JSONParams()));
        announced.push_back(news["itemJson"]["fileName"].asHString());
    }

    // Keeps the latest message and drops earlier ones. Tests wait until it is no longer empty or
    // contains the text they expect.
    void errorMessage(Ks::CloudFileStoreErrorEvent& event) override { error = Ks::ToHString(event.message); }

    CloudFileStore* store = CloudFileStore::get();
    Ks::OfflineFileCache* cache = Ks::OfflineFileCache::get();
    HString folder;
    std::vector<HString> uploaded, announced;
    HString error;
    // False is also the answer that the test hopes for, so the value means something only after an
    // entry in uploaded shows that the event has come.
    bool stillUploading = false;
};

/// Records the progress of uploads that the data panel would show.
struct ProgressBar : Ks::JavaScriptEventSite {
    // Progress counts from the moment of construction, so a test makes this object just before the
    // uploads that it wants to follow.
    ProgressBar() { Ks::JavaScriptEventSource::get()->subscribe(this); }
    void onSendJavaScriptEvent(Ks::JavaScriptEvent& event) override {
        if (event.commandName() == L"jobManager.progressBar")
            shown = event.arguments()["progress"].asDouble();
    }
    // Starts at 0 and reaches 1 when the uploads have come to their end, refused ones included.
    // Waiting for 1 therefore can't succeed before the uploads have reported something.
    double shown = 0;
};

TEST_F(CloudFiles, ANewDesignArrivesInItsFolderWithItsFirstVersion) {
    const auto path = create(L"Bracket");
    // Each design has a folder of its own directly in the cache: cache directory, then the
    // design's folder, then the file. Two steps up from the file thus lead to the cache directory.
    EXPECT_EQ(path.parent_path().parent_path(), store->cacheDirectory());
    const auto before = store->fileByPath(path);
    ASSERT_TRUE(before);
    EXPECT_FALSE(before->isReady());
    EXPECT_FALSE(service.item(before->lineageUrn))
        << "a design without content must not be visible in its project";

    save(path, "first");
    // Waits for the event and not for an empty queue, since the checks below read what the event
    // handler has recorded.
    Tests::waitUntil([&] { return !uploaded.empty(); });
    const auto after = store->fileByPath(path);
    // Comparing the whole vector also proves that the event came once and not repeatedly.
    EXPECT_EQ(uploaded, std::vector{after->versionUrn});
    EXPECT_FALSE(stillUploading) << "the event must be fired after the upload has ended";
    EXPECT_EQ(after->displayName(), L"Bracket v1");
    EXPECT_EQ(stored(after->lineageUrn), std::vector<HString>{"first"});
    const auto jobs = Ks::JobManager::Manager::get()->jobsOfType(Ks::JobManager::Job::cloudSave);
    ASSERT_EQ(jobs.size(), 1u);
    EXPECT_EQ(jobs[0]->status(), "complete");
}

// The order of the queue must not depend on the clock. The first save gets a time one hour ahead,
// so by time alone the order of arrival would be "two", "three", "one".
TEST_F(CloudFiles, WhatWasSavedOfflineArrivesAfterARestartInTheOrderOfSaving) {
    const auto path = create(L"Bracket");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    cache->offlineStatus(Ks::OfflineFileCache::offline);
    save(path, "one");
    // Changes the queued save as if the clock had been an hour fast.
    const auto first = store->getAllQueuedFiles().at(0);
    const auto folderOfFirst = first.uploadPath.parent_path();
    // The time counts milliseconds: 60 minutes of 60 seconds of 1000 milliseconds are 3,600,000.
    const std::int64_t late = first.queuedTime + 3'600'000;
    JSONNode record = Ks::readJSONFile(folderOfFirst / "entry.json");
    record["queuedTime"] = late;
    ASSERT_TRUE(Ks::FileUtil::writeFile(folderOfFirst / "entry.json", record.stringify()).isOk());
    // The name of the entry's folder carries the time as well, so it has to change together with
    // the record. A time of 1,700,003,600,000 gives the name "01700003600000-0001-a".
    std::filesystem::rename(folderOfFirst,
                            folderOfFirst.parent_path() / ("0" + std::to_string(late) + "-0001-a"));
    // Signing in again makes the store read the queue from the disk, so the later saves meet the
    // changed time of the first one.
    store->authenticate();
    save(path, "two");
    save(path, "three");
    // Changes the working file without queueing it. The third version must still be "three", which
    // holds only if the queue keeps its own copy of each save.
    ASSERT_TRUE(Ks::FileUtil::writeFile(path, "never saved to the project").isOk());
    EXPECT_FALSE(store->isUploading()) << "nothing is uploaded while offline";
    EXPECT_TRUE(store->isLineageQueued(lineage));

    ASSERT_TRUE(store->logOut());
    // Logging out takes the entries out of memory but leaves them on the disk, from where the next
    // sign-in brings back the three saves.
    EXPECT_EQ(store->numQueuedFiles(), 0);
    ASSERT_TRUE(store->authenticate());
    EXPECT_EQ(store->numQueuedFiles(), 3);
    cache->offlineStatus(Ks::OfflineFileCache::online);
    waitForUploads();
    EXPECT_EQ(stored(lineage), (std::vector<HString>{"one", "two", "three"}));
}

TEST_F(CloudFiles, AnUploadThatHasBegunWaitsWhenTheUserGoesOffline) {
    // Hides the fixture's member of the same name within this test. This one is a pointer.
    auto* const service = Ks::LocalService::get();
    // The delay is in milliseconds, so an upload would wait for a minute. That leaves ample time
    // to go offline while it is under way.
    service->answers("slow", 60'000, "upload");
    const auto path = create(L"Bracket");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    const auto upload = store->getRunningUploadJobs().at(0);
    // A job exists from the moment of queueing. Only the status "uploading" shows that the upload
    // has really begun, which is the case to be tested.
    Tests::waitUntil([&] { return upload->status() == "uploading"; });
    cache->offlineStatus(Ks::OfflineFileCache::offline);
    service->answers("good");
    Tests::waitUntil([&] { return !store->isUploading(); });
    Ks::CloudService::QueueItem waiting;
    // The queue is asked by the lineage of the design, converted to a path because that is the
    // type of the parameter. The entry is copied into waiting.
    ASSERT_TRUE(store->getQueueItemById(Ks::toPath(Ks::ToIString(lineage)), waiting));
    // An interruption by going offline doesn't count as a failed attempt, so the entry looks as if
    // it had not been tried.
    EXPECT_EQ(waiting.attempts, 0) << "a comment on the design would be refused";
    cache->offlineStatus(Ks::OfflineFileCache::online);
    waitForUploads();
    EXPECT_EQ(stored(lineage), std::vector<HString>{"one"});
}

// Being queued and being uploaded are separate states. The locked design has a save that can't go
// on, while the other design keeps an upload thread busy, and the answers for the two must not be
// mixed up.
TEST_F(CloudFiles, ALockedDesignIsNotBeingUploadedWhileAnotherOneIs) {
    auto* const service = Ks::LocalService::get();
    const auto locked = create(L"Locked"), other = create(L"Other");
    const HString lineage = store->fileByPath(locked)->lineageUrn;
    save(locked, "one");
    waitForUploads();
    ASSERT_TRUE(service->lock(lineage, true).isOk());
    save(locked, "two");
    // The save of the locked design remains in the queue, so the test waits until no upload runs.
    // Waiting for an empty queue would not end here.
    Tests::waitUntil([&] { return !store->isUploading(); });
    // Slowed down only after the attempt for the locked design is over, so that the upload that is
    // seen running below belongs to the other design.
    service->answers("slow", 60'000, "upload");
    save(other, "one");
    EXPECT_TRUE(store->isDocumentUploading(other));
    EXPECT_TRUE(store->isLineageQueued(lineage));
    EXPECT_FALSE(store->isDocumentUploading(locked));
    EXPECT_FALSE(store->isLineageUploading(lineage));
    service->answers("good");
}

// Covers a sign-in that fails because the folder of the uploads can't be made. The store must name
// that folder, refuse work with the same kind of error, and recover by itself as soon as the
// folder can be used.
TEST_F(CloudFiles, AFolderThatCannotBeMadeIsNamedAndTriedAgain) {
    const auto stored = create(L"Stored");
    const HString lineage = store->fileByPath(stored)->lineageUrn;
    save(stored, "first");
    waitForUploads();
    store->logOut();
    auto content = CloudFileStore::contentReady;
    // The join keeps this simple: content is captured by reference, and the thread has ended
    // before the next check reads the store.
    std::thread([&] { store->downloadLatest(lineage, content); }).join();
    EXPECT_EQ(store->cacheDirectory(), "") << "only the thread of the user interface may open the cache";
    // The other name lies in the same parent folder, so a plain rename moves the uploads away and
    // back without copying.
    const std::filesystem::path uploads = Ks::PathInfo::uploadsDirectory(),
                                aside = uploads.string() + ".aside";
    std::filesystem::rename(uploads, aside);
    // A plain file with the name of the folder makes it impossible to create or open the folder,
    // whatever rights the user has.
    ASSERT_TRUE(Ks::FileUtil::writeFile(uploads, "in the way").isOk());
    EXPECT_FALSE(store->authenticate());
    Tests::waitUntil([&] { return error.find(uploads.string()) != HString::npos; });
    Ks::Status status;
    EXPECT_TRUE(store->createItem("VeltraDocType", L"Bracket", folder, "", JSONNode(), {}, status).empty());
    EXPECT_TRUE(status.matchingError("FILE")) << Ks::ToHString(status.toString());
    EXPECT_TRUE(store->downloadLatest(lineage, content).empty());
    // An empty path alone doesn't tell the reason, so the store keeps it for a separate question
    // after the download has failed.
    EXPECT_TRUE(CloudFileStore::whyNotDownloaded().matchingError("FILE"));
    // The file must go first, because a folder can't be renamed onto a plain file.
    std::filesystem::remove(uploads);
    std::filesystem::rename(aside, uploads);
    // There is no new call to authenticate() before this. The request itself must make the store
    // try again to open its folders.
    EXPECT_EQ(store->downloadLatest(lineage, content), stored);
    save(create(L"Bracket"), "first");
    waitForUploads();
}

// The project is archived after two saves were queued, so the first is refused and the second must
// wait behind it. Sending the second alone would put the versions out of order.
TEST_F(CloudFiles, SavesBehindARefusedOneArriveWithIt) {
    const auto path = create(L"Bracket");
    const HString lineage = store->fileByPath(path)->lineageUrn, project = service.folder(folder)->projectId;
    ProgressBar bar;
    // Keeps both saves in the queue until the project is archived. Otherwise "one" could arrive
    // before the refusal is set up.
    store->stopUploadThreads();
    save(path, "one");
    save(path, "two");
    ASSERT_TRUE(service.archiveProject(project).isOk());
    store->authenticate();
    // Both conditions are needed. Before the uploads begin, isUploading() can already be false,
    // and the progress of 1 shows that the attempt has been made.
    Tests::waitUntil([&] { return !store->isUploading() && bar.shown == 1; });
    EXPECT_EQ(store->numQueuedFiles(), 2);

    ASSERT_TRUE(service.archiveProject(project, false).isOk());
    // Signing in again gives the refused saves another attempt, now that the project accepts them.
    store->authenticate();
    waitForUploads();
    EXPECT_EQ(stored(lineage), (std::vector<HString>{"one", "two"}));
}

TEST_F(CloudFiles, SavesOfADesignThatAColleagueHasReservedArriveAfterItsRelease) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::run(L"Store.Colleague reserve Lever");
    // Made after the first upload has arrived, since the progress of that one would otherwise
    // leave the value at 1 and end the wait below too early.
    ProgressBar bar;
    save(path, "two");
    save(path, "three");
    Tests::waitUntil([&] { return !store->isUploading() && bar.shown == 1; });
    EXPECT_EQ(store->numQueuedFiles(), 2);

    // Nothing signs in or restarts threads after this command. The release itself must set the
    // waiting saves going.
    Tests::run(L"Store.Colleague release Lever");
    waitForUploads();
    EXPECT_EQ(stored(lineage), (std::vector<HString>{"one", "two", "three"}));
}

// The listener holds up an upload for 300 milliseconds at the moment when the service reports a
// new version. If stopping returned without waiting, the listener would still be inside.
TEST_F(CloudFiles, WhoeverStopsTheUploadsCanWaitForTheOneThatRuns) {
    struct SlowListener : Ks::LocalServiceEventSite {
        // Without this, the listener would not be called on the thread that causes the change, and
        // its sleep would not hold up the upload.
        SlowListener() { listenOnAnyThread(); }
        void serviceChangedOnAnyThread(Ks::LocalServiceEvent& event) override {
            if (event.kind != Ks::LocalServiceEvent::version)
                return;
            isInside = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            isInside = false;
        }
        // Written on the thread of the upload and read by the test, so it has to be atomic.
        std::atomic<bool> isInside{false};
    } listener;
    Ks::LocalServiceEventSource::get()->subscribe(&listener);
    save(create(L"Bracket"), "one");
    Tests::waitUntil([&] { return listener.isInside.load(); });
    // The argument is the longest time to wait. A minute is far more than the 300 milliseconds of
    // the listener, so the running upload can complete.
    store->stopUploadThreads(std::chrono::minutes(1));
    EXPECT_FALSE(listener.isInside);
    // The upload was allowed to complete and not cut off, so its entry has left the queue as well.
    EXPECT_EQ(store->numQueuedFiles(), 0);
}

// Logs out from inside the service's event about the item, so the upload finishes when its session
// is already over. Its job must still end, and the next session must not send the save again.
TEST_F(CloudFiles, AnUploadThatEndsBetweenTwoSessionsEndsItsJob) {
    struct SignOut : Ks::LocalServiceEventSite {
        SignOut() { listenOnAnyThread(); }
        void serviceChangedOnAnyThread(Ks::LocalServiceEvent& event) override {
            if (event.kind == Ks::LocalServiceEvent::item)
                CloudFileStore::get()->logOut();
        }
    };
    const auto path = create(L"Bracket");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    {
        // Lives in a block of its own so that it is gone before the next sign-in, which it could
        // otherwise end at once.
        SignOut signOut;
        Ks::LocalServiceEventSource::get()->subscribe(&signOut);
        save(path, "one");
        // Fetched right after queueing and held by the test, so that its end can be seen even
        // though the session ends meanwhile.
        const auto job = Ks::JobManager::Manager::get()->jobsOfType(Ks::JobManager::Job::cloudSave).back();
        // The queue would be the wrong thing to wait for, because logging out alone brings its
        // count to 0.
        Tests::waitUntil([&] { return job->complete(); });
    }
    store->authenticate();
    EXPECT_EQ(store->numQueuedFiles(), 0);
    // Exactly one version shows that the save was neither lost at the end of the session nor sent
    // twice.
    EXPECT_EQ(stored(lineage), std::vector<HString>{"one"});
}

TEST_F(CloudFiles, ACancelledUploadNeverArrivesAndLeavesTheFile) {
    const auto path = create(L"Bracket");
    cache->offlineStatus(Ks::OfflineFileCache::offline);
    save(path, "one");
    // Despite the name of the call, it also returns jobs that wait because the store is offline.
    const auto jobs = store->getRunningUploadJobs();
    ASSERT_EQ(jobs.size(), 1u);
    // A job has the same id as its entry in the queue, which is how the tests find the job that
    // belongs to a save.
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    cache->offlineStatus(Ks::OfflineFileCache::online);
    EXPECT_EQ(store->numQueuedFiles(), 0);
    EXPECT_TRUE(std::filesystem::exists(path));
    // The design had no content in its project yet, so after the cancellation the service must not
    // know it at all.
    EXPECT_FALSE(service.item(store->fileByPath(path)->lineageUrn));
}

TEST_F(CloudFiles, AnUploadThatIsCancelledWhileItWaitsForTheServiceLeavesNoFile) {
    service.answers("slow", 700, "upload");
    save(create(L"Bracket"), "one");
    // Copies the entry while it is still in the queue. After the cancellation the path of its file
    // could no longer be asked for.
    const auto upload = store->getAllQueuedFiles().at(0);
    // The cancellation has to meet an upload that has begun. The delay of 700 milliseconds keeps
    // it in this state long enough to be seen.
    Tests::waitUntil([&] {
        return store->getAllQueuedFiles().at(0).state == Ks::CloudService::QueueItem::State::running;
    });
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(upload.id)));
    // The thread that waits for the service may still have the file in use. The check of the file
    // makes sense only after that thread has come to its end.
    store->stopUploadThreads(std::chrono::seconds(10));
    service.answers("good");
    EXPECT_FALSE(std::filesystem::exists(upload.uploadPath));
}

// A newer version from a colleague replaces the cached file. If the file holds a cancelled save
// that the project doesn't have, the store must first put it aside as a recovery copy.
TEST_F(CloudFiles, ChangesWhoseUploadWasCancelledAreKeptWhenANewerVersionTakesTheirPlace) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    // Lets a colleague add a version and then opens the design, which brings that version into the
    // cache. It has the content "one" in both calls, so the cancelled "two" must be gone from the
    // working file. Returns the recovery copies that exist afterwards.
    const auto openAfterColleague = [&] {
        Tests::run(L"Store.Colleague save Lever");
        auto status = CloudFileStore::contentReady;
        EXPECT_EQ(store->downloadLatest(lineage, status), path);
        EXPECT_EQ(Ks::FileUtil::readTextFile(path), "one");
        return Ks::AutoSaveController::get()->getAllRecoverFiles();
    };
    save(path, "one");
    waitForUploads();
    EXPECT_TRUE(openAfterColleague().empty()) << "the project has all changes, so no recovery copy is needed";

    cache->offlineStatus(Ks::OfflineFileCache::offline);
    save(path, "two");
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    cache->offlineStatus(Ks::OfflineFileCache::online);
    const auto kept = openAfterColleague();
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(Ks::FileUtil::readTextFile(Ks::toPath(kept[0].autoSavedFile)), "two");
    EXPECT_EQ(kept[0].oriSourceFile, Ks::ToIString(path));
    // The versions are 1 from the user, 2 from the first call of the colleague and 3 from the
    // second. The cancelled save was made on top of 2, so the recovery copy names 2.
    EXPECT_EQ(kept[0].versionUrn, Ks::Store::versionId(lineage, 2));
    // The notice has the path of the recovery copy as its id. Counting to exactly 1 shows that the
    // user is told and is not told twice.
    Tests::waitUntil([&] {
        return std::ranges::count(Ks::NotificationStore::get()->getNotifications(), kept[0].autoSavedFile,
                                  &Ks::NotificationInfo::id) == 1;
    });
}

// A cancellation takes a save out of the queue, so the cached file must hold its content before
// that. If the cache can't take it, the cancellation must fail and leave the queue as it is.
TEST_F(CloudFiles, ACancelledSaveSurvivesIfSomebodyHasDeletedTheCacheMeanwhile) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    store->stopUploadThreads();
    save(path, "two");
    // Looks up the first entry anew at every call, since the queue is read again at each sign-in
    // between the calls.
    const auto cancel = [&] {
        return Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id));
    };
    const auto cached = store->cacheDirectory();
    std::filesystem::remove_all(cached);
    ASSERT_TRUE(Ks::FileUtil::writeFile(cached, "in the way").isOk());
    EXPECT_FALSE(cancel()) << "the upload queue has the only copy";
    std::filesystem::remove(cached);

    store->logOut();
    // The sign-ins below let uploads run again. The slow service keeps the save from arriving
    // before it can be cancelled.
    Tests::run(L"Store.Answers slow 60000 upload");
    // Hides the fixture's folder in the project. This one is the folder of the design in the
    // cache.
    const auto folder = path.parent_path();
    ASSERT_TRUE(Ks::FileUtil::writeFile(folder, "in the way").isOk());
    // This time only the place of one design is blocked and not the whole cache, so the sign-in
    // succeeds although the file of that design can't be restored.
    EXPECT_TRUE(store->authenticate());
    EXPECT_FALSE(cancel()) << "the cache could not take the save at the sign-in";
    std::filesystem::remove(folder);
    // With the place free again, a new sign-in can bring the save from the queue back into the
    // cache, and then the cancellation is possible.
    store->logOut();
    EXPECT_TRUE(store->authenticate());

    EXPECT_TRUE(cancel());
    Tests::run(L"Store.Answers good");
    store->logOut();
    EXPECT_TRUE(store->authenticate());
    auto status = CloudFileStore::contentReady;
    // The project still has "one" as its latest version. Getting "two" proves that the cancelled
    // save counts as work to be kept, even over another session.
    EXPECT_EQ(Ks::FileUtil::readTextFile(store->downloadLatest(lineage, status)), "two");
    store->startUploadThreads();
}

// While a design is converted into another one, its status shows that it is in use. Cancelling the
// upload of the result must lead back from there to the status of the source.
TEST_F(CloudFiles, ADesignWhoseConversionWasCancelledIsNoLongerInUse) {
    const auto path = create(L"Lever"), converted = create(L"Configured lever");
    save(path, "standard");
    waitForUploads();
    const auto file = Ks::CloudBrowser::Browser::get()->getFileById(store->fileByPath(path)->lineageUrn);
    Ks::CloudBrowser::Browser::get()->setFileStatus(file->id(), Ks::CloudBrowser::File::deleting);
    // The upload has to stay in the queue, so that it is the cancellation and not a completed
    // upload that sets the status.
    store->stopUploadThreads();
    ASSERT_TRUE(Ks::FileUtil::writeFile(converted, "configured").isOk());
    auto record = *store->fileByPath(converted);
    // Links the new design to its source. The change is made to a copy of the record, so it has no
    // effect until update() stores it, and that comes before the upload is queued.
    record.openArguments["converts"] = file->id();
    ASSERT_TRUE(store->update(record).isOk());
    ASSERT_TRUE(store->queueUpload(converted).isOk());
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    EXPECT_EQ(file->status(), Ks::CloudBrowser::File::complete);
}

// Removing a design from the cache deletes its file. A save that was cancelled and has not reached
// the project must move to a recovery copy first, and a removal must be refused if that question
// can't be answered.
TEST_F(CloudFiles, ChangesWhoseUploadWasCancelledOutliveTheirCopy) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    // Also checks that the removal really took the file, so a recovery copy can't be confused with
    // a file that simply stayed.
    const auto remove = [&] {
        EXPECT_TRUE(store->removeFromCache(lineage).isOk());
        EXPECT_FALSE(std::filesystem::exists(path));
        return Ks::AutoSaveController::get()->getAllRecoverFiles();
    };
    save(path, "one");
    waitForUploads();
    EXPECT_TRUE(remove().empty()) << "the project has all changes, so no recovery copy is needed";

    auto status = CloudFileStore::contentReady;
    // The first removal took the file away, so it is fetched again before there can be a new save
    // on top of it.
    ASSERT_EQ(store->downloadLatest(lineage, status), path);
    store->stopUploadThreads();
    save(path, "two");
    const auto cancel = [&] {
        return Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id));
    };
    const auto mark = Ks::CloudService::unsentMark(path);
    // The link leads into a folder that doesn't exist, so nothing can be written through it. The
    // mark that the cancellation needs can therefore not be made.
    std::filesystem::create_symlink("/no such folder/mark", mark);
    EXPECT_FALSE(cancel()) << "without its mark, the save would seem to be stored";
    // Removes the link itself, since this call doesn't follow links.
    std::filesystem::remove(mark);
    EXPECT_TRUE(cancel());
    const std::filesystem::path aside = path.string() + ".aside";
    std::filesystem::rename(path, aside);
    // A folder in the place of the file makes reading its content fail, while something with that
    // name still exists.
    std::filesystem::create_directory(path);
    EXPECT_TRUE(store->removeFromCache(lineage).isError())
        << "it isn't known whether a file that can't be read has arrived";
    // The folder has to go before the rename, because a file can't replace a folder.
    std::filesystem::remove(path);
    std::filesystem::rename(aside, path);
    const auto kept = remove();
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(Ks::FileUtil::readTextFile(Ks::toPath(kept[0].autoSavedFile)), "two");
}

// What counts is the content that the project will have once the waiting saves have arrived, and
// not whether it has had this content at some time.
TEST_F(CloudFiles, GoingBackToAnEarlierStateCountsAsAChangeAfterItsUploadWasCancelled) {
    const auto path = create(L"Lever");
    save(path, "one");
    save(path, "two");
    waitForUploads();
    // Saves the content, cancels the newest entry of the queue, which is that very save, and then
    // asks whether the working file holds something that the project lacks.
    const auto goBackTo = [&](const char* content) {
        save(path, content);
        EXPECT_TRUE(
            Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles().back().id)));
        return Ks::CloudService::neverArrived(*store->fileByPath(path));
    };
    store->stopUploadThreads();
    // The project has "one" as version 1 and "two" as version 2. Although "one" was uploaded once,
    // it differs from the latest version and so counts as a change.
    EXPECT_TRUE(goBackTo("one"));
    EXPECT_FALSE(goBackTo("two")) << "the project has this as its latest version";
    // These two saves stay in the queue, so the last content on its way is now "four". That turns
    // the answer for "two" from false to true, although the project itself hasn't changed.
    save(path, "three");
    save(path, "four");
    EXPECT_TRUE(goBackTo("three")) << "the save that waits last has other content";
    EXPECT_TRUE(goBackTo("two")) << "the waiting saves replace what the project has now";
    store->startUploadThreads();
}

TEST_F(CloudFiles, ANewDesignWhoseUploadWasCancelledOutlivesItsJob) {
    const auto path = create(L"Lever");
    store->stopUploadThreads();
    save(path, "the only copy");
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    // Fires the event of a sign-in without a new session, so that its listeners look after files
    // that were left behind. The recovery copies that exist afterwards are the result.
    const auto signIn = [] {
        Ks::CloudFileStoreEvent event;
        Ks::CloudFileStoreEventSource::get()->fireUserAuthenticated(event);
        return Ks::AutoSaveController::get()->getAllRecoverFiles();
    };
    EXPECT_TRUE(signIn().empty())
        << "the cancelled save is still listed in Job Status, so no recovery copy is needed";
    // Clears the list of jobs, so the cancelled save is no longer offered there and the next
    // sign-in has to rescue it.
    Ks::JobManager::Manager::get()->logOut();
    const auto kept = signIn();
    // The content has moved to the recovery copy, so nothing remains at the old place in the
    // cache.
    EXPECT_FALSE(std::filesystem::exists(path));
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(Ks::FileUtil::readTextFile(Ks::toPath(kept[0].autoSavedFile)), "the only copy");
    EXPECT_EQ(kept[0].fileName, L"Lever");
}

// Unlike a new design, this one has a version in its project, so losing the job alone is no reason
// for a recovery copy. Only the deletion of the project takes away the last way to open it.
TEST_F(CloudFiles, CancelledChangesToADesignWhoseProjectWasDeletedOutliveTheirJob) {
    const auto path = create(L"Lever");
    save(path, "one");
    waitForUploads();
    store->stopUploadThreads();
    save(path, "two");
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    Ks::JobManager::Manager::get()->logOut();
    const auto signIn = [] {
        Ks::CloudFileStoreEvent event;
        Ks::CloudFileStoreEventSource::get()->fireUserAuthenticated(event);
        return Ks::AutoSaveController::get()->getAllRecoverFiles();
    };
    EXPECT_TRUE(signIn().empty()) << "the design can still be opened from its project";
    // The quotation marks keep the name of the project together as one argument, even if it
    // contains spaces.
    Tests::run(Ks::ToIString("Store.DeleteProject \"" + ownProject().name + '"'));
    const auto kept = signIn();
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(Ks::FileUtil::readTextFile(Ks::toPath(kept[0].autoSavedFile)), "two");
}

TEST_F(CloudFiles, AnImportOfAFileThatNeverAnswersCanBeCancelled) {
    const auto file = Tests::newFolder() / "Lever.v3d";
    // Opening a named pipe for reading blocks until somebody opens it for writing. The import thus
    // hangs as it would with a file on a drive that doesn't respond.
    ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);
    // Called when the window for long work would appear. It cancels the work at once and returns a
    // plain object in place of a window.
    Ks::LongWork::showWith([](const Ks::IString&, Ks::Progress& progress) {
        progress.cancel();
        return std::make_unique<QObject>();
    });
    const auto request = std::make_shared<JSONNode>();
    (*request)["type"] = Ks::CloudService::ImportType::part;
    (*request)["parentFolder"] = folder;
    Ks::Status status;
    EXPECT_FALSE(store->importDocument(file, request, status));
    EXPECT_TRUE(Ks::LongWork::wasCancelled(status)) << Ks::ToHString(status.toString());
    EXPECT_EQ(store->numQueuedFiles(), 0);
    // The function is set for the whole program, so it has to be taken away before other work
    // shows its progress.
    Ks::LongWork::showWith(nullptr);
    // Ends the thread that still waits for the file.
    std::ofstream(file) << "late";
}

// A waiting save of the user has priority over a newer version in the project, but a waiting
// import has not. The colleague's version 2 must be downloaded although an import for the same
// design is in the queue.
TEST_F(CloudFiles, AnImportOnItsWayHidesNoNewerVersion) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::run(L"Store.Colleague save Lever");
    store->stopUploadThreads();
    const auto file = Tests::newFolder() / "Lever.v3d";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "from elsewhere").isOk());
    const auto request = std::make_shared<JSONNode>();
    (*request)["type"] = Ks::CloudService::ImportType::part;
    (*request)["CyclonItemId"] = lineage;
    Ks::Status status;
    ASSERT_TRUE(store->importDocument(file, request, status)) << Ks::ToHString(status.toString());
    auto content = CloudFileStore::contentReady;
    EXPECT_EQ(store->downloadLatest(lineage, content), path);
    EXPECT_EQ(store->fileByPath(path)->versionNumber, 2);
}

TEST_F(CloudFiles, NamesAreDataAndNeverPaths) {
    // The first three would lead to other folders if they were used as paths. The last one is
    // short enough in characters, but each ä takes two bytes in UTF-8, so its 400 bytes exceed the
    // 255 that common file systems allow for a name.
    const IString names[] = {L"../x",           L"a/b", L".", L"\"quoted\" <b>", L"\U0001F527 wrench",
                             IString(200, L'ä')};
    for (const IString& name : names) {
        const auto path = create(name);
        ASSERT_FALSE(path.empty());
        // A path that normalizing leaves unchanged contains no "." or ".." as a part.
        EXPECT_EQ(path.lexically_normal(), path);
        EXPECT_EQ(path.parent_path().parent_path(), store->cacheDirectory());
        save(path, "content");
        // The file may have another name on the disk, but the record must keep the exact name that
        // the user gave.
        EXPECT_EQ(store->fileByPath(path)->name, name);
    }
}

TEST_F(CloudFiles, ALookUpDoesNotWaitUntilARecordIsWritten) {
    const auto path = create(L"Bracket");
    std::future<bool> found;
    // Declared outside the callback on purpose. The destructor of a future from std::async waits
    // for its thread, so inside the callback a blocked look-up would hang the test instead of
    // failing it.
    store->change(path, [&](auto&) {
        found = std::async(std::launch::async, [&] { return store->isCloudFile(path); });
        // The callback runs while the record is being changed. If look-ups had to wait for that
        // change, the result would not arrive here and the time limit would end the wait.
        EXPECT_EQ(found.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    });
    EXPECT_TRUE(found.get());
}

// Four copies of 1000 bytes compete for 3500. Two of them are protected, one because it is kept
// offline and one because it holds a cancelled save, so the older of the other two has to go.
TEST_F(CloudFiles, BeyondTheLimitOfTheCacheWhatWasUnusedForLongestGoes) {
    constexpr int size = 1000;
    std::vector<std::filesystem::path> paths;
    for (const wchar_t* name : {L"Kept offline", L"With changes", L"Old", L"New"}) {
        paths.push_back(create(name));
        // The number of designs so far serves as the character, so the four files have the same
        // size but different contents.
        save(paths.back(), HString(size, char(paths.size())));
    }
    waitForUploads();
    ASSERT_TRUE(store->makeAvailableOffline(store->fileByPath(paths[0])->lineageUrn).isOk());
    store->stopUploadThreads();
    save(paths[1], HString(size, 'x'));
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    store->startUploadThreads();
    // Gives the folders times one hour apart in the order of the list. The two protected designs
    // are thus the oldest, and age alone would remove them first.
    auto time = std::filesystem::file_time_type::clock::now();
    for (const auto& path : paths)
        std::filesystem::last_write_time(path.parent_path(), time += std::chrono::hours(1));
    {
        // Work in a series that was cancelled must not go on, so the call in this block has to
        // leave the copies alone. The checks after the limit would otherwise find files missing.
        const Ks::LongWork::Series cancelled(L"Clearing");
        Ks::LongWork::run({}, [](Ks::Progress& progress) { progress.cancel(); });
        Ks::CloudService::removeCopies();
    }
    // The four copies take 4000 bytes, which is over 3500. Without one of them it is 3000, so
    // exactly one is removed.
    Ks::CloudService::limitCache(3.5 * size);
    Tests::waitUntil([&] { return !store->isCloudFile(paths[2]); });
    for (const int stays : {0, 1, 3})
        EXPECT_TRUE(std::filesystem::exists(paths[std::size_t(stays)])) << stays;
    // Removes copies regardless of the limit, but the protected ones must survive this as well.
    Ks::CloudService::removeCopies();
    EXPECT_FALSE(store->isCloudFile(paths[3]));
    EXPECT_TRUE(store->isCloudFile(paths[0]) && store->isCloudFile(paths[1]));
}

// A copy normally may go because the project can supply it again. After the deletion of the
// project the copy is the only source, so clearing the cache must pass it over.
TEST_F(CloudFiles, TheLastCopyOfADesignStaysWhenItsProjectWasDeleted) {
    const auto bracket = create(L"Bracket");
    save(bracket, "one");
    waitForUploads();
    ASSERT_TRUE(service.deleteProject(service.folder(folder)->projectId).isOk());
    Ks::CloudService::removeCopies();
    EXPECT_TRUE(std::filesystem::exists(bracket));
}

TEST_F(CloudFiles, ANameServesOnceInAFolder) {
    // The design has to arrive first, since it becomes visible in its folder only with its first
    // content.
    save(create(L"Bracket"), "one");
    waitForUploads();
    Ks::Status status;
    EXPECT_TRUE(store->createItem("VeltraDocType", L"Bracket", folder, "", JSONNode(), {}, status).empty());
    EXPECT_TRUE(status.matchingError("NAME_TAKEN"));
}

TEST_F(CloudFiles, AFolderOfAnArchivedProjectTakesNoDesignAndSaysWhy) {
    ASSERT_TRUE(service.archiveProject(service.folder(folder)->projectId, true).isOk());
    Ks::Status status;
    EXPECT_TRUE(store->createItem("VeltraDocType", L"Bracket", folder, "", JSONNode(), {}, status).empty());
    // The empty path says that nothing was made. The reason must reach the caller as text that can
    // be shown to the user.
    EXPECT_THAT(Ks::ToHString(status.toString()), testing::HasSubstr("Its project is archived."));
}

TEST_F(CloudFiles, DownloadsBringVersionsAndWhatTheyReferTo) {
    const auto part = create(L"Part");
    save(part, "part 1");
    save(part, "part 2");
    const HString partLineage = store->fileByPath(part)->lineageUrn;
    // Makes a design whose content is its own name and which refers to the part in a given
    // version. Returns its lineage, because its file is about to be cleared from the cache.
    const auto refer = [&](const wchar_t* name, const HString& kind, int version) {
        const auto holder = create(name);
        EXPECT_TRUE(Ks::FileUtil::writeFile(holder, Ks::ToHString(name)).isOk());
        JSONNode more;
        JSONNode reference(R"({"name": "Part"})");
        reference["lineageUrn"] = partLineage;
        reference["kind"] = kind;
        reference["version"] = version;
        more["references"].push_back(reference);
        EXPECT_TRUE(store->queueUpload(holder, {}, {}, more).isOk());
        return store->fileByPath(holder)->lineageUrn;
    };
    const HString assemblyLineage = refer(L"Assembly", "XREF", 1);
    // The part has two versions, so version 5 can't be found. The drawing must then get the latest
    // one, "part 2", and not go without its part.
    const HString drawing = refer(L"Drawing", "DRAWING", 5);
    waitForUploads();
    // Empties the cache so that the files below have to come from the service.
    Tests::clearCache();
    EXPECT_FALSE(std::filesystem::exists(part));

    const auto drawn = Ks::RelationshipGraphMgr::get()->create(drawing, {}).first;
    ASSERT_TRUE(drawn && drawn->nodes.size() == 2);
    EXPECT_EQ(Ks::FileUtil::readTextFile(drawn->nodes[1]->filePath()), "part 2") << "its version is lost";

    const auto [graph, response] = Ks::RelationshipGraphMgr::get()->create(assemblyLineage, {});
    ASSERT_TRUE(graph);
    EXPECT_EQ(response.downloadStatus, Ks::eDownloadStatus::rootFileOnDisk);
    EXPECT_EQ(Ks::FileUtil::readTextFile(graph->getRootNode()->filePath()), "Assembly");
    ASSERT_EQ(graph->nodes.size(), 2u);
    // The assembly asks for version 1, so it gets "part 1" although version 2 exists and was just
    // fetched for the drawing.
    EXPECT_EQ(Ks::FileUtil::readTextFile(graph->nodes[1]->filePath()), "part 1");

    CloudFileStore::eDownloadContentStatus status = CloudFileStore::contentReady;
    const auto newest = store->downloadLatest(partLineage, status);
    EXPECT_EQ(Ks::FileUtil::readTextFile(newest), "part 2");
    EXPECT_NE(newest, graph->nodes[1]->filePath()) << "an old version must not replace the working copy";

    cache->offlineStatus(Ks::OfflineFileCache::offline);
    // Offline, the copy in the cache is the answer, under the same path as before.
    EXPECT_EQ(store->downloadLatest(partLineage, status), newest);
    store->downloadLatest("urn:varn.local:lineage:unknown", status);
    // An unknown design must be told apart from a failure of the service, so the status has a
    // value of its own for it.
    EXPECT_EQ(status, CloudFileStore::noContent);
}

// Deletes cached files behind the back of the store. They must come back from the best source
// there is: from the project if nothing waits, and from the queue if a save does.
TEST_F(CloudFiles, ACachedFileThatHasGoneIsFetchedAgain) {
    const auto path = create(L"Lever");
    save(path, "one");
    waitForUploads();
    const HString lineage = store->fileByPath(path)->lineageUrn;
    auto status = CloudFileStore::cloudError;
    std::filesystem::remove(path);
    EXPECT_EQ(store->downloadLatest(lineage, status), path);
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), "one");

    store->stopUploadThreads();
    save(path, "two");
    std::filesystem::remove(path);
    EXPECT_EQ(store->downloadLatest(lineage, status), path);
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), "two") << "the upload queue still has the last save";

    // This design has not been uploaded at all, so after the loss of the cache only the queue can
    // restore it.
    const auto fresh = create(L"Crank");
    save(fresh, "new");
    save(path, "three");
    const auto folder = store->cacheDirectory();
    store->logOut();
    // The whole cache goes while nobody is signed in. As the store is offline at the next sign-in,
    // both files can come only from the queue.
    std::filesystem::remove_all(folder);
    cache->offlineStatus(Ks::OfflineFileCache::offline);
    ASSERT_TRUE(store->authenticate());
    EXPECT_EQ(store->downloadLatest(lineage, status), path);
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), "three");
    EXPECT_EQ(Ks::FileUtil::readTextFile(fresh), "new");
    cache->offlineStatus(Ks::OfflineFileCache::online);
    waitForUploads();
    EXPECT_EQ(stored(lineage).back(), "three");
}

// The user's save builds on version 1, while version 2 arrives from somebody else. Restoring the
// file from the queue must not raise its number to 2, or the upload would seem to include the
// other changes.
TEST_F(CloudFiles, AWaitingSaveThatIsFetchedAgainDoesNotSeemToContainNewerVersions) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    store->stopUploadThreads();
    save(path, "mine");
    const auto theirs = Tests::newFolder() / "theirs.v3d";
    ASSERT_TRUE(Ks::FileUtil::writeFile(theirs, "theirs").isOk());
    Ks::Store::Version newer;
    // Adds version 2 directly at the service, so the store has no part in it and learns of it
    // later.
    ASSERT_TRUE(service.addVersion({.itemId = lineage, .file = theirs}, newer).isOk());
    std::filesystem::remove(path);
    auto status = CloudFileStore::cloudError;
    EXPECT_EQ(Ks::FileUtil::readTextFile(store->downloadLatest(lineage, status)), "mine");
    EXPECT_EQ(store->fileByPath(path)->versionNumber, 1);
    store->startUploadThreads();
    waitForUploads();
    // The base of 1 lets the upload notice that it passed a newer version. The user is told so
    // once, under an id made from the lineage.
    Tests::waitUntil([&] {
        return std::ranges::count(Ks::NotificationStore::get()->getNotifications(),
                                  L"saveAsLatest" + Ks::ToIString(lineage), &Ks::NotificationInfo::id) == 1;
    });
}

// Before a file is replaced, the new version is announced. If the program ends between the
// announcement and the end of writing, the content of the file decides which of the two versions
// is there.
TEST(FileCache, KnowsAfterAKillWhichVersionOfAFileIsThere) {
    using Ks::CloudService::CloudFile;
    using Ks::CloudService::FileCache;
    const auto folder = Tests::newFolder();
    const auto path = folder / "bracket" / "Bracket.v3d";
    // Builds the record of a version, with the hash of its content taken from a separate sample.
    // The file of the design itself remains untouched.
    const auto version = [&](int number, const HString& content) {
        const auto sample = Tests::newFolder() / "sample";
        EXPECT_TRUE(Ks::FileUtil::writeFile(sample, content).isOk());
        CloudFile file;
        file.lineageUrn = "urn:varn.local:lineage:bracket";
        file.versionNumber = number;
        file.localPath = path;
        EXPECT_TRUE(Ks::Store::hashFile(sample, file.content).isOk());
        return file;
    };
    // Opens a second cache on the same folder while the first one still exists. The first gets no
    // chance to tidy up, just as after a kill.
    const auto versionAfterRestart = [&] {
        FileCache cache;
        cache.open(folder);
        return cache.byPath(path)->versionNumber;
    };
    std::filesystem::create_directory(path.parent_path());
    FileCache cache;
    cache.open(folder);
    ASSERT_TRUE(Ks::FileUtil::writeFile(path, "one").isOk());
    ASSERT_TRUE(cache.save(version(1, "one")).isOk());
    ASSERT_TRUE(cache.announce(version(2, "two")).isOk());
    // Version 2 was announced, but the file still contains "one". Its hash fits version 1, so that
    // is the answer.
    EXPECT_EQ(versionAfterRestart(), 1);
    // The reopening has settled on version 1, so version 2 is announced again before its content
    // is written.
    ASSERT_TRUE(cache.announce(version(2, "two")).isOk());
    ASSERT_TRUE(Ks::FileUtil::writeFile(path, "two").isOk());
    EXPECT_EQ(versionAfterRestart(), 2);
}

TEST(FileCache, APictureThatAPowerFailureHasCutOffCountsAsMissing) {
    const auto design = Tests::newFolder() / "Lamp.v3d", picture = design.parent_path() / "Lamp.png";
    EXPECT_TRUE(Ks::CloudService::pictureBeside(design).empty());
    QImage image(20, 20, QImage::Format_RGB32);
    image.fill(Qt::red);
    ASSERT_TRUE(image.save(QString::fromStdString(picture)));
    EXPECT_EQ(Ks::CloudService::pictureBeside(design), picture);
    // The lengths shrink from step to step, because the same file is cut again each time. Cutting
    // off the last byte alone must already be enough to reject the picture.
    for (const auto length :
         {std::filesystem::file_size(picture) - 1, std::uintmax_t(20), std::uintmax_t(0)}) {
        std::filesystem::resize_file(picture, length);
        EXPECT_TRUE(Ks::CloudService::pictureBeside(design).empty()) << length;
    }
}

TEST(FileCache, KnowsTheUploadedVersionAlsoIfTheDiskIsFull) {
    Ks::CloudService::FileCache cache;
    const auto folder = Tests::newFolder();
    cache.open(folder);
    Ks::CloudService::CloudFile file;
    file.lineageUrn = "urn:varn.local:lineage:1";
    file.versionNumber = 1;
    file.localPath = folder / "1/Part.v3d";
    ASSERT_TRUE(cache.save(file).isOk());
    // No file can take the place of a folder that isn't empty.
    const auto record = folder / "1/item.json";
    ASSERT_TRUE(std::filesystem::remove(record));
    // A folder with content in the place of the record makes its replacement fail, as a full disk
    // would.
    std::filesystem::create_directories(record / "full");
    // The record can't be written now, but the new number must at least hold in memory for the
    // rest of the session.
    cache.change(file.localPath, [](auto& uploaded) { uploaded.versionNumber = 2; });
    EXPECT_EQ(cache.files().front().versionNumber, 2) << "else the next save seems to pass newer changes";
}

// Holds the record of design 0 in a change while other threads save eight more designs. If one
// lock covered the writing of all records, none of those saves could finish before the change
// ends.
TEST(FileCache, DoesNotLetDesignsWaitForEachOther) {
    Ks::CloudService::FileCache cache;
    const auto folder = Tests::newFolder();
    cache.open(folder);
    const auto save = [&](std::size_t number) {
        Ks::CloudService::CloudFile file;
        file.lineageUrn = "urn:varn.local:lineage:" + std::to_string(number);
        file.localPath = folder / std::to_string(number) / "Part.v3d";
        return cache.save(file).isOk();
    };
    ASSERT_TRUE(save(0));
    std::atomic<int> saved = 0;
    // Lives outside the callback for the sake of its destructor, which waits for the thread.
    // Inside, it would wait while the change is still going on.
    std::future<void> others;
    cache.change(folder / "0" / "Part.v3d", [&](auto&) {
        others = std::async(std::launch::async, [&] {
            // The numbers run from 0 to 7 and are shifted by one, so the designs 1 to 8 are saved
            // and design 0 stays with the change.
            Ks::severalAtOnce(8, [&](std::size_t number) { saved += save(number + 1); });
        });
        // One successful save is proof enough that the others don't have to wait, so the test
        // doesn't insist on all eight here.
        Tests::waitUntil([&] { return saved > 0; });
        EXPECT_GT(saved, 0) << "a flush of one record must not delay all the others";
    });
    others.wait();
    // Design 0 and the eight others make 9, so no record was lost by saving at the same time.
    EXPECT_EQ(cache.files().size(), 9u);
}

TEST_F(CloudFiles, AReferenceThatCantBeHadInItsVersionShowsTheOneThatIsHere) {
    const auto part = create(L"Part"), assembly = create(L"Assembly");
    save(part, "part 1");
    waitForUploads();
    Tests::run(L"Store.Colleague save Part");
    // Makes version 2, which the colleague has just saved, unavailable for the time being. Version
    // 1 is still in the cache from the user's own save.
    Tests::run(L"Store.Processing Part");
    JSONNode more;
    more["references"].push_back(JSONNode(R"({"lineageUrn": ")" + store->fileByPath(part)->lineageUrn +
                                          R"(", "version": 2, "name": "Part"})"));
    ASSERT_TRUE(Ks::FileUtil::writeFile(assembly, "assembly").isOk());
    ASSERT_TRUE(store->queueUpload(assembly, {}, {}, more).isOk());
    waitForUploads();
    const auto graph =
        Ks::RelationshipGraphMgr::get()->create(store->fileByPath(assembly)->lineageUrn, {}).first;
    ASSERT_TRUE(graph);
    ASSERT_EQ(graph->getRootNode()->relationships().size(), 1u);
    // The assembly asks for version 2. Showing version 1 in its place is better than a gap, so the
    // reference must not count as missing.
    EXPECT_FALSE(graph->getRootNode()->relationships()[0].isMissingXRef());
    Tests::run(L"Store.Processing Part /done");
}

TEST_F(CloudFiles, CancelWhileAnEarlierVersionGetsItsComponentsOpensNothing) {
    const auto part = create(L"Part"), assembly = create(L"Assembly");
    save(part, "part 1");
    JSONNode more;
    more["references"].push_back(JSONNode(R"({"lineageUrn": ")" + store->fileByPath(part)->lineageUrn +
                                          R"(", "version": 1, "name": "Part"})"));
    // Waiting for the queue in each round gives the assembly two separate versions, so that
    // version 1 is really an earlier one.
    for (const char* content : {"assembly 1", "assembly 2"}) {
        ASSERT_TRUE(Ks::FileUtil::writeFile(assembly, content).isOk());
        ASSERT_TRUE(store->queueUpload(assembly, {}, {}, more).isOk());
        waitForUploads();
    }
    const HString version = Ks::Store::versionId(store->fileByPath(assembly)->lineageUrn, 1);
    Ks::Status status;
    // The same call succeeds without a cancellation, so the failure below can be due only to the
    // cancelled series.
    EXPECT_TRUE(Ks::EarlierVersions::componentsOfThen(version, status));
    EXPECT_TRUE(status.isOk());
    // All work of a series is cancelled together.
    const Ks::LongWork::Series series(L"");
    Ks::LongWork::run(L"", [](Ks::Progress& progress) { progress.cancel(); });
    EXPECT_FALSE(Ks::EarlierVersions::componentsOfThen(version, status));
    EXPECT_TRUE(Ks::LongWork::wasCancelled(status));
}

// The download of version 2 begins before the user saves and ends after it. It must then leave the
// file alone, or the save would vanish from the working copy.
TEST_F(CloudFiles, ADownloadLeavesWhatWasSavedMeanwhile) {
    const auto path = create(L"Crank"), other = create(L"Other crank");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::run(L"Store.Colleague save Crank");
    // Only downloads become slow. The uploads in between must pass normally, since the test relies
    // on them.
    service.answers("slow", 60000, "download");
    auto kept = std::async([&] { return store->makeAvailableOffline(lineage).isOk(); });
    // This upload gives the download time to begin. The download then waits for the slow service.
    save(other, "other");
    waitForUploads();
    save(path, "mine");
    service.answers("good");
    EXPECT_TRUE(kept.get());
    waitForUploads();
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), "mine");
    EXPECT_EQ(stored(lineage).back(), "mine");
    // Version 1 is the user's first save, 2 the colleague's and 3 the save made during the
    // download.
    EXPECT_EQ(store->fileByPath(path)->versionNumber, 3);
}

// At the sign-in, the cache and the queue are read one after the other. A download that falls into
// this time must already respect the saves that wait on the disk.
TEST_F(CloudFiles, ADownloadDuringTheSignInLeavesWhatWaitsForItsUpload) {
    struct Download : Ks::CloudBrowser::LocalCacheMonitorEventSite {
        explicit Download(HString design) : lineage(std::move(design)) {
            Ks::CloudBrowser::LocalCacheMonitorEventSource::get()->subscribe(this);
        }
        // Runs in the middle of the sign-in. The download happens on another thread, but get()
        // waits for it here, so the sign-in can't go on before the download has ended.
        void cacheScanned(Ks::CloudBrowser::LocalCacheMonitorEvent&) override {
            auto status = CloudFileStore::contentReady;
            path = std::async([&] { return CloudFileStore::get()->downloadLatest(lineage, status); }).get();
        }
        const HString lineage;
        std::filesystem::path path;
    };
    const auto path = create(L"Crank");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::run(L"Store.Colleague save Crank");
    store->stopUploadThreads();
    save(path, "mine");
    store->logOut();
    Download download(lineage);
    ASSERT_TRUE(store->authenticate());
    // The colleague's version 2 is newer than what the cache is based on, but the waiting save has
    // priority, so the download returns the file as it is.
    EXPECT_EQ(download.path, path);
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), "mine");
    waitForUploads();
    EXPECT_EQ(stored(lineage).back(), "mine") << "the uploads must continue after the sign-in";
}

TEST_F(CloudFiles, AnImportThatHadToWaitForAColleagueIsShownAsRunningAfterTheRelease) {
    const auto file = Tests::newFolder() / "Plan.pdf";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan").isOk());
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    (*request)["type"] = Ks::CloudService::ImportType::part;
    Ks::Status status;
    ASSERT_TRUE(store->importDocument(file, request, status)) << Ks::ToHString(status.toString());
    waitForUploads();
    (*request)["CyclonItemId"] = service.itemByName(folder, "Plan", "pdf")->id;
    Tests::run(L"Store.Colleague reserve Plan");
    ASSERT_TRUE(store->importDocument(file, request, status));
    const auto job = Ks::JobManager::Manager::get()->jobs().back();
    // The value 1 shows that the import waits for the colleague. The release must not come before
    // this, or there would be no waiting state to leave.
    Tests::waitUntil([&] { return job->description()["reservedState"].asInt() == 1; });
    // Stretches the upload to half a second, so that the status "uploading" can still be seen
    // after the release.
    ASSERT_TRUE(service.answers("slow", 500, "upload").isOk());
    Tests::run(L"Store.Colleague release Plan");
    Tests::waitUntil([&] { return job->description()["reservedState"].asInt() != 1; });
    EXPECT_EQ(job->status(), "uploading");
    waitForUploads();
}

// Without an item id, an import creates an item in the given folder. With one, it adds a version
// to it. The later parts check that neither a failed import nor an import over an old version
// damages files in the cache.
TEST_F(CloudFiles, AnImportedFileBecomesADesignAndThenItsNextVersion) {
    const auto file = Tests::newFolder() / "Plan.pdf";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan A").isOk());
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    Ks::Status status;
    ASSERT_TRUE(store->importDocument(file, request, status)) << Ks::ToHString(status.toString());
    // The store writes the name of the file back into the request, so the caller's object changes
    // during the call.
    EXPECT_EQ((*request)["itemFileName"].asHString(), "Plan.pdf");
    waitForUploads();
    const auto item = service.itemByName(folder, "Plan", "pdf");
    ASSERT_TRUE(item);

    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan B").isOk());
    (*request)["CyclonItemId"] = item->id;
    ASSERT_TRUE(store->importDocument(file, request, status));
    waitForUploads();
    EXPECT_EQ(stored(item->id), (std::vector<HString>{"plan A", "plan B"}));

    // An import that can't be recorded or queued must not change the cached file.
    const auto data = Ks::PathInfo::userDataDirectory();
    const auto elsewhere = std::filesystem::path(data) += " elsewhere";
    const auto cached = store->fileById(item->id)->localPath, record = cached.parent_path() / "item.json";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan X").isOk());
    std::filesystem::remove(record);
    // A folder that isn't empty blocks the place of the record, so this import fails before
    // anything is queued.
    std::filesystem::create_directories(record / "in the way");
    EXPECT_FALSE(store->importDocument(file, request, status));
    EXPECT_EQ(Ks::FileUtil::readTextFile(cached), "plan B");
    std::filesystem::remove_all(record);
    // Takes away the folder that also holds the queue. This time the record can be dealt with, but
    // the upload can't be queued.
    std::filesystem::rename(data, elsewhere);
    EXPECT_FALSE(store->importDocument(file, request, status));
    // A failed attempt may have made the folder anew. The rename could not replace it if it had
    // any content, so it is removed first.
    std::filesystem::remove_all(data);
    std::filesystem::rename(elsewhere, data);
    EXPECT_NE(Ks::FileUtil::readTextFile(cached), "plan X");
    status.clear();

    // An import must not change the cached copy of an earlier version.
    Tests::clearCache();
    auto content = CloudFileStore::cloudError;
    // With an empty cache, version 1 is fetched alone and has a file of its own, which the import
    // of version 3 has to leave as it is.
    const auto first = store->downloadVersion(Ks::Store::versionId(item->id, 1), content);
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan C").isOk());
    ASSERT_TRUE(store->importDocument(file, request, status));
    waitForUploads();
    EXPECT_EQ(stored(item->id).back(), "plan C");
    EXPECT_EQ(Ks::FileUtil::readTextFile(first), "plan A");
}

TEST_F(CloudFiles, ASaveIsRefusedWhileTheDataFolderIsAway) {
    const auto path = create(L"Spring");
    save(path, "one");
    waitForUploads();
    const auto data = Ks::PathInfo::userDataDirectory();
    const auto elsewhere = std::filesystem::path(data) += " elsewhere";
    std::filesystem::rename(data, elsewhere);
    // Without the folder, neither the queue nor the database of the service can be written. Both
    // must report this as an error and not claim success.
    EXPECT_TRUE(store->queueUpload(path, L"").matchingError("FILE"));
    Ks::Store::Folder lost;
    EXPECT_TRUE(service.createFolder(folder, "Lost", lost).matchingError("FILE"));
    std::filesystem::remove_all(data);
    std::filesystem::rename(elsewhere, data);
    // The same call works again once the folder is back, without a new sign-in.
    EXPECT_TRUE(store->queueUpload(path, L"").isOk());
    waitForUploads();
}

TEST_F(CloudFiles, ADownloadThatFailsSaysWhy) {
    const auto path = create(L"Spring");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::clearCache();
    ASSERT_TRUE(service.answers("503", 0, "download").isOk());
    // Hides the fixture's function of the same name from here on. It loads the design together
    // with its relationships and keeps only the response.
    const auto create = [&] { return Ks::RelationshipGraphMgr::get()->create(lineage, {}).second; };
    const auto refused = create();
    EXPECT_EQ(refused.downloadStatus, Ks::eDownloadStatus::cloudError);
    EXPECT_TRUE(refused.status.matchingError("CB_RTO"));
    ASSERT_TRUE(service.answers("good").isOk());
    // The failure must not be remembered: the next attempt asks the service again and succeeds.
    EXPECT_TRUE(create().status.isOk());
}

// One assembly and 12 parts at 300 milliseconds each take 3900 if they come singly. With two at
// once it is 300 for the assembly and 6 times 300 for the parts, together 2100, which is within
// the limit of 2500.
TEST_F(CloudFiles, TheComponentsOfAnAssemblyAreDownloadedSeveralAtOnce) {
    Ks::Store::NewVersion assembly{.folderId = folder, .name = "Assembly", .extension = "v3d"};
    for (int i = 0; i < 12; ++i) {
        const auto part =
            addFile({.folderId = folder, .name = "Part " + std::to_string(i), .extension = "v3d"});
        assembly.references.push_back({.toItemId = part, .toVersion = 1});
    }
    const auto lineage = addFile(assembly);
    service.answers("slow", 300, "download");
    const auto start = std::chrono::steady_clock::now();
    auto content = CloudFileStore::cloudError;
    EXPECT_FALSE(store->downloadLatest(lineage, content).empty());
    // One after the other, the downloads would take almost 4 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2500));
    service.answers("good");
    // The request named only the assembly, yet its parts must be in the cache too, or it could not
    // be opened without further downloads.
    for (const auto& part : assembly.references)
        EXPECT_TRUE(store->newestCachedVersion(part.toItemId));
}

// The first download begins with the old version and takes a second. Meanwhile a second one
// fetches a newer version, and in the second round the user saves on top of it. When the slow one
// ends, it must write nothing over these.
TEST_F(CloudFiles, ASlowDownloadReplacesNeitherANewerVersionNorWhatTheUserSavedMeanwhile) {
    Ks::Store::NewVersion design{.folderId = folder, .name = "Lever", .extension = "v3d"};
    const auto lineage = addFile(design, "one");
    // From now on, addFile() adds versions to this design and doesn't create another one.
    design.itemId = lineage;
    const auto download = [&] {
        auto content = CloudFileStore::cloudError;
        return store->downloadLatest(lineage, content);
    };
    for (const bool saves : {false, true}) {
        Tests::clearCache();
        service.answers("slow", 1000, "download");
        auto slow = std::async(download);
        // Gives the slow download time to begin with the version that is the latest now, before
        // the next one is added.
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        addFile(design, "two");
        service.answers("slow", 0, "download");
        const auto path = download();
        if (saves)
            save(path, "mine");
        EXPECT_EQ(slow.get(), path);
        EXPECT_EQ(Ks::FileUtil::readTextFile(path), saves ? "mine" : "two");
        waitForUploads();
        // After the first round the latest version is 2. The second round adds one more and then
        // the user's save, so it ends with 4.
        EXPECT_EQ(store->fileByPath(path)->versionNumber, service.item(lineage)->tipVersion);
    }
    service.answers("good");
}

// Two requests for the same design share the wait, but cancelling one must not end the others. The
// second part checks that closing the program does end a waiting download.
TEST_F(CloudFiles, CancellingADownloadLeavesTheOthers) {
    const auto path = create(L"Spring");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::clearCache();
    service.answers("slow", 60000, "download");
    auto kept = std::async([&] { return store->makeAvailableOffline(lineage).isOk(); });
    auto content = CloudFileStore::contentReady;
    // The user sees each download that takes long, and cancels the second one.
    Ks::LongWork::showWith([](const IString& title, Ks::Progress& progress) {
        EXPECT_EQ(title, L"Downloading");
        progress.cancel();
        return std::make_unique<QObject>();
    });
    // The order matters: the cancelled request ends first, then the cancelling function is taken
    // away so that it can't hit the outer request, and at last the service answers so that the
    // others can finish.
    const auto second = [&] {
        EXPECT_TRUE(store->downloadLatest(lineage, content).empty());
        Ks::LongWork::showWith(nullptr);
        service.answers("good");
    };
    // Queued before the call below, so it runs while that call waits for its download and still
    // handles tasks.
    Ks::Application::get()->tasks()->add(second, "A second one, while the window waits for the first");
    EXPECT_FALSE(store->downloadLatest(lineage, content).empty());
    EXPECT_TRUE(kept.get());

    // When the program closes, a waiting download ends at once.
    Tests::clearCache();
    service.answers("slow", 60000, "download");
    // Declared outside the task because the program counts as closing only as long as this object
    // lives. Inside the task it would end at once.
    std::optional<Ks::OperationContextSetter> closing;
    Ks::Application::get()->tasks()->add(
        [&] { closing.emplace(Ks::OperationContext::eApplicationClosing, L"Exit"); }, "Exit");
    EXPECT_TRUE(store->downloadLatest(lineage, content).empty());
    service.answers("good");
    // Leaves time for a late write, which would otherwise come after the check and remain unseen.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_FALSE(std::filesystem::exists(path))
        << "a cancelled download must not write a file while the program closes";
}

TEST_F(CloudFiles, DownloadsFillACacheThatWasDeletedMeanwhile) {
    const auto path = create(L"Spring");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    // Deletes the cache during the session, so the store still has its records in memory. The
    // download has to make the folders anew and must give the file its former path.
    std::filesystem::remove_all(store->cacheDirectory());
    auto content = CloudFileStore::contentReady;
    EXPECT_EQ(store->downloadLatest(lineage, content), path);
    EXPECT_EQ(Ks::FileUtil::readTextFile(path), "one");
}

TEST_F(CloudFiles, ADownloadThatEndsWithTheSessionOpensNothing) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::clearCache();
    // The task ends the session in the gap after the file has arrived and before the graph is
    // returned. The result must then be empty, as it belongs to a session that is over.
    Ks::Application::get()->tasks()->add(
        [&] {
            Tests::waitUntil(
                [&] { return store->fileById(lineage)->isReady() && std::filesystem::exists(path); });
            Ks::BaseAuth::globalInstance()->logOut();
        },
        "Sign out");
    EXPECT_FALSE(Ks::RelationshipGraphMgr::get()->create(lineage, {}).first);
}

// Losing access to a design also closes its copy in the cache. The exception is a copy with work
// of the user that the project doesn't have, whether the upload still waits or was cancelled.
TEST_F(CloudFiles, ACopyIsClosedToWhoeverWasDismissedUnlessTheirWorkWaitsInIt) {
    const auto path = create(L"Lever");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    Tests::run(L"Store.Colleague role Lever none");
    auto content = CloudFileStore::contentReady;
    EXPECT_TRUE(store->downloadLatest(lineage, content).empty());
    store->stopUploadThreads();
    save(path, "two");
    EXPECT_EQ(store->downloadLatest(lineage, content), path);
    EXPECT_TRUE(Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(store->getAllQueuedFiles()[0].id)));
    EXPECT_EQ(store->downloadLatest(lineage, content), path)
        << "the upload was cancelled, so this computer has the only copy";
}

// With the threads stopped, the service doesn't know the name yet when the second export comes.
// The store must recognise that the item on its way is the same one, or two items would compete
// for the name.
TEST_F(CloudFiles, TwoExportsToOneNewNameBecomeTwoVersionsAlsoIfTheFirstStillWaits) {
    const auto file = Tests::newFolder() / "Plan.pdf";
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    store->stopUploadThreads();
    for (const char* content : {"plan A", "plan B"}) {
        ASSERT_TRUE(Ks::FileUtil::writeFile(file, content).isOk());
        EXPECT_TRUE(Ks::GenericFileUploader::uploadDocument(file, request).isOk());
    }
    store->startUploadThreads();
    waitForUploads();
    EXPECT_EQ(stored(service.itemByName(folder, "Plan", "pdf")->id),
              (std::vector<HString>{"plan A", "plan B"}));
}

TEST_F(CloudFiles, ASecondExportLeavesAFileThatAColleagueHasMeanwhileGivenTheSameName) {
    const auto file = Tests::newFolder() / "Plan.pdf";
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    store->stopUploadThreads();
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan A").isOk());
    EXPECT_TRUE(Ks::GenericFileUploader::uploadDocument(file, request).isOk());
    // The export writes the lineage of the new item into the request. It is noted here to find the
    // user's own item later, since its name is no longer unique.
    const HString own = (*request)["lineageUrn"].asHString();

    // The colleague's file goes straight to the service and takes the name while the user's first
    // export still waits in the queue.
    Ks::Store::NewVersion colleagues{.folderId = folder, .name = "Plan", .extension = "pdf"};
    colleagues.file = Tests::newFolder() / "theirs.pdf";
    ASSERT_TRUE(Ks::FileUtil::writeFile(colleagues.file, "theirs").isOk());
    Ks::Store::Version created;
    ASSERT_TRUE(service.addVersion(colleagues, created).isOk());

    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan B").isOk());
    EXPECT_TRUE(Ks::GenericFileUploader::uploadDocument(file, request).isOk());
    store->startUploadThreads();
    waitForUploads();
    // Going by name alone, "plan B" would become a version of the colleague's file. Both exports
    // must stay together in the user's own item.
    EXPECT_EQ(stored(created.itemId), std::vector<HString>{"theirs"});
    EXPECT_EQ(stored(own), (std::vector<HString>{"plan A", "plan B"}));
}

// The waiting import concerns the same item as the export. Its presence must not lead the export
// to replace the cached file before it is certain that the export can be queued.
TEST_F(CloudFiles, AnExportThatCannotBeQueuedLeavesTheCachedFileAlsoWhileAnImportWaits) {
    const auto file = Tests::newFolder() / "Plan.pdf";
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan A").isOk());
    ASSERT_TRUE(Ks::GenericFileUploader::uploadDocument(file, request).isOk());
    waitForUploads();
    const HString lineage = service.itemByName(folder, "Plan", "pdf")->id;
    store->stopUploadThreads();
    const auto import = std::make_shared<JSONNode>();
    (*import)["type"] = Ks::CloudService::ImportType::part;
    (*import)["CyclonItemId"] = lineage;
    Ks::Status status;
    ASSERT_TRUE(store->importDocument(file, import, status));

    const auto cached = store->fileById(lineage)->localPath, record = cached.parent_path() / "item.json";
    std::filesystem::remove(record);
    std::filesystem::create_directories(record / "in the way");
    EXPECT_TRUE(Ks::GenericFileUploader::uploadDocument(file, request).isError());
    EXPECT_EQ(Ks::FileUtil::readTextFile(cached), "plan A");
    // Frees the place of the record again, so that the import that still waits can complete.
    std::filesystem::remove_all(record);
    store->startUploadThreads();
    waitForUploads();
}

TEST_F(CloudFiles, ARefusedImportIsKeptAndToldWithTheReason) {
    const auto file = Tests::newFolder() / "Plan.pdf";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "plan").isOk());
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    Ks::Status status;
    // The import has to be accepted while the project is still open. The refusal then comes from
    // the service during the upload, which is the case that needs a message.
    store->stopUploadThreads();
    ASSERT_TRUE(store->importDocument(file, request, status)) << Ks::ToHString(status.toString());
    const HString project = service.folder(folder)->projectId;
    ASSERT_TRUE(service.archiveProject(project).isOk());
    store->startUploadThreads();
    Tests::waitUntil([&] { return !error.empty(); });
    EXPECT_THAT(error, testing::StartsWith("\"Plan\" could not be stored in its project."));
    EXPECT_THAT(error, testing::HasSubstr("project is archived"));

    ASSERT_TRUE(service.archiveProject(project, false).isOk());
    // The refused import stayed in the queue, so another sign-in is enough to send it after the
    // project was opened again.
    store->authenticate();
    waitForUploads();
    EXPECT_TRUE(service.itemByName(folder, "Plan", "pdf"));
}

TEST_F(CloudFiles, AFailedImportIsAnnouncedByItsFileName) {
    // A name without an extension shows whether the announcement adds or cuts off something.
    const auto file = Tests::newFolder() / "README";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "read me").isOk());
    const auto request = std::make_shared<JSONNode>();
    (*request)["parentFolder"] = folder;
    (*request)["type"] = Ks::CloudService::ImportType::part;
    Ks::Status status;
    store->stopUploadThreads();
    ASSERT_TRUE(store->importDocument(file, request, status)) << Ks::ToHString(status.toString());
    std::filesystem::remove(file);
    // With both the original and the copy in the queue gone, the upload has nothing to send and
    // must fail.
    std::filesystem::remove(Ks::CloudService::contentOf(store->getAllQueuedFiles().at(0)));
    store->startUploadThreads();
    Tests::waitUntil([&] { return !announced.empty(); });
    EXPECT_EQ(announced, std::vector<HString>{"README"});
}

TEST_F(CloudFiles, ASaveFromOfflineWorkTellsThatItBringsADeletedDesignBack) {
    const auto path = create(L"Hinge");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    store->stopUploadThreads();
    ASSERT_TRUE(store->queueUpload(path, {}, {}, JSONNode(R"({"savedOffline": true})")).isOk());
    Tests::run(L"Store.Colleague trash Hinge");
    store->startUploadThreads();
    waitForUploads();
    // The save brings the design back from the trash, and so nothing of the user's offline work is
    // hidden there.
    EXPECT_FALSE(service.item(lineage)->trashed);
    // The notice may follow a little after the queue is empty, so the test waits for it. Its
    // heading is the name of the design.
    Tests::waitUntil([] {
        return std::ranges::any_of(Ks::NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.heading == L"Hinge" && notice.message.find(L"was deleted") != IString::npos;
        });
    });
}

// News that arrives too late to be shown must be stored at the exit, shown at the next start and
// then forgotten. News that was shown before the exit must not come again.
TEST_F(CloudFiles, NewsOfUploadsThatEndDuringTheExitIsShownOnceAtTheNextStart) {
    auto* const notices = Ks::NotificationStore::get();
    // Uploads a design, has a colleague delete it and then uploads a save from offline work. That
    // restores the design and produces a notice with its name as the heading.
    const auto bringBack = [&](const IString& name) {
        const auto path = create(name);
        save(path, "one");
        waitForUploads();
        store->stopUploadThreads();
        EXPECT_TRUE(store->queueUpload(path, {}, {}, JSONNode(R"({"savedOffline": true})")).isOk());
        const HString lineage = store->fileByPath(path)->lineageUrn;
        Tests::run(L"Store.Colleague trash " + name);
        store->startUploadThreads();
        waitForUploads();
        return lineage;
    };
    // Acts out a start of the program: empties the list, changes the session, runs the tasks that
    // wait and collects the headings. Equal headings count once, as they go into a set.
    const auto shownAtStart = [&] {
        notices->clearNotifications();
        EXPECT_TRUE(store->logOut());
        EXPECT_TRUE(store->authenticate());
        Ks::Application::get()->runPending();
        std::set<IString> shown;
        for (const auto& notice : notices->getNotifications())
            shown.insert(notice.heading);
        return shown;
    };
    // This happens before the exit begins, so its notice is shown in the usual way and is missing
    // from the list expected below.
    bringBack(L"Read");
    notices->exitBegins();
    const HString hinge = bringBack(L"Hinge");
    namespace Names = Ks::VersionPluginsService;
    Names::reportCreation(hinge, "Customer", Ks::StatusCode::makeError(L"Overtaken"));
    const HString bolt = bringBack(L"Bolt");
    Names::reportCreation(bolt, "Customer", Ks::StatusCode::makeError(L"Overtaken"));
    Names::reportCreation(bolt, "Customer", {});
    // The main loop has ended, so nothing else shows the news.
    store->stopUploadThreads(std::chrono::seconds(10));
    // Drops the tasks that would have shown the news, as happens when the main loop has ended.
    // Only what is stored in the next step can reach the next start.
    Ks::Application::get()->dropPending();
    notices->storeUnread();
    EXPECT_EQ(shownAtStart(), (std::set<IString>{L"Hinge", L"Bolt", L"The version was not created"}));
    EXPECT_EQ(shownAtStart(), std::set<IString>());
}

// Simulates a crash after the service took a save but before the queue noted it. Sending it again
// must neither add a version nor make the save after it believe that somebody else was faster.
TEST_F(CloudFiles, ASaveThatArrivedJustBeforeACrashIsNotTakenForANewerVersion) {
    const auto path = create(L"Hinge");
    save(path, "one");
    waitForUploads();
    store->stopUploadThreads();
    std::vector<std::shared_ptr<Ks::JobManager::Job>> jobs;
    for (const char* const content : {"two", "three"}) {
        JSONNode about(R"({"savedOffline": true, "base": 1})");
        // Lists the saves that this one builds on. For "two" the queue is still empty, and for
        // "three" the list contains the id of "two".
        for (const auto& earlier : store->getAllQueuedFiles())
            about["contains"][earlier.id] = true;
        ASSERT_TRUE(Ks::FileUtil::writeFile(path, content).isOk());
        ASSERT_TRUE(store->queueUpload(path, {}, {}, about).isOk());
        jobs.push_back(
            Ks::JobManager::Manager::get()->getJob(Ks::ToIString(store->getAllQueuedFiles().back().id)));
    }
    const auto sent = store->getAllQueuedFiles().at(0);
    Ks::Store::Version arrived;
    // Gives the service the first waiting save under its own request id, as its upload would have
    // done, while the entry remains in the queue.
    ASSERT_TRUE(
        service
            .addVersion({.itemId = sent.lineageUrn, .file = sent.uploadPath, .requestId = sent.id}, arrived)
            .isOk());
    store->startUploadThreads();
    waitForUploads();
    // The versions are "one", "two" and "three". A repeated "two" would have made it 4.
    EXPECT_EQ(service.item(sent.lineageUrn)->tipVersion, 3);
    for (const auto& job : jobs)
        EXPECT_FALSE(job->description().exists("saveAsLatest"));
}

// If the folder of a save no longer exists, only the user can decide on another place. The helper
// records which design the question is about and answers no, so the save has to stay in the queue.
TEST_F(CloudFiles, TheUserIsAskedWhereASaveBelongsWhoseFolderIsGone) {
    struct Helper : Ks::CloudBrowser::AggregatorUIHelperInterface {
        explicit Helper(IString& asked) : asked(asked) {}
        bool showUploadPermissionDeniedDialog(const Ks::WIPFileMetaData& design) override {
            asked = design.name();
            return false;
        }
        // Refers to a variable of the test, so the helper must be taken away before that variable
        // ends.
        IString& asked;
    };
    IString asked;
    auto* const aggregator = Ks::CloudBrowser::Aggregator::get();
    aggregator->setUIHelperInterface(std::make_unique<Helper>(asked));
    const auto path = create(L"Hinge");
    // Deletes the row directly in the database of the service, so the folder is simply unknown and
    // not marked as deleted.
    Ks::Store::Database(Ks::PathInfo::userDataDirectory() / "service/service.db", false)
        .run("DELETE FROM folders WHERE id = ?", folder);
    ASSERT_TRUE(Ks::FileUtil::writeFile(path, "the only copy").isOk());
    ASSERT_TRUE(store->queueUpload(path, {}, {}, JSONNode(R"({"savedOffline": true})")).isOk());
    Tests::waitUntil([&] { return asked == L"Hinge"; });
    EXPECT_EQ(store->numQueuedFiles(), 1)
        << "the save must remain in the queue until the user has saved it in another place";
    // Destroys the helper while the variable it refers to still exists.
    aggregator->setUIHelperInterface(nullptr);
}

// The waiting save was made under the old name and in the old folder. It must bring only its
// content, and the local record has to take over the new name and place.
TEST_F(CloudFiles, ASaveLeavesRenamesAndMovesOfOthersInPlace) {
    const auto path = create(L"Hinge");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "one");
    waitForUploads();
    store->stopUploadThreads();
    save(path, "two");
    Tests::run(L"Store.Colleague rename Hinge Other");
    // The rename has already happened, so the design is addressed by its new name here.
    Tests::run(L"Store.Colleague move Other Archive");
    store->startUploadThreads();
    waitForUploads();
    const auto item = service.item(lineage);
    EXPECT_EQ(item->tipVersion, 2);
    EXPECT_EQ(item->name, "Other");
    EXPECT_EQ(service.folder(item->folderId)->name, "Archive");
    EXPECT_EQ(store->fileByPath(path)->name, L"Other");
    EXPECT_EQ(store->fileByPath(path)->parentFolderUrn, item->folderId);
}

TEST_F(CloudFiles, AnUploadWithADamagedRecordKeepsItsFileAndIsReported) {
    store->stopUploadThreads();
    save(create(L"Hinge"), "the only copy");
    // The text breaks off in the middle of a key, so it can't be read as JSON and the entry no
    // longer tells which design it belongs to.
    Ks::FileUtil::writeFile(store->getAllQueuedFiles().at(0).uploadPath.parent_path() / "entry.json",
                            "{\"li");
    store->authenticate();
    Tests::waitUntil([&] { return !error.empty(); });
    // Takes the rest of the message from its first slash as a path. The message must therefore end
    // with the full path of the file that was kept.
    EXPECT_EQ(Ks::FileUtil::readTextFile(error.substr(error.find('/'))), "the only copy");
}

// Damages the record of a waiting save and the record of the cached file in many ways. Whatever a
// record says afterwards, the content must be found unchanged in one of the places where it may
// rightly be.
TEST_F(CloudFiles, RandomDamageToTheirRecordsLosesNoContent) {
    namespace fs = std::filesystem;
    const auto path = create(L"Hinge");
    const HString lineage = store->fileByPath(path)->lineageUrn;
    save(path, "stored");
    waitForUploads();
    // The intact record is put back after each round, so the damage of one round doesn't add to
    // that of the next.
    const HString record = *Ks::FileUtil::readTextFile(path.parent_path() / "item.json");
    for (int seed = 0; seed < Tests::damageRounds(20); ++seed) {
        SCOPED_TRACE(seed);
        const HString content = "saved " + std::to_string(seed);
        store->stopUploadThreads();
        save(path, content);
        // Copied before the damage, because the id, the hash and the path can't be relied on to be
        // readable afterwards.
        const auto queued = store->getAllQueuedFiles().back();
        for (const fs::path& file :
             {queued.uploadPath.parent_path() / "entry.json", path.parent_path() / "item.json"})
            Ks::FileUtil::writeFile(file, Tests::damaged(*Ks::FileUtil::readTextFile(file), seed));
        store->authenticate();
        // A damaged entry may stay in the queue, so the test waits for the uploads to rest and not
        // for an empty queue.
        Tests::waitUntil([&] { return !store->isUploading(); });
        const fs::path data = Ks::PathInfo::userDataDirectory();
        const auto isKept = [&](const fs::path& file) { return Ks::FileUtil::readTextFile(file) == content; };
        // The save may have arrived at the service, may have been rescued under its id or may
        // still wait. The service keeps contents by their hash in folders named after its first
        // two characters, so "ab12" would be the file "ab/ab12".
        EXPECT_TRUE(isKept(data / "service/contents" / queued.content.substr(0, 2) / queued.content) ||
                    isKept(data / "Rescued" / (queued.id + ".v3d")) || isKept(queued.uploadPath));
        // If the damaged `item.json` names another version, the cached file becomes a recovery copy.
        EXPECT_TRUE(isKept(path) ||
                    std::ranges::any_of(Ks::AutoSaveController::get()->getAllRecoverFiles(),
                                        [&](const auto& copy) { return isKept(copy.autoSavedFile); }));
        // Whatever still waits is cancelled, so that the next round begins with its own save
        // alone.
        for (const auto& item : store->getAllQueuedFiles())
            Ks::JobManager::Manager::get()->cancelJob(Ks::ToIString(item.id));
        Ks::FileUtil::writeFile(path.parent_path() / "item.json", record);
        store->authenticate();
    }
    // The oldest version must come through unharmed, however many rounds have added versions after
    // it.
    EXPECT_EQ(stored(lineage).front(), "stored");
}

}  // namespace
