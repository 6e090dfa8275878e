/*
 * Tells whether the open version of a design is the newest one of its item, and counts the
 * drawings of the design or of its configurations. The URLs of the document lead to its file in
 * the cloud, and version URNs go into `Drawings`, which merges the answers by lineage before it
 * counts them. The flags `detected` and `valid` separate a real "no" or zero from a lookup that
 * gave no answer, so callers should read them first.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CopySummary.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

namespace Ku::Commands::Utils {

namespace {

using Ks::CloudBrowser::Browser;
using FilePointer = std::shared_ptr<Ks::CloudBrowser::File>;

/// Lineages of the drawings of a design. Those in `valid` show the version that was passed to `add`, and
/// those in `outOfDate` show another one. The others can't be opened by the user.
struct Drawings {
    // Sets of lineages count a drawing once, however many of its versions are reported. After
    // several calls of `add`, a drawing can be in both `valid` and `outOfDate`, if it shows the
    // current version of one configuration and an old one of another. The two counts can then add
    // up to more than `all`.
    std::set<Ks::HString> all, valid, outOfDate;

    /// Adds the drawings that have shown this version, or for the newest version all drawings of the design.
    void add(const Ks::HString& versionUrn) {
        Ks::CloudBrowser::CopySummary summary(versionUrn);
        summary.generateDrawingCopySummaryData();
        // Inaccessible drawings go into `all` alone. With two valid, one outdated and one
        // inaccessible drawing, the counts are 4, 2 and 1.
        for (const auto& [into, versions] : {std::pair(&valid, &summary.validDrawingUrns),
                                             std::pair(&outOfDate, &summary.outOfDateDrawingUrns),
                                             std::pair(&all, &summary.inaccessibleDrawingUrns)}) {
            for (const Ks::HString& version : *versions) {
                into->insert(Ks::Store::lineageOfVersion(version));
                all.insert(Ks::Store::lineageOfVersion(version));
            }
        }
    }

    DocumentUtils::DrawingCounts counts() const {
        // The answer code is read here and not in `add`, so call this after the last `add`.
        return {int(all.size()), int(valid.size()), int(outOfDate.size()),
                Ks::LocalService::get()->answerCode("copy") == 200};
    }
};

FilePointer fileOf(const Ks::Document* document) {
    const bool isInCloud = document && !document->lineageUrl().empty() && !document->url().empty();
    return isInCloud ? Browser::get()->getFileById(Ks::ToHString(document->lineageUrl())) : nullptr;
}

/// The configurations that were stored with the open version and are still in the table, by the keys of their
/// rows.
std::map<Ks::HString, Ks::Store::Version> membersOf(const Ks::Document* document) {
    const auto* const table = Ks::ConfigurationTable::of(document);
    const auto rows = table ? table->rows() : std::vector<Ks::Entity*>();
    auto members = Ks::Store::configurationsIn(Ks::ToHString(document->url()));
    // Stored configurations A, B and C with table rows A, C and D leave A and C: B has lost its
    // row, and D isn't stored yet. Without a table there are no rows, and nothing is left.
    std::erase_if(members, [&](const auto& member) {
        return std::ranges::find(rows, member.first, Ks::ConfigurationTable::keyOf) == rows.end();
    });
    return members;
}

}  // namespace

DocumentUtils::HistoricVersionInfo DocumentUtils::detectHistoricVersion(const Ks::Document* document,
                                                                        bool checkSwitch) {
    HistoricVersionInfo info;
    // Comes before the check for null, so with the switch off even a null document counts as
    // detected.
    if (checkSwitch && !Ks::Utility::selworthCopyAndSaveOutdatedDrawingEnabled()) {
        info.detected = true;
        return info;
    }
    if (!document)
        return info;
    info.versionUrn = Ks::ToHString(document->url());
    info.lineageUrn = Ks::ToHString(document->lineageUrl());
    const FilePointer file = fileOf(document);
    // A tip version of 0 is treated as unknown. The URNs of the open version are already filled in
    // then, though `detected` stays false.
    if (!file || file->tipVersion() == 0)
        return info;
    info.tipVersionUrn = file->tipVersionUrn();
    info.isHistoric = info.versionUrn != info.tipVersionUrn;
    info.detected = true;
    return info;
}

bool DocumentUtils::isHistoricVersion(const Ks::Document* document, bool checkSwitch) {
    const HistoricVersionInfo info = detectHistoricVersion(document, checkSwitch);
    // False can also mean that the versions are unknown. Use `detectHistoricVersion` where that
    // matters.
    return info.detected && info.isHistoric;
}

bool DocumentUtils::isConfiguredDesign(const Ks::Document* document, bool checkSwitch) {
    if (checkSwitch && !Ks::Utility::selworthSaveAsConfigDesignDrawingEnabled())
        return false;
    return document && document->isConfiguredDesign() && !membersOf(document).empty();
}

DocumentUtils::DrawingCounts DocumentUtils::getDrawingCounts(const Ks::Document* document) {
    DrawingCounts counts;
    if (!document)
        return counts;
    const FilePointer file = fileOf(document);
    if (!file) {
        // If the document has a URL but its file isn't found, the zeros are no real count, and
        // `valid` is false.
        counts.valid = document->url().empty();  // a design that was never uploaded has none
        return counts;
    }
    Drawings drawings;
    drawings.add(Ks::ToHString(document->url()));
    return drawings.counts();
}

bool DocumentUtils::documentHasLinkedDrawings(const Ks::Document* document) {
    // Drawings that show another version don't count here, nor do those the user can't open.
    return getDrawingCounts(document).validDrawingCount > 0;
}

DocumentUtils::DrawingCounts DocumentUtils::getConfigDesignDrawingCounts(const Ks::Document* document,
                                                                         bool checkSwitch) {
    if (!isConfiguredDesign(document, checkSwitch) || !fileOf(document))
        return {};
    Drawings drawings;
    drawings.add(Ks::ToHString(document->url()));
    // All versions go into the same sets, so a drawing that shows the design and two
    // configurations adds one to the total.
    for (const auto& [row, member] : membersOf(document))
        drawings.add(member.id);
    return drawings.counts();
}

DocumentUtils::DrawingCounts DocumentUtils::getConfigMemberDrawingCounts(const Ks::Document* document,
                                                                         const Ks::IString& name,
                                                                         bool checkSwitch) {
    if (!isConfiguredDesign(document, checkSwitch))
        return {};
    // Looks in the item's lineage and not in the open version, and counts for the newest version
    // of the configuration. `getConfigDesignDrawingCounts` uses the versions stored with the open
    // design instead.
    for (const auto& [row, member] : Ks::Store::configurationsOf(Ks::ToHString(document->lineageUrl()))) {
        if (Ks::ToIString(member.name) != name)
            continue;
        Drawings drawings;
        drawings.add(member.tipVersionId());
        return drawings.counts();
    }
    // No configuration has this name, so zero drawings is a valid answer and not a failed lookup.
    return {.valid = true};
}

}  // namespace Ku::Commands::Utils
