/*
 * Turns the triangle records of an STL file into scaled corners, three for each triangle. The
 * file's size is checked against its count before memory is reserved for the corners. Bytes after
 * the last record are examined only if there is room for another record. The records are then read
 * in batches.
 */
#include "Platform/Data/Documents/BinaryStl.h"

#include "Platform/Base/LargeVectors.h"
#include "Platform/Base/LongWork.h"

#include <cstring>
#include <fstream>
#include <span>

namespace Ks::BinaryStl {

/// Whether the rest of the file is a text, zeros, or a text and then zeros. Some programs add these. Anything
/// else could be triangles that the file doesn't count, and those would be missing.
static bool isNoTriangle(std::istream& rest) {
    std::array<char, 1 << 16> bytes;
    for (bool isText = true; rest.read(bytes.data(), bytes.size()) || rest.gcount() > 0;) {
        for (const char byte : std::span(bytes).first(std::size_t(rest.gcount()))) {
            // The first zero byte ends the text for good, also across blocks: after it, a letter
            // is refused.
            isText &= byte != 0;
            const bool isLetter =
                (byte >= ' ' && byte <= '~') || byte == '\t' || byte == '\r' || byte == '\n';
            if (isText ? !isLetter : byte != 0)
                return false;
        }
    }
    return true;
}

std::optional<Triangles> read(const std::filesystem::path& file, float scale) {
    constexpr std::size_t normal = 12, recordsAtOnce = 8192;
    std::error_code error;
    const auto size = std::filesystem::file_size(file, error);
    if (error)
        return {};
    std::ifstream stream(file, std::ios::binary);
    std::uint32_t count = 0;
    if (!stream.seekg(header).read(reinterpret_cast<char*>(&count), sizeof count))
        return {};
    const std::size_t end = start + count * record;
    // With a count of 2, `end` is 184: sizes from 184 to 233 pass unexamined, and from 234 the
    // rest must be no triangle.
    if (size < end ||
        (size >= end + record && (count == 0 || !isNoTriangle(stream.seekg(std::streamoff(end))))))
        return {};
    // Examining the rest runs into the end of the file, and `seekg` fails while the fail bit is
    // set.
    stream.clear();
    stream.seekg(start);

    Triangles solid;
    reserveLarge(solid.corners, std::size_t(count) * 3);
    Progress& progress = Progress::current();
    std::vector<char> bytes(recordsAtOnce * record);
    // Cancelling ends the loop early and returns the corners read so far, not an empty result.
    for (std::size_t done = 0; done < count && !progress.isCancelled(); done += recordsAtOnce) {
        const std::size_t records = std::min(recordsAtOnce, count - done);
        if (!stream.read(bytes.data(), std::streamsize(records * record)))
            return {};
        for (std::size_t i = 0; i < records; ++i) {
            std::array<std::array<float, 3>, 3> corners;
            // Copied, since records of 50 bytes leave many floats unaligned.
            std::memcpy(&corners, &bytes[i * record + normal], sizeof corners);
            for (const auto& [x, y, z] : corners)
                solid.corners.push_back({x * scale, y * scale, z * scale});
        }
        progress.report(double(done) / count);
    }
    return solid;
}

}  // namespace Ks::BinaryStl
