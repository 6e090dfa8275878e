#include "UI/Client/Canvas/SpaceMouseViews.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

bool isSplit() {
    const SplitViewMgr* const views = SplitViewMgr::get();
    const ISplitViewArrangement* const arrangement = views ? views->getSplitViewArrangement() : nullptr;
    return arrangement && arrangement->arrangementFilter() == L"2x2";
}

/// The design from above, from the front and from the right, and as the user has looked at it.
void lookFromAllSides(const Ks::Scene::CameraParameters& own) {
    static constexpr int sides[] = {SpaceMouseView::top, -1, SpaceMouseView::front, SpaceMouseView::right};
    const auto canvases = GraphicsCanvas::allCanvases();
    for (std::size_t i = 0; i < std::min(canvases.size(), std::size(sides)); ++i) {
        GraphicsView* const view = canvases[i]->view();
        if (!view || !view->camera())
            continue;
        const auto side = sides[i] < 0 ? std::nullopt : SpaceMouseViews::get()->find(sides[i]);
        view->camera()->parameters(side ? side->cameraInfo : own);
        const QSize size = canvases[i]->size();
        if (side)
            view->camera()->fit(view->modelFragment()->bounds(),
                                double(size.width()) / std::max(1, size.height()));
    }
    if (canvases.size() > 1)
        SplitViewMgr::get()->activeCanvas(canvases[1]);
}

void showFourViews(const CommandContext& context, Ks::Status&) {
    const GraphicsView* const view = ActiveAssetUtilsUI::graphicsView(context.assetSession());
    if (!view || !view->camera())
        return;
    const auto own = view->camera()->parameters();
    SplitViewMgr::get()->updateArrangement(L"2x2");
    lookFromAllSides(own);
}

/// The view that the user works in stays.
void showOneView(const CommandContext&, Ks::Status&) {
    SplitViewMgr* const views = SplitViewMgr::get();
    views->setUpCameraSetForViewTypeCh(true);
    views->cacheCameraSettingOfActiveCanvas();
    views->updateArrangement({});
    views->setUpCameraSetForViewTypeCh(false);
}

void resetViews(const CommandContext&, Ks::Status&) {
    if (const auto home = SpaceMouseViews::get()->find(SpaceMouseView::home)) {
        lookFromAllSides(home->cameraInfo);
        GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
        if (view && view->camera())
            view->camera()->fit(view->modelFragment()->bounds(),
                                double(view->size().width()) / std::max(1, view->size().height()));
    }
}

struct Row {
    const char* member;
    Info info;
    bool whileSplit;
    FunctionCommandDefinition::Action action;
};

// One key goes back and forth.
Row rows[] = {
    {"SingleViewCmdDef",
     {L"SingleViewCmd",
      localizedString("SingleViewCmd", "Single View"),
      Resources::SingleView(),
      {},
      "Shift+1"},
     true,
     showOneView},
    {"MultiViewCmdDef",
     {L"MultiViewCmd",
      localizedString("MultiViewCmd", "Multiple Views"),
      Resources::MultiView(),
      {},
      "Shift+1"},
     false,
     showFourViews},
    {"SplitViewResetCmdDef",
     {L"SplitViewResetCmd", localizedString("SplitViewResetCmd", "Reset Views"), Resources::MultiView()},
     true,
     resetViews},
};

/// The button for all of them: it divides the canvas, or makes it one again.
class ViewPortCmdBaseDef : public CommandDefinition, public IListControlHandler {
public:
    ViewPortCmdBaseDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::CameraGroup);
        readonly(true);
    }
    ~ViewPortCmdBaseDef() override {
        if (list_)
            list_->destroy();
    }
    static Info* info() {
        static Info info{L"SplitViewCommand", localizedString("SplitViewCommand", "Split View"),
                         Resources::MultiView()};
        return &info;
    }

    void onPrepareList() override {
        std::vector<Info*> items;
        for (Row& row : rows)
            if (row.whileSplit == isSplit())
                items.push_back(&row.info);
        list_->items(items);
    }
    void onListSelectionChanged(Info* chosen) override {
        const Ks::IString id = chosen != info() ? chosen->key()
                               : isSplit()      ? L"SingleViewCmd"
                                                : L"MultiViewCmd";
        CommandDefinitionMgr::get()->executeCommand(
            id, CommandContext::activeContext(CommandContext::programCode));
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        return context && ActiveAssetUtilsUI::graphicsView(context->assetSession());
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return {}; }
    bool isInputControlCreated() override {
        if (!list_) {
            list_ = ListControl::make(info(), this);
            onPrepareList();
            CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
        }
        return true;
    }

private:
    ListControl* list_ = nullptr;
};

KU_ADDIN_MEMBER(ViewPortCmdBaseDef);

const std::vector<AddInMember> members = [] {
    std::vector<AddInMember> members;
    for (Row& row : rows)
        members.emplace_back(row.member, [&row] {
            return std::make_shared<FunctionCommandDefinition>(
                &row.info,
                [&row](const CommandContext& context) {
                    return ActiveAssetUtilsUI::graphicsView(context.assetSession()) &&
                           isSplit() == row.whileSplit;
                },
                row.action);
        });
    return members;
}();

}  // namespace
}  // namespace Ku::Commands
