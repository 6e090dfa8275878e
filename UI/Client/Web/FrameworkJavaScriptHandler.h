#pragma once

#include "UI/Client/Web/PageMessages.h"

#include <vector>

class QUrl;

namespace Ku {

/// What all pages may ask, whoever shows them; and which pages may ask at all.
class FrameworkJavaScriptHandler : public PageMessages {
public:
    static FrameworkJavaScriptHandler* get();

    /// Only pages on this list get a script object: everything in the folder of such an address.
    void addAllowListedPageUrl(const Ks::IString& url);
    const std::vector<Ks::HString>& allowListedPageUrls() const { return allowed_; }
    bool isAllowed(const QUrl& url) const;

private:
    FrameworkJavaScriptHandler();
    std::vector<Ks::HString> allowed_;
};

}  // namespace Ku
