#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Asset;
}

namespace Ku::Commands {

class CommandUtilities {
public:
    /// The name of the step that would be undone or redone next; empty if there is none.
    static Ks::IString makeText(bool undo);
    /// Removes an asset, such as a flat pattern, from its document.
    static void removeVeltraAsset(Ks::Asset* asset);
};

/// Whether the exit may ask how satisfied the user is: after 60 days of use, and then at most once a year.
/// Only the first call in a run can return true.
bool shouldShowNPSSurveyOnExit();

/// A local time in a format of strftime. Ticks are 100 nanoseconds since 1970. Milliseconds are added after a
/// hyphen.
Ks::HString formatTimePoint(std::int64_t ticks, const Ks::HString& format, bool withMilliseconds);
Ks::HString formatCurrentTime(const Ks::HString& format, bool withMilliseconds);

}  // namespace Ku::Commands
