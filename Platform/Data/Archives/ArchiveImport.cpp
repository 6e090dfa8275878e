/*
 * Unpacks an archive of designs, or copies a single design, into a private temporary folder, and
 * prepares the files to be stored in a project or kept as files. `unpack` or `take` comes first
 * and fills `map_`, `uploadOrder_` and `missing_`. Then `prepareForProject` or `prepareAsFiles`
 * gives the nodes new lineages and versions and rewrites the links between the files. After
 * `prepareForProject`, `designs`, `membersOf` and `versionOf` describe what to store, with the
 * help of the version numbers in `newest_`. A node with an empty `localPath` isn't imported, and
 * the destructor deletes the folder.
 */
#include "Platform/Data/Archives/ArchiveImport.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Archives/FileOnDiskBatchUpdater.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/LocalService.h"

#include <fstream>
#include <ranges>

namespace fs = std::filesystem;

namespace Ks {

namespace {

constexpr std::size_t mostFiles = 20'000;

/// Makes tags in `detail` harmless, since it comes from the archive and messages may be shown as rich text.
Status refusal(const char* key, const char* english, const HString& detail = {}) {
    return StatusCode::makeError(StringTable::getLocalizedString("KsData", key, english) +
                                     toQString(detail).replace('<', u'‹').toStdWString(),
                                 "DAMAGED");
}

Status damaged(const HString& name) {
    return refusal("ArchiveFileDamaged", "A file in the archive is damaged: ", name);
}

/// Returns a warning that names the missing designs, if there are any. The others are imported.
Status lacks(const std::set<IString>& designs, const char* key, const char* english) {
    // The empty status lets callers return or add the result without checking whether anything is
    // missing.
    if (designs.empty())
        return {};
    IString names;
    for (const IString& name : designs)
        names += (names.empty() ? L"" : L", ") + name;
    return StatusCode::makeWarning(StringTable::getLocalizedString("KsData", key, english) +
                                   toQString(names).replace('<', u'‹').toStdWString());
}

/// Never writes more than the size that the archive names for the part, since the caller has compared only
/// this size with its limit.
Status extract(const ZipPart& part, const fs::path& target) {
    std::ofstream stream(target, std::ios::binary);
    const bool read = part.readInPieces([&](const ZipPart::Take& take) {
        std::vector<char> buffer(1 << 16);
        // Works through the part in pieces of at most 64 KiB: 150,000 bytes are taken as 65,536,
        // 65,536 and 18,928.
        for (std::uint64_t left = part.size(); left > 0;) {
            const std::size_t count = std::min<std::uint64_t>(left, buffer.size());
            if (!take(buffer.data(), count) || !stream.write(buffer.data(), std::streamsize(count)))
                return false;
            left -= count;
        }
        return true;
    });
    // Has to be checked before `read`, since a failed write also ends the reading and would
    // otherwise be reported as a damaged archive.
    if (!stream.flush())
        return FileUtil::failure(target, errno);
    return read                                ? Status()
           : Progress::current().isCancelled() ? LongWork::cancelled()
                                               : damaged(part.getName());
}

/// Unpacks all files of an archive's top folder. `room` is the number of bytes that may still be unpacked.
Status extractZipContents(const fs::path& file, const fs::path& folder, std::uint64_t& room) {
    Status status;
    const auto package = ZipPackage::open(file, status);
    if (!package)
        return refusal("ArchiveUnreadable", "The file is damaged or no archive. ",
                       ToHString(status.toString()));
    const std::vector<ZipPart*> parts = package->getRoot()->parts();
    for (const ZipPart* part : parts) {
        // This loop checks the sizes of all parts before the next one writes the first file, so a
        // refused archive leaves nothing half unpacked here. Comparing before subtracting also
        // keeps the unsigned `room` from wrapping around.
        if (part->size() > room || parts.size() > mostFiles)
            return refusal("ArchiveTooLarge", "The archive would grow beyond all measure when unpacked.");
        room -= part->size();
    }
    for (std::size_t i = 0; i < parts.size() && status.isOk(); ++i) {
        const Progress::Step step(double(i) / double(parts.size()), double(i + 1) / double(parts.size()));
        // The inner archive lies in the folder that it is unpacked into. A part with the same name
        // as the archive would overwrite the file that is being read, so it is skipped.
        if (const fs::path target = folder / parts[i]->getName(); target != file)
            status = extract(*parts[i], target);
    }
    return status;
}

JSONNode readDescription(const fs::path& file) {
    std::error_code error;
    // If the file doesn't exist, `file_size` returns the largest possible number, so a missing
    // file is treated like one that is too large: both are parsed as empty text.
    const bool fits = fs::file_size(file, error) <= V3z::largestDescription;
    return JSONNode(fits ? FileUtil::readTextFile(file).value_or("") : "");
}

constexpr char unpacked[] = "V3z";

fs::path unpackingFolder() {
    return TemporaryFile::folder() / unpacked;
}

/// Returns the keys of the rows in a configured design's table.
std::set<HString> rowsOf(const V3zNode& design) {
    Status unreadable;
    const StrongRef<Document> document = DesignFile::read(ToIString(design.localPath), unreadable);
    std::set<HString> keys;
    if (const auto* const table = ConfigurationTable::of(document.get()))
        std::ranges::transform(table->rows(), std::inserter(keys, keys.end()), ConfigurationTable::keyOf);
    return keys;
}

bool isDrawing(const V3zNode& node) {
    return node.contentType == "v2d";
}

/// Whether the import makes a link lead to the imported design. The archive has the source of derived
/// geometry only if the workflow is `PushPullDerive`. Otherwise the link stays as it is.
bool isRepaired(const V3zNode& host, const V3zNode::Relationship& relationship) {
    return isDrawing(host) || relationship.type.empty() || relationship.type == "XREF" ||
           (relationship.type == "DERIVED" && relationship.workflow == V3z::PushPullDerive);
}

}  // namespace

ArchiveImport::~ArchiveImport() {
    std::error_code error;
    // The parent is the unique folder from `makeFolder`. It holds both the unpacked files and the
    // numbered folders that `place` makes beside them, so this removes everything the import has
    // written there.
    if (!folder_.empty())
        fs::remove_all(folder_.parent_path(), error);
    if (error)
        appLog(LogType::information, "V3Z Import error: " + error.message());
}

// Looks into an archive without unpacking its designs. Only a missing description gives an empty
// summary. If the inner archive or its manifest is absent, too large or unreadable, just
// `pimVersion` stays empty.
ArchiveImport::Summary ArchiveImport::inspect(const Path& file) {
    Status ignored;
    const auto package = ZipPackage::open(file, ignored);
    if (!package || !package->getRoot()->getPart(V3z::designDescription))
        return {};
    const ZipPart* const inner = package->getRoot()->getPart(V3z::pimZip);
    Summary summary{true, inner != nullptr, {}};
    const TemporaryFile zip("zip"), manifest("json");
    if (!inner || inner->size() > V3z::largestDescription || extract(*inner, zip.path()).isError())
        return summary;
    const auto data = ZipPackage::open(zip.path(), ignored);
    const ZipPart* const part = data ? data->getRoot()->getPart(V3z::pimManifest) : nullptr;
    if (part && part->size() <= V3z::largestDescription && extract(*part, manifest.path()).isOk())
        summary.pimVersion = readDescription(manifest.path())["version"].asHString();
    return summary;
}

bool ArchiveImport::isUnpacked(const Path& file) {
    // Compares the name first, since this is asked for each component of an assembly, and finding the folder
    // takes several accesses to the disk.
    return std::ranges::count(file, fs::path(unpacked)) > 0 &&
           file.native().starts_with((unpackingFolder() / "").native());
}

void ArchiveImport::removeTemporaryFiles() {
    // Folders that hold a file needed for recovery survive, and so does their parent, because it
    // is itself an entry of the temporary folder that is cleared in the second pass.
    const Path archives = unpackingFolder();
    std::set<Path> kept{archives};
    if (!folderEntries(archives).empty()) {
        for (const Path& file : filesNeededForRecovery()) {
            // The first component below `archives` is the unique folder of one import. A needed
            // file `import7/Gear/part` therefore keeps all of `import7`, including the designs
            // that it links to.
            if (isUnpacked(file))
                kept.insert(archives / *file.lexically_relative(archives).begin());
        }
    }
    std::error_code ignored;
    for (const Path& folder : {archives, TemporaryFile::folder()}) {
        for (const Path& entry : folderEntries(folder)) {
            if (!kept.contains(entry))
                fs::remove_all(entry, ignored);
        }
    }
}

// For a source named `Gear.zip`, the path ends in `V3z`, a unique name and `Gear`. The unique
// level keeps imports of equally named files apart.
void ArchiveImport::makeFolder(const Path& source) {
    const Path unique = TemporaryFile::generate("import", {});
    // Tabs show the name of this folder if another design with the same name is open.
    folder_ = FileUtil::makePrivateFolder(unpackingFolder() / unique.filename() / source.stem());
}

Status ArchiveImport::unpack(const Path& archive) {
    // An archive whose unpacked files would need more room than this is refused. No real design is compressed
    // by such a factor, so the archive was made to fill the disk.
    constexpr std::uint64_t largestFactor = 100, alwaysAllowed = 256 << 20;
    std::error_code error;
    const std::uint64_t size = fs::file_size(archive, error);
    if (error)
        return FileUtil::failure(archive, error.value());
    // Both calls below draw on the same `room`, so the inner archive gets only what the outer one
    // has left. An archive of 1 MiB may grow to 256 MiB, since 100 MiB is below the minimum, and
    // one of 10 MiB may grow to 1000 MiB.
    std::uint64_t room = std::max(alwaysAllowed, size * largestFactor);
    makeFolder(archive);
    Status status = extractZipContents(archive, folder_, room);
    // The inner archive is unpacked into the same folder, so that `createV3zMap` finds the files
    // of both side by side.
    if (status.isOk() && fs::exists(folder_ / V3z::pimZip, error))
        status = extractZipContents(folder_ / V3z::pimZip, folder_, room);
    return status.isOk() ? createV3zMap() : status;
}

Status ArchiveImport::createV3zMap() {
    if (!map_.read(readDescription(folder_ / V3z::designDescription)))
        return refusal("ArchiveUndescribed", "The archive does not say which designs it holds.");
    std::error_code error;
    if (fs::exists(folder_ / V3z::pimManifest, error) &&
        !map_.readPIMManifest(readDescription(folder_ / V3z::pimManifest)))
        return refusal("V3ZPIMImportError", "Error reading PIM manifest file");
    // `place` looks at the path of a node's configured design, so that design has to come earlier
    // in this order than its configurations. `assignLineages` also numbers versions in this order.
    uploadOrder_ = V3zNodeSorter::sort(map_);
    for (const int id : uploadOrder_) {
        if (const Status status = place(*map_.find(id)); status.isError())
            return status;
    }
    // Missing components only lead to a warning, but without the root there is nothing to import.
    if (root().localPath.empty())
        return refusal("ArchiveWithoutDesign", "The archive holds no design: ", root().downloadAs);
    countReferences();
    return lacks(missing_, "ArchiveLacksDesigns", "The archive lacks designs that others in it refer to: ");
}

/// Moves a design into a folder of its own. If several nodes name the same file, only the first gets it.
Status ArchiveImport::place(V3zNode& node) {
    // The node stays without a path and isn't reported as missing, so the import goes on without
    // it.
    if (!isNativeDesignMimeType(Store::mimeTypeOf(node.extension()))) {
        appLog(LogType::warning, "Unexpected mime type in v3z: " + node.downloadAs);
        return {};
    }
    const Path source = folder_ / node.downloadAs;
    std::error_code error;
    // Only a plain file name is accepted, so that the source lies directly in `folder_`. A second
    // node with the same name ends up here too, because the file has already been moved away for
    // the first.
    if (Path(node.downloadAs).has_parent_path() || node.downloadAs.find('\0') != HString::npos ||
        !fs::is_regular_file(source, error)) {
        missing_.insert(ToIString(node.friendlyName));
        return {};
    }
    // Each node's folder is named after its id, so the file can keep its name without colliding
    // with others.
    node.localPath =
        FileUtil::makePrivateFolder(folder_.parent_path() / std::to_string(node.id)) / node.downloadAs;
    fs::rename(source, node.localPath, error);
    // Without its configured design, a configuration becomes an ordinary design.
    if (const V3zNode* const design = map_.find(node.configuredDesign); design && design->localPath.empty())
        node.configuredDesign = 0;
    noteUndescribed(node);
    return error ? FileUtil::failure(source, error.value()) : Status();
}

/// Notes the designs that the archive's description lacks, for the warning about missing designs. Their names
/// are only in the links that lead to them. Those with the workflow `Manyform` aren't needed, since their
/// geometry was copied.
void ArchiveImport::noteUndescribed(const V3zNode& host) {
    std::set<IString> roles;
    // First collects the roles of links whose targets have no node at all, then looks up these
    // roles among the links in the file. Nodes that exist but have no file are noted by `place`
    // instead.
    for (const auto& [id, relationship] : host.relationships) {
        if (!map_.find(id) && isRepaired(host, relationship) && relationship.workflow != V3z::Manyform)
            roles.insert(ToIString(relationship.role));
    }
    if (roles.empty())
        return;
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(host.localPath))) {
        if (roles.contains(link->name()))
            missing_.insert(link->attributeValue(LinkUtility::DocDisplayNameAttribute));
    }
}

