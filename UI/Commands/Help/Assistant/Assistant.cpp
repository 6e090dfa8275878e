/*
 * Shows the assistant as a panel docked in the main window, and the form for a support request. A
 * question goes from the input field to a search of the manual, and the result is appended to the
 * conversation. A link there either opens outside the program or runs a tool, which prepares an
 * image file and passes it to the preview command. VAChatHandler creates, hides and deletes the
 * panel and tells its listener about it, so opening and closing have to go through it. The support
 * form doesn't need the panel and ends in a text file.
 */
#include "UI/Commands/Help/Assistant/Assistant.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Help/ManualWindow.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QDockWidget>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QToolButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;
using Commands::Manual;

namespace {

/// A link with this scheme in the conversation runs a tool, such as "Save a picture of the design".
constexpr char toolScheme[] = "tool";

// The child widgets belong to the panel through Qt's parent relation, so deleting it at logout
// also deletes the conversation. A tool that a link has queued can outlive the panel.
class AssistantWindow : public QDockWidget {
public:
    explicit AssistantWindow(QWidget* parent)
        : QDockWidget(localizedQString("VANewChatCmd", "Varnholt Assistant"), parent),
          conversation_(new Commands::ManualText([this](const QUrl& link) { follow(link); }, this)),
          question_(new QLineEdit(this)) {
        setObjectName("assistantWindow");
        setAllowedAreas(Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea);
        // Removed from the main window's menu of panels, since hiding the window there wouldn't update the
        // toolbar button.
        toggleViewAction()->setVisible(false);
        setTitleBarWidget(makeTitle());
        conversation_->setObjectName("assistantConversation");
        conversation_->document()->setDocumentMargin(12);
        question_->setObjectName("assistantQuestion");
        question_->setPlaceholderText(localizedQString("AssistantPrompt", "What are you looking for?"));
        question_->setAccessibleName(question_->placeholderText());
        connect(question_, &QLineEdit::returnPressed, this, &AssistantWindow::answer);
        // The handler sets the focus on the panel, and the proxy passes it on, so the user can
        // type a question at once.
        setFocusProxy(question_);

        auto* const contents = new QWidget(this);
        contents->setMinimumWidth(200);
        auto* const column = new QVBoxLayout(contents);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSpacing(0);
        column->addWidget(conversation_, 1);
        auto* const row = new QHBoxLayout;
        row->setContentsMargins(8, 8, 8, 8);
        row->addWidget(question_);
        column->addLayout(row);
        setWidget(contents);
        // follow() and runTool() take these links apart: "tool:save" has the scheme "tool" and the
        // path "save". A name that runTool() doesn't test for is treated like "picture".
        say(localizedQString(
            "AssistantIntroduction",
            "This assistant has no language model and sends nothing anywhere. It looks up your words in "
            "the manual, and runs these tools:\n\n"
            "- [Show a picture of the design](tool:picture)\n"
            "- [Save a picture of the design](tool:save)\n"
            "- [Show an image file](tool:preview)"));
    }

    void say(const QString& markdown) {
        // The whole conversation is kept as Markdown and set again with each message. The blank
        // line ends the last paragraph, so that a following "## " starts a heading. Moving the
        // cursor to the end scrolls to the new message.
        said_ += markdown + "\n\n";
        conversation_->markdown(said_);
        conversation_->moveCursor(QTextCursor::End);
    }

private:
    QWidget* makeTitle() {
        auto* const title = new QWidget(this);
        title->setObjectName("panelTitle");
        // The QDockWidget constructor has already set the window title. The label copies it once
        // and doesn't follow later changes.
        auto* const text = new QLabel(windowTitle());
        text->setObjectName("panelTitleText");
        // In a narrow window the title is cut off instead of the button.
        text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        auto* const cross = new QToolButton;
        cross->setIcon(Icons::named("close"));
        cross->setToolTip(localizedQString("CommandDialogClose", "Close"));
        cross->setAccessibleName(cross->toolTip());
        // Goes through the handler instead of hiding the panel directly, since the listener must
        // hear of it to release the toolbar button.
        connect(cross, &QToolButton::clicked, this, [] { VAChatHandler::get()->closeVarnholtAssistant(); });
        auto* const row = new QHBoxLayout(title);
        row->setContentsMargins(12, 4, 4, 4);
        row->addWidget(text, 1);
        row->addWidget(cross);
        return title;
    }

    void answer() {
        // Surrounding spaces are removed and inner ones reduced to one. The field is cleared
        // before the test, so an input of spaces disappears without an answer.
        const QString question = question_->text().simplified();
        question_->clear();
        if (question.isEmpty())
            return;
        const QString found = manual_.results(question, 3);
        say("## " + Manual::literal(question) + "\n\n" +
            (found.isEmpty() ? localizedQString("ManualNoResults", "No page mentions these words.") : found));
    }

