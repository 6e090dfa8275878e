/*
 * Holds the fixed table of units and searches it. Each factor is the size of one unit in
 * centimetres or radians, so 2 in become 2 * 2.54 = 5.08 cm.
 */
#include "Platform/Base/Units.h"

#include <numbers>

namespace Ks::Units {

const std::vector<Unit>& Unit::all() {
    static const auto& units = *new std::vector<Unit>{
        {length, "Millimeter", L"mm", 0.1},
        {length, "Centimeter", L"cm", 1.0},
        {length, "Meter", L"m", 100.0},
        {length, "Inch", L"in", 2.54},
        {length, "Foot", L"ft", 30.48},
        {length, "Mil", L"mil", 0.00254},
        {angle, "Degree", L"deg", std::numbers::pi / 180},
        {angle, "Radian", L"rad", 1.0},
    };
    return units;
}

// The comparison is exact, including upper and lower case: "mm" and "Millimeter" match, "MM"
// doesn't.
const Unit* Unit::find(std::wstring_view text) {
    for (const Unit& unit : all()) {
        if (unit.abbreviation() == text || ToIString(unit.name()) == text)
            return &unit;
    }
    return nullptr;
}

}  // namespace Ks::Units
