#include "Platform/Base/TextCommand.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/TextCommandEvents.h"

#include <QtCore/QRegularExpression>

#include <climits>
#include <cwctype>

namespace Ks {

Tokens parseLine(std::wstring_view line) {
    Tokens tokens;
    bool inWord = false;
    bool inQuotes = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        const wchar_t c = line[i];
        if (!inQuotes && std::iswspace(std::wint_t(c))) {
            inWord = false;
            continue;
        }
        if (!inWord) {
            tokens.emplace_back();
            inWord = true;
        }
        if (c == L'"') {
            inQuotes = !inQuotes;
            tokens.back().quoted = true;
        } else if (inQuotes && c == L'\\' && i + 1 < line.size() &&
                   (line[i + 1] == L'"' || line[i + 1] == L'\\')) {
            tokens.back().text += line[++i];
        } else {
            tokens.back().text += c;
        }
    }
    return tokens;
}

namespace {

/// `/name` is a flag; `/home/me/part.v3d`, `/etc.d` and `/` are not.
bool isFlag(const Token& token) {
    return !token.quoted && token.text.size() > 1 && token.text[0] == L'/' &&
           token.text.find_first_of(L"/.", 1) == IString::npos;
}

HString lowered(std::string_view text) {
    HString result(text);
    for (char& c : result)
        c = char(std::tolower(static_cast<unsigned char>(c)));
    return result;
}

struct Registry {
    std::mutex mutex;
    std::multimap<HString, const TextCommand*> commands;
    std::map<HString, HString> areas;
};

Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

HString keyOf(const TextCommand& command) {
    return lowered(command.area() + "." + command.name());
}

}  // namespace

TextCommandParameters::TextCommandParameters(Tokens tokens, bool viaUI)
    : tokens_(std::move(tokens)), viaUI_(viaUI) {
    for (const Token& token : tokens_) {
        if (isFlag(token))
            flags_.push_back(token.text.substr(1));
        else
            positional_.push_back(token.text);
    }
}

const IString& TextCommandParameters::parameter(int index) const {
    static const IString empty;
    return index >= 0 && index < parameters() ? positional_[std::size_t(index)] : empty;
}

int TextCommandParameters::parameterAsInt(int index) const {
    bool ok = false;
    const int value = QString::fromStdWString(parameter(index)).toInt(&ok);
    if (!ok)
        throw std::invalid_argument("\"" + ToHString(parameter(index)) + "\" is not a whole number");
    return value;
}

double TextCommandParameters::parameterAsDouble(int index) const {
    bool ok = false;
    const double value = QString::fromStdWString(parameter(index)).toDouble(&ok);
    if (!ok)
        throw std::invalid_argument("\"" + ToHString(parameter(index)) + "\" is not a number");
    return value;
}

bool TextCommandParameters::hasFlag(std::string_view name) const {
    const IString wanted = ToIString(name);
    return std::any_of(flags_.begin(), flags_.end(),
                       [&](const IString& flag) { return Strings::equalIgnoringCase(flag, wanted); });
}

TextCommand::TextCommand(HString area, HString name, HString help, HString format, MCPCmdType)
    : area_(std::move(area)), name_(std::move(name)), help_(std::move(help)), format_(std::move(format)) {
    std::lock_guard lock(registry().mutex);
    registry().commands.emplace(keyOf(*this), this);
}

TextCommand::~TextCommand() {
    std::lock_guard lock(registry().mutex);
    std::erase_if(registry().commands, [this](const auto& entry) { return entry.second == this; });
}

const TextCommand* TextCommand::find(std::string_view fullName) {
    std::lock_guard lock(registry().mutex);
    const auto found = registry().commands.find(lowered(fullName));
    return found != registry().commands.end() ? found->second : nullptr;
}

TextCommandSubjectArea::TextCommandSubjectArea(const HString& name, const HString& description) {
    std::lock_guard lock(registry().mutex);
    registry().areas[lowered(name)] = description;
}

TextCommandMgr* TextCommandMgr::get() {
    static auto* instance = new TextCommandMgr;
    return instance;
}

/// How many words a format asks for that shows the usage, such as `Store.Job cancel <name> [reason] | list`.
/// Other formats ask for none.
static int wordsNeeded(const TextCommand& command) {
    static const QRegularExpression placeholder("<[^>]*>");
    const HString name = command.area() + "." + command.name();
    if (!command.format().starts_with(name))
        return 0;
    int needed = INT_MAX;
    for (const QString& form : toQString(command.format().substr(name.size())).split(" | ")) {
        const QString words = form.section('[', 0, 0).replace(placeholder, "word");
        needed = std::min(needed, int(words.split(' ', Qt::SkipEmptyParts).size()));
    }
    return needed;
}

TextCommandResult TextCommandMgr::run(std::wstring_view line, bool viaUI) {
    Tokens tokens = parseLine(line);
    if (tokens.empty())
        return {};
    const IString name = tokens.front().text;
    const TextCommand* command = TextCommand::find(ToHString(name));
    if (!command)
        return {1, L"There is no text command \"" + name + L"\"."};
    tokens.erase(tokens.begin());

    struct Running {
        std::atomic<int>& count;
        explicit Running(std::atomic<int>& count) : count(count) { ++count; }
        ~Running() { --count; }
    } running(running_);
    try {
        const TextCommandParameters parameters(std::move(tokens), viaUI);
        if (parameters.parameters() < wordsNeeded(*command))
            return {1, L"Usage: " + ToIString(command->format())};
        return command->execute(parameters);
    } catch (const std::exception& thrown) {
        appLog(LogType::warning, L"Text command \"" + name + L"\": " + ToIString(thrown.what()));
        return {1, name + L": " + ToIString(thrown.what()) + L"."};
    }
}

TextCommandResult TextCommandMgr::executeCommand(std::wstring_view line, bool viaUI) {
    if (output_)
        output_(L"> " + withoutSecrets(line));
    TextCommandResult result = run(line, viaUI);
    if (output_ && !result.message.empty())
        output_(result.message);
    TextCommandEvent event(withoutSecrets(line), result);
    TextCommandEventSource::get()->fireTextCommandResultChanged(event);
    return result;
}

bool TextCmdUtilities::isAllowedTextCommand() {
    return ApplicationOptions::tryGet(L"developerTextCommands") != L"false";
}

std::vector<const TextCommand*> TextCommandMgr::commands() const {
    std::lock_guard lock(registry().mutex);
    std::vector<const TextCommand*> list;
    for (const auto& [key, command] : registry().commands)
        list.push_back(command);
    return list;
}

static const TextCommandFunction listCommand(
    "TextCommands", "List", "[AREA] Lists the text commands, or those of one area, with their help.", "%s",
    [](const TextCommandParameters& parameters) -> TextCommandResult {
        const HString area = lowered(ToHString(parameters[0]));
        QStringList lines;
        for (const TextCommand* command : TextCommandMgr::get()->commands()) {
            if (area.empty() || area == lowered(command->area()))
                lines << toQString(command->area() + "." + command->name() + "\t") +
                             toQString(command->help()).simplified();
        }
        if (lines.empty())
            return {1, L"There is no area \"" + parameters[0] + L"\"."};
        return {0, lines.join('\n').toStdWString()};
    });

HString TextCommandMgr::areaDescription(std::string_view area) const {
    std::lock_guard lock(registry().mutex);
    const auto found = registry().areas.find(lowered(area));
    return found != registry().areas.end() ? found->second : HString();
}

}  // namespace Ks
