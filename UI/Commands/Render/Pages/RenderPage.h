#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Scene/BatchRender/BatchRenderManager.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/IWebBrowserObserver.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtCore/QPointer>
#include <QtCore/QTimer>

class QDialog;

namespace Ku::Commands {

/// The application's part of a page in `Pages/render/`. The page sends the message "RaasRequest", in which a
/// member names the request, and the message "renderService" for requests to the render service.
class RenderPage : public QObject,
                   protected IJavaScriptHandler,
                   protected IWebBrowserObserver,
                   protected Ks::BatchRender::BatchRenderEventSite,
                   protected Ks::CloudFileStoreEventSite {
public:
    /// Null while the page isn't open.
    virtual SingleTabBrowser* browser() const = 0;
    void send(const Ks::HString& event, const Ks::HString& payload = {}) const;

protected:
    using Payload = const Ks::JSONRef&;
    struct Kind {
        const char *identifier, *file;
        /// Titles of the messages that show the page's errors and events after the text command
        /// `Render.VxVerboseMode /on`.
        Ks::IString errorTitle, eventTitle;
    };

    explicit RenderPage(Kind kind);
    const WebBrowserSettings* browserSettings() const { return &settings_; }
    /// Loads the page into `browser`.
    void load();
    /// Registers a handler for requests with this member. The handler gets the payload, and returns nothing
    /// or a text. If a request has several members, only the handler that was registered first is called.
    template <class Handler>
    void onRequest(const char* member, Handler handler) {
        requests_.emplace_back(member, [handler](Payload payload) -> Ks::HString {
            if constexpr (std::is_void_v<std::invoke_result_t<Handler, Payload>>)
                return handler(payload), Ks::HString();
            else
                return handler(payload);
        });
    }
    /// Registers the handlers for "getJobExists", "getJobInfo" and "getJobList".
    void answerJobRequests();
    /// Called when the page sends an event with "sendMessage".
    virtual void pageEvent(const Ks::HString& event, Payload message) = 0;
    virtual void completeContext(Payload) {}

    /// Asks the page to finish its work. The page is destroyed when it has finished, or after a few seconds.
    void close();
    bool isClosing() const { return closeTimer_.isActive(); }
    /// Destroys the page at once. Must not be called during a call from the page.
    virtual void tearDown() { closeTimer_.stop(); }

private:
    Ks::HString serve(const Ks::JSONNode& request);
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    /// Closes the page, so that the next user doesn't see this user's renderings.
    void onSignOut(Ks::CloudFileStoreEvent&) override { tearDown(); }
    void sendUiTheme();
    bool linkClicked(const Ks::IString& url) override;

    const Kind kind_;
    const WebBrowserSettings settings_;
    std::vector<std::pair<const char*, std::function<Ks::HString(Payload)>>> requests_;
    QTimer closeTimer_;
};

/// A render page in a separate window that doesn't block the application.
class RenderDialogPage : public RenderPage, protected SessionEventSite {
public:
    ~RenderDialogPage() override { RenderDialogPage::tearDown(); }
    SingleTabBrowser* browser() const override { return dialog_ ? browser_.get() : nullptr; }

protected:
    using RenderPage::RenderPage;
    /// Opens the dialog, or brings it to the front if it is open. Returns true if it was opened.
    bool showDialog(const char* name, const Ks::IString& title, QSize size);
    /// Handles "resize", "modalOpen" and "modalClose".
    void pageEvent(const Ks::HString& event, Payload message) override;
    void tearDown() override;
    void sessionPostActivateForAsset(SessionEvent&) override { makeRoomForHomeTab(); }

    QPointer<QDialog> dialog_;

private:
    void sessionDeactivateForAsset(SessionEvent&) override { makeRoomForHomeTab(); }
    void makeRoomForHomeTab();
    void resizeDialog(QSize size);

    std::unique_ptr<SingleTabBrowser> browser_;
    int modalDepth_ = 0;
    QSize sizeBeforeModal_;
};

}  // namespace Ku::Commands
