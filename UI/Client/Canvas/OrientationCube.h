#pragma once

#include "Platform/Base/Option.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

#include <optional>

namespace Ku {

/// A small cube in the corner of a canvas that is turned like the design. A click on a side, an edge or a
/// corner shows the design from there, dragging the cube turns the design, and the house icon shows the whole
/// design from its home position.
class OrientationCube : public QWidget, public Ks::Scene::SceneEventSite, public Ks::OptionEventSite {
public:
    explicit OrientationCube(GraphicsCanvas* canvas);

    void sceneChanged(Ks::Event&) override;
    void optionValueChanged(Ks::OptionEvent& event) override;

    /// Moves the cube into its corner. Hides it on small canvases, for drawings, and if the user doesn't
    /// want it.
    void place();
    /// The direction from which a click at this point shows the design; nothing if the point isn't on the
    /// cube.
    std::optional<DrGeVector3d> sideAt(QPointF place) const;

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent*) override;
    bool eventFilter(QObject* canvas, QEvent* event) override;

private:
    struct Side {
        const char* name;
        DrGeVector3d outwards, up, right;
        QPolygonF corners;
    };
    Ks::Scene::Camera* camera() const;
    /// The sides that are visible now.
    std::vector<Side> sides() const;
    QPointF project(const DrGeVector3d& point) const;
    void lookFrom(const DrGeVector3d& side) const;

    GraphicsCanvas* const canvas_;
    std::uint64_t shown_ = 0;
    std::optional<DrGeVector3d> hovered_;
    QPoint pressedAt_, last_;
    bool dragging_ = false;
};

}  // namespace Ku
