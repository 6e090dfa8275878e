// Text commands that control the data panel's page.

#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Dashboard/Scripting/PanelPage.h"
#include "UI/Commands/Support/CommandRun.h"

#include <QtWebEngineWidgets/QWebEngineView>

namespace Ku::Commands::Scripting {

namespace {

namespace fs = std::filesystem;
using Ks::IString;
using Ks::CloudService::CloudFileStore;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

MainDashboardController& panel() {
    return *MainDashboardController::get();
}

// The reply of commands that need a loaded page when the panel has none.
const Result noPage{1, L"Can't find JavaScriptObject"};

// ---- the page and its address

Result reload(const Parameters&) {
    reloadPanel();
    // Must follow reloadPanel(), which waits for the page, so that there is a page that can
    // navigate.
    panel().navigateToActiveProject();
    return {};
}

// Also gives the reply of `reload` and `url`, which call it last so that it shows the address
// after their change.
Result status(const Parameters&) {
    return {0, L"DataPanel URL : " + pageUrl()};
}

Result reloadAndReport(const Parameters& parameters) {
    reloadPanel();
    return status(parameters);
}

// The flags take precedence over a parameter, and /default over /local. Without a flag, any number
// of parameters other than one changes nothing and just shows the address.
Result url(const Parameters& parameters) {
    if (parameters.hasFlag("default")) {
        overridePage({});
    } else if (parameters.hasFlag("local")) {
        // A developer's program is below "build" in the source tree.
        const Ks::HString program = Ks::OS::platformGetExecutablePath().string();
        // Cuts the path at the last "/build/": /src/app/build/bin/program leads to
        // /src/app/Pages/data-panel/data_view_rel.html. Without such a folder the whole path is
        // kept, and the check below normally refuses the result.
        const fs::path page =
            fs::path(program.substr(0, program.rfind("/build/"))) / "Pages/data-panel/data_view_rel.html";
        // The error code keeps exists() from throwing; a path that can't be examined counts as
        // missing.
        if (std::error_code ignored; !fs::exists(page, ignored))
            return {1, L"Can not find dashbaord source code in " + Ks::ToIString(page)};
        overridePage(Ks::ToIString(page));
    } else if (parameters.parameters() == 1) {
        overridePage(parameters[0]);
    }
    return status(parameters);
}

Result collaborationAvatars(const Parameters& parameters) {
    const bool on = parameters.hasFlag("on"), off = parameters.hasFlag("off");
    // The option stores whether the avatars are hidden, so it is the reverse of /on.
    auto& hidden = Ks::GeneralOptionGroup::get()->disableDataPanelCollabAvatarsCommands;
    if (on && off)
        return {1, L"It cant be both On and Off!"};
    // Both flags together are refused above, so equal flags mean that neither was given. `hidden()
    // == off` means that the wanted state is already set: /on finds false, /off finds true. Either
    // way nothing is changed.
    if (on == off || hidden() == off)
        return {0, on ? L"Collaboration Avatars are Shown already" : L""};
    // Writes true for /off and false for /on.
    hidden(off);
    if (!parameters.hasFlag("refresh"))
        return {0,
                on ? L"Please refresh the data panel to see the Collaboration Avatars."
                   : L"Collaboration Avatars are Hidden. Please refresh the data panel to see the changes."};
    reloadPanel();
    return {0, on ? L"Collaboration Avatars in DataPanel are Shown"
                  : L"Collaboration Avatars in DataPanel are Hidden"};
}

// ---- scripts in the page

/// Returns the value of the script's last statement. Scripts can also end with
/// `korvaneJavaScriptObject.executeBrowserCommand("return", value)`, which returns `value`.
Result evaluate(const IString& script) {
    // The page's object is checked first, because the browser is only used once the panel has a
    // page.
    auto* const view =
        panel().jsObject() ? qobject_cast<QWebEngineView*>(panel().browser()->getQWidget()) : nullptr;
    if (!view)
        return noPage;
    // The callback shares this, as the answer may arrive after the wait has been given up and this
    // function has returned. The optional tells "no answer yet" from an answer without a value.
    const auto value = std::make_shared<std::optional<QVariant>>();
    // The script stands on lines of its own, so a comment at its end can't swallow the closing
    // brace. An exception is turned into an object with the key "thrown". A syntax error isn't
    // caught, since then nothing runs at all, and the answer has no value.
    view->page()->runJavaScript(
        "window.korvaneJavaScriptObject = { executeBrowserCommand: (command, value) => value }; undefined; "
        "try {\n" +
            Ks::toQString(script) + "\n} catch (error) { ({ thrown: String(error) }); }",
        [value](const QVariant& answer) { *value = answer; });
    // Also true for a script whose last statement is undefined.
    if (!Ks::waitUnlessClosing([&] { return value->has_value(); }) || !(*value)->isValid())
        return {1, L"The script has returned nothing."};
    // For a text or number the map is empty, so "thrown" is not found and the value itself is
    // returned. A script that returns an object with this key is reported as failed.
    const QVariant thrown = (*value)->toMap().value("thrown");
    // Objects and arrays don't convert to text this way, so scripts should return them through
    // JSON.stringify, as pageLoadTiming does.
    return {thrown.isValid() ? 1 : 0, (thrown.isValid() ? thrown : **value).toString().toStdWString()};
}

Result executeJavaScriptWithResult(const Parameters& parameters) {
    // The check is made here and not in evaluate(), which pageLoadTiming also uses with a fixed
    // script. A new caller that passes on a user's script needs the same check.
    return Ks::TextCmdUtilities::isAllowedTextCommand() ? evaluate(parameters[0])
                                                        : Result(1, L"Not available in this environment.");
}

/// The lines of the report on how long the page took to load, with the browser's events. Headings have none.
constexpr std::pair<const char*, const char*> timingLines[] = {
    {"", "Page load time break down: "},
    {"", "1. navigation start: 0 ms"},
    {"", "2. redirect: "},
    {"redirectStart", "redirect start: "},
    {"redirectEnd", "redirect end: "},
    {"", "3. fetch: "},
    {"fetchStart", "fetch start: "},
    {"", "4. DNS: "},
    {"domainLookupStart", "domain lookup start: "},
    {"domainLookupEnd", "domain lookup end: "},
    {"", "5. TCP: "},
    {"connectStart", "connect start: "},
    {"secureConnectionStart", "secure connect start: "},
    {"connectEnd", "connect end: "},
    {"", "6. request: "},
    {"requestStart", "request start: "},
    {"", "7. response: "},
    {"responseStart", "response start: "},
    {"responseEnd", "response end: "},
    {"", "8. processing: "},
    {"domLoading", "dom loading: "},
    {"domInteractive", "dom interactive : "},
    {"domContentLoadedEventStart", "dom content loaded event start : "},
    {"domContentLoadedEventEnd", "dom content loaded event end : "},
    {"domComplete", "dom complete: "},
    {"", "9. onload: "},
    {"loadEventStart", "load event start: "},
    {"loadEventEnd", "load event end: "},
};

// Fetches the browser's timing record as JSON text through evaluate() and turns its absolute times
// into milliseconds since the start of the navigation.
Result pageLoadTiming(const Parameters&) {
    const Result record = evaluate(L"JSON.stringify(performance.timing)");
    if (record.code != 0)
        return record;
    const Ks::JSONNode timing(Ks::ToHString(record.message));
    const std::int64_t start = timing["navigationStart"].asInt64();
    std::int64_t total = 0;
    // The total is the latest event's distance from the start. Events that haven't occurred have
    // the time 0, so their difference is negative and never wins over the initial 0.
    for (const Ks::JSONRef& time : timing.children())
        total = std::max(total, time.asInt64() - start);
    std::ostringstream report;
    report << "\nTotal page load time: " << total << " milliseconds(ms)\n";
    for (const auto& [event, label] : timingLines) {
        // An empty event name marks a heading, which is always printed. An event is left out if
        // its time is 0, as for a page without redirects. With a start of 1000 and fetchStart at
        // 1005, the line ends in "fetch start: 5 ms".
        if (!*event)
            report << '\n' << label << '\n';
        else if (const std::int64_t time = timing[event].asInt64(); time > 0)
            report << "   --->" << label << time - start << " ms\n";
    }
    return {0, Ks::ToIString(report.str())};
}

// ---- what the panel shows

Result showInLocation(const Parameters& parameters) {
    // Relies on parameters[0] being empty when no parameter was given; the count then decides
    // which of the two messages fits.
    if (parameters[0].empty())
        return {1, parameters.parameters() ? L"Empty lineageUrn parameter" : L"Missing lineageUrn parameter"};
    DataPanel::showInLocation(parameters[0]);
    return {0, L"Navigating to file location"};
}

Result showWaitCursor(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1, L"Insert 0 or 1"};
    // Only 1 shows the cursor; any other number hides it.
    const bool show = parameters.parameterAsInt(0) == 1;
    DataPanel::showWaitCursor(show);
    return {0, show ? L"wait cursor on" : L"wait cursor off"};
}

Result simulateUploadProgress(const Parameters&) {
    // The page itself plays the simulation, so it has to be loaded.
    if (!panel().jsObject())
        return noPage;
    panel().send("fakeUploadProgress", "{}");
    return {0, L"in progress"};
}

Result simulateUploadProgressTo(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1, L"Insert at least progress <0, 1>"};
    // The command takes the error before the kind, but updateProgress expects the kind first.
    // Without a third parameter the kind is "upload".
    DataPanel::updateProgress(float(parameters.parameterAsDouble(0)),
                              parameters.parameters() > 2 ? Ks::ToHString(parameters[2]) : "upload",
                              parameters[1]);
    return {0, L"in progress"};
}

