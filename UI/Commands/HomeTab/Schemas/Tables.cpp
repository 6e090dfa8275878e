/*
 * Describes the columns of the file tables and the filters of the recent files as JSON text. A
 * column starts as a `Column` value, `describe` turns it into a node, `finish` adds what depends
 * on the connection, and `markSecondary` changes the last column once the list is complete. The
 * offline tables take this path through `offlineTable`; the table of recent files repeats the
 * steps itself because its columns carry more properties. The filters are built separately, from
 * groups with lists of options.
 */
#include "UI/Commands/HomeTab/Schemas/Schemas.h"
#include "UI/Commands/HomeTab/Schemas/Wording.h"

#include <optional>

namespace Ku::Commands::HomeTabSchemas {

namespace {

/// The kinds of cells. The page shows a person like a text.
enum class Cell { text = 0, icon = 2, date = 3, person = 4 };
// Gives the fifth value in the column lists a readable name; columns without it fall back to not
// sortable.
constexpr bool sortable = true;

// The lists below fill this by position, so a change in the order of the members changes their
// meaning. A tooltip can only follow an explicit `isSortable`, which is why the owner columns
// spell out `false`.
struct Column {
    const char* propertyId;
    Wording title;
    Cell cell;
    int width;
    bool isSortable = false;
    /// Null if the tooltip is the same as the title.
    const char* tooltip = nullptr;
};

/// Returns a column's description without the tooltip and the width, which `finish` adds.
Ks::JSONNode describe(const Column& column, std::optional<bool> isAvailable = {}) {
    Ks::JSONNode json;
    json["propertyId"] = column.propertyId;
    json["title"] = column.title.text();
    // The page gets the number of the enumerator, so the values of `Cell` are part of the format
    // and can't be renumbered here alone.
    json["dataType"] = int(column.cell);
    json["isSortable"] = column.isSortable;
    json["displayGroup"] = column.cell == Cell::icon ? "PIM" : "general";
    // Only the cells hold persons, the header is plain text: an owner column of kind `person` gets
    // "dataType" 4 but "headerDataType" 0. For the other kinds both numbers are equal.
    json["headerDataType"] = int(column.cell == Cell::person ? Cell::text : column.cell);
    // Tests whether a value was given, not whether it is true. An explicit false is written, while
    // the offline tables pass nothing and have no such property.
    if (isAvailable)
        json["isAvailable"] = *isAvailable;
    return json;
}

/// Adds the tooltip and the width. Offline, the milestones' column warns that it may be out of date.
void finish(const Ks::JSONNode& json, const Column& column, bool online) {
    const Wording& title = column.title;
    // The tooltip has its own key, derived from the title's. "FilesFolder_Owner_Column" becomes
    // "FilesFolder_Owner_Column_Tooltip" with "Owner Name" as its English text; a column without a
    // tooltip uses its English title instead.
    const Wording plain{title.key + "_Tooltip", column.tooltip ? column.tooltip : title.english,
                        title.rebranded};
    const Wording warning{title.key + "_Tooltip_Offline", "Milestones may not be accurate while offline",
                          "Versions may not be accurate while offline"};
    json["tooltip"] = (column.cell == Cell::icon && !online ? warning : plain).text();
    if (column.cell == Cell::icon)
        json["headerIcon"] = online ? "standard" : "offline";
    json["width"] = column.width;
}

/// On a card, the last column is shown below the name.
void markSecondary(const Ks::JSONRef& columns) {
    // Needs at least one column, since the index is the size minus one. It must run after the last
    // column was added, or it would mark the wrong one.
    columns[columns.size() - 1]["gridData"]["displayType"] = "SECONDARY";
}

Ks::HString offlineTable(std::initializer_list<Column> columns, bool withCaption = true) {
    Ks::JSONNode table("[]");
    for (const Column& column : columns) {
        const Ks::JSONNode json = describe(column);
        // The table is an offline one by definition, so an icon column gets the warning and the
        // "offline" header icon here.
        finish(json, column, false);
        table.push_back(json);
    }
    if (withCaption)
        markSecondary(table);
    return table.stringify();
}

// These two columns are shared by the folder tables. They hold keys and English texts; the text
// for the page is looked up when a table is built.
const Column nameColumn{"name", {"FilesFolder_Name_Column", "Name"}, Cell::text, 267, sortable};
const Column modifiedColumn{
    "lastModifiedTime", {"FilesFolder_LastModifiedDate_Column", "Date modified"}, Cell::date, 167, sortable};

struct FilterOption {
    const char* value;
    Wording title;
    const char* icon = nullptr;
};

Ks::JSONNode filterOptions(const std::vector<FilterOption>& options) {
    // Starts as an array, so that a group without options, such as the file types, gets "[]".
    Ks::JSONNode list("[]");
    for (const FilterOption& option : options) {
        Ks::JSONNode json;
        json["filterValue"] = option.value;
        json["displayValue"] = option.title.text();
        if (option.icon)
            json["icon"] = option.icon;
        // The view makes this a comparison of characters rather than of pointers. Only an option
        // with the value "all" starts selected: in the date group that is "All", and the milestone
        // group starts with none.
        json["selected"] = option.value == std::string_view("all");
        list.push_back(json);
    }
    return list;
}

Ks::JSONNode filterGroup(const char* id, const Wording& title, const char* type,
                         const std::vector<FilterOption>& options) {
    Ks::JSONNode group;
    group["groupId"] = id;
    group["displayValue"] = title.text();
    group["type"] = type;
    group["options"] = filterOptions(options);
    return group;
}

// Doesn't use `filterGroup`, because this group also has a disabled state and a choice between two
// sets of options.
Ks::JSONNode milestoneFilterGroup() {
    const Wording standard{"Recents_MilestoneStandard_Filter_Option", "Milestone", "Version"};
    const Wording revision{"Recents_RevisionLatest_Filter_Option", "Revision Milestone", "Revision"};
    const Wording oldStandard{"Recents_MilestoneStandardOld_Filter_Option", "Historical Milestone"};
    const Wording oldRevision{"Recents_HistoricalRevisionMilestone_Filter_Option",
                              "Historical Revision Milestone"};
    Ks::JSONNode group;
    group["groupId"] = "milestones";
    group["type"] = "checkBox";
    group["disabled"] = true;
    group["disabledTooltip"] =
        localizedString("Recents_Milestones_Filter_Group_Disabled_Tooltip", "Not available offline");
    group["displayValue"] =
        Wording{"Recents_Milestones_Filter_Group", "Milestones", "Revisions/Versions"}.text();
    // The two sets differ in their values, not just in their titles. With the rebranding there are
    // "standard" and "revision"; without it each is split into latest and old, which gives four
    // values. Code that evaluates the chosen filter has to know both sets.
    group["options"] =
        Ks::Utility::isVersionRebrandingEnabled()
            ? filterOptions({{"standard", standard, "version"}, {"revision", revision, "revision"}})
            : filterOptions({{"standard_latest", standard, "standard_latest"},
                             {"standard_old", oldStandard, "standard_old"},
                             {"revision_latest", revision, "revision_latest"},
                             {"revision_old", oldRevision, "revision_old"}});
    return group;
}

}  // namespace

// The date is the last column, so it becomes the caption on a card if `withCaption` is set. A
// column added after it would take over that role.
Ks::HString getFilesFolderOfflineSchema(bool withCaption) {
    return offlineTable(
        {nameColumn,
         {"milestone", {"FilesFolder_Milestone_Column", "Milestone", "Version"}, Cell::icon, 64},
         {"createdBy", {"FilesFolder_Owner_Column", "Owner"}, Cell::person, 167, false, "Owner Name"},
         {"size", {"FilesFolder_Size_Column", "Size"}, Cell::text, 167},
         modifiedColumn},
        withCaption);
}

Ks::HString getFilesSampleFolderOfflineSchema() {
    return offlineTable({nameColumn, modifiedColumn});
}

Ks::HString getSamplesProjectSchema() {
    return offlineTable(
        {{"name", {"Samples_Name_Column", "Name"}, Cell::text, 273, sortable},
         {"description", {"Samples_description_Column", "Description"}, Cell::text, 811, sortable}});
}

Ks::HString getRecentsTableSchema(bool online) {
    const Column columns[] = {
        {"milestone", {"Recents_Milestone_Column", "Milestone", "Versions and Revisions"}, Cell::icon, 64},
        {"location", {"Recents_Location_Column", "Location"}, Cell::text, 267, sortable},
        {"ownerFullName", {"Recents_Owner_Column", "Owner"}, Cell::text, 267, false, "Owner Name"},
        {"lastModifiedDate", {"Recents_LastModifiedDate_Column", "Date modified"}, Cell::date, 267, sortable},
        {"lastOpenedDate", {"Recents_LastOpenedDate_Column", "Last opened"}, Cell::date, 267, sortable}};
    Ks::JSONNode table;
    // Refers to the array inside `table`, so columns added through it end up in the result.
    const Ks::JSONRef schema = table["schema"];
    for (const Column& column : columns) {
        // The milestone column is reported as not available even when `online` is true; the
        // connection only affects its tooltip and header icon.
        const Ks::JSONNode json = describe(column, column.cell != Cell::icon);
        if (column.cell == Cell::icon)
            json["gridData"] = Ks::JSONNode(R"({"displayOrder": 1, "displayType": "ICON"})");
        finish(json, column, online);
        schema.push_back(json);
    }
    // Both marks go to "Last opened", the last column, and thus depend on the order of the list
    // above.
    schema[schema.size() - 1]["gridDisplayType"] = 1;
    markSecondary(schema);
    // Must be the "propertyId" of one of the columns above.
    table["defaultSortColumnId"] = "lastOpenedDate";
    table["defaultSortOrder"] = "desc";
    return table.stringify();
}

Ks::HString getRecentFilterSchema() {
    Ks::JSONNode groups("[]");
    groups.push_back(
        filterGroup("date_modified", {"Recents_DateModified_Filter_Group", "Date modified"}, "radioBox",
                    {{"all", {"Recents_All_Filter_Option", "All"}},
                     {"today", {"Recents_Today_Filter_Option", "Today"}},
                     {"last_week", {"Recents_LastWeek_Filter_Option", "Last Week"}},
                     {"last_month", {"Recents_LastMonth_Filter_Option", "Last Month"}},
                     {"last_three_month", {"Recents_LastThreeMonths_Filter_Option", "Last 3 Months"}}}));
    // The page itself adds the types of the files in the list.
    groups.push_back(
        filterGroup("mimeType", {"Recents_FileType_Filter_Group", "File Types"}, "checkBox", {}));
    groups.push_back(milestoneFilterGroup());
    return groups.stringify();
}

}  // namespace Ku::Commands::HomeTabSchemas
