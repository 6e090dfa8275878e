#pragma once

#include "Platform/Base/Text.h"

#include <optional>
#include <vector>

namespace Ks {

/// An option of the command line. It has to be a static object, which registers itself when its library is
/// loaded, so that the help lists the option.
class CommandLineOption {
public:
    CommandLineOption(HString name, HString help, bool takesValue = false);
    ~CommandLineOption();
    CommandLineOption(const CommandLineOption&) = delete;
    CommandLineOption& operator=(const CommandLineOption&) = delete;

    const HString& name() const { return name_; }
    const HString& help() const { return help_; }
    bool takesValue() const { return takesValue_; }

private:
    const HString name_, help_;
    const bool takesValue_;
};

/// The arguments of the program: options such as `-name [value]`, links and files to open, then an action
/// with its own arguments.
class CommandLineMgr {
public:
    static CommandLineMgr* get();

    void read(int count, const char* const* arguments);
    bool optionInCommandLine(std::string_view name) const { return option(name).has_value(); }
    /// The option's value: an empty text for an option without a value, and no value if the option wasn't
    /// given.
    std::optional<HString> option(std::string_view name) const;
    /// Whether the program was started for this action: "execute", "fullTest" …
    bool actionInCommandLine(std::string_view name) const;
    const std::vector<HString>& actionArguments() const { return actionArguments_; }
    /// The links and files to open.
    const std::vector<HString>& targets() const { return targets_; }
    std::vector<const CommandLineOption*> knownOptions() const;
    /// What `read` has found wrong with the arguments; empty when nothing is. Options of modules that weren't
    /// loaded before `read` are reported as unknown.
    const HString& mistake() const { return mistake_; }

private:
    CommandLineMgr() = default;
    std::vector<std::pair<HString, HString>> options_;
    HString action_;
    HString mistake_;
    std::vector<HString> actionArguments_, targets_;
};

}  // namespace Ks
