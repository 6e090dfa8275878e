#pragma once

#include "Platform/Base/Status.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

namespace Ks {

/// The words of a text-command line: separated by blanks, kept together by quotes; inside quotes a backslash
/// escapes a quote or a backslash. `Strings::quote` is the counterpart.
struct Token {
    IString text;
    bool quoted = false;
    /// Whether its closing quote is missing.
    bool open = false;
};
using Tokens = std::vector<Token>;
Tokens parseLine(std::wstring_view line);

/// What a text command was given. Unquoted words `/name` are flags, all others count as parameters. A missing
/// parameter reads as empty; a number that is none throws, and the manager answers code 1 with a message.
class TextCommandParameters {
public:
    explicit TextCommandParameters(Tokens tokens = {}, bool viaUI = false);

    int parameters() const { return int(positional_.size()); }
    const IString& parameter(int index) const;
    const IString& operator[](int index) const { return parameter(index); }
    int parameterAsInt(int index) const;
    double parameterAsDouble(int index) const;
    /// The path of a file that the command will write. Throws when its folder doesn't exist.
    std::filesystem::path parameterAsTarget(int index) const;
    /// Whether the flag was given. `name` has no slash, and its case doesn't matter.
    bool hasFlag(std::string_view name) const;
    const std::vector<IString>& flags() const { return flags_; }
    /// All words in order, for commands that read them in their own way.
    const Tokens& tokens() const { return tokens_; }
    /// Whether a person typed the line.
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

/// The words that a text command takes, as its declaration shows them: `<file> [width height] [/wide]`.
struct TextCommandUsage {
    /// Reads the words from the format, such as `Area.Name good|bad [time] | list`, or from what format and
    /// help text mention in `<>` and `[]` and as `/flag`. Dots stand for any number of words, and `/<name>`
    /// for any flag or word.
    TextCommandUsage(const HString& name, const HString& help, const HString& format);

    IString text;
    int least = 0, most = 0;
    /// Whether the number of words is checked before the command runs. Otherwise the command checks itself,
    /// since some words have a default.
    bool isExact;
    std::vector<IString> flags;
    bool takesAnyFlag;
};

/// What the assistant may do with a text command.
enum class MCPCmdType { none = 0 };

/// A command for scripts and the text-command window, called as `Area.Name parameters`. Static objects of
/// derived classes register themselves while their library loads, and leave when it is unloaded.
class TextCommand {
public:
    TextCommand(HString area, HString name, HString help, HString format = {}, MCPCmdType = MCPCmdType::none);
    virtual ~TextCommand();
    TextCommand(const TextCommand&) = delete;
    TextCommand& operator=(const TextCommand&) = delete;

    virtual TextCommandResult execute(const TextCommandParameters& parameters) const = 0;
    /// What is wrong with the number of words or the flags. Empty when nothing is.
    virtual IString mistake(const TextCommandParameters& parameters) const;
    /// "Usage: Area.Name <file> [width]"
    IString usageLine() const;
    /// The help text, followed by the words that the command takes.
    HString description() const;

    const HString& area() const { return area_; }
    const HString& name() const { return name_; }
    const HString& help() const { return help_; }
    const HString& format() const { return format_; }
    const TextCommandUsage& usage() const;

    /// The command "Area.Name", whatever its case, or null.
    static const TextCommand* find(std::string_view fullName);

private:
    const HString area_, name_, help_, format_;
    mutable std::optional<TextCommandUsage> usage_;
};

/// A text command made of a function, for those that need no class.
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

    /// Runs a line to its end and answers its result. Never throws.
    TextCommandResult executeCommand(std::wstring_view line, bool viaUI = false);
    TextCommandResult executeCommandWithoutOutput(std::wstring_view line) { return run(line, false); }
    /// Makes the running line fail, whatever its command returns, because nobody was there to answer a
    /// question or read an error.
    void fail(const IString& reason);
    /// The reason of a failure that no line has reported, since it came after the end of its line.
    IString takeFailure() { return std::exchange(failure_, {}); }
    /// Whether a text command runs at the moment.
    bool runningTextCmds() const { return running_ > 0; }
    std::vector<const TextCommand*> commands() const;
    HString areaDescription(std::string_view area) const;
    /// Receives the lines and results that are shown in the text-command window.
    void output(std::function<void(const IString&)> output) { output_ = std::move(output); }

private:
    TextCommandMgr() = default;
    TextCommandResult run(std::wstring_view line, bool viaUI);
    std::atomic<int> running_{0};
    IString failure_;
    std::function<void(const IString&)> output_;
};

}  // namespace Ks
