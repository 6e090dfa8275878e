/*
 * Splits the canvas into several viewports, joins them again, and resets or synchronizes them.
 * This is offered as commands, as a button with a list, as a menu with a switch, and as text
 * commands for scripts. Four predicates read the state of the canvas and decide which commands
 * apply; the functions that split, join and reset check them again before they act. The
 * arrangement in use is held by the split view manager, where an empty filter means a single view,
 * and a copy is kept in the asset settings. Code that changes one of the two must also change the
 * other.
 */
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/SplitViewUtil.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/ShellMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Canvas/Views/SwitchMenu.h"
#include "UI/Commands/Canvas/Views/ViewCommand.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

using Ks::CommonData::CommonDataAssetSettings;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

// Both are values of the argument that synchronize reads. The first is also the id of the command
// that carries them.
constexpr wchar_t syncOn[] = L"SplitViewWindowSyncOnCommand", syncOff[] = L"SplitViewWindowSyncOffCommand";
const auto* const syncArgument = Ks::UniqueString::find("CmdSyncId", true);
const auto* const viewTypeArgument = Ks::UniqueString::find("viewType", true);

// The base of the other predicates. The session is only dereferenced after the settings were
// found. Functions that checked one of these predicates may therefore use the settings and the
// active view without testing them for null.
bool canSplit(const CommandContext& context) {
    return CommonDataAssetSettings::of(context.asset()) && isDesignWorkspace(*context.assetSession()) &&
           SceneUtilities::getActiveAssetGraphicView();
}

bool showsOne(const CommandContext& context) {
    return canSplit(context) && SplitViewMgr::get()->arrangementFilter().empty();
}

// Covers every split arrangement, so it is also true whenever showsFour is. With two views side by
// side, this holds but showsFour doesn't, and the views can be joined but not reset.
bool showsSeveral(const CommandContext& context) {
    return canSplit(context) && !showsOne(context);
}

bool showsFour(const CommandContext& context) {
    return canSplit(context) && SplitViewMgr::get()->arrangementFilter() == SplitViewUtil::fourViews;
}

void showFourViews(const CommandContext& context) {
    // Checked again although the declaration has the same condition, since scripts can run
    // commands that don't apply. A canvas that is already split stays as it is.
    if (!showsOne(context))
        return;
    CommonDataAssetSettings::of(context.asset())->diplayViewPorts(SplitViewUtil::fourViews);
    SplitViewUtil::get()->showMultiViewPorts();
    // The active canvas is asked for only now, since splitting can change which one that is.
    SplitViewMgr::get()->activeCanvas()->setFocus(Qt::ActiveWindowFocusReason);
}

void showOneView(const CommandContext& context) {
    if (!showsSeveral(context))
        return;
    // Has to come first, while the viewports whose display settings are stored still exist.
    SplitViewUtil::get()->cacheSplitViewDisplaySettings();
    SplitViewUtil::get()->showSingleViewPort();
    auto* const settings = CommonDataAssetSettings::of(context.asset());
    settings->diplayViewPorts({});
    // Fetched after the change, so that it is the view that remains.
    GraphicsView& view = *SceneUtilities::getActiveAssetGraphicView();
    view.canvas()->setFocus(Qt::ActiveWindowFocusReason);
    // With this option on, the projection is left alone. Otherwise the remaining view gets the
    // stored projection, or that of the graphics options if none is stored. A value of 1 gives
    // orthographic, and every other value perspective.
    if (const auto& options = *Ks::Scene::GraphicsOptionGroup::get(); !options.cameraPerspWithOrthoFaces())
        view.camera()->toggleProjection(
            settings->get<std::int64_t>("currentProjection", options.cameraProjection()) == 1
                ? Ks::Scene::EProjection::orthographic
                : Ks::Scene::EProjection::perspective);
}

