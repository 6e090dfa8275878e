/*
 * Runs the project transfer as a modal wizard, in one form that picks the target hub itself and
 * one that lets the user choose it. Both end with the page that moves the projects and a closing
 * page about switching hubs. The wizard holds the target hub that its pages share, and asks the
 * transfer page which projects have arrived. Their open documents are closed when the wizard is
 * accepted or cancelled, and the data panel is told after the dialog has ended.
 */
#include "UI/Commands/Cloud/Teams/Transfer/TransferWizard.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Cloud/Teams/Transfer/TransferPages.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/WizardControls.h"

#include <QtWidgets/QBoxLayout>

namespace Ku {

using Commands::localizedQString;
using Ks::CloudBrowser::Browser;

namespace {

// Closing page, where Next is labelled OK and accepts the wizard instead of looking for a further
// page. The animation starts on activation, because the page is built long before it is seen.
class QTSwitchInfoPage : public QTWizardPage {
public:
    explicit QTSwitchInfoPage(QTWizardDialog* wizard)
        : QTWizardPage(wizard, "SwitchInfoPage"),
          picture_(new AnimatedPicture(Commands::Resources::TPSwitchTeamAnimation(), 180)) {
        addText("introLabel", localizedQString("SwitchInfoPageIntroStr", "<b>Everything is settled.</b>"));
        addText("infoLabel",
                localizedQString(
                    "SwitchInfoPageInfoStr",
                    "You can switch between Hubs anytime by selecting appropriate Hub in Hubs menu."));
        column_->addWidget(picture_, 1, Qt::AlignCenter);
    }

private:
    void onPageActivated() override {
        wizard_->setButtonVisible(QTWizardDialog::Back, false, this);
        wizard_->setButtonText(QTWizardDialog::Next, localizedQString("QTWizardDialogOkStr", "OK"), this);
        picture_->play();
    }
    void onWizardButton(QTWizardDialog::WizardButtons button) override {
        button == QTWizardDialog::Next ? wizard_->acceptWizard() : QTWizardPage::onWizardButton(button);
    }

    AnimatedPicture* const picture_;
};

// Creates the pages here and not in the constructor, so that the side panel wizard's own
// createPages() is used.
int run(QTTransferProjectsWizard&& wizard) {
    wizard.createPages();
    const int result = wizard.doModal();
    const Ks::JSONNode moved("[]");
    // Doesn't depend on the result of the dialog, because some projects may have arrived before
    // the user cancelled. If none has, the panel isn't told.
    for (const Ks::HString& id : wizard.transferredProjects())
        moved.push_back(id);
    if (moved.size() > 0)
        Commands::DataPanel::send("refreshProjectsAfterTranfer", moved.stringify());
    return result;
}

}  // namespace

QTTransferProjectsWizard::QTTransferProjectsWizard(QWidget* parent)
    : QTWizardDialog(localizedQString("QTTransferProjectsWizardTitle", "Projects transfer"),
                     L"TransferProjects", L"TPWizard", parent) {}

// Takes the first team that the user owns: of a colleague's team and two of his own, the first of
// his own. If there is none, targetHub stays null and the project page keeps Next disabled.
void QTTransferProjectsWizard::createPages() {
    const auto user = Browser::get()->getCurrentUserAsync();
    for (const Hub& hub : Browser::get()->getTenantsAsync()) {
        if (!targetHub && user && hub->type() == hub->team && hub->ownerId() == user->id())
            targetHub = hub;
    }
    addTransferPages(new QTTransferProjectsPage(this));
}

// No target is preset here, as the hub page sets it before the project page is activated.
void QTTransferProjectsOnSidePanelWizard::createPages() {
    addPage(new QTChooseHubPage(this));
    addTransferPages(new QTTransferOnSidePanelPage(this, projectIds_));
}

void QTTransferProjectsWizard::addTransferPages(QTTransferProjectsPage* page) {
    addPage(transferPage_ = page);
    addPage(new QTSwitchInfoPage(this));
    trackAnalytics(L"Transfer project wizard invoked");
}

// Before createPages() there is no transfer page, and the result is empty.
QTTransferProjectsWizard::ProjectIds QTTransferProjectsWizard::transferredProjects() const {
    return transferPage_ ? transferPage_->transferredProjects() : ProjectIds();
}

void QTTransferProjectsWizard::browseHelp(const Ks::IString& topic, const Ks::IString& report) const {
    trackAnalytics(report);
    Ks::OS::platformShellOpen(Ks::Utility::getLocalizedHelpQueryWebSite(topic));
}

void QTTransferProjectsWizard::acceptWizard() {
    closeTransferredProjectDocuments();
    trackAnalytics(L"Project transfer wizard accepted");
    QTWizardDialog::acceptWizard();
}

// Cancelling doesn't bring back projects that have arrived, so their documents are closed here
// too. The current page is read for the report before the base class ends the dialog.
void QTTransferProjectsWizard::rejectWizard() {
    closeTransferredProjectDocuments();
    trackAnalytics(cancelReport() + currentPage()->objectName().toStdWString());
    QTWizardDialog::rejectWizard();
}

void QTTransferProjectsWizard::closeTransferredProjectDocuments() const {
    // The list is complete before the first document is closed, and its references keep the
    // entries usable for the isValid() check.
    for (const auto& document : documentsOfProjects(transferredProjects())) {
        // The document may have been closed together with another one. Referenced designs have no tab, and
        // are closed together with the designs that use them.
        DocumentSession* const session = Ks::DocumentMgr::get()->isValid(document.get())
                                             ? SessionMgr::documentSession(document.get())
                                             : nullptr;
        if (!session)
            continue;
        // Each document gets a context of its own, so the command sees just one session argument.
        auto context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(CommandContext::documentSessionArgumentName(), session);
        CommandMgr::get()->executeCommand(L"CloseDocumentCommand", context);
    }
}

int TransferProjectsDialogs::transferProjects() {
    return run(QTTransferProjectsWizard(Utility::UI::topLevelWidget()));
}

int TransferProjectsDialogs::transferProjectsForSidePanel(const std::vector<Ks::HString>& projectIds) {
    return run(QTTransferProjectsOnSidePanelWizard(projectIds, Utility::UI::topLevelWidget()));
}

}  // namespace Ku
