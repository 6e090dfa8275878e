#include "Platform/Base/Application.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/MessageBoxDetails.h"
#include "UI/Client/Sessions/RecentDocumentMgr.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"

#include <QtCore/QTimer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>

#include <fcntl.h>
#include <sys/file.h>

using namespace Ks;
using CloudService::CloudFileStore;
using testing::HasSubstr;
using testing::Not;

namespace {

class Opening : public Tests::DesignsInProject {
protected:
    // Joins the current notices into one text, a line for each as "heading: message", so a test
    // can look for a phrase without knowing which notice has it. Notices from earlier steps are
    // included as long as the store keeps them.
    static HString notices() {
        IString all;
        for (const NotificationInfo& notice : NotificationStore::get()->getNotifications())
            all += notice.heading + L": " + notice.message + L"\n";
        return ToHString(all);
    }
    // Asks the queue for one more answer. If it has one, a question that the test prepared for was
    // not asked.
    static bool allAnswered() {
        IString left;
        return !Ku::ScriptedAnswers::get()->take(left);
    }
    // The result of the search is used without a check, so the id must belong to a registered
    // command.
    static bool isAvailable(const wchar_t* id) {
        return Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(id)->isAvailable(
            Ku::CommandContext::activeContext(Ku::CommandContext::menu));
    }
    /// Saves the design in a new file on this computer, and returns the path.
    static IString fileOf(Document* design) {
        // The folder is new for each call, so the fixed file name can't collide with an earlier
        // one.
        const IString path = ToIString(Tests::newFolder() / "Loose.v3d");
        Status status;
        EXPECT_TRUE(design->saveAs(path, status));
        // Closed here so that a later openFile() has to read the file. The caller must not use the
        // design after this.
        design->close();
        return path;
    }
    // Returns null if the file can't be opened. The status is dropped, so tests look for the
    // reason in notices().
    static Document* openFile(const IString& path) {
        Status status;
        return OpenDocumentUtil::openDocument(path, {}, status, false);
    }
    /// Moves the design into a colleague's project, which everybody can join. Nothing remains in the cache.
    Store::Project moveOutOfReach(const HString& name) {
        // The order counts: the user joins the project to be able to move the design there, and
        // loses the role on it only afterwards. The cache is cleared last, so the next opening has
        // to ask the service.
        closeAll();
        run("Store.OpenProject Commons");
        // Takes the first project that can be joined, which relies on the command above having
        // made one available.
        const Store::Project commons =
            service.joinableProjects(CloudBrowser::Browser::get()->currentHubId()).at(0);
        EXPECT_TRUE(service.joinProject(commons.id).isOk());
        EXPECT_TRUE(service.moveItem(item(name, home).id, commons.rootFolderId).isOk());
        run("Store.Colleague role " + name + " none");
        Tests::clearCache();
        return commons;
    }
    /// While this object exists, the user cancels everything that takes long.
    class Impatience {
    public:
        // A timer looks every 100 ms for a visible progress window and clicks its cancel button.
        // As it needs nothing but a running event loop, it also works while a command waits in a
        // loop of its own.
        Impatience() {
            look_.callOnTimeout([] {
                for (QWidget* window : QApplication::topLevelWidgets()) {
                    if (window->objectName() == "LongWorkProgress" && window->isVisible())
                        window->findChild<QAbstractButton*>("cancel")->click();
                }
            });
            look_.start(100);
        }

    private:
        // The timer ends with the object, so the scope of an Impatience sets how long the user is
        // impatient.
        QTimer look_;
    };
    /// Returns whether the dialog for public links was shown. If another dialog says why not, `refusal` gets
    /// its text.
    static bool share(const HString& lineage, QString* refusal = nullptr) {
        // The command below waits while a dialog is open, so a timer looks at the active dialog
        // every 50 ms and closes it.
        bool wasShown = false;
        QTimer watch;
        watch.callOnTimeout([&] {
            QWidget* const dialog = QApplication::activeModalWidget();
            if (dialog && dialog->objectName() == "QTSimpleSharingDlg")
                wasShown = dialog->close();
            // Another dialog is read and closed only if the caller passed `refusal`. Without it,
            // such a dialog is left to the queued answers and clicks.
            if (auto* const text =
                    dialog && refusal ? dialog->findChild<QLabel*>("content_label") : nullptr) {
                *refusal = text->text();
                dialog->close();
            }
        });
        watch.start(50);
        // The link is for version 1 of the design, whatever the newest version is.
        run("Commands.Start SimpleSharingPublicLinkCommand isOpenedDoc string::false versionUrn string::" +
            Store::versionId(lineage, 1));
        return wasShown;
    }
};

/// The message boxes that the user has seen.
struct Questions : Ku::MessageBoxEventSite {
    // Subscribing in the constructor means that boxes shown before the object exists are not in
    // the list.
    Questions() { Ku::MessageBoxEventSource::get()->subscribe(this); }
    void messageBoxShown(Ku::MessageBoxEvent& event) override {
        // Events of other types arrive here as well, and the cast passes over them.
        if (const auto* const shown = dynamic_cast<Ku::MessageBoxShowEvent*>(&event))
            all.push_back(shown->getDetails());
    }
    std::vector<Ku::MessageBoxDetails> all;
};

}  // namespace

// The colleague's save makes version 2, but the service is still processing it, so only version 1
// can be had. A refresh has to fail and keep the open design, while opening offers the previous
// version. The second part refuses the download itself instead.
TEST_F(Opening, GoesBackToAnEarlierVersionWhileTheNewestCantBeHad) {
    const HString lever = ToHString(design("Lever")->lineageId());
    run("Store.Colleague save Lever");
    run("Store.Processing Lever");
    run("Test.Answer OK");
    EXPECT_EQ(attempt("Commands.Start CyclonRefreshDocumentCommand").code, 1);
    EXPECT_TRUE(allAnswered());
    ASSERT_TRUE(shown()) << "the design must stay open";
    closeAll();

    // The same question is answered in two ways: Cancel must open nothing, and "Open Previous"
    // must open version 1.
    run("Test.Answer Cancel");
    EXPECT_FALSE(open(lever));
    run("Test.Answer \"Open Previous\"");
    const Document* const previous = open(lever);
    ASSERT_TRUE(previous);
    EXPECT_EQ(ToHString(previous->url()), Store::versionId(lever, 1));
    EXPECT_FALSE(previous->isCloudTipVersion());
    closeAll();

    for (const bool hasGraph : {false, true}) {
        Utility::openWithRGEnabled.set(hasGraph);
        // 429 is the HTTP status for too many requests. Here version 1 opens at once with a
        // notice, without a question.
        run("Store.Answers 429 0 download");
        ASSERT_TRUE(open(lever));
        EXPECT_EQ(ToHString(shown()->url()), Store::versionId(lever, 1));
        EXPECT_THAT(notices(), HasSubstr("due to heavy system load. Opening a cached"));
        // The notice is deleted so that the second pass can't succeed with the text from the
        // first.
        NotificationStore::get()->deleteNotification(L"OpeningCachedDesign");
        closeAll();
        // With 424 there is no way back to the cached version, so nothing opens. If the setting is
        // on, a message box needs its OK as well, and allAnswered() shows that it came.
        run("Store.Answers 424 0 download");
        if (hasGraph)
            run("Test.Answer OK");
        EXPECT_FALSE(open(lever));
        EXPECT_TRUE(allAnswered());
    }
    run("Store.Answers good");

    run("Store.Processing Lever /done");
    EXPECT_EQ(ToHString(open(lever)->url()), Store::versionId(lever, 2));
}

// Version 2 is still being processed and the cache is empty, so "Open Previous" has to download
// version 1. Cancelling that download must end the opening with a notice.
TEST_F(Opening, ThePreviousVersionCanBeCancelledLikeTheNewest) {
    const HString lever = ToHString(design("Lever")->lineageId());
    run("Store.Colleague save Lever");
    run("Store.Processing Lever");
    closeAll();
    Tests::clearCache();
    struct SlowFromHere : Ku::MessageBoxEventSite {
        SlowFromHere() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        // Downloads become slow only when the question appears. What comes before it runs at full
        // speed, and the cancel hits the download of version 1.
        void messageBoxShown(Ku::MessageBoxEvent&) override { run("Store.Answers slow 600000 download"); }
    } question;
    const Impatience impatience;
    run("Test.Answer \"Open Previous\"");
    EXPECT_FALSE(open(lever));
    EXPECT_THAT(notices(), HasSubstr("has been manually canceled"));
    run("Store.Answers good");
    run("Store.Processing Lever /done");
}

// The queued OK would answer a message box. It must still be there at the end, which shows that
// the user's own cancel brought up no message.
TEST_F(Opening, CancellingTheDownloadOfTheNewestVersionNeedsNoMessage) {
    design("Lever");
    run("Store.Colleague save Lever");
    run("Store.Answers slow 600000 download");
    run("Test.Answer OK");
    {
        // The block ends the clicking before the results are checked.
        const Impatience impatience;
        EXPECT_EQ(attempt("Commands.Start CyclonRefreshDocumentCommand").code, 1);
    }
    EXPECT_FALSE(allAnswered()) << "there was a message";
    EXPECT_TRUE(shown());
    run("Store.Answers good");
}

// The downloads are slow and each click is a task of its own, so later clicks can arrive while an
// earlier design is still on its way. The tabs must follow the clicks all the same.
TEST_F(Opening, SeveralDesignsGetTabsInTheOrderOfTheClicks) {
    const std::vector<IString> designs{design("Ada")->lineageId(), design("Bob")->lineageId(),
                                       design("Cyd")->lineageId()};
    closeAll();
    Tests::clearCache();
    run("Store.Answers slow 300 download");
    // The loop variable is captured by value, as the tasks run after the loop has ended.
    for (const IString& clicked : designs)
        Application::get()->tasks()->add([clicked] {
            Ku::CommandContext context(Ku::CommandContext::page);
            context.addArgument("fileUri", clicked);
            Ku::CommandDefinitionMgr::get()->executeCommand(L"CyclonOpenAttachmentCommand", context);
        });
    // The last design clicked must end up in front. By then the others need their tabs too, which
    // the comparison below checks.
    Tests::waitUntil([&] { return shown() && shown()->lineageId() == designs.back(); });
    std::vector<IString> tabs;
    for (const auto& session : Ku::SessionMgr::documentSessions())
        tabs.push_back(session->document()->lineageId());
    EXPECT_EQ(tabs, designs);
}

