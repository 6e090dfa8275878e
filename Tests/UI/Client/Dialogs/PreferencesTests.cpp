#include "Platform/Base/OptionGroups.h"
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
