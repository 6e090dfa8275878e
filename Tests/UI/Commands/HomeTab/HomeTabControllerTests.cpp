#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/UI/Commands/HomeTab/PageEvents.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"
#include "UI/Commands/Window/Shells/WebShell.h"

#include <QtGui/QKeyEvent>

using namespace Ks;
using namespace Ku::Commands;
using CloudBrowser::Browser;
using Tests::object;

namespace {

/// The home tab in the application's window.
class HomeTabController : public Tests::OpenWindow, protected Tests::SignedIn {
protected:
    HomeTabController() { Ku::ScriptedAnswers::get()->automated(true); }

    Store::Hub newHub(const HString& edition = "business") {
        Store::Hub hub;
        EXPECT_TRUE(service.createHub("Other", edition, hub).isOk());
        Browser::get()->getLatestTenants();
        return hub;
    }
    Document* saveNewDesign(const IString& name) {
        Browser::get()->setLastUsedProjectId(ownProject().id);
        Document* const design = newDesign(name);
        Tests::run(L"Test.Dialog editName " + name);
        Tests::run(L"Test.Dialog SaveButton click");
        Tests::run(L"Commands.Start CyclonSaveCommand");
        EXPECT_TRUE(design->isCloud());
        return design;
    }

    SingleBrowserHomeTabController* const controller =
        SingleBrowserHomeTabController::get(HomeTabMode::HomeTab);
    HomeTab& home = *controller->homeTab();
};

}  // namespace

TEST_F(HomeTabController, ThereIsNoneForHubsThatItCannotShow) {
    const auto whyNot = [] {
        return ToHString(TextCommandMgr::get()->executeCommand(L"CDE.udahometab").message);
    };
    Store::Hub hub = newHub("personal");
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabEnabled())
        << "the result of the first check must be kept until it is reset";
    const struct {
        const char *edition, *product, *text, *status = "Active";
    } cases[] = {{"personal", "veltra", "is not available for personal hub - Other (other)"},
                 {"personal", "veltra", "launched successfully.", "READ_ONLY"},
                 {"Business", "veltra", "is not available for non-veltra hub - Other (other)"},
                 {"business", "bim", "is not available for BIM Hub - Other (other)"},
                 {"business", "nimbo", "is not available for Nimbo hub - Other (other)"},
                 {"business", "veltra", "launched successfully."}};
    for (const auto& each : cases) {
        hub.edition = each.edition;
        hub.product = each.product;
        hub.status = each.status;
        service.saveHub(hub);
        Browser::get()->getLatestTenants();
        EXPECT_EQ(whyNot(), HString("CDE.udahometab ") + each.text);
    }
    Tests::run(L"Test.OverrideLaunchParameters HomeAvailable off");
    EXPECT_EQ(whyNot(), "CDE.udahometab is disabled.");
    EXPECT_FALSE(GeneralOptionGroup::get()->homeTabAsStartupExperience());
}

TEST_F(HomeTabController, FollowsTheUserTheConnectionAndTheFlags) {
    Tests::PageEvents page(home);
    const HString firstVisit = home.getAppHomeId();
    newDesign(L"Away");
    EXPECT_FALSE(home.isActive());
    Tests::run(L"Commands.Start LoadInHomeTabCommand");
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabShown());
    EXPECT_NE(home.getAppHomeId(), firstVisit);
    page.next("ActivateHomeTab");

    page.forget();
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    Tests::waitUntil([&] { return !home.workingOnline(); });
    Tests::run(L"Service.Flag data-show-non-cad-components false");
    page.next("FeatureConfigUpdated");
    EXPECT_EQ(page.call("getCDEConfig")["featureConfig"]["data-show-non-cad-components"].asHString(),
              "false");

    Tests::run(L"Test.IdleAfter 1");
    EXPECT_EQ(page.next("UserActive").stringify(), "false");
    Tests::run(L"Test.IdleAfter 60000");
    QKeyEvent key(QEvent::KeyPress, Qt::Key_Shift, {});
    QCoreApplication::sendEvent(&page, &key);
    EXPECT_EQ(page.next("UserActive").stringify(), "true");

    GeneralOptionGroup::get()->setHomeTabAsStartupExperience(false);
    EXPECT_TRUE(GeneralOptionGroup::get()->dontWantAppHomeAsStartUpScreen());
}

