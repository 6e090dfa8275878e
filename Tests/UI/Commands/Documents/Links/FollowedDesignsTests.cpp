/*
 * Builds a net of designs and drawings that depend on two source boxes, then changes, renames,
 * copies or deletes the sources and checks what each dependent shows. The fixture's constructor
 * runs anew for each test and saves all the followers at height 1, and the tests work through that
 * shared list or replace it with followers of their own. Sources change either in the window,
 * where uploads can be delayed or fail, or directly in the service. The checks then compare the
 * measured height with the out-of-date report, the notices and the result of an update command.
 */
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Projects/Upload/Uploads.h"

using namespace Ks;
using testing::HasSubstr;

namespace {

/// Crosses all kinds of links, also two in a chain, with changes of their source and with what users do then.
/// A design may show an older state only if it says so.
class FollowedDesigns : public Tests::Uploads {
protected:
    // The order matters, since follow() uses the value as an index into its list of name parts.
    enum Link { component, drawing, derived };
    struct Follower {
        // The lineage begins as the id of the source and moves on with each link, so that it ends
        // as the id of the last document in the chain.
        HString name, lineage;
        /// From the source to the follower.
        std::vector<Link> links;

        /// Whether another design has taken geometry in between, and has to be updated first.
        bool isUpdatedBetween() const { return std::ranges::find(links, derived) < links.end() - 1; }
        /// Whether the name of the source stands in its tree.
        bool showsSourceName() const {
            // A component link keeps passing the name on, while a drawing or derived link after
            // the first one hides it. So {derived, component} shows the source, but {component,
            // derived} shows just the design in the middle.
            return links.front() != drawing &&
                   std::count(links.begin() + 1, links.end(), component) == std::ssize(links) - 1;
        }
        /// Whether it shows the user's work on the source even if that isn't in the project.
        bool isLive() const {
            // Followers of the configuration are left out even if components alone lead to it.
            // With work that was not uploaded, expectHeight() lets them stay older.
            return name.starts_with("design") && std::ranges::count(links, component) == std::ssize(links);
        }
    };

    /// The sources are a design and a configuration. Both are a box, in which each change has its own height.
    FollowedDesigns() {
        save(box(L"Pin"), "Pin");
        Document* const kit = box(L"Kit");
        activate(kit);
        run("Configurations.Add Full");
        run("Configurations.Add Empty");
        // Hides the box in the second configuration, so that the two rows differ and a link to the
        // wrong one would lack the box.
        run("Configurations.Show Empty Box off");
        save(kit, "Kit");
        // Single links have to come first. follow() finds them by name and uses them as the middle
        // of the longer chains, so nine chains with two sources give 18 followers and no further
        // documents in between.
        const std::vector<std::vector<Link>> chains{{component},
                                                    {drawing},
                                                    {derived},
                                                    {component, component},
                                                    {component, drawing},
                                                    {component, derived},
                                                    {derived, component},
                                                    {derived, drawing},
                                                    {derived, derived}};
        const HString pin = item("Pin", home).id, row = rowOfKit();
        for (const auto& links : chains) {
            for (const HString& source : {pin, row}) {
                Follower follower{
                    .name = source == pin ? "design" : "row", .lineage = source, .links = links};
                for (const Link link : links)
                    follow(follower, link);
                followers_.push_back(follower);
            }
        }
        closeAll();
    }

    // Returns the id of the configuration that shows the box, or an empty id if the table has no
    // such row.
    HString rowOfKit() const {
        for (const auto& [key, row] : Store::configurationsOf(item("Kit", home).id)) {
            if (row.name == "Full")
                return row.id;
        }
        return {};
    }

    /// Adds a design with a link to the last one of the chain.
    void follow(Follower& follower, Link link) {
        // The name grows before the search, so a known prefix is reused and not saved twice. For
        // {component, drawing}, "design in component" is found and lends its id, then "design in
        // component in drawing" is new and gets made.
        const HString last = follower.lineage;
        follower.name += std::array{" in component", " in drawing", " in derived"}[std::size_t(link)];
        const auto known = std::ranges::find(followers_, follower.name, &Follower::name);
        if (known != followers_.end()) {
            follower.lineage = known->lineage;
            return;
        }
        // A drawing is started from a version id, while the other two links take the lineage or
        // row id as it is and need a new design to go into.
        if (link == drawing) {
            run("Commands.Start NewDrawingFromDesignCommand versionUrn string::" +
                service.item(last)->tipVersionId());
        } else {
            newDesign(L"Follower");
            run((link == derived ? "Document.Derive "
                                 : "Commands.Start VeltraImportCommand DashboardImportFile string::") +
                last);
        }
        follower.lineage = save(shown(), follower.name);
    }

