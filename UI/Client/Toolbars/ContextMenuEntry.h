#pragma once

namespace Ku {

class CommandContext;

/// A base class for commands that context menus show even if they can't be used. The tooltip says why.
class IContextMenuEntry {
public:
    /// Returns whether the menu shows the command. Also updates the tooltip.
    virtual bool standsInContextMenu(const CommandContext& context) = 0;

protected:
    ~IContextMenuEntry() = default;
};

}  // namespace Ku
