/*
 * Owns the controller of a page and decides when its window opens and goes away. showDialog stores
 * the input before it shows the page, the start of an ordinary command hides the window, and
 * closing the application destroys the controller.
 */
#include "UI/Commands/CDE/CDEWebControllerBaseMgr.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Framework/Command.h"

namespace Ku {

static const Ks::InterfaceRegister registration(CDECacheWebViewerTask::interfaceId());

CDEWebControllerBaseMgr::CDEWebControllerBaseMgr(std::unique_ptr<CDEWebController> controller)
    : controller_(std::move(controller)), commandsThatSkipHiding_{L"SelectCommand", L"CyclonSaveCommand"} {
    CommandEventSource::get()->subscribe(this);
    ApplicationEventSource::get()->subscribe(this);
}

CDEWebControllerBaseMgr::~CDEWebControllerBaseMgr() = default;

bool CDEWebControllerBaseMgr::showDialog(const Ks::HString& inputJson) {
    if (!controller_)
        return false;
    controller_->setInput(inputJson);
    return controller_->showDialog(true);
}

void CDEWebControllerBaseMgr::commandPreBegin(CommandEvent& event) {
    // The tests below read both the command and its definition, so an event that lacks one is
    // ignored.
    if (!controller_ || !controller_->isDialogVisible() || !event.command() || !event.commandDefinition())
        return;
    if (event.command()->commandType() == CommandBase::ordinary &&
        !event.commandDefinition()->isInCommandGroup(CommandGroup::CameraGroup) &&
        !commandsThatSkipHiding_.contains(event.commandDefinition()->id()))
        controller_->hideDialog();
}

void CDEWebControllerBaseMgr::applicationClosing(ApplicationEvent& event) {
    // Acts before the application closes. From then on controller_ is null, which showDialog and
    // commandPreBegin allow for.
    if (event.timing() == Ks::Event::before)
        controller_.reset();
}

bool CDECacheWebViewerTask::onExecute() {
    if (manager_)
        manager_->cacheDialog();
    else
        KS_BUG("No page's window to make ahead");
    return true;
}

}  // namespace Ku
