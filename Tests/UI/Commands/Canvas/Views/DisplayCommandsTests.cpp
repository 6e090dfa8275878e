#include "Platform/Scene/GraphicsOptions.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Commands/CommandSearch.h"
#include "UI/Client/Framework/InputControl.h"

#include <QtGui/QMouseEvent>
#include <QtWidgets/QApplication>

using Ks::IString;

class DisplayCommands : public Tests::DesignOnCanvas {
protected:
    template <class Control>
    Control* control(const wchar_t* id) const {
        return dynamic_cast<Control*>(Ku::CmdDefUIUtility::inputControl(command(id)));
    }
    const Ks::Scene::IRenderParams& shown() const { return *canvas->view()->modelFragment()->renderParams(); }
};

TEST_F(DisplayCommands, ListsChangeWhatTheViewShowsAndFollowIt) {
    auto* const styles = control<Ku::ListControl>(L"ViewVisualStyleCommand");
    ASSERT_EQ(styles->items().size(), 6u);
    for (int style = 0; style < 6; ++style) {
        styles->choose(styles->items()[std::size_t(style)]);
        EXPECT_EQ(shown().visualStyle(), style);
    }
    Tests::run(L"KuCommands.ViewVisualStyleCmd ViewVisualStyleShaded");
    styles->handler()->onPrepareList();
    EXPECT_EQ(styles->selectedItem(), styles->items()[0]);
    Tests::run(L"Commands.Start ViewVisualStyleShadedWithEdgesHLR");
    EXPECT_EQ(shown().visualStyle(), 2) << "as its shortcut does";

    const double size = canvas->view()->getPixelSize();
    Tests::run(L"KuCommands.ViewCameraCmd ViewCameraPerspCommand");
    EXPECT_EQ(camera().projection(), Ks::Scene::EProjection::perspective);
    EXPECT_NEAR(canvas->view()->getPixelSize(), size, size * 0.01) << "the design keeps its size";
    Tests::run(L"KuCommands.ViewCameraCmd ViewCameraOrthoCommand");
}

TEST_F(DisplayCommands, MenusHoldTheSwitches) {
    auto* const effects = control<Ku::MenuControl>(L"ViewEffectCommand");
    effects->handler()->onDropDownStart();
    const auto states = [this] {
        const auto& now = shown();
        return std::vector<bool>{now.groundPlaneEnabled(),      now.groundShadowEnabled(),
                                 now.groundReflectionEnabled(), now.objectShadowEnabled(),
                                 now.ambientOcclusionEnabled(), now.antiAliasing()};
    };
    ASSERT_EQ(effects->items().size(), states().size());
    for (std::size_t i = 0; i < effects->items().size(); ++i) {
        const auto before = states();
        EXPECT_EQ(effects->items()[i]->selected, before[i]);
        effects->choose(effects->items()[i]);
        auto expected = before;
        expected[i] = !expected[i];
        EXPECT_EQ(states(), expected) << i;
        effects->choose(effects->items()[i]);
        EXPECT_EQ(states(), before) << i;
    }
    Tests::run(L"KuCommands.ViewLayoutGridOnCmd ViewLayoutGridOffCommand");
    EXPECT_FALSE(shown().layoutGrid());
    Ks::Scene::GridOptionsGroup::get()->showLayoutGrid.reset();
    EXPECT_TRUE(shown().layoutGrid()) << "views follow the option, whoever changes it";
}

TEST_F(DisplayCommands, TheCanvasIsDividedAndMadeOneAgain) {
    auto* const button = control<Ku::ListControl>(L"SplitViewCommand");
    const auto own = camera().parameters();
    button->choose(button->info());
    auto canvases = Ku::GraphicsCanvas::allCanvases();
    ASSERT_EQ(canvases.size(), 4u);
    const DrGeVector3d sights[] = {-DrGeVector3d::kZAxis, own.direction(), DrGeVector3d::kYAxis,
                                   -DrGeVector3d::kXAxis};
    for (std::size_t i = 0; i < 4; ++i)
        EXPECT_LT(canvases[i]->view()->camera()->direction().angleTo(sights[i]), 1e-6) << i;
    EXPECT_FALSE(isOffered(L"MultiViewCmd"));

    Ku::SplitViewMgr::get()->activeCanvas(canvases[2]);
    const auto front = canvases[2]->view()->camera()->parameters();
    Tests::run(L"KuCommands.ViewVisualStyleCmd ViewVisualStyleWireframe");
    EXPECT_EQ(canvases[2]->view()->modelFragment()->renderParams()->visualStyle(), 3);
    EXPECT_NE(canvases[1]->view()->modelFragment()->renderParams()->visualStyle(), 3) << "each has its own";
    Ks::Scene::GraphicsOptionGroup::get()->visualStyle.reset();
    Tests::run(L"Commands.Start SingleViewCmd");
    canvases = Ku::GraphicsCanvas::allCanvases();
    ASSERT_EQ(canvases.size(), 1u);
    EXPECT_EQ(canvases[0]->view()->camera()->parameters(), front) << "what the user worked in stays";
}

TEST_F(DisplayCommands, TheCubeLooksFromTheSideThatIsClicked) {
    auto* const cube = canvas->findChild<QWidget*>("orientationCube");
    ASSERT_TRUE(cube);
    const auto click = [cube](QPointF at) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, at, cube->mapToGlobal(at), Qt::LeftButton, Qt::NoButton, Qt::NoModifier);
            QApplication::sendEvent(cube, &event);
        }
        Tests::waitUntil([] { return !Ku::TransitionMgr::get()->isPlaying(); });
    };
    const auto sees = [this](const DrGeVector3d& direction) {
        EXPECT_LT(camera().direction().angleTo(direction), 1e-6);
    };
    const QPointF middle(cube->width() / 2.0, cube->height() / 2.0);
    click(middle + QPointF(0, 22));
    sees({0, 1, -1});  // the edge between the top, which is seen, and the front
    click(middle + QPointF(0, 20));
    sees({0, 1, 0});
    const auto before = camera().parameters();
    click({1, cube->height() - 2.0});
    EXPECT_EQ(camera().parameters(), before) << "beside the cube";
    Tests::run(L"Commands.Start HideOrientixCommand");
    EXPECT_TRUE(cube->isHidden());
    Tests::run(L"Commands.Start ShowOrientixCommand");
}

TEST_F(DisplayCommands, TheSearchFindsFitWhereThereIsAView) {
    const auto finds = [] {
        Ku::SearchItemEvent event;
        Ku::SearchItemEventSource::get()->fireWantToAddToSearchItems(event);
        return std::any_of(event.commands().begin(), event.commands().end(),
                           [](const Ku::Info* info) { return info->key() == L"FitCommand"; });
    };
    EXPECT_TRUE(finds());
    design->document->close();
    Ks::Application::get()->runPending();
    EXPECT_FALSE(finds());
}
