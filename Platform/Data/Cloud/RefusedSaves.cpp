#include "Platform/Data/Cloud/RefusedSaves.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/ProductData.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <ranges>

namespace fs = std::filesystem;

namespace Ks::CloudService {

std::vector<QueueItem> refusedSaves(const fs::path& file) {
    if (file.empty() || !isRefused(file))
        return {};
    auto saves = CloudFileStore::get()->queuedFiles(file);
    std::erase_if(saves, isImport);
    return saves;
}

MovedDesigns movedDesigns() {
    const auto* const store = CloudFileStore::get();
    MovedDesigns moved;
    for (const CloudFile& file : store->filesWith(movedFrom))
        moved[file.openArguments[movedFrom].asHString()] = {file};
    for (const CloudFile& file : store->filesWith(movedSaves)) {
        int number = 0;
        for (const JSONRef& save : file.openArguments[movedSaves].children())
            moved[save.asHString()] = {file, ++number};
    }
    // The design that was saved elsewhere before stays known until the new one has taken its place.
    for (const CloudFile& file : store->filesWith(movedAgain)) {
        for (const JSONRef& save : file.openArguments[movedAgain].children())
            moved[save.name()] = {file, save.asInt()};
    }
    return moved;
}

HString teamOf(const HString& lineageUrn, const HString& folderUrn) {
    const auto& service = *LocalService::get();
    const auto item = service.item(lineageUrn);
    const auto folder = service.folder(item ? item->folderId : folderUrn);
    return folder ? service.project(folder->projectId).value_or(Store::Project()).hubId : HString();
}

HString teamOf(const CloudFile& file) {
    // The project may have moved to another team while the program was offline, or with a restored backup.
    const HString team = teamOf(file.lineageUrn, file.parentFolderUrn);
    return team.empty() ? file.hubId : team;
}

bool mayFollow(const HString& team, const HString& component, const CloudFile& moved) {
    const HString other = teamOf(moved);
    return team.empty() || other.empty() || other == team || teamOf(component).empty();
}

const MovedDesign* findFollowed(const MovedDesigns& moved, const HString& id, const HString& team,
                                const HString& component) {
    const auto found = moved.find(id);
    return found != moved.end() && mayFollow(team, component, found->second.file) ? &found->second : nullptr;
}

/// Makes a saved assembly refer to those of its components that were saved elsewhere before it. Otherwise
/// other computers would look for them in the former project. An earlier save keeps the version of a
/// component with which it was saved, if the user has changed that only later. `isNewest` says whether it is
/// the last one. `team` is where the assembly is now.
static void followComponents(const Document& saved, const JSONNode& version, bool isNewest,
                             const HString& team) {
    const auto moved = movedDesigns();
    const JSONRef shown = version["properties"]["shown"];
    const JSONNode shownBefore(shown);
    for (const auto& [name, link] : saved.linkMgr()->allLinkInfos()) {
        const HString former = ToHString(link->lineageId());
        const HString save = shownBefore[former].asHString();
        const auto* found = findFollowed(moved, save, team, former);
        if (!found && (isNewest || !LocalService::get()->version(save)))
            found = findFollowed(moved, former, team, former);
        if (!found || EarlierVersions::isPinned(*link))
            continue;
        const CloudFile& file = found->file;
        link->lineageId(ToIString(file.lineageUrn));
        link->lineageUrn(ToIString(file.lineageUrn));
        link->versionUrn({});
        link->toPath(ToIString(file.localPath));
        link->attributeValue(LinkUtility::DocDisplayNameAttribute, file.name);
        // Without versions, the geometry counts as out of date.
        if (link->keepsGeometry())
            link->keptVersions({file.lineageUrn});
        else
            shown[file.lineageUrn] = found->versionUrn();
        shown.remove(former);
        for (const JSONRef& reference : version["references"].children()) {
            if (reference["lineageUrn"].asHString() == former) {
                reference["lineageUrn"] = file.lineageUrn;
                reference["version"] = 0;
                reference["name"] = file.name;
            }
        }
    }
}

bool keepsPartNumber(const Document& design, const fs::path& file) {
    const auto former = CloudFileStore::get()->fileByPath(file);
    return former && isRefused(file) && !PartNumbers::isStored(PartNumbers::of(design), former->lineageUrn);
}

/// Writes the content of a save to the file of the new design, and describes its version in `version`.
static Status writeAs(const Document& design, const QueueItem& save, const IString& partNumber,
                      const JSONNode& version, bool isNewest) {
    Status status;
    const StrongRef<Document> saved = DesignFile::read(ToIString(save.uploadPath), status);
    // What can't be read is kept as it is, since it may be the only copy.
    if (!saved)
        return copyFile(save.uploadPath, toPath(design.path()));
    saved->identifier(design.identifier());
    saved->lineageId(design.lineageId());
    saved->setDocumentNameSilently(design.documentName());
    ProductData::Numbering(*saved).remove();
    const auto file = CloudFileStore::get()->fileByPath(toPath(design.path()));
    followComponents(*saved, version, isNewest, file ? teamOf(*file) : HString());
    if (!partNumber.empty() && (isNewest || PartNumbers::isStored(PartNumbers::of(*saved), save.lineageUrn)))
        PartNumbers::set(*saved, partNumber);
    if (!DesignFile::write(*saved, design.path(), status))
        return status;
    const JSONNode properties(PartNumbers::versionProperties(*saved));
    for (const JSONRef& each : properties.children())
        version["properties"][each.name()] = each;
    return {};
}

Status storeElsewhere(const std::vector<QueueItem>& saves, Document& design, const IString& partNumber,
                      bool areAll) {
    auto* const store = CloudFileStore::get();
    const fs::path file = toPath(design.path());
    for (const QueueItem& save : saves) {
        const JSONNode version = save.arguments.duplicate();
        // These were about the former item.
        for (const char* const former : {"contains", "replaces", "replacesOthers", "bringsBack", "converts",
                                         "members", "createVersionAction"})
            version.remove(former);
        version["savedOffline"] = store->isOffline();
        Status status;
        if (!LongWork::run(StringTable::getLocalizedString("KsData", "StoringRefusedSaves",
                                                           "Storing what was saved before"),
                           [&](Progress&) {
                               status = writeAs(design, save, partNumber, version,
                                                areAll && &save == &saves.back());
                           }))
            status = LongWork::cancelled();
        if (status.isError())
            return status;
        design.base(DesignFile::contentOf(design.path()));
        if (version["subType"].asHString() == CloudFileUtility::ConfiguredDesignSubType)
            store->change(file, [](CloudFile& record) { record.isConfiguredDesign = true; });
        // The queue is asked before the version, since an upload can end in between.
        const auto waiting = store->queuedFiles(file);
        const auto record = store->fileByPath(file);
        describeBase(version, waiting, record ? record->versionNumber : 0);
        status = store->queueUpload(file, {}, {}, version);
        if (status.isError())
            return status;
    }
    return {};
}

void withdraw(const fs::path& file) {
    const auto saves = CloudFileStore::get()->queuedFiles(file);
    for (const QueueItem& save : saves | std::views::reverse) {
        if (JobManager::Manager::get()->cancelJob(ToIString(save.id)))
            JobManager::Manager::get()->remove(ToIString(save.id));
    }
}

}  // namespace Ks::CloudService
