#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/IAssetShell.h"

using namespace Ks;
using testing::HasSubstr;
using Condition = DesignState::Condition;

namespace {

/// An assembly and its component, which lies in a folder of another project.
class AssemblyWithComponent : public Tests::DesignsInProject {
protected:
    AssemblyWithComponent() {
        const HString name = Tests::newFolder().filename().string();
        EXPECT_TRUE(service.createProject(service.hubs().at(0).id, "Parts " + name, project).isOk());
        EXPECT_TRUE(service.createFolder(project.rootFolderId, "Small", folder).isOk());
        pinName = "Pin " + name;
        pin = design(pinName);
        lineage = ToHString(pin->lineageId());
        EXPECT_TRUE(service.moveItem(lineage, folder.id).isOk());
        rack = design("Rack " + name, {pin});
        settle();
    }

    /// "role reader" and the like, about the component.
    void colleague(const HString& what) const {
        const auto blank = std::min(what.find(' '), what.size());
        run("Store.Colleague " + what.substr(0, blank) + " \"" + pinName + '"' + what.substr(blank));
    }
    static void online(bool is) {
        OfflineFileCache::get()->offlineStatus(is ? OfflineFileCache::online : OfflineFileCache::offline);
        settle();
    }
    static void settle() {
        waitFor([] { return false; }, 50);
    }

    static Comp::ComponentInstance* componentOf(const Document* assembly) {
        return root(assembly)->instances().at(0);
    }
    struct Place {
        std::string name, says;
    };
    /// What each place says about the component.
    std::vector<Place> places() const {
        const auto plain = [](const IString& text) { return ToHString(text); };
        std::vector<Place> found;
        Ku::BrowserModel tree(nullptr);
        tree.asset(rack->activeAsset());
        const QModelIndex row = tree.index(ObjectPath(componentOf(rack)));
        found.push_back({"tree", tree.data(row, Qt::ToolTipRole).toString().toStdString()});
        if (documents->isValid(pin) && Ku::SessionMgr::documentSession(pin))
            found.push_back({"tab", plain(Ku::IAssetShell::documentToolTipText(pin, false))});
        return found;
    }
    void expectEverywhere(const HString& reason, const char* when) const {
        for (const auto& [place, says] : places()) {
            if (reason.empty())
                EXPECT_THAT(says, testing::Not(HasSubstr(". "))) << place << ' ' << when;
            else
                EXPECT_THAT(says, HasSubstr(reason)) << place << ' ' << when;
        }
    }
    void selectComponent() const {
        activate(rack);
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {LogicalSelection::make(ObjectPath(componentOf(rack)))});
    }

    Store::Project project;
    Store::Folder folder;
    Document *pin = nullptr, *rack = nullptr;
    HString lineage, pinName;
};

std::optional<NotificationInfo> notice(std::wstring_view idStart) {
    for (const NotificationInfo& each : NotificationStore::get()->getNotifications()) {
        if (each.id.starts_with(idStart))
            return each;
    }
    return {};
}

struct Case {
    const char* name;
    /// What happens to the component: by the colleague, or as a text command.
    std::vector<HString> steps;
    const char* reason;
    /// What the component's menu offers.
    const wchar_t* remedy;
};

class DesignStateOf : public AssemblyWithComponent, public testing::WithParamInterface<Case> {};

}  // namespace

TEST_P(DesignStateOf, IsTheSameInAllPlaces) {
    const auto& [name, steps, reason, remedy] = GetParam();
    expectEverywhere("", "before");
    for (const HString& step : steps)
        step.find('.') == step.npos ? colleague(step) : void(run(step + " \"" + project.name + "\""));
    settle();
    expectEverywhere(reason, "online");
    selectComponent();
    if (remedy)
        EXPECT_TRUE(isOffered(remedy));

    online(false);
    expectEverywhere(reason, "offline");
    online(true);
    expectEverywhere(reason, "online again");
}

