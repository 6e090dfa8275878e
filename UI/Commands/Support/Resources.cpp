/*
 * Defines the functions that look up this module's resources, each by a path relative to one
 * folder. Most come from ResourceCatalogue.inc: the header expands its lines into declarations,
 * and the macros here expand the same lines into definitions. Those written out by hand choose a
 * file at run time or have a fixed path. They all go through the one instance behind get(), which
 * is made at the first use.
 */
#include "UI/Commands/Support/Resources.h"

#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"

namespace Ku::Commands {

const std::filesystem::path& Resources::folder() {
    static const std::filesystem::path folder =
        Ks::PathInfo::coreAddInDirectory() / "Korvane" / "UI" / "Commands" / "Resources";
    return folder;
}

Resources::Resources() : ResourceMgr(folder()) {}

Resources* Resources::get() {
    static Resources instance;
    return &instance;
}

// L##path joins the prefix to the token, so a path in the catalogue must be a plain string
// literal. The same holds for the macros below.
#define IMAGE_SET(name, path)                 \
    Ks::ImageSetResource* Resources::name() { \
        return get()->imageSet(L##path);      \
    }
#define IMAGE(name, path)                  \
    Ks::ImageResource* Resources::name() { \
        return get()->image(L##path);      \
    }
#define CURSOR(name, path, x, y)             \
    Ks::CursorResource* Resources::name() {  \
        return get()->cursor(L##path, x, y); \
    }
#define RESOURCE_FILE(name, path)        \
    Ks::Resource* Resources::name() {    \
        return get()->resource(L##path); \
    }
#include "UI/Commands/Support/ResourceCatalogue.inc"

// The flag is asked in each call, so the picture follows the setting at the time of the call.
Ks::ImageSetResource* Resources::MilestoneFlag() {
    return get()->imageSet(Ks::Utility::isVersionRebrandingEnabled() ? L"Milestone_CCY" : L"Milestone");
}

Ks::ImageSetResource* Resources::RevisionMilestoneFlag() {
    return get()->imageSet(Ks::Utility::isVersionRebrandingEnabled() ? L"RevisionMilestone_CCY"
                                                                     : L"RevisionMilestone");
}

// The index starts at 1: 1 gives "Testing/CAMDemo/tool" and 13 gives "Testing/CAMDemo/select",
// while 0 and 14 give Unknown(). The position of a name is its meaning to callers, so "Record" has
// to stay at both 7 and 11, and new names belong at the end.
Ks::ImageSetResource* Resources::CAMDemo(int index) {
    static constexpr const wchar_t* names[] = {L"tool",       L"geometry", L"heights",  L"passes", L"linking",
                                               L"simulation", L"Record",   L"Previous", L"Next",   L"Close",
                                               L"Record",     L"Stop",     L"select"};
    if (index < 1 || index > int(std::size(names)))
        return Unknown();
    return get()->imageSet(Ks::IString(L"Testing/CAMDemo/") + names[index - 1]);
}

Ks::Resource* Resources::AssetShellLayout() {
    const bool canvasOnly = Ks::CommandLineMgr::get()->optionInCommandLine("canvasOnly");
    return get()->resource(canvasOnly ? L"Layouts/AssetShellLayoutCanvasOnly.xml"
                                      : L"Layouts/AssetShellLayout.xml");
}

Ks::Resource* Resources::UDAWebShellLayout(bool singleBrowser) {
    return get()->resource(singleBrowser ? L"Layouts/HomeTabLayout.xml" : L"Layouts/UDAWebShellLayout.xml");
}

Ks::Resource* Resources::ToolbarXml() {
    return get()->resource(L"Toolbar/Toolbars.xml");
}

Ks::Resource* Resources::HUDXml() {
    return get()->resource(L"HUD/HUD.xml");
}

}  // namespace Ku::Commands
