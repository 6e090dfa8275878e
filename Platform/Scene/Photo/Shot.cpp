/*
 * Gathers from a view fragment all that a photograph is traced from, and tells whether two such
 * shots would give the same picture. The sky is built from an environment's colours, but its
 * bright side and lamps are placed relative to the camera that the shot also stores. The scene is
 * taken first, since the appearances follow the order of its solids and the ground is measured
 * from its ray origin.
 */
#include "Platform/Scene/Photo/Shot.h"

#include "Platform/Data/Documents/Components.h"
#include "Platform/Scene/Environments.h"
#include "Platform/Scene/TracedScene.h"

namespace Ks::Scene {

Sky Sky::of(std::wstring_view id, const DrGeVector3d& sceneUp, const CameraParameters& camera) {
    const IEnvironment* environment = IEnvironment::LoadEnvironment(id);
    if (!environment)
        environment = IEnvironment::LoadEnvironment(L"Studio");
    // Adapts the exposure to the brightness of the dome, as a camera does.
    const Dome& dome = environment->dome;
    // The weights give the luminance of the horizon, which this factor brings to 0.42: a horizon
    // of luminance 0.84 gets 0.5. The zenith and floor share the factor, while the backdrop
    // colours `top` and `bottom` below stay unscaled.
    const float exposure = 0.42f / linearOf(dome.horizon).dot({0.2126f, 0.7152f, 0.0722f});
    Sky sky{.zenith = linearOf(dome.zenith) * exposure * 0.75f,
            .horizon = linearOf(dome.horizon) * exposure,
            .floor = linearOf(dome.floor) * exposure,
            .top = linearOf(environment->top),
            .bottom = linearOf(environment->bottom)};

    const DrGeVector3d up = sceneUp.normal();
    // The camera's right without its part along `up`. When the camera is rolled so far that its
    // right is nearly parallel to `up`, almost nothing is left to normalize, so any perpendicular
    // vector serves.
    const DrGeVector3d level = camera.right() - up * camera.right().dotProduct(up);
    const DrGeVector3d right = level.length() > 1e-3 ? level.normal() : up.perpVector();
    const DrGeVector3d towardsCamera = right.crossProduct(up);
    // To the left and away from the camera. Both parts are perpendicular to `up`, so the vector is
    // horizontal; its length is √(0.8² + 0.5²) ≈ 0.94.
    sky.brightSide = Vec(right * -0.8 - towardsCamera * 0.5);
    constexpr struct {
        double around, above, radius;  // degrees
        float strength;
    } lamps[] = {{-42, 56, 14, 13}, {72, 20, 15, 4.5f}, {165, 64, 32, 1.7f}};
    // `around` turns from the camera's side towards the right, so -42 lies to the left of the
    // camera and 165 almost opposite it. `above` is the height over the horizon.
    for (const auto& lamp : lamps) {
        constexpr double degree = std::numbers::pi / 180;
        const DrGeVector3d heading =
            towardsCamera * std::cos(lamp.around * degree) + right * std::sin(lamp.around * degree);
        // `heading` and `up` are perpendicular unit vectors, so the direction has length 1, as
        // `Lamp::from` needs for its cosine. The rim is stored as a cosine too: 14 degrees become
        // about 0.97.
        sky.lamps.push_back(
            {Vec(heading * std::cos(lamp.above * degree) + up * std::sin(lamp.above * degree)),
             float(std::cos(lamp.radius * degree)), Vec(environment->light) * lamp.strength});
    }
    return sky;
}

Shot Shot::of(const ViewFragment& fragment, Size2 size) {
    const IRenderParams& params = *fragment.renderParams();
    const Camera& camera = *fragment.camera();
    Shot shot{.scene = TracedScene::of(fragment.scene(), params.hiddenCategories()),
              .up = Vec(params.sceneUp().normal()),
              .sky = Sky::of(IEnvironment::ActiveEnvironmentID(), params.sceneUp(), camera.shown()),
              .camera = camera.shown(),
              .lensRadius = camera.lensRadius(),
              .focalDistance = camera.focalDistance(),
              .size = size};
    // Keeps `appearances` parallel to `solids()`, so one index serves both. A solid whose source
    // isn't a body gets an appearance from its node's colour.
    for (const auto& solid : shot.scene->solids()) {
        const auto* const body = dynamic_cast<const Geometry::Body*>(solid.node->source());
        shot.appearances.push_back(body ? Appearance::of(*body) : Appearance::named({}, solid.node->color()));
    }
    const DrGePoint3d onGround = params.calculateGroundPlane(shot.scene->bounds()).pointOnPlane();
    // The height is relative: with `up` along z, a ground at z = -5 and a ray origin at z = 20
    // give -25.
    shot.ground = shot.up.dot(Vec(onGround - shot.scene->rayOrigin()));
    return shot;
}

bool Shot::givesSamePicture(const Shot& other) const {
    // Ties references, so nothing is copied. A new field of `Shot` that affects the picture has to
    // be added here, or a changed shot would pass as the same. The scene is left out because its
    // solids are compared, not its pointer.
    const auto values = [](const Shot& s) {
        return std::tie(s.appearances, s.up, s.ground, s.sky, s.camera, s.lensRadius, s.focalDistance, s.size,
                        s.transparentBackground, s.simplified);
    };
    return values(*this) == values(other) && scene->hasSameSolids(*other.scene);
}

}  // namespace Ks::Scene
