/*
 * Runs help commands in a test session: the image preview, the assistant window and the support
 * request. Answers to prompts and clicks in dialogs are queued first and used up, in order, by the
 * command that runs afterwards, so a test must script them before the step that needs them. Texts
 * of message boxes gather in boxes, where their order can be compared. Each test gets two new
 * folders, one of them set as the temporary folder, because the place of an image decides whether
 * it outlives its preview.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Help/HelpSession.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Toolbars/Toolbar.h"

#include <QtCore/QTemporaryDir>
#include <QtTest/QTest>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QTextBrowser>

namespace {

namespace fs = std::filesystem;
using Ks::FileUtil::readTextFile;
using testing::ElementsAre;
using testing::HasSubstr;

class Assistant : public Tests::HelpSession {
protected:
    void SetUp() override {
        HelpSession::SetUp();
        // Images in this folder are deleted after the preview. All others count as the user's own files.
        qputenv("TMPDIR", QByteArray::fromStdString(temporary.string()));
    }
    // Restores the variable for the tests that follow in the same process.
    void TearDown() override {
        qputenv("TMPDIR", formerTemporary);
        HelpSession::TearDown();
    }
    // Writes PNG data whatever the file's extension is, and creates missing parent folders.
    // Returning the path lets the call stand inside another one.
    static fs::path picture(const fs::path& file) {
        fs::create_directories(file.parent_path());
        QImage image(10, 20, QImage::Format_RGB32);
        image.fill(Qt::red);
        image.save(Ks::toQString(file.string()), "PNG");
        return file;
    }
    // The path is quoted as one argument, so spaces in it don't split the command. Further
    // arguments in more must begin with a space.
    static void preview(const fs::path& source, const std::wstring& more = {}) {
        start(L"PreviewImageCommand ImageSource " + Ks::Strings::quote(L"string::" + Ks::ToIString(source)) +
              more);
    }
    // Queues one complete save: the answer with the path, then the clicks that open the file
    // prompt and confirm. Call it before the command ends, since saving happens while it ends.
    static void willSaveTo(const fs::path& target) {
        Ku::ScriptedAnswers::get()->add(Ks::ToIString(target));
        Ku::DialogScript::get()->add(L"BrowseLocalSave", L"click");
        Ku::DialogScript::get()->add(L"SaveButton", L"click");
    }
    // Needs an active interactive command. Ending with completed saves the image, while cancelled
    // leaves the preview without saving.
    static void end(Ku::CommandBase::ETerminationReason reason) {
        Ku::InteractiveCommandBaseUtil::activeInteractiveCommand()->endCommand(reason);
        settle();
    }

    const fs::path temporary = Tests::newFolder(), own = Tests::newFolder();
    // Read while the fixture is constructed, before SetUp changes the variable.
    const QByteArray formerTemporary = qgetenv("TMPDIR");
};

// The first preview causes two messages: one when the file isn't found, and one when completing
// finds nothing to save. The second causes one, because cancelling doesn't try to save.
TEST_F(Assistant, tells_of_a_missing_file_and_of_one_that_is_no_image) {
    preview(own / "missing.png");
    end(Ku::CommandBase::completed);
    Ks::FileUtil::writeFile(own / "text.png", "text");
    preview(own / "text.png");
    end(Ku::CommandBase::cancelled);
    EXPECT_THAT(boxes,
                ElementsAre(L"Image file not found", L"No image to download", L"Failed to load image file"));
}

// The place is judged by where the path really leads, not by its spelling. A folder merely called
// tmp doesn't count, and both the link and the ".." path start in the temporary folder but end in
// own, so those files stay.
TEST_F(Assistant, deletes_only_a_source_inside_the_temporary_folder) {
    fs::create_directory_symlink(own, temporary / "link");
    const std::pair<fs::path, bool> cases[] = {{temporary / "a.png", false},
                                               {own / "tmp/b.png", true},
                                               {temporary / "link/c.png", true},
                                               {temporary / ".." / own.filename() / "d.png", true}};
    for (const auto& [source, stays] : cases) {
        preview(picture(source));
        // The preview must be open before it is cancelled, so that the check covers an image that
        // was really loaded.
        Tests::waitUntil([] { return widget<QWidget>("imagePreview"); });
        end(Ku::CommandBase::cancelled);
        EXPECT_EQ(fs::exists(source), stays) << source;
    }
}

TEST_F(Assistant, saves_the_bytes_of_the_source_and_never_loses_a_file) {
    // Read in advance, because the source lies in the temporary folder and may be gone after the
    // preview.
    const auto bytes = readTextFile(picture(temporary / "a.png"));
    preview(temporary / "a.png");
    willSaveTo("/proc/copy.png");
    // Closes the box about the failed save, after which the second target is asked for. Both
    // targets are queued beforehand because end() runs through the whole exchange.
    Ku::ScriptedAnswers::get()->add(L"OK");
    willSaveTo(own / "copy.png");
    end(Ku::CommandBase::completed);
    EXPECT_THAT(boxes, ElementsAre(L"Failed to save image"));
    EXPECT_EQ(readTextFile(own / "copy.png"), bytes)
        << "the first folder can't be written, so the copy must be in the second one";

    // Source and target are the same file here. Deleting the temporary source after saving would
    // destroy the copy just made, so the file must remain with its bytes intact.
    preview(picture(temporary / "same.png"));
    willSaveTo(temporary / "same.png");
    end(Ku::CommandBase::completed);
    EXPECT_EQ(readTextFile(temporary / "same.png"), bytes);

    // With a missing source, the automatic download must report the problem and leave the earlier
    // copy untouched.
    preview(own / "gone.png", L" AutoDownload int::1");
    Tests::waitUntil([this] { return std::ranges::count(boxes, L"Image file not found") == 1; });
    EXPECT_EQ(readTextFile(own / "copy.png"), bytes);
}

// Each of the two commands started while the window is closed adds one to the badge. Opening the
// window clears it and selects the button, and starting the same command again closes the window.
TEST_F(Assistant, window_follows_its_button_answers_from_the_manual_and_runs_tools) {
    const Ku::ToolbarItem* const button = Ku::ToolbarManager::get()->QATRight()->item(L"VANewChatCommand");
    start(L"ShowTextCommandsCommand");
    start(L"ShowTextCommandsCommand");
    EXPECT_EQ(button->badgeStatus(), 2);
    start(L"VANewChatCommand");
    EXPECT_EQ(button->badgeStatus(), 0);
    EXPECT_TRUE(button->selected());
    auto* const conversation = widget<QTextBrowser>("assistantConversation");
    ASSERT_TRUE(conversation);
    widget<QLineEdit>("assistantQuestion")->setText("How do I orbit?");
    QTest::keyClick(widget<QLineEdit>("assistantQuestion"), Qt::Key_Return);
    EXPECT_THAT(conversation->toPlainText().toStdString(),
                testing::AllOf(HasSubstr("no language model"), HasSubstr("Let a script do it"),
                               HasSubstr("Look around a design")));

    // This image lies in the temporary folder too, but was chosen by the user in a prompt. That
    // origin must protect it from the deletion that a source given by command undergoes.
    Ku::ScriptedAnswers::get()->add(Ks::ToIString(picture(temporary / "mine.png")));
    Q_EMIT conversation->anchorClicked(QUrl("tool:preview"));
    Tests::waitUntil([] { return widget<QWidget>("imagePreview"); });
    end(Ku::CommandBase::cancelled);
    EXPECT_TRUE(fs::exists(temporary / "mine.png")) << "a file of the user must never be deleted";

    start(L"VANewChatCommand");
    EXPECT_FALSE(button->selected() || conversation->isVisible());
    workOffline(true);
    EXPECT_FALSE(isOffered(L"VANewChatCommand") || isOffered(L"VAChatCommand") || isOffered(L"ChatCommand"));
}

// The "%2" in the subject looks like a placeholder of a text template and must reach the file
// unchanged. The flag changes the command's name but not whether it is offered.
TEST_F(Assistant, a_support_request_is_saved_to_a_file) {
    Ku::DialogScript::get()->add(L"supportSubject", L"It fails at %2");
    Ku::DialogScript::get()->add(L"supportSave", L"click");
    Ku::ScriptedAnswers::get()->add(Ks::ToIString(own / "request.txt"));
    start(L"VAChatCommand");
    // A file that can't be read becomes an empty text, so the match fails with a clear message
    // instead of an exception.
    EXPECT_THAT(readTextFile(own / "request.txt").value_or(""),
                testing::AllOf(HasSubstr("Subject: It fails at %2\n"), HasSubstr("Opened from: Help menu")));

    for (const auto& [hasSupport, name] :
         {std::pair{true, L"Write a Support Request..."}, {false, L"Varnholt Assistant"}}) {
        Ks::FlagsManager::get()->set("veltra-uhm", hasSupport);
        EXPECT_TRUE(isOffered(L"VAChatCommand"));
        EXPECT_EQ(command(L"VAChatCommand")->info()->name(), name);
    }
}

// Activating the notice runs the box, the form and the file prompt before it returns, so their
// answers are queued first. The saved request must name the notice as its origin, not the Help
// menu.
TEST_F(Assistant, an_error_notice_leads_to_support) {
    Ks::CloudService::CloudFileStore::get()->fireErrorMessage(L"The file is in use.", false, L"Trouble");
    Ku::ScriptedAnswers::get()->add(L"Write a Support Request...");
    Ku::DialogScript::get()->add(L"supportSubject", L"In use");
    Ku::DialogScript::get()->add(L"supportSave", L"click");
    Ku::ScriptedAnswers::get()->add(Ks::ToIString(own / "request.txt"));
    auto* const notices = Ks::NotificationStore::get();
    // The notice just raised is the last in the list.
    notices->activate(notices->getNotifications().back().id);
    EXPECT_THAT(readTextFile(own / "request.txt").value_or(""),
                HasSubstr("Opened from: Canvas or Notification"));
}

}  // namespace
