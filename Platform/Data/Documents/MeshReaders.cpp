#include "Platform/Data/Documents/MeshReaders.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Geometry.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Uri.h"
#include "Platform/Base/Xml.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/DesignLimits.h"

#include <QtCore/QByteArray>
#include <QtCore/QRegularExpression>
#include <QtGui/QColor>

#include <boost/functional/hash.hpp>

#include <charconv>
#include <cmath>
#include <fstream>
#include <numeric>
#include <ranges>
#include <span>

namespace Ks::MeshReaders {

namespace {

using Corner = std::array<float, 3>;

/// Files without a unit are in millimetres; designs are in centimetres.
constexpr double millimetre = 0.1;

/// Thrown when a file can't be understood or the user cancels, and caught in this file.
struct Unreadable {};

void require(bool condition) {
    if (!condition)
        throw Unreadable();
}

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("Platform", key, english);
}

template <class Number>
Number numberFrom(std::string_view word) {
    if (word.starts_with('+'))
        word.remove_prefix(1);
    Number number{};
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    require(error == std::errc() && end == word.data() + word.size() && std::isfinite(number));
    return number;
}

/// Reads a decimal number. Some programs write the comma of their user's language.
double decimalFrom(std::string_view word) {
    const auto comma = word.find(',');
    return comma == word.npos ? numberFrom<double>(word)
                              : numberFrom<double>(HString(word).replace(comma, 1, "."));
}

/// Converts to float. Too large values stay too large, so that a later check finds them.
Corner cornerAt(const DrGePoint3d& point) {
    const auto narrow = [](double value) {
        require(!std::isnan(value));
        return float(std::clamp(value, -2 * DesignLimits::farthest, 2 * DesignLimits::farthest));
    };
    return {narrow(point.x), narrow(point.y), narrow(point.z)};
}

/// The points or corners of a file. There can be many millions, so those near the origin have only single
/// precision.
class Points {
public:
    void add(const DrGePoint3d& point) {
        const Corner rounded = cornerAt(point);
        points_.push_back(rounded);
        if (originNear(point) == DrGePoint3d())
            return;
        rests_.resize(points_.size());
        rests_.back() = cornerAt(point - at(rounded).asVector());
    }
    std::ptrdiff_t count() const { return std::ssize(points_); }
    DrGePoint3d operator[](std::size_t i) const {
        return at(points_[i]) + (i < rests_.size() ? at(rests_[i]).asVector() : DrGeVector3d());
    }
    bool areNear() const { return rests_.empty(); }
    /// Returns them as they are measured from `origin`, and is empty then.
    std::vector<Corner> takeFrom(const DrGePoint3d& origin) {
        for (std::size_t i = 0; i < points_.size() && origin != DrGePoint3d(); ++i)
            points_[i] = cornerAt((*this)[i] - origin.asVector());
        rests_ = {};
        return std::move(points_);
    }

private:
    static DrGePoint3d at(const Corner& corner) { return {corner[0], corner[1], corner[2]}; }

