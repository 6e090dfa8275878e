/*
 * Tests the save dialog in two ways. With ask(), a test queues widget steps in the shared
 * DialogScript, runs SaveFileDialog::saveDialog to its end and checks the returned code and what
 * the dialog wrote into question. Where states in between matter, a test creates a
 * QTSaveFileOptions panel itself, finds child widgets by object name and polls with waitUntil,
 * because the folder content arrives while the panel is already visible. The browser, the script
 * and the scripted answers are reached through get() and outlive a test, so the fixture sets the
 * starting folders before each test and empties both queues afterwards.
 */
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Tests/UI/Commands/Support/ProjectTest.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandContext.h"

#include <QtCore/QRegularExpression>
#include <QtTest/QTest>

using namespace Ku;
using namespace Ks;
using Intent = SaveDialogSubdialogIntent;

namespace {

class SaveFileDialogTest : public Tests::ProjectTest {
protected:
    // The base class must run first, since the project's root folder id is needed for the browser
    // path. A path with one entry makes the root folder the current one, which is where a cloud
    // save goes by default.
    void SetUp() override {
        ProjectTest::SetUp();
        CloudBrowser::Browser::get()->setCurrentFolderPath({project.rootFolderId});
        local = Tests::newFolder();
        // Local saves start in the last directory, so the tests can predict full paths such as
        // local / "Bracket.png".
        FileDialogUI::get()->lastDirectory(Ks::ToIString(local));
        question.name = L"Bracket";
    }
    // Steps or answers that a test didn't use up would otherwise be played into the next test's
    // dialog. GoogleTest runs this even after a failed ASSERT.
    void TearDown() override {
        ProjectTest::TearDown();
        DialogScript::get()->clear();
        ScriptedAnswers::get()->clear();
    }

    // Prepares a question for an image instead of a design. The doubled and trailing ";;" leave
    // empty entries in the filter list on purpose: only PNG and JPEG may appear as types.
    void image(Intent cloud, Intent computer) {
        question.filters = L"PNG (*.png);;;;JPEG (*.jpg *.jpeg);;";
        question.cloud.intent = cloud;
        question.local.intent = computer;
        // Matters when the local target is optional: its box then starts checked, so a click on
        // checkLocalSave switches it off.
        question.local.checkedByDefault = true;
    }
    // Steps are appended, so those that a test added to DialogScript beforehand are played first.
    // The dialog writes its result into question, and a second call starts from that result unless
    // the test resets it.
    int ask(const std::vector<std::pair<IString, IString>>& steps) {
        for (const auto& [widget, value] : steps)
            DialogScript::get()->add(widget, value);
        return SaveFileDialog::saveDialog(question);
    }

