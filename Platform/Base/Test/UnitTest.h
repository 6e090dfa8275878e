#pragma once

#include "Platform/Base/Status.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <source_location>

namespace Ks {

/// A test that is a part of the program. `Test.Run <group>` runs it. Static objects register themselves when
/// their library is loaded. After a failed check, the test continues.
class UnitTest {
public:
    enum EOption { Disable = 1 };

    UnitTest(HString group, HString name, HString source = {}, double = 0.0, HString = {},
             std::vector<int> options = {});
    virtual ~UnitTest();
    UnitTest(const UnitTest&) = delete;
    UnitTest& operator=(const UnitTest&) = delete;

    const HString& group() const { return group_; }
    const HString& name() const { return name_; }
    bool isDisabled() const { return disabled_; }
    /// Runs the test and returns its errors. An exception is an error too.
    Status execute();

protected:
    virtual void run() = 0;
    void Assert(bool condition, std::string_view message,
                std::source_location place = std::source_location::current());
    void Warning(std::string_view message);

private:
    const HString group_, name_, source_;
    const bool disabled_;
    Status findings_;
};

class UnitTestMgr {
public:
    static UnitTestMgr* get();

    /// Whether built-in tests run at the moment.
    static bool runningTests() { return get()->running_ > 0; }
    std::vector<UnitTest*> tests() const;
    /// Runs the tests whose "group.name" begins with the filter, without regard to upper and lower case. The
    /// status contains an error for each failed test. `report` is called with a line for each test.
    Status run(std::string_view filter, const std::function<void(const HString&)>& report = {});

private:
    friend class UnitTest;
    UnitTestMgr() = default;
    mutable std::mutex mutex_;
    std::vector<UnitTest*> tests_;
    std::atomic<int> running_{0};
};

}  // namespace Ks
