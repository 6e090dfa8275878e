#pragma once

#include "Platform/Base/TextCommand.h"

namespace Ku::Commands::Scripting {

/// Whether commands may delete the user's work. In production installations they may only do so during a
/// test.
bool mayErase();
inline const Ks::TextCommandResult erasingRefused{1, L"This command is not supported in Production builds"};

/// Moves a folder's files, and its subfolders if wanted, to the trash: all of them or none. Doesn't ask the
/// user.
Ks::Status emptyFolder(const Ks::HString& folderId, bool withFolders);

}  // namespace Ku::Commands::Scripting
