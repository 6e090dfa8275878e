/*
 * Creates a pair of commands, one to show and one to hide, for each panel in a table.
 * `switchPanel` turns a row and a direction into a command declaration, and the row's functions
 * decide when the command applies and what it does. Where a row has a stored choice, that option
 * decides which command of the pair is offered, and running the command updates it. The text
 * commands refer to the resulting commands by id, so the table's names and those ids have to
 * match.
 */
#include "UI/Commands/Window/Panels/PanelCommands.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtWidgets/QWidget>
#include <boost/lexical_cast.hpp>

namespace Ku::Commands {

namespace {

using Condition = bool (*)(const CommandContext&);

/// A panel or bar that the user can show and hide.
struct Panel {
    /// The part of the command's id, such as "Browser" in "HideBrowserCommand".
    const char* name;
    const char* hideText;
    const char* showText;
    // The name of the area in the layout. It isn't used if `change` is set.
    const char* area;
    Ks::ImageSetResource* (*icon)();
    /// The user's choice, on which the commands depend instead of the panel's state. If null, both commands
    /// are offered whether or not the panel is shown.
    Ks::Option<bool>* (*wish)();
    // Whether the panel makes sense in the present context. Null means that it does everywhere.
    Condition allowed;
    /// Called instead of showing or hiding the area.
    void (*change)(bool show) = nullptr;
    // Joined in addition to `BaseGroup`, which both commands of a panel belong to anyway.
    CommandGroup group = CommandGroup::BaseGroup;
    /// Called after the user has shown the panel.
    void (*shown)() = nullptr;
};

// Makes a plain function from a pointer to a member, so the table can name an option without
// asking for the option group while the table is being built.
template <Ks::Option<bool> UIBaseOptionGroup::*option>
Ks::Option<bool>* wish() {
    return &(UIBaseOptionGroup::get()->*option);
}

// Without a session or an active environment the answer is no.
bool isInBlockEditor(const CommandContext& context) {
    const AssetSession* session = context.assetSession();
    const EnvironmentDefinition* environment = session ? session->activeEnvironment() : nullptr;
    return environment && environment->id() == L"VeltraDrawingsBlockEditorEnv";
}

// The base of most other conditions. If it holds, there is an active document session, which
// `commandsAllowed` style conditions such as `commentsAllowed` use without another check.
bool showsDesign(const CommandContext&) {
    return !EnvironmentDefinitionMgr::isActiveEnvironmentSimResultsViewer() &&
           SessionMgr::get()->activeDocumentSession();
}

bool showsModel(const CommandContext& context) {
    return showsDesign(context) && context.isModelingAsset();
}

/// Whether a text means yes: "true", "TRUE", "1", "01" … Anything else means no.
bool readBoolParameter(const Ks::IString& text) {
    bool value = false;
    return Ks::Strings::equalIgnoringCase(text, L"true") ||
           (boost::conversion::try_lexical_convert(text, value) && value);
}

// With fewer than two canvases the browser is allowed for each design outside the block editor.
// From two canvases on, a parameter of the browser's area decides, and a missing parameter means
// yes. For example, two canvases and the value "false" give no, while two canvases and no
// parameter give yes.
bool browserAllowed(const CommandContext& context) {
    const Arrangement* arrangement = WorkspaceWindow::activeArrangement();
    if (!showsDesign(context) || isInBlockEditor(context) || !arrangement)
        return false;
    if (arrangement->layout()->graphicsCanvasAreas().size() < 2)
        return true;
    // Looked up once and kept, since conditions like this one can be evaluated often.
    static const auto* const name = Ks::UniqueString::find("BrowserWindow", true);
    const Area* browser = arrangement->layout()->childByName(name);
    const Ks::IString parameter = L"ShowBrowserInSplitViews";
    return browser && (!browser->hasParameter(parameter) || readBoolParameter(browser->parameter(parameter)));
}

bool commentsAllowed(const CommandContext& context) {
    if (!showsDesign(context) || isInBlockEditor(context))
        return false;
    // The session can't be null here, because `showsDesign` has already required it.
    const Ks::Document* document = SessionMgr::get()->activeDocumentSession()->document();
    return document && !document->isReadOnlyOnDisk();
}

bool overlaySupported(const CommandContext& context) {
    static const std::set<std::string_view> without{"VeltraDrawingDocType", "VeltraDrawingTemplateDocType",
                                                    "SchematicDocType",     "PCBDocType",
                                                    "PCBDesignDocType",     "VoltariLbrDocType"};
    // Evaluated before `showsDesign`, so a context without an asset has to be handled here. It
    // gives a null type and thus the answer no.
    const Ks::DocumentType* type = context.asset() ? context.asset()->document()->documentType() : nullptr;
    return showsDesign(context) && type && !without.contains(type->identifier());
}

// The command palettes depend on the running interactive command: without one, or if it has no
// dialog, there is nothing to show or hide.
bool commandHasDialog(const CommandContext&) {
    auto* command = InteractiveCommandBaseUtil::activeInteractiveCommand();
    return command && command->getCmdUIData()->hasCmdDialog();
}

bool textCommandsAllowed(const CommandContext&) {
    // Only the production configuration ties the text commands to the home tab, where they aren't
    // offered. Other configurations offer them everywhere.
    return !Ks::ApplicationOptions::get()->isProductionConfig() || !HomeTabSelectionUtility::isHomeTabShown();
}

void showCommandDialog(bool show) {
    // Does nothing if no interactive command is active. `switchPanel` stores the user's choice
    // even then.
    if (auto* command = InteractiveCommandBaseUtil::activeInteractiveCommand())
        command->getCmdUIData()->showCmdDialog(show);
}

/// Repaints the canvases, since they show the performance themselves and not in a panel.
void showPerformance(bool show) {
    Ks::Analytics::trackEvent(
        Ks::Analytics::Report(show ? L"ShowPerformanceOverlay" : L"HidePerformanceOverlay", {}, L"UI",
                              show ? L"Enable" : L"Disable"));
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases())
        canvas->update();
}

using Options = UIBaseOptionGroup;

// A row named "Browser" yields "ShowBrowserCommand" and "HideBrowserCommand", so changing a name
// changes both ids and also the keys of the localized texts. The commands keep references to the
// rows, which therefore have to exist as long as the commands do.
const Panel panels[] = {
    {"CommandPalette", "Hide Command Palette", "Show Command Palette", "QTCommandDialogContentPanel",
     Resources::FullScreen, wish<&Options::wantToShowCommandPalette>, commandHasDialog, showCommandDialog},
    {"QMLCommandPalette", "Hide Command Palette", "Show Command Palette", "QMLCommandDialog",
     Resources::FullScreen, wish<&Options::wantToShowQMLCommandPalette>, commandHasDialog, showCommandDialog},
    {"QMLCommandPropertyPalette", "Hide Command Property Palette", "Show Property Command Palette",
     "QMLCommandDialogPropertyPanel", Resources::FullScreen, nullptr, nullptr},
    {"ActivityFeed", "Hide Comments", "Show Comments", "ActivityFeed", Resources::DeselectedListItem,
     wish<&Options::wantToShowActivityFeed>, commentsAllowed, nullptr, CommandGroup::DebugGroup,
     [] { ActivityFeedController::get()->takeKeyboard(); }},
    {"Browser", "Hide Browser", "Show Browser", "BrowserWindow", Resources::DeselectedListItem,
     wish<&Options::wantToShowBrowser>, browserAllowed, nullptr, CommandGroup::DebugGroup},
    {"NavigationToolbar", "Hide Navigation Bar", "Show Navigation Bar", "NavToolbar",
     Resources::DeselectedListItem, wish<&Options::wantToShowNavigationToolbar>, showsDesign},
    {"Orientix", "Hide Orientix", "Show Orientix", "Orientix", Resources::DeselectedListItem,
     wish<&Options::wantToShowOrientix>, showsModel},
    {"PerformanceOverlay", "Hide Performance Overlay", "Show Performance Overlay", "PerformanceOverlay",
     Resources::DeselectedListItem, wish<&Options::wantToShowPerformanceOverlay>, overlaySupported,
     showPerformance},
    {"TextCommands", "Hide Text Commands", "Show Text Commands", "TextCommands", Resources::TextCommand,
     wish<&Options::wantToShowTextCommands>, textCommandsAllowed, nullptr, CommandGroup::DebugGroup},
};

/// Shows or hides an area. Returns false when the layout has no such area.
bool showArea(const CommandContext& context, const char* area, bool show) {
    auto* const workspaces = WorkspaceMgr::get();
    Workspace* const own = workspaces->workspace(context.assetSession());
    // A context without a session, or with one that has no workspace, acts on the active window.
    Workspace* const workspace = own ? own : workspaces->activeWorkspace();
    LayoutUtil::setAreaVisibility(workspace, Ks::UniqueString::find(area), show);
    std::vector<Area*> found;
    if (!LayoutUtil::findAreas(workspace, Ks::UniqueString::find(area), found))
        return false;
    // Showing also opens the parent of the first area that was found. Hiding has no such extra
    // step.
    if (show)
        LayoutWindow::open(found.front()->parent());
    return true;
}

// For the row "Browser" and `show` = true, the id is "ShowBrowserCommand" and the command is
// visible while the stored choice is false. Running it shows the area "BrowserWindow" and stores
// true, after which only the command for hiding is visible. The lambdas refer to `panel`, so it
// must not be a temporary object.
CommandDeclaration switchPanel(const Panel& panel, bool show) {
    const Ks::HString id = (show ? "Show" : "Hide") + Ks::HString(panel.name) + "Command";
    // Menus only show the command that changes something.
    const auto changes = [&panel, show] { return !panel.wish || panel.wish()->value() != show; };
    return {.id = id,
            .name = localizedString(id, show ? panel.showText : panel.hideText),
            .icon = panel.icon(),
            .groups = {CommandGroup::BaseGroup, panel.group},
            .undisturbing = true,
            .domainIntent = L"Platform",
            .visible = changes,
            .applies =
                [&panel, changes](const CommandContext& context) {
                    // A command that would change nothing is refused here too and not just left
                    // out of the menus. The panel's own condition is asked first.
                    return (!panel.allowed || panel.allowed(context)) && changes();
                },
            .run =
                [&panel, show](const CommandContext& context, Ks::Status& status) {
                    // With a stored choice, a missing panel is no error: later layouts can have the panel.
                    if (panel.change)
                        panel.change(show);
                    else if (!showArea(context, panel.area, show) && !panel.wish)
                        status.addError(localizedString("NoSuchPanel", "This layout has no such panel."));
                    // Stored last, so `change` still finds the old choice in the option. The
                    // choice is stored even if the layout has no such area.
                    if (panel.wish)
                        panel.wish()->value(show);
                    // Also called if the area wasn't found, since neither a missing area nor the
                    // error above ends the function.
                    if (show && panel.shown)
                        panel.shown();
                }};
}

// Has to stay below `panels`: static objects of one source file are initialized in the order of
// their definitions, and these lists read the table at once.
const SimpleCommands showCommands(
    panels, [](const Panel& panel) { return "Show" + Ks::HString(panel.name) + "CmdDef"; },
    [](const Panel& panel) { return switchPanel(panel, true); });
const SimpleCommands hideCommands(
    panels, [](const Panel& panel) { return "Hide" + Ks::HString(panel.name) + "CmdDef"; },
    [](const Panel& panel) { return switchPanel(panel, false); });

// The third text is the id that `switchPanel` builds from a row's name. The first is the name that
// is typed and follows no single pattern: "HideOrientixCmd" but "HideBrowserCommand". A new row
// gets no text command unless it is added here.
const KuCommandsTextCommand textCommands[] = {
    {"HideCommandPaletteCmd", "Hide CommandPalette", L"HideCommandPaletteCommand"},
    {"HideQMLCommandPaletteCmd", "Hide QMLCommandPalette", L"HideQMLCommandPaletteCommand"},
    {"ShowQMLCommandPaletteCmd", "Show QMLCommandPalette", L"ShowQMLCommandPaletteCommand"},
    {"HideActivityFeedCommand", "Hide Comments.", L"HideActivityFeedCommand"},
    {"ShowActivityFeedCommand", "Show Comments.", L"ShowActivityFeedCommand"},
    {"HideBrowserCommand", "Hide Browser.", L"HideBrowserCommand"},
    {"ShowBrowserCommand", "Show Browser.", L"ShowBrowserCommand"},
    {"HideNavigationToolbarCmd", "Hide Navigation Bar.", L"HideNavigationToolbarCommand"},
    {"ShowNavigationToolbarCmd", "Show Navigation Bar.", L"ShowNavigationToolbarCommand"},
    {"HideOrientixCmd", "Hide Orientix.", L"HideOrientixCommand"},
    {"ShowOrientixCmd", "Show Orientix.", L"ShowOrientixCommand"},
    {"HidePerformanceOverlayCommand", "Hide Performance Overlay.", L"HidePerformanceOverlayCommand"},
    {"ShowPerformanceOverlayCommand", "Show Performance Overlay.", L"ShowPerformanceOverlayCommand"},
    {"HideTextCommandsCommand", "Hide text commands.", L"HideTextCommandsCommand"},
    {"ShowTextCommandsCommand", "Show text commands.", L"ShowTextCommandsCommand"},
};

}  // namespace

void ShowNavigationToolbarCmdDef::show() {
    auto& wanted = UIBaseOptionGroup::get()->wantToShowNavigationToolbar;
    // If the choice is already stored, the area isn't touched, even if it happens to be hidden.
    if (wanted())
        return;
    // Without an active document session only the choice is stored.
    if (SessionMgr::get()->activeDocumentSession())
        LayoutUtil::setAreaVisibility(WorkspaceMgr::get()->activeWorkspace(),
                                      Ks::UniqueString::find("NavToolbar", true), true);
    wanted(true);
}

}  // namespace Ku::Commands
