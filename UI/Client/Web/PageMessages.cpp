/*
 * Finds the handler for a page's message by name and runs it with the arguments as JSON; `answer`
 * changes only if the handler has handled the message.
 */
#include "UI/Client/Web/PageMessages.h"

namespace Ku {

namespace {

Ks::JSONNode parse(const Ks::HString& arguments) {
    if (const Ks::JSONNode json(arguments); json.isValid())
        return json;
    // Text that isn't valid JSON, such as a single word, becomes a JSON string by way of a holder.
    const Ks::JSONNode holder;
    holder["text"] = arguments;
    return holder.detachChild("text");
}

}  // namespace

void PageMessages::add(const Ks::HString& message, Entry entry) {
    table_[message] = std::move(entry);
}

bool PageMessages::handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                          JavaScriptObject* page) {
    const auto found = table_.find(message);
    if (found == table_.end())
        return false;
    // A copy, since the handler may destroy its controller.
    const Entry handler = found->second;
    Answer given = handler(parse(arguments), page);
    if (given)
        answer = std::move(*given);
    return given.has_value();
}

}  // namespace Ku
