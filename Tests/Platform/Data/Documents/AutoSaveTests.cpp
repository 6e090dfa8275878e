/*
 * Has designs with unsaved changes backed up by the AutoSaveController and checks when such a copy
 * appears, is offered for recovery and goes away again. The designs are saved to a new folder
 * first and changed afterwards, so that file and memory differ. A crash is imitated by closing a
 * design while remoteTermination is on. Failing backups are brought about by an event subscriber
 * that blocks the record beside the copy. The controller is shared by the tests, so they turn
 * remoteTermination off again after use.
 */
#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Tests/Support/TestSupport.h"

#include <QtCore/QTimer>

#include <thread>

using namespace Ks;

namespace {

// The flag is set after saveAs, so the file on disk lacks it, and a design that has it again must
// come from a backup. The design is still open when it is returned.
Document* changedDesign(const std::filesystem::path& file) {
    Status status;
    Document* document = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    document->saveAs(ToIString(file), status);
    document->setCustomFlag("note", "unsaved");
    document->markDirty(false);
    return document;
}

TEST(RecoveryCopies, SurviveAProgramThatEndsWithoutWarning) {
    auto* controller = AutoSaveController::get();
    const auto file = Tests::newFolder() / "Lamp.v3d";
    Document* document = changedDesign(file);
    ASSERT_TRUE(controller->forceCrashRecoveryBackup(document));
    EXPECT_FALSE(document->needsAutoSave());
    EXPECT_TRUE(controller->getAllRecoverFiles().empty())
        << "the design is still open, so its backup isn't offered for recovery";
    // While this is on, closing a design leaves its backup in place, as a crash would. An ordinary
    // close removes it, and then there would be nothing to recover.
    controller->remoteTermination(true);
    document->close();
    controller->remoteTermination(false);

    const auto copies = controller->getAllRecoverFiles();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(copies[0].oriSourceFile, ToIString(file));
    EXPECT_EQ(copies[0].fileNameWithExt, L"Lamp.v3d");
    // Only the length of the text is checked, because the time differs with each run.
    EXPECT_EQ(copies[0].fileSavedTime.size(), 19u);
    Status status;
    Document* recovered = DocumentMgr::get()->open(copies[0].autoSavedFile, status);
    ASSERT_TRUE(recovered);
    EXPECT_EQ(recovered->getCustomFlag("note"), "unsaved");
    // Once the copy is claimed and reported as opened, it is in use by the recovered design, so
    // the request to delete it must be refused.
    controller->claimAutoSave(copies[0].autoSavedFile);
    controller->autoSavedFileOpened(recovered, copies[0].autoSavedFile);
    EXPECT_FALSE(controller->deleteARecoveryFile(copies[0].autoSavedFile));
    // With the path of the original file, the save goes there and not into the recovery copy,
    // which has then served its purpose and must be gone.
    recovered->path(ToIString(file));
    EXPECT_TRUE(recovered->save(status));
    EXPECT_TRUE(controller->getAllRecoverFiles().empty());
}

TEST(RecoveryCopies, GoWhenTheDesignIsSavedOrClosed) {
    auto* controller = AutoSaveController::get();
    for (const bool saved : {true, false}) {
        Document* document = changedDesign(Tests::newFolder() / "Lamp.v3d");
        controller->forceCrashRecoveryBackup(document);
        // In the second pass, a count of one also shows that the first pass left no copy behind.
        EXPECT_EQ(controller->getAutoSavedFiles().size(), 1u);
        Status status;
        saved ? document->save(status) : document->close();
        EXPECT_TRUE(controller->getAutoSavedFiles().empty());
    }
}

TEST(RecoveryCopies, GoWhenAllChangesAreUndone) {
    Status status;
    Document* const document =
        DocumentMgr::get()->create(AssetTypeMgr::get()->assetType(veltraAssetType), status);
    document->saveAs(ToIString(Tests::newFolder() / "Lamp.v3d"), status);
    // This change is recorded for undo, unlike the flag set in changedDesign, so undoing it can
    // make the design clean again.
    document->activeAsset()->create("Body", nullptr, L"Shade");
    auto* const controller = AutoSaveController::get();
    controller->start(true);
    Tests::waitUntil([&] { return !controller->getAutoSavedFile(document).empty(); });
    document->transactionMgr()->undo();
    EXPECT_FALSE(document->isDirty());
    // The copy needn't be gone as soon as undo returns, so the test waits for it, with the design
    // still open.
    Tests::waitUntil([&] { return controller->getAutoSavedFiles().empty(); });
    document->close();
}

TEST(RecoveryCopies, OfWorkWithoutAUserGoToWhoeverSignsIn) {
    auto* const controller = AutoSaveController::get();
    Document* const document = changedDesign(Tests::newFolder() / "Lamp.v3d");
    ASSERT_TRUE(controller->forceCrashRecoveryBackup(document));
    // The user is set only after the backup was made, so the copy belongs to the time without a
    // user and must still be found for "ann".
    OptionMgr::get()->userFolderId("ann");
    EXPECT_TRUE(controller->getAllRecoverFiles().empty())
        << "the design is still open, so its backup isn't offered for recovery";
    controller->remoteTermination(true);
    document->close();
    controller->remoteTermination(false);
    const auto copies = controller->getAllRecoverFiles();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_TRUE(controller->deleteARecoveryFile(copies[0].autoSavedFile));
    EXPECT_TRUE(controller->getAllRecoverFiles().empty());
}

/// Prevents backups of one design.
struct Blocked : AutoSaveEventSite {
    explicit Blocked(const Document* document) : document(document) {
        AutoSaveEventSource::get()->subscribe(this);
    }
    // The event names the copy before its record is written. A directory with the name of the
    // record, such as x.json for the copy x.v3d, then makes writing the record fail.
    void autoSaveStarted(AutoSaveEvent& event) override {
        if (event.document != document)
            return;
        copy = toPath(event.file);
        std::filesystem::create_directory(std::filesystem::path(copy).replace_extension(".json"));
    }
    const Document* const document;
    // Stays empty until a backup of the blocked design has begun.
    std::filesystem::path copy;
};

TEST(RecoveryCopies, LeaveNothingBehindWhenTheirRecordCannotBeWritten) {
    Document* const document = changedDesign(Tests::newFolder() / "Lamp.v3d");
    const Blocked blocked(document);
    EXPECT_FALSE(AutoSaveController::get()->forceCrashRecoveryBackup(document));
    // Without this check, the next one would also pass if no backup had been tried, since an empty
    // path doesn't exist either.
    EXPECT_FALSE(blocked.copy.empty());
    EXPECT_FALSE(std::filesystem::exists(blocked.copy));
    document->close();
}

TEST(RecoveryCopies, AreNewsWhenTheyBeginToFailAndWhenTheyWorkAgain) {
    struct News : AutoSaveEventSite {
        News() { AutoSaveEventSource::get()->subscribe(this); }
        void autoSaveTroubleChanged(AutoSaveEvent&) override {
            // The state is read during the event, so the list holds what a subscriber would see at
            // that moment.
            heard.push_back(AutoSaveController::get()->trouble().isError());
        }
        std::vector<bool> heard;
    } news;
    auto* const controller = AutoSaveController::get();
    Document *const lamp = changedDesign(Tests::newFolder() / "Lamp.v3d"), *const shade = changedDesign(
                                                                               Tests::newFolder() /
                                                                               "Shade.v3d");
    {
        // The backup of the other design succeeds between two failures. That must not count as
        // working again, and the second failure is no news, so a single entry is expected.
        const Blocked blocked(lamp);
        EXPECT_FALSE(controller->forceCrashRecoveryBackup(lamp));
        EXPECT_TRUE(controller->forceCrashRecoveryBackup(shade));
        EXPECT_FALSE(controller->forceCrashRecoveryBackup(lamp));
    }
    EXPECT_EQ(news.heard, std::vector{true});
    // The blocker went out of scope above, so the same design can be backed up again.
    EXPECT_TRUE(controller->forceCrashRecoveryBackup(lamp));
    EXPECT_EQ(news.heard, (std::vector{true, false}));
    lamp->close();
    shade->close();
}

TEST(RecoveryCopies, OfADesignAreWrittenAlsoWhenThoseOfItsComponentsFail) {
    Document* const component = changedDesign(Tests::newFolder() / "Shade.v3d");
    // The component counts as opened for the sake of the design, so only the design is closed at
    // the end.
    component->openedForReference(true);
    Document* const design = changedDesign(Tests::newFolder() / "Lamp.v3d");
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(design->activeAsset()->adapter());
    adapter->insert(component, adapter->rootComponent(), {});
    const Blocked blocked(component);
    auto* const controller = AutoSaveController::get();
    // The result is false because the component has no backup, although the copy of the design
    // itself was written.
    EXPECT_FALSE(controller->forceCrashRecoveryBackup(design));
    EXPECT_FALSE(controller->getAutoSavedFile(design).empty());
    design->close();
}

TEST(RecoveryCopies, AreMadeAgainWhenATimerChangesAnAssemblyMeanwhile) {
    Document* const component = changedDesign(Tests::newFolder() / "Shade.v3d");
    Document* const assembly = changedDesign(Tests::newFolder() / "Lamp.v3d");
    assembly->linkMgr()->addLink(component);
    // The timer fires as soon as events are handled. As the test handles none before the backup,
    // the change falls into the middle of it.
    QTimer::singleShot(0, [assembly] {
        assembly->setCustomFlag("note", "later");
        assembly->markDirty(false);
    });
    // The window isn't painted again right after the last time.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    auto* const controller = AutoSaveController::get();
    controller->backUpInBackground(assembly);
    ASSERT_EQ(assembly->getCustomFlag("note"), "later") << "the window must be painted meanwhile";
    Tests::waitUntil([&] { return !controller->getAutoSavedFile(assembly).empty(); });
    // The change came while the backup was under way, so the finished copy must not mark the
    // assembly as backed up.
    EXPECT_TRUE(assembly->needsAutoSave());
    assembly->close();
    component->close();
}

TEST(RecoveryCopies, OnlyFilesOfTheRecoveryFolderAreDeleted) {
    const auto file = Tests::newFolder() / "mine.v3d";
    changedDesign(file);
    // The path is that of the user's own file, which must survive even though its design is open
    // and has changes.
    EXPECT_FALSE(AutoSaveController::get()->deleteARecoveryFile(ToIString(file)));
    EXPECT_TRUE(std::filesystem::exists(file));
}

}  // namespace
