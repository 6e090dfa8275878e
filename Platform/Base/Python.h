#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/TextCommand.h"

#include <chrono>
#include <filesystem>

namespace Ks {

/// A module that scripts can import. Static objects register it when their library is loaded. Its functions
/// are the text commands whose `PythonTextCommandInfo` names this module.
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

/// The arguments and the result of a text command when Python calls it. Define a static object after the
/// command:
///     static const Ks::PythonTextCommandInfo saveCall(
///         saveText, {.arguments = "|si", .keywords = {"path", "id"}, .result = 's',
///                    .module = "kvn_server", .function = "save"});
/// Without such an object, Python can pass any arguments, but not by name, and the result is the command's
/// message.
class PythonTextCommandInfo {
public:
    struct Form {
        /// A letter for the type of each argument: s text, i integer, d number, O anything. Optional
        /// arguments come after "|".
        HString arguments{};
        std::vector<HString> keywords{};
        /// The flags that can be passed with the argument `flags`, as one text or a list.
        std::vector<HString> flags{};
        /// The type of the result: the command's message as text (s), number (d) or JSON (j); 0 for no
        /// result.
        char result = 0;
        /// The module and the name under which scripts find the command as a function. Besides, each command
        /// can be called as `kvn.Area.Name(...)`.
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

/// A Python function that a script has passed to a text command.
class PythonCallback {
public:
    /// Finds the function for a parameter of a text command. Not valid if the parameter isn't a function.
    explicit PythonCallback(std::wstring_view parameter);
    bool isValid() const { return function_ != nullptr; }
    /// The name of the file that contains the function.
    IString file() const;
    /// Calls the function with the object as a dictionary, unless it takes no argument. Returns false when
    /// the function returned False. Exceptions are logged, and also added to the status if there is one. The
    /// user can cancel the function like a script. Without a status, it is then never called again, since the
    /// program calls such a function for each event. In the window, he is told once that it fails.
    bool operator()(const JSONRef& argument, Status* status = nullptr) const;
    bool operator==(const PythonCallback& other) const { return function_ == other.function_; }

private:
    std::shared_ptr<void> function_;
    /// The current folder of the script when it passed the function. Relative paths in the function start
    /// there.
    std::filesystem::path folder_;
};

/// Runs Python scripts inside the program. The first script starts the interpreter.
class PythonManager {
public:
    static PythonManager* get();

    /// Called while a script runs, with one or more complete lines that it has printed, and with an
    /// incomplete line when the script flushes its output or ends.
    using Output = std::function<void(const IString&)>;
    /// Runs a script and returns when it has ended. Errors are added to the status, with the file and the
    /// line. Must be called on the user-interface thread. While a script runs, another one can
    /// start only during a text command that the script has called. The windows are painted meanwhile. If the
    /// script takes long, the user can cancel it.
    void runScriptFile(const std::filesystem::path& file, Status& status, const Output& output = {});
    void runScript(std::string_view code, Status& status, const HString& name = "<script>",
                   const Output& output = {});
    /// Called with the text that scripts and their functions print, with the result at the end of each
    /// script, and with the error of a function that has failed.
    using Listener = std::function<void(const IString& printed, const Status& outcome)>;
    void listener(Listener listener) { listener_ = std::move(listener); }
    /// Called before each script, which may take the program with it: neither a long calculation inside a
    /// library nor a crash there can be stopped.
    void beforeScripts(std::function<void()> prepare) { prepare_ = std::move(prepare); }
    /// From now on, a script ends only when its threads have ended, but for daemon threads.
    void waitForThreads() { waitsForThreads_ = true; }
    bool isRunning() const;
    /// For what comes after the end of a script, whose caller can't report it any more. `show` is called when
    /// a thread has failed, or a function for events that no listener hears of. Another script may be running
    /// then, and must not fail for it. `write` is called with what functions print, and each time with the
    /// error of such a function.
    void showLate(std::function<void(const Status&)> show, Output write = {}) {
        showLate_ = std::move(show);
        writeLate_ = std::move(write);
    }
    void reportLate(const Status& failure) const;
    /// After this time, the running script ends, and so do the functions that the program calls before it
    /// closes. They may wait for something that never comes.
    void endWithin(std::chrono::seconds time);
    /// Runs what scripts have registered with Python's `atexit`, unless a script closes the program itself.
    void end();
    /// Clears an exception that remains from an earlier script.
    void clearKorvanePythonException();

private:
    friend class PythonCallback;
    PythonManager() = default;
    static void interpret(std::string_view code, Status& status, const HString& name, Output hear);
    void tell(const IString& printed) const;
    void tellLate(const IString& printed) const;
    void announce(const Status& outcome, Status& status) const;

    Listener listener_;
    std::function<void()> prepare_;
    std::function<void(const Status&)> showLate_;
    Output writeLate_;
    bool waitsForThreads_ = false;
};

}  // namespace Ks
