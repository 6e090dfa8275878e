/*
 * Stores designs as zip packages and reads them back: a manifest, a folder for each asset with its
 * objects as JSON, its meshes and perhaps a picture, and JSON parts for links and flags. `write`
 * checks the limits, lets `pack` collect the parts on the calling thread, and saves on a worker
 * while previews are drawn, again if the design changed meanwhile. Reading goes through `guarded`,
 * which turns a thrown `Damage` into a status error. `contentOf` gives a fingerprint that `read`
 * keeps and `checkContent` compares before a file is replaced. `load` first takes what `ReadAhead`
 * has read on the same thread.
 */
#include "Platform/Data/Documents/DesignFile.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongRead.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/UnitSettings.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignLimits.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/MeshFile.h"
#include "Platform/Data/Documents/MeshPreparer.h"
#include "Platform/Data/Documents/RecordedObjects.h"
#include "Platform/Data/Service/ContentStore.h"

#include <QtCore/QCryptographicHash>

#include <fcntl.h>
#include <boost/uuid/string_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <sys/file.h>
#include <sys/stat.h>
#include <tbb/global_control.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>
#include <unistd.h>
#include <fstream>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace Ks {

namespace {

using json = nlohmann::ordered_json;

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("Platform", key, otherwise);
}

// With `replace`, bytes that are no valid UTF-8 become replacement characters. The default handler
// would throw, and one bad name would keep the whole design from being saved.
HString print(const json& value) {
    return value.dump(1, ' ', false, json::error_handler_t::replace);
}

/// Adds a part that is only made when the package is saved, which mostly happens on a worker thread.
template <class Make>
void addLater(ZipFolder& root, const HString& path, Make make) {
    // A deferred future runs `make` on the thread that first asks for the result, long after this
    // call has returned. So `make` must own all its data and not refer to locals or to a document
    // that may change.
    root.addPart(
        path, std::async(std::launch::deferred, [make = std::move(make)]() mutable { return print(make()); }),
        true);
}

/// The reason why a design file can't be read. Thrown and caught in this file.
struct Damage {
    // Goes to the log. The user sees the general, translated text from `guarded` instead.
    HString what;
};

/// Whether the text is nested only a little. Values are copied and printed recursively, so deep nesting would
/// overflow the stack.
bool isShallow(std::string_view text) {
    // 64 nested brackets pass. The 65th raises the depth above the limit, which ends the loop and
    // gives false.
    constexpr int deepest = 64;
    int depth = 0;
    bool inString = false;
    for (std::size_t i = 0; i < text.size() && depth <= deepest; ++i) {
        const char c = text[i];
        // The character after a backslash is skipped, so that an escaped quote doesn't seem to end
        // the string. Otherwise brackets in the rest of the text would be counted, or real ones
        // missed.
        if (c == '\\')
            ++i;
        else if (c == '"')
            inString = !inString;
        else if (!inString)
            depth += (c == '[' || c == '{') - (c == ']' || c == '}');
    }
    return depth <= deepest;
}

// Converts a number after checking its size, since converting a double to an integer type that
// can't hold it is undefined. The condition is negated so that NaN, for which each comparison is
// false, is refused too. A value that is no number makes `get` throw, and `guarded` reports that
// like damage.
template <class Number>
Number numberOf(const json& value) {
    if (!(std::abs(value.get<double>()) <= DesignLimits::largestNumber))
        throw Damage{"a number is out of range"};
    return value.get<Number>();
}

// Returns a JSON object or throws, so callers can use `find` and `items` without checking the
// type. Text that is nested too deeply becomes null and broken text becomes a discarded value.
// Neither is an object, so both end in the same error as a failed read.
json parse(const ZipFolder& folder, std::string_view part) {
    Status status;
    const ZipPart* found = folder.getPart(part);
    if (!found)
        throw Damage{HString(part) + " is missing"};
    const HString content = found->read(status);
    json value = isShallow(content) ? json::parse(content, nullptr, false) : json();
    if (status.isError() || !value.is_object())
        throw Damage{HString(part) + " is damaged"};
    return value;
}

// A missing key, a value of another type and an `object` that is no JSON object all give an empty
// text. Callers for which the text is essential must check for that themselves.
HString textOf(const json& object, const char* key) {
    const auto found = object.find(key);
    return found != object.end() && found->is_string() ? found->get<HString>() : HString();
}

// Stricter than `textOf`: a missing key counts as 0, but -1, 2.5 or a text throws. A manifest
// without `format` is therefore treated as format 0.
std::uint64_t countOf(const json& object, const char* key) {
    const auto found = object.find(key);
    if (found != object.end() && !found->is_number_unsigned())
        throw Damage{HString(key) + " is no whole number"};
    return found != object.end() ? found->get<std::uint64_t>() : 0;
}

// Returns a reference into `object`, or to a shared empty list if the key is missing or holds no
// list. `object` must outlive the loop over the result, so don't pass a temporary in a range-based
// `for`.
const json& listOf(const json& object, const char* key) {
    static const json none = json::array();
    const auto found = object.find(key);
    return found != object.end() && found->is_array() ? *found : none;
}

// ---- entities. Each mesh is stored in a part of its own, once, even if several bodies use it.

class MeshParts {
public:
    // One object serves one asset folder, for writing in `pack` or for reading in `readAsset`.
    // Meshes that two assets have in common are thus stored once in each folder.
    explicit MeshParts(ZipFolder* folder) : folder_(folder) {}

    // The address of the mesh is the key, so the meshes must live as long as this object, or a new
    // mesh at an old address would get the wrong name. The entry is inserted before the size is
    // taken: the first mesh becomes `Breps.BlobParts/1.mesh`, the second `2.mesh`. A further call
    // with the same mesh returns the name and adds no part.
    HString write(const std::shared_ptr<const Mesh>& mesh) {
        auto& name = names_[mesh.get()];
        if (name.empty()) {
            name = "Breps.BlobParts/" + std::to_string(names_.size()) + ".mesh";
            folder_->addPart(name, MeshFile::pieces(mesh), false);
        }
        return name;
    }

