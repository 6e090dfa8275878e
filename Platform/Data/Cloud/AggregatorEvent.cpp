#include "Platform/Data/Cloud/AggregatorEvent.h"

#include "Platform/Base/Json.h"

#include <nlohmann/json.hpp>

namespace Ks::CloudBrowser {

HString AggregatorEventPackage::serialize() const {
    // Long lists would take long to be read and written again, so their text goes in as it is.
    const bool isJSON = nlohmann::json::accept(data);
    const JSONNode package;
    package["event"] = event;
    if (!isJSON)
        package["data"] = data;
    package["complete"] = complete;
    package["partial"] = partial;
    package["failed"] = failed;
    HString text = package.stringify();
    if (isJSON)
        text.insert(text.size() - 1, ",\"data\":" + data);
    return text;
}

AggregatorEventSource* AggregatorEventSource::get() {
    static auto* instance = new AggregatorEventSource;
    return instance;
}

}  // namespace Ks::CloudBrowser
