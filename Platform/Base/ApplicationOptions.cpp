/*
 * Looks up an option first through the function that tests may set, then in the stored settings.
 */
#include "Platform/Base/ApplicationOptions.h"

#include "Platform/Base/Flags.h"

namespace Ks {

namespace {
std::atomic<ApplicationOptions::TryGetInterceptor> interceptor{nullptr};
}

ApplicationOptions* ApplicationOptions::get() {
    static auto* instance = new ApplicationOptions;
    return instance;
}

bool ApplicationOptions::tryGet(const IString& key, IString& value) {
    // The pointer is loaded once, so a change by another thread can't come between test and call.
    if (const auto supply = interceptor.load(); supply && supply(key, value))
        return true;
    const JSONRef stored = Settings::get()->value("options", ToHString(key));
    return stored.get(value);
}

void ApplicationOptions::setTryGetInterceptor(TryGetInterceptor function) {
    interceptor = function;
}

}  // namespace Ks
