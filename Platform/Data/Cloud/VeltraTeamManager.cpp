#include "Platform/Data/Cloud/VeltraTeamManager.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

VeltraTeamManager* VeltraTeamManager::get() {
    static auto* instance = new VeltraTeamManager;
    return instance;
}

bool VeltraTeamManager::getPublicShareStatus() {
    if (LocalService::get()->answer("hubs").isError())
        return publicShare_;
    const auto hub = CloudBrowser::Browser::get()->currentTenant();
    return publicShare_ = hub && !hub->isReadOnly();
}

}  // namespace Ks
