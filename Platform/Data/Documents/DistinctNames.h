#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

class Document;

/// The names of these designs, where equal ones are told apart by their projects, folders or kinds. Only
/// those that nothing tells apart, as new ones, get numbers.
std::vector<IString> distinctNames(const std::vector<const Document*>& documents);

}  // namespace Ks
