#include "UI/Client/Layout/LayoutWindow.h"

#include "Platform/Base/StringTable.h"
#include "UI/Client/Layout/PanelEvents.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Client/Windows/StartPage.h"

#include <QtCore/QScopedValueRollback>
#include <QtGui/QHideEvent>
#include <QtGui/QPainter>
#include <QtGui/QWindow>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QStyle>
#include <QtWidgets/QToolButton>

#include <ranges>

namespace Ku {

namespace {

std::map<Ks::HString, AreaContents::Make>& makers() {
    static auto& instance = *new std::map<Ks::HString, AreaContents::Make>;
    return instance;
}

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

QToolButton* titleButton(const char* icon, const QString& text, QWidget* parent) {
    auto* button = new QToolButton(parent);
    button->setIcon(Icons::named(icon));
    button->setIconSize(QSize(16, 16));
    button->setToolTip(text);
    button->setAccessibleName(text);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

/// Titles stand in the layout files in English, which is also their key.
QString titleOf(const Area* area) {
    const Ks::HString title = Ks::ToHString(area->parameter(L"Title"));
    return Ks::toQString(Ks::StringTable::getLocalizedString("KuCommands", title, title));
}

/// A folded panel's name along the edge of the window. A click opens the panel.
class PanelStrip : public QAbstractButton {
public:
    static constexpr int width = 28;

    explicit PanelStrip(QWidget* parent) : QAbstractButton(parent) {
        setObjectName("panelStrip");
        setAttribute(Qt::WA_Hover);
        setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
        QFont bold = font();
        bold.setWeight(QFont::DemiBold);
        setFont(bold);
    }
    QSize sizeHint() const override { return {width, 40 + fontMetrics().horizontalAdvance(text())}; }

private:
    void paintEvent(QPaintEvent*) override {
        const Theme& theme = *Theme::get();
        QPainter painter(this);
        painter.fillRect(rect(), theme.color(underMouse() || hasFocus() ? "hover" : "surface"));
        const bool isRight = mapTo(window(), QPoint()).x() > window()->width() / 2;
        QIcon(isRight ? ":/veltra/styles/arrow-left.svg" : ":/veltra/styles/arrow-right.svg")
            .paint(&painter, QRect((width - 16) / 2, 8, 16, 16));
        painter.translate(width / 2, 32);
        painter.rotate(90);
        painter.setPen(theme.color("text"));
        painter.drawText(QRect(0, -width / 2, height() - 32, width), Qt::AlignLeft | Qt::AlignVCenter,
                         text());
    }
};

/// What a panel needs at least, and what the centre should keep.
constexpr int leastPanelWidth = 160, leastPanelHeight = 200, leastCentreWidth = 480;

bool isUpright(Qt::DockWidgetArea side) {
    return side == Qt::LeftDockWidgetArea || side == Qt::RightDockWidgetArea;
}

}  // namespace

AreaContents::AreaContents(const Ks::HString& contents, Make make) {
    makers()[contents] = std::move(make);
}

QWidget* AreaContents::make(Area* area, QWidget* parent) {
    const auto found = makers().find(area->contents());
    QWidget* const widget = found != makers().end() ? found->second(area, parent) : nullptr;
    if (widget)
        area->widget(widget);
    return widget;
}

PanelWindow::PanelWindow(Area* area, QWidget* parent)
    : QDockWidget(parent),
      area_(area),
      title_(new QWidget(this)),
      text_(new QLabel(title_)),
      strip_(new PanelStrip(this)),
      contents_(new QFrame(this)) {
    setObjectName(QString::fromStdString(area->name()->name()));
    setAllowedAreas(Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea | Qt::BottomDockWidgetArea);
    area->widget(this);
    title_->setObjectName("panelTitle");
    text_->setObjectName("panelTitleText");
    auto* row = new QHBoxLayout(title_);
    row->setContentsMargins(12, 4, 4, 4);
    row->setSpacing(0);
    row->addWidget(text_, 1);
    auto* const foldButton = titleButton("fold", tr("Fold the panel"), title_);
    row->addWidget(foldButton);
    connect(foldButton, &QToolButton::clicked, this, [this] { area_->collapsed(!area_->collapsed()); });
    strip_->hide();
    strip_->setToolTip(tr("Open the panel"));
    connect(strip_, &QAbstractButton::clicked, this, [this] { area_->collapsed(false); });
    if (area->closable()) {
        auto* const closeButton = titleButton("close", tr("Hide the panel"), title_);
        row->addWidget(closeButton);
        connect(closeButton, &QToolButton::clicked, this, [this] {
            if (auto* const window = qobject_cast<LayoutWindow*>(parentWidget()))
                window->closePanel(this);
        });
    }
    setTitleBarWidget(title_);
    // How large it can be is decided in fold. Qt would keep a folded panel as narrow as its title.
    layout()->setSizeConstraint(QLayout::SetMinimumSize);
    contents_->setObjectName("panelContents");
    (new QVBoxLayout(contents_))->setContentsMargins(0, 0, 0, 0);
    setWidget(contents_);
}

/// False also after another window has taken them, as with pages that there is only one of.
bool PanelWindow::hasContents() const {
    return contents_->layout()->count() > 0;
}

void PanelWindow::makeContents() {
    for (Area* child : area_->children()) {
        if (QWidget* const made = AreaContents::make(child, contents_)) {
            contents_->layout()->addWidget(made);
            return made->show();
        }
    }
}

void PanelWindow::follow() {
    const QString title = titleOf(area_);
    setWindowTitle(title);
    // A dot tells that there is something new in a folded panel.
    const bool hasNews = area_->collapsed() && area_->parameter(L"Badge") == L"true";
    text_->setText(hasNews ? title + " \u25CF" : title);
    strip_->setText(text_->text());
    // Contents are made when somebody wants to see them.
    if (area_->visible() && !hasContents())
        makeContents();
    // A panel without contents, as of a feature that is not there, would be an empty box.
    setVisible(area_->visible() && hasContents() && (!isFloating() || parentWidget()->isVisible()));
}

void PanelWindow::showEvent(QShowEvent* event) {
    // Only floating panels need a border.
    for (QWidget* part : {title_, static_cast<QWidget*>(contents_)}) {
        if (part->property("floating").toBool() == isFloating())
            continue;
        part->setProperty("floating", isFloating());
        part->style()->unpolish(part);
        part->style()->polish(part);
    }
    const int border = isFloating() ? 1 : 0;
    contents_->layout()->setContentsMargins(border, 0, border, border);
    if (isFloating() && windowHandle())
        windowHandle()->setTransientParent(parentWidget()->window()->windowHandle());
    QDockWidget::showEvent(event);
}

bool PanelWindow::event(QEvent* event) {
    const auto* const key =
        event->type() == QEvent::ShortcutOverride ? static_cast<const QKeyEvent*>(event) : nullptr;
    // Letters choose from lists here. In the design they run commands.
    if (!key || key->text().isEmpty() || !key->text()[0].isPrint() ||
        key->modifiers() & ~(Qt::ShiftModifier | Qt::KeypadModifier) || Shortcuts::isDesignFocused())
        return QDockWidget::event(event);
    event->accept();
    return true;
}

void PanelWindow::passOn(QKeyEvent* event) {
    event->ignore();
    if (isFloating())
        QCoreApplication::sendEvent(parentWidget()->window(), event);
}

void PanelWindow::fold(bool isAlone) {
    const bool folded = area_->collapsed(), asStrip = folded && isAlone;
    QWidget* const bar = asStrip ? static_cast<QWidget*>(strip_) : title_;
    if (titleBarWidget() != bar) {
        titleBarWidget()->hide();
        setFeatures(features().setFlag(DockWidgetVerticalTitleBar, asStrip));
        setTitleBarWidget(bar);
        bar->show();
    }
    // Hidden contents would be 0 wide at most, and squeeze all panels at their side to the width of a title.
    const auto policy = folded ? QSizePolicy::Ignored : QSizePolicy::Preferred;
    QSizePolicy contentsPolicy(policy, policy);
    contentsPolicy.setRetainSizeWhenHidden(folded);
    contents_->setSizePolicy(contentsPolicy);
    contents_->setVisible(!folded);
    const int height = title_->sizeHint().height();
    const bool asTitle = folded && !asStrip;
    // Without contents, Qt may give a panel no height at all.
    setMinimumSize(asStrip ? strip_->sizeHint() : QSize(leastPanelWidth, asTitle ? height : 0));
    setMaximumSize(asStrip ? PanelStrip::width : QWIDGETSIZE_MAX, asTitle ? height : QWIDGETSIZE_MAX);
}

LayoutWindow::LayoutWindow(Layout* layout) : QMainWindow(nullptr, Qt::Widget), layout_(layout) {
    setObjectName("layoutWindow");
    setDockOptions(AnimatedDocks | AllowNestedDocks | AllowTabbedDocks);
    setTabPosition(Qt::AllDockWidgetAreas, QTabWidget::North);
    // The window's own menu would open panels that have nothing to show.
    setContextMenuPolicy(Qt::NoContextMenu);
    setCorner(Qt::BottomLeftCorner, Qt::LeftDockWidgetArea);
    setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
    build();
}

void LayoutWindow::build() {
    building_ = true;
    auto* const middle = new QWidget(this);
    centre_ = new QVBoxLayout(middle);
    centre_->setContentsMargins(0, 0, 0, 0);
    centre_->setSpacing(0);
    setCentralWidget(middle);
    // Left to Qt, it would be shown after the panels, which would take all room.
    middle->show();
    for (Area* area : layout_->children())
        place(area);
    const auto state = QByteArray::fromBase64(Ks::toQString(layout_->panelState()).toLatin1());
    if (!state.isEmpty())
        restoreState(state);
    // The window is still small, which has narrowed the panels.
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (panel->isOpen())
            wantedSizes_[panel] = openSizes_[panel->area()];
    }
    building_ = false;
    fill();
}

void LayoutWindow::clear() {
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        delete panel;
    standIns_.clear();
    openSizes_.clear();
    madeWay_.clear();
    heightsBefore_.clear();
    setMenuWidget(nullptr);
    delete takeCentralWidget();
}

void LayoutWindow::place(Area* area) {
    if (area->contents() == "Palette")
        return placePanel(area);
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
    openSizes_[area] = area->size();
    auto* const panel = new PanelWindow(area, this);
    addDockWidget(dockArea(area->placement()), panel);
    panel->setFloating(area->placement() == Area::floatingPlacement);
    panel->hide();
    connect(panel, &QDockWidget::dockLocationChanged, this, &LayoutWindow::foldPanels);
    connect(panel, &QDockWidget::topLevelChanged, this, &LayoutWindow::foldPanels);
}

void LayoutWindow::followPanel(PanelWindow* panel) {
    const bool wasOpen = panel->isOpen();
    const Qt::DockWidgetArea side = dockWidgetArea(panel);
    // Panels that share a side share its width, which is not their own.
    const bool closes = !panel->area()->visible() || panel->area()->collapsed();
    for (PanelWindow* each : {closes || panel->isFloating() ? panel : nullptr, onlyPanelOn(side)}) {
        if (!each || !each->isOpen() || !each->isVisible() || wantedSizes_.contains(each))
            continue;
        QSize& size = openSizes_[each->area()];
        // The height of one that stands alone at the side of the window is not its own either.
        const bool hasWholeSide = isUpright(side) && onlyPanelOn(side) == each;
        size = QSize(each->width(), hasWholeSide ? size.height() : each->height());
    }
    if (!wasOpen && !makingWay_)
        heightsBefore_[panel] = heightsBeside(panel);
    panel->follow();
    foldPanels();
    if (wasOpen == panel->isOpen())
        return;
    wasOpen ? takeBackFrom(panel) : makeWayFor(panel);
    // A panel that was hidden or folded comes back as large as it was, and so does one that is left alone.
    PanelWindow* const opened = wasOpen ? onlyPanelOn(side, false) : panel;
    if (opened && opened->isOpen() && !opened->isFloating()) {
        QSize& wanted = wantedSizes_[opened] = openSizes_[opened->area()];
        // Beside others, Qt leaves hardly any height to a web page.
        if (isVisible() && wanted.height() <= 0)
            wanted.setHeight(height() / 2);
        // The window has a place for it only after the next layout.
        if (isVisible())
            QTimer::singleShot(0, this, &LayoutWindow::resizePanels);
    }
    if (!wasOpen)
        return;
    if (!makingWay_)
        restoreHeightsBeside(panel);
    // Last, since it leads back here.
    panel->area()->setSize(openSizes_[panel->area()]);
}

std::map<PanelWindow*, int> LayoutWindow::heightsBeside(PanelWindow* panel) const {
    std::map<PanelWindow*, int> heights;
    for (PanelWindow* each : findChildren<PanelWindow*>()) {
        if (each != panel && each->isVisible() && each->isOpen() && !each->isFloating() &&
            dockWidgetArea(each) == dockWidgetArea(panel))
            heights[each] = each->height();
    }
    return heights;
}

void LayoutWindow::restoreHeightsBeside(PanelWindow* closed) {
    // They have their new places only after the next layout.
    QTimer::singleShot(0, closed, [this, closed, before = heightsBefore_[closed]] {
        const auto now = heightsBeside(closed);
        if (!isUpright(dockWidgetArea(closed)) ||
            !std::ranges::equal(now | std::views::keys, before | std::views::keys))
            return;
        QList<QDockWidget*> panels;
        QList<int> heights;
        for (const auto& [panel, height] : before) {
            panels << panel;
            heights << height;
        }
        resizeDocks(panels, heights, Qt::Vertical);
    });
}

PanelWindow* LayoutWindow::onlyPanelOn(Qt::DockWidgetArea side, bool countFolded) const {
    PanelWindow* only = nullptr;
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (panel->isHidden() || panel->isFloating() || dockWidgetArea(panel) != side ||
            (!countFolded && panel->area()->collapsed()))
            continue;
        if (std::exchange(only, panel))
            return nullptr;
    }
    return only;
}

