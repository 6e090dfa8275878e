#pragma once

#include "UI/Client/Toolbars/Toolbar.h"

#include <QtWidgets/QToolButton>
#include <QtWidgets/QWidget>

#include <optional>

class QBoxLayout;
class QMenu;

namespace Ku {

/// Shows a toolbar, and updates it when its items or the state of their commands change.
class ToolbarWidget : public QWidget {
    Q_OBJECT
public:
    enum Look { smallIcons, largeIcons };
    /// The space after the text of a label or, if it has a picture, before the picture.
    static constexpr int labelMargin = 6;
    ToolbarWidget(Toolbar* toolbar, Look look, QWidget* parent);

    Toolbar* toolbar() const { return toolbar_; }
    void toolbar(Toolbar* toolbar);
    /// Sets the end of the toolbar at which buttons are hidden first when there is not enough room. With
    /// large icons, this is the end of each group.
    void givesWayAt(Qt::Edge edge);

    /// The size with all items, even if some are hidden for lack of room.
    QSize sizeHint() const override { return whole_; }
    QSize minimumSizeHint() const override;

    /// Null while the item is not shown.
    static QWidget* widgetOf(const ToolbarItem* item);
    /// The rectangle of an item or toolbar on the screen; empty while it is not shown.
    static QRect boundsOf(const ToolbarItem* item);
    static QRect boundsOf(const Toolbar* toolbar);

private:
    struct Entry {
        ToolbarItem* item;
        QWidget* widget;
        InputControl* control;
        bool isGroup = false;
        /// Whether it is to be shown if there is room.
        bool isWanted = false;
    };
    /// The values that decide which buttons have room.
    struct Fitted {
        int width;  // -1 while the toolbar can't be seen
        std::vector<std::pair<bool, QSize>> sizes;
        bool operator==(const Fitted&) const = default;
    };
    void refresh();
    void shrinkToFit();
    QWidget* nextToGiveWay() const;
    void showEvent(QShowEvent*) override { shrinkToFit(); }
    void resizeEvent(QResizeEvent*) override { shrinkToFit(); }
    void build();
    void add(ToolbarItem& item, QBoxLayout* row);
    void addGroup(ToolbarItem& item, QBoxLayout* row);
    QWidget* makeWidget(ToolbarItem& item);
    void follow(Entry& entry) const;

    Toolbar* toolbar_;
    const Look look_;
    int shown_ = -1;
    std::vector<Entry> entries_;
    std::optional<Fitted> fitted_;
    QSize whole_;
    Qt::Edge givesWayAt_ = Qt::RightEdge;
    /// Opens a menu with the buttons that are hidden for lack of room. Null with large icons, since each
    /// group has its own menu.
    QToolButton* more_ = nullptr;
    /// Replaced widgets. They are hidden at once but deleted later, since a click on one of them may still be
    /// running a command.
    std::vector<QWidget*> former_;
};

}  // namespace Ku
