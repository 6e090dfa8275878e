#pragma once

#include <httplib.h>

#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

namespace Ks {

/// An HTTP server that strangers can neither fill nor stall. Until its request is admitted, a connection gets
/// a few kilobytes and a few seconds, and gives way to newer ones; the body of a refused request is never
/// read.
class GuardedServer : public httplib::Server {
public:
    /// Decides from the headers. A refusal is written into the response.
    using Admission = std::function<bool(const httplib::Request&, httplib::Response&)>;

    explicit GuardedServer(Admission admission);
    ~GuardedServer() override;

    /// Starts to serve at this port of the machine, or at any free one, and returns it; 0 when it can't.
    int start(int port = 0);

private:
    class Connection;

    bool process_and_close_socket(socket_t socket) override;
    void serve(std::list<Connection>::iterator connection);

    std::thread listener_;
    std::mutex mutex_;
    std::condition_variable ended_;
    /// Oldest first.
    std::list<Connection> connections_;
    static thread_local Connection* current_;
};

}  // namespace Ks
