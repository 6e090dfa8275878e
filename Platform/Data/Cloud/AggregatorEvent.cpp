/*
 * Builds the JSON text in which pages receive an event, and holds the one source that fires events
 * to C++ code. Data that are already valid JSON go in unchanged, so the text 12 arrives as a
 * number; other text is quoted first.
 */
#include "Platform/Data/Cloud/AggregatorEvent.h"

#include "Platform/Base/Json.h"

#include <nlohmann/json.hpp>

namespace Ks::CloudBrowser {

HString AggregatorEventPackage::serialize() const {
    using nlohmann::json;
    const auto quoted = [&] { return json(data).dump(-1, ' ', false, json::error_handler_t::replace); };
    return serializeJson(event, json::accept(data) ? data : quoted(), complete, partial, failed);
}

HString AggregatorEventPackage::serializeJson(const HString& event, HString json, bool complete, bool partial,
                                              bool failed) {
    const JSONNode package;
    package["event"] = event;
    package["complete"] = complete;
    package["partial"] = partial;
    package["failed"] = failed;
    // The closing brace becomes a comma, so that `data` can follow as the last member: {…} turns
    // into {…,"data":[1]}.
    HString beginning = package.stringify();
    beginning.back() = ',';
    // The text is usually extended in place. New memory for a long list would cost much more time.
    json.append("}").insert(0, beginning + "\"data\":");
    return json;
}

AggregatorEventSource* AggregatorEventSource::get() {
    static auto* instance = new AggregatorEventSource;
    return instance;
}

}  // namespace Ks::CloudBrowser
