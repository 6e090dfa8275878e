#pragma once

#include "UI/Client/Dialogs/QTFrameWindow.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QSpinBox;

namespace Ku {

/// What people choose once: the look of the application, how the mouse moves the view, and when designs are
/// saved unasked. Takes effect with OK.
class PreferencesDialog : public QTFrameWindow {
    Q_OBJECT
public:
    PreferencesDialog();

private:
    void explainMouse(int mode);
    void save() const;

    QComboBox* theme_;
    QComboBox* mouse_;
    QLabel* explanation_;
    QCheckBox *reversed_, *touchpad_, *pivot_, *animated_, *saveOnClose_;
    QSpinBox* backupInterval_;
};

}  // namespace Ku
