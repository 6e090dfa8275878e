#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Json.h"

namespace Ks::Types {

// Converts points and vectors to text such as "1.5,0,-2" and back, without a loss of precision. The text has
// no blanks, so it is one word of a text command. If a text isn't a point, std::invalid_argument is thrown.

IString Point3dToString(const DrGePoint3d& point);
IString Vector3dToString(const DrGeVector3d& vector);
DrGePoint3d StringToPoint3d(std::wstring_view text);
DrGeVector3d StringToVector3d(std::wstring_view text);

/// Writes {"x": …, "y": …, "z": …}.
void Point3dToJSON(const DrGePoint3d& point, const JSONRef& place);
/// Writes {"rows": [[…], …]}.
void Matrix3dToJSON(const DrGeMatrix3d& matrix, const JSONRef& place);

/// Throws std::invalid_argument if the text contains anything but a number.
double StringToDouble(std::wstring_view text);
IString DoubleToString(double number);
int StringToInt(std::wstring_view text);

}  // namespace Ks::Types
