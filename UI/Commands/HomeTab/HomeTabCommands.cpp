/*
 * Offers commands for starting the home tab, switching its place and logs, and running commands
 * inside its pages. Apart from LoadInHomeTabCmdDef, they are text commands: the table at the end
 * ties each name to a handler, which gets the parsed parameters and returns a number with a text
 * for the user. Handlers return 0 when they have done what was asked and 1 when they refuse or
 * need other arguments. Settings are kept in option objects, where a call with a value writes and
 * a call without one reads.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Commands/HomeTab/HomeTabController.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::TextCommandParameters;
using Ks::TextCommandResult;

void loadInHomeTab() {
    // The command applies as soon as the home tab is enabled, which doesn't mean that one is
    // active. In that case only the log tells why nothing happened.
    if (HomeTabSelectionUtility::getCurrentActiveHomeTab() != HomeTabType::NoHomeTab)
        HomeTabSelectionUtility::showHomeTab(true);
    else
        Ks::appLog(Ks::LogType::warning, "[LoadInHomeTabCmd] Home not launched.");
}

struct LoadInHomeTabCmdDef : SimpleCommand {
    LoadInHomeTabCmdDef()
        : SimpleCommand({.id = "LoadInHomeTabCommand",
                         .name = localizedString("LoadInHomeTabCommand", "Load In Home Tab"),
                         .undisturbing = true,
                         .applies = HomeTabSelectionUtility::isHomeTabEnabled,
                         .run = loadInHomeTab}) {}
};
KU_ADDIN_MEMBER(LoadInHomeTabCmdDef);

Ks::IString whyThereIsNoHomeTab() {
    const Ks::IString name = HomeTabSelectionUtility::getNotSupportedHubName();
    // Becomes a suffix for the messages about a kind of hub. A hub named North gives "not
    // available for BIM Hub - North"; without a name the message ends after the kind. The messages
    // for a pending migration and for unknown errors don't use it.
    const Ks::IString hub = name.empty() ? name : L" - " + name;
    switch (HomeTabSelectionUtility::getCurrentUDAHomeTabLaunchError()) {
        case UDAHomeTabLaunchError::MigrationPending:
            return L"CDE.udahometab is disabled. Check migration status";
        case UDAHomeTabLaunchError::BimHub:
            return L"CDE.udahometab is not available for BIM Hub" + hub;
        case UDAHomeTabLaunchError::OtherProductHub:
            return L"CDE.udahometab is not available for Nimbo hub" + hub;
        case UDAHomeTabLaunchError::PersonalHub:
            return L"CDE.udahometab is not available for personal hub" + hub;
        case UDAHomeTabLaunchError::NonBrandedHub:
            return L"CDE.udahometab is not available for non-veltra hub" + hub;
        case UDAHomeTabLaunchError::UnknownError:
            return L"CDE.udahometab is disabled because of unknown error";
        default:
            return L"CDE.udahometab is disabled.";
    }
}

TextCommandResult startHomeTab(const TextCommandParameters& parameters) {
    // Other words are refused before anything is reset. Without an argument, this relies on
    // parameters[0] reading as empty.
    if (!parameters[0].empty() && parameters[0] != L"reload" && parameters[0] != L"force")
        return {1, L"The home tab can be started with reload or force, not with " + parameters[0] + L"."};
    // Both calls come before isHomeTabEnabled is asked below, and they take effect even if the
    // start is then refused.
    HomeTabSelectionUtility::resetParsingCheck();
    HomeTabSelectionUtility::updateStartupExperience();
    const Ks::IString how = parameters.parameters() == 1 ? parameters[0] : Ks::IString();
    if (how == L"reload")
        HomeTabSelectionUtility::reloadUDAHomeTab();
    else if (how == L"force" || HomeTabSelectionUtility::isHomeTabEnabled())
        HomeTabSelectionUtility::launchUDAHomeTab();
    else
        return {1, whyThereIsNoHomeTab()};
    return {0, L"CDE.udahometab launched successfully."};
}

TextCommandResult switchPerformanceLogs(const TextCommandParameters& parameters) {
    auto& option = Ks::GeneralOptionGroup::get()->logApphomePerfomance;
    const bool isGiven = parameters.hasFlag("on") || parameters.hasFlag("off");
    // With /on the option becomes true, even if /off is given too; /off alone makes it false.
    // Without a flag it keeps its value, and the answer is the state with a usage hint.
    if (isGiven)
        option(parameters.hasFlag("on"));
    const Ks::IString state = Ks::IString(L"AppHome performance logs are: ") + (option() ? L"on" : L"off");
    if (isGiven)
        return {0, state};
    return {1, state + L"\nUse flags /on or /off to enable or disable Apphome performance logs"};
}

TextCommandResult setLogLevel(const TextCommandParameters& parameters) {
    // The same six names appear in the usage text below and in the help text of the command table,
    // so a new level has to be added in all three places.
    static const std::set<Ks::IString> levels = {L"TRACE", L"DEBUG", L"INFO", L"WARN", L"ERROR", L"FATAL"};
    auto& option = Ks::GeneralOptionGroup::get()->cdeLogLevel;
    // A function rather than a string, because the level has to be read when the answer is built.
    // After WARN is set, the last line returns "CDE Log Level is: WARN", while the refusals above
    // it show the unchanged level.
    const auto state = [&] { return L"CDE Log Level is: " + option(); };
    const Ks::IString usage = L"Use flags TRACE/DEBUG/INFO/WARN/ERROR/FATAL to set CDE log level";
    if (parameters.parameters() != 1)
        return {1, state() + L"\nUse only one flag - " + usage};
    if (!levels.contains(parameters[0]))
        return {1, state() + L"\n" + usage};
    option(parameters[0]);
    return {0, state()};
}

TextCommandResult executeInPage(const HomeTabPage* page, const TextCommandParameters& parameters) {
    // The browser and its JavaScript object are checked before the arguments, so a page that has
    // no browser yet gives that message even if the arguments are wrong too. The success text only
    // says that the command was handed over, not what came of it.
    if (!page->webBrowser())
        return {1, L"Can't get SingleTabBrowser"};
    if (!page->jsObject())
        return {1, L"Can't get JavaScriptObject"};
    if (parameters.parameters() != 2)
        return {1, L"Wrong number of arguments. Should be commandId, jsonArgs"};
    page->jsObject()->executeCommand(parameters[0], Ks::ToHString(parameters[1]));
    return {0, L"Command executed"};
}

TextCommandResult enableInDataPanel(const TextCommandParameters& parameters) {
    using namespace HomeTabUtility;
    if (Ks::ApplicationOptions::isProductionConfig())
        return {1, L"This command is not supported."};
    const Ks::IString feature = L"Home tab inside data panel feature ";
    const bool isEnabled = isHomeTabDataPanelEnabled(), wanted = parameters.hasFlag("on");
    if (!wanted && !parameters.hasFlag("off")) {
        static constexpr const wchar_t* states[] = {L"Unset", L"On", L"Off", L"Unknown"};
        // The stored number picks the text, so the order of the states must match
        // EnableHomeTabCmdState. The cast turns a negative number into a huge one, and the limit
        // of 3 catches it: 2 gives "Off", while both 7 and -1 give "Unknown".
        return {0, feature + L"is currently " + (isEnabled ? L"ENABLED" : L"DISABLED") +
                       L".\nEnableHomeTabCmdState is " + states[std::min(unsigned(dataPanelChoice()()), 3u)] +
                       L".\nFeature Flag 'data-hometab-inside-datapanel' value is " +
                       (Ks::FlagsManager::get()->isOn(dataPanelFlag, false) ? L"'true'." : L"'false'.")};
    }
    const Ks::IString state = wanted ? L"enabled." : L"disabled.";
    // Compares with the state in effect, not with the stored choice. A request that already
    // matches it returns here and stores nothing.
    if (wanted == isEnabled)
        return {0, feature + L"is already " + state};
    dataPanelChoice()(int(wanted ? EnableHomeTabCmdState::On : EnableHomeTabCmdState::Off));
    return {0, feature + state + L" Please restart the application to apply the changes."};
}

const Ks::TextCommandFunction textCommands[] = {
    {"Dashboard", "EnableHomeTab", "[/on/off] Enable or disable the home tab feature.", "",
     enableInDataPanel},
    {"CDE", "udahometab", "This is to start UDA home tab.", "[reload|force]", startHomeTab},
    {"Diagnostics", "AppHomePerformanceLogs", "AppHome performance logs on/off", "[/on|/off]",
     switchPerformanceLogs},
    {"Diagnostics", "CdeLogLevel", "CDE Log Level TRACE/DEBUG/INFO/WARN/ERROR/FATAL", "<level>", setLogLevel},
    {"Diagnostics", "HomeTabExecuteCommand", "ExecuteCommand by HomeTab JS Object", "<command> <arguments>",
     [](const TextCommandParameters& parameters) {
         // The controller is looked up when the command runs, not when this table is built, so
         // building the table doesn't create it.
         return executeInPage(SingleBrowserHomeTabController::get()->homeTab(), parameters);
     }},
    {"Diagnostics", "RightPanelExecuteCommand", "ExecuteCommand by RightPanel JS Object",
     "<command> <arguments>",
     [](const TextCommandParameters& parameters) {
         // This reaches the content panel of the home tab with two browsers, while the command
         // above serves the one with a single page.
         return executeInPage(&HomeTabController::get().rightPanel(), parameters);
     }},
};

}  // namespace
}  // namespace Ku::Commands
