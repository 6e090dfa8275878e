#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Reports to analytics that a design was created from a file, if the file says that it comes from a
/// generative study.
void sendAnalyticsReport(const Ks::IString& path, const Ks::HString& context, const Ks::Document& design,
                         unsigned computeStatus);

}  // namespace Ku::Commands
