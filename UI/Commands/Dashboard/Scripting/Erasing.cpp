// Text commands for support and tests that delete data after the user has confirmed it.

#include "UI/Commands/Dashboard/Scripting/Erasing.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/VersionDeletion.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Dashboard/Scripting/Requests.h"

#include <QtCore/QRegularExpression>

namespace Ku::Commands::Scripting {

using Ks::HString;
using Ks::IString;
using Ks::Status;
using Ks::Strings::sanitizeName;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

// emptyFolder doesn't check this itself, so its callers have to do so first.
bool mayErase() {
    return !Ks::ApplicationOptions::isProductionConfig() || Ks::Test::TestMgr::testing();
}

// Adds the ids of the files only, not those of the folders. With `withFolders` it goes down
// through all levels.
static void collectFiles(const HString& folderId, bool withFolders, std::set<HString>& ids) {
    const Ks::LocalService& service = *Ks::LocalService::get();
    for (const auto& item : service.items(folderId))
        ids.insert(item.id);
    if (withFolders) {
        for (const auto& folder : service.folders(folderId))
            collectFiles(folder.id, true, ids);
    }
}

Status emptyFolder(const HString& folderId, bool withFolders) {
    std::set<HString> files;
    // The ids are gathered while the folder still lists its files, since they are needed for the
    // cache after these have gone to the trash.
    collectFiles(folderId, withFolders, files);
    const Status status = awaitService("delete", [folderId, withFolders] {
        Ks::LocalService& service = *Ks::LocalService::get();
        return service.atomically([&] {
            // Errors are added up rather than ending the loop, so the status names each item that
            // failed. Only direct subfolders are passed to trashFolder, while collectFiles has
            // looked into deeper ones too.
            Status each;
            for (const auto& item : service.items(folderId))
                each += service.trashItem(item.id);
            if (withFolders) {
                for (const auto& folder : service.folders(folderId))
                    each += service.trashFolder(folder.id);
            }
            return each;
        });
    });
    // After a failure nothing has been moved, so the cached copies have to stay as well.
    if (status.isError())
        return status;
    // Keeps the cached files of open designs, since they are needed when these designs are saved.
    for (const Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments())
        files.erase(Ks::ToHString(document->lineageUrl()));
    for (const HString& id : files)
        Ks::CloudService::CloudFileStore::get()->removeFromCache(id);
    return {};
}

namespace {

// True only if the confirming button was pressed; any other way of leaving the box counts as a
// refusal.
bool confirm(const wchar_t* title, MessageBox::Icon icon, const IString& text,
             MessageBox::StandardButton confirming = MessageBox::yes) {
    MessageBox box;
    box.title(title);
    box.icon(icon);
    box.text(text);
    box.forceCloseButton(true);
    const int confirmed = box.addButton(confirming);
    box.addButton(MessageBox::no, true);
    return box.show() == confirmed;
}

// The folder is determined before the question is asked, so the folder that the user confirms is
// the one that is emptied, even if the panel shows another by then.
Result eraseCurrentFolder(const Parameters& parameters) {
    if (!mayErase())
        return erasingRefused;
    const DataPanel::CurrentFolder current = DataPanel::currentFolder();
    if (!current.folder)
        return {1, L"No active folder found"};
    // The text is HTML, so the name goes through sanitizeName to keep characters in it from being
    // read as markup.
    if (!confirm(L"Delete contents in active folder", MessageBox::warningIcon,
                 L"Do you really want to delete all contents in the folder: <br><br><b>&nbsp;&nbsp;" +
                     sanitizeName(current.name) + L"</b>",
                 MessageBox::ok))
        return {1, L"You chose not to delete the contents of the active folder"};
    const Status status = emptyFolder(current.folder->id(), parameters.hasFlag("deleteSubFolders"));
    // Sent after a failure too, so the panel shows the folder's actual contents in either case.
    DataPanel::send("ReloadDesigns", "{}");
    return status.isOk() ? Result(0, L"Deleted all files and sub-folders from local cache and WIP")
                         : Result(1, L"Error deleting files and sub-folders");
}

// ---- versions

const HString usage =
    "Usage: Dashboard.DeleteFileVersions <lineageUrn> <version1> [version2] ... [versionN] or <lineageUrn> "
    "<startVersion-endVersion>.";
// Shared by the error reply and the command's help. Both texts must stay above `commands`, which
// is built from them at startup.
const HString aboutForce =
    "Optionally pass [/force] flag to delete versions even if they are referenced by other designs.";

/// Parses "3", "2-5" or "2,4,7". Returns false for anything else, since a deletion by mistake can't be
/// undone.
bool addVersions(const QString& word, std::vector<int>& versions) {
    // The patterns are anchored, so the whole word has to match and "3-" or "v3" is refused. Nine
    // digits give at most 999,999,999, which fits into an int, so toInt() can't overflow.
    static const QRegularExpression range(QRegularExpression::anchoredPattern(R"((\d{1,9})-(\d{1,9}))")),
        list(QRegularExpression::anchoredPattern(R"(\d{1,9}(,\d{1,9})*)"));
    constexpr int longestRange = 10'000;
    if (const auto match = range.match(word); match.hasMatch()) {
        const int first = match.captured(1).toInt(), last = match.captured(2).toInt();
        // "1-10000" has a difference of 9,999 and is accepted, while "1-10001" is refused. The
        // limit applies to each word, not to the sum of all words.
        if (last - first >= longestRange)
            return false;
        for (int number = first; number <= last; ++number)
            versions.push_back(number);
        return true;
    }
    // A single number such as "3" is a list with one entry.
    if (!list.match(word).hasMatch())
        return false;
    for (const QString& number : word.split(','))
        versions.push_back(number.toInt());
    return true;
}

// With `force` the user is asked twice, and the second question appears only after a yes to the
// first. The boxes show the words as typed, such as "2-5, 7", not the expanded numbers.
bool confirmVersions(const HString& lineage, const QStringList& typed, bool force) {
    // The file may be unknown here. The box then says "Unknown File", and the deletion can still
    // go on.
    const auto file = Ks::CloudBrowser::Browser::get()->getFileById(lineage);
    return confirm(L"Delete version", MessageBox::warningIcon,
                   L"Are you sure you want to delete the following versions?<br><br>File: <b>" +
                       sanitizeName(file ? Ks::ToIString(file->name()) : L"Unknown File") +
                       L"</b><br>Versions: <b>" + typed.join(", ").toStdWString() +
                       L"</b><br><br>This action cannot be undone.") &&
           (!force ||
            confirm(
                L"Force deletion", MessageBox::errorIcon,
                L"You have chosen the <b>force delete</b> option.<br><br>Are you absolutely sure you want "
                L"to forcefully delete these versions, even if they are referenced by any other "
                L"designs?<br><br>If there are other designs referencing these versions, those references "
                L"will be permanently broken.<br><br><b>This is an irreversible operation.</b>"));
}

// Versions that are shown here are refused up front unless `force` is set; the others are deleted
// one by one, and a failure doesn't stop the rest. A number given twice is tried and counted
// twice.
Result deleteVersions(const HString& lineage, const std::vector<int>& versions, bool force) {
    // Held by shared pointers because the task captures by value: its copies of the pointers lead
    // to the same lists that are read below.
    const auto refused = std::make_shared<std::vector<int>>();
    const auto reasons = std::make_shared<std::set<IString>>();
    for (const int number : versions) {
        if (!force && Ks::EarlierVersions::isShownHere(Ks::Store::versionId(lineage, number))) {
            refused->push_back(number);
            reasons->insert(L"This version is in use.");
        }
    }
    // `shown` is a snapshot of the versions refused so far. `refused` itself grows during the
    // loop, so it can't serve as the list of those to skip.
    const Status status = awaitService("delete", [=, shown = *refused] {
        for (const int number : versions) {
            if (std::ranges::count(shown, number) != 0)
                continue;
            const Status deleted = Ks::Store::deleteVersion(Ks::Store::versionId(lineage, number), force);
            if (deleted.isError()) {
                refused->push_back(number);
                reasons->insert(deleted.toString());
            }
        }
        // Single failures are in `refused`, so an error in `status` means that the call as a whole
        // has failed.
        return Status();
    });
    QStringList failed;
    // If the call as a whole has failed, it isn't known which versions are gone, so all of them
    // are reported as failed.
    for (const int number : status.isOk() ? *refused : versions)
        failed << QString::number(number);
    // For versions 2 to 5 with 3 refused, the reply is "Success: 3", "Failed: 1" and "Failed
    // versions: 3".
    QString message =
        QString("Success: %1\nFailed: %2").arg(std::ssize(versions) - failed.size()).arg(failed.size());
    if (!failed.isEmpty())
        message += "\nFailed versions: " + failed.join(", ");
    // Reasons are kept in a set, so one that applies to many versions is shown once.
    for (const IString& reason : status.isOk() ? *reasons : std::set{status.toString()})
        message += '\n' + Ks::toQString(reason);
    // The code is 1 as soon as one version has failed, even if others were deleted.
    return {failed.isEmpty() ? 0 : 1, message.toStdWString()};
}

Result deleteFileVersions(const Parameters& parameters) {
    // Production installations need the flag. Unlike mayErase(), this makes no exception for
    // tests.
    if (Ks::ApplicationOptions::isProductionConfig() &&
        !Ks::FlagsManager::get()->isOn("common-support-troubleshooting-tools"))
        return {1, L"This command is not supported."};
    if (parameters.parameters() < 2)
        return {1, Ks::ToIString("Invalid parameters.\n" + usage + "\n" + aboutForce)};
    const HString lineage = Ks::ToHString(parameters[0]);
    if (!Ks::Store::isLineageId(lineage))
        return {1, L"LineageUrn is invalid"};
    // `typed` keeps the user's words for the question, while `versions` gets the numbers that they
    // stand for.
    QStringList typed;
    std::vector<int> versions;
    for (int i = 1; i < parameters.parameters(); ++i) {
        typed << Ks::toQString(parameters[i]);
        // One wrong word refuses the whole command, before the user is asked and before anything
        // is deleted.
        if (!addVersions(typed.last(), versions))
            return {1, L"Invalid version range format: " + parameters[i]};
    }
    // Reached with a reversed range such as "5-2", which has the right form but adds no numbers.
    if (versions.empty())
        return {1, L"No valid versions specified"};
    const bool force = parameters.hasFlag("force");
    // A refusal by the user gives code 0 here, whereas eraseCurrentFolder answers it with 1.
    return confirmVersions(lineage, typed, force) ? deleteVersions(lineage, versions, force)
                                                  : Result(0, L"Operation cancelled by user");
}

const Ks::TextCommandFunction commands[] = {
    {"Dashboard", "eraseCurrentFolder",
     "[/deleteSubFolders] Force deletes all files and, optionally, sub-folders in the current folder", "",
     eraseCurrentFolder},
    {"Dashboard", "DeleteFileVersions",
     "Delete multiple file versions using lineageUrn and version range\n" + usage + " " + aboutForce, "",
     deleteFileVersions},
};

}  // namespace
}  // namespace Ku::Commands::Scripting
