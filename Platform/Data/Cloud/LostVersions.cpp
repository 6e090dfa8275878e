#include "Platform/Data/Cloud/LostVersions.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Session/Accounts.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"

#include <boost/format.hpp>

#include <fstream>
#include <ranges>

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// Whether the service has lost the cached version, because an older backup was restored. A later save may
/// have got its number. If the number is missing but later ones exist, the version was deleted, not lost.
bool isLost(const CloudFile& cached) {
    if (!cached.isReady())
        return false;
    const auto item = service().item(cached.lineageUrn);
    if (const auto version = service().version(cached.versionUrn)) {
        // Each data folder gets its own files of the samples, which nobody can change.
        const auto project = item ? service().project(item->projectId) : std::nullopt;
        return !cached.content.empty() && cached.content != version->content &&
               !(project && project->isSample());
    }
    return !item || item->tipVersion < cached.versionNumber;
}

/// Returns the newest version with a smaller number than `end` that is older than the work in a file. If the
/// clock was set back, all may be newer; then it is the first one. Empty if the design has no version.
HString versionBefore(const fs::path& work, const HString& lineage,
                      int end = std::numeric_limits<int>::max()) {
    const Store::Time written = QFileInfo(work).lastModified().toMSecsSinceEpoch();
    const auto versions = service().versions(lineage);
    const auto older = std::ranges::find_if(
        versions, [&](const Store::Version& each) { return each.number < end && each.created <= written; });
    return older != versions.end() ? older->id : versions.empty() ? HString() : versions.back().id;
}

/// Whether the service has a version to which this work refers. If the version is newer than the work, it
/// only has the number of a lost one.
bool isKnown(const HString& versionUrn, const fs::path& work) {
    const auto version = service().version(versionUrn);
    return version && version->created <= QFileInfo(work).lastModified().toMSecsSinceEpoch();
}

/// Returns the version on which a lost one is based. What has its number now is other work, however old. If
/// there is nothing before it, this is version 0, so that a save asks before it replaces the others.
HString versionBefore(const CloudFile& lost) {
    const HString version = versionBefore(lost.localPath, lost.lineageUrn, lost.versionNumber);
    const bool isBase =
        Store::numberOfVersion(version) < lost.versionNumber && isKnown(version, lost.localPath);
    return isBase || version.empty() ? version : LinkUtility::lineageURItoVersionURI(lost.lineageUrn, 0);
}

/// Called for a save that waits for its upload, if the service has lost the version on which it is based.
/// Records in its place the newest version that is older than the save, so that the upload notices later
/// versions of other users.
void followService(FileCache& cache, const CloudFile& waiting) {
    const auto version = service().version(versionBefore(waiting));
    cache.change(waiting.localPath, [&](CloudFile& file) {
        file.versionUrn = version ? version->id : "";
        file.versionNumber = version ? version->number : 0;
        file.content = version ? version->content : "";
    });
}

/// Returns the lineage of the design that a lost earlier version becomes when it is recovered.
HString recoveredAs(const HString& versionUrn) {
    return Store::derivedLineageId(versionUrn, "recovered");
}

/// Describes a recovery copy. When recovered, it becomes a new version of its item. If there is no item, or
/// the file is an earlier version, it becomes a new design. `loss` is an id for all copies of the same loss.
AutoSavedFileInfo copyOf(const CloudFile& cached, bool hasItem, const IString& loss) {
    AutoSavedFileInfo copy = recoveryOf(cached);
    // Configurations are recovered together with their configured design.
    const HString table = Store::designOfConfigurations(cached.parentFolderUrn);
    copy.contextFolderName = loss + ToIString(!table.empty()           ? table
                                              : cached.isWorkingCopy() ? cached.lineageUrn
                                                                       : cached.versionUrn);
    copy.isLostVersion = true;
    copy.lostVersionUrn = cached.versionUrn;
    copy.versionUrn = versionBefore(cached);
    if (!hasItem || !cached.isWorkingCopy()) {
        copy.oriSourceFile.clear();
        copy.versionUrn.clear();
    }
    copy.movedFrom = cached.openArguments[movedFrom].asHString();
    for (const JSONRef& save : cached.openArguments[movedSaves].children())
        copy.movedSaves.push_back(save.asHString());
    if (!cached.isWorkingCopy())
        becomeEarlier(copy);
    return copy;
}

