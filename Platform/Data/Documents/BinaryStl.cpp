#include "Platform/Data/Documents/BinaryStl.h"

#include "Platform/Base/LargeVectors.h"
#include "Platform/Base/LongWork.h"

#include <cstring>
#include <fstream>

namespace Ks::BinaryStl {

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
    // Some programs add a few bytes at the end.
    if (const std::size_t whole = start + count * record; size < whole || size >= whole + record)
        return {};

    Triangles solid;
    reserveLarge(solid.corners, std::size_t(count) * 3);
    Progress& progress = Progress::current();
    std::vector<char> bytes(recordsAtOnce * record);
    for (std::size_t done = 0; done < count && !progress.isCancelled(); done += recordsAtOnce) {
        const std::size_t records = std::min(recordsAtOnce, count - done);
        if (!stream.read(bytes.data(), std::streamsize(records * record)))
            return {};
        for (std::size_t i = 0; i < records; ++i) {
            std::array<std::array<float, 3>, 3> corners;
            std::memcpy(&corners, &bytes[i * record + normal], sizeof corners);
            for (const auto& [x, y, z] : corners)
                solid.corners.push_back({x * scale, y * scale, z * scale});
        }
        progress.report(double(done) / count);
    }
    return solid;
}

}  // namespace Ks::BinaryStl
