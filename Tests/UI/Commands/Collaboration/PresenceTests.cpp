/*
 * Drives a saved design that the user shares with a simulated colleague, and checks who may save
 * it, when it is reserved, and what the notices, banners and tabs say. The fixture stores version
 * 1 of "Hinge" and keeps its lineage id; the tests then mix the user's steps, the colleague's text
 * commands and changes of the connection. Results are read from the service's records and from the
 * user interface. Uploads and some notices arrive late, so such results are awaited, while results
 * that must hold at once are checked directly. Stopping the upload threads or slowing the answers
 * keeps a save under way while something else happens.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Collaboration/Presence/CollaborationEvents.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Collaboration/Presence/DocumentModeToolbar.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Window/Tabs/DocumentTabEventHandler.h"

#include <QtGui/QShortcut>

using Ks::ROType;
using Ks::CloudService::CloudFileStore;
using Ku::Commands::Utils::DocumentUtils;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Tests::run;
using Tests::waitUntil;

namespace {

// Lineage ids of three samples that the tests open but can't save in place. The arm and the desk
// lamp contain component instances, which selectFirstInstance() needs; for the drawing, Save As is
// disabled even after it was opened normally.
const std::wstring lampArm = L"urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e02";
const std::wstring deskLamp = L"urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e04";
const std::wstring lampDrawing = L"urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e05";

/// The user has opened the first version of the design "Hinge", and has changed nothing.
class WorkingTogether : protected Tests::SignedIn, public Tests::OpenWindow {
protected:
    // The hub and the project are chosen before the save, since the save command names only the
    // version and the design. The lineage id is read last: a design that was just saved has none
    // until the service knows it, so reading it before the wait could leave `hinge` empty and make
    // the later lookups pointless.
    WorkingTogether() {
        window()->show();
        auto* const browser = Ks::CloudBrowser::Browser::get();
        browser->switchHub(browser->getFallbackTenant());
        browser->setLastUsedProjectId(ownProject().id);
        run(L"KuCommands.NewDocumentCmd");
        run(L"Dashboard.SaveCmd First Hinge");
        waitUntil([this] { return !service.uses().empty(); });
        hinge = Ks::ToHString(current()->lineageUrl());
    }

    Ku::QTMainWindow* window() const { return workspace->window()->mainWindow1(); }
    // Returns the result code, where 0 means success. The tests use it for commands that must be
    // refused, as in EXPECT_NE(codeOf(...), 0).
    static int codeOf(const std::wstring& line) {
        return Ks::TextCommandMgr::get()->executeCommand(line).code;
    }
    // Appends the name "Hinge" as the last argument. Steps that need a further argument, such as
    // rename, move or role, or that concern another design, call run() themselves.
    static void colleague(const std::wstring& what) { run(L"Store.Colleague " + what + L" Hinge"); }
    // Switches only the program's own idea of being online. The colleague can still change the
    // store meanwhile, which is how the tests create news that the program learns on its return.
    static void online(bool is) {
        Ks::OfflineFileCache::get()->offlineStatus(is ? Ks::OfflineFileCache::online
                                                      : Ks::OfflineFileCache::offline);
    }
    // Joins the messages of the present notices, so a missing text proves that its notice is gone
    // or never came. The result is a snapshot: waits must call this again in their condition.
    static std::string notices() {
        Ks::IString all;
        for (const auto& notice : Ks::NotificationStore::get()->getNotifications())
            all += notice.message + L"\n";
        return Ks::ToHString(all);
    }
    // Asks the command itself, in the menu context of the active document, so the answer changes
    // with the tab that is in front.
    static bool canSave() {
        return Ku::CommandDefinitionMgr::get()
            ->findCommandDefinitionById(L"CyclonSaveCommand")
            ->isAvailable(Ku::CommandContext::activeContext(Ku::CommandContext::menu));
    }
    // Item 1 of this toolbar holds the reason and item 3 the action that leads out of it. Tests
    // click item 3 through its command definition.
    static Ku::Toolbar& banner() { return *Ku::ToolbarManager::get()->toolbarById("ReadOnlyBanner"); }
    /// The banner as "<reason>: <action>"; empty while there is none.
    static std::string bannerText() {
        return Ku::ToolbarManager::get()->visible("ReadOnlyBanner")
                   ? Ks::ToHString(banner().item(1)->text() + L": " + banner().item(3)->text())
                   : "";
    }
    // Counts the persons on the document's tab, not the users that the service knows; the two can
    // differ. The document must have a tab, since its index is used without a check.
    static std::size_t avatarsOn(const Ks::Document* document) {
        const auto* const bar = Ku::ApplicationBar::get();
        return bar->widget()
            ->strip->tabs.at(std::size_t(bar->indexOf(Ku::SessionMgr::documentSession(document))))
            .persons.size();
    }

    Ks::Document* current() const { return documents->currentDocument(); }
    // Follows the active document, so the result changes as soon as another design is opened or
    // activated. Keep the pointer to an instance or a part if it is needed after that.
    Ks::Comp::ComponentAssetAdapter* design() const {
        return Ks::query<Ks::Comp::ComponentAssetAdapter>(current()->activeAsset()->adapter());
    }
    // Changes whichever document is active. To change a design that is only referenced by the
    // active one, call change() with that document instead.
    void edit() const { change(current()); }
    // Needs a design with at least one instance, as the first is taken without a check.
    void selectFirstInstance() const {
        const auto path = Ks::ObjectPath(design()->rootComponent()->instances().at(0));
        Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(path)});
    }
    // Closes without saving, so unsaved changes are dropped and the user's reservation with them.
    // Opening by the lineage id rather than by a version's address asks for the design as such,
    // not for a certain state.
    void reopen() const {
        current()->close();
        run(L"Dashboard.OpenAttachmentCmd " + Ks::ToIString(hinge));
    }
    // A design without a reservation yields a default one, whose user id is empty. Comparing with
    // "" therefore means "nobody".
    Ks::HString holder() const {
        return service.reservation(hinge).value_or(Ks::Store::Reservation()).userId;
    }
    /// The authors of the versions, the oldest version first.
    std::vector<Ks::HString> authors() const {
        std::vector<Ks::HString> ids;
        // The service lists the newest version first, so inserting each at the front turns the
        // order round.
        for (const auto& version : service.versions(hinge))
            ids.insert(ids.begin(), version.createdBy);
        return ids;
    }

    // The id is read from the base class's service, which exists before this member is
    // initialized. `hinge` stays empty until the end of the constructor.
    const Ks::HString me = service.localUserId();
    Ks::HString hinge;
};

}  // namespace

TEST_F(WorkingTogether, the_first_edit_reserves_until_the_upload_has_arrived) {
    EXPECT_EQ(holder(), "");
    edit();
    EXPECT_EQ(holder(), me);
    // The row is filled from the service's item while the user holds the reservation, the one case
    // in which the field must be left out.
    const Ks::JSONNode row("{}");
    Ks::CloudBrowser::Rows().file(row, *service.item(hinge));
    EXPECT_FALSE(row.exists("reservedBy")) << "lists must not show a lock to the user who has reserved it";
    EXPECT_NE(codeOf(L"Store.Colleague reserve Hinge"), 0);
    EXPECT_NE(codeOf(L"Store.Colleague save Hinge"), 0);

    // With the upload threads stopped, the save is finished for the user but hasn't reached the
    // service. Running the queued tasks gives a release that comes too early the chance to happen,
    // so that the next check would notice it.
    CloudFileStore::get()->stopUploadThreads();
    run(L"Dashboard.SaveCmd Second");
    Ks::Application::get()->tasks()->executeAll();
    EXPECT_EQ(holder(), me);
    CloudFileStore::get()->startUploadThreads();
    waitUntil([this] { return holder().empty(); });
    // One version is from the fixture and one from "Second". The colleague's refused save has left
    // none.
    EXPECT_THAT(authors(), ElementsAre(me, me));
    EXPECT_TRUE(current()->isCloudTipVersion());
}

TEST_F(WorkingTogether, a_change_is_reserved_when_the_disk_has_room_again) {
    run(L"Store.Disk full");
    // The edit itself must go through although it can't be reserved yet. No second edit follows
    // below: the pending change alone has to lead to the reservation once there is room.
    edit();
    EXPECT_EQ(holder(), "");
    run(L"Store.Disk good");
    waitUntil([this] { return holder() == me; });
}

TEST_F(WorkingTogether, hiding_something_reserves_only_its_save) {
    // Each call commits a transaction of its own, so the single undo below takes back the name and
    // leaves the visibility changed.
    const auto set = [this](const char* property, const Ks::Property& value) {
        Ks::TransactionScope step(current()->transactionMgr(), L"Step");
        design()->rootComponent()->set(property, value);
        step.commit();
    };
    set("visible", false);
    // Hiding makes the design dirty and so worth saving, but it isn't a change that keeps
    // colleagues out.
    EXPECT_TRUE(current()->isDirty());
    EXPECT_EQ(holder(), "");
    set("name", Ks::HString("Left hinge"));
    EXPECT_EQ(holder(), me);
    // After the undo only the hidden component is left as a change, so the reservation that the
    // name had caused must go, too.
    current()->transactionMgr()->undo();
    EXPECT_EQ(holder(), "");

    // The save now contains nothing but the visibility. While it waits for its upload it still has
    // to keep the colleague from saving, even though the design is closed and no edit had reserved
    // it.
    CloudFileStore::get()->stopUploadThreads();
    run(L"Dashboard.SaveCmd Second");
    current()->close();
    Ks::Application::get()->tasks()->executeAll();
    EXPECT_NE(codeOf(L"Store.Colleague save Hinge"), 0);
    CloudFileStore::get()->startUploadThreads();
    waitUntil([this] { return holder().empty(); });
    EXPECT_THAT(authors(), ElementsAre(me, me));
}

TEST_F(WorkingTogether, toolbars_follow_what_happens_to_a_design_without_a_command) {
    auto* const watch = Ku::CommandWatch::get();
    // Delivers what the setup has left pending before the counter is connected. Otherwise those
    // changes could be counted as the first one below.
    watch->tell();
    int told = 0;
    QObject::connect(watch, &Ku::CommandWatch::changed, window(), [&told] { ++told; });
    current()->readOnly(ROType::locked, true);
    watch->tell();
    EXPECT_EQ(told, 1);
    // The two changes are told one by one, so the count goes from 1 to 3: once for the lifted lock
    // and once for the dirty mark.
    current()->readOnly(ROType::locked, false);
    watch->tell();
    current()->markDirty(true);
    watch->tell();
    EXPECT_EQ(told, 3);
}

TEST_F(WorkingTogether, nothing_is_held_after_closing_a_crash_or_signing_out) {
    edit();
    reopen();
    // Closing has released the reservation, and opening again doesn't reserve. The one use that
    // remains is that of the reopened design.
    EXPECT_EQ(holder(), "");
    EXPECT_EQ(service.uses().size(), 1u);

    // Closes the design while offline. The service doesn't learn this, like after a crash.
    edit();
    online(false);
    current()->close();
    EXPECT_EQ(holder(), me);
    // Going online is the only step between these checks, so it must itself clear the reservation
    // and the use that the offline close has left behind.
    online(true);
    EXPECT_EQ(holder(), "");
    EXPECT_THAT(service.uses(), IsEmpty());

    // Each pass signs in first, as the one before ended signed out. The answers are set only after
    // the design is reserved, so in the second pass it is the release that meets the slow service.
    // Signing out must have released everything by the time it returns, in both cases.
    for (const wchar_t* const answers : {L"Store.Answers good", L"Store.Answers slow 600000 collaboration"}) {
        Ks::BaseAuth::globalInstance()->login(false);
        run(L"Dashboard.OpenAttachmentCmd " + Ks::ToIString(hinge));
        edit();
        EXPECT_EQ(holder(), me);
        run(answers);
        Ks::BaseAuth::globalInstance()->logOut();
        EXPECT_EQ(holder(), "");
        EXPECT_THAT(service.uses(), IsEmpty());
    }
}

TEST_F(WorkingTogether, a_reservation_or_a_lock_blocks_save_but_not_save_as) {
    // Each case holds the colleague's step, the step that takes it back, and a part of the notice
    // to expect.
    const std::tuple<const wchar_t*, const wchar_t*, const char*> cases[] = {
        {L"reserve", L"release", "Robin Berg is editing"}, {L"lock", L"unlock", "is locked"}};
    for (const auto& [begin, end, told] : cases) {
        // Drops the changes of the pass before, which ended with the user holding the reservation.
        // Without this the colleague's next step would meet that reservation.
        reopen();
        colleague(begin);
        EXPECT_THAT(notices(), HasSubstr(told));
        edit();
        EXPECT_FALSE(canSave());
        EXPECT_NE(codeOf(L"Dashboard.SaveCmd Second"), 0);
        colleague(end);
        EXPECT_TRUE(canSave());
        EXPECT_EQ(holder(), me)
            << "the user's changes must reserve the design as soon as the colleague has released it";
    }
    reopen();
    colleague(L"reserve");
    edit();
    // Input for a dialog is prepared before the command that opens it, so the order of these three
    // lines matters.
    run(L"Test.Dialog editName Mine");
    run(L"Test.Dialog SaveButton click");
    run(L"Commands.Start CyclonSaveAsCommand");
    // The copy becomes the current design, and its lineage id is empty until the upload has
    // created it in the service.
    waitUntil([this] { return !current()->lineageUrl().empty(); });
    EXPECT_EQ(current()->documentName(), L"Mine");
    EXPECT_FALSE(current()->isReadOnly());
    // authors() still asks about the original design, which must not have gained a version through
    // Save As.
    EXPECT_THAT(authors(), ElementsAre(me));
}

TEST_F(WorkingTogether, a_newer_version_is_passed_only_when_the_user_says_so) {
    // After these steps version 2 is the colleague's and nobody holds a reservation. The refusal
    // of the save below can thus come only from the newer version.
    for (const wchar_t* step : {L"reserve", L"save", L"release"})
        colleague(step);
    EXPECT_THAT(notices(), HasSubstr("newer changes"));
    // The newer file is here now, but the open design still shows the older version.
    auto downloaded = CloudFileStore::cloudError;
    EXPECT_FALSE(CloudFileStore::get()->downloadLatest(hinge, downloaded).empty());
    // No answer is prepared for the question about the newer version, so the save must fail and
    // leave the changes in the open design.
    edit();
    EXPECT_NE(codeOf(L"Dashboard.SaveCmd Second"), 0);
    EXPECT_TRUE(current()->isDirty());

    // This reference into the tab strip is used until the icon has changed, so no tab may be
    // opened or closed before that. The icon is remembered as it is now, to recognize its
    // replacement.
    const auto& tab = Ku::ApplicationBar::get()->widget()->strip->tabs.back();
    const auto* const lock = tab.icon;
    // Keeps the agreed save waiting, so that the colleague's attempt falls between the user's
    // consent and the upload.
    CloudFileStore::get()->stopUploadThreads();
    run(L"Test.Answer \"Save As Latest\"");
    run(L"Dashboard.SaveCmd Second");
    EXPECT_NE(codeOf(L"Store.Colleague save Hinge"), 0) << "the user hasn't agreed to replace that, too";
    CloudFileStore::get()->startUploadThreads();
    // The icon and the queue are awaited separately, because a changed icon doesn't prove that the
    // upload is complete.
    waitUntil([&] { return tab.icon != lock; });
    waitUntil([] { return CloudFileStore::get()->numQueuedFiles() == 0; });
    // The middle version is the one that the user agreed to pass. The colleague's second attempt,
    // made during the upload, doesn't appear.
    EXPECT_THAT(authors(), ElementsAre(me, "robin", me));
}

TEST_F(WorkingTogether, the_users_changes_are_called_the_latest_only_until_a_colleague_saves) {
    const char* const latest = "Your changes are the latest";
    colleague(L"save");
    edit();
    run(L"Test.Answer \"Save As Latest\"");
    run(L"Dashboard.SaveCmd Second");
    // Version 1 is from the fixture and 2 from the colleague, so the address ends in 3 once the
    // user's save has arrived.
    waitUntil([this] { return current()->url().ends_with(L"version=3"); });
    EXPECT_THAT(notices(), Not(HasSubstr(latest))) << "the question has already said what is not in them";

    // Nobody asks about a version that is saved during the upload.
    run(L"Store.Answers slow 60000 upload");
    edit();
    run(L"Dashboard.SaveCmd Third");
    EXPECT_TRUE(service.release(hinge).isOk()) << "as after work offline, nothing is reserved";
    colleague(L"save");
    run(L"Store.Answers good");
    waitUntil([&] { return notices().find(latest) != std::string::npos; });
    EXPECT_THAT(notices(), HasSubstr(latest));
    // The design is closed before the colleague saves again, so the outdated claim must be
    // withdrawn even though no open design shows it.
    run(L"Document.Close");
    colleague(L"save");
    EXPECT_THAT(notices(), Not(HasSubstr(latest)));
}

TEST_F(WorkingTogether, the_notice_of_a_newer_version_opens_it) {
    colleague(L"save");
    // Scripted answers are off while the notice's link is used, and on again once version 2 is
    // open.
    Ku::ScriptedAnswers::get()->automated(false);
    EXPECT_TRUE(Ks::NotificationStore::get()->activate(L"designUsedByOthers"));
    // There may be no current document for a moment, while the old version is closed and the new
    // one isn't open yet. That is why the pointer is tested before its address.
    waitUntil([this] { return current() && current()->url().ends_with(L"version=2"); });
    Ku::ScriptedAnswers::get()->automated(true);
    EXPECT_THAT(notices(), Not(HasSubstr("newer changes")));
    EXPECT_THAT(notices(), Not(HasSubstr("now shows Home"))) << "the design was only reopened";
}

TEST_F(WorkingTogether, a_colleague_who_goes_on_editing_does_not_hide_what_she_has_saved) {
    // Finds the notice by its id, since its message and link change with the situation. An empty
    // text means that there is no such notice.
    const auto link = [] {
        for (const auto& notice : Ks::NotificationStore::get()->getNotifications()) {
            if (notice.id == L"designUsedByOthers")
                return notice.linkText;
        }
        return Ks::IString();
    };
    colleague(L"reserve");
    // The link follows what the user can still do. While the design is only reserved it offers
    // Save As, and after the colleague's save the newer version. Once the user has changes of
    // their own it offers Save As again.
    EXPECT_EQ(link(), L"Save As");
    colleague(L"save");
    waitUntil([] { return notices().find("newer changes") != std::string::npos; });
    EXPECT_THAT(notices(), HasSubstr("Robin Berg is editing"));
    EXPECT_EQ(link(), L"Open Latest Version");
    edit();
    EXPECT_EQ(link(), L"Save As") << "the changes can't be kept in another way";
}

TEST_F(WorkingTogether, the_notice_of_a_trashed_folder_restores_it) {
    // The design gets a folder of its own first, so that trashing its folder doesn't concern the
    // project's root folder.
    run(L"Store.Colleague move Hinge Parts");
    colleague(L"trashFolder");
    waitUntil([] { return notices().find("Its folder is in the trash") != std::string::npos; });
    EXPECT_TRUE(Ks::NotificationStore::get()->activate(L"designUsedByOthers"));
    waitUntil([] { return notices().find("in the trash") == std::string::npos; });
    // The folder is looked up through the item once more, so this checks the folder in which the
    // design really lies after the restore.
    EXPECT_FALSE(service.folder(service.item(hinge)->folderId)->trashed);
}

TEST_F(WorkingTogether, the_notice_of_a_trashed_design_offers_saving_only_where_that_is_possible) {
    colleague(L"trash");
    waitUntil([] { return notices().find("Saving changes brings it back") != std::string::npos; });
    // From now on the design takes no saves, so the same notice must stop promising that saving
    // brings it back and point to restoring instead.
    run(L"Commands.Start EnableReadOnlyCmd");
    EXPECT_THAT(notices(), HasSubstr("It is in the trash. Restore it"));
    EXPECT_THAT(notices(), Not(HasSubstr("Saving changes")));
}

TEST_F(WorkingTogether, a_design_opens_offline_for_editing_whatever_others_have_saved_since) {
    // Both are copied before all documents are closed, as current() no longer leads to this design
    // afterwards.
    const std::wstring first = current()->url(), name = current()->documentName();
    run(L"Commands.Start CloseAllDocumentsCommand");
    // The connection is cut before the colleague saves, so the program can't learn of version 2.
    // What counts as the newest version below is therefore version 1, and it must open without a
    // version number and stay editable.
    run(L"Service.Cable out");
    online(false);
    colleague(L"save");
    // Reads the design's data from the service again, as the program does after a restart.
    Ks::CloudBrowser::Browser::get()->getFileById(hinge, true);
    run(L"Dashboard.OpenAttachmentCmd " + first);
    ASSERT_TRUE(current());
    EXPECT_EQ(current()->documentName(), name) << "no number, as it is the newest known version";
    EXPECT_FALSE(current()->isReadOnlyOnDisk());
    EXPECT_TRUE(current()->isCloudTipVersion());
    run(L"Service.Cable in");
    online(true);
    waitUntil([] { return notices().find("newer changes") != std::string::npos; });
    // The same open design stops being the latest as soon as the program hears of the colleague's
    // save. It hasn't been reopened in between.
    EXPECT_FALSE(current()->isCloudTipVersion());
}

TEST_F(WorkingTogether, a_file_that_was_uploaded_to_an_open_design_is_newer_than_it) {
    // The file has the name of the open design and goes to the same folder, so the import adds a
    // version to "Hinge" instead of creating another design. A new folder on the disk keeps the
    // name free for it.
    const auto file = Tests::newFolder() / "Hinge.v3d";
    run(L"Document.PartNumber H-2");
    run(L"Document.CopyToDesktop " + Ks::ToIString(file));
    const auto request = std::make_shared<Ks::JSONNode>();
    (*request)["parentFolder"] = ownProject().rootFolderId;
    Ks::Status status;
    EXPECT_TRUE(CloudFileStore::get()->importDocument(file, request, status, true));
    waitUntil([] { return notices().find("newer changes") != std::string::npos; });
    EXPECT_FALSE(current()->isCloudTipVersion());
}

TEST_F(WorkingTogether, an_outdated_copy_that_was_opened_offline_offers_the_latest_version_online) {
    run(L"Commands.Start CloseAllDocumentsCommand");
    // Here the colleague saves before the connection is lost, so the program already knows that
    // its copy is outdated. It opens the copy all the same, but mentions the newer version only
    // when that can be fetched.
    colleague(L"save");
    online(false);
    run(L"Dashboard.OpenAttachmentCmd " + Ks::ToIString(hinge));
    ASSERT_TRUE(current());
    EXPECT_FALSE(current()->isCloudTipVersion());
    EXPECT_THAT(notices(), Not(HasSubstr("newer changes")));
    online(true);
    waitUntil([] { return notices().find("newer changes") != std::string::npos; });
    EXPECT_THAT(notices(), HasSubstr("newer changes"));
}

TEST_F(WorkingTogether, saving_offline_is_possible_after_the_team_has_changed) {
    edit();
    run(L"Service.Cable out");
    online(false);
    // The list of projects changes while the program can't ask for it. What it had loaded before
    // must still count as available, or the save dialog would have no place to offer.
    run(L"Store.OpenProject Shed");
    auto* const browser = Ks::CloudBrowser::Browser::get();
    EXPECT_TRUE(browser->areProjectsAvailable().isOk());

    Ks::Store::Folder created;
    // Creates the subfolder directly in the service, behind the program's back. The parent folder
    // that the program knows is then outdated, yet asking for it must still give the files known
    // so far.
    ASSERT_TRUE(service.createFolder(ownProject().rootFolderId, "Lids", created).isOk());
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
    browser->getFolderById(ownProject().rootFolderId, folder);
    ASSERT_TRUE(folder);
    EXPECT_FALSE(folder->files().empty())
        << "the folder must list its files, or dialogs would say that there is nothing to insert";
}

TEST_F(WorkingTogether, saving_at_the_close_asks_about_a_deletion_and_a_newer_version_too) {
    Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose(true);
    // Each case pairs what the colleague does with the answer that agrees to save in spite of it.
    for (const auto& [step, answer] :
         {std::pair(L"trash", L"Bring Back and Save"), std::pair(L"save", L"Save As Latest")}) {
        colleague(step);
        edit();
        // Cancelling must keep both the document and its changes, so the second attempt starts
        // from the same state.
        run(L"Test.Answer Cancel");
        EXPECT_EQ(DocumentUtils::handleUnsavedDoc(current()), DocumentUtils::OpCode::keepOpen);
        EXPECT_TRUE(current()->isDirty());

        // The answers are prepared in the order in which the close asks: whether to save, then the
        // description of the version, then the special question about the deletion or the newer
        // version.
        run(L"Test.Answer Save");
        run(L"Test.Dialog save click");
        run(L"Test.Answer " + Ks::Strings::quote(answer));
        EXPECT_EQ(DocumentUtils::handleUnsavedDoc(current()), DocumentUtils::OpCode::done);
        // The reservation is released soon after the upload.
        waitUntil([&] { return CloudFileStore::get()->numQueuedFiles() == 0 && holder().empty(); });
        EXPECT_FALSE(service.item(hinge)->trashed);
    }
    // The versions are the fixture's, the user's that brought the design back, the colleague's,
    // and the user's that passed it. Trashing adds none.
    EXPECT_THAT(authors(), ElementsAre(me, me, "robin", me));
}

TEST_F(WorkingTogether, a_place_that_is_closed_while_the_save_is_described_is_told) {
    edit();
    // Archives the project at the moment a dialog appears, that is after the save has begun and
    // before the user confirms it. Returning false lets the dialog show as usual. Qt drops the
    // filter when this object is destroyed at the end of the test.
    struct : QObject {
        bool eventFilter(QObject* object, QEvent* event) override {
            if (event->type() == QEvent::Show && qobject_cast<QDialog*>(object))
                run(L"Store.DeleteProject " + Ks::Strings::quote(project) + L" /archive");
            return false;
        }
        Ks::IString project;
    } colleague;
    colleague.project = Ks::ToIString(ownProject().name);
    qApp->installEventFilter(&colleague);
    run(L"Test.Dialog save click");
    // The place was fine when the command started, so the refusal shows that it is checked again
    // after the dialog. The checks below make sure that nothing was queued and the changes are
    // still there.
    EXPECT_NE(codeOf(L"Commands.Start CyclonSaveCommand"), 0);
    EXPECT_THAT(notices(), HasSubstr("The project is archived. Use Save As"));
    EXPECT_TRUE(current()->isDirty());
    EXPECT_EQ(CloudFileStore::get()->numQueuedFiles(), 0);
}

TEST_F(WorkingTogether, a_newer_version_of_a_changed_reference_is_not_passed_unasked) {
    // The path is taken before the design is closed and later imports it into "Door" as a
    // reference.
    const Ks::IString path = Ks::Strings::quote(current()->path());
    current()->close();
    run(L"KuCommands.NewDocumentCmd");
    run(L"Dashboard.SaveCmd First Door");
    waitUntil([this] { return !current()->lineageUrl().empty(); });
    run(L"Commands.Start VeltraImportCommand path string::" + path);
    ASSERT_EQ(design()->rootComponent()->instances().size(), 1u);
    Ks::Document* const part =
        design()->rootComponent()->instances().at(0)->targetComponent()->asset()->document();
    // Stores the assembly together with its reference first, so that afterwards only the part has
    // changes and a newer version.
    run(L"Dashboard.SaveCmd Second");
    colleague(L"save");
    // Changes the part and not the active assembly, which edit() would do. Saving the assembly
    // includes its changed parts, so the part's newer version has to stop the whole save.
    change(part);
    ASSERT_TRUE(part->isDirty() && part->isCloud());
    EXPECT_NE(codeOf(L"Dashboard.SaveCmd Third"), 0);
    EXPECT_TRUE(part->isDirty());

    run(L"Test.Answer \"Save As Latest\"");
    run(L"Dashboard.SaveCmd Third");
    waitUntil([] { return CloudFileStore::get()->numQueuedFiles() == 0; });
    // These are the versions of the part, not of the assembly. Its third version came with the
    // save of "Door".
    EXPECT_THAT(authors(), ElementsAre(me, "robin", me));
}

TEST_F(WorkingTogether, an_open_assembly_keeps_its_component_when_that_is_saved_as_another_design) {
    const Ks::IString path = Ks::Strings::quote(current()->path());
    // Save As turns this same document object into the new design "Mine", as the last check shows.
    // The assembly that refers to the old design must not be carried along with it.
    const Ks::Document* const copy = current();
    run(L"KuCommands.NewDocumentCmd");
    run(L"Commands.Start VeltraImportCommand path string::" + path);
    const auto* const instance = design()->rootComponent()->instances().at(0);
    // Brings the part's tab to the front again, since the edit and Save As act on the active
    // document, which is the assembly after the import.
    Ku::SessionMgr::documentSession(copy)->activateDocument();
    colleague(L"reserve");
    edit();
    run(L"Test.Dialog editName Mine");
    run(L"Test.Dialog SaveButton click");
    run(L"Commands.Start CyclonSaveAsCommand");
    ASSERT_EQ(copy->documentName(), L"Mine");
    ASSERT_TRUE(instance->targetComponent());
    // The component must still be "Hinge", now in a document other than the one that has become
    // "Mine".
    EXPECT_EQ(Ks::ToHString(instance->targetComponent()->asset()->document()->lineageUrl()), hinge);
    EXPECT_EQ(current(), copy);
}

TEST_F(WorkingTogether, a_copy_on_this_computer_is_free_of_what_held_the_design_back) {
    // Two independent obstacles are set, the reservation and the missing permission. Saving to the
    // disk has to clear both, or the banner would still show one.
    colleague(L"reserve");
    run(L"Store.Colleague role Hinge reader");
    edit();
    const Ks::TemporaryFile copy("v3d");
    run(L"Commands.Start SaveDocumentAsCommand path string::" + Ks::ToIString(copy.path()));
    EXPECT_EQ(bannerText(), "");
    EXPECT_EQ(current()->projectId(), L"")
        << "the design is now a file on this computer, so it must not belong to a project";
    // Proves that the file can be changed and saved in place. A missing banner alone wouldn't show
    // that.
    edit();
    run(L"Document.Save");
    EXPECT_FALSE(current()->isDirty());
}

TEST_F(WorkingTogether, offline_saves_wait_for_the_release_and_become_the_latest_versions) {
    online(false);
    colleague(L"reserve");
    // Each pass makes a change and saves it, so two saves wait when the connection returns. They
    // must stay two versions and keep their order.
    for (const wchar_t* save : {L"Dashboard.SaveCmd Second", L"Dashboard.SaveCmd Third"}) {
        edit();
        run(save);
    }
    online(true);
    waitUntil([] { return notices().find("as soon as the design is editable") != std::string::npos; });
    EXPECT_FALSE(CloudFileStore::get()->isUploading())
        << "the upload waits for the colleague, so the exit must not wait for it";
    EXPECT_TRUE(current()->isReadOnly(ROType::reserved));
    EXPECT_THAT(notices(), Not(HasSubstr("Save As only"))) << "the changes are saved without that";
    edit();
    EXPECT_THAT(notices(), HasSubstr("Save As only")) << "these changes are not in the waiting saves";
    // Takes back the edit that the waiting saves don't contain, and with it the only reason for
    // advising Save As.
    current()->clearChange();
    EXPECT_THAT(notices(), Not(HasSubstr("Save As only")));

    colleague(L"save");
    colleague(L"release");
    // The colleague's save becomes version 2, so "Second" arrives as 3 and "Third" as 4. The open
    // design has to follow to the last of them.
    waitUntil([this] { return current()->url().ends_with(L"version=4"); });
    EXPECT_THAT(authors(), ElementsAre(me, "robin", me, me));
    EXPECT_TRUE(current()->isCloudTipVersion());
    // One notice replaces the other, but not necessarily in the same step. Both are therefore
    // awaited, the first to appear and the second to vanish.
    waitUntil([] { return notices().find("what was saved elsewhere meanwhile") != std::string::npos; });
    waitUntil([] { return notices().find("as soon as the design is editable") == std::string::npos; });
}

TEST_F(WorkingTogether, an_open_design_learns_of_a_rename_while_offline) {
    online(false);
    run(L"Store.Colleague rename Hinge Joint");
    // The old name stays while offline. The new one then reaches the open design by itself, and
    // taking it over must not count as a change of the user.
    EXPECT_EQ(current()->documentName(), L"Hinge");
    online(true);
    waitUntil([this] { return current()->documentName() == L"Joint"; });
    EXPECT_FALSE(current()->isDirty());
}

TEST_F(WorkingTogether, a_slow_service_is_heard_late_without_holding_up_the_edit) {
    run(L"Store.Answers slow 300 collaboration");
    edit();
    // The edit has returned before the service has answered, so the reservation isn't recorded
    // yet. If the edit waited for the service, this check would fail.
    EXPECT_EQ(holder(), "");
    waitUntil([this] { return holder() == me; });
}

TEST_F(WorkingTogether, tabs_and_lists_show_who_is_there) {
    using Ku::Commands::CollaborationUtil::pageData;
    // Adds up how many designs the events name, not how many events come.
    struct Listener : Ku::CollaborationChangeEventSite {
        void inUseByUpdate(Ks::InUseByEvent& event) override { designs += event.changes.size(); }
        std::size_t designs = 0;
    } listener;
    const Ks::Document* const open = current();
    EXPECT_EQ(avatarsOn(open), 0u);
    colleague(L"open");
    run(L"Collaboration.mockService true");
    run(L"Collaboration.addCollaboratorMock u1 " + open->lineageUrl());
    // The two users come from two sources: Robin is in the store and "u1" is in the mock service.
    // Both must be merged on the tab and, below, in the row of the list.
    EXPECT_EQ(avatarsOn(open), 2u);
    const Ks::JSONNode row("{}");
    Ks::CloudBrowser::Rows().file(row, *service.item(hinge));
    EXPECT_EQ(row["inUseBy"].stringify(), R"(["Robin Berg","u1"])");
    // Leaving the design and coming back must not add a second copy of the notice.
    run(L"KuCommands.NewDocumentCmd");
    Ku::SessionMgr::documentSession(open)->activateDocument();
    EXPECT_EQ(QByteArray::fromStdString(notices()).count("Multiple project members"), 1);
    run(L"KuCommands.NewDocumentCmd");
    EXPECT_THAT(notices(), Not(HasSubstr("Multiple project members"))) << "it isn't about the new design";
    // While another tab is active, this tab shows a single avatar although both users are still
    // there, as the page's data confirms below.
    EXPECT_EQ(avatarsOn(open), 1u);

    colleague(L"reserve");
    const Ks::JSONNode data = pageData(hinge);
    EXPECT_EQ(data["reserveUser"]["userName"].asHString(), "Robin Berg");
    EXPECT_THAT(data["reserveUser"]["userAvatarPath"].asHString(), testing::StartsWith("data:image/png"));
    EXPECT_EQ(data["inUsedByUserData"]["userAvatarList"].children().size(), 2u);
    // The page names Robin as the one who has reserved the design, so the list of the other names
    // must not repeat her. The avatars still include both users.
    EXPECT_THAT(data["inUsedByUserData"]["userNameList"].stringify(), Not(HasSubstr("Robin")));

    // The listener is subscribed and the folder is set before the refresh, because the refresh
    // sends the event for the designs in the current folder.
    Ku::CollaborationChangeEventSource::get()->subscribe(&listener);
    Ks::CollaborationDataStore::get()->currentFolderId(ownProject().rootFolderId);
    Ks::ICollaborationService::get()->refresh(true);
    EXPECT_EQ(listener.designs, 1u)
        << "a list that was just opened needs the event even if nothing has changed";

    // Who is present can't be known while offline, so that part of the data disappears. The
    // reservation stays, since it still decides whether the user can save.
    online(false);
    EXPECT_FALSE(pageData(hinge).exists("inUsedByUserData"));
    EXPECT_TRUE(pageData(hinge).exists("reserveUser"));
    colleague(L"close");
    run(L"Collaboration.mockService false");
    online(true);
    EXPECT_EQ(avatarsOn(open), 0u);
    // The notice belongs to the active design, so this tab has to be in front before the loop
    // looks for it.
    Ku::SessionMgr::documentSession(open)->activateDocument();
    // Four events that must each end the notice. Removing the member comes last, since the loop
    // undoes only the presence and the connection after a pass. A failure prints the index of the
    // case, from 0 to 3.
    const std::function<void()> ends[] = {[] { colleague(L"close"); }, [] { online(false); },
                                          [] { colleague(L"reserve"); },
                                          [this] { service.removeMember(ownProject().id, "robin"); }};
    for (const auto& end : ends) {
        colleague(L"open");
        EXPECT_THAT(notices(), HasSubstr("Multiple project members"));
        end();
        EXPECT_THAT(notices(), Not(HasSubstr("Multiple project members"))) << &end - ends;
        colleague(L"close");
        online(true);
    }

    run(L"Dashboard.OpenAttachmentCmd " + lampDrawing);
    // The first pass runs with the flag off and expects no avatar on the drawing, the second with
    // it on and expects one. The colleague leaves after each pass, so the second count starts from
    // zero.
    for (const std::size_t expected : {0u, 1u}) {
        Ks::FlagsManager::get()->set("ecad-ndm-p1", expected == 1);
        run(L"Store.Colleague open \"Desk Lamp Drawing\"");
        EXPECT_EQ(avatarsOn(current()), expected);
        run(L"Store.Colleague close \"Desk Lamp Drawing\"");
    }
    // The flag outlives this test, so it is set back for the tests that follow.
    Ks::FlagsManager::get()->set("ecad-ndm-p1", false);
}

TEST_F(WorkingTogether, a_tab_shows_who_uses_the_component_that_replaces_another) {
    // Makes the inherited tooltip function callable from the test by naming it in a public
    // section.
    struct Tab : Ku::Commands::DocumentTabEventHandler {
        using DocumentTabEventHandler::DocumentTabEventHandler;
        using DocumentTabEventHandler::documentToolTip;
    };
    // Kept because opening the lamp makes another document current, while the end of the test
    // still asks for this design's own tooltip.
    Ks::Document* const component = current();
    run(L"Dashboard.OpenAttachmentCmd " + deskLamp);
    edit();
    colleague(L"open");
    // The colleague is in "Hinge", which the lamp doesn't contain yet. After the replacement it
    // does, so the lamp's tab must count her without any new message from the service.
    EXPECT_EQ(avatarsOn(current()), 0u);
    selectFirstInstance();
    run(L"Commands.Start ReplaceComponentCommand path string::" + Ks::ToIString(hinge) +
        L" ReplaceAllInstances string::0");
    EXPECT_EQ(avatarsOn(current()), 1u);
    EXPECT_THAT(Ks::ToHString(Tab(current(), 0).documentToolTip()),
                HasSubstr("\nA component is in use by: Robin Berg"));
    EXPECT_THAT(Ks::ToHString(Tab(component, 0).documentToolTip()), HasSubstr("\nIn use by: Robin Berg"));
    // Undo brings the former component back, and with it the avatar has to go.
    run(L"Commands.Start UndoCommand");
    EXPECT_EQ(avatarsOn(current()), 0u);
}

TEST_F(WorkingTogether, each_banner_has_its_way_out) {
    run(L"Commands.Start EnableReadOnlyCmd");
    // The banner must come from what was stored with the design, not only from the command that
    // has just run.
    reopen();
    EXPECT_EQ(bannerText(), "Changes are not savable: Make Savable");
    edit();
    // A change that can't be saved must not keep colleagues out.
    EXPECT_EQ(holder(), "");
    banner().item(3)->definition()->onClicked();
    EXPECT_EQ(bannerText(), "");
    EXPECT_TRUE(canSave());

    run(L"Store.Colleague role Hinge reader");
    EXPECT_EQ(bannerText(), "Insufficient permission: Go to Veltra Team");
    EXPECT_EQ(holder(), "");
    Ks::HString opened;
    // Catches the address instead of opening it. The comma expression stores it and then returns
    // true. The default is put back right after the click, as the lambda refers to a local
    // variable.
    Ks::OS::opener([&](const Ks::HString& address) { return opened = address, true; });
    banner().item(3)->definition()->onClicked();
    Ks::OS::opener({});
    EXPECT_THAT(opened, HasSubstr("/g/projects/"));
    reopen();
    run(L"Store.Colleague role Hinge editor");
    EXPECT_EQ(bannerText(), "");
    EXPECT_FALSE(current()->isReadOnly());
    run(L"Store.DeleteProject \"" + Ks::ToIString(ownProject().name) + L"\"");
    EXPECT_EQ(bannerText(), "The project was deleted: Save As");

    run(L"Dashboard.OpenAttachmentCmd " + deskLamp);
    EXPECT_EQ(bannerText(), "Samples are not savable: Save As");
    // The banner is placed late, so its position is awaited: its center may be at most 9 pixels
    // beside the center of the canvas, measured in screen coordinates.
    waitUntil([] {
        const QWidget* const canvas = Ku::GraphicsCanvas::allCanvases().at(0);
        QRect place;
        return banner().rect(place) &&
               std::abs(place.center().x() - canvas->mapToGlobal(canvas->rect().center()).x()) < 10;
    });
    EXPECT_FALSE(banner().item(3)->enabled())
        << "Save As must be disabled, since a sample with components can only be copied";
    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"Commands.Start CyclonSaveAsCommand").code, 1);
    EXPECT_THAT(notices(), HasSubstr("“Copy” in the Data Panel"));
    edit();
    EXPECT_TRUE(banner().item(3)->enabled())
        << "Save As must be enabled now, since a copy of the stored sample would lack the changes";
    run(L"KuCommands.NewDocumentCmd");
    EXPECT_EQ(bannerText(), "");
}

TEST_F(WorkingTogether, a_design_knows_where_a_colleague_has_moved_it) {
    // Each obstacle below is taken back before the next one is set, so the banner's text can only
    // come from the one under test. The move itself needs no reopening, as the open design takes
    // over its new folder.
    run(L"Store.Colleague move Hinge Office");
    const Ks::HString office = service.item(hinge)->folderId, project = ownProject().id;
    EXPECT_EQ(Ks::ToHString(current()->parentFolderUrn()), office);
    service.trashFolder(office);
    EXPECT_EQ(bannerText(), "The folder was deleted: Save As");
    // The second argument, false, takes the trashing back; archiveProject() works in the same way
    // below.
    service.trashFolder(office, false);
    EXPECT_EQ(bannerText(), "");
    service.archiveProject(project);
    EXPECT_EQ(bannerText(), "The project is archived: Save As");
    service.archiveProject(project, false);
    EXPECT_EQ(bannerText(), "");
    colleague(L"convert");
    EXPECT_EQ(bannerText(), "Configurations follow their design: Save As");
    reopen();
    EXPECT_EQ(bannerText(), "Configurations follow their design: Save As");
    // Opens version 1 by its own address. That it isn't the latest state must win over the reason
    // shown before for the same design.
    run(L"Dashboard.OpenAttachmentCmd " + Ks::ToIString(Ks::Store::versionId(hinge, 1)));
    EXPECT_EQ(bannerText(), "This is not the latest state: Save As");
    EXPECT_EQ(tabs().back(), L"Hinge (Configuration 1 v1)");
}

TEST_F(WorkingTogether, other_files_can_be_deleted_without_looking_up_all_open_designs) {
    const Ks::HString other = addFile({.folderId = ownFolder(), .name = "Other", .extension = "v3d"});
    const Ks::IString place = current()->parentFolderUrn();
    // A marker that no lookup would return. It survives as long as nobody refreshes this design's
    // folder, so it shows whether deleting another file touches it. Renaming the design itself
    // must replace the marker by the real place.
    current()->parentFolderUrn(L"not looked up");
    EXPECT_TRUE(service.trashItem(other).isOk());
    EXPECT_EQ(current()->parentFolderUrn(), L"not looked up");
    EXPECT_TRUE(service.renameItem(hinge, "Hinge 2").isOk());
    EXPECT_EQ(current()->parentFolderUrn(), place);
}

TEST_F(WorkingTogether, no_new_design_comes_while_the_only_one_makes_room_for_its_latest_version) {
    // Without Home, closing the last design would leave the window empty, which could bring up a
    // new design. The refresh closes the only one before it opens the latest version, so this is
    // the critical case.
    run(L"Test.OverrideLaunchParameters HomeAvailable off");
    colleague(L"save");
    ASSERT_EQ(documents->documents(), 1);
    run(L"Commands.Start CyclonRefreshDocumentCommand");
    // Runs what was postponed during the refresh, where an unwanted new design would show up.
    Ks::Application::get()->tasks()->executeAll();
    EXPECT_EQ(tabs(), std::vector<Ks::IString>{L"Hinge"});
    run(L"Test.OverrideLaunchParameters HomeAvailable reset");
}

TEST_F(WorkingTogether, a_sample_takes_changes_and_says_why_they_are_not_saved) {
    run(L"Dashboard.OpenAttachmentCmd " + lampArm);
    auto* const details =
        Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"CyclonOpenDetailsCommand");
    EXPECT_TRUE(details->isAvailable(Ku::CommandContext::activeContext(Ku::CommandContext::menu)));
    details->onClicked();
    EXPECT_THAT(notices(), HasSubstr("This is a sample file."));
    selectFirstInstance();
    run(L"KuCommands.RenameCommand Strut");
    EXPECT_TRUE(current()->isDirty());
    // Triggers the shortcut objects that the window has for Ctrl+S, so it works even where the
    // save command is unavailable. It returns the notices as they are after the key press.
    const auto pressSave = [this] {
        for (QShortcut* keys : window()->findChildren<QShortcut*>()) {
            if (keys->key() == QKeySequence("Ctrl+S"))
                Q_EMIT keys->activated();
        }
        return notices();
    };
    EXPECT_THAT(pressSave(), HasSubstr("Use Save As"));

    // Prepared for the dialog that the banner's button opens below. Saving through it turns the
    // sample into the user's own design, which is clean, editable and without a banner.
    run(L"Test.Dialog editName Strut");
    run(L"Test.Dialog SaveButton click");
    banner().item(3)->definition()->onClicked();
    EXPECT_FALSE(current()->isDirty());
    EXPECT_FALSE(current()->isReadOnly());
    EXPECT_EQ(bannerText(), "");

    run(L"Dashboard.OpenAttachmentCmd " + lampDrawing);
    EXPECT_THAT(pressSave(), HasSubstr("use Copy")) << "Save As is disabled";
}

TEST_F(WorkingTogether, why_a_reserved_design_is_not_saved_is_not_told_beside_another_one) {
    colleague(L"reserve");
    waitUntil([this] { return current()->isReadOnly(); });
    // Reports Ctrl+S as pressed while its command is unavailable, which is what makes the program
    // explain itself.
    Ku::ShortcutEvent save("Ctrl+S");
    Ku::ShortcutEventSource::get()->fireUnavailable(save);
    EXPECT_THAT(notices(), HasSubstr("is editing this design"));
    // The explanation speaks of "this design", so it must go as soon as another one is in front.
    run(L"KuCommands.NewDocumentCmd");
    EXPECT_THAT(notices(), Not(HasSubstr("is editing this design")));
}

TEST_F(WorkingTogether, of_several_banners_the_last_of_the_highest_priority_is_shown) {
    using Host = Ku::DocumentModeToolbar;
    // Registers a toolbar whose only item is a label of 400 letters, far too long for the window,
    // so that it has to be shortened. Item 0 is that label; it asks for at least 50 and leaves 100
    // of the width reserved.
    struct Banner : Host::ToolbarDefinition {
        Banner(const char* id, int priority) : ToolbarDefinition(Ks::UniqueString::find(id, true), priority) {
            Ku::ToolbarManager::get()
                ->add(id)
                ->addItem({}, Ku::ToolbarItem::label)
                ->text(Ks::IString(400, L'm'));
        }
        void onUpdateToolbarAppearanceAndContent() override {}
        int elidedItemIndex() const override { return 0; }
        int minimumItemWidth() const override { return 50; }
        int reservedWidth() const override { return 100; }
    } first("first", 1), second("second", 1), low("low", 0);
    const auto shown = [] {
        std::string ids;
        for (const char* id : {"first", "second", "low"})
            ids += Ku::ToolbarManager::get()->visible(id) ? id : "";
        return ids;
    };
    // "low" is pushed after "second" but has the lower priority, and "first" is pushed twice.
    // Pushing it again must not move it in front of "second", which has the same priority.
    for (Banner* banner : {&first, &second, &low, &first})
        Host::pushToolbarDefinition(*banner);
    EXPECT_EQ(shown(), "second");
    waitUntil([&] {
        QRect place;
        // The long text has to be cut far enough to leave at least 90 pixels to the window's right
        // edge.
        return second.toolbar()->rect(place) && place.right() <= window()->geometry().right() - 90;
    });
    // In a canvas that is narrower than the toolbar's minimum, the toolbar must not be wider than the canvas.
    second.adjustToolbarWidthForPositioning(0, second.toolbar()->size().width(), 40);
    // The canvas is 40 wide here and the minimum is 50, so the canvas has to win.
    EXPECT_LE(second.toolbar()->item(0)->width(), 40);
    // Removing a banner uncovers the next in rank: "first" with priority 1, then "low" with 0.
    Host::removeToolbarDefinition(second);
    EXPECT_EQ(shown(), "first");
    Host::removeToolbarDefinition(first);
    EXPECT_EQ(shown(), "low");
}

TEST_F(WorkingTogether, the_mock_dialog_reserves_and_releases_a_referenced_design) {
    run(L"Dashboard.OpenAttachmentCmd " + deskLamp);
    // The referenced design is what gets reserved, while the avatar appears on the tab of the lamp
    // that contains it.
    const Ks::Document* const part =
        design()->rootComponent()->instances().at(0)->targetComponent()->asset()->document();
    const auto start = [] {
        run(L"Commands.Start CollaborationMockDebugCmd");
        return Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
    };
    auto* command = start();
    // Captures `command` by reference, so after the second start it looks for the inputs of the
    // new command.
    const auto input = [&](const wchar_t* key) { return command->commandInputSet()->find(key); };
    EXPECT_FALSE(command->commit()) << "nothing is selected, so OK must be refused";
    selectFirstInstance();
    EXPECT_EQ(input(L"infoInUseByMock")->info()->name(), L"In Use By (Implicit)");
    ASSERT_TRUE(command->commit());
    EXPECT_TRUE(part->isReadOnly(ROType::reserved));
    EXPECT_EQ(avatarsOn(current()), 1u);
    EXPECT_THAT(notices(), HasSubstr("<b>Mock</b>"));

    command = start();
    // One simulated user exists, so the dialog proposes the next id, "u2". Switching to removal
    // must turn that into the last existing one, "u1", and disable the reservation input.
    EXPECT_EQ(input(L"infoInpCollabUserId")->valueText(), L"u2");
    input(L"infoRemoveCollabMock")->valueFromText(L"true");
    EXPECT_EQ(input(L"infoInpCollabUserId")->valueText(), L"u1");
    EXPECT_FALSE(input(L"infoReservationMock")->enabled());
    ASSERT_TRUE(command->commit());
    // Removing the simulated user also lifts the reservation made in that user's name.
    EXPECT_FALSE(part->isReadOnly(ROType::reserved));
    EXPECT_EQ(avatarsOn(current()), 0u);

    // Replays adding and removing a user from a file, where the input is set by command instead of
    // through the objects above. It starts from zero avatars and must end there.
    const auto script = Tests::newFolder() / "script.txt";
    Ks::FileUtil::writeFile(script,
                            "Commands.Start CollaborationMockDebugCmd\n"
                            "Commands.Start CommitCommand\n"
                            "Commands.Start CollaborationMockDebugCmd\n"
                            "Commands.SetInput infoRemoveCollabMock true\n"
                            "Commands.Start CommitCommand\n");
    run(L"Transcripting.Replay " + Ks::ToIString(script));
    EXPECT_EQ(avatarsOn(current()), 0u) << "the simulated users must be removed";
}
