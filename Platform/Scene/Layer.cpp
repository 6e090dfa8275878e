/*
 * Draws one view of a picture by tracing rays, and improves it in small steps. `begin` has to come
 * first: it sets up the camera, scene and ground and, where needed, sends one ray through the
 * middle of each pixel into `straight_`. After that, calls of `refine` take turns between a round
 * of shadows and a shifted sample, which is traced into `shifted_` and added to `sums_`. `paint`
 * can be called between these steps. It combines the mean of the samples, or the straight pixels
 * while there are none, with the shadows, and then has the shapes drawn on top.
 */
#include "Platform/Scene/Layer.h"

#include "Platform/Scene/ShapePainter.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

namespace Ks::Scene {

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();
/// A block of pixels is one packet of rays; a tile is what a thread takes at a time.
constexpr int block = 4, tile = 32;
// The two highest bits of a surface number hold the emphasis, the lower 30 the face. A whole value
// of 0 means that no solid was hit.
constexpr int emphasisShift = 30;
// Counted in edge widths. `reachOfSolids` allows for it in its margin, so the rim of a selection
// is not cut off.
constexpr int outlineReach = 2;
/// Edges on solids are always dark, whatever the background is.
constexpr Color inkOnSolids{0.09f, 0.10f, 0.12f};
constexpr std::uint32_t black = 0xFF000000, white = 0xFFFFFFFF;

// Rows run in parallel, so `body` may write to its own row only. An `end` above `top` counts as no
// rows.
template <class Body>
void forRows(int top, int end, const Body& body) {
    tbb::parallel_for(tbb::blocked_range<int>(top, std::max(top, end), 8), [&](const auto& rows) {
        for (int y = rows.begin(); y < rows.end(); ++y)
            body(y);
    });
}

// The alpha goes into the highest byte. Colours have to be multiplied by `covered` already. A
// value that is not a number becomes 0, because `std::max` then keeps its first argument.
std::uint32_t pixel(const Vec& color, float covered = 1) {
    const auto part = [](float value) {
        return std::uint32_t(int(std::min(1.0f, std::max(0.0f, value)) * 255 + 0.5f));
    };
    return part(covered) << 24 | part(color.x) << 16 | part(color.y) << 8 | part(color.z);
}

/// Mixes two pixels, with all four channels. `part256` is the share of `b`, from 0 to 256.
std::uint32_t mix(std::uint32_t a, std::uint32_t b, std::uint32_t part256) {
    // Two channels are worked on in one number, 16 bits apart. Each reaches at most 255 * 256 +
    // 128 = 65408, so nothing carries over into its neighbour as long as `part256` is not above
    // 256.
    const auto rest = 256 - part256;
    const auto even = ((a & 0xFF00FF) * rest + (b & 0xFF00FF) * part256 + 0x800080) >> 8 & 0xFF00FF;
    // These channels were shifted down before the multiplication, so their results already lie in
    // the right bytes. For 0 and 255 with a share of 64, the sum is 16448 and its high byte 64.
    const auto odd = ((a >> 8 & 0xFF00FF) * rest + (b >> 8 & 0xFF00FF) * part256 + 0x800080) & 0xFF00FF00;
    return even | odd;
}

// A part of 1 gives 256, with which `mix` returns exactly `b`. The part has to lie from 0 to 1.
std::uint32_t of256(float part) {
    return std::uint32_t(int(part * 256 + 0.5f));
}

/// Where in its pixel a sample lies. Any four samples in a row lie evenly around the middle.
QPointF shiftOf(int sample) {
    // Sample 5 has quarter 1 and round 1: (3, -1) / 8 + (3, 1) / 32 = (0.469, -0.094). No shift
    // exceeds 15/32, so samples stay in their pixel. The places repeat after 16 samples.
    const int quarter = sample % 4, round = sample / 4;
    const QPointF coarse[] = {{-1, -3}, {3, -1}, {1, 3}, {-3, 1}};
    const QPointF fine[] = {{-1, 3}, {1, -3}, {3, 1}, {-3, -1}};
    return coarse[quarter] / 8 + fine[(round + quarter) % 4] / 32;
}

}  // namespace