// Counts how often each node is used by a configuration or a repaired link, then drops the nodes
// that nobody uses. Links from a design to itself and links from designs without a file don't
// count. All nodes have to be placed before, since the paths decide which links count.
void ArchiveImport::countReferences() {
    for (const int id : uploadOrder_) {
        const V3zNode& host = *map_.find(id);
        if (V3zNode* const design = map_.find(host.configuredDesign))
            ++design->referenceCount;
        for (const auto& [target, relationship] : host.relationships) {
            V3zNode* const child = map_.find(target);
            if (child && child != &host && !host.localPath.empty() && isRepaired(host, relationship))
                ++child->referenceCount;
        }
    }
    // The root is usually not referred to by others, so it is kept even with a count of 0.
    // Clearing the path makes `repairLinks` treat links to a dropped node as unrepaired. After
    // this, each id left in `uploadOrder_` has a file.
    std::erase_if(uploadOrder_, [this](int id) {
        V3zNode& node = *map_.find(id);
        if (node.referenceCount == 0 && id != map_.rootId)
            node.localPath.clear();
        return node.localPath.empty();
    });
}

// Imports one design that comes without an archive, as a map with a single node. The original is
// only read: the changes are made to the copy in the new folder.
Status ArchiveImport::take(const Path& design, const JSONRef& shownFiles) {
    makeFolder(design);
    V3zNode node{.id = 1, .downloadAs = design.filename().string(), .friendlyName = design.stem().string()};
    node.localPath = folder_ / node.downloadAs;
    Status status = FileUtil::copy(design, node.localPath);
    if (status.isError())
        return status;
    // The design has no description that names its version, so the lineage stands for both. With a
    // single node, this can't confuse two versions.
    node.about = node.lineage = DesignFile::readManifest(ToIString(design), status)["lineageId"].asHString();
    if (status.isOk() && shownFiles.size() > 0)
        status = DesignFile::showFiles(ToIString(node.localPath), shownFiles);
    if (status.isError())
        return status;
    map_.rootId = node.id;
    map_.nodes[node.id] = node;
    uploadOrder_ = {node.id};
    // A reference can only work if its target is already an item in the project's store. The
    // others are named in the warning, which is added to the status without making the import
    // fail.
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(design))) {
        if (link->linkType() == LinkInfo::reference &&
            !LocalService::get()->item(ToHString(link->lineageId())))
            missing_.insert(link->attributeValue(LinkUtility::DocDisplayNameAttribute));
    }
    return status +=
           lacks(missing_, "DesignLacksReferences",
                 "In the project it lacks designs that the file shows, even if you have uploaded them too. "
                 "To bring them along, open the file, use Export Archive, and upload the archive: ");
}