void LayoutWindow::resizePanels() {
    const auto wanted = std::exchange(wantedSizes_, {});
    std::vector<std::pair<QPointer<PanelWindow>, QSize>> sizes(wanted.begin(), wanted.end());
    // Panels at a side take height from each other. The tallest had the side for itself, and gives way.
    std::ranges::stable_sort(sizes, std::greater(), [](const auto& each) { return each.second.height(); });
    for (const auto& [panel, size] : sizes) {
        if (!panel)
            continue;
        const Qt::DockWidgetArea side = dockWidgetArea(panel);
        if (isUpright(side) && size.width() > 0)
            resizeDocks({panel}, {size.width()}, Qt::Horizontal);
        if ((!isUpright(side) || !onlyPanelOn(side)) && size.height() > 0)
            panelHeight(panel, size.height());
        if (!isUpright(side))
            shareFoot();
    }
}

/// Panels at the foot stand side by side, and Qt would leave the last one hardly any width.
void LayoutWindow::shareFoot() {
    QList<QDockWidget*> panels;
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (panel->isOpen() && !panel->isFloating() && !isUpright(dockWidgetArea(panel)))
            panels << panel;
    }
    resizeDocks(panels, QList<int>(panels.size(), width()), Qt::Horizontal);
}

void LayoutWindow::panelHeight(PanelWindow* panel, int height) {
    QList<QDockWidget*> panels{panel};
    QList<int> heights{height};
    // Without the others' heights, all of them would be squeezed alike, this one too.
    const Qt::DockWidgetArea side = dockWidgetArea(panel);
    int others = 0;
    for (PanelWindow* each : isUpright(side) ? findChildren<PanelWindow*>() : QList<PanelWindow*>()) {
        if (each == panel || !each->isOpen() || each->isFloating() || dockWidgetArea(each) != side)
            continue;
        panels << each;
        others += each->height();
    }
    const int room = std::max(0, panel->height() + others - height);
    for (qsizetype i = 1; i < panels.size(); ++i)
        heights << std::max(1, panels[i]->height() * room / std::max(1, others));
    resizeDocks(panels, heights, Qt::Vertical);
}

