#include "Platform/Scene/Photo/LivePhoto.h"

#include "Platform/Base/Utility.h"
#include "Platform/Scene/Photo/Luxtrace.h"
#include "Platform/Scene/ViewFragment.h"

namespace Ks {

LXTRenderingProgressEventSource* LXTRenderingProgressEventSource::get() {
    static auto* instance = new LXTRenderingProgressEventSource;
    return instance;
}

namespace Scene {

namespace {

Size2 scaled(Size2 size, double factor) {
    return {std::max(1, int(size.width * factor)), std::max(1, int(size.height * factor))};
}

/// How close a picture is to a finished one, from 0 to 1. Four times the samples halve its noise.
double convergenceOf(int samples) {
    return std::min(1.0, std::sqrt(double(samples) / PathTracer::finalSamples));
}

}  // namespace

LuxtraceSettings* LuxtraceSettings::get() {
    static auto* instance = new LuxtraceSettings;
    return instance;
}

void LivePhoto::follow(ViewNode& view, QSize size) {
    auto& settings = *LuxtraceSettings::get();
    const ViewFragment& model = *view.viewFragments().front();
    if (Camera& camera = *model.camera(); settings.lockView && shot_ && camera.shown() != shot_->camera) {
        camera.parameters(shot_->camera);
        camera.show({});
    }
    Shot shot = Shot::of(model, scaled({size.width(), size.height()}, settings.resolutionLimit));
    shot.simplified = settings.performanceMode == LuxtraceSettings::fast;
    if (std::exchange(settings.restartRequested, false) || !shot_ || !shot.givesSamePicture(*shot_))
        restart(std::move(shot));
}

void LivePhoto::restart(Shot shot) {
    abandonStep();
    tracer_ = std::make_unique<PathTracer>(shot);
    shot_ = shot;
    samples_ = 0;
    seconds_ = 0;

    constexpr double coarsePixels = 30000;
    shot.size =
        scaled(shot.size, std::min(1.0, std::sqrt(coarsePixels / shot.size.width / shot.size.height)));
    PathTracer coarse(std::move(shot));
    coarse.expose(2);
    picture_ = coarse.picture(1);

    // Rendering goes on even if it was paused, since the paused picture is outdated.
    LuxtraceSettings::get()->renderState = LuxtraceSettings::running;
    QMetaObject::invokeMethod(this, &LivePhoto::report, Qt::QueuedConnection);
}

void LivePhoto::abandonStep() {
    abandoned_.remove_if([](const Abandoned& old) {
        return old.step.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    if (!step_.valid())
        return;
    progress_->cancel();
    abandoned_.push_back({std::move(tracer_), std::move(step_)});
}

void LivePhoto::advance() {
    const auto& settings = *LuxtraceSettings::get();
    if (!tracer_ || step_.valid() || settings.renderState != LuxtraceSettings::running)
        return;
    // Steps get longer as the picture gets better, since each step has to make an image from all samples,
    // and late samples change little.
    int samples = std::clamp(samples_ / 2, 1, 8);
    const int wanted = int(std::ceil(std::pow(settings.qualityLimit, 2) * PathTracer::finalSamples));
    if (samples_ < wanted)
        samples = std::min(samples, wanted - samples_);
    progress_ = std::make_shared<Progress>();
    step_ = std::async(std::launch::async, [this, samples, tracer = tracer_.get(), progress = progress_] {
        const Utility::timer clock;
        QImage picture;
        inBackground([&] {
            tracer->expose(samples, *progress);
            if (!progress->isCancelled())
                picture = tracer->picture(1, *progress);
        });
        QMetaObject::invokeMethod(this, [this, progress, picture, seconds = clock.elapsed()] {
            if (!progress->isCancelled())
                finishStep(picture, seconds);
        });
    });
}

void LivePhoto::finishStep(const QImage& picture, double seconds) {
    step_.get();
    abandonStep();  // no step is running now, so this only frees cancelled ones that have ended
    picture_ = picture;
    samples_ = tracer_->samples();
    seconds_ += seconds;
    changed_();
    report();
}

void LivePhoto::report() const {
    LXTRenderingProgressEvent event(100 * convergenceOf(samples_), int(seconds_), samples_);
    LXTRenderingProgressEventSource::get()->fireRenderingProgress(event);
}

}  // namespace Scene

}  // namespace Ks
