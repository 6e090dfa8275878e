#include "UI/Commands/HomeTab/HomeTab.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/CDE/SendJavascriptEventTask.h"

namespace Ku {

HomeTabDef* HomeTabDef::get() {
    static HomeTabDef definition;
    return &definition;
}

namespace Commands {

namespace {
/// What the page can do.
const PageCommandList& offered() {
    static const PageCommandList list{L"NewDocumentCommand", L"UploadCommand",
                                      L"CyclonOpenAttachmentCommand"};
    return list;
}
}  // namespace

HomeTab::HomeTab()
    : CDEWebController(HomeTabDef::get(), Ks::UniqueString::find("HomeTabJsObjectIdentifier")) {
    // TODO(home tab): the messages of its menus, tables and panels.
    on("run", &offered(), &PageCommandList::run);
}

HomeTab::~HomeTab() {
    setWebBrowser(nullptr);
}

void HomeTab::setWebBrowser(SingleTabBrowser* browser) {
    if (browser_)
        browser_->unsubscribe(this);
    browser_ = browser;
    if (browser_)
        browser_->subscribe(this);
}

WebBrowser* HomeTab::webBrowser() const {
    return browser_;
}

void HomeTab::setActive(bool active) {
    if (!active || !browser_)
        return;
    sendEventToCDEApp("ActivateHomeTab", R"({"activate":"true"})");
    browser_->setFocus();
}

void HomeTab::onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) {
    if (JavaScriptObject* page = browser_ ? browser_->jsObject() : nullptr)
        Ks::Application::get()->tasks(0)->add(
            new SendJavascriptEventTask(page, event.commandId(), event.jsonArgs()));
}

void HomeTab::onGetInputData(const Ks::JSONNode& json) {
    Ks::IString name;
    Ks::BaseAuth::globalInstance()->getFirstName(name);
    json["userName"] = name;
    json["commands"] = offered().toJson();
}

}  // namespace Commands
}  // namespace Ku
