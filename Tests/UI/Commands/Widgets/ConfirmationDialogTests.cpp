/*
 * Builds the confirmation dialog for leaving or archiving a project and compares its texts and
 * buttons with a table of cases. With open documents the dialog becomes a mere notice, with an OK
 * button and no way to cancel.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Commands/Widgets/QTConfirmationDialog.h"

#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

using testing::HasSubstr;

TEST(ConfirmationDialog, SaysWhatWillHappenToTheProject) {
    const struct {
        bool leave;
        int openDocuments;
        const wchar_t* kind;
        const char *title, *button, *message;
    } cases[] = {
        {true, 0, L"CLOSED", "Leave Project", "Leave Project", "It is a closed project"},
        {true, 0, L"SECRET", "Leave Project", "Leave Project", "It is a secret project"},
        {true, 0, L"OPEN", "Leave Project", "Leave Project", "leave <b>&lt;img src=x&gt; %1</b>?"},
        {false, 0, L"OPEN", "Archive Project", "Archive", "no longer be available.</li></ul>"},
        {false, 0, L"CONTROLLED", "Archive Project", "Archive", "no longer be available.</li></ul>"},
        {true, 2, L"OPEN", "Leave Project", "OK", "in the project <p1>&lt;img src=x&gt; %1</p1>"},
        {false, 2, L"OPEN", "Archive Project", "OK", "Documents of <b>&lt;img src=x&gt; %1</b>"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.message);
        Ku::QTConfirmationDialog dialog(each.leave, each.openDocuments, L"<img src=x> %1", each.kind);
        const std::string message = dialog.findChild<QLabel*>("infoLabel")->text().toStdString();
        EXPECT_THAT(message, HasSubstr(each.message));
        EXPECT_EQ(dialog.findChild<QLabel*>("titleLabel")->text(), each.title);
        // The dialog isn't shown here, so isVisible() would be false for both kinds. isHidden()
        // tells whether the button itself was hidden.
        EXPECT_EQ(dialog.findChild<QPushButton*>("CancelButton")->isHidden(), each.openDocuments > 0);
        auto* const button = dialog.findChild<QPushButton*>("SaveButton");
        EXPECT_EQ(button->text(), each.button);
        // The button accepts the dialog even where it says OK and the project can't be left yet.
        button->click();
        EXPECT_EQ(dialog.result(), QDialog::Accepted);
    }
}
