/*
 * Holds one simulated condition of the service for the whole process and lets every initialized
 * `ServicesHealthStatus` compare it with what it knew before. Objects ask at intervals through
 * `queryHDS`, and at once when `condition` replaces the state. A mutex guards the condition and
 * the set of clients, while each object keeps its own results in atomics. A condition for the next
 * start travels through a file.
 */
#include "Platform/Data/Session/ServicesHealthStatus.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Service/LocalService.h"

#include <mutex>
#include <set>

namespace Ks {

namespace {

std::filesystem::path fileForStart() {
    return PathInfo::userDataDirectoryLocal() / "service-at-start.json";
}

struct Service {
    // Runs at the first use of `service()`. The file is removed after reading, so its condition
    // holds for one start only; without it, the health is `good`.
    Service() {
        const JSONNode kept = readJSONFile(fileForStart());
        if (!kept.exists("health"))
            return;
        condition = {kept["health"].asInt(), kept["maintenanceTime"].asHString(),
                     kept["asksToWait"].asBool()};
        std::error_code ignored;
        std::filesystem::remove(fileForStart(), ignored);
    }
    std::mutex mutex;
    ServicesHealthStatus::Condition condition;
    std::set<ServicesHealthStatus*> clients;
};

Service& service() {
    static auto* instance = new Service;
    return *instance;
}

}  // namespace

ServicesHealthStatus::~ServicesHealthStatus() {
    if (schedule_)
        Utility::Scheduler::get()->removeIntervalSchedule(schedule_);
    const std::lock_guard lock(service().mutex);
    service().clients.erase(this);
}

void ServicesHealthStatus::initialize(int milliseconds) {
    {
        const std::lock_guard lock(service().mutex);
        // Registered before the first query, so a condition set in between isn't missed.
        service().clients.insert(this);
    }
    schedule_ = Utility::Scheduler::get()->addIntervalSchedule([this] { queryHDS(); }, "HealthOfTheService",
                                                               milliseconds);
    queryHDS();
}

bool ServicesHealthStatus::queryHDS(bool atStart) {
    if (!LocalService::get()->answersAtOnce("health")) {
        int unknown = notAsked;
        // Replaces only `notAsked`. A state that was known before, such as `degraded`, remains
        // when the service stops answering.
        health_.compare_exchange_strong(unknown, noAnswer);
        return false;
    }
    Condition now;
    {
        const std::lock_guard lock(service().mutex);
        now = service().condition;
    }
    // Points to the name kept by `UniqueString`, since `now` ends with this call.
    maintenanceTime_ =
        now.maintenanceTime.empty() ? nullptr : &UniqueString::find(now.maintenanceTime)->name();
    // Waiting begins only with `atStart`, and then lasts until a query finds that the service no
    // longer asks for it.
    const bool wasWaiting = waiting_.exchange(now.asksToWait && (atStart || waiting_));
    const int before = health_.exchange(now.health);
    if (waiting_ && !wasWaiting)
        onStartupDelay();
    // The first answer isn't a change: from `noAnswer` to `good` reports nothing, from `good` to
    // `outage` does. The end of waiting is reported even with the same health.
    if ((before > noAnswer && before != now.health) || (wasWaiting && !waiting_))
        onHealthStatusChanged(now.health);
    return true;
}

void ServicesHealthStatus::condition(const Condition& condition) {
    std::set<ServicesHealthStatus*> clients;
    {
        const std::lock_guard lock(service().mutex);
        service().condition = condition;
        // Copied because `queryHDS` locks the same mutex, which would deadlock if it were still
        // held.
        clients = service().clients;
    }
    for (auto* client : clients)
        client->queryHDS();
}

Status ServicesHealthStatus::conditionAtStart(const Condition& condition) {
    const JSONNode kept;
    kept["health"] = condition.health;
    kept["maintenanceTime"] = condition.maintenanceTime;
    kept["asksToWait"] = condition.asksToWait;
    return FileUtil::writeFile(fileForStart(), kept.stringify());
}

}  // namespace Ks