// The event carries no changes; it is fired so that listeners update their display with the new
// setting.
Result flipUserName(const Parameters&) {
    auto& showsAvatar = UIInternalOptionGroup::get()->option<bool>("UserDisplayNameCmd_showAvatar", true);
    showsAvatar(!showsAvatar());
    Ks::CloudBrowser::BrowserNotificationEvent event;
    Ks::CloudBrowser::BrowserEventSource::get()->fireUsersUpdated(event);
    return {};
}

Result notifyMessage(const Parameters& parameters) {
    // Only the caller's text is sanitized, since the default is a fixed text.
    CloudFileStore::fireErrorMessage(parameters.parameters() ? Ks::Strings::sanitizeName(parameters[0])
                                                             : L"This is a error test message");
    return {0, L"Notify successfully."};
}

// ---- offline work

Result toggleOfflineWorkflows(const Parameters&) {
    // Held by reference, so the reply below reads the state after the switch.
    auto& enabled = Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled;
    enabled(!enabled());
    return {0, L"Offline workflows are now " + IString(enabled() ? L"enabled" : L"disabled")};
}

/// Files in the cache are named by their ids, so the name that the user knows is accepted too. Empty unless
/// exactly one file matches.
IString findCachedFile(const IString& name) {
    // Matches either the name known to the user or the name of the file on disk. Each match is
    // replaced by the path that the store gives for its lineage, so several versions of one design
    // become a single entry in the set.
    const auto* const store = CloudFileStore::get();
    std::set<fs::path> found;
    for (const auto& file : store->files()) {
        // The cache may also have earlier versions of the design.
        if (file.fileName() == name || Ks::ToIString(file.localPath.filename()) == name)
            found.insert(store->fileById(file.lineageUrn)->localPath);
    }
    // Two designs with the same name leave two paths. Neither is chosen, as the wrong design could
    // be opened.
    return found.size() == 1 ? Ks::ToIString(*found.begin()) : IString();
}

