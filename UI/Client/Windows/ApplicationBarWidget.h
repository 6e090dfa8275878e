#pragma once

#include "UI/Client/Windows/ApplicationBar.h"

#include <QtWidgets/QTabBar>

namespace Ku {

class TabStrip : public QTabBar {
    Q_OBJECT
public:
    explicit TabStrip(QWidget* parent);

    struct Tab {
        std::shared_ptr<ApplicationBar::TabEventHandlerBase> handler;
        Ks::ImageSetResource* icon = nullptr;
        bool closable = true;
        bool dirty = false;
        std::vector<QImage> persons;
    };
    std::vector<Tab> tabs;
    /// The selected tab, or -1. Qt's own `currentIndex` can't say that none is selected, since a QTabBar with
    /// tabs always has a current one.
    int current = -1;
    void show(int index);
    void refresh(int index);

Q_SIGNALS:
    void tabChosen(int index);
    void closeAsked(int index);
    void toolTipAsked(int index, bool show);

private:
    /// The text of a tab. If designs have equal names, `distinctNames` adds what tells them apart, such as
    /// their projects.
    QString shownText(int index) const;
    QSize sizeFor(int index, int longestText) const;
    QSize tabSizeHint(int index) const override { return sizeFor(index, 180); }
    /// The bar scrolls before names get too short to read.
    QSize minimumTabSizeHint(int index) const override { return sizeFor(index, 96); }
    void tabLayoutChange() override;
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    bool event(QEvent* event) override;
    QRect closeRect(int index) const;

    int hovered_ = -1;
    int closing_ = -1;
    int tipped_ = -1;
    /// The scroll position when the bar was last drawn.
    int scrolled_ = 0;
};

/// The top row of the window: the tabs, with quick-access toolbars on both sides.
class ApplicationBarWidget : public QWidget {
    Q_OBJECT
public:
    explicit ApplicationBarWidget(QWidget* parent);
    TabStrip* const strip;
};

}  // namespace Ku
