#pragma once

#include "Platform/Base/Text.h"
#include "UI/Commands/Help/Guide/Insights.h"

#include <QtCore/QPointer>

class QWidget;

namespace Ku {

class IVAChatListener {
public:
    virtual ~IVAChatListener() = default;
    /// The assistant has something new for the user.
    virtual void onChatNotification() = 0;
    virtual void onVAHostWindowEvent(bool windowOpen) = 0;
};

/// The assistant's window. It has no language model: it looks questions up in the manual, passes on the
/// guide's tips, and runs tool commands. The window is made when it is first shown.
class VAChatHandler : InsightsEventSite {
public:
    static VAChatHandler* get();

    /// Null takes the listener away.
    void registerListener(IVAChatListener* listener) { listener_ = listener; }
    bool isVAWindowReallyVisible() const;
    /// With `hasNews` it tells of the latest tip.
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
/// Nobody answers a chat here, so this is a form whose request is saved to a file. `entryPoint` says how the
/// user came to it.
void showSupportForm(const Ks::IString& entryPoint);
}  // namespace ChatController

}  // namespace Ku