/// Returns the standard design that a lost configured one had converted, if the project has it again.
HString convertedBy(const CloudFile& configured, const std::vector<CloudFile>& lost) {
    HString standard = configured.openArguments["converts"].asHString();
    for (const CloudFile& row : lost) {
        if (row.parentFolderUrn == Store::configurationFolderId(configured.lineageUrn) &&
            service().item(row.lineageUrn))
            standard = row.lineageUrn;
    }
    const auto item = service().item(standard);
    return item && !Store::isConfigurationFolder(item->folderId) ? standard : HString();
}

/// Replaces the cached file by the newest version. The file is linked, since that is fast and works on a full
/// disk.
Status replaceByNewest(FileCache& cache, const CloudFile& lost, const Store::Item& item) {
    CloudFile file = describe(item);
    file.localPath = lost.localPath;
    file.keepOffline = lost.keepOffline;
    file.openArguments = lost.openArguments;
    const fs::path content = service().content(file.versionUrn);
    Status status = cache.announce(file);
    if (status.isOk())
        status = shareFile(content, file.localPath);
    if (status.isError())
        return status;
    SharedFiles::get()->separate(content);
    std::error_code ignored;
    fs::remove(fs::path(file.localPath).replace_extension("png"), ignored);
    return cache.save(file);
}

/// If the service lacks the file of a cached version, stores it again. The next save replaces the cached
/// file, which may be the last one with this content.
void restoreContent(const CloudFile& cached) {
    const fs::path stored = service().content(cached.versionUrn);
    std::error_code ignored;
    HString content;
    if (stored.empty() || fs::exists(stored, ignored) ||
        Store::hashFile(cached.localPath, content).isError() || content != stored.filename())
        return;
    fs::create_directory(stored.parent_path(), ignored);
    if (const Status status = copyFile(cached.localPath, stored); status.isError())
        appLog(LogType::warning, L"A missing file can't be stored again: " + status.toString());
}

/// The folder has an extension, as those of all cached files that aren't working copies.
fs::path lastVersionOf(const fs::path& cached) {
    return cached.parent_path() / "last.v" / ("content" + cached.extension().string());
}

/// Returns the version that the record of a cached file names, if `keepLastVersion` has kept it and the
/// cached file has other content by now.
std::optional<CloudFile> lastVersionOf(const CloudFile& cached) {
    CloudFile version = cached;
    version.localPath = lastVersionOf(cached.localPath);
    const auto isIn = [&cached](const fs::path& file) {
        HString content;
        return Store::hashFile(file, content).isOk() && content == cached.content;
    };
    const bool isNeeded =
        cached.isWorkingCopy() && cached.isReady() && isIn(version.localPath) && !isIn(cached.localPath);
    return isNeeded ? std::optional(version) : std::nullopt;
}

/// Whether versions before this one are lost, too, and not among the cached files. The cache normally has
/// only the newest version of a design.
bool lacksEarlier(const CloudFile& lost, const std::vector<CloudFile>& files) {
    const auto isHere = [&](int number) {
        return std::ranges::any_of(files, [&](const CloudFile& file) {
            return file.lineageUrn == lost.lineageUrn && file.versionNumber == number;
        });
    };
    int number = lost.versionNumber - 1;
    const int kept = Store::numberOfVersion(versionBefore(lost));
    while (number > kept && isHere(number))
        --number;
    return number > kept;
}

constexpr const wchar_t* noticeId = L"LostVersions";

