#pragma once

#include "UI/Client/Web/WebControl.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Shell.h"

namespace Ku {
class MultiTabBrowser;
}

namespace Ku::Commands {

class HomeTabBaseController;
class SingleBrowserHomeTabController;

/// Shows pages in a window. The layout gets the browsers for its areas from this shell.
class WebShell : public Shell, public WebControlFactory {
    KS_INTERFACE("Ku::Commands::WebShell", WebShell, Shell)
public:
    static WebShell* make(ShellMgr* manager, HomeTabBaseController* controller);
    /// The web shell of the active window, even if another shell is shown; null if there is none.
    static WebShell* activeWebShell();
    static bool isWebShellActive();
    /// Shows the web shell of the active window. If there is none, makes one for the pages of `controller`.
    /// Returns whether a shell was made.
    static bool ensureWebShell(HomeTabBaseController* controller);
    static WebShell* findWebShell(const ShellMgr* manager);
    static bool isZeroDocSupported();

    ~WebShell() override;

    HomeTabBaseController* baseController() const { return controller_; }
    /// The browser in which commands such as Back and Refresh navigate.
    WebBrowser* dashboard() const { return homePanelBrowser() ? homePanelBrowser() : homeTabBrowser(); }
    WebBrowser* homePanelBrowser() const { return browser("HomePanel"); }
    WebBrowser* homeTabBrowser() const { return browser("HomeTab"); }

    bool canCreateWebControl(Area* area, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area* area, QWidget* parent) override;
    void destroyWebControl(WebControl* control) override;

    const Ks::Resource* defaultLayout() const override;
    void onPreDelete() override;
    void onPreActivate(Shell* previous) override;
    void onPostActivate() override;
    void onPreDeactivate(Shell* next) override;
    void onPostDeactivate() override;
    void onKeyPressed(KeyEvent& event) override;

private:
    WebShell(ShellMgr* manager, HomeTabBaseController* controller)
        : Shell(manager), controller_(controller) {}
    WebBrowser* browser(const char* area) const;
    WebControl* createDashboard(Area* area, QWidget* parent);

    std::map<const Ks::UniqueString*, WebControl*> controls_;
    HomeTabBaseController* const controller_;
};

/// Handles the tab of a page.
class WebTabEventHandler : public ApplicationBar::TabEventHandlerBase {
public:
    WebTabEventHandler(MultiTabBrowser* browser, std::uint64_t id, Ks::IString title)
        : browser_(browser), id_(id), title_(std::move(title)) {}

    bool isEqual(const TabEventHandlerBase* other) const override;
    TabEventHandlerBase* clone() const override { return new WebTabEventHandler(*this); }
    void onActivate() override;
    bool onCloseRequested() override { return false; }
    void onToolTipRequested(const QRect& tab, bool show) override;

private:
    MultiTabBrowser* browser_;
    std::uint64_t id_;
    Ks::IString title_;
};

}  // namespace Ku::Commands
