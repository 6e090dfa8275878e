#pragma once

#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {
class CommandContext;
}

namespace Ku::Commands {

/// The document that a command works on: that of the session among its arguments, else the one it runs in. May be null.
Ks::Document* commandDocument(const CommandContext* context);

}  // namespace Ku::Commands
