#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/UI/Commands/HomeTab/PageEvents.h"
#include "Tests/UI/Commands/Support/ProjectTest.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/HomeTab/HomeTab.h"
#include "UI/Commands/HomeTab/HomeTabForcingManager.h"
#include "UI/Commands/HomeTab/HomeTabNews.h"
#include "UI/Commands/Projects/Upload/FileImportCommand.h"

using namespace Ks;
using namespace Ku::Commands;
using CloudBrowser::Aggregator;
using testing::ElementsAre;
using testing::HasSubstr;
using Tests::object;

namespace {

/// The home tab with a browser that loads nothing. The test sends the page's messages.
class HomeTabMessages : public Tests::ProjectTest {
protected:
    HomeTabMessages() {
        Initializer::runAll();
        Aggregator::get();
        Ku::ScriptedAnswers::get()->automated(true);
        home.setWebBrowser(&browser);
        home.setWorkingOnline(true);
        page.emplace(home);
    }
    ~HomeTabMessages() override { ThreadPool::stopSharedThreadPool(); }

    std::vector<HString> recentNames() {
        page->call("getRecentFiles");
        std::vector<HString> names;
        for (const JSONRef& file : page->next("RecentDataLoaded")["files"].children())
            names.push_back(file["name"].asHString());
        return names;
    }
    JSONNode ticket(const HString& name, const HString& arguments) {
        std::optional<JSONNode> answer;
        Aggregator::get()->openTicket(
            name, arguments,
            [&](const HString&, const HString& data, bool, bool, bool) { answer = JSONNode(data); });
        Tests::waitUntil([&] { return answer.has_value(); });
        return answer.value_or(JSONNode());
    }
    JSONRef row(const HString& folder, const HString& name) {
        for (const JSONRef& file :
             ticket("get_folder_content", object({{"id", folder}}))["files"].children()) {
            if (file["name"].asHString() == name)
                return file;
        }
        return JSONNode();
    }
    /// Waits for the reports about earlier changes of files, which arrive with a delay, and drops them.
    void forgetEarlierFiles() {
        while (page->gets("file_update"))
            page->forget();
    }
    void show(const HString& folder) {
        page->call("getQueuedFiles", object({{"folderurn", folder}, {"id", folder}}));
    }
    HString store(const HString& name, const HString& extension, const HString& content) {
        Store::NewVersion version{.folderId = zeta.id, .name = name, .extension = extension};
        version.file = Tests::newFolder() / "file";
        FileUtil::writeFile(version.file, content);
        Store::Version created;
        EXPECT_TRUE(service.addVersion(version, created).isOk());
        return created.itemId;
    }
    void upload(const HString& fileName) {
        const auto file = Tests::newFolder() / fileName;
        FileUtil::writeFile(file, "content");
        Status status;
        const auto request = std::make_shared<JSONNode>(object(
            {{"parentFolder", zeta.id}, {"projectId", project.id}, {"CyclonAssetType", nonCadAssetType}}));
        CloudService::CloudFileStore::get()->importDocument(file, request, status);
        EXPECT_TRUE(status.isOk());
        FileImport::tellDataPanel(*request);
    }

    const Ku::WebBrowserSettings settings{UniqueString::find("HomeTabJsObjectIdentifier")};
    Ku::SingleTabBrowser browser{&settings};
    HomeTab home;
    HomeTabNews news{home};
    HomeTabFileNews fileNews{home};
    std::optional<Tests::PageEvents> page;
};

}  // namespace

