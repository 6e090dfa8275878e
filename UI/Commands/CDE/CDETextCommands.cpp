/*
 * Defines the text commands of the group "CDE", with which a user lists page components, changes
 * their configuration and waits for their content. The table at the end joins a name and a help
 * text to a body, which is either a function above it or a short lambda. CDETextCommand puts a
 * check of the environment in front of the body. The bodies keep no state of their own: they work
 * on shared singletons such as CDEMgr and CDEDataCollector, and return a number with a text for
 * the user.
 */
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Commands/CDE/CDEComponentDef.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/CDE/CDELogger.h"
#include "UI/Commands/CDE/CDEMgr.h"

namespace Ku {

namespace {

using Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

Result config(const TextCommandParameters& parameters) {
    // Without a component there is nothing to change, so the list is returned before the flag is
    // read.
    if (parameters.parameters() == 0)
        return {0, L"List of CDE components as below.\n" + CDEMgr::get().toJsonString({})};
    auto* definition = CDEMgr::get().getCDEComp(parameters[0]);
    if (!definition)
        return {1, L"No CDE component with name: " + parameters[0]};
    // Comes before the reset and before the reads and writes below, so that they work on a
    // configuration that has been set up.
    definition->initConfig();
    // The flag is tested before the number of parameters, so values given along with /default are
    // ignored.
    if (parameters.hasFlag("default")) {
        definition->resetConfig();
        return {0, L"Updated all configs, including page url as default: " + definition->pageUrl()};
    }
    // The component's name is counted too. So "history" alone prints its configuration, "history
    // X" makes X the base address, and "history X Y" sets the config X to Y.
    switch (parameters.parameters()) {
        case 1: {
            Ks::JSONNode json;
            definition->toJson(json, true);
            return {0, json.toIString(true)};
        }
        case 2:
            // The answer reads the address back from the definition instead of repeating the
            // input, so it shows what the page will be loaded from.
            definition->pageBaseUrl(parameters[1], true);
            return {0, L"New page url is: " + definition->pageUrl()};
        case 3:
            if (definition->setConfig(Ks::ToHString(parameters[1]), Ks::ToHString(parameters[2])))
                return {0, L"Updated config successfully."};
            return {1, L"Could not find related config to update: " + parameters[1]};
        default:
            return {0,
                    L"Too many input arguments, please refer example like: cde.history "
                    L"file://history/index.html"};
    }
}

// With neither flag the mode is only reported, and with both "on" wins. While the mode is on,
// CDEWebController::needCreateNewViewer asks for a new window at every showing, even if the
// definition allows reuse.
Result debuggingMode(const TextCommandParameters& parameters) {
    auto& manager = CDEMgr::get();
    if (parameters.hasFlag("on")) {
        manager.debuggingMode(true);
        return {0, L"\nUse debugging mode for all CDE components."};
    }
    if (parameters.hasFlag("off")) {
        manager.debuggingMode(false);
        return {0, L"\nNo longer use debugging mode for all CDE components."};
    }
    return {0, manager.debuggingMode() ? L"\nCurrent use debugging mode for all CDE components."
                                       : L"\nCurrent NOT use debugging mode for all CDE components."};
}

Result openConfig(const TextCommandParameters&) {
    const std::filesystem::path file = Ks::toPath(CDEMgr::get().getLocalCacheFile());
    // A file that was not saved yet is a normal case and returns 0 with a hint. Only a file that
    // exists but can't be opened returns 1.
    if (!std::filesystem::exists(file))
        return {0, L"\nCDE config not saved yet, use cde.saveConfig to save it.\n"};
    if (!Ks::OS::openFile(file))
        return {1, L"No program could open " + CDEMgr::get().getLocalCacheFile()};
    return {};
}

Result saveConfig(const TextCommandParameters&) {
    const Ks::Status status = CDEMgr::get().saveToLocalCache();
    // A failure passes the status itself on, so the user gets its reason instead of a general
    // text.
    return status.isOk()
               ? Result(0, L"CDE config saved to local file: \n" + CDEMgr::get().getLocalCacheFile())
               : Result(status);
}

Result waitDataLoadFinish(const TextCommandParameters& parameters) {
    if (parameters[0].empty())
        return {1, L"Please input cdeId like history, properties, team-switcher, etc."};
    // The collector reports a failure and a timeout with the same false, so the text below has to
    // name both.
    if (CDEDataCollector::get()->waitDataLoadFinish(parameters[0]))
        return {0, L"Finished succesfully got CDE html content."};
    return {1, L"Wait failed or timeout, fail to get CDE data/html content."};
}

struct CDETextCommand : Ks::TextCommandFunction {
    CDETextCommand(const char* name, const char* help, Body body, const char* format = "")
        : TextCommandFunction("CDE", name, help, format, [body = std::move(body)](const auto& parameters) {
              // The check is inside the stored function, so it is made at each call. The table is
              // built during static initialization, and a check there would be made just once, at
              // that time.
              if (!Ks::TextCmdUtilities::isAllowedTextCommand())
                  return Result(1, L"Not available in this environment.");
              return body(parameters);
          }) {}
};

const CDETextCommand commands[] = {
    {"allowlist", "print allow list of base page urls.",
     [](const auto&) {
         Ks::IString list;
         for (const auto& url : FrameworkJavaScriptHandler::get()->allowListedPageUrls())
             list += L"\n\t" + Ks::ToIString(url);
         return Result(0, list);
     }},
    {"clearLoadStatus", "Reset the load status and html contents",
     [](const auto&) {
         CDEDataCollector::get()->resetLoadStatus();
         return Result(0, L"Reset load status successfully.");
     }},
    {"config",
     "[cdeId newPageUrl] or [cdeId configId configValue] Set/get CDE page URL and configs, cdeId: "
     "history/properties...",
     config, "CDE.config [cdeId] [newPageUrl or configId] [configValue] [/default]"},
    {"debuggingMode", "[/on/off] Switch to debugging mode for all CDE components.", debuggingMode},
    {"logLevel", "[level] Set the mimum level of log to be shown in text command.",
     [](const auto& parameters) {
         // The level is set only if one is given, and is then read back. Without a parameter the
         // command is therefore a query.
         if (parameters.parameters() > 0)
             CDELogger::get().logLevel(Ks::ToHString(parameters[0]));
         return Result(0, Ks::ToIString(CDELogger::get().logLevel()));
     }},
    {"openConfig", "Open CDE Config local file", openConfig},
    {"resetConfig", "Reset CDE Config to default",
     [](const auto&) {
         CDEMgr::get().resetConfig();
         return Result(0, L"CDE config has been reset to default.");
     }},
    {"saveConfig", "Save CDE Config to local file for testing purpose", saveConfig},
    {"status", "Show CDE components status",
     [](const auto& parameters) {
         // Only a single parameter is used as the filter. Two names are treated like none.
         const Ks::IString filter = parameters.parameters() == 1 ? parameters[0] : Ks::IString();
         return Result(0, L"List of CDE components as below.\n" + CDEMgr::get().toJsonString(filter));
     },
     "[name]"},
    {"waitDataLoadFinish",
     "[cdeId: history/properties/team-switcher,etc.] Wait until CDE component data load finished on web UI.",
     waitDataLoadFinish},
};

}  // namespace
}  // namespace Ku