    // Input and output of the dialog at once. Tests reset cloud.folder when the dialog has to
    // choose the place again.
    SaveQuestion question;
    std::filesystem::path local;
};

TEST_F(SaveFileDialogTest, ADesignGoesWhereTheUserIs) {
    EXPECT_EQ(ask({{L"editName", L"Bracket left  "}, {L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    ASSERT_TRUE(question.cloud.enabled());
    EXPECT_FALSE(question.local.enabled());
    EXPECT_EQ(question.cloud.name, L"Bracket left");
    EXPECT_EQ(question.cloud.folder->id(), project.rootFolderId);

    // The user opens a subfolder in the browser. The next dialog begins there.
    question = SaveQuestion();
    // The new question has lost the folder and the name of the first save, so only the name is
    // given again.
    question.name = L"Bracket";
    DialogScript::get()->add(L"ExpandButton", L"click");
    // Added directly because ask() passes on just a widget and a value, without the third
    // argument.
    DialogScript::get()->add(L"folderTable", L"zeta", true);
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.folder->id(), zeta.id);
    // With no folder in the question, zeta can only come from what was remembered outside it.
    question.cloud.folder.reset();
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.folder->id(), zeta.id);

    // A selected folder is the target as well, and the name is compared with the files in it.
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    auto* const table = panel->findChild<QTableWidget*>("folderTable");
    // getFolder() is null until the folder has arrived, hence the check before id().
    const auto isOpen = [&](const HString& id) {
        return panel->getFolder() && panel->getFolder()->id() == id;
    };
    Tests::waitUntil([&] { return isOpen(zeta.id); });
    // Item 0 of the path is the project's root folder, whose table lists zeta.
    Q_EMIT panel->findChild<QTPathControl*>("breadcrumbBar")->pathItemClicked(0);
    Tests::waitUntil([&] { return !table->findItems("zeta", Qt::MatchExactly).isEmpty(); });
    // The root folder already has a design called alpha, so Save is off. Selecting the row of zeta
    // makes that folder the target, where the name is free, and the same text becomes valid.
    panel->findChild<QLineEdit*>("editName")->setText("alpha");
    const auto* const save = panel->findChild<QPushButton*>("SaveButton");
    EXPECT_FALSE(save->isEnabled());
    table->selectRow(table->findItems("zeta", Qt::MatchExactly).front()->row());
    EXPECT_TRUE(save->isEnabled());
    EXPECT_EQ(panel->findChild<QTPathControl*>("pahSaveIn")->labels().last(), "zeta");
    panel->findChild<QPushButton*>("SaveButton")->click();
    EXPECT_TRUE(isOpen(zeta.id));

    // The dialog finds the folder even after it was moved to another project.
    Store::Project harbour;
    ASSERT_TRUE(service.createProject(hub, "Harbour", harbour).isOk());
    ASSERT_TRUE(service.moveFolder(zeta.id, harbour.rootFolderId).isOk());
    // The folder keeps its id when it moves, so it is found again, but the project must be read
    // from its present place: harbour instead of the old project.
    question.cloud.folder.reset();
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.folder->id(), zeta.id);
    EXPECT_EQ(question.cloud.project->id(), harbour.id);
}

// Checks two fallbacks. When the current folder inner is read-only, the dialog goes one level up
// to zeta. When the whole project is read-only, it goes to a different project.
TEST_F(SaveFileDialogTest, StartsWhereTheUserMaySave) {
    CloudBrowser::Browser::get()->setCurrentFolderPath({project.rootFolderId, zeta.id, inner.id});
    Tests::run(L"Store.Colleague folderRole deep reader");
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.folder->id(), zeta.id);

    // Makes the read-only project the preferred one, so that ending up elsewhere is a real
    // fallback.
    CloudBrowser::Browser::get()->setLastUsedProjectId(project.id);
    Tests::run(L"Store.Colleague role alpha reader");
    question.cloud.folder.reset();
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_NE(question.cloud.project->id(), project.id);
}

// The choice is static state of QTFolderBrowser and no dialog is needed: it is set to false, and
// logging out must bring back true.
TEST_F(SaveFileDialogTest, TheNextUserStartsWithoutTheChoicesOfTheLastOne) {
    QTFolderBrowser::changeIncludeDrawingsState(false);
    BaseAuth::globalInstance()->logOut();
    EXPECT_TRUE(QTFolderBrowser::lastIncludeDrawings());
}

// Declining to save and cancelling give different codes, so a caller can go on after the first and
// stop after the second. After a cancel the cloud target must be off as well.
TEST_F(SaveFileDialogTest, LeavingIsNotSaving) {
    question.offerDontSave = true;
    EXPECT_EQ(ask({{L"DoNotSaveButton", L"click"}}), SaveFileDialog::dontSave);
    for (const wchar_t* button : {L"CancelButton", L"CloseButton"}) {
        EXPECT_EQ(ask({{button, L"click"}}), SaveFileDialog::cancelled);
        EXPECT_FALSE(question.cloud.enabled());
    }
}

TEST_F(SaveFileDialogTest, SaysWhatIsWrongBesideTheField) {
    image(Intent::notOffered, Intent::always);
    // The typed name has no suffix. "folder" becomes folder.png with the PNG filter and so
    // collides with this directory.
    std::filesystem::create_directory(local / "folder.png");
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    auto* name = panel->findChild<QLineEdit*>("editName");
    const auto* warning = panel->findChild<QLabel*>("labelWarning");
    const auto* save = panel->findChild<QPushButton*>("SaveButton");
    // A blank name blocks Save without a warning. The last two cases separate two limits: 101
    // letters break the limit of 100 characters, while 100 times U+6797 keeps it but takes 300
    // bytes in UTF-8, more than the 255 that common file systems allow for a name.
    const struct {
        QString name;
        const char* problem;
        bool possible;
    } cases[] = {{"Bracket", "", true},
                 {"  ", "", false},
                 {"a:b", "may not contain", false},
                 {"../x", "may not contain", false},
                 {"..", "can't be used", false},
                 {"folder", "There is a folder with this name", false},
                 {QString(100, 'n'), "", true},
                 {QString(101, 'n'), "100 characters", false},
                 {QString(100, QChar(0x6797)), "too long for a file", false}};
    // All cases run on one panel, so a valid name after a bad one also proves that the old warning
    // disappears.
    for (const auto& each : cases) {
        name->setText(each.name);
        EXPECT_EQ(save->isEnabled(), each.possible) << each.name.toStdString();
        // Each string contains the empty string, so for cases without a problem only this
        // visibility check has any force.
        EXPECT_EQ(warning->isVisible(), *each.problem != 0) << each.name.toStdString();
        EXPECT_THAT(warning->text().toStdString(), ::testing::HasSubstr(each.problem));
    }
    // A valid name comes first, so that only the missing folder can switch Save off. Deleting the
    // folder doesn't change the label's text, so the signal is emitted by hand to trigger the
    // check.
    name->setText("Bracket");
    std::filesystem::remove_all(local);
    auto* folder = panel->findChild<ElideLabel*>("labelLocalSavePath");
    Q_EMIT folder->textChanged();
    EXPECT_FALSE(save->isEnabled());
    EXPECT_TRUE(panel->findChild<QLabel*>("labelLocalWarning")->isVisible());
}

// The letters take one, three and four bytes in UTF-8. Repeated 200 times, each exceeds a limit on
// names, so the dialog has to shorten its proposal until Save accepts it.
TEST_F(SaveFileDialogTest, ProposesOnlyNamesThatItAccepts) {
    image(Intent::notOffered, Intent::always);
    for (const IString& letter : {L"n", L"\u6797", L"\U0001F529"}) {
        question.name.clear();
        for (int i = 0; i < 200; ++i)
            question.name += letter;
        EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed) << Ks::ToHString(letter);
        // Shortening must keep at least the beginning of the name, here its first 50 units.
        EXPECT_NE(question.local.path.find(question.name.substr(0, 50)), IString::npos);
    }
}