    void follow(const QUrl& link) {
        if (link.scheme() != toolScheme) {
            Ks::OS::platformShellOpen(link.toString(QUrl::FullyEncoded).toStdWString());
            return;
        }
        // Tools open dialogs. While one is open, the user may close this window or replace the text that
        // contains the link. So the tool runs later, with copies of the data.
        Ks::Application::get()->tasks()->add([window = QPointer(this), tool = link.path()] {
            const QString trouble = runTool(tool);
            if (window && !trouble.isEmpty())
                window->say(trouble);
        });
    }

    /// Runs a tool. Returns an error message; empty after success, and when the user cancels.
    static QString runTool(const QString& tool) {
        // Tested before the file dialog opens, so the user doesn't choose a file in vain. The
        // session is needed only for this test, while the canvas also supplies the picture.
        const AssetSession* const session = SessionMgr::get()->activeAssetSession();
        GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas();
        if (!session || !canvas || !canvas->isVisible())
            return localizedQString("AssistantNoDesign",
                                    "Pictures are shown beside a design. Open one first.");
        Ks::IString chosen;
        if (tool == "preview" &&
            !FileDialog::getFilenameForOpen(
                localizedString("AssistantImages", "Images (*.png *.jpg *.jpeg);;All Files (*)"), chosen))
            return {};
        // The preview command deletes its file if it is temporary. So it gets a copy and not the user's own
        // file.
        const std::filesystem::path folder = Ks::TemporaryFile::generate("picture", {});
        // For "preview" with the chosen file "Plan.jpg", the name is "Plan.jpg" and the file is
        // copied into the new folder. For the other tools `chosen` is still empty, so the canvas
        // is saved there as "Picture.png". The name is also passed on as the title.
        const QString name = chosen.empty() ? "Picture.png" : QFileInfo(Ks::toQString(chosen)).fileName();
        const QString source = Ks::toQString(Ks::FileUtil::makePrivateFolder(folder).string()) + '/' + name;
        if (chosen.empty() ? !canvas->picture().save(source) : !QFile::copy(Ks::toQString(chosen), source))
            return localizedQString("AssistantNoPicture", "The picture could not be prepared.");
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument("ImageSource", source.toStdWString());
        context.addArgument("Title", name.toStdWString());
        // 1 for "save", which asks for a target at once, and 0 for the tools that show the image
        // first.
        context.addArgument("AutoDownload", int(tool == "save"));
        CommandDefinitionMgr::get()->executeCommand(L"PreviewImageCommand", context);
        return {};
    }

    Commands::ManualText* const conversation_;
    QLineEdit* const question_;
    const Commands::Manual manual_;
    QString said_;
};

// Asks for a file and writes the request to it. Returns false both when the user cancels and when
// writing fails, so that the caller keeps the form open. `path` goes in as the proposed name and
// comes back as the chosen file.
bool saveRequest(const QString& subject, const QString& description, const Ks::IString& entryPoint) {
    Ks::IString path = localizedString("SupportRequestFile", "Support request") + L".txt";
    if (!FileDialog::getFilenameForSave(localizedString("SupportRequestFilter", "Text files (*.txt)"), path))
        return false;
    // All values are passed in a single call of arg(). With a chain of calls, a "%2" that the user
    // has typed in the subject would be replaced by the next value.
    const QString request =
        QStringLiteral("Subject: %1\nProgram: %2\nSystem: %3\nWritten: %4\nOpened from: %5\n\n%6\n")
            .arg(subject,
                 Ks::toQString(Ks::Services::ApplicationEditionService::get()->productNameWithVersion()),
                 QSysInfo::prettyProductName(), QDateTime::currentDateTime().toString(Qt::ISODate),
                 Ks::toQString(entryPoint), description);
    const Ks::Status status = Ks::FileUtil::writeFile(Ks::toPath(path), request.toStdString());
    if (status.isError())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
    return status.isOk();
}

}  // namespace

// The handler is created by the first call and subscribes to the tips only then, so earlier tips
// don't reach it.
VAChatHandler* VAChatHandler::get() {
    static VAChatHandler instance;
    return &instance;
}

VAChatHandler::VAChatHandler() {
    InsightsEventSource::get()->subscribe(this);
}

bool VAChatHandler::isVAWindowReallyVisible() const {
    return window_ && window_->isVisible();
}