TEST_F(HomeTabController, ADesignFirstSavedOfflineIsListedAndStaysListed) {
    Tests::PageEvents page(home);
    const auto first = [&] {
        page.call("getRecentSearchFiles");
        return page.next("RecentSearchDataLoaded")["files"][0];
    };
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    saveNewDesign(L"Hinge");
    EXPECT_EQ(first()["name"].asHString(), "Hinge");
    EXPECT_TRUE(first().exists("waitsForUpload"));
    const auto folder = Browser::get()->getCachedFolderById(first()["parentId"].asHString());
    EXPECT_EQ(folder->waitingFiles().count(), 1u)
        << "dialogs must also list the file that is waiting for its upload";
    EXPECT_FALSE(
        page.call("canLeaveProject", object({{"projectId", ownProject().id}}))["canLeaveProject"].asBool(
            true));

    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    Tests::waitUntil([] { return CloudService::CloudFileStore::get()->numQueuedFiles() == 0; });
    const JSONRef arrived = first();
    EXPECT_EQ(arrived["version"].asInt(), 1);
    EXPECT_FALSE(arrived.exists("waitsForUpload"));
    EXPECT_FALSE(service.thumbnail(arrived["versionUrn"].asHString()).empty())
        << "the project must have the design's picture";

    documents->document(0)->close();
    page.call("openSearchedFiles", object({{"fileUri", arrived["id"].asHString()}}));
    page.call("openItemQuery", object({{"fileUri", arrived["id"].asHString()}}));
    EXPECT_EQ(page.next("FileOpenEvent")["parentId"].asHString(), ownProject().rootFolderId);
    change(shown());
    EXPECT_EQ(page.call("getCreateVersionStatusCode",
                        object({{"lineageUrn", arrived["id"].asHString()}}))["createVersionStatusCode"]
                  .asHString(),
              "CV_NEEDSAVE");
    EXPECT_FALSE(
        page.call("canLeaveProject", object({{"projectId", ownProject().id}}))["canLeaveProject"].asBool(
            true));
}

TEST_F(HomeTabController, ItsOpenFolderIsProposedForNewDesignsUntilTheDataPanelShowsOne) {
    const Store::Project own = ownProject();
    Store::Project pumps;
    ASSERT_TRUE(service.createProject(own.hubId, "Pumps", pumps).isOk());
    Browser::get()->setLastUsedProjectId(own.id);
    const auto proposed = [] {
        Ku::SaveQuestion question;
        question.name = L"Hook";
        Ku::DialogScript::get()->add(L"SaveButton", L"click");
        EXPECT_EQ(Ku::SaveFileDialog::saveDialog(question), Ku::SaveFileDialog::confirmed);
        return question.cloud.folder ? question.cloud.folder->id() : HString();
    };
    EXPECT_EQ(proposed(), own.rootFolderId);
    Tests::PageEvents page(home);
    page.call("getQueuedFiles", object({{"folderurn", pumps.rootFolderId}, {"id", pumps.rootFolderId}}));
    EXPECT_EQ(proposed(), pumps.rootFolderId);
    Browser::get()->setCurrentFolderPath({own.rootFolderId});
    EXPECT_EQ(proposed(), own.rootFolderId);
    Browser::get()->setCurrentFolderPath({});
    ASSERT_TRUE(service.archiveProject(pumps.id).isOk());
    EXPECT_EQ(proposed(), own.rootFolderId) << "nobody can save in an archived project";
}

TEST_F(HomeTabController, NoVersionIsNamedBeforeTheLastSaveHasArrived) {
    Tests::PageEvents page(home);
    Document* const design = saveNewDesign(L"Hinge");
    Tests::waitUntil([] { return CloudService::CloudFileStore::get()->numQueuedFiles() == 0; });
    const HString id = ToHString(design->lineageId());
    const auto code = [&] {
        return page
            .call("getCreateVersionStatusCode", object({{"lineageUrn", id}}))["createVersionStatusCode"]
            .asHString();
    };
    EXPECT_EQ(code(), "");
    Tests::run(L"Commands.Start EnableReadOnlyCmd");
    EXPECT_THAT(
        page.call("getCreateVersionStatusCode", object({{"lineageUrn", id}}))["whyNoVersion"].asHString(),
        testing::HasSubstr("You have made it read-only for yourself. Make Savable"));
    Tests::run(L"Commands.Start DisableReadOnlyCmd");
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    change(design);
    Tests::run(L"Dashboard.SaveCmd Saved");
    design->close();
    EXPECT_EQ(code(), "CV_UPLOADING");
}

