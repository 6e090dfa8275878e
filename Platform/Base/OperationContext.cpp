/*
 * Keeps a mutex-guarded list of running operations, each a type with a data pointer. Starting adds
 * an entry and ending removes one, so repeated starts of the same pair need as many ends.
 */
#include "Platform/Base/OperationContext.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Thread.h"

namespace Ks {

namespace {

struct Operations {
    std::mutex mutex;
    std::vector<std::pair<int, const void*>> running;
};

Operations& operations() {
    static auto& instance = *new Operations;
    return instance;
}

void log(const char* what, int type, std::wstring_view reason) {
    appLog(LogType::detail, "Operation " + std::to_string(type) + " " + what + ": " + ToHString(reason));
}

}  // namespace

void OperationContext::startOperation(int type, std::wstring_view reason, void* data) {
    {
        std::lock_guard lock(operations().mutex);
        operations().running.emplace_back(type, data);
    }
    log("started", type, reason);
}

void OperationContext::endOperation(int type, std::wstring_view reason, void* data) {
    {
        std::lock_guard lock(operations().mutex);
        auto& running = operations().running;
        // The latest equal entry is removed; an end without a matching start changes and logs
        // nothing.
        const auto last =
            std::find(running.rbegin(), running.rend(), std::pair<int, const void*>(type, data));
        if (last == running.rend())
            return;
        // `base()` points one past the entry: with the match at index 2, `last.base()` is 3 and
        // `std::next(last).base()` is 2.
        running.erase(std::next(last).base());
    }
    log("ended", type, reason);
}

bool OperationContext::isOperationActive(int type, const void* data) {
    std::lock_guard lock(operations().mutex);
    const auto& running = operations().running;
    return std::any_of(running.begin(), running.end(), [&](const auto& operation) {
        // Null `data` matches every operation of the type.
        return operation.first == type && (!data || operation.second == data);
    });
}

bool waitUnlessClosing(const std::function<bool()>& done, int milliseconds) {
    waitFor(
        [&] { return done() || OperationContext::isOperationActive(OperationContext::eApplicationClosing); },
        milliseconds);
    // Asks again, since closing may have ended the wait; `done` must bear another call after
    // returning true.
    return done();
}

}  // namespace Ks
