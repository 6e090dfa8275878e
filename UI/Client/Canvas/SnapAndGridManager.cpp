/*
 * Rounds the movements of dragged objects and gives access to the user options that control this.
 * The manager has no state of its own: getters and setters go straight to the option groups, so a
 * changed option counts from the next call. `snapDistance` tries the grid first, then the
 * increments, and otherwise returns the distance as it is; `snapAngle` knows only increments.
 * Steps are chosen in the user's unit and converted to internal units just before rounding.
 */
#include "UI/Client/Canvas/SnapAndGridManager.h"

#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/Grid.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

namespace Ku::Inference {

namespace {

using Ks::Scene::GridOptionsGroup;

constexpr double adaptiveAngle = 5;
/// With `adaptiveSnap`, a dragged object moves in steps of at least this many pixels.
constexpr double shortestStep = 6;

const Ks::Units::Unit& lengthUnit() {
    return *ActiveAssetUtils::findSimpleLengthUnit();
}

// Looks up the unit at each call, so reading and writing always concern the option of the current
// unit. Units that aren't in the table share the millimetre option.
Ks::Option<double>& fixedIncrement() {
    using Options = UIBaseOptionGroup;
    static const std::map<Ks::IString, Ks::Option<double> Options::*> increments{
        {L"cm", &Options::fixedDistanceIncrementInCM},
        {L"m", &Options::fixedDistanceIncrementInM},
        {L"in", &Options::fixedDistanceIncrementInIN},
        {L"ft", &Options::fixedDistanceIncrementInFT},
        {L"mil", &Options::fixedDistanceIncrementInMIL}};
    const auto found = increments.find(lengthUnit().abbreviation());
    return Options::get()->*(found != increments.end() ? found->second
                                                       : &Options::fixedDistanceIncrementInMM);
}

/// The smallest number of … 0.5, 1, 2, 5, 10 … that is not below `length`.
double roundStep(double length) {
    // For 23, the decade is 10 and the part 2.3, which gives 50. For 0.3, the decade is 0.1 and
    // the part 3, which gives 0.5.
    const double decade = std::pow(10, std::floor(std::log10(length))), part = length / decade;
    return decade * (part <= 1 ? 1 : part <= 2 ? 2 : part <= 5 ? 5 : 10);
}

double nearestMultiple(double value, double step) {
    // A step of zero or less means no rounding, which also avoids a division by zero.
    return step > 0 ? std::round(value / step) * step : value;
}

}  // namespace

SnapAndGridManager* SnapAndGridManager::get() {
    static SnapAndGridManager instance;
    return &instance;
}

bool SnapAndGridManager::adaptiveGrid() const {
    return GridOptionsGroup::get()->isAdaptive();
}

void SnapAndGridManager::adaptiveGrid(bool on) {
    // The two options are stored separately and must be set as opposites.
    GridOptionsGroup::get()->wantAdaptiveGrid(on);
    GridOptionsGroup::get()->wantFixedGrid(!on);
}

bool SnapAndGridManager::gridSnappingOn() const {
    return GridOptionsGroup::get()->wantGridSnapping();
}

void SnapAndGridManager::gridSnappingOn(bool on) {
    GridOptionsGroup::get()->wantGridSnapping(on);
}

bool SnapAndGridManager::enableIncerementalSnapping() const {
    return UIBaseOptionGroup::get()->wantIncrementalMove();
}

void SnapAndGridManager::enableIncerementalSnapping(bool on) {
    UIBaseOptionGroup::get()->wantIncrementalMove(on);
}

bool SnapAndGridManager::adaptiveSnap() const {
    // Adaptive steps are also the fallback when the user wants neither kind, so fixed steps need
    // their own option on and the adaptive one off.
    return UIBaseOptionGroup::get()->wantAdaptiveIncrements() ||
           !UIBaseOptionGroup::get()->wantFixedIncrements();
}

void SnapAndGridManager::adaptiveSnap(bool on) {
    UIBaseOptionGroup::get()->wantAdaptiveIncrements(on);
    UIBaseOptionGroup::get()->wantFixedIncrements(!on);
}

double SnapAndGridManager::distanceSnapIncrement() const {
    return fixedIncrement()();
}

void SnapAndGridManager::distanceSnapIncrement(double length) {
    fixedIncrement()(length);
}

double SnapAndGridManager::angleSnapIncrement() const {
    return UIBaseOptionGroup::get()->fixedAngleIncrement();
}

void SnapAndGridManager::angleSnapIncrement(double angle) {
    UIBaseOptionGroup::get()->fixedAngleIncrement(angle);
}

double SnapAndGridManager::snapDistance(double start, double distance, const GraphicsView& view) const {
    if (gridSnappingOn()) {
        const auto grid =
            Ks::Scene::Grid::of(*view.modelFragment(), {view.size().width(), view.size().height()});
        return nearestMultiple(start + distance, grid.minor) - start;
    }
    if (!enableIncerementalSnapping())
        return distance;
    // At 0.05 cm per pixel, six pixels are 0.3 cm. In a design in millimetres that is 3, rounded
    // up to a step of 5 mm, which becomes 0.5 cm again below.
    const double step = adaptiveSnap()
                            ? roundStep(lengthUnit().toThisUnit(view.getPixelSize() * shortestStep))
                            : distanceSnapIncrement();
    return nearestMultiple(distance, lengthUnit().toInternal(step));
}

double SnapAndGridManager::snapAngle(double angle) const {
    if (!enableIncerementalSnapping())
        return angle;
    const double step = adaptiveSnap() ? adaptiveAngle : angleSnapIncrement();
    return nearestMultiple(angle, ActiveAssetUtils::findSimpleAngleUnit()->toInternal(step));
}

}  // namespace Ku::Inference
