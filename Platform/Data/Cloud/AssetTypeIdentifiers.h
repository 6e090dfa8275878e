/*
 * Gives one shared string constant to each kind of asset that the cloud distinguishes. The first
 * three repeat constants of the document types, so they change together with them; the others are
 * spelled out only here.
 */
#pragma once

#include "Platform/Data/Documents/DocumentType.h"

/// The cloud's names for the kinds of assets in files.
namespace Ks::CloudFileUtility {

inline const HString veltraAssetTypeIdentifier = veltraAssetType;
inline const HString veltra2DDrawingsAssetTypeIdentifier = drawingAssetType;
inline const HString nonCADAssetTypeIdentifier = nonCadAssetType;
inline const HString toolPathAssetTypeIdentifier = "ToolPathAssetType";
inline const HString veltraVoltariSchAssetTypeIdentifier = "VoltariSchAssetType";
inline const HString veltraVoltariPcbAssetTypeIdentifier = "VoltariPcbAssetType";
inline const HString veltraVoltariLbrAssetTypeIdentifier = "VoltariLbrAssetType";
inline const HString veltraVoltariDesignAssetTypeIdentifier = "VoltariDesignAssetType";

}  // namespace Ks::CloudFileUtility
