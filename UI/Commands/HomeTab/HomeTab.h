#pragma once

#include "UI/Commands/CDE/CDEWebController.h"

namespace Ku {

class HomeTabDef : public CDEComponentDef {
public:
    static HomeTabDef* get();

private:
    HomeTabDef() : CDEComponentDef(L"veltra-home-tab") {}
};

namespace Commands {

/// The home tab's page: what the user worked on last, and the ways to begin.
class HomeTab : public CDEWebController {
public:
    HomeTab();
    ~HomeTab() override;

    /// The browser that the page lives in; null when it has gone.
    void setWebBrowser(SingleTabBrowser* browser);
    WebBrowser* webBrowser() const override;
    /// Tells the page whether the user looks at it.
    void setActive(bool active);

    void onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) override;
    void browserDeleted() override { browser_ = nullptr; }

protected:
    void onGetInputData(const Ks::JSONNode& json) override;

private:
    SingleTabBrowser* browser_ = nullptr;
};

}  // namespace Commands
}  // namespace Ku
