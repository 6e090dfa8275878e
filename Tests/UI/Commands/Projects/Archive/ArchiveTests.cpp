/*
 * Takes designs through an archive and back: exports them to a .v3z file, uploads or opens that
 * file, and compares the result with what was there before. Two plain tests check how the
 * archive's description is read and sorted. The others build small assemblies in a local store and
 * count bodies, versions and references after the import, since a wrong version of a component
 * shows in these numbers. Tests on refused archives and failed exports also check that nothing is
 * left behind.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Tests/UI/Commands/Projects/Upload/Uploads.h"
#include "UI/Client/Dialogs/FileDialog.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QPushButton>

using namespace Ks;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

TEST(V3zNodeSorter, ListsEachDesignOnceAfterWhatItNeeds) {
    // Builds a map in which element i of the list holds the ids that node i + 1 refers to. Node 1
    // is the root. The nodes are version 2 of separate designs, except that olderVersionOf2 can
    // turn one of them into version 1 of the design of node 2.
    const auto order = [](const std::vector<std::vector<int>>& references, int olderVersionOf2 = 0) {
        V3zNodeMap map{.rootId = 1};
        for (int id = 1; id <= int(references.size()); ++id) {
            V3zNode& node = map.nodes[id] = {.id = id, .lineage = std::to_string(id), .version = 2};
            if (id == olderVersionOf2)
                node.lineage = "2", node.version = 1;
            for (const int target : references[std::size_t(id - 1)])
                node.relationships.insert({target, {}});
        }
        return V3zNodeSorter::sort(map);
    };
    // Node 3 needs 2, and the root needs both, which gives 2, 3, 1. Node 4 refers to the root, but
    // nothing that the root needs leads to 4, so it is left out.
    EXPECT_THAT(order({{2, 3}, {}, {2}, {1}}), ElementsAre(2, 3, 1));
    // Node 1 refers to itself, 3 refers back to 1 and 2, and 9 does not exist. Sorting must still
    // end and list each node once: 1 leads to 2, and 2 leads to 3, so 3 comes first.
    EXPECT_THAT(order({{2, 1}, {3}, {1, 2, 9}}), ElementsAre(3, 2, 1));
    // Node 3 is the older version of node 2, so it comes before 2 although no reference asks for
    // that. An import can then store the versions in their order.
    EXPECT_THAT(order({{2, 3, 4}, {}, {}, {2}}, 3), ElementsAre(3, 2, 4, 1));
}

TEST(V3zNodeMap, LeavesOutProductDataAndTheReferencesToIt) {
    V3zNodeMap map;
    EXPECT_TRUE(
        map.read(JSONNode(R"({"designDescription": {"designGraphs": [{"rootIds": [1], "designObjects": [
        {"id": 1, "about": "a", "lineage": "l", "displayName": "Cart.v3d", "downloadAs": "Cart.v3d",
         "references": [{"type": "XREF", "relationships": [{"id": 2, "metadata": {"korvaneRole": "x"}}]}]},
        {"id": 2, "about": "b", "lineage": "m", "displayName": "Data.v3d", "downloadAs": "Data.v3d",
         "metadata": {"pim": true}}]}]}})")));
    // Object 2 is marked as product data, so only object 1 remains. Its reference to 2 must go as
    // well, or it would lead to a node that the map does not have.
    EXPECT_EQ(map.nodes.size(), 1u);
    EXPECT_TRUE(map.root().relationships.empty());
}

// Adds to the upload fixture what the round trip needs: an export to one fixed path, a design with
// a table of configurations, and ways to read what a design shows and links to.
class Archives : public Tests::Uploads {
protected:
    Path exported(Document* document) {
        // The export command takes no document, so the right one has to be active first.
        activate(document);
        run("KuCommands.SaveDocumentCopyAsCmd " + archive.string());
        return archive;
    }
    // Saves a design with the rows Tall and Flat. Tall shows Block and Tower, while Flat hides
    // Tower. The tests can thus tell the rows apart by their number of visible bodies, 2 and 1.
    Document* configured(const HString& name) {
        Document* const made = newDesign(ToIString(name));
        addBody(made, L"Block", 1);
        addBody(made, L"Tower", 8);
        run("Configurations.Add Tall");
        run("Configurations.Add Flat");
        run("Configurations.Show Flat Tower off");
        save(made, name);
        return made;
    }
    // Rows are stored as items of their own, in a folder whose id follows from the design's
    // lineage. They are opened from there by the name of the row.
    Document* member(const Document* design, const HString& row) const {
        return open(item(row, Store::configurationFolderId(ToHString(design->lineageId()))).id);
    }
    /// Returns the names of the bodies that a design shows.
    static HString shownIn(const Document* design) {
        HString names;
        // Adds a space after each name, also after the last, so expected texts must end with a
        // space.
        for (const PlacedBody& body : visibleBodies(design->activeAsset()))
            names += ToHString(body.name) + " ";
        return names;
    }
    // Returns the bytes of the PNG file, so two pictures are equal only if they match byte for
    // byte.
    static HString pictureOf(Document* document) {
        const TemporaryFile picture("png");
        EXPECT_TRUE(document->activeAsset()->adapter()->saveThumbnail(ToIString(picture.path()), false));
        return FileUtil::readTextFile(picture.path()).value_or("");
    }
    /// Follows all links, in the files and in the service, and returns the number of items. Fails if a link
    /// leads out of the project.
    std::size_t expectAllInside(const HString& version, const HString& projectId) {
        // A version is put on the open list only when it is new in this set. That ends the walk
        // when designs refer to each other in a circle.
        std::set<HString> seen{version};
        for (std::vector<HString> open{version}; !open.empty();) {
            const HString from = open.back();
            open.pop_back();
            const auto links = LinkMgr::readLinksFromDisk(ToIString(service.content(from)));
            // The file and the service keep the references separately, and the import has to write
            // both alike.
            EXPECT_EQ(links.size(), service.references(from).size());
            for (const auto& link : links) {
                const Store::Item target = service.item(ToHString(link->lineageId())).value_or(Store::Item());
                EXPECT_EQ(target.projectId, projectId) << ToHString(link->name());
                // An imported link must name its target by lineage alone. A name or path from the
                // place of the export would lead back to the old files.
                EXPECT_EQ(link->name(), link->lineageId());
                EXPECT_EQ(link->toPath(), L"");
                // A link without a version means the newest one. It is turned into that version's
                // id here, so that a version reached by both kinds of link is visited once.
                const HString to =
                    link->versionUrn().empty() ? target.tipVersionId() : ToHString(link->versionUrn());
                if (seen.insert(to).second)
                    open.push_back(to);
            }
        }
        return seen.size();
    }

    const Path archive = local / "Whole.v3z";
};

/// Runs with imports by the service and with imports by the program.
class ArchiveImports : public Archives, public testing::WithParamInterface<bool> {
protected:
    // GoogleTest runs the constructor before SetUp, so both flags are set before the fixture
    // prepares anything.
    ArchiveImports() {
        Utility::Pim::isResilientSaveEnabled.set(GetParam());
        Utility::isConfigurationsExportConfigurableAssemblyEnabled.set(GetParam());
    }
};
// Bool() gives false and true, so each TEST_P below runs twice.
INSTANTIATE_TEST_SUITE_P(OnServer, ArchiveImports, testing::Bool());

TEST_P(ArchiveImports, ADrawingOfAnAssemblyComesBackWholeInAnotherHub) {
    Document* const bolt = design("Bolt");
    // Wheel uses the row Tall and not the design Hub itself, so the export has to find the design
    // behind the row and bring its table along.
    Document* const wheel = design("Wheel", {bolt, member(configured("Hub"), "Tall")});
    Document* const cart = design("Cart", {design("Axle", {wheel}), bolt});
    Document* const sheet = drawingOf(cart, "Sheet");
    // Taken before the export, as the measure for the imported copies.
    const HString drawn = pictureOf(sheet), modelled = pictureOf(cart);
    exported(sheet);
    closeAll();

    Store::Hub hub;
    Store::Project project;
    ASSERT_TRUE(service.createHub("Other Team", "business", hub).isOk());
    ASSERT_TRUE(service.createProject(hub.id, "Far Away", project).isOk());
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(hub.id));
    // Points the inbox to the new project, where the upload and the lookups below then work.
    inbox.id = project.rootFolderId;
    upload({archive});
    ASSERT_THAT(names(inbox.id), ElementsAre("Axle", "Bolt", "Cart", "Hub", "Sheet", "Wheel"));
    EXPECT_EQ(Store::configurationsOf(item("Hub", inbox.id).id).size(), 2u);
    // The walk reaches Sheet, Cart, Axle, Wheel, Bolt and the row Tall. Hub is in the folder but
    // no link leads to it directly, so the number is 6 and not 7.
    EXPECT_EQ(expectAllInside(item("Sheet", inbox.id).tipVersionId(), project.id), 6u);
    EXPECT_FALSE(service.thumbnail(item("Cart", inbox.id).tipVersionId()).empty());

    Document* const newSheet = open(item("Sheet", inbox.id).id);
    ASSERT_TRUE(newSheet);
    EXPECT_TRUE(pictureOf(newSheet) == drawn);
    EXPECT_TRUE(LinkedDesigns::outOfDateLinks(*newSheet, true).empty());
    // The new name tells the imported copy from the Wheel in the first project, since the next
    // command finds its design by name.
    ASSERT_TRUE(service.renameItem(item("Wheel", inbox.id).id, "Disc").isOk());
    run("Store.Colleague save Disc");
    // Wheel is below Axle and Cart, so the drawing has to notice a change that is three links
    // away.
    EXPECT_EQ(LinkedDesigns::outOfDateLinks(*newSheet).size(), 1u);
    // The copy remembers from which version of the original it was made.
    EXPECT_THAT(newSheet->getCustomFlag("OldVersionUris"), HasSubstr(item("Sheet", home).tipVersionId()));
    EXPECT_TRUE(pictureOf(open(item("Cart", inbox.id).id)) == modelled);
}

TEST_P(ArchiveImports, AnAssemblyFollowsAComponentOfWhichAnEarlierVersionWasChosen) {
    Document* const bolt = design("Bolt");
    Document* const cart = design("Cart", {bolt});
    // Bolt gets a second version with two bodies, while Cart is set back to the first version with
    // one.
    addBody(bolt, L"Tower", 8);
    save(bolt);
    const auto link = root(cart)->instances().front()->linkInfo();
    ASSERT_TRUE(
        EarlierVersions::show(*cart, *link, Store::versionId(ToHString(bolt->lineageId()), 1)).isOk());
    save(cart);
    exported(cart);
    closeAll();
    upload({archive});
    Document* const imported = open(item("Bolt", inbox.id).id);
    // Bolt arrives as the version that Cart showed, with Block alone.
    EXPECT_EQ(root(imported)->bodies().size(), 1u);
    addBody(imported, L"Mast", 9);
    save(imported);
    closeAll();
    const Document* const holder = open(item("Cart", inbox.id).id);
    // Cart must follow the imported Bolt to its new version with Block and Mast. If the import had
    // tied Cart to the first version, this would be 1.
    EXPECT_EQ(root(root(holder)->instances().front()->linkInfo()->toDocument())->bodies().size(), 2u);
}

TEST_P(ArchiveImports, AnAssemblyShowsTheConfigurationThatItHadAlsoIfItsDesignWasSavedSince) {
    Document* const hub = configured("Hub");
    Document* const cart = design("Cart", {member(hub, "Flat")});
    // The configuration commands work on the active document, which is Cart until here.
    activate(hub);
    run("Configurations.Add Third");
    run("Configurations.Show Flat Tower on");
    save(hub);
    exported(cart);
    closeAll();
    upload({archive});
    ASSERT_THAT(names(inbox.id), ElementsAre("Cart", "Hub"));
    const auto rows = Store::configurationsOf(item("Hub", inbox.id).id);
    // The table is the one from the time when Cart was made, so the row Third is missing.
    EXPECT_EQ(rows.size(), 2u);
    const Document* const imported = open(item("Cart", inbox.id).id);
    const Document* const flat = root(imported)->instances().front()->linkInfo()->toDocument();
    ASSERT_TRUE(flat);
    // The component has to be one of the rows in the imported table, not a separate copy.
    EXPECT_TRUE(std::ranges::any_of(
        rows, [&](const auto& row) { return row.second.id == ToHString(flat->lineageId()); }));
    // Flat hid Tower in the version that Cart uses. The later version, which shows it, would give
    // 2.
    EXPECT_EQ(visibleBodies(flat->activeAsset()).size(), 1u);
}

TEST_P(ArchiveImports, AnAssemblyKeepsAnEarlierConfigurationBesideTheNewestOfAnother) {
    Document* const hub = configured("Hub");
    addBody(hub, L"Mast", 9);
    save(hub);
    Document* const flat = member(hub, "Flat");
    Document* const cart = design("Cart", {flat, member(hub, "Tall")});
    const auto link = root(cart)->instances().front()->linkInfo();
    // Sets the first component, Flat, back to its version before Mast was added. Tall stays at its
    // newest version.
    ASSERT_TRUE(
        EarlierVersions::show(*cart, *link, Store::versionId(ToHString(flat->lineageId()), 1)).isOk());
    save(cart);
    exported(cart);
    closeAll();
    upload({archive});
    const Document* const imported = open(item("Cart", inbox.id).id);
    std::vector<std::size_t> bodies;
    for (const auto& instance : root(imported)->instances())
        bodies.push_back(visibleBodies(instance->linkInfo()->toDocument()->activeAsset()).size());
    // Flat shows Block alone, and Tall shows Block, Tower and Mast. The archive therefore needs
    // two versions of the same table at once.
    EXPECT_THAT(bodies, ElementsAre(1u, 3u));
}

TEST_P(ArchiveImports, AnAssemblyKeepsSeveralVersionsOfAConfigurationAndItsComponents) {
    Document* const bolt = design("Bolt");
    Document* const hub = configured("Hub");
    query<Comp::ComponentAssetAdapter>(hub->activeAsset()->adapter())->insert(bolt, root(hub), {});
    save(hub);
    // Bolt changes after Hub was saved with it, so versions of Hub can differ in their component
    // as well as in their own bodies.
    addBody(bolt, L"Nut", 2);
    save(bolt);
    // The third row is in the table only from the next version on.
    activate(hub);
    run("Configurations.Add Third");
    save(hub);
    Document* const tall = member(hub, "Tall");
    Document* const third = member(hub, "Third");
    addBody(hub, L"Mast", 9);
    save(hub);
    Document* const wheel = design("Wheel", {tall, third});
    // Versions are counted for each row. Third was added later, so its version 1 belongs to a
    // later save of Hub than version 2 of Tall does.
    for (const auto& [row, version] : {std::pair(tall, 2), {third, 1}}) {
        const auto link = wheel->linkMgr()->linkTo(row->lineageId());
        ASSERT_TRUE(
            EarlierVersions::show(*wheel, *link, Store::versionId(ToHString(row->lineageId()), version))
                .isOk());
    }
    save(wheel);
    // Cart holds the newest Third directly and, through Wheel, the first one.
    const HString id = ToHString(design("Cart", {wheel, member(hub, "Third")})->lineageId());
    closeAll();
    // Read from the reopened design, so both texts come from loaded files and not from the state
    // in which Cart was built.
    const HString before = shownIn(open(id));
    exported(shown());
    closeAll();
    upload({archive});
    EXPECT_EQ(shownIn(open(item("Cart", inbox.id).id)), before);
}

TEST_P(ArchiveImports, AVersionThatIsShownWithOlderAndWithNewerComponentsKeepsBoth) {
    Document* const bolt = design("Bolt");
    Document* const axle = design("Axle", {bolt});
    Document* const frame = design("Frame", {axle});
    addBody(bolt, L"Nut", 2);
    save(bolt);
    addBody(frame, L"Bar", 3);
    save(frame);
    Document* const cart = design("Cart", {frame, axle, bolt});
    // Frame and Bolt go back to their first versions, while Axle stays as it is. Axle has just one
    // version, but it now shows the old Bolt inside Frame and the new Bolt beside it.
    for (const Document* const part : {frame, bolt}) {
        const auto link = cart->linkMgr()->linkTo(part->lineageId());
        const HString first = Store::versionId(ToHString(part->lineageId()), 1);
        ASSERT_TRUE(EarlierVersions::show(*cart, *link, first).isOk());
    }
    save(cart);
    const HString whole = shownIn(cart);
    exported(cart);
    closeAll();
    CloudOptionGroup::get()->offlineWorkflowsEnabled(true);
    // Opens the archive itself, without an import, which must show the same bodies.
    run("KuCommands.OpenDocCmd " + archive.string());
    EXPECT_EQ(shownIn(shown()), whole);
    closeAll();

    upload({archive});
    // Frame shows one Block each from itself, Axle and the first Bolt. Axle shows its own Block,
    // then Block and Nut of the second Bolt. Only Bolt needs two versions in the project.
    for (const auto& [name, versions, bodies] : {std::tuple("Cart", 1, whole.c_str()),
                                                 {"Frame", 1, "Block Block Block "},
                                                 {"Axle", 1, "Block Block Nut "},
                                                 {"Bolt", 2, "Block Nut "}}) {
        SCOPED_TRACE(name);
        const Store::Item copy = item(name, inbox.id);
        EXPECT_EQ(copy.tipVersion, versions);
        EXPECT_EQ(shownIn(open(copy.id)), bodies);
    }
    Document* const copy = open(item("Cart", inbox.id).id);
    addBody(copy, L"Roof", 9);
    save(copy);
    closeAll();
    // Saving Cart again must not change what its first version shows, with its mix of old and new
    // components.
    EXPECT_EQ(shownIn(open(Store::versionId(item("Cart", inbox.id).id, 1))), whole);
}

TEST_P(ArchiveImports, ACircleOfReferencesImports) {
    Document* const inner = design("Inner");
    Document* const outer = design("Outer", {inner});
    // Closes the circle. Inner is not saved after this, so the export has to take it as it is in
    // memory.
    query<Comp::ComponentAssetAdapter>(inner->activeAsset()->adapter())->insert(outer, root(inner), {});
    exported(outer);
    closeAll();
    upload({archive});
    EXPECT_THAT(names(inbox.id), ElementsAre("Inner", "Outer"));
    EXPECT_EQ(expectAllInside(item("Outer", inbox.id).tipVersionId(), inbox.projectId), 2u);
    // Whichever design is stored first, the other has no item yet at that time. The reference must
    // still end at the new item.
    EXPECT_EQ(service.references(item("Inner", inbox.id).tipVersionId()).at(0).toItemId,
              item("Outer", inbox.id).id);
}

TEST_P(ArchiveImports, TwoVersionsOfADesignBecomeTwoVersionsOfOneItem) {
    Document* const block = design("Block");
    Document* const derived = design("Derived");
    // Derived takes its geometry from Block while Block has one body. The next version of Block
    // gets Tower, so the archive has to hold both versions.
    run("Document.Derive Block");
    save(derived);
    addBody(block, L"Tower", 8);
    save(block);
    exported(design("Both", {derived, block}));
    upload({archive});
    ASSERT_THAT(names(inbox.id), ElementsAre("Block", "Both", "Derived"));
    const Store::Reference source = service.references(item("Derived", inbox.id).tipVersionId()).at(0);
    // The reference must keep version 1. Version 2 would give Derived a body that it did not have.
    EXPECT_EQ(std::tuple(source.toItemId, source.toVersion, source.kind),
              std::tuple(item("Block", inbox.id).id, 1, "DERIVED"));
    EXPECT_EQ(visibleBodies(open(item("Block", inbox.id).id)->activeAsset()).size(), 2u);
}

TEST_P(ArchiveImports, AnArchiveBecomesTheNextVersionOfADesign) {
    Document* const cart = design("Cart", {design("Bolt")});
    const HString id = ToHString(cart->lineageId());
    exported(cart);
    closeAll();
    upload({archive}, {{"reImport", "true"}, {"dmsId", id}});
    // Cart goes into its existing item as version 2. Its component is stored as a new item, and
    // since the folder already has a Bolt, it becomes "Bolt (2)".
    EXPECT_EQ(service.references(Store::versionId(id, 2)).at(0).toItemId, item("Bolt (2)", home).id);
}

TEST_P(ArchiveImports, AnArchiveThatIsNotWholeIsRefusedAndLeavesNothing) {
    exported(design("Cart", {design("Bolt")}));
    const HString whole = FileUtil::readTextFile(archive).value();
    // Starts from the whole archive each time, so the damage of one case does not carry over into
    // the next.
    const auto changed = [&](const std::function<void(ZipFolder&)>& change) {
        Status status;
        const auto package = ZipPackage::open(file("Whole.v3z", whole), status);
        change(*package->getRoot());
        package->save(status);
    };
    // Changes the archive's description by replacing text, and leaves the designs as they are.
    const auto described = [&](const QString& from, const QString& to) {
        changed([&](ZipFolder& root) {
            Status status;
            const HString text = root.getPart(V3z::designDescription)->read(status);
            root.addPart(V3z::designDescription, toQString(text).replace(from, to).toStdString());
        });
    };
    const auto expectRefused = [&](const char* reason) {
        SCOPED_TRACE(reason);
        // An archive can be refused at the start or later by its job, so the reason is looked for
        // in both texts together.
        const Status status = start({archive});
        waitForUploads();
        EXPECT_THAT(ToHString(status.toString()) + job("Whole.v3z")["workerLog"].asHString(),
                    HasSubstr(reason));
        EXPECT_TRUE(names(inbox.id).empty());
        const Path unpacked = TemporaryFile().path().parent_path() / "V3z";
        // The unpacked files may be removed a little after the job has ended, so this waits for
        // the empty folder.
        Tests::waitUntil([&] { return is_empty(unpacked); });
    };
    // The directory of a zip file is at its end, so half a file has none.
    file("Whole.v3z", whole.substr(0, whole.size() / 2));
    expectRefused("damaged or no archive");
    changed([](ZipFolder& root) { root.removePart("Cart.v3d"); });
    expectRefused("holds no design: Cart.v3d");
    changed([](ZipFolder& root) { root.addPart("../../outside.txt", "x"); });
    expectRefused("outside.txt");
    // Names a file that exists outside the archive, by its full path. It must count as missing
    // from the archive, and the next check shows that the file itself stays where it is.
    described("\"Cart.v3d\"", toQString("\"" + file("Mine.v3d").string() + "\""));
    expectRefused("holds no design");
    EXPECT_TRUE(exists(local / "Mine.v3d"));
    described("\"Cart.v3d\"", "\"<a href='https://evil.invalid'>Cart.v3d\"");
    // The name ends up in a message, where "<" must appear as "‹" so that it is shown as text and
    // not as a link.
    expectRefused("holds no design: ‹a href");
    described("rootIds", "roots");
    expectRefused("does not say which designs");
    changed([](ZipFolder& root) { root.addPart("Bolt.v3d", "no design"); });
    expectRefused("damaged: Bolt.v3d");
    changed([](ZipFolder& root) { root.addPart(V3z::pimManifest, "{"); });
    expectRefused("Error reading PIM manifest file");

    // Each entry claims a size of 60 MB. That is allowed for one entry, but not for all of them together.
    changed([](ZipFolder& root) {
        for (int i = 0; i < 20; ++i)
            root.addPart("zeros" + std::to_string(i), HString(12345, '\0'));
    });
    // 12345 is 0x3039, stored as 39 30 00 00 with the lowest byte first. Changing the upper bytes
    // to c0 03 makes it 0x03c03039, or 62,926,905 bytes. The 20 entries then claim about 1.26 GB,
    // though the file stays small.
    const QByteArray bomb = QByteArray::fromStdString(FileUtil::readTextFile(archive).value())
                                .replace(QByteArray::fromHex("39300000"), QByteArray::fromHex("3930c003"));
    file("Whole.v3z", bomb.toStdString());
    expectRefused("beyond all measure");
}

TEST_F(Archives, ThatLackADesignBringTheRestAndNameIt) {
    exported(design("Cart", {design("Bolt"), design("Wheel")}));
    closeAll();
    Status status;
    const auto package = ZipPackage::open(archive, status);
    package->getRoot()->removePart("Bolt.v3d");
    // Bolt is still described but its part is gone, while Wheel's part is there but its file name
    // is empty. Both count as missing.
    HString text = package->getRoot()->getPart(V3z::designDescription)->read(status);
    package->getRoot()->addPart(V3z::designDescription,
                                toQString(text).replace("\"Wheel.v3d\"", "\"\"").toStdString());
    ASSERT_TRUE(package->save(status));
    upload({archive});
    EXPECT_THAT(names(inbox.id), ElementsAre("Cart"));
    EXPECT_THAT(job("Whole.v3z")["workerLog"].asHString(), HasSubstr("Bolt, Wheel"));

    CloudOptionGroup::get()->offlineWorkflowsEnabled(true);
    run("KuCommands.OpenDocCmd " + archive.string());
    ASSERT_TRUE(shown());
    // Both components keep their place in the opened assembly although their designs are missing.
    EXPECT_EQ(root(shown())->instances().size(), 2u);
}

TEST_F(Archives, SayNothingOfTheComputerWhereTheyWereMade) {
    exported(design("Cart", {design("Axle", {design("Bolt")})}));
    Status status;
    const auto package = ZipPackage::open(archive, status);
    for (const ZipPart* part : package->getRoot()->parts()) {
        // The links can be read only from a file, so each part is written to a temporary one.
        const TemporaryFile file("v3d");
        FileUtil::writeFile(file.path(), part->read(status));
        // A bare file name may remain in a link, but no folder.
        for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(file.path())))
            EXPECT_FALSE(toPath(link->toPath()).has_parent_path()) << ToHString(link->toPath());
    }
}

TEST_F(Archives, ArriveWithAllPicturesAfterASpellOffline) {
    // The components of a sample have no pictures in their files, since no user has saved them.
    const HString drawing = service.search(ownProject().hubId, "Desk Lamp Drawing").at(0).tipVersionId();
    // Exports the assembly that the drawing shows, which is the target of the drawing's first
    // reference.
    exported(open(service.references(drawing).at(0).toItemId));
    run("KuCommands.WorkOffline 1");
    // The upload is accepted offline, but nothing arrives until the program is online again.
    EXPECT_TRUE(start({archive}).isOk());
    EXPECT_TRUE(names(inbox.id).empty());
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_THAT(names(inbox.id), ElementsAre("Desk Lamp", "Lamp Arm", "Lamp Base", "Lamp Shade"));
    for (const Store::Item& each : service.items(inbox.id))
        EXPECT_FALSE(service.thumbnail(each.tipVersionId()).empty()) << each.name;
}

TEST_F(Archives, OpensItsRootWithItsOwnComponents) {
    Document* const bolt = design("Bolt");
    Document* const cart = design("Cart", {bolt});
    addBody(bolt, L"Unsaved", 3);
    exported(cart);
    // Comes after the export, so the archive must not show it, while the unsaved body from before
    // must be there.
    addBody(bolt, L"Later", 5);
    CloudOptionGroup::get()->offlineWorkflowsEnabled(true);
    run("KuCommands.OpenDocCmd " + archive.string());
    ASSERT_NE(shown(), cart);
    // Block of Cart, Block of Bolt and Unsaved make 3. With the open Bolt in place of the archived
    // one it would be 4.
    EXPECT_EQ(visibleBodies(shown()->activeAsset()).size(), 3u);
    EXPECT_TRUE(shown()->isReadOnly()) << "the design must be read-only, since its files are temporary";
    Document* const opened = shown();
    // Brings the original to the front, so that opening the archive again has to change the shown
    // document.
    Ku::SessionMgr::documentSession(cart)->activateDocument();
    run("KuCommands.OpenDocCmd " + archive.string());
    EXPECT_EQ(shown(), opened) << "the archive is already open, so its design must be shown";
    Status status;
    EXPECT_FALSE(opened->saveAs(ToIString(local / "Cart.v3d"), status))
        << "the copy would refer to components in temporary files";
    run("KuCommands.OpenDocCmd " + archive.string() + " Copy asTemplate");
    EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved Copy").message), HasSubstr("archive"));
    // The refused save leaves the copy without a place of its own.
    EXPECT_TRUE(shown()->path().empty());

    save(bolt);
    exported(drawingOf(cart, "Plan"));
    run("KuCommands.OpenDocCmd " + archive.string() + " Copy asTemplate");
    EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved Copy").message), HasSubstr("archive"))
        << "the drawing could never be updated";
}

TEST_F(Archives, BringAssembliesOfThisComputerIntoAProjectWithTheirParts) {
    const HString bolt = (local / "Bolt.v3d").string(), cart = (local / "Cart.v3d").string();
    run("Document.Create VeltraAssetType");
    run("Document.Save " + bolt);
    run("Document.Create VeltraAssetType");
    run("Document.Save " + cart);
    run("Commands.Start VeltraImportCommand path string::" + bolt);
    run("Document.Save");
    Document* const whole = documents->currentDocument();
    // Other users could not reach Bolt on this disk, so the save is refused, and the message names
    // Bolt and the way by an archive.
    const HString refused = ToHString(attempt("Dashboard.SaveCmd Saved Filed").message);
    EXPECT_THAT(refused, testing::AllOf(HasSubstr("Export Archive"), HasSubstr("Bolt")));
    // After the refusal the assembly is still the local file, saved and unchanged, and the project
    // is empty.
    EXPECT_TRUE(names(home).empty());
    EXPECT_EQ(ToHString(whole->path()), cart);
    EXPECT_FALSE(whole->isCloud() || whole->isDirty());

    // A single file is stored even without its component, and the log names what is missing. The
    // archive below brings both designs and the reference between them.
    upload({cart});
    EXPECT_THAT(job("Cart.v3d")["workerLog"].asHString(), HasSubstr("Bolt"));
    exported(whole);
    upload({archive}, {{"folder", home}});
    EXPECT_EQ(service.references(item("Cart", home).tipVersionId()).at(0).toItemId, item("Bolt", home).id);

    Ku::ScriptedAnswers::get()->add(L"Open");
    Document* const alone = open(item("Cart", inbox.id).id);
    ASSERT_TRUE(root(alone)->instances().at(0)->targetComponent());
    addBody(alone, L"Later", 5);
    save(alone);
    EXPECT_FALSE(alone->isDirty()) << "it was stored without its component before, so it can still be saved";
}

TEST_F(Archives, HoldAPartAndAChangedCopyOfItsFile) {
    const auto bolt = local / "Bolt.v3d", longer = local / "Longer.v3d";
    run("Document.Create VeltraAssetType");
    run("Document.Save " + bolt.string());
    // Longer begins as an exact copy, so whatever identifies a design inside its file is the same
    // in both. Only the path and the body added next tell them apart.
    std::filesystem::copy_file(bolt, longer);
    run("Document.Open " + longer.string());
    addBody(shown(), L"Shaft", 5);
    run("Document.Save");
    run("Document.Create VeltraAssetType");
    for (const auto& part : {bolt, longer})
        run("Commands.Start VeltraImportCommand path string::" + part.string());
    run("Document.Save " + (local / "Cart.v3d").string());
    // Reopening makes the assembly find its two parts from the saved links and not from documents
    // that are still open.
    run("Document.CloseAll");
    run("Document.Open " + (local / "Cart.v3d").string());
    exported(shown());
    upload({archive}, {{"folder", home}});
    // The list is evaluated from left to right, so shown() still gives the cart from the disk
    // before open() brings up the imported one.
    for (Document* const cart : {shown(), open(item("Cart", home).id)}) {
        const auto parts = root(cart)->instances();
        ASSERT_EQ(parts.size(), 2u);
        // The first part is the empty Bolt and the second has Shaft. If they were taken for one
        // design, both numbers would be the same.
        EXPECT_EQ(parts.at(0)->targetComponent()->bodies().size(), 0u);
        EXPECT_EQ(parts.at(1)->targetComponent()->bodies().size(), 1u);
    }
}

TEST_F(Archives, HoldADesignAndAChangedCopyThatWasExportedFromItsProject) {
    Document* const bolt = design("Bolt");
    const HString file = (local / "Longer.v3d").string();
    // The exported copy comes from a design of the project, but it is a local file that then gets
    // its own change.
    run("KuCommands.SaveDocumentCopyAsCmd " + file);
    run("Document.Open " + file);
    Document* const longer = shown();
    addBody(longer, L"Shaft", 5);
    run("Document.Save");
    Document* const cart = newDesign(L"Cart");
    for (Document* const part : {bolt, longer})
        query<Comp::ComponentAssetAdapter>(cart->activeAsset()->adapter())->insert(part, root(cart), {});
    EXPECT_THAT(ToHString(attempt("Dashboard.SaveCmd Saved Cart").message), HasSubstr("in no project"))
        << "others would see the bolt in place of its copy";
    exported(cart);
    upload({archive});
    const auto parts = root(open(item("Cart", inbox.id).id))->instances();
    ASSERT_EQ(parts.size(), 2u);
    // Bolt has its Block, and the copy has Block and Shaft.
    EXPECT_EQ(parts.at(0)->targetComponent()->bodies().size(), 1u);
    EXPECT_EQ(parts.at(1)->targetComponent()->bodies().size(), 2u);
}

TEST_F(Archives, IsNotWrittenWithoutADesignThatItNeeds) {
    const HString cart = ToHString(design("Cart", {design("Bolt")})->lineageId());
    const HString bolt = item("Bolt", home).id;
    closeAll();
    ASSERT_TRUE(service.trashItem(bolt).isOk());
    // Without this, the trashed Bolt could still come from the files kept on this computer.
    Tests::clearCache();
    Document* const sheet = open(cart);
    sheet->linkMgr()->linkInfo(ToIString(bolt))->resolveToDocument(nullptr);
    EXPECT_THAT(ToHString(attempt("KuCommands.SaveDocumentCopyAsCmd " + archive.string()).message),
                HasSubstr("Bolt"));
    // A refused export must not leave a partial archive behind.
    EXPECT_FALSE(exists(archive));
}

TEST_F(Archives, IsNotWrittenWithADamagedDesign) {
    Document* const bolt = design("Bolt");
    exported(design("Cart", {bolt}));
    // Removes the result of the first export, so that a file found below can only come from a
    // later one.
    remove(archive);
    HString content = FileUtil::readTextFile(toPath(bolt->path())).value();
    // Changes a single bit and keeps the length, so the file still looks like the one that was
    // opened and only its content shows the damage.
    content[content.find(".mesh") + 100] ^= 1;
    ASSERT_TRUE(FileUtil::writeFile(toPath(bolt->path()), content).isOk());
    EXPECT_THAT(ToHString(attempt("KuCommands.SaveDocumentCopyAsCmd " + archive.string()).message),
                HasSubstr("damaged: Bolt"));
    EXPECT_FALSE(exists(archive));
    // If the file no longer looks like the one that was opened, the archive gets the open design.
    ASSERT_TRUE(FileUtil::writeFile(toPath(bolt->path()), content.substr(0, content.size() / 2)).isOk());
    run("KuCommands.SaveDocumentCopyAsCmd " + archive.string());
    EXPECT_TRUE(exists(archive));
}

TEST_F(Archives, IsNotWrittenWhenItCouldNotBeReadAgain) {
    CloudService::CloudFileStore::get()->change(toPath(design("Cart")->path()), [](auto& file) {
        // The name takes half of the largest description. A description that holds it twice, as
        // file name and as shown name, goes beyond the limit with its remaining text.
        file.name = IString(V3z::largestDescription / 2, L'x');
    });
    EXPECT_THAT(ToHString(attempt("KuCommands.SaveDocumentCopyAsCmd " + archive.string()).message),
                HasSubstr("read again"));
    EXPECT_FALSE(exists(archive));
}

TEST_F(Archives, ExportOffersAConfiguredDesignWholeOrItsActiveRow) {
    Ku::FileDialogUI::get()->lastDirectory(ToIString(local));
    Document* const hub = configured("Hub");
    addBody(hub, L"Unsaved", 2);
    // The clicks are set before the command runs, since the dialog takes them while it is open.
    // The first is for the dialog and the second for the question whether to save.
    click({L"SaveButton", L"save"});
    run("KuCommands.ExportCmd");
    EXPECT_FALSE(hub->isDirty()) << "the dialog must save the changed design before the export";
    Ku::DialogScript::get()->add(L"configExportType", L"Active Configuration");
    Ku::DialogScript::get()->add(L"comboType", L"Varnholt Veltra Archive Files (*.v3z)");
    click({L"SaveButton"});
    const Path whole = local / "Hub.v3z", steps = Tests::newFolder() / "steps.txt";
    // Records the export of the active row alone. The whole design was exported before, so its
    // file is not part of the recording.
    TranscriptMgr::get()->startRecording(steps);
    run("KuCommands.ExportCmd");
    TranscriptMgr::get()->endRecording();
    // Deletes the exported file, which the replay has to make again.
    for (const auto& file : std::vector<Path>{std::filesystem::directory_iterator(local), {}})
        EXPECT_TRUE(file == whole || std::filesystem::remove(file));
    // The replay has to repeat the choices in the dialog from the recording, since the scripted
    // ones were meant for the first run.
    run("Transcripting.Replay \"" + steps.string() + "\"");

    upload({std::filesystem::directory_iterator(local), {}});
    ASSERT_EQ(names(inbox.id).size(), 2u);
    // The whole design arrives with its two rows, and the single row arrives as a plain design
    // without a table.
    for (const Store::Item& each : service.items(inbox.id))
        EXPECT_EQ(Store::configurationsOf(each.id).size(), each.name == "Hub" ? 2u : 0u) << each.name;
}

TEST_F(Archives, ExportKeepsTheTableOfWhatADrawingOrDerivedDesignComesFrom) {
    Document* const sheet = drawingOf(configured("Hub"), "Sheet");
    Document* const cast = newDesign(L"Cast");
    run("Document.Derive Hub");
    save(cast, "Cast");
    for (Document* const each : {sheet, cast}) {
        SCOPED_TRACE(ToHString(each->displayName()));
        activate(each);
        run("KuCommands.ExportCmd " + archive.string());
        upload({archive});
        const auto imported = item("Hub", inbox.id);
        EXPECT_EQ(Store::configurationsOf(imported.id).size(), 2u);
        // Clears the name for the next round. Otherwise a second Hub would get another name, and
        // the lookup would find the one from the first round.
        ASSERT_TRUE(service.trashItem(imported.id).isOk());
    }
}

TEST_F(Archives, ExportPutsAWholeArchiveIntoAProject) {
    design("Plate");
    CloudBrowser::Browser::get()->setCurrentFolderPath({home});
    Ku::DialogScript::get()->add(L"comboType", L"Varnholt Veltra Archive Files (*.v3z)");
    click({L"checkSaveIn", L"checkLocalSave", L"SaveButton"});
    run("KuCommands.ExportCmd");
    // The archive is stored as one v3z item and is not unpacked into its designs.
    Tests::waitUntil([&] { return service.itemByName(home, "Plate", "v3z").has_value(); });
}

TEST_F(Archives, ExportLetsTheUserWorkWhileItAsks) {
    Ku::FileDialogUI::get()->lastDirectory(ToIString(local));
    Document* const plate = design("Plate");
    // Lets the dialog really open and wait, where scripted answers would close it at once.
    Ku::ScriptedAnswers::get()->automated(false);
    for (int i = 0; i < 2; ++i)
        run("KuCommands.ExportCmd");
    EXPECT_FALSE(QApplication::activeModalWidget());
    // The click below can close and delete the dialog, and a QPointer becomes null in that case.
    std::vector<QPointer<QDialog>> panels;
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (window->isVisible() && window->findChild<QWidget*>("comboType"))
            panels.emplace_back(qobject_cast<QDialog*>(window));
    }
    ASSERT_EQ(panels.size(), 1u) << "there must be only one dialog, even if the command runs several times";
    // The design can be changed while the dialog is open.
    addBody(plate, L"Meanwhile", 2);
    panels[0]->findChild<QPushButton*>("SaveButton")->click();
    // The file is written some time after the click, so the test waits for it and then for the job
    // that names its location.
    Tests::waitUntil([&] { return !is_empty(local); });
    const Path written = *std::filesystem::directory_iterator(local);
    Tests::waitUntil([&] { return job(written.filename())["location"].asHString() == written; });
}

}  // namespace
