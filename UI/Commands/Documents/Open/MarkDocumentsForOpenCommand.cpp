#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

class MarkDocumentsForOpenCmd : public Command {
public:
    MarkDocumentsForOpenCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }

protected:
    void onExecute(Ks::Status&) override {
        constexpr int opening = 5;
        const Ks::JSONNode ids(Ks::ToHString(commandContext().argumentAsString("datasets")));
        for (const Ks::JSONRef& id : ids.children())
            Ks::CloudBrowser::Browser::get()->setFileStatus(id.asHString(), opening);
    }
};

}  // namespace

/// Shows files of a project as being opened: the ids are a JSON list. For other code, never for people.
class MarkDocumentsForOpenCmdDef : public CommandDefinition {
public:
    MarkDocumentsForOpenCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::DebugGroup);
        scriptable(false);
    }
    static Info* info() {
        static Info info{L"MarkDocumentsForOpenCommand",
                         localizedString("MarkDocumentsForOpenCommand", "Mark documents for open"),
                         Resources::Save()};
        return &info;
    }

protected:
    bool onIsVisible(const CommandContext*) const override { return false; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<MarkDocumentsForOpenCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(MarkDocumentsForOpenCmdDef);

}  // namespace Ku::Commands
