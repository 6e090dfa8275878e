/*
 * Runs New in up to two passes that share nothing but the arguments in a `CommandContext`. A pass
 * with "delayExecution" creates nothing: `onExecute` reports the source to analytics and
 * `makeLater` queues a task, which later executes the command again with arguments of its own. The
 * pass without it picks the asset type, creates the document, applies the arguments to it and only
 * then activates it. Add-ins hear of the selection first, then of the time before and after the
 * creation. `documentId_`, set on success, tells the analytics report afterwards that there is a
 * new design.
 */
#include "UI/Commands/Documents/New/NewDocumentCommand.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Commands/Documents/New/DocumentTypeReplay.h"
#include "UI/Commands/Documents/New/WelcomeTutorials.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

namespace {

const Ks::UniqueString* displayName() {
    static const auto* const name = Ks::UniqueString::find("DisplayName", true);
    return name;
}

/// Returns the subtype of a new design: 0 for a standard part, 1 for sheet metal. If the options have no part
/// type, it is 64 for a design with parts and assemblies, or else 32; see `DesignExperience::getSubType`.
int subTypeOf(Ks::EDocumentStructureType structure, const Ks::JSONRef& options) {
    // A part type wins over the structure: a hybrid design with "Standard" gets 0, not 64. A part
    // without a part type gets 32, and so does an assembly.
    const Ks::HString partType = options["part"]["type"].asHString();
    if (partType == "Standard")
        return 0;
    if (partType == "SheetMetal")
        return 1;
    return structure == Ks::EDocumentStructureType::hybrid ? 64 : 32;
}

/// Creates a design, and tells add-ins before and after.
Ks::Document* createDocument(const CommandContext& context, const Ks::HString& assetType,
                             Ks::Status& status) {
    // One event object serves both calls. It is built from the context, so whatever add-ins should
    // find there, such as the asset type, must be added before this method is called.
    NewDocumentCommandEvent event(context);
    CommandEventSource::get()->fireNewDocumentCommandPreCreate(event);
    Ks::Document* document = nullptr;
    if (Ks::AssetType* const type = Ks::AssetTypeMgr::get()->assetType(assetType))
        document = Ks::DocumentMgr::get()->create(type, status);
    else
        status.addError(localizedString("UnknownDesignKind", "There is no kind of design with the name ") +
                        Ks::ToIString(assetType));
    // Also sent when the creation has failed or the type is unknown, so that an add-in that began
    // something in the first call can end it here.
    CommandEventSource::get()->fireNewDocumentCommandPostCreate(event);
    return document;
}

void tellSelected(const CommandContext& context) {
    NewDocumentCommandEvent event(context);
    CommandEventSource::get()->fireNewDocumentCommandSelected(event);
}

}  // namespace

NewDocumentCmdDef::NewDocumentCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    joinCommandGroup(CommandGroup::DebugGroup);
    readonly(true);
}

Info* NewDocumentCmdDef::info() {
    // Built at the first call, which can come during static initialisation, because
    // `newDocumentText` below passes it to its base class. As a local static it doesn't depend on
    // the order in which files are initialised.
    static Info info{L"NewDocumentCommand",
                     localizedString("NewDocumentCommand", "New Design"),
                     Resources::New(),
                     {},
                     "Ctrl+N"};
    return &info;
}

const Ks::UniqueString* NewDocumentCmdDef::documentStructureType() {
    static const auto* const name = Ks::UniqueString::find("documentStructureType", true);
    return name;
}

const Ks::UniqueString* NewDocumentCmdDef::designExperienceDocumentType() {
    static const auto* const name = Ks::UniqueString::find("designExperienceDocumentType", true);
    return name;
}

const Ks::UniqueString* NewDocumentCmdDef::newDocCreationOptions() {
    static const auto* const name = Ks::UniqueString::find("newDocCreationOptions", true);
    return name;
}

