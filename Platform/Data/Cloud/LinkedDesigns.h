#pragma once

#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Composition.h"

#include <map>

/// Drawings, derived components and components that are created in place, for open documents. The source is
/// the design that is drawn or derived. It is given by its version, or by its lineage for the newest version.
/// Must be used on the user-interface thread. While a source is read, the window is painted, but takes no
/// input.
namespace Ks::LinkedDesigns {

/// Returns the version as which an open design was last saved. Waits a few seconds if it is being uploaded.
/// When it hasn't arrived then, the result is empty, and `problem` names the design and what it waits for.
HString savedVersion(const Document& design, Status* problem = nullptr);
/// Returns an error if the project doesn't have all of the user's work on a design. Waits for running uploads
/// first.
Status checkIsStored(const HString& lineage);

/// The data for a drawing of one version.
struct Drawing {
    std::shared_ptr<LinkInfo> link;
    std::vector<LinkedGeometry::View> views;
};
/// `shown` are the components that the source shows where it is open, see `EarlierVersions::compositionIn`.
Status draw(const HString& sourceUrn, Drawing& drawing, const Store::Composition& shown = {});

/// Whether a stored design is another one, or contains it or geometry from it, at any depth. `urn` is a
/// version, or the design for its newest one.
bool isMadeOf(const HString& urn, const HString& lineageUrn);
/// Inserts the bodies of a design, or of a file of another program, as one step that can be undone. Returns
/// an error if the newest version is wanted and the project doesn't have all of the user's work on the
/// source. `shown` is the same as for `draw`.
Status derive(Document& design, const HString& sourceUrn, const Store::Composition& shown = {});

/// Returns the links of drawing views and derived components whose sources, or components of these, have
/// newer versions. With `evenUncertain`, also those whose sources have components in unknown versions.
std::vector<std::shared_ptr<LinkInfo>> outOfDateLinks(const Document& document, bool evenUncertain = false);
/// Updates the drawing views and derived components that `outOfDateLinks` returns. Those whose sources can't
/// be read stay as they are, and the errors name these sources. If files of other programs are among the
/// sources, asks the user first. If he refuses, nothing is updated, and there is no error. Nothing is updated
/// either when he cancels, or offline.
Status update(Document& document, bool evenUncertain = false);

/// Creates a component that becomes a separate design in this folder when `design` is saved.
Document* createInPlace(Document& design, const IString& name, const IString& folderUrn);

}  // namespace Ks::LinkedDesigns
