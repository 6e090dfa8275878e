#pragma once

#include "Platform/Data/Service/Records.h"

namespace Ks::CloudBrowser {

/// What belongs to one version of a design, and what a copy would do with it. The copy itself follows these
/// lists. Each part is found out when it is asked for; from any thread.
class CopySummary {
public:
    /// The most that can come along with one design.
    static constexpr int xrefLimit = 200, drawingLimit = 20;

    explicit CopySummary(HString versionUrn) : versionUrn_(std::move(versionUrn)) {}

    /// Finds the components at all depths, and the designs that any of them is derived from.
    void generateDesignCopySummaryData();
    /// The versions that are copied, one for each component.
    std::vector<HString> validXrefUrns;
    int xrefCount() const { return int(validXrefUrns.size()); }
    /// Copied as the design uses them, although there are newer versions.
    int outOfDateXrefCount = 0;
    /// Shared with the copy: parts of libraries, and those that belong to other projects or to configured
    /// designs.
    int libraryCount = 0, otherProjectCount = 0;
    int reuseCount() const { return libraryCount + otherProjectCount; }
    int unresolvedCount = 0, derivesCount = 0;
    bool hasManyformFile = false, hasECadFile = false;
    bool hasValidChildComponents() const { return unresolvedCount == 0; }

    /// Finds the drawings: all of the design for its newest version, else those that once showed this one.
    void generateDrawingCopySummaryData();
    /// Each leads from a version of a drawing to the design.
    std::vector<Store::Reference> drawings;
    /// The same drawings by what becomes of them, as versions.
    std::vector<HString> validDrawingUrns, outOfDateDrawingUrns, inaccessibleDrawingUrns;
    std::vector<IString> outOfDateDrawingNames;

private:
    HString versionUrn_;
};

}  // namespace Ks::CloudBrowser
