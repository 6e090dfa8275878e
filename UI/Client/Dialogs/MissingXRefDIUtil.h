#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/PictureChecks.h"

#include <functional>
#include <vector>

namespace Ks {
class Document;
namespace CloudBrowser {
struct AccessRequest;
}
}  // namespace Ks

/// Tells the user which referenced designs an open design can't show.
namespace Ku::MissingXRefDIUtil {

using Ks::MissingXRefUtil::listOf;
/// If designs are missing, tells the user how to get access to them, or else offers to restore those that are
/// in the trash or in archived projects. Does nothing while offline.
void showMissingXRefDialogs(const Ks::Document* document);
/// Shows a notice that names the missing components of the design, and says why their projects can't provide
/// them. They are named even if they are still shown from copies on this computer. Removes the notice if
/// there are no such components.
void showWarningForMissingXRefs(const Ks::Document* document);
/// Restores the designs with these lineage ids from the trash or from archived projects. Then looks again for
/// everything that is missing in the open design, even if `lineages` is empty.
Ks::Status restore(const Ks::Document* document, const std::vector<Ks::HString>& lineages);
/// Does the same and shows errors. Returns false after an error.
bool restoreAndTell(const Ks::Document* document, const std::vector<Ks::HString>& lineages);
/// Opens an e-mail to the people who can grant access. If there is no e-mail program, a message names them.
void requestAccess(const Ks::CloudBrowser::AccessRequest& request);
/// Calls `restore` after the current event, and shows errors. Without errors, calls `then`. The link in a
/// notice uses this, since `restore` may remove the notice while the click is still being handled.
void restoreLater(const Ks::Document* document, const std::vector<Ks::HString>& lineages,
                  const std::function<void()>& then = {});

}  // namespace Ku::MissingXRefDIUtil
