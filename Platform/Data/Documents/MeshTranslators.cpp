#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Xml.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/BinaryStl.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"

#include <charconv>
#include <cstring>

namespace Ks {

namespace {

/// Files without a unit are written in millimetres; designs are kept in centimetres.
constexpr float millimetre = 0.1F;

/// The words of a text file, line by line.
class Words {
public:
    explicit Words(std::string_view text) : rest_(text) {}

    /// Goes to the next line. False at the end.
    bool nextLine() {
        if (rest_.empty())
            return false;
        const auto end = std::min(rest_.find('\n'), rest_.size());
        line_ = rest_.substr(0, end);
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        return true;
    }
    /// The next word of the line; empty at its end.
    std::string_view next() {
        const auto start = line_.find_first_not_of(" \t\r");
        if (start == line_.npos)
            return {};
        const auto end = std::min(line_.find_first_of(" \t\r", start), line_.size());
        const auto word = line_.substr(start, end - start);
        line_.remove_prefix(end);
        return word;
    }
    /// What remains of the line.
    HString remainder() const { return ToHString(Strings::trimmed(ToIString(line_))); }

private:
    std::string_view rest_;
    std::string_view line_;
};

template <class Number>
Number numberFrom(std::string_view word, Number otherwise = {}) {
    if (word.starts_with('+'))
        word.remove_prefix(1);
    Number number{};
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    return error == std::errc() ? number : otherwise;
}

std::array<float, 3> scaled(const std::array<float, 3>& point, float factor) {
    return {point[0] * factor, point[1] * factor, point[2] * factor};
}

/// Reads files into solids and writes solids into files.
class MeshTranslator : public Translator {
public:
    using Translator::Translator;

    bool canSave() const override { return true; }
    bool save(Asset* asset, const IString& path, Status& status) const override {
        const auto solids = visibleTriangles(asset);
        if (solids.empty()) {
            status.addError(StringTable::getLocalizedString("Platform", "NothingToExport",
                                                            "The design has no visible bodies."));
            return false;
        }
        const Status written = write(solids, path);
        status += written;
        return written.isOk();
    }

protected:
    virtual std::vector<Triangles> solidsFrom(const IString& path, Status& status) const = 0;
    virtual Status write(const std::vector<Triangles>& solids, const IString& path) const = 0;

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

    static HString contentOf(const IString& path, Status& status) {
        auto content = FileUtil::readTextFile(path);
        if (!content)
            status.addError(
                StringTable::getLocalizedString("Platform", "FileUnreadable", "The file can't be read: ") +
                path);
        return content.value_or(HString());
    }
};

class StlTranslator : public MeshTranslator {
public:
    StlTranslator() : MeshTranslator("STLTranslator", L"STL Files", L"*.stl") {}

private:
    std::vector<Triangles> solidsFrom(const IString& path, Status& status) const override {
        auto binary = BinaryStl::read(toPath(path), millimetre);
        if (!binary)
            return text(contentOf(path, status));
        std::vector<Triangles> solids;
        solids.push_back(std::move(*binary));
        return solids;
    }

    static std::vector<Triangles> text(const HString& content) {
        std::vector<Triangles> solids;
        for (Words words(content); words.nextLine();) {
            const auto word = words.next();
            if (word == "solid")
                solids.push_back({ToIString(words.remainder()), {}});
            else if (word == "vertex" && !solids.empty())
                solids.back().corners.push_back(
                    scaled({numberFrom<float>(words.next()), numberFrom<float>(words.next()),
                            numberFrom<float>(words.next())},
                           millimetre));
        }
        return solids;
    }

