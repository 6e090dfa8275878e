/*
 * Keeps a picture of the view's scene and repaints the widget from it, so that overlays and focus
 * changes cost no new drawing of the scene. A changed revision or size makes draw() render a quick
 * picture, which a timer then refines in steps; while In-canvas Render runs here, its traced
 * picture takes the place of both. Overlays, the performance box and the frame are painted over
 * that. Mouse, wheel and pinch input goes to the shared MouseEventSource, after clicks and drags
 * have been told apart. A static list of the living canvases serves the functions that address
 * them together.
 */
#include "UI/Client/Canvas/GraphicsCanvas.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Scene/Environments.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/Photo/LivePhoto.h"
#include "Platform/Scene/Photo/Luxtrace.h"
#include "Platform/Scene/Renderer.h"
#include "UI/Client/Canvas/DragDropEvents.h"
#include "UI/Client/Canvas/GroundMarks.h"
#include "UI/Client/Canvas/MouseScript.h"
#include "UI/Client/Canvas/OrientationCube.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Canvas/TouchGestures.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>

namespace Ku {

struct GraphicsCanvas::Drawing {
    Ks::Scene::Renderer renderer;
    QImage picture;
    QSize size;
    // The scene revision that the picture shows. Zero is stored wherever the next draw() must not
    // reuse the picture.
    std::uint64_t revision = 0;
    QBasicTimer refining;
    double milliseconds = 0;
    /// Replaces the renderer while In-canvas Render runs in this canvas.
    std::unique_ptr<Ks::Scene::LivePhoto> photo;
};

bool isDrawing(const GraphicsView& view) {
    const auto* const design = dynamic_cast<const AssetGraphicsView*>(&view);
    return design && design->assetSession()->asset()->assetTypeIdentifier() == Ks::drawingAssetType;
}

namespace {

// The constructor adds a canvas and the destructor removes it, so the pointers stay valid. The
// vector itself is never deleted, so canvases that are destroyed late during exit can still use
// it.
std::vector<GraphicsCanvas*>& canvases() {
    static auto& instance = *new std::vector<GraphicsCanvas*>;
    return instance;
}

void paintMarks(QPainter& painter, GraphicsCanvas& canvas) {
    paintGridNumbers(painter, canvas);
    paintSurfaceNormals(painter, canvas);
}

// A new canvas starts with a copy of this map. The null owner stands for the built-in marks, so a
// call of overlayAll() with a null owner would replace or remove them.
std::map<const void*, GraphicsCanvas::Painter>& commonOverlays() {
    static auto& instance = *new std::map<const void*, GraphicsCanvas::Painter>{{nullptr, paintMarks}};
    return instance;
}

/// Designs have the colours of the theme, or a background that the user has chosen. Drawings are dark lines
/// on white paper.
Ks::Scene::ViewColors colorsOf(const GraphicsView& view) {
    const auto color = [](const char* name) {
        return ToolbarFramework::Utility::toColor(Theme::get()->color(name));
    };
    Ks::Scene::ViewColors colors;
    colors.top = color("canvas-top");
    colors.bottom = color("canvas-bottom");
    colors.grid = color("quiet");
    colors.edge = color("text");
    colors.selection = color("accent");
    if (isDrawing(view)) {
        colors.top = colors.bottom = {1, 1, 1};
        // The theme's text colour may be light, which would be hard to see on white, so edges go
        // back to the default.
        colors.edge = Ks::Scene::ViewColors().edge;
    }
    // The highlight is a lighter form of the selection's colour.
    const auto light = [](float part) { return part + (1 - part) * 0.45f; };
    // Each channel moves 45 % of the way to white: 0.2 becomes 0.2 + 0.8 * 0.45 = 0.56, and 1
    // stays 1.
    colors.highlight = {light(colors.selection.red), light(colors.selection.green),
                        light(colors.selection.blue)};
    return isDrawing(view) ? colors : Ks::Scene::IEnvironment::surround(colors);
}

/// Whether the canvas shows how long painting takes. Drawings don't, since they have no command to hide it.
bool isMeasured(GraphicsView* view) {
    const auto* const design = Ks::query<AssetGraphicsView>(view);
    return design && design->assetSession()->isModelingAsset() &&
           UIBaseOptionGroup::get()->wantToShowPerformanceOverlay();
}

}  // namespace

GraphicsCanvas::GraphicsCanvas(Area* area, QWidget* parent)
    : QWidget(parent),
      area_(area),
      drawing_(std::make_unique<Drawing>()),
      overlays_(commonOverlays()),
      cube_(new OrientationCube(this)) {
    setObjectName("graphicsCanvas");
    DragDropEventSource::get()->watch(this);
    // paintEvent() covers the whole rectangle with the picture or the gradient, so Qt needn't
    // erase the background first.
    setAttribute(Qt::WA_OpaquePaintEvent);
    // Without tracking, Qt sends movements only while a button is down, and nothing could be
    // highlighted under a resting hand.
    setMouseTracking(true);
    setFocusPolicy(Qt::StrongFocus);
    setMinimumSize(120, 80);
    canvases().push_back(this);
    Ks::Scene::SceneEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
    connect(ToolbarFramework::Utility::UIRefreshNotifier::get(),
            &ToolbarFramework::Utility::UIRefreshNotifier::uiRefreshed, this, [this] {
                if (view_)
                    view_->viewNode()->colors(colorsOf(*view_));
                update();
            });
}

GraphicsCanvas::~GraphicsCanvas() {
    std::erase(canvases(), this);
    // The view is reference-counted and may outlive the canvas, so its pointer back must be
    // cleared, but not if another canvas has taken the view over.
    if (view_ && view_->canvas_ == this)
        view_->canvas_ = nullptr;
}

std::vector<GraphicsCanvas*> GraphicsCanvas::allCanvases() {
    std::vector<GraphicsCanvas*> shown;
    const Arrangement* arrangement = WorkspaceWindow::activeArrangement();
    if (!arrangement)
        return shown;
    // The outer loop runs over the areas, since their order is that of the result; the static list
    // is in the order of creation.
    for (const Area* area : arrangement->layout()->graphicsCanvasAreas()) {
        for (GraphicsCanvas* canvas : canvases()) {
            if (canvas->area_ == area)
                shown.push_back(canvas);
        }
    }
    return shown;
}

void GraphicsCanvas::view(GraphicsView* view) {
    if (view_.get() == view)
        return;
    if (view_ && view_->canvas_ == this)
        view_->canvas_ = nullptr;
    // The new reference is taken before the former canvas gives up its own below, so the view
    // can't be destroyed in between. That call also clears `canvas_`, so it must come before this
    // canvas is entered there.
    view_ = view;
    if (view) {
        // Only one canvas can show a view, so the former one no longer does.
        if (view->canvas_ && view->canvas_ != this)
            view->canvas_->view(nullptr);
        view->canvas_ = this;
        cube_->place();
        view->viewNode()->colors(colorsOf(*view_));
    }
    // The stored revision counted the changes of the former view, so it says nothing about the new
    // one.
    drawing_->revision = 0;
    drawing_->photo.reset();
    update();
}

void GraphicsCanvas::invalidate() {
    if (view_ && view_->viewNode()->pictureRevision() != drawing_->revision)
        update();
}

void GraphicsCanvas::restartHighlighting() {
    // During a press or a drag, an additional movement could disturb the running command.
    if (!underMouse() || pressed_)
        return;
    MouseEvent rests(this, QCursor::pos(), mapFromGlobal(QCursor::pos()), 0, 0);
    MouseEventSource::get()->fireMouseMove(rests);
}

void GraphicsCanvas::optionValueChanged(Ks::OptionEvent& event) {
    // Events from before the change are ignored, since the colours would still be computed from
    // the former value.
    if (view_ && event.timing() != Ks::Event::before &&
        event.option()->group() == Ks::Scene::GraphicsOptionGroup::get()) {
        view_->viewNode()->colors(colorsOf(*view_));
        update();
    }
}

void GraphicsCanvas::commandCursor(const std::optional<QCursor>& cursor) {
    for (GraphicsCanvas* canvas : canvases()) {
        if (cursor)
            canvas->setCursor(*cursor);
        else
            canvas->unsetCursor();
    }
}

void GraphicsCanvas::advancePhoto() {
    const bool wasTraced = bool(drawing_->photo);
    // A QImage gets another cache key when its pixels change, so comparing keys detects a new
    // picture cheaply. The key is read first because photo() below can create or drop the
    // LivePhoto.
    const qint64 before = wasTraced ? drawing_->photo->picture().cacheKey() : 0;
    const auto* const photo = this->photo();
    if (photo)
        drawing_->photo->advance();
    // Repaints if the traced picture is new, or if tracing has just ended and the usual picture
    // must come back.
    if (photo ? photo->cacheKey() != before : wasTraced)
        update();
}

const QImage* GraphicsCanvas::photo() {
    auto& photo = drawing_->photo;
    if (!view_ || !view_->modelFragment() || view_->viewNode() != Ks::Scene::LuxtraceSettings::get()->view) {
        // The traced picture is still in `drawing_`, and the scene may not have changed since.
        // Zero makes draw() replace it nevertheless.
        if (std::exchange(photo, nullptr))
            drawing_->revision = 0;
        return nullptr;
    }
    if (!photo)
        photo = std::make_unique<Ks::Scene::LivePhoto>([this] { update(); });
    photo->follow(*view_->viewNode(), size() * devicePixelRatioF());
    return &photo->picture();
}

void GraphicsCanvas::draw() {
    const double scale = devicePixelRatioF();
    const QSize size = this->size() * scale;
    // The traced picture improves while the scene's revision stays the same, so this path doesn't
    // test whether the revision has changed.
    if (const QImage* const traced = photo()) {
        drawing_->refining.stop();
        // Storing the revision keeps invalidate() from asking for a repaint when the scene is
        // unchanged.
        drawing_->revision = view_->viewNode()->pictureRevision();
        drawing_->picture = Ks::Scene::Renderer::withOverlays(*view_->viewNode(), size, *traced, scale);
        return;
    }
    const auto revision = view_->viewNode()->pictureRevision();
    // The size is in device pixels, so a move to a screen with another scale also leads to a new
    // picture: 400 x 300 gives 600 x 450 at a scale of 1.5.
    if (revision == drawing_->revision && size == drawing_->size)
        return;
    drawing_->revision = revision;
    drawing_->size = size;
    QElapsedTimer clock;
    clock.start();
    drawing_->picture = drawing_->renderer.draw(*view_->viewNode(), size, scale);
    // Measures the first, quick drawing without its refinement: 12,500,000 ns become 12.5 ms.
    drawing_->milliseconds = double(clock.nsecsElapsed()) / 1e6;
    // Refined only after a pause, since a view that moves needs a new picture before this one is refined.
    constexpr int untilAtRest = 30;
    drawing_->refining.start(untilAtRest, this);
}

void GraphicsCanvas::timerEvent(QTimerEvent* event) {
    // The timer repeats until it is stopped, so every path below either stops it or starts it
    // again with the interval that fits the case.
    if (event->timerId() != drawing_->refining.timerId())
        return QWidget::timerEvent(event);
    if (!isVisible()) {
        // Nobody sees the picture, and refining it would slow down the page that covers the canvas. The
        // canvas is drawn again when it is shown.
        drawing_->revision = 0;
        drawing_->refining.stop();
        return;
    }
    // The user waits for the long work, so it has priority over a smoother picture.
    constexpr int untilLookingAgain = 50;
    if (Ks::LongWork::isRunning())
        return drawing_->refining.start(untilLookingAgain, this);
    const auto before = drawing_->picture.cacheKey();
    // Between the steps, the event loop has time for the pages, which need many of its rounds.
    constexpr int untilNextStep = 5;
    if (drawing_->renderer.refine(drawing_->picture))
        drawing_->refining.start(untilNextStep, this);
    else
        drawing_->refining.stop();
    // The paint event calls draw(), which returns early because revision and size are the same,
    // and so keeps the refined picture.
    if (drawing_->picture.cacheKey() != before)
        update();
}

void GraphicsCanvas::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    if (view_) {
        draw();
        painter.setRenderHint(QPainter::SmoothPixmapTransform, bool(drawing_->photo));
        // The picture has device pixels but the rectangle has logical ones. Drawing into the
        // rectangle maps them one to one: 600 x 450 pixels fill 400 x 300 units at a scale of 1.5.
        painter.drawImage(rect(), drawing_->picture);
    } else {
        QLinearGradient gradient(0, 0, 0, height());
        gradient.setColorAt(0, Theme::get()->color("canvas-top"));
        gradient.setColorAt(1, Theme::get()->color("canvas-bottom"));
        painter.fillRect(rect(), gradient);
    }
    painter.setRenderHint(QPainter::Antialiasing);
    // The loop runs over a copy, since an overlay may add or remove overlays while it paints. The
    // order is that of the owners' addresses, not of registration, so overlays can't rely on being
    // above one another.
    for (const auto& [owner, overlay] : std::map(overlays_)) {
        // Keeps the pen, clipping or transformation of one overlay from reaching the next.
        painter.save();
        overlay(painter, *this);
        painter.restore();
    }
    if (isMeasured(view_.get()))
        paintPerformance(painter);
    // With a single canvas there is nothing to tell apart, so the active one gets no frame.
    const bool isChosen = SplitViewMgr::get()->activeCanvas() == this && allCanvases().size() > 1;
    // The frame shows keyboard users where the focus is. It isn't needed for the mouse.
    const bool isReached = hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange);
    if (isChosen || isReached) {
        painter.setPen(QPen(Theme::get()->color("accent"), 2));
        painter.setBrush(Qt::NoBrush);
        // The pen is 2 wide and centred on the path, so the path is moved inwards by 1. In a
        // canvas of 400 x 300 it runs from (1, 1) to (399, 299), and the frame ends exactly at the
        // edge.
        painter.drawRect(rect().adjusted(1, 1, -1, -1));
    }
}

