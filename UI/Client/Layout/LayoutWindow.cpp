/*
 * Shows a layout in a main window: palettes become panels at the sides, and the other areas go
 * into the centre or the bar at the top. `build` places everything and `fill` completes it. Later,
 * a change of an area arrives in `follow`, `arrange` decides which panels must be folded for lack
 * of room, and `sizePanels` gives the open ones their sizes. When the user drags a divider,
 * `takeSizes` brings the new sizes back. `sizes_` has the sizes that the user wants, for a window
 * of 1440 x 900, and `foldedForRoom_` tells the window's own folding from that of the user.
 */
#include "UI/Client/Layout/LayoutWindow.h"

#include "UI/Client/Layout/PanelEvents.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/StartPage.h"

#include <QtCore/QScopedValueRollback>
#include <QtGui/QHideEvent>
#include <QtWidgets/QStyle>

#include <numeric>
#include <ranges>

namespace Ku {

namespace {

// Made on first use, so that `AreaContents` objects can register while static objects are still
// being set up, in whatever order that happens. It is never deleted.
std::map<Ks::HString, AreaContents::Make>& makers() {
    static auto& instance = *new std::map<Ks::HString, AreaContents::Make>;
    return instance;
}

// A floating panel gets the left side too, since `addDockWidget` needs a side even for a panel
// that floats right afterwards.
Qt::DockWidgetArea dockArea(Area::EPlacement placement) {
    switch (placement) {
        case Area::right:
            return Qt::RightDockWidgetArea;
        case Area::top:
            return Qt::TopDockWidgetArea;
        case Area::bottom:
            return Qt::BottomDockWidgetArea;
        default:
            return Qt::LeftDockWidgetArea;
    }
}

// Both are in pixels of the screen and are not scaled with the window.
constexpr int leastPanelHeight = 200, leastCentreWidth = 480;
/// How far the width of a panel is reduced before another panel is folded.
constexpr double narrowest = 0.8;
// Only the panels on these two sides compete for room and are folded by `arrange`.
constexpr Qt::DockWidgetArea sides[] = {Qt::LeftDockWidgetArea, Qt::RightDockWidgetArea};

// On these sides the panels are stacked, so they have one width and share the height.
bool isUpright(Qt::DockWidgetArea side) {
    return side == Qt::LeftDockWidgetArea || side == Qt::RightDockWidgetArea;
}

/// The factors for sizes, which are meant for a window of 1440 x 900. Heights are a share of the window.
/// Widths only grow in wider windows.
QSizeF scaleOf(const QWidget* window) {
    // A window of 1920 x 1080 gives 1.33 and 1.2, and one of 1200 x 720 gives 1.0 and 0.8. Sizes
    // are multiplied by this when shown and divided by it when a dragged size is stored.
    return {std::max(1.0, window->width() / 1440.0), window->height() / 900.0};
}

}  // namespace

AreaContents::AreaContents(const Ks::HString& contents, Make make) {
    makers()[contents] = std::move(make);
}

// Returns null when nobody has registered the contents or the maker has made nothing. The area
// then keeps the widget it had.
QWidget* AreaContents::make(Area* area, QWidget* parent) {
    const auto found = makers().find(area->contents());
    QWidget* const widget = found != makers().end() ? found->second(area, parent) : nullptr;
    if (widget)
        area->widget(widget);
    return widget;
}

LayoutWindow::LayoutWindow(Layout* layout) : QMainWindow(nullptr, Qt::Widget), layout_(layout) {
    setObjectName("layoutWindow");
    setDockOptions(AnimatedDocks | AllowNestedDocks | AllowTabbedDocks);
    setTabPosition(Qt::AllDockWidgetAreas, QTabWidget::North);
    // Qt's menu would offer panels without contents.
    setContextMenuPolicy(Qt::NoContextMenu);
    // The side panels get the bottom corners and so reach down to the lower edge. `heightBeside`
    // relies on this, as it subtracts nothing for panels at the bottom.
    setCorner(Qt::BottomLeftCorner, Qt::LeftDockWidgetArea);
    setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
    build();
}

// While `building_` is set, `arrange` and `follow` do nothing, since they would work with a window
// that only has some of its panels.
void LayoutWindow::build() {
    building_ = true;
    auto* const middle = new QWidget(this);
    centre_ = new QVBoxLayout(middle);
    centre_->setContentsMargins(0, 0, 0, 0);
    centre_->setSpacing(0);
    setCentralWidget(middle);
    // Shown first. Qt would show it after the panels, which would take all the room.
    middle->show();
    for (Area* area : layout_->children())
        place(area);
    // Must come after the panels are made, as Qt only restores docks that already exist, which it
    // finds by their object names.
    const auto state = QByteArray::fromBase64(Ks::toQString(layout_->panelState()).toLatin1());
    if (!state.isEmpty())
        restoreState(state);
    building_ = false;
    fill();
}

// Must run before the areas are deleted: the panels and all these containers refer to them by
// plain pointers.
void LayoutWindow::clear() {
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        delete panel;
    standIns_.clear();
    sizes_.clear();
    opened_.clear();
    foldedForRoom_.clear();
    setMenuWidget(nullptr);
    // `takeCentralWidget` gives up the ownership, so the widget has to be deleted here. The
    // widgets of the centre go with it.
    delete takeCentralWidget();
}

void LayoutWindow::place(Area* area) {
    if (area->contents() == "Palette")
        return placePanel(area);
    // A frame has no widget of its own but stands for the whole centre, and its children are
    // placed there one by one.
    if (area->contents() == "Frame") {
        area->widget(centralWidget());
        for (Area* child : area->children())
            placeInCentre(child);
    } else if (area->placement() == Area::top) {
        if (QWidget* const bar = AreaContents::make(area, this))
            setMenuWidget(bar);
    } else {
        placeInCentre(area);
    }
}

void LayoutWindow::placePanel(Area* area) {
    // Every panel needs this entry, because `widthOf` and `heightsOf` use `at`, which throws when
    // there is none.
    sizes_[area] = area->size();
    auto* const panel = new PanelWindow(area, this);
    addDockWidget(dockArea(area->placement()), panel);
    panel->setFloating(area->placement() == Area::floatingPlacement);
    // Panels start hidden. `fill` passes each one to `followPanel` once all are in place.
    panel->hide();
    connect(panel, &QDockWidget::dockLocationChanged, this, &LayoutWindow::arrange);
    connect(panel, &QDockWidget::topLevelChanged, this, &LayoutWindow::arrange);
}

void LayoutWindow::followPanel(PanelWindow* panel) {
    // `arrange` folds and unfolds areas itself, and these changes come back here through the
    // layout. Without this check they would start it again.
    if (arranging_)
        return;
    const Area* const area = panel->area();
    // A panel that the user folds or closes loses its precedence. One that the window has folded
    // keeps it, and so does one that is still hidden, since `open` may have put it in front just
    // before it is shown.
    const bool isFolded = area->collapsed() && !isFoldedForRoom(area), isClosed = !area->visible();
    if (isFolded || (isClosed && !panel->isHidden()))
        std::erase(opened_, area);
    panel->follow();
    arrange();
}

void LayoutWindow::open(Area* area, bool takesKeyboard) {
    auto* const panel = qobject_cast<PanelWindow*>(area->widget());
    auto* const window = panel ? qobject_cast<LayoutWindow*>(panel->parentWidget()) : nullptr;
    if (window) {
        // The list has the latest request first and each area once. After A and then B were
        // opened, it is B, A, and opening A again makes it A, B. `arrange` gives room in this
        // order.
        std::erase(window->opened_, area);
        window->opened_.insert(window->opened_.begin(), area);
        window->foldedForRoom_.erase(area);
    }
    area->collapsed(false);
    area->update();
    // Delayed, since the menu with which the user has opened the panel is still closing, and gives the focus
    // back to the design.
    if (panel && takesKeyboard)
        QTimer::singleShot(0, panel, &PanelWindow::enter);
}

// The size that the user wants, rounded, for a window of 1440 x 900. It isn't the present size on
// the screen, which may be reduced for lack of room. Areas without a panel give their own size.
QSize LayoutWindow::ownSize(const Area* area) const {
    const auto found = sizes_.find(area);
    return found != sizes_.end() ? found->second.toSize() : area->size();
}

// Asks `isHidden` and not `isVisible`, so that panels also count while the window itself isn't
// shown yet.
std::vector<PanelWindow*> LayoutWindow::panelsOn(Qt::DockWidgetArea side) const {
    std::vector<PanelWindow*> panels;
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (!panel->isHidden() && !panel->isFloating() && dockWidgetArea(panel) == side)
            panels.push_back(panel);
    }
    return panels;
}

