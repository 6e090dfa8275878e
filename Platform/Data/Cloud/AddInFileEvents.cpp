#include "Platform/Data/Cloud/AddInFileEvents.h"

#include "Platform/Data/Service/LocalService.h"

namespace Ks {

AddInFileEventSource* AddInFileEventSource::get() {
    static auto* instance = new AddInFileEventSource;
    return instance;
}

using Source = AddInFileEventSource;

FileOperation::FileOperation(Kind kind, const std::vector<HString>& ids) : kind_(kind) {
    for (const HString& id : ids) {
        if (const auto item = LocalService::get()->item(id))
            namesByFolder_[item->folderId].push_back(item->name);
        else if (const auto folder = LocalService::get()->folder(id))
            namesByFolder_[folder->parentId].push_back(folder->name);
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
    for (const auto& [folder, names] : namesByFolder_) {
        AddInFileEvent event(folder, names, error);
        (Source::get()->*how)(event);
    }
}

}  // namespace Ks
