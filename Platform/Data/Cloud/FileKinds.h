#pragma once

#include "Platform/Base/Text.h"

/// What the files of a project are, by the type that the service gives them.
namespace Ks::CloudFileUtility {

/// A design of this application, whether it is a part or an assembly.
bool isDesignFile(std::string_view mimeType);
/// A file that this application creates, such as a design, a drawing or a board.
bool isNativeFile(std::string_view mimeType);
bool isECADFile(std::string_view mimeType);
bool isMechanicalDesignFile(std::string_view mimeType);
/// A design of another CAD system that is stored unchanged.
bool isFilePlusItem(std::string_view mimeType);
bool isImage(std::string_view mimeType);

}  // namespace Ks::CloudFileUtility

namespace Ks::LoquoUtilities {

/// Returns the extension for files of this type, without a dot; empty when the type doesn't determine it.
HString mapMimeTypeToExtension(std::string_view mimeType);

}  // namespace Ks::LoquoUtilities
