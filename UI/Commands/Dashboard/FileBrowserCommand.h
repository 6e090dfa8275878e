#pragma once

#include "Platform/Base/Json.h"

namespace Ku::Commands {

/// Asks the user for a "single" file, "multiple" files or an "assembly", whose .zpj file is added if there is
/// one. The filter is written as for `FileDialog`. Returns a JSON object for a single file and a list
/// otherwise; empty if the user chose nothing. Each file is {"name", "size", "korvane": {"full", "dir",
/// "suffix"}}: its name, its size in bytes, its path, its folder and its type. The texts are Base64.
Ks::JSONNode chooseLocalFiles(const Ks::IString& operation, const Ks::IString& filter);

}  // namespace Ku::Commands
