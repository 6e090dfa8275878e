#pragma once

#include "Platform/Base/Status.h"

#include <functional>

namespace Ks {

/// Fetches a file piece by piece from a server outside the program, or from a file address. It goes through
/// the proxy that the environment names, and never carries the service's key.
struct FileDownload {
    /// The code of the error when the proxy wants a user name and password, or has refused the given ones.
    static constexpr const char* proxyAsks = "PROXY_LOGIN";

    HString url;
    /// The download fails when the server sends nothing for this many seconds.
    int patience = 30;
    HString proxyUser, proxyPassword;
    /// Called with the next bytes. If it returns false, the download ends with an error.
    std::function<bool(std::string_view)> receive;
    /// Called with the progress from 0 to 1, if the size is known.
    std::function<void(double)> progress;
    /// Called at least once a second.
    std::function<bool()> isCancelled;

    /// Returns when the download has ended, so don't call it on the user-interface thread.
    Status run() const;
};

}  // namespace Ks
