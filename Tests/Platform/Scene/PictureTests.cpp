#include "Platform/Scene/Renderer.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "Tests/Support/Designs.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;
using namespace Ks::Scene;

namespace {

struct Shot {
    const char* name;
    int style;
    DrGePoint3d from;
    EProjection projection;
    QSize size;
};

void PrintTo(const Shot& shot, std::ostream* out) { *out << shot.name; }

/// A part of the pixels that a person would call different.
double difference(const QImage& a, const QImage& b) {
    if (a.size() != b.size())
        return 1;
    int different = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x) {
            const QColor p = a.pixelColor(x, y), q = b.pixelColor(x, y);
            different += std::max({std::abs(p.red() - q.red()), std::abs(p.green() - q.green()),
                                   std::abs(p.blue() - q.blue())}) > 12;
        }
    return double(different) / (a.width() * a.height());
}

struct Pictures : testing::TestWithParam<Shot> {};

}  // namespace

// The pictures lie beside this file. A run with VELTRA_WRITE_PICTURES=<folder> writes them anew: look at them first.
TEST_P(Pictures, AreAsTheyWere) {
    const Shot& shot = GetParam();
    const Tests::Design design;
    const auto fragment = ViewFragment::make();
    SceneAssetAdapter::of(design.asset)->show(fragment.get());
    const auto view = makeViewNode();
    view->addFragment(fragment.get());
    fragment->renderParams()->visualStyle(shot.style);
    Camera& camera = *fragment->camera();
    camera.position(shot.from);
    camera.toggleProjection(shot.projection);
    camera.fit(fragment->bounds(), double(shot.size.width()) / shot.size.height());

    const QImage picture = Renderer::picture(*view, shot.size);
    const QString name = QString("/%1.png").arg(shot.name);
    if (const QString folder = qEnvironmentVariable("VELTRA_WRITE_PICTURES"); !folder.isEmpty()) {
        ASSERT_TRUE(picture.save(folder + name));
        return;
    }
    const QImage known(QString::fromStdString(Tests::sourceFolder() / "Tests/Platform/Scene/Pictures") + name);
    const double off = difference(picture, known.convertToFormat(picture.format()));
    EXPECT_LE(off, 0.001);
}

constexpr QSize wide(320, 200), high(150, 200);
using enum EProjection;
INSTANTIATE_TEST_SUITE_P(
    Styles, Pictures,
    testing::Values(Shot{"shaded", Lumo::Scene::shaded, {20, -30, 20}, perspective, wide},
                    Shot{"shaded-hidden-edges", Lumo::Scene::shadedWithHiddenEdges, {-20, -30, 12}, perspective, wide},
                    Shot{"shaded-visible-edges", Lumo::Scene::shadedWithVisibleEdges, {20, -30, 20}, perspective, wide},
                    Shot{"shaded-front", Lumo::Scene::shadedWithVisibleEdges, {0, -50, 1}, orthographic, high},
                    Shot{"wireframe", Lumo::Scene::wireframe, {20, -30, 20}, orthographic, wide},
                    Shot{"wireframe-hidden-edges", Lumo::Scene::wireframeWithHiddenEdges, {20, 30, 20}, perspective, high},
                    Shot{"wireframe-visible-edges", Lumo::Scene::wireframeWithVisibleEdges, {20, -30, 20}, orthographic,
                         high}),
    [](const auto& info) {
        std::string name = info.param.name;
        std::replace(name.begin(), name.end(), '-', '_');
        return name;
    });
