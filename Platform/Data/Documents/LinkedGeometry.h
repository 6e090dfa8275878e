#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

class Document;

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
/// Copies the visible bodies of `source` into a component of `design`, and removes the earlier ones of this
/// link.
void derive(Document& design, const IString& linkName, const Document& source, const IString& name);

}  // namespace LinkedGeometry
}  // namespace Ks