// While one design is downloading, a script asks for another. The command has to return with its
// design open and shown, since the next line of a script would work on it.
TEST_F(Opening, AScriptHasItsDesignAtOnceWhileAnotherOneIsOpened) {
    const IString clicked = design("Ada")->lineageId(), used = design("Bob")->lineageId();
    closeAll();
    Tests::clearCache();
    run("Store.Answers slow 300 download");
    bool isOpen = false;
    // The task is queued first and gets its turn while open() below waits for the slow download.
    Application::get()->tasks()->add([&] {
        run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + ToHString(used));
        isOpen = shown() && shown()->lineageId() == used;
    });
    EXPECT_TRUE(open(ToHString(clicked)));
    // The task refers to local variables, so the test must not end before both designs are open.
    Tests::waitUntil([&] { return Ku::SessionMgr::documentSessions().size() == 2; });
    EXPECT_TRUE(isOpen);
}

// Opening a design must replace its picture if that is empty, online as well as offline.
TEST_F(Opening, DrawsAPictureAgainThatAPowerFailureHasCutOff) {
    const HString lever = ToHString(design("Lever")->lineageId());
    closeAll();
    const auto file = CloudFileStore::get()->fileById(lever)->localPath;
    for (const bool isOffline : {false, true}) {
        // An empty file takes the place of the picture, which lies beside the cached design and
        // differs from it only in the extension.
        FileUtil::writeFile(std::filesystem::path(file).replace_extension("png"), "");
        OfflineFileCache::get()->offlineStatus(isOffline ? OfflineFileCache::offline
                                                         : OfflineFileCache::online);
        EXPECT_TRUE(open(lever));
        EXPECT_FALSE(CloudService::pictureBeside(file).empty()) << isOffline;
        closeAll();
    }
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
}

// Checks two things: the recent list belongs to a user, and cancelling an opening resets the state
// of the file in the browser.
TEST_F(Opening, ListsDesignsAsRecentAndFreesCancelledOnes) {
    const HString lever = ToHString(design("Lever")->lineageId());
    design("Pin");
    closeAll();
    // Pin was made after Lever, so Lever leads the list only if opening it counts.
    open(lever);
    EXPECT_EQ(Ku::RecentDocumentMgr::get()->recentDocuments(1).at(0)->displayName(), L"Lever");
    const HString user = OptionMgr::get()->userFolderId();
    // Under another user's folder id the list must be empty. The old id is put back for the steps
    // that follow.
    OptionMgr::get()->userFolderId("somebody else");
    EXPECT_TRUE(Ku::RecentDocumentMgr::get()->recentDocuments(1).empty());
    OptionMgr::get()->userFolderId(user);

    auto* const browser = CloudBrowser::Browser::get();
    const auto file = browser->getFileById(lever);
    // The state is set by hand, since no opening is really running. The command with the cancel
    // argument has to return it to complete.
    browser->setFileStatus(lever, CloudBrowser::File::opening);
    attempt("Commands.Start CyclonOpenAttachmentCommand CancelOpenAttachmentCmd string::1 extUrn string::" +
            lever);
    EXPECT_EQ(file->status(), CloudBrowser::File::complete);
}

// Pin is neither cached nor within reach while offline. The same reason has to appear as a notice
// when the design is opened and as the command's message when it is inserted into another one.
TEST_F(Opening, TellsOfflineWhatIsNotHereAndDoesNotListItAsRecent) {
    const HString pin = ToHString(design("Pin")->lineageId());
    closeAll();
    Tests::clearCache();
    // Making Pin may have listed it as recent. It is removed first, so the empty list at the end
    // shows that the failed attempts didn't add it.
    service.removeRecent(pin);
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    attempt("Commands.Start CyclonOpenAttachmentCommand extUrn string::" + pin);
    const char* const reason = "It is not on this computer. Go online";
    EXPECT_THAT(notices(), HasSubstr(reason));
    run("Document.Create VeltraAssetType");
    EXPECT_THAT(ToHString(attempt("Commands.Start VeltraImportCommand path string::" + pin).message),
                HasSubstr(reason));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    EXPECT_TRUE(service.recents().empty());
    // The added 0 turns the id into one that no project has, so online the reason must be a
    // different one.
    EXPECT_THAT(ToHString(attempt("Commands.Start VeltraImportCommand path string::" + pin + "0").message),
                HasSubstr("It is no longer in its project"));
}

// The state in the project counts more than the cached file: once the tab is closed, a design in
// the trash must not open from its copy.
TEST_F(Opening, ADeletedDesignStaysClosedThoughACopyIsHere) {
    const HString pin = ToHString(design("Pin")->lineageId());
    ASSERT_TRUE(service.trashItem(pin).isOk());
    EXPECT_TRUE(open(pin)) << "the design is already open with changes, so it must be shown";
    closeAll();
    EXPECT_FALSE(open(pin));
    EXPECT_THAT(notices(), HasSubstr("in the trash"));
    // With false as second argument, trashItem() takes the design out of the trash again.
    ASSERT_TRUE(service.trashItem(pin, false).isOk());
    EXPECT_TRUE(open(pin));
}

// Checks that nothing keeps the document or its asset alive after the tab was closed, including
// what activateDocument() may have stored.
TEST_F(Opening, ADesignLeavesTheMemoryWhenItIsClosed) {
    const HString lever = ToHString(design("Lever")->lineageId());
    closeAll();
    run("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + lever);
    ASSERT_TRUE(shown());
    // These references don't keep their objects alive and turn empty when the objects are gone.
    const PassiveRef<Document> document(shown());
    const PassiveRef<Asset> asset(shown()->activeAsset());
    Ku::Commands::Utils::DocumentUtils::activateDocument(shown());
    shown()->close();
    // The objects may go a little after close() has returned, so there is a limited wait. The two
    // checks below then tell which of them is left.
    Ks::waitFor([&] { return !document && !asset; }, 2000);
    EXPECT_FALSE(document);
    EXPECT_FALSE(asset);
}

// Closing the tab must end the session of the lever but keep its document, because the assembly
// still shows it as a component.
TEST_F(Opening, AnAssemblyKeepsAComponentWhoseDesignIsClosed) {
    const HString lever = ToHString(design("Lever")->lineageId());
    const Document* const assembly = design("Frame", {shown()});
    const Comp::ComponentInstance* const component = root(assembly)->instances().at(0);
    for (const bool changed : {false, true}) {
        SCOPED_TRACE(changed ? "with changes that are given up" : "as it was saved");
        Document* const part = open(lever);
        if (changed)
            addBody(part, L"Tower", 8);
        part->close();
        EXPECT_FALSE(Ku::SessionMgr::documentSession(part));
        ASSERT_TRUE(component->targetComponent());
        // The lever was saved with one body. In the second pass the Tower makes it two, and giving
        // up the changes has to bring it back to one.
        EXPECT_EQ(component->targetComponent()->children<Geometry::Body>().size(), 1U);
        EXPECT_TRUE(component->linkInfo()->toDocument()->openedForReference());
    }
    const Document* const part = component->linkInfo()->toDocument();
    // The command names the document by its id, so it can reach one that has no tab.
    run("Document.Close " + std::to_string(part->sessionWideID()));
    EXPECT_EQ(documents->documentsByLineage(ToIString(lever)).size(), 1U)
        << "the command must not close a component that the assembly shows";
    closeAll();
    // Once the assembly is closed too, nothing needs the component any more and no document may
    // remain.
    EXPECT_EQ(documents->documents(), 0);
}

// Lever and Frame each exist twice, in the project and as an exported file. An assembly must take
// its component from where it comes from itself.
TEST_F(Opening, OnlyExportedCopiesShowEachOther) {
    Document* const lever = design("Lever");
    Document* const frame = design("Frame", {lever});
    const HString id = ToHString(frame->lineageId());
    const IString original = lever->path();
    const auto folder = Tests::newFolder();
    const IString leverCopy = ToIString(folder / "Lever.v3d"), frameCopy = ToIString(folder / "Frame.v3d");
    Status status;
    ASSERT_TRUE(lever->saveCopyAs(leverCopy, status) && frame->saveCopyAs(frameCopy, status));
    closeAll();
    const auto componentOf = [](const Document* assembly) {
        return root(assembly)->instances().at(0)->linkInfo()->toDocument()->path();
    };
    // The copy of the lever is opened first, so it is at hand as a wrong match when the project's
    // frame opens later.
    ASSERT_TRUE(openFile(leverCopy));
    EXPECT_EQ(componentOf(openFile(frameCopy)), leverCopy);
    EXPECT_EQ(componentOf(open(id)), original)
        << "the design from the project must use the component from the project, not the copy in a file";

    // Now the exported copy itself is inserted into a new assembly, which is stored beside it and
    // read again.
    run("Document.Create VeltraAssetType");
    run("Commands.Start VeltraImportCommand path string::" + ToHString(leverCopy));
    const HString assembly = (folder / "Assembly.v3d").string();
    run("Document.Save " + assembly);
    closeAll();
    EXPECT_EQ(componentOf(openFile(ToIString(assembly))), leverCopy)
        << "a copy that was inserted must not be replaced by its design";
}

TEST_F(Opening, AssembliesOfSeveralLevelsCloseOneRightAfterTheOther) {
    Document* const lever = design("Lever");
    Document* const frame = design("Frame", {lever});
    Document* const machine = design("Machine", {frame});
    // Only the lever is changed. Closing it must drop the Tower everywhere, so the frame shows one
    // body again instead of two.
    addBody(lever, L"Tower", 8);
    machine->close();
    // The frame shows the stored lever again. The machine's scene, which contains the frame, may still exist
    // and must not be updated any more.
    lever->close();
    EXPECT_EQ(root(frame)->instances().at(0)->targetComponent()->bodies().size(), 1U);
}

// The same change to the lever is harmless while the lever has a tab of its own, and would be lost
// when only the assembly holds it.
TEST_F(Opening, ClosingAnAssemblyAsksOnlyAboutChangesThatWouldBeLost) {
    const HString lever = ToHString(design("Lever")->lineageId());
    Document* const assembly = design("Frame", {shown()});
    struct Question : Ku::MessageBoxEventSite {
        Question() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { text = ToHString(event.box->text()); }
        HString text;
    } question;
    // Calls the handler without closing anything and returns the text of the box it showed, or an
    // empty text if there was none.
    const auto askAbout = [&](Document* closing) {
        // Without this, the text of an earlier question would pass for that of the current one.
        question.text.clear();
        IDocMgmtHandler::notifyClosingDirtyDocuments({closing});
        return question.text;
    };
    Document* const part = open(lever);
    addBody(part, L"Tower", 8);
    EXPECT_EQ(askAbout(assembly), "")
        << "the component remains open in its own tab, so closing the assembly must not ask about it";
    EXPECT_THAT(askAbout(part), HasSubstr("Lever"));
    part->close();

    // The lever has no tab any more, so this change exists only inside the assembly. The assembly
    // itself is unchanged, which is why the question must not name Frame.
    addBody(root(assembly)->instances().at(0)->targetComponent()->asset()->document(), L"Tower", 8);
    EXPECT_THAT(askAbout(assembly), AllOf(HasSubstr("Lever"), Not(HasSubstr("Frame"))));
}

TEST_F(Opening, AComponentThatIsAFileHasTheNameOfItsFile) {
    const auto folder = Tests::newFolder();
    design("Lever");
    run("Document.SaveAs \"" + (folder / "Lever.v3d").string() + '"');
    closeAll();
    // The file is renamed outside the program, so a name kept inside it would still be Lever. The
    // component has to show the new file name.
    std::filesystem::rename(folder / "Lever.v3d", folder / "Handle.v3d");
    const Document* const rack = newDesign(L"Rack");
    run("Commands.Start VeltraImportCommand path string::" + (folder / "Handle.v3d").string());
    run("Document.SaveAs \"" + (folder / "Rack.v3d").string() + '"');
    EXPECT_EQ(root(rack)->instances().at(0)->linkInfo()->toDocument()->displayName(), L"Handle");
}

TEST_F(Opening, DesignsFollowTheirNamesInTheProject) {
    Document* const lever = design("Lever");
    Document* const frame = design("Frame", {lever});
    // The body gets a step of its own, so a single undo takes it back.
    TransactionScope step(lever->transactionMgr(), L"Tower");
    addBody(lever, L"Tower", 8);
    step.commit();
    // The new name arrives from the service some time after the call, hence the wait below.
    ASSERT_TRUE(service.renameItem(ToHString(lever->lineageId()), "Handle").isOk());
    Tests::waitUntil([&] { return lever->displayName() == L"Handle"; });
    EXPECT_TRUE(lever->isDirty());
    ASSERT_TRUE(lever->transactionMgr()->undo());
    EXPECT_FALSE(lever->isDirty()) << "the new name is no unsaved change, so after Undo there must be none";

    // A second instance of the lever shows that both follow the new name and keep their numbers,
    // as "Handle:1" and "Handle:2".
    query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())->insert(lever, root(frame), {});
    Ku::BrowserModel browser(nullptr);
    browser.asset(frame->activeAsset());
    for (int i : {0, 1})
        EXPECT_EQ(browser.index(ObjectPath(root(frame)->instances().at(std::size_t(i)))).data().toString(),
                  "Handle:" + QString::number(i + 1));
}

