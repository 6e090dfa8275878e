/*
 * Adds, updates, renames, deletes and restores named views, for menus and for scripts. Each
 * command pairs a declaration with a free function. The shared base class wraps that function in a
 * check that there is a design with named views, and registers a second text command that runs the
 * same way. Names from text commands travel as arguments of the command context; updating a
 * camera, deleting and restoring fall back on the selected view if there is no name. Changes to
 * the design go through requests, which report to the status. A blocking check at the end asks the
 * user before the changes it lists are made in a read-only design.
 */
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/BlockingCheck.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Canvas/Views/NamedViewsUtils.h"
#include "UI/Commands/Canvas/Views/ViewCommand.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using namespace Ks::CommonData;
using Ks::NameView::NamedView;
using Ks::NameView::NamedViews;

// The keys under which takeNames stores the names and under which the functions below read them.
constexpr char nameArgument[] = "NamedViewName", newNameArgument[] = "NewNamedViewName";
constexpr int flightPeriod = 800;

// Copies the names from a text command into the context. With the flag "o" nothing is copied, so
// that wantedName falls back on the selection. Both parameters are passed on whatever the command
// is, but only renameView reads the second.
void takeNames(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    if (parameters.hasFlag("o"))
        return;
    context.addArgument(nameArgument, parameters[0]);
    context.addArgument(newNameArgument, parameters[1]);
}

/// The name from the command's argument, or that of the selected view.
Ks::IString wantedName(const CommandContext& context) {
    const Ks::IString name = context.argumentAsString(nameArgument);
    const auto selected = NamedViewsUtils::getSelectedNamedView();
    // A name given as an argument wins over the selection. If there is neither, the result is
    // empty.
    return name.empty() && selected ? selected->name() : name;
}

// Runs the request and then destroys it, so the caller must not use it afterwards. The function
// add doesn't come through here, since it still has to ask its request for the new view after the
// execution.
void execute(Ks::Request* request, Ks::Status& status) {
    request->execute(status);
    request->destroy();
}

/// Shows the new view in the browser. It is only selected if its folder was.
void reveal(NamedView* view) {
    Ks::SelectionSet& selection = *SelectionMgr::activeSessionSelectionSet();
    for (const Ks::ObjectPath& path : selection.paths()) {
        if (!Ks::query<NamedViews>(path.leaf()))
            continue;
        // The path is extended from the selected folder, so the view is selected in the same place
        // of the browser where the folder was. The loop must end after this, because the selection
        // whose paths it walks has been replaced.
        selection.set({Ks::LogicalSelection::make(path.child(view))});
        CommandDefinitionMgr::get()->executeCommand(
            L"FindInBrowser", CommandContext::activeContext(CommandContext::programCode));
        return;
    }
    // No folder is selected, so the path is built from the parent of the view, and the selection
    // stays as it is.
    BrowserManager::createAndDisplay(SessionMgr::get()->activeAssetSession(),
                                     Ks::ObjectPath(view->parent()).child(view));
}

void add(const CommandContext& context, Ks::Status& status) {
    const auto views = NamedViewsUtils::getNamedViews();
    const auto camera = NamedViewsUtils::getActiveCamera();
    // Without a canvas there is no camera to store, and the command ends without an error.
    if (!camera)
        return;
    const std::unique_ptr<NewNamedViewRequest> request(
        NewNamedViewRequest::make(context.asset(), camera.get(), views.get(), {}));
    request->execute(status);
    // There is only a new view if the request succeeded. After a failure the browser and the
    // selection stay untouched, and the status holds the result.
    if (request->getNewNamedView())
        reveal(request->getNewNamedView().get());
}

// Stores the camera of the active canvas in the view that wantedName finds. Like add, it does
// nothing if there is no canvas.
void updateCamera(const CommandContext& context, Ks::Status& status) {
    const auto camera = NamedViewsUtils::getActiveCamera();
    if (camera)
        execute(UpdateNamedViewCameraRequest::make(context.asset(), wantedName(context), camera.get()),
                status);
}

// Takes both names from the arguments and doesn't fall back on the selection, unlike the functions
// for updating the camera and deleting.
void renameView(const CommandContext& context, Ks::Status& status) {
    const Ks::IString name = context.argumentAsString(nameArgument),
                      newName = context.argumentAsString(newNameArgument);
    execute(UpdateNamedViewNameRequest::make(context.asset(), name, newName), status);
}

