#pragma once

#include "UI/Commands/CDE/CDEWebController.h"

namespace Ku {
class SingleTabBrowser;
class WebControl;
class WebControlFactory;
}  // namespace Ku

namespace Ku::Commands {

/// One page of the home tab, in a browser of the window's layout. It keeps what the page has reported, also
/// across reloads. Message handlers and news work with this class, whichever page it is.
class HomeTabPage : public CDEWebController {
public:
    enum class ContentType { Loading, Error, Projects, Recents, Process, Empty, MyVeltra, Samples };
    static const char* contentTypeToHString(ContentType type);

    ~HomeTabPage() override;

    /// Makes the page's browser for an area of the layout, and starts loading.
    WebControl* createWebControl(WebControlFactory* factory, QWidget* parent);
    /// Null when the browser has gone.
    void setWebBrowser(SingleTabBrowser* browser);
    WebBrowser* webBrowser() const override;
    JavaScriptObject* jsObject() const;
    void focusWebBrowser();
    /// With `restoreState` the page comes back with the pivot that it showed.
    void reload(bool restoreState);
    /// Lets go of the browser, and forgets all that belongs to the user.
    void close();

    /// Two home tabs share one script object's name; each answers its own page only.
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page) override {
        return (!page || page == jsObject()) && CDEWebController::handle(message, arguments, answer, page);
    }

    /// Whether the user looks at the page.
    virtual void setActive(bool active);
    bool isActive() const { return active_; }
    void setWorkingOnline(bool online);
    bool workingOnline() const { return workingOnline_; }
    /// Tells one visit of the home tab from another, in analytics.
    virtual const Ks::HString& getAppHomeId() const { return appHomeId_; }

    void send(const Ks::HString& event, const Ks::JSONRef& json) {
        sendEventToCDEApp(event, json.stringify());
    }
    /// Passes on an answer of the aggregator.
    void sendJSEvent(const Ks::HString& event, const Ks::HString& data, bool complete, bool partial,
                     bool failed);
    /// The page has gone to this pivot. It is kept when the page asks for its configuration again.
    void sendCurrentContentType(ContentType type);
    void sendAnalyticsEvent(const Ks::HString& name);

    /// Records the current hub as the one that the page shows.
    void recordCurrentHub();
    /// What every "ScopeChanged" event says about the current hub.
    Ks::JSONNode describeScope(bool reload) const;
    /// Tells the page of the hub that has become the current one.
    virtual void scopeSwitched();
    /// The user chose another hub in this page, but stays where he is.
    virtual void hubSwitchCancelled() { reload(true); }

    /// Wraps a completion, so that it does nothing once the page has been closed or has another browser.
    template <class Function>
    auto guarded(Function function) const {
        return [visit = std::weak_ptr(visit_), function](const auto&... arguments) {
            if (!visit.expired())
                function(arguments...);
        };
    }

    /// Where the page is: its pivot, hub and folder.
    Ks::JSONNode pageState;
    bool shows(ContentType pivot) const;
    bool isCurrentOpenFolder(const Ks::HString& urn) const;
    bool isCurrentExpandedFolder(const Ks::HString& urn) const;
    /// Files changed since the page was last told.
    bool refreshRecentData = false;
    /// Files that are being converted, by lineage: {"fileName", "parentFolderUrn", "lineageUrn"}.
    Ks::JSONNode pendingConversions;
    /// Files that the page is opening from search results.
    std::vector<Ks::HString> searchedFilesBeingOpened;

    /// A file on its way into a folder.
    struct Upload {
        Ks::HString parentFolderUrn, name, fileName, fileUri;
    };
    /// Archives stay listed after their upload, until their item is finished.
    std::vector<Upload> nonImmediateUploadFiles;
    /// The uploads into a folder as the text of a JSON array; an empty text when there are none.
    Ks::HString getQueuedFilesJson(const Ks::HString& folderUrn) const;

protected:
    /// `title` names the page in the log of timings.
    HomeTabPage(CDEComponentDef* definition, const char* jsObjectIdentifier, const char* title);
    void browserDeleted() override { browser_ = nullptr; }
    bool restoresPageState() const { return restorePageState_; }
    void sendActivation();
    virtual void completeScopeChange(const Ks::JSONNode&) {}

    // The pieces of the start data. The one-page form has sections for them; the panels' data is flat.
    /// Records the current hub, and returns its migration status.
    Ks::HString setInitialHub();
    /// Records and returns the pivot that the home tab starts with.
    ContentType chooseFirstPivot();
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
