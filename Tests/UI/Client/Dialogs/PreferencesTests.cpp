/*
 * Checks when the preferences dialog writes to the option groups and what it writes. The option
 * groups are shared objects that outlive the dialog, so each test first sets the values it depends
 * on. The dialog's widgets are found by object name and operated without a visible window, apart
 * from the test of failed saving, which goes through showPreferences() with scripted answers.
 * Changes reach the options with OK, and just those the user made.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/RenderParams.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/PreferencesDialog.h"
#include "UI/Client/Support/UIApplication.h"

#include <QtTest/QTest>
#include <QtWidgets/QSpinBox>

TEST(PreferencesDialog, SwitchOffSavingOnCloseAndSetTheBackupInterval) {
    auto& options = *Ks::AutoSaveOptionsGroup::get();
    // Switched on first, so that the click below is sure to switch it off.
    options.performAutoSaveOnClose(true);
    Ku::PreferencesDialog dialog;
    dialog.findChild<QCheckBox*>("saveOnClose")->click();
    dialog.findChild<QSpinBox*>("backupInterval")->setValue(12);
    EXPECT_TRUE(options.performAutoSaveOnClose()) << "an option must not change before the user presses OK";
    dialog.findChild<QPushButton*>("okButton")->click();
    EXPECT_FALSE(options.performAutoSaveOnClose());
    EXPECT_EQ(options.crashRecoveryTime(), 12);
}

TEST(PreferencesDialog, SaysWhenTheChangesCannotBeSaved) {
    // Returns whether a message appeared. The "OK" is queued for such a message: if one was shown,
    // it has used the answer up and take() finds nothing. Otherwise take() removes it again, so it
    // can't leak into the next call.
    const auto change = [](int minutes, const std::filesystem::path& file) {
        Ks::AutoSaveOptionsGroup::get()->crashRecoveryTime(minutes);
        std::error_code ignored;
        std::filesystem::create_directories(file, ignored);
        Ku::DialogScript::get()->add(L"okButton", L"click");
        Ku::ScriptedAnswers::get()->add(L"OK");
        Ku::UIApplication::showPreferences();
        Ks::IString left;
        return !Ku::ScriptedAnswers::get()->take(left);
    };
    const auto file = Ks::OptionMgr::get()->file();
    std::filesystem::remove(file);
    // Creating "in the way" below the option file's path turns that path into a folder, so the
    // file can't be written there.
    EXPECT_TRUE(change(17, file / "in the way"));
    std::filesystem::remove_all(file);
    // With the folder gone, creating the parent path merely makes sure that it exists, and saving
    // works again without a message.
    EXPECT_FALSE(change(18, file.parent_path()));
    EXPECT_TRUE(std::filesystem::is_regular_file(file));
}

TEST(PreferencesDialog, StoresOnlyWhatTheUserChanged) {
    auto& graphics = *Ks::Scene::GraphicsOptionGroup::get();
    graphics.applyGraphicsPreset(Ks::Scene::qualityPreset);
    Ku::PreferencesDialog dialog("GraphicsOptionGroup");
    // isVisibleTo() tells whether the check box would show if the dialog did, as the dialog itself
    // is never shown here.
    EXPECT_TRUE(dialog.findChild<QCheckBox*>("groundShadow")->isVisibleTo(&dialog));
    dialog.findChild<QCheckBox*>("groundShadow")->click();
    // Changed behind the open dialog, which still shows the old interval. Writing back all fields
    // on OK would undo it.
    Ks::AutoSaveOptionsGroup::get()->crashRecoveryTime(33);
    dialog.findChild<QPushButton*>("okButton")->click();
    EXPECT_FALSE(graphics.groundShadowEnabled());
    EXPECT_TRUE(graphics.groundReflectionEnabled());
    // One effect now departs from the quality preset, so the choice counts as custom, while the
    // reflection keeps its value.
    EXPECT_EQ(graphics.graphicsPresetOption(), Ks::Scene::customPreset);
    EXPECT_EQ(Ks::AutoSaveOptionsGroup::get()->crashRecoveryTime(), 33)
        << "OK must not replace a value that was changed elsewhere while the dialog was open";
}

TEST(PreferencesDialog, APresetShowsItsEffectsAndTheShownOnesAreStored) {
    auto& graphics = *Ks::Scene::GraphicsOptionGroup::get();
    graphics.applyGraphicsPreset(Ks::Scene::qualityPreset);
    const auto choosePerformanceThenClick = [](const std::vector<const char*>& effects) {
        Ku::PreferencesDialog dialog("GraphicsOptionGroup");
        // Home selects the first entry, the performance preset, by way of a key press as a user
        // would.
        QTest::keyClick(dialog.findChild<QComboBox*>("preset"), Qt::Key_Home);
        // The check boxes follow the preset at once, before OK.
        EXPECT_FALSE(dialog.findChild<QCheckBox*>("groundShadow")->isChecked());
        for (const char* effect : effects)
            dialog.findChild<QCheckBox*>(effect)->click();
        dialog.findChild<QPushButton*>("okButton")->click();
    };
    choosePerformanceThenClick({});
    EXPECT_EQ(graphics.graphicsPresetOption(), Ks::Scene::performancePreset);
    EXPECT_FALSE(graphics.groundShadowEnabled());
    EXPECT_EQ(graphics.selectionEffectOption(), Ks::Scene::fastSelection);

    graphics.applyGraphicsPreset(Ks::Scene::qualityPreset);
    // The preset clears the shadow and this click sets it again. Its value then equals the stored
    // one from the quality preset, so a mere comparison with the old value would miss it, yet it
    // must survive the switch. The reflection, left alone, takes the value of the performance
    // preset.
    choosePerformanceThenClick({"groundShadow"});
    EXPECT_EQ(graphics.graphicsPresetOption(), Ks::Scene::customPreset);
    EXPECT_TRUE(graphics.groundShadowEnabled())
        << "the option must have its value from before the preset was selected";
    EXPECT_FALSE(graphics.groundReflectionEnabled());
}