    // Bodies that name the same part get the same mesh object again, as they had before saving. A
    // missing part and one that can't be decoded both throw.
    std::shared_ptr<const Mesh> read(const HString& name) {
        auto& mesh = meshes_[name];
        if (mesh)
            return mesh;
        const ZipPart* part = folder_->getPart(name);
        mesh = part ? MeshFile::read(*part) : nullptr;
        if (!mesh)
            throw Damage{name + " is damaged"};
        return mesh;
    }

private:
    ZipFolder* const folder_;
    std::map<const Mesh*, HString> names_;
    std::map<HString, std::shared_ptr<const Mesh>> meshes_;
};

// A mesh is written as an object with the name of its part, and no other kind of property becomes
// an object, so `fromJson` can recognize it by that. A null mesh and an empty property both become
// null and come back as an empty property.
json toJson(const Property& property, MeshParts& meshes) {
    return std::visit(
        [&](const auto& value) -> json {
            using T = std::decay_t<decltype(value)>;
            if constexpr (std::is_same_v<T, std::monostate>)
                return nullptr;
            else if constexpr (std::is_same_v<T, std::shared_ptr<const Mesh>>)
                return value ? json{{"mesh", meshes.write(value)}} : json();
            else
                return value;
        },
        property);
}

// All elements must fit `T`. A text among numbers, a number among texts, a nested list or a null
// throws, so a damaged list isn't shortened or filled with zeros.
template <class T>
Property listFrom(const json& value) {
    std::vector<T> list;
    for (const json& element : value) {
        if (element.is_string() != std::is_same_v<T, HString> || element.is_structured() || element.is_null())
            throw Damage{"a list is damaged"};
        if constexpr (std::is_same_v<T, HString>)
            list.push_back(element.get<T>());
        else
            list.push_back(numberOf<T>(element));
    }
    return list;
}

// The JSON type alone decides the type of the property: 3 comes back as an integer and 3.0 as a
// double. This works because doubles are printed with their decimal point or exponent.
Property fromJson(const json& value, MeshParts& meshes) {
    switch (value.type()) {
        case json::value_t::boolean:
            return value.get<bool>();
        case json::value_t::number_integer:
        case json::value_t::number_unsigned:
            return numberOf<std::int64_t>(value);
        case json::value_t::number_float:
            return numberOf<double>(value);
        case json::value_t::string:
            return value.get<HString>();
        // The first element decides between texts and numbers, and `listFrom` then holds the
        // others to it. An empty list says nothing about its elements and becomes a list of
        // doubles.
        case json::value_t::array:
            return !value.empty() && value[0].is_string() ? listFrom<HString>(value)
                                                          : listFrom<double>(value);
        case json::value_t::object:
            return meshes.read(textOf(value, "mesh"));
        default:
            return {};
    }
}

// The position keeps the names of two assets of the same kind apart. With type `T` and subtype
// `S`, the first asset gets `T.S.1`, and a second one without a subtype gets `T.2`. Readers take
// the name from the manifest and don't build it again.
HString folderName(const Asset& asset, int position) {
    const AssetSubType* subType = asset.assetSubType();
    return asset.assetTypeIdentifier() + (subType ? "." + subType->identifier() : HString()) + "." +
           std::to_string(position + 1);
}

/// Returns the relative path from the folder of a design to another file. `real` is that folder without
/// links.
fs::path relativePath(const fs::path& file, const fs::path& folder, const fs::path& real) {
    const fs::path named = file.lexically_relative(folder);
    if (real == folder)
        return named;
    // A path that leaves the real folder and comes back by its name would lead from a copy to the original.
    const fs::path direct = FileUtil::realPath(file).lexically_relative(real);
    std::error_code ignored;
    // Say the folder `/home/work` is a link to `/data/work`, and the file is given as
    // `/data/work/a`. By name the path is `../../data/work/a` with five steps, but the direct one
    // is `a` with one step, so the direct path is taken. If `a` in the folder is itself a link to
    // a distant file, the path by name is the shorter one and keeps the link.
    const bool isShort =
        std::distance(named.begin(), named.end()) <= std::distance(direct.begin(), direct.end());
    // The path by name is used only if it really reaches the file when followed from the real
    // folder. If that can't be found out, `equivalent` returns false and the direct path is used.
    return isShort && fs::equivalent(real / named, file, ignored) ? named : direct;
}

// Saves several ways to find a component: the full path, the path from the design's folder and the
// identifiers of its lineage. `linkedFile` chooses among them on reading. It gets copies of the
// links because `pack` has it run later, perhaps on another thread.
json linksToJson(const std::vector<LinkInfo>& links, const IString& design) {
    json list = json::array();
    const fs::path cache = PathInfo::cloudCacheDirectory();
    std::error_code ignored;
    // Thousands of components usually belong to the same design.
    std::map<IString, fs::path> realFolders;
    for (const LinkInfo& link : links) {
        const fs::path file = toPath(link.toPath());
        // If the files were moved while the design was open, they still lie together in the new place.
        const IString& from = fs::exists(file, ignored) ? design : link.fromPath();
        // An empty path means that the folder hasn't been looked up. Resolving links asks the file
        // system, so it is done once for each design path and not again for each component.
        fs::path& real = realFolders[from];
        if (real.empty())
            real = FileUtil::realPath(toPath(from)).parent_path();
        // Designs in projects find each other by lineage.
        const fs::path fromHere = FileUtil::isBelow(file, cache)
                                      ? fs::path()
                                      : relativePath(file, toPath(from).parent_path(), real);
        json attributes = json::object();
        for (const auto& [key, value] : link.attributes())
            attributes[ToHString(key)] = ToHString(value);
        list.push_back({{"name", ToHString(link.name())},
                        {"type", link.linkType()},
                        {"path", file.string()},
                        {"pathFromHere", fromHere.string()},
                        {"lineageId", ToHString(link.lineageId())},
                        {"lineageUrn", ToHString(link.lineageUrn())},
                        {"versionUrn", ToHString(link.versionUrn())},
                        {"otherProgram", link.nonVeltraCADFile()},
                        {"keptVersions", link.keptVersions()},
                        {"attributes", std::move(attributes)}});
    }
    json part = json::object();
    part["links"] = std::move(list);
    return part;
}

