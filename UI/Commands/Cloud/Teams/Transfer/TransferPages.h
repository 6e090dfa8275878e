#pragma once

#include "UI/Commands/Cloud/Teams/Transfer/Selectors.h"
#include "UI/Commands/Cloud/Teams/Transfer/TransferWizard.h"

#include "Platform/Data/Documents/Document.h"

#include <QtCore/QTimer>

namespace Ku {

/// Returns the open documents that belong to these projects.
std::vector<Ks::StrongRef<Ks::Document>> documentsOfProjects(const std::vector<Ks::HString>& projectIds);

/// Lists the user's teams as targets. If the user owns no team, the page can create one.
class QTChooseHubPage : public QTWizardPage {
public:
    explicit QTChooseHubPage(QTTransferProjectsWizard* wizard);

private:
    void onPageActivated() override;
    void onWizardButton(QTWizardDialog::WizardButtons button) override;
    QList<HubEntry> listHubs() const;
    void onSelectionDone();
    void createHub();
    void onNewHubDiscovered();
    void onNewHubError(bool offline);
    void labelNext(const char* key, const char* text);

    QTTransferProjectsWizard* const transfer_;
    QTHubSelector* const hubSelector_;
    QLabel* messageLabel_ = nullptr;
    QString selectedHubId_;
    bool hasOtherHubs_ = false;
    QTTransferProjectsWizard::Hub newHub_;
};

/// Saves the changed designs of the selected projects, transfers the projects, and shows the progress.
class QTTransferProjectsPage : public QTWizardPage {
public:
    explicit QTTransferProjectsPage(QTTransferProjectsWizard* wizard,
                                    const QString& objectName = "TransferProjectsPage");

    std::vector<Ks::HString> transferredProjects() const;

protected:
    void onPageActivated() override;
    /// Lists the `required` projects, which the user can't deselect, and then the other projects of the
    /// current hub. Projects that he doesn't administer or that are in the target hub are left out.
    void loadProjects(const std::vector<Ks::HString>& required);
    /// Returns the name of the target hub, escaped for rich text.
    QString hubName() const;
    static QString learnMoreLink();

    QLabel* const infoLabel_;
    QTProjectSelector* const projectSelector_;

private:
    struct Move {
        Ks::HString jobId;
        bool isPolling = false;
        int failedPolls = 0;
    };

    void onWizardButton(QTWizardDialog::WizardButtons button) override;
    void startTransfer();
    static bool saveDocumentsBeforeTransfer(const Ks::HString& projectId);
    void move(QTProjectItem* project);
    void onTimerUpdate();
    void updateProgress(QTProjectItem* project, const Ks::Status& status, const Ks::HString& jobStatus,
                        int percentage);
    void end(QTProjectItem* project, int state);
    void onProjectsTransferProcessDone();

    /// Returns the names of the people who can open the selected projects now, but aren't in the target hub.
    QStringList peopleLeftBehind() const;
    void onSelectionChanged();

    QTTransferProjectsWizard* const transfer_;
    QLabel *peopleLabel_ = nullptr, *resultLabel_ = nullptr;
    QTimer progressTimer_;
    /// The transfers that are running in the service.
    std::map<QTProjectItem*, Move> moves_;
    bool allTransferred_ = false;
    /// Whether the service has stopped answering about a transfer that it had begun.
    bool isAnyUnknown_ = false;
};

class QTTransferOnSidePanelPage : public QTTransferProjectsPage {
public:
    QTTransferOnSidePanelPage(QTTransferProjectsWizard* wizard, std::vector<Ks::HString> projectIds)
        : QTTransferProjectsPage(wizard, "TransferOnSidePanelPage"), projectIds_(std::move(projectIds)) {}

private:
    void onPageActivated() override;

    const std::vector<Ks::HString> projectIds_;
};

}  // namespace Ku