    Document* box(const wchar_t* name) {
        Document* const made = newDesign(name);
        addBody(made, L"Box", 1);
        return made;
    }
    // Keeps the base at 4 by 2 and replaces the whole mesh, so height is the one measure that
    // differs between states. heightIn() relies on the 4.
    static void changeHeight(const Document* design, double height) {
        root(design)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, height}));
    }
    /// Changes both sources in the window and saves them.
    void change(const std::function<void(Document*)>& work) {
        for (const char* const name : {"Pin", "Kit"}) {
            Document* const source = open(item(name, home).id);
            work(source);
            // The save command works on the active document, so the source is brought to the front
            // after the work on it.
            activate(source);
            run("Dashboard.SaveCmd Saved");
        }
        closeAll();
    }
    /// A colleague changes the sources in this folder.
    void changeElsewhere(double height, const HString& folderId) {
        // Writes a new version straight to the service without opening the source in the window.
        // Sources are found by their names, so a renamed one is passed over. A failed assertion
        // leaves just this function, and the calling test goes on.
        run("Store.Colleague unlock Pin");
        for (const Store::Item& source : service.items(folderId)) {
            if (source.name != "Pin" && source.name != "Kit")
                continue;
            Status status;
            const auto copy = DesignFile::read(ToIString(service.content(source.tipVersionId())), status);
            changeHeight(copy.get(), height);
            Store::NewVersion version{.itemId = source.id, .subType = source.subType};
            version.properties = service.version(source.tipVersionId())->properties;
            version.file = Tests::newFolder() / "Changed.v3d";
            ASSERT_TRUE(DesignFile::write(*copy, ToIString(version.file), status));
            // Acts as another user until the end of this pass of the loop, so that the new version
            // isn't taken for the user's own.
            const LocalServiceActor colleague("robin");
            Store::Version created;
            Store::DesignVersion changed(version);
            ASSERT_TRUE(changed.prepare().isOk());
            ASSERT_TRUE(changed.store(source.folderId, created).isOk());
        }
    }

    // A drawing has no body to measure, so its height comes from the proportions of the front view
    // times the box's width of 4: a result of 2 means height 8.
    static double heightIn(const Document* follower) {
        return follower->findAsset(drawingAssetType) ? 4 * frontShape(follower)
                                                     : root(follower)->bounds().size().z;
    }
    /// The names of the components in the tree, or of the designs that a drawing shows.
    static HString namesIn(const Document* follower) {
        // Each name stands between semicolons, so that a search matches whole names: ";Peg;" isn't
        // found in ";NewPeg;".
        HString names = ";";
        for (const auto& [name, link] : follower->linkMgr()->allLinkInfos())
            names += ToHString(DesignStates::get()->shownName(*link)) + ";";
        const std::function<void(const Comp::Component*)> add = [&](const Comp::Component* component) {
            for (const auto* const instance : component->instances()) {
                const IString name = LinkUsers::shownName(*instance);
                // Cuts off the instance number after the last colon, as in "Pin:1". Without a
                // colon, rfind gives npos and the whole name stays.
                names += ToHString(name.substr(0, name.rfind(L':'))) + ";";
                if (instance->targetComponent())
                    add(instance->targetComponent());
            }
        };
        add(root(follower));
        return names;
    }
    // Asks about the active document. Any other reply than the up-to-date one counts as older.
    static bool saysItIsOlder() {
        return !HString(run("Document.DumpOODReferences")).starts_with("The active document is up-to-date");
    }
    static bool hasNotice() {
        Application::get()->runPending();  // notices follow changes a moment later
        const auto notices = NotificationStore::get()->getNotifications();
        return std::ranges::any_of(notices,
                                   [](const auto& each) { return each.id.starts_with(L"outOfDate"); });
    }

    /// What a follower has to show after an update.
    enum Expected {
        /// The newest state, unless a design in between has to be updated first.
        newest,
        /// The newest state only if components alone lead to it, since it isn't in its project.
        onlyHere
    };
    // Checks every follower as it is opened and again after an update. None is saved here, so a
    // later call begins with the same stored followers.
    void expectHeight(double height, Expected expected = newest) {
        for (const Follower& follower : followers_) {
            SCOPED_TRACE(follower.name);
            Document* const opened = open(follower.lineage);
            ASSERT_TRUE(opened);
            // Measures anew at each call, so the same check serves before and after the update.
            // The tolerance of 0.1 is far below the steps between the heights used.
            const auto isShown = [&] { return std::abs(heightIn(opened) - height) < 0.1; };
            EXPECT_TRUE(isShown() || saysItIsOlder()) << "when it is opened, it shows " << heightIn(opened);
            EXPECT_TRUE(isShown() || hasNotice() || expected == onlyHere);
            // The command may fail, but its result has to be honest: success if and only if the
            // expected height is then shown.
            const bool isUpdated = attempt("Commands.Start XRefsBUComputeCmd").code == 0;
            EXPECT_EQ(isUpdated, isShown()) << "after the update, it shows " << heightIn(opened);
            // Names the followers that may still be older. With height 12 in the sources,
            // {derived, component} may stay behind until its middle design is updated, but
            // {component, derived} has to show 12.
            EXPECT_TRUE(isShown() ||
                        (expected == onlyHere ? !follower.isLive() : follower.isUpdatedBetween()));
            EXPECT_EQ(saysItIsOlder(), !isShown());
            EXPECT_TRUE(hasNotice() == !isShown() || expected == onlyHere);
            closeAll();
        }
    }

    /// Opens a drawing or derived design that shows an older state, and updates it.
    void expectUpdate(const HString& lineage, double before, double after) {
        Document* const opened = open(lineage);
        ASSERT_TRUE(opened);
        EXPECT_NEAR(heightIn(opened), before, 0.1);
        EXPECT_TRUE(saysItIsOlder() && hasNotice());
        run("Commands.Start XRefsBUComputeCmd");
        EXPECT_NEAR(heightIn(opened), after, 0.1);
        EXPECT_FALSE(saysItIsOlder() || hasNotice());
        closeAll();
    }

    // Uses EXPECT because an ASSERT needs a function that returns void.
    HString makeFolder(const HString& name) {
        Store::Folder made;
        EXPECT_TRUE(service.createFolder(inbox.id, name, made).isOk());
        return made.id;
    }
    /// Checks that the copies in a folder follow the sources there, and not the original ones.
    void expectApart(const HString& folderId) {
        // Turns the list to the copies, which bear the same names as the originals. From here on,
        // followers_ no longer leads to the documents in the home folder.
        for (Follower& follower : followers_)
            follower.lineage = item(follower.name, folderId).id;
        // The two places get different heights, so a copy that still follows the original would
        // show 20 instead of 12.
        changeElsewhere(20, home);
        changeElsewhere(12, folderId);
        expectHeight(12);
    }

    // Filled by the constructor in the order of the chains. Tests may replace it to check fewer or
    // other followers.
    std::vector<Follower> followers_;
};

