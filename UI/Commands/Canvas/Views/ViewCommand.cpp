#include "UI/Commands/Canvas/Views/ViewCommand.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

ViewCmdDefBase::ViewCmdDefBase(Info* info) : CommandDefinition(info) {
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
    if (list_)
        return true;
    list_ = ListControl::make(info(), this);
    list_->onlyOpens(true);
    std::vector<Info*> items;
    onSetupListItems(items);
    list_->items(items);
    CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
    return true;
}

void ViewCmdDefBase::onUpdateInputControl(const CommandContext& context) {
    if (list_ && isAvailable(context) && ViewCmdUtility::getActiveModelFragmentNode())
        list_->selectedItem(onSelectedItem(list_->items()));
}

void ViewCmdDefBase::onListSelectionChanged(Info* chosen) {
    if (chosen && isAvailable(CommandContext::activeContext(CommandContext::programCode)))
        choose(chosen->key());
}

void ViewCmdDefBase::choose(const Ks::IString& id) {
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(cmdIdArgument(), id);
    executeCommand(context);
}

ViewCmd::ViewCmd(CommandDefinition* definition, const CommandContext& context)
    : Command(definition, context) {
    isReportV2(true);
    domainIntent(L"Platform");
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

NavoraViewFragment* ViewCmdUtility::getNavoraViewFragment() {
    GraphicsView* const view = getGraphicsView();
    return view ? &view->navora() : nullptr;
}

bool ViewCmdUtility::inRenderWorkspace() {
    const AssetSession* const session = ActiveAssetUtils::assetSession();
    return session && isRenderWorkspace(*session);
}

Ks::StrongRef<Ks::CommonData::CommonDataAssetSettings> ViewCmdUtility::getCommonDataAssetSettings(
    int window) {
    const AssetSession* session = SessionMgr::get(window, true)->activeAssetSession();
    return Ks::CommonData::CommonDataAssetSettings::of(session ? session->asset() : nullptr);
}

}  // namespace Ku::Commands