void GraphicsCanvas::paintPerformance(QPainter& painter) const {
    // The lower limit prevents a division by zero before the first measurement. A time of 12.5 ms
    // gives 80 pictures a second, and 0 gives 100000.
    const double time = std::max(0.01, drawing_->milliseconds);
    const QString text =
        clientText("PaintingTime", "%1 ms, %2 pictures a second").arg(time, 0, 'f', 1).arg(int(1000 / time));
    // The additional size leaves a margin of 8 pixels at the left and right of the text, and of 4
    // above and below.
    QRect place(QPoint(12, 0), fontMetrics().size(0, text) + QSize(16, 8));
    // At the bottom, since banners are at the top.
    place.moveBottom(height() - 12);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Theme::get()->color("raised"));
    painter.drawRoundedRect(place, 4, 4);
    painter.setPen(Theme::get()->color("text"));
    painter.drawText(place, Qt::AlignCenter, text);
}

void GraphicsCanvas::overlay(const void* owner, Painter painter) {
    if (painter)
        overlays_[owner] = std::move(painter);
    else
        overlays_.erase(owner);
    update();
}

void GraphicsCanvas::overlayAll(const void* owner, Painter painter) {
    for (GraphicsCanvas* canvas : canvases())
        canvas->overlay(owner, painter);
    // The canvases above got copies. The function is moved only here, after its last use by them.
    if (painter)
        commonOverlays()[owner] = std::move(painter);
    else
        commonOverlays().erase(owner);
}

