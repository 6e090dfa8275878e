#include "UI/Commands/CDE/SendJavascriptEventTask.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ku::Commands {

namespace {
Ks::HString envelope(const Ks::HString& event, const Ks::HString& payload) {
    return Ks::CloudBrowser::AggregatorEventPackage(event, payload, true, false, false).serialize();
}
}  // namespace

static const Ks::InterfaceRegister registration(SendJavascriptEventTask::interfaceId());

SendJavascriptEventTask::SendJavascriptEventTask(Target target, const Ks::HString& name,
                                                 const Ks::HString& arguments)
    : target_(std::move(target)), name_(name), arguments_(arguments) {
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
}

SendJavascriptEventTask::SendJavascriptEventTask(JavaScriptObject* target, const Ks::HString& name,
                                                 const Ks::HString& arguments)
    : SendJavascriptEventTask([target] { return JavaScriptObject::lives(target) ? target : nullptr; }, name,
                              arguments) {
    page_ = target;
}

void SendJavascriptEventTask::sendJSAggEvent(JavaScriptObject* target, const Ks::HString& event,
                                             const Ks::HString& payload) {
    if (target)
        Ks::Application::get()->urgentTasks()->add(
            new SendJavascriptEventTask(target, "AGG_EVENT", envelope(event, payload)));
}

void SendJavascriptEventTask::sendJSAggEvent(Target target, const Ks::HString& event,
                                             const Ks::HString& payload) {
    Ks::Application::get()->urgentTasks()->add(
        new SendJavascriptEventTask(std::move(target), "AGG_EVENT", envelope(event, payload)));
}

void SendJavascriptEventTask::replaceAll(Ks::IString& text, const Ks::IString& search,
                                         const Ks::IString& replacement) {
    if (search.empty())
        return;
    for (auto at = text.find(search); at != text.npos; at = text.find(search, at + replacement.size()))
        text.replace(at, search.size(), replacement);
}

void SendJavascriptEventTask::browserViewerDestroying(Ks::CloudFileStoreEvent& event) {
    if (page_ && event.getBrwoserJsObject() == page_)
        cancelled_ = true;
}

bool SendJavascriptEventTask::onExecute() {
    JavaScriptObject* page =
        cancelled_ || !Ks::BaseAuth::isGlobalInstanceAuthenticated() ? nullptr : target_();
    if (page)
        page->sendJavascriptEvent(name_, arguments_);
    return true;
}

}  // namespace Ku::Commands
