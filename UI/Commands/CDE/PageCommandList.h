#pragma once

#include "Platform/Base/Json.h"

#include <initializer_list>
#include <optional>

namespace Ku::Commands {

/// The commands that a page may show and run.
class PageCommandList {
public:
    PageCommandList(std::initializer_list<Ks::IString> ids) : ids_(ids) {}

    /// [{"id": …, "text": …, "enabled": true}, …], without commands that don't exist or are invisible now.
    Ks::JSONNode toJson() const;
    /// Runs {"id": …, "arguments": {…}} and returns whether it has succeeded. Returns nothing when the
    /// command is not on the list.
    std::optional<bool> run(const Ks::JSONNode& request) const;

private:
    const std::vector<Ks::IString> ids_;
};

}  // namespace Ku::Commands
