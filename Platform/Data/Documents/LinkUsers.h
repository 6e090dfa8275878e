#pragma once

#include "Platform/Base/Text.h"

#include <set>

namespace Ks {

class Document;
class LinkInfo;

/// The objects of a document that show or take over something of another one.
namespace LinkUsers {

/// The properties by which they name their link.
inline constexpr const char* properties[] = {"link", "derivedFrom"};

/// Whether the design lost sight of a component with unsaved changes. These are saved, and asked about,
/// together with the design that showed it.
bool isKeptForItsChanges(const Document& document, const LinkInfo& link);

/// Removes those of the links that no object names any more. The running transaction can bring them back.
void removeUnusedLinks(const Document& document, const std::set<HString>& names);

}  // namespace LinkUsers
}  // namespace Ks
