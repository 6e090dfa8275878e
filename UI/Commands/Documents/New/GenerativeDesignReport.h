#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Reports to analytics that a design was created from a file, if the file says that it comes from a
/// generative study. `context` names the feature that has created the design, such as "NewDesignFromFile".
/// `computeStatus` says which features of the design have failed: 0 none, 1 Boundary Fill, 2 Combine, 3 both.
void sendAnalyticsReport(const Ks::IString& path, const Ks::HString& context, const Ks::Document& design,
                         unsigned computeStatus);

}  // namespace Ku::Commands
