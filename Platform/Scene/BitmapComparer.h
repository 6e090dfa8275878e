#pragma once

#include <filesystem>

namespace Ks::Scene {

/// Compares two pictures. Small differences that come from smoothing and rounding don't count.
class IBitmapComparer {
public:
    /// A pixel counts as equal when the other picture has one at most `reachX` and `reachY` pixels away whose
    /// channels differ by no more than `colorTolerance`.
    IBitmapComparer(int colorTolerance, int reachX, int reachY)
        : colorTolerance_(colorTolerance), reachX_(reachX), reachY_(reachY) {}

    /// Returns the number of differing pixels and, when there are any, marks them in `diffImage`. Returns a
    /// negative number when the sizes differ or a file is no picture.
    int diff(const std::filesystem::path& first, const std::filesystem::path& second,
             const std::filesystem::path& diffImage) const;

private:
    int colorTolerance_, reachX_, reachY_;
};

}  // namespace Ks::Scene
