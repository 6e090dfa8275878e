#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"

namespace Ku::Commands {

/// The window's pages list what belongs to the signed-in user and the current hub, so they are filled anew
/// when either changes.
class SessionPages : public Ks::CloudFileStoreEventSite {
public:
    SessionPages() { Ks::CloudFileStoreEventSource::get()->subscribe(this); }

private:
    void sessionReady(Ks::CloudFileStoreEvent&) override { refresh(); }
    void hubSwitched(Ks::CloudFileStoreEvent&) override { refresh(); }
    void onSignOut(Ks::CloudFileStoreEvent&) override { refresh(); }

    static void refresh() {
        CDEWebController* const page = SingleBrowserHomeTabController::get()->homeTab();
        // One that is just being loaded asks for everything by itself.
        if (page->webBrowser() && page->webBrowser()->loaded())
            page->updateData("{}");
    }
};

static SessionPages sessionPages;

}  // namespace Ku::Commands
