#pragma once

#include <sys/mman.h>
#include <tbb/parallel_for.h>

#include <cstdint>
#include <memory>
#include <vector>

namespace Ks {

/// An allocator that doesn't initialize new elements, since all of them are written later, often by many
/// threads at the same time.
template <class T>
struct Unfilled : std::allocator<T> {
    template <class Other>
    struct rebind {
        using other = Unfilled<Other>;
    };
    template <class Element>
    void construct(Element*) {}
    template <class Element, class... Values>
    void construct(Element* place, Values&&... values) {
        std::construct_at(place, std::forward<Values>(values)...);
    }
};
template <class T>
using UnfilledVector = std::vector<T, Unfilled<T>>;

/// Allocates memory for a vector that may have millions of elements. The first access to new memory takes
/// longer than writing the elements, so the memory has large pages, and all cores access them at once.
template <class T, class Allocator>
void reserveLarge(std::vector<T, Allocator>& values, std::size_t count) {
    constexpr std::uintptr_t page = 4096, largePage = 2 << 20;
    if (values.capacity() >= count)
        return;
    values.reserve(count);
    auto* const bytes = reinterpret_cast<std::byte*>(values.data());
    const auto address = reinterpret_cast<std::uintptr_t>(bytes);
    const auto begin = (address + page - 1) / page * page, end = (address + count * sizeof(T)) / page * page;
    if (end < begin + largePage)
        return;
    ::madvise(bytes + (begin - address), end - begin, MADV_HUGEPAGE);
    tbb::parallel_for(begin / largePage, (end - 1) / largePage + 1, [&](std::uintptr_t number) {
        const auto from = std::max(begin, number * largePage), to = std::min(end, (number + 1) * largePage);
        ::madvise(bytes + (from - address), to - from, MADV_POPULATE_WRITE);
    });
}

template <class T, class Allocator>
void resizeLarge(std::vector<T, Allocator>& values, std::size_t count) {
    reserveLarge(values, count);
    values.resize(count);
}

/// A vector with memory for one more element, since the ray tracer reads beyond the last point.
template <class T>
std::vector<T> largeVector(std::size_t count, const T& value = {}) {
    std::vector<T> values;
    reserveLarge(values, count + 1);
    values.resize(count, value);
    return values;
}

}  // namespace Ks