TEST_F(HomeTabController, SwitchesTheHubOrSaysThatItDidNot) {
    Tests::PageEvents page(home);
    const HString former = Browser::get()->currentHubId(), other = newHub().id;
    Document* const design = saveNewDesign(L"Hinge");
    // Waits for the upload, since a switch would ask another question during it.
    Tests::waitUntil([] { return !CloudService::CloudFileStore::get()->isUploading(); });
    change(design);
    Tests::run(L"Test.Answer Cancel");
    page.call("switchTeam", object({{"hubId", other}}));
    EXPECT_EQ(Browser::get()->currentHubId(), former);
    EXPECT_EQ(page.next("ScopeChangeInProgress").stringify(), "true");
    while (page.next("ScopeChangeInProgress").asBool()) {
        // Waits until the page is told that the switch has ended.
    }
    page.call("switchTeam", object({{"hubId", "lost"}, {"name", "Lost Team"}}));
    while (page.next("ScopeChangeInProgress").asBool()) {
    }
    EXPECT_EQ(documents->documents(), 1) << "the other team isn't available, so no design may be closed";

    design->close();
    page.call("switchTeam", object({{"hubId", other}}));
    Tests::waitUntil([&] { return page.next("ScopeChanged")["scopeObject"]["id"].asHString() == other; });
    EXPECT_EQ(home.pageState["selectedScopeId"].asHString(), other);
}

TEST_F(HomeTabController, SigningOutOrClosingInsideThePagesOwnMessageIsSafe) {
    const std::function<void()> ways[] = {[] { Tests::run(L"CDE.udahometab reload"); },
                                          [] { BaseAuth::globalInstance()->logOut(); }};
    for (const auto& way : ways) {
        bool done = false;
        home.on("leave", [&] {
            way();
            return done = true;
        });
        home.pageState["lastUploadFolderUrn"] = "mine";
        home.jsObject()->findChild<Ku::PagePort*>()->call(1, "leave", "{}");
        Tests::waitUntil([&] { return done; });
        EXPECT_FALSE(home.pageState.exists("lastUploadFolderUrn"));
    }
    EXPECT_FALSE(controller->isLaunched());
    EXPECT_EQ(WebShell::activeWebShell(), nullptr);
    EXPECT_FALSE(HomeTabSelectionUtility::isHomeTabEnabled());

    BaseAuth::globalInstance()->login(false);
    HomeTabSelectionUtility::showHomeTab(false);
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabShown());
    Tests::waitUntil([&] { return home.webBrowser()->loaded(); });
}

TEST_F(HomeTabController, ByItsFlagItAlsoFillsTheDataPanel) {
    JSONNode value;
    value["configuration"] = "development";
    Settings::get()->override("options", "configuration", value["configuration"]);
    EXPECT_EQ(SingleBrowserHomeTabController::get(HomeTabMode::DataPanel), controller);
    FlagsManager::get()->set("data-hometab-inside-datapanel", true);
    Tests::run(L"Dashboard.EnableHomeTab /off");
    EXPECT_FALSE(HomeTabUtility::isHomeTabDataPanelEnabled())
        << "the user's choice must take precedence over the flag";
    Tests::run(L"Dashboard.EnableHomeTab /on");
    newDesign(L"Beside");
    Tests::run(L"Commands.Start DashboardModeOpenCommand");

    auto* const inPanel = SingleBrowserHomeTabController::get();
    ASSERT_NE(inPanel, controller);
    Tests::waitUntil([&] { return inPanel->isLaunched() && inPanel->homeTab()->webBrowser()->loaded(); });
    // Each page's messages are answered by its own controller.
    bool answered = false;
    inPanel->homeTab()->on("who", [&] { answered = true; });
    home.on("who", [] { ADD_FAILURE(); });
    inPanel->homeTab()->jsObject()->findChild<Ku::PagePort*>()->call(1, "who", "{}");
    Tests::waitUntil([&] { return answered; });
    HomeTabSelectionUtility::showHomeTab(false);
    EXPECT_TRUE(inPanel->isLaunched());

    const auto keepsItsOwnPage = [] {
        return MainDashboardController::get()->canCreateWebControl(nullptr,
                                                                   UniqueString::find("MainDashboard"));
    };
    EXPECT_FALSE(keepsItsOwnPage());
    qputenv("KORVANE_OFFSCREEN_MODE", "OSMESA");
    EXPECT_TRUE(keepsItsOwnPage()) << "without a home tab, the data panel must show its own page";
}
