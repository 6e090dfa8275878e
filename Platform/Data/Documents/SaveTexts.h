/*
 * Chooses the message by testing the possible obstacles in order: a missing login, then an error
 * in getting the projects, and otherwise projects that are still loading.
 */
#pragma once

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks::DocumentUtils {

/// The reason why nothing can be saved to a project at the moment.
inline IString infoSynchronizingWithCloud() {
    if (!BaseAuth::isGlobalInstanceAuthenticated())
        return StringTable::getLocalizedString("KsData", "CyclonMustBeLoggedIn",
                                               "You must be logged in to perform this action.");
    auto* const browser = CloudBrowser::Browser::get();
    // The error is shown only when there is a current tenant. Without one, the message about
    // loading is used.
    if (const Status projects = browser->areProjectsAvailable();
        projects.isError() && browser->currentTenant())
        return projects.toString();
    return StringTable::getLocalizedString("KsData", "SynchronizingWithCloud",
                                           "Your projects are still being loaded. Try again in a moment.");
}

}  // namespace Ks::DocumentUtils