void resetViews(const CommandContext& context) {
    if (!showsFour(context))
        return;
    SplitViewUtil::get()->defaultSize();
    // The stored display settings are cleared before the viewports are shown again at the end, so
    // that the old ones aren't there to be picked up.
    CommonDataAssetSettings::of(context.asset())->splitViewDisplaySettings({});
    SplitViewUtil::get()->activateOwnViewPort();
    const GraphicsView& view = *SceneUtilities::getActiveAssetGraphicView();
    // This sends only the active view home. The others return to their standard views when the
    // viewports are shown again below.
    if (const auto* design = Ks::Scene::SceneAssetAdapter::of(context.asset()))
        design->goHome(*view.modelFragment(), view.aspect());
    SplitViewUtil::get()->showMultiViewPorts();
}

void synchronize(const CommandContext& context) {
    auto* const settings = CommonDataAssetSettings::of(context.asset());
    const Ks::IString wanted = context.argumentAsString(syncArgument);
    // Turning on needs four views, and showsFour also implies that there are settings. Turning off
    // works in any arrangement, so it tests the settings itself. With two views, a request to turn
    // on does nothing. The same goes for a missing or unknown argument.
    if (wanted == syncOn && showsFour(context)) {
        SplitViewUtil::get()->defaultSize();
        settings->syncWindow(true);
        // Shown again, so that the other viewports begin with their standard views.
        SplitViewUtil::get()->showMultiViewPorts();
    } else if (wanted == syncOff && settings) {
        settings->syncWindow(false);
    }
}

/// Each command is only visible while it can be used. Two of them share a shortcut, since only one
/// of these can be used at a time.
CommandDeclaration viewportCommand(CommandDeclaration command) {
    command.groups = {CommandGroup::BaseGroup, CommandGroup::CameraGroup, CommandGroup::ModifyGroup};
    command.undisturbing = true;
    command.domainIntent = L"Platform";
    // Copies the condition, so the caller must have set it in the declaration that is passed in.
    command.visible = command.applies;
    return command;
}

// Each entry pairs the name of a definition with a function that builds its declaration. Names and
// icons are thus only looked up when that function is called, not when the table is set up.
const SimpleCommands commands{
    {"MultiViewCmdDef",
     [] {
         return viewportCommand({.id = "MultiViewCmd",
                                 .name = localizedString("MultiViewCmd", "Multiple Views"),
                                 .icon = Resources::MultiView(),
                                 .tooltip = localizedString("MultiViewCmdDesc", "Multiple Views"),
                                 .shortcut = "Shift+1",
                                 .applies = showsOne,
                                 .run = showFourViews});
     }},
    {"SingleViewCmdDef",
     [] {
         return viewportCommand({.id = "SingleViewCmd",
                                 .name = localizedString("SingleViewCmd", "Single View"),
                                 .icon = Resources::SingleView(),
                                 .tooltip = localizedString("SingleViewCmdDesc", "Single View"),
                                 .shortcut = "Shift+1",
                                 .applies = showsSeveral,
                                 .run = showOneView});
     }},
    {"ResetSingleViewCmdDef",
     [] {
         // Resets the active viewport only, while the next command resets all of them.
         return viewportCommand({.id = "ResetSingleViewCmd",
                                 .name = localizedString("ResetSingleViewCmd", "Reset View"),
                                 .icon = Resources::SingleView(),
                                 .applies = showsFour,
                                 .run = [] { SplitViewUtil::get()->resetActiveViewPort(); }});
     }},
    {"SplitViewResetCmdDef",
     [] {
         return viewportCommand({.id = "SplitViewResetCmd",
                                 .name = localizedString("SplitViewResetCmd", "Reset Views"),
                                 .icon = Resources::MultiView(),
                                 .tooltip = localizedString("MultiViewCmdDescReset", "Reset Views"),
                                 .applies = showsFour,
                                 .run = resetViews});
     }},
    {"SplitViewWindowSyncOnCmdDef", [] {
         // The condition is wider than four views, since the same command also carries the request
         // to turn synchronizing off, which is possible in any arrangement.
         return viewportCommand(
             {.id = Ks::ToHString(syncOn),
              .name = localizedString("SplitViewWindowSyncOnCommandTitle", "Synchronize Views"),
              .readonly = false,
              .applies = canSplit,
              .run = synchronize});
     }}};

