/*
 * Works through a queue of offered materials, which are counted but not stored, with one
 * background request at a time. New offers, switching the downloads on and each successful arrival
 * lead to downloadNext, which starts the next request if it may. The text command feeds this queue
 * and returns the counts.
 */
#include "Platform/Data/Cloud/ExchangeMaterialManager.h"

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DefaultMaterial.h"

namespace Ks {

ExchangeMaterialManager* ExchangeMaterialManager::GetInstance() {
    static auto* instance = new ExchangeMaterialManager;
    return instance;
}

void ExchangeMaterialManager::EnableDownload(bool enable) {
    enabled_ = enable;
    downloadNext();
}

// The running request goes on, but the higher round_ makes its callback return early. Its material
// is still in waiting_, which only falls on arrival.
void ExchangeMaterialManager::CancelDownloadMaterials() {
    ++round_;
    running_ = false;
}

void ExchangeMaterialManager::offer(int materials) {
    waiting_ += materials;
    downloadNext();
}

HString ExchangeMaterialManager::state() const {
    return (enabled_ ? "on: " : "off: ") + std::to_string(downloaded_) + " downloaded, " +
           std::to_string(waiting_) + " waiting";
}

void ExchangeMaterialManager::downloadNext() {
    // The exchange comes last, so that running_ isn't set when there is nothing to start.
    if (!enabled_ || waiting_ == 0 || std::exchange(running_, true))
        return;
    const auto arrived = [this, round = round_](const Status& status) {
        if (round != round_)
            return;
        running_ = false;
        // The material stays in waiting_, and nothing is retried until the next offer or
        // EnableDownload.
        if (status.isError())
            return;
        --waiting_;
        ++downloaded_;
        if (waiting_ == 0)
            DefaultMaterialOptionGroup::get()->isDownloadingDefaultMaterial(false);
        downloadNext();
    };
    CloudBrowser::Browser::get()->laterOnline(
        "materials", [] { return Status(); }, arrived);
}

static const TextCommandFunction materials(
    "Service", "Materials",
    "The service offers new materials; with /default, the user's choice for new bodies is among them. Tells "
    "how their downloads stand.",
    "Service.Materials [count] [/default]", [](const TextCommandParameters& parameters) {
        auto* const manager = ExchangeMaterialManager::GetInstance();
        if (parameters.hasFlag("default") && parameters.parameterAsInt(0) > 0)
            DefaultMaterialOptionGroup::get()->isDownloadingDefaultMaterial(true);
        // A negative count would shrink the queue, so -5 becomes 0.
        if (parameters.parameters() > 0)
            manager->offer(std::clamp(parameters.parameterAsInt(0), 0, 10'000));
        return TextCommandResult(0, ToIString(manager->state()));
    });

}  // namespace Ks
