#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

/// Functions that the commands for importing files share. `CloudFileStore::importDocument` describes the
/// request.
namespace Ku::Commands::FileImport {

/// Puts the file into the upload queue.
void queue(const std::filesystem::path& file, const std::shared_ptr<Ks::JSONNode>& request,
           Ks::Status& status);
/// Called after `queue`. Shows the new item in the lists of files. If the file becomes a new version of an
/// item, removes the item's old thumbnail there.
void tellDataPanel(const Ks::JSONNode& request);
/// During a replay, waits until the file has been uploaded. If it hasn't arrived, the error has the code
/// "UPLOAD": Job Status lists the upload already. Offline, that is no error.
void waitWhileReplaying(const Ks::JSONNode& request, Ks::Status& status);

}  // namespace Ku::Commands::FileImport
