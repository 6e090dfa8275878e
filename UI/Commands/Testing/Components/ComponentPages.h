#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

class SingleTabBrowser;

/// The page that lists the installed modules.
class ExtensionManagerController {
public:
    static ExtensionManagerController* get();
    /// Null while the page is not open.
    SingleTabBrowser* browser() const;
};

namespace ComponentPages {
/// The number that "assignItemNumber" or "quickRelease" in the properties has last given out; empty if none.
Ks::HString lastItemNumber(const Ks::HString& action);
}  // namespace ComponentPages

}  // namespace Ku
