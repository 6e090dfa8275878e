#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QDate>

namespace Ks::Scene {

/// The device that draws the designs. In fact the processor draws them on every machine, but
/// `Service.GraphicsCard` can pretend that there is a card, for the diagnostics.
struct GraphicsCard {
    /// The numbers of the vendors on the PCI bus.
    enum Vendor { nvidia = 0x10DE, amd = 0x1002, intel = 0x8086 };

    static GraphicsCard current();

    IString name;
    IString api;
    bool isSoftwareRenderer = false;
    /// Whether the software renderer is used because there is no card.
    bool isFallback = false;
    int vendor = 0;
    std::uint64_t dedicatedMegabytes = 0, sharedMegabytes = 0;
    bool isIntegrated = false;
    /// If the driver's data can't be read, the version is empty and the date isn't valid.
    IString driverVersion;
    QDate driverDate;

    bool isDriverTooOld() const { return driverDate.addYears(2) < QDate::currentDate(); }
};

}  // namespace Ks::Scene
