/*
 * Reports to analytics that a design was created from a file of generative design. `originOf`
 * searches the start of the file for a known marker, and the entry found names the event. Files
 * without a marker, or that can't be opened, send nothing.
 */
#include "UI/Commands/Documents/New/GenerativeDesignReport.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/Document.h"

#include <QtCore/QFile>

#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

namespace {

struct Origin {
    const char *marker, *componentName, *componentType;
};

const Origin* originOf(const Ks::IString& path) {
    // The order matters, because the last marker is also the beginning of the second one. If it
    // came first, a line with "Generative Design - Veltra Native" would be reported as
    // "FromVGDToVeltra".
    static constexpr Origin origins[] = {
        {"Generative Design - Generative Design", "FromVGDManyformToVeltra", ""},
        {"Generative Design - Veltra Native", "FromNativeGDToVeltra", ""},
        {"Generative Design - Veltra", "FromVGDToVeltra", "File From Generative"}};
    // The length of a line is limited, since a binary file may have no line ends.
    constexpr int lines = 4, longestLine = 4096;
    QFile file(Ks::toPath(path));
    if (!file.open(QIODevice::ReadOnly))
        return nullptr;
    // Reads at most 4 times 4096 bytes, so large files cost little. Past the end of a short file
    // the lines are empty and match nothing.
    for (int i = 0; i < lines; ++i) {
        const QByteArray line = file.readLine(longestLine);
        for (const Origin& origin : origins) {
            if (line.contains(origin.marker))
                return &origin;
        }
    }
    return nullptr;
}

}  // namespace

void sendAnalyticsReport(const Ks::IString& path, const Ks::HString& context, const Ks::Document& design,
                         unsigned computeStatus) {
    const Origin* const origin = originOf(path);
    if (!origin)
        return;
    Ks::Analytics::ReportV2 report(origin->componentName);
    report.misc(context);
    if (*origin->componentType)
        report.addAttribute(Ks::ToIString(origin->componentType), "componentType");
    for (const auto& [name, id] : {std::pair("docId", Ks::ToIString(to_string(design.identifier()))),
                                   {"lineageUrn", design.lineageId()},
                                   {"versionUrn", design.url()}}) {
        // Identifiers go into the report only as hashes, and empty ones are left out.
        if (!id.empty())
            report.addAttribute(Ks::Analytics::hash_of(id), name);
    }
    constexpr const wchar_t* outcomes[] = {L"NoComputeError", L"BoundaryFillComputeFailed",
                                           L"CombineComputeFailed", L"BoundaryFillAndCombineComputeFailed"};
    // The status is used as an index: 1 is a failed boundary fill, 2 a failed combine and 3 both.
    // For values from 4 on, the report is sent without this attribute.
    if (computeStatus < std::size(outcomes))
        report.addAttribute(outcomes[computeStatus], "VGDImportComputeStatus");
    Ks::appLog(Ks::LogType::information, Ks::HString("Analytics report sent with event label ") +
                                             origin->componentType + " and event action " +
                                             origin->componentName);
    Ks::Analytics::trackEvent(report);
}

}  // namespace Ku::Commands
