#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Gives the current thread a name, and logs when the thread's work begins and how it ends.
class ThreadName {
public:
    explicit ThreadName(HString name);
    ~ThreadName();
    ThreadName(const ThreadName&) = delete;
    ThreadName& operator=(const ThreadName&) = delete;

private:
    const HString name_;
};

}  // namespace Ks