TEST_F(FollowedDesigns, ShowTheNewestStateOrSayThatTheyAreOlder) {
    const auto heighten = [](double height) {
        // Captures the height by value, as the parameter is gone when the returned function runs.
        return [height](Document* source) { changeHeight(source, height); };
    };
    expectHeight(1);
    change(heighten(8));
    waitForUploads();
    expectHeight(8);
    changeElsewhere(12, home);
    expectHeight(12);
    // There is no wait for the upload after this change, so the followers are checked while it may
    // still be under way.
    run("Store.Answers slow 1000 upload");
    change(heighten(16));
    expectHeight(16);
    run("Store.Answers 503 0 upload");
    change(heighten(20));
    // The jobs are cancelled before the service answers again, which keeps height 20 out of the
    // project. Only component chains from the design have to show it then.
    run("Store.Job cancel Pin.v3d");
    run("Store.Job cancel Kit.v3d");
    run("Store.Answers good");
    expectHeight(20, onlyHere);
}

TEST_F(FollowedDesigns, ShowTheNewestVersionAsItIsOpenFromTheHistory) {
    changeElsewhere(8, home);
    const HString target = makeFolder("Copies");
    auto* const browser = CloudBrowser::Browser::get();
    const IString place = browser->getCachedFolderById(target)->mergedProjectJson().toIString();
    for (const Follower& assembly : followers_) {
        // Leaves the chains made of components alone, {component} and {component, component}, for
        // both sources.
        if (std::ranges::count(assembly.links, component) < std::ssize(assembly.links))
            continue;
        // The first entry spells out std::pair so that the type of the list can be deduced. The
        // null command stands for deriving by the name of the open tab.
        for (const auto& [name, line] : {std::pair("Drawing", "KuCommands.NewDrawingFromDesignCmd"),
                                         {"Automated drawing", "KuCommands.AutomatedDrawingCmd"},
                                         {"Derived design", "Document.Derive /new"},
                                         {"Design derived by name", nullptr}}) {
            const HString whole = name + (" of " + assembly.name);
            SCOPED_TRACE(whole);
            // Opens the version and not the lineage, so the assembly shows height 1 as it was
            // saved, although its source is already at 8.
            const Document* const tab = open(service.item(assembly.lineage)->tipVersionId());
            EXPECT_NEAR(heightIn(tab), 1, 0.1);
            if (!line)
                newDesign(L"Holder");
            run(line ? line : "Document.Derive \"" + ToHString(tab->displayName()) + '"');
            const HString made = save(shown(), whole);
            closeAll();
            // Copies the new document without its source, so the copy in the other folder still
            // has to follow the source at home and reach 8.
            ASSERT_TRUE(browser->doCopyMove(false, "[{\"id\": \"" + made + "\"}]", place).isOk());
            expectUpdate(item(whole, target).id, 1, 8);
            expectUpdate(made, 1, 8);
        }
    }
}

