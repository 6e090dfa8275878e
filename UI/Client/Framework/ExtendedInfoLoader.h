#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>

namespace Ku {

/// Loads the sentences that tooltips show below the name of a command. `<table>.json` in the folder has one
/// for each command id, and the string table with the same name has the translations.
class ExtendedInfoLoader {
public:
    ExtendedInfoLoader(std::filesystem::path folder, Ks::HString table)
        : folder_(std::move(folder)), table_(std::move(table)) {}

    /// Commands that have a description already keep it.
    void load() const;

private:
    const std::filesystem::path folder_;
    const Ks::HString table_;
};

}  // namespace Ku