Result openOfflineFile(const Parameters& parameters) {
    if (!Ks::OfflineFileCache::get()->isOffline())
        return {1, L"Switch to offline mode first"};
    if (parameters.parameters() == 0)
        return {1, L"No file specified to open"};
    std::error_code ignored;
    // A path that exists is taken as it is, even outside the cache; only otherwise is the text
    // looked up as a name.
    const IString path =
        fs::exists(Ks::toPath(parameters[0]), ignored) ? parameters[0] : findCachedFile(parameters[0]);
    if (path.empty())
        return {1, L"Specified file does not exist in the offline cache"};
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("fileUri", path);
    context.addArgument("loadOffline", 1);
    return CommandRun(L"CyclonOpenAttachmentCommand", context).result();
}

// The command tables of the unit tests and of the erasing commands use the name "Dashboard" too.
const Ks::TextCommandSubjectArea dashboardArea("Dashboard", "Commands for Korvane dashboard integration");
const Ks::TextCommandSubjectArea dataPanelArea("DataPanel", "Internal commands for Data panel.");

// The two reload commands differ: Dashboard.Reload returns to the active project, while
// DataPanel.reload replies with the page's address.
const Ks::TextCommandFunction commands[] = {
    {"DataPanel", "CollaborationAvatars",
     "[/on] [/off] [/refresh] Shows or Hides Collaboration Avatars on Data panel", "", collaborationAvatars},
    {"DataPanel", "reload", "Reload data panel", "", reloadAndReport},
    {"DataPanel", "status", "Show data panel status", "", status},
    {"DataPanel", "url", "[/default] [/local] or [\"new-URL\"] Set or get data panel URL", "", url},
    {"Dashboard", "Reload", "Reload projects", "", reload},
    {"Dashboard", "executeJavaScriptWithResult", "<script> Run a script in the data panel and show its value",
     "", executeJavaScriptWithResult},
    {"Dashboard", "PageLoadTiming",
     "Get the detailed timing statistics for page navigation and load events; only supported on Chrome "
     "browser",
     "", pageLoadTiming},
    {"Dashboard", "ShowInLocation",
     "<lineageUrn> Navigate to the file's location in the Data Panel and highlight it", "", showInLocation},
    {"Dashboard", "ShowWaitCursor", "Show or hide wait cursor", "<0|1>", showWaitCursor},
    {"Dashboard", "SimulateUploadProgress", "Start simulation of sending upload progress events", "",
     simulateUploadProgress},
    {"Dashboard", "SimulateUploadProgressTo", "Simulation upload progress", "<progress> [error] [kind]",
     simulateUploadProgressTo},
    {"Dashboard", "FlipUserName", "Toggle the appearance of the user button in the Right-hand QAT.", "",
     flipUserName},
    {"Dashboard", "NotifyMessage", "<Message>Notify a message to notification center, for test purpose.", "",
     notifyMessage},
    {"Dashboard", "OpenOfflineFile", "<file-path> Open a document with the given path in offline mode", "",
     openOfflineFile},
};

// Stands apart from the table because toggleCall refers to it by name, and above toggleCall so
// that it is constructed first.
const Ks::TextCommandFunction toggleText{"Dashboard", "ToggleOfflineWorkflows",
                                         "Enable/disable offline file interaction workflows", "[state]",
                                         toggleOfflineWorkflows};
/// Scripts pass the state that they expect. It is ignored, since the command always switches to the other
/// state.
const Ks::PythonTextCommandInfo toggleCall(toggleText, {.arguments = "s", .keywords = {"state"}});

}  // namespace
}  // namespace Ku::Commands::Scripting
