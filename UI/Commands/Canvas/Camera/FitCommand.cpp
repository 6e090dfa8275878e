/*
 * Fits the camera to the whole design, and provides a button that runs either this command or the
 * zoom window. `FitCmd` reads its arguments from the command context and changes the camera once,
 * without waiting for input. The group button keeps its choice in the user option
 * `useZoomWindowView`: that option decides its name and icon and which command it starts, and
 * choosing from its list changes the option.
 */
#include "UI/Commands/Canvas/Camera/FitCommand.h"

#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Canvas/Camera/ZoomWindowViewCommand.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

KU_ADDIN_MEMBER(FitCmdDef);
KU_ADDIN_MEMBER(ZoomFitCmdGroupDef);

namespace {

// Marks a run that came from a click. `onClicked` adds the argument, and the constructor of
// `FitCmd` compares it to decide whether the command is repeatable.
constexpr char originArgument[] = "InsertCommandFromToolbarFlag";
constexpr wchar_t toolbarOrigin[] = L"ToolbarInsert";

class FitCmd : public Command {
public:
    FitCmd(CommandDefinition* definition, const CommandContext& context) : Command(definition, context) {
        isReportV2(true);
        domainIntent(L"Platform");
        repeatable(!Ks::Strings::equalIgnoringCase(context.argumentAsString(originArgument), toolbarOrigin));
    }

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    void onExecute(Ks::Status&) override {
        GraphicsView* view = ActiveAssetUtilsUI::graphicsView(assetSession());
        if (!view)
            return;
        // Stays 0 for a context that has no transition period.
        int period = 0;
        commandContext().argument(Ks::UniqueString::find("TransitionPeriod", false), CommandContext::intType,
                                  period);
        changeCamera(
            *view,
            [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment& model) {
                camera.fit(model.bounds(), view->aspect());
            },
            period);
    }
};

}  // namespace

Info* FitCmdDef::info() {
    static Info info{L"FitCommand", localizedString("Fit", "Fit"), Resources::Fit(), {}, "F6"};
    return &info;
}

/// Runs the command without making it the last one, so that the user can repeat the command before it.
void FitCmdDef::onClicked() {
    CommandContext context = CommandContext::activeContext(CommandContext::click);
    // Must be added before the command is executed, since the constructor of the command reads it.
    context.addArgument(originArgument, toolbarOrigin);
    if (isAvailable(context))
        executeCommand(context);
}

void FitCmdDef::wantToAddToSearchItems(SearchItemEvent& event) {
    if (ActiveAssetUtilsUI::graphicsView(ActiveAssetUtils::assetSession()))
        event.addCommand(info());
}

std::unique_ptr<CommandBase> FitCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<FitCmd>(this, context);
}

Info* ZoomFitCmdGroupDef::info() {
    // Both entries have the same key, so the button stays the same command while its name and icon
    // change.
    static Info window{L"ZoomFitCommandGroup", ZoomWindowViewCmdDef::info()->name(), Resources::ZoomWindow()};
    static Info fit{L"ZoomFitCommandGroup", FitCmdDef::info()->name(), Resources::Fit()};
    return UIBaseOptionGroup::get()->useZoomWindowView() ? &window : &fit;
}

ZoomFitCmdGroupDef::~ZoomFitCmdGroupDef() {
    if (list_)
        list_->destroy();
}

bool ZoomFitCmdGroupDef::isInputControlCreated() {
    // Built on the first call and kept, so later calls just confirm it. The destructor therefore
    // has to allow for a list that was never made.
    if (!list_) {
        list_ = ListControl::make(info(), this);
        list_->items({ZoomWindowViewCmdDef::info(), FitCmdDef::info()});
        CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
    }
    return true;
}

void ZoomFitCmdGroupDef::onListSelectionChanged(Info* chosen) {
    auto& usesWindow = UIBaseOptionGroup::get()->useZoomWindowView;
    // The group's own key means that no other command was picked from the list, so the stored
    // choice stays and runs again.
    if (chosen->key() != info()->key()) {
        // The option is set before `info()` is called in the next line, because `info()` picks the
        // name and icon by it.
        usesWindow(chosen->key() == ZoomWindowViewCmdDef::info()->key());
        list_->info(info());
    }
    const Info* command = usesWindow() ? ZoomWindowViewCmdDef::info() : FitCmdDef::info();
    CommandDefinitionMgr::get()->executeCommand(command->key(),
                                                CommandContext::activeContext(CommandContext::programCode));
}

}  // namespace Ku::Commands
