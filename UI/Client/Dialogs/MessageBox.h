#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <deque>
#include <optional>
#include <vector>

namespace Ku {

/// Answers given beforehand for everything modal. In an automated run nothing ever waits for a person: what
/// has no answer is refused, and the line that asked fails.
class ScriptedAnswers {
public:
    static ScriptedAnswers* get();

    bool automated() const { return automated_; }
    void automated(bool value) { automated_ = value; }
    void add(const Ks::IString& answer) { answers_.push_back(answer); }
    /// Takes the next answer; false when there is none.
    bool take(Ks::IString& answer);
    void clear() { answers_.clear(); }
    /// Has the running line fail because of this question, and says what answers it beforehand.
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
    /// The answer of a box that was closed without a button. Never means yes, discard or delete.
    static constexpr int dismissed = 2147483647;

    void title(const Ks::IString& title) { title_ = title; }
    /// Rich text: names and other people's texts go through Strings::sanitizeName first.
    void text(const Ks::IString& text) { text_ = text; }
    void icon(int icon) { icon_ = icon; }
    void dialogStyle(int style) { style_ = style; }
    /// Answers the button's position.
    int addButton(int standardButton, bool isDefault = false);
    int addButton(const Ks::IString& text, bool isDefault = false);
    /// Has Escape press this button, whose own words don't tell that it refuses.
    void refusingButton(int button) { refusing_ = button; }
    /// Offers to close the box although it has no refusing button.
    void forceCloseButton(bool value) { closeButton_ = value; }
    /// Offers a further choice, which is asked for after the box was shown.
    void checkBox(const Ks::IString& text, bool checked) { checkBox_ = text, checked_ = checked; }
    bool isChecked() const { return checked_; }
    /// A box with a key can be told not to appear again; it then answers the default button's position.
    void doNotShowAgainKey(const Ks::HString& key) { key_ = key; }

    /// Shows the box and answers the position of the pressed button, in the order added. A box without
    /// buttons gets OK, which answers 0.
    int show();

    const Ks::IString& title() const { return title_; }
    const Ks::IString& text() const { return text_; }
    std::vector<Ks::IString> buttons() const;

    static int error(const Ks::IString& text) { return message(errorIcon, text); }
    static int warning(const Ks::IString& text) { return message(warningIcon, text); }
    static int information(const Ks::IString& text) { return message(informationIcon, text); }

private:
    class BoxDialog;
    struct Button {
        Ks::IString text;
        int standard = -1;
        bool isDefault = false;
    };
    static int message(int icon, const Ks::IString& text);
    int scripted() const;
    std::optional<int> recorded() const;

    Ks::IString title_;
    Ks::IString text_;
    int icon_ = noIcon;
    int style_ = 0;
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