/// All versions of one design become versions of one item. If the archive has several files of one version,
/// since that is shown with different components, only the first is stored: links say which they show.
void ArchiveImport::assignLineages(const HString& rootLineage) {
    const bool isNewItem = !LocalService::get()->item(rootLineage);
    std::map<HString, std::pair<HString, std::vector<HString>>> items;
    // Entered before the loop, so that `try_emplace` finds it and all versions of the root's
    // design get the lineage that the caller has chosen.
    if (isNewItem)
        items[root().lineage].first = rootLineage;
    for (const int id : uploadOrder_) {
        V3zNode& node = *map_.find(id);
        const V3zNode* const design = map_.find(node.configuredDesign);
        // A configuration is identified by its configured design and its row, so the same row in
        // two versions of the table leads to one item.
        const HString key = design ? design->lineage + "/" + node.row : node.lineage;
        auto& [lineage, versions] =
            items.try_emplace(key, Store::newLineageId(), std::vector<HString>()).first->second;
        // Nodes with equal `about` share a number. If the nodes of one item have the values a, b,
        // a in upload order, they become versions 1, 2 and 1.
        auto own = std::ranges::find(versions, node.about);
        if (own == versions.end())
            own = versions.insert(own, node.about);
        node.newLineage = lineage;
        node.newVersion = int(own - versions.begin()) + 1;
    }
    // Only the root itself becomes a version of an existing item. The version's number isn't known yet.
    if (!isNewItem) {
        root().newLineage = rootLineage;
        root().newVersion = 0;
    }
    std::map<int, std::set<HString>> rows;
    // `designs` tells files apart by their new lineage and version, so it can only be called after
    // the loop above.
    const std::vector<const V3zNode*> stored = designs();
    for (auto& [id, node] : map_.nodes) {
        int& newest = newest_[node.newLineage];
        const V3zNode* const design = map_.find(node.configuredDesign);
        if (!design) {
            newest = std::max(newest, node.newVersion);
            continue;
        }
        // Each version of a configured design creates a version of each member that its table has.
        newest = 0;
        // `stored` is in upload order, so `newest` counts the versions in which the row has
        // existed so far. If the row is in the tables of versions 1 and 3 but not 2, the member
        // that belongs to version 3 gets number 2. Its own version counts without a look at the
        // table.
        for (const V3zNode* const each : stored) {
            if (each->newLineage != design->newLineage)
                continue;
            const bool isOwn = each->newVersion == design->newVersion;
            // Kept by id, so that each table is read from disk only once, however many members the
            // design has.
            if (!isOwn && !rows.contains(each->id))
                rows[each->id] = rowsOf(*each);
            newest += isOwn || rows[each->id].contains(node.row);
            if (isOwn)
                node.newVersion = newest;
        }
    }
}

