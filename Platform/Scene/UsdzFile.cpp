/*
 * Exports the visible bodies of a design as one text layer inside a zip package. The write
 * function first gathers each body with its appearance and picks the up axis, then builds the
 * whole text in memory and adds it to the package as its only part. In the text, each mesh is
 * followed by the material that it refers to by path. The helpers append to one stream and rely on
 * the locale and precision that textOf has set on it.
 */
#include "Platform/Scene/UsdzFile.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Mesh.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Scene/Photo/Appearance.h"

namespace Ks::Scene {

namespace {

/// The format wants the content to begin at byte 64 of the file. There are 30 bytes before this name, so it
/// has to be 34 letters long.
constexpr std::string_view layer = "bodies-with-their-appearances.usda";
// A name of another length stops the build here instead of moving the content away from byte 64.
static_assert(layer.size() == 64 - 30);

struct Solid {
    PlacedBody body;
    Appearance appearance;
};

// The order of this list decides the numbers in the names that textOf gives to the bodies.
std::vector<Solid> solidsOf(const Asset& design) {
    std::vector<Solid> solids;
    for (const PlacedBody& body : visibleBodies(&design))
        solids.push_back({body, Appearance::isImported(*body.body) ? Appearance::named(L"Steel Satin")
                                                                   : Appearance::of(*body.body)});
    return solids;
}

// Line breaks and tabs become single spaces, so a name can't break the line that it is written on.
HString quoted(const IString& name) {
    QString text = toQString(name).simplified();
    // Backslashes have to be doubled first. In the opposite order, the backslash put before a
    // quotation mark would be doubled too, and the mark would end the string early.
    text.replace("\\", "\\\\").replace("\"", "\\\"");
    return "\"" + text.toStdString() + "\"";
}

void writeMesh(std::ostream& text, const PlacedBody& body) {
    const Mesh& mesh = *body.mesh;
    // A placement with a negative determinant turns triangles inside out. Swapping two corners
    // below turns them back: 0, 1, 2 is written as 0, 2, 1.
    const bool mirrored = body.place.determinant() < 0;
    const char* separator = "";
    const auto begin = [&](const char* list) {
        text << "        " << list << " = [";
        separator = "";
    };
    // Returns the stream after writing what goes before an item: nothing for the first item of a
    // list, and a comma for the later ones. This works only if begin has reset the separator for
    // the list.
    const auto next = [&]() -> std::ostream& { return text << std::exchange(separator, ", "); };
    // Without this, readers would take the mesh for a subdivision cage and round off its edges.
    text << "        uniform token subdivisionScheme = \"none\"\n";
    // The counts have to match the indices that follow: two triangles give [3, 3] and six indices.
    begin("int[] faceVertexCounts");
    for (std::size_t i = 0; i < mesh.triangles.size(); ++i)
        next() << 3;
    text << "]\n";
    begin("int[] faceVertexIndices");
    for (const auto& [a, b, c] : mesh.triangles)
        next() << a << ", " << (mirrored ? c : b) << ", " << (mirrored ? b : c);
    text << "]\n";
    // The points have single precision, so those of a solid far away are measured from a place near it.
    const DrGePoint3d origin = body.origin();
    // A body whose origin is zero gets no translation, and its points are written as they are.
    if (origin != DrGePoint3d()) {
        // The translation carries the large part of the coordinates, so it needs more digits than
        // the points. The former precision is restored for the numbers that follow.
        const auto precision = text.precision(15);
        text << "        double3 xformOp:translate = (" << origin.x << ", " << origin.y << ", " << origin.z
             << ")\n        uniform token[] xformOpOrder = [\"xformOp:translate\"]\n";
        text.precision(precision);
    }
    begin("point3f[] points");
    for (const auto& [x, y, z] : mesh.points) {
        // The subtraction happens in double precision, before digits are lost. With an origin at x
        // = 100000, a placed point at x = 100000.25 is written as 0.25, and the translation adds
        // the rest.
        const DrGeVector3d point = body.place * DrGePoint3d{x, y, z} - origin;
        next() << '(' << point.x << ", " << point.y << ", " << point.z << ')';
    }
    text << "]\n";
}

// The comparison for metallic is written as 1 or 0, since the stream keeps its default format for
// truth values.
void writeSurface(std::ostream& text, const Appearance& appearance) {
    const auto& [red, green, blue] = appearance.color;
    text << "            uniform token info:id = \"UsdPreviewSurface\"\n"
         << "            color3f inputs:diffuseColor = (" << red << ", " << green << ", " << blue << ")\n"
         << "            float inputs:roughness = " << appearance.roughness << '\n'
         << "            float inputs:metallic = " << (appearance.kind == Appearance::metal) << '\n'
         << "            float inputs:opacity = " << (appearance.kind == Appearance::glass ? 0.2 : 1) << '\n'
         << "            token outputs:surface\n";
}

HString textOf(const std::vector<Solid>& solids, char up) {
    std::ostringstream text;
    // Another global locale could write a decimal comma or group the digits of large numbers,
    // which would change the meaning of the lists.
    text.imbue(std::locale::classic());
    // Nine digits are enough to tell any two single precision numbers apart.
    text.precision(9);
    text << "#usda 1.0\n(\n    defaultPrim = \"Design\"\n    metersPerUnit = 0.01\n    upAxis = \"" << up
         << "\"\n)\n\ndef Xform \"Design\"\n{\n";
    for (std::size_t i = 0; i < solids.size(); ++i) {
        // Reports the part that is done before each body: 0, 0.25, 0.5 and 0.75 for four of them.
        Progress::current().report(double(i) / double(solids.size()));
        // Names in paths must be unique and free of special characters, so they come from the
        // position: Body1 and Body1Look. The user's name appears only as the display name.
        const HString name = "Body" + std::to_string(i + 1), look = name + "Look";
        text << "    def Mesh \"" << name << "\" (\n        displayName = " << quoted(solids[i].body.name)
             << "\n        prepend apiSchemas = [\"MaterialBindingAPI\"]\n    )\n    {\n";
        writeMesh(text, solids[i].body);
        text << "        rel material:binding = </Design/" << look << ">\n    }\n\n    def Material \""
             << look << "\"\n    {\n        token outputs:surface.connect = </Design/" << look
             << "/Surface.outputs:surface>\n\n        def Shader \"Surface\"\n        {\n";
        writeSurface(text, solids[i].appearance);
        text << "        }\n    }\n\n";
    }
    text << "}\n";
    return std::move(text).str();
}

}  // namespace

bool UsdzFile::isNamed(const std::filesystem::path& file) {
    // The extension includes its dot, and its case doesn't matter: "Part.USDZ" is accepted.
    return toQString(file.extension().string()).toLower() == ".usdz";
}

Status UsdzFile::write(const Asset& design, const std::filesystem::path& file) {
    const std::vector<Solid> solids = solidsOf(design);
    const auto* const settings = CommonData::CommonDataAssetSettings::of(&design);
    // Only two axes are possible here. An up direction of (0, 1, 0) gives Y and (0, 0, 1) gives Z,
    // as does a design without settings.
    const char up = settings && std::abs(settings->sceneUp().y) > 0.5 ? 'Y' : 'Z';
    Status status;
    // The work refers to local variables, among them the status that save fills in, so it has to
    // be finished when run returns.
    LongWork::run(StringTable::getLocalizedString("Platform", "ExportingDesign", "Exporting ") +
                      design.document()->displayName(),
                  [&](Progress&) {
                      const auto package = ZipPackage::create(file);
                      package->getRoot()->addPart(layer, textOf(solids, up), false);
                      package->save(status);
                  });
    return status;
}

}  // namespace Ks::Scene