void removeView(const CommandContext& context, Ks::Status& status) {
    execute(DeleteNamedViewRequest::make(context.asset(), wantedName(context)), status);
}

/// Moves the camera to the named view, but keeps the projection of the canvas. The target gets the size that
/// it has in the named view. The home view and the other fixed views show the whole design.
void restore(const CommandContext& context, Ks::Status& status) {
    // The result needs no check here, since the wrapper from NamedViewCommand::completed has
    // already turned down designs without named views.
    const auto views = NamedViewsUtils::getNamedViews();
    const auto named = views->find(wantedName(context));
    GraphicsView* const view = ViewCmdUtility::getGraphicsView();
    // An unknown name is reported as an error, so that scripts notice it. A missing canvas below
    // only ends the command.
    if (!named)
        return status.addError(localizedString("NamedViewMissing", "There is no named view of this name."));
    if (!view)
        return;
    // The home view isn't restored from a stored camera but by the view fragment, which has its
    // own way home.
    if (named->name() == NamedViews::homeNamedViewName())
        return ViewCmdUtility::getNavoraViewFragment()->goHome(periodIfWanted(flightPeriod));
    const auto apply = [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment& model) {
        camera.parameters(named->camera()->parameters().in(camera.projection()));
        // The fit has to come last, since setting the parameters afterwards would overwrite it.
        // Views that aren't fixed keep the camera exactly as it was stored, apart from the
        // projection.
        if (named->isFixed())
            camera.fit(model.bounds(), view->aspect());
    };
    changeCamera(*view, apply, periodIfWanted(flightPeriod));
}

// The folder must belong to the active design. A selected folder of another design, such as a
// referenced one, doesn't count.
bool isFolderSelected() {
    const auto views = NamedViewsUtils::getSelectedNamedViews();
    return views && views->asset() == ActiveAssetUtils::asset();
}

/// A command for named views, which scripts can also run as `NamedView.<name>`.
class NamedViewCommand : public SimpleCommand {
public:
    // The text command captures this and is a member, so it lives just as long as the definition
    // it runs. It goes through executeCommand, and so passes the same checks as a click in the
    // menu.
    NamedViewCommand(CommandDeclaration command, const char* name, const char* help)
        : SimpleCommand(completed(std::move(command))),
          plainText_("NamedView", name, help, "", [this](const Ks::TextCommandParameters& parameters) {
              auto context = CommandContext::activeContext(CommandContext::programCode);
              takeNames(parameters, context);
              return Ks::TextCommandResult(executeCommand(context));
          }) {}

private:
    // Fills in what the commands for named views have in common and wraps their function. It is
    // static, since it runs before the base class is constructed.
    static CommandDeclaration completed(CommandDeclaration command) {
        command.repeatable = true;
        command.domainIntent = L"Platform";
        command.applies = [] { return bool(NamedViewsUtils::getNamedViews()); };
        // Scripts also run commands that don't apply.
        command.run = [run = std::move(command.run)](const CommandContext& context, Ks::Status& status) {
            if (!context.asset() || !NamedViewsUtils::getNamedViews())
                return status.addError(localizedString("CaptureImageNoView", "No design is shown."));
            run(context, status);
        };
        return command;
    }
    const Ks::TextCommandFunction plainText_;
};

const Ks::TextCommandSubjectArea area{"NamedView", "Commands that add, update etc named views"};

// Offered for a selected folder, while the other menu entries here need a selected view. Its
// script form also passes names on, but add doesn't read them.
struct AddNamedViewCmdDef : NamedViewCommand {
    AddNamedViewCmdDef()
        : NamedViewCommand({.id = "AddNamedViewCommand",
                            .name = localizedString("AddNamedViewCommand", "New Named View"),
                            .icon = Resources::NewNamedView(),
                            .textCommand = {"AddNamedViewCmd", "Add a new named view."},
                            .readonly = false,
                            .inContextMenuIf = isFolderSelected,
                            .run = add},
                           "AddNamedView", "Add a new named view") {}
};
KU_ADDIN_MEMBER(AddNamedViewCmdDef);

