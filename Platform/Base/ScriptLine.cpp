#include "Platform/Base/ScriptLine.h"

#include "Platform/Base/TextCommand.h"

namespace Ks {

ScriptLine ScriptLine::take(const std::vector<IString>& lines, std::size_t& number) {
    const auto isOpen = [](const IString& text) {
        const Tokens words = parseLine(ScriptLine(Strings::trimmed(text)).command);
        return !words.empty() && words.back().open;
    };
    const IString& first = lines[number++];
    IString whole = first;
    std::size_t next = number;
    while (next < lines.size() && isOpen(whole))
        whole += L'\n' + lines[next++];
    // If the closing quote is missing, only the first line fails, and the others are still run.
    if (isOpen(whole))
        return ScriptLine(Strings::trimmed(first));
    number = next;
    return ScriptLine(Strings::trimmed(whole));
}

}  // namespace Ks
