#pragma once

#include "Platform/Data/Documents/EntityValue.h"

namespace Ks::NameView {
class NamedViews;
}

namespace Ks::CommonData {

/// Settings that are saved with a design:
/// `Ks::query<CommonDataAssetSettings>(asset->adapter()->assetSettings())`. To add a setting, add a member.
class CommonDataAssetSettings : public Entity {
    KS_INTERFACE("Ks::CommonData::CommonDataAssetSettings", CommonDataAssetSettings, Entity)
public:
    /// The settings of a design. If the design is null, returns null.
    static CommonDataAssetSettings* of(const Asset* asset);

    EntityValue<DrGeVector3d> sceneUp{this, "sceneUp", DrGeVector3d::kZAxis};
    EntityValue<DrGeVector3d> sceneFront{this, "sceneFront", -DrGeVector3d::kYAxis};
    EntityValue<DrGeVector3d> defaultSceneUp{this, "defaultSceneUp", DrGeVector3d::kZAxis};
    EntityValue<DrGePoint3d> currentHomeTarget{this, "currentHomeTarget"};
    EntityValue<DrGePoint3d> currentHomePosition{this, "currentHomePosition", {10, -10, 10}};
    EntityValue<DrGeVector3d> currentHomeUp{this, "currentHomeUp", DrGeVector3d::kZAxis};
    EntityValue<int> currentProjection{this, "currentProjection", 2};
    EntityValue<bool> perspWithOrthoFaces{this, "perspWithOrthoFaces", true};
    EntityValue<double> groundPlaneOffset{this, "groundPlaneOffset"};
    EntityValue<IString> diplayViewPorts{this, "diplayViewPorts"};
    EntityValue<bool> syncWindow{this, "syncWindow"};
    EntityValue<std::vector<double>> SplitViewPortdim{this, "SplitViewPortdim"};
    EntityValue<std::vector<IString>> splitViewDisplaySettings{this, "splitViewDisplaySettings"};
    /// The kinds of objects that are hidden everywhere in this design, such as "Bodies" and "Sketches".
    EntityValue<std::vector<IString>> globalVisibilityOverride{this, "globalVisibilityOverride"};
    EntityValue<IString> activeUnitSystem{this, "activeUnitSystem", L"mm"};
    /// The kind of design: 1 for a part, 2 for an assembly, 0 for a hybrid of both.
    EntityValue<int> DesignSubType{this, "designSubType"};

    /// The collection of named views; null if the library for scenes, which provides it, isn't loaded.
    NameView::NamedViews* namedViews() const;
};

}  // namespace Ks::CommonData
