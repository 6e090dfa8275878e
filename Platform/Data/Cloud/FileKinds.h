#pragma once

#include "Platform/Base/Text.h"

/// What the files of a project are, by the type that the service gives them.
namespace Ks::CloudFileUtility {

/// A component or an assembly.
bool isDesignFile(std::string_view mimeType);
/// Anything that this application makes: designs, drawings, boards …
bool isNativeFile(std::string_view mimeType);
bool isECADFile(std::string_view mimeType);
bool isMechanicalDesignFile(std::string_view mimeType);
/// A design of another CAD system, kept as it came.
bool isFilePlusItem(std::string_view mimeType);
bool isImage(std::string_view mimeType);

}  // namespace Ks::CloudFileUtility

namespace Ks::LoquoUtilities {

/// The extension that files of this type have, without a dot; empty where the type leaves it open.
HString mapMimeTypeToExtension(std::string_view mimeType);

}  // namespace Ks::LoquoUtilities
