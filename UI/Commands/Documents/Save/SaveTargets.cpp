/*
 * Turns the place and name chosen for a cloud save into the JSON arguments of a file import.
 */
#include "UI/Commands/Documents/Save/SaveTargets.h"

namespace Ku {

std::shared_ptr<Ks::JSONNode> SaveFileDialogCloud::importDocumentArgs() const {
    if (!project || !folder)
        return nullptr;
    auto arguments = std::make_shared<Ks::JSONNode>("{}");
    Ks::JSONNode& json = *arguments;
    json["type"] = type;
    json["projectId"] = project->id();
    json["parentFolder"] = folder->id();
    json["description"] = description;
    json["itemName"] = name;
    json["versionNotes"] = "";
    json["CyclonAssetType"] = assetType;
    // Only a new version of an existing item carries these two; name "Part" with type "step" gives
    // "Part.step".
    if (!itemId.empty()) {
        json["CyclonItemId"] = itemId;
        json["CyclonItemName"] = name + L"." + type;
    }
    return arguments;
}

}  // namespace Ku
