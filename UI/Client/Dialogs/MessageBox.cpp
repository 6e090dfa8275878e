#include "UI/Client/Dialogs/MessageBox.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Replays.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/MessageBoxDetails.h"
#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Dialogs/RecordedAnswers.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"

#include <QtCore/QPointer>
#include <QtGui/QTextDocumentFragment>
#include <QtWidgets/QApplication>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

namespace {

Ks::IString standardText(int button) {
    static const char* const texts[] = {"OK", "Cancel", "Yes", "No"};
    const int index = std::clamp(button, 0, 3);
    return clientString(texts[index], texts[index]);
}

Ks::IString closeText() {
    return clientString("Close", "Close");
}

/// The message boxes that the user does not want to see again.
class HiddenMessagesOptionGroup : public Ks::OptionGroup {
public:
    static HiddenMessagesOptionGroup* get() {
        static auto* instance = new HiddenMessagesOptionGroup;
        return instance;
    }

    Ks::Option<bool>& isHidden(const Ks::HString& key) {
        return option<bool>(round_() == 0 ? key : key + std::to_string(round_()), false);
    }
    /// Gives the options of all boxes new names, under which no box is hidden. They can't be reset one by
    /// one, since the keys of the boxes are unknown here.
    void showAllAgain() { round_(round_() + 1); }

private:
    HiddenMessagesOptionGroup() : OptionGroup("HiddenMessages") {}
    Ks::Option<int> round_{"Round", 0, this};
};

/// The recorded answers for the message boxes of one line of a script. `step` is the number of this line, as
/// `TranscriptMgr::step` counts. Unused answers are dropped with the line. Those of a replay's last line
/// would otherwise answer what the user is asked next.
struct RecordedAnswers {
    RecordedAnswers() {
        Ks::addReplayObserver([this](bool) { buttons.clear(); });
    }
    std::deque<Ks::IString> buttons;
    int step = 0;
    /// The number of existing `WithoutRecordedAnswers`.
    int ignored = 0;
} recordedAnswers;

const Preference showHidden{
    Preference::general, "showHiddenMessages", "Show the messages again that I have switched off", [] {
        return Preference::checkBox(false, [](bool) { HiddenMessagesOptionGroup::get()->showAllAgain(); });
    }};

}  // namespace

/// The widgets of a message box: icon and text, then the buttons with the main one at the right.
class MessageBox::BoxDialog : public QTFrameWindow {
public:
    explicit BoxDialog(const MessageBox& box)
        : QTFrameWindow(QApplication::activeWindow()), box_(box), refusing_(box.refusing_) {
        setObjectName("messageBox");
        // Titles are plain text, but some callers mark them as bold.
        setWindowTitle(text(box.title_.empty() ? L"Veltra" : box.title_).remove("<b>").remove("</b>"));
        auto* rows = new QVBoxLayout(this);
        rows->setContentsMargins(24, 20, 24, 20);
        rows->setSpacing(16);
        auto* columns = new QGridLayout;
        rows->addLayout(columns, 1);
        columns->setHorizontalSpacing(16);
        columns->setVerticalSpacing(8);
        static const char* const pictures[] = {nullptr, "question", "information", "warning", "error"};
        if (const char* picture = pictures[std::clamp(box.icon_, 0, 4)]) {
            auto* icon = new QLabel(this);
            icon->setPixmap(Theme::get()->picture(picture, 32));
            columns->addWidget(icon, 0, 0, 2, 1, Qt::AlignTop);
        }
        if (!box.title_.empty()) {
            auto* title = new QLabel(windowTitle(), this);
            title->setTextFormat(Qt::PlainText);
            title->setProperty("look", "title");
            columns->addWidget(title, 0, 1);
        }
        // Always rich text. Otherwise a label would show escaped characters of a text without tags literally.
        auto* message = new QLabel(text(box.text_).replace('\n', "<br>"), this);
        message->setObjectName("message");
        message->setTextFormat(Qt::RichText);
        message->setWordWrap(true);
        message->setMinimumWidth(340);
        message->setMaximumWidth(520);
        // The text can only have the focus if it has a link.
        message->setTextInteractionFlags(message->text().contains("<a ") ? Qt::TextBrowserInteraction
                                                                         : Qt::TextSelectableByMouse);
        connect(message, &QLabel::linkActivated, this, [](const QString& address) {
            // If the page belongs to the user's team, the browser is signed in there.
            Ks::BaseAuth::globalInstance()->openOnWeb(address.toStdWString());
        });
        columns->addWidget(message, 1, 1);
        if (!box.checkBox_.empty()) {
            choice_ = new QCheckBox(text(box.checkBox_), this);
            choice_->setObjectName("choice");
            choice_->setChecked(box.checked_);
            columns->addWidget(choice_, 2, 1);
        }
        if (!box.key_.empty()) {
            again_ = new QCheckBox(text(clientString("DontShowAgain", "Don't show this again")), this);
            columns->addWidget(again_, 3, 1);
        }
        columns->setColumnStretch(1, 1);
        rows->addLayout(makeButtons());
        setupUI();
    }

