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
#include <cstring>

namespace Ks {

namespace {

/// Files without a unit are in millimetres; designs are in centimetres.
constexpr float millimetre = 0.1F;

std::array<float, 3> scaled(const std::array<float, 3>& point, float factor) {
    return {point[0] * factor, point[1] * factor, point[2] * factor};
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
        Status written;
        const IString title = StringTable::getLocalizedString("Platform", "ExportingDesign", "Exporting ") +
                              asset->document()->displayName();
        LongWork::run(title, [&](Progress&) {
            std::vector<Triangles> solids;
            for (const PlacedBody& body : bodies)
                solids.push_back(body.triangles());
            written = write(solids, path);
        });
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
        auto content = FileUtil::readTextFile(toPath(path));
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
            return MeshReaders::textStl(contentOf(path, status), path, status);
        std::vector<Triangles> solids;
        solids.push_back(std::move(*binary));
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
        return FileUtil::writeFile(toPath(path), content);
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
        return FileUtil::writeFile(toPath(path), text.str());
    }
};

class ThreeMfTranslator : public MeshTranslator {
public:
    ThreeMfTranslator() : MeshTranslator("3MFTranslator", L"3MF Files", L"*.3mf") {}

private:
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
        const auto package = ZipPackage::create(toPath(path));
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
