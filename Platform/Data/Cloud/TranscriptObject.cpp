#include "Platform/Data/Cloud/TranscriptObject.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"

#include <charconv>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include <QtCore/QByteArray>

namespace Ks::CloudBrowser::Transcript {

namespace {

constexpr std::string_view prefix = "CBNP:1:";
constexpr std::string_view letters = "GFLV";
/// Stands after the names of files and folders that a recording has made, with a number that counts them.
/// With 0, it stands after the name of another one beside them, which a replay must not confuse with its own.
constexpr std::string_view madeMark = "?made";
/// The number after this mark, if there is one.
using Made = std::optional<std::size_t>;

/// Escapes characters that separate the parts of a path.
HString escaped(const HString& name) {
    HString text;
    for (const char c : name) {
        if (c == '%' || c == '/' || c == '?')
            text += c == '%' ? "%25" : c == '/' ? "%2F" : "%3F";
        else
            text += c;
    }
    return text;
}

HString fullName(const File& file) {
    return file.name() + "." + file.extension();
}

template <class Things>
auto named(const Things& things, const HString& name) {
    const auto found =
        std::find_if(things.begin(), things.end(), [&](const auto& one) { return one->name() == name; });
    return found == things.end() ? nullptr : *found;
}

/// The files and folders that the user has made, in their order, with the number of the recording or script
/// in which he has. This includes those that he has moved or restored, since they get another name, too, if
/// theirs is taken. A file that is uploaded belongs to the recording or script in which it was queued, since
/// it may arrive much later.
class MadeObjects : private LocalServiceEventSite, private CloudFileStoreEventSite {
public:
    MadeObjects() {
        LocalServiceEventSite::listenOnAnyThread();
        LocalServiceEventSource::get()->subscribe(this);
        CloudFileStoreEventSource::get()->subscribe(this);
    }
    /// Those of the present recording or script, and of the scripts that were run inside it. New files come
    /// first, since earlier recordings count only these.
    std::vector<HString> ids(Object::Type type) {
        const std::lock_guard lock(mutex_);
        std::vector<HString> ids;
        std::set<HString> known;
        for (const auto* const entries : {&newFiles_, &placed_}) {
            for (const auto& [run, id, itsType] : *entries) {
                if (run >= TranscriptMgr::get()->runNumber() && itsType == type && known.insert(id).second)
                    ids.push_back(id);
            }
        }
        return ids;
    }

private:
    void documentQueued(CloudFileStoreEvent& event) override {
        const HString id = ToHString(event.lineageUri);
        if (const auto item = LocalService::get()->item(id); !item || item->tipVersion == 0)
            addNewFile(id);
    }
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override {
        if (event.action != LocalServiceEvent::added || event.userId != LocalService::get()->currentUserId())
            return;
        if (event.kind == LocalServiceEvent::version && Store::numberOfVersion(event.id) == 1)
            addNewFile(event.placeId);
        if (event.kind == LocalServiceEvent::item)
            addPlaced(event.id, Object::file);
        if (event.kind == LocalServiceEvent::folder)
            addPlaced(event.id, Object::folder);
    }
    void addNewFile(const HString& id) {
        const std::lock_guard lock(mutex_);
        // A later recording may save it again before it has arrived.
        if (knownFiles_.insert(id).second)
            newFiles_.emplace_back(TranscriptMgr::get()->runNumber(), id, Object::file);
    }
    void addPlaced(const HString& id, Object::Type type) {
        const std::lock_guard lock(mutex_);
        placed_.emplace_back(TranscriptMgr::get()->runNumber(), id, type);
    }

