#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

namespace Ku {

/// The settings of a browser. The handlers with the identifier `jsObjectIdentifier` receive the messages of
/// its pages. Without an identifier, pages get no script object.
class WebBrowserSettings {
public:
    explicit WebBrowserSettings(const Ks::UniqueString* jsObjectIdentifier = nullptr)
        : jsObjectIdentifier(jsObjectIdentifier) {}

    /// Allows local pages to load addresses from the web.
    void enableRemoteURLFromLocalHtml(bool value) { remoteFromLocal = value; }
    /// Browsers with the same hash share the data that their pages store, such as cookies.
    void setCacheHash(const Ks::HString& hash) { cacheHash = hash; }

    const Ks::UniqueString* jsObjectIdentifier;
    Ks::HString cacheHash;
    bool remoteFromLocal = false;
    bool showScrollBars = true;
    bool transparent = false;
    bool contextMenu = false;
    /// Whether cookies and other data of the pages stay in memory, and are lost when the program ends. All
    /// browsers with this setting share them.
    bool privateCookieStorage = false;
    /// Which messages of the console are logged: 0 all, 1 warnings and errors, 2 only errors, above that
    /// none.
    int webLogConsole = 1;
};

}  // namespace Ku
