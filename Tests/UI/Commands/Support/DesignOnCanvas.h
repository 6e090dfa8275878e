/*
 * Shows a design in a window and plays mouse actions on its canvas. The constructor sets a camera
 * that looks straight down, which lets tests convert points of the design to pixels by plain
 * scaling. Pending work runs after each mouse action, so a test can check the active command and
 * the selection right away.
 */
#pragma once

#include "Tests/Support/Designs.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/MouseScript.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SelectionMgr.h"

namespace Tests {

/// A window with a small design, seen from above. The canvas shows 20 centimetres along its shorter side.
class DesignOnCanvas : public OpenWindow {
protected:
    DesignOnCanvas() {
        Ku::SessionMgr::open(design->document.get())->documentSession()->activateDocument();
        canvas = Ku::SceneUtilities::getActiveGraphicsCanvas();
        EXPECT_TRUE(canvas && canvas->view());
        Ks::Scene::CameraParameters above;
        above.position = {0, 0, 50};
        // The pixel conversion in at divides by the same 20, so both must change together. It no
        // longer fits once a test moves the camera.
        above.extentsWidth = above.extentsHeight = 20;
        camera().parameters(above);
        Ks::Application::get()->runPending();
    }
    ~DesignOnCanvas() override { design.reset(); }

    Ks::Scene::Camera& camera() const { return *canvas->view()->camera(); }
    /// The pixel for a point of the design, seen from above.
    QPoint at(double x, double y) const {
        // A canvas of 800 x 600 has 600 / 20 = 30 pixels per unit, so point (2, 1) lands on pixel
        // (460, 270). The y term is subtracted because pixel rows count downwards.
        const double pixels = std::min(canvas->width(), canvas->height()) / 20.0;
        return {int(canvas->width() / 2.0 + x * pixels), int(canvas->height() / 2.0 - y * pixels)};
    }
    void mouse(Ku::MouseScript::Action action, QPoint where, int button = 0, int modifiers = 0) const {
        Ku::MouseScript::play(*canvas, action, where, button, modifiers);
        Ks::Application::get()->runPending();
    }
    void click(QPoint where, int modifiers = 0) const {
        mouse(Ku::MouseScript::down, where, Qt::LeftButton, modifiers);
        mouse(Ku::MouseScript::up, where, Qt::LeftButton, modifiers);
    }
    void drag(QPoint from, QPoint to, int button, int modifiers = 0) const {
        mouse(Ku::MouseScript::down, from, button, modifiers);
        // Moves in quarters, and the last step reaches the target exactly before the button is
        // released there.
        for (int step = 1; step <= 4; ++step)
            mouse(Ku::MouseScript::move, from + (to - from) * step / 4, button, modifiers);
        mouse(Ku::MouseScript::up, to, button, modifiers);
    }
    static Ku::CommandBase* running() { return Ku::CommandMgr::getActiveCommandManager(-1)->activeCommand(); }
    static Ks::IString runningId() {
        // Without an active command the id is empty.
        return running() ? running()->commandDefinition()->id() : Ks::IString();
    }
    static std::vector<Ks::Entity*> selected() {
        std::vector<Ks::Entity*> objects;
        for (const auto& path : Ku::SelectionMgr::activeSessionSelectionSet()->paths())
            objects.push_back(path.leaf());
        return objects;
    }

    std::unique_ptr<Design> design = std::make_unique<Design>();
    Ku::GraphicsCanvas* canvas = nullptr;
};

}  // namespace Tests
