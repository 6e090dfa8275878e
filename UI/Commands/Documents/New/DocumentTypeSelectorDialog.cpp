#include "UI/Commands/Documents/New/DocumentTypeSelectorDialog.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Transcript.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Documents/New/DocumentTypeReplay.h"
#include "UI/Commands/Documents/New/QTPartAssemblyGuideDlg.h"
#include "UI/Commands/FirstLaunch/FirstLaunch.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QApplication>

namespace Ku {

namespace {

void showPartAssemblyGuideIfNeeded() {
    auto& wanted = Ks::GeneralOptionGroup::get()->notifyPartAssemblyWorkflow;
    if (!wanted())
        return;
    // The guide is offered only when the dialog opens for the first time. If a script opens it then, the user
    // never sees the guide.
    wanted(false);
    QWidget* const window = Utility::UI::topLevelWidget();
    if (!window || !FirstLaunchUtils::isAttended())
        return;
    const QPointer guide(new QTPartAssemblyGuideDlg(window));
    guide->doModal();
    delete guide;
}

/// Returns null if the user was signed out while the guide was open, since the dialog would take the keyboard
/// focus from the sign-in page.
QPointer<QTDocumentTypeSelectorDialog> makeDialog(const DocumentTypeSelectorDialog::Infos& infos) {
    const bool wasSignedIn = Ks::BaseAuth::isGlobalInstanceAuthenticated();
    showPartAssemblyGuideIfNeeded();
    if (wasSignedIn && !Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return nullptr;
    const auto title = Commands::localizedString("DocumentTypeSelectorTitle", "What do you want to design?");
    auto* const parent = qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()));
    return new QTDocumentTypeSelectorDialog(Ks::toQString(title), infos, parent);
}

}  // namespace

int DocumentTypeSelectorDialog::show(const Infos& infos) {
    const auto* const transcripts = Ks::TranscriptMgr::get();
    const auto dialog = makeDialog(infos);
    if (!dialog)
        return -1;
    // Removes answers that a script has prepared but not used, since this dialog is for the user.
    if (!transcripts->replaying() && !ScriptedAnswers::get()->automated())
        DocumentTypeReplay::clear();
    DocumentTypeReplay::setupDialogReplayTimer(dialog);

    WorkspaceMgr::get()->showOverlay(true, -1);
    const bool accepted = DialogScript::get()->run(*dialog) == QDialog::Accepted;
    WorkspaceMgr::get()->showOverlay(false, -1);

    // The dialog is null here if its parent window was closed meanwhile.
    const int selectedId = accepted && dialog ? dialog->getSelectedDocumentId() : -1;
    if (transcripts->recording() && !transcripts->replaying())
        DocumentTypeRecording::recordDialogInteraction(selectedId, dialog ? dialog->rightPanel() : nullptr);
    // Removes answers that a script has not used, since they aren't meant for the next dialog.
    DocumentTypeReplay::clear();
    delete dialog;
    return selectedId;
}

void DocumentTypeSelectorDialog::showModeless(const Infos& infos, std::function<void(int)> chosen) {
    const auto dialog = makeDialog(infos);
    if (!dialog)
        return;
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->installClickOutsideFilter();
    QObject::connect(dialog, &QDialog::accepted, dialog, [dialog, chosen = std::move(chosen)] {
        const int id = dialog->getSelectedDocumentId();
        if (id > 0 && chosen)
            Ks::Application::get()->urgentTasks()->add([chosen, id] { chosen(id); },
                                                       "DocumentTypeSelectorDialogAcceptedCallback");
    });
    const auto* const tests = Ks::Test::TestMgr::get();
    if (tests->testing() || tests->inAutoLogin() || Ks::VASUtil::isVASContext())
        QObject::connect(dialog, &QTDocumentTypeSelectorDialog::dialogShown, dialog, &QDialog::accept,
                         Qt::QueuedConnection);
    dialog->show();
}

bool DocumentTypeSelectorDialog::isOpen() {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
        return window->isVisible() && qobject_cast<const QTDocumentTypeSelectorDialog*>(window);
    });
}

}  // namespace Ku
