/*
 * Answers which camera and which named views a command should work on. Everything is looked up
 * anew from the active design and the current selection, so no state is kept between calls and
 * results can differ after either changes.
 */
#include "UI/Commands/Canvas/Views/NamedViewsUtils.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"

namespace Ku::Commands {

Ks::StrongRef<Ks::Scene::Camera> NamedViewsUtils::getActiveCamera() {
    const GraphicsView* const view = ActiveAssetUtilsUI::graphicsView(ActiveAssetUtils::assetSession());
    return view ? view->camera() : nullptr;
}

Ks::StrongRef<Ks::NameView::NamedView> NamedViewsUtils::getSelectedNamedView() {
    const auto* const selection = SelectionMgr::onlySelection<Ks::CommonData::NamedViewSelection>();
    return selection ? selection->namedView() : nullptr;
}

Ks::StrongRef<Ks::NameView::NamedViews> NamedViewsUtils::getSelectedNamedViews() {
    const auto* const selection = SelectionMgr::onlySelection<Ks::CommonData::NamedViewsSelection>();
    return selection ? selection->namedViews() : nullptr;
}

// A view can be selected that belongs to another design than the active one. Comparing the assets
// rules it out, even if it could be modified.
bool NamedViewsUtils::isOwnViewSelected() {
    const auto view = getSelectedNamedView();
    return view && view->enableModify() && view->asset() == ActiveAssetUtils::asset();
}

Ks::StrongRef<Ks::NameView::NamedViews> NamedViewsUtils::getNamedViews() {
    const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    // Without settings there is no fallback on the selection either.
    if (!settings)
        return {};
    if (Ks::NameView::NamedViews* const own = settings->namedViews())
        return own;
    if (const auto selected = getSelectedNamedViews())
        return selected;
    // Last resort: a single view is selected, and the folder is found as its parent.
    const auto view = getSelectedNamedView();
    return view ? Ks::query<Ks::NameView::NamedViews>(view->parent()) : nullptr;
}

}  // namespace Ku::Commands