    /// The second one has what the first one lacks of double precision, up to the last point that lies far
    /// away.
    std::vector<Corner> points_, rests_;
};

/// Returns the corner that is nearest to all others, found among a few of them. It isn't one that lies far
/// away from most.
DrGePoint3d middleOf(std::span<const Points> corners) {
    constexpr std::ptrdiff_t few = 32;
    std::ptrdiff_t count = 0, next = 0;
    for (const Points& each : corners)
        count += each.count();
    std::vector<DrGePoint3d> chosen;
    for (const Points& each : corners) {
        for (; next < each.count(); next += count / few + 1)
            chosen.push_back(each[std::size_t(next)]);
        next -= each.count();
    }
    return *std::ranges::min_element(chosen, {}, [&](const DrGePoint3d& point) {
        return std::accumulate(chosen.begin(), chosen.end(), 0.0, [&](double sum, const DrGePoint3d& other) {
            return sum + point.distanceTo(other);
        });
    });
}

/// Gives solids their corners, in single precision. These are measured from a place near most of them, which
/// is the same for all these solids, so that their corners are equal where they meet.
void takeCorners(std::span<Triangles> solids, std::span<Points> corners, Origins& origins) {
    const bool areNear = std::ranges::all_of(corners, &Points::areNear);
    const DrGePoint3d origin = areNear ? DrGePoint3d() : origins.near(middleOf(corners));
    for (std::size_t i = 0; i < solids.size(); ++i) {
        solids[i].origin = origin;
        solids[i].corners = corners[i].takeFrom(origin);
    }
}

/// The words of a text, line by line.
class Words {
public:
    explicit Words(std::string_view text) : size_(text.size()), rest_(text) {
        if (constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF"; rest_.starts_with(byteOrderMark))
            rest_.remove_prefix(byteOrderMark.size());
    }

    /// Goes to the next line. Returns false at the end of the text.
    bool nextLine() {
        if (rest_.empty())
            return false;
        const auto end = std::ranges::find_if(rest_, [](char c) { return c == '\n' || c == '\r'; });
        line_ = {rest_.begin(), end};
        rest_.remove_prefix(line_.size());
        rest_.remove_prefix(rest_.starts_with("\r\n") ? 2 : rest_.empty() ? 0 : 1);
        if (++number_ % 65536 == 0) {
            Progress::current().report(1 - double(rest_.size()) / double(size_));
            require(!Progress::current().isCancelled());
        }
        return true;
    }
    /// The next word of the line. Empty at the end of the line or at a comment. A line with a backslash at
    /// its end goes on in the next one.
    std::string_view next() {
        for (;;) {
            line_.remove_prefix(std::min(line_.find_first_not_of(" \t"), line_.size()));
            const auto word = line_.substr(0, line_.starts_with('#') ? 0 : line_.find_first_of(" \t"));
            line_.remove_prefix(word.size());
            if (word != "\\" || !nextLine())
                return word;
        }
    }
    DrGePoint3d point() {
        return {decimalFrom(next()) * millimetre, decimalFrom(next()) * millimetre,
                decimalFrom(next()) * millimetre};
    }
    /// The rest of the line. Older programs write names in Latin-1.
    IString remainder() const {
        const QUtf8StringView text(line_.data(), qsizetype(line_.size()));
        return Strings::trimmed(text.isValidUtf8() ? ToIString(line_)
                                                   : QString::fromLatin1(line_).toStdWString());
    }
    bool isLastLine() const { return rest_.empty(); }
    std::size_t lineNumber() const { return number_; }

private:
    const std::size_t size_;
    std::string_view rest_, line_;
    std::size_t number_ = 0;
};

Status refusal(const IString& path, std::size_t line = 0) {
    if (Progress::current().isCancelled())
        return LongWork::cancelled();
    const IString place = line ? L", " + text("Line", "line") + L" " + std::to_wstring(line) : IString();
    return StatusCode::makeError(text("FileDamaged", "The file is damaged: ") + path + place);
}

bool isKeyword(std::string_view word, std::string_view keyword) {
    return ::qstrnicmp(word.data(), qsizetype(word.size()), keyword.data(), qsizetype(keyword.size())) == 0;
}

/// Triangulates a flat outline by cutting off its ears, which also works for concave ones.
void fill(const std::vector<DrGePoint3d>& outline, Points& triangles) {
    DrGeVector3d normal;
    for (std::size_t i = 2; i < outline.size(); ++i)
        normal = normal + (outline[i - 1] - outline[0]).crossProduct(outline[i] - outline[0]);
    const auto turn = [&](std::size_t a, std::size_t b, std::size_t c) {
        return (outline[b] - outline[a]).crossProduct(outline[c] - outline[a]).dotProduct(normal);
    };
    const std::size_t count = outline.size();
    std::vector<std::size_t> following(count), inward;
    for (std::size_t i = 0; i < count; ++i) {
        following[i] = (i + 1) % count;
        if (turn((i + count - 1) % count, i, following[i]) <= 0)
            inward.push_back(i);
    }
    const auto isEar = [&](std::size_t a, std::size_t b, std::size_t c) {
        return turn(a, b, c) >= 0 && std::ranges::none_of(inward, [&](std::size_t p) {
                   const bool isCorner =
                       outline[p] == outline[a] || outline[p] == outline[b] || outline[p] == outline[c];
                   return !isCorner && turn(a, b, p) >= 0 && turn(b, c, p) >= 0 && turn(c, a, p) >= 0;
               });
    };
    // An outline that crosses itself may have no ear. Then its corners are cut off one after the other.
    bool hasEars = true;
    for (std::size_t left = count, tried = 0, a = 0; left > 2; a = following[a]) {
        require(!Progress::current().isCancelled());
        const std::size_t b = following[a], c = following[b];
        hasEars = hasEars && tried++ < left;
        if (hasEars && left > 3 && !isEar(a, b, c))
            continue;
        for (const std::size_t corner : {a, b, c})
            triangles.add(outline[corner]);
        following[a] = c;
        std::erase(inward, b);
        --left;
        tried = 0;
    }
}

/// The areas of a solid's colours. A body has only one, and gets that with the largest area.
class ColorAreas {
public:
    void add(const std::optional<Color>& color, std::span<const Corner> triangles) {
        const auto at = [&](std::size_t i) {
            return DrGePoint3d{triangles[i][0], triangles[i][1], triangles[i][2]};
        };
        const Color key = color.value_or(Color{.alpha = 0});
        auto& [known, area] = areas_[{key.red, key.green, key.blue, key.alpha}];
        known = color;
        for (std::size_t i = 0; i + 2 < triangles.size(); i += 3)
            area += (at(i + 1) - at(i)).crossProduct(at(i + 2) - at(i)).length();
    }
    std::optional<Color> largest() const {
        const auto found =
            std::ranges::max_element(areas_, {}, [](const auto& each) { return each.second.second; });
        return found == areas_.end() ? std::nullopt : found->second.first;
    }

private:
    std::map<std::array<float, 4>, std::pair<std::optional<Color>, double>> areas_;
};

/// The objects of a 3MF package, which may lie in several of its parts.
class ThreeMfReader {
public:
    explicit ThreeMfReader(const ZipPackage& package) : package_(package) {}

