/*
 * Keeps the unit systems and the user's display settings, and turns changes of these settings into
 * unit events. The watcher subscribes to option events when the event source is first fetched, so
 * whoever fetches the source to listen also starts the watching.
 */
#include "Platform/Base/UnitSettings.h"

namespace Ks::Units {

namespace {

/// Fires an event when one of the settings has changed.
class Watcher : public OptionEventSite {
public:
    Watcher() { OptionEventSource::get()->subscribe(this); }
    void optionValueChanged(OptionEvent& change) override {
        const auto& settings = UnitDisplaySettings::userEditableSettings();
        // Option events arrive for other groups and other timings too. Only a finished change of
        // an option in this group counts.
        if (change.timing() != Event::after || !change.option() || change.option()->group() != &settings)
            return;
        UnitEvent event;
        // A new decimal point fires both events, this special one first.
        if (change.option() == &settings.isDecimalPointFullStop)
            UnitEventSource::get()->fireDecimalPointChanged(event);
        UnitEventSource::get()->fireUnitOptionChanged(event);
    }
};

}  // namespace

const UnitSystem* UnitSystem::find(std::wstring_view length) {
    static const auto& systems = *new std::vector<UnitSystem>{
        UnitSystem("MmMKS", L"mm"), UnitSystem("CmMKS", L"cm"), UnitSystem("MMKS", L"m"),
        UnitSystem("InchImperial", L"in"), UnitSystem("Imperial", L"ft")};
    const auto found = std::find_if(systems.begin(), systems.end(),
                                    [&](const auto& system) { return system.length_ == length; });
    // The pointer leads into the static vector, which must not change after its creation.
    return found != systems.end() ? &*found : nullptr;
}

UnitDisplaySettings& UnitDisplaySettings::userEditableSettings() {
    static auto* settings = new UnitDisplaySettings;
    return *settings;
}

UnitEventSource* UnitEventSource::get() {
    static auto* instance = new UnitEventSource;
    static auto* watcher = new Watcher;
    static_cast<void>(watcher);
    return instance;
}

}  // namespace Ks::Units
