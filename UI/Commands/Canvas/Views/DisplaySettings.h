#pragma once

#include "UI/Commands/Canvas/Views/ViewCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <list>

namespace Ks {
class PythonTextCommandInfo;
}

namespace Ku::Commands {

/// A setting of the view with all its choices: the visual style, the projection, shadows …
struct DisplaySetting {
    struct Choice {
        const char* id;
        const char* name;
        int value;
        /// The key of the name, where it is not the id.
        const char* nameKey = nullptr;
        Ks::ImageSetResource* icon = nullptr;
        const char* shortcut = "";
    };
    /// Where the setting is kept.
    struct State {
        std::function<int()> read;
        std::function<void(int)> write;
    };

    const char* id;
    const char* name;
    const char* nameKey = nullptr;
    Ks::ImageSetResource* icon = nullptr;
    const char* tooltip = nullptr;
    CommandDeclaration::TextCommand textCommand;
    /// Without one it is offered in every design that can be modelled.
    CommandDeclaration::Condition offered;
    /// Whether graphics presets decide it. The first choice is then "on", the last "off".
    bool inPresets = false;
    /// The attribute under which the choice is reported.
    const char* reportedAs = "ViewDisplayCmdId";
    bool movesCamera = false;
    State state;
    std::vector<Choice> choices;
};

/// A setting as a list of its choices, with its text command. Its command carries out the choices of all
/// settings, whichever id it is given.
class ViewDisplayCmdDefBase : private Detail::DeclaredInfo, public ViewCmdDefBase {
public:
    explicit ViewDisplayCmdDefBase(DisplaySetting setting);
    ~ViewDisplayCmdDefBase() override;
    /// The definition with this id; it has to exist.
    static ViewDisplayCmdDefBase& of(std::wstring_view id);

    const DisplaySetting& setting() const { return setting_; }
    // For settings that are either on or off.
    bool isOn() const { return setting_.state.read() != setting_.choices.back().value; }
    void turn(bool on);

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsVisible(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    void onSetupListItems(std::vector<Info*>& items) override;
    Info* onSelectedItem(const std::vector<Info*>& items) override;

private:
    const DisplaySetting setting_;
    std::list<Info> items_;
    std::list<SimpleCommand> shortcuts_;
    std::unique_ptr<KuCommandsTextCommand> textCommand_;
    std::unique_ptr<Ks::PythonTextCommandInfo> pythonCall_;
};

}  // namespace Ku::Commands