    std::vector<Triangles> read() {
        const HString start = startPart();
        const XMLNode root = model(start).root;
        const auto unit = DrGeMatrix3d::scaling(centimetresIn(root["unit"]));
        for (const XMLNode& item : root.child("build").getChildren("item"))
            add(item, start, unit, {});
        return std::move(solids_);
    }

private:
    struct Model {
        XMLNode root;
        std::map<HString, XMLNode> objects;
        /// The colours of each group of materials.
        std::map<HString, std::vector<std::optional<Color>>> colors;
    };
    /// What an object takes from those that contain it.
    struct Outer {
        int depth = 0;
        IString name = {};
        std::optional<Color> color = {};
    };

    /// Returns an invalid node when the part is missing. The file may write a blank in the name as "%20".
    XMLNode parse(std::string_view name) const {
        name.remove_prefix(name.starts_with('/') ? 1 : 0);
        const ZipPart* part = package_.getRoot()->getPart(name);
        if (!part)
            part = package_.getRoot()->getPart(Uri::UriDecode(name));
        Status status;
        XMLDocument document;
        require(!part || document.parse(part->read(status), status, HString(name)));
        return document.root();
    }

    HString startPart() const {
        for (const XMLNode& relation : parse("_rels/.rels").getChildren("Relationship")) {
            if (relation["Type"].value().ends_with("/3dmodel"))
                return relation["Target"];
        }
        return "3D/3dmodel.model";
    }

    const Model& model(const HString& part) {
        const auto [entry, isNew] = models_.try_emplace(part);
        Model& model = entry->second;
        if (isNew) {
            model.root = parse(part);
            require(bool(model.root));
            for (const XMLNode& each : model.root.child("resources").getChildren()) {
                if (each.name() == "object")
                    model.objects.emplace(each["id"].value(), each);
                // "basematerials", or "colorgroup" with the prefix of an extension
                for (const XMLNode& entry : each.getChildren()) {
                    for (const char* key : {"displaycolor", "color"}) {
                        if (const HString value = entry[key]; !value.empty())
                            model.colors[each["id"].value()].push_back(colorFrom(value));
                    }
                }
            }
        }
        return model;
    }

    /// "#RRGGBB", or "#RRGGBBAA" with the opacity.
    static std::optional<Color> colorFrom(const HString& text) {
        const QColor color(QString::fromStdString(text.substr(0, 7)));
        return color.isValid() ? std::optional(Color{color.redF(), color.greenF(), color.blueF()})
                               : std::nullopt;
    }

    /// The colour that an object or a triangle names itself. `key` is the attribute with its number.
    static std::optional<Color> colorOf(const XMLNode& node, const char* key, const Model& model) {
        const auto group = model.colors.find(node["pid"].value());
        if (group == model.colors.end())
            return {};
        const HString index = node[key];
        const auto i = numberFrom<std::size_t>(index.empty() ? "0" : index);
        return i < group->second.size() ? group->second[i] : std::nullopt;
    }