void Layer::begin(const ViewFragment& fragment, const ViewColors& colors, Size2 picture, double scale,
                  bool isFirst, bool isPaintedNow) {
    area_ = fragment.viewport()->pixels(picture);
    width_ = area_.width();
    height_ = area_.height();
    edgeWidth_ = std::max(1, int(std::lround(scale)));
    isFirst_ = isFirst;
    colors_ = colors;
    params_ = fragment.renderParams();
    // The former scene is kept until the end of the method, to find out below whether its solids
    // are still the same. It is null the first time.
    const auto before = std::exchange(scene_, TracedScene::of(fragment.scene(), params_->hiddenCategories()));
    const auto& camera = *fragment.camera();
    projection_ = Projection(camera.shown(), {width_, height_}, camera.mirrorX(), camera.mirrorY());
    rays_.emplace(projection_, *scene_);
    solidsShown_ = params_->visualStyle() < Lumo::Scene::wireframe;
    if (solidsShown_)
        colors_.edge = inkOnSolids;
    // The order counts from here on: the lighting needs the daylight that the ground has just
    // worked out, and `reachOfSolids` uses the scene, the projection, the rays and the edge width.
    ground_.begin(*params_, scene_, projection_, scale, isFirst && colors.top.alpha > 0);
    lighting_ = Lighting(*rays_, ground_.daylight().up, params_->nprEffect());
    reach_ = reachOfSolids();

    // The shadows stay when only colours change, as they do whenever the mouse moves over a design.
    Outlook outlook{projection_.camera(),
                    rays_->right(),
                    rays_->up(),
                    width_,
                    height_,
                    ground_.daylight(),
                    params_->ambientOcclusionEnabled()};
    // Without solids to shade, the camera doesn't matter for shadows, so two wireframe views
    // compare as equal.
    if (!solidsShown_)
        outlook = {};
    // With the same view and the same solids, the shadows simply stay. If only solids changed and
    // the shadows are ready, the former depths are put aside before `trace` overwrites them, and
    // `renew` gets them afterwards. In all other cases the shadows start anew.
    const bool isSameView = before && outlook == outlook_;
    UnfilledVector<float> depthsBefore;
    if (!isSameView || !before->hasSameSolids(*scene_)) {
        // While a part is dragged, no new shadows get ready, and the former ones would stay at its old place.
        // So these are kept for one change only.
        if (isSameView && shadows_.areReady())
            depthsBefore = std::move(straight_.depths);
        else
            shadows_.clear();
    }
    outlook_ = outlook;

    // This also drops a sample that is only partly traced. `sums_` needs no reset, since the first
    // sample overwrites it.
    samples_ = nextTile_ = 0;
    // A later layer without solids would only add transparent pixels, so it is neither traced nor
    // copied by `paint`; just its shapes are drawn.
    onlyShapes_ = !isFirst && scene_->solids().empty();
    rounds_ = onlyShapes_ ? shadowRounds : 0;
    // If the trace is left out, `straight_` has no pixels of this view. So `isPaintedNow` has to
    // be true if `paint` is called before the first sample is complete. The infinite depths mean
    // that no solid is in front of a shape.
    if (onlyShapes_ || !(isPaintedNow || needsMiddles())) {
        straight_.depths.assign(indexOf(0, height_), infinity);
        return;
    }
    // `trace` sizes the buffers of its frame, but not the normals, which `traceBlock` writes for
    // `straight_` only.
    resizeLarge(normals_, indexOf(0, height_));
    trace(straight_, {}, 0, tiles());
    if (!depthsBefore.empty())
        shadows_.renew(surface(), depthsBefore);
}

// The shifted samples can replace the rays through the middles only in a plainly shaded view
// without shadows and shapes. `paint` hands the depths of `straight_` to the shapes, never those
// of a sample.
bool Layer::needsMiddles() const {
    const int style = params_->visualStyle();
    return outlook_.inCorners || outlook_.light.hasSun || !scene_->shapes().empty() ||
           (style != Lumo::Scene::shaded && style != Lumo::Scene::shadedWithVisibleEdges);
}

