#pragma once

#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/CDE/CDEWebController.h"

namespace Ku::Commands {

/// The data panel beside a design: the projects of the hub, their folders and files.
class MainDashboardController : public CDEWebController,
                                public WebControlFactory,
                                public Ks::DocumentEventSite {
public:
    static MainDashboardController* get();

    /// Null before the panel is shown.
    SingleTabBrowser* browser() const { return getWebBrowser(); }
    JavaScriptObject* jsObject() const { return browser() ? browser()->jsObject() : nullptr; }
    WebBrowser* webBrowser() const override { return browser(); }

    /// Shows, here and in the page, that the application is busy.
    void showWaitCursor(bool show, const Ks::IString& text);
    void sendJavascriptEventEncoded(const Ks::IString& name, const Ks::IString& json);
    void showSpinnerOnFileOrFolder(bool show, const Ks::IString& itemId);
    /// Ends working offline, as soon as the application has time for it.
    static void startSwitchToOnlineIfAvailable();
    /// The folder that the page shows; empty for none.
    static Ks::HString getCurrentFolderUrn();

    /// Which designs are open. Those that are in no project are not listed.
    void documentFullyOpened(Ks::DocumentEvent& event) override;
    void topLevelDocumentClosed(Ks::DocumentEvent& event) override;

    void onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) override;
    bool canCreateWebControl(Area* area, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area* area, QWidget* parent) override;

protected:
    bool onHandle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                  Ks::HString*& extra) override;
    void onGetInputData(const Ks::JSONNode& json) override;

private:
    MainDashboardController();
    ~MainDashboardController() override;
    void tell(const Ks::IString& news, const Ks::IString& lineage);
    bool waiting_ = false;
};

}  // namespace Ku::Commands