TEST_F(FollowedDesigns, ShowTheNewNameOfTheirSource) {
    const auto expectNames = [&](const HString& pin, const HString& kit, bool isOnlyRenamed) {
        for (const Follower& follower : followers_) {
            SCOPED_TRACE(follower.name);
            const Document* const opened = open(follower.lineage);
            const HString shown = ";" + (follower.name.starts_with("design") ? pin : kit + " (Full)") + ";";
            // The first pass checks the follower as it was opened, the second one after an update,
            // which must not bring the old name back.
            for (int i = 0; i < 2; ++i) {
                if (follower.showsSourceName())
                    EXPECT_THAT(namesIn(opened), HasSubstr(shown));
                // A new name alone is no new state: it must neither make the follower older nor
                // leave it with changes to save.
                EXPECT_FALSE(isOnlyRenamed && (saysItIsOlder() || opened->isDirty()));
                const bool isUpdated = attempt("Commands.Start XRefsBUComputeCmd").code == 0;
                EXPECT_EQ(isUpdated, !saysItIsOlder());
            }
            closeAll();
        }
    };
    run("Store.Colleague rename Pin Peg");
    run("Store.Colleague rename Kit Set");
    expectNames("Peg", "Set", true);

    // The saved heights wait while the sources are renamed, so their uploads arrive after the new
    // names. The names "NewPeg" and "NewSet" have to outlast that.
    run("Store.Answers 503 0 upload");
    for (const HString name : {"Peg", "Set"}) {
        Document* const source = open(item(name, home).id);
        changeHeight(source, 8);
        run("Dashboard.SaveCmd Saved");
        run("Store.Colleague rename " + name + " New" + name);
    }
    closeAll();
    run("Store.Answers good");
    waitForUploads();
    expectNames("NewPeg", "NewSet", false);

    Document* const named = open(item("design in derived", home).id);
    // A name that the user gave the component in the follower has to survive the update, even
    // though the source has another one.
    RenameRequest::rename(root(named)->instances().at(0)->targetComponent(), L"Mine");
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_THAT(namesIn(named), HasSubstr(";Mine;"));
}

