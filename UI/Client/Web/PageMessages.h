#pragma once

#include "Platform/Base/Json.h"

#include <functional>
#include <map>
#include <optional>

namespace Ku {

class JavaScriptObject;

/// The messages that a page may send, by name:
///
///     on("rename", [this](const Ks::JSONNode& arguments) { return rename(arguments["name"].asHString()); });
///     on("getState", this, &MyController::state);
///
/// A handler takes nothing, the arguments, or the arguments and the page that sent them. Arguments that are
/// plain text arrive as a JSON string. It returns nothing, JSON, a boolean, a number or text, which is sent
/// as it is. An empty `std::optional` means that it hasn't handled the message.
class PageMessages {
public:
    PageMessages() = default;
    virtual ~PageMessages() = default;
    PageMessages(const PageMessages&) = delete;
    PageMessages& operator=(const PageMessages&) = delete;

    /// Replaces an earlier handler of the same message.
    template <class Handler>
    void on(const Ks::HString& message, Handler handler) {
        add(message, [handler](const Ks::JSONNode& arguments, JavaScriptObject* page) {
            return invoke(arguments, page, handler);
        });
    }
    template <class Object, class Method>
    void on(const Ks::HString& message, Object* object, Method method) {
        add(message, [object, method](const Ks::JSONNode& arguments, JavaScriptObject* page) {
            return invoke(arguments, page, method, object);
        });
    }

    /// Returns whether a handler has handled the message. The handler may destroy the table.
    virtual bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                        JavaScriptObject* page);

    /// The arguments as the page has sent them: plain text, or JSON text.
    static Ks::HString textOf(const Ks::JSONRef& arguments) {
        return arguments.isString() ? arguments.asHString() : arguments.stringify();
    }

private:
    using Answer = std::optional<Ks::HString>;
    using Entry = std::function<Answer(const Ks::JSONNode&, JavaScriptObject*)>;
    void add(const Ks::HString& message, Entry entry);

    template <class Handler, class... Object>
    static Answer invoke(const Ks::JSONNode& arguments, JavaScriptObject* page, const Handler& handler,
                         Object*... object) {
        if constexpr (std::is_invocable_v<Handler, Object*..., const Ks::JSONNode&, JavaScriptObject*>)
            return call(handler, object..., arguments, page);
        else if constexpr (std::is_invocable_v<Handler, Object*..., const Ks::JSONNode&>)
            return call(handler, object..., arguments);
        else
            return call(handler, object...);
    }
    template <class Handler, class... Arguments>
    static Answer call(const Handler& handler, const Arguments&... arguments) {
        if constexpr (std::is_void_v<std::invoke_result_t<Handler, const Arguments&...>>) {
            std::invoke(handler, arguments...);
            return Ks::HString();
        } else {
            return toAnswer(std::invoke(handler, arguments...));
        }
    }

    static Answer toAnswer(const Ks::JSONRef& json) { return json.stringify(); }
    static Answer toAnswer(Ks::HString text) { return text; }
    static Answer toAnswer(const char* text) { return text; }
    static Answer toAnswer(const Ks::IString& text) { return Ks::ToHString(text); }
    static Answer toAnswer(bool value) { return value ? "true" : "false"; }
    static Answer toAnswer(int value) { return std::to_string(value); }
    template <class T>
    static Answer toAnswer(const std::optional<T>& value) {
        return value ? toAnswer(*value) : std::nullopt;
    }

    std::map<Ks::HString, Entry> table_;
};

}  // namespace Ku
