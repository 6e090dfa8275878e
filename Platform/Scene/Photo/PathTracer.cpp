#include "Platform/Scene/Photo/PathTracer.h"

#include "Platform/Scene/Photo/Scattering.h"
#include "Platform/Scene/Rays.h"

#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <cstring>

namespace Ks::Scene {

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr int tile = 16;

/// The data that all paths of a shot share.
struct Studio {
    struct Lamp : Sky::Lamp {
        Axes axes;
        /// `share` is the part of the rays towards lamps that go to this lamp. `likelihood` is that part per
        /// solid angle: how likely such a ray takes a certain direction within this lamp.
        float share, likelihood;
    };

    explicit Studio(const Shot& shot);
    Vec dome(const Vec& direction) const {
        const float rise = direction.dot(shot.up);
        const Vec light = rise > 0 ? shot.sky.horizon.mix(shot.sky.zenith, rise * (2 - rise))
                                   : shot.sky.horizon.mix(shot.sky.floor, rise / (rise - 0.15f));
        return light * (1 + direction.dot(shot.sky.brightSide));
    }

    const Shot& shot;
    const Rays rays;
    const Axes upright;
    const float size;
    std::vector<Lamp> lamps;
    /// The light that reaches the ground where nothing shades it.
    Vec onGround;
    /// The ground for rays that come from the design, as in reflections: a little darker than the backdrop.
    /// For rays from the camera, `addSample` shows the backdrop with shadows instead.
    Appearance ground;
};

Studio::Studio(const Shot& shot)
    : shot(shot),
      rays(Projection(shot.camera, shot.size), *shot.scene),
      upright(shot.up),
      size(float(shot.scene->bounds().diameter())),
      onGround(shot.sky.horizon.mix(shot.sky.zenith, 5 / 6.0f)) {
    const auto solidAngle = [](const Sky::Lamp& lamp) { return 2 * pi * (1 - lamp.rim); };
    float total = 0;
    for (const auto& lamp : shot.sky.lamps)
        total += brightnessOf(lamp.light) * solidAngle(lamp);
    for (const auto& lamp : shot.sky.lamps) {
        const float share = brightnessOf(lamp.light) * solidAngle(lamp) / total;
        lamps.push_back({lamp, Axes(lamp.direction), share, share / solidAngle(lamp)});
        onGround = onGround + lamp.light * ((1 - lamp.rim * lamp.rim) * lamp.direction.dot(shot.up));
    }
    const Vec backdrop = shot.sky.top.mix(shot.sky.bottom, 0.6f);
    const auto part = [](float wanted, float light) { return std::min(0.8f, 0.75f * wanted / light); };
    ground.color = {part(backdrop.x, onGround.x), part(backdrop.y, onGround.y), part(backdrop.z, onGround.z)};
}

/// The end of a ray.
struct Hit {
    /// Null in the sky.
    const Appearance* appearance = nullptr;
    Vec point;
    /// The smooth normal and that of the triangle, both on the side that the ray came from.
    Vec normal, flat;
    /// Further rays start at this distance from the surface, since the point is not exact.
    float gap = 0;

    Vec start(const Vec& direction) const { return point + flat * (flat.dot(direction) < 0 ? -gap : gap); }
};

/// Follows the paths of one tile.
class Walker {
public:
    explicit Walker(const Studio& studio) : studio_(studio), shot_(studio.shot) {
        rtcInitIntersectContext(&context_);
    }
    void addSample(int x, int y, int sample, Film::Pixel& pixel);
    std::uint64_t rays = 0;

private:
    RTCRay rayOf(const Vec& from, const Vec& direction, float length) {
        ++rays;
        return {from.x, from.y, from.z, 0, direction.x, direction.y, direction.z, 0, length, ~0u, 0, 0};
    }
    Hit trace(const Vec& from, const Vec& direction);
    bool isBlocked(const Vec& from, const Vec& direction);
    const Studio::Lamp* chooseLamp(Pair random, Vec& direction) const;
    Vec fromLamps(const Hit& hit, const Scattering& surface, Pair random);
    Vec fromSky(const Vec& direction, float likelihood) const;
    Vec lightFrom(Hit hit, Vec direction, int bounces, Sampler& sampler);
    Vec shadowAt(const Hit& hit, Sampler& sampler);