INSTANTIATE_TEST_SUITE_P(
    All, DesignStateOf,
    testing::Values(
        Case{"Reserved", {"reserve"}, "Robin Berg is editing it", nullptr},
        Case{"Locked", {"lock"}, "It is locked", nullptr},
        Case{"Newer", {"save"}, "There is a newer version", L"GetLatestComponentCommand"},
        Case{"OnlyReadable", {"folderRole reader"}, "You can only read it", L"RequestComponentAccessCommand"},
        Case{"ClosedFolder",
             {"folderRole none"},
             "You have no access to its folder",
             L"RequestComponentAccessCommand"},
        Case{"ClosedProject",
             {"role none"},
             "You are not a member of its project",
             L"RequestComponentAccessCommand"},
        Case{"InTrash", {"trash"}, "It is in the trash", L"RestoreComponentCommand"},
        Case{"FolderInTrash", {"trashFolder"}, "Its folder is in the trash", L"RestoreComponentCommand"},
        Case{"Archived",
             {"Store.DeleteProject /archive"},
             "Its project is archived",
             L"RestoreComponentCommand"},
        Case{"ProjectDeleted", {"Store.DeleteProject"}, "Its project was deleted", nullptr}),
    [](const auto& info) { return info.param.name; });

TEST_F(AssemblyWithComponent, OpensWithoutWhatIsInATrashedFolderAndOffersToRestoreIt) {
    const HString id = ToHString(rack->lineageId());
    closeAll();
    colleague("trashFolder");
    ASSERT_TRUE(CloudService::CloudFileStore::get()->clearCache().isOk());
    rack = open(id);
    ASSERT_TRUE(rack);
    EXPECT_FALSE(componentOf(rack)->targetComponent());
    EXPECT_THAT(ToHString(notice(L"missingReferences").value().message), HasSubstr(pinName));
    NotificationStore::get()->activate(notice(L"missingReferences")->id);
    Tests::waitUntil([&] { return componentOf(rack)->targetComponent() != nullptr; });
    EXPECT_TRUE(componentOf(rack)->targetComponent());
    EXPECT_FALSE(notice(L"missingReferences"));
}

TEST_F(AssemblyWithComponent, TellsOfEachNewVersionOfItsComponent) {
    const auto appears = [] {
        Tests::waitUntil([] { return notice(L"outOfDate").has_value(); });
        return notice(L"outOfDate").has_value();
    };
    EXPECT_FALSE(notice(L"outOfDate"));
    pin->close();
    colleague("save");
    ASSERT_TRUE(appears());
    NotificationStore::get()->deleteNotification(notice(L"outOfDate")->id);
    settle();
    EXPECT_FALSE(notice(L"outOfDate")) << "it was closed";
    colleague("save");
    ASSERT_TRUE(appears());
    activate(rack);
    run("Commands.Start XRefsBUComputeCmd");
    Tests::waitUntil([] { return !notice(L"outOfDate"); });
    EXPECT_FALSE(notice(L"outOfDate"));
    EXPECT_EQ(componentOf(rack)->targetComponent()->asset()->document()->url(),
              ToIString(Store::versionId(lineage, 3)));
}

TEST_F(AssemblyWithComponent, IsToldFromOthersOfItsNameByProjectOrFolder) {
    Document* const twin = design(pinName);
    Document* const fresh = newDesign(ToIString(pinName));
    const IString name = ToIString(pinName), dash = L" \u2013 ";
    EXPECT_THAT(distinctNames({pin, twin, rack}),
                testing::ElementsAre(name + dash + ToIString(project.name),
                                     name + dash + ToIString(ownProject().name), rack->displayName()));
    EXPECT_THAT(distinctNames({fresh, fresh}), testing::ElementsAre(name, name + L" (2)"));
}

TEST_F(AssemblyWithComponent, IsListedAsAConfiguredDesignBeforeItsUpload) {
    activate(newDesign(L"Set"));
    addBody(shown(), L"Block", 1);
    run("Configurations.Add Full");
    run("Configurations.Add Empty");
    run("Configurations.Show Empty Block off");
    CloudService::CloudFileStore::get()->stopUploadThreads();
    run("Dashboard.SaveCmd Saved \"Set " + pinName + '"');
    const auto waiting =
        CloudBrowser::arrivingItems(CloudService::CloudFileStore::get()->getAllQueuedFiles());
    CloudService::CloudFileStore::get()->startUploadThreads();
    ASSERT_EQ(waiting.size(), 1u);
    EXPECT_EQ(waiting[0].subType, "ConfiguredDesign");
    waitForUploads();
}
