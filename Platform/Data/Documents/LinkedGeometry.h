#pragma once

#include "Platform/Base/Text.h"

#include <memory>
#include <vector>

namespace Ks {

class Document;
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
/// Puts views on a drawing's sheet, and removes the earlier ones of this link.
void showViews(Document& drawing, const IString& linkName, const std::vector<View>& views);
/// Adds the link to `design`, copies the visible bodies of its source into a component, and removes the
/// earlier ones of this link. The component gets the source's name, unless the user has given it another one.
void derive(Document& design, const std::shared_ptr<LinkInfo>& link, const Document& source);

}  // namespace LinkedGeometry
}  // namespace Ks
