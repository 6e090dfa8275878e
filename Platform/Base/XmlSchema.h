#pragma once

#include <filesystem>

namespace Ks::XMLUtility {

/// Whether the file conforms to the XML schema. If not, the reason is logged.
bool schemaValidator(const std::filesystem::path& file, const std::filesystem::path& schema);

}  // namespace Ks::XMLUtility
