#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/JobManager.h"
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
    /// Whether a dialog or a notice has told the user that his version lacks what others have saved.
    static bool isToldOfOthers() {
        return told().find("are the latest now") != HString::npos ||
               std::ranges::any_of(JobManager::Manager::get()->jobs(),
                                   [](const auto& job) { return job->description().exists("saveAsLatest"); });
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
    run(isOffline ? "KuCommands.WorkOffline 1" : "Store.Answers slow 300 upload");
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

/// What happens to Rig, and what is expected of its newest version.
struct Course {
    /// The user changes only its component Pin ("along") or Rig itself ("own") and saves Top, or gives the
    /// unchanged Rig a name ("named"). A colleague saves Rig ("colleague"), the uploads arrive ("arrive"), or
    /// the program ends and starts again ("restart"). Until then, the uploads wait: "offline", or for a slow
    /// service.
    const char* steps;
    enum Newest { colleagues, usersWithNotice } newest;
    friend void PrintTo(const Course& course, std::ostream* text) { *text << course.steps; }
};

class OvertakenSave : public SavedTogether, public testing::WithParamInterface<Course> {};

TEST_P(OvertakenSave, CountsAsMadeFromWhatItContains) {
    QStringList steps = QString(GetParam().steps).split(' ');
    const bool isOffline = steps.takeFirst() == "offline";
    const auto hold = [&] {
        run(isOffline ? "KuCommands.WorkOffline 1" : "Store.Answers slow 60000 upload");
    };
    const auto arrive = [&] {
        run(isOffline ? "KuCommands.WorkOffline 0" : "Store.Answers good");
        waitForUploads();
    };
    const std::map<QString, std::function<void()>> acts{
        {"along", [&] { changeInPlace(pin); }},
        {"own", [&] { changeInPlace(rig); }},
        {"named",
         [&] {
             activate(rig);
             run("Dashboard.SaveCmd Named Rig Released 1");
         }},
        {"colleague", [&] { run("Store.Colleague save Rig"); }},
        {"arrive",
         [&] {
             arrive();
             hold();
         }},
        {"restart",
         [] {
             CloudService::CloudFileStore::get()->logOut();
             CloudService::CloudFileStore::get()->authenticate();
         }},
    };
    hold();
    for (const QString& step : steps)
        acts.at(step)();
    arrive();
    const bool isUsers = GetParam().newest == Course::usersWithNotice;
    EXPECT_EQ(service.item(rigId)->modifiedBy == service.currentUserId(), isUsers);
    EXPECT_EQ(isToldOfOthers(), isUsers) << told();
    if (isUsers)
        EXPECT_EQ(bodies(rigId), 1 + steps.count("own"));
}

INSTANTIATE_TEST_SUITE_P(
    Uploads, OvertakenSave,
    testing::Values(Course{"offline along along colleague", Course::colleagues},
                    Course{"offline along arrive along colleague", Course::colleagues},
                    Course{"offline own arrive along colleague restart", Course::colleagues},
                    Course{"offline along own colleague", Course::usersWithNotice},
                    Course{"offline along colleague own", Course::usersWithNotice},
                    Course{"offline along own colleague restart", Course::usersWithNotice},
                    Course{"offline along arrive own colleague", Course::usersWithNotice},
                    Course{"offline own along colleague restart", Course::usersWithNotice},
                    Course{"offline along named colleague", Course::usersWithNotice},
                    Course{"online along along colleague", Course::colleagues},
                    Course{"online along arrive along colleague", Course::colleagues},
                    Course{"online along named colleague", Course::usersWithNotice},
                    Course{"online named colleague restart", Course::usersWithNotice}));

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
