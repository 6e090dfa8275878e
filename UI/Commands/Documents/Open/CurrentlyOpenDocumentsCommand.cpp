#include "UI/Commands/Documents/Open/CurrentlyOpenDocumentsCommand.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SessionArgument.h"
#include "UI/Commands/Support/SharedWorkflows.h"

namespace Ku::Commands {

namespace {

class CurrentlyOpenDocumentsCmd : public Command {
public:
    CurrentlyOpenDocumentsCmd(CurrentlyOpenDocumentsCmdDef* definition, const CommandContext& context)
        : Command(definition, context), definition_(definition) {}

protected:
    void onExecute(Ks::Status&) override {
        const CommandContext& context = commandContext();
        auto* const session =
            Ks::query<AssetSession>(context.argument(CommandContext::assetSessionArgumentName()));
        if (session) {
            SharedWorkflows::setCurrentAssetSessionForWorkspace(session);
            shown_ = session->asset()->document();
        }
        definition_->updateListControl(context);
        if (session && context.hasArgument("IsPushDerive")) {
            Ks::DocumentEvent event(session->asset()->document(), Ks::Event::after);
            Ks::DocumentEventSource::get()->fireDocumentFullyOpened(event);
        }
        showDeriveStatus(session);
    }
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) override {
        report.resetDocIDs();
        if (shown_)
            report.docIDs.push_back(Ks::ToHString(shown_->lineageId()));
    }

private:
    /// Shows the errors and warnings of a derivation as an alert on the new design.
    void showDeriveStatus(AssetSession* session) {
        const auto* const name = Ks::UniqueString::find("DeriveStatus", true);
        if (!session || !commandContext().hasArgument(name))
            return;
        const std::unique_ptr<Ks::Status> status(
            static_cast<Ks::Status*>(commandContext().voidPointerArgument(name)));
        commandContext().removeArgument(name);
        AlertMessage::enabled(session, true);
        AlertMessage::clearAllAlerts(session);
        if (status)
            AlertMessage::pushAlert(session, *status);
    }

    CurrentlyOpenDocumentsCmdDef* const definition_;
    Ks::PassiveRef<Ks::Document> shown_;
};

}  // namespace

CurrentlyOpenDocumentsCmdDef::CurrentlyOpenDocumentsCmdDef() : CompanionedCommandDefinition(info()) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
    SessionEventSource::get()->subscribe(this);
    Ks::DocumentEventSource::get()->subscribe(this);
}

Info* CurrentlyOpenDocumentsCmdDef::info() {
    static Info info{L"CurrentlyOpenDocumentsCommand",
                     localizedString("CurrentlyOpenDocumentsCommand", "My Active Docs"), Resources::Open()};
    return &info;
}

std::unique_ptr<CommandBase> CurrentlyOpenDocumentsCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<CurrentlyOpenDocumentsCmd>(this, context);
}

void CurrentlyOpenDocumentsCmdDef::changed(const Ks::Document* document) {
    if (document && !document->isNoUI())
        clearListControl();
}

void CurrentlyOpenDocumentsCmdDef::sessionPostActivateForAsset(SessionEvent& event) {
    changed(event.assetSession()->asset()->document());
}

KU_ADDIN_MEMBER(CurrentlyOpenDocumentsCmdDef);

static const KuCommandsTextCommand currentlyOpenDocuments{
    "CurrentlyOpenDocumentsCmd", "<AssetSession> Switch to another open design.",
    CurrentlyOpenDocumentsCmdDef::info(), "%s", sessionArgument};

}  // namespace Ku::Commands
