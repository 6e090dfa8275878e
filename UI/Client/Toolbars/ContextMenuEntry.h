#pragma once

namespace Ku {

class CommandContext;

/// For commands that are in context menus even if they can't be used. The tooltip says why.
class IContextMenuEntry {
public:
    virtual bool standsInContextMenu(const CommandContext& context) = 0;

protected:
    ~IContextMenuEntry() = default;
};

}  // namespace Ku
