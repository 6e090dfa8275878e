#pragma once

#include "Platform/Base/Status.h"

#include <vector>

namespace Ks {
class Document;
namespace CloudBrowser {
struct AccessRequest;
}
}  // namespace Ks

/// Tells the user which referenced designs an open design can't show.
namespace Ku::MissingXRefDIUtil {

/// Shows a dialog in which the user can request access, or restore designs from the trash.
void showMissingXRefDialogs(const Ks::Document* document);
/// Shows a notice with the reason for each design, until nothing is missing.
void showWarningForMissingXRefs(const Ks::Document* document);
/// Restores these designs from the trash, and shows them in the open design.
Ks::Status restore(const Ks::Document* document, const std::vector<Ks::HString>& lineages);
/// Writes to those who can grant access, or names them where no mail can be written.
void requestAccess(const Ks::CloudBrowser::AccessRequest& request);
/// The same for a click on a notice, which the search may take away. Shows what went wrong.
void restoreLater(const Ks::Document* document, const std::vector<Ks::HString>& lineages);

}  // namespace Ku::MissingXRefDIUtil