// Of panels that share their place as tabs, only the one in front counts, so the group needs room
// just once.
std::vector<PanelWindow*> LayoutWindow::openPanelsOn(Qt::DockWidgetArea side) const {
    std::vector<PanelWindow*> panels = panelsOn(side);
    std::erase_if(panels, [](const PanelWindow* panel) {
        // Qt moves a tabbed panel that isn't in front outside the window.
        return panel->area()->collapsed() || panel->geometry().right() < 0;
    });
    return panels;
}

// The width that a side should have, in pixels: 0 without panels, a narrow strip when none is
// open, and otherwise that of the widest open panel. Stored widths of 240 and 300 in a window 1920
// wide give 300 * 1.33 = 400.
int LayoutWindow::widthOf(Qt::DockWidgetArea side) const {
    const auto open = openPanelsOn(side);
    if (open.empty())
        return panelsOn(side).empty() ? 0 : PanelWindow::stripWidth;
    double widest = 0;
    for (const PanelWindow* panel : open)
        widest = std::max(widest, sizes_.at(panel->area()).width());
    return int(std::lround(widest * scaleOf(window()).width()));
}

// The height left for the open panels of a side. One divider is added at the start, since the loop
// subtracts one for each panel, but there is one fewer. With a height of 900, dividers of 4 and
// two panels, one of them folded to a title of 30, it is 900 + 4 - 4 - 4 - 30 = 866.
int LayoutWindow::heightBeside(Qt::DockWidgetArea side) const {
    const int line = style()->pixelMetric(QStyle::PM_DockWidgetSeparatorExtent, nullptr, this);
    int height = this->height() + line - (menuWidget() ? menuWidget()->height() : 0);
    for (const PanelWindow* panel : panelsOn(side))
        height -= line + (panel->area()->collapsed() ? panel->titleHeight() : 0);
    return height;
}

