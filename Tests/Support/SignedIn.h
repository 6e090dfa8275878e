#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/TestSupport.h"

namespace Tests {

/// Removes the cached copies of all designs, except of those that are in use.
inline void clearCache() {
    auto& store = *Ks::CloudService::CloudFileStore::get();
    std::set<Ks::HString> lineages;
    for (const Ks::CloudService::CloudFile& file : store.files())
        lineages.insert(file.lineageUrn);
    for (const Ks::HString& lineage : lineages) {
        const Ks::Status removed = store.removeFromCache(lineage);
        EXPECT_TRUE(removed.isOk() || removed.matchingError("IN_USE")) << Ks::ToHString(removed.toString());
    }
}

/// The local user, signed in and online, with the service as it is on the first start. A base of fixtures:
///     class Export : public Tests::OpenWindow, protected Tests::SignedIn {…};
class SignedIn {
protected:
    SignedIn() {
        Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
        Ks::BaseAuth::globalInstance()->login(false);
        Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
    }
    ~SignedIn() { EXPECT_TRUE(service.answers("good").isOk()); }

    /// The first project that the user can write to.
    Ks::Store::Project ownProject() const {
        const auto projects = service.projects(service.hubs().at(0).id);
        return *std::ranges::find_if_not(projects, &Ks::Store::Project::isSample);
    }
    /// Creates an empty folder in `ownProject`.
    Ks::HString ownFolder() const {
        Ks::Store::Folder own;
        const Ks::HString name = newFolder().filename().string();
        EXPECT_TRUE(service.createFolder(ownProject().rootFolderId, name, own).isOk());
        return own.id;
    }
    /// Stores a file with this content. Returns the id of its item.
    Ks::HString addFile(Ks::Store::NewVersion version, const Ks::HString& content = "content") const {
        version.file = newFolder() / "file";
        EXPECT_TRUE(Ks::FileUtil::writeFile(version.file, content).isOk());
        Ks::Store::Version created;
        EXPECT_TRUE(service.addVersion(version, created).isOk());
        return created.itemId;
    }

    Ks::LocalService& service = *Ks::LocalService::get();
};

}  // namespace Tests