TEST_F(HomeTabMessages, ThePageStartsWithTheHubAndTheUsersChoices) {
    page->call("viewTypeChange", R"({"pivot": "NavItemWorkspaces", "viewType": "list"})");
    page->call("viewTypeChange", R"({"pivot": "samplesdata", "viewType": "list"})");
    page->call("saveGlobalSearchHistory", R"({"globalSearchHistory": "[\"bolt\"]"})");
    page->call("HomeTabSamples");
    EXPECT_EQ(page->next("HomeTabCurrentContentType")["contentType"].asHString(), "Samples");

    // After a change of flags or permissions, the page reloads its configuration and continues at the same
    // place.
    page->call("getCDEConfig");
    home.reload(true);
    const JSONNode config = page->call("getCDEConfig");
    const JSONRef input = config["inputData"];
    EXPECT_EQ(input["userSupportedActions"]["persistedUIOptions"].stringify(),
              R"({"viewTypes":{"NavItemRecentData":"grid","NavItemWorkspaces":"list","SamplesData":"grid"},)"
              R"("globalSearchHistory":"[\"bolt\"]"})");
    EXPECT_EQ(input["sidePanelData"]["selectedPivot"].asHString(), "Samples");
    EXPECT_FALSE(input["sidePanelData"].exists("defaultPivot"));
    EXPECT_EQ(input["rootNavigationDatum"]["sourceId"].asHString(), hub);
    EXPECT_TRUE(input["userAccessData"]["isUserAdmin"].asBool());
    EXPECT_EQ(input["hubMigrationStatus"].asHString(), "PROJECT_MIGRATED");
    EXPECT_TRUE(JSONNode(input["userSupportedActions"]["contextMenus"].asHString()).isObject());
    EXPECT_EQ(config["featureConfig"]["data-home-detailspage"].asHString(), "true");

    page->call("reload");
    EXPECT_EQ(page->call("getCDEConfig")["inputData"]["sidePanelData"]["selectedPivot"].asHString(),
              "Recents");

    const HString location = object({{"hubId", hub}, {"folder", zeta.id}});
    page->call("saveProjectsLocation", location);
    page->call("switchTeam", object({{"hubId", hub}, {"own", "kept"}}));
    const JSONRef scope = page->next("ScopeChanged");
    EXPECT_EQ(scope["projectsLocation"].asHString(), location);
    EXPECT_EQ(scope["scopeObject"]["own"].asHString(), "kept");
    EXPECT_EQ(page->call("getInitializationInfo")["udaScopeObject"]["sourceId"].asHString(), hub);
}

TEST_F(HomeTabMessages, RecentsAreThoseOfTheCurrentHubAndOnlyReachThePageThatAsked) {
    Store::Hub other;
    Store::Project elsewhere;
    ASSERT_TRUE(service.createHub("Other", "business", other).isOk());
    ASSERT_TRUE(service.createProject(other.id, "Elsewhere", elsewhere).isOk());
    const HString own = add("own", zeta.id);
    service.addRecent(own);
    service.addRecent(add("foreign", elsewhere.rootFolderId));
    EXPECT_THAT(recentNames(), ElementsAre("own"));

    // If the removal fails, the row is shown again.
    service.answers("failing", 0, "remove_item_from_recent");
    page->call("removeItemFromRecent", object({{"id", own}}));
    EXPECT_EQ(page->next("RecentDataLoaded")["files"].size(), 1u);

    service.answers("failing");
    page->call("getRecentSearchFiles");
    EXPECT_TRUE(page->take("RecentSearchDataLoaded")["failed"].asBool());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_THAT(recentNames(), ElementsAre("own")) << "offline, the list must come from the local data";
    service.answers("good");

    home.pageState["udaScopeObject"]["hubId"] = other.id;
    page->call("getRecentFiles");
    EXPECT_TRUE(page->take("RecentDataLoaded")["failed"].asBool());
    EXPECT_FALSE(page->gets("RecentDataLoaded"));

    home.recordCurrentHub();
    page->call("getRecentFiles");
    home.close();
    home.setWebBrowser(&browser);
    EXPECT_FALSE(page->gets("RecentDataLoaded"))
        << "the answer belongs to the previous page and must not reach the new one";
}

