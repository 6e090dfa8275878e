#pragma once

#include "Platform/Base/Text.h"

#include <functional>

namespace Ks {

/// The operations that the program is doing at the moment, such as signing out or closing. Other code checks
/// them before it begins something that would interfere. Operations can be nested. Ending an operation that
/// isn't running does nothing. Can be used from any thread.
class OperationContext {
public:
    enum EOpType {
        eApplicationClosing = 2,  // the program is closing, nothing can stop it
        eApplicationExit = 13,    // the exit command runs and can still be cancelled
        eUserLoggingOut = 14,
        eUserLoggedOutElsewhere = 15,
        eReopeningDocument = 100  // a design is closed, and its latest version opens in its place
    };

    static void startOperation(int type, std::wstring_view reason, void* data = nullptr);
    static void endOperation(int type, std::wstring_view reason, void* data = nullptr);
    /// With `data`, returns whether the operation was started with the same pointer. So far, none is started
    /// with one.
    static bool isOperationActive(int type, const void* data = nullptr);
};

/// Starts an operation, and ends it when this object is destroyed.
class OperationContextSetter {
public:
    OperationContextSetter(int type, IString reason) : type_(type), reason_(std::move(reason)) {
        OperationContext::startOperation(type_, reason_);
    }
    ~OperationContextSetter() { OperationContext::endOperation(type_, reason_); }
    OperationContextSetter(const OperationContextSetter&) = delete;
    OperationContextSetter& operator=(const OperationContextSetter&) = delete;

private:
    const int type_;
    const IString reason_;
};

/// Like `waitFor`, but also returns when the program closes, so that closing isn't delayed.
bool waitUnlessClosing(const std::function<bool()>& done, int milliseconds = 60'000);

}  // namespace Ks
