/*
 * Estimates how much light is missing on the ground and on the solids of a picture, by sending
 * rays towards the sky and the sun and counting those that are blocked. Rounds of rays add up in
 * `shadeTile`, which runs for many tiles at once without locks, since each tile writes only its
 * own sums. A mean over the 4 x 4 pattern then removes the noise. The raw sums are kept apart from
 * the smoothed result, so that more rounds can be added after a first result is shown. The ground
 * gets a coarse map at once in `begin`, while solids spread each round over several calls of
 * `refine`.
 */
#include "Platform/Scene/Shadows.h"

#include "Platform/Scene/RayPacket.h"

#include <tbb/parallel_for.h>

#include <numbers>

namespace Ks::Scene {

namespace {

constexpr int period = 4, pattern = period * period;  // the directions of rays repeat every 4 x 4 points
/// Each tile has one packet of rays for each place in the pattern.
constexpr int tile = 4 * period;
constexpr int skyRaysPerRound = 2;
/// The weights of a point's neighbours. The first and the last have the same place in the pattern, so each
/// counts half.
constexpr std::array<float, period + 1> weights{0.5f, 1, 1, 1, 0.5f};
// Smoothed results are also renewed at this interval, after 4, 8, 12 and 16 rounds. `shadowRounds`
// has to stay a multiple of it, or the last rounds of the ground would never be shown.
constexpr int calmAfter = 4;  // rounds until no noise is visible

constexpr float infinity = std::numeric_limits<float>::infinity();

/// Points on a sphere. However many of the first ones are used, they are spread evenly.
const Vec& onSphere(int number) {
    // There are 16 * 2 * 16 = 512 points, just enough for the sky rays of `shadowRounds` rounds:
    // the last one has the number (15 * 2 + 1) * 16 + 15 = 511. So a round passed to `shadeTile`
    // must be below `shadowRounds`.
    static const auto points = [] {
        std::array<Vec, shadowRounds * skyRaysPerRound * pattern> made;
        for (std::size_t i = 0; i < made.size(); ++i) {
            const double angle = 2 * std::numbers::pi * double(i) * 0.6180339887498949;
            // Mirrors the binary digits of `i` to get the height, so that each new point falls
            // into a gap between the former ones: 0, 1, 2, 3 give about -1, 0, -0.5, 0.5. The
            // start of 1/512 - 1 keeps the heights between -1 and 1, so the root below is never
            // taken of a negative number.
            double height = 1.0 / double(made.size()) - 1, step = 1;
            for (auto digits = i; digits > 0; digits /= 2, step /= 2)
                height += double(digits % 2) * step;
            const double across = std::sqrt(1 - height * height);
            made[i] = Vec(DrGeVector3d{across * std::cos(angle), across * std::sin(angle), height});
        }
        return made;
    }();
    return points[std::size_t(number)];
}

struct Spot {
    Vec point, normal;
};

/// How shadows fall on one kind of surface.
struct Look {
    /// How much light an occluded sky and an occluded sun take away.
    float skyShade, sunShade;
    /// The larger this is, the closer the rays are to the normal. Above 1, none of them grazes its surface.
    float steepness;
    float skyReach;
};

/// Adds a round of rays to the sums of one tile. `spotAt(x, y)` returns nothing where there is no surface.
template <class SpotAt>
void shadeTile(const TracedScene& scene, const Daylight& light, const Look& look, int round, Size2 size,
               int number, std::vector<float>& sums, const SpotAt& spotAt) {
    // Tiles are numbered row by row. With a width of 100 there are 7 in a row, the last one cut
    // off at the border, and tile 9 begins at x = 32, y = 16.
    const int across = (size.width + tile - 1) / tile, left = number % across * tile,
              top = number / across * tile;
    for (int place = 0; place < pattern; ++place) {
        // A tile has at most 4 x 4 points with the same place in the pattern, so a packet must
        // have room for 16 rays.
        std::array<Spot, RayPacket::size> spots;
        std::array<float*, RayPacket::size> sumOf;
        std::size_t count = 0;
        // Place 6 stands for column 2 and row 1 of the pattern, so it takes x = left + 2, 6, 10,
        // 14 and y = top + 1, 5, 9, 13. These points share their directions, which keeps the rays
        // of a packet close to parallel.
        for (int y = top + place / period; y < std::min(top + tile, size.height); y += period) {
            for (int x = left + place % period; x < std::min(left + tile, size.width); x += period) {
                if (const std::optional<Spot> spot = spotAt(x, y)) {
                    spots[count] = *spot;
                    sumOf[count++] = &sums[std::size_t(y) * std::size_t(size.width) + std::size_t(x)];
                }
            }
        }
        const auto send = [&](float reach, const auto& towards, const auto& shade) {
            RayPacket rays;
            for (std::size_t i = 0; i < count; ++i)
                rays.set(int(i), spots[i].point, towards(spots[i]).unit(), reach);
            rays.occlude(scene);
            for (std::size_t i = 0; i < count; ++i)
                *sumOf[i] += rays.isOccluded(int(i)) ? shade(spots[i]) : 0;
        };
        // An occluded ray adds its share of `skyShade`, so one round adds at most `skyShade` in
        // total, however many rays it has. Without any spots or sky shade no packet is sent.
        for (int ray = 0; count > 0 && look.skyShade > 0 && ray < skyRaysPerRound; ++ray) {
            const Vec& aside = onSphere((round * skyRaysPerRound + ray) * pattern + place);
            send(
                look.skyReach, [&](const Spot& spot) { return spot.normal * look.steepness + aside; },
                [&](const Spot&) { return look.skyShade / skyRaysPerRound; });
        }
        // The shadow fades where the sun grazes a surface, so that the edges of the triangles aren't visible.
        if (count > 0 && light.hasSun)
            send(
                infinity, [&](const Spot&) { return light.sun + onSphere(round * pattern + place) * 0.06f; },
                [&](const Spot& spot) {
                    // No shade up to a dot product of 0.2, full shade from about 0.53; 0.4 gives
                    // 60 percent. Surfaces turned away from the sun thus get nothing here, though
                    // their own solid blocks the ray.
                    return look.sunShade * std::clamp(spot.normal.dot(light.sun) * 3 - 0.6f, 0.0f, 1.0f);
                });
    }
}

// Counts tiles that are cut off at the right and bottom too, so 100 x 20 points need 7 * 2 = 14
// tiles.
int tilesOf(Size2 size) {
    return (size.width + tile - 1) / tile * ((size.height + tile - 1) / tile);
}

/// For each point, the mean over one pattern around it, of the neighbours for which `belong(point,
/// neighbour)` is true.
template <class Belong>
std::vector<float> meanOverPattern(std::vector<float> values, Size2 size, const Belong& belong) {
    std::vector<float> means(values.size());
    // Takes the mean along the rows first and then along the columns of that result, which needs 5
    // + 5 values for a point instead of 25. The swap after each pass makes its output the input of
    // the next.
    for (const bool alongRows : {true, false}) {
        tbb::parallel_for(0, size.height, [&](int y) {
            for (int x = 0; x < size.width; ++x) {
                const auto at = std::ptrdiff_t(y) * size.width + x;
                const int place = alongRows ? x : y, end = alongRows ? size.width : size.height;
                float sum = 0, weight = 0;
                for (int i = std::max(-2, -place); i <= std::min(2, end - 1 - place); ++i) {
                    const auto other = std::size_t(at + (alongRows ? i : i * size.width));
                    // The point itself always counts, so the weight is at least 1 and the division
                    // below is defined even if no neighbour belongs to it.
                    if (i == 0 || belong(std::size_t(at), other)) {
                        sum += values[other] * weights[std::size_t(i + 2)];
                        weight += weights[std::size_t(i + 2)];
                    }
                }
                means[std::size_t(at)] = sum / weight;
            }
        });
        values.swap(means);
    }
    return values;
}

}  // namespace

void GroundShadow::begin(std::shared_ptr<const TracedScene> scene, const Daylight& light, const Vec& u,
                         const Vec& v, float height) {
    // Must be evaluated before `scene_` is replaced. The new scene is kept even when the shadow is
    // known, so that further rounds use it and continue the sums of `fine_`.
    const bool known = scene_ && scene_->hasSameSolids(*scene) && light == light_ && height == height_;
    scene_ = std::move(scene);
    if (known)
        return;
    light_ = light;
    u_ = u;
    v_ = v;
    height_ = height;

    const BBox& box = scene_->bounds();
    // Positions here count from the scene's ray origin, and so do `height` and the places on the
    // ground.
    const Vec middle(box.midPt() - scene_->rayOrigin()), half(box.size() * 0.5);
    // Half the extent of the box along an axis. For half sizes (2, 1, 1) and the axis (0.6, 0.8,
    // 0) it is 1.2 + 0.8 = 2.
    const auto reach = [&](const Vec& axis) {
        return std::abs(half.x * axis.x) + std::abs(half.y * axis.y) + std::abs(half.z * axis.z);
    };
    // The higher the solids, the longer their shadow.
    const float top = std::max(0.0f, middle.dot(light.up) + reach(light.up) - height);
    // Solids that rise 10 above the ground, with a diameter of 20, get a margin of 9 + 1 = 10 on
    // each side. The tiny last term keeps the divisions below defined for a box without any size.
    const float margin = 0.9f * top + 0.05f * float(box.diameter()) + 1e-6f;
    left_ = middle.dot(u) - reach(u) - margin;
    bottom_ = middle.dot(v) - reach(v) - margin;
    perWidth_ = 0.5f / (reach(u) + margin);
    perDepth_ = 0.5f / (reach(v) + margin);

    // All four rounds of the coarse map are done before `begin` returns, so there is a calm shadow
    // right away. The fine map has over six times as many points and takes the coarse one's place
    // only after its own fourth round.
    Map coarse{.side = 112, .rounds = 0, .values = {}};
    while (coarse.rounds < calmAfter)
        addRound(coarse);
    shown_ = smoothed(coarse);
    fine_ = {.side = 288, .rounds = 0, .values = {}};
}

void GroundShadow::refine() {
    if (fine_.rounds == shadowRounds)
        return;
    addRound(fine_);
    if (fine_.rounds % calmAfter == 0)
        shown_ = smoothed(fine_);
}

void GroundShadow::addRound(Map& sums) const {
    const Size2 size{sums.side, sums.side};
    // The first round fills the new values with zeros; later ones keep their sums.
    sums.values.resize(std::size_t(sums.side * sums.side));
    const Look look{.skyShade = light_.hasSun ? 0.28f : 0.42f,
                    .sunShade = 0.2f,
                    .steepness = 1.35f,
                    .skyReach = infinity};
    const Vec corner = u_ * left_ + v_ * bottom_ + light_.up * height_;
    // The points span the whole map, the first and last lying on its border, so there is one gap
    // less than points. `Map::at` scales by `side - 1` for the same reason.
    const Vec right = u_ * (1 / (perWidth_ * float(sums.side - 1))),
              down = v_ * (1 / (perDepth_ * float(sums.side - 1)));
    tbb::parallel_for(0, tilesOf(size), [&](int number) {
        shadeTile(*scene_, light_, look, sums.rounds, size, number, sums.values, [&](int x, int y) {
            const Vec point = corner + right * float(x) + down * float(y);
            return point.isTraceable() ? std::optional(Spot{point, light_.up}) : std::nullopt;
        });
    });
    ++sums.rounds;
}

GroundShadow::Map GroundShadow::smoothed(const Map& sums) {
    const auto always = [](std::size_t, std::size_t) { return true; };
    const Size2 size{sums.side, sums.side};
    // The ground is flat, so all neighbours belong together, and a second mean makes the shadow
    // softer still.
    Map map{sums.side, sums.rounds,
            meanOverPattern(meanOverPattern(sums.values, size, always), size, always)};
    // The shadow fades towards the border of its map, so that the border isn't visible.
    const auto fade = [&](int i) {
        // Reaches 1 at a thirtieth of the side, which is point 4 of 112 or point 10 of 288. Both
        // maps fade over the same width, so the change from one to the other doesn't move the
        // edge.
        return std::min(1.0f, float(std::min(i, map.side - 1 - i)) * 30 / float(map.side));
    };
    for (int y = 0; y < map.side; ++y)
        for (int x = 0; x < map.side; ++x)
            map.values[std::size_t(y * map.side + x)] *= fade(x) * fade(y) / float(map.rounds);
    return map;
}

void SolidShadows::clear() {
    sums_.clear();
    shade_.clear();
    rounds_ = nextTile_ = 0;
}

bool SolidShadows::areReady() const {
    return rounds_ >= calmAfter;
}

// Expects `shade_` and `depthsBefore` to have a value for each pixel of the surface. `rounds_`
// goes back to 0, so `areReady` is false although `shade_` still holds the former shadows.
void SolidShadows::renew(const Surface& surface, std::span<const float> depthsBefore) {
    sums_.clear();
    rounds_ = nextTile_ = 0;
    tbb::parallel_for(0, surface.size.height, [&](int y) {
        const auto begin = std::size_t(y) * std::size_t(surface.size.width);
        for (auto at = begin; at < begin + std::size_t(surface.size.width); ++at) {
            const float depth = surface.depths[at];
            // The negated comparison also catches the background: infinity minus infinity is no
            // number, compares false, and so the shade becomes 0.
            if (!(std::abs(depth - depthsBefore[at]) < surface.rays.pixelSize(depth)))
                shade_[at] = 0;
        }
    });
}

bool SolidShadows::refine(const Surface& surface, const Daylight& light, bool inCorners) {
    // A picture of 1920 x 1080 has 120 * 68 = 8160 tiles, so a round takes 32 calls.
    constexpr int tilesPerCall = 256;
    // Gives zeros only after `clear` or `renew` emptied the sums. The surface has to stay the same
    // in between, or sums of different pictures would mix.
    sums_.resize(surface.depths.size());
    const auto diameter = float(surface.scene.bounds().diameter());
    const Look look{.skyShade = inCorners ? 0.42f : 0,
                    .sunShade = 0.28f,
                    .steepness = 1.08f,
                    .skyReach = diameter * 0.1f};
    const auto spotAt = [&](int x, int y) -> std::optional<Spot> {
        const auto at = std::size_t(y) * std::size_t(surface.size.width) + std::size_t(x);
        if (surface.depths[at] == infinity)
            return {};
        Vec origin, direction;
        surface.rays.at(float(x) + 0.5f, float(y) + 0.5f, origin, direction);
        // Depths count from `rays.begin()`, not from the ray's origin. The point is then lifted
        // along the normal by 0.0003 of the diameter, so that its rays don't hit the surface they
        // start from.
        const Vec point = origin + direction * (surface.depths[at] - surface.rays.begin());
        return Spot{point + surface.normals[at] * (diameter * 3e-4f), surface.normals[at]};
    };
    const int end = std::min(nextTile_ + tilesPerCall, tilesOf(surface.size));
    tbb::parallel_for(nextTile_, end, [&](int number) {
        shadeTile(surface.scene, light, look, rounds_, surface.size, number, sums_, spotAt);
    });
    nextTile_ = end < tilesOf(surface.size) ? end : 0;
    // `rounds_` grows only when the last tile is done, since the first condition guards the
    // increment.
    if (nextTile_ == 0 && ++rounds_ % calmAfter == 0)
        smooth(surface);
    return nextTile_ == 0;
}

void SolidShadows::smooth(const Surface& surface) {
    // Keeps shadows from running across the rim of a part or over an edge sharper than about 45
    // degrees. The normals are compared last, when both pixels are known to have a surface.
    const auto belong = [&](std::size_t at, std::size_t other) {
        const float depth = surface.depths[at];
        return std::abs(surface.depths[other] - depth) < 16 * surface.rays.pixelSize(depth) &&
               depth != infinity && surface.normals[at].dot(surface.normals[other]) > 0.7f;
    };
    const auto means = meanOverPattern(sums_, surface.size, belong);
    shade_.resize(means.size());
    // A mean of 1.12 after 4 rounds is 0.28 per round, stored as 72. The weights in `refine` add
    // up to 0.7 at most, hence 179, which fits into a byte.
    const float scale = 256.0f / float(rounds_);
    std::transform(means.begin(), means.end(), shade_.begin(),
                   [scale](float mean) { return std::uint8_t(mean * scale + 0.5f); });
}

}  // namespace Ks::Scene
