#include "Platform/Base/CommandLine.h"

namespace Ks {

namespace {

constexpr std::string_view actions[] = {"execute", "fullTest", "perfTest", "autoregister"};

struct Registry {
    std::mutex mutex;
    std::vector<const CommandLineOption*> options;
};

Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

bool takesValue(std::string_view name) {
    std::lock_guard lock(registry().mutex);
    const auto& options = registry().options;
    return std::any_of(options.begin(), options.end(), [name](const CommandLineOption* option) {
        return option->name() == name && option->takesValue();
    });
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
    files_.clear();
    for (int i = 1; i < count; ++i) {
        const std::string_view word = arguments[i];
        if (std::find(std::begin(actions), std::end(actions), word) != std::end(actions)) {
            action_ = word;
            actionArguments_.assign(arguments + i + 1, arguments + count);
            return;
        }
        if (!word.starts_with('-') || word.size() < 2) {
            files_.emplace_back(word);
            continue;
        }
        const std::string_view name = word.substr(word.starts_with("--") ? 2 : 1);
        options_.emplace_back(name, takesValue(name) && i + 1 < count ? arguments[++i] : "");
    }
}

std::optional<HString> CommandLineMgr::option(std::string_view name) const {
    const auto found = std::find_if(options_.begin(), options_.end(),
                                    [name](const auto& option) { return option.first == name; });
    return found != options_.end() ? std::optional(found->second) : std::nullopt;
}

bool CommandLineMgr::actionInCommandLine(std::string_view name) const {
    return !name.empty() && action_ == name;
}

std::vector<const CommandLineOption*> CommandLineMgr::knownOptions() const {
    std::lock_guard lock(registry().mutex);
    return registry().options;
}

}  // namespace Ks
