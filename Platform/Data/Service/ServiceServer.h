#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// The HTTP server of the local service, for web pages and requests on this machine only. It answers clients
/// that have the key of this run: the program's own requests, which send it as their authorization,
/// and browsers that were opened with a signed address. A `ServiceRoute` can also accept addresses that
/// contain a key of their own. Pages of other origins are refused.
class ServiceServer {
public:
    static ServiceServer* get();

    /// "http://127.0.0.1:…" without a slash at the end. The first call starts the server. Empty when it can't
    /// start.
    HString address();
    /// The address of one of the application's pages, such as "sign-in/index.html".
    HString pageAddress(const HString& page) { return address() + "/pages/" + page; }
    /// Adds a key to an address, so that a browser can open it once. The address of a page that this server
    /// doesn't have is returned without a key. Never log or store the result.
    HString signedAddress(const HString& address);
    /// The value of the "Authorization" header for an address; empty for other servers.
    HString authorization(const HString& address) const;
    void stop();

private:
    ServiceServer();
    struct Data;
    Data* const data_;
};

}  // namespace Ks
