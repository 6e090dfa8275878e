/*
 * Runs a home tab that consists of a side panel and a content panel, each a page in its own
 * browser. When a page asks for its input data, its panel fills a JSON object with the hub, the
 * user's rights, session data, menus and texts. The panels refer to each other: the content panel
 * forwards events such as a changed pivot or an opened dialog to the side page, and a reload
 * requested by the side page reloads the content first. The side panel stores the default pivot in
 * the shared page state, where the content panel finds its layout.
 */
#include "UI/Commands/HomeTab/Panels.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/PanelDefinitions.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;
namespace Schemas = HomeTabSchemas;

namespace {

// Copies only the rights that the scope has, so a missing right stays a missing key instead of
// becoming false. JSONNode allows changes to its contents through a const reference, so `json` is
// the output here, as in the other functions that fill a node.
void addHubRights(const Ks::JSONNode& json, const Ks::JSONNode& scope) {
    for (const char* right : {"isUserAdmin", "canCreateControlledProject", "canCreateLibraryProject"}) {
        if (scope.exists(right))
            json[right] = scope[right];
    }
}

void addContentSwitches(const Ks::JSONNode& json) {
    const auto* flags = Ks::FlagsManager::get();
    // Must match the condition for "data-home-detailspage" in PanelDef::onUpdateConfig, or the
    // page and its configuration would disagree about the details page.
    const bool showsDetails =
        Ks::Utility::isBrightwaterOptInEnabledHub() && flags->isOn("data-home-detailspage");
    json["shouldRenderNonCADComponents"] = flags->isOn("data-show-non-cad-components") ? "true" : "false";
    json["shouldShowDetailsInSidePanel"] = showsDetails ? "true" : "false";
}

Ks::JSONNode persistedUIOptions(const Ks::HString& hubId) {
    auto* const options = UIHomeTabOptionGroup::get();
    const Ks::JSONNode json;
    json["viewTypes"]["recent"] = options->recentViewType();
    json["viewTypes"]["projects"] = options->projectsViewType();
    json["viewTypes"]["samples"] = options->samplesViewType();
    // Only the location of the projects is looked up by hub. The view types and the search history
    // come from the option group without regard to it.
    json["projectsLocation"]["projects"] = HomeTabUtility::getProjectsLocationForHub(hubId);
    json["globalSearchHistory"] = options->globalSearchHistory();
    return json;
}

/// Returns the menu that the page asks for. Leaves out the upload of a new version if the file takes none.
/// Only the menu of the details page, which consists of groups, is returned unchanged.
Ks::JSONNode getFilteredContextMenu(const Ks::JSONNode& arguments) {
    const Ks::HString type = arguments["extensionType"].asHString(), mime = arguments["mimeType"].asHString();
    // An empty MIME type matches nothing, so a file with neither an extension type nor a MIME type
    // keeps its upload entry.
    const auto isOfMimeType = [&](const Ks::HString& each) {
        return !mime.empty() && Ks::Store::mimeTypeOf(Ks::toQString(each).toLower().toStdString()) == mime;
    };
    // The extension type decides if there is one: "STEP" is in the list, so the MIME type isn't
    // looked at. Only without it is the MIME type compared with that of every listed type.
    const bool takesNoUpload = type.empty()
                                   ? std::ranges::any_of(Schemas::getUploadExcludedFileTypes(), isOfMimeType)
                                   : Schemas::isUploadExcludedFileType(type);
    // Starting from "[]" makes the result a list even if no entry remains.
    const Ks::JSONNode menus(Schemas::getRightPanelContextMenus()), filtered("[]");
    const Ks::JSONRef menu = menus[arguments["menuType"].asHString()];
    if (menu.isObject())
        return Ks::JSONNode(menu);
    for (const Ks::JSONRef& item : menu.children()) {
        // The prefix covers both uploadNewChange and uploadNewVersion, of which the hub determines
        // one. Separators stay, even those around the removed entry.
        if (!takesNoUpload || !item["id"].asHString().starts_with("uploadNew"))
            filtered.push_back(item);
    }
    return filtered;
}

}  // namespace

// ---- the side panel

LeftPanel::LeftPanel(RightPanel& content)
    : HomeTabPage(SidePanelDef::get(), "LeftPanelJsObjectIdentifier", "Side Panel"), content_(content) {
    // Reads a member of `content`, so the content panel must be constructed before this one.
    pageState = content.pageState;
    on("reload", [this] {
        content_.reload(false);
        reload(false);
    });
}

void LeftPanel::loadStarted() {
    HomeTabPage::loadStarted();
    // Marks a real load. The next onGetInputData takes the mark and chooses a first pivot; a
    // request without a load in between finds false and keeps the stored pivot.
    isNewPage_ = true;
}

void LeftPanel::onGetInputData(const Ks::JSONNode& json) {
    Ks::appLog(Ks::LogType::information,
               "Hometab Workflows :: Selworth :: Left panel initialization started.");
    HomeTabUtility::logTiming("Left panel initialization started", "Side Panel :: Selworth");
    json["defaultSelectedScope"] = Browser::get()->currentHubId();
    if (const auto hub = Browser::get()->currentTenant())
        json["defaultSelectedScopeName"] = hub->name();
    setInitialHub();
    const Ks::JSONNode scope = describeScope(false);
    addHubRights(json, scope);
    json["lookUp"] = scope["lookUp"];
    if (std::exchange(isNewPage_, false))
        pageState["defaultSelectedPivot"] = contentTypeToHString(chooseFirstPivot());
    // The state holds the bare name, which the content panel uses as its layout, while this page
    // expects a prefix: "abc" is sent as "SidePanel_Pivot_abc".
    json["defaultSelectedPivot"] = "SidePanel_Pivot_" + pageState["defaultSelectedPivot"].asHString();
    addSessionData(json, json, json);
    json["contextMenuOptions"] = Schemas::getSidePanelContextMenuOptions();
    json["sidePanelPivots"] = Schemas::getSidePanelPivots();
    json["sidePanelLinks"] = Schemas::getSidePanelLinks();
    json["primaryActionsData"] = Schemas::getNewDocumentTypes();
}

