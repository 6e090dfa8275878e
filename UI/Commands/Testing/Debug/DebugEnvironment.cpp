#include "Platform/Base/Application.h"
#include "Platform/Base/TextCommandEvents.h"
#include "UI/Client/Commands/ActivateEnvironmentCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QDialog>
#include <QtWidgets/QTextEdit>

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

constexpr wchar_t debugEnvironment[] = L"DebugEnvironment";

Result displayEnvironment(const Parameters& parameters) {
    if (!Ks::TextCmdUtilities::isAllowedTextCommand())
        return {1, L"Command not available"};
    const bool displayed = !parameters.hasFlag("off");
    UIBaseOptionGroupDI::get()->displayDebugEnvironment(displayed);
    AssetSession* const session = SessionMgr::get()->activeAssetSession();
    const EnvironmentDefinition* const active = EnvironmentDefinitionMgr::activeEnvironment();
    if (!displayed && active && active->id() == debugEnvironment) {
        PreferredEnvironmentEvent event(session, ActivateEnvironmentCmdDef::environments(session).at(0));
        PreferredEnvironmentEventSource::get()->fireActivatePreferredEnvironment(event);
    }
    CommandDefinitionMgr::get()->updateInputControlById(L"ActivateEnvironmentCommand");
    CommandDefinitionMgr::get()->invalidate();
    return {0, displayed ? L"The Debug workspace is offered." : L"The Debug workspace is not offered."};
}

Result closeApplication(const Parameters&) {
    Ks::Application::get()->tasks()->add([] { executeCommandById(L"ExitApplicationCommand"); });
    return {};
}

const Ks::TextCommandFunction commands[] = {
    {"Options", "DisplayDebugEnvironment", "[/on][/off] Offer the Debug workspace.", "", displayEnvironment},
    {"Options", "Save", "Write the options to their file now.", "",
     [](const Parameters&) { return Result(Ks::OptionMgr::get()->save()); }},
    {"Diagnostics", "RunTests", "Run all built-in tests.", "",
     [](const Parameters&) { return Ks::TextCommandMgr::get()->executeCommandWithoutOutput(L"Test.Run"); }},
    {"Application", "CloseAfterStartup", "Exit as soon as the program is idle.", "", closeApplication},
};

class TestResultsDialog : public QDialog {
public:
    /// Shows the text. There is only one dialog, which is deleted with the main window.
    static void show(const QString& text) {
        static QPointer<TestResultsDialog> dialog;
        if (!dialog)
            dialog = new TestResultsDialog;
        dialog->results_->setPlainText(text);
        dialog->QDialog::show();
    }

private:
    TestResultsDialog() : QDialog(Utility::UI::topLevelWidget()) {
        setObjectName("TestResultsDialog");
        setWindowTitle(localizedQString("TestResults", "Test Results"));
        move(0, 0);
        resize(900, 400);
        results_->setReadOnly(true);
        (new QVBoxLayout(this))->addWidget(results_);
    }
    QTextEdit* const results_ = new QTextEdit;
};

/// Runs the tests. While this task exists, the result of each text command is shown when the command ends.
class RunTestsTask : public Ks::Task, private Ks::TextCommandEventSite {
    KS_INTERFACE("RunTestsTask", RunTestsTask, Ks::Task)
public:
    RunTestsTask() { Ks::TextCommandEventSource::get()->subscribe(this); }

private:
    bool onExecute() override {
        Ks::TextCommandMgr::get()->executeCommand(L"Diagnostics.RunTests");
        return true;
    }
    void textCommandResultChanged(Ks::TextCommandEvent& event) override {
        TestResultsDialog::show(
            Ks::toQString(event.textCommand() + L"\r\n" + event.textCommandResult().message));
    }
};

}  // namespace

/// The workspace with the commands for developers. It is only available while its option is on.
struct DebugEnvironmentDef : EnvironmentDefinition {
    DebugEnvironmentDef() : EnvironmentDefinition(info(), 100) {}
    static Info* info() {
        static Info info{debugEnvironment, localizedString("DebugWorkspace", "Debug"), Resources::RunTests()};
        return &info;
    }
    bool supports(const Ks::Asset* asset) const override {
        return asset && UIBaseOptionGroupDI::get()->displayDebugEnvironment();
    }
};
KU_ADDIN_MEMBER(DebugEnvironmentDef);

struct RunTestsCmdDef : DebugCommand {
    RunTestsCmdDef()
        : DebugCommand(
              {.id = "RunTestsCommand",
               .name = localizedString("RunTestsCommand", "Run Build Acceptance Tests"),
               .icon = Resources::RunTests(),
               .groups = {CommandGroup::DebugGroup, CommandGroup::BaseGroup},
               .readonly = false,
               .run = [] { Ks::Application::get()->urgentTasks()->add(std::make_unique<RunTestsTask>()); }}) {
    }
};
KU_ADDIN_MEMBER(RunTestsCmdDef);

}  // namespace Ku::Commands
