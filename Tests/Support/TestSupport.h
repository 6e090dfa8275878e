#pragma once

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <source_location>

namespace Tests {

/// The data folder of the current test. Each test begins with an empty one. All are deleted after the last
/// test.
std::filesystem::path dataFolder();

/// Creates a folder in the data folder that no other test uses.
std::filesystem::path newFolder();

/// The folder with the sources that the tests were built from.
std::filesystem::path sourceFolder();

/// Runs the event loop until `done` returns true. Fails the test after a minute.
inline void waitUntil(const std::function<bool()>& done,
                      const std::source_location& place = std::source_location::current()) {
    EXPECT_TRUE(Ks::waitFor(done, 60000)) << place.file_name() << ":" << place.line() << ": still waiting";
}

/// Runs a text command and returns its message. Fails the test if the command fails.
inline std::string run(const std::wstring& line) {
    const auto result = Ks::TextCommandMgr::get()->executeCommand(line);
    EXPECT_EQ(result.code, 0) << Ks::ToHString(line) << ": " << Ks::ToHString(result.message);
    return Ks::ToHString(result.message);
}

/// Collects the log lines of all threads while this object exists.
class LoggedLines {
public:
    LoggedLines() {
        Ks::AppLogMgr::get()->listener([text = text_](Ks::LogType, const std::string& line) {
            std::lock_guard lock(text->mutex);
            text->lines += line + "\n";
        });
    }
    ~LoggedLines() { Ks::AppLogMgr::get()->listener({}); }

    std::string lines() const {
        std::lock_guard lock(text_->mutex);
        return text_->lines;
    }

private:
    /// Shared with the listener, since a thread can still call it when the test ends.
    struct Text {
        std::mutex mutex;
        std::string lines;
    };
    const std::shared_ptr<Text> text_ = std::make_shared<Text>();
};

}  // namespace Tests
