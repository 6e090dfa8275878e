#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/Objects.h"

namespace Ks {
class Document;
}

/// About designs that several people use.
namespace Ku::Commands::CollaborationUtil {

/// The command that makes a design savable again.
inline Ks::IString getDesignDisableReadOnlyCmdString() {
    return L"DisableReadOnlyCmd";
}

/// Who uses the design, or one that is inserted in it; the most recent first, each person once. People whom
/// nobody knows are null.
std::vector<std::shared_ptr<Ks::CloudBrowser::User>> getCollaborationData(const Ks::Document* document,
                                                                          bool excludeCurrentUser);

/// Whether the user's reservation of a design is about to be released: what he saved has arrived or is on its
/// way, and nothing newer of his waits to be saved.
bool isUnreservePending(const Ks::HString& lineage);

/// For pages: {"inUsedByUserData": {"userNameList", "userAvatarList"}, "reserveUser": {"userAvatarPath",
/// "releasingReservationTooltip", "userName"}}, with only what applies. Offline nobody counts as using it.
Ks::JSONNode pageData(const Ks::HString& lineage);

/// Has the browser show the design's first row anew.
void refreshDesignRootCompBrowserEntry(const Ks::Document* document);

}  // namespace Ku::Commands::CollaborationUtil