QImage GraphicsCanvas::picture() {
    QImage image(size(), QImage::Format_RGB32);
    // Qt's default flags include DrawChildren, which would also paint the orientation cube.
    render(&image, {}, {}, DrawWindowBackground);
    return image;
}

bool GraphicsCanvas::saveAsImage(const Ks::IString& path) {
    return picture().save(Ks::toQString(path));
}

void GraphicsCanvas::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    update();
}

MouseEvent GraphicsCanvas::mouseEvent(const QMouseEvent& event, int button) {
    return {this, event.globalPosition().toPoint(), event.position().toPoint(), button,
            int(event.modifiers())};
}

void GraphicsCanvas::mousePressEvent(QMouseEvent* event) {
    // The user has turned to the mouse, so the focus frame disappears with the repaint.
    window()->setAttribute(Qt::WA_KeyboardFocusChange, false);
    update();
    MouseScript::activate(*this);
    // Another button that is pressed during a drag doesn't begin a drag of its own.
    if (event->buttons() == event->button()) {
        // Holds the button that began the press until its release, and is 0 otherwise. Later
        // buttons still fire their own mouse down.
        pressed_ = int(event->button());
        pressedAt_ = event->position().toPoint();
        dragging_ = false;
    }
    MouseEvent down = mouseEvent(*event, int(event->button()));
    MouseEventSource::get()->fireMouseDown(down);
}