void tell(const std::set<IString>& names, bool areEarlierMissing) {
    const auto text = [](const char* key, const char* english) {
        return StringTable::getLocalizedString("KsData", key, english);
    };
    constexpr std::ptrdiff_t most = 5;
    IString list;
    for (const IString& name : names | std::views::take(most))
        list += (list.empty() ? L"" : L", ") + Strings::sanitizeName(name);
    if (std::ssize(names) > most)
        list += L", …";
    tellOfCopies(
        {.type = NotificationInfo::warning,
         .presentation = NotificationInfo::stickyToast,
         .id = noticeId,
         .heading = text("VersionsLostTitle", "Older projects"),
         .message =
             text("VersionsLost",
                  "Your projects lack what this computer had saved, as after a backup was put back:") +
             L" " + list + L". " + text("VersionsKept", "Recover Documents in the File menu has it.") +
             (areEarlierMissing
                  ? L" " + text("VersionsGone", "Earlier versions are missing, too, and aren't listed there.")
                  : IString()),
         .linkText = text("VersionsShow", "Recover Documents"),
         .linkUrl = L"executeCommand/NotifyAutoSaveFilesCommand"});
}

/// Removes the notice about lost versions when none of their recovery copies is left.
void withdrawNotice() {
    if (std::ranges::none_of(AutoSaveController::get()->getAllRecoverFiles(),
                             &AutoSavedFileInfo::isLostVersion))
        NotificationStore::get()->deleteNotification(noticeId);
}

class RecoveryWatch : AutoSaveEventSite {
public:
    RecoveryWatch() { AutoSaveEventSource::get()->subscribe(this); }

private:
    void autoSavedRecoveryFileDeleted(AutoSaveEvent&) override { withdrawNotice(); }
};

[[maybe_unused]] const auto* const recoveryWatch = new RecoveryWatch;

/// Returns the design of which the service has lost this version.
HString lineageOf(const AutoSavedFileInfo& copy) {
    const HString design = Store::lineageOfVersion(copy.versionUrn);
    return design.empty() ? copy.lineageID : design;
}

/// Whether there is already a recovery copy with this content. The cache may contain a version twice, and the
/// program may have been killed before it removed the version from the cache.
bool hasCopy(const CloudFile& cached) {
    HString content, other;
    return std::ranges::any_of(AutoSaveController::get()->getAutoSavedFiles(), [&](const auto& entry) {
        const AutoSavedFileInfo& copy = entry.second;
        return lineageOf(copy) == cached.lineageUrn && Store::hashFile(cached.localPath, content).isOk() &&
               Store::hashFile(toPath(copy.autoSavedFile), other).isOk() && content == other;
    });
}

/// Whether the service has the work in this file: as the version on which it is based, if the last saves have
/// changed nothing, or as a later one, as after a newer backup was put back.
bool isStored(const AutoSavedFileInfo& copy, const fs::path& file) {
    const int base = copy.isLostEarlierVersion() ? 0 : Store::numberOfVersion(copy.versionUrn);
    std::error_code ignored;
    const auto size = std::int64_t(fs::file_size(file, ignored));
    auto versions = service().versions(lineageOf(copy));
    // Only a file with the same size as a version has to be read.
    std::erase_if(versions,
                  [&](const auto& version) { return version.size != size || version.number < base; });
    HString content;
    return !versions.empty() && Store::hashFile(file, content).isOk() &&
           std::ranges::find(versions, content, &Store::Version::content) != versions.end();
}

/// Deletes recovery copies whose version exists again, for example after restoring a newer backup. Copies
/// that a crash has left are kept, even if they are equal to a stored version: a recovered assembly is needed
/// to find the unsaved changes of its components.
void dropCopiesOfStored() {
    auto* const controller = AutoSaveController::get();
    for (const auto& [path, copy] : controller->getAutoSavedFiles()) {
        if (copy.isLostVersion && isStored(copy, toPath(copy.autoSavedFile)))
            controller->deleteARecoveryFile(copy.autoSavedFile);
    }
}

}  // namespace

/// Marks a file of another account as offered for recovery, or its saves as mentioned. The mark is in
/// `folder`. Returns false if it was there already. It counts only while the file has the same time, since
/// that account may go on later.
static bool markOffered(const fs::path& file, const fs::path& folder) {
    const fs::path mark = folder / ".offered";
    std::error_code missing, ignored;
    const auto written = fs::last_write_time(file, missing);
    if (missing || (fs::exists(mark, ignored) && fs::last_write_time(mark, ignored) == written))
        return false;
    std::ofstream(mark).close();
    fs::last_write_time(mark, written, ignored);
    return true;
}