Status ArchiveImport::prepareForProject(const HString& rootLineage) {
    assignLineages(rootLineage);
    return rewrite(false);
}

Status ArchiveImport::prepareAsFiles() {
    // New lineages, since links with the former ones would lead to the designs in the projects. The version
    // is the one from which drawings and derived designs are up to date when they are uploaded later.
    for (auto& [id, node] : map_.nodes) {
        node.newLineage = Store::newLineageId();
        node.newVersion = 1;
    }
    const Status status = rewrite(true);
    std::error_code ignored;
    // Write protection has to wait until `rewrite` has saved the files.
    for (const int id : uploadOrder_)
        fs::permissions(map_.find(id)->localPath, fs::perms::owner_read, ignored);
    return status;
}

Status ArchiveImport::rewrite(bool asFiles) {
    FileOnDiskBatchUpdater updater;
    std::map<HString, HString> copies;
    // The table has to be complete before the first link is repaired, since a design may refer to
    // any other. A root with version 0 gets only an entry for its lineage, because its version has
    // no id yet.
    for (const int id : uploadOrder_) {
        const V3zNode& node = *map_.find(id);
        copies[node.lineage] = node.newLineage;
        if (node.newVersion)
            copies[node.about] = Store::versionId(node.newLineage, node.newVersion);
    }
    for (const int id : uploadOrder_) {
        const V3zNode& node = *map_.find(id);
        // Designs of workspaces that aren't installed stay unchanged, since nothing here can read them.
        if (!DocumentMgr::get()->documentType(node.extension()))
            continue;
        if (!updater.updateDocumentPropertiesStream(node.localPath, node.about))
            return damaged(node.downloadAs);
        updater.files[node.localPath].placedInCache = true;
        updater.updateLinkInfoOnDisk(node.localPath, {.lineageUrn = ToIString(node.newLineage),
                                                      .displayName = ToIString(node.friendlyName)});
        repairLinks(node, asFiles, copies, updater);
    }
    if (updater.saveAllToDisk())
        return {};
    // A failed save doesn't say why, so the cause is narrowed down: first cancellation, then a
    // design that can't be read. If all files are readable, lack of room is what remains.
    if (Progress::current().isCancelled())
        return LongWork::cancelled();
    const auto isReadable = [](const auto& entry) {
        Status ignored;
        return DesignFile::read(ToIString(entry.first), ignored).get() != nullptr;
    };
    if (!std::ranges::all_of(updater.files, isReadable))
        return refusal("ArchiveNotRewritten", "A design is damaged.");
    return StatusCode::makeError(StringTable::getLocalizedString(
                                     "KsData", "ArchiveNoRoom",
                                     "The designs can't be written. Make room on the disk, then try again."),
                                 "DISK_FULL");
}

