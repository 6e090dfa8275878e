#pragma once

#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"

namespace Ku::Commands {

class LeftPanel;

/// The content panel of a home tab with two browsers. Shows the lists and the details of an item.
class RightPanel : public HomeTabPage {
public:
    /// `side` may not be constructed yet, so only its address is used here.
    explicit RightPanel(LeftPanel& side);

    void setActive(bool active) override;
    const Ks::HString& getAppHomeId() const override;

private:
    void onGetInputData(const Ks::JSONNode& json) override;
    void completeScopeChange(const Ks::JSONNode& event) override;
    void handleReload(const Ks::JSONNode& arguments);

    LeftPanel& side_;
    ContentHandlers handlers_{*this};
};

/// The side panel of a home tab with two browsers. Shows hubs, links and the main entries, called pivots, and
/// determines what the content panel shows. Both panels share one `pageState`.
class LeftPanel : public HomeTabPage {
public:
    explicit LeftPanel(RightPanel& content);

    void scopeSwitched() override;
    void hubSwitchCancelled() override;

private:
    void onGetInputData(const Ks::JSONNode& json) override;
    void loadStarted() override;

    RightPanel& content_;
    /// False if the page only requests its configuration again. Then it keeps its pivot.
    bool isNewPage_ = true;
    LeftPanelEventHandler handler_{*this, content_};
};

}  // namespace Ku::Commands
