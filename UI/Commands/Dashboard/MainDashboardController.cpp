#include "UI/Commands/Dashboard/MainDashboardController.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/CDE/SendJavascriptEventTask.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include <QtGui/QGuiApplication>
#include <QtWidgets/QWidget>

namespace Ku::Commands {

namespace {

CDEComponentDef* dataPanel() {
    static CDEComponentDef definition(L"data-panel");
    return &definition;
}

/// What the page does with the files that it lists.
const PageCommandList& offered() {
    static const PageCommandList list{L"CyclonOpenAttachmentCommand", L"VeltraImportCommand",
                                      L"NewDocumentCommand", L"UploadCommand"};
    return list;
}

Ks::HString unquoted(Ks::HString id) {
    std::erase(id, '"');
    return id;
}

}  // namespace

MainDashboardController::MainDashboardController()
    : CDEWebController(dataPanel(), Ks::UniqueString::find("DashboardJsObjectIdentifier")) {
    Ks::DocumentEventSource::get()->subscribe(this);
    on("run", &offered(), &PageCommandList::run);
}

MainDashboardController::~MainDashboardController() {
    if (webControl)
        webControl->destroy();
}

MainDashboardController* MainDashboardController::get() {
    static MainDashboardController controller;
    return &controller;
}

static const Ks::Initializer makeDataPanel([] { MainDashboardController::get(); }, "DataPanel");

bool MainDashboardController::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    // At home the panel always stands beside the recent designs, wherever the user wants it with a design.
    return name->name() == "HomeDashboard" ||
           (name->name() == "MainDashboard" && !HomeTabUtility::isHomeTabDataPanelEnabled());
}

WebControl* MainDashboardController::createWebControl(Area*, QWidget* parent) {
    // Each layout has a place for the panel. It moves from one to the other as it is.
    if (webControl && webControl->getQWidget())
        return webControl;
    if (webControl)
        webControl->destroy();
    const WebBrowserSettings settings(jsObjectIdentifier());
    webControl = WebControl::make(this, &settings, parent, true);
    // Names can be read in it.
    webControl->getQWidget()->setMinimumWidth(280);
    browser()->subscribe(this);
    loadUrl();
    return webControl;
}

void MainDashboardController::showWaitCursor(bool show, const Ks::IString& text) {
    Ks::JSONNode json;
    json["show"] = show;
    if (!show && !text.empty())
        json["mark"] = text;
    if (show != std::exchange(waiting_, show))
        show ? QGuiApplication::setOverrideCursor(Qt::WaitCursor) : QGuiApplication::restoreOverrideCursor();
    sendJavascriptEventEncoded(L"waitCursor", json.toIString());
}

void MainDashboardController::showSpinnerOnFileOrFolder(bool show, const Ks::IString& itemId) {
    Ks::JSONNode json;
    json["show"] = show;
    json["id"] = itemId;
    sendJavascriptEventEncoded(L"showSpinner", json.toIString());
}

void MainDashboardController::sendJavascriptEventEncoded(const Ks::IString& name, const Ks::IString& json) {
    if (JavaScriptObject* page = jsObject())
        page->sendJavascriptEvent(name, json);
}

void MainDashboardController::tell(const Ks::IString& news, const Ks::IString& lineage) {
    if (lineage.empty())
        return;
    Ks::JSONNode json;
    json["lineage"] = lineage;
    sendJavascriptEventEncoded(news, json.toIString());
}

void MainDashboardController::documentFullyOpened(Ks::DocumentEvent& event) {
    tell(L"documentOpened", event.document()->lineageUrl());
}

void MainDashboardController::topLevelDocumentClosed(Ks::DocumentEvent& event) {
    tell(L"documentClosed", event.document()->lineageUrl());
}

void MainDashboardController::startSwitchToOnlineIfAvailable() {
    Ks::Application::get()->tasks()->add([] { Ks::OfflineFileCache::get()->goOnline({}); }, "SwitchToOnline");
}

void MainDashboardController::onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) {
    if (JavaScriptObject* page = jsObject())
        Ks::Application::get()->tasks(0)->add(
            new SendJavascriptEventTask(page, event.commandId(), event.jsonArgs()));
}

Ks::HString MainDashboardController::getCurrentFolderUrn() {
    std::vector<Ks::HString> path;
    const bool isShown = Ks::CloudBrowser::Browser::get()->getcurrentPath(path) && !path.empty();
    return isShown ? unquoted(path.back()) : Ks::HString();
}

void MainDashboardController::onGetInputData(const Ks::JSONNode& json) {
    json["folder"] = getCurrentFolderUrn();
    json["commands"] = offered().toJson();
}

bool MainDashboardController::onHandle(const Ks::HString& message, const Ks::HString& arguments,
                                       Ks::HString& answer, Ks::HString*&) {
    if (message == "setCurrentFolderPath") {
        std::vector<Ks::HString> path;
        for (const Ks::JSONRef& id : Ks::JSONNode(arguments)["path"].children())
            path.push_back(id.asHString());
        Ks::CloudBrowser::Browser::get()->setCurrentFolderPath(path);
        return true;
    }
    if (message == "getOpenDocuments") {
        Ks::JSONNode open("[]");
        for (int i = 0; i < Ks::DocumentMgr::get()->documents(); ++i) {
            const Ks::Document* document = Ks::DocumentMgr::get()->document(i);
            if (!document->openedForReference() && !document->lineageUrl().empty())
                open.push_back(document->lineageUrl());
        }
        answer = open.stringify();
        return true;
    }
    // TODO(data panel): the messages of its menus, its tips and its drags.
    return false;
}

}  // namespace Ku::Commands