void GraphicsCanvas::mouseMoveEvent(QMouseEvent* event) {
    // Sites can run commands that destroy this canvas, so `alive` is tested after events are fired
    // and before members are used again.
    const QPointer<GraphicsCanvas> alive(this);
    // A dialog that has opened meanwhile got the release event, so the canvas handles the release now.
    if (pressed_ && !event->buttons()) {
        // The real place of the release is unknown, so it is reported at the last place known from
        // the press or the drag.
        QMouseEvent release(QEvent::MouseButtonRelease, pressedAt_, mapToGlobal(pressedAt_),
                            Qt::MouseButton(pressed_), Qt::NoButton, event->modifiers());
        mouseReleaseEvent(&release);
        if (!alive)
            return;
    }
    // Built after the release that may have been made up above, so that the event then carries no
    // button.
    MouseEvent moved = mouseEvent(*event, pressed_);
    auto* source = MouseEventSource::get();
    // The distance is the sum of both directions. With a limit of 10, a movement by (6, 3) still
    // counts as a click, and one by (6, 5) begins a drag.
    const bool far =
        (event->position().toPoint() - pressedAt_).manhattanLength() >= QApplication::startDragDistance();
    if (pressed_ && !dragging_ && far) {
        dragging_ = true;
        // The drag begins where the button was pressed, not where the limit was exceeded, so that
        // sites find the object that the user has grabbed.
        QMouseEvent start(QEvent::MouseMove, pressedAt_, mapToGlobal(pressedAt_), event->button(),
                          event->buttons(), event->modifiers());
        MouseEvent begin = mouseEvent(start, pressed_);
        source->fireMouseDragBegin(begin);
    }
    if (alive && dragging_) {
        // From here on, this is the latest place of the drag, which a release made up later will
        // use.
        pressedAt_ = event->position().toPoint();
        source->fireMouseDrag(moved);
    } else if (alive) {
        source->fireMouseMove(moved);
    }
    if (alive)
        source->fireMouseMoveGlobal(moved);
}

