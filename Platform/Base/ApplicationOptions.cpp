#include "Platform/Base/ApplicationOptions.h"

#include "Platform/Base/CommandLine.h"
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
    if (const auto supply = interceptor.load(); supply && supply(key, value))
        return true;
    const HString name = ToHString(key);
    if (const auto given = CommandLineMgr::get()->option(name)) {
        value = ToIString(*given);
        return true;
    }
    const JSONRef stored = Settings::get()->value("options", name);
    return stored.get(value);
}

void ApplicationOptions::setTryGetInterceptor(TryGetInterceptor function) {
    interceptor = function;
}

}  // namespace Ks
