/*
 * Keeps cached designs on disk, each in a folder of its own with a JSON record, and an index of
 * these records in memory. Opening a cache fills the index from the folders; lookups then return
 * copies from it under mutex_. Changes first take the file's lock in writing_, then write to the
 * disk, and take mutex_ just to update the index. Events are fired after both locks are released,
 * so that their receivers can use the cache. To replace a file's content, call announce first,
 * then exchange the file, then call save.
 */
#include "Platform/Data/Cloud/FileCache.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/LocalCacheMonitor.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/Records.h"

namespace fs = std::filesystem;

Ks::CloudBrowser::LocalCacheMonitorEventSource* Ks::CloudBrowser::LocalCacheMonitorEventSource::get() {
    static auto* instance = new LocalCacheMonitorEventSource;
    return instance;
}

namespace Ks::CloudService {

using CloudBrowser::LocalCacheMonitorEvent;

namespace {

constexpr auto monitor = &CloudBrowser::LocalCacheMonitorEventSource::get;

constexpr const char *recordName = "item.json", *announcedName = ".next.json", *incompleteName = ".new";

/// A text member of the record, and its name in the file.
struct TextField {
    const char* name;
    HString CloudFile::*member;
};
// Both toJSON and fromJSON go through this table, so a new entry is written and read without
// further code. Renaming an entry loses its value in existing records; without "lineageUrn", open
// even skips the design.
constexpr TextField textFields[] = {
    {"id", &CloudFile::id},
    {"lineageUrn", &CloudFile::lineageUrn},
    {"versionUrn", &CloudFile::versionUrn},
    {"content", &CloudFile::content},
    {"extension", &CloudFile::extension},
    {"documentType", &CloudFile::documentType},
    {"assetType", &CloudFile::assetType},
    {"projectId", &CloudFile::projectId},
    {"parentFolderUrn", &CloudFile::parentFolderUrn},
    {"hubId", &CloudFile::hubId},
    {"hubUrl", &CloudFile::hubUrl},
    {"regionId", &CloudFile::regionId},
    {"description", &CloudFile::description},
};
struct Flag {
    const char* name;
    bool CloudFile::*member;
};
constexpr Flag flags[] = {
    {"isTeamHub", &CloudFile::isTeamHub},
    {"isConfiguredDesign", &CloudFile::isConfiguredDesign},
    {"keepOffline", &CloudFile::keepOffline},
};

JSONNode toJSON(const CloudFile& file) {
    JSONNode json;
    // Only the file name is stored, and fromJSON takes the folder from where it finds the record.
    // So the records stay valid if the cache is moved.
    json["file"] = file.localPath.filename().string();
    json["name"] = file.name;
    json["versionNumber"] = file.versionNumber;
    for (const TextField& field : textFields)
        json[field.name] = file.*field.member;
    for (const Flag& flag : flags)
        json[flag.name] = file.*flag.member;
    json["openArguments"] = file.openArguments;
    return json;
}

CloudFile fromJSON(const JSONNode& json, const fs::path& folder) {
    CloudFile file;
    file.localPath = folder / fs::path(json["file"].asHString()).filename();
    file.name = json["name"].asIString();
    file.versionNumber = json["versionNumber"].asInt();
    for (const TextField& field : textFields)
        file.*field.member = json[field.name].asHString();
    for (const Flag& flag : flags)
        file.*flag.member = json[flag.name].asBool(file.*flag.member);
    file.openArguments = JSONNode(json["openArguments"]);
    return file;
}

/// Reads the record of a cached file. If the program was killed while it replaced the file, there is also the
/// record for the new content. That one counts if the file already has this content.
CloudFile readRecord(const fs::path& folder) {
    CloudFile file = fromJSON(readJSONFile(folder / recordName), folder);
    std::error_code error;
    const fs::path announced = folder / announcedName;
    if (!fs::exists(announced, error))
        return file;
    CloudFile next = fromJSON(readJSONFile(announced), folder);
    HString content;
    // Example: the record has content A and the announcement has B. If the file's hash is B, the
    // replacement was complete and the announcement becomes the record. If it is A, or can't be
    // computed, the old record stays and the announcement is deleted. With equal contents the hash
    // couldn't tell them apart, so the old record stays too.
    if (next.content != file.content && Store::hashFile(next.localPath, content).isOk() &&
        content == next.content) {
        fs::rename(announced, folder / recordName, error);
        return next;
    }
    fs::remove(announced, error);
    return file;
}

/// Returns a file name that every file system accepts, and that can't lead to another folder.
HString safeFileName(const IString& name, std::string_view extension) {
    HString safe;
    // The cast keeps the bytes of non-ASCII characters, which would be negative where char is
    // signed and so count as control characters. "a/b:c" becomes "a_b_c".
    for (const char c : ToHString(name))
        safe += static_cast<unsigned char>(c) < 0x20 || std::strchr("/\\:*?\"<>|", c) ? '_' : c;
    constexpr std::size_t longest = 180;
    if (safe.size() > longest) {
        safe.resize(longest);
        // Removes the last character unless it is ASCII, since it may be incomplete.
        while (!safe.empty() && (static_cast<unsigned char>(safe.back()) & 0xc0) == 0x80)
            safe.pop_back();
        if (!safe.empty() && (static_cast<unsigned char>(safe.back()) & 0x80))
            safe.pop_back();
    }
    // Names with a leading dot could mean a folder, such as "..", or collide with the cache's own
    // files: ".next" with the extension "json" would be the announcement.
    if (safe.empty() || safe.front() == '.')
        safe = "_" + safe;
    if (!extension.empty())
        safe += "." + HString(extension);
    // A design "item" with the extension "json" would otherwise overwrite its own record.
    return safe == recordName ? "_" + safe : safe;
}

}  // namespace

void FileCache::open(const Path& folder) {
    {
        // Keeps writers out during the whole scan. Lookups only wait for mutex_ at the end, and
        // until then they get the entries of the former cache.
        const auto writing = writing_.lockAll();
        Entries found;
        std::error_code error;
        // With an empty folder, which closes the cache, this path would be relative to the current
        // directory.
        if (!folder.empty())
            fs::remove_all(folder / incompleteName, error);
        for (fs::directory_iterator entry(folder, error), end; entry != end; entry.increment(error)) {
            CloudFile file = readRecord(*entry);
            if (!file.lineageUrn.empty())
                found.insert({entry->path().filename(), std::move(file)});
        }
        const std::lock_guard lock(mutex_);
        folder_ = folder;
        entries_ = std::move(found);
    }
    if (!folder.empty())
        monitor()->fireCacheScanned(LocalCacheMonitorEvent());
}

FileCache::Path FileCache::folder() const {
    std::lock_guard lock(mutex_);
    return folder_;
}

// Finds a design by its exact place, two levels below the cache folder. For the cache "/c" and the
// file "/c/ab.v3/Arm.x", the key is "ab.v3". Other files in that folder, such as a picture, give
// no result, since the whole path is compared with the record. The folder passed to open has to be
// in normal form, because only `file` is normalized here.
std::optional<CloudFile> FileCache::byPath(const Path& file) const {
    std::lock_guard lock(mutex_);
    // Most other files are recognized without normalizing their paths, which takes long for a large assembly.
    if (folder_.empty() || file.native().find(folder_.filename().native()) == HString::npos)
        return {};
    const Path plain = file.lexically_normal();
    if (plain.parent_path().parent_path() != folder_)
        return {};
    const auto found = entries_.find(plain.parent_path().filename().native());
    return found != entries_.end() && found->file.localPath == plain ? std::optional(found->file)
                                                                     : std::nullopt;
}

// The range points into entries_, so the caller has to hold mutex_ for as long as it uses it.
auto FileCache::versionsOf(const HString& lineageUrn) const {
    const auto [first, end] = entries_.get<ByLineage>().equal_range(std::tie(lineageUrn));
    return std::ranges::subrange(first, end);
}

std::optional<CloudFile> FileCache::byId(std::string_view urn) const {
    const bool isVersion = Store::isVersionId(urn);
    std::lock_guard lock(mutex_);
    const Entry* best = nullptr;
    for (const Entry& entry : versionsOf(isVersion ? Store::lineageOfVersion(urn) : HString(urn))) {
        if (isVersion && entry.file.versionUrn != urn)
            continue;
        // A working copy wins over separate copies, whatever their numbers; among separate copies
        // the highest number wins. With copies of versions 3 and 5 and a working copy of version
        // 2, a lineage leads to version 2.
        if (!best || entry.file.isWorkingCopy() ||
            (!best->file.isWorkingCopy() && entry.file.versionNumber > best->file.versionNumber))
            best = &entry;
    }
    return best ? std::optional(best->file) : std::nullopt;
}

std::vector<CloudFile> FileCache::files() const {
    std::lock_guard lock(mutex_);
    std::vector<CloudFile> result;
    for (const Entry& entry : entries_)
        result.push_back(entry.file);
    return result;
}

std::vector<CloudFile> FileCache::filesWith(const char* argument) const {
    std::lock_guard lock(mutex_);
    std::vector<CloudFile> result;
    for (const Entry& entry : entries_) {
        if (entry.file.openArguments.exists(argument))
            result.push_back(entry.file);
    }
    return result;
}

std::vector<CloudFile> FileCache::files(const HString& lineageUrn) const {
    std::lock_guard lock(mutex_);
    std::vector<CloudFile> result;
    for (const Entry& entry : versionsOf(lineageUrn))
        result.push_back(entry.file);
    return result;
}

std::optional<int> FileCache::newestVersion(const HString& lineageUrn) const {
    std::lock_guard lock(mutex_);
    std::optional<int> newest;
    // An empty optional is less than one with a value, so the first entry always replaces it, and
    // an unknown lineage gives an empty result.
    for (const Entry& entry : versionsOf(lineageUrn))
        newest = std::max(newest, std::optional(entry.file.versionNumber));
    return newest;
}

Status FileCache::save(const CloudFile& file) {
    const Status status = write(file, writing_.lock(file.localPath));
    // If the record couldn't be written, the announcement stays, so that the next open can still
    // recognize the new content.
    if (std::error_code ignored; status.isOk())
        fs::remove(file.localPath.parent_path() / announcedName, ignored);
    return status;
}

Status FileCache::announce(const CloudFile& file) {
    return FileUtil::writeFile(file.localPath.parent_path() / announcedName, toJSON(file).stringify(true));
}

// Takes over the caller's lock, so that reading a record and writing it back can be one step. With
// `hasHappened`, the index gets the record even if the disk doesn't, because the change is already
// a fact for the running program.
Status FileCache::write(const CloudFile& file, std::unique_lock<std::mutex> writing, bool hasHappened) {
    const Path folder = file.localPath.parent_path();
    Status status = FileUtil::writeFile(folder / recordName, toJSON(file).stringify(true));
    CloudFile before;
    {
        std::lock_guard lock(mutex_);
        // A download that ends after its user has signed out doesn't belong to the open cache.
        if ((status.isError() && !hasHappened) || folder.parent_path() != folder_)
            return status;
        const Entry entry{folder.filename(), file};
        if (const auto [known, isNew] = entries_.insert(entry); !isNew) {
            before = known->file;
            entries_.replace(known, entry);
        }
    }
    writing.unlock();
    // For a new entry `before` is empty, so its version differs. A changed description, for
    // example, fires nothing.
    if (file.isReady() && (file.versionUrn != before.versionUrn || file.keepOffline != before.keepOffline))
        monitor()->fireCacheFileAdded(LocalCacheMonitorEvent(file.lineageUrn));
    return status;
}

void FileCache::change(const Path& file, const std::function<void(CloudFile&)>& change) {
    // Locked before the record is read, otherwise two threads could start from the same record and
    // one change would be lost. `change` runs under this lock, so it mustn't save, change or
    // remove the same file.
    auto writing = writing_.lock(file);
    std::optional<CloudFile> record = byPath(file);
    if (!record)
        return;
    // The copies of a record share this JSON tree, which other threads may be reading.
    record->openArguments = record->openArguments.duplicate();
    change(*record);
    if (const Status status = write(*record, std::move(writing), true); status.isError())
        appLog(LogType::warning, L"The record of a cached design can't be written: " + status.toString());
}

Status FileCache::remove(const Path& file) {
    auto writing = writing_.lock(file);
    const auto record = byPath(file);
    if (!record)
        return {};
    const Path folder = record->localPath.parent_path();
    bool isLast = false;
    {
        std::lock_guard lock(mutex_);
        // The entry goes first, so that lookups don't return a file that is being deleted. It
        // stays out of the index even if the deletion fails.
        entries_.erase(folder.filename().native());
        isLast = versionsOf(record->lineageUrn).empty();
    }
    std::error_code error;
    fs::remove_all(folder, error);
    writing.unlock();
    // As long as another copy of the design is left, it still counts as cached and no event is
    // fired.
    if (isLast)
        monitor()->fireCacheFileRemoved(LocalCacheMonitorEvent(record->lineageUrn));
    return error ? FileUtil::failure(file, error.value()) : Status();
}

// The place is inside the cache, so that a finished file can be moved to its folder without
// copying. For "/c/ab.v3/Arm.x" it is a new name in "/c/.new", which open empties.
FileCache::Path FileCache::placeForIncomplete(const Path& file) {
    const Path folder = file.parent_path().parent_path() / incompleteName;
    std::error_code ignored;
    // The user may have deleted the whole cache.
    fs::create_directories(folder, ignored);
    return folder / Store::newId();
}

FileCache::Path FileCache::place(std::string_view lineageUrn, int version, const IString& name,
                                 std::string_view extension) const {
    HString item(lineageUrn.substr(lineageUrn.rfind(':') + 1));
    // An identifier of 32 hexadecimal digits gets the usual dashes of a UUID; others are used as
    // they are. With version 3, ".v3" follows, so that this copy has a folder, and thus an index
    // key, of its own.
    if (const QUuid id = QUuid::fromRfc4122(QByteArray::fromHex(QByteArray::fromStdString(item)));
        !id.isNull())
        item = id.toString(QUuid::WithoutBraces).toStdString();
    if (version > 0)
        item += ".v" + std::to_string(version);
    return folder() / item / safeFileName(name, extension);
}

fs::path pictureBeside(const fs::path& design) {
    const fs::path path = fs::path(design).replace_extension("png");
    QFile picture(QString::fromStdString(path));
    if (path == design || !picture.open(QIODevice::ReadOnly))
        return {};
    const QByteArray first = picture.read(4);
    const QByteArray end("IEND\xae\x42\x60\x82");
    // A picture whose writing was interrupted may be empty, begin with zeros or lack its end. A
    // complete PNG ends with the eight bytes in `end`. Files in other formats are only checked at
    // their beginning.
    const bool isCutOff =
        first.isEmpty() || first[0] == '\0' ||
        (first == "\x89PNG" &&
         (!picture.seek(std::max<qint64>(0, picture.size() - end.size())) || picture.readAll() != end));
    return isCutOff ? fs::path() : path;
}

Status copyFile(const fs::path& from, const fs::path& to) {
    return FileUtil::writeFile(to, [&](const fs::path& beside) { return FileUtil::copy(from, beside); });
}

// With a hard link both names share one content and need no more space. Therefore neither file may
// be changed in place later, only replaced. Where links aren't possible, such as between two file
// systems, it makes a real copy.
Status shareFile(const fs::path& from, const fs::path& to) {
    std::error_code error;
    fs::create_directories(to.parent_path(), error);
    // A link can't be created over an existing file, but renaming replaces `to` in one step.
    const fs::path beside = to.parent_path() / ("." + to.filename().string() + ".new");
    fs::remove(beside, error);
    fs::create_hard_link(from, beside, error);
    if (!error)
        fs::rename(beside, to, error);
    return error ? copyFile(from, to) : Status();
}

}  // namespace Ks::CloudService
