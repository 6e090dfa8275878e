/*
 * Converts numbers, points, vectors and matrices to text or JSON, and text back to numbers and
 * points. The text form of a point goes through that of a vector, and this through the conversion
 * of single numbers. These ignore the locale and use a decimal point, which leaves the comma free
 * to separate coordinates.
 */
#include "Platform/Base/Types.h"

#include <charconv>
#include <stdexcept>

namespace Ks::Types {

namespace {

template <class Number>
Number read(std::wstring_view text) {
    const HString digits = ToHString(text);
    const char *first = digits.data(), *last = first + digits.size();
    // `std::from_chars` accepts a minus sign but no plus sign, so a leading plus is skipped here.
    if (first != last && *first == '+')
        ++first;
    Number number{};
    const auto [end, error] = std::from_chars(first, last, number);
    // The whole text has to be consumed: "12mm" stops at "m" and is refused, as is a number beyond
    // the range of the type.
    if (error != std::errc() || end != last || digits.empty())
        throw std::invalid_argument("\"" + digits + "\" is not a number");
    return number;
}

}  // namespace

double StringToDouble(std::wstring_view text) {
    return read<double>(text);
}
int StringToInt(std::wstring_view text) {
    return read<int>(text);
}

IString DoubleToString(double number) {
    // Without a precision, `std::to_chars` writes the shortest text that reads back as the same
    // number, at most 24 characters for a double.
    char digits[64];
    return {digits, std::to_chars(digits, std::end(digits), number).ptr};
}

IString Vector3dToString(const DrGeVector3d& vector) {
    return DoubleToString(vector.x) + L',' + DoubleToString(vector.y) + L',' + DoubleToString(vector.z);
}

IString Point3dToString(const DrGePoint3d& point) {
    return Vector3dToString(point.asVector());
}

DrGeVector3d StringToVector3d(std::wstring_view text) {
    const auto first = text.find(L','), second = text.find(L',', first + 1);
    // A fourth coordinate is refused later: for "1,2,3,4" the last part is "3,4", which isn't a
    // number.
    if (first == text.npos || second == text.npos)
        throw std::invalid_argument("\"" + ToHString(text) + "\" is not a point");
    return {StringToDouble(text.substr(0, first)), StringToDouble(text.substr(first + 1, second - first - 1)),
            StringToDouble(text.substr(second + 1))};
}

DrGePoint3d StringToPoint3d(std::wstring_view text) {
    return DrGePoint3d::kOrigin + StringToVector3d(text);
}

void Point3dToJSON(const DrGePoint3d& point, const JSONRef& place) {
    place["x"] = point.x;
    place["y"] = point.y;
    place["z"] = point.z;
}

void Matrix3dToJSON(const DrGeMatrix3d& matrix, const JSONRef& place) {
    const JSONRef rows = place["rows"].makeEmptyArray();
    for (const auto& row : matrix.entry) {
        JSONNode numbers("[]");
        for (const double number : row)
            numbers.push_back(number);
        rows.push_back(numbers);
    }
}

}  // namespace Ks::Types