void VAChatHandler::showDockableVarnholtAssistant(bool hasNews) {
    auto* const frame = qobject_cast<QMainWindow*>(Utility::UI::topLevelWidget());
    if (!frame)
        return;
    // The pointer is null before the first use and again after a logout. In between, the hidden
    // panel is reused with its conversation.
    if (!window_) {
        auto* const dock = new AssistantWindow(frame);
        frame->addDockWidget(Qt::RightDockWidgetArea, dock);
        frame->resizeDocks({dock}, {300}, Qt::Horizontal);
        window_ = dock;
    }
    // Finds the announced tip by its id, since only the id was stored. If the list no longer has
    // it, the panel opens without a message. The cast is valid because window_ is only ever set to
    // an AssistantWindow.
    for (const Ks::JSONRef& tip : InsightsManager::get()->getInsights(false).children()) {
        if (hasNews && tip["id"].asHString() == latestTip_)
            static_cast<AssistantWindow*>(window_.data())
                ->say("## " + Ks::toQString(tip["title"].asHString() + "\n\n" + tip["text"].asHString()));
    }
    window_->show();
    window_->setFocus();
    if (listener_)
        listener_->onVAHostWindowEvent(true);
}

// Only hides the panel, so the conversation is still there at the next opening. The listener is
// told even if there was no panel.
void VAChatHandler::closeVarnholtAssistant() {
    if (window_)
        window_->hide();
    if (listener_)
        listener_->onVAHostWindowEvent(false);
}

void VAChatHandler::showInsight(InsightEvent& event) {
    // If the guide is open, it shows the tip itself. The tip that appears with a user's first command is the
    // same for everybody, so it isn't announced.
    if (event.expire || UIBaseOptionGroup::get()->guidePanelVisible() ||
        LocalRulesEngine::get()->getVocabularyCount() <= 1)
        return;
    // Only the last id is kept. If two tips arrive before the user opens the panel, it shows the
    // second one.
    latestTip_ = event.id;
    hasNewInsight_ = true;
    if (listener_)
        listener_->onChatNotification();
}

void VAChatHandler::userLoggedOut(Ks::Event&) {
    // The mark is reset first, because closing notifies the listener, which removes the badge only
    // when no tip is waiting. The panel is deleted so that the next user doesn't see this
    // conversation. The QPointer then becomes null by itself.
    resetHasNewInsight();
    closeVarnholtAssistant();
    delete window_;
}

void ChatController::showSupportForm(const Ks::IString& entryPoint) {
    QDialog dialog(Utility::UI::topLevelWidget());
    dialog.setObjectName("supportRequest");
    QVBoxLayout* const column =
        DialogParts::addHeader(&dialog, localizedQString("SupportRequestTitle", "Support Request"), 440);
    DialogParts::addText(
        column,
        localizedQString("SupportRequestText",
                         "No support agent is connected to this installation. Describe what happened, "
                         "and send the saved file to whoever looks after Veltra for you."));
    auto* const subject = new QLineEdit;
    subject->setObjectName("supportSubject");
    subject->setPlaceholderText(localizedQString("SupportRequestSubject", "Subject"));
    subject->setAccessibleName(subject->placeholderText());
    auto* const description = new QPlainTextEdit;
    description->setObjectName("supportDescription");
    description->setPlaceholderText(
        localizedQString("SupportRequestDescription", "What did you do, and what happened?"));
    description->setAccessibleName(description->placeholderText());
    description->setTabChangesFocus(true);
    column->addWidget(subject);
    column->addWidget(description);
    QHBoxLayout* const buttons = DialogParts::addButtonRow(column);
    QObject::connect(DialogParts::addButton(buttons, "supportCancel", localizedQString("Cancel", "Cancel")),
                     &QPushButton::clicked, &dialog, &QDialog::reject);
    QPushButton* const save = DialogParts::addButton(buttons, "supportSave",
                                                     localizedQString("SupportRequestSave", "Save..."), true);
    // The field starts empty and hasn't sent textChanged yet, so the button must be disabled here.
    // Afterwards a subject of spaces keeps it disabled, while the description may stay empty.
    save->setEnabled(false);
    QObject::connect(subject, &QLineEdit::textChanged, save,
                     [save](const QString& text) { save->setEnabled(!text.trimmed().isEmpty()); });
    // The form closes only after the file is written. After an error or a cancelled file dialog it
    // stays open with the user's text. The captured references are valid because the dialog is a
    // local object of this function.
    QObject::connect(save, &QPushButton::clicked, &dialog, [&] {
        if (saveRequest(subject->text(), description->toPlainText(), entryPoint))
            dialog.accept();
    });
    DialogScript::get()->run(dialog);
}

}  // namespace Ku
