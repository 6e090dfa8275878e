#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku::Commands {

class ActivityFeedController;

/// Keeps the comments service and the panel's page on the designs that are open, from the start of the
/// program on, so that the comments of others raise their notices without the panel.
class CommentsFollower : private Ks::DocumentEventSite,
                         private Ks::DRSEventSite,
                         private Ks::CloudFileStoreEventSite,
                         private SessionEventSite,
                         private Ks::OnlineStatusEventSite,
                         private Ks::PulsaroEventSite {
public:
    explicit CommentsFollower(ActivityFeedController& panel);
    /// The program is closing.
    void stop();

    static bool hasSession();
    static Ks::Document* shownDocument();
    static void updateOnline();
    /// Tells the page which design it shows the comments of.
    void documentSwitched();
    void sendDocumentInfo(const Ks::HString& event);

private:
    void documentPreSave(Ks::DocumentEvent& event) override;
    void documentSaved(Ks::DocumentEvent& event) override;
    void documentPreClose(Ks::DocumentEvent& event) override;
    void readOnlyStateChanged(Ks::DRSEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent& event) override;
    void fileUploaded(Ks::CloudFileStoreEvent& event) override;
    void uploadCanceled(Ks::CloudFileStoreEvent& event) override;
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    void onSignOut(Ks::CloudFileStoreEvent&) override;
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override;

    ActivityFeedController& panel_;
    /// While the home tab is shown, this stays the design that the user comes back to.
    Ks::PassiveRef<Ks::Document> currentDocument_;
};

}  // namespace Ku::Commands
