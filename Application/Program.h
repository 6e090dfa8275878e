#pragma once

#include "Platform/Base/Status.h"

namespace Veltra {

/// The running program: start-up, main loop and orderly shut-down.
class Program {
public:
    Program(int& count, char** arguments);

    /// Returns the exit status.
    int run();

private:
    bool openData(const Ks::Status& status);
    void loadModules();
    void shutDown();

    int& count_;
    char** const arguments_;
    const bool automated_;
};

}  // namespace Veltra
