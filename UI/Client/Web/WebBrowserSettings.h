#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

namespace Ku {

/// How a browser shows its pages. The identifier is that of the handlers which receive the pages' messages;
/// without one, pages get no script object.
class WebBrowserSettings {
public:
    explicit WebBrowserSettings(const Ks::UniqueString* jsObjectIdentifier = nullptr)
        : jsObjectIdentifier(jsObjectIdentifier) {}

    /// Local pages may load addresses from the web.
    void enableRemoteURLFromLocalHtml(bool value) { remoteFromLocal = value; }
    /// Pages of different users keep their data apart.
    void setCacheHash(const Ks::HString& hash) { cacheHash = hash; }

    const Ks::UniqueString* jsObjectIdentifier;
    Ks::HString cacheHash;
    bool remoteFromLocal = false;
    bool showScrollBars = true;
    bool transparent = false;
    bool contextMenu = false;
    /// Nothing that pages keep outlives the browser.
    bool privateCookieStorage = false;
    /// What of the console goes into the log: 0 all, 1 warnings, 2 errors, above that nothing.
    int webLogConsole = 1;
};

}  // namespace Ku
