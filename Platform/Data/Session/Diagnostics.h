#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <map>

/// Files for those who look for faults. They stay on this machine until the user passes them on.
namespace Ks::Diagnostics {

/// Writes the newest logs, without secrets, into one zip file and returns its path. Empty after an error.
std::filesystem::path gatherLogs(Status& status);

/// The same for a problem report, with these further files by their names.
std::filesystem::path writeReport(const std::map<HString, HString>& files, bool withLogs, Status& status);

}  // namespace Ks::Diagnostics