    /// The main colour of a body. Triangles without a colour have that of the object.
    static std::optional<Color> mainColor(const XMLNode& mesh, const std::vector<Corner>& corners,
                                          const std::optional<Color>& ofObject, const Model& model) {
        if (model.colors.empty())
            return ofObject;
        ColorAreas areas;
        std::size_t corner = 0;
        for (const XMLNode& triangle : mesh.child("triangles").getChildren("triangle")) {
            const auto own = colorOf(triangle, "p1", model);
            areas.add(own ? own : ofObject, std::span(corners).subspan(corner, 3));
            corner += 3;
        }
        return areas.largest();
    }

    static double centimetresIn(const HString& unit) {
        static const std::map<HString, double> units{
            {"", millimetre},  {"micron", 0.0001}, {"millimeter", millimetre},
            {"centimeter", 1}, {"inch", 2.54},     {"foot", 30.48},
            {"meter", 100}};
        require(units.contains(unit));
        return units.at(unit);
    }

    /// Twelve numbers. Points are rows in these files, so the numbers are the columns of the matrix.
    static DrGeMatrix3d transformFrom(const HString& text) {
        DrGeMatrix3d matrix;
        const QByteArrayList numbers = QByteArray::fromStdString(text).simplified().split(' ');
        require(text.empty() || numbers.size() == 12);
        for (int i = 0; i < 12 && !text.empty(); ++i)
            matrix.entry[i % 3][i / 3] = decimalFrom(numbers[i].toStdString());
        return matrix;
    }

    /// Adds the object that an item or a component refers to.
    void add(const XMLNode& reference, HString part, const DrGeMatrix3d& around, Outer outer) {
        constexpr int deepest = 32;
        for (const auto& [name, value] : reference.attributes()) {
            if (name.ends_with(":path"))
                part = value;
        }
        const Model& file = model(part);
        const auto found = file.objects.find(reference["objectid"]);
        require(found != file.objects.end() && outer.depth++ <= deepest &&
                !Progress::current().isCancelled());
        if (const HString name = found->second["name"]; !name.empty())
            outer.name = ToIString(name);
        if (const auto color = colorOf(found->second, "pindex", file))
            outer.color = color;
        const DrGeMatrix3d place = around * transformFrom(reference["transform"]);
        for (const XMLNode& component : found->second.child("components").getChildren("component"))
            add(component, part, place, outer);
        const XMLNode mesh = found->second.child("mesh");
        Triangles solid{.name = outer.name, .corners = {}};
        addCorners(mesh, place, solid);
        solid.color = mainColor(mesh, solid.corners, outer.color, file);
        solids_.push_back(std::move(solid));
    }

    void addCorners(const XMLNode& mesh, const DrGeMatrix3d& place, Triangles& solid) {
        const auto vertices = mesh.child("vertices").getChildren("vertex");
        const auto triangles = mesh.child("triangles").getChildren("triangle");
        const std::size_t cost = 1000 + vertices.size() + 3 * triangles.size();
        require(cost <= budget_);
        budget_ -= cost;

        std::vector<DrGePoint3d> points;
        for (const XMLNode& vertex : vertices)
            points.push_back(place * DrGePoint3d{decimalFrom(vertex["x"].value()),
                                                 decimalFrom(vertex["y"].value()),
                                                 decimalFrom(vertex["z"].value())});
        Points corners;
        // Mirroring turns a solid inside out, so the corners of its triangles are taken in reverse order.
        const bool mirrored = place.determinant() < 0;
        for (const XMLNode& triangle : triangles) {
            for (const char* corner : {"v1", mirrored ? "v3" : "v2", mirrored ? "v2" : "v3"}) {
                const auto index = numberFrom<std::size_t>(triangle[corner].value());
                require(index < points.size());
                corners.add(points[index]);
            }
        }
        takeCorners({&solid, 1}, {&corners, 1}, origins_);
    }

