#pragma once

#include <sys/types.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

namespace Tests {

/// While this object exists, each program that reads exact geometry is ended as soon as it runs, as if the
/// system ended all programs of the session.
class EndedReaders {
public:
    bool any() const { return any_; }

private:
    void run(const std::stop_token& isOver) {
        while (!isOver.stop_requested()) {
            for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
                std::ifstream children(thread.path() / "children");
                for (pid_t child = 0; children >> child;) {
                    std::string name;
                    std::ifstream("/proc/" + std::to_string(child) + "/comm") >> name;
                    if (name.starts_with("veltra-cad") && ::kill(child, SIGTERM) == 0)
                        any_ = true;
                }
            }
        }
    }

    std::atomic<bool> any_ = false;
    const std::jthread system_{[this](const std::stop_token& isOver) { run(isOver); }};
};

}  // namespace Tests