void GraphicsCanvas::mouseReleaseEvent(QMouseEvent* event) {
    const QPointer<GraphicsCanvas> alive(this);
    MouseEvent up = mouseEvent(*event, int(event->button()));
    const bool isFirst = int(event->button()) == pressed_;
    // The end of the drag comes before the mouse up, so sites can finish the drag first. Releasing
    // another button fires the mouse up alone.
    if (dragging_ && isFirst)
        MouseEventSource::get()->fireMouseDragEnd(up);
    if (alive)
        MouseEventSource::get()->fireMouseUp(up);
    if (!alive || !isFirst)
        return;
    const bool clicked = !std::exchange(dragging_, false);
    // The state is reset before the menu opens, since the menu runs an event loop of its own, in
    // which the canvas can get further events.
    pressed_ = 0;
    if (clicked && event->button() == Qt::RightButton)
        showMenu(event->globalPosition().toPoint());
}

void GraphicsCanvas::leaveEvent(QEvent* event) {
    QWidget::leaveEvent(event);
    // There is no object under the mouse any more, even if the mouse has moved onto a menu.
    if (const AssetSession* const session = SessionMgr::get()->activeAssetSession())
        session->selectionManager()->highlightSet()->clear();
}

void GraphicsCanvas::mouseDoubleClickEvent(QMouseEvent* event) {
    // Qt sends this event in place of the second press, so `pressed_` stays 0: a movement that
    // follows begins no drag, and the release only fires a mouse up.
    MouseEvent twice = mouseEvent(*event, int(event->button()));
    MouseEventSource::get()->fireMouseDoubleClick(twice);
}

