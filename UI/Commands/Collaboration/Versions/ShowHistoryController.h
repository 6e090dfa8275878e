#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Layout/PanelEvents.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/Collaboration/Versions/HistoryPage.h"
#include "UI/Commands/Collaboration/Versions/MilestoneUIEvents.h"

class QPushButton;

namespace Ku {

/// Shows the history in a panel beside the design. The panel stays open while the user works, saves and opens
/// the latest version in the design's place, until he opens or chooses an entry, or closes the panel. In the
/// names here, a commit is an entry of the history.
class ShowHistoryController : public HistoryPage,
                              private WebControlFactory,
                              private Ks::DocumentEventSite,
                              private Ks::AssetEventSite,
                              private Ks::DRSEventSite,
                              private ApplicationEventSite,
                              private Ks::NimboEventSite,
                              private PanelEventSite,
                              private SessionEventSite,
                              private Ks::CloudFileStoreEventSite,
                              private CommandEventSite,
                              private MilestoneDataUIEventSite {
public:
    static constexpr const char* appTypeHistory = "History";
    static constexpr const char* appTypeChooseCommit = "ChooseCommit";

    /// Describes whose history is shown, and for what purpose.
    struct Request {
        Ks::HString appType = appTypeHistory;
        /// The tab that the panel belongs to.
        Ks::PassiveRef<AssetSession> session;
        /// The way to the selected component; empty if the history of the tab's own design is shown.
        Ks::ObjectPath component;
        /// The design of that tab, or the one that the component shows.
        Ks::PassiveRef<Ks::Document> selectedDocument;
        bool isInternalComponent = false;
        /// Whether the selected component belongs to a design that is itself inserted in another one.
        bool isGrandXrefDocument = false;
        bool isParentDocumentReadOnly = false;
        /// Makes the parent design use this version. Only set for "ChooseCommit".
        std::function<void(const Ks::HString& versionUrn)> use;
    };

    static ShowHistoryController* get();
    void showHistory(Request request);
    void hideHistory();
    /// Sets the request without showing the panel. For the built-in tests, which load the page in a browser
    /// of their own.
    void setRequest(Request request);

    WebBrowser* webBrowser() const override;
    bool isWebControlVisible() const;

private:
    /// What `doCommandCommit` does with the selected entry.
    enum EActionType { openEntry = 0, chooseEntry = 1 };

    ShowHistoryController();

    // ---- panel
    /// Shows or hides the panel in the layout of its design.
    void setWebBrowserVisible(bool visible) override;
    bool loadPage();
    /// Updates the button below the page: its text, and whether it is enabled and visible.
    void setCommitButtonLabel();
    void destroyControl();
    bool canCreateWebControl(Area*, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area*, QWidget* parent) override;

    // ---- page
    Ks::HString shownLineage() const override;
    Ks::HString selectedDesignUrn() const;
    /// Whether the design shows a save that waits for its upload. This save has no entry yet, so no entry
    /// is in use.
    bool showsWaitingSave() const;
    void onGetInputData(const Ks::JSONNode& json) override;
    void customizeAnalyticsReport(Ks::Analytics::Report& report) override;
    std::optional<Ks::HString> openCommitForHistory(const Ks::JSONNode& arguments);
    std::optional<Ks::JSONNode> chooseCommit(const Ks::JSONNode& arguments);
    /// Selects an entry without using it. Returns the answer for the page.
    Ks::JSONNode setSelectedCommit(const Ks::JSONNode& arguments);
    /// Only stores data for the usage report.
    void obtainExtraInfoFromSetSelectedCommit(const Ks::JSONNode& arguments);
    /// Uses the selected entry, or says that it can't be opened. Stores how the user chose it.
    void setUserActionAndDoCommitForHistory(const Ks::JSONNode& arguments);
    /// Whether an entry is selected that can be used, and that isn't already in use.
    bool hasSelectedValidCommit() const;
    /// Closes the panel and opens the selected entry, or passes it to `Request::use`.
    void doCommandCommit();
    void report();

    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void documentDirtyFlagChanging(Ks::DocumentChangeEvent& event) override {
        designChanges(event.document());
    }
    void readOnlyStateChanged(Ks::DRSEvent& event) override { designChanges(event.document()); }
    void newerVersionSaved(Ks::DRSEvent& event) override { designChanges(event.document()); }
    void designChanges(const Ks::Document* design);
    void entitiesChanged(Ks::EntitiesChangedEvent& event) override;
    void fileUploaded(Ks::CloudFileStoreEvent& event) override;
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    void applicationClosing(ApplicationEvent& event) override;
    void onLoggedInEvent(Ks::LoggedInEvent& event) override;
    void panelClosed(PanelEvent& event) override;
    void commandResetToDefaultLayout(CommandManagerEvent&) override;
    /// Keeps the panel when the latest version takes the place of the design whose history was shown.
    void followReopened(SessionEvent& event);
    void sessionBeginForAsset(SessionEvent& event) override { followReopened(event); }
    void sessionPostActivateForAsset(SessionEvent& event) override;
    void sessionDeactivateForAsset(SessionEvent&) override { setWebBrowserVisible(false); }
    void sessionEndForAsset(SessionEvent& event) override;
    void onTimelineUpdated(MilestoneEvent& event) override;

    Request request_;
    HistoryCommit selectedCommit_;
    EActionType activeAction_ = openEntry;
    bool attached_ = false;
    /// The design whose history was shown when it was closed to open its latest version.
    Ks::HString reopening_;
    /// The id of the page in the browser; empty if no page is loaded.
    Ks::IString loadedPage_;
    QPointer<QPushButton> confirmButton_;
    /// Data for the usage report: how the user chose the entry, and what the page added.
    Ks::IString userAction_;
    std::map<Ks::IString, Ks::IString> dataBag_;
};

}  // namespace Ku
