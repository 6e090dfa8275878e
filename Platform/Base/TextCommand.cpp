/*
 * Turns a line of text into a call of a registered command, and its outcome into a result and an
 * event. Commands enter a shared registry in their constructor and leave it in their destructor,
 * and a mutex guards each access to it. A line is split into words, the first one selects the
 * command, and the rest are checked against a usage that is derived from the command's own format
 * and help. Exceptions and failures that are reported while a script's line runs end up in the
 * result of that line.
 */
#include "Platform/Base/TextCommand.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"

#include <QtCore/QRegularExpression>

#include <unistd.h>

#include <climits>
#include <cwctype>

namespace Ks {

// Quotes can begin and end inside a word, so `a"b c"d` is the single word `ab cd`. An empty pair
// of quotes still makes a word, which is how a line passes an empty parameter.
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
        // A backslash escapes only a quote or another backslash, and only within quotes. Elsewhere
        // it stays in the text.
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
    // There is a last word here, since the opening quote has created one if none was begun.
    if (inQuotes)
        tokens.back().open = true;
    return tokens;
}

namespace {

/// Whether a word is a flag, such as `/name`. Paths such as `/home/me/part.v3d`, `/etc.d` and `/` are not.
bool isFlag(const Token& token) {
    // The search starts after the leading slash, so only a further slash or a dot makes the word a
    // path. A path such as `/tmp` therefore counts as a flag unless it is quoted.
    return !token.quoted && token.text.size() > 1 && token.text[0] == L'/' &&
           token.text.find_first_of(L"/.", 1) == IString::npos;
}

// Changes only ASCII letters, so the bytes of other letters in UTF-8 stay intact.
HString lowered(std::string_view text) {
    return QByteArray(text.data(), qsizetype(text.size())).toLower().toStdString();
}

// The registry doesn't own the commands. Several commands can have the same key, and when one of
// them is destroyed, the others stay registered.
struct Registry {
    std::mutex mutex;
    std::multimap<HString, const TextCommand*> commands;
    std::map<HString, HString> areas;
};

// Created on first use, since static commands in other files may register before this file is
// initialized. It is not deleted, because their destructors still need it when the program ends.
Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

HString keyOf(const TextCommand& command) {
    return lowered(command.area() + "." + command.name());
}

}  // namespace

// Flags can stand anywhere and don't shift the other words. With `/all a b`, parameter 0 is "a".
TextCommandParameters::TextCommandParameters(Tokens tokens, bool viaUI)
    : tokens_(std::move(tokens)), viaUI_(viaUI) {
    for (const Token& token : tokens_) {
        if (isFlag(token))
            flags_.push_back(token.text.substr(1));
        else
            positional_.push_back(token.text);
    }
}

// An index out of range gives an empty text, so a command can read an optional parameter without
// checking the count first. The text is static, as the caller gets a reference.
const IString& TextCommandParameters::parameter(int index) const {
    static const IString empty;
    return index >= 0 && index < parameters() ? positional_[std::size_t(index)] : empty;
}

// A missing parameter is an empty text, which is no number, so it throws too. call() turns the
// exception into the message of the result.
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

// Meant for files that a command will write. A file that doesn't exist yet passes the last check,
// because access() then fails with ENOENT and not with EACCES.
std::filesystem::path TextCommandParameters::parameterAsTarget(int index) const {
    const std::filesystem::path file = FileUtil::fullPath(parameter(index));
    // A name of blanks would make a file that its user doesn't find again.
    if (Strings::trimmed(ToIString(file.lexically_normal().stem().string())).empty())
        throw std::invalid_argument("\"" + ToHString(parameter(index)) + "\" names no file");
    // Without a closing quote, the next lines of a script become a part of the name.
    if (parameter(index).find(L'\n') != IString::npos)
        throw std::invalid_argument("The name of a file can't have several lines. Maybe a quote is missing");
    if (const Status status = FileUtil::checkFolder(file); status.isError())
        throw std::invalid_argument(ToHString(status.toString()));
    // A file can be replaced without the permission to write it. But if it is write-protected, it must not be
    // changed.
    if (::access(file.c_str(), W_OK) != 0 && errno == EACCES)
        throw std::invalid_argument("The permissions of this file don't allow it: " + file.string());
    return file;
}

// The name is passed without its slash, which the constructor has cut off.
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
    // Compares the pointer and not the key, as another command may have the same key.
    std::erase_if(registry().commands, [this](const auto& entry) { return entry.second == this; });
}

// The lock covers only the search. The caller must make sure that the command still exists while
// it uses the pointer.
const TextCommand* TextCommand::find(std::string_view fullName) {
    std::lock_guard lock(registry().mutex);
    const auto found = registry().commands.find(lowered(fullName));
    return found != registry().commands.end() ? found->second : nullptr;
}

