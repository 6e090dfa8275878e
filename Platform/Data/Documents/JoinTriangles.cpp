#include "Platform/Base/Geometry.h"
#include "Platform/Base/LargeVectors.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/Triangles.h"

#include <tbb/parallel_for.h>

#include <bit>
#include <numeric>
#include <random>

// Scans have millions of triangles, so this code works with plain arrays on all processors. The result
// doesn't depend on how the threads share the work.

namespace Ks {

namespace {

using Point = std::array<float, 3>;
using Index = std::uint32_t;
using Indices = std::vector<Index>;
using Shared = std::atomic_ref<Index>;

constexpr Index none = ~Index(0);
constexpr auto relaxed = std::memory_order_relaxed;

template <class Body>
void inParallel(std::size_t count, const Body& body) {
    tbb::parallel_for(tbb::blocked_range<Index>(0, Index(count), 8192), [&](const auto& range) {
        for (Index i = range.begin(); i < range.end(); ++i)
            body(i);
    });
}

DrGeVector3d normalOf(const Point& a, const Point& b, const Point& c) {
    const DrGeVector3d first{b[0] - a[0], b[1] - a[1], b[2] - a[2]};
    const DrGeVector3d second{c[0] - a[0], c[1] - a[1], c[2] - a[2]};
    return first.crossProduct(second);
}

void dropTrianglesWithoutArea(std::vector<Point>& corners) {
    std::vector<char> hasArea(corners.size() / 3);
    inParallel(hasArea.size(), [&](std::size_t t) {
        const auto normal = normalOf(corners[3 * t], corners[3 * t + 1], corners[3 * t + 2]);
        const double square = normal.dotProduct(normal);
        hasArea[t] = square > 0 && std::isfinite(square);
    });
    std::size_t kept = 0;
    for (std::size_t t = 0; t < hasArea.size(); ++t) {
        if (hasArea[t] && kept != t)
            std::copy_n(&corners[3 * t], 3, &corners[3 * kept]);
        kept += std::size_t(hasArea[t]);
    }
    corners.resize(3 * kept);
}

/// Triangles that share their points. Corner `3 t + c` is corner c of triangle t. A side has the number of
/// the corner at which it begins.
struct Welded {
    std::vector<Point> points;
    Indices pointAt;

    std::size_t triangles() const { return pointAt.size() / 3; }
    static Index nextCorner(Index corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; }
    Index lowerEnd(Index side) const { return std::min(pointAt[side], pointAt[nextCorner(side)]); }
    Index upperEnd(Index side) const { return std::max(pointAt[side], pointAt[nextCorner(side)]); }
    DrGeVector3d normal(Index triangle) const {
        const Index* const at = &pointAt[3 * std::size_t(triangle)];
        return normalOf(points[at[0]], points[at[1]], points[at[2]]);
    }
};

/// The first corner with the same position, for each corner.
Indices firstAtSamePlace(const std::vector<Point>& corners) {
    // Random, so that nobody can make a file in which all points have the same hash.
    static const std::uint64_t seed = std::random_device()();
    auto table = largeVector<Index>(corners.size() + corners.size() / 4 + 1, none);
    const auto slotOf = [&](const Point& point) {
        std::uint64_t hash = seed;
        for (const float value : point) {
            // Adding 0 turns -0 into 0, so that both get the same hash.
            hash = (hash ^ std::bit_cast<std::uint32_t>(value + 0.0F)) * 0x9E3779B97F4A7C15;
            hash ^= hash >> 29;
        }
        return Index((hash >> 32) * table.size() >> 32);
    };
    auto first = largeVector<Index>(corners.size());
    inParallel(corners.size(), [&](Index corner) {
        constexpr Index ahead = 24;
        if (corner + ahead < corners.size())
            __builtin_prefetch(&table[slotOf(corners[corner + ahead])]);
        for (Index slot = slotOf(corners[corner]);; slot = slot + 1 == table.size() ? 0 : slot + 1) {
            const Shared entry(table[slot]);
            Index known = entry.load(relaxed);
            const bool isNew = known == none && entry.compare_exchange_strong(known, corner, relaxed);
            if (!isNew && corners[known] != corners[corner])
                continue;
            while (!isNew && corner < known && !entry.compare_exchange_weak(known, corner, relaxed)) {
            }
            first[corner] = slot;
            return;
        }
    });
    inParallel(first.size(), [&](Index corner) { first[corner] = table[first[corner]]; });
    return first;
}

Welded weld(std::vector<Point> corners) {
    Indices pointAt = firstAtSamePlace(corners);
    Index count = 0;
    for (Index corner = 0; corner < pointAt.size(); ++corner) {
        if (pointAt[corner] == corner) {
            corners[count] = corners[corner];
            pointAt[corner] = count++;
        } else {
            pointAt[corner] = pointAt[pointAt[corner]];
        }
    }
    Welded welded{{}, std::move(pointAt)};
    reserveLarge(welded.points, count);
    welded.points.assign(corners.begin(), corners.begin() + count);
    return welded;
}

/// Sorts the numbers below `count` by a key below `keys`. Those with key k are `sorted[begin[k]]` to
/// `sorted[begin[k + 1]]`, in ascending order.
struct Buckets {
    Indices begin, sorted;