void LayoutWindow::showEvent(QShowEvent* event) {
    QMainWindow::showEvent(event);
    showFloatingPanels(true);
    QTimer::singleShot(0, this, &LayoutWindow::resizePanels);
}

void LayoutWindow::hideEvent(QHideEvent* event) {
    QMainWindow::hideEvent(event);
    if (!event->spontaneous())
        showFloatingPanels(false);
}

void LayoutWindow::showFloatingPanels(bool shown) {
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (!panel->isFloating() || !panel->area()->visible() || !panel->hasContents())
            continue;
        // One that was there before this window stands behind it.
        panel->hide();
        panel->setVisible(shown);
    }
}

void LayoutWindow::foldPanels() {
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        const Qt::DockWidgetArea side = dockWidgetArea(panel);
        panel->fold(isUpright(side) && onlyPanelOn(side) == panel);
    }
}

int LayoutWindow::missingHeight(Qt::DockWidgetArea side) const {
    int needed = menuWidget() ? menuWidget()->height() : 0;
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (!panel->isHidden() && !panel->isFloating() && dockWidgetArea(panel) == side)
            needed += std::max(panel->minimumSizeHint().height(), panel->isOpen() ? leastPanelHeight : 0);
    }
    return needed - height();
}

void LayoutWindow::makeWayFor(PanelWindow* opened) {
    const Qt::DockWidgetArea side = dockWidgetArea(opened);
    if (makingWay_ || building_ || !isVisible() || !isUpright(side) || opened->isFloating())
        return;
    const QScopedValueRollback making(makingWay_, true);
    // From the bottom up.
    const auto panels = findChildren<PanelWindow*>();
    for (auto panel = panels.rbegin(); panel != panels.rend() && missingHeight(side) > 0; ++panel) {
        if (*panel == opened || !(*panel)->isOpen() || (*panel)->isFloating() ||
            dockWidgetArea(*panel) != side)
            continue;
        (*panel)->area()->collapsed(true);
        madeWay_[opened].push_back(*panel);
    }
}

