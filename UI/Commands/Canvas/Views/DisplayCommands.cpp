#include "Platform/Base/Analytics.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Canvas/Views/DisplaySettings.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <list>

namespace Ku::Commands {

namespace {

/// Definitions need theirs to the end.
Info* keptInfo(const wchar_t* key, const char* nameKey, const char* name, Ks::ImageSetResource* (*icon)(),
               const char* shortcut = "") {
    static std::list<Info> infos;
    return &infos.emplace_back(key, localizedString(nameKey, name), icon ? icon() : nullptr, ToolTipInfo(),
                               shortcut);
}

/// Shows the active design as the choice with this id says. Any of the commands here knows all choices.
void choose(const Ks::IString& id) {
    for (const DisplaySetting& setting : displaySettings())
        for (const DisplayChoice& choice : setting.choices)
            if (choice.id == id)
                return setting.apply(choice.value);
}

class DisplayCmd : public ViewCmd {
public:
    using ViewCmd::ViewCmd;

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    void onExecute(Ks::Status&) override { choose(chosen()); }
    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override {
        ViewCmd::onPrepareAnalyticsReportV2(report, reason);
        if (!chosen().empty())
            report.addAttribute(chosen(), "ViewDisplayCmdId");
    }
};

/// A setting as a list of its choices. Those with keys of their own can also be made without the list.
class DisplayListDef : public ViewCmdDefBase {
public:
    explicit DisplayListDef(const DisplaySetting& setting)
        : ViewCmdDefBase(keptInfo(setting.command, setting.nameKey, setting.name, setting.icon)),
          setting_(setting) {
        joinCommandGroup(CommandGroup::VisualizationGroup);
        for (const DisplayChoice& choice : setting.choices) {
            Info* const item = keptInfo(choice.id, choice.nameKey, choice.name, choice.icon, choice.shortcut);
            items_.push_back(item);
            if (*choice.shortcut)
                shortcuts_.push_back(std::make_unique<FunctionCommandDefinition>(
                    item, [this](const CommandContext& context) { return isAvailable(context); },
                    [this, item](const CommandContext&, Ks::Status&) { onListSelectionChanged(item); }));
        }
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<DisplayCmd>(this, context);
    }
    void onSetupListItems(std::vector<Info*>& items) override { items = items_; }
    Info* onSelectedItem(const std::vector<Info*>& items,
                         const Ks::Scene::IViewFragmentNode& model) override {
        const int value = setting_.value(model);
        for (std::size_t i = 0; i < items.size(); ++i)
            if (setting_.choices[i].value == value)
                return items[i];
        return nullptr;
    }

private:
    const DisplaySetting& setting_;
    std::vector<Info*> items_;
    std::vector<std::unique_ptr<FunctionCommandDefinition>> shortcuts_;
};

/// A menu in which settings that are either on or off stand as switches.
struct SwitchMenu {
    const char* member;
    const wchar_t* command;
    const char* name;
    Ks::ImageSetResource* (*icon)();
    std::vector<std::wstring_view> settings;
};

class SwitchMenuDef : public CommandDefinition, public IMenuControlHandler {
public:
    explicit SwitchMenuDef(const SwitchMenu& menu)
        : CommandDefinition(keptInfo(menu.command, Ks::ToHString(menu.command).c_str(), menu.name, menu.icon),
                            true) {
        joinCommandGroup(CommandGroup::VisualizationGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
        for (const std::wstring_view wanted : menu.settings)
            for (const DisplaySetting& setting : displaySettings())
                if (setting.command == wanted)
                    settings_.push_back(&setting);
    }
    ~SwitchMenuDef() override {
        if (menu_)
            menu_->destroy();
    }

    void onDropDownStart() override {
        const Ks::Scene::IViewFragmentNode model(ViewCmdUtility::getActiveModelFragmentNode());
        for (std::size_t i = 0; i < items_.size(); ++i)
            items_[i]->selected = model && settings_[i]->value(model);
    }
    void onMenuSelectionChanged(MenuItem* item) override {
        for (std::size_t i = 0; i < items_.size(); ++i) {
            if (items_[i].get() != item)
                continue;
            auto context = CommandContext::activeContext(CommandContext::menu);
            context.addArgument(ViewCmdDefBase::cmdIdArgument(),
                                Ks::IString(settings_[i]->choices[item->selected ? 0 : 1].id));
            CommandDefinitionMgr::get()->executeCommand(settings_[i]->command, context);
        }
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        return context && context->isModelingAsset();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return {}; }
    bool isInputControlCreated() override {
        if (menu_)
            return true;
        menu_ = MenuControl::make(info(), this);
        std::vector<MenuItem*> items;
        for (const DisplaySetting* setting : settings_) {
            Info* const shown = keptInfo(setting->command, setting->nameKey, setting->name, nullptr);
            items_.push_back(std::make_unique<MenuItem>(shown, true));
            items.push_back(items_.back().get());
        }
        menu_->items(items);
        CmdDefUIUtility::setInputControlForCmdDefUI(this, menu_);
        return true;
    }

private:
    std::vector<const DisplaySetting*> settings_;
    std::vector<std::unique_ptr<MenuItem>> items_;
    MenuControl* menu_ = nullptr;
};

/// `KuCommands.ViewCameraCmd ViewCameraOrthoCommand`
class DisplayText : public KuCommandsTextCommand {
public:
    using KuCommandsTextCommand::KuCommandsTextCommand;

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        if (parameters.parameters() > 0)
            context.addArgument(ViewCmdDefBase::cmdIdArgument(), parameters[0]);
        return {};
    }
};

const std::vector<SwitchMenu>& switchMenus() {
    static const std::vector<SwitchMenu> menus{
        {"ViewEffectCmdDef",
         L"ViewEffectCommand",
         "Effects",
         &Resources::ViewRealistic,
         {L"ViewGroundPlaneCommand", L"ViewGroundShadowCommand", L"ViewGroundReflectionCommand",
          L"ViewObjectShadowCommand", L"ViewAmbientOcclusionCommand", L"ViewMSAACommand"}},
        {"ViewLayoutGridCmdDef",
         L"ViewLayoutGridCommand",
         "Grid and Snaps",
         &Resources::Grid,
         {L"ViewLayoutGridOnCommand", L"ViewLayoutGridLockCommand"}},
    };
    return menus;
}

const std::vector<AddInMember> members = [] {
    std::vector<AddInMember> members;
    for (const DisplaySetting& setting : displaySettings())
        members.emplace_back(setting.member,
                             [&setting] { return std::make_shared<DisplayListDef>(setting); });
    for (const SwitchMenu& menu : switchMenus())
        members.emplace_back(menu.member, [&menu] { return std::make_shared<SwitchMenuDef>(menu); });
    // Only a name for the toolbar's menu that holds the others.
    members.emplace_back("ViewDisplayCmdDef", [] {
        return std::make_shared<FunctionCommandDefinition>(
            keptInfo(L"ViewDisplayCommand", "ViewDisplayCommand", "Display Settings",
                     &Resources::ViewDisplay),
            [](const CommandContext& context) { return context.isModelingAsset(); },
            [](const CommandContext&, Ks::Status&) {});
    });
    return members;
}();

const std::vector<std::unique_ptr<DisplayText>> texts = [] {
    std::vector<std::unique_ptr<DisplayText>> texts;
    for (const DisplaySetting& setting : displaySettings())
        if (setting.textCommand)
            texts.push_back(std::make_unique<DisplayText>(setting.textCommand, setting.help,
                                                          Ks::IString(setting.command)));
    return texts;
}();

}  // namespace
}  // namespace Ku::Commands
