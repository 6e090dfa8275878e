/*
 * Keeps one controller for the drop-down between uses and discards it when the session or the hub
 * changes.
 */
#pragma once

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "UI/Commands/CDE/CDEWebControllerBaseMgr.h"

namespace Ku {

/// The drop-down with the user's hubs and invitations, at the top of the data panel.
class CDETeamSwitcherMgr : public CDEWebControllerBaseMgr,
                           private Ks::CloudFileStoreEventSite,
                           private Ks::CloudBrowser::BrowserEventSite {
public:
    static CDETeamSwitcherMgr* get();

    void showOrHideDialog();
    void cacheDialog() override;

private:
    CDETeamSwitcherMgr();
    // A page loaded for the previous user or hub must not be shown again. The next
    // showOrHideDialog or cacheDialog creates a new controller.
    void userAuthenticated(Ks::CloudFileStoreEvent&) override { setController(nullptr); }
    void hubSwitched(Ks::CloudFileStoreEvent&) override { setController(nullptr); }
    void onSignOut(Ks::CloudFileStoreEvent&) override { setController(nullptr); }
    void onInvitationsUpdated(Ks::CloudBrowser::BrowserNotificationEvent&) override;
    // A new hub adds a row just as an invitation does.
    void onHubCreateFinished(Ks::CloudBrowser::BrowserNotificationEvent& event) override {
        onInvitationsUpdated(event);
    }
};

}  // namespace Ku