/// Says where the work of another person is. It isn't offered for recovery, since it may be none of the
/// user's business. But he may have used another address himself.
static void tellOfOther(const HString& account, const IString& address, const fs::path& files) {
    const IString text = StringTable::getLocalizedString(
        "KsData", "WorkOfOtherAccount",
        "This computer also has work of %1%, whose projects are no longer here. Recover Documents doesn't "
        "list it, since it may be somebody else's. Its files are in %2%.");
    tellOfCopies(
        {.type = NotificationInfo::warning,
         .presentation = NotificationInfo::stickyToast,
         .id = L"WorkOfOther" + ToIString(account),
         .heading = StringTable::getLocalizedString("KsData", "WorkOfOtherTitle", "Work of another account"),
         .message = Strings::sanitizeName((boost::wformat(text) % address % ToIString(files)).str())});
}

/// The accounts that `formerAccounts` returns while `user` is signed in.
static struct {
    HString user;
    std::set<HString> accounts;
} former;

std::set<HString> formerAccounts() {
    IString user;
    const bool isSignedIn = BaseAuth::globalInstance()->getUserId(user);
    return isSignedIn && ToHString(user) == former.user ? former.accounts : std::set<HString>();
}

void offerFilesOfFormerAccounts(const HString& user) {
    former = {user, {}};
    Accounts::get()->rememberOwner();
    const IString loss = ToIString(Store::newId());
    std::set<IString> names;
    bool areEarlierMissing = false;
    for (const fs::path& uploads : folderEntries(PathInfo::uploadsDirectory())) {
        const HString account = uploads.filename();
        if (account == user || service().user(account) || service().localUserId().empty())
            continue;
        const fs::path files = PathInfo::cloudCacheDirectory() / account;
        FileCache cache;
        cache.open(files);
        if (const IString address = Accounts::get()->addressOfOther(account); !address.empty()) {
            const bool isCached = std::ranges::any_of(
                cache.files(), [](const auto& file) { return !file.isReady() || isLost(file); });
            // The cache may have been emptied. An entry of the queue that isn't complete has an extension.
            const bool isQueued = std::ranges::any_of(
                folderEntries(uploads), [](const fs::path& save) { return !save.has_extension(); });
            if (std::error_code ignored; isQueued)
                fs::create_directories(files, ignored);
            if ((isCached || isQueued) && markOffered(uploads, files))
                tellOfOther(account, address, isCached ? files : uploads);
            continue;
        }
        former.accounts.insert(account);
        const auto offer = [&](const CloudFile& cached, const fs::path& file) {
            if (!markOffered(file, file.parent_path()))
                return;
            areEarlierMissing |= lacksEarlier(cached, cache.files());
            const Status kept = keepForRecovery(file, copyOf(cached, false, loss));
            if (kept.isOk())
                names.insert(cached.displayName());
            else
                appLog(LogType::error, L"A file of another account can't be offered: " + kept.toString());
        };
        std::set<HString> waiting;
        for (const QueueItem& save : QueuedFiles::find(uploads)) {
            if (isImport(save))
                continue;
            waiting.insert(save.lineageUrn);
            CloudFile file;
            file.lineageUrn = save.lineageUrn;
            file.name = save.name;
            file.extension = save.extension;
            file.localPath = save.localPath;
            offer(file, save.uploadPath);
        }
        for (const CloudFile& cached : cache.files()) {
            if (const auto last = lastVersionOf(cached))
                offer(*last, last->localPath);
            if (!(cached.isWorkingCopy() && waiting.contains(cached.lineageUrn)) &&
                (isLost(cached) || !cached.isReady() || fs::exists(unsentMark(cached.localPath))))
                offer(cached, cached.localPath);
        }
    }
    if (!names.empty())
        tell(names, areEarlierMissing);
}

