#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QLineEdit;
class QVBoxLayout;

namespace Ku {

/// Asks for the name of a milestone or, in the newer vocabulary, for the description of a version.
class QTCreateMilestoneDialog : public QTFrameWindow {
    Q_OBJECT
public:
    /// `state` says what gets the name, such as "V6". It is only shown in the newer vocabulary, in which
    /// `versionNumber` is the number of the milestones.
    QTCreateMilestoneDialog(int versionNumber, const Ks::IString& fileName, const Ks::IString& state);

    /// Selects the default name, so that the user replaces it by typing.
    void selectNameText();
    /// Never empty after the user has accepted the dialog.
    Ks::IString nameText() const;

private:
    void addLimitWarning(QVBoxLayout* column);
    QString defaultName() const;
    void onSaveButtonClicked();
    QWidget* getQWidget() override;

    const int versionNumber_;
    QLineEdit* const name_;
};

}  // namespace Ku
