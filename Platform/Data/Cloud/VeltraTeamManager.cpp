/*
 * Picks the gateway address and asks the service whether public links are allowed, keeping the
 * last answer for the cached getter.
 */
#include "Platform/Data/Cloud/VeltraTeamManager.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

VeltraTeamManager* VeltraTeamManager::get() {
    static auto* instance = new VeltraTeamManager;
    return instance;
}

HString VeltraTeamManager::gatewayAddress() {
    const HString gateway = ApplicationOptions::getVeltraTeamGatewayEndpoint();
    const HString service = ToHString(CloudOptionGroup::get()->homePageURL());
    // If both are empty, the result is empty rather than a lone slash.
    return gateway.empty() && !service.empty() ? service + "/" : gateway;
}

bool VeltraTeamManager::getPublicShareStatus() {
    if (LocalService::get()->answer("hubs").isError())
        return publicShare_;
    const auto hub = CloudBrowser::Browser::get()->currentTenant();
    // Having no current hub counts as not shared.
    return publicShare_ = hub && !hub->isReadOnly();
}

}  // namespace Ks
