#pragma once

#include "Platform/Base/UniqueString.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

namespace Ku::Commands {

/// Brings the home tab into the areas of a window that shows pages.
class HomeTabBaseController {
public:
    virtual ~HomeTabBaseController() = default;

    /// Loads the page, once.
    virtual void launch() = 0;
    virtual bool isLaunched() const = 0;
    virtual void onDeactivate() = 0;
    virtual void onActivate() = 0;
    /// Null for an area that it does not fill.
    virtual WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                         const Ks::UniqueString* area) = 0;
    virtual HomeTabType homeTabType() const = 0;
    /// Ends everything, as at a sign-out. It can be launched again.
    virtual void forceClose() = 0;
    virtual void hubSwitchCancelled() = 0;

protected:
    /// Has the toolbars and the menu bar ask their commands for their state again.
    static void updateCommands();
};

/// Keeps the one active controller. Controllers are singletons: to destroy one is to close it.
class HomeTabSimpleFactory {
public:
    /// Closes the active controller, if that is another one. Null for `NoHomeTab`.
    static HomeTabBaseController* createHomeTab(HomeTabType type);
    static void destroyHomeTab();
    static HomeTabBaseController* getActiveHomeTab() { return currentHomeTab; }

private:
    static inline HomeTabBaseController* currentHomeTab = nullptr;
};

}  // namespace Ku::Commands
