/*
 * Renders designs in several visual styles and compares the pictures with stored sheets, one image
 * file for each style. A table of shots says which design is seen from where and which part of the
 * sheet it fills. Each picture goes through take and withFewerColors before difference compares it
 * with its part of the sheet. A separate test checks that a block far from the origin looks the
 * same as one at the origin.
 */
#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Scene/Renderer.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "Tests/Support/Designs.h"
#include "Tests/Support/TestSupport.h"

#include <QtGui/QPainter>

using namespace Ks;
using namespace Ks::Scene;

namespace {

// The name serves twice: as the name of the sheet's file and, with underscores for hyphens, as the
// name of the test.
struct Style {
    const char* name;
    int style;
};
// GoogleTest finds this function by its name and uses it to show the parameter in messages.
void PrintTo(const Style& style, std::ostream* out) {
    *out << style.name;
}

/// One of the pictures that a style's image file has side by side: what it shows, and its place there.
struct Shot {
    const wchar_t* design;
    DrGePoint3d from;
    EProjection projection;
    QRect place;
};
constexpr QSize wide(320, 200), narrow(150, 200);
using enum EProjection;
// The places lie side by side without gaps: 2 x 320 + 3 x 150 = 1090, the width of the sheet.
// Another shot needs a wider sheet.
const Shot shots[] = {
    {L"", {20, -30, 20}, perspective, {{0, 0}, wide}},
    {L"Desk Lamp", {30, -60, 35}, perspective, {{320, 0}, wide}},
    {L"Desk Lamp", {-40, 50, -8}, orthographic, {{640, 0}, narrow}},
    {L"Wall Bracket", {0, -50, 1}, orthographic, {{790, 0}, narrow}},
    {L"Wall Bracket", {30, 25, 30}, perspective, {{940, 0}, narrow}},
};

QImage take(Asset* asset, const Shot& shot, int style) {
    const auto fragment = ViewFragment::make();
    SceneAssetAdapter::of(asset)->show(fragment.get());
    const auto view = makeViewNode();
    view->addFragment(fragment.get());
    fragment->renderParams()->visualStyle(style);
    Camera& camera = *fragment->camera();
    camera.position(shot.from);
    camera.toggleProjection(shot.projection);
    // Fitting comes last, since it depends on the position and the projection. The cast keeps the
    // ratio from being cut to a whole number: 320 / 200 must be 1.6, not 1.
    camera.fit(fragment->bounds(), double(shot.place.width()) / shot.place.height());
    return Renderer::picture(*view, shot.place.size());
}

/// Reduces the colours. The difference isn't visible, and the files are a third as large.
QImage withFewerColors(QImage image) {
    image = image.convertToFormat(QImage::Format_RGB32);
    // Keeps the upper five bits of each channel and adds 4, the middle of the step: 0x98 to 0x9F
    // all become 0x9C. The largest result is 0xFC, so nothing carries into the next channel. The
    // mask also clears alpha, which the sum sets to 0xFF.
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, (image.pixel(x, y) & 0xF8F8F8) + 0xFF040404);
    return image;
}

/// The share of the pixels that look different.
double difference(const QImage& a, const QImage& b) {
    // A sheet that can't be loaded ends here too, because a copy of a null image has no size.
    if (a.size() != b.size())
        return 1;
    int different = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x) {
            const QRgb p = a.pixel(x, y), q = b.pixel(x, y);
            // Reduced colours differ in steps of 8, so one step is tolerated and two steps, 16,
            // count as different.
            different += std::max({std::abs(qRed(p) - qRed(q)), std::abs(qGreen(p) - qGreen(q)),
                                   std::abs(qBlue(p) - qBlue(q))}) > 14;
        }
    return double(different) / (a.width() * a.height());
}

struct Pictures : testing::TestWithParam<Style> {};

}  // namespace

