#include "UI/Commands/Window/Shells/SceneBasedShell.h"

#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

void SceneBasedShell::bindView() {
    if (const auto* shown = Ks::query<AssetGraphicsView>(view())) {
        Ks::DocumentEvent event(shown->assetSession()->asset()->document(), Ks::Event::before);
        Ks::DocumentEventSource::get()->fireDocumentBindView(event);
    }
    SplitViewMgr* const views = SplitViewMgr::get(workspace()->windowIndex());
    if (!views->activeCanvas())
        return fillCanvases();

    GraphicsCanvas* const canvas = views->activeCanvas();
    if (canvas->view() == view())
        return;
    SplitViewEvent left(canvas->view());
    SplitViewEventSource::get()->fireSplitViewUnbindView(left);
    canvas->view(view());
    SplitViewEvent entered(view());
    SplitViewEventSource::get()->fireSplitViewBindView(entered);
}

void SceneBasedShell::fillCanvases() {
    SplitViewMgr* const views = SplitViewMgr::get(workspace()->windowIndex());
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases()) {
        GraphicsView* const shown = canvas->view() ? canvas->view() : freeView();
        if (!shown)
            continue;
        canvas->view(shown);
        if (!views->activeCanvas()) {
            views->activeCanvas(canvas);
            canvas->setFocus();
        }
    }
    // Arranges the toolbars first. Otherwise the size of the canvas would change later, and a large design
    // would be drawn twice.
    if (const Arrangement* const shown = workspaceWindow()->arrangementManager()->arrangement())
        shown->window()->settle();
    workspaceWindow()->forceImmediateRepaint();
}

/// Returns a view without a canvas. If there is none, makes one. Returns null if no view is active.
GraphicsView* SceneBasedShell::freeView() const {
    GraphicsView* last = nullptr;
    for (GraphicsView* next = view(); next && next != last; next = nextView(next)) {
        if (!next->canvas())
            return next;
        last = next;
    }
    const auto* of = Ks::query<AssetGraphicsView>(last);
    return of ? of->assetSession()->viewManager()->createView() : last;
}

void SceneBasedShell::unbindView(const GraphicsView* view) {
    if (AssetGraphicsView* const active = SceneUtilities::getActiveAssetGraphicView())
        active->assetSession()->viewManager()->rememberActive(active);
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases()) {
        if (!view || canvas->view() == view)
            canvas->view(nullptr);
    }
}

}  // namespace Ku::Commands
