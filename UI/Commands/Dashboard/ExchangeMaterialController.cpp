#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/ExchangeMaterialManager.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"

namespace Ku::Commands {

/// Allows materials to be downloaded only while the user is signed in and online.
class ExchangeMaterialController : private Ks::PulsaroEventSite, private Ks::OnlineStatusEventSite {
public:
    static ExchangeMaterialController* get() {
        static ExchangeMaterialController controller;
        return &controller;
    }

private:
    ExchangeMaterialController() {
        Ks::PulsaroEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
    }

    void onAuthenticated(Ks::AuthenticationEvent&) override { allow(true); }
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override {
        if (event.messageType() == Ks::PulsaroEvent::signingOut)
            allow(false);
    }
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        allow(event.to() == Ks::OnlineState::eOnline);
    }

    static void allow(bool downloads) {
        auto* const manager = Ks::ExchangeMaterialManager::GetInstance();
        manager->EnableDownload(downloads);
        if (!downloads)
            manager->CancelDownloadMaterials();
    }
};

static const Ks::Initializer makeController([] { ExchangeMaterialController::get(); },
                                            "ExchangeMaterialControllerInitializer");

}  // namespace Ku::Commands
