#pragma once

namespace Ku::Commands {

class ShowNavigationToolbarCmdDef {
public:
    /// Shows the navigation bar. Works even when no command can be started. Nothing in this source code
    /// calls this function; it is there for add-ins that are developed elsewhere.
    static void show();
};

}  // namespace Ku::Commands
