#pragma once

#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Toolbars/Toolbar.h"

#include <QtWidgets/QWidget>

namespace Ku {

class Area;

/// Shows a banner above the design: the one with the highest priority or, if several have it, the last one
/// that was pushed. The banner is a floating toolbar, for which this widget reserves the space in the layout.
/// Without a banner its height is zero.
class DocumentModeToolbar : public QWidget, private SplitViewEventSite, private SessionEventSite {
public:
    /// A banner. The caller who pushes it remains its owner.
    class ToolbarDefinition {
    public:
        ToolbarDefinition(const Ks::UniqueString* toolbarId, int priority)
            : toolbarId_(toolbarId), priority_(priority) {}
        virtual ~ToolbarDefinition();

        int priority() const { return priority_; }
        /// Null when there is no toolbar with this id.
        Toolbar* toolbar() const;
        void updateToolbarAppearanceAndContent();
        /// Sets the width of one item so that the banner, which begins at `x`, leaves the reserved width free
        /// before `right`.
        void adjustToolbarWidthForPositioning(int x, int toolbarWidth, int right) const;
        /// The width in pixels that stays free at the right.
        virtual int reservedWidth() const = 0;

    protected:
        /// Sets the texts and states of the toolbar's items.
        virtual void onUpdateToolbarAppearanceAndContent() = 0;
        /// The index of the item that may be narrowed, and its minimum width.
        virtual int elidedItemIndex() const = 0;
        virtual int minimumItemWidth() const = 0;

    private:
        const Ks::UniqueString* const toolbarId_;
        const int priority_;
    };

    static void pushToolbarDefinition(ToolbarDefinition& definition);
    static void removeToolbarDefinition(ToolbarDefinition& definition);
    static ToolbarDefinition* topDefinition();

    DocumentModeToolbar(Area* area, QWidget* parent);
    ~DocumentModeToolbar() override;

private:
    static void refreshTopDefinition();
    static void showTopToolbar();
    static void hideTopToolbar();
    QPoint computeToolbarPosition(const ToolbarDefinition& definition) const;
    void follow();

    bool event(QEvent* event) override;
    void splitViewActivate(SplitViewEvent&) override { follow(); }
    void splitViewUpdateArrangement(SplitViewEvent&) override { refreshTopDefinition(); }
    void sessionActivateForAsset(SessionEvent&) override { refreshTopDefinition(); }

    Area* const area_;
};

}  // namespace Ku
