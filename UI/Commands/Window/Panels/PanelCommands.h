#pragma once

namespace Ku::Commands {

class ShowNavigationToolbarCmdDef {
public:
    /// Brings the navigation bar back, for other modules. Runs even while no command can start.
    static void show();
};

}  // namespace Ku::Commands
