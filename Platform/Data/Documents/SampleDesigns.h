#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>

namespace Ks {

/// A design that comes with the program.
struct SampleDesign {
    IString name;
    std::filesystem::path file;
    /// The id with which designs refer to each other: urn:varn.local:lineage:…
    HString lineageId;
    /// The designs that it refers to, as positions in the list.
    std::vector<std::size_t> references;
    /// Stored with the design's item and first version. The sub-type is `ConfiguredDesignSubType` or empty;
    /// `PartNumbers::versionProperties` explains the properties.
    HString subType, properties;
};

/// The samples of the first team have the same lineages on each computer, so that scripts can name them.
enum class SampleLineages { known, own };

/// Writes the sample designs into a folder: parts, an assembly that refers to them, and a drawing of it. Each
/// design comes after those that it refers to. Can be called on any thread.
std::vector<SampleDesign> makeSampleDesigns(const std::filesystem::path& folder, Status& status,
                                            SampleLineages lineages = SampleLineages::known);

}  // namespace Ks
