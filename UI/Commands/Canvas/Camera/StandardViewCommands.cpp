#include "UI/Client/Canvas/SpaceMouseViews.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

#include <numbers>

namespace Ku::Commands {

namespace {

using Ks::Scene::Camera;
using Ks::Scene::ViewFragment;

class StandardViewCmd : public Command {
public:
    StandardViewCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        isReportV2(true);
        domainIntent(L"Platform");
    }

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    GraphicsView* view() const { return ActiveAssetUtilsUI::graphicsView(assetSession()); }
};

class RollViewCmd : public StandardViewCmd {
public:
    using StandardViewCmd::StandardViewCmd;

protected:
    void onExecute(Ks::Status&) override {
        if (!view())
            return;
        double angle = std::numbers::pi / 2;
        commandContext().argument("double", CommandContext::doubleType, angle);
        changeCamera(*view(), [&](Camera& camera, ViewFragment&) { camera.yaw(angle); });
    }
};

class ViewsCmd : public StandardViewCmd {
public:
    using StandardViewCmd::StandardViewCmd;

protected:
    void onExecute(Ks::Status&) override {
        // The numbers that devices send for the views.
        static constexpr std::pair<int, SpaceMouseView::VIEWTYPE> views[] = {
            {2, SpaceMouseView::home},           {3, SpaceMouseView::top},
            {4, SpaceMouseView::left},           {5, SpaceMouseView::right},
            {6, SpaceMouseView::front},          {7, SpaceMouseView::bottom},
            {8, SpaceMouseView::back},           {11, SpaceMouseView::isometricFront},
            {12, SpaceMouseView::isometricBack},
        };
        int number = 6;
        commandContext().argument("int32", CommandContext::intType, number);
        const auto* known = std::find_if(std::begin(views), std::end(views),
                                         [number](const auto& entry) { return entry.first == number; });
        if (!view() || known == std::end(views))
            return;
        const auto wanted = SpaceMouseViews::get()->find(known->second)->cameraInfo;
        const QSize size = view()->size();
        changeCamera(
            *view(),
            [&](Camera& camera, ViewFragment& model) {
                auto parameters = camera.parameters();
                parameters.position = wanted.position;
                parameters.target = wanted.target;
                parameters.up = wanted.up;
                // The angle of a perspective view is the user's own.
                if (parameters.projection == Ks::Scene::EProjection::orthographic)
                    parameters.extentsWidth = parameters.extentsHeight = wanted.extentsWidth;
                camera.parameters(parameters);
                camera.fit(model.bounds(), double(size.width()) / std::max(1, size.height()));
            },
            800);
    }
};

class RollViewCmdDef : public CameraCmdDef {
public:
    RollViewCmdDef() : CameraCmdDef(info()) {}
    static Info* info() {
        static Info info{L"RotateCommand", localizedString("Rotate", "Rotate View")};
        return &info;
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<RollViewCmd>(this, context);
    }
};

class ViewsCmdDef : public CameraCmdDef {
public:
    ViewsCmdDef() : CameraCmdDef(info()) {}
    static Info* info() {
        static Info info{L"ViewsCommand", localizedString("Views", "Views")};
        return &info;
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<ViewsCmd>(this, context);
    }
};

}  // namespace

KU_ADDIN_MEMBER(RollViewCmdDef);
KU_ADDIN_MEMBER(ViewsCmdDef);

}  // namespace Ku::Commands