TEST_F(SaveFileDialogTest, ADesignNeedsANameThatIsFree) {
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    auto* name = panel->findChild<QLineEdit*>("editName");
    const auto* warning = panel->findChild<QLabel*>("labelWarning");
    const auto* save = panel->findChild<QPushButton*>("SaveButton");
    // Save is also off while the folder is loading. Without this wait, the next check could pass
    // before any names were compared.
    Tests::waitUntil([&] { return save->isEnabled(); });
    // The trailing space is ignored in the comparison, so this still collides with alpha.
    name->setText("alpha ");
    EXPECT_FALSE(save->isEnabled());
    EXPECT_THAT(warning->text().toStdString(), ::testing::HasSubstr("already a design with this name"));
    // If the name is empty, the current time becomes the name.
    name->setText("  ");
    EXPECT_TRUE(save->isEnabled());
    // The placeholder shows the name made from the time, and getEditedName() returns it for a
    // blank field. It may hold no spaces, slashes or colons, although times are often written with
    // them.
    EXPECT_EQ(panel->getEditedName(), name->placeholderText());
    EXPECT_FALSE(panel->getEditedName().contains(QRegularExpression(R"([\s/:])")));
}

// Gives access to fillFolderContent, which a derived class may name even if it is protected. The
// pointer has the type of the base class's member, so it can be called on a plain
// QTSaveFileOptions, and no Panel is ever created.
struct Panel : QTSaveFileOptions {
    static constexpr auto fill = &Panel::fillFolderContent;
};

TEST_F(SaveFileDialogTest, NewsOfTheFolderLeaveTheNameThatIsTyped) {
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    auto* const name = panel->findChild<QLineEdit*>("editName");
    auto* const table = panel->findChild<QTableWidget*>("folderTable");
    Tests::waitUntil([&] { return !table->findItems("alpha", Qt::MatchExactly).isEmpty(); });
    // Selecting a file copies its name into the field. When the same content is filled in again,
    // the row must stay selected without copying the name a second time over the user's text.
    table->selectRow(table->findItems("alpha", Qt::MatchExactly).front()->row());
    EXPECT_EQ(name->text(), "alpha");
    name->setText("alpha left");
    const auto folder = panel->getFolder();
    (panel.get()->*Panel::fill)(folder->files(), folder->folders());
    // selectedItems() counts cells, so one selected row gives as many items as there are columns.
    EXPECT_EQ(table->selectedItems().size(), table->columnCount());
    EXPECT_EQ(name->text(), "alpha left");
}