// The centre keeps 480 pixels, or half of a narrow window: 400 in one that is 800 wide.
int LayoutWindow::leastCentre() const {
    return std::min(leastCentreWidth, width() / 2);
}

// Tells whether the open panels don't fit even when the sides are reduced to 80%. With 1000 pixels
// and two sides of 300, 480 + 240 + 240 = 960 fits; with two of 330, 480 + 264 + 264 = 1008
// doesn't. Strips can't be reduced and count in full. Several open panels on a side also need 200
// pixels of height each.
bool LayoutWindow::isCrowded() const {
    int needed = leastCentre();
    for (const Qt::DockWidgetArea side : sides) {
        const int open = int(openPanelsOn(side).size());
        needed += open ? int(widthOf(side) * narrowest) : widthOf(side);
        if (open > 1 && heightBeside(side) < open * leastPanelHeight)
            return true;
    }
    return needed > width();
}

// Decides anew which panels at the left and right are open. It folds them all and opens them one
// by one in order of precedence, and a panel that makes the window crowded is folded again. The
// result doesn't depend on what was folded before, so panels open again when the window grows.
void LayoutWindow::arrange() {
    if (building_ || arranging_)
        return;
    const QScopedValueRollback arranging(arranging_, true);
    std::vector<PanelWindow*> panels;
    for (const Qt::DockWidgetArea side : sides)
        std::ranges::copy(panelsOn(side), std::back_inserter(panels));
    // Decides which panels get room first: panels with tabs, which are always open, then panels that the user
    // has asked for, the last one first. The others follow in the order of their "GivesWay".
    std::ranges::stable_sort(panels, {}, [this](const PanelWindow* panel) {
        // A panel that isn't in `opened_` gets the length of the list as its place, after all that
        // are. If only B was opened, and A has a "GivesWay" of 2 and C of 1, the order is B, C, A.
        const auto place = std::ranges::find(opened_, panel->area());
        return std::tuple(!panel->isTabbed(), place - opened_.begin(),
                          Ks::toQString(panel->area()->parameter(L"GivesWay")).toInt());
    });
    // Panels that the user has folded are left out, so that they stay folded. This must come
    // before the next loop, which empties `foldedForRoom_` and with it the only difference between
    // the two kinds of folding.
    std::erase_if(panels, [this](const PanelWindow* panel) {
        return panel->area()->collapsed() && !isFoldedForRoom(panel->area()) && !panel->isTabbed();
    });
    // Goes through all panels and not just those in the list, so that one that was folded for room
    // and is now floating or at the bottom opens again.
    for (const PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (foldedForRoom_.erase(panel->area()))
            panel->area()->collapsed(false);
    }
    // A window that isn't shown has no real size yet, so nothing is folded for room. `showEvent`
    // calls this method again.
    if (isVisible()) {
        // `isCrowded` counts the panels that are open, so all start folded. Each check then only
        // sees the panels with more precedence and the one being tried.
        for (const PanelWindow* panel : panels)
            panel->area()->collapsed(true);
        for (const PanelWindow* panel : panels) {
            panel->area()->collapsed(false);
            // Once a panel has found no room, those with "GivesWay" stay folded too, even if they would fit.
            const bool isLast = panel->area()->hasParameter(L"GivesWay") && !foldedForRoom_.empty() &&
                                std::ranges::find(opened_, panel->area()) == opened_.end();
            // The first panel stays open even in a window that is too small, so that not
            // everything is folded.
            if (panel == panels.front() || panel->isTabbed() || !(isLast || isCrowded()))
                continue;
            panel->area()->collapsed(true);
            foldedForRoom_.insert(panel->area());
        }
    }
    // The panels couldn't follow their areas during the steps above, since `followPanel` returns
    // at once while `arranging_` is set.
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        const Qt::DockWidgetArea side = dockWidgetArea(panel);
        panel->follow();
        // When no panel of a side is open, the whole side becomes a strip. At the top and bottom
        // and for floating panels there is no strip.
        panel->fold(!panel->isFloating() && isUpright(side) && openPanelsOn(side).empty());
        if (!panel->isOpen())
            panel->area()->setSize(sizes_[panel->area()].toSize());
    }
    // Delayed, since the panels have their places only after the next layout.
    if (isVisible())
        QTimer::singleShot(0, this, &LayoutWindow::sizePanels);
}