void ArchiveImport::repairLinks(const V3zNode& host, bool asFiles, const std::map<HString, HString>& copies,
                                FileOnDiskBatchUpdater& updater) {
    std::map<HString, const V3zNode*> byRole;
    // A null pointer means that the description knows the link but it must stay as it is. That
    // differs from a role that isn't in the map at all, for which the search by version below is
    // allowed.
    for (const auto& [id, relationship] : host.relationships)
        byRole[relationship.role] = id != host.id && isRepaired(host, relationship) ? map_.find(id) : nullptr;
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(host.localPath))) {
        const auto related = byRole.find(ToHString(link->name()));
        const V3zNode* target = related != byRole.end() ? related->second : nullptr;
        // The archive's description may lack links of other types than `reference`. If the archive contains
        // the version that such a link names, the link is changed too.
        if (related == byRole.end() && link->linkType() != LinkInfo::reference) {
            const auto found = std::ranges::find(map_.nodes, ToHString(link->versionUrn()),
                                                 [](const auto& entry) { return entry.second.about; });
            target = found != map_.nodes.end() ? &found->second : nullptr;
        }
        if (!target || target->localPath.empty()) {
            updater.files[host.localPath].unrepairedLinkNames.insert(link->name());
            continue;
        }
        const HString version =
            target->newVersion ? Store::versionId(target->newLineage, target->newVersion) : "";
        // Has to come before `keptVersions` is used, since `isEarlier` looks up the new lineages
        // in `newest_`, not those from the archive.
        link->keepCopies(copies);
        // If the newest version of an item is 3, a link to version 2 is earlier and one to version
        // 3 isn't. Lineages without an entry in `newest_` never count as earlier.
        const auto isEarlier = [this](const HString& urn) {
            const auto newest = newest_.find(Store::lineageOf(urn));
            return newest != newest_.end() && Store::isVersionId(urn) &&
                   Store::numberOfVersion(urn) < newest->second;
        };
        const bool showsEarlier = isEarlier(version) || std::ranges::any_of(link->keptVersions(), isEarlier);
        updater.updateLinkInfoOnDisk(host.localPath,
                                     {.name = link->name(),
                                      .path = asFiles ? ToIString(target->localPath) : L"",
                                      .lineageUrn = ToIString(target->newLineage),
                                      .versionUrn = ToIString(version),
                                      .displayName = ToIString(target->friendlyName),
                                      .keptVersions = link->keptVersions(),
                                      .unpins = EarlierVersions::isPinned(*link) && !showsEarlier});
    }
}

