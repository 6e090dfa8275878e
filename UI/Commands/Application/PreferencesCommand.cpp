#include "UI/Client/Support/UIApplication.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

struct PreferencesCmdDef : SimpleCommand {
    PreferencesCmdDef()
        : SimpleCommand({.id = "PreferencesCommand",
                         .name = localizedString("PreferencesCommand", "Preferences"),
                         .applies = [] { return ApplicationBar::get(-1); },
                         .run = [] { UIApplication::showPreferences(); }}) {}
};
KU_ADDIN_MEMBER(PreferencesCmdDef);

}  // namespace Ku::Commands
