#pragma once

namespace Ku {

struct JobRow;

/// Whether Job Status is closed after an action. It is closed when the action opens a design or project.
enum class AfterJobAction { stay, close };

/// Runs the row's action, or tells the user why that isn't possible.
AfterJobAction runJobAction(const JobRow& row);

}  // namespace Ku
