/*
 * Holds the recent designs of one user and hub in memory and mirrors them in a JSON file with one
 * array for each hub. Adding, listing and clearing first compare the file and hub with the current
 * ones and reload if they differ. Changes are saved at once, and the file is read again before
 * that so that the lists of other hubs survive.
 */
#include "UI/Client/Sessions/RecentDocumentMgr.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StoredPath.h"

namespace Ku {

namespace {

constexpr std::size_t limit = 50;

std::filesystem::path file() {
    return Ks::PathInfo::optionsDirectory() / Ks::OptionMgr::get()->userFolderId() / "RecentDocuments.json";
}

Ks::HString currentHub() {
    const Ks::IString hub = UserMachineSpecificOptionGroup::get()->lastUserHubUrl();
    // Both tests belong to the condition, since || binds tighter than ?:, so a missing hub or a
    // missing user folder gives "local".
    return hub.empty() || Ks::OptionMgr::get()->userFolderId().empty() ? "local" : Ks::ToHString(hub);
}

}  // namespace

RecentDocumentMgr* RecentDocumentMgr::get() {
    static auto* instance = new RecentDocumentMgr;
    return instance;
}

RecentDocumentMgr::RecentDocumentMgr() {
    switchRecentDocuments();
}

void RecentDocumentMgr::switchRecentDocuments() {
    file_ = file();
    hub_ = currentHub();
    documents_.clear();
    for (const Ks::JSONRef& entry : Ks::readJSONFile(file_)[hub_].children())
        documents_.push_back({entry["id"].asIString(),
                              Ks::ToIString(Ks::fromStoredPath(entry["path"].asHString())),
                              entry["name"].asIString(), entry["cloud"].asBool()});
}

void RecentDocumentMgr::followUser() {
    if (file_ != file() || hub_ != currentHub())
        switchRecentDocuments();
}

void RecentDocumentMgr::save() const {
    Ks::JSONNode hubs = Ks::readJSONFile(file_);
    // Hubs are keys of the top level, so content that is not an object is dropped.
    if (!hubs.isObject())
        hubs.reset();
    const Ks::JSONRef list = hubs[hub_];
    list.makeEmptyArray();
    for (const RecentDocument& document : documents_) {
        Ks::JSONNode entry;
        entry["id"] = document.identifier;
        entry["path"] = Ks::toStoredPath(Ks::toPath(document.path_)).string();
        entry["name"] = document.name_;
        entry["cloud"] = document.isCloud;
        list.push_back(entry);
    }
    const Ks::Status status = Ks::FileUtil::writeFile(file_, hubs.stringify(true));
    if (status.isError())
        Ks::appLog(Ks::LogType::warning,
                   L"The list of recent designs could not be kept: " + status.toString());
}

void RecentDocumentMgr::add(const Ks::IString& identifier, const Ks::IString& path,
                            const Ks::IString& displayName, bool isCloud) {
    followUser();
    // A file that was moved is listed only once, but a copy and its original are both listed.
    std::erase_if(documents_, [&](const RecentDocument& document) {
        // With this argument, exists() does not throw when the file can't be examined.
        std::error_code ignored;
        return document.path_ == path || (!identifier.empty() && document.identifier == identifier &&
                                          !std::filesystem::exists(Ks::toPath(document.path_), ignored));
    });
    documents_.push_back({identifier, path, displayName, isCloud});
    // A call adds one entry, so dropping the oldest at the front brings 51 back to 50.
    if (documents_.size() > limit)
        documents_.erase(documents_.begin());
    save();
}

std::vector<const RecentDocument*> RecentDocumentMgr::recentDocuments(int count) {
    followUser();
    std::vector<const RecentDocument*> newest;
    // Limits the count to what is there: of 3 entries, a count of 2 starts at the second, 10 at
    // the first, and -1 gives none.
    const std::size_t wanted = std::min(documents_.size(), std::size_t(std::max(count, 0)));
    for (auto document = documents_.end() - std::ptrdiff_t(wanted); document != documents_.end(); ++document)
        newest.push_back(&*document);
    return newest;
}

void RecentDocumentMgr::clearRecent() {
    followUser();
    documents_.clear();
    save();
}

}  // namespace Ku