/// If there is only one kind of document, NewSingleDocumentCommand is used instead.
bool NewDocumentCmdDef::onIsApplicable(const CommandContext*) const {
    return Ks::AssetTypeMgr::get()->assetTypes() > 1;
}

std::unique_ptr<CommandBase> NewDocumentCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<NewDocumentCmd>(this, context);
}

void NewDocumentCmdDef::onClicked() {
    CommandContext context = CommandContext::activeContext(CommandContext::click);
    if (!isAvailable(context))
        return;
    // With a choice of kinds, nothing is known yet that add-ins could be told, so the task tells
    // them once the user has chosen. Otherwise the type is fixed here and they must be told here,
    // because `chooseAssetType` stays silent when it finds an asset type without a structure.
    if (Ks::AssemblyUtility::assemblyExperienceModeEnabled()) {
        context.addArgument("delayExecution", 1);
        context.addArgument("fromFileMenu_Hotkey", 1);
    } else {
        context.addArgument(CommandContext::assetTypeArgumentName(), Ks::ToIString(Ks::veltraAssetType));
        tellSelected(context);
    }
    executeCommand(context);
}

bool NewDocumentCmd::isSet(const char* argument) const {
    int value = 0;
    // An argument with the value 0 counts as not set. This matters for "ShowHomeTab", which the
    // task adds in either case, as 0 or 1, so that a test for its presence would be wrong.
    return commandContext().argument(Ks::UniqueString::find(argument), CommandContext::intType, value) &&
           value != 0;
}

void NewDocumentCmd::onExecute(Ks::Status& status) {
    CommandContext& context = commandContext();
    // `NewDocumentHandler::applyToNewDesign` adds this argument when it has converted the open
    // design instead of creating another. This check must stay first, or the user would get a
    // second design.
    if (context.hasArgument(CommandContext::trackAnalyticsOnlyName())) {
        // The design already exists. The command only runs so that `CommandMgr` reports it to analytics.
        context.executionBehavior(CommandTranscript::unrecorded);
        return;
    }
    const bool offersKinds = Ks::AssemblyUtility::assemblyExperienceModeEnabled();
    // The keyboard shortcut does the same as the menu entry: the user chooses the kind.
    if (context.commandAccessPoint() == CommandContext::shortcut && offersKinds) {
        // These are the arguments that `onClicked` adds, and they must be there before
        // `trackSource` and the test of "delayExecution" read them. The task executes the command
        // as `programCode`, not as a shortcut, so the second pass isn't delayed again.
        for (const char* argument : {"delayExecution", "fromFileMenu_Hotkey"})
            context.addArgument(Ks::UniqueString::find(argument), 1);
    }
    // Must come before the return for delayed execution: `makeLater` doesn't hand the "from..."
    // arguments on to the task, so the source is only known in this pass.
    if (offersKinds)
        trackSource();
    if (isSet("delayExecution"))
        return makeLater();
    // In tests and replays, the structure only counts if it was chosen in the list of kinds, which also adds
    // the argument "designExperienceDocumentType". Without this choice, the new design has no kind.
    const bool byScript = Ks::Test::TestMgr::testContext() || Ks::TranscriptMgr::get()->replaying();
    // Removed from the context itself, because `chooseAssetType`, `setUpExperience` and the
    // analytics report each look for it there.
    if (byScript && offersKinds && !isSet("designExperienceDocumentType"))
        context.removeArgument(NewDocumentCmdDef::documentStructureType());

    // Null if the creation has failed. The method still goes on, so that a caller in API mode gets
    // the null result together with the status that explains it.
    Ks::Document* const document = create(status);
    const bool showHomeTab = isSet("ShowHomeTab");
    if (document)
        show(document, showHomeTab);
    if (context.runAPIMode()) {
        commandDefinition()->cacheCommandResult(document);
        commandDefinition()->cacheCommandStatus(status);
    }
    // The tutorials belong to a design that is in front, so they are left out when the home tab is
    // going to cover it.
    if (!showHomeTab)
        return queueWelcomeTutorials();
    Ks::appLog(Ks::LogType::detail, "[NewDocumentCmd] Redirecting to Home Tab.");
    HomeTabSelectionUtility::showHomeTab(false);
}

