#pragma once

#include "Platform/Base/Text.h"

#include <functional>
#include <map>
#include <vector>

class QUrl;

namespace Ku {

class JavaScriptObject;

/// What all pages may ask, whoever shows them; and which pages may ask at all.
class FrameworkJavaScriptHandler {
public:
    static FrameworkJavaScriptHandler* get();

    /// False: nobody knows this message.
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page = nullptr);
    /// Adds a message that every page may send. The function gives the answer; it may keep a guarded pointer
    /// to the page and send it events later.
    using Answer = std::function<Ks::HString(const Ks::HString& arguments, JavaScriptObject* page)>;
    void addMessage(const Ks::HString& message, Answer answer) { messages_[message] = std::move(answer); }

    /// Only pages on this list get a script object: everything in the folder of such an address.
    void addAllowListedPageUrl(const Ks::IString& url);
    const std::vector<Ks::HString>& allowListedPageUrls() const { return allowed_; }
    bool isAllowed(const QUrl& url) const;

private:
    FrameworkJavaScriptHandler();
    std::vector<Ks::HString> allowed_;
    std::map<Ks::HString, Answer> messages_;
};

}  // namespace Ku
