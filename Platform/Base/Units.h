#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks::Units {

/// A unit of length or angle. All values are stored in centimetres and radians.
class Unit {
public:
    enum Kind { length, angle };

    Unit(Kind kind, HString name, IString abbreviation, double inInternal)
        : kind_(kind),
          name_(std::move(name)),
          abbreviation_(std::move(abbreviation)),
          inInternal_(inInternal) {}

    Kind kind() const { return kind_; }
    const HString& name() const { return name_; }
    const IString& abbreviation() const { return abbreviation_; }
    double toInternal(double value) const { return value * inInternal_; }
    double toThisUnit(double internal) const { return internal / inInternal_; }

    /// Finds a unit by its abbreviation, such as "mm", or its name. Returns null if there is none. The result
    /// is never destroyed.
    static const Unit* find(std::wstring_view abbreviation);
    static const std::vector<Unit>& all();

private:
    Kind kind_;
    HString name_;
    IString abbreviation_;
    double inInternal_;
};
using SimpleUnit = Unit;
using ComplexUnit = Unit;

}  // namespace Ks::Units
