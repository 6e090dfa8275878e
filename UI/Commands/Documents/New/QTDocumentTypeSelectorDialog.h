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

/// "What do you want to design?": a tile for each kind of design, and the settings of the selected one.
class QTDocumentTypeSelectorDialog : public QTFrameWindow, private Ks::PulsaroEventSite {
    Q_OBJECT
public:
    using Infos = std::vector<BaseDocumentCreationInfo*>;

    /// The kinds must outlive the dialog.
    QTDocumentTypeSelectorDialog(const QString& title, Infos infos, QWidget* parent);
    ~QTDocumentTypeSelectorDialog() override;

    /// -1 when nothing is selected, or the dialog was cancelled.
    int getSelectedDocumentId() const { return selectedId_; }
    /// A click elsewhere in the application cancels the dialog.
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
    /// Also when cancelling is blocked: the next user gets a design of his own.
    void onLoggedOut(Ks::AuthenticationEvent&) override { done(Rejected); }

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
    QPushButton* closeButton_ = nullptr;
    QPushButton* okButton_ = nullptr;
    QPushButton* cancelButton_ = nullptr;
    QScrollArea* panelArea_ = nullptr;
    QPointer<QWidget> panel_;
    int selectedId_ = -1;
    /// The program can't be without a design: one has to be chosen.
    const bool cancelBlocked_;
    bool filterInstalled_ = false;
};

}  // namespace Ku
