#pragma once

#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

class ShowVeltraHomeCmdDef : public SimpleCommand {
public:
    ShowVeltraHomeCmdDef();

    /// Whether the command's button is marked. It is marked while the home tab is shown.
    static void selected(bool value);
    static bool selected();
};

}  // namespace Ku::Commands
