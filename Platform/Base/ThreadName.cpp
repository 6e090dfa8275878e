/*
 * Names the calling thread and logs its start; the destructor then logs an error instead of a
 * normal end if it runs while an exception unwinds the stack.
 */
#include "Platform/Base/ThreadName.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"

#include <exception>

namespace Ks {

ThreadName::ThreadName(HString name) : name_(std::move(name)) {
    OS::platformThreadSetName(name_);
    appLog(LogType::information, "Thread " + name_ + " has been started");
}

ThreadName::~ThreadName() {
    if (std::uncaught_exceptions() > 0)
        appLog(LogType::error, "Thread " + name_ + " ended with exception");
    else
        appLog(LogType::information, "Thread " + name_ + " has been ended");
}

}  // namespace Ks
