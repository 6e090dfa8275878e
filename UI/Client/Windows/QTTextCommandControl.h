#pragma once

#include "Platform/Base/Text.h"

/// The panel for text commands.
namespace Ku::QTTextCommandControl {

/// Adds a line to the output. While there is no panel, lines are stored for the next one.
void writeOutput(const Ks::IString& line);

}  // namespace Ku::QTTextCommandControl
