#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Json.h"

namespace Ks::Types {

// Points and vectors as text: "1.5,0,-2", without blanks, so that each is one word of a command line. Reading
// back gives the same numbers. Text that is no point throws std::invalid_argument.

IString Point3dToString(const DrGePoint3d& point);
IString Vector3dToString(const DrGeVector3d& vector);
DrGePoint3d StringToPoint3d(std::wstring_view text);
DrGeVector3d StringToVector3d(std::wstring_view text);

/// As {"x": …, "y": …, "z": …}.
void Point3dToJSON(const DrGePoint3d& point, const JSONRef& place);
/// As {"rows": [[…], …]}.
void Matrix3dToJSON(const DrGeMatrix3d& matrix, const JSONRef& place);

/// A number that takes up the whole text. Anything else throws std::invalid_argument.
double StringToDouble(std::wstring_view text);
IString DoubleToString(double number);
int StringToInt(std::wstring_view text);

}  // namespace Ks::Types
