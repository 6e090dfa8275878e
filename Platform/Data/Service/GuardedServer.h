#pragma once

#include <httplib.h>

#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

namespace Ks {

/// An HTTP server that unknown clients can neither overload nor block. Until its request is admitted, a
/// connection gets a few kilobytes and a few seconds, and is dropped in favour of newer ones. The body of a
/// refused request is never read.
class GuardedServer : public httplib::Server {
public:
    /// Decides from its headers whether a request is admitted. If not, writes the reason into the response.
    using Admission = std::function<bool(const httplib::Request&, httplib::Response&)>;

    explicit GuardedServer(Admission admission);
    ~GuardedServer() override;

    /// Starts the server at this port of the machine; 0 stands for any free port. Returns the port, or 0 on
    /// failure.
    int start(int port = 0);

private:
    class Connection;

    bool process_and_close_socket(socket_t socket) override;
    void serve(std::list<Connection>::iterator connection);

    std::thread listener_;
    std::mutex mutex_;
    std::condition_variable ended_;
    /// The oldest first.
    std::list<Connection> connections_;
    static thread_local Connection* current_;
};

}  // namespace Ks
