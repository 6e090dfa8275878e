#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <functional>

namespace Ks {

/// Access to the operating system.
class OS {
public:
    class NetworkMonitor;

    /// Opens an address in another program, or in this one if there is a `LocalSite` for it. Allows only
    /// http, https, mailto and the application's own scheme. Refuses and logs all others, since addresses may
    /// come from pages and designs.
    static bool platformShellOpen(std::wstring_view address);
    /// Opens a file or folder. Only for paths from the program itself, never for text from pages or designs.
    static bool openFile(const std::filesystem::path& file);
    /// For tests: `opener` gets the addresses, and they aren't opened. An empty function ends this.
    static void opener(std::function<bool(const HString& address)> opener);

    static bool platformIsUIThread();
    static void platformThreadSetName(std::string_view name);
    static int platformProcessId();
    static IString platformGetEnvironmentVariable(std::string_view name);
    /// Has to be called at the beginning of `main` in each program that shows pages.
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
