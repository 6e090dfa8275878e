/*
 * Builds small designs in memory, saves them to new folders and checks what comes back when they
 * are opened, undone, damaged, moved or linked to each other. Many tests compare whole files byte
 * by byte, which works because equal designs are written as equal bytes. The Design fixture
 * supplies a document with its root component, and its helpers add a box or return the bytes of a
 * saved copy. The document manager is shared, so tests that want to read from the disk close their
 * designs first, as an open one would be returned instead. The tests of links build folders with
 * symbolic links and ask where a stored reference leads.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Utility.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Tests/Support/TestSupport.h"

#include <sys/stat.h>

#include <fstream>

using namespace Ks;

namespace {

// A new design together with the objects that the tests need most. The plain pointers are taken
// from the document, which the StrongRef holds.
struct Design {
    Design() {
        Status status;
        document =
            DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("VeltraAssetType"), status, L"Lamp");
        document->isNoGraphics(true);  // without a picture in its file
        asset = document->activeAsset();
        adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
        root = adapter->rootComponent();
    }

    // The box reaches from 0 to 10, 20 and 30 along the axes, and its instance is moved by 5 along
    // x. The instance therefore spans 5 to 15 in x, which the tests rely on.
    Comp::Component* addBox(const IString& name) {
        auto* component = adapter->newComponent(name);
        asset->create<Geometry::Body>(component, L"Body")->mesh(Shapes::box({0, 0, 0}, {10, 20, 30}));
        adapter->insert(component, root, DrGeMatrix3d::translation({5, 0, 0}));
        return component;
    }

    // Returns the content of a freshly saved copy, so that two states of a design can be compared
    // completely. If the copy can't be read, the result is empty.
    std::string bytes() const {
        Status status;
        const auto file = Tests::newFolder() / "design.v3d";
        EXPECT_TRUE(document->saveCopyAs(ToIString(file), status)) << ToHString(status.toString());
        return FileUtil::readTextFile(file).value_or("");
    }

    StrongRef<Document> document;
    Asset* asset;
    Comp::ComponentAssetAdapter* adapter;
    Comp::Component* root;
};

TEST(Designs, AreTheSameAfterSavingAndOpening) {
    Design design;
    // Letters outside ASCII and quotation marks show whether names are encoded and escaped
    // correctly in the file.
    auto* box = design.addBox(L"Größe \"9\"");
    auto* sketch = design.asset->create<Geometry::Sketch>(box, L"Outline");
    // The curves have different lengths, and the numbers include a fraction and an extremely small
    // value. Rounding while writing would change the bytes compared at the end.
    sketch->curves({{0, 0, 10, 0, 10.5, 1e-300}, {1, 2}});
    CommonData::CommonDataAssetSettings::of(design.asset)->syncWindow(true);
    design.document->setCustomFlag("material", "steel");
    const auto file = Tests::newFolder() / "a.v3d";
    Status status;
    ASSERT_TRUE(design.document->saveAs(ToIString(file), status));
    EXPECT_FALSE(design.document->isDirty());
    // Taken before the design is closed, to be compared with a copy that the reopened design
    // writes.
    const std::string before = design.bytes();
    design.document->close();

    Document* again = DocumentMgr::get()->open(ToIString(file), false, true, status);
    ASSERT_TRUE(again) << ToHString(status.toString());
    EXPECT_FALSE(again->isDirty());
    // The name now comes from the file, a.v3d without its extension, and no longer from the name
    // given at creation.
    EXPECT_EQ(again->displayName(), L"a");
    EXPECT_EQ(again->getCustomFlag("material"), "steel");
    const auto* adapter = query<Comp::ComponentAssetAdapter>(again->activeAsset()->adapter());
    ASSERT_EQ(adapter->rootComponent()->instances().size(), 1u);
    const auto* instance = adapter->rootComponent()->instances()[0];
    EXPECT_EQ(instance->targetComponent()->name(), L"Größe \"9\"");
    EXPECT_EQ(instance->bounds(), BBox({5, 0, 0}, {15, 20, 30}));
    EXPECT_TRUE(CommonData::CommonDataAssetSettings::of(again->activeAsset())->syncWindow());
    const auto copy = file.parent_path() / "b.v3d";
    ASSERT_TRUE(again->saveCopyAs(ToIString(copy), status));
    EXPECT_TRUE(FileUtil::readTextFile(copy) == before);
}

TEST(Designs, NeverGiveTheIdOfADeletedObjectToANewOne) {
    Design design;
    const EntityId id = design.asset->create<Geometry::Body>(design.root, L"Shade")->id();
    const IString file = ToIString(Tests::newFolder() / "a.v3d");
    Status status;
    ASSERT_TRUE(design.document->saveAs(file, status));
    // The body was the newest object, so after its deletion the file contains no trace of its id
    // among the objects. A next id worked out from the remaining objects could be the same one
    // again, so the file has to keep the last one given out.
    design.asset->remove(design.asset->entity(id));
    ASSERT_TRUE(design.document->save(status));
    design.document->close();
    const Document* const again = DocumentMgr::get()->open(file, false, true, status);
    ASSERT_TRUE(again);
    EXPECT_GT(again->activeAsset()->create<Geometry::Body>(nullptr, L"Switch")->id(), id);
}

TEST(Undo, GivesBackTheSameDesignBitForBit) {
    Design design;
    design.addBox(L"Foot");
    auto* history = design.document->transactionMgr();
    // The first entry is the design before any step, so entry n is the state after step n.
    std::vector<std::string> states{design.bytes()};
    // Each change gets a transaction of its own, so that one undo takes back exactly one step.
    const auto step = [&](const std::function<void()>& change) {
        TransactionScope transaction(history, L"Step");
        change();
        transaction.commit();
        states.push_back(design.bytes());
    };
    // The instance is looked up anew for each step, because earlier steps rename, add and delete
    // instances.
    const auto firstInstance = [&] { return ObjectPath(design.root->instances().at(0)); };
    const auto request = [](Request* made) {
        Status status;
        made->execute(status);
        made->destroy();
        EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    };
    step([&] { design.addBox(L"Shade"); });
    step([&] { request(RenameRequest::make(design.asset, {firstInstance()}, {L"Base"})); });
    step([&] { request(new PasteRequest(design.asset, design.root, {firstInstance()}, false)); });
    step([&] { request(new PasteRequest(design.asset, design.root, {firstInstance()}, true)); });
    step([&] { request(new DeleteRequest(design.asset, {firstInstance()})); });
    step([&] { design.root->instances().at(0)->isVisible(false); });

    // With six steps there are seven states, and i runs from 5 down to 0. The first undo takes
    // back step 6 and must give states[5].
    for (std::size_t i = states.size() - 1; i-- > 0;) {
        ASSERT_TRUE(history->undo());
        EXPECT_TRUE(design.bytes() == states[i]) << "after undoing step " << i + 1;
    }
    // A single call repeats all six steps, which must end at the last state bit for bit.
    EXPECT_TRUE(history->redo(int(states.size()) - 1));
    EXPECT_TRUE(design.bytes() == states.back());
}

TEST(Undo, AloneGivesBackTheStateOfADesign) {
    const Design design;
    TransactionMgr& history = *design.document->transactionMgr();
    const auto state = [&] { return StepOrder::stateOf(*design.document); };
    const StepOrder::State before = state();
    history.start(L"Rename");
    // An open transaction without changes must not count as a new state.
    EXPECT_EQ(state(), before);
    design.root->name(L"Lamp 2");
    EXPECT_NE(state(), before);
    // Trimming happens while the transaction is still open. It must not cost the rename its place
    // in the history, since undo and redo are expected to work afterwards.
    history.trimUndo();
    history.commit();
    const StepOrder::State renamed = state();
    EXPECT_NE(renamed, before);
    ASSERT_TRUE(history.undo());
    EXPECT_NE(state(), renamed);
    ASSERT_TRUE(history.redo());
    // Redo must lead back to the very state that the commit left, not merely to one with the same
    // name.
    EXPECT_EQ(state(), renamed);
}

TEST(Undo, LeavesNothingOfARequestThatFailed) {
    Design design;
    design.addBox(L"Foot");
    const std::string before = design.bytes();
    const auto steps = design.document->transactionMgr()->sessionTransaction()->doneChanges().size();
    const ObjectPath instance(design.root->instances().at(0));
    // The root instance can't be deleted, but the other one could be. With both in one request,
    // the failure must also spare the instance that was allowed to go.
    const ObjectPath root(design.adapter->rootComponentInstance());
    Status status;
    DeleteRequest(design.asset, {instance, root}).execute(status);
    EXPECT_TRUE(status.isError());
    EXPECT_TRUE(design.bytes() == before);
    // Equal bytes alone wouldn't reveal an empty step in the history, so the number of done
    // changes is compared too.
    EXPECT_EQ(design.document->transactionMgr()->sessionTransaction()->doneChanges().size(), steps);
}

TEST(Selections, ThereIsOneForEachPathAndItSeesTheDeletion) {
    Design design;
    design.addBox(L"Foot");
    const ObjectPath path(design.root->instances().at(0));
    const auto selection = LogicalSelection::make(path);
    // Two paths built separately to the same instance must give the same selection object, not
    // just an equal one.
    EXPECT_EQ(selection, LogicalSelection::make(ObjectPath(design.root->instances().at(0))));
    EXPECT_TRUE(query<Comp::ComponentInstanceSelection>(selection.get()));
    Status status;
    DeleteRequest(design.asset, {path}).execute(status);
    // The selection is kept while its instance is deleted. Its leaf turns null, and the undo below
    // makes the same selection valid again.
    EXPECT_EQ(selection->logicalPath().leaf(), nullptr);
    design.document->transactionMgr()->undo();
    EXPECT_TRUE(selection->logicalPath().leaf());

    Design other;
    other.addBox(L"Lid");
    const ObjectPath inserted(design.adapter->insert(other.document.get(), design.root, {}));
    // This path crosses from one design into another: through the inserted instance to the box
    // instance inside the other document.
    const ObjectPath inside = inserted.child(other.root->instances().at(0));
    ASSERT_TRUE(inside.leaf());
    DeleteRequest(design.asset, {inserted}).execute(status);
    EXPECT_EQ(inside.leaf(), nullptr) << "the path must not lead to a deleted instance, although the other "
                                         "design still contains the object";
}

TEST(DesignFiles, ThatAreDamagedAreRefused) {
    Design design;
    design.addBox(L"Foot");
    const std::string sound = design.bytes();
    const auto file = Tests::newFolder() / "bad.v3d";
    int refused = 0, opened = 0;
    // At many places, the file is cut off or has one wrong byte. All cut files must be refused, and most of
    // the others.
    for (std::size_t at = 0; at < sound.size(); at += 1 + sound.size() / 150) {
        for (const bool cut : {true, false}) {
            std::string bytes = cut ? sound.substr(0, at) : sound;
            // XOR with a mask that isn't zero changes the byte in any case, so no file passes
            // through undamaged.
            if (!cut)
                bytes[at] = char(bytes[at] ^ 0x55);
            std::ofstream(file, std::ios::binary) << bytes;
            Status status;
            const auto read = DesignFile::read(ToIString(file), status);
            // A missing result and an error must go together, so that callers may check either
            // one.
            EXPECT_EQ(!read, status.isError());
            EXPECT_FALSE(cut && read);
            ++(read ? opened : refused);
        }
    }
    // Both kinds of damage are counted here. With 100 places there are 100 cut files, all refused,
    // and 100 with a wrong byte. At most 39 of those may open, as 161 is more than 4 times 39
    // while 160 isn't more than 4 times 40.
    EXPECT_GT(refused, opened * 4);
    // Reading a file, whether it succeeds or fails, must not leave a document with the manager.
    // The one counted is the design made above.
    EXPECT_EQ(DocumentMgr::get()->documents(), 1);
}

TEST(DesignFiles, AreNotReplacedByWhatCouldNotBeReadAgain) {
    Design design;
    const auto file = Tests::newFolder() / "a.v3d";
    Status saved;
    ASSERT_TRUE(design.document->saveAs(ToIString(file), saved));
    const auto before = FileUtil::readTextFile(file);
    // One number is too large, one is infinite and one is no number at all.
    for (const double number : {2e15, -HUGE_VAL, std::nan("")}) {
        // Each is tried alone and inside a list, behind a harmless zero, so that checking only the
        // first element wouldn't be enough.
        for (const Property& value : {Property(number), Property(std::vector{0.0, number})}) {
            design.root->set("far", value);
            Status status;
            EXPECT_FALSE(design.document->save(status)) << number;
            EXPECT_TRUE(status.matchingError("LIMIT"));
            // The refused save must leave the design marked as changed, or the user could close it
            // and lose the work.
            EXPECT_TRUE(design.document->isDirty());
            EXPECT_TRUE(FileUtil::readTextFile(file) == before);
        }
    }
    // This value is still accepted, so the limit lies at or above 1e15 and below 2e15.
    design.root->set("far", 1e15);
    EXPECT_TRUE(design.document->save(saved));
    EXPECT_TRUE(DesignFile::read(ToIString(file), saved));
}

TEST(DesignFiles, DontReplaceWhatAnotherProgramSavesAtTheSameTime) {
    struct OtherProgram : AssetEventSite {
        OtherProgram() { AssetEventSource::get()->subscribe(this); }
        // The event comes while a save is under way, so the file changes after the save has begun
        // but before it is replaced.
        void assetSaving(AssetEvent&) override { FileUtil::writeFile(file, "theirs"); }
        std::filesystem::path file;
    };
    const auto folder = Tests::newFolder();
    Design design;
    Status status;
    ASSERT_TRUE(design.document->saveAs(ToIString(folder / "open.v3d"), status));
    design.addBox(L"Mine");
    // Subscribed only now, because the first saveAs has to succeed undisturbed.
    OtherProgram other;
    // The first name is the file that the design already uses, the second one doesn't exist until
    // the other program writes it. Both must keep the foreign content.
    for (const char* const name : {"open.v3d", "new.v3d"}) {
        other.file = folder / name;
        Status refused;
        // The conversion to std::string makes this compare the text, not the pointers.
        EXPECT_FALSE(name == std::string("new.v3d") ? design.document->saveAs(ToIString(other.file), refused)
                                                    : design.document->save(refused));
        EXPECT_TRUE(refused.matchingError("NEWER_VERSION"));
        EXPECT_EQ(FileUtil::readTextFile(other.file), "theirs");
        EXPECT_TRUE(design.document->isDirty());
    }
}

TEST(Documents, KnowTheVersionOfTheProgramThatSavedThemLast) {
    const IString file = ToIString(Tests::newFolder() / "a.v3d");
    Status status;
    Design design;
    ASSERT_TRUE(design.document->saveAs(file, status));
    design.document->close();
    // The number is taken from the running program, so the test doesn't depend on a particular
    // version.
    const auto running = SoftwareVersion::versionInfo().number();
    const auto package = ZipPackage::open(toPath(file), status);
    std::string manifest = package->getRoot()->getPart("manifest.json")->read(status);
    // Pretends that version 7 saved the file. If the number weren't in the manifest, find would
    // return npos and replace would throw, so the test can't pass by accident.
    manifest.replace(manifest.find(std::to_string(running)), std::to_string(running).size(), "7");
    package->getRoot()->addPart("manifest.json", manifest);
    ASSERT_TRUE(package->save(status));

    Document* const opened = DocumentMgr::get()->open(file, false, true, status);
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->lastSavedSoftwareVersion(), 7u);
    // This makes a new design from the same file, so the 7 in the manifest must not be taken over.
    const Document* const made = DocumentMgr::get()->create(file, status);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->lastSavedSoftwareVersion(), 0u) << "a new design was never saved";
    ASSERT_TRUE(opened->save(status));
    // Saving replaces the old number by that of the running program, also in the open document.
    EXPECT_EQ(opened->lastSavedSoftwareVersion(), running);
}

TEST(Documents, AreFoundByTheirFileWhateverPathLeadsThere) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder();
    fs::create_directory(folder / "real");
    fs::create_directory_symlink(folder / "real", folder / "docs");
    Design lamp, shade;
    Status status;
    ASSERT_TRUE(lamp.document->saveAs(ToIString(folder / "real/a.v3d"), status));
    // Differs from the saved path in two ways: it goes through the symbolic link, and it contains
    // a "./" that has no effect.
    const IString sameFile = ToIString(folder / "docs/./a.v3d");
    auto* const documents = DocumentMgr::get();
    EXPECT_EQ(documents->document(sameFile), lamp.document.get());
    // Opening the file by its other path must return the document that is already open, not a
    // second one.
    EXPECT_EQ(documents->open(sameFile, false, true, status), lamp.document.get());
    EXPECT_FALSE(shade.document->saveAs(sameFile, status)) << "two open designs must not use the same file";
    // The lamp moves on to another file. The old one still exists on the disk but is used by no
    // open design, so the other design may now take it.
    ASSERT_TRUE(lamp.document->saveAs(ToIString(folder / "real/b.v3d"), status));
    EXPECT_FALSE(documents->document(sameFile));
    EXPECT_TRUE(shade.document->saveAs(sameFile, status));
    shade.document->close();
    EXPECT_FALSE(documents->document(sameFile));
    // Assemblies store the path, and lie elsewhere than the folder in which the program was started.
    lamp.document->close();
    const Document* const again =
        documents->open(ToIString(fs::relative(folder / "real/b.v3d")), false, true, status);
    ASSERT_TRUE(again);
    EXPECT_TRUE(toPath(again->path()).is_absolute());
}

TEST(Documents, AreDifferentFilesIfTheDiskTellsTheirNamesApart) {
    // Hard links have the same content and number, but saving one leaves the other as it is.
    const auto folder = Tests::newFolder();
    Design lamp;
    Status status;
    ASSERT_TRUE(lamp.document->saveAs(ToIString(folder / "Lamp.v3d"), status));
    auto* const documents = DocumentMgr::get();
    const IString other = ToIString(folder / "lamp.v3d");
    // The names differ only in case, and the second file doesn't exist yet. A comparison that
    // ignores case would wrongly find the lamp here.
    EXPECT_FALSE(documents->document(other));
    std::filesystem::create_hard_link(folder / "Lamp.v3d", folder / "lamp.v3d");
    EXPECT_FALSE(documents->document(other));
    // From here on, both files are open as documents of their own, and each path must find its own
    // one.
    const StrongRef<Document> linked = documents->open(other, false, true, status);
    ASSERT_TRUE(linked);
    EXPECT_NE(linked, lamp.document);
    EXPECT_EQ(documents->document(other), linked.get());
    EXPECT_EQ(documents->document(lamp.document->path()), lamp.document.get());
    linked->close();
}

TEST(Documents, ArentAwaitedFromAPipe) {
    const auto pipe = Tests::newFolder() / "x.v3d";
    // Opening a pipe for reading normally waits until someone writes to it. As nobody does, the
    // test would hang if the file type weren't checked first.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    Status status;
    EXPECT_FALSE(DocumentMgr::get()->open(ToIString(pipe), status));
    EXPECT_TRUE(status.isError());
}

TEST(Links, LeadElsewhereOnTheComputerOnlyWithConsent) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder();
    const IString secret = ToIString(folder / "home/secret.v3d"), assembly = ToIString(folder / "mail/a.v3d");
    fs::create_directories(folder / "mail/parts");
    Status status;
    {
        Design part, hidden, whole;
        ASSERT_TRUE(part.document->saveAs(ToIString(folder / "mail/parts/part.v3d"), status));
        ASSERT_TRUE(hidden.document->saveAs(secret, status));
        // One part lies below the folder of the assembly, the other in a folder beside it. Only
        // the second may lead to a question.
        for (const Design* each : {&part, &hidden})
            whole.adapter->insert(each->document.get(), whole.root, {});
        ASSERT_TRUE(whole.document->saveAs(assembly, status));
        // All three are closed so that opening the assembly has to load the parts from the disk.
        for (const Design* each : {&whole, &part, &hidden})
            each->document->close();
    }
    // Static, so that the callback can fill it without capturing anything.
    static std::vector<IString> asked;
    auto* const documents = DocumentMgr::get();
    LinkMgr::askAboutFilesElsewhere([](const Document&, const std::vector<IString>& files) {
        asked = files;
        return false;
    });
    // Refusing the files stops the opening, but it must not cancel the larger work that the
    // opening belongs to.
    const LongWork::Series script(L"A script that opens it");
    EXPECT_FALSE(documents->open(assembly, false, true, status));
    EXPECT_FALSE(script.isCancelled());
    EXPECT_EQ(asked, std::vector{secret});
    // After the refusal, neither the assembly nor the part that needed no consent may stay open.
    EXPECT_EQ(documents->documents(), 0);
    LinkMgr::askAboutFilesElsewhere([](const Document&, const std::vector<IString>&) { return true; });
    EXPECT_TRUE(documents->open(assembly, false, true, status));
    // The assembly and both of its parts.
    EXPECT_EQ(documents->documents(), 3);
    // The callback applies to the whole program, so it is removed to keep it from answering in
    // later tests.
    LinkMgr::askAboutFilesElsewhere(nullptr);
}

TEST(Links, LeadToTheSameDesignFromALinkedFolder) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder();
    for (const char* const name : {"real/rigs", "home"})
        fs::create_directories(folder / name);
    fs::create_directory_symlink(folder / "real/rigs", folder / "home/current");
    const fs::path pin = folder / "real/pin.v3d";
    Design part, other, whole;
    Status status;
    ASSERT_TRUE(part.document->saveAs(ToIString(pin), status));
    // This other design lies where a careless reading would look. Shortening
    // home/current/../pin.v3d as text gives home/pin.v3d, but the disk follows the link to
    // real/rigs and arrives at real/pin.v3d.
    ASSERT_TRUE(other.document->saveAs(ToIString(folder / "home/pin.v3d"), status));
    whole.adapter->insert(part.document.get(), whole.root, {});
    ASSERT_TRUE(whole.document->saveAs(ToIString(folder / "real/rigs/rig.v3d"), status));
    for (const Design* each : {&whole, &part, &other})
        each->document->close();
    // Reads the reference from the file without opening the design, so each call sees the folders
    // as they are at that moment.
    const auto partOf = [](const fs::path& rig) {
        return toPath(LinkMgr::readLinksFromDisk(ToIString(rig)).at(0)->toPath());
    };
    EXPECT_EQ(partOf(folder / "home/current/rig.v3d"), pin);
    // A copy of the part, which may be older, doesn't take its place either.
    fs::rename(folder / "home/pin.v3d", folder / "other.v3d");
    fs::copy_file(pin, folder / "home/pin.v3d");
    EXPECT_EQ(partOf(folder / "home/current/rig.v3d"), pin);
    // The folder moves together with its assembly and part. A stored absolute path would now lead
    // nowhere, so the part has to be found from the place of the assembly.
    fs::rename(folder / "real", folder / "moved");
    fs::remove(folder / "home/current");
    fs::create_directory_symlink(folder / "moved/rigs", folder / "home/current");
    EXPECT_EQ(partOf(folder / "home/current/rig.v3d"), folder / "moved/pin.v3d");
    fs::rename(folder / "other.v3d", folder / "home/pin.v3d");
    EXPECT_EQ(partOf(folder / "home/current/rig.v3d"), folder / "moved/pin.v3d");
    // Another design that has replaced the part is meant to be shown.
    fs::rename(folder / "home/pin.v3d", folder / "moved/pin.v3d");
    // The file at the expected place now holds a different design. The reference still leads
    // there, because the place decides when nothing better is known nearby.
    EXPECT_EQ(partOf(folder / "moved/rigs/rig.v3d"), folder / "moved/pin.v3d");
}

TEST(Links, LeadToThePartsOfACopyAlsoAfterASaveThroughASymbolicLink) {
    namespace fs = std::filesystem;
    const auto folder = Tests::newFolder();
    for (const char* const name : {"real/rigs/new", "home"})
        fs::create_directories(folder / name);
    // There are four ways to reach the same assembly: through a linked folder or a linked file,
    // each with an absolute and a relative target. Relative targets count from the folder that
    // contains the link.
    fs::create_directory_symlink(folder / "real/rigs/new", folder / "home/new");
    fs::create_directory_symlink("rigs/new", folder / "real/current");
    fs::create_symlink(folder / "real/rigs/new/rig.v3d", folder / "home/rig.v3d");
    fs::create_symlink("rigs/new/rig.v3d", folder / "real/rig.v3d");
    // Leads back to the folder itself, so that all files can also be reached by a second path.
    fs::create_directory_symlink(folder, folder / "again");
    Design part, whole;
    Status status;
    ASSERT_TRUE(part.document->saveAs(ToIString(folder / "real/pin.v3d"), status));
    whole.adapter->insert(part.document.get(), whole.root, {});
    ASSERT_TRUE(whole.document->saveAs(ToIString(folder / "real/rigs/new/rig.v3d"), status));
    whole.document->close();
    for (const char* const name :
         {"home/new/rig.v3d", "real/current/rig.v3d", "home/rig.v3d", "real/rig.v3d"}) {
        Document* const opened = DocumentMgr::get()->open(ToIString(folder / name), false, true, status);
        ASSERT_TRUE(opened) << name;
        // Saving writes the references anew, and a path worked out from the link instead of the
        // real folder would go wrong here. The copy below reveals it.
        ASSERT_TRUE(opened->save(status)) << name;
        opened->close();
        // Links are copied as links, not as what they point to. The original part still exists, so
        // a reference that leads back to it instead of to the copied one is noticed.
        fs::copy(folder / "real", folder / "copy",
                 fs::copy_options::recursive | fs::copy_options::copy_symlinks);
        const auto links = LinkMgr::readLinksFromDisk(ToIString(folder / "copy/rigs/new/rig.v3d"));
        EXPECT_EQ(toPath(links.at(0)->toPath()), folder / "copy/pin.v3d") << name;
        // If the whole copy lies behind a link, its files keep the paths that the user knows.
        const auto known = LinkMgr::readLinksFromDisk(ToIString(folder / "again/copy/rigs/new/rig.v3d"));
        EXPECT_EQ(toPath(known.at(0)->toPath()), folder / "again/copy/pin.v3d") << name;
        // Removed before the next pass, because copying onto existing files would fail.
        fs::remove_all(folder / "copy");
    }
}

TEST(SampleDesigns, OpenWithWhatTheyReferTo) {
    Status status;
    const auto samples = makeSampleDesigns(Tests::newFolder(), status);
    ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
    for (const SampleDesign& sample : samples) {
        Document* document = DocumentMgr::get()->open(ToIString(sample.file), status);
        ASSERT_TRUE(document) << ToHString(status.toString());
        EXPECT_EQ(document->displayName(), sample.name);
        EXPECT_EQ(ToHString(document->lineageId()), sample.lineageId);
        const auto* adapter = query<Comp::ComponentAssetAdapter>(document->activeAsset()->adapter());
        // A drawing has flat sketches and no solid shape, so its sketches are counted, one sheet
        // and three views. The other samples must have a visible extent.
        if (document->findAsset(drawingAssetType))
            EXPECT_EQ(adapter->rootComponent()->children<Geometry::Sketch>().size(), 4u)
                << "the drawing must have a sketch for the sheet and one for each view";
        else
            EXPECT_GT(adapter->rootComponent()->bounds().diameter(), 5);
        // The expected number comes from the sample's own list, so a lost or doubled link is
        // noticed.
        EXPECT_EQ(document->linkMgr()->numLinks(), int(sample.references.size()));
        for (const auto* instance : adapter->rootComponent()->instances())
            EXPECT_TRUE(instance->targetComponent()) << ToHString(instance->name());
        EXPECT_FALSE(MissingXRefUtil::buComputeNeeded(document));
        document->close();
        EXPECT_EQ(DocumentMgr::get()->documents(), 0)
            << "closing the design must also close the designs that it refers to";
    }
}

TEST(SampleDesigns, TellWhichReferencesLeadNowhere) {
    Status status;
    const auto samples = makeSampleDesigns(Tests::newFolder(), status);
    // All samples without references, which are what the others refer to, are deleted before any
    // is opened. In a single loop, an assembly could be opened while its parts still exist.
    for (const SampleDesign& sample : samples) {
        if (sample.references.empty())
            std::filesystem::remove(sample.file);
    }
    for (const SampleDesign& sample : samples) {
        if (sample.references.empty())
            continue;
        Document* document = DocumentMgr::get()->open(ToIString(sample.file), status);
        // The design itself must open even though its parts are gone; the missing ones are only
        // reported.
        ASSERT_TRUE(document) << ToHString(status.toString());
        EXPECT_TRUE(MissingXRefUtil::buComputeNeeded(document)) << ToHString(sample.name);
        document->close();
    }
}

/// The processor time for opening a design with this many instances.
double timeToOpen(int instances) {
    Design design;
    auto* box = design.addBox(L"Screw");
    // Starts at 1 because addBox has already inserted the first instance.
    for (int i = 1; i < instances; ++i)
        design.adapter->insert(box, design.root, DrGeMatrix3d::translation({double(i), 0, 0}));
    const auto file = Tests::newFolder() / "big.v3d";
    Status status;
    EXPECT_TRUE(design.document->saveAs(ToIString(file), status));
    design.document->close();
    // The clock starts after building and saving, so that only the opening is measured. It counts
    // processor time, which depends less on other programs than the time of day.
    const std::clock_t start = std::clock();
    EXPECT_TRUE(DocumentMgr::get()->open(ToIString(file), status));
    return double(std::clock() - start);
}

TEST(DesignFiles, OpenInATimeThatGrowsWithTheirInstancesAndNotWithTheirSquare) {
    const double few = timeToOpen(100);
    // With ten times the instances, linear growth takes about 10 times as long and quadratic
    // growth about 100 times. The factor 40 lies between them, with room for inexact measurements.
    EXPECT_LT(timeToOpen(1000), 40 * few);
}

}  // namespace
