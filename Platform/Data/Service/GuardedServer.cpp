/*
 * Runs an HTTP server on the local address, with one thread and one request for each connection.
 * The library hands an accepted socket to `process_and_close_socket`, which adds a `Connection` to
 * the list and starts `serve` for it. A connection begins with tight limits for bytes and time,
 * and `admit` widens them once the admission function has agreed to the request. `mutex_` guards
 * the list, and the destructor waits until each thread has removed its own entry.
 */
#include "Platform/Data/Service/GuardedServer.h"

#include <QtCore/QDeadlineTimer>

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace Ks {

namespace {

constexpr const char* host = "127.0.0.1";
constexpr std::size_t largestHeaders = 32 << 10, largestBody = 64 << 20;
constexpr auto timeForHeaders = 5s, timeForRequest = 60s;
constexpr std::ptrdiff_t mostStrangers = 64;

/// Runs tasks on the calling thread, since each connection has its own thread.
class NoQueue : public httplib::TaskQueue {
    // Blocks the accepting thread only briefly, since the task just starts another thread.
    void enqueue(std::function<void()> task) override { task(); }
    void shutdown() override {}
};

}  // namespace

/// A connection for one request and its response, with limits for bytes and time.
class GuardedServer::Connection : public httplib::Stream {
public:
    // Takes over the socket, which the destructor closes.
    explicit Connection(socket_t socket) : socket_(socket) {}
    ~Connection() override { ::close(socket_); }

    // Runs on the connection's own thread, so the byte count and the deadline need no lock. The
    // body's allowance is added to what the headers left over.
    void admit() {
        admitted_ = true;
        bytesLeft_ += largestBody;
        deadline_.setRemainingTime(timeForRequest);
    }
    // A dropped connection stays in the list until its thread ends. It no longer counts, so the
    // next one is dropped instead of the same one again.
    bool isStranger() const { return !admitted_ && !dropped_; }
    /// Wakes the connection's thread, whose reads and writes then fail.
    void drop() {
        // Shuts the socket down but doesn't close it. The thread may still use the descriptor,
        // whose number could otherwise already belong to a new connection.
        dropped_ = true;
        ::shutdown(socket_, SHUT_RDWR);
    }

    // Bytes in `buffer_` have left the socket, so `poll` wouldn't report them.
    bool is_readable() const override { return !unread_.empty() || isReady(POLLIN); }
    bool is_writable() const override { return isReady(POLLOUT); }

    ssize_t read(char* target, std::size_t size) override {
        if (unread_.empty()) {
            const ssize_t received = bytesLeft_ > 0 && isReady(POLLIN)
                                         ? ::recv(socket_, buffer_, std::min(sizeof buffer_, bytesLeft_), 0)
                                         : -1;
            if (received <= 0)
                return received;
            unread_ = {buffer_, std::size_t(received)};
            bytesLeft_ -= unread_.size();
        }
        // The rest waits for the next call: if 500 bytes came in and 1 is wanted, 499 stay in
        // `unread_`.
        const std::size_t count = unread_.copy(target, size);
        unread_.remove_prefix(count);
        return ssize_t(count);
    }

    ssize_t write(const char* source, std::size_t size) override {
        // A large file may take longer, as long as the client keeps reading.
        if (admitted_)
            deadline_.setRemainingTime(timeForRequest);
        for (std::size_t done = 0; done < size;) {
            // The flags keep a closed connection from raising a signal that would end the program,
            // and keep `send` from blocking past the deadline.
            const ssize_t sent =
                isReady(POLLOUT) ? ::send(socket_, source + done, size - done, MSG_NOSIGNAL | MSG_DONTWAIT)
                                 : -1;
            if (sent < 0)
                return -1;
            done += std::size_t(sent);
        }
        return ssize_t(size);
    }

    void get_remote_ip_and_port(std::string& ip, int& port) const override {
        describe(::getpeername, ip, port);
    }
    void get_local_ip_and_port(std::string& ip, int& port) const override {
        describe(::getsockname, ip, port);
    }
    socket_t socket() const override { return socket_; }

private:
    bool isReady(short event) const {
        pollfd watched{socket_, event, 0};
        // `poll` can also end early because of a signal, so it is repeated for the time that
        // remains.
        while (!deadline_.hasExpired()) {
            if (::poll(&watched, 1, int(deadline_.remainingTime())) > 0)
                return true;
        }
        return false;
    }

    void describe(decltype(::getpeername) ask, std::string& ip, int& port) const {
        sockaddr_in address{};
        socklen_t size = sizeof address;
        ask(socket_, reinterpret_cast<sockaddr*>(&address), &size);
        ip = ::inet_ntoa(address.sin_addr);
        port = ntohs(address.sin_port);
    }

    const socket_t socket_;
    std::atomic<bool> admitted_{false}, dropped_{false};
    std::size_t bytesLeft_ = largestHeaders;
    QDeadlineTimer deadline_{timeForHeaders};
    char buffer_[8 << 10];
    std::string_view unread_;
};

// The handler in the constructor gets only the request and the response. It runs on the thread of
// `serve` and finds its connection here.
thread_local GuardedServer::Connection* GuardedServer::current_ = nullptr;

GuardedServer::GuardedServer(Admission admission) {
    new_task_queue = [] { return new NoQueue; };
    // The library's default would let other sockets use the same port. This option only lets a restarted
    // program have it at once.
    set_socket_options([](socket_t socket) {
        const int yes = 1;
        ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    });
    set_tcp_nodelay(true);
    set_payload_max_length(largestBody);
    // The library calls this after reading the headers and before the body, so a refused request
    // never gets the larger limits.
    set_pre_routing_handler([admission = std::move(admission)](const auto& request, auto& response) {
        if (!admission(request, response))
            return HandlerResponse::Handled;
        current_->admit();
        return HandlerResponse::Unhandled;
    });
}

// The order matters: once the listener has ended, no connection can be added. Waiting releases the
// lock, so that the threads can remove their entries.
GuardedServer::~GuardedServer() {
    stop();
    if (listener_.joinable())
        listener_.join();
    std::unique_lock lock(mutex_);
    for (Connection& connection : connections_)
        connection.drop();
    ended_.wait(lock, [this] { return connections_.empty(); });
}

int GuardedServer::start(int wanted) {
    // With 0, the system picks a free port. The result is 0 if no port could be bound.
    const int port = wanted == 0 ? bind_to_any_port(host) : bind_to_port(host, wanted) ? wanted : 0;
    if (port <= 0)
        return 0;
    // The library's default of five waiting connections is not enough for a page that loads all its files at
    // once.
    ::listen(svr_sock_, SOMAXCONN);
    listener_ = std::thread([this] { listen_after_bind(); });
    // Waits until the server runs, since `stop` has no effect before.
    while (!is_running() && svr_sock_ != INVALID_SOCKET)
        std::this_thread::yield();
    return port;
}

bool GuardedServer::process_and_close_socket(socket_t socket) {
    const std::lock_guard lock(mutex_);
    if (std::ranges::count_if(connections_, &Connection::isStranger) >= mostStrangers) {
        const auto oldest = std::ranges::find_if(connections_, &Connection::isStranger);
        // `admit` doesn't take the lock, so the last stranger may have been admitted since the
        // count.
        if (oldest != connections_.end())
            oldest->drop();
    }
    // In a list, the iterator stays valid while other threads remove their entries.
    std::thread(&GuardedServer::serve, this, connections_.emplace(connections_.end(), socket)).detach();
    return true;
}

void GuardedServer::serve(std::list<Connection>::iterator connection) {
    current_ = &*connection;
    bool closed = false;
    process_request(*connection, true, closed, nullptr);
    const std::lock_guard lock(mutex_);
    connections_.erase(connection);
    // Notifies under the lock. Otherwise the destructor could see the empty list and destroy
    // `ended_` before this call.
    ended_.notify_all();
}

}  // namespace Ks
