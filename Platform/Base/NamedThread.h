#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Names the thread that it lives on, and notes in the log when the thread's work begins and how it ends.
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
