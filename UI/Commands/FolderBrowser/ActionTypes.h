#pragma once

#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"

namespace Ku {

/// What differs between the uses of the picker.
struct QTDestinationsDlg::Action {
    const char* key;
    const char* text;
    /// The button that leads to the files of this computer, for those that have one.
    const char* localKey;
    const char* localText;
    /// Its key where the program can't reach this computer's files: then they are uploaded on the web.
    const char* uploadKey;
    /// What the user must be allowed to do in the folder; empty for nothing.
    const char* permission;
};

}  // namespace Ku
