#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Browser/BrowserModel.h"

#include <QtTest/QAbstractItemModelTester>

using namespace Ks::Comp;

namespace {

/// A frame that holds two bolts, each with a sketch.
class ComponentTree : public testing::Test {
protected:
    ComponentTree() {
        Component* const frame = design->newComponent(L"Frame");
        Component* const bolt = design->newComponent(L"Bolt");
        design->insert(frame, design->rootComponent(), {});
        design->insert(bolt, frame, {});
        second = design->insert(bolt, frame, {});
        sketch = document->activeAsset()->create<Ks::Geometry::Sketch>(bolt, L"Head");
        model.asset(document->activeAsset());
    }
    ~ComponentTree() override { document->close(); }

    QString text(const QModelIndex& index) const { return index.data().toString(); }

    Ks::Status status;
    Ks::Document* const document = Ks::DocumentMgr::get()->create(
        Ks::AssetTypeMgr::get()->assetType(Ks::veltraAssetType), status, L"Machine");
    const ComponentAssetAdapter* const design =
        Ks::query<ComponentAssetAdapter>(document->activeAsset()->adapter());
    ComponentInstance* second = nullptr;
    Ks::Geometry::Sketch* sketch = nullptr;
    Ku::BrowserModel model{nullptr};
    const QAbstractItemModelTester tester{&model, QAbstractItemModelTester::FailureReportingMode::Fatal};
};

}  // namespace

TEST_F(ComponentTree, finds_the_row_of_an_object_by_its_path) {
    Ks::ObjectPath path(design->rootComponent()->instances().front());
    path = path.child(second).child(sketch);
    const QModelIndex row = model.index(path);
    EXPECT_EQ(text(row), "Head");
    EXPECT_EQ(text(row.parent()), "Sketches");
    EXPECT_EQ(text(row.parent().parent()), "Bolt:2");
    EXPECT_EQ(model.path(row), path);
    EXPECT_FALSE(model.index(Ks::ObjectPath(sketch)).isValid()) << "it doesn't lie in the root itself";
}

TEST_F(ComponentTree, shows_and_hides_objects_as_steps_that_can_be_undone) {
    const QModelIndex frame = model.index(Ks::ObjectPath(design->rootComponent()->instances().front()));
    const auto isVisible = [&] { return design->rootComponent()->instances().front()->isVisible(); };
    model.toggleVisible(frame);
    EXPECT_FALSE(isVisible());
    document->transactionMgr()->undo();
    EXPECT_TRUE(isVisible());
}
