#pragma once

#include "UI/Commands/CDE/CDERecentController.h"
#include "UI/Commands/HomeTab/HomeTabPage.h"

namespace Ku::Commands {

/// Base class for the handlers of the home tab's messages. Each handler registers a group of messages for one
/// page. A page creates the handlers that it needs, and may replace single messages afterwards.
class IHomeTabEventHandlersBase {
public:
    IHomeTabEventHandlersBase(const IHomeTabEventHandlersBase&) = delete;
    IHomeTabEventHandlersBase& operator=(const IHomeTabEventHandlersBase&) = delete;

protected:
    using ContentType = HomeTabPage::ContentType;
    explicit IHomeTabEventHandlersBase(HomeTabPage& page) : page_(page) {}
    ~IHomeTabEventHandlersBase() = default;

    /// Registers a message that has no result. It is answered with an empty object.
    template <class Action>
    void acknowledge(const Ks::HString& message, Action action) {
        page_.on(message, [action](const Ks::JSONNode& arguments) {
            if constexpr (std::is_invocable_v<Action>)
                action();
            else
                action(arguments);
            return Ks::JSONNode();
        });
    }

    HomeTabPage& page_;
};

/// Answers messages of the side panel: about hubs, the switch to another hub, and the panel's main entries,
/// which are called pivots.
class LeftPanelEventHandler : IHomeTabEventHandlersBase {
public:
    /// `content` is the page that shows what the user selects in `page`. With a single browser, both are the
    /// same page.
    LeftPanelEventHandler(HomeTabPage& page, HomeTabPage& content);

    /// Whether the user has joined this hub since `hubIds_` was stored.
    bool isNewToPage(const Ks::HString& hubId) const;

private:
    void handleTeamSwitch(const Ks::JSONNode& scope);
    void confirmCurrentHub(const Ks::JSONNode& scope);
    void switchTeamHub(const Ks::JSONNode& scope);
    void loseHub();
    void recordScope(const Ks::JSONNode& scope);
    void handleHubChange();
    void handleScopeNavigationStateChange(const Ks::JSONNode& arguments);
    void notifyCurrentContentType(ContentType type, int errorCode);

    HomeTabPage& content_;
    /// The ids of the hubs when the page last got their list, or when the user last began to create or join a
    /// team.
    std::vector<Ks::HString> hubIds_;
};

/// Answers messages about the state and the settings of the home tab.
class AppStateEventHandler : IHomeTabEventHandlersBase {
public:
    explicit AppStateEventHandler(HomeTabPage& page);

private:
    Ks::JSONNode handleGetInitializationInfo();
};

/// Answers messages that fit none of the other handlers: about invitations, conversions, the clipboard and
/// more.
class DefaultEventHandler : IHomeTabEventHandlersBase {
public:
    explicit DefaultEventHandler(HomeTabPage& page);

private:
    void processInviteHubUsers(const Ks::JSONNode& invitation);
    void handleCreateVeltraDesign(const Ks::JSONNode& arguments);
};

class RecentsEventHandler : IHomeTabEventHandlersBase, public CDERecentController {
public:
    explicit RecentsEventHandler(HomeTabPage& page);

private:
    bool workingOnline() const override { return page_.workingOnline(); }
    void handleGetRecentFiles(const Ks::HString& event) override;
    Ks::HString handleRemoveItemFromRecent(const Ks::JSONNode& arguments);
    Ks::JSONNode handleGetRecentFileData(const Ks::JSONNode& lineage);
};

class ProjectsEventHandler : IHomeTabEventHandlersBase {
public:
    explicit ProjectsEventHandler(HomeTabPage& page);

private:
    void leaveProject(const Ks::HString& projectId);
    void handleArchiveItem(const Ks::JSONNode& arguments);
};

class FileFolderEventHandler : IHomeTabEventHandlersBase {
public:
    explicit FileFolderEventHandler(HomeTabPage& page);

private:
    Ks::HString handleGetQueuedFiles(const Ks::JSONNode& arguments);
};

class SamplesEventHandler : IHomeTabEventHandlersBase {
public:
    explicit SamplesEventHandler(HomeTabPage& page);
};

/// The handlers that each page with files needs.
struct ContentHandlers {
    explicit ContentHandlers(HomeTabPage& page)
        : recents(page),
          appState(page),
          general(page),
          projects(page),
          filesAndFolders(page),
          samples(page) {}

    RecentsEventHandler recents;
    AppStateEventHandler appState;
    DefaultEventHandler general;
    ProjectsEventHandler projects;
    FileFolderEventHandler filesAndFolders;
    SamplesEventHandler samples;
};

/// Tells analytics that the user has opened, sent or cancelled an invitation to the team: "clickEvent" is
/// "Open", "Invite" or "Cancel". "accessPoint" names the place where he has opened it.
void trackMultiSeatEvent(const Ks::JSONNode& arguments);
/// Subscribes to push notifications about changes in the project.
void subscribeToProjectNotifications(const Ks::CloudBrowser::Group& project);
/// Adds members that tell what the user may do: his "role" in the folder's project, whether he may "write" to
/// the folder, and more.
void addAccessFields(const Ks::JSONRef& json, const Ks::CloudBrowser::Folder& folder);

}  // namespace Ku::Commands
