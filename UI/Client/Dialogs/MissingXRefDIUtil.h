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

/// If designs are missing, offers to request access to them, or else to restore those that are in the trash
/// or in archived projects. Does nothing while offline.
void showMissingXRefDialogs(const Ks::Document* document);
/// Shows a notice that says why projects can't provide these designs, including those in the trash that are
/// still shown. If there are none any more, removes the notice.
void showWarningForMissingXRefs(const Ks::Document* document);
/// Restores these designs from the trash or from archived projects. Then looks again for everything that is
/// missing in the open design, even if `lineages` is empty.
Ks::Status restore(const Ks::Document* document, const std::vector<Ks::HString>& lineages);
/// Opens an e-mail to the people who can grant access. If there is no e-mail program, a message names them.
void requestAccess(const Ks::CloudBrowser::AccessRequest& request);
/// Calls `restore` after the current event, and shows errors. The link in a notice uses this, since `restore`
/// may remove the notice while the click is still being handled.
void restoreLater(const Ks::Document* document, const std::vector<Ks::HString>& lineages);

}  // namespace Ku::MissingXRefDIUtil