// Returns the pixels that solids, their edges and outlines can touch: the rectangle around the
// projected corners of the bounds. It is empty if there is nothing to trace.
QRect Layer::reachOfSolids() const {
    const QRect whole(0, 0, width_, height_);
    if (scene_->solids().empty() || !rays_->areTraceable())
        return {};
    const auto low = scene_->bounds().minPt(), high = scene_->bounds().maxPt();
    QPolygonF corners;
    for (int i = 0; i < 8; ++i) {
        // The three bits of `i` choose a corner: 5 is binary 101, which takes the high x, the low
        // y and the high z.
        const auto p = projection_.worldToScreen(
            {(i & 1 ? high : low).x, (i & 2 ? high : low).y, (i & 4 ? high : low).z});
        // A corner beside or behind the camera has no usable place on the screen, so no smaller
        // rectangle can be relied on.
        if (projection_.isPerspective() && p.z <= 0)
            return whole;
        // Screen heights count from the bottom, rows from the top. Limiting the corners keeps far
        // ones from overflowing the whole numbers of the rectangle.
        corners << QPointF(std::clamp(p.x, 0.0, double(width_)),
                           std::clamp(height_ - p.y, 0.0, double(height_)));
    }
    // With edges 2 pixels wide, this is (2 + 2) * 2 = 8 pixels.
    const int margin = (outlineReach + 2) * edgeWidth_;
    return corners.boundingRect().toAlignedRect().adjusted(-margin, -margin, margin, margin) & whole;
}

// While `samples_` equals `rounds_`, calls trace the next sample. Once it is complete, `samples_`
// is one ahead, and calls work on shadows until `rounds_` has caught up.
void Layer::refine() {
    if (samples_ == rounds_) {
        constexpr int tilesPerStep = 128;
        // The ground's shadow gets sharper only between samples; otherwise the tiles of one sample
        // would show different shadows.
        if (nextTile_ == 0)
            ground_.refine();
        // A view of 1920 x 1080 has 60 * 34 = 2040 tiles, so a sample takes 16 calls.
        const int end = std::min(nextTile_ + tilesPerStep, tiles());
        trace(shifted_, params_->antiAliasing() ? shiftOf(samples_) : QPointF(), nextTile_, end);
        nextTile_ = end < tiles() ? end : 0;
        if (nextTile_ == 0)
            addSample();
        return;
    }
    // Shadows that `begin` has kept can be ahead of `rounds_`, which starts again at 0. Such
    // rounds count at once, as they do if there are no shadows to work out. Otherwise `rounds_`
    // waits until `shadows_.refine` returns true.
    const bool wanted = !reach_.isEmpty() && (outlook_.inCorners || outlook_.light.hasSun);
    if (!wanted || shadows_.rounds() > rounds_ ||
        shadows_.refine(surface(), outlook_.light, outlook_.inCorners))
        ++rounds_;
}

int Layer::tiles() const {
    return (width_ + tile - 1) / tile * ((height_ + tile - 1) / tile);
}

