#pragma once

#include "Platform/Base/Text.h"

#include <map>
#include <memory>
#include <vector>

namespace Ks {

class Document;
class Entity;
class LinkInfo;

/// Geometry that drawings and derived components take from another design. It is stored in their own files
/// and doesn't change until the link is updated. Can be used on any thread, for documents that are not open.
namespace LinkedGeometry {

/// One side of a design: its visible edges and outlines, at their place on the sheet.
struct View {
    IString name;
    std::vector<std::vector<double>> curves;
};

/// The front, top and side view, at the largest usual scale that fits the sheet.
std::vector<View> drawViews(const Document& design);
/// Puts views on a drawing's sheet. Those that it has already stay as the user has arranged them, and only
/// get new curves.
void showViews(Document& drawing, const IString& linkName, const std::vector<View>& views);
/// Adds the link to `design`, and copies the visible bodies of its source into a component. Bodies that it
/// has already are changed in place, except for what the user has changed: names, places, colours and
/// visibility. Those that he has deleted come back only `withDeleted`.
void derive(Document& design, const std::shared_ptr<LinkInfo>& link, const Document& source,
            bool withDeleted);
/// Has to be called after designs were copied, so that the next update knows the bodies of a derived
/// component again. `copies` has the lineages of the copies by those of the originals.
void keepCopies(const Document& design, const LinkInfo& link, const std::map<HString, HString>& copies);
/// Whether a derived design only keeps the object for the time when its source has it again. Until then, it
/// is no part of the design.
bool isMissing(const Entity& object);

}  // namespace LinkedGeometry
}  // namespace Ks
