#include "UI/Commands/Canvas/Views/ViewCommand.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

ViewCmdDefBase::ViewCmdDefBase(Info* info) : CommandDefinition(info, true) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

ViewCmdDefBase::~ViewCmdDefBase() {
    if (list_)
        list_->destroy();
}

const Ks::UniqueString* ViewCmdDefBase::cmdIdArgument() {
    static const auto* name = Ks::UniqueString::find("CmdId", true);
    return name;
}

bool ViewCmdDefBase::onIsApplicable(const CommandContext* context) const {
    return context && context->isModelingAsset() && context->asset();
}

std::unique_ptr<CommandBase> ViewCmdDefBase::onCreateCommand(const CommandContext& context) {
    return std::make_unique<ViewCmd>(this, context);
}

bool ViewCmdDefBase::isInputControlCreated() {
    const bool isNew = !list_;
    if (isNew) {
        list_ = ListControl::make(info(), this);
        list_->onlyOpens(true);
        CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
    }
    std::vector<Info*> items = list_->items();
    if (isNew)
        onSetupListItems(items);
    else
        onUpdateListItems(items);
    if (items != list_->items())
        list_->items(items);
    return true;
}

void ViewCmdDefBase::onUpdateInputControl(const CommandContext& context) {
    if (!list_ || !isAvailable(context))
        return;
    const Ks::Scene::IViewFragmentNode model(ViewCmdUtility::getActiveModelFragmentNode());
    if (!model.fetchViewFragmentNodeData())
        return;
    Info* const item = onSelectedItem(list_->items(), model);
    if (item == list_->selectedItem())
        return;
    updatingSelection_ = true;
    list_->selectedItem(item);
    updatingSelection_ = false;
}

void ViewCmdDefBase::onListSelectionChanged(Info* chosen) {
    if (!chosen || updatingSelection_)
        return;
    auto context = CommandContext::activeContext(CommandContext::programCode);
    if (!isAvailable(context))
        return;
    context.addArgument(cmdIdArgument(), chosen->key());
    executeCommand(context);
}

ViewCmd::ViewCmd(CommandDefinition* definition, const CommandContext& context)
    : Command(definition, context) {
    isReportV2(true);
    domainIntent(L"Platform");
    repeatable(false);
}

void ViewCmd::onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason) {
    Ks::HString name = Ks::ToHString(chosen());
    if (name.empty())
        return;
    for (const std::string_view part : {"View", "Command"}) {
        if (const auto at = name.find(part); at != name.npos)
            name.erase(at, part.size());
    }
    report.misc(name);
}

GraphicsView* ViewCmdUtility::getGraphicsView(AssetSession* session) {
    return ActiveAssetUtilsUI::graphicsView(session ? session : ActiveAssetUtils::assetSession());
}

Ks::Scene::ViewFragment* ViewCmdUtility::getViewFragmentByName(const Ks::IString& name,
                                                               AssetSession* session) {
    if (const GraphicsView* view = getGraphicsView(session)) {
        for (const auto& fragment : view->viewFragments()) {
            if (fragment->name() == Ks::ToHString(name))
                return fragment.get();
        }
    }
    return nullptr;
}

Ks::Scene::GroupNode* ViewCmdUtility::getActiveModelFragmentNode(AssetSession* session) {
    const auto* model = getViewFragmentByName(L"Model", session);
    return model ? model->viewFragmentNode() : nullptr;
}

Ks::Scene::GroupNode* ViewCmdUtility::getActiveModelRoot() {
    const auto* adapter = Ks::Scene::SceneAssetAdapter::of(ActiveAssetUtils::asset());
    return adapter ? adapter->scene() : nullptr;
}

Ks::Scene::GroupNode* ViewCmdUtility::getActiveEditRoot() {
    const auto* adapter = Ks::Scene::SceneAssetAdapter::of(ActiveAssetUtils::asset());
    return adapter ? adapter->activeEditScene() : nullptr;
}

Ks::StrongRef<Ks::CommonData::CommonDataAssetSettings> ViewCmdUtility::getCommonDataAssetSettings(
    int window) {
    const AssetSession* session = SessionMgr::get(window, true)->activeAssetSession();
    return Ks::CommonData::CommonDataAssetSettings::of(session ? session->asset() : nullptr);
}

}  // namespace Ku::Commands