    const Studio& studio_;
    const Shot& shot_;
    RTCIntersectContext context_;
};

Hit Walker::trace(const Vec& from, const Vec& direction) {
    float toGround = infinity;
    if (const float falls = -direction.dot(shot_.up); shot_.ground && falls > 1e-4f) {
        // The ground lies a little below the design, so that the design hides it.
        const float height = from.dot(shot_.up) - *shot_.ground + studio_.size * 2e-5f;
        if (height > 0)
            toGround = height / falls;
    }
    RTCRayHit query{rayOf(from, direction, toGround), {}};
    query.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(shot_.scene->scene(), &context_, &query);
    const float distance = query.ray.tfar;
    const Vec point = from + direction * distance;
    if (distance == infinity || !point.isTraceable())
        return {};
    const float gap = 4e-6f * (std::abs(point.x) + std::abs(point.y) + std::abs(point.z) + distance);
    if (query.hit.geomID == RTC_INVALID_GEOMETRY_ID)
        return {&studio_.ground, point, shot_.up, shot_.up, gap};

    const auto& solid = shot_.scene->solids()[query.hit.instID[0]];
    const Vec own(query.hit.Ng_x, query.hit.Ng_y, query.hit.Ng_z);
    const auto& rows = solid.normalToWorld;
    Vec flat = Vec(rows[0].dot(own), rows[1].dot(own), rows[2].dot(own)).unit();
    if (flat.dot(direction) > 0)
        flat = flat * -1;
    const Vec normal = solid.normalAt(query.hit.primID, query.hit.u, query.hit.v, own, direction);
    return {&shot_.appearances[query.hit.instID[0]], point, normal.dot(flat) > 0 ? normal : flat, flat,
            gap + studio_.size * 2e-6f};
}

bool Walker::isBlocked(const Vec& from, const Vec& direction) {
    RTCRay ray = rayOf(from, direction, infinity);
    rtcOccluded1(shot_.scene->scene(), &context_, &ray);
    return ray.tfar < 0;
}

const Studio::Lamp* Walker::chooseLamp(Pair random, Vec& direction) const {
    for (const auto& lamp : studio_.lamps) {
        if (random.a < lamp.share) {
            const float z = 1 - random.a / lamp.share * (1 - lamp.rim);
            const Pair flat = onCircle(random.b, std::sqrt(1 - z * z));
            direction = lamp.axes.toWorld({flat.a, flat.b, z});
            return &lamp;
        }
        random.a -= lamp.share;
    }
    return nullptr;
}

// Light from a lamp is found in two ways: by a ray towards the lamp, and by a scattered ray that hits it.
// Each of the two counts in proportion to its likelihood.

Vec Walker::fromLamps(const Hit& hit, const Scattering& surface, Pair random) {
    Vec direction;
    const auto* const lamp = chooseLamp(random, direction);
    if (!lamp || direction.dot(hit.flat) <= 0)
        return {};
    const auto [passed, likelihood] = surface.towards(direction);
    if (likelihood <= 0 || isBlocked(hit.start(direction), direction))
        return {};
    return lamp->from(direction) * passed * (1 / (lamp->likelihood + likelihood));
}

/// The light of the sky from a direction. `likelihood` is 0 for rays that couldn't have been sent towards a
/// lamp, such as those out of glass.
Vec Walker::fromSky(const Vec& direction, float likelihood) const {
    Vec light = studio_.dome(direction);
    for (const auto& lamp : studio_.lamps) {
        if (direction.dot(lamp.direction) <= lamp.rim)
            continue;
        const float share = likelihood > 0 ? likelihood / (lamp.likelihood + likelihood) : 1;
        light = light + lamp.from(direction) * share;
    }
    return light;
}

/// The light that leaves a hit, back along the ray that came in `direction`.
Vec Walker::lightFrom(Hit hit, Vec direction, int bounces, Sampler& sampler) {
    Vec light, passed{1, 1, 1};
    bool isInside = false;
    for (int bounce = 0; bounce < bounces; ++bounce) {
        float likelihood = 0;
        if (hit.appearance->kind == Appearance::glass && !shot_.simplified) {
            const auto through = refracted(direction, hit.normal, isInside, sampler.next().a);
            direction = through ? *through : mirrored(direction, hit.normal);
            if (direction.dot(hit.flat) < 0 && (isInside = !isInside))
                passed = passed * hit.appearance->color;
        } else {
            const Scattering surface(*hit.appearance, hit.normal, direction * -1);
            light = light + passed * fromLamps(hit, surface, sampler.next());
            direction = surface.sample(sampler.next());
            const auto response = surface.towards(direction);
            likelihood = response.likelihood;
            if (!(likelihood > 0))
                break;
            passed = passed * response.passed * (1 / likelihood);
            // The smooth normal may send the ray into the solid, where its light would be lost.
            if (direction.dot(hit.flat) < 0)
                direction = mirrored(direction, hit.flat);
        }
        // Most faint paths end early, which saves time. The others count more, so that the mean stays right.
        if (const float strength = std::max({passed.x, passed.y, passed.z}) * 2; bounce > 1 && strength < 1) {
            if (sampler.next().a >= strength)
                break;
            passed = passed * (1 / strength);
        }
        if (!direction.isTraceable())
            break;
        hit = trace(hit.start(direction), direction);
        if (!hit.appearance)
            return light + passed * fromSky(direction, likelihood);
    }
    return light;
}

/// How much of its light a place on the ground keeps. Only the influence of the design is computed, so open
/// ground has no noise and no visible border.
Vec Walker::shadowAt(const Hit& hit, Sampler& sampler) {
    const Vec start = hit.start(shot_.up);
    Vec change, direction;
    if (const auto* lamp = chooseLamp(sampler.next(), direction); lamp && isBlocked(start, direction))
        change = lamp->from(direction) * (-direction.dot(shot_.up) / (pi * lamp->likelihood));
    direction = studio_.upright.toWorld(diffuseDirection(sampler.next()));
    if (const Hit solid = trace(start, direction); solid.appearance)
        change =
            change + lightFrom(solid, direction, shot_.simplified ? 1 : 6, sampler) - studio_.dome(direction);
    const Vec& open = studio_.onGround;
    return {1 + change.x / open.x, 1 + change.y / open.y, 1 + change.z / open.z};
}

void Walker::addSample(int x, int y, int sample, Film::Pixel& pixel) {
    Sampler sampler(std::uint32_t(y * shot_.size.width + x), std::uint32_t(sample));
    const Pair within = sampler.next();
    Vec origin, direction;
    studio_.rays.at(float(x) + within.a, float(y) + within.b, origin, direction);
    if (shot_.lensRadius > 0 && shot_.focalDistance > 0 &&
        shot_.camera.projection == EProjection::perspective) {
        const Pair random = sampler.next(), lens = onCircle(random.b, std::sqrt(random.a) * shot_.lensRadius);
        const Vec aside = studio_.rays.right() * lens.a + studio_.rays.up() * lens.b;
        origin = origin + aside;
        direction = direction * shot_.focalDistance - aside;
    }
    direction = direction.unit();
    const Hit hit = origin.isTraceable() && direction.isTraceable() ? trace(origin, direction) : Hit();

    Vec light;
    float covered = 1;
    if (hit.appearance && hit.appearance != &studio_.ground) {
        light = lightFrom(hit, direction, shot_.simplified ? 2 : 32, sampler);
        pixel.normal = pixel.normal + hit.normal;
        pixel.shade += hit.appearance->color.dot({0.6f, 0.3f, 0.1f}) + float(hit.appearance->kind);
    } else {
        const Vec kept = hit.appearance ? shadowAt(hit, sampler) : Vec(1, 1, 1);
        // Programs blend a transparent picture with others in sRGB colours, where a shadow needs only about
        // half of the opacity that it has in linear light.
        if (shot_.transparentBackground)
            covered = 0.55f * (1 - std::min(brightnessOf(kept), 2.0f));
        else
            light = shot_.sky.top.mix(shot_.sky.bottom, (float(y) + 0.5f) / float(shot_.size.height)) * kept;
    }
    // Limits very bright paths, which are rare and would stay white dots for thousands of samples.
    constexpr float brightest = 6;
    if (const float brightness = brightnessOf(light); !(brightness <= brightest))
        light = std::isfinite(brightness) ? light * (brightest / brightness) : Vec();
    pixel.light = pixel.light + light;
    pixel.squares += brightnessOf(light) * brightnessOf(light);
    pixel.covered += covered;
}

}  // namespace