// Builds the only switch of the menu. Both directions run the same command, and the argument tells
// them apart: turn(false) passes syncOff. The command is captured as a pointer by value, since the
// function is called after this one has returned. The definition must be registered, as the
// pointer isn't tested.
SwitchMenu::Switches syncSwitch() {
    CommandDefinition* const command = CommandDefinitionMgr::get()->findCommandDefinitionById(syncOn);
    const auto settings = ViewCmdUtility::getCommonDataAssetSettings();
    const auto turn = [command](bool on) {
        auto context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(syncArgument, on ? syncOn : syncOff);
        command->executeCommand(context);
    };
    return {{*command->info(), settings && settings->syncWindow(), true, turn}};
}

// The menu gets syncSwitch as a function and not its result, so the state of the switch can be
// read when it is needed instead of once at construction.
struct SplitViewWindowSyncCmdDef : SwitchMenu {
    SplitViewWindowSyncCmdDef()
        : SwitchMenu(viewportCommand({.id = "SplitViewWindowSyncCommand",
                                      .name = localizedString("SplitViewWindowSyncCommand", "Viewports"),
                                      .icon = Resources::MultiView(),
                                      .applies = showsFour}),
                     syncSwitch) {}
};
KU_ADDIN_MEMBER(SplitViewWindowSyncCmdDef);

/// The button that splits the canvas, or shows a single one again. Its list also has the commands that reset
/// views.
class ViewPortCmdBaseDef : public SimpleCommand, public IListControlHandler {
public:
    ViewPortCmdBaseDef()
        : SimpleCommand(viewportCommand({.id = "SplitViewCommand",
                                         .name = localizedString("SplitViewCommand", "Split View"),
                                         .icon = Resources::MultiView(),
                                         .applies = canSplit,
                                         .run = runEntry})) {}
    // The button owns its list, which is only there if the control was ever created.
    ~ViewPortCmdBaseDef() override {
        if (list_)
            list_->destroy();
    }

    // Filled anew each time, since the arrangement decides which entries apply.
    void onPrepareList() override {
        list_->items(offered());
        // The entries are actions, so none stays selected.
        list_->selectedItem(nullptr);
    }
    void onListSelectionChanged(Info* chosen) override {
        auto context = CommandContext::activeContext(CommandContext::programCode);
        // If the button itself was chosen and not an entry, the argument stays out, and runEntry
        // takes the first entry on offer.
        if (chosen != info())
            context.addArgument(viewTypeArgument, chosen->key());
        executeCommand(context);
    }

protected:
    // Creates the list on the first call and keeps it for later ones.
    bool isInputControlCreated() override {
        if (!list_) {
            list_ = ListControl::make(info(), this);
            CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
        }
        return true;
    }

private:
    /// Runs the entry in the argument "viewType", or the first one if there is no argument.
    static void runEntry(const CommandContext& context) {
        const Ks::IString wanted = context.argumentAsString(viewTypeArgument);
        // Only entries that apply now are searched, so a key that isn't on offer has no effect.
        // The return after the first match is needed, since an empty argument matches every entry
        // and all of them would run one after the other.
        for (const Info* entry : offered())
            if (wanted.empty() || entry->key() == wanted)
                return void(CommandDefinitionMgr::get()->executeCommand(entry->key(), context));
    }
    // The order decides what a click on the button does. With one view only "MultiViewCmd"
    // applies, so the click splits the canvas. With four views "SingleViewCmd" comes first, so the
    // click joins them, and both reset commands follow in the list. All four ids must be
    // registered, since the result of the search is used unchecked.
    static std::vector<Info*> offered() {
        std::vector<Info*> items;
        for (const wchar_t* id :
             {L"SingleViewCmd", L"MultiViewCmd", L"ResetSingleViewCmd", L"SplitViewResetCmd"})
            if (const auto* command = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
                command->isApplicable())
                items.push_back(command->info());
        return items;
    }
    ListControl* list_ = nullptr;
};
KU_ADDIN_MEMBER(ViewPortCmdBaseDef);