/// Returns the file that the link of this design leads to. If both were copied or moved together, that is the
/// file in the new place, so that changes there don't reach the original. This also holds if another design
/// has replaced that file, as in a folder that was never copied. `real` is the design's path without links.
fs::path linkedFile(const json& link, const fs::path& design, const fs::path& real) {
    // If a design in `/a/p` refers to `../q/c` and both folders are copied to `/b`, the result is
    // `/b/q/c`. If that file doesn't exist, it is the saved path `/a/q/c`, even if nothing is
    // there either, so that the link still names a file. Links without a relative path, such as
    // those into the cloud cache, use the saved path at once.
    const fs::path fromHere = textOf(link, "pathFromHere"), saved = textOf(link, "path");
    if (fromHere.empty())
        return saved;
    std::error_code ignored;
    const auto isSame = [&](const fs::path& a, const fs::path& b) { return fs::equivalent(a, b, ignored); };
    // Opens the other file to read its manifest, which is slow compared with the path tests. The
    // condition below therefore asks this last.
    const auto isRight = [&](const fs::path& file) {
        return fs::is_regular_file(file, ignored) &&
               DesignFile::readLineage(ToIString(file)) == textOf(link, "lineageId");
    };
    const fs::path file = (design.parent_path() / fromHere).lexically_normal();
    // From a linked folder, ".." leads elsewhere than the text of the path says. There may be a copy of the
    // right design.
    const fs::path behindLinks = (real.parent_path() / fromHere).lexically_normal();
    // The second candidate wins only if the first is not the saved file, the two are different
    // files, and the second is either the saved file or has the expected lineage. In doubt the
    // path as the user sees it is kept.
    if (behindLinks != file && !isSame(file, saved) && !isSame(file, behindLinks) &&
        (isSame(behindLinks, saved) || isRight(behindLinks)))
        return behindLinks;
    return fs::is_regular_file(file, ignored) ? file : saved;
}

// Only an entry without a name counts as damage, since links are told apart by name. Other missing
// or unsuitable values get a default, so that a design still opens with an incomplete link.
std::vector<std::shared_ptr<LinkInfo>> linksFromJson(const json& object, const IString& design) {
    const fs::path real = FileUtil::realPath(toPath(design));
    std::vector<std::shared_ptr<LinkInfo>> links;
    for (const json& entry : listOf(object, "links")) {
        if (!entry.is_object() || textOf(entry, "name").empty())
            throw Damage{"a reference is damaged"};
        auto link = std::make_shared<LinkInfo>();
        link->name(ToIString(textOf(entry, "name")));
        const auto type = entry.find("type");
        link->linkType(type != entry.end() && type->is_number_integer() ? type->get<int>()
                                                                        : LinkInfo::reference);
        // The start of the link isn't read from the file but set to the place where the design is
        // now. It is then right for a moved or copied design too.
        link->fromPath(design);
        link->toPath(ToIString(linkedFile(entry, toPath(design), real)));
        link->lineageId(ToIString(textOf(entry, "lineageId")));
        link->lineageUrn(ToIString(textOf(entry, "lineageUrn")));
        link->versionUrn(ToIString(textOf(entry, "versionUrn")));
        const auto other = entry.find("otherProgram");
        // Comparing the JSON value with true gives false for any other type, where `get<bool>`
        // would throw.
        link->nonVeltraCADFile(other != entry.end() && *other == true);
        std::vector<HString> versions;
        // An entry that is no text becomes an empty text and isn't left out, so the others keep
        // their positions.
        for (const json& version : listOf(entry, "keptVersions"))
            versions.push_back(version.is_string() ? version.get<HString>() : HString());
        link->keptVersions(std::move(versions));
        const auto attributes = entry.find("attributes");
        if (attributes != entry.end() && attributes->is_object()) {
            for (const auto& [key, value] : attributes->items())
                link->attributeValue(ToIString(key),
                                     value.is_string() ? ToIString(value.get<HString>()) : IString());
        }
        links.push_back(std::move(link));
    }
    return links;
}

/// Whether the file can't be read because of its permissions or because another program is writing it. It
/// isn't damaged then.
bool isLocked(const fs::path& path) {
    // `O_NONBLOCK` keeps the call from waiting, for example if the path is a named pipe without a
    // writer.
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0)
        return errno == EACCES;
    // A shared lock is refused while another program holds an exclusive one, and `LOCK_NB` makes
    // the call fail at once instead of waiting. `errno` must be read before `close`, which may
    // change it. If the lock was granted, closing the file gives it back.
    const bool held = ::flock(file, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    ::close(file);
    return held;
}

bool isArchive(const IString& path) {
    return Strings::equalIgnoringCase(ToIString(toPath(path).extension()), L".v3z");
}

/// Whether the file's extension says that it isn't a design.
bool isOtherType(const IString& path) {
    // A name without an extension doesn't count as another type, so such a file is reported as
    // damaged.
    const std::string extension = toPath(path).extension().string();
    return !extension.empty() && !isArchive(path) && !DocumentMgr::get()->documentType(extension);
}

// The technical message goes to the log, and `status` gets a text for the user. The lock is tested
// first because a locked file would otherwise be called damaged. A missing file and a file of
// another type have texts of their own but share the code `DAMAGED`, so callers can't tell them
// apart by the code.
std::unique_ptr<ZipPackage> openPackage(const IString& path, Status& status) {
    Status own;
    auto package = ZipPackage::open(toPath(path), own);
    if (package)
        return package;
    appLog(LogType::error, own.toString());
    if (isLocked(toPath(path))) {
        status.addError(text("DesignLocked", "The file is locked: ") + path, "FILE_LOCKED");
        return nullptr;
    }
    std::error_code ignored;
    status.addError(!fs::exists(toPath(path), ignored)
                        ? text("DesignMissing", "There is no such file: ") + path
                    : isOtherType(path) ? text("DesignType", "Files of this type can't be opened: ") + path
                                        : text("DesignDamaged", "The file is damaged or no design: ") + path,
                    "DAMAGED");
    return nullptr;
}