void NewDocumentCmd::makeLater() {
    const bool fromPlusButton = isSet("fromPlusButton");
    const bool fromMenu = isSet("fromFileMenu_Hotkey");
    const auto* const transcripts = Ks::TranscriptMgr::get();
    // The pending record made here is what `prepareRecording` looks for when the task runs: if it
    // still exists then, no dialog was shown, and the command that creates the design is recorded
    // instead. In a replay nothing is deferred.
    if (transcripts->recording() && !transcripts->replaying()) {
        // The line of this command is recorded later, after those of the dialog that it opens.
        commandContext().executionBehavior(CommandTranscript::unrecorded);
        DeferredNewDocCmdRecording::setDeferredRecording(fromPlusButton, fromMenu);
    }
    // Decides both the queue and the sign-in. A click on the plus button goes to the main queue
    // and may ask for a sign-in first. A script that only sets "delayExecution" goes to the urgent
    // queue at once, and the task itself then waits until somebody is signed in.
    const bool byHand = Ks::AssemblyUtility::assemblyExperienceModeEnabled() && (fromPlusButton || fromMenu);
    // `skipIfNotZeroDoc` is false because the user has asked for a further design, so those
    // already open must not prevent it. The default, true, is for designs that the program creates
    // by itself.
    const NewDocumentTask task{
        .skipIfNotZeroDoc = false,
        .assetType = commandContext().argumentAsString(CommandContext::assetTypeArgumentName()),
        .inMainQueue = byHand};
    const auto isSignedIn = [] {
        return Ks::BaseAuth::isGlobalInstanceAuthenticated() || Ks::Test::TestMgr::testing();
    };
    if (!byHand || isSignedIn())
        return executeCreateNewDocumentTask(task);
    // If the user closes the sign-in page, no design is created. Without the home tab, the session begins
    // with a new design, so that no second one is needed.
    const auto signInFirst = [task, isSignedIn] {
        CommandDefinitionMgr::get()->findCommandDefinitionById(L"ShareCommand")->onClicked();
        // Looks at both queues and at a running task. `executeCreateNewDocumentTask` alone would
        // only check the main queue here, and would miss a first design of the session that waits
        // in the urgent one.
        if (isSignedIn() && !isCreateNewDocTaskInQueue())
            executeCreateNewDocumentTask(task);
    };
    // The function runs from the queue, when this command may no longer exist. It therefore holds
    // copies of `task` and `isSignedIn`, and must not capture `this`.
    Ks::Application::get()->tasks()->add(signInFirst, "SignInForNewDesign");
}

/// Returns the asset type in the arguments, or else the user's default.
Ks::HString NewDocumentCmd::chooseAssetType() {
    CommandContext& context = commandContext();
    Ks::HString type = Ks::ToHString(context.argumentAsString(CommandContext::assetTypeArgumentName()));
    // Kept because `type` is overwritten below, while the decision to tell add-ins depends on
    // whether it was given. A given type without a structure tells nobody, since the caller has
    // done so: `onClicked` and the task both do it before they execute the command.
    const bool isDefault = type.empty();
    // In tests and recordings the name is still empty when it is looked up, so these too end with
    // the standard kind, whatever the user prefers.
    if (isDefault) {
        // Tests and recordings must not depend on the user's preferences.
        if (!Ks::Test::TestMgr::testing() && !Ks::TranscriptMgr::get()->recording())
            type = Ks::GeneralOptionGroup::get()->getAssetTypeForSelectedDefaultDocument()->name();
        // The standard kind is also used if the preference names one whose module isn't installed.
        if (!Ks::AssetTypeMgr::get()->assetType(type))
            type = Ks::veltraAssetType;
        // Written back so that add-ins see the type that is really created, both in the selection
        // event and in those around the creation.
        context.addArgument(CommandContext::assetTypeArgumentName(), Ks::ToIString(type));
    }
    // If the user has chosen from the list of kinds, add-ins were told before this command.
    if (isDefault || (context.hasArgument(NewDocumentCmdDef::documentStructureType()) &&
                      !context.hasArgument(NewDocumentCmdDef::designExperienceDocumentType())))
        tellSelected(context);
    return type;
}

