#pragma once

#include "Platform/Base/Status.h"

#include <functional>

namespace Ks::CloudService {

struct Conversion {
    /// The version of the other program's file.
    HString versionUrn;
    /// Where the design goes, and its name there.
    HString folderUrn;
    IString name;
};

/// Whether files with this extension, given without its dot, can be translated into designs.
bool canConvert(const HString& extension);

/// Translates a file of a project into a new design and queues that for its upload. Conversions run one after
/// the other in the background; both this call and `done` are on the user-interface thread. What is asked for
/// again while it waits or runs is done once: that answers false, and calls only the first `done`.
///
/// Browser notifications tell how it goes. They carry "lineageUrn" and a "status": "ConversionStarted", then
/// "TranslationFinished" with "newFileLineageUrn", or "ConversionFailed" or "TranslationFailed" with
/// "error_reason".
bool convertToVeltra(Conversion conversion, std::function<void(const Status&)> done = {});

}  // namespace Ks::CloudService
