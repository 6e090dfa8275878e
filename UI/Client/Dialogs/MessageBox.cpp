#include "UI/Client/Dialogs/MessageBox.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPushButton>

namespace Ku {

namespace {

Ks::IString standardText(int button) {
    static const char* const texts[] = {"OK", "Cancel", "Yes", "No"};
    const int index = std::clamp(button, 0, 3);
    return Ks::StringTable::getLocalizedString("KuClient", texts[index], texts[index]);
}

/// The boxes that the user does not want to see again.
class HiddenMessagesOptionGroup : public Ks::OptionGroup {
public:
    static HiddenMessagesOptionGroup* get() {
        static auto* instance = new HiddenMessagesOptionGroup;
        return instance;
    }

private:
    HiddenMessagesOptionGroup() : OptionGroup("HiddenMessages") {}
};

}  // namespace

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

int MessageBox::message(int icon, const Ks::IString& text) {
    MessageBox box;
    box.icon(icon);
    box.text(text);
    return box.show();
}

int MessageBox::scripted() const {
    Ks::IString answer;
    if (!ScriptedAnswers::get()->take(answer)) {
        appLog(Ks::LogType::warning, L"Nobody is there to answer: " + text_);
        return buttons_.size() == 1 && buttons_[0].standard == ok ? 0 : dismissed;
    }
    for (std::size_t i = 0; i < buttons_.size(); ++i) {
        if (Ks::Strings::equalIgnoringCase(buttons_[i].text, answer))
            return int(i);
    }
    appLog(Ks::LogType::warning, L"No button \"" + answer + L"\" in: " + text_);
    return dismissed;
}

int MessageBox::show(bool) {
    if (buttons_.empty())
        addButton(ok, true);
    Ks::Option<bool>* hidden =
        key_.empty() ? nullptr : &HiddenMessagesOptionGroup::get()->option<bool>(key_, false);
    if (hidden && hidden->value()) {
        const auto found = std::find_if(buttons_.begin(), buttons_.end(), [](const Button& b) { return b.isDefault; });
        return found != buttons_.end() ? int(found - buttons_.begin()) : 0;
    }

    MessageBoxEvent before(Ks::Event::before, this, dismissed);
    MessageBoxEventSource::get()->fireMessageBoxShown(before);
    int result = dismissed;
    if (ScriptedAnswers::get()->automated() || !qobject_cast<QApplication*>(QCoreApplication::instance())) {
        result = scripted();
    } else {
        // TODO(dialogs): the application's own look for message boxes.
        QMessageBox box(QMessageBox::Icon(icon_ == question ? QMessageBox::Question
                                          : icon_ == errorIcon ? QMessageBox::Critical
                                          : icon_ == warningIcon ? QMessageBox::Warning
                                          : icon_ == informationIcon ? QMessageBox::Information
                                                                     : QMessageBox::NoIcon),
                        QString::fromStdWString(title_), QString::fromStdWString(text_), QMessageBox::NoButton,
                        QApplication::activeWindow());
        std::vector<QAbstractButton*> shown;
        for (const Button& button : buttons_) {
            const bool refuses = button.standard == cancel || button.standard == no;
            auto* pushButton = box.addButton(QString::fromStdWString(button.text),
                                             refuses ? QMessageBox::RejectRole : QMessageBox::AcceptRole);
            if (button.isDefault)
                box.setDefaultButton(pushButton);
            if (button.standard == cancel)
                box.setEscapeButton(pushButton);
            shown.push_back(pushButton);
        }
        box.exec();
        const auto pressed = std::find(shown.begin(), shown.end(), box.clickedButton());
        if (pressed != shown.end())
            result = int(pressed - shown.begin());
    }
    MessageBoxEvent after(Ks::Event::after, this, result);
    MessageBoxEventSource::get()->fireMessageBoxShown(after);
    return result;
}

namespace {
const Ks::TextCommandFunction answer{"Test", "Answer", "Answer the next message box with the button of this text.",
                                     "%s", [](const Ks::TextCommandParameters& parameters) {
                                         ScriptedAnswers::get()->add(parameters[0]);
                                         return Ks::TextCommandResult();
                                     }};
}

}  // namespace Ku
