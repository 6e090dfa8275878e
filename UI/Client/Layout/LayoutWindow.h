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

    /// Folded panels show their title only. When all at their side of the window are folded, they become
    /// strips along the edge.
    void fold(bool isSideFolded);
    int titleHeight() const;
    /// Gives the keyboard to the first thing inside that takes it.
    void enter();
    bool isOpen() const { return !isHidden() && !contents_->isHidden(); }
    bool hasContents() const;
    /// Behind or before others, with tabs above them all. Folded, it would leave an empty box below its tab.
    bool isTabbed() const;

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
    QWidget* foldButton_;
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
    /// Somebody asks to see a panel: it unfolds, others make way for it, and the keyboard goes on in it.
    static void open(Area* area, bool takesKeyboard = true);
    /// Until the window has room for the panel.
    bool isFoldedForRoom(const Area* area) const { return foldedForRoom_.contains(area); }
    /// The size that an area has in a window of 1440 x 900, while it is open.
    QSize ownSize(const Area* area) const;
    /// Where the panels are, for `restoreState`.
    Ks::IString panelState() const;
    /// In a window of the usual width; a wider one makes its panels wider too.
    void panelWidth(PanelWindow* panel, int width);
    /// The panels above and below share what is left.
    void panelHeight(PanelWindow* panel, int height);

protected:
    bool event(QEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void place(Area* area);
    void placePanel(Area* area);
    void followPanel(PanelWindow* panel);
    /// Decides which panels at the sides are open. The centre keeps its least width, so some are folded until
    /// the window has room for them.
    void arrange();
    bool isCrowded() const;
    int leastCentre() const;
    /// Gives the panels the sizes that they should have in a window of this size.
    void sizePanels();
    /// Of panels that stand above each other. Those that don't say how high they are share the rest.
    std::vector<double> heightsOf(const std::vector<PanelWindow*>& open) const;
    /// Takes over the sizes that the user has given the panels.
    void takeSizes();
    std::vector<PanelWindow*> panelsOn(Qt::DockWidgetArea side) const;
    /// Of panels behind each other, the one in front.
    std::vector<PanelWindow*> openPanelsOn(Qt::DockWidgetArea side) const;
    int widthOf(Qt::DockWidgetArea side) const;
    /// What the open panels of a side share.
    int heightBeside(Qt::DockWidgetArea side) const;
    /// Floating panels are windows of their own, and come and go with this one.
    void showFloatingPanels(bool shown);
    void placeInCentre(Area* area);

    Layout* const layout_;
    QVBoxLayout* centre_ = nullptr;
    /// What stands for contents that could not be made yet.
    std::map<Area*, QWidget*> standIns_;
    /// How large panels are while they are open, in a window of 1440 x 900.
    std::map<const Area*, QSizeF> sizes_;
    /// The sizes of open panels when the user took hold of a line between them.
    std::map<const PanelWindow*, QSize> grabbed_;
    /// Those that somebody asked for, the last one first.
    std::vector<const Area*> opened_;
    std::set<const Area*> foldedForRoom_;
    bool arranging_ = false;
    bool building_ = false;
};

}  // namespace Ku
