#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/TestSupport.h"

namespace {

using Ks::CloudService::CloudFileStore;

/// A new design in a project, not saved yet.
class SavedDesigns : public testing::Test {
protected:
    SavedDesigns() {
        Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
        Ks::BaseAuth::globalInstance()->login(false);
        Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
        const auto hubs = service->hubs();
        const auto projects = service->projects(hubs.front().id);
        const auto project = std::find_if(projects.begin(), projects.end(), [](const auto& p) { return !p.isSample(); });
        const auto path = CloudFileStore::get()->createItem("VeltraDocType", L"Bracket", project->rootFolderId, "",
                                                            Ks::JSONNode(), {}, status);
        document = Ks::DocumentMgr::get()->create(Ks::AssetSDK::assetType(Ks::veltraAssetType), status, L"Bracket");
        document->path(path.wstring());
        document->isCloud(true);
        lineage = CloudFileStore::get()->fileByPath(path)->lineageUrn;
    }
    ~SavedDesigns() override { document->close(); }

    Ks::LocalService* const service = Ks::LocalService::get();
    Ks::Status status;
    Ks::Document* document;
    Ks::HString lineage;
};

TEST_F(SavedDesigns, ArriveInTheirProjectAndLearnTheirVersion) {
    document->description(L"Longer arm");
    document->milestone(L"For review");
    ASSERT_TRUE(document->save(status)) << Ks::ToHString(status.toString());
    Tests::waitUntil([&] { return !document->url().empty(); });
    EXPECT_EQ(Ks::ToHString(document->lineageUrl()), lineage);
    document->description(L"Shorter arm");
    document->markDirty(true);
    ASSERT_TRUE(document->save(status));
    Tests::waitUntil([&] { return service->versions(lineage).size() == 2; });

    const auto versions = service->versions(lineage);
    EXPECT_EQ(versions[1].description, "Longer arm");
    EXPECT_EQ(versions[1].milestone, "For review");
    EXPECT_EQ(versions[0].description, "Shorter arm");
    EXPECT_EQ(versions[0].milestone, "") << "a milestone is one version";
}

TEST_F(SavedDesigns, StayChangedWhenTheyCouldNotBeQueued) {
    CloudFileStore::get()->removeFromCache(lineage);
    document->save(status);
    EXPECT_TRUE(status.isError());
    EXPECT_TRUE(document->isDirty());
}

}  // namespace
