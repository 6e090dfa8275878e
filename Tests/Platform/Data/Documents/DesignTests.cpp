#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Tests/Support/TestSupport.h"

#include <fstream>

using namespace Ks;

namespace {

struct Design {
    Design() {
        Status status;
        document =
            DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("VeltraAssetType"), status, L"Lamp");
        document->isNoGraphics(true);  // its file then holds no picture
        asset = document->activeAsset();
        adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
        root = adapter->rootComponent();
    }

    Comp::Component* addBox(const IString& name) {
        auto* component = adapter->newComponent(name);
        asset->create<Geometry::Body>(component, L"Body")->mesh(Shapes::box({0, 0, 0}, {10, 20, 30}));
        adapter->insert(component, root, DrGeMatrix3d::translation({5, 0, 0}));
        return component;
    }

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
    auto* box = design.addBox(L"Größe \"9\"");
    auto* sketch = design.asset->create<Geometry::Sketch>(box, L"Outline");
    sketch->curves({{0, 0, 10, 0, 10.5, 1e-300}, {1, 2}});
    CommonData::CommonDataAssetSettings::of(design.asset)->syncWindow(true);
    design.document->setCustomFlag("material", "steel");
    const auto file = Tests::newFolder() / "a.v3d";
    Status status;
    ASSERT_TRUE(design.document->saveAs(ToIString(file), status));
    EXPECT_FALSE(design.document->isDirty());
    const std::string before = design.bytes();
    design.document->close();

    Document* again = DocumentMgr::get()->open(ToIString(file), false, true, status);
    ASSERT_TRUE(again) << ToHString(status.toString());
    EXPECT_FALSE(again->isDirty());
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
    std::vector<std::string> states{design.bytes()};
    const auto step = [&](const std::function<void()>& change) {
        TransactionScope transaction(history, L"Step");
        change();
        transaction.commit();
        states.push_back(design.bytes());
    };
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

    for (std::size_t i = states.size() - 1; i-- > 0;) {
        ASSERT_TRUE(history->undo());
        EXPECT_TRUE(design.bytes() == states[i]) << "after undoing step " << i + 1;
    }
    EXPECT_TRUE(history->redo(int(states.size()) - 1));
    EXPECT_TRUE(design.bytes() == states.back());
}

TEST(Undo, LeavesNothingOfARequestThatFailed) {
    Design design;
    design.addBox(L"Foot");
    const std::string before = design.bytes();
    const auto steps = design.document->transactionMgr()->sessionTransaction()->doneChanges().size();
    const ObjectPath instance(design.root->instances().at(0));
    const ObjectPath root(design.adapter->rootComponentInstance());
    Status status;
    DeleteRequest(design.asset, {instance, root}).execute(status);
    EXPECT_TRUE(status.isError());
    EXPECT_TRUE(design.bytes() == before);
    EXPECT_EQ(design.document->transactionMgr()->sessionTransaction()->doneChanges().size(), steps);
}

TEST(Selections, ThereIsOneForEachPathAndItSeesTheDeletion) {
    Design design;
    design.addBox(L"Foot");
    const ObjectPath path(design.root->instances().at(0));
    const auto selection = LogicalSelection::make(path);
    EXPECT_EQ(selection, LogicalSelection::make(ObjectPath(design.root->instances().at(0))));
    EXPECT_TRUE(query<Comp::ComponentInstanceSelection>(selection.get()));
    Status status;
    DeleteRequest(design.asset, {path}).execute(status);
    EXPECT_EQ(selection->logicalPath().leaf(), nullptr);
    design.document->transactionMgr()->undo();
    EXPECT_TRUE(selection->logicalPath().leaf());

    Design other;
    other.addBox(L"Lid");
    const ObjectPath inserted(design.adapter->insert(other.document.get(), design.root, {}));
    const ObjectPath inside = inserted.child(other.root->instances().at(0));
    ASSERT_TRUE(inside.leaf());
    DeleteRequest(design.asset, {inserted}).execute(status);
    EXPECT_EQ(inside.leaf(), nullptr) << "the other design has it still";
}

TEST(DesignFiles, ThatAreDamagedAreRefused) {
    Design design;
    design.addBox(L"Foot");
    const std::string sound = design.bytes();
    const auto file = Tests::newFolder() / "bad.v3d";
    int refused = 0, opened = 0;
    // Cut off anywhere, or with one byte changed: never a crash, never a wrong design.
    for (std::size_t at = 0; at < sound.size(); at += 1 + sound.size() / 150) {
        for (const bool cut : {true, false}) {
            std::string bytes = cut ? sound.substr(0, at) : sound;
            if (!cut)
                bytes[at] = char(bytes[at] ^ 0x55);
            std::ofstream(file, std::ios::binary) << bytes;
            Status status;
            const auto read = DesignFile::read(ToIString(file), status);
            EXPECT_EQ(!read, status.isError());
            EXPECT_FALSE(cut && read);
            ++(read ? opened : refused);
        }
    }
    EXPECT_GT(refused, opened * 4);
    EXPECT_EQ(DocumentMgr::get()->documents(), 1);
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
        if (document->findAsset(drawingAssetType))
            EXPECT_EQ(adapter->rootComponent()->children<Geometry::Sketch>().size(), 4u) << "sheet and views";
        else
            EXPECT_GT(adapter->rootComponent()->bounds().diameter(), 5);
        EXPECT_EQ(document->linkMgr()->numLinks(), int(sample.references.size()));
        for (const auto* instance : adapter->rootComponent()->instances())
            EXPECT_TRUE(instance->targetComponent()) << ToHString(instance->name());
        EXPECT_FALSE(MissingXRefUtil::buComputeNeeded(document));
        document->close();
        EXPECT_EQ(DocumentMgr::get()->documents(), 0) << "references stay open";
    }
}

TEST(SampleDesigns, TellWhichReferencesLeadNowhere) {
    Status status;
    const auto samples = makeSampleDesigns(Tests::newFolder(), status);
    for (const SampleDesign& sample : samples) {
        if (sample.references.empty())
            std::filesystem::remove(sample.file);
    }
    for (const SampleDesign& sample : samples) {
        if (sample.references.empty())
            continue;
        Document* document = DocumentMgr::get()->open(ToIString(sample.file), status);
        ASSERT_TRUE(document) << ToHString(status.toString());
        EXPECT_TRUE(MissingXRefUtil::buComputeNeeded(document)) << ToHString(sample.name);
        document->close();
    }
}

/// The processor time that it takes to open a design with so many instances.
double timeToOpen(int instances) {
    Design design;
    auto* box = design.addBox(L"Screw");
    for (int i = 1; i < instances; ++i)
        design.adapter->insert(box, design.root, DrGeMatrix3d::translation({double(i), 0, 0}));
    const auto file = Tests::newFolder() / "big.v3d";
    Status status;
    EXPECT_TRUE(design.document->saveAs(ToIString(file), status));
    design.document->close();
    const std::clock_t start = std::clock();
    EXPECT_TRUE(DocumentMgr::get()->open(ToIString(file), status));
    return double(std::clock() - start);
}

TEST(DesignFiles, OpenInATimeThatGrowsWithTheirInstancesAndNotWithTheirSquare) {
    const double few = timeToOpen(100);
    EXPECT_LT(timeToOpen(1000), 40 * few);
}

}  // namespace
