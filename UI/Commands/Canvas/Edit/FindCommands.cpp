/*
 * Shows the user where the one selected object is, in the component browser or in the graphics
 * window. Both commands start from `onlySelection` and answer a missing selection with the same
 * error. The browser command passes the logical path on, while the window command turns the path
 * into a box and moves the camera to fit it.
 */
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

// Keeps the object off the edge of the view: a box 100 wide is fitted as if it were 110 wide.
constexpr double framingMargin = 1.1;

const Ks::LogicalSelection* onlySelection() {
    return SelectionMgr::onlySelection<Ks::LogicalSelection>();
}

bool isSelectedElsewhere(const CommandContext& context) {
    return onlySelection() && !BrowserManager::isInBrowser(context);
}

Ks::IString selectFirst() {
    return localizedString("FindNothing", "Select one object first.");
}

void findInBrowser(const CommandContext& context, Ks::Status& status) {
    if (!onlySelection())
        return status.addError(selectFirst());
    // Shows the browser first, since it may be hidden, or folded for lack of room.
    CommandDefinitionMgr::get()->executeCommand(L"ShowBrowserCommand", context);
    BrowserManager::createAndDisplay(context.assetSession(), onlySelection()->logicalPath());
}

/// The box around the selected object. If it has no size, the box around the nearest component that contains
/// it.
Ks::BBox selectedBox() {
    Ks::BBox box;
    auto way = onlySelection() ? onlySelection()->logicalPath().entities() : Ks::ObjectPath().entities();
    // Drops the last entity until the path has bounds. For a path A, B, C where neither C nor B
    // has any, the box of A results. If no entity has bounds, the loop ends with an empty path,
    // and the callers test the box with `isEmpty`.
    while (!way.empty() && !Ks::LogicalSelection::make(Ks::ObjectPath(way))->calculateBounds(box))
        way.pop_back();
    return box;
}

void findInWindow(const CommandContext& context, Ks::Status& status) {
    GraphicsView* const view = ActiveAssetUtilsUI::graphicsView(context.assetSession());
    Ks::BBox box = selectedBox();
    // `FindInWindow` declares no `applies`, so a run without a selection is turned away here.
    if (!view || box.isEmpty())
        return status.addError(selectFirst());
    box.scale(framingMargin);
    changeCamera(
        *view, [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) { camera.fit(box, view->aspect()); });
}

struct FindInBrowserCmdDef : SimpleCommand {
    FindInBrowserCmdDef()
        : SimpleCommand({.id = "FindInBrowser",
                         .name = localizedString("FindInBrowserCmdName", "Find in Browser"),
                         .repeatable = true,
                         .undisturbing = true,
                         .inContextMenuIf = isSelectedElsewhere,
                         .domainIntent = L"Platform",
                         .applies = onlySelection,
                         .run = findInBrowser}) {}
};
KU_ADDIN_MEMBER(FindInBrowserCmdDef);

struct FindInWindowCmdDef : SimpleCommand {
    FindInWindowCmdDef()
        : SimpleCommand({.id = "FindInWindow",
                         .name = localizedString("FindInWindowCmdName", "Find in Window"),
                         .repeatable = true,
                         .undisturbing = true,
                         .inContextMenuIf = [] { return !selectedBox().isEmpty(); },
                         .domainIntent = L"Platform",
                         .run = findInWindow}) {}
};
KU_ADDIN_MEMBER(FindInWindowCmdDef);

}  // namespace
}  // namespace Ku::Commands
