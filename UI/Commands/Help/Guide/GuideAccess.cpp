#include "UI/Commands/Help/Guide/GuideAccess.h"

#include "Platform/Base/Http.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/Support/Localized.h"

using namespace std::chrono_literals;

namespace Ku::Commands {

static Ks::IString problemWith(const Ks::HTTPResponse& response, const Ks::IString& address) {
    if (response.getData() == "INTERNET_DISCONNECTED")
        return L"Unexpected problems with internet connection";
    if (response.isOk())
        return {};
    const Ks::IString curl =
        response.getError() ? withArguments(L" (curlErrorCode: %1%)", {std::to_wstring(response.getError())})
                            : L"";
    return withArguments(L"Response from %1% ends with code %2%",
                         {address, std::to_wstring(response.getCode())}) +
           curl;
}

GuideAccess::GuideAccess(std::function<void(bool)> tell) : tell_(std::move(tell)) {
    timer_.setInterval(20s);
    timer_.callOnTimeout(this, &GuideAccess::ask);
}

void GuideAccess::start() {
    timer_.start();
    ask();
}

void GuideAccess::ask() {
    if (!Ks::OnlineStatusController::get()->isOnline() || isWaiting_ ||
        Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit))
        return;
    isWaiting_ = true;
    const Ks::IString address = GuideLoader::configuredGuideUrl() + L"version";
    Ks::HTTPRequest request;
    request.setURL(address);
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setTimeout(40'000);
    request.setThreadName("VGC::checkVeltraGuideAvailability");
    request.setCallback([self = QPointer(this), address](const Ks::HTTPResponse& response) {
        if (!self)
            return;
        self->isWaiting_ = false;
        const Ks::IString problem = problemWith(response, address);
        if (problem.empty())
            self->stop();
        else if (!std::exchange(self->isErrorReported_, true))
            reportError(problem);
        self->tell_(problem.empty());
    });
    Ks::HTTPClient().queueRequest(std::move(request));
}

void GuideAccess::reportError(const Ks::IString& message) {
    if (!InsightsManager::get()->featureEnabled())
        return;
    Ks::Analytics::Report report(L"GuideErrorState");
    report.addAttribute(L"state", L"critical");
    report.addAttribute(L"reason", L"VeltraGuideController::load");
    report.addAttribute(L"message", message);
    report.addAttribute(L"workspace", SessionMgr::get()->activeWorkspaceName());
    AnalyticsMgr::get()->track(report);
}

}  // namespace Ku::Commands