TEST_F(SaveFileDialogTest, ADesignGetsItsOwnPartNumberOrSharesOne) {
    question.offerPartNumber = true;
    question.cloud.partNumber = L"P-100";
    const auto panel = QTSaveFileOptions::create(question);
    auto* type = panel->findChild<QComboBox*>("partNumberType");
    // Only digits and hyphens match, so "P-100" from the question would fail: the number must be a
    // newly generated one.
    EXPECT_THAT(panel->getPartNumber().toStdString(), ::testing::MatchesRegex("[0-9-]+"));
    type->setCurrentText("Shared Part Number");
    EXPECT_EQ(panel->getPartNumber(), "");
    // More than one field is called editName. The last one found shows the shared number, while
    // getPartNumber() is empty in this mode.
    const auto edits = panel->findChildren<QLineEdit*>("editName");
    EXPECT_EQ(edits.back()->text(), "P-100");
}

// A failed load must offer another attempt in the same panel and keep the proposed name. The retry
// works only because the service is set back to good before the click.
TEST_F(SaveFileDialogTest, AFailingServiceCanBeAskedAgain) {
    ASSERT_TRUE(service.answers("failing").isOk());
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    auto* tryAgain = panel->findChild<QPushButton*>("TryAgainButton");
    Tests::waitUntil([&] { return tryAgain->isVisible(); });
    // The dialog must not say that there are no projects, since it doesn't know this.
    EXPECT_FALSE(panel->findChild<QLabel*>("labelInstruction")->isVisible());
    EXPECT_EQ(panel->findChild<QLineEdit*>("editName")->text(), "Bracket");
    ASSERT_TRUE(service.answers("good").isOk());
    tryAgain->click();
    Tests::waitUntil([&] { return panel->findChild<QPushButton*>("SaveButton")->isEnabled(); });
}

// Return pressed before the folder is known is kept as a wish and carried out once Save becomes
// possible. Typing further text withdraws it, so the dialog then stays open.
TEST_F(SaveFileDialogTest, ReturnSavesAsSoonAsThePlaceHasArrived) {
    for (const bool typesOn : {true, false}) {
        ASSERT_TRUE(service.answers("slow", 500).isOk());
        const auto panel = QTSaveFileOptions::create(question);
        panel->show();
        const auto* const save = panel->findChild<QPushButton*>("SaveButton");
        auto* const name = panel->findChild<QLineEdit*>("editName");
        name->setFocus();
        QTest::keyClicks(name, "Early");
        QTest::keyClick(name, Qt::Key_Return);
        // Makes sure that the key really came too early; otherwise the test would prove nothing
        // about waiting.
        ASSERT_TRUE(panel->isVisible() && !save->isEnabled());
        if (typesOn)
            QTest::keyClicks(name, " bird");
        Tests::waitUntil([&] { return save->isEnabled(); });
        // Gives the dialog a short time to close by itself. Staying open is the expected outcome
        // when typesOn is true, so running out of time is no failure here.
        Ks::waitFor([&] { return !panel->isVisible(); }, 200);
        EXPECT_EQ(panel->isVisible(), typesOn);
        // Rejected is also the result of a QDialog that hasn't been finished yet.
        EXPECT_EQ(panel->result(), typesOn ? QDialog::Rejected : QDialog::Accepted);
        ASSERT_TRUE(service.answers("good").isOk());
    }
}