    const ZipPackage& package_;
    std::map<HString, Model> models_;
    std::vector<Triangles> solids_;
    Origins origins_;
    /// How many more points and corners may be read; each object counts as 1000. Objects may contain others
    /// many times, so a small file could grow without limit.
    std::size_t budget_ = 100'000'000;
};

}  // namespace

void warnOfEarlyEnd(const IString& path, Status& status) {
    status.addWarning(
        text("FileIncomplete", "The file ends too early, so parts of the design may be missing: ") + path,
        "ENDS_EARLY");
}

std::vector<Triangles> textStl(std::string_view content, const IString& path, Status& status) {
    std::vector<Triangles> solids;
    std::vector<Points> corners;
    bool isOpen = false;
    Words words(content);
    try {
        while (words.nextLine()) {
            const auto word = words.next();
            if (isKeyword(word, "solid")) {
                solids.push_back({words.remainder(), {}});
                corners.emplace_back();
                isOpen = true;
            } else if (isKeyword(word, "vertex")) {
                require(isOpen);
                // A corner in the last line is left out, since its last number may be incomplete.
                if (!words.isLastLine())
                    corners.back().add(words.point());
            } else if (isKeyword(word, "endloop") || isKeyword(word, "endsolid")) {
                require(isOpen && corners.back().count() % 3 == 0);
                isOpen = isKeyword(word, "endloop");
            }
        }
    } catch (const Unreadable&) {
        status += refusal(path, words.lineNumber());
        return {};
    }
    Origins origins;
    for (std::size_t i = 0; i < solids.size(); ++i)
        takeCorners({&solids[i], 1}, {&corners[i], 1}, origins);
    if (!isOpen)
        return solids;
    auto& last = solids.back().corners;
    last.resize(last.size() / 3 * 3);
    warnOfEarlyEnd(path, status);
    return solids;
}

std::map<HString, Color> materialsIn(const std::filesystem::path& file) {
    std::map<HString, Color> colors;
    std::error_code ignored;
    const HString content = std::filesystem::is_regular_file(file, ignored)
                                ? FileUtil::readTextFile(file).value_or(HString())
                                : HString();
    Words words(content);
    HString name;
    while (words.nextLine()) {
        const auto word = words.next();
        if (word == "newmtl")
            name = ToHString(words.remainder());
        if (word != "Kd")
            continue;
        try {
            colors[name] = {float(decimalFrom(words.next())), float(decimalFrom(words.next())),
                            float(decimalFrom(words.next()))};
        } catch (const Unreadable&) {
            // A colour can't be the reason to refuse a design.
        }
    }
    return colors;
}

/// Finds the files with the materials of an OBJ file. They are only looked for beside it, whatever folder the
/// file names. If its path is a link, they can be beside the link or beside the file itself.
class MaterialFiles {
public:
    explicit MaterialFiles(const std::filesystem::path& obj)
        : folders_{obj.parent_path(), FileUtil::realPath(obj).parent_path()} {}

