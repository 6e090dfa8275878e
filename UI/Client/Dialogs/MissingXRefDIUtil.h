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
/// Opens an e-mail to the people who can grant access. If there is no e-mail program, a message names them.
void requestAccess(const Ks::CloudBrowser::AccessRequest& request);
/// Calls `restore` after the current event, and shows errors. The link in a notice uses this, since `restore`
/// may remove the notice while the click is still being handled.
void restoreLater(const Ks::Document* document, const std::vector<Ks::HString>& lineages);

}  // namespace Ku::MissingXRefDIUtil
