#pragma once

#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Windows/Shell.h"

namespace Ku::Commands {

/// A shell that shows views of a design in the canvases of its window.
class SceneBasedShell : public Shell {
    KS_INTERFACE("Ku::Commands::SceneBasedShell", SceneBasedShell, Shell)
public:
    using Shell::Shell;

    /// The view that the user works in, and the one after another; null for none.
    GraphicsView* view() const { return onView(); }
    GraphicsView* nextView(GraphicsView* after) const { return onNextView(after); }

    /// Gives each canvas a view.
    void bindView();
    /// Takes a view out of its canvases; null: all views.
    void unbindView(const GraphicsView* view);

protected:
    virtual GraphicsView* onView() const = 0;
    virtual GraphicsView* onNextView(GraphicsView* after) const = 0;

private:
    GraphicsView* freeView() const;
    void fillCanvases();
};

}  // namespace Ku::Commands