// Follows one component through three states: renamed in the project, saved by the user, and then
// overtaken by a colleague's save.
TEST_F(Opening, TheDesignOfAComponentOpensInItsNewestState) {
    const HString lever = ToHString(design("Lever")->lineageId());
    const HString frame = ToHString(design("Frame", {shown()})->lineageId());
    closeAll();
    ASSERT_TRUE(service.renameItem(lever, "Handle").isOk());
    Document* const assembly = open(frame);
    Comp::ComponentInstance* const component = root(assembly)->instances().at(0);
    // Opens the component's design as a user would from the assembly. The assembly is activated
    // first, since the selection is that of the active session.
    const auto openComponent = [&] {
        activate(assembly);
        Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(ObjectPath(component))});
        run("Commands.Start CyclonOpenAttachmentCommand");
    };
    openComponent();
    EXPECT_EQ(shown()->displayName(), L"Handle");
    EXPECT_EQ(service.recents(1).at(0).id, lever);
    // This save makes version 2, and the assembly already shows it because both use the same
    // state.
    addBody(shown(), L"Tower", 8);
    save(shown());
    openComponent();
    EXPECT_THAT(notices(), Not(HasSubstr("not latest")))
        << "the assembly already shows the component's newest state, so there must be no notice";
    shown()->close();

    // The colleague's save becomes version 3, after the first one and the user's own. Now the
    // component is behind, so a notice is due, the newest version opens, and the assembly has to
    // switch to it as well.
    run("Store.Colleague save Handle");
    openComponent();
    EXPECT_THAT(notices(), HasSubstr("not latest"));
    EXPECT_EQ(ToHString(shown()->url()), Store::versionId(lever, 3));
    EXPECT_TRUE(shown()->isCloudTipVersion());
    EXPECT_EQ(component->linkInfo()->toDocument(), shown());
}

// Fetching the newest version would drop the unsaved Tower. The same document has to open instead,
// with a notice that there are newer changes.
TEST_F(Opening, AnOutdatedComponentWithChangesOpensAsItIs) {
    design("Lever");
    const HString frame = ToHString(design("Frame", {shown()})->lineageId());
    closeAll();
    Comp::ComponentInstance* const component = root(open(frame))->instances().at(0);
    Document* const changed = component->linkInfo()->toDocument();
    run("Store.Colleague save Lever");
    // The program learns of the colleague's save with a delay. Before that, the component would
    // still count as the newest version.
    Tests::waitUntil([&] { return !changed->isCloudTipVersion(); });
    addBody(changed, L"Tower", 8);
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(ObjectPath(component))});
    run("Commands.Start CyclonOpenAttachmentCommand");
    EXPECT_EQ(shown(), changed);
    EXPECT_THAT(notices(), AllOf(Not(HasSubstr("will open the latest")), HasSubstr("newer changes to")));
}

// The two failures need different advice, so each must be reported with its own reason.
TEST_F(Opening, TellsDamagedFilesFromLockedOnes) {
    const auto path = Tests::newFolder() / "Half.v3d";
    // The content begins like a zip archive and then stops, as in a file that was written only in
    // part.
    FileUtil::writeFile(path, "PK half");
    EXPECT_FALSE(openFile(ToIString(path)));
    EXPECT_THAT(notices(), HasSubstr("The design can't be read"));

    // A lock from flock() belongs to the open file description. It therefore also holds against
    // another open() in this same process, which lets the test play the other program.
    const int writer = ::open(path.c_str(), O_RDWR);
    ::flock(writer, LOCK_EX);
    // The file is still damaged, so the notice about another program shows that the lock is
    // noticed too.
    EXPECT_FALSE(openFile(ToIString(path)));
    ::close(writer);
    EXPECT_THAT(notices(), HasSubstr("Close it in the program that uses it"));
}

TEST_F(Opening, WarnsOfInstancesWithoutComponentUnlessThatIsSwitchedOff) {
    Document* const broken = newDesign(L"Broken");
    // The instance points to the id 9999, which no component has, and so becomes one without a
    // component.
    broken->activeAsset()
        ->create<Comp::ComponentInstance>(root(broken), L"Ghost:1")
        ->set("target", std::int64_t(9999));
    const IString path = fileOf(broken);
    // The same file is opened twice, so only this switch can explain the difference in the
    // notices.
    run("Document.RefsValidation /off");
    // Closed at once, so that the second opening has to read and check the file again.
    openFile(path)->close();
    EXPECT_THAT(notices(), Not(HasSubstr("doesn't contain")));
    run("Document.RefsValidation /on");
    EXPECT_TRUE(openFile(path));
    // The number counts the instances concerned, here the single Ghost.
    EXPECT_THAT(notices(), HasSubstr("doesn't contain: 1"));
}

// With /NoUI the design becomes the current document without being shown. Activating it by its key
// must then show it.
TEST_F(Opening, ShowsWhatAScriptHasOnlyReadWhenItIsActivated) {
    run("Document.Open \"" + ToHString(fileOf(newDesign(L"Quiet"))) + "\" /NoUI");
    Document* const quiet = documents->currentDocument();
    // The key goes to whichever document is current, so it has to be set right after the opening.
    run("Document.AssociateCurDocWithKey quiet");
    EXPECT_NE(shown(), quiet);
    run("Document.ActivateDocByKey quiet");
    EXPECT_EQ(shown(), quiet);
}

// The pin is in a project that the user could join. After the click on the button for that, the
// opening has to go on without another request.
TEST_F(Opening, GoesOnAfterJoiningTheProjectOfAComponent) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    moveOutOfReach("Pin");
    click({L"joinProjBtn"});
    // The result isn't used, because the design may appear only after open() has returned. The
    // wait below covers both cases.
    open(holder);
    Tests::waitUntil([] { return shown() != nullptr; });
    ASSERT_TRUE(shown());
    EXPECT_TRUE(root(shown())->instances().at(0)->targetComponent());
}

// The holder has two versions, and the older one is asked for. Joining must lead on to that
// version rather than to the newest, and it must be read-only.
TEST_F(Opening, ShowsTheChosenVersionAfterJoiningTheProjectOfAComponent) {
    Document* const holder = design("Holder", {design("Pin")});
    const HString first = ToHString(holder->url());
    addBody(holder, L"Rib", 2);
    save(holder);
    moveOutOfReach("Pin");
    click({L"joinProjBtn"});
    open(first);
    Tests::waitUntil([] { return shown() != nullptr; });
    ASSERT_TRUE(shown());
    EXPECT_EQ(ToHString(shown()->url()), first);
    EXPECT_TRUE(shown()->isReadOnlyOnDisk());
}

// Here the missing component interrupts sharing instead of opening. After joining, the dialog for
// the public link still has to appear.
TEST_F(Opening, LikeSharingGoesOnAfterJoiningTheProjectOfAComponent) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    moveOutOfReach("Pin");
    click({L"joinProjBtn"});
    EXPECT_TRUE(share(holder));
}

// What can't be brought back must not block the assembly, while a component that still exists
// somewhere must.
TEST_F(Opening, ShowsAnAssemblyWithoutTheComponentsThatAreDeletedForGood) {
    const HString pin = ToHString(design("Pin")->lineageId());
    // Bolt is passed first and becomes instance 0, which the last check relies on.
    const HString holder = ToHString(design("Holder", {design("Bolt"), open(pin)})->lineageId());
    moveOutOfReach("Pin");
    run("Store.DeleteProject Commons");
    EXPECT_EQ(MissingXRefUtil::whyMissing(pin)->getReason(), LinkMgmtType::deletedProject);
    ASSERT_TRUE(open(holder));
    EXPECT_THAT(notices(), HasSubstr("<b>Pin</b>: Its project was deleted"));
    // Nothing is left to look for, so no notice may offer a link to find the design.
    EXPECT_THAT(NotificationStore::get()->getNotifications(),
                testing::Each(testing::Field(&NotificationInfo::linkText, Not(HasSubstr(L"Find")))));
    QString refusal;
    // Opening without the component is allowed, but sharing is not. The text of the dialog that
    // says so is read through `refusal`.
    EXPECT_FALSE(share(holder, &refusal));
    EXPECT_THAT(refusal.toStdString(), testing::AllOf(HasSubstr("from a deleted project"),
                                                      HasSubstr("<b>Pin</b>"), HasSubstr("choose another")));

    // What is still somewhere keeps the design closed, and the dialog says how to get it.
    moveOutOfReach("Bolt");
    click({L"joinProjBtn"});
    open(holder);
    Tests::waitUntil([] { return shown() != nullptr; });
    ASSERT_TRUE(shown());
    EXPECT_TRUE(root(shown())->instances().at(0)->targetComponent());
}

