#pragma once

#include "UI/Client/Layout/Arrangement.h"

#include <QtWidgets/QDockWidget>
#include <QtWidgets/QFrame>
#include <QtWidgets/QMainWindow>

class QAbstractButton;
class QLabel;
class QVBoxLayout;

namespace Ku {

/// Makes the widgets for areas by their contents. Whoever has a new kind of contents registers it.
class AreaContents {
public:
    using Make = std::function<QWidget*(Area* area, QWidget* parent)>;
    /// A maker that answers null is asked again when `LayoutWindow::fill` is called.
    AreaContents(const Ks::HString& contents, Make make);
    static QWidget* make(Area* area, QWidget* parent);
};

/// Contents that look different when their area's children or parameters change.
class AreaFollower {
public:
    virtual ~AreaFollower() = default;
    virtual void areaChanged() = 0;
};

/// A panel: a title with its buttons, and the area below.
class PanelWindow : public QDockWidget {
    Q_OBJECT
public:
    PanelWindow(Area* area, QWidget* parent);
    Area* area() const { return area_; }
    /// Brings the panel in line with its area.
    void follow();

    /// Folded panels show their title only. One that has its side of the window for itself becomes a strip
    /// along the edge.
    void fold(bool isAlone);
    bool isOpen() const { return !isHidden() && !contents_->isHidden(); }
    bool hasContents() const;

protected:
    bool event(QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override { passOn(event); }
    void keyReleaseEvent(QKeyEvent* event) override { passOn(event); }

private:
    void makeContents();
    /// Keys for which the panel has no use reach the main window also from a window of its own.
    void passOn(QKeyEvent* event);

    Area* const area_;
    QWidget* title_;
    QLabel* text_;
    QAbstractButton* strip_;
    QFrame* contents_;
};

/// The widgets of a layout: a bar above everything, panels around the centre, and the centre's own bars.
class LayoutWindow : public QMainWindow {
    Q_OBJECT
public:
    explicit LayoutWindow(Layout* layout);

    void build();
    /// Takes all widgets away, before their areas go.
    void clear();
    /// Brings the widgets in line with an area that has changed.
    void follow(Area* area);
    /// Makes the contents that could not be made before, such as pages of a session that has begun since.
    void fill();
    /// Gives toolbars and panels their room now, which they would otherwise take soon.
    void settle();
    void closePanel(PanelWindow* panel);
    Ks::IString panelState() const;
    /// The panels above and below share what is left.
    void panelHeight(PanelWindow* panel, int height);
    /// Whether the centre keeps enough room when this panel opens beside it.
    bool canPanelExpand(const Area* area) const;
    /// Folds the open panels on one side. False when there are none.
    bool collapsePanelsInArea(Qt::DockWidgetArea side);

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void place(Area* area);
    void placePanel(Area* area);
    void followPanel(PanelWindow* panel);
    /// Gives panels that have opened the sizes that they had.
    void resizePanels();
    void shareFoot();
    void foldPanels();
    /// Folds others at the side of the window until all that are open there have room, and opens those again
    /// when the panel closes that they made way for.
    void makeWayFor(PanelWindow* opened);
    void takeBackFrom(PanelWindow* closed);
    /// Of the open panels that stand above and below this one.
    std::map<PanelWindow*, int> heightsBeside(PanelWindow* panel) const;
    /// Gives the others the heights that they had before this panel opened.
    void restoreHeightsBeside(PanelWindow* closed);
    /// What the panels at a side of the window need beyond its height.
    int missingHeight(Qt::DockWidgetArea side) const;
    /// Floating panels are windows of their own, and come and go with this one.
    void showFloatingPanels(bool shown);
    /// Null when there are none, or several.
    PanelWindow* onlyPanelOn(Qt::DockWidgetArea side, bool countFolded = true) const;
    void placeInCentre(Area* area);

    Layout* const layout_;
    QVBoxLayout* centre_ = nullptr;
    /// What stands for contents that could not be made yet.
    std::map<Area*, QWidget*> standIns_;
    /// How large panels are while they are open, and those that have yet to get that size.
    std::map<const Area*, QSize> openSizes_;
    std::map<QPointer<PanelWindow>, QSize> wantedSizes_;
    /// By the panel that they made way for.
    std::map<PanelWindow*, std::vector<QPointer<PanelWindow>>> madeWay_;
    /// By the panel that opened among them.
    std::map<PanelWindow*, std::map<PanelWindow*, int>> heightsBefore_;
    bool makingWay_ = false;
    bool building_ = false;
};

}  // namespace Ku
