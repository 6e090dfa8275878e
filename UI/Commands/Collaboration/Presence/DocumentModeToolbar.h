#pragma once

#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Toolbars/Toolbar.h"

#include <QtWidgets/QWidget>

namespace Ku {

class Area;

/// Floats one banner over the top of the design: of the definitions with the highest priority, the one that
/// was pushed last. The widget itself has no height. It only marks the place, and comes and goes with its
/// layout.
class DocumentModeToolbar : public QWidget, private SplitViewEventSite, private SessionEventSite {
public:
    /// A banner. It belongs to whoever pushes it.
    class ToolbarDefinition {
    public:
        ToolbarDefinition(const Ks::UniqueString* toolbarId, int priority)
            : toolbarId_(toolbarId), priority_(priority) {}
        virtual ~ToolbarDefinition();

        int priority() const { return priority_; }
        /// Null when no toolbar has the id.
        Toolbar* toolbar() const;
        void updateToolbarAppearanceAndContent();
        /// Narrows one item so that the banner, which begins at `x`, leaves room before `right`.
        void adjustToolbarWidthForPositioning(int x, int toolbarWidth, int right) const;
        /// Pixels that stay free at the right.
        virtual int reservedWidth() const = 0;

    protected:
        /// Fills in the toolbar's items.
        virtual void onUpdateToolbarAppearanceAndContent() = 0;
        /// The item that may be narrowed, and how far.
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