void LayoutWindow::takeBackFrom(PanelWindow* closed) {
    if (makingWay_ || building_)
        return;
    const QScopedValueRollback making(makingWay_, true);
    for (const auto& panel : std::exchange(madeWay_[closed], {})) {
        if (!panel || !panel->area()->collapsed())
            continue;
        panel->area()->collapsed(false);
        // Others may have opened since.
        if (missingHeight(dockWidgetArea(panel)) > 0)
            panel->area()->collapsed(true);
    }
}

bool LayoutWindow::canPanelExpand(const Area* area) const {
    std::map<Qt::DockWidgetArea, int> widths;
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        const bool opens = panel->area() == area;
        if (panel->isFloating() || (!opens && !panel->isOpen()))
            continue;
        int& width = widths[dockWidgetArea(panel)];
        width = std::max(width, opens ? openSizes_.at(area).width() : panel->width());
    }
    return width() - widths[Qt::LeftDockWidgetArea] - widths[Qt::RightDockWidgetArea] >= leastCentreWidth;
}

bool LayoutWindow::collapsePanelsInArea(Qt::DockWidgetArea side) {
    bool collapsed = false;
    for (PanelWindow* panel : findChildren<PanelWindow*>()) {
        if (panel->isFloating() || !panel->isOpen() || dockWidgetArea(panel) != side)
            continue;
        panel->area()->collapsed(true);
        collapsed = true;
    }
    return collapsed;
}

