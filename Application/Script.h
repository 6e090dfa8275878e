#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Veltra {

/// An automated run: text commands, one after the other, as if a person had typed them.
class Script {
public:
    explicit Script(std::vector<Ks::IString> lines) : lines_(std::move(lines)) {}

    /// Runs the lines from the event loop, waits for uploads and leaves the program.
    void start();
    bool failed() const { return failed_; }

private:
    void next();
    void run(Ks::IString line);
    void leave();

    const std::vector<Ks::IString> lines_;
    std::size_t done_ = 0;
    bool failed_ = false;
};

}  // namespace Veltra