void becomeEarlier(AutoSavedFileInfo& copy) {
    if (copy.isLostEarlierVersion())
        return;
    // A save that had not arrived yet has no id.
    const HString version =
        copy.lostVersionUrn.empty()
            ? Store::versionId(copy.lineageID, Store::numberOfVersion(copy.versionUrn) + 1)
            : copy.lostVersionUrn;
    copy.fileNameWithExt = copy.withVersion(copy.fileNameWithExt);
    copy.fileName = copy.withVersion(copy.fileName);
    copy.lostVersionUrn.clear();
    copy.lineageID = recoveredAs(version);
    copy.versionUrn = version;  // only for `lineageOf`
    copy.oriSourceFile.clear();
    copy.converts.clear();
    copy.movedFrom.clear();
    copy.movedSaves.clear();
}

HString knownVersion(const HString& versionUrn, const fs::path& work) {
    const bool hasBase = Store::numberOfVersion(versionUrn) > 0 && !isKnown(versionUrn, work);
    return hasBase ? versionBefore(work, Store::lineageOfVersion(versionUrn)) : versionUrn;
}

HString convertsAgain(const Document& recovered) {
    if (!recovered.isRecoveredFile())
        return {};
    auto* const controller = AutoSaveController::get();
    const fs::path work = toPath(controller->getAutoSavedFile(&recovered));
    // If the recovered work was never saved, only the copy of the lost version names the standard design.
    for (const auto& [file, copy] : controller->getAutoSavedFiles()) {
        const auto standard =
            copy.lineageID == ToHString(recovered.lineageId()) ? service().item(copy.converts) : std::nullopt;
        if (standard && knownVersion(standard->tipVersionId(), work) == standard->tipVersionId())
            return standard->id;
    }
    return {};
}

std::set<HString> recoverableDesigns() {
    std::set<HString> designs;
    for (const auto& [file, copy] : AutoSaveController::get()->getAutoSavedFiles()) {
        const auto item = copy.isLostVersion ? service().item(copy.lineageID) : std::nullopt;
        if (item && copy.versionUrn == item->tipVersionId())
            designs.insert(item->id);
    }
    return designs;
}

void noteMoved(const Document& recovered, JSONNode& arguments) {
    for (const auto& [file, copy] : AutoSaveController::get()->getAutoSavedFiles()) {
        if (copy.lineageID != ToHString(recovered.lineageId()))
            continue;
        // Only the last of several copies has taken the design's place.
        if (!copy.movedFrom.empty())
            arguments[movedFrom] = copy.movedFrom;
        if (!copy.movedSaves.empty())
            arguments.remove(movedSaves);
        for (const HString& save : copy.movedSaves)
            arguments[movedSaves].push_back(save);
    }
}

bool canRecoverNewest(const HString& lineageUrn) {
    const auto item = service().item(lineageUrn);
    return recoverableDesigns().contains(item && Store::isConfigurationFolder(item->folderId)
                                             ? Store::designOfConfigurations(item->folderId)
                                             : lineageUrn);
}

/// Whether the service has lost a version that this work refers to.
static bool isLost(const HString& version, const fs::path& work) {
    return Store::isVersionId(version) && !isKnown(version, work);
}

static void lead(LinkInfo& link, const HString& lineage) {
    EarlierVersions::unpin(link, {});
    link.lineageId(ToIString(lineage));
    link.lineageUrn(ToIString(lineage));
    link.toPath({});
}

/// Whether a lost version can be recovered as a design of its own, or was recovered.
static bool comesBack(const HString& version) {
    const HString recovered = recoveredAs(version);
    const auto copies = AutoSaveController::get()->getAutoSavedFiles();
    return service().item(recovered) || CloudFileStore::get()->fileById(recovered) ||
           std::ranges::any_of(copies, [&](const auto& copy) { return copy.second.lineageID == recovered; });
}

