/*
 * Drives the export and copy commands through text commands and scripted dialog steps, then judges
 * them by what reaches the disk, the local service or the dialog itself. The fixture shows a
 * design named Plate with one box, and points the dialog to a new folder, so exports land where
 * the tests look. Dialog steps have to be queued before the command that opens the dialog. Tests
 * that need a dialog which stays open switch the automated answers off around the command. Uploads
 * and the deletion of closed dialogs happen later, so the tests wait for them.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Data/Documents/Triangles.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include <QtCore/QPointer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QPushButton>

namespace {

class Export : public Tests::OpenWindow, protected Tests::SignedIn {
protected:
    // The dialog begins in the last used directory, so no test has to type a path. The body is
    // needed as well, because the command refuses a design without visible bodies.
    void SetUp() override {
        Ku::FileDialogUI::get()->lastDirectory(Ks::ToIString(folder));
        const Ks::Asset* asset = newDesign(L"Plate")->activeAsset();
        auto* root = Ks::query<Ks::Comp::ComponentAssetAdapter>(asset->adapter())->rootComponent();
        shown()
            ->activeAsset()
            ->create<Ks::Geometry::Body>(root, L"Plate")
            ->mesh(Ks::Shapes::box({0, 0, 0}, {4, 2, 1}));
    }
    // The script is shared by the whole process, so steps that a failed test left unused would
    // otherwise be played in a later test.
    void TearDown() override { Ku::DialogScript::get()->clear(); }

    // Steps are pairs of a widget's name and its value, and are queued in the given order. Choices
    // such as the file type therefore have to stand before the click on SaveButton, which ends the
    // dialog.
    static void inDialog(const std::vector<std::pair<Ks::IString, Ks::IString>>& steps) {
        for (const auto& [widget, value] : steps)
            Ku::DialogScript::get()->add(widget, value);
    }

    // GoogleTest makes a new fixture object for each test, so the folder starts empty and a file
    // from one test can't satisfy the checks of another.
    const std::filesystem::path folder = Tests::newFolder();
};

TEST_F(Export, WritesEachKindOfFileForOtherPrograms) {
    for (const auto* translator : Ks::Translator::translators()) {
        if (!translator->canSave())
            continue;
        const Ks::IString pattern = translator->fileFilterExtensions();
        inDialog({{L"comboType", translator->name() + L" (" + pattern + L")"}, {L"SaveButton", L"click"}});
        Tests::run(L"KuCommands.ExportCmd");
        // The pattern begins with a star, which substr(1) drops: "*.stl" gives the path
        // folder/Plate.stl.
        const Ks::IString path = Ks::ToIString(folder) + L"/Plate" + pattern.substr(1);
        Ks::TranslatorOptions options;
        options.fileName(path);
        Ks::Status status;
        // Reading the file back shows that it has usable content, which its mere existence would
        // not. The assertion stops the test here because the next lines dereference the document.
        Ks::Document* const read = translator->open(options, {}, status);
        ASSERT_TRUE(read) << Ks::ToHString(path + L": " + status.toString());
        EXPECT_EQ(Ks::visibleBodies(read->activeAsset()).size(), 1u);
        read->close();
    }
}

// The archive has to be built from the designs in the session, not from the component files on
// disk. Therefore the file of the pin is replaced by another design in the first round and is
// missing in the second.
TEST_F(Export, AnArchiveHasWhatTheTabShowsAndKeepsItsComponents) {
    const auto quoted = [&](const char* name) { return Ks::Strings::quote(Ks::ToIString(folder / name)); };
    // Rig has a single inserted component, so the first link is the one to the pin.
    const auto component = [&] { return shown()->linkMgr()->allLinkInfos().begin()->second->toDocument(); };
    Tests::run(L"Document.Save " + quoted("plate.v3d"));
    for (const bool isDeleted : {false, true}) {
        SCOPED_TRACE(isDeleted);
        Ks::Document* const pin = newDesign(L"Pin");
        // The part number tells the two designs apart. Plate was given none, so finding P-1 in the
        // archive proves that the pin was packed and not the file that took its place.
        Tests::run(L"Document.PartNumber P-1");
        Tests::run(L"Document.Save " + quoted("pin.v3d"));
        const auto* const rig =
            Ks::query<Ks::Comp::ComponentAssetAdapter>(newDesign(L"Rig")->activeAsset()->adapter());
        rig->insert(pin, rig->rootComponent(), {});
        Tests::run(L"Document.Save " + quoted("rig.v3d"));
        // Another program replaces or deletes the file of the component.
        std::filesystem::remove(folder / "pin.v3d");
        // The old file has to be removed in both rounds, since copy with its default options fails
        // if the target exists.
        if (!isDeleted)
            std::filesystem::copy(folder / "plate.v3d", folder / "pin.v3d");
        Tests::run(L"KuCommands.SaveDocumentCopyAsCmd " + quoted("whole.v3z"));
        // With the session empty, the component found afterwards has to come from the archive and
        // can't be the pin that was still open.
        Tests::run(L"Document.CloseAll");
        Tests::run(L"Document.Open " + quoted("whole.v3z"));
        ASSERT_TRUE(component());
        EXPECT_EQ(Ks::PartNumbers::of(*component()), L"P-1");

        // The next start of the program deletes the components of the opened archive.
        const auto alone = Ks::TextCommandMgr::get()->executeCommandWithoutOutput(
            L"KuCommands.SaveDocumentCopyAsCmd " + quoted("alone.v3d"));
        EXPECT_THAT(Ks::ToHString(alone.message), testing::HasSubstr("which lie in an archive"));
        // A refused copy must not leave a file behind that looks like a finished one.
        EXPECT_FALSE(std::filesystem::exists(folder / "alone.v3d"));
        Tests::run(L"Document.CloseAll");
    }
}

TEST_F(Export, OtherProgramsGetAppearancesThatTheyKnow) {
    Tests::run(L"Graphics.Appearance Plate \"Cherry <Wood>\"");
    Ku::FileExportOptionsCallback callback(Ku::FileExportOptionsCallback::savedDesign);
    Ku::SaveQuestion question;
    question.filters = L"USDZ Files (*.usdz)";
    question.isExport = true;
    question.callback = &callback;
    const auto panel = Ku::QTSaveFileOptions::create(question);
    const auto labels = panel->findChildren<QLabel*>();
    EXPECT_TRUE(std::ranges::any_of(labels, [](const QLabel* label) {
        // The label shows rich text, so the name has to be escaped. Otherwise Qt would take <Wood>
        // for a tag and the user would read just "Cherry".
        return label->text().contains("unsupported appearance: <i><b>Cherry &lt;Wood&gt;</b></i>");
    }));

    Ks::Asset* const design = shown()->activeAsset();
    const auto* const adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(design->adapter());
    auto* const remote = adapter->newComponent(L"Remote");
    design->create<Ks::Geometry::Body>(remote, L"Pin")->mesh(Ks::Shapes::box({0, 0, 0}, {1, 2, 3}));
    adapter->insert(remote, adapter->rootComponent(), DrGeMatrix3d::translation({350'000'001, 0, 0}));

    inDialog({{L"comboType", question.filters}, {L"SaveButton", L"click"}});
    Tests::run(L"KuCommands.ExportCmd");
    // A USDZ package stores its files uncompressed, so its text can be searched directly. If the
    // file is missing, the empty string makes the checks below fail in a readable way.
    const Ks::HString file = Ks::FileUtil::readTextFile(folder / "Plate.usdz").value_or("");
    // The points have single precision, which can't hold such places.
    EXPECT_THAT(file, testing::HasSubstr("xformOp:translate = (350000000, 0, 0)"));
    // The box lies between x = 350,000,001 and 350,000,002. Once 350,000,000 is moved into the
    // transform, 1 and 2 remain, which gives the corner (2, 2, 3). Floats of this size are 32
    // apart, so without the split both faces would fall on the same place.
    EXPECT_THAT(file, testing::HasSubstr("(2, 2, 3)"));
    // Other programs expect the content at this position in the package.
    EXPECT_EQ(file.find("#usda 1.0"), 64u);
    EXPECT_THAT(file, testing::HasSubstr("inputs:metallic = 1"));
}

TEST_F(Export, TheOpenDialogFollowsTheUserToAnotherTeam) {
    Ks::Store::Hub team;
    Ks::Store::Project shop;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Shop", shop).isOk());
    // With automated answers the dialog would be worked through at once. Without them the command
    // returns while the dialog is still open, and the test can act on it.
    Ku::ScriptedAnswers::get()->automated(false);
    Tests::run(L"KuCommands.ExportCmd");
    Ku::ScriptedAnswers::get()->automated(true);
    const auto windows = QApplication::topLevelWidgets();
    const auto found = std::ranges::find_if(
        windows, [](QWidget* window) { return qobject_cast<Ku::QTSaveFileOptions*>(window) != nullptr; });
    ASSERT_NE(found, windows.end());
    // The QPointer becomes null when the dialog is deleted, so the waits below can test it without
    // touching a dead object.
    const QPointer dialog(static_cast<Ku::QTSaveFileOptions*>(*found));
    Ku::CloudSessionManager::get()->setHubAndSendEvent(
        Ks::CloudBrowser::Browser::get()->getTenantByHubId(team.id), {});
    // The dialog may have no project for a moment while it changes hubs, hence the check before
    // id() is read.
    Tests::waitUntil([&] { return dialog && dialog->getProject() && dialog->getProject()->id() == shop.id; });
    dialog->close();
    // Waiting for the deletion keeps this dialog out of the next test, which counts the open ones.
    Tests::waitUntil([&] { return !dialog; });
}

TEST_F(Export, TheOpenDialogFollowsTheThemeAndASaveOfTheDesignAndGoesWithIt) {
    const Ks::HString place = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
    Ks::CloudBrowser::Browser::get()->setCurrentFolderPath({place});
    inDialog({{L"SaveButton", L"click"}});
    Ku::ScriptedAnswers::get()->automated(false);
    Tests::run(L"KuCommands.ExportCmd");
    // The second run has to find the dialog of the first one instead of opening another.
    Tests::run(L"KuCommands.ExportCmd");
    Ku::ScriptedAnswers::get()->automated(true);
    std::vector<QPointer<Ku::QTSaveFileOptions>> dialogs;
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (auto* const found = qobject_cast<Ku::QTSaveFileOptions*>(window))
            dialogs.emplace_back(found);
    }
    ASSERT_EQ(dialogs.size(), 1u) << "there must be only one dialog, even if the command runs several times";
    const auto& dialog = dialogs.front();
    Ks::BootstrapOptionGroup::get()->theme(L"loomis-dark-gray");
    // Grabbing the widget tests what is really painted. Lightness runs from 0 to 255, so a value
    // below 128 lies in the dark half.
    const QImage location = dialog->findChild<QWidget*>("pahSaveIn")->grab().toImage();
    EXPECT_LT(location.pixelColor(location.width() - 5, location.height() / 2).lightness(), 128);
    // The theme is an option of the whole process and would otherwise stay dark for later tests.
    Ks::BootstrapOptionGroup::get()->theme.reset();

    auto* const types = dialog->findChild<QComboBox*>("comboType");
    types->setCurrentIndex(types->findText(".v3z", Qt::MatchContains));
    const auto* const button = dialog->findChild<QPushButton*>("SaveButton");
    EXPECT_FALSE(button->isEnabled()) << "the design has to be saved before it can be exported as an archive";
    Tests::run(L"Dashboard.SaveCmd Plate");
    // The open dialog has to notice the save by itself, as nothing in it is touched between the
    // two checks.
    EXPECT_TRUE(button->isEnabled());
    Tests::run(L"Document.Close");
    Tests::waitUntil([&] { return !dialog; });
}

TEST_F(Export, PutsAFileIntoAProjectAndThenNewVersionsOfIt) {
    const Ks::HString place = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
    Ks::CloudBrowser::Browser::get()->setCurrentFolderPath({place});
    for (const int version : {1, 2}) {
        inDialog({{L"checkSaveIn", L"click"}, {L"checkLocalSave", L"click"}, {L"SaveButton", L"click"}});
        Tests::run(L"KuCommands.ExportCmd");
        // Version 1 has to be in the project before the second export starts. That export then
        // finds the item and must add version 2 to it instead of making another item. No step
        // chooses a type, so this also checks that the dialog proposes STL.
        Tests::waitUntil([&] {
            const auto item = service.itemByName(place, "Plate", "stl");
            return item && item->tipVersion == version;
        });
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder));
}

TEST_F(Export, IsRecordedWithAllThatItsReplayNeeds) {
    const Ks::HString place = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
    Ks::CloudBrowser::Browser::get()->setCurrentFolderPath({place});
    const Ks::IString obj = Ks::TranslatorFileRecognizer().translator(L"a.obj")->name() + L" (*.obj)";
    inDialog({{L"comboType", obj},
              {L"editName", L"My Plate"},
              {L"checkSaveIn", L"click"},
              {L"checkLocalSave", L"click"},
              {L"SaveButton", L"click"}});
    auto* const transcripts = Ks::TranscriptMgr::get();
    ASSERT_TRUE(transcripts->startRecording(folder / "steps.txt").isOk());
    Tests::run(L"KuCommands.ExportCmd");
    ASSERT_TRUE(transcripts->endRecording().isOk());
    const auto version = [&] {
        const auto item = service.itemByName(place, "My Plate", "obj");
        // Zero means that the item doesn't exist yet, so the wait can begin before the upload has
        // finished.
        return item ? item->tipVersion : 0;
    };
    Tests::waitUntil([&] { return version() == 1; });
    Ks::Status status;
    // The dialog steps were used up by the first run. The replay therefore has to take the type,
    // the name and the folder from the script, and version 2 shows that it reached the same item.
    transcripts->replay(folder / "steps.txt", status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    Tests::waitUntil([&] { return version() == 2; });
}

TEST_F(Export, OfAnImportedFileIsRepeatedAlthoughAnotherDesignIsShown) {
    const Ks::IString target = Ks::ToIString(folder / "my wedge.obj");
    auto* const transcripts = Ks::TranscriptMgr::get();
    ASSERT_TRUE(transcripts->startRecording(folder / "steps.txt").isOk());
    Tests::run(L"Document.Open \"" + Ks::ToIString(Tests::sourceFolder() / "Tests/Files/Wedge.stl") + L"\"");
    Ks::Document* const wedge = shown();
    Tests::run(L"Document.Create VeltraAssetType");
    // The command names the design by its id because the new, empty design is now the shown one.
    // That id belongs to a document which is closed before the replay, so the replay has to find
    // the wedge that it opens itself.
    Tests::run(L"KuCommands.ExportCmd " + std::to_wstring(wedge->sessionWideID()) + L" \"" + target + L"\"");
    ASSERT_TRUE(transcripts->endRecording().isOk());
    // This proves that the first export wrote the file, and clears it away so that the last check
    // can be met by the replay alone.
    EXPECT_TRUE(std::filesystem::remove(folder / "my wedge.obj"));
    wedge->close();
    Ks::Status status;
    transcripts->replay(folder / "steps.txt", status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_TRUE(std::filesystem::exists(folder / "my wedge.obj"));
}

TEST_F(Export, SaysWhyNothingCanBeExported) {
    const auto check = [] {
        const auto result = Ks::TextCommandMgr::get()->executeCommand(L"KuCommands.ExportCmd");
        EXPECT_NE(result.code, 0);
        EXPECT_THAT(Ks::ToHString(result.message), testing::HasSubstr("no visible bodies"));
    };
    // The user clicks the eye of the whole design.
    Ks::query<Ks::Comp::ComponentAssetAdapter>(shown()->activeAsset()->adapter())
        ->rootComponentInstance()
        ->isVisible(false);
    check();
    // A design without bodies has to give the same reason as one whose body is hidden.
    newDesign(L"Empty");
    check();
}

}  // namespace
