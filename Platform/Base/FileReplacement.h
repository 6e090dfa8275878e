#pragma once

#include "Platform/Base/Files.h"

namespace Ks::FileUtil {

/// Like `writeFile`, but calls `mayReplace` directly before the new file takes the place of the old one. With
/// an error, the old one stays.
Status replaceFile(const std::filesystem::path& file,
                   const std::function<Status(const std::filesystem::path&)>& produce,
                   const std::function<Status()>& mayReplace);

}  // namespace Ks::FileUtil
