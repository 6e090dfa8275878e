/*
 * Opens the Job Status window, not modal, when its command is run, on the uploads tab if the
 * argument `tab` asks for it.
 */
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

void showJobs(const CommandContext& context) {
    const bool wantsUploads = context.argumentAsString("tab") == L"UploadsTab";
    auto* const dialog = QTJobManagerDlg::get();
    if (!dialog)
        return;
    // No button has the id `kUnknownTab`, so any other argument, or none, leaves the window on its
    // current tab.
    dialog->showNonModal(wantsUploads ? QTJobManagerDlg::kUploadsTab : QTJobManagerDlg::kUnknownTab);
    // Gives the window the keyboard focus even if it was already open.
    dialog->activateWindow();
}

}  // namespace

struct ShowJobManagerDlgCmdDef : SimpleCommand {
    ShowJobManagerDlgCmdDef()
        : SimpleCommand({.id = "ShowJobManagerDlgCmd",
                         .name = localizedString("ShowJobManagerDlgCmd", "Job Status"),
                         .run = showJobs}) {}
};
KU_ADDIN_MEMBER(ShowJobManagerDlgCmdDef);

}  // namespace Ku::Commands