/// Divides the canvas, and stores that in the design.
void changeLayout(const Ks::IString& id) {
    if (SplitViewMgr::canvasCount(id) == 1)
        SplitViewUtil::get()->showSingleViewPort();
    else
        SplitViewMgr::get()->updateArrangement(id);
    // Stores the arrangement as the manager reports it and not the id that was passed in, so the
    // settings match what is really shown.
    if (const auto settings = ViewCmdUtility::getCommonDataAssetSettings())
        settings->diplayViewPorts(SplitViewMgr::get()->arrangementFilter());
}

/// A text command that needs a visible design.
Ks::TextCommandFunction::Body withViews(std::function<void(SplitViewMgr&)> act) {
    // The function is copied into the returned body, since that is called long after this call.
    // Member functions of SplitViewMgr fit as well, because std::function calls them on the
    // manager it is given.
    return [act](const Parameters&) -> Result {
        if (!SceneUtilities::getActiveAssetGraphicView())
            return {1, L"There is no view to use"};
        act(*SplitViewMgr::get());
        return {};
    };
}

Result resetLayout(const Parameters& parameters) {
    // The number of parameters is tested before the first one is read. A count of 0 canvases marks
    // an arrangement that the manager doesn't know.
    if (parameters.parameters() == 0 || SplitViewMgr::canvasCount(parameters[0]) == 0)
        return {1, L"Name an arrangement: 1, 2H, 2V, 1H2V, 1V2H, 1H3V, 1V3H or 2x2."};
    // Capturing by reference is fine here, since the body is called at once and not stored.
    return withViews([&](SplitViewMgr&) { changeLayout(parameters[0]); })(parameters);
}

Result viewCount(const Parameters&) {
    return {0, L"The number of visible views is " +
                   std::to_wstring(SplitViewMgr::get()->visibleViews().size()) + L'\n'};
}

Result newDoc(const Parameters& parameters) {
    Ks::AssetType* const type = Ks::AssetTypeMgr::get()->assetType(Ks::ToHString(parameters[0]));
    if (!type)
        return {1, L"Invalid Asset Type"};
    Ks::Status status;
    // The document is only opened and activated if it was created. In both cases the status
    // becomes the result, so a script gets the reason for a failure.
    if (const auto document = Ks::DocumentMgr::get()->create(type, status, {}))
        SessionMgr::open(&*document)->documentSession()->activateDocument();
    return Result(status);
}

Result nextAsset(const Parameters&) {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    if (!workspace)
        return {};
    // Activates the next design of the first shell that has one, and then stops. If there is no
    // workspace or no further design, the command still succeeds without doing anything.
    for (Shell* shell : workspace->shellManager()->shells())
        if (const auto* designs = Ks::query<IAssetShell>(shell))
            if (const AssetSession* next = designs->nextAssetSession())
                return next->documentSession()->activateDocument(), Result();
    return {};
}

const Ks::TextCommandSubjectArea area{"SplitView", "Text commands that control split view behavior"};
// These commands don't go through the definitions above, so their conditions don't apply here.
// Entries built with withViews fail if no view is shown, while "NewDoc", "NextAsset" and
// "ViewCount" also run without one.
const Ks::TextCommandFunction textCommands[] = {
    // Does nothing, since activating another design pauses the running command anyway. Exists for scripts
    // that contain it.
    {"SplitView", "CancelCommandInOtherView",
     "Cancel the command when picking in an inactive view to activate it.", "",
     [](const Parameters&) { return Result(); }},
    {"SplitView", "CopyCamera", "Copy the camera of the active view to all others (once)", "",
     withViews(&SplitViewMgr::copyCamera)},
    {"SplitView", "DefaultLayout", "Default Layout.", "", withViews([](SplitViewMgr&) { changeLayout({}); })},
    {"SplitView", "NewDoc", "<AssetTypeID> Create new document in second canvas.", "", newDoc},
    {"SplitView", "NextAsset", "Open an existing asset in the active view.", "", nextAsset},
    {"SplitView", "ResetLayout", "<GraphicsCanvasesID> Reset Layout.", "%s", resetLayout},
    {"SplitView", "ShareCamera", "Share the camera of the active view with all others", "",
     withViews(&SplitViewMgr::shareCamera)},
    {"SplitView", "ViewCount", "Display the number of visible views", "", viewCount}};

}  // namespace
}  // namespace Ku::Commands