// Fills the tiles from `firstTile` up to, but not including, `endTile`. Tiles run in parallel and
// write only to their own pixels. Calls for one frame have to end with the last tile, since edges
// and outlines are drawn then.
void Layer::trace(Frame& frame, QPointF shift, int firstTile, int endTile) {
    resizeLarge(frame.pixels, indexOf(0, height_));
    resizeLarge(frame.depths, frame.pixels.size());
    resizeLarge(frame.surfaces, frame.pixels.size());
    const bool reflects = ground_.isShown() && solidsShown_ && params_->groundReflectionEnabled();
    const int across = (width_ + tile - 1) / tile;
    tbb::parallel_for(firstTile, endTile, [&](int number) {
        // With a width of 100 there are 4 tiles across, so tile 6 begins at x = 64, y = 32. Tile 7
        // begins at x = 96 and is only 4 pixels wide.
        const int left = number % across * tile, top = number / across * tile;
        const int columns = std::min(tile, width_ - left), bottom = std::min(top + tile, height_);
        for (int y = top; y < bottom; ++y) {
            // The frame still holds the sample before, and rays that miss write nothing, so
            // everything is reset first.
            paintBackground(&frame.pixels[indexOf(left, y)], left, y, columns);
            std::fill_n(&frame.depths[indexOf(left, y)], columns, infinity);
            std::fill_n(&frame.surfaces[indexOf(left, y)], columns, 0);
        }
        for (int y = top; y < bottom; y += block) {
            for (int x = left; x < left + columns; x += block) {
                if (x <= reach_.right() && x + block > reach_.left() && y <= reach_.bottom() &&
                    y + block > reach_.top())
                    traceBlock(frame, {x, y}, shift);
                // Reflections need the depths from `traceBlock` to leave out pixels with solids.
                // The ground comes last, so that its grid and shadow lie over the reflections.
                if (reflects)
                    addReflections(frame, {x, y}, shift);
                if (ground_.isShown())
                    paintGround(frame, {x, y}, shift);
            }
        }
    });
    // Edges and outlines compare pixels across the borders of tiles, so they have to wait for all
    // tiles.
    if (endTile < tiles())
        return;
    // In the wireframe that shows all edges alike, `ShapePainter` draws them.
    if (const int style = params_->visualStyle();
        style != Lumo::Scene::shaded && style != Lumo::Scene::wireframe)
        drawEdges(frame, shift);
    // Outlines come after the edges and so cover them.
    const int effect = params_->selectionEffect();
    if ((effect == normalSelection || effect == simplifiedSelection) &&
        std::ranges::any_of(scene_->solids(), &TracedScene::Solid::emphasized))
        drawOutlines(frame);
}

void Layer::paintBackground(std::uint32_t* pixels, int x, int y, int count) const {
    // Later layers get an alpha of 0, so `paint` can lay them over the layers below. Multiplying
    // the colour by `covered` prepares for that.
    const float covered = isFirst_ ? colors_.top.alpha : 0, down = (float(y) + 0.5f) / float(height_);
    if (!colors_.dome || covered == 0) {
        std::fill_n(pixels, count, pixel(Vec(colors_.top).mix(Vec(colors_.bottom), down) * covered, covered));
        return;
    }
    // The dome is seen through its own wide lens, since the parallel rays of an orthographic view would all
    // meet it in one point.
    constexpr float lens = 1.5f;
    const Dome& dome = *colors_.dome;
    const Vec ahead = rays_->forward() + rays_->up() * ((0.5f - down) * lens);
    // Two pixels share a colour, taken at the border between them, which halves the work.
    for (int i = 0; i < count; i += 2) {
        const float across = (float(x + i + 1) - float(width_) / 2) / float(height_) * lens;
        const float rise = (ahead + rays_->right() * across).unit().dot(ground_.daylight().up);
        // Above the horizon the colour changes quickly at first: a rise of 0.5 already gives a
        // share of 0.75. Below it, a rise of -0.15 gives -0.15 / -0.3 = 0.5. Both shares are 0 at
        // the horizon, so no seam shows there.
        const Vec color = rise > 0 ? Vec(dome.horizon).mix(Vec(dome.zenith), rise * (2 - rise))
                                   : Vec(dome.horizon).mix(Vec(dome.floor), rise / (rise - 0.15f));
        std::fill_n(pixels + i, std::min(2, count - i), pixel(color));
    }
}

