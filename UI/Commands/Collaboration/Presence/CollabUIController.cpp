#include "UI/Commands/Collaboration/Presence/CollabUIController.h"

#include "Platform/Base/Utility.h"

namespace Ku {

static const Ks::Initializer listen("CollabUIController", [] { CollabUIController::get(); });

CollabUIController* CollabUIController::get() {
    static CollabUIController instance;
    return &instance;
}

CollabUIController::CollabUIController() {
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    Ks::ReservationEventSource::get()->subscribe(this);
}

bool CollabUIController::hasPendingUnreserve(std::string_view lineage) {
    const std::lock_guard lock(get()->mutex_);
    return get()->pending_.contains(lineage);
}

void CollabUIController::removePendingUnreserve(std::string_view lineage) {
    const std::lock_guard lock(get()->mutex_);
    get()->pending_.erase(Ks::HString(lineage));
}

void CollabUIController::fileUploadedInAnyThread(Ks::CloudFileStoreEvent& event) {
    const std::lock_guard lock(mutex_);
    pending_.insert(Ks::ToHString(event.getLineageUri()));
}

void CollabUIController::onUnreserved(Ks::ReservationEvent& event) {
    for (const auto& [lineage, user] : event.reservations)
        removePendingUnreserve(lineage);
}

}  // namespace Ku
