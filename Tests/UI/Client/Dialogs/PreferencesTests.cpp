#include "Platform/Base/OptionGroups.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/PreferencesDialog.h"

#include <QtWidgets/QSpinBox>

TEST(PreferencesDialog, SwitchOffSavingOnCloseAndSetTheBackupInterval) {
    auto& options = *Ks::AutoSaveOptionsGroup::get();
    options.performAutoSaveOnClose(true);
    Ku::PreferencesDialog dialog;
    dialog.findChild<QCheckBox*>("saveOnClose")->click();
    dialog.findChild<QSpinBox*>("backupInterval")->setValue(12);
    EXPECT_TRUE(options.performAutoSaveOnClose()) << "nothing changes before OK";
    dialog.findChild<QPushButton*>("okButton")->click();
    EXPECT_FALSE(options.performAutoSaveOnClose());
    EXPECT_EQ(options.crashRecoveryTime(), 12);
}

TEST(PreferencesDialog, StoresOnlyWhatTheUserChanged) {
    auto& graphics = *Ks::Scene::GraphicsOptionGroup::get();
    graphics.applyGraphicsPreset(Ks::Scene::qualityPreset);
    Ku::PreferencesDialog dialog("GraphicsOptionGroup");
    EXPECT_TRUE(dialog.findChild<QCheckBox*>("groundShadow")->isVisibleTo(&dialog));
    dialog.findChild<QCheckBox*>("groundShadow")->click();
    Ks::AutoSaveOptionsGroup::get()->crashRecoveryTime(33);
    dialog.findChild<QPushButton*>("okButton")->click();
    EXPECT_FALSE(graphics.groundShadowEnabled());
    EXPECT_TRUE(graphics.groundReflectionEnabled());
    EXPECT_EQ(graphics.graphicsPresetOption(), Ks::Scene::customPreset);
    EXPECT_EQ(Ks::AutoSaveOptionsGroup::get()->crashRecoveryTime(), 33)
        << "changed while the dialog was open";
}
