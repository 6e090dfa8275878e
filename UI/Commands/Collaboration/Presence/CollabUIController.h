#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/Collaboration.h"

#include <mutex>

namespace Ku {

/// Knows which designs the user still keeps for himself although their last version has arrived: their
/// reservation is about to be released.
class CollabUIController : public Ks::CloudFileStoreEventSite, public Ks::ReservationEventSite {
public:
    static CollabUIController* get();

    static bool hasPendingUnreserve(std::string_view lineage);
    static void removePendingUnreserve(std::string_view lineage);

private:
    CollabUIController();
    void fileUploadedInAnyThread(Ks::CloudFileStoreEvent& event) override;
    void onUnreserved(Ks::ReservationEvent& event) override;

    std::mutex mutex_;
    std::set<Ks::HString, std::less<>> pending_;
};

}  // namespace Ku
