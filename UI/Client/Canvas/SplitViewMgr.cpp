/*
 * Tracks the active canvas of each window and divides a window into several canvases.
 * `activeCanvas` reports a change through `SplitViewEventSource`, first for the canvas that is
 * left, then for the one that is entered. `updateArrangement` detaches the views, has the
 * arrangement object do its work, and restores the active canvas before it reports the result.
 * `CanvasesWidget` follows its layout area and nests splitters as the area's `SplitViewsId` asks,
 * reusing the canvases whose areas remain.
 */
#include "UI/Client/Canvas/SplitViewMgr.h"

#include "UI/Client/Canvas/SplitViewUtil.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <QtWidgets/QSplitter>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

SplitViewEventSource* SplitViewEventSource::get() {
    static auto* instance = new SplitViewEventSource;
    return instance;
}

// A negative number stands for the active window. Managers are created on first use and stay until
// the program ends, so callers may keep the pointer.
SplitViewMgr* SplitViewMgr::get(int window) {
    static auto& managers = *new std::map<int, std::unique_ptr<SplitViewMgr>>;
    const int index = window < 0 ? SessionMgr::activeSessionMgrIndex() : window;
    auto& manager = managers[index];
    if (!manager)
        manager.reset(new SplitViewMgr);
    return manager.get();
}

GraphicsCanvas* SplitViewMgr::activeCanvas() const {
    const auto canvases = GraphicsCanvas::allCanvases();
    // The canvas may still exist but no longer be listed, so it counts as active only if it is
    // found among the current ones.
    return std::find(canvases.begin(), canvases.end(), active_) != canvases.end() ? active_.data() : nullptr;
}

void SplitViewMgr::activeCanvas(GraphicsCanvas* canvas) {
    GraphicsCanvas* const previous = active_;
    if (previous == canvas)
        return;
    // Set before the events are fired, so that their handlers already see the new canvas as the
    // active one.
    active_ = canvas;
    if (previous) {
        previous->update();
        SplitViewEvent left(previous->view());
        SplitViewEventSource::get()->fireSplitViewDeactivate(left);
    }
    // A handler may have activated another canvas, or arranged the canvases anew.
    if (!canvas || active_ != canvas)
        return;
    canvas->update();
    SplitViewEvent entered(canvas->view());
    SplitViewEventSource::get()->fireSplitViewActivate(entered);
}

std::vector<GraphicsView*> SplitViewMgr::visibleViews() const {
    std::vector<GraphicsView*> views;
    for (const GraphicsCanvas* canvas : GraphicsCanvas::allCanvases()) {
        if (canvas->view())
            views.push_back(canvas->view());
    }
    return views;
}

Ks::IString SplitViewMgr::arrangementFilter() const {
    // Layouts with a single canvas and unknown ids, which count as 0, both yield an empty filter.
    const bool split = arrangement_ && canvasCount(arrangement_->arrangementFilter()) > 1;
    return split ? arrangement_->arrangementFilter() : Ks::IString();
}

int SplitViewMgr::canvasCount(std::wstring_view id) {
    static const std::map<std::wstring_view, int> counts{{L"", 1},     {L"1", 1},    {L"2H", 2},
                                                         {L"2V", 2},   {L"1H2V", 3}, {L"1V2H", 3},
                                                         {L"1H3V", 4}, {L"1V3H", 4}, {L"2x2", 4}};
    const auto found = counts.find(id);
    return found != counts.end() ? found->second : 0;
}

void SplitViewMgr::updateArrangement(const Ks::IString& id) {
    if (!arrangement_)
        return;
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases())
        canvas->view(nullptr);
    // The shell gives views to all canvases only while none of them is active.
    const QPointer<GraphicsCanvas> previous = std::exchange(active_, nullptr);
    arrangement_->updateArrangement(id);
    // `previous` becomes null if the rearrangement deleted the canvas, and then isn't found. Since
    // `active_` was cleared above, restoring it fires only the activation, without a deactivation
    // first.
    if (const auto canvases = GraphicsCanvas::allCanvases();
        std::find(canvases.begin(), canvases.end(), previous) != canvases.end())
        activeCanvas(previous);
    if (const AssetSession* const session = SessionMgr::get()->activeAssetSession())
        session->viewManager()->separateViews();
    SplitViewEvent event(activeCanvas() ? activeCanvas()->view() : nullptr);
    SplitViewEventSource::get()->fireSplitViewUpdateArrangement(event);
}

