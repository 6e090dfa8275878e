/*
 * Runs three small tasks that change what the main window shows: one sends an event to the page of
 * the data panel, one refreshes the active workspace window, and one announces Manyform in a
 * dialog. They share no state, and each can run by itself. Every onExecute returns true, also when
 * it finds nothing to do, so the result doesn't tell whether anything was refreshed or shown.
 */
#include "UI/Commands/Projects/Questions/CloudTasks.h"

#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Projects/Questions/QTBranchingPreviewDialog.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

static const Ks::InterfaceRegister refresh(RefreshDatapanelTask::interfaceId());
static const Ks::InterfaceRegister update(UpdateBrowserWindowTask::interfaceId());
static const Ks::InterfaceRegister preview(DisplayManyformPreviewMsg::interfaceId());

bool RefreshDatapanelTask::onExecute() {
    const Ks::HString folder = DataPanel::getCurrentFolderUrn();
    // Without a current folder there is nothing to reload, so no event is sent.
    if (folder.empty())
        return true;
    Ks::JSONNode json;
    json["parentFolderUrn"] = folder;
    DataPanel::sendJavascriptEventEncoded(L"refreshDashboard", json.toIString());
    return true;
}

bool UpdateBrowserWindowTask::onExecute() {
    // The active window can be missing; the task then does nothing.
    if (const auto* window = WorkspaceWindow::activeWorkspaceWindow())
        window->mainWindow1()->refreshAll();
    return true;
}

bool DisplayManyformPreviewMsg::onExecute() {
    // These early exits leave the option below unchanged, so the announcement isn't used up by a
    // test run or by a browser without Manyform support.
    if (Ks::Test::TestMgr::testing() || !Ks::CloudBrowser::Browser::get()->supportManyform())
        return true;
    // The message is shown only once, whatever the user answers.
    UIBaseOptionGroup::get()->showManyformPreviewMsg(false);
    // The dialog turns the <LINK> tag in the text into a clickable span, and a click on it opens
    // the address in the setting previewLinkUrl.
    QTBranchingPreviewDialog dialog(
        Utility::UI::topLevelWidget(),
        localizedString("DashBoardController_Manyform_Preview_Title2", "Manyform Preview is here"),
        localizedString(
            "DashBoardController_Manyform_Preview_Text3",
            "Manyform allows you to take models from other CAD software in their original format and use "
            "them directly in your Veltra designs.  Manyform preserves your CAD data associations, so "
            "changes made to a design in its native application are automatically shown in Veltra. This "
            "gives your team more flexibility to collaborate using their preferred tools. <br/> <br/> "
            "<LINK>Learn more</LINK> about Manyform for Veltra."),
        localizedString("DashBoardController_Manyform_Preview_OK", "OK"),
        Resources::ManyformPreviewDlg()->asString());
    DialogScript::get()->run(dialog);
    return true;
}

}  // namespace Ku::Commands
