#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"

using namespace Ks;
using testing::HasSubstr;

namespace {

/// Crosses all kinds of links, also two in a chain, with changes of their source and with what users do then.
/// A design may show an older state only if it says so.
class FollowedDesigns : public Tests::DesignsInProject {
protected:
    enum Link { component, drawing, derived };
    struct Follower {
        HString name, lineage;
        /// From the source to the follower.
        std::vector<Link> links;

        /// Whether another design has taken geometry in between, and has to be updated first.
        bool isUpdatedBetween() const { return std::ranges::find(links, derived) < links.end() - 1; }
    };

    /// The sources are a design and a configuration. Both are a box, in which each change has its own height.
    FollowedDesigns() {
        save(box(L"Pin"), "Pin");
        Document* const kit = box(L"Kit");
        activate(kit);
        run("Configurations.Add Full");
        run("Configurations.Add Empty");
        run("Configurations.Show Empty Box off");
        save(kit, "Kit");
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

    HString rowOfKit() const {
        for (const auto& [key, row] : Store::configurationsOf(item("Kit", home).id)) {
            if (row.name == "Full")
                return row.id;
        }
        return {};
    }

    /// Adds a design with a link to the last one of the chain.
    void follow(Follower& follower, Link link) {
        const HString last = follower.lineage;
        follower.name += std::array{" in component", " in drawing", " in derived"}[std::size_t(link)];
        const auto known = std::ranges::find(followers_, follower.name, &Follower::name);
        if (known != followers_.end()) {
            follower.lineage = known->lineage;
            return;
        }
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
    static void changeHeight(const Document* design, double height) {
        root(design)->bodies().at(0)->mesh(Shapes::box({0, 0, 0}, {4, 2, height}));
    }
    /// Changes both sources in the window and saves them.
    void change(const std::function<void(Document*)>& work) {
        for (const char* const name : {"Pin", "Kit"}) {
            Document* const source = open(item(name, home).id);
            work(source);
            activate(source);
            run("Dashboard.SaveCmd Saved");
        }
        closeAll();
    }
    /// A colleague changes both sources.
    void changeElsewhere(double height) {
        for (const char* const name : {"Pin", "Kit"}) {
            run("Store.Colleague save " + HString(name));
            const Store::Item source = item(name, home);
            Status status;
            const auto copy = DesignFile::read(ToIString(service.content(source.tipVersionId())), status);
            changeHeight(copy.get(), height);
            Store::NewVersion version{.itemId = source.id, .subType = source.subType};
            version.properties = service.version(source.tipVersionId())->properties;
            version.file = Tests::newFolder() / "Changed.v3d";
            ASSERT_TRUE(DesignFile::write(*copy, ToIString(version.file), status));
            const LocalServiceActor colleague("robin");
            Store::Version created;
            Store::DesignVersion changed(version);
            ASSERT_TRUE(changed.prepare().isOk());
            ASSERT_TRUE(changed.store(source.folderId, created).isOk());
        }
    }

    static double heightIn(const Document* follower) {
        return follower->findAsset(drawingAssetType) ? 4 * frontShape(follower)
                                                     : root(follower)->bounds().size().z;
    }
    static bool saysItIsOlder() {
        return !HString(run("Document.DumpOODReferences")).starts_with("The active document is up-to-date");
    }

    /// Opens and updates each follower, and returns what it shows then without saying that it is older.
    void expectHeight(double height, bool canUpdate = true) {
        for (const Follower& follower : followers_) {
            SCOPED_TRACE(follower.name);
            Document* const opened = open(follower.lineage);
            ASSERT_TRUE(opened);
            EXPECT_TRUE(std::abs(heightIn(opened) - height) < 0.1 || saysItIsOlder()) << "when it is opened";
            EXPECT_EQ(attempt("Commands.Start XRefsBUComputeCmd").code == 0,
                      canUpdate || follower.links == std::vector{component});
            if (!canUpdate || follower.isUpdatedBetween()) {
                EXPECT_TRUE(std::abs(heightIn(opened) - height) < 0.1 || saysItIsOlder())
                    << "after the update";
            } else {
                EXPECT_NEAR(heightIn(opened), height, 0.1) << "after the update";
                EXPECT_FALSE(saysItIsOlder());
            }
            closeAll();
        }
    }

    std::vector<Follower> followers_;
};

TEST_F(FollowedDesigns, ShowTheNewestStateOrSayThatTheyAreOlder) {
    expectHeight(1);
    change([](Document* source) { changeHeight(source, 8); });
    waitForUploads();
    expectHeight(8);
    changeElsewhere(12);
    expectHeight(12);
    run("Store.Answers 503 0 upload");
    change([](Document* source) { changeHeight(source, 16); });
    expectHeight(16, false);
    run("Store.Answers good");
    waitForUploads();
    expectHeight(16);
}

}  // namespace
