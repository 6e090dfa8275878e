/*
 * Builds the side panel's data as JSON text: its sections, its links, its context menu, the
 * choices for a new document and the ids of the current hub. Each public function fills a node of
 * its own from a short list or from the current state and returns it as text, so no function
 * depends on another having run first. Titles are looked up during the call, while the keys of the
 * sections, menu entries and document types go out unchanged as ids, which makes those ids
 * independent of the language.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"
#include "UI/Commands/HomeTab/Schemas/Wording.h"

namespace Ku::Commands::HomeTabSchemas {

namespace {

/// The address of a page on one of the maker's sites. Empty if the site isn't configured; then the pages
/// leave out the link.
Ks::HString siteAddress(const wchar_t* option, const char* path) {
    return Ks::ToHString(Ks::Services::ApplicationEditionService::address(option, Ks::ToIString(path)));
}

// The wording's key serves twice, as the id for the page and as the key of the translated title.
// The asset type isn't only for the page: `getNewDocumentTypes` reads it back from the finished
// node to find out whether the type is installed.
Ks::JSONNode documentChoice(const Wording& title, const char* documentType, const char* assetType) {
    Ks::JSONNode choice;
    choice["id"] = title.key;
    choice["title"] = title.text();
    choice["document"]["documentType"] = documentType;
    choice["document"]["assetType"] = assetType;
    return choice;
}

}  // namespace

Ks::HString getSidePanelPivots() {
    // The order here is the order in the list. The flag becomes "offlineSupported", so My Veltra
    // is the one section that is marked as needing a connection.
    const std::pair<Wording, bool> pivots[] = {{{"SidePanel_Pivot_Recents", "Recent"}, true},
                                               {{"SidePanel_Pivot_Projects", "Projects"}, true},
                                               {{"SidePanel_Pivot_MyVeltra", "My Veltra"}, false},
                                               {{"SidePanel_Pivot_Samples", "Samples"}, true}};
    Ks::JSONNode list("[]");
    for (const auto& [title, worksOffline] : pivots) {
        Ks::JSONNode pivot;
        pivot["key"] = title.key;
        pivot["title"] = title.text();
        pivot["offlineSupported"] = worksOffline;
        list.push_back(pivot);
    }
    return list.stringify();
}

Ks::HString getSidePanelLinks() {
    // This address is only the default for the text "Link_AppStore_URL" below. A translation can
    // thus replace the whole address and lead to the store's page in another language.
    const Ks::HString store = siteAddress(L"appStoreSite", "/VELTRA/en/Home/Index");
    const std::pair<Wording, Ks::HString> links[] = {
        {{"Link_WhatsNew_Title", "What's New"}, siteAddress(L"shortLinkSite", "/whatsnew")},
        {{"Link_ProductDocument_Title", "Product Documentation"},
         Ks::ToHString(Ks::Utility::getLocalizedHelpWebSiteBaseURL())},
        {{"Link_SelfPacedLearning_Title", "Self-Paced Learning"},
         siteAddress(L"shortLinkSite", "/getstartedwithveltra")},
        {{"Link_Forum_Title", "Forum"}, siteAddress(L"forumSite", "/t5/veltra/ct-p/1234")},
        {{"Link_AppStore_Title", "App Store"}, Ks::ToHString(localizedString("Link_AppStore_URL", store))}};
    Ks::JSONNode list("[]");
    // A link whose address is empty still gets its entry here, with an empty "url". The list
    // therefore has the same length and order in each configuration.
    for (const auto& [title, url] : links) {
        Ks::JSONNode link;
        link["title"] = title.text();
        link["url"] = url;
        list.push_back(link);
    }
    return list.stringify();
}

Ks::HString getSidePanelContextMenuOptions() {
    // One value per entry decides three flags, so that they can't contradict each other. "Hub
    // settings" needs an administrator: it gets "offlineSupported" false and both "showUrlIcon"
    // and "needAdminAccess" true. "New or join" needs just a connection, so all three are false.
    enum Needs { nothing, connection, administrator };
    const std::pair<Wording, Needs> entries[] = {
        {{"SidePanel_ContextMenu_Reload", "Reload"}, nothing},
        {{"SidePanel_ContextMenu_NewJoin", "New or join"}, connection},
        {{"SidePanel_ContextMenu_TeamSettings", "Hub settings"}, administrator},
        {{"SidePanel_ContextMenu_MembersAndRoles", "Members and groups"}, administrator}};
    Ks::JSONNode options;
    for (const auto& [title, needs] : entries) {
        Ks::JSONNode entry;
        entry["id"] = title.key;
        entry["title"] = title.text();
        entry["offlineSupported"] = needs == nothing;
        entry["showUrlIcon"] = needs == administrator;
        entry["needAdminAccess"] = needs == administrator;
        options["menu"].push_back(entry);
    }
    options["lang"] = Ks::BootstrapOptionGroup::get()->userLanguage();
    options["tooltips"]["offlineMenuTooltip"] =
        localizedString("Offline_Menu_Tooltip", "Not available offline");
    options["tooltips"]["openInWeb"] = localizedString("MDOpenOnTheWeb", "Open on the Web");
    return options.stringify();
}

Ks::HString getNewDocumentTypes() {
    // Design must stay at index 0 and Electronics Design at index 1, because the code below refers
    // to them by these positions.
    const Ks::JSONNode choices[] = {documentChoice({"design", "Design"}, "NewDocument", "VeltraAssetType"),
                                    documentChoice({"electronicsDesign", "Electronics Design"},
                                                   "NewVoltariDesignDocument", "VoltariProjectDocAssetType"),
                                    documentChoice({"electronicsLibrary", "Electronics Library"},
                                                   "NewVoltariLbrDocument", "VoltariLbrDocAssetType")};
    Ks::JSONNode types;
    types["primaryActionButtons"].push_back(localizedString("new", "New"));
    types["primaryActionButtons"].push_back(localizedString("open", "Open"));
    // Makes the property an empty object, so that the page finds "newFileOptions" even if the
    // block below is skipped or no type is installed.
    types["newFileOptions"].makeEmptyObject();
    // If users can choose between parts and assemblies, the New command itself asks for the type.
    if (!Ks::AssemblyUtility::assemblyExperienceModeEnabled()) {
        // The preference moves the starting point and the loop wraps around. With 1 the order is
        // 1, 2, 0: Electronics Design, Electronics Library, Design. Another value gives 0, 1, 2.
        // The first installed type goes to "defaultFileType" and the later ones to
        // "otherFiletypes", so if the preferred type is missing, the next installed one takes its
        // place.
        const std::size_t first = Ks::GeneralOptionGroup::get()->defaultDocumentType() == 1 ? 1 : 0;
        const Ks::JSONRef options = types["newFileOptions"];
        for (std::size_t i = 0; i < std::size(choices); ++i) {
            const Ks::JSONNode& choice = choices[(first + i) % std::size(choices)];
            // Leaves out a type whose module isn't installed.
            if (Ks::AssetTypeMgr::get()->assetType(choice["document"]["assetType"].asHString()))
                options[options.exists("defaultFileType") ? "otherFiletypes" : "defaultFileType"].push_back(
                    choice);
        }
    }
    // Refers to the design document regardless of the preference and of the order found above.
    types["defaultNewDocument"]["document"] = choices[0]["document"];
    return types.stringify();
}

Ks::HString getHubPIMProperties() {
    Ks::JSONNode json;
    // Each part of the service has its own name for the hub's id, but all use the same one.
    if (const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant()) {
        // "vceId", "dmAPIHubId" and "gqlHubId" repeat the same id, while "pimRepoUrn" and
        // "tenantId" come from calls of their own.
        json["vceId"] = hub->hubId();
        json["pimRepoUrn"] = hub->urn();
        json["tenantId"] = hub->tenantId();
        json["dmAPIHubId"] = hub->hubId();
        json["brightwaterEnabled"] = Ks::Utility::isBrightwaterOptInEnabledHub();
        json["gqlHubId"] = hub->hubId();
    }
    return json.stringify();
}

}  // namespace Ku::Commands::HomeTabSchemas