// The restore fails the first time and works the second time. A script has to stop after the
// failure, since its next line would otherwise work on some other design.
TEST_F(Opening, RestoresTheSourceOfADrawingFromTheTrash) {
    const HString pin = ToHString(design("Pin")->lineageId());
    const HString drawing = ToHString(drawingOf(open(pin), "Pin Drawing")->lineageId());
    closeAll();
    ASSERT_TRUE(service.trashItem(pin).isOk());
    Tests::clearCache();
    const HString line = "Commands.Start CyclonOpenAttachmentCommand fileUri string::" + drawing;
    // 503 is the HTTP status for a service that is unavailable, here only for the restore.
    run("Store.Answers 503 0 restore");
    click({L"restoreBtn"});
    // The line is replayed from a file because replay() reports through its status whether the
    // script could go on.
    const auto script = Tests::newFolder() / "open.txt";
    FileUtil::writeFile(script, line);
    Status refused;
    TranscriptMgr::get()->replay(script, refused);
    EXPECT_TRUE(refused.isError()) << "the next line would change another design";
    EXPECT_THAT(ToHString(refused.toString()), HasSubstr("service"));
    EXPECT_FALSE(shown());
    // The same line now has to restore the pin and then open the drawing, which is the design that
    // was asked for.
    run("Store.Answers good");
    click({L"restoreBtn"});
    run(line);
    ASSERT_TRUE(shown());
    EXPECT_EQ(ToHString(shown()->lineageId()), drawing);
    EXPECT_FALSE(service.item(pin)->trashed);
}

// Only the owner of the project can help here, so the request has to be addressed to that person
// and has to name the project.
TEST_F(Opening, AsksForTheSourceOfADrawingThatIsOutOfReach) {
    Document* const source = design("Pin");
    const HString pin = ToHString(source->lineageId());
    const HString drawing = ToHString(drawingOf(source, "Pin Drawing")->lineageId());
    const Store::Project project = moveOutOfReach("Pin");
    HString asked;
    // Catches the address that would be opened and reports success. It refers to the local
    // `asked`, so it must be taken away again before the test ends.
    OS::opener([&](const HString& address) { return asked = address, true; });
    click({L"requestBtn"});
    EXPECT_FALSE(open(drawing));
    OS::opener({});
    // The mail address is part of another address and therefore encoded, with "%40" for "@".
    EXPECT_THAT(asked, HasSubstr(Uri::urlencode(service.user(project.ownerId)->email)));
    EXPECT_THAT(asked, HasSubstr(project.name));
    // The web page that the banner above the source opens tells it too.
    EXPECT_THAT(Store::missingDetailsPage(project.id + "/data//" + Base64::encodeURLSafeBase64(pin)),
                HasSubstr("ask " + service.user(project.ownerId)->name()));
}

// Neither the service nor the cache has the source any more, so the drawing must be shown from
// what its own file contains.
TEST_F(Opening, ShowsADrawingAlsoWhenItsSourceIsDeletedForGood) {
    const HString drawing = ToHString(drawingOf(design("Pin"), "Pin Drawing")->lineageId());
    moveOutOfReach("Pin");
    run("Store.DeleteProject Commons");
    Tests::clearCache();
    EXPECT_TRUE(open(drawing));
}

// The cover derives from two sources that both change later. It has to keep the old shape of the
// lost one and still follow the other.
TEST_F(Opening, ShowsADerivedDesignAlsoWhenItsSourceIsDeletedForGood) {
    Document *const pin = design("Pin"), *const rod = design("Rod");
    activate(newDesign(L"Cover"));
    run("Document.Derive Pin");
    run("Document.Derive Rod");
    const HString cover = save(shown(), "Cover");
    // Both sources get a newer version than the one that the cover was saved with.
    for (Document* const source : {pin, rod}) {
        addBody(source, L"Tower", 8);
        save(source);
    }
    moveOutOfReach("Pin");
    run("Store.DeleteProject Commons");
    Tests::clearCache();
    ASSERT_TRUE(open(cover));
    ASSERT_EQ(root(shown())->instances().size(), 2u);
    // Instance 0 comes from Pin. Its shape has to be there although the source can't be read.
    EXPECT_FALSE(root(shown())->instances().at(0)->bounds().isEmpty());
    EXPECT_TRUE(share(cover));
    // The update reports the lost source but must not stop at it: the Tower of height 8 still has
    // to arrive from Rod.
    EXPECT_THAT(ToHString(attempt("Commands.Start XRefsBUComputeCmd").message),
                HasSubstr("Pin: Its project was deleted"));
    EXPECT_EQ(root(shown())->instances().at(1)->bounds().size().z, 8) << "the other source still exists";
}

// A source in the trash can still be brought back, so the drawing stays closed if the user
// cancels. After the restore it opens without a question.
TEST_F(Opening, NeedsASourceThatIsNotInTheTrash) {
    const HString drawing = ToHString(drawingOf(design("Pin"), "Pin Drawing")->lineageId());
    closeAll();
    const HString pin = item("Pin", home).id;
    ASSERT_TRUE(service.trashItem(pin).isOk());
    click({L"cancelBtn"});
    EXPECT_FALSE(open(drawing)) << "the drawing is in the trash, so its cached file must not open";
    ASSERT_TRUE(service.trashItem(pin, false).isOk());
    EXPECT_TRUE(open(drawing));
}

// An archived project blocks the design itself, but an assembly from another project may go on
// using the cached component.
TEST_F(Opening, NamesArchivedProjects) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    Store::Project old;
    ASSERT_TRUE(service.createProject(CloudBrowser::Browser::get()->currentHubId(), "Old", old).isOk());
    const HString pin = item("Pin", home).id;
    ASSERT_TRUE(service.moveItem(pin, old.rootFolderId).isOk());
    ASSERT_TRUE(service.archiveProject(old.id).isOk());
    EXPECT_FALSE(open(pin)) << "the project is archived, so the cached file must not open";
    EXPECT_THAT(notices(), HasSubstr("Its project is archived"));
    EXPECT_TRUE(open(holder)) << "the assembly must open with the cached component";
    closeAll();
    Tests::clearCache();
    // With the cache cleared, the component can't be had from anywhere. This answer opens the
    // assembly with an instance that has no component.
    Ku::ScriptedAnswers::get()->add(L"Open Without Them");
    Document* const without = open(holder);
    ASSERT_TRUE(without);
    EXPECT_FALSE(root(without)->instances().at(0)->targetComponent());
    addBody(without, L"Plate", 2);
    // Saving in this state must not drop the link to the component, which has to be back once the
    // project is no longer archived.
    save(without);
    closeAll();
    Tests::clearCache();
    ASSERT_TRUE(service.archiveProject(old.id, false).isOk());
    ASSERT_TRUE(open(holder));
    EXPECT_TRUE(root(shown())->instances().at(0)->targetComponent()) << "the save must keep the component";
}

// When the user signs out while a dialog is open, the command behind it has to give up: no
// document may remain and no notice may appear.
TEST_F(Opening, SigningOutDuringAQuestionOpensNothing) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    const HString bolt = ToHString(design("Bolt")->lineageId());
    const HString lever = ToHString(design("Lever")->lineageId());
    addBody(shown(), L"More", 2);
    run("Commands.Start AutoSaveFilesCommand");
    // The recovery copy has to outlast the closing, so the designs are closed while this is set.
    AutoSaveController::get()->remoteTermination(true);
    closeAll();
    AutoSaveController::get()->remoteTermination(false);
    ASSERT_TRUE(service.trashItem(item("Pin", home).id).isOk());
    Tests::clearCache();
    Ku::ScriptedAnswers::get()->automated(false);
    // Opens three designs: one asks about its recovery copy, one shows its download, and one reports a
    // missing component.
    for (const HString& urn : {lever, bolt, holder}) {
        // Only the bolt's download is slow, since its progress is the dialog that the test waits
        // for.
        ASSERT_TRUE(service.answers(urn == bolt ? "slow" : "good", 60000, "download").isOk());
        bool isOut = false;
        QTimer watch;
        watch.callOnTimeout([&] {
            // exchange() returns the old value, so the user is signed out at the first dialog and
            // not again on later ticks.
            if (QApplication::activeModalWidget() && !std::exchange(isOut, true))
                BaseAuth::globalInstance()->logOut();
        });
        watch.start(50);
        attempt("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + urn);
        // Without a dialog the checks below would prove nothing.
        EXPECT_TRUE(isOut) << urn;
        EXPECT_EQ(documents->documents(), 0) << urn;
        EXPECT_EQ(notices(), "") << urn;
        watch.stop();
        // The next pass needs a user who is signed in and online.
        BaseAuth::globalInstance()->login(false);
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    }
}

// The assembly is closed while its component is still being downloaded. The end of that download
// must not bring it back.
TEST_F(Opening, ADesignThatIsClosedWhileItsDamagedComponentComesAnewStaysClosed) {
    Document* const component = design("Pin");
    const IString file = component->path();
    const HString holder = ToHString(design("Holder", {component})->lineageId());
    closeAll();
    // The damaged cache file forces a new download of the component, and the slow answer leaves
    // the time to close the assembly.
    ASSERT_TRUE(FileUtil::writeFile(toPath(file), "damaged").isOk());
    ASSERT_TRUE(service.answers("slow", 60000, "download").isOk());
    struct : DocumentEventSite {
        // Reacts to the first document that is half open. It is closed in a task and not during
        // the event, and the strong reference keeps it alive until then.
        void documentHalfOpened(DocumentEvent& event) override {
            if (const StrongRef<Document> document = event.document(); !std::exchange(isClosing, true))
                Application::get()->tasks()->add(
                    [document] {
                        document->close();
                        // Only after the close may the download finish, which is the moment that
                        // the test is about.
                        EXPECT_TRUE(LocalService::get()->answers("good").isOk());
                    },
                    "Ctrl+W");
        }
        bool isClosing = false;
    } user;
    DocumentEventSource::get()->subscribe(&user);
    open(holder);
    EXPECT_EQ(documents->documents(), 0);
}

using Designs = Opening;

