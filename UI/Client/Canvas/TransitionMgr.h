#pragma once

#include "Platform/Scene/ViewFragment.h"

#include <QtCore/QBasicTimer>
#include <QtCore/QElapsedTimer>
#include <QtCore/QObject>

#include <functional>

namespace Ku {

class AnimatedTask : public Ks::RefCounted {
public:
    /// In milliseconds.
    int period() const { return period_; }
    void period(int value) { period_ = std::max(0, value); }

private:
    int period_ = 400;
};

/// The transition of a camera. The camera has its final position from the start; only the picture moves.
struct CameraTransition {
    using CameraParameters = Ks::Scene::CameraParameters;
    CameraParameters from, to;
    Ks::StrongRef<Ks::Scene::Camera> camera;
};

/// Changes of the view that are shown as one animation.
class Transition : public AnimatedTask {
public:
    void add(CameraTransition camera) { cameras_.push_back(std::move(camera)); }

private:
    friend class TransitionMgr;
    /// Shows the state at `part` of the way, from 0 to 1. Returns false when nothing has to move any more.
    bool show(double part);
    std::vector<CameraTransition> cameras_;
    QElapsedTimer time_;
};

/// Plays transitions. Begin one, add the changes and end it; then it is played.
class TransitionMgr : public QObject {
public:
    static TransitionMgr* get();

    Transition* beginTransition();
    void endTransition();
    /// Shows the final state of everything that is being played.
    void finish();

protected:
    void timerEvent(QTimerEvent*) override;

private:
    Ks::StrongRef<Transition> current_;
    std::vector<Ks::StrongRef<Transition>> playing_;
    QBasicTimer timer_;
};

class GraphicsView;
/// The period of a change that is not animated.
inline constexpr int atOnce = -1;
/// The period, or `atOnce` if the user has switched off the preference "Animate Look At and named views".
int periodIfWanted(int period = 0);
/// Changes the camera that shows the model, and animates the change. A period of 0 means the usual one.
void changeCamera(GraphicsView& view,
                  const std::function<void(Ks::Scene::Camera&, Ks::Scene::ViewFragment&)>& change,
                  int period = 0);

}  // namespace Ku
