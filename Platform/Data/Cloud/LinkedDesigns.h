#pragma once

#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/Links.h"

#include <map>

/// Drawings, derived components and components made in place: what an open document has of other designs.
/// A source is named by version, or by lineage for its newest one. On the user-interface thread; the window
/// stays alive while a source is fetched.
namespace Ks::LinkedDesigns {

/// The version that an open design was last saved as. Waits a little for one that is on its way to its
/// project; empty when it hasn't arrived.
HString savedVersion(const Document& design);

/// What a drawing of one version consists of.
struct Drawing {
    std::shared_ptr<LinkInfo> link;
    std::vector<LinkedGeometry::View> views;
};
Status draw(const HString& sourceUrn, Drawing& drawing);

/// Takes over the bodies of a design or of another program's file, as one step of the history.
Status derive(Document& design, const HString& sourceUrn);

/// The links of drawing views and derived components whose sources have newer versions.
std::vector<std::shared_ptr<LinkInfo>> outOfDateLinks(const Document& document);
/// What an open design shows in an older version than there is: the names by their newest versions. For a
/// design that can be saved, these are also the sources of its drawing views and derived components.
std::map<HString, IString> overtakenSources(const Document& document);
/// Brings the former up to date, all or none. Asks first when files of other programs are among them.
Status update(Document& document);

/// A new component that becomes a design of its own in this folder when `design` is saved.
Document* createInPlace(Document& design, const IString& name, const IString& folderUrn);

}  // namespace Ks::LinkedDesigns