// A save turns the configurations into something else, so the table is gone afterwards. If the
// save fails, the table and the typed name must both still be there.
TEST_F(Designs, KeepTheTypedNameAndTheirConfigurationsWhenTheirSaveFails) {
    Document* const lever = newDesign(L"Untitled");
    addBody(lever, L"Block", 1);
    run("Configurations.Add Long");
    run("Test.Answer Standard");
    const auto cache = CloudFileStore::get()->cacheDirectory();
    std::filesystem::remove_all(cache);
    // A plain file in the place of the cache directory makes writing into it fail.
    FileUtil::writeFile(cache, "in the way");
    run("Test.Dialog editName Lever");
    click({L"SaveButton"});
    EXPECT_EQ(attempt("Commands.Start CyclonSaveCommand").code, 1);
    EXPECT_TRUE(ConfigurationTable::of(lever));

    std::filesystem::remove(cache);
    std::filesystem::create_directories(cache);
    // The name isn't typed again. Lever has to come from the failed attempt.
    run("Test.Answer Standard");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveCommand");
    waitForUploads();
    EXPECT_THAT(names(home), testing::Contains("Lever"));
    EXPECT_FALSE(ConfigurationTable::of(lever));

    run("Configurations.Add Long");
    run("Test.Answer Standard");
    // A later save of the same design fails in another way, inside withoutQueue(), and must leave
    // the table alone too.
    withoutQueue([] { EXPECT_EQ(attempt("Dashboard.SaveCmd Second").code, 1); });
    EXPECT_TRUE(ConfigurationTable::of(lever));
}

// Tall is in front all the time while Flat is saved and opened behind it. A picture taken from the
// visible view would show the wrong design.
TEST_F(Designs, GetTheirOwnPicturesWhileAnotherOneIsShown) {
    Document* const behind = design("Flat");
    addBody(design("Tall"), L"Tower", 9);
    const IString path = behind->path();
    const auto picture = toPath(path).replace_extension("png");
    // Returns the content of the picture and deletes the file, so each call tells whether a
    // picture was written since the last one.
    const auto takePicture = [&] {
        const HString taken = FileUtil::readTextFile(picture).value_or("none");
        std::filesystem::remove(picture);
        return taken;
    };
    // Discards the picture from the first save.
    takePicture();
    addBody(behind, L"Pin", 2);
    // The session is passed on explicitly, as the command would otherwise have no hint that it is
    // to save the design behind.
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument(Ku::CommandContext::documentSessionArgumentName(),
                        Ku::SessionMgr::documentSession(behind));
    Ku::Commands::CommandRun(L"SaveDocumentCommand", context);
    const HString own = DesignFile::readPreview(path);
    // Compared inside EXPECT_TRUE, so a failure doesn't print the data of two pictures.
    EXPECT_TRUE(takePicture() == own) << "after a save, the picture must be the preview in the file";

    waitForUploads();
    behind->close();
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    OpenDocumentUtil::OpenDocumentParams params{
        .filePath = path, .displayName = L"Flat", .isCloud = true, .activate = false};
    Status status;
    EXPECT_TRUE(OpenDocumentUtil::openDocument(params, status));
    EXPECT_TRUE(takePicture() == own)
        << "after opening the design offline, the picture must be the preview in the file";
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
}

// Saving a component under a new name has to replace one instance or all that share its design,
// leave the original alone, and work again from a recording.
TEST_F(Designs, GetACopyOfTheirOwnWithSaveAsAndReplace) {
    Document* const pin = design("Pin");
    // Three instances of one design let the test tell replacing one from replacing all.
    Document* const holder = design("Holder", {pin, pin, pin});
    const auto select = [&](int instance) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {LogicalSelection::make(ObjectPath(root(holder)->instances().at(instance)))});
    };
    const auto replace = [&](int instance, const char* name) {
        select(instance);
        run(HString("Test.Dialog editName ") + name);
        click({L"SaveButton"});
        run("Commands.Start SaveAsAndReplaceCommand");
        waitForUploads();
    };
    const auto shownIn = [&](int instance) {
        return root(holder)->instances().at(instance)->linkInfo()->toDocument()->documentName();
    };
    replace(0, "Short");
    EXPECT_EQ(shownIn(0), L"Short");
    EXPECT_EQ(shownIn(1), L"Pin");
    // This click is queued ahead of those in replace(), so the next dialog gets it first.
    // Instances 1 and 2 still share Pin and both change, while 0 already shows Short.
    click({L"ReplaceAllInstancesButton"});
    replace(1, "Long");
    EXPECT_EQ(shownIn(2), L"Long");
    replace(1, "Longer");
    EXPECT_EQ(shownIn(2), L"Longer") << "the choice to replace all instances must be remembered";
    EXPECT_THAT(names(home), testing::IsSupersetOf({"Pin", "Short", "Long", "Longer"}));
    // The original must not get a new version from the copies made of it.
    EXPECT_EQ(service.versions(ToHString(pin->lineageId())).size(), 1u);
    EXPECT_EQ(shown(), holder);

    const auto script = Tests::newFolder() / "steps.txt";
    // Records two steps: saving instance 0 as a new design, and replacing instance 1 by the
    // existing Pin.
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    replace(0, "Recorded");
    select(1);
    run("Test.Dialog folderTable Pin");
    click({L"SaveButton"});
    run("Commands.Start ReplaceComponentCommand");
    TranscriptMgr::get()->endRecording();
    const auto shownNow = [&] { return std::pair(shownIn(0), shownIn(1)); };
    EXPECT_EQ(shownNow(), std::pair(IString(L"Recorded"), IString(L"Pin")));
    // One undo for each of the recorded steps leads back to Short and Longer.
    run("Commands.Start UndoCommand");
    run("Commands.Start UndoCommand");
    EXPECT_EQ(shownNow(), std::pair(IString(L"Short"), IString(L"Longer")));
    // The replay saves Recorded once more, so the design from the recording is put away first.
    ASSERT_TRUE(service.trashItem(item("Recorded", home).id).isOk());
    Status status;
    TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString()) << *FileUtil::readTextFile(script);
    EXPECT_EQ(shownNow(), std::pair(IString(L"Recorded"), IString(L"Pin")));
}

// Inserting a design into itself is impossible, so the dialog must leave out Holder, the design
// made last and thus the one in front.
TEST_F(Designs, AreNotOfferedAsTheirOwnComponents) {
    design("Pin");
    design("Holder");
    const auto picker = Ku::QTDestinationsDlg::create(Ku::QTDestinationsDlg::eInsertDocument);
    picker->setFilter("v3d");
    picker->setFolderUrn(home);
    // The task runs while doModal() waits, and again as long as it returns false. The missing
    // Holder means something only once the table is filled, which the entry Pin shows.
    Application::get()->tasks()->add(LambdaTask::make([&] {
        const auto* const table = picker->findChild<QTableWidget*>("folderTable");
        const auto isListed = [&](const char* name) {
            return table && !table->findItems(name, Qt::MatchExactly).isEmpty();
        };
        if (!isListed("Pin"))
            return false;
        EXPECT_FALSE(isListed("Holder"));
        picker->reject();
        return true;
    }));
    click({L"nothing"});  // there is no such widget, so the dialog stays open until the task closes it
    picker->doModal();
}

// An assembly that is kept offline is of no use without its components. While the pin is still
// being processed, the request has to fail and must leave the holder unmarked.
TEST_F(Designs, AreAvailableOfflineOnlyWithTheirComponents) {
    const HString holder = ToHString(design("Holder", {design("Pin")})->lineageId());
    closeAll();
    auto* const store = CloudFileStore::get();
    Tests::clearCache();
    run("Store.Processing Pin");
    EXPECT_THAT(ToHString(store->makeAvailableOffline(holder).toString()), HasSubstr("not yet available"));
    EXPECT_FALSE(store->fileById(holder)->keepOffline);
    run("Store.Processing Pin /done");
    EXPECT_TRUE(store->makeAvailableOffline(holder).isOk());
    EXPECT_TRUE(store->fileById(holder)->keepOffline);
}

// The save is still in the queue and the cache is empty. The opened design must nevertheless have
// the component that was inserted just before the save.
TEST_F(Designs, ShowTheNewComponentsOfASaveThatWaitsAlsoAfterTheCacheWasDeleted) {
    const HString pin = ToHString(design("Pin")->lineageId());
    for (const bool isNew : {false, true}) {
        Document* const holder = isNew ? newDesign(L"New") : design("Holder");
        // The upload is slowed before the save, so it can't arrive before the cache is cleared.
        run("Store.Answers slow 60000 upload");
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + pin);
        // The first word describes the version. A new design also needs a name, which is the
        // second word.
        run(isNew ? "Dashboard.SaveCmd Waiting New" : "Dashboard.SaveCmd Waiting");
        const HString lineage = ToHString(holder->lineageId());
        closeAll();
        Tests::clearCache();
        EXPECT_TRUE(root(open(lineage))->instances().front()->linkInfo()->toDocument()) << isNew;
        // Lets the waiting save arrive before the next pass begins.
        run("Store.Answers good");
        waitForUploads();
    }
}

