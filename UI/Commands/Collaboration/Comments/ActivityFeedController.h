#pragma once

#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/Render/Capture/SnapshotEvents.h"

namespace Ku::Commands {

/// The comments panel. It has a page only once the user has shown it, but follows the open designs from the
/// start, so that the comments of others raise their notices.
class ActivityFeedController : public IJavaScriptHandler,
                               public WebControlFactory,
                               private IWebBrowserObserver,
                               private Ks::DocumentEventSite,
                               private Ks::DRSEventSite,
                               private ApplicationEventSite,
                               private Ks::CloudFileStoreEventSite,
                               private SessionEventSite,
                               private CommandEventSite,
                               private SnapshotEventSite,
                               private Ks::PulsaroEventSite,
                               private Ks::CloudBrowser::AggregatorEventSite,
                               private Ks::OnlineStatusEventSite,
                               private Ks::OptionEventSite {
public:
    static ActivityFeedController* get();
    static const Ks::UniqueString* jsObjectIdentifier();
    /// Where downloaded pictures are kept. Empty when the folder can't be made.
    static std::filesystem::path commentImagesFolder();

    void load(bool force);
    /// Null without a page.
    JavaScriptObject* jsObject() const;
    /// From any thread. Without a page the event is dropped.
    void sendJavascriptEvent(const Ks::HString& name, const Ks::HString& payload);
    /// Shows the panel, unfolded.
    void expandIfCollapsed();

    /// Version 1 of the page has neither links to the design nor a way back to a comment's view.
    int commentVersion() const { return commentVersion_; }
    void setCommentVersion(int version) { commentVersion_ = version; }

    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page) override;

private:
    ActivityFeedController();
    ~ActivityFeedController() override;

    bool canCreateWebControl(Area*, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area*, QWidget* parent) override;
    void destroyWebControl(WebControl* control) override;
    void releaseWebControl();

    void sendDocumentInfo(const Ks::HString& event);
    void documentSwitched();
    void loadFinished(bool succeeded) override;
    bool linkClicked(const Ks::IString& url) override;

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
    void applicationClosing(ApplicationEvent& event) override;
    void commandResetToDefaultLayout(CommandManagerEvent&) override;
    void snapshotTaken(SnapshotEvent& event) override;
    void onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;

    bool loaded_ = false;
    int commentVersion_ = 2;
    Ks::PassiveRef<Ks::Document> currentDocument_;
};

/// Tells a page of the comments about a new theme, if that is what the event is about.
void followTheme(const Ks::OptionEvent& event, JavaScriptObject* page);

}  // namespace Ku::Commands