TEST_F(SaveFileDialogTest, ConfiguredDesignsAreExportedAsOneOrAsTheActiveConfiguration) {
    image(Intent::notOffered, Intent::always);
    question.isExport = true;
    // A reference into question, through which the test sees the panel's change to type while the
    // panel is still open.
    ConfigExport& options = question.configExport;
    options.isConfiguredDesign = options.isConfigurableAssembly = options.offerConfiguredDesigns = true;
    options.activeConfigurationName = L"M8:20";
    question.name = L"Screw/Bolt";
    question.cloud.assetType = ToIString(nonCadAssetType);
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    auto* kind = panel->findChild<QComboBox*>("configExportType");
    const auto* types = panel->findChild<QComboBox*>("comboType");
    const auto* nested = panel->findChild<QCheckBox*>("ExportAsConfiguredDesignsButton");
    const auto* name = panel->findChild<QLineEdit*>("editName");
    EXPECT_EQ(name->text(), "Screw_Bolt");
    // A configured design has one file format, so the two image filters are replaced. The box for
    // nested designs is checked and locked.
    EXPECT_EQ(types->count(), 1);
    EXPECT_THAT(types->currentText().toStdString(), ::testing::EndsWith("(*.v3z)"));
    EXPECT_TRUE(nested->isVisible() && nested->isChecked() && !nested->isEnabled());

    // Switching to the active configuration brings back both image filters and takes the name from
    // the configuration, "M8:20" becoming "M8_20".
    kind->setCurrentIndex(1);
    EXPECT_EQ(options.type, ConfigExport::activeConfiguration);
    EXPECT_EQ(types->count(), 2);
    EXPECT_EQ(name->text(), "M8_20");
    EXPECT_FALSE(nested->isVisible());
    EXPECT_THAT(kind->toolTip().toStdString(), ::testing::HasSubstr("Active Configuration"));
}

