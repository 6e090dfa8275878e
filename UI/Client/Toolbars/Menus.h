#pragma once

#include "UI/Client/Toolbars/Toolbar.h"

class QAction;
class QMenu;

namespace Ku {

/// Fills menus from toolbar items, and runs their commands.
namespace Menus {
/// Adds a command in its present state. Invisible commands are left out.
void add(QMenu* menu, CommandDefinition* definition, const Ks::IString& text = {},
         const Ks::IString& icon = {});
void add(QMenu* menu, ToolbarItem& item);
void fill(QMenu* menu, const std::vector<std::unique_ptr<ToolbarItem>>& items);
/// Adds the commands for the selected objects and for the view.
void fillContextMenu(QMenu* menu, const CommandContext& context);
/// Adds the entries of a list or menu control.
void fill(QMenu* menu, InputControl* control);
/// For commands that make their own menu: opens it below the toolbar button under the mouse, or else below
/// the focused one. Returns the chosen entry.
QAction* showBelowButton(QMenu* menu);

/// Whether any of these items, or of the items below them, has a visible command.
bool hasVisible(const std::vector<std::unique_ptr<ToolbarItem>>& items, const CommandContext& context);
/// Doubles ampersands. In menus and on buttons, a single one would disappear and underline the next letter.
QString withAmpersands(const Ks::IString& text);

/// An object of this class exists while a click on a toolbar button or in a menu is being handled.
struct Click {
    Click() { ++running; }
    ~Click() { --running; }
    Click(const Click&) = delete;
    Click& operator=(const Click&) = delete;

    inline static int running = 0;
};
}  // namespace Menus

}  // namespace Ku
