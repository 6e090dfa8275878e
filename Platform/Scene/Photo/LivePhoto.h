#pragma once

#include "Platform/Scene/Photo/PathTracer.h"

#include <QtCore/QObject>

#include <future>
#include <list>

namespace Ks::Scene {

class ViewNode;

/// The ray-traced picture of a canvas, made as `LuxtraceSettings` say. Other threads refine it step by step,
/// and each step is reported through `LXTRenderingProgressEventSource`. Nothing runs between steps.
class LivePhoto : public QObject {
public:
    /// `changed` is called when there is a better picture.
    explicit LivePhoto(std::function<void()> changed) : changed_(std::move(changed)) {}
    ~LivePhoto() override { abandonStep(); }

    /// Starts again, with a coarse picture at first, if the view would now give another photograph or the
    /// settings request it. With `lockView`, a moved camera is put back instead.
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
    /// While a step is running, only its thread may use the tracer.
    std::unique_ptr<PathTracer> tracer_;
    std::shared_ptr<Progress> progress_;
    std::future<void> step_;
    /// Cancelled steps that are still ending. Their tracers hold nodes, which only the user-interface
    /// thread may destroy.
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
