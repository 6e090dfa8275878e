#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ku {

class AssetSession;

/// Something that the user should know and needn't answer.
class Message {
public:
    /// `severity` is an icon of MessageBox. Text and title are rich text: names go through
    /// Strings::sanitizeName first.
    static Message make(Ks::IString text, Ks::IString key, int severity, Ks::IString title = {}, int = 4,
                        int sensitivity = 2, const std::vector<Ks::IString>& = {}, AssetSession* = nullptr) {
        return {std::move(text), std::move(key), std::move(title), severity};
    }

    const Ks::IString& key() const { return key_; }
    const Ks::IString& text() const { return text_; }
    const Ks::IString& title() const { return title_; }
    int severity() const { return severity_; }

private:
    Message(Ks::IString text, Ks::IString key, Ks::IString title, int severity)
        : text_(std::move(text)), key_(std::move(key)), title_(std::move(title)), severity_(severity) {}
    Ks::IString text_, key_, title_;
    int severity_;
};

/// Shows messages among the application's notices. A message replaces the one with its key.
class MessageManager {
public:
    static MessageManager* get();
    void addMessage(const Message& message);
};

}  // namespace Ku
