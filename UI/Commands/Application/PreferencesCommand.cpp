#include "UI/Client/Dialogs/PreferencesDialog.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

static const AddInMember preferences("PreferencesCmdDef", [] {
    static Info info{L"PreferencesCommand", localizedString("PreferencesCommand", "Preferences")};
    return std::make_shared<FunctionCommandDefinition>(
        &info, [](const CommandContext&) { return ApplicationBar::get(-1) != nullptr; },
        [](const CommandContext&, Ks::Status&) { PreferencesDialog().doModal(); });
});

}  // namespace Ku::Commands