// Returns the files to be stored as versions, in upload order and without configurations, which
// arise from their configured design.
std::vector<const V3zNode*> ArchiveImport::designs() const {
    std::vector<const V3zNode*> found;
    const V3zNode& last = map_.nodes.at(map_.rootId);
    // The root's key is entered in advance. A duplicate of the root is thus left out even if it
    // comes first in the order, while the root itself gets in through the comparison of addresses.
    std::set<std::tuple<HString, int, HString>> versions{{last.newLineage, last.newVersion, last.about}};
    for (const int id : uploadOrder_) {
        const V3zNode& node = map_.nodes.at(id);
        if (!node.configuredDesign &&
            (&node == &last || versions.emplace(node.newLineage, node.newVersion, node.about).second))
            found.push_back(&node);
    }
    return found;
}

std::map<HString, HString> ArchiveImport::membersOf(const V3zNode& design) const {
    std::map<HString, HString> members;
    for (const int id : uploadOrder_) {
        const V3zNode& node = map_.nodes.at(id);
        // Compares lineages instead of ids, so that the result covers the members of all versions
        // of the design, not only those of the given one.
        if (node.configuredDesign && map_.nodes.at(node.configuredDesign).newLineage == design.newLineage)
            members[node.row] = node.newLineage;
    }
    return members;
}

