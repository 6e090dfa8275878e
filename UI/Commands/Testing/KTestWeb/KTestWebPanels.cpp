// Commands and validations with which tests execute steps in a page.

#include "UI/Commands/Testing/KTestWeb/KTestWebPanels.h"

#include "Platform/Base/OperationContext.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/Test/Validation.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Commands/CDE/KTestWebLifeCycleController.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/HomeTab/HomeTabController.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

namespace Ku {

using namespace Commands;
using Ks::IString;
using Ks::JSONNode;
using Ks::Test::Validation::ValidationDef;
using Parameters = Ks::TextCommandParameters;

namespace {

// Null if the controller has no browser or one of another type.
SingleTabBrowser* browserOf(const CDEWebController& controller) {
    return dynamic_cast<SingleTabBrowser*>(controller.webBrowser());
}

// Not a plain getter: it activates the panel before it returns the browser. A visibility check of
// such a panel therefore activates it as well.
SingleTabBrowser* activated(HomeTabPage& panel) {
    const HomeTabBaseController* const home = HomeTabSimpleFactory::getActiveHomeTab();
    // Another home tab may be the active one, so the addresses are compared. This also covers
    // null, which fails the first test before `home` is dereferenced.
    if (home != &HomeTabController::get() || !home->isLaunched())
        return nullptr;
    panel.setActive(true);
    return browserOf(panel);
}

}  // namespace

namespace KTestWebPanels {

// Searches the current tab of every browser. Tabs in the background aren't found, and neither are
// pages without a script object.
SingleTabBrowser* find(const IString& name) {
    SingleTabBrowser* found = nullptr;
    for (const WebBrowser* browser : WebBrowser::all()) {
        SingleTabBrowser* const tab = browser->currentTab();
        // The first match is accepted even if it is hidden. After that, hidden tabs are skipped,
        // so a visible match replaces it, and the last of several visible ones wins.
        if (!tab || !tab->jsObject() || (found && !tab->visible()))
            continue;
        // Takes the last folder of the path: "/Pages/history/index.html" gives "history". A query
        // or fragment in the address has no influence, as `path()` leaves it out.
        const QString folder = QUrl(Ks::toQString(tab->currentUrl())).path().section('/', -2, -2);
        if (folder.toStdWString() == name || tab->jsObject()->identifier()->name() == Ks::ToHString(name))
            found = tab;
    }
    return found;
}

SingleTabBrowser* dataPanel() {
    return MainDashboardController::get()->browser();
}

// The name is that of the script object and not of a folder, the second kind of name that `find`
// accepts.
SingleTabBrowser* extensionManager() {
    return find(L"ExtensionManagerJsObjectIdentifier");
}

SingleTabBrowser* contentPanel() {
    return activated(HomeTabController::get().rightPanel());
}

SingleTabBrowser* sidePanel() {
    return activated(HomeTabController::get().leftPanel());
}

SingleTabBrowser* personalizationScreen() {
    return PersonalizationWebController::get()->getWebBrowser();
}

SingleTabBrowser* homeTab() {
    return browserOf(*SingleBrowserHomeTabController::get()->homeTab());
}

// Returns whether there is a browser. On false the error is already in the status, so callers just
// stop.
bool require(const SingleTabBrowser* browser, Ks::Status& status) {
    if (!browser)
        status.addError(L"Failed, ERROR: Unable to get browser instance. Received NULL object");
    return browser;
}

}  // namespace KTestWebPanels

namespace {

/// Executes a step and returns the page's diagnostic information. If the page reports no result, the error
/// message begins with `sender`.
IString runStep(SingleTabBrowser* browser, const JSONNode& request, Ks::Status& status,
                const IString& sender = {}) {
    // Without a browser nothing is sent or logged, and the returned text is empty.
    if (!KTestWebPanels::require(browser, status))
        return {};
    const JSONNode answer(KTestWebLifeCycleController::get()->sendEventToBrowserAndGetResult(
        browser, request.stringify(), "KTestWebAutomation"));
    IString info = answer["diagnosticInfo"].asIString();
    // A missing result is distinguished from a failed one: the page then broke off before it could
    // judge the step. The diagnostic text is replaced in this case, so that the log says why there
    // is none.
    if (!answer.exists("isPassed")) {
        status.addError(sender + L"Failed, ERROR: Some uncaught exception in panel.");
        info = L"Not received (isPassed does not exist, panel possibly hung)";
    } else if (!answer["isPassed"].asBool()) {
        // The page's own message is filtered before it enters the status, because it can quote
        // text from the page or the step.
        status.addError(
            answer.exists("error")
                ? L"Failed, '" + Ks::withoutSecrets(answer["error"].asIString()) + L"'."
                : L"Failed, ERROR: Failed without error message, might be some uncaught exception in panel.");
    }
    // Only failed steps are logged as errors, since `HealthStatusValidator` reports all errors in the log.
    Ks::appLog(status.isOk() ? Ks::LogType::information : Ks::LogType::error,
               L"KTestWeb Diagnostic Info: " + info);
    // Returned for failed steps as well, so callers have to look at the status to know the
    // outcome.
    return info;
}

// A null browser is allowed here, since `runStep` reports it.
IString processGherkinCommand(SingleTabBrowser* browser, const IString& text, Ks::Status& status) {
    const JSONNode request;
    request["gherkin"] = text;
    return runStep(browser, request, status);
}

// Describes a panel once for both its command and its validation.
struct Panel {
    /// The first part of the names of its command and its validation.
    const char* name;
    const char* title;
    const char* commandName;
    // Called anew for each run, so a page that was reopened is found. The result may be null.
    SingleTabBrowser* (*getBrowser)();
    // Tells whether the command applies at the moment. Entries without their own condition always
    // apply.
    bool (*applies)() = [] { return true; };
};

// The commands and validations below are built from this array and keep references to its entries.
// It must therefore be defined before them and stay static.
const Panel panels[] = {
    {"DataPanel", "Data Panel", "Data Panel Execute JS Command", KTestWebPanels::dataPanel,
     [] { return MainDashboardController::get()->isDashboardReady(); }},
    {"ExtensionManager", "Extension Manager", "Extension Manager Execute JS Command",
     KTestWebPanels::extensionManager},
    {"ContentPanel", "Content Panel", "Content Panel Execute JS Command", KTestWebPanels::contentPanel,
     HomeTabSelectionUtility::isHomeTabEnabled},
    {"SidePanel", "Side Panel", "Side Panel Execute JS Command", KTestWebPanels::sidePanel,
     HomeTabSelectionUtility::isHomeTabEnabled},
    {"PersonalizationScreen", "Personalization Screen", "Personalization Screen Execute JS Command",
     KTestWebPanels::personalizationScreen},
    {"HomeTab", "HomeTab", "Execute a command on HomeTab component", KTestWebPanels::homeTab},
};

// ---- the commands

JSONNode getInputArguments(const CommandContext& context) {
    // Passes on every argument under its own name, so the page receives the command's arguments as
    // the fields of the request.
    JSONNode arguments;
    for (const auto& [name, value] : context.argumentMap())
        arguments[name->name()] = context.argumentAsString(name);
    return arguments;
}

// Captures a reference to the panel, which is valid because the declarations are made from the
// static array. The entry "DataPanel" results in the command "DataPanelCommand".
CommandDeclaration declareCommand(const Panel& panel) {
    const Ks::HString id = Ks::HString(panel.name) + "Command";
    return {.id = id,
            .name = localizedString(id, panel.commandName),
            .applies = panel.applies,
            .run = [&panel](const CommandContext& context, Ks::Status& status) {
                // The returned diagnostic text isn't needed, as `runStep` has logged it.
                runStep(panel.getBrowser(), getInputArguments(context), status, L"KTestWebCommand: ");
            }};
}

const SimpleCommands commands{
    panels, [](const Panel& panel) { return Ks::HString(panel.name) + "CommandDef"; }, declareCommand};

// ---- the validations

void checkVisibility(const Panel& panel, const Parameters& parameters, Ks::Status& status) {
    // The count includes the word "visible" itself, as in `visible false`.
    if (parameters.parameters() != 2)
        return status.addError(
            L"Failed, ERROR: Invalid parameter count for 'visible' subcommand. Expected 2, got " +
            std::to_wstring(parameters.parameters()) + L".");
    const IString& option = parameters[1];
    const SingleTabBrowser* const browser = panel.getBrowser();
    // A panel without a browser counts as not visible, so `visible false` succeeds for a page that
    // was never opened.
    const bool isVisible = browser && browser->visible();
    // Checked first, so that the comparison after it can treat everything except "true" as
    // "false".
    if (option != L"true" && option != L"false")
        status.addError(L"Failed, ERROR: Invalid option '" + option + L"' for subcommand 'visible'");
    else if (isVisible != (option == L"true"))
        status.addError(isVisible ? L"Failed, ERROR: Browser is visible"
                                  : L"Failed, ERROR: Browser is not visible");
}

// Requires at least one parameter, because the validation reads parameter 0 to choose between its
// two uses.
std::pair<bool, IString> checkParameters(const ValidationDef& definition, const Parameters& parameters) {
    if (parameters.parameters() < 1)
        return {false, L"All parameters should be filled."};
    return ValidationDef::defaultValidationFunc()(definition, parameters);
}

// Parameter 0 is either the word "visible", followed by true or false, or a complete Gherkin step
// for the page.
struct KTestWebValidatorDef : ValidationDef {
    KTestWebValidatorDef(const Panel& panel)
        : ValidationDef(
              Ks::HString(panel.name) + "Validator", "Veltra",
              "Validate " + Ks::HString(panel.title) + " component",
              [&panel](const Parameters& parameters, Ks::Status& status) {
                  if (parameters[0] == L"visible")
                      checkVisibility(panel, parameters, status);
                  else
                      processGherkinCommand(panel.getBrowser(), parameters[0], status);
              },
              {},
              {{"Gherkin String", "Gherkin based syntax command", "gherkin", true},
               {"Visibility check", "Check if the component is visible", "visible", true}},
              checkParameters) {}
};

// A list creates each definition in place from its panel and never moves it, so its address stays
// the same.
const std::list<KTestWebValidatorDef> validations(std::begin(panels), std::end(panels));

/// Opens the data panel. It is only shown beside a design, so a new design is created if none is open.
void openDataPanel() {
    Ks::TextCommandMgr::get()->executeCommandWithoutOutput(L"Document.AtLeastOne");
    executeCommandById(L"DashboardModeOpenCommand");
}

/// Runs the steps as soon as the next dialog shows the page.
void useInDialog(const IString& page, const IString& steps) {
    // Page and steps are captured by value, since the function runs later, when the caller's
    // parameters are gone.
    DialogScript::get()->add(page, [page, steps] {
        SingleTabBrowser* const browser = KTestWebPanels::find(page);
        Ks::Status status;
        // A page that isn't found is no failure of the steps. The return value reports it instead.
        if (browser)
            processGherkinCommand(browser, steps, status);
        // The command that registered the steps has already returned its own result, so a failure
        // must be passed to the manager directly.
        if (status.isError())
            Ks::TextCommandMgr::get()->fail(status.toString());
        return browser != nullptr;
    });
}

const Ks::TextCommandFunction anyPage(
    "Test", "Page",
    "<folder of the page> <steps> Waits for a page to open and runs Gherkin steps in it. Opens the data "
    "panel itself. With /next, the steps are for the dialog that the next line opens.",
    "%s %s", [](const Parameters& parameters) -> Ks::TextCommandResult {
        if (parameters.parameters() != 2)
            return {1, L"Name a page, such as history, and the steps in quotes."};
        // The comma operator allows a single return statement, as `useInDialog` returns nothing.
        // Success only means that the steps are registered, not that they have run.
        if (parameters.hasFlag("next"))
            return useInDialog(parameters[0], parameters[1]), Ks::TextCommandResult();
        // An open data panel is used as it is, and no new design is created for it.
        if (parameters[0] == L"data-panel" && !KTestWebPanels::find(parameters[0]))
            openDataPanel();
        SingleTabBrowser* browser = nullptr;
        // The condition also stores the browser. If the page doesn't appear in time, it stays
        // null, and the error comes from the call below.
        Ks::waitUnlessClosing([&] { return (browser = KTestWebPanels::find(parameters[0])) != nullptr; },
                              20'000);
        Ks::Status status;
        const IString info = processGherkinCommand(browser, parameters[1], status);
        // On success the diagnostic text becomes the output of the command; otherwise the status
        // with the error is returned.
        return status.isOk() ? Ks::TextCommandResult(0, info) : Ks::TextCommandResult(status);
    });

}  // namespace
}  // namespace Ku
