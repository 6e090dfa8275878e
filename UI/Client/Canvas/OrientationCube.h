#pragma once

#include "Platform/Base/Option.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

#include <optional>

namespace Ku {

/// A small cube in the corner of a canvas that stands as the design does. A click on a side, an edge or a
/// corner looks at the design from there, a drag turns it, and the house shows all of it from its home
/// position.
class OrientationCube : public QWidget, public Ks::Scene::SceneEventSite, public Ks::OptionEventSite {
public:
    explicit OrientationCube(GraphicsCanvas* canvas);

    void sceneChanged(Ks::Event&) override;
    void optionValueChanged(Ks::OptionEvent& event) override;

    /// In its corner of a canvas that is large enough, and shows no drawing.
    void place();
    /// From where a click at this place looks; none beside the cube.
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
    /// Those that can be seen now.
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
