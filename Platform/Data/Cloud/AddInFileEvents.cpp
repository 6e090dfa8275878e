#include "Platform/Data/Cloud/AddInFileEvents.h"

#include "Platform/Data/Service/LocalService.h"

namespace Ks {

AddInFileEventSource* AddInFileEventSource::get() {
    static auto* instance = new AddInFileEventSource;
    return instance;
}

using Source = AddInFileEventSource;

namespace {

/// Returns the name of a file or folder, and the folder that it is in.
std::pair<HString, HString> nameAndFolder(const HString& id) {
    if (const auto item = LocalService::get()->item(id))
        return {item->name, item->folderId};
    const auto folder = LocalService::get()->folder(id).value_or(Store::Folder());
    return {folder.name, folder.parentId};
}

}  // namespace

FileOperation::FileOperation(Kind kind, const std::vector<HString>& ids) : kind_(kind) {
    for (const HString& id : ids) {
        if (const auto [name, folder] = nameAndFolder(id); !name.empty())
            itemsByFolder_[folder].push_back({id, name});
    }
}

void FileOperation::begin() const {
    constexpr Fire before[] = {&Source::fireFilePreCopy, &Source::fireFilePreMove,
                               &Source::fireFilePreDelete};
    fire(before[kind_]);
}

void FileOperation::end(const Status& status) const {
    constexpr Fire after[] = {&Source::fireFilePostCopy, &Source::fireFilePostMove,
                              &Source::fireFilePostDelete};
    fire(after[kind_], status.exitCode());
}

void FileOperation::cancel() const {
    constexpr Fire canceled[] = {&Source::fireFileCopyCanceled, &Source::fireFileMoveCanceled,
                                 &Source::fireFileDeleteCanceled};
    fire(canceled[kind_]);
}

void FileOperation::fire(Fire how, int error) const {
    for (const auto& [folder, items] : itemsByFolder_) {
        std::vector<HString> names;
        // A moved item gets another name if its own one is taken in the new folder.
        for (const auto& [id, former] : items)
            names.push_back(kind_ == move ? nameAndFolder(id).first : former);
        AddInFileEvent event(folder, names, error);
        (Source::get()->*how)(event);
    }
}

}  // namespace Ks
