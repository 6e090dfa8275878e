#pragma once

#include "Platform/Base/Status.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

namespace Ks {

/// The words of a text-command line: separated by blanks, kept together by quotes; inside quotes a backslash
/// escapes a quote or a backslash. `Strings::quote` is the counterpart.
struct Token {
    IString text;
    bool quoted = false;
    /// Whether the closing quote is missing.
    bool open = false;
};
using Tokens = std::vector<Token>;
Tokens parseLine(std::wstring_view line);

/// The arguments of a text command. Words such as `/name` without quotes are flags, all others are
/// parameters. A missing parameter is an empty text. If a parameter should be a number and isn't, an
/// exception is thrown, and the command fails with a message.
class TextCommandParameters {
public:
    explicit TextCommandParameters(Tokens tokens = {}, bool viaUI = false);

    int parameters() const { return int(positional_.size()); }
    const IString& parameter(int index) const;
    const IString& operator[](int index) const { return parameter(index); }
    int parameterAsInt(int index) const;
    double parameterAsDouble(int index) const;
    /// Returns the path of a file that the command will write. Throws an exception if the file can't be
    /// written, for example because its folder doesn't exist.
    std::filesystem::path parameterAsTarget(int index) const;
    /// `name` has no slash. Upper and lower case are the same.
    bool hasFlag(std::string_view name) const;
    const std::vector<IString>& flags() const { return flags_; }
    /// All words in their order, for commands that don't use parameters and flags.
    const Tokens& tokens() const { return tokens_; }
    /// Whether a user has typed the line.
    bool viaUI() const { return viaUI_; }

private:
    Tokens tokens_;
    std::vector<IString> positional_;
    std::vector<IString> flags_;
    bool viaUI_;
};

struct TextCommandResult {
    TextCommandResult(int code = 0, IString message = {}) : code(code), message(std::move(message)) {}
    explicit TextCommandResult(const Status& status)
        : code(status.exitCode()), message(status.toString()), status(status) {}

    int code;
    IString message;
    void* pointer = nullptr;
    Status status;
};

/// The words that a text command accepts, such as `<file> [width height] [/wide]`.
struct TextCommandUsage {
    /// Reads the words from a format such as `Area.Name good|bad [time] | list`. If the format doesn't begin
    /// with the command's name, uses all words in `<>` and `[]` and all flags in the format and the help
    /// text. Dots stand for any number of words, and `/<name>` for any flag or word.
    TextCommandUsage(const HString& name, const HString& help, const HString& format);

    IString text;
    int least = 0, most = 0;
    /// Whether a call with too few words is refused before the command runs. Otherwise the command itself
    /// checks this.
    bool isExact;
    std::vector<IString> flags;
    bool takesAnyFlag;
};

/// What the assistant may do with a text command. There is only one value so far, so text commands don't
/// store it.
enum class MCPCmdType { none = 0 };

/// A command for scripts and the text-command window, called as `Area.Name parameters`. Static objects are
/// registered when their library is loaded, until it is unloaded.
class TextCommand {
public:
    TextCommand(HString area, HString name, HString help, HString format = {}, MCPCmdType = MCPCmdType::none);
    virtual ~TextCommand();
    TextCommand(const TextCommand&) = delete;
    TextCommand& operator=(const TextCommand&) = delete;

    virtual TextCommandResult execute(const TextCommandParameters& parameters) const = 0;
    /// Returns what is wrong with the flags or the number of words. Empty if they are right.
    virtual IString mistake(const TextCommandParameters& parameters) const;
    /// "Usage: Area.Name <file> [width]"
    IString usageLine() const;
    /// The words that the command takes, followed by the help text.
    HString description() const;

    const HString& area() const { return area_; }
    const HString& name() const { return name_; }
    const HString& help() const { return help_; }
    const HString& format() const { return format_; }
    const TextCommandUsage& usage() const;

    /// Finds a command by "Area.Name", without regard to upper and lower case. Returns null if there is none.
    static const TextCommand* find(std::string_view fullName);

private:
    const HString area_, name_, help_, format_;
    mutable std::optional<TextCommandUsage> usage_;
};

/// A text command that calls a function and needs no class of its own.
class TextCommandFunction : public TextCommand {
public:
    using Body = std::function<TextCommandResult(const TextCommandParameters&)>;
    TextCommandFunction(HString area, HString name, HString help, HString format, Body body)
        : TextCommand(std::move(area), std::move(name), std::move(help), std::move(format)),
          body_(std::move(body)) {}
    TextCommandResult execute(const TextCommandParameters& parameters) const override {
        return body_(parameters);
    }

private:
    Body body_;
};

namespace TextCmdUtilities {
/// Whether this installation allows text commands for developers.
bool isAllowedTextCommand();
}  // namespace TextCmdUtilities

/// The description of an area, for the help.
class TextCommandSubjectArea {
public:
    TextCommandSubjectArea(const HString& name, const HString& description);
};

class TextCommandMgr {
public:
    static TextCommandMgr* get();

    /// Runs a line and returns its result when it has ended. Never throws an exception.
    TextCommandResult executeCommand(std::wstring_view line, bool viaUI = false);
    TextCommandResult executeCommandWithoutOutput(std::wstring_view line) { return run(line, false); }
    /// Whether the lines come from an automated run or a replay. Each line then follows the last one at once
    /// and relies on it.
    static bool isScript();
    /// Makes the running line of a script fail, whatever its command returns. In other runs, only logs the
    /// reason.
    void fail(const IString& reason);
    /// Returns and clears the reason of a failure that was reported after its line had ended, such as by a
    /// task of that line.
    IString takeFailure() { return std::exchange(failure_, {}); }
    /// Whether a text command runs at the moment.
    bool runningTextCmds() const { return running_ > 0; }
    std::vector<const TextCommand*> commands() const;
    HString areaDescription(std::string_view area) const;
    /// For tests: `output` gets the lines of `executeCommand` and their results.
    void output(std::function<void(const IString&)> output) { output_ = std::move(output); }

private:
    TextCommandMgr() = default;
    TextCommandResult run(std::wstring_view line, bool viaUI);
    std::atomic<int> running_{0};
    IString failure_;
    std::function<void(const IString&)> output_;
};

}  // namespace Ks
