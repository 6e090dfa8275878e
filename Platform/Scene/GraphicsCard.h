#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QDate>

namespace Ks::Scene {

/// What draws the designs. That is the processor on every machine, unless `Service.GraphicsCard` plays a card
/// for the diagnostics.
struct GraphicsCard {
    /// As PCI counts them.
    enum Vendor { nvidia = 0x10DE, amd = 0x1002, intel = 0x8086 };

    static GraphicsCard current();

    IString name;
    IString api;
    bool isSoftwareRenderer = false;
    /// The software renderer draws since there is no card to draw with.
    bool isFallback = false;
    int vendor = 0;
    std::uint64_t dedicatedMegabytes = 0, sharedMegabytes = 0;
    bool isIntegrated = false;
    /// Empty and not valid when they can't be read.
    IString driverVersion;
    QDate driverDate;

    bool isDriverTooOld() const { return driverDate.addYears(2) < QDate::currentDate(); }
};

}  // namespace Ks::Scene
