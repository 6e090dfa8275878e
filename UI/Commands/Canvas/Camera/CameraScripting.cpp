/*
 * Registers text commands that are also exposed as Python functions: one renders a design to a PNG
 * picture, the others start and stop calls of a script function when a camera changes. A snapshot
 * runs in one function, which sets up a fragment and a camera of its own, frames the design,
 * renders it and either saves the picture or returns it as text. The camera calls share a list of
 * event sites, each a pair of camera and callback, and removal looks for the same pair. A script
 * must first have a camera reference, since both calls resolve one.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Types.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Scene/Environments.h"
#include "Platform/Scene/ImageFile.h"
#include "Platform/Scene/Renderer.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Commands/Canvas/Camera/CameraTextCommands.h"

#include <QtCore/QBuffer>
#include <QtCore/QScopedValueRollback>

namespace Ku::Commands {

namespace {

using Ks::PythonTextCommandInfo;
using Ks::TextCommandFunction;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Ks::Scene::Camera;

// Limit in pixels for the longer side of a smoothed picture. A 4096 x 100 picture can be smoothed,
// a 4097 x 100 one is rendered without anti-aliasing even if the caller didn't disable it.
constexpr int largestSmoothSide = 4096;

/// Makes a picture of a design. The parameters describe a camera only for this picture, so the views don't
/// change.
Result snapshot(const Parameters& parameters) {
    if (parameters.parameters() < 8)
        return {1, L"Not enough parameters specified on command line."};
    Ks::IString error;
    // The ninth parameter is optional. With exactly eight, index 8 lies past the end and
    // `assetFromParameter` takes the active asset.
    const Ks::Asset* const asset = assetFromParameter(parameters, 8, error);
    auto* const adapter = Ks::Scene::SceneAssetAdapter::of(asset);
    if (!adapter)
        return {1, asset ? L"This asset has no scene" : error};
    const double scale = Ks::Types::StringToDouble(parameters[3]);
    const int width = Ks::Types::StringToInt(parameters[4]), height = Ks::Types::StringToInt(parameters[5]);
    // Written as `!(scale > 0)` so that NaN, for which each comparison is false, is refused too.
    // Infinity passes that test and is caught by `isfinite`.
    if (!(scale > 0) || !std::isfinite(scale) || width < 1 || height < 1 ||
        std::max(width, height) > Ks::Scene::Renderer::largestSide)
        return {1, L"The scale and the size of the picture must be greater than 0, and the size at most " +
                       std::to_wstring(Ks::Scene::Renderer::largestSide) + L"."};

    if (const Ks::Status whole = Ks::MissingXRefUtil::checkPicture(*asset->document()); whole.isError())
        return Ks::TextCommandResult(whole);

    // The scene has to be shown in the fragment before `bounds()` is asked for below, because the
    // camera is fitted to those bounds.
    const auto fragment = Ks::Scene::ViewFragment::make();
    adapter->show(fragment.get());
    Camera& camera = *fragment->camera();
    // A copy that is changed and written back as a whole. It also stays behind as the wanted
    // state, with which the camera's real state is compared.
    auto sight = camera.parameters();
    sight.position = Ks::Types::StringToPoint3d(parameters[0]);
    sight.target = Ks::Types::StringToPoint3d(parameters[1]);
    sight.up = Ks::Types::StringToVector3d(parameters[2]);
    camera.parameters(sight);
    // The camera refuses invalid parameters, and the picture would then show the home view.
    if (camera.parameters() != sight || sight.position == sight.target)
        return {1, L"The camera needs a position apart from its target, and an up vector."};
    // The fit comes first, so `scale` is relative to the fitted view: 1 keeps it, and a value
    // below 1 zooms in, like the 0.9 of `ZoomIn`. The cast matters for the aspect: 1920 x 1080
    // gives about 1.78, where integer division would give 1.
    camera.fit(fragment->bounds(), double(width) / height);
    camera.zoom(scale);

    Ks::Scene::Renderer::Picture options;
    options.antiAliasing =
        !parameters.hasFlag("DisableAntiAliasing") && std::max(width, height) <= largestSmoothSide;
    fragment->renderParams()->antiAliasing(options.antiAliasing);
    options.transparentBackground = parameters.hasFlag("TransparentBackground");
    // The ground plane and the grid are switched off for a transparent picture, as they would be
    // drawn behind the design. The dome of the environment goes for the same reason further down.
    if (options.transparentBackground) {
        fragment->renderParams()->groundPlaneEnabled(false);
        fragment->renderParams()->layoutGrid(false);
    }
    const auto view = Ks::Scene::makeViewNode();
    view->addFragment(fragment.get());
    auto colors = Ks::Scene::IEnvironment::surround(view->colors());
    if (options.transparentBackground)
        colors.dome.reset();
    view->colors(colors);
    const QImage picture = Ks::Scene::Renderer::picture(*view, {width, height}, options);
    // With this flag the picture goes back to the caller as a data URI and no file is written. The
    // name and the folder are then unused, but the count check at the top still demands them.
    if (parameters.hasFlag("EncodedString")) {
        QByteArray bytes;
        QBuffer buffer(&bytes);
        // The buffer needs no call to open it, since Qt opens a closed device for writing itself.
        if (!picture.save(&buffer, "PNG"))
            return {1, L"The picture can't be written."};
        return {0, Ks::ToIString("data:image/png;base64," + bytes.toBase64().toStdString())};
    }
    // The extension is compared without case, and a different one is kept in front of the new one:
    // "part.PNG" stays as it is, "part" becomes "part.png" and "part.v2" becomes "part.v2.png".
    Ks::IString name = parameters[6];
    if (!Ks::Strings::equalIgnoringCase(Ks::ToIString(Ks::toPath(name).extension()), L".png"))
        name += L".png";
    const auto file = Ks::FileUtil::fullPath(Ks::ToIString(Ks::toPath(parameters[7]) / Ks::toPath(name)));
    // Writing is tried only after the folder has passed its check. Both steps use the same status,
    // so the caller gets the first error.
    Ks::Status status = Ks::FileUtil::checkFolder(file);
    if (status.isOk())
        status = Ks::Scene::writeImage(picture, file);
    return status.isError() ? Ks::TextCommandResult(status) : Ks::TextCommandResult(0, L"Camera Snapshot");
}

/// Calls a function of a script for each change of a camera. The function may close the design.
class PythonCameraChangeEventSite : public Ks::Scene::CameraEventSite {
public:
    // The object subscribes itself, so making one is enough to start the calls.
    // `removeCameraPostChange` has to unsubscribe it before letting it go.
    PythonCameraChangeEventSite(Camera* camera, Ks::PythonCallback callback)
        : camera_(camera), callback_(std::move(callback)) {
        Ks::Scene::CameraEventSource::get()->subscribe(this);
    }
    bool watches(const Camera* camera, const Ks::PythonCallback& callback) const {
        return camera_.get() == camera && callback_ == callback;
    }

    void cameraChanged(Ks::Scene::CameraEvent& event) override {
        // Calls for changes that such a function makes would never end.
        if (event.camera() != camera_.get() || isCalling)
            return;
        // Both tables are indexed by enum values, so their order must follow the enums.
        // Projections count from 1, hence the subtraction: value 2 reads index 1, "perspective".
        static constexpr const char* changes[] = {"projectionChange", "zoomChange", "attitudeChange"};
        static constexpr const char* projections[] = {"orthographic", "perspective", "screenspace"};
        Ks::JSONNode change;
        change["event"] = changes[event.change()];
        Ks::Types::Matrix3dToJSON(event.camera()->getViewMatrix(), change["viewMatrix"]);
        change["projection"] = projections[int(event.camera()->projection()) - 1];
        // The flag is reset when the scope is left, even by an exception. Otherwise one failing
        // function would silence all later calls.
        const QScopedValueRollback<bool> calling(isCalling, true);
        callback_(change);
    }

private:
    // Shared by all sites, so a change made inside one function doesn't set off the function of
    // another site either.
    static inline bool isCalling = false;
    const Ks::PassiveRef<Camera> camera_;
    const Ks::PythonCallback callback_;
};

// Owns the sites. The pointers are shared so that a site taken from the list can live on in a task
// until its running call has returned.
std::vector<std::shared_ptr<PythonCameraChangeEventSite>>& watches() {
    static std::vector<std::shared_ptr<PythonCameraChangeEventSite>> watches;
    return watches;
}

/// The camera for a reference that `Graphics.Camera` has returned.
Camera* cameraFromReference(const Parameters& parameters, Ks::IString& error) {
    const Ks::JSONNode reference(parameters.parameters() > 0 ? Ks::ToHString(parameters[0]) : "");
    // The checks run from the parameter count to the JSON type to the search for the camera, and
    // each failure has its own message. Null is returned exactly when `error` has been set.
    if (parameters.parameters() == 0)
        error = L"No parameter for the entity ref";
    else if (!reference.isObject())
        error = L"Invalid entity ref";
    else if (Camera* camera = referredCamera(reference); camera)
        return camera;
    else
        error = L"Invalid camera specified";
    return nullptr;
}

// Doesn't look for an existing watch: adding the same camera and function twice makes two sites,
// and thus two calls for each change.
Result addCameraPostChange(const Parameters& parameters) {
    Ks::IString error;
    Camera* const camera = cameraFromReference(parameters, error);
    if (!camera)
        return {1, error};
    Ks::PythonCallback callback(parameters.parameters() > 1 ? parameters[1] : Ks::IString());
    if (!callback.isValid())
        return {1, L"Only a script can name the function to call."};
    watches().push_back(std::make_shared<PythonCameraChangeEventSite>(camera, std::move(callback)));
    return {};
}

// Ends all watches with this camera and function and returns their number as text, such as "2"
// after adding the pair twice. "0" is a normal result, not an error.
Result removeCameraPostChange(const Parameters& parameters) {
    Ks::IString error;
    const Camera* const camera = cameraFromReference(parameters, error);
    if (!camera)
        return {1, error};
    const Ks::PythonCallback callback(parameters.parameters() > 1 ? parameters[1] : Ks::IString());
    // Partitioning keeps the matching sites intact at the end of the list. With `std::remove_if`
    // the pointers there could be moved-from, and the loop below couldn't unsubscribe them.
    const auto removed = std::stable_partition(watches().begin(), watches().end(), [&](const auto& watch) {
        return !watch->watches(camera, callback);
    });
    // Must be taken before the erase, which invalidates `removed`.
    const auto count = watches().end() - removed;
    for (auto watch = removed; watch != watches().end(); ++watch) {
        Ks::Scene::CameraEventSource::get()->unsubscribe(watch->get());
        // Destroyed later, since the function of the script may be removing itself while this object calls
        // it.
        Ks::Application::get()->urgentTasks()->add([ended = *watch] {});
    }
    watches().erase(removed, watches().end());
    return {0, std::to_wstring(count)};
}

// The static objects of a file are constructed from top to bottom, so each text command has to
// stand above the Python call that is built from it.
const Ks::PythonApiModule graphics("kvn_grx", "Python APIs to high level Korvane graphics functionality");

const TextCommandFunction snapshotText{
    "Camera", "Snapshot",
    "[/TransparentBackground][/DisableAntiAliasing][/EncodedString]Set the camera properties and image size",
    "<position> <target> <up> <scale> <width> <height> <name> <folder> [asset id]", snapshot};
// The ten keywords match the ten format codes in order. Those after the bar are optional: the
// asset id, which becomes the ninth text parameter, and the flags.
const PythonTextCommandInfo snapshotCall(
    snapshotText, {.arguments = "OOOdiiss|iO",
                   .keywords = {"camera_position", "camera_target", "camera_upvector", "scale", "image_width",
                                "image_height", "image_name", "save_location", "asset_id", "flags"},
                   .flags = {"TransparentBackground", "DisableAntiAliasing", "EncodedString"},
                   .result = 's',
                   .module = "kvn_ui",
                   .function = "snapshot"});

const TextCommandFunction addText{
    "Graphics", "AddCameraPostChange",
    "<entityRef> <pythonFunction> calls the python function just after the camera is changed. The python "
    "function takes a dictionary argument that describes the change.",
    "", addCameraPostChange};
const PythonTextCommandInfo addCall(addText, {.arguments = "OO",
                                              .keywords = {"entityRef", "pythonCallbackFunction"},
                                              .module = "kvn_grx",
                                              .function = "subscribe_to_camera_post_change"});

const TextCommandFunction removeText{
    "Graphics", "RemoveCameraPostChange",
    "<entityRef> <pythonFunction> stops calling the python function just before the entity is changed.", "",
    removeCameraPostChange};
const PythonTextCommandInfo removeCall(removeText, {.arguments = "OO",
                                                    .keywords = {"entityRef", "pythonCallbackFunction"},
                                                    .result = 'd',
                                                    .module = "kvn_grx",
                                                    .function = "unsubscribe_to_camera_post_change"});

}  // namespace
}  // namespace Ku::Commands
