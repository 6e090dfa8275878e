#pragma once

#include <filesystem>

namespace Ks::XMLUtility {

/// Whether a file conforms to an XML schema. The log says why not.
bool schemaValidator(const std::filesystem::path& file, const std::filesystem::path& schema);

}  // namespace Ks::XMLUtility
