/*
 * Defines a text command that searches the local cloud cache for v3d packages whose flat pattern
 * folders have no geometry. The search walks the cache recursively, opens each matching file as a
 * zip package and looks at the folders directly under its root. With the repair flag, it removes
 * the damaged folders and saves the package before going on to the next file. A package that can't
 * be opened or saved ends the run, and packages repaired before it stay repaired.
 */
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <boost/algorithm/string/predicate.hpp>

#include <set>

namespace fs = std::filesystem;

namespace Ku::Commands {

namespace {

using Result = Ks::TextCommandResult;

// Looks one level deep only. The name may contain the text anywhere and in any case.
bool hasGeometry(const Ks::ZipFolder& folder) {
    for (std::uint32_t i = 0; i < folder.folders(); ++i) {
        if (boost::icontains(folder.folder(i)->getName(), "Breps.BlobParts"))
            return true;
    }
    return false;
}

/// Returns the flat patterns that have lost their geometry.
std::vector<Ks::ZipFolder*> damagedPatterns(const Ks::ZipFolder& root) {
    std::vector<Ks::ZipFolder*> damaged;
    for (std::uint32_t i = 0; i < root.folders(); ++i) {
        Ks::ZipFolder* const folder = root.folder(i);
        if (boost::icontains(folder->getName(), "FlatPatternAssetSubType") && !hasGeometry(*folder))
            damaged.push_back(folder);
    }
    return damaged;
}

/// Whether any design is open, except for a new and unchanged one. If so, the command refuses to run, since
/// open designs would not notice that their files are changed.
bool isAnythingOpen() {
    const auto sessions = SessionMgr::documentSessions();
    // Null when there are no sessions or several, so two new and unchanged designs already count
    // as open. A single session without a document counts as open too.
    const Ks::Document* only = sessions.size() == 1 ? sessions.front()->document() : nullptr;
    return !sessions.empty() && (!only || only->isOnDisk() || only->isDirty());
}

/// Deletes the copies of referenced designs in the cache's folder "XRefs", since they may be damaged too. The
/// program makes no such copies, but a user may have put some there.
bool clearReferences(const fs::path& folder) {
    std::error_code ignored;
    // Read-only entries can make the removal below fail, so the attribute is cleared in the whole
    // tree first. If the folder doesn't exist, the iterator equals the end at once.
    for (fs::recursive_directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored))
        Ks::OS::platformRemoveReadOnly(entry->path());
    // A failure doesn't stop the loop. The other entries are still deleted, and the result is
    // false.
    bool cleared = true;
    for (const fs::path& entry : Ks::folderEntries(folder)) {
        std::error_code error;
        fs::remove_all(entry, error);
        cleared &= !error;
    }
    return cleared;
}

Result findDamage(const Ks::TextCommandParameters& parameters) {
    if (isAnythingOpen())
        return {1, L"Please close all open documents before running this text cmd."};
    const bool repair = parameters.hasFlag("repair");
    const fs::path cache = Ks::CloudService::CloudFileStore::get()->cacheDirectory();
    // Sorted for the report, and a multiset because files of the same name can lie in different
    // cache folders. Each one gets its own line.
    std::multiset<Ks::IString> files;
    std::error_code error;
    for (fs::recursive_directory_iterator entry(cache, error), end; entry != end; entry.increment(error)) {
        const fs::path& path = entry->path();
        if (!entry->is_regular_file(error) || !boost::icontains(path.extension().string(), "v3d"))
            continue;
        Ks::Status status;
        const auto package = Ks::ZipPackage::open(path, status);
        if (!package)
            return {1, L"Invalid package error"};
        // The pointers belong to the open package and must not outlive it. They are gathered
        // before anything is removed, since a removal would shift the indices that the search runs
        // through.
        const auto damaged = damagedPatterns(*package->getRoot());
        if (damaged.empty())
            continue;
        files.insert(Ks::ToIString(path.filename()));
        Ks::IString names;
        for (Ks::ZipFolder* folder : damaged) {
            // The name is taken before the folder is removed, as the pointer may be invalid
            // afterwards.
            names += Ks::ToIString(folder->getName()) + L", ";
            if (repair)
                package->getRoot()->removeFolder(folder);
        }
        if (repair && !package->save(status))
            return {1, L"Exception: Failed to repair data"};
        Ks::appLog(Ks::LogType::information,
                   (repair ? L"Repaired Flat pattern corrupt data for " : L"Flat pattern corrupt data for ") +
                       Ks::ToIString(path));
        Ks::appLog(Ks::LogType::information, L"FP folders: " + names);
    }
    if (files.empty())
        return {0, L"No corrupt data found!"};
    // Reached only if at least one package was damaged. A failure here is returned as an error
    // although the packages have already been saved.
    if (repair && !clearReferences(cache / Ks::toPath(Ks::LinkUtility::xRefFolderName)))
        return {1, L"Exception: Failed to delete xRefs folder"};
    const Ks::IString outcome = repair ? L": Repaired on disk. \n# ACTION >> Please open below documents and "
                                         L"save new version. \n Note: Please recreate required flat pattern."
                                       : L": below documents were corrupt";
    Ks::IString report = L"Flat Pattern data corruption" + outcome + L"\r\n";
    for (const Ks::IString& file : files)
        report += L"\r\n" + file;
    // The code 0 means that the search was completed, not that the files are intact. Damage found
    // without the repair flag also ends here.
    return {0, report};
}

const Ks::TextCommandFunction text{
    "Options", "FindFPDataCorruption",
    "[/repair] Find (and repair) flat pattern corruption data in local folder cache", "", findDamage};

}  // namespace
}  // namespace Ku::Commands
