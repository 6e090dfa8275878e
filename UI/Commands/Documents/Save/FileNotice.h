#pragma once

#include "Platform/Base/Text.h"

namespace Ku::Commands {

/// Tells the user where a file is that a command has written to this computer.
void showFileNotice(const Ks::IString& heading, const Ks::IString& path);

}  // namespace Ku::Commands
