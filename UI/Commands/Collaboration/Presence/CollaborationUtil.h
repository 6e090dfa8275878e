#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/Objects.h"

namespace Ks {
class Document;
}

/// Functions for designs that several people use.
namespace Ku::Commands::CollaborationUtil {

/// The id of the command that makes a read-only design writable again.
inline Ks::IString getDesignDisableReadOnlyCmdString() {
    return L"DisableReadOnlyCmd";
}

/// Returns the people who have opened or reserved the design or a design that is inserted in it. Each person
/// is listed once, the most recent first. Unknown people are null.
std::vector<std::shared_ptr<Ks::CloudBrowser::User>> getCollaborationData(const Ks::Document* document,
                                                                          bool excludeCurrentUser);

/// Whether this person has opened or reserved the design itself.
bool isUsedBy(const Ks::HString& lineage, const Ks::HString& userId);

/// Only for designs that the user has reserved. Whether the reservation will be released soon: his last save
/// is uploaded or being uploaded, and there are no newer unsaved changes.
bool isUnreservePending(const Ks::HString& lineage);

/// Returns data for pages: {"inUsedByUserData": {"userNameList", "userAvatarList"}, "reserveUser":
/// {"userAvatarPath", "releasingReservationTooltip", "userName", "isOther"}}. Members that don't apply are
/// missing. Offline, the users of the design aren't listed.
Ks::JSONNode pageData(const Ks::HString& lineage);

/// Updates the design's first row in the browser.
void refreshDesignRootCompBrowserEntry(const Ks::Document* document);

}  // namespace Ku::Commands::CollaborationUtil
