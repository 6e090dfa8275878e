#pragma once

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks::DocumentUtils {

/// Why nothing can be saved to a project yet.
inline IString infoSynchronizingWithCloud() {
    if (!BaseAuth::isGlobalInstanceAuthenticated())
        return StringTable::getLocalizedString("KsData", "CyclonMustBeLoggedIn",
                                               "You must be logged in to perform this action.");
    if (const Status projects = CloudBrowser::Browser::get()->areProjectsAvailable(); projects.isError())
        return projects.toString();
    return StringTable::getLocalizedString("KsData", "SynchronizingWithCloud",
                                           "Your projects are still being loaded. Try again in a moment.");
}

}  // namespace Ks::DocumentUtils
