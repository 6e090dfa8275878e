#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <deque>
#include <optional>
#include <vector>

namespace Ku {

/// Answers for modal dialogs, given beforehand. An automated run never waits for a person: a question without
/// an answer is refused, and its line fails.
class ScriptedAnswers {
public:
    static ScriptedAnswers* get();

    bool automated() const { return automated_; }
    void automated(bool value) { automated_ = value; }
    void add(const Ks::IString& answer) { answers_.push_back(answer); }
    /// Takes the next answer; false when there is none.
    bool take(Ks::IString& answer);
    void giveBack(const Ks::IString& answer) { answers_.push_front(answer); }
    void clear() { answers_.clear(); }
    /// Makes the running line fail because of this question, which may be rich text. The message names the
    /// text command that answers it beforehand: `answer`.
    static void refuse(const Ks::IString& question, const Ks::IString& answer);

private:
    bool automated_ = false;
    std::deque<Ks::IString> answers_;
};

/// A question or message that the user has to answer.
class MessageBox {
public:
    enum Icon { noIcon = 0, question = 1, informationIcon = 2, warningIcon = 3, errorIcon = 4 };
    enum StandardButton { ok = 0, cancel = 1, yes = 2, no = 3 };
    /// The result when the box was closed without a button. It never means yes, discard or delete.
    static constexpr int dismissed = 2147483647;

    void title(const Ks::IString& title) { title_ = title; }
    /// Rich text. Names and texts of other people have to be escaped with Strings::sanitizeName.
    void text(const Ks::IString& text) { text_ = text; }
    void icon(int icon) { icon_ = icon; }
    /// Returns the position of the button.
    int addButton(int standardButton, bool isDefault = false);
    int addButton(const Ks::IString& text, bool isDefault = false);
    /// Makes Escape press this button. The standard buttons Cancel and No don't need this.
    void refusingButton(int button) { refusing_ = button; }
    /// Adds a Close button, unless the box has a Cancel button or only OK.
    void forceCloseButton(bool value) { closeButton_ = value; }
    /// Adds a check box, whose state `isChecked` returns after the box was closed.
    void checkBox(const Ks::IString& text, bool checked) { checkBox_ = text, checked_ = checked; }
    bool isChecked() const { return checked_; }
    /// The user can tell a box with a key not to appear again. It then returns the position of its default
    /// button.
    void doNotShowAgainKey(const Ks::HString& key) { key_ = key; }

    /// Shows the box and returns the position of the pressed button. A box without buttons gets OK, with
    /// position 0.
    int show();

    const Ks::IString& title() const { return title_; }
    const Ks::IString& text() const { return text_; }
    std::vector<Ks::IString> buttons() const;
    /// Returns a rich text for scripts, in one line.
    static Ks::IString plainText(const Ks::IString& rich);

    /// Show a box with OK.
    static int error(const Ks::IString& text, const Ks::IString& title = {}) {
        return message(errorIcon, text, title);
    }
    static int warning(const Ks::IString& text, const Ks::IString& title = {}) {
        return message(warningIcon, text, title);
    }
    static int information(const Ks::IString& text, const Ks::IString& title = {}) {
        return message(informationIcon, text, title);
    }

private:
    class BoxDialog;
    struct Button {
        Ks::IString text;
        int standard = -1;
        bool isDefault = false;
    };
    static int message(int icon, const Ks::IString& text, const Ks::IString& title);
    int scripted() const;
    std::optional<int> recorded() const;

    Ks::IString title_;
    Ks::IString text_;
    int icon_ = noIcon;
    int refusing_ = -1;
    bool closeButton_ = false;
    Ks::HString key_;
    Ks::IString checkBox_;
    bool checked_ = false;
    std::vector<Button> buttons_;
};

class MessageBoxEvent : public Ks::Event {
public:
    MessageBoxEvent(int timing, const MessageBox* box, int result)
        : Event(timing), box(box), result(result) {}
    const MessageBox* box;
    int result;
};

class MessageBoxEventSite : public Ks::EventSite {
public:
    virtual void messageBoxShown(MessageBoxEvent&) {}
};

class MessageBoxEventSource : public Ks::EventSource<MessageBoxEventSite> {
public:
    static MessageBoxEventSource* get();
    void fireMessageBoxShown(MessageBoxEvent& event) { fire(&MessageBoxEventSite::messageBoxShown, event); }
};

}  // namespace Ku
