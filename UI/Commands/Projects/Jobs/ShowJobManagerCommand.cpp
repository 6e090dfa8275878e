#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

void showJobs(const CommandContext& context) {
    const bool wantsUploads = context.argumentAsString("tab") == L"UploadsTab";
    if (auto* const dialog = QTJobManagerDlg::get())
        dialog->showNonModal(wantsUploads ? QTJobManagerDlg::kUploadsTab : QTJobManagerDlg::kUnknownTab);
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
