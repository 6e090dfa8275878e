/*
 * Builds a message dialog whose second button depends on the variant, and turns the user's choice
 * into 1 or 0. The constructor picks that button from a table and connects it to accept, while the
 * first button rejects; `ask` then runs the dialog and compares the result. Construction and a
 * click on a details button are reported to analytics.
 */
#include "UI/Commands/Widgets/QTBlockingDialog.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;

namespace {

// A row's index in the table below is the value of its variant, so the rows have to follow the
// order of the enum: joinProject = 4 finds "joinProjBtn".
struct WayOut {
    const char* objectName;
    const char* key;
    const char* text;
};

/// The additional button of each variant of the dialog. The first variant has none.
constexpr WayOut waysOut[] = {
    {},
    {"detailsBtn", "Details_Button", "Details"},
    {"requestBtn", "Request_access_Button", "Request Access"},
    {"detailsBtn", "Details_Button", "Details"},
    {"joinProjBtn", "Join_project_Button", "Join Project"},
    {"openDesignBtn", "Open_Design_Button", "Open Design"},
    {"restoreBtn", "Restore_Button", "Restore"},
};

void report(const wchar_t* name, const wchar_t* action) {
    AnalyticsMgr::get()->track(Ks::Analytics::Report(name, {}, L"CrossProjectXRef", action));
}

}  // namespace

QTBlockingDialog::QTBlockingDialog(QWidget* parent, const Ks::IString& title, const Ks::IString& message,
                                   int variant)
    : QTFrameWindow(parent), variant_(variant) {
    setObjectName("QTBlockingDialog");
    auto* const column = DialogParts::addHeader(this, Ks::toQString(title), 492, "closeBtn");
    QLabel* const content = DialogParts::addText(column, Ks::toQString(message));
    content->setObjectName("content_label");
    // Only a text with links gets this interaction, which also makes it selectable and focusable.
    if (content->text().contains("<a "))
        content->setTextInteractionFlags(Qt::TextBrowserInteraction);
    // QLabel emits this signal because, by default, it doesn't open external links itself.
    connect(content, &QLabel::linkActivated, this,
            [](const QString& address) { Ks::OS::platformShellOpen(address.toStdWString()); });

    QHBoxLayout* const buttons = DialogParts::addButtonRow(column);
    QPushButton* main =
        DialogParts::addButton(buttons, "cancelBtn",
                               variant == ok ? localizedQString("Update_OK_Button", "OK")
                                             : localizedQString("Update_Close_Button", "Close"));
    connect(main, &QPushButton::clicked, this, &QDialog::reject);
    // A variant outside the table gets just the first button, and so does `ok`, whose row has no
    // names.
    if (variant > ok && variant < int(std::size(waysOut))) {
        const WayOut& way = waysOut[variant];
        main = DialogParts::addButton(buttons, way.objectName, localizedQString(way.key, way.text));
        connect(main, &QPushButton::clicked, this, &QDialog::accept);
    }
    // `main` is now the last button added, so Enter chooses the solution if there is one.
    main->setDefault(true);
    main->setFocus();
    setupUI();
    report(L"CPXBlockingOpen", L"DialogPopup");
}

int QTBlockingDialog::ask() {
    if (Ks::VASUtil::isVASContext())
        return variant_ == openDesign;
    const int answer = doModal();
    if (answer == Accepted && (variant_ == details || variant_ == referenceDetails))
        report(L"CPXRequestAccessDetails", L"RequestAccessDetailsClicked");
    return answer == Accepted;
}

}  // namespace Ku
