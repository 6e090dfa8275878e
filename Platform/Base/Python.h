#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/TextCommand.h"

#include <filesystem>

namespace Ks {

/// A module that scripts import. Static objects register it while their library loads. Its functions are the
/// text commands that are published in it.
class PythonApiModule {
public:
    PythonApiModule(HString name, HString help);
    ~PythonApiModule();
    PythonApiModule(const PythonApiModule&) = delete;
    PythonApiModule& operator=(const PythonApiModule&) = delete;

    const HString& name() const { return name_; }
    const HString& help() const { return help_; }
    static const PythonApiModule* find(std::wstring_view name);
    static std::vector<const PythonApiModule*> all();
    std::vector<const class PythonTextCommandInfo*> functions() const;

private:
    const HString name_, help_;
};

/// How Python calls a text command. Define it as a static object after the command:
///     static const Ks::PythonTextCommandInfo saveCall(saveText, {.arguments = "|si", .keywords = {"path",
///     "id"},
///                                                     .result = 's', .module = "kvn_server", .function =
///                                                     "save"});
/// Commands without one take their parameters as they come, and answer their message.
class PythonTextCommandInfo {
public:
    struct Form {
        /// A letter for each argument: s text, i whole number, d number, O anything; optional ones after "|".
        HString arguments{};
        std::vector<HString> keywords{};
        /// Names that the argument `flags` may hold, one or a list.
        std::vector<HString> flags{};
        /// What the call answers: the message as text (s), number (d) or JSON (j); 0 for nothing.
        char result = 0;
        /// Where the command stands as a function; all commands can be called as `kvn.Area.Name(...)`.
        HString module{}, function{};
    };

    PythonTextCommandInfo(const TextCommand& command, Form form);
    ~PythonTextCommandInfo();
    PythonTextCommandInfo(const PythonTextCommandInfo&) = delete;
    PythonTextCommandInfo& operator=(const PythonTextCommandInfo&) = delete;

    const TextCommand& command() const { return command_; }
    const Form& form() const { return form_; }

private:
    const TextCommand& command_;
    const Form form_;
};

/// A function that a script gave to a text command.
class PythonCallback {
public:
    /// The function that a parameter stands for; not valid when there is none.
    explicit PythonCallback(std::wstring_view parameter);
    bool isValid() const { return function_ != nullptr; }
    /// Calls the function with the object as a dictionary, unless it takes no argument. Returns false when
    /// the function returned False. Exceptions are logged. With a status, the user is waiting for the
    /// function: the status gets the exceptions too, and the user can cancel the function like a script.
    bool operator()(const JSONRef& argument, Status* status = nullptr) const;
    bool operator==(const PythonCallback& other) const = default;

private:
    std::shared_ptr<void> function_;
};

/// Runs Python scripts inside the program. The interpreter starts with the first one.
class PythonManager {
public:
    static PythonManager* get();

    /// Receives what a script prints, while it runs: whole lines, or what it flushes.
    using Output = std::function<void(const IString&)>;
    /// Runs a file to its end. What goes wrong is added to the status, with the file and line. On the
    /// user-interface thread only; a script can't start another one. The windows live on, and after a moment
    /// the user can end the script.
    void runScriptFile(const std::filesystem::path& file, Status& status, const Output& output = {});
    void runScript(std::string_view code, Status& status, const HString& name = "<script>",
                   const Output& output = {});
    /// Receives what scripts print while they run, and how each script ended.
    using Listener = std::function<void(const IString& printed, const Status& outcome)>;
    void listener(Listener listener) { listener_ = std::move(listener); }
    /// Forgets an exception that an earlier script has left.
    void clearKorvanePythonException();

private:
    friend class PythonCallback;
    PythonManager() = default;
    static void interpret(std::string_view code, Status& status, const HString& name, Output hear);
    void announce(const Status& outcome, Status& status) const;

    Listener listener_;
};

}  // namespace Ks