TEST_F(SaveFileDialogTest, NothingIsReplacedWithoutAYes) {
    image(Intent::notOffered, Intent::always);
    FileUtil::writeFile(local / "Bracket.png", "old");
    // The answers are used in order: the first Save gets No and returns to the dialog, the second
    // gets Yes and replaces the file.
    ScriptedAnswers::get()->add(L"No");
    ScriptedAnswers::get()->add(L"Yes");
    // After No, the dialog still has the name that the user typed.
    EXPECT_EQ(ask({{L"SaveButton", L"click"}, {L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.local.path, Ks::ToIString(local / "Bracket.png"));
    EXPECT_EQ(question.fileType, L"PNG (*.png)");
    // Both answers are used up, so nothing agrees to replacing the file and the dialog ends as
    // cancelled.
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::cancelled);
    // No Bracket.jpeg exists yet, so this save needs no answer. Of the two JPEG suffixes, the file
    // gets .jpeg.
    EXPECT_EQ(ask({{L"comboType", L"JPEG (*.jpg *.jpeg)"}, {L"SaveButton", L"click"}}),
              SaveFileDialog::confirmed);
    EXPECT_EQ(question.local.path, Ks::ToIString(local / "Bracket.jpeg"));
}

TEST_F(SaveFileDialogTest, OneTargetStaysOn) {
    image(Intent::optional, Intent::optional);
    // The click switches the local target off, which leaves the cloud as the only one.
    EXPECT_EQ(ask({{L"checkLocalSave", L"click"}, {L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_TRUE(question.cloud.enabled());
    EXPECT_FALSE(question.local.enabled());
    EXPECT_EQ(question.cloud.type, L"png");
    // The file becomes a new version only if an item has exactly the same name and type.
    EXPECT_TRUE(question.cloud.itemId.empty());
    const HString known = add("Bracket", project.rootFolderId, "png");
    EXPECT_EQ(ask({{L"checkLocalSave", L"click"}, {L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.itemId, known);
    // Name and type are stored apart, as "Bracket" and "png", and joined for the import.
    EXPECT_EQ((*question.cloud.importDocumentArgs())["CyclonItemName"].asHString(), "Bracket.png");

    // Offline, the cloud can't be a target, so the local one is on without any click.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_TRUE(question.local.enabled());
    EXPECT_FALSE(question.cloud.enabled());
}

TEST_F(SaveFileDialogTest, ExplainsWhyAPlaceCannotBeUsed) {
    ASSERT_TRUE(service.archiveProject(project.id).isOk());
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    // The last used project is archived, so the dialog begins in another one.
    const auto* save = panel->findChild<QPushButton*>("SaveButton");
    Tests::waitUntil([&] { return save->isEnabled(); });
    EXPECT_NE(panel->getFolder()->id(), project.rootFolderId);

    const HString place = panel->getFolder()->id();
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    ASSERT_TRUE(service.setMember(hub, {robin.id, Store::Role::reader}).isOk());
    ASSERT_TRUE(service.setFolderRole(place, robin.id, Store::Role::reader).isOk());
    // This second panel loads while the first user may still save here. Only then does the reader
    // sign in, so both panels show a permission that no longer holds.
    const auto open = QTSaveFileOptions::create(question);
    open->show();
    auto* const pressed = open->findChild<QPushButton*>("SaveButton");
    Tests::waitUntil([&] { return pressed->isEnabled(); });
    service.signIn(robin.id);
    // The open dialog learns about the lost permission only when the user presses Save.
    Tests::waitUntil([&] { return pressed->click(), !pressed->isEnabled(); });
    EXPECT_TRUE(open->isVisible());
    EXPECT_THAT(pressed->toolTip().toStdString(), ::testing::HasSubstr("do not have permission"));
    // The first panel learns it without a click on Save, by going to another folder in the path.
    Q_EMIT panel->findChild<QTPathControl*>("breadcrumbBar")->pathItemClicked(0);
    Tests::waitUntil([&] { return !save->isEnabled(); });
    EXPECT_THAT(save->toolTip().toStdString(), ::testing::HasSubstr("do not have permission"));
}

TEST_F(SaveFileDialogTest, WithoutAProjectOneCanBeMade) {
    for (const auto& each : service.projects(hub))
        ASSERT_TRUE(service.archiveProject(each.id).isOk());
    const auto panel = QTSaveFileOptions::create(question);
    panel->show();
    const auto* instruction = panel->findChild<QLabel*>("labelInstruction");
    // The instruction may appear only once the empty list of projects has arrived, unlike after a
    // failed request, where it stays hidden.
    Tests::waitUntil([&] { return instruction->isVisible(); });
    EXPECT_FALSE(panel->findChild<QPushButton*>("SaveButton")->isEnabled());
    EXPECT_TRUE(panel->findChild<QPushButton*>("NewProjectButton")->isVisible());
}

// Each character that is unsuitable in file names becomes one underscore: "a/b:c?" gives "a_b_c_",
// and the PNG filter adds the suffix.
TEST_F(SaveFileDialogTest, ProposesNamesThatOtherProgramsCanUse) {
    image(Intent::optional, Intent::optional);
    question.name = L"a/b:c?";
    question.cloud.assetType = ToIString(nonCadAssetType);
    EXPECT_EQ(ask({{L"SaveButton", L"click"}}), SaveFileDialog::confirmed);
    EXPECT_EQ(question.local.path, Ks::ToIString(local / "a_b_c_.png"));
}

TEST_F(SaveFileDialogTest, HiddenAndScriptedSavesShowNothing) {
    // No steps are scripted, so the question must be settled without a dialog, with the browser's
    // current folder as the place.
    question.show = false;
    EXPECT_EQ(SaveFileDialog::saveDialog(question), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.folder->id(), project.rootFolderId);

    CommandContext context;
    // A path argument in the context answers the question by itself and is taken over unchanged,
    // although show was not switched off.
    context.addArgument(CommandContext::pathArgumentName(), L"/tmp/x.png");
    SaveQuestion scripted;
    scripted.cloud.intent = Intent::notOffered;
    scripted.local.intent = Intent::always;
    scripted.context = &context;
    EXPECT_EQ(SaveFileDialog::saveDialog(scripted), SaveFileDialog::confirmed);
    EXPECT_TRUE(scripted.local.enabled());
    EXPECT_EQ(scripted.local.path, L"/tmp/x.png");
}

TEST_F(SaveFileDialogTest, ARecordedFolderIsFoundByItsPath) {
    image(Intent::optional, Intent::optional);
    CommandContext context;
    context.addArgument("CyclonItemName", L"Picture");
    question.context = &context;
    // A path that ends with the project's name means its root folder.
    context.addArgument("CyclonParentFolder", ToIString("CBNP:1:F=" + project.name));
    ASSERT_EQ(SaveFileDialog::saveDialog(question), SaveFileDialog::confirmed);
    EXPECT_EQ(question.cloud.folder->id(), project.rootFolderId);
    EXPECT_EQ(question.cloud.type, L"png")
        << "without a dialog, the type must be the one that the dialog would suggest";
    // A recorded folder that doesn't exist must give notPossible. Falling back to another folder
    // would save the file in a place that nobody chose.
    context.addArgument("CyclonParentFolder", ToIString("CBNP:1:F=" + project.name + "/Gone"));
    EXPECT_EQ(SaveFileDialog::saveDialog(question), SaveFileDialog::notPossible);
}

}  // namespace