// Goes through the ways out of a refused upload: saving elsewhere, being unable to because a
// component belongs to another team, and being able to again.
TEST_F(Designs, KeepTheirRefusedUploadUntilTheyAreSavedElsewhere) {
    struct Question : Ku::MessageBoxEventSite {
        Question() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { buttons = event.box->buttons(); }
        std::vector<IString> buttons;
    } question;
    // Shows the dialog for a refused upload directly. The result is true if the design was saved
    // elsewhere and false if the user only opened it.
    const auto saveElsewhere = [&](const IString& path, const HString& answer = "Save As") {
        run("Test.Answer \"" + answer + '"');
        return CloudBrowser::Aggregator::get()->getUIHelperInterface()->showUploadPermissionDeniedDialog(
            {L"Refused", L"Gears", {}, path});
    };
    Document* const pin = design("Pin");
    const IString path = pin->path();
    const HString holder = ToHString(design("Holder", {pin})->lineageId());
    closeAll();
    run("Test.Dialog editName Mine");
    click({L"SaveButton"});
    EXPECT_TRUE(saveElsewhere(path));
    waitForUploads();
    EXPECT_EQ(open(item("Mine", home).id), shown());
    EXPECT_EQ(shown()->documentName(), L"Mine");

    closeAll();
    Store::Hub team;
    Store::Project elsewhere;
    ASSERT_TRUE(service.createHub("Other", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Elsewhere", elsewhere).isOk());
    // The holder's component now belongs to another hub, and a save elsewhere would be refused for
    // that reason. So the box may offer nothing but Open.
    ASSERT_TRUE(service.moveItem(item("Pin", home).id, elsewhere.rootFolderId).isOk());
    Tests::clearCache();
    EXPECT_FALSE(saveElsewhere(open(holder)->path(), "Open"));
    EXPECT_EQ(question.buttons, std::vector<IString>{L"Open"}) << "Save As would refuse the design";
    run("KuCommands.AddNamedViewCmd");
    EXPECT_THAT(ToHString(attempt("Commands.Start CyclonSaveAsCommand").message), HasSubstr("choose Save."));
    EXPECT_THAT(notices(), HasSubstr("from other team hubs"));

    // The project with the pin moves into the user's own hub, which makes saving the holder
    // elsewhere possible again.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    ASSERT_TRUE(service.moveProject(elsewhere.id, ownProject().hubId).isOk());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    run("Test.Dialog editName Rest");
    click({L"SaveButton"});
    EXPECT_TRUE(saveElsewhere(shown()->path())) << "its component is in the same team again";
}

// One answer can stand for several designs refused at the same time, but it must not reach saves
// that are made later.
TEST_F(Designs, AreAskedAboutOnceForEachRefusedSave) {
    const std::vector<Document*> both{design("Pin"), design("Gear")};
    const auto isAsked = [](const Document* design) {
        bool wasShown = false;
        QTimer user;
        // Plays the user who clicks Open in the box. If no box comes up, nothing is clicked and
        // the result stays false.
        user.callOnTimeout([&] {
            const QWidget* const box = QApplication::activeModalWidget();
            for (auto* const button : box ? box->findChildren<QPushButton*>() : QList<QPushButton*>()) {
                // The text of a button can contain "&", which marks its shortcut key.
                if (button->text().remove('&') == "Open") {
                    wasShown = true;
                    button->click();
                }
            }
        });
        user.start(5);
        // A script would be asked about each save.
        Ku::ScriptedAnswers::get()->automated(false);
        CloudBrowser::Aggregator::get()->getUIHelperInterface()->showUploadPermissionDeniedDialog(
            {L"Refused", L"Gears", {}, design->path()});
        Ku::ScriptedAnswers::get()->automated(true);
        return wasShown;
    };
    const auto saveBoth = [&] {
        run("Store.Answers slow 60000 upload");
        for (Document* const design : both) {
            addBody(design, L"Tip", 1);
            activate(design);
            run("Dashboard.SaveCmd Changed");
        }
        // The role changes only when both saves are in the queue, so both are refused for the same
        // reason.
        run("Store.Colleague role Pin reader");
    };
    // The question about Pin also settles Gear. When Pin itself is refused once more, the question
    // has to come again.
    saveBoth();
    EXPECT_TRUE(isAsked(both[0]));
    EXPECT_FALSE(isAsked(both[1])) << "the answer was for both";
    EXPECT_TRUE(isAsked(both[0]));
    run("Store.Colleague role Pin administrator");
    run("Store.Answers good");
    waitForUploads();

    // In the second round Gear comes first. It was spared before, but only for a save that has
    // arrived in the meantime.
    saveBoth();
    EXPECT_TRUE(isAsked(both[1])) << "the answer was for the save that has arrived";
    run("Store.Colleague role Pin administrator");
    run("Store.Answers good");
    waitForUploads();
}

// Two saves wait offline for a project that is then deleted. Stored elsewhere, the design must
// still have the description, the milestone and the part number that the user gave.
TEST_F(Designs, KeepDescriptionAndNameOfAWaitingSaveThatIsStoredElsewhere) {
    Store::Project gears;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Gears", gears).isOk());
    CloudBrowser::Browser::get()->setLastUsedProjectId(gears.id);
    // Offline, the saves stay in the queue, so the project can vanish before the first one
    // arrives.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    Document* const pin = newDesign(L"Pin");
    addBody(pin, L"Block", 1);
    run("Document.PartNumber P-1");
    run("Dashboard.SaveCmd First Pin");
    addBody(pin, L"Tip", 1);
    // The second save is a milestone named Release with the description Second.
    run("Commands.Start CyclonSaveCommand isMilestoneChecked string::true MilestoneName string::Release " +
        Ku::Commands::CyclonNewItemCmdDef::labelArgument()->name() + " string::Second");
    run("Store.DeleteProject Gears");
    run("Test.Answer \"Save As\"");
    // The dialog has to offer a folder that still exists. All answers must be ready before the
    // program goes online, because that starts the uploads that are refused.
    CloudBrowser::Browser::get()->setCurrentFolderPath({home});
    click({L"SaveButton"});
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    // testing::Value() turns the matcher into a plain bool that can be polled.
    Tests::waitUntil([&] { return testing::Value(names(home), testing::Contains("Pin")); });
    waitForUploads();
    const auto stored = service.version(item("Pin", home).tipVersionId());
    EXPECT_EQ(stored->description, "Second");
    EXPECT_EQ(stored->milestone, "Release");
    // Both waiting saves are taken along, so the newest has the number 2.
    EXPECT_EQ(stored->number, 2);
    EXPECT_EQ(PartNumbers::of(*pin), L"P-1") << "the design has never been elsewhere";
}

// Saves that were refused move to the new place one by one with their descriptions, while a change
// made after them stays unsaved.
TEST_F(Designs, TakeAllRefusedSavesAlongButNoUnsavedChanges) {
    Store::Project gears;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Gears", gears).isOk());
    CloudBrowser::Browser::get()->setLastUsedProjectId(gears.id);
    Document* const pin = design("Pin");
    // Leaves two saves in the queue and one change that was not saved, all on top of the version
    // that is already in the project.
    const auto refuse = [&] {
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
        for (const char* const save : {"Second", "Third"}) {
            addBody(pin, L"Tip", 1);
            run(HString("Dashboard.SaveCmd ") + save);
        }
        addBody(pin, L"Unsaved", 1);
        CloudBrowser::Browser::get()->setCurrentFolderPath({home});
    };
    const auto expectVersions = [&](const HString& name, std::vector<HString> descriptions) {
        waitForUploads();
        std::vector<HString> found;
        for (const Store::Version& version : service.versions(item(name, home).id))
            found.push_back(version.description);
        // The service lists the newest version first, and the expected lists begin with the
        // oldest.
        std::ranges::reverse(found);
        EXPECT_EQ(found, descriptions);
    };
    refuse();
    run("Store.DeleteProject Gears /archive");
    run("Test.Answer \"Save As\"");
    click({L"SaveButton"});
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    Tests::waitUntil([&] { return testing::Value(names(home), testing::Contains("Pin")); });
    expectVersions("Pin", {"Second", "Third"});
    EXPECT_TRUE(pin->isDirty());
    // One body from design(), two from the saves and the unsaved one make four.
    EXPECT_EQ(visibleBodies(pin->activeAsset()).size(), 4u);
    EXPECT_FALSE(pin->isOvertaken());
    run("Dashboard.SaveCmd Fourth");
    expectVersions("Pin", {"Second", "Third", "Fourth"});
    const HString id = item("Pin", home).id;
    closeAll();
    // In the new place version 1 is the save called Second, which already has two bodies. So
    // version 1 has 2, version 2 has 3, and version 3, with the body that was unsaved, has 4.
    for (std::size_t number = 1; number <= 3; ++number) {
        EXPECT_EQ(visibleBodies(open(Store::versionId(id, int(number)))->activeAsset()).size(), number + 1);
        closeAll();
    }
}

// Cancels either the first or the last of two waiting saves of one design. The other one has to
// arrive complete, and the question on closing must say what is lost.
TEST_F(Designs, LoseNoOtherSaveWithACancelledOne) {
    auto* const store = CloudService::CloudFileStore::get();
    Questions questions;
    for (const bool isLast : {false, true}) {
        // With the upload threads stopped, both saves stay in the queue until one is cancelled.
        store->stopUploadThreads();
        Document* const lever = newDesign(isLast ? L"Short" : L"Long");
        for (const HString& words : {"First " + ToHString(lever->documentName()), HString("Second")}) {
            addBody(lever, L"Part", 1);
            run("Dashboard.SaveCmd " + words);
        }
        const auto saves = store->getAllQueuedFiles();
        ASSERT_EQ(saves.size(), 2u);
        // As an index, false is 0 and picks the first save, and true is 1 and picks the last.
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(saves[isLast].id)));
        // The second save contains the first one's body too, so cancelling the first loses
        // nothing. After cancelling the last, its body is stored nowhere and the design counts as
        // changed.
        EXPECT_EQ(lever->isDirty(), isLast);
        addBody(lever, L"Unsaved", 1);
        run("Test.Answer \"Don't Save\"");
        run("KuClientCommands.CloseDocumentCmd");
        const HString question = ToHString(questions.all.back().text);
        // Both branches of the conditional need a common type, so one of them is made a Matcher
        // explicitly.
        EXPECT_THAT(question,
                    isLast ? testing::Matcher<HString>(HasSubstr("neither in its project nor on its way"))
                           : Not(HasSubstr("that was saved")));
        store->startUploadThreads();
        waitForUploads();
        // If the last save was cancelled, only the first arrives, with one body. Otherwise the
        // second arrives with both.
        EXPECT_EQ(visibleBodies(open(saves[0].lineageUrn)->activeAsset()).size(), isLast ? 1u : 2u);
        EXPECT_FALSE(shown()->isDirty());
    }
}

// Two new designs wait for a project that is deleted before either arrives. Each gets its question
// with the reason, and the first question offers to answer for the other design too.
TEST_F(Designs, WhoseProjectWasDeletedBeforeTheirFirstUploadCanBeAnsweredForTogether) {
    Questions questions;
    Store::Project gears;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Gears", gears).isOk());
    CloudBrowser::Browser::get()->setLastUsedProjectId(gears.id);
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    // A script is asked about each design, so there is one answer for each.
    for (const char* const name : {"First", "Second"}) {
        addBody(newDesign(ToIString(name)), L"Block", 1);
        run(HString("Dashboard.SaveCmd Saved ") + name);
        Ku::ScriptedAnswers::get()->add(L"Open");
    }
    run("Store.DeleteProject Gears");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    Tests::waitUntil([&] { return questions.all.size() == 2; });
    ASSERT_EQ(questions.all.size(), 2u);
    for (const auto& question : questions.all)
        EXPECT_THAT(ToHString(question.text), HasSubstr("The project was deleted"));
    // At the first question one more design is waiting, so the box has a check box for the others.
    // At the second, none is left.
    EXPECT_THAT(ToHString(questions.all[0].checkBoxText), HasSubstr("all other designs"));
    EXPECT_EQ(questions.all[1].checkBoxText, L"") << "there are no others";
    Store::Folder none;
    // The service itself must give the same reason when something is still to be stored in the
    // project's folder.
    EXPECT_THAT(ToHString(service.createFolder(gears.rootFolderId, "New", none).toString()),
                HasSubstr("This project no longer exists"));
}

