#include "Platform/Base/ScriptLine.h"

#include "Platform/Base/TextCommand.h"

namespace Ks {

ScriptLine ScriptLine::take(const std::vector<IString>& lines, std::size_t& number) {
    IString line = Strings::trimmed(lines[number++]);
    const auto isOpen = [&line] {
        const Tokens words = parseLine(ScriptLine(line).command);
        return !words.empty() && words.back().open;
    };
    while (number < lines.size() && isOpen())
        line += L'\n' + lines[number++];
    return ScriptLine(line);
}

}  // namespace Ks
