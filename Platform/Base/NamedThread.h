#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Gives the current thread a name, and logs when the thread's work begins and how it ends.
class NamedThread {
public:
    explicit NamedThread(HString name);
    ~NamedThread();
    NamedThread(const NamedThread&) = delete;
    NamedThread& operator=(const NamedThread&) = delete;

private:
    const HString name_;
};

}  // namespace Ks
