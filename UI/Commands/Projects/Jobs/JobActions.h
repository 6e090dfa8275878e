#pragma once

namespace Ku {

struct JobRow;

/// An action that takes the user elsewhere closes Job Status.
enum class AfterJobAction { stay, close };

/// Does what the row's action says, or tells the user why that isn't possible.
AfterJobAction runJobAction(const JobRow& row);

}  // namespace Ku
