#pragma once

#include <filesystem>

namespace Ks::CloudService {

/// A save whose upload was cancelled, or could not be queued, is only in the cache. When it lives on in
/// another design, or the user has given it up, this makes the cached file again what was saved before. On
/// the user-interface thread.
void giveUpUnsentSave(const std::filesystem::path& file);

}  // namespace Ks::CloudService
