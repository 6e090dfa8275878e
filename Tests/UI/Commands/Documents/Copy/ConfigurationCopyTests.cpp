/*
 * Tests that copies of a design with configurations, and of the designs and drawings that show
 * them, look like their originals and link to nothing outside their own folder. The fixture builds
 * the whole history anew for each parameter, and its order matters, because follow() takes the
 * version that is the newest at that moment. The test counts the bodies that the originals show
 * before it makes a copy. It then compares copies with these numbers, made from the whole folder,
 * from a copied folder, from single files and through archives.
 */
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Tests/UI/Commands/Projects/Upload/Uploads.h"

using namespace Ks;

namespace {

/// A design gets a body with each save. The second save gives it two configurations, of which the fourth one
/// has only one left. Assemblies, drawings and derived designs show both configurations, and the versions
/// that these had before. The parameter is the configuration that leaves the table.
class ConfigurationCopies : public Tests::Uploads, public testing::WithParamInterface<const char*> {
protected:
    ConfigurationCopies() {
        kit = design("Kit");
        // Taken while the design has no configurations yet. The same id is used below for the
        // first configuration, so version 1 of that one is the plain design with one body.
        first = ToHString(kit->lineageId());
        follow("First 1", first);
        save(design("Assembly", {kit}));
        addBody(kit, L"Tower", 2);
        activate(kit);
        run("Configurations.Add First");
        run("Configurations.Add Second");
        // The answer has to be queued before the save below, which is the first one with
        // configurations.
        Ku::ScriptedAnswers::get()->add(L"Configured");
        const HString members = Store::configurationFolderId(save(kit));
        second = item("Second", members).id;
        follow("First 2", first);
        follow("Second 1", second);
        addBody(kit, L"Mast", 3);
        save(kit);
        follow("First 3", first);
        follow("Second 2", second);
        // The last number is the version that the assembly is set to, and 0 leaves it at the
        // newest. By now the first configuration has three versions and the second has two, so
        // "First 2" and "Second 1" both show the save with the tower.
        for (const auto& [name, row, version] : {std::tuple("First 1", first, 1),
                                                 {"First 2", first, 2},
                                                 {"Second 1", second, 1},
                                                 {"First", first, 0},
                                                 {"Second", second, 0}}) {
            Document* const holder = design(name, {open(row)});
            const auto link = root(holder)->instances().front()->linkInfo();
            if (version)
                EXPECT_TRUE(EarlierVersions::show(*holder, *link, Store::versionId(row, version)).isOk());
            save(holder);
        }
        activate(kit);
        auto* const table = ConfigurationTable::of(kit);
        table->asset()->remove(table->row(ToIString(GetParam())));
        addBody(kit, L"Spire", 4);
        save(kit);
        closeAll();
    }

    /// Makes a drawing and a derived design of this configuration's newest version.
    void follow(const HString& name, const HString& row) {
        drawingOf(open(row), "Drawing of " + name);
        Document* const derived = newDesign(ToIString("Derived from " + name));
        EXPECT_TRUE(LinkedDesigns::derive(*derived, row).isOk());
        save(derived, "Derived from " + name);
    }

