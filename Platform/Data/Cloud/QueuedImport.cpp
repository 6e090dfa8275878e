#include "Platform/Data/Cloud/QueuedImport.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/VersionPictures.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Service/LocalServiceData.h"

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

Status refusal(const char* key, const char* english, const IString& detail = {}) {
    return StatusCode::makeError(StringTable::getLocalizedString("KsData", key, english) + detail);
}

Status unreadable(const fs::path& file) {
    return refusal("ImportFileMissing", "The file can't be read: ", ToIString(file));
}

/// Entries from earlier program versions have no content of their own, but only name the user's file.
fs::path presentContentOf(const QueueItem& item, std::size_t number = 0) {
    const fs::path content = contentOf(item, number);
    std::error_code ignored;
    return fs::exists(content, ignored) ? content : sourceOf(item, number);
}

/// Returns the folders below the user's destination that a file belongs into. The files of a folder that he
/// has added keep their places.
fs::path subfoldersOf(const QueueItem& item, std::size_t number) {
    const fs::path top = item.arguments["subfolders"].asHString();
    const fs::path own =
        (top / sourceOf(item, number).parent_path().lexically_relative(sourceOf(item).parent_path()))
            .lexically_normal();
    return top.empty() || *own.begin() == ".." ? top : own;
}

/// The id of a folder that an upload creates. Its further files find the folder by that, since somebody may
/// have renamed or moved it meanwhile.
HString createdFolder(const QueueItem& item, const HString& parent, const HString& name) {
    return Store::derivedFolderId(parent, item.workflowId + name);
}

/// Goes down from `folder` along a path such as "Frame/Bolts", as far as the folders exist. Returns the rest
/// of the path.
QStringList follow(const QueueItem& item, const QString& path, HString& folder) {
    const LocalService& service = *LocalService::get();
    QStringList names = path.split('/', Qt::SkipEmptyParts);
    names.removeAll(".");
    while (!names.empty()) {
        const HString name = Store::usualName(names.front().toStdString());
        const auto created = service.folder(createdFolder(item, folder, name));
        const auto folders = service.folders(folder);
        const auto known = std::ranges::find(folders, name, &Store::Folder::name);
        if (created)
            folder = created->id;
        else if (known != folders.end())
            folder = known->id;
        else
            break;
        names.removeFirst();
    }
    return names;
}

/// Finds the folder below `parent` to which a path leads. Missing folders are created.
Status findFolder(const QueueItem& item, const QString& path, HString& parent) {
    for (const QString& missing : follow(item, path, parent)) {
        const HString name = Store::usualName(missing.toStdString());
        Store::Folder created;
        const Status status =
            LocalService::get()->createFolder(parent, name, created, createdFolder(item, parent, name));
        if (status.isError())
            return status;
        parent = created.id;
    }
    return {};
}

/// Some programs count the versions of a file in its ending, as in "part.prt.3".
bool isNumber(const HString& ending) {
    return !ending.empty() && std::ranges::all_of(ending, [](char c) { return c >= '0' && c <= '9'; });
}

/// Returns the path from the assembly to the file of a part, by which the next upload recognises the part.
HString placeOf(const QueueItem& item, std::size_t number) {
    const fs::path place = sourceOf(item, number).lexically_relative(sourceOf(item).parent_path());
    return (isNumber(extensionOf(place)) ? fs::path(place).replace_extension() : place).string();
}

/// Returns the parts that were uploaded with an assembly, by the places of their files. The newest version
/// of the assembly may have been uploaded without some of them.
std::map<HString, Store::Reference> partsOf(const HString& assembly) {
    const LocalService& service = *LocalService::get();
    std::map<HString, Store::Reference> parts;
    std::set<HString> known;
    for (const Store::Version& version : service.versions(assembly)) {
        for (const Store::Reference& part : service.references(version.id)) {
            const auto item = known.insert(part.toItemId).second ? service.item(part.toItemId) : std::nullopt;
            const auto stored = service.version(Store::versionId(part.toItemId, part.toVersion));
            if (item && !item->trashed && stored)
                parts.try_emplace(JSONNode(stored->properties)["source"].asHString(), part);
        }
    }
    return parts;
}

HString hashOf(const fs::path& file) {
    HString hash;
    Store::hashFile(file, hash);
    return hash;
}

