#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

class DesignState;
class Document;

/// The names of these designs. Equal ones are followed by the project, folder or kind of the design. Designs
/// that differ in none of these, such as new ones, get numbers.
std::vector<IString> distinctNames(const std::vector<const Document*>& documents);
/// Does the same with names that the caller has chosen.
std::vector<IString> distinctNames(const std::vector<const Document*>& documents,
                                   const std::vector<IString>& names);
/// Does the same for designs that needn't be open. Can be called on any thread.
std::vector<IString> distinctNames(const std::vector<DesignState>& designs,
                                   const std::vector<IString>& names);
/// The name of an open design, told apart from the other open ones in the same way. A component without a tab
/// is also told apart from other components.
IString distinctName(const Document& open);

}  // namespace Ks
