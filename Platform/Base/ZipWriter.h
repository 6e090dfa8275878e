#pragma once

#include "Platform/Base/OutputFile.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace Ks {

class Progress;

/// Writes a zip file from its beginning to its end. Reports to the thread's progress, and fails when that is
/// cancelled. After a failure the rest does nothing.
class ZipWriter {
public:
    /// How the bytes of an entry are packed.
    enum Method : std::uint16_t { stored = 0, deflated = 8 };
    /// What a reader checks the content with.
    struct Content {
        std::uint32_t checksum = 0;
        std::uint64_t size = 0;
    };

    ZipWriter(const std::filesystem::path& file, std::uint64_t expectedSize);

    /// Begins an entry of about this size. Names of folders end with "/".
    void begin(const std::string& name, Method method, std::uint64_t size);
    /// The next packed bytes of the entry.
    void write(std::string_view bytes);
    void end(const Content& content);

    /// Lists the entries. The file is complete then.
    void list();
    /// Returns the system's code for what went wrong, or 0.
    int finish();
    int error() const { return error_ ? error_ : file_.error(); }
    /// The content of the entry can't be had, from this file if it comes from one.
    void fail(int code, const std::filesystem::path& source = {});
    /// The file that made it fail; empty when none did.
    const std::filesystem::path& source() const { return source_; }

private:
    struct Entry {
        std::string name;
        Method method;
        std::uint64_t at, packedSize;
        bool isLarge;
        Content content;
    };

    std::string headerOf(const Entry& entry) const;
    void put(std::string_view bytes, std::uint64_t at);

    Progress& progress_;
    const std::uint64_t expectedSize_;
    OutputFile file_;
    int error_ = 0;
    std::filesystem::path source_;
    std::vector<Entry> entries_;
};

}  // namespace Ks
