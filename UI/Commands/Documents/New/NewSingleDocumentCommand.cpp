/*
 * Creates a document of one asset type without asking the user for a kind. The text command puts
 * its parameters into the context, and createDocument reads the type from there or falls back to
 * the first one. It tells the listeners before and after the creation, records the identifier in
 * the transcript and activates the new session. The definition ties these functions together and
 * keeps the label in step with the type.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SharedWorkflows.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

void createDocument(const CommandContext& context, Ks::Status& status) {
    const auto* const types = Ks::AssetTypeMgr::get();
    const Ks::AssetType* type =
        types->assetType(context.argumentAsString(CommandContext::assetTypeArgumentName()));
    // A missing or unknown type leads to the first one. If there is none at all, the command ends
    // before any event is fired.
    type = type ? type : types->assetType(0);
    if (!type)
        return;
    NewDocumentCommandEvent event(context);
    CommandEventSource::get()->fireNewDocumentCommandPreCreate(event);
    const Ks::Document* const document = SharedWorkflows::createNewDocument(status, type->identifier(), {});
    // Also fired when no document was made, so that listeners who prepared something in the first
    // event get the second one.
    CommandEventSource::get()->fireNewDocumentCommandPostCreate(event);
    if (document) {
        // The given context is const, so the identifier is noted in a copy and read back from it
        // for the transcript.
        CommandContext noted = context;
        SessionTranscriptingHelper::noteNewDocument(noted, document);
        const auto* const uuid = SessionTranscriptingHelper::uuidArgumentName();
        CommandTranscript::addArgument(uuid, noted.argumentAsString(uuid));
    }
    if (DocumentSession* const session = SessionMgr::documentSession(document))
        session->activateDocument();
}

// With three asset types the command is hidden in normal use but offered during a replay. The
// replay only lifts the condition on the number of types, not the one on the options.
bool isOffered() {
    const bool allowed = Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled() ||
                         UIBaseOptionGroupDI::get()->displayDebugEnvironment();
    return allowed && (Ks::AssetTypeMgr::get()->assetTypes() == 1 || Ks::TranscriptMgr::get()->replaying());
}

// The first parameter is the asset type and the second the identifier. With the flag "o" neither
// is taken over.
void typeArgument(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    if (parameters.hasFlag("o"))
        return;
    if (parameters.parameters() > 0)
        context.addArgument(CommandContext::assetTypeArgumentName(), parameters[0]);
    if (parameters.parameters() > 1)
        context.addArgument(SessionTranscriptingHelper::uuidArgumentName(), parameters[1]);
}

Ks::IString plainName() {
    return localizedString("NewSingleDocumentCommand", "New Single Document");
}

}  // namespace

/// Replaces New if there is only one kind of document, and shows the name of that kind.
struct NewSingleDocumentCmdDef : SimpleCommand {
    NewSingleDocumentCmdDef()
        : SimpleCommand({.id = "NewSingleDocumentCommand",
                         .name = plainName(),
                         .icon = Resources::New(),
                         .textCommand = {"NewSingleDocumentCmd",
                                         "<asset_type> Create a document with specified asset type.",
                                         "KuCommands.NewSingleDocumentCmd [asset type] [id]", typeArgument},
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .visible = isOffered,
                         .applies = isOffered,
                         .run = createDocument}) {}

    // The label shows asset type 0, the same one that createDocument uses when it gets no type.
    // Whenever a document type is found, type is set too, so the icon needs no check of its own.
    void onUpdateInputControl(const CommandContext& context) override {
        const Ks::AssetType* const type =
            isApplicable(&context) ? Ks::AssetTypeMgr::get()->assetType(0) : nullptr;
        const auto* const document =
            type ? Ks::DocumentMgr::get()->documentType(type->defaultDocType()) : nullptr;
        if (!document)
            return changeAppearance(plainName());
        Ks::IString label = localizedString("NewDocumentFormat", "New %s");
        // For a document type called "Design", "New %s" becomes "New Design". A translation
        // without the placeholder is shown as it is.
        if (const auto place = label.find(L"%s"); place != Ks::IString::npos)
            label.replace(place, 2, document->name());
        changeAppearance(label, type->icon());
    }
};
KU_ADDIN_MEMBER(NewSingleDocumentCmdDef);

}  // namespace Ku::Commands
