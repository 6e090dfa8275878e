#include "UI/Commands/Canvas/Views/SwitchMenu.h"

#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/Photo/Luxtrace.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Canvas/Views/DisplaySettings.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

SwitchMenu::SwitchMenu(CommandDeclaration declaration, Switches (*list)())
    : SimpleCommand(std::move(declaration)), list_(list) {}

SwitchMenu::~SwitchMenu() {
    if (menu_)
        menu_->destroy();
}

bool SwitchMenu::isInputControlCreated() {
    if (!menu_) {
        menu_ = MenuControl::make(info(), this);
        CmdDefUIUtility::setInputControlForCmdDefUI(this, menu_);
    }
    return true;
}

void SwitchMenu::onDropDownStart() {
    switches_ = list_();
    items_.clear();
    std::vector<MenuItem*> items;
    for (const Switch& one : switches_) {
        MenuItem& item = items_.emplace_back(&one.info, true);
        item.selected = one.on;
        item.enabled = one.enabled;
        item.separator = one.info.key().empty();
        items.push_back(&item);
    }
    menu_->items(items);
}

void SwitchMenu::onMenuSelectionChanged(MenuItem* item) {
    const auto chosen =
        std::ranges::find(switches_, item->source, [](const Switch& one) { return &one.info; });
    // A copy, since `turn` may ask the user to confirm, and the menu may be filled again meanwhile.
    const auto turn = chosen != switches_.end() ? chosen->turn : nullptr;
    if (turn && isAvailable(CommandContext::activeContext(CommandContext::menu)))
        turn(item->selected);
    onDropDownStart();
}

namespace {

using namespace Ks::Scene;
using Switch = SwitchMenu::Switch;
using Switches = SwitchMenu::Switches;

Switch settingSwitch(std::wstring_view id, bool enabled = true) {
    auto& setting = ViewDisplayCmdDefBase::of(id);
    return {*setting.info(), setting.isOn(), enabled, [&setting](bool on) { setting.turn(on); }};
}

Switch presetLabel() {
    const int preset = GraphicsOptionGroup::get()->graphicsPresetOption();
    const auto label = [](const char* key, const char* name) {
        return Switch{{Ks::ToIString(key), localizedString(key, name)}, true, false};
    };
    if (preset == performancePreset)
        return label("ViewEffectGraphicsPresetPerformance", "Graphics Preset: Performance");
    if (preset == qualityPreset)
        return label("ViewEffectGraphicsPresetQuality", "Graphics Preset: Quality");
    return label("ViewEffectGraphicsPresetCustom", "Graphics Preset: Custom");
}

Switches effects() {
    using Throttler = EffectsAutoThrottler;
    const auto allowed = [](auto effect) { return !Throttler::get()->IsEffectThrottled(effect); };
    Throttler::get()->CheckEffectPriority();
    Switches list{presetLabel(), Switch()};
    if (!ViewCmdUtility::inRenderWorkspace()) {
        const bool ground = GraphicsOptionGroup::get()->displayGroundPlane();
        list.insert(
            list.end(),
            {settingSwitch(L"ViewDomeCommand"), settingSwitch(L"ViewGroundPlaneCommand"),
             settingSwitch(L"ViewGroundShadowCommand", ground && allowed(Throttler::groundShadow)),
             settingSwitch(L"ViewGroundReflectionCommand", ground && allowed(Throttler::groundReflection))});
    }
    // These two switches are disabled during ray tracing, which has its own shadows.
    const bool shaded = !LuxtraceSettings::get()->isEnabled();
    list.insert(
        list.end(),
        {settingSwitch(L"ViewObjectShadowCommand", shaded && allowed(Throttler::objectShadow)),
         settingSwitch(L"ViewAmbientOcclusionCommand", shaded && allowed(Throttler::ambientOcclusion)),
         settingSwitch(L"ViewMSAACommand", allowed(Throttler::MSAA))});
    return list;
}

Switches gridAndSnaps() {
    const auto& grid = *GridOptionsGroup::get();
    return {settingSwitch(L"ViewLayoutGridOnCommand", grid.enableLayoutGrid()),
            settingSwitch(L"ViewLayoutGridLockCommand", grid.enableLayoutGrid() && grid.showLayoutGrid()),
            settingSwitch(L"ToggleGridSnapCommand")};
}

/// A switch for kinds of objects, such as `Category::sketches`. The scene hides the kinds in the list that
/// the design stores.
Switch kindsSwitch(const Info& info, const std::vector<Ks::IString>& kinds) {
    const auto settings = ViewCmdUtility::getCommonDataAssetSettings();
    const auto isMine = [kinds](const Ks::IString& kind) { return std::ranges::count(kinds, kind) > 0; };
    const auto turn = [=](bool on) {
        const auto current = ViewCmdUtility::getCommonDataAssetSettings();
        auto hidden = current->globalVisibilityOverride();
        std::erase_if(hidden, isMine);
        if (!on)
            hidden.insert(hidden.end(), kinds.begin(), kinds.end());
        CommandMgr::getActiveCommandManager(-1)->finishSteps();
        Ks::TransactionScope step(current->asset()->transactionMgr(),
                                  localizedString("VisibilityOverrideCommand", "Object Visibility"),
                                  L"VisibilityOverrideCommand");
        current->globalVisibilityOverride(hidden);
        step.commit();
    };
    return {info, std::ranges::none_of(settings->globalVisibilityOverride(), isMine), true, turn};
}

Switches objectKinds() {
    if (!ViewCmdUtility::getCommonDataAssetSettings())
        return {};
    constexpr std::pair<const char*, const char*> kinds[] = {{Category::workPlanes, "Work Planes"},
                                                             {Category::jointOrigins, "Joint Origins"},
                                                             {Category::sketches, "Sketches"}};
    Switches list(2);
    std::vector<Ks::IString> all;
    for (const auto& [kind, name] : kinds) {
        all.push_back(Ks::ToIString(kind));
        list.push_back(
            kindsSwitch({all.back(), localizedString(Ks::HString("VO") + kind, name)}, {all.back()}));
    }
    list.front() =
        kindsSwitch({L"allWorkfeatures", localizedString("VOAllWorkfeatures", "All Work Features")}, all);
    return list;
}

CommandDeclaration menu(const char* id, const char* name, Ks::ImageSetResource* icon) {
    return {.id = id,
            .name = localizedString(id, name),
            .icon = icon,
            .groups = {CommandGroup::VisualizationGroup, CommandGroup::BaseGroup},
            .applies = &CommandContext::isModelingAsset};
}

struct ViewEffectCmdDef : SwitchMenu {
    ViewEffectCmdDef()
        : SwitchMenu(menu("ViewEffectCommand", "Effects", Resources::ViewRealistic()), effects) {}
};
KU_ADDIN_MEMBER(ViewEffectCmdDef);

struct ViewLayoutGridCmdDef : SwitchMenu {
    ViewLayoutGridCmdDef()
        : SwitchMenu(menu("ViewLayoutGridCommand", "Grid and Snaps", Resources::Grid()), gridAndSnaps) {}
};
KU_ADDIN_MEMBER(ViewLayoutGridCmdDef);

struct VisibilityOverrideCmdDef : SwitchMenu {
    VisibilityOverrideCmdDef()
        : SwitchMenu(menu("VisibilityOverrideCommand", "Object Visibility", Resources::VisiblityOverride()),
                     objectKinds) {}
};
KU_ADDIN_MEMBER(VisibilityOverrideCmdDef);

}  // namespace
}  // namespace Ku::Commands