void LayoutWindow::placeInCentre(Area* area) {
    QWidget* widget = AreaContents::make(area, centralWidget());
    if (!widget)
        widget = standIns_[area] = new StartPage(centralWidget());
    const bool isBar = area->placement() == Area::top || area->placement() == Area::bottom;
    if (area->placement() == Area::left) {
        centre_->setDirection(QBoxLayout::LeftToRight);
        widget->setFixedWidth(area->size().width());
    }
    centre_->addWidget(widget, isBar ? 0 : 1);
    widget->setVisible(area->visible());
}

void LayoutWindow::follow(Area* area) {
    if (building_)
        return;
    for (Area* up = area; up; up = up->parent()) {
        if (auto* const panel = qobject_cast<PanelWindow*>(up->widget()))
            return followPanel(panel);
    }
    if (area->widget() && area->widget() != centralWidget())
        area->widget()->setVisible(area->visible());
    if (auto* const contents = dynamic_cast<AreaFollower*>(area->widget()))
        contents->areaChanged();
}

void LayoutWindow::fill() {
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        followPanel(panel);
    for (const auto& [area, standIn] : std::map(standIns_)) {
        QWidget* const widget = AreaContents::make(area, centralWidget());
        if (!widget)
            continue;
        delete centre_->replaceWidget(standIn, widget);
        widget->setVisible(area->visible());
        standIn->deleteLater();
        standIns_.erase(area);
    }
}

void LayoutWindow::settle() {
    CommandWatch::get()->tell();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
    resizePanels();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
}

void LayoutWindow::closePanel(PanelWindow* panel) {
    layout_->panelClosed(panel->area());
    PanelEvent event(panel->area()->name()->name());
    PanelEventSource::get()->firePanelClosed(event);
}

PanelEventSource* PanelEventSource::get() {
    static auto* instance = new PanelEventSource;
    return instance;
}

Ks::IString LayoutWindow::panelState() const {
    return QString::fromLatin1(saveState().toBase64()).toStdWString();
}

Arrangement* Arrangement::make(ArrangementMgr* manager, Layout* layout) {
    return new Arrangement(manager, layout ? layout : Layout::makeDefault());
}

Arrangement::Arrangement(ArrangementMgr* manager, Layout* layout) : manager_(manager), layout_(layout) {
    layout_->arrangement_ = this;
    window_ = new LayoutWindow(layout);
}

Arrangement::~Arrangement() {
    manager_->remove(this);
    delete window_;
}

}  // namespace Ku