/// Runs `read` and turns damage into an error.
template <class Result, class Read>
Result guarded(const IString& path, Status& status, const Read& read) {
    // If the package can't be opened, `openPackage` has already added the error. In each case of
    // failure the result is an empty `Result`: a null document, an empty text or false. If `read`
    // itself adds an error and returns, as for a design that is too new, that error is kept as it
    // is.
    auto package = openPackage(path, status);
    if (!package)
        return {};
    try {
        return read(*package);
    } catch (const Damage& damage) {
        // A part whose reading was cancelled may look damaged. The user then gets the cancellation
        // and no message about a damaged file.
        if (Progress::current().isCancelled())
            return status += LongWork::cancelled(), Result();
        appLog(LogType::error, ToHString(path) + ": " + damage.what);
    } catch (const std::exception& error) {
        appLog(LogType::error, ToHString(path) + ": " + error.what());
    }
    // An archive may open as a zip package and fail here because it lacks the parts of a design.
    // It gets a text that says what to do with it.
    const IString reason =
        isArchive(path) ? text("DesignInArchive", "This file is an archive. Upload it, and use its design: ")
                        : text("DesignDamaged", "The file is damaged or no design: ");
    status.addError(reason + path, "DAMAGED");
    return {};
}

/// A picture of the design, or the one in its file if none can be made.
HString previewOf(const Asset& asset, const HString& part) {
    const Document* document = asset.document();
    const TemporaryFile picture(".png");
    if (document->isOpen() && !document->isNoGraphics() &&
        asset.adapter()->saveThumbnail(ToIString(picture.path()), false))
        return FileUtil::readTextFile(picture.path()).value_or(HString());
    // The picture in the last saved file is the substitute. It is found only if the asset had the
    // same type, subtype and position then, because `part` is made from these.
    Status ignored;
    const auto package = document->isOnDisk() ? ZipPackage::open(toPath(document->path()), ignored) : nullptr;
    const ZipPart* found = package ? package->getRoot()->getPart(part) : nullptr;
    return found ? found->read(ignored) : HString();
}

}  // namespace

StrongRef<Document> DesignFile::makeNew(const DocumentType* type, AssetType* assetType,
                                        const HString& subType) {
    StrongRef<Document> document = new Document(type);
    Asset* const asset = document->addAsset(assetType, subType);
    auto* settings = asset->create<CommonData::CommonDataAssetSettings>(nullptr, L"Settings");
    // If the option names a unit that the unit system doesn't know, the settings keep their own
    // default.
    if (const IString unit = GeneralOptionGroup::get()->generalUnit(); Units::UnitSystem::find(unit))
        settings->activeUnitSystem(unit);
    // Named views are created by their class names, since this library can't include `Platform/Scene`.
    Entity* const home =
        asset->create("NamedView", asset->create("NamedViews", settings, L"Named Views"), L"HOME");
    home->set("fixed", true);
    home->set("modifiable", false);
    // Designs of other kinds need a component and a root instance that points to it. An asset that
    // isn't CAD has no such tree and keeps just its settings and views.
    if (assetType->identifier() != nonCadAssetType) {
        const auto* adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
        auto* component = adapter->newComponent(L"(Unsaved)");
        auto* instance = asset->create<Comp::ComponentInstance>(nullptr, L"Root");
        instance->set("root", true);
        instance->target(component);
        if (assetType->identifier() == drawingAssetType) {
            // Each list holds pairs of x and y, and the last point repeats the first to close the
            // outline. The first is the edge of the sheet from (0, 0) to (42, 29.7), the second a
            // frame that lies 1 inside it, from (1, 1) to (41, 28.7).
            asset->create<Geometry::Sketch>(component, L"Sheet")
                ->curves({{0, 0, 42, 0, 42, 29.7, 0, 29.7, 0, 0}, {1, 1, 41, 1, 41, 28.7, 1, 28.7, 1, 1}});
            // A drawing opens in a flat view that faces its sheet.
            settings->sceneUp(DrGeVector3d::kYAxis);
            settings->defaultSceneUp(DrGeVector3d::kYAxis);
            settings->sceneFront(DrGeVector3d::kZAxis);
            settings->currentHomeUp(DrGeVector3d::kYAxis);
            settings->currentHomePosition({0, 0, 10});
            constexpr int orthographic = 1;
            settings->currentProjection(orthographic);
        }
    }
    // Filling the document is part of making it and no change by the user, so this must stay the
    // last step.
    document->clearChange();
    return document;
}

// Applies the same limits as `read`, so that a design that passes here isn't refused for them when
// it is opened. The results of all assets are collected, and the user sees them together.
Status DesignFile::check(const Document& document) {
    Status limits;
    for (const auto& asset : document.assets_)
        limits += DesignLimits::check(*asset, document.displayName());
    // A design that can't be opened again would be lost when the user closes it.
    return limits.isOk() ? Status()
                         : StatusCode::makeError(
                               text("DesignBeyondLimits",
                                    "Nothing was saved, since the file could not be opened again. Undo your "
                                    "last steps or remove components, then save. ") +
                                   limits.toString(),
                               "LIMIT");
}

void DesignFile::paintBetweenSteps(const Document& document) {
    // Timers may run during this call and change the document. Callers must not hold iterators or
    // references into its containers across it. On other threads, and for designs that aren't open
    // or have no links, nothing happens.
    if (isUIThread() && document.isOpen() && document.linkMgr()->hasLinks())
        LongWork::InSteps(IString()).goOn();
}

