#pragma once

#include "UI/Commands/CDE/CDEWebController.h"

namespace Ku {
class SingleTabBrowser;
class WebControl;
class WebControlFactory;
}  // namespace Ku

namespace Ku::Commands {

/// A page of the home tab, in a browser of the window's layout. Stores the state that the page has reported,
/// also while the page is reloaded. Message handlers and event classes work with any of these pages. A pivot
/// is a main entry of the side panel, such as Projects. It determines what the content panel lists.
class HomeTabPage : public CDEWebController {
public:
    enum class ContentType { Loading, Error, Projects, Recents, Process, Empty, MyVeltra, Samples };
    static const char* contentTypeToHString(ContentType type);

    ~HomeTabPage() override;

    /// Creates the page's browser for an area of the layout and starts loading the page.
    WebControl* createWebControl(WebControlFactory* factory, QWidget* parent);
    /// Replaces the browser. Null removes it. `guarded` callbacks of the former browser are dropped.
    void setWebBrowser(SingleTabBrowser* browser);
    WebBrowser* webBrowser() const override;
    JavaScriptObject* jsObject() const;
    void focusWebBrowser();
    /// With `restoreState`, the reloaded page shows the same pivot as before.
    void reload(bool restoreState);
    /// Removes the browser, and clears `pageState` and the lists of files below.
    void close();

    /// The home tab and the data panel can show the same page at the same time, with the same name for its
    /// script object. So each controller only answers its own page.
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page) override {
        return (!page || page == jsObject()) && CDEWebController::handle(message, arguments, answer, page);
    }

    /// Called when the page is shown or hidden.
    virtual void setActive(bool active);
    bool isActive() const { return active_; }
    void setWorkingOnline(bool online);
    bool workingOnline() const { return workingOnline_; }
    /// A new id for each visit of the home tab, for analytics.
    virtual const Ks::HString& getAppHomeId() const { return appHomeId_; }

    void send(const Ks::HString& event, const Ks::JSONRef& json) {
        sendEventToCDEApp(event, json.stringify());
    }
    /// Sends the result of a request to the page. If it is neither `complete` nor `failed`, the page waits
    /// for another one. `partial` is always false, and pages don't read it.
    void sendJSEvent(const Ks::HString& event, const Ks::HString& data, bool complete, bool partial,
                     bool failed);
    /// Records the pivot that the user has selected, and tells the page.
    void sendCurrentContentType(ContentType type);
    void sendAnalyticsEvent(const Ks::HString& name);

    /// Records the current hub as the one that the page shows.
    void recordCurrentHub();
    /// Describes the current hub and the user's rights in it, for the start of a page and for the event
    /// "ScopeChanged". With `reload`, this event makes the page request its configuration again even if it
    /// already shows this hub.
    Ks::JSONNode describeScope(bool reload) const;
    /// Tells the page that the current hub has changed.
    virtual void scopeSwitched();
    /// Makes the page show the current hub again, after the user has selected another one there and has then
    /// cancelled the switch.
    virtual void hubSwitchCancelled() { reload(true); }

    /// Wraps a callback so that it does nothing after the page was closed or has got another browser.
    template <class Function>
    auto guarded(Function function) const {
        return [visit = std::weak_ptr(visit_), function](const auto&... arguments) {
            if (!visit.expired())
                function(arguments...);
        };
    }

    /// What the page shows: the pivot as "selectedPivot", the hub as "selectedScopeId", the open folder as
    /// "currentOpenFolderUrn", and more.
    Ks::JSONNode pageState;
    bool shows(ContentType pivot) const;
    bool isCurrentOpenFolder(const Ks::HString& urn) const;
    bool isCurrentExpandedFolder(const Ks::HString& urn) const;
    /// Whether the page still has to be told that files have changed.
    bool refreshRecentData = false;
    /// Files that are being converted, by lineage: {"fileName", "parentFolderUrn", "lineageUrn"}, and
    /// "newFileLineageUrn" as soon as the new design is stored.
    Ks::JSONNode pendingConversions;
    /// The lineages of files that the page is opening from search results.
    std::vector<Ks::HString> searchedFilesBeingOpened;

    /// A file that is being uploaded to a folder. `fileName` includes the extension. `fileUri` is the
    /// lineage, which an archive gets only after the upload.
    struct Upload {
        Ks::HString parentFolderUrn, name, fileName, fileUri;
    };
    /// Zip files that are being uploaded. They stay in this list until the upload queue reports them as
    /// complete, which it does after the event `fileUploaded`.
    std::vector<Upload> nonImmediateUploadFiles;
    /// The uploads to a folder, as the text of a JSON array; empty if there are none. Each entry has the
    /// members "parentfolderurn", "name", "filename" and, if it is known, "fileUri".
    Ks::HString getQueuedFilesJson(const Ks::HString& folderUrn) const;

protected:
    /// `title` is the page's name in the log of timings.
    HomeTabPage(CDEComponentDef* definition, const char* jsObjectIdentifier, const char* title);
    void browserDeleted() override { browser_ = nullptr; }
    bool restoresPageState() const { return restorePageState_; }
    void sendActivation();
    virtual void completeScopeChange(const Ks::JSONNode&) {}

    /// Records the current hub. Returns its status from `getHubMigrationStatus`, which tells whether the
    /// hub is ready for the home tab.
    Ks::HString setInitialHub();
    /// Records and returns the pivot that the home tab starts with.
    ContentType chooseFirstPivot();
    /// This function and the next one add data for the start of the page. The single page has a separate
    /// object for each parameter; the two panels pass the same object for all.
    void addSessionData(const Ks::JSONRef& state, const Ks::JSONRef& operation,
                        const Ks::JSONRef& rest) const;
    static void addContentData(const Ks::JSONRef& state, const Ks::JSONRef& rest);

    bool active_ = false;

private:
    void resetPageState();

    SingleTabBrowser* browser_ = nullptr;
    std::shared_ptr<int> visit_ = std::make_shared<int>();
    Ks::HString appHomeId_, lastRegion_;
    bool workingOnline_ = false;
    bool restorePageState_ = false;
};

}  // namespace Ku::Commands
