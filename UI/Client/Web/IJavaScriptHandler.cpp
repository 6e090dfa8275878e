/*
 * Keeps the living handlers in a list, which their constructor and destructor maintain, and passes
 * a page's message along it until one accepts.
 */
#include "UI/Client/Web/IJavaScriptHandler.h"

#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"

namespace Ku {

namespace {
std::vector<IJavaScriptHandler*>& handlers() {
    // Never deleted, so that handlers destroyed at program exit can still remove themselves.
    static auto* all = new std::vector<IJavaScriptHandler*>;
    return *all;
}
}  // namespace

IJavaScriptHandler::IJavaScriptHandler(const Ks::UniqueString* identifier) : identifier_(identifier) {
    handlers().push_back(this);
}

IJavaScriptHandler::~IJavaScriptHandler() {
    std::erase(handlers(), this);
}

bool IJavaScriptHandler::dispatch(JavaScriptObject* page, const Ks::HString& message,
                                  const Ks::HString& arguments, Ks::HString& answer) {
    const auto* const identifier = page->identifier();
    const QPointer<JavaScriptObject> alive(page);
    // A handler may create or delete others while it runs, so the loop uses a copy and looks each
    // one up in the current list before reading its identifier.
    const auto asked = handlers();
    for (IJavaScriptHandler* handler : asked) {
        const auto& living = handlers();
        if (std::find(living.begin(), living.end(), handler) == living.end() ||
            handler->identifier_ != identifier)
            continue;
        if (handler->handle(message, arguments, answer, alive))
            return true;
    }
    return FrameworkJavaScriptHandler::get()->handle(message, arguments, answer, alive);
}

}  // namespace Ku
