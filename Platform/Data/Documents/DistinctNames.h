#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

class Document;

/// The names of these designs. Equal ones get their project, folder or kind behind them. Only designs that
/// have none of these, such as new ones, get numbers.
std::vector<IString> distinctNames(const std::vector<const Document*>& documents);

}  // namespace Ks