    /// The number of bodies that a design shows. For a drawing, this is the height of its front view.
    std::size_t bodiesIn(const HString& urn) {
        closeAll();
        const Document* const shown = open(urn);
        const std::size_t bodies = visibleBodies(shown->activeAsset()).size();
        // A drawing has no bodies, so its view is measured, which is a quarter of the real size.
        // The bodies added to the kit are 2, 3 and 4 high, so that the height equals their number:
        // the save with the mast gives 0.75, and 4 * 0.75 = 3.
        return bodies ? bodies : std::size_t(std::lround(4 * frontShape(shown)));
    }
    /// Follows the links of a design, and fails if one leads out of this folder.
    void expectAllIn(const HString& folderId, const HString& id) const {
        // Works through a list of designs that are still to be read, with all their versions,
        // since an earlier version can show an original as well. An id enters the list once, so
        // links in a circle come to an end.
        std::set<HString> seen{id};
        for (std::vector<HString> open{id}; !open.empty();) {
            const auto versions = service.versions(open.back());
            open.pop_back();
            for (const Store::Version& version : versions) {
                for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(service.content(version.id)))) {
                    const Store::Item shown =
                        service.item(ToHString(link->lineageId())).value_or(Store::Item());
                    // Configurations lie in a folder of their own, so for these the folder of the
                    // design they belong to is compared.
                    const HString design = Store::designOfConfigurations(shown.folderId);
                    EXPECT_EQ(design.empty() ? shown.folderId : service.item(design)->folderId, folderId)
                        << version.name << " " << version.number << " shows " << shown.name;
                    if (seen.insert(shown.id).second)
                        open.push_back(shown.id);
                }
            }
        }
    }
    Store::Folder newFolder() {
        Store::Folder made;
        EXPECT_TRUE(
            service.createFolder(home, "Copy " + std::to_string(service.folders(home).size()), made).isOk());
        return made;
    }
    /// Copies these files into a new folder, and returns it.
    HString copy(const std::vector<HString>& ids, const HString& more = {}) {
        // For the ids a and b this makes [{"id": "a"}, {"id": "b"}]. The text in more goes into
        // each object after the id, so it has to start with a comma. The list of ids must not be
        // empty, because the first one brings the opening bracket.
        HString items;
        for (const HString& id : ids)
            items += (items.empty() ? R"([{"id": ")" : R"(, {"id": ")") + id + "\"" + more + "}";
        const HString target = newFolder().id;
        auto* const browser = CloudBrowser::Browser::get();
        const Status status = browser->doCopyMove(
            false, items + "]", browser->getCachedFolderById(target)->mergedProjectJson().toIString());
        EXPECT_EQ(ToHString(status.toString()), "");
        return target;
    }

    Document* kit;
    HString first, second;
};
INSTANTIATE_TEST_SUITE_P(Removed, ConfigurationCopies, testing::Values("First", "Second"));

TEST_P(ConfigurationCopies, ShowWhatTheOriginalsDidAndNoOriginal) {
    std::map<HString, std::size_t> expected;
    for (const Store::Item& each : service.items(home))
        expected[each.name] = bodiesIn(each.id);

    // The second round copies the first copy, so links that were changed once have to be changed
    // again.
    HString source = home;
    for (const char* way : {"folder", "copied folder"}) {
        std::vector<HString> all;
        for (const Store::Item& each : service.items(source))
            all.push_back(each.id);
        source = copy(all);
        for (const auto& [name, bodies] : expected) {
            SCOPED_TRACE(HString(way) + ": " + name);
            const HString id = item(name, source).id;
            EXPECT_EQ(bodiesIn(id), bodies);
            expectAllIn(source, id);
        }
    }

    std::vector<HString> withoutAssemblies;
    for (const Store::Item& each : service.items(home)) {
        if (each.name == "Kit" || each.name.starts_with("D"))
            withoutAssemblies.push_back(each.id);
    }
    const HString target = copy(withoutAssemblies);
    for (const Store::Item& each : service.items(target)) {
        SCOPED_TRACE("without assemblies: " + each.name);
        // More bodies than the original shows are accepted here, fewer are not.
        EXPECT_GE(bodiesIn(each.id), expected[each.name]) << "it must not show older work";
        expectAllIn(target, each.id);
    }

    for (const char* name : {"Assembly", "First", "First 1", "First 2", "Second", "Second 1"}) {
        SCOPED_TRACE(HString("alone: ") + name);
        const HString id = item(name, home).id;
        // The first version of the assembly is from before the design was converted.
        const bool isEarlier = HString(name) == "Assembly";
        const HString version = isEarlier ? Store::versionId(id, 1) : service.item(id)->tipVersionId();
        const HString alone =
            copy({id}, R"(, "versionUrn": ")" + version + R"(", "includes": ["XREFS", "DRAWINGS"])");
        // Version 1 of the assembly shows its own body and the single one that the kit had then,
        // which makes 2.
        EXPECT_EQ(bodiesIn(item(name, alone).id), isEarlier ? 2 : expected[name]);
        expectAllIn(alone, item(name, alone).id);
    }

    for (const char* name :
         {"First", "First 1", "First 2", "Second", "Drawing of First 1", "Derived from First 1"}) {
        SCOPED_TRACE(HString("archive: ") + name);
        const Path archive = local / (HString(name) + ".v3z");
        activate(open(item(name, home).id));
        run("KuCommands.SaveDocumentCopyAsCmd \"" + archive.string() + "\"");
        closeAll();
        // Uploads go to the inbox, so a new one for each archive keeps files with equal names
        // apart.
        inbox = newFolder();
        upload({archive});
        EXPECT_EQ(bodiesIn(item(name, inbox.id).id), expected[name]);
        EXPECT_EQ(item("Kit", inbox.id).name, "Kit") << "an earlier version isn't named after its row";
        expectAllIn(inbox.id, item(name, inbox.id).id);
    }
    EXPECT_TRUE(service.check().isOk());
}

}  // namespace
