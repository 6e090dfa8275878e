#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

/// What the commands that import files share.
namespace Ku::Commands::FileImport {

/// Shows in lists what `CloudFileStore::importDocument` has queued for this request.
void tellDataPanel(const Ks::JSONNode& request);
/// A replay goes on only when the file has arrived.
void waitWhileReplaying(const Ks::JSONNode& request, Ks::Status& status);

}  // namespace Ku::Commands::FileImport
