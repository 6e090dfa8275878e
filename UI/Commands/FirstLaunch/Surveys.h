#pragma once

namespace Ku::Commands {

/// Asks a long-time user how satisfied they are, at most once a year. Returns when the page is closed.
void showNPSSurveyIfNeeded();

}  // namespace Ku::Commands
