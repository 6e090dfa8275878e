/*
 * Builds the home tab's context menus and toolbar buttons and returns them as JSON text. Context
 * menus come in two forms: one gives each entry conditions for hiding and disabling it, which the
 * page evaluates, and the other lists just the entries and separators for a content panel in its
 * own browser. Feature flags and the hub decide, while a menu is built, whether some entries are
 * offered at all; the conditions cover the selected items and the state of the page. Small
 * functions combine conditions into entries, groups and menus, which the toJson overloads convert.
 * The file types that take no uploaded version are collected here too.
 */
#include "Platform/Data/Documents/Translator.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"
#include "UI/Commands/HomeTab/Schemas/Wording.h"

#include <algorithm>
#include <optional>

namespace Ku::Commands::HomeTabSchemas {

namespace {

// ---- conditions, which the page evaluates for the selected items

struct Condition {
    // The name of a property that the page knows about the selected items or about itself.
    Ks::HString when;
    // The result that the test must have. False negates the condition.
    bool is;
    // The value to compare the property with. Empty for a property that is simply true or false;
    // toJson then leaves it out.
    Ks::HString value{};
};
/// True if all of its conditions are true.
using Term = std::vector<Condition>;
/// True if at least one of its terms is true.
using Terms = std::vector<Term>;

Term makeCondition(const char* name, bool is) {
    return {{name, is}};
}
// Takes the value before `is`, the reverse of their order in Condition.
Term makeValueCondition(const char* name, const Ks::HString& value, bool is) {
    return {{name, is, value}};
}
// Joins two terms into one whose conditions must all be true: when("a") & unless("b") is a single
// term with two conditions.
Term operator&(Term term, const Term& other) {
    term.insert(term.end(), other.begin(), other.end());
    return term;
}
// Puts alternatives side by side, so one true term on either side is enough. In C++, + binds more
// tightly than &, so a combined term needs its own braces or parentheses before it is added to
// others.
Terms operator+(Terms terms, const Terms& others) {
    terms.insert(terms.end(), others.begin(), others.end());
    return terms;
}

Term when(const char* name) {
    return makeCondition(name, true);
}
Term unless(const char* name) {
    return makeCondition(name, false);
}
// Asks whether the user has at least this level and expects the answer no. For "EDITOR", it is
// true for a user whose permission doesn't reach EDITOR.
Term below(const char* level) {
    return makeValueCondition("minPermissionLevel", level, false);
}

// These constants are built when the program starts, so they must not depend on feature flags or
// the hub. Whatever does is a function further down.
const Term offline = unless("workingOnline");
const Term several = when("bulkSelection");
const Term mixed = when("isMixedBulkSelection");
const Term searching = when("isSearchActive");
const Term foreignDesign = when("isFilePlusDatum");
const Term configuration = makeValueCondition("subTypes", "Configuration", true);
const Term noDetailsPage = unless("homeDetailsPageEnabled");
const Term notOptedIn = unless("brightwaterEnabled");
// Two separate cases: a Veltra file that is a foreign design, or another file where such files
// aren't supported. A supported non-Veltra file matches neither, since the first term fails at
// "isVeltraFile" and the second at "isNonVeltraFileSupported". Uses a constant from above, so it
// must stay below it: constants in a file are initialized from top to bottom.
const Terms cannotBeOpened{when("isVeltraFile") & foreignDesign,
                           unless("isVeltraFile") & unless("isNonVeltraFileSupported")};
// Being offline isn't enough here, unlike in `needs`, because a cached file can still be read.
const Terms cannotBeRead{offline & unless("fileCached"), below("READER")};

/// The conditions that disable an entry offline and for users below a permission level.
Terms needs(const char* level) {
    return {offline, below(level)};
}

// Also disables the entry while the item's essential data is missing. With true and "VIEWER" there
// are three terms: data missing, offline, and below VIEWER. With false and "READER" the offline
// term is dropped, so the entry stays usable without a connection.
Terms getDisableConditions(bool requiresOnline, const char* level) {
    return Terms{when("isEssentialDataMissing")} + (requiresOnline ? needs(level) : Terms{below(level)});
}

// ---- conditions for adding an entry at all

bool isExtendedCommandOn(const Ks::HString& name) {
    // The name completes the flag: "archive" asks for "data-home-show-extended-commands-archive".
    // The flag without a suffix is a separate one, which only getRightPanelContextMenus tests.
    return Ks::FlagsManager::get()->isOn("data-home-show-extended-commands-" + name);
}
bool isOptedIn() {
    return Ks::Utility::isBrightwaterOptInEnabledHub();
}
bool isExtendedCommandsArchiveEnabled() {
    return isExtendedCommandOn("archive");
}
bool isExtendedCommandsVersionEnabled() {
    return isExtendedCommandOn("version") && isOptedIn();
}

// With the flag on, the result is empty, and an empty list of terms never hides anything. With it
// off, a selection of several items hides the entry unless the page itself reports that it can
// open them.
Terms unlessSeveralCanBeOpened() {
    return isExtendedCommandOn("multi-open") ? Terms{} : Terms{several & unless("appHomeMultiOpenEnabled")};
}

// ---- entries

struct Action {
    // Code that filters menus relies on the id as well: getFilteredContextMenu in Panels.cpp
    // recognizes the uploads by the prefix "uploadNew".
    const char* id;
    Wording title;
};

// These objects hold a wording and not the final text, which is only asked for when a menu is
// converted to JSON.
const Action openItem{"openItem", {"MDOpen", "Open"}};
const Action openInWeb{"openInWeb", {"MDOpenOnTheWeb", "Open on the Web"}};
const Action showDetails{"showDetails", {"MDShowDetails", "Details"}};
const Action goTo{"goTo", {"MDGoTo", "Show in location"}};
const Action convert{"createVeltraDesign", {"MDCreateVeltraDesign", "Create Veltra Design"}};
const Action createVersion{"createVersion", {"MDCreateVersion", "Create version"}};
const Action renameItem{"rename", {"MDRename", "Rename"}};
const Action moveItem{"move", {"MDMove", "Move"}};
const Action copyItem{"copy", {"MDCopy", "Copy"}};
const Action share{"share", {"MDShare", "Share"}};
const Action projectMembers{"projectMembers", {"MDProjectMembers", "Project members"}};
const Action permissions{"membersAndPermissions", {"MDMembersAndPermissions", "Members and permissions"}};
const Action cacheItems{"cacheItems", {"MDOfflineCache", "Make available offline"}};
const Action createMilestone{"createMilestone", {"MDCreateMilestone_cp", "Create milestone"}};
const Action uploadNewChange{"uploadNewChange", {"MDUploadNewChange", "Upload new change"}};
const Action uploadNewVersion{"uploadNewVersion", {"MDUploadNewVersion_cp", "Upload new version"}};
const Action showProperties{"showProperties", {"MDProperties", "Properties"}};
const Action removeFromRecent{"removeFromRecent", {"MDRemoveFromRecent", "Remove from Recent"}};
const Action archiveItem{"archiveItem", {"MDArchive", "Archive"}};
// The same title under another id, for the project menus and the toolbar of a content panel in its
// own browser. It copies the title, so it must come after openInWeb.
const Action projectDetails{"projectDetails", openInWeb.title};
const Action leaveProject{"leaveProject", {"MDLeaveProject", "Leave project"}};

// A function and not a constant, because the title depends on a setting that has to be read
// whenever a menu is built. The entry's id doesn't change with it.
Wording getDeleteItemTitle() {
    return Ks::Utility::DeleteWithReference::enabled() ? Wording{"MDMoveToTrash", "Move to Trash"}
                                                       : Wording{"MDDelete", "Delete"};
}

struct Entry {
    // The menus below fill these fields by position, so a new field belongs at the end. In
    // {openInWeb, {}, {...}, true, false}, the last two values are isOffered and showPunchOutIcon.
    Action action;
    // Evaluated by the page. An empty list means that the entry is never hidden or never disabled.
    Terms hide, disable;
    // Decided here while the menu is built. An entry that isn't offered doesn't reach the page,
    // whatever its conditions are.
    bool isOffered = true;
    // Without a value the option is left out of the JSON, which differs from an explicit false.
    std::optional<bool> showPunchOutIcon{};
    bool divider = false;
};
using Group = std::vector<Entry>;
using Menu = std::vector<Group>;

// Shared by the menus for files, folders and projects, so its hide conditions cover all of them:
// files that can't be opened, library projects and mixed selections.
Entry cacheItemsMenuItem() {
    return {cacheItems,
            cannotBeOpened + Terms{when("isLibraryProject"), when("isCacheDisabledForMixedSelection")},
            needs("READER"), isExtendedCommandOn("cache")};
}

// Folders can be copied only if this setting is on. The copy entries of the file menus don't
// depend on it.
Entry copyFolderMenuItem() {
    return {copyItem, {}, needs("VIEWER"), Ks::Utility::selworthCopyMultiSelectEnabled()};
}

// The counterpart of createVersionMenuItem. Both need the "version" flag but the opposite opt-in,
// so a menu that contains both offers at most one: a version on a hub that has opted in, otherwise
// a milestone.
Entry createMilestoneMenuItem() {
    return {createMilestone, {several}, needs("EDITOR"), isExtendedCommandOn("version") && !isOptedIn()};
}

Entry createVersionMenuItem() {
    return {createVersion, {several}, needs("EDITOR"), isExtendedCommandsVersionEnabled()};
}

// Waits for the item's essential data even in menus whose other entries don't, because it uses
// getDisableConditions and not `needs`.
Entry showHistoryMenuItem() {
    return {{"showHistory", {"MDHistory", "History"}},
            {several, notOptedIn},
            getDisableConditions(true, "VIEWER"),
            Ks::FlagsManager::get()->isOn("data-home-show-history-details-page")};
}

// Adds one term for each type, so a file of any listed type hides the entry.
void appendUploadExcludedFileTypeConditions(Terms& terms) {
    for (const Ks::HString& type : getUploadExcludedFileTypes())
        terms.push_back(makeValueCondition("fileType", type, true));
}

// Hides the entry for several items, for ECAD project files and for types that take no upload, and
// also if the page reports a property with the same name as the action's id. `fitsHub` lets the
// two uploads exclude each other: a hub that has opted in gets the new change, any other the new
// version.
Entry uploadMenuItem(const Action& action, bool fitsHub) {
    Terms hide{when(action.id), when("isECADProjectFile"), mixed, several};
    appendUploadExcludedFileTypeConditions(hide);
    return {action, hide, needs("EDITOR"), fitsHub && isExtendedCommandOn("upload-new-change")};
}
Entry uploadNewChangeMenuItem() {
    return uploadMenuItem(uploadNewChange, isOptedIn());
}
Entry uploadNewVersionMenuItem() {
    return uploadMenuItem(uploadNewVersion, !isOptedIn());
}

// ---- menus

Terms getOpenHideConditions() {
    // The last term also applies when several items can be opened. With the multi-open flag on,
    // unlessSeveralCanBeOpened adds nothing, yet a mixed selection still hides the entry.
    return cannotBeOpened + unlessSeveralCanBeOpened() + Terms{several & mixed};
}

// Details and properties exclude each other: the first is hidden without the details page, the
// second with it. Removing an entry needs the additional data, so while online it stays disabled
// until that data is loaded.
Menu getRecentsFileContextMenu() {
    return {{{openItem, unlessSeveralCanBeOpened(), cannotBeRead},
             {openInWeb, {several}, needs("VIEWER")},
             {showDetails, {several, noDetailsPage, notOptedIn}, needs("VIEWER")},
             showHistoryMenuItem(),
             {{"showProperties", {"MDShowProperties", "Properties"}},
              {several, when("isECADProjectFile"), when("homeDetailsPageEnabled")},
              needs("VIEWER")},
             {goTo, {several}, needs("VIEWER")}},
            {uploadNewVersionMenuItem(), uploadNewChangeMenuItem()},
            {createVersionMenuItem(), createMilestoneMenuItem(), cacheItemsMenuItem()},
            {Entry{share, {several}, needs("EDITOR")}},
            {Entry{removeFromRecent,
                   {},
                   Terms{when("workingOnline") & unless("additionalDataLoaded")} + needs("VIEWER")}}};
}

// The project menu for two places that differ only in when opening and the list of members are
// disabled. A controlled project doesn't show the members entry, and a legacy project doesn't show
// the permissions entry. Leaving is hidden from owners, from users whose membership isn't
// "SUCCESSFUL", and for the permission types "ALL_USERS" and "CORP_ADMINS".
Menu projectMenu(const Terms& disableOpen, const Terms& disableMembers) {
    return {{{openItem, {}, disableOpen}, {openInWeb, {}, {below("VIEWER"), offline}, true, false}},
            {cacheItemsMenuItem()},
            {{projectMembers, {when("isControlledProject")}, disableMembers, true, true},
             {permissions, {when("isLegacyProject")}, needs("VIEWER"), true, true}},
            {{archiveItem,
              {when("isLibraryProject")},
              {offline, unless("isManagerOrAdmin")},
              isExtendedCommandsArchiveEnabled(),
              false},
             {leaveProject,
              {when("isControlledProject"), makeValueCondition("membershipStatusInfo", "SUCCESSFUL", false),
               when("ownedByMe"), makeValueCondition("permissionType", "ALL_USERS", true),
               makeValueCondition("permissionType", "CORP_ADMINS", true)},
              needs("VIEWER") + Terms{unless("canLeaveProject")}}}};
}

Menu getProjectNavigationProjectContextMenu() {
    // Opening is never disabled here, while the list of members requires a connection.
    // getFileFolderNavigationProjectContextMenu differs in both: it tests for VIEWER in both
    // entries and for a connection in neither.
    return projectMenu({}, needs("VIEWER"));
}

Menu getProjectNavigationFolderContextMenu() {
    // Deleting a folder has the id "deleteItem" in these menus, but deleting a file has "delete".
    // The title is the same.
    return {{{openItem, {}, {below("VIEWER")}}, {openInWeb, {several}, needs("VIEWER")}},
            {copyFolderMenuItem(), cacheItemsMenuItem()},
            {Entry{{"deleteItem", getDeleteItemTitle()}, {}, needs("EDITOR")}}};
}

// Only the shared entries for history and uploads test for several selected items here. The
// entries written out below don't.
Menu getProjectNavigationFileContextMenu() {
    return {{{openItem, cannotBeOpened, cannotBeRead},
             {openInWeb, {}, needs("VIEWER")},
             {showDetails, {noDetailsPage, notOptedIn}, needs("VIEWER")},
             showHistoryMenuItem(),
             {convert, {unless("isFileConversionSupported")}, needs("EDITOR")}},
            {uploadNewVersionMenuItem(), uploadNewChangeMenuItem()},
            {{copyItem, {}, needs("READER")},
             {moveItem, {}, needs("EDITOR")},
             {{"delete", getDeleteItemTitle()}, {}, needs("EDITOR")}},
            {Entry{share, {foreignDesign}, needs("EDITOR")}}};
}

Menu getFileFolderNavigationProjectContextMenu() {
    return projectMenu({below("VIEWER")}, {below("VIEWER")});
}

Menu getFileFolderNavigationFolderContextMenu() {
    // Opening has no conditions apart from the single selection, so a folder can also be opened
    // offline. Renaming and deleting aren't available in search results.
    return {{{openItem, {several}, {}}, {openInWeb, {several}, needs("VIEWER")}},
            {{renameItem, {several, searching}, needs("EDITOR")}, copyFolderMenuItem(), cacheItemsMenuItem()},
            {Entry{{"deleteItem", getDeleteItemTitle()}, {searching}, needs("EDITOR")}}};
}

// An active search changes this menu: converting, renaming, moving, copying and deleting
// disappear, and goTo, which is hidden otherwise, appears. Several items can be moved or copied
// together as long as the selection isn't mixed.
Menu getFileFolderNavigationFileContextMenu() {
    return {
        {{openItem, getOpenHideConditions(), cannotBeRead},
         {openInWeb, {several}, needs("VIEWER")},
         {showDetails, {several, noDetailsPage, notOptedIn}, needs("VIEWER")},
         showHistoryMenuItem(),
         {showProperties, {several, unless("isVeltraFile"), when("homeDetailsPageEnabled")}, needs("VIEWER")},
         {convert, {unless("isFileConversionSupported"), searching, several}, needs("EDITOR")},
         {goTo, {unless("isSearchActive"), several}, needs("VIEWER")}},
        {uploadNewVersionMenuItem(), uploadNewChangeMenuItem()},
        {{renameItem, {searching, several}, needs("EDITOR")},
         {moveItem, {searching, mixed}, needs("EDITOR")},
         {copyItem, {searching, mixed}, needs("READER")},
         createVersionMenuItem(),
         createMilestoneMenuItem(),
         cacheItemsMenuItem()},
        {Entry{share, {foreignDesign, several}, needs("EDITOR")}},
        {Entry{{"delete", getDeleteItemTitle()}, {searching}, needs("EDITOR")}}};
}

// Opening a sample has no conditions at all. Copying depends on its own flag, is limited to Veltra
// files that aren't ECAD files, and is disabled only offline, without asking for a permission
// level.
Menu getSamplesCommonContextMenu() {
    Menu menu{Group{Entry{openItem, {}, {}}}};
    if (isExtendedCommandOn("copy-samples"))
        menu.push_back({Entry{copyItem, {unless("isVeltraFile"), when("isECADFile")}, {offline}}});
    return menu;
}

// Related items can be configurations, for which details, location and sharing are hidden. The
// menu has neither uploadNewVersion nor createMilestone, so a hub that hasn't opted in gets no
// upload and no version entry here.
Menu getRelationshipsFileContextMenu() {
    return {{{openItem, cannotBeOpened, cannotBeRead},
             {openInWeb, {several}, needs("VIEWER")},
             {showDetails, {noDetailsPage, configuration}, needs("VIEWER")},
             showHistoryMenuItem(),
             {goTo, {several, configuration}, needs("VIEWER")}},
            {uploadNewChangeMenuItem()},
            {createVersionMenuItem(), cacheItemsMenuItem()},
            {Entry{share, {foreignDesign, configuration}, needs("EDITOR")}}};
}

Menu getSearchFileContextMenu() {
    // Unlike `needs`, these conditions also disable the entries while a result lacks its essential
    // data.
    const Terms toView = getDisableConditions(true, "VIEWER"), toEdit = getDisableConditions(true, "EDITOR");
    // Opening a result has its own id but the title of openItem, and it is the one entry written
    // out here that doesn't require a connection. The entry with named fields sets only the
    // divider; isOffered and the icon keep their defaults.
    return {{{{"openSearchResult", openItem.title},
              getOpenHideConditions(),
              getDisableConditions(false, "READER")},
             {.action = openInWeb, .hide = {several}, .disable = toView, .divider = true},
             {showDetails, {several}, toView},
             showHistoryMenuItem(),
             {goTo, {several}, toView}},
            {uploadNewChangeMenuItem()},
            {{createVersion, {several}, toEdit, isExtendedCommandsVersionEnabled()}, cacheItemsMenuItem()},
            {Entry{share, {foreignDesign, several}, toEdit}}};
}

// ---- conversion to JSON

Ks::JSONNode toJson(const Condition& condition) {
    // For example, below("EDITOR") becomes {"when": "minPermissionLevel", "value": "EDITOR", "is":
    // false}.
    Ks::JSONNode json;
    json["when"] = condition.when;
    if (!condition.value.empty())
        json["value"] = condition.value;
    json["is"] = condition.is;
    return json;
}

Ks::JSONNode toJson(const Terms& terms) {
    Ks::JSONNode json;
    // Created even without terms, so the page gets an empty list of alternatives and not a missing
    // key.
    json["or"].makeEmptyArray();
    for (const Term& term : terms) {
        Ks::JSONNode all;
        for (const Condition& condition : term)
            all["and"].push_back(toJson(condition));
        // A term with one condition is written directly, a longer one as an "and" list.
        // cannotBeRead therefore becomes an "or" with two elements: an "and" of offline and not
        // cached, and the plain condition for READER. A term must not be empty, since it would be
        // written without its "and" list.
        json["or"].push_back(term.size() == 1 ? toJson(term.front()) : all);
    }
    return json;
}

Ks::JSONNode toJson(const Entry& entry) {
    Ks::JSONNode json;
    // Refers to the node inside `json`, so the assignments below fill the entry itself.
    const Ks::JSONRef item = json["menuItem"];
    item["title"] = entry.action.title.text();
    item["type"] = "button";
    item["id"] = entry.action.id;
    if (entry.showPunchOutIcon)
        json["options"]["showPunchOutIcon"] = *entry.showPunchOutIcon;
    json["conditions"]["hide"] = toJson(entry.hide);
    json["conditions"]["disable"] = toJson(entry.disable);
    if (entry.divider)
        json["divider"] = true;
    return json;
}

/// A group without offered entries becomes an empty list, which the page's menu leaves out.
Ks::JSONNode toJson(const Menu& menu) {
    // Starts as "[]", as does each group, so that it is a list even if nothing is added.
    Ks::JSONNode json("[]");
    for (const Group& group : menu) {
        Ks::JSONNode entries("[]");
        for (const Entry& entry : group) {
            // Entries are dropped here and not in the menus, so a menu can name every entry it may
            // ever have.
            if (entry.isOffered)
                entries.push_back(toJson(entry));
        }
        json.push_back(entries);
    }
    return json;
}

// The flat format of toolbars and of the content panel's own menus, without the conditions that
// toJson writes for an Entry. Roles restrict the button through "allowedIf"; without roles the key
// is left out.
Ks::JSONNode button(const Action& action, std::initializer_list<const char*> roles = {}) {
    Ks::JSONNode json;
    json["title"] = action.title.text();
    json["id"] = action.id;
    json["type"] = "button";
    for (const char* role : roles)
        json["allowedIf"].push_back(role);
    return json;
}

// The parameter is the button that opens a project on the web, the only difference between the two
// public functions that call this one.
Ks::HString toolbarButtons(const Action& openProjectInWeb) {
    Ks::JSONNode inFolder;
    inFolder.push_back(button({"upload", {"MDUpload", "Upload"}}));
    inFolder.push_back(Ks::JSONNode(R"({"id": "divider", "type": "divider"})"));
    inFolder.push_back(button(projectMembers, {"PROJECT_ADMIN", "EDITOR"}));
    inFolder.push_back(button(permissions, {"PROJECT_ADMIN", "EDITOR"}));

    Ks::JSONNode schema;
    schema["scopeToolbarButtons"].push_back(button({"createProject", {"MDCreateProject", "Create project"}}));
    schema["scopeToolbarButtons"].push_back(button({"joinProject", {"AppHomeJoinProject", "Join project"}}));
    schema["projectToolbarButtons"] = inFolder;
    schema["projectToolbarButtons"].push_back(button(openProjectInWeb, {"PROJECT_ADMIN"}));
    schema["projectToolbarButtons"].push_back(button(leaveProject, {"PROJECT_ADMIN", "EDITOR", "VIEWER"}));
    schema["folderToolbarButtons"] = inFolder;
    return schema.stringify();
}

// ---- the menus of a content panel in its own browser

/// An entry of these menus. The page shows it only if the menu above for the same items also has it, since
/// that one has the conditions. Null if the entry isn't offered now; `list` leaves it out.
using Item = std::optional<Ks::JSONNode>;

// The item is built in either case, because arguments are evaluated before the call. Only its
// place in the list depends on the condition.
Item itemIf(bool isOffered, const Item& item) {
    return isOffered ? item : std::nullopt;
}

// The number becomes part of the id, so separator(2) has the id "separator2". Within one menu the
// numbers must differ to keep the ids unique.
Item separator(int number) {
    Ks::JSONNode json;
    json["id"] = "separator" + std::to_string(number);
    json["type"] = "divider";
    return json;
}

// Changes the node that is passed in, which const doesn't prevent. The callers pass a button made
// just for this call.
Item punchingOut(const Ks::JSONNode& item, bool showsIcon) {
    item["showPunchOutIcon"] = showsIcon;
    return item;
}

Ks::JSONNode list(std::initializer_list<Item> items) {
    Ks::JSONNode json("[]");
    for (const Item& item : items) {
        if (item)
            json.push_back(*item);
    }
    return json;
}

}  // namespace

Ks::HString getRightPanelContextMenus() {
    // Uploading and versions need this flag and their own one with a suffix. Caching and archiving
    // need only their own.
    const bool isExtended = Ks::FlagsManager::get()->isOn("data-home-show-extended-commands");
    const bool hasDetailsPage = isOptedIn() && Ks::FlagsManager::get()->isOn("data-home-detailspage");
    // The items are built once and then placed in several menus. `anyVersion` is the entry that
    // suits the hub regardless of the flags, while `version` below is null if the flags don't
    // allow it.
    const Item open = button(openItem), web = button(openInWeb), details = button(showDetails),
               properties = button(showProperties), location = button(goTo), copy = button(copyItem),
               move = button(moveItem), sharing = button(share), conversion = button(convert),
               trash = button({"delete", getDeleteItemTitle()}),
               anyVersion = button(isOptedIn() ? createVersion : createMilestone);
    const Item cache = itemIf(isExtendedCommandOn("cache"), button(cacheItems));
    const Item version = itemIf(isExtended && isExtendedCommandOn("version"), anyVersion);
    // The hub determines which of the two uploads is listed, in the same way as in
    // uploadNewChangeMenuItem and uploadNewVersionMenuItem.
    const Item upload = itemIf(isExtended && isExtendedCommandOn("upload-new-change"),
                               button(isOptedIn() ? uploadNewChange : uploadNewVersion));
    const auto acrossProjects = [&](bool isRecents) {
        // The separators belong to the entries after them, so a missing entry leaves no gap. With
        // all flags on, the order is 1, upload, 2, version, cache, 3, sharing. Without the
        // extended commands but with caching, it is 1, cache, 3, sharing. With neither, only
        // separator 1 remains before sharing. No number occurs twice, because the 1 before the
        // cache requires that there is no upload.
        return list({open, web, details, itemIf(isRecents, properties), location,
                     itemIf(upload.has_value(), separator(1)), upload,
                     itemIf(version.has_value(), separator(2)), version,
                     itemIf(cache && !isExtended, separator(1)), cache,
                     separator(isExtended || cache ? 3 : 1), sharing, itemIf(isRecents, separator(4))});
    };
    // Serves both project menus below. The icon settings repeat those of projectMenu: off for
    // opening on the web, on for members and permissions.
    const Ks::JSONNode project =
        list({open, punchingOut(button(projectDetails, {"PROJECT_ADMIN"}), false), separator(1),
              punchingOut(button(projectMembers, {"PROJECT_ADMIN", "EDITOR"}), true), cache, separator(2),
              punchingOut(button(permissions, {"PROJECT_ADMIN", "EDITOR"}), true), separator(3),
              itemIf(isExtendedCommandsArchiveEnabled(), button(archiveItem, {"PROJECT_ADMIN"})),
              button(leaveProject, {"PROJECT_ADMIN", "EDITOR", "VIEWER"})});

    Ks::JSONNode menus;
    menus["recentContextMenu"] = acrossProjects(true);
    // Lists the details only if the hub and the flag allow them. The other menus list them
    // regardless and leave hiding them to the conditions.
    menus["fileContextMenu"] = list({open, web, itemIf(hasDetailsPage, details), properties, location,
                                     separator(1), upload, conversion, separator(2), move, copy, version,
                                     cache, separator(3), sharing, separator(4), trash});
    // An object with named groups and not a list, which is why getFilteredContextMenu returns it
    // unchanged. A group stays in place as an empty list if its entries aren't offered, such as
    // the one for uploads.
    const Ks::JSONRef header = menus["detailsHeaderContextMenu"];
    header["primary-actions-group"] = list({open, web, location});
    header["management-actions-group"] = list({upload});
    header["part-name-actions-group"] = list({move, copy, version, cache});
    header["utility-actions-group"] = list({sharing});
    header["trash-actions-group"] = list({trash, button(removeFromRecent)});
    menus["folderContextMenu"] = list({open, web, itemIf(Ks::Utility::selworthCopyMultiSelectEnabled(), copy),
                                       separator(1), cache, separator(2), trash});
    menus["projectContextMenu"] = project;
    menus["projInProjNavContextMenu"] = project;
    menus["fileInProjNavContextMenu"] =
        list({open, web, details, separator(1), copy, move, trash, separator(2), sharing});
    menus["fileInDetailsPageContextMenu"] = list({open, web, sharing, conversion});
    // Lists `anyVersion`, so the flags for the extended commands don't remove the entry from this
    // menu.
    menus["usedInContextMenu"] =
        list({open, web, details, location, separator(1), anyVersion, cache, separator(2), sharing});
    menus["searchContextMenu"] = acrossProjects(false);
    return menus.stringify();
}

Ks::HString getContextMenuSchema() {
    // Holds functions and not finished menus, so every call reads the flags and the hub's opt-in
    // again. A new menu needs one more row.
    const std::tuple<const char*, const char*, Menu (*)()> menus[] = {
        {"recents", "file", getRecentsFileContextMenu},
        {"projectNavigation", "project", getProjectNavigationProjectContextMenu},
        {"projectNavigation", "folder", getProjectNavigationFolderContextMenu},
        {"projectNavigation", "file", getProjectNavigationFileContextMenu},
        {"fileFolderNavigation", "project", getFileFolderNavigationProjectContextMenu},
        {"fileFolderNavigation", "folder", getFileFolderNavigationFolderContextMenu},
        {"fileFolderNavigation", "file", getFileFolderNavigationFileContextMenu},
        {"samples", "common", getSamplesCommonContextMenu},
        {"relationships", "file", getRelationshipsFileContextMenu},
        {"search", "file", getSearchFileContextMenu}};
    Ks::JSONNode schema;
    // Rows with the same section add to one object: "projectNavigation" ends up with "project",
    // "folder" and "file".
    for (const auto& [section, kind, menu] : menus)
        schema[section][kind] = toJson(menu());
    return schema.stringify();
}

Ks::HString getToolbarButtonsSchema() {
    // The project's web button has the id "openInWeb" here and "projectDetails" in
    // getToolbarButtons, with the same title.
    return toolbarButtons(openInWeb);
}

Ks::HString getToolbarButtons() {
    return toolbarButtons(projectDetails);
}

const std::vector<Ks::HString>& getUploadExcludedFileTypes() {
    // Built at the first call and then kept, so the reference stays valid, but formats that the
    // recognizer learns later aren't added.
    static const std::vector<Ks::HString> types = [] {
        std::vector<Ks::HString> all{"ZPT",     "V2D", "X_T",        "X_B",     "LUTO", "STP", "STEP", "STE",
                                     "GQA",     "GQO", "SLDPRT",     "SLDASM",  "SKP",  "SAT", "SAB",  "PRT",
                                     "OBJ",     "NEU", "IGS",        "IGE",     "IGES", "ZAM", "G",    "KVQ",
                                     "QHR",     "QHN", "CATProduct", "CATPart", "ASM",  "3MF", "3DM",  "STL",
                                     "PentraX", "IFC", "SCH",        "BRD"};
        // Adds the formats that the application translates, so that a new one needs no entry above.
        const auto patterns = Ks::toQString(Ks::TranslatorFileRecognizer().fileExtensions()).split(';');
        // Expects patterns such as "*.step": mid(2) drops the "*.", and the rest becomes "STEP",
        // which is already listed and isn't added again.
        for (const QString& pattern : patterns) {
            const Ks::HString type = pattern.mid(2).toUpper().toStdString();
            // Also finds types added by an earlier pass of this loop. Each type becomes a
            // condition of every upload entry, so a duplicate would only lengthen the menus.
            if (std::ranges::count(all, type) == 0)
                all.push_back(type);
        }
        return all;
    }();
    return types;
}

// Compares the type as it is passed, without changing its case or removing a dot, so callers must
// use the form of the list, such as "STEP".
bool isUploadExcludedFileType(std::string_view type) {
    return std::ranges::count(getUploadExcludedFileTypes(), type) > 0;
}

}  // namespace Ku::Commands::HomeTabSchemas
