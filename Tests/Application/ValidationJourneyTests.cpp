#include "Platform/Base/Files.h"
#include "Tests/Application/Veltra.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

/// Collects lines for one run of the program, and the output that they must produce.
class ValidationJourney : public testing::Test {
protected:
    void steps(const QStringList& more) { lines += more; }
    void page(const QString& name, const QString& gherkin) {
        lines << "Test.Page " + name + " \"" + gherkin + "\"";
    }
    void accept(const QString& request) {
        lines << "-Test.Validate " + request << "Test.AcceptResult"
              << "Test.Validate " + request;
    }
    void passes(const QString& request) { lines << "Test.Validate " + request; }
    void fails(const QString& request, const std::string& reason) {
        lines << "-Test.Validate " + request;
        reasons.push_back(reason);
    }
    void run() const {
        const auto outcome = Tests::execute(lines, data);
        ASSERT_EQ(outcome.status, 0) << outcome.output << outcome.errors;
        for (const std::string& reason : reasons)
            EXPECT_THAT(outcome.output + outcome.errors, HasSubstr(reason));
    }

    const std::filesystem::path data = Tests::newFolder();
    QStringList lines{"Test.Switch isZeroDocTestingEnabled on", "Test.Mode testing on"};
    std::vector<std::string> reasons;
};

TEST_F(ValidationJourney, the_home_tab_and_the_guide) {
    steps({"Commands.Start CloseAllDocumentsCommand"});
    page("veltra-home-tab",
         "When I click 'Projects'; And I double-click 'Workshop'; Then I should see 'new-folder-button'");
    passes("ZeroDoc true true 0");
    fails("ZeroDoc true false 2",
          "Expected homeTabShown=false, but actual=true. Expected documentCount=2, but actual=0. ");
    accept("UDAComponent a veltra-home-tab");
    accept("HomeTabBulkQuery a items");
    passes("AppHomeTest veltra-home-tab new-folder-button isDisplayed true");
    fails("AppHomeTest veltra-home-tab current-location value Elsewhere", "not \"Elsewhere\"");
    fails("AppHomeTest veltra-side-panel a value b", "has no page 'veltra-side-panel'");
    page("veltra-home-tab",
         "When I click 'new-folder-button'; And I type 'Drafts' into 'dialog-field'; "
         "And I press 'Enter'; Then I should see 'Drafts'");
    fails("HomeTabBulkQuery a items", "new: <item value=\"Drafts\">");
    fails("HomeTabBulkQuery a nonsense", "no query");
    page("veltra-home-tab", "When I click 'Recent'; Then I should not see 'new-folder-button'");
    fails("UDAComponent a veltra-home-tab", "DataElement.value is \"\", it was \"New Folder\"");

    steps({"Document.Create VeltraAssetType", "KTestWebLogsValidator.SpyOn VeltraGuideAPIEntrypoint"});
    fails("VeltraGuideVisibilityValidator a /VeltraGuide", "VeltraGuide should be visible");
    steps({"Commands.Start GuideOpenCommand", "VeltraGuide.WaitVeltraGuide 60"});
    passes("VeltraGuideVisibilityValidator a /VeltraGuide");
    passes("VeltraGuideVisibilityValidator a /NewInsigthsNotification /NotVisible");
    passes("WebLogsValidator a VeltraGuideAPIEntrypoint");
    const auto broken = data / "broken.html";
    Ks::FileUtil::writeFile(broken, "<script>console.warn('odd'); console.error('broken')</script>");
    steps({"VeltraGuide.LoadUrl file://" + QString::fromStdString(broken.string()),
           "Transcripting.WaitWithEvents 15"});
    fails("WebLogsValidator a VeltraGuideAPIEntrypoint", "Got '1' errors from browser's console.");
    steps({"KTestWebLogsValidator.ClearAll"});
    fails("WebLogsValidator a VeltraGuideAPIEntrypoint", "is not registered in KTestsWebLogsCollector");
    run();
}

TEST_F(ValidationJourney, the_pages_of_a_design) {
    const QString table = QString::fromStdString((data / "parts.csv").string());
    steps({"Dashboard.OpenAttachmentCmd urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e04"});
    fails("CDEMaterializedBomValidator loaded /Vcdr", "to compare with");
    steps({"Test.AcceptResult", "Commands.Start PartsListCommand", "Test.Answer " + table});
    page("materialized-bom", "Then I should see 'Lamp Arm'; When I click 'Export'; And I list the items");
    fails("CDEMaterializedBomValidator loaded /Vcdr", "data.load_success is \"true\"");
    accept("CDEMaterializedBomValidator export /Export");
    accept("CDEMaterializedBomValidator selection /CadSelection");
    // The export asks for a file and gets no answer.
    steps(
        {"-Test.Page materialized-bom \"When I click 'Lamp Base'; And I click 'Export'; And I list the "
         "items\""});
    fails("CDEMaterializedBomValidator selection /CadSelection",
          "number_of_CAD_selections is \"1\", it was \"0\"");
    fails("CDEMaterializedBomValidator export /Export", "data.download_link is \"\"");

    const auto numberNewDesign = [this](const QString& button) {
        steps({"Document.Create VeltraAssetType", "Document.Rename Arm",
               "Commands.Start DesignPropertiesCommand"});
        page("properties", "When I click '" + button + "'; Then '" + button +
                               "' should be disabled; When I click 'Copy'; And I list the items");
    };
    numberNewDesign("Assign Item Number");
    accept("CDEProperties a /assignItemNumber");
    numberNewDesign("Assign Item Number");
    passes("CDEProperties a /assignItemNumber");
    fails("CDEProperties a /propertiesDialog", "PN-000002");
    numberNewDesign("Quick Release");
    fails("CDEProperties a /quickRelease", "Released");

    fails("ExtensionManagerBulkQuery a items", "Unable to get browser instance");
    steps({"Commands.Start ShowExtensionManagerCommand"});
    passes("ExtensionManagerValidator \"Then I should see 'Veltra Commands'; And I should see 'Loaded'\"");
    accept("ExtensionManagerBulkQuery a items");

    steps({"Dashboard.SaveCmd First Arm", "AssetMgt.MarkDirty", "Dashboard.SaveCmd Second",
           "Commands.Start ShowHistoryCmd"});
    page("history-v2", "Then I should see 'Second'");
    accept("CDEComponent a history-v2");
    steps({"AssetMgt.MarkDirty", "Dashboard.SaveCmd Third"});
    page("history-v2", "Then I should see 'Third'");
    fails("CDEComponent a history-v2", R"(new: <DataItem time="ItemDate" version="V3" description="Third")");
    run();
    EXPECT_THAT(
        Ks::FileUtil::readTextFile(table.toStdString()).value_or(""),
        AllOf(HasSubstr(R"("Name","Quantity","Part Number")"), HasSubstr(R"("Lamp Base","1","VS-1001")")));
}

}  // namespace
