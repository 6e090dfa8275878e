#pragma once

#include "Platform/Base/Text.h"
#include "UI/Commands/Help/Guide/Insights.h"

#include <QtCore/QPointer>

class QWidget;

namespace Ku {

class IVAChatListener {
public:
    virtual ~IVAChatListener() = default;
    /// There is a new tip for the user.
    virtual void onChatNotification() = 0;
    virtual void onVAHostWindowEvent(bool windowOpen) = 0;
};

/// The window of the assistant. It has no language model: it searches the manual, shows the guide's tips, and
/// has links that run commands, such as "Save a picture of the design". It is created when it is first shown.
class VAChatHandler : InsightsEventSite {
public:
    static VAChatHandler* get();

    /// Null removes the listener.
    void registerListener(IVAChatListener* listener) { listener_ = listener; }
    bool isVAWindowReallyVisible() const;
    /// With `hasNews` the window shows the latest tip.
    void showDockableVarnholtAssistant(bool hasNews);
    void closeVarnholtAssistant();
    bool hasNewInsight() const { return hasNewInsight_; }
    void resetHasNewInsight() { hasNewInsight_ = false; }

private:
    VAChatHandler();
    void showInsight(InsightEvent& event) override;
    void userLoggedOut(Ks::Event&) override;

    IVAChatListener* listener_ = nullptr;
    QPointer<QWidget> window_;
    Ks::HString latestTip_;
    bool hasNewInsight_ = false;
};

namespace ChatController {
/// Shows the form for a support request, which is saved to a file, since there is no support chat in this
/// program. `entryPoint` tells in this file from where the user has opened the form, such as "Help menu".
void showSupportForm(const Ks::IString& entryPoint);
}  // namespace ChatController

}  // namespace Ku