TEST_F(HomeTabMessages, LeavingEndsAMembershipAndArchivingTheProject) {
    const auto ask = [&](bool leave, const wchar_t* button) {
        if (button)
            Ku::DialogScript::get()->add(button, L"click");
        const JSONNode request(object({{"projectId", project.id}, {"projectType", "CLOSED"}}));
        request["leave"] = leave;
        request["automationIsRunning"] = true;
        page->call("archiveItem", request.stringify());
    };
    const auto membership = [&] {
        return page->call("getProjectOtherInfo", object({{"projectId", project.id}}))["membershipStatus"]
            .asHString();
    };
    ask(false, L"CancelButton");
    ask(false, nullptr);
    EXPECT_FALSE(page->gets("ArchiveProjectStart")) << "only a test run can skip the question";

    EXPECT_EQ(membership(), "SUCCESSFUL");
    ask(true, L"SaveButton");
    EXPECT_TRUE(page->take("leaveProject")["complete"].asBool());
    EXPECT_EQ(membership(), "NONE");
    EXPECT_FALSE(service.project(project.id)->archived);

    Tests::run(L"Store.Colleague share Vault secret");
    const auto projects = service.projects(hub);
    const HString vault = std::ranges::find(projects, "Vault", &Store::Project::name)->id;
    EXPECT_EQ(page->call("getProjectOtherInfo", object({{"projectId", vault}}))["communityType"].asHString(),
              "SECRET");

    page->call("leaveProject", R"({"projectID": "unknown"})");
    EXPECT_TRUE(page->take("leaveProject")["failed"].asBool());

    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    ask(false, L"SaveButton");
    EXPECT_THAT(page->next("ArchiveProjectFailed")["error_reason"].asHString(), HasSubstr("offline"));
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);

    service.answers("slow", 60000, "upload");
    upload("Late.pdf");
    ask(false, L"SaveButton");
    EXPECT_THAT(page->next("ArchiveProjectFailed")["error_reason"].asHString(), HasSubstr("being uploaded"));
    service.answers("good");
    Tests::waitUntil([] { return CloudService::CloudFileStore::get()->getAllQueuedFiles().empty(); });
    ask(false, L"SaveButton");
    EXPECT_EQ(page->next("ArchiveProjectCompleted")["projectId"].asHString(), project.id);
    EXPECT_TRUE(service.project(project.id)->archived);
}

TEST_F(HomeTabMessages, AnInvitationIsKeptUntilTheColleagueAnswers) {
    EXPECT_EQ(TextCommandMgr::get()->executeCommand(L"Store.Colleague accept").code, 1);
    page->call("handleSentEmailToMembers",
               R"({"emails": [" Robin.Berg@varn.local", "nobody"], "role": "READER"})");
    const JSONRef response = page->next("EmailEventCallback")["responseData"];
    const JSONNode outcome(response["responseData"].asHString());
    EXPECT_EQ(response["responseCode"].asInt(), 400);
    EXPECT_EQ(outcome["invited"].stringify(), R"(["Robin.Berg@varn.local"])");
    EXPECT_EQ(outcome["failed"][0]["email"].asHString(), "nobody");

    EXPECT_EQ(service.members(hub).size(), 1u);
    Tests::run(L"Store.Colleague accept");
    ASSERT_EQ(service.members(hub).size(), 2u);
    EXPECT_EQ(service.members(hub)[1].role, Store::Role::reader);
    page->next("FolderPermissionsUpdated");

    service.answers("failing");
    page->call("handleSentEmailToMembers", R"({"emails": ["a@b.c"]})");
    EXPECT_EQ(page->next("EmailEventCallback")["responseData"]["responseCode"].asInt(), 503);
}