void SplitViewMgr::copyCamera() {
    for (GraphicsView* view : visibleViews())
        view->copyCamera(activeCanvas() ? activeCanvas()->view() : nullptr);
}

void SplitViewMgr::shareCamera() {
    const GraphicsView* const active = activeCanvas() ? activeCanvas()->view() : nullptr;
    for (GraphicsView* view : visibleViews())
        view->modelFragment()->camera(active ? active->camera() : nullptr);
}

void SplitViewMgr::updateViewsSize() {
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases())
        canvas->invalidate();
}

namespace {

/// The canvases of a layout, divided as its arrangement says.
class CanvasesWidget : public QWidget, public AreaFollower {
public:
    CanvasesWidget(Area* area, QWidget* parent) : QWidget(parent), area_(area) {
        setObjectName("canvases");
        auto* place = new QVBoxLayout(this);
        place->setContentsMargins(0, 0, 0, 0);
        areaChanged();
    }
    void areaChanged() override {
        const auto areas = area_->children();
        const Ks::IString id = area_->parameter(L"SplitViewsId");
        // Other changes of the area must not rebuild the splitters, since that would reset the
        // sizes the user has dragged them to.
        if (areas == shown_ && id == arrangement_)
            return;
        shown_ = areas;
        arrangement_ = id;
        // Canvases that stay are moved out of the old splitters first, because deleting `whole_`
        // also deletes all widgets still inside it.
        for (GraphicsCanvas* canvas : findChildren<GraphicsCanvas*>()) {
            if (std::find(areas.begin(), areas.end(), canvas->area()) == areas.end())
                delete canvas;
            else
                canvas->setParent(this);
        }
        delete whole_;
        layout()->addWidget(whole_ = divide(areas, id));
        // The canvases get their sizes at once, since the cameras are fitted to them next.
        whole_->show();
        layout()->activate();
    }

private:
    QWidget* canvas(Area* area) {
        // A reused canvas needs `show`, since Qt hides a widget when its parent changes.
        for (GraphicsCanvas* existing : findChildren<GraphicsCanvas*>()) {
            if (existing->area() == area)
                return existing->show(), existing;
        }
        auto* made = new GraphicsCanvas(area, this);
        area->widget(made);
        return made;
    }
    QSplitter* split(Qt::Orientation orientation, const std::vector<QWidget*>& widgets) {
        auto* splitter = new QSplitter(orientation, this);
        splitter->setHandleWidth(2);
        splitter->setChildrenCollapsible(false);
        for (QWidget* widget : widgets)
            splitter->addWidget(widget);
        // `QSplitter` scales these numbers to the space it has, so equal ones give equal parts.
        splitter->setSizes(QList<int>(qsizetype(widgets.size()), 1000));
        connect(splitter, &QSplitter::splitterMoved, [] { SplitViewUtil::get()->cacheSizes(); });
        return splitter;
    }
    /// `ISplitViewArrangement` explains the ids.
    QWidget* divide(const std::vector<Area*>& areas, const Ks::IString& id) {
        using Widgets = std::vector<QWidget*>;
        const auto row = [this](const Widgets& parts) { return split(Qt::Horizontal, parts); };
        const auto column = [this](const Widgets& parts) { return split(Qt::Vertical, parts); };
        Widgets parts;
        for (Area* area : areas)
            parts.push_back(canvas(area));
        // One canvas also ends up here, as a row with a single part.
        if (parts.size() < 3)
            return id == L"2V" ? column(parts) : row(parts);
        if (id == L"2x2" && parts.size() == 4)
            return column({row({parts[0], parts[1]}), row({parts[2], parts[3]})});
        // The first canvas gets one half and the rest share the other. With `1H3V` and four
        // canvases, the first is on the left and three are stacked on the right; with `1V3H`, the
        // first is on top and three stand side by side below. Other ids with three or more
        // canvases are divided like the latter.
        const Widgets others(parts.begin() + 1, parts.end());
        const bool isBeside = id == L"1H2V" || id == L"1H3V";
        return isBeside ? row({parts[0], column(others)}) : column({parts[0], row(others)});
    }

    Area* const area_;
    // The areas and the id of the last division, kept to recognize changes that don't affect it.
    std::vector<Area*> shown_;
    Ks::IString arrangement_;
    QWidget* whole_ = nullptr;
};

const AreaContents graphicsCanvases{
    "GraphicsCanvases", [](Area* area, QWidget* parent) { return new CanvasesWidget(area, parent); }};

}  // namespace
}  // namespace Ku
