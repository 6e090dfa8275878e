#pragma once

#include "Platform/Scene/Photo/PathTracer.h"

#include <QtCore/QObject>

#include <future>
#include <list>

namespace Ks::Scene {

class ViewNode;

/// The ray-traced picture of a canvas, as `LuxtraceSettings` ask for it. It grows in steps on other threads,
/// and each step is reported through `LXTRenderingProgressEventSource`. Between steps nothing runs.
class LivePhoto : public QObject {
public:
    /// `changed` is called when there is a better picture.
    explicit LivePhoto(std::function<void()> changed) : changed_(std::move(changed)) {}
    ~LivePhoto() override { abandonStep(); }

    /// Starts again, with a coarse picture at once, if the view would now give another photograph.
    void follow(ViewNode& view, QSize size);
    /// Begins the next step, unless one is under way or rendering is paused.
    void advance();
    /// May be smaller than the canvas.
    const QImage& picture() const { return picture_; }

private:
    void restart(Shot shot);
    void abandonStep();
    void finishStep(const QImage& picture, double seconds);
    void report() const;

    const std::function<void()> changed_;
    std::optional<Shot> shot_;
    /// Belongs to the step while that runs.
    std::unique_ptr<PathTracer> tracer_;
    std::shared_ptr<Progress> progress_;
    std::future<void> step_;
    /// Cancelled steps, which nobody waits for. Their tracers hold nodes, and so end on this thread.
    struct Abandoned {
        std::unique_ptr<PathTracer> tracer;
        std::future<void> step;
    };
    std::list<Abandoned> abandoned_;
    QImage picture_;
    int samples_ = 0;
    double seconds_ = 0;
};

}  // namespace Ks::Scene