// The menu passes no name, so wantedName takes the selected view. The condition for the menu makes
// sure that this view belongs to the active design and may be modified.
struct UpdateNamedViewCameraCmdDef : NamedViewCommand {
    UpdateNamedViewCameraCmdDef()
        : NamedViewCommand(
              {.id = "UpdateNamedViewCameraCommand",
               .name = localizedString("UpdateNamedViewCameraCommand", "Update Named View"),
               .icon = Resources::UpdateNamedView(),
               .textCommand = {"UpdateNamedViewCameraCmd",
                               "<named view name> Update a given named view camera.", "%s", takeNames},
               .readonly = false,
               .inContextMenuIf = NamedViewsUtils::isOwnViewSelected,
               .run = updateCamera},
              "UpdateNamedViewCamera", "<named view name> Update a new named view camera.") {}
};
KU_ADDIN_MEMBER(UpdateNamedViewCameraCmdDef);

// Declares no condition for the context menu. Both names come from the parameters of a text
// command, the present name first and the new one second.
struct UpdateNamedViewNameCmdDef : NamedViewCommand {
    UpdateNamedViewNameCmdDef()
        : NamedViewCommand(
              {.id = "UpdateNamedViewNameCommand",
               .name = localizedString("UpdateNamedViewNameCommand", "Update Named View Name"),
               .textCommand = {"UpdateNamedViewNameCmd", "<named view name> Update a given named view name.",
                               "KuCommands.UpdateNamedViewNameCmd [named view name] [new name]", takeNames},
               .run = renameView},
              "UpdateNamedViewName", "<named view name><new named view name> Update a new named view name.") {
    }
};
KU_ADDIN_MEMBER(UpdateNamedViewNameCmdDef);

struct RemoveNamedViewCmdDef : NamedViewCommand {
    RemoveNamedViewCmdDef()
        : NamedViewCommand({.id = "RemoveNamedViewCommand",
                            .name = localizedString("RemoveNamedViewCommand", "Delete"),
                            .icon = Resources::DeleteNamedView(),
                            .textCommand = {"RemoveNamedViewCmd",
                                            "<named view name> Delete a given named view.", "%s", takeNames},
                            .readonly = false,
                            .inContextMenuIf = NamedViewsUtils::isOwnViewSelected,
                            .run = removeView},
                           "RemoveNamedView", "<named view name> Remove a new named view.") {}
};
KU_ADDIN_MEMBER(RemoveNamedViewCmdDef);

// Only moves the camera and leaves the design as it is, so the check for read-only designs below
// doesn't list it. Views that the user may not modify can be restored as well.
struct RestoreCameraCmdDef : NamedViewCommand {
    RestoreCameraCmdDef()
        : NamedViewCommand(
              {.id = "RestoreCameraCommand",
               .name = localizedString("RestoreCameraCommand", "Restore Named View"),
               .textCommand = {"RestoreCameraCmd", "<named view name> Update a given named view camera.",
                               "%s", takeNames},
               .groups = {CommandGroup::CameraGroup, CommandGroup::BaseGroup},
               .stacking = StackingCategory::cameraStackingCategory,
               .run = restore},
              "RestoreCamera", "<named view name> Restore camera from named view.") {}
};
KU_ADDIN_MEMBER(RestoreCameraCmdDef);

/// These commands are possible in a read-only design, but the change can't be saved there. So the user is
/// asked first.
const BlockingCheck readOnlyDesign{[](const CommandDefinition& command, const CommandContext& context) {
    // These must equal the ids in the definitions, one of which is the command for the ground
    // plane. If an id is changed only there, the question silently stops appearing for that
    // command.
    static constexpr std::wstring_view changes[] = {L"AddNamedViewCommand", L"UpdateNamedViewCameraCommand",
                                                    L"RemoveNamedViewCommand", L"GroundPlaneOffsetCommand"};
    // An empty string means that nothing stands in the way. The asset is checked before its
    // document is used.
    if (!std::ranges::count(changes, command.id()) || !context.asset() ||
        !context.asset()->document()->isReadOnly())
        return Ks::IString();
    return localizedString(
        "ViewChangeInReadOnlyDesign",
        "This design is read-only. To keep the change, save the design under another name.");
}};

}  // namespace
}  // namespace Ku::Commands
