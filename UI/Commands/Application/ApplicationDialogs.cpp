/*
 * Offers four small application commands: an about box, a dialog that adds a note to the log, the
 * preferences and a simple message. The table at the end ties each definition name to a function
 * that makes the declaration, and the declaration's run member leads to the functions above it.
 * Both dialogs live on the stack: they are filled from top to bottom through DialogParts, then
 * doModal blocks until the user closes them. The functions share no state, so a run leaves nothing
 * behind except what it writes to the log or opens.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QSysInfo>
#include <QtWidgets/QPlainTextEdit>

namespace Ku::Commands {

namespace {

void showAboutBox() {
    const Ks::IString product =
        Ks::ToIString(Ks::Services::ApplicationEditionService::get()->frontFacingProductName());
    QTFrameWindow dialog(Utility::UI::topLevelWidget());
    dialog.setObjectName("AboutBox");
    auto* const column =
        DialogParts::addHeader(&dialog, localizedQString("AboutTitle", "About %1%", product), 420);
    // Made without a parent, like the layouts below. The row takes it in, and the dialog's column
    // takes in the row, so none of them is deleted by hand here.
    auto* const mark = new QLabel;
    // The pixmap is made for the pixel ratio of the dialog's screen, so it stays sharp there. At a
    // ratio of 2, the 64 by 64 mark has 128 by 128 device pixels.
    mark->setPixmap(Icons::named("mark").pixmap(QSize(64, 64), dialog.devicePixelRatioF()));
    auto* const facts = new QVBoxLayout;
    auto* const row = new QHBoxLayout;
    row->setSpacing(16);
    row->addWidget(mark, 0, Qt::AlignTop);
    // The stretch of 1 gives the facts all the width that the mark, with its stretch of 0, doesn't
    // need.
    row->addLayout(facts, 1);
    column->addLayout(row);
    // Adds one line to the facts. The text is treated as markup, so callers must escape whatever
    // doesn't come from a fixed text. The look is stored as a dynamic property of the label, and
    // the mouse flag lets the user select and copy the line.
    const auto addFact = [facts](const QString& text, const char* look) {
        QLabel* const label = DialogParts::addText(facts, text);
        label->setProperty("look", look);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    };
    addFact(localizedQString("AboutVersion", "<b>Version %1%</b>",
                             Ks::ToIString(Ks::SoftwareVersion::versionString())),
            "");
    addFact(localizedQString("AboutPurpose", "3D product design, with projects, versions and teams."), "");
    // Escaped because these names come from the system: a name with "&" has to arrive in the label
    // as "&amp;".
    addFact((QSysInfo::prettyProductName() + ", " + QSysInfo::currentCpuArchitecture()).toHtmlEscaped(),
            "caption");
    // Shows the folder above the user's data directory: for /a/b/c the line names /a/b.
    addFact(localizedQString(
                "AboutData", "Your data: %1%",
                Ks::Strings::sanitizeName(Ks::ToIString(Ks::PathInfo::userDataDirectory().parent_path()))),
            "caption");
    // qVersion gives the version of the Qt library that is loaded at run time, which can differ
    // from the one used for compiling.
    addFact(localizedQString(
                "AboutLibraries",
                "Made with Qt %1%, Embree, Open CASCADE, oneTBB, Boost, SQLite, libzip, libcurl, libxml2, "
                "Python and the Breeze icons.",
                qVersion()),
            "caption");
    auto* const close = DialogParts::addButton(DialogParts::addButtonRow(column), "okButton",
                                               localizedQString("CloseDiagnosticsDialog", "Close"), true);
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::accept);
    dialog.doModal();
}

void showAnnotateLogDialog() {
    QTFrameWindow dialog(Utility::UI::topLevelWidget());
    dialog.setObjectName("AnnotateLogFileDialog");
    auto* const column =
        DialogParts::addHeader(&dialog, localizedQString("AnnotateLogFile", "Annotate Log File"), 420);
    DialogParts::addText(column,
                         localizedQString("AnnotateLogText",
                                          "Your note goes into the log with the present time, and marks the "
                                          "moment at which something went wrong."));
    // Belongs to the dialog once it is in the column. The dialog stays in scope until the end of
    // the function, so the text can still be read after doModal has returned.
    auto* const note = new QPlainTextEdit;
    note->setObjectName("note");
    note->setAccessibleName(localizedQString("AnnotateLogNote", "Note"));
    // Tab moves on to the buttons instead of putting a tab character into the note, so the dialog
    // can be used from the keyboard.
    note->setTabChangesFocus(true);
    note->setFixedHeight(96);
    column->addWidget(note);
    QPushButton* const ok =
        DialogParts::addOkAndCancel(column, localizedQString("AnnotateLogAdd", "Add to Log"));
    DialogParts::enableWhileFilled(ok, note);
    // Written as one line, so that the note can't imitate other entries of the log.
    if (dialog.doModal() == QDialog::Accepted)
        Ks::appLog(Ks::LogType::information, "Annotation: " + note->toPlainText().simplified().toStdString());
}

/// Disabled before the sign-in, since that replaces the preferences with those of the user.
bool canShowPreferences(const CommandContext& context) {
    // An application bar has to exist, and then either the shown home tab or an asset session in
    // the context is enough.
    return ApplicationBar::get(-1) && (HomeTabSelectionUtility::isHomeTabShown() || context.assetSession());
}

void showToolsMessage() {
    MessageBox box;
    box.text(L"This is the unused tool command");
    box.show();
}

// The first string of an entry names the definition, while the id inside the declaration names the
// command; the two differ and must not be mixed up. Since the declarations come from lambdas,
// localized names are looked up when SimpleCommands calls them, not as arguments of this table.
const SimpleCommands commands{{"AboutBoxCmdDef",
                               []() -> CommandDeclaration {
                                   return {.id = "AboutBoxCommand",
                                           .name = localizedString("AboutBoxCommand", "About"),
                                           .undisturbing = true,
                                           .run = showAboutBox};
                               }},
                              {"AnnotateLogFileCmdDef",
                               []() -> CommandDeclaration {
                                   return {.id = "AnnotateLogFileCommand",
                                           .name = localizedString("AnnotateLogFile", "Annotate Log File"),
                                           .repeatable = true,
                                           .undisturbing = true,
                                           .run = showAnnotateLogDialog};
                               }},
                              {"PreferencesCmdDef",
                               []() -> CommandDeclaration {
                                   // Run is wrapped in a lambda because showPreferences can also
                                   // be given the name of an option group, as the graphics
                                   // diagnostics do. Here it is called without one.
                                   return {.id = "PreferencesCommand",
                                           .name = localizedString("PreferencesCommand", "Preferences"),
                                           .undisturbing = true,
                                           .domainIntent = L"Platform",
                                           .applies = canShowPreferences,
                                           .run = [] { UIApplication::showPreferences(); }};
                               }},
                              {"ToolsCmdDef", []() -> CommandDeclaration {
                                   return {.id = "ToolsCommand",
                                           .name = localizedString("ToolsCommand", "Tools"),
                                           .icon = Resources::Tools(),
                                           .undisturbing = true,
                                           .run = showToolsMessage};
                               }}};

}  // namespace
}  // namespace Ku::Commands
