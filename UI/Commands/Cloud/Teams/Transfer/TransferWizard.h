#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Commands/Widgets/QTWizardDialog.h"

namespace Ku {

class QTTransferProjectsPage;

/// Transfers projects of the current hub to the user's own team, or in the derived class to a team that the
/// user chooses. The pages share the team through this class.
class QTTransferProjectsWizard : public QTWizardDialog {
public:
    using Hub = std::shared_ptr<Ks::CloudBrowser::Tenant>;
    using ProjectIds = std::vector<Ks::HString>;

    explicit QTTransferProjectsWizard(QWidget* parent);
    virtual void createPages();

    ProjectIds transferredProjects() const;
    /// Opens a topic of the help. `report` is the text for the usage report.
    void browseHelp(const Ks::IString& topic, const Ks::IString& report) const;

    /// Both functions close the designs of the transferred projects. Some projects may already be transferred
    /// when the user cancels the wizard.
    void acceptWizard() override;
    void rejectWizard() override;

    /// The team to which the projects are transferred. Null until one is chosen.
    Hub targetHub;

protected:
    void addTransferPages(QTTransferProjectsPage* page);
    virtual Ks::IString cancelReport() const { return L"Project transfer wizard canceled on page: "; }

private:
    void closeTransferredProjectDocuments() const;

    QTTransferProjectsPage* transferPage_ = nullptr;
};

/// Transfers projects that the user has chosen in the data panel. Begins with the choice of the team.
class QTTransferProjectsOnSidePanelWizard : public QTTransferProjectsWizard {
public:
    QTTransferProjectsOnSidePanelWizard(ProjectIds projectIds, QWidget* parent)
        : QTTransferProjectsWizard(parent), projectIds_(std::move(projectIds)) {}
    void createPages() override;

private:
    Ks::IString cancelReport() const override { return L"Wizard canceled on page: "; }

    const ProjectIds projectIds_;
};

/// Run the wizards, and tell the data panel which projects were transferred. Both functions return the
/// dialog's result.
struct TransferProjectsDialogs {
    static int transferProjects();
    static int transferProjectsForSidePanel(const std::vector<Ks::HString>& projectIds);
};

}  // namespace Ku
