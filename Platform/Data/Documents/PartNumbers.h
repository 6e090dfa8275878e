#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

class Document;

/// A design's part number is that of its root component. Drawings have none.
namespace PartNumbers {

IString of(const Document& document);
void set(Document& document, const IString& number);
/// Made of the time, as in "2026-12-19-09-30-05-042", and never the same twice.
IString next();
/// What a stored version says about the design, as JSON: {"partNumber": …, "designKind": "part", "sheetMetal"
/// or "assembly"}. Either is left out when there is none.
HString versionProperties(Document& document);

}  // namespace PartNumbers
}  // namespace Ks
