#pragma once

#include "Platform/Base/UniqueString.h"
#include "UI/Client/Web/WebControl.h"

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
    virtual void onExecuteAction(const Ks::IString& action, const Ks::IString& argument) = 0;
    /// Null for an area that it does not fill.
    virtual WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                         const Ks::UniqueString* area) = 0;
    virtual int homeTabType() const = 0;
    /// Ends everything, as at a sign-out. It can be launched again.
    virtual void forceClose() = 0;
    virtual void hubSwitchCancelled() = 0;
};

}  // namespace Ku::Commands
