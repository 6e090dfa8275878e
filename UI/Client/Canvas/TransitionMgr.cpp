/*
 * Animates camera changes by moving only the displayed picture from the old parameters to the new
 * ones. `changeCamera` applies the change, adds it to a transition and ends that, after which a
 * timer shows the steps until no camera has to move.
 */
#include "UI/Client/Canvas/TransitionMgr.h"

#include "Platform/Scene/CameraTranscript.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/GraphicsView.h"

#include <QtCore/QCoreApplication>

namespace Ku {

bool Transition::show(double part) {
    // The movement starts and ends slowly.
    const double eased = part * part * (3 - 2 * part);
    bool moves = false;
    for (const auto& [from, to, camera] : cameras_) {
        // If the camera was changed meanwhile, its transition ends.
        const bool onItsWay = part < 1 && camera->parameters() == to;
        if (onItsWay)
            camera->show(Ks::Scene::CameraParameters::between(from, to, eased));
        else
            camera->show({});
        moves |= onItsWay;
    }
    return moves;
}

TransitionMgr* TransitionMgr::get() {
    static auto* instance = new TransitionMgr;
    return instance;
}

Transition* TransitionMgr::beginTransition() {
    current_ = Ks::makeRef<Transition>();
    return current_.get();
}

void TransitionMgr::endTransition() {
    if (!current_)
        return;
    // Running transitions must finish before the first step is shown, or they would reset the
    // picture of a camera that both move.
    finish();
    const auto transition = std::exchange(current_, {});
    transition->time_.start();
    if (transition->period() == 0 || !transition->show(0))
        return;
    playing_.push_back(transition);
    timer_.start(12, Qt::PreciseTimer, this);
}

void TransitionMgr::finish() {
    for (const auto& transition : std::exchange(playing_, {}))
        transition->show(1);
    timer_.stop();
}

void TransitionMgr::timerEvent(QTimerEvent*) {
    std::erase_if(playing_, [](const auto& transition) {
        return !transition->show(double(transition->time_.elapsed()) / transition->period());
    });
    if (playing_.empty())
        timer_.stop();
}

int periodIfWanted(int period) {
    // `period` turns the negative `atOnce` into 0, for which `endTransition` plays nothing.
    return Ks::Scene::GraphicsOptionGroup::get()->orientixTransitionOption() ? period : atOnce;
}

void changeCamera(GraphicsView& view,
                  const std::function<void(Ks::Scene::Camera&, Ks::Scene::ViewFragment&)>& change,
                  int period) {
    auto* model = view.modelFragment();
    if (!model)
        return;
    // A script that follows the camera may change it again, or close the design.
    const Ks::StrongRef<GraphicsView> alive(&view);
    const Ks::StrongRef<Ks::Scene::Camera> camera(model->camera());
    // Starting from the picture instead of the parameters avoids a jump if the camera is still
    // being animated.
    const auto from = camera->shown();
    change(*camera, *model);
    view.navora().performCamOperations();
    auto* const manager = TransitionMgr::get();
    Transition* const transition = manager->beginTransition();
    transition->add({from.in(camera->projection()), camera->parameters(), camera});
    if (period != 0)
        transition->period(period);
    // If a script changes the camera in here through `changeCamera`, that call ends its own
    // transition. The `endTransition` below then finds none and returns.
    Ks::Scene::TranscriptCameraTrigger(camera.get());
    manager->endTransition();
}

}  // namespace Ku
