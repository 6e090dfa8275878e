/*
 * Checks the browser's model against a real document. The same bolt stands in the tree twice, so
 * an object is identified by the path of instances that leads to it, not by a pointer alone. The
 * tests turn such paths into rows, act on them with toggleVisible or read their tooltips, and
 * compare the result with the document, its undo steps or a recorded transcript. The last test
 * adds a second document with an undo history of its own.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Browser/BrowserModel.h"

#include <QtGui/QTextBlock>
#include <QtGui/QTextDocument>
#include <QtGui/QTextLayout>
#include <QtTest/QAbstractItemModelTester>

using namespace Ks::Comp;

namespace {

/// A frame with two instances of a bolt. The bolt contains a sketch.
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
    // The body runs before the members are destroyed, so the model and its tester still exist
    // while the document closes.
    ~ComponentTree() override { document->close(); }

    QString text(const QModelIndex& index) const { return index.data().toString(); }

    // Members are initialised in the order of declaration, which must stay: create() writes to
    // status, design comes from document, and tester takes the address of model.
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
    // The sketch was created once, in the component that both bolts share. Only the step through
    // the second instance makes its parent row Bolt:2.
    path = path.child(second).child(sketch);
    const QModelIndex row = model.index(path);
    EXPECT_EQ(text(row), "Head");
    EXPECT_EQ(text(row.parent()), "Sketches");
    EXPECT_EQ(text(row.parent().parent()), "Bolt:2");
    EXPECT_EQ(model.path(row), path);
    EXPECT_FALSE(model.index(Ks::ObjectPath(sketch)).isValid())
        << "the sketch is in a component, not in the root";
}

TEST_F(ComponentTree, shows_and_hides_objects_as_steps_that_can_be_undone) {
    const QModelIndex frame = model.index(Ks::ObjectPath(design->rootComponent()->instances().front()));
    const auto isVisible = [&] { return design->rootComponent()->instances().front()->isVisible(); };
    model.toggleVisible({frame});
    EXPECT_FALSE(isVisible());
    document->transactionMgr()->undo();
    EXPECT_TRUE(isVisible());
}

TEST_F(ComponentTree, keeps_names_on_one_line_of_the_tooltip) {
    auto* const frame = design->rootComponent()->instances().front();
    frame->name(L"Connecting Rod Bearing:1");
    QTextDocument tip;
    tip.setHtml(model.index(Ks::ObjectPath(frame)).data(Qt::ToolTipRole).toString());
    tip.adjustSize();
    EXPECT_EQ(tip.toPlainText(), "Connecting Rod Bearing:1");
    // A soft wrap leaves the plain text unchanged, so only the layout's line count can reveal it.
    EXPECT_EQ(tip.firstBlock().layout()->lineCount(), 1);
}

TEST_F(ComponentTree, tells_what_is_hidden_with_its_component) {
    Ks::ObjectPath path(design->rootComponent()->instances().front());
    const auto tip = [&](const Ks::ObjectPath& of) {
        const QModelIndex row = model.index(of);
        return row.siblingAtColumn(Ku::BrowserModel::eyeColumn)
            .data(Qt::ToolTipRole)
            .toString()
            .toStdString();
    };
    EXPECT_EQ(tip(path.child(second)), "Hide");
    // Only the frame is hidden. Its own tooltip then offers Show, while the bolt's says that the
    // cause is higher up in the tree.
    design->rootComponent()->instances().front()->isVisible(false);
    EXPECT_EQ(tip(path), "Show");
    EXPECT_EQ(tip(path.child(second)), "Hidden with what it belongs to");
}

TEST_F(ComponentTree, hides_what_belongs_to_another_design_only_while_that_is_edited_in_place) {
    Ks::Document* const lamp = Ks::DocumentMgr::get()->create(
        Ks::AssetTypeMgr::get()->assetType(Ks::veltraAssetType), status, L"Lamp");
    auto* const outline = lamp->activeAsset()->create<Ks::Geometry::Sketch>(
        Ks::Comp::rootComponentOf(lamp->activeAsset()), L"Outline");
    const Ks::ObjectPath place(design->insert(lamp, design->rootComponent(), {}));
    model.refresh();
    const auto toggle = [&] { model.toggleVisible({model.index(place.child(outline))}); };
    toggle();
    EXPECT_TRUE(outline->isVisible());

    Ks::EIPMgr::get()->startEditInPlace(document, place, status);
    ASSERT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    const auto recording = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(recording).isOk());
    toggle();
    Ks::TranscriptMgr::get()->endRecording();
    // The object is written as the id of the lamp's instance, then the design's name and the
    // sketch's id. With the ids 12 and 34, the quoted part is 12=Lamp/34.
    EXPECT_EQ(*Ks::FileUtil::readTextFile(recording), "Transcripting.Show false \"" +
                                                          std::to_string(place.leaf()->id()) + "=Lamp/" +
                                                          std::to_string(outline->id()) + "\"\n");
    EXPECT_FALSE(outline->isVisible());
    // The step is undone in the lamp's history, although the edit was started in the machine's
    // document.
    EXPECT_TRUE(lamp->transactionMgr()->undo());
    EXPECT_TRUE(outline->isVisible());
    Ks::EIPMgr::get()->endEditInPlace(document);
    lamp->close();
}