    int answer() const { return answer_; }
    bool dontShowAgain() const { return again_ && again_->isChecked(); }
    bool isChecked() const { return choice_ && choice_->isChecked(); }

    /// Escape and the window's close button press the refusing button if there is one.
    void reject() override {
        if (refusing_ >= 0)
            answer_ = refusing_;
        if (refusing_ >= 0 || box_.closeButton_ || box_.buttons_.size() == 1)
            QTFrameWindow::reject();
    }

private:
    static QString text(const Ks::IString& wide) { return Ks::toQString(wide); }

    QLayout* makeButtons() {
        auto* row = new QHBoxLayout;
        row->setSpacing(8);
        const bool hasCancel = std::ranges::any_of(
            box_.buttons_, [](const Button& button) { return button.standard == cancel; });
        const bool onlyTells = box_.buttons_.size() == 1 && box_.buttons_.front().standard == ok;
        if (box_.closeButton_ && !hasCancel && !onlyTells) {
            auto* close = new QPushButton(text(closeText()), this);
            connect(close, &QPushButton::clicked, this, &QDialog::reject);
            row->addWidget(close);
        }
        row->addStretch();
        QPushButton* main = nullptr;
        const int count = int(box_.buttons_.size());
        for (int i = 0; i < count; ++i) {
            const Button& button = box_.buttons_[std::size_t(i)];
            auto* widget = new QPushButton(text(button.text).replace('&', "&&"), this);
            connect(widget, &QPushButton::clicked, this, [this, i] {
                answer_ = i;
                accept();
            });
            const bool harmless = button.standard == no || (button.standard == ok && count == 1);
            // Many callers make a Cancel button of their own, which is recognised by its text.
            const bool cancels = button.standard == cancel || button.text == standardText(cancel) ||
                                 (button.isDefault && button.text == closeText());
            if (cancels || (harmless && refusing_ < 0))
                refusing_ = i;
            // Without a default button, the last one is the main one. Qt would take the first.
            if (!main && (button.isDefault || i == count - 1))
                main = widget;
            else
                row->addWidget(widget);
        }
        if (main) {
            main->setDefault(true);
            main->setFocus();
            row->addWidget(main);
        }
        return row;
    }

    const MessageBox& box_;
    QCheckBox* choice_ = nullptr;
    QCheckBox* again_ = nullptr;
    int answer_ = dismissed;
    int refusing_;
};

WithoutRecordedAnswers::WithoutRecordedAnswers() {
    ++recordedAnswers.ignored;
}

WithoutRecordedAnswers::~WithoutRecordedAnswers() {
    --recordedAnswers.ignored;
}

ScriptedAnswers* ScriptedAnswers::get() {
    static auto* instance = new ScriptedAnswers;
    return instance;
}

bool ScriptedAnswers::take(Ks::IString& answer) {
    if (answers_.empty())
        return false;
    answer = answers_.front();
    answers_.pop_front();
    return true;
}

Ks::IString MessageBox::plainText(const Ks::IString& rich) {
    return QTextDocumentFragment::fromHtml(Ks::toQString(rich)).toPlainText().simplified().toStdWString();
}

void ScriptedAnswers::refuse(const Ks::IString& question, const Ks::IString& answer) {
    // Before the first line of a script, an upload of an earlier run has asked.
    const bool isOfEarlierRun =
        Ks::TranscriptMgr::get()->step() == 0 && !Ks::TextCommandMgr::get()->runningTextCmds();
    Ks::TextCommandMgr::get()->fail(
        L"Nobody has answered \"" + MessageBox::plainText(question) + L"\". " +
        (isOfEarlierRun ? L"A script with nothing but the answer does: " : L"A line before this one does: ") +
        answer);
}

MessageBoxEventSource* MessageBoxEventSource::get() {
    static auto* instance = new MessageBoxEventSource;
    return instance;
}

int MessageBox::addButton(int standardButton, bool isDefault) {
    buttons_.push_back({standardText(standardButton), standardButton, isDefault});
    return int(buttons_.size()) - 1;
}

int MessageBox::addButton(const Ks::IString& text, bool isDefault) {
    buttons_.push_back({text, -1, isDefault});
    return int(buttons_.size()) - 1;
}

std::vector<Ks::IString> MessageBox::buttons() const {
    std::vector<Ks::IString> texts;
    for (const Button& button : buttons_)
        texts.push_back(button.text);
    return texts;
}

