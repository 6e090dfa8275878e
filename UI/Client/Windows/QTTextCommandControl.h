#pragma once

#include "Platform/Base/Text.h"

/// The text-command window.
namespace Ku::QTTextCommandControl {

/// Adds a line to the output. While there is no window, lines are stored for the next one.
void writeOutput(const Ks::IString& line);

}  // namespace Ku::QTTextCommandControl
