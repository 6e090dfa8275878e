#pragma once

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Utility.h"

namespace Ku::Commands {

/// Returns the address of a page on the site whose address is in the setting. If the setting is empty,
/// returns the address of the topic in the manual.
inline Ks::IString pageOfSite(const Ks::IString& setting, const Ks::IString& path, const Ks::IString& topic) {
    const Ks::IString site = Ks::ApplicationOptions::tryGet(setting);
    return site.empty() ? Ks::Utility::getLocalizedHelpQueryWebSite(topic) : site + path;
}

}  // namespace Ku::Commands