Ks::Document* NewDocumentCmd::create(Ks::Status& status) {
    // Comes first because it completes the context, from which `createDocument` builds its event.
    const Ks::HString type = chooseAssetType();
    if (!SessionMgr::primarySessionMgrActive())
        SessionMgr::activate(0);
    const Ks::ClockPerfLog clock("NewDocumentCmd-createNewDocument");
    // Held until this method returns, thus during the creation and `noteNewDocument`, but released
    // before `show` activates the document.
    const SessionMgr::BlockSwitch block;
    Ks::Document* const document = createDocument(commandContext(), type, status);
    if (document) {
        // Stays empty when the creation fails, which is how `onPrepareAnalyticsReport` tells the
        // two outcomes apart.
        documentId_ = Ks::ToIString(to_string(document->identifier()));
        SessionTranscriptingHelper::noteNewDocument(commandContext(), document);
    }
    return document;
}

void NewDocumentCmd::setUpExperience(Ks::Document* document) const {
    int number = 0;
    const CommandContext& context = commandContext();
    // Without a structure the document gets no design experience at all, and a part type in the
    // options has no effect.
    if (!context.argument(NewDocumentCmdDef::documentStructureType(), CommandContext::intType, number))
        return;
    const auto structure = Ks::EDocumentStructureType(number);
    const auto experience = Ks::DesignExperience::create(document);
    experience->setDocumentStructureType(structure);
    const Ks::IString options = context.argumentAsString(NewDocumentCmdDef::newDocCreationOptions());
    // For example, structure 0 with {"part": {"type": "SheetMetal"}} gives a part with subtype 1,
    // and structure 1 without a part type gives an assembly with subtype 32.
    experience->setSubType(subTypeOf(structure, Ks::JSONNode(Ks::ToHString(options))));
}

void NewDocumentCmd::show(Ks::Document* document, bool showHomeTab) {
    // The structure, the subtype and the name are all set before the activation below, so the
    // design is complete when its session comes to the front.
    setUpExperience(document);
    auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(document->activeAsset());
    if (int subType = 0; settings && commandContext().argument(Ks::UniqueString::find("designSubType", true),
                                                               CommandContext::intType, subType)) {
        settings->DesignSubType(subType);
        // The subtype is part of the initial state of the design, so setting it must not leave a
        // change behind as if the user had edited something.
        document->clearChange();
    }
    const Ks::IString name = commandContext().argumentAsString(displayName());
    if (!name.empty())
        document->setDocumentNameSilently(name);

    const Ks::ClockPerfLog clock("NewDocumentCmd-activateDocument");
    // A document without a session is kept but not activated, and no error is reported.
    if (DocumentSession* const session = SessionMgr::documentSession(document))
        session->activateDocument();
    ApplicationBar* const bar = ApplicationBar::get(-1);
    // The bar is left as it is when the home tab is shown next, and there may be no bar at all.
    if (bar && !showHomeTab)
        bar->setStyle(0);
}

void NewDocumentCmd::trackSource() const {
    static constexpr std::pair<const char*, const wchar_t*> sources[] = {
        {"fromHomeTabNew", L"HomeTab New"},
        {"fromHomeTabDesignTile", L"HomeTab CreateDesignTile"},
        {"fromPlusButton", L"Plus Button"},
        {"fromFileMenu_Hotkey", L"FileMenu/Hotkey"},
    };
    // The order of the table is the priority, and the first match ends the search, so a run sends
    // one event at most. If both "fromPlusButton" and "fromFileMenu_Hotkey" are set, the source is
    // "Plus Button". If none is set, nothing is sent.
    for (const auto& [argument, source] : sources) {
        if (!isSet(argument))
            continue;
        Ks::Analytics::Report report(L"NewDocumentSource");
        report.addAttribute(L"Source", source);
        return Ks::Analytics::trackEvent(report);
    }
}

