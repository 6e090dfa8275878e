/*
 * Describes the device for the diagnostics. A text command stores a pretended card, which
 * `current` prefers; without one, the description is built anew from the processor's name, the
 * Embree version and the number of threads.
 */
#include "Platform/Scene/GraphicsCard.h"

#include "Platform/Base/TextCommand.h"
#include "Platform/Scene/GraphicsOptions.h"

#include <embree3/rtcore_config.h>
#include <QtCore/QSysInfo>

#include <fstream>
#include <thread>

namespace Ks::Scene {

namespace {

// Empty unless the command has set a card; lasts until the next command or the end of the run.
std::optional<GraphicsCard> played;

// Takes what follows the first colon of the first "model name" line. If the file can't be opened
// or has no such line, the loop ends without a result and the architecture serves as the name.
QString processorName() {
    std::ifstream info("/proc/cpuinfo");
    for (HString line; std::getline(info, line);) {
        if (line.starts_with("model name"))
            return toQString(line).section(':', 1).simplified();
    }
    return QSysInfo::currentCpuArchitecture();
}

GraphicsCard processor(bool isFallback) {
    return {.name = (processorName() + " (processor)").toStdWString(),
            .api = ToIString("Embree " RTC_VERSION_STRING ", software, " +
                             std::to_string(std::thread::hardware_concurrency()) + " threads"),
            .isSoftwareRenderer = true,
            .isFallback = isFallback};
}

const TextCommandFunction playCard(
    "Service", "GraphicsCard",
    "Shows the diagnostics a machine that has just started with this card. Without a name: this machine "
    "again.",
    "Service.GraphicsCard [<name> <vendor id> <MB> <shared MB> [driver version] [yyyy-mm-dd]] [/integrated]",
    [](const TextCommandParameters& parameters) {
        // Comes first, so that a call without parameters needs no more than this to end the
        // pretence.
        played.reset();
        if (parameters.parameters() == 0)
            return TextCommandResult();
        // With `softwareDevice` the parameters are ignored, and the processor counts as chosen,
        // not as a fallback. Otherwise the vendor is read as hexadecimal, so "10DE" equals
        // `nvidia`, and text that isn't a number gives 0.
        played = GraphicsOptionGroup::get()->deviceType() == softwareDevice
                     ? processor(false)
                     : GraphicsCard{.name = parameters[0],
                                    .api = L"None (a played card)",
                                    .vendor = toQString(parameters[1]).toInt(nullptr, 16),
                                    .dedicatedMegabytes = std::uint64_t(parameters.parameterAsInt(2)),
                                    .sharedMegabytes = std::uint64_t(parameters.parameterAsInt(3)),
                                    .isIntegrated = parameters.hasFlag("integrated"),
                                    .driverVersion = parameters[4],
                                    .driverDate = QDate::fromString(toQString(parameters[5]), Qt::ISODate)};
        return TextCommandResult();
    });

}  // namespace

GraphicsCard GraphicsCard::current() {
    return played ? *played : processor(true);
}

}  // namespace Ks::Scene