void Layer::traceBlock(Frame& frame, QPoint corner, QPointF shift) {
    RayPacket rays;
    const float left = float(corner.x() + 0.5 + shift.x()), top = float(corner.y() + 0.5 + shift.y());
    // Lane numbers run row by row, four to a row. Lanes beyond the right or bottom border of the
    // picture get no ray.
    for (int row = 0; row < std::min(block, height_ - corner.y()); ++row) {
        for (int column = 0; column < std::min(block, width_ - corner.x()); ++column) {
            Vec origin, direction;
            rays_->at(left + float(column), top + float(row), origin, direction);
            rays.set(row * block + column, origin, direction, infinity);
        }
    }
    rays.intersect(*scene_);
    prefetchHits(rays);
    for (int lane = 0; lane < RayPacket::size; ++lane) {
        if (!rays.isHit(lane))
            continue;
        const auto at = indexOf(corner.x() + lane % block, corner.y() + lane / block);
        const Hit hit = hitOf(rays, lane);
        // Rays start some way ahead, at `begin()`. Depths include that part, so `paintGround` has
        // to add it to its own distances before comparing.
        frame.depths[at] = rays.distance(lane) + rays_->begin();
        frame.surfaces[at] = hit.surface;
        if (solidsShown_)
            frame.pixels[at] = pixel(hit.color);
        // Pixels without a hit get no normal here, so a normal is valid only where the depth is
        // finite.
        if (&frame == &straight_)
            normals_[at] = hit.normal;
    }
}

/// Loads the triangles that the rays have hit. In a large mesh, none of them is in the processor's cache, and
/// loading all together takes as long as loading one.
void Layer::prefetchHits(const RayPacket& rays) const {
    const RTCHit16& hits = rays.hits();
    // The first pass requests the triangles. The second reads their corner numbers to request the
    // normals. In a single pass, each read would wait for its own triangle.
    for (const bool corners : {false, true}) {
        for (int lane = 0; lane < RayPacket::size; ++lane) {
            if (!rays.isHit(lane))
                continue;
            const TracedMesh& mesh = *scene_->solids()[hits.instID[0][lane]].mesh;
            const auto& triangle = mesh.mesh().triangles[hits.primID[lane]];
            __builtin_prefetch(&triangle);
            for (std::size_t i = 0; corners && i < 3; ++i)
                __builtin_prefetch(&mesh.normals()[triangle[i]]);
        }
    }
}

Layer::Hit Layer::hitOf(const RayPacket& rays, int lane) const {
    const RTCHit16& hits = rays.hits();
    const auto& solid = scene_->solids()[hits.instID[0][lane]];
    const std::uint32_t face = solid.mesh->faceOf(hits.primID[lane]);
    const Emphasis emphasis = solid.emphasized ? solid.node->emphasis(face) : Emphasis::none;
    Hit hit{(solid.firstSurface + face) | std::uint32_t(emphasis) << emphasisShift, {}, {}};
    // A wireframe needs only the surface number; the normal and the colour stay empty.
    if (!solidsShown_)
        return hit;
    hit.normal = solid.normalAt(hits.primID[lane], hits.u[lane], hits.v[lane],
                                {hits.Ng_x[lane], hits.Ng_y[lane], hits.Ng_z[lane]}, rays.direction(lane));
    // Emphasis changes the pigment before it is lit, so the shading stays visible on a selected
    // body.
    hit.color = lighting_.lit(emphasized(lighting_.pigment(Vec(solid.node->color())), emphasis), hit.normal);
    const Color& light = colors_.light;
    hit.color = {hit.color.x * light.red, hit.color.y * light.green, hit.color.z * light.blue};
    return hit;
}

/// All selected bodies get the same colour, whatever their own is. Highlighted ones get brighter. An `alpha`
/// of 0 in `colors_` turns this off, for pictures that don't show what is selected.
Vec Layer::emphasized(const Vec& color, Emphasis emphasis) const {
    if (params_->selectionEffect() > fastSelection)
        return color;
    if (emphasis == Emphasis::selected)
        return color.mix(Vec(colors_.selection).mix({0.35f, 0.56f, 0.8f}, 0.7f), colors_.selection.alpha);
    if (emphasis == Emphasis::highlighted)
        return color.mix({1, 1, 1}, 0.2f * colors_.highlight.alpha);
    return color;
}

