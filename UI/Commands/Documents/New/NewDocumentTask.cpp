#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Documents/New/DocumentTypeReplay.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/New/NewDocumentHandler.h"
#include "UI/Commands/Documents/Recovery/QTFileRecovery.h"
#include "UI/Commands/FirstLaunch/FirstLaunch.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include <QtCore/QScopedValueRollback>
#include <QtWidgets/QWidget>

#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

using Ks::OperationContext;

namespace {

bool supportsDefaultDocument() {
    return Ks::Services::ApplicationEditionService::get()->defaultDocument();
}

/// Whether the user has no design open. Designs that are only open as components of others, or that were
/// edited in place inside an assembly, don't count.
bool isZeroDocState() {
    for (const Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (!document->openedForReference() && !document->contextDocumentForRWOpen())
            return false;
    }
    return true;
}

/// If New has shown no dialog, its own line is still pending, and the command that creates the design is
/// recorded in its place. After a dialog, New itself was recorded. A replay of it creates the design anyway,
/// so the command isn't recorded and only gets the identifier that scripts use for the design. The same
/// applies to a design that the program creates by itself, for example at its start.
void prepareRecording(CommandContext& context) {
    if (DeferredNewDocCmdRecording::hasDeferredRecording())
        return DeferredNewDocCmdRecording::clearDeferredRecording();
    context.executionBehavior(CommandTranscript::unrecorded);
    const auto* const transcripts = Ks::TranscriptMgr::get();
    if (transcripts->recording() || transcripts->replaying() || ScriptedAnswers::get()->automated())
        context.addArgument(SessionTranscriptingHelper::uuidArgumentName(),
                            Ks::ToIString(to_string(SessionTranscriptingHelper::defaultDocumentUuid())));
}

/// Creates a design as soon as the program is ready.
class CreateNewDocTask : public Ks::Task {
    KS_INTERFACE("CreateNewDocTask", CreateNewDocTask, Ks::Task)
public:
    explicit CreateNewDocTask(const NewDocumentCmd::NewDocumentTask& wanted) : wanted_(wanted) {}

    static bool running;

protected:
    bool onExecute() override;

private:
    enum class Readiness { ready, later, never };
    Readiness readiness() const;
    bool chooseKind(CommandContext& context, Ks::IString& commandId) const;

    const NewDocumentCmd::NewDocumentTask wanted_;
};

bool CreateNewDocTask::running = false;

CreateNewDocTask::Readiness CreateNewDocTask::readiness() const {
    const bool isExiting = OperationContext::isOperationActive(OperationContext::eApplicationExit);
    if (isExiting || (wanted_.skipIfNotZeroDoc && !isZeroDocState())) {
        Ks::appLog(Ks::LogType::detail, isExiting ? "CreateNewDocTask terminated: eApplicationExit"
                                                  : "CreateNewDocTask terminated: no zero doc state");
        return Readiness::never;
    }
    const bool signedIn = Ks::BaseAuth::isGlobalInstanceAuthenticated() || Ks::Test::TestMgr::testing();
    if (!signedIn || OperationContext::isOperationActive(OperationContext::eUserLoggingOut) ||
        OperationContext::isOperationActive(OperationContext::eReopeningDocument))
        return Readiness::later;
    // The dialog with the kinds of design must not open over another one, where a key that is meant for it
    // would give an answer.
    const bool mustWait = (wanted_.skipIfNotZeroDoc && QTFileRecovery::isOffering()) ||
                          (!wanted_.defaultWithoutPrompt && DialogScript::get()->question());
    return mustWait ? Readiness::later : Readiness::ready;
}

/// Returns false when the user has cancelled.
bool CreateNewDocTask::chooseKind(CommandContext& context, Ks::IString& commandId) const {
    const bool offersKinds = Ks::AssemblyUtility::assemblyExperienceModeEnabled() &&
                             !(Ks::Test::TestMgr::testing() && wanted_.skipIfNotZeroDoc);
    const Ks::IString& type = wanted_.assetType;
    const bool isDesign = type.empty() || type == Ks::ToIString(Ks::veltraAssetType);
    if (!type.empty())
        context.addArgument(CommandContext::assetTypeArgumentName(), type);
    if (offersKinds && isDesign && !wanted_.defaultWithoutPrompt)
        return NewDocumentHandler::getInstance()->setDocumentCreationArguments(context, commandId);
    if (offersKinds && type.empty())
        NewDocumentHandler::getInstance()->setDefaultDocumentCreationArguments(context, commandId);
    return true;
}

bool CreateNewDocTask::onExecute() {
    // Creating a design runs the task queues, which may contain a second task of this kind. One design is
    // enough.
    if (running)
        return true;
    switch (readiness()) {
        case Readiness::never:
            // The question about the kind belongs to the design that isn't needed any more.
            NewDocumentHandler::getInstance()->setShouldShowNonModalPrompt(false);
            return true;
        case Readiness::later:
            return false;
        case Readiness::ready:
            break;
    }
    const QScopedValueRollback<bool> guard(running, true);
    const Ks::ClockPerfLog clock("CreateNewDocTask");

    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("ShowHomeTab", int(wanted_.showHomeTab));
    Ks::IString commandId = NewDocumentCmdDef::info()->key();
    if (!chooseKind(context, commandId))
        return true;

    prepareRecording(context);
    NewDocumentCommandEvent event(context);
    CommandEventSource::get()->fireNewDocumentCommandSelected(event);
    CommandDefinitionMgr::get()->executeCommand(commandId, context);
    if (Ks::AssemblyUtility::assemblyExperienceModeEnabled())
        NewDocumentHandler::getInstance()->showNonModalPromptIfNeeded();
    return true;
}

bool isWaiting(const Ks::Tasks* tasks) {
    return !tasks->tasks(CreateNewDocTask::interfaceId()).empty();
}

/// Creates a new design after the last one was closed, unless the home tab can be shown instead.
class CreateNewDocumentTaskHelper : public Ks::DocumentEventSite {
public:
    CreateNewDocumentTaskHelper() { Ks::DocumentEventSource::get()->subscribe(this); }

