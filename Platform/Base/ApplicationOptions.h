#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Fixed options of the installation, from its settings file: addresses of services, the kind of
/// installation.
class ApplicationOptions {
public:
    /// With such a function, automated tests supply values in place of the settings file. There is at most
    /// one.
    using TryGetInterceptor = bool (*)(const IString& key, IString& value);

    static ApplicationOptions* get();

    /// Returns false when the option doesn't exist. Then `value` doesn't change.
    static bool tryGet(const IString& key, IString& value);
    static IString tryGet(const IString& key) {
        IString value;
        tryGet(key, value);
        return value;
    }
    static bool hasKey(const IString& key) {
        IString ignored;
        return tryGet(key, ignored);
    }
    static void setTryGetInterceptor(TryGetInterceptor interceptor);

    static bool isProductionConfig() { return tryGet(L"configuration") == L"production"; }
    static bool isTeamHub() { return tryGet(L"teamHub") == L"true"; }
    /// Whether the settings file says that no user can answer questions. Automated runs don't set this.
    static bool isNoInteractiveUser() { return tryGet(L"noInteractiveUser") == L"true"; }

    static HString getVeltraTeamEndpoint() { return ToHString(tryGet(L"veltraTeamEndpoint")); }
    static HString getVeltraTeamGatewayEndpoint() { return ToHString(tryGet(L"veltraTeamGatewayEndpoint")); }
};

/// Whether this program was built for its developers.
constexpr bool isDevBuild() {
#ifdef NDEBUG
    return false;
#else
    return true;
#endif
}

namespace Utility::VeltraDM {
inline HString getVeltraDMUrl() {
    return ToHString(ApplicationOptions::tryGet(L"veltraDMUrl"));
}
}  // namespace Utility::VeltraDM

}  // namespace Ks
