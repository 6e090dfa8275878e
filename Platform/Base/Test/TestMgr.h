#pragma once

#include "Platform/Base/Paths.h"
#include "Platform/Base/Text.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>

namespace Ks::Test {

/// Whether tests are running, and their settings. During tests, features skip questions and discard changes.
/// So only text commands may set this, and automated runs don't set it by themselves.
class TestMgr {
public:
    static TestMgr* get();

    /// Whether a script runs as a test. Features then skip questions, and designs can be created without a
    /// sign-in. Scripts set this with `Test.Mode testing on`.
    static bool testing() { return get()->testing_; }
    void testing(bool value) { testing_ = value; }
    /// Whether the program runs its own tests. Then there is no welcome for new users, fewer notices appear,
    /// and changed designs are closed without a question. Scripts set this with `Test.Mode context on`.
    static bool testContext() { return get()->testContext_; }
    void testContext(bool value) { testContext_ = value; }

    /// Whether tests sign in with the account of this computer's user without asking for the password: 0 no,
    /// 1 yes, and the script `mockStartupPath` runs before the sign-in and `mockDynamicDataPath` after it, 2
    /// yes, without these scripts.
    int mockLogin() const { return mockLogin_; }
    void setMockLogin(int mode) { mockLogin_ = mode; }
    bool inAutoLogin() const { return autoLogin_; }
    void inAutoLogin(bool value) { autoLogin_ = value; }
    bool inTestingLogout() const { return testingLogout_; }
    void setInTestingLogout(bool value) { testingLogout_ = value; }

    std::filesystem::path mockStartupPath() const { return path("startup"); }
    void setMockStartupPath(const std::filesystem::path& file) { path("startup", file); }
    std::filesystem::path mockDynamicDataPath() const { return path("dynamic"); }
    void setMockDynamicDataPath(const std::filesystem::path& file) { path("dynamic", file); }

    /// The running script; empty if there is none. Files that the script names are first searched beside it.
    std::filesystem::path getCurrentRuuningCase() const { return path("case"); }
    void currentRunningCase(const std::filesystem::path& file) { path("case", file); }
    /// Makes a relative name absolute if the file exists beside the script or in the folder
    /// `PathInfo::testSampleDirectory`. Returns false if it wasn't found.
    bool toAbsolutePath(std::filesystem::path& file) const;
    std::filesystem::path findMatchedTestPath(const IString& name) const;
    std::filesystem::path findExtraTestDir(const IString& name) const;

    IString getOnlineTestingLiveDataUrn() const { return ToIString(path("liveDataUrn")); }
    IString getOnlineTestingLiveDataHub() const { return ToIString(path("liveDataHub")); }
    void onlineTestingLiveData(const IString& urn, const IString& hub);

private:
    TestMgr() = default;
    std::filesystem::path path(const char* key) const;
    void path(const char* key, const std::filesystem::path& file);

    std::atomic<bool> testing_{false}, testContext_{false}, autoLogin_{false}, testingLogout_{false};
    std::atomic<int> mockLogin_{0};
    mutable std::mutex mutex_;
    std::map<HString, std::filesystem::path> paths_;
};

}  // namespace Ks::Test
