#pragma once

#include <sys/mman.h>

#include <cstdint>
#include <vector>

namespace Ks {

/// Makes room for elements that may be millions. Fresh memory costs a page fault for each page, which takes
/// longer than filling it: large pages spare nearly all of them.
template <class T>
void reserveLarge(std::vector<T>& values, std::size_t count) {
    constexpr std::uintptr_t page = 2 << 20;
    values.reserve(count);
    const auto address = reinterpret_cast<std::uintptr_t>(values.data());
    const auto begin = (address + page - 1) / page * page, end = (address + count * sizeof(T)) / page * page;
    if (begin < end)
        ::madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

/// Has room for one element more, which lets the ray tracer read points where they are.
template <class T>
std::vector<T> largeVector(std::size_t count, const T& value = {}) {
    std::vector<T> values;
    reserveLarge(values, count + 1);
    values.resize(count, value);
    return values;
}

}  // namespace Ks