void NewDocumentCmd::onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) {
    // Drops the identifiers that the report already has, so that it names the new design or none.
    report.resetDocIDs();
    if (!documentId_.empty())
        report.docIDs.push_back(Ks::ToHString(documentId_));
    // A run for analytics only has no `documentId_`, but it stands for a design that was converted
    // to the chosen kind, and counts as a creation too.
    if (!documentId_.empty() || commandContext().hasArgument(CommandContext::trackAnalyticsOnlyName()))
        report.addAttribute(L"documentCreated", L"true");
    // Starts at -1 because 0 is a valid structure, the part, and must differ from a missing
    // argument.
    int structure = -1;
    commandContext().argument(NewDocumentCmdDef::documentStructureType(), CommandContext::intType, structure);
    if (!isSet("fromDropDownOption") || structure < 0)
        return;
    // Parts and assemblies are reported under names of their own. A hybrid design, 2, keeps the
    // name of this command, but also gets the option below.
    if (structure == int(Ks::EDocumentStructureType::part))
        report.name = L"NewPartDocumentCommand";
    else if (structure == int(Ks::EDocumentStructureType::assembly))
        report.name = L"NewAssemblyDocumentCommand";
    report.setOption(0, L"DropDownoption", L"Invoked From");
}

Ks::Document* NewDocumentCmd::NewFile(const Ks::IString& path, const Ks::IString& name, Ks::Status& status,
                                      const Ks::HString& assetType) {
    // The command itself isn't executed here, so this method must add the asset type and tell
    // add-ins on its own. Tutorials, the design experience and the analytics of this command don't
    // apply.
    CommandContext context = CommandContext::activeContext(CommandContext::newFile);
    context.addArgument(CommandContext::assetTypeArgumentName(), Ks::ToIString(assetType));
    tellSelected(context);
    Ks::Document* const document = createDocument(context, assetType, status);
    if (!document)
        return nullptr;
    document->path(path);
    if (!name.empty())
        document->setDocumentNameSilently(name);
    DocumentSession* const session = SessionMgr::documentSession(document);
    return session && session->activateDocument() ? document : nullptr;
}

KU_ADDIN_MEMBER(NewDocumentCmdDef);

namespace {

class NewDocumentText : public KuCommandsTextCommand {
public:
    NewDocumentText()
        : KuCommandsTextCommand("NewDocumentCmd", "<asset_type> Create a document with specified asset type.",
                                NewDocumentCmdDef::info(),
                                "KuCommands.NewDocumentCmd [asset type] [id] [subtype]") {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        // With this flag the parameters are ignored, and the command chooses the asset type as if
        // none had been given.
        if (parameters.hasFlag("o"))
            return {};
        // The parameters count by position, so a subtype needs the asset type and the identifier
        // before it. With three parameters, of which the last is 1, `show` finds "designSubType"
        // with the value 1.
        if (parameters.parameters() > 0)
            context.addArgument(CommandContext::assetTypeArgumentName(), parameters[0]);
        if (parameters.parameters() > 1)
            context.addArgument(SessionTranscriptingHelper::uuidArgumentName(), parameters[1]);
        if (parameters.parameters() > 2)
            context.addArgument("designSubType", parameters.parameterAsInt(2));
        return {};
    }
};

const NewDocumentText newDocumentText;
// Must be defined after `newDocumentText`, which it refers to, since objects in one file are
// initialised in the order of their definitions. In the format "|ss" both strings are optional.
// The subtype can't be given this way.
const Ks::PythonTextCommandInfo newDocumentCall(newDocumentText,
                                                {.arguments = "|ss", .keywords = {"assettype", "id"}});

}  // namespace
}  // namespace Ku::Commands
