// Stored contents are deleted only if this database has itself released them: the change that removes their
// last use notes them in the table `released`. Everything else that it doesn't list is put aside, since it
// may be the newest saves, which a database from an older backup doesn't know. The user is told, unless the
// files are leftovers of an interrupted save: then the database and the contents have the same seal, a random
// text.

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/LocalServiceData.h"
#include "Platform/Data/Session/Notifications.h"

#include <QtCore/QRandomGenerator>
#include <QtCore/QtEndian>

#include <boost/format.hpp>
#include <fstream>

namespace fs = std::filesystem;

namespace Ks {

namespace {

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("LocalService", key, english);
}

/// Puts the path of the folder into an advice.
IString text(const char* key, const char* english, const fs::path& folder) {
    return (boost::wformat(text(key, english)) % ToIString(folder)).str();
}

IString howToRestore(const fs::path& folder) {
    return text("RestoreDatabase",
                "To get your designs back, close the application, and put a backup of service.db into %1%.",
                folder);
}

/// Reads the id of a database from the header of its file, without opening it, since that would apply the
/// log.
HString idOf(const fs::path& database) {
    constexpr int position = 68;
    qint32 id = 0;
    std::ifstream(database, std::ios::binary).seekg(position).read(reinterpret_cast<char*>(&id), sizeof id);
    return std::to_string(qFromBigEndian(id));
}

}  // namespace

Status LocalService::Data::damagedDatabase() {
    const Status status = StatusCode::makeError(
        text("DatabaseDamaged",
             "The list of your projects and designs is damaged. Your files are untouched.") +
            L" " + howToRestore(folder) + L" " +
            text("StartWithoutDatabase",
                 "Without a backup, move service.db elsewhere: the next start puts your files where you can "
                 "open them."),
        "DATABASE_DAMAGED");
    // Without this notice, all lists would be empty for no visible reason.
    if (isOpen && !toldDamage.exchange(true)) {
        const NotificationInfo notice{.type = NotificationInfo::error,
                                      .presentation = NotificationInfo::stickyToast,
                                      .id = L"DatabaseDamaged",
                                      .message = Strings::sanitizeName(status.toString())};
        Application::get()->tasks()->add([notice] { NotificationStore::get()->createNotification(notice); });
    }
    return status;
}

/// Writes a deleted database anew, since its content is still accessible while it is open. If the file was
/// emptied, or a backup was copied over it, refuses the change, and the error tells the user how to restore a
/// backup.
void LocalService::Data::keepDatabase() {
    if (!writer->isLost() && writer->fileId() == fileId)
        return;
    if (fs::exists(file)) {
        writer->leaveLog();
        throw Store::Refusal(damagedDatabase());
    }
    const fs::path copy = folder / "copy.db";
    fs::remove(copy);
    writer->run("VACUUM INTO ?", copy.native());
    if (const Status kept = FileUtil::flush(copy); kept.isError())
        throw Store::Refusal(kept);
    // The log and its index belong to the deleted file.
    for (const char* suffix : {"-wal", "-shm"})
        fs::remove(file.string() + suffix);
    fs::rename(copy, file);
    {
        const std::lock_guard lock(reading);
        readers = std::make_shared<Readers>();
    }
    openDatabase(file);
    appLog(LogType::warning, "The service's database was deleted while it was in use, and is back.");
}

void LocalService::Data::putAside(const std::vector<fs::path>& files, const IString& reason,
                                  const IString& advice) {
    for (const fs::path& each : files)
        contents->putAside(each);
    const IString where =
        text("FilesPutAside", "No file was deleted: %1% were moved to %2%, where you can open them.");
    const IString moved = (boost::wformat(where) % files.size() % ToIString(contents->asideFolder())).str();
    warnings.addWarning(reason + L" " + moved + (advice.empty() ? advice : L" " + advice), "PUT_ASIDE");
}

void LocalService::Data::startOver() {
    const auto stored = contents->others({});
    // After an interrupted first start, only samples are stored, so the user needs no warning.
    if (contents->seals().empty() && fs::exists(folder / "first.db")) {
        for (const fs::path& each : stored)
            contents->putAside(each);
    } else if (!stored.empty()) {
        putAside(stored,
                 text("DatabaseMissing",
                      "The list of your projects and designs is missing or empty, so "
                      "the application starts with a new one."),
                 howToRestore(folder));
    } else if (fs::exists(PathInfo::uploadsDirectory())) {
        warnings.addWarning(
            text("DataMissing",
                 "The folder with your projects and designs is missing or empty, so the application starts "
                 "with a new one. To get your designs back, close the application and put that folder, or a "
                 "backup of it, in the place of %1%.",
                 folder),
            "PUT_ASIDE");
    }
    // The log has the newest changes of the lost database and would damage the new one.
    putLogAside();
    fs::remove(folder / lastKnownName);
}