// Gives the sides their widths and the panels their heights. If the sides want more than the
// centre can spare, both are reduced by the same factor: in a window of 1000, 520 are left, so 320
// and 330 become 256 and 264. They are never widened to fill the room.
void LayoutWindow::sizePanels() {
    const double room = width() - leastCentre();
    const double squeeze = std::min(1.0, room / std::max(1, widthOf(sides[0]) + widthOf(sides[1])));
    for (const Qt::DockWidgetArea side : sides) {
        const auto open = openPanelsOn(side);
        if (open.empty())
            continue;
        // One panel is enough, because panels that are stacked on a side have the same width.
        resizeDocks({open.front()}, {int(widthOf(side) * squeeze)}, Qt::Horizontal);
        QList<int> heights;
        for (const double height : heightsOf(open))
            heights << int(std::lround(height));
        resizeDocks({open.begin(), open.end()}, heights, Qt::Vertical);
    }
    // Panels at the bottom are side by side, and Qt would make the last one very narrow.
    for (PanelWindow* panel : openPanelsOn(Qt::BottomDockWidgetArea)) {
        resizeDocks({panel}, {width()}, Qt::Horizontal);
        resizeDocks({panel}, {int(heightsOf({panel}).front())}, Qt::Vertical);
    }
}

// The heights in pixels for open panels of one side, in the same order. `open` must not be empty.
// A stored height of 0 means that the panel has no wish of its own.
std::vector<double> LayoutWindow::heightsOf(const std::vector<PanelWindow*>& open) const {
    const double scale = scaleOf(window()).height();
    std::vector<double> heights;
    for (const PanelWindow* panel : open)
        heights.push_back(sizes_.at(panel->area()).height() * scale);
    const Qt::DockWidgetArea side = dockWidgetArea(open.front());
    // Panels at the top or bottom are side by side and don't have to fill a height together, so
    // each keeps its own.
    if (!isUpright(side)) {
        std::ranges::replace(heights, 0.0, double(leastPanelHeight));
        return heights;
    }
    const double room = heightBeside(side);
    const double rest = room - std::accumulate(heights.begin(), heights.end(), 0.0);
    const auto silent = double(std::ranges::count(heights, 0.0));
    // The panels without a wish share what the others leave, but get at least 200 each. With a
    // room of 900 and wishes of 300, 0 and 0, each of the two gets 300. `silent` can't be 0 where
    // it divides, as that only happens for a height of 0.
    for (double& height : heights)
        height = height > 0 ? height : std::max<double>(leastPanelHeight, rest / silent);
    // Fits the sum to the room exactly. Wishes of 500, 500 and 0 in a room of 900 have become 500,
    // 500 and 200, and are reduced by 900 / 1200 to 375, 375 and 150.
    const double sum = std::accumulate(heights.begin(), heights.end(), 0.0);
    for (double& height : heights)
        height *= room / sum;
    return heights;
}