    template <class Key>
    Buckets(std::size_t count, std::size_t keys, const Key& keyOf)
        : begin(largeVector<Index>(keys + 2)), sorted(largeVector<Index>(count)) {
        for (Index i = 0; i < count; ++i)
            ++begin[keyOf(i) + 2];
        std::partial_sum(begin.begin(), begin.end(), begin.begin());
        for (Index i = 0; i < count; ++i)
            sorted[begin[keyOf(i) + 1]++] = i;
    }
};

/// Sets that several threads can merge at the same time. The name of a set is its smallest member.
class Groups {
public:
    explicit Groups(std::size_t size) : above_(largeVector<Index>(size)) {
        std::iota(above_.begin(), above_.end(), 0);
    }
    Index of(Index member) {
        for (;;) {
            const Index above = Shared(above_[member]).load(relaxed);
            const Index further = Shared(above_[above]).load(relaxed);
            if (above == further)
                return above;
            Shared(above_[member]).store(further, relaxed);
            member = further;
        }
    }
    void join(Index a, Index b) {
        while ((a = of(a)) != (b = of(b))) {
            Index larger = std::max(a, b);
            if (Shared(above_[larger]).compare_exchange_strong(larger, std::min(a, b), relaxed))
                return;
        }
    }

private:
    Indices above_;
};

enum class Side : char { withinFace, edge, ofRepeatedTriangle };

/// Removes the sides of repeated triangles, so that only the first of these remains, and returns the new end.
/// All sides have the same two ends. Some files have a solid thousands of times at the same place, where each
/// ray would meet all of them.
Index* removeRepeated(const Welded& welded, Index* begin, Index* end, std::vector<Side>& kinds) {
    const auto triangleAt = [&](Index side) {
        const Index next = Welded::nextCorner(side);
        return std::pair(welded.pointAt[side], welded.pointAt[Welded::nextCorner(next)]);
    };
    if (end - begin < 2 || (end - begin == 2 && triangleAt(begin[0]) != triangleAt(begin[1])))
        return end;
    std::sort(begin, end,
              [&](Index a, Index b) { return std::pair(triangleAt(a), a) < std::pair(triangleAt(b), b); });
    Index* last = begin;
    for (const Index* side = begin + 1; side != end; ++side) {
        if (triangleAt(*side) == triangleAt(*last))
            kinds[*side] = Side::ofRepeatedTriangle;
        else
            *++last = *side;
    }
    std::sort(begin, ++last);
    return last;
}

/// Joins triangles into faces where they meet smoothly. Returns the kind of each side; an edge counts only at
/// the first of the sides that share it.
std::vector<Side> findFaces(const Welded& welded, Groups& faces) {
    const auto meetSmoothly = [&](Index a, Index b) {
        constexpr double smooth = 0.866;  // 30 degrees
        const auto first = welded.normal(a), second = welded.normal(b);
        const double along = first.dotProduct(second);
        return along > 0 &&
               along * along > smooth * smooth * first.dotProduct(first) * second.dotProduct(second);
    };
    auto kinds = largeVector<Side>(welded.pointAt.size());
    Buckets sides(welded.pointAt.size(), welded.points.size(),
                  [&](Index side) { return welded.lowerEnd(side); });
    inParallel(welded.points.size(), [&](Index point) {
        Index* side = sides.sorted.data() + sides.begin[point];
        Index* const end = sides.sorted.data() + sides.begin[point + 1];
        std::sort(side, end, [&](Index a, Index b) {
            return std::pair(welded.upperEnd(a), a) < std::pair(welded.upperEnd(b), b);
        });
        while (side != end) {
            const Index far = welded.upperEnd(*side);
            Index* const next =
                std::find_if(side, end, [&](Index other) { return welded.upperEnd(other) != far; });
            const auto count = removeRepeated(welded, side, next, kinds) - side;
            if (count == 2 && meetSmoothly(side[0] / 3, side[1] / 3))
                faces.join(side[0] / 3, side[1] / 3);
            else
                kinds[*side] = Side::edge;
            side = next;
        }
    });
    return kinds;
}

/// Gives each face its own points, so that edges look sharp.
std::shared_ptr<const Mesh> meshOf(const Welded& welded, Groups& faces, const std::vector<Side>& kinds) {
    const Indices order = Buckets(welded.triangles(), welded.triangles(), [&](Index triangle) {
                              return faces.of(triangle);
                          }).sorted;
    auto mesh = std::make_shared<Mesh>();
    reserveLarge(mesh->triangles, order.size());
    reserveLarge(mesh->points, welded.points.size() +
                                   2 * std::size_t(std::count(kinds.begin(), kinds.end(), Side::edge)) + 1);
    auto placed = largeVector<Index>(welded.points.size(), none);
    Index firstOfFace = 0;
    for (const Index triangle : order) {
        if (kinds[3 * triangle] == Side::ofRepeatedTriangle)
            continue;
        if (faces.of(triangle) == triangle) {
            mesh->faces.push_back(
                {L"Face " + std::to_wstring(mesh->faces.size() + 1), Index(mesh->triangles.size()), 0});
            firstOfFace = Index(mesh->points.size());
        }
        std::array<Index, 3> corners;
        for (Index c = 0; c < 3; ++c) {
            const Index point = welded.pointAt[3 * triangle + c];
            if (placed[point] == none || placed[point] < firstOfFace) {
                placed[point] = Index(mesh->points.size());
                mesh->points.push_back(welded.points[point]);
            }
            corners[c] = placed[point];
        }
        for (Index c = 0; c < 3; ++c) {
            if (kinds[3 * triangle + c] == Side::edge)
                mesh->edges.push_back({corners[c], corners[(c + 1) % 3]});
        }
        mesh->triangles.push_back(corners);
        ++mesh->faces.back().triangles;
    }
    return mesh;
}

}  // namespace

std::shared_ptr<const Mesh> joinTriangles(Triangles solid) {
    Progress& progress = Progress::current();
    const auto goesOn = [&progress](double done) {
        progress.report(done);
        return !progress.isCancelled();
    };
    dropTrianglesWithoutArea(solid.corners);
    if (solid.corners.empty() || solid.corners.size() > none / 2 || !goesOn(0.05))
        return nullptr;
    const Welded welded = weld(std::move(solid.corners));
    if (!goesOn(0.45))
        return nullptr;
    Groups faces(welded.triangles());
    const auto kinds = findFaces(welded, faces);
    return goesOn(0.8) ? meshOf(welded, faces, kinds) : nullptr;
}

}  // namespace Ks
