#pragma once

#include "Platform/Base/Status.h"

#include <functional>

namespace Ks::CloudService {

struct Conversion {
    /// The file of another program. Its newest version is converted, if need be after its upload.
    HString fileUrn;
    /// The folder for the new design, and its name.
    HString folderUrn;
    IString name;
};

/// Whether files with this extension, given without its dot, can be converted to designs.
bool canConvert(const HString& extension);

/// Converts a file of a project to a new design and queues the design for its upload. Conversions run one
/// after the other in the background. This function and `done` are called on the user-interface thread.
/// Returns false, and never calls `done`, when the same conversion is already waiting or running.
///
/// Each step is announced by the message `jobManager.refreshDashboard` with "lineageUrn" and a "status":
/// "ConversionStarted", then "TranslationFinished" with "newFileLineageUrn". After an error it is
/// "TranslationFailed" if the translator has reported it, otherwise "ConversionFailed". Both have
/// "error_reason".
bool convertToVeltra(Conversion conversion, std::function<void(const Status&)> done = {});

}  // namespace Ks::CloudService