void LayoutWindow::panelWidth(PanelWindow* panel, int width) {
    sizes_[panel->area()].setWidth(width);
    arrange();
}

// Sets the height of a panel in pixels, and the others share the rest in proportion. If one of
// three panels of 300 gets 500, the other two get 300 * 400 / 600 = 200 each.
void LayoutWindow::panelHeight(PanelWindow* panel, int height) {
    const double scale = scaleOf(window()).height();
    const auto open = openPanelsOn(dockWidgetArea(panel));
    const auto place = std::ranges::find(open, panel);
    // A folded panel isn't in `open` and would have no entry in `heights` below.
    if (place == open.end() || panel->isFloating())
        return;
    const auto heights = heightsOf(open);
    const double own = heights[std::size_t(place - open.begin())];
    const double others = std::accumulate(heights.begin(), heights.end(), -own);
    // No share is stored below 1 pixel, since 0 would mean that the panel has no height of its
    // own. For a single panel `others` is 0, but it then isn't used.
    for (std::size_t i = 0; i < open.size(); ++i) {
        const double share = open[i] == panel ? height : heights[i] * (own + others - height) / others;
        sizes_[open[i]->area()].setHeight(std::max(1.0, share) / scale);
    }
    arrange();
}

// Stores the sizes after the user has moved a divider. Only a length that differs from the one at
// the press of the button counts, so a mere click doesn't turn reduced sizes into wanted ones.
void LayoutWindow::takeSizes() {
    // Emptied at once, so that a release without a press before it changes nothing.
    const auto before = std::exchange(grabbed_, {});
    const auto isNew = [&before](int (QSize::*length)() const) {
        return [&before, length](const PanelWindow* panel) {
            const auto found = before.find(panel);
            return found != before.end() && (found->second.*length)() != (panel->size().*length)();
        };
    };
    const QSizeF scale = scaleOf(window());
    const bool isWidthNew = std::ranges::any_of(findChildren<PanelWindow*>(), isNew(&QSize::width));
    for (const Qt::DockWidgetArea side : {sides[0], sides[1], Qt::BottomDockWidgetArea}) {
        const auto open = openPanelsOn(side);
        // Not stored for a panel that is alone at the left or right, which is always as high as the window.
        if ((open.size() > 1 || !isUpright(side)) && std::ranges::any_of(open, isNew(&QSize::height))) {
            for (const PanelWindow* panel : open)
                sizes_[panel->area()].setHeight(panel->height() / scale.height());
        }
        if (!isWidthNew || !isUpright(side))
            continue;
        // The user has changed the width of one side, but the present width of the other side is stored too.
        // In a crowded window, a side is narrower than its stored width. If the other side kept its stored
        // width, it would take back some of the room.
        const double widest = widthOf(side) / scale.width();
        // `widest` was taken before the loop, so the new widths don't influence which panels count
        // as the widest. With stored widths of 300 and 240, a drag to 350 gives 350 and 240, and a
        // drag to 200 gives 200 for both. The tolerance of 1 allows for rounding to whole pixels.
        for (const PanelWindow* panel : open) {
            QSizeF& own = sizes_[panel->area()];
            const double width = panel->width() / scale.width();
            // A panel that is stretched, since the one above or below it is wider, keeps its own width.
            own.setWidth(own.width() > widest - 1 ? width : std::min(own.width(), width));
        }
    }
}

