#pragma once

namespace Ku::Commands {

class ShowNavigationToolbarCmdDef {
public:
    /// Shows the navigation bar. Works even when no command can be started. Nothing here calls this function;
    /// it is exported for other modules.
    static void show();
};

}  // namespace Ku::Commands
