/*
 * Turns the hub document into a list of items and picks single hubs from it by edition, status or
 * creator. The list keeps the order of the document, which decides what the searches for a first
 * hub return. The results are shared pointers, so a hub stays usable after the list is gone.
 * Separately, `refreshHubs` has a pool thread update the browser's list and waits a limited time
 * for it.
 */
#include "UI/Commands/Cloud/Session/HubsData.h"

#include "Platform/Base/Json.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"

#include <charconv>
#include <future>

namespace Ku {

HubsData::HubsData(const Ks::HString& json) {
    const Ks::JSONNode document(json);
    for (const Ks::JSONRef& hub : document["success"]["body"]["objects"].children()) {
        auto item = std::make_shared<HubItem>();
        item->hubId = hub["hubId"].asHString();
        item->creationTime = hub["creationTime"].asHString();
        item->creatorGuid = hub["creator"]["guid"].asHString();
        item->name = hub["name"].asIString();
        item->edition = hub["edition"].asHString();
        item->product = hub["product"].asHString();
        item->status = hub["status"].asHString();
        item->href = hub["links"]["link"]["href"].asHString();
        item->phrOutcome = hub["phrOutcome"].asHString();
        items_.push_back(std::move(item));
    }
}

HubsData::Item HubsData::personalHub() const {
    const auto found = std::find_if(items_.begin(), items_.end(),
                                    [](const Item& item) { return item->edition == "personal"; });
    return found == items_.end() ? nullptr : *found;
}

HubsData::Item HubsData::firstActiveBusinessHub() const {
    const auto found = std::find_if(items_.begin(), items_.end(), [](const Item& item) {
        return item->edition == "business" && item->status == "Active";
    });
    return found == items_.end() ? nullptr : *found;
}

HubsData::Item HubsData::primaryHub() const {
    const Item personal = personalHub();
    return personal ? personal : firstActiveBusinessHub();
}

HubsData::Item HubsData::firstInSetup() const {
    const auto found = std::find_if(items_.begin(), items_.end(), [](const Item& item) {
        // Ignores case, unlike the comparison with "Active" in `firstActiveBusinessHub`, which is
        // exact.
        return Ks::Strings::equalIgnoringCase(Ks::ToIString(item->status), L"setup");
    });
    return found == items_.end() ? nullptr : *found;
}

HubsData::Item HubsData::oldestOwnHub() const {
    Ks::IString user;
    Ks::BaseAuth::globalInstance()->getUserId(user);
    const Ks::HString self = Ks::ToHString(user);
    Item oldest;
    auto oldestTime = std::numeric_limits<std::int64_t>::max();
    for (const Item& item : items_) {
        const Ks::HString& text = item->creationTime;
        std::int64_t time = 0;
        // Empty text, text that doesn't start with a number and values beyond 64 bits give an
        // error, so such a hub is skipped.
        const bool isNumber = std::from_chars(text.data(), text.data() + text.size(), time).ec == std::errc();
        // With `>=`, the first of several equally old hubs wins: of the times 500, 300 and 300,
        // the second hub is returned.
        if (item->creatorGuid != self || !isNumber || time >= oldestTime)
            continue;
        oldest = item;
        oldestTime = time;
    }
    return oldest;
}

void refreshHubs() {
    constexpr int patience = 2000;
    // Shared with the task, because the task may finish after the wait has ended and this function
    // has returned. The promise must still exist then. The future comes from a promise, so its
    // destructor doesn't wait for the task.
    const auto request = std::make_shared<std::promise<void>>();
    const std::future<void> answer = request->get_future();
    Ks::ThreadPool::sharedThreadPool()->pushQuestion([request] {
        Ks::CloudBrowser::Browser::get()->getLatestTenants();
        request->set_value();
    });
    Ks::waitFor([&] { return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready; },
                patience);
}

}  // namespace Ku
