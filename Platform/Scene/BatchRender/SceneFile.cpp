/*
 * Collects the visible bodies of a design, stores them as a zip package and reads such a package
 * back. A package holds a JSON index with the axes, the ground and one entry for each solid,
 * beside raw lists for the meshes. Solids that share a mesh refer to the same number, so a mesh is
 * stored once and shared again after reading. The text command checks the active design and then
 * goes through `save`, which collects first and writes afterwards. A scene that was collected or
 * read can be staged as a shot for ray tracing.
 */
#include "Platform/Scene/BatchRender/SceneFile.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Scene/Grid.h"
#include "Platform/Scene/TracedScene.h"

namespace Ks::BatchRender {

using Scene::Appearance;

namespace {

// `write` stores this number and `read` refuses a file with another one. The message in
// `saveSceneFile` spells the number out, so change both together.
constexpr int formatVersion = 13;
constexpr const char* indexPart = "scene.json";

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("KsScene", key, english);
}

/// Calls `visit(part, list)` for those lists of a mesh that the file contains.
template <class AnyMesh, class Visit>
void forEachList(int number, AnyMesh& mesh, const Visit& visit) {
    // Writing and reading both get their part names here, so they can't drift apart. Mesh 2 has
    // its points in "Meshes/2/points".
    const HString folder = "Meshes/" + std::to_string(number);
    visit(folder + "/points", mesh.points);
    visit(folder + "/normals", mesh.normals);
    visit(folder + "/triangles", mesh.triangles);
}

/// Returns null for a damaged mesh.
std::shared_ptr<const Mesh> readMesh(const ZipFolder& root, int number) {
    const auto mesh = std::make_shared<Mesh>();
    bool isWhole = true;
    forEachList(number, *mesh, [&](const HString& name, auto& list) {
        const ZipPart* const part = root.getPart(name);
        // The size of the part gives the number of elements: 36 bytes make three elements of 12
        // bytes.
        list.resize(part ? part->size() / sizeof list[0] : 0);
        // An empty part is valid and needs no reading, but a missing one means damage. After a
        // failure, later lists are no longer read.
        isWhole = isWhole && part && (part->size() == 0 || part->readInPieces([&](const ZipPart::Take& take) {
                      return take(list.data(), list.size() * sizeof list[0]);
                  }));
    });
    // The file keeps no division into faces, so a single face takes all triangles.
    mesh->faces = {{{}, 0, std::uint32_t(mesh->triangles.size())}};
    return isWhole && mesh->isSound() ? mesh : nullptr;
}

TextCommandResult saveSceneFile(const TextCommandParameters& parameters) {
    IString error;
    Document* const document = Utility::getDefaultDocument(error);
    if (!document)
        return {1, error};
    // The format may be left out, but if given it must be the one that `write` produces.
    if (parameters[0].empty() ||
        (parameters.parameters() > 1 && parameters.parameterAsInt(1) != formatVersion))
        return {1, L"Name a file, and the format 13 or none."};
    const std::filesystem::path file = parameters.parameterAsTarget(0);
    // An extension that belongs to a document type is refused, so that the scene can't replace a
    // design or pass for one.
    if (DocumentMgr::get()->documentType(file.extension().string()))
        return {1, L"This is the name of a design: " + ToIString(file)};
    // Both checks come before anything is written, and an error ends the command.
    Status status = MissingXRefUtil::checkPicture(*document);
    status += ExportedDistributedDesignFile::checkAccess(*document);
    if (status.isError())
        return TextCommandResult(status);
    return TextCommandResult(SceneFile::save(*document->activeAsset(), file));
}

const TextCommandFunction saveText{"VeltraTranslator", "SaveSPDFile",
                                   "<file> [format] Writes the active design as a scene for rendering", "%s",
                                   saveSceneFile};

}  // namespace

DrGeMatrix3d sceneAlignment(const DrGeVector3d& up, const DrGeVector3d& front) {
    using Vector = DrGeVector3d;
    // `up` and `front` must be unit vectors at a right angle, or the result is no rotation. With
    // front -y and up z the cross product is -x, which gives half a turn about z.
    return DrGeMatrix3d::alignCoordSys({}, front.crossProduct(up), front, up, {}, Vector::kXAxis,
                                       Vector::kYAxis, Vector::kZAxis);
}

DrGeVector3d vectorOf(const JSONRef& list) {
    return {list[0].asDouble(), list[1].asDouble(), list[2].asDouble()};
}

void writeVector(const JSONRef& list, const DrGeVector3d& vector) {
    // Emptying the list first leaves exactly three numbers, even if it had entries before.
    list.makeEmptyArray();
    for (const double part : {vector.x, vector.y, vector.z})
        list.push_back(part);
}

SceneFile SceneFile::of(const Asset& design) {
    SceneFile scene;
    // The solids share the meshes instead of copying them. `write` recognizes a repeated mesh by
    // its pointer.
    for (const PlacedBody& body : visibleBodies(&design))
        scene.solids.push_back({body.mesh, body.place, Appearance::of(*body.body)});
    // A design without these settings keeps the defaults of the structure: z up, -y to the front
    // and no offset.
    if (const auto* const settings = CommonData::CommonDataAssetSettings::of(&design)) {
        scene.up = settings->sceneUp();
        scene.front = settings->sceneFront();
        scene.groundOffset = settings->groundPlaneOffset();
    }
    return scene;
}