void Layer::paintGround(Frame& frame, QPoint corner, QPointF shift) const {
    const auto grid = pixel(Vec(colors_.grid));
    const int columns = std::min(block, width_ - corner.x());
    for (int y = corner.y(); y < std::min(corner.y() + block, height_); ++y) {
        const auto sight =
            ground_.look(*rays_, float(corner.x() + 0.5 + shift.x()), float(y + 0.5 + shift.y()));
        auto* const pixels = &frame.pixels[indexOf(corner.x(), y)];
        const auto* const depths = &frame.depths[indexOf(corner.x(), y)];
        for (int i = 0; i < columns; ++i) {
            // Written as a negation, this also skips a ray that misses both ground and solids,
            // since infinity is not less than infinity. In a wireframe, solids hide nothing.
            if (solidsShown_ && !(sight.distance[i] + rays_->begin() < depths[i]))
                continue;
            if (sight.line[i] > 0)
                pixels[i] = mix(pixels[i], grid, of256(sight.line[i]));
            // The shade follows the line, so it darkens the grid too. As `black` is opaque, a
            // shadow also shows on a transparent background.
            if (sight.shade[i] > 0 && depths[i] == infinity)
                pixels[i] = mix(pixels[i], black, of256(sight.shade[i]));
        }
    }
}

void Layer::addReflections(Frame& frame, QPoint corner, QPointF shift) const {
    const Vec& up = ground_.daylight().up;
    RayPacket rays;
    for (int lane = 0; lane < RayPacket::size; ++lane) {
        const int x = corner.x() + lane % block, y = corner.y() + lane / block;
        if (x >= width_ || y >= height_ || frame.depths[indexOf(x, y)] != infinity)
            continue;
        Vec origin, direction;
        rays_->at(float(x + 0.5 + shift.x()), float(y + 0.5 + shift.y()), origin, direction);
        // A ray that starts 6 above the ground and falls by 0.5 per unit meets it after 12. Adding
        // twice the fall turns -0.5 into +0.5, which mirrors the ray. Level or rising rays, and a
        // camera below the ground, are sorted out by the check that follows.
        const float falls = -up.dot(direction), height = ground_.heightOf(origin);
        const Vec point = origin + direction * (height / falls);
        if (falls > 0 && height > 0 && point.isTraceable() && direction.isTraceable())
            rays.set(lane, point, direction + up * (2 * falls), infinity);
    }
    rays.intersect(*scene_);
    // With a diameter of 3, reflections end at a height of 2. A point at height 1 gets a share of
    // 0.32 * 0.5 = 0.16.
    const auto reach = float(scene_->bounds().diameter()) / 1.5f;
    for (int lane = 0; lane < RayPacket::size; ++lane) {
        if (!rays.isHit(lane))
            continue;
        // The ground reflects like a polished floor: higher parts of the design fade.
        const float height = up.dot(rays.direction(lane)) * rays.distance(lane);
        auto& target = frame.pixels[indexOf(corner.x() + lane % block, corner.y() + lane / block)];
        target =
            mix(target, pixel(hitOf(rays, lane).color), of256(0.32f * std::max(0.0f, 1 - height / reach)));
    }
}

