#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Asset;
}

namespace Ku::Commands {

class CommandUtilities {
public:
    /// What the next undo would take back, or the next redo do again; empty without such a step.
    static Ks::IString makeText(bool undo);
    /// Takes one of the designs that commands add to a document out of it, and out of the window.
    static void removeVeltraAsset(Ks::Asset* asset);
};

/// Whether the exit may ask how satisfied the user is. At most once a run, and once a year.
bool shouldShowNPSSurveyOnExit();

/// The local time as strftime writes it. Ticks are 100 nanoseconds since 1970; milliseconds follow after a
/// hyphen.
Ks::HString formatTimePoint(std::int64_t ticks, const Ks::HString& format, bool withMilliseconds);
Ks::HString formatCurrentTime(const Ks::HString& format, bool withMilliseconds);

}  // namespace Ku::Commands
