#include "Platform/Data/Cloud/TranscriptObject.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Documents/Links.h"

#include <charconv>

#include <QtCore/QByteArray>

namespace Ks::CloudBrowser::Transcript {

namespace {

constexpr std::string_view prefix = "CBNP:1:";
constexpr std::string_view letters = "GFLV";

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

/// Returns the names of the folder and of those around it. The outermost one has the name of its project.
HString pathOf(std::shared_ptr<Folder> folder) {
    HString path;
    for (; folder; folder = folder->parent())
        path = path.empty() ? escaped(folder->name()) : escaped(folder->name()) + "/" + path;
    return path;
}

template <class Things>
auto named(const Things& things, const HString& name) {
    const auto found =
        std::find_if(things.begin(), things.end(), [&](const auto& one) { return one->name() == name; });
    return found == things.end() ? nullptr : *found;
}

/// Returns the file's name, with its extension if another file in the folder has the same name.
HString nameOf(const File& file, Folder& folder) {
    const auto files = folder.files();
    const bool isShared = std::ranges::any_of(
        files, [&](const auto& other) { return other->name() == file.name() && other->id() != file.id(); });
    return isShared ? file.name() + "." + file.extension() : file.name();
}

std::shared_ptr<File> fileNamed(Folder& folder, const HString& name) {
    // New files that wait for their upload come first, since one may replace a stored file of the same name.
    for (const auto& files : {folder.waitingFiles(), folder.files()}) {
        if (const auto file = named(files, name))
            return file;
        for (const auto& file : files) {
            if (file->name() + "." + file->extension() == name)
                return file;
        }
    }
    return nullptr;
}

/// Also finds a file whose upload has just begun, as scripts name it in their next line.
std::shared_ptr<File> awaitFileNamed(Folder& folder, const HString& name, Status& status) {
    const auto* const store = CloudService::CloudFileStore::get();
    const auto hasArrived = [&] {
        return !store->isUploading() || store->queuedFilesInto(folder.id()).empty();
    };
    if (const auto file = fileNamed(folder, name); file || hasArrived())
        return file;
    waitFor(hasArrived, 10'000, false);
    status += folder.awaitContent();
    return fileNamed(folder, name);
}

using Names = std::map<std::pair<HString, HString>, HString>;

/// The names of the files that the present replay has uploaded, by their folders and recorded names.
Names& namesOfUploads() {
    static auto& uploads = *new std::pair<int, Names>;
    if (const int run = TranscriptMgr::get()->runNumber(); uploads.first != run)
        uploads = {run, {}};
    return uploads.second;
}

HString presentName(const Folder& folder, const HString& recorded) {
    const Names& names = namesOfUploads();
    const auto found = names.find({folder.id(), recorded});
    return found != names.end() && TranscriptMgr::get()->replaying() ? found->second : recorded;
}

std::vector<HString> namesOf(std::string_view path) {
    std::vector<HString> names;
    for (const QByteArray& part : QByteArray(path.data(), qsizetype(path.size())).split('/'))
        names.push_back(QByteArray::fromPercentEncoding(part).toStdString());
    return names;
}

/// Returns the id of the object with this path of names; empty when a name is unknown.
HString find(const std::vector<HString>& names, Object::Type type, int number, Status& status) {
    const auto loaded = [&status](std::shared_ptr<Folder> folder) {
        if (folder)
            status += folder->awaitContent();
        return folder;
    };
    const auto hub = Browser::get()->currentTenant();
    if (hub)
        status += hub->awaitGroups();
    const auto project = hub ? named(hub->groups(), names.front()) : nullptr;
    if (!project || type == Object::project)
        return project && names.size() == 1 ? project->id() : HString();
    auto folder = loaded(project->rootFolder());
    const std::size_t folders = names.size() - (type == Object::folder ? 0 : 1);
    for (std::size_t i = 1; folder && i < folders; ++i)
        folder = loaded(named(folder->folders(), names[i]));
    if (!folder || type == Object::folder)
        return folder ? folder->id() : HString();
    const auto file =
        names.size() > 1 ? awaitFileNamed(*folder, presentName(*folder, names.back()), status) : nullptr;
    if (!file || type == Object::file)
        return file ? file->id() : HString();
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

IString Object::toPath(const HString& id, Type type) {
    auto* const browser = Browser::get();
    HString path;
    if (type == project) {
        std::shared_ptr<Group> group;
        browser->getGroupById(id, group);
        path = group ? escaped(group->name()) : HString();
    } else if (type == folder) {
        std::shared_ptr<Folder> found;
        browser->getFolderById(id, found);
        path = pathOf(found);
    } else {
        auto found = browser->getFileById(id);
        if (!found)
            found = waitingFile(id);
        if (!found || !found->parent())
            return {};
        path = pathOf(found->parent()) + "/" + escaped(nameOf(*found, *found->parent()));
        if (type == version) {
            const auto one = found->versions().find(id);
            path = one ? path + "?" + std::to_string(one->number()) : HString();
        }
    }
    return path.empty() ? IString() : ToIString(HString(prefix) + letters[type] + "=" + path);
}

IString Object::toPath(const IString& text) {
    if (!isUri(text))
        return {};
    return toPath(ToHString(text), LinkUtility::isVersionURI(text)   ? version
                                   : LinkUtility::isLineageURI(text) ? file
                                                                     : folder);
}

Status Object::toObject(const HString& path, HString& id, Type& type) {
    id.clear();
    Status status;
    if (isPath(path)) {
        type = Type(letters.find(path[prefix.size()]));
        std::string_view rest = std::string_view(path).substr(prefix.size() + 2);
        int number = 0;
        if (const auto mark = rest.rfind('?'); type == version && mark != rest.npos) {
            std::from_chars(rest.data() + mark + 1, rest.data() + rest.size(), number);
            rest = rest.substr(0, mark);
        }
        id = find(namesOf(rest), type, number, status);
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

void Object::noteUpload(const HString& id, const HString& name) {
    const auto file = Browser::get()->getFileById(id);
    // The design in an archive may have quite another name.
    if (!file || (file->name() != name && !file->name().starts_with(name + " (")))
        return;
    const HString folder = file->parentFolderUrn(), extension = "." + file->extension();
    // The second file of this name was recorded as "Name (2)".
    HString recorded = name;
    for (int count = 2;
         !namesOfUploads().try_emplace({folder, recorded + extension}, file->name() + extension).second;
         ++count)
        recorded = name + " (" + std::to_string(count) + ")";
    namesOfUploads().try_emplace({folder, recorded}, file->name());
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

Status Object::toObjects(const JSONRef& value) {
    Status status;
    for (const JSONRef& child : value.children())
        status += toObjects(child);
    if (Object found; isPath(value.asHString())) {
        status += toObject(value.asHString(), found.id, found.type);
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
