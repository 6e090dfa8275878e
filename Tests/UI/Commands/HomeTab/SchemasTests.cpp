/*
 * Checks the JSON that tells the Home tab's pages which menus, buttons, columns and texts to show.
 * The schemas come as text from plain functions that depend on global flags and options, so the
 * tests set a flag, fetch the schema again and compare. The helpers shorten a schema to a line of
 * ids or a number, which keeps the expectations readable. Some entries are also compared as whole
 * text, since pages read exactly these members.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

using namespace Ks;
using namespace Ku::Commands::HomeTabSchemas;

namespace {

/// The ids of a menu's entries, with "|" after each group.
std::string outline(const char* section, const char* kind) {
    // Groups without entries still add their "|". So "goTo |||share |" means a group that ends
    // with goTo, two empty groups, and a group with share.
    std::string text;
    for (const JSONRef& group : JSONNode(getContextMenuSchema())[section][kind].children()) {
        for (const JSONRef& entry : group.children())
            text += entry["menuItem"]["id"].asHString() + " ";
        text += "|";
    }
    return text;
}

// Joins the values of one member, with "|" after each. An empty list gives an empty text.
std::string each(const JSONRef& list, const char* key) {
    std::string text;
    for (const JSONRef& element : list.children())
        text += element[key].asHString() + "|";
    return text;
}

// Counts the strings at all depths of the JSON. Only values count, not the names of members.
int countTexts(const JSONRef& json) {
    int count = json.isString();
    for (const JSONRef& child : json.children())
        count += countTexts(child);
    return count;
}

}  // namespace

TEST(HomeTabSchemas, FlagsAndTheHubDecideWhichEntriesAMenuHas) {
    EXPECT_EQ(outline("recents", "file"),
              "openItem openInWeb showDetails showHistory showProperties goTo "
              "|uploadNewChange |createVersion cacheItems |share |removeFromRecent |");
    Utility::isBrightwaterOptInEnabledHub.set(false);
    EXPECT_EQ(
        outline("fileFolderNavigation", "file"),
        "openItem openInWeb showDetails showHistory showProperties createVeltraDesign goTo |uploadNewVersion "
        "|rename move copy createMilestone cacheItems |share |delete |");

    // Turns off the optional entries. Their groups stay in the schema even if they are left empty,
    // so the positions of the other groups do not move.
    for (const char* flag :
         {"cache", "version", "upload-new-change", "archive", "multi-open", "copy-samples"})
        FlagsManager::get()->set(HString("data-home-show-extended-commands-") + flag, false);
    FlagsManager::get()->set("data-home-show-history-details-page", false);
    Utility::selworthCopyMultiSelectEnabled.set(false);
    EXPECT_EQ(outline("search", "file"), "openSearchResult openInWeb showDetails goTo |||share |");
    EXPECT_EQ(outline("projectNavigation", "project"),
              "openItem openInWeb ||projectMembers membersAndPermissions |leaveProject |");
    EXPECT_EQ(outline("projectNavigation", "folder"), "openItem openInWeb ||deleteItem |");
    EXPECT_EQ(outline("samples", "common"), "openItem |");
    EXPECT_EQ(JSONNode(getContextMenuSchema())["search"]["file"][0][0]["conditions"]["hide"]["or"].size(),
              4u);
}

TEST(HomeTabSchemas, EntriesAreWrittenAsPagesReadThem) {
    const JSONNode schema(getContextMenuSchema());
    // The comparison is by text, so the order of the members counts too.
    EXPECT_EQ(
        schema["recents"]["file"][0][0].stringify(),
        R"({"menuItem":{"title":"Open","type":"button","id":"openItem"},"conditions":{"hide":{"or":[]},)"
        R"("disable":{"or":[{"and":[{"when":"workingOnline","is":false},{"when":"fileCached","is":false}]},)"
        R"({"when":"minPermissionLevel","value":"READER","is":false}]}}})");
    EXPECT_EQ(schema["projectNavigation"]["project"][0][1]["options"].stringify(),
              R"({"showPunchOutIcon":false})");
    EXPECT_TRUE(schema["search"]["file"][0][1]["divider"].asBool());
    // A condition that is added to this entry or dropped from it has to change this number.
    EXPECT_EQ(schema["recents"]["file"][1][0]["conditions"]["hide"]["or"].size(), 40u);
    EXPECT_TRUE(isUploadExcludedFileType("CATPart"));
    EXPECT_FALSE(isUploadExcludedFileType("step"));

    const JSONNode toolbars(getToolbarButtonsSchema());
    EXPECT_EQ(each(toolbars["folderToolbarButtons"], "id"),
              "upload|divider|projectMembers|membersAndPermissions|");
    EXPECT_EQ(toolbars["projectToolbarButtons"][4]["allowedIf"].stringify(), R"(["PROJECT_ADMIN"])");

    Utility::isVersionRebrandingEnabled.set(false);
    EXPECT_EQ(
        JSONNode(getRecentsTableSchema(true))["schema"][0].stringify(),
        R"({"propertyId":"milestone","title":"Milestone","dataType":2,"isSortable":false,"displayGroup":"PIM",)"
        R"("headerDataType":2,"isAvailable":false,"gridData":{"displayOrder":1,"displayType":"ICON"},)"
        R"("tooltip":"Milestone","headerIcon":"standard","width":64})");
    // The second column for samples must equal the last column for other folders, whatever number
    // of columns those have.
    const JSONNode columns(getFilesFolderOfflineSchema(true));
    EXPECT_EQ(JSONNode(getFilesSampleFolderOfflineSchema())[1].stringify(),
              columns[columns.size() - 1].stringify());
}

TEST(HomeTabSchemas, MilestonesCanBeCalledVersions) {
    Utility::isVersionRebrandingEnabled.set(false);
    // Fetches the strings again at each call, so the same lambda shows the effect of the flag
    // before and after it changes.
    const auto warning = [] {
        return JSONNode(getHomeTabLocalizedStrings())["bannerStrings"]["deleteSingleRefWarning"].asHString();
    };
    // A text that is added or dropped anywhere in these strings has to change this number.
    EXPECT_EQ(countTexts(JSONNode(getHomeTabLocalizedStrings())), 97);
    EXPECT_THAT(warning(), testing::StartsWith("A version of %1%"));
    EXPECT_EQ(JSONNode(getRecentFilterSchema())[2]["options"].size(), 4u);

    Utility::isVersionRebrandingEnabled.set(true);
    EXPECT_THAT(warning(), testing::StartsWith("A change of %1%"));
    EXPECT_EQ(each(JSONNode(getFilesFolderOfflineSchema(true)), "tooltip"),
              "Name|Versions may not be accurate while offline|Owner Name|Size|Date modified|");
    // With the flag on, two choices remain of the four above.
    EXPECT_EQ(each(JSONNode(getRecentFilterSchema())[2]["options"], "displayValue"), "Version|Revision|");
    EXPECT_EQ(JSONNode(getMilestoneLocalizedStrings())["REVISION_MILESTONE"].asHString(), "Revision");
}

TEST(HomeTabSchemas, NewOffersTheDefaultKindFirst) {
    // A space divides the default kind from the others. "design| " therefore means that design is
    // the default and that the list of others is empty.
    const auto choices = [] {
        const JSONRef options = JSONNode(getNewDocumentTypes())["newFileOptions"];
        return each(options["defaultFileType"], "id") + " " + each(options["otherFiletypes"], "id");
    };
    EXPECT_EQ(JSONNode(getNewDocumentTypes())["newFileOptions"].stringify(), "{}");
    AssemblyUtility::assemblyExperienceModeEnabled.set(false);
    EXPECT_EQ(choices(), "design| ") << "no other kind of design is installed";
    // Creating these types is enough for their kinds to be offered in the next list, so they must
    // be created after the check above.
    const AssetType design("VoltariProjectDocAssetType", L"", {}, false),
        library("VoltariLbrDocAssetType", L"", {}, false);
    EXPECT_EQ(choices(), "design| electronicsDesign|electronicsLibrary|");
    // The chosen default leaves the list of others, and design, which was the default before,
    // joins that list at its end.
    GeneralOptionGroup::get()->defaultDocumentType(1);
    EXPECT_EQ(choices(), "electronicsDesign| electronicsLibrary|design|");
}