/// Whether the part was made from a file with the same content.
bool isMadeFrom(const Store::Reference& part, const fs::path& file) {
    const auto version = LocalService::get()->version(Store::versionId(part.toItemId, part.toVersion));
    return version && JSONNode(version->properties)["sourceHash"].asHString(version->content) == hashOf(file);
}

/// The part number of an item that gets a new version. The new version keeps it, since other systems may use
/// it. Empty for a new item.
IString formerPartNumber(const HString& itemId) {
    const auto item = LocalService::get()->item(itemId);
    const auto former = item ? LocalService::get()->version(item->tipVersionId()) : std::nullopt;
    return JSONNode(former ? former->properties : "{}")["partNumber"].asIString();
}

/// Whether changes that the user has saved are still on their way to the project.
bool hasSavedChanges(const HString& lineage) {
    return std::ranges::any_of(CloudFileStore::get()->queuedFiles(lineage),
                               [](const QueueItem& save) { return !isImport(save) && hasChanges(save); });
}

/// Whether the user may replace the part, and nobody has changed it since its file was uploaded.
bool isReplaceable(const Store::Reference& part, const Store::Item& item) {
    const LocalService& service = *LocalService::get();
    const auto newest = service.version(item.tipVersionId());
    return newest && item.subType.empty() && service.role(item.folderId) >= Store::Role::editor &&
           !hasSavedChanges(item.id) &&
           (newest->number == part.toVersion ||
            (newest->createdBy == service.currentUserId() && JSONNode(newest->properties).exists("source")));
}

}  // namespace

HString folderOf(const QueueItem& item, bool* isMissing) {
    HString folder = item.parentFolderUrn;
    const QStringList missing = follow(item, toQString(item.arguments["subfolders"].asHString()), folder);
    if (isMissing)
        *isMissing = !missing.empty();
    return folder;
}

void enterFolder(QueueItem& item) {
    const auto folders = [&](std::size_t number) {
        QStringList names = toQString(subfoldersOf(item, number).string()).split('/', Qt::SkipEmptyParts);
        names.removeAll(".");
        return names;
    };
    const QStringList path = folders(0);
    // The files of an assembly can lie in different folders, and find these from one that is around all.
    auto end = path.end();
    for (std::size_t i = 1; i < item.arguments["sources"].size(); ++i) {
        const QStringList other = folders(i);
        end = std::mismatch(path.begin(), end, other.begin(), other.end()).first;
    }
    const qsizetype common = end - path.begin();
    const qsizetype missing = follow(item, path.first(common).join('/'), item.parentFolderUrn).size();
    if (!path.empty())
        item.arguments["subfolders"] = "./" + path.sliced(common - missing).join('/').toStdString();
}

Status QueuedImport::prepare() {
    existing_ = LocalService::get()->item(item_.lineageUrn);
    // An earlier session has stored the item, but ended before it removed the import from the queue.
    if (existing_ && (item_.target == QueueItem::Target::newItem || LocalService::get()->version(item_.id)))
        return {};
    const fs::path top = presentContentOf(item_);
    if (std::error_code error; !fs::is_regular_file(top, error))
        return unreadable(sourceOf(item_));
    // A drawing that can't be read, as from a newer program, is stored like any other file.
    Status unreadableDrawing;
    if (item_.arguments["isArchive"].asBool() ||
        (DocumentMgr::get()->documentType(item_.extension) &&
         (item_.arguments["wantsDesign"].asBool() || DesignFile::read(ToIString(top), unreadableDrawing))))
        return prepareDesigns(top);

    // Files that an assembly needs are stored first, so that the assembly can refer to them.
    Status status;
    std::vector<Store::Reference> parts;
    const auto formerParts = partsOf(item_.lineageUrn);
    for (std::size_t i = 1; i < item_.arguments["sources"].size(); ++i) {
        const fs::path file = presentContentOf(item_, i);
        Store::Reference part{
            .toItemId = Store::newLineageId(), .toVersion = 1, .name = file.stem().string()};
        const auto former = formerParts.find(placeOf(item_, i));
        const bool isKnown = former != formerParts.end();
        if (isKnown && isMadeFrom(former->second, file)) {
            parts.push_back(former->second);
            continue;
        }
        const auto item = isKnown ? LocalService::get()->item(former->second.toItemId) : std::nullopt;
        if (item && isReplaceable(former->second, *item)) {
            part = {.toItemId = item->id, .toVersion = item->tipVersion + 1, .name = item->name};
            newVersions_.push_back(part);
        } else if (item) {
            status.addWarning(
                DesignStates::inService(item->id).shownName(ToIString(item->name)) +
                StringTable::getLocalizedString("KsData", "ImportPartChanged",
                                                ": This part was changed in its project since its last "
                                                "upload, so the new file was stored beside it."));
        }
        std::error_code error;
        const Status own = fs::is_regular_file(file, error)
                               ? prepareFile({.itemId = part.toItemId, .name = part.name, .file = file}, i)
                               : unreadable(sourceOf(item_, i));
        // When the system ends the program, it may end the reader of a part first.
        if (Progress::current().isCancelled() || LongWork::wasCancelled(own))
            return LongWork::cancelled();
        if (own.matchingError("DISK_FULL"))
            return own;
        if (own.isOk()) {
            parts.push_back(part);
            subfolders_.back() = subfoldersOf(item_, i);
            status += own;
            continue;
        }
        // The others arrive without it, or with the part as it was.
        if (item)
            parts.push_back(former->second);
        const IString reason = ToIString(file.filename()) + L": " + own.toString();
        status.addWarning(reason);
        FileImportZipWrapperFailedEvent event(ToIString(sourceOf(item_)), reason);
        FileImportEventSource::get()->fireZipWrapperFailed(event);
    }
    return status += prepareFile(
               {.itemId = item_.lineageUrn, .name = ToHString(item_.name), .file = top, .references = parts},
               0);
}