bool LayoutWindow::event(QEvent* event) {
    // The window itself only gets mouse events between its panels, where the user changes their sizes.
    if (event->type() == QEvent::MouseButtonPress) {
        for (const PanelWindow* panel : findChildren<PanelWindow*>())
            grabbed_[panel] = panel->size();
    }
    // Qt moves the dividers in here, so the old sizes are noted before this call and the new ones
    // are read after it.
    const bool isDone = QMainWindow::event(event);
    if (event->type() == QEvent::MouseButtonRelease)
        takeSizes();
    // Qt has read the width of the dividers before this window had the name that its style is for.
    if (event->type() == QEvent::Polish) {
        QEvent styled(QEvent::StyleChange);
        QMainWindow::event(&styled);
    }
    return isDone;
}

// For each panel the title comes before the contents. Hidden and floating panels are left out, as
// `panelsOn` skips them.
QList<QWidget*> LayoutWindow::partsInReadingOrder() const {
    QList<QWidget*> parts;
    const auto add = [&](Qt::DockWidgetArea side) {
        for (const PanelWindow* panel : panelsOn(side))
            parts << panel->titleBarWidget() << panel->widget();
    };
    if (menuWidget())
        parts << menuWidget();
    add(Qt::LeftDockWidgetArea);
    parts << centralWidget();
    add(Qt::BottomDockWidgetArea);
    add(Qt::RightDockWidgetArea);
    return parts;
}

void LayoutWindow::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    // The least width of the centre depends on the window's width, so it is set again before the
    // panels get the rest.
    centralWidget()->setMinimumWidth(leastCentre());
    arrange();
    // `arrange` only sizes the panels with a delay. Doing it here too makes them follow while the
    // user is still resizing the window.
    sizePanels();
}

void LayoutWindow::showEvent(QShowEvent* event) {
    QMainWindow::showEvent(event);
    // Floating panels are windows of their own, so they have to be shown and hidden along with
    // this one.
    showFloatingPanels(true);
    arrange();
}

void LayoutWindow::hideEvent(QHideEvent* event) {
    QMainWindow::hideEvent(event);
    // A spontaneous event comes from the window system, such as when the window is minimized. Only
    // when the program hides the window are the floating panels hidden here.
    if (!event->spontaneous())
        showFloatingPanels(false);
}

