#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"

#include <QtCore/QList>
#include <QtCore/QString>

#include <atomic>
#include <functional>
#include <shared_mutex>

namespace Ku {

/// Stores the list of hubs to which the signed-in user is invited.
class TeamHubService : public Ks::CloudFileStoreEventSite {
public:
    struct HubEntry {
        QString name;
        QString detailsUrl;
        QString id;
        QString hubOwnerEmail;
        bool operator==(const HubEntry&) const = default;
    };
    using Hubs = QList<HubEntry>;

    static TeamHubService* get();
    ~TeamHubService() override;

    /// Requests the list from the service. The callback is called later on the user-interface thread. If the
    /// list has changed, an event is fired, too. `tag` names the caller in the log.
    void getRecommendedHubsAsync(const Ks::HString& tag, std::function<void(const Hubs&)> callback = {});
    Hubs recommendedHubs() const;

    /// Reads the list from the service's answer. Returns nothing if the answer contains no list. `gateway`
    /// tells that the answer comes from the gateway for teams, which sends a list of links for each hub.
    static std::optional<Hubs> read(const Ks::HString& answer, bool gateway);

    void userAuthenticated(Ks::CloudFileStoreEvent&) override;

private:
    TeamHubService();
    static Ks::HString getRecommendedHubsReq(const Ks::HString& tag);
    void refresh(const Ks::HString& tag);

    mutable std::shared_mutex mutex_;
    Hubs hubs_;
    /// The number of the last request, and the number of the request that `hubs_` answers.
    std::atomic<int> asked_ = 0;
    int known_ = 0;
};

}  // namespace Ku
