#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <functional>

namespace Ks {

/// What the program asks of the operating system.
class OS {
public:
    class NetworkMonitor;

    /// Opens an address outside the program: http, https, mailto and the application's own scheme. Everything
    /// else is refused and logged, since addresses come from pages and designs.
    static bool platformShellOpen(std::wstring_view address);
    /// Opens a file or folder that the program itself names, never text from elsewhere.
    static bool openFile(const std::filesystem::path& file);
    /// Has a function receive the addresses instead of opening them, for tests and automated runs. An empty
    /// function ends that.
    static void opener(std::function<bool(const HString& address)> opener);

    static bool platformIsUIThread();
    static void platformThreadSetName(std::string_view name);
    static int platformProcessId();
    static IString platformGetEnvironmentVariable(std::string_view name);
    /// Call it at the beginning of `main`, in each program that shows pages.
    static void prepareWebEngine();
    static void platformSetEnvironmentVariable(std::string_view name, std::wstring_view value);

    static bool platformMakeReadOnly(const std::filesystem::path& file);
    static bool platformRemoveReadOnly(const std::filesystem::path& file);

    static std::filesystem::path platformGetExecutablePath();
    static std::filesystem::path platformGetExecutableDirectory() {
        return platformGetExecutablePath().parent_path();
    }
    static std::filesystem::path platformGetAppDirectory() { return platformGetExecutableDirectory(); }
    static std::filesystem::path platformGetTemporaryDirectory();
    static IString displayPath(const std::filesystem::path& path) { return ToIString(path.string()); }
};

}  // namespace Ks
