#pragma once

#include "Platform/Base/Http.h"

namespace Ks {

/// A request that a library above this one answers for the local service. Define it as a static object.
struct ServiceRoute {
    /// Runs on a thread of the server. `match` is the text that the first group of the pattern has matched.
    /// Returns JSON.
    using Handler = std::function<HTTPResponse(const HString& match, const HString& body)>;
    /// Whether a path needs no authorization, because it contains a key of its own.
    using Pass = std::function<bool(const HString& path)>;

    ServiceRoute(HTTPRequest::Method method, HString pattern, Handler handler, Pass pass = {})
        : method(method), pattern(std::move(pattern)), handler(std::move(handler)), pass(std::move(pass)) {
        all().push_back(this);
    }
    ~ServiceRoute() { std::erase(all(), this); }
    ServiceRoute(const ServiceRoute&) = delete;
    ServiceRoute& operator=(const ServiceRoute&) = delete;
    static std::vector<const ServiceRoute*>& all();

    const HTTPRequest::Method method;
    const HString pattern;
    const Handler handler;
    const Pass pass;
};

}  // namespace Ks
