/*
 * Collects the data that the home tab's page starts with into one JSON object. onGetInputData
 * fills the caller's node: the builders at the top add strings, schemas and saved view options,
 * and the rest comes from the cloud browser and the inherited page functions. The pivot choice
 * lives in pageState, so building the side panel's data can also change that state.
 */
#include "UI/Commands/HomeTab/HomeTab.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/PanelDefinitions.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;
namespace Schemas = HomeTabSchemas;

namespace {

Ks::JSONNode buildLocalisedStringsData() {
    const Ks::JSONNode json;
    json["homeTabLocalizedStrings"] = Schemas::getHomeTabLocalizedStrings();
    json["milestoneLocalizedStrings"] = Schemas::getMilestoneLocalizedStrings();
    json["multiSeatDialogLocalizedStrings"] = Schemas::getMultiSeatDialogLocalizedStrings();
    return json;
}

Ks::JSONNode buildSchemaData() {
    const Ks::JSONNode json;
    json["getSamplesProjectSchema"] = Schemas::getSamplesProjectSchema();
    json["filesFolderOfflineSchema"] = Schemas::getFilesFolderOfflineSchema(true);
    json["filesSampleFolderOfflineSchema"] = Schemas::getFilesSampleFolderOfflineSchema();
    return json;
}

Ks::JSONNode buildUserSupportedActions() {
    const Ks::JSONNode json;
    json["contextMenus"] = Schemas::getContextMenuSchema();
    json["toolbarButtons"] = Schemas::getToolbarButtonsSchema();
    json["contextMenuOptions"] = Schemas::getSidePanelContextMenuOptions();
    json["primaryActionsData"] = Schemas::getNewDocumentTypes();
    auto* const options = UIHomeTabOptionGroup::get();
    // Refers to the entry inside json, so everything written through it is part of the returned
    // node.
    const Ks::JSONRef persisted = json["persistedUIOptions"];
    for (const auto& [pivot, viewType] : options->viewTypes())
        persisted["viewTypes"][pivot] = viewType->value();
    persisted["globalSearchHistory"] = options->globalSearchHistory();
    return json;
}

}  // namespace

HomeTab::HomeTab() : HomeTabPage(HomeTabDef::get(), "HomeTabJsObjectIdentifier", "Home Tab") {}

void HomeTab::onGetInputData(const Ks::JSONNode& json) {
    Ks::appLog(Ks::LogType::information,
               "Hometab Workflows :: Selworth :: Right panel initialization started.");
    const Ks::JSONNode scope = describeScope(false);
    json["localisedStringsData"] = buildLocalisedStringsData();
    json["userAccessData"]["isUserAdmin"] = scope["isUserAdmin"].asBool();
    json["schemaData"] = buildSchemaData();
    json["sidePanelData"] = buildSidePanelData();
    json["userSupportedActions"] = buildUserSupportedActions();
    // These refer to entries of json, which the next two calls and the code below fill in place.
    const Ks::JSONRef state = json["appStateInfo"], operation = json["appOperationalData"],
                      rest = json["miscellaneusData"];
    addSessionData(state, operation, rest);
    addContentData(state, rest);
    rest["lookUp"] = scope["lookUp"];
    json["rootNavigationDatum"] = HomeTabUtility::describeCurrentHub();
    content_.recents.getInputData(json["recentDocuments"]);
    const Ks::HString status = setInitialHub();
    // Without a current tenant, this block sets neither the two rights nor the role, the scope
    // name or the migration status. setInitialHub has run in either case; only its result is
    // dropped.
    if (const auto hub = Browser::get()->currentTenant()) {
        for (const char* right : {"canCreateControlledProject", "canCreateLibraryProject"})
            state[right] = scope[right];
        operation["hubRole"] = hub->role();
        rest["defaultSelectedScopeName"] = hub->name();
        json["hubMigrationStatus"] = status;
    }
}

Ks::JSONNode HomeTab::buildSidePanelData() {
    const Ks::JSONNode json;
    json["sidePanelPivots"] = Schemas::getSidePanelPivots();
    json["sidePanelLinks"] = Schemas::getSidePanelLinks();
    json["defaultSelectedScope"] = Browser::get()->currentHubId();
    // A default is needed if the page starts afresh or its restored state has no selected pivot.
    // It goes both to the page and into pageState. For example, ContentType::MyVeltra gives
    // "myveltra", and every other first pivot gives "recent". If a restored state does name a
    // pivot, no defaultPivot is sent and selectedPivot alone decides.
    if (!restoresPageState() || pageState["selectedPivot"].asHString().empty()) {
        const char* const first = chooseFirstPivot() == ContentType::MyVeltra ? "myveltra" : "recent";
        pageState["defaultPivot"] = first;
        json["defaultPivot"] = first;
    }
    json["selectedPivot"] = pageState["selectedPivot"].asHString();
    return json;
}

}  // namespace Ku::Commands