Status QueuedImport::prepareDesigns(const fs::path& source) {
    const bool isArchive = item_.arguments["isArchive"].asBool();
    Status status =
        isArchive ? archive_.unpack(source) : archive_.take(source, item_.arguments["shownFiles"]);
    if (status.isOk())
        status += archive_.prepareForProject(item_.lineageUrn);
    if (status.isError())
        return status;
    for (const V3zNode* design : archive_.designs()) {
        Store::NewVersion version = archive_.versionOf(*design);
        status += keepPartNumber(version);
        status += Progress::current().isCancelled() ? LongWork::cancelled()
                                                    : add(std::move(version), archive_.membersOf(*design));
        if (status.isError())
            return status;
    }
    return status;
}

Status QueuedImport::keepPartNumber(Store::NewVersion& version) {
    const IString number = formerPartNumber(version.itemId), path = ToIString(version.file);
    Status status;
    const StrongRef<Document> design = number.empty() ? nullptr : DesignFile::read(path, status);
    if (!design || PartNumbers::of(*design) == number)
        return {};
    PartNumbers::set(*design, number);
    const JSONNode properties(version.properties);
    properties["partNumber"] = number;
    version.properties = properties.stringify();
    return DesignFile::write(*design, path, status) ? Status() : status;
}

Status QueuedImport::prepareFile(Store::NewVersion version, std::size_t number) {
    const IString path = ToIString(version.file);
    const bool wantsDesign = item_.arguments["wantsDesign"].asBool();
    const Translator* const translator =
        wantsDesign || number > 0 ? TranslatorFileRecognizer().translator(path) : nullptr;
    const JSONNode properties;
    properties["source"] = placeOf(item_, number);
    if (!translator) {
        version.properties = properties.stringify();
        version.extension = extensionOf(version.file);
        version.shareFile = true;
        isUntranslated_ |=
            wantsDesign && !CloudFileUtility::isNativeFile(Store::mimeTypeOf(version.extension));
        return add(version);
    }
    Status status;
    const StrongRef<Document> design = translator->toDesign(path, status);
    if (!design)
        return status;
    // A half-written file must not replace a whole design. The user still has the file. One with errors may:
    // some programs write the same errors into each of their files.
    if (std::ranges::count(status.codes(), "ENDS_EARLY", &StatusCode::code) &&
        LocalService::get()->item(version.itemId))
        return refusal("ImportIncomplete", "The design was not replaced. ", status.toString());
    design->lineageId(ToIString(version.itemId));
    design->setDocumentNameSilently(ToIString(version.name));
    const IString former = formerPartNumber(version.itemId);
    PartNumbers::set(*design, former.empty() ? PartNumbers::next() : former);
    version.extension = "v3d";
    for (const JSONNode numbers(PartNumbers::versionProperties(*design));
         const JSONRef& each : numbers.children())
        properties[each.name()] = each;
    properties["sourceHash"] = hashOf(version.file);
    version.properties = properties.stringify();
    version.file = designs_.emplace_back(version.extension).path();
    version.shareFile = true;
    translated_.push_back(design);
    return DesignFile::write(*design, ToIString(version.file), status) ? status += add(version) : status;
}