TEST_F(FollowedDesigns, FollowWhatWasCopiedWithThemIntoAFolder) {
    changeElsewhere(8, home);
    const HString target = makeFolder("Copies");
    const JSONNode all("[]");
    // Takes sources and followers in one request, so that each copied link can find its copied
    // source.
    for (const Store::Item& each : service.items(home))
        all.push_back(JSONNode("{\"id\": \"" + each.id + "\"}"));
    auto* const browser = CloudBrowser::Browser::get();
    const IString place = browser->getCachedFolderById(target)->mergedProjectJson().toIString();
    ASSERT_TRUE(browser->doCopyMove(false, all.stringify(), place).isOk());
    expectApart(target);
}

TEST_F(FollowedDesigns, FollowWhatCameWithThemInAnArchive) {
    // A list of its own is needed, since the second loop replaces followers_. It holds the six
    // chains of two links that begin at the configuration.
    std::vector<Follower> exported;
    for (const Follower& follower : followers_) {
        if (follower.name.starts_with("design") || follower.links.size() < 2)
            continue;
        activate(open(follower.lineage));
        run("KuCommands.SaveDocumentCopyAsCmd \"" + (local / (follower.name + ".v3z")).string() + '"');
        exported.push_back(follower);
    }
    closeAll();
    for (const Follower& follower : exported) {
        // Each archive gets its own folder, so that sources of the same name from different
        // archives don't meet.
        const HString target = makeFolder(follower.name);
        upload({local / (follower.name + ".v3z")}, {{"folder", target}});
        followers_ = {follower};
        expectApart(target);
    }
}

TEST_F(FollowedDesigns, FollowADesignThatIsSavedUnderANewName) {
    const Document* const kit = open(item("Kit", home).id);
    // The answers for the dialog are set up before the command that opens it.
    Ku::DialogScript::get()->add(L"editName", L"Set");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    waitForUploads();
    // The copy of the drawing is made apart from the uploads and has to be finished before it is
    // looked up. The original stays open until then because its path is asked for.
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(kit->path()); });
    closeAll();
    followers_ = {
        {.name = "row in drawing", .lineage = item("Set row in drawing", home).id, .links = {drawing}}};
    // This changes the original, which is still called "Kit". The copied drawing follows "Set" and
    // has to stay at 1.
    changeElsewhere(20, home);
    expectHeight(1);
    // Swaps the names, since changeElsewhere() finds sources by name: the next change then reaches
    // the copy. The original goes first to free its name.
    ASSERT_TRUE(service.renameItem(item("Kit", home).id, "Original").isOk());
    ASSERT_TRUE(service.renameItem(item("Set", home).id, "Kit").isOk());
    changeElsewhere(12, home);
    expectHeight(12);
}

TEST_F(FollowedDesigns, ShowWhatWasSavedInTheirEarlierVersions) {
    change([](Document* source) { changeHeight(source, 8); });
    waitForUploads();
    for (const Follower& follower : followers_) {
        SCOPED_TRACE(follower.name);
        Document* const updated = open(follower.lineage);
        run("Commands.Start XRefsBUComputeCmd");
        // Marks the follower as changed even if the update had nothing to do, so that there is
        // something to save as a later version.
        updated->markChange();
        save(updated);
        closeAll();
        // The first version was saved when the source had height 1, and has to show that even
        // though source and follower have moved on.
        const Document* const first = open(Store::versionId(follower.lineage, 1));
        ASSERT_TRUE(first);
        EXPECT_NEAR(heightIn(first), 1, 0.1);
        closeAll();
    }

    Document* const kit = open(item("Kit", home).id);
    const auto* const table = ConfigurationTable::of(kit);
    // Deletes the row that half of the followers link to. They must still open and say that they
    // are older, while those of the design just have to open.
    table->asset()->remove(table->row(L"Full"));
    save(kit);
    closeAll();
    for (const Follower& follower : followers_) {
        SCOPED_TRACE(follower.name);
        ASSERT_TRUE(open(follower.lineage));
        if (follower.name.starts_with("row"))
            EXPECT_TRUE(saysItIsOlder()) << "its configuration was deleted";
        closeAll();
    }
}

}  // namespace
