#pragma once

#include "Platform/Base/Option.h"

namespace Ks {

/// What has to be known before anything is shown.
class BootstrapOptionGroup : public OptionGroup {
public:
    static BootstrapOptionGroup* get();

    /// The name of the look: "loomis-light-gray", "loomis-dark-gray" or "loomis-dark-blue".
    Option<IString> theme{"Theme", L"loomis-light-gray", this};
    /// As in "de-DE".
    Option<IString> userLanguage{"UserLanguage", L"en-US", this};

    bool isThemeOption(const OptionBase* option) const { return option == &theme; }

private:
    BootstrapOptionGroup() : OptionGroup("Bootstrap") {}
};

class ThemeUtility {
public:
    /// The name that pages get for a theme; unknown themes count as the light one.
    static IString getThemeName(const IString& theme);
    static bool isDark(const IString& theme);
};

}  // namespace Ks