/// Makes links of a recovery copy lead to the designs that others become when they are recovered: lost
/// versions that it shows, and changes to its components that could only be saved elsewhere.
static void leadToRecovered(const std::vector<std::shared_ptr<LinkInfo>>& links, const fs::path& work) {
    if (!FileUtil::isBelow(work, PathInfo::crashRecoveryDirectory()))
        return;
    const auto copies = AutoSaveController::get()->getAutoSavedFiles();
    const auto own = copies.find(ToIString(work));
    if (own == copies.end())
        return;
    // An earlier version shows its components as they were then.
    const bool isEarlier = own->second.isLostEarlierVersion();
    for (const auto& link : links) {
        const HString version = ToHString(link->versionUrn()),
                      awaited = ToHString(link->attributeValue(LinkUtility::AwaitedSaveAttribute));
        const bool isPinned = EarlierVersions::isPinned(*link);
        if (link->keepsGeometry())
            continue;
        const auto moved = std::ranges::find_if(copies, [&](const auto& copy) {
            return std::ranges::find(copy.second.movedSaves, awaited) != copy.second.movedSaves.end();
        });
        if (!isPinned && moved != copies.end()) {
            lead(*link, moved->second.lineageID);
        } else if (!Store::isVersionId(version) || !(isPinned || isEarlier)) {
            continue;
        } else if (!isLost(version, work)) {
            if (!isPinned && EarlierVersions::isEarlier(version))
                EarlierVersions::pin(*link, version);
        } else if (comesBack(version)) {
            lead(*link, recoveredAs(version));
        }
    }
}

std::vector<std::shared_ptr<LinkInfo>> linksOf(const IString& recoveryFile) {
    auto links = LinkMgr::readLinksFromDisk(recoveryFile);
    leadToRecovered(links, toPath(recoveryFile));
    return links;
}

/// The key of a cached design whose save had not arrived when the service lost versions to which it refers.
/// Has these versions.
constexpr const char* lostReferences = "lostReferences";

void noteLostReferences(Document& opened, const CloudFile* cached) {
    if (cached && !cached->openArguments.exists(lostReferences))
        return;
    const fs::path work = toPath(opened.path());
    const bool isRecovered = FileUtil::isBelow(work, PathInfo::crashRecoveryDirectory());
    // A newer backup may have brought the version back, or a colleague's version has replaced the file. A
    // file from another computer can refer to designs that this service never had.
    const auto isLostHere = [&](const HString& version) {
        const bool wasHere = cached ? cached->openArguments[lostReferences].exists(version)
                                    : isRecovered || service().item(Store::lineageOf(version));
        return wasHere && isLost(version, work);
    };
    const auto links = opened.linkMgr()->allLinkInfos();
    const auto all = links | std::views::values;
    leadToRecovered({all.begin(), all.end()}, work);
    IString chosen;
    for (const auto& [name, link] : links) {
        if (link->keepsGeometry()) {
            std::vector<HString> kept = link->keptVersions();
            for (HString& version : kept) {
                if (isLostHere(version))
                    version = Store::lineageOf(version);
            }
            link->keptVersions(std::move(kept));
            continue;
        }
        const HString version = ToHString(link->versionUrn());
        if (!EarlierVersions::isPinned(*link) || !isLostHere(version))
            continue;
        if (cached && comesBack(version)) {
            lead(*link, recoveredAs(version));
            opened.markChange();
        } else if (isRecovered || service().version(version)) {
            chosen += L"<br>" + Strings::sanitizeName(DesignStates::get()->shownName(*link));
        }
    }
    if (chosen.empty())
        return;
    // A recovered design gets its name after it was opened.
    Application::get()->tasks()->add(
        [chosen, document = PassiveRef<Document>(&opened)] {
            if (!document)
                return;
            const IString text = StringTable::getLocalizedString(
                "KsData", "OtherThanChosenVersions",
                "The versions that were chosen for components of <b>%1%</b> are lost, and other work can get "
                "their numbers. Use Choose Version to check what these components show:%2%");
            const IString name = Strings::sanitizeName(DesignStates::get()->shownName(*document.get()));
            tellOfCopies({.type = NotificationInfo::warning,
                          .presentation = NotificationInfo::stickyToast,
                          .id = L"LostChoices" + document->lineageId(),
                          .message = (boost::wformat(text) % name % chosen).str()});
        },
        "Lost versions");
}

void forgetLostReferences(const fs::path& saved) {
    auto* const store = CloudFileStore::get();
    if (const auto file = store->fileByPath(saved); file && file->openArguments.exists(lostReferences))
        store->change(saved, [](CloudFile& record) { record.openArguments.remove(lostReferences); });
}

