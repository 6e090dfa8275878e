/*
 * Drives cloud designs through their life by text command: saving, saving under another name,
 * refusal, return from the trash and reopening. The fixture signs in with mock authentication,
 * picks a project and opens a new design. Tests then edit that design, save it and compare the
 * state of the current document with what the local service holds. Saves finish asynchronously, so
 * the fixture's save waits for the upload before answering the lineage that later checks use as
 * their key. A separate test without the fixture covers number parsing.
 */
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/AddIn/CommandsAddIn.h"
#include "UI/Commands/Commands/Cloud/CyclonCmd.h"
#include "UI/Commands/Commands/Cloud/OpenAttachmentEvents.h"

using Ks::CloudService::CloudFileStore;
using testing::HasSubstr;

namespace {

/// A signed-in user with an open design that was never saved.
class CloudDocuments : public testing::Test {
protected:
    // The order counts: projects are looked up in the hub just switched to, and the new design
    // comes last, when a project to save into is already set.
    CloudDocuments() {
        addIn->onPostLoad();
        Ku::WorkspaceMgr::get()->create();
        Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
        Ks::BaseAuth::globalInstance()->login(false);
        Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
        auto* browser = Ks::CloudBrowser::Browser::get();
        browser->switchHub(browser->getFallbackTenant());
        // There is no break, so the last project that is not a sample wins. With samples only, the
        // project stays default-constructed.
        for (const auto& candidate : service->projects(browser->currentHubId())) {
            if (!candidate.isSample())
                project = candidate;
        }
        browser->setLastUsedProjectId(project.id);
        Tests::run(L"KuCommands.NewDocumentCmd");
    }
    ~CloudDocuments() override {
        // Closing shortens the list, so index 0 is always the next document. Documents go before
        // their workspaces, and the add-in is unloaded last.
        while (documents->documents() > 0)
            documents->document(0)->close();
        Ku::WorkspaceMgr::get()->closeAll();
        addIn->onUnload(false);
        addIn->onUnload(true);
    }

    // Hands back code and message, for commands that are expected to be refused or cancelled.
    static Ks::TextCommandResult tryTo(const std::wstring& line) {
        return Ks::TextCommandMgr::get()->executeCommand(line);
    }
    Ks::Document* current() const { return documents->currentDocument(); }
    // Adds one component directly below the root, so each call raises components() by one. It
    // needs an open design, as the adapter is not checked for null.
    void change(const Ks::IString& component) const {
        auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(current()->activeAsset()->adapter());
        adapter->insert(adapter->newComponent(component), adapter->rootComponent(), {});
    }
    std::size_t components() const {
        auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(current()->activeAsset()->adapter());
        return adapter->rootComponent()->instances().size();
    }
    /// Saves the current design and answers its lineage once it has arrived.
    std::wstring save(const std::wstring& arguments) {
        // The arguments are appended as they are, so callers do their own quoting.
        Tests::run(L"Dashboard.SaveCmd " + arguments);
        // Both conditions are needed: a first save has no lineage until it arrives, while a later
        // save already has one and only the queue shows that it is still under way.
        Tests::waitUntil([this] {
            return CloudFileStore::get()->numQueuedFiles() == 0 && !current()->lineageUrl().empty();
        });
        return current()->lineageUrl();
    }
    std::vector<Ks::Store::Version> versions(const std::wstring& lineage) const {
        return service->versions(Ks::ToHString(lineage));
    }

    std::unique_ptr<Ks::IUIAddIn> addIn = Ku::Commands::makeCommandsAddIn();
    Ks::DocumentMgr* const documents = Ks::DocumentMgr::get();
    Ks::LocalService* const service = Ks::LocalService::get();
    Ks::Store::Project project;
};

}  // namespace

TEST_F(CloudDocuments, are_saved_as_versions_and_as_other_designs) {
    change(L"Arm");
    const auto bracket = save(L"First Bracket");
    ASSERT_FALSE(bracket.empty());
    EXPECT_FALSE(current()->isDirty());
    EXPECT_EQ(current()->documentName(), L"Bracket");
    change(L"Bolt");
    // The empty quoted argument holds the place of the name, so that "For review" is read as the
    // milestone.
    save(L"Second \"\" \"For review\" true");
    ASSERT_EQ(versions(bracket).size(), 2u);
    // Versions come newest first, so index 0 is the second save.
    EXPECT_EQ(versions(bracket)[0].milestone, "For review");

    change(L"Nut");
    const auto identifier = current()->identifier();
    // The dialog's input is prepared before the command that shows the dialog is started.
    Tests::run(L"Test.Dialog editName Holder");
    Tests::run(L"Test.Dialog SaveButton click");
    Tests::run(L"Commands.Start CyclonSaveAsCommand");
    Tests::waitUntil([&] { return !current()->lineageUrl().empty(); });
    EXPECT_EQ(current()->documentName(), L"Holder");
    EXPECT_NE(current()->lineageUrl(), bracket);
    EXPECT_NE(current()->identifier(), identifier);
    EXPECT_EQ(versions(bracket).size(), 2u) << "the original stays what it was";
    // Although "Nut" was just inserted, the new design starts without undo history.
    EXPECT_FALSE(current()->transactionMgr()->canUndo());
}