/// Where parts overlap in one plane, chance decides which of them a ray meets. So a change from one to the
/// other is no edge.
bool Layer::areOverlapping(const Frame& frame, QPoint a, QPoint b, QPointF shift) const {
    const auto surfaceAt = [&](QPoint p) {
        return frame.surfaces[indexOf(p.x(), p.y())] & ~(~0u << emphasisShift);
    };
    // The solids have to be in ascending order of `firstSurface`. If these are 1, 7 and 20,
    // surface 9 belongs to the solid that starts at 7. A surface of 0 belongs to none and must not
    // be passed in.
    const auto solidAt = [&](QPoint p) {
        return std::prev(
            std::ranges::upper_bound(scene_->solids(), surfaceAt(p), {}, &TracedScene::Solid::firstSurface));
    };
    // Tests whether the face seen at `from` also lies at the depth seen at `to`. A short ray into
    // that solid alone starts a twentieth of a pixel before this depth and ends as far behind it.
    const auto reaches = [&](QPoint from, QPoint to) {
        const auto& solid = *solidAt(from);
        const auto toLocal = [&axes = solid.normalToWorld](const Vec& v) {
            return axes[0] * v.x + axes[1] * v.y + axes[2] * v.z;
        };
        const float depth = frame.depths[indexOf(to.x(), to.y())], reach = 0.05f * rays_->pixelSize(depth);
        Vec origin, direction;
        rays_->at(float(to.x() + 0.5 + shift.x()), float(to.y() + 0.5 + shift.y()), origin, direction);
        // The depth includes `begin()`, but the ray's own distances don't, so it is taken off.
        origin = toLocal(origin + direction * (depth - rays_->begin() - reach) -
                         Vec(solid.toWorld.origin() - scene_->rayOrigin()));
        // The direction is not made a unit vector again, so distances along the ray mean the same
        // as in the world, even in a scaled solid.
        direction = toLocal(direction);
        RTCRayHit ray{};
        ray.ray = {origin.x,    origin.y, origin.z,  0,   direction.x, direction.y,
                   direction.z, 0,        2 * reach, ~0u, 0,           0};
        // Embree leaves these numbers untouched on a miss, so they have to be invalid beforehand.
        ray.hit.geomID = ray.hit.instID[0] = RTC_INVALID_GEOMETRY_ID;
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        rtcIntersect1(solid.mesh->scene(), &context, &ray);
        return ray.hit.geomID != RTC_INVALID_GEOMETRY_ID &&
               solid.firstSurface + solid.mesh->faceOf(ray.hit.primID) == surfaceAt(from);
    };
    return solidAt(a) != solidAt(b) && (reaches(a, b) || reaches(b, a));
}

void Layer::drawEdges(Frame& frame, QPointF shift) const {
    const auto line = pixel(Vec(colors_.edge));
    // The tests read only surfaces and depths, and only pixels are written, so rows can't disturb
    // each other.
    const auto* const surfaces = frame.surfaces.data();
    const auto* const depths = frame.depths.data();
    // Edges get as wide as the distance at which pixels are compared.
    const int step = edgeWidth_;
    const float gap = 30 * float(step);
    forRows(reach_.top(), reach_.bottom() + 1, [&](int y) {
        const int above = std::max(y - step, 0), below = std::min(y + step, height_ - 1);
        for (int x = reach_.left(); x <= reach_.right(); ++x) {
            const int left = std::max(x - step, 0), right = std::min(x + step, width_ - 1);
            const auto at = indexOf(x, y);
            const auto surface = surfaces[at];
            // An edge where a face hides a part of itself: the depth changes more than a slope could explain.
            const auto breaks = [&](std::size_t a, std::size_t b) {
                // On an even slope both changes are about equal and cancel out. With edges 1 pixel
                // wide and a pixel size of 0.1, the gap is 3: changes of 0.2 and then 5 make an
                // edge.
                const float before = depths[at] - depths[a], after = depths[b] - depths[at];
                return std::abs(after - before) > gap * rays_->pixelSize(depths[at]) &&
                       std::abs(after) > 4 * std::abs(before) && surface == surfaces[a];
            };
            const auto ends = [&](QPoint place) {
                const auto next = indexOf(place.x(), place.y());
                // The order of the tests matters: `areOverlapping` needs a solid on both sides,
                // and its extra rays are sent only if the depths are close.
                return surface != surfaces[next] &&
                       (surface == 0 || surfaces[next] == 0 ||
                        std::abs(depths[next] - depths[at]) > gap * rays_->pixelSize(depths[at]) ||
                        !areOverlapping(frame, {x, y}, place, shift));
            };
            // Only the right and lower neighbours are compared, so a change of surface is marked
            // on one side and not twice as wide. A share of 205 is about 80 % ink.
            if (ends({right, y}) || ends({x, below}) ||
                (surface != 0 && (breaks(indexOf(left, y), indexOf(right, y)) ||
                                  breaks(indexOf(x, above), indexOf(x, below)))))
                frame.pixels[at] = mix(frame.pixels[at], line, 205);
        }
    });
}