Status QueuedImport::add(Store::NewVersion version, std::map<HString, HString> members) {
    const bool isTop = version.itemId == item_.lineageUrn;
    if (const auto existing = LocalService::get()->item(version.itemId)) {
        if (!Strings::equalIgnoringCase(ToIString(version.extension), ToIString(existing->extension)) &&
            !(isNumber(version.extension) && isNumber(existing->extension)))
            return refusal("ImportOtherKind", "The file can't be made into the kind of this item: ",
                           ToIString(existing->name + "." + existing->extension));
        // A configured design neither replaces another item nor is replaced by one, since other designs can
        // refer to its configurations and would lose these references.
        if (!version.subType.empty() || !existing->subType.empty())
            return refusal("ImportConfigured",
                           "A configured design can't be replaced by a file, nor replace another design.");
        version.name.clear();
        version.extension.clear();
    }
    if (isTop)
        intendedName_ = version.name;
    const JSONNode properties(version.properties.empty() ? "{}" : version.properties);
    if (const JSONNode options(item_.arguments["options"].asHString()); options.isObject())
        properties["translationOptions"] = options;
    if (isTop && item_.arguments["isNewDesign"].asBool())
        properties["isTemporary"] = true;
    version.properties = properties.stringify();
    version.description = item_.arguments["description"].asHString();
    version.requestId = isTop ? item_.id : item_.id + "." + std::to_string(versions_.size());
    subfolders_.push_back(subfoldersOf(item_, 0));
    return versions_.emplace_back(std::move(version), HString(), std::move(members)).prepare();
}

Status QueuedImport::store(Store::Version& created) {
    LocalService& service = *LocalService::get();
    if (versions_.empty()) {
        created.id = existing_->tipVersionId();
        return {};
    }
    Status status;
    std::map<fs::path, HString> folders;
    for (const fs::path& each : subfolders_) {
        const auto [folder, isNew] = folders.try_emplace(each, item_.parentFolderUrn);
        if (isNew)
            status = findFolder(item_, toQString(each.string()), folder->second);
        if (status.isError())
            return status;
    }
    status = Store::DesignVersion::takeFiles(versions_, folders.at(subfolders_.back()));
    // The next attempt finds what was changed meanwhile.
    const auto changed = [](const Store::Reference& part) {
        return refusal("ImportPartNewer", "A part was changed in its project: ", ToIString(part.name));
    };
    for (const Store::Reference& part : newVersions_) {
        if (status.isOk() && hasSavedChanges(part.toItemId))
            status = changed(part);
    }
    if (status.isOk())
        status = service.atomically([&] {
            Status status;
            for (const Store::Reference& part : newVersions_) {
                const auto item = service.item(part.toItemId);
                if (!item || item->tipVersion + 1 != part.toVersion)
                    return changed(part);
            }
            auto place = subfolders_.begin();
            for (Store::DesignVersion& version : versions_) {
                if (status.isOk())
                    status = version.store(folders.at(*place++), created);
            }
            return status;
        });
    for (StrongRef<Document>& design : translated_) {
        // A task draws the picture, since scenes can only be used on the user-interface thread. It gets the
        // only reference, so that the scene is also destroyed there. What the user does during a long import
        // comes first.
        const auto item = status.isOk() ? service.item(ToHString(design->lineageId())) : std::nullopt;
        if (item)
            Application::get()->idleTasks()->add(
                [design = std::move(design), version = item->tipVersionId()] {
                    drawVersion(*design, version);
                },
                "Picture of an import");
    }
    return status;
}

HString QueuedImport::otherName() const {
    const auto item = intendedName_.empty() ? std::nullopt : LocalService::get()->item(item_.lineageUrn);
    const bool isOther = item && item->name != Store::usualName(intendedName_);
    return isOther ? item->name : HString();
}

}  // namespace Ks::CloudService
