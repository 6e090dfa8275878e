#include "Platform/Data/Cloud/AggregatorEvent.h"

#include "Platform/Base/Json.h"

namespace Ks::CloudBrowser {

HString AggregatorEventPackage::serialize() const {
    JSONNode package;
    package["event"] = event;
    const JSONNode value(data);
    if (value.isValid())
        package["data"] = value;
    else
        package["data"] = data;
    package["complete"] = complete;
    package["partial"] = partial;
    package["failed"] = failed;
    return package.stringify();
}

AggregatorEventSource* AggregatorEventSource::get() {
    static auto* instance = new AggregatorEventSource;
    return instance;
}

}  // namespace Ks::CloudBrowser
