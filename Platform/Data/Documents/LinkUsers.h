#pragma once

#include "Platform/Data/Documents/Links.h"

#include <set>

namespace Ks {

namespace Comp {
class ComponentInstance;
}

/// The objects of a document that show another document or take geometry from it.
namespace LinkUsers {

/// The properties in which these objects store the name of their link.
inline constexpr const char* properties[] = {"link", "derivedFrom"};

/// Turns a document that was open in the background, or for another design, into one that the user has
/// opened, with a tab.
void promote(Document& document);
/// Has to be called after a document was opened in the background so that other designs show it as a
/// component. Not needed for the components that are opened with it.
void showAsComponent(Document& document);

/// Removes those of the links that no object uses any more. Undoing the running transaction restores them.
void removeUnusedLinks(const Document& document, const std::set<HString>& names);

/// The link of an instance to another design, which it shows or takes geometry from. Null if it has none.
std::shared_ptr<LinkInfo> linkOf(const Comp::ComponentInstance& instance);
/// The links of all open designs that lead to the document.
std::vector<std::shared_ptr<LinkInfo>> linksTo(const Document* target);

/// The name that users see for an instance. If the instance shows another design, this is the current name of
/// that design, with the instance's own number. The same holds for a derived component that the user hasn't
/// renamed.
IString shownName(const Comp::ComponentInstance& instance);

/// Gives a component that was never saved the name of its instance.
void nameUnsaved(const Comp::ComponentInstance& instance);

/// Makes everything that uses this link show another document.
void relink(LinkInfo& link, Document* to);

}  // namespace LinkUsers
}  // namespace Ks
