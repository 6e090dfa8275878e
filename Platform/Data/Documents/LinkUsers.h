#pragma once

#include "Platform/Data/Documents/Links.h"

#include <set>

namespace Ks {

namespace Comp {
class ComponentInstance;
}

/// The objects of a document that show or take over something of another one.
namespace LinkUsers {

/// The properties by which they name their link.
inline constexpr const char* properties[] = {"link", "derivedFrom"};

/// Keeps the link of a component with unsaved changes of which the design lost sight. These are saved, and
/// asked about, together with the design that showed it. False: nothing speaks for the link.
bool keepForItsChanges(const Document& document, LinkInfo& link);
/// What was open in the background, or only for another design, is the user's own from now on, with a tab.
void promote(Document& document);

/// The links that the design's next version has: without those that were only kept for changes which are
/// saved by now. Undo can still bring their components back.
LinkInfos linksToStore(const Document& document);

/// Removes those of the links that no object names any more. The running transaction can bring them back.
void removeUnusedLinks(const Document& document, const std::set<HString>& names);

/// The links of all open designs that lead to the document.
std::vector<std::shared_ptr<LinkInfo>> linksTo(const Document* target);

/// The name under which people see an instance. Those of another design go by its name, each with its number,
/// also once that has got a new name.
IString shownName(const Comp::ComponentInstance& instance);

/// What the link's design shows of one document, it shows of the other from now on.
void relink(LinkInfo& link, Document* to);

}  // namespace LinkUsers
}  // namespace Ks
