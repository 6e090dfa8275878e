#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

void showJobs(const CommandContext& context, Ks::Status&) {
    const bool wantsUploads = context.argumentAsString("tab") == L"UploadsTab";
    if (auto* const dialog = QTJobManagerDlg::get())
        dialog->showNonModal(wantsUploads ? QTJobManagerDlg::kUploadsTab : QTJobManagerDlg::kUnknownTab);
}

}  // namespace

class ShowJobManagerDlgCmdDef : public FunctionCommandDefinition {
public:
    ShowJobManagerDlgCmdDef() : FunctionCommandDefinition(info(), nullptr, showJobs) {}
    static Info* info() {
        static Info info{L"ShowJobManagerDlgCmd", localizedString("ShowJobManagerDlgCmd", "Job Status")};
        return &info;
    }
};

KU_ADDIN_MEMBER(ShowJobManagerDlgCmdDef);

}  // namespace Ku::Commands
