#pragma once

namespace Ku {

struct JobRow;

/// Whether Job Status is closed after an action. It is closed when the action shows something else.
enum class AfterJobAction { stay, close };

/// Runs the row's action, or tells the user why that isn't possible.
AfterJobAction runJobAction(const JobRow& row);

}  // namespace Ku