bool DesignFile::write(Document& document, const IString& path, Status& status,
                       std::optional<HString> replaced) {
    // `replaced` is the fingerprint that the file at `path` is expected to have; without it, the
    // file is overwritten unchecked. The lambda captures it by reference, so that it sees the new
    // value that is set at the end of a round.
    const auto mayReplace = [&] { return replaced ? checkContent(path, *replaced) : Status(); };
    const IString title = text("SavingDesign", "Saving ") + document.displayName();
    // Timers still run while the window waits, and one of them may change the design. Then the file is
    // written again, since the caller expects it to contain the current state.
    for (;;) {
        paintBetweenSteps(document);
        // Must be taken before the check and the packing. A change during any later step then
        // makes the counts differ, and the file is written again.
        const auto changes = document.changeCount();
        if (const Status unreadable = check(document); unreadable.isError()) {
            status += unreadable;
            return false;
        }
        Drawings drawings;
        paintBetweenSteps(document);
        const auto package = pack(document, path, &drawings);
        paintBetweenSteps(document);
        bool saved = false;
        // The worker saves while the second function draws on this side. The package holds futures
        // for the previews, which are fulfilled by these drawings, so saving can't finish before
        // they have run. `package` and `drawings` must live until `run` returns.
        LongWork::run(
            title, [&](Progress&) { saved = save(*package, status, document.isCloud(), mayReplace); },
            [&] {
                // Two thirds of the processors draw the previews. The others write the file and compute
                // hashes.
                const auto processors =
                    int(tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism));
                // With 12 processors the arena gets 8, and with a single one `max` raises 0 to 1.
                tbb::task_arena(std::max(1, processors * 2 / 3)).execute([&] {
                    std::ranges::for_each(drawings, [](auto& draw) { draw(); });
                });
            });
        if (saved)
            RecordedObjects::noteWritten(document, path);
        if (!saved || document.changeCount() == changes)
            return saved;
        // The file now has the content that this round wrote. With the old fingerprint, the next
        // round would take it for somebody else's changes and refuse to replace it.
        if (replaced)
            replaced = contentOf(path);
    }
}

std::unique_ptr<ZipPackage> DesignFile::pack(Document& document, const IString& path) {
    return pack(document, path, nullptr);
}

// Reads the document on the calling thread and hands the package data of its own, so that most of
// the text can be produced later on a worker. With `drawings`, the previews are left as tasks that
// the caller must run before or while the package is saved.
std::unique_ptr<ZipPackage> DesignFile::pack(Document& document, const IString& path, Drawings* drawings) {
    auto package = ZipPackage::create(toPath(path));
    ZipFolder* const root = package->getRoot();
    json manifest{{"format", newestFormat},
                  {"softwareVersion", SoftwareVersion::versionInfo().number()},
                  {"documentType", document.documentType()->identifier()},
                  {"identifier", to_string(document.identifier())},
                  {"lineageId", ToHString(document.lineageId())},
                  {"name", ToHString(document.documentName())},
                  {"assets", json::array()}};
    for (int i = 0; i < document.assets(); ++i) {
        Asset& asset = *document.asset(i);
        const HString folder = folderName(asset, i);
        manifest["assets"].push_back({{"folder", folder},
                                      {"type", asset.assetTypeIdentifier()},
                                      {"subType", asset.subType_},
                                      {"name", ToHString(asset.name())},
                                      {"active", &asset == document.activeAsset()}});
        MeshParts meshes(root->addFolder(folder));
        std::map<HString, json> segments;
        for (const auto& [id, entity] : asset.entities()) {
            json::object_t properties;
            // A growing object would copy its members each time.
            properties.reserve(entity->properties().size());
            for (const auto& [key, value] : entity->properties())
                properties.emplace(key, toJson(value, meshes));
            // Objects are grouped by segment, and the first `push_back` turns the empty JSON value
            // into a list. A segment without objects gets no entry and thus no part, which
            // `readAsset` accepts.
            segments[asset.segmentOf(entity.get())->name()].push_back(
                {{"id", id}, {"type", entity->type_}, {"properties", std::move(properties)}});
        }
        for (auto& [segment, entities] : segments) {
            json part = json::object();
            part["entities"] = std::move(entities);
            // `exchange` gives the data away, so its memory is freed as soon as this part is
            // printed and not when the whole package is gone. The function can therefore run only
            // once.
            addLater(*root, folder + "/" + segment + ".json",
                     [part = std::move(part)]() mutable { return std::exchange(part, {}); });
        }
        // `previewPart` builds the same path from the manifest. Both must be changed together.
        const HString preview = folder + "/Previews/small.png";
        // A design is saved without its picture rather than not at all.
        const auto draw = [&asset, preview]() -> HString {
            try {
                return previewOf(asset, preview);
            } catch (const std::exception& error) {
                appLog(LogType::error, HString("The preview can't be drawn: ") + error.what());
                return {};
            }
        };
        // There are three cases. An open design with a list gets a future that is fulfilled when
        // the caller runs the drawing. A design that isn't open gets the picture of its last file
        // now, if there is one. An open design without a list is packed without a preview.
        if (drawings && document.isOpen())
            root->addPart(preview, drawings->emplace_back(draw).get_future());
        else if (HString saved = document.isOpen() ? HString() : draw(); !saved.empty())
            root->addPart(preview, std::move(saved), false);
    }
    json flags = json::object();
    for (const auto& [key, value] : document.customFlags())
        flags[key] = value;
    root->addPart("manifest.json", print(manifest));
    const LinkInfos& present = document.linkMgr()->allLinkInfos();
    // The pointers are collected first because `paintBetweenSteps` below may let a timer add or
    // remove links, which would break a loop over `present`. They also keep a removed link alive
    // until it is copied.
    std::vector<std::shared_ptr<LinkInfo>> shared;
    shared.reserve(present.size());
    for (const auto& [name, link] : present)
        shared.push_back(link);
    // Copies, since the user interface may change the links before the package is saved.
    std::vector<LinkInfo> links;
    links.reserve(shared.size());
    const bool isRecoveryCopy = FileUtil::isBelow(toPath(path), PathInfo::crashRecoveryDirectory());
    for (const auto& link : shared) {
        // Thousands of links take a while. If a timer changes the design meanwhile, `write` packs it again.
        if (constexpr std::size_t atOnce = 1000; drawings && links.size() % atOnce == 0)
            paintBetweenSteps(document);
        links.push_back(*link);
        // The design may have found a component by another path than the link names. The component's own copy
        // has that path, by which both find each other again, even if the file is missing then.
        if (const Document* const shown = link->toDocument();
            isRecoveryCopy && shown && Utility::isPlainFile(*shown))
            links.back().toPath(shown->path());
    }
    addLater(*root, "links.json", [links = std::move(links), path] { return linksToJson(links, path); });
    root->addPart("properties.json", print(flags));
    return package;
}