// Three saves are refused together while a real user is at the screen. One box has to do for all
// of them.
TEST_F(Designs, ThatTheUserMayNoLongerSaveShareOneAnswer) {
    auto* const store = CloudFileStore::get();
    const std::vector<Document*> parts{design("Pin"), design("Cap"), design("Nut")};
    store->stopUploadThreads();
    for (Document* const part : parts) {
        addBody(part, L"Tip", 2);
        activate(part);
        run("Dashboard.SaveCmd Second");
    }
    // The role changes while the uploads are stopped, so all three saves are refused when they
    // start again.
    run("Store.Colleague role Pin reader");
    Questions questions;
    Ku::ScriptedAnswers::get()->automated(false);
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [] {
        const QWidget* const box = QApplication::activeModalWidget();
        for (QAbstractButton* button :
             box ? box->findChildren<QAbstractButton*>() : QList<QAbstractButton*>()) {
            if (button->text() == "Open")
                button->click();
        }
    });
    user.start(10);
    store->startUploadThreads();
    // A refused save turns back into unsaved changes. Once all three designs count as changed, the
    // one answer has reached them all.
    Tests::waitUntil([&] { return std::ranges::all_of(parts, &Document::isDirty); });
    Tests::waitUntil([] { return !QApplication::activeModalWidget(); });
    Ku::ScriptedAnswers::get()->automated(true);
    ASSERT_EQ(questions.all.size(), 1u);
    // The box is about one design, and the check box counts the other 2 of the 3.
    EXPECT_THAT(ToHString(questions.all[0].checkBoxText), HasSubstr("(2)"));
}

// Three saves are refused: of Lost, Kept and the new design Fresh. Two are given up when their
// designs are closed, and the third has to survive and arrive later.
TEST_F(Designs, LoseARefusedSaveOnlyWhenTheUserGivesItUp) {
    auto* const store = CloudFileStore::get();
    const HString project = ownProject().id;
    Document* const lost = design("Lost");
    Document* const kept = design("Kept");
    const HString lostId = ToHString(lost->lineageId()), keptId = ToHString(kept->lineageId());
    store->stopUploadThreads();
    Document* const fresh = newDesign(L"Fresh");
    for (Document* const each : {lost, kept, fresh}) {
        addBody(each, L"Tip", 2);
        activate(each);
        run(each == fresh ? "Dashboard.SaveCmd First Fresh" : "Dashboard.SaveCmd Second");
        Ku::ScriptedAnswers::get()->add(L"Open");
    }
    // Archiving the project refuses the saves without deleting anything, so it can be undone for
    // the second half.
    ASSERT_TRUE(service.archiveProject(project).isOk());
    store->startUploadThreads();
    Tests::waitUntil([&] { return lost->isDirty() && kept->isDirty() && fresh->isDirty(); });
    // Otherwise the saves would arrive now.
    store->stopUploadThreads();
    ASSERT_TRUE(service.archiveProject(project, false).isOk());
    // The condition stays false, so this only lets time pass in which pending work can finish.
    waitFor([] { return false; }, 50);

    const auto failed = JobManager::Manager::get()->jobsOfType(JobManager::Job::cloudSave).back();
    EXPECT_THAT(failed->description()["workerLog"].asHString(), HasSubstr("save the design again"));

    // The exit is cancelled at a later question. Then the first answer no longer counts.
    run("Test.Answer \"Don't Save\"");
    EXPECT_TRUE(IDocMgmtHandler::mayClose({kept}));
    run("Test.Answer Cancel");
    EXPECT_FALSE(IDocMgmtHandler::mayClose({kept}));
    kept->close();
    // The design was closed without an answer that counts, so its refused save must still be there
    // as changes.
    EXPECT_TRUE(open(keptId)->isDirty()) << "the design must offer to save the changes again";
    shown()->close();
    Questions questions;
    for (Document* const each : {lost, fresh}) {
        activate(each);
        run("Test.Answer \"Don't Save\"");
        run("KuClientCommands.CloseDocumentCmd");
        EXPECT_THAT(ToHString(questions.all.back().text),
                    HasSubstr(each == fresh ? "the whole design" : "everything in <b>Lost</b>"));
    }
    // Of the three refused saves, those of Lost and Fresh are gone and only that of Kept remains.
    EXPECT_EQ(store->numQueuedFiles(), 1);
    EXPECT_FALSE(service.reservation(lostId));
    // Lost opens as it is in the project, with one body and without the Tip.
    EXPECT_EQ(visibleBodies(open(lostId)->activeAsset()).size(), 1u);
    EXPECT_FALSE(shown()->isDirty());
    closeAll();

    // Now the queue is worked off again. Kept gets its second version, Lost stays at one, and
    // Fresh must not appear in the project.
    store->authenticate();
    waitForUploads();
    EXPECT_EQ(service.versions(lostId).size(), 1u);
    EXPECT_EQ(service.versions(keptId).size(), 2u);
    EXPECT_THAT(names(home), testing::UnorderedElementsAre("Lost", "Kept"));
    EXPECT_TRUE(AutoSaveController::get()->getAllRecoverFiles().empty());
}

// A full disk only delays the upload, and the save remains in the queue. The warning has to blame
// the disk and must not call the design unsaved.
TEST_F(Designs, AreNotCalledUnsavedWhileTheirUploadWaitsForAFullDisk) {
    auto* const store = CloudFileStore::get();
    addBody(newDesign(L"Pin"), L"Block", 1);
    store->stopUploadThreads();
    run("Dashboard.SaveCmd First Pin");
    run("Store.Disk full");
    std::vector<Notification*> shown;
    // Each poll starts the uploads again, until one of the attempts has led to the warning.
    Tests::waitUntil([&] {
        store->startUploadThreads();
        OldNotificationCenter::get()->notificationsByClientID(CloudFileStore::notificationWarningClientID(),
                                                              shown);
        return !shown.empty();
    });
    run("Store.Disk good");
    ASSERT_FALSE(shown.empty());
    EXPECT_THAT(ToHString(shown[0]->subTitle()),
                testing::AllOf(HasSubstr("The disk is full"), Not(HasSubstr("not saved")),
                               Not(HasSubstr("then try again"))));
    // With space on the disk again, the same save has to arrive without a new command from the
    // user.
    store->startUploadThreads();
    waitForUploads();
}

// While saves wait, the queue must have all that is needed to open the designs, even if the whole
// cache directory is gone.
TEST_F(Designs, OpenFromTheUploadQueueIfSomebodyHasDeletedTheirCachedFiles) {
    auto* const store = CloudFileStore::get();
    const HString bracket = ToHString(design("Bracket")->lineageId());
    store->stopUploadThreads();
    addBody(shown(), L"Tip", 2);
    run("Dashboard.SaveCmd Second");
    Document* const pin = newDesign(L"Pin");
    addBody(pin, L"Block", 1);
    run("Dashboard.SaveCmd First Pin");
    const HString fresh = ToHString(pin->lineageId());
    Document* const shelf = newDesign(L"Shelf");
    query<Comp::ComponentAssetAdapter>(shelf->activeAsset()->adapter())->insert(pin, root(shelf), {});
    query<Comp::ComponentAssetAdapter>(shelf->activeAsset()->adapter())
        ->insert(documents->documentsByLineage(ToIString(bracket)).front(), root(shelf), {});
    run("Dashboard.SaveCmd First Shelf");
    // The bracket has its first body and the Tip, the pin has one, and the shelf shows the bodies
    // of both, 2 + 1 = 3.
    const std::map<HString, std::size_t> bodies{{bracket, 2}, {fresh, 1}, {ToHString(shelf->lineageId()), 3}};
    for (const bool isOffline : {false, true}) {
        OfflineFileCache::get()->offlineStatus(isOffline ? OfflineFileCache::offline
                                                         : OfflineFileCache::online);
        for (const auto& [lineage, count] : bodies) {
            closeAll();
            // Done anew for each design, since opening one may fill the cache again.
            std::filesystem::remove_all(store->cacheDirectory());
            const Document* const opened = open(lineage);
            ASSERT_TRUE(opened) << isOffline << count;
            EXPECT_EQ(visibleBodies(opened->activeAsset()).size(), count) << isOffline;
        }
    }
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    store->startUploadThreads();
    waitForUploads();
}

// The save of a component is cancelled. If the assemblies that contain it have arrived, it has to
// stay on this computer for them; if they haven't, it is lost along with them.
TEST_F(Designs, ThatNeverArrivedAreLostWithTheirAssemblyUnlessItIsInItsProject) {
    auto* const store = CloudFileStore::get();
    Questions questions;
    for (const bool hasArrived : {false, true}) {
        store->stopUploadThreads();
        Document* component = nullptr;
        // Each design contains the one before it: Bolt is in Shelf, and Shelf is in Rack.
        for (const char* const name : {"Bolt", "Shelf", "Rack"}) {
            Document* const made = newDesign(ToIString(name));
            addBody(made, L"Block", 1);
            if (component)
                query<Comp::ComponentAssetAdapter>(made->activeAsset()->adapter())
                    ->insert(component, root(made), {});
            run(HString("Dashboard.SaveCmd First ") + name);
            component = made;
        }
        const HString rack = ToHString(component->lineageId());
        // In the first pass all three saves are cancelled, in the second only that of the bolt.
        for (const auto& save : store->getAllQueuedFiles()) {
            if (!hasArrived || save.name == L"Bolt")
                EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
        }
        store->startUploadThreads();
        waitForUploads();
        closeAll();

        open(rack);
        run("Test.Answer \"Don't Save\"");
        run("KuClientCommands.CloseDocumentCmd");
        EXPECT_THAT(ToHString(questions.all.back().text),
                    HasSubstr(hasArrived ? "in <b>Bolt</b> stays on this computer"
                                         : "the whole design <b>Bolt</b> is lost"));
        // Either the three files all remain, because the assemblies in the project need the bolt,
        // or none does.
        EXPECT_EQ(store->files().size(), hasArrived ? 3u : 0u);
        if (hasArrived)
            EXPECT_EQ(visibleBodies(open(rack)->activeAsset()).size(), 3u);
    }
}

