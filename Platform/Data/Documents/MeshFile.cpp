#include "Platform/Data/Documents/MeshFile.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace Ks::MeshFile {

static_assert(std::endian::native == std::endian::little, "meshes are stored as they lie in memory");

static constexpr std::string_view mark = "KMESH001";

namespace {

struct Reader {
    std::string_view rest;
    bool sound = true;

    template <class T>
    void take(std::vector<T>& values) {
        std::uint64_t count = 0;
        take(count);
        if (count > rest.size() / sizeof(T)) {
            sound = false;
            return;
        }
        values.resize(count);
        if (count)
            std::memcpy(static_cast<void*>(values.data()), rest.data(), count * sizeof(T));
        rest.remove_prefix(count * sizeof(T));
    }
    template <class T>
    requires std::is_integral_v<T>
    void take(T& value) {
        sound &= rest.size() >= sizeof(T);
        if (!sound)
            return;
        std::memcpy(&value, rest.data(), sizeof(T));
        rest.remove_prefix(sizeof(T));
    }
};

template <class T>
void append(HString& content, const T& value) {
    content.append(reinterpret_cast<const char*>(&value), sizeof(T));
}

template <class T>
void append(HString& content, const std::vector<T>& values) {
    append(content, std::uint64_t(values.size()));
    content.append(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
}

}  // namespace

HString write(const Mesh& mesh) {
    HString content(mark);
    content.reserve(64 + mesh.points.size() * 12 + mesh.triangles.size() * 12 + mesh.edges.size() * 8);
    append(content, mesh.points);
    append(content, mesh.triangles);
    append(content, mesh.edges);
    append(content, std::uint64_t(mesh.faces.size()));
    for (const MeshFace& face : mesh.faces) {
        append(content, face.firstTriangle);
        append(content, face.triangles);
        const HString name = ToHString(face.name);
        append(content, std::vector(name.begin(), name.end()));
    }
    return content;
}

std::shared_ptr<const Mesh> read(std::string_view content) {
    if (!content.starts_with(mark))
        return nullptr;
    Reader reader{content.substr(mark.size())};
    auto mesh = std::make_shared<Mesh>();
    reader.take(mesh->points);
    reader.take(mesh->triangles);
    reader.take(mesh->edges);
    std::uint64_t faces = 0;
    reader.take(faces);
    for (std::uint64_t i = 0; i < faces && reader.sound; ++i) {
        MeshFace face;
        std::vector<char> name;
        reader.take(face.firstTriangle);
        reader.take(face.triangles);
        reader.take(name);
        face.name = ToIString(std::string_view(name.data(), name.size()));
        mesh->faces.push_back(std::move(face));
    }
    const bool finite = std::all_of(mesh->points.begin(), mesh->points.end(), [](const auto& point) {
        return std::isfinite(point[0]) && std::isfinite(point[1]) && std::isfinite(point[2]);
    });
    return reader.sound && finite && mesh->isSound() ? mesh : nullptr;
}

}  // namespace Ks::MeshFile
