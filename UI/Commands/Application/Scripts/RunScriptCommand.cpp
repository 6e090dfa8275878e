#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Python.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

/// Deferred work goes on while a script waits for the user's picks in the canvas.
class PythonSelectionHandler : public MouseEventSite {
public:
    PythonSelectionHandler() { MouseEventSource::get()->subscribe(this); }

private:
    void mouseMove(MouseEvent&) override { Ks::Application::get()->tasks()->executeAll(); }
    void mouseUp(MouseEvent& event) override { mouseMove(event); }
};

void runScript(const Ks::IString& path) {
    Ks::Status status;
    {
        const PythonSelectionHandler handler;
        Ks::PythonManager::get()->clearKorvanePythonException();
        Ks::PythonManager::get()->runScriptFile(path, status);
    }
    if (status.isError())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
}

/// Runs a Python file, after the command itself has ended.
class RunScriptCmd : public Command {
public:
    RunScriptCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }

protected:
    void onExecute(Ks::Status&) override {
        Ks::IString path = commandContext().argumentAsString(CommandContext::pathArgumentName());
        if (path.empty()) {
            FileDialog::getSpecialFilenameForOpen(
                L"Python files (*.py)", path, commandContext(), Ks::PathInfo::scriptsDirectory().wstring(),
                "Scripts", localizedString("OpenScriptFilenameCaption", "Open a script file to run"));
        }
        if (!path.empty())
            Ks::Application::get()->tasks()->add([path] { runScript(path); }, "RunPythonTask");
    }
};

}  // namespace

class RunScriptCmdDef : public CommandDefinition {
public:
    RunScriptCmdDef() : CommandDefinition(info(), true) { joinCommandGroup(CommandGroup::BaseGroup); }
    static Info* info() {
        static Info info{L"RunScriptCommand", localizedString("RunScriptCommand", "Run Script..."),
                         Resources::RunScript()};
        return &info;
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<RunScriptCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(RunScriptCmdDef);

namespace {

class RunScriptText : public KuCommandsTextCommand {
public:
    RunScriptText()
        : KuCommandsTextCommand("RunScriptCmd", "<filename> Runs the specified python script.",
                                RunScriptCmdDef::info(), "%s") {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        if (parameters.parameters() > 0)
            context.addArgument(CommandContext::pathArgumentName(), parameters[0]);
        return {};
    }
};
const RunScriptText runScriptText;

}  // namespace
}  // namespace Ku::Commands
