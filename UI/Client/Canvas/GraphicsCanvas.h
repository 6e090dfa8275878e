#pragma once

#include "Platform/Base/Option.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Layout/Area.h"

#include <QtWidgets/QWidget>

class QNativeGestureEvent;

namespace Ku {

class MouseEvent;
class OrientationCube;

/// The widget that shows a view. It keeps the picture of the scene, since drawing a large design takes long.
class GraphicsCanvas : public QWidget, public Ks::Scene::SceneEventSite, public Ks::OptionEventSite {
    Q_OBJECT
public:
    GraphicsCanvas(Area* area, QWidget* parent);
    ~GraphicsCanvas() override;

    /// The canvases of the active window, in the order of its layout.
    static std::vector<GraphicsCanvas*> allCanvases();

    GraphicsView* view() const { return view_.get(); }
    void view(GraphicsView* view);
    Area* area() const { return area_; }

    /// In device-independent pixels.
    QPoint screenToClient(QPoint position) const { return mapFromGlobal(position); }

    /// Draws the scene again soon if it has changed.
    void invalidate();
    /// Sends a mouse event without a movement, so that the running command highlights the object under the
    /// mouse.
    void restartHighlighting();
    /// Applies the settings of In-canvas Render, and starts its next step if it runs in this canvas.
    void advancePhoto();
    /// The picture that In-canvas Render has made so far; null if it doesn't run in this canvas.
    const QImage* photo();
    void sceneChanged(Ks::Event&) override { invalidate(); }
    void optionValueChanged(Ks::OptionEvent& event) override;
    /// Sets the mouse cursor for all canvases. Without a value, they get the usual one.
    static void commandCursor(const std::optional<QCursor>& cursor);
    /// The picture as it is shown, in the size of the canvas, but without widgets such as the orientation
    /// cube.
    QImage picture();
    bool saveAsImage(const Ks::IString& path);

    /// Sets the owner's function that paints over the scene. An empty function removes it.
    using Painter = std::function<void(QPainter&, GraphicsCanvas&)>;
    void overlay(const void* owner, Painter painter);
    /// Does the same for all canvases, also future ones.
    static void overlayAll(const void* owner, Painter painter);

protected:
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void draw();
    void paintPerformance(QPainter& painter) const;
    MouseEvent mouseEvent(const QMouseEvent& event, int button);
    void scroll(const QWheelEvent& event, Qt::Orientation orientation);
    void gesture(const QNativeGestureEvent& event);
    void showMenu(QPoint at);

    Area* const area_;
    Ks::StrongRef<GraphicsView> view_;
    struct Drawing;
    std::unique_ptr<Drawing> drawing_;
    std::map<const void*, Painter> overlays_;
    OrientationCube* const cube_;
    QPoint pressedAt_;
    int pressed_ = 0;
    bool dragging_ = false;
};

/// Whether the view shows a drawing: a sheet of paper, which can be moved but not turned.
bool isDrawing(const GraphicsView& view);

}  // namespace Ku
