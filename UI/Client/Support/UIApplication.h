#pragma once

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Product.h"

namespace Ku {

class UIApplication {
public:
    /// Whether a version with a higher major number is available. Its designs may have a format that this
    /// version can't open.
    static bool isMajorUpdateAvailable() {
        const Ks::HString available = Ks::ToHString(Ks::ApplicationOptions::tryGet(L"availableVersion"));
        return Ks::SoftwareVersion::versionInfo(available).majorNumber >
               Ks::SoftwareVersion::versionInfo().majorNumber;
    }

    /// Opens the Preferences dialog, at the page with this id if there is one.
    static void showPreferences(std::string_view pageId = {});

    /// Whether the signed-in user is new: he had not yet seen the Design workspace when he signed in. False
    /// in automated runs, unless a text command has changed it.
    static bool firstLaunch() { return firstLaunch_; }
    static void firstLaunch(bool value) { firstLaunch_ = value; }

private:
    static inline bool firstLaunch_ = false;
};

}  // namespace Ku
