#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

/// A line of a script. If it begins with "-", its command may fail, and the script continues. A remark, which
/// begins with "#" or "//", has an empty command.
struct ScriptLine {
    explicit ScriptLine(const IString& line)
        : mayFail(line.starts_with(L'-')),
          command(line.starts_with(L'#') || line.starts_with(L"//") ? IString()
                                                                    : line.substr(mayFail ? 1 : 0)) {}
    /// Takes the line at `number`, which then is that of the next one. A quoted text may have several lines.
    static ScriptLine take(const std::vector<IString>& lines, std::size_t& number);

    bool mayFail;
    IString command;
};

}  // namespace Ks
