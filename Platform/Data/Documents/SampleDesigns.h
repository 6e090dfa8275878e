#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>

namespace Ks {

/// A design that comes with the program.
struct SampleDesign {
    IString name;
    std::filesystem::path file;
    /// urn:varn.local:lineage:…, by which designs refer to each other.
    HString lineageId;
    /// Positions in the list of the designs it refers to.
    std::vector<std::size_t> references;
    /// What its item and its version say about it.
    HString subType, properties;
};

/// The first team's samples have the same lineages everywhere, so that scripts can name them.
enum class SampleLineages { known, own };

/// Writes the sample designs into a folder: parts, an assembly that refers to them, and a drawing of it.
/// A design comes after those it refers to. From any thread.
std::vector<SampleDesign> makeSampleDesigns(const std::filesystem::path& folder, Status& status,
                                            SampleLineages lineages = SampleLineages::known);

}  // namespace Ks
