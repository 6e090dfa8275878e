#pragma once

#include "Platform/Base/Status.h"

#include <memory>
#include <vector>

namespace Ks {

class Document;
class LinkInfo;

namespace MissingXRefUtil {

/// Returns the links to the missing components that a picture of the design lacks, at any depth. Hidden ones
/// don't count.
std::vector<std::shared_ptr<LinkInfo>> missingInPicture(const Document& document);
/// Refuses to write a file that would lack such components, and names them. Text commands that write pictures
/// ask this too. In the window, the user sees what his pictures lack.
Status checkPicture(const Document& document);
/// The first lines, and how many more there are. A list of hundreds wouldn't fit on the screen.
IString listOf(const std::vector<IString>& lines, const IString& separator);

}  // namespace MissingXRefUtil
}  // namespace Ks
