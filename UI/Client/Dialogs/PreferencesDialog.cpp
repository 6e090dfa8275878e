#include "UI/Client/Dialogs/PreferencesDialog.h"

#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/ClientText.h"

#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QSpinBox>

namespace Ku {

namespace {

constexpr std::pair<const wchar_t*, const char*> themes[] = {
    {L"loomis-light-gray", "Light"}, {L"loomis-dark-gray", "Dark"}, {L"loomis-dark-blue", "Dark Blue"}};

/// In the order of the modes: whose habits they are, and what the buttons do.
constexpr std::pair<const char*, const char*> mice[] = {
    {"Veltra",
     "Pan: middle button\nOrbit: Shift + middle button\nZoom: Ctrl + Shift + middle button, or the wheel"},
    {"Contoura",
     "Pan: Alt + Shift + middle button\nOrbit: Alt + Shift + left button\nZoom: Alt + Shift + right button, "
     "or the wheel"},
    {"Artifex", "Pan: F2 + left button\nOrbit: F4 + left button\nZoom: F3 + left button, or the wheel"},
    {"SolidWorks",
     "Pan: Ctrl + middle button\nOrbit: middle button\nZoom: Shift + middle button, or the wheel"},
    {"Buildlet", "Pan: middle button\nOrbit: right button\nZoom: Ctrl + Shift + middle button, or the wheel"},
    {"Grindel", "Pan: Shift + right button\nOrbit: middle button\nZoom: Ctrl + right button, or the wheel"},
};

}  // namespace

PreferencesDialog::PreferencesDialog() {
    setObjectName("PreferencesDialog");
    setWindowTitle(clientText("Preferences", "Preferences"));
    setMinimumWidth(440);
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(24, 20, 24, 20);
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(8);
    grid->setColumnStretch(1, 1);

    auto* heading = new QLabel(windowTitle());
    heading->setProperty("look", "title");
    grid->addWidget(heading, 0, 0, 1, 2);
    const auto labelled = [&](int row, auto* box, const char* name, const QString& label) {
        box->setObjectName(name);
        auto* caption = new QLabel(label);
        caption->setBuddy(box);
        grid->addWidget(caption, row, 0);
        grid->addWidget(box, row, 1);
        return box;
    };
    const auto option = [&](int row, const char* name, const QString& label, bool checked) {
        auto* box = new QCheckBox(label);
        box->setObjectName(name);
        box->setChecked(checked);
        grid->addWidget(box, row, 1);
        return box;
    };
    const auto& options = *UIBaseOptionGroup::get();
    theme_ = labelled(1, new QComboBox, "theme", clientText("PreferencesTheme", "Look"));
    for (const auto& [id, name] : themes) {
        theme_->addItem(clientText(name, name), QString::fromWCharArray(id));
        if (Ks::BootstrapOptionGroup::get()->theme() == id)
            theme_->setCurrentIndex(theme_->count() - 1);
    }
    mouse_ = labelled(2, new QComboBox, "mouse", clientText("PreferencesMouse", "Mouse works as in"));
    for (const auto& [name, keys] : mice)
        mouse_->addItem(name);
    explanation_ = new QLabel;
    explanation_->setProperty("look", "caption");
    grid->addWidget(explanation_, 3, 1);
    connect(mouse_, &QComboBox::currentIndexChanged, this, &PreferencesDialog::explainMouse);
    mouse_->setCurrentIndex(std::clamp(int(options.mouseNavigationMode()), 0, int(std::size(mice)) - 1));
    explainMouse(mouse_->currentIndex());
    reversed_ = option(4, "reverseZoom", clientText("PreferencesReverse", "Reverse the direction of zooming"),
                       options.reverseZoomDirection());
    touchpad_ =
        option(5, "touchpad", clientText("PreferencesTouchpad", "Scrolling moves the view, as on a touchpad"),
               UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures());
    pivot_ = option(6, "pivot", clientText("PreferencesPivot", "Orbit about the point under the mouse"),
                    options.cameraPivotEnabled());
    animated_ = option(7, "animated", clientText("PreferencesAnimated", "Animate Look At and named views"),
                       Ks::Scene::GraphicsOptionGroup::get()->orientixTransitionOption());

    const auto& saving = *Ks::AutoSaveOptionsGroup::get();
    grid->setRowMinimumHeight(8, 8);
    backupInterval_ = new QSpinBox;
    backupInterval_->setRange(1, 120);
    backupInterval_->setSuffix(" " + clientText("PreferencesMinutes", "min"));
    backupInterval_->setValue(saving.crashRecoveryTime());
    labelled(9, backupInterval_, "backupInterval", clientText("PreferencesBackup", "Recovery backup every"));
    saveOnClose_ = option(10, "saveOnClose", clientText("AutomaticSaveOnClose", "Automatic save on close"),
                          saving.performAutoSaveOnClose());

    auto* cancel = new QPushButton(clientText("Cancel", "Cancel"));
    cancel->setObjectName("cancel");
    cancel->setAutoDefault(false);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* ok = new QPushButton(clientText("OK", "OK"));
    ok->setObjectName("okButton");
    ok->setDefault(true);
    connect(ok, &QPushButton::clicked, this, [this] {
        save();
        accept();
    });
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    buttons->addStretch(1);
    buttons->addWidget(cancel);
    buttons->addWidget(ok);
    grid->setRowMinimumHeight(11, 8);
    grid->addLayout(buttons, 12, 0, 1, 2);
}

void PreferencesDialog::explainMouse(int mode) {
    explanation_->setText(
        clientText((std::string("PreferencesMouse") + mice[mode].first).c_str(), mice[mode].second));
}

void PreferencesDialog::save() const {
    auto& options = *UIBaseOptionGroup::get();
    options.mouseNavigationMode(UIBaseOptionGroup::eMouseNavigationMode(mouse_->currentIndex()));
    options.reverseZoomDirection(reversed_->isChecked());
    options.cameraPivotEnabled(pivot_->isChecked());
    Ks::Scene::GraphicsOptionGroup::get()->orientixTransitionOption(animated_->isChecked());
    UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures(touchpad_->isChecked());
    Ks::AutoSaveOptionsGroup::get()->crashRecoveryTime(backupInterval_->value());
    Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose(saveOnClose_->isChecked());
    Ks::BootstrapOptionGroup::get()->theme(theme_->currentData().toString().toStdWString());
}

}  // namespace Ku
