#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

class Document;

/// A design's part number is that of its root component. Drawings have none.
namespace PartNumbers {

IString of(const Document& document);
void set(Document& document, const IString& number);
/// Returns a new part number, which is made of the time, as in "2026-12-19-09-30-05-042". Doesn't return the
/// same number twice while the program runs.
IString next();
/// Whether a version of the design with this lineage has the number in its project. Can be called on any
/// thread.
bool isStored(const IString& number, const HString& lineageUrn);
/// The properties that are stored with a version, as JSON: {"partNumber": …, "designKind": "part",
/// "sheetMetal" or "assembly"}. Unknown ones are left out.
HString versionProperties(Document& document);

}  // namespace PartNumbers
}  // namespace Ks