int MessageBox::message(int icon, const Ks::IString& text, const Ks::IString& title) {
    MessageBox box;
    box.icon(icon);
    box.title(title);
    box.text(text);
    return box.show();
}

int MessageBox::scripted() const {
    Ks::IString answer;
    bool isAnswered = ScriptedAnswers::get()->take(answer);
    const auto isMeant = [&](const Button& button) {
        return Ks::Strings::equalIgnoringCase(button.text, answer);
    };
    const bool needsNoAnswer = buttons_.size() == 1 && buttons_[0].standard == ok;
    // The answer may be for what is asked next. An upload can also ask between two lines.
    if (isAnswered && (needsNoAnswer || !Ks::TextCommandMgr::get()->runningTextCmds()) &&
        std::ranges::none_of(buttons_, isMeant)) {
        ScriptedAnswers::get()->giveBack(answer);
        isAnswered = false;
    }
    if (!isAnswered && needsNoAnswer) {
        if (icon_ == errorIcon)
            Ks::TextCommandMgr::get()->fail(plainText(text_));
        else
            appLog(Ks::LogType::information, L"Message: " + text_);
        return 0;
    }
    QStringList possible;
    for (std::size_t i = 0; i < buttons_.size(); ++i) {
        if (isAnswered && isMeant(buttons_[i]))
            return int(i);
        possible << Ks::toQString(Ks::Strings::quote(buttons_[i].text));
    }
    const Ks::IString mistake = isAnswered ? L", not " + Ks::Strings::quote(answer) : L"";
    ScriptedAnswers::refuse(text_, L"Test.Answer " + possible.join(" | ").toStdWString() + mistake);
    return dismissed;
}

std::optional<int> MessageBox::recorded() const {
    auto& [answers, step, ignored] = recordedAnswers;
    if (answers.empty() || ignored > 0 || step != Ks::TranscriptMgr::get()->step())
        return {};
    const auto found = std::ranges::find(buttons_, answers.front(), &Button::text);
    if (found == buttons_.end())
        return {};
    answers.pop_front();
    return int(found - buttons_.begin());
}

int MessageBox::show() {
    if (buttons_.empty())
        addButton(ok, true);
    const auto main = std::ranges::find(buttons_, true, &Button::isDefault);
    const int usual = main != buttons_.end() ? int(main - buttons_.begin()) : 0;
    Ks::Option<bool>* hidden = key_.empty() ? nullptr : &HiddenMessagesOptionGroup::get()->isHidden(key_);
    if (hidden && hidden->value())
        return usual;

    MessageBoxDetails details{title_, text_, icon_, closeButton_, checkBox_, checked_};
    for (const Button& button : buttons_)
        details.buttons.push_back({button.text, button.standard >= 0, button.isDefault});
    MessageBoxShowEvent before(this, std::move(details));
    MessageBoxEventSource::get()->fireMessageBoxShown(before);
    int result = dismissed;
    if (const auto answer = recorded()) {
        result = *answer;
    } else if (ScriptedAnswers::get()->automated() ||
               !qobject_cast<QApplication*>(QCoreApplication::instance())) {
        result = scripted();
    } else {
        // Guarded, since a window that is closed meanwhile deletes its dialogs.
        const QPointer dialog(new BoxDialog(*this));
        dialog->exec();
        if (dialog) {
            result = dialog->answer();
            checked_ = dialog->isChecked();
            // "Don't show this again" counts only if the user accepts, since a hidden box accepts by itself.
            if (hidden && result == usual && dialog->dontShowAgain())
                hidden->value(true);
            delete dialog;
        }
    }
    MessageBoxEvent after(Ks::Event::after, this, result);
    MessageBoxEventSource::get()->fireMessageBoxShown(after);
    return result;
}

namespace {
const Ks::TextCommandFunction answer{
    "Test", "Answer", "Answer the next message box with the button of this text.", "Test.Answer <button>",
    [](const Ks::TextCommandParameters& parameters) {
        if (!ScriptedAnswers::get()->automated())
            return Ks::TextCommandResult(1,
                                         L"The next message box waits for you, since only a run "
                                         L"with \"veltra execute\" answers beforehand.");
        ScriptedAnswers::get()->add(parameters[0]);
        return Ks::TextCommandResult();
    }};

const Ks::TextCommandFunction recordedAnswer{
    "Transcripting", "Answer",
    "<button> Answers a message box of the script's next line, as it was answered during the recording.",
    "%s", [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        auto& [answers, step, ignored] = recordedAnswers;
        const int own = Ks::TranscriptMgr::get()->step();
        if (step != own)
            answers.clear();
        answers.push_back(parameters[0]);
        step = own + 1;
        return {};
    }};
}  // namespace

}  // namespace Ku
