#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"

using namespace Ks;
using namespace std::string_literals;

namespace {

/// "Top" contains "Rig" and "Pin", and "Rig" contains "Pin". The user changes designs while uploads wait, and
/// a colleague does something with one of them before they arrive.
class SavedTogether : public Tests::DesignsInProject {
protected:
    void changeInPlace(Document* changed) {
        activate(top);
        Status status;
        for (auto* const instance : root(top)->instances()) {
            if (instance->targetComponent()->asset()->document() == changed)
                EIPMgr::get()->startEditInPlace(top, ObjectPath(instance), status);
        }
        EXPECT_TRUE(status.isOk());
        addBody(changed, L"Rod", 2);
        EIPMgr::get()->endEditInPlace(top);
        activate(top);
        run("Dashboard.SaveCmd Saved");
    }
    int bodies(const HString& lineage) {
        closeAll();
        Tests::clearCache();
        return int(root(open(lineage))->bodies().size());
    }
    static HString told() {
        waitFor([] { return false; }, 50);
        HString texts;
        for (const auto& notice : NotificationStore::get()->getNotifications())
            texts += ToHString(notice.message) + "\n";
        return texts;
    }

    Document* const pin = design("Pin");
    Document* const rig = design("Rig", {pin});
    Document* const top = design("Top", {rig, pin});
    const HString pinId = ToHString(pin->lineageId()), rigId = ToHString(rig->lineageId()),
                  topId = ToHString(top->lineageId());
};

/// What the colleague does, and whether the user works offline then. Otherwise the uploads are slow.
class SavedAlong : public SavedTogether, public testing::WithParamInterface<std::tuple<const char*, bool>> {};

TEST_P(SavedAlong, LeavesTheWorkOfOthersAsItIs) {
    const auto& [deed, isOffline] = GetParam();
    const int pins = service.item(pinId)->tipVersion;
    run(isOffline ? "KuCommands.WorkOffline 1" : "Store.Answers slow 5000 upload");
    changeInPlace(pin);
    changeInPlace(pin);
    run("Store.Colleague "s + deed);
    const Store::Item hers = service.item(rigId).value();
    run(isOffline ? "KuCommands.WorkOffline 0" : "Store.Answers good");
    waitForUploads();
    EXPECT_EQ(service.item(rigId)->tipVersion, hers.tipVersion);
    EXPECT_EQ(service.item(rigId)->trashed, hers.trashed);
    EXPECT_EQ(service.item(pinId)->tipVersion, pins + 2);
    EXPECT_FALSE(std::ranges::count(names(home), "Rig (2)"));
    for (const char* wrong : {"are the latest now", "brought it back", "kept on this computer"})
        EXPECT_THAT(told(), testing::Not(testing::HasSubstr(wrong)));
    EXPECT_FALSE(rig->isDirty());
    EXPECT_EQ(bodies(pinId), 3);
}

INSTANTIATE_TEST_SUITE_P(Uploads, SavedAlong,
                         testing::Combine(testing::Values("save Rig", "reserve Rig", "lock Rig", "trash Rig",
                                                          "convert Rig"),
                                          testing::Bool()));

TEST_F(SavedTogether, AChangedComponentIsStoredAlthoughItsLastSaveHadNoChangesOfItsOwn) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(rig);
    changeInPlace(pin);
    run("Store.Colleague save Rig");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    EXPECT_EQ(bodies(rigId), 2);
}

TEST_F(SavedTogether, AnAssemblyShowsTheSeparateCopyOfAComponentThatAColleagueHasConverted) {
    run("KuCommands.WorkOffline 1");
    changeInPlace(pin);
    run("Store.Colleague convert Pin");
    run("KuCommands.WorkOffline 0");
    waitForUploads();
    const auto shown = [](const HString& design) {
        std::vector<std::size_t> bodies;
        for (const auto* instance : root(open(design))->instances()) {
            const auto* const component = instance->linkInfo()->toDocument();
            if (component && !root(component)->instances().empty())
                continue;
            bodies.push_back(component ? root(component)->bodies().size() : 0);
        }
        return bodies;
    };
    for (const bool isOtherComputer : {false, true}) {
        closeAll();
        if (isOtherComputer)
            Tests::clearCache();
        EXPECT_THAT(shown(topId), testing::ElementsAre(2)) << isOtherComputer;
        EXPECT_THAT(shown(rigId), testing::ElementsAre(2)) << isOtherComputer;
    }
}

TEST_F(SavedTogether, AnUnsavedAssemblyIsNotTakenToAnotherTeamThanItsComponents) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    CloudBrowser::Browser::get()->switchHub(
        CloudBrowser::Browser::get()->getTenantByHubId(ownProject().hubId));
    Document* const assembly = newDesign(L"Assembly");
    query<Comp::ComponentAssetAdapter>(assembly->activeAsset()->adapter())->insert(pin, root(assembly), {});
    run("Test.Answer \"Don't Save\"");
    run("Commands.Start UserHubsCommand hub string::" + team.id);
    Tests::waitUntil([&] { return CloudBrowser::Browser::get()->currentHubId() == team.id; });
    EXPECT_FALSE(documents->isValid(assembly));
}

}  // namespace
