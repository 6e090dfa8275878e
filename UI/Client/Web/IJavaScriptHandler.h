#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

#include <vector>

namespace Ku {

class JavaScriptObject;

/// Receives what pages with one script object say. Several handlers may share an identifier: each is asked in
/// the order in which they were made, until one takes the message.
class IJavaScriptHandler {
public:
    explicit IJavaScriptHandler(const Ks::UniqueString* identifier);
    virtual ~IJavaScriptHandler();
    IJavaScriptHandler(const IJavaScriptHandler&) = delete;
    IJavaScriptHandler& operator=(const IJavaScriptHandler&) = delete;

    /// `arguments` and `answer` are JSON or plain text. False: not mine. The handler and its browser may be
    /// deleted inside the call. The last argument is passed on unused.
    virtual bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                        Ks::HString*& extra) = 0;

    /// Asks the handlers of the page's identifier, then those for all pages.
    static bool dispatch(JavaScriptObject* page, const Ks::HString& message, const Ks::HString& arguments,
                         Ks::HString& answer);

private:
    const Ks::UniqueString* const identifier_;
};

}  // namespace Ku
