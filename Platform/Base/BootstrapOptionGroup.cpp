/*
 * Creates the group of startup options on first use, and maps theme names other than the two dark
 * ones to light gray.
 */
#include "Platform/Base/BootstrapOptionGroup.h"

namespace Ks {

BootstrapOptionGroup* BootstrapOptionGroup::get() {
    static auto* instance = new BootstrapOptionGroup;
    return instance;
}

IString ThemeUtility::getThemeName(const IString& theme) {
    return isDark(theme) ? theme : L"loomis-light-gray";
}

bool ThemeUtility::isDark(const IString& theme) {
    return theme == L"loomis-dark-gray" || theme == L"loomis-dark-blue";
}

}  // namespace Ks
