/*
 * Shows a warning with at most one action besides closing, and reports its use to analytics. The
 * constructor keeps the texts and reports the popup; exec builds the message box from them and
 * turns the pressed button into 0 or 1.
 */
#include "UI/Commands/Adaptations/QT/Dialogs/QTBlockingDialog.h"

#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using Commands::localizedString;

namespace {

// An empty text means that the variant has no action. That holds for ok and for numbers outside
// the enum, and exec relies on it.
Ks::IString actionText(int variant) {
    switch (variant) {
        case QTBlockingDialog::details:
        case QTBlockingDialog::referenceDetails:
            return localizedString("Details_Button", "Details");
        case QTBlockingDialog::requestAccess:
            return localizedString("Request_access_Button", "Request Access");
        case QTBlockingDialog::joinProject:
            return localizedString("Join_project_Button", "Join Project");
        case QTBlockingDialog::openDesign:
            return localizedString("Open_Design_Button", "Open Design");
        default:
            return {};
    }
}

void report(const wchar_t* name, const wchar_t* action) {
    AnalyticsMgr::get()->track(Ks::Analytics::Report(name, {}, L"CrossProjectXRef", action));
}

}  // namespace

QTBlockingDialog::QTBlockingDialog(QWidget*, const Ks::IString& title, const Ks::IString& message,
                                   int variant)
    : title_(title), message_(message), variant_(variant) {
    report(L"CPXBlockingOpen", L"DialogPopup");
}

int QTBlockingDialog::exec() {
    MessageBox box;
    box.title(title_);
    box.text(message_);
    box.icon(MessageBox::warningIcon);
    const Ks::IString action = actionText(variant_);
    if (action.empty()) {
        box.addButton(variant_ == ok ? localizedString("Update_OK_Button", "OK")
                                     : localizedString("Update_Close_Button", "Close"),
                      true);
        box.show();
        return 0;
    }
    box.addButton(action, true);
    box.forceCloseButton(true);
    // The action is the first button, so the box answers 0 for it, while exec itself returns 1.
    // Any other answer counts as closing.
    if (box.show() != 0)
        return 0;
    // Only the two variants with the "Details" button report the click.
    if (variant_ == details || variant_ == referenceDetails)
        report(L"CPXRequestAccessDetails", L"RequestAccessDetailsClicked");
    return 1;
}

}  // namespace Ku
