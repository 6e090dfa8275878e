#pragma once

#include "Platform/Base/Text.h"

/// The text-command window.
namespace Ku::QTTextCommandControl {

/// Adds a line to the output. Lines are stored until the window is shown for the first time.
void writeOutput(const Ks::IString& line);

}  // namespace Ku::QTTextCommandControl
