#pragma once

#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"

namespace Ku::Commands {

class LeftPanel;

/// The content panel of the home tab in two browsers: the lists, and the details of an item.
class RightPanel : public HomeTabPage {
public:
    /// The side panel need not be constructed yet.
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

/// The side panel of the home tab in two browsers: hubs, pivots and links. It decides what the content panel
/// shows, and the two share one `pageState`.
class LeftPanel : public HomeTabPage {
public:
    explicit LeftPanel(RightPanel& content);

    void scopeSwitched() override;
    void hubSwitchCancelled() override;

private:
    void onGetInputData(const Ks::JSONNode& json) override;
    void loadStarted() override;

    RightPanel& content_;
    /// A page that only asks for its configuration again stays on its pivot.
    bool isNewPage_ = true;
    LeftPanelEventHandler handler_{*this, content_};
};

}  // namespace Ku::Commands
