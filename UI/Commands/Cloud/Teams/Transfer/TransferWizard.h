#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Commands/Widgets/QTWizardDialog.h"

namespace Ku {

class QTTransferProjectsPage;

/// Moves projects of the current hub to a team that the user owns. Its pages hand the team on through it.
class QTTransferProjectsWizard : public QTWizardDialog {
public:
    using Hub = std::shared_ptr<Ks::CloudBrowser::Tenant>;
    using ProjectIds = std::vector<Ks::HString>;

    explicit QTTransferProjectsWizard(QWidget* parent);
    virtual void createPages();

    ProjectIds transferredProjects() const;
    /// Opens a topic of the help, and reports why.
    void browseHelp(const Ks::IString& topic, const Ks::IString& report) const;

    /// Both close the designs of the projects that have left.
    void acceptWizard() override;
    void rejectWizard() override;

    /// Null while there is none.
    Hub targetHub;

protected:
    void addTransferPages(QTTransferProjectsPage* page);
    virtual Ks::IString cancelReport() const { return L"Project transfer wizard canceled on page: "; }

private:
    void closeTransferredProjectDocuments() const;

    QTTransferProjectsPage* transferPage_ = nullptr;
};

/// Begins with the choice of the team, and always takes the given projects along.
class QTTransferProjectsOnSidePanelWizard : public QTTransferProjectsWizard {
public:
    QTTransferProjectsOnSidePanelWizard(ProjectIds projectIds, QWidget* parent)
        : QTTransferProjectsWizard(parent), projectIds_(std::move(projectIds)) {}
    void createPages() override;

private:
    Ks::IString cancelReport() const override { return L"Wizard canceled on page: "; }

    const ProjectIds projectIds_;
};

/// Runs the wizards, and tells the data panel which projects have left. Both return the dialog's result.
struct TransferProjectsDialogs {
    static int transferProjects();
    static int transferProjectsForSidePanel(const std::vector<Ks::HString>& projectIds);
};

}  // namespace Ku
