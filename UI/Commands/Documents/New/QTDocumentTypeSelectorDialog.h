#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Commands/Documents/New/BaseDocumentCreationInfo.h"

#include <QtCore/QPointer>

class QLabel;
class QPushButton;
class QScrollArea;

namespace Ku {

class BaseRightPanelWidget;

/// The dialog "What do you want to design?". It has a tile for each kind of design, and the settings of the
/// selected kind.
class QTDocumentTypeSelectorDialog : public QTFrameWindow, private Ks::PulsaroEventSite {
    Q_OBJECT
public:
    using Infos = std::vector<BaseDocumentCreationInfo*>;

    /// The objects in `infos`, one for each kind of design, must outlive the dialog.
    QTDocumentTypeSelectorDialog(const QString& title, Infos infos, QWidget* parent);
    ~QTDocumentTypeSelectorDialog() override;

    /// Returns -1 when nothing is selected, or the dialog was cancelled.
    int getSelectedDocumentId() const { return selectedId_; }
    /// Makes a click elsewhere in the program cancel the dialog.
    void installClickOutsideFilter();

    BaseRightPanelWidget* rightPanel() const;
    QPushButton* okButton() const { return okButton_; }
    QPushButton* cancelButton() const { return cancelButton_; }

    void onDynamicButtonClicked(int documentId);
    void accept() override;
    void reject() override;

Q_SIGNALS:
    void dialogShown();

protected:
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void onLoggedOut(Ks::AuthenticationEvent&) override { reject(); }

    QWidget* makeBody();
    QWidget* makeFooter();
    QPushButton* makeTile(const BaseDocumentCreationInfo& info);
    void preselect();
    void showRightPanel(BaseDocumentCreationInfo* info);
    void storePanelSettings() const;
    void showPictures();
    void dress();
    BaseDocumentCreationInfo* info(int documentId) const;

    const Infos infos_;
    std::vector<QPushButton*> tiles_;
    QPushButton* okButton_ = nullptr;
    QPushButton* cancelButton_ = nullptr;
    QScrollArea* panelArea_ = nullptr;
    QPointer<QWidget> panel_;
    int selectedId_ = -1;
    bool filterInstalled_ = false;
};

}  // namespace Ku
