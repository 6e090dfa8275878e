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
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Documents/New/DocumentTypeReplay.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/New/NewDocumentHandler.h"
#include "UI/Commands/FirstLaunch/FirstLaunch.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include <QtCore/QScopedValueRollback>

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

/// Creates a design as soon as the program is ready. Lets the user choose its kind first, unless the default
/// kind is wanted.
class CreateNewDocTask : public Ks::Task {
    KS_INTERFACE("CreateNewDocTask", CreateNewDocTask, Ks::Task)
public:
    CreateNewDocTask(bool skipIfNotZeroDoc, Ks::IString assetType, bool defaultWithoutPrompt,
                     bool showHomeTab)
        : skipIfNotZeroDoc_(skipIfNotZeroDoc),
          assetType_(std::move(assetType)),
          defaultWithoutPrompt_(defaultWithoutPrompt),
          showHomeTab_(showHomeTab) {}

    static bool running;

protected:
    bool onExecute() override;

private:
    enum class Readiness { ready, later, never };
    Readiness readiness() const;
    bool chooseKind(CommandContext& context, Ks::IString& commandId) const;

    const bool skipIfNotZeroDoc_;
    const Ks::IString assetType_;
    const bool defaultWithoutPrompt_;
    const bool showHomeTab_;
};

bool CreateNewDocTask::running = false;

CreateNewDocTask::Readiness CreateNewDocTask::readiness() const {
    const bool isExiting = OperationContext::isOperationActive(OperationContext::eApplicationExit);
    if (isExiting || (skipIfNotZeroDoc_ && !isZeroDocState())) {
        Ks::appLog(Ks::LogType::detail, isExiting ? "CreateNewDocTask terminated: eApplicationExit"
                                                  : "CreateNewDocTask terminated: no zero doc state");
        return Readiness::never;
    }
    const bool signedIn = Ks::BaseAuth::isGlobalInstanceAuthenticated() || Ks::Test::TestMgr::testing();
    if (!signedIn || OperationContext::isOperationActive(OperationContext::eUserLoggingOut) ||
        OperationContext::isOperationActive(OperationContext::eReopeningDocument))
        return Readiness::later;
    return Readiness::ready;
}

/// Returns false when the user has cancelled.
bool CreateNewDocTask::chooseKind(CommandContext& context, Ks::IString& commandId) const {
    const bool offersKinds = Ks::AssemblyUtility::assemblyExperienceModeEnabled() &&
                             !(Ks::Test::TestMgr::testing() && skipIfNotZeroDoc_);
    const bool isDesign = assetType_.empty() || assetType_ == Ks::ToIString(Ks::veltraAssetType);
    if (!assetType_.empty())
        context.addArgument(CommandContext::assetTypeArgumentName(), assetType_);
    if (offersKinds && isDesign && !defaultWithoutPrompt_)
        return NewDocumentHandler::getInstance()->setDocumentCreationArguments(context, commandId);
    if (offersKinds && assetType_.empty())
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
            return true;
        case Readiness::later:
            return false;
        case Readiness::ready:
            break;
    }
    const QScopedValueRollback<bool> guard(running, true);
    const Ks::ClockPerfLog clock("CreateNewDocTask");

    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("ShowHomeTab", int(showHomeTab_));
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

    void documentClosed(Ks::DocumentEvent&) override {
        // Checked later, since the user may be opening another design, changing the team or leaving.
        if (FirstLaunchUtils::isAttended())
            Ks::Application::get()->idleTasks()->add(followLastDesign, "FollowLastDesign");
    }

private:
    static void followLastDesign() {
        const bool mayBeWithout =
            Ks::GeneralOptionGroup::isZeroDocSupported() && HomeTabSelectionUtility::isHomeTabEnabled();
        if (!mayBeWithout && !FirstLaunchUtils::isZeroDocLaunched() &&
            !OperationContext::isOperationActive(OperationContext::eApplicationExit) &&
            !OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
            NewDocumentCmd::executeCreateNewDocumentTask(/*skipIfNotZeroDoc=*/true, {}, /*inMainQueue=*/true,
                                                         /*defaultWithoutPrompt=*/false,
                                                         /*showHomeTab=*/false);
    }
};

const CreateNewDocumentTaskHelper helper;

}  // namespace

void NewDocumentCmd::executeCreateNewDocumentTask(bool skipIfNotZeroDoc, const Ks::IString& assetType,
                                                  bool inMainQueue, bool defaultWithoutPrompt,
                                                  bool showHomeTab) {
    if (skipIfNotZeroDoc && !(supportsDefaultDocument() && isZeroDocState()))
        return;
    auto* const application = Ks::Application::get();
    Ks::Tasks* const tasks = inMainQueue ? application->tasks() : application->urgentTasks();
    if (isWaiting(tasks) || CreateNewDocTask::running) {
        Ks::appLog(Ks::LogType::detail, "CreateNewDocTask not executed: it is in the queue already");
        return;
    }
    Ks::appLog(Ks::LogType::detail, L"CreateNewDocTask created, asset type: " + assetType);
    tasks->add(
        std::make_unique<CreateNewDocTask>(skipIfNotZeroDoc, assetType, defaultWithoutPrompt, showHomeTab));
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
