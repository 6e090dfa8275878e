/*
 * Keeps a fixed table of environments and lays the active one over the colours of the theme. The
 * options yield an id, either the user's choice or one derived from the theme, the table turns the
 * id into an entry, and `surround` copies from that entry what the options allow. An id without an
 * entry leaves the theme's colours untouched.
 */
#include "Platform/Scene/Environments.h"

#include "Platform/Base/OptionGroups.h"
#include "Platform/Scene/GraphicsOptions.h"

namespace Ks::Scene {

namespace {

// Splits 0xRRGGBB into fractions of 255: 0x0B1020 becomes 11/255, 16/255 and 32/255. Red isn't
// masked, so `hex` must not exceed 0xFFFFFF.
constexpr Color rgb(unsigned hex) {
    return {float(hex >> 16) / 255, float(hex >> 8 & 0xFF) / 255, float(hex & 0xFF) / 255};
}

// clang-format off
constexpr IEnvironment environments[] = {
    //           top            bottom         light                   zenith         horizon        floor
    {L"Night",   rgb(0x0B1020), rgb(0x27324D), {0.80f, 0.86f, 1.00f}, {rgb(0x05070F), rgb(0x3A4A73), rgb(0x121829)}},
    {L"Grey",    rgb(0x4A4D52), rgb(0x6C7076), {1.00f, 1.00f, 1.00f}, {rgb(0x2E3034), rgb(0x74787F), rgb(0x3F4247)}},
    {L"Studio",  rgb(0xE6E4E0), rgb(0xFFFFFF), {1.00f, 1.00f, 1.00f}, {rgb(0xC9CCD2), rgb(0xFFFFFF), rgb(0xDAD8D4)}},
    {L"Blue",    rgb(0x7FA9D8), rgb(0xDDEAF7), {0.92f, 0.98f, 1.06f}, {rgb(0x4D84C4), rgb(0xE4EEF9), rgb(0x9DB9D9)}},
    {L"Horizon", rgb(0x9DB2D6), rgb(0xFBE3C4), {1.08f, 0.97f, 0.86f}, {rgb(0x6580B8), rgb(0xFFD9A8), rgb(0xB9A28D)}},
    {L"Field",   rgb(0xB5D6F0), rgb(0xD3E4BC), {1.02f, 1.05f, 0.93f}, {rgb(0x6FAAE3), rgb(0xEAF3F2), rgb(0x9DBA7C)}},
};
// clang-format on

}  // namespace

// The result points into the constant table, so it stays valid for the whole run and must not be
// deleted. Ids match exactly, including case.
const IEnvironment* IEnvironment::LoadEnvironment(std::wstring_view id) {
    for (const IEnvironment& environment : environments)
        if (environment.id == id)
            return &environment;
    return nullptr;
}

EnvironmentEventSource* EnvironmentEventSource::get() {
    static auto* instance = new EnvironmentEventSource;
    return instance;
}

IString IEnvironment::ActiveEnvironmentID() {
    const auto& options = *GraphicsOptionGroup::get();
    return options.themedEnvironment() ? options.themeToEnvironmentID(BootstrapOptionGroup::get()->theme())
                                       : options.environmentID();
}

void IEnvironment::ActiveEnvironmentID(const IString& id) {
    auto& options = *GraphicsOptionGroup::get();
    options.environmentID(options.themedEnvironment() ? IString(options.s_ThemeDefault) : id);
}

ViewColors IEnvironment::surround(ViewColors colors) {
    // Null if, for instance, `themedEnvironment` is off while the stored id is still
    // `s_ThemeDefault`, which no entry bears.
    const IEnvironment* const active = LoadEnvironment(ActiveEnvironmentID());
    if (!active)
        return colors;
    const auto& options = *GraphicsOptionGroup::get();
    colors.light = active->light;
    if (options.displayDome())
        colors.dome = active->dome;
    // Light and dome are already set by now, since they apply to the theme's environment too.
    if (options.themedEnvironment())
        return colors;
    colors.top = active->top;
    // Green alone stands for brightness: Grey has 0x70 / 255 = 0.44 and gets light lines, Blue has
    // 0xEA / 255 = 0.92 and gets dark ones.
    colors.bottom = active->bottom;
    // Lines need a contrast to this background, not to that of the theme.
    const bool isDark = active->bottom.green < 0.5f;
    colors.edge = isDark ? rgb(0xE9ECEF) : rgb(0x1F2328);
    colors.grid = isDark ? rgb(0xC3CAD3) : rgb(0x49525C);
    return colors;
}

}  // namespace Ks::Scene
