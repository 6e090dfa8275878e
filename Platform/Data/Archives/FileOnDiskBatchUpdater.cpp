#include "Platform/Data/Archives/FileOnDiskBatchUpdater.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Data/Documents/DesignFile.h"

#include <future>

namespace fs = std::filesystem;

namespace Ks {

void FileOnDiskBatchUpdater::updateLinkInfoOnDisk(const fs::path& file, DocumentMgr::UpdateLinkInfo update) {
    auto& updates = files[file].updateLinkInfos;
    if (std::ranges::count(updates, update.name, &DocumentMgr::UpdateLinkInfo::name) == 0)
        updates.insert(std::move(update));
}

bool FileOnDiskBatchUpdater::updateDocumentPropertiesStream(const fs::path& file,
                                                            const HString& oldVersionUri) {
    Status status;
    std::optional<HString>& text = files[file].properties;
    const JSONNode properties(text ? *text : DesignFile::readProperties(ToIString(file), status));
    if (status.isError() || !properties.isObject()) {
        appLog(LogType::error, "V3ZImport:FAILED_TO_READ_DATA_FROM_PROPERTIES_STREAM " + file.string());
        return false;
    }
    // An import stores this list as a JSON array. When the design is saved later, the array becomes a text.
    const JSONRef former = properties["OldVersionUris"];
    JSONNode list = former.isString() ? JSONNode(former.asHString()) : JSONNode(former);
    if (!list.isArray())
        list.reset("[]");
    if (properties.exists("OldVersionUri"))
        list.push_back(properties.detachChild("OldVersionUri"));
    list.push_back(oldVersionUri);
    properties["OldVersionUris"] = list;
    text = properties.stringify();
    return true;
}

bool FileOnDiskBatchUpdater::saveAllToDisk() {
    // A limit, since each task needs the memory for a whole design.
    constexpr std::size_t atOnce = 4;
    std::deque<std::future<bool>> running;
    bool saved = true;
    const auto waitUntilOnly = [&](std::size_t count) {
        for (; running.size() > count; running.pop_front())
            saved = running.front().get() && saved;
    };
    for (const auto& entry : files) {
        waitUntilOnly(atOnce - 1);
        if (!(saved = saved && !Progress::current().isCancelled()))
            break;
        running.push_back(std::async(std::launch::async, [&entry] {
            const auto& [file, update] = entry;
            const ThreadName name("FODBUpdater::saveAllToDisk::path->" + file.string());
            return DocumentMgr::get()->updateLinkInfoOnDisk(ToIString(file), update.unrepairedLinkNames,
                                                            update.updateLinkInfos, update.placedInCache,
                                                            update.properties);
        }));
    }
    waitUntilOnly(0);
    if (saved)
        files.clear();
    return saved;
}

}  // namespace Ks
