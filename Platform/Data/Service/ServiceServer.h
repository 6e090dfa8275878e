#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// The local service's door for web pages and HTTP requests, on this machine only.
///
/// It answers whoever has the key of this run: requests of the program, which carry it as their
/// authorization, and browsers that came through a signed address. Nothing else, and no page of another
/// origin.
class ServiceServer {
public:
    static ServiceServer* get();

    /// "http://127.0.0.1:…" without a slash at its end. The server starts with the first call; empty: it
    /// can't.
    HString address();
    /// Where a page of the application is: "home/index.html".
    HString pageAddress(const HString& page) { return address() + "/pages/" + page; }
    /// The same address with a key that opens it once. Never write it anywhere.
    HString signedAddress(const HString& address);
    /// The value of the "Authorization" header for an address; empty for those of others.
    HString authorization(const HString& address) const;
    void stop();

private:
    ServiceServer();
    struct Data;
    Data* const data_;
};

}  // namespace Ks
