#pragma once

#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Windows/Shell.h"

namespace Ku::Commands {

/// The base class of shells that show a design in the canvases of their window.
class SceneBasedShell : public Shell {
    KS_INTERFACE("Ku::Commands::SceneBasedShell", SceneBasedShell, Shell)
public:
    using Shell::Shell;

    /// The active view, and the view after another one; null if there is none.
    GraphicsView* view() const { return onView(); }
    GraphicsView* nextView(GraphicsView* after) const { return onNextView(after); }

    /// Shows the active view in the active canvas. If no canvas is active yet, gives each canvas a view.
    void bindView();
    /// Removes a view from its canvases. Null means all views.
    void unbindView(const GraphicsView* view);

protected:
    virtual GraphicsView* onView() const = 0;
    virtual GraphicsView* onNextView(GraphicsView* after) const = 0;

private:
    GraphicsView* freeView() const;
    void fillCanvases();
};

}  // namespace Ku::Commands
