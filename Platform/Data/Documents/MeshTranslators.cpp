/*
 * Moves triangle solids between designs and STL, OBJ and 3MF files. For saving, a shared base
 * class collects the visible bodies, makes their names distinct and hands the solids to the writer
 * of the format; for opening, it takes the solids from the format's reader and adds them to the
 * design as bodies. Solids hold single precision corners relative to a double precision origin, in
 * centimetres. The writers therefore add the two in double precision and round as late as they
 * can.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Xml.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/BinaryStl.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/MeshReaders.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"

#include <charconv>
#include <cmath>
#include <cstring>

namespace Ks {

namespace {

/// Files without a unit are in millimetres; designs are in centimetres.
constexpr double millimetre = 0.1;

/// The shortest decimal number that single precision stores as this one, such as 101.6 for 101.599998. Text
/// files get this one, since people read them.
double shortest(float number) {
    // For a float, to_chars writes the fewest digits that read back as the same float. Reading
    // these digits as a double gives 101.6, where a plain conversion would keep the error of
    // single precision.
    std::array<char, 32> text;
    const char* const end = std::to_chars(text.data(), text.data() + text.size(), number).ptr;
    double decimal = number;
    std::from_chars(text.data(), end, decimal);
    return decimal;
}

/// A corner of a solid in millimetres, measured from the origin of the file.
std::array<double, 3> inMillimetres(const Triangles& solid, std::size_t corner) {
    // The sum and the division are done in double precision, since the origin can be far larger
    // than the corner. A corner at 2.54 with its origin at 0 gives 25.4.
    const auto& [x, y, z] = solid.corners[corner];
    const DrGePoint3d& origin = solid.origin;
    return {(origin.x + x) / millimetre, (origin.y + y) / millimetre, (origin.z + z) / millimetre};
}

/// Adds the names of their components to equal names of bodies. Those that are still equal get numbers, since
/// other programs join solids with the same name into one. A body of the design itself has no component.
void makeNamesDistinct(std::vector<Triangles>& solids, const std::vector<IString>& components) {
    // For each body name, the components in which it occurs. The two parameters run in parallel:
    // components[i] belongs to solids[i].
    std::map<IString, std::set<IString>> places;
    for (std::size_t i = 0; i < solids.size(); ++i)
        places[solids[i].name].insert(components[i]);
    // Only names that occur in several components change. "Body1" in "Lid" and in "Base" becomes
    // "Body1 (Lid)" and "Body1 (Base)", while two of them in "Lid" alone stay equal until the
    // numbering below.
    for (std::size_t i = 0; i < solids.size(); ++i) {
        if (places[solids[i].name].size() > 1 && !components[i].empty())
            solids[i].name += L" (" + components[i] + L")";
    }
    // Holds all names before the first number is given, so that a number can't produce a name that
    // a later solid already has.
    std::set<IString> taken;
    std::map<IString, int> numbers;
    for (const Triangles& solid : solids)
        taken.insert(solid.name);
    for (Triangles& solid : solids) {
        const IString name = solid.name;
        // The first solid with a name keeps it, as its number becomes 1. Others count on from 2
        // until a name is free: of "A", "A" and "A 2", the second becomes "A 3". The count is kept
        // in the map, so the search doesn't start again for the next "A".
        for (int& number = numbers[name]; ++number > 1;) {
            solid.name = name + L" " + std::to_wstring(number);
            if (taken.insert(solid.name).second)
                break;
        }
    }
}

/// Reads solids from files and writes them to files.
class MeshTranslator : public Translator {
public:
    using Translator::Translator;

    bool canSave() const override { return true; }
    bool save(Asset* asset, const IString& path, Status& status) const override {
        const auto bodies = visibleBodies(asset);
        if (bodies.empty()) {
            status.addError(StringTable::getLocalizedString("Platform", "NothingToExport",
                                                            "The design has no visible bodies."));
            return false;
        }
        // The design can change while the file is written.
        std::vector<IString> components;
        // One entry for each body, in the same order, as makeNamesDistinct expects. Bodies of the
        // root component get an empty name, which adds nothing to theirs.
        for (const PlacedBody& body : bodies) {
            const Entity* const component = body.body->parent();
            components.push_back(component == Comp::rootComponentOf(asset) ? IString() : component->name());
        }
        // The result of this write alone. The caller's status may already hold messages, and these
        // must not decide what is returned.
        Status written;
        const IString title = StringTable::getLocalizedString("Platform", "ExportingDesign", "Exporting ") +
                              asset->document()->displayName();
        // The function refers to local variables and fills `written`, which is read directly
        // afterwards. It has to be finished when run returns.
        LongWork::run(title, [&](Progress&) {
            std::vector<Triangles> solids;
            for (const PlacedBody& body : bodies)
                solids.push_back(body.triangles());
            makeNamesDistinct(solids, components);
            written = write(solids, path);
        });
        status += written;
        return written.isOk();
    }

protected:
    // Returns solids in centimetres. Problems go into the status, which `read` checks after the
    // bodies are added.
    virtual std::vector<Triangles> solidsFrom(const IString& path, Status& status) const = 0;
    virtual Status write(const std::vector<Triangles>& solids, const IString& path) const = 0;

    // Reading the file takes the first fifth of the progress and adding the bodies the rest. The
    // inner block ends the first step before the second begins. addBodies stands before the check
    // of the status, so it runs in either case, and a reader must return no solids that shouldn't
    // be added.
    bool read(const IString& path, Asset* into, Status& status) const override {
        constexpr double readingPart = 0.2;
        std::vector<Triangles> solids;
        {
            const Progress::Step step(0, readingPart);
            solids = solidsFrom(path, status);
        }
        const Progress::Step step(readingPart, 1);
        return addBodies(std::move(solids), into) && status.isOk();
    }

    // Returns empty text if the file can't be read. Callers pass that on to their reader, so the
    // error in the status is what tells such a file from an empty one.
    static HString contentOf(const IString& path, Status& status) {
        auto content = FileUtil::readTextFile(toPath(path));
        if (!content)
            status.addError(
                StringTable::getLocalizedString("Platform", "FileUnreadable", "The file can't be read: ") +
                path);
        return content.value_or(HString());
    }
};

// Reads both forms of STL, but writes only the binary one. That form has neither names nor colours
// for solids, so these are lost.
class StlTranslator : public MeshTranslator {
public:
    StlTranslator() : MeshTranslator("STLTranslator", L"STL Files", L"*.stl") {}

private:
    std::vector<Triangles> solidsFrom(const IString& path, Status& status) const override {
        // The binary form is tried first, and text is the fallback if this gives no result. The
        // factor turns the millimetres of the file into centimetres.
        auto binary = BinaryStl::read(toPath(path), float(millimetre));
        if (!binary)
            return MeshReaders::textStl(contentOf(path, status), path, status);
        // Copying programs and file systems leave zeros where a file is incomplete.
        constexpr std::size_t triangle = 3;
        // Three corners in a row form a triangle, so the last three entries are the last triangle
        // of the file.
        const auto& corners = binary->corners;
        // A triangle with all corners at zero has no area, so as the last one it points to missing
        // data. The size is checked first since the range must not begin before the first corner;
        // a lone triangle gets no warning.
        if (corners.size() > triangle &&
            std::all_of(corners.end() - triangle, corners.end(),
                        [](const auto& corner) { return corner == std::array<float, 3>{}; }))
            MeshReaders::warnOfEarlyEnd(path, status);
        // Triangles with such corners are left out.
        const auto isFinite = [](const auto& corner) {
            return std::isfinite(corner[0]) && std::isfinite(corner[1]) && std::isfinite(corner[2]);
        };
        if (!std::ranges::all_of(corners, isFinite))
            warnOfErrors(path, status);
        std::vector<Triangles> solids;
        // The move takes the corners out of `binary`, to which `corners` refers, so the checks
        // above have to come first.
        solids.push_back(std::move(*binary));
        return solids;
    }

    // Builds the whole file in memory and writes it at the end. A solid that is too far away thus
    // ends the export before an existing file is touched.
    Status write(const std::vector<Triangles>& solids, const IString& path) const override {
        HString content("Veltra");
        // Fills the rest of the header and the place of the count with zeros. The count is only
        // known after the loop and is put in then.
        content.resize(BinaryStl::start);
        std::uint32_t count = 0;
        for (const Triangles& solid : solids) {
            if (isTooFar(solid))
                return StatusCode::makeError(StringTable::getLocalizedString(
                    "Platform", "TooFarForStl",
                    "An STL file can't hold a design that lies so far from the origin. Move it closer, or "
                    "export it as OBJ or 3MF."));
            for (std::size_t i = 0; i + 2 < solid.corners.size(); i += 3, ++count) {
                // The first of the four vectors is the normal. It stays zero, which tells readers
                // to derive it from the order of the corners.
                std::array<std::array<float, 3>, 4> triangle{};
                for (std::size_t corner = 0; corner < 3; ++corner) {
                    const auto [x, y, z] = inMillimetres(solid, i + corner);
                    triangle[corner + 1] = {float(x), float(y), float(z)};
                }
                // Twelve floats make 48 bytes, and with the two empty attribute bytes a triangle
                // takes the 50 that the format prescribes. The array must have no other members or
                // padding.
                content.append(reinterpret_cast<const char*>(triangle.data()), sizeof triangle);
                content.append(2, '\0');
            }
        }
        std::memcpy(content.data() + BinaryStl::header, &count, sizeof count);
        return FileUtil::writeFile(toPath(path), content);
    }

    /// Whether single precision, which these files have, would deform the solid at its place: by more than a
    /// millimetre, and so much that it can be seen, or by half of its thickness.
    static bool isTooFar(const Triangles& solid) {
        // Both are fractions of the solid's diagonal: the smallest deformation that can be seen,
        // and the thickness up to which a solid counts as a plane surface.
        constexpr double visible = 1e-4, flat = 1e-6;
        const double length = boundsOf(solid.corners).size().length();
        const DrGePoint3d& origin = solid.origin;
        const double farthest = std::max({std::abs(origin.x), std::abs(origin.y), std::abs(origin.z)});
        // The step between neighbouring floats at this distance, roughly. At 1,000,000 cm it is
        // about 0.12 cm, more than a millimetre. A solid 100 cm long is then refused, as 0.12
        // exceeds 0.01; one 20,000 cm long passes this test, as its limit is 2.
        const double deviation = farthest * std::numeric_limits<float>::epsilon();
        if (deviation > millimetre && deviation > visible * length)
            return true;
        // Skips the pass over all triangles for solids at the origin, where nothing deviates.
        const double thickness = deviation > 0 ? thicknessOf(solid) : 0;
        // Rounding gives even a plane surface a tiny volume. Without the first condition it would
        // count as a very thin sheet and be refused.
        return thickness > flat * length && deviation > thickness / 2;
    }

    /// The thickness of a sheet, whatever its direction; about a third of the diameter of a ball. A plane
    /// surface has none.
    static double thicknessOf(const Triangles& solid) {
        // Twice the volume divided by the surface. A sheet with faces of area F and thickness t
        // has the volume F * t and a surface of about 2 * F, which gives t. A cube with edges of 1
        // gives 2 * 1 / 6, a third.
        double area = 0, volume = 0;
        // Measures from the first corner, so that in a plane surface each tetrahedron below is
        // flat and adds nothing but rounding errors. Converts before subtracting, to do so in
        // double precision.
        const auto fromFirst = [&solid](std::size_t corner) {
            const auto &at = solid.corners[corner], &first = solid.corners[0];
            return DrGeVector3d{double(at[0]) - first[0], double(at[1]) - first[1], double(at[2]) - first[2]};
        };
        for (std::size_t i = 0; i + 2 < solid.corners.size(); i += 3) {
            const DrGeVector3d a = fromFirst(i),
                               normal = (fromFirst(i + 1) - a).crossProduct(fromFirst(i + 2) - a);
            area += normal.length() / 2;
            // The signed volume of the tetrahedron between the first corner and this triangle. In
            // a closed solid the parts outside cancel out. The sign of the sum depends on the
            // direction of the triangles and is dropped below.
            volume += a.dotProduct(normal) / 6;
        }
        return area > 0 ? 2 * std::abs(volume) / area : 0;
    }
};

class ObjTranslator : public MeshTranslator {
public:
    ObjTranslator() : MeshTranslator("OBJTranslator", L"OBJ Files", L"*.obj") {}

private:
    std::vector<Triangles> solidsFrom(const IString& path, Status& status) const override {
        return MeshReaders::obj(contentOf(path, status), path, status);
    }

    Status write(const std::vector<Triangles>& solids, const IString& path) const override {
        // The materials have to lie beside the file itself, and not beside a link to it.
        const auto file = FileUtil::realPath(toPath(path));
        // For "part.obj" this is "part.mtl". If that exists and the present OBJ file doesn't name
        // it, "part.obj.mtl" is used. The present file has to be read for this before it is
        // replaced.
        auto materials = std::filesystem::path(file).replace_extension(".mtl");
        // Materials that the replaced file doesn't use belong to a design of another program.
        std::error_code ignored;
        if (std::filesystem::exists(materials, ignored) &&
            std::ranges::count(MeshReaders::materialFilesOf(file), materials) == 0)
            materials.replace_filename(file.filename().string() + ".mtl");
        Palette palette(materials);
        std::ostringstream text;
        // The user's locale could write decimal commas, or separators in the indexes of corners,
        // which readers don't understand.
        text.imbue(std::locale::classic());
        if (std::ranges::any_of(solids, [](const Triangles& solid) { return !!solid.color; }))
            text << "mtllib " << materials.filename().string() << '\n';
        // OBJ counts corners from 1 through the whole file, so this isn't reset for each solid.
        // After a solid with 12 triangles, which has 36 corners, the next begins with "f 37 38
        // 39".
        std::size_t next = 1;
        for (const Triangles& solid : solids) {
            // A material holds until the next usemtl line. A solid without a colour therefore
            // names one too, or it would take that of the solid before it.
            text << "o " << restOfLine(solid.name) << '\n' << "usemtl " << palette.materialOf(solid) << '\n';
            // Nine digits are all that single precision has, but solids far away need more.
            text.precision(solid.origin == DrGePoint3d() ? 9 : 15);
            const DrGePoint3d& from = solid.origin;
            for (const auto& [x, y, z] : solid.corners)
                text << "v " << (from.x + shortest(x)) / millimetre << ' '
                     << (from.y + shortest(y)) / millimetre << ' ' << (from.z + shortest(z)) / millimetre
                     << '\n';
            for (std::size_t i = 0; i + 2 < solid.corners.size(); i += 3, next += 3)
                text << "f " << next << ' ' << next + 1 << ' ' << next + 2 << '\n';
        }
        // The materials are written first. If that fails, the OBJ file stays as it was.
        const Status status = palette.write();
        return status.isOk() ? FileUtil::writeFile(file, text.str()) : status;
    }

    /// A name as it can end a line. Readers would take what follows a line break for geometry, and join the
    /// next line to one that ends with a backslash.
    static HString restOfLine(const IString& name) {
        // Both kinds of line break become spaces. A backslash at the end is kept, but a space
        // after it makes it an ordinary character.
        HString text = ToHString(name);
        std::ranges::replace_if(
            text, [](char each) { return each == '\n' || each == '\r'; }, ' ');
        return text.ends_with('\\') ? text + ' ' : text;
    }

    /// The materials beside an OBJ file. New ones are added, and all others stay: further OBJ files may use
    /// them, and so does the replaced one if the new one can't be written.
    class Palette {
    public:
        // Starts with the materials already in the file, so that materialOf can use them again and
        // avoids their names.
        explicit Palette(const std::filesystem::path& file)
            : file_(file), colors_(MeshReaders::materialsIn(file)) {
            added_.imbue(std::locale::classic());
        }

        /// The name of a solid's colour.
        HString materialOf(const Triangles& solid) {
            // A name is free if the file doesn't have it, or has it with the same colour. If
            // "color_FF0000" has become blue there, a red solid gets "color_FF0000_". A solid
            // without a colour needs a name that isn't defined at all, since a material called
            // "none" would colour it.
            HString name = solid.color ? "color_" + solid.color->toHex().substr(1) : "none";
            // Other programs keep the names when the user changes the colours.
            while (colors_.contains(name) && (!solid.color || colors_[name].toHex() != solid.color->toHex()))
                name += '_';
            // The insertion fails if the name is known, which after the loop means with the same
            // colour. Each new colour is thus defined once, however many solids have it.
            if (solid.color && colors_.emplace(name, *solid.color).second)
                added_ << "newmtl " << name << "\nKd " << solid.color->red << ' ' << solid.color->green << ' '
                       << solid.color->blue << '\n';
            return name;
        }

        // Leaves the file alone if there is nothing to add. Otherwise it writes the old content
        // and the new materials together. If an existing file can't be read, it isn't written,
        // since its materials would be lost.
        Status write() const {
            if (added_.view().empty())
                return {};
            Status status;
            std::error_code ignored;
            HString content =
                std::filesystem::exists(file_, ignored) ? contentOf(ToIString(file_), status) : HString();
            // Without this, the first new material would continue the last line of the old
            // content.
            if (!content.empty() && !content.ends_with('\n'))
                content += '\n';
            return status.isOk() ? FileUtil::writeFile(file_, content + added_.str()) : status;
        }

    private:
        const std::filesystem::path file_;
        // The materials of the file and the new ones, by name.
        std::map<HString, Color> colors_;
        // The text of the new materials only, ready to be put at the end of the file.
        std::ostringstream added_;
    };
};

class ThreeMfTranslator : public MeshTranslator {
public:
    ThreeMfTranslator() : MeshTranslator("3MFTranslator", L"3MF Files", L"*.3mf") {}

private:
    // The place of the model in the package. The target in `relations` has to be the same, with a
    // slash before it.
    static constexpr char model[] = "3D/3dmodel.model";

    std::vector<Triangles> solidsFrom(const IString& path, Status& status) const override {
        return MeshReaders::threeMf(path, status);
    }

    Status write(const std::vector<Triangles>& solids, const IString& path) const override {
        const XMLDocument document;
        const auto element = [&document](const XMLNode& into, const char* name) {
            return into.pushBack(document.createNode(name));
        };
        const XMLNode root = document.createNode("model");
        // Unlike the other formats, 3MF states its unit, so the coordinates are written in
        // centimetres without conversion.
        root["unit"] = "centimeter";
        root["xml:lang"] = "en-US";
        root["xmlns"] = "http://schemas.microsoft.com/3dmanufacturing/core/2015/02";
        const XMLNode resources = element(root, "resources"), build = element(root, "build");
        constexpr int materialsId = 1;
        // Materials and objects share one range of identifiers. The materials have 1, and objects
        // begin with 2 even if there are no materials.
        int id = materialsId, colors = 0;
        const bool isColored = std::ranges::any_of(solids, [](const auto& solid) { return !!solid.color; });
        // Stays an empty node if no solid has a colour. It is then not used below, since only
        // solids with a colour get a material.
        const XMLNode materials = isColored ? element(resources, "basematerials") : XMLNode();
        if (isColored)
            materials["id"] = materialsId;
        for (const Triangles& solid : solids) {
            const XMLNode object = element(resources, "object");
            if (solid.color) {
                const XMLNode material = element(materials, "base");
                material["name"] = solid.color->toHex();
                material["displaycolor"] = solid.color->toHex();
                object["pid"] = materialsId;
                // The position in the list of materials, counted from 0. Each coloured solid has
                // its own entry, so for a red, a plain and a blue solid the positions are 0, none
                // and 1.
                object["pindex"] = colors++;
            }
            object["id"] = ++id;
            object["type"] = "model";
            object["name"] = solid.name;
            const XMLNode mesh = element(object, "mesh");
            const XMLNode vertices = element(mesh, "vertices"), triangles = element(mesh, "triangles");
            // Corners of this solid with their indexes, which begin at 0 for each mesh. Triangles
            // share corners that are exactly equal: the 36 corners of a cube become 8 vertices.
            std::map<std::array<float, 3>, int> known;
            std::vector<int> corners;
            for (const auto& corner : solid.corners) {
                // The size before the insertion is the index of a new corner. For a known one
                // nothing is inserted, and the entry has its earlier index.
                const auto [entry, isNew] = known.emplace(corner, int(known.size()));
                corners.push_back(entry->second);
                if (!isNew)
                    continue;
                const XMLNode vertex = element(vertices, "vertex");
                const DrGePoint3d& from = solid.origin;
                for (const auto& [axis, own, start] :
                     {std::tuple("x", corner[0], from.x), {"y", corner[1], from.y}, {"z", corner[2], from.z}})
                    vertex[axis] = textOf(start + shortest(own));
            }
            for (std::size_t i = 0; i + 2 < corners.size(); i += 3) {
                const XMLNode triangle = element(triangles, "triangle");
                triangle["v1"] = corners[i];
                triangle["v2"] = corners[i + 1];
                triangle["v3"] = corners[i + 2];
            }
            // An object is only a resource until an item of the build refers to it; without this
            // line readers wouldn't place the solid.
            element(build, "item")["objectid"] = id;
        }
        XMLDocument whole;
        whole.setRoot(root);
        const auto package = ZipPackage::create(toPath(path));
        package->getRoot()->addPart("[Content_Types].xml", contentTypes);
        package->getRoot()->addPart("_rels/.rels", relations);
        package->getRoot()->addPart(model, whole.formattedXml());
        Status status;
        package->save(status);
        return status;
    }

    // Writes the fewest digits that read back as the same double, with a decimal point in any
    // locale.
    static HString textOf(double number) {
        std::array<char, 32> text;
        const auto end = std::to_chars(text.data(), text.data() + text.size(), number).ptr;
        return {text.data(), end};
    }

    // A package has to declare the type of its parts. Both extensions that occur in it are listed
    // here.
    static constexpr char contentTypes[] =
        R"(<?xml version="1.0" encoding="UTF-8"?>
<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
 <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
 <Default Extension="model" ContentType="application/vnd.ms-package.3dmanufacturing-3dmodel+xml"/>
</Types>
)";
    // Readers find the model through this relationship and not by its name.
    static constexpr char relations[] =
        R"(<?xml version="1.0" encoding="UTF-8"?>
<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
 <Relationship Target="/3D/3dmodel.model" Id="rel0"
  Type="http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel"/>
</Relationships>
)";
};

const StlTranslator stl;
const ObjTranslator obj;
const ThreeMfTranslator threeMf;

}  // namespace
}  // namespace Ks
