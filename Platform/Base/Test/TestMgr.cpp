/*
 * Stores the paths that tests need under short keys and finds the files that a script names. The
 * paths share one map and one mutex, which is held just for the copy in or out and not while the
 * disk is searched. A relative name is looked up beside the running script first, then in the
 * folder of test samples.
 */
#include "Platform/Base/Test/TestMgr.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"

namespace fs = std::filesystem;

namespace Ks::Test {

TestMgr* TestMgr::get() {
    static auto* instance = new TestMgr;
    return instance;
}

fs::path TestMgr::path(const char* key) const {
    std::lock_guard lock(mutex_);
    const auto found = paths_.find(key);
    return found != paths_.end() ? found->second : fs::path();
}

void TestMgr::path(const char* key, const fs::path& file) {
    std::lock_guard lock(mutex_);
    paths_[key] = file;
}

bool TestMgr::toAbsolutePath(fs::path& file) const {
    if (file.is_absolute())
        return true;
    const fs::path found = findMatchedTestPath(ToIString(file));
    // If nothing is found, `file` keeps its relative name.
    if (found.empty())
        return false;
    file = found;
    return true;
}

fs::path TestMgr::findMatchedTestPath(const IString& name) const {
    const fs::path current = getCurrentRuuningCase();
    const fs::path beside = current.parent_path() / toPath(name);
    std::error_code ignored;
    // Without a running script, `beside` would be relative to the working directory, so it doesn't
    // count then. An error while looking counts as not found.
    return !current.empty() && fs::exists(beside, ignored) ? beside : findExtraTestDir(name);
}

fs::path TestMgr::findExtraTestDir(const IString& name) const {
    const fs::path file = PathInfo::testSampleDirectory() / toPath(name);
    std::error_code ignored;
    return fs::exists(file, ignored) ? file : fs::path();
}

void TestMgr::onlineTestingLiveData(const IString& urn, const IString& hub) {
    path("liveDataUrn", toPath(urn));
    path("liveDataHub", toPath(hub));
}

}  // namespace Ks::Test
