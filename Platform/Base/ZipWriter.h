#pragma once

#include "Platform/Base/OutputFile.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace Ks {

class Progress;

/// Writes a zip file from the beginning to the end. Reports to the thread's progress, and fails if that is
/// cancelled. After an error, further calls do nothing.
class ZipWriter {
public:
    /// How the bytes of an entry are packed.
    enum Method : std::uint16_t { stored = 0, deflated = 8 };
    /// The size and the checksum of an entry's content, with which readers check it.
    struct Content {
        std::uint32_t checksum = 0;
        std::uint64_t size = 0;
    };

    /// Called again and again while the file is written, so that the caller can already use its content. The
    /// bytes between the two positions won't change any more.
    using Settled = std::function<void(std::uint64_t from, std::uint64_t to)>;

    ZipWriter(const std::filesystem::path& file, std::uint64_t expectedSize, Settled settled);

    /// Begins an entry. Its header gets room for a size above 4 GB only if `size` is about as large. The name
    /// of a folder ends with "/".
    void begin(const std::string& name, Method method, std::uint64_t size);
    /// Writes the next bytes of the entry, which are already compressed if `method` says so.
    void write(std::string_view bytes);
    void end(const Content& content);

    /// Writes the list of all entries, which completes the file.
    void list();
    /// Has to be called at the end. Returns the system's code for what went wrong, or 0.
    int finish();
    int error() const { return error_ ? error_ : file_.error(); }
    /// Makes the writer fail, for example because a file can't be read or has changed meanwhile. `source` is
    /// that file, if there is one.
    void fail(int code, const std::filesystem::path& source = {});
    /// The `source` that was passed to `fail`; empty if there is none.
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
    const Settled settled_;
    OutputFile file_;
    int error_ = 0;
    std::filesystem::path source_;
    std::vector<Entry> entries_;
    /// Where the content of the last entry begins. `end` writes the header before it again.
    std::uint64_t contentAt_ = 0;
};

}  // namespace Ks