    Status write(const std::vector<Triangles>& solids, const IString& path) const override {
        HString content("Veltra");
        content.resize(BinaryStl::start);
        std::uint32_t count = 0;
        for (const Triangles& solid : solids) {
            for (std::size_t i = 0; i + 2 < solid.corners.size(); i += 3, ++count) {
                const std::array<std::array<float, 3>, 4> triangle{
                    std::array<float, 3>{}, scaled(solid.corners[i], 1 / millimetre),
                    scaled(solid.corners[i + 1], 1 / millimetre),
                    scaled(solid.corners[i + 2], 1 / millimetre)};
                content.append(reinterpret_cast<const char*>(triangle.data()), sizeof triangle);
                content.append(2, '\0');
            }
        }
        std::memcpy(content.data() + BinaryStl::header, &count, sizeof count);
        return FileUtil::writeFile(path, content);
    }
};

class ObjTranslator : public MeshTranslator {
public:
    ObjTranslator() : MeshTranslator("OBJTranslator", L"OBJ Files", L"*.obj") {}

private:
    std::vector<Triangles> solidsFrom(const IString& path, Status& status) const override {
        const HString content = contentOf(path, status);
        std::vector<std::array<float, 3>> points;
        std::vector<Triangles> solids(1);
        for (Words words(content); words.nextLine();) {
            const auto word = words.next();
            if (word == "v") {
                points.push_back(scaled({numberFrom<float>(words.next()), numberFrom<float>(words.next()),
                                         numberFrom<float>(words.next())},
                                        millimetre));
            } else if (word == "o") {
                solids.push_back({ToIString(words.remainder()), {}});
            } else if (word == "f") {
                std::vector<std::array<float, 3>> outline;
                for (auto corner = words.next(); !corner.empty(); corner = words.next()) {
                    // "point/texture/normal", counted from 1, or from the end when negative.
                    const auto index = numberFrom<std::int64_t>(corner.substr(0, corner.find('/')));
                    const auto from = index < 0 ? std::int64_t(points.size()) + index : index - 1;
                    if (from < 0 || from >= std::int64_t(points.size())) {
                        status.addError(StringTable::getLocalizedString("Platform", "FileDamaged",
                                                                        "The file is damaged: ") +
                                        path);
                        return {};
                    }
                    outline.push_back(points[std::size_t(from)]);
                }
                for (std::size_t i = 2; i < outline.size(); ++i)
                    solids.back().corners.insert(solids.back().corners.end(),
                                                 {outline[0], outline[i - 1], outline[i]});
            }
        }
        return solids;
    }

    Status write(const std::vector<Triangles>& solids, const IString& path) const override {
        std::ostringstream text;
        text.imbue(std::locale::classic());
        text.precision(9);
        std::size_t next = 1;
        for (const Triangles& solid : solids) {
            text << "o " << ToHString(solid.name) << '\n';
            for (const auto& corner : solid.corners) {
                const auto [x, y, z] = scaled(corner, 1 / millimetre);
                text << "v " << x << ' ' << y << ' ' << z << '\n';
            }
            for (std::size_t i = 0; i + 2 < solid.corners.size(); i += 3, next += 3)
                text << "f " << next << ' ' << next + 1 << ' ' << next + 2 << '\n';
        }
        return FileUtil::writeFile(path, text.str());
    }
};

class ThreeMfTranslator : public MeshTranslator {
public:
    ThreeMfTranslator() : MeshTranslator("3MFTranslator", L"3MF Files", L"*.3mf") {}

private:
    static constexpr char model[] = "3D/3dmodel.model";

    struct Reading {
        std::map<HString, XMLNode> objects;
        std::vector<Triangles> solids;
        /// Objects may hold others many times over, so a small file could grow without end.
        std::size_t cornersLeft = 200'000'000;
    };

    static float centimetresIn(const HString& unit) {
        static const std::map<HString, float> units{
            {"micron", 0.0001F}, {"centimeter", 1}, {"inch", 2.54F}, {"foot", 30.48F}, {"meter", 100}};
        const auto known = units.find(unit);
        return known == units.end() ? millimetre : known->second;
    }

    /// Twelve numbers: the columns of the matrix, as points are rows in these files.
    static DrGeMatrix3d transformFrom(const HString& text) {
        DrGeMatrix3d matrix;
        std::istringstream numbers(text);
        numbers.imbue(std::locale::classic());
        for (int column = 0; column < 4; ++column) {
            for (int row = 0; row < 3; ++row)
                numbers >> matrix.entry[row][column];
        }
        return numbers && std::abs(matrix.determinant()) > 0 ? matrix : DrGeMatrix3d();
    }

