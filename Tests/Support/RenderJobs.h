#pragma once

#include "Platform/Base/Paths.h"
#include "Platform/Scene/BatchRender/BatchRenderManager.h"
#include "Tests/Support/TestSupport.h"

namespace Tests {

/// A job as the Render Settings page writes it. The camera looks at the origin from above and from the front,
/// which is the direction of y in render jobs.
inline Ks::JSONNode renderJob(int width, int height, const char* format = "PNG") {
    const Ks::JSONNode job(R"({"Scenes": [{
        "SceneInfo": {"SourceDesignInfo": {"DesignId": "knobs"}, "Environment": "Studio"},
        "Renderings": [{
            "CameraOverride": {"View": {"Eye": [0, 40, 30], "At": [0, -0.8, -0.6], "Up": [0, 0, 1]},
                               "Projection": {"isOrthographic": true, "Extent": 30}},
            "ImageInfo": {"Render": {"LocalRenderAdvancedSelected": true, "LocalRenderQuality": 20}}}]}]})");
    const Ks::JSONRef image = job["Scenes"][0]["Renderings"][0]["ImageInfo"]["ImageParams"];
    image["RenderResolutionX"] = width;
    image["RenderResolutionY"] = height;
    image["RenderImageFormat"] = format;
    return job;
}

/// Adds a job for the active design, and returns the job's id.
inline Ks::HString dispatchRender(const Ks::JSONNode& job, Ks::Status& status) {
    auto scene = std::make_unique<Ks::TemporaryFile>("spd");
    run(L"VeltraTranslator.SaveSPDFile " + Ks::Strings::quote(Ks::ToIString(scene->path())));
    return Ks::BatchRender::BatchRenderManager::get()->dispatch(std::move(scene), job.stringify(), status);
}

inline Ks::HString renderStatus(const Ks::HString& id) {
    return Ks::JSONNode(Ks::BatchRender::BatchRenderManager::get()->info(id))["JobInfo"]["JobStatus"]
        .asHString();
}

}  // namespace Tests
