#pragma once

#include "Platform/Base/UnitSettings.h"
#include "Platform/Base/Units.h"

namespace Ks {
class Asset;
class AssetAdapter;
class Document;
class Entity;
class ObjectPath;
class SelectionSet;
}  // namespace Ks

namespace Ku {

class AssetSession;
class GraphicsView;
class ViewMgr;

/// Access to the design that the user works on. The pointers may be null, except where a comment says
/// otherwise.
namespace ActiveAssetUtils {
AssetSession* assetSession();
Ks::Asset* asset();
Ks::AssetAdapter* assetAdapter();
Ks::Entity* assetSettings();
Ks::Document* getActiveDocument();
/// Whether an object can't be changed here, because it belongs to a design that is only shown as a component.
bool isObjectPathReadonly(const Ks::ObjectPath& path);
bool isSelectionSetReadonly(const Ks::SelectionSet& selection);
/// The units for values that the user reads and enters; never null.
const Ks::Units::Unit* findSimpleLengthUnit();
const Ks::Units::Unit* findSimpleAngleUnit();
/// The unit system of the active design, or null.
const Ks::Units::UnitSystem* activeUnitSystem();
inline const Ks::Units::Unit* makeLengthUnit() {
    return findSimpleLengthUnit();
}
inline const Ks::Units::Unit* makeAngleUnit() {
    return findSimpleAngleUnit();
}
}  // namespace ActiveAssetUtils

namespace ActiveAssetUtilsUI {
ViewMgr* viewManager(AssetSession* session);
GraphicsView* graphicsView(AssetSession* session);
}  // namespace ActiveAssetUtilsUI

}  // namespace Ku
