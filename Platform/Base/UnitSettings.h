#pragma once

#include "Platform/Base/Option.h"

namespace Ks::Units {

/// A unit system. It decides in which unit the user reads and enters lengths.
class UnitSystem {
public:
    explicit UnitSystem(HString id, IString length) : id_(std::move(id)), length_(std::move(length)) {}
    /// "MmMKS", "InchImperial" …
    const HString& id() const { return id_; }
    /// Finds the unit system for the abbreviation of a unit of length. Returns null if the unit is unknown.
    /// The result is never destroyed.
    static const UnitSystem* find(std::wstring_view length);

private:
    const HString id_;
    const IString length_;
};

/// How pages should write numbers, for example with how many decimal places. `CDEWebController` sends them
/// these settings. Inputs of commands don't use them.
class UnitDisplaySettings : public OptionGroup {
public:
    /// The settings of this user. When they change, the event source below fires an event.
    static UnitDisplaySettings& userEditableSettings();

    Option<int> generalPrecision{"GeneralPrecision", 3, this};
    Option<int> angularPrecision{"AngularPrecision", 1, this};
    Option<int> scientificPrecision{"ScientificPrecision", 3, this};
    Option<bool> hideTrailingZeroes{"HideTrailingZeroes", false, this};
    /// The number of decimal places that are always shown, even if they are zero.
    Option<int> minimumPrecision{"MinimumPrecision", 0, this};
    Option<double> useScientificNotationAboveThreshold{"UseScientificNotationAboveThreshold", 1e6, this};
    Option<double> useScientificNotationBelowThreshold{"UseScientificNotationBelowThreshold", 1e-3, this};
    Option<bool> isDecimalPointFullStop{"IsDecimalPointFullStop", true, this};

private:
    UnitDisplaySettings() : OptionGroup("UnitDisplay") {}
};

class UnitEvent : public Event {
public:
    using Event::Event;
};

class UnitEventSite : public EventSite {
public:
    virtual void onDecimalPointChanged(UnitEvent&) {}
    virtual void onUnitOptionChanged(UnitEvent&) {}
};

class UnitEventSource : public EventSource<UnitEventSite> {
public:
    static UnitEventSource* get();
    void fireDecimalPointChanged(UnitEvent& event) { fire(&UnitEventSite::onDecimalPointChanged, event); }
    void fireUnitOptionChanged(UnitEvent& event) { fire(&UnitEventSite::onUnitOptionChanged, event); }
};

}  // namespace Ks::Units
