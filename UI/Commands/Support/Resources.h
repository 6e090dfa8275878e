#pragma once

#include "Platform/Base/Resource.h"

namespace Ku::Commands {

/// The pictures, style sheets, pages, layouts and other files of this module. A new one needs a line in
/// ResourceCatalogue.inc, and a picture also one in Resources/icons.json.
class Resources : private Ks::ResourceMgr {
public:
#define IMAGE_SET(name, path) static Ks::ImageSetResource* name();
#define IMAGE(name, path) static Ks::ImageResource* name();
#define CURSOR(name, path, x, y) static Ks::CursorResource* name();
#define RESOURCE_FILE(name, path) static Ks::Resource* name();
#include "UI/Commands/Support/ResourceCatalogue.inc"

    // The flags for a milestone, and for a milestone that was released as a revision. Users who read
    // "version" instead of "milestone" get other pictures.
    static Ks::ImageSetResource* MilestoneFlag();
    static Ks::ImageSetResource* RevisionMilestoneFlag();
    static Ks::ImageSetResource* CAMDemo(int index);

    static Ks::Resource* AssetShellLayout();
    static Ks::Resource* UDAWebShellLayout(bool singleBrowser);
    static Ks::Resource* ToolbarXml();
    static Ks::Resource* HUDXml();

    static const std::filesystem::path& folder();

private:
    Resources();
    static Resources* get();
};

}  // namespace Ku::Commands