    std::mutex mutex_;
    std::set<HString> knownFiles_;
    /// The files and folders that were put into a folder, new ones too, are in `placed_`.
    std::vector<std::tuple<int, HString, Object::Type>> newFiles_, placed_;
};
auto& history = *new MadeObjects;

/// A file or folder whose name is taken gets a number, and its copy another one, as in "Lamp (2) (3).v3d".
/// Returns the name without these. `end` is where the extension begins.
HString withoutNumbers(HString name, std::size_t end) {
    const auto numbers = name.find(" (");
    return numbers < end ? name.erase(numbers, end - numbers) : name;
}

/// The files of this name that the present recording or replay has made, and that are in the folder or on
/// their way there, or that were deleted from it. Numbers in their names don't count.
std::vector<std::shared_ptr<File>> madeFiles(const Folder& folder, const HString& name, bool deleted) {
    const HString common = withoutNumbers(name, name.rfind('.'));
    std::vector<std::shared_ptr<File>> files;
    for (const HString& id : history.ids(Object::file)) {
        auto file = Browser::get()->getFileById(id);
        if (!file)
            file = waitingFile(id);
        if (!file || file->record()->folderId != folder.id() || file->record()->trashed != deleted)
            continue;
        const HString other = fullName(*file);
        if (withoutNumbers(other, other.rfind('.')) == common)
            files.push_back(file);
    }
    return files;
}

/// Does the same for folders.
std::vector<std::shared_ptr<Folder>> madeFolders(const Folder& around, const HString& name, bool deleted) {
    const HString common = withoutNumbers(name, name.size());
    std::vector<std::shared_ptr<Folder>> folders;
    for (const HString& id : history.ids(Object::folder)) {
        const auto folder = Browser::get()->getCachedFolderById(id);
        const auto record = folder ? folder->record() : nullptr;
        if (record && record->parentId == around.id() && record->trashed == deleted &&
            withoutNumbers(record->name, record->name.size()) == common)
            folders.push_back(folder);
    }
    return folders;
}

/// Returns the mark for the name of this file or folder in a recorded line. `made` are those of its name that
/// the recording has made.
template <class Thing>
HString markOf(const Thing& thing, const std::vector<std::shared_ptr<Thing>>& made) {
    const auto found = std::ranges::find(made, thing.id(), &Thing::id);
    return made.empty()
               ? HString()
               : HString(madeMark) + std::to_string(found == made.end() ? 0 : found - made.begin() + 1);
}

/// Returns the names of the folder and of those around it. The outermost one has the name of its project. The
/// hidden folder with the configurations of a design has the file name of that design.
HString pathOf(std::shared_ptr<Folder> folder, bool isRecorded) {
    HString path;
    while (folder) {
        const auto parent = folder->parent();
        const HString design = Store::designOfConfigurations(folder->id());
        const auto configured = design.empty() ? nullptr : Browser::get()->getFileById(design);
        HString name = escaped(configured ? fullName(*configured) : folder->name());
        if (isRecorded && parent)
            name += configured
                        ? markOf(*configured,
                                 madeFiles(*parent, fullName(*configured), configured->record()->trashed))
                        : markOf(*folder, madeFolders(*parent, folder->name(), folder->record()->trashed));
        path = path.empty() ? name : name + "/" + path;
        folder = parent;
    }
    return path;
}

/// Returns the file's name, with its extension if another file in the folder has the same name, or if the
/// file is in the trash, where others may have it. Recorded lines name only designs without extension, since
/// the folder may have a design of the same name in a replay. A file that the recording has made may get
/// another name there, so they also count it.
HString nameOf(const File& file, Folder& folder, bool isRecorded) {
    if (isRecorded) {
        const HString mark = markOf(file, madeFiles(folder, fullName(file), file.record()->trashed));
        if (!mark.empty())
            return escaped(fullName(file)) + mark;
    }
    const auto files = folder.files();
    const auto hasItsName = [&](const auto& other) {
        return other->id() != file.id() && (other->name() == file.name() || fullName(*other) == file.name());
    };
    const bool isShared = file.record()->trashed || (isRecorded && file.extension() != "v3d") ||
                          std::ranges::any_of(files, hasItsName);
    return escaped(isShared ? fullName(file) : file.name());
}

/// Returns the file with this full name, or else the design of this name.
template <class Files>
std::shared_ptr<File> fileNamed(const Files& files, const HString& name) {
    for (const HString& wanted : {name, name + ".v3d"})
        for (const auto& file : files)
            if (fullName(*file) == wanted)
                return file;
    return nullptr;
}

/// Does the same. If there is neither, returns the only file that has this name before its extension. If
/// there are several, `status` gets an error that names them.
std::shared_ptr<File> onlyFileNamed(const std::vector<std::shared_ptr<File>>& files, const HString& name,
                                    Status& status) {
    if (const auto file = fileNamed(files, name))
        return file;
    std::map<HString, std::shared_ptr<File>> found;
    for (const auto& file : files)
        if (file->name() == name)
            found.emplace(fullName(*file), file);
    if (found.size() < 2)
        return found.empty() ? nullptr : found.begin()->second;
    IString names;
    for (const auto& [fullName, file] : found)
        names += L"\n" + Strings::quote(ToIString(fullName));
    status.addError(StringTable::getLocalizedString("Platform", "SeveralAtPath",
                                                    "Several files have this name. Add the extension:") +
                        names,
                    "PATH");
    return nullptr;
}

/// A name in a path, with the mark after it.
struct Name {
    HString text;
    Made made;
};

/// Takes the number after this mark off the end of the text.
Made takeNumber(std::string_view& text, std::string_view mark) {
    std::size_t number = 0;
    const auto found = text.rfind(mark);
    if (found == text.npos ||
        std::from_chars(text.data() + found + mark.size(), text.data() + text.size(), number).ec !=
            std::errc())
        return {};
    text = text.substr(0, found);
    return number;
}

/// Splits a path, and undoes what `escaped` has done to its names. Nothing else is decoded, since a file may
/// be called "Bolt%20M8" and lie beside "Bolt M8".
std::vector<Name> namesOf(std::string_view path) {
    std::vector<Name> names;
    for (const QByteArray& part : QByteArray(path.data(), qsizetype(path.size())).split('/')) {
        std::string_view text(part.data(), std::size_t(part.size()));
        const Made made = takeNumber(text, madeMark);
        QByteArray name(text.data(), qsizetype(text.size()));
        names.push_back(
            {name.replace("%2F", "/").replace("%3F", "?").replace("%25", "%").toStdString(), made});
    }
    return names;
}

/// Returns the one that a recorded line counts, or nothing if this replay hasn't made it.
template <class Thing>
std::shared_ptr<Thing> counted(const std::vector<std::shared_ptr<Thing>>& made, std::size_t number) {
    return number <= made.size() ? made[number - 1] : nullptr;
}

/// Returns those that this replay hasn't made.
template <class Thing>
std::vector<std::shared_ptr<Thing>> without(const std::vector<std::shared_ptr<Thing>>& made,
                                            const Collection<Thing>& all) {
    std::vector<std::shared_ptr<Thing>> others;
    std::ranges::copy_if(all, std::back_inserter(others),
                         [&](const auto& each) { return !std::ranges::count(made, each->id(), &Thing::id); });
    return others;
}

/// Also finds a file whose upload has just begun, as scripts name it in their next line.
std::shared_ptr<File> awaitFile(Folder& folder, const Name& wanted, Status& status) {
    const auto& [name, made] = wanted;
    const auto* const store = CloudService::CloudFileStore::get();
    const auto hasArrived = [&] {
        return !store->isUploading() || store->queuedFilesInto(folder.id()).empty();
    };
    std::vector<std::shared_ptr<File>> files;
    const auto find = [&] {
        const auto own = made ? madeFiles(folder, name, false) : std::vector<std::shared_ptr<File>>();
        // Another file of this name may be the user's, and a replay must not change it.
        if (made > 0u)
            return counted(own, *made);
        // New files that wait for their upload come first, since one may replace a stored file of the same
        // name.
        files = without(own, folder.waitingFiles());
        std::ranges::copy(without(own, folder.files()), std::back_inserter(files));
        return fileNamed(files, name);
    };
    if (const auto file = find())
        return file;
    if (!hasArrived()) {
        waitFor(hasArrived, 10'000, false);
        status += folder.awaitContent();
    }
    // The queue is asked first, since an upload that arrives in between leaves it.
    const auto uploads = uploadsOfNewFiles(folder.id());
    if (const auto file = find())
        return file;
    // Saved designs and drawings that wait for their upload are among the files already.
    const auto becomesOne = [&](const auto& upload) {
        const HString its = ToHString(upload.name);
        return CloudService::isImport(upload) && (name == its || name == its + ".v3d");
    };
    if (std::ranges::none_of(uploads, becomesOne))
        return onlyFileNamed(files, name, status);
    status.addError(StringTable::getLocalizedString(
                        "Platform", "UploadToPath",
                        "A file of this name is still being uploaded. Try again when it has arrived."),
                    "PATH");
    return nullptr;
}

/// Returns the id of the file or folder that was last deleted from this folder under the name.
HString findDeleted(const Folder& folder, const Name& wanted, Object::Type type, Status& status) {
    const auto* const service = LocalService::get();
    const auto& [name, made] = wanted;
    const auto idOf = [](const auto& found) { return found ? found->id() : HString(); };
    if (type == Object::folder) {
        const auto own = made ? madeFolders(folder, name, true) : std::vector<std::shared_ptr<Folder>>();
        if (made > 0u)
            return idOf(counted(own, *made));
        for (const Store::Folder& each : service->trashedFolders(folder.projectId()))
            if (each.parentId == folder.id() && each.name == name &&
                !std::ranges::count(own, each.id, &Folder::id))
                return each.id;
        return {};
    }
    const auto own = made ? madeFiles(folder, name, true) : std::vector<std::shared_ptr<File>>();
    if (made > 0u)
        return idOf(counted(own, *made));
    std::vector<std::shared_ptr<File>> files;
    for (const Store::Item& each : service->trashedItems(folder.projectId()))
        if (each.folderId == folder.id() && !std::ranges::count(own, each.id, &File::id))
            files.push_back(std::make_shared<File>(each));
    return idOf(onlyFileNamed(files, name, status));
}

/// Finds a folder by the name that `pathOf` gives it.
std::shared_ptr<Folder> folderNamed(Folder& around, const Name& wanted) {
    const auto& [name, made] = wanted;
    const auto own = made ? madeFolders(around, name, false) : std::vector<std::shared_ptr<Folder>>();
    if (const auto folder = made > 0u ? counted(own, *made) : named(without(own, around.folders()), name))
        return folder;
    const auto designs = made ? madeFiles(around, name, false) : std::vector<std::shared_ptr<File>>();
    const auto configured =
        made > 0u ? counted(designs, *made) : fileNamed(without(designs, around.files()), name);
    return configured ? Browser::get()->getCachedFolderById(Store::configurationFolderId(configured->id()))
                      : nullptr;
}

/// Returns the id of the object with this path of names; empty when a name is unknown. `deleted` finds what
/// is in the trash, and archived projects. `isChanged` is explained at `Object::toObject`.
HString find(const std::vector<Name>& names, Object::Type type, int number, bool deleted, bool isChanged,
             Status& status) {
    const auto loaded = [&status](std::shared_ptr<Folder> folder) {
        if (folder)
            status += folder->awaitContent();
        return folder;
    };
    const auto hub = Browser::get()->currentTenant();
    if (hub)
        status += hub->awaitGroups();
    const auto project = hub ? named(hub->groups(), names.front().text) : nullptr;
    // What is in an archived project comes back with it.
    if (hub && deleted && (type == Object::project || !project)) {
        const auto archived = Store::archivedProjects(hub->id());
        const auto found = std::ranges::find(archived, names.front().text, &Store::Project::name);
        return found != archived.end() ? found->id : HString();
    }
    if (!project || type == Object::project)
        return project && names.size() == 1 ? project->id() : HString();
    auto folder = loaded(project->rootFolder());
    const std::size_t folders = names.size() - (type == Object::folder && !deleted ? 0 : 1);
    // A recorded folder may be there already, so that the replay hasn't made it: the upload of a folder adds
    // its files to those in it. Then the replay goes on there, but changes only what it has made itself.
    const bool isPlace = type == Object::folder && !deleted && !isChanged;
    for (std::size_t i = 1; folder && i < folders; ++i) {
        auto inner = folderNamed(*folder, names[i]);
        const bool isAroundOwn = i + 1 < names.size() && names.back().made > 0u;
        if (!inner && names[i].made > 0u && (isPlace || isAroundOwn))
            inner = folderNamed(*folder, {names[i].text, {}});
        folder = loaded(inner);
    }
    if (folder && deleted)
        return names.size() > 1 ? findDeleted(*folder, names.back(), type, status) : HString();
    if (!folder || type == Object::folder)
        return folder ? folder->id() : HString();
    const auto file = names.size() > 1 ? awaitFile(*folder, names.back(), status) : nullptr;
    if (!file || type == Object::file)
        return file ? file->id() : HString();
    if (number == 0)
        return file->tipVersionUrn();
    for (const auto& version : file->versions()) {
        if (version->number() == number)
            return version->id();
    }
    return {};
}

}  // namespace

bool Object::isPath(std::string_view text) {
    return text.size() > prefix.size() + 2 && text.starts_with(prefix) &&
           letters.find(text[prefix.size()]) != letters.npos && text[prefix.size() + 1] == '=';
}

bool Object::isMade(const HString& id) {
    return std::ranges::count(history.ids(file), id) > 0;
}

IString Object::toPath(const HString& id, Type type, bool isRecorded) {
    auto* const browser = Browser::get();
    HString path;
    if (type == project) {
        std::shared_ptr<Group> group;
        browser->getGroupById(id, group);
        path = group ? escaped(group->name()) : HString();
    } else if (type == folder) {
        std::shared_ptr<Folder> found;
        browser->getFolderById(id, found);
        path = pathOf(found, isRecorded);
    } else {
        auto found = browser->getFileById(id);
        if (!found)
            found = waitingFile(id);
        if (!found || !found->parent())
            return {};
        path = pathOf(found->parent(), isRecorded) + "/" + nameOf(*found, *found->parent(), isRecorded);
        if (type == version) {
            const auto one = found->versions().find(id);
            // A replay takes the version that is the newest there, unless the user has chosen an earlier one.
            const bool isNewest = isRecorded && found->tipVersionUrn() == id;
            path = !one ? HString() : isNewest ? path : path + "?" + std::to_string(one->number());
        }
    }
    return path.empty() ? IString() : ToIString(HString(prefix) + letters[type] + "=" + path);
}

IString Object::toPath(const IString& text) {
    if (!isUri(text))
        return {};
    return toPath(ToHString(text),
                  LinkUtility::isVersionURI(text)   ? version
                  : LinkUtility::isLineageURI(text) ? file
                                                    : folder,
                  TranscriptMgr::get()->recording());
}

HString Object::lastName(const HString& path) {
    return namesOf(std::string_view(path).substr(prefix.size() + 2)).back().text;
}

Status Object::toObject(const HString& path, HString& id, Type& type, bool deleted, bool isChanged) {
    id.clear();
    Status status;
    if (isPath(path)) {
        type = Type(letters.find(path[prefix.size()]));
        std::string_view rest = std::string_view(path).substr(prefix.size() + 2);
        const int number = type == version ? int(takeNumber(rest, "?").value_or(0)) : 0;
        id = find(namesOf(rest), type, number, deleted, isChanged, status);
    }
    if (!id.empty())
        return {};
    if (status.isError())
        return status;
    return StatusCode::makeError(
        StringTable::getLocalizedString("Platform", "NothingAtPath", "There is nothing at ") +
            ToIString(path),
        "PATH");
}

void Object::toPaths(const JSONRef& value) {
    for (const JSONRef& child : value.children())
        toPaths(child);
    const HString text = value.asHString();
    // Ids of projects are the only ones that aren't addresses.
    const IString path = text.empty()             ? IString()
                         : isUri(ToIString(text)) ? toPath(ToIString(text))
                                                  : toPath(text, project);
    if (!path.empty())
        value = path;
}

Status Object::toObjects(const JSONRef& value, bool deleted) {
    Status status;
    for (const JSONRef& child : value.children())
        status += toObjects(child, deleted);
    if (Object found; isPath(value.asHString())) {
        // The other keys name the folder around it, or where it is put.
        const bool isChanged = value.name() == "id";
        status += toObject(value.asHString(), found.id, found.type, deleted, isChanged);
        value = found.id;
    }
    return status;
}

void Object::getValueFromJobPath(const HString& text, const HString& name, IString& value) {
    HString id;
    Type type;
    if (!isPath(text))
        return;
    if (const Status status = toObject(text, id, type); status.isError())
        appLog(LogType::error, ToIString(name) + L": " + status.toString());
    else
        value = ToIString(id);
}

}  // namespace Ks::CloudBrowser::Transcript
