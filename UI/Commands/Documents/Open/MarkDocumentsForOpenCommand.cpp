#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

static void markAsOpening(const CommandContext& context) {
    constexpr int opening = 5;
    const Ks::JSONNode ids(Ks::ToHString(context.argumentAsString("datasets")));
    for (const Ks::JSONRef& id : ids.children())
        Ks::CloudBrowser::Browser::get()->setFileStatus(id.asHString(), opening);
}

/// Shows files of a project as being opened. The argument "datasets" is a JSON array of their ids. The user
/// can't see this command, and nothing in this program runs it. Modules that are developed elsewhere can run
/// it by its id.
struct MarkDocumentsForOpenCmdDef : SimpleCommand {
    MarkDocumentsForOpenCmdDef()
        : SimpleCommand(
              {.id = "MarkDocumentsForOpenCommand",
               .name = localizedString("MarkDocumentsForOpenCommand", "Mark documents for open"),
               .icon = Resources::Save(),
               .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup, CommandGroup::DebugGroup},
               .readonly = false,
               .scriptable = false,
               .visible = [] { return false; },
               .run = markAsOpening}) {}
};
KU_ADDIN_MEMBER(MarkDocumentsForOpenCmdDef);

}  // namespace Ku::Commands
