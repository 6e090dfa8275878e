#include "UI/Client/Layout/LayoutWindow.h"

#include "Platform/Base/StringTable.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/StartPage.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QToolButton>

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
    return QString::fromStdWString(Ks::StringTable::getLocalizedString("KuCommands", title, title));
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
      foldButton_(titleButton("fold", tr("Fold the panel"), title_)) {
    setObjectName(QString::fromStdString(area->name()->name()));
    setAllowedAreas(Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea | Qt::BottomDockWidgetArea);
    area->widget(this);
    title_->setObjectName("panelTitle");
    text_->setObjectName("panelTitleText");
    auto* row = new QHBoxLayout(title_);
    row->setContentsMargins(12, 4, 4, 4);
    row->setSpacing(0);
    row->addWidget(text_, 1);
    row->addWidget(foldButton_);
    connect(foldButton_, &QToolButton::clicked, this, [this] { area_->collapsed(!area_->collapsed()); });
    if (area->closable()) {
        auto* const closeButton = titleButton("close", tr("Hide the panel"), title_);
        row->addWidget(closeButton);
        connect(closeButton, &QToolButton::clicked, this, [this] {
            if (auto* const window = qobject_cast<LayoutWindow*>(parentWidget()))
                window->closePanel(this);
        });
    }
    setTitleBarWidget(title_);
}

void PanelWindow::makeContents() {
    for (Area* child : area_->children()) {
        if (QWidget* const contents = child->visible() ? AreaContents::make(child, this) : nullptr)
            return setWidget(contents);
    }
}

void PanelWindow::follow() {
    const QString title = titleOf(area_);
    setWindowTitle(title);
    text_->setText(title);
    // Contents are made when somebody wants to see them.
    if (area_->visible() && !widget())
        makeContents();
    // A panel without contents, as of a feature that is not there, would be an empty box.
    setVisible(area_->visible() && widget());
    fold(area_->collapsed());
}

void PanelWindow::fold(bool folded) {
    if (!widget())
        return;
    widget()->setVisible(!folded);
    const int height = title_->sizeHint().height();
    setMinimumHeight(folded ? height : 0);
    setMaximumHeight(folded ? height : QWIDGETSIZE_MAX);
}

LayoutWindow::LayoutWindow(Layout* layout) : QMainWindow(nullptr, Qt::Widget), layout_(layout) {
    setObjectName("layoutWindow");
    setDockOptions(AnimatedDocks | AllowNestedDocks | AllowTabbedDocks);
    setTabPosition(Qt::AllDockWidgetAreas, QTabWidget::North);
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
    for (Area* area : layout_->children())
        place(area);
    const auto state = QByteArray::fromBase64(QString::fromStdWString(layout_->panelState()).toLatin1());
    if (!state.isEmpty())
        restoreState(state);
    building_ = false;
    fill();
}

void LayoutWindow::clear() {
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        delete panel;
    standIns_.clear();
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
    auto* const panel = new PanelWindow(area, this);
    addDockWidget(dockArea(area->placement()), panel);
    panel->setFloating(area->placement() == Area::floatingPlacement);
}

void LayoutWindow::followPanel(PanelWindow* panel) {
    Area* const area = panel->area();
    const QSize size = area->size();
    const bool wasHidden = panel->isHidden();
    panel->follow();
    if (wasHidden == panel->isHidden())
        return;
    // A hidden panel comes back as large as it was.
    if (!wasHidden)
        return area->setSize(size);
    const bool upright = area->placement() == Area::left || area->placement() == Area::right;
    const int wanted = upright ? size.width() : size.height();
    if (wanted <= 0)
        return;
    // The window has a place for it only after the next layout.
    QTimer::singleShot(0, panel, [this, panel, wanted, upright] {
        resizeDocks({panel}, {wanted}, upright ? Qt::Horizontal : Qt::Vertical);
    });
}

void LayoutWindow::placeInCentre(Area* area) {
    QWidget* widget = AreaContents::make(area, centralWidget());
    if (!widget)
        widget = standIns_[area] = new StartPage(centralWidget());
    const bool isBar = area->placement() == Area::top || area->placement() == Area::bottom;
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

void LayoutWindow::closePanel(PanelWindow* panel) {
    layout_->panelClosed(panel->area());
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
