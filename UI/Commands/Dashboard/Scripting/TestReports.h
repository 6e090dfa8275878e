#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <optional>
#include <vector>

namespace Ku {

/// One test of a page, as the page has reported it.
struct TestCase {
    Ks::HString className, testName;
    Ks::HString failure;
    std::vector<Ks::HString> stateChanges;
    /// In seconds; nothing until it has ended.
    std::optional<double> time;

    Ks::HString fullName() const { return className + "." + testName; }
};

/// In the layout of JUnit reports.
Ks::Status writeResults(const std::vector<TestCase>& tests, const std::filesystem::path& file);
/// Turns [{"id": "/package/file#line", "hit"}, …] into a reduced Cobertura report.
Ks::Status writeCoverage(const Ks::HString& json, const std::filesystem::path& file);

}  // namespace Ku