/// Draws a line around what is selected or under the mouse. A selection also has a light rim, which is
/// visible on any colour.
void Layer::drawOutlines(Frame& frame) const {
    const auto emphasisAt = [&](int x, int y) {
        const auto at = indexOf(std::clamp(x, 0, width_ - 1), std::clamp(y, 0, height_ - 1));
        return Emphasis(frame.surfaces[at] >> emphasisShift);
    };
    // Returns the least and the greatest emphasis of a pixel and its four neighbours at the
    // distance `step`. If they differ, a border runs through here.
    const auto around = [&](int x, int y, int step) {
        return std::minmax({emphasisAt(x, y), emphasisAt(x - step, y), emphasisAt(x + step, y),
                            emphasisAt(x, y - step), emphasisAt(x, y + step)});
    };
    forRows(reach_.top(), reach_.bottom() + 1, [&](int y) {
        for (int x = reach_.left(); x <= reach_.right(); ++x) {
            auto& target = frame.pixels[indexOf(x, y)];
            if (const auto [least, most] = around(x, y, edgeWidth_); least != most) {
                const Color& color = most == Emphasis::selected ? colors_.selection : colors_.highlight;
                target = mix(target, pixel(Vec(color)), of256(color.alpha));
            } else if (most != Emphasis::selected &&
                       around(x, y, outlineReach * edgeWidth_).second == Emphasis::selected) {
                target = mix(target, white, of256(0.75f * colors_.selection.alpha));
            }
        }
    });
}

void Layer::addSample() {
    // The first sample replaces what an earlier view has left in the sums. A sum has 16 bits,
    // enough for 257 samples of 255.
    const bool isFirstSample = samples_++ == 0;
    resizeLarge(sums_, shifted_.pixels.size());
    forRows(0, height_, [&](int y) {
        for (auto at = indexOf(0, y); at < indexOf(0, y + 1); ++at)
            for (std::size_t i = 0; i < 4; ++i)
                sums_[at][i] = std::uint16_t((isFirstSample ? 0 : sums_[at][i]) +
                                             (shifted_.pixels[at] >> (8 * i) & 0xFF));
    });
}

void Layer::paint(QImage& picture) const {
    // Gets the pixels before the parallel part, since the first access copies a picture that is shared.
    auto* bits = reinterpret_cast<std::uint32_t*>(picture.bits());
    // A line of the picture can be longer than this view is wide, so rows are found by the stride.
    // The pixels have to have 32 bits.
    const auto stride = std::size_t(picture.bytesPerLine()) / 4;
    const auto& shade = shadows_.shade();
    // Replaces a division for each channel. With 3 samples the share is 21845, and a sum of 765
    // gives 255 again.
    const std::uint32_t share = 65536 / std::uint32_t(std::max(samples_, 1));
    forRows(0, onlyShapes_ ? 0 : height_, [&](int y) {
        auto* target = bits + std::size_t(area_.topLeft().y + y) * stride + std::size_t(area_.topLeft().x);
        // The first layer covers whatever was there, so its rows can be copied as they are while
        // there is nothing to combine.
        if (samples_ == 0 && shade.empty() && isFirst_) {
            std::copy_n(straight_.pixels.data() + indexOf(0, y), width_, target);
            return;
        }
        for (int x = 0; x < width_; ++x) {
            const auto at = indexOf(x, y);
            const auto mean = [&](std::size_t i) { return (sums_[at][i] * share + 32768) >> 16 << (8 * i); };
            auto value = samples_ > 0 ? mean(0) | mean(1) | mean(2) | mean(3) : straight_.pixels[at];
            // `value & black` keeps the alpha, so shadows darken a pixel without making it more
            // opaque.
            if (!shade.empty() && shade[at] > 0)
                value = mix(value, value & black, shade[at]);
            // Adding the highest bit stretches 0 to 255 into 0 to 256, as `mix` expects: 127 stays
            // 127, 255 becomes 256. The pixel below keeps the rest, and the colour is added as it
            // is, being multiplied by its alpha already.
            const auto covered = value >> 24;
            target[x] =
                isFirst_ || covered == 255 ? value : value + mix(target[x], 0, covered + (covered >> 7));
        }
    });
    ShapePainter(picture, area_, projection_, straight_.depths, colors_)
        .paint(*scene_, params_->visualStyle(), params_->translucentFills());
}

}  // namespace Ks::Scene
