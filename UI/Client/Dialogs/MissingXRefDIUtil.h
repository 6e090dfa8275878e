#pragma once

#include "Platform/Base/Status.h"

#include <vector>

namespace Ks {
class Document;
namespace CloudBrowser {
struct AccessRequest;
}
}  // namespace Ks

/// Tells the user about the designs that an open one needs and doesn't have.
namespace Ku::MissingXRefDIUtil {

/// A dialog, where the user can ask for rights, or restore what is in the trash.
void showMissingXRefDialogs(const Ks::Document* document);
/// A notice with the reason for each design. It goes when nothing is missing any more.
void showWarningForMissingXRefs(const Ks::Document* document);
/// Brings these designs back from the trash, and into the open one that misses them.
Ks::Status restore(const Ks::Document* document, const std::vector<Ks::HString>& lineages);
/// Writes to those who can grant access, or names them where no mail can be written.
void requestAccess(const Ks::CloudBrowser::AccessRequest& request);
/// The same for a click on a notice, which the search may take away. Shows what went wrong.
void restoreLater(const Ks::Document* document, const std::vector<Ks::HString>& lineages);

}  // namespace Ku::MissingXRefDIUtil
