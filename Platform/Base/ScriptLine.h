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
    /// Returns the line at `number` and counts `number` on to the next one. If a quoted text in it contains
    /// line breaks, the following lines belong to it too.
    static ScriptLine take(const std::vector<IString>& lines, std::size_t& number);

    bool mayFail;
    IString command;
};

}  // namespace Ks
