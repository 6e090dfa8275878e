/*
 * Switches a design between workspaces and creates the basic ones when the program starts.
 * `activate` and `step` both end in running the command, which finds the workspace by its id,
 * checks that it supports the design and passes its state to the shell of the design. The
 * definition also listens to session and environment events, so that its input control is updated
 * when the active design or workspace changes.
 */
#include "UI/Client/Commands/ActivateEnvironmentCommand.h"

#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

namespace {

// Shared by the command and by `activate`, so that the id is read under the same name under which
// it was stored.
const Ks::UniqueString* environmentArgument() {
    return Ks::UniqueString::find("Environment", true);
}

class ActivateEnvironmentCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status& status) override {
        auto* session =
            Ks::query<AssetSession>(commandContext().argument(CommandContext::assetSessionArgumentName()));
        // A session named in the arguments wins. Without one, the command works on its own
        // session.
        session = session ? session : assetSession();
        const Ks::IString id = commandContext().argumentAsString(environmentArgument());
        // Not recorded: users open the Debug workspace to stop a recording, and it may not exist in a replay.
        if (id == L"DebugEnvironment")
            CommandTranscript::drop();
        EnvironmentDefinition* const environment = EnvironmentDefinitionMgr::get()->find(id);
        // A missing session, an unknown id and a workspace that doesn't fit the design all give
        // the same error. The order matters, since `supports` is called through the second pointer
        // with the asset of the first.
        if (!session || !environment || !environment->supports(session->asset()))
            return status.addError(
                ClientCommands::text("NoSuchWorkspace", "The design has no such workspace."));
        Workspace* const workspace = WorkspaceMgr::get()->workspace(session);
        Shell* const shell =
            workspace ? workspace->shellManager()->defaultAssetShellForAsset(session->asset()) : nullptr;
        if (auto* const designs = Ks::query<IAssetShell>(shell))
            designs->seamlessActivate(session->environmentState(environment));
    }
};

}  // namespace

ActivateEnvironmentCmdDef::ActivateEnvironmentCmdDef() : CompanionedCommandDefinition(info()) {
    joinCommandGroup(CommandGroup::WorkspaceGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
    SessionEventSource::get()->subscribe(this);
    EnvironmentEventSource::get()->subscribe(this);
}

Info* ActivateEnvironmentCmdDef::info() {
    static Info info{L"ActivateEnvironmentCommand",
                     ClientCommands::text("ActivateEnvironmentCommand", "Workspace")};
    return &info;
}

std::vector<EnvironmentDefinition*> ActivateEnvironmentCmdDef::environments(const AssetSession* session) {
    std::vector<EnvironmentDefinition*> fitting;
    for (EnvironmentDefinition* environment : EnvironmentDefinitionMgr::get()->environments()) {
        // Without a session nothing fits and the list is empty. `step` relies on this: if its list
        // has entries, its session can't be null.
        if (session && environment->supports(session->asset()))
            fitting.push_back(environment);
    }
    return fitting;
}

bool ActivateEnvironmentCmdDef::onIsApplicable(const CommandContext* context) const {
    return context && context->assetSession();
}

std::unique_ptr<CommandBase> ActivateEnvironmentCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<ActivateEnvironmentCmd>(this, context);
}

bool ActivateEnvironmentCmdDef::activate(const Ks::IString& id) {
    const AssetSession* const session = ActiveAssetUtils::assetSession();
    // Without an active design there is nothing to switch, and the code below needs the session to
    // check the outcome.
    if (!session)
        return false;
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(environmentArgument(), id);
    executeCommand(context);
    // The command may have refused the id or found no shell, so the result is taken from the
    // workspace that the session reports afterwards.
    const EnvironmentDefinition* const active = session->activeEnvironment();
    return active && active->id() == id;
}

void ActivateEnvironmentCmdDef::step(int by) {
    const AssetSession* const session = ActiveAssetUtils::assetSession();
    const auto all = environments(session);
    if (all.empty())
        return;
    const int count = int(all.size());
    const int active = int(std::find(all.begin(), all.end(), session->activeEnvironment()) - all.begin());
    // In C++ the remainder of a negative number isn't positive, so `count` is added first. With
    // two workspaces and the first one active, a step of -1 gives (0 - 1 + 2) % 2 = 1, the last
    // one. A step of 1 from there gives (1 + 1 + 2) % 2 = 0, the first again.
    activate(all[std::size_t((active + by + count) % count)]->id());
}

void ActivateEnvironmentCmdDef::follow() {
    updateInputControl(CommandContext::activeContext(CommandContext::programCode));
}

KU_CLIENT_COMMAND(ActivateEnvironmentCmdDef);

namespace {

/// One of the workspaces Design, Render and Drawing. Add-ins can have others.
class BasicEnvironment : public EnvironmentDefinition {
public:
    BasicEnvironment(Info* info, int order, bool forDrawings)
        : EnvironmentDefinition(info, order), forDrawings_(forDrawings) {}
    bool supports(const Ks::Asset* asset) const override {
        // Compares two truth values: a drawing fits only the workspace made with `forDrawings`,
        // and any other asset fits only those made without it. A null asset fits none.
        return asset && (asset->assetTypeIdentifier() == Ks::drawingAssetType) == forDrawings_;
    }
    bool supportsCameraList() const override { return !forDrawings_; }
    bool getSupportOrthoWithPerspectiveFaces() const override { return !forDrawings_; }

private:
    const bool forDrawings_;
};

const Ks::Initializer makeEnvironments([] {
    using ClientCommands::text;
    static Info design{L"VeltraSolidEnvironment", text("DesignWorkspace", "Design"),
                       ClientCommands::Resources::picture(L"Design")};
    static Info render{L"VeltraRenderEnvironment", text("RenderWorkspace", "Render"),
                       ClientCommands::Resources::picture(L"Render")};
    static Info drawing{L"VeltraDrawingEnvironment", text("DrawingWorkspace", "Drawing"),
                        ClientCommands::Resources::picture(L"Drawing")};
    // The vector is never deleted, so pointers to these definitions stay valid until the process
    // ends, even while static objects are being destroyed.
    static auto& environments = *new std::vector<std::unique_ptr<BasicEnvironment>>;
    environments.push_back(std::make_unique<BasicEnvironment>(&design, 0, false));
    environments.push_back(std::make_unique<BasicEnvironment>(&render, 10, false));
    environments.push_back(std::make_unique<BasicEnvironment>(&drawing, 20, true));
});

}  // namespace
}  // namespace Ku::Commands