// The folder `Pictures` has a sheet of pictures for each style. Set VELTRA_WRITE_PICTURES=<folder> to write
// new sheets, and look at them before you replace the old ones.
TEST_P(Pictures, AreAsTheyWere) {
    const Tests::Design small;
    Status status;
    const auto samples = makeSampleDesigns(Tests::newFolder(), status);
    ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
    const QString name = QString("/%1.png").arg(GetParam().name);
    const QImage known(QString::fromStdString(Tests::sourceFolder() / "Tests/Platform/Scene/Pictures") +
                       name);
    QImage sheet(1090, 200, QImage::Format_RGB32);
    QPainter painter(&sheet);
    for (const Shot& shot : shots) {
        const auto sample = std::find_if(samples.begin(), samples.end(), [&](const SampleDesign& sample) {
            return sample.name == shot.design;
        });
        Document* const document = sample == samples.end()
                                       ? small.document.get()
                                       : DocumentMgr::get()->open(ToIString(sample->file), status);
        ASSERT_TRUE(document) << ToHString(status.toString());
        const QImage picture = withFewerColors(take(document->activeAsset(), shot, GetParam().style));
        painter.drawImage(shot.place.topLeft(), picture);
        // Of the 64000 pixels of a wide picture, 64 may differ. A failure doesn't end the test, so
        // the sheet is still completed and can be written.
        EXPECT_LE(difference(picture, known.copy(shot.place)), 0.001) << "at " << shot.place.x();
        // The small design closes its own document when it is destroyed.
        if (document != small.document.get())
            document->close();
    }
    // The painter must let go of the sheet before the sheet is saved.
    painter.end();
    const QString folder = qEnvironmentVariable("VELTRA_WRITE_PICTURES");
    EXPECT_TRUE(folder.isEmpty() || sheet.save(folder + name));
}

TEST(FarPictures, LookAsThoseAtTheOrigin) {
    const StrongRef<Document> document = DesignFile::makeNew(
        DocumentMgr::get()->documentType(AssetTypeMgr::get()->assetType(veltraAssetType)->defaultDocType()),
        AssetTypeMgr::get()->assetType(veltraAssetType));
    Asset* const asset = document->activeAsset();
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
    auto* const part = adapter->newComponent(L"Part");
    asset->create<Geometry::Body>(part, L"Block")->mesh(Shapes::box({0, 0, 0}, {1, 1, 1}));
    auto* const block = adapter->insert(part, adapter->rootComponent(), {});
    const auto picture = [&] {
        const auto fragment = ViewFragment::make();
        SceneAssetAdapter::of(asset)->show(fragment.get());
        const auto view = makeViewNode();
        view->addFragment(fragment.get());
        return Renderer::picture(*view, wide);
    };
    const QImage near = picture();
    // At 3e7, neighbouring floats are 2 apart, so a block with sides of 1 would lose its shape if
    // its world coordinates were rounded to float.
    block->transform(DrGeMatrix3d::translation({3e7, -2e7, 0}));
    EXPECT_LE(difference(near, picture()), 0.001);
}

INSTANTIATE_TEST_SUITE_P(
    Styles, Pictures,
    testing::Values(Style{"shaded", Lumo::Scene::shaded},
                    Style{"shaded-hidden-edges", Lumo::Scene::shadedWithHiddenEdges},
                    Style{"shaded-visible-edges", Lumo::Scene::shadedWithVisibleEdges},
                    Style{"wireframe", Lumo::Scene::wireframe},
                    Style{"wireframe-hidden-edges", Lumo::Scene::wireframeWithHiddenEdges},
                    Style{"wireframe-visible-edges", Lumo::Scene::wireframeWithVisibleEdges}),
    [](const auto& info) {
        // GoogleTest allows only letters, digits and underscores here, so "shaded-hidden-edges"
        // becomes "shaded_hidden_edges".
        std::string name = info.param.name;
        std::replace(name.begin(), name.end(), '-', '_');
        return name;
    });
