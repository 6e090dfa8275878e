#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SharedWorkflows.h"

namespace Ku::Commands {

namespace {

class NewSingleDocumentCmd : public Command {
public:
    NewSingleDocumentCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }

protected:
    void onExecute(Ks::Status& status) override {
        const auto* const types = Ks::AssetTypeMgr::get();
        const Ks::AssetType* type =
            types->assetType(commandContext().argumentAsString(CommandContext::assetTypeArgumentName()));
        type = type ? type : types->assetType(0);
        if (!type)
            return;
        NewDocumentCommandEvent event(commandContext());
        CommandEventSource::get()->fireNewDocumentCommandPreCreate(event);
        const Ks::Document* const document =
            SharedWorkflows::createNewDocument(status, type->identifier(), {});
        CommandEventSource::get()->fireNewDocumentCommandPostCreate(event);
        if (DocumentSession* const session = SessionMgr::documentSession(document))
            session->activateDocument();
    }
};

}  // namespace

/// Takes the place of New where there is only one kind of document, and says which.
class NewSingleDocumentCmdDef : public CommandDefinition {
public:
    NewSingleDocumentCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"NewSingleDocumentCommand", name(), Resources::New()};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext*) const override {
        const bool allowed = Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled() ||
                             UIBaseOptionGroupDI::get()->displayDebugEnvironment();
        return allowed &&
               (Ks::AssetTypeMgr::get()->assetTypes() == 1 || Ks::TranscriptMgr::get()->replaying());
    }
    bool onIsVisible(const CommandContext* context) const override { return onIsApplicable(context); }
    void onUpdateInputControl(const CommandContext& context) override {
        const Ks::AssetType* const type =
            isApplicable(&context) ? Ks::AssetTypeMgr::get()->assetType(0) : nullptr;
        const auto* const document =
            type ? Ks::DocumentMgr::get()->documentType(type->defaultDocType()) : nullptr;
        if (!document)
            return changeAppearance(name());
        Ks::IString label = localizedString("NewDocumentFormat", "New %s");
        if (const auto place = label.find(L"%s"); place != Ks::IString::npos)
            label.replace(place, 2, document->name());
        changeAppearance(label, type->icon());
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<NewSingleDocumentCmd>(this, context);
    }

private:
    static Ks::IString name() { return localizedString("NewSingleDocumentCommand", "New Single Document"); }
};

KU_ADDIN_MEMBER(NewSingleDocumentCmdDef);

namespace {

class NewSingleDocumentText : public KuCommandsTextCommand {
public:
    NewSingleDocumentText()
        : KuCommandsTextCommand("NewSingleDocumentCmd",
                                "<asset_type> Create a document with specified asset type.",
                                NewSingleDocumentCmdDef::info(), "%s%s") {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        if (parameters.parameters() > 0 && !parameters.hasFlag("o"))
            context.addArgument(CommandContext::assetTypeArgumentName(), parameters[0]);
        return {};
    }
};
const NewSingleDocumentText newSingleDocument;

}  // namespace
}  // namespace Ku::Commands
