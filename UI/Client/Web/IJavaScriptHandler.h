#pragma once

#include "Platform/Base/UniqueString.h"
#include "UI/Client/Web/PageMessages.h"

namespace Ku {

/// Receives the messages of all pages whose script object has its identifier. If several handlers have the
/// same identifier, they are called in the order of their creation, until one handles the message.
class IJavaScriptHandler : public PageMessages {
public:
    explicit IJavaScriptHandler(const Ks::UniqueString* identifier);
    ~IJavaScriptHandler() override;

    /// Calls the handlers with the page's identifier, then `FrameworkJavaScriptHandler`, until one handles
    /// the message.
    static bool dispatch(JavaScriptObject* page, const Ks::HString& message, const Ks::HString& arguments,
                         Ks::HString& answer);

private:
    const Ks::UniqueString* const identifier_;
};

}  // namespace Ku
