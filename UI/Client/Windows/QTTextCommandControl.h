#pragma once

#include "Platform/Base/Text.h"

/// The text-command window.
namespace Ku::QTTextCommandControl {

/// Adds a line to its output. Lines wait for a window that was never shown.
void writeOutput(const Ks::IString& line);

}  // namespace Ku::QTTextCommandControl
