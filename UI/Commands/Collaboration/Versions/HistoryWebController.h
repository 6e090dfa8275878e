/*
 * Declares the modal history window and the single manager through which commands open it for one
 * version.
 */
#pragma once

#include "UI/Commands/CDE/CDEWebControllerBaseMgr.h"
#include "UI/Commands/Collaboration/Versions/HistoryPage.h"

namespace Ku {

/// Shows the history of a design in a modal window. The design need not be open.
class HistoryWebController : public HistoryPage {
public:
    HistoryWebController();

    void versionUrn(const Ks::HString& urn);
    void showModalDialog();

private:
    Ks::HString shownLineage() const override;
    void onGetInputData(const Ks::JSONNode& json) override;
    QTCDEWebViewer* createWebViewer() override;
    bool needCreateNewViewer() const override { return true; }
    Ks::HString openCommit(const Ks::JSONNode& arguments);

    Ks::HString versionUrn_;
};

class CDEHistoryMgr : public CDEWebControllerBaseMgr {
public:
    static CDEHistoryMgr* get();
    // Creates the controller on the first call, so the reference is valid even if no window was
    // shown yet.
    HistoryWebController& controller();
    // Stores the version before it opens the window, because the page data is built from it.
    bool showDialog(const Ks::HString& versionUrn) override;
    Ks::IString getHistoryError() { return controller().getHistoryError(); }

private:
    CDEHistoryMgr();
};

}  // namespace Ku
