#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

/// Functions that the commands for importing files share.
namespace Ku::Commands::FileImport {

/// Shows the request's file in the lists of files, after `CloudFileStore::importDocument` has queued it.
void tellDataPanel(const Ks::JSONNode& request);
/// During a replay, waits until the file has been uploaded.
void waitWhileReplaying(const Ks::JSONNode& request, Ks::Status& status);

}  // namespace Ku::Commands::FileImport