    /// Returns the files that a line "mtllib" names, without those that an earlier line has named.
    std::vector<std::filesystem::path> next(const Words& line) {
        // The line has one name, maybe with blanks, or several, maybe in quotes.
        const QString whole = toQString(line.remainder());
        QStringList names{whole};
        static const QRegularExpression name(R"~("([^"]+)"|(\S+))~"), separator(R"([/\\])");
        for (const auto& match : name.globalMatch(whole))
            names << match.captured(match.lastCapturedIndex());
        std::vector<std::filesystem::path> files;
        for (const QString& each : names) {
            const auto file = find(each.section(separator, -1));
            std::error_code ignored;
            if (std::filesystem::is_regular_file(file, ignored) && named_.insert(file).second)
                files.push_back(file);
        }
        return files;
    }

private:
    /// Some systems ignore the case of letters in names.
    std::filesystem::path find(const QString& name) {
        std::error_code ignored;
        for (const auto& folder : folders_) {
            if (const auto file = folder / name.toStdString(); std::filesystem::exists(file, ignored))
                return file;
        }
        for (const auto& folder : entries_.empty() ? folders_ : decltype(folders_)()) {
            for (const std::filesystem::path& entry : folderEntries(folder))
                entries_.emplace(toQString(ToIString(entry.filename())).toCaseFolded(), entry);
        }
        const auto entry = entries_.find(name.toCaseFolded());
        return entry == entries_.end() ? std::filesystem::path() : entry->second;
    }

    const std::vector<std::filesystem::path> folders_;
    /// What the folders contain, by the names in small letters.
    std::map<QString, std::filesystem::path> entries_;
    std::set<std::filesystem::path> named_;
};

std::vector<std::filesystem::path> materialFilesOf(const std::filesystem::path& obj) {
    std::vector<std::filesystem::path> files;
    MaterialFiles materials(obj);
    std::ifstream stream(obj);
    for (std::string line; std::getline(stream, line);) {
        if (line.find("mtllib") == line.npos)
            continue;
        Words words(line);
        if (words.nextLine() && words.next() == "mtllib")
            std::ranges::move(materials.next(words), std::back_inserter(files));
    }
    return files;
}

/// Returns 0 if the triangles enclose a space, since each edge then belongs to two of them. If several
/// surfaces enclose it together, their numbers cancel each other out by "exclusive or".
static std::size_t rimOf(const std::vector<Corner>& corners) {
    std::size_t rim = 0;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const auto edge = std::minmax(corners[i], corners[i % 3 == 2 ? i - 2 : i + 1]);
        if (edge.first != edge.second)
            rim ^= boost::hash<std::pair<Corner, Corner>>()(edge);
    }
    return rim;
}

/// Joins the surfaces of different colours that only together enclose a space, since a solid must not fall
/// apart. It gets the colour with the largest area. The solids from `first` on belong to one object.
static void joinOpenSurfaces(std::vector<Triangles>& solids, std::size_t first) {
    if (solids.size() < first + 2)
        return;
    std::vector<Triangles*> open;
    ColorAreas areas;
    std::size_t rim = 0;
    for (Triangles& solid : solids | std::views::drop(first)) {
        if (const std::size_t own = rimOf(solid.corners)) {
            open.push_back(&solid);
            areas.add(solid.color, solid.corners);
            rim ^= own;
        }
    }
    if (open.empty() || rim != 0)
        return;
    Triangles& whole = *open.front();
    whole.color = areas.largest();
    for (Triangles* const other : open | std::views::drop(1)) {
        whole.corners.insert(whole.corners.end(), other->corners.begin(), other->corners.end());
        other->corners = {};
    }
}

std::vector<Triangles> obj(std::string_view content, const IString& path, Status& status) {
    constexpr std::size_t longestOutline = 20'000;
    Points points;
    std::vector<DrGePoint3d> outline;
    std::vector<Triangles> solids(1);
    std::vector<Points> corners(1);
    Origins origins;
    MaterialFiles materialFiles(toPath(path));
    std::map<HString, Color> materials;
    std::optional<Color> color;
    bool hasObjects = false;
    // The first body of the present object, and the one that gets its next faces.
    std::size_t object = 0, body = 0;
    const auto endObject = [&] {
        takeCorners(std::span(solids).subspan(object), std::span(corners).subspan(object), origins);
        joinOpenSurfaces(solids, object);
    };
    Words words(content);
    try {
        while (words.nextLine()) {
            const auto word = words.next();
            if (word == "v") {
                points.add(words.point());
            } else if (word == "o" || (word == "g" && !hasObjects)) {
                endObject();
                // Groups are parts of objects. In a file without objects, they are the objects.
                hasObjects = hasObjects || word == "o";
                solids.push_back({words.remainder(), {}});
                solids.back().color = color;
                corners.emplace_back();
                object = body = solids.size() - 1;
            } else if (word == "mtllib") {
                // If several files have a material, the first one counts.
                for (const auto& file : materialFiles.next(words))
                    materials.merge(materialsIn(file));
            } else if (word == "usemtl") {
                const auto known = materials.find(ToHString(words.remainder()));
                color = known == materials.end() ? std::nullopt : std::optional(known->second);
                // A body has only one colour, so an object becomes a body for each of its colours.
                const auto alike = std::find_if(solids.begin() + std::ptrdiff_t(object), solids.end(),
                                                [&](const auto& solid) { return solid.color == color; });
                if (alike != solids.end()) {
                    body = std::size_t(alike - solids.begin());
                } else {
                    body = solids.size();
                    solids.push_back({solids[object].name, {}});
                    solids.back().color = color;
                    corners.emplace_back();
                }
            } else if (word == "f") {
                outline.clear();
                for (auto corner = words.next(); !corner.empty(); corner = words.next()) {
                    // "point/texture/normal", counted from 1, or from the end when negative.
                    const auto index = numberFrom<std::int64_t>(corner.substr(0, corner.find('/')));
                    const auto from = index < 0 ? points.count() + index : index - 1;
                    require(from >= 0 && from < points.count() && outline.size() < longestOutline);
                    outline.push_back(points[std::size_t(from)]);
                }
                if (outline.size() < 3 && words.isLastLine())
                    warnOfEarlyEnd(path, status);
                if (outline.size() == 3)
                    std::ranges::for_each(outline, [&](const auto& point) { corners[body].add(point); });
                else
                    fill(outline, corners[body]);
            }
        }
        endObject();
    } catch (const Unreadable&) {
        status += refusal(path, words.lineNumber());
        return {};
    }
    return solids;
}

std::vector<Triangles> threeMf(const IString& path, Status& status) {
    try {
        const auto package = ZipPackage::open(toPath(path), status);
        require(package != nullptr);
        return ThreeMfReader(*package).read();
    } catch (const Unreadable&) {
        status += refusal(path);
        return {};
    }
}

}  // namespace Ks::MeshReaders
