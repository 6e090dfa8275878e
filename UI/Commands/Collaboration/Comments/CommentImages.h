#pragma once

#include "Platform/Data/Comments/CommentRequest.h"

namespace Ku::Commands {

/// The pictures of comments in the service's storage, with a copy of each on this computer.
std::unique_ptr<Ks::CloudBrowser::Comments::IOSSService> ossServiceFactory(Ks::HString nameSpace);

/// The longer side of a picture in the panel, in pixels.
inline constexpr int commentPreviewSize = 640;

/// A picture for a page, encoded anew and, with `largestSide`, reduced to it. Empty when the file is no
/// picture. From any thread.
Ks::HString imageDataUrl(const std::filesystem::path& file, int largestSide = 0);

}  // namespace Ku::Commands
