#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <map>

/// Files for finding faults. They stay on this machine unless the user sends them.
namespace Ks::Diagnostics {

/// Writes the newest logs, without secrets, into one zip file and returns its path. Empty after an error, or
/// if the user has cancelled.
std::filesystem::path gatherLogs(Status& status);

/// Writes the zip file for a problem report. `files` are texts and pictures that it also contains, by their
/// names. Returns the path like `gatherLogs`.
std::filesystem::path writeReport(const std::map<HString, HString>& files, bool withLogs, Status& status);

}  // namespace Ks::Diagnostics
