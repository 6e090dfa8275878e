/*
 * Removes the links of a document, from a command in the user interface or from a text command.
 * Both ways run the definition named RemoveLinks, which creates a command for the document session
 * in its context. That command executes a request on the active asset, and the request hands the
 * names of the links to the link manager. The text command puts the session into the context
 * itself, after it has looked up the document.
 */
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentNames.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Request.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

class RemoveLinksRequest : public Ks::Request {
public:
    explicit RemoveLinksRequest(Ks::Asset* asset)
        : Request(asset, localizedString("RemoveLinks", "Remove Links")) {}

protected:
    void onExecute(Ks::Status&) override {
        Ks::LinkMgr* const links = asset()->document()->linkMgr();
        std::set<Ks::IString> names;
        // Copies the names first, so that the removal doesn't change the collection while it is
        // being walked.
        for (const auto& [name, link] : links->allLinkInfos())
            names.insert(name);
        links->removeWithComponents(names);
    }
};

class RemoveLinksCmd : public Command {
public:
    RemoveLinksCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(true);
    }

protected:
    void onExecute(Ks::Status& status) override {
        // Null if the context has no session, or an argument of another type. The command then
        // does nothing.
        const auto* const session = Ks::query<DocumentSession>(
            commandContext().argument(CommandContext::documentSessionArgumentName()));
        if (session && session->document())
            RemoveLinksRequest(session->document()->activeAsset()).execute(status, commandDefinition()->id());
    }
};

/// Removes all links of a design to other designs, and the components that show these. Unsaved changes of
/// these components are still saved with the design.
class RemoveLinksCmdDef : public CommandDefinition {
public:
    RemoveLinksCmdDef() : CommandDefinition(info()) { joinCommandGroup(CommandGroup::DocumentGroup); }
    // The static is created at the first call. It therefore exists when the constructor of
    // `removeLinks` asks for it while the program starts.
    static Info* info() {
        static Info info{L"RemoveLinks", localizedString("RemoveLinks", "Remove Links")};
        return &info;
    }

protected:
    // Without an active document or without links there is nothing to remove, so the command
    // doesn't apply.
    bool onIsApplicable(const CommandContext*) const override {
        const DocumentSession* const session = SessionMgr::get(-1, true)->activeDocumentSession();
        return session && session->document() && !session->document()->linkMgr()->allLinkInfos().empty();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<RemoveLinksCmd>(this, context);
    }
};

const RemoveLinksCmdDef removeLinks;

const Ks::TextCommandFunction removeLinksText{
    "Document", "RemoveLinks", "[<DocumentPath>] Remove all links from the given or active document", "",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        DocumentSession* session = SessionMgr::documentSession(activeDocument());
        if (parameters.parameters() > 0) {
            // Asked before bestDocument, which returns a single document even if several fit.
            // Links shouldn't be removed from one that the user didn't mean.
            const Ks::IString several = Ks::DocumentNames::whyAmbiguous(parameters[0]);
            if (!several.empty())
                return {1, several};
            const Ks::Document* const document = Ks::DocumentMgr::get()->bestDocument(parameters[0]);
            if (!document)
                return {1, L"There is no document associated with the given path"};
            session = SessionMgr::documentSession(document);
        }
        // Also reached if the document was found by its path but has no session.
        if (!session)
            return {1, L"There is no active document"};
        CommandContext context(CommandContext::programCode);
        // RemoveLinksCmd reads its document from this argument, so a path can name a document
        // other than the active one. The name in the next call must be the one given in `info`.
        context.addArgument(CommandContext::documentSessionArgumentName(), session);
        return Ks::TextCommandResult(CommandDefinitionMgr::get()->executeCommand(L"RemoveLinks", context));
    }};

}  // namespace
}  // namespace Ku::Commands
