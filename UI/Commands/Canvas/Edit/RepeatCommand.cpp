/*
 * Runs the last command once more and shows its name and icon on the menu entry. `RepeatCmdDef`
 * asks the session's command manager for the last definition, both to decide whether repeating
 * applies and to build the label. `RepeatCmd` asks its command manager again when it runs, so no
 * definition is stored in between.
 */
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

class RepeatCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status&) override {
        CommandDefinition* last = commandManager()->lastCommandDef();
        if (!last)
            return;
        // The copy differs from this command's own context only in its access point, which tells
        // the repeated command how it was started.
        CommandContext context = commandContext();
        context.accessPoint(CommandContext::repeat);
        commandManager()->executeCommand(last, context);
    }
};

/// Runs the last command again. Menus show the name of that command too, for example "Repeat Move".
class RepeatCmdDef : public CommandDefinition {
public:
    RepeatCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::BaseGroup);
        scriptable(false);
    }
    static Info* info() {
        static Info info{L"RepeatCommand", localizedString("RepeatCommand", "Repeat")};
        return &info;
    }

protected:
    bool onIsVisible(const CommandContext* context) const override {
        return context && context->assetSession();
    }
    bool onIsApplicable(const CommandContext* context) const override {
        const AssetSession* session = context ? context->assetSession() : nullptr;
        if (!session)
            return false;
        const EnvironmentDefinition* workspace = session->activeEnvironment();
        if (workspace && workspace->id() == L"VeltraRenderEnvironment")
            return false;
        // Asks the last command with the access point that `RepeatCmd` will use, since its answer
        // may depend on that.
        CommandContext again = *context;
        again.accessPoint(CommandContext::repeat);
        const CommandDefinition* last = session->commandManager()->lastCommandDef();
        return last && last->isApplicable(&again);
    }
    void onUpdateInputControl(const CommandContext& context) override {
        // Kept from the first call, so each label starts from the plain name: "Repeat Move" is
        // followed by "Repeat Cut", not by "Repeat Move Cut".
        static const Ks::IString label = info()->name();
        // When repeating applies, `onIsApplicable` has already found a session and a last
        // definition, so this chain doesn't test for null.
        const Info* const last = isApplicable(&context)
                                     ? context.assetSession()->commandManager()->lastCommandDef()->info()
                                     : nullptr;
        info()->icon(last ? last->icon() : nullptr);
        changeAppearance(last ? label + L' ' + last->name() : label + L"...");
    }
    bool onAddToContextMenu(const CommandContext* menu) const override {
        return !BrowserManager::isInBrowser(*menu);
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<RepeatCmd>(this, context);
    }
};

}  // namespace

KU_ADDIN_MEMBER(RepeatCmdDef);

}  // namespace Ku::Commands
