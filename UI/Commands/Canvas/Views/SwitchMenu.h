#pragma once

#include "UI/Client/Framework/InputControl.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <list>

namespace Ku::Commands {

/// A drop-down menu of switches. It is filled each time when it opens.
class SwitchMenu : public SimpleCommand, public IMenuControlHandler {
public:
    /// An entry of the menu. If the key in `info` is empty, it is a separator.
    struct Switch {
        Info info;
        bool on = false;
        bool enabled = true;
        std::function<void(bool on)> turn;
    };
    using Switches = std::vector<Switch>;

    SwitchMenu(CommandDeclaration declaration, Switches (*list)());
    ~SwitchMenu() override;

    void onDropDownStart() override;
    void onMenuSelectionChanged(MenuItem* item) override;

protected:
    bool isInputControlCreated() override;

private:
    Switches (*const list_)();
    Switches switches_;
    std::list<MenuItem> items_;
    MenuControl* menu_ = nullptr;
};

}  // namespace Ku::Commands
