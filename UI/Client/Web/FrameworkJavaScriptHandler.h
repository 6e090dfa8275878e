#pragma once

#include "UI/Client/Web/PageMessages.h"

#include <vector>

class QUrl;

namespace Ku {

/// Messages that all pages may send, and the list of pages that may send messages at all.
class FrameworkJavaScriptHandler : public PageMessages {
public:
    static FrameworkJavaScriptHandler* get();

    /// Adds a page to the list. Only pages on the list, and those in the folders of the program and of
    /// installed components, get a script object. An address includes everything in its folder.
    void addAllowListedPageUrl(const Ks::IString& url);
    const std::vector<Ks::HString>& allowListedPageUrls() const { return allowed_; }
    bool isAllowed(const QUrl& url) const;

private:
    FrameworkJavaScriptHandler();
    std::vector<Ks::HString> allowed_;
};

}  // namespace Ku
