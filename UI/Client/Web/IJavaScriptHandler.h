#pragma once

#include "Platform/Base/UniqueString.h"
#include "UI/Client/Web/PageMessages.h"

namespace Ku {

/// Receives what pages with one script object say. Several handlers may share an identifier: each is asked in
/// the order in which they were made, until one takes the message.
class IJavaScriptHandler : public PageMessages {
public:
    explicit IJavaScriptHandler(const Ks::UniqueString* identifier);
    ~IJavaScriptHandler() override;

    /// Asks the handlers of the page's identifier, then those for all pages.
    static bool dispatch(JavaScriptObject* page, const Ks::HString& message, const Ks::HString& arguments,
                         Ks::HString& answer);

private:
    const Ks::UniqueString* const identifier_;
};

}  // namespace Ku
