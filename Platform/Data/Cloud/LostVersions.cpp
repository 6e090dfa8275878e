#include "Platform/Data/Cloud/LostVersions.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// A single version can also have been deleted.
bool isLost(const CloudFile& cached) {
    if (!cached.isReady())
        return false;
    if (const auto version = service().version(cached.versionUrn))
        return !cached.content.empty() && cached.content != version->content;
    const auto item = service().item(cached.lineageUrn);
    return !item || item->tipVersion < cached.versionNumber;
}

bool isWorkingCopy(const CloudFile& cached) {
    return !cached.localPath.parent_path().has_extension();
}

/// The file holds a save that goes up next.
void followService(FileCache& cache, const CloudFile& waiting) {
    const auto version = service().version(knownVersion(waiting.versionUrn, waiting.localPath));
    cache.change(waiting.localPath, [&](CloudFile& file) {
        file.versionUrn = version ? version->id : "";
        file.versionNumber = version ? version->number : 0;
        file.content = version ? version->content : "";
    });
}

/// What the project has takes the recovered design back; all else becomes a design of its own.
AutoSavedFileInfo copyOf(const CloudFile& cached, bool hasItem, const IString& context) {
    AutoSavedFileInfo copy;
    if (!isWorkingCopy(cached)) {
        copy.fileName = cached.displayName();
    } else if (hasItem) {
        copy = recoveryOf(cached);
        copy.versionUrn = knownVersion(cached.versionUrn, cached.localPath);
    } else {
        copy.fileName = cached.name;
        copy.lineageID = cached.lineageUrn;
    }
    copy.fileNameWithExt = fileNameOf(copy.fileName, cached.extension);
    copy.contextFolderName = context;
    return copy;
}

/// Links take no time, and no room on a full disk.
Status replaceByNewest(FileCache& cache, const CloudFile& lost, const Store::Item& item) {
    CloudFile file = describe(item);
    file.localPath = lost.localPath;
    file.keepOffline = lost.keepOffline;
    file.openArguments = lost.openArguments;
    const fs::path content = service().content(file.versionUrn);
    if (Status status = shareFile(content, file.localPath); status.isError())
        return status;
    SharedFiles::get()->separate(content);
    std::error_code ignored;
    fs::remove(fs::path(file.localPath).replace_extension("png"), ignored);
    return cache.save(file);
}

void tell(const std::vector<IString>& names) {
    constexpr std::size_t most = 5;
    IString message = StringTable::getLocalizedString(
        "KsData", "VersionsLost",
        "The projects have older versions than this computer, as after a backup was put back. What they lack "
        "is kept here: use Recover Documents in the File menu to get it back.");
    for (std::size_t i = 0; i < std::min(most, names.size()); ++i)
        message += (i ? L", " : L" ") + Strings::sanitizeName(names[i]);
    if (names.size() > most)
        message += L", …";
    Application::get()->tasks()->add([message] { CloudFileStore::fireErrorMessage(message); },
                                     "Lost versions");
}

}  // namespace

HString knownVersion(const HString& versionUrn, const fs::path& work) {
    const Store::Time written = QFileInfo(work).lastModified().toMSecsSinceEpoch();
    const auto version = service().version(versionUrn);
    return version && version->created <= written ? versionUrn
                                                  : versionAt(Store::lineageOfVersion(versionUrn), written);
}

void keepLostVersions(FileCache& cache, const fs::path& uploads) {
    std::vector<CloudFile> lost = cache.files();
    std::erase_if(lost, std::not_fn(isLost));
    // Without an answer, nothing is known to be lost.
    if (lost.empty() || service().localUserId().empty())
        return;
    std::set<HString> waiting;
    for (const QueueItem& item : QueuedFiles::find(uploads))
        waiting.insert(item.lineageUrn);
    // Recovered together, so that designs find their components.
    const IString context = ToIString(Store::newId());
    std::vector<IString> names;
    for (const CloudFile& cached : lost) {
        if (isWorkingCopy(cached) && waiting.contains(cached.lineageUrn)) {
            followService(cache, cached);
            continue;
        }
        const auto item = service().item(cached.lineageUrn);
        const Status kept = keepForRecovery(cached.localPath, copyOf(cached, item.has_value(), context));
        if (kept.isError()) {
            appLog(LogType::error, L"A lost version can't be kept apart: " + kept.toString());
            continue;
        }
        if (!item || !isWorkingCopy(cached) || replaceByNewest(cache, cached, *item).isError())
            cache.remove(cached.localPath);
        names.push_back(cached.displayName());
    }
    if (!names.empty())
        tell(names);
}

}  // namespace Ks::CloudService
