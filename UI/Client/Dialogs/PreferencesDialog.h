#pragma once

#include "UI/Client/Dialogs/QTFrameWindow.h"

class QCheckBox;
class QComboBox;
class QLabel;

namespace Ku {

/// What people choose once: the look of the application, and how the mouse moves the view. Takes effect with
/// OK.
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
    QCheckBox *reversed_, *touchpad_, *pivot_;
};

}  // namespace Ku
