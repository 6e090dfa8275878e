/*
 * Defines two commands that change the camera of the session's graphics view: one rolls it by an
 * angle, the other shows a standard view that is chosen by number. Both take their value from the
 * command context, so a 3D mouse button and an entry of the command search end in the same
 * function. Without a graphics view, they do nothing. A drawing is never rolled, and it shows the
 * home view for each valid number.
 */
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/SpaceMouseViews.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Commands/CommandSearch.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

#include <numbers>

namespace Ku::Commands {

namespace {

using Ks::Scene::Camera;
using Ks::Scene::ViewFragment;

// The angle is in radians, and a positive one turns the picture clockwise. A click on `rollViewCW`
// sends pi / 2, for example, so the camera gets a yaw of -pi / 2.
void roll(const CommandContext& context) {
    double angle = std::numbers::pi / 2;
    context.argument("double", CommandContext::doubleType, angle);
    GraphicsView* const view = ActiveAssetUtilsUI::graphicsView(context.assetSession());
    if (view && !isDrawing(*view))
        // To turn the picture clockwise, the camera turns counter-clockwise.
        changeCamera(*view, [&](Camera& camera, ViewFragment&) { camera.yaw(-angle); });
}

void showStandardView(const CommandContext& context) {
    // `DefaultSpaceMouseEventSite` has the same numbers for the buttons of a 3D mouse.
    static const std::map<int, SpaceMouseView::VIEWTYPE> views{
        {2, SpaceMouseView::home},          {3, SpaceMouseView::top},
        {4, SpaceMouseView::left},          {5, SpaceMouseView::right},
        {6, SpaceMouseView::front},         {7, SpaceMouseView::bottom},
        {8, SpaceMouseView::back},          {11, SpaceMouseView::isometricFront},
        {12, SpaceMouseView::isometricBack}};
    // The front view is the default when the context has no number.
    int number = 6;
    context.argument("int32", CommandContext::intType, number);
    GraphicsView* const view = ActiveAssetUtilsUI::graphicsView(context.assetSession());
    // An unknown number leaves the camera as it is. The lookup with `at` below relies on this
    // check, as it would throw otherwise.
    if (!view || !views.contains(number))
        return;
    const auto type = isDrawing(*view) ? SpaceMouseView::home : views.at(number);
    const auto wanted = SpaceMouseViews::get()->find(type)->cameraInfo;
    const auto turn = [&](Camera& camera, ViewFragment& model) {
        auto parameters = camera.parameters();
        parameters.position = wanted.position;
        parameters.target = wanted.target;
        parameters.up = wanted.up;
        // In a perspective view, the extents are the angle of view that the user has chosen, so they stay.
        if (parameters.projection == Ks::Scene::EProjection::orthographic)
            parameters.extentsWidth = parameters.extentsHeight = wanted.extentsWidth;
        // The new direction has to be set before the fit, because the room that the model needs
        // depends on the side from which it is seen.
        camera.parameters(parameters);
        camera.fit(model.bounds(), view->aspect());
    };
    changeCamera(*view, turn, 800);
}

struct RollViewCmdDef : SimpleCommand {
    RollViewCmdDef()
        : SimpleCommand(cameraCommand({.id = "RotateCommand",
                                       .name = localizedString("Rotate", "Rotate View"),
                                       .repeatable = true,
                                       .run = roll})) {}
};

/// Without a mouse, the command search offers the views of the orientation cube.
class ViewsCmdDef : public SimpleCommand, public IListControlHandler, public SearchItemEventSite {
public:
    ViewsCmdDef()
        : SimpleCommand(cameraCommand({.id = "ViewsCommand",
                                       .name = localizedString("Views", "Views"),
                                       .repeatable = true,
                                       .run = showStandardView})) {
        // The subscription is what brings the calls of `wantToAddToSearchItems`, by which the
        // command gets into the search.
        SearchItemEventSource::get()->subscribe(this);
    }
    ~ViewsCmdDef() override {
        if (list_)
            list_->destroy();
    }

    void wantToAddToSearchItems(SearchItemEvent& event) override { event.addCommand(info()); }
    // Finds the number by the address of the chosen entry, not by its name, so the list must hold
    // pointers into `entries_`. If nothing matches, no number is added and `showStandardView`
    // falls back to its default. Choosing "Top" adds 3, for example.
    void onListSelectionChanged(Info* chosen) override {
        auto context = CommandContext::activeContext(CommandContext::programCode);
        for (const auto& [number, entry] : entries_) {
            if (&entry == chosen)
                context.addArgument("int32", number);
        }
        executeCommand(context);
    }

protected:
    // Makes the list on the first call and keeps it for later ones. The home view and the two
    // isometric views have numbers but no entry here, so they can't be chosen from the list.
    bool isInputControlCreated() override {
        if (list_)
            return true;
        list_ = ListControl::make(info(), this);
        std::vector<Info*> items;
        // The reference matters: a copy would give the list addresses that end with the loop, and
        // `onListSelectionChanged` would recognize none of them. The map's elements don't move, so
        // the pointers stay valid as long as this definition.
        for (auto& [number, entry] : entries_)
            items.push_back(&entry);
        list_->items(items);
        CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
        return true;
    }

private:
    /// The numbers are those of `showStandardView`.
    std::map<int, Info> entries_{{3, {L"Top", localizedString("TopView", "Top")}},
                                 {4, {L"Left", localizedString("LeftView", "Left")}},
                                 {5, {L"Right", localizedString("RightView", "Right")}},
                                 {6, {L"Front", localizedString("FrontView", "Front")}},
                                 {7, {L"Bottom", localizedString("BottomView", "Bottom")}},
                                 {8, {L"Back", localizedString("BackView", "Back")}}};
    ListControl* list_ = nullptr;
};

}  // namespace

KU_ADDIN_MEMBER(RollViewCmdDef);
KU_ADDIN_MEMBER(ViewsCmdDef);

}  // namespace Ku::Commands
