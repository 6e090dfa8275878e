#pragma once

#include "Platform/Data/Comments/CommentRequest.h"

namespace Ku::Commands {

/// Creates the access to the comments' pictures in the service's storage. Downloaded pictures are cached on
/// this computer. `nameSpace` is the part of the storage; if it is empty, "WIPDM" is used.
std::unique_ptr<Ks::CloudBrowser::Comments::IOSSService> ossServiceFactory(Ks::HString nameSpace);

/// The length in pixels of the longer side of a picture in the panel.
inline constexpr int commentPreviewSize = 640;

/// Returns a picture as a data URL for a page. The picture is encoded again and, with `largestSide`, reduced
/// to that size. Empty when the file is no picture. Can be called on any thread.
Ks::HString imageDataUrl(const std::filesystem::path& file, int largestSide = 0);

}  // namespace Ku::Commands