// Needs the entry in `newest_` that `assignLineages` makes, since `at` throws without it. If the
// file can't be read, the version has only its name, file and item.
Store::NewVersion ArchiveImport::versionOf(const V3zNode& design) const {
    Store::NewVersion version{.itemId = design.newLineage,
                              .name = design.friendlyName,
                              .extension = design.extension(),
                              .file = design.localPath,
                              .shareFile = true};
    Status unreadable;
    const StrongRef<Document> document = DesignFile::read(ToIString(design.localPath), unreadable);
    if (!document)
        return version;
    if (document->isConfiguredDesign())
        version.subType = CloudFileUtility::ConfiguredDesignSubType;
    const JSONNode properties(PartNumbers::versionProperties(*document));
    // Runs after the document's own properties are set, so the archive's metadata wins where both
    // have the same key.
    for (const auto& [key, value] : design.metadata)
        properties[key] = value;
    version.properties = properties.stringify();
    const bool drawing = document->findAsset(drawingAssetType) != nullptr;
    // Reads the links from the rewritten file, so the references name the new items and versions.
    // In a drawing, every link counts as `DRAWING`, even a derived one.
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        version.references.push_back(
            {.toItemId = ToHString(link->lineageId()),
             .toVersion = Store::numberOfVersion(ToHString(link->versionUrn())),
             .kind = drawing                                 ? "DRAWING"
                     : link->linkType() == LinkInfo::derived ? "DERIVED"
                                                             : "XREF",
             .name = ToHString(link->attributeValue(LinkUtility::DocDisplayNameAttribute))});
    }
    if (design.newVersion == newest_.at(design.newLineage))
        EarlierVersions::showNewest(version, newest_);
    const Path picture = Path(design.localPath).replace_extension("png");
    // The picture is written beside the design, in the folder that the import deletes at the end.
    // Without a preview, or if writing fails, the version simply has no thumbnail.
    if (const HString preview = DesignFile::readPreview(ToIString(design.localPath));
        !preview.empty() && FileUtil::writeFile(picture, preview).isOk())
        version.thumbnail = picture;
    return version;
}

}  // namespace Ks
