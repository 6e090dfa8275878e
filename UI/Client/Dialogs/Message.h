#pragma once

#include "Platform/Base/Text.h"

#include <functional>

namespace Ku {

/// A message to the user. It needs no answer, unless `goOn` is set, which makes it a question.
class Message {
public:
    /// `severity` is an icon of MessageBox. Text and title are rich text: names go through
    /// Strings::sanitizeName first.
    static Message make(Ks::IString text, Ks::IString key, int severity, Ks::IString title = {}) {
        return {std::move(text), std::move(key), std::move(title), severity};
    }

    const Ks::IString& key() const { return key_; }
    const Ks::IString& text() const { return text_; }
    const Ks::IString& title() const { return title_; }
    int severity() const { return severity_; }

    /// The text of the button beside Cancel, which makes the message a question.
    Ks::IString goOn;
    bool accepted = false;
    /// Whether the text answers what the user has just tried in the active design. The message disappears
    /// when he leaves that design.
    bool isAboutThisDesign = false;

private:
    Message(Ks::IString text, Ks::IString key, Ks::IString title, int severity)
        : text_(std::move(text)), key_(std::move(key)), title_(std::move(title)), severity_(severity) {}
    Ks::IString text_, key_, title_;
    int severity_;
};

/// Receives the answer to the message with the same key. A question without a receiver isn't asked.
class ResponseReceiver {
public:
    using Callback = std::function<void(const Message&)>;
    ResponseReceiver(const Message& message, Callback callback);
    ~ResponseReceiver();
    ResponseReceiver(const ResponseReceiver&) = delete;
    ResponseReceiver& operator=(const ResponseReceiver&) = delete;

private:
    const Ks::IString key_;
};

/// Shows messages as notices. A message replaces the one with the same key. A question is asked in a message
/// box, after the call has returned.
class MessageManager {
public:
    static MessageManager* get();
    void addMessage(const Message& message);
};

}  // namespace Ku