// Describes whichever hub is current at the time of the call, so it serves a completed switch as
// well as a cancelled one.
void LeftPanel::scopeSwitched() {
    const Ks::JSONNode scope = describeScope(false), event;
    event["reload"] = handler_.isNewToPage(Browser::get()->currentHubId());
    addHubRights(event, scope);
    event["lookUp"] = scope["lookUp"];
    send("ScopeChanged", event);
}

void LeftPanel::hubSwitchCancelled() {
    // Ends the content page's progress state, then sends the side page the data of the hub that is
    // current now.
    content_.sendEventToCDEApp("ScopeChangeInProgress", "false");
    scopeSwitched();
}

// ---- the content panel

RightPanel::RightPanel(LeftPanel& side)
    : HomeTabPage(ContentPanelDef::get(), "RightPanelJsObjectIdentifier", "Content Panel"), side_(side) {
    on("reload", this, &RightPanel::handleReload);
    on("getFilteredContextMenu", getFilteredContextMenu);
    on("createOrJoinTeam", HomeTabUtility::createOrJoinTeam);
    // This and the following handlers use `side_` only when an event arrives. The constructor
    // itself must not call it.
    on("changePivot", [this](const Ks::JSONNode& pivot) { side_.send("ChangePivot", pivot); });
    on("logSidepanelStore", [this](const Ks::JSONNode& reason) { side_.send("logSidepanelStore", reason); });
    on("isGlobalSearchActive", [this](const Ks::JSONNode& search) {
        side_.sendEventToCDEApp("isGlobalSearchActive",
                                search["isGlobalSearchActive"].asBool() ? "true" : "false");
    });
    on("modalOpened", [this] {
        side_.sendEventToCDEApp("modalOpened", "true");
        // Takes the keyboard focus from the side panel, which may have opened the dialog.
        focusWebBrowser();
    });
    on("modalClosed", [this] { side_.sendEventToCDEApp("modalOpened", "false"); });
}

void RightPanel::handleReload(const Ks::JSONNode& arguments) {
    // Unless the page asks for its own content only, the side panel handles the reload.
    if (!arguments["reloadOnlyRightPanelContent"].asBool())
        return side_.reload(false);
    // Comes before the reload because the reloaded page asks for the hub's role and rights again
    // in onGetInputData.
    if (const auto hub = Browser::get()->currentTenant())
        hub->update();
    reload(true);
}

const Ks::HString& RightPanel::getAppHomeId() const {
    // Both pages report the side panel's id, since together they are one home tab.
    return side_.getAppHomeId();
}

void RightPanel::setActive(bool active) {
    // Stores the new state before comparing it with the old one, so sendActivation already sees
    // the new value, and a second setActive(true) sends nothing.
    if (std::exchange(active_, active) != active)
        sendActivation();
}

void RightPanel::onGetInputData(const Ks::JSONNode& json) {
    Ks::appLog(Ks::LogType::information,
               "Hometab Workflows :: Selworth :: Right panel initialization started.");
    addSessionData(json, json, json);
    addContentData(json, json);
    // Without a current hub, the page still gets its session data, texts and menus, but no role,
    // rights, layout or stored options.
    if (const auto hub = Browser::get()->currentTenant()) {
        json["hubRole"] = hub->role();
        addHubRights(json, describeScope(false));
        json["hubMigrationStatus"] = HomeTabUtility::getHubMigrationStatus(hub->id());
        json["rootNavigationDatum"] = HomeTabUtility::describeCurrentHub();
        // A page whose state is restored returns to the pivot selected last. Otherwise it starts
        // with the default that LeftPanel::onGetInputData has stored. If the pivot is empty,
        // "appLayout" is left out.
        const Ks::HString pivot =
            pageState[restoresPageState() ? "selectedPivot" : "defaultSelectedPivot"].asHString();
        if (!pivot.empty())
            json["appLayout"] = pivot;
        json["persistedUIOptions"] = persistedUIOptions(hub->id());
    }
    json["contentPanelLocalizedStrings"] = Schemas::getContentPanelLocalizedStrings();
    json["multiSeatDialogLocalizedStrings"] = Schemas::getMultiSeatDialogLocalizedStrings();
    json["contextMenus"] = Schemas::getRightPanelContextMenus();
    json["getSamplesProjectSchema"] = Schemas::getSamplesProjectSchema();
    json["filesFolderOfflineSchema"] = Schemas::getFilesFolderOfflineSchema(false);
    json["filesSampleFolderOfflineSchema"] = Schemas::getFilesSampleFolderOfflineSchema();
    json["toolbarButtons"] = Schemas::getToolbarButtons();
    json["milestoneLocalizedStrings"] = Schemas::getMilestoneLocalizedStrings();
    addContentSwitches(json);
    // The menus above only list the entries. The conditions for hiding and disabling them are the same as in
    // a home tab that is a single page.
    json["menuConditions"] = Schemas::getContextMenuSchema();
    json["sidePanelPivots"] = Schemas::getSidePanelPivots();
    json["primaryActionsData"] = Schemas::getNewDocumentTypes();
}

void RightPanel::completeScopeChange(const Ks::JSONNode& event) {
    // Whether details are shown depends on the hub, so the switches from the input data have to be
    // sent again with a new hub.
    addContentSwitches(event);
}

}  // namespace Ku::Commands
