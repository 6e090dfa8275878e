#pragma once

#include "Platform/Base/TextCommand.h"

#include <filesystem>
#include <optional>
#include <vector>

namespace Ku {

/// A test of a page, as reported by the page.
struct TestCase {
    Ks::HString className, testName;
    Ks::HString failure;
    /// The steps that the test has taken, as texts.
    std::vector<Ks::HString> stateChanges;
    /// In seconds; null until the test has ended.
    std::optional<double> time;

    Ks::HString fullName() const { return className + "." + testName; }
};

/// Writes a report in the JUnit format.
Ks::Status writeResults(const std::vector<TestCase>& tests, const std::filesystem::path& file);
/// Converts [{"id": "/package/file#line", "hit"}, …] to a simplified Cobertura report. "hit" is how often the
/// line has run.
Ks::Status writeCoverage(const Ks::HString& json, const std::filesystem::path& file);

/// Reports the progress of a long test to the text-command window and to the listeners of text commands. The
/// window shows the message of `result` after the text. Nothing depends on its code.
void announceProgress(const Ks::IString& text,
                      const Ks::TextCommandResult& result = Ks::TextCommandResult(1));

}  // namespace Ku
