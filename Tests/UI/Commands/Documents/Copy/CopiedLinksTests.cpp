/*
 * Tests that links between copied designs lead to the other copies and no longer to the originals,
 * for copies in a folder, through an archive and by Save As. Apart from one look at a reference,
 * the links aren't read: a colleague saves a new version of a part, and the designs that then
 * count as outdated show which part their links follow. The fixture makes twelve designs for this,
 * all of which depend on one pin.
 */
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Tests/UI/Commands/Projects/Upload/Uploads.h"

using namespace Ks;
using Names = std::vector<HString>;

namespace {

/// A part, a configured design that contains it, and designs that show them through each kind of link, also
/// through two of them.
class CopiedLinks : public Tests::Uploads {
protected:
    CopiedLinks() {
        Document* const pin = design("Pin");
        Document* const kit = design("Kit", {pin});
        run("Configurations.Add With");
        run("Configurations.Add Without");
        run("Configurations.Show Without Pin:1 off");
        Ku::ScriptedAnswers::get()->add(L"OK");
        save(kit);
        for (Document* const source : {pin, kit}) {
            const HString name = ToHString(source->displayName());
            drawingOf(source, name + " drawing");
            make(name + " derived", "Document.Derive " + name);
            Document* const assembly =
                make(name + " assembly",
                     "Commands.Start VeltraImportCommand path string::" + ToHString(source->lineageId()));
            drawingOf(assembly, name + " assembly drawing");
            make(name + " assembly derived", "Document.Derive \"" + name + " assembly\"");
        }
        closeAll();
    }
    Document* make(const HString& name, const HString& command) {
        Document* const made = newDesign(ToIString(name));
        // Commands work on the active design, so the new one is activated before it gets its
        // content.
        activate(made);
        run(command);
        save(made, name);
        return made;
    }
    HString makeFolder(const HString& name) {
        Store::Folder made;
        EXPECT_TRUE(service.createFolder(inbox.id, name, made).isOk());
        return made.id;
    }
    void saveByColleague(const HString& name, const HString& folderId) {
        // The command finds the file by its name, and copies are called like their originals. The
        // chosen file gets a unique name for the moment, and its old name back afterwards.
        const HString lineage = item(name, folderId).id;
        EXPECT_TRUE(service.renameItem(lineage, "Changed").isOk());
        run("Store.Colleague save Changed");
        EXPECT_TRUE(service.renameItem(lineage, name).isOk());
    }
    /// The designs in a folder that have an outdated drawing view or derived component.
    Names outdated(const HString& folderId) {
        // The lists in the tests are in alphabetical order and compared as they are, so the order
        // in which the service gives the files matters.
        Names found;
        for (const Store::Item& each : service.items(folderId)) {
            Status status;
            const auto stored = DesignFile::read(ToIString(service.content(each.tipVersionId())), status);
            // A design that can't be read is listed too, instead of being passed over.
            if (!stored || !LinkedDesigns::outOfDateLinks(*stored).empty())
                found.push_back(each.name);
        }
        return found;
    }
    /// Checks that copies notice changes of the copied part, and none of the original.
    void expectFollow(const HString& folderId, const Names& before, const Names& after) {
        EXPECT_EQ(outdated(folderId), before);
        saveByColleague("Pin", home);
        EXPECT_EQ(outdated(folderId), before) << "the original has changed";
        saveByColleague("Pin", folderId);
        EXPECT_EQ(outdated(folderId), after) << "the copy has changed";
    }
};

TEST_F(CopiedLinks, LeadToTheOtherCopiesInAFolder) {
    const JSONNode all("[]");
    for (const Store::Item& each : service.items(home))
        all.push_back(JSONNode("{\"id\": \"" + each.id + "\"}"));
    const Names derived{"Kit assembly derived", "Kit derived", "Pin assembly derived", "Pin derived"};
    // The first check changes the original, so the second copy is made from outdated designs. The drawings
    // are drawn again, but derived components stay as they are.
    for (const Names& before : {Names(), derived}) {
        const HString target = makeFolder(before.empty() ? "First" : "Second");
        auto* const browser = CloudBrowser::Browser::get();
        const IString place = browser->getCachedFolderById(target)->mergedProjectJson().toIString();
        ASSERT_TRUE(browser->doCopyMove(false, all.stringify(), place).isOk());
        // The kit and the assemblies contain the pin too, but have neither a drawing view nor a
        // derived component, so they aren't listed.
        expectFollow(target, before,
                     {"Kit assembly derived", "Kit assembly drawing", "Kit derived", "Kit drawing",
                      "Pin assembly derived", "Pin assembly drawing", "Pin derived", "Pin drawing"});
    }
}

TEST_F(CopiedLinks, LeadToTheOtherDesignsOfAnArchive) {
    activate(open(item("Kit assembly drawing", home).id));
    const Path archive = local / "Whole.v3z";
    run("KuCommands.SaveDocumentCopyAsCmd " + archive.string());
    closeAll();
    upload({archive});
    // The archive was made from this one drawing, so the other drawings and the derived designs
    // aren't in it.
    expectFollow(inbox.id, {}, {"Kit assembly drawing"});
}

TEST_F(CopiedLinks, OfDrawingsFollowSaveAs) {
    const Document* const kit = open(item("Kit", home).id);
    // Name and button are queued first, because the dialog opens and closes within the command.
    Ku::DialogScript::get()->add(L"editName", L"Set");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveAsCommand");
    waitForUploads();
    // The drawing is copied apart from the design, so finished uploads alone don't tell that it is
    // there.
    Tests::waitUntil([&] { return !DocumentSaveAsMgr::get()->isDocCopyDrawingActive(kit->path()); });
    const auto isOutdated = [&] { return std::ranges::count(outdated(home), "Set drawing") > 0; };
    const HString drawn = service.references(item("Set drawing", home).tipVersionId()).at(0).toItemId;
    // A drawing of a configured design refers to one of the configurations, which has to lie in
    // the folder of the new design and not in that of the kit.
    EXPECT_EQ(service.item(drawn)->folderId, Store::configurationFolderId(item("Set", home).id));
    EXPECT_FALSE(isOutdated());
    // Both designs share the pin after Save As, so a new version of it makes the new drawing
    // outdated as well.
    saveByColleague("Pin", home);
    EXPECT_TRUE(isOutdated());
}

}  // namespace
