#pragma once

namespace Ku::Commands {

/// Asks a long-time user how satisfied he is, at most once a year. Returns when the page is closed.
void showNPSSurveyIfNeeded();

}  // namespace Ku::Commands
