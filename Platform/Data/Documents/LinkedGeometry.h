#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

class Document;

/// What drawings and derived components take over from another design. It is kept in their own files, and
/// stays as it is until the link is updated. From any thread, for documents that are not open.
namespace LinkedGeometry {

/// The design as seen from one side: its visible edges and outlines, at their place on the sheet.
struct View {
    IString name;
    std::vector<std::vector<double>> curves;
};

/// Front, top and side view, at the largest usual scale that fits the sheet.
std::vector<View> drawViews(const Document& design);
/// Puts views on a drawing's sheet, in place of those that came through this link before.
void showViews(Document& drawing, const IString& linkName, const std::vector<View>& views);
/// Takes the bodies of `source` into a component of `design`, in place of those that came through this link.
void derive(Document& design, const IString& linkName, const Document& source, const IString& name);

}  // namespace LinkedGeometry
}  // namespace Ks
