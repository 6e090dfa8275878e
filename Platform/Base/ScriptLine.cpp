#include "Platform/Base/ScriptLine.h"

#include "Platform/Base/TextCommand.h"

namespace Ks {

ScriptLine ScriptLine::take(const std::vector<IString>& lines, std::size_t& number) {
    const auto endsInQuotes = [](const IString& text) {
        const Tokens words = parseLine(text);
        return !words.empty() && words.back().open;
    };
    const ScriptLine first(Strings::trimmed(lines[number]));
    IString whole = lines[number++];
    std::size_t next = number;
    bool isOpen = endsInQuotes(first.command);
    for (; isOpen && next < lines.size(); ++next) {
        isOpen = endsInQuotes(L'"' + lines[next]);
        whole += L'\n' + lines[next];
    }
    // If the closing quote is missing, the following lines don't belong to this one. So only this line fails,
    // and if it may fail, the script continues with the next one.
    if (isOpen)
        return first;
    number = next;
    return ScriptLine(Strings::trimmed(whole));
}

}  // namespace Ks
