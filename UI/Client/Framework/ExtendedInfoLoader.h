#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>

namespace Ku {

/// Gives commands the sentence that their tooltips show below the name. `<table>.json` in the folder has one
/// for each command id, and the string table of that name translates it.
class ExtendedInfoLoader {
public:
    ExtendedInfoLoader(std::filesystem::path folder, Ks::HString table)
        : folder_(std::move(folder)), table_(std::move(table)) {}

    /// Commands that describe themselves keep their text.
    void load() const;

private:
    const std::filesystem::path folder_;
    const Ks::HString table_;
};

}  // namespace Ku
