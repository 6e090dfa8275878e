#include "Platform/Base/PythonAutorunScripts.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Runs the user's startup scripts as soon as the application is ready. An automated run leaves them out,
/// since its lines would act on the designs that they open.
class AutorunScripts : public ApplicationEventSite {
public:
    AutorunScripts() { ApplicationEventSource::get()->subscribe(this); }

private:
    void applicationReady(ApplicationEvent&) override {
        if (ScriptedAnswers::get()->automated())
            return;
        if (const Ks::Status mistakes = Ks::PythonAutorunScripts::get()->run(); mistakes.isError())
            MessageManager::get()->addMessage(
                Message::make(Ks::Strings::sanitizeName(mistakes.toString()), L"StartupScripts",
                              MessageBox::errorIcon, localizedString("StartupScripts", "Startup Scripts")));
    }
};

static AutorunScripts autorunScripts;

}  // namespace Ku::Commands