    void topLevelDocumentClosed(Ks::DocumentEvent&) override {
        // Checked later, since the user may be opening another design, changing the team or leaving.
        if (FirstLaunchUtils::isAttended())
            Ks::Application::get()->idleTasks()->add(followLastDesign, "FollowLastDesign");
    }

private:
    static void followLastDesign() {
        const bool mayBeWithout =
            Ks::GeneralOptionGroup::isZeroDocSupported() && HomeTabSelectionUtility::isHomeTabEnabled();
        // After a sign-out, the next sign-in decides what the window shows.
        if (!mayBeWithout && Ks::BaseAuth::isGlobalInstanceAuthenticated() &&
            !FirstLaunchUtils::isZeroDocLaunched() &&
            !OperationContext::isOperationActive(OperationContext::eApplicationExit) &&
            !OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
            NewDocumentCmd::executeCreateNewDocumentTask({});
    }
};

const CreateNewDocumentTaskHelper helper;

}  // namespace

void NewDocumentCmd::executeCreateNewDocumentTask(const NewDocumentTask& task) {
    if (task.skipIfNotZeroDoc && !(supportsDefaultDocument() && isZeroDocState()))
        return;
    auto* const application = Ks::Application::get();
    Ks::Tasks* const tasks = task.inMainQueue ? application->tasks() : application->urgentTasks();
    if (isWaiting(tasks) || CreateNewDocTask::running) {
        Ks::appLog(Ks::LogType::detail, "CreateNewDocTask not executed: it is in the queue already");
        return;
    }
    Ks::appLog(Ks::LogType::detail, L"CreateNewDocTask created, asset type: " + task.assetType);
    tasks->add(std::make_unique<CreateNewDocTask>(task));
}

bool NewDocumentCmd::isCreateNewDocTaskInQueue() {
    auto* const application = Ks::Application::get();
    return CreateNewDocTask::running || isWaiting(application->urgentTasks()) ||
           isWaiting(application->tasks());
}

namespace {

Ks::IString diagnostics() {
    const auto yes = [](bool value) { return value ? L"YES" : L"NO"; };
    Ks::Tasks* const tasks = Ks::Application::get()->urgentTasks();
    const wchar_t* const operation = OperationContext::isOperationActive(OperationContext::eApplicationExit)
                                         ? L"eApplicationExit"
                                     : OperationContext::isOperationActive(OperationContext::eUserLoggingOut)
                                         ? L"eUserLoggingOut"
                                         : L"...something else (not important)...";
    Ks::IString text = L"CreateNewDocTask diagnostics:\n" + Ks::IString(29, L'=') + L"\n*** Tasks:\n";
    text += Ks::ToIString(tasks->toString());
    text += Ks::IString(L"\n*** Exist CreateNewDocTask?: ") + yes(isWaiting(tasks));
    text += Ks::IString(L"\n*** Testing: ") + (Ks::Test::TestMgr::testing() ? L"ON" : L"OFF");
    text += Ks::IString(L"\n*** Authenticated: ") + yes(Ks::BaseAuth::isGlobalInstanceAuthenticated());
    text += Ks::IString(L"\n*** Zero document state: ") + yes(isZeroDocState());
    text += Ks::IString(L"\n*** Supports default doc: ") + yes(supportsDefaultDocument());
    return text + L"\n*** OperationContext: " + operation;
}

const Ks::TextCommandFunction diagnose{
    "KuCommands", "DiagCreateNewDocTask", "It prints CreateNewDocTask diagnostics information", "",
    [](const Ks::TextCommandParameters&) { return Ks::TextCommandResult(0, diagnostics()); }};

}  // namespace
}  // namespace Ku::Commands
