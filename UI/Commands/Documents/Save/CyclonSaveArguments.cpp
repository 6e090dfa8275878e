/*
 * Each function here returns the name of one command argument as a Ks::UniqueString pointer, so
 * callers share one spelling instead of repeating the text. All but the last are generated by a
 * macro.
 */
#include "UI/Client/Commands/CyclonStringsUtils.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"

namespace Ku::Commands {

// The static local does the lookup on the first call, and later calls return the same pointer.
// Function and text can differ: notes() looks up "CyclonItemDescription", while description()
// looks up "description". Code that looks a name up by its text, as argumentName() does, must use
// the text and not the function name.
#define ARGUMENT_NAME(function, text)                                       \
    const Ks::UniqueString* CyclonNewItemCmdDef::function() {               \
        static const auto* const name = Ks::UniqueString::find(text, true); \
        return name;                                                        \
    }
ARGUMENT_NAME(assetType, "CyclonAssetType")
ARGUMENT_NAME(closingNewDocument, "CyclonClosingNewDocument")
ARGUMENT_NAME(copyDrawings, "copyDrawings")
ARGUMENT_NAME(customMessage, "CyclonSaveCustomMessage")
ARGUMENT_NAME(description, "description")
ARGUMENT_NAME(docType, "CyclonDocType")
ARGUMENT_NAME(documentId, "DocumentId")
ARGUMENT_NAME(documentPtr, "DocumentPtr")
ARGUMENT_NAME(isForceSave, "isForceSave")
ARGUMENT_NAME(isMilestoneChecked, "isMilestoneChecked")
ARGUMENT_NAME(isMilestoneDefaultNameUsed, "isMilestoneDefaultNameUsed")
ARGUMENT_NAME(isSaveAs, "isSaveAs")
ARGUMENT_NAME(isSaveAsLatest, "isSaveAsLatest")
ARGUMENT_NAME(itemName, "CyclonItemName")
ARGUMENT_NAME(itemid, "CyclonItemId")
ARGUMENT_NAME(milestoneName, "MilestoneName")
ARGUMENT_NAME(notes, "CyclonItemDescription")
ARGUMENT_NAME(parentFolder, "CyclonParentFolder")
ARGUMENT_NAME(projectId, "projectId")
ARGUMENT_NAME(reqInfoRequestId, "CyclonReqInfoRequestId")
ARGUMENT_NAME(reqInfoUniqueId, "CyclonReqInfoUniqueId")
ARGUMENT_NAME(reqInfoWorkflowId, "CyclonReqInfoWorkflowId")
ARGUMENT_NAME(savableDocs, "savableDocs")
ARGUMENT_NAME(saveExisting, "SaveExisting")
ARGUMENT_NAME(userDisplayName, "userDisplayName")
#undef ARGUMENT_NAME

const Ks::UniqueString* CyclonNewItemCmdDef::labelArgument() {
    // The helper supplies this name, so its text isn't repeated here.
    return CyclonStringsUtils::newItemCmdlabelArgument();
}

}  // namespace Ku::Commands
