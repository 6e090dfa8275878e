#pragma once

#include "Platform/Base/Status.h"

#include <functional>

namespace Ks {

/// Fetches a file piece by piece from a server outside the program, or from a file address. It goes through
/// the proxy that the environment names, and never carries the user's token.
struct FileDownload {
    /// The code of the error when the proxy wants another name or password.
    static constexpr const char* proxyAsks = "PROXY_LOGIN";

    HString url;
    /// How long the server may be silent, in seconds.
    int patience = 30;
    HString proxyUser, proxyPassword;
    /// Takes the next bytes. False ends the download with an error.
    std::function<bool(std::string_view)> receive;
    /// From 0 to 1, when the size is known.
    std::function<void(double)> progress;
    /// Asked at least once a second.
    std::function<bool()> isCancelled;

    /// Blocks until the end, so not for the user-interface thread.
    Status run() const;
};

}  // namespace Ks