void GraphicsCanvas::wheelEvent(QWheelEvent* event) {
    event->accept();
    MouseScript::activate(*this);
    const QPoint by = event->angleDelta();
    // The larger movement goes first, and equal ones count as vertical. A turn by (30, -120)
    // scrolls vertically by -120, and then horizontally by 30 if the touchpad option is on;
    // otherwise the 30 is dropped.
    const bool upright = std::abs(by.y()) >= std::abs(by.x());
    scroll(*event, upright ? Qt::Vertical : Qt::Horizontal);
    // Sites get a second event for the other direction, since fingers can move the view in both at once.
    if (by.x() && by.y() && UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures())
        scroll(*event, upright ? Qt::Horizontal : Qt::Vertical);
}

void GraphicsCanvas::scroll(const QWheelEvent& event, Qt::Orientation orientation) {
    const int by = orientation == Qt::Vertical ? event.angleDelta().y() : event.angleDelta().x();
    MouseEvent turned(this, event.globalPosition().toPoint(), event.position().toPoint(), 0,
                      int(event.modifiers()), by, orientation);
    MouseEventSource::get()->fireMouseScroll(turned);
}

bool GraphicsCanvas::event(QEvent* event) {
    // QWidget has no handler of its own for native gestures, so they are picked out here.
    if (event->type() != QEvent::NativeGesture)
        return QWidget::event(event);
    gesture(*static_cast<QNativeGestureEvent*>(event));
    return true;
}

void GraphicsCanvas::gesture(const QNativeGestureEvent& event) {
    if (event.gestureType() == Qt::BeginNativeGesture || event.gestureType() == Qt::EndNativeGesture)
        return TouchGestures::active(event.gestureType() == Qt::BeginNativeGesture);
    // Other gestures, such as rotation, have no effect, although event() reports them as handled.
    if (event.gestureType() != Qt::ZoomNativeGesture)
        return;
    MouseScript::activate(*this);
    // Sites get the pinch as a turn of the wheel that has the same effect.
    MouseEvent pinched(this, event.globalPosition().toPoint(), event.position().toPoint(), 0,
                       int(event.modifiers()), int(std::lround(event.value() * 1200)), Qt::Vertical, true);
    // A pinch that enlarges by 0.1 becomes 0.1 * 1200 = 120, which is one notch of a usual wheel.
    // The last argument tells sites that it was a pinch.
    MouseEventSource::get()->fireMouseScroll(pinched);
}

void GraphicsCanvas::contextMenuEvent(QContextMenuEvent* event) {
    // For the mouse, the menu opens at the button's release, since a drag may begin.
    if (event->reason() != QContextMenuEvent::Mouse)
        showMenu(event->globalPos());
}

void GraphicsCanvas::showMenu(QPoint at) {
    QMenu menu;  // not a child of the canvas, which the chosen command may destroy
    Menus::fillContextMenu(&menu, CommandContext::activeContext(CommandContext::contextMenu));
    // The canvas may be gone when exec() returns, so nothing here uses it afterwards. Callers must
    // do the same, or test a QPointer.
    if (!menu.isEmpty())
        menu.exec(at);
}

void GraphicsCanvas::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        update();
}

}  // namespace Ku
