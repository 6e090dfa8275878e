/*
 * Sorts the program's arguments in one pass into options, targets, one action and the action's own
 * arguments, and collects mistakes in one text instead of stopping at the first. The options that
 * Qt knows and those that have registered themselves decide whether a word takes the next one as
 * its value. So options have to be registered before `read`, and the queries return what the
 * latest `read` has stored.
 */
#include "Platform/Base/CommandLine.h"

#include <span>

namespace Ks {

namespace {

constexpr std::string_view actions[] = {"execute", "fullTest", "perfTest", "autoregister"};

struct Registry {
    std::mutex mutex;
    std::vector<const CommandLineOption*> options;
};

// Options in other source files may register before this file's static objects exist, so the
// registry is created on first use. It is never destroyed, since options still remove themselves
// when the program ends.
Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

/// Options that Qt reads itself. Those with a value can also be written as `-name=value`.
constexpr std::string_view qtSwitches[] = {"reverse", "widgetcount", "nograb", "dograb", "testability"};
constexpr std::string_view qtValues[] = {"platform",      "platformpluginpath",
                                         "platformtheme", "plugin",
                                         "qmljsdebugger", "qwindowgeometry",
                                         "qwindowicon",   "qwindowtitle",
                                         "session",       "display",
                                         "geometry",      "style",
                                         "stylesheet",    "title",
                                         "icon",          "name",
                                         "visual",        "remote-debugging-port"};

bool isAmong(std::string_view word, std::span<const std::string_view> words) {
    return std::ranges::find(words, word) != words.end();
}

/// Whether the value of an option is the next argument. Returns no value for an unknown option.
std::optional<bool> takesValue(std::string_view name) {
    if (isAmong(name, qtValues))
        return true;
    // In `-style=fusion` the value is part of the word, so the next argument isn't taken. `-style
    // fusion` has already returned true.
    if (isAmong(name, qtSwitches) || isAmong(name.substr(0, name.find('=')), qtValues))
        return false;
    std::lock_guard lock(registry().mutex);
    const auto found = std::ranges::find(registry().options, name, &CommandLineOption::name);
    return found != registry().options.end() ? std::optional((*found)->takesValue()) : std::nullopt;
}

/// "-name" or "--name" without its dashes; empty for other words.
std::string_view optionName(std::string_view word) {
    // A lone "-" or "--" gives an empty name too, so `read` treats it as an ordinary word.
    return word.starts_with('-') ? word.substr(word.starts_with("--") ? 2 : 1) : std::string_view();
}

bool isTarget(const HString& word) {
    std::error_code ignored;
    return word.find("://") != word.npos || word.starts_with("urn:") ||
           std::filesystem::is_regular_file(word, ignored);
}

const CommandLineOption dataOption("data", "The folder that holds everything the program keeps", true);

}  // namespace

CommandLineOption::CommandLineOption(HString name, HString help, bool takesValue)
    : name_(std::move(name)), help_(std::move(help)), takesValue_(takesValue) {
    std::lock_guard lock(registry().mutex);
    registry().options.push_back(this);
}

CommandLineOption::~CommandLineOption() {
    std::lock_guard lock(registry().mutex);
    std::erase(registry().options, this);
}

CommandLineMgr* CommandLineMgr::get() {
    static auto* instance = new CommandLineMgr;
    return instance;
}

void CommandLineMgr::read(int count, const char* const* arguments) {
    options_.clear();
    action_.clear();
    actionArguments_.clear();
    targets_.clear();
    mistake_.clear();
    std::vector<HString> unknown;
    for (int i = 1; i < count; ++i) {
        const HString word = arguments[i];
        const std::string_view name = optionName(word);
        // No value means an unknown option, false one that stands alone, and true one that takes
        // the next argument. The order of the tests matters: once there is an action, known
        // options are mistakes and other words belong to the action. So in `execute a.js -x`, both
        // `a.js` and an unknown `-x` become its arguments.
        const auto needsValue = takesValue(name);
        if (!QUtf8StringView(word).isValidUtf8())
            mistake_ += "Only names in UTF-8 are found, which this is not: " + word + ". ";
        else if (!action_.empty() && needsValue)
            mistake_ += "The option " + word + " has to stand before " + action_ + ". ";
        else if (!action_.empty())
            actionArguments_.push_back(word);
        else if (isAmong(word, actions))
            action_ = word;
        else if (name.empty() && isTarget(word))
            targets_.push_back(word);
        else if (name.empty())
            unknown.push_back(word);
        else if (!needsValue)
            mistake_ += "Unknown option " + word + ". ";
        else if (*needsValue && (i + 1 == count || !*arguments[i + 1] || isAmong(arguments[i + 1], actions)))
            mistake_ += "The option " + word + " needs a value. ";
        else
            options_.emplace_back(name, *needsValue ? arguments[++i] : "");
    }
    // Beside files that exist, an unknown word is probably a missing file. It is reported when the others are
    // opened.
    for (const HString& word : unknown) {
        // Without targets nothing is added here, so each unknown word is reported. If only the
        // second file of `missing.txt part.txt` exists, the targets are `part.txt`, then
        // `missing.txt`.
        if (targets_.empty())
            mistake_ += word + " is neither a file nor an option. ";
        else
            targets_.push_back(word);
    }
}

std::optional<HString> CommandLineMgr::option(std::string_view name) const {
    // If an option was given twice, the first one counts: `-data a -data b` gives `a`.
    const auto found = std::find_if(options_.begin(), options_.end(),
                                    [name](const auto& option) { return option.first == name; });
    return found != options_.end() ? std::optional(found->second) : std::nullopt;
}

bool CommandLineMgr::actionInCommandLine(std::string_view name) const {
    // Without an action `action_` is empty, and an empty name must not match it.
    return !name.empty() && action_ == name;
}

std::vector<const CommandLineOption*> CommandLineMgr::knownOptions() const {
    std::lock_guard lock(registry().mutex);
    return registry().options;
}

}  // namespace Ks
