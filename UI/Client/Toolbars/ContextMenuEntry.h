#pragma once

namespace Ku {

class CommandContext;

/// For a command that stands in context menus also while it can't be used. Its tooltip then says why.
class IContextMenuEntry {
public:
    virtual bool standsInContextMenu(const CommandContext& context) = 0;

protected:
    ~IContextMenuEntry() = default;
};

}  // namespace Ku
