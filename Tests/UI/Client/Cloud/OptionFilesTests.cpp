/*
 * Checks how a user's options pass between memory, the local file and the service. The fixture is
 * itself the option group under test, and starts as user ada with one saved change that waits for
 * its upload. The tests switch users with setUserId, slow the service down with text commands, and
 * then read the option values. Results that arrive later need waitUntil, which keeps the event
 * loop running.
 */
#include "Platform/Base/OptionGroups.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtGui/QGuiApplication>
#include <QtGui/QScreen>

namespace {

class Preferences : public testing::Test, protected Ks::OptionGroup {
protected:
    Preferences() : OptionGroup("PreferencesTest") {
        Ku::OptionFileUtility::setUserId(L"ada");
        colour(L"green");
        Ks::OptionMgr::get()->save();
    }
    // The order matters: a test can leave the service slow, which could keep an upload running
    // past the minute that waitUntil allows. The user is reset only when no upload runs.
    ~Preferences() override {
        Tests::run(L"Store.Answers good");
        Tests::waitUntil([this] { return !uploads->isRunning(); });
        Ku::OptionFileUtility::setUserId({});
    }

    Ks::Option<Ks::IString> colour{"Colour", L"grey", this};
    Ku::UploadOptionsThread* const uploads = Ku::UploadOptionsThread::get();
};

TEST_F(Preferences, ComeBackWhenTheirFileIsLost) {
    EXPECT_EQ(uploads->numFilesToUpload(), 1);
    uploads->forceUploadFiles();
    EXPECT_TRUE(uploads->waitForUploadWithTimeout(10));
    const auto file = Ks::OptionMgr::get()->file();
    Ku::OptionFileUtility::setUserId({});
    EXPECT_EQ(colour(), L"grey") << "each user has his own preferences";
    // With ada's local file gone, green has to come from a copy kept elsewhere.
    std::filesystem::remove(file);
    Ku::OptionFileUtility::setUserId(L"ada");
    EXPECT_EQ(colour(), L"green");
}

TEST_F(Preferences, OfANewComputerNeverReplaceThoseInTheService) {
    uploads->forceUploadFiles();
    ASSERT_TRUE(uploads->waitForUploadWithTimeout(10));
    const auto file = Ks::OptionMgr::get()->file();
    Ku::OptionFileUtility::setUserId({});
    std::filesystem::remove(file);
    Tests::run(L"Store.Answers slow 50 preferences");
    Ku::OptionFileUtility::setUserId(L"ada");
    EXPECT_EQ(colour(), L"grey") << "the local preferences must apply at once, before the service answers";

    // Saving while colour is still grey must not replace the green in the service. The later load
    // brings green back and leaves size at 3.
    Ks::Option<int> size{"Size", 1, this};
    size(3);
    Ks::OptionMgr::get()->save();
    uploads->forceUploadFiles();
    ASSERT_TRUE(uploads->waitForUploadWithTimeout(10));
    Ku::OptionFileUtility::loadCloudFiles();
    Tests::waitUntil([&] { return colour() == L"green"; });
    EXPECT_EQ(size(), 3);
}

TEST_F(Preferences, AreSavedByThemselvesAgainOnceThereIsRoom) {
    const auto file = Ks::OptionMgr::get()->file();
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    {
        const Tests::LoggedLines logged;
        colour(L"red");
        Tests::waitUntil(
            [&] { return logged.lines().find("options could not be saved") != std::string::npos; });
    }
    // The directory has to go first, since exists() would be true for it as well. Nothing here
    // calls save(): changing the option must be enough.
    std::filesystem::remove(file);
    colour(L"blue");
    Tests::waitUntil([&] { return std::filesystem::exists(file); });
}

TEST_F(Preferences, TakeWhatAnotherComputerHasChangedAndKeepTheRest) {
    Ks::Option<int> size{"Size", 1, this};
    Tests::run(L"Service.Preference PreferencesTest Size 7");
    colour(L"red");
    Ks::OptionMgr::get()->save();
    uploads->forceUploadFiles();
    ASSERT_TRUE(uploads->waitForUploadWithTimeout(10));
    // The upload sent red, and blue exists only here. The load must take 7 for the untouched size,
    // yet keep blue.
    colour(L"blue");

    Tests::run(L"Store.Answers slow 50 preferences");
    Ku::OptionFileUtility::loadCloudFiles();
    Tests::waitUntil([&] { return size() == 7; });
    EXPECT_EQ(colour(), L"blue");
}

TEST_F(Preferences, TheNextStartLooksAsTheLastUserLeftIt) {
    auto& theme = Ks::BootstrapOptionGroup::get()->theme;
    const auto start = [] { Ku::OptionFileUtility::setUserId({}); };
    {
        Ku::WorkspaceWindow window;
        window.mainWindow1()->resize(750, 510);
        // The window closes in full screen, so the size to restore is the earlier 750 by 510.
        window.fullScreen(true);
        window.mainWindow1()->close();
    }
    theme(L"loomis-dark-blue");
    start();
    {
        const Ku::WorkspaceWindow window;
        EXPECT_EQ(window.mainWindow1()->size(), QSize(750, 510));
        EXPECT_FALSE(window.fullScreen());
    }
    EXPECT_EQ(theme(), L"loomis-dark-blue");

    // The users change nothing.
    Ku::OptionFileUtility::setUserId(L"bert");
    start();
    EXPECT_EQ(theme(), theme.defaultValue())
        << "a user who has selected no theme must get the default, not the previous user's theme";
    Ku::OptionFileUtility::setUserId(L"ada");
    start();
    EXPECT_EQ(theme(), L"loomis-dark-blue");
}

TEST_F(Preferences, AWindowFromALargerScreenFitsThisOne) {
    {
        Ku::WorkspaceWindow window;
        window.mainWindow1()->resize(5000, 4000);
        window.mainWindow1()->close();
    }
    const QSize size = Ku::WorkspaceWindow().mainWindow1()->size();
    // boundedTo takes the smaller width and the smaller height, so both sides are equal only if
    // neither exceeds the screen. On a screen of 800 by 600, a window of 5000 by 4000 would give
    // 800 by 600 and fail.
    EXPECT_EQ(size, size.boundedTo(QGuiApplication::primaryScreen()->availableSize()));
}

TEST_F(Preferences, AreWaitedForAsLongAsTheUserWants) {
    Tests::run(L"Store.Answers slow 60000 preferences");
    uploads->forceUploadFiles();
    Ku::OptionsUploadShutdownDialog dialog(Ku::OptionsUploadShutdownDialog::shutdown, nullptr);
    // The click is scripted before ask(), which returns false when the user stays. Shown again,
    // the dialog must accept by itself once the service answers.
    Ku::DialogScript::get()->add(L"stayButton", L"click");
    EXPECT_FALSE(dialog.ask());
    dialog.show();
    Tests::run(L"Store.Answers good");
    Tests::waitUntil([&] { return !dialog.isVisible(); });
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
    EXPECT_EQ(uploads->numFilesToUpload(), 0);
}

}  // namespace
