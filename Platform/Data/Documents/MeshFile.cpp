/*
 * Turns a mesh into one binary stream and back: a mark, then points, triangles, edges, faces and,
 * if there are any, normals. The writer gathers views of the mesh's own memory, which can be
 * passed on in pieces or joined into one text. Both public ways of reading wrap their source in a
 * `Reader` and share one parser, which returns either a fully checked mesh or null.
 */
#include "Platform/Data/Documents/MeshFile.h"

#include "Platform/Base/LargeVectors.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <deque>

namespace Ks::MeshFile {

static_assert(std::endian::native == std::endian::little, "meshes are stored as they lie in memory");

namespace {

constexpr std::string_view mark = "KMESH001";

class Reader {
public:
    Reader(std::uint64_t size, ZipPart::Take take) : left_(size), take_(std::move(take)) {}

    bool isSound() const { return sound_; }
    bool atEnd() const { return left_ == 0; }

    template <class T>
    T value() {
        T value{};
        bytes(&value, sizeof value);
        return value;
    }
    template <class T>
    std::vector<T> list() {
        const auto count = value<std::uint64_t>();
        // Checked before memory is reserved, so that a damaged count can't ask for a huge list.
        // Dividing avoids the overflow that `count * sizeof(T)` could have: with 30 bytes left, at
        // most 2 points of 12 bytes pass.
        sound_ &= count <= left_ / sizeof(T);
        auto values = largeVector<T>(sound_ ? count : 0);
        bytes(values.data(), values.size() * sizeof(T));
        return values;
    }

private:
    void bytes(void* into, std::size_t count) {
        // The first failure is final: nothing more is taken, and later values come out as zeros
        // and lists as empty. So the parser can read on and ask `isSound` at the end.
        sound_ = sound_ && count <= left_ && (count == 0 || take_(into, count));
        left_ -= sound_ ? count : 0;
    }

    std::uint64_t left_;
    const ZipPart::Take take_;
    bool sound_ = true;
};

/// Collects small values in texts. Large lists aren't copied: `views` refers to them in the mesh.
struct Writer {
    std::shared_ptr<const Mesh> mesh;
    // A deque, since adding a text must not move the earlier ones, to which `views` already
    // refers.
    std::deque<HString> texts{HString(mark)};
    std::vector<std::string_view> views;

    template <class T>
    void value(const T& value) {
        texts.back().append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    template <class T>
    void list(const std::vector<T>& values) {
        value(std::uint64_t(values.size()));
        views.push_back(texts.back());
        views.emplace_back(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
        // The text before is now fixed by its view, so what follows needs a new one.
        texts.emplace_back();
    }

    // Three points and one triangle without edges, faces or normals take 8 + 44 + 20 + 8 + 8 = 88
    // bytes.
    void write(const Mesh& from) {
        list(from.points);
        list(from.triangles);
        list(from.edges);
        value(std::uint64_t(from.faces.size()));
        for (const MeshFace& face : from.faces) {
            const HString name = ToHString(face.name);
            value(face.firstTriangle);
            value(face.triangles);
            // Same layout as a list, because the name is read back with `list<char>`.
            value(std::uint64_t(name.size()));
            texts.back() += name;
        }
        if (!from.normals.empty())
            list(from.normals);
        views.push_back(texts.back());
    }
};

bool areFinite(const std::vector<std::array<float, 3>>& points) {
    return std::all_of(points.begin(), points.end(), [](const auto& point) {
        return std::isfinite(point[0]) && std::isfinite(point[1]) && std::isfinite(point[2]);
    });
}

std::shared_ptr<const Mesh> read(Reader reader) {
    const auto start = reader.value<std::array<char, mark.size()>>();
    if (std::string_view(start.data(), start.size()) != mark)
        return nullptr;
    auto mesh = std::make_shared<Mesh>();
    mesh->points = reader.list<std::array<float, 3>>();
    mesh->triangles = reader.list<std::array<std::uint32_t, 3>>();
    mesh->edges = reader.list<std::array<std::uint32_t, 2>>();
    // A count that is too high ends the loop as soon as the content runs out.
    for (auto faces = reader.value<std::uint64_t>(); faces > 0 && reader.isSound(); --faces) {
        MeshFace& face = mesh->faces.emplace_back();
        face.firstTriangle = reader.value<std::uint32_t>();
        face.triangles = reader.value<std::uint32_t>();
        const auto name = reader.list<char>();
        face.name = ToIString(std::string_view(name.data(), name.size()));
    }
    // Normals have no flag of their own; content that goes on after the faces has them.
    if (!reader.atEnd())
        mesh->normals = reader.list<std::array<float, 3>>();
    const bool normalsFit = mesh->normals.empty() || mesh->normals.size() == mesh->points.size();
    const bool sound = reader.isSound() && normalsFit && areFinite(mesh->points) &&
                       areFinite(mesh->normals) && mesh->isSound();
    return sound ? mesh : nullptr;
}

}  // namespace

ZipPieces pieces(std::shared_ptr<const Mesh> mesh) {
    const auto writer = std::make_shared<Writer>();
    writer->mesh = std::move(mesh);
    writer->write(*writer->mesh);
    // The writer goes along because the views point into its texts and its mesh.
    return {writer->views, writer};
}

HString write(const Mesh& mesh) {
    Writer writer;
    writer.write(mesh);
    HString content;
    for (const std::string_view view : writer.views)
        content += view;
    return content;
}

std::shared_ptr<const Mesh> read(std::string_view content) {
    return read(Reader(content.size(), [&content](void* into, std::size_t count) {
        // `Reader` has already compared `count` with what is left.
        std::memcpy(into, content.data(), count);
        content.remove_prefix(count);
        return true;
    }));
}

std::shared_ptr<const Mesh> read(const ZipPart& part) {
    std::shared_ptr<const Mesh> mesh;
    const bool sound = part.readInPieces(
        [&](const ZipPart::Take& take) { return bool(mesh = read(Reader(part.size(), take))); });
    return sound ? mesh : nullptr;
}

}  // namespace Ks::MeshFile
