#include "Platform/Base/PythonAutorunScripts.h"
#include "UI/Client/Framework/ApplicationEvents.h"

namespace Ku::Commands {

/// Starts the user's own scripts as soon as there is something that they can work with.
class AutorunScripts : public ApplicationEventSite {
public:
    AutorunScripts() { ApplicationEventSource::get()->subscribe(this); }

private:
    void applicationReady(ApplicationEvent&) override { Ks::PythonAutorunScripts::get()->run(); }
};

static AutorunScripts autorunScripts;

}  // namespace Ku::Commands