/// Returns the flags and the words in `<>` and `[]` that a help text contains.
static QString mentionedWords(const QString& help) {
    // The first part matches brackets with nested ones inside, the second a word in `<>`, and the
    // last a bare flag. The lookbehind keeps "and/or" from being read as a flag `/or`.
    static const QRegularExpression mentioned(
        R"((?:(\[(?:[^][]|(?1))*\])|/?<[^<>]+>)(?: ?\.\.\.)?|(?<![\w/])/\w+)");
    QStringList words;
    for (const auto& match : mentioned.globalMatch(help))
        words << match.captured();
    // The format and the help often name the same word, which would otherwise count twice.
    words.removeDuplicates();
    return words.join(' ');
}

TextCommandUsage::TextCommandUsage(const HString& name, const HString& help, const HString& format)
    : isExact(format.starts_with(name)) {
    QString words = isExact ? toQString(format.substr(name.size())).trimmed()
                            : mentionedWords(toQString(format + " " + help));
    // A format such as "%s%s" contains only the number of words.
    if (words.isEmpty())
        words = QStringList(std::ranges::count(format, '%'), "[word]").join(' ');
    text = words.toStdWString();

    static const QRegularExpression flag(R"(/(\w+))"), emptyGroup(R"(\[[\s|]*\])");
    takesAnyFlag = words.contains("/<");
    for (const auto& match : flag.globalMatch(words))
        flags.push_back(match.captured(1).toStdWString());
    // Flags don't count as words. They must be gone before the split below, since the bar in `[/a
    // | /b]` would otherwise separate two forms. What is left of such a group, `[ | ]`, is removed
    // as well.
    words.remove(flag).remove(emptyGroup);

    static const QRegularExpression quoted(R"("[^"]*")"), optional(R"(\[[^][<>]*\])"), needed("<[^>]*>"),
        bracket("[][]");
    // Replaces each `<...>` first, so that one with blanks inside counts as a single word.
    const auto count = [](QString form) {
        return int(form.replace(needed, "word").remove(bracket).split(' ', Qt::SkipEmptyParts).size());
    };
    least = INT_MAX;
    // Each form between bars is counted by itself. `<a> <b> | <c> [d]` gives at least 1 word, from
    // the second form, and at most 2. The minimum must be computed first, because the next
    // statement replaces the brackets that it looks for.
    for (QString& form : words.replace(quoted, "word").split(" | ")) {
        least = std::min(least, count(form.section('[', 0, 0)));
        most = form.contains("...") ? INT_MAX : std::max(most, count(form.replace(optional, "word")));
    }
}

// Parsed on the first call and then kept, since several methods ask for it.
const TextCommandUsage& TextCommand::usage() const {
    if (!usage_)
        usage_.emplace(area_ + "." + name_, help_, format_);
    return *usage_;
}

IString TextCommand::usageLine() const {
    return Strings::trimmed(L"Usage: " + ToIString(area_ + "." + name_) + L" " + usage().text);
}

// A format that begins with a percent sign tells a reader nothing, so the help stands alone then.
HString TextCommand::description() const {
    const HString words = usage().isExact ? ToHString(usage().text) : format_;
    if (words.empty() || words.starts_with('%'))
        return help_;
    // Some help texts begin with words that are already in the usage, so these are removed.
    static const QRegularExpression leading(R"(^(?:(?:<[^<>]*>|\[[^][]*\])(?: or)?\s*)+)");
    return words + " " + (usage().isExact ? toQString(help_).remove(leading).toStdString() : help_);
}

// Returns an empty text if the words fit. Too few words are a mistake only if the usage is exact,
// because one that is collected from a help text is too vague to refuse a call.
IString TextCommand::mistake(const TextCommandParameters& parameters) const {
    const TextCommandUsage& allowed = usage();
    // Hides passwords, which must not be in a message.
    const auto shown = [name = ToIString(area_ + "." + name_ + " ")](const IString& word) {
        // The word is checked as a part of a line of this command, and then the name is cut off
        // again. This relies on the name coming back unchanged.
        return withoutSecrets(name + word).substr(name.size());
    };
    for (const IString& flag : parameters.flags()) {
        const auto isIt = [&flag](const IString& one) { return Strings::equalIgnoringCase(one, flag); };
        if (!allowed.takesAnyFlag && std::ranges::none_of(allowed.flags, isIt))
            return L"There is no flag /" + shown(flag) + L". A path like that needs quotes. " + usageLine();
    }
    // `most` is also the index of the first surplus word. If 2 words are allowed and 3 are given,
    // the message shows parameter 2.
    if (parameters.parameters() > allowed.most)
        return L"\"" + shown(parameters[allowed.most]) +
               L"\" is one word too many. What belongs together stands in quotes. " + usageLine();
    return allowed.isExact && parameters.parameters() < allowed.least ? usageLine() : IString();
}

TextCommandSubjectArea::TextCommandSubjectArea(const HString& name, const HString& description) {
    std::lock_guard lock(registry().mutex);
    // A later description of the same area replaces the earlier one.
    registry().areas[lowered(name)] = description;
}

TextCommandMgr* TextCommandMgr::get() {
    static auto* instance = new TextCommandMgr;
    return instance;
}

bool TextCommandMgr::isScript() {
    return CommandLineMgr::get()->actionInCommandLine("execute") || TranscriptMgr::get()->replaying();
}

// Only the first reason is kept until run() collects it. Further ones go to the log.
void TextCommandMgr::fail(const IString& reason) {
    // `reason` is an error, or says that nobody has answered a question. Only lines of scripts fail for it.
    // Otherwise the user sees the error or question.
    if (isScript() && failure_.empty())
        failure_ = reason;
    else
        appLog(LogType::warning, reason);
}

/// Runs a command with the words that follow its name.
static TextCommandResult call(const TextCommand& command, Tokens words, bool viaUI) {
    try {
        const TextCommandParameters parameters(std::move(words), viaUI);
        // A command with wrong words isn't executed at all, so it can't stop halfway because of
        // them.
        if (const IString mistake = command.mistake(parameters); !mistake.empty())
            return {1, mistake};
        TextCommandResult result = command.execute(parameters);
        // This concerns usages that aren't exact, since mistake() has already refused too few
        // words for the others.
        if (result.code != 0 && parameters.parameters() < command.usage().least)
            result.message += L" " + command.usageLine();
        return result;
    } catch (const std::exception& thrown) {
        const IString name = ToIString(command.area() + "." + command.name());
        appLog(LogType::warning, L"Text command \"" + name + L"\": " + ToIString(thrown.what()));
        return {1, ToIString(thrown.what()) + L"."};
    }
}

TextCommandResult TextCommandMgr::run(std::wstring_view line, bool viaUI) {
    Tokens words = parseLine(line);
    if (words.empty())
        return {};
    if (words.back().open)
        return {1, L"The closing quote is missing."};
    const IString name = words.front().text;
    const TextCommand* command = TextCommand::find(ToHString(name));
    if (!command)
        return {1, L"There is no text command \"" + name + L"\"."};
    // Without the name, parameter 0 is the first word after it.
    words.erase(words.begin());

    // A command may run other lines. So the failure of the outer line is stored until they have ended.
    IString outer = takeFailure();
    ++running_;
    // A std::exception from the command comes back as a result, so the count is lowered and the
    // outer failure is restored in that case too.
    TextCommandResult result = call(*command, std::move(words), viaUI);
    --running_;
    // Takes the reason of this line and puts back that of the outer line in one step. The failure
    // of an inner line is thus in its own result, and the outer command decides what to do with
    // it.
    if (const IString reason = std::exchange(failure_, std::move(outer)); !reason.empty()) {
        // The command has reported a success or a cancellation, so its message doesn't explain the failure.
        if (result.status.isOk() && result.status.exitCode() == result.code) {
            result.message.clear();
            result.status.clear();
        }
        result.code = 1;
        // The command may have put the reason in its message already, and the user shouldn't read
        // it twice. Blanks and line breaks in the message are evened out for the comparison.
        if (!toQString(result.message).simplified().contains(toQString(reason))) {
            result.message = Strings::trimmed(result.message + L" " + reason);
            result.status.addError(reason);
        }
    }
    return result;
}

// The line is written before it runs, so the output of lines that the command runs itself follows
// it. Only the copies for the output and the event lose their secrets, as the command needs the
// real words.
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

// Only the exact value "false" forbids the commands.
bool TextCmdUtilities::isAllowedTextCommand() {
    return ApplicationOptions::tryGet(L"developerTextCommands") != L"false";
}

// Returns a copy, sorted by the full name in lower case, so that the caller can go through it
// without holding the lock.
std::vector<const TextCommand*> TextCommandMgr::commands() const {
    std::lock_guard lock(registry().mutex);
    std::vector<const TextCommand*> list;
    for (const auto& [key, command] : registry().commands)
        list.push_back(command);
    return list;
}

// The usage of this command comes from its help, as the format isn't exact. `[AREA]` gives at
// least 0 words and at most 1.
static const TextCommandFunction listCommand(
    "TextCommands", "List", "[AREA] Lists the text commands, or those of one area, with their help.", "%s",
    [](const TextCommandParameters& parameters) -> TextCommandResult {
        const HString area = lowered(ToHString(parameters[0]));
        QStringList lines;
        for (const TextCommand* command : TextCommandMgr::get()->commands()) {
            // The tab is added outside simplified(), which would turn it into a blank. The
            // description does go through it, so each command takes one line.
            if (area.empty() || area == lowered(command->area()))
                lines << toQString(command->area() + "." + command->name() + "\t") +
                             toQString(command->description()).simplified();
        }
        // Commands decide whether an area exists here, so one that has only a description is
        // reported as unknown.
        if (lines.empty())
            return {1, L"There is no area \"" + parameters[0] + L"\"."};
        return {0, lines.join('\n').toStdWString()};
    });

// Ignores the case of ASCII letters, and returns an empty text for an area without a description.
HString TextCommandMgr::areaDescription(std::string_view area) const {
    std::lock_guard lock(registry().mutex);
    const auto found = registry().areas.find(lowered(area));
    return found != registry().areas.end() ? found->second : HString();
}

}  // namespace Ks