// The cause goes to the log in full. A cancellation and `NEWER_VERSION` are passed on unchanged,
// so that callers can recognize them. Other failures get a text for the user and the code
// `DISK_FULL` or `WRITE`.
bool DesignFile::save(ZipPackage& package, Status& status, bool toBeStored,
                      const std::function<Status()>& mayReplace) {
    Status own;
    if (package.save(own, toBeStored ? Store::hashAhead() : nullptr, mayReplace))
        return true;
    appLog(LogType::error, own.toString());
    if (LongWork::wasCancelled(own) || own.matchingError("NEWER_VERSION"))
        status += own;
    else
        status.addError(text("DesignNotWritten", "The design can't be written: ") + own.toString(),
                        own.matchingError("DISK_FULL") ? "DISK_FULL" : "WRITE");
    return false;
}

void DesignFile::reserveIds(Asset& asset) {
    Entity* const settings = asset.adapter()->assetSettings();
    if (!settings)
        return;
    // Identifiers are the sorted keys of the map, so the last key is the highest. If the settings
    // say 45 and the highest object present is 40, 45 is kept, and the numbers in between aren't
    // given out again. The settings are themselves an object of the asset, so the map isn't empty
    // here.
    const EntityId last = std::max(settings->get<std::int64_t>("lastId"), asset.entities_.rbegin()->first);
    settings->store("lastId", last);
    asset.lastId_ = std::max(asset.lastId_, last);
}

// Fills an asset that `addAsset` has just made. It throws at the first object that doesn't fit,
// and `read` then drops the whole document, so nobody gets half an asset.
void DesignFile::readAsset(Asset& asset, ZipFolder* folder) {
    MeshParts meshes(folder);
    for (int i = 0; i < asset.segments(); ++i) {
        const HString part = asset.segment(i)->name() + ".json";
        // `pack` writes no part for a segment without objects, so a missing one is normal.
        if (!folder->getPart(part))
            continue;
        const json segment = parse(*folder, part);
        for (const json& entry : listOf(segment, "entities")) {
            const auto id = entry.is_object() ? entry.find("id") : entry.end();
            const auto properties = entry.is_object() ? entry.find("properties") : entry.end();
            // The order matters: the type is tested before the number is converted, and the size
            // before `get` is used. Identifiers start at 1, since a parent of 0 means none. An
            // identifier that the asset already has, also from another segment, is damage.
            if (id == entry.end() || !id->is_number_integer() || numberOf<EntityId>(*id) < 1 ||
                asset.entity(id->get<EntityId>()) || properties == entry.end() || !properties->is_object())
                throw Damage{"an object is damaged"};
            const HString type = textOf(entry, "type");
            const auto entity = EntityClassBase::make(type);
            entity->id_ = id->get<EntityId>();
            // The type is kept as the text from the file, and `pack` writes this text again.
            entity->type_ = type;
            for (const auto& [key, value] : properties->items())
                entity->store(key, fromJson(value, meshes));
            asset.insert(entity.get());
        }
    }
    // Can be tested only after all segments are read, since a parent may be in a later segment
    // than its child.
    const auto isPlaced = [&asset](const auto& entry) {
        const auto parent = entry.second->template get<std::int64_t>("parent");
        return parent == 0 || asset.entity(parent);
    };
    if (!std::all_of(asset.entities().begin(), asset.entities().end(), isPlaced))
        throw Damage{"an object hangs in the air"};
    // The order must have as many entries as there are objects. If two claim the same place, it
    // has fewer.
    if (asset.order_.size() != asset.entities().size())
        throw Damage{"two objects have one place"};
    reserveIds(asset);
}

// Returns the file size and a hash of the list, or an empty text if the file can't be read. A
// changed part changes its checksum in the list, so even a large design is compared by reading
// only its end.
HString DesignFile::contentOf(const IString& path) {
    // At the end of a zip package is a list with the checksums of all its parts, and after it a record of 22
    // bytes with the size of that list.
    constexpr std::uintmax_t recordSize = 22, sizePosition = 12, longest = 1 << 26;
    std::error_code error;
    const std::uintmax_t size = fs::file_size(toPath(path), error);
    if (error)
        return {};
    std::ifstream file(toPath(path), std::ios::binary);
    if (!file)
        return {};
    const auto end = [&](std::uintmax_t count) {
        // The count comes from the file and may be nonsense. It is limited to the file size, so
        // that the seek stays inside the file, and to 1 << 26 = 67108864 bytes, so that a damaged
        // record can't demand gigabytes.
        HString bytes(std::min({count, size, longest}), '\0');
        file.seekg(-std::streamoff(bytes.size()), std::ios::end);
        file.read(bytes.data(), std::streamsize(bytes.size()));
        return bytes;
    };
    const HString record = end(recordSize);
    std::uint32_t listSize = 0;
    if (record.size() == recordSize)
        std::memcpy(&listSize, record.data() + sizePosition, sizeof(listSize));
    // The list lies directly before the record, so both are read together from the end. With a
    // list of 1000 bytes these are the last 1022. The sum is made in the wider type and can't
    // overflow.
    const HString list = end(recordSize + listSize);
    return std::to_string(size) + "-" +
           QCryptographicHash::hash(QByteArrayView(list.data(), qsizetype(list.size())),
                                    QCryptographicHash::Sha256)
               .toHex()
               .toStdString();
}