PathTracer::PathTracer(Shot shot, int top, int rows)
    : shot_(std::move(shot)), top_(top), film_{.width = shot_.size.width, .height = rows} {}

void PathTracer::expose(int samples, const Progress& progress) {
    film_.pixels.resize(std::size_t(film_.width) * std::size_t(film_.height));
    const Studio studio(shot_);
    const int across = (film_.width + tile - 1) / tile, down = (film_.height + tile - 1) / tile;
    std::atomic<std::uint64_t> rays = 0;
    const auto exposeTile = [&](int number) {
        Walker walker(studio);
        const int left = number % across * tile, top = number / across * tile;
        for (int y = top; y < std::min(top + tile, film_.height) && !progress.isCancelled(); ++y) {
            for (int x = left; x < std::min(left + tile, film_.width); ++x) {
                for (int sample = film_.samples; sample < film_.samples + samples; ++sample)
                    walker.addSample(x, top_ + y, sample, film_.pixels[std::size_t(y * film_.width + x)]);
            }
        }
        rays += walker.rays;
    };
    tbb::parallel_for(0, across * down, exposeTile, tbb::simple_partitioner());
    film_.samples += samples;
    rays_ += rays;
}

QImage PathTracer::photograph(const Shot& shot, int samples, float noiseReduction, const Progress& progress,
                              const std::function<void(double)>& advanced) {
    constexpr int pixelsPerBand = 2'500'000, samplesPerStep = 4;
    const auto [width, height] = shot.size;
    const int rowsPerBand = pixelsPerBand / width;
    QImage whole(width, height, shot.transparentBackground ? QImage::Format_ARGB32 : QImage::Format_RGB32);
    for (int top = 0; top < height && !whole.isNull(); top += rowsPerBand) {
        const int end = std::min(top + rowsPerBand, height), first = std::max(0, top - Film::reach);
        PathTracer band(shot, first, std::min(end + Film::reach, height) - first);
        while (band.samples() < samples) {
            band.expose(std::min(samplesPerStep, samples - band.samples()), progress);
            if (progress.isCancelled())
                return {};
            advanced((top + double(end - top) * band.samples() / samples) / height);
        }
        const QImage part = band.picture(noiseReduction);
        if (part.isNull())
            return {};
        std::memcpy(whole.scanLine(top), part.scanLine(top - first),
                    std::size_t(whole.bytesPerLine() * (end - top)));
    }
    return whole;
}

void inBackground(const std::function<void()>& work) {
    tbb::task_arena(tbb::task_arena::automatic, 1, tbb::task_arena::priority::low).execute(work);
}

}  // namespace Ks::Scene
