#pragma once

#include "Platform/Base/UnitSettings.h"
#include "Platform/Base/Units.h"

namespace Ks {
class Asset;
class AssetAdapter;
class Document;
class Entity;
}  // namespace Ks

namespace Ku {

class AssetSession;
class GraphicsView;
class ViewMgr;

/// Short ways to the design that the user works on. Everything may be null.
namespace ActiveAssetUtils {
AssetSession* assetSession();
Ks::Asset* asset();
Ks::AssetAdapter* assetAdapter();
Ks::Entity* assetSettings();
Ks::Document* getActiveDocument();
/// The units in which the user reads and types values; never null.
const Ks::Units::Unit* findSimpleLengthUnit();
const Ks::Units::Unit* findSimpleAngleUnit();
/// The system that the active design is measured in, or null.
const Ks::Units::UnitSystem* activeUnitSystem();
inline const Ks::Units::Unit* makeLengthUnit() { return findSimpleLengthUnit(); }
inline const Ks::Units::Unit* makeAngleUnit() { return findSimpleAngleUnit(); }
}  // namespace ActiveAssetUtils

namespace ActiveAssetUtilsUI {
ViewMgr* viewManager(AssetSession* session);
GraphicsView* graphicsView(AssetSession* session);
}  // namespace ActiveAssetUtilsUI

}  // namespace Ku