    static bool add(Reading& reading, const HString& id, const DrGeMatrix3d& place, int depth) {
        constexpr int deepest = 32;
        const auto found = reading.objects.find(id);
        if (found == reading.objects.end() || depth > deepest)
            return false;
        const XMLNode& object = found->second;
        for (const XMLNode& component : object.child("components").getChildren("component")) {
            if (!add(reading, component["objectid"], place * transformFrom(component["transform"]),
                     depth + 1))
                return false;
        }
        std::vector<std::array<float, 3>> points;
        const XMLNode mesh = object.child("mesh");
        for (const XMLNode& vertex : mesh.child("vertices").getChildren("vertex")) {
            const auto point = place * DrGePoint3d{numberFrom<double>(vertex["x"].value()),
                                                   numberFrom<double>(vertex["y"].value()),
                                                   numberFrom<double>(vertex["z"].value())};
            points.push_back({float(point.x), float(point.y), float(point.z)});
        }
        Triangles solid{ToIString(object["name"].value()), {}};
        for (const XMLNode& triangle : mesh.child("triangles").getChildren("triangle")) {
            for (const char* corner : {"v1", "v2", "v3"}) {
                const auto index = numberFrom<std::size_t>(triangle[corner].value(), points.size());
                if (index >= points.size())
                    return false;
                solid.corners.push_back(points[index]);
            }
        }
        const std::size_t cost = solid.corners.size() + 1000;
        if (cost > reading.cornersLeft)
            return false;
        reading.cornersLeft -= cost;
        reading.solids.push_back(std::move(solid));
        return true;
    }

    std::vector<Triangles> solidsFrom(const IString& path, Status& status) const override {
        const auto package = ZipPackage::open(path, status);
        const ZipPart* part = package ? package->getRoot()->getPart(model) : nullptr;
        XMLDocument document;
        Reading reading;
        bool sound = part && document.parse(part->read(status), status, ToHString(path));
        const XMLNode root = document.root();
        for (const XMLNode& object : root.child("resources").getChildren("object"))
            reading.objects.emplace(object["id"].value(), object);
        const auto unit = DrGeMatrix3d::scaling(double(centimetresIn(root["unit"])));
        for (const XMLNode& item : root.child("build").getChildren("item"))
            sound = sound && add(reading, item["objectid"], unit * transformFrom(item["transform"]), 0);
        if (sound)
            return std::move(reading.solids);
        status.addError(StringTable::getLocalizedString("Platform", "FileDamaged", "The file is damaged: ") +
                        path);
        return {};
    }

    Status write(const std::vector<Triangles>& solids, const IString& path) const override {
        const XMLDocument document;
        const auto element = [&document](const XMLNode& into, const char* name) {
            return into.pushBack(document.createNode(name));
        };
        const XMLNode root = document.createNode("model");
        root["unit"] = "centimeter";
        root["xml:lang"] = "en-US";
        root["xmlns"] = "http://schemas.microsoft.com/3dmanufacturing/core/2015/02";
        const XMLNode resources = element(root, "resources"), build = element(root, "build");
        int id = 0;
        for (const Triangles& solid : solids) {
            const XMLNode object = element(resources, "object");
            object["id"] = ++id;
            object["type"] = "model";
            object["name"] = solid.name;
            const XMLNode mesh = element(object, "mesh");
            const XMLNode vertices = element(mesh, "vertices"), triangles = element(mesh, "triangles");
            std::map<std::array<float, 3>, int> known;
            std::vector<int> corners;
            for (const auto& corner : solid.corners) {
                const auto [entry, isNew] = known.emplace(corner, int(known.size()));
                corners.push_back(entry->second);
                if (!isNew)
                    continue;
                const XMLNode vertex = element(vertices, "vertex");
                for (std::size_t axis = 0; axis < 3; ++axis)
                    vertex[std::string(1, "xyz"[axis])] = textOf(corner[axis]);
            }
            for (std::size_t i = 0; i + 2 < corners.size(); i += 3) {
                const XMLNode triangle = element(triangles, "triangle");
                triangle["v1"] = corners[i];
                triangle["v2"] = corners[i + 1];
                triangle["v3"] = corners[i + 2];
            }
            element(build, "item")["objectid"] = id;
        }
        XMLDocument whole;
        whole.setRoot(root);
        const auto package = ZipPackage::create(path);
        package->getRoot()->addPart("[Content_Types].xml", contentTypes);
        package->getRoot()->addPart("_rels/.rels", relations);
        package->getRoot()->addPart(model, whole.formattedXml());
        Status status;
        package->save(status);
        return status;
    }

    static HString textOf(float number) {
        std::array<char, 32> text;
        const auto end = std::to_chars(text.data(), text.data() + text.size(), number).ptr;
        return {text.data(), end};
    }

    static constexpr char contentTypes[] =
        R"(<?xml version="1.0" encoding="UTF-8"?>
<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
 <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
 <Default Extension="model" ContentType="application/vnd.ms-package.3dmanufacturing-3dmodel+xml"/>
</Types>
)";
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
