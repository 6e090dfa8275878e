#pragma once

#include "Platform/Data/Documents/Selection.h"

namespace Ku {

/// The objects that were cut or copied last, in any design.
class Clipboard {
public:
    struct Entry {
        Ks::ObjectPath path;
        bool cut;
    };
    void clear() { entries_.clear(); }
    void add(const Ks::ObjectPath& path, bool cut) { entries_.push_back({path, cut}); }
    const std::vector<Entry>& entries() const { return entries_; }

private:
    std::vector<Entry> entries_;
};

}  // namespace Ku
