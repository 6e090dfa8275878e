#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

/// A command for the option that gives each component a colour of its own. With `to`, it sets the option, and
/// is hidden while that would change nothing. Without `to`, it toggles the option.
CommandDeclaration colorCycling(const char* id, const char* name, Ks::ImageSetResource* icon,
                                std::optional<bool> to = {}, const char* help = nullptr) {
    auto& cycling = Ks::Scene::GraphicsOptionGroup::get()->MaterialColorCycling;
    return {
        .id = id,
        .name = localizedString(id, name),
        .icon = icon,
        .textCommand = {help ? id : "", help ? help : ""},
        .groups = {CommandGroup::VisualizationGroup, CommandGroup::BaseGroup},
        .stacking = StackingCategory::viewStackingCategory,
        .domainIntent = L"Platform",
        .visible = [&cycling,
                    to](const CommandContext& context) { return context.assetSession() && to != cycling(); },
        .applies =
            [&cycling, to](const CommandContext& context) {
                return context.isModelingAsset() && to != cycling();
            },
        .run = [&cycling, to] { cycling(to.value_or(!cycling())); }};
}

bool hasViewMenu(const CommandContext& context) {
    return context.asset() || (!Ks::ApplicationOptions::get()->isProductionConfig() &&
                               HomeTabSelectionUtility::isHomeTabShown());
}

const SimpleCommands commands{
    {"ViewColorCyclingOnCmdDef",
     [] {
         return colorCycling("ViewColorCyclingOnCmd", "Component Color Cycling On",
                             Resources::ViewColorCyclingOn(), true, "Component color cycling on");
     }},
    {"ViewColorCyclingOffCmdDef",
     [] {
         return colorCycling("ViewColorCyclingOffCmd", "Component Color Cycling Off",
                             Resources::ViewColorCyclingOff(), false, "Component color cycling off");
     }},
    {"ViewColorCyclingToggleCmdDef",
     [] {
         return colorCycling("ViewColorCyclingToggleCmd", "Display Component Colors",
                             Resources::ViewColorCyclingToggle());
     }},
    {"ViewWidgetCmdDef", [] {
         return CommandDeclaration{.id = "ViewWidgetCommand",
                                   .name = localizedString("ViewWidgetCommand", "View"),
                                   .icon = Resources::ViewVisibility(),
                                   .textCommand = {"ViewWidgetCmd", "View menu item."},
                                   .visible = hasViewMenu,
                                   .applies = hasViewMenu};
     }}};

}  // namespace
}  // namespace Ku::Commands
