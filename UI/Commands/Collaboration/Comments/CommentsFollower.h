#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku::Commands {

class ActivityFeedController;

/// Tells the comments service and the panel's page which designs are open. This begins when the program
/// starts, so that the user gets notices about other people's comments even if the panel was never shown.
class CommentsFollower : private Ks::DocumentEventSite,
                         private Ks::AssetEventSite,
                         private Ks::DRSEventSite,
                         private Ks::CloudFileStoreEventSite,
                         private SessionEventSite,
                         private Ks::OnlineStatusEventSite,
                         private Ks::PulsaroEventSite {
public:
    explicit CommentsFollower(ActivityFeedController& panel);
    /// Called when the program closes.
    void stop();

    static bool hasSession();
    static Ks::Document* shownDocument();
    static void updateOnline();
    /// Tells the page and the comments service which design is active now.
    void documentSwitched();
    void sendDocumentInfo(const Ks::HString& event);

private:
    void documentPreSave(Ks::DocumentEvent& event) override;
    void documentSaved(Ks::DocumentEvent& event) override;
    void documentPreClose(Ks::DocumentEvent& event) override;
    void assetRefAdded(Ks::AssetEvent& event) override;
    void readOnlyStateChanged(Ks::DRSEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent& event) override;
    void fileUploaded(Ks::CloudFileStoreEvent& event) override;
    void uploadCanceled(Ks::CloudFileStoreEvent& event) override;
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    void onSignOut(Ks::CloudFileStoreEvent&) override;
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override;

    ActivityFeedController& panel_;
    /// The active design, or while the home tab is shown, the last active one.
    Ks::PassiveRef<Ks::Document> currentDocument_;
    /// The former lineages of designs that the user has saved elsewhere because they were deleted, by the new
    /// paths.
    std::map<Ks::IString, Ks::HString> formerDesigns_;
};

}  // namespace Ku::Commands
