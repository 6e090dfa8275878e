#pragma once

#include "Platform/Base/Task.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Commands/CDE/CDEWebController.h"

#include <set>

namespace Ku {

/// The base class of singletons that own the controller of a page in a window. The window is closed when a
/// command starts. Camera commands, commands of the type `undisturbing` and those in
/// `commandsThatSkipHiding_` leave it open.
class CDEWebControllerBaseMgr : public CommandEventSite, private ApplicationEventSite {
public:
    ~CDEWebControllerBaseMgr() override;

    CDEWebController* getCDEWebController() const { return controller_.get(); }
    /// Shows the page with this input. Returns true if the page is being loaded, and false if it is only
    /// updated or can't be shown.
    virtual bool showDialog(const Ks::HString& inputJson);
    /// Makes the window in advance, so that it opens quickly.
    virtual void cacheDialog() {}

    void commandPreBegin(CommandEvent& event) override;

protected:
    explicit CDEWebControllerBaseMgr(std::unique_ptr<CDEWebController> controller = {});
    void setController(std::unique_ptr<CDEWebController> controller) { controller_ = std::move(controller); }
    void addCommandToSkipHiding(const Ks::IString& commandId) { commandsThatSkipHiding_.insert(commandId); }

private:
    void applicationClosing(ApplicationEvent& event) override;

    std::unique_ptr<CDEWebController> controller_;
    std::set<Ks::IString> commandsThatSkipHiding_;
};

/// Makes the window of a manager in advance.
class CDECacheWebViewerTask : public Ks::Task {
    KS_INTERFACE("Ku::CDECacheWebViewerTask", CDECacheWebViewerTask, Ks::Task)
public:
    explicit CDECacheWebViewerTask(CDEWebControllerBaseMgr* manager) : manager_(manager) {}

protected:
    bool onExecute() override;

private:
    CDEWebControllerBaseMgr* const manager_;
};

}  // namespace Ku
