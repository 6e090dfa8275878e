#pragma once

#include "UI/Client/Layout/Arrangement.h"
#include "UI/Client/Layout/PanelWindow.h"

#include <QtWidgets/QMainWindow>

class QVBoxLayout;

namespace Ku {

/// Makes the widgets for areas. A static object of this class registers the function for all areas that have
/// these `contents` in their layout file.
class AreaContents {
public:
    using Make = std::function<QWidget*(Area* area, QWidget* parent)>;
    /// If `make` returns null, it is called again by `LayoutWindow::fill`.
    AreaContents(const Ks::HString& contents, Make make);
    static QWidget* make(Area* area, QWidget* parent);
};

/// Contents of the centre that depend on the children or parameters of their area.
class AreaFollower {
public:
    virtual ~AreaFollower() = default;
    virtual void areaChanged() = 0;
};

/// The widgets of a layout: a bar at the top, the centre with the canvases or a page, and the panels around
/// it.
class LayoutWindow : public QMainWindow {
    Q_OBJECT
public:
    explicit LayoutWindow(Layout* layout);

    void build();
    /// Removes all widgets, before their areas are deleted.
    void clear();
    /// Updates the widgets after a change of an area.
    void follow(Area* area);
    /// Makes contents that were not possible before, such as pages that need a signed-in user.
    void fill();
    /// Arranges toolbars and panels now instead of at the next event.
    void settle();
    void closePanel(PanelWindow* panel);
    /// Unfolds a panel that the user has asked for and, with `takesKeyboard`, gives it the keyboard focus.
    /// Other panels are folded if there isn't enough room. For a hidden panel, also call
    /// `LayoutUtil::setAreaVisibility`.
    static void open(Area* area, bool takesKeyboard = true);
    /// Whether the panel was folded because the window has no room for it.
    bool isFoldedForRoom(const Area* area) const { return foldedForRoom_.contains(area); }
    /// The size that the area has when it is open, in a window of 1440 x 900.
    QSize ownSize(const Area* area) const;
    /// The positions of the panels: the result of `saveState` in Base64.
    Ks::IString panelState() const;
    /// Sets the width for a window of 1440 pixels. In a wider window the panel is wider too.
    void panelWidth(PanelWindow* panel, int width);
    /// Sets the height. The panels above and below share the rest.
    void panelHeight(PanelWindow* panel, int height);
    /// The bar, the panels and the centre in the order of the Tab key.
    QList<QWidget*> partsInReadingOrder() const;

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void place(Area* area);
    void placePanel(Area* area);
    void followPanel(PanelWindow* panel);
    /// Decides which panels at the sides are open. The centre keeps its least width, so some panels may be
    /// folded until the window has room for them.
    void arrange();
    bool isCrowded() const;
    int leastCentre() const;
    /// Sets the sizes of the panels for the present size of the window.
    void sizePanels();
    /// The heights of panels above each other. Panels without a height share the rest.
    std::vector<double> heightsOf(const std::vector<PanelWindow*>& open) const;
    /// Stores the sizes that the user has given to the panels.
    void takeSizes();
    std::vector<PanelWindow*> panelsOn(Qt::DockWidgetArea side) const;
    /// The open panels of a side. Of tabbed panels, only the one in front counts.
    std::vector<PanelWindow*> openPanelsOn(Qt::DockWidgetArea side) const;
    int widthOf(Qt::DockWidgetArea side) const;
    /// The height that the open panels of a side share.
    int heightBeside(Qt::DockWidgetArea side) const;
    /// Shows or hides floating panels, which are separate windows, together with this window.
    void showFloatingPanels(bool shown);
    void placeInCentre(Area* area);

    Layout* const layout_;
    QVBoxLayout* centre_ = nullptr;
    /// For each area whose contents could not be made yet, the `StartPage` that is shown instead.
    std::map<Area*, QWidget*> standIns_;
    /// The sizes that panels have when they are open, in a window of 1440 x 900.
    std::map<const Area*, QSizeF> sizes_;
    /// The sizes of all panels when the user has begun to drag a divider.
    std::map<const PanelWindow*, QSize> grabbed_;
    /// The panels that were requested, the last one first.
    std::vector<const Area*> opened_;
    std::set<const Area*> foldedForRoom_;
    bool arranging_ = false;
    bool building_ = false;
};

}  // namespace Ku