void LocalService::Data::tidyContents() {
    const auto names = writer->values<HString>(
        "SELECT content FROM versions UNION SELECT thumbnail FROM versions WHERE thumbnail <> ''");
    const std::set<HString> used(names.begin(), names.end());
    const bool lacksFiles =
        fs::exists(contents->asideFolder()) &&
        std::ranges::any_of(used, [this](const HString& name) { return !fs::exists(contents->path(name)); });
    const bool allThere = contents->gather(used);
    const HString seal =
        writer->value<HString>("SELECT value FROM settings WHERE name = 'seal'").value_or("");
    // The former seal is valid too, since a crash may come between a commit and the new seal.
    const auto known =
        writer->values<HString>("SELECT value FROM settings WHERE name IN ('seal', 'formerSeal')");
    const auto seals = contents->seals();
    const bool sealed = !seals.empty() && std::ranges::all_of(seals, [&](const HString& each) {
        return std::ranges::find(known, each) != known.end();
    });
    const auto unused = contents->others(used);
    if (!unused.empty() && sealed && allThere && writer->value<HString>("PRAGMA integrity_check") == "ok") {
        const auto noted = writer->values<HString>("SELECT content FROM released");
        const std::set<HString> released(noted.begin(), noted.end());
        for (const fs::path& each : unused) {
            if (released.contains(each.filename()))
                fs::remove(each);
            else
                contents->putAside(each);
        }
    } else if (!unused.empty() && lacksFiles && allThere) {
        // The missing files came back from the folder for files put aside, so the user has restored a backup
        // of the database. The unused files belong to the database that the backup has replaced.
        putAside(unused, text("DatabaseRestored",
                              "The designs of your backup are back. It doesn't list the files that were "
                              "stored after it was made."));
    } else if (!unused.empty()) {
        putAside(unused,
                 text("DatabaseBehind",
                      "Some stored files are in no project, as after a backup was put back: the newest saves "
                      "may be missing from your projects."),
                 text("RestoreNewer",
                      "If designs are missing, close the application, and put a newer backup of service.db "
                      "into %1%.",
                      folder));
    }
    // Without a seal that the database knows, the folder with the contents was lost, or a backup has replaced
    // the folder or the database. The new seal below prevents the same message at each start.
    if (!sealed && !allThere) {
        warnings.addWarning(text("ContentsMissing",
                                 "Stored files of your designs are missing. To get them back, close the "
                                 "application and copy the folder \"contents\" from a backup into %1%.",
                                 folder));
    }
    writer->run("DELETE FROM released");
    // Also after a crash, since the next one would otherwise leave a seal that is older than the former one.
    if (seals != std::set{seal}) {
        report(contents->seal(sealed ? seal : renewSeal()));
        report(contents->keepSeal());
    }
}

void LocalService::Data::noteRefused() {
    const auto added = contents->takeAdded();
    if (added.empty())
        return;
    writer->begin();
    for (const HString& each : added)
        writer->run("INSERT OR IGNORE INTO released VALUES(?)", each);
    writer->run(
        "DELETE FROM released WHERE content IN (SELECT content FROM versions UNION ALL "
        "SELECT thumbnail FROM versions)");
    writer->commit();
}

void LocalService::Data::checkLog() {
    const fs::path log = folder / "service.db-wal";
    const auto owner = FileUtil::readTextFile(folder / logOwnerName);
    if (owner && fs::exists(log) && owner != idOf(folder / "service.db"))
        putLogAside();
}

void LocalService::Data::putLogAside() {
    if (const fs::path log = folder / "service.db-wal"; fs::exists(log)) {
        fs::create_directories(contents->asideFolder());
        fs::rename(log, contents->asideFolder() / (std::to_string(Store::now()) + ".db-wal"));
    }
    fs::remove(folder / "service.db-shm");
}

void LocalService::Data::beginLog() {
    const HString id = std::to_string(QRandomGenerator::global()->bounded(1, INT_MAX));
    // Without a log, the id is written into the file itself.
    writer->script(("PRAGMA journal_mode = DELETE; PRAGMA application_id = " + id).c_str());
    const fs::path owner = folder / logOwnerName;
    fs::remove(owner);
    if (idOf(file) == id)
        report(FileUtil::writeFile(owner, id));
    writer->script("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;");
}

HString LocalService::Data::renewSeal() {
    const HString seal = QUuid::createUuid().toString(QUuid::Id128).toStdString();
    writer->run(
        "INSERT OR REPLACE INTO settings SELECT 'formerSeal', value FROM settings WHERE name = 'seal' "
        "UNION ALL SELECT 'seal', ?",
        seal);
    return seal;
}

}  // namespace Ks
