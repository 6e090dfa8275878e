#pragma once

#include "Platform/Data/Cloud/EarlierVersions.h"

namespace Ks::CloudBrowser {

/// The components and drawings of one version of a design, and how a copy treats them. The copying itself
/// uses these lists, too. The two `generate…` functions fill them, and can be called on any thread.
class CopySummary {
public:
    /// The largest numbers of components and drawings that dialogs offer to copy with one design.
    static constexpr int xrefLimit = 200, drawingLimit = 20;

    explicit CopySummary(HString versionUrn) : versionUrn_(std::move(versionUrn)) {}

    /// Finds the components at all levels, and the sources of derived geometry.
    void generateDesignCopySummaryData();
    /// Returns the version that is copied for a component, which can be shown as a lineage. A configuration
    /// is copied with its configured design, as it was when the configuration was stored.
    static HString copiedVersion(const HString& urn);
    /// The versions that are copied, one for each component. If the design shows a component in further
    /// versions, the copy gets those, too.
    std::vector<HString> validXrefUrns;
    /// In the same order: whether the version was chosen or is the newest, and what its own components are.
    std::vector<EarlierVersions::ShownDesign> shownXrefs;
    int xrefCount() const { return int(validXrefUrns.size()); }
    /// The number of components that are copied in the version which the design uses, although there are
    /// newer ones.
    int outOfDateXrefCount = 0;
    /// The numbers of components that aren't copied, so that the copy uses the same ones: parts of libraries,
    /// and components that belong to other projects.
    int libraryCount = 0, otherProjectCount = 0;
    int reuseCount() const { return libraryCount + otherProjectCount; }
    int unresolvedCount = 0, derivesCount = 0;
    bool hasManyformFile = false, hasECadFile = false;
    bool hasValidChildComponents() const { return unresolvedCount == 0; }

    /// Finds the drawings. For the newest version these are all drawings of the design, otherwise those that
    /// have shown this version. A save can make it an earlier one before its drawings are copied, so
    /// `wasNewest` says what it was when the user chose to copy them.
    void generateDrawingCopySummaryData(std::optional<bool> wasNewest = {});
    /// The references of these drawings to the design: from their newest versions or, for an earlier version
    /// of the design, from the last versions that have shown it.
    std::vector<Store::Reference> drawings;
    /// The versions of these drawings: those that show this version of the design, those that show another
    /// one, and those that the user can't open.
    std::vector<HString> validDrawingUrns, outOfDateDrawingUrns, inaccessibleDrawingUrns;
    std::vector<IString> outOfDateDrawingNames;

private:
    HString versionUrn_;
};

}  // namespace Ks::CloudBrowser
