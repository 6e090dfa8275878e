/*
 * Runs the text commands for the camera of the current view: setting and dumping its values,
 * zooming, changing the perspective angle, reporting scene bounds and handing out a reference to
 * the camera. Text parameters are parsed and checked, applied to the camera that `currentCamera`
 * finds, and followed by a redraw. The functions outside the unnamed namespace also serve other
 * commands: one finds the design that a parameter names, the other two share a list of cameras.
 * `cameraReference` enters a camera there, and `referredCamera` finds only cameras that have been
 * entered.
 */
#include "UI/Commands/Canvas/Camera/CameraTextCommands.h"

#include "Platform/Base/Python.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Types.h"
#include "Platform/Data/Documents/DesignLimits.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <numbers>
#include <sstream>

namespace Ku::Commands {

namespace {

using Ks::TextCommandFunction;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Ks::Scene::Camera;

// Null without a view, which the callers treat differently: `set` works on a spare camera, `dump`
// and `zoom` report success, and `graphicsCamera` reports an error.
Camera* currentCamera() {
    const GraphicsView* view = ActiveAssetUtilsUI::graphicsView(ActiveAssetUtils::assetSession());
    return view ? view->camera() : nullptr;
}

void redraw() {
    if (auto* window = WorkspaceWindow::activeWorkspaceWindow())
        window->invalidate();
}

/// Refuses a number that is too large for the file of a design, in which views are stored.
double storable(double number) {
    // The negated comparison refuses NaN as well as numbers too large in either direction. The
    // exception thrown here and in the parsers below is caught in `set`, so use them only under
    // such a handler.
    if (!(std::abs(number) <= Ks::DesignLimits::largestNumber))
        throw std::invalid_argument("number");
    return number;
}

double number(const Ks::IString& text) {
    return storable(Ks::Types::StringToDouble(text));
}

/// A number that can't be 0 or negative.
double size(const Ks::IString& text) {
    const double value = number(text);
    // NaN can't get here, because `number` has already refused it. A `throw` may stand as one
    // branch of a conditional, whose type is then that of the other branch.
    return value > 0 ? value : throw std::invalid_argument("size");
}

Ks::Scene::EProjection projection(const Ks::IString& text) {
    // The range is checked before the cast, so that no value outside the enum reaches the camera:
    // "0" and "4" are refused, "2" is accepted.
    const int value = Ks::Types::StringToInt(text);
    return value >= 1 && value <= 3 ? Ks::Scene::EProjection(value)
                                    : throw std::invalid_argument("projection");
}

DrGeVector3d vector(const Ks::IString& text) {
    const DrGeVector3d value = Ks::Types::StringToVector3d(text);
    return {storable(value.x), storable(value.y), storable(value.z)};
}

// Needs the eight values from position to projection. Six more may follow, from the perspective
// angle to the mirrors.
Result set(const Parameters& parameters) {
    if (parameters.parameters() < 8)
        return {1, L"Not enough parameters specified on command line."};
    // Each value is set as soon as it is read, so the values before an invalid one are kept.
    using namespace Ks::Types;
    using Set = void (*)(Camera&, const Ks::IString&);
    // The index of a step is the index of its parameter, so the order must match the usage text of
    // `setText`. The lambdas capture nothing and therefore convert to plain function pointers. The
    // perspective angle is passed on as read, in radians, whereas the command `PerspectiveAngle`
    // takes degrees.
    static constexpr Set steps[] = {
        [](Camera& c, const Ks::IString& text) { c.position(DrGePoint3d::kOrigin + vector(text)); },
        [](Camera& c, const Ks::IString& text) { c.target(DrGePoint3d::kOrigin + vector(text)); },
        [](Camera& c, const Ks::IString& text) {
            // A vector of length zero has no direction, so it is refused before the camera sees
            // it.
            const auto up = vector(text);
            up.isZeroLength() ? throw std::invalid_argument("up") : c.up(up);
        },
        [](Camera& c, const Ks::IString& text) { c.clipNear(number(text)); },
        [](Camera& c, const Ks::IString& text) { c.clipFar(number(text)); },
        [](Camera& c, const Ks::IString& text) { c.extentsWidth(size(text)); },
        [](Camera& c, const Ks::IString& text) { c.extentsHeight(size(text)); },
        [](Camera& c, const Ks::IString& text) { c.projection(projection(text)); },
        [](Camera& c, const Ks::IString& text) { c.perspectiveAngle(number(text), true); },
        [](Camera& c, const Ks::IString& text) { c.focalDistance(float(number(text))); },
        [](Camera& c, const Ks::IString& text) { c.lensRadius(float(number(text))); },
        [](Camera& c, const Ks::IString& text) { c.aspectRatioWidth(StringToInt(text)); },
        [](Camera& c, const Ks::IString& text) { c.aspectRatioHeight(StringToInt(text)); },
        [](Camera& c, const Ks::IString& text) {
            // A bit mask: 1 mirrors X, 2 mirrors Y, 3 both, and 0 turns both off.
            const int mirrors = StringToInt(text);
            c.mirrorX(mirrors & 1);
            c.mirrorY(mirrors & 2);
        },
    };
    // Without a view, nothing changes, but the values are checked.
    Ks::StrongRef<Camera> camera = currentCamera();
    if (!camera)
        camera = Camera::make();
    try {
        // Stops at the shorter of the two lists. Eight parameters run steps 0 to 7, and parameters
        // beyond the fourteenth are ignored.
        for (int i = 0; i < std::min(parameters.parameters(), int(std::size(steps))); ++i)
            steps[i](*camera, parameters[i]);
    } catch (const std::invalid_argument&) {
        return {1, L"Parameter value is not qualified."};
    }
    redraw();
    return {};
}

Result dump(const Parameters&) {
    const Camera* camera = currentCamera();
    if (!camera)
        return {};
    const auto& now = camera->parameters();
    std::wostringstream text;
    // A new stream takes over the global locale, which might write 1234.5 as "1.234,5". The
    // classic locale keeps the numbers the same on each system.
    text.imbue(std::locale::classic());
    text << L"Camera: E" << Ks::Types::Point3dToString(now.position) << L" P"
         << Ks::Types::Point3dToString(now.target) << L" U" << Ks::Types::Vector3dToString(now.up) << L" Near"
         << now.clipNear << L" Far" << now.clipFar << L" Width" << now.extentsWidth << L" Height"
         << now.extentsHeight << L' ' << int(now.projection);
    return {0, text.str()};
}

// Shared by `ZoomIn` and `ZoomOut`, which differ in the default factor and the message. A factor
// given as parameter replaces the default, so its value alone decides the direction.
Result zoom(const Parameters& parameters, double factor, const wchar_t* done) {
    if (parameters.parameters() > 0)
        factor = Ks::Types::StringToDouble(parameters[0]);
    // NaN fails the first test, infinity the second.
    if (!(factor > 0) || !std::isfinite(factor))
        return {1, L"The factor must be greater than 0."};
    if (Camera* camera = currentCamera())
        camera->zoom(factor);
    redraw();
    return {0, done};
}

// Without a parameter this is a query that returns the angle in degrees, or an empty text if there
// is no view. With one it sets the angle, converting degrees to the radians of the camera.
Result perspectiveAngle(const Parameters& parameters) {
    Camera* camera = currentCamera();
    constexpr double degree = std::numbers::pi / 180;
    // Seventeen significant digits are enough to read the same double back.
    if (parameters.parameters() == 0)
        return {0, camera ? L"The current perspective angle is " +
                                QString::number(camera->perspectiveAngle() / degree, 'g', 17).toStdWString()
                          : Ks::IString()};
    const double angle = Ks::Types::StringToDouble(parameters[0]) * degree;
    // The limits are multiplied by `degree` just like the input, so rounding can't exclude the
    // ends: "1" and "160" are both accepted. NaN fails the test too.
    if (!(angle >= degree && angle <= 160 * degree))
        return {1, L"The angle must lie between 1 and 160 degrees."};
    // Comes after the range check, so a bad angle is reported even without a view, while a good
    // one then succeeds without effect.
    if (!camera)
        return {};
    if (camera->projection() != Ks::Scene::EProjection::perspective)
        return {1, L"The view has no perspective."};
    camera->perspectiveAngle(angle, parameters.hasFlag("DollyZoom"));
    redraw();
    return {0, L"Change Perspective Angle."};
}

Result sceneBounds(const Parameters& parameters) {
    Ks::IString error;
    const Ks::Asset* asset = assetFromParameter(parameters, 0, error);
    auto* const adapter = Ks::Scene::SceneAssetAdapter::of(asset);
    if (!adapter)
        return {1, asset ? L"This asset has no scene" : error};
    const Ks::BBox box = adapter->bounds();
    Ks::JSONNode answer;
    Ks::Types::Point3dToJSON(box.minPt(), answer["minPt"]);
    Ks::Types::Point3dToJSON(box.maxPt(), answer["maxPt"]);
    Ks::Types::Point3dToJSON(box.midPt(), answer["midPt"]);
    // The size is a vector, but the JSON helper writes points, so it is added to the origin. A box
    // of 2 x 3 x 4 gives the point (2, 3, 4).
    Ks::Types::Point3dToJSON(DrGePoint3d::kOrigin + box.size(), answer["size"]);
    answer["diameter"] = box.diameter();
    return {0, Ks::ToIString(answer.stringify(false))};
}

Result graphicsCamera(const Parameters& parameters) {
    Ks::IString error;
    if (!assetFromParameter(parameters, 0, error))
        return {1, error};
    Camera* camera = currentCamera();
    if (!camera)
        return {1, L"There is no view to use"};
    // Making the reference also enters the camera in the list, without which the subscribing
    // commands couldn't find it again.
    return {0, cameraReference(camera).toIString()};
}

const Ks::TextCommandSubjectArea area{"Camera", "Text commands to manipulate the current camera"};
const TextCommandFunction setText{
    "Camera", "Set", "Set various properties for the current camera",
    "<position> <target> <up> <near> <far> <width> <height> <projection> [perspective angle] [focal "
    "distance] [lens radius] [aspect width] [aspect height] [mirrors]",
    set};
const TextCommandFunction dumpText{"Camera", "Dump", "Dump various properties for the current camera", "",
                                   dump};
const TextCommandFunction zoomInText{
    "Camera", "ZoomIn", "Zoom in camera with a <factor> or default factor like one mouse wheel event", "",
    [](const Parameters& parameters) { return zoom(parameters, 0.9, L"Zoom in."); }};
const TextCommandFunction zoomOutText{
    "Camera", "ZoomOut", "Zoom Out camera with a <factor> or default factor like one mouse wheel event", "",
    [](const Parameters& parameters) { return zoom(parameters, 1.1, L"Zoom Out."); }};
const TextCommandFunction angleText{"Camera", "PerspectiveAngle",
                                    "[/DollyZoom] Modify the <perspective angle> of the camera", "",
                                    perspectiveAngle};
const TextCommandFunction boundsText{"Camera", "SceneBounds", "Get the scene bounds", "[asset id]",
                                     sceneBounds};
const TextCommandFunction cameraText{"Graphics", "Camera", "Get the camera of the asset", "[asset id]",
                                     graphicsCamera};

// ---- functions for Python
const Ks::PythonTextCommandInfo setCall(setText, {.arguments = "OOOddddi",
                                                  .keywords = {"position", "target", "upvector", "near",
                                                               "far", "width", "height", "projection"}});
const Ks::PythonTextCommandInfo dumpCall(dumpText, {.result = 's'});
const Ks::PythonTextCommandInfo zoomInCall(zoomInText, {.arguments = "|d", .keywords = {"factor"}});
const Ks::PythonTextCommandInfo zoomOutCall(zoomOutText, {.arguments = "|d", .keywords = {"factor"}});
const Ks::PythonTextCommandInfo boundsCall(boundsText,
                                           {.arguments = "|i", .keywords = {"asset_id"}, .result = 'j'});
const Ks::PythonTextCommandInfo cameraCall(cameraText, {.arguments = "|i",
                                                        .keywords = {"assetid"},
                                                        .result = 'j',
                                                        .module = "kvn_grx",
                                                        .function = "get_camera"});

}  // namespace

/// The cameras for which scripts have references.
static std::vector<Ks::PassiveRef<Camera>>& referredCameras() {
    // Entries can outlive their camera, so test each one before use.
    static std::vector<Ks::PassiveRef<Camera>> cameras;
    return cameras;
}

Ks::JSONNode cameraReference(Camera* camera) {
    // Drops entries whose camera is gone and an earlier one for this camera. Asking three times
    // for the same camera thus leaves one entry, and the list doesn't grow with each call.
    std::erase_if(referredCameras(), [camera](const auto& known) { return !known || known.get() == camera; });
    referredCameras().emplace_back(camera);
    Ks::JSONNode reference;
    reference["type"] = "Camera";
    reference["id"] = camera->id();
    return reference;
}

Camera* referredCamera(const Ks::JSONRef& reference) {
    // The entry is tested first, since its camera may have been destroyed after the script got the
    // reference. Both the id and the type must match.
    for (const auto& camera : referredCameras())
        if (camera && camera->id() == reference["id"].asInt() && reference["type"].asHString() == "Camera")
            return camera.get();
    return nullptr;
}

Ks::Asset* assetFromParameter(const Parameters& parameters, int index, Ks::IString& error) {
    // A missing parameter selects the active asset, and having none is the error here. A parameter
    // that is present never falls back to the active asset when its document isn't found.
    if (index >= parameters.parameters()) {
        Ks::Asset* const active = ActiveAssetUtils::asset();
        if (!active)
            error = L"There is no active asset to use";
        return active;
    }
    // A design has the number of its document, which `Document.Open` and `Document.Create` print.
    const int id = parameters.parameterAsInt(index);
    // Only positive numbers are looked up, because the cast would turn -1 into 4294967295. Zero
    // and negative numbers count as no document.
    const Ks::Document* const document =
        id > 0 ? Ks::DocumentMgr::get()->documentBySessionWideId(std::uint32_t(id)) : nullptr;
    if (!document)
        error = id == 0 ? L"Invalid assetID specified" : L"No asset found for the specified assetID";
    // The window may show another design of the document than the main one.
    if (document && document == ActiveAssetUtils::getActiveDocument())
        return ActiveAssetUtils::asset();
    return document ? document->activeAsset() : nullptr;
}

}  // namespace Ku::Commands
