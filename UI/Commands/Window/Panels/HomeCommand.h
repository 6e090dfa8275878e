#pragma once

#include "UI/Client/Framework/FunctionCommand.h"

namespace Ku::Commands {

/// Goes to the home tab.
class ShowVeltraHomeCmdDef : public FunctionCommandDefinition {
public:
    ShowVeltraHomeCmdDef();
    static Info* info();

    /// Whether the command's button is marked, as it is while the home tab is shown.
    static void selected(bool value);
    static bool selected();
};

}  // namespace Ku::Commands