void LayoutWindow::showFloatingPanels(bool shown) {
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (!panel->isFloating() || !panel->area()->visible() || !panel->hasContents())
            continue;
        // Hidden and shown again, since a panel that was shown before this window would be behind it.
        panel->hide();
        panel->setVisible(shown);
    }
}

// If nobody can make the contents yet, a start page takes the place, and `fill` replaces it later.
// Bars only get the height they need, and the other widgets share the rest.
void LayoutWindow::placeInCentre(Area* area) {
    QWidget* widget = AreaContents::make(area, centralWidget());
    if (!widget)
        widget = standIns_[area] = new StartPage(centralWidget());
    const bool isBar = area->placement() == Area::top || area->placement() == Area::bottom;
    // A single area at the left puts all widgets of the centre side by side instead of one below
    // the other.
    if (area->placement() == Area::left) {
        centre_->setDirection(QBoxLayout::LeftToRight);
        widget->setFixedWidth(area->size().width());
    }
    centre_->addWidget(widget, isBar ? 0 : 1);
    widget->setVisible(area->visible());
}

// A change anywhere inside a panel is handled by that panel, which is found by going up the tree.
// Only areas outside of panels get to the steps below.
void LayoutWindow::follow(Area* area) {
    if (building_)
        return;
    for (Area* up = area; up; up = up->parent()) {
        if (auto* const panel = qobject_cast<PanelWindow*>(up->widget()))
            return followPanel(panel);
    }
    // The widget of a frame is the centre itself, which must not be hidden with its area.
    if (area->widget() && area->widget() != centralWidget())
        area->widget()->setVisible(area->visible());
    if (auto* const contents = dynamic_cast<AreaFollower*>(area->widget()))
        contents->areaChanged();
}

// Can be called again when more contents have been registered: it tries those areas that still
// have a start page in their place.
void LayoutWindow::fill() {
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        followPanel(panel);
    // Works on a copy of the map, since entries are erased during the loop.
    for (const auto& [area, standIn] : std::map(standIns_)) {
        QWidget* const widget = AreaContents::make(area, centralWidget());
        if (!widget)
            continue;
        // `replaceWidget` returns the old layout item, which then belongs to the caller. The start
        // page itself isn't deleted by this.
        delete centre_->replaceWidget(standIn, widget);
        widget->setVisible(area->visible());
        standIn->deleteLater();
        standIns_.erase(area);
    }
}

// Brings the panels to their final sizes at once, without waiting for the event loop. The first
// round of layout requests gives the panels their places, which `sizePanels` needs, and the second
// one applies the new sizes.
void LayoutWindow::settle() {
    CommandWatch::get()->tell();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
    sizePanels();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
}

// The layout hides the area and clears its option first, so listeners find the panel already
// closed. They get the name of its area.
void LayoutWindow::closePanel(PanelWindow* panel) {
    layout_->panelClosed(panel->area());
    PanelEvent event(panel->area()->name()->name());
    PanelEventSource::get()->firePanelClosed(event);
}

PanelEventSource* PanelEventSource::get() {
    static auto* instance = new PanelEventSource;
    return instance;
}

// The counterpart of the decoding in `build`. Base64 turns Qt's binary state into text that an XML
// attribute can hold.
Ks::IString LayoutWindow::panelState() const {
    return QString::fromLatin1(saveState().toBase64()).toStdWString();
}

// The arrangement takes over the layout and deletes it in the end. Without a layout, it shows the
// default one.
Arrangement* Arrangement::make(ArrangementMgr* manager, Layout* layout) {
    return new Arrangement(manager, layout ? layout : Layout::makeDefault());
}

Arrangement::Arrangement(ArrangementMgr* manager, Layout* layout) : manager_(manager), layout_(layout) {
    layout_->arrangement_ = this;
    window_ = new LayoutWindow(layout);
}

// The manager has to forget this arrangement before it is gone. The window is deleted here, before
// the member `layout_`, because its panels refer to the areas of the layout.
Arrangement::~Arrangement() {
    manager_->remove(this);
    delete window_;
}

}  // namespace Ku
