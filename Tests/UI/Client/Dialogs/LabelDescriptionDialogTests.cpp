/*
 * Checks what the save dialog for a label hands back through its reference arguments. The
 * fixture's ask() makes a document, runs the dialog on it and keeps the results in its fields.
 * Since ask() blocks until the dialog ends, the tests prepare the user's part beforehand, either
 * as Test.Dialog steps or as a timer callback.
 */
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"

#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Tests/Support/TestSupport.h"

#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QPushButton>

namespace {

class LabelDescription : public testing::Test {
protected:
    // Returns whether the user chose to save. The fields are passed in as they stand, so what a
    // test sets before the call is the dialog's input.
    bool ask() {
        Ks::Status status;
        Ks::Document* document = Ks::DocumentMgr::get()->create(Ks::AssetSDK::assetType(Ks::veltraAssetType),
                                                                status, L"Bracket <1>");
        Ks::ConfigurationTable::markConfigured(*document, isConfigured);
        const bool save = Ku::LabelDescriptionDialog::getDescriptionAndMilestoneForLabel(
            document, description, milestone, isMilestone, isDefaultName, documents, L"User Saved", L"",
            false);
        // Read before close(), after which `document` must not be used. The tests need it as the
        // key into `documents`.
        lineage = document->lineageId();
        document->close();
        return save;
    }
    Ks::IString description, milestone, lineage;
    bool isMilestone = false, isDefaultName = false, isConfigured = false;
    std::map<Ks::IString, bool> documents;
};

TEST_F(LabelDescription, AnswersWhatWasTypedAndWhoseMilestoneItIs) {
    // The steps are carried out in this order. The name of the milestone comes after the click
    // that asks for one.
    Tests::run(L"Test.Dialog description \"Longer arm\"");
    Tests::run(L"Test.Dialog milestone click");
    Tests::run(L"Test.Dialog milestoneName \"For review\"");
    Tests::run(L"Test.Dialog save click");
    ASSERT_TRUE(ask());
    EXPECT_EQ(description, L"Longer arm");
    EXPECT_TRUE(isMilestone);
    EXPECT_EQ(milestone, L"For review");
    EXPECT_FALSE(isDefaultName);
    EXPECT_EQ(documents, (std::map<Ks::IString, bool>{{lineage, true}}));
}

TEST_F(LabelDescription, IsNotAskedForAMilestoneUnlessWanted) {
    Tests::run(L"Test.Dialog save click");
    ASSERT_TRUE(ask());
    EXPECT_TRUE(description.empty());
    EXPECT_FALSE(isMilestone);
    // operator[] adds a false entry if there is none, so this accepts both a missing document and
    // one marked false.
    EXPECT_FALSE(documents[lineage]);
}

TEST_F(LabelDescription, OffersNoMilestoneOfAConfiguredDesign) {
    isConfigured = true;
    bool isOffered = true;
    // Fires in the dialog's own event loop, once ask() has opened it. The button is clicked here
    // as well, because no script steps are waiting to close the dialog.
    QTimer::singleShot(0, [&] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        isOffered = dialog->findChild<QCheckBox*>("milestone")->isEnabled();
        dialog->findChild<QPushButton*>("save")->click();
    });
    EXPECT_TRUE(ask());
    EXPECT_FALSE(isOffered);
    EXPECT_TRUE(documents.empty());
}

TEST_F(LabelDescription, CancelledOrUnansweredMeansNoSave) {
    Tests::run(L"Test.Dialog cancel click");
    EXPECT_FALSE(ask());
    // No step is left for this second dialog, which must count as a refusal rather than wait.
    EXPECT_FALSE(ask());
}

}  // namespace
