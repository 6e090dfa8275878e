#pragma once

#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"

namespace Ku {

/// The texts and the permission that depend on the purpose of the dialog.
struct QTDestinationsDlg::Action {
    const char* key;
    const char* text;
    /// The text of the button for files of this computer. Null if there is no such button.
    const char* localKey;
    const char* localText;
    /// The key of this button's text while `appStreamHasLocalStorageAccess` is off. The program then can't
    /// read the user's files, and the button opens the folder's web page, where he can upload them. Null if
    /// there is no button in this case.
    const char* uploadKey;
    /// The permission that the user needs in the folder; empty if he needs none. Not used for `eSelect` and
    /// for custom actions that change files, for which `shouldEnableActionButton` chooses the permission
    /// itself.
    const char* permission;
};

}  // namespace Ku
