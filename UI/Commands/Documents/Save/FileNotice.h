#pragma once

#include "Platform/Base/Text.h"

namespace Ku::Commands {

/// Shows a notice with the path of a file that a command has written to this computer.
void showFileNotice(const Ks::IString& heading, const Ks::IString& path);

}  // namespace Ku::Commands
