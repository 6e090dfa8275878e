#include "Platform/Scene/Layer.h"

#include "Platform/Scene/ShapePainter.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

namespace Ks::Scene {

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr int blockWidth = 4;
constexpr int tile = 32;
/// On solids edges are dark, whatever lies behind them.
constexpr Color inkOnSolids{0.09f, 0.10f, 0.12f};

template <class Body>
void forRows(int height, const Body& body) {
    tbb::parallel_for(tbb::blocked_range<int>(0, height, 16), [&](const tbb::blocked_range<int>& rows) {
        for (int y = rows.begin(); y < rows.end(); ++y)
            body(y);
    });
}

std::uint32_t pixel(const Vec& color, float covered) {
    const auto part = [](float value) { return std::uint32_t(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
    return part(covered) << 24 | part(color.x) << 16 | part(color.y) << 8 | part(color.z);
}

/// Mixes whole pixels, all four parts alike.
std::uint32_t mix(std::uint32_t a, std::uint32_t b, std::uint32_t part256) {
    const auto even = ((a & 0xFF00FF) * (256 - part256) + (b & 0xFF00FF) * part256) >> 8 & 0xFF00FF;
    const auto odd = ((a >> 8 & 0xFF00FF) * (256 - part256) + (b >> 8 & 0xFF00FF) * part256) & 0xFF00FF00;
    return even | odd;
}

float fraction(float value) {
    return value - std::floor(value);
}

/// Evenly spread over the samples of a pixel, and different in each pixel; the same in every run.
void spread(int x, int y, int sample, float& a, float& b) {
    auto hash = std::uint32_t(x) * 0x9E3779B1u ^ std::uint32_t(y) * 0x85EBCA77u;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
    hash ^= hash >> 12;
    a = fraction(float(hash & 0xFFFF) / 65536 + float(sample) * 0.7548777f);
    b = fraction(float(hash >> 16) / 65536 + float(sample) * 0.5698403f);
}

/// A direction round a normal, as light comes from an open sky.
Vec skyward(const Vec& normal, float a, float b) {
    const float angle = 6.2831853f * a, height = 1 - 2 * b,
                across = std::sqrt(std::max(0.0f, 1 - height * height));
    const Vec inBall(across * std::cos(angle), across * std::sin(angle), height);
    return (normal * 1.001f + inBall).unit();
}

/// Colours as a hand would lay them on, in a few tones: chalk on paper, or a soft pencil.
Vec drawnByHand(const Vec& color, float light, int effect) {
    if (effect == 0)
        return color * light;
    const float tone = std::ceil(std::clamp(light, 0.0f, 1.0f) * 4) / 4;
    if (effect == 1)
        return (color * (0.4f + 0.6f * tone)).mix({1, 1, 1}, 0.35f);
    const float grey = 0.35f + 0.62f * tone * (0.6f + 0.4f * color.dot({0.3f, 0.59f, 0.11f}));
    return {grey, grey, grey};
}

/// How much of a pixel a line of the grid covers, the pixel being `width` wide there.
float lineAt(float place, float cell, float width) {
    const float off = std::abs(place - std::round(place / cell) * cell);
    return std::clamp(1.0f - off / (0.75f * width), 0.0f, 1.0f) *
           std::clamp(2 - 6 * width / cell, 0.0f, 1.0f);
}

RTCIntersectContext context(bool coherent) {
    RTCIntersectContext made;
    rtcInitIntersectContext(&made);
    made.flags = coherent ? RTC_INTERSECT_CONTEXT_FLAG_COHERENT : RTC_INTERSECT_CONTEXT_FLAG_INCOHERENT;
    return made;
}

template <class Ray8>
void setRay(Ray8& ray, int lane, const Vec& origin, const Vec& direction, float length) {
    ray.org_x[lane] = origin.x;
    ray.org_y[lane] = origin.y;
    ray.org_z[lane] = origin.z;
    ray.dir_x[lane] = direction.x;
    ray.dir_y[lane] = direction.y;
    ray.dir_z[lane] = direction.z;
    ray.tnear[lane] = 0;
    ray.tfar[lane] = length;
    ray.time[lane] = 0;
    ray.mask[lane] = ~0u;
    ray.id[lane] = 0;
    ray.flags[lane] = 0;
}

}  // namespace

void Layer::begin(const ViewFragment& fragment, const ViewColors& colors, Size2 picture, bool isFirst) {
    area_ = fragment.viewport()->pixels(picture);
    width_ = area_.width();
    height_ = area_.height();
    isFirst_ = isFirst;
    colors_ = colors;
    params_ = fragment.renderParams();
    scene_ = TracedScene::of(fragment.scene(), params_->hiddenCategories());
    const auto& camera = *fragment.camera();
    projection_ = Projection(camera.shown(), {width_, height_}, camera.mirrorX(), camera.mirrorY());
    rays_.emplace(projection_, scene_->bounds());
    diameter_ = float(std::max(scene_->bounds().diameter(), 1e-6));
    const int style = params_->visualStyle();
    solidsShown_ = style < Lumo::Scene::wireframe;
    edgesShown_ = style != Lumo::Scene::shaded;
    if (solidsShown_)
        colors_.edge = inkOnSolids;

    const auto &right = rays_->right(), &up = rays_->up(), &forward = rays_->forward();
    keyLight_ = (up * 0.75f - right * 0.45f - forward).unit();
    fillLight_ = (right * 0.9f - up * 0.1f - forward * 0.5f).unit();

    const auto plane = params_->calculateGroundPlane(scene_->bounds());
    const auto u = std::abs(plane.normal().x) > 0.9 ? DrGeVector3d::kYAxis : DrGeVector3d::kXAxis;
    const auto across = plane.normal().crossProduct(u).normal();
    ground_.shown =
        isFirst && colors.top.alpha > 0 && (params_->groundPlaneEnabled() || params_->layoutGrid());
    ground_.normal = Vec(plane.normal());
    ground_.u = Vec(across.crossProduct(plane.normal()));
    ground_.v = Vec(across);
    // A hair below, so that what stands on the ground hides it.
    ground_.offset = float(plane.normal().dotProduct(plane.pointOnPlane().asVector())) - diameter_ * 2e-5f;
    // Cells of 1, 10, 100 …, of which the finest that is not too dense fades in as one comes closer.
    const double step = std::log10(projection_.pixelSize(std::max(projection_.targetDepth(), 1e-9)) * 14);
    ground_.cell = float(std::pow(10, std::ceil(step)));
    ground_.fineness = float(std::clamp((std::ceil(step) - step) * 1.6, 0.0, 1.0));
    sun_ = (ground_.normal + ground_.u * 0.35f - ground_.v * 0.45f).unit();

    const auto count = std::size_t(width_) * std::size_t(height_);
    samples_ = 0;
    onlyShapes_ = !isFirst && scene_->solids().empty();
    if (onlyShapes_) {
        straightDepths_.assign(count, infinity);
        return;
    }
    pixels_.resize(count);
    depths_.resize(count);
    surfaces_.resize(count);
}

void Layer::trace(int sample) {
    if (onlyShapes_)
        return;
    float shiftX = 0, shiftY = 0;
    if (sample > 0 && antiAliasing()) {
        shiftX = fraction(float(sample) * 0.7548777f) - 0.5f;
        shiftY = fraction(float(sample) * 0.5698403f) - 0.5f;
    }
    const int across = (width_ + tile - 1) / tile, down = (height_ + tile - 1) / tile;
    tbb::parallel_for(0, across * down, [&](int number) {
        const int left = number % across * tile, top = number / across * tile;
        for (int y = top; y < std::min(top + tile, height_); y += 8 / blockWidth)
            for (int x = left; x < std::min(left + tile, width_); x += blockWidth)
                traceBlock(x, y, sample, shiftX, shiftY);
    });
    if (edgesShown_)
        drawEdges();
    if (sample == 0)
        straightDepths_ = depths_;
    else
        addSample();
}

void Layer::traceBlock(int x, int y, int sample, float shiftX, float shiftY) {
    alignas(32) int valid[8];
    RTCRayHit8 rays;
    std::array<Sight, 8> sights;
    for (int lane = 0; lane < 8; ++lane) {
        const int column = x + lane % blockWidth, row = y + lane / blockWidth;
        valid[lane] = column < width_ && row < height_ ? -1 : 0;
        auto& sight = sights[std::size_t(lane)];
        rays_->at(float(column) + 0.5f + shiftX, float(row) + 0.5f + shiftY, sight.origin, sight.direction);
        setRay(rays.ray, lane, sight.origin, sight.direction, infinity);
        rays.hit.geomID[lane] = RTC_INVALID_GEOMETRY_ID;
        rays.hit.instID[0][lane] = RTC_INVALID_GEOMETRY_ID;
    }
    auto coherent = context(true);
    rtcIntersect8(valid, scene_->scene(), &coherent, &rays);

    std::uint32_t surfaces[8];
    for (int lane = 0; lane < 8; ++lane) {
        auto& sight = sights[std::size_t(lane)];
        const float down = (float(y + lane / blockWidth) + 0.5f) / float(height_);
        surfaces[lane] = 0;
        sight.covered = isFirst_ ? colors_.top.alpha : 0;
        sight.color = Vec(colors_.top).mix(Vec(colors_.bottom), down) * sight.covered;
        sight.open = 0;
        sight.onGround = false;
        const bool hit = rays.hit.geomID[lane] != RTC_INVALID_GEOMETRY_ID;
        if (hit)
            lookAtSolid(sight, rays, lane, surfaces[lane]);
        if (ground_.shown)
            lookAtGround(sight, hit && solidsShown_ ? rays.ray.tfar[lane] : infinity);
    }
    if (sample > 0) {
        if (ground_.shown && params_->groundReflectionEnabled())
            addReflections(sights);
        addShadows(sights, x, y, sample);
    }
    for (int lane = 0; lane < 8; ++lane) {
        if (!valid[lane])
            continue;
        const auto at =
            std::size_t(y + lane / blockWidth) * std::size_t(width_) + std::size_t(x + lane % blockWidth);
        pixels_[at] = pixel(sights[std::size_t(lane)].color, sights[std::size_t(lane)].covered);
        depths_[at] = rays.ray.tfar[lane] + rays_->begin();
        surfaces_[at] = surfaces[lane];
    }
}

void Layer::lookAtSolid(Sight& sight, const RTCRayHit8& rays, int lane, std::uint32_t& surface) const {
    const auto& solid = scene_->solids()[rays.hit.instID[0][lane]];
    const auto& triangle = solid.mesh->triangles()[rays.hit.primID[lane]];
    surface = solid.firstSurface + triangle.face;
    if (!solidsShown_)
        return;
    const float u = rays.hit.u[lane], v = rays.hit.v[lane];
    const auto corner = [&](int i) {
        const auto n = TracedMesh::unpack(triangle.normals[i]);
        return Vec(n.x, n.y, n.z);
    };
    const Vec own = corner(0) * (1 - u - v) + corner(1) * u + corner(2) * v;
    const float* m = solid.normalToWorld;
    Vec normal(m[0] * own.x + m[1] * own.y + m[2] * own.z, m[3] * own.x + m[4] * own.y + m[5] * own.z,
               m[6] * own.x + m[7] * own.y + m[8] * own.z);
    normal = normal.unit();
    if (normal.dot(sight.direction) > 0)
        normal = normal * -1;

    Vec color(solid.node->color());
    if (solid.emphasized) {
        const auto emphasis = solid.node->emphasis(triangle.face);
        if (emphasis == Emphasis::selected)
            color = color.mix(Vec(colors_.selection), 0.6f * colors_.selection.alpha);
        else if (emphasis == Emphasis::highlighted)
            color = color.mix(Vec(colors_.highlight), 0.35f * colors_.highlight.alpha);
    }
    const float key = std::max(0.0f, normal.dot(keyLight_)), fill = std::max(0.0f, normal.dot(fillLight_));
    float shine = std::max(0.0f, normal.dot((keyLight_ - rays_->forward()).unit()));
    for (int i = 0; i < 5; ++i)
        shine *= shine;
    const float sky = 0.5f + 0.5f * normal.dot(ground_.normal);
    const int effect = params_->nprEffect();
    sight.color = drawnByHand(color, 0.34f + 0.10f * sky + 0.58f * key + 0.12f * fill, effect);
    if (effect == 0)
        sight.color = sight.color + Vec(1, 1, 1) * (shine * 0.10f);
    sight.covered = 1;
    sight.normal = normal;
    sight.point = sight.origin + sight.direction * rays.ray.tfar[lane];
    sight.open = 0.55f;
}

void Layer::lookAtGround(Sight& sight, float hitDistance) const {
    const float slope = ground_.normal.dot(sight.direction);
    if (std::abs(slope) < 1e-4f)
        return;
    const float distance = (ground_.offset - ground_.normal.dot(sight.origin)) / slope;
    if (!(distance > 0 && distance < hitDistance))
        return;
    const Vec point = sight.origin + sight.direction * distance;
    if (hitDistance == infinity && slope < 0) {
        sight.onGround = true;
        sight.point = point;
        sight.normal = ground_.normal;
        // Wires throw no shadow.
        const bool shaded = solidsShown_ && params_->groundPlaneEnabled() && params_->groundShadowEnabled();
        sight.open = shaded ? 0.38f : 0;
    }
    if (!params_->layoutGrid())
        return;
    // How far the place on the ground moves from one pixel to the next.
    const float pixel = rays_->pixelSize(distance + rays_->begin());
    const auto width = [&](const Vec& axis) {
        const auto along = [&](const Vec& step) {
            return std::abs(axis.dot(step) - axis.dot(sight.direction) * ground_.normal.dot(step) / slope);
        };
        return pixel * (along(rays_->right()) + along(rays_->up()));
    };
    const float u = ground_.u.dot(point), v = ground_.v.dot(point), du = width(ground_.u),
                dv = width(ground_.v);
    const float fine = std::max(lineAt(u, ground_.cell, du), lineAt(v, ground_.cell, dv)) * ground_.fineness;
    const float coarse = std::max(lineAt(u, ground_.cell * 10, du), lineAt(v, ground_.cell * 10, dv));
    const float flat = std::clamp(std::abs(slope) * 6, 0.0f, 1.0f) * (slope < 0 ? 1 : 0.4f);
    const float line = std::max(fine * 0.12f, coarse * 0.24f) * flat;
    sight.color = sight.color.mix(Vec(colors_.grid), line);
}

void Layer::addShadows(std::array<Sight, 8>& sights, int x, int y, int sample) const {
    alignas(32) int valid[8];
    RTCRay8 rays;
    auto scattered = context(false);
    const auto darken = [&](auto&& isWanted, auto&& towards, float solidReach, float part) {
        bool any = false;
        for (int lane = 0; lane < 8; ++lane) {
            const auto& sight = sights[std::size_t(lane)];
            valid[lane] = sight.open > 0 && isWanted(sight) ? -1 : 0;
            if (!valid[lane])
                continue;
            any = true;
            float a, b;
            spread(x + lane % blockWidth, y + lane / blockWidth, sample, a, b);
            setRay(rays, lane, sight.point + sight.normal * (diameter_ * 2e-4f), towards(sight, a, b),
                   sight.onGround ? diameter_ : solidReach);
        }
        if (!any)
            return;
        rtcOccluded8(valid, scene_->scene(), &scattered, &rays);
        for (int lane = 0; lane < 8; ++lane)
            if (auto& sight = sights[std::size_t(lane)]; valid[lane] && rays.tfar[lane] < 0)
                sight.color = sight.color * (1 - sight.open * part);
    };
    const bool occlusion = params_->ambientOcclusionEnabled();
    darken([&](const Sight& sight) { return sight.onGround || occlusion; },
           [](const Sight& sight, float a, float b) { return skyward(sight.normal, a, b); },
           diameter_ * 0.12f, 1);
    if (params_->objectShadowEnabled())
        darken([&](const Sight& sight) { return sight.normal.dot(sun_) > 0; },
               [&](const Sight&, float a, float b) {
                   return (sun_ + ground_.u * ((a - 0.5f) * 0.12f) + ground_.v * ((b - 0.5f) * 0.12f)).unit();
               },
               diameter_ * 2, 0.6f);
}

void Layer::addReflections(std::array<Sight, 8>& sights) const {
    alignas(32) int valid[8];
    RTCRayHit8 rays;
    bool any = false;
    std::array<Sight, 8> mirrored;
    for (int lane = 0; lane < 8; ++lane) {
        const auto& sight = sights[std::size_t(lane)];
        valid[lane] = sight.onGround ? -1 : 0;
        any |= sight.onGround;
        auto& image = mirrored[std::size_t(lane)];
        image.origin = sight.point;
        image.direction = sight.direction - sight.normal * (2 * sight.normal.dot(sight.direction));
        setRay(rays.ray, lane, image.origin, image.direction, infinity);
        rays.hit.geomID[lane] = RTC_INVALID_GEOMETRY_ID;
        rays.hit.instID[0][lane] = RTC_INVALID_GEOMETRY_ID;
    }
    if (!any || !solidsShown_)
        return;
    auto coherent = context(true);
    rtcIntersect8(valid, scene_->scene(), &coherent, &rays);
    for (int lane = 0; lane < 8; ++lane) {
        if (!valid[lane] || rays.hit.geomID[lane] == RTC_INVALID_GEOMETRY_ID)
            continue;
        auto& image = mirrored[std::size_t(lane)];
        std::uint32_t surface;
        lookAtSolid(image, rays, lane, surface);
        // Polished, but no mirror: what is further up fades.
        const float height = ground_.normal.dot(image.point) - ground_.offset;
        auto& sight = sights[std::size_t(lane)];
        sight.color =
            sight.color.mix(image.color, 0.32f * std::clamp(1 - 1.5f * height / diameter_, 0.0f, 1.0f));
    }
}

void Layer::drawEdges() {
    const auto line = pixel(Vec(colors_.edge), 1);
    forRows(height_, [&](int y) {
        const auto row = std::size_t(y) * std::size_t(width_);
        const auto below = y + 1 < height_ ? row + std::size_t(width_) : row;
        const auto above = y > 0 ? row - std::size_t(width_) : row;
        for (int x = 0; x < width_; ++x) {
            const auto at = row + std::size_t(x), right = x + 1 < width_ ? at + 1 : at,
                       left = x > 0 ? at - 1 : at;
            const auto surface = surfaces_[at];
            const auto under = below + std::size_t(x), over = above + std::size_t(x);
            if (surface != surfaces_[right] || surface != surfaces_[under]) {
                pixels_[at] = mix(pixels_[at], line, 205);
                continue;
            }
            if (surface == 0)
                continue;
            // A face that hides a part of itself: its depth makes a step that no slope explains.
            const float depth = depths_[at], step = 30 * rays_->pixelSize(depth);
            const auto breaks = [&](std::size_t a, std::size_t b) {
                const float before = depth - depths_[a], after = depths_[b] - depth;
                return std::abs(after - before) > step && std::abs(after) > 4 * std::abs(before);
            };
            if ((surface == surfaces_[left] && breaks(left, right)) ||
                (surface == surfaces_[over] && breaks(over, under)))
                pixels_[at] = mix(pixels_[at], line, 205);
        }
    });
}

void Layer::addSample() {
    if (samples_++ == 0)
        sums_.assign(pixels_.size(), {});
    forRows(height_, [&](int y) {
        const auto row = std::size_t(y) * std::size_t(width_);
        for (auto at = row; at < row + std::size_t(width_); ++at)
            for (std::size_t i = 0; i < 4; ++i)
                sums_[at][i] = std::uint16_t(sums_[at][i] + (pixels_[at] >> (8 * i) & 0xFF));
    });
}

void Layer::paint(QImage& picture) const {
    // Before the first parallel access, since that would make a copy of a shared picture.
    auto* bits = reinterpret_cast<std::uint32_t*>(picture.bits());
    const auto stride = std::size_t(picture.bytesPerLine()) / 4;
    forRows(onlyShapes_ ? 0 : height_, [&](int y) {
        auto* target = bits + std::size_t(area_.topLeft().y + y) * stride + std::size_t(area_.topLeft().x);
        const auto row = std::size_t(y) * std::size_t(width_);
        if (samples_ == 0 && isFirst_) {
            std::copy_n(pixels_.data() + row, width_, target);
            return;
        }
        for (int x = 0; x < width_; ++x) {
            auto value = pixels_[row + std::size_t(x)];
            if (samples_ > 0) {
                const auto& sum = sums_[row + std::size_t(x)];
                const auto count = unsigned(samples_), half = count / 2;
                value = (sum[0] + half) / count | (sum[1] + half) / count << 8 |
                        (sum[2] + half) / count << 16 | (sum[3] + half) / count << 24;
            }
            const auto covered = value >> 24;
            target[x] =
                isFirst_ || covered == 255 ? value : value + mix(target[x], 0, covered + (covered >> 7));
        }
    });
    ShapePainter(picture, area_, projection_, straightDepths_, colors_)
        .paint(*scene_, params_->visualStyle());
}

}  // namespace Ks::Scene
