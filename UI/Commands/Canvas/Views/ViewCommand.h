#pragma once

#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Scene/ViewFragment.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/StackingCategory.h"

namespace Ku {

class GraphicsView;
class NavoraViewFragment;

namespace Commands {

/// A setting of the view as a list of choices. The command gets the id of the chosen entry as the argument
/// "CmdId".
class ViewCmdDefBase : public CommandDefinition, public IListControlHandler {
public:
    ~ViewCmdDefBase() override;
    static const Ks::UniqueString* cmdIdArgument();

    void onListSelectionChanged(Info* chosen) override;
    void onPrepareList() override {
        onUpdateInputControl(CommandContext::activeContext(CommandContext::programCode));
    }

protected:
    explicit ViewCmdDefBase(Info* info);
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    bool isInputControlCreated() override;
    void onUpdateInputControl(const CommandContext& context) override;

    /// Appends the entries. Called once.
    virtual void onSetupListItems(std::vector<Info*>& items) = 0;
    /// The entry for the present state of the active design, or null.
    virtual Info* onSelectedItem(const std::vector<Info*>& items) = 0;
    /// Runs the command for the entry with this id.
    virtual void choose(const Ks::IString& id);

private:
    ListControl* list_ = nullptr;
};

/// The command for a `ViewCmdDefBase`. Derived classes change the setting.
class ViewCmd : public Command, public IStackingCategory {
public:
    ViewCmd(CommandDefinition* definition, const CommandContext& context);

protected:
    EStackingBehavior onStackingBehavior() const override { return pausesOthers; }
    StackingCategory onStackingCategory() const override { return StackingCategory::viewStackingCategory; }
    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override;
    Ks::IString chosen() const { return commandContext().argumentAsString(ViewCmdDefBase::cmdIdArgument()); }
};

/// Access to the view of a session, or of the active design. All pointers may be null.
namespace ViewCmdUtility {
GraphicsView* getGraphicsView(AssetSession* session = nullptr);
Ks::Scene::ViewFragment* getViewFragmentByName(const Ks::IString& name, AssetSession* session = nullptr);
/// The root node of the fragment that shows the design.
Ks::Scene::GroupNode* getActiveModelFragmentNode(AssetSession* session = nullptr);
NavoraViewFragment* getNavoraViewFragment();
bool inRenderWorkspace();
/// The settings of the active design in a window; -1 means the active window.
Ks::StrongRef<Ks::CommonData::CommonDataAssetSettings> getCommonDataAssetSettings(int window = -1);
}  // namespace ViewCmdUtility

}  // namespace Commands
}  // namespace Ku