Status SceneFile::save(const Asset& design, const std::filesystem::path& file) {
    // Collecting happens before the long work starts, because `of` reads the open design and
    // belongs on the user-interface thread. The work itself needs only this value.
    const SceneFile scene = of(design);
    Status status;
    LongWork::run(text("SceneExport", "Preparing the scene"), [&](Progress&) { status = scene.write(file); });
    return status;
}

Status SceneFile::write(const std::filesystem::path& file) const {
    const auto package = ZipPackage::create(file);
    const JSONNode index;
    index["format"] = formatVersion;
    writeVector(index["up"], up);
    writeVector(index["front"], front);
    index["groundOffset"] = groundOffset;
    index["solids"].makeEmptyArray();
    std::map<const Mesh*, int> numbers;
    for (const Solid& solid : solids) {
        // The size is taken before the insertion, so numbers start at 0. Solids with the meshes A,
        // B, A get 0, 1, 0, and the lists of A are written once.
        const auto [known, isNew] = numbers.emplace(solid.mesh.get(), int(numbers.size()));
        if (isNew) {
            forEachList(known->second, *solid.mesh, [&](const HString& name, const auto& list) {
                // These are the bytes as they lie in memory. A change to the element types of a
                // mesh therefore changes the file format too.
                const std::string_view bytes(reinterpret_cast<const char*>(list.data()),
                                             list.size() * sizeof list[0]);
                // An empty list still gets a part, because `readMesh` takes a missing part for
                // damage.
                if (bytes.empty())
                    package->getRoot()->addPart(name, HString());
                else
                    package->getRoot()->addPart(name, ZipPieces{{bytes}, solid.mesh}, false);
            });
        }
        const JSONNode entry;
        entry["mesh"] = known->second;
        // Columns 0 to 2 are the axes and column 3 is the origin; `read` hands them to
        // `coordSystem` in these roles.
        int column = 0;
        for (const char* name : {"x", "y", "z", "origin"})
            writeVector(entry[name], solid.place.column(column++));
        const auto& [kind, roughness, color] = solid.appearance;
        entry["kind"] = int(kind);
        entry["roughness"] = double(roughness);
        writeVector(entry["color"], {color.x, color.y, color.z});
        index["solids"].push_back(entry);
    }
    package->getRoot()->addPart(indexPart, index.stringify());
    Status status;
    package->save(status);
    return status;
}

// Solids are appended to those already present, so call this on a fresh scene. After an error the
// scene may be partly filled.
Status SceneFile::read(const std::filesystem::path& file) {
    Status status;
    const auto package = ZipPackage::open(file, status);
    if (!package)
        return status;
    const Status damaged = StatusCode::makeError(text("SceneDamaged", "The scene file is damaged."));
    JSONNode index;
    if (!package->getRoot()->extractPartToJSONNode(indexPart, index) ||
        index["format"].asInt() != formatVersion)
        return damaged;
    up = vectorOf(index["up"]);
    front = vectorOf(index["front"]);
    groundOffset = index["groundOffset"].asDouble();
    std::map<int, std::shared_ptr<const Mesh>> meshes;
    for (const JSONRef& entry : index["solids"].children()) {
        // The first use of a number inserts a null pointer, which makes the next line read the
        // mesh. Later entries with that number share the result.
        auto& mesh = meshes[entry["mesh"].asInt()];
        if (!mesh && !(mesh = readMesh(*package->getRoot(), entry["mesh"].asInt())))
            return damaged;
        solids.push_back(
            {mesh,
             DrGeMatrix3d::coordSystem(DrGePoint3d::kOrigin + vectorOf(entry["origin"]), vectorOf(entry["x"]),
                                       vectorOf(entry["y"]), vectorOf(entry["z"])),
             {Appearance::Kind(
                  std::clamp<int>(entry["kind"].asInt(), Appearance::diffuse, Appearance::glass)),
              float(entry["roughness"].asDouble()), Scene::Vec(vectorOf(entry["color"]))}});
    }
    return status;
}

Scene::Shot SceneFile::stage(Progress& progress) const {
    using Placed = Scene::TracedScene::Placed;
    std::vector<Placed> placed;
    for (const Solid& solid : solids)
        placed.push_back({Scene::TracedMesh::of(solid.mesh, &progress), solid.place});
    // The pointers are taken only when `placed` is complete, since a growing vector moves its
    // elements.
    std::vector<const Placed*> shown;
    for (const Placed& solid : placed)
        shown.push_back(&solid);
    Scene::Shot shot{.scene = std::make_shared<const Scene::TracedScene>(shown),
                     .up = Scene::Vec(up.normal())};
    // Subtracting the start of `placed` turns a pointer back into the index of its solid, so
    // appearances follow the order of `shown`.
    for (const Placed* solid : shown)
        shot.appearances.push_back(solids[std::size_t(solid - placed.data())].appearance);
    // The ground is measured along `up` from the ray origin. Ground at -2, an offset of 0.5 and a
    // ray origin at 10 give -11.5. The subtraction happens in double, before the rounding to
    // float.
    shot.ground = float(Scene::groundHeightUnder(shot.scene->bounds(), up.normal()) + groundOffset -
                        up.normal().dotProduct(shot.scene->rayOrigin().asVector()));
    return shot;
}

}  // namespace Ks::BatchRender
