#pragma once

#include "UI/Client/Layout/Area.h"

#include <QtWidgets/QDockWidget>
#include <QtWidgets/QFrame>

class QAbstractButton;
class QLabel;

namespace Ku {

/// A panel with a title, buttons and the area below.
class PanelWindow : public QDockWidget {
    Q_OBJECT
public:
    static constexpr int leastWidth = 160, stripWidth = 28;

    PanelWindow(Area* area, QWidget* parent);
    Area* area() const { return area_; }
    /// Updates the panel after a change of its area.
    void follow();

    /// A folded panel only shows its title. If all panels at a side of the window are folded, they become
    /// strips at the edge.
    void fold(bool isSideFolded);
    int titleHeight() const;
    /// Gives the keyboard focus to the first widget inside the panel that accepts it.
    void enter();
    bool isOpen() const { return !isHidden() && !contents_->isHidden(); }
    bool hasContents() const;
    /// Whether the panel shares its place with others, with a tab for each. Such a panel isn't folded, since
    /// there would be an empty box below its tab.
    bool isTabbed() const;

protected:
    bool event(QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override { passOn(event); }
    void keyReleaseEvent(QKeyEvent* event) override { passOn(event); }

private:
    void makeContents();
    /// Passes keys that the panel doesn't use to the main window, even if the panel is a separate window.
    void passOn(QKeyEvent* event);

    Area* const area_;
    QWidget* title_;
    QLabel* text_;
    QWidget* foldButton_;
    QAbstractButton* strip_;
    QFrame* contents_;
};

}  // namespace Ku
