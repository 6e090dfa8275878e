#pragma once

#include "Platform/Base/Task.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "UI/Client/Web/JavaScriptObject.h"

namespace Ku::Commands {

/// A task that sends an event to a page. It is dropped if the page is closed, the hub changes or the user
/// signs out before it runs.
class SendJavascriptEventTask : public Ks::Task, public Ks::CloudFileStoreEventSite {
    KS_INTERFACE("Ku::Commands::SendJavascriptEventTask", SendJavascriptEventTask, Ks::Task)
public:
    /// Returns the page when the task runs; null when there is none any more.
    using Target = std::function<JavaScriptObject*()>;

    SendJavascriptEventTask(Target target, const Ks::HString& name, const Ks::HString& arguments);
    SendJavascriptEventTask(JavaScriptObject* target, const Ks::HString& name, const Ks::HString& arguments);
    SendJavascriptEventTask(JavaScriptObject* target, const Ks::IString& name, const Ks::IString& arguments)
        : SendJavascriptEventTask(target, Ks::ToHString(name), Ks::ToHString(arguments)) {}

    /// Queues this event, unless the target is null. It is sent inside an "AGG_EVENT", from which
    /// Pages/common/bridge.js takes it again. Can be called on any thread.
    static void sendJSAggEvent(JavaScriptObject* target, const Ks::HString& event,
                               const Ks::HString& payload);
    static void sendJSAggEvent(Target target, const Ks::HString& event, const Ks::HString& payload);
    static void replaceAll(Ks::IString& text, const Ks::IString& search, const Ks::IString& replacement);

    void hubSwitched(Ks::CloudFileStoreEvent&) override { cancelled_ = true; }
    void onPreSignOut(Ks::CloudFileStoreEvent&) override { cancelled_ = true; }
    void browserViewerDestroying(Ks::CloudFileStoreEvent& event) override;

protected:
    bool onExecute() override;

private:
    const Target target_;
    const Ks::Object* page_ = nullptr;
    const Ks::HString name_;
    const Ks::HString arguments_;
    std::atomic<bool> cancelled_{false};
};

}  // namespace Ku::Commands
