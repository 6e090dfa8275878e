#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <vector>

namespace Veltra {

/// The running program: start-up, main loop and orderly shut-down.
class Program {
public:
    Program(int& count, char** arguments);

    /// Answers the exit status.
    int run();

private:
    void prepareEnvironment() const;
    void loadModules();
    void executeLines();
    void shutDown();

    int& count_;
    char** const arguments_;
    std::filesystem::path data_;
    bool automated_ = false;
    std::vector<Ks::IString> lines_;
    int exitStatus_ = 0;
};

}  // namespace Veltra
