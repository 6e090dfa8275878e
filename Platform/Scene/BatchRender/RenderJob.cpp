/*
 * Turns the JSON settings of a render job into a picture. `readJob` checks the text from the page
 * and copies what is needed into the job's own information; later `render` builds a shot from that
 * information and a scene, and gives it to the path tracer. The helpers translate the camera, the
 * size and the quality into the path tracer's terms.
 */
#include "Platform/Scene/BatchRender/RenderJob.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Scene/ImageFile.h"
#include "Platform/Scene/Photo/PathTracer.h"

namespace Ks::BatchRender {

using namespace Scene;

namespace {

Size2 sizeOf(const JSONRef& wanted) {
    return {wanted["ImageParams"]["RenderResolutionX"].asInt(),
            wanted["ImageParams"]["RenderResolutionY"].asInt()};
}

bool isUsable(const JSONRef& camera) {
    const double extent = camera["Projection"]["Extent"].asDouble();
    // For a perspective camera the extent is an angle in radians. It must be below pi, since
    // `cameraOf` takes the tangent of its half, which has no finite value at pi / 2. "At" is the
    // direction of view from the eye, so it can't be zero.
    return extent > 0 && (camera["Projection"]["isOrthographic"].asBool() || extent < std::numbers::pi) &&
           !vectorOf(camera["View"]["At"]).isZeroLength();
}

CameraParameters cameraOf(const JSONRef& json, const DrGeMatrix3d& toWorld) {
    const bool isOrthographic = json["Projection"]["isOrthographic"].asBool();
    const double extent = json["Projection"]["Extent"].asDouble();
    CameraParameters camera;
    camera.position = toWorld * (DrGePoint3d::kOrigin + vectorOf(json["View"]["Eye"]));
    camera.target = camera.position + toWorld * vectorOf(json["View"]["At"]);
    camera.up = toWorld * vectorOf(json["View"]["Up"]);
    camera.projection = isOrthographic ? EProjection::orthographic : EProjection::perspective;
    // The width that a perspective camera sees at distance 1: an angle of pi / 2 gives 2 * tan(pi
    // / 4) = 2. With an aspect ratio of 1.6 both extents become 2 / 1.6 = 1.25, the view's height;
    // with 0.8 they stay 2, its width.
    const double width = isOrthographic ? extent : 2 * std::tan(extent / 2);
    // If the picture has another shape than the view, its shorter side shows what the view's shorter side
    // shows.
    camera.extentsWidth = camera.extentsHeight = width / std::max(json["AspectRatio"].asDouble(), 1.0);
    return camera;
}

int samplesOf(const JSONRef& settings) {
    const double quality = settings["LocalRenderAdvancedSelected"].asBool()
                               ? std::clamp(settings["LocalRenderQuality"].asInt(), 10, 100) / 100.0
                           : settings["RenderQuality"].asHString() == "standard" ? 0.5
                                                                                 : 1;
    // The noise of path tracing falls with the square root of the samples, so the quality is
    // squared: 50 per cent takes a quarter of the final samples. Rounding up leaves at least one.
    return int(std::ceil(quality * quality * PathTracer::finalSamples));
}

}  // namespace

Status readJob(const JSONRef& job, const JSONRef& wanted) {
    const JSONRef scene = job["Scenes"][0]["SceneInfo"], rendering = job["Scenes"][0]["Renderings"][0];
    const JSONRef image = rendering["ImageInfo"];
    // Only the first rendering of the first scene is used. These checks come before `wanted` is
    // changed, but the size is checked after the copying, so `wanted` may be filled although an
    // error is returned.
    if (!scene["SourceDesignInfo"].isObject() || !image["Render"].isObject() ||
        imageExtensionOf(formatOf(image)).empty() || !isUsable(rendering["CameraOverride"]))
        return StatusCode::makeError(StringTable::getLocalizedString(
            "KsScene", "RenderJobIncomplete",
            "The render job lacks its design, its camera or its image format."));
    wanted["Design"] = scene["SourceDesignInfo"];
    wanted["Environment"] = scene["Environment"].asHString();
    wanted["ViewName"] = rendering["ViewName"].asHString();
    wanted["CameraOverride"] = rendering["CameraOverride"];
    wanted["Render"] = image["Render"];
    wanted["ImageParams"] = image["ImageParams"];
    return checkImageSize(sizeOf(wanted).width, sizeOf(wanted).height);
}

HString imageExtensionOf(const HString& format) {
    static constexpr std::string_view formats[] = {"PNG", "JPEG", "TIFF", "PNG_ALPHA", "TIFF_ALPHA"};
    // "TIFF_ALPHA" is cut at the underscore and gives ".TIFF". "PNG" has none and is kept whole.
    return std::ranges::count(formats, format) ? "." + format.substr(0, format.find('_')) : HString();
}

QImage render(const SceneFile& scene, const JSONRef& wanted, Progress& progress,
              const std::function<void(double)>& advanced) {
    const JSONRef camera = wanted["CameraOverride"], settings = wanted["Render"];
    Shot shot = scene.stage(progress);
    shot.camera = cameraOf(camera, sceneAlignment(scene.up, scene.front).inverse());
    shot.lensRadius = float(camera["Aperture"].asDouble() / 2);
    shot.focalDistance = float(camera["FocalDistance"].asDouble());
    // The sky depends on the camera, which must be set before.
    shot.sky = Sky::of(wanted["Environment"].asIString(), scene.up, shot.camera);
    shot.size = sizeOf(wanted);
    shot.transparentBackground = formatOf(wanted).ends_with("_ALPHA");
    // Checked again because a job read from the disk hasn't passed through `readJob` in this run.
    if (checkImageSize(shot.size.width, shot.size.height).isError())
        return {};
    const int noiseReduction = settings["NoiseReductionMode"].asHString() == "finalframe"
                                   ? std::clamp(settings["NoiseReductionPercent"].asInt(), 0, 100)
                                   : 0;
    return PathTracer::photograph(shot, samplesOf(settings), float(noiseReduction) / 100, progress, advanced);
}

}  // namespace Ks::BatchRender
