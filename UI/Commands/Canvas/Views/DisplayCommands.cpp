/*
 * Makes a command with a list of choices from a `DisplaySetting`. The constructor enters the
 * definition in a shared list; running a choice searches that list for the choice's id and writes
 * its value through the setting's state. Menu choices and shortcuts go through `choose`, which may
 * first ask about the custom preset, while a text command brings the id as an argument. The
 * current choice isn't remembered here but read from the state when it is needed.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Python.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Canvas/Views/DisplaySettings.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

using Ks::Scene::GraphicsOptionGroup;

// The list is built at the first call, so a definition can register itself even during static
// initialization, whatever the order.
std::vector<ViewDisplayCmdDefBase*>& definitions() {
    static std::vector<ViewDisplayCmdDefBase*> instance;
    return instance;
}

/// Whether the choice replaces the graphics preset by the custom one, as switching an effect on or off does.
/// The selection effect can also be made fast or simplified, which keeps the preset.
bool leavesPreset(const DisplaySetting& setting, const DisplaySetting::Choice& choice) {
    // This compares addresses, so `choice` must be an element of `setting.choices` and not a copy.
    // The first choice counts as on and the last as off.
    const bool isOnOrOff = &choice == &setting.choices.front() || &choice == &setting.choices.back();
    // Choosing the current value again changes nothing and keeps the preset. If the custom preset
    // is already active, there is none to leave.
    return setting.inPresets && isOnOrOff && choice.value != setting.state.read() &&
           GraphicsOptionGroup::get()->graphicsPresetOption() != Ks::Scene::customPreset;
}

/// Asks the user whether his custom preset may be replaced.
bool mayReplaceCustomPreset() {
    MessageBox box;
    box.icon(MessageBox::informationIcon);
    box.title(localizedString("GraphicsPresetOverwriteInfoTitle", "<b>Graphics Presets</b>"));
    box.text(localizedString("GraphicsPresetOverwriteInfoText",
                             "<b>Performance</b> and <b>Quality</b> presets are read-only. Changes to "
                             "<b>Canvas Effects</b> overwrite the <b>Custom</b> preset."));
    const int ok = box.addButton(MessageBox::ok, true);
    box.addButton(MessageBox::cancel);
    box.doNotShowAgainKey("GraphicsPresetOverwriteInfoDoNotShow");
    return box.show() == ok;
}

class ViewDisplayCmd : public ViewCmd {
public:
    ViewDisplayCmd(ViewDisplayCmdDefBase* definition, const CommandContext& context)
        : ViewCmd(definition, context), reportedAs_(definition->setting().reportedAs) {}

protected:
    // Searches the choices of all definitions, not just of the one that made this command. The
    // first match wins, so lists that share a choice must also write it in the same way. An id
    // that no list has changes nothing.
    void onExecute(Ks::Status&) override {
        const Ks::HString id = Ks::ToHString(chosen());
        for (const ViewDisplayCmdDefBase* definition : definitions())
            for (const auto& choice : definition->setting().choices)
                if (choice.id == id)
                    return choose(definition->setting(), choice);
    }

    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override {
        ViewCmd::onPrepareAnalyticsReportV2(report, reason);
        const Ks::IString id = chosen();
        if (id.empty())
            return;
        report.addAttribute(id, reportedAs_);
        if (id == L"ViewLayoutGridOnCommand")
            report.addAttribute(Ks::IString(L"DisplayLayoutGridON"), "DisplayLayoutGrid");
        if (id == L"ViewLayoutGridOffCommand")
            report.addAttribute(Ks::IString(L"DisplayLayoutGridOFF"), "DisplayLayoutGrid");
        // Reports the bare name of an environment: `ViewEnvNightCommand` has 19 characters, and
        // without the 7 of the prefix and the 7 of the suffix, the 5 of `Night` remain.
        constexpr std::wstring_view prefix = L"ViewEnv", suffix = L"Command";
        if (id.starts_with(prefix) && id.ends_with(suffix))
            report.addAttribute(id.substr(prefix.size(), id.size() - prefix.size() - suffix.size()),
                                "DisplaySettingsWorkEnvironment");
    }

private:
    static void choose(const DisplaySetting& setting, const DisplaySetting::Choice& choice) {
        // This must come before the write. Afterwards the state would equal the choice's value,
        // and `leavesPreset` would find no change.
        if (leavesPreset(setting, choice))
            GraphicsOptionGroup::get()->graphicsPresetOption(Ks::Scene::customPreset);
        setting.state.write(choice.value);
    }

    const char* const reportedAs_;
};

/// Adds the choice that a text command names, as in `KuCommands.ViewCameraCmd ViewCameraOrthoCommand`.
void addChoice(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    // Only the first parameter counts. Without one, the context stays as it is.
    if (parameters.parameters() > 0)
        context.addArgument(ViewCmdDefBase::cmdIdArgument(), parameters[0]);
}

// The key of the tooltip's text is the setting's id with "Tip" added, as in `ViewMSAACommandTip`.
ToolTipInfo tooltipOf(const DisplaySetting& setting) {
    return setting.tooltip ? ToolTipInfo(localizedString(setting.id + Ks::HString("Tip"), setting.tooltip))
                           : ToolTipInfo();
}

}  // namespace

// Bases are initialized before members, so the info is built from the parameter before that is
// moved into `setting_`. The body must therefore use `setting_`.
ViewDisplayCmdDefBase::ViewDisplayCmdDefBase(DisplaySetting setting)
    : DeclaredInfo{{Ks::ToIString(setting.id),
                    localizedString(setting.nameKey ? setting.nameKey : setting.id, setting.name),
                    setting.icon, tooltipOf(setting)}},
      ViewCmdDefBase(&declaredInfo),
      setting_(std::move(setting)) {
    joinCommandGroup(CommandGroup::VisualizationGroup);
    if (setting_.movesCamera)
        joinCommandGroup(CommandGroup::CameraGroup);
    definitions().push_back(this);
    // The items get the order of the choices, on which `turn` and `onSelectedItem` rely. The
    // shortcut's command below keeps a reference to its item, so `items_` must not move its
    // elements when it grows.
    for (const auto& choice : setting_.choices) {
        const Info& item =
            items_.emplace_back(Ks::ToIString(choice.id),
                                localizedString(choice.nameKey ? choice.nameKey : choice.id, choice.name),
                                choice.icon, ToolTipInfo(), choice.shortcut);
        // A choice with a shortcut needs its own command. If two lists have the same choice, one command is
        // enough.
        if (!*choice.shortcut || CommandDefinitionMgr::get()->findCommandDefinitionById(item.key()))
            continue;
        // The command belongs to the first list with this choice but serves the others too, so one
        // available list is enough. With `ctrl+4`, for example, the shaded style can be chosen
        // from the single viewport's list or from that of the split view.
        const auto isOffered = [id = choice.id](const CommandContext& context) {
            return std::ranges::any_of(definitions(), [&](const ViewDisplayCmdDefBase* list) {
                return list->isAvailable(context) &&
                       std::ranges::any_of(list->setting_.choices,
                                           [&](const auto& own) { return std::string_view(own.id) == id; });
            });
        };
        shortcuts_.emplace_back(CommandDeclaration{.id = choice.id,
                                                   .name = item.name(),
                                                   .icon = choice.icon,
                                                   .shortcut = choice.shortcut,
                                                   .undisturbing = true,
                                                   .applies = isOffered,
                                                   .run = [this, &item] { choose(item.key()); }});
    }
    if (setting_.textCommand.name.empty())
        return;
    textCommand_ = std::make_unique<KuCommandsTextCommand>(
        setting_.textCommand.name, "[choice] " + setting_.textCommand.help, id(), "", addChoice);
    // This is made from the text command, which must exist first. The choice is its one string
    // argument, which a script can also pass as `id`.
    pythonCall_ = std::make_unique<Ks::PythonTextCommandInfo>(
        *textCommand_, Ks::PythonTextCommandInfo::Form{.arguments = "s", .keywords = {"id"}});
}

// Without this, later searches would reach a destroyed definition.
ViewDisplayCmdDefBase::~ViewDisplayCmdDefBase() {
    std::erase(definitions(), this);
}

// The id must be that of a registered definition, since the result of the search is dereferenced
// without a check.
ViewDisplayCmdDefBase& ViewDisplayCmdDefBase::of(std::wstring_view id) {
    return **std::ranges::find(definitions(), id, &CommandDefinition::id);
}

/// Called for what the user chooses in a menu. Text commands don't ask him.
void ViewDisplayCmdDefBase::choose(const Ks::IString& id) {
    // The choices are taken by reference because `leavesPreset` compares their addresses. If the
    // user declines, neither the preset nor the setting changes.
    const bool replacesCustom = std::ranges::any_of(setting_.choices, [&](const auto& choice) {
        return choice.id == Ks::ToHString(id) && leavesPreset(setting_, choice);
    });
    if (!replacesCustom || mayReplaceCustomPreset())
        ViewCmdDefBase::choose(id);
}

// Needs a setting with at least one choice, with on first and off last. For `ViewDomeCommand`,
// `turn(false)` chooses `ViewDomeOffCommand`. It may ask the user, as a choice in the menu does.
void ViewDisplayCmdDefBase::turn(bool on) {
    choose((on ? items_.front() : items_.back()).key());
}

bool ViewDisplayCmdDefBase::onIsApplicable(const CommandContext* context) const {
    return ViewCmdDefBase::onIsApplicable(context) && onIsVisible(context);
}

// A setting without a condition is visible even without a context. One with a condition is hidden
// if there is no context to test.
bool ViewDisplayCmdDefBase::onIsVisible(const CommandContext* context) const {
    return !setting_.offered || (context && setting_.offered(*context));
}

std::unique_ptr<CommandBase> ViewDisplayCmdDefBase::onCreateCommand(const CommandContext& context) {
    return std::make_unique<ViewDisplayCmd>(this, context);
}

void ViewDisplayCmdDefBase::onSetupListItems(std::vector<Info*>& items) {
    for (Info& item : items_)
        items.push_back(&item);
}

// Expects the items in the order of `onSetupListItems`, since the position of the choice is used
// as the index. A value that no choice has selects nothing: the NPR effect has choices for 0, 1
// and 3, so a stored 2 gives null.
Info* ViewDisplayCmdDefBase::onSelectedItem(const std::vector<Info*>& items) {
    const auto chosen =
        std::ranges::find(setting_.choices, setting_.state.read(), &DisplaySetting::Choice::value);
    return chosen != setting_.choices.end() ? items[std::size_t(chosen - setting_.choices.begin())] : nullptr;
}

}  // namespace Ku::Commands