// Succeeds if the file still has the content `known`. It also does if no content can be read, for
// example because the file is gone.
Status DesignFile::checkContent(const IString& path, const HString& known) {
    const auto stateOf = [file = toPath(path)] {
        // Stays zero if `stat` fails, so a missing file has a state that can be compared too. The
        // inode shows that a file was replaced by another, even if the size is the same.
        struct stat info {};
        ::stat(file.c_str(), &info);
        return std::tuple(info.st_ino, info.st_size, info.st_mtim.tv_sec, info.st_mtim.tv_nsec);
    };
    // On a slow disk, somebody else may save the file while its former content is still being read.
    for (auto state = stateOf();;) {
        const HString content = contentOf(path);
        if (!content.empty() && content != known)
            return StatusCode::makeError(text("FileHasNewerChanges",
                                              "The file has changes that the open design lacks. Use Save As "
                                              "to keep both: ") +
                                             path,
                                         "NEWER_VERSION");
        // `exchange` stores the new state and returns the one from before reading. If they are
        // equal, nobody wrote in between and the result holds. Otherwise the file is read again.
        if (const auto before = std::exchange(state, stateOf()); before == state)
            return {};
    }
}

StrongRef<Document> DesignFile::read(const IString& path, Status& status) {
    // Taken before the package is opened. If somebody saves in between, the document has an
    // outdated fingerprint, and a later check reports newer changes. In the other order those
    // changes could be overwritten unnoticed.
    const HString content = contentOf(path);
    return guarded<StrongRef<Document>>(path, status, [&](ZipPackage& package) -> StrongRef<Document> {
        const ZipFolder& root = *package.getRoot();
        const json manifest = parse(root, "manifest.json");
        // Comes before the other parts are read, since a newer format may store them differently
        // and would then be reported as damaged.
        if (countOf(manifest, "format") > newestFormat) {
            status.addError(
                text("DesignTooNew", "The design was saved by a newer version of the program: ") + path,
                "TOO_NEW");
            return {};
        }
        const DocumentType* type = DocumentMgr::get()->documentType(textOf(manifest, "documentType"));
        if (!type)
            throw Damage{"its kind is unknown"};
        StrongRef<Document> document = new Document(type);
        // The generator throws on a text that is no UUID, and `guarded` reports that as damage.
        document->identifier(boost::uuids::string_generator()(textOf(manifest, "identifier")));
        document->lineageId(ToIString(textOf(manifest, "lineageId")));
        document->documentName_ = ToIString(textOf(manifest, "name"));
        document->lastSavedSoftwareVersion(countOf(manifest, "softwareVersion"));
        bool isRepaired = false;
        for (const json& entry : listOf(manifest, "assets")) {
            AssetType* assetType = AssetTypeMgr::get()->assetType(textOf(entry, "type"));
            ZipFolder* folder = root.getFolder(textOf(entry, "folder"));
            // The text command `Options.FindFPDataCorruption /repair` removes the folder of a damaged flat
            // pattern, but not its entry in the manifest.
            if (!folder && textOf(entry, "subType") == "FlatPatternAssetSubType") {
                isRepaired = true;
                continue;
            }
            if (!assetType || !folder)
                throw Damage{"a design is missing"};
            Asset* asset =
                document->addAsset(assetType, textOf(entry, "subType"), ToIString(textOf(entry, "name")));
            readAsset(*asset, folder);
            // Returns without throwing, so that the user sees which limit is exceeded and not that
            // the file is damaged.
            if (const Status limits = DesignLimits::check(*asset, path); limits.isError()) {
                status += limits;
                return {};
            }
            if (entry.value("active", false))
                document->activeAsset_ = asset;
        }
        if (document->assets() == 0)
            throw Damage{"it has no design"};
        for (const auto& link : linksFromJson(parse(root, "links.json"), path))
            document->linkMgr()->addLink(link);
        const json properties = parse(root, "properties.json");
        // Flags are kept as text. A number or a truth value in the file becomes its JSON text,
        // such as `true`.
        for (const auto& [key, value] : properties.items())
            document->customFlags_[key] = value.is_string() ? value.get<HString>() : value.dump();
        document->path_ = document->savedPath_ = path;
        document->base(content);
        RecordedObjects::noteRead(*document, content);
        document->onDisk_ = true;
        // Must come after the document is filled and before a repaired design is marked as
        // changed, since it would remove that mark.
        document->clearChange();
        // Only this computer has the repaired file, until the user saves a new version.
        if (isRepaired)
            document->markDirty(false);
        return document;
    });
}

namespace {

// Keeps the errors with the document, so that they reach whoever loads it later and not the one
// who read ahead.
struct Loaded {
    StrongRef<Document> document;
    Status status;
};
// Each thread has its own map. `load` finds a design here only on the thread that made the
// `ReadAhead`, and no lock is needed.
thread_local std::map<IString, Loaded> readAhead;

Loaded loadNow(const IString& path, bool toBeShown) {
    constexpr double readingPart = 0.2;
    Loaded loaded;
    {
        // If the design will be shown, reading takes the first fifth of the progress and preparing
        // the meshes the rest. Otherwise reading takes all of it. The block ends this step before
        // the next one begins.
        const Progress::Step step(0, toBeShown ? readingPart : 1);
        loaded.document = DesignFile::read(path, loaded.status);
    }
    const Progress::Step step(readingPart, 1);
    if (loaded.document && toBeShown)
        MeshPreparer::prepareAll(*loaded.document);
    return loaded;
}

}  // namespace

DesignFile::ReadAhead::ReadAhead(std::vector<IString> paths, bool toBeShown) : paths_(std::move(paths)) {
    // Each task writes to a slot of its own, so the tasks need no lock. The vector must not change
    // its size while they run.
    std::vector<Loaded> loaded(paths_.size());
    LongWork::run({}, [&](Progress& progress) {
        tbb::parallel_for(std::size_t(0), paths_.size(), [&](std::size_t i) {
            if (!progress.isCancelled())
                loaded[i] = loadNow(paths_[i], toBeShown);
        });
    });
    // Done here and not in the tasks, because those may run on other threads and would fill the
    // maps of those threads.
    for (std::size_t i = 0; i < paths_.size(); ++i)
        readAhead[paths_[i]] = std::move(loaded[i]);
}