/// Called for a save that waits for its upload. Once it has arrived, nobody could know that the versions to
/// which it refers had been lost before.
static void recordLostReferences(FileCache& cache, const CloudFile& waiting) {
    std::set<HString> lost;
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(waiting.localPath))) {
        std::vector<HString> versions = link->keptVersions();
        versions.push_back(EarlierVersions::isPinned(*link) ? ToHString(link->versionUrn()) : HString());
        for (const HString& version : versions) {
            if (isLost(version, waiting.localPath))
                lost.insert(version);
        }
    }
    if (!lost.empty())
        cache.change(waiting.localPath, [&](CloudFile& file) {
            for (const HString& version : lost)
                file.openArguments[lostReferences][version] = true;
        });
}

void keepLastVersion(const fs::path& content, const fs::path& cached) {
    const fs::path kept = lastVersionOf(cached);
    std::error_code ignored;
    fs::create_directory(kept.parent_path(), ignored);
    fs::remove(kept, ignored);
    // Only linked, since the user waits for the save.
    fs::create_hard_link(content, kept, ignored);
}

void forgetLastVersion(const fs::path& cached) {
    std::error_code ignored;
    fs::remove_all(lastVersionOf(cached).parent_path(), ignored);
}

void keepLostVersions(FileCache& cache, const UploadQueue& uploads) {
    dropCopiesOfStored();
    withdrawNotice();
    // If the service doesn't answer, it isn't known whether versions are lost.
    if (service().localUserId().empty())
        return;
    std::vector<CloudFile> lost;
    for (const CloudFile& cached : cache.files()) {
        const bool lacks = isLost(cached);
        if (lacks) {
            lost.push_back(cached);
            // If the first waiting save has no changes of its own, it brings the same work back.
            const auto saves = uploads.items(cached.lineageUrn);
            const auto last = lastVersionOf(cached);
            if (last && (saves.empty() || hasChanges(saves.front())))
                lost.push_back(*last);
        } else if (cached.isReady()) {
            restoreContent(cached);
        }
        if (cached.isWorkingCopy() && uploads.hasSave(cached.lineageUrn))
            recordLostReferences(cache, cached);
        else if (!lacks && !neverArrived(cached))
            forgetLastVersion(cached.localPath);
    }
    const IString loss = ToIString(Store::newId());
    std::set<IString> names;
    std::vector<CloudFile> settled;
    bool areEarlierMissing = false;
    for (const CloudFile& cached : lost) {
        AutoSaveController::get()->replaceVersion(cached.versionUrn, versionBefore(cached));
        if (cached.isWorkingCopy() && uploads.hasSave(cached.lineageUrn)) {
            followService(cache, cached);
            continue;
        }
        const auto item = service().item(cached.lineageUrn);
        AutoSavedFileInfo copy = copyOf(cached, item.has_value(), loss);
        if (!item && cached.isWorkingCopy())
            copy.converts = convertedBy(cached, lost);
        const IString name = copy.withVersion(copy.fileName);
        const bool hasVersion = isStored(copy, cached.localPath);
        areEarlierMissing |= !hasVersion && lacksEarlier(cached, lost);
        const Status kept =
            hasVersion || hasCopy(cached) ? Status() : keepForRecovery(cached.localPath, std::move(copy));
        if (kept.isError()) {
            appLog(LogType::error, L"A lost version can't be kept apart: " + kept.toString());
            std::erase_if(
                settled, [&cached](const CloudFile& other) { return other.lineageUrn == cached.lineageUrn; });
            continue;
        }
        settled.push_back(cached);
        if (!hasVersion)
            names.insert(name);
    }
    // Only now, since this also removes the last version that lies beside a cached file.
    for (const CloudFile& cached : settled) {
        const auto item = service().item(cached.lineageUrn);
        if (!item || !cached.isWorkingCopy() || replaceByNewest(cache, cached, *item).isError())
            cache.remove(cached.localPath);
    }
    if (!names.empty())
        tell(names, areEarlierMissing);
}

}  // namespace Ks::CloudService
