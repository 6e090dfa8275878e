#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// A line of a script. If it begins with "-", its command may fail, and the script continues. A remark, which
/// begins with "#" or "//", has an empty command.
struct ScriptLine {
    explicit ScriptLine(const IString& line)
        : mayFail(line.starts_with(L'-')),
          command(line.starts_with(L'#') || line.starts_with(L"//") ? IString()
                                                                    : line.substr(mayFail ? 1 : 0)) {}
    bool mayFail;
    IString command;
};

}  // namespace Ks
