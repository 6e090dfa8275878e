#pragma once

#include "Platform/Scene/ViewFragment.h"

#include <QtCore/QBasicTimer>
#include <QtCore/QElapsedTimer>
#include <QtCore/QObject>

#include <functional>

namespace Ku {

/// Something that moves for a while.
class AnimatedTask : public Ks::RefCounted {
public:
    /// In milliseconds.
    int period() const { return period_; }
    void period(int value) { period_ = std::max(0, value); }

private:
    int period_ = 400;
};

/// A camera on its way. It already stands at the end, only the picture moves.
struct CameraTransition {
    using CameraParameters = Ks::Scene::CameraParameters;
    CameraParameters from, to;
    Ks::StrongRef<Ks::Scene::Camera> camera;
};

/// Changes of the view that are shown as one smooth movement.
class Transition : public AnimatedTask {
public:
    void add(CameraTransition camera) { cameras_.push_back(std::move(camera)); }

private:
    friend class TransitionMgr;
    /// Shows the state after a part of the way; false when nothing is left to move.
    bool show(double part);
    std::vector<CameraTransition> cameras_;
    QElapsedTimer time_;
};

/// Plays transitions: begin one, add what has changed, end it; then it plays by itself.
class TransitionMgr : public QObject {
public:
    static TransitionMgr* get();

    Transition* beginTransition();
    void endTransition();
    bool isPlaying() const { return !playing_.empty(); }
    /// Shows the end of all that plays.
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
/// This period, unless the user wants views to jump.
int periodIfWanted(int period = 0);
/// Changes the camera that shows the model, and lets the view move there. A period of 0 stands for the usual
/// one.
void changeCamera(GraphicsView& view,
                  const std::function<void(Ks::Scene::Camera&, Ks::Scene::ViewFragment&)>& change,
                  int period = 0);

}  // namespace Ku