TEST_F(CloudDocuments, stay_what_they_were_when_a_save_fails_and_can_be_saved_again) {
    save(L"First Bracket");
    Tests::run(L"KuCommands.NewDocumentCmd");
    change(L"Arm");
    const auto lineage = current()->lineageId();
    // Uses tryTo because save() would wait for a lineage that a refused save never brings.
    const auto refused = tryTo(L"Dashboard.SaveCmd First Bracket");
    EXPECT_NE(refused.code, 0);
    EXPECT_THAT(Ks::ToHString(refused.message), HasSubstr("already a design with this name"));
    EXPECT_TRUE(current()->isDirty());
    EXPECT_TRUE(current()->path().empty());
    EXPECT_FALSE(current()->isCloud());
    EXPECT_EQ(current()->lineageId(), lineage);
    // The same document saves under a free name, so the refusal left nothing behind that blocks
    // it.
    EXPECT_FALSE(save(L"First Holder").empty());

    change(L"Bolt");
    const auto cancelled = tryTo(L"Dashboard.SaveCmd");
    EXPECT_EQ(cancelled.code, 1) << "nobody has said what is new";
    EXPECT_TRUE(current()->isDirty());
}

TEST_F(CloudDocuments, that_were_deleted_meanwhile_come_back_when_the_user_wants_it) {
    const auto lineage = save(L"First Bracket");
    // Trashed directly in the service, while the document is still open.
    ASSERT_TRUE(service->trashItem(Ks::ToHString(lineage)).isOk());
    change(L"Arm");
    // With no answer prepared, the save ends as cancelled with code 1, and both the document and
    // the trashed item stay as they are.
    EXPECT_EQ(tryTo(L"Dashboard.SaveCmd Second").code, 1);
    EXPECT_TRUE(current()->isDirty());
    EXPECT_TRUE(service->item(Ks::ToHString(lineage))->trashed);

    Tests::run(L"Test.Answer \"Bring Back and Save\"");
    save(L"Second");
    EXPECT_FALSE(current()->isDirty());
    EXPECT_FALSE(service->item(Ks::ToHString(lineage))->trashed);
    // One version from the first save and one from the restored save; the cancelled attempt added
    // none.
    EXPECT_EQ(versions(lineage).size(), 2u);
}

TEST_F(CloudDocuments, open_once_for_editing_and_as_earlier_versions) {
    change(L"Arm");
    const auto lineage = save(L"First Bracket");
    change(L"Bolt");
    save(L"Second");
    // Closed first, so that the next command has to load the design instead of finding it open.
    current()->close();

    Tests::run(L"Dashboard.OpenAttachmentCmd " + lineage);
    ASSERT_TRUE(current());
    EXPECT_EQ(components(), 2u);
    EXPECT_EQ(current()->lineageUrl(), lineage);
    const Ks::Document* const latest = current();
    Tests::run(L"Dashboard.OpenAttachmentCmd " + lineage);
    EXPECT_EQ(current(), latest);

    // Version 1 was saved with only "Arm" in it, hence one component below where the latest
    // version has two.
    const auto first = Ks::LinkUtility::lineageURItoVersionURI(std::wstring_view(lineage), 1);
    Tests::run(L"Dashboard.OpenAttachmentCmd /o fileUri string::" + first +
               L" openVersion string::true readOnly string::true");
    EXPECT_NE(current(), latest);
    EXPECT_EQ(components(), 1u);
    EXPECT_TRUE(current()->isReadOnly());
    EXPECT_FALSE(current()->isTipVersion());
}

TEST_F(CloudDocuments, say_why_they_can_not_be_opened) {
    save(L"First Bracket");
    const int before = documents->documents();
    const auto missing = tryTo(L"Dashboard.OpenAttachmentCmd urn:varn.local:lineage:gone");
    EXPECT_NE(missing.code, 0);
    EXPECT_FALSE(missing.message.empty());

    // Adding an error to the event's status before opening is enough to stop the command, and the
    // text reaches its message.
    class Guard : public Ku::Commands::OpenAttachmentEventSite {
        void preOpen(Ku::Commands::OpenAttachmentPreOpenEvent& event) override {
            event.status().addError(L"Not now.");
        }
    } guard;
    Ku::Commands::OpenAttachmentEventSource::get()->subscribe(&guard);
    const auto lineage = current()->lineageUrl();
    const auto refused = tryTo(L"Dashboard.OpenAttachmentCmd " + lineage);
    EXPECT_THAT(Ks::ToHString(refused.message), HasSubstr("Not now."));
    EXPECT_EQ(documents->documents(), before);
    EXPECT_EQ(current()->lineageUrl(), lineage);
}

TEST(CloudItemCommand, reads_only_whole_numbers) {
    // Unreadable text gives -1, including empty text, trailing letters and a leading blank. The
    // range is that of 32 bits: -2147483648 is still read, while 2147483648, one above the
    // maximum, gives -1.
    const std::pair<const wchar_t*, long> cases[] = {
        {L"", -1},           {L"42", 42}, {L"+42", 42}, {L"-2147483648", -2147483648L},
        {L"2147483648", -1}, {L"4x", -1}, {L" 42", -1}};
    for (const auto& [text, number] : cases)
        EXPECT_EQ(Ku::Commands::CyclonCmd::toLong(text), number) << Ks::ToHString(text);
}
