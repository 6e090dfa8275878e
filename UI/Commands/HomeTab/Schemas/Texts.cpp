/*
 * Holds the texts of the home tab, the content panel, the milestones and the invitation dialog,
 * and writes them as JSON in the current wording. Most are rows that pair a place in the JSON
 * object with a `Wording`; `writeTexts` goes through the rows, `placeOf` finds or creates the
 * place, and the looked-up text is assigned there. The content panel's object is the home tab's
 * object with a few more rows. The invitation texts need no places, as their keys are also their
 * names. The migration messages stand apart: they are fixed English texts chosen by a code.
 */
#include "Platform/Base/Utility.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"
#include "UI/Commands/HomeTab/Schemas/Wording.h"

#include <span>

namespace Ku::Commands::HomeTabSchemas {

namespace {

// One row of the tables below. The path is only a view, which works because the rows are
// initialized with string literals that live as long as the program.
struct Text {
    /// The text's place in the JSON object for the page: the names of the enclosing objects and its own,
    /// joined by dots.
    std::string_view path;
    // The key in here is independent of the path. The path is what the page reads, the key is what
    // the translations are filed under, and either can change without the other. For example, the
    // path "stateHandler.hubMigration.handlerTitle" uses the short key "Refresh". A third text,
    // where there is one, is the rebranded English wording: "A version of %1%..." becomes "A
    // change of %1%...".
    Wording wording;
};

// The rows share one object, which sets some rules. A path must be unique, because a later row
// with the same path replaces the earlier text. A path also can't be both a text and an enclosing
// object: a row named "errorLayout" would collide with "errorLayout.mainMsg". Upper and lower case
// count, and the names aren't uniform: "bannerStrings.InUseDeleteSingleFileNotAllowed" stands next
// to "bannerStrings.deleteSingleRefWarning". Placeholders such as %1% aren't filled in here but
// reach the page as they are, so a changed text has to keep them.
const Text listTexts[] = {
    {"loading", {"Loading", "Loading..."}},
    {"offlineMenuTooltip", {"Offline_Menu_Tooltip", "Not available offline"}},
    {"permissionTooltip",
     {"Permission_Tooltip",
      "You do not have the permissions needed for this action. Contact your hub administrator."}},
    {"permissionBulkTooltip",
     {"Permission_Bulk_Tooltip",
      "You do not have the permissions needed for this action on: %1%\n\nDeselect these items or contact "
      "your hub administrator."}},
    {"permissionBulkTooltipMoreItems",
     {"Permission_Bulk_Tooltip_More_Items",
      "You do not have the permissions needed for this action on: %1% more...\n\nDeselect these items or "
      "contact your hub administrator."}},
    {"milestoneAlreadyCreatedTooltip",
     {"milestoneAlreadyCreatedTooltip", "Current version is already a milestone."}},
    {"selectedCount", {"Context_Menu_Selected_Items", "%1% selected"}},
    {"noCommandsAvailable", {"MDNoCommandsAvailable", "No commands available for this selection."}},
    {"loadingLocationInformationTooltip",
     {"Content_Menu_Loading_Location_Tooltip", "Loading location information..."}},
    {"failedToOpenMessage",
     {"Failed_To_Open_During_Delete_Message",
      "%1% is in use by you or others and cannot be opened. Please try again later."}},
    {"leaveProjectAdminTooltip",
     {"Admin_Can_Not_leave_project",
      "You cannot leave this project because you are one of its administrators. You can use the Veltra web "
      "client to change your role, then try again."}},
    {"failedToLeaveProjectMessage",
     {"Failed_To_Leave_Project_Message",
      "Could not leave the %1% project as it's in use. Make sure the documents are closed, then try again."}},
    {"searchPlaceholder", {"Search_Placeholder", "Search"}},
    {"recentLayout.recentTitle", {"Recent_Title", "Recent"}},
    {"samplesLayout.sampleTitle", {"Samples_Title", "Samples"}},
    {"errorLayout.mainMsg", {"Error_MainMsg", "Cannot load information about available Veltra Teams"}},
    {"errorLayout.secondaryMsg",
     {"Error_SecondaryMsg",
      "Try to reload Home Tab to fix an issue. Contact customer support if the issue persists."}},
    {"errorLayout.handlerTitle", {"Error_HandlerTitle", "Reload"}},
    {"focusPanelStrings.properties", {"FocusPanel_Properties", "Properties"}},
    {"focusPanelStrings.pin", {"FocusPanel_Pin", "Pin"}},
    {"focusPanelStrings.unpin", {"FocusPanel_Unpin", "Unpin"}},
    {"focusPanelStrings.close", {"FocusPanel_Close", "Close"}},
    {"focusPanelStrings.nonV3DFilesMainMsg",
     {"FocusPanel_Non_V3D_Files_MainMsg", "Select a Veltra design to see its properties."}},
    {"focusPanelStrings.singleVeltraFileMsg",
     {"FocusPanel_Single_V3D_Files_MainMsg", "Select a single Veltra design to see its properties."}},
    {"stateHandler.projectFilesFolderOffline.mainMsg",
     {"Project_FileFolder_Offline_MainMsg", "You are offline."}},
    {"stateHandler.projectFilesFolderOffline.secondaryMsg",
     {"Project_FileFolder_Offline_SecondaryMsg", "Check your network connection, then click Refresh."}},
    {"stateHandler.projectFilesFolderOffline.handlerTitle",
     {"Project_FileFolder_Offline_handlerTitle", "Refresh"}},
    {"stateHandler.projectFilesFolderError.mainMsg",
     {"Project_FileFolder_SystemError_MainMsg", "Something went wrong."}},
    {"stateHandler.projectFilesFolderError.secondaryMsg",
     {"Project_FileFolder_SystemError_SecondaryMsg",
      "Try clicking Refresh. If the problem persits, check the Varnholt Health Dashboard."}},
    {"stateHandler.projectFilesFolderError.handlerTitle",
     {"Project_FileFolder_SystemError_handlerTitle", "Refresh"}},
    {"stateHandler.recentFirstUse.mainMsg", {"Recents_FirstUse_MainMsg", "There is nothing here yet."}},
    {"stateHandler.recentFirstUse.secondaryMsg",
     {"Recents_FirstUse_SecondaryMsg", "To get started, create or open a document."}},
    {"stateHandler.recentFirstUse.handlerTitle", {"Recents_FirstUse_handlerTitle", "Learn More"}},
    {"stateHandler.recentError.mainMsg", {"Recents_SystemError_MainMsg", "Can't load recent files"}},
    {"stateHandler.recentError.secondaryMsg",
     {"Recents_SystemError_SecondaryMsg",
      "Try to reload recent component. Contact customer support if the issue persists"}},
    {"stateHandler.recentError.handlerTitle", {"Recents_SystemError_handlerTitle", "Reload"}},
    {"stateHandler.recentNoData.mainMsg", {"Recents_NoData_MainMsg", "No results"}},
    {"stateHandler.recentNoData.secondaryMsg",
     {"Recents_NoData_SecondaryMsg", "Try modifying your filters or search item"}},
    {"stateHandler.recentNoData.handlerTitle", {"Recents_NoData_handlerTitle", "Clear search and filters"}},
    {"stateHandler.hubMigration.mainMsg", {"Hub_Migration_MainMsg", "We are setting up projects for you."}},
    {"stateHandler.hubMigration.secondaryMsg",
     {"Hub_Migration_SecondaryMsg",
      "This should only take a minute. While you wait, you can explore other Veltra features or start "
      "working on a design by creating a new document."}},
    {"stateHandler.hubMigration.handlerTitle", {"Refresh", "Refresh"}},
    {"stateHandler.projectEmptyHub.mainMsg", {"workspaceNavigation_noDataMainMsg", "No projects to show."}},
    {"stateHandler.projectEmptyHub.secondaryMsg",
     {"workspaceNavigation_noDataSecondaryMsg", "Use Veltra to join or create projects."}},
    {"stateHandler.noHubState.mainMsg", {"noHubMainMsg", "You're not a member of any teams"}},
    {"stateHandler.noHubState.secondaryMsg",
     {"noHubSecondaryMsg",
      "In Veltra, everything happens inside a team. To continue working with Veltra you need to create or "
      "join a team."}},
    {"stateHandler.noHubState.handlerTitle", {"CreateOrJoinTeam", "Create or join team"}},
    {"bannerStrings.failedToGoToMessage",
     {"Banner_FailedToGoTo_Msg", "Can’t locate selected document. Document has been deleted."}},
    {"bannerStrings.failedToNavigateMessage",
     {"Banner_FailedToOpenDeletedFile_Msg", "Cannot access <b>%1%</b>. It may have been moved or deleted."}},
    {"bannerStrings.deleteSingleRefWarning",
     {"Banner_AppHomeSingleDeleteRefWarning_Msg",
      "A version of %1% has been referenced by drawings, other designs, or manufacturing-related files and "
      "cannot be deleted.",
      "A change of %1% has been referenced by drawings, other designs, or manufacturing-related files and "
      "cannot be deleted."}},
    {"bannerStrings.deleteMultipleRefWarning",
     {"Banner_AppHomeMultipleDeleteRefWarning_Msg",
      "Versions of one or more of these documents have been referenced by drawings, other designs, or "
      "manufacturing-related files and cannot be deleted.",
      "Changes of one or more of these documents have been referenced by drawings, other designs, or "
      "manufacturing-related files and cannot be deleted."}},
    {"bannerStrings.inUseCallFailedWarning",
     {"Banner_AppHomeInUseCountCallFailed_Msg", "Something went wrong. Please try again later."}},
    {"bannerStrings.InUseDeleteSingleFileNotAllowed",
     {"Banner_AppHomeInUseDeleteSingleFileNotAllowed_Msg",
      "Can't move this design to Trash because someone has it open. Please try again later."}},
    {"bannerStrings.MultipleInUseDeleteSingleFileNotAllowed",
     {"Banner_AppHomeMultipleInUseDeleteSingleFileNotAllowed_Msg",
      "Can't move this design to Trash because one or more people have it open. Please try again later."}},
    {"bannerStrings.InUseDeleteSingleFolderNotAllowed",
     {"Banner_AppHomeInUseDeleteSingleFolderNotAllowed_Msg",
      "Can't move this folder to Trash because it contains a design that someone has open. Please try again "
      "later."}},
    {"bannerStrings.MultipleInUseDeleteSingleFolderNotAllowed",
     {"Banner_AppHomeMultipleInUseDeleteSingleFolderNotAllowed_Msg",
      "Can't move this folder to Trash. It includes designs that are currently open by one or more people. "
      "Please try again later."}},
    {"bannerStrings.InUseDeleteMultipleFileNotAllowed",
     {"Banner_AppHomeInUseDeleteMultipleFileNotAllowed_Msg",
      "Can't move these designs to Trash because someone has one of them open. Please try again later."}},
    {"bannerStrings.MultipleInUseDeleteMultipleFileNotAllowed",
     {"Banner_AppHomeMultipleInUseDeleteMultipleFileNotAllowed_Msg",
      "Can't move these designs to Trash because some of them are open. There could be multiple people "
      "working on them. Please try again later."}},
    {"bannerStrings.InUseDeleteMultipleFoldersNotAllowed",
     {"Banner_AppHomeInUseDeleteMultipleFoldersNotAllowed_Msg",
      "Can't move these folders to Trash because one of them contains a design that someone has open. Please "
      "try again later."}},
    {"bannerStrings.MultipleInUseDeleteMultipleFoldersNotAllowed",
     {"Banner_AppHomeMultipleInUseDeleteMultipleFoldersNotAllowed_Msg",
      "Can't move these folders to Trash. They include designs that are currently open by one or more "
      "people. Please try again later."}},
    {"bannerStrings.InUseDeleteMultipleSelectionNotAllowed",
     {"Banner_AppHomeInUseDeleteMultipleSelectionNotAllowed_Msg",
      "Can't move this selection to Trash because it includes a design that someone has open. Please try "
      "again later."}},
    {"bannerStrings.MultipleInUseDeleteMultipleSelectionNotAllowed",
     {"Banner_AppHomeMultipleInUseDeleteMultipleSelectionNotAllowed_Msg",
      "Can't move this selection to Trash. It includes designs that are currently open by one or more "
      "people. Please try again later."}},
    {"bannerStrings.LocalInUseDeleteSingleFileNotAllowed",
     {"Banner_AppHomeLocalInUseDeleteSingleFileNotAllowed_Msg",
      "Can't move this design to Trash because it's currently open or being referenced by one or more open "
      "designs. Close the open designs, then try again."}},
    {"bannerStrings.SingleLocalInUseDeleteMultipleFileNotAllowed",
     {"Banner_AppHomeSingleLocalInUseDeleteMultipleFileNotAllowed_Msg",
      "Can't move this selection to Trash. It includes a design that's open or being referenced by one or "
      "more open designs. Close the open designs, then try again."}},
    {"bannerStrings.MultipleLocalInUseDeleteMultipleFileNotAllowed",
     {"Banner_AppHomeMultipleLocalInUseDeleteMultipleFileNotAllowed_Msg",
      "Can't move this selection to Trash. It includes designs that are open or being referenced by one or "
      "more open designs. Close the open designs, then try again."}},
    {"bannerStrings.deleteSingleOpenWarning",
     {"Banner_AppHomeSingleDeleteOpenWarning_Msg", "%1% design is in use and cannot be deleted."}},
    {"bannerStrings.deleteMultipleOpenWarning",
     {"Banner_AppHomeMultipleDeleteOpenWarning_Msg", "Some design is in use and cannot be deleted."}},
    {"bannerStrings.couldNotCreateVeltraDesignMessage",
     {"Could_Not_Create_Veltra_Design_Message", "Cannot create Veltra design for %1% at the moment."}},
};

// These rows go into the same object as `listTexts`, so their paths must not collide with those
// either. At present the outermost names of the two tables are all different. A "stateHandler"
// inside "detailsViewStrings" or "historyViewStrings" is a separate object from the outermost
// "stateHandler" of the other table. The question before leaving a project has three versions,
// because the way back differs: rejoining freely, asking for access, or no way to ask at all.
const Text dialogTexts[] = {
    {"leaveProjectStrings.leaveAction", {"LeaveProject_Action", "Leave project"}},
    {"leaveProjectStrings.leaveProjectModalMessage",
     {"LeaveProject_ModalMessage",
      "Are you sure you want to leave this project? You can rejoin at any time."}},
    {"leaveProjectStrings.leaveProjectClosedProjectModalMessage",
     {"LeaveProject_ClosedProjectModalMessage",
      "Are you sure you want to leave this project? It is a closed project and can only be rejoined by "
      "requesting access."}},
    {"leaveProjectStrings.leaveProjectSecretProjectModalMessage",
     {"LeaveProject_SecretProjectModalMessage",
      "Are you sure you want to leave this project? It is a secret project and you won't be able to see it "
      "or submit a request for access."}},
    {"leaveProjectStrings.leaveProjectPrimaryCTA", {"LeaveProject_ModalPrimaryButton", "Yes"}},
    {"leaveProjectStrings.leaveProjectSecondaryCTA", {"LeaveProject_ModalSecondaryButton", "Cancel"}},
    {"leaveProjectStrings.leaveProjectRetryCTA", {"LeaveProject_BannerButton", "Retry"}},
    {"leaveProjectStrings.leaveProjectBanner",
     {"LeaveProject_BannerMessage", "Fail to leave %1% project. Please try again."}},
    {"createProjectTooltip.offline", {"Create_Project_Offline_Tooltip", "Not available offline"}},
    {"createProjectTooltip.disabled",
     {"Create_Project_No_Permission_Tooltip", "You do not have the permissions needed to create projects"}},
    {"createProjectTooltip.closedProject", {"Create_Project_Closed_Tooltip", "Create Closed project"}},
    {"createProjectTooltip.flProject", {"Create_Project_FL_Tooltip", "Create Folder-Level project"}},
    {"stateDialogStrings.activeHubNotExists.message",
     {"Active_Hub_NotExists_Message",
      "Either this team has been removed or you no longer have access to it. You've been automatically "
      "switched to another available team."}},
    {"stateDialogStrings.activeProjectNotExists.message",
     {"Active_Project_NotExists_Message",
      "Either this project has been removed or you no longer have access to it."}},
    {"stateDialogStrings.lastActiveHubNotExists.message",
     {"Last_Active_Hub_NotExists_Message",
      "Either this team has been removed or you no longer have access to it."}},
    {"stateDialogStrings.lastActiveHubNotExists.title",
     {"Last_Active_Hub_NotExists_Title", "Cannot access team"}},
    {"detailsViewStrings.title", {"DetailsView_Title", "Details"}},
    {"detailsViewStrings.usedInSection.title", {"DetailsView_UsedInSection_Title", "Used In"}},
    {"detailsViewStrings.usesSection.title", {"DetailsView_UsesSection_Title", "Uses"}},
    {"detailsViewStrings.drawingsSection.title", {"DetailsView_DrawingsSection_Title", "Drawings"}},
    {"detailsViewStrings.propertiesSection.title", {"DetailsView_PropertiesSection_Title", "Properties"}},
    {"detailsViewStrings.stateHandler.multiSelectMainMsg",
     {"DetailsView_StateHandler_multiSelectMainMsg", "Select a single Veltra design to see its details."}},
    {"detailsViewStrings.stateHandler.unSupportedFileMainMsg",
     {"DetailsView_StateHandler_unSupportedFileMainMsg",
      "Information for this type of document is not available inside Veltra."}},
    {"detailsViewStrings.stateHandler.errorMsg",
     {"DetailsView_StateHandler_errorMsg", "Something went wrong. Try clicking Refresh."}},
    {"detailsViewStrings.errorActionBtnTitle", {"DetailsView_StateHandler_errorActionBtnTitle", "Refresh"}},
    {"historyViewStrings.title", {"HistoryView_Title", "History"}},
    {"historyViewStrings.stateHandler.multiSelectMainMsg",
     {"HistoryView_StateHandler_multiSelectMainMsg", "Please select a single file to view its history."}},
    {"historyViewStrings.stateHandler.invalidFileMsg",
     {"HistoryView_StateHandler_invalidFileMsg", "Please select a valid Veltra file"}},
};

// The paths have no dots, so the result is a flat object with these four names. The names stay the
// same with and without the rebranding and only the texts change: "REVISION_MILESTONE" stands for
// "Revision Milestone" or "Revision". Unlike the filter options for recent files, which drop the
// historical kinds under the rebranding, this table has a rebranded text for each of the four.
const Text milestoneNames[] = {
    {"MILESTONE", {"Milestone_Tooltip", "Milestone", "Version"}},
    {"REVISION_MILESTONE", {"Revision_Milestone_Tooltip", "Revision Milestone", "Revision"}},
    {"HISTORICAL_MILESTONE", {"Historical_Milestone_Tooltip", "Historical Milestone", "Historical Version"}},
    {"HISTORICAL_REVISION_MILESTONE",
     {"Historical_Revision_Milestone_Tooltip", "Historical Revision Milestone", "Historical Revision"}},
};

// These are plain wordings without a path, since the key is also the property's name in the JSON
// object. Renaming a key therefore changes both the lookup of the translation and the name under
// which the dialog's text is delivered.
const Wording invitationTexts[] = {
    {"multiSeatDialogHeading", "Invite Hub Members"},
    {"multiSeatDialogBody",
     "Invited hub members will be able to access any project or folder that they have been assigned a role "
     "to."},
    {"multiSeatDialogEmail", "Enter email addresses"},
    {"multiSeatDialogLeftCTA", "Cancel"},
    {"multiSeatDialogRightCTA", "Invite"},
    {"multiSeatDialogInvitationSent", "Invites sent"},
    {"multiSeatDialogInvitationSentBody",
     "Invited members will be able to access your Veltra hub to view, edit, and share files."},
    {"multiSeatDialogEmailSentTo", "Emails sent to:"},
    {"multiSeatErrorHead", "Invites not sent."},
    {"multiSeatErrorBody", "Something went wrong. Check the email addresses and try again."},
    {"multiSeatDialogEmailNotSentTo", "Emails not sent to:"},
};

// These rows are added on top of the complete home tab texts. The first two extend the existing
// "focusPanelStrings" with new names and leave its other texts, such as "pin" and "close", in
// place. The last three create the object "detailsPageStrings", which the home tab's own texts
// don't have. A path that already exists in `listTexts` or `dialogTexts` would change the text for
// the content panel only.
const Text contentPanelTexts[] = {
    {"focusPanelStrings.multiSelectMainMsg",
     {"FocusPanel_MultiSelect_MainMsg",
      "Select a single supported document or design to see its details; for example, a Veltra design."}},
    {"focusPanelStrings.multiSelectMainMsgInDetailsPage",
     {"FocusPanel_MultiSelect_MainMsg_In_DetailsPage", "Select a single Veltra design to see its details."}},
    {"detailsPageStrings.UsedInSection", {"UsedInSection_Title", "Used In"}},
    {"detailsPageStrings.UsesSection", {"UsesSection_Title", "Uses"}},
    {"detailsPageStrings.DrawingsSection", {"DrawingsSection_Title", "Drawings"}},
};

// Walks down one name per call and returns a reference to the place itself, so that the caller can
// assign to it. For "detailsViewStrings.usedInSection.title" the first call finds the dot at 18
// and goes on in "detailsViewStrings" with "usedInSection.title". The second finds it at 13 and
// goes on in "usedInSection" with "title". The third finds no dot and returns the place "title".
// The depth of the recursion is the number of dots.
Ks::JSONRef placeOf(const Ks::JSONRef& object, std::string_view path) {
    const std::size_t dot = path.find('.');
    // Access by name creates an object that doesn't exist yet, so the rows need no particular
    // order and no row has to announce its enclosing objects. `dot + 1` is at most the length of
    // the path, so `substr` can't throw; a path that ends in a dot would give a place with an
    // empty name. The parts are views into the same characters, so splitting copies nothing.
    return dot == path.npos ? object[path] : placeOf(object[path.substr(0, dot)], path.substr(dot + 1));
}

// The node is const, yet it is filled here: a const node still lets its contents be changed
// through a reference. The span takes the tables at their own lengths, so a new row needs no
// change elsewhere. Existing contents of the object stay unless a row names the same place, and
// this is what allows several tables to be written into one object. The texts are looked up anew
// in each call, not kept from an earlier one.
void writeTexts(const Ks::JSONNode& json, std::span<const Text> texts) {
    for (const Text& each : texts)
        placeOf(json, each.path) = each.wording.text();
}

}  // namespace

// Also the basis of `getContentPanelLocalizedStrings`, so a text that is added, renamed or removed
// here changes for the content panel too.
Ks::HString getHomeTabLocalizedStrings() {
    Ks::JSONNode json;
    writeTexts(json, listTexts);
    // An address rather than a wording, so it can't be a row of the tables. It comes from the help
    // site for the user's language and has its own object "bannerUrls", next to the
    // "bannerStrings" of the rows.
    json["bannerUrls"]["learnMoreUrl"] = Ks::Utility::getLocalizedHelpQueryWebSite(L"GS-HOME-TAB");
    writeTexts(json, dialogTexts);
    return json.stringify();
}

Ks::HString getContentPanelLocalizedStrings() {
    // Parses the finished text of the home tab back into a node. This costs one more round through
    // the JSON text, but the panel gets all the home tab's texts without a second list, and the
    // additions below go into an object of its own that doesn't affect the home tab's result.
    const Ks::JSONNode json(getHomeTabLocalizedStrings());
    // Has to follow the parsing, as the new rows are merged into the objects that came from the
    // home tab.
    writeTexts(json, contentPanelTexts);
    return json.stringify();
}

// Returns only the four names, without the other texts of the home tab.
Ks::HString getMilestoneLocalizedStrings() {
    Ks::JSONNode json;
    writeTexts(json, milestoneNames);
    return json.stringify();
}

Ks::HString getMultiSeatDialogLocalizedStrings() {
    Ks::JSONNode json;
    // Assigns directly instead of through `placeOf`, so a dot in a key would become part of the
    // name and not lead to a nested object. The keys are used exactly as they are written in the
    // table.
    for (const Wording& wording : invitationTexts)
        json[wording.key] = wording.text();
    return json.stringify();
}

// The messages don't go through the translations, so the log reads the same in each language.
// Several codes share a message: "HUB_MIGRATION_FAILED" and "HUB_MIGRATION_FAILED_RETRYABLE" both
// give "Hub data not migrated for Home". Whoever needs to tell such cases apart in the log has to
// write the code as well.
Ks::HString getMigrationStatusMessage(std::string_view code) {
    constexpr const char* hubNotMigrated = "Hub data not migrated for Home";
    constexpr const char* projectNotMigrated = "Project data not migrated for Home";
    // Built once, on the first call, and only read afterwards. Its keys are views of string
    // literals and stay valid. Because the key type is a view, the lookup can use the caller's
    // code without making a string of it.
    static const std::map<std::string_view, const char*> messages{
        {"HUB_NOT_MIGRATED", hubNotMigrated},
        {"HUB_MIGRATION_FAILED", hubNotMigrated},
        {"HUB_MIGRATION_FAILED_RETRYABLE", hubNotMigrated},
        {"HUB_MIGRATION_USER_SYNC_CATCHUP", hubNotMigrated},
        {"CATCHUP", "Waiting for data migration for Home"},
        {"PROJECT_MIGRATION_FAILED", projectNotMigrated},
        {"PROJECT_MIGRATION_FAILED_CONTROLLED_PROJECT", projectNotMigrated},
        {"PROJECT_MIGRATION_FAILED_RETRYABLE", projectNotMigrated},
        {"PROJECT_MIGRATION_FAILED_INVALID_WIP_ENV", projectNotMigrated},
        {"HUB_MIGRATED", "Hub data migrated for Home"},
        {"PROJECT_MIGRATED", "Project Migrated successfully"}};
    // The whole code has to match, including case. "CATCHUP" and "HUB_MIGRATION_USER_SYNC_CATCHUP"
    // are separate entries with different messages, and a mere prefix of a code finds nothing.
    const auto found = messages.find(code);
    // A code that isn't in the map, an empty one included, gives "NA" rather than an error or an
    // empty text. A new status therefore shows up in the log as "NA" until it gets an entry above.
    return found != messages.end() ? found->second : "NA";
}

}  // namespace Ku::Commands::HomeTabSchemas
