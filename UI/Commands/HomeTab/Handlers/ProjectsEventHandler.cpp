/*
 * Tells the page what the user may do in a project, and carries out leaving and archiving.
 * Requests for information find a project or a file, go from there to a folder and build the
 * answer from that folder and its project. If nothing is found, the answer is an empty object.
 * Leaving and archiving report their results later, through callbacks wrapped by `page_.guarded`.
 */
#include "Platform/Data/Cloud/Rows.h"
#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/Projects/ProjectWorkflows.h"

namespace Ku::Commands {

using namespace Ks::CloudBrowser;
using HomeTabUtility::objectWith;

namespace {

/// Empty if there is no folder.
Ks::JSONNode projectInformation(const std::shared_ptr<Folder>& folder) {
    const Ks::JSONNode json;
    // A missing folder and a folder without a project are treated alike, so callers can pass on a
    // failed lookup without a test.
    const auto project = folder ? folder->group() : nullptr;
    if (!project)
        return json;
    const auto hub = project->tenant();
    json["id"] = project->id();
    json["loquoServer"] = hub ? hub->hubUrl() : Ks::HString();
    addAccessFields(json, *folder);
    json["projectAdmin"] = folder->permission(Actions::PROJECT_ADMIN_ACTION);
    return json;
}

Ks::JSONNode informationOfProject(const Ks::HString& id) {
    // The lookup fills this pointer. If it stays null, the answer is an empty object.
    std::shared_ptr<Group> project;
    Browser::get()->getGroupByWipId(id, project);
    return projectInformation(project ? project->rootFolder() : nullptr);
}

Ks::JSONNode handleGetProjectOtherInfo(const Ks::JSONNode& arguments) {
    // "projectId" takes precedence, and "fileId" is not tried if that project is not found. For a
    // project the rights are those of its root folder, for a file those of the folder that
    // contains it.
    if (arguments.exists("projectId"))
        return informationOfProject(arguments["projectId"].asHString());
    const auto file = Browser::get()->getFileById(arguments["fileId"].asHString());
    return projectInformation(file ? file->parent() : nullptr);
}

Ks::JSONNode handleCanCreateControlledProjectInfo() {
    const auto hub = Browser::get()->currentTenant();
    // The order matters: `update` must succeed before the hub is asked. Without a hub, or after a
    // failed update, the answer is false.
    return objectWith("canCreateControlledProject", hub && hub->update().isOk() && hub->canCreateProjects());
}

// Adds the reason to the caller's own object, and only for an error. So the page can take a
// missing "error_reason" as success.
Ks::HString withReason(const Ks::JSONNode& project, const Ks::Status& status) {
    if (status.isError())
        project["error_reason"] = status.toString();
    return project.stringify();
}

}  // namespace

// Leaves `json` unchanged if the folder has no project. Membership and role come from the project,
// but the rights from the folder, so two folders of one project may differ in "write".
void addAccessFields(const Ks::JSONRef& json, const Folder& folder) {
    const auto project = folder.group();
    if (!project)
        return;
    const auto user = Browser::get()->getCurrentUserAsync();
    const Membership membership(*project->record());
    json["membershipType"] = membership.permissionType;
    json["communityType"] = membership.projectType;
    json["role"] = project->role();
    json["membershipStatus"] = membership.status;
    json["type"] = project->type();
    // The user may be null, and then he does not count as the owner.
    json["isOwner"] = user && user->id() == project->ownerId();
    json["isLegacy"] = project->isLegacy();
    json["write"] = folder.permission(Actions::WRITE_ACTION);
    json["read"] = folder.permission(Actions::READ_ACTION);
    json["view"] = folder.permission(Actions::VIEW_ACTION);
    json["share"] = folder.permission(Actions::SHARE_ACTION);
}

ProjectsEventHandler::ProjectsEventHandler(HomeTabPage& page) : IHomeTabEventHandlersBase(page) {
    page.on("getProjectOtherInfo", handleGetProjectOtherInfo);
    page.on("getProjectDataFromWipId",
            [](const Ks::JSONNode& id) { return informationOfProject(PageMessages::textOf(id)); });
    acknowledge("leaveProject",
                [this](const Ks::JSONNode& arguments) { leaveProject(arguments["projectID"].asHString()); });
    page.on("canCreateControlledProjectInfo", handleCanCreateControlledProjectInfo);
    // Open documents block leaving: a count of 0 gives true, a count of 2 gives false.
    page.on("canLeaveProject", [](const Ks::JSONNode& arguments) {
        return objectWith("canLeaveProject",
                          ProjectWorkflows::countOpenDocuments(arguments["projectId"].asHString()) == 0);
    });
    acknowledge("saveProjectsLocation", [](const Ks::JSONNode& location) {
        // The whole message is stored as text under its hub's id, so each hub keeps a location of
        // its own.
        HomeTabUtility::saveProjectsLocationForHub(location["hubId"].asHString(), location.stringify());
    });
    acknowledge("archiveItem", [this](const Ks::JSONNode& arguments) { handleArchiveItem(arguments); });
}

// Used for the message "leaveProject" and for `handleArchiveItem`. The callback copies the id
// because it may run after this method has returned. The page gets the id in either case, with the
// reason added if leaving fails.
void ProjectsEventHandler::leaveProject(const Ks::HString& projectId) {
    HomeTabUtility::logTiming("Leave Project Workflow - Start", HomeTabUtility::contentPanel);
    ProjectWorkflows::leave(projectId, page_.guarded([this, projectId](const Ks::Status& status) {
        HomeTabUtility::logTiming("Leave Project Workflow - End", HomeTabUtility::contentPanel);
        page_.sendJSEvent("leaveProject", withReason(objectWith("projectId", projectId), status),
                          status.isOk(), false, status.isError());
    }));
}

void ProjectsEventHandler::handleArchiveItem(const Ks::JSONNode& arguments) {
    // The user may be signed out while `confirm` asks him. Then `proceed` does nothing.
    const auto proceed = page_.guarded([&] {
        const Ks::HString projectId = arguments["projectId"].asHString();
        // The same message can ask to leave the project instead. Then the page gets "leaveProject"
        // and none of the archive events.
        if (arguments["leave"].asBool())
            return leaveProject(projectId);
        const Ks::JSONNode project = objectWith("projectId", projectId);
        project["parentId"] = arguments["parentId"].asHString();
        // Sent before the work begins, so the page learns of the start before it hears of
        // completion or failure.
        page_.send("ArchiveProjectStart", project);
        // `proceed` may capture by reference, since it is called before the method returns. This
        // callback may run later and therefore needs its own copy of `project`.
        ProjectWorkflows::archive(projectId, page_.guarded([this, project](const Ks::Status& status) {
            page_.sendEventToCDEApp(status.isOk() ? "ArchiveProjectCompleted" : "ArchiveProjectFailed",
                                    withReason(project, status));
        }));
    });
    // `proceed` must exist before the question is asked, so that its guard covers the time in
    // which the user decides. If he declines, nothing is sent or changed.
    if (ProjectWorkflows::confirm(arguments))
        proceed();
}

}  // namespace Ku::Commands