// Drops the designs that nobody has loaded. Those that `load` took are no longer in the map, and
// erasing them again does nothing. The object must be destroyed on the thread that made it.
DesignFile::ReadAhead::~ReadAhead() {
    for (const IString& path : paths_)
        readAhead.erase(path);
}

StrongRef<Document> DesignFile::load(const IString& path, bool toBeShown, Status& status) {
    // The function below holds a share of this and copies of its arguments, so they stay valid
    // even if reading still goes on when the user cancels and this call returns.
    const auto loaded = std::make_shared<Loaded>();
    bool wanted = true;
    // `extract` removes the entry, so a design that was read ahead is handed out once. A second
    // call for the same path reads the file again and gets a separate document.
    if (auto ahead = readAhead.extract(path))
        *loaded = std::move(ahead.mapped());
    else
        wanted = LongWork::read(text("OpeningDesign", "Opening ") + ToIString(toPath(path).stem()),
                                [=](Progress&) { *loaded = loadNow(path, toBeShown); });
    // After a cancellation `loaded` isn't touched, since the reading may still be writing to it.
    status += wanted ? loaded->status : LongWork::cancelled();
    return wanted ? loaded->document : nullptr;
}

HString DesignFile::readPart(const IString& path, const HString& part, Status& status) {
    return guarded<HString>(path, status, [&](ZipPackage& package) {
        const ZipPart* found = package.getRoot()->getPart(part);
        if (!found)
            throw Damage{part + " is missing"};
        return found->read(status);
    });
}

JSONNode DesignFile::readManifest(const IString& path, Status& status) {
    return JSONNode(readPart(path, "manifest.json", status));
}

// Errors are dropped here, though they are logged. `linkedFile` compares the result with the
// lineage that a link expects.
HString DesignFile::readLineage(const IString& path) {
    Status unreadable;
    return readManifest(path, unreadable)["lineageId"].asHString();
}

HString DesignFile::readProperties(const IString& path, Status& status) {
    return readPart(path, "properties.json", status);
}

// Takes the folder of the active asset from the manifest. The part itself may be missing, since a
// design can be saved without a picture.
HString DesignFile::previewPart(const IString& path) {
    Status ignored;
    const JSONNode manifest = readManifest(path, ignored);
    for (const JSONRef& asset : manifest["assets"].children()) {
        if (asset["active"].asBool())
            return asset["folder"].asHString() + "/Previews/small.png";
    }
    return {};
}

HString DesignFile::readPreview(const IString& path) {
    Status ignored;
    const HString part = previewPart(path);
    return part.empty() ? HString() : readPart(path, part, ignored);
}

// Writes a copy whose links contain file names but no folders: `/work/parts/wheel` becomes
// `wheel`. `picture` is added only if the design has no preview of its own.
bool DesignFile::copyForOthers(const IString& path, const fs::path& picture, const IString& copy,
                               Status& status) {
    const HString preview = picture.empty() ? HString() : previewPart(path);
    return guarded<bool>(path, status, [&](ZipPackage& package) {
        if (!package.isSound())
            throw Damage{"a part is damaged"};
        ZipFolder& root = *package.getRoot();
        if (!preview.empty() && !root.getPart(preview))
            root.addFile(preview, picture);
        json content = parse(root, "links.json");
        bool namesFolders = false;
        for (json& link : content["links"]) {
            const fs::path file = textOf(link, "path");
            namesFolders |= file.has_parent_path();
            link["path"] = file.filename().string();
            link.erase("pathFromHere");
        }
        // The part is replaced only if a link named a folder, so that a package that needs no
        // change stays unchanged.
        if (namesFolders)
            root.addPart("links.json", print(content));
        // False without an error in `status` means that there was nothing to change and no copy
        // was made. The file at `path` can then be used as it is.
        return package.changed() && package.saveAs(toPath(copy), status);
    });
}

// Points links to new places and saves the design in its own file. `files` maps names of links to
// paths, and links that it doesn't name stay as they are.
Status DesignFile::showFiles(const IString& path, const JSONRef& files) {
    Status status;
    guarded<bool>(path, status, [&](ZipPackage& package) {
        ZipFolder& root = *package.getRoot();
        json content = parse(root, "links.json");
        for (json& link : content["links"]) {
            const JSONRef file = files[textOf(link, "name")];
            if (!file)
                continue;
            link["path"] = file.asHString();
            // `linkedFile` prefers the relative path, which still leads to the old place. Without
            // it, the new path is used.
            link.erase("pathFromHere");
        }
        root.addPart("links.json", print(content));
        return save(package, status);
    });
    return status;
}

// Searches the JSON directly and makes no document, which is much less work. The first match
// counts. `componentId` must not be empty, since `textOf` gives an empty text for objects without
// an identifier, and one of these would match. Any failure gives an empty text.
HString DesignFile::readPartNumber(const IString& path, std::string_view componentId) {
    Status ignored;
    return guarded<HString>(path, ignored, [&](ZipPackage& package) -> HString {
        const ZipFolder& root = *package.getRoot();
        const json manifest = parse(root, "manifest.json");
        for (const json& asset : listOf(manifest, "assets")) {
            const json design = parse(root, textOf(asset, "folder") + "/Design.json");
            for (const json& entity : listOf(design, "entities")) {
                const auto properties = entity.find("properties");
                if (properties != entity.end() && textOf(*properties, "persistentIdentifier") == componentId)
                    return textOf(*properties, "partNumber");
            }
        }
        return {};
    });
}

// The paths are resolved from where the file is now, just as when the design is opened. An empty
// list can mean that there are no links or that the file can't be read.
std::vector<std::shared_ptr<LinkInfo>> DesignFile::readLinks(const IString& path) {
    Status ignored;
    using Links = std::vector<std::shared_ptr<LinkInfo>>;
    return guarded<Links>(path, ignored, [&](ZipPackage& package) {
        return linksFromJson(parse(*package.getRoot(), "links.json"), path);
    });
}

}  // namespace Ks
