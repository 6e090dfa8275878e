#pragma once

#include "UI/Commands/Canvas/Views/ViewCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <list>

namespace Ks {
class PythonTextCommandInfo;
}

namespace Ku::Commands {

/// A setting of the view with its choices, such as the visual style, the projection or shadows.
struct DisplaySetting {
    struct Choice {
        const char* id;
        const char* name;
        int value;
        /// The key under which the name is translated, if it isn't the id.
        const char* nameKey = nullptr;
        Ks::ImageSetResource* icon = nullptr;
        const char* shortcut = "";
    };
    /// Reads and changes the setting.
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
    /// If empty, the setting is offered for all designs. In drawings it is always disabled.
    CommandDeclaration::Condition offered;
    /// Whether graphics presets include the setting. Then the first choice is "on" and the last one "off".
    bool inPresets = false;
    /// The attribute for the choice in usage reports.
    const char* reportedAs = "ViewDisplayCmdId";
    bool movesCamera = false;
    State state;
    std::vector<Choice> choices;
};

/// A setting as a list of its choices, and also as a text command if it declares one. The text command
/// accepts the choices of all settings, since scripts may rely on that.
class ViewDisplayCmdDefBase : private Detail::DeclaredInfo, public ViewCmdDefBase {
public:
    explicit ViewDisplayCmdDefBase(DisplaySetting setting);
    ~ViewDisplayCmdDefBase() override;
    /// The definition with this id, which must exist.
    static ViewDisplayCmdDefBase& of(std::wstring_view id);

    const DisplaySetting& setting() const { return setting_; }
    // For settings with only two choices, on and off.
    bool isOn() const { return setting_.state.read() != setting_.choices.back().value; }
    void turn(bool on);

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsVisible(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    void onSetupListItems(std::vector<Info*>& items) override;
    Info* onSelectedItem(const std::vector<Info*>& items) override;
    void choose(const Ks::IString& id) override;

private:
    const DisplaySetting setting_;
    std::list<Info> items_;
    std::list<SimpleCommand> shortcuts_;
    std::unique_ptr<KuCommandsTextCommand> textCommand_;
    std::unique_ptr<Ks::PythonTextCommandInfo> pythonCall_;
};

}  // namespace Ku::Commands
