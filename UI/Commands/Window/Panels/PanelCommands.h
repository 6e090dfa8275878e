#pragma once

namespace Ku::Commands {

class ShowNavigationToolbarCmdDef {
public:
    /// Shows the navigation bar, for other modules. Works even when no command can be started.
    static void show();
};

}  // namespace Ku::Commands