// The rack is saved with a pin that has not arrived yet and is closed before the pin is saved
// elsewhere under a new name. It must still find its component.
TEST_F(Designs, StayInClosedAssembliesWhenTheyAreSavedElsewhereBeforeTheirFirstUpload) {
    auto* const store = CloudFileStore::get();
    Store::Project gears;
    ASSERT_TRUE(service.createProject(ownProject().hubId, "Gears", gears).isOk());
    // The pin goes to Gears in both passes. The rack is either in a project that accepts its save
    // or in Gears, where it is refused as well.
    for (const HString place : {"Workshop", "Gears"}) {
        store->stopUploadThreads();
        run("Dashboard.ActivateProject Gears");
        Document* const pin = newDesign(L"Pin");
        addBody(pin, L"Block", 1);
        run("Dashboard.SaveCmd First \"Pin for " + place + "\"");
        run("Dashboard.ActivateProject " + place);
        Document* const rack = newDesign(L"Rack");
        query<Comp::ComponentAssetAdapter>(rack->activeAsset()->adapter())->insert(pin, root(rack), {});
        run("Dashboard.SaveCmd First Rack");
        const HString rackId = ToHString(rack->lineageId());
        rack->close();
        // One answer is needed for each refused save: the pin's and, if the rack is in Gears too,
        // the rack's.
        run("Test.Answer Open");
        if (place == "Gears")
            run("Test.Answer Open");
        ASSERT_TRUE(service.archiveProject(gears.id).isOk());
        store->startUploadThreads();
        // Waits until the expected number of saves has failed, 1 for a rack in Workshop and 2 for
        // one in Gears.
        Tests::waitUntil([&] {
            return std::ranges::count(store->getAllQueuedFiles(), CloudService::QueueItem::State::failed,
                                      &CloudService::QueueItem::state) == (place == "Gears" ? 2 : 1);
        });
        waitFor([] { return false; }, 50);

        activate(pin);
        run("Dashboard.ActivateProject Workshop");
        run("Test.Dialog editName \"Mine for " + place + "\"");
        click({L"SaveButton"});
        run("Commands.Start CyclonSaveAsCommand");
        closeAll();
        // After a day, the design is no longer in the job list.
        for (const auto& job : JobManager::Manager::get()->jobs())
            JobManager::Manager::get()->remove(job->persistentId());
        store->authenticate();
        const Document* const again = open(rackId);
        ASSERT_TRUE(again);
        // The only body in the rack is the pin's block, so the number 1 proves that the link to
        // the pin was followed.
        EXPECT_EQ(visibleBodies(again->activeAsset()).size(), 1u) << "the rack is in " << place;
        closeAll();
        ASSERT_TRUE(service.archiveProject(gears.id, false).isOk());
    }
}

// Saving converts a design with configurations. If a colleague has saved in the meantime, the user
// must be told where that version went.
TEST_F(Designs, AreConvertedWithANoticeOfWhatOthersHaveSavedMeanwhile) {
    for (const bool isChanged : {false, true}) {
        Document* const pin = design(isChanged ? "Changed" : "Pin");
        const HString id = ToHString(pin->lineageId());
        run("Configurations.Add Full");
        run("Configurations.Add Empty");
        run("Configurations.Show Empty Block off");
        CloudFileStore::get()->stopUploadThreads();
        run("Test.Answer OK");
        run("Dashboard.SaveCmd Saved");
        // The colleague's version arrives while the user's own save is held back by the stopped
        // upload threads.
        if (isChanged)
            run("Store.Colleague save Changed");
        CloudFileStore::get()->startUploadThreads();
        waitForUploads();
        // The first version and the converted one make 2, and the colleague's makes it 3.
        EXPECT_EQ(service.versions(id).size(), isChanged ? 3u : 2u);
        // The pass without a colleague comes first, so its check for no notice can't be upset by
        // the other pass.
        EXPECT_EQ(notices().find("history of its first configuration") != HString::npos, isChanged);
    }
}

// After refused changes were saved elsewhere, the changed design continues under its new name, and
// the original has to be open again in the state of its project.
TEST_F(Designs, AreAsInTheirProjectAgainOnceRefusedChangesAreSavedElsewhere) {
    Store::Folder parts;
    ASSERT_TRUE(service.createFolder(home, "Parts", parts).isOk());
    // "Save As" stores the design straight from the question. With "Open" the user first gets it
    // back as changed and then uses the command.
    for (const HString answer : {"Save As", "Open"}) {
        Document* const pin = design("Pin");
        const IString path = pin->path();
        ASSERT_TRUE(service.moveItem(ToHString(pin->lineageId()), parts.id).isOk());
        const Document* const holder = design("Holder " + answer, {pin});
        run("Store.Answers slow 60000 upload");
        addBody(pin, L"Tip", 2);
        activate(pin);
        run("Dashboard.SaveCmd Second");
        // The slow upload keeps the save waiting until the role has changed, so it is refused.
        run("Store.Colleague folderRole Pin reader");

        run("Test.Answer \"" + answer + "\"");
        // The dialog remains expanded, so it is expanded only the first time.
        if (answer == "Save As")
            click({L"ExpandButton"});
        Ku::DialogScript::get()->add(L"projectTree", L"Workshop");
        Ku::DialogScript::get()->add(L"editName", L"Mine " + ToIString(answer));
        click({L"SaveButton"});
        run("Store.Answers good");
        if (answer == "Open") {
            // The design counts as changed once the refusal was handled. Only then is there
            // something for the command to save elsewhere.
            Tests::waitUntil([&] { return pin->isDirty(); });
            run("Commands.Start CyclonSaveAsCommand");
        }
        Tests::waitUntil([&] { return pin->documentName().starts_with(L"Mine"); });
        waitForUploads();
        // The design under the new name has its first body and the Tip.
        EXPECT_EQ(visibleBodies(pin->activeAsset()).size(), 2u);
        const Document* const original = DocumentMgr::get()->document(path);
        ASSERT_TRUE(original) << "the original must remain open, since the holder shows it";
        EXPECT_FALSE(original->isDirty());
        EXPECT_EQ(visibleBodies(original->activeAsset()).size(), 1u);
        // The holder has one body of its own and one from the original. With the Tip it would show
        // three.
        EXPECT_EQ(visibleBodies(holder->activeAsset()).size(), 2u);
        // The next pass makes another Pin, so the role is given back and this one is put away.
        run("Store.Colleague folderRole Pin editor");
        ASSERT_TRUE(service.trashItem(item("Pin", parts.id).id).isOk());
    }
}

// Converting a part to an assembly changes the toolbar, the properties for the service and the
// stored structure type. Undo has to take the change back in the toolbar and the structure type.
TEST_F(Designs, ThatArePartsBecomeAssembliesAndBackByUndo) {
    using Arguments = Ku::Commands::NewDocumentCmdDef;
    // The options are JSON with quotes and spaces of their own, so the whole argument is quoted
    // for the command line.
    run("Commands.Start NewDocumentCommand " + Arguments::documentStructureType()->name() + " int::0 " +
        Arguments::newDocCreationOptions()->name() + " " +
        ToHString(Strings::quote(LR"(string::{"part": {"type": "SheetMetal"}})")));
    EXPECT_THAT(PartNumbers::versionProperties(*shown()), HasSubstr("sheetMetal"));
    const auto kind = [] { return Ku::ToolbarManager::get()->commandToolbar()->designSubType(); };
    EXPECT_FALSE(shown()->isDirty());
    EXPECT_EQ(kind(), 1);
    run("Commands.Start ConvertToPMDesignCommand");
    EXPECT_EQ(kind(), 2);
    EXPECT_THAT(PartNumbers::versionProperties(*shown()), HasSubstr("assembly"));
    EXPECT_EQ(DesignExperience::find(shown())->getDocumentStructureType(), EDocumentStructureType::assembly);
    run("Commands.Start UndoCommand");
    EXPECT_EQ(kind(), 1);
    EXPECT_EQ(DesignExperience::find(shown())->getDocumentStructureType(), EDocumentStructureType::part);

    // Before the first save the service knows nothing of the design, so only the second half of
    // the answer has a kind.
    EXPECT_EQ(run("Document.DesignIntentType"),
              "WIP:\nOnline/Wip Data not created yet\nSelworth:\nPart Design");
    run("Dashboard.SaveCmd First Plate");
    waitForUploads();
    EXPECT_EQ(run("Document.DesignIntentType"), "WIP:\nsheetMetal\nSelworth:\nPart Design");
    run("Commands.Start ConvertToPMDesignCommand");
    EXPECT_EQ(run("Document.DesignIntentType"), "WIP:\nsheetMetal\nSelworth:\nAssembly Design")
        << "the service's kind must not change before the converted design is saved";
}

// Deleting a design with the condition "unlessInUse" must be refused while one of its saves is on
// its way.
TEST_F(Designs, AreNotDeletedDuringTheirUpload) {
    Document* const pin = design("Pin");
    const HString id = ToHString(pin->lineageId());
    run("Store.Answers slow 60000 upload");
    addBody(pin, L"More", 2);
    run("Dashboard.SaveCmd Later");
    pin->close();
    // The request makes sense only while the upload is really running, so the test waits for that.
    Tests::waitUntil([&] { return CloudFileStore::get()->isLineageUploading(id); });
    HString answer;
    // The answer may come after the call has returned and is written to a local variable, so the
    // test has to wait for it.
    CloudBrowser::Aggregator::get()->openTicket(
        "delete_items", R"({"unlessInUse": true, "items": [{"id": ")" + id + R"("}]})",
        [&](const HString&, const HString& data, bool, bool, bool) { answer = data; });
    Tests::waitUntil([&] { return !answer.empty(); });
    EXPECT_THAT(answer, HasSubstr("still being uploaded"));
    run("Store.Answers good");
    waitForUploads();
}

// Covers three kinds of trouble: a service that others depend on fails, the program is offline,
// and saves are still waiting when the user signs in.
TEST_F(Designs, HearOfTroubleWithTheService) {
    Document* const lever = design("Lever");
    run("Service.Dependent veltradm down");
    Tests::waitUntil([] { return notices().find("impaired") != HString::npos; });
    run("Service.Dependent veltradm good");
    Tests::waitUntil([] { return notices().find("work again") != HString::npos; });

    EXPECT_TRUE(isAvailable(L"NewDrawingFromDesignCommand"));
    // A command that needs the service must not be offered while offline.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_FALSE(isAvailable(L"NewDrawingFromDesignCommand"));

    // Both saves belong to one design, which is why the notice below counts 1 and not 2.
    for (const HString words : {"Offline", "Again"}) {
        addBody(lever, L"More", 2);
        run("Dashboard.SaveCmd " + words);
    }
    closeAll();
    // Signing out and in again while still offline has to bring up the reminder of what hasn't
    // arrived.
    BaseAuth::globalInstance()->logOut();
    BaseAuth::globalInstance()->login(false);
    EXPECT_THAT(notices(), HasSubstr("had not reached their project yet: 1"));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    waitForUploads();
    // The reminder has to disappear by itself once the saves have reached the project.
    Tests::waitUntil([] { return notices().find("had not reached") == HString::npos; });
}
