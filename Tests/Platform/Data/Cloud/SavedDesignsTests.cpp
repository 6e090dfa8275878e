/*
 * Follows designs from a document through the local cache and the upload queue to the service, and
 * checks what remains when a step fails. The fixture creates an item in the cloud store and ties
 * an open document to it by path and lineage. Saving returns before the upload is finished, so the
 * tests wait for a visible effect, such as a URL, a number of versions or an empty queue, before
 * they check anything. Failures are provoked by taking away permissions, by a path outside the
 * store or by blocking the upload folder.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"

namespace {

using Ks::CloudService::CloudFileStore;

/// A new design in a project, not saved yet.
class SavedDesigns : public testing::Test, protected Tests::SignedIn {
protected:
    SavedDesigns() {
        folder = ownFolder();
        document = make(L"Bracket");
        lineage = Ks::ToHString(document->lineageId());
    }
    ~SavedDesigns() override {
        // Closing a document shifts the others, so the first one is closed until none is left.
        // Otherwise documents would stay open for the next test.
        while (Ks::DocumentMgr::get()->documents() > 0)
            Ks::DocumentMgr::get()->document(0)->close();
    }
    Ks::Document* make(const Ks::IString& name, const char* assetType = Ks::veltraAssetType) {
        auto* const type = Ks::AssetSDK::assetType(assetType);
        auto* const store = CloudFileStore::get();
        // The store has to create the item first, because the document takes over both its local
        // path and its lineage. Without them a save couldn't be matched with the item in the
        // project.
        const auto path =
            store->createItem(type->defaultDocType(), name, folder, "", Ks::JSONNode(), {}, status);
        Ks::Document* made = Ks::DocumentMgr::get()->create(type, status, name);
        made->path(Ks::ToIString(path));
        made->lineageId(Ks::ToIString(store->fileByPath(path)->lineageUrn));
        made->isCloud(true);
        return made;
    }
    void save(Ks::Document* saved) {
        ASSERT_TRUE(saved->save(status)) << Ks::ToHString(status.toString());
        // Waits for the first upload, which gives the document its URL. For a document that
        // already has one this returns at once, so tests that save again wait for the number of
        // versions instead.
        Tests::waitUntil([&] { return !saved->url().empty(); });
    }

    Ks::Status status;
    Ks::HString folder, lineage;
    Ks::Document* document;
};

TEST_F(SavedDesigns, ArriveInTheirProjectAndLearnTheirVersion) {
    document->description(L"Longer arm");
    document->milestone(L"For review");
    save(document);
    EXPECT_EQ(Ks::ToHString(document->lineageUrl()), lineage);
    document->description(L"Shorter arm");
    document->markDirty(true);
    ASSERT_TRUE(document->save(status));
    // The URL is already set by the first save, so only the second version tells that this upload
    // has arrived.
    Tests::waitUntil([&] { return service.versions(lineage).size() == 2; });

    const auto versions = service.versions(lineage);
    // The newest version comes first, so index 1 is the first save.
    EXPECT_EQ(versions[1].description, "Longer arm");
    EXPECT_EQ(versions[1].milestone, "For review");
    EXPECT_EQ(versions[0].description, "Shorter arm");
    EXPECT_EQ(versions[0].milestone, "") << "only one version gets the milestone";
}

TEST_F(SavedDesigns, StayChangedWhenTheirProjectRefusesThemAndCanBeSavedAgain) {
    save(document);
    const Ks::HString me = service.currentUserId(), project = service.folder(folder)->projectId,
                      hub = service.hubs().front().id;
    Ks::Store::User chief;
    chief.id = "chief";
    chief.email = "chief@example.org";
    service.saveUser(chief);
    const auto allow = [&](const Ks::HString& user, Ks::Store::Role role) {
        // The role is set in the hub and in the project, so that neither place still grants what
        // the other has taken away.
        for (const Ks::HString& place : {hub, project}) {
            Ks::Store::Member member;
            member.userId = user;
            member.role = role;
            EXPECT_TRUE(service.setMember(place, member).isOk());
        }
    };
    // Must happen while the signed-in user may still manage members. After the demotion below only
    // the chief can give the role back.
    allow(chief.id, Ks::Store::Role::administrator);
    const auto chiefMakesMe = [&](Ks::Store::Role role) {
        // The service treats calls as the chief's while this object exists. The document is saved
        // outside this scope, so as the signed-in user.
        const Ks::LocalServiceActor asChief(chief.id);
        allow(me, role);
    };
    chiefMakesMe(Ks::Store::Role::viewer);
    document->markDirty(true);
    // As if the document didn't know about the lost permission yet. Only the service refuses the save.
    document->readOnly(Ks::ROType::noWritePermission, false);
    ASSERT_TRUE(document->save(status));
    // The save itself succeeds, since the design is only queued. The refusal comes later from the
    // upload and must mark the document as changed again.
    Tests::waitUntil([&] { return document->isDirty(); });
    EXPECT_EQ(service.versions(lineage).size(), 1u);

    chiefMakesMe(Ks::Store::Role::editor);
    Tests::waitUntil([&] { return !document->isReadOnly(); });
    // This save also restarts the refused upload, so two versions arrive.
    ASSERT_TRUE(document->save(status));
    // One version from the start, one from the refused upload and one from the new save make 3.
    Tests::waitUntil([&] { return service.versions(lineage).size() == 3; });
    EXPECT_FALSE(document->isDirty());
}

TEST_F(SavedDesigns, StayChangedWhenTheyCouldNotBeQueued) {
    auto* const backups = Ks::AutoSaveController::get();
    document->markDirty(true);
    ASSERT_TRUE(backups->forceCrashRecoveryBackup(document));
    // The store has no item at this path, so the save can't be queued and must fail.
    document->path(Ks::ToIString(Tests::newFolder() / "elsewhere.v3d"));
    document->save(status);
    EXPECT_TRUE(status.isError());
    EXPECT_TRUE(document->isDirty());
    EXPECT_EQ(backups->getAutoSavedFiles().size(), 1u) << "the backup can be the only copy of the changes";
}

TEST_F(SavedDesigns, LeaveNoChangesThatWereGivenUpInTheCache) {
    const std::filesystem::path file = Ks::toPath(document->path());
    // Content of the cached file after the last save that was queued. Both giving up and closing
    // must bring it back.
    std::optional<Ks::HString> stored;
    const auto saveWithoutQueue = [&] {
        const auto uploads = Ks::PathInfo::userDataDirectoryLocal() / "uploads";
        const std::filesystem::path aside = uploads.string() + ".aside";
        // Moves the folder away instead of deleting it, because it can hold the upload that was
        // queued while offline. A plain file takes its place, so nothing can be written below it
        // and queueing fails.
        std::filesystem::rename(uploads, aside);
        Ks::FileUtil::writeFile(uploads, "in the way");
        document->markDirty(true);
        document->save(status);
        // The file must go first, since a folder can't be renamed onto a file.
        std::filesystem::remove(uploads);
        std::filesystem::rename(aside, uploads);
        EXPECT_TRUE(document->isDirty());
        // The failed save has still written the changes to the cached file. Without this check,
        // the comparison after giving up could pass although nothing had to be restored.
        EXPECT_NE(Ks::FileUtil::readTextFile(file), stored);
    };
    const auto giveUp = [&] {
        saveWithoutQueue();
        CloudFileStore::get()->giveUpRefusedSaves(file);
        EXPECT_EQ(Ks::FileUtil::readTextFile(file), stored)
            << "the file must contain the stored version again, since the changes are in another design now";
    };
    auto* const connection = Ks::OfflineFileCache::get();
    // Keeps the first save in the queue, so the first round has to restore a version that the
    // service doesn't have yet. The second round runs after the upload.
    connection->offlineStatus(Ks::OfflineFileCache::offline);
    ASSERT_TRUE(document->save(status));
    stored = Ks::FileUtil::readTextFile(file);
    giveUp();
    connection->offlineStatus(Ks::OfflineFileCache::online);
    Tests::waitUntil([&] { return !document->url().empty(); });
    giveUp();
    saveWithoutQueue();
    // Closing without giving up first must restore the stored version as well.
    document->close();
    EXPECT_EQ(Ks::FileUtil::readTextFile(file), stored);
}

TEST_F(SavedDesigns, BringCopiesOfTheirDrawingsToTheirSuccessors) {
    save(document);
    Ks::Document* const drawing = make(L"Bracket sheet", Ks::drawingAssetType);
    drawing->linkMgr()->addLink(document);
    save(drawing);
    Ks::Document* const holder = make(L"Holder");
    auto* const copies = Ks::DocumentSaveAsMgr::get();
    // Registers the holder as successor of the bracket before its first save, since that save
    // starts the copying of the drawings.
    copies->addDocument(holder->path(), document->url());
    save(holder);
    Tests::waitUntil([&] { return !copies->isDocCopyDrawingActive(holder->path()); });
    // The copied drawing is itself uploaded through the queue, and the service can't list it as a
    // user of the holder before that is done.
    Tests::waitUntil([] { return CloudFileStore::get()->numQueuedFiles() == 0; });

    const auto users = service.usedBy(Ks::ToHString(holder->lineageUrl()));
    ASSERT_EQ(users.size(), 1u);
    auto fetched = CloudFileStore::contentReady;
    const auto copy = CloudFileStore::get()->fileByPath(
        CloudFileStore::get()->downloadVersion(users[0].fromVersionId, fetched));
    ASSERT_TRUE(copy);
    // The copy is renamed after the successor: "Bracket sheet" becomes "Holder sheet".
    EXPECT_EQ(copy->name, L"Holder sheet");
    Ks::Status status;
    const auto* sheet = Ks::DocumentMgr::get()->open(Ks::ToIString(copy->localPath), status);
    // Compares pointers. The link of the copy must lead to the document that is already open, not
    // to the bracket or a second instance of the holder.
    EXPECT_EQ(sheet->linkMgr()->allLinkInfos().begin()->second->toDocument(), holder);
    EXPECT_EQ(service.usedBy(lineage).size(), 1u) << "the original must keep its drawing";
}

}  // namespace
