#pragma once

#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/Collaboration/Comments/CommentsFollower.h"

namespace Ku::Commands {

/// The comments panel and its page. The page is loaded when the user first shows the panel.
class ActivityFeedController : public IJavaScriptHandler,
                               public WebControlFactory,
                               private IWebBrowserObserver,
                               private ApplicationEventSite,
                               private CommandEventSite,
                               private Ks::CloudBrowser::AggregatorEventSite,
                               private Ks::OptionEventSite {
public:
    static ActivityFeedController* get();
    static const Ks::UniqueString* jsObjectIdentifier();
    /// The cache for the pictures of comments. Empty when the folder can't be created.
    static std::filesystem::path commentImagesFolder();

    /// Loads the page. With `force`, also loads it again.
    void load(bool force);
    /// Null while there is no page.
    JavaScriptObject* jsObject() const;
    /// Can be called on any thread. Without a page the event is dropped.
    void sendJavascriptEvent(const Ks::HString& name, const Ks::HString& payload);
    /// Gives the keyboard to the page, if it is shown.
    void takeKeyboard();
    /// Shows the panel and expands it.
    void expandIfCollapsed();
    /// Shows or hides the panel: it is visible if the user wants it and the design is no sample.
    void updateVisibility();
    /// Creates the panel's contents, which are missing while nobody is signed in.
    void fillEmptyPlace();
    void releaseWebControl();

    /// 2, unless the text command `Comments.SwitchVersion` has selected 1. Version 1 of the page can't link
    /// comments to objects of the design, and can't restore the view of a comment.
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
    void loadFinished(bool succeeded) override;
    bool linkClicked(const Ks::IString& url) override;

    void applicationClosing(ApplicationEvent& event) override;
    void commandResetToDefaultLayout(CommandManagerEvent&) override;
    void onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;

    bool loaded_ = false;
    int commentVersion_ = 2;
    CommentsFollower follower_{*this};
};

/// If the event is about the theme, sends the name of the new theme to a page with comments.
void followTheme(const Ks::OptionEvent& event, JavaScriptObject* page);

}  // namespace Ku::Commands
