/*
 * Finds the design that the user works on and answers questions about it. The lookups form a
 * chain: the active session leads to its asset, and the asset to its adapter, settings or
 * document, with null passed on as soon as one link is missing. Nothing is stored here, so a
 * result can differ once another session becomes active. The view lookups start from a session
 * that the caller passes instead.
 */
#include "UI/Client/Sessions/ActiveAssetUtils.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

AssetSession* ActiveAssetUtils::assetSession() {
    return SessionMgr::get()->activeAssetSession();
}

Ks::Asset* ActiveAssetUtils::asset() {
    const AssetSession* session = assetSession();
    return session ? session->asset() : nullptr;
}

Ks::AssetAdapter* ActiveAssetUtils::assetAdapter() {
    const Ks::Asset* active = asset();
    return active ? active->adapter() : nullptr;
}

Ks::Entity* ActiveAssetUtils::assetSettings() {
    const Ks::AssetAdapter* adapter = assetAdapter();
    return adapter ? adapter->assetSettings() : nullptr;
}

Ks::Document* ActiveAssetUtils::getActiveDocument() {
    const Ks::Asset* active = asset();
    return active ? active->document() : nullptr;
}

bool ActiveAssetUtils::isObjectPathReadonly(const Ks::ObjectPath& path) {
    const Ks::Entity* object = path.leaf();
    const Ks::Document* const document = getActiveDocument();
    // Objects can also be changed in a read-only design, since the user can keep the changes with Save As.
    if (!object || !document)
        return true;
    // An object of another document is read-only unless its asset is the one being edited from the
    // active document. With document A active, an object of B can be changed only while
    // `editingAsset(A)` is that object's asset.
    return object->asset()->document() != document &&
           object->asset() != Ks::EIPMgr::get()->editingAsset(document);
}

bool ActiveAssetUtils::isSelectionSetReadonly(const Ks::SelectionSet& selection) {
    const auto paths = selection.paths();
    // One read-only path is enough; an empty selection gives false.
    return std::any_of(paths.begin(), paths.end(), isObjectPathReadonly);
}

const Ks::Units::Unit* ActiveAssetUtils::findSimpleLengthUnit() {
    const auto* settings = Ks::CommonData::CommonDataAssetSettings::of(asset());
    const auto* unit = settings ? Ks::Units::Unit::find(settings->activeUnitSystem()) : nullptr;
    // Millimetres are used without settings, for an unknown name, and when the unit found doesn't
    // measure length.
    return unit && unit->kind() == Ks::Units::Unit::length ? unit : Ks::Units::Unit::find(L"mm");
}

const Ks::Units::Unit* ActiveAssetUtils::findSimpleAngleUnit() {
    return Ks::Units::Unit::find(L"deg");
}

const Ks::Units::UnitSystem* ActiveAssetUtils::activeUnitSystem() {
    const auto* settings = Ks::CommonData::CommonDataAssetSettings::of(asset());
    return settings ? Ks::Units::UnitSystem::find(settings->activeUnitSystem()) : nullptr;
}

ViewMgr* ActiveAssetUtilsUI::viewManager(AssetSession* session) {
    return session ? session->viewManager() : nullptr;
}

GraphicsView* ActiveAssetUtilsUI::graphicsView(AssetSession* session) {
    // If several canvases show the design, the active one is used.
    AssetGraphicsView* const active = session ? SceneUtilities::getActiveAssetGraphicView() : nullptr;
    // The active canvas may belong to another session; then the view comes from the passed
    // session's own view manager.
    if (active && active->assetSession() == session)
        return active;
    return session ? Ks::query<GraphicsView>(session->viewManager()->view(GraphicsView::interfaceId()))
                   : nullptr;
}

Ks::SelectionSet* SelectionMgr::activeSessionSelectionSet() {
    const AssetSession* session = ActiveAssetUtils::assetSession();
    return session ? session->selectionManager()->selectionSet() : nullptr;
}

}  // namespace Ku
