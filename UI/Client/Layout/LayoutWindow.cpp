#include "UI/Client/Layout/LayoutWindow.h"

#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"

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

PanelWindow::PanelWindow(Area* area, QWidget* parent) : QDockWidget(parent), area_(area), title_(new QWidget(this)) {
    const QString text = QString::fromStdWString(area->parameter(L"Title"));
    setObjectName(QString::fromStdString(area->name()->name()));
    setWindowTitle(text);
    setAllowedAreas(Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea | Qt::BottomDockWidgetArea);
    area->widget(this);

    title_->setObjectName("panelTitle");
    auto* row = new QHBoxLayout(title_);
    row->setContentsMargins(12, 4, 4, 4);
    row->setSpacing(0);
    auto* label = new QLabel(text, title_);
    label->setObjectName("panelTitleText");
    row->addWidget(label, 1);
    auto* foldButton = titleButton("fold", tr("Fold the panel"), title_);
    row->addWidget(foldButton);
    connect(foldButton, &QToolButton::clicked, this, [this] { area_->collapsed(!area_->collapsed()); });
    if (area->closable()) {
        auto* closeButton = titleButton("close", tr("Hide the panel"), title_);
        row->addWidget(closeButton);
        connect(closeButton, &QToolButton::clicked, this, [this] {
            if (auto* window = qobject_cast<LayoutWindow*>(parentWidget()))
                window->closePanel(this);
        });
    }
    setTitleBarWidget(title_);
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
    auto* middle = new QWidget(this);
    center_ = new QVBoxLayout(middle);
    center_->setContentsMargins(0, 0, 0, 0);
    center_->setSpacing(0);
    setCentralWidget(middle);
    for (Area* area : layout_->children())
        place(area);
    const auto state = QByteArray::fromBase64(QString::fromStdWString(layout_->panelState()).toLatin1());
    if (!state.isEmpty())
        restoreState(state);
    building_ = false;
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        followPanel(panel);
}

void LayoutWindow::clear() {
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        delete panel;
    delete takeCentralWidget();
}

void LayoutWindow::place(Area* area) {
    if (area->contents() == "Frame") {
        for (Area* child : area->children())
            place(child);
    } else if (area->widget()) {
        return;
    } else if (area->contents() == "Palette") {
        placePanel(area);
    } else if (QWidget* widget = AreaContents::make(area, centralWidget())) {
        const bool bar = area->placement() == Area::top || area->placement() == Area::bottom;
        center_->addWidget(widget, bar ? 0 : 1);
        widget->setVisible(area->visible());
    }
}

void LayoutWindow::placePanel(Area* area) {
    auto* panel = new PanelWindow(area, this);
    addDockWidget(dockArea(area->placement()), panel);
    panel->setFloating(area->placement() == Area::floatingPlacement);
    if (!area->size().isEmpty()) {
        const bool upright = area->placement() == Area::left || area->placement() == Area::right;
        resizeDocks({panel}, {upright ? area->size().width() : area->size().height()},
                    upright ? Qt::Horizontal : Qt::Vertical);
    }
}

void LayoutWindow::followPanel(PanelWindow* panel) {
    Area* const area = panel->area();
    // Contents are made when somebody wants to see them.
    if (area->visible() && !panel->widget()) {
        for (Area* child : area->children()) {
            if (QWidget* widget = child->visible() ? AreaContents::make(child, panel) : nullptr)
                panel->setWidget(widget);
        }
    }
    panel->setVisible(area->visible() && panel->widget());
    panel->fold(area->collapsed());
}

void LayoutWindow::follow(Area* area) {
    if (building_)
        return;
    for (Area* up = area; up; up = up->parent()) {
        if (auto* panel = qobject_cast<PanelWindow*>(up->widget()))
            return followPanel(panel);
    }
    if (area->widget())
        area->widget()->setVisible(area->visible());
    if (auto* contents = dynamic_cast<AreaFollower*>(area->widget()))
        contents->areaChanged();
}

void LayoutWindow::fill() {
    for (Area* area : layout_->children())
        place(area);
    for (PanelWindow* panel : findChildren<PanelWindow*>())
        followPanel(panel);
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
