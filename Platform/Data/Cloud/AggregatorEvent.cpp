#include "Platform/Data/Cloud/AggregatorEvent.h"

#include "Platform/Base/Json.h"

#include <nlohmann/json.hpp>

namespace Ks::CloudBrowser {

HString AggregatorEventPackage::serialize() const {
    // JSON data are inserted as text, since parsing and writing long lists again would be slow.
    const bool isJSON = nlohmann::json::accept(data);
    const JSONNode package;
    package["event"] = event;
    if (!isJSON)
        package["data"] = data;
    package["complete"] = complete;
    package["partial"] = partial;
    package["failed"] = failed;
    HString text = package.stringify();
    if (isJSON) {
        text.pop_back();
        text.reserve(text.size() + data.size() + 16);
        text.append(",\"data\":").append(data).append("}");
    }
    return text;
}

AggregatorEventSource* AggregatorEventSource::get() {
    static auto* instance = new AggregatorEventSource;
    return instance;
}

}  // namespace Ks::CloudBrowser