TEST_F(HomeTabMessages, AForeignFileBecomesADesignOrSaysWhyNot) {
    const auto convert = [&](const HString& name, const HString& id) {
        page->call("createVeltraDesign", object({{"lineageURN", id},
                                                 {"versionUrn", Store::versionId(id, 1)},
                                                 {"parentFolderURN", zeta.id},
                                                 {"projectId", project.id},
                                                 {"fileName", name}}));
    };
    const HString mesh = store("Wedge", "obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    const HString notes = store("Notes", "txt", "words");
    EXPECT_TRUE(row(zeta.id, "Wedge")["isFileConversionSupported"].asBool());
    EXPECT_FALSE(row(zeta.id, "Notes")["isFileConversionSupported"].asBool());

    convert("Wedge", mesh);
    convert("Wedge", mesh);
    convert("Notes", notes);
    EXPECT_EQ(page->next("ConversionStartEvent")["lineageUrn"].asHString(), mesh);
    const HString design = page->next("ConversionEvent")["newFileLineageUrn"].asHString();
    const JSONRef failure = page->next("ConversionCanceledEvent");
    EXPECT_EQ(failure["fileName"].asHString(), "Notes");
    EXPECT_NE(failure["error_reason"].asHString(), "");
    EXPECT_FALSE(page->gets("ConversionEvent")) << "the second click must not start another conversion";
    EXPECT_EQ(home.pendingConversions.size(), 0u);

    Tests::waitUntil([&] { return service.item(design).has_value(); });
    Status status;
    EXPECT_TRUE(DesignFile::read(ToIString(service.content(Store::versionId(design, 1)).string()), status));
}

TEST_F(HomeTabMessages, AFolderIsMadeAvailableOfflineWithAllBelowIt) {
    EXPECT_FALSE(row(inner.id, "deep")["fileCached"].asBool());
    forgetEarlierFiles();
    page->call("cacheItems", R"({"items": [)" + object({{"id", zeta.id}}) + "]}");
    EXPECT_EQ(page->next("file_update")["parentId"].asHString(), inner.id);
    EXPECT_TRUE(row(inner.id, "deep")["fileCached"].asBool());
    EXPECT_FALSE(row(project.rootFolderId, "alpha")["fileCached"].asBool());
    EXPECT_FALSE(row(inner.id, "deep")["onlyEarlierCached"].asBool());
    Tests::run(L"Store.Colleague save deep");
    Tests::waitUntil([&] {
        return CloudService::CloudFileStore::get()
                   ->fileById(row(inner.id, "deep")["id"].asHString())
                   ->versionNumber == 2;
    });
    EXPECT_FALSE(row(inner.id, "deep")["onlyEarlierCached"].asBool());
    service.answers("failing", 0, "download");
    Tests::run(L"Store.Colleague save deep");
    EXPECT_TRUE(row(inner.id, "deep")["onlyEarlierCached"].asBool());

    EXPECT_THAT(ticket("cacheItems", object({{"id", project.id}}))["error_reason"].asHString(),
                HasSubstr("alpha"));
    // One file that can't be fetched doesn't hinder the others.
    Tests::run(L"Store.Answers good");
    Tests::run(L"Store.Processing alpha");
    EXPECT_THAT(ticket("cacheItems", object({{"id", project.id}}))["error_reason"].asHString(),
                testing::AllOf(HasSubstr("alpha"), testing::Not(HasSubstr("deep"))));
    EXPECT_FALSE(row(inner.id, "deep")["onlyEarlierCached"].asBool());
    // Folders that are closed to the user are left out, without naming what they contain.
    Tests::run(L"Store.Colleague folderRole deep none");
    EXPECT_THAT(ticket("cacheItems", object({{"id", zeta.id}}))["error_reason"].asHString(), "");
    EXPECT_THAT(ticket("cacheItems", object({{"id", inner.id}}))["error_reason"].asHString(),
                testing::StartsWith("You have no access to this folder."));
}

TEST_F(HomeTabMessages, DeletingIsReportedForTheOpenFolderOnly) {
    struct Answers : CloudBrowser::AggregatorUIHelperInterface {
        bool confirmMoveToTrash(int, const Files& files, const Folders&) override {
            return files[0]->name() != "kept";
        }
    };
    Aggregator::get()->setUIHelperInterface(std::make_unique<Answers>());
    const auto remove = [&](const HString& name, const HString& folder) {
        const HString id = add(name, folder);
        ticket("delete_items", object({{"id", id}}));
        return page->call("getRecentFileData", id).exists("fileData");
    };
    show(zeta.id);
    EXPECT_FALSE(remove("elsewhere", inner.id));
    EXPECT_TRUE(remove("kept", zeta.id));
    EXPECT_FALSE(remove("gone", zeta.id));
    EXPECT_EQ(page->next("FileDeleteCanceledEvent")["files"].stringify(), R"(["kept"])");
    EXPECT_EQ(page->next("FileDeleteStartEvent")["files"].stringify(), R"(["gone"])");
    EXPECT_EQ(page->next("FileDeleteEvent").stringify(),
              R"({"parentId":")" + zeta.id + R"(","files":["gone"],"error":0})");
    EXPECT_FALSE(page->gets("FileDeleteEvent"));
}

TEST_F(HomeTabMessages, UploadsShowWhileTheyRunAndFailuresAreNoCompletions) {
    show(zeta.id);
    page->call("setLastUploadFolder", object({{"folderurn", inner.id}}));
    service.answers("slow", 60000, "upload");
    upload("Manual.pdf");
    const JSONNode files(page->next("FileUploadEvent")["files"].asHString());
    EXPECT_EQ(files[0]["filename"].asHString(), "Manual.pdf");
    EXPECT_EQ(row(zeta.id, "Manual")["id"].asHString(), files[0]["fileUri"].asHString());
    EXPECT_TRUE(row(zeta.id, "Manual").exists("waitsForUpload"));

    service.answers("good");
    EXPECT_EQ(page->next("FileUploadCompleteEvent")["parentId"].asHString(), zeta.id)
        << "the event must name the folder of its own upload";
    EXPECT_FALSE(row(zeta.id, "Manual").exists("waitsForUpload"));

    service.answers("503", 0, "upload");
    upload("Unwanted.zip");
    EXPECT_TRUE(
        JobManager::Manager::get()->cancelJob(JobManager::Manager::get()->jobs().back()->persistentId()));
    page->next("FileUploadCancelEvent");
    EXPECT_EQ(home.getQueuedFilesJson(zeta.id), "");

    service.answers("slow", 60000, "upload");
    upload("Late.pdf");
    service.trashFolder(zeta.id);
    service.answers("good");
    EXPECT_EQ(page->next("FileUploadCancelEvent")["parentId"].asHString(), zeta.id);
    EXPECT_FALSE(page->gets("FileUploadCompleteEvent"));
}

TEST_F(HomeTabMessages, FilesThatArriveTogetherAreReportedOnceForEachFolder) {
    forgetEarlierFiles();
    const std::set<HString> arrived{add("one", zeta.id), add("two", zeta.id), add("below", inner.id)};
    std::set<HString> reported, folders;
    for (int i = 0; i < 2; ++i) {
        const JSONRef news = page->next("file_update");
        folders.insert(news["parentId"].asHString());
        for (const JSONRef& id : news["ids"].children())
            reported.insert(id.asHString());
        page->next("VersionCreated");
    }
    EXPECT_EQ(reported, arrived);
    EXPECT_EQ(folders, (std::set{zeta.id, inner.id}));
    EXPECT_FALSE(page->gets("file_update"));
    EXPECT_FALSE(page->gets("VersionCreated"));
}

TEST_F(HomeTabMessages, AFinishedArchiveLeavesTheOthersListed) {
    const auto report = [&](const char* progress, const HString& item) {
        CloudFileStoreEvent event;
        event.JSONParams(
            ToIString(R"({"itemProgress": ")" + HString(progress) + R"(", "itemJson": )" + item + "}"));
        CloudFileStoreEventSource::get()->fireFileUploadProgress(event);
    };
    show(zeta.id);
    for (const char* name : {"A", "B", "A"})
        report("kCreated", object({{"fileExtension", "zip"},
                                   {"entityExtension", "step"},
                                   {"parentVd", zeta.id},
                                   {"name", name}}));
    report("kComplete",
           object({{"entityId", "a"}, {"parentFolderUrn", zeta.id}, {"fileName", "A.step.zip"}}));
    EXPECT_EQ(page->next("FileUploadCompleteEvent")["fileId"].asHString(), "a");
    upload("Photos.zip");
    EXPECT_EQ(page->next("FileUploadCompleteEvent")["parentId"].asHString(), zeta.id);
    const JSONNode listed(home.getQueuedFilesJson(zeta.id));
    ASSERT_EQ(listed.size(), 1u);
    EXPECT_EQ(listed[0]["filename"].asHString(), "B.step.zip");
}

TEST_F(HomeTabMessages, OthersChangesAndOptionsReachThePage) {
    const HString id = add("shared", zeta.id);
    recentNames();
    page->forget();
    Tests::run(L"Store.Colleague rename shared ours");
    EXPECT_EQ(page->next("CollaborationInfoChanged")["ids"][0].asHString(), id);

    ASSERT_TRUE(service.setMilestone(Store::versionId(id, 1), "Approved", "By all").isOk());
    EXPECT_EQ(page->next("MilestoneCreated")["parentId"].asHString(), zeta.id);
    EXPECT_EQ(page->call("getMileStones", R"({"ids": ["none", ")" + id + "\"]}")[id]["name"].asHString(),
              "Approved");
    EXPECT_EQ(row(zeta.id, "ours")["milestoneInfo"]["description"].asHString(), "By all");
    Tests::run(L"Store.Colleague save ours");
    EXPECT_EQ(row(zeta.id, "ours")["milestoneStatus"].asHString(), "standard_old");

    home.setActive(true);
    EXPECT_TRUE(page->next("ActivateHomeTab")["refreshRecentData"].asBool());
    EXPECT_FALSE(home.refreshRecentData);

    page->forget();
    ticket("create_project", R"({"name": "Bridge"})");
    EXPECT_EQ(page->take("create_project")["status"].asHString(), "error");

    Tests::run(L"Diagnostics.CdeLogLevel DEBUG");
    EXPECT_EQ(TextCommandMgr::get()->executeCommand(L"Diagnostics.CdeLogLevel warn").code, 1);
    EXPECT_EQ(page->next("cdeLogLevelUpdated")["cdeLogLevel"].asHString(), "DEBUG");
    Tests::run(L"Diagnostics.AppHomePerformanceLogs /on /off");
    EXPECT_EQ(page->next("LogApphomePerformance")["enablePerformanceLogs"].asHString(), "ON");
    GeneralOptionGroup::get()->userIntent(GeneralOptionGroup::eOther);
    EXPECT_EQ(page->next("IntentChanged")["localizedIntentName"].asHString(), "Design");
    page->next("UpdateNewDocumentMenu");

    const Tests::LoggedLines log;
    page->call("logPerfTime", R"({"workflowName": "a\nforged line", "timeStarted": "now"})");
    EXPECT_THAT(log.lines(), HasSubstr("Home Tab :: a forged line :: now"));
}

TEST_F(HomeTabMessages, TheStartScreenIsForcedOnlyOnThoseWhoHaveNotDeclined) {
    const struct {
        bool isNew, declined, rollout;
        const char* migrated;
        bool forced;
    } cases[] = {{true, true, false, "", true},       {false, false, true, "", true},
                 {false, false, false, "", false},    {false, true, true, "", false},
                 {true, false, false, "true", false}, {true, false, false, "TRUE", true}};
    auto* const options = GeneralOptionGroup::get();
    for (const auto& each : cases) {
        options->setHomeTabAsStartupExperience(false);
        options->dontWantAppHomeAsStartUpScreen(each.declined);
        FlagsManager::get()->set("data-defaulthome-existinguser-rollout", each.rollout);
        FlagsManager::get()->set("user.phr.migrated", each.migrated);
        HomeTabForcingManager rules(home);
        rules.launch(each.isNew);
        rules.handleFeatureFlagsDownloaded();
        EXPECT_EQ(options->homeTabAsStartup(), each.forced) << &each - cases;
    }
}
