/*
 * Checks in the running client that what happens to a component's design on the service is told
 * consistently in the component tree, tabs, banner, notices, lists and commands. The fixture makes
 * a component in one project and an assembly that shows it from another; text commands then play a
 * colleague who saves, reserves, trashes or closes the component. The client learns of this
 * asynchronously, so a test makes a change, waits with settle or waitUntil, and then reads texts.
 * A change made while the client is offline stays unknown to it until it goes online, and many
 * tests build on that order. One parameterized test runs a table of states; the others follow
 * single situations such as refused uploads, restoring and replayed scripts.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"

#include <QtGui/QTextDocument>
#include <QtWidgets/QListWidget>

using namespace Ks;
using testing::HasSubstr;

namespace {

/// An assembly and its component, which is in another project.
class AssemblyWithComponent : public Tests::DesignsInProject {
protected:
    // Builds the situation in order: the component is made first and moved into its folder in the
    // new project, then the assembly is made around it. The name of a new temporary folder goes
    // into each name, because Store.Colleague finds designs by name. EXPECT is used since the
    // ASSERT macros can't return from a constructor.
    AssemblyWithComponent() {
        const HString name = Tests::newFolder().filename().string();
        EXPECT_TRUE(service.createProject(service.hubs().at(0).id, "Parts " + name, project).isOk());
        EXPECT_TRUE(service.createFolder(project.rootFolderId, "Small", folder).isOk());
        pinName = "Pin " + name;
        pin = design(pinName);
        lineage = ToHString(pin->lineageId());
        EXPECT_TRUE(service.moveItem(lineage, folder.id).isOk());
        rack = design("Rack " + name, {pin});
        settle();
    }

    /// Runs Store.Colleague for the component, for example with "role reader".
    void colleague(const HString& what) const {
        // The name goes between the action and its argument. For "role reader", blank is 4 and the
        // command becomes Store.Colleague role "Pin ..." reader. For "trash" there is no blank;
        // min turns npos into the length 5, so the rest is empty, where substr(npos) would throw.
        const auto blank = std::min(what.find(' '), what.size());
        run("Store.Colleague " + what.substr(0, blank) + " \"" + pinName + '"' + what.substr(blank));
    }
    // Waits after the switch, so that the client's reactions to it have had time to run before the
    // next line of a test reads anything.
    static void online(bool is) {
        OfflineFileCache::get()->offlineStatus(is ? OfflineFileCache::online : OfflineFileCache::offline);
        settle();
    }
    // The condition never holds, so the wait lasts for its whole limit of 50. That suits checks
    // that something does not appear, where there is no condition to wait for. For something that
    // must appear, waitUntil with that condition is the better choice.
    static void settle() {
        waitFor([] { return false; }, 50);
    }

    // Takes the first instance in the root, so in tests with several components the one that
    // matters must be listed first, as in design(name, {pin, nut}). The instance is there even if
    // its design couldn't be loaded; then its targetComponent() is null.
    static Comp::ComponentInstance* componentOf(const Document* assembly) {
        return root(assembly)->instances().at(0);
    }
    // Asks a tree model made for this one call, so the answer doesn't depend on what a visible
    // panel has already loaded. The model is filled from rack, so rack must be an open document
    // and the component must lie in it.
    HString treeSays(Comp::ComponentInstance* component, Qt::ItemDataRole role) const {
        Ku::BrowserModel tree(nullptr);
        tree.asset(rack->activeAsset());
        return tree.data(tree.index(ObjectPath(component)), role).toString().toStdString();
    }
    // The tooltip is HTML. QTextDocument turns it into plain text with line ends, which lets tests
    // look for pieces such as ":1\n" without knowing the markup.
    HString treeSays() const {
        QTextDocument tip;
        tip.setHtml(QString::fromStdString(treeSays(componentOf(rack), Qt::ToolTipRole)));
        return tip.toPlainText().toStdString();
    }
    // Reads whatever pin points to. Tests about a new design assign it to pin, and then this
    // method, isTabMarked and windowSays all tell of that design.
    HString tabSays() const { return ToHString(Ku::IAssetShell::documentToolTipText(pin, false)); }
    /// Whether the design's tab has this icon.
    bool isTabMarked(const wchar_t* picture) const {
        // Tab strips are found by their type among all widgets of the application. The first tab
        // that belongs to pin decides; without such a tab the result is false, whatever the icon.
        for (const QWidget* const widget : QApplication::allWidgets()) {
            const auto* const strip = dynamic_cast<const Ku::TabStrip*>(widget);
            // Widgets that aren't tab strips give a null pointer and thus an empty list, so the
            // loop body is skipped for them. The conditional yields a temporary vector, which the
            // loop keeps alive until it ends.
            for (const auto& tab : strip ? strip->tabs : std::vector<Ku::TabStrip::Tab>()) {
                if (tab.handler->document() == pin)
                    return tab.icon == Ku::ClientCommands::Resources::picture(picture);
            }
        }
        return false;
    }
    /// The text of the banner and the notices while the component's design is active.
    HString windowSays() const {
        // A side effect to remember: pin is the active design afterwards. A test that goes on with
        // commands for the assembly has to activate rack again.
        activate(pin);
        settle();
        IString all;
        // The toolbar's text counts just while it is visible, since a hidden banner may still hold
        // the text of an earlier state. Notices are added on lines of their own, so a search finds
        // a warning in either place.
        if (Ku::ToolbarManager::get()->visible("ReadOnlyBanner"))
            all = Ku::ToolbarManager::get()->toolbarById("ReadOnlyBanner")->item(1)->text();
        for (const NotificationInfo& notice : NotificationStore::get()->getNotifications())
            all += L"\n" + notice.message;
        return ToHString(all);
    }
    /// The data that the home tab and the data panel get for the component's folder.
    HString listSays() const { return ticket("get_folder_content", R"({"id":")" + folder.id + "\"}"); }
    // Sends a request as the web pages do and waits for the callback to fill in the answer.
    // Without an answer in time the result is "nothing", which contains none of the keys that
    // tests look for, and so shows up readably in a failure.
    static HString ticket(const HString& name, const HString& arguments) {
        std::optional<HString> answer;
        CloudBrowser::Aggregator::get()->openTicket(
            name, arguments, [&](const HString&, const HString& data, bool, bool, bool) { answer = data; });
        Tests::waitUntil([&] { return answer.has_value(); });
        return answer.value_or("nothing");
    }
    // Builds the path of the item's page from that of its folder: the common prefix detailsPath is
    // cut off and the encoded item id is appended. The item must exist, as value() throws
    // otherwise.
    HString detailsPageOf(const HString& itemId) const {
        const Store::Item item = service.item(itemId).value();
        return Store::detailsPage(
            Store::folderPagePath(item.projectId, item.folderId).substr(HString(Store::detailsPath).size()) +
            "/" + Base64::encodeURLSafeBase64(itemId));
    }
    // The assembly has to be activated first, because the selection set belongs to the active
    // session. With another design in front, the component would be selected in the wrong place.
    void selectComponent() const {
        activate(rack);
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {LogicalSelection::make(ObjectPath(componentOf(rack)))});
    }

    // The component's project and folder. The assembly isn't in them; it lies in the user's own
    // project, which ownProject() returns. So a test can close or delete this project and still
    // work with the assembly.
    Store::Project project;
    Store::Folder folder;
    // The component's design and the assembly. Both are plain pointers to open documents, so a
    // test that closes everything must assign the result of open() before it uses one of them
    // again.
    Document *pin = nullptr, *rack = nullptr;
    // The component's id on the service, which is the same for its versions, and its name. As
    // strings they stay usable after the document is closed or the design is out of reach.
    HString lineage, pinName;
};

// Finds the first notice whose id begins with the given text, so ids with a varying end are found
// too. The result is a copy and can be read after the notice is gone. Tests use value() where
// absence is a failure, and value_or(NotificationInfo()) where an empty message makes the better
// report.
std::optional<NotificationInfo> notice(std::wstring_view idStart) {
    Application::get()->runPending();  // notices follow changes a moment later
    for (const NotificationInfo& each : NotificationStore::get()->getNotifications()) {
        if (each.id.starts_with(idStart))
            return each;
    }
    return {};
}

// One row of the table that DesignStateOf runs through. It is an aggregate whose last member has a
// default, so a row that says nothing about opensElsewhere expects that the assembly opens.
struct Case {
    // Becomes part of the test's name, so it must be unique and consist of letters and digits. The
    // test also compares it with "Newer", so renaming that row would change what is expected of
    // it.
    const char* name;
    /// What happens to the component: actions of the colleague or text commands, separated by commas.
    const char* steps;
    /// The reason that the component tree and the tab show, and the icon on the tab.
    const char* reason;
    // The test derives more than the icon from this: commands that open the component or show its
    // versions must be in the menu unless it is "Missing", and editing in place is expected for
    // "Newer" alone.
    const wchar_t* mark;
    /// The text in the window while the component's design is active, and the text of its row in lists. Null
    /// if it is in no list.
    const char *warning, *row;
    /// The command in the component's menu that helps, or null.
    const wchar_t* remedy;
    /// Whether the assembly can be opened on a computer without cached files.
    bool opensElsewhere = true;
};

class DesignStateOf : public AssemblyWithComponent, public testing::WithParamInterface<Case> {
protected:
    // Compares each place that tells the state with the row of the table. It is called once online
    // and once offline, so what was learned online must still be told without the connection.
    void expectAgreement(const char* when) const {
        // Adds "online" or "offline" to the failures below, which otherwise would look the same
        // for both calls.
        const testing::ScopedTrace trace(__FILE__, __LINE__, when);
        // The first line of the tip ends with the instance number, hence ":1\n"; the reason has to
        // be in the same tip.
        EXPECT_THAT(treeSays(), AllOf(HasSubstr(":1\n"), HasSubstr(GetParam().reason)));
        EXPECT_THAT(tabSays(), HasSubstr(GetParam().reason));
        EXPECT_TRUE(isTabMarked(GetParam().mark));
        // The notice about a newer version offers an update, which needs the connection.
        const bool isTold = GetParam().name != HString("Newer") || OfflineFileCache::get()->isOnline();
        // Banner and notices follow the state with a delay, so their text is read repeatedly. For
        // "Newer" without a connection isTold is false, and the wait is for the warning to be
        // absent.
        Tests::waitUntil([&] { return (windowSays().find(GetParam().warning) != HString::npos) == isTold; });
        const char* const row = GetParam().row;
        // A null row means that the component must not be listed at all, so its name is searched
        // instead. The two matchers have different types; the explicit Matcher gives the
        // conditional a common one.
        EXPECT_THAT(listSays(), row ? testing::Matcher<HString>(HasSubstr(row)) : Not(HasSubstr(pinName)));
        // A design that is in the list has a history with versions. For one that isn't, the answer
        // must carry the same reason as the tree and the tab.
        EXPECT_THAT(ticket("get_item_history", R"({"id":")" + lineage + "\"}"),
                    HasSubstr(row ? "versions" : GetParam().reason));
    }
};

}  // namespace

TEST_P(DesignStateOf, IsTheSameInAllPlaces) {
    const Case& each = GetParam();
    // Offline before the steps, so that the client can't learn of them yet. The first checks then
    // prove that it admits being offline and doesn't claim a state.
    online(false);
    // A step with a dot is a text command and gets the project's name; any other is an action of
    // the colleague. "folderRole reader, trash" thus becomes two Store.Colleague commands, while
    // "Store.DeleteProject /archive" runs once with the project in quotes. The separator is a
    // comma with a blank.
    for (const QString& step : QString(each.steps).split(", "))
        step.contains('.') ? void(run(step.toStdString() + " \"" + project.name + '"'))
                           : colleague(step.toStdString());
    settle();
    const char* const offline = "You are working offline";
    EXPECT_THAT(treeSays(), HasSubstr(offline)) << "the program is offline and has no newer state";
    EXPECT_THAT(tabSays(), HasSubstr(offline));
    online(true);
    expectAgreement("online");
    selectComponent();
    // Tries each of the four remedies, so the one in the table must be offered and the other three
    // must not. With a null remedy none of them may be offered.
    for (const wchar_t* const remedy : {L"RestoreComponentCommand", L"RequestComponentAccessCommand",
                                        L"GetLatestComponentCommand", L"FindComponentCommand"})
        EXPECT_EQ(isOffered(remedy), each.remedy && IString(remedy) == each.remedy) << ToHString(remedy);
    QMenu menu;
    Ku::Menus::fillContextMenu(&menu, Ku::CommandContext::activeContext(Ku::CommandContext::contextMenu));
    // Looks into a context menu filled for the current selection, where actions are found by their
    // object names. A component marked "Missing" can neither be opened nor show its versions, so
    // these entries must be absent.
    for (const char* const action :
         {"CyclonOpenAttachmentCommand", "ChooseVersionCmd", "ShowComponentHistoryCmd"})
        EXPECT_EQ(menu.findChild<QAction*>(action) != nullptr, IString(each.mark) != L"Missing") << action;
    EXPECT_EQ(isOffered(L"EditInPlaceCmd"), IString(each.mark) == L"Newer") << "only what can be saved";
    // Once the state is known, losing the connection must not replace it by the words about
    // working offline that were right at the start of the test.
    online(false);
    expectAgreement("offline");
    selectComponent();
    for (const wchar_t* const action : {L"ChooseVersionCmd", L"ShowComponentHistoryCmd"})
        EXPECT_FALSE(isOffered(action)) << "only the service has the list of versions";
    online(true);

    // The id is read before closeAll, since rack can't be used after it. With the cache emptied as
    // well, the state must come from the service when the assembly is opened again.
    const HString id = ToHString(rack->lineageId());
    closeAll();
    Tests::clearCache();
    // The click is arranged before open, because the dialog appears during that call and the call
    // doesn't return until it is answered. In these cases open gives null, which the next check
    // accepts.
    if (!each.opensElsewhere)
        click({L"cancelBtn"});
    rack = open(id);
    ASSERT_EQ(rack != nullptr, each.opensElsewhere);
    if (rack && each.name != HString("Newer"))
        EXPECT_THAT(treeSays(), HasSubstr(each.reason))
            << "the same reason must be shown with an empty cache";
}

// Rows with two steps settle which state wins. "reserve, trash" must show the trash and the mark
// "Missing", although "reserve" alone gives "Lock". "folderRole reader, trash" has no remedy,
// since a reader is told to ask an administrator. "Archived" is the one row marked "Missing" that
// still has an entry in the lists. The last lambda names each test after its row.
INSTANTIATE_TEST_SUITE_P(
    All, DesignStateOf,
    testing::Values(
        Case{"Reserved", "reserve", "Robin Berg is editing it", L"Lock", "Robin Berg is editing",
             R"("reservedBy":"Robin Berg")", nullptr},
        Case{"Locked", "lock", "It is locked", L"Lock", "is locked", R"("locked":"It is locked)", nullptr},
        Case{"Newer", "save", "There are newer changes", L"Newer", "newer changes to", R"("version":2)",
             L"GetLatestComponentCommand"},
        Case{"OnlyReadable", "folderRole reader", "You can only read it", L"Lock", "Insufficient permission",
             R"("permission":"READER")", L"RequestComponentAccessCommand"},
        Case{"ClosedFolder", "folderRole none", "You have no access to its folder", L"Missing",
             "Insufficient permission", nullptr, L"RequestComponentAccessCommand", false},
        Case{"ClosedProject", "role none", "You are not a member of its project", L"Missing",
             "Insufficient permission", nullptr, L"RequestComponentAccessCommand", false},
        Case{"ProjectTransferred", "transfer", "You are not a member of its project", L"Missing",
             "Insufficient permission", nullptr, L"RequestComponentAccessCommand", false},
        Case{"InTrash", "trash", "It is in the trash. Restore it", L"Missing", "is in the trash", nullptr,
             L"RestoreComponentCommand"},
        Case{"InTrashForReaders", "folderRole reader, trash", "in the trash. Ask an administrator",
             L"Missing", "in the trash. Ask an administrator", nullptr, nullptr},
        Case{"InTrashWhileReserved", "reserve, trash", "It is in the trash. Restore it", L"Missing",
             "</b>: It is in the trash. Restore it", nullptr, L"RestoreComponentCommand"},
        Case{"FolderInTrash", "trashFolder", "Its folder is in the trash. Restore it", L"Missing",
             "The folder was deleted", nullptr, L"RestoreComponentCommand"},
        Case{"Archived", "Store.DeleteProject /archive", "Its project is archived. Restore it", L"Missing",
             "The project is archived", R"("permission":"READER")", L"RestoreComponentCommand"},
        Case{"ProjectDeleted", "Store.DeleteProject", "Its project was deleted", L"Missing",
             "The project was deleted", nullptr, nullptr}),
    [](const auto& info) { return info.param.name; });

// After the change of role the service no longer shows the component to this user, and after the
// new login the client has no memory of it. So the name in the output has to come from the
// assembly that the drawing shows.
TEST_F(AssemblyWithComponent, AClosedPartIsReportedUnderTheNameThatItsAssemblyKnows) {
    const HString sheet = ToHString(drawingOf(rack, "Sheet of " + pinName)->lineageId());
    colleague("save");
    colleague("role none");
    closeAll();
    Ku::CloudSessionManager::get()->logOut(false);  // forgets the names that the user has seen
    BaseAuth::globalInstance()->login(false);
    activate(open(sheet));
    EXPECT_THAT(run("Document.DumpOODReferences"), HasSubstr(pinName + "]\t\tYou are not a member"));
}

TEST_F(AssemblyWithComponent, HasItsLastKnownStateOffline) {
    closeAll();
    colleague("role reader");
    // ask() has the current state at once, without a wait after the colleague's change. of()
    // returns what the client knows so far, which is why later tests wait before they trust it.
    EXPECT_TRUE(DesignStates::get()->ask(lineage).has(DesignState::onlyReadable));
    colleague("role editor");
    online(false);
    // The role was given back before the connection went away, so the last known state is "may
    // edit". The trashing that follows happens offline and must stay unknown to both ask() and
    // of() until the client is online again.
    EXPECT_FALSE(DesignStates::get()->of(lineage).has(DesignState::onlyReadable));
    // An export asks for the state on a thread of its own.
    colleague("trash");
    LongWork::run({}, [&](Progress&) { EXPECT_FALSE(DesignStates::get()->ask(lineage).isInTrash()); });
    EXPECT_FALSE(DesignStates::get()->of(lineage).isInTrash());
    online(true);
    EXPECT_TRUE(DesignStates::get()->ask(lineage).isInTrash());
}

TEST_F(AssemblyWithComponent, IsSavedOfflineWithNewComponentsWhateverOthersHaveChangedSince) {
    // The assembly moves to a folder of its own, because the colleague will trash the folder that
    // contains it. Otherwise that step would hit the user's home folder.
    Store::Folder place;
    ASSERT_TRUE(service.createFolder(home, "Racks", place).isOk());
    ASSERT_TRUE(service.moveItem(ToHString(rack->lineageId()), place.id).isOk());
    settle();
    online(false);
    // The name in quotes goes between action and argument, as in colleague(), which can't be used
    // here because it means the component and not the assembly.
    const HString named = " \"" + ToHString(rack->documentName()) + '"';
    run("Store.Colleague role" + named + " reader");
    run("Store.Colleague trashFolder" + named);
    activate(rack);
    run("Document.NewComponentInPlace Nut " + place.id);
    run("Dashboard.SaveCmd Saved");
    // Offline, a save counts as done when the upload is queued. So the assembly has no unsaved
    // changes here, and becomes dirty again at the end when the upload is refused.
    EXPECT_FALSE(rack->isDirty());
    const auto saves = CloudService::CloudFileStore::get()->getAllQueuedFiles();
    // Two uploads wait: the new component and the assembly. The component must be first, since the
    // assembly refers to it, and it must be bound for the chosen folder.
    ASSERT_EQ(saves.size(), 2u);
    EXPECT_EQ(saves[0].name, L"Nut");
    EXPECT_EQ(saves[0].parentFolderUrn, place.id);

    // The program learns only from the refused uploads what the colleague has done. For each of them it asks
    // whether to save the design elsewhere. After the answer Open, the design is open with unsaved changes.
    for (int i = 0; i < 2; ++i)
        Ku::ScriptedAnswers::get()->add(L"Open");
    online(true);
    Tests::waitUntil([&] { return rack->isDirty(); });
    EXPECT_TRUE(rack->isDirty());
}

TEST_F(AssemblyWithComponent, SharesTheStateOfItsProjectEvenBeforeItsFirstUpload) {
    online(false);
    // From here on pin is a new design in the user's own project, so the tab, the icon and the
    // banner are checked for it and not for the fixture's component.
    pin = newDesign(L"Nut");
    run("Dashboard.SaveCmd Saved Nut");
    run("Store.DeleteProject \"" + ownProject().name + '"');
    // The project is already deleted on the service, but the client is offline and can't know. The
    // design must not be blocked before that.
    EXPECT_FALSE(pin->isReadOnly());
    // The answer must be ready before the client goes online, as the refused upload asks its
    // question then. "Open" leaves the design open with its changes unsaved again, which is what
    // the wait looks for.
    Ku::ScriptedAnswers::get()->add(L"Open");
    online(true);
    Tests::waitUntil([&] { return pin->isDirty(); });
    // The design has never arrived on the service, so there is no state of its own to ask for.
    // What is told here can only be the state of its project.
    EXPECT_THAT(tabSays(), HasSubstr("Its project was deleted"));
    EXPECT_TRUE(isTabMarked(L"Missing"));
    EXPECT_THAT(windowSays(), HasSubstr("The project was deleted"));
    // Another save must fail at once, and not put one more upload into the queue that would be
    // refused later.
    EXPECT_NE(attempt("Dashboard.SaveCmd Again").code, 0);
}

TEST_F(AssemblyWithComponent, IsNotRefusedForLackOfPermissionsIfItsTeamCanOnlyBeRead) {
    // Listens to message boxes and keeps the text of the latest one. The scripted answer closes
    // the box before the test could look at it, so the text must be caught while it is shown.
    struct Question : Ku::MessageBoxEventSite {
        Question() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { text = ToHString(event.box->text()); }
        HString text;
    } question;
    online(false);
    addBody(pin, L"Rod", 2);
    activate(pin);
    run("Dashboard.SaveCmd Saved");
    // The whole team becomes read-only while the component's save waits in the queue. The refusal
    // must give this as the reason, and not a lack of permissions, which asking for access would
    // not cure.
    run("Service.Hubs READ_ONLY");
    Ku::ScriptedAnswers::get()->add(L"Open");
    online(true);
    Tests::waitUntil([&] { return pin->isDirty(); });
    EXPECT_THAT(question.text, HasSubstr("The team can only be read."));
    EXPECT_THAT(tabSays(), HasSubstr("Its team can only be read"));
    EXPECT_THAT(windowSays(), HasSubstr("The team can only be read"));
    // Sets the team back, since its status belongs to the service and not to the documents of this
    // test.
    run("Service.Hubs Active");
}

TEST_F(AssemblyWithComponent, IsRestoredWithItsProjectEvenBeforeItsFirstUpload) {
    online(false);
    pin = newDesign(L"Nut");
    // Queues the first upload offline. The project is archived after that, so the upload is
    // refused and the design comes back with unsaved changes, as in the test with the deleted
    // project.
    run("Dashboard.SaveCmd Saved Nut");
    run("Store.DeleteProject /archive \"" + ownProject().name + '"');
    Ku::ScriptedAnswers::get()->add(L"Open");
    online(true);
    Tests::waitUntil([&] { return pin->isDirty(); });
    // Does what a click on the notice does: it restores the archived project. The new design is
    // not on the service yet, so the notice has to know the project without the help of an
    // uploaded item.
    EXPECT_TRUE(NotificationStore::get()->activate(L"designUsedByOthers"));
    Tests::waitUntil([&] { return windowSays().find("archived") == HString::npos; });
    EXPECT_FALSE(ownProject().archived);
    run("Dashboard.SaveCmd Again");
    // The item exists on the service only after the first upload, so its presence proves that the
    // second save got through to the restored project.
    Tests::waitUntil([&] { return service.item(ToHString(pin->lineageId())).has_value(); });
    EXPECT_TRUE(service.item(ToHString(pin->lineageId())));
}

TEST_F(AssemblyWithComponent, ShowsInItsBannerWhatASlowServiceSaysBeforeItsFirstUpload) {
    auto* const store = CloudService::CloudFileStore::get();
    // Keeps the new design in the queue while the client is online. The state of its project can
    // then be asked for, although the design itself hasn't arrived.
    store->stopUploadThreads();
    pin = newDesign(L"Nut");
    run("Dashboard.SaveCmd Saved Nut");
    run("Store.DeleteProject /archive \"" + ownProject().name + '"');
    EXPECT_THAT(windowSays(), HasSubstr("The project is archived"));
    // The first answer came quickly; now the service is slow. The text about the archived project
    // may stay for a while, but must give way to the deletion without further action by the user,
    // hence the repeated reading.
    run("Store.Answers slow 300 collaboration");
    run("Store.DeleteProject \"" + ownProject().name + '"');
    Tests::waitUntil([&] { return windowSays().find("The project was deleted") != HString::npos; });
    EXPECT_THAT(windowSays(), HasSubstr("The project was deleted"));
    // Normal answers return before the uploads start again, so that what is left in the queue
    // isn't handled under the delay.
    run("Store.Answers good");
    store->startUploadThreads();
}

TEST_F(AssemblyWithComponent, CanBeAskedForWhenItIsOutOfReachOfADrawing) {
    activate(pin);
    colleague("role none");
    settle();
    HString asked;
    // Catches the address that would be opened outside the program. The comma expression stores it
    // and reports success, so no mail program is started.
    OS::opener([&](const HString& address) { return asked = address, true; });
    // The button is pressed in the dialog that the next command opens, so the click has to be
    // arranged first.
    click({L"requestBtn"});
    attempt("KuCommands.NewDrawingFromDesignCmd");
    // Removes the handler before asked goes out of scope, as the lambda refers to that variable.
    // The address is URL-encoded, so the project's name is encoded for the comparison too.
    OS::opener({});
    EXPECT_THAT(asked, HasSubstr(Uri::urlencode(project.name)));
}

TEST_F(AssemblyWithComponent, IsNamedWithTheReasonWhyItsSaveDelaysADrawing) {
    // The change is saved offline and the reservation comes afterwards. When the client goes
    // online the upload can't succeed, so the component stays behind its assembly on the service.
    online(false);
    addBody(pin, L"Head", 2);
    activate(pin);
    run("Dashboard.SaveCmd Saved");
    colleague("reserve");
    online(true);
    const auto* const store = CloudService::CloudFileStore::get();
    // Waits until the upload is no longer running. The drawing is attempted after that, and its
    // refusal must name both the component and the reservation that holds it up.
    Tests::waitUntil([&] { return !store->isLineageUploading(lineage); });
    activate(rack);
    EXPECT_THAT(ToHString(attempt("KuCommands.NewDrawingFromDesignCmd").message),
                HasSubstr(pinName + " has not arrived in its project yet. Robin Berg is editing it."));
    // Ends the reservation so that the waiting upload can finish within this test and isn't left
    // for the next one.
    colleague("release");
    waitForUploads();
}

TEST_F(AssemblyWithComponent, MissesWhatIsNotOnThisComputerWhileOffline) {
    const HString id = ToHString(rack->lineageId());
    // The path is read while the document is open, since pin can't be asked after closeAll.
    const auto file = toPath(pin->path());
    online(false);
    // The file goes missing in two ways: first deleted directly on the disk, then removed through
    // the cache. In both cases the assembly must open without it and give the same reason.
    for (const bool isDeletedByHand : {true, false}) {
        closeAll();
        if (isDeletedByHand)
            std::filesystem::remove(file);
        else
            ASSERT_TRUE(CloudService::CloudFileStore::get()->removeFromCache(lineage).isOk());
        rack = open(id);
        ASSERT_TRUE(rack);
        EXPECT_THAT(treeSays(), HasSubstr("It is not on this computer")) << isDeletedByHand;
    }
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message),
                HasSubstr("It is not on this computer"));
    online(true);
    // Going online doesn't load the component, so the notice stays and tells what helps now.
    const auto stillMissing = notice(L"missingReferences").value();
    EXPECT_EQ(stillMissing.presentation, NotificationInfo::stickyToast);
    EXPECT_THAT(ToHString(stillMissing.message), HasSubstr("Look for it again"));
    // Updating is not the cure here: the command must finish and report that some components are
    // missing, without claiming that everything is up to date.
    Ku::CommandDefinitionMgr::get()->executeCommand(
        L"XRefsBUComputeCmd", Ku::CommandContext::activeContext(Ku::CommandContext::click));
    EXPECT_THAT(ToHString(notice(L"references_uptodate").value_or(NotificationInfo()).message),
                HasSubstr("some are missing"));
    selectComponent();
    EXPECT_TRUE(isOffered(L"FindComponentCommand"));
    // This is the remedy that the notice names. It must load the component into the open assembly
    // and take the notice away.
    run("Commands.Start FindComponentCommand");
    EXPECT_TRUE(componentOf(rack)->targetComponent());
    EXPECT_FALSE(notice(L"missingReferences"));
}

TEST_F(AssemblyWithComponent, IsLookedUpAgainOnlyForChangesOfTheUsersOwnRole) {
    // Counts how often the client announces changed states, which shows whether it has looked them
    // up again.
    struct Changes : DesignStateEventSite {
        Changes() { DesignStateEventSource::get()->subscribe(this); }
        void designStatesChanged(DesignStateEvent&) override { ++count; }
        int count = 0;
    };
    colleague("close");
    settle();
    const auto members = service.members(project.id);
    const auto other = std::ranges::find_if(
        members, [&](const Store::Member& member) { return member.userId != service.currentUserId(); });
    ASSERT_NE(other, members.end());
    // Created after settle, so that announcements caused by the earlier steps aren't counted.
    const Changes changes;
    // Changes the role of a member who isn't the current user. That can't affect what this user
    // may do, so no announcement may follow. The user's own role is changed next as the
    // counterpart.
    EXPECT_TRUE(service.setMember(project.id, {other->userId, Store::Role::reader}).isOk());
    settle();
    EXPECT_EQ(changes.count, 0);
    colleague("role reader");
    settle();
    EXPECT_GT(changes.count, 0);
    EXPECT_TRUE(DesignStates::get()->of(*pin).has(DesignState::onlyReadable));
}

TEST_F(AssemblyWithComponent, IsLookedUpOnceHoweverOftenItsStateIsReadFromASlowService) {
    struct Changes : DesignStateEventSite {
        Changes() { DesignStateEventSource::get()->subscribe(this); }
        // Keeps the set of designs named in each announcement, so the test sees both how many
        // there were and what they were about.
        void designStatesChanged(DesignStateEvent& event) override { told.push_back(event.lineages); }
        std::vector<std::set<HString>> told;
    };
    // With no design open that shows the component, nothing but the reads below asks for its
    // state.
    closeAll();
    colleague("role reader");
    settle();
    run("Store.Answers slow 300 collaboration");
    const Changes changes;
    // Each read returns at once with the state known so far, which is "not only readable", and
    // doesn't wait for the slow service. Three reads must still lead to a single look-up.
    for (int i = 0; i < 3; ++i)
        EXPECT_FALSE(DesignStates::get()->of(lineage).has(DesignState::onlyReadable));
    Tests::waitUntil([&] { return !changes.told.empty(); });
    // Waits a little longer after the first announcement, as a second one would betray another
    // look-up. ElementsAre then demands exactly one announcement, about exactly this component.
    settle();
    run("Store.Answers good");
    EXPECT_THAT(changes.told, testing::ElementsAre(std::set{lineage}));
    EXPECT_TRUE(DesignStates::get()->of(lineage).has(DesignState::onlyReadable));
}

TEST_F(AssemblyWithComponent, OpensWithoutWhatIsInATrashedFolderAndOffersToRestoreIt) {
    // Three levels: the shelf shows the rack, which shows the component. What is missing lies one
    // level below the open design, and the notice must still find it.
    const HString id = ToHString(design("Shelf " + pinName, {rack})->lineageId());
    closeAll();
    colleague("trashFolder");
    Tests::clearCache();
    const Document* const shelf = open(id);
    ASSERT_TRUE(shelf);
    // closeAll has ended the earlier document, so rack is taken from what the shelf has loaded.
    // treeSays and componentOf work with it again from here.
    rack = componentOf(shelf)->targetComponent()->asset()->document();
    EXPECT_FALSE(componentOf(rack)->targetComponent());
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message), HasSubstr(pinName));
    // Activating the notice restores the folder, since it is the folder and not the component that
    // was trashed. The component must then appear in the open shelf without opening it again.
    NotificationStore::get()->activate(notice(L"missingReferences")->id);
    Tests::waitUntil([&] { return componentOf(rack)->targetComponent() != nullptr; });
    EXPECT_TRUE(componentOf(rack)->targetComponent());
    EXPECT_FALSE(notice(L"missingReferences"));
}

TEST_F(AssemblyWithComponent, IsRestoredInADesignThatWasNeverSaved) {
    const HString inserted = ToHString(design("Shelf " + pinName, {rack})->lineageId());
    closeAll();
    colleague("trash");
    Tests::clearCache();
    Document* const room = newDesign(L"Room");
    // The shelf is inserted into a design that has no version on the service. So the service can't
    // be asked what this design contains, and restoring has to rely on the open document.
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + inserted);
    // Goes down from the room to the shelf and on to the rack. The component is missing only in
    // this innermost assembly.
    rack = componentOf(componentOf(room)->targetComponent()->asset()->document())
               ->targetComponent()
               ->asset()
               ->document();
    EXPECT_FALSE(componentOf(rack)->targetComponent());
    // Kept as text, so the same notice can be activated later, after the failed attempt offline.
    const IString id = notice(L"missingReferences").value().id;

    online(false);
    // Restoring needs the service, so it must fail offline with the matching error and change
    // nothing. The next line asks the service directly, which the client's offline state doesn't
    // prevent.
    EXPECT_TRUE(Ku::MissingXRefDIUtil::restore(room, {lineage}).matchingError(Network::EC::eOfflineState));
    EXPECT_TRUE(service.item(lineage)->trashed);
    online(true);
    NotificationStore::get()->activate(id);
    Tests::waitUntil([&] { return componentOf(rack)->targetComponent() != nullptr; });
    EXPECT_TRUE(componentOf(rack)->targetComponent());
    EXPECT_FALSE(notice(L"missingReferences"));
}

TEST_F(AssemblyWithComponent, IsNamedAsMissingOnlyWhileTheShownVersionsContainIt) {
    Document* const frame = design("Frame " + pinName);
    const HString frameId = ToHString(frame->lineageId());
    // The frame was already stored without the component, so this save makes version 2. Version 1
    // lacks the component and version 2 contains it, and the steps below build on that difference.
    query<Comp::ComponentAssetAdapter>(frame->activeAsset()->adapter())->insert(pin, root(frame), {});
    save(frame);
    Document* const board = design("Board " + pinName, {frame});
    const HString boardId = ToHString(board->lineageId());
    const HString shelf = ToHString(design("Shelf " + pinName, {board})->lineageId());
    colleague("trash");
    // Stores a new version of the frame that repeats the content and references of an older one,
    // then updates the open assembly. In the first round updateTo(1) makes version 3, without the
    // component, and updateTo(2) makes version 4, with it.
    const auto updateTo = [&](int version) {
        const HString like = Store::versionId(frameId, version);
        Store::NewVersion next;
        next.itemId = frameId;
        next.file = service.content(like);
        next.references = service.references(like);
        Store::Version stored;
        ASSERT_TRUE(service.addVersion(next, stored).isOk());
        settle();
        run("Commands.Start XRefsBUComputeCmd");
    };
    // The board shows the frame directly, the shelf shows it through the board. Neither is saved
    // after an update, so each starts again with version 2 of the frame and its notice.
    for (const HString& assembly : {boardId, shelf}) {
        closeAll();
        Tests::clearCache();
        ASSERT_TRUE(open(assembly));
        ASSERT_TRUE(notice(L"missingReferences"));
        updateTo(1);
        EXPECT_FALSE(notice(L"missingReferences"));
        updateTo(2);
        ASSERT_TRUE(notice(L"missingReferences"));
    }

    NotificationStore::get()->deleteNotification(notice(L"missingReferences")->id);
    // Inserts the frame once more after the notice was closed. The missing component is the same
    // one as before, so the user must not be told again.
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + frameId);
    EXPECT_FALSE(notice(L"missingReferences")) << "the user has closed this notice";
}

TEST_F(AssemblyWithComponent, ShowsWhereComponentsLieThatWereInsertedBeforeTheirUpload) {
    const HString id = ToHString(rack->lineageId());
    // Selects the components one after the other and checks the command for each. The number is
    // checked first, because with an empty list the loop would pass without testing anything.
    const auto expectOffer = [&](std::size_t components) {
        ASSERT_EQ(root(rack)->instances().size(), components);
        for (Comp::ComponentInstance* component : root(rack)->instances()) {
            Ku::SelectionMgr::activeSessionSelectionSet()->set(
                {LogicalSelection::make(ObjectPath(component))});
            EXPECT_TRUE(isOffered(L"ViewComponentInDataPanelCommand")) << ToHString(component->name());
        }
    };
    selectComponent();
    // Name and click are prepared before the command starts, since its dialog consumes them while
    // the command runs.
    run("Test.Dialog editName \"Copy " + pinName + '"');
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    waitForUploads();
    expectOffer(1);
    // A second component that is new in the assembly. After closing and opening, both the copy and
    // this one must be found on the service, although they were inserted before they had arrived
    // there.
    run("Document.NewComponentInPlace \"Nut " + pinName + '"');
    save(rack);
    closeAll();
    rack = open(id);
    ASSERT_TRUE(rack);
    expectOffer(2);
}

TEST_F(AssemblyWithComponent, OffersToCopyOnlyDrawingsThatTheUserMayRead) {
    drawingOf(pin, "Sheet " + pinName);
    // The question proposes to include drawings. Whether the button can be used must still depend
    // on the user's access to them.
    Ku::SaveQuestion question;
    question.document = pin;
    question.includeDrawings = true;
    // Makes a new panel for each call, so the second one sees the changed role. Inside this test
    // the lambda hides the fixture's isOffered, which takes a command.
    const auto isOffered = [&] {
        const auto panel = Ku::QTSaveFileOptions::create(question);
        return panel->findChild<QWidget*>("IncludeDrawingsButton")->isEnabled();
    };
    EXPECT_TRUE(isOffered());
    // Closes the drawing alone; the user may still read the design itself. With no readable
    // drawing left, the option must be disabled.
    run("Store.Colleague role \"Sheet " + pinName + "\" none");
    EXPECT_FALSE(isOffered());
}

TEST_F(AssemblyWithComponent, IsNotFetchedFromTheTrashEvenIfThereAreNewerChanges) {
    const HString id = ToHString(rack->lineageId());
    closeAll();
    // The order matters: the newer version is stored before the trashing, and then the cache is
    // emptied. Neither version is on this computer, and opening the assembly must not load the
    // newer one from the trash.
    colleague("save Longer");
    colleague("trash");
    Tests::clearCache();
    rack = open(id);
    ASSERT_TRUE(rack);
    EXPECT_FALSE(componentOf(rack)->targetComponent());
    EXPECT_THAT(treeSays(), HasSubstr("It is in the trash"));
}

TEST_F(AssemblyWithComponent, IsShownFromACopyWithAWordAboutTheTrash) {
    const HString id = ToHString(rack->lineageId());
    closeAll();
    colleague("trash");
    // Here the cache is not emptied, unlike in the test before. The component is therefore shown
    // from its copy, and the notice has to tell that the original is in the trash.
    rack = open(id);
    ASSERT_TRUE(rack);
    EXPECT_TRUE(componentOf(rack)->targetComponent());
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message), HasSubstr("It is in the trash"));
    // The notice offers restoration although nothing is missing on the screen. It disappears when
    // the component is out of the trash.
    NotificationStore::get()->activate(notice(L"missingReferences")->id);
    Tests::waitUntil([] { return !notice(L"missingReferences"); });
    EXPECT_FALSE(service.item(lineage)->trashed);
}

TEST_F(AssemblyWithComponent, GivesAwayNoCopyOfWhatTheUserMayNoLongerOpenExceptHisOwnChanges) {
    // The commands are prepared as texts, because they are attempted several times under different
    // rights. They cover the ways a copy could leave the program: an archive, a file for other
    // programs, a file for rendering, and a replacement.
    const HString exporting = "Document.CopyToDesktop \"" + (Tests::newFolder() / "Rack.v3z").string() + '"';
    const HString forOthers = "KuCommands.ExportCmd " + std::to_string(rack->sessionWideID()) + " \"" +
                              (Tests::newFolder() / "Rack.stl").string() + '"';
    const HString forRendering =
        "VeltraTranslator.SaveSPDFile \"" + (Tests::newFolder() / "Rack.spd").string() + '"';
    const HString replacing = "Commands.Start SaveAsAndReplaceCommand";
    // Closes the component's own tab; it stays loaded as part of the assembly. Then the user loses
    // access, and all four commands must be refused with the same reason.
    pin->close();
    colleague("role none");
    selectComponent();
    for (const HString& line : {exporting, forOthers, forRendering, replacing})
        EXPECT_THAT(ToHString(attempt(line).message), HasSubstr("You are not a member of its project"));
    // Files for other programs only contain what is visible.
    componentOf(rack)->isVisible(false);
    run(forOthers);
    componentOf(rack)->isVisible(true);

    // His changes to the assembly can't be kept in another way if its project refuses them.
    const HString role = "Store.Colleague role \"" + ToHString(rack->documentName()) + "\" ";
    // An unsaved change in the assembly doesn't yet permit the archive, since the user can save
    // the assembly in its own project.
    addBody(rack, L"Rail", 3);
    EXPECT_THAT(ToHString(attempt(exporting).message), HasSubstr("You are not a member of its project"));
    // As a reader of the assembly the user can't save it there any more. Now the archive is the
    // way to keep his changes, so it is allowed even with the closed component inside. Back as an
    // editor he is refused again.
    run(role + "reader");
    run(exporting);
    Status status;
    EXPECT_TRUE(Ku::Commands::CyclonSaveCmd::canSaveAs(rack, status)) << "the user hasn't lost the assembly";
    run(role + "editor");
    EXPECT_THAT(ToHString(attempt(exporting).message), HasSubstr("You are not a member of its project"));

    // A change of his own in the component has no other place to go either, so the archive and the
    // replacement are allowed now. The replacement must be named as the dialog was told.
    addBody(pin, L"Rod", 2);
    run(exporting);
    selectComponent();
    run("Test.Dialog editName Mine");
    click({L"SaveButton"});
    run(replacing);
    EXPECT_EQ(componentOf(rack)->linkInfo()->toDocument()->documentName(), L"Mine");
}

TEST_F(AssemblyWithComponent, IsKeptInAnArchiveIfItsAssemblyIsLostToo) {
    const HString exporting = "Document.CopyToDesktop \"" + (Tests::newFolder() / "Rack.v3z").string() + '"';
    Document* const nut = design("Nut " + pinName);
    const HString whole = ToHString(rack->lineageId()), lost = ToHString(nut->lineageId()),
                  other = ToHString(design("Shelf " + pinName, {pin, nut})->lineageId());
    // Both assemblies move into the component's project, so the later loss of the role closes them
    // together with the component.
    for (const HString& each : {whole, other})
        EXPECT_TRUE(service.moveItem(each, folder.id).isOk());
    closeAll();
    run("Store.Colleague trash \"Nut " + pinName + '"');
    // The nut is in the trash and has no copy here, so the shelf opens without it. That makes the
    // second assembly incomplete, while the rack is complete.
    EXPECT_TRUE(CloudService::CloudFileStore::get()->removeFromCache(lost).isOk());
    rack = open(whole);
    Document* const incomplete = open(other);
    colleague("role none");
    settle();
    activate(rack);
    addBody(rack, L"Rail", 3);
    // Save As would store a copy that refers to a component out of reach, so it is refused for the
    // complete rack, and the refusal must point to the archive instead.
    const auto refusal = [] { return ToHString(attempt("Commands.Start CyclonSaveAsCommand").message); };
    EXPECT_THAT(refusal(), HasSubstr("choose Export Archive"));
    run(exporting);

    activate(incomplete);
    addBody(incomplete, L"Board", 3);
    // An archive of the shelf would lack the nut, so it fails with the nut's reason. Save As,
    // which was refused for the rack, must then go through and tell by a notice which component is
    // closed.
    EXPECT_THAT(ToHString(attempt(exporting).message), HasSubstr("It is in the trash"));
    run("Test.Dialog editName Mine");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    EXPECT_EQ(incomplete->documentName(), L"Mine") << "this is the only way to keep the board";
    EXPECT_THAT(ToHString(notice(L"docutils_closedcomponents").value_or(NotificationInfo()).message),
                HasSubstr("<b>" + pinName + "</b>: You are not a member"));

    activate(rack);
    // Adds a new component with unsaved content. The refusal must come at once, and not after the
    // user has been asked what to do with that component.
    addBody(LinkedDesigns::createInPlace(*rack, L"Peg", rack->parentFolderUrn()), L"Block", 1);
    EXPECT_THAT(refusal(), HasSubstr("choose Export Archive")) << "before the question about the component";
}

TEST_F(AssemblyWithComponent, CanBeHiddenFromAnExportThatShowsItsPartsElsewhere) {
    Document* const nut = design("Nut " + pinName);
    Document* const shelf = design("Shelf " + pinName, {nut});
    EXPECT_TRUE(service.moveItem(ToHString(shelf->lineageId()), folder.id).isOk());
    // The nut appears twice: inside the shelf, which gets closed to the user, and directly in the
    // outer assembly, where he may see it.
    Document* const outer = design("Outer " + pinName, {shelf, nut});
    colleague("role none");
    const HString exporting = "KuCommands.ExportCmd " + std::to_string(outer->sessionWideID()) + " \"" +
                              (Tests::newFolder() / "Outer.stl").string() + '"';
    EXPECT_THAT(ToHString(attempt(exporting).message), HasSubstr("You are not a member of its project"));
    // With the shelf hidden the export must succeed, although the nut, which is also part of the
    // shelf, stays visible in its other place.
    componentOf(outer)->isVisible(false);
    run(exporting);

    // A copy has the same ids as its original.
    const HString copy = '"' + (Tests::newFolder() / "Copy.v3d").string() + '"';
    activate(shelf);
    // Stores the shelf as a file and inserts that file beside the hidden original. The ids alone
    // can't tell the two apart, so the visible copy must not be mistaken for the closed shelf.
    run("Document.SaveAs " + copy);
    activate(outer);
    run("Commands.Start VeltraImportCommand path string::" + copy);
    run(exporting);
}

TEST_F(AssemblyWithComponent, IsNamedTogetherWithAllThatTheirProjectsNoLongerProvide) {
    const HString nutName = "Nut " + pinName;
    const HString shelf = ToHString(design("Shelf " + pinName, {pin, design(nutName)})->lineageId());
    closeAll();
    ASSERT_TRUE(open(shelf));
    // Waits for the notice and returns its text. If it doesn't come, the text is empty and the
    // comparison fails with a readable message.
    const auto told = [] {
        Tests::waitUntil([] { return notice(L"missingReferences").has_value(); });
        return ToHString(notice(L"missingReferences").value_or(NotificationInfo()).message);
    };
    colleague("role none");
    EXPECT_THAT(told(), HasSubstr("<b>" + pinName + "</b>: You are not a member"));
    // The user closes the notice about the first component. When the nut gets lost as well, the
    // new notice has to name both, and begin with "2 of".
    NotificationStore::get()->deleteNotification(notice(L"missingReferences").value().id);
    run("Store.Colleague trash \"" + nutName + '"');
    EXPECT_THAT(told(), AllOf(testing::StartsWith("2 of"), HasSubstr("<b>" + pinName + "</b>: You are"),
                              HasSubstr("<b>" + nutName + "</b>: It is in the trash")));
    // The first component is available again, so the same notice must shrink to the one design
    // that is still in the trash.
    colleague("role editor");
    settle();
    EXPECT_THAT(told(), AllOf(HasSubstr("shows a design that"), HasSubstr(nutName)));
}

TEST_F(AssemblyWithComponent, IsOfferedForRestorationAsSoonAsItIsInTheTrash) {
    const HString assembly = ToHString(rack->lineageId());
    const HString drawing = ToHString(drawingOf(pin, "Sheet " + pinName)->lineageId());
    const auto appears = [] {
        Tests::waitUntil([] { return notice(L"missingReferences").has_value(); });
        return notice(L"missingReferences").has_value();
    };
    // Runs the same steps for an assembly that shows the component and for a drawing of it, as
    // both depend on it.
    for (const HString& user : {assembly, drawing}) {
        closeAll();
        ASSERT_TRUE(open(user));
        EXPECT_FALSE(notice(L"missingReferences"));
        // Two rounds, because closing the notice must silence it for this trashing only. After the
        // restoration at the end of the round, the next trashing has to be told again.
        for (int i = 0; i < 2; ++i) {
            colleague("trash");
            ASSERT_TRUE(appears());
            NotificationStore::get()->deleteNotification(notice(L"missingReferences")->id);
            // Renaming the open design makes the client hear of a change that has nothing to do
            // with the component. That must not bring back the notice the user has closed.
            ASSERT_TRUE(
                service.renameItem(ToHString(shown()->lineageId()), "User " + std::to_string(i)).isOk());
            settle();
            EXPECT_FALSE(notice(L"missingReferences")) << "the user has closed this notice";
            // The second argument false takes the component out of the trash, so the next round
            // starts from a normal state.
            ASSERT_TRUE(service.trashItem(lineage, false).isOk());
            settle();
        }
        colleague("trash");
        ASSERT_TRUE(appears());
        NotificationStore::get()->activate(notice(L"missingReferences")->id);
        Tests::waitUntil([] { return !notice(L"missingReferences"); });
        EXPECT_FALSE(service.item(lineage)->trashed);
    }
}

TEST_F(AssemblyWithComponent, KeepsItsDrawingClosedOnlyIfTheUserCanRestoreIt) {
    const HString drawing = ToHString(drawingOf(pin, "Sheet " + pinName)->lineageId());
    closeAll();
    colleague("trash");
    // The user may restore the design, so the drawing isn't opened without it and open gives null.
    EXPECT_FALSE(open(drawing));
    // Restores the component, makes the user a reader and trashes it again. A reader can't restore
    // it, and keeping the drawing closed would leave him with nothing, so it must open.
    ASSERT_TRUE(service.trashItem(lineage, false).isOk());
    colleague("role reader");
    colleague("trash");
    settle();
    EXPECT_TRUE(open(drawing));
}

TEST_F(AssemblyWithComponent, StaysInRecentWhileTheUserCannotKnowThatItWasDeleted) {
    // Searches for the id together with its key, so that a mention of the id elsewhere in the
    // answer doesn't count as an entry.
    const auto isListed = [this] {
        return ticket("get_recent_items", "{}").find("\"id\":\"" + lineage) != HString::npos;
    };
    online(false);
    colleague("trash");
    EXPECT_TRUE(isListed());
    online(true);
    EXPECT_FALSE(isListed());
}

TEST_F(AssemblyWithComponent, IsNamedToAScriptWithItsAssemblyAndWhatHelpsWhenItCannotBeSaved) {
    colleague("lock");
    settle();
    addBody(pin, L"Rod", 2);
    activate(rack);
    // First the assembly has no change of its own, then it has one. In both rounds the save must
    // fail, with the locked component as the reason, because a script would otherwise take the
    // lost change for saved.
    for (const bool isChanged : {false, true}) {
        if (isChanged)
            addBody(rack, L"Rod", 2);
        const auto result = attempt("Dashboard.SaveCmd Saved");
        EXPECT_TRUE(result.status.matchingError("READ_ONLY"));
        EXPECT_THAT(ToHString(result.message),
                    testing::AllOf(HasSubstr(ToHString(rack->displayName()) + " was not saved"),
                                   HasSubstr(pinName + ": It is locked"), HasSubstr("Save As and Replace")));
    }
}

TEST_F(AssemblyWithComponent, IsRestoredFromADesignThatShowsTheAssembly) {
    const HString id = ToHString(design("Hall " + pinName, {rack})->lineageId());
    closeAll();
    colleague("trash");
    Tests::clearCache();
    const Document* const hall = open(id);
    ASSERT_TRUE(hall);
    // The component inside the hall that shows the rack. It is read before and after the
    // restoration, so the missing part must appear in this same open component.
    const Comp::Component* const inner = componentOf(hall)->targetComponent();
    ASSERT_TRUE(inner);
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message), HasSubstr(pinName));
    NotificationStore::get()->activate(notice(L"missingReferences")->id);
    Tests::waitUntil([&] { return inner->instances().at(0)->targetComponent() != nullptr; });
    EXPECT_TRUE(inner->instances().at(0)->targetComponent());
    EXPECT_FALSE(notice(L"missingReferences"));
}

TEST_F(AssemblyWithComponent, IsInsertedAgainFromTheFolderOfTheLastTime) {
    const Document* const shelf = newDesign(L"Shelf");
    auto* const user = Ku::DialogScript::get();
    // Project and folder are chosen once, for the first insertion. The loop then picks just the
    // design and confirms, so the second round works only if the dialog starts in the folder used
    // last.
    user->add(L"projectTree", ToIString(project.name));
    user->add(L"folderTable", L"Small", true);
    for (std::size_t count = 1; count < 3; ++count) {
        user->add(L"folderTable", ToIString(pinName));
        user->add(L"SaveButton", L"click");
        run("Commands.Start VeltraImportCommand");
        EXPECT_EQ(root(shelf)->instances().size(), count);
    }
}

TEST_F(AssemblyWithComponent, IsMovedOnAfterACancelledSave) {
    // Returns the id of the running command, or an empty text if there is none, so that both cases
    // can be compared with a name.
    const auto running = [] {
        const auto* const command = Ku::CommandMgr::getActiveCommandManager(-1)->activeCommand();
        return command ? command->commandDefinition()->id() : IString();
    };
    const auto place = [this] { return componentOf(rack)->transform().origin().x; };
    selectComponent();
    run("Commands.Start MoveCommand");
    run("Commands.SetInput MoveX \"50 mm\"");
    // The save dialog is cancelled. The move must go on as before: the command still runs, and its
    // 50 mm still show as 5, since origins are in centimetres. Only CancelCommand brings the
    // component back to 0.
    click({L"cancel"});
    EXPECT_NE(attempt("Commands.Start CyclonSaveCommand").code, 0);
    EXPECT_EQ(running(), L"MoveCommand");
    EXPECT_DOUBLE_EQ(place(), 5);
    run("Commands.Start CancelCommand");
    EXPECT_DOUBLE_EQ(place(), 0);

    run("Commands.Start MoveCommand");
    run("Commands.SetInput MoveX \"60 mm\"");
    // This time the save is confirmed. It ends the move and keeps its result, 60 mm or 6, and no
    // unsaved change may be left over.
    click({L"save"});
    run("Commands.Start CyclonSaveCommand");
    EXPECT_NE(running(), L"MoveCommand");
    EXPECT_DOUBLE_EQ(place(), 6);
    EXPECT_FALSE(rack->isDirty());
}

TEST_F(AssemblyWithComponent, IsNotMovedBackBeforeItsAssemblyIsClosed) {
    selectComponent();
    run("Commands.Start MoveCommand");
    run("Commands.SetInput MoveX \"50 mm\"");
    Ku::ScriptedAnswers::get()->add(L"Don't Save");
    // Answering "Don't Save" only settles this document's question. The moved position must still
    // be there, because another document's question could stop the exit.
    EXPECT_EQ(Ku::Commands::Utils::DocumentUtils::handleUnsavedDoc(rack), IDocMgmtHandler::done);
    EXPECT_DOUBLE_EQ(componentOf(rack)->transform().origin().x, 5) << "the user may still cancel the exit";
}

TEST_F(AssemblyWithComponent, StaysOpenIfTheQuestionDidNotNameItAsUnsavable) {
    // Runs an action at the moment a question is shown. This lets the test change rights between
    // the question and the answer, or read the question's text.
    struct Meanwhile : Ku::MessageBoxEventSite {
        using Action = std::function<void(const Ku::MessageBox&)>;
        explicit Meanwhile(Action happens) : happens(std::move(happens)) {
            Ku::MessageBoxEventSource::get()->subscribe(this);
        }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { happens(*event.box); }
        const Action happens;
    };
    // Answers the question about closing and returns the verdict. Earlier answers are removed
    // first, so an unused one can't answer the wrong question; for "Save" the click in the save
    // dialog is arranged too.
    const auto close = [this](const wchar_t* answer) {
        Ku::ScriptedAnswers::get()->clear();
        Ku::ScriptedAnswers::get()->add(answer);
        if (IString(answer) == L"Save")
            click({L"save"});
        return Ku::Commands::Utils::DocumentUtils::handleUnsavedDoc(rack);
    };
    // Without a tab of its own, the component's change can be kept only by saving it along with
    // the assembly.
    pin->close();
    addBody(pin, L"Head", 2);
    {
        // The component becomes read-only while the question is on the screen. The question didn't
        // say that its changes would be lost, so the assembly must stay open. The block ends this
        // listener before the next question.
        const Meanwhile readOnly([this](const auto&) { colleague("folderRole reader"); });
        EXPECT_EQ(close(L"Save"), IDocMgmtHandler::keepOpen);
    }
    EXPECT_TRUE(pin->isDirty());
    ASSERT_TRUE(notice(L"docutils_leftout"));
    EXPECT_THAT(ToHString(notice(L"docutils_leftout")->message), HasSubstr(pinName));
    Ku::ShortcutEvent save("Ctrl+S");
    // Ctrl+S finds nothing to save, as the one change is in a component that can't be saved. The
    // user must be told which component that is.
    Ku::ShortcutEventSource::get()->fireUnavailable(save);
    ASSERT_TRUE(notice(L"docutils_components"));
    EXPECT_THAT(ToHString(notice(L"docutils_components")->message), HasSubstr(pinName));
    NotificationStore::get()->deleteNotification(notice(L"docutils_components")->id);
    const HString roleInAssembly = "Store.Colleague role \"" + ToHString(rack->documentName()) + "\" ";
    // Now the assembly is read-only as well. The notice must still be about the component, because
    // advice to use Save As for the assembly wouldn't help its change.
    run(roleInAssembly + "reader");
    Tests::waitUntil([this] { return rack->isReadOnly(); });
    Ku::ShortcutEventSource::get()->fireUnavailable(save);
    EXPECT_TRUE(notice(L"docutils_components"));
    EXPECT_FALSE(notice(L"docutils_unsavable")) << "Save As of the assembly wouldn't keep the changes";
    run(roleInAssembly + "administrator");
    colleague("folderRole reader");
    Tests::waitUntil([this] { return !rack->isReadOnly(); });
    HString question;
    const Meanwhile read([&](const Ku::MessageBox& box) { question = ToHString(box.text()); });
    EXPECT_EQ(close(L"Save"), IDocMgmtHandler::keepOpen) << "nothing can be saved, so Save isn't offered";
    // This time the question names the component, so "Don't Save" is an informed answer and the
    // assembly may close.
    EXPECT_EQ(close(L"Don't Save"), IDocMgmtHandler::done);
    EXPECT_THAT(question, testing::StartsWith("Changes to these can't be saved:<br />• <b>" + pinName +
                                              "</b><br>To keep a component as you see it, use Save As and "
                                              "Replace"));
    // The rack has no change of its own, so the service must still have version 1 as the newest.
    EXPECT_EQ(service.item(ToHString(rack->lineageId()))->tipVersion, 1)
        << "another version would be like the last one";

    // The component was still loaded, so opening gives the same document, now with a tab. Its
    // changes no longer depend on the assembly, and the question about the rack must not mention
    // them.
    ASSERT_EQ(open(ToHString(pin->lineageId())), pin);
    addBody(rack, L"Board", 2);
    EXPECT_EQ(close(L"Save"), IDocMgmtHandler::done);
    EXPECT_THAT(question, testing::Not(HasSubstr(pinName))) << "with a tab of its own, it keeps its changes";
}

TEST_F(AssemblyWithComponent, IsToldFromOthersOfItsNameWhenItCanNotBeSaved) {
    colleague("reserve");
    Tests::waitUntil([this] { return pin->isReadOnly(); });
    // A second design of the same name, in the user's own project. The name alone can't tell which
    // of the two is left out, so the project has to be added.
    Document* const twin = design(pinName);
    Document* const shelf = design("Shelf " + pinName, {pin, twin});
    pin->close();
    twin->close();
    addBody(pin, L"Head", 2);
    EXPECT_THAT(ToHString(Ku::Commands::Utils::leftOutComponents(shelf)),
                HasSubstr(pinName + " \u2013 " + project.name + "</b>"));
}

TEST_F(AssemblyWithComponent, SaysWhyTheAssemblyItselfCanNotBeSaved) {
    pin->close();
    colleague("reserve");
    Tests::waitUntil([this] { return pin->isReadOnly(); });
    addBody(pin, L"Head", 2);
    addBody(rack, L"Board", 2);
    // Now there are two causes: the component is reserved by the colleague, and the user has made
    // the assembly read-only himself. Both notices must appear, but the reservation must not be
    // blamed on the assembly.
    run("Commands.Start EnableReadOnlyCmd");
    Ku::ShortcutEvent save("Ctrl+S");
    Ku::ShortcutEventSource::get()->fireUnavailable(save);
    EXPECT_TRUE(notice(L"docutils_components"));
    EXPECT_TRUE(notice(L"docutils_readonly"));
    EXPECT_FALSE(notice(L"docutility_noreservation")) << "only the component is reserved";
    // Rendering gives its own reason for being unavailable, so the text for its page is checked as
    // well.
    const JSONNode render;
    Ku::Commands::NimboRenderUtility::fillContext(render);
    EXPECT_THAT(render["reservationRestrictions"]["cloudRenderingReservationMessage"].asHString(),
                HasSubstr("You have made it read-only for yourself. Make Savable"));
}

TEST_F(AssemblyWithComponent, IsNotTakenForDeletedAfterItsFirstUploadToASlowService) {
    auto* const store = CloudService::CloudFileStore::get();
    // Holds the upload back while the design is saved. At this point the design is unknown to the
    // service, and must not be called missing for that.
    store->stopUploadThreads();
    Document* const nut = newDesign(L"Nut");
    addBody(nut, L"Block", 1);
    run("Dashboard.SaveCmd Saved \"Nut " + pinName + '"');
    const HString id = ToHString(nut->lineageId());
    EXPECT_FALSE(DesignStates::get()->ask(id).isMissing());
    // The delay is set before the uploads start. When the design has left the queue, the service
    // hasn't yet answered about its state; in that gap the client must not conclude that the
    // design was deleted.
    ASSERT_TRUE(service.answers("slow", 2000, "collaboration").isOk());
    store->startUploadThreads();
    Tests::waitUntil([&] { return !store->isLineageQueued(id); });
    EXPECT_FALSE(DesignStates::get()->of(id).isMissing());
    ASSERT_TRUE(service.answers("good").isOk());
}

TEST_F(AssemblyWithComponent, CanNotBeMovedWhileItIsEditedInPlaceAndTheButtonSaysWhy) {
    // Waits for the toolbar to adapt and returns the tip of the first widget that is named like
    // the command. The name is the same before and during the editing, so the same button is
    // compared.
    const auto buttonSays = [] {
        settle();
        for (const QWidget* const widget : QApplication::allWidgets()) {
            if (widget->objectName() == "MoveCommand")
                return widget->toolTip().toStdString();
        }
        return HString();
    };
    selectComponent();
    EXPECT_THAT(buttonSays(), AllOf(HasSubstr("Move"), Not(HasSubstr("Edit in Place"))));
    run("Commands.Start EditInPlaceCmd");
    EXPECT_THAT(buttonSays(), HasSubstr("Finish Edit in Place first. Until then, Move is not available."));
}

TEST_F(AssemblyWithComponent, SaysWhatWaitsForTheEndOfEditInPlaceWhenItsButtonIsClicked) {
    selectComponent();
    run("Commands.Start EditInPlaceCmd");
    // Calls the click directly, as its command can't run during the editing. The click must not
    // pass in silence but lead to a notice.
    Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"CyclonSaveAsCommand")->onClicked();
    EXPECT_THAT(ToHString(notice(EIPMgr::waitingNotice).value_or(NotificationInfo()).message),
                HasSubstr("Finish Edit in Place first"));
}

TEST_F(AssemblyWithComponent, SaysWhereItsBodiesCanBeDeleted) {
    // Sends Del as a shortcut that no command took, which is what leads to the notice, and returns
    // the notice's text.
    const auto pressDelete = [] {
        Ku::ShortcutEvent event("Del");
        Ku::ShortcutEventSource::get()->fireUnavailable(event);
        return ToHString(notice(EIPMgr::waitingNotice).value_or(NotificationInfo()).message);
    };
    selectComponent();
    run("Commands.Start EditInPlaceCmd");
    EXPECT_THAT(pressDelete(), HasSubstr("Finish Edit in Place first"));
    // The path leads through the component in the rack to its first body, so the selected body
    // belongs to another design than the assembly in front.
    const ObjectPath body = ObjectPath(componentOf(rack)).child(root(pin)->bodies().at(0));
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(body)});
    EXPECT_THAT(pressDelete(), HasSubstr(pinName + "</b>. To delete it, finish Edit in Place"));
    run("Commands.Start EndEditInPlaceCmd");
    // With the end of the editing its notice must go. Pressing Del again gives other advice: open
    // the component's design, as the body can be deleted there.
    EXPECT_FALSE(notice(EIPMgr::waitingNotice));
    EXPECT_THAT(pressDelete(), HasSubstr(pinName + "</b>. To delete it, open"));
    selectComponent();
    run("Commands.Start EditInPlaceCmd");
    Ku::SelectionMgr::activeSessionSelectionSet()->set({LogicalSelection::make(body)});
    // In the trash the design can't be opened, so both earlier pieces of advice would fail. The
    // text must speak of restoring, during the editing and after it.
    colleague("trash");
    settle();
    EXPECT_THAT(pressDelete(), HasSubstr("Restore it")) << "a design in the trash can't be opened";
    run("Commands.Start EndEditInPlaceCmd");
    EXPECT_THAT(pressDelete(), HasSubstr("Restore it"));
}

TEST_F(AssemblyWithComponent, NamesWhatIsInTheTrashInRefusals) {
    colleague("trash");
    settle();
    CloudBrowser::BlockedReferences blocked;
    // Collects the designs that an assembly refers to and that can't be reached. The component is
    // listed as missing, but any() stays false because the assembly can do without it.
    ASSERT_TRUE(CloudBrowser::BlockedReferences::find(ToHString(rack->lineageId()), blocked).isOk());
    EXPECT_THAT(ToHString(blocked.missing.at(0)), HasSubstr(pinName + "</b>: It is in the trash"));
    EXPECT_FALSE(blocked.any()) << "the assembly can be shown without the component, so nothing blocks it";

    selectComponent();
    EXPECT_FALSE(isOffered(L"CreateVersionCommandFromCtxMenu"));
    // Calls the service function without the menu, where the command isn't offered. It answers
    // later, so the test waits for its notice, which must be an error.
    VersionPluginsService::createVersionAsync(lineage, "A");
    Tests::waitUntil([] { return notice(L"createVersion").has_value(); });
    EXPECT_EQ(notice(L"createVersion")->type, NotificationInfo::error);
}

TEST_F(AssemblyWithComponent, IsNoLongerInUseOnceItsInsertionIsUndone) {
    closeAll();
    newDesign(L"Bench");
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage);
    // The request to delete serves as a question: with unlessInUse it reports where the design is
    // used. The count under "here" must follow the open design through insertion, undo and redo,
    // although that design was never saved.
    const auto useOf = [this] {
        return ticket("delete_items", R"({"unlessInUse":true,"items":[{"id":")" + lineage + "\"}]}");
    };
    EXPECT_THAT(useOf(), HasSubstr(R"("here":1)"));
    run("Commands.Start UndoCommand");
    EXPECT_THAT(useOf(), Not(HasSubstr(R"("here":1)")));
    run("Commands.Start RedoCommand");
    EXPECT_THAT(useOf(), HasSubstr(R"("here":1)"));
}

TEST_F(AssemblyWithComponent, TellsOfEachNewVersionOfTheOpenDesign) {
    activate(pin);
    // Two rounds, for versions 2 and 3. Closing the notice about one version must not suppress the
    // notice about the next.
    for (int version = 2; version < 4; ++version) {
        colleague("save");
        Tests::waitUntil([] { return notice(L"designUsedByOthers").has_value(); });
        NotificationStore::get()->deleteNotification(L"designUsedByOthers");
        settle();
        // Switching designs and reconnecting make the client look at the state again. Neither may
        // bring back the notice that the user has closed.
        activate(rack);
        activate(pin);
        online(false);
        online(true);
        EXPECT_FALSE(notice(L"designUsedByOthers")) << "the user has closed this notice";
    }
}

TEST_F(AssemblyWithComponent, TellsOfItsReservationOnceWhateverItsName) {
    activate(pin);
    colleague("reserve");
    Tests::waitUntil([] { return notice(L"designUsedByOthers").has_value(); });
    // Renames the component on the service and waits until the tab has the new name, then a little
    // longer for the notice to follow.
    const auto rename = [&](const HString& name) {
        ASSERT_TRUE(service.renameItem(lineage, name).isOk());
        Tests::waitUntil([&] { return tabSays().starts_with(name); });
        settle();
    };
    // An open notice takes over the new name. Once it is closed, the next renaming must not open
    // it again, as the reservation is still the same.
    rename("Bolt");
    EXPECT_THAT(ToHString(notice(L"designUsedByOthers").value().message), HasSubstr("Bolt"));
    NotificationStore::get()->deleteNotification(L"designUsedByOthers");
    rename("Nut");
    EXPECT_FALSE(notice(L"designUsedByOthers")) << "the user has closed this notice";
}

TEST_F(AssemblyWithComponent, SaysWhichChangesItsFileLacksIfItIsReadOnlyItself) {
    pin->close();
    addBody(pin, L"Head", 2);
    // Both designs become read-only: the component through its folder, the assembly through its
    // own role. The wait covers both, since the two changes arrive separately.
    colleague("folderRole reader");
    run("Store.Colleague role \"" + ToHString(rack->documentName()) + "\" reader");
    Tests::waitUntil([this] { return rack->isReadOnly() && pin->isReadOnly(); });
    activate(rack);
    // For a moment the run counts as one with a user in front of it, since this is about a notice
    // and not about the error that a script gets. It is set back right after the save.
    Ku::ScriptedAnswers::get()->automated(false);
    run("Document.SaveAs " + (Tests::newFolder() / "rack").string());
    Ku::ScriptedAnswers::get()->automated(true);
    ASSERT_TRUE(notice(L"docutils_leftout"));
    EXPECT_THAT(ToHString(notice(L"docutils_leftout")->message), HasSubstr("will be saved without"));
}

TEST_F(AssemblyWithComponent, TellsWhyWhatIsBeingEditedInPlaceCanNotBeSaved) {
    activate(rack);
    Status status;
    // Edits the component in place inside the rack. The rack stays the shown design, so the notice
    // that the component can't be saved has to appear there.
    EIPMgr::get()->startEditInPlace(rack, ObjectPath(componentOf(rack)), status);
    colleague("reserve");
    Tests::waitUntil([] { return notice(L"designUsedByOthers").has_value(); });
    ASSERT_TRUE(notice(L"designUsedByOthers"));
    EXPECT_THAT(ToHString(notice(L"designUsedByOthers")->message), HasSubstr(pinName));
    colleague("release");
    Tests::waitUntil([] { return !notice(L"designUsedByOthers"); });
    EXPECT_FALSE(notice(L"designUsedByOthers"));
    colleague("folderRole reader");
    Tests::waitUntil([] { return notice(L"designUsedByOthers").has_value(); });
    ASSERT_TRUE(notice(L"designUsedByOthers"));
    EXPECT_THAT(ToHString(notice(L"designUsedByOthers")->message), HasSubstr("can only read it"));
    // Gives the access back and reserves the component again, so there is a reason for a notice at
    // the moment the editing ends. The end must take it away.
    colleague("folderRole editor");
    colleague("reserve");
    EIPMgr::get()->endEditInPlace(rack);
    EXPECT_FALSE(notice(L"designUsedByOthers"));

    addBody(pin, L"Head", 2);
    EXPECT_THAT(ToHString(attempt("Document.Save").message), HasSubstr(pinName))
        << "nobody reads the notices of an automated run";
    // From here on the run counts as one with a user. The save leaves out the reserved component
    // and tells so by a notice, where the automated one above failed.
    Ku::ScriptedAnswers::get()->automated(false);
    save(rack);
    ASSERT_TRUE(notice(L"docutils_leftout")) << "the assembly was saved without the change of its component";
    EXPECT_THAT(ToHString(notice(L"docutils_leftout")->message), HasSubstr(pinName));
    EXPECT_TRUE(pin->isDirty());
    auto* const steps = rack->transactionMgr();
    // Puts the next change into a transaction that can be undone. Undoing it must bring the
    // assembly back to unchanged, although its component still has changes that weren't saved.
    steps->start(L"Extend");
    addBody(rack, L"Shelf", 1);
    steps->commit();
    EXPECT_TRUE(rack->isDirty() && steps->undo());
    EXPECT_FALSE(rack->isDirty()) << "the assembly is as it was saved";
    // Asks whether the save command is available. It must not be while the one remaining change is
    // in the reserved component, and it must be again after the release.
    const auto isSaveOffered = [] {
        const auto context = Ku::CommandContext::activeContext(Ku::CommandContext::programCode);
        return Ku::CommandDefinitionMgr::get()
            ->findCommandDefinitionById(L"CyclonSaveCommand")
            ->isAvailable(context);
    };
    EXPECT_FALSE(isSaveOffered()) << "another version would be like the last one";
    colleague("release");
    settle();
    EXPECT_TRUE(isSaveOffered());
    save(rack);
    EXPECT_FALSE(pin->isDirty()) << "the assembly must be offered for saving again";
}

TEST_F(AssemblyWithComponent, TellsOfEachNewVersionOfItsComponent) {
    // Waits for the notice about a newer version and returns whether it came, so the caller can
    // stop with ASSERT at its own line.
    const auto appears = [] {
        Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
        return notice(L"outOfDate").has_value();
    };
    EXPECT_FALSE(notice(L"outOfDate"));
    pin->close();
    colleague("save");
    ASSERT_TRUE(appears());
    EXPECT_EQ(Ku::Commands::HistoryControllerUtility::getCurrentVersionState(lineage), "")
        << "the newest version can get a name although the assembly shows an older one";
    NotificationStore::get()->deleteNotification(notice(L"outOfDate")->id);
    // Reconnecting must not repeat the closed notice. The next version, however, makes a new one,
    // which only hides offline and returns online because the user hasn't closed it.
    online(false);
    online(true);
    EXPECT_FALSE(notice(L"outOfDate")) << "the user has closed this notice";
    colleague("save");
    ASSERT_TRUE(appears());
    online(false);
    EXPECT_FALSE(notice(L"outOfDate")) << "the newer version can't be downloaded";
    online(true);
    ASSERT_TRUE(appears());
    activate(rack);
    run("Test.Dialog editName \"Frame " + pinName + '"');
    click({L"SaveButton"});
    // Save As gives the open assembly another name, and the open notice has to use that name.
    run("Commands.Start CyclonSaveAsCommand");
    EXPECT_THAT(ToHString(notice(L"outOfDate")->message), HasSubstr("<b>Frame " + pinName));
    run("Commands.Start XRefsBUComputeCmd");
    Tests::waitUntil([] { return !notice(L"outOfDate"); });
    EXPECT_FALSE(notice(L"outOfDate"));
    // The design started with version 1 and the colleague saved twice, so the update must lead to
    // version 3.
    EXPECT_EQ(componentOf(rack)->targetComponent()->asset()->document()->url(),
              ToIString(Store::versionId(lineage, 3)));
}

TEST_F(AssemblyWithComponent, IsShownByAReplayIfTheUserHasClickedOnItsNotice) {
    // Another design in front, so the click on the notice has to bring up the assembly. Without
    // it, the step would leave no trace to check.
    Document* const other = design("Lever " + pinName);
    colleague("save");
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    ASSERT_TRUE(notice(L"outOfDate"));
    ASSERT_EQ(shown(), other);
    const auto script = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    // Runs what the notice's link does while the steps are recorded. The script must contain the
    // effect, since at the replay nobody clicks on the notice.
    notice(L"outOfDate")->linkAction();
    ASSERT_TRUE(TranscriptMgr::get()->endRecording().isOk());
    ASSERT_EQ(shown(), rack);

    activate(other);
    Status status;
    TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString()) << *FileUtil::readTextFile(script);
    EXPECT_EQ(shown(), rack);
}

TEST_F(AssemblyWithComponent, IsRestoredAndOpenedByAReplayIfTheUserHasDoneSoWithANotice) {
    const auto script = Tests::newFolder() / "steps.txt";
    // Brings about the same starting point for the recording and the replay: nothing open and the
    // component in the trash.
    const auto loseComponent = [this] {
        closeAll();
        colleague("trash");
    };
    loseComponent();
    EXPECT_NE(attempt("Commands.Start CyclonOpenAttachmentCommand fileUri string::" + lineage).code, 0);
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    // The failed attempt to open has left a notice. Activating it restores the design and opens
    // it, and the recording must last until the design is shown.
    NotificationStore::get()->activate(notice(L"openAttachment_MissingDesign").value().id);
    Tests::waitUntil([] { return shown() != nullptr; });
    ASSERT_TRUE(TranscriptMgr::get()->endRecording().isOk());

    // Undoes both effects of the notice. The replay can reach the end only if the script holds the
    // restoration as well as the opening.
    loseComponent();
    Status status;
    TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString()) << *FileUtil::readTextFile(script);
    ASSERT_TRUE(shown());
    EXPECT_EQ(ToHString(shown()->lineageId()), lineage);
}

TEST_F(AssemblyWithComponent, IsRestoredWithItsProjectByAReplayIfTheUserHasDoneSoWithANotice) {
    const auto script = Tests::newFolder() / "steps.txt";
    const HString archive = "Store.DeleteProject /archive \"" + ownProject().name + '"';
    run(archive);
    Tests::waitUntil([] { return notice(L"designUsedByOthers").has_value(); });
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(script).isOk());
    EXPECT_TRUE(NotificationStore::get()->activate(L"designUsedByOthers"));
    // Waits inside the recording until the project is back, so that the step is complete before
    // the script is closed.
    Tests::waitUntil([&] { return !ownProject().archived; });
    ASSERT_TRUE(TranscriptMgr::get()->endRecording().isOk());

    // Archives the project again for the replay, which has to restore it without the notice.
    run(archive);
    Status status;
    TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString()) << *FileUtil::readTextFile(script);
    EXPECT_FALSE(ownProject().archived);
}

TEST_F(AssemblyWithComponent, IsUpdatedTogetherWithItsOwnTabWhileTheUserSeesTheAssembly) {
    // Counts how often a session is activated. It is created after rack was activated, so any
    // count comes from the update itself.
    struct Shown : Ku::SessionEventSite {
        Shown() { Ku::SessionEventSource::get()->subscribe(this); }
        void sessionActivateForAsset(Ku::SessionEvent&) override { ++changes; }
        int changes = 0;
    };
    activate(rack);
    const Shown user;
    colleague("save");
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    ASSERT_TRUE(notice(L"outOfDate"));
    notice(L"outOfDate")->linkAction();
    EXPECT_FALSE(notice(L"outOfDate"));
    // The component's tab and the assembly must both have version 2 afterwards. A new document
    // takes the place of the old one in its tab, and this must happen behind the assembly without
    // bringing the tab to the front.
    const Document* const newest = componentOf(rack)->targetComponent()->asset()->document();
    EXPECT_EQ(newest->url(), ToIString(Store::versionId(lineage, 2)));
    EXPECT_TRUE(Ku::SessionMgr::documentSession(newest));
    EXPECT_EQ(user.changes, 0);
    EXPECT_EQ(shown(), rack);
    EXPECT_EQ(documents->currentDocument(), rack) << "text commands must still mean the assembly";
}

TEST_F(AssemblyWithComponent, KeepsItsTabWithoutAQuestionWhileItsNewestVersionIsNotYetAvailable) {
    activate(rack);
    colleague("save");
    settle();
    // The newest version exists but isn't ready for use. Updating must fail with this reason and
    // leave the component's tab as it is, as there is nothing yet to replace it with.
    run("Store.Processing \"" + pinName + '"');
    EXPECT_THAT(ToHString(attempt("Commands.Start XRefsBUComputeCmd").message),
                AllOf(HasSubstr(pinName), HasSubstr("not yet available")));
    run("Store.Processing /done \"" + pinName + '"');
    EXPECT_TRUE(Ku::SessionMgr::documentSession(pin));
    EXPECT_EQ(shown(), rack);
}

TEST_F(AssemblyWithComponent, IsUpdatedAlsoWhenItsTabIsClosedMeanwhile) {
    activate(rack);
    colleague("save");
    settle();
    run("Store.Answers slow 400 download");
    // The download is delayed by 400, and after 150 the timer closes the component's tab, so the
    // closing falls into the update. This needs the command to let events run while it waits.
    QTimer::singleShot(150, [this] { run("Document.Close " + std::to_string(pin->sessionWideID())); });
    run("Commands.Start XRefsBUComputeCmd");
    run("Store.Answers good");
    // The rack's session must be the one that is left: the update may not open the closed tab
    // again, but the assembly must still get version 2.
    EXPECT_EQ(Ku::SessionMgr::documentSessions().size(), 1u);
    EXPECT_EQ(shown(), rack);
    EXPECT_EQ(componentOf(rack)->targetComponent()->asset()->document()->url(),
              ToIString(Store::versionId(lineage, 2)));
}

TEST_F(AssemblyWithComponent, IsNamedAfterItsDesignOnceItIsAConfiguration) {
    // Checks the name where the client shows it: the tab, the tree of the assembly, the design's
    // own tree, the banner or a notice, and the history. The tab is awaited first, since it
    // follows with a delay.
    const auto expectName = [this](const HString& name) {
        Tests::waitUntil([&] { return tabSays().starts_with(name); });
        EXPECT_THAT(tabSays(), testing::StartsWith(name + "\n"));
        EXPECT_EQ(treeSays(componentOf(rack), Qt::DisplayRole), name + ":1");
        Ku::BrowserModel ownTree(nullptr);
        ownTree.asset(pin->activeAsset());
        EXPECT_EQ(ownTree.data(ownTree.index(0, 0), Qt::DisplayRole).toString().toStdString(), name);
        EXPECT_THAT(windowSays(), HasSubstr("there are newer changes to <b>" + name + "</b>"));
        EXPECT_THAT(ticket("get_current_history", R"({"id":")" + lineage + "\"}"),
                    HasSubstr('"' + name + '"'));
    };
    colleague("convert");
    expectName(pinName + " (Configuration 1)");
    activate(rack);
    online(false);
    EXPECT_THAT(ToHString(attempt("Commands.Start XRefsBUComputeCmd").message),
                HasSubstr(pinName + " (Configuration 1): You are working offline"));
    online(true);
    // After the conversion the folder lists a single item, the configured design, and no separate
    // one for the configuration. Renaming that item must change the name of the configuration
    // everywhere.
    const auto all = service.items(folder.id);
    ASSERT_EQ(all.size(), 1u);
    ASSERT_TRUE(service.renameItem(all[0].id, "Bolt").isOk());
    expectName("Bolt (Configuration 1)");

    auto* const assembly = query<Comp::ComponentAssetAdapter>(rack->activeAsset()->adapter());
    // Inserts the same design again, which gets instance number 2. The new instance must have the
    // current name from the start.
    EXPECT_EQ(treeSays(assembly->insert(pin, root(rack), {}), Qt::DisplayRole), "Bolt (Configuration 1):2");
    VersionPluginsService::createVersionAsync(lineage, "A");
    Tests::waitUntil([] { return notice(L"createVersion").has_value(); });
    EXPECT_EQ(notice(L"createVersion")->message, L"Bolt (Configuration 1): A");

    // Dialogs propose this name for copies.
    selectComponent();
    // The dialog is confirmed without entering a name, so the result shows what it proposes.
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    EXPECT_EQ(componentOf(rack)->targetComponent()->asset()->document()->documentName(),
              L"Bolt (Configuration 1)");
    // Renamed once more before the second dialog, so its proposal can't be the name that an
    // earlier dialog or document had.
    ASSERT_TRUE(service.renameItem(all[0].id, "Nut").isOk());
    settle();
    activate(pin);
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    EXPECT_EQ(pin->documentName(), L"Nut (Configuration 1)");
}

TEST_F(AssemblyWithComponent, IsAmongTheUsersOfTheConfiguredDesign) {
    colleague("convert");
    // The item in the folder is now the configured design. The rack refers to one of its
    // configurations, and must still be reported as a user of the design as a whole.
    const HString configured = service.items(folder.id).at(0).id, user = ToHString(rack->lineageId());
    const JSONNode details(ticket("get_item_details", R"({"id":")" + configured + "\"}"));
    EXPECT_EQ(details["usedIn"][0]["id"].asHString(), user);
    EXPECT_THAT(detailsPageOf(configured), HasSubstr(Base64::encodeURLSafeBase64(user) + "\">Rack"));
}

TEST_F(AssemblyWithComponent, CannotBeInsertedIntoTheConfiguredDesignOfItsComponent) {
    colleague("convert");
    activate(open(service.items(folder.id).at(0).id));
    // The rack shows a configuration of the open design, so inserting the rack would make the
    // design contain itself.
    const auto result = attempt("Commands.Start VeltraImportCommand DashboardImportFile string::" +
                                ToHString(rack->lineageId()));
    EXPECT_THAT(ToHString(result.message), HasSubstr("can't be inserted into it"));
}

TEST_F(AssemblyWithComponent, IsDeletedAndRestoredWithItsDesignOnceItIsAConfiguration) {
    Document* const shelf = design("Shelf " + pinName, {rack});
    colleague("convert");
    const HString configured = service.items(folder.id).at(0).id;
    // The rack uses a configuration and not this item, but it counts as a use when the configured
    // design is about to be deleted.
    EXPECT_THAT(ticket("delete_items", R"({"unlessInUse":true,"items":[{"id":")" + configured + "\"}]}"),
                HasSubstr(R"("here":1)"));
    const auto shownVersion = [this] {
        return componentOf(rack)->targetComponent()->asset()->document()->url();
    };
    // Remembers the shown version before the colleague saves a newer one. So there would be
    // something to update, and the later comparison proves that nothing was taken from the trash.
    const IString shown = shownVersion();
    colleague("save");
    // The design goes into the trash, and the state of its configuration must follow, although the
    // configuration itself wasn't trashed.
    ASSERT_TRUE(service.trashItem(configured).isOk());
    const auto isInTrash = [this] { return treeSays().find("It is in the trash") != HString::npos; };
    Tests::waitUntil(isInTrash);
    EXPECT_TRUE(isInTrash()) << treeSays();
    activate(shelf);
    EXPECT_THAT(ToHString(attempt("Commands.Start XRefsBUComputeCmd").message),
                HasSubstr(pinName + " (Configuration 1): It is in the trash."));
    EXPECT_EQ(shownVersion(), shown) << "what is in the trash can't be updated";
    EXPECT_THAT(ticket("get_item_details", R"({"id":")" + lineage + "\"}"), HasSubstr("It is in the trash"));
    const auto user = service.item(ToHString(rack->lineageId()));
    EXPECT_THAT(detailsPageOf(user->id), HasSubstr(pinName + " (Configuration 1) (in the trash)"));
    activate(rack);
    selectComponent();
    EXPECT_TRUE(isOffered(L"RestoreComponentCommand"));
    // The remedy is offered for the component, but it has to restore the design that the
    // configuration belongs to.
    run("Commands.Start RestoreComponentCommand");
    EXPECT_FALSE(service.item(configured)->trashed);
    Tests::waitUntil([&] { return !isInTrash(); });
    EXPECT_THAT(treeSays(), HasSubstr("It is a configuration"));

    // Now the assembly becomes a configuration too. When its design is trashed, it must no longer
    // count as a user of the component.
    run("Store.Colleague convert \"" + user->name + '"');
    EXPECT_FALSE(service.usedBy(lineage).empty());
    const auto users = service.itemByName(user->folderId, user->name, "v3d");
    ASSERT_TRUE(service.trashItem(users->id).isOk());
    EXPECT_TRUE(service.usedBy(lineage).empty()) << "the configurations are in the trash with their design";
}

TEST_F(AssemblyWithComponent, SaysInAllPlacesThatItsConfigurationWasDeleted) {
    // Tries to save the configuration, which must fail under its full name, and returns the reason
    // from the notice, so that it can be compared before and after the deletion.
    const auto whySaved = [this] {
        activate(pin);
        EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved").message),
                    HasSubstr(pinName + " (Configuration 1) was not saved"));
        return ToHString(notice(L"docutils_unsavable").value_or(NotificationInfo()).message);
    };
    colleague("convert");
    settle();
    EXPECT_THAT(whySaved(), HasSubstr("is a configuration, and changes with its design"));
    // Trashes the configuration itself this time, not its design. The texts must therefore speak
    // of a deleted configuration and not of the trash.
    ASSERT_TRUE(service.trashItem(lineage).isOk());
    settle();
    EXPECT_THAT(tabSays(), HasSubstr("This configuration was deleted"));
    EXPECT_THAT(windowSays(), HasSubstr("The configuration was deleted"));
    EXPECT_THAT(whySaved(), HasSubstr("The configuration was deleted"));
}

TEST_F(AssemblyWithComponent, HasTheNameOfItsConfiguredDesignAlsoWithoutACopy) {
    const HString id = ToHString(rack->lineageId());
    colleague("convert");
    closeAll();
    // Removes the local copy before the client goes offline, so neither the file nor the service
    // can supply the name. The tree must still show it in full.
    EXPECT_TRUE(CloudService::CloudFileStore::get()->removeFromCache(lineage).isOk());
    online(false);
    rack = open(id);
    ASSERT_TRUE(rack);
    EXPECT_FALSE(componentOf(rack)->targetComponent());
    EXPECT_EQ(treeSays(componentOf(rack), Qt::DisplayRole), pinName + " (Configuration 1):1");
    online(true);
}

TEST_F(AssemblyWithComponent, KeepsTheNameOfItsConfiguredDesignWhenAccessIsLost) {
    colleague("convert");
    // The client must know the new name before the access is taken away; afterwards the service no
    // longer tells it. Without this wait the test could check a name that never arrived.
    Tests::waitUntil([&] { return tabSays().starts_with(pinName + " (Configuration 1)\n"); });
    colleague("role none");
    Tests::waitUntil([&] { return treeSays().find("You are not a member") != HString::npos; });
    EXPECT_THAT(treeSays(), HasSubstr("You are not a member"));
    EXPECT_EQ(treeSays(componentOf(rack), Qt::DisplayRole), pinName + " (Configuration 1):1");
}

TEST_F(AssemblyWithComponent, HasItsNewNameInNoticesAlsoWhenItsProjectIsDeleted) {
    // Waits until the notice contains the words and then compares once more, so a failure shows
    // the text that was there instead.
    const auto tells = [](const HString& words) {
        const auto told = [] {
            return ToHString(notice(L"missingReferences").value_or(NotificationInfo()).message);
        };
        Tests::waitUntil([&] { return told().find(words) != HString::npos; });
        EXPECT_THAT(told(), HasSubstr(words));
    };
    colleague("convert");
    // Finds the configured design by its old name and renames it. The deletion of the project
    // comes after settle, so the new name is already known and must be kept.
    ASSERT_TRUE(service.renameItem(service.itemByName(folder.id, pinName, "v3d")->id, "Bolt").isOk());
    settle();
    run("Store.DeleteProject \"" + project.name + '"');
    tells("<b>Bolt (Configuration 1)</b>: Its project was deleted");
    EXPECT_EQ(treeSays(componentOf(rack), Qt::DisplayRole), "Bolt (Configuration 1):1");
    const HString assembly = ToHString(rack->displayName());
    // The assembly becomes a configuration as well, so the notice has to change the name of the
    // design that misses the component.
    run("Store.Colleague convert \"" + assembly + '"');
    tells(assembly + " (Configuration 1) shows");
}

TEST_F(AssemblyWithComponent, HasTheNameOfItsDesignsFolderWhenOtherConfigurationsAreNamedAlike) {
    const HString other = "Other " + pinName;
    Document* const twin = design(other);
    // Puts the second design into the same project but another folder. As the project is equal for
    // both, only the folder can tell them apart.
    ASSERT_TRUE(service.moveItem(ToHString(twin->lineageId()), project.rootFolderId).isOk());
    colleague("convert");
    run("Store.Colleague convert \"" + other + '"');
    // The second design gets the same name only after the conversion, because the text commands
    // find designs by name and need it to be unique until then.
    ASSERT_TRUE(
        service.renameItem(service.itemByName(project.rootFolderId, other, "v3d")->id, pinName).isOk());
    const IString name = ToIString(pinName) + L" (Configuration 1)";
    // Both configurations must have their new names in the client first; while they differ, no
    // folder would be added.
    Tests::waitUntil([&] {
        return DesignStates::get()->shownName(*pin) == name && DesignStates::get()->shownName(*twin) == name;
    });
    const HString root = service.folder(project.rootFolderId)->name;
    EXPECT_THAT(distinctNames({pin, twin}),
                testing::ElementsAre(name + L" \u2013 Small", name + L" \u2013 " + ToIString(root)));
}

TEST_F(AssemblyWithComponent, UpdatesAllOpenAssembliesThatShowAComponent) {
    Document* const shelf = design("Shelf " + pinName, {rack});
    pin->close();
    colleague("save");
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    activate(shelf);
    // Started for the shelf, while the rack is open in a tab of its own and is out of date too.
    // The notice goes away only if both have been updated.
    run("Commands.Start XRefsBUComputeCmd");
    Tests::waitUntil([] { return !notice(L"outOfDate"); });
    EXPECT_FALSE(notice(L"outOfDate")) << "neither the shelf nor the rack in it";

    colleague("save");
    Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
    EXPECT_TRUE(notice(L"outOfDate"));
    colleague("trash");
    Tests::waitUntil([] { return !notice(L"outOfDate"); });
    EXPECT_FALSE(notice(L"outOfDate")) << "what is in the trash can't be updated";
}

TEST_F(AssemblyWithComponent, IsKeptByItsUserWhenItsProjectWasDeleted) {
    // The rack and, through it, the shelf use the component, and so does the box. This leaves a
    // second user when the component is removed from the rack below.
    Document* const shelf = design("Shelf " + pinName, {rack});
    design("Box " + pinName, {pin});
    run("Store.DeleteProject \"" + project.name + '"');
    settle();
    // A save of the shelf needs a change. It must bring the notice, as the deleted project's
    // component is still shown inside.
    addBody(shelf, L"Foot", 1);
    save(shelf);
    Tests::waitUntil([] { return notice(L"deletedComponents").has_value(); });
    ASSERT_TRUE(notice(L"deletedComponents"));
    EXPECT_THAT(ToHString(notice(L"deletedComponents")->message), HasSubstr(pinName));

    addBody(pin, L"Foot", 1);
    activate(rack);
    selectComponent();
    run("Commands.Start DeleteCommand");
    Status status;
    EXPECT_TRUE(rack->save(status));
    EXPECT_FALSE(notice(L"deletedComponents")) << "only the box still shows the component";
}

TEST_F(AssemblyWithComponent, KeepsUnsavedChangesWithSaveAsAndReplaceWhenItsProjectWasDeleted) {
    pin->close();
    addBody(pin, L"Foot", 1);
    // Counted with the unsaved body, so the comparison with the copy proves that this change went
    // along.
    const std::size_t bodies = root(pin)->bodies().size();
    run("Store.DeleteProject \"" + project.name + '"');
    settle();
    selectComponent();
    EXPECT_TRUE(isOffered(L"SaveAsAndReplaceCommand"));
    run("Test.Dialog editName \"Copy " + pinName + '"');
    click({L"SaveButton"});
    run("Commands.Start SaveAsAndReplaceCommand");
    const Document* const copy = componentOf(rack)->targetComponent()->asset()->document();
    EXPECT_EQ(ToHString(copy->documentName()), "Copy " + pinName);
    EXPECT_EQ(root(copy)->bodies().size(), bodies);
    // The original must no longer be loaded. Its unsaved changes are in the copy now, and a
    // question about them would be about something already kept.
    EXPECT_TRUE(DocumentMgr::get()->documentsByLineage(ToIString(lineage)).empty())
        << "closing the assembly would ask about the changes again";
}

TEST_F(AssemblyWithComponent, IsNotMissedAfterItWasRemovedWithUnsavedChanges) {
    pin->close();
    addBody(pin, L"Foot", 1);
    selectComponent();
    // Writes recovery files twice: with the changed component in the assembly, and after its
    // removal. The later state must count for the assembly.
    run("Commands.Start AutoSaveFilesCommand");
    run("Commands.Start DeleteCommand");
    run("Commands.Start AutoSaveFilesCommand");
    colleague("trash");
    auto* const autoSave = AutoSaveController::get();
    // Closing in this mode leaves the recovery files, as if the program had been ended from
    // outside. The mode is switched off again before the recovery is tried.
    autoSave->remoteTermination(true);
    closeAll();
    autoSave->remoteTermination(false);
    CloudService::CloudFileStore::get()->removeFromCache(lineage);
    click({L"OpenButton"});
    run("AutoSave.ShowCrashRecoveryDialog");
    // The recovered assembly has no link to the component, so its absence from the cache and the
    // service must not cause a notice about something missing.
    EXPECT_FALSE(shown()->linkMgr()->hasLinks());
    const auto others = autoSave->getAllRecoverFiles();
    ASSERT_EQ(others.size(), 1u) << "the component's changes are recovered by themselves";
    EXPECT_EQ(others[0].lineageID, lineage);
    autoSave->deleteARecoveryFile(others[0].autoSavedFile);
    EXPECT_FALSE(notice(L"missingReferences"));
}

TEST_F(AssemblyWithComponent, IsRequestedFromThoseWhoCanGrantAccess) {
    // As the project's creator the user still owns it, but he can't grant access to himself. So
    // the request must go to the other administrator, with the address encoded for the link.
    colleague("role reader");
    const auto request = CloudBrowser::BlockedReferences::accessRequestTo(lineage);
    EXPECT_EQ(request.people, L"Robin Berg (robin.berg@varn.local)") << "the user still owns the project";
    EXPECT_THAT(ToHString(request.mail), testing::StartsWith("mailto:robin.berg%40varn.local?subject="));
}

TEST_F(AssemblyWithComponent, IsToldFromOthersOfItsNameByProjectOrFolder) {
    Document* const twin = design(pinName);
    Document* const fresh = newDesign(ToIString(pinName));
    const IString name = ToIString(pinName), dash = L" \u2013 ";
    const auto expectProjects = [&] {
        // The first two have the same name and lie in different projects, so each gets its project
        // added. The rack's name is unique in the list and stays as it is.
        EXPECT_THAT(distinctNames({pin, twin, rack}),
                    testing::ElementsAre(name + dash + ToIString(project.name),
                                         name + dash + ToIString(ownProject().name), rack->displayName()));
    };
    expectProjects();
    run("Store.DeleteProject \"" + project.name + '"');
    settle();
    // The project's name must still be known after its deletion, otherwise the two designs would
    // look alike again.
    expectProjects();
    // The same unsaved design twice has neither project nor folder that could make a difference,
    // so the second gets a number.
    EXPECT_THAT(distinctNames({fresh, fresh}), testing::ElementsAre(name, name + L" (2)"));
}

TEST_F(AssemblyWithComponent, IsToldFromOthersOfItsNameWhenAMilestoneIsOffered) {
    Document* const twin = design(pinName);
    Document* const shelf = design("Shelf " + pinName, {pin, twin});
    for (Document* const changed : {pin, twin})
        addBody(changed, L"Foot", 1);
    std::set<HString> offered;
    // The dialog is modal and blocks the call below. A timer with 0 fires inside the dialog's
    // event loop, where it reads the list and closes the dialog.
    QTimer::singleShot(0, [&] {
        QWidget* const dialog = QApplication::activeModalWidget();
        const auto* const list = dialog->findChild<QListWidget*>("milestoneDocuments");
        for (int i = 0; i < list->count(); ++i)
            offered.insert(list->item(i)->text().toStdString());
        dialog->close();
    });
    IString text;
    bool flag = false;
    std::map<IString, bool> milestones;
    // Text and flag are each passed for two results, because the test ignores what the dialog
    // returns and looks just at the collected list.
    Ku::LabelDescriptionDialog::getDescriptionAndMilestoneForLabel(shelf, text, text, flag, flag, milestones,
                                                                   {}, {}, false);
    const HString start = pinName + " \u2013 ";
    EXPECT_THAT(offered, testing::UnorderedElementsAre(ToHString(shelf->displayName()), start + project.name,
                                                       start + ownProject().name));
}

TEST_F(AssemblyWithComponent, IsToldFromOthersOfItsNameWhereMissingDesignsAreNamed) {
    Document* const twin = design(pinName);
    const HString twinId = ToHString(twin->lineageId());
    Document* const shelf = design("Shelf " + pinName, {pin, twin});
    const HString shelfId = ToHString(shelf->lineageId());
    activate(shelf);
    // One of the two designs named alike is trashed, the other is still shown. The notice must add
    // the project, since the name alone could mean either.
    ASSERT_TRUE(service.trashItem(twinId, true).isOk());
    Tests::waitUntil([] { return notice(L"missingReferences").has_value(); });
    const HString start = pinName + " \u2013 ";
    EXPECT_THAT(ToHString(notice(L"missingReferences")->message), HasSubstr(start + ownProject().name));

    // Opens the shelf without local copies of the two, so the names can't come from the
    // components' own documents.
    const auto openAgain = [&] {
        closeAll();
        for (const HString& component : {lineage, twinId})
            CloudService::CloudFileStore::get()->removeFromCache(component);
        ASSERT_TRUE(open(shelfId));
    };
    openAgain();
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message),
                HasSubstr(start + ownProject().name));

    colleague("trash");
    openAgain();
    CloudBrowser::BlockedReferences blocked;
    ASSERT_TRUE(CloudBrowser::BlockedReferences::find(shelfId, blocked).isOk());
    HString refusal;
    for (const IString& line : blocked.missing)
        refusal += ToHString(line);
    // Now both are in the trash, and the notice and the refusal must each name both projects.
    for (const HString& text : {refusal, ToHString(notice(L"missingReferences")->message)})
        EXPECT_THAT(text,
                    testing::AllOf(HasSubstr(start + ownProject().name), HasSubstr(start + project.name)));
}

TEST_F(AssemblyWithComponent, IsMissedInTheOneOfTwoAssembliesWithTheSameNameThatTheNoticeNames) {
    const IString name = rack->displayName();
    const HString twin = ToHString(design("Other " + pinName)->lineageId());
    ASSERT_TRUE(service.moveItem(twin, project.rootFolderId).isOk());
    // Gives another design the name of the assembly. The notice must say in which of the two the
    // component is missing, so it adds the assembly's project.
    ASSERT_TRUE(service.renameItem(twin, ToHString(name)).isOk());
    settle();
    colleague("trash");
    Tests::waitUntil([] { return notice(L"missingReferences").has_value(); });
    EXPECT_THAT(notice(L"missingReferences").value_or(NotificationInfo()).message,
                testing::StartsWith(name + L" \u2013 " + ToIString(ownProject().name) + L" shows"));
}

TEST_F(AssemblyWithComponent, IsNewerThanAnAssemblyThatTheNoticeNamesLikeItsTab) {
    pin->close();
    const IString name = rack->displayName();
    Document* const twin = design("Other " + pinName);
    const HString twinId = ToHString(twin->lineageId());
    ASSERT_TRUE(service.moveItem(twinId, project.rootFolderId).isOk());
    ASSERT_TRUE(service.renameItem(twinId, ToHString(name)).isOk());
    settle();
    colleague("save");
    const auto expectName = [](const IString& shown) {
        const IString start = L"<b>" + shown + L"</b> is out of date";
        Tests::waitUntil(
            [&] { return notice(L"outOfDate").value_or(NotificationInfo()).message.starts_with(start); });
    };
    // While both assemblies have tabs, the notice names the outdated one with its project, as the
    // tab does. After the other one is closed, the name alone is enough and the notice must
    // follow.
    expectName(name + L" \u2013 " + ToIString(ownProject().name));
    twin->close();
    expectName(name);
}

TEST_F(AssemblyWithComponent, GivesWayToItsConfiguredDesignBeforeTheUpload) {
    auto* const store = CloudService::CloudFileStore::get();
    activate(pin);
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    // Switches a body off in the second configuration, so that the two configurations differ.
    run("Configurations.Show Empty Block off");
    store->stopUploadThreads();
    // Prepared for the question that comes when the design with configurations is saved. After it
    // pin has another id, since the configured design is a new item beside the original.
    Ku::ScriptedAnswers::get()->add(L"OK");
    run("Dashboard.SaveCmd Saved");
    const HString configured = ToHString(pin->lineageId()), entry = "\"id\":\"" + lineage;
    ASSERT_NE(configured, lineage);
    // The upload is still held back, yet the lists must already show the new design in place of
    // the original. The key is part of the search, so that a mere mention of the old id doesn't
    // count.
    for (const HString& list : {listSays(), ticket("get_recent_items", "{}")})
        EXPECT_THAT(list, testing::AllOf(HasSubstr(configured), Not(HasSubstr(entry))));

    // The rack still contains the standard design, so that can be opened. Its changes would be lost.
    pin = open(lineage);
    EXPECT_THAT(windowSays(), HasSubstr("You have converted it"));
    EXPECT_THAT(treeSays(), HasSubstr("You have converted it"));
    addBody(pin, L"Rod", 2);
    // Saving the original again must fail and add nothing to the queue, where just the upload of
    // the configured design waits.
    EXPECT_EQ(attempt("Dashboard.SaveCmd Saved").code, 1);
    EXPECT_EQ(store->numQueuedFiles(), 1);

    // Cancelling that upload takes back the conversion. The original must be listed again, and the
    // save that failed before must succeed.
    EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(store->getAllQueuedFiles().at(0).id)));
    settle();
    EXPECT_THAT(listSays(), HasSubstr(entry));
    EXPECT_EQ(attempt("Dashboard.SaveCmd Saved").code, 0);
    store->startUploadThreads();
    waitForUploads();
}

TEST_F(AssemblyWithComponent, IsListedAsAConfiguredDesignBeforeItsUpload) {
    activate(newDesign(L"Set"));
    addBody(shown(), L"Block", 1);
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    run("Configurations.Show Empty Block off");
    CloudService::CloudFileStore::get()->stopUploadThreads();
    run("Dashboard.SaveCmd Saved \"Set " + pinName + '"');
    // Taken while the uploads stand still, since the queue is the one source for this entry. The
    // uploads are started again before the checks, so that a failing check can't leave them
    // stopped.
    const auto waiting =
        CloudBrowser::arrivingItems(CloudService::CloudFileStore::get()->getAllQueuedFiles());
    CloudService::CloudFileStore::get()->startUploadThreads();
    ASSERT_EQ(waiting.size(), 1u);
    EXPECT_EQ(waiting[0].subType, "ConfiguredDesign");
    waitForUploads();
}

TEST_F(AssemblyWithComponent, KeepsItsChangesWhenItIsInsideAnotherComponentOfItsClosedProject) {
    // The nut stays in the user's own project, while the shelf around it goes into the project
    // that is closed. So changes to the nut and to the component are treated differently below.
    Document* const nut = design("Nut " + pinName);
    Document* const shelf = design("Shelf " + pinName, {pin, nut});
    Document* const outer = design("Outer " + pinName, {shelf});
    EXPECT_TRUE(service.moveItem(ToHString(shelf->lineageId()), folder.id).isOk());
    for (Document* const closed : {rack, shelf, pin, nut})
        closed->close();
    colleague("role none");
    settle();
    // Replaces the first component of the given assembly. Name and folder are passed as inputs of
    // the command, so no dialog needs to be answered, and the result goes to the user's own
    // project.
    const auto replace = [this](Document* assembly, const HString& name) {
        activate(assembly);
        run("Selections.Set " + ObjectPath(componentOf(assembly)).toString());
        return attempt("Commands.Start SaveAsAndReplaceCommand CyclonItemName string::" + name +
                       " CyclonParentFolder string::" + home);
    };
    // The nut can still be saved in its own project, so its change is no reason to allow a copy of
    // the closed shelf.
    addBody(nut, L"Thread", 1);
    EXPECT_THAT(ToHString(replace(outer, "Mine").message), HasSubstr("not a member"))
        << "these changes can be saved where they are";
    addBody(pin, L"Foot", 1);
    Ku::ScriptedAnswers::get()->automated(false);  // a script mustn't leave out changes
    // The component's change can't be saved where it is, and the component lies inside the closed
    // shelf. So the shelf has to be replaced first, and then the component within that copy.
    EXPECT_EQ(replace(outer, "Mine").code, 0);
    waitForUploads();
    Document* const copy = open(ToHString(componentOf(outer)->linkInfo()->lineageId()));
    EXPECT_EQ(replace(copy, "Foot").code, 0);
    const Document* const changed = componentOf(copy)->linkInfo()->toDocument();
    EXPECT_EQ(changed->documentName(), L"Foot");
    // The new body is the last one in the copy, so the unsaved change has survived both
    // replacements.
    EXPECT_EQ(root(changed)->bodies().back()->name(), L"Foot");
}
