#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Windows/QTTextCommandControl.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

/// Runs the queued tasks at each movement and click of the mouse while a script runs. The script may be
/// waiting until the user has selected something in the canvas, and the tasks shouldn't wait for the end of
/// the script.
class PythonSelectionHandler : public MouseEventSite {
public:
    PythonSelectionHandler() { MouseEventSource::get()->subscribe(this); }

private:
    void mouseMove(MouseEvent&) override { Ks::Application::get()->tasks()->executeAll(); }
    void mouseUp(MouseEvent& event) override { mouseMove(event); }
};

void report(const Ks::Status& failure) {
    if (!failure.reported())
        MessageBox::error(Ks::Strings::sanitizeName(failure.toString()));
    // A replay must not go on with what a script has half done.
    Ks::TextCommandMgr::get()->fail(failure.toString());
}

/// Waits until no script and no recording runs, since these would fail with an error message that isn't
/// theirs.
void reportLate(const Ks::Status& failure) {
    const auto show = [failure] {
        if (Ks::PythonManager::get()->isRunning() || Ks::TranscriptMgr::get()->replaying())
            return false;
        MessageBox::error(Ks::Strings::sanitizeName(failure.toString()));
        return true;
    };
    Ks::Application::get()->tasks()->add(Ks::LambdaTask::make(show, "ReportLateFailure"));
}

void writeOutput(const Ks::IString& printed) {
    QTTextCommandControl::writeOutput(printed.substr(0, printed.size() - printed.ends_with(L'\n')));
}

/// Ends with the add-in, since nobody may call its functions after it was unloaded.
struct LateFailures {
    LateFailures() { Ks::PythonManager::get()->showLate(reportLate, writeOutput); }
    ~LateFailures() { Ks::PythonManager::get()->showLate({}); }
} const lateFailures;

void runScript(const Ks::IString& path) {
    const Ks::UnrecordedSteps unrecorded;
    Ks::Status status;
    {
        const PythonSelectionHandler handler;
        Ks::PythonManager::get()->clearKorvanePythonException();
        // Collects the output until a line is complete, since a script may print only a part of one.
        Ks::IString line;
        const auto write = [&line] { writeOutput(std::exchange(line, {})); };
        const auto hear = [&](const Ks::IString& printed) {
            line += printed;
            if (line.ends_with(L'\n'))
                write();
        };
        status += Ks::TranscriptMgr::get()->runApart(Ks::toPath(path), [&] {
            Ks::PythonManager::get()->runScriptFile(Ks::toPath(path), status, hear);
        });
        if (!line.empty())
            write();
    }
    if (status.isError())
        report(status);
}

void chooseAndRun(const CommandContext& context) {
    Ks::IString path = context.argumentAsString(CommandContext::pathArgumentName());
    if (path.empty()) {
        FileDialog::getSpecialFilenameForOpen(
            L"Python files (*.py)", path, context, Ks::ToIString(Ks::PathInfo::scriptsDirectory()), "Scripts",
            localizedString("OpenScriptFilenameCaption", "Open a script file to run"));
    }
    if (path.empty())
        return CommandTranscript::drop();
    CommandTranscript::addArgument(CommandContext::pathArgumentName(),
                                   Ks::ToIString(Ks::FileUtil::fullPath(path)));
    Ks::Application::get()->tasks()->add([path] { runScript(path); }, "RunPythonTask");
}

void pathArgument(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    if (parameters.parameters() > 0)
        context.addArgument(CommandContext::pathArgumentName(), parameters[0]);
}

}  // namespace

/// Runs a Python file after the command itself has ended.
struct RunScriptCmdDef : SimpleCommand {
    RunScriptCmdDef()
        : SimpleCommand({.id = "RunScriptCommand",
                         .name = localizedString("RunScriptCommand", "Run Script..."),
                         .icon = Resources::RunScript(),
                         .textCommand = {"RunScriptCmd", "<filename> Runs the specified python script.", "%s",
                                         pathArgument},
                         .readonly = false,
                         .run = chooseAndRun}) {}
};
KU_ADDIN_MEMBER(RunScriptCmdDef);

}  // namespace Ku::Commands
